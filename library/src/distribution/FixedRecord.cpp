/*
 * Builds a table, indexed by type code, of functions that move field values to and from records of
 * a fixed size. PlainRecord gives each supported type its layout in bytes and the conversion both
 * ways. Four function templates wrap that for streams and for plain memory, and makeRecords()
 * enters them for each type that has a layout. They cast the field without a check, so the code
 * used for the lookup must be that of the field.
 */
#include "FixedRecord.h"

#include "QvData/MatrixElements.h"
#include "QvData/ValueTypeList.h"

#include <array>
#include <cstdint>
#include <cstring>
#include <type_traits>

namespace QvSim::QvSerializationUtils {

using namespace QvData;

namespace {

/// The record of a value as it stands in memory.
template <class T>
struct PlainRecord;

template <class T>
requires std::is_arithmetic_v<T>
struct PlainRecord<T>
{
    using Bytes = T;

    static Bytes pack(T value) { return value; }

    static T unpack(Bytes bytes) { return bytes; }
};

// Also arithmetic, but this full specialization wins. One byte is written whatever the size of
// bool, and any byte but 0 reads as true.
template <>
struct PlainRecord<bool>
{
    using Bytes = std::uint8_t;

    static Bytes pack(bool value) { return value; }

    static bool unpack(Bytes byte) { return byte != 0; }
};

/// Vectors and quaternions.
template <class T>
requires(QvData::ValueTraits<T>::kComponents > 1) struct PlainRecord<T>
{
    using Bytes = std::array<double, QvData::ValueTraits<T>::kComponents>;

    // Components go out as double whatever the type stores, so three of them take 24 bytes.
    static Bytes pack(T const& value)
    {
        Bytes components;
        for (std::size_t i = 0; i < components.size(); ++i) {
            components[i] = value[i];
        }
        return components;
    }

    static T unpack(Bytes const& components)
    {
        T value;
        for (std::size_t i = 0; i < components.size(); ++i) {
            value[i] = components[i];
        }
        return value;
    }
};

template <>
struct PlainRecord<Qv::QvColor>
{
    using Bytes = std::array<float, 4>;

    static Bytes pack(Qv::QvColor const& color) { return {color.r, color.g, color.b, color.a}; }

    static Qv::QvColor unpack(Bytes const& bytes) { return Qv::QvColor(bytes[0], bytes[1], bytes[2], bytes[3]); }
};

/// Row by row, while the storage is column by column. The last row of a transform is always the same and left out.
template <class T, std::size_t Rows>
struct MatrixRecord
{
    using Bytes = std::array<double, 4 * Rows>;

    static Bytes pack(T const& value)
    {
        double const* const storage = QvData::elementsOf(value);
        Bytes elements;
        for (std::size_t i = 0; i < elements.size(); ++i) {
            // Here i / 4 is the row and i % 4 the column. Element 7 is row 1, column 3, and comes
            // from storage[1 + 3 * 4], which is 13. With three rows the places 3, 7, 11 and 15 are
            // not touched.
            elements[i] = storage[i / 4 + i % 4 * 4];
        }
        return elements;
    }

    static T unpack(Bytes const& elements)
    {
        // Starts from the default value because a record of three rows does not set the last one.
        T value = QvData::ValueTraits<T>::defaultValue();
        double* const storage = QvData::elementsOf(value);
        for (std::size_t i = 0; i < elements.size(); ++i) {
            storage[i / 4 + i % 4 * 4] = elements[i];
        }
        return value;
    }
};

template <>
struct PlainRecord<Qv::QvTransform> : MatrixRecord<Qv::QvTransform, 3>
{
};

template <>
struct PlainRecord<QvMath::Matrix44T<double>> : MatrixRecord<QvMath::Matrix44T<double>, 4>
{
};

/// The reader's field says which enumeration it is.
template <>
struct PlainRecord<Qv::QvEnum>
{
    using Bytes = std::int32_t;

    static Bytes pack(Qv::QvEnum const& value) { return value.getValue(); }

    // Gives the bare number, as the record does not hold what is needed to build a QvEnum.
    static int unpack(Bytes bytes) { return bytes; }
};

template <class T>
void write(FieldBase const& field, ByteWriter& bytes)
{
    bytes.put(PlainRecord<T>::pack(static_cast<Field<T> const&>(field).getValue()));
}

template <class T>
void read(FieldBase* field, ByteReader& bytes)
{
    // Taken before the field is looked at, so the reader moves on by the full record even when the
    // value is dropped.
    auto const record = bytes.get<typename PlainRecord<T>::Bytes>();
    // A record that ends early would leave a value that nobody sent.
    if (field && !bytes.hasFailed()) {
        static_cast<Field<T>&>(*field) = PlainRecord<T>::unpack(record);
    }
}

template <class T>
void store(FieldBase const& field, char* record)
{
    auto const bytes = PlainRecord<T>::pack(static_cast<Field<T> const&>(field).getValue());
    // Copied bytewise, since a record may start at any address, also one that is not aligned for
    // its type.
    std::memcpy(record, &bytes, sizeof bytes);
}

template <class T>
void load(FieldBase& field, char const* record)
{
    typename PlainRecord<T>::Bytes bytes;
    std::memcpy(&bytes, record, sizeof bytes);
    static_cast<Field<T>&>(field) = PlainRecord<T>::unpack(bytes);
}

// Codes without a type or a layout keep the size 0, for which FixedRecord::of() returns null.
template <std::size_t Count>
constexpr std::array<FixedRecord, Count> makeRecords()
{
    std::array<FixedRecord, Count> records;
    for (std::size_t code = 0; code < Count; ++code) {
        FieldValueTypes::find(static_cast<Types::DataTypeEnum>(code), [&]<class T>(std::type_identity<T>) {
            // The general PlainRecord is only declared, so a type that no specialization fits has
            // no Bytes and is passed over here.
            if constexpr (requires { typename PlainRecord<T>::Bytes; }) {
                records[code].size = sizeof(typename PlainRecord<T>::Bytes);
                records[code].write = write<T>;
                records[code].read = read<T>;
                records[code].store = store<T>;
                records[code].load = load<T>;
            }
        });
    }
    return records;
}

} // namespace

// Filled at compile time, so the table is ready before the initializers of other static objects
// run.
constinit std::array<FixedRecord, FixedRecord::kTypes> const FixedRecord::sAll = makeRecords<kTypes>();

} // namespace QvSim::QvSerializationUtils

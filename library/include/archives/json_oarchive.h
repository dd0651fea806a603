#pragma once

#include "QvData/FieldFwd.h"
#include "archives/BoostQv.h"
#include "archives/JsonArray.h"
#include "archives/QvArchive.h"

#include <boost/archive/detail/common_oarchive.hpp>
#include <boost/serialization/collection_size_type.hpp>
#include <boost/serialization/item_version_type.hpp>
#include <boost/serialization/nvp.hpp>
#include <boost/serialization/string.hpp>

#include <concepts>
#include <cstddef>
#include <iosfwd>
#include <memory>
#include <string>
#include <type_traits>

namespace QvPersistence {
class JSONOutArchiveInternalData;
}

namespace boost::archive {

/// Writes the JSON form of files. The document grows in memory; the destructor writes its text to the stream.
///
/// Without pointer tracking values are written as people would write them, and pointers not at all. With it, which is
/// the form of whole files, objects carry Boost's class information. Borrows the stream.
class json_oarchive : public detail::common_oarchive<json_oarchive>, public QvPersistence::QvArchive
{
public:
    json_oarchive(std::ostream& stream, unsigned int flags);
    ~json_oarchive() override;

    /// To be called before the first value is written.
    void enableBoostPointerTracking(bool enable) { m_isTracking = enable; }

    bool isBoostPointerTrackingEnabled() const { return m_isTracking; }

    /// Stand before and after the value of a member. With a null name the value goes into the open one.
    void save_start(char const* name);
    void save_end(char const* name);

    // A sequence: startArrayValue, then for each element startArrayValueItem, its value and endArrayValueItem, then
    // endArrayValue.
    void startArrayValue();
    void startArrayValueItem();
    void endArrayValueItem();
    void endArrayValue();

    // What Boost requires of an archive. Callers use operator<< and operator&.

    template <class T>
    void save_override(T& value)
    {
        using Value = std::remove_const_t<T>;
        if constexpr (QvPersistence::isWrittenAsJsonArray<Value>) {
            startArrayValue();
            for (auto const& element : value) {
                startArrayValueItem();
                save_override(element);
                endArrayValueItem();
            }
            endArrayValue();
        } else {
            archive::save(*this, value);
        }
    }

    template <class T>
    void save_override(serialization::nvp<T> const& item)
    {
        using Value = std::remove_const_t<T>;
        if constexpr (std::is_base_of_v<QvData::FieldBase, Value>) {
            // Boost passes no name when it writes the object behind a pointer.
            if (std::is_same_v<Value, QvData::FieldBase> || std::is_same_v<Value, QvData::Container> || !item.name()) {
                startFieldValue();
                save(static_cast<QvData::FieldBase const&>(item.const_value()));
                endFieldValue(item.name());
                return;
            }
        }
        save_start(item.name());
        save_override(item.const_value());
        save_end(item.name());
    }

    void save_override(class_id_type const& id);
    void save_override(class_id_optional_type const& id);
    void save_override(class_id_reference_type const& id);
    void save_override(object_id_type const& id);
    void save_override(object_reference_type const& id);
    void save_override(tracking_type const& isTracked);
    void save_override(class_name_type const& name);
    void save_override(version_type const& version);

    void save(bool value);
    void save(int value);
    void save(unsigned int value);
    void save(float value);
    void save(double value);
    void save(char const* text);
    void save(std::string const& text);
    void save(version_type const& version);
    void save(serialization::item_version_type const& version);
    void save(serialization::collection_size_type const& count);

    /// Other integers. Readers take no more than 32 bits: greater numbers are refused.
    template <std::integral T>
    void save(T value)
    {
        if constexpr (std::is_signed_v<T>) {
            save(toInt(value));
        } else {
            save(toUnsignedInt(value));
        }
    }

    /// Documents hold no raw bytes: logs the error and writes nothing.
    void save_binary(void const* bytes, std::size_t count);

    void save(QvMath::Vector2T<double> const& value);
    void save(QvMath::Vector3T<double> const& value);
    void save(QvMath::Vector4T<double> const& value);
    void save(QvMath::QuaternionT<double> const& value);
    void save(QvMath::Matrix44T<double> const& value);
    void save(Qv::QvTransform const& value);
    void save(Qv::QvColor const& value);

    /// Writes only the value of the field, in the form without tracking, also in an archive with tracking.
    void save(QvData::FieldBase const& field);
    void save(QvData::Container const& container);
    void save(QvData::FieldArrayBase const& array);
    void save(QvData::VectorBase const& vector);
    template <class T>
    void saveDataVector(QvData::Vector<T> const& vector, char const* tag);

    void save_object(void const* object, detail::basic_oserializer const& serializer);
    void save_pointer(void const* object, detail::basic_pointer_oserializer const* serializer);

private:
    static int toInt(long value);
    static unsigned int toUnsignedInt(unsigned long value);

    void startFieldValue();
    void endFieldValue(char const* name);

    std::unique_ptr<QvPersistence::JSONOutArchiveInternalData> m_document;
    std::ostream& m_stream;
    bool m_isTracking = false;
    bool m_isInFieldValue = false;
};

} // namespace boost::archive

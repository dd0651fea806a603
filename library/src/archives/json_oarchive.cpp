/*
 * Builds a JSON document in memory and writes it to the stream only when the archive is destroyed.
 * A value is opened, filled by the save functions and then closed as a member, a field value or an
 * array item of its parent, so start and end calls must pair up. Tracked objects outside field
 * values go through Boost, which hands their ids, class names and versions to save_override. Other
 * objects become compact arrays of numbers or are written by their own serialization code, and
 * pointers there are left out.
 */
#include "archives/json_oarchive.h"

#include "JSONOutArchiveInternalData.h"
#include "JsonForm.h"
#include "NumbersIn.h"

#include "Qv/QvTransform.h"
#include "QvMath/Matrix44.h"
#include "QvMath/Quaternion.h"
#include "QvMath/Vector2.h"
#include "QvMath/Vector3.h"
#include "QvMath/Vector4.h"
#include "QvPlatform/Log.h"

#include <boost/archive/detail/archive_serializer_map.hpp>
#include <boost/archive/impl/archive_serializer_map.ipp>

#include <cmath>
#include <limits>
#include <ostream>
#include <stdexcept>
#include <utility>

namespace boost::archive {

namespace JsonForm = QvPersistence::JsonForm;

namespace {

/// JSON knows neither infinity nor "not a number": the greatest values stand for them.
template <class T>
double finite(T value)
{
    T const greatest = std::numeric_limits<T>::max();
    // NaN is not less than 0, so it becomes the positive limit. The limit is that of T: an
    // infinite float becomes about 3.4e38, which fits into a float again when it is read.
    return std::isfinite(value) ? value : value < 0 ? -greatest : greatest;
}

template <class T>
Json::Value toArray(T const& value)
{
    Json::Value array(Json::arrayValue);
    // readArray in json_iarchive walks through numbersIn as well, so both sides agree on the order
    // of the numbers.
    for (auto const number : QvPersistence::numbersIn(value)) {
        array.append(finite(number));
    }
    return array;
}

/// Writes the object if it is of one of these types, else answers false.
template <class... Types>
bool saveCompact(json_oarchive& archive, void const* object, detail::basic_oserializer const& serializer)
{
    auto const saveAs = [&]<class T>(T const* value) {
        using Type = typename serialization::type_info_implementation<T>::type;
        bool const isType = serializer.get_eti() == serialization::singleton<Type>::get_const_instance();
        if (isType) {
            archive.save(*value);
        }
        return isType;
    };
    // Stops at the first type that matches. If none does, save_object writes the object member by
    // member.
    return (saveAs(static_cast<Types const*>(object)) || ...);
}

template <class T>
T toNumber(auto value)
{
    // Compares the true values, whatever the signs of the types. Where long has 64 bits,
    // 3000000000 is refused as an int but passes as an unsigned int.
    if (!std::in_range<T>(value)) {
        throw std::runtime_error("JSON archive: the number " + std::to_string(value) + " takes more than 32 bits.");
    }
    return static_cast<T>(value);
}

} // namespace

json_oarchive::json_oarchive(std::ostream& stream, unsigned int flags)
    : detail::common_oarchive<json_oarchive>(flags)
    , QvPersistence::QvArchive(flags)
    , m_document(std::make_unique<QvPersistence::JSONOutArchiveInternalData>())
    , m_stream(stream)
{
}

json_oarchive::~json_oarchive()
{
    // A stream that has already failed gets no text at all.
    if (!m_stream.good()) {
        return;
    }
    // A destructor cannot throw, so a failure sets the stream's badbit. The stream may throw when the bit is set: the
    // outer try catches that.
    try {
        try {
            m_stream << m_document->toText();
        } catch (...) {
            m_stream.setstate(std::ios_base::badbit);
        }
    } catch (...) {
    }
}

void json_oarchive::save_start(char const* name)
{
    // save_end tests the name in the same way, so a value without a name neither opens nor closes
    // a level.
    if (name) {
        m_document->open();
    }
}

void json_oarchive::save_end(char const* name)
{
    if (name) {
        m_document->closeAsMember(name);
    }
}

void json_oarchive::startFieldValue()
{
    // Opens a level with or without a name; only endFieldValue decides how the value is attached.
    m_document->open();
}

void json_oarchive::endFieldValue(char const* name)
{
    if (name) {
        m_document->closeAsMember(name);
    } else {
        m_document->closeAsFieldValue();
    }
}

void json_oarchive::startArrayValue()
{
    // Set before any item comes, so that an array without items is still stored as an array.
    m_document->setCurrent(Json::arrayValue);
}

void json_oarchive::startArrayValueItem()
{
    m_document->open();
}

void json_oarchive::endArrayValueItem()
{
    m_document->closeAsItem();
}

// The array is the current value of a level that was opened elsewhere, so there is nothing to
// close.
void json_oarchive::endArrayValue() {}

void json_oarchive::save_override(class_id_type const& id)
{
    m_document->setMember(JsonForm::kClassID, static_cast<int>(id));
}

void json_oarchive::save_override(class_id_optional_type const& id)
{
    // json_iarchive uses this id to match the class numbers in the text to its own.
    m_document->setMember(JsonForm::kClassID, static_cast<int>(id));
}

void json_oarchive::save_override(class_id_reference_type const& id)
{
    m_document->setMember(JsonForm::kClassID, static_cast<int>(id));
}

void json_oarchive::save_override(object_id_type const& id)
{
    m_document->setMember(JsonForm::kObjectID, static_cast<unsigned int>(id));
}

void json_oarchive::save_override(object_reference_type const& id)
{
    // A reference stands under the same key as the object's own id, so the reader finds both in
    // one way.
    m_document->setMember(JsonForm::kObjectID, static_cast<unsigned int>(id));
}

void json_oarchive::save_override(tracking_type const& isTracked)
{
    m_document->setMember(JsonForm::kTracking, static_cast<bool>(isTracked));
}

void json_oarchive::save_override(class_name_type const& name)
{
    m_document->setMember(JsonForm::kClassName, static_cast<char const*>(name));
}

void json_oarchive::save_override(version_type const& version)
{
    save(version);
}

void json_oarchive::save(version_type const& version)
{
    int const number = static_cast<int>(static_cast<unsigned int>(version));
    // Version 0 is left out, and json_iarchive takes a missing version for 0 in the compact form
    // that save_object writes.
    if (number > 0) {
        m_document->setMember(JsonForm::kClassVersion, number);
    }
}

void json_oarchive::save(bool value)
{
    m_document->setCurrent(value);
}

void json_oarchive::save(int value)
{
    m_document->setCurrent(value);
}

void json_oarchive::save(unsigned int value)
{
    m_document->setCurrent(value);
}

void json_oarchive::save(float value)
{
    m_document->setCurrent(finite(value));
}

void json_oarchive::save(double value)
{
    m_document->setCurrent(finite(value));
}

void json_oarchive::save(char const* text)
{
    m_document->setCurrent(text);
}

void json_oarchive::save(std::string const& text)
{
    m_document->setCurrent(text);
}

void json_oarchive::save(serialization::item_version_type const& version)
{
    save(static_cast<unsigned int>(version));
}

void json_oarchive::save(serialization::collection_size_type const& count)
{
    save(static_cast<unsigned int>(count));
}

int json_oarchive::toInt(long value)
{
    return toNumber<int>(value);
}

unsigned int json_oarchive::toUnsignedInt(unsigned long value)
{
    return toNumber<unsigned int>(value);
}

void json_oarchive::save_binary(void const*, std::size_t)
{
    Qv::LogError("QvPersistence: JSON archive does not support binary data.\n");
}

void json_oarchive::save(QvMath::Vector2T<double> const& value)
{
    m_document->setCurrent(toArray(value));
}

void json_oarchive::save(QvMath::Vector3T<double> const& value)
{
    m_document->setCurrent(toArray(value));
}

void json_oarchive::save(QvMath::Vector4T<double> const& value)
{
    m_document->setCurrent(toArray(value));
}

void json_oarchive::save(QvMath::QuaternionT<double> const& value)
{
    m_document->setCurrent(toArray(value));
}

void json_oarchive::save(QvMath::Matrix44T<double> const& value)
{
    m_document->setCurrent(toArray(value));
}

void json_oarchive::save(Qv::QvTransform const& value)
{
    m_document->setCurrent(toArray(value));
}

void json_oarchive::save(Qv::QvColor const& value)
{
    m_document->setCurrent(toArray(value));
}

void json_oarchive::save_object(void const* object, detail::basic_oserializer const& serializer)
{
    // Field values bypass Boost's tracking: an object saved twice there is written out twice,
    // without ids.
    if (m_isTracking && !m_isInFieldValue) {
        basic_oarchive::save_object(object, serializer);
        return;
    }
    if (!saveCompact<Qv::QvTransform, QvMath::Vector2T<double>, QvMath::Vector3T<double>, QvMath::Vector4T<double>,
            QvMath::Matrix44T<double>, QvMath::QuaternionT<double>, Qv::QvColor>(*this, object, serializer)) {
        // Boost's save_object, which would store the version, is bypassed here, so the version is
        // set by hand as a member beside the object's own.
        save(serializer.version());
        serializer.save_object_data(*this, object);
    }
}

void json_oarchive::save_pointer(void const* object, detail::basic_pointer_oserializer const* serializer)
{
    // Otherwise nothing is written for the pointer. On the other side, json_iarchive::load_pointer
    // answers null while it is not reading objects.
    if (m_isTracking && !m_isInFieldValue) {
        basic_oarchive::save_pointer(object, serializer);
    }
}

template class detail::archive_serializer_map<json_oarchive>;

} // namespace boost::archive

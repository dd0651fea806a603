/*
 * Reads archives from a JSON document that the constructor parses as a whole. The document keeps a
 * current value: the start and end functions move it, so they must pair up, and the loads of plain
 * values convert it. Tracked objects go through m_loadedObjects, with class and object ids
 * translated from those in the text to those of this archive. Other objects are read in place,
 * either from a compact array of numbers or by their own serialization code.
 */
#include "archives/json_iarchive.h"

#include "JSONInArchiveInternalData.h"
#include "JsonForm.h"
#include "LoadObjects.h"
#include "NumbersIn.h"

#include "Qv/QvTransform.h"
#include "QvMath/Matrix44.h"
#include "QvMath/Quaternion.h"
#include "QvMath/Vector2.h"
#include "QvMath/Vector3.h"
#include "QvMath/Vector4.h"

#include <boost/archive/detail/archive_serializer_map.hpp>
#include <boost/archive/impl/archive_serializer_map.ipp>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <istream>
#include <limits>
#include <stdexcept>
#include <utility>

// Instantiated for plug-ins, which read pointers with this function.
template QvPersistence::LoadedObjects::Target QvPersistence::LoadedObjects::loadPointer(
    boost::archive::json_iarchive&, PointerClass const*, Finder, TypeInfo const*);

namespace boost::archive {

namespace JsonForm = QvPersistence::JsonForm;

namespace {

/// Throws std::runtime_error, which callers of archives expect, when the value has another type.
template <class T>
T convert(Json::Value const& value, T (Json::Value::*as)() const)
{
    try {
        return (value.*as)();
    } catch (Json::Exception const& error) {
        throw std::runtime_error(error.what());
    }
}

/// Numbers that the array lacks are 0.
template <class T>
void readArray(Json::Value const& array, T& value)
{
    // Null counts as an empty array and gives zeros only. An array that is too short is filled up:
    // [1, 2] read into three numbers gives 1, 2, 0.
    if (!array.isArray() && !array.isNull()) {
        throw std::runtime_error("Value is not convertible to an array of numbers.");
    }
    // The numbers go into a copy, so that a failed conversion halfway leaves the caller's value
    // untouched.
    T result = value;
    Json::ArrayIndex index = 0;
    for (auto& number : QvPersistence::numbersIn(result)) {
        if constexpr (std::is_same_v<decltype(number), float&>) {
            number = convert(array[index++], &Json::Value::asFloat);
        } else {
            number = convert(array[index++], &Json::Value::asDouble);
        }
    }
    value = result;
}

/// Reads the object if it is of one of these types, else answers false.
template <class... Types>
bool loadCompact(json_iarchive& archive, void* object, detail::basic_iserializer const& serializer)
{
    auto const loadAs = [&]<class T>(T* value) {
        using Type = typename serialization::type_info_implementation<T>::type;
        bool const isType = serializer.get_eti() == serialization::singleton<Type>::get_const_instance();
        if (isType) {
            archive.load(*value);
        }
        return isType;
    };
    // The pointer is cast to one type after another but used only where the type matches the
    // serializer's; the fold stops there.
    return (loadAs(static_cast<Types*>(object)) || ...);
}

/// An id that does not fit into 16 bits becomes the nearest one that does. Cut off, it could become the id of another
/// class.
void readClassID(Json::Value const& value, class_id_type& id)
{
    using Limits = std::numeric_limits<std::int16_t>;
    // For example, 70000 becomes 32767, while its lowest 16 bits alone would give 4464.
    int const number = std::clamp<int>(convert(value, &Json::Value::asInt), Limits::min(), Limits::max());
    static_cast<std::int16_t&>(id) = static_cast<std::int16_t>(number);
}

} // namespace

json_iarchive::json_iarchive(std::istream& stream, unsigned int flags)
    : QvPersistence::QvArchive(flags)
    , m_document(std::make_unique<QvPersistence::JSONInArchiveInternalData>(stream))
{
}

// Defined here because unique_ptr needs the complete type of the document to delete it.
json_iarchive::~json_iarchive() = default;

bool json_iarchive::validateSyntax(std::istream& stream, std::string* errors)
{
    Json::Value document;
    std::string messages;
    bool const isValid = QvPersistence::JSONInArchiveInternalData::parse(stream, document, messages).first;
    if (!isValid && errors) {
        *errors = messages;
    }
    return isValid;
}

bool json_iarchive::load_start(char const* name)
{
    // Without a name nothing is entered, which counts as success. load_end must then get no name
    // either, or it would leave a member that was never entered.
    return !name || m_document->enterMember(name);
}

void json_iarchive::load_end(char const* name)
{
    if (name) {
        m_document->leaveMember();
    }
}

bool json_iarchive::hasMember(char const* name) const
{
    return m_document->findMember(name) != nullptr;
}

bool json_iarchive::startFieldValue(char const* name)
{
    // A named value can be missing, and the answer is then false. endFieldValue ends both kinds
    // alike.
    if (name) {
        return m_document->enterMember(name);
    }
    m_document->enterFieldValue();
    return true;
}

void json_iarchive::endFieldValue()
{
    m_document->leaveFieldValue();
}

// Call this first, then startArrayValueItem and endArrayValueItem around each item, and
// endArrayValue last.
unsigned int json_iarchive::startArrayValue()
{
    return m_document->beginItems();
}

void json_iarchive::startArrayValueItem()
{
    m_document->enterItem();
}

void json_iarchive::endArrayValueItem()
{
    m_document->leaveItem();
}

void json_iarchive::endArrayValue()
{
    m_document->endItems();
}

void json_iarchive::load_override(class_id_type& id)
{
    // The id comes in as the declared class and is overwritten by the next line, so it is kept for
    // the fallback below.
    class_id_type const declared = id;
    readClassID(m_document->getMember(JsonForm::kClassID), id);
    // A stored id that has been met before is translated. In a partial document an unknown one
    // with a class name gets the next free id, such as 5 when 5 classes are known, and one without
    // a name falls back to the declared class. In a whole document it stays as stored.
    if (auto const known = m_classIDs.find(id); known != m_classIDs.end()) {
        id = known->second;
    } else if (id != BOOST_SERIALIZATION_NULL_POINTER_TAG && m_document->isPartial()) {
        id = m_document->findMember(JsonForm::kClassName) ? class_id_type(m_loadedObjects.getClassCount()) : declared;
    }
}

void json_iarchive::load_override(class_id_reference_type& id)
{
    readClassID(m_document->getMember(JsonForm::kClassID), id);
}

void json_iarchive::load_override(class_id_optional_type& id)
{
    // Here the id is input: it is this archive's own number for the class. If the text says 7 and
    // the id is 2, the class_id_type overload later turns 7 into 2. The first pair for a stored id
    // stays.
    if (Json::Value const* const value = m_document->findMember(JsonForm::kClassID)) {
        class_id_type stored;
        readClassID(*value, stored);
        m_classIDs.try_emplace(stored, id);
    }
}

void json_iarchive::load_override(object_id_type& id)
{
    unsigned int const stored = convert(m_document->getMember(JsonForm::kObjectID), &Json::Value::asUInt);
    // Objects are numbered anew in the order in which their ids first appear, so gaps do not
    // matter: the stored ids 40, 7, 40 become 0, 1, 0.
    id = object_id_type(m_objectIDs.try_emplace(stored, m_objectIDs.size()).first->second);
}

bool json_iarchive::lacksClassInformation() const
{
    // Where this is true, the overloads for tracking and version leave the caller's value as it is
    // instead of reading it.
    return m_document->isPartial() && !m_document->findMember(JsonForm::kTracking);
}

void json_iarchive::load_override(tracking_type& isTracked)
{
    if (!lacksClassInformation()) {
        isTracked = convert(m_document->getMember(JsonForm::kTracking), &Json::Value::asBool);
    }
}

void json_iarchive::load_override(class_name_type& name)
{
    std::string const text = convert(m_document->getMember(JsonForm::kClassName), &Json::Value::asString);
    // A name of exactly the maximum size is refused, too, because the copy below includes the
    // terminating zero.
    if (text.size() >= BOOST_SERIALIZATION_MAX_KEY_SIZE) {
        throw archive_exception(archive_exception::invalid_class_name);
    }
    std::memcpy(static_cast<char*>(name), text.c_str(), text.size() + 1);
}

void json_iarchive::load_override(version_type& version)
{
    if (!lacksClassInformation()) {
        version = getClassVersion(0);
    }
}

void json_iarchive::load(version_type& version)
{
    version = getClassVersion(0);
}

version_type json_iarchive::getClassVersion(unsigned int absent) const
{
    // json_oarchive leaves out version 0, so a missing member is normal and the caller decides
    // what it means.
    Json::Value const* const value = m_document->findMember(JsonForm::kClassVersion);
    return version_type(value ? convert(*value, &Json::Value::asInt) : absent);
}

void json_iarchive::load(bool& value)
{
    // This and the following loads of plain values expect the value to have been entered already.
    // Null does not throw: jsoncpp turns it into false, 0 or an empty string.
    value = convert(m_document->current(), &Json::Value::asBool);
}

void json_iarchive::load(int& value)
{
    value = convert(m_document->current(), &Json::Value::asInt);
}

void json_iarchive::load(unsigned int& value)
{
    value = convert(m_document->current(), &Json::Value::asUInt);
}

void json_iarchive::load(float& value)
{
    value = convert(m_document->current(), &Json::Value::asFloat);
}

void json_iarchive::load(double& value)
{
    value = convert(m_document->current(), &Json::Value::asDouble);
}

void json_iarchive::load(std::string& text)
{
    text = convert(m_document->current(), &Json::Value::asString);
}

void json_iarchive::load(char* text)
{
    std::string const value = convert(m_document->current(), &Json::Value::asString);
    std::memcpy(text, value.c_str(), value.size() + 1);
}

void json_iarchive::load(serialization::item_version_type& version)
{
    version = serialization::item_version_type(convert(m_document->current(), &Json::Value::asUInt));
}

void json_iarchive::load(serialization::collection_size_type& count)
{
    Json::Value const& value = m_document->current();
    // An array tells its size itself; any other value must be the number.
    count = value.isArray() ? value.size() : convert(value, &Json::Value::asUInt);
    // Bounds the count before a container takes memory for it: a text of 200 characters passes 200
    // elements and refuses 201.
    if (count > m_document->getTextLength()) {
        QvPersistence::refuse(archive_exception::input_stream_error);
    }
}

void json_iarchive::load_binary(void*, std::size_t) {}

std::size_t json_iarchive::takeZeros(std::size_t count)
{
    // All calls draw on one store, so callers must cope with fewer than they asked for. With 10
    // left, two requests for 6 get 6 and 4.
    count = std::min(count, m_zerosLeft);
    m_zerosLeft -= count;
    return count;
}

void json_iarchive::load(QvMath::Vector2T<double>& value)
{
    readArray(m_document->current(), value);
}

void json_iarchive::load(QvMath::Vector3T<double>& value)
{
    readArray(m_document->current(), value);
}

void json_iarchive::load(QvMath::Vector4T<double>& value)
{
    readArray(m_document->current(), value);
}

void json_iarchive::load(QvMath::QuaternionT<double>& value)
{
    readArray(m_document->current(), value);
}

void json_iarchive::load(QvMath::Matrix44T<double>& value)
{
    readArray(m_document->current(), value);
}

void json_iarchive::load(Qv::QvTransform& value)
{
    readArray(m_document->current(), value);
}

void json_iarchive::load(Qv::QvColor& value)
{
    readArray(m_document->current(), value);
}

void json_iarchive::register_basic_serializer(QvPersistence::LoadedObjects::Class const& serializer)
{
    m_loadedObjects.registerClass(serializer);
}

void json_iarchive::load_object(void* object, QvPersistence::LoadedObjects::Class const& serializer)
{
    // Older files hold objects with class information in the values of fields, too.
    bool const isInformed = m_document->findMember(JsonForm::kTracking) || m_document->findMember(JsonForm::kObjectID);
    // Outside field values tracking alone decides. Inside them the object must also carry class
    // information, or there would be no ids to read.
    if (m_isTracking && (!m_isInFieldValue || isInformed)) {
        m_loadedObjects.loadObject(*this, object, serializer);
        return;
    }
    // The numbers of a field's value may stand under their names, too. In older files, where all values are objects,
    // only the first of a class tells the version.
    bool const isObject = m_isInFieldValue && m_document->current().isObject();
    // An object skips the compact form, because readArray accepts only arrays and null. Its
    // numbers are then read by name through load_object_data.
    if (isObject ||
        !loadCompact<Qv::QvTransform, QvMath::Vector2T<double>, QvMath::Vector3T<double>, QvMath::QuaternionT<double>,
            QvMath::Matrix44T<double>, QvMath::Vector4T<double>, Qv::QvColor>(*this, object, serializer)) {
        // With tracking on, an object without a version is taken to have the program's current
        // one; otherwise it has version 0. So a class now at version 3 is read as 3 in the first
        // case and as 0 in the second.
        unsigned int const absent = isObject && m_isTracking ? serializer.version() : version_type(0);
        serializer.load_object_data(*this, object, getClassVersion(absent));
    }
}

QvPersistence::LoadedObjects::PointerClass const* json_iarchive::load_pointer(void*& pointer,
    QvPersistence::LoadedObjects::PointerClass const* declared, QvPersistence::LoadedObjects::Finder find)
{
    // Nothing is read from the document here: the pointer becomes null, and the declared class
    // goes back unchanged.
    if (!isReadingObjects()) {
        pointer = nullptr;
        return declared;
    }
    QvPersistence::LoadedObjects::Target const target = m_loadedObjects.loadPointer(*this, declared, find);
    pointer = target.object;
    return target.pointerClass;
}

void json_iarchive::reset_object_address(void const* newAddress, void const* oldAddress)
{
    m_loadedObjects.resetObjectAddress(newAddress, oldAddress);
}

void json_iarchive::delete_created_pointers()
{
    m_loadedObjects.deleteCreatedPointers();
}

void checkValidity(char const* key, QvPersistence::JSONInArchiveInternalData* document)
{
    document->getMember(key);
}

template class detail::archive_serializer_map<json_iarchive>;

} // namespace boost::archive

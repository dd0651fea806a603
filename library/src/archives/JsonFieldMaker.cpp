/*
 * Chooses and creates a child field by the shape of a JSON value alone. A single value is tried
 * first, through typeOfField(); then a JSON array becomes an array of fields, and an object whose
 * only member has the vector name becomes a value vector. Objects that match none of these become
 * containers. The table of tags tells tagged values from ordinary containers, both for single
 * values and for whole vectors. No value is read into the new field here.
 */
#include "JsonFieldMaker.h"

#include "JsonFieldForm.h"

#include "QvData/ExtensionFieldArray.h"
#include "QvData/FieldArray.h"
#include "QvData/FieldProducers.h"
#include "QvData/Vector.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <stdexcept>

namespace QvPersistence {
namespace {

using namespace QvData;
using Types::DataTypeEnum;

[[noreturn]] void refuse(std::string const& message)
{
    throw std::runtime_error("JSONInArchive trying to " + message);
}

Json::Value const* findMember(Json::Value const& value, char const* name)
{
    // JsonCpp's find() rejects arrays and plain values with an exception, so the type is tested
    // first.
    return value.isObject() ? value.find(name, name + std::strlen(name)) : nullptr;
}

Json::Value const* findOnlyMember(Json::Value const& value, char const* name)
{
    // size() counts the elements of arrays, too; an array with one element passes this test and is
    // stopped by findMember().
    return value.size() == 1 ? findMember(value, name) : nullptr;
}

bool hasNumbers(Json::Value const& value)
{
    // Only the first element is looked at: [1, "a"] counts as numbers here.
    return value.isArray() && !value.empty() && value[0].isNumeric();
}

/// A container's only child may have the name of a tag, so the value under the tag is checked, too.
struct Tag
{
    char const* name;
    DataTypeEnum type;
    bool (*fits)(Json::Value const& value);
};

// For example, an object with the only member "QvColor" is a color when that member is {"r": 1},
// but an ordinary container when it is 5, because 5 is neither an array of numbers nor an object
// with "r".
constexpr Tag kTags[] = {
    {JsonForm::kFieldTag<Qv::QvColor>, Types::kColorType,
        [](Json::Value const& value) { return hasNumbers(value) || findMember(value, "r"); }},
    {JsonForm::kFieldTag<QvMath::QuaternionT<double>>, Types::kQuaternionType,
        [](Json::Value const& value) { return hasNumbers(value) || findMember(value, "w"); }},
    {JsonForm::kFieldTag<QvMath::Matrix44T<double>>, Types::kMatrix44Type,
        [](Json::Value const& value) { return hasNumbers(value) || findMember(value, "m00"); }},
    {JsonForm::kFieldTag<Qv::QvEnum>, Types::kEnumerationType,
        [](Json::Value const& value) { return findMember(value, "typeId") != nullptr; }},
    {JsonForm::kFieldTag<QvSim::QvExtension*>, Types::kExtensionType,
        [](Json::Value const& value) { return findMember(value, "Path") != nullptr; }},
    {JsonForm::kFieldTag<Qv::QvString<512>>, Types::kFilenameType,
        [](Json::Value const& value) { return value.isString(); }},
    {JsonForm::kFieldTag<Qv::QvMaterial*>, Types::kMaterialType,
        [](Json::Value const& value) { return value.isString(); }},
};

DataTypeEnum typeOfObject(Json::Value const& object)
{
    auto const tag = std::find_if(std::begin(kTags), std::end(kTags), [&](Tag const& candidate) {
        Json::Value const* const value = findOnlyMember(object, candidate.name);
        return value && candidate.fits(*value);
    });
    return tag != std::end(kTags) ? tag->type : Types::kUnknownType;
}

bool isGreatInteger(Json::Value const& value)
{
    // True for 3000000000, false for 7 and for -5.
    return value.isUInt() && !value.isInt();
}

DataTypeEnum typeOfArray(Json::Value const& array)
{
    if (!hasNumbers(array)) {
        return Types::kUnknownType;
    }
    // The length alone decides: [1, 2, 3] is one vector, while [1, 2, 3, 4, 5] has no type here
    // and makeArray() turns it into an array of int fields. Sixteen plain numbers are a transform;
    // a matrix needs its tag.
    switch (array.size()) {
    case 2:
        return Types::kVector2Type;
    case 3:
        return Types::kVector3Type;
    case 4:
        return Types::kVector4Type;
    case 16:
        return Types::kTransformType;
    default:
        return Types::kUnknownType;
    }
}

/// The type of the field that holds the value; none for containers, field arrays and value vectors.
DataTypeEnum typeOfField(Json::Value const& value)
{
    switch (value.type()) {
    case Json::intValue:
    case Json::uintValue:
        // Each integer that does not fit into an int is given the unsigned type, such as
        // 3000000000. Whether it fits into 32 bits is checked when the value is read.
        return value.isInt() ? Types::kIntegerType : Types::kUnsignedIntegerType;
    case Json::realValue:
        return Types::kDoubleType;
    case Json::stringValue:
        return Types::kStringType;
    case Json::booleanValue:
        return Types::kBooleanType;
    case Json::arrayValue:
        return typeOfArray(value);
    case Json::objectValue:
        return typeOfObject(value);
    default:
        return Types::kUnknownType;
    }
}

/// Makes the child of a container that a member of a document stands for.
class FieldMaker
{
public:
    FieldMaker(std::string const& name, Container& container)
        : m_name(name)
        , m_container(container)
    {
    }

    FieldBase* make(Json::Value const& value) const
    {
        // A null would match none of the branches below and end as an empty container.
        if (value.isNull()) {
            refuse("load invalid data for QvData::Field in '" + containerName() + "'.");
        }
        if (DataTypeEnum const type = typeOfField(value); type != Types::kUnknownType) {
            return Types::produce(type, m_name, &m_container);
        }
        if (value.isArray()) {
            return makeArray(value);
        }
        // The vector name alone does not make a vector. With {"x": 1, "y": 2} under it,
        // typeOfElements() finds no type, makeVector() answers null, and the object becomes a
        // container with a child of that name.
        Json::Value const* const elements = findOnlyMember(value, JsonForm::kVector);
        FieldBase* const vector = elements ? makeVector(*elements) : nullptr;
        return vector ? vector : make<Container>();
    }

private:
    std::string containerName() const { return m_container.getID().str(); }

    template <class T>
    FieldBase* make() const
    {
        auto* const field = new T(m_name, &m_container);
        // Loading a later document into the same container may erase deletable children that the
        // document does not name.
        field->_setDeletable(true);
        return field;
    }

    /// The type of the array follows from the first element.
    FieldBase* makeArray(Json::Value const& array) const
    {
        // An empty array gives no hint and becomes an array of containers, as does one that starts
        // with an untagged object. [[1, 2], [3, 4]] starts with a two-number vector and becomes an
        // array of such fields. [[1, 2, 3, 4, 5]] is refused, because its first element has no
        // type and is no object.
        DataTypeEnum const type = array.empty() ? Types::kUnknownType : typeOfField(array[0]);
        if (type == Types::kUnknownType) {
            if (!array.empty() && !array[0].isObject()) {
                refuse("load invalid data for Json tag '" + m_name + "' in '" + containerName() + "'.");
            }
            return make<FieldArray<Container>>();
        }
        // Stays null when the list has no entry for the type; makeField() turns that into an
        // exception.
        FieldBase* field = nullptr;
        FieldValueTypes::find(type, [&]<class T>(std::type_identity<T>) { field = make<FieldArray<Field<T>>>(); });
        return field;
    }

    /// Null when the elements are of no type that vectors have.
    FieldBase* makeVector(Json::Value const& elements) const
    {
        FieldBase* field = nullptr;
        JsonForm::VectorItemTypes::find(
            typeOfElements(elements), [&]<class T>(std::type_identity<T>) { field = make<Vector<T>>(); });
        return field;
    }

    DataTypeEnum typeOfElements(Json::Value const& elements) const
    {
        // The table's own check is not used here, since it describes a single value. Under the tag
        // there must be an array, which may be empty.
        if (elements.isObject()) {
            // The tag stands around all elements.
            auto const tag = std::find_if(std::begin(kTags), std::end(kTags), [&](Tag const& candidate) {
                Json::Value const* const values = findOnlyMember(elements, candidate.name);
                return values && values->isArray();
            });
            return tag != std::end(kTags) ? tag->type : Types::kUnknownType;
        }
        if (!elements.isArray()) {
            return Types::kUnknownType;
        }
        // Without a tag or an element there is nothing to infer from, so double is the default.
        if (elements.empty()) {
            return Types::kDoubleType;
        }
        Json::Value const& first = elements[0];
        DataTypeEnum const type = typeOfField(first);
        // Nested elements must start with a real number: [[1.0, 2]] is a vector of two-number
        // vectors, while [[1, 2]] is refused below.
        bool const hasWholeNumbers = hasNumbers(first) && first[0].type() != Json::realValue;
        if (!first.isObject() && (type == Types::kUnknownType || hasWholeNumbers)) {
            refuse("read invalid JSON data in " + containerName() + ".");
        }
        // With [1, 3000000000] the first element suggests int, but the second needs the unsigned
        // type.
        if (type == Types::kIntegerType && std::any_of(elements.begin(), elements.end(), isGreatInteger)) {
            // The first number fits into an int, but not all do: this is a vector of unsigned integers.
            return Types::kUnsignedIntegerType;
        }
        // Objects inside the array give no type, even tagged ones, because the tag of a vector
        // stands around its elements. The caller then makes a container.
        return first.isObject() ? Types::kUnknownType : type;
    }

    // Kept by reference: a maker must not outlive the name and the container it was given.
    // makeField() uses it only as a temporary.
    std::string const& m_name;
    Container& m_container;
};

} // namespace

FieldBase& makeField(std::string const& name, Json::Value const& value, Container& container)
{
    FieldBase* const field = FieldMaker(name, container).make(value);
    if (!field) {
        refuse("load invalid data for QvData::Field in '" + std::string(container.getID().str()) + "'.");
    }
    return *field;
}

} // namespace QvPersistence

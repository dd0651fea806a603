/// How json_iarchive reads fields that JsonFieldWriter.cpp has written, and that people may have edited.

#include "JSONInArchiveInternalData.h"
#include "JsonFieldForm.h"
#include "JsonFieldMaker.h"

#include "Qv/FlagGuard.h"
#include "QvData/FieldArrayBase.h"
#include "QvData/NotificationScope.h"
#include "QvData/Vector.h"
#include "archives/SerializeFilename.h"
#include "archives/Storable.h"

#include <algorithm>
#include <concepts>
#include <stdexcept>
#include <utility>

namespace JsonForm = QvPersistence::JsonForm;

namespace boost::archive {
namespace {

[[noreturn]] void refuseType(char const* what)
{
    throw std::runtime_error(std::string("JSONInArchive: ") + what + " an unkown field type!!!!");
}

// The general case. The overloads below are no templates and so are preferred for their exact
// field types.
template <class T>
void loadValue(json_iarchive& archive, QvData::Field<T>& field)
{
    T value = QvData::ValueTraits<T>::defaultValue();
    // bool counts as integral in C++, so it is excluded by name and loaded as itself.
    if constexpr (std::integral<T> && !std::same_as<T, bool>) {
        int number = 0;
        archive.load(number);
        value = static_cast<T>(number);
    } else if constexpr (JsonForm::kFieldTag<T> != nullptr) {
        archive >> serialization::make_nvp(JsonForm::kFieldTag<T>, value);
    } else {
        archive.load(value);
    }
    // Set last, so that an exception while reading leaves the field as it was.
    field.setValue(value);
}

/// Archives write numbers above the greatest int as the negative ones with the same bits; people write them as they
/// are.
void loadValue(json_iarchive& archive, QvData::Field<unsigned int>& field)
{
    // A double holds each 32-bit integer exactly, signed or unsigned, so one read covers both ways
    // of writing.
    double number = 0;
    archive.load(number);
    // Both bounds are exclusive, so the whole numbers from -2147483648 to 4294967295 pass. The
    // negated form also refuses NaN, for which both comparisons are false.
    if (!(number > -2147483649.0 && number < 4294967296.0)) {
        throw std::runtime_error("JSON archive: a number takes more than 32 bits.");
    }
    // Converting a negative double straight to an unsigned type is undefined. By way of a signed
    // integer, -1 becomes 4294967295.
    field.setValue(static_cast<unsigned int>(static_cast<long>(number)));
}

void loadValue(json_iarchive& archive, QvData::Field<QvSim::QvExtension*>& field)
{
    QvData::serializeFieldValue(archive, JsonForm::kFieldTag<QvSim::QvExtension*>, field);
}

/// Archives write the plain name; older files have it under a tag.
void loadValue(json_iarchive& archive, QvData::Field<Qv::QvMaterial*>& field)
{
    char const* const tag = JsonForm::kFieldTag<Qv::QvMaterial*>;
    std::string name;
    // load_end() belongs to a load_start() that has found the tag, so the untagged branch must not
    // call it.
    if (archive.load_start(tag)) {
        archive.load(name);
        archive.load_end(tag);
    } else {
        archive.load(name);
    }
    field.setMaterialByName(name);
}

void loadValue(json_iarchive& archive, QvData::Field<Qv::QvString<512>>& field)
{
    std::string path;
    QvPersistence::serializeFilename(archive, path, JsonForm::kFieldTag<Qv::QvString<512>>);
    field.setValue(path);
}

/// Removes the deletable children that are not among `names`: an earlier document may have made them. False when an
/// observer has destroyed the container.
bool removeOthers(QvData::Container& container, std::vector<std::string> const& names)
{
    // The names become ids before sorting, because the binary search below compares ids, whose
    // order need not be that of the texts.
    std::vector<Qv::QvID> ids(names.begin(), names.end());
    std::sort(ids.begin(), ids.end());
    QvData::NotificationScope const scope(&container);
    auto const& children = container.getChildren();
    // Walking backwards keeps the remaining indexes valid after an erase. goesOn() is tested
    // first, because `children` refers into the container and must not be touched once that is
    // destroyed.
    for (std::size_t index = children.size(); scope.goesOn() && index-- > 0;) {
        // Observers of an erase may have removed further children, so the index is compared with
        // the present size again.
        if (index < children.size() && children[index]->isDeletable() &&
            !std::binary_search(ids.begin(), ids.end(), children[index]->getID())) {
            container.erase(container.begin() + static_cast<std::ptrdiff_t>(index));
        }
    }
    return scope.goesOn();
}

} // namespace

void json_iarchive::load(QvData::FieldBase& field)
{
    Qv::FlagGuard const inside(m_isInFieldValue);
    // These three kinds are told apart by their type before the visit, which handles the remaining
    // value types and answers false for one it does not know.
    if (field.getType() == QvData::Types::kContainerType) {
        load(static_cast<QvData::Container&>(field));
    } else if (field.getType() == QvData::Types::kVectorType) {
        load(static_cast<QvData::VectorBase&>(field));
    } else if (QvData::Types::isExtensionPointer(field.getType())) {
        loadValue(*this, static_cast<QvData::Field<QvSim::QvExtension*>&>(field));
    } else if (!QvData::FieldValueTypes::visit(field, [this](auto& typed) { loadValue(*this, typed); })) {
        refuseType("deserializing");
    }
}

void json_iarchive::load(QvData::Container& container)
{
    // A field array is a container, too, but its elements are matched by position. It has to leave
    // before removeOthers() compares names.
    if (auto* const array = dynamic_cast<QvData::FieldArrayBase*>(&container)) {
        load(*array);
        return;
    }
    QvData::NotificationScope const scope(&container);
    std::vector<std::string> const names = m_document->getMemberNames();
    // Leftover children go before new ones are made. When this answers false the container no
    // longer exists, so nothing may touch it.
    if (!removeOthers(container, names)) {
        return;
    }
    for (auto name = names.begin(); scope.goesOn() && name != names.end(); ++name) {
        if (m_document->enterMember(name->c_str())) {
            QvData::FieldBase& child = container[Qv::QvID(*name)];
            // An invalid child means that the container has none of that name. The new field is
            // made from the value's shape and then read from the same value; an existing child
            // keeps its type, whatever the value looks like.
            load(child.isValid() ? child : QvPersistence::makeField(*name, m_document->current(), container));
            m_document->leaveMember();
        }
    }
}

void json_iarchive::load(QvData::FieldArrayBase& array)
{
    QvData::NotificationScope const scope(&array);
    unsigned int const count = startArrayValue();
    array.resize(count);
    // The array may be shorter than `count`: its range may not allow as many elements, and observers may remove some.
    for (std::size_t index = 0; scope.goesOn() && index < std::min<std::size_t>(count, array.size()); ++index) {
        // Runs once for each element that is read. Elements of the document beyond the size of the
        // array stay unread.
        startArrayValueItem();
        load(array.at(index));
        endArrayValueItem();
    }
    endArrayValue();
}

void json_iarchive::load(QvData::VectorBase& vector)
{
    Qv::FlagGuard const inside(m_isInFieldValue);
    // Without this member the vector keeps its elements.
    if (!load_start(JsonForm::kVector)) {
        return;
    }
    // The cast inside is valid because T is looked up by the vector's own data type.
    bool const isKnown = JsonForm::VectorItemTypes::find(vector.getDataType(), [&]<class T>(std::type_identity<T>) {
        loadDataVector(static_cast<QvData::Vector<T>&>(vector), JsonForm::kFieldTag<T>);
    });
    if (!isKnown) {
        refuseType("serializing");
    }
    load_end(JsonForm::kVector);
}

/// Observers are told of a new number of elements, and only when all elements are read.
template <class T>
void json_iarchive::loadDataVector(QvData::Vector<T>& vector, char const* tag)
{
    // The tag is null for types that are written without one, such as double, so load_start() and
    // load_end() have to accept null.
    if (!load_start(tag)) {
        return;
    }
    Qv::QvArray<T> elements;
    load_override(elements);
    load_end(tag);
    // With equal sizes the elements are overwritten in place, without setElements(). This relies
    // on the raw memory being vector.size() consecutive values of type T.
    if (elements.size() == vector.size()) {
        std::move(elements.begin(), elements.end(), static_cast<T*>(vector.getRawMemory()));
    } else {
        vector.setElements(elements);
    }
}

// Explicit instantiation lets translation units that do not see the template's body link to these
// versions.
template void json_iarchive::loadDataVector(QvData::Vector<QvMath::Vector2T<double>>&, char const*);
template void json_iarchive::loadDataVector(QvData::Vector<QvMath::Vector3T<double>>&, char const*);
template void json_iarchive::loadDataVector(QvData::Vector<QvMath::Vector4T<double>>&, char const*);
template void json_iarchive::loadDataVector(QvData::Vector<QvMath::QuaternionT<double>>&, char const*);
template void json_iarchive::loadDataVector(QvData::Vector<QvMath::Matrix44T<double>>&, char const*);
template void json_iarchive::loadDataVector(QvData::Vector<Qv::QvTransform>&, char const*);
template void json_iarchive::loadDataVector(QvData::Vector<Qv::QvColor>&, char const*);

} // namespace boost::archive

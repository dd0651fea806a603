/// How json_oarchive writes fields: only their values, in the form that people edit.

#include "JsonFieldForm.h"

#include "Qv/FlagGuard.h"
#include "QvData/FieldArrayBase.h"
#include "QvData/Vector.h"
#include "archives/SerializeFilename.h"
#include "archives/Storable.h"

#include <concepts>
#include <stdexcept>

namespace JsonForm = QvPersistence::JsonForm;

namespace boost::archive {
namespace {

[[noreturn]] void refuseType()
{
    throw std::runtime_error("JSONOutArchive: serializing an unkown field type!!!!");
}

// Chooses the written form at compile time. The order of the branches matters: extensions,
// materials and filenames have tags as well, and the general branch for tagged types would catch
// them if it came first.
template <class T>
void saveValue(json_oarchive& archive, QvData::Field<T> const& field)
{
    if constexpr (std::same_as<T, QvSim::QvExtension*>) {
        // The function is used for reading, too. It does not change a field that is written.
        auto& written = const_cast<QvData::Field<T>&>(field);
        QvData::serializeFieldValue(archive, JsonForm::kFieldTag<T>, written);
    } else if constexpr (std::same_as<T, Qv::QvMaterial*>) {
        // Only the name is written, without the tag. The reader's overload for materials takes
        // both forms.
        archive.save(field.getStoredMaterialName());
    } else if constexpr (std::same_as<T, Qv::QvString<512>>) {
        // A local copy, so that whatever the call does to the path does not reach the field.
        std::string path = field.getValue().c_str();
        QvPersistence::serializeFilename(archive, path, JsonForm::kFieldTag<T>);
    } else if constexpr (std::integral<T> && !std::same_as<T, bool>) {
        // Readers expect all integers to fit into an int: great unsigned ones become negative.
        archive.save(static_cast<int>(field.getValue()));
    } else if constexpr (JsonForm::kFieldTag<T> != nullptr) {
        // make_nvp() takes a reference to a named object, so the value is bound to a name first.
        T const& value = field.getValue();
        archive << serialization::make_nvp(JsonForm::kFieldTag<T>, value);
    } else {
        archive.save(field.getValue());
    }
}

} // namespace

void json_oarchive::save(QvData::FieldBase const& field)
{
    Qv::FlagGuard const inside(m_isInFieldValue);
    // The tests stand in the same order as in json_iarchive::load(), so that both sides choose the
    // same form for a field.
    if (field.getType() == QvData::Types::kContainerType) {
        save(static_cast<QvData::Container const&>(field));
    } else if (field.getType() == QvData::Types::kVectorType) {
        save(static_cast<QvData::VectorBase const&>(field));
    } else if (QvData::Types::isExtensionPointer(field.getType())) {
        saveValue(*this, static_cast<QvData::Field<QvSim::QvExtension*> const&>(field));
    } else if (!QvData::FieldValueTypes::visit(field, [this](auto const& typed) { saveValue(*this, typed); })) {
        refuseType();
    }
}

void json_oarchive::save(QvData::Container const& container)
{
    // Elements of a field array are written by position, not by name, so the array must not reach
    // the loop over named children.
    if (auto const* const array = dynamic_cast<QvData::FieldArrayBase const*>(&container)) {
        save(*array);
        return;
    }
    for (QvData::FieldBase const* const child : container) {
        // The id becomes the member's name, by which the reader finds the child again. The start
        // and the end have to be given the same one.
        save_start(child->getID().str());
        save(*child);
        save_end(child->getID().str());
    }
}

void json_oarchive::save(QvData::FieldArrayBase const& array)
{
    // For an empty array the loop does nothing, but this call and endArrayValue() still run as a
    // pair.
    startArrayValue();
    for (std::size_t index = 0; index < array.size(); ++index) {
        startArrayValueItem();
        save(array.at(index));
        endArrayValueItem();
    }
    endArrayValue();
}

void json_oarchive::save(QvData::VectorBase const& vector)
{
    Qv::FlagGuard const inside(m_isInFieldValue);
    // A vector of colors gets two levels, "Vector" and "QvColor" below it, around its elements. A
    // vector of doubles has no tag, so its elements stand directly under "Vector". The field maker
    // recognizes both forms when it has to infer the type.
    save_start(JsonForm::kVector);
    bool const isKnown = JsonForm::VectorItemTypes::find(vector.getDataType(), [&]<class T>(std::type_identity<T>) {
        saveDataVector(static_cast<QvData::Vector<T> const&>(vector), JsonForm::kFieldTag<T>);
    });
    // Vectors of float end here, for instance, because the list of item types has no float.
    if (!isKnown) {
        refuseType();
    }
    save_end(JsonForm::kVector);
}

template <class T>
void json_oarchive::saveDataVector(QvData::Vector<T> const& vector, char const* tag)
{
    // As in the reader, the tag may be null, and the start and end calls are made all the same.
    save_start(tag);
    // The elements are handed over as one array, not one by one as in a field array.
    save_override(vector.getElements());
    save_end(tag);
}

// These versions are emitted here for callers in other translation units that do not see the
// template's body.
template void json_oarchive::saveDataVector(QvData::Vector<QvMath::Vector2T<double>> const&, char const*);
template void json_oarchive::saveDataVector(QvData::Vector<QvMath::Vector3T<double>> const&, char const*);
template void json_oarchive::saveDataVector(QvData::Vector<QvMath::Vector4T<double>> const&, char const*);
template void json_oarchive::saveDataVector(QvData::Vector<QvMath::QuaternionT<double>> const&, char const*);
template void json_oarchive::saveDataVector(QvData::Vector<QvMath::Matrix44T<double>> const&, char const*);
template void json_oarchive::saveDataVector(QvData::Vector<Qv::QvTransform> const&, char const*);
template void json_oarchive::saveDataVector(QvData::Vector<Qv::QvColor> const&, char const*);

} // namespace boost::archive

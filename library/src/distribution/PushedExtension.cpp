#include "PushedExtension.h"

#include "QvData/FieldArrayBase.h"
#include "QvPlatform/Log.h"
#include "Records.h"
#include "application/ApplicationObject.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <sstream>

namespace QvSim {
namespace {

using QvSerializationUtils::kDeepestNesting;
using QvSerializationUtils::readPlain;
using QvSerializationUtils::readString;
using QvSerializationUtils::writePlain;
using QvSerializationUtils::writeString;

void writeFields(std::ostream& stream, std::vector<DynamicField> const& fields)
{
    writePlain<std::uint64_t>(stream, fields.size());
    for (DynamicField const& field : fields) {
        writeString(stream, field.name);
        writeString(stream, field.parentPath);
        writePlain(stream, static_cast<std::uint8_t>(field.type));
    }
}

void readFields(std::istream& stream, std::vector<DynamicField>& fields)
{
    auto const count = readPlain<std::uint64_t>(stream);
    for (std::uint64_t i = 0; i < count && !stream.fail(); ++i) {
        DynamicField& field = fields.emplace_back();
        readString(stream, field.name);
        readString(stream, field.parentPath);
        field.type = static_cast<QvData::Types::DataTypeEnum>(readPlain<std::uint8_t>(stream));
    }
}

/// Arrays look after their elements themselves.
QvData::Container* asPlainContainer(QvData::FieldBase* field)
{
    return field && field->getType() == QvData::Types::kContainerType && !dynamic_cast<QvData::FieldArrayBase*>(field)
               ? static_cast<QvData::Container*>(field)
               : nullptr;
}

void collectDynamicFields(QvData::Container& container, std::vector<DynamicField>& fields)
{
    for (QvData::FieldBase* const field : container.getChildren()) {
        if (dynamic_cast<QvData::FieldArrayBase*>(field)) {
            continue;
        }
        if (field->isDeletable()) {
            fields.push_back({field->getID().str(), container.getPath(), field->getType()});
        }
        if (QvData::Container* const below = asPlainContainer(field)) {
            collectDynamicFields(*below, fields);
        }
    }
}

std::string saveImplementation(QvExtension& extension)
{
    std::ostringstream stream(std::ios::out | std::ios::binary);
    try {
        implementationOf(&extension)->onSaving(stream);
    } catch (std::exception const& error) {
        Qv::LogWarn(
            "Extension Broadcaster: '%s' fatal error onSaving() [%s]\n", extension.getName().c_str(), error.what());
    }
    return stream.str();
}

} // namespace

// Ids

PushedIDs PushedIDs::of(QvExtension const& extension)
{
    PushedIDs ids{extension.getContentID().getRawIDAsWords(), {}};
    QvObject const* const owner = extension.getOwner();
    if (owner && owner->getCreationKey().uuid != ApplicationObject::kInternalFactoryKey.uuid) {
        ids.owner = owner->getContentID().getRawIDAsWords();
    }
    return ids;
}

void PushedIDs::write(std::ostream& stream) const
{
    for (std::uint64_t const word : {extension.first, extension.second, owner.first, owner.second}) {
        writePlain(stream, word);
    }
}

void PushedIDs::read(std::istream& stream)
{
    for (std::uint64_t* const word : {&extension.first, &extension.second, &owner.first, &owner.second}) {
        *word = readPlain<std::uint64_t>(stream);
    }
    if (owner.first == 0 || owner.second == 0) {
        owner = {};
    }
}

// Fields

std::vector<DynamicField> DynamicField::of(QvData::Container& container)
{
    std::vector<DynamicField> fields;
    collectDynamicFields(container, fields);
    return fields;
}

void DynamicField::synchronize(QvData::Container& container, std::vector<DynamicField> const& fields)
{
    auto const findParent = [&](DynamicField const& field) {
        return field.parentPath == container.getPath()
                   ? &container
                   : asPlainContainer(container.findFieldFromPath(field.parentPath));
    };
    std::vector<DynamicField> former = of(container);
    for (DynamicField const& field : fields) {
        auto const present = std::find(former.begin(), former.end(), field);
        if (present != former.end()) {
            former.erase(present);
        } else if (QvData::Container* const parent = findParent(field)) {
            parent->addField(Qv::QvID(field.name), field.type);
        }
    }
    for (DynamicField const& field : former) {
        if (QvData::Container* const parent = findParent(field)) {
            parent->removeField(Qv::QvID(field.name));
        }
    }
}

// The tree

PushedExtension PushedExtension::describe(QvExtension& extension)
{
    PushedExtension pushed;
    pushed.ids = PushedIDs::of(extension);
    pushed.name = extension.getName();
    pushed.key = extension.getCreationKey();
    pushed.dynamicFields = {DynamicField::of(*extension.getInputContainer()),
        DynamicField::of(*extension.getOutputContainer()), DynamicField::of(*extension.getParameterContainer())};

    std::ostringstream values(std::ios::out | std::ios::binary);
    QvSerializationUtils::serializeFieldTree(*extension.getFieldsContainer(), values, nullptr, nullptr, true);
    pushed.fieldValues = values.str();
    pushed.implementationData = saveImplementation(extension);

    if (QvObject const* const object = extension.toObject()) {
        pushed.isObject = true;
        pushed.definitionFileName = object->getDefinitionFileName().c_str();
        for (std::size_t i = 0; i < object->getExtensionCount(); ++i) {
            pushed.children.push_back(describe(*object->getExtension(i)));
        }
    }
    return pushed;
}

void PushedExtension::write(std::ostream& stream) const
{
    writeHeader(stream);
    writeContent(stream);
}

void PushedExtension::writeHeader(std::ostream& stream) const
{
    ids.write(stream);
    for (std::string const& text : {name, key.uuid.toString(), key.category, key.type, key.pluginName}) {
        writeString(stream, text);
    }
    for (auto const& fields : dynamicFields) {
        writeFields(stream, fields);
    }
    writePlain<std::uint64_t>(stream, children.size());
    for (PushedExtension const& child : children) {
        child.writeHeader(stream);
    }
    if (isObject) {
        writeString(stream, definitionFileName);
    }
}

void PushedExtension::writeContent(std::ostream& stream) const
{
    writeString(stream, fieldValues);
    writeString(stream, implementationData);
    writePlain<std::uint64_t>(stream, children.size());
    for (PushedExtension const& child : children) {
        child.writeContent(stream);
    }
}

bool PushedExtension::read(std::string const& payload, IsObject const& askIsObject)
{
    std::istringstream stream(payload, std::ios::in | std::ios::binary);
    return readHeader(stream, askIsObject, 0) && readContent(stream) &&
           stream.peek() == std::istringstream::traits_type::eof();
}

bool PushedExtension::readHeader(std::istream& stream, IsObject const& askIsObject, int depth)
{
    ids.read(stream);
    std::string uuid;
    for (std::string* const text : {&name, &uuid, &key.category, &key.type, &key.pluginName}) {
        readString(stream, *text);
    }
    key.uuid = QvUuid(uuid);
    for (auto& fields : dynamicFields) {
        readFields(stream, fields);
    }
    auto const childCount = readPlain<std::uint64_t>(stream);
    if (stream.fail() || ids.extension == PushedIDs::RawID() || depth > kDeepestNesting) {
        return false;
    }
    for (std::uint64_t i = 0; i < childCount; ++i) {
        if (!children.emplace_back().readHeader(stream, askIsObject, depth + 1)) {
            return false;
        }
    }
    isObject = childCount != 0 || askIsObject(*this);
    if (isObject) {
        readString(stream, definitionFileName);
    }
    return !stream.fail();
}

bool PushedExtension::readContent(std::istream& stream)
{
    readString(stream, fieldValues);
    readString(stream, implementationData);
    return readPlain<std::uint64_t>(stream) == children.size() && !stream.fail() &&
           std::all_of(
               children.begin(), children.end(), [&](PushedExtension& child) { return child.readContent(stream); });
}

} // namespace QvSim

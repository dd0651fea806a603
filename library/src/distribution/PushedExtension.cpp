/*
 * Carries an extension and the tree below it to another process. describe() gathers the tree from
 * living extensions, write() puts it into bytes, and read() rebuilds the description without
 * making any extension. The payload is walked twice in the same order, parents before children:
 * first the headers, then the contents. Each reading function mirrors a writing one, so the two
 * must change together. DynamicField::synchronize() brings a container to the set of run-time
 * fields that a description lists.
 */
#include "PushedExtension.h"

#include "Qv/PortableStream.h"
#include "QvData/FieldArrayBase.h"
#include "QvData/FieldInternal.h"
#include "QvPlatform/Log.h"
#include "Records.h"
#include "application/ApplicationObject.h"
#include "distribution/QvSerializationUtils.h"
#include "extensions/CallPlugin.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <sstream>

namespace QvSim {
namespace {

using QvSerializationUtils::kDeepestNesting;
using QvSerializationUtils::readText;
using QvSerializationUtils::writeText;

void writeFields(ByteWriter& bytes, std::vector<DynamicField> const& fields)
{
    bytes.put<std::uint64_t>(fields.size());
    for (DynamicField const& field : fields) {
        writeText(bytes, field.name);
        writeText(bytes, field.parentPath);
        bytes.put(static_cast<std::uint8_t>(field.type));
    }
}

void readFields(ByteReader& bytes, std::vector<DynamicField>& fields)
{
    auto const count = bytes.get<std::uint64_t>();
    // The count comes from the payload and may be far too high, so the loop ends at the first
    // failed read and nothing is reserved for it. The last entry may then be incomplete;
    // readHeader() refuses the payload in that case.
    for (std::uint64_t i = 0; i < count && !bytes.hasFailed(); ++i) {
        DynamicField& field = fields.emplace_back();
        readText(bytes, field.name);
        readText(bytes, field.parentPath);
        field.type = static_cast<QvData::Types::DataTypeEnum>(bytes.get<std::uint8_t>());
    }
}

/// Null also for arrays, which make their elements themselves.
QvData::Container* asPlainContainer(QvData::FieldBase* field)
{
    // The type is asked first, because the cast is only valid for a container.
    return field && field->getType() == QvData::Types::kContainerType && !dynamic_cast<QvData::FieldArrayBase*>(field)
               ? static_cast<QvData::Container*>(field)
               : nullptr;
}

// A field is listed before those below it, so that synchronize() can add a container before its
// content. Arrays and temporary fields are left out together with what they contain.
void collectDynamicFields(QvData::Container& container, std::vector<DynamicField>& fields)
{
    for (QvData::FieldBase* const field : container.getChildren()) {
        if (dynamic_cast<QvData::FieldArrayBase*>(field) || QvData::FieldInternal::isTemporary(*field)) {
            continue;
        }
        if (field->isDeletable()) {
            fields.push_back({field->getID().str(), container.getPath(), field->getType()});
        }
        // Also goes into containers that are not deletable themselves, as fields may have been
        // added to them.
        if (QvData::Container* const below = asPlainContainer(field)) {
            collectDynamicFields(*below, fields);
        }
    }
}

std::string saveImplementation(QvExtension& extension)
{
    Qv::PortableStream<std::ostringstream> stream(std::ios::out | std::ios::binary);
    static constexpr PluginFault kFault{Qv::LogWarn, "Extension Broadcaster: '%s' fatal error onSaving() [%s]\n",
        "Extension Broadcaster: '%s' unhandled exception in onSaving()\n"};
    callPlugin(
        kFault, [&] { implementationOf(&extension)->onSaving(stream); }, extension);
    // When onSaving() fails, what it wrote until then is still returned.
    return stream.str();
}

} // namespace

// Ids

PushedIDs PushedIDs::of(QvExtension const& extension)
{
    PushedIDs ids{extension.getContentID().getRawIDAsWords(), {}};
    QvObject const* const owner = extension.getOwner();
    // The owner stays null for an extension without one and for one held by the internal object of
    // the application.
    if (owner && owner->getCreationKey().uuid != ApplicationObject::kInternalFactoryKey.uuid) {
        ids.owner = owner->getContentID().getRawIDAsWords();
    }
    return ids;
}

PushedIDs PushedIDs::from(std::vector<std::uint8_t> const& payload)
{
    ByteReader bytes(payload.data(), payload.size());
    PushedIDs ids;
    ids.read(bytes);
    return ids;
}

void PushedIDs::write(ByteWriter& bytes) const
{
    for (std::uint64_t const word : {extension.first, extension.second, owner.first, owner.second}) {
        bytes.put(word);
    }
}

void PushedIDs::read(ByteReader& bytes)
{
    for (std::uint64_t* const word : {&extension.first, &extension.second, &owner.first, &owner.second}) {
        *word = bytes.get<std::uint64_t>();
    }
    // An owner with one word missing counts as none: 5 and 0 become 0 and 0.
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
    // The path of the container itself is compared first, the others are searched below it. Null
    // when the parent is missing or is no plain container; the field is then passed over.
    auto const findParent = [&](DynamicField const& field) {
        return field.parentPath == container.getPath()
                   ? &container
                   : asPlainContainer(container.findFieldFromPath(field.parentPath));
    };
    // Starts with the fields that are present and strikes out those that are wanted; what is left
    // gets removed. With A and B present and B and C wanted, B is struck out, C is added and A is
    // removed.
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
        // A container stands in the list before its fields and may have been removed just now,
        // together with them. Its fields then find no parent and need nothing more.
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
        // The children keep the order of the object. Both passes over the payload rely on it to
        // match a content with its header.
        for (std::size_t i = 0; i < object->getExtensionCount(); ++i) {
            pushed.children.push_back(describe(*object->getExtension(i)));
        }
    }
    return pushed;
}

void PushedExtension::write(ByteWriter& bytes) const
{
    writeHeader(bytes);
    writeContent(bytes);
}

// The file name comes after the headers of the children and is there for objects only. No flag
// tells of it, so a reader that judges isObject differently would misread what follows.
void PushedExtension::writeHeader(ByteWriter& bytes) const
{
    ids.write(bytes);
    for (std::string const& text : {name, key.uuid.toString(), key.category, key.type, key.pluginName}) {
        writeText(bytes, text);
    }
    for (auto const& fields : dynamicFields) {
        writeFields(bytes, fields);
    }
    bytes.put<std::uint64_t>(children.size());
    for (PushedExtension const& child : children) {
        child.writeHeader(bytes);
    }
    if (isObject) {
        writeText(bytes, definitionFileName);
    }
}

void PushedExtension::writeContent(ByteWriter& bytes) const
{
    writeText(bytes, fieldValues);
    writeText(bytes, implementationData);
    // The count is written a second time, so that readContent() can notice when the two passes do
    // not match.
    bytes.put<std::uint64_t>(children.size());
    for (PushedExtension const& child : children) {
        child.writeContent(bytes);
    }
}

bool PushedExtension::read(std::vector<std::uint8_t> const& payload, IsObject const& askIsObject)
{
    ByteReader bytes(payload.data(), payload.size());
    // The content is read only after a valid header, and bytes left over at the end also make the
    // payload invalid. After false this may be partly filled and should not be used.
    return readHeader(bytes, askIsObject, 0) && readContent(bytes) && bytes.countRemaining() == 0;
}

bool PushedExtension::readHeader(ByteReader& bytes, IsObject const& askIsObject, int depth)
{
    ids.read(bytes);
    std::string uuid;
    for (std::string* const text : {&name, &uuid, &key.category, &key.type, &key.pluginName}) {
        readText(bytes, *text);
    }
    key.uuid = QvUuid(uuid);
    for (auto& fields : dynamicFields) {
        readFields(bytes, fields);
    }
    auto const childCount = bytes.get<std::uint64_t>();
    // The depth is 0 at the root and grows by one for each level. The limit ends the recursion
    // before a deeply nested payload can use up the stack.
    if (bytes.hasFailed() || ids.extension == PushedIDs::RawID() || depth > kDeepestNesting) {
        return false;
    }
    // A count that is too high does no harm beyond the first child that cannot be read, as that
    // one ends the loop.
    for (std::uint64_t i = 0; i < childCount; ++i) {
        if (!children.emplace_back().readHeader(bytes, askIsObject, depth + 1)) {
            return false;
        }
    }
    // Only objects are described with children, so the question is left for those without. It can
    // rely on the ids, the name, the key and the dynamic fields, which have been read by now, but
    // not on the file name.
    isObject = childCount != 0 || askIsObject(*this);
    if (isObject) {
        readText(bytes, definitionFileName);
    }
    return !bytes.hasFailed();
}

bool PushedExtension::readContent(ByteReader& bytes)
{
    readText(bytes, fieldValues);
    readText(bytes, implementationData);
    // The counts must agree before the children are read, since the headers decide how many there
    // are.
    return bytes.get<std::uint64_t>() == children.size() && !bytes.hasFailed() &&
           std::all_of(
               children.begin(), children.end(), [&](PushedExtension& child) { return child.readContent(bytes); });
}

} // namespace QvSim

/*
 * Reads a tree of field values from bytes into fields that exist here, and drops the values that
 * are unwanted or have no field. read() enters readField(), which chooses the reader by the type
 * in the record, and containers lead back to it through readContainer() and readChild(). A dropped
 * value is still read, because the next one starts right behind it. Where that start can't be
 * known, the bytes are failed or false goes up through the containers. The text readers share the
 * buffer m_text, and m_serializers decides in which format vectors are expected.
 */
#include "FieldTreeReader.h"

#include "FieldWarning.h"
#include "FixedRecord.h"
#include "Qv/AllSteps.h"
#include "Qv/DepthGuard.h"
#include "QvData/ContainerDiff.h"
#include "QvData/ExtensionField.h"
#include "QvData/FieldInternal.h"
#include "QvData/FieldProducers.h"
#include "QvData/FilenameField.h"
#include "QvData/MaterialField.h"
#include "QvData/NotificationScope.h"
#include "QvData/Vector.h"
#include "QvPlatform/Log.h"
#include "Records.h"
#include "VectorItems.h"
#include "connections/ConnectionData.h"
#include "distribution/VectorSerializer.h"
#include "extensions/QvExtension.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentReference.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <array>
#include <memory>

namespace QvSim::QvSerializationUtils {

using namespace QvData;
using Types::DataTypeEnum;

namespace {

// All extension pointers count as one kind, so a record with one such type can go to a field with
// another.
bool isSameKind(DataTypeEnum field, DataTypeEnum record)
{
    return field == record || (Types::isExtensionPointer(field) && Types::isExtensionPointer(record));
}

bool isNumber(DataTypeEnum type)
{
    return type == Types::kIntegerType || type == Types::kUnsignedIntegerType || type == Types::kDoubleType ||
           type == Types::kShortType || type == Types::kUnsignedShortType || type == Types::kBooleanType;
}

void readOtherNumber(FieldBase& field, DataTypeEnum type, FixedRecord const& record, ByteReader& bytes)
{
    // Takes the detour over a temporary field of the record's type: an integer stored for what is
    // now a double is read as an integer, and copyValue() carries it over. After a failed read the
    // field keeps its value.
    std::unique_ptr<FieldBase> const stored(Types::produce(type, field.getID(), nullptr));
    record.read(stored.get(), bytes);
    if (!bytes.hasFailed()) {
        field.copyValue(*stored);
    }
}

/// The path alone may lead to another extension, which has got the name since the record was written, or which has it
/// in this process only.
QvExtension* findExtension(
    std::string const& path, std::pair<std::uint64_t, std::uint64_t> const& rawID, QvObject* root)
{
    // Path and id together are the surest match. Next comes an extension with the recorded id
    // below the same root, which may have got another name.
    QvExtension* const named = QvContentPath(path, root).getExtension();
    if (named && named->getContentID().getRawIDAsWords() == rawID) {
        return named;
    }
    auto const candidates = QvContentRegistry::getExtensionsFromRawID(rawID);
    auto const renamed = std::find_if(
        candidates.begin(), candidates.end(), [&](QvExtension* candidate) { return rootOf(candidate) == root; });
    if (renamed != candidates.end()) {
        return *renamed;
    }
    // The path alone counts before an id that was found only below another root. The result is
    // null only if both searches found nothing.
    return named || candidates.empty() ? named : candidates.front();
}

/// True when the record replaces everything that the stored copy holds.
bool canTake(FieldBase* copy, DataTypeEnum type)
{
    // Vectors and containers other than arrays are refused even if the type matches: children that
    // the record lacks would otherwise stay in the copy.
    return copy && isSameKind(copy->getType(), type) && type != Types::kVectorType &&
           (type != Types::kContainerType || dynamic_cast<FieldArrayBase*>(copy));
}

/// The fields of both sides mostly stand in the same order: then no id is made to search for them.
FieldBase* findChild(Container& container, int id, std::uint32_t index)
{
    auto const& children = container.getChildren();
    // If the third record belongs to the fifth child here, the id at index 2 differs and
    // _findField() has to search.
    if (index < children.size() && children[index]->getID().getValue() == id) {
        return children[index];
    }
    auto const child = container._findField(Qv::QvID(id));
    return child == container.end() ? nullptr : *child;
}

void setMaterial(Field<Qv::QvMaterial*>& field, std::string const& name)
{
    if (name == field.getStoredMaterialName()) {
        return;
    }
    if (name.empty()) {
        field.setValue(nullptr);
    } else {
        field.setMaterialByName(name);
    }
}

} // namespace

// Both are borrowed from the caller of read() and stay the same for the whole tree.
struct FieldTreeReader::Source
{
    ByteReader& bytes;
    FieldFilter const& filter;
};

/// The container that a record goes to.
struct FieldTreeReader::ContainerTarget
{
    Source source;
    // The number of child records, not of bytes.
    std::uint32_t recordSize;
    /// Null when the record is dropped.
    Container* container = nullptr;
    // The same container seen as an array, else null. Its size field needs the checks of
    // readArraySize().
    FieldArrayBase* array = nullptr;
    ContainerDiff::Item* diffItem = nullptr;
    // Children that are missing or can't take their record are made from it instead of being
    // dropped. A ContainerDiff::Item turns this on for itself and for all that is nested in it.
    bool makeMissing = false;
};

// True alone doesn't mean success: several readers fail the bytes and still return true, so a
// caller has to ask bytes.hasFailed() as well.
bool FieldTreeReader::read(FieldBase& field, DataTypeEnum type, ByteReader& bytes, FieldFilter const& filter)
{
    return readField(field, type, {bytes, filter}, m_validOnly, false);
}

bool FieldTreeReader::readField(
    FieldBase& field, DataTypeEnum type, Source const& source, bool validOnly, bool makeMissing)
{
    // The length of such a value is unknown too, so nothing behind it could be read.
    if (type > Types::kMatrix44FloatType) {
        static FieldWarning unknownType(
            "QvSerializationUtils::deserializeFieldTree: Field ", " can't be restored, the data type is unknown.\n");
        unknownType.log(field);
        return false;
    }
    // The filter is asked also when the record has another type than the field.
    bool const wanted = (field.isValid() || !validOnly) && source.filter(field, type);
    bool const apply = wanted && isSameKind(field.getType(), type);

    ByteReader& bytes = source.bytes;
    if (FixedRecord const* const record = FixedRecord::of(type)) {
        // The field may have had another type of number when a state was stored. Frames, which are read with
        // serializers, come from processes with the same plug-ins.
        if (wanted && !apply && !m_serializers && isNumber(type) && isNumber(field.getType())) {
            readOtherNumber(field, type, *record, bytes);
        } else {
            record->read(apply ? &field : nullptr, bytes);
        }
        return true;
    }
    switch (type) {
    case Types::kStringType:
        // The text is read first and `apply` asked second: in the other order an unwanted text
        // would stay in the bytes and be taken for the next record.
        if (readText(bytes, m_text) && apply) {
            static_cast<Field<std::string>&>(field).setValue(m_text);
        }
        return true;
    case Types::kFilenameType:
        if (readText(bytes, m_text) && apply) {
            static_cast<Field<Qv::QvString<512>>&>(field).setValue(Qv::QvString<512>(m_text));
        }
        return true;
    case Types::kMaterialType:
        if (readText(bytes, m_text) && apply) {
            setMaterial(static_cast<Field<Qv::QvMaterial*>&>(field), m_text);
        }
        return true;
    case Types::kContainerType:
        // What the filter said about the container itself isn't passed on; its children are asked
        // about one by one.
        return readContainer(field, source, makeMissing);
    case Types::kVectorType:
        // The item type is read here and not in readVector(), because readIntoNewChild() needs it
        // earlier, to make the vector.
        return readVector(field, bytes, apply, static_cast<DataTypeEnum>(bytes.get<std::uint32_t>()));
    default:
        if (Types::isExtensionPointer(type)) {
            readExtension(apply ? static_cast<Field<QvExtension*>*>(&field) : nullptr, bytes);
        }
        return true;
    }
}

void FieldTreeReader::readExtension(Field<QvExtension*>* field, ByteReader& bytes)
{
    // Path and id are read before the field is looked at, so that a dropped pointer leaves the
    // bytes at the next record.
    readText(bytes, m_text);
    auto const [first, second] = bytes.get<std::array<std::uint64_t, 2>>();
    if (!field || bytes.hasFailed()) {
        return;
    }
    if (QvExtension* const extension = findExtension(m_text, {first, second}, rootOf(field->getOwnerExtension()))) {
        // A field that already waits for this id is left alone, so the same record read again
        // notifies nobody.
        field->setValue(extension);
    } else if (field->getContentId().getRawIDAsWords() != std::pair(first, second)) {
        // Processes send their content in any order: the field waits for an extension that is not here yet.
        field->_takeReference(QvContentReference(QvContentID::createFromWords(first, second)));
        field->_notifyChanged(*field);
    }
}

// Containers

bool FieldTreeReader::readContainer(FieldBase& field, Source const& source, bool makeMissing)
{
    ByteReader& bytes = source.bytes;
    // The record decides how deep the recursion goes. Without this limit a deep one could use up
    // the stack.
    if (m_depth >= kDeepestNesting) {
        bytes.fail();
        return false;
    }
    Qv::DepthGuard const deeper(m_depth);
    ContainerTarget target{source, bytes.get<std::uint32_t>()};
    // Has to be copied while the container is still null: it receives the children once the real
    // container is gone.
    ContainerTarget const nowhere = target;
    // The field may be of another type than the record. Then the container stays null and all
    // children are dropped.
    if (field.getType() == Types::kContainerType) {
        target.container = static_cast<Container*>(&field);
        target.array = dynamic_cast<FieldArrayBase*>(&field);
        target.diffItem = dynamic_cast<ContainerDiff::Item*>(&field);
        target.makeMissing = makeMissing || target.diffItem;
    }
    // An observer of a value may destroy the container. The rest of the record is then read and dropped.
    NotificationScope const scope(target.container);
    bool result = true;
    // An observer throws after its value was read, so the next value can be read. But a field that is being made may
    // throw before that: then nobody knows where the next value starts, and the record fails.
    Qv::AllSteps steps;
    auto const readChildren = [&] {
        for (std::uint32_t i = 0; i < target.recordSize && result && !bytes.hasFailed(); ++i) {
            // If readChild() throws, the assignment doesn't happen and result is still true, so
            // the loop goes on with the next child.
            if (!steps.run([&] { result = readChild(scope.goesOn() ? target : nowhere, i); }) && target.makeMissing) {
                bytes.fail();
            }
        }
    };
    if (auto* const connection = dynamic_cast<QvContent::ConnectionData*>(&field)) {
        connection->_edit(readChildren);
    } else {
        readChildren();
    }
    steps.finish();
    return result;
}

bool FieldTreeReader::readChild(ContainerTarget const& target, std::uint32_t index)
{
    auto const [typeCode, id] = target.source.bytes.get<std::array<std::int32_t, 2>>();
    if (target.source.bytes.hasFailed()) {
        // True is enough here, since the loop in readContainer() stops at failed bytes by itself.
        return true;
    }
    auto const type = static_cast<DataTypeEnum>(typeCode);

    FieldBase* const child = target.container ? findChild(*target.container, id, index) : nullptr;
    // In a diff item that holds a deletable double, a record with a string replaces the double.
    // Arrays are left out because their elements come with the size. A child that can't be deleted
    // stays, and readField() stores or drops the value as usual.
    if (target.makeMissing && !target.array && !canTake(child, type) && (!child || child->isDeletable())) {
        return readIntoNewChild(target, child, Qv::QvID(id), type);
    }
    if (!child || FieldInternal::isTemporary(*child)) {
        // The invalid field together with validOnly = true makes the value unwanted, whatever
        // m_validOnly says, and the filter isn't asked.
        return readField(FieldBase::getInvalidField(), type, target.source, true, false);
    }
    // Setting the size makes the array take memory, so the number must not go through readField()
    // unchecked.
    if (target.array && child == &target.array->getSizeField() && type == Types::kUnsignedIntegerType) {
        readArraySize(target);
        return true;
    }
    return readField(*child, type, target.source, m_validOnly, target.makeMissing);
}

/// The elements follow the size in the record. A size for which the rest of the record is too short fails the record,
/// before the array takes memory for it.
void FieldTreeReader::readArraySize(ContainerTarget const& target)
{
    constexpr std::uint32_t kAlwaysPlausible = 1 << 16;
    constexpr std::uint64_t kSmallestRecord = 2 * sizeof(std::uint32_t);
    ByteReader& bytes = target.source.bytes;
    Field<unsigned int>& field = target.array->getSizeField();
    bool const apply = target.source.filter(field, Types::kUnsignedIntegerType);
    std::uint32_t const size = bytes.get<std::uint32_t>();
    // The size field is itself one of the records, so 3 elements need a recordSize of at least 4.
    // Above 65536 the remaining bytes count as well: 100000 elements need 800000 bytes, 8 for the
    // type and id of each. Smaller sizes skip this second test.
    if (size >= target.recordSize || (size > kAlwaysPlausible && size > bytes.countRemaining() / kSmallestRecord)) {
        bytes.fail();
    }
    if (apply && !bytes.hasFailed()) {
        field.setValue(size);
    }
}

/// Makes the copy of a field that a ContainerDiff::Item stores: only the record tells its type.
bool FieldTreeReader::readIntoNewChild(
    ContainerTarget const& target, FieldBase* former, Qv::QvID const& id, DataTypeEnum type)
{
    Container& parent = *target.container;
    // The item may store a field with another id, which findChild() didn't find. It has to make
    // room for the new one too.
    if (target.diffItem && !former) {
        former = target.diffItem->getField();
    }
    if (former) {
        // The former field leaves before the new one is added, since both may have the same id.
        parent._removeField(parent._findField(former->getID()));
    }

    // addField() is given only an id and a type, but a vector also needs its item type. That is
    // read here, so readVector() is called directly: readField() would read the item type a second
    // time.
    if (type == Types::kVectorType) {
        auto const itemType = static_cast<DataTypeEnum>(target.source.bytes.get<std::uint32_t>());
        VectorBase* const vector = makeVector(itemType, id, &parent);
        // Without a vector for this item type, the invalid field stands in and the items are read
        // and dropped.
        FieldBase& field = vector ? *vector : FieldBase::getInvalidField();
        return readVector(field, target.source.bytes, vector && target.source.filter(field, type), itemType);
    }
    // The new container is empty, so making goes on below it. If no field could be made, the value
    // is read and dropped.
    FieldBase* const made = parent.addField(id, type);
    return made ? readField(*made, type, target.source, m_validOnly, true)
                : readField(FieldBase::getInvalidField(), type, target.source, true, false);
}

// Vectors

bool FieldTreeReader::readVector(FieldBase& field, ByteReader& bytes, bool apply, DataTypeEnum itemType)
{
    VectorBase* const vector = apply ? static_cast<VectorBase*>(&field) : nullptr;
    // Leaves the items unread. The false ends the loop of each container around the vector,
    // because the next record can't be found. After a failed read the item type means nothing and
    // isn't compared.
    if (vector && !bytes.hasFailed() && vector->getDataType() != itemType) {
        QvExtension const* const extension = field.getOwnerExtension();
        Qv::LogDebug("QvContentSerialization: Failed to deserialize vector data field %s.%s, vector item data type "
                     "conflict.\n",
            extension ? extension->getName().c_str() : "", field.getPath().c_str());
        return false;
    }
    // There are three formats: single texts, raw items with count and size, and the one of
    // VectorSerializer. The bytes don't tell which was used, so m_serializers has to fit the way
    // they were written.
    if (itemType == Types::kStringType) {
        readTexts(static_cast<Vector<std::string>*>(vector), bytes);
    } else if (!m_serializers) {
        readItems(vector, bytes);
    } else if (vector) {
        serializerOf(*vector, *m_serializers).deserialize(bytes, true);
    } else {
        VectorSerializer(nullptr).deserialize(bytes, false);
    }
    return true;
}

void FieldTreeReader::readTexts(Vector<std::string>* vector, ByteReader& bytes)
{
    // No memory is reserved for the count. If it is too large, the loop ends at the first text
    // that can't be read.
    std::uint32_t const count = bytes.get<std::uint32_t>();
    std::uint32_t unchanged = 0;
    Qv::QvArray<std::string> others;
    for (std::uint32_t i = 0; i < count && readText(bytes, m_text); ++i) {
        if (!vector) {
            continue;
        }
        // Counts the equal texts at the front only. With a, b, c in the vector and a, x, c in the
        // record, unchanged stays 1 and others gets x and c, although c is equal again.
        if (i == unchanged && i < vector->size() && vector->getValue(i) == m_text) {
            ++unchanged;
        } else {
            others.push_back(m_text);
        }
    }
    // The sizes are compared too: a record with a, b for a vector a, b, c has no other texts, but
    // 2 differs from 3 and the vector is shortened. An equal vector isn't set, and a failed record
    // changes nothing.
    if (!vector || bytes.hasFailed() || (others.empty() && unchanged == vector->size())) {
        return;
    }
    std::string const* const first = vector->getElements().begin();
    // The equal front is copied from the old elements, so this has to come before setElements()
    // replaces them.
    others.insert(others.begin(), first, first + unchanged);
    vector->setElements(others);
}

void FieldTreeReader::readItems(VectorBase* vector, ByteReader& bytes)
{
    auto const [count, size] = bytes.get<std::array<std::uint32_t, 2>>();
    if (!vector) {
        bytes.skip(size);
        return;
    }
    std::string items;
    if (!bytes.read(items, size)) {
        return;
    }
    // The copy below takes its length from the vector, so too few bytes must fail here. The
    // product needs 64 bits: 2^30 items of 8 bytes would give 0 in 32 bits.
    if (std::uint64_t(count) * itemSizeOf(vector->getDataType()) > items.size()) {
        bytes.fail();
        return;
    }
    // With no items to wait for, observers may hear of the new size at once.
    if (count == 0) {
        vector->resize(0);
        return;
    }
    // Observers must not see the new size before the new items.
    vector->suspendNotifications();
    vector->resize(count);
    vector->resumeNotifications();
    // Works on the buffer, so the vector gets the items only after this step.
    cleanItems(vector->getDataType(), items.data(), items.size());
    std::copy_n(items.data(), vector->getRawMemorySize(), static_cast<char*>(vector->getRawMemory()));
    // The items were copied straight into the vector's memory, past its setters, so observers have
    // to be told here.
    vector->refreshObservers();
}

} // namespace QvSim::QvSerializationUtils

#include "distribution/QvSerializationUtils.h"

#include "Qv/DepthGuard.h"
#include "QvData/ContainerDiff.h"
#include "QvData/ExtensionField.h"
#include "QvData/Field.h"
#include "QvData/FieldArrayBase.h"
#include "QvData/FilenameField.h"
#include "QvData/MaterialField.h"
#include "QvData/MatrixElements.h"
#include "QvData/NotificationScope.h"
#include "QvData/Vector.h"
#include "QvPlatform/Log.h"
#include "Records.h"
#include "VectorItems.h"
#include "connections/ConnectionData.h"
#include "distribution/VectorSerializer.h"
#include "extensions/QvExtension.h"
#include "objects/QvContentPath.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <istream>
#include <memory>
#include <ostream>

namespace QvSim {

QvObject* rootOf(QvExtension* extension)
{
    if (!extension) {
        return nullptr;
    }
    QvObject* object = extension->toObject();
    if (!object) {
        object = extension->getOwner();
    }
    while (object && object->getOwner()) {
        object = object->getOwner();
    }
    return object;
}

namespace QvSerializationUtils {

SuspiciousData::~SuspiciousData() = default;

char const* SuspiciousData::what() const noexcept
{
    return "Serialization handled suspicious data.";
}

void bufWrite(std::ostream& stream, char const* data, long count)
{
    if (stream.good() && stream.rdbuf()->sputn(data, count) != count) {
        stream.setstate(std::ios_base::badbit);
    }
}

void bufRead(std::istream& stream, char* data, long count)
{
    if (!stream.fail() && stream.rdbuf()->sgetn(data, count) != count) {
        stream.setstate(std::ios_base::eofbit | std::ios_base::failbit);
    }
}

std::string readBytes(std::istream& stream, std::uint64_t count)
{
    constexpr std::uint64_t kStep = 1 << 16;
    std::string bytes;
    while (bytes.size() < count && !stream.fail()) {
        std::size_t const start = bytes.size();
        bytes.resize(start + std::min(count - start, std::max<std::uint64_t>(kStep, start)));
        bufRead(stream, bytes.data() + start, static_cast<long>(bytes.size() - start));
    }
    if (stream.fail()) {
        bytes.clear();
    }
    return bytes;
}

void skipBytes(std::istream& stream, std::uint64_t count)
{
    std::array<char, 4096> buffer;
    while (count != 0 && !stream.fail()) {
        std::uint64_t const step = std::min<std::uint64_t>(count, buffer.size());
        bufRead(stream, buffer.data(), static_cast<long>(step));
        count -= step;
    }
}

int getVersion()
{
    return 0;
}

namespace {

using namespace QvData;
using Types::DataTypeEnum;

template <class T>
Field<T> const& typed(FieldBase const& field)
{
    return static_cast<Field<T> const&>(field);
}

template <class T>
Field<T>& typed(FieldBase& field)
{
    return static_cast<Field<T>&>(field);
}

/// Fields of these types are pointers to extensions. No type has the code 40.
bool isExtensionType(DataTypeEnum type)
{
    return type == Types::kExtensionType ||
           (type >= Types::kPartType && type <= Types::kSkeletonType && type != 40 && type != Types::kProxyType);
}

VectorSerializer& serializerOf(VectorBase& vector, SerializerMap& serializers)
{
    VectorReference const key(&vector);
    auto entry = serializers.find(key);
    // The entry of a vector that is gone, at the address of this one.
    if (entry != serializers.end() && !entry->first) {
        delete entry->second;
        serializers.erase(entry);
        entry = serializers.end();
    }
    if (entry == serializers.end()) {
        auto serializer = std::make_unique<VectorSerializer>(&vector);
        entry = serializers.emplace(key, serializer.get()).first;
        serializer.release();
    }
    return *entry->second;
}

class FieldTreeWriter
{
public:
    FieldTreeWriter(std::ostream& stream, std::vector<VectorReference>* segmentedVectors, SerializerMap* serializers,
        bool completeVectors)
        : m_stream(stream)
        , m_segmentedVectors(segmentedVectors)
        , m_serializers(serializers)
        , m_completeVectors(completeVectors)
    {
    }

    bool writeField(FieldBase const& field) const
    {
        DataTypeEnum const type = field.getType();
        if (isExtensionType(type)) {
            writeExtension(typed<QvExtension*>(field));
            return true;
        }
        switch (type) {
        case Types::kIntegerType:
            writeValue<int>(field);
            return true;
        case Types::kBooleanType:
            writePlain<std::uint8_t>(m_stream, typed<bool>(field).getValue());
            return true;
        case Types::kDoubleType:
            writeValue<double>(field);
            return true;
        case Types::kUnsignedIntegerType:
            writeValue<unsigned int>(field);
            return true;
        case Types::kShortType:
            writeValue<short>(field);
            return true;
        case Types::kUnsignedShortType:
            writeValue<unsigned short>(field);
            return true;
        case Types::kVector2Type:
            writeComponents<QvMath::Vector2T<double>, 2>(field);
            return true;
        case Types::kVector3Type:
            writeComponents<QvMath::Vector3T<double>, 3>(field);
            return true;
        case Types::kVector4Type:
            writeComponents<QvMath::Vector4T<double>, 4>(field);
            return true;
        case Types::kQuaternionType:
            writeComponents<QvMath::QuaternionT<double>, 4>(field);
            return true;
        case Types::kColorType: {
            Qv::QvColor const& color = typed<Qv::QvColor>(field).getValue();
            writePlain(m_stream, std::array{color.r, color.g, color.b, color.a});
            return true;
        }
        case Types::kTransformType:
            writeRows<Qv::QvTransform, 3>(field);
            return true;
        case Types::kMatrix44Type:
            writeRows<QvMath::Matrix44T<double>, 4>(field);
            return true;
        case Types::kEnumerationType:
            writePlain<std::int32_t>(m_stream, typed<Qv::QvEnum>(field).getValue().getValue());
            return true;
        case Types::kStringType:
            writeString(m_stream, typed<std::string>(field).getValue());
            return true;
        case Types::kFilenameType:
            writeString(m_stream, typed<Qv::QvString<512>>(field).getValue().c_str());
            return true;
        case Types::kMaterialType: {
            char const* name = typed<Qv::QvMaterial*>(field).getMaterialName();
            writeString(m_stream, name ? name : "");
            return true;
        }
        case Types::kContainerType:
            writeContainer(field);
            return true;
        case Types::kVectorType:
            writeVector(static_cast<VectorBase const&>(field));
            return true;
        default:
            return false;
        }
    }

private:
    template <class T>
    void writeValue(FieldBase const& field) const
    {
        writePlain(m_stream, typed<T>(field).getValue());
    }

    template <class T, std::size_t Count>
    void writeComponents(FieldBase const& field) const
    {
        T const& value = typed<T>(field).getValue();
        std::array<double, Count> components;
        for (std::size_t i = 0; i < Count; ++i) {
            components[i] = value[i];
        }
        writePlain(m_stream, components);
    }

    /// Row by row, while the storage is column by column.
    template <class T, std::size_t Rows>
    void writeRows(FieldBase const& field) const
    {
        double const* const storage = elementsOf(typed<T>(field).getValue());
        std::array<double, 4 * Rows> elements;
        for (std::size_t i = 0; i < elements.size(); ++i) {
            elements[i] = storage[i / 4 + i % 4 * 4];
        }
        writePlain(m_stream, elements);
    }

    void writeContainer(FieldBase const& container) const
    {
        auto const& children = container.getChildren();
        writePlain(m_stream, static_cast<std::uint32_t>(children.size()));
        for (FieldBase const* child : children) {
            writePlain(m_stream, std::array<std::int32_t, 2>{child->getType(), child->getID().getValue()});
            writeField(*child);
        }
    }

    void writeExtension(Field<QvExtension*> const& field) const
    {
        serializeExtensionReference(m_stream, field.getValue(), rootOf(field.getOwnerExtension()));
        auto const [first, second] = field.getContentId().getRawIDAsWords();
        writePlain(m_stream, std::array<std::uint64_t, 2>{first, second});
    }

    void writeVector(VectorBase const& constVector) const
    {
        // Reading the memory and keeping account of what was sent changes no element.
        VectorBase& vector = const_cast<VectorBase&>(constVector);
        writePlain(m_stream, static_cast<std::uint32_t>(vector.getDataType()));
        if (vector.getDataType() == Types::kStringType) {
            auto const& texts = static_cast<Vector<std::string> const&>(vector).getElements();
            writePlain(m_stream, static_cast<std::uint32_t>(texts.size()));
            for (std::string const& text : texts) {
                writeString(m_stream, text);
            }
        } else if (!m_serializers) {
            std::uint32_t const size = static_cast<std::uint32_t>(vector.getRawMemorySize());
            writePlain(m_stream, static_cast<std::uint32_t>(vector.size()));
            writePlain(m_stream, size);
            if (size != 0) {
                bufWrite(m_stream, static_cast<char const*>(vector.getRawMemory()), size);
            }
        } else {
            bool const complete = m_completeVectors || !vector.isIncrementalDataTransferEnabled();
            bool const wentWhole = serializerOf(vector, *m_serializers).serialize(m_stream, complete);
            if (!wentWhole && m_segmentedVectors) {
                m_segmentedVectors->emplace_back(&vector);
            }
        }
    }

    std::ostream& m_stream;
    std::vector<VectorReference>* m_segmentedVectors;
    SerializerMap* m_serializers;
    bool m_completeVectors;
};

/// Logs the first warnings of a kind; a frame may hold thousands.
void warn(std::atomic<unsigned>& count, std::string const& text)
{
    constexpr unsigned kLargestCount = 20;
    if (count >= kLargestCount) {
        return;
    }
    Qv::LogWarn("%s", text.c_str());
    if (++count == kLargestCount) {
        Qv::LogWarn("QvContentSerialization: suppressing further field type warnings.\n");
    }
}

std::string extensionNameOf(FieldBase const& field)
{
    QvExtension* extension = field.getOwnerExtension();
    return extension ? extension->getName() : "";
}

std::string nameOf(FieldBase const& field)
{
    return (field.getOwnerExtension() ? extensionNameOf(field) + "." : "") + field.getPath();
}

class FieldTreeReader
{
public:
    FieldTreeReader(std::istream& stream, SerializerMap* serializers, FieldFilter const& filter, bool validOnly)
        : m_stream(stream)
        , m_serializers(serializers)
        , m_filter(filter)
        , m_validOnly(validOnly)
    {
    }

    bool readField(FieldBase& field, DataTypeEnum type, bool validOnly, bool makeMissing = false)
    {
        if (type > Types::kMatrix44FloatType) {
            static std::atomic<unsigned> count = 0;
            warn(count, "QvSerializationUtils::deserializeFieldTree: Field " + nameOf(field) +
                            " can't be restored, the data type is unknown.\n");
            return false;
        }
        // The filter hears of the field in any case; a record of another type than the field's is never set.
        bool const wanted = (field.isValid() || !validOnly) && m_filter(field, type);
        bool const apply = wanted && isSameKind(field.getType(), type);

        if (isExtensionType(type)) {
            readExtension(field, apply);
            return true;
        }
        switch (type) {
        case Types::kIntegerType:
            set<int>(field, apply, readPlain<int>(m_stream));
            return true;
        case Types::kBooleanType:
            set<bool>(field, apply, readPlain<std::uint8_t>(m_stream) != 0);
            return true;
        case Types::kDoubleType:
            set<double>(field, apply, readPlain<double>(m_stream));
            return true;
        case Types::kUnsignedIntegerType:
            set<unsigned int>(field, apply, readPlain<unsigned int>(m_stream));
            return true;
        case Types::kShortType:
            set<short>(field, apply, readPlain<short>(m_stream));
            return true;
        case Types::kUnsignedShortType:
            set<unsigned short>(field, apply, readPlain<unsigned short>(m_stream));
            return true;
        case Types::kVector2Type:
            readComponents<QvMath::Vector2T<double>, 2>(field, apply);
            return true;
        case Types::kVector3Type:
            readComponents<QvMath::Vector3T<double>, 3>(field, apply);
            return true;
        case Types::kVector4Type:
            readComponents<QvMath::Vector4T<double>, 4>(field, apply);
            return true;
        case Types::kQuaternionType:
            readComponents<QvMath::QuaternionT<double>, 4>(field, apply);
            return true;
        case Types::kColorType: {
            auto const [r, g, b, a] = readPlain<std::array<float, 4>>(m_stream);
            set<Qv::QvColor>(field, apply, Qv::QvColor(r, g, b, a));
            return true;
        }
        case Types::kTransformType:
            readRows<Qv::QvTransform, 3>(field, apply);
            return true;
        case Types::kMatrix44Type:
            readRows<QvMath::Matrix44T<double>, 4>(field, apply);
            return true;
        case Types::kEnumerationType: {
            std::int32_t const value = readPlain<std::int32_t>(m_stream);
            if (apply && !m_stream.fail()) {
                typed<Qv::QvEnum>(field) = value;
            }
            return true;
        }
        case Types::kStringType:
            set<std::string>(field, apply, readText());
            return true;
        case Types::kFilenameType:
            set<Qv::QvString<512>>(field, apply, Qv::QvString<512>(readText()));
            return true;
        case Types::kMaterialType:
            readMaterial(field, apply);
            return true;
        case Types::kContainerType:
            return readContainer(field, makeMissing);
        case Types::kVectorType:
            return readVector(field, apply, readPlain<std::uint32_t>(m_stream));
        default:
            return true;
        }
    }

private:
    static bool isSameKind(DataTypeEnum field, DataTypeEnum record)
    {
        return field == record || (isExtensionType(field) && isExtensionType(record));
    }

    std::string readText()
    {
        std::string text;
        readString(m_stream, text);
        return text;
    }

    /// A record that ends early would leave a value that nobody sent.
    template <class T>
    void set(FieldBase& field, bool apply, T const& value)
    {
        if (apply && !m_stream.fail()) {
            typed<T>(field).setValue(value);
        }
    }

    template <class T, std::size_t Count>
    void readComponents(FieldBase& field, bool apply)
    {
        auto const components = readPlain<std::array<double, Count>>(m_stream);
        T value;
        for (std::size_t i = 0; i < Count; ++i) {
            value[i] = components[i];
        }
        set<T>(field, apply, value);
    }

    template <class T, std::size_t Rows>
    void readRows(FieldBase& field, bool apply)
    {
        auto const elements = readPlain<std::array<double, 4 * Rows>>(m_stream);
        T value = ValueTraits<T>::defaultValue();
        for (std::size_t i = 0; i < elements.size(); ++i) {
            elementsOf(value)[i / 4 + i % 4 * 4] = elements[i];
        }
        set<T>(field, apply, value);
    }

    void readMaterial(FieldBase& field, bool apply)
    {
        std::string const name = readText();
        if (!apply || m_stream.fail()) {
            return;
        }
        auto& material = typed<Qv::QvMaterial*>(field);
        char const* const current = material.getMaterialName();
        if (current && name == current) {
            return;
        }
        if (name.empty()) {
            material.setValue(nullptr);
        } else {
            material.setMaterialByName(name);
        }
    }

    void readExtension(FieldBase& field, bool apply)
    {
        std::string const path = readText();
        auto const [first, second] = readPlain<std::array<std::uint64_t, 2>>(m_stream);
        if (!apply || m_stream.fail()) {
            return;
        }
        QvExtension* extension = QvContentPath(path, rootOf(field.getOwnerExtension())).getExtension();
        if (!extension) {
            auto const candidates = QvContentRegistry::getExtensionsFromRawID({first, second});
            if (candidates.begin() != candidates.end()) {
                extension = *candidates.begin();
            }
        }
        // The record of a pointer at missing content, for a field that points at the same: it goes on waiting for it.
        auto& pointer = typed<QvExtension*>(field);
        if (extension || pointer.getContentId().getRawIDAsWords() != std::pair(first, second)) {
            pointer.setValue(extension);
        }
    }

    bool readContainer(FieldBase& field, bool makeMissing)
    {
        if (m_depth >= kDeepestNesting) {
            m_stream.setstate(std::ios_base::failbit);
            return false;
        }
        Qv::DepthGuard const deeper(m_depth);
        ContainerTarget target;
        if (field.getType() == Types::kContainerType) {
            target.container = static_cast<Container*>(&field);
            target.array = dynamic_cast<FieldArrayBase*>(&field);
            target.diffItem = dynamic_cast<ContainerDiff::Item*>(&field);
            target.makeMissing = makeMissing || target.diffItem;
        }
        target.recordSize = readPlain<std::uint32_t>(m_stream);
        // Who hears of a value may destroy the container: the rest of the record is dropped.
        NotificationScope const scope(target.container);
        bool result = true;
        auto const readChildren = [&] {
            for (std::uint32_t i = 0; i < target.recordSize && result && !m_stream.fail(); ++i) {
                result = readChild(scope.goesOn() ? target : ContainerTarget{}, i);
            }
        };
        if (auto* const connection = dynamic_cast<QvContent::ConnectionData*>(&field)) {
            connection->_edit(readChildren);
        } else {
            readChildren();
        }
        return result;
    }

    struct ContainerTarget
    {
        /// Null when the record is dropped.
        Container* container = nullptr;
        FieldArrayBase* array = nullptr;
        ContainerDiff::Item* diffItem = nullptr;
        bool makeMissing = false;
        std::uint32_t recordSize = 0;
    };

    bool readChild(ContainerTarget const& target, std::uint32_t index)
    {
        auto const [typeCode, idValue] = readPlain<std::array<std::int32_t, 2>>(m_stream);
        if (m_stream.fail()) {
            return true;
        }
        auto const type = static_cast<DataTypeEnum>(typeCode);
        Qv::QvID const id(idValue);

        FieldBase* const child = target.container ? findChild(*target.container, id, index) : nullptr;
        if (target.makeMissing && !target.array && !canTake(child, type) && (!child || child->isDeletable())) {
            return readIntoNewChild(target, child, id, type);
        }
        if (!child) {
            return readField(FieldBase::getInvalidField(), type, true);
        }
        if (target.array && child == &target.array->getSizeField() && type == Types::kUnsignedIntegerType) {
            readArraySize(target);
            return true;
        }
        return readField(*child, type, m_validOnly, target.makeMissing);
    }

    /// The record leaves nothing behind of what the stored copy held before.
    static bool canTake(FieldBase* copy, DataTypeEnum type)
    {
        return copy && isSameKind(copy->getType(), type) && type != Types::kVectorType &&
               (type != Types::kContainerType || dynamic_cast<FieldArrayBase*>(copy));
    }

    /// The fields of both sides mostly stand in the same order.
    static FieldBase* findChild(Container& container, Qv::QvID const& id, std::uint32_t index)
    {
        auto const& children = container.getChildren();
        if (index < children.size() && children[index]->getID() == id) {
            return children[index];
        }
        auto const child = container._findField(id);
        return child == container.end() ? nullptr : *child;
    }

    /// The elements of an array follow its size: a size that they cannot fill is no size.
    void readArraySize(ContainerTarget const& target)
    {
        constexpr std::uint32_t kAlwaysPlausible = 1 << 16;
        constexpr std::uint64_t kSmallestRecord = 2 * sizeof(std::uint32_t);
        Field<unsigned int>& field = target.array->getSizeField();
        bool const apply = m_filter(field, Types::kUnsignedIntegerType);
        std::uint32_t const size = readPlain<std::uint32_t>(m_stream);
        if (size >= target.recordSize || (size > kAlwaysPlausible && size > bytesLeft() / kSmallestRecord)) {
            m_stream.setstate(std::ios_base::failbit);
        }
        set<unsigned int>(field, apply, size);
    }

    std::uint64_t bytesLeft()
    {
        std::streambuf& buffer = *m_stream.rdbuf();
        std::streamoff const here = buffer.pubseekoff(0, std::ios_base::cur, std::ios_base::in);
        if (here == -1) {
            return std::max<std::streamsize>(buffer.in_avail(), 0);
        }
        std::streamoff const end = buffer.pubseekoff(0, std::ios_base::end, std::ios_base::in);
        buffer.pubseekpos(here, std::ios_base::in);
        return end - here;
    }

    /// The copy of a field that a difference records: the receiver cannot know its type before.
    bool readIntoNewChild(ContainerTarget const& target, FieldBase* former, Qv::QvID const& id, DataTypeEnum type)
    {
        Container& parent = *target.container;
        if (target.diffItem && !former) {
            former = target.diffItem->getField();
        }
        if (former) {
            parent._removeField(parent._findField(former->getID()));
        }

        if (type == Types::kVectorType) {
            std::uint32_t const itemType = readPlain<std::uint32_t>(m_stream);
            VectorBase* const vector = makeVector(static_cast<DataTypeEnum>(itemType), id, &parent);
            FieldBase& field = vector ? *vector : FieldBase::getInvalidField();
            return readVector(field, vector && m_filter(field, type), itemType);
        }
        FieldBase* const made = parent.addField(id, type);
        return made ? readField(*made, type, m_validOnly, true) : readField(FieldBase::getInvalidField(), type, true);
    }

    bool readVector(FieldBase& field, bool apply, std::uint32_t recordType)
    {
        auto const itemType = static_cast<DataTypeEnum>(recordType);
        VectorBase* const vector = apply ? static_cast<VectorBase*>(&field) : nullptr;
        if (vector && !m_stream.fail() && vector->getDataType() != itemType) {
            Qv::LogDebug("QvContentSerialization: Failed to deserialize vector data field %s.%s, vector item data type "
                         "conflict.\n",
                extensionNameOf(field).c_str(), field.getPath().c_str());
            return false;
        }
        if (itemType == Types::kStringType) {
            readTexts(static_cast<Vector<std::string>*>(vector));
        } else if (!m_serializers) {
            readItems(vector);
        } else if (vector) {
            serializerOf(*vector, *m_serializers).deserialize(m_stream, true);
        } else {
            VectorSerializer(nullptr).deserialize(m_stream, false);
        }
        return true;
    }

    void readTexts(Vector<std::string>* vector)
    {
        std::uint32_t const count = readPlain<std::uint32_t>(m_stream);
        Qv::QvArray<std::string> texts;
        for (std::uint32_t i = 0; i < count && !m_stream.fail(); ++i) {
            texts.push_back(readText());
        }
        if (!vector || m_stream.fail()) {
            return;
        }
        if (!std::equal(texts.begin(), texts.end(), vector->getElements().begin(), vector->getElements().end())) {
            vector->setElements(texts);
        }
    }

    void readItems(VectorBase* vector)
    {
        std::uint32_t const count = readPlain<std::uint32_t>(m_stream);
        std::uint32_t const size = readPlain<std::uint32_t>(m_stream);
        if (!vector) {
            skipBytes(m_stream, size);
            return;
        }
        std::string items = readBytes(m_stream, size);
        if (!m_stream.fail() && std::uint64_t(count) * itemSizeOf(vector->getDataType()) > items.size()) {
            m_stream.setstate(std::ios_base::failbit);
        }
        if (m_stream.fail()) {
            return;
        }
        if (count == 0) {
            vector->resize(0);
            return;
        }
        // Nobody sees the new size before the new items.
        vector->suspendNotifications();
        vector->resize(count);
        vector->resumeNotifications();
        cleanItems(vector->getDataType(), items.data(), items.size());
        std::copy_n(items.data(), vector->getRawMemorySize(), static_cast<char*>(vector->getRawMemory()));
        vector->refreshObservers();
    }

    std::istream& m_stream;
    SerializerMap* m_serializers;
    FieldFilter const& m_filter;
    bool m_validOnly;
    int m_depth = 0;
};

} // namespace

void writeString(std::ostream& stream, std::string const& text)
{
    writePlain<std::uint64_t>(stream, text.size());
    if (!text.empty()) {
        bufWrite(stream, text.data(), static_cast<long>(text.size()));
    }
}

void readString(std::istream& stream, std::string& text)
{
    text = readBytes(stream, readPlain<std::uint64_t>(stream));
}

void serializeExtensionReference(std::ostream& stream, QvExtension* extension, QvObject* root)
{
    writeString(stream, QvContentPath(extension, root).getPath());
}

QvExtension* deserializeExtensionReference(std::istream& stream, QvObject* root)
{
    std::string path;
    readString(stream, path);
    return QvContentPath(path, root).getExtension();
}

bool serializeFieldTree(FieldBase const& field, std::ostream& stream, std::vector<VectorReference>* segmentedVectors,
    SerializerMap* serializers, bool completeVectors)
{
    return FieldTreeWriter(stream, segmentedVectors, serializers, completeVectors).writeField(field);
}

bool deserializeFieldTree(FieldBase& field, DataTypeEnum type, std::istream& stream, int version,
    SerializerMap* serializers, FieldFilter const& filter, bool validOnly)
{
    if (getVersion() < version) {
        static std::atomic<unsigned> count = 0;
        warn(count,
            "QvSerializationUtils: Field " + nameOf(field) + " cannot be read with this version of QuorinToolkit.\n");
        return false;
    }
    return FieldTreeReader(stream, serializers, filter, validOnly).readField(field, type, validOnly);
}

} // namespace QvSerializationUtils
} // namespace QvSim

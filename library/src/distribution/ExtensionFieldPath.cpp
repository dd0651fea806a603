/*
 * Names a field by the ids on the way to it from its outermost parent, so that the matching field
 * can be found in another extension. The constructor climbs from the field to the top and hashes
 * the ids, and findFieldFromExtension() walks the same ids down again. Serializing carries the ids
 * and then the hash, which is read back and not computed anew.
 */
#include "distribution/ExtensionFieldPath.h"

#include "Qv/ByteReader.h"
#include "Qv/ByteWriter.h"
#include "QvData/Container.h"
#include "QvData/VectorBase.h"
#include "QvData/VectorItemBase.h"
#include "QvPlatform/MurmurHash3.h"
#include "distribution/QvSerializationUtils.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"

#include <algorithm>

namespace QvSim {

ExtensionFieldPath::ExtensionFieldPath(QvData::FieldBase const& field)
{
    _computePath(field);
}

void ExtensionFieldPath::_computePath(QvData::FieldBase const& field)
{
    QvData::FieldBase const* current = &field;
    // An item is replaced by its vector, so all items of one vector share a path.
    if (field.getType() == QvData::Types::kVectorItemType) {
        current = static_cast<QvData::VectorItemBase const&>(field).getVector();
    }
    for (; current; current = current->getParent()) {
        m_ids.push_back(current->getID().getValue());
    }
    // The climb yields the field first: 9, 7, 5 becomes 5, 7, 9. The hash depends on this order,
    // so it comes afterwards.
    std::reverse(m_ids.begin(), m_ids.end());
    MurmurHash3_x86_32(m_ids.data(), static_cast<int>(m_ids.size() * sizeof(int)), 0, &m_hash);
}

QvData::FieldBase& ExtensionFieldPath::findFieldFromExtension(QvExtension& extension) const
{
    QvData::FieldBase* field = extension.getFieldsContainer();
    // The first id stands for the extension's container itself, so a path needs a second one to
    // name a field in it.
    if (m_ids.size() < 2 || m_ids[0] != field->getID().getValue()) {
        return QvData::FieldBase::getInvalidField();
    }
    for (std::size_t i = 1; i < m_ids.size(); ++i) {
        // Guards the cast below. Only fields that are passed through must be containers; the last
        // one may have any type.
        if (field->getType() != QvData::Types::kContainerType) {
            return QvData::FieldBase::getInvalidField();
        }
        auto& container = static_cast<QvData::Container&>(*field);
        auto const child = container._findField(Qv::QvID(m_ids[i]));
        if (child == container.end()) {
            return QvData::FieldBase::getInvalidField();
        }
        field = *child;
    }
    return *field;
}

bool ExtensionFieldPath::includes(ExtensionFieldPath const& other) const
{
    // The sizes are compared first because std::equal would read past the end of a shorter path.
    // 5, 7 includes itself and 5, 7, 9, but not 5.
    return !m_ids.empty() && m_ids.size() <= other.m_ids.size() &&
           std::equal(m_ids.begin(), m_ids.end(), other.m_ids.begin());
}

void ExtensionFieldPath::serialize(std::ostream& stream) const
{
    ByteWriter bytes(stream);
    serialize(bytes);
}

void ExtensionFieldPath::serialize(ByteWriter& bytes) const
{
    bytes.put<std::uint64_t>(m_ids.size());
    bytes.write(m_ids.data(), m_ids.size() * sizeof(int));
    bytes.put(m_hash);
}

void ExtensionFieldPath::deserialize(std::istream& stream)
{
    QvSerializationUtils::readVectorPODS(stream, m_ids);
    QvSerializationUtils::bufRead(stream, reinterpret_cast<char*>(&m_hash), sizeof m_hash);
}

void ExtensionFieldPath::deserialize(ByteReader& bytes)
{
    auto const count = bytes.get<std::uint64_t>();
    // Dividing avoids the overflow that multiplying a huge count could cause. With 10 bytes left
    // and ints of 4 bytes, a count of 3 fails and the old ids stay.
    if (count > bytes.countRemaining() / sizeof(int)) {
        bytes.fail();
        return;
    }
    m_ids.resize(count);
    bytes.read(m_ids.data(), count * sizeof(int));
    m_hash = bytes.get<int>();
}

} // namespace QvSim

/*
 * Remembers which process holds which field, in one map for each extension, keyed by the address
 * of the field. An address alone proves nothing, since its field may have died, so the queries
 * also look at the reference stored beside it. An extension leaves the outer map with its last
 * released field, which keeps concern() exact after a release.
 */
#include "HeldFields.h"

namespace QvSim {

using QvData::FieldBase;

void HeldFields::hold(FieldBase const& field, QvUuid const& owner)
{
    Held& held = m_extensions[field.getOwnerExtension()][&field];
    // Empty for a new entry, and for one whose field has died and left its address to this one.
    // The last owner to hold a field replaces the former.
    if (!held.field) {
        held.field = &field;
    }
    held.owner = owner;
}

void HeldFields::release(FieldBase const& field)
{
    auto const extension = m_extensions.empty() ? m_extensions.end() : m_extensions.find(field.getOwnerExtension());
    if (extension != m_extensions.end() && extension->second.erase(&field) > 0 && extension->second.empty()) {
        m_extensions.erase(extension);
    }
}

bool HeldFields::contains(FieldBase const& field) const
{
    auto const extension = m_extensions.empty() ? m_extensions.end() : m_extensions.find(field.getOwnerExtension());
    if (extension == m_extensions.end()) {
        return false;
    }
    auto const held = extension->second.find(&field);
    return held != extension->second.end() && held->second.field;
}

std::vector<QvData::Reference<FieldBase const>> HeldFields::findFieldsOf(QvUuid const& owner) const
{
    std::vector<QvData::Reference<FieldBase const>> fields;
    for (auto const& [extension, heldFields] : m_extensions) {
        for (auto const& [address, held] : heldFields) {
            if (held.field && held.owner == owner) {
                fields.push_back(held.field);
            }
        }
    }
    return fields;
}

} // namespace QvSim

/*
 * Keeps lookup maps and a collection of names in step with a container's list of children, which
 * is only read here. find(), makeUnique() and hasOtherWith() each fill their part from the list on
 * first use; from then on the methods that add, remove or rename update just the parts that exist.
 */
#include "ChildIndex.h"

#include "QvData/FieldBase.h"

namespace QvData {

void ChildIndex::addName(FieldBase& child)
{
    auto const [entry, isNew] = m_byName->try_emplace(child.getID().getValue(), &child);
    if (!isNew) {
        entry->second = nullptr;
        m_hasSharedNames = true;
    }
}

void ChildIndex::add(FieldBase& child)
{
    if (m_byName) {
        addName(child);
    }
    if (m_names) {
        m_names->add(child.getID().str());
    }
}

void ChildIndex::remove(FieldBase const& child)
{
    removeName(child.getID());
    releaseIdentifier(child._getInternalIdentifier(), child);
}

void ChildIndex::rename(FieldBase& child, Qv::QvID const& formerName)
{
    // The child must already bear its new name, since add() asks it for its ID.
    removeName(formerName);
    add(child);
}

void ChildIndex::removeName(Qv::QvID const& name)
{
    if (m_byName) {
        auto const entry = m_byName->find(name.getValue());
        // A null entry stays: other children may still have the name, and the map no longer knows
        // which, so find() must keep giving no answer.
        if (entry != m_byName->end() && entry->second) {
            m_byName->erase(entry);
        }
    }
    if (m_names) {
        m_names->remove(name.str());
    }
}

std::optional<FieldBase*> ChildIndex::find(Qv::QvID const& name)
{
    if (!m_byName) {
        m_byName.emplace(m_children.size());
        for (FieldBase* const child : m_children) {
            addName(*child);
        }
    }
    auto const entry = m_byName->find(name.getValue());
    if (entry == m_byName->end()) {
        return nullptr;
    }
    return entry->second ? std::optional(entry->second) : std::nullopt;
}

std::optional<Qv::QvID> ChildIndex::makeUnique(Qv::QvID const& name)
{
    // Shared names are noticed only while the name map is filled, so find() has to run before this
    // test means anything.
    if (m_hasSharedNames) {
        return {};
    }
    if (!m_names) {
        m_names = std::make_unique<QvSim::StringUtils::UniqueNamesCollection>(1);
        for (FieldBase const* const child : m_children) {
            m_names->add(child->getID().str());
        }
    }
    std::string const unique = m_names->add(name.str());
    // The name is in use only when a child gets it.
    m_names->remove(unique);
    return Qv::QvID(unique);
}

bool ChildIndex::hasOtherWith(std::uint32_t identifier, FieldBase const& child)
{
    if (!m_byIdentifier) {
        m_byIdentifier.emplace();
        for (FieldBase const* const other : m_children) {
            // The child in question is left out, as its entry could overwrite that of another
            // child with the same identifier.
            if (other != &child) {
                setIdentifier(other->_getInternalIdentifier(), *other);
            }
        }
    }
    auto const entry = m_byIdentifier->find(identifier);
    return entry != m_byIdentifier->end() && entry->second != &child;
}

void ChildIndex::setIdentifier(std::uint32_t identifier, FieldBase const& child)
{
    if (m_byIdentifier) {
        (*m_byIdentifier)[identifier] = &child;
    }
}

void ChildIndex::releaseIdentifier(std::uint32_t identifier, FieldBase const& child)
{
    if (!m_byIdentifier) {
        return;
    }
    auto const entry = m_byIdentifier->find(identifier);
    // The number may have passed to another child, whose entry must survive.
    if (entry != m_byIdentifier->end() && entry->second == &child) {
        m_byIdentifier->erase(entry);
    }
}

} // namespace QvData

#pragma once

#include "Qv/QvID.h"
#include "QvPlatform/UniqueNamesCollection.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

namespace QvData {

class FieldBase;

/// Finds the children of a large container by name and by internal identifier. Each part is made when it is first
/// needed: many containers are only ever walked.
class ChildIndex
{
public:
    /// With fewer children a plain search is as fast.
    static constexpr std::size_t kManyChildren = 64;

    /// The list is the container's own.
    explicit ChildIndex(std::vector<FieldBase*> const& children)
        : m_children(children)
    {
    }

    // Call add() when the child is in the list, remove() before it is taken out.

    void add(FieldBase& child);
    void remove(FieldBase const& child);
    void rename(FieldBase& child, Qv::QvID const& formerName);

    /// Null when no child has the name. No answer when several children have had it: the first of them is meant, and
    /// the caller has to search the list.
    std::optional<FieldBase*> find(Qv::QvID const& name);

    /// The variant of a name in use that a collection of all names would make. No answer when children share a name.
    std::optional<Qv::QvID> makeUnique(Qv::QvID const& name);

    /// Another one of the children has the identifier.
    bool hasOtherWith(std::uint32_t identifier, FieldBase const& child);
    void setIdentifier(std::uint32_t identifier, FieldBase const& child);
    void releaseIdentifier(std::uint32_t identifier, FieldBase const& child);

private:
    void addName(FieldBase& child);
    void removeName(Qv::QvID const& name);

    std::vector<FieldBase*> const& m_children;
    /// Null for a name that several children have had.
    std::optional<std::unordered_map<int, FieldBase*>> m_byName;
    bool m_hasSharedNames = false;
    /// Copies that arrive in the order of their sources never need it: their identifiers are free.
    std::optional<std::unordered_map<std::uint32_t, FieldBase const*>> m_byIdentifier;
    /// Makes variants of names that are in use.
    std::unique_ptr<QvSim::StringUtils::UniqueNamesCollection> m_names;
};

} // namespace QvData

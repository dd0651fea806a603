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

/// What a container with many children knows of them, so that it need not search them all: who has a name and who has
/// an internal identifier. Each part is made when somebody asks for it: many containers are only ever walked.
class ChildIndex
{
public:
    /// Fewer are searched as fast.
    static constexpr std::size_t kManyChildren = 64;

    /// The list is the container's own.
    explicit ChildIndex(std::vector<FieldBase*> const& children)
        : m_children(children)
    {
    }

    // The container tells of a child when it is in the list, and before it leaves it.

    void add(FieldBase& child);
    void remove(FieldBase const& child);
    void rename(FieldBase& child, Qv::QvID const& formerName);

    /// The child of that name, or null. No answer when several have had the name: the first of them is meant.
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
    /// Copies in the order of their sources do not need it: their identifiers are free.
    std::optional<std::unordered_map<std::uint32_t, FieldBase const*>> m_byIdentifier;
    /// For names in use.
    std::unique_ptr<QvSim::StringUtils::UniqueNamesCollection> m_names;
};

} // namespace QvData

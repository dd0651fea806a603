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
/// an internal identifier. The container keeps it up to date from the moment on that it has so many.
class ChildIndex
{
public:
    /// Fewer are searched as fast.
    static constexpr std::size_t kManyChildren = 64;

    explicit ChildIndex(std::vector<FieldBase*> const& children);

    void add(FieldBase& child);
    void remove(FieldBase const& child);
    void rename(FieldBase& child, Qv::QvID const& formerName);

    /// The child of that name, or null. No answer when several have had the name: the first of them is meant.
    std::optional<FieldBase*> find(Qv::QvID const& name) const;

    /// The variant of a name in use that a collection of all names would make. No answer when children share a name.
    std::optional<Qv::QvID> makeUnique(Qv::QvID const& name);

    /// Another one of the children has the identifier.
    bool hasOtherWith(std::uint32_t identifier, FieldBase const& child, std::vector<FieldBase*> const& children);
    void setIdentifier(std::uint32_t identifier, FieldBase const& child);
    void releaseIdentifier(std::uint32_t identifier, FieldBase const& child);

private:
    void removeName(Qv::QvID const& name);

    /// Null for a name that several children have had.
    std::unordered_map<int, FieldBase*> m_byName;
    bool m_hasSharedNames = false;
    /// Made when somebody brings an identifier that may be taken: copies in the order of their sources do not.
    std::optional<std::unordered_map<std::uint32_t, FieldBase const*>> m_byIdentifier;
    /// Made when a name in use is asked for.
    std::unique_ptr<QvSim::StringUtils::UniqueNamesCollection> m_names;
};

} // namespace QvData

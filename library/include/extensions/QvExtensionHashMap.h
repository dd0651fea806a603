#pragma once

#include "Qv/QvRefCount.h"

#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <utility>

namespace QvSim {

class QvExtension;

struct ExtensionHashHasher
{
    std::size_t operator()(std::pair<std::uint64_t, std::uint64_t> const& rawID) const noexcept { return rawID.first; }
};

/// Finds extensions by the raw id with which other processes name them, and the other way round. It keeps nothing
/// alive, and an extension stays under the raw id that it had when it was registered. One thread at a time uses a map.
class QvExtensionHashMap : public Qv::QvRefCount
{
public:
    using RawID = std::pair<std::uint64_t, std::uint64_t>;

    QvExtensionHashMap();
    ~QvExtensionHashMap() override;

    /// An error is logged, and nothing changes, when the raw id is taken or the extension has got another one since.
    void registerExtension(QvExtension* extension);
    void unregisterExtension(QvExtension* extension);
    bool isRegistered(QvExtension* extension) const;

    /// (0, 0) for an extension that is not registered.
    RawID operator[](QvExtension* extension) const;
    /// Null for an unknown raw id. What has left its instance is found by both of its raw ids.
    QvExtension* operator[](RawID const& rawID) const;

    std::size_t getExtensionsCount() const { return m_extensions.size(); }

    bool isValid() const { return m_extensions.size() == m_rawIDs.size(); }

private:
    std::unordered_map<RawID, QvExtension*, ExtensionHashHasher> m_extensions;
    std::unordered_map<QvExtension*, RawID> m_rawIDs;
};

} // namespace QvSim

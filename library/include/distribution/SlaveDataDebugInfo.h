#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace QvSim {

/// What the last replication frame held, for tools. Filled on the simulation thread while the debugging of the network
/// channels is on.
struct SlaveDataDebugInfo
{
    struct FieldInfo
    {
        std::string mName;
        std::uint8_t mDataType = 0;
        std::uint64_t mBytes = 0;
    };

    struct ExtensionInfo
    {
        std::string mName;
        std::string mType;
        std::vector<FieldInfo> mFields;
    };

    static std::vector<ExtensionInfo> sExtensionInfos;
    /// Bytes by the raw content id of the extension.
    static std::map<std::pair<std::uint64_t, std::uint64_t>, std::uint64_t> sExtensionDataUsage;
};

} // namespace QvSim

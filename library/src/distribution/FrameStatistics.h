#pragma once

#include "distribution/SlaveDataDebugInfo.h"
#include "extensions/QvExtensionHashMap.h"
#include "monitoring/QvScopedProfilingSection.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>

namespace QvData {
class FieldBase;
}

namespace QvSim {

struct ReplicationContext;

/// What tools see of the frames that are written or read: the time that each extension takes, in frames that the
/// profiler measures, and the bytes that it needs, while the network is debugged. Otherwise it costs next to nothing.
/// Belongs to the simulation thread.
class FrameStatistics
{
public:
    using RawID = QvExtensionHashMap::RawID;

    explicit FrameStatistics(ReplicationContext const& context);
    ~FrameStatistics();
    FrameStatistics(FrameStatistics const&) = delete;
    FrameStatistics& operator=(FrameStatistics const&) = delete;

    static QvProfilingSectionInfo const* const kProducersSection;
    static QvProfilingSectionInfo const* const kExtensionsSection;

    void beginFrame(std::uint32_t extensionCount);
    /// The frame has other fields than the last one: their descriptions are made again.
    void forgetFields();
    void _forgetExtension(RawID const& key);

    /// Lives while one extension is written or read.
    class ExtensionScope
    {
    public:
        ExtensionScope(FrameStatistics& statistics, std::uint32_t index, RawID const& key, std::size_t fieldCount);
        ~ExtensionScope();
        ExtensionScope(ExtensionScope const&) = delete;
        ExtensionScope& operator=(ExtensionScope const&) = delete;

        /// The network is being debugged, and addField() has to be called for each field.
        bool countsBytes() const { return m_info != nullptr; }

        /// Null for a field that this process does not have.
        void addField(std::size_t index, QvData::FieldBase const* field, std::size_t bytes);
        /// For the profiler, after the last field of a frame from the master.
        void reportRestoredBytes();

    private:
        std::optional<QvScopedProfilingSection> m_section;
        SlaveDataDebugInfo::ExtensionInfo* m_info = nullptr;
        std::uint64_t* m_bytes = nullptr;
    };

private:
    QvProfilingSectionInfoAlternate const* _getOrCreateProfilingData(RawID const& key);

    ReplicationContext const& m_context;
    bool m_isMeasured = false;
    bool m_isDebugging = false;
    std::map<RawID, QvProfilingSectionInfoAlternate const*> mProfilingData;
};

} // namespace QvSim

/*
 * Times extensions for the profiler and counts their bytes for network debugging. beginFrame()
 * reads both switches once, and each ExtensionScope of that frame follows what it found. Profiler
 * names are cached per raw id in the object, while the debug figures go to static containers of
 * SlaveDataDebugInfo, which all FrameStatistics objects share. beginFrame() has to come first,
 * with the number of extensions, because the scopes index into the list that it sizes.
 */
#include "FrameStatistics.h"

#include "QvData/FieldBase.h"
#include "ReplicationContext.h"
#include "extensions/QvExtension.h"
#include "monitoring/Profiler.h"
#include "monitoring/QvProfiler.h"
#include "objects/QvContentPath.h"

namespace QvSim {

namespace {

QvProfilingSectionInfo const* const kExtensionSection =
    QvProfiler::registerSection("%EXTENSION%", "Network", "Time taken to serialize an extension");

} // namespace

QvProfilingSectionInfo const* const FrameStatistics::kProducersSection =
    QvProfiler::registerSection("ISlaveDataProducer", "Network", "ISlaveDataProducer data");
QvProfilingSectionInfo const* const FrameStatistics::kExtensionsSection =
    QvProfiler::registerSection("Extensions", "Network", "Content Serialization extensions");

FrameStatistics::FrameStatistics(ReplicationContext const& context)
    : m_context(context)
{
}

// The names are registered with static functions of the profiler, so they do not go away with this
// object by themselves.
FrameStatistics::~FrameStatistics()
{
    for (auto const& [key, alternate] : mProfilingData) {
        QvProfiler::unregisterAlternateName(kExtensionSection, alternate);
    }
}

void FrameStatistics::beginFrame(std::uint32_t extensionCount)
{
    Profiler const* const profiler = m_context.getProfiler();
    m_isMeasured = profiler && profiler->isProfilingEnabled();
    m_isDebugging = m_context._isDebugging();
    if (!m_isDebugging) {
        return;
    }
    // addField() adds to these counts, so without the reset they would grow from frame to frame.
    for (auto& [key, bytes] : SlaveDataDebugInfo::sExtensionDataUsage) {
        bytes = 0;
    }
    // With an unchanged count the entries stay, and with them the field descriptions that
    // addField() has filled in.
    if (SlaveDataDebugInfo::sExtensionInfos.size() != extensionCount) {
        SlaveDataDebugInfo::sExtensionInfos.clear();
        SlaveDataDebugInfo::sExtensionInfos.resize(extensionCount);
    }
}

// An emptied list no longer matches the field count, so the next ExtensionScope makes blank
// entries and addField() describes the fields anew.
void FrameStatistics::forgetFields()
{
    if (m_isDebugging) {
        for (SlaveDataDebugInfo::ExtensionInfo& info : SlaveDataDebugInfo::sExtensionInfos) {
            info.mFields.clear();
        }
    }
}

void FrameStatistics::_forgetExtension(RawID const& key)
{
    auto const entry = mProfilingData.find(key);
    if (entry != mProfilingData.end()) {
        QvProfiler::unregisterAlternateName(kExtensionSection, entry->second);
        mProfilingData.erase(entry);
    }
}

// Null when no extension is found for the key. That result is not cached, so the next measured
// frame searches again.
QvProfilingSectionInfoAlternate const* FrameStatistics::_getOrCreateProfilingData(RawID const& key)
{
    auto const entry = mProfilingData.find(key);
    if (entry != mProfilingData.end()) {
        return entry->second;
    }
    QvExtension* const extension = (*m_context.mExtensionHashMap)[key];
    return extension ? mProfilingData[key] = QvProfiler::registerAlternateName(
                           kExtensionSection, QvProfiler::generateAlternateName(extension))
                     : nullptr;
}

FrameStatistics::ExtensionScope::ExtensionScope(
    FrameStatistics& statistics, std::uint32_t index, RawID const& key, std::size_t fieldCount)
{
    if (statistics.m_isMeasured) [[unlikely]] {
        if (auto const* const alternate = statistics._getOrCreateProfilingData(key)) {
            m_section.emplace(statistics.m_context.getProfiler(), kExtensionSection, alternate);
        }
    }
    // Both pointers stay null here, so countsBytes() is false and addField() must not be called:
    // it dereferences them unchecked.
    if (!statistics.m_isDebugging) [[likely]] {
        return;
    }
    m_info = &SlaveDataDebugInfo::sExtensionInfos.at(index);
    m_bytes = &SlaveDataDebugInfo::sExtensionDataUsage[key];
    QvExtension* const extension = (*statistics.m_context.mExtensionHashMap)[key];
    m_info->mName = extension ? QvContentPath(extension, nullptr).getPath() : std::string();
    m_info->mType = extension ? extension->getCreationKey().toString() : std::string();
    // Going from 3 fields to 5 drops all 3 descriptions and leaves 5 blank ones; with 3 again,
    // they are kept.
    if (m_info->mFields.size() != fieldCount) {
        m_info->mFields.clear();
        m_info->mFields.resize(fieldCount);
    }
}

FrameStatistics::ExtensionScope::~ExtensionScope() = default;

void FrameStatistics::ExtensionScope::reportRestoredBytes()
{
    // The section exists only in measured frames and the count only while debugging, so a value is
    // reported only when both are on.
    if (m_section && m_bytes) {
        m_section->addValue("RestoredDataSize", static_cast<double>(*m_bytes));
    }
}

void FrameStatistics::ExtensionScope::addField(std::size_t index, QvData::FieldBase const* field, std::size_t bytes)
{
    *m_bytes += bytes;
    // The path is built only while the entry is blank. A null field leaves it blank, though its
    // bytes are counted: 12 and then 8 bytes add 20 to the extension.
    SlaveDataDebugInfo::FieldInfo& info = m_info->mFields.at(index);
    if (info.mName.empty() && field) {
        info = {field->getPath(), static_cast<std::uint8_t>(field->getType()), bytes};
    }
}

} // namespace QvSim

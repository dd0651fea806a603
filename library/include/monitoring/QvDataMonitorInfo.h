#pragma once

#include "distribution/EventChannelInfo.h"
#include "distribution/KinematicChannelInfo.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace QvSim::Monitoring {

/// Statistics of the data that a simulation moves, for hosts and plug-ins that gather and show them. The library fills
/// none; getDebugInfo() of QvSharedEventChannel and QvSharedKinematic answers their parts. A plain value.
class QvDataMonitorInfo
{
public:
    std::size_t getNumberDataBreakdownItems() const { return m_dataBreakdownItems.size(); }

    std::size_t getNumberExtensions() const { return m_extensionDataSizes.size(); }

    // Past the end: an empty name, and 0.
    std::string const& getDataBreakdownItemName(std::size_t index) const;
    std::uint64_t getDataBreakdownItem(std::size_t index) const;
    /// The extension with the most data comes first.
    std::string const& getExtensionName(std::size_t index) const;
    std::uint64_t getExtensionDataSize(std::size_t index) const;

    EventChannelInfo& getEventInfo() { return m_eventInfo; }

    EventChannelInfo const& getEventInfo() const { return m_eventInfo; }

    KinematicChannelInfo& getKinematicInfo() { return m_kinematicInfo; }

    KinematicChannelInfo const& getKinematicInfo() const { return m_kinematicInfo; }

    void clear() { *this = {}; }

    void _addBreakdownItem(std::string const& name, std::uint64_t size);
    /// An extension without data is left out.
    void _addExtensionSize(std::string const& name, std::uint64_t size);

private:
    using Item = std::pair<std::string, std::uint64_t>;

    static Item const& at(std::vector<Item> const& items, std::size_t index);

    std::vector<Item> m_dataBreakdownItems;
    std::vector<Item> m_extensionDataSizes;
    EventChannelInfo m_eventInfo;
    KinematicChannelInfo m_kinematicInfo;
};

} // namespace QvSim::Monitoring

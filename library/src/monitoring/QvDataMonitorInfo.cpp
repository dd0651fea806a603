/*
 * Holds named data sizes for display, with the sizes per extension kept in descending order as
 * they are added. The getters share one bounds-checked lookup, so an index past the end yields an
 * empty name and size 0.
 */
#include "monitoring/QvDataMonitorInfo.h"

#include <algorithm>

namespace QvSim::Monitoring {

QvDataMonitorInfo::Item const& QvDataMonitorInfo::at(std::vector<Item> const& items, std::size_t index)
{
    // Never destroyed, because the name getters return references into it.
    static auto const& none = *new Item;
    return index < items.size() ? items[index] : none;
}

std::string const& QvDataMonitorInfo::getDataBreakdownItemName(std::size_t index) const
{
    return at(m_dataBreakdownItems, index).first;
}

std::uint64_t QvDataMonitorInfo::getDataBreakdownItem(std::size_t index) const
{
    return at(m_dataBreakdownItems, index).second;
}

std::string const& QvDataMonitorInfo::getExtensionName(std::size_t index) const
{
    return at(m_extensionDataSizes, index).first;
}

std::uint64_t QvDataMonitorInfo::getExtensionDataSize(std::size_t index) const
{
    return at(m_extensionDataSizes, index).second;
}

void QvDataMonitorInfo::_addBreakdownItem(std::string const& name, std::uint64_t size)
{
    m_dataBreakdownItems.emplace_back(name, size);
}

void QvDataMonitorInfo::_addExtensionSize(std::string const& name, std::uint64_t size)
{
    if (size != 0) {
        // Finds the first smaller entry, so equal sizes stay in order of arrival: adding 30 to 50,
        // 30, 10 puts it before the 10.
        auto const place = std::upper_bound(m_extensionDataSizes.begin(), m_extensionDataSizes.end(), size,
            [](std::uint64_t added, Item const& present) { return added > present.second; });
        m_extensionDataSizes.emplace(place, name, size);
    }
}

} // namespace QvSim::Monitoring

/*
 * Gathers samples and publishes their maximum, minimum, mean and sum. Samples change only the
 * running values until generate() derives the published ones, so calling reset() after it starts a
 * new period and keeps the results. Only published values go into event data.
 */
#include "monitoring/ProcessMeasurements.h"

#include "events/EventData.h"

#include <algorithm>

namespace QvSim {

void ProcessMeasurements::accumulate(double value)
{
    m_maximum = std::max(value, m_maximum);
    m_minimum = std::min(value, m_minimum);
    m_sum += value;
    ++m_count;
}

void ProcessMeasurements::generate()
{
    // Without samples all results are 0; otherwise the start values from reset() and a division by
    // 0 would show. Samples 2 and 4 give 4, 2, 3 and 6.
    bool const any = m_count != 0;
    m_publishedMaximum = any ? m_maximum : 0;
    m_publishedMinimum = any ? m_minimum : 0;
    m_publishedMean = any ? m_sum / static_cast<double>(m_count) : 0;
    m_publishedTotal = any ? m_sum : 0;
}

void ProcessMeasurements::reset()
{
    // The first sample replaces both limits, as none is below lowest() or above max() unless it is
    // infinite.
    m_maximum = std::numeric_limits<double>::lowest();
    m_minimum = std::numeric_limits<double>::max();
    m_sum = 0;
    m_count = 0;
}

void ProcessMeasurements::appendToEventData(EventData& data) const
{
    data << m_publishedMaximum << m_publishedMinimum << m_publishedMean << m_publishedTotal;
}

void ProcessMeasurements::extractFromEventData(EventData const& data)
{
    data >> m_publishedMaximum >> m_publishedMinimum >> m_publishedMean >> m_publishedTotal;
}

} // namespace QvSim

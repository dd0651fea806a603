#pragma once

#include <cstdint>
#include <limits>

namespace QvSim {

class EventData;

/// Statistics of one quantity: gathers samples, then publishes their extremes, mean and total. A plain value.
class ProcessMeasurements
{
public:
    void accumulate(double value);
    /// Publishes what was gathered since the last reset.
    void generate();
    /// What is published stays.
    void reset();

    double getMaximum() const { return m_publishedMaximum; }

    double getMinimum() const { return m_publishedMinimum; }

    double getMean() const { return m_publishedMean; }

    double getTotal() const { return m_publishedTotal; }

    /// Only what is published travels.
    void appendToEventData(EventData& data) const;
    void extractFromEventData(EventData const& data);

private:
    double m_maximum = std::numeric_limits<double>::lowest();
    double m_minimum = std::numeric_limits<double>::max();
    double m_sum = 0;
    std::uint64_t m_count = 0;
    double m_publishedMaximum = 0;
    double m_publishedMinimum = 0;
    double m_publishedMean = 0;
    double m_publishedTotal = 0;
};

} // namespace QvSim

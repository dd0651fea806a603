#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace QvSim {

class QvExtension;

/// The application's profiler as extensions and modules see it (ApplicationContext::getProfiler). Measure with
/// QvScopedProfilingSection; collectors receive the measurements (IProfilingDataCollector). Any thread may call, but
/// for the two operations on extensions, which belong to the simulation thread.
class Profiler
{
public:
    /// Attaches a named value, or the present time, to the section that the calling thread is in.
    virtual void addValue(std::string_view name, double value) = 0;
    virtual void addTimestamp(std::string_view name) = 0;

    /// Switches all collectors on or off.
    virtual void enableProfiling(bool enable) = 0;
    /// True while the current frame is measured.
    virtual bool isProfilingEnabled() const = 0;
    /// Measures every n-th frame only; 0 counts as 1.
    virtual void setPeriod(std::uint32_t period) = 0;
    virtual std::uint32_t getPeriod() const = 0;

    /// While filtering, only sections of enabled categories are measured. Changes take effect with the next frame, and
    /// the queries answer what is in effect.
    virtual void enableFiltering(bool enable) = 0;
    virtual bool isFilteringEnabled() const = 0;
    virtual void enableCategory(bool enable, std::string const& name) = 0;
    virtual void enableAllCategories(bool enable) = 0;
    virtual bool isCategoryEnabled(std::string const& name) const = 0;
    virtual std::map<std::string, bool> getCategoriesStatuses() const = 0;

    /// Switches the collectors of that name on or off, on all processes.
    virtual void enableCollector(std::string const& name, bool enable) = 0;
    virtual std::uint32_t getCurrentUpdateNumber() const = 0;

    /// Takes an extension out of the simulator modules or, with `activate`, back in, on all processes. The extension
    /// stays in the content.
    virtual void deactivateExtension(QvExtension* extension, bool activate) = 0;
    virtual bool canDeactivateExtension(QvExtension* extension, bool activate) const = 0;

    virtual ~Profiler() = default;
};

} // namespace QvSim

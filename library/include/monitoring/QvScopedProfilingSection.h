#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>

namespace QvSim {

class Profiler;
class QvProfilingSection;
class QvProfilingSectionInfo;
class QvProfilingSectionInfoAlternate;

/// Measures the scope that it stands in:
///
///     QvScopedProfilingSection section(context.getProfiler(), sInfo);
///
/// In frames that are not measured it only tests a flag. Lives on the stack of one thread; scopes made inside it end
/// before it. The description comes from QvProfiler::registerSection.
class QvScopedProfilingSection
{
public:
    explicit QvScopedProfilingSection(QvProfilingSectionInfo const* info,
        QvProfilingSectionInfoAlternate const* alternate = nullptr, void* tag = nullptr)
    {
        if (isFrameMeasured()) [[unlikely]] {
            begin(info, alternate, tag);
        }
    }

    /// Measures nothing without a profiler. Whatever stands behind the interface, the one profiler of the process
    /// measures.
    QvScopedProfilingSection(Profiler const* profiler, QvProfilingSectionInfo const* info,
        QvProfilingSectionInfoAlternate const* alternate = nullptr, void* tag = nullptr)
    {
        if (!profiler) [[unlikely]] {
            reportMissingProfiler(info);
        } else if (isFrameMeasured()) [[unlikely]] {
            begin(info, alternate, tag);
        }
    }

    ~QvScopedProfilingSection()
    {
        if (isFrameMeasured()) [[unlikely]] {
            end();
        }
    }

    QvScopedProfilingSection(QvScopedProfilingSection const&) = delete;
    QvScopedProfilingSection& operator=(QvScopedProfilingSection const&) = delete;

    // Both attach to this scope's section, also while another one is open inside it. The last of a name stays.
    void addTimestamp(std::string_view name);
    void addValue(std::string_view name, double value);

private:
    friend class QvProfilerImpl;

    static bool isFrameMeasured() { return s_measurement.load(std::memory_order_relaxed) != 0; }

    static void reportMissingProfiler(QvProfilingSectionInfo const* info);
    void begin(QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate, void* tag);
    void end();

    /// The number of the present series of measured frames, 0 in a frame that is not measured. The profiler sets it at
    /// the start of each frame.
    static constinit std::atomic<std::uint32_t> s_measurement;

    /// Null when nothing is measured.
    QvProfilingSection* m_section = nullptr;
    std::uint64_t m_savedCategory = 0;
    /// Which use of the section is this scope's: a section may be in other use when the scope outlives the measuring.
    std::uint64_t m_use = 0;
};

} // namespace QvSim

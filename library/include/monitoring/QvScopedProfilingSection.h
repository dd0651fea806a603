#pragma once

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
/// Costs next to nothing in frames that are not measured. Lives on the stack of one thread; scopes made inside it end
/// before it. The description comes from QvProfiler::registerSection.
class QvScopedProfilingSection
{
public:
    explicit QvScopedProfilingSection(QvProfilingSectionInfo const* info,
        QvProfilingSectionInfoAlternate const* alternate = nullptr, void* tag = nullptr);
    /// Measures nothing without a profiler.
    QvScopedProfilingSection(Profiler* profiler, QvProfilingSectionInfo const* info,
        QvProfilingSectionInfoAlternate const* alternate = nullptr, void* tag = nullptr);
    ~QvScopedProfilingSection();
    QvScopedProfilingSection(QvScopedProfilingSection const&) = delete;
    QvScopedProfilingSection& operator=(QvScopedProfilingSection const&) = delete;

    // Both attach to this scope's section, also while another one is open inside it. The last of a name stays.
    void addTimestamp(std::string_view name);
    void addValue(std::string_view name, double value);

private:
    void begin(QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate, void* tag);

    /// Null when nothing is measured.
    QvProfilingSection* m_section = nullptr;
    std::uint64_t m_savedCategory = 0;
    /// Which use of the section is this scope's: a section may be in other use when the scope outlives the measuring.
    std::uint64_t m_use = 0;
};

} // namespace QvSim

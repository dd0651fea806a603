#pragma once

#include "Qv/QvID.h"
#include "Qv/QvSmartPtr.h"
#include "Qv/SharedListeners.h"
#include "QvPlatform/Mutex.h"
#include "monitoring/QvScopedProfilingSection.h"

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace QvSim {

class IProfilingDataCollector;
class QvExtension;
class QvProfilingSection;
class QvProfilingSectionInfo;
class QvProfilingSectionInfoAlternate;

/// The id of the event that switches collectors on other processes.
std::int32_t getEnableCollectorEventID();

/// The profiler of the process. Threads record sections into data of their own; at the end of a measured frame the
/// simulation thread takes the finished ones over and shows them to the collectors.
///
/// Recording takes no lock but for a finished outermost section, and for the first section after a change of settings.
/// Setters change settings that the next frame start puts into effect. Where both locks are held, the settings lock is
/// taken first.
class QvProfilerImpl
{
public:
    static QvProfilerImpl& instance();

    // Recording, on any thread: all of these act on the calling thread's data and do nothing in a frame that is not
    // measured.

    /// Null when the section is not recorded.
    QvProfilingSection* beginSection(
        QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate, void* tag);
    void endCurrentSection();
    void addValue(std::string_view name, double value);
    void addTimestamp(std::string_view name);
    /// The category of sections that have none of their own. 0 is none.
    std::uint64_t getCurrentCategory();
    void setCurrentCategory(std::uint64_t id);

    // For scopes, which may outlive their section: nothing happens when that use of the section is over.
    static std::uint64_t _getUse(QvProfilingSection const* section);
    void _endSection(QvProfilingSection const* section, std::uint64_t use);
    void _addValue(QvProfilingSection* section, std::uint64_t use, std::string_view name, double value);
    void _addTimestamp(QvProfilingSection* section, std::uint64_t use, std::string_view name);

    bool registerCategory(std::string const& name);
    bool isRegistered(std::uint64_t id) const;
    bool isRegistered(std::string const& name) const;
    /// "Unregistered" for an unknown id.
    std::string getCategory(std::uint64_t id) const;
    std::vector<std::string> getRegisteredCategories() const;
    std::map<std::string, bool> getCategoriesStatuses() const;
    void enableCategory(bool enable, std::string const& name);
    void enableAllCategories(bool enable);
    bool isCategoryEnabled(std::string const& name) const;
    void enableFiltering(bool enable);
    bool isFilteringEnabled() const;

    /// On another thread than the collectors' this takes effect with the next frame start, as does enableCollector().
    void enableProfiling(bool enable);

    bool isProfilingEnabled() const { return QvScopedProfilingSection::isFrameMeasured(); }

    void setPeriod(std::uint32_t period);
    std::uint32_t getPeriod() const;
    std::uint32_t getCurrentUpdateNumber() const;
    /// Makes the next frame start look at all settings and at the collectors' inputs.
    void setDirty();

    QvProfilingSectionInfo* registerSection(
        std::string const& name, std::string const& category, std::string const& description);
    QvProfilingSectionInfo* getSectionInfo(std::string const& name, std::string const& category) const;
    std::set<QvProfilingSectionInfo const*> getSectionsInformation() const;
    bool registerValueDescription(
        QvProfilingSectionInfo const* info, std::string const& valueName, std::string const& description);
    bool registerTimestampDescription(
        QvProfilingSectionInfo const* info, std::string const& timestampName, std::string const& description);
    QvProfilingSectionInfoAlternate const* registerAlternateName(
        QvProfilingSectionInfo const* info, std::string const& name);
    void unregisterAlternateName(QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate);

    /// Nothing happens when the extension is no collector.
    void add(QvExtension* extension);
    void remove(QvExtension* extension);
    /// Acts on the other processes as well unless the request came from one.
    void enableCollector(std::string const& name, bool enable, bool fromRemote);
    /// For a collector that dies while it is registered.
    void _forget(IProfilingDataCollector* collector);

    // The frame, on the simulation thread: the first call before any section of the frame, the second after all.
    void updateProfilingSettings();
    void notifyDataCollected();

    /// Drops all measurements and settings; categories, sections and collectors stay.
    void reset();

private:
    class ProfilingData;
    class QvProfilerImplListener;
    struct ActiveSettings;
    struct ThreadState;

    using Threads = std::map<std::uint64_t, Qv::QvSmartPtr<ProfilingData>>;

    QvProfilerImpl();
    ~QvProfilerImpl();

    static ThreadState& threadState();
    static std::uint32_t getMeasurement();
    /// Null while the calling thread has none. Sections that were left open in an earlier measurement are gone.
    ProfilingData* getThreadData(std::uint32_t measurement);
    ProfilingData& makeThreadData(std::uint32_t measurement);
    void synchronize(ThreadState& state, bool make);
    Qv::QvSmartPtr<ProfilingData> registerThread();

    QvProfilingSectionInfo* findRegistered(QvProfilingSectionInfo const* info) const;
    bool isAnyCollectorEnabled();
    template <class Call>
    static void callCollector(IProfilingDataCollector const& collector, Call const& call);
    bool isOnCollectorsThread() const;
    void applySwitches();
    void forgetEndedThreads();
    void activateSettings(bool collecting);

    /// Guards the thread table, the active settings and the number of resets.
    mutable QvPlatform::Mutex m_threadLock;
    Threads m_threads;
    /// Exchanged under both locks: either one is enough to read it.
    std::shared_ptr<ActiveSettings const> m_active;
    /// Counts the resets: data made before the last one are worthless.
    std::uint32_t m_resets = 0;
    /// Changes whenever a recording thread has to look at what the thread lock guards.
    std::atomic<std::uint32_t> m_revision{1};
    /// Set behind the change that the next frame start has to look at.
    std::atomic<bool> m_dirty{false};
    Qv::SharedListeners<IProfilingDataCollector> m_collectors;
    /// The thread that adds the collectors and measures the frames: the fields of the collectors belong to it. 0 until
    /// there is one.
    std::atomic<std::uint64_t> m_collectorsThread{0};

    /// Guards everything below.
    mutable QvPlatform::Mutex m_settingsLock;
    // What other threads have asked for: a switch for all collectors, and after it those for single ones.
    std::optional<bool> m_switchForAll;
    std::map<std::string, bool> m_switches;
    bool m_collecting = false;
    /// The number of the last measurement that began.
    std::uint32_t m_measurement = 0;
    std::uint32_t m_period = 1;
    std::uint32_t m_updateNumber = 0;
    std::map<std::uint64_t, std::string> m_categories;
    bool m_pendingFiltering = false;
    std::map<std::uint64_t, bool> m_pendingStatuses;
    bool m_allCategoriesDefault = false;
    std::map<Qv::QvID, std::unique_ptr<QvProfilingSectionInfo>> m_sections;
    std::unique_ptr<QvProfilerImplListener> m_listener;
};

} // namespace QvSim

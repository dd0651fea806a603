/*
 * Records timed sections per thread and hands them as trees to the data collectors. A thread
 * builds its trees in its own ProfilingData, found through a thread-local ThreadState, and shares
 * just the finished outermost sections. Setters change pending settings; updateProfilingSettings
 * turns them into an immutable snapshot and raises a revision, by which threads notice that theirs
 * is old. It also sets the measurement number, where 0 means that nothing is recorded.
 * notifyDataCollected delivers and then recycles the sections. Where both are needed, the settings
 * lock is taken before the thread lock.
 */
#include "monitoring/QvProfilerImpl.h"

#include "Qv/QvArray.h"
#include "Qv/QvRefCount.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvThread.h"
#include "QvPlatform/QvTimer.h"
#include "events/EventData.h"
#include "events/QvEventDispatcher.h"
#include "events/QvRuntimeError.h"
#include "events/QvSimEvent.h"
#include "events/QvSimEventID.h"
#include "events/QvSimEventListener.h"
#include "extensions/CallPlugin.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtension.h"
#include "monitoring/IProfilingDataCollector.h"
#include "monitoring/QvProfilingSection.h"
#include "monitoring/QvProfilingSectionInfo.h"
#include "monitoring/QvProfilingSectionInfoAlternate.h"
#include "monitoring/QvProfilingSectionPool.h"

#include <algorithm>
#include <functional>
#include <mutex>
#include <utility>

namespace QvSim {
namespace {

constexpr char kDefaultCategory[] = "Default";

// Ids hold for one run of one process, as std::hash may give other values elsewhere, so they must
// not be stored or sent. 0 stands for no category.
std::uint64_t idOf(std::string const& category)
{
    return std::hash<std::string>()(category);
}

void setEntry(QvProfilingSection::Values& values, std::string_view name, double value)
{
    // A name set twice in one section keeps the last number: 3 and then 5 leaves 5, not 8.
    auto const known = values.find(name);
    if (known != values.end()) {
        known->second = value;
    } else {
        values.emplace(name, value);
    }
}

} // namespace

std::int32_t getEnableCollectorEventID()
{
    static std::int32_t const id = QvSimEventID::create("QvProfiler_EnableCollector", true);
    return id;
}

/// The settings that are in effect. Never changed once threads can see them.
struct QvProfilerImpl::ActiveSettings
{
    bool filtering = false;
    std::map<std::uint64_t, bool> statuses;

    bool isEnabled(std::uint64_t category) const
    {
        // A category without a status counts as disabled.
        auto const status = statuses.find(category);
        return status != statuses.end() && status->second;
    }

    // With filtering off the statuses do not matter, and a category whose status is false is
    // recorded too.
    bool records(std::uint64_t category) const { return !filtering || isEnabled(category); }
};

/// What one thread has recorded. Only the finished sections are shared with the simulation thread.
class QvProfilerImpl::ProfilingData : public Qv::QvRefCount
{
public:
    void begin(QvProfilingSection& section)
    {
        // The open sections form a chain: openSection is the innermost and m_parent leads
        // outwards.
        section.m_parent = openSection;
        openSection = &section;
    }

    void end(double time)
    {
        QvProfilingSection* const ended = openSection;
        ended->m_stopTime = time;
        openSection = ended->m_parent;
        // With B inside A, ending B puts it into the subsections of A, and ending A puts A into
        // the finished list, so collectors receive complete trees. Only that list is shared with
        // another thread and needs the lock.
        if (openSection) {
            openSection->m_subSections.push_back(ended);
        } else {
            std::lock_guard const lock(finishedLock);
            finished.push_back(ended);
        }
    }

    bool isOpen(QvProfilingSection const* section, std::uint64_t use) const
    {
        // Compares addresses along the chain and reads m_use from an open section only, so an
        // outdated pointer is not followed. The use number then tells reuse apart: an object begun
        // as use 7 and later as use 9 is not open for a holder of 7.
        QvProfilingSection const* open = openSection;
        while (open && open != section) {
            open = open->m_parent;
        }
        return open && open->m_use == use;
    }

    void enter(std::uint32_t current)
    {
        // A section must not span two measurements, as the time between them was not recorded.
        // What is still open from the earlier one is dropped before the caller looks at
        // openSection.
        if (current != measurement) {
            discardOpenSections();
            measurement = current;
        }
    }

    void discardOpenSections()
    {
        while (openSection) {
            // Moves on to the parent before the release, because a released section can be reused
            // and its m_parent must not be read afterwards.
            pool.release(std::exchange(openSection, openSection->m_parent));
        }
    }

    /// Simulation thread.
    void collect()
    {
        // The lock covers a mere swap, so the recording thread hardly waits and goes on with the
        // array that recycleCollected left empty.
        std::lock_guard const lock(finishedLock);
        finished.swap(collected);
    }

    /// Simulation thread.
    void recycleCollected()
    {
        // From here on the objects can be reused, so collectors must copy what they want to keep.
        for (QvProfilingSection* const section : collected) {
            pool.release(section);
        }
        collected.clear();
    }

    /// The thread has ended, and the collectors have seen all of it.
    bool isOver()
    {
        // Read before the list is examined: once the flag is set nothing more is added, so an
        // empty list is final. The other way round, a last section could slip in between the two
        // checks and be lost.
        bool const hasEnded = threadHasEnded;
        std::lock_guard const lock(finishedLock);
        return hasEnded && finished.empty();
    }

    // Outermost sections only; appended by the recording thread and swapped out by the simulation
    // thread.
    Qv::QvArray<QvProfilingSection*> finished;
    QvProfilingSection* openSection = nullptr;
    /// The measurement in which the open sections began.
    std::uint32_t measurement = 0;
    // 0 for none. Sections without a category of their own take this one.
    std::uint64_t currentCategory = 0;
    // Whether the current category is recorded. While it is false, addValue and addTimestamp drop
    // their input instead of writing it into the enclosing section.
    bool recording = false;
    // The recording thread takes sections from it while the simulation thread gives collected ones
    // back.
    QvProfilingSectionPool pool;
    QvPlatform::Mutex finishedLock;
    /// In the hands of the collectors.
    Qv::QvArray<QvProfilingSection*> collected;
    // Replaced in synchronize alone, so the recording thread reads it without a lock.
    std::shared_ptr<ActiveSettings const> settings;
    // The value of m_resets when the data was made; a difference shows that a reset has come
    // since.
    std::uint32_t resets = 0;
    std::atomic<bool> threadHasEnded = false;
};

struct QvProfilerImpl::ThreadState
{
    ~ThreadState()
    {
        // Runs when the thread ends. Data in the table stays there, so its last sections still
        // reach the collectors before forgetEndedThreads drops it.
        if (data) {
            data->threadHasEnded = true;
        }
    }

    Qv::QvSmartPtr<ProfilingData> data;
    std::uint32_t revision = 0;
    // Counts the sections of this thread, so that a reused section object gets a new m_use.
    std::uint64_t uses = 0;
};

class QvProfilerImpl::QvProfilerImplListener : public QvSimEventListener
{
public:
    explicit QvProfilerImplListener(QvProfilerImpl& profiler)
        : m_profiler(profiler)
    {
        QvEventDispatcher::registerListener(getEnableCollectorEventID(), this);
    }

    void listenEvent(QvSimEvent const& event) override
    {
        if (event.ID() != getEnableCollectorEventID()) {
            return;
        }
        // Another process may send anything: data that is cut short must not end the frame of this one.
        EventData const data(event.constData());
        std::string name;
        bool enable = false;
        try {
            data >> name;
        } catch (QvRuntimeError const&) {
            return;
        }
        // What is left must be exactly the flag; a message of any other length is ignored.
        if (data._getRemainingSize() == sizeof enable) {
            data >> enable;
            m_profiler.enableCollector(name, enable, true);
        }
    }

private:
    QvProfilerImpl& m_profiler;
};

QvProfilerImpl& QvProfilerImpl::instance()
{
    // Never destroyed, so threads and static objects that end late can still reach it.
    static auto& profiler = *new QvProfilerImpl;
    return profiler;
}

// Starts with an empty snapshot, so m_active is not null even before the first update.
QvProfilerImpl::QvProfilerImpl()
    : m_active(std::make_shared<ActiveSettings>())
{
    for (char const* category : {"Application", "Engine", "LCP Matrix", "Graphics", "Network", kDefaultCategory,
             "DynamicsExtensions", "GraphicsExtensions"}) {
        registerCategory(category);
    }
}

QvProfilerImpl::~QvProfilerImpl() = default;

// The data of a thread

QvProfilerImpl::ThreadState& QvProfilerImpl::threadState()
{
    thread_local ThreadState state;
    return state;
}

std::uint32_t QvProfilerImpl::getMeasurement()
{
    return QvScopedProfilingSection::s_measurement.load(std::memory_order_relaxed);
}

QvProfilerImpl::ProfilingData* QvProfilerImpl::getThreadData(std::uint32_t measurement)
{
    ThreadState& state = threadState();
    // Usually costs one atomic load. A change of settings or a reset raises m_revision, and then
    // the thread takes the lock to catch up. The result is null for a thread that has no data yet;
    // only beginSection makes some.
    if (state.revision != m_revision.load(std::memory_order_acquire)) {
        synchronize(state, false);
    }
    if (state.data) {
        state.data->enter(measurement);
    }
    return state.data.get();
}

QvProfilerImpl::ProfilingData& QvProfilerImpl::makeThreadData(std::uint32_t measurement)
{
    if (ProfilingData* const data = getThreadData(measurement)) {
        return *data;
    }
    ThreadState& state = threadState();
    // A thread can be up to date and still have no data, so data is requested here whatever the
    // revision.
    synchronize(state, true);
    state.data->enter(measurement);
    return *state.data;
}

/// Under one lock: a reset may come at any time, and drops the data that it finds.
void QvProfilerImpl::synchronize(ThreadState& state, bool make)
{
    std::lock_guard const lock(m_threadLock);
    // This data is no longer in the table, and whatever went into it would not be collected.
    if (state.data && state.data->resets != m_resets) {
        state.data = nullptr;
    }
    if (!state.data && make) {
        state.data = registerThread();
    }
    if (state.data) {
        state.data->settings = m_active;
    }
    // m_revision is raised under this same lock, so the number matches the snapshot just taken and
    // a relaxed read is enough.
    state.revision = m_revision.load(std::memory_order_relaxed);
}

/// The caller holds the thread lock.
Qv::QvSmartPtr<QvProfilerImpl::ProfilingData> QvProfilerImpl::registerThread()
{
    // For a new id this inserts an empty pointer, which is filled below before the lock is
    // released.
    Qv::QvSmartPtr<ProfilingData>& data = m_threads[Qv::QvThreadGetID()];
    if (data) {
        // The data of a thread that has ended and whose id the calling thread has got. Its finished sections stay.
        data->discardOpenSections();
        data->currentCategory = 0;
        data->threadHasEnded = false;
    } else {
        data = new ProfilingData;
        data->resets = m_resets;
    }
    return data;
}

// Recording

QvProfilingSection* QvProfilerImpl::beginSection(
    QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate, void* tag)
{
    // The section belongs to the measurement that admits it, also when that ends at this very moment.
    std::uint32_t const measurement = getMeasurement();
    if (measurement == 0 || !info) {
        return nullptr;
    }
    // Stored in the description so that recording need not take the settings lock. It becomes true
    // if the category is registered later.
    if (!info->m_canRecord.load(std::memory_order_relaxed)) {
        Qv::LogDebug(
            "QvProfiler: %s category is not registered, no profiling data recorded.", info->m_category.c_str());
        return nullptr;
    }
    static std::uint64_t const defaultCategory = idOf(kDefaultCategory);
    ProfilingData& data = makeThreadData(measurement);
    // A section's own category becomes the current one of the thread; a section without one takes
    // the current category, or "Default" if there is none yet.
    if (info->m_categoryId != 0) {
        data.currentCategory = info->m_categoryId;
    } else if (data.currentCategory == 0) {
        data.currentCategory = defaultCategory;
    }
    data.recording = data.settings->records(data.currentCategory);
    if (!data.recording) {
        return nullptr;
    }
    QvProfilingSection& section = *data.pool.get();
    // The section refers to the alternate name by pointer, so that name must stay registered until
    // the collectors have seen the section.
    section.m_alternate = alternate;
    section.m_categoryId = data.currentCategory;
    section.m_tag = tag;
    section.m_info = info;
    section.m_use = ++threadState().uses;
    data.begin(section);
    // Read last, so that the work above is not counted as time of the section.
    section.m_startTime = Qv::QvTimer::now();
    return &section;
}

void QvProfilerImpl::endCurrentSection()
{
    std::uint32_t const measurement = getMeasurement();
    if (measurement == 0) {
        return;
    }
    // Read before the data is looked up, so that the lookup is not counted either.
    double const time = Qv::QvTimer::now();
    ProfilingData* const data = getThreadData(measurement);
    // Ends the innermost open section, whoever began it, so a call must match a beginSection that
    // returned a section.
    if (data && data->openSection) {
        data->end(time);
    }
}

void QvProfilerImpl::addValue(std::string_view name, double value)
{
    std::uint32_t const measurement = getMeasurement();
    if (measurement == 0) {
        return;
    }
    ProfilingData* const data = getThreadData(measurement);
    if (data && data->recording && data->openSection) {
        setEntry(data->openSection->m_values, name, value);
    }
}

void QvProfilerImpl::addTimestamp(std::string_view name)
{
    std::uint32_t const measurement = getMeasurement();
    if (measurement == 0) {
        return;
    }
    ProfilingData* const data = getThreadData(measurement);
    if (data && data->recording && data->openSection) {
        setEntry(data->openSection->m_timestamps, name, Qv::QvTimer::now());
    }
}

std::uint64_t QvProfilerImpl::getCurrentCategory()
{
    std::uint32_t const measurement = getMeasurement();
    ProfilingData const* const data = measurement != 0 ? getThreadData(measurement) : nullptr;
    return data ? data->currentCategory : 0;
}

void QvProfilerImpl::setCurrentCategory(std::uint64_t id)
{
    std::uint32_t const measurement = getMeasurement();
    // Makes no data: between measurements, or for a thread without any, the id is dropped.
    // Otherwise recording is worked out anew, so that later values follow the category set here.
    if (ProfilingData* const data = measurement != 0 ? getThreadData(measurement) : nullptr) {
        data->currentCategory = id;
        data->recording = data->settings->records(id);
    }
}

std::uint64_t QvProfilerImpl::_getUse(QvProfilingSection const* section)
{
    // Callers keep this number beside the pointer, since the pooled object may later stand for
    // another section.
    return section->m_use;
}

void QvProfilerImpl::_endSection(QvProfilingSection const* section, std::uint64_t use)
{
    std::uint32_t const measurement = getMeasurement();
    if (measurement == 0) {
        return;
    }
    // One time serves for all: with C inside B inside A, ending A while C is open ends C, B and A
    // at the same moment. A section that has already ended is not found, and nothing happens.
    double const time = Qv::QvTimer::now();
    ProfilingData* const data = getThreadData(measurement);
    // Sections inside this one that are still open, because of an exception, end with it.
    while (data && data->isOpen(section, use)) {
        data->end(time);
    }
}

void QvProfilerImpl::_addValue(QvProfilingSection* section, std::uint64_t use, std::string_view name, double value)
{
    // Between measurements the number is 0, and entering it drops the open sections, so nothing is
    // written. Unlike addValue, this can reach an outer section while an inner one is open.
    ProfilingData const* const data = getThreadData(getMeasurement());
    if (data && data->isOpen(section, use)) {
        setEntry(section->m_values, name, value);
    }
}

void QvProfilerImpl::_addTimestamp(QvProfilingSection* section, std::uint64_t use, std::string_view name)
{
    ProfilingData const* const data = getThreadData(getMeasurement());
    if (data && data->isOpen(section, use)) {
        setEntry(section->m_timestamps, name, Qv::QvTimer::now());
    }
}

// Categories and settings

bool QvProfilerImpl::registerCategory(std::string const& name)
{
    if (name.empty()) {
        return false;
    }
    std::lock_guard const lock(m_settingsLock);
    std::uint64_t const id = idOf(name);
    if (!m_categories.emplace(id, name).second) {
        return false;
    }
    m_pendingStatuses.emplace(id, m_allCategoriesDefault); // Keeps a status that was set before.
    // Sections may be registered before their category. beginSection refuses them until this loop
    // admits them.
    for (auto const& [key, section] : m_sections) {
        if (section->m_categoryId == id) {
            section->m_canRecord = true;
        }
    }
    m_dirty = true;
    return true;
}

bool QvProfilerImpl::isRegistered(std::uint64_t id) const
{
    std::lock_guard const lock(m_settingsLock);
    return m_categories.contains(id);
}

bool QvProfilerImpl::isRegistered(std::string const& name) const
{
    return isRegistered(idOf(name));
}

std::string QvProfilerImpl::getCategory(std::uint64_t id) const
{
    std::lock_guard const lock(m_settingsLock);
    auto const category = m_categories.find(id);
    return category != m_categories.end() ? category->second : "Unregistered";
}

std::vector<std::string> QvProfilerImpl::getRegisteredCategories() const
{
    std::lock_guard const lock(m_settingsLock);
    std::vector<std::string> names;
    for (auto const& [id, name] : m_categories) {
        names.push_back(name);
    }
    return names;
}

std::map<std::string, bool> QvProfilerImpl::getCategoriesStatuses() const
{
    std::lock_guard const lock(m_settingsLock);
    std::map<std::string, bool> statuses;
    // Reports what is in effect, so a call of enableCategory shows after the next
    // updateProfilingSettings. Statuses set for unregistered names are left out.
    for (auto const& [id, enabled] : m_active->statuses) {
        if (auto const category = m_categories.find(id); category != m_categories.end()) {
            statuses[category->second] = enabled;
        }
    }
    return statuses;
}

void QvProfilerImpl::enableCategory(bool enable, std::string const& name)
{
    std::lock_guard const lock(m_settingsLock);
    // The name need not be registered yet; the status waits here for it.
    m_pendingStatuses[idOf(name)] = enable;
    m_dirty = true;
}

void QvProfilerImpl::enableAllCategories(bool enable)
{
    std::lock_guard const lock(m_settingsLock);
    // Also applies to categories registered from now on.
    m_allCategoriesDefault = enable;
    for (auto& [id, status] : m_pendingStatuses) {
        status = enable;
    }
    m_dirty = true;
}

bool QvProfilerImpl::isCategoryEnabled(std::string const& name) const
{
    if (!isRegistered(name)) {
        Qv::LogDebug("QvProfiler: %s category is not registered.\n", name.c_str());
        return false;
    }
    std::lock_guard const lock(m_settingsLock);
    // Gives the category's own status, even while filtering is off and the category is recorded
    // regardless.
    return m_active->isEnabled(idOf(name));
}

void QvProfilerImpl::enableFiltering(bool enable)
{
    std::lock_guard const lock(m_settingsLock);
    m_pendingFiltering = enable;
    m_dirty = true;
}

bool QvProfilerImpl::isFilteringEnabled() const
{
    std::lock_guard const lock(m_settingsLock);
    return m_active->filtering;
}

void QvProfilerImpl::enableProfiling(bool enable)
{
    {
        std::lock_guard const lock(m_settingsLock);
        m_switchForAll = enable;
        // The last order wins: a switch for all cancels the single ones still waiting, while a
        // single one given later overrides it.
        m_switches.clear();
    }
    // On another thread the switches wait for the next updateProfilingSettings.
    if (isOnCollectorsThread()) {
        applySwitches();
    }
}

void QvProfilerImpl::setPeriod(std::uint32_t period)
{
    std::lock_guard const lock(m_settingsLock);
    // updateProfilingSettings takes the remainder by the period, so 0 must not get in; 1 stands
    // for every update.
    m_period = period != 0 ? period : 1;
}

std::uint32_t QvProfilerImpl::getPeriod() const
{
    std::lock_guard const lock(m_settingsLock);
    return m_period;
}

std::uint32_t QvProfilerImpl::getCurrentUpdateNumber() const
{
    std::lock_guard const lock(m_settingsLock);
    return m_updateNumber;
}

void QvProfilerImpl::setDirty()
{
    m_dirty = true;
}

// Descriptions of sections

QvProfilingSectionInfo* QvProfilerImpl::registerSection(
    std::string const& name, std::string const& category, std::string const& description)
{
    std::lock_guard const lock(m_settingsLock);
    Qv::QvID const key(category + "." + name);
    std::unique_ptr<QvProfilingSectionInfo>& section = m_sections[key];
    // A repeated registration returns the first description unchanged. The table holds pointers,
    // so addresses stay the same as it grows, and callers can keep them in static variables.
    if (!section) {
        section = std::make_unique<QvProfilingSectionInfo>(key, name, category, description, m_settingsLock);
        // isRegistered takes the settings lock again, so that lock must allow this to the thread
        // holding it. A section without a category is admitted, as it will use the thread's
        // current one.
        section->m_canRecord = category.empty() || isRegistered(section->m_categoryId);
    }
    return section.get();
}

QvProfilingSectionInfo* QvProfilerImpl::getSectionInfo(std::string const& name, std::string const& category) const
{
    std::lock_guard const lock(m_settingsLock);
    auto const section = m_sections.find(Qv::QvID(category + "." + name));
    return section != m_sections.end() ? section->second.get() : nullptr;
}

std::set<QvProfilingSectionInfo const*> QvProfilerImpl::getSectionsInformation() const
{
    std::lock_guard const lock(m_settingsLock);
    std::set<QvProfilingSectionInfo const*> sections;
    for (auto const& [key, section] : m_sections) {
        sections.insert(section.get());
    }
    return sections;
}

/// Null for null and for a description that is not the profiler's. The caller holds the settings lock.
QvProfilingSectionInfo* QvProfilerImpl::findRegistered(QvProfilingSectionInfo const* info) const
{
    // The lookup by key leads from the caller's const pointer to the profiler's own object, which
    // may be changed. It reads info, which must therefore still exist.
    auto const section = info ? m_sections.find(info->m_key) : m_sections.end();
    return section != m_sections.end() ? section->second.get() : nullptr;
}

bool QvProfilerImpl::registerValueDescription(
    QvProfilingSectionInfo const* info, std::string const& valueName, std::string const& description)
{
    std::lock_guard const lock(m_settingsLock);
    QvProfilingSectionInfo* const section = findRegistered(info);
    // The first description of a value stays: a second one returns false, as does an unknown
    // section.
    return section && section->m_valueDescriptions.emplace(valueName, description).second;
}

bool QvProfilerImpl::registerTimestampDescription(
    QvProfilingSectionInfo const* info, std::string const& timestampName, std::string const& description)
{
    std::lock_guard const lock(m_settingsLock);
    QvProfilingSectionInfo* const section = findRegistered(info);
    return section && section->m_timestampDescriptions.emplace(timestampName, description).second;
}

QvProfilingSectionInfoAlternate const* QvProfilerImpl::registerAlternateName(
    QvProfilingSectionInfo const* info, std::string const& name)
{
    std::lock_guard const lock(m_settingsLock);
    QvProfilingSectionInfo* const section = findRegistered(info);
    if (!section || name.empty()) {
        return nullptr;
    }
    auto alternate = std::make_unique<QvProfilingSectionInfoAlternate>(name);
    section->m_alternateNames.emplace(alternate.get(), name);
    // From here the table of the section stands for ownership, and unregisterAlternateName does
    // the delete. Registering a name twice gives two separate objects.
    return alternate.release();
}

void QvProfilerImpl::unregisterAlternateName(
    QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate)
{
    std::lock_guard const lock(m_settingsLock);
    QvProfilingSectionInfo* const section = findRegistered(info);
    // Deletes only a pointer found in the table of this section; any other is merely compared.
    if (section && alternate && section->m_alternateNames.erase(alternate) != 0) {
        delete alternate;
    }
}

// Collectors

/// A display that fails keeps the profiler from nothing.
template <class Call>
void QvProfilerImpl::callCollector(IProfilingDataCollector const& collector, Call const& call)
{
    callPlugin(call, [&](char const* exceptionText) {
        Qv::LogWarn("QvProfiler: collector %s failed%s%s\n", collector._getExtensionName().c_str(),
            exceptionText ? ": " : "", exceptionText ? exceptionText : "");
    });
}

void QvProfilerImpl::add(QvExtension* extension)
{
    auto* const collector = implementationAs<IProfilingDataCollector>(extension);
    if (!collector) {
        return;
    }
    m_collectorsThread = Qv::QvThreadGetID();
    collector->m_addedToProfiler = true;
    // Called before the collector joins the list, so no data reaches it before it has been told
    // that it was added.
    callCollector(*collector, [&] { collector->onAddedToProfiler(); });
    m_collectors.add(collector);
    m_dirty = true;
    std::lock_guard const lock(m_settingsLock);
    // Made with the first collector and not in the constructor, which may run before main when
    // file-scope sections are registered.
    if (!m_listener) {
        m_listener = std::make_unique<QvProfilerImplListener>(*this);
    }
}

void QvProfilerImpl::remove(QvExtension* extension)
{
    if (auto* const collector = implementationAs<IProfilingDataCollector>(extension)) {
        collector->m_addedToProfiler = false;
        callCollector(*collector, [&] { collector->onRemovedFromProfiler(); });
        _forget(collector);
    }
}

void QvProfilerImpl::_forget(IProfilingDataCollector* collector)
{
    m_collectors.remove(collector);
    // The next update checks the collectors again and stops recording if none that is enabled
    // remains.
    m_dirty = true;
}

void QvProfilerImpl::enableCollector(std::string const& name, bool enable, bool fromRemote)
{
    {
        std::lock_guard const lock(m_settingsLock);
        m_switches[name] = enable;
    }
    if (isOnCollectorsThread()) {
        applySwitches();
    }
    // A switch that came from another process is not sent on, or processes would pass it back and
    // forth without end.
    if (!fromRemote) {
        EventData data;
        data << name << enable;
        QvEventDispatcher::sendEventRemotely(QvSimEvent(getEnableCollectorEventID(), data.data()));
    }
}

bool QvProfilerImpl::isOnCollectorsThread() const
{
    std::uint64_t const thread = m_collectorsThread;
    // 0 means that no collector has been added and no update has run, so any thread may apply the
    // switches.
    return thread == 0 || thread == Qv::QvThreadGetID();
}

void QvProfilerImpl::applySwitches()
{
    std::optional<bool> forAll;
    std::map<std::string, bool> switches;
    {
        std::lock_guard const lock(m_settingsLock);
        // Takes the waiting switches out and lets go of the lock before the collectors are
        // touched. They are used up by this: a name that fits no collector is dropped, not kept
        // for one added later.
        forAll = std::exchange(m_switchForAll, std::nullopt);
        switches.swap(m_switches);
    }
    if (!forAll && switches.empty()) {
        return;
    }
    QvData::WholeWork work;
    m_collectors.forEachRemaining([&](IProfilingDataCollector* collector) {
        auto const single = switches.find(collector->_getExtensionName());
        // The single switch goes first: enableProfiling(true) and then enableCollector("A", false)
        // leaves A off and turns the others on.
        if (single != switches.end()) {
            collector->m_enable.setValue(single->second);
        } else if (forAll) {
            collector->m_enable.setValue(*forAll);
        }
    });
    work.finish();
}

bool QvProfilerImpl::isAnyCollectorEnabled()
{
    bool isAny = false;
    m_collectors.forEachRemaining(
        [&](IProfilingDataCollector const* collector) { isAny = isAny || collector->m_enable.getValue(); });
    return isAny;
}

// The frame

/// The caller holds the settings lock.
void QvProfilerImpl::activateSettings(bool collecting)
{
    m_collecting = collecting;
    auto const settings = std::make_shared<ActiveSettings const>(ActiveSettings{m_pendingFiltering, m_pendingStatuses});
    // m_active is written under both locks, so holding either is enough to read it: getters use
    // the settings lock, synchronize the thread lock. The old snapshot is replaced and not
    // changed, as threads may still be reading it.
    std::lock_guard const lock(m_threadLock);
    m_active = settings;
    ++m_revision;
}

void QvProfilerImpl::updateProfilingSettings()
{
    m_collectorsThread = Qv::QvThreadGetID();
    // Comes before the check for enabled collectors, so that the check sees the new switches.
    applySwitches();
    // Cleared before the settings are read: a change that arrives in between sets it again and is
    // taken over by the next update at the latest.
    bool const isChanged = m_dirty.exchange(false);
    bool const isAnyEnabled = isChanged && isAnyCollectorEnabled();
    std::lock_guard const lock(m_settingsLock);
    ++m_updateNumber;
    if (isChanged) {
        activateSettings(isAnyEnabled);
    }
    // The counter has already been raised, so with period 3 the updates 3, 6 and 9 are recorded.
    bool const sampled = m_collecting && m_updateNumber % m_period == 0;
    if (sampled && !isProfilingEnabled()) {
        // A new number after a pause makes threads drop sections left open from before. During
        // consecutive recorded updates the number stays, so a section may run across them. On
        // overflow 0 is skipped, since it means off.
        m_measurement = std::max(m_measurement + 1, 1u);
    }
    QvScopedProfilingSection::s_measurement = sampled ? m_measurement : 0;
}

void QvProfilerImpl::notifyDataCollected()
{
    if (!isProfilingEnabled()) {
        return;
    }
    Threads threads; // A collector may cause a reset, which empties the table.
    {
        std::lock_guard const lock(m_threadLock);
        // The copy shares the data of the threads, which thus outlives a reset, and collectors run
        // without the lock.
        threads = m_threads;
    }
    // All threads are swapped out before the first collector is called, so the collectors get the
    // same sections.
    for (auto const& [id, data] : threads) {
        data->collect();
    }
    m_collectors.forEachRemaining([&threads](IProfilingDataCollector* collector) {
        for (auto const& [id, data] : threads) {
            if (data->collected.empty()) {
                continue;
            }
            callCollector(*collector, [&] { collector->collectProfilingData(id, data->collected); });
        }
    });
    for (auto const& [id, data] : threads) {
        data->recycleCollected();
    }
    forgetEndedThreads();
}

void QvProfilerImpl::forgetEndedThreads()
{
    std::lock_guard const lock(m_threadLock);
    // Must follow the delivery above, since data counts as over only when its finished list is
    // empty.
    std::erase_if(m_threads, [](auto const& entry) { return entry.second->isOver(); });
}

void QvProfilerImpl::reset()
{
    // Restores the initial settings and drops the recorded data, while collectors, registered
    // categories and section descriptions stay.
    std::lock_guard const lock(m_settingsLock);
    m_period = 1;
    m_updateNumber = 0;
    m_pendingFiltering = false;
    // Also marks the settings as changed, so the next update checks the collectors and resumes
    // recording if one is enabled. It takes the settings lock a second time.
    enableAllCategories(false);
    // Held to the end, though activateSettings takes it again: a thread that sees the new revision
    // has to wait in synchronize until m_resets is raised, or it would go on with its old data.
    std::lock_guard const threadLock(m_threadLock);
    activateSettings(false);
    m_threads.clear();
    ++m_resets;
    QvScopedProfilingSection::s_measurement = 0;
}

} // namespace QvSim

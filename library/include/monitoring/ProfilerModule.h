#pragma once

#include "events/EventListenerList.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "monitoring/Profiler.h"

namespace QvSim {

class QvProfilingSection;
class QvProfilingSectionInfo;
class QvProfilingSectionInfoAlternate;

/// The application's profiler: hands the profiler of the process on to the application's extensions, tells it of the
/// collectors among them, and switches extensions off and on for comparison. The application drives its frame.
class ProfilerModule : public ISimulatorModule, public IApplicationInternal, public Profiler
{
public:
    static QvFactoryKey const kInternalFactoryKey;

    static QvSmartInterface<ProfilerModule> create();

    explicit ProfilerModule(QvSimulatorModule* proxy);
    ~ProfilerModule() override;

    void onAddToApplication(QvApplication* application) override;
    void onRemoveFromApplication(QvApplication* application) override;
    void onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;

    void addValue(std::string_view name, double value) override;
    void addTimestamp(std::string_view name) override;
    void enableProfiling(bool enable) override;
    bool isProfilingEnabled() const override;
    void setPeriod(std::uint32_t period) override;
    std::uint32_t getPeriod() const override;
    void enableFiltering(bool enable) override;
    bool isFilteringEnabled() const override;
    void enableCategory(bool enable, std::string const& name) override;
    void enableAllCategories(bool enable) override;
    bool isCategoryEnabled(std::string const& name) const override;
    std::map<std::string, bool> getCategoriesStatuses() const override;
    void enableCollector(std::string const& name, bool enable) override;
    std::uint32_t getCurrentUpdateNumber() const override;
    void deactivateExtension(QvExtension* extension, bool activate) override;
    bool canDeactivateExtension(QvExtension* extension, bool activate) const override;

    QvProfilingSection* beginSection(
        QvProfilingSectionInfo const* info, QvProfilingSectionInfoAlternate const* alternate, void* tag);
    void endCurrentSection();
    std::uint64_t getCurrentCategory();
    void setCurrentCategory(std::uint64_t id);
    static void setDirty();

    /// First and last thing in the application's frame.
    void updateProfilingSettings();
    void notifyDataCollected();
    /// Drops all measurements and settings.
    void reset();

private:
    EventListenerList m_listeners;
};

} // namespace QvSim

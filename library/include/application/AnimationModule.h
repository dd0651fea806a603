#pragma once

#include "extensions/IAnimation.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"

#include <cstdint>
#include <unordered_map>
#include <vector>

namespace QvSim {

/// Calls the hooks of all animated extensions each frame, those that drive others first. Only on the master and never
/// in playback mode. One of the application's own modules; belongs to the simulation thread.
class AnimationModule : public ISimulatorModule, public IApplicationInternal
{
public:
    static QvFactoryKey const kInternalFactoryKey;

    static QvSmartInterface<AnimationModule> create();

    explicit AnimationModule(QvSimulatorModule* proxy);
    ~AnimationModule() override;

    void onPreUpdate(eApplicationMode mode) override;
    void onPostUpdate(eApplicationMode mode) override;
    void onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;

private:
    bool isMaster() const;
    void animate(eApplicationMode mode, char const* hookName, void (IAnimation::*hook)());
    void _makeSureAnimationsAreSorted();
    void append(QvExtension* extension);

    /// Places of removed animations are empty until the next sort.
    std::vector<QvSmartInterface<IAnimation>> m_animations;
    /// The indices of each animation in m_animations: one for each time that it was added.
    std::unordered_multimap<IAnimation const*, std::size_t> m_places;
    bool m_needsSorting = false;
    std::uint32_t m_lastSorterBuild = 0;
};

} // namespace QvSim

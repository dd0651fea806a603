#include "application/AnimationModule.h"

#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "application/QvSimulatorModule.h"
#include "extensions/QvExtensionSorter.h"

#include <unordered_map>
#include <utility>

namespace QvSim {

QvFactoryKey const AnimationModule::kInternalFactoryKey{
    QvUuid("6E8A9928-A565-4475-A7CE-B65107F8E8F1"), "Animation", "Module", ""};

QvSmartInterface<AnimationModule> AnimationModule::create()
{
    constexpr auto kPriority = QvSimulatorModule::kDefaultPriority;
    Qv::QvSmartPtr<QvSimulatorModule> const proxy(new QvSimulatorModule(kPriority, kPriority, kPriority));
    auto* const module = new AnimationModule(proxy.get());
    module->setFactoryKey(kInternalFactoryKey);
    return QvSmartInterface<AnimationModule>(proxy);
}

AnimationModule::AnimationModule(QvSimulatorModule* proxy)
    : ISimulatorModule(proxy, 0)
{
}

AnimationModule::~AnimationModule() = default;

bool AnimationModule::isMaster() const
{
    QvApplication const* const application = getApplication();
    return application && application->isMaster();
}

void AnimationModule::onExtensionAdded(QvExtension* extension)
{
    if (!isMaster() || !implementationAs<IAnimation>(extension)) {
        return;
    }
    _addManagedExtension(extension);
    m_needsSorting = true;
    m_animations.emplace_back(extension);
}

void AnimationModule::onExtensionRemoved(QvExtension* extension)
{
    IAnimation const* const animation = isMaster() ? implementationAs<IAnimation>(extension) : nullptr;
    if (!animation) {
        return;
    }
    // The list may hold the last reference.
    Qv::QvSmartPtr<QvExtension> const removed(extension);
    std::erase_if(m_animations, [&](auto const& entry) { return entry.get() == animation; });
    m_needsSorting = true;
    _removeManagedExtension(extension);
}

void AnimationModule::onPreUpdate(eApplicationMode mode)
{
    animate(mode, "animateOnPreUpdate", &IAnimation::animateOnPreUpdate);
}

void AnimationModule::onPostUpdate(eApplicationMode mode)
{
    animate(mode, "animateOnPostUpdate", &IAnimation::animateOnPostUpdate);
}

void AnimationModule::animate(eApplicationMode mode, char const* hookName, void (IAnimation::*hook)())
{
    if (mode == eApplicationMode::kPlayback || !isMaster()) {
        return;
    }
    _makeSureAnimationsAreSorted();
    for (std::size_t i = 0; i < m_animations.size(); ++i) {
        auto const& animation = m_animations[i];
        try {
            (*animation.*hook)();
        } catch (std::exception const& error) {
            Qv::LogWarn("AnimationModule: fatal error in '%s' %s() [%s]\n", animation.getExtension()->getName().c_str(),
                hookName, error.what());
        } catch (...) {
            Qv::LogWarn("AnimationModule: unhandled exception in '%s' %s()\n",
                animation.getExtension()->getName().c_str(), hookName);
        }
    }
}

void AnimationModule::_makeSureAnimationsAreSorted()
{
    QvExtensionSorter& sorter = QvExtensionSorter::instance();
    if (!m_needsSorting && sorter.getLastBuildNumber() == m_lastSorterBuild) {
        return;
    }
    if (m_animations.size() >= 2) {
        sorter.build();
        sortBy(sorter.getSortedExtensions());
    }
    m_needsSorting = false;
    m_lastSorterBuild = sorter.getLastBuildNumber();
}

void AnimationModule::sortBy(std::vector<QvExtension*> const& order)
{
    // An extension that was added twice stands twice: its first place is taken first.
    std::unordered_multimap<QvExtension*, std::size_t> positions;
    for (std::size_t i = m_animations.size(); i > 0; --i) {
        positions.emplace(m_animations[i - 1].getExtension(), i - 1);
    }
    std::vector<QvSmartInterface<IAnimation>> sorted;
    sorted.reserve(m_animations.size());
    std::vector<bool> isTaken(m_animations.size());
    for (QvExtension* const extension : order) {
        auto const [first, last] = positions.equal_range(extension);
        for (auto entry = first; entry != last; ++entry) {
            sorted.push_back(m_animations[entry->second]);
            isTaken[entry->second] = true;
        }
    }
    std::size_t const missing = m_animations.size() - sorted.size();
    if (missing > 0) {
        Qv::LogDebug("QvExtensionSorter::sortExtensions: %d extension(s) were not added to QvExtensionSorter\n",
            static_cast<int>(missing));
    }
    for (std::size_t i = 0; i < m_animations.size(); ++i) {
        if (!isTaken[i]) {
            sorted.push_back(m_animations[i]);
        }
    }
    m_animations.swap(sorted);
}

} // namespace QvSim

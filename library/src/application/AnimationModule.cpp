#include "application/AnimationModule.h"

#include "QvPlatform/Log.h"
#include "application/CreateInternal.h"
#include "application/QvApplication.h"
#include "extensions/CallPlugin.h"
#include "extensions/QvExtensionSorter.h"

namespace QvSim {

QvFactoryKey const AnimationModule::kInternalFactoryKey{
    QvUuid("6E8A9928-A565-4475-A7CE-B65107F8E8F1"), "Animation", "Module", ""};

QvSmartInterface<AnimationModule> AnimationModule::create()
{
    return createInternal<AnimationModule>();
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
    append(extension);
}

void AnimationModule::append(QvExtension* extension)
{
    m_animations.emplace_back(extension);
    m_places.emplace(m_animations.back().get(), m_animations.size() - 1);
}

void AnimationModule::onExtensionRemoved(QvExtension* extension)
{
    // Removed also on a slave, which may have been the master when the extension was added.
    IAnimation const* const animation = implementationAs<IAnimation>(extension);
    if (!animation) {
        return;
    }
    // The list may hold the last reference.
    Qv::QvSmartPtr<QvExtension> const removed(extension);
    auto const [first, last] = m_places.equal_range(animation);
    for (auto place = first; place != last; ++place) {
        // Only empties the entry, because animate() may be walking over the list. The next sort removes it.
        m_animations[place->second] = {};
    }
    m_places.erase(first, last);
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
    static constexpr PluginFault kFault{Qv::LogWarn, "AnimationModule: fatal error in '%s' %s() [%s]\n",
        "AnimationModule: unhandled exception in '%s' %s()\n"};
    // By index, because hooks may add animations, which are then called in this loop. A removed animation lives on:
    // no extension leaves its owner while the modules run.
    for (std::size_t i = 0; i < m_animations.size(); ++i) {
        if (IAnimation* const animation = m_animations[i].get()) {
            QvExtension const& extension = *m_animations[i].getExtension();
            callPlugin(
                kFault, [&] { (animation->*hook)(); }, extension, hookName);
        }
    }
}

void AnimationModule::_makeSureAnimationsAreSorted()
{
    QvExtensionSorter& sorter = QvExtensionSorter::instance();
    if (!m_needsSorting && sorter.getLastBuildNumber() == m_lastSorterBuild) {
        return;
    }
    Qv::QvArray<Qv::QvSmartPtr<QvExtension>> extensions;
    for (auto const& animation : m_animations) {
        if (animation) {
            extensions.emplace_back(animation.getExtension());
        }
    }
    sorter.sortExtensions(extensions);
    m_animations.clear();
    m_places.clear();
    for (auto const& extension : extensions) {
        append(extension.get());
    }
    m_needsSorting = false;
    m_lastSorterBuild = sorter.getLastBuildNumber();
}

} // namespace QvSim

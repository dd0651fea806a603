// What an implementation may be besides an extension, for the application that it lives in.
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "extensions/IAnimation.h"
#include "extensions/IApplicationExtension.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IApplicationSequence.h"
#include "extensions/IAutoManaged.h"
#include "extensions/IExtension.h"
#include "extensions/ILocalExtension.h"
#include "extensions/QvExtension.h"

namespace QvSim {

// IApplicationExtension

IApplicationExtension::~IApplicationExtension() = default;

void IApplicationExtension::onAddToApplication(QvApplication*) {}

void IApplicationExtension::onRemoveFromApplication(QvApplication*) {}

void IApplicationExtension::onPreUpdate() {}

void IApplicationExtension::onPostUpdate() {}

void IApplicationExtension::_setApplication(QvApplication* application)
{
    if (application == m_application) {
        return;
    }
    auto const callGuarded = [this](char const* hookName, auto const& hook) {
        // Asked for after the hook, which may change it.
        auto const name = [this] {
            auto const* const extension = dynamic_cast<IExtension const*>(this);
            return extension ? extension->getName().c_str() : "";
        };
        try {
            hook();
        } catch (std::exception const& error) {
            Qv::LogWarn("IApplicationExtension: fatal error in '%s' %s [%s]\n", name(), hookName, error.what());
        } catch (...) {
            Qv::LogWarn("IApplicationExtension: unhandled exception in '%s' %s\n", name(), hookName);
        }
    };
    if (m_application) {
        callGuarded("onRemoveFromApplication", [&] { onRemoveFromApplication(m_application); });
    }
    m_application = application;
    if (application) {
        callGuarded("onAddToApplication", [&] { onAddToApplication(application); });
    }
}

// IApplicationListener and IApplicationSequence

IApplicationListener::~IApplicationListener() = default;

void IApplicationListener::onApplicationModeChange(eApplicationMode, eApplicationMode) {}

void IApplicationListener::onSimulationPauseChanged(bool) {}

void IApplicationListener::onError(std::string const&) {}

IApplicationSequence::IApplicationSequence(QvExtension*) {}

IApplicationSequence::~IApplicationSequence() = default;

void IApplicationSequence::onApplicationModeChange(eApplicationMode, eApplicationMode) {}

void IApplicationSequence::doPreApplicationModeChangeAction(eApplicationMode, eApplicationMode) {}

bool IApplicationSequence::canApplicationModeChange(eApplicationMode, eApplicationMode)
{
    return true;
}

bool IApplicationSequence::requestApplicationModeChange(eApplicationMode mode)
{
    return getApplication() && getApplication()->setApplicationMode(mode);
}

// IAnimation

IAnimation::IAnimation(QvExtension*) {}

IAnimation::~IAnimation() = default;

void IAnimation::animateOnPreUpdate() {}

void IAnimation::animateOnPostUpdate() {}

// Markers

IAutoManaged::~IAutoManaged() = default;

ILocalExtension::~ILocalExtension() = default;

IApplicationInternal::~IApplicationInternal() = default;

void IApplicationInternal::setFactoryKey(QvFactoryKey const& key)
{
    auto const* const extension = dynamic_cast<IExtension*>(this);
    if (extension && extension->getProxy()) {
        extension->getProxy()->_setCreationKey(key);
    }
}

void IApplicationInternal::setContentID(QvContentID const& id)
{
    auto const* const extension = dynamic_cast<IExtension*>(this);
    if (extension && extension->getProxy()) {
        extension->getProxy()->_setContentID(id);
    }
}

} // namespace QvSim

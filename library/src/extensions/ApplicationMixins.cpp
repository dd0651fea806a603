// What an implementation may be besides an extension, for the application that it lives in.
#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "extensions/CallPlugin.h"
#include "extensions/IAnimation.h"
#include "extensions/IApplicationExtension.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IApplicationSequence.h"
#include "extensions/IAutoManaged.h"
#include "extensions/IExtension.h"
#include "extensions/ILocalExtension.h"
#include "extensions/QvExtension.h"

namespace QvSim {

namespace {

/// Gives the log the name of the extension, or an empty one when the object is no extension.
struct Named
{
    std::string const& getName() const
    {
        // Allocated once and not freed, so that the returned reference stays valid even while
        // static objects are being destroyed.
        static std::string const& noName = *new std::string;
        // A cross-cast: the two interfaces need not be related, as the complete object decides
        // whether it has both.
        auto const* const extension = dynamic_cast<IExtension const*>(&application);
        return extension ? extension->getName() : noName;
    }

    IApplicationExtension const& application;
};

} // namespace

// IApplicationExtension

IApplicationExtension::~IApplicationExtension() = default;

// The callbacks do nothing by default, so that an implementation overrides just those it needs.
void IApplicationExtension::onAddToApplication(QvApplication*) {}

void IApplicationExtension::onRemoveFromApplication(QvApplication*) {}

void IApplicationExtension::onPreUpdate() {}

void IApplicationExtension::onPostUpdate() {}

// Going from application A to B calls onRemoveFromApplication(A) and then onAddToApplication(B).
// Going from A to null calls the first alone, and from null to B the second alone.
void IApplicationExtension::_setApplication(QvApplication* application)
{
    // Setting the same application again, or null over null, must not repeat the callbacks.
    if (application == m_application) {
        return;
    }
    static constexpr PluginFault kFault{Qv::LogWarn, "IApplicationExtension: fatal error in '%s' %s [%s]\n",
        "IApplicationExtension: unhandled exception in '%s' %s\n"};
    if (m_application) {
        callPlugin(
            kFault, [&] { onRemoveFromApplication(m_application); }, Named{*this}, "onRemoveFromApplication");
    }
    // Changed between the two callbacks: during removal the member still holds the old
    // application, during addition already the new one.
    m_application = application;
    if (application) {
        callPlugin(
            kFault, [&] { onAddToApplication(application); }, Named{*this}, "onAddToApplication");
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

// Agrees to each change by default; a sequence with conditions of its own overrides this.
bool IApplicationSequence::canApplicationModeChange(eApplicationMode, eApplicationMode)
{
    return true;
}

bool IApplicationSequence::requestApplicationModeChange(eApplicationMode mode)
{
    // False without an application as well as when the application turns the mode down.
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
    // The key goes to the proxy of the extension, which must therefore exist before this call. An
    // object that is no extension, or has no proxy yet, ignores the key.
    auto const* const extension = dynamic_cast<IExtension*>(this);
    if (extension && extension->getProxy()) {
        extension->getProxy()->_setCreationKey(key);
    }
}

void IApplicationInternal::setContentID(QvContentID const& id)
{
    // The same condition as in setFactoryKey(): without a proxy there is nowhere to keep the ID.
    auto const* const extension = dynamic_cast<IExtension*>(this);
    if (extension && extension->getProxy()) {
        extension->getProxy()->_setContentID(id);
    }
}

} // namespace QvSim

#include "extensions/QvInputOutputContainer.h"

#include "Qv/AllSteps.h"
#include "Qv/ForEachRemaining.h"
#include "Qv/LivePointer.h"
#include "Qv/QvConnectionBase.h"
#include "QvData/NotificationScope.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvThread.h"
#include "extensions/CallPlugin.h"
#include "extensions/ImplementationAs.h"
#include "extensions/MissingFields.h"
#include "extensions/QvExtensionSorter.h"
#include "objects/QvObject.h"
#include "objects/QvRestrictedCharacters.h"

#include <mutex>
#include <utility>

namespace Qv {

using QvData::FieldBase;
using QvSim::QvExtension;

QvInputOutputContainer::OutputObserverListener::~OutputObserverListener() = default;

QvInputOutputContainer::QvInputOutputContainer(QvExtension* owner)
    : Container("ControllerFields", nullptr)
    , m_name("ExtensionName", this, *this, &QvInputOutputContainer::onNameChanged)
    , m_owner(owner)
    , m_errors("Errors", this)
    , m_informations("Informations", this)
    , m_inputs("Inputs", this, QvData::Types::kInput)
    , m_outputs("Outputs", this, QvData::Types::kOutput)
    , m_parameters("Parameters", this, QvData::Types::kParameter)
    , m_thread(QvThreadGetID())
{
    QvSim::QvObject::setInstanceData(m_name);
    _setAlwaysCallObservers(m_name, true);
}

QvInputOutputContainer::~QvInputOutputContainer()
{
    // Fields that leave the tree from now on must not be remembered.
    _setExtensionIsAccumulatingNotifications(false);
    leaveSorter();
}

QvExtension* QvInputOutputContainer::getOwnerExtension() const
{
    return m_owner;
}

// The name

void QvInputOutputContainer::onNameChanged()
{
    if (!m_owner) {
        return;
    }
    std::string const wanted = m_name.getValue();
    if (wanted.empty()) {
        m_owner->setName(nullptr);
    } else {
        // A name with restricted characters is first rewritten in the field; only a clean one is made unique and used.
        std::string name = QvSim::replaceRestrictedCharacters(wanted, '_');
        if (name == wanted) {
            QvSim::QvObject* const object = m_owner->getOwner();
            bool const isNew = !m_owner->hasName();
            if (object && (isNew || m_owner->getName() != wanted)) {
                if (!isNew) {
                    object->_releaseName(m_owner->getName());
                }
                name = object->_takeName(m_owner, wanted);
            }
            m_owner->QvBase::setName(name.c_str());
        }
        if (name != wanted) {
            m_name.setValue(name);
        }
    }
    {
        std::lock_guard const lock(m_lock);
        m_sharedName = m_name.getValue();
    }
    _notifyPropertyChangedToParents(m_name);
}

std::string QvInputOutputContainer::_getNameOnAnyThread() const
{
    {
        std::lock_guard const lock(m_lock);
        if (!m_sharedName.empty() || !m_owner || !isOnOwnThread()) {
            return m_sharedName;
        }
    }
    // The extension has no name of its own yet.
    return m_owner->getName();
}

void QvInputOutputContainer::_setOwner(QvSim::QvObject const* owner)
{
    std::lock_guard const lock(m_lock);
    m_sharedOwner = owner;
}

std::string QvInputOutputContainer::_getOwnerNameOnAnyThread() const
{
    // The owner cannot end while this lock is held: it removes its children first, and _setOwner() takes the lock.
    std::lock_guard const lock(m_lock);
    if (!m_sharedOwner) {
        return {};
    }
    QvInputOutputContainer const& owner = *m_sharedOwner->getFieldsContainer();
    std::lock_guard const ownerLock(owner.m_lock);
    return owner.m_sharedName;
}

// Changes

void QvInputOutputContainer::_notifyChanged(FieldBase const& source) const
{
    // A text that was written to one of their fields goes into the list.
    if (m_errors.hasField(source)) {
        m_errors.onFieldChanged(source);
    } else if (m_informations.hasField(source)) {
        m_informations.onFieldChanged(source);
    }
    QvData::NotificationScope const scope(this, &source);
    Container::_notifyChanged(source);
    if (scope.goesOn() && _isExtensionAccumulatingNotifications()) {
        addPending(m_pendingActivation, source);
    }
}

void QvInputOutputContainer::_notifyLater(FieldBase const& field) const
{
    if (m_missingFields) {
        m_missingFields->_noteArrival();
    }
    addPending(m_pendingApplication, field);
    reportNewFields();
}

QvSim::MissingFields& QvInputOutputContainer::getMissingFields()
{
    if (!m_missingFields) {
        m_missingFields = std::make_unique<QvSim::MissingFields>(*this);
    }
    return *m_missingFields;
}

void QvInputOutputContainer::_findMissingFields()
{
    if (m_missingFields) {
        m_missingFields->search();
    }
}

void QvInputOutputContainer::addPending(PendingFields& pending, FieldBase const& field)
{
    auto& reference = pending[&field];
    if (!reference) {
        reference = const_cast<FieldBase*>(&field);
    }
}

/// Hands the containers that have new fields to the simulation thread.
void QvInputOutputContainer::reportNewFields() const
{
    if (!m_applicationContext.isInApplication()) {
        return;
    }
    // The functions may run at once and bring in new fields.
    PendingFields pending;
    pending.swap(m_pendingApplication);
    for (auto const& [address, reference] : pending) {
        m_applicationContext.executeLater([owner = LivePointer(m_owner), field = reference] {
            // Another thread may drop the last handle of an extension that has left the application.
            QvSmartPtr<QvExtension> const held = owner.lock();
            if (!held || !field) {
                return;
            }
            QvExtension const* const extension = field->getOwnerExtension();
            if (extension && !extension->getFieldsContainer()->callsObservers()) {
                // The connections get the value now; the observers are called when the extension is activated.
                addPending(extension->getFieldsContainer()->m_pendingApplication, *field);
            }
            field->refreshObservers();
        });
    }
}

bool QvInputOutputContainer::callsObservers() const
{
    return m_isEditing || getManageCount() > 0;
}

// Errors and information texts

bool QvInputOutputContainer::isOnOwnThread() const
{
    std::lock_guard const lock(m_lock);
    bool const isInApplication = m_applicationContext.isInApplication();
    return QvThreadGetID() == (isInApplication ? m_applicationContext.getSimulationThreadID() : m_thread);
}

void QvInputOutputContainer::_showTexts()
{
    if (!isOnOwnThread()) {
        showTextsLater();
        return;
    }
    QvData::NotificationScope const scope(this);
    AllSteps steps;
    steps.run([&] { m_errors.show(); });
    if (scope.goesOn()) {
        steps.run([&] { m_informations.show(); });
    }
    steps.finish();
}

/// Has the extension's thread show the texts. Outside an application nothing happens: they are shown with that thread's
/// next change of a list, or when the extension joins an application.
void QvInputOutputContainer::showTextsLater()
{
    QvSim::ApplicationContext const context = _getApplicationContextOnAnyThread();
    if (!context.isInApplication() || m_isShowDue.exchange(true)) {
        return;
    }
    context.executeLater([extension = LivePointer(m_owner)] {
        QvSmartPtr<QvExtension> const held = extension.lock();
        QvInputOutputContainer* const fields = held ? held->getFieldsContainer() : nullptr;
        // An application that has just ended calls this on any thread.
        if (fields && fields->isOnOwnThread()) {
            fields->m_isShowDue = false;
            fields->_showTexts();
        }
    });
}

// Activity

bool QvInputOutputContainer::_isActiveOnAnyThread() const
{
    std::lock_guard const lock(m_lock);
    return !m_applicationContext.isInApplication() || getManageCount() > 0;
}

std::int32_t QvInputOutputContainer::_incrementManageCount()
{
    if (m_manageCount++ == 0) {
        _setOwnerIsActive(true);
        m_isActive = m_isActive || m_tellingDepth == 0;
    }
    return getManageCount();
}

std::int32_t QvInputOutputContainer::_decrementManageCount()
{
    if (--m_manageCount == 0) {
        _setOwnerIsActive(false);
        m_isActive = m_isActive && m_tellingDepth > 0;
    }
    return getManageCount();
}

void QvInputOutputContainer::setActive(bool active)
{
    if (active != m_isActive) {
        active ? _activate() : _deactivate();
    }
}

void QvInputOutputContainer::_activate()
{
    m_isActive = true;
    if (!m_owner) {
        return;
    }
    static constexpr QvSim::PluginFault kFault{LogDebug, "QvInputOutputContainer: fatal error in '%s' onActive. [%s]\n",
        "QvInputOutputContainer: unhandled exception in '%s' onActive.\n"};
    auto const activate = [this] {
        QvSim::implementationOf(m_owner)->onActive();
        QvData::WholeWork work;
        // Loop over a copy, and clear the set afterwards: fields that an observer changes here enter the set again,
        // although their observers were called at once.
        PendingFields const pending = m_pendingActivation;
        for (auto const& [address, field] : pending) {
            if (field) {
                field->refreshObservers();
            }
        }
        m_pendingActivation.clear();
        reportNewFields();
        transferConnections();
        work.finish();
    };
    QvSim::callPlugin(kFault, activate, *m_owner);
}

void QvInputOutputContainer::_deactivate()
{
    m_isActive = false;
    if (!m_owner) {
        return;
    }
    static constexpr QvSim::PluginFault kFault{LogDebug,
        "QvInputOutputContainer: fatal error in '%s' onInactive. [%s]\n",
        "QvInputOutputContainer: unhandled exception in '%s' onInactive.\n"};
    QvSim::callPlugin(
        kFault, [this] { QvSim::implementationOf(m_owner)->onInactive(); }, *m_owner);
}

/// Transfers the values that changed while the extension was inactive, over all its connections.
void QvInputOutputContainer::transferConnections() const
{
    transferValues(QvSim::QvExtensionSorter::instance().getConnections(m_owner));
}

// Application

QvSim::ApplicationContext QvInputOutputContainer::_getApplicationContextOnAnyThread() const
{
    std::lock_guard const lock(m_lock);
    return m_applicationContext;
}

QvSim::ApplicationContext QvInputOutputContainer::_getLastApplicationOnAnyThread() const
{
    std::lock_guard const lock(m_lock);
    return m_lastApplication;
}

void QvInputOutputContainer::setApplicationModeIsEditing(bool editing)
{
    _setApplicationModeIsEditing(editing);
    m_isEditing = editing;
    reportNewFields();
}

void QvInputOutputContainer::_setApplicationContext(QvSim::ApplicationContext const& context)
{
    leaveSorter();
    {
        std::lock_guard const lock(m_lock);
        m_applicationContext = context;
        if (context.getData()) {
            m_lastApplication = context;
        }
        m_thread = QvThreadGetID();
    }
    if (m_applicationContext.isInApplication()) {
        QvSim::QvExtensionSorter::instance().addExtension(m_owner);
        m_inSorter = true;
    }
    setApplicationModeIsEditing(context.getApplicationMode() == QvSim::eApplicationMode::kEditing);
    // A call that is to show the texts may be left in the queue of the former application.
    m_isShowDue = false;
    if (m_errors.isOutdated() || m_informations.isOutdated()) {
        showTextsLater();
    }
}

void QvInputOutputContainer::leaveSorter()
{
    if (std::exchange(m_inSorter, false) && QvSim::QvExtensionSorter::hasInstance()) {
        QvSim::QvExtensionSorter::instance().removeExtension(m_owner);
    }
}

// Observed outputs

void QvInputOutputContainer::incrementOutputObserversCount()
{
    ++mOutputIsObserved;
    tellOutputObserversCount();
}

void QvInputOutputContainer::decrementOutputObserversCount()
{
    if (--mOutputIsObserved < 0) {
        LogWarn("Output observers are negative for %s", m_owner ? m_owner->getName().c_str() : "");
    } else {
        tellOutputObserversCount();
    }
}

void QvInputOutputContainer::tellOutputObserversCount() const
{
    forEachRemaining(m_outputObserverListeners, [this](OutputObserverListener* listener) {
        listener->onOutputObserversCountChanged(m_owner, mOutputIsObserved);
    });
}

void QvInputOutputContainer::registerOutputObserverListener(OutputObserverListener* listener)
{
    m_outputObserverListeners.insert(listener);
}

void QvInputOutputContainer::unRegisterOutputObserverListener(OutputObserverListener* listener)
{
    m_outputObserverListeners.erase(listener);
}

} // namespace Qv

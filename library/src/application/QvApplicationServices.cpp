// The part of the application that hosts and setups configure it with.
#include "Qv/QvEnum.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationModule.h"
#include "application/ApplicationObject.h"
#include "application/QvApplication.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "events/QvErrorHandler.h"
#include "monitoring/ProfilerModule.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvObject.h"
#include "state/QvSimulationFileManagerImpl.h"
#include "state/QvSimulationState.h"

#include <mutex>

namespace QvSim {

namespace {

/// The top-level extensions that match and, when recursive, what matches below each of them.
template <class Matches>
Qv::QvArray<QvExtension*> findExtensions(ApplicationObject const& root, bool recursive, Matches const& matches)
{
    // The result holds bare pointers and no references, so it is good only as long as the
    // extensions stay in the application.
    Qv::QvArray<QvExtension*> found;
    auto const addIfMatching = [&](QvExtension* extension) {
        if (matches(*extension)) {
            found.push_back(extension);
        }
    };
    for (auto const& handle : root.getExtensions()) {
        if (recursive) {
            visitExtensions(handle.getExtension(), addIfMatching);
        } else {
            addIfMatching(handle.getExtension());
        }
    }
    return found;
}

/// Takes out all that the list has when the removal has its turn.
template <class T>
void removeAll(
    ApplicationObject const& root, Qv::QvArray<QvSmartInterface<T>> const& (ApplicationObject::*getList)() const)
{
    QvObject* const object = root.getObjectProxy();
    // A busy object must not lose extensions now, so the removal is queued. The queued call starts
    // from the top: it tests again whether the object is busy and reads the list as it is then,
    // which is why a pointer to the getter is passed along and not the list.
    if (object->_isBusy()) {
        // Weak, because the root object may be gone before the queue runs.
        root.getApplicationContext().executeLater([self = QvWeakInterface<ApplicationObject>(object), getList] {
            if (self) {
                removeAll(*self.get(), getList);
            }
        });
        return;
    }
    // A copy, because each removal changes the original list. Its handles also keep the extensions
    // alive until the loop has ended. What a hook adds meanwhile is not in it and stays, which is
    // why the destructor repeats the removal.
    auto const present = (root.*getList)();
    // Goes from the last entry to the first. Counting i from size to 1 and using i - 1 keeps the
    // unsigned index from wrapping: three entries give 2, 1, 0, and an empty list gives no round.
    for (std::size_t i = present.size(); i > 0; --i) {
        object->_removeExtension(present[i - 1].getExtension());
    }
}

} // namespace

ApplicationObject* QvApplication::getApplicationObject() const
{
    return m_rootObject.get();
}

void QvApplication::insertModule(QvSmartInterface<ISimulatorModule> const& module)
{
    if (module) {
        m_rootObject->getObjectProxy()->add(module.getExtension());
    }
}

void QvApplication::removeModule(QvSmartInterface<ISimulatorModule> const& module)
{
    // The application's own modules stay.
    if (module && !implementationAs<IApplicationInternal>(module.getExtension())) {
        m_rootObject->getObjectProxy()->remove(module.getExtension());
    }
}

// While the root object is busy this only queues the removal, so getModuleCount() can be unchanged
// on return.
void QvApplication::removeAllModules()
{
    removeAll(*m_rootObject, &ApplicationObject::getModules);
}

bool QvApplication::add(QvExtension* extension)
{
    // Modules are refused here, because they have their own way in through insertModule().
    return !implementationAs<ISimulatorModule>(extension) && m_rootObject->getObjectProxy()->add(extension);
}

bool QvApplication::add(QvSmartInterface<IExtension> const& extension)
{
    return add(extension.getExtension());
}

// Returns false, and does nothing, for null, for a module and for an extension that belongs to
// another object.
bool QvApplication::remove(QvExtension* extension)
{
    QvObject* const root = m_rootObject->getObjectProxy();
    if (!extension || implementationAs<ISimulatorModule>(extension)) {
        return false;
    }
    // An extension that the root object does not own is still accepted if _hasToWait() holds for
    // it. A result of true therefore says that the request was passed on, not that the removal is
    // done.
    if (extension->getOwner() != root && !root->_hasToWait(extension)) {
        return false;
    }
    root->remove(extension);
    return true;
}

bool QvApplication::remove(QvSmartInterface<IExtension> const& extension)
{
    return remove(extension.getExtension());
}

void QvApplication::removeAllExtensions()
{
    removeAll(*m_rootObject, &ApplicationObject::getExtensions);
}

std::size_t QvApplication::getModuleCount() const
{
    return m_rootObject->getModules().size();
}

QvSmartInterface<ISimulatorModule> QvApplication::getModule(std::size_t index) const
{
    // An index past the end gives an empty handle and not an error, so callers have to test the
    // result.
    return index < getModuleCount() ? m_rootObject->getModules()[index] : QvSmartInterface<ISimulatorModule>();
}

std::size_t QvApplication::getExtensionCount() const
{
    return m_rootObject->getExtensions().size();
}

QvExtension* QvApplication::getExtension(std::size_t index) const
{
    // Null for an index past the end. The pointer holds no reference, unlike the handle that
    // getModule() returns.
    return index < getExtensionCount() ? m_rootObject->getExtensions()[index].getExtension() : nullptr;
}

Qv::QvArray<QvSmartInterface<IExtension>> const& QvApplication::getInternals() const
{
    return m_rootObject->getInternals();
}

// Several extensions may share a name, so each match is returned. The lambda may capture the name
// by reference because the search is over before this method returns.
Qv::QvArray<QvExtension*> QvApplication::findExtensionsByName(std::string const& name, bool recursive) const
{
    return findExtensions(
        *m_rootObject, recursive, [&](QvExtension const& extension) { return extension.getName() == name; });
}

Qv::QvArray<QvExtension*> QvApplication::findExtensionsByKey(QvFactoryKey const& key, bool recursive) const
{
    // Only the uuid is compared. A key with a null uuid therefore finds the extensions whose own
    // creation key has a null uuid.
    return findExtensions(*m_rootObject, recursive,
        [&](QvExtension const& extension) { return extension.getCreationKey().uuid == key.uuid; });
}

void QvApplication::registerListener(IApplicationListener* listener)
{
    m_rootObject->getApplicationModule()->registerListener(listener);
}

void QvApplication::unregisterListener(IApplicationListener* listener)
{
    m_rootObject->getApplicationModule()->unregisterListener(listener);
}

void QvApplication::setCommunicationModel(eCommunicationModel model)
{
    // The role has to be set between create() and the first insertModule(). Later calls are logged
    // and leave the model as it is.
    if (getModuleCount() > 0) {
        auto const& models = Qv::QvEnum::getEnumeration(&typeid(eCommunicationModel));
        Qv::LogError("QvApplication:setCommunicationModel cannot set '%s' because some modules are already present in "
                     "the QvApplication. This must be done when creating the application.\n",
            models.getStringFromValue(static_cast<int>(model)).c_str());
        return;
    }
    m_rootObject->m_communicationModel = model;
    // Starts the replication for the new role now. If it started with the first frame, changes that a slave's operator
    // makes before would be lost.
    m_rootObject->updateContentSerialization();
}

eApplicationMode QvApplication::getApplicationMode() const
{
    return m_rootObject->m_applicationMode.getValue();
}

// Only a request: the result is what the application module answers. _setApplicationMode() below
// goes to the root object directly and asks nobody.
bool QvApplication::setApplicationMode(eApplicationMode mode)
{
    return m_rootObject->getApplicationModule()->requestApplicationModeChange(mode);
}

void QvApplication::_setApplicationMode(eApplicationMode mode)
{
    m_rootObject->setApplicationModeImmediately(mode);
}

// Reads the context, whereas getSimulationFrameRate() reads a field of the root object. The
// setters write both copies to keep them equal.
eSynchronizationMode QvApplication::getSyncMode() const
{
    return m_context.getSyncMode();
}

double QvApplication::getSimulationFrameRate() const
{
    return m_rootObject->m_simulationFrameRate.getValue();
}

double QvApplication::getSimulationTimeStep() const
{
    // In seconds, for example 0.02 for 50 Hz. The division relies on setSimulationFrameRate()
    // keeping the rate above zero.
    return 1.0 / getSimulationFrameRate();
}

std::uint32_t QvApplication::getFrame() const
{
    return m_context.getFrame();
}

void QvApplication::setFrame(std::uint32_t frame)
{
    m_rootObject->setSimulationFrame(frame);
}

double QvApplication::getSimulationTime() const
{
    return m_context.getSimulationTime();
}

void QvApplication::setSimulationTime(double seconds)
{
    m_rootObject->setSimulationTime(seconds);
}

bool QvApplication::isPaused() const
{
    return m_context.isPaused();
}

bool QvApplication::isSimulationRunning() const
{
    return m_context.isSimulationRunning();
}

void QvApplication::setDataStorePath(std::string const& path)
{
    m_rootObject->setDataStorePath(path);
}

std::string QvApplication::getDataStorePath() const
{
    return m_rootObject->m_dataStorePath.getValue();
}

// The name is kept twice, in the context under a mutex and in a field of the root object. The
// inner block gives the lock back before the field is written, so nothing that follows from the
// field's change runs with the lock held.
void QvApplication::_setNodeName(std::string const& name)
{
    {
        ApplicationContextData& data = *m_context.getData();
        std::lock_guard const lock(data.m_nodeNameMutex);
        data.m_nodeName = name;
    }
    m_rootObject->m_node = name;
}

bool QvApplication::isMaster() const
{
    return m_rootObject->isMaster();
}

bool QvApplication::isSlave() const
{
    return m_rootObject->isSlave();
}

QvContentDispatcher* QvApplication::getContentDispatcher() const
{
    return m_rootObject->getContentDispatcher();
}

// May be null; clean() and fillSimulationState() test for it.
QvSimulationFileManager* QvApplication::getSimulationFileManager() const
{
    return m_context.getData()->m_simulationFileManager;
}

void QvApplication::clean()
{
    if (QvSimulationFileManager* const files = getSimulationFileManager()) {
        files->clean();
    }
}

void QvApplication::enableConsoleLog(bool enable)
{
    // A static setting: it holds for the whole process and outlasts this application.
    QvErrorHandler::sLogToConsole = enable;
}

bool QvApplication::isConsoleLogEnabled() const
{
    return QvErrorHandler::sLogToConsole;
}

void QvApplication::setLogFilePrefix(std::string const& prefix)
{
    QvErrorHandler::setLogFile(prefix);
}

std::string QvApplication::getLogFilename() const
{
    return QvErrorHandler::getLogFile();
}

void QvApplication::fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const
{
    m_rootObject->getModuleSequence().fillSimulationState(state);
    // dynamic_cast turns a null pointer into null, so one test covers both a missing file manager
    // and one that is not an extension.
    if (auto const* const files = dynamic_cast<IExtension const*>(getSimulationFileManager())) {
        files->getProxy()->fillSimulationState(state);
    }
    getContentDispatcher()->fillSimulationState(state);
    // Time and frame number are written after the modules and the content have filled the state,
    // so the application's own values are the ones that remain.
    state->setSimulationTime(getSimulationTime());
    state->setFrameNumber(getFrame());
}

// Empties the application without ending it: root object, context and event listeners stay, so
// that another setup can be loaded into it.
void QvApplication::_reset()
{
    removeAllModules();
    removeAllExtensions();
    if (auto const files = QvSimulationFileManagerImpl::getFrom(m_context)) {
        files->_forgetContent();
    }
    m_profilerModule->reset();
    // The broadcaster is emptied and not replaced, because the context keeps the same one from
    // start() to the destructor.
    m_context.getData()->m_extensionBroadcaster->clear();
    // The control presets were removed with the other extensions, but belong to the simulator and not to one of its
    // setups.
    m_rootObject->loadControlPresets();
}

} // namespace QvSim

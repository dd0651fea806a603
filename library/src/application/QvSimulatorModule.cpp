/*
 * Passes the calls of the application on to the plug-in behind a simulator module and keeps the
 * list of extensions that the module manages. Calls into the plug-in go through callPlugin() with
 * the texts to log if it fails, and are left out when there is no implementation. For managed
 * extensions, the list holds the order and m_managedPlaces the number of entries for each
 * extension; a changed list or a newer build of the sorter makes the next _sortManagedExtensions()
 * sort again. _fillState() and the restore methods carry the plug-in's own data, and _clone()
 * makes copies of the module.
 */
#include "application/QvSimulatorModule.h"

#include "Qv/FindFromEnds.h"
#include "Qv/FlagGuard.h"
#include "Qv/PortableStream.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "application/QvApplication.h"
#include "distribution/QvSerializationUtils.h"
#include "extensions/CallPlugin.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/ImplementationAs.h"
#include "extensions/QvExtensionFactory.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"
#include "monitoring/QvProfiler.h"
#include "monitoring/QvScopedProfilingSection.h"
#include "objects/IObject.h"
#include "objects/QvContentRegistry.h"
#include "objects/QvObject.h"
#include "state/QvExtensionState.h"
#include "state/QvSimulationState.h"

#include <ostream>
#include <sstream>

namespace QvSim {

namespace {

QvProfilingSectionInfo const* const kSortExtensionsSection =
    QvProfiler::registerSection("SortExtensions", "Application", "Sort extensions managed by a simulator module.");

/// Stands in for a module whose plug-in is missing.
class UnknownSimulatorModule final : public ISimulatorModule
{
public:
    explicit UnknownSimulatorModule(QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, kUnknownVersion)
    {
    }
};

} // namespace

// Starts with the sorter's present build number, so an empty new module has no reason to sort. The
// first managed extension sets m_managedListChanged and thereby asks for it.
QvSimulatorModule::QvSimulatorModule(
    std::int32_t preUpdatePriority, std::int32_t updatePriority, std::int32_t postUpdatePriority)
    : m_preUpdatePriority(preUpdatePriority)
    , m_updatePriority(updatePriority)
    , m_postUpdatePriority(postUpdatePriority)
    , m_sorterBuildNumber(QvExtensionSorter::instance().getLastBuildNumber())
{
}

QvSimulatorModule::~QvSimulatorModule()
{
    _unregisterForDestruction();
    // Done here because this object is still a QvSimulatorModule at this point; in a base class
    // destructor, virtual calls would no longer reach the overrides of this class.
    _setIExtension(nullptr);
}

char const* QvSimulatorModule::getClassName() const
{
    return "QvSimulatorModule";
}

void QvSimulatorModule::_createUnknownImplementation()
{
    if (!getIExtension()) {
        // The result of new is not kept, because the implementation is handed its proxy in the
        // constructor. Thanks to the test above, a second call adds nothing.
        new UnknownSimulatorModule(this);
    }
}

// The callers in this file test hasImplementation() first and then use the result without a null
// test, so new callers have to do the same.
ISimulatorModule* QvSimulatorModule::getISimulatorModule()
{
    return implementationAs<ISimulatorModule>(this);
}

eApplicationMode QvSimulatorModule::getApplicationMode() const
{
    // Outside of an application, that is before _onAddToApplication() and after
    // _onRemoveFromApplication(), a module counts as being edited.
    return m_application ? m_application->getApplicationMode() : eApplicationMode::kEditing;
}

// Only stores the numbers. A module sequence that has already ordered its modules is not told from
// here.
void QvSimulatorModule::_setPriorities(std::int32_t preUpdate, std::int32_t update, std::int32_t postUpdate)
{
    m_preUpdatePriority = preUpdate;
    m_updatePriority = update;
    m_postUpdatePriority = postUpdate;
}

void QvSimulatorModule::preUpdate(eApplicationMode mode)
{
    if (hasImplementation()) {
        // The arguments behind the lambda fill the placeholders of both texts in order: the
        // module, then the mode as a number. The first text has one more placeholder, in brackets,
        // for the message of the error. The methods below follow the same pattern, so texts and
        // arguments have to be changed together.
        callPlugin(
            PluginFault{Qv::LogWarn, "QvSimulatorModule: fatal error in '%s' onPreUpdate mode=%d [%s]\n",
                "QvSimulatorModule: unhandled exception in '%s' onPreUpdate mode=%d\n"},
            [&] { getISimulatorModule()->onPreUpdate(mode); }, *this, static_cast<int>(mode));
    }
}

void QvSimulatorModule::update(eApplicationMode mode)
{
    if (hasImplementation()) {
        callPlugin(
            PluginFault{Qv::LogWarn, "QvSimulatorModule: fatal error in '%s' onUpdate mode=%d [%s]\n",
                "QvSimulatorModule: unhandled exception in '%s' onUpdate mode=%d\n"},
            [&] { getISimulatorModule()->onUpdate(mode); }, *this, static_cast<int>(mode));
    }
}

void QvSimulatorModule::postUpdate(eApplicationMode mode)
{
    if (hasImplementation()) {
        callPlugin(
            PluginFault{Qv::LogWarn, "QvSimulatorModule: fatal error in '%s' onPostUpdate mode=%d [%s]\n",
                "QvSimulatorModule: unhandled exception in '%s' onPostUpdate mode=%d\n"},
            [&] { getISimulatorModule()->onPostUpdate(mode); }, *this, static_cast<int>(mode));
    }
}

void QvSimulatorModule::addExtension(QvExtension* extension)
{
    // A null extension is still passed on to the plug-in; the test further down only protects the
    // name for the log.
    if (hasImplementation()) {
        callPlugin(
            PluginFault{Qv::LogWarn, "QvSimulatorModule: fatal error in '%s' onExtensionAdded() '%s' [%s]\n",
                "QvSimulatorModule: unhandled exception in '%s' onExtensionAdded() '%s' \n"},
            [&] { getISimulatorModule()->onExtensionAdded(extension); }, *this,
            extension ? extension->getName().c_str() : "");
    }
}

void QvSimulatorModule::addExtension(Qv::QvSmartPtr<QvExtension> extension)
{
    // The parameter holds a reference until the call returns, so the extension outlives the
    // plug-in's hook.
    addExtension(extension.get());
}

void QvSimulatorModule::removeExtension(QvExtension* extension)
{
    if (hasImplementation()) {
        callPlugin(
            PluginFault{Qv::LogWarn, "QvSimulatorModule: fatal error in '%s' onExtensionRemoved() '%s' [%s]\n",
                "QvSimulatorModule: unhandled exception in '%s' onExtensionRemoved '%s'\n"},
            [&] { getISimulatorModule()->onExtensionRemoved(extension); }, *this,
            extension ? extension->getName().c_str() : "");
    }
}

void QvSimulatorModule::removeExtension(Qv::QvSmartPtr<QvExtension> extension)
{
    removeExtension(extension.get());
}

void QvSimulatorModule::fillSimulationState(Qv::QvSmartPtr<QvSimulationState> state) const
{
    if (hasImplementation()) {
        // getISimulatorModule() is not const, so this const method looks up the implementation
        // itself.
        callPlugin(
            PluginFault{Qv::LogWarn, "QvSimulatorModule: fatal error in '%s' onFillSimulationState [%s]\n",
                "QvSimulatorModule: unhandled exception in '%s' onFillSimulationState\n"},
            [&] { implementationAs<ISimulatorModule>(this)->onFillSimulationState(state); }, *this);
    }
}

void QvSimulatorModule::_onAddToApplication(QvApplication* application)
{
    // Set before the hook runs, so that the plug-in can already ask for the application mode in
    // onAddToApplication(). It is also set when there is no implementation.
    m_application = application;
    if (hasImplementation()) {
        callPlugin(
            PluginFault{Qv::LogWarn, "QvSimulatorModule: fatal error in '%s' onAddToApplication [%s]\n",
                "QvSimulatorModule: unhandled exception in '%s' onAddToApplication\n"},
            [&] { getISimulatorModule()->onAddToApplication(application); }, *this);
    }
}

void QvSimulatorModule::_onRemoveFromApplication(QvApplication* application)
{
    if (hasImplementation()) {
        callPlugin(
            PluginFault{Qv::LogWarn, "QvSimulatorModule: fatal error in '%s' onRemoveFromApplication [%s]\n",
                "QvSimulatorModule: unhandled exception in '%s' onRemoveFromApplication\n"},
            [&] { getISimulatorModule()->onRemoveFromApplication(application); }, *this);
    }
    // Cleared only after the hook, which may still need the application while it cleans up.
    m_application = nullptr;
}

bool QvSimulatorModule::hasManagedExtension(QvExtension const* extension) const
{
    return m_managedPlaces.contains(extension);
}

// An extension may be added more than once. Two additions give two list entries and a count of 2;
// after one removal the count is 1 and hasManagedExtension() is still true. The list is only
// marked as changed here and gets its order in _sortManagedExtensions().
bool QvSimulatorModule::_addManagedExtension(QvExtension* extension)
{
    m_managedExtensions.emplace_back(extension);
    ++m_managedPlaces[extension];
    m_managedListChanged = true;
    _manageExtension(extension);
    return true;
}

bool QvSimulatorModule::_removeManagedExtension(QvExtension* extension)
{
    auto const places = m_managedPlaces.find(extension);
    if (places != m_managedPlaces.end()) {
        // The extension was found in m_managedPlaces, so the list has at least one entry for it
        // and the result can be used without a test for the end. This holds only while both
        // containers are changed together.
        auto* const entry = Qv::findFromEnds(m_managedExtensions.begin(), m_managedExtensions.end(), extension);
        // The list may hold the last reference.
        Qv::QvSmartPtr<QvExtension> const removed = *entry;
        m_managedExtensions.erase(entry);
        if (--places->second == 0) {
            m_managedPlaces.erase(places);
        }
        m_managedListChanged = true;
        // Still uses the extension after the list has let it go, so this has to stay within the
        // scope of the reference taken above.
        _unmanageExtension(extension);
    }
    return m_managedListChanged;
}

void QvSimulatorModule::_manageExtension(QvExtension* extension)
{
    if (extension) {
        // The count is kept with the extension and not with the module, so it adds up over the
        // modules that manage the same extension.
        extension->getFieldsContainer()->_incrementManageCount();
    }
}

void QvSimulatorModule::_unmanageExtension(QvExtension* extension)
{
    // The decrement is part of the condition: it happens for each extension that is not null, and
    // only the message depends on its result. A negative count means more removals than additions.
    if (extension && extension->getFieldsContainer()->_decrementManageCount() < 0) {
        Qv::LogDebug("QvSimulatorModule: [%s] managed count is less than 0\n", extension->getName().c_str());
    }
}

void QvSimulatorModule::_sortManagedExtensions()
{
    QvScopedProfilingSection const section(getApplicationContext().getProfiler(), kSortExtensionsSection);
    QvExtensionSorter& sorter = QvExtensionSorter::instance();
    // Has to come before the comparison, because build() may give the sorter a new build number.
    // The number then differs from the stored one, and a list that has not changed is sorted again
    // by the new rules.
    sorter.build();
    if (m_managedListChanged || m_sorterBuildNumber != sorter.getLastBuildNumber()) {
        sorter.sortExtensions(m_managedExtensions);
        // Cleared after the sort, so that the list stays marked if sorting throws.
        m_managedListChanged = false;
        m_sorterBuildNumber = sorter.getLastBuildNumber();
    }
}

void QvSimulatorModule::_fillState(QvExtensionState& state)
{
    StringStreamBuffer& buffer = state.getFieldBuffer();
    // A state may be filled more than once, so writing starts at the front of its buffer.
    buffer.rewind();
    std::ostream stream(&buffer);
    // Two 32-bit numbers, the version of the implementation and that of the serialization, written
    // as 8 bytes in the byte order of the machine.
    std::uint32_t const header[] = {
        getImplementationVersion(), static_cast<std::uint32_t>(QvSerializationUtils::getVersion())};
    stream.write(reinterpret_cast<char const*>(header), sizeof header);
    // The stream has no buffer of its own, so the position already includes the header without a
    // flush.
    state.setFieldBufferSize(buffer.psize());

    if (hasImplementation()) {
        callPlugin(
            PluginFault{Qv::LogWarn, "QvSimulatorModule: fatal error in '%s' onStateSave() [%s]\n",
                "QvSimulatorModule: unhandled exception in '%s' onStateSave()\n"},
            [&] {
                Qv::PortableStream<std::ostringstream> text(std::ios::out | std::ios::binary);
                getIExtension()->onStateSave(text);
                // Stored only after onStateSave() has returned. If the plug-in throws halfway, its
                // partial output is dropped with the local stream.
                state.setAdditionalData(text.str());
            },
            *this);
    }
}

void QvSimulatorModule::restoreImplementationState(QvExtensionState const& state)
{
    // Marks the module as restoring while the plug-in's data is read; the guard takes the mark
    // back also after an exception.
    Qv::FlagGuard const restoring(m_restoringState);
    _restoreAdditionalData(state);
}

void QvSimulatorModule::_restoreState(QvExtensionState const& state)
{
    restoreImplementationState(state);
}

void QvSimulatorModule::_restorePositionsAndOutputs(QvExtensionState const& state)
{
    // The same work as in _restoreState(): for a module there is no smaller part to restore.
    restoreImplementationState(state);
}

// Returns null if the module must not be copied, if the filter rejects it or if the owner does not
// accept the clone. An empty filter accepts every module. The last parameter has no name because
// it makes no difference here.
Qv::QvSmartPtr<QvExtension> QvSimulatorModule::_clone(QvContentID const& id, QvObject* owner, bool registerClone,
    CloneMap& clones, CloneFilter const& filter, bool copyData, bool) const
{
    // The application's own modules exist once.
    if (implementationAs<IApplicationInternal>(this) || (filter && !filter(this))) {
        return {};
    }
    Qv::QvSmartPtr<QvExtension> clone;
    if (!getCreationKey().uuid.isNull()) {
        clone = QvExtensionFactory::tryCreate(getCreationKey());
    }
    // Reached without a clone if the module has no creation key or the factory cannot make one. A
    // plain proxy with the same priorities then takes its place.
    if (!clone) {
        clone = new QvSimulatorModule(m_preUpdatePriority, m_updatePriority, m_postUpdatePriority);
    }

    // The clone leaves the registry before its ID changes, so that it is not listed under the ID
    // it was made with. It returns only with its new ID and the copied data, and only if the
    // caller wants it registered.
    QvContentRegistry::unregisterExtension(clone.get());
    clone->_setContentID(id);
    _copyTo(clone.get(), copyData);
    if (registerClone) {
        QvContentRegistry::registerExtension(clone.get());
    }

    // A refused clone is released on return and does not get into clones, so that map names only
    // copies that were accepted.
    if (owner && !owner->add(clone.get())) {
        return {};
    }
    clones[this] = clone;
    if (copyData) {
        // Comes last, when the clone has its ID, its copied data and its owner, so that the
        // implementation meets a finished proxy.
        clone->_synchronizeImplementation(getIExtension());
    }
    return clone;
}

} // namespace QvSim

#pragma once

#include "Qv/DepthGuard.h"
#include "QvData/Container.h"
#include "QvData/Reference.h"
#include "QvData/ReportingField.h"
#include "QvPlatform/Mutex.h"
#include "application/ApplicationContext.h"
#include "extensions/ExtensionTexts.h"

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>

namespace QvSim {

class MissingFields;
class QvExtension;
class QvObject;

} // namespace QvSim

namespace Qv {

/// The root of an extension's field tree: name, errors, information texts, inputs, outputs and parameters. It decides
/// whether observers are called, keeps the notifications that wait for the simulation thread, and tells the
/// implementation when the extension becomes active or inactive.
///
/// The extension owns it. It belongs to the extension's thread: in an application that is the simulation thread,
/// outside the one that made the extension or took it out of its application. Functions that other threads may call say
/// so.
class QvInputOutputContainer : public QvData::Container
{
public:
    /// Is told how many output fields of the extension are observed. It unregisters itself before it is destroyed.
    class OutputObserverListener
    {
    public:
        virtual ~OutputObserverListener();
        virtual void onOutputObserversCountChanged(QvSim::QvExtension* extension, std::int32_t count) = 0;
    };

    explicit QvInputOutputContainer(QvSim::QvExtension* owner);
    ~QvInputOutputContainer() override;

    QvSim::QvExtension* getOwnerExtension() const override;
    void _notifyChanged(QvData::FieldBase const& source) const override;
    void _notifyLater(QvData::FieldBase const& field) const override;

    void setApplicationModeIsEditing(bool editing);

    QvSim::ApplicationContext const& getApplicationContext() const { return m_applicationContext; }

    /// The application that the extension is in, or was in last.
    QvSim::ApplicationContext _getLastApplicationOnAnyThread() const;

    /// Moves the extension into an application or out of it.
    void _setApplicationContext(QvSim::ApplicationContext const& context);

    /// How many simulator modules manage the extension.
    std::int32_t getManageCount() const { return m_manageCount.load(std::memory_order_relaxed); }

    // Both return the new count. A negative one is an error of the caller, who has to report it.
    std::int32_t _incrementManageCount();
    std::int32_t _decrementManageCount();

    /// Tells the implementation, then catches up on what changed while the extension was ignored.
    void _activate();
    void _deactivate();

    /// Runs `call`, which offers the extension to modules or takes it away from them; `leaving` is the number of
    /// modules that stop managing it there. When no other module manages it, onInactive() runs before `call`. When a
    /// module manages it afterwards, onActive() runs after the outermost `call`: several dispatchers may offer an
    /// extension, also from inside one another's calls.
    template <class Call>
    void _tellModules(std::int32_t leaving, Call const& call)
    {
        if (leaving == getManageCount()) {
            setActive(false);
        }
        {
            DepthGuard const telling(m_tellingDepth);
            call();
        }
        if (m_tellingDepth == 0) {
            setActive(getManageCount() > 0);
        }
    }

    /// Called before the extension's owner changes or dies.
    void _setOwner(QvSim::QvObject const* owner);

    QvSim::MissingFields& getMissingFields();
    /// Runs the searches of getMissingFields() now. Outside an application no report of new fields would start them.
    void _findMissingFields();

    void incrementOutputObserversCount();
    void decrementOutputObserversCount();
    void registerOutputObserverListener(OutputObserverListener* listener);
    void unRegisterOutputObserverListener(OutputObserverListener* listener);

    QvData::Field<std::string>& getNameField() { return m_name; }

    QvData::Field<std::string> const& getNameField() const { return m_name; }

    // These four may be called on any thread. They return the extension's name, the name of its owner, the same as
    // QvExtension::isActive(), and the application.
    std::string _getNameOnAnyThread() const;
    /// Empty without an owner.
    std::string _getOwnerNameOnAnyThread() const;
    bool _isActiveOnAnyThread() const;
    QvSim::ApplicationContext _getApplicationContextOnAnyThread() const;

    // The lists, which any thread may use. After a change, call _showTexts().

    QvSim::ExtensionTexts& _getErrorTexts() { return m_errors; }

    QvSim::ExtensionTexts& _getInformationTexts() { return m_informations; }

    /// Has the fields below show the lists: at once on the extension's thread, otherwise as soon as that gets to it.
    void _showTexts();

    // The fields that show the lists. The functions that are not const bring these fields up to date first.

    QvSim::ExtensionTexts::Fields& getErrors()
    {
        m_errors.show();
        return m_errors.getFields();
    }

    QvSim::ExtensionTexts::Fields const& getErrors() const { return m_errors.getFields(); }

    QvSim::ExtensionTexts::Fields& getInformations()
    {
        m_informations.show();
        return m_informations.getFields();
    }

    QvSim::ExtensionTexts::Fields const& getInformations() const { return m_informations.getFields(); }

    QvData::Container& getInputs() { return m_inputs; }

    QvData::Container const& getInputs() const { return m_inputs; }

    QvData::Container& getOutputs() { return m_outputs; }

    QvData::Container const& getOutputs() const { return m_outputs; }

    QvData::Container& getParameters() { return m_parameters; }

    QvData::Container const& getParameters() const { return m_parameters; }

private:
    /// By address. A reference that is empty belongs to a field that has died, whose address another field may have
    /// now.
    using PendingFields = std::map<QvData::FieldBase const*, QvData::Reference<QvData::FieldBase>>;

    static void addPending(PendingFields& pending, QvData::FieldBase const& field);
    void reportNewFields() const;
    bool callsObservers() const;
    void leaveSorter();
    void transferConnections() const;
    void tellOutputObserversCount() const;
    void setActive(bool active);
    void onNameChanged();
    bool isOnOwnThread() const;
    void showTextsLater();

    QvData::ReportingField<std::string, QvInputOutputContainer> m_name;
    QvSim::QvExtension* m_owner;
    std::atomic<std::int32_t> m_manageCount = 0;
    /// What the implementation was told last. _incrementManageCount() outside _tellModules() sets this without a call
    /// of onActive(): the caller has to call _activate() itself.
    bool m_isActive = false;
    int m_tellingDepth = 0;

public:
    /// The number of HeldInApplication handles. The extension stays in its application until it is 0.
    int mHoldCount = 0;
    /// The number of output fields with at least one observer. Changed by the two operations above only.
    std::int32_t mOutputIsObserved = 0;
    /// The number of output fields with at least one outgoing connection, kept by the fields themselves.
    std::int32_t mOutputIsConnected = 0;

private:
    // Mutable: _notifyChanged() is constant and has to bring them up to date.
    mutable QvSim::ExtensionTexts m_errors;
    mutable QvSim::ExtensionTexts m_informations;
    QvData::Container m_inputs;
    QvData::Container m_outputs;
    QvData::Container m_parameters;
    QvSim::ApplicationContext m_applicationContext;
    QvSim::ApplicationContext m_lastApplication;
    /// The extension is registered with the sorter. Its application may have ended since, so the context does not tell
    /// that.
    bool m_inSorter = false;
    /// The fields that changed while the extension was ignored: their observers are called when it is activated.
    mutable PendingFields m_pendingActivation;
    /// Containers that got new fields. reportNewFields() has their observers called on the simulation thread; until
    /// then they wait here, while the extension is inactive or in no application.
    mutable PendingFields m_pendingApplication;
    bool m_isEditing = true;
    /// Made by the first call of getMissingFields().
    std::unique_ptr<QvSim::MissingFields> m_missingFields;
    std::set<OutputObserverListener*> m_outputObserverListeners;

    /// Held to change what other threads read: the application contexts and the members below.
    mutable QvPlatform::Mutex m_lock;
    /// The value of the name field.
    std::string m_sharedName;
    QvSim::QvObject const* m_sharedOwner = nullptr;
    /// The extension's thread outside an application.
    std::uint64_t m_thread;
    /// The extension's thread has been asked to show the texts.
    std::atomic<bool> m_isShowDue = false;
};

} // namespace Qv

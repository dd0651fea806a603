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

/// The root of an extension's field tree: name, errors, information texts, inputs, outputs and parameters. Here the
/// extension's life meets its fields: whether observers are called, what waits for the simulation thread, and when the
/// implementation hears that it is active.
///
/// The extension owns it. It belongs to the extension's thread: in an application that is the simulation thread,
/// outside the one that made the extension or took it out of its application. What other threads may use says so.
class QvInputOutputContainer : public QvData::Container
{
public:
    /// Hears how many output fields of the extension are observed. It unregisters itself before it goes.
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

    /// Moves the extension into an application or out of it.
    void _setApplicationContext(QvSim::ApplicationContext const& context);

    /// How many simulator modules manage the extension.
    std::int32_t getManageCount() const { return m_manageCount.load(std::memory_order_relaxed); }

    // Both answer the new count; a negative one is the caller's fault and its to report.
    std::int32_t _incrementManageCount();
    std::int32_t _decrementManageCount();

    /// Tells the implementation, then catches up on what changed while the extension was ignored.
    void _activate();
    void _deactivate();

    /// Offers the extension to modules by the call, or takes it away from them: `leaving` of those that manage it then
    /// cease to. The implementation is no longer active before the first of them hears, when no other manages it, and
    /// active when the last has heard. Several contents may offer an extension, also from inside one another's calls.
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

    void incrementOutputObserversCount();
    void decrementOutputObserversCount();
    void registerOutputObserverListener(OutputObserverListener* listener);
    void unRegisterOutputObserverListener(OutputObserverListener* listener);

    QvData::Field<std::string>& getNameField() { return m_name; }

    QvData::Field<std::string> const& getNameField() const { return m_name; }

    // The extension's name, that of its owner, isActive() and its application, for any thread.
    std::string _getNameOnAnyThread() const;
    /// Empty without an owner.
    std::string _getOwnerNameOnAnyThread() const;
    bool _isActiveOnAnyThread() const;
    QvSim::ApplicationContext _getApplicationContextOnAnyThread() const;

    // The lists, which any thread may use: whoever has changed one calls _showTexts().

    QvSim::ExtensionTexts& _getErrorTexts() { return m_errors; }

    QvSim::ExtensionTexts& _getInformationTexts() { return m_informations; }

    /// Has the fields below show the lists: at once on the extension's thread, otherwise as soon as that gets to it.
    void _showTexts();

    // With what other threads have reported so far.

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
    /// By address, which may come to belong to another field.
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
    /// As the implementation knows. Whoever manages the extension without being offered it tells that himself.
    bool m_isActive = false;
    int m_tellingDepth = 0;

public:
    /// How many know the extension, and have to hear of its end before it leaves its application: see KnownExtension.
    int mKnownCount = 0;
    /// The number of output fields with at least one observer. Changed by the two operations above only.
    std::int32_t mOutputIsObserved = 0;
    /// The number of output fields with at least one outgoing connection, kept by the fields themselves.
    std::int32_t mOutputIsConnected = 0;

private:
    // They hear of changes like observers do.
    mutable QvSim::ExtensionTexts m_errors;
    mutable QvSim::ExtensionTexts m_informations;
    QvData::Container m_inputs;
    QvData::Container m_outputs;
    QvData::Container m_parameters;
    QvSim::ApplicationContext m_applicationContext;
    /// The application may have ended since the extension joined the sorter.
    bool m_inSorter = false;
    /// What changed while the extension was ignored: their observers are called when it is activated.
    mutable PendingFields m_pendingActivation;
    /// Containers with new fields, until their observers have heard of them: in an application that calls them.
    mutable PendingFields m_pendingApplication;
    bool m_isEditing = true;
    /// Made for the first who misses a field.
    std::unique_ptr<QvSim::MissingFields> m_missingFields;
    std::set<OutputObserverListener*> m_outputObserverListeners;

    /// Held to change what other threads read: the application context and what follows here.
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

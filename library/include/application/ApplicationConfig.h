#pragma once

#include "Qv/QvArray.h"
#include "Qv/QvSmartPtr.h"
#include "QvData/Container.h"
#include "QvData/EnumField.h"
#include "QvData/Field.h"
#include "QvData/FieldArray.h"
#include "QvData/FilenameField.h"
#include "QvPlatform/Log.h"
#include "application/eApplicationMode.h"
#include "application/eCommunicationModel.h"
#include "application/eSynchronizationMode.h"
#include "extensions/QvFactoryKey.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"

#include <string>

namespace QvSim {

class ISimulatorModule;
class QvApplication;
class QvSeat;

/// A setup: how an application is configured before it runs frames, and what it starts with. An object like any other:
/// made by the factory, kept in object files (ApplicationConfigSerializer), filled with content as its children.
///
/// A main setup describes the whole simulation. Its nodes, which are setups themselves, say what single processes add
/// to it. Belongs to the thread that uses it.
class ApplicationConfig : public IObject
{
public:
    using Handle = QvSmartInterface<ApplicationConfig>;
    using Module = QvSmartInterface<ISimulatorModule>;
    using Seat = QvSmartInterface<QvSeat>;

    class RemoteAccessContainer : public QvData::Container
    {
    public:
        RemoteAccessContainer(Qv::QvID const& id, QvData::Container* parent);
        ~RemoteAccessContainer() override;

        QvData::Field<bool> m_enable;
        QvData::Field<unsigned short> m_listeningPort;
    };

    static QvFactoryKey const kFactoryKey;
    static Qv::QvID const kFieldTypeId;

    /// A setup that describes the application as it is. Empty without an application, and when no plug-in provides
    /// setups.
    static Handle createFromApplication(QvApplication* application);

    ApplicationConfig(QvObject* proxy, int version);
    ~ApplicationConfig() override = 0;

    /// Adds a new node that starts with the parameters of this setup; empty when this one is a node itself.
    virtual Handle createNode(std::string const& name) = 0;
    // The functions that add content answer false when the setup refuses it.
    virtual bool addNode(Handle node) const = 0;
    virtual void removeNode(Handle node) = 0;
    /// Empty when there is none of that name, as getSeat().
    virtual Handle getNode(std::string const& name) const = 0;
    // The lists follow the children, in the order in which they came.
    virtual Qv::QvArray<Handle> const& getNodes() const = 0;
    virtual bool addModule(Module module) = 0;
    virtual void removeModule(Module module) = 0;
    virtual Qv::QvArray<Module> const& getModules() const = 0;
    virtual bool addExtension(QvExtension* extension) = 0;
    virtual void removeExtension(QvExtension* extension) = 0;
    /// The content that is no module, seat or node.
    virtual Qv::QvArray<Qv::QvSmartPtr<QvExtension>> const& getExtensions() const = 0;
    /// Refuses a seat whose name is taken.
    virtual bool addSeat(Seat seat) = 0;
    virtual bool removeSeat(Seat seat) = 0;
    virtual Qv::QvArray<Seat> const& getSeats() const = 0;
    virtual Seat getSeat(std::string const& name) const = 0;
    /// Copies the content of the other setup, and its settings where they differ from the defaults. The other setup
    /// stays as it is.
    virtual void merge(Handle other) = 0;
    /// Makes the application what this setup describes: empties it, configures it and gives it a copy of the content.
    /// For a node, applies its main setup with what the node adds. A call from a hook of a module takes effect later:
    /// after the walk over the modules, or in the next frame.
    virtual void apply(QvApplication* application) const = 0;

    /// Plug-ins and resources are searched in the directories of this setup and in no others but the default ones.
    void _applyPluginPath() const;
    void _applyResourcesPath() const;

    QvData::Field<Qv::eLogLevel> m_loggingLevel;
    QvData::Field<std::string> m_logFile;
    QvData::Field<bool> m_logConsole;
    /// Hertz.
    QvData::Field<double> m_simulationFrameRate;
    /// A new setup has editing mode, in which no time passes.
    QvData::Field<eApplicationMode> m_applicationMode;
    QvData::Field<Qv::QvString<512>> m_globalKeyFrameListsPath;
    QvData::Field<eSynchronizationMode> m_synchronizationMode;
    QvData::Field<bool> m_isProfilerFilteringEnabled;
    QvData::FieldArray<QvData::Field<std::string>> m_profilerEnabledCategories;
    QvData::FieldArray<QvData::Field<std::string>> m_profilerDisabledCategories;
    /// Frames.
    QvData::Field<unsigned int> m_profilerPeriod;
    QvData::Field<eCommunicationModel> m_communicationModel;
    QvData::FieldArray<QvData::Field<Qv::QvString<512>>> m_pluginDirectories;
    QvData::FieldArray<QvData::Field<Qv::QvString<512>>> m_resourcesDirectories;
    RemoteAccessContainer m_remoteAccess;

private:
    void describeParameters();
    void takeContentOf(QvApplication const& application);
    void takeSettingsOf(QvApplication const& application);
};

} // namespace QvSim

/// What this library was built as, for tools that look at libraries before they load them: lines of a key, ":" and a
/// value. The text stays valid.
extern "C" char const* GetPluginBuildInfo();

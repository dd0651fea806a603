#pragma once

#include "QvData/DelegateConnection.h"
#include "application/ApplicationConfig.h"
#include "application/ApplicationConfigObjectListener.h"
#include "objects/IAcceptSimulatorModule.h"

namespace QvSim {

/// The implementation behind every setup. Its content are the children of its object; the lists only mirror them.
///
/// Nodes lie one level deep and take no seats. A parameter that changes in the main setup changes in all nodes; one
/// that changes in a node stays there.
class ApplicationConfigImplementation : public ApplicationConfig, public IAcceptSimulatorModule
{
public:
    explicit ApplicationConfigImplementation(QvObject* proxy);
    ~ApplicationConfigImplementation() override;

    void onLoaded(std::istream& stream, int version) override;
    void onLoading(QvData::Container& data, int version) override;
    bool isCompatible(QvExtension* extension) const override;
    bool onExtensionAdded(QvExtension* extension) override;
    void onExtensionRemoved(QvExtension* extension) override;

    Handle createNode(std::string const& name) override;
    bool addNode(Handle node) const override;
    void removeNode(Handle node) override;
    Handle getNode(std::string const& name) const override;
    Qv::QvArray<Handle> const& getNodes() const override;
    bool addModule(Module module) override;
    void removeModule(Module module) override;
    Qv::QvArray<Module> const& getModules() const override;
    bool addExtension(QvExtension* extension) override;
    void removeExtension(QvExtension* extension) override;
    Qv::QvArray<Qv::QvSmartPtr<QvExtension>> const& getExtensions() const override;
    bool addSeat(Seat seat) override;
    bool removeSeat(Seat seat) override;
    Qv::QvArray<Seat> const& getSeats() const override;
    Seat getSeat(std::string const& name) const override;
    void merge(Handle other) override;
    void apply(QvApplication* application) const override;

    // Called by m_listener.
    virtual bool _onExtensionAdded(QvExtension* extension);
    virtual void _onExtensionRemoved(QvExtension* extension);

    QvData::Field<Qv::QvString<512>> m_python3InterpreterDirectory;

private:
    /// The setup that this one is a node of; null for a main setup.
    ApplicationConfigImplementation* getMainSetup() const;
    void onParameterChanged(QvData::FieldBase const& parameter) const;

    Qv::QvArray<Qv::QvSmartPtr<QvExtension>> m_extensions;
    Qv::QvArray<Module> m_modules;
    Qv::QvArray<Seat> m_seats;
    Qv::QvArray<Handle> m_nodes;
    ApplicationConfigObjectListener m_listener;
    /// False while stored values are pushed into the fields.
    bool m_isLoaded = true;
    QvData::DelegateConnection m_parameterObserver;
};

} // namespace QvSim

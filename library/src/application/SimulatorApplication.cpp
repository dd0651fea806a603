/*
 * Describes one application of a simulator by its hostname and its setup, and reports an unfit
 * setup as an error on its proxy. _validate() runs at construction and again when the setup field
 * changes; the hostname is not checked.
 */
#include "application/SimulatorApplication.h"

#include "QvData/RegisterInterfaceFieldType.h"
#include "extensions/TypeUuids.h"

namespace QvSim {

QvFactoryKey const SimulatorApplication::kFactoryKey{
    QvUuid(TypeUuids::kSimulatorApplication), "Application", "SimulatorApplication", "QvFoundationPlugin"};

namespace {

QvData::Types::RegisterInterfaceFieldType<SimulatorApplication> const sApplicationType(
    "QvSim::SimulatorApplication", "SimulatorApplication");

constexpr char kNoSetup[] = " has no application setup";
constexpr char kNoNode[] = " must be a Setup Node.";

} // namespace

// This must stand below sApplicationType: such objects of one source file are initialized from top
// to bottom, and the ID comes from that registration.
Qv::QvID const SimulatorApplication::kFieldTypeId = sApplicationType.getID();

SimulatorApplication::SimulatorApplication(QvExtension* proxy, int version)
    : IExtension(proxy, version)
    , m_hostname("Hostname", "127.0.0.1", proxy->getParameterContainer())
    , m_setup("Setup", proxy->getParameterContainer())
{
    m_hostname.setDescription("The hostname of the computer where this application will be running.");
    m_setup.getField()->setDescription("The setup or setup node for this application.");
    m_setup.getField()->addObserver([this](QvData::FieldBase const&) { _validate(); });
    _validate();
}

SimulatorApplication::~SimulatorApplication() = default;

void SimulatorApplication::_validate()
{
    QvExtension& extension = *getProxy();
    extension.removeError(kNoNode, false);
    extension.removeError(kNoSetup, false);
    ApplicationConfig const* const setup = m_setup.getValue();
    if (!setup) {
        extension.addError(getName() + kNoSetup, false);
        return;
    }
    // A setup counts as a node when the owner of its object is itself a setup. A setup that is no
    // node passes if it has no nodes; if it has two, one of them must be chosen instead.
    bool const isNode = implementationAs<ApplicationConfig>(setup->getObjectProxy()->getOwner()) != nullptr;
    if (!isNode && !setup->getNodes().empty()) {
        extension.addError("The application setup for " + getName() + kNoNode, true);
    }
}

} // namespace QvSim

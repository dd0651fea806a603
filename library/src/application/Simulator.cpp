/*
 * Keeps the setups and applications that are children of a simulator, and checks them together
 * with the chosen data provider and its path. Changes of the listed children and of the two data
 * provider fields lead to _validate(), which clears the errors of the proxy and builds them anew.
 * An empty path field stands for the default path, a rule that setDataProviderPath(),
 * getDataProviderPath() and _validate() share.
 */
#include "application/Simulator.h"

#include "QvPlatform/Directory.h"
#include "extensions/TypeUuids.h"
#include "objects/QvObject.h"

#include <algorithm>

namespace QvSim {

QvFactoryKey const Simulator::kFactoryKey{
    QvUuid(TypeUuids::kSimulator), "Application", "Simulator", "QvFoundationPlugin"};

std::string const Simulator::kDefaultDataStorePath =
    QvPlatform::Directory(QvPlatform::Directory::kHome).directory("Documents/Ostrim/").toUniversalPath();

Simulator::Simulator(QvObject* proxy, int version)
    : IObject(proxy, version)
    , m_dataProvider("Data Provider", proxy->getParameterContainer())
    , m_preferredNetwork("Preferred Network", proxy->getParameterContainer())
    , m_enableCustomSplashScreen("Enable Custom Splash Screen", false, proxy->getParameterContainer())
    , m_customSplashScreenImage("Custom Splash Screen Image", proxy->getParameterContainer())
    , m_dataProviderPath("Data Provider's Path", proxy->getParameterContainer())
{
    m_dataProvider.getField()->setDescription("Simulation application set to be the unique data provider. Set to "
                                              "nullptr to let Quorin Tavrel Helvane decide.");
    m_preferredNetwork.setDescription("The network this simulator should connect to.");
    m_enableCustomSplashScreen.setDescription("Enable (when true) the customization of the simulator splash screen.");
    m_customSplashScreenImage.setDescription("The image to use as a custom simulator splash screen.");
    m_customSplashScreenImage.setNameFilters({"Images (*.png *.xpm *.jpg *.jpeg *.gif *.bmp)", "All files(*.*)"});
    m_dataProviderPath.setDescription("Path on the Data Provider's system where data used by the Simulator is stored.");
    // One callback serves both fields, since _validate() checks everything afresh and need not
    // know which of them changed.
    auto const validate = [this](QvData::FieldBase const&) { _validate(); };
    m_dataProviderObserver = m_dataProvider.getField()->addObserver(validate);
    m_dataProviderPathObserver = m_dataProviderPath.addObserver(validate);
    // This sets the errors for the initial state, before a field or child has changed.
    _validate();
}

Simulator::~Simulator()
{
    // The callbacks hold a pointer to this object, so they have to go before it does.
    m_dataProviderObserver.destroy();
    m_dataProviderPathObserver.destroy();
}

// Children

bool Simulator::isCompatible(QvExtension* extension) const
{
    // A setup is judged by its definition alone; the test below is for extensions that are no
    // setup.
    if (implementationAs<ApplicationConfig>(extension)) {
        return extension->toObject()->getDefinition().isSet();
    }
    return implementationAs<SimulatorApplication>(extension) != nullptr;
}

bool Simulator::onExtensionAdded(QvExtension* extension)
{
    // The second list is tried only when the first has not taken the extension. One that neither
    // list takes causes no check.
    if (m_setups.insert(extension) || m_applications.insert(extension)) {
        _validate();
    }
    return true;
}

void Simulator::onExtensionRemoved(QvExtension* extension)
{
    // The lists are updated even while the simulator is being destroyed; only the check depends on
    // that.
    bool const isListed = m_setups.remove(extension) || m_applications.remove(extension);
    // A simulator that is being destroyed loses all its children, which is no error.
    if (isListed && !getProxy()->_getRefCountData()->isDeleted()) {
        _validate();
    }
}

// Data provider

void Simulator::setDataProviderPath(std::string const& path)
{
    // The texts are compared as they are, so another spelling of the default directory is stored
    // as given.
    m_dataProviderPath = Qv::QvString<512>(path == kDefaultDataStorePath ? std::string() : path);
}

std::string Simulator::getDataProviderPath() const
{
    std::string const path = m_dataProviderPath.getValue().c_str();
    return path.empty() ? kDefaultDataStorePath : path;
}

void Simulator::validateDataProviderPath()
{
    // Nothing here watches the disk, so a caller can use this to renew the errors after the
    // directory has been made or removed.
    _validate();
}

void Simulator::_validate()
{
    QvExtension& extension = *getProxy();
    // Old errors go first, so that after an early return below only the errors found in this run
    // remain.
    extension.clearErrors();
    auto const& applications = m_applications.get();
    if (applications.empty()) {
        extension.addError("No simulation application has been defined.", false);
        return;
    }
    // Errors of the setups have to be mended before the data provider is checked.
    auto const& setups = m_setups.get();
    if (std::any_of(
            setups.begin(), setups.end(), [](auto const& setup) { return setup.getExtension()->hasError(false); })) {
        return;
    }
    SimulatorApplication const* const provider = m_dataProvider.getValue();
    // Applications are compared with the provider by address. A null provider is no error and
    // skips this check.
    auto const isProvider = [&](auto const& application) { return application.get() == provider; };
    if (provider && std::none_of(applications.begin(), applications.end(), isProvider)) {
        extension.addError("The Data Provider (" + provider->getName() + ") is not part of this Simulator", true);
    }
    // An empty path stands for the default one, which the data provider makes when it needs it.
    QvPlatform::Directory const directory(m_dataProviderPath.getValue().c_str());
    if (!directory.toNativePath().empty() && !directory.exists()) {
        extension.addError("The Data Provider's Path (" + directory.toNativePath() + ") does not exist", true);
    }
}

} // namespace QvSim

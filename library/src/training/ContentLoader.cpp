#include "training/ContentLoader.h"

#include "Qv/AllSteps.h"
#include "QvData/Metadata.h"
#include "QvPlatform/File.h"
#include "QvPlatform/Log.h"
#include "application/ApplicationContext.h"
#include "application/SimulatorMonitor.h"
#include "extensions/QvExtension.h"
#include "extensions/QvWeakInterface.h"
#include "extensions/TypeUuids.h"
#include "state/QvSimulationFileManagerImpl.h"

#include <map>
#include <memory>
#include <utility>

namespace QvContent {

QvSim::QvFactoryKey const ContentLoader::kFactoryKey{
    QvSim::QvUuid(QvSim::TypeUuids::kContentLoader), "Content", "Content Loader", "QvFoundationPlugin"};

namespace {

using FileField = QvData::Field<Qv::QvString<512>>;

std::unique_ptr<FileField> makeFilePrototype()
{
    auto prototype = std::make_unique<FileField>("default", nullptr);
    prototype->_setDeletable(true);
    prototype->setNameFilters({"Quorin Scene Files (*.qvscene)", "Quorin Mechanism Files (*.qvmechanism)",
        "Quorin Graphics Gallery Files (*.qvgraphicgallery)"});
    return prototype;
}

} // namespace

ContentLoader::ContentLoader(QvSim::QvExtension* proxy)
    : IExtension(proxy, 0)
    , m_contentFiles("Content Files", proxy->getParameterContainer())
    , m_loadingStatus("Loading Status", eLoadingStatus::kUnloaded, proxy->getOutputContainer())
{
    m_contentFiles.setDescription("The list of Quorin content files that will be loaded when the application starts.");
    m_contentFiles.setMetadata(QvData::kMetadataFieldArray, true);
    m_contentFiles.setPrototype(makeFilePrototype());
}

ContentLoader::~ContentLoader() = default;

void ContentLoader::loadContent()
{
    QvSim::ApplicationContext const context = getApplicationContext();
    QvSim::SimulatorMonitor* const monitor = context.getSimulatorMonitor();
    if (!context.isInApplication() || !monitor->isMaster() || m_loadingStatus.getValue() != eLoadingStatus::kUnloaded) {
        return;
    }
    if (!monitor->areAllApplicationsReady()) {
        loadContentLater();
        return;
    }
    auto const manager = QvSim::QvSimulationFileManagerImpl::getFrom(context);
    std::map<std::string, int> loads;
    // Loaded content may remove the loader or change its list. When a file fails, the others are loaded all the same,
    // and can be unloaded.
    Qv::QvSmartPtr<QvSim::QvExtension> const self(getProxy());
    Qv::AllSteps steps;
    steps.run([this] { m_loadingStatus = eLoadingStatus::kInProgress; });
    for (std::size_t i = 0; manager && i < m_contentFiles.size(); ++i) {
        steps.run([&] {
            std::string const path = m_contentFiles[i].getValue().c_str();
            loadFile(*manager, path, loads[path]++);
        });
    }
    steps.run([this] { m_loadingStatus = eLoadingStatus::kLoaded; });
    steps.finish();
}

void ContentLoader::loadContentLater()
{
    QvSim::QvWeakInterface<ContentLoader> const self(getProxy());
    getApplicationContext().executeLater([self] {
        if (self) {
            self->loadContent();
        }
    });
    Qv::LogWarn("Schedule another try for Content Loader");
}

/// The request id is made of the loader, a number and the path, so that a restarted master uses the same one. By it the
/// other processes know what they have loaded already.
void ContentLoader::loadFile(QvSim::QvSimulationFileManagerImpl& manager, std::string const& path, int number)
{
    if (!QvPlatform::File(path).exists()) {
        if (!path.empty()) {
            getProxy()->addError("File not found " + path, true);
        }
        return;
    }
    auto const request = QvSim::QvUuid::createFromName(
        getProxy()->getContentID().toString() + " " + std::to_string(number) + " " + path);
    Qv::QvWeakPtr<QvSim::QvObject> const object(
        manager._requestObjectLoad(path, "", request, QvMath::Matrix44T<double>::kIdentity));
    if (object.valid()) {
        m_loadedObjects.push_back(object);
    } else {
        getProxy()->addError("Error loading " + path, true);
    }
}

void ContentLoader::unloadContent()
{
    QvSim::ApplicationContext const context = getApplicationContext();
    if (!context.getSimulatorMonitor()->isMaster() || m_loadingStatus.getValue() != eLoadingStatus::kLoaded) {
        return;
    }
    Qv::QvSmartPtr<QvSim::QvExtension> const self(getProxy());
    Qv::AllSteps steps;
    steps.run([this] { m_loadingStatus = eLoadingStatus::kInProgress; });
    steps.run([this] { getProxy()->clearErrors(); });
    auto const manager = QvSim::QvSimulationFileManagerImpl::getFrom(context);
    for (auto const& object : std::exchange(m_loadedObjects, {})) {
        if (manager && object.valid()) {
            steps.run([&] { manager->unloadObject(object.get()); });
        }
    }
    steps.run([this] { m_loadingStatus = eLoadingStatus::kUnloaded; });
    steps.finish();
}

} // namespace QvContent

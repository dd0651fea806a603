// All processes have a content loader, and the master's brings the files to all.

#include "training/ContentLoader.h"
#include "../objects/TestContent.h"
#include "JoinedApplications.h"
#include "TemporaryFolder.h"
#include "extensions/QvExtensionFactory.h"
#include "files/QvObjectSerializer.h"
#include "state/QvSimulationFileManager.h"

using namespace QvSim;
using QvContent::ContentLoader;

namespace {

/// A content loader with a scene to load.
class JoinedContentLoaderTest : public testing::Test
{
protected:
    JoinedContentLoaderTest()
    {
        std::string const path = m_folder.directory().file("port.qvscene").toNativePath();
        EXPECT_TRUE(QvObjectSerializer(TestContent::makeBox("Port").get()).save(path, 0));
        auto& files = static_cast<QvData::FieldArray<QvData::Field<Qv::QvString<512>>>&>(
            (*m_loader->getParameterContainer())["Content Files"]);
        files.add() = Qv::QvString<512>(path.c_str());
    }

    static void expectPorts(JoinedApplications& processes, std::size_t count)
    {
        for (int frame = 0; frame < 8; ++frame) {
            processes.frame();
        }
        processes.everywhere([&] {
            std::size_t found = 0;
            for (auto const& loaded : processes.application().getSimulationFileManager()->getAllObjects()) {
                found += loaded.object->getName().starts_with("Port");
            }
            EXPECT_EQ(found, count);
        });
    }

    TemporaryFolder m_folder;
    Qv::QvSmartPtr<QvExtension> m_loader = QvExtensionFactory::create(ContentLoader::kFactoryKey);
};

} // namespace

TEST_F(JoinedContentLoaderTest, TheMasterLoadsForAll)
{
    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        processes.joinAll(2);
        processes.everywhere([&] { processes.application().add(m_loader.get()); });
        expectPorts(processes, 1);
        processes.in(1, [&] { processes.application().remove(m_loader.get()); });
        expectPorts(processes, 1); // only the master's counts
        processes.in(0, [&] { processes.application().remove(m_loader.get()); });
        expectPorts(processes, 0);
        processes.in(0, [&] { processes.application().add(m_loader.get()); });
        expectPorts(processes, 1);
    });
}

/// The next master may load before it hears the others, or after that.
TEST_F(JoinedContentLoaderTest, AMasterThatStartsAgainFindsWhatIsThere)
{
    for (bool const isEarly : {true, false}) {
        JoinedApplications::run(3, [&](JoinedApplications& processes) {
            processes.join(0);
            processes.join(1);
            processes.in(0, [&] { processes.application().add(m_loader.get()); });
            expectPorts(processes, 1);
            processes.crash(0);

            auto const load = [&] {
                processes.in(2, [&] {
                    processes.application().setCommunicationModel(eCommunicationModel::kMaster);
                    processes.application().add(m_loader.get());
                    processes.application().update();
                });
            };
            if (isEarly) {
                load();
            }
            processes.join(2);
            if (!isEarly) {
                load();
            }
            processes.in(2, [&] {
                processes.application().getApplicationContext().getEventManager()->sendEvent(
                    QvApplication::kNewNetworkApplicationAddedEvent, EventData() << 2u);
            });
            expectPorts(processes, 1);
            processes.in(2, [&] {
                EXPECT_EQ(m_loader->getErrorCount(), 0u);
                processes.application().remove(m_loader.get());
            });
            expectPorts(processes, 0);
        });
    }
}

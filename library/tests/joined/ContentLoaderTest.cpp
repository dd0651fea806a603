// All processes have a content loader, and the master's brings the files to all.

#include "training/ContentLoader.h"
#include "../objects/TestContent.h"
#include "JoinedApplications.h"
#include "TemporaryFolder.h"
#include "extensions/QvExtensionFactory.h"
#include "files/QvObjectSerializer.h"

using namespace QvSim;
using QvContent::ContentLoader;

TEST(JoinedContentLoaderTest, TheMasterLoadsForAll)
{
    TemporaryFolder const folder;
    std::string const path = folder.directory().file("port.qvscene").toNativePath();
    ASSERT_TRUE(QvObjectSerializer(TestContent::makeBox("Port").get()).save(path, 0));
    auto const loader = QvExtensionFactory::create(ContentLoader::kFactoryKey);
    auto& files = static_cast<QvData::FieldArray<QvData::Field<Qv::QvString<512>>>&>(
        (*loader->getParameterContainer())["Content Files"]);
    files.add() = Qv::QvString<512>(path.c_str());

    JoinedApplications::run(2, [&](JoinedApplications& processes) {
        auto const countPorts = [&] { return processes.application().findExtensionsByName("Port", false).size(); };
        auto const runFrames = [&] {
            for (int frame = 0; frame < 8; ++frame) {
                processes.frame();
            }
        };
        processes.joinAll(2);
        processes.everywhere([&] { processes.application().add(loader.get()); });
        runFrames();
        processes.everywhere([&] { EXPECT_EQ(countPorts(), 1u); });
        processes.in(1, [&] { processes.application().remove(loader.get()); });
        runFrames();
        processes.everywhere([&] { EXPECT_EQ(countPorts(), 1u) << "only the master's counts"; });
        processes.in(0, [&] { processes.application().remove(loader.get()); });
        runFrames();
        processes.everywhere([&] { EXPECT_EQ(countPorts(), 0u); });
    });
}

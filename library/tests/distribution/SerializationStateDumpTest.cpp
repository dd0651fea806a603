/*
 * Checks the text that a process writes about its shared content when the dump event arrives, once
 * for each network mode. Two sides hold the same extension with a vector of three doubles, and one
 * frame goes from the master to the other side before the request. The event is then sent and
 * dispatched locally, and the test reads back what was written to the temporary folder: a text
 * with the role and the fields, and a binary file with the elements.
 */
#include "QvData/Vector.h"
#include "TemporaryFolder.h"
#include "TwinContent.h"
#include "events/EventManagerInternal.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

using namespace QvSim;

namespace {

std::string read(QvPlatform::File const& file)
{
    std::ostringstream text;
    // A file that cannot be opened gives an empty text, so a missing dump does not stop the test
    // here.
    text << std::ifstream(file.toNativePath(), std::ios::binary).rdbuf();
    return text.str();
}

} // namespace

TEST(SerializationStateDump, TellsWhatAProcessKnows)
{
    using Mode = QvContentSerialization::eNetworkMode;
    for (Mode const mode :
        {QvContentSerialization::kMaster, QvContentSerialization::kSlave, QvContentSerialization::kStandalone}) {
        SCOPED_TRACE(mode);
        TestApplication application;
        TemporaryFolder const folder;
        QvPlatform::File const file = folder.directory().file("state.txt");
        // Only the one that has an application hears of the request.
        Side asked(mode, application.get());
        Side other(
            mode == QvContentSerialization::kMaster ? QvContentSerialization::kSlave : QvContentSerialization::kMaster,
            nullptr);
        for (Side* const side : {&asked, &other}) {
            QvExtension& pump = side->add("pump");
            auto* const levels = new QvData::Vector<double>("levels", pump.getOutputContainer());
            levels->_setDeletable(true);
            levels->resize(3);
            levels->setValue(1, 5);
            side->connect(*levels);
        }
        if (mode == QvContentSerialization::kMaster) {
            transfer(asked, other);
        } else {
            // The other side is the master in both remaining modes, so the frame still runs from
            // master to receiver.
            transfer(other, asked);
        }
        EventData request;
        request << file.toNativePath();
        EventManagerInternal::sendEventLocally(QvContentSerialization::kContentSerializationDumpState, request);
        QvEventDispatcher::dispatchLocalEvents();

        std::string const text = read(file);
        if (mode == QvContentSerialization::kStandalone) {
            EXPECT_FALSE(file.exists());
            // A standalone process leaves no dump, so there is nothing for the checks below to
            // read.
            continue;
        }
        std::string const role = mode == QvContentSerialization::kMaster ? "master" : "slave";
        std::string const fields = mode == QvContentSerialization::kMaster ? "saved" : "restored";
        EXPECT_TRUE(text.starts_with("Network mode: " + role + "\nFrame number: 0\nSimulation Time: 0\n")) << text;
        EXPECT_NE(
            text.find("\n\n\nQvContentSerialization " + fields + " fields: \n    pump: Outputs.levels\n        -->"),
            std::string::npos)
            << text;
        // Three doubles of 8 bytes make 24.
        EXPECT_NE(text.find("size=24: "), std::string::npos) << text;
        double items[3] = {};
        std::string const elements = read(folder.directory().file(".pump.Outputs.levels.bin"));
        // Must stop the test on a mismatch, because a shorter file would leave part of the array
        // at zero.
        ASSERT_EQ(elements.size(), sizeof items);
        elements.copy(reinterpret_cast<char*>(items), sizeof items);
        EXPECT_EQ(items[1], 5);
    }
}

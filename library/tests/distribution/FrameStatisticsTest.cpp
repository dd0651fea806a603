/*
 * Sends frames from a master to a slave within one process and checks the byte counts that
 * SlaveDataDebugInfo collects for each field. Both sides get the same pump with a number and a
 * text, so a frame has two fields to report. The statistics are static and shared by both sides.
 * The test therefore clears the list before each transfer and debugs one side at a time, first the
 * writer and then the reader.
 */
#include "../events/InMemoryNetwork.h"
#include "TwinContent.h"
#include "distribution/SlaveDataDebugInfo.h"

#include <gtest/gtest.h>

using namespace QvSim;

TEST(FrameStatistics, TellsWhatTheFieldsOfAFrameNeedWhileTheNetworkIsDebugged)
{
    Side sides[2]{{QvContentSerialization::kMaster, nullptr}, {QvContentSerialization::kSlave, nullptr}};
    NetworkConfiguration* networks[2];
    QvData::FieldBase* text = nullptr;
    for (int i : {0, 1}) {
        QvExtension& pump = sides[i].add("pump");
        sides[i].addFeeding(pump, "flow", QvData::Types::kIntegerType);
        text = &sides[i].addFeeding(pump, "label", QvData::Types::kStringType);
        Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
        networks[i] = new InMemoryNetworkConfiguration(extension.get());
        sides[i].add(extension, "network");
    }
    SlaveDataDebugInfo::sExtensionInfos.clear();
    transfer(sides[0], sides[1]);
    EXPECT_TRUE(SlaveDataDebugInfo::sExtensionInfos.empty());

    sides[0].dispatcher->getAllExtensions()[0]->getOutput("label").setValue("12345");
    // Path, type and id of an output take 30 bytes; what the writer tells is what the reader tells.
    for (int i : {0, 1}) {
        networks[i]->m_debugTools.m_enableChannelsDebug = true;
        SlaveDataDebugInfo::sExtensionInfos.clear();
        transfer(sides[0], sides[1]);
        ASSERT_EQ(SlaveDataDebugInfo::sExtensionInfos.size(), 1u);
        SlaveDataDebugInfo::ExtensionInfo const& info = SlaveDataDebugInfo::sExtensionInfos[0];
        EXPECT_EQ(info.mName, "qv://pump");
        ASSERT_EQ(info.mFields.size(), 2u);
        for (SlaveDataDebugInfo::FieldInfo const& field : info.mFields) {
            bool const isNumber = field.mName == "Outputs.flow";
            EXPECT_TRUE(isNumber || field.mName == "Outputs.label") << field.mName;
            // The number takes 30 + 4 = 34 bytes, the text with its five characters 30 + 13 = 43.
            EXPECT_EQ(field.mBytes, isNumber ? 34u : 43u);
        }
        auto const id = sides[0].dispatcher->getAllExtensions()[0]->getContentID().getRawIDAsWords();
        // 34 + 43 = 77. The test does not clear this map between the rounds, so the second 77 also
        // shows that frames do not add up.
        EXPECT_EQ(SlaveDataDebugInfo::sExtensionDataUsage[id], 77u);
        networks[i]->m_debugTools.m_enableChannelsDebug = false;
    }
    EXPECT_EQ(text->toString(), "12345");
}

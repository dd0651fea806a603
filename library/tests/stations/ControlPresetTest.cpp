#include "stations/ControlPreset.h"

#include "TestStations.h"
#include "stations/DeviceMapping.h"

#include <gtest/gtest.h>

using namespace QvSim;
using namespace TestStations;

TEST(ControlPresetTest, HoldsDeviceMappingsInTheOrderOfItsChildren)
{
    auto const preset = make<ControlPreset>("Preset");
    EXPECT_FALSE(preset->isDefault());
    EXPECT_FALSE(preset->add(make<ControlPreset>("Another")));
    ControlPreset::Mappings mappings;
    for (char const* const name : {"A", "B", "C"}) {
        mappings.push_back(make<DeviceMapping>(name));
        EXPECT_TRUE(preset->add(mappings.back()));
        EXPECT_FALSE(mappings.back()->isDefault());
    }
    preset->remove(mappings[1]);
    EXPECT_EQ(preset->getDeviceMappings().size(), 2u);
    preset->add(mappings[1]); // returns to its place
    ASSERT_EQ(preset->getDeviceMappings().size(), 3u);
    preset->unmap();
    for (std::size_t i = 0; i < mappings.size(); ++i) {
        EXPECT_EQ(preset->getDeviceMappings()[i], mappings[i]);
        EXPECT_FALSE(mappings[i]->m_enabled.getValue());
    }
}

#include "ConfiguredApplication.h"

using QvSim::eApplicationMode;

namespace {

class ConfigurationTest : public ConfiguredApplication
{
protected:
    Pump m_pump = makePump("Pump");
    Configuration m_configuration = makeConfiguration("Night");
};

} // namespace

TEST_F(ConfigurationTest, RecordsWhatTheUserChangesWhileItIsActive)
{
    m_pump->speed = 1;
    m_pump->size = 10;
    m_configuration->addReference(m_pump.extension, Action::kModify);
    activate(m_configuration);
    EXPECT_TRUE(m_configuration.isActivated());
    EXPECT_EQ(m_pump.speed(), 1);
    m_pump->speed = 2;
    m_pump->speed = 3;
    m_pump->size = 20;
    m_pump->flow = 5;
    m_application->update();
    activate(m_configuration, false);
    EXPECT_FALSE(m_configuration.isActivated());
    EXPECT_EQ(m_pump.speed(), 1);
    EXPECT_EQ(m_pump->size.getValue(), 10);
    EXPECT_EQ(m_pump->flow.getValue(), 5);
    activate(m_configuration);
    EXPECT_EQ(m_pump.speed(), 3);
    EXPECT_EQ(m_pump->size.getValue(), 20);
    m_application->remove(m_configuration);
    EXPECT_EQ(m_pump.speed(), 1);
}

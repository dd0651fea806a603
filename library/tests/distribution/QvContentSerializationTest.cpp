#include "distribution/QvContentSerialization.h"

#include "QvData/ExtensionField.h"
#include "QvData/Vector.h"
#include "TwinContent.h"
#include "application/ISlaveDataProducer.h"
#include "extensions/ILocalExtension.h"
#include "stations/IDevice.h"
#include "training/QvQHLInterface.h"

#include <gtest/gtest.h>

#include <cstring>
#include <stdexcept>
#include <string_view>

using namespace QvData;
using namespace QvSim;

namespace {

/// What a plug-in implements, as far as it matters here.
template <class... Interfaces>
struct Implementation : IExtension, Interfaces...
{
    explicit Implementation(QvExtension* proxy)
        : IExtension(proxy, 0)
        , Interfaces(makeInterface<Interfaces>(proxy))...
    {
    }

    template <class Interface>
    static auto makeInterface(QvExtension* proxy)
    {
        return proxy;
    }
};

/// One process that leads and two that follow.
class QvContentSerializationTest : public testing::Test
{
protected:
    static constexpr auto kAll = {0, 1, 2};

    void exchange(int frames = 1)
    {
        for (int i = 0; i < frames; ++i) {
            transfer(m_sides[0], m_sides[1]);
            transfer(m_sides[0], m_sides[2]);
        }
    }

    /// How many fields the next frame of the master carries.
    std::size_t countSentFields()
    {
        SlaveData frame;
        Side& master = m_sides[0];
        master.serialization->saveContentState(frame);
        std::string_view const payload(frame.mExtensionsBuffer.c_str(), frame.mExtensionsBytes);
        constexpr std::size_t kFirstExtension = 12;
        constexpr std::size_t kFieldCount = 17 + 16;
        return payload.size() > kFirstExtension ? static_cast<unsigned char>(payload[kFirstExtension + kFieldCount])
                                                : 0;
    }

    /// On every side.
    void addPump()
    {
        for (int const side : kAll) {
            m_pumps[side] = &m_sides[side].add("pump");
            m_flows[side] = &m_sides[side].addFeeding(*m_pumps[side], "flow", Types::kIntegerType);
        }
    }

    std::vector<int> flows() const
    {
        return {m_flows[0]->toInteger(), m_flows[1]->toInteger(), m_flows[2]->toInteger()};
    }

    /// Changes that processes have sent arrive.
    static void deliverEvents() { QvEventDispatcher::dispatchLocalEvents(); }

    TestApplication m_application;
    Side m_sides[3] = {{QvContentSerialization::kMaster, m_application.get()},
        {QvContentSerialization::kSlave, m_application.get()}, {QvContentSerialization::kSlave, m_application.get()}};
    QvExtension* m_pumps[3];
    FieldBase* m_flows[3];
};

} // namespace

TEST_F(QvContentSerializationTest, SlavesFollowTheMaster)
{
    exchange();
    addPump();
    for (int const value : {5, 6, 6, 7}) {
        m_flows[0]->setValue(value);
        exchange();
        EXPECT_EQ(flows(), std::vector(3, value));
    }
    m_sides[1].dispatcher->removeExtension(m_pumps[1]);
}

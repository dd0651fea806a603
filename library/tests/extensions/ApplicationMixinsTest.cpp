/*
 * Exercises the interfaces that tie an extension to an application or make it a simulator module.
 * Joining writes down the calls it receives when its application changes, and Internal only
 * combines two interfaces so that its effect on the node can be read back. The application
 * pointers are made from small numbers, so nothing in these tests may look behind them.
 */
#include "QvData/FieldProducers.h"
#include "RecordedLog.h"
#include "application/QvSimulatorModule.h"
#include "extensions/IApplicationExtension.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/IApplicationSequence.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvExtension.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <stdexcept>
#include <string>

namespace {

/// Applications are told apart by their address only.
QvSim::QvApplication* application(std::uintptr_t number)
{
    return reinterpret_cast<QvSim::QvApplication*>(number);
}

class Joining : public QvSim::IExtension, public QvSim::IApplicationExtension
{
public:
    explicit Joining(QvSim::QvExtension* proxy)
        : IExtension(proxy, 0)
    {
    }

    void onAddToApplication(QvSim::QvApplication* to) override
    {
        // Sign and number form a trace, such as "+1" for joining application 1, which shows the
        // order of the calls as well as their count.
        calls += "+" + std::to_string(reinterpret_cast<std::uintptr_t>(to));
        if (throws) {
            throw std::runtime_error("boom");
        }
    }

    void onRemoveFromApplication(QvSim::QvApplication* from) override
    {
        calls += "-" + std::to_string(reinterpret_cast<std::uintptr_t>(from));
    }

    std::string calls;
    bool throws = false;
};

class Internal : public QvSim::ISimulatorModule, public QvSim::IApplicationInternal
{
public:
    using ISimulatorModule::ISimulatorModule;
};

} // namespace

TEST(IApplicationExtension, LeavesOneApplicationBeforeItJoinsTheNext)
{
    Qv::QvSmartPtr<QvSim::QvExtension> const extension(new QvSim::QvExtension);
    // The extension owns the implementation that is built on it, so there is no delete here.
    auto& joining = *new Joining(extension.get());
    extension->setName("guest");
    joining._setApplication(application(1));
    joining._setApplication(application(1));
    joining._setApplication(application(2));
    joining._setApplication(nullptr);
    // The repeated 1 adds nothing, the change to 2 leaves 1 first, and null only leaves.
    EXPECT_EQ(joining.calls, "+1-1+2-2");

    RecordedLog const log(Qv::eLogWarn);
    joining.throws = true;
    joining._setApplication(application(3));
    // An exception from the callback is logged but does not undo the change of application.
    EXPECT_EQ(joining.getApplication(), application(3));
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "IApplicationExtension: fatal error in 'guest' onAddToApplication [boom]\n");
}

TEST(ISimulatorModule, SetsThePrioritiesThatItIsGiven)
{
    // The starting values of 100 make sure that the 1 and the 3 below come from the module's
    // constructor.
    Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule(100, 100, 100));
    auto& module = *new Internal(node.get(), 1, 2, 3, 0);
    EXPECT_EQ(node->getPreUpdatePriority(), 1);
    EXPECT_EQ(node->getPostUpdatePriority(), 3);
    EXPECT_EQ(module.getApplication(), nullptr);
    EXPECT_EQ(module.getRestoreStatePriority(), 9);

    // Fields may be limited to simulator modules.
    Qv::QvID const& fieldType = QvSim::ISimulatorModule::kFieldTypeId;
    Qv::QvSmartPtr<QvSim::QvExtension> const other(new QvSim::QvExtension);
    EXPECT_EQ(QvData::Types::nameFor(fieldType), "Simulator Module");
    EXPECT_TRUE(QvData::Types::extensionIsInterfaceFieldType(node.get(), fieldType));
    EXPECT_FALSE(QvData::Types::extensionIsInterfaceFieldType(other.get(), fieldType));

    QvSim::QvFactoryKey const key{QvSim::QvUuid::createFromName("key"), "Application", "Type", ""};
    module.setFactoryKey(key);
    EXPECT_EQ(node->getCreationKey().uuid, key.uuid);
    // The type name in the key also becomes the name of the node.
    EXPECT_EQ(node->getName(), "Type");
}

TEST(IApplicationSequence, AsksNobodyOutsideAnApplication)
{
    // Without a proxy there is no application to ask: the request fails, but the question whether
    // a change is allowed gets a yes.
    QvSim::IApplicationSequence sequence(nullptr);
    EXPECT_FALSE(sequence.requestApplicationModeChange(QvSim::eApplicationMode::kSimulating));
    EXPECT_TRUE(sequence.canApplicationModeChange({}, {}));
}

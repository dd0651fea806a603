/*
 * Drives single modules, and a sequence that walks several of them, with an implementation that
 * records its hooks. The fixture's builder pairs a node with such an implementation and hands all
 * of them the same call string, so a test can compare the order of hooks across modules as one
 * text. Exceptions thrown inside hooks are checked through logged warnings, so those tests create
 * the log recorder before making the calls.
 */
#include "application/QvSimulatorModule.h"

#include "Qv/QvConnection.h"
#include "RecordedLog.h"
#include "application/ApplicationContext.h"
#include "application/QvSimulatorModuleSequence.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"
#include "state/QvExtensionState.h"

#include <gtest/gtest.h>

#include <limits>
#include <ostream>
#include <stdexcept>
#include <string>

using QvSim::eApplicationMode;
using QvSim::QvExtension;
using QvSim::QvSimulatorModule;

namespace {

/// Notes its hooks under its name, and throws from them on demand.
class TestModule : public QvSim::ISimulatorModule
{
public:
    // Keeps a reference to the string, not a copy, so the string has to outlive the module.
    TestModule(QvSimulatorModule* proxy, std::string& calls)
        : ISimulatorModule(proxy, 0)
        , m_calls(calls)
    {
    }

    void onPreUpdate(eApplicationMode) override { note("pre"); }

    void onUpdate(eApplicationMode) override { note("up"); }

    void onPostUpdate(eApplicationMode) override { note("post"); }

    void onExtensionAdded(QvExtension*) override { note("added"); }

    // Bypasses note(), so saving and restoring neither show up in the call string nor throw.
    void onStateSave(std::ostream& stream) override { stream << "saved"; }

    // Extraction stops at whitespace, which suffices because the saved text is a single word.
    void onStateRestore(std::istream& stream) override { stream >> restored; }

    std::string restored;
    // Read at each hook call, so a test can switch it on after construction.
    bool throws = false;

private:
    // Records before it throws, so a failing hook still appears in the call string. The name is
    // looked up at call time, which lets make() set it after construction. Each entry ends in a
    // blank, hence the trailing blank in the expected strings.
    void note(char const* hook)
    {
        m_calls += getName() + "." + hook + " ";
        if (throws) {
            throw std::runtime_error("boom");
        }
    }

    std::string& m_calls;
};

// Differs from its base only by the extra interface, so a different clone() result can be put down
// to that interface alone.
struct InternalTestModule : TestModule, QvSim::IApplicationInternal
{
    using TestModule::TestModule;
};

class QvSimulatorModuleTest : public testing::Test
{
protected:
    // Builds a named node with an implementation attached. Modules that leave the priorities at
    // 100 tie with each other in every walk.
    template <class Module = TestModule>
    Qv::QvSmartPtr<QvExtension> make(
        char const* name, std::int32_t pre = 100, std::int32_t up = 100, std::int32_t post = 100)
    {
        auto* const node = new QvSimulatorModule(pre, up, post);
        // Takes hold of the node before the implementation is constructed, so the node is released
        // if that constructor throws.
        Qv::QvSmartPtr<QvExtension> const owner(node);
        implementation = new Module(node, m_calls);
        node->setName(name);
        return owner;
    }

    // Refers to the module made last; each make() overwrites it. Set flags on it before making the
    // next module.
    TestModule* implementation = nullptr;
    std::string m_calls;
};

// The cast is unchecked: pass only handles whose object really is a QvSimulatorModule.
QvSimulatorModule& node(Qv::QvSmartPtr<QvExtension> const& module)
{
    return static_cast<QvSimulatorModule&>(*module);
}

} // namespace

// Both calls must return normally, leaving one warning each. The message names the module and the
// hook, then gives the mode as a number for an update or the name of the added extension.
TEST_F(QvSimulatorModuleTest, AHookThatThrowsEndsAsAWarning)
{
    auto const module = make("engine");
    Qv::QvSmartPtr<QvExtension> const part(new QvExtension);
    part->setName("part");
    implementation->throws = true;
    RecordedLog const log(Qv::eLogWarn);
    node(module).update(eApplicationMode::kPlayback);
    node(module).addExtension(part.get());
    ASSERT_EQ(log.messages().size(), 2u);
    EXPECT_EQ(log.messages()[0].text, "QvSimulatorModule: fatal error in 'engine' onUpdate mode=2 [boom]\n");
    EXPECT_EQ(log.messages()[1].text, "QvSimulatorModule: fatal error in 'engine' onExtensionAdded() 'part' [boom]\n");
}

TEST_F(QvSimulatorModuleTest, WithoutAnImplementationItGetsAPlaceholder)
{
    Qv::QvSmartPtr<QvExtension> const module(new QvSimulatorModule(1, 2, 3));
    // The update also has to store the mode, which is read back below.
    node(module).update(eApplicationMode::kEditing);
    EXPECT_NE(node(module).getISimulatorModule(), nullptr);
    // The placeholder makes the interface pointer non-null, yet it does not count as an
    // implementation.
    EXPECT_FALSE(module->hasImplementation());
    EXPECT_EQ(module->getApplicationMode(), eApplicationMode::kEditing);
}

TEST_F(QvSimulatorModuleTest, ManagedExtensionsAreCountedEachTime)
{
    auto const module = make("engine");
    Qv::QvSmartPtr<QvExtension> const part(new QvExtension);
    auto const manageCount = [&] { return part->getFieldsContainer()->getManageCount(); };

    EXPECT_FALSE(node(module)._removeManagedExtension(part.get()));
    // Two additions need two removals: the count goes from 2 to 1 after the first removal, and the
    // extension is still managed.
    node(module)._addManagedExtension(part.get());
    node(module)._addManagedExtension(part.get());
    EXPECT_EQ(manageCount(), 2);
    EXPECT_TRUE(node(module)._removeManagedExtension(part.get()));
    EXPECT_EQ(manageCount(), 1);
    EXPECT_TRUE(node(module).hasManagedExtension(part.get()));

    node(module)._sortManagedExtensions();
    Qv::QvSmartPtr<QvExtension> const stranger(new QvExtension);
    // Removing an unknown extension after a sort must fail as well and leave the one remaining
    // entry in place.
    EXPECT_FALSE(node(module)._removeManagedExtension(stranger.get()));
    EXPECT_EQ(node(module).getManagedExtensions().size(), 1u);
}

// The local variable hides the node() helper here, so the cast is written out.
TEST_F(QvSimulatorModuleTest, AConnectionThatIsMadeLaterChangesTheOrder)
{
    auto const node = make("module");
    auto& module = static_cast<QvSimulatorModule&>(*node);
    Qv::QvSmartPtr<QvExtension> const sink(new QvExtension), source(new QvExtension);
    // The sink goes in first, so without a connection it also comes first after sorting.
    for (auto const& extension : {sink, source}) {
        QvSim::QvExtensionSorter::instance().addExtension(extension.get());
        module._addManagedExtension(extension.get());
    }
    module._sortManagedExtensions();
    ASSERT_EQ(module.getManagedExtensions()[0], sink);

    auto* const output = source->addOutput("out", QvData::Types::kDoubleType, 0);
    auto* const input = sink->addInput("in", QvData::Types::kDoubleType, 0);
    // Data now flows from source to sink, so the next sort has to move the source ahead although
    // it was added second.
    Qv::QvConnection const connection(output, input, false);
    module._sortManagedExtensions();
    EXPECT_EQ(module.getManagedExtensions()[0], source);
    // The sorter is a shared instance, so the extensions are taken out again to keep them from
    // reaching other tests.
    for (auto const& extension : {sink, source}) {
        QvSim::QvExtensionSorter::instance().removeExtension(extension.get());
    }
}

// What onStateSave() streams ends up in the additional data, and restoring feeds that text back to
// onStateRestore().
TEST_F(QvSimulatorModuleTest, ItsStateHoldsNoFieldValues)
{
    auto const module = make("engine");
    QvSim::QvExtensionState state;
    node(module)._fillState(state);
    EXPECT_EQ(state.getFieldBufferSize(), 8u);
    EXPECT_EQ(state.getAdditionalData(), "saved");
    node(module)._restoreState(state);
    EXPECT_EQ(implementation->restored, "saved");
}

TEST_F(QvSimulatorModuleTest, TheApplicationsOwnModulesAreNeverCloned)
{
    EXPECT_FALSE(make<InternalTestModule>("internal")->clone());

    // An ordinary module does get a clone, which carries over the name and the priority, here 3
    // for the post-update.
    auto const clone = make("engine", 1, 2, 3)->clone();
    ASSERT_TRUE(clone);
    EXPECT_EQ(clone->getName(), "engine");
    EXPECT_EQ(node(clone).getPostUpdatePriority(), 3);
}

// Lower numbers run first and ties keep insertion order. Before the update, app has the minimum
// and b has 49, so both precede a and c at 100, giving app, b, a, c. In the update b has 10000 and
// comes last; afterwards app has the maximum and closes the walk.
TEST_F(QvSimulatorModuleTest, TheSequenceOrdersEachWalkByItsOwnPriorities)
{
    constexpr auto kFirst = std::numeric_limits<std::int32_t>::min();
    constexpr auto kLast = std::numeric_limits<std::int32_t>::max();
    auto const a = make("a");
    auto const b = make("b", 49, 10000, 100);
    auto const c = make("c");
    auto const app = make("app", kFirst, kFirst, kLast);

    QvSim::QvSimulatorModuleSequence sequence;
    for (auto const& module : {a, b, c, app}) {
        EXPECT_TRUE(sequence.insert(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(module)));
        // A second insertion of the same module is refused, so it runs once per walk.
        EXPECT_FALSE(sequence.insert(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(module)));
    }
    EXPECT_FALSE(sequence.insert({}));
    QvSim::ApplicationContext const context;
    sequence.preUpdate(context);
    sequence.update(context);
    sequence.postUpdate(context);
    EXPECT_EQ(m_calls, "app.pre b.pre a.pre c.pre app.up a.up c.up b.up a.post b.post c.post app.post ");

    m_calls.clear();
    EXPECT_TRUE(sequence.remove(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(a)));
    EXPECT_FALSE(sequence.remove(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(a)));
    // Removal keeps the order of the others: app, b, c.
    sequence.preUpdate(context);
    EXPECT_EQ(m_calls, "app.pre b.pre c.pre ");
}

TEST_F(QvSimulatorModuleTest, AModuleThatThrowsDoesNotStopTheWalk)
{
    auto const first = make("first");
    // Has to happen before the second make(), which redirects the pointer to the other module.
    implementation->throws = true;
    auto const second = make("second");
    QvSim::QvSimulatorModuleSequence sequence;
    sequence.insert(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(first));
    sequence.insert(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(second));
    RecordedLog const log(Qv::eLogWarn);
    sequence.update(QvSim::ApplicationContext());
    EXPECT_EQ(m_calls, "first.up second.up ");
    ASSERT_EQ(log.messages().size(), 1u);
    // The warning comes from the sequence itself, unlike the one logged when a node is updated
    // directly.
    EXPECT_EQ(log.messages()[0].text,
        "QvSimulatorModuleSequence::update(QvSim::eApplicationMode) Caught exception while calling "
        "update(QvSim::eApplicationMode) on first: boom\n");
}

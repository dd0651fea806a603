/*
 * Disturbs a configuration from within the notifications that its own work causes. The observers
 * of the pumps, of the activated field and of the watcher all call reachPoint(), which counts down
 * and runs the hook at the chosen point. Each test repeats its scenario with new content and the
 * point moved on by one, until a pass ends with the hook still waiting in m_hook. After each pass
 * the configurations are removed and the pumps must have the values that makeContent() gave them.
 */
#include "ConfiguredApplication.h"

#include <functional>
#include <stdexcept>
#include <string>
#include <utility>

/// Observers of a configuration's changes may change or remove the configuration, or throw. In all cases, when no
/// configuration is left, all extensions have their former values.

namespace {

class ConfigurationHooksTest : public ConfiguredApplication
{
protected:
    using Hook = std::function<void()>;

    ConfigurationHooksTest()
    {
        m_watcher->onChange = [this] { reachPoint(); };
    }

    /// The end of the application is watched, too.
    ~ConfigurationHooksTest() override { m_application = nullptr; }

    /// A configuration with every kind of reference. Each observer that is called reaches one more point, at one of
    /// which the hook runs.
    void makeContent()
    {
        // New pumps are made for each pass, so the observers added to those of an earlier pass do
        // not count for these.
        for (Pump* const pump : {&m_modified, &m_added, &m_removed, &m_last, &m_other}) {
            *pump = makePump("Pump");
            (*pump)->speed.addObserver([this](QvData::FieldBase const&) { reachPoint(); });
        }
        m_night = makeConfiguration("Night");
        m_night->getActivatedField().addObserver([this](QvData::FieldBase const&) { reachPoint(); });
        record(m_night, m_modified, 2);
        record(m_night, m_added, 2);
        // The value is recorded before the action is changed, so this reference adds the pump and
        // also carries the recorded 2.
        m_night->changeAction(m_added.extension, Action::kAddOnActivation);
        m_night->addReference(m_removed.extension, Action::kRemoveOnActivation);
        record(m_night, m_last, 2);
        // Other values than when the changes were recorded, so that deactivating has to restore these.
        for (Pump const& pump : {m_modified, m_added, m_removed, m_last, m_other}) {
            pump->speed = 1;
            pump->size = 1;
        }
    }

    /// Edits the pumps as a user would while the configuration records it.
    void edit()
    {
        // With m_hook empty, reachPoint() does not count, so the edits below use up no points. The
        // hook is put back before update(), whose notifications do count.
        Hook const hook = std::exchange(m_hook, nullptr);
        for (Pump const& pump : {m_modified, m_added, m_last}) {
            auto const* const reference = m_night->_findExtension(pump);
            // The hook may have taken the reference off or left it inactive, and then nothing
            // would record the edit: the 3 would become the pump's own value, and the check for 1
            // at the end would fail.
            if (reference && reference->isActive() &&
                reference->getActionField().getValue() != Action::kRemoveOnActivation) {
                pump->speed = 3;
            }
        }
        m_hook = hook;
        m_application->update();
    }

    // Point 0 is the first notification after this call.
    void callAt(int point, Hook const& hook)
    {
        m_pointsLeft = point;
        m_hook = hook;
    }

    void reachPoint()
    {
        // With a point of 2, two notifications pass and the third runs the hook. m_hook is emptied
        // before the call, so the notifications that the hook causes itself do not start it again.
        if (m_hook && m_pointsLeft-- == 0) {
            std::exchange(m_hook, nullptr)();
        }
    }

    Pump m_modified;
    Pump m_added;
    Pump m_removed;
    Pump m_last;
    // Has no reference in m_night, so that a hook can add one.
    Pump m_other;
    Configuration m_night;
    int m_pointsLeft = 0;
    Hook m_hook;
};

} // namespace

TEST_F(ConfigurationHooksTest, NothingIsLeftBehind)
{
    // The handle from removeReference() goes straight into restoreReference(), so the reference is
    // missing only between the two calls.
    auto const removeAndRestore = [this](Pump const& pump) {
        m_night->restoreReference(m_night->removeReference(pump.extension));
    };
    std::pair<char const*, Hook> const hooks[] = {
        {"the configuration leaves", [this] { m_application->remove(m_night); }},
        {"it leaves and comes back",
            [this] {
                m_application->remove(m_night);
                m_application->add(m_night);
            }},
        {"it is switched off", [this] { m_night->getActivateField() = false; }},
        {"it is switched on", [this] { m_night->getActivateField() = true; }},
        {"a modified extension is taken off", [this] { m_night->removeReference(m_modified.extension); }},
        {"a removed extension is taken off", [this] { m_night->removeReference(m_removed.extension); }},
        {"an added extension is taken off", [this] { m_night->removeReference(m_added.extension); }},
        {"the last extension is taken off", [this] { m_night->removeReference(m_last.extension); }},
        {"a modified extension is taken off and put back", [=, this] { removeAndRestore(m_modified); }},
        {"the last extension is taken off and put back", [=, this] { removeAndRestore(m_last); }},
        {"another extension joins", [this] { m_night->addReference(m_other.extension, Action::kRemoveOnActivation); }},
        {"a modified extension is to be removed",
            [this] { m_night->changeAction(m_modified.extension, Action::kRemoveOnActivation); }},
        {"a removed extension is to be modified",
            [this] { m_night->changeAction(m_removed.extension, Action::kModify); }},
        {"an extension leaves", [this] { m_application->remove(m_last); }},
        {"somebody fails", [] { throw std::runtime_error("hook"); }},
    };
    for (auto const& [name, hook] : hooks) {
        int point = 0;
        // If the hook was not reached at this point, the scenario has no more notifications, and
        // higher points would show nothing new.
        for (bool isCalled = true; isCalled; ++point) {
            SCOPED_TRACE(std::string(name) + " at " + std::to_string(point));
            makeContent();
            callAt(point, hook);
            activate(m_night);
            edit();
            // Changing the action and changing it back gives the hook further points while the
            // configuration is at work. The exception of the failing hook may come out of these
            // calls, and the checks have to hold even then.
            try {
                m_night->changeAction(m_modified.extension, Action::kAddOnActivation);
                m_night->changeAction(m_modified.extension, Action::kModify);
            } catch (std::runtime_error const&) {
            }
            activate(m_night, false);
            // A hook that has run left m_hook empty. One that was not reached is dropped here, so
            // that it cannot run during the checks.
            isCalled = !std::exchange(m_hook, nullptr);

            // Whatever the hook has done, even if the configuration is gone and cannot be
            // activated, no reference may differ from the configuration's state.
            activate(m_night);
            for (auto const* const reference : m_night->getExtensionConfigurations().items()) {
                EXPECT_EQ(reference->isActive(), m_night.isActivated());
            }
            m_application->remove(m_night);
            // One of the hooks removes this pump from the application, and the loop below expects
            // all five to be present.
            m_application->add(m_last);
            for (Pump const& pump : {m_modified, m_added, m_removed, m_last, m_other}) {
                // Neither the recorded 2 nor the edited 3 may be left.
                EXPECT_EQ(pump.speed(), 1);
                EXPECT_EQ(pump->size.getValue(), 1);
                EXPECT_TRUE(isPresent(pump));
                m_application->remove(pump);
            }
        }
        // point is now the number of passes, and the last of them did not reach the hook. More
        // than 8 passes thus mean that the hook ran at 8 points or more, so a scenario that stops
        // notifying does not go unnoticed.
        EXPECT_GT(point, 8) << name;
    }
}

TEST_F(ConfigurationHooksTest, NoTwoConfigurationsModifyAnExtension)
{
    int point = 0;
    for (bool isCalled = true; isCalled; ++point) {
        SCOPED_TRACE(point);
        makeContent();
        Configuration const day = makeConfiguration("Day");
        activate(day);
        // Day is active already and claims m_last while Night is being activated. It is armed only
        // now, so that the activation of Day uses up no points.
        callAt(point, [&] { day->addReference(m_last.extension, Action::kModify); });
        activate(m_night);
        isCalled = !std::exchange(m_hook, nullptr);
        // If Day got the pump, Night's reference must stay inactive and Night must show one error.
        // If Day was refused, or the hook was not reached, Night's reference is active and there
        // is no error.
        bool const isTaken = day->_findExtension(m_last);
        EXPECT_NE(m_night->_findExtension(m_last)->isActive(), isTaken);
        EXPECT_EQ(m_night.extension->getErrorCount(), isTaken ? 1u : 0u);

        m_application->remove(m_night);
        m_application->remove(day);
        for (Pump const& pump : {m_modified, m_added, m_removed, m_last, m_other}) {
            EXPECT_EQ(pump.speed(), 1);
            m_application->remove(pump);
        }
    }
    EXPECT_GT(point, 4);
}

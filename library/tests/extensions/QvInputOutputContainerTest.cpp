/*
 * Exercises the container that holds an extension's field groups and decides when observers hear
 * of changes. The fixture joins one extension, its implementation and a simulating application
 * context, and the tests enter or leave that context to switch between immediate, suppressed and
 * accumulated notifications. Outside an application, in editing mode or while the manage count is
 * positive, observers are called at once; otherwise they wait or hear nothing. The remaining tests
 * follow activation, links to late fields, sorting and the count of observed outputs.
 */
#include "extensions/QvInputOutputContainer.h"

#include "QvData/Proxy.h"
#include "RecordedLog.h"
#include "application/ApplicationContextData.h"
#include "application/ExecuteLaterManager.h"
#include "extensions/IExtension.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionSorter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>
#include <thread>

namespace {

using namespace QvSim;
using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

class Implementation : public IExtension
{
public:
    explicit Implementation(QvExtension* proxy)
        : IExtension(proxy, 1)
        , speed("speed", 0.0, proxy->getInputContainer())
    {
    }

    ~Implementation() override = default;

    void onActive() override
    {
        // Lets a test make activation fail on demand; the counter below is then not raised.
        if (throws) {
            throw std::runtime_error("no power");
        }
        ++activations;
    }

    QvData::Field<double> speed;
    int activations = 0;
    bool throws = false;
};

class QvInputOutputContainer : public testing::Test
{
protected:
    QvInputOutputContainer()
    {
        m_extension->setName("Motor");
        // The context data says simulating, but the extension does not know it until a test hands
        // over m_context. Until then it behaves as one outside any application.
        m_data->m_inApplication = true;
        m_data->m_applicationMode = eApplicationMode::kSimulating;
    }

    bool isSorted() const
    {
        auto const extensions = QvExtensionSorter::instance().getExtensions();
        return std::find(extensions.begin(), extensions.end(), m_extension.get()) != extensions.end();
    }

    Qv::QvSmartPtr<QvExtension> m_extension{new QvExtension};
    // The fixture does not delete the implementation: it belongs to the extension and goes with
    // it, so this pointer dangles once m_extension is reset.
    Implementation* m_implementation = new Implementation(m_extension.get());
    Qv::QvInputOutputContainer& m_fields = *m_extension->getFieldsContainer();
    std::shared_ptr<ApplicationContextData> m_data = std::make_shared<ApplicationContextData>();
    ApplicationContext m_context{m_data};
};

TEST_F(QvInputOutputContainer, HoldsThePartsOfEveryExtensionInTheirOrder)
{
    std::vector<std::string> ids;
    for (auto const* const field : m_fields) {
        ids.emplace_back(field->getID().str());
    }
    EXPECT_THAT(ids, ElementsAre("ExtensionName", "Errors", "Informations", "Inputs", "Outputs", "Parameters"));
    EXPECT_EQ(m_fields.getInputs().getFieldType(), QvData::Types::kInput);
    EXPECT_EQ(m_fields.getOutputs().getFieldType(), QvData::Types::kOutput);
    EXPECT_EQ(m_fields.getParameters().getFieldType(), QvData::Types::kParameter);
    EXPECT_EQ(m_implementation->speed.getOwnerExtension(), m_extension.get());
    EXPECT_EQ(m_implementation->speed.getPath(), "Inputs.speed");
}

TEST_F(QvInputOutputContainer, ObserversHearOfErrorsFromOtherThreadsOnTheThreadOfTheExtension)
{
    std::vector<std::thread::id> heard;
    m_extension->addObserver([&](QvData::FieldBase const&) { heard.push_back(std::this_thread::get_id()); });
    // Joining the thread before the checks makes the outcome definite: the error text can be read
    // at once, yet no observer has run. The list has to be empty on entry, which is why it is
    // cleared between the two uses.
    auto const reportElsewhere = [&](char const* error) {
        std::thread([&] { m_extension->addError(error, false); }).join();
        EXPECT_NE(m_extension->getAllErrors(false).find(error), std::string::npos);
        EXPECT_TRUE(heard.empty());
    };
    reportElsewhere("leaks");
    // An error added on the extension's own thread also lets the waiting notification through, so
    // all calls carry this thread's id.
    m_extension->addError("hot", false);
    EXPECT_THAT(heard, AllOf(Not(IsEmpty()), Each(std::this_thread::get_id())));
    heard.clear();

    auto const later = ExecuteLaterManager::create();
    // In an application the deferred call goes through this manager, so the observers stay silent
    // until its pre-module functions are executed below.
    m_data->m_executeLaterManager = later.get();
    m_data->m_applicationMode = eApplicationMode::kEditing;
    m_fields._setApplicationContext(m_context);
    reportElsewhere("loud");
    later->executeFunctionsInPreModuleSequence();
    EXPECT_THAT(heard, AllOf(Not(IsEmpty()), Each(std::this_thread::get_id())));
    // Errors keep their order of arrival across threads: "leaks" is 0, "hot" is 1 and "loud" is 2.
    EXPECT_EQ(m_fields.getErrors()[2].getValue(), "loud");
    // The context data received only a plain pointer to the manager, and the extension outlives
    // this test body. It therefore leaves the application while the manager still exists.
    m_fields._setApplicationContext(ApplicationContext());
}

TEST_F(QvInputOutputContainer, CallsObserversWhileManagedOrInEditingMode)
{
    int calls = 0;
    m_extension->addObserver([&](QvData::FieldBase const&) { ++calls; });
    m_implementation->speed = 1.0;
    EXPECT_EQ(calls, 1);
    EXPECT_TRUE(m_extension->isActive());

    m_fields._setApplicationContext(m_context);
    // Simulating without a manager makes the extension inactive: the value is stored, but the
    // count of calls stays at 1.
    m_implementation->speed = 2.0;
    EXPECT_EQ(calls, 1);
    EXPECT_FALSE(m_extension->isActive());

    EXPECT_EQ(m_fields._incrementManageCount(), 1);
    EXPECT_EQ(m_fields._incrementManageCount(), 2);
    // Two managers came and one left, so the count is 1 and the extension is still managed. Only
    // the step to 0 silences it again.
    EXPECT_EQ(m_fields._decrementManageCount(), 1);
    m_implementation->speed = 3.0;
    EXPECT_EQ(calls, 2);
    EXPECT_TRUE(m_extension->isActive());

    EXPECT_EQ(m_fields._decrementManageCount(), 0);
    m_implementation->speed = 4.0;
    EXPECT_EQ(calls, 2);
    // The count is not clamped at zero. At -1 the extension is as inactive as at 0, and a single
    // increment from there would not yet make it managed.
    EXPECT_EQ(m_fields._decrementManageCount(), -1);
    EXPECT_FALSE(m_extension->isActive());

    m_data->m_applicationMode = eApplicationMode::kEditing;
    // The manage count is still -1 here, so it is editing mode alone that lets this change
    // through.
    m_fields._setApplicationContext(m_context);
    m_implementation->speed = 5.0;
    EXPECT_EQ(calls, 3);
}

TEST_F(QvInputOutputContainer, CatchesUpWithChangesOnActivation)
{
    m_fields._setApplicationContext(m_context);
    std::vector<double> seen;
    m_implementation->speed.addObserver([&](double speed) { seen.push_back(speed); });
    // Its change is recorded below and the field is removed before activation, so the catch-up
    // must not reach for a field that is gone.
    auto* const shortLived = m_extension->addInput("short-lived", QvData::Types::kDoubleType, 0);

    // From here on changes are remembered per field and not reported. The three assignments to
    // speed leave one pending entry, and activation reports it once with the latest value, 3.0.
    m_fields._setExtensionIsAccumulatingNotifications(true);
    for (double const speed : {1.0, 2.0, 3.0}) {
        m_implementation->speed = speed;
    }
    dynamic_cast<QvData::Field<double>&>(*shortLived) = 1.0;
    m_extension->removeInput("short-lived");
    EXPECT_TRUE(seen.empty());

    m_fields._incrementManageCount();
    m_fields._activate();
    EXPECT_THAT(seen, ElementsAre(3.0));
    EXPECT_EQ(m_implementation->activations, 1);
    // The first activation used up the pending changes, so a second one has nothing to report.
    m_fields._activate();
    EXPECT_THAT(seen, ElementsAre(3.0));
}

TEST_F(QvInputOutputContainer, CatchesUpWithAllChangesAlthoughAnObserverFails)
{
    m_fields._setApplicationContext(m_context);
    QvData::Field<double> power("power", 0.0, m_extension->getInputContainer());
    int calls = 0;
    m_fields._setExtensionIsAccumulatingNotifications(true);
    for (auto* const field : {&m_implementation->speed, &power}) {
        field->addObserver([&](double) {
            ++calls;
            // Both observers throw, and two calls are expected: the exception of the first field
            // must not keep the second from being reported, nor leave the activation.
            throw std::runtime_error("too much");
        });
        *field = 1.0;
    }
    m_fields._incrementManageCount();
    m_fields._activate();
    EXPECT_EQ(calls, 2);
}

TEST_F(QvInputOutputContainer, EndsAnActivationThatFails)
{
    m_implementation->throws = true;
    // The recorder has to exist before the activation, as the log is the only trace of the
    // failure. The exception from onActive ends inside the container and appears as the text in
    // brackets.
    RecordedLog const log;
    m_fields._activate();
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "QvInputOutputContainer: fatal error in 'Motor' onActive. [no power]\n");
}

TEST_F(QvInputOutputContainer, RefreshesNewFieldsOnceTheExtensionIsInAnApplication)
{
    std::vector<std::string> refreshed;
    m_extension->addObserver([&](QvData::FieldBase const& field) { refreshed.emplace_back(field.getID().str()); });
    // Drops whatever was recorded up to here, so that the checks see only what the new field
    // causes.
    refreshed.clear();
    m_extension->addInput("added", QvData::Types::kDoubleType, QvExtension::kLastIndex);
    EXPECT_TRUE(refreshed.empty());

    m_data->m_applicationMode = eApplicationMode::kEditing;
    m_fields._setApplicationContext(m_context);
    // The report names the container that gained the field and not the field itself.
    EXPECT_THAT(refreshed, ElementsAre("Inputs"));
}

TEST_F(QvInputOutputContainer, ReportsFieldsThatCameWhileItRested)
{
    struct Case
    {
        char const* cause;
        std::function<void(Qv::QvInputOutputContainer&)> awake;
    };
    // The order matters: the first case takes its manage count back and leaves the extension at
    // rest, while editing mode stays switched on and so has to come last.
    Case const cases[] = {
        {"a module manages it",
            [](auto& fields) {
                fields._incrementManageCount();
                fields._activate();
                fields._decrementManageCount();
            }},
        {"editing mode", [](auto& fields) { fields.setApplicationModeIsEditing(true); }},
    };
    m_fields._setApplicationContext(m_context);
    for (Case const& tested : cases) {
        SCOPED_TRACE(tested.cause);
        Qv::QvSmartPtr<QvExtension> const source(new QvExtension);
        QvData::Proxy proxy("proxy", QvData::Types::kUnknownType, source->getInputContainer());
        // The link names a field by path before that field exists. Adding the field to a resting
        // extension does not resolve the link; waking the extension does.
        proxy.addLink(QvContentReference(m_extension.get()), "Inputs.late");
        auto* const late = m_extension->addInput("late", QvData::Types::kDoubleType, QvExtension::kLastIndex);
        EXPECT_EQ(proxy.getLinks()[0].getField(), nullptr);
        tested.awake(m_fields);
        EXPECT_EQ(proxy.getLinks()[0].getField(), late);
        // The next case needs a link without a target again, so the field must not survive this
        // round.
        m_extension->removeInput("late");
    }
}

TEST_F(QvInputOutputContainer, IsSortedWhileInAnApplication)
{
    EXPECT_FALSE(isSorted());
    m_fields._setApplicationContext(m_context);
    EXPECT_TRUE(isSorted());
    m_fields._setApplicationContext(ApplicationContext());
    EXPECT_FALSE(isSorted());

    // The extension also leaves the sorter when its application has ended before.
    m_fields._setApplicationContext(m_context);
    // Ending the application first means that the destructor cannot rely on it to find out whether
    // the extension is still sorted.
    m_data->m_inApplication = false;
    m_extension = nullptr;
    EXPECT_FALSE(isSorted());
}

class OutputCounter : public Qv::QvInputOutputContainer::OutputObserverListener
{
public:
    void onOutputObserversCountChanged(QvExtension*, std::int32_t count) override { counts.push_back(count); }

    std::vector<int> counts;
};

TEST_F(QvInputOutputContainer, CountsObservedOutputs)
{
    OutputCounter counter;
    m_fields.registerOutputObserverListener(&counter);
    auto* const output = m_extension->addOutput("power", QvData::Types::kDoubleType, 0);
    auto const first = output->addObserver([](QvData::FieldBase const&) {});
    auto const second = output->addObserver([](QvData::FieldBase const&) {});
    first.destroy();
    second.destroy();
    // What counts is outputs with observers, not observers. The second observer changes nothing,
    // and neither does removing the first, so one output gives just 1 and then 0.
    EXPECT_THAT(counter.counts, ElementsAre(1, 0));

    RecordedLog const log;
    // Going below zero is logged and not passed to the listener, whose list keeps its two entries.
    m_fields.decrementOutputObserversCount();
    EXPECT_EQ(counter.counts.size(), 2u);
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "Output observers are negative for Motor");
}

TEST_F(QvInputOutputContainer, DoesNotRememberAFieldThatItsObserversRemoved)
{
    QvData::Container& inputs = m_fields.getInputs();
    auto* const gear = static_cast<QvData::Field<int>*>(inputs.addField("gear", QvData::Types::kIntegerType));
    m_fields._setExtensionIsAccumulatingNotifications(true);
    // The observer removes the field in the middle of its own change notification. The container
    // must not put the field on its pending list afterwards.
    inputs.addObserver([&](QvData::FieldBase const& field) { inputs.removeField(field.getID()); });
    *gear = 3;
    // Only speed is left, which shows that the observer did run.
    EXPECT_EQ(inputs.size(), 1u);
    // There is no value to compare: a remembered gear would make this call touch a destroyed
    // field.
    m_fields._activate();
}

} // namespace

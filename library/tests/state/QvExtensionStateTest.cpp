/*
 * Captures the state of extensions, changes or destroys them, and checks what a restore brings
 * back. A state holds values and finds its extension again by itself, so the tests cover both
 * sides: values in fields and outside them, and extensions that are replaced, reloaded or gone.
 * Several tests attach observers that throw, remove the extension or capture anew, because setting
 * a field during a restore runs such code midway.
 */
#include "state/QvExtensionState.h"

#include "../objects/TestContent.h"
#include "RecordedLog.h"
#include "extensions/QvInputOutputContainer.h"
#include "state/QvSimulationState.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>

using namespace QvSim;
using namespace TestContent;

TEST(QvExtensionState, IsACopyOfItsOwnThatFitsAnyExtensionOfTheType)
{
    auto const source = makePump("source");
    pumpOf(source.get()).speed = 1.0;
    QvExtensionState const state(source.get());
    std::unique_ptr<QvExtensionState> const copy(state.clone());
    pumpOf(source.get()).speed = 2.0;
    // The clone is captured anew at 2.0 while the original keeps 1.0, which shows that they share
    // no values. Passing null to loadState then changes neither the clone's values nor its
    // extension.
    copy->load();
    copy->loadState(nullptr);

    auto const other = makePump("other");
    state.restore(other.get());
    EXPECT_EQ(pumpOf(other.get()).speed.getValue(), 1.0);
    copy->restore(other.get());
    EXPECT_EQ(pumpOf(other.get()).speed.getValue(), 2.0);
    // Restoring into another extension does not rebind the state: it still belongs to the source.
    EXPECT_EQ(copy->getExtension(), source.get());
    state.restore();
    EXPECT_EQ(pumpOf(source.get()).speed.getValue(), 1.0);
}

TEST(QvExtensionState, IsRestoredAsAWholeAlthoughAnObserverFails)
{
    auto const extension = makePump("pump");
    Pump& pump = pumpOf(extension.get());
    QvExtensionState const state(extension.get());
    for (QvData::Field<double>* const field : {&pump.speed, &pump.flow}) {
        // The observers throw at 0.0, the captured value, so setting 1.0 below passes and only the
        // restore fails.
        field->addObserver([](double value) {
            if (value == 0.0) {
                throw std::runtime_error("The pump has stopped.");
            }
        });
    }
    std::function<void()> const ways[] = {[&] { state.restore(); }, [&] { state.restorePositionsAndOutputs(); }};
    for (auto const& restore : ways) {
        pump.speed = 1.0;
        pump.flow = 1.0;
        pump.temperature = 50;
        EXPECT_ANY_THROW(restore());
        // The exception reaches the caller, but not before the remaining values are back: flow
        // returns from 1.0 to 0.0 and the temperature from 50 to 20.
        EXPECT_EQ(pump.flow.getValue(), 0.0);
        EXPECT_EQ(pump.temperature, 20);
    }
}

/// A later version of a plug-in may keep a number as one of another type.
TEST(QvExtensionState, NumbersFitFieldsOfOtherNumbers)
{
    auto const former = makePump("former");
    auto const present = makePump("present");
    former->addParameter("power", QvData::Types::kIntegerType, QvExtension::kLastIndex)->setValue(5);
    auto& power = *present->addParameter("power", QvData::Types::kDoubleType, QvExtension::kLastIndex);
    // The parameters are matched by name, and the integer 5 arrives in the double field as 5.0.
    QvExtensionState(former.get()).restore(present.get());
    EXPECT_EQ(power.getValue<double>(), 5.0);
}

TEST(QvExtensionState, OfAnExtensionThatIsGoneRestoresNothing)
{
    Qv::QvSmartPtr<QvExtension> extension(new QvExtension);
    QvExtensionState const state(extension.get());
    EXPECT_EQ(state.getRestorePriority(), 8);
    EXPECT_EQ(state.getAdditionalData(), "");
    // The name is given after the capture, so the messages below still show the empty name that
    // the state knows.
    extension->setName("Crane");
    extension = nullptr;
    EXPECT_EQ(state.getExtension(), nullptr);

    RecordedLog const log;
    state.restore();
    state.restorePositionsAndOutputs();
    ASSERT_EQ(log.messages().size(), 2u);
    EXPECT_EQ(log.messages()[0].text, "QvExtensionState: cannot find object '' to restore state to.\n");
    EXPECT_EQ(log.messages()[1].text, "QvInputOutputInterfaceState: cannot find object '' to restore state to.\n");
}

TEST(QvExtensionState, OfAReplacedExtensionBelongsToTheOneInItsPlace)
{
    auto const replaced = makePump("replaced");
    auto const replacing = makePump("replacing");
    QvExtensionState const before(replaced.get());
    // A state captured before the replacement follows to the new extension, while one captured
    // afterwards stays with the extension it was made from.
    QvContentRegistry::replaceExtension(replaced.get(), replacing.get());
    QvExtensionState const after(replaced.get());
    EXPECT_EQ(before.getExtension(), replacing.get());
    EXPECT_EQ(after.getExtension(), replaced.get());
}

TEST(QvExtensionState, FindsContentThatIsLoadedAgain)
{
    for (bool const getsNewID : {false, true}) {
        auto pump = makePump("pump");
        QvSimulationState captured;
        captured.add({pump.get(), pump.get()});
        // The second round changes the ID after the capture; the state must then find the pump by
        // the new ID, not by the captured one.
        if (getsNewID) {
            pump->_setContentID(QvContentID::createUnique());
        }
        QvContentID const id = pump->getContentID();
        // The first pump has to be gone before its ID is given to the next, so that only the new
        // one can be found.
        pump = nullptr;
        auto const again = makePump("pump");
        again->_setContentID(id);
        for (auto const& state : captured.getExtensionStates()) {
            EXPECT_EQ(state->getExtension(), again.get()) << getsNewID;
        }
    }
}

TEST(QvExtensionState, PointersAtMissingContentGoOnWaitingForIt)
{
    auto const pump = makePump("pump");
    auto missing = makePump("missing");
    auto& target = pumpOf(pump.get()).target;
    QvExtensionState const withoutTarget(pump.get());
    QvContentID const id = missing->getContentID();
    target = missing.get();
    // With its extension gone, the field still holds the ID. Restoring must write that ID back and
    // not null, or the pointer could not be resolved once the content returns.
    missing = nullptr;
    QvExtensionState const state(pump.get());
    state.restore();
    EXPECT_EQ(target.getContentId(), id);
    // This state was captured with no target, so here the waiting ID is cleared.
    withoutTarget.restore();
    EXPECT_TRUE(target.getContentId().isNull());
}

TEST(QvExtensionState, RestoresAnExtensionThatLeavesTheContentMeanwhile)
{
    auto const box = makeBox("box");
    auto pump = makePump("pump");
    box->add(pump);
    pumpOf(pump.get()).speed = 1.0;
    QvExtensionState const state(pump.get());
    pumpOf(pump.get()).speed = 2.0;
    // Restoring the speed removes the pump from its box. As the test drops its own pointer next,
    // the restore itself has to keep the extension alive until it is done.
    pumpOf(pump.get()).speed.addObserver([&](QvData::FieldBase const&) { box->remove(box->getExtension(0)); });
    pump = nullptr;
    state.restore();
    EXPECT_EQ(box->getExtensionCount(), 0u);
    EXPECT_EQ(state.getExtension(), nullptr);
}

TEST(QvExtensionState, MayBeCapturedAnewWhileItIsRestored)
{
    auto const pump = makePump("pump");
    QvData::FieldBase& last =
        *pump->addParameter(Qv::QvID("last"), QvData::Types::kStringType, QvExtension::kLastIndex);
    pumpOf(pump.get()).speed = 1.0;
    last.setValue(std::string("captured"));
    QvExtensionState state(pump.get());
    pumpOf(pump.get()).speed = 2.0;
    last.setValue(std::string(100000, 'x'));
    // Setting the speed captures anew in the middle of the restore, when the last field still
    // holds the 100000 characters. The running restore must go on with the values it began with,
    // hence "captured".
    pumpOf(pump.get()).speed.addObserver([&](QvData::FieldBase const&) { state.load(); });
    state.restore();
    EXPECT_EQ(last.toString(), "captured");
    state.setFieldBufferSize(~std::uint64_t(0)); // as a damaged file may say
    state.restore();
    // The long string comes from the capture that the observer made during the first restore.
    EXPECT_EQ(last.toString().size(), 100000u);
}

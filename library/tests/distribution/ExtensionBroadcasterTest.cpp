/*
 * Checks how extensions are copied between processes, with a single process playing both sides. A
 * test takes a payload from the broadcaster, changes or drops the local content, and hands the
 * payload back to the event handlers as if it had come over the network. Other tests count the
 * events that land in the in-memory channel. Payloads have to be taken while the content still
 * exists, and events of the preparation are discarded before the ones of interest are counted.
 */
#include "distribution/ExtensionBroadcaster.h"

#include "../application/TestApplication.h"
#include "../events/InMemoryNetwork.h"
#include "../extensions/ErrorReports.h"
#include "../objects/TestContent.h"
#include "DecimalCommas.h"
#include "QvPlatform/Clock.h"
#include "QvPlatform/Process.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "events/EventManager.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/RegisterType.h"
#include "objects/QvContentRegistry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <iterator>
#include <stdexcept>

using namespace QvSim;
using namespace TestContent;

namespace {

/// A pump with private data.
class Tank : public Pump
{
public:
    static inline QvFactoryKey const kKey{QvUuid("0a4c62a1-0d4b-4e54-8f3c-5b3a1e1f7a09"), "Test", "Tank", ""};

    using Pump::Pump;

    // The private data is the level as plain text. Loading throws if no number can be read, so a
    // payload that lost this part does not pass for level 0.
    void onSaving(std::ostream& stream) override { stream << level; }

    void onLoaded(std::istream& stream, int) override
    {
        if (!(stream >> level)) {
            throw std::runtime_error("no level");
        }
    }

    int level = 0;
};

/// A site with two tanks, in an application. What it sends comes back to the same process.
class ExtensionBroadcasterTest : public testing::Test
{
protected:
    using Implementation = ExtensionBroadcasterImplementation;

    ExtensionBroadcasterTest()
    {
        // The fixture is constructed for each test, but the factory keeps its types for the whole
        // process, so the type is registered the first time only.
        if (!QvExtensionFactory::isValid(Tank::kKey)) {
            registerType<QvExtension, Tank>(Tank::kKey);
        }
        m_site = makeBox("Site");
        m_site->_setDefinitionFileName("site.object");
        m_application->add(m_site.get());
        addTank("First", 1);
        addTank("Second", 2);
    }

    Qv::QvSmartPtr<QvExtension> addTank(char const* name, int level)
    {
        auto const extension = QvExtensionFactory::create(Tank::kKey);
        extension->setName(name);
        setLevel(extension.get(), level);
        m_site->add(extension);
        return extension;
    }

    // Stores the same number as private data and in a field, so that expectLevel can tell whether
    // both have arrived. The level comes first: an observer of speed may throw, and the level is
    // set by then. An extension that is not a Tank ends in std::bad_cast.
    static void setLevel(QvExtension* extension, int level)
    {
        auto& tank = dynamic_cast<Tank&>(pumpOf(extension));
        tank.level = level;
        tank.speed = static_cast<double>(level);
    }

    static void expectLevel(QvExtension* extension, int level)
    {
        auto const* const tank = implementationAs<Tank>(extension);
        ASSERT_TRUE(tank);
        EXPECT_EQ(tank->level, level);
        EXPECT_EQ(tank->speed.getValue(), level);
    }

    ExtensionBroadcasterImplementation& broadcaster()
    {
        return *m_application->getApplicationContext().getData()->m_extensionBroadcaster;
    }

    /// Takes the site out of this process, as if it had been made on another one only.
    void forgetSite()
    {
        m_application->remove(m_site.get());
        m_site = nullptr;
    }

    // Returns the first extension of the application, not necessarily what the payload describes:
    // after the push of a tank it is the site around it. Null means that the application is empty,
    // or that its first extension is no object.
    QvObject* receive(std::vector<std::uint8_t> const& payload)
    {
        broadcaster()._onPushExtension(EventData(payload));
        return m_application->getExtensionCount() > 0 ? m_application->getExtension(0)->toObject() : nullptr;
    }

    /// The ids of the broadcaster's events that went out since the last call.
    std::vector<EventId> takeSent()
    {
        // The update hands the waiting events to the channel. Taking the batches empties it, so
        // the next call starts from nothing. Events with other ids are dropped without notice.
        m_application->update();
        std::vector<EventId> ids;
        for (auto const& batch : std::exchange(m_network.channel().batches, {})) {
            for (QvSimEvent const& event : batch) {
                EventId const id(event.ID());
                if (id == Implementation::kPushExtensionEvent || id == Implementation::kBringExtensionEvent ||
                    id == Implementation::kPopExtensionEvent || id == Implementation::kUpdateExtensionIdEvent) {
                    ids.push_back(id);
                }
            }
        }
        return ids;
    }

    // Members are constructed in this order and destroyed in reverse: the clock is there before
    // the application and outlives it, and the network goes first.
    QvPlatform::ManualClock m_clock;
    TestApplication m_application;
    Qv::QvSmartPtr<QvObject> m_site;
    InMemoryNetwork m_network;
};

} // namespace

TEST_F(ExtensionBroadcasterTest, MakesTheSameContentOnTheOtherProcess)
{
    QvExtension* const first = m_site->getExtension(0);
    // This input does not belong to the type, so creating a Tank on the other side is not enough
    // to get it back.
    first->addInput("added", QvData::Types::kIntegerType, QvExtension::kLastIndex)->setValue(7);
    QvContentID const siteID = m_site->getContentID();
    QvContentID const firstID = first->getContentID();
    setLevel(first, 1234567);
    // The locale object lives just as long as the payload is being written. Reading happens after
    // it is gone, so the text of 1234567 must not depend on the locale of the sender.
    auto const payload = [&] {
        DecimalCommas const localeOfThisHost;
        return broadcaster()._getPushData(m_site.get());
    }();
    forgetSite();

    QvObject* const site = receive(payload);
    ASSERT_TRUE(site);
    EXPECT_EQ(site->getName(), "Site");
    EXPECT_EQ(site->getContentID(), siteID);
    EXPECT_EQ(site->getCreationKey(), Box::kKey);
    EXPECT_STREQ(site->getDefinitionFileName().c_str(), "site.object");
    ASSERT_EQ(site->getExtensionCount(), 2u);
    EXPECT_EQ(site->getExtension(0)->getContentID(), firstID);
    EXPECT_EQ(site->getExtension(0)->getInput("added").getValue<int>(), 7);
    expectLevel(site->getExtension(0), 1234567);
    expectLevel(site->getExtension(1), 2);
    EXPECT_FALSE(broadcaster().popExtension(site)); // only who pushed it may
}

/// As a process has it that joins while the content is still on its way.
TEST_F(ExtensionBroadcasterTest, WhatIsPushedWaitsForItsOwnerUnlessOneOfThemGoes)
{
    QvContentID const siteID = m_site->getContentID();
    QvContentID const firstID = m_site->getExtension(0)->getContentID();
    QvContentID const nextID = QvContentID::createUnique();
    // Both payloads are made while the tank is still in its site, since the application is emptied
    // right after.
    auto const first = broadcaster()._getPushData(m_site->getExtension(0));
    auto const end = broadcaster()._getPopData(m_site->getExtension(0));
    m_site = nullptr;
    m_application->removeAllExtensions();

    struct Case
    {
        char const* name;
        std::function<void()> happen;
        /// By their raw ids, which do not tell the file of the owner.
        std::vector<std::pair<std::uint64_t, std::uint64_t>> expected;
    };
    // Each case is one thing that may happen between the push and the arrival of the owner. The
    // tank is expected to turn up if nothing happens or if it merely gets another id. In the other
    // cases the waiting push has to be dropped.
    std::vector<Case> const cases{{"nothing", [] {}, {firstID.getRawIDAsWords()}},
        {"the pushed one goes", [&] { broadcaster()._onPopExtension(EventData(end)); }, {}},
        {"the owner goes", [&] { broadcaster()._forgetOwner(siteID); }, {}},
        {"this process announces itself", [&] { broadcaster().forgetWaitingPushes(); }, {}},
        {"the pushed one gets another id",
            [&] {
                // The message is four 64-bit words: low and high of the former id, then low and
                // high of the new one.
                EventData update;
                for (auto const& [low, high] : {firstID.getRawIDAsWords(), nextID.getRawIDAsWords()}) {
                    update << low << high;
                }
                broadcaster()._onUpdateId(update);
            },
            {nextID.getRawIDAsWords()}}};
    for (Case const& test : cases) {
        SCOPED_TRACE(test.name);
        // The application is empty, so null tells that the tank was not added anywhere without its
        // owner.
        EXPECT_FALSE(receive(first));
        test.happen();
        // The host reads the owner from a file: that is a part of its id.
        QvContentID id = siteID;
        id.setFile("site.object");
        auto const site = makeBox("Site");
        site->_setContentID(id);
        // An owner with the right id is not enough: as long as it is outside the application, an
        // update must leave it empty. The tank comes with the update after the add.
        m_application->update();
        EXPECT_EQ(site->getExtensionCount(), 0u); // it may still be loading
        m_application->add(site.get());
        m_application->update();
        std::vector<std::pair<std::uint64_t, std::uint64_t>> present;
        for (std::size_t i = 0; i < site->getExtensionCount(); ++i) {
            present.push_back(site->getExtension(i)->getContentID().getRawIDAsWords());
        }
        EXPECT_EQ(present, test.expected);
        m_application->remove(site.get());
        // Every case uses the same owner id, so a push left over from one case would show up in
        // the next.
        broadcaster().clear();
    }
}

TEST_F(ExtensionBroadcasterTest, AWaitingPushDoesNotComeAfterANewerOne)
{
    auto const older = broadcaster()._getPushData(m_site->getExtension(0));
    setLevel(m_site->getExtension(0), 5);
    auto const newer = broadcaster()._getPushData(m_site->getExtension(0));
    auto const site = makeBox("Site");
    QvContentID const siteID = m_site->getContentID();
    m_site = nullptr;
    m_application->removeAllExtensions();
    site->_setContentID(siteID);

    // The older payload has level 1 and starts to wait, as its owner is missing.
    EXPECT_FALSE(receive(older));
    m_application->add(site.get());
    // There is deliberately no update between adding the owner and this push: the older one is
    // still waiting when the newer one arrives. Afterwards there must be one tank with level 5,
    // neither a second one nor one set back to 1.
    receive(newer);
    m_application->update();
    ASSERT_EQ(site->getExtensionCount(), 1u);
    expectLevel(site->getExtension(0), 5);
}

TEST_F(ExtensionBroadcasterTest, WhoHasAnExtensionKeepsItWhenItIsBroughtToANewcomer)
{
    QvExtension* const first = m_site->getExtension(0);
    // What is brought is the push data followed by the number of the process it is meant for, as
    // 32 bits. Both payloads below are made at level 1, before the tank is set to 5.
    auto const bring = [&](std::int32_t process) {
        EventData data(broadcaster()._getPushData(first));
        data << static_cast<std::uint32_t>(process);
        return data;
    };
    std::int32_t const self = Process::getProcessID();
    EventData const forMe = bring(self);
    EventData const forAnother = bring(self + 1);
    setLevel(first, 5);
    // Meant for another process, this leaves the present tank at 5. The same content addressed to
    // this process sets it back to 1.
    broadcaster().onBringExtension(forAnother);
    expectLevel(first, 5);
    broadcaster().onBringExtension(forMe);
    expectLevel(first, 1);

    // A process that has not heard yet that the extension was popped still brings it.
    EventData const pop(broadcaster()._getPopData(first));
    m_site->remove(first);
    broadcaster()._onPopExtension(pop);
    // The pop is remembered for a while, so this late arrival is ignored and just the second tank
    // remains. Once the clock has moved on by 61, the same payload is accepted and the tank is
    // appended at index 1.
    broadcaster().onBringExtension(forAnother);
    EXPECT_EQ(m_site->getExtensionCount(), 1u);
    m_clock.advance(61);
    broadcaster().onBringExtension(forAnother);
    ASSERT_EQ(m_site->getExtensionCount(), 2u);
    expectLevel(m_site->getExtension(1), 1);
    // Two processes may bring the same extension: the newcomer has the first one's.
    setLevel(m_site->getExtension(1), 5);
    // Before the pop the same payload overwrote the level. Now the tank has already been brought
    // once, and a further one must not undo the 5.
    broadcaster().onBringExtension(forMe);
    expectLevel(m_site->getExtension(1), 5);
}

TEST_F(ExtensionBroadcasterTest, WhoeverAdoptsAnExtensionBringsItToOthersAndMayPopIt)
{
    auto const payload = broadcaster()._getPushData(m_site.get());
    forgetSite();
    QvObject* const site = receive(payload);
    // Having received the site does not give the right to pop it; adopting it does.
    EXPECT_FALSE(broadcaster().popExtension(site));
    takeSent();
    EXPECT_TRUE(broadcaster().adoptExtension(site));
    broadcaster()._onNewNetworkApplicationAdded(EventData() << 1u);
    EXPECT_TRUE(broadcaster().popExtension(site));
    // One event for each call: adopting brings the site to the others, the newcomer is brought it
    // as well, and then it is popped.
    EXPECT_THAT(takeSent(), testing::ElementsAre(Implementation::kBringExtensionEvent,
                                Implementation::kBringExtensionEvent, Implementation::kPopExtensionEvent));
}

TEST_F(ExtensionBroadcasterTest, DescribesContentWhileAnotherThreadReportsItsErrors)
{
    ErrorReports const reports(*m_site);
    // A clash between describing and reporting depends on timing, so a single pass would prove
    // little.
    for (int i = 0; i < 1000; ++i) {
        ASSERT_FALSE(broadcaster()._getPushData(m_site.get()).empty());
    }
}

TEST_F(ExtensionBroadcasterTest, BringsAPresentCopyUpToDate)
{
    // These references keep the tanks alive while they are out of the site, and let the test check
    // that the very same objects were updated.
    Qv::QvSmartPtr<QvExtension> const first(m_site->getExtension(0));
    Qv::QvSmartPtr<QvExtension> const second(m_site->getExtension(1));
    first->addInput("added", QvData::Types::kIntegerType, QvExtension::kLastIndex)->setValue(7);
    auto const payload = broadcaster()._getPushData(m_site.get());

    first->removeInput("added");
    // An input of the same name but of another type: setting its value would not do, it has to
    // become an integer again.
    first->addInput("added", QvData::Types::kContainerType, QvExtension::kLastIndex);
    first->addInput("extra", QvData::Types::kIntegerType, QvExtension::kLastIndex);
    setLevel(first.get(), 10);
    setLevel(second.get(), 20);
    second->setName("Renamed");
    m_site->remove(first.get());
    m_site->add(first.get()); // behind the other one

    receive(payload);
    expectLevel(first.get(), 1);
    expectLevel(second.get(), 2);
    // The name in the payload is "Second". A copy that is present keeps its own name, although its
    // level and inputs follow the payload.
    EXPECT_EQ(second->getName(), "Renamed");
    EXPECT_EQ(first->getInput("added").getValue<int>(), 7);
    EXPECT_FALSE(first->getInput("extra").isValid());
    EXPECT_EQ(m_site->getExtensionCount(), 2u);
}

TEST_F(ExtensionBroadcasterTest, PutsBackIntoItsOwnerWhatWasPoppedAndIsStillHeld)
{
    // Holding the tank keeps it alive after the pop. The push then has to find this object by its
    // id and put it back, rather than make a second one.
    Qv::QvSmartPtr<QvExtension> const part(m_site->getExtension(0));
    auto const payload = broadcaster()._getPushData(part.get());
    broadcaster()._onPopExtension(EventData(broadcaster()._getPopData(part.get())));
    ASSERT_FALSE(part->getOwner());
    broadcaster()._onPushExtension(EventData(payload));
    EXPECT_EQ(part->getOwner(), m_site.get());
}

/// Other processes name content by its raw id. References in the document name its file, too, or the instance around
/// it.
TEST_F(ExtensionBroadcasterTest, WhatComesBackIsFoundByReferencesInItsDocument)
{
    // The file becomes part of the site's id before any reference is taken, so that the ids in the
    // payload and those in references differ in form.
    QvContentID id = m_site->getContentID();
    id.setFile("site.object");
    m_site->_setContentID(id);
    auto const cabinet = makeBox("Cabinet");
    cabinet->add(makePump("Part").get());
    m_site->add(cabinet->instantiate().get());
    // The payload is made before the removal. What comes back is appended, which is why the last
    // extension is returned.
    auto const cutAndPaste = [&](QvExtension* extension) {
        auto const payload = broadcaster()._getPushData(extension);
        m_site->remove(extension);
        broadcaster()._onPushExtension(EventData(payload));
        return m_site->getExtension(m_site->getExtensionCount() - 1);
    };

    auto& target = pumpOf(m_site->getExtension(1)).target;
    target = m_site->getExtension(0);
    QvExtension const* const tank = cutAndPaste(m_site->getExtension(0));
    EXPECT_EQ(target.getValue(), tank);
    // The order was First, Second, instance. Cutting the first one made it Second, instance,
    // First, so the instance is now at index 1.
    QvObject const* instance = m_site->getExtension(1)->toObject();
    target = instance->getExtension(0);
    instance = cutAndPaste(m_site->getExtension(1))->toObject();
    // The reference pointed into the instance that was cut. It has to lead to the part of the new
    // instance, found by way of the instance around it.
    EXPECT_EQ(target.getValue(), instance->getExtension(0));
}

TEST_F(ExtensionBroadcasterTest, BringsAllThatIsThereAlsoWhenAnObserverThrows)
{
    struct Valve : Tank
    {
        explicit Valve(QvExtension* proxy)
            : Tank(proxy)
        {
            // Throws at each change of speed, also when a received value is set on the other side.
            speed.addObserver([](QvData::FieldBase const&) { throw std::runtime_error("too fast"); });
        }
    };

    QvFactoryKey const key{QvUuid(), "Test", "Valve", ""};
    registerType<QvExtension, Valve>(key);
    m_application->_setApplicationMode(eApplicationMode::kEditing);
    m_site->add(QvExtensionFactory::create(key));
    // The exception comes after the level was stored. The flow set next belongs to the payload
    // too, and must arrive although setting the speed throws before it.
    EXPECT_THROW(setLevel(m_site->getExtension(2), 3), std::runtime_error);
    pumpOf(m_site->getExtension(2)).flow = 4;
    auto const payload = broadcaster()._getPushData(m_site.get());
    forgetSite();

    QvObject* const site = receive(payload);
    ASSERT_TRUE(site);
    ASSERT_EQ(site->getExtensionCount(), 3u);
    expectLevel(site->getExtension(2), 3);
    EXPECT_EQ(pumpOf(site->getExtension(2)).flow.getValue(), 4);
}

TEST_F(ExtensionBroadcasterTest, LeavesOutWhatNoPluginProvides)
{
    QvFactoryKey const missingExtension{QvUuid(), "Test", "Missing", ""};
    QvFactoryKey const missingObject{QvUuid(), "Test", "Missing Object", ""};
    auto const addUnknown = [&](bool isObject) {
        Qv::QvSmartPtr<QvExtension> const unknown(isObject ? new QvObject : new QvExtension);
        unknown->_setCreationKey(isObject ? missingObject : missingExtension);
        m_site->add(unknown.get());
    };
    using Objects = std::array<bool, 2>;
    // Unknown content stands between two tanks and at the end, as extension or as object, in all
    // four combinations. Reading must skip each of them without losing its place: First, Second,
    // unknown, Third, unknown has to come back as three tanks with levels 1, 2 and 3.
    for (auto const [middle, last] : {Objects{false, false}, {false, true}, {true, false}, {true, true}}) {
        addUnknown(middle);
        addTank("Third", 3);
        addUnknown(last);
        auto const payload = broadcaster()._getPushData(m_site.get());
        forgetSite();
        // The received copy takes the place of the site for the next round. Removing its third
        // tank below brings it back to the two it started with.
        m_site = receive(payload);
        ASSERT_TRUE(m_site);
        ASSERT_EQ(m_site->getExtensionCount(), 3u);
        EXPECT_TRUE(broadcaster().isPartial(m_site.get()));
        EXPECT_STREQ(m_site->getDefinitionFileName().c_str(), "site.object");
        for (int i = 0; i < 3; ++i) {
            expectLevel(m_site->getExtension(i), i + 1);
        }
        m_site->remove(m_site->getExtension(2));
    }
}

TEST_F(ExtensionBroadcasterTest, MakesNothingFromADamagedPayload)
{
    auto payload = broadcaster()._getPushData(m_site.get());
    forgetSite();
    // Payloads cut off after 0, 7, 14 and so on bytes must yield nothing. The complete one is
    // never reached.
    for (std::size_t size = 0; size < payload.size(); size += 7) {
        EXPECT_FALSE(broadcaster()._processPushEvent({payload.begin(), payload.begin() + size})) << size;
    }
    // Lengths and counts of what names the extensions.
    for (std::size_t place = 32; place < 400; ++place) {
        auto damaged = payload;
        // Eight bytes of 0xFF slide over the payload byte by byte. No result is checked, as some
        // places may do no harm: the call just has to return. The last fill ends at byte 406, so
        // the payload must have at least 407 bytes.
        std::fill_n(damaged.begin() + place, 8, std::uint8_t(0xFF));
        broadcaster()._processPushEvent(damaged);
    }
}

TEST_F(ExtensionBroadcasterTest, PushesWholeContentOfTheApplicationOnly)
{
    ExtensionBroadcaster handle(m_application.get());
    auto const outside = makePump("outside");
    auto const instance = m_site->instantiate();
    m_application->add(instance.get());
    takeSent();
    // None of these may be pushed: nothing at all, a pump outside the application, and a part of
    // an instance. The refusals must not send events either.
    EXPECT_FALSE(handle.pushExtension(nullptr));
    EXPECT_FALSE(handle.pushExtension(outside.get()));
    EXPECT_FALSE(handle.pushExtension(instance->getExtension(0)));
    EXPECT_FALSE(handle.popExtension(outside.get()));
    EXPECT_THAT(takeSent(), testing::IsEmpty());

    EXPECT_TRUE(handle.pushExtension(m_site.get()));
    EXPECT_TRUE(handle.pushExtension(m_site->getExtension(0)));
    EXPECT_THAT(
        takeSent(), testing::ElementsAre(Implementation::kPushExtensionEvent, Implementation::kPushExtensionEvent));

    // Whoever joins gets the tree once.
    EventData process;
    process << 1u;
    broadcaster()._onNewNetworkApplicationAdded(EventData(process));
    // The site and its first tank were both pushed, but the tank is already contained in the site,
    // so one event is enough.
    EXPECT_THAT(takeSent(), testing::ElementsAre(Implementation::kBringExtensionEvent));

    // Made before the site is popped and applied at the end: the event of another process takes
    // First out of the site, and Second moves up to index 0.
    auto const payload = broadcaster()._getPopData(m_site->getExtension(0));
    EXPECT_TRUE(handle.popExtension(m_site.get()));
    EXPECT_THAT(takeSent(), testing::ElementsAre(Implementation::kPopExtensionEvent));
    broadcaster()._onNewNetworkApplicationAdded(EventData(process));
    // What was popped is no longer brought to newcomers.
    EXPECT_THAT(takeSent(), testing::IsEmpty());

    broadcaster()._onPopExtension(EventData(payload));
    ASSERT_EQ(m_site->getExtensionCount(), 1u);
    EXPECT_EQ(m_site->getExtension(0)->getName(), "Second");
}

TEST_F(ExtensionBroadcasterTest, SendsWhatHasReplacedAnExtension)
{
    broadcaster().pushExtension(m_site.get());
    auto const successor = makeBox("New site");
    m_application->add(successor.get());
    // The successor has to inherit the pushed state of the site. It was never pushed itself, and
    // the site is gone when the newcomer arrives.
    QvContentRegistry::replaceExtension(m_site.get(), successor.get());
    forgetSite();
    takeSent();
    EventData process;
    process << 1u;
    broadcaster()._onNewNetworkApplicationAdded(EventData(process));
    EXPECT_THAT(takeSent(), testing::ElementsAre(Implementation::kBringExtensionEvent));
}

TEST_F(ExtensionBroadcasterTest, KeepsTheIDsOfBothSidesTheSame)
{
    broadcaster().pushExtension(m_site.get());
    takeSent();
    QvContentID const former = m_site->getContentID();
    QvContentID const next = QvContentID::createUnique();
    m_site->_setContentID(next);
    m_application->update();
    ASSERT_EQ(m_network.channel().batches.size(), 1u);
    // Copied out of the channel before takeSent empties it, because the event is played back
    // below.
    QvSimEvent const sent = m_network.channel().batches[0][0];
    EXPECT_THAT(takeSent(), testing::ElementsAre(Implementation::kUpdateExtensionIdEvent));

    // Takes the site back to its former state, so that this process can stand in for the receiving
    // one. The events this causes are discarded, or they would be mistaken for an echo.
    m_site->_setContentID(former);
    m_site->_setDefinitionFileName("");
    takeSent();
    broadcaster()._onUpdateId(EventData(sent.constData()));
    EXPECT_EQ(m_site->getContentID(), next);
    // The event carries the name of the definition file along with the id, so both are restored.
    EXPECT_STREQ(m_site->getDefinitionFileName().c_str(), "site.object");
    EXPECT_THAT(takeSent(), testing::IsEmpty()); // no echo
}

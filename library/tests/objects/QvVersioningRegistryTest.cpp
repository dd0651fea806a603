/*
 * Exercises a registry that ties an interface to a name, a current version and a handler for older
 * data. The test extensions differ in the interfaces they implement, and the handlers append their
 * calls to g_calls, so one string shows who was asked, in which order and with which versions. The
 * fixture holds the registrations, so a test starts with a fresh pair. A version that an extension
 * does not record reaches the handlers as 0.
 */
#include "objects/QvVersioningRegistry.h"

#include "QvData/Container.h"
#include "RecordedLog.h"
#include "extensions/QvExtension.h"

#include <gtest/gtest.h>

using namespace QvSim;
using Versions = QvVersioningRegistry::Versions;

namespace {

struct ILamp
{
    virtual ~ILamp() = default;
};

struct IHorn
{
    virtual ~IHorn() = default;
};

struct Plain : IExtension
{
    explicit Plain(QvExtension* proxy)
        : IExtension(proxy, 1)
    {
    }
};

struct Lamp : Plain, ILamp
{
    using Plain::Plain;
};

struct LampWithHorn : Plain, IHorn, ILamp
{
    using Plain::Plain;
};

std::string g_calls;
QvData::FieldBase* g_source = nullptr;
QvData::FieldBase* g_sink = nullptr;

template <char Name>
struct Handler : QvVersioningBase
{
    void onLoadingPreviousVersion(QvExtension*, QvData::Container&, int previousVersion) override
    {
        g_calls += Name + std::to_string(previousVersion) + " ";
    }

    std::pair<QvData::FieldBase*, QvData::FieldBase*> restoreConnection(QvExtension*, std::string const& sourcePath,
        int sourceVersion, QvExtension*, std::string const& sinkPath, int sinkVersion) override
    {
        // Path and version alternate, source first: "a" at 0 and "b" at 5 give "La0b5 " from the
        // lamp handler.
        g_calls += Name + sourcePath + std::to_string(sourceVersion) + sinkPath + std::to_string(sinkVersion) + " ";
        // The horn knows the source only.
        return {g_source, Name == 'H' ? nullptr : g_sink};
    }
};

template <class T>
Qv::QvSmartPtr<QvExtension> make(Versions const& recorded = {})
{
    Qv::QvSmartPtr<QvExtension> extension(new QvExtension);
    new T(extension.get());
    extension->_setInterfaceVersions(recorded);
    return extension;
}

class QvVersioningRegistryTest : public testing::Test
{
protected:
    // The handlers write to a global, so text from a former test would otherwise run into this
    // one's.
    void SetUp() override { g_calls.clear(); }

    QvVersioningRegistry::Registration<ILamp, Handler<'L'>> lamp{"Lamp", 5};
    QvVersioningRegistry::Registration<IHorn, Handler<'H'>> horn{"Horn", 7};
    QvData::Container loaded;
};

TEST_F(QvVersioningRegistryTest, KnowsTheInterfacesOfAnExtension)
{
    EXPECT_EQ(QvVersioningRegistry::getVersions(make<Plain>().get()), Versions{});
    EXPECT_EQ(QvVersioningRegistry::getVersions(make<Lamp>().get()), (Versions{{"Lamp", 5}}));
    EXPECT_EQ(QvVersioningRegistry::getVersions(make<LampWithHorn>().get()), (Versions{{"Horn", 7}, {"Lamp", 5}}));
    EXPECT_EQ(QvVersioningRegistry::getVersions(nullptr), Versions{});
}

TEST_F(QvVersioningRegistryTest, UpgradesWhatTheExtensionRecordsAsOlder)
{
    // Lamp is registered at 5 and Horn at 7, and a handler is called for a lower recorded version
    // only: Lamp 4 is below 5, whereas Horn 7 is equal and Lamp 6 is newer.
    const struct
    {
        Versions recorded;
        std::string calls;
    } cases[] = {{{}, "H0 L0 "}, {{{"Lamp", 4}, {"Horn", 7}}, "L4 "}, {{{"Lamp", 6}, {"Horn", 6}}, "H6 "}};

    for (auto const& [recorded, calls] : cases) {
        g_calls.clear();
        // The list passed here names Lamp 5, yet the first case still expects "L0 ": the
        // extension's own record decides.
        QvVersioningRegistry::onLoadingExtension(make<LampWithHorn>(recorded).get(), loaded, {{"Lamp", 5}});
        EXPECT_EQ(g_calls, calls);
    }
}

TEST_F(QvVersioningRegistryTest, ConnectionsAskTheHandlersUntilBothEndsAreFound)
{
    QvData::Container source, sink;
    g_source = &source;
    g_sink = &sink;
    auto const both = make<LampWithHorn>();
    auto const current = make<Lamp>({{"Lamp", 5}});
    auto const found = QvVersioningRegistry::restoreConnection(both.get(), "a", current.get(), "b");
    EXPECT_EQ(found, std::pair(g_source, g_sink));
    // The horn handler gives no sink, so the lamp handler is asked next and completes the pair.
    EXPECT_EQ(g_calls, "Ha0b0 La0b5 ");

    g_calls.clear();
    // No handler is asked when the recorded versions are current, nor when there is no registered
    // interface, and the ends stay null.
    EXPECT_EQ(QvVersioningRegistry::restoreConnection(current.get(), "a", current.get(), "b").first, nullptr);
    EXPECT_EQ(
        QvVersioningRegistry::restoreConnection(make<Plain>().get(), "a", make<Plain>().get(), "b").first, nullptr);
    EXPECT_EQ(g_calls, "");
}

TEST_F(QvVersioningRegistryTest, TheFirstRegistrationHolds)
{
    RecordedLog const log;
    {
        QvVersioningRegistry::Registration<ILamp, Handler<'X'>> const second("Lamp", 9);
        ASSERT_EQ(log.messages().size(), 1u);
        EXPECT_EQ(log.messages()[0].text, "QvVersioningRegistry: Lamp class already registered!\n");
        EXPECT_EQ(QvVersioningRegistry::getVersions(make<Lamp>().get()), (Versions{{"Lamp", 5}}));
    }
    // Lamp is unknown once the second registration has ended, although the fixture's own
    // registration object still exists.
    EXPECT_EQ(QvVersioningRegistry::getVersions(make<Lamp>().get()), Versions{});
}

} // namespace

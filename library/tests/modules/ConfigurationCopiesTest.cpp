/*
 * Checks that a configuration still does its work after the content that holds it was saved and
 * loaded, pushed through a broadcaster, cloned or instantiated. makeSite() builds a box with two
 * pumps and a configuration, and Site looks these up by name in whatever object a copy yields, so
 * the same checks run on originals and copies. expectToWork() then switches the configuration and
 * compares the pumps with the recorded speed 2 and the former speed 0. A site has to be added to
 * m_application before expectToWork() is called.
 */
#include "ConfiguredApplication.h"
#include "TemporaryFolder.h"
#include "archives/QvArchive.h"
#include "distribution/ExtensionBroadcasterImplementation.h"
#include "extensions/RegisterType.h"
#include "files/QvObjectSerializer.h"

#include <string>

using QvPersistence::QvArchive;

namespace {

/// A site with two pumps and a configuration of them.
class ConfigurationCopiesTest : public ConfiguredApplication
{
protected:
    static void SetUpTestSuite()
    {
        // The factory is shared by the whole process, so the key may be valid already when this
        // suite starts.
        if (!QvSim::QvExtensionFactory::isValid(QvContent::Configuration::kFactoryKey)) {
            QvSim::registerType<QvSim::QvExtension, QvContent::Configuration>(QvContent::Configuration::kFactoryKey);
        }
    }

    struct Site
    {
        explicit Site(Qv::QvSmartPtr<QvSim::QvExtension> const& made)
            : site(made->toObject())
            , pump(child("Pump"))
            , spare(child("Spare"))
            , night(child("Night"))
        {
        }

        Qv::QvSmartPtr<QvSim::QvExtension> child(char const* name) const
        {
            return Qv::QvSmartPtr<QvSim::QvExtension>(site->findExtensionByName(name, false));
        }

        // Has to be declared before the others: members are initialized in this order, and child()
        // reads site.
        Qv::QvSmartPtr<QvSim::QvObject> site;
        Pump pump;
        Pump spare;
        Configuration night;
    };

    Site makeSite()
    {
        auto const box = TestContent::makeBox("Site");
        box->add(TestContent::makePump("Pump"));
        box->add(TestContent::makePump("Spare"));
        box->add(makeUnusedConfiguration("Night"));
        Site site{Qv::QvSmartPtr<QvSim::QvExtension>(box)};
        m_application->add(box.get());
        // Gives expectToWork() both effects that it looks for: a speed of 2 in Pump, and Spare
        // gone while the configuration is active.
        record(site.night, site.pump, 2);
        site.night->addReference(site.spare.extension, Action::kRemoveOnActivation);
        return site;
    }

    // The caller passes the state that the site is in already, and the site ends in it again. With
    // true the passes are on, off, on, so Pump has to read 2, 0, 2 while Spare is absent, present,
    // absent.
    void expectToWork(Site const& site, bool isActive)
    {
        m_application->update();
        for (bool const isOn : {isActive, !isActive, isActive}) {
            activate(site.night, isOn);
            EXPECT_EQ(site.night.isActivated(), isOn);
            EXPECT_EQ(site.pump.speed(), isOn ? 2 : 0);
            EXPECT_EQ(isPresent(site.spare), !isOn);
        }
    }
};

} // namespace

TEST_F(ConfigurationCopiesTest, AFileKeepsWhatWasRecorded)
{
    TemporaryFolder const folder;
    for (int const form : {0, int(QvArchive::eXml), int(QvArchive::eJson)}) {
        for (bool const isActive : {true, false}) {
            SCOPED_TRACE(std::to_string(form) + " " + std::to_string(isActive));
            // The path depends on the form alone, so the save of the inactive site goes to the
            // file that the active one has used.
            std::string const path = folder.directory().file("site" + std::to_string(form)).toNativePath();
            {
                Site const site = makeSite();
                activate(site.night, isActive);
                // Should saving cause changes that the watcher reports, Pump has to be present at
                // each of them.
                m_watcher->onChange = [&] { EXPECT_TRUE(isPresent(site.pump)) << "It is at work."; };
                ASSERT_TRUE(QvSim::QvObjectSerializer(site.site.get()).save(path, form));
                // The lambda refers to the local site and would also look for Pump during the
                // removal below, so it is replaced first.
                m_watcher->onChange = [] {};
                EXPECT_EQ(site.night.isActivated(), isActive);
                EXPECT_EQ(site.pump.speed(), isActive ? 2 : 0);
                m_application->remove(site.site.get());
            }
            QvSim::QvObjectSerializer serializer;
            ASSERT_TRUE(serializer.load(path, 0));
            Site const site{Qv::QvSmartPtr<QvSim::QvExtension>(serializer.getObject())};
            // Even if the site was saved while active, the loaded pump has its own value 0, not
            // the recorded 2.
            EXPECT_EQ(site.pump.speed(), 0);
            m_application->add(site.site.get());
            expectToWork(site, isActive);
            m_application->remove(site.site.get());
        }
    }
}

TEST_F(ConfigurationCopiesTest, AnotherProcessGetsWhatWasRecorded)
{
    QvSim::ExtensionBroadcasterImplementation broadcaster(m_application.get());
    Site site = makeSite();
    for (bool const isActive : {true, false}) {
        activate(site.night, isActive);
        auto const data = broadcaster._getPushData(site.night);
        // The box and the Site both let go of the original, so that the checks meet the extension
        // that is made from the data.
        site.site->remove(site.night);
        site.night = {};
        if (isActive) {
            // There the extension has the changes, too.
            site.pump->speed = 2;
            site.pump->size = 2;
        }
        site.night = Configuration(broadcaster._processPushEvent(data));
        ASSERT_TRUE(site.night.get());
        expectToWork(site, isActive);
    }
}

TEST_F(ConfigurationCopiesTest, ACopyLeavesTheExtensionsOfTheOriginalAlone)
{
    Site const site = makeSite();
    activate(site.night);
    // A clone of an active configuration starts inactive, and the pump of the original keeps its
    // 2.
    Configuration const copy(site.night.extension->clone());
    EXPECT_EQ(site.pump.speed(), 2);
    EXPECT_FALSE(copy.isActivated());

    // The site is cloned while its configuration is active, but the cloned pump gets the value
    // from before the activation.
    Site const other(site.site->clone());
    EXPECT_EQ(other.pump.speed(), 0);
    expectToWork(site, true);
    // With the original switched off, its pump is at 0, and it must still be there after the copy
    // has been switched three times.
    activate(site.night, false);
    m_application->add(other.site.get());
    expectToWork(other, true);
    EXPECT_EQ(site.pump.speed(), 0);
}

TEST_F(ConfigurationCopiesTest, InstancesFollowTheirDefinitionAndRecordNothing)
{
    Site const site = makeSite();
    Site const instance{Qv::QvSmartPtr<QvSim::QvExtension>(site.site->instantiate())};
    m_application->add(instance.site.get());
    expectToWork(instance, true);
    // expectToWork() has left the configuration of the instance on. The 2 and the 1 expected
    // further down show that this 5 was not recorded.
    instance.pump->speed = 5;
    m_application->update();

    // The definition is changed while the configuration of the instance is active.
    site.pump->speed = 1;
    // The new 1 of the definition arrives beneath the active configuration: the pump still shows
    // 2, and the 1 appears when the configuration is switched off.
    EXPECT_TRUE(instance.site->sync());
    m_application->update();
    EXPECT_TRUE(instance.night.isActivated());
    EXPECT_EQ(instance.pump.speed(), 2);
    activate(instance.night, false);
    EXPECT_EQ(instance.pump.speed(), 1);

    // The 2 that the definition's own configuration puts into its pump must not reach the instance
    // as if it were an edit.
    activate(site.night);
    EXPECT_TRUE(instance.site->sync());
    EXPECT_EQ(instance.pump.speed(), 1);
    EXPECT_EQ(site.pump.speed(), 2);
}

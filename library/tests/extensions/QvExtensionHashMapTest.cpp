/*
 * Checks that a map between extensions and the raw words of their content ids answers in both
 * directions, and that the id an extension had at its registration stays its key after the
 * extension gets another one. Where two extensions share an id, the first one keeps the place.
 * Each RecordedLog is created just before the call that has to log, so the message counts cover
 * that call alone.
 */
#include "extensions/QvExtensionHashMap.h"

#include "RecordedLog.h"
#include "extensions/QvExtension.h"
#include "objects/QvContentID.h"

#include <gtest/gtest.h>

#include <string>

using namespace QvSim;

TEST(QvExtensionHashMap, FindsExtensionsBothWaysUnderTheIdOfTheirRegistration)
{
    QvExtensionHashMap map;
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    auto const rawID = extension->getContentID().getRawIDAsWords();
    // Null is ignored and a repeat under the same id adds nothing, so the count below is 1.
    map.registerExtension(nullptr);
    map.registerExtension(extension.get());
    map.registerExtension(extension.get());
    EXPECT_EQ(map.getExtensionsCount(), 1u);
    EXPECT_EQ(map[extension.get()], rawID);
    EXPECT_EQ(map[rawID], extension.get());
    EXPECT_EQ(map[(QvExtensionHashMap::RawID(rawID.first, rawID.second + 1))], nullptr);
    EXPECT_EQ(map[static_cast<QvExtension*>(nullptr)], QvExtensionHashMap::RawID(0, 0));

    // From here the extension and the map disagree about the id. Unregistering must still find the
    // entry under the old one.
    extension->_setContentID(QvContentID::createUnique());
    RecordedLog const log(Qv::eLogError);
    map.registerExtension(extension.get());
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_NE(log.messages()[0].text.find("was it added previously under a different name?"), std::string::npos);
    EXPECT_EQ(map[rawID], extension.get());
    map.unregisterExtension(extension.get());
    EXPECT_EQ(map.getExtensionsCount(), 0u);
    EXPECT_FALSE(map.isRegistered(extension.get()));
    EXPECT_TRUE(map.isValid());
}

TEST(QvExtensionHashMap, KeepsTheFirstOfTwoWithTheSameId)
{
    QvExtensionHashMap map;
    Qv::QvSmartPtr<QvExtension> const first(new QvExtension);
    Qv::QvSmartPtr<QvExtension> const second(new QvExtension);
    second->_setContentID(first->getContentID());
    map.registerExtension(first.get());
    RecordedLog const log(Qv::eLogError);
    map.registerExtension(second.get());
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_TRUE(log.messages()[0].text.starts_with(
        "QvExtensionHashMap: An extension with the same hash code already exists, added: '"));
    EXPECT_FALSE(map.isRegistered(second.get()));
    EXPECT_EQ(map[first->getContentID().getRawIDAsWords()], first.get());
    EXPECT_TRUE(map.isValid());
}

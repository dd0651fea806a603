/*
 * Checks QvContentPath in both directions: from an extension to a text relative to a root, and
 * from a text back to the extension. The fixture builds the chain root, A, B anew for each case.
 */
#include "objects/QvContentPath.h"

#include "application/ApplicationObject.h"
#include "extensions/QvSmartInterface.h"
#include "objects/QvObject.h"

#include <gtest/gtest.h>

namespace {

using namespace QvSim;

class QvContentPathTest : public testing::Test
{
protected:
    QvContentPathTest()
    {
        m_root->setName("root");
        m_a->setName("A");
        m_b->setName("B");
        m_root->add(m_a);
        m_a->add(m_b);
    }

    Qv::QvSmartPtr<QvObject> m_root{new QvObject};
    Qv::QvSmartPtr<QvObject> m_a{new QvObject};
    Qv::QvSmartPtr<QvExtension> m_b{new QvExtension};
};

TEST_F(QvContentPathTest, NamesAnExtensionBelowARoot)
{
    // The root itself is left out, so B below root reads A/B; without a root the path goes up to
    // the topmost object and includes it.
    EXPECT_EQ(QvContentPath(m_b.get(), m_root.get()).getPath(), "qv://A/B");
    EXPECT_EQ(QvContentPath(m_b.get(), m_a.get()).getPath(), "qv://B");
    EXPECT_EQ(QvContentPath(m_b.get(), nullptr).getPath(), "qv://root/A/B");
    EXPECT_EQ(QvContentPath(m_root.get(), m_root.get()).getPath(), "qv://root");

    Qv::QvSmartPtr<QvObject> const stranger(new QvObject);
    QvContentPath const outside(m_b.get(), stranger.get());
    EXPECT_EQ(outside.getPath(), "");
    EXPECT_FALSE(outside.getExtension());

    // With this creation key the topmost object drops out of the path, even when no root is given.
    m_root->_setCreationKey(ApplicationObject::kInternalFactoryKey);
    EXPECT_EQ(QvContentPath(m_b.get(), nullptr).getPath(), "qv://A/B");
    EXPECT_EQ(QvContentPath(m_b.get(), stranger.get()).getPath(), "");
}

TEST_F(QvContentPathTest, FindsWhatItsTextNames)
{
    struct Case
    {
        char const* text;
        QvExtension* found;
    };

    // The first five characters are skipped unchecked, hence 12345A/B finds B as well. With
    // nothing after them the root is found, but an empty text or an empty name after a slash finds
    // nothing.
    for (Case const& test : {Case{"qv://A/B", m_b.get()}, Case{"12345A/B", m_b.get()}, Case{"qv://A", m_a.get()},
             Case{"qv://", m_root.get()}, Case{"qv", m_root.get()}, Case{"", nullptr}, Case{"qv://A/", nullptr},
             Case{"qv://a/B", nullptr}, Case{"qv://B", nullptr}, Case{"qv://A/B/C", nullptr},
             Case{"qv://X/B", nullptr}}) {
        EXPECT_EQ(QvContentPath(test.text, m_root.get()).getExtension(), test.found) << test.text;
    }
    QvContentPath path(m_b.get(), m_root.get());
    EXPECT_EQ(path.parse(nullptr), m_b.get());
}

} // namespace

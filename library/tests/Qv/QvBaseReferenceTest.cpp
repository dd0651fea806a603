#include "Qv/QvBaseReference.h"

#include "Qv/QvBase.h"
#include "Qv/QvNamePathBaseInterfaceRegistry.h"
#include "RecordedLog.h"

#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace {

using Qv::QvBase;
using Qv::QvBaseReference;
using Qv::QvNamePathBaseInterfaceRegistry;

// Parents own their children, while the link back is a plain pointer. The class name is kept as a
// pointer too, so it has to outlive the node; the tests pass literals.
class Node : public QvBase
{
public:
    Node(char const* className, char const* name)
        : m_className(className)
    {
        setName(name);
    }

    char const* getClassName() const override { return m_className; }

    // The returned pointer stays valid when more children are added, because the vector moves the
    // owners and not the nodes themselves.
    Node* add(char const* className, char const* name)
    {
        children.push_back(std::make_unique<Node>(className, name));
        children.back()->parent = this;
        return children.back().get();
    }

    Node* parent = nullptr;
    std::vector<std::unique_ptr<Node>> children;

private:
    char const* m_className;
};

class NodeInterface : public Qv::QvNamePathBaseInterface
{
public:
    QvBase* getParent(QvBase* object) override
    {
        // Counted before the answer is chosen, so a lookup that yields null counts as well.
        ++walks;
        return knowsParents ? static_cast<Node*>(object)->parent : nullptr;
    }

    void getChildren(QvBase* object, Qv::QvArray<QvBase*>& children) override
    {
        // The null entry makes sure that users of the list cope with gaps.
        children.push_back(nullptr);
        for (auto const& child : static_cast<Node*>(object)->children) {
            children.push_back(child.get());
        }
    }

    // Static because the registration is given only the type, so the tests have no instance to set
    // this on. The value outlasts a test, and the fixture therefore sets it back.
    static inline bool knowsParents = true;
    static inline int walks = 0;
};

class QvBaseReferenceTest : public testing::Test
{
protected:
    QvBaseReferenceTest() { NodeInterface::knowsParents = true; }

    static std::string pathOf(QvBase* object, QvBase* root) { return QvBaseReference(object, root, true).getPath(); }

    QvNamePathBaseInterfaceRegistry::Registration<Node, NodeInterface> const registration;
    // Members are initialised in the order of their declaration, so each node has to come after
    // the one it is added to.
    Node root{"QvObject", "Root"};
    Node* const crane = root.add("QvObject", "Crane");
    Node* const arm = crane->add("QvExtension", "Arm");
    Node* const hook = arm->add("QvExtension", "Hook");
    Node* const file = crane->add("QvFile", "crane.file");
    RecordedLog const log{Qv::eLogDebug};
};

TEST_F(QvBaseReferenceTest, NamesObjectsByTheirPlace)
{
    Node stranger("QvObject", "Stranger");
    // Without parents the place can only be found by searching down from the root. Both ways have
    // to give the same paths.
    for (bool const knowsParents : {true, false}) {
        NodeInterface::knowsParents = knowsParents;
        EXPECT_EQ(pathOf(hook, &root), "base:///QvObject/Crane/QvExtension/Arm/QvExtension/Hook");
        EXPECT_EQ(pathOf(hook, arm), "base:///QvExtension/Hook");
        // The root itself is left out of a path, so its own path has no steps.
        EXPECT_EQ(pathOf(&root, &root), "base://");
        EXPECT_EQ(pathOf(nullptr, &root), "null");
        EXPECT_TRUE(log.messages().empty());
    }
    NodeInterface::knowsParents = true;
    // Without a root the path starts at the topmost parent and names that one too.
    EXPECT_EQ(pathOf(crane, nullptr), "base:///QvObject/Root/QvObject/Crane");
    EXPECT_EQ(pathOf(&stranger, &root), "");
    EXPECT_EQ(log.messages().back().text, "QvBaseReference: No path found for Stranger.\n");
}

TEST_F(QvBaseReferenceTest, FindsObjectsByTheirPath)
{
    struct Case
    {
        char const* path;
        QvBase* expected;
        bool reported;
    };

    // The class in a step need not be the object's own: QvObject finds Arm, which is a
    // QvExtension, yet Other does not. A QvFile step finds crane.file under another name. A last
    // step without a name, such as Leftover, is ignored. Empty and null paths give null without a
    // message, a failed search gives null with one.
    Case const cases[] = {
        {"base:///QvObject/Crane/QvExtension/Arm", arm, false},
        {"base:///QvExtension/Crane/QvObject/Arm", arm, false},
        {"base:///ConfigNode/Crane", crane, false},
        {"base:///QvObject/Crane/QvFile/renamed.file", file, false},
        {"base:///QvObject/Crane/Leftover", crane, false},
        {"base://", &root, false},
        {"null", nullptr, false},
        {"base://null", nullptr, false},
        {"", nullptr, false},
        {"base:///QvObject/Crane/QvExtension/Leg", nullptr, true},
        {"base:///QvObject/Crane/Other/Arm", nullptr, true},
    };
    for (Case const& testCase : cases) {
        // The log keeps growing over the cases, so only the difference tells whether this one
        // reported.
        std::size_t const messages = log.messages().size();
        EXPECT_EQ(QvBaseReference(testCase.path, &root).getBase(), testCase.expected) << testCase.path;
        EXPECT_EQ(log.messages().size() > messages, testCase.reported) << testCase.path;
    }
    QvBaseReference const lost("base:///QvObject/Crane", nullptr);
    EXPECT_EQ(
        log.messages().back().text, "QvBaseReference: Could not locate object with path base:///QvObject/Crane.\n");
    // The reference keeps its path after a failed search. A later parse with a root succeeds, and
    // getBase then returns what it found, although the reference is const.
    EXPECT_EQ(lost.parse(&root), crane);
    EXPECT_EQ(lost.getBase(), crane);
}

TEST_F(QvBaseReferenceTest, WalksTheTreeOnceWhileTheCacheIsOn)
{
    QvBaseReference::enableCache(true);
    QvBaseReference::fillCache(&root);
    // Set to zero after the filling, so that lookups made by it do not count.
    NodeInterface::walks = 0;
    EXPECT_EQ(pathOf(hook, &root), "base:///QvObject/Crane/QvExtension/Arm/QvExtension/Hook");
    EXPECT_EQ(NodeInterface::walks, 0);

    EXPECT_EQ(pathOf(hook, crane), "base:///QvExtension/Arm/QvExtension/Hook");
    // The cache was filled for another root, so the first question about this one still walks. The
    // exchange clears the count for the check after the thread.
    EXPECT_GT(std::exchange(NodeInterface::walks, 0), 0);
    std::thread(&QvBaseReference::clearCache).join(); // has a cache of its own
    EXPECT_EQ(pathOf(hook, crane), "base:///QvExtension/Arm/QvExtension/Hook");
    EXPECT_EQ(NodeInterface::walks, 0);

    // With the cache off the path is worked out again, so the new name shows up.
    QvBaseReference::enableCache(false);
    arm->setName("Boom");
    EXPECT_EQ(pathOf(arm, crane), "base:///QvExtension/Boom");
}

// Also true for types derived from I, and false if no interface is found.
template <class I>
bool isAnsweredBy(QvBase& object)
{
    return dynamic_cast<I*>(Qv::QvNamePathBaseInterface::find(&object)) != nullptr;
}

/// Of several registrations the object's own class comes before its bases, and the last one before the others.
TEST_F(QvBaseReferenceTest, PrefersTheLastInterfaceOfTheOwnClass)
{
    // A type of its own without a registration, so at first the one for Node answers.
    struct Special : Node
    {
        using Node::Node;
    };

    struct Other : NodeInterface
    {
    };

    struct Another : NodeInterface
    {
    };

    Special special("QvObject", "Special");
    EXPECT_TRUE(isAnsweredBy<NodeInterface>(special));
    {
        QvNamePathBaseInterfaceRegistry::Registration<Special, Other> const other;
        // Registered later than Other, but for a base class, so it must not win.
        QvNamePathBaseInterfaceRegistry::Registration<QvBase, NodeInterface> const general;
        EXPECT_TRUE(isAnsweredBy<Other>(special));
        QvNamePathBaseInterfaceRegistry::Registration<Special, Another> const another;
        EXPECT_TRUE(isAnsweredBy<Another>(special));
    }
    // The registrations end with the block, in reverse order.
    EXPECT_FALSE(isAnsweredBy<Other>(special));
    EXPECT_FALSE(QvNamePathBaseInterfaceRegistry::instance().registerInterface(
        typeid(Special), [] { return static_cast<Qv::QvNamePathBaseInterface*>(nullptr); }, nullptr));
}

} // namespace

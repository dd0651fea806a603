/*
 * Checks how a mobile gets its world transform, which is its parent transform times its local
 * transform. An owner passes its world transform on to its mobile children when they are added and
 * when it moves, unless a connection feeds the child's parent field. The tests use one object as
 * parent and one extension as child, and compare the child's world field after each step. They
 * also cover observers that throw or remove children, and the restoring of connections saved under
 * former field names.
 */
#include "objects/IMobile.h"

#include "Qv/QvConnectionBase.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "objects/IObject.h"
#include "objects/QvVersioningRegistry.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <stdexcept>

namespace {

using namespace QvSim;
using Matrix = IMobile::Matrix;

// The least that makes an extension mobile. Both bases get the same proxy, through which the
// owner's side and the mobile's side belong together.
class MobileExtension : public IExtension, public IMobile
{
public:
    explicit MobileExtension(QvExtension* proxy)
        : IExtension(proxy, 1)
        , IMobile(proxy)
    {
    }

    ~MobileExtension() override = default;
};

// Accepts any extension as a child, so the tests can add mobile ones and plain ones alike.
class MobileObject : public IObject, public IMobile
{
public:
    explicit MobileObject(QvObject* proxy)
        : IObject(proxy, 1)
        , IMobile(proxy)
    {
    }

    ~MobileObject() override = default;

    bool isCompatible(QvExtension*) const override { return true; }
};

// Sets only the last column. The rest comes from the default matrix, which is the identity.
Matrix translation(double x, double y, double z)
{
    Matrix matrix;
    matrix(0, 3) = x;
    matrix(1, 3) = y;
    matrix(2, 3) = z;
    return matrix;
}

// Turns the x axis into the y axis: (1, 0, 0) becomes (0, 1, 0).
Matrix quarterTurnAboutZ()
{
    Matrix matrix;
    matrix(0, 0) = matrix(1, 1) = 0;
    matrix(0, 1) = -1;
    matrix(1, 0) = 1;
    return matrix;
}

Matrix const& worldOf(IMobile const& mobile)
{
    return mobile.getWorldTransformField().getValue();
}

/// Carries a matrix that the test chooses.
class Connection : public Qv::QvConnectionBase
{
public:
    Connection(QvData::FieldBase& source, QvData::FieldBase& sink)
        : m_source(&source)
        , m_sink(&sink)
    {
        // From here on the sink counts as connected, which makes the mobile refuse other values
        // for it.
        QvExtensionSorter::instance()._addConnection(this);
    }

    // Takes the connection out again, upon which the sink's mobile returns to its owner's
    // transform.
    ~Connection() override { QvExtensionSorter::instance()._removeConnection(this); }

    char const* getClassName() const override { return "Connection"; }

    QvData::FieldBase* getSource() const override { return m_source; }

    QvData::FieldBase* getSink() const override { return m_sink; }

    // Copies the source as it is and ignores the argument, so a test may pass null.
    void transferValue(QvData::FieldBase const*) override { m_sink->copyValue(*m_source); }

private:
    QvData::FieldBase* m_source;
    QvData::FieldBase* m_sink;
};

class IMobileTest : public testing::Test
{
protected:
    Qv::QvSmartPtr<QvObject> m_object{new QvObject};
    Qv::QvSmartPtr<QvExtension> m_extension{new QvExtension};
    // The implementations are built on the proxies above, which therefore have to be declared
    // first. The fixture does not delete them itself.
    MobileObject* m_parent = new MobileObject(m_object.get());
    MobileExtension* m_child = new MobileExtension(m_extension.get());
};

TEST_F(IMobileTest, PlacesTheLocalTransformInsideTheParentTransform)
{
    int changes = 0;
    m_child->getWorldTransformField().addObserver([&](QvData::FieldBase const&) { ++changes; });
    // The local transform is already the identity: the call succeeds, but observers hear nothing.
    EXPECT_TRUE(m_child->setLocalTransform(Matrix::kIdentity));
    EXPECT_EQ(changes, 0);

    m_child->setParentTransform(translation(1, 0, 0));
    m_child->setLocalTransform(quarterTurnAboutZ());
    // Shows the order of the product. Parent times local keeps the shift at (1, 0, 0); the other
    // way round, the turn would move it to (0, 1, 0).
    Matrix expected = quarterTurnAboutZ();
    expected(0, 3) = 1;
    EXPECT_EQ(worldOf(*m_child), expected);
    // One change for the parent transform and one for the local transform.
    EXPECT_EQ(changes, 2);

    // The parent stays and the local transform is solved for: (0, 5, 0) seen from a parent at (1,
    // 0, 0) is (-1, 5, 0).
    EXPECT_TRUE(m_child->setWorldTransform(translation(0, 5, 0)));
    EXPECT_EQ(worldOf(*m_child), translation(0, 5, 0));
    EXPECT_EQ(m_child->getLocalTransformField().getValue(), translation(-1, 5, 0));

    // What is not a number never equals itself: it is always news.
    Matrix const broken = translation(std::numeric_limits<double>::quiet_NaN(), 0, 0);
    m_child->setLocalTransform(broken);
    changes = 0;
    m_child->setLocalTransform(broken);
    EXPECT_EQ(changes, 1);
}

TEST_F(IMobileTest, TakesItsMobileChildrenAlong)
{
    m_parent->setLocalTransform(translation(1, 0, 0));
    m_child->setLocalTransform(translation(0, 1, 0));
    m_object->add(m_extension);
    // Adding is enough to place the child: (1, 0, 0) + (0, 1, 0). The parent need not move first.
    EXPECT_EQ(worldOf(*m_child), translation(1, 1, 0));
    // A child that is not mobile has to be passed over when the parent moves.
    m_object->add(new QvExtension);
    m_parent->setLocalTransform(translation(2, 0, 0));
    EXPECT_EQ(worldOf(*m_child), translation(2, 1, 0));

    // As in an application that simulates, when no module manages the child any more.
    m_extension->getFieldsContainer()->setApplicationModeIsEditing(false);
    m_object->remove(m_extension);
    // Without an owner the parent transform is the identity again, so world equals local, and
    // later moves of the former owner have no effect.
    EXPECT_EQ(worldOf(*m_child), translation(0, 1, 0));
    m_parent->setLocalTransform(translation(3, 0, 0));
    EXPECT_EQ(worldOf(*m_child), translation(0, 1, 0));
}

TEST_F(IMobileTest, TakesAChildAlongWhoseObserverFails)
{
    m_parent->setLocalTransform(translation(1, 0, 0));
    m_child->getWorldTransformField().addObserver(
        [](QvData::FieldBase const&) { throw std::runtime_error("The hook is in the water."); });
    // The observer's exception reaches the caller, yet the child has been added: the next move
    // takes it to (2, 0, 0), although its observer throws again.
    EXPECT_ANY_THROW(m_object->add(m_extension));
    EXPECT_ANY_THROW(m_parent->setLocalTransform(translation(2, 0, 0)));
    EXPECT_EQ(worldOf(*m_child), translation(2, 0, 0));
}

TEST_F(IMobileTest, ReachesEveryChildWhileOneOfThemLeaves)
{
    Qv::QvSmartPtr<QvExtension> const second(new QvExtension);
    auto* const secondChild = new MobileExtension(second.get());
    m_object->add(m_extension);
    m_object->add(second);
    // Removes the first child while the parent is still going through its children. The second
    // must not be skipped because of that, and the first falls back to the identity.
    m_child->getWorldTransformField().addObserver([&](QvData::FieldBase const&) { m_object->remove(m_extension); });
    m_parent->setLocalTransform(translation(1, 0, 0));
    EXPECT_EQ(worldOf(*secondChild), translation(1, 0, 0));
    EXPECT_EQ(worldOf(*m_child), Matrix::kIdentity);
}

TEST_F(IMobileTest, FollowsAConnectionRatherThanItsOwner)
{
    QvData::Field<Matrix> source("source", translation(7, 0, 0), nullptr);
    m_object->add(m_extension);
    auto* const connection = new Connection(source, m_child->getParentTransformField());
    connection->transferValue(nullptr);
    m_parent->setLocalTransform(translation(1, 0, 0));
    // The connection has precedence: neither the owner's move to (1, 0, 0) nor a direct call
    // replaces the 7 that it carried, and the call reports this with false.
    EXPECT_FALSE(m_child->setParentTransform(translation(9, 0, 0)));
    EXPECT_EQ(worldOf(*m_child), translation(7, 0, 0));

    delete connection;
    // The owner's present transform is taken over as soon as the connection is gone, without
    // another move.
    EXPECT_EQ(worldOf(*m_child), translation(1, 0, 0));

    Connection const local(source, m_child->getLocalTransformField());
    // The world transform can only be set by changing the local one. As that is connected now, the
    // call fails and leaves everything as it was.
    EXPECT_FALSE(m_child->setWorldTransform(translation(4, 0, 0)));
    EXPECT_EQ(worldOf(*m_child), translation(1, 0, 0));
}

TEST_F(IMobileTest, RestoresConnectionsOfItsFormerFields)
{
    auto const restore = [&](char const* sourcePath, char const* sinkPath) {
        return QvVersioningRegistry::restoreConnection(m_object.get(), sourcePath, m_extension.get(), sinkPath);
    };
    m_child->setLocalTransform(translation(1, 0, 0));
    // Marks the content as saved with an older IMobile version than the current one, so that
    // former field names are translated.
    m_object->_setInterfaceVersions({{"IMobile", 620120101}});
    auto const position = restore("Outputs.Position", "Inputs.Front.Position");
    EXPECT_EQ(position.first, &m_parent->getWorldTransformField());
    EXPECT_EQ(position.second, &m_child->getParentTransformField());
    // The old connection gave the whole position. The shift of 1 set above would now be added to
    // it, so restoring resets the local transform.
    EXPECT_EQ(m_child->getLocalTransformField().getValue(), Matrix::kIdentity);

    auto const orientation = restore("Outputs.Orientation", "Inputs.Orientation");
    // A former orientation connection gives the invalid field on both sides. That differs from
    // null, which the next check expects for a pair that is not translated.
    EXPECT_EQ(orientation.first, &QvData::FieldBase::getInvalidField());
    EXPECT_EQ(orientation.second, &QvData::FieldBase::getInvalidField());
    EXPECT_FALSE(restore("Inputs.Position", "Inputs.Speed").first);

    // Brings both sides to the current version, after which the former names mean nothing and give
    // null.
    m_object->_updateVersionInfo();
    m_extension->_updateVersionInfo();
    EXPECT_EQ(m_extension->getInterfaceVersions().at("IMobile"), 620141030);
    EXPECT_FALSE(restore("Outputs.Position", "Inputs.Position").second);
}

} // namespace

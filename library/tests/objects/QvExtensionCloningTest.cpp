// Copies and captured states of extensions.

#include "TestContent.h"
#include "extensions/IApplicationInternal.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/IMobile.h"
#include "objects/QvContentRegistry.h"
#include "state/QvExtensionState.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

using namespace QvSim;
using namespace TestContent;

// Exercises two ways of keeping an extension's contents: clone(), which yields a separate
// extension with an id of its own, and a captured QvExtensionState, which is written back into the
// extension it came from. The capture tests share a fixture that fills a pump, captures it and
// then overwrites it, so captured values (1) can be told from present ones (2).
TEST(QvExtensionCloning, MakesAnIndependentCopy)
{
    auto const source = makePump("Pump A");
    Pump& pump = pumpOf(source.get());
    pump.speed = 4.0;
    pump.temperature = 90;
    auto* const added = source->addParameter("added", QvData::Types::kDoubleType, QvExtension::kLastIndex);
    added->setValue(2.0);

    auto const copy = source->clone();
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->getName(), "Pump A");
    EXPECT_EQ(copy->getCreationKey(), Pump::kKey);
    EXPECT_FALSE(copy->getOwner());
    EXPECT_FALSE(copy->getContentID() == source->getContentID());
    EXPECT_EQ(QvContentRegistry::getExtension(copy->getContentID()), copy.get());
    EXPECT_EQ(pumpOf(copy.get()).speed.getValue(), 4.0);
    EXPECT_EQ(pumpOf(copy.get()).temperature, 90);
    EXPECT_EQ(copy->getParameter("added").getValue<double>(), 2.0);

    QvContentID const id = QvContentID::createUnique();
    EXPECT_EQ(source->clone(id)->getContentID(), id);
    // A filter that refuses the root leaves nothing to copy, so the result is null.
    EXPECT_FALSE(source->clone([](QvExtension const*) { return false; }));

    Qv::QvSmartPtr<QvExtension> const plain(new QvExtension);
    EXPECT_FALSE(plain->clone()->hasImplementation());
}

class Internal : public IExtension, public IApplicationInternal
{
public:
    explicit Internal(QvExtension* proxy)
        : IExtension(proxy, 1)
    {
    }

    ~Internal() override = default;
};

TEST(QvExtensionCloning, LeavesOutWhatTheApplicationMakesItself)
{
    Qv::QvSmartPtr<QvExtension> const extension(new QvExtension);
    new Internal(extension.get());
    EXPECT_FALSE(extension->clone());
}

// Joins fields, the plain member temperature and a local transform in one extension, so that a
// single capture has to cover all three kinds of data.
class MobilePump : public Pump, public IMobile
{
public:
    explicit MobilePump(QvExtension* proxy)
        : Pump(proxy)
        , IMobile(proxy)
    {
    }

    ~MobilePump() override = default;
};

class QvExtensionCapture : public testing::Test
{
protected:
    QvExtensionCapture()
    {
        Matrix place;
        place(0, 3) = 5;
        m_pump.setLocalTransform(place);
        setValues(1.0);
        // The capture must lie between the two fillings: the state holds 1.0 and the offset 5, the
        // pump ends with 2.0 and the identity.
        m_state.loadState(m_extension.get());
        m_pump.setLocalTransform(Matrix::kIdentity);
        setValues(2.0);
    }

    void setValues(double value)
    {
        m_pump.speed = m_pump.flow = m_pump.size = value;
        m_pump.temperature = static_cast<int>(value);
    }

    using Matrix = IMobile::Matrix;

    // Must be declared before m_pump, whose initialiser uses it.
    Qv::QvSmartPtr<QvExtension> m_extension{new QvExtension};
    MobilePump& m_pump = *new MobilePump(m_extension.get());
    QvExtensionState m_state;
};

TEST_F(QvExtensionCapture, BringsBackFieldsAndPrivateData)
{
    m_extension->_restoreState(m_state);
    EXPECT_EQ(m_pump.speed.getValue(), 1.0);
    EXPECT_EQ(m_pump.flow.getValue(), 1.0);
    EXPECT_EQ(m_pump.size.getValue(), 1.0);
    EXPECT_EQ(m_pump.temperature, 1);
    EXPECT_EQ(m_pump.getLocalTransformField().getValue()(0, 3), 5);
}

TEST_F(QvExtensionCapture, BringsBackPositionsAndOutputsAlone)
{
    int refreshed = 0;
    m_pump.speed.addObserver([&](QvData::FieldBase const&) { ++refreshed; });
    m_extension->_restorePositionsAndOutputs(m_state);
    EXPECT_EQ(m_pump.speed.getValue(), 2.0);
    EXPECT_EQ(m_pump.flow.getValue(), 1.0);
    EXPECT_EQ(m_pump.size.getValue(), 2.0);
    EXPECT_EQ(m_pump.getLocalTransformField().getValue()(0, 3), 5);
    // The input keeps its present value 2, yet its observer is called once.
    EXPECT_EQ(refreshed, 1);
}

TEST_F(QvExtensionCapture, EndsARestoreThatFails)
{
    bool wasRestoring = false;
    // The flag is read inside the observer because the exception ends the restore; afterwards
    // isRestoring() must be false again, or the extension would look busy for good.
    m_pump.speed.addObserver([&](QvData::FieldBase const&) {
        wasRestoring = m_extension->isRestoring();
        throw std::runtime_error("observer");
    });
    EXPECT_THROW(m_extension->_restoreState(m_state), std::runtime_error);
    EXPECT_TRUE(wasRestoring);
    EXPECT_FALSE(m_extension->isRestoring());
}

} // namespace

/*
 * Exercises a vector field that tells observers about its changes and records them as ranges of
 * indexes, each with its end excluded. The fixture listens at the parent container of a vector
 * with eight elements, so what it hears has climbed up from the vector. A change of one element
 * arrives as an item with its index, any other source is noted as "all". Later tests cover copies,
 * clones, conversion and the defaults of new elements.
 */
#include "QvData/Vector.h"

#include "QvData/Container.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <memory>
#include <string>

using namespace QvData;

namespace {

class VectorTest : public ::testing::Test
{
protected:
    VectorTest()
    {
        // Resizing is a whole change, which stops the recording of ranges; clearing the changes
        // starts it again. The observer comes last and so does not hear of this.
        m_vector.resize(8);
        m_vector.clearChanges();
        m_parent.addObserver([this](FieldBase const& source) {
            auto const* const item = dynamic_cast<VectorItemBase const*>(&source);
            m_heard += item ? std::to_string(item->getIndex()) : "all";
        });
    }

    // Empties the text as well, so each call returns only what was heard since the one before.
    std::string heard() { return std::exchange(m_heard, ""); }

    std::string changes() const
    {
        std::string text;
        for (auto const& change : m_vector.getChanges()) {
            text += std::to_string(change.start) + "-" + std::to_string(change.end) + " ";
        }
        return text;
    }

    Container m_parent{"parent", nullptr};
    Vector<double> m_vector{"vector", &m_parent};
    std::string m_heard;
};

TEST_F(VectorTest, RecordsTheRangesThatChanged)
{
    struct Step
    {
        std::size_t index;
        char const* changes;
    };

    // Touching ranges merge: 4 closes the gap between 3-4 and 5-6, then 2 joins 1-2 and 3-6 to
    // 1-6. Element 7 stays apart, since 6 never changes.
    for (Step const& step : {Step{5, "5-6 "}, Step{3, "3-4 5-6 "}, Step{1, "1-2 3-4 5-6 "}, Step{4, "1-2 3-6 "},
             Step{2, "1-6 "}, Step{7, "1-6 7-8 "}, Step{0, "0-6 7-8 "}}) {
        m_vector.setValue(step.index, 1);
        EXPECT_EQ(changes(), step.changes);
    }
    // Element 5 is 1 already, so nothing is sent: seven digits are heard for the seven steps.
    m_vector.setValue(5, 1);
    EXPECT_EQ(heard(), "5314270");
}

TEST_F(VectorTest, AWholeChangeStopsTheRecordingUntilItIsTransferred)
{
    m_vector.setValue(0, 1);
    m_vector.resize(9);
    // The size is 9 already, so this is no change and only one "all" is heard.
    m_vector.resize(9);
    // Still announced to observers, but not recorded while the vector as a whole counts as
    // changed.
    m_vector.setValue(1, 1);
    EXPECT_EQ(changes(), "");
    EXPECT_EQ(heard(), "0all1");
    EXPECT_FALSE(m_vector.isTracking());
    m_vector.clearChanges();
    m_vector.setValue(1, 2);
    EXPECT_EQ(changes(), "1-2 ");
    m_vector.enableIncrementalDataTransfer(false);
    // Without incremental transfer, clearing does not start the recording again.
    m_vector.clearChanges();
    m_vector.setValue(1, 3);
    EXPECT_EQ(changes(), "");
}

TEST_F(VectorTest, OneElementTravelsByItsItem)
{
    Vector<double> source("source", nullptr);
    source.resize(9);
    // The copy notifies its own parent before copyValue returns, hence "2" stands before "+".
    source.addObserver([this](FieldBase const& item) { m_heard += m_vector.copyValue(item) ? "+" : "-"; });
    source.setValue(2, 5);
    EXPECT_EQ(m_vector.getValue(2), 5);
    EXPECT_EQ(changes(), "2-3 ");
    EXPECT_EQ(heard(), "2+");
    // The source has nine elements and the copy eight, so index 8 has no place there and the copy
    // refuses it.
    source.setValue(8, 5);
    EXPECT_EQ(heard(), "-") << "beyond the end of the copy";

    Vector<float> other("other", nullptr);
    EXPECT_FALSE(m_vector.copyValue(other));
    EXPECT_TRUE(m_vector.copyValue(source));
    EXPECT_TRUE(m_vector.isEqual(source));
    EXPECT_EQ(heard(), "all");
}

TEST_F(VectorTest, AnObserverMaySetAnotherElement)
{
    Vector<double> follower("follower", nullptr);
    follower.resize(8);
    // Setting 7 a second time is no change and sends nothing, which keeps this observer from
    // calling itself without end.
    m_vector.addObserver([this](FieldBase const&) { m_vector.setValue(2, 7); });
    m_vector.addObserver([&](FieldBase const& item) { follower.copyValue(item); });
    m_vector.setValue(1, 5);
    // Needs both values, 5 at index 1 and 7 at index 2: the item handed to the second observer
    // must still lead to the right element after the first observer has set another.
    EXPECT_TRUE(follower.isEqual(m_vector));
}

TEST_F(VectorTest, NotANumberIsNeverEqual)
{
    double const nan = std::numeric_limits<double>::quiet_NaN();
    m_vector.setValue(1, nan);
    // NaN differs even from itself, so setting it again counts as a change, and a vector that
    // holds it does not equal itself.
    m_vector.setValue(1, nan);
    EXPECT_EQ(heard(), "11");
    EXPECT_FALSE(m_vector.isEqual(m_vector));
}

TEST_F(VectorTest, SuspendedNotificationsAreNotSent)
{
    m_vector.suspendNotifications();
    m_vector.setValue(1, 1);
    m_vector.resumeNotifications();
    EXPECT_EQ(heard(), "");
    // Only the observers are silenced; the range is recorded all the same.
    EXPECT_EQ(changes(), "1-2 ");
}

TEST_F(VectorTest, AnItemOutlivesTheParentThatItBorrowed)
{
    auto container = std::make_unique<Container>("container", nullptr);
    Vector<int> vector("vector", container.get());
    vector.resize(1);
    vector.setValue(0, 1);
    // The container does not own the vector. Its end must reset the parent there, or the pointer
    // would dangle.
    container = nullptr;
    EXPECT_EQ(vector.getParent(), nullptr);
}

template <class T>
void expectNewElement(T const& expected, Types::DataTypeEnum code, std::size_t width)
{
    Vector<T> vector("vector", nullptr);
    EXPECT_EQ(vector.getType(), Types::kVectorType);
    EXPECT_EQ(vector.getDataType(), code);
    vector.resize(5);
    EXPECT_TRUE(vector.getValue(4) == expected);
    EXPECT_EQ(vector.getRawMemorySize(), 5 * width);
    EXPECT_EQ(vector.getRawMemory(), &vector.getValue(0));
    std::unique_ptr<FieldBase> const copy(vector.clone(nullptr));
    EXPECT_TRUE(copy->isEqual(vector));
    EXPECT_FALSE(static_cast<Vector<T>&>(*copy).isTracking());
}

TEST(EveryVectorTest, GrowsWithTheDefaultOfItsType)
{
    expectNewElement<float>(0, Types::kFloatType, 4);
    expectNewElement<short>(0, Types::kShortType, 2);
    expectNewElement<std::string>("", Types::kStringType, sizeof(std::string));
    expectNewElement<QvMath::Vector3T<float>>({0, 0, 0}, Types::kVector3FloatType, 12);
    // Not every default is zero: the quaternion, the matrix and the transform start as identity,
    // the color with ones.
    expectNewElement<QvMath::QuaternionT<float>>({1, 0, 0, 0}, Types::kQuaternionFloatType, 16);
    expectNewElement<QvMath::Matrix44T<float>>(QvMath::Matrix44T<float>::kIdentity, Types::kMatrix44FloatType, 64);
    expectNewElement<Qv::QvColor>(Qv::QvColor(1, 1, 1, 1), Types::kColorType, 16);
    expectNewElement<Qv::QvTransform>(Qv::QvTransform::kIdentity, Types::kTransformType, 128);
}

/// JSON object files do not tell all types of vectors.
TEST(EveryVectorTest, InitialisesFromIntegersAndFromEmptyVectors)
{
    Vector<int> integers("integers", nullptr);
    integers.resize(2);
    integers.setValue(1, -1);
    integers.setMetadata(kMetadataHidden, true);
    Vector<unsigned int> vector("vector", nullptr);
    EXPECT_FALSE(vector.copyValue(integers));
    // Unlike copyValue, this converts between element types: -1 becomes 4294967295, which is 2^32
    // - 1. The metadata comes along.
    EXPECT_TRUE(vector.initializeFrom(integers));
    EXPECT_EQ(vector.getValue(1), 4294967295u);
    EXPECT_TRUE(vector.getMetadataAsBool(kMetadataHidden));

    Vector<double> const empty("empty", nullptr);
    EXPECT_TRUE(vector.initializeFrom(empty));
    EXPECT_EQ(vector.size(), 0u);
}

} // namespace

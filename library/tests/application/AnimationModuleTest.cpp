/*
 * Checks which extensions are animated in a frame, and in which order. Two extensions, A and B,
 * write into one shared text: their name before the update, their name with an apostrophe after
 * it, so a frame with both reads "ABA'B'". The tests change connections, the application mode and
 * the communication model, and let animations throw or take extensions out while they are being
 * called.
 */
#include "application/AnimationModule.h"

#include "Qv/QvConnection.h"
#include "QvData/Field.h"
#include "TestApplication.h"
#include "extensions/QvExtensionSorter.h"
#include "objects/QvContentDispatcher.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>
#include <string>

using QvSim::eApplicationMode;

namespace {

class Animated : public QvSim::IExtension, public QvSim::IAnimation
{
public:
    Animated(QvSim::QvExtension* proxy, std::string& calls)
        : IExtension(proxy, 0)
        , IAnimation(proxy)
        , m_calls(calls)
    {
    }

    void animateOnPreUpdate() override
    {
        // Noted before the callback runs, so an animation that throws still leaves its name.
        m_calls += getName();
        if (whenAnimated) {
            whenAnimated();
        }
    }

    void animateOnPostUpdate() override { m_calls += getName() + "'"; }

    std::function<void()> whenAnimated;

private:
    std::string& m_calls;
};

class AnimationModuleTest : public testing::Test
{
protected:
    AnimationModuleTest()
    {
        for (auto* const extension : {&m_a, &m_b}) {
            *extension = new QvSim::QvExtension;
        }
        m_animatedA = new Animated(m_a.get(), m_calls);
        new Animated(m_b.get(), m_calls);
        m_a->setName("A");
        m_b->setName("B");
    }

    // Runs one update and returns the calls of this frame alone, because the text is emptied
    // first.
    std::string frame()
    {
        m_calls.clear();
        m_application->update();
        return m_calls;
    }

    // Declared first and so destroyed last: both animations hold a reference to it.
    std::string m_calls;
    TestApplication m_application;
    Qv::QvSmartPtr<QvSim::QvExtension> m_a;
    Qv::QvSmartPtr<QvSim::QvExtension> m_b;
    Animated* m_animatedA = nullptr;
};

} // namespace

TEST_F(AnimationModuleTest, WhatDrivesOthersIsAnimatedFirst)
{
    m_application->add(m_a.get());
    m_application->add(m_b.get());
    EXPECT_EQ(frame(), "ABA'B'");
    QvData::Field<int> output("out", 1, m_b->getOutputContainer());
    QvData::Field<int> input("in", 0, m_a->getInputContainer());
    Qv::QvConnection const connection(&output, &input, false);
    // B's output now drives A's input. Once the sorter has been built, B comes first in both
    // passes although it was added second.
    QvSim::QvExtensionSorter::instance().build();
    EXPECT_EQ(frame(), "BAB'A'");

    m_animatedA->whenAnimated = [] { throw std::runtime_error("boom"); };
    // The exception does not leave the update, and A still gets its call after it.
    EXPECT_EQ(frame(), "BAB'A'");
    m_application->remove(m_b.get());
    EXPECT_EQ(frame(), "AA'");
}

TEST_F(AnimationModuleTest, RestsInPlaybackModeAndOnSlaves)
{
    m_application->add(m_a.get());
    m_application->_setApplicationMode(eApplicationMode::kPlayback);
    EXPECT_EQ(frame(), "");
    m_application->_setApplicationMode(eApplicationMode::kEditing);
    EXPECT_EQ(frame(), "AA'");
    m_application->setCommunicationModel(QvSim::eCommunicationModel::kSlave);
    EXPECT_EQ(frame(), "");
    // B joins while the application is a slave. Back as master, the application still animates A
    // alone.
    m_application->add(m_b.get());
    m_application->setCommunicationModel(QvSim::eCommunicationModel::kMaster);
    EXPECT_EQ(frame(), "AA'");

    m_application->setCommunicationModel(QvSim::eCommunicationModel::kSlave);
    // Leaving does work on a slave: A must not be called again when the application becomes the
    // master.
    m_application->remove(m_a.get());
    m_application->setCommunicationModel(QvSim::eCommunicationModel::kMaster);
    EXPECT_EQ(frame(), "");
}

TEST_F(AnimationModuleTest, AnAnimationMayTakeOthersOut)
{
    m_application->add(m_a.get());
    m_application->add(m_b.get());
    // Runs in A's first call, before B has had its turn; B then gets neither of its two calls in
    // this frame.
    m_animatedA->whenAnimated = [&] { m_application->getContentDispatcher()->ignoreExtension(m_b.get(), false); };
    EXPECT_EQ(frame(), "AA'");
    // Now A takes out itself and throws as well. The call after the update is dropped, so only "A"
    // remains; B has been out since the frame before.
    m_animatedA->whenAnimated = [&] {
        m_application->getContentDispatcher()->ignoreExtension(m_a.get(), false);
        throw std::runtime_error("boom");
    };
    EXPECT_EQ(frame(), "A");
}

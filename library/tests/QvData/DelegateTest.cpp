/*
 * Exercises a list of observers that may change while it is being called. The handles returned by
 * add() mute, restore or end a registration, be it from inside a call, from another thread or
 * after the delegate has gone. Most tests use observers that append a name to one string, so a
 * single comparison shows who was called and in what order. call() empties that string first, so
 * its result covers one outermost call with whatever is nested in it.
 */
#include "QvData/Delegate.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

using QvData::DelegateConnection;

namespace {

using Delegate = QvData::Delegate<std::string const&>;
using Observer = std::function<void(std::string const&)>;

class DelegateTest : public ::testing::Test
{
protected:
    /// Notes its name on every call.
    Observer observer(std::string const& name)
    {
        return [this, name](std::string const&) { m_calls += name; };
    }

    std::string call()
    {
        m_calls.clear();
        m_delegate("");
        return m_calls;
    }

    Delegate m_delegate;
    std::string m_calls;
};

TEST_F(DelegateTest, CallsObserversInTheOrderOfTheirRegistration)
{
    m_delegate.add(observer("a"));
    DelegateConnection const b = m_delegate.add(observer("b"));
    m_delegate.add(observer("a"));
    EXPECT_EQ(call(), "aba");

    // Muting keeps the place in the order: after connect() the result is "aba" again and not
    // "aab".
    b.disconnect();
    EXPECT_EQ(call(), "aa");
    b.connect();
    EXPECT_EQ(call(), "aba");
    b.destroy();
    // Ending a registration twice must not touch the others; both "a" observers stay.
    b.destroy();
    EXPECT_EQ(call(), "aa");
}

TEST_F(DelegateTest, AnObserverAddedDuringACallIsFirstCalledByTheNextOutermostOne)
{
    int depth = 0;
    m_delegate.add(Observer([&](std::string const& text) {
        // Only the first run adds and calls again. The nested run sees depth 1 and just notes "old
        // ", and neither level reaches the new observer, which gives "old old ".
        if (depth++ == 0) {
            m_delegate.add(observer("new"));
            m_delegate(text);
        }
        m_calls += "old ";
    }));
    EXPECT_EQ(call(), "old old ");
    EXPECT_EQ(call(), "old new");
}

TEST_F(DelegateTest, AnObserverRemovedOrMutedDuringACallIsNotCalled)
{
    DelegateConnection removed;
    DelegateConnection muted;
    DelegateConnection self;
    // The lambda refers to handles that are assigned only after add() has returned, so it must not
    // be called before that.
    self = m_delegate.add(Observer([&](std::string const&) {
        removed.destroy();
        muted.disconnect();
        // The observer ends its own registration but runs on to note "first ", so the callable
        // must live until its body is done.
        self.destroy();
        m_calls += "first ";
    }));
    removed = m_delegate.add(observer("removed "));
    muted = m_delegate.add(observer("muted "));
    m_delegate.add(observer("last"));
    EXPECT_EQ(call(), "first last");
    // A muted registration still exists and can return, while the two destroyed ones are gone for
    // good.
    muted.connect();
    EXPECT_EQ(call(), "muted last");
}

TEST_F(DelegateTest, TellsItsOwnerOnceWhenTheLastRegistrationGoes)
{
    int emptied = 0;
    m_delegate.setOnEmpty([&] { ++emptied; });
    // Nothing is registered yet, so clearing removes nothing and the owner is not told.
    m_delegate.clear();
    EXPECT_EQ(emptied, 0);

    // An observer that ends itself twice during its own call counts once.
    DelegateConnection connection;
    connection = m_delegate.add(Observer([&](std::string const&) {
        connection.destroy();
        connection.destroy();
    }));
    // Muting leaves the registration in place: empty() looks at connected observers,
    // hasRegistrations() at the muted ones too, and the owner hears nothing yet.
    connection.disconnect();
    EXPECT_TRUE(m_delegate.empty());
    EXPECT_TRUE(m_delegate.hasRegistrations());
    EXPECT_EQ(emptied, 0);
    connection.connect();
    call();
    EXPECT_EQ(emptied, 1);

    m_delegate.add(observer("a"));
    m_delegate.add(observer("b"));
    // Two registrations go at once, but the owner is told once, from 1 to 2.
    m_delegate.clear();
    EXPECT_EQ(emptied, 2);
    EXPECT_EQ(call(), "");
}

TEST_F(DelegateTest, AnExceptionReachesTheCallerAndLeavesTheDelegateUsable)
{
    DelegateConnection const thrower =
        m_delegate.add(Observer([](std::string const&) { throw std::runtime_error("observer"); }));
    m_delegate.add(observer("a"));
    EXPECT_THROW(call(), std::runtime_error);
    thrower.destroy();
    EXPECT_EQ(call(), "a");
}

TEST_F(DelegateTest, ObserversComeAndGoOnAnotherThreadDuringCalls)
{
    std::atomic<int> heard = 0;
    std::atomic<bool> done = false;
    std::thread registrar([&] {
        for (int i = 0; i < 2000; ++i) {
            DelegateConnection const first = m_delegate.add(Observer([&](std::string const&) { ++heard; }));
            DelegateConnection const second = m_delegate.add(Observer([&](std::string const&) { ++heard; }));
            first.destroy();
            second.destroy();
        }
        done = true;
    });
    while (!done) {
        m_delegate("");
    }
    // After the join both handles of each round are destroyed, so the count set to 0 must stay 0
    // in one more call.
    registrar.join();
    heard = 0;
    m_delegate("");
    EXPECT_EQ(heard, 0);
}

TEST(DelegateConnectionTest, OutlivesItsDelegate)
{
    auto delegate = std::make_unique<Delegate>();
    int emptied = 0;
    delegate->setOnEmpty([&] { ++emptied; });
    DelegateConnection const idle = delegate->add(Observer([](std::string const&) {}));
    EXPECT_TRUE(idle.isConnected());
    // The delegate dies with a registration left. That does not count as becoming empty, so
    // emptied stays 0.
    delegate = nullptr;
    EXPECT_FALSE(idle.isRegistered());
    idle.connect();
    idle.disconnect();
    idle.destroy();
    DelegateConnection().destroy();
    EXPECT_EQ(emptied, 0);
}

/// The handle must not lead back to the delegate, even when the observer was removed before.
TEST(DelegateConnectionTest, AnObserverMayDestroyItsDelegate)
{
    for (bool const removedBefore : {false, true}) {
        auto delegate = std::make_unique<Delegate>();
        DelegateConnection self;
        self = delegate->add(Observer([&](std::string const&) {
            if (removedBefore) {
                self.destroy();
            }
            // The delegate goes in the middle of its own call. The lambda must survive until its
            // body ends, because it still uses self, and the call must not go on to the second
            // observer.
            delegate = nullptr;
            self.destroy();
        }));
        delegate->add(Observer([](std::string const&) { FAIL() << "the delegate is gone"; }));
        (*delegate)("");
        EXPECT_FALSE(self.isRegistered());
    }
}

} // namespace

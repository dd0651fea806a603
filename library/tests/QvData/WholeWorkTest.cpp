/*
 * Checks that a failing observer stops neither the other observers nor the operation that caused
 * the call; its exception comes out once the whole is done. The tests go from a single field over
 * copies of containers to observers that set further fields and to nested WholeWork objects. A
 * failure still held when the outer object ends without finish goes to the log, while code run by
 * callPlugin gets its exception at once.
 */
#include "QvData/WholeWork.h"

#include "QvData/Container.h"
#include "QvData/Field.h"
#include "RecordedLog.h"
#include "extensions/CallPlugin.h"

#include <gtest/gtest.h>

#include <functional>
#include <stdexcept>
#include <string>

using namespace QvData;

namespace {

/// Two fields, of which the first has an observer that always fails.
struct Pair
{
    Pair()
    {
        first.addObserver([](int) { throw std::runtime_error("observer"); });
    }

    Container group{"group", nullptr};
    Field<int> first{"first", 0, &group};
    Field<int> second{"second", 0, &group};
};

} // namespace

TEST(WholeWork, AllHearOfAChangeAlthoughOneFails)
{
    Pair pair;
    int heard = 0;
    // Added after the failing observer, so it is heard only if the calls go on past the exception.
    pair.first.addObserver([&](int) { ++heard; });
    EXPECT_THROW(pair.first = 1, std::runtime_error);
    EXPECT_EQ(heard, 1);
}

TEST(WholeWork, CopiesAllValuesAlthoughAnObserverFails)
{
    Container source("group", nullptr);
    Field<int> const first("first", 1, &source);
    Field<int> const second("second", 2, &source);
    // Three ways to copy a container. The observer of the first field fails on the way, yet the
    // second field must receive its 2 before the exception comes out.
    std::function<void(Container&)> const copies[] = {[&](Container& target) { target = source; },
        [&](Container& target) { target.initializeFrom(source); },
        [&](Container& target) { source.copyFieldsTo(&target); }};
    for (auto const& copy : copies) {
        Pair pair;
        EXPECT_THROW(copy(pair.group), std::runtime_error);
        EXPECT_TRUE(pair.group.isEqual(source));
    }
}

TEST(WholeWork, AnObserverHandsItsValueToAllAlthoughOneFails)
{
    Pair pair;
    Field<int> source("source", 0, nullptr);
    source.addObserver([&](int value) {
        // Fails inside an observer but must not throw here, or the second field would stay at 0.
        pair.first = value;
        pair.second = value;
    });
    EXPECT_THROW(source = 2, std::runtime_error);
    EXPECT_EQ(pair.second.getValue(), 2);
}

TEST(WholeWork, CodeWhoseExceptionsAreCaughtGetsItsOwn)
{
    Pair pair;
    std::string caught;
    bool goesOn = false;
    {
        WholeWork work;
        QvSim::callPlugin(
            [&] {
                // Throws right here although a WholeWork is open around it, so the next line is
                // not reached and nothing is left for finish.
                pair.first = 1;
                goesOn = true;
            },
            [&](char const* text) { caught = text; });
        EXPECT_NO_THROW(work.finish());
    }
    EXPECT_EQ(caught, "observer");
    EXPECT_FALSE(goesOn);
}

TEST(WholeWork, LogsWhatNobodyTakes)
{
    Pair pair;
    RecordedLog const log;
    {
        WholeWork const work;
        WholeWork inner;
        pair.first = 1;
        // The inner work hands the failure to the outer one instead of throwing. The outer one
        // ends without finish and logs it, once.
        inner.finish();
    }
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text, "WholeWork: an observer has failed [observer]\n");
    // Nothing is left behind by the logged failure: a later change throws as usual.
    EXPECT_THROW(pair.first = 2, std::runtime_error);
}

TEST(WholeWork, AllHearOfANewNameAlthoughOneFails)
{
    Container group("group", nullptr);
    Field<int> field("first", 0, &group);
    field._setDeletable(true);
    bool isTold = false;
    field.addPropertyObserver([](FieldBase const&) { throw std::runtime_error("observer"); });
    field.addPropertyObserver([&](FieldBase const&) { isTold = true; });
    EXPECT_THROW(field.setID("second"), std::runtime_error);
    EXPECT_TRUE(isTold);
}

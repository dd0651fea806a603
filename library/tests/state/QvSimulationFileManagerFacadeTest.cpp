/*
 * Checks how the facade carries out load and unload requests and whom it tells of them. A listener
 * turns its calls into one text, so that a single comparison covers their kind, order and result.
 * A request returns its id at once; with an application the calls come during update(), without
 * one the answer comes before the request returns. Other tests let listeners leave, throw or
 * destroy the facade in the middle of a call, and let a second thread make requests or destroy
 * facades while events arrive.
 */
#include "state/QvSimulationFileManagerFacade.h"

#include "../application/TestApplication.h"
#include "TruckFiles.h"
#include "events/EventManagerInternal.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>

namespace {

using namespace QvSim;
using Facade = QvSimulationFileManagerFacade;

/// Writes down its calls, which may come on any thread.
class Notes : public Facade::Listener
{
public:
    void onRequestedObjectLoaded(QvUuid const& requestId, std::string const& name, RequestResult result) override
    {
        end("load", requestId, name, result);
    }

    void onRequestedObjectUnloaded(QvUuid const& requestId, std::string const& name, RequestResult result) override
    {
        end("unload", requestId, name, result);
    }

    void onObjectAboutToLoad(std::string const& file) override { add("reads " + QvPlatform::File(file).getBaseName()); }

    void onObjectLoaded(std::string const& name) override { add("+" + name); }

    void onObjectAboutToUnload(std::string const& name) override { add("removes " + name); }

    void onObjectUnloaded(std::string const& name) override { add("-" + name); }

    // Returns the notes since the last call and empties them, so each comparison sees only what is
    // new.
    std::string take()
    {
        std::lock_guard const lock(m_mutex);
        return std::exchange(m_text, {});
    }

    // Runs after each note and outside the lock, so it may call the facade or throw; the note
    // itself is already written by then.
    std::function<void()> onNote;
    // The ids of answered requests. The tests read it without the lock, so only when no call can
    // be under way.
    std::set<QvUuid> ended;

private:
    void end(char const* what, QvUuid const& requestId, std::string const& name, RequestResult result)
    {
        {
            // The lock must end before add() is called, which takes the same mutex; a std::mutex
            // cannot be locked twice by one thread.
            std::lock_guard const lock(m_mutex);
            // insert() yields false for an id that is already there, so a second answer to the
            // same request fails here.
            EXPECT_TRUE(ended.insert(requestId).second);
        }
        add(std::string(what) + " " + name + "=" + std::to_string(result));
    }

    void add(std::string const& text)
    {
        {
            std::lock_guard const lock(m_mutex);
            m_text += text + ", ";
        }
        if (onNote) {
            onNote();
        }
    }

    std::string m_text;
    std::mutex m_mutex;
};

class FacadeTest : public testing::Test
{
protected:
    TruckFiles m_files;
    // Optional, so that a test can end the application and start another while the facade lives
    // on.
    std::optional<TestApplication> m_application{std::in_place};
    Qv::QvSmartPtr<Notes> m_notes{new Notes};
};

} // namespace

TEST_F(FacadeTest, EverybodyHearsOfAllObjectsAndTheAskerOfHisRequests)
{
    Facade facade;
    Facade other;
    Qv::QvSmartPtr<Notes> const otherNotes(new Notes);
    facade.registerListener(m_notes.get());
    other.registerListener(otherNotes.get());
    // The cases build on each other: the first loads Crane, so the second is refused without
    // reading the file, and the last can remove it. A refused or failed request is answered with
    // an empty name, or with the requested one if that is taken, and the other facade never gets
    // an answer.
    struct
    {
        std::function<QvUuid()> request;
        char const* notes;
        char const* otherNotes;
    } const cases[] = {
        {[&] { return facade.loadObject(m_files.truck, "Crane"); }, "reads truck, +Crane, load Crane=0, ",
            "reads truck, +Crane, "},
        {[&] { return facade.loadObject(m_files.truck, "Crane"); }, "load Crane=1, ", ""},
        {[&] { return facade.loadObject(m_files.path("none"), "Digger"); }, "reads none, load =2, ", "reads none, "},
        {[&] { return facade.unloadObject("Digger"); }, "unload =3, ", ""},
        {[&] { return facade.unloadObject("Crane"); }, "removes Crane, -Crane, unload Crane=0, ",
            "removes Crane, -Crane, "},
    };
    for (auto const& [request, notes, others] : cases) {
        QvUuid const id = request();
        // The request has only been queued; nothing may be noted before update().
        EXPECT_EQ(m_notes->take(), "");
        (*m_application)->update();
        EXPECT_EQ(m_notes->take(), notes);
        EXPECT_TRUE(m_notes->ended.contains(id));
        EXPECT_EQ(otherNotes->take(), others);
    }
}

TEST_F(FacadeTest, WhoLeavesWhenTheObjectIsLoadedStillGetsTheAnswer)
{
    Facade facade;
    facade.registerListener(m_notes.get());
    int notes = 0;
    m_notes->onNote = [&] {
        // The first note is "reads truck", the second "+Crane". Leaving at the second still brings
        // the answer, but nothing of the later unload.
        if (++notes == 2) {
            facade.unregisterListener(m_notes.get());
        }
    };
    facade.loadObject(m_files.truck, "Crane");
    (*m_application)->update();
    facade.unloadObject("Crane");
    (*m_application)->update();
    EXPECT_EQ(m_notes->take(), "reads truck, +Crane, load Crane=0, ");
}

TEST_F(FacadeTest, WithoutAnApplicationTheAnswerComesAtOnce)
{
    Facade facade;
    facade.registerListener(m_notes.get());
    m_application.reset();
    facade.loadObject(m_files.truck, "Crane");
    facade.unloadObject("Crane");
    EXPECT_EQ(m_notes->take(), "load Crane=4, unload Crane=4, ");
    m_notes->onNote = [] { throw std::runtime_error("no time"); };
    facade.loadObject(m_files.truck, "Crane");
    // The listener throws after it has written its note, so the text is there although the call
    // failed. The exception must not come out of loadObject().
    EXPECT_EQ(m_notes->take(), "load Crane=4, ");
    m_notes->onNote = nullptr;

    // The same facade must find the new application, without being registered or made again.
    m_application.emplace();
    facade.loadObject(m_files.truck, "Crane");
    (*m_application)->update();
    EXPECT_EQ(m_notes->take(), "reads truck, +Crane, load Crane=0, ");
}

TEST_F(FacadeTest, WhoThrowsKeepsNobodyFromTheAnswer)
{
    Facade facade;
    Qv::QvSmartPtr<Notes> const next(new Notes);
    facade.registerListener(m_notes.get());
    facade.registerListener(next.get());
    m_notes->onNote = [] { throw std::runtime_error("no time"); };
    facade.loadObject(m_files.truck, "Crane");
    (*m_application)->update();
    EXPECT_EQ(m_notes->take(), "reads truck, +Crane, load Crane=0, ");
    EXPECT_EQ(next->take(), "reads truck, +Crane, load Crane=0, ");
}

TEST_F(FacadeTest, AListenerBelongsToOneFacade)
{
    auto facade = std::make_unique<Facade>();
    Facade other;
    EXPECT_FALSE(facade->registerListener(nullptr));
    EXPECT_TRUE(facade->registerListener(m_notes.get()));
    EXPECT_FALSE(facade->registerListener(m_notes.get()));
    EXPECT_FALSE(other.registerListener(m_notes.get()));
    // A facade that does not have the listener must leave its registration elsewhere alone, hence
    // the size of 1 below.
    other.unregisterListener(m_notes.get());
    EXPECT_EQ(facade->getListeners().size(), 1u);

    // A listener that unregisters in a call gets no later events.
    m_notes->onNote = [&] { facade->unregisterListener(m_notes.get()); };
    facade->loadObject(m_files.truck, "Crane");
    (*m_application)->update();
    // It left at "reads truck", before the object was loaded, and so misses even the answer. Had
    // it left at "+Crane", the answer would still have come.
    EXPECT_EQ(m_notes->take(), "reads truck, ");
    EXPECT_TRUE(other.registerListener(m_notes.get()));
    other.clearListeners();

    // A listener whose facade is destroyed gets no more calls, although the object is unloaded.
    EXPECT_TRUE(facade->registerListener(m_notes.get()));
    m_notes->onNote = [&] { facade.reset(); };
    facade->unloadObject("Crane");
    (*m_application)->update();
    EXPECT_EQ(m_notes->take(), "removes Crane, ");
    // Only m_notes holds the listener now: neither the destroyed facade nor the one that was
    // cleared may have kept a reference.
    EXPECT_EQ(m_notes->_getRefCountData()->getRefCount(), 1u);
}

/// Also while the application ends.
TEST_F(FacadeTest, EachRequestOfAnotherThreadIsAnsweredOnce)
{
    Facade facade;
    facade.registerListener(m_notes.get());
    // Only the other thread touches this until join(), so it needs no lock.
    std::set<QvUuid> requests;
    std::atomic<bool> isDone = false;
    std::atomic<int> count = 0;
    std::thread thread([&] {
        while (!isDone) {
            requests.insert(facade.loadObject(m_files.path("none"), ""));
            requests.insert(facade.unloadObject("Crane"));
            ++count;
            // Without the pause the requests come faster than they can be carried out.
            std::this_thread::sleep_for(std::chrono::microseconds(50));
        }
    });
    while (count < 100) {
        (*m_application)->update();
    }
    m_application.reset();
    // Ten more rounds after the application has gone make sure that requests without one are among
    // those compared.
    int const former = count;
    while (count < former + 10) {
        std::this_thread::yield();
    }
    isDone = true;
    thread.join();
    // Equal sets mean that no request was left unanswered, including those still queued when the
    // application ended; Notes::end() has checked that none was answered twice.
    EXPECT_EQ(m_notes->ended, requests);
}

/// The events reach callbacks of facades that another thread is destroying.
TEST_F(FacadeTest, FacadesComeAndGoWhileObjectsAreLoaded)
{
    std::atomic<bool> isDone = false;
    std::thread thread([&] {
        for (int i = 0; i < 500; ++i) {
            Facade const facades[20];
        }
        isDone = true;
    });
    // The event is made by hand and sent directly, so no object has to be loaded. There is nothing
    // to compare: the test passes if both threads come to their end.
    EventData loaded;
    loaded << QvUuid::NullUuid() << std::string("Crane") << 0;
    while (!isDone) {
        EventManagerInternal::sendEventLocallyImmediately(kObjectLoadedEventID, loaded);
    }
    thread.join();
}

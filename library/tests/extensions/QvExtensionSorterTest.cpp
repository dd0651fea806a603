/*
 * Drives the process-wide extension sorter through small graphs and checks the order it builds,
 * the connections it lists, the graph text it writes and the calls it makes to its listeners.
 * Extensions are created by name and enter the order only when they are added, while a Connection
 * enters and leaves the sorter in its constructor and destructor. As the tests share one sorter,
 * they unregister their listeners and the fixture takes its extensions out again. A plain model of
 * the rules gives a second opinion on the order, and several tests let another thread or a
 * listener interfere.
 */
#include "extensions/QvExtensionSorter.h"

#include "../Qv/EndDuringCall.h"
#include "Qv/QvConnectionBase.h"
#include "Qv/QvConnectionFactory.h"
#include "QvData/Field.h"
#include "QvData/FieldListener.h"
#include "RecordedLog.h"
#include "extensions/DotWriter.h"
#include "extensions/IExtension.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "training/QvQHLInterface.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <iterator>
#include <map>
#include <random>
#include <sstream>
#include <stdexcept>
#include <thread>

namespace {

using namespace QvSim;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// Transfers no values: the connection only stands in the graph.
class Connection : public Qv::QvConnectionBase
{
public:
    Connection(QvData::FieldBase& source, QvData::FieldBase& sink, bool feedback = false)
        : QvConnectionBase(feedback)
        , m_source(&source)
        , m_sink(&sink)
    {
        setName("c");
        // Comes last, because the sorter and its listeners may ask for both ends during this call.
        // The virtual getters already resolve to this class in its own constructor body.
        QvExtensionSorter::instance()._addConnection(this);
    }

    // The sorter is told here and not in the base class, where getSource and getSink would no
    // longer resolve to this class while listeners still ask for the ends.
    ~Connection() override { QvExtensionSorter::instance()._removeConnection(this); }

    char const* getClassName() const override { return "Connection"; }

    QvData::FieldBase* getSource() const override { return m_source; }

    QvData::FieldBase* getSink() const override { return m_sink; }

    // The node is looked up at each call and not stored, so a field that moves to another
    // container takes its connection along to the new owner.
    QvExtension* getSourceNode() const override { return m_source->getOwnerExtension(); }

    QvExtension* getSinkNode() const override { return m_sink->getOwnerExtension(); }

    bool isSortable() const override { return true; }

private:
    QvData::FieldBase* m_source;
    QvData::FieldBase* m_sink;
};

class Interface : public QvQHLInterface
{
public:
    using QvQHLInterface::QvQHLInterface;
};

class ExtensionSorter : public testing::Test
{
protected:
    // Runs before m_extensions is destroyed, so each extension is still alive when it leaves the
    // sorter. Extensions that were never added are passed as well. Connections are not deleted
    // here: they end together with an extension at one of their ends.
    ~ExtensionSorter() override
    {
        for (auto const& [name, extension] : m_extensions) {
            m_sorter.removeExtension(extension.get());
        }
    }

    // Creates the extension at the first mention of its name and returns the same one afterwards.
    // It is not added to the sorter, so an extension that is only mentioned in connect remains an
    // outsider to the order.
    QvExtension& make(std::string const& name)
    {
        auto& extension = m_extensions[name];
        if (!extension) {
            extension = new QvExtension;
            extension->setName(name.c_str());
            extension->addInput("in", QvData::Types::kDoubleType, 0);
            extension->addOutput("out", QvData::Types::kDoubleType, 0);
        }
        return *extension;
    }

    // The order of the names is the order of registration, which decides between extensions that
    // wait for nobody.
    void add(std::initializer_list<char const*> names)
    {
        for (char const* const name : names) {
            m_sorter.addExtension(&make(name));
        }
    }

    // The caller may delete the result to end the connection early; otherwise it ends with its
    // extensions, so no pointer to it may be used after that.
    Connection* connect(char const* source, char const* sink, bool feedback = false)
    {
        return new Connection(make(source).getOutput("out"), make(sink).getInput("in"), feedback);
    }

    // Builds first, since the sorted list reflects the last build and not the latest change.
    std::vector<std::string> sorted()
    {
        m_sorter.build();
        std::vector<std::string> names;
        for (QvExtension const* const extension : m_sorter.getSortedExtensions()) {
            names.push_back(extension->getName());
        }
        return names;
    }

    QvExtensionSorter& m_sorter = QvExtensionSorter::instance();
    std::map<std::string, Qv::QvSmartPtr<QvExtension>> m_extensions;
};

TEST_F(ExtensionSorter, PutsSourcesBeforeSinks)
{
    add({"M", "L", "K", "alone"});
    connect("K", "L");
    connect("L", "M");
    // K and alone wait for nobody and lead in order of registration. Then K frees L, and L frees
    // M.
    EXPECT_THAT(sorted(), ElementsAre("K", "alone", "L", "M"));
    EXPECT_FALSE(m_sorter.hasGraphCycle());
}

TEST_F(ExtensionSorter, SettlesTiesByTheOrderOfTheConnections)
{
    add({"K", "L", "M", "N"});
    connect("K", "M");
    connect("K", "L");
    connect("M", "N");
    auto* const last = connect("L", "N");
    // Placing K frees M before L, because the connection to M was made first, although L was
    // registered earlier. N has to wait for both.
    EXPECT_THAT(sorted(), ElementsAre("K", "M", "L", "N"));

    // Without an edge the order stays valid.
    auto const build = m_sorter.getLastBuildNumber();
    delete last;
    m_sorter.build();
    EXPECT_EQ(m_sorter.getLastBuildNumber(), build);
    // A new connection does call for a new build, even a feedback connection from an extension to
    // itself, which puts no condition on the order.
    connect("N", "N", true);
    m_sorter.build();
    EXPECT_EQ(m_sorter.getLastBuildNumber(), build + 1);
}

TEST_F(ExtensionSorter, FindsAPlaceForLoops)
{
    add({"S", "U", "V", "R"});
    connect("U", "V");
    auto* const closing = connect("V", "U");
    connect("R", "U");
    connect("V", "S");
    RecordedLog const log(Qv::eLogWarn);
    // R waits for nobody and leads. S feeds nobody and is taken off the end, which leaves U and V,
    // the two on the loop, between them in order of registration.
    EXPECT_THAT(sorted(), ElementsAre("R", "U", "V", "S"));
    EXPECT_TRUE(m_sorter.hasGraphCycle());
    // One message as a heading and one for each extension on the loop; S is fed by the loop but is
    // not on it.
    ASSERT_EQ(log.messages().size(), 3u);
    EXPECT_THAT(log.messages()[0].text, HasSubstr("Connection cycles have been detected."));
    EXPECT_EQ(log.messages()[1].text, "        [qv://U]\n");
    EXPECT_EQ(log.messages()[2].text, "        [qv://V]\n");

    delete closing;
    // As feedback the same edge no longer makes anyone wait: R frees U, U frees V and V frees S,
    // so the same order comes out without a cycle.
    connect("V", "U", true);
    EXPECT_THAT(sorted(), ElementsAre("R", "U", "V", "S"));
    EXPECT_FALSE(m_sorter.hasGraphCycle());
}

TEST_F(ExtensionSorter, PutsWhatAnOutsiderFeedsToTheEnd)
{
    add({"Z", "Y", "A"});
    connect("outsider", "Y");
    connect("Y", "Z");
    RecordedLog const log(Qv::eLogWarn);
    // Y waits for an extension that is never placed, so neither Y nor Z becomes free, and both
    // follow A. Z feeds nobody and is taken off the end first, then Y, which read backwards gives
    // Y, Z.
    EXPECT_THAT(sorted(), ElementsAre("A", "Y", "Z"));
    EXPECT_EQ(log.messages().size(), 1u);
}

TEST_F(ExtensionSorter, LooksThroughInterfaces)
{
    for (char const* const name : {"port", "relay", "dead end"}) {
        new Interface(&make(name));
    }
    add({"Y", "port", "relay", "dead end", "X"});
    // Joins an input to an input, which is how an interface hands its value on.
    auto const pass = [&](char const* from, char const* to) {
        return new Connection(make(from).getInput("in"), make(to).getInput("in"));
    };
    connect("X", "port");
    connect("X", "dead end");
    pass("port", "relay");
    pass("relay", "Y");
    // The interfaces wait for nobody, though X feeds two of them, and so keep their order of
    // registration ahead of X. The path from X through port and relay counts as an edge from X to
    // Y, so Y comes last despite being registered first.
    EXPECT_THAT(sorted(), ElementsAre("port", "relay", "dead end", "X", "Y"));

    // Interfaces that pass the values round in a ring have no end.
    pass("relay", "port");
    EXPECT_THAT(sorted(), ElementsAre("port", "relay", "dead end", "X", "Y"));
    EXPECT_FALSE(m_sorter.hasGraphCycle());
}

/// Loaders work while an application runs, and their connections are known from the start.
TEST_F(ExtensionSorter, BuildsWhileAnotherThreadWorksOnItsContent)
{
    connect("A", "B");
    // Fetched before the thread starts, so that the loader does not touch the fixture's map, which
    // has no lock.
    QvExtension& extension = make("A");
    std::atomic<bool> isDone{false};
    std::thread loader([&] {
        for (int i = 0; i < 500; ++i) {
            new Interface(&extension);
        }
        isDone = true;
    });
    while (!isDone) {
        // Without the reset the order would stay valid after the first round, and build would have
        // nothing to do while the loader works.
        m_sorter.reset();
        m_sorter.build();
    }
    loader.join();
}

/// The rules of the order, in their plainest form.
class Model
{
public:
    struct Edge
    {
        char source;
        char sink;

        bool operator==(Edge const&) const = default;
    };

    // One letter for each extension, in order of registration; one that is removed and added again
    // moves to the end.
    std::string registered;
    // In order of creation and with repeats. An index here belongs to the same index in the test's
    // list of connections.
    std::vector<Edge> connections;

    // Counts for each name the distinct edges that lead to it, places the names that have none,
    // and lets each placed name pay off its outgoing edges. A name whose count reaches zero is
    // placed next. With "ba" registered and an edge from a to b, the counts are b 1 and a 0, so a
    // is placed, b drops to 0 and the result is "ab".
    std::string order() const
    {
        std::string order;
        std::map<char, long> missing;
        auto const edges = distinctEdges();
        for (char const name : registered) {
            // Edges from unregistered sources count too. Nobody ever pays them off, so their sinks
            // end up in leftOver.
            missing[name] = std::ranges::count(edges, name, &Edge::sink);
            order += missing[name] == 0 ? std::string(1, name) : "";
        }
        // The string is also the queue: it grows inside the loop, so its size has to be read anew
        // each time and iterators would not survive.
        for (std::size_t i = 0; i < order.size(); ++i) {
            for (Edge const& edge : edges) {
                if (edge.source == order[i] && isRegistered(edge.sink) && --missing[edge.sink] == 0) {
                    order += edge.sink;
                }
            }
        }
        return order + leftOver(order, edges);
    }

private:
    bool isRegistered(char name) const { return registered.find(name) != std::string::npos; }

    std::vector<Edge> distinctEdges() const
    {
        std::vector<Edge> edges;
        // The predicate searches the very list that is being filled, so the first of equal edges
        // is kept and later ones are dropped. Their order matters, as it settles ties.
        std::ranges::copy_if(connections, std::back_inserter(edges),
            [&](Edge const& edge) { return std::ranges::find(edges, edge) == edges.end(); });
        return edges;
    }

    /// The extensions on loops, then those that the loops feed.
    std::string leftOver(std::string const& placed, std::vector<Edge> const& edges) const
    {
        auto const isLeft = [&](char name) { return isRegistered(name) && placed.find(name) == std::string::npos; };
        std::map<char, long> missing;
        std::string tail;
        for (char const name : registered) {
            // Now the outgoing edges are counted, to peel names off the end. An edge to an
            // unregistered sink is never paid off either, so its source stays with the loops.
            missing[name] = std::ranges::count(edges, name, &Edge::source);
            tail += isLeft(name) && missing[name] == 0 ? std::string(1, name) : "";
        }
        for (std::size_t i = 0; i < tail.size(); ++i) {
            for (Edge const& edge : edges) {
                // Sources that are already placed or not registered may be counted down as well,
                // but isLeft keeps them out of the tail.
                if (edge.sink == tail[i] && --missing[edge.source] == 0 && isLeft(edge.source)) {
                    tail += edge.source;
                }
            }
        }
        std::string loops;
        std::ranges::copy_if(registered, std::back_inserter(loops),
            [&](char name) { return isLeft(name) && tail.find(name) == std::string::npos; });
        // The tail was gathered from the last extension backwards. If y feeds z, it reads "zy" and
        // has to be turned round.
        return loops + std::string(tail.rbegin(), tail.rend());
    }
};

TEST_F(ExtensionSorter, KeepsItsRulesWhateverCameAndWent)
{
    RecordedLog const log(Qv::eLogError);
    // The fixed seed gives the same steps in each run, so a failing step number can be reached
    // again.
    std::mt19937 random(1);
    Model model;
    std::vector<Connection*> connections;
    for (int step = 0; step < 3000; ++step) {
        char const name = static_cast<char>('a' + random() % 7);
        char const other = static_cast<char>('a' + random() % 7);
        if (random() % 2) {
            // erase returns how many letters it removed, so this switches the registration: a
            // registered name leaves, any other joins at the end.
            if (std::erase(model.registered, name)) {
                m_sorter.removeExtension(&make({name}));
            } else {
                model.registered += name;
                m_sorter.addExtension(&make({name}));
            }
        } else if (connections.size() > random() % 12) {
            // The more connections there are, the likelier a deletion. With none the branch is
            // never taken and with 12 it always is, so there are never more than 12.
            std::size_t const index = random() % connections.size();
            delete connections[index];
            connections.erase(connections.begin() + static_cast<std::ptrdiff_t>(index));
            model.connections.erase(model.connections.begin() + static_cast<std::ptrdiff_t>(index));
        } else {
            connections.push_back(connect(std::string{name}.c_str(), std::string{other}.c_str()));
            model.connections.push_back({name, other});
        }
        // Deleting a connection leaves the old order valid, so build would keep it. The model
        // starts from nothing each time, and the sorter has to do the same to be comparable.
        m_sorter.reset();
        std::string order;
        for (std::string const& placed : sorted()) {
            order += placed;
        }
        ASSERT_EQ(order, model.order()) << "step " << step;
    }
}

TEST_F(ExtensionSorter, SortsALongChain)
{
    constexpr int kLength = 3000;
    // Registers from 2999 down to 0, against the direction of the chain, so that the order of
    // registration does not give the result away.
    for (int i = kLength; i-- > 0;) {
        add({std::to_string(i).c_str()});
    }
    for (int i = 1; i < kLength; ++i) {
        connect(std::to_string(i - 1).c_str(), std::to_string(i).c_str());
    }
    auto const names = sorted();
    ASSERT_EQ(names.size(), static_cast<std::size_t>(kLength));
    for (int i = 0; i < kLength; ++i) {
        ASSERT_EQ(names[static_cast<std::size_t>(i)], std::to_string(i));
    }
}

TEST_F(ExtensionSorter, SortsAnArrayAndLeavesStrangersBehind)
{
    add({"B", "A", "C"});
    connect("A", "B");
    Qv::QvArray<Qv::QvSmartPtr<QvExtension>> extensions;
    for (char const* const name : {"stranger", "B", "other", "C", "A"}) {
        extensions.push_back(Qv::QvSmartPtr<QvExtension>(&make(name)));
    }
    RecordedLog const log;
    // No build came before this call, so sortExtensions has to bring the order up to date itself.
    m_sorter.sortExtensions(extensions);
    // A and C wait for nobody and B follows A. The two strangers must not take any of the first
    // three places.
    EXPECT_EQ(extensions[0]->getName(), "A");
    EXPECT_EQ(extensions[1]->getName(), "C");
    EXPECT_EQ(extensions[2]->getName(), "B");
    ASSERT_EQ(log.messages().size(), 1u);
    EXPECT_EQ(log.messages()[0].text,
        "QvExtensionSorter::sortExtensions: 2 extension(s) were not added to QvExtensionSorter\n");
}

// Counts what it hears, and can delete one connection during the first onConnectionAdded that
// reaches it.
class Counter : public QvExtensionSorter::Listener
{
public:
    void onConnectionAdded(Qv::QvConnectionBase*) override
    {
        ++added;
        // The member is cleared before the deletion starts, so calls that arrive during or after
        // it find null, and deleting null does nothing.
        delete std::exchange(unwanted, nullptr);
    }

    void onConnectionRemoved(Qv::QvConnectionBase*) override { ++removed; }

    Qv::QvConnectionBase* unwanted = nullptr;
    int added = 0;
    int removed = 0;
};

TEST_F(ExtensionSorter, KnowsTheConnectionsOfFieldsAndExtensions)
{
    auto* const first = connect("A", "B");
    auto* const second = connect("A", "C");
    auto* const own = connect("A", "A");
    QvExtension& a = make("A");
    // The connection from A to itself is listed twice, once for each of its ends at A.
    EXPECT_THAT(m_sorter.getConnections(&a), ElementsAre(first, second, own, own));
    EXPECT_THAT(m_sorter.getConnectionsFrom(&a), ElementsAre(first, second, own));
    EXPECT_THAT(m_sorter.getConnectionsTo(&a), ElementsAre(own));
    EXPECT_TRUE(m_sorter.isFieldConnectedAsSource(&a.getOutput("out")));
    EXPECT_FALSE(m_sorter.isFieldConnectedAsSink(&a.getOutput("out")));

    Qv::QvSmartPtr<Counter> const counter(new Counter);
    m_sorter.registerListener(counter.get());
    // The second registration has no effect. The first one reports the connections that exist
    // already, hence 3 and not 6.
    m_sorter.registerListener(counter.get());
    EXPECT_EQ(counter->added, 3);
    m_sorter.destroyConnections(&a.getOutput("out"));
    EXPECT_EQ(counter->removed, 3);
    EXPECT_THAT(m_sorter.getConnections(&a), IsEmpty());
    connect("A", "B");
    // Leaving works the other way round: the connection that still exists is reported as removed,
    // which takes the count from 3 to 4.
    m_sorter.unregisterListener(counter.get());
    EXPECT_EQ(counter->added, 4);
    EXPECT_EQ(counter->removed, 4);
}

TEST_F(ExtensionSorter, AListenerMayDeleteConnectionsThatItHearsOf)
{
    connect("A", "B");
    Qv::QvSmartPtr<Counter> const counter(new Counter);
    counter->unwanted = connect("A", "C");
    connect("A", "D");
    m_sorter.registerListener(counter.get());
    // While it hears of A to B, the listener deletes A to C, which must then be skipped. A to D is
    // the second call.
    EXPECT_EQ(counter->added, 2);
    m_sorter.unregisterListener(counter.get());
}

TEST_F(ExtensionSorter, ConnectionsAndListenersStayDuringACallThoughAnotherThreadEndsThem)
{
    struct Slow : QvExtensionSorter::Listener
    {
        void onConnectionAdded(Qv::QvConnectionBase*) override { (*end)(); }

        void onConnectionRemoved(Qv::QvConnectionBase*) override {}

        EndDuringCall* end = nullptr;
    };
    Qv::QvSmartPtr<Slow> const slow(new Slow);
    EndDuringCall endOfConnection([connection = connect("A", "B")] { delete connection; });
    // Must be set before the listener is registered, because registering reports the existing
    // connection at once and the callback follows this pointer.
    slow->end = &endOfConnection;
    m_sorter.registerListener(slow.get());
    EXPECT_TRUE(endOfConnection.hasWaited());

    // The same for the listener: it is unregistered while it is being called for the connection
    // from A to C.
    EndDuringCall endOfListener([&] { m_sorter.unregisterListener(slow.get()); });
    slow->end = &endOfListener;
    connect("A", "C");
    EXPECT_TRUE(endOfListener.hasWaited());
}

/// Hangs when the sorter calls a listener or visitor under its lock.
TEST_F(ExtensionSorter, CallsNobodyWhileOthersWaitForIt)
{
    struct Waiter : QvExtensionSorter::Listener, QvData::FieldListener
    {
        void onConnectionAdded(Qv::QvConnectionBase*) override { letOthersUseTheSorter(); }

        void onConnectionRemoved(Qv::QvConnectionBase*) override { letOthersUseTheSorter(); }

        void onOutgoingConnectionAdded(Qv::QvConnectionBase*) override { letOthersUseTheSorter(); }

        void onOutgoingConnectionRemoved(Qv::QvConnectionBase*) override { letOthersUseTheSorter(); }

        void letOthersUseTheSorter()
        {
            ++calls;
            // Asks from another thread, since a lock that its holder may take again would let a
            // call from this thread pass. The join makes the callback wait for the answer.
            std::thread([] { QvExtensionSorter::instance().getExtensions(); }).join();
        }

        int calls = 0;
    };
    Qv::QvSmartPtr<Waiter> const waiter(new Waiter);
    QvData::FieldBase& source = make("A").getOutput("out");
    source.registerListener(waiter.get());
    connect("A", "B");
    m_sorter.registerListener(waiter.get());
    auto* const second = connect("A", "C");
    delete second;
    m_sorter._foreachConnection(&make("A"), [&](auto*) { waiter->letOthersUseTheSorter(); });
    m_sorter.destroyConnections(&source);
    m_sorter.unregisterListener(waiter.get());
    source.unregisterListener(waiter.get());
    // The first connect gives 1 call, registering with the sorter 1, the second connect 2, its
    // deletion 2, the visit to the one connection left 1, and its destruction 2. Nothing is left
    // to report when the listeners go.
    EXPECT_EQ(waiter->calls, 9);
}

TEST_F(ExtensionSorter, AConnectionEndsWhateverItsListenersThrow)
{
    struct Failing : QvExtensionSorter::Listener
    {
        void onConnectionAdded(Qv::QvConnectionBase*) override { throw std::runtime_error("added"); }

        void onConnectionRemoved(Qv::QvConnectionBase*) override { throw std::runtime_error("removed"); }
    };
    Qv::QvSmartPtr<Failing> const failing(new Failing);
    Qv::QvSmartPtr<Counter> const counter(new Counter);
    m_sorter.registerListener(failing.get());
    m_sorter.registerListener(counter.get());
    RecordedLog const log(Qv::eLogWarn);
    // Both exceptions have to stay inside the sorter. The second arises within a destructor, where
    // one that got out would end the program. Each leaves one warning, and the counter is still
    // told of both events.
    delete connect("A", "B");
    EXPECT_EQ(counter->added, 1);
    EXPECT_EQ(counter->removed, 1);
    EXPECT_EQ(log.messages().size(), 2u);
    m_sorter.unregisterListener(failing.get());
    m_sorter.unregisterListener(counter.get());
}

TEST_F(ExtensionSorter, FollowsFieldsThatMoveWithTheirContainer)
{
    add({"sink", "old", "new"});
    QvExtension& oldOwner = make("old");
    QvExtension& newOwner = make("new");
    auto group = std::make_unique<QvData::Container>("group", oldOwner.getOutputContainer());
    // Declared after its group, so it is destroyed before it, and both are gone before the fixture
    // lets go of its extensions.
    auto field = std::make_unique<QvData::Field<double>>("field", 0.0, group.get());
    auto* const connection = new Connection(*field, make("sink").getInput("in"));
    EXPECT_THAT(sorted(), ElementsAre("old", "new", "sink"));

    // Only the group is taken out, but the field inside it loses its owner too, so its connection
    // no longer belongs to the old extension.
    oldOwner.getOutputContainer()->_removeField(group.get());
    EXPECT_THAT(m_sorter.getConnections(&oldOwner), IsEmpty());
    newOwner.getOutputContainer()->_addField(group.get());
    // Has to leave the sorter before it is erased, because the fixture's destructor no longer
    // finds it in the map.
    m_sorter.removeExtension(&oldOwner);
    m_extensions.erase("old");
    EXPECT_THAT(m_sorter.getConnectionsFrom(&newOwner), ElementsAre(connection));
    EXPECT_THAT(m_sorter.getConnectionsBetween(nullptr, nullptr), ElementsAre(connection));
    EXPECT_THAT(sorted(), ElementsAre("new", "sink"));
}

TEST_F(ExtensionSorter, FindsTheConnectionsBetweenTwoObjects)
{
    Qv::QvSmartPtr<QvObject> const left(new QvObject), right(new QvObject);
    make("A");
    make("B");
    left->add(m_extensions["A"]);
    right->add(m_extensions["B"]);
    auto* const there = connect("A", "B");
    connect("A", "A");
    auto* const back = connect("B", "A");
    // The order of the two objects does not matter, and both directions are found in order of
    // creation. The connection from A to A is left out, as both its ends lie in one object.
    EXPECT_THAT(m_sorter.getConnectionsBetween(right.get(), left.get()), ElementsAre(there, back));
}

TEST_F(ExtensionSorter, WritesTheGraph)
{
    Qv::QvSmartPtr<QvObject> const car(new QvObject);
    car->setName("Car");
    make("Engine 2");
    car->add(m_extensions["Engine 2"]);
    // Neither this extension nor the others are added to the sorter: the graph takes its nodes
    // from the connections.
    connect("Engine 2", "Wheel")->setName("torque");
    connect("Engine 2", "Wheel")->setName("speed");
    connect("Wheel", "Road", true)->setName("grip");
    new Connection(make("Road").getInput("in"), make("Wheel").getOutput("out"));
    std::ostringstream text;
    m_sorter.toDot(text);
    // Connections with the same ends and kind share one edge that lists their names. Nodes and
    // edges are sorted by name and not by creation, so the edge from Road comes before the one
    // from Wheel, though it was made last.
    EXPECT_EQ(text.str(), "digraph G\n{\n\trankdir=LR;\n"
                          "\tEngine_2[label=\"Car.Engine 2\",fillcolor=forestgreen,shape=rarrow,style=filled];\n"
                          "\tRoad[label=\"Road\",fillcolor=lightsteelblue4,shape=ellipse,style=filled];\n"
                          "\tWheel[label=\"Wheel\",fillcolor=lightsteelblue4,shape=ellipse,style=filled];\n"
                          "\tEngine_2 -> Wheel[label=\"torque\\nspeed\\n\"];\n"
                          "\tRoad -> Wheel[weight=0,color=wheat4,fontcolor=wheat4,arrowhead=diamond,label=\"c\\n\"];\n"
                          "\tWheel -> Road[style=dashed,label=\"grip\\n\"];\n}");
}

/// A loader's thread builds content, writes the graph as well, and drops the content.
TEST_F(ExtensionSorter, WritesTheGraphWhileAnotherThreadWorksOnItsContent)
{
    std::atomic<bool> isOver = false;
    std::thread loader([&] {
        while (!isOver) {
            Qv::QvSmartPtr<QvObject> const car(new QvObject);
            Qv::QvSmartPtr<QvExtension> const engine(new QvExtension), wheel(new QvExtension);
            auto* const torque = engine->addOutput("torque", QvData::Types::kDoubleType, 0);
            auto* const input = wheel->addInput("torque", QvData::Types::kDoubleType, 0);
            car->add(engine.get());
            car->add(wheel.get());
            Qv::QvConnectionFactory::_create(torque, input, false);
            std::ostringstream text;
            m_sorter.toDot(text);
        }
    });
    for (int i = 0; i < 2000; ++i) {
        std::ostringstream text;
        m_sorter.toDot(text);
    }
    // The loader goes on until all graphs are written, so it cannot finish early and leave the
    // main thread without a rival.
    isOver = true;
    loader.join();
}

/// Other threads may look at the ends of the connection until it has gone.
TEST_F(ExtensionSorter, AConnectionEndsWhileItsExtensionsAreWhole)
{
    struct Watcher : QvExtensionSorter::Listener
    {
        void onConnectionAdded(Qv::QvConnectionBase*) override {}

        void onConnectionRemoved(Qv::QvConnectionBase* connection) override
        {
            // The cast succeeds only while the field is still a complete Field<double>; once its
            // destructor has reached the base class, the result would be null.
            isWhole = connection->getSinkNode()->getIExtension() &&
                      dynamic_cast<QvData::Field<double>*>(connection->getSink());
        }

        bool isWhole = false;
    };
    struct Gauge : IExtension
    {
        explicit Gauge(QvExtension* proxy)
            : IExtension(proxy, 0)
            , value("value", 0.0, proxy->getInputContainer())
        {
        }

        // As a member it dies with the Gauge, so the connection has to end before that.
        QvData::Field<double> value;
    };
    Qv::QvSmartPtr<Watcher> const watcher(new Watcher);
    m_sorter.registerListener(watcher.get());
    {
        // The reference goes at the end of this block, and the connection ends with it. Its source
        // A lives on in the fixture.
        Qv::QvSmartPtr<QvExtension> const gauge(new QvExtension);
        new Connection(make("A").getOutput("out"), (new Gauge(gauge.get()))->value);
    }
    EXPECT_TRUE(watcher->isWhole);
    m_sorter.unregisterListener(watcher.get());
}

TEST(DotWriter, KeepsEdgesApartWhoseNamesRunTogether)
{
    DotWriter writer;
    auto const type = DotWriter::DotEdge::kOutputToInput;
    // Joined without a separator, both pairs of names would read "ABC" and share an edge.
    EXPECT_NE(writer.getDotEdge("A", "BC", false, type), writer.getDotEdge("AB", "C", false, type));
    EXPECT_NE(writer.getDotEdge("A", "BC", false, type), writer.getDotEdge("A", "BC", true, type));
    EXPECT_EQ(writer.getDotEdge("A", "BC", false, type), writer.getDotEdge("A", "BC", false, type));
}

} // namespace

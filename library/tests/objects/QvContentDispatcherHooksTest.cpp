// Hooks change the content while they are told of it. Modules and listeners have to be told of such a change before the
// call that makes it returns, unless it concerns the extension of a round. In the end they have to know what a simple
// model says.

#include "Qv/FlagGuard.h"
#include "TestContent.h"
#include "application/ApplicationContext.h"
#include "application/QvSimulatorModule.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "objects/ExtensionTree.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvContentRegistry.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

using QvSim::QvExtension;
using QvSim::QvObject;

namespace {

/// The hall stands in the application, or outside. The other items stand in the hall, the store or the box, or outside.
/// The yard is an object outside the application, which holds items, too.
enum Item
{
    kHall,
    kStore,
    kBox,
    kPump,
    kValve,
    kItemCount,
    kYard = kItemCount,
    kOutside
};

constexpr std::array kNames{"hall", "store", "box", "pump", "valve", "yard", "outside"};

/// A change of the content that a hook, or the test itself, makes.
struct Order
{
    enum Kind
    {
        kMove,
        kIgnore,
        kUnignore,
        // The second module or listener of the content is removed, or comes back.
        kExchangeModule,
        kExchangeListener
    };

    Kind kind;
    Item item;
    Item place = kOutside;
    /// 0 is the content of the application, 1 that of a seat. A move concerns both.
    int content = 0;
};

/// The change that a module or listener makes when it is told that an item comes, or goes.
struct Answer
{
    bool comes;
    Item item;
    Order order;
};

std::string toString(Order const& order)
{
    std::string const name = kNames[order.item];
    std::string const content = order.content == 0 ? "" : " for the seat";
    switch (order.kind) {
    case Order::kMove:
        return name + " to " + kNames[order.place];
    case Order::kIgnore:
        return "ignore " + name + content;
    case Order::kUnignore:
        return "unignore " + name + content;
    case Order::kExchangeModule:
        return "exchange the module" + content;
    default:
        return "exchange the listener" + content;
    }
}

std::string toString(Answer const& answer)
{
    return std::string(answer.comes ? " at +" : " at -") + kNames[answer.item] + ": " + toString(answer.order);
}

/// What a module or a listener was told, and how it answers. Each answer is given once.
struct Hearer
{
    void hear(bool comes, QvExtension const* extension)
    {
        auto const item =
            static_cast<Item>(std::find(kNames.begin(), kNames.end(), extension->getName()) - kNames.begin());
        if (has[item] == comes && !isLeaving) {
            fault = "somebody hears twice of a coming or a going";
        } else if (!extension->getApplicationContext().isInApplication()) {
            fault = "somebody hears of what is not in the application";
        }
        has[item] = comes;
        for (std::size_t i = 0; i < answers.size(); ++i) {
            if (answers[i].comes == comes && answers[i].item == item) {
                Order const order = answers[i].order;
                answers.erase(answers.begin() + i);
                obey(item, order);
                return;
            }
        }
    }

    std::function<void(Item, Order const&)> obey;
    std::vector<Answer> answers;
    std::array<bool, kItemCount> has{};
    /// A module or listener that is removed may be told of the end of items that it did not know.
    bool isLeaving = false;
    std::string fault;
};

struct Module : QvSim::ISimulatorModule
{
    explicit Module(QvSim::QvSimulatorModule* proxy)
        : ISimulatorModule(proxy, 0)
    {
    }

    void onExtensionAdded(QvExtension* extension) override
    {
        _addManagedExtension(extension);
        hearer.hear(true, extension);
    }

    void onExtensionRemoved(QvExtension* extension) override
    {
        _removeManagedExtension(extension);
        hearer.hear(false, extension);
    }

    Hearer hearer;
};

struct Listener : QvSim::QvContentDispatcher::Listener
{
    void onExtensionAdded(QvExtension* extension) override { hearer.hear(true, extension); }

    void onExtensionRemoved(QvExtension* extension) override { hearer.hear(false, extension); }

    Hearer hearer;
};

struct Content
{
    Content()
    {
        for (std::size_t i = 0; i < modules.size(); ++i) {
            Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule);
            new Module(node.get());
            modules[i] = QvSim::QvSmartInterface<Module>(node);
            dispatcher->registerModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(node));
            listeners[i] = new Listener;
            dispatcher->registerListener(listeners[i].get());
        }
    }

    void exchangeModule()
    {
        QvSim::QvSmartInterface<QvSim::ISimulatorModule> const module(modules[1].getExtension());
        hasSecondModule = !hasSecondModule;
        if (hasSecondModule) {
            dispatcher->registerModule(module);
        } else {
            Qv::FlagGuard const leaving(modules[1]->hearer.isLeaving);
            dispatcher->unRegisterModule(module);
        }
    }

    void exchangeListener()
    {
        hasSecondListener = !hasSecondListener;
        if (hasSecondListener) {
            dispatcher->registerListener(listeners[1].get());
        } else {
            Qv::FlagGuard const leaving(listeners[1]->hearer.isLeaving);
            dispatcher->unregisterListener(listeners[1].get());
        }
    }

    bool isAnybodyLeaving() const { return modules[1]->hearer.isLeaving || listeners[1]->hearer.isLeaving; }

    std::array<QvSim::QvSmartInterface<Module>, 2> modules;
    std::array<Qv::QvSmartPtr<Listener>, 2> listeners;
    bool hasSecondModule = true;
    bool hasSecondListener = true;
    Qv::QvSmartPtr<QvSim::QvContentDispatcher> dispatcher{new QvSim::QvContentDispatcher};
};

using Contents = std::array<Content, 2>;

/// Hands what is in the application to both contents.
struct Root : TestContent::Box
{
    Root(QvObject* proxy, Contents& held)
        : Box(proxy)
        , contents(held)
    {
    }

    bool onExtensionAdded(QvExtension* extension) override
    {
        for (Content const& content : contents) {
            // A hook of the first content may have taken the extension out again.
            if (extension->getOwner() == getObjectProxy()) {
                content.dispatcher->addExtension(extension);
            }
        }
        return true;
    }

    void onExtensionRemoved(QvExtension* extension) override
    {
        for (Content const& content : contents) {
            content.dispatcher->removeExtension(extension);
        }
    }

    Contents& contents;
};

/// Knows whether it is active.
struct Activity
{
    virtual ~Activity() = default;

    bool isActive = false;
};

template <class Implementation>
struct Watched : Implementation, Activity
{
    using Implementation::Implementation;

    void onActive() override { isActive = true; }

    void onInactive() override { isActive = false; }
};

class World
{
public:
    World()
    {
        auto const data = std::make_shared<QvSim::ApplicationContextData>();
        data->m_inApplication = true;
        m_root->getFieldsContainer()->_setApplicationContext(QvSim::ApplicationContext(data));
        new Root(m_root.get(), m_contents);
        for (int item = kHall; item < kItemCount; ++item) {
            if (item < kPump) {
                Qv::QvSmartPtr<QvObject> const box(new QvObject);
                new Watched<TestContent::Box>(box.get());
                m_items[item] = box;
            } else {
                m_items[item] = Qv::QvSmartPtr<QvExtension>(new QvExtension);
                new Watched<TestContent::Pump>(m_items[item].get());
            }
            m_items[item]->setName(kNames[item]);
        }
        for (Hearer* const hearer : hearers()) {
            hearer->obey = [this](Item told, Order const& order) {
                m_isTold[told] = kTold;
                obey(order);
            };
        }
    }

    /// The modules and listeners of the application's content, and then those of the seat's.
    std::array<Hearer*, 8> hearers() const
    {
        std::array<Hearer*, 8> all;
        for (std::size_t i = 0; i < all.size(); ++i) {
            Content const& content = m_contents[i / 4];
            all[i] = i % 4 < 2 ? &content.modules[i % 2]->hearer : &content.listeners[i % 2]->hearer;
        }
        return all;
    }

    /// Checks after the change whether all modules and listeners were told of it.
    void obey(Order const& order)
    {
        if (order.kind == Order::kExchangeModule) {
            m_contents[order.content].exchangeModule();
            return;
        }
        if (order.kind == Order::kExchangeListener) {
            m_contents[order.content].exchangeListener();
            return;
        }
        // A change near an item of which modules and listeners are just being told may have to wait.
        auto const wasTold = m_isTold;
        int const waitingCount = m_waitingCount;
        m_waitingCount += hasToWait(order);
        for (int item = kHall; item < kItemCount; ++item) {
            bool const isAbove =
                isBelow(order.item, item) || (order.kind == Order::kMove && isBelow(order.place, item));
            m_isTold[item] = std::max(m_isTold[item], isBelow(item, order.item) ? kTold : isAbove ? kAboveTold : kFree);
        }
        carryOut(order);
        if (waitingCount != m_waitingCount) {
            return;
        }
        for (int item = kHall; item < kItemCount; ++item) {
            if (m_isTold[item] == kTold && wasTold[item] != kTold && m_fault.empty()) {
                m_fault = findFault(static_cast<Item>(item), false);
                m_fault += m_fault.empty() ? "" : " when this returns: " + toString(order);
            }
        }
        m_isTold = wasTold;
    }

    void endIgnores()
    {
        for (auto const& item : m_items) {
            for (Content const& content : m_contents) {
                while (content.dispatcher->unignoreExtension(item.get()) > 0) {
                }
            }
        }
    }

    /// Empty when all modules and listeners know the present content, and were told of it in time.
    std::string findFault()
    {
        m_isTold = {};
        std::size_t listed = 0;
        for (int item = kHall; item < kItemCount; ++item) {
            listed += QvSim::isAtOrBelow(m_items[item].get(), m_root.get());
            if (m_fault.empty()) {
                m_fault = findFault(static_cast<Item>(item), true);
            }
        }
        for (Hearer const* const hearer : hearers()) {
            m_fault = m_fault.empty() ? hearer->fault : m_fault;
        }
        for (Content const& content : m_contents) {
            if (content.dispatcher->getAllExtensions().size() != listed && m_fault.empty()) {
                m_fault = "the list is wrong";
            }
        }
        return m_fault;
    }

private:
    enum Told
    {
        kFree,
        /// Modules and listeners are being told of an item that is or was in this one.
        kAboveTold,
        kTold
    };

    /// An item is below itself.
    bool isBelow(int item, int top) const
    {
        return item < kItemCount && QvSim::isAtOrBelow(m_items[item].get(), m_items[top].get());
    }

    bool hasToWait(Order const& order) const
    {
        // A removed module or listener is just being told of one item after the other.
        bool waits =
            m_isTold[order.item] != kFree || m_contents[0].isAnybodyLeaving() || m_contents[1].isAnybodyLeaving();
        for (int item = kHall; item < kItemCount; ++item) {
            waits = waits || (m_isTold[item] == kTold && (isBelow(item, order.item) || isBelow(order.place, item)));
        }
        return waits;
    }

    void carryOut(Order const& order)
    {
        QvExtension* const extension = m_items[order.item].get();
        auto const& dispatcher = m_contents[order.content].dispatcher;
        if (order.kind == Order::kIgnore) {
            dispatcher->ignoreExtension(extension, false);
        } else if (order.kind == Order::kUnignore) {
            dispatcher->unignoreExtension(extension);
        } else {
            if (QvObject* const owner = extension->getOwner()) {
                owner->remove(extension);
            }
            if (order.place != kOutside) {
                (order.place == kYard     ? m_yard.get()
                    : order.item == kHall ? m_root.get()
                                          : m_items[order.place]->toObject())
                    ->add(extension);
            }
        }
    }

    /// The second modules and listeners, which may just have come, are told at the end only.
    std::string findFault(Item item, bool atTheEnd) const
    {
        QvExtension* const extension = m_items[item].get();
        bool const isListed = QvSim::isAtOrBelow(extension, m_root.get());
        int offers = 0;
        bool isIgnoredAnywhere = false;
        for (Content const& content : m_contents) {
            bool isIgnored = false;
            for (QvExtension const* above = extension; above; above = above->getOwner()) {
                isIgnored = isIgnored || content.dispatcher->getIgnoreCount(above) > 0;
            }
            isIgnoredAnywhere = isIgnoredAnywhere || isIgnored;
            bool const isOffered = isListed && !isIgnored;
            offers += isOffered ? 1 + content.hasSecondModule : 0;
            auto const isWrong = [&](auto const& members, bool isKnown, bool hasSecond) {
                return members[0]->hearer.has[item] != isKnown ||
                       (atTheEnd && members[1]->hearer.has[item] != (isKnown && hasSecond));
            };
            if (isWrong(content.listeners, isListed, content.hasSecondListener)) {
                return std::string("a listener is wrong about the ") + kNames[item];
            }
            if (isWrong(content.modules, isOffered, content.hasSecondModule)) {
                return std::string("a module is wrong about the ") + kNames[item];
            }
        }
        if (dynamic_cast<Activity const*>(extension->getIExtension())->isActive != (offers > 0)) {
            return std::string(offers > 0 ? "not active: the " : "still active: the ") + kNames[item];
        }
        if (extension->getApplicationContext().isInApplication() != isListed) {
            return std::string(isListed ? "not in the application: the " : "still in the application: the ") +
                   kNames[item];
        }
        if (atTheEnd && (extension->getFieldsContainer()->getManageCount() != offers ||
                            (isListed && QvSim::QvContentRegistry::isIgnored(extension) != isIgnoredAnywhere))) {
            return std::string("a wrong mark on the ") + kNames[item];
        }
        return "";
    }

    std::array<Qv::QvSmartPtr<QvExtension>, kItemCount> m_items;
    Contents m_contents;
    Qv::QvSmartPtr<QvObject> m_root{new QvObject};
    Qv::QvSmartPtr<QvObject> m_yard{new QvObject};
    std::array<Told, kItemCount> m_isTold{};
    int m_waitingCount = 0;
    std::string m_fault;
};

class QvContentDispatcherHooks : public testing::Test
{
protected:
    /// Places the items, has the hearers answer, gives the order, and compares.
    void run(std::vector<Order> const& places, std::vector<std::pair<int, Answer>> const& answers, Order const& order)
    {
        m_world->endIgnores();
        for (Order const& place : places) {
            m_world->obey(place);
        }
        for (auto const& [hearer, answer] : answers) {
            m_world->hearers()[hearer]->answers.push_back(answer);
        }
        m_world->obey(order);
        for (Hearer* const hearer : m_world->hearers()) {
            hearer->answers.clear();
        }
        std::string const fault = m_world->findFault();
        if (fault.empty()) {
            return;
        }
        std::string story;
        for (Order const& place : places) {
            story += toString(place) + ", ";
        }
        story += "then " + toString(order);
        for (auto const& [hearer, answer] : answers) {
            story += "; " + std::to_string(hearer) + toString(answer);
        }
        ADD_FAILURE() << story << ": " << fault;
        m_world.emplace();
    }

    std::optional<World> m_world{std::in_place};
};

} // namespace

/// All places of a store and a pump, all orders, and all ways in which one hook answers, or two with moves.
TEST_F(QvContentDispatcherHooks, EverySmallCaseEndsAsTheTreeIs)
{
    std::vector<Order> const moves{{Order::kMove, kStore, kOutside}, {Order::kMove, kStore, kHall},
        {Order::kMove, kPump, kOutside}, {Order::kMove, kPump, kHall}, {Order::kMove, kPump, kStore}};
    std::vector<Order> orders = moves;
    orders.push_back({Order::kMove, kHall, kHall});
    orders.push_back({Order::kMove, kHall, kOutside});
    for (Item const item : {kHall, kStore, kPump}) {
        orders.push_back({Order::kIgnore, item});
        orders.push_back({Order::kUnignore, item});
    }
    auto const answersWith = [](std::vector<Order> const& answerOrders) {
        std::vector<Answer> answers;
        for (bool const comes : {true, false}) {
            for (Item const item : {kStore, kPump}) {
                for (Order const& order : answerOrders) {
                    answers.push_back({comes, item, order});
                }
            }
        }
        return answers;
    };

    for (Item const storePlace : {kOutside, kHall}) {
        for (Item const pumpPlace : {kOutside, kHall, kStore}) {
            std::vector<Order> places{
                {Order::kMove, kHall, kHall}, {Order::kMove, kStore, storePlace}, {Order::kMove, kPump, pumpPlace}};
            for (Order const& order : moves) {
                for (Answer const& first : answersWith(moves)) {
                    for (Answer const& second : answersWith(moves)) {
                        run(places, {{0, first}, {2, second}}, order);
                    }
                }
            }
            for (Order const& start : {Order{Order::kUnignore, kStore}, Order{Order::kIgnore, kStore}}) {
                places.push_back(start);
                for (Order const& order : orders) {
                    for (Answer const& answer : answersWith(orders)) {
                        run(places, {{0, answer}}, order);
                        run(places, {{2, answer}}, order);
                    }
                }
            }
        }
    }
}

/// The content of the seat hears first that the pump has gone. Its listener sends a module of the other content away,
/// or brings it in.
TEST_F(QvContentDispatcherHooks, AModuleComesAndGoesWhileItsContentHasNotHeardYet)
{
    std::vector<Order> const places{
        {Order::kMove, kHall, kHall}, {Order::kMove, kStore, kHall}, {Order::kMove, kPump, kStore}};
    for (int i = 0; i < 2; ++i) {
        run(places, {{6, {false, kPump, {Order::kExchangeModule, kPump}}}}, {Order::kMove, kPump, kOutside});
    }
}

TEST_F(QvContentDispatcherHooks, AnItemMovesWhileTheStoreIsOfferedAgain)
{
    std::vector<Order> const places{{Order::kMove, kHall, kHall}, {Order::kMove, kStore, kHall},
        {Order::kMove, kPump, kStore}, {Order::kMove, kBox, kStore}, {Order::kMove, kValve, kStore},
        {Order::kIgnore, kStore}};

    // The box leaves before its turn, and returns after that.
    run(places, {{0, {true, kPump, {Order::kMove, kBox, kOutside}}}, {0, {true, kValve, {Order::kMove, kBox, kStore}}}},
        {Order::kUnignore, kStore});

    // The valve comes into the store, and then that leaves the application. They stay in it until all were told.
    std::vector<Order> withoutValve = places;
    withoutValve.push_back({Order::kMove, kValve, kOutside});
    run(withoutValve,
        {{0, {true, kStore, {Order::kMove, kValve, kStore}}}, {1, {true, kStore, {Order::kMove, kStore, kYard}}}},
        {Order::kUnignore, kStore});
}

/// Larger trees and more answers, modules and listeners that come and go included. Each repetition (--gtest_repeat)
/// tries others.
TEST_F(QvContentDispatcherHooks, RandomCasesEndAsTheTreeIs)
{
    static std::minstd_rand random;
    auto const pick = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    auto const pickOrder = [&] {
        constexpr Order::Kind kKinds[] = {Order::kMove, Order::kMove, Order::kMove, Order::kMove, Order::kIgnore,
            Order::kUnignore, Order::kUnignore, Order::kExchangeModule, Order::kExchangeListener};
        constexpr Item kPlaces[] = {kHall, kStore, kBox, kYard, kOutside};
        return Order{kKinds[pick(9)], static_cast<Item>(pick(kItemCount)), kPlaces[pick(5)], pick(2)};
    };
    for (int i = 0; i < 2000 && !HasFailure(); ++i) {
        std::vector<Order> places;
        for (int place = pick(8); place > 0; --place) {
            places.push_back(pickOrder());
        }
        std::vector<std::pair<int, Answer>> answers;
        for (int answer = pick(6); answer > 0; --answer) {
            answers.push_back({pick(8), {pick(2) == 0, static_cast<Item>(pick(kItemCount)), pickOrder()}});
        }
        run(places, answers, pickOrder());
    }
}

// Whatever hooks do with the content while they hear of it: in the end everybody knows what a simple model says.

#include "TestContent.h"
#include "application/QvSimulatorModule.h"
#include "extensions/ISimulatorModule.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvSmartInterface.h"
#include "objects/QvContentDispatcher.h"
#include "objects/QvContentRegistry.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

using QvSim::QvExtension;
using QvSim::QvObject;

namespace {

/// The hall is a top-level extension, or in no content. The others stand in one of the three objects, or outside.
enum Item
{
    kHall,
    kStore,
    kBox,
    kPump,
    kValve,
    kItemCount,
    kOutside = kItemCount
};

constexpr std::array kNames{"hall", "store", "box", "pump", "valve", "outside"};

/// What a hook asks for, or anybody else.
struct Order
{
    enum Kind
    {
        kMove,
        kIgnore,
        kUnignore,
        /// The second module is sent away, or comes back.
        kExchangeModule
    };

    Kind kind;
    Item item;
    Item place = kOutside;
};

/// The order with which somebody answers what he hears: that an item comes, or goes.
struct Answer
{
    bool comes;
    Item item;
    Order order;
};

std::string toString(Order const& order)
{
    std::string const name = kNames[order.item];
    switch (order.kind) {
    case Order::kMove:
        return name + " to " + kNames[order.place];
    case Order::kIgnore:
        return "ignore " + name;
    case Order::kUnignore:
        return "unignore " + name;
    default:
        return "exchange the module";
    }
}

std::string toString(Answer const& answer)
{
    return std::string(answer.comes ? " at +" : " at -") + kNames[answer.item] + ": " + toString(answer.order);
}

/// What a module or a listener has heard, and how he answers. Each answer is given once.
struct Hearer
{
    void hear(bool comes, QvExtension const* extension)
    {
        auto const item =
            static_cast<Item>(std::find(kNames.begin(), kNames.end(), extension->getName()) - kNames.begin());
        isConfused = isConfused || (has[item] == comes && !isLeaving);
        has[item] = comes;
        for (std::size_t i = 0; i < answers.size(); ++i) {
            if (answers[i].comes == comes && answers[i].item == item) {
                Order const order = answers[i].order;
                answers.erase(answers.begin() + i);
                obey(order);
                return;
            }
        }
    }

    std::function<void(Order const&)> obey;
    std::vector<Answer> answers;
    std::array<bool, kItemCount> has{};
    /// Who is sent away may hear in vain that something has gone.
    bool isLeaving = false;
    bool isConfused = false;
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

/// Two modules and a listener hear of the items. A second content, as that of a seat, has the hall as well.
class World
{
public:
    World()
    {
        for (int item = kHall; item < kItemCount; ++item) {
            m_items[item] = item < kPump ? Qv::QvSmartPtr<QvExtension>(TestContent::makeBox(kNames[item]))
                                         : TestContent::makePump(kNames[item]);
        }
        for (auto& module : m_modules) {
            Qv::QvSmartPtr<QvSim::QvSimulatorModule> const node(new QvSim::QvSimulatorModule);
            new Module(node.get());
            module = QvSim::QvSmartInterface<Module>(node);
            m_dispatcher->registerModule(QvSim::QvSmartInterface<QvSim::ISimulatorModule>(node));
        }
        m_dispatcher->registerListener(m_listener.get());
        m_seat->registerListener(m_seatListener.get());
        for (Hearer* const hearer : hearers()) {
            hearer->obey = [this](Order const& order) { obey(order); };
        }
    }

    std::array<Hearer*, 4> hearers() const
    {
        return {&m_modules[0]->hearer, &m_modules[1]->hearer, &m_listener->hearer, &m_seatListener->hearer};
    }

    void obey(Order const& order)
    {
        QvExtension* const extension = m_items[order.item].get();
        switch (order.kind) {
        case Order::kMove:
            move(extension, order.place);
            break;
        case Order::kIgnore:
            m_dispatcher->ignoreExtension(extension, false);
            break;
        case Order::kUnignore:
            m_dispatcher->unignoreExtension(extension);
            break;
        case Order::kExchangeModule:
            exchangeModule();
        }
    }

    void endIgnores()
    {
        for (auto const& item : m_items) {
            while (m_dispatcher->unignoreExtension(item.get()) > 0) {
            }
        }
    }

    /// Empty when everybody knows what is so.
    std::string findFault() const
    {
        std::size_t listed = 0;
        for (int item = kHall; item < kItemCount; ++item) {
            QvExtension* const extension = m_items[item].get();
            bool isIgnored = false;
            QvExtension const* top = nullptr;
            for (QvExtension const* above = extension; above; above = above->getOwner()) {
                isIgnored = isIgnored || m_dispatcher->getIgnoreCount(above) > 0;
                top = above;
            }
            bool const isListed = m_hallIsContent && top == m_items[kHall].get();
            bool const isOffered = isListed && !isIgnored;
            listed += isListed;
            if (m_listener->hearer.has[item] != isListed || m_seatListener->hearer.has[item] != isListed) {
                return std::string("a listener is wrong about the ") + kNames[item];
            }
            if (m_modules[0]->hearer.has[item] != isOffered ||
                m_modules[1]->hearer.has[item] != (isOffered && m_hasSecondModule)) {
                return std::string("a module is wrong about the ") + kNames[item];
            }
            if (extension->getFieldsContainer()->getManageCount() != (isOffered ? 1 + m_hasSecondModule : 0) ||
                (isListed && QvSim::QvContentRegistry::isIgnored(extension) != isIgnored)) {
                return std::string("a wrong mark on the ") + kNames[item];
            }
        }
        if (m_dispatcher->getAllExtensions().size() != listed) {
            return "the list is wrong";
        }
        for (Hearer const* const hearer : hearers()) {
            if (hearer->isConfused) {
                return "somebody hears twice of a coming or a going";
            }
        }
        return "";
    }

private:
    void move(QvExtension* extension, Item place)
    {
        if (extension == m_items[kHall].get()) {
            m_hallIsContent = place != kOutside;
            for (auto const& dispatcher : {m_seat, m_dispatcher}) {
                m_hallIsContent ? dispatcher->addExtension(extension) : dispatcher->removeExtension(extension);
            }
            return;
        }
        if (QvObject* const owner = extension->getOwner()) {
            owner->remove(extension);
        }
        if (place != kOutside) {
            m_items[place]->toObject()->add(extension);
        }
    }

    void exchangeModule()
    {
        QvSim::QvSmartInterface<QvSim::ISimulatorModule> const module(m_modules[1].getExtension());
        m_hasSecondModule = !m_hasSecondModule;
        if (m_hasSecondModule) {
            m_dispatcher->registerModule(module);
        } else {
            m_modules[1]->hearer.isLeaving = true;
            m_dispatcher->unRegisterModule(module);
            m_modules[1]->hearer.isLeaving = false;
        }
    }

    std::array<Qv::QvSmartPtr<QvExtension>, kItemCount> m_items;
    bool m_hallIsContent = false;
    std::array<QvSim::QvSmartInterface<Module>, 2> m_modules;
    bool m_hasSecondModule = true;
    Qv::QvSmartPtr<Listener> m_listener{new Listener};
    Qv::QvSmartPtr<QvSim::QvContentDispatcher> m_dispatcher{new QvSim::QvContentDispatcher};
    Qv::QvSmartPtr<Listener> m_seatListener{new Listener};
    Qv::QvSmartPtr<QvSim::QvContentDispatcher> m_seat{new QvSim::QvContentDispatcher};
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
        run(places, {{3, {false, kPump, {Order::kExchangeModule, kPump}}}}, {Order::kMove, kPump, kOutside});
    }
}

/// Larger trees and more answers, modules that come and go included. Each repetition (--gtest_repeat) tries others.
TEST_F(QvContentDispatcherHooks, RandomCasesEndAsTheTreeIs)
{
    static std::minstd_rand random;
    auto const pick = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    auto const pickOrder = [&] {
        constexpr Order::Kind kKinds[] = {Order::kMove, Order::kMove, Order::kMove, Order::kMove, Order::kIgnore,
            Order::kUnignore, Order::kUnignore, Order::kExchangeModule};
        constexpr Item kPlaces[] = {kHall, kStore, kBox, kOutside};
        return Order{kKinds[pick(8)], static_cast<Item>(pick(kItemCount)), kPlaces[pick(4)]};
    };
    for (int i = 0; i < 2000 && !HasFailure(); ++i) {
        std::vector<Order> places;
        for (int place = pick(8); place > 0; --place) {
            places.push_back(pickOrder());
        }
        std::vector<std::pair<int, Answer>> answers;
        for (int answer = pick(6); answer > 0; --answer) {
            answers.push_back({pick(4), {pick(2) == 0, static_cast<Item>(pick(kItemCount)), pickOrder()}});
        }
        run(places, answers, pickOrder());
    }
}

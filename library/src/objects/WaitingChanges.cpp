#include "WaitingChanges.h"

#include "QvPlatform/QvThread.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvObject.h"

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

namespace QvSim::WaitingChanges {
namespace {

/// An extension that may have died since. While somebody holds this, no other extension has the same one.
using Identity = std::shared_ptr<Qv::QvRefCount::RefCountData>;

/// The changes of one extension's place, or of one object's children.
struct Line
{
    /// While the simulation thread makes a change, hooks there go on with the same extensions at once. Other threads
    /// must not touch these before the change is complete.
    bool holdsUpCaller() const
    {
        return waiting > 0 || (underWay > 0 && context.getSimulationThreadID() != Qv::QvThreadGetID());
    }

    ApplicationContext context;
    int waiting = 0;
    int underWay = 0;
};

using Lines = std::map<Identity, Line>;

struct Table
{
    std::mutex mutex;
    Lines places;
    Lines children;
    /// Most of the time there are none, and nobody takes the lock.
    std::atomic<int> changeCount = 0;
};

Table& getTable()
{
    static auto& table = *new Table;
    return table;
}

/// Stands in the lines until it is complete, or until an application that ends drops its queue.
class Change
{
public:
    Change(ApplicationContext const& context, QvObject const& object, QvExtension const& child,
        std::function<void()> function)
        : m_context(context)
        , m_object(object._getRefCountData())
        , m_child(child._getRefCountData())
        , m_function(std::move(function))
    {
        ++getTable().changeCount;
        updateLines([this](Line& line) {
            line.context = m_context;
            ++line.waiting;
        });
    }

    Change(Change const&) = delete;
    Change& operator=(Change const&) = delete;

    ~Change()
    {
        updateLines([this](Line& line) { --(m_isUnderWay ? line.underWay : line.waiting); });
        --getTable().changeCount;
    }

    void make()
    {
        updateLines([](Line& line) {
            --line.waiting;
            ++line.underWay;
        });
        m_isUnderWay = true;
        m_function();
    }

private:
    template <class Update>
    void updateLines(Update const& update) const
    {
        Table& table = getTable();
        std::lock_guard const lock(table.mutex);
        updateLine(table.places, m_child, update);
        updateLine(table.children, m_object, update);
    }

    template <class Update>
    static void updateLine(Lines& lines, Identity const& extension, Update const& update)
    {
        auto const entry = lines.try_emplace(extension).first;
        update(entry->second);
        if (entry->second.waiting + entry->second.underWay == 0) {
            lines.erase(entry);
        }
    }

    ApplicationContext m_context;
    Identity m_object;
    Identity m_child;
    std::function<void()> m_function;
    bool m_isUnderWay = false;
};

Line const* findLine(Lines const& lines, QvExtension const& extension)
{
    auto const entry = lines.find(extension._getRefCountData());
    return entry != lines.end() && entry->second.holdsUpCaller() ? &entry->second : nullptr;
}

} // namespace

void queue(
    ApplicationContext const& context, QvObject const& object, QvExtension const& child, std::function<void()> function)
{
    // The queue keeps its functions until all have been called, but a change ends, and lets go of its extension, as
    // soon as it is complete.
    auto const change = std::make_shared<std::unique_ptr<Change>>(
        std::make_unique<Change>(context, object, child, std::move(function)));
    context.executeLater([change] { std::exchange(*change, nullptr)->make(); });
}

std::optional<ApplicationContext> findEarlier(QvObject const& object, QvExtension const& child)
{
    Table& table = getTable();
    if (table.changeCount == 0) {
        return {};
    }
    bool const isInApplication = object.getFieldsContainer()->getApplicationContext().isInApplication();
    std::lock_guard const lock(table.mutex);
    Line const* line = findLine(table.places, child);
    if (!line && !isInApplication) {
        line = findLine(table.children, object);
    }
    return line ? std::optional(line->context) : std::nullopt;
}

} // namespace QvSim::WaitingChanges

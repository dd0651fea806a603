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

/// Identifies an extension, which may have died since. While this pointer is held, no other extension gets the same
/// one.
using Identity = std::shared_ptr<Qv::QvRefCount::RefCountData>;

/// The changes of one extension or tree. While the simulation thread makes a change, hooks there go on with the same
/// extensions at once. Other threads must not touch these before the change is complete.
struct Line
{
    ApplicationContext context;
    int waiting = 0;
    /// The waiting changes and those that are being made.
    int incomplete = 0;
};

using Lines = std::map<Identity, Line>;

struct Table
{
    std::mutex mutex;
    /// By the extension that comes or goes.
    Lines moves;
    /// By the object that gains or loses the extension or, outside an application, by the top of that object's tree.
    Lines trees;
    /// Mostly 0: findEarlier() then saves the lock.
    std::atomic<int> changeCount = 0;
};

Table& getTable()
{
    static auto& table = *new Table;
    return table;
}

QvExtension const& treeOf(QvObject const& object)
{
    // Only the simulation thread may walk over what is in an application.
    bool const isInApplication = object.getFieldsContainer()->_getApplicationContextOnAnyThread().isInApplication();
    QvExtension const* top = &object;
    while (QvExtension const* const owner = isInApplication ? nullptr : top->getOwner()) {
        top = owner;
    }
    return *top;
}

/// A change that waits or is being made. It is counted in its lines until it is complete, or until an application that
/// ends drops its queue.
class Change
{
public:
    Change(ApplicationContext const& context, QvObject const& object, QvExtension const& child,
        std::function<void()> function)
        : m_context(context)
        , m_tree(treeOf(object)._getRefCountData())
        , m_child(child._getRefCountData())
        , m_function(std::move(function))
    {
        ++getTable().changeCount;
        updateLines([this](Line& line) {
            line.context = m_context;
            ++line.waiting;
            ++line.incomplete;
        });
    }

    Change(Change const&) = delete;
    Change& operator=(Change const&) = delete;

    ~Change()
    {
        updateLines([this](Line& line) {
            line.waiting -= m_isWaiting ? 1 : 0;
            --line.incomplete;
        });
        --getTable().changeCount;
    }

    void make()
    {
        updateLines([](Line& line) { --line.waiting; });
        m_isWaiting = false;
        m_function();
    }

private:
    template <class Update>
    void updateLines(Update const& update) const
    {
        Table& table = getTable();
        std::lock_guard const lock(table.mutex);
        for (auto const& [lines, extension] : {std::pair(&table.moves, &m_child), std::pair(&table.trees, &m_tree)}) {
            auto const entry = lines->try_emplace(*extension).first;
            update(entry->second);
            if (entry->second.incomplete == 0) {
                lines->erase(entry);
            }
        }
    }

    ApplicationContext m_context;
    Identity m_tree;
    Identity m_child;
    std::function<void()> m_function;
    bool m_isWaiting = true;
};

Line const* findLine(Lines const& lines, QvExtension const& extension)
{
    auto const entry = lines.find(extension._getRefCountData());
    return entry != lines.end() ? &entry->second : nullptr;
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
    QvExtension const& top = treeOf(object);
    std::lock_guard const lock(table.mutex);
    Line const* const moves = findLine(table.moves, child);
    Line const* const tree = findLine(table.trees, top);
    Line const* const childTree = findLine(table.trees, child);
    for (Line const* const line : {moves, tree, findLine(table.moves, top), childTree}) {
        if (line && line->context.getSimulationThreadID() != Qv::QvThreadGetID()) {
            return line->context;
        }
    }
    if (moves && moves->waiting > 0) {
        return moves->context;
    }
    auto const isBeingFilled = [](Line const* line, QvExtension const& extension) {
        return line && line->waiting > 0 && !extension.getApplicationContext().isInApplication();
    };
    if (isBeingFilled(tree, object)) {
        return tree->context;
    }
    return isBeingFilled(childTree, child) ? std::optional(childTree->context) : std::nullopt;
}

} // namespace QvSim::WaitingChanges

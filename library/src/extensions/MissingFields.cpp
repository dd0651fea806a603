/*
 * Repeats searches for fields that could not be found yet, when the container changes. A caller
 * keeps the returned Waiter; the lists hold weak references, so releasing it cancels the search.
 * Each search is called once and has to be registered again if it fails.
 */
#include "extensions/MissingFields.h"

#include "Qv/AllSteps.h"
#include "extensions/QvInputOutputContainer.h"

#include <utility>

namespace QvSim {

MissingFields::MissingFields(Qv::QvInputOutputContainer& fields)
    : m_fields(fields)
{
}

MissingFields::~MissingFields()
{
    // Both observers capture this object and must end before it does.
    m_observer.destroy();
    m_nameObserver.destroy();
}

MissingFields::Waiter MissingFields::wait(std::function<void()> search)
{
    return add(std::move(search), m_waiting);
}

MissingFields::Waiter MissingFields::waitForNextChange(std::function<void()> search)
{
    return add(std::move(search), m_due);
}

MissingFields::Waiter MissingFields::add(std::function<void()> search, Waiters& waiters)
{
    if (!m_observer.isRegistered()) {
        m_observer = m_fields.addObserver([this](QvData::FieldBase const& changed) { onChanged(changed); });
        m_nameObserver = m_fields.addPropertyObserver([this](QvData::FieldBase const&) { _noteArrival(); });
    }
    // Expired entries are swept just before the vector would grow: with capacity 4 and three of
    // four expired, one stays and the new one fits.
    if (waiters.size() == waiters.capacity()) {
        std::erase_if(waiters, [](auto const& waiter) { return waiter.expired(); });
    }
    auto waiter = std::make_shared<std::function<void()>>(std::move(search));
    waiters.push_back(waiter);
    return waiter;
}

void MissingFields::onChanged(QvData::FieldBase const& changed)
{
    auto const& fields = std::as_const(m_fields);
    bool const isText = &changed == &fields.getErrors() || &changed == &fields.getInformations();
    if (changed.getType() != QvData::Types::kContainerType || isText) {
        return;
    }
    search();
}

void MissingFields::search()
{
    // Emptied before the calls, so a search that registers again waits for a later round.
    Waiters due = std::exchange(m_due, {});
    if (std::exchange(m_hasArrivals, false)) {
        due.insert(due.end(), m_waiting.begin(), m_waiting.end());
        m_waiting.clear();
    }
    if (m_waiting.empty()) {
        // After this add() finds no registered observer and registers both anew.
        std::exchange(m_observer, {}).destroy();
        std::exchange(m_nameObserver, {}).destroy();
    }
    // A search that finds its field may transfer a value, whose observers may destroy the extension and this object.
    // The others are called even when one throws: they are in no list any more.
    Qv::AllSteps steps;
    for (auto const& entry : due) {
        // The lock keeps the function alive during its own call.
        if (Waiter const waiter = entry.lock()) {
            steps.run(*waiter);
        }
    }
    steps.finish();
}

} // namespace QvSim

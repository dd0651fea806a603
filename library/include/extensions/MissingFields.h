#pragma once

#include "QvData/DelegateConnection.h"

#include <functional>
#include <memory>
#include <vector>

namespace Qv {

class QvInputOutputContainer;

} // namespace Qv

namespace QvData {

class FieldBase;

} // namespace QvData

namespace QvSim {

/// A waiting list for fields that an extension does not have yet. After fields were added or renamed it calls each
/// waiting function once, to search again. All of them share one observer.
///
/// The field tree of the extension owns it. Like all observers it is not called while the extension is inactive.
class MissingFields
{
public:
    /// Keep this pointer while the function is to wait: without it the function is not called.
    using Waiter = std::shared_ptr<std::function<void()>>;

    explicit MissingFields(Qv::QvInputOutputContainer& fields);
    ~MissingFields();

    /// Calls the function once, when it is time to search again.
    [[nodiscard]] Waiter wait(std::function<void()> search);
    /// For callers whose field is being destroyed: a search now would still find that field. Calls the function once,
    /// after the field has left the tree.
    [[nodiscard]] Waiter waitForNextChange(std::function<void()> search);

    /// Called when a field was added or renamed. The waiting functions are called with the next change of the tree's
    /// structure that is reported to observers.
    void _noteArrival() { m_hasArrivals = true; }

    /// Calls the waiting functions that may find their field by now.
    void search();

private:
    using Waiters = std::vector<std::weak_ptr<std::function<void()>>>;

    Waiter add(std::function<void()> search, Waiters& waiters);
    void onChanged(QvData::FieldBase const& changed);

    Qv::QvInputOutputContainer& m_fields;
    // Both are registered while functions wait.
    QvData::DelegateConnection m_observer;
    QvData::DelegateConnection m_nameObserver;
    bool m_hasArrivals = false;
    /// To be called after the next arrival.
    Waiters m_waiting;
    /// To be called at the next change of the structure.
    Waiters m_due;
};

} // namespace QvSim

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

/// Those who look for fields that an extension does not have. They are called when another search may find more: after
/// fields have come or have got new names. One observer serves them all, however many fields leave one by one.
///
/// The field tree of the extension owns it. Like every observer it hears nothing while the extension rests.
class MissingFields
{
public:
    /// Ends the waiting when it is dropped.
    using Waiter = std::shared_ptr<std::function<void()>>;

    explicit MissingFields(Qv::QvInputOutputContainer& fields);
    ~MissingFields();

    /// Calls the function once, when it is time to search again.
    [[nodiscard]] Waiter wait(std::function<void()> search);
    /// For somebody whose field is just dying: calls the function once, when the field has left.
    [[nodiscard]] Waiter waitForEnd(std::function<void()> search);

    /// A field has come. The tree reports it to its observers later.
    void _noteArrival() { m_hasArrivals = true; }

private:
    using Waiters = std::vector<std::weak_ptr<std::function<void()>>>;

    Waiter add(std::function<void()> search, Waiters& waiters);
    void onChanged(QvData::FieldBase const& changed);

    Qv::QvInputOutputContainer& m_fields;
    // Registered while somebody waits.
    QvData::DelegateConnection m_observer;
    QvData::DelegateConnection m_nameObserver;
    bool m_hasArrivals = false;
    /// To be called after the next arrival.
    Waiters m_waiting;
    /// To be called at the next change of the structure.
    Waiters m_due;
};

} // namespace QvSim

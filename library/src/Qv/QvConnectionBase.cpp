/*
 * Carries the life cycle shared by connections: entering and leaving the sorter, switching on and
 * off, and guarded transfers through the functor of the derived class. transferValue applies the
 * conditions and then calls transferNow, which blocks re-entry. Calls into the sorter and the
 * fields may delete the connection, so a NotificationScope on the stack tells whether the object
 * still exists before members are used again. A derived class has to call _removeFromSorter in its
 * destructor.
 */
#include "Qv/QvConnectionBase.h"

#include "Qv/QvConnectionFunctor.h"
#include "Qv/QvPointer.h"
#include "QvData/FieldBase.h"
#include "QvData/NotificationScope.h"
#include "QvData/Reference.h"
#include "QvPlatform/QvAssert.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionSorter.h"

namespace Qv {

// Watches both fields while the connection is withdrawn from the sorter, and deletes the
// connection when a field becomes invalid.
struct QvConnectionBase::WithdrawnEnds
{
    explicit WithdrawnEnds(QvConnectionBase* connection)
        : source(connection->getSource())
        , sink(connection->getSink())
    {
        for (auto* const end : {&source, &sink}) {
            end->setInvalidNotifier([connection](QvData::FieldBase*) { delete connection; });
        }
    }

    QvData::Reference<QvData::FieldBase> source;
    QvData::Reference<QvData::FieldBase> sink;
};

QvConnectionBase::QvConnectionBase() = default;

QvConnectionBase::QvConnectionBase(bool feedback)
    : m_feedback(feedback)
{
}

QvConnectionBase::~QvConnectionBase()
{
    // Tells the scopes still open on the stack that the object is gone, so their goesOn answers
    // false.
    QvData::NotificationScope::reportEnd(this);
    if (m_inSorter) {
        QvAssertImplementation("library/src/Qv/QvConnectionBase", __LINE__, false,
            "QvConnectionBase is being deleted without being removed from the QvExtensionSorter. Please check the "
            "derived class constructor.\n",
            999);
    }
}

QvSim::QvExtension* QvConnectionBase::getSourceNode() const
{
    QvData::FieldBase const* const source = getSource();
    return source ? source->getOwnerExtension() : nullptr;
}

QvSim::QvExtension* QvConnectionBase::getSinkNode() const
{
    QvData::FieldBase const* const sink = getSink();
    return sink ? sink->getOwnerExtension() : nullptr;
}

// Outside the sorter the flag is merely stored. Inside it, the sorter has to be told to take the
// new value into account.
void QvConnectionBase::setFeedback(bool feedback)
{
    m_feedback = feedback;
    if (m_inSorter) {
        QvSim::QvExtensionSorter::instance()._updateConnection(this);
    }
}

bool QvConnectionBase::isValid() const
{
    return m_functor != nullptr;
}

bool QvConnectionBase::isEnabled() const
{
    return m_functor && m_functor->isEnabled();
}

bool QvConnectionBase::isSortable() const
{
    return false;
}

void QvConnectionBase::transferValue(QvData::FieldBase const* changed)
{
    if (!isEnabled()) {
        return;
    }
    // An output writes to a parameter only while the sink's extension is in editing mode. Without
    // such an extension nothing passes.
    if (m_outputToParameter) {
        QvSim::QvExtension const* const sinkNode = getSinkNode();
        if (!sinkNode || sinkNode->getApplicationMode() != QvSim::eApplicationMode::kEditing) {
            return;
        }
    }
    transferNow(changed);
}

// Needs a functor and does not ask whether it is enabled, so callers settle that first.
void QvConnectionBase::transferNow(QvData::FieldBase const* changed)
{
    // A transfer can come back here through the sink's observers. Returning at once stops a loop
    // such as A to B to A after one round.
    if (m_functor->m_inTransfer) {
        return;
    }

    struct TransferGuard
    {
        explicit TransferGuard(QvConnectionFunctor& transferring)
            : functor(transferring)
        {
            functor.m_inTransfer = true;
            functor.m_deletedInTransfer = &deleted;
        }

        ~TransferGuard()
        {
            // If the functor died during its transfer, the reference dangles and its fields must
            // be left alone.
            if (!deleted) {
                functor.m_inTransfer = false;
                functor.m_deletedInTransfer = nullptr;
            }
        }

        QvConnectionFunctor& functor;
        bool deleted = false;
    } const guard(*m_functor);

    // Goes through the guard because the connection and its m_functor may be gone before transfer
    // returns.
    guard.functor.transfer(changed);
}

void QvConnectionBase::enable(bool transfer)
{
    if (!m_functor) {
        return;
    }
    QvData::NotificationScope const scope(this);
    m_functor->enable();
    _addToSorter();
    // Entering the sorter may have deleted the connection. The direct call to transferNow passes
    // over the editing condition that transferValue applies.
    if (scope.goesOn() && transfer) {
        transferNow(nullptr);
    }
}

// Without withdraw the connection keeps its place in the sorter and only stops moving values. A
// withdrawn one returns through enable.
void QvConnectionBase::disable(bool withdraw)
{
    if (!m_functor) {
        return;
    }
    m_functor->disable();
    if (withdraw) {
        _withdraw();
    }
}

void QvConnectionBase::_withdraw()
{
    if (m_inSorter) {
        // The watch begins before the removal, so there is no moment in which the end of a field
        // would go unnoticed.
        m_withdrawnEnds = std::make_unique<WithdrawnEnds>(this);
        _removeFromSorter();
    }
}

void QvConnectionBase::_addToSorter()
{
    if (!m_inSorter) {
        m_withdrawnEnds = nullptr;
        // Set before the call, so a nested call does not add the connection twice and nothing is
        // written to the object afterwards, when it may be deleted.
        m_inSorter = true;
        QvSim::QvExtensionSorter::instance()._addConnection(this);
    }
}

void QvConnectionBase::_removeFromSorter()
{
    if (!m_inSorter) {
        return;
    }
    QvData::NotificationScope const scope(this);
    // At the end of the process a connection may outlive the sorter.
    if (QvSim::QvExtensionSorter::hasInstance()) {
        QvSim::QvExtensionSorter::instance()._removeConnection(this);
    }
    // The flag is a member, so it may be cleared only if the removal has left the connection
    // alive.
    if (scope.goesOn()) {
        m_inSorter = false;
    }
}

// Enters the connection in the list of the sink and then of the source. False means that the
// connection no longer exists and the caller must not touch it.
bool QvConnectionBase::_joinFields()
{
    QvData::NotificationScope const scope(this);
    QvData::NotificationScope const ends(getSource(), getSink());
    getSink()->_addConnection(this);
    if (scope.goesOn() && ends.goesOn()) {
        getSource()->_addConnection(this);
    }
    if (scope.goesOn() && !ends.goesOn()) {
        // One of the fields died before the connection was in its list, so the field could not delete the connection.
        delete this;
    }
    // The scope is on the stack and remains readable after the deletion above.
    return scope.goesOn();
}

bool QvConnectionBase::_leaveFields()
{
    QvData::NotificationScope const scope(this);
    if (m_isListedBySource) {
        getSource()->_removeConnection(this);
    }
    // The first removal may have ended the connection, so the scope is asked before the member is
    // read.
    if (scope.goesOn() && m_isListedBySink) {
        getSink()->_removeConnection(this);
    }
    return scope.goesOn();
}

void transferValues(std::vector<QvConnectionBase*> const& connections)
{
    // One transfer may delete connections further down the list. With A, B and C, if moving A
    // deletes B, B's pointer reads as null and C is still served.
    std::vector<QvPointer<QvConnectionBase>> const living(connections.begin(), connections.end());
    for (auto const& connection : living) {
        if (connection) {
            connection->transferValue(nullptr);
        }
    }
}

} // namespace Qv

#pragma once

#include "Qv/QvBase.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace QvData {

class FieldBase;

} // namespace QvData

namespace QvSim {

class ExtensionGraph;
class QvExtension;

} // namespace QvSim

namespace Qv {

class QvConnectionFunctor;

/// Lets the value of one field, the source, flow into another, the sink. While a connection is registered with the
/// extension sorter, every change of the source moves its value, on the thread that makes the change.
///
/// The maker of a connection owns it, but it is deleted with the first of its fields that goes: hold it by QvPointer. A
/// derived class makes and deletes the functor and calls _removeFromSorter in its destructor.
class QvConnectionBase : public QvBase
{
public:
    QvConnectionBase();
    explicit QvConnectionBase(bool feedback);
    ~QvConnectionBase() override;

    QvConnectionBase(QvConnectionBase const&) = delete;
    QvConnectionBase& operator=(QvConnectionBase const&) = delete;

    // The extensions that the fields belong to now: they may move with the containers around them.
    virtual QvSim::QvExtension* getSourceNode() const;
    virtual QvSim::QvExtension* getSinkNode() const;
    virtual QvData::FieldBase* getSource() const = 0;
    virtual QvData::FieldBase* getSink() const = 0;

    /// A feedback connection closes a loop: it gives the extensions no order.
    virtual void setFeedback(bool feedback);

    /// A connection that could not be made is invalid: it moves nothing.
    virtual bool isValid() const;

    /// Moves what `changed`, a field of the source, holds; null moves the whole value. A change that comes back to this
    /// connection during its own transfer is ignored.
    virtual void transferValue(QvData::FieldBase const* changed);
    /// With `transfer` the sink also takes the present value of the source.
    virtual void enable(bool transfer);
    /// With `withdraw` the connection also leaves the sorter, and so its fields, until it is enabled.
    virtual void disable(bool withdraw);
    virtual bool isEnabled() const;
    /// Whether the source's extension has to be updated before the sink's.
    virtual bool isSortable() const;

    bool isFeedback() const { return m_feedback; }

    // Listeners of the sorter and observers of the fields may delete the connection during these calls.
    void _addToSorter();
    void _removeFromSorter();

    // Only the sorter calls these. False when the connection was deleted meanwhile.
    bool _joinFields();
    bool _leaveFields();

    /// 0 while the sorter does not know the connection.
    std::uint64_t _getSorterNumber() const { return m_sorterNumber; }

protected:
    /// Leaves the sorter until _addToSorter().
    void _withdraw();
    /// Runs the functor's transfer; afterwards this connection may be deleted.
    void transferNow(QvData::FieldBase const* changed);

    bool m_feedback = false;
    QvConnectionFunctor* m_functor = nullptr;
    bool m_inSorter = false;
    /// An output drives a parameter: values move in editing mode only.
    bool m_outputToParameter = false;

private:
    friend class QvData::FieldBase;
    friend class QvSim::ExtensionGraph;

    struct WithdrawnEnds;

    /// Set while the connection is withdrawn from the sorter. Its fields do not know the connection then and cannot
    /// delete it, so it watches them and deletes itself when one of them dies.
    std::unique_ptr<WithdrawnEnds> m_withdrawnEnds;
    // Whether the source and the sink have this connection in their lists. The fields set these flags, and need not
    // search their lists.
    bool m_isListedBySource = false;
    bool m_isListedBySink = false;
    std::uint64_t m_sorterNumber = 0;
};

/// Has each connection move its whole value. A transfer may delete other connections of the list.
void transferValues(std::vector<QvConnectionBase*> const& connections);

} // namespace Qv

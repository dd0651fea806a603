#pragma once

namespace QvData {

class FieldBase;

} // namespace QvData

namespace Qv {

/// Moves the value of a connection. Its connection owns it and calls it on the thread that changes the source.
class QvConnectionFunctor
{
public:
    QvConnectionFunctor() = default;
    QvConnectionFunctor(QvConnectionFunctor const&) = delete;
    QvConnectionFunctor& operator=(QvConnectionFunctor const&) = delete;
    virtual ~QvConnectionFunctor();

    virtual void disable() = 0;
    virtual void enable() = 0;
    virtual bool isEnabled() const = 0;

    /// `changed` is the leaf field of the source that changed; null moves the whole value.
    virtual void transfer(QvData::FieldBase const* changed) = 0;

protected:
    friend class QvConnectionBase;

    bool m_inTransfer = false;
    bool m_enabled = true;
    /// Set while a transfer runs. What the sink's observers do may delete the connection: the flag then turns true, and
    /// the functor must not be touched any more.
    bool* m_deletedInTransfer = nullptr;
};

} // namespace Qv

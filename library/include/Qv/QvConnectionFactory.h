#pragma once

namespace QvData {

class FieldBase;

} // namespace QvData

namespace Qv {

class QvConnectionBase;

/// Chooses the kind of connection that joins two fields. Belongs to the thread that changes the fields.
class QvConnectionFactory
{
public:
    /// A valid connection, registered with the extension sorter, that the caller owns; null when the fields cannot be
    /// connected. The sink has taken the source's value.
    static QvConnectionBase* _create(QvData::FieldBase* source, QvData::FieldBase* sink, bool feedback);

private:
    static QvConnectionBase* build(QvData::FieldBase* source, QvData::FieldBase* sink, bool feedback);
};

} // namespace Qv

#pragma once

#include "Qv/QvConnectionBase.h"

#include <memory>

namespace Qv {

/// A connection between two fields that are no proxies: plain fields, vectors, or containers, whose children it
/// connects by name. QvConnectionFactory makes it. Ask isValid() afterwards.
class QvConnection : public QvConnectionBase
{
public:
    /// Empty and invalid.
    QvConnection();
    QvConnection(QvData::FieldBase* source, QvData::FieldBase* sink, bool feedback);
    ~QvConnection() override;

    char const* getClassName() const override;
    QvData::FieldBase* getSource() const override;
    QvData::FieldBase* getSink() const override;
    /// A parameter follows an output in editing mode only, so it gives no order.
    bool isSortable() const override;

    /// Whether a connection could move values between the two; their roles do not count.
    static bool areFieldsCompatible(QvData::FieldBase* source, QvData::FieldBase* sink);

private:
    friend class QvConnectionFactory;

    /// Moves the first value. What its observers do may delete this connection.
    void init(QvData::FieldBase* source, QvData::FieldBase* sink);
    static std::unique_ptr<QvConnectionFunctor> createFunctor(QvData::FieldBase* source, QvData::FieldBase* sink);

    QvData::FieldBase* m_source = nullptr;
    QvData::FieldBase* m_sink = nullptr;
};

} // namespace Qv

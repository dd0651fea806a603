#pragma once

#include "Qv/QvConnectionBase.h"

#include <cstdint>

namespace Qv {

/// A connection whose value reaches the sink with the next delivery of local events: at the start of the next frame
/// where there is an application. The source may change on any thread. Plug-ins make and own it.
class QvSimQueuedConnection : public QvConnectionBase
{
public:
    QvSimQueuedConnection(QvData::FieldBase* source, QvData::FieldBase* sink);
    ~QvSimQueuedConnection() override;

    char const* getClassName() const override;
    // Null: its values cross from one frame to the next, whatever the order of the extensions.
    QvSim::QvExtension* getSourceNode() const override;
    QvSim::QvExtension* getSinkNode() const override;
    QvData::FieldBase* getSource() const override;
    QvData::FieldBase* getSink() const override;

    /// The id of the event that carries the values inside this process.
    static std::int32_t const kQueuedConnectionEvent;

private:
    void release();
    void init(QvData::FieldBase& source, QvData::FieldBase& sink);
    static QvConnectionFunctor* createFunctor(QvData::FieldBase& source, QvData::FieldBase& sink);
};

} // namespace Qv

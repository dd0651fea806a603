/*
 * Lets a test see which field changes reach a connection, without writing anything to the sink.
 */
#pragma once

#include "Qv/QvConnectionBase.h"
#include "QvData/FieldBase.h"

#include <functional>
#include <utility>

/// A connection that hands every change it should carry to a function.
class RecordingConnection : public Qv::QvConnectionBase
{
public:
    RecordingConnection(
        QvData::FieldBase& source, QvData::FieldBase& sink, std::function<void(QvData::FieldBase const&)> record)
        : m_source(source)
        , m_sink(sink)
        , m_record(std::move(record))
    {
        // Comes after source, sink and function are set, so the sorter meets a complete
        // connection. The destructor leaves the sorter before these members go.
        _addToSorter();
    }

    ~RecordingConnection() override { _removeFromSorter(); }

    char const* getClassName() const override { return "RecordingConnection"; }

    QvData::FieldBase* getSource() const override { return &m_source; }

    QvData::FieldBase* getSink() const override { return &m_sink; }

    void transferValue(QvData::FieldBase const* changed) override { m_record(*changed); }

private:
    // Plain references, so both fields must outlive the connection.
    QvData::FieldBase& m_source;
    QvData::FieldBase& m_sink;
    std::function<void(QvData::FieldBase const&)> m_record;
};

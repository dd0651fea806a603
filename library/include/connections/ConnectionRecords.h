#pragma once

#include "QvData/FieldArray.h"

#include <cstddef>

/// What an extension does with all the connection records that it holds. Connections move values, whose observers may
/// end the extension: false says that they have.
namespace QvContent {

bool refreshRecords(QvData::FieldArrayBase& records);
/// For a copy that has the errors of its source: those that came from the source's records make room for its own.
bool refreshCopiedRecords(QvData::FieldArrayBase& records, QvData::FieldArrayBase const& source);
/// Before a load: makes the records that are stored. Nothing connects before restoreRecords().
void awaitRecords(QvData::FieldArrayBase& records, QvData::FieldBase const& stored);
/// After a load. Records that can never connect leave the array.
bool restoreRecords(QvData::FieldArrayBase& records);
/// The records stay.
void disconnectRecords(QvData::FieldArrayBase& records);

/// Whoever hears of the new record finds it filled and in its place, and may change everything; it connects after that.
/// False when the array is full.
template <class Record, class Fill>
bool insertRecord(QvData::FieldArray<Record>& records, std::size_t position, Fill const& fill)
{
    if (!records.getSizeField().isInRange(static_cast<unsigned int>(records.size() + 1))) {
        return false;
    }
    auto* const record = new Record(Qv::QvID(), nullptr);
    fill(*record);
    record->_edit([&] { records.give(record, position); });
    return true;
}

} // namespace QvContent

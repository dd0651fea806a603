#pragma once

#include "QvData/FieldArray.h"

#include <cstddef>

/// Operations on all connection records of an extension. Connections move values, whose observers may destroy the
/// extension: then the answer is false.
namespace QvContent {

bool refreshRecords(QvData::FieldArrayBase& records);
/// For the records of a copied extension, which has the errors of its source: replaces the errors of the source's
/// records by those of its own.
bool refreshCopiedRecords(QvData::FieldArrayBase& records, QvData::FieldArrayBase const& source);
/// Before a load: makes the records that are stored. Nothing connects before restoreRecords().
void awaitRecords(QvData::FieldArrayBase& records, QvData::FieldBase const& stored);
/// After a load. Removes records that can never connect.
bool restoreRecords(QvData::FieldArrayBase& records);
/// Ends the connections, but keeps the records.
void disconnectRecords(QvData::FieldArrayBase& records);

/// Fills the new record, puts it in its place, and connects it only when its observers have been called: they may
/// change everything. False when the array is full.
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

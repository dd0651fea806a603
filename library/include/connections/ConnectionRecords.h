#pragma once

namespace QvData {

class FieldArrayBase;

} // namespace QvData

/// What an extension does with all the connection records that it holds. Connections move values, whose observers may
/// end the extension: false says that they have.
namespace QvContent {

bool refreshRecords(QvData::FieldArrayBase& records);
/// After a load. Records that can never connect leave the array.
bool restoreRecords(QvData::FieldArrayBase& records);
/// The records stay.
void disconnectRecords(QvData::FieldArrayBase& records);

} // namespace QvContent

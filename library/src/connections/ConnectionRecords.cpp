/*
 * Works on whole arrays of connection records: refreshes, restores and disconnects them. Updating
 * a record can destroy the extension that owns the array, so refreshing and restoring watch that
 * extension through a weak pointer and return whether it still exists. After false, a caller must
 * not touch the array. Restoring takes two steps: awaitRecords sizes the array like the stored one
 * and marks its records, and restoreRecords later connects them.
 */
#include "connections/ConnectionRecords.h"

#include "QvData/FieldArrayBase.h"
#include "QvData/WholeWork.h"
#include "connections/ConnectionData.h"
#include "extensions/QvExtension.h"

#include <set>
#include <string>

namespace QvContent {

namespace {

// Equal errors of several records merge into one entry, so each text is added to or removed from
// the extension once.
std::set<std::string> errorsOf(QvData::FieldArrayBase const& records)
{
    std::set<std::string> errors;
    for (std::size_t i = 0; i < records.size(); ++i) {
        errors.insert(static_cast<ConnectionData const&>(records.at(i)).getError());
    }
    errors.erase("");
    return errors;
}

ConnectionData& recordAt(QvData::FieldArrayBase& records, std::size_t index)
{
    return static_cast<ConnectionData&>(records.at(index));
}

} // namespace

bool refreshRecords(QvData::FieldArrayBase& records)
{
    Qv::QvWeakPtr<QvSim::QvExtension> const holder(records.getOwnerExtension());
    QvData::WholeWork const work;
    // The holder is tested before the size is read, because the array goes with its extension.
    for (std::size_t i = 0; holder && i < records.size(); ++i) {
        recordAt(records, i)._onUpdateConnection();
    }
    return holder.valid();
}

bool refreshCopiedRecords(QvData::FieldArrayBase& records, QvData::FieldArrayBase const& source)
{
    Qv::QvWeakPtr<QvSim::QvExtension> const holder(records.getOwnerExtension());
    if (!refreshRecords(records)) {
        return false;
    }
    std::set<std::string> const own = errorsOf(records);
    for (std::string const& error : errorsOf(source)) {
        if (holder && !own.contains(error)) {
            holder.get()->removeError(error, true);
        }
    }
    for (std::string const& error : own) {
        if (holder) {
            holder.get()->addError(error, false);
        }
    }
    return holder.valid();
}

void awaitRecords(QvData::FieldArrayBase& records, QvData::FieldBase const& stored)
{
    auto const* const array = dynamic_cast<QvData::FieldArrayBase const*>(&stored);
    records.clear();
    if (!array || !records.resize(array->size())) {
        return;
    }
    for (std::size_t i = 0; i < records.size(); ++i) {
        recordAt(records, i).awaitRestoring();
    }
}

bool restoreRecords(QvData::FieldArrayBase& records)
{
    Qv::QvWeakPtr<QvSim::QvExtension> const holder(records.getOwnerExtension());
    QvData::WholeWork const work;
    // The index advances only on success: after a removal, the next record has moved to the same
    // place.
    for (std::size_t i = 0; holder && i < records.size();) {
        if (recordAt(records, i).restoreConnection()) {
            ++i;
        } else if (holder) {
            records.remove(i);
        }
    }
    return holder.valid();
}

void disconnectRecords(QvData::FieldArrayBase& records)
{
    for (std::size_t i = 0; i < records.size(); ++i) {
        recordAt(records, i)._destroy();
    }
}

} // namespace QvContent

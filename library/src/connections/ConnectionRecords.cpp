#include "connections/ConnectionRecords.h"

#include "QvData/FieldArrayBase.h"
#include "connections/ConnectionData.h"
#include "extensions/QvExtension.h"

namespace QvContent {

namespace {

ConnectionData& recordAt(QvData::FieldArrayBase& records, std::size_t index)
{
    return static_cast<ConnectionData&>(records.at(index));
}

} // namespace

bool refreshRecords(QvData::FieldArrayBase& records)
{
    Qv::QvWeakPtr<QvSim::QvExtension> const holder(records.getOwnerExtension());
    for (std::size_t i = 0; holder && i < records.size(); ++i) {
        recordAt(records, i)._onUpdateConnection();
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

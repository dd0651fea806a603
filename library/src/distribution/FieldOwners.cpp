#include "FieldOwners.h"

#include "ReplicationContext.h"

#include <cstdlib>
#include <tuple>

namespace QvSim {

namespace {

using QvData::FieldBase;

/// After so many frames a change must have come back in the frames of the master. If the frames still hold another
/// value, the master never got the change: its sender was killed, or the master had not loaded the field yet.
constexpr std::int32_t kLongestWay = 180;

/// A change whose frame number is further away than this was made under a former master: each master starts to count at
/// a random number.
constexpr std::int32_t kLongestDelay = 1 << 15;

/// By how many frames the second number is the later one; negative when it is the earlier one.
std::int32_t distance(std::uint32_t from, std::uint32_t to)
{
    return static_cast<std::int32_t>(to - from);
}

} // namespace

/// Null for a field that nobody has changed lately.
FieldOwners::FieldToOwner* FieldOwners::find(FieldBase const* field)
{
    auto const entry = mFieldToOwners.find(field);
    if (entry == mFieldToOwners.end()) {
        return nullptr;
    }
    if (isOld(entry->second)) {
        mFieldToOwners.erase(entry);
        return nullptr;
    }
    return &entry->second;
}

QvUuid FieldOwners::_getOwner(FieldBase const* field)
{
    FieldToOwner const* const entry = find(field);
    return entry ? entry->mOwner : QvUuid::NullUuid();
}

bool FieldOwners::followsFrames(FieldBase const& field)
{
    FieldToOwner* const entry = find(&field);
    if (!entry) {
        return true;
    }
    noteFrame(*entry);
    return entry->mOwner.isNull() && distance(entry->mLastChange.frame, m_context.mFrame) >= 0;
}

FieldOwners::FieldToOwner& FieldOwners::_setOwner(FieldBase const& field, QvUuid const& owner, Stamp const& stamp)
{
    FieldToOwner& entry = mFieldToOwners[&field];
    entry.mField = &field;
    entry.mOwner = owner;
    entry.mLastChange = stamp;
    entry.mKnownSince = m_context.mFrame;
    return entry;
}

/// Gives the change a stamp that is later than the last one known here.
FieldOwners::FieldToOwner& FieldOwners::setLastOwner(FieldBase const& field, QvUuid const& owner, std::uint32_t frame)
{
    Stamp stamp{frame, 0};
    FieldToOwner const* const entry = find(&field);
    if (entry && distance(entry->mLastChange.frame, stamp.frame) <= 0) {
        stamp = {entry->mLastChange.frame, entry->mLastChange.count + 1};
    }
    return _setOwner(field, owner, stamp);
}

FieldOwners::Stamp FieldOwners::change(FieldBase const& field)
{
    FieldToOwner& changed = setLastOwner(field, m_context.mLocalUuid, m_context.mFrame);
    if (!m_context.isMaster()) {
        changed.mKnownSince = ReplicationContext::kNoFrame;
    }
    return changed.mLastChange;
}

void FieldOwners::follow(FieldBase const& field, QvUuid const& sender, Stamp const& cause)
{
    bool const isAhead = canCompare(cause) && distance(m_context.mFrame, cause.frame) > 0;
    setLastOwner(field, sender, isAhead ? cause.frame : m_context.mFrame);
}

/// False for the stamp of a process that has not read any frame of this master yet.
bool FieldOwners::canCompare(Stamp const& stamp) const
{
    return stamp.frame != ReplicationContext::kNoFrame && !isFarAway(stamp.frame, kLongestDelay);
}

bool FieldOwners::takeOver(FieldBase const& field, QvUuid const& sender, std::optional<Stamp> const& stamp)
{
    if (!stamp) {
        setLastOwner(field, sender, m_context.mFrame);
        return true;
    }
    Stamp comparable = *stamp;
    if (!canCompare(*stamp)) {
        auto const [known, isFirst] = m_foreignStamps.try_emplace(sender);
        ForeignStamp& foreign = known->second;
        if (isFirst || foreign.sent != *stamp || isFarAway(foreign.here.frame, kLongestWay)) {
            foreign = {*stamp, setLastOwner(field, sender, m_context.mFrame).mLastChange};
            return true;
        }
        comparable = foreign.here;
    }
    FieldToOwner const* const entry = find(&field);
    bool const isLast = !entry || isLater(comparable, sender, *entry);
    if (isLast) {
        _setOwner(field, sender, comparable);
    }
    return isLast;
}

/// Two processes may change a field in the same frame without knowing of each other. Comparing their uuids then makes
/// all processes keep the same value.
bool FieldOwners::isLater(Stamp const& stamp, QvUuid const& sender, FieldToOwner const& entry) const
{
    Stamp const& last = entry.mLastChange;
    return stamp.frame == last.frame ? std::tie(stamp.count, sender) > std::tie(last.count, entry.mOwner)
                                     : distance(last.frame, stamp.frame) > 0;
}

/// Completes the entry of a change that this process has made itself, when the next frame has come.
void FieldOwners::noteFrame(FieldToOwner& entry) const
{
    if (entry.mKnownSince == ReplicationContext::kNoFrame) {
        entry.mKnownSince = m_context.mFrame;
        if (entry.mLastChange.frame == ReplicationContext::kNoFrame) {
            entry.mLastChange.frame = m_context.mFrame;
        }
    }
}

/// True when the entry can be dropped: the frames must contain the change by now, the change was made under a former
/// master, or the field has died and another one may have its address.
bool FieldOwners::isOld(FieldToOwner const& entry) const
{
    return !entry.mField || isFarAway(entry.mKnownSince, kLongestWay) ||
           isFarAway(entry.mLastChange.frame, kLongestDelay);
}

bool FieldOwners::isFarAway(std::uint32_t frame, std::int32_t limit) const
{
    return frame != ReplicationContext::kNoFrame && std::abs(distance(frame, m_context.mFrame)) >= limit;
}

std::vector<QvData::Reference<FieldBase const>> FieldOwners::findFieldsOf(QvUuid const& owner) const
{
    std::vector<QvData::Reference<FieldBase const>> fields;
    for (auto const& [address, entry] : mFieldToOwners) {
        if (entry.mOwner == owner && !isOld(entry)) {
            fields.push_back(entry.mField);
        }
    }
    return fields;
}

void FieldOwners::eraseTree(FieldBase const& top)
{
    erase(top);
    for (FieldBase const* const child : top.getChildren()) {
        eraseTree(*child);
    }
}

/// Most of the time only the master changes fields. The table is empty then, and is not searched for each value of a
/// frame.
void FieldOwners::eraseOld()
{
    if (!mFieldToOwners.empty() && std::abs(distance(m_lastCleanup, m_context.mFrame)) >= kLongestWay) {
        m_lastCleanup = m_context.mFrame;
        for (auto& [field, entry] : mFieldToOwners) {
            noteFrame(entry); // followsFrames() does it only for fields that the frames bring.
        }
        std::erase_if(mFieldToOwners, [this](auto const& entry) { return isOld(entry.second); });
    }
}

} // namespace QvSim

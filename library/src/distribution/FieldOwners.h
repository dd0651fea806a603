#pragma once

#include "QvData/FieldBase.h"
#include "QvData/Reference.h"
#include "QvPlatform/QvUuid.h"

#include <cstdint>
#include <map>
#include <optional>
#include <unordered_map>
#include <vector>

namespace QvSim {

struct ReplicationContext;

/// Remembers who was the last one to change a field, until the frames of the master have certainly come to it. What
/// belongs to the master belongs to nobody.
///
/// Every change has a stamp. It tells all processes which of two changes is the later one, in whatever order they hear
/// of them: when changes cross, all end with the same value.
///
/// Belongs to the simulation thread.
class FieldOwners
{
public:
    /// When a process has changed a field. Frames are numbered by ReplicationContext::mFrame.
    struct Stamp
    {
        /// The last one that the process had read, or the one that it writes next when it is the master.
        std::uint32_t frame = 0;
        /// Counts the changes that fall on the same frame.
        std::uint32_t count = 0;

        bool operator==(Stamp const&) const = default;
    };

    explicit FieldOwners(ReplicationContext const& context)
        : m_context(context)
    {
    }

    /// Null also for a field that nobody has changed lately.
    QvUuid _getOwner(QvData::FieldBase const* field);
    bool followsFrames(QvData::FieldBase const& field);

    /// This process changes the field now.
    Stamp change(QvData::FieldBase const& field);
    /// Another process has changed it. False when a later change is known. A change without a stamp is later than all
    /// that are known, and so is the first one with a stamp that cannot be compared.
    bool takeOver(QvData::FieldBase const& field, QvUuid const& sender, std::optional<Stamp> const& stamp);
    /// The field has a new value because another one has changed. It goes with that: frames which the master wrote
    /// before, and what others made of an earlier value, must not replace the new one.
    void follow(QvData::FieldBase const& field, QvUuid const& sender, Stamp const& cause);

    void erase(QvData::FieldBase const& field) { mFieldToOwners.erase(&field); }

    void eraseTree(QvData::FieldBase const& top);
    void eraseOld();
    void clear() { mFieldToOwners.clear(); }

    bool empty() const { return mFieldToOwners.empty(); }

    std::vector<QvData::Reference<QvData::FieldBase const>> findFieldsOf(QvUuid const& owner) const;

private:
    struct FieldToOwner
    {
        QvData::Reference<QvData::FieldBase const> mField;
        QvUuid mOwner = QvUuid::NullUuid();
        Stamp mLastChange;
        /// When this process came to know of the change: the frame that it had read by then. For a change of its own it
        /// is the next one, as that may be far ahead when the process was held up: kNoFrame until then.
        std::uint32_t mKnownSince = 0;
    };

    /// The stamp of a process that has not read any frame of this master yet, and the one as which it counts here.
    struct ForeignStamp
    {
        Stamp sent;
        Stamp here;
    };

    FieldToOwner* find(QvData::FieldBase const* field);
    bool canCompare(Stamp const& stamp) const;
    FieldToOwner& setLastOwner(QvData::FieldBase const& field, QvUuid const& owner, std::uint32_t frame);
    FieldToOwner& _setOwner(QvData::FieldBase const& field, QvUuid const& owner, Stamp const& stamp);
    void noteFrame(FieldToOwner& entry) const;
    bool isOld(FieldToOwner const& entry) const;
    bool isFarAway(std::uint32_t frame, std::int32_t limit) const;
    bool isLater(Stamp const& stamp, QvUuid const& sender, FieldToOwner const& entry) const;

    ReplicationContext const& m_context;
    std::unordered_map<QvData::FieldBase const*, FieldToOwner> mFieldToOwners;
    /// The last one of each sender. A change and what the sender has computed from it have the same stamp: changes of
    /// others that arrive between the two must not replace the one and give way to the other.
    std::map<QvUuid, ForeignStamp> m_foreignStamps;
    /// When the old ones were last erased.
    std::uint32_t m_lastCleanup = 0;
};

} // namespace QvSim

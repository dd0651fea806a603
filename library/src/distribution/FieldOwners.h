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

/// Remembers which process changed a field last. The null uuid stands for the master. An entry is dropped when the
/// master's frames must contain the change: from then on the field follows the frames again.
///
/// Every change has a stamp, by which all processes find the later one of two changes, in whatever order the changes
/// arrive. So changes that cross leave the same value everywhere.
///
/// Belongs to the simulation thread.
class FieldOwners
{
public:
    /// When a process has changed a field. Frames are numbered by ReplicationContext::mFrame.
    struct Stamp
    {
        /// The last frame that the process had read. On the master: the frame that it writes next.
        std::uint32_t frame = 0;
        /// Counts the changes of the field in the same frame.
        std::uint32_t count = 0;

        bool operator==(Stamp const&) const = default;
    };

    explicit FieldOwners(ReplicationContext const& context)
        : m_context(context)
    {
    }

    /// Null for the master, and for a field that nobody has changed lately.
    QvUuid _getOwner(QvData::FieldBase const* field);
    /// True when the field takes the value of the present frame: no process owns the field, or the master does and the
    /// frame contains the master's last change.
    bool followsFrames(QvData::FieldBase const& field);

    /// Notes that this process changes the field now.
    Stamp change(QvData::FieldBase const& field);
    /// Notes that another process has changed the field. False when a later change is known. A change without a stamp
    /// counts as the latest, and so does the first change with a stamp that cannot be compared.
    bool takeOver(QvData::FieldBase const& field, QvUuid const& sender, std::optional<Stamp> const& stamp);
    /// Notes that the field has a new value because the sender has changed another field, from which this value
    /// follows. Otherwise frames that the master wrote before would bring back the old value.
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
        /// The last frame that this process had read when it heard of the change. For a change of its own it is the
        /// next frame, whose number may be much higher when the process was held up: kNoFrame until that frame comes.
        std::uint32_t mKnownSince = 0;
    };

    /// A stamp from a process that has not read any frame of this master yet, and the stamp that replaces it here.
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
    /// The last foreign stamp of each sender. A field and what the sender has computed from it come with the same
    /// stamp, and must get the same one here. Otherwise a third process's change that arrives between the two would
    /// replace only one of them.
    std::map<QvUuid, ForeignStamp> m_foreignStamps;
    /// The frame in which old entries were last erased.
    std::uint32_t m_lastCleanup = 0;
};

} // namespace QvSim

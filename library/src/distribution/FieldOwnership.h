#pragma once

#include "FieldOwners.h"
#include "HeldFields.h"
#include "QvData/DelegateConnection.h"
#include "QvData/FieldBase.h"
#include "QvData/Reference.h"
#include "QvPlatform/QvUuid.h"
#include "ReplicationReason.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

namespace QvSim {

class QvExtension;
struct ReplicationContext;

/// Keeps what a process changes itself from being overwritten by the frames of the master, which know of it later.
///
/// The process that changes a replicated field on its own owns it, and sends the value to all others. They take it, the
/// master too, whose frames carry it from then on. No slave follows these frames for the field until the master changes
/// it: that goes out in the same way, with the number of the first frame that counts again. What belongs to the master
/// belongs to nobody. FieldOwners knows the latest changes, HeldFields those that count for good.
///
/// Belongs to the simulation thread.
class FieldOwnership : public std::enable_shared_from_this<FieldOwnership>
{
public:
    using Stamp = FieldOwners::Stamp;

    /// "Extension Field Change Event": what a process has changed itself.
    static std::int32_t const kChangeEvent;

    explicit FieldOwnership(ReplicationContext& context);
    ~FieldOwnership();
    FieldOwnership(FieldOwnership const&) = delete;
    FieldOwnership& operator=(FieldOwnership const&) = delete;

    /// Those that this process has changed last.
    std::vector<QvData::Reference<QvData::FieldBase const>> findOwnFields() const;

    /// From then on this process answers for what it changes of the device, also before a connection or another process
    /// needs it.
    void watchDevice(QvExtension& device);
    /// For a process that has joined: what a slave's devices show.
    void sendHeldFields();

    /// From then on the field belongs to this process once that changes it. To a master it says that the frames carry
    /// the field.
    void _addFieldObserver(QvData::FieldBase const* field, ReplicationReason reason);
    void _removeFieldObserver(QvData::FieldBase const* field, ReplicationReason reason);
    /// The frames of the master carry the field.
    void onFieldInFrames(QvData::FieldBase const& field);
    /// Forgets all about the fields of an extension that leaves.
    void _removeFieldsObserver(QvExtension* extension);

private:
    /// What is read at this moment.
    struct Received
    {
        /// Which takes the value; null when nothing is read.
        QvData::FieldBase const* mCurrentField = nullptr;
        bool (FieldOwnership::*mShouldWriteValue)(QvData::FieldBase&) = nullptr;
        bool isFrame = false;
        /// Some fields of the extension whose values are read may be held.
        bool mayBeHeld = true;
        /// This very change has made the sender the owner.
        bool mOwnerChanged = false;
        /// Of the change.
        QvUuid mSender = QvUuid::NullUuid();
        Stamp mStamp{};
    };

public:
    /// Stands around the reading of values from others.
    class Reading
    {
    public:
        /// Of the frame with that number.
        Reading(FieldOwnership& ownership, std::uint32_t frame);
        /// Of the change that the sender has made to the field. Without a stamp it counts as the last one.
        Reading(FieldOwnership& ownership, QvData::FieldBase const& field, QvUuid const& sender,
            std::optional<Stamp> const& stamp);
        ~Reading();
        Reading(Reading const&) = delete;
        Reading& operator=(Reading const&) = delete;

    private:
        FieldOwnership& m_ownership;
        /// An observer may have an event delivered while a frame is read.
        Received const m_outer;
    };

    /// The values of the extension in a frame are read next. Null for one that this process does not have.
    void startExtension(QvExtension const* extension) { m_received.mayBeHeld = m_held.concern(extension); }

    /// Whether the field takes the value that is read next.
    bool shouldWriteValue(QvData::FieldBase& field)
    {
        m_received.mCurrentField = &field;
        // Most frames meet nobody who has changed anything.
        bool const isUndisputed = m_received.isFrame && m_owners.empty() && !m_received.mayBeHeld;
        return isUndisputed || (this->*m_received.mShouldWriteValue)(field);
    }

private:
    /// One observer hears of all inputs of an extension and one of all its outputs: in a frame thousands change, and
    /// none of them is meant. Most of what the changed ones feed has no observer at all.
    struct ObservedFields
    {
        QvData::DelegateConnection observer;
        std::unordered_map<QvData::FieldBase const*, ReplicationReasons> fields;
        bool isLocal = false;
        bool isWatched = false;
    };

    bool _shouldWriteValueDefault(QvData::FieldBase& field);
    bool _shouldWriteValueSingleFieldChange(QvData::FieldBase& field);
    bool _shouldWriteValueInPlayback(QvData::FieldBase& field);

    /// What the master has come to.
    void setFrame(std::uint32_t frame);
    bool takeOver(QvData::FieldBase const& field, QvUuid const& sender, std::optional<Stamp> const& stamp);

    ObservedFields& observe(QvData::FieldBase const& container);
    void observeReplicated(QvExtension const& extension);
    void hold(QvData::FieldBase const& field, QvUuid const& owner);
    void sendHeldFields(QvData::FieldBase const& top);
    bool isLocalChange(QvData::FieldBase const& field, ObservedFields const& observed) const;
    static bool isReplicated(QvData::FieldBase const& field, ObservedFields const& observed);
    bool isOwnedElsewhere(QvData::FieldBase const& field);
    void onFieldChanged(QvData::FieldBase const& changed, ObservedFields const& observed);
    void _onNeedToChangeFieldOwnership(QvData::FieldBase const& field);
    void sendChange(QvData::FieldBase const& field);
    void sendLater(QvData::FieldBase const& vector);
    void sendChangedVectors();

    ReplicationContext& m_context;
    FieldOwners m_owners;
    HeldFields m_held;
    /// By the container around them.
    std::unordered_map<QvData::FieldBase const*, ObservedFields> mFieldObservers;
    Received m_received;
    /// Their elements change one by one: they are sent together.
    std::unordered_map<QvData::FieldBase const*, QvData::Reference<QvData::FieldBase const>> m_changedVectors;
};

} // namespace QvSim

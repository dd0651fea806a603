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

/// Keeps a value that a process has set itself from being replaced by frames that the master wrote before it knew of
/// the value.
///
/// The process that changes a replicated field owns it from then on, and sends the value to all others as an event. The
/// master takes the value as well, and its frames carry it. The slaves ignore the frames for this field for some
/// seconds, or until the master changes it itself: that is sent as an event too, with the number of the first frame
/// that contains it. FieldOwners knows the latest changes, HeldFields those that count without a limit of time.
///
/// QvContentSerialization owns it. Belongs to the simulation thread, where queued work holds a weak pointer to it.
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

    /// The fields whose last change this process has made.
    std::vector<QvData::Reference<QvData::FieldBase const>> findOwnFields() const;

    /// From then on this process holds each output of the device that it changes (see HeldFields), also one that no
    /// connection uses yet.
    void watchDevice(QvExtension& device);
    /// Sends the fields that this process holds again, for a process that has joined.
    void sendHeldFields();

    /// The field is replicated: from then on a slave owns it as soon as the slave changes it, and a master notes that
    /// its frames carry it.
    void _addFieldObserver(QvData::FieldBase const* field, ReplicationReason reason);
    void _removeFieldObserver(QvData::FieldBase const* field, ReplicationReason reason);
    /// Called on a slave for each field that the frames of the master bring.
    void onFieldInFrames(QvData::FieldBase const& field);
    /// Forgets all about the fields of an extension that leaves.
    void _removeFieldsObserver(QvExtension* extension);

private:
    /// The frame or the change that is being read.
    struct Received
    {
        /// The field whose value was read last; null before the first one.
        QvData::FieldBase const* mCurrentField = nullptr;
        /// The rule that decides whether a field takes the value. Null while nothing is being read.
        bool (FieldOwnership::*mShouldWriteValue)(QvData::FieldBase&) = nullptr;
        bool isFrame = false;
        /// The extension whose values are read may have held fields.
        bool mayBeHeld = true;
        /// The change has made its sender the owner: so the field takes the value.
        bool mOwnerChanged = false;
        /// The process that has made the change.
        QvUuid mSender = QvUuid::NullUuid();
        Stamp mStamp{};
    };

public:
    /// Lives while values from another process are read.
    class Reading
    {
    public:
        /// For the frame with that number.
        Reading(FieldOwnership& ownership, std::uint32_t frame);
        /// For a change that the sender has made to the field. Without a stamp the change counts as the latest.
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
        // Usually no process but the master has changed anything lately: then no field has to be looked up.
        bool const isUndisputed = m_received.isFrame && m_owners.empty() && !m_received.mayBeHeld;
        return isUndisputed || (this->*m_received.mShouldWriteValue)(field);
    }

private:
    /// One observer for all inputs of an extension and one for all its outputs, instead of one for each field.
    /// onFieldChanged() looks up in `fields` whether the changed field is replicated.
    struct ObservedFields
    {
        QvData::DelegateConnection observer;
        std::unordered_map<QvData::FieldBase const*, ReplicationReasons> fields;
        /// The extension is an ILocalExtension.
        bool isLocal = false;
        /// See watchDevice().
        bool isWatched = false;
    };

    bool _shouldWriteValueDefault(QvData::FieldBase& field);
    bool _shouldWriteValueSingleFieldChange(QvData::FieldBase& field);
    bool _shouldWriteValueInPlayback(QvData::FieldBase& field);

    /// Notes the number of the master's last frame.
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
    /// The key is the container of all inputs or of all outputs of an extension.
    std::unordered_map<QvData::FieldBase const*, ObservedFields> mFieldObservers;
    Received m_received;
    /// Vectors that wait to be sent. Their elements change one by one, so an event for each change would be too much.
    std::unordered_map<QvData::FieldBase const*, QvData::Reference<QvData::FieldBase const>> m_changedVectors;
};

} // namespace QvSim

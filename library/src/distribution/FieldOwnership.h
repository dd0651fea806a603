#pragma once

#include "QvData/DelegateConnection.h"
#include "QvData/FieldBase.h"
#include "QvData/Reference.h"
#include "QvPlatform/QvUuid.h"
#include "ReplicationReason.h"

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace QvSim {

class QvExtension;
struct ReplicationContext;

/// Keeps what a process changes itself from being overwritten by the frames of the master, which know of it later.
///
/// The process that changes a replicated field on its own owns it, and sends the value to all others. They take it, the
/// master too, whose frames carry it from then on. Until they do, nobody follows them for this field; should the change
/// not reach the master, they win in the end. So all processes come to one value, whoever else changes the field. What
/// belongs to the master belongs to nobody.
///
/// Belongs to the simulation thread.
class FieldOwnership : public std::enable_shared_from_this<FieldOwnership>
{
public:
    struct FieldToOwner
    {
        QvData::Reference<QvData::FieldBase const> mField;
        QvUuid mOwner = QvUuid::NullUuid();
        /// So many frames may still know nothing of the last change.
        std::int64_t mFramesToWait = 0;
        /// What the last of them carried.
        std::string mFrameValue;
        /// A vector, whose elements change one by one: they are sent together.
        bool mIsSentLater = false;
    };

    using Owners = std::unordered_map<QvData::FieldBase const*, FieldToOwner>;

    /// "Extension Field Change Event": what a process has changed itself.
    static std::int32_t const kChangeEvent;

    explicit FieldOwnership(ReplicationContext const& context);
    ~FieldOwnership();
    FieldOwnership(FieldOwnership const&) = delete;
    FieldOwnership& operator=(FieldOwnership const&) = delete;

    QvUuid _getOwner(QvData::FieldBase const* field);
    /// Nobody follows the frames for the field until they know of it, but for no longer than that many of them.
    void _setOwner(QvData::FieldBase const* field, QvUuid const& owner, std::int64_t framesToWait);

    /// With entries of fields that are gone.
    Owners const& getOwners() const { return mFieldToOwners; }

    /// From then on the field belongs to this process once that changes it.
    void _addFieldObserver(QvData::FieldBase const* field, ReplicationReason reason);
    void _removeFieldObserver(QvData::FieldBase const* field, ReplicationReason reason);
    /// Forgets all about the fields of an extension that leaves.
    void _removeFieldsObserver(QvExtension* extension);

private:
    using DataType = QvData::Types::DataTypeEnum;

    /// What is read at this moment.
    struct Received
    {
        /// Which takes the value; null when nothing is read.
        QvData::FieldBase const* mCurrentField = nullptr;
        bool (FieldOwnership::*mShouldWriteValue)(QvData::FieldBase&, DataType, std::string_view) = nullptr;
        bool isFrame = false;
        QvUuid mSenderUuid = QvUuid::NullUuid();
        /// This very change has made the sender the owner.
        bool mOwnerChanged = false;
    };

public:
    /// Stands around the reading of values from others.
    class Reading
    {
    public:
        /// Of a frame.
        explicit Reading(FieldOwnership& ownership);
        /// Of the change that the sender has made to the field.
        Reading(FieldOwnership& ownership, QvData::FieldBase const& field, QvUuid const& sender);
        ~Reading();
        Reading(Reading const&) = delete;
        Reading& operator=(Reading const&) = delete;

    private:
        FieldOwnership& m_ownership;
        /// An observer may have an event delivered while a frame is read.
        Received const m_outer;
    };

    /// Whether the field takes the value that is read next, at the start of these bytes.
    bool shouldWriteValue(QvData::FieldBase& field, QvData::Types::DataTypeEnum type, std::string_view bytes)
    {
        m_received.mCurrentField = &field;
        // Most frames meet nobody who has changed anything.
        bool const isUndisputed = m_received.isFrame && mFieldToOwners.empty();
        return isUndisputed || (this->*m_received.mShouldWriteValue)(field, type, bytes);
    }

private:
    /// One observer hears of all inputs of an extension and one of all its outputs: in a frame thousands change, and
    /// none of them is meant. Most of what the changed ones feed has no observer at all.
    struct ObservedFields
    {
        QvData::DelegateConnection observer;
        std::unordered_map<QvData::FieldBase const*, ReplicationReasons> fields;
        bool isLocal = false;
    };

    bool _shouldWriteValueDefault(QvData::FieldBase& field, DataType type, std::string_view bytes);
    bool _shouldWriteValueSingleFieldChange(QvData::FieldBase& field, DataType type, std::string_view bytes);
    bool _shouldWriteValueInPlayback(QvData::FieldBase& field, DataType type, std::string_view bytes);

    FieldToOwner* findEntry(QvData::FieldBase const* field);
    FieldToOwner& makeEntry(QvData::FieldBase const& field);
    bool isOwn(FieldToOwner const& entry) const;
    bool isBehind(FieldToOwner const& entry, std::string_view record) const;
    void forget(QvData::FieldBase const& field);

    bool isLocalChange(QvData::FieldBase const& field) const;
    static bool isReplicated(QvData::FieldBase const& field, ObservedFields const& observed);
    void onFieldChanged(QvData::FieldBase const& changed, ObservedFields const& observed);
    void _onNeedToChangeFieldOwnership(QvData::FieldBase const& field);
    void _onNeedToChangeFieldOwnershipLocallyOnly(QvData::FieldBase const& field);
    void sendChange(QvData::FieldBase const& field);
    void sendLater(QvData::FieldBase const& vector);
    void sendChangedVectors();

    ReplicationContext const& m_context;
    Owners mFieldToOwners;
    /// By the container around them.
    std::unordered_map<QvData::FieldBase const*, ObservedFields> mFieldObservers;
    Received m_received;
    std::vector<QvData::Reference<QvData::FieldBase const>> m_changedVectors;
};

} // namespace QvSim

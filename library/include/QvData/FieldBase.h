#pragma once

#include "Qv/QvID.h"
#include "Qv/QvPhysicalDimension.h"
#include "QvData/DataTypes.h"
#include "QvData/DelegateConnection.h"
#include "QvData/Metadata.h"
#include "QvData/RefCheck.h"
#include "QvData/ValueTypes.h"

#include <atomic>
#include <concepts>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
class QvConnectionBase;
}

namespace QvSim {
class QvExtension;
}

namespace QvData {

class Container;
class FieldInternal;
class FieldListener;
class FieldVisitor;
class Proxy;
template <class Arg>
class Delegate;

template <class T, class... Types>
concept OneOf = (std::same_as<T, Types> || ...);

/// The types as which every field hands out its value.
template <class T>
concept ReadableValue = OneOf<T, int, unsigned int, bool, double, std::string, Qv::QvString<512>>;

/// The types that every field can be set from.
template <class T>
concept WritableValue = OneOf<T, bool, int, short, unsigned int, unsigned short, double, std::string, Qv::QvTransform,
    QvMath::Vector2T<double>, QvMath::Vector3T<double>, QvMath::Vector4T<double>>;

/// The node of every field tree: a named slot with a data type, at most one parent container and everything that reacts
/// to its changes.
///
/// A change is passed to the field's connections, then to its parents, then to its own observers. A byte of flags, kept
/// up to date by the containers, decides which of them are told, so that a change of a field without any of them costs
/// a few bit tests.
///
/// A deletable field belongs to its container, any other to the code that declared it. One thread at a time uses a
/// field and its tree, normally the simulation thread. Members that begin with an underscore are for the classes of the
/// data model (containers, connections, extensions, archives).
class FieldBase
{
public:
    explicit FieldBase(Types::DataTypeEnum type);
    /// The field becomes the last child of the parent, when there is one.
    FieldBase(Qv::QvID const& id, Types::DataTypeEnum type, Container* parent);
    /// Copies name, type, dimension and metadata; the copy has no parent, no observers and no connections.
    FieldBase(FieldBase const& other);
    FieldBase& operator=(FieldBase const&) = delete;
    virtual ~FieldBase();

    // Virtual functions. Never add, remove or reorder any: compiled plug-ins call them by their position in the vtable.

    virtual void accept(FieldVisitor& visitor) = 0;
    /// Takes the other field's value, converted when needed; false when there is no conversion.
    virtual bool copyValue(FieldBase const& source) = 0;
    /// copyValue() and the metadata as well.
    virtual bool initializeFrom(FieldBase const& source);
    virtual QvSim::QvExtension* getOwnerExtension() const;
    virtual std::vector<FieldBase*> const& getChildren() const;
    virtual Types::FieldTypeEnum getFieldType() const;
    virtual void setVisible(bool visible);
    virtual void setReadOnlyHint(bool readOnly);
    virtual void setDescription(std::string const& description);
    /// A deletable copy in the given parent; the caller owns it when there is none.
    virtual FieldBase* clone(Container* parent) const = 0;
    virtual FieldBase* clone(Qv::QvID const& id, Container* parent) const = 0;
    virtual bool isEqual(FieldBase const& other) const;
    virtual void reset() = 0;
    /// Tells connections, parents and observers of the value as if it had just changed.
    virtual void refreshObservers() const;
    virtual bool canConvertTo(FieldBase const& other) const;
    virtual bool canConvertTo(Types::DataTypeEnum type) const;
    /// Copies the value to a variable of the field's own value type.
    virtual bool getRawValue(void* value) const;
    virtual bool setRawValue(void const* value);
    /// The child of that name, or the invalid field.
    virtual FieldBase const& operator[](Qv::QvID const& id) const;
    virtual FieldBase& operator[](Qv::QvID const& id);
    /// `source` is the field whose value changed: this one or a descendant.
    virtual void _notifyChanged(FieldBase const& source) const;
    virtual void _notifyPropertyChangedToParents(FieldBase const& source) const;
    /// Makes this field a deletable copy of the other's description, dimension, metadata and internal identifier.
    virtual void _cloneFrom(FieldBase const& other);
    virtual void _clearObservers();

    // FieldBase.cpp: name and place

    Qv::QvID const& getID() const
    {
        if (m_isElement) {
            updateElementNames();
        }
        return m_id;
    }

    Types::DataTypeEnum getType() const { return m_dataType; }

    Container* getParent() { return m_parent; }

    Container* getParent() const { return m_parent; }

    /// False only for the field that lookups answer when they find nothing.
    bool isValid() const { return m_dataType != Types::kInvalidType; }

    /// The field was made at run time: its container deletes it, and it may be renamed and moved.
    bool isDeletable() const { return (m_flags & kDeletable) != 0; }

    /// The names from below the extension down to this field, joined by ".".
    std::string getPath() const;

    /// False for a field that is not deletable, as with setParent().
    bool setID(Qv::QvID const& id);
    /// Ends the field's connections when it has a parent that it leaves. Also false when the new parent is the field
    /// itself or lies below it.
    bool setParent(Container* parent);

    std::string const& getDescription() const { return *m_description; }

    Qv::QvPhysicalDimension::ePhysicalDimension getPhysicalDimension() const { return m_physicalDimension; }

    void setPhysicalDimension(Qv::QvPhysicalDimension::ePhysicalDimension dimension);

    void _setDeletable(bool deletable) { setFlag(kDeletable, deletable); }

    bool _isSelfOrBelow(FieldBase const& field) const;

    /// A number that no other child of the same container has. It stays when the field is renamed, and copies keep it.
    unsigned int _getInternalIdentifier() const { return m_internalIdentifier; }

    /// The same in all copies of one field, whatever has become of their names and values. 0 in a field that was never
    /// copied, and in one that was read from a file.
    std::uint32_t _getOrigin() const { return m_origin.load(std::memory_order_relaxed); }

    /// From now on this field counts as a copy of the other one.
    void _takeOriginOf(FieldBase const& other);

    /// A token that ends with the field; see Reference. Null while the field is being destroyed.
    RefCheck* _getRefCheck() const
    {
        RefCheck* const known = m_refCheck.load(std::memory_order_acquire);
        return known ? known : makeRefCheck();
    }

    // FieldBase.cpp: observers

    /// The observer is called with the field that changed, this one or a descendant. It is not called while the
    /// application simulates and no simulator module manages the extension of the field.
    ///
    /// An observer that sets another value cannot catch what the observers of that value throw: such an exception
    /// reaches the caller who made the first change; see WholeWork.
    DelegateConnection addObserver(std::function<void(FieldBase const&)> observer) const;
    /// Called when the name, parent, description, dimension or metadata changes, here or below.
    DelegateConnection addPropertyObserver(std::function<void(FieldBase const&)> observer) const;
    /// The same for an observer that looks at nothing but the field's place in the tree: an element of an array that
    /// only gets another index need not tell it.
    DelegateConnection _addPlaceObserver(std::function<void(FieldBase const&)> observer) const;
    /// True when a change would reach a connection or an observer. If not, a caller can save the work of preparing one.
    bool hasWatchers() const;

    void _notifyPropertyChangedToChildren(FieldBase const& source) const;
    /// Tells the property observers here, above and below of a new name or place.
    void _notifyPathChanged() const;
    /// True when a property observer would be told of new names of the fields below.
    bool _tellsOfNamesBelow() const;

    // FieldBase.cpp: connections, and the listeners that are told when these come and go

    void registerListener(FieldListener* listener);
    void unregisterListener(FieldListener* listener);

    void _addConnection(Qv::QvConnectionBase* connection);
    void _removeConnection(Qv::QvConnectionBase* connection);

    std::vector<Qv::QvConnectionBase*> const& _getIncomingConnections() const;
    /// Holds null for a connection that ended while the field is telling its connections of a change.
    std::vector<Qv::QvConnectionBase*> const& _getOutgoingConnections() const;

    bool _hasOutgoingConnections() const;

    // FieldBase.cpp: state inherited from the containers

    void _setOwnerIsActive(bool active);
    void _setApplicationModeIsEditing(bool editing);
    void _setParentHasObservers(bool observed);
    void _setParentHasConnections(bool connected);
    void _setExtensionIsAccumulatingNotifications(bool accumulating);

    bool _isExtensionAccumulatingNotifications() const { return hasAny(kExtensionIsAccumulating); }

    /// True while a simulator module manages the extension of the field. The field keeps this itself, so that
    /// connections need not load the extension from memory for each value.
    bool _isOwnerManaged() const { return hasAny(kOwnerIsActive); }

    // FieldInternal.cpp: metadata, and the field that stands for none

    bool getMetadataAsBool(eMetadata bits) const;
    void setMetadata(eMetadata bits, bool on);
    /// Outputs, fields fed by a connection, fields marked so and everything below such fields.
    bool isReadOnlyHint() const;
    void setPhysicalDimensionHint(Qv::QvPhysicalDimension::eDimensionHint hint);
    Qv::QvPhysicalDimension::eDimensionHint getPhysicalDimensionHint() const;
    /// The holder of the metadata, made on the first call; never null.
    FieldInternal* getInternal();
    FieldInternal* getInternal() const;

    bool hasInternal() const { return m_internal != nullptr; }

    static FieldBase& getInvalidField();

    // FieldConversions.cpp: the value as a common type, or the type's default when the field holds nothing that
    // converts

    std::string toString() const;
    double toReal() const;
    int toInteger() const;
    bool toBoolean() const;
    QvMath::Vector2T<double> toVector2() const;
    QvMath::Vector3T<double> toVector3() const;
    QvMath::Vector4T<double> toVector4() const;
    Qv::QvColor toColor() const;
    Qv::QvTransform toTransform() const;
    QvMath::QuaternionT<double> toQuaternion() const;
    QvMath::Matrix44T<double> toMatrix44() const;
    Qv::QvEnum toEnum() const;
    QvSim::QvExtension* toExtension() const;

    template <ReadableValue T>
    T getValue() const;
    /// False when the value does not convert to the type of the field. An unknown text for an enumeration answers true,
    /// logs a warning and changes nothing.
    template <WritableValue T>
    bool setValue(T const& value);
    bool setValue(char const* text);

    // With the archives

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

protected:
    /// Pointers to extensions may carry the code of an interface.
    void _setType(Types::DataTypeEnum type) { m_dataType = type; }

private:
    friend class Container;
    friend class FieldArrayBase;
    friend class Proxy;
    friend class VectorBase;
    friend class VectorItemBase;

    enum Flag : std::uint8_t
    {
        kDeletable = 0x01,
        kOwnerIsActive = 0x02,
        kApplicationModeIsEditing = 0x04,
        kParentHasObservers = 0x08,
        kParentHasConnections = 0x10,
        kAlwaysCallObservers = 0x20,
        kExtensionIsAccumulating = 0x40,
        /// The children of an array.
        kNamesArePositions = 0x80
    };

    bool hasAny(unsigned int flags) const { return (m_flags & flags) != 0; }

    void setFlag(Flag flag, bool on) { m_flags = static_cast<std::uint8_t>(on ? m_flags | flag : m_flags & ~flag); }

    using Observers = Delegate<FieldBase const&>;

    class Walk;
    struct Watchers;

    /// Made on the first call.
    Watchers& watchers() const;

    void tellOfChange(FieldBase const& source) const;

    template <class Archive>
    void serializeType(Archive& archive);
    template <class Archive>
    void serializeDescription(Archive& archive);
    template <class Archive>
    void loadOldForm(Archive& archive, unsigned int version);

    void _createFieldInternal() const;
    /// Made on the first request, because most fields never need a token.
    RefCheck* makeRefCheck() const;

    /// Registered observers count, muted or not: a muted one may be called again at any time.
    bool hasObservers() const;
    bool hasConnectedObservers() const;
    void onLastObserverRemoved() const;
    bool hasNameObservers() const;
    void setHasNameObserversBelow() const;
    void updateElementNames() const;
    /// False when an observer or listener has destroyed the field or its next parent meanwhile, or has moved them.
    bool leaveParentFor(Container* next);
    void appendPathPrefix(std::string& path, std::size_t following) const;
    void countConnectedOutput(int change) const;
    /// Adds up this field and those below it.
    void countWatchedOutputs(int& connected, int& observed) const;
    template <class Tell>
    void tellListeners(Tell const& tell) const;

    /// The field owns it. Any thread may be the first to ask for it.
    mutable std::atomic<RefCheck*> m_refCheck = nullptr;
    /// Changed by setID(), which tells the parent: that finds the field by its name. The name of an array element may
    /// be outdated until getID() is called.
    mutable Qv::QvID m_id;
    std::uint32_t m_internalIdentifier = 0;
    Types::DataTypeEnum m_dataType;
    Qv::QvPhysicalDimension::ePhysicalDimension m_physicalDimension = Qv::QvPhysicalDimension::kNone;
    bool m_isElement = false;
    /// Several threads may copy a field at a time.
    mutable std::atomic<std::uint32_t> m_origin{0};
    std::string const* m_description;
    Container* m_parent = nullptr;
    mutable std::unique_ptr<FieldInternal> m_internal;
    /// Null until the field gets an observer, a listener or a connection.
    mutable std::unique_ptr<Watchers> m_watchers;
    std::uint8_t m_flags = kApplicationModeIsEditing;
    bool m_isDying = false;
    // Never reset. False: no property observer was ever added here (first flag) or below (second flag), so renaming
    // need not search for one.
    mutable bool m_hadNameObservers = false;
    mutable bool m_hadNameObserversBelow = false;
};

} // namespace QvData

/*
 * Links a source field to a sink field and moves values from one to the other. init checks the
 * roles of the two fields, lets createFunctor choose a functor for their types, stores the ends,
 * enters the sorter and makes a first transfer. The functors differ in how much they move: the
 * whole value, a single vector element, or the one field of a container that has changed.
 * Observers of the sink run during a transfer and may delete the connection together with its
 * functor, so code that follows a copy must not touch members without checking.
 */
#include "Qv/QvConnection.h"

#include "Qv/QvConnectionFunctor.h"
#include "Qv/QvEnum.h"
#include "QvData/Container.h"
#include "QvData/Field.h"
#include "QvData/FieldArrayBase.h"
#include "QvData/NotificationScope.h"
#include "QvData/Reference.h"
#include "QvData/VectorBase.h"
#include "QvData/VectorItemBase.h"
#include "QvPlatform/Log.h"
#include "QvPlatform/QvAssert.h"
#include "extensions/QvExtension.h"

#include <typeinfo>
#include <unordered_map>
#include <utility>

namespace Qv {

namespace {

using QvData::Container;
using QvData::FieldArrayBase;
using QvData::FieldBase;
using QvData::VectorBase;
namespace Types = QvData::Types;

char const kSourcePath[] = "library/src/Qv/QvConnection";

// Reports a null field but does not stop the caller by itself, so init and createFunctor test the
// pointers again and return.
void assertNotNull(FieldBase const* field, char const* message)
{
    if (!field) {
        QvAssertImplementation(kSourcePath, __LINE__, false, message, 999);
    }
}

char const* ownerName(FieldBase const& field)
{
    // A field outside any extension gives an empty name, which keeps the result usable in the log
    // formats.
    QvSim::QvExtension const* const owner = field.getOwnerExtension();
    return owner ? owner->getName().c_str() : "";
}

/// Base of transfers that a flag switches on and off, and that rest while the sink's extension is inactive.
template <class Field>
class SwitchedFunctor : public QvConnectionFunctor
{
public:
    SwitchedFunctor(Field& source, Field& sink)
        : m_source(source)
        , m_sink(sink)
    {
    }

    void disable() override { m_enabled = false; }

    void enable() override { m_enabled = true; }

    bool isEnabled() const override { return m_enabled; }

protected:
    bool isSinkInactive() const
    {
        // A sink that is managed by its owner receives values even while its extension is
        // inactive. So does a sink that has no extension at all.
        if (m_sink._isOwnerManaged()) {
            return false;
        }
        // Looked up for each transfer: the sink may have moved to another extension. One that is being destroyed must
        // not be asked whether it is active.
        QvSim::QvExtension const* const owner = m_sink.getOwnerExtension();
        return owner && !owner->_getRefCountData()->isDeleted() && !owner->isActive();
    }

    Field& m_source;
    Field& m_sink;
};

// Copies the whole source on each transfer, whichever field is named as changed.
class DirectConnectionFunctor final : public SwitchedFunctor<FieldBase>
{
public:
    using SwitchedFunctor::SwitchedFunctor;

    void transfer(FieldBase const*) override
    {
        if (!isSinkInactive()) {
            m_sink.copyValue(m_source);
        }
    }
};

/// Moves one element where only one has changed.
class VectorConnectionFunctor final : public SwitchedFunctor<FieldBase>
{
public:
    using SwitchedFunctor::SwitchedFunctor;

    void transfer(FieldBase const* changed) override
    {
        if (isSinkInactive()) {
            return;
        }
        // No named field means a full transfer, as on connecting or enabling. A changed item is
        // handed to the sink vector by itself, which spares copying the other elements. A change
        // of another type moves nothing.
        if (!changed || changed->getType() == Types::kVectorType) {
            m_sink.copyValue(m_source);
        } else if (changed->getType() == Types::kVectorItemType) {
            m_sink.copyValue(*changed);
        }
    }
};

/// Moves the fields of a container into those of the same names in another one. The pairs are found once and forgotten
/// when either container changes its structure.
class ContainerConnectionFunctor final : public SwitchedFunctor<Container>
{
public:
    // The observer captures this and drops the pairs as soon as the sink reports a change of a
    // container. Changes in the source's structure arrive through transfer instead.
    ContainerConnectionFunctor(Container& source, Container& sink)
        : SwitchedFunctor(source, sink)
        , m_sinkObserver(sink.addObserver([this](FieldBase const& changed) {
            if (changed.getType() == Types::kContainerType) {
                m_counterparts.clear();
            }
        }))
    {
    }

    // The callback holds a bare pointer to this functor, so the observer must end before the
    // functor does.
    ~ContainerConnectionFunctor() override { m_sinkObserver.destroy(); }

    // While the observer is mute the structure may change unseen.
    void disable() override
    {
        m_sinkObserver.disconnect();
        m_counterparts.clear();
    }

    void enable() override { m_sinkObserver.connect(); }

    // The state of the observer stands in for the flag of the base class, which this class neither
    // sets nor reads.
    bool isEnabled() const override { return m_sinkObserver.isRegistered() && m_sinkObserver.isConnected(); }

    void transfer(FieldBase const* changed) override
    {
        // Pairs found before the sink went inactive are not kept. The first change of a field
        // after the pause pairs the containers anew.
        if (isSinkInactive()) {
            m_counterparts.clear();
            return;
        }
        if (!changed) {
            m_sink.copyValue(m_source);
            return;
        }
        switch (changed->getType()) {
        case Types::kContainerType:
            // A change of structure in the source only invalidates the pairs. No values move until
            // a field reports its own change.
            m_counterparts.clear();
            return;
        case Types::kVectorItemType:
            // Vector items have no pair of their own: the item's vector is looked up, and its
            // counterpart takes the item.
            transferItem(*changed, *static_cast<QvData::VectorItemBase const*>(changed)->getVector());
            return;
        default:
            transferField(*changed);
        }
    }

private:
    struct Counterpart
    {
        QvData::Reference<FieldBase> field;
        /// How many fields the sink's container had when it had none of that name.
        std::size_t missedAmong = ~std::size_t();
        // Limits the warning to one for each field until the pairs are cleared.
        bool isMissReported = false;
    };

    void transferItem(FieldBase const& item, VectorBase const& vector)
    {
        if (FieldBase* const sink = counterpartOf(vector)) {
            sink->copyValue(item);
        }
    }

    void transferField(FieldBase const& changed)
    {
        // Allocated once and never destroyed, so the identifier remains usable while other static
        // objects are being torn down.
        static QvID const& sizeId = *new QvID("size");
        FieldBase* const sink = counterpartOf(changed);
        if (!sink) {
            // counterpartOf has already made an entry for the field, even on a miss. The exchange
            // sets its flag and returns the former value, so only the first miss logs.
            if (!std::exchange(m_counterparts[&changed].isMissReported, true)) {
                LogWarn("QvConnection: Container connection could not find a field connected to %s.%s.",
                    ownerName(changed), changed.getPath().c_str());
            }
        } else if (changed.getID() == sizeId) {
            transferSize(changed, *sink);
        } else {
            // This copy comes last because the sink's observers may delete the functor while it
            // runs.
            sink->copyValue(changed);
        }
    }

    /// An array follows as a whole when its size changes.
    void transferSize(FieldBase const& changed, FieldBase& sink)
    {
        // The sink's observers may delete this functor and the arrays.
        bool const& isDeleted = *m_deletedInTransfer;
        QvData::Reference<FieldArrayBase> const sourceArray(dynamic_cast<FieldArrayBase*>(changed.getParent()));
        QvData::Reference<FieldArrayBase> const sinkArray(dynamic_cast<FieldArrayBase*>(sink.getParent()));
        sink.copyValue(changed);
        // The flag lives in the guard on the stack of transferNow, not in the functor, so it can
        // still be read after the functor is gone. The pairs below may be touched only when it is
        // false.
        if (isDeleted) {
            return;
        }
        // Elements may have come or gone with the size, so their pairs can no longer be relied on.
        if (sourceArray || sinkArray) {
            m_counterparts.clear();
        }
        // Either reference may have turned null during the copy of the size. When an array grows
        // from 2 to 3 elements, the size passes first and then the whole array, so the third
        // element's value crosses without a notification of its own.
        if (sourceArray && sinkArray) {
            sinkArray->copyValue(*sourceArray);
        }
    }

    /// Null when the sink has no field of that name.
    FieldBase* counterpartOf(FieldBase const& field)
    {
        // Pairing is put off until a field is first needed. Even if no names match, the entry made
        // below keeps the map from being empty, so the pairing and its warnings are not repeated
        // for each change.
        if (m_counterparts.empty()) {
            pairChildren(m_source, m_sink);
        }
        // homeOf may add entries to the map while this reference is in use. That is allowed
        // because an unordered_map keeps references to its elements valid when it rehashes.
        Counterpart& counterpart = m_counterparts[&field];
        FieldBase* const known = counterpart.field.get();
        // A remembered pair counts only while both names still agree. After a rename on either
        // side the search below runs again.
        if (known && known->getID() == field.getID()) {
            return known;
        }
        // Search now, and don't wait for a notification of the sink: a rename sends none, and a new field is reported
        // only after its first value has passed here.
        Container* const home = homeOf(field);
        // Spares a repeated search that has already failed. If the name was missing among 4
        // children, missedAmong is 4 and the search waits until the count differs. The initial
        // value is the largest size_t, so a first search is not skipped.
        if (!home || home->getChildren().size() == counterpart.missedAmong) {
            return nullptr;
        }
        auto const found = home->find(field.getID());
        if (found == home->end()) {
            counterpart.missedAmong = home->getChildren().size();
            return nullptr;
        }
        counterpart.field = *found;
        return *found;
    }

    /// The sink's container that would hold the field's counterpart.
    Container* homeOf(FieldBase const& field)
    {
        // Climbs towards the connected source and comes back down on the sink's side. For a field
        // c in b in a, it needs the counterpart of b, which needs that of a, whose parent is the
        // source itself and therefore maps to the sink. The result is null when the chain does not
        // reach the source or a counterpart is no container.
        Container const* const parent = field.getParent();
        if (parent == &m_source) {
            return &m_sink;
        }
        return parent ? dynamic_cast<Container*>(counterpartOf(*parent)) : nullptr;
    }

    void pairChildren(Container const& source, Container& sink)
    {
        for (FieldBase* const child : source.getChildren()) {
            auto const found = sink.find(child->getID());
            if (found == sink.end()) {
                // The elements of arrays come and go.
                if (!dynamic_cast<FieldArrayBase const*>(&source)) {
                    LogWarn("QvConnection: Container connection cannot connect %s.%s to any fields in %s.%s",
                        ownerName(source), child->getPath().c_str(), ownerName(sink), sink.getPath().c_str());
                }
                continue;
            }
            m_counterparts[child].field = *found;
            // Descends only where both sides are containers, so fields below any other pair are
            // looked up when they change.
            if (child->getType() == Types::kContainerType && (*found)->getType() == Types::kContainerType) {
                pairChildren(static_cast<Container const&>(*child), static_cast<Container&>(**found));
            }
        }
    }

    std::unordered_map<FieldBase const*, Counterpart> m_counterparts;
    QvData::DelegateConnection m_sinkObserver;
};

// An enumeration without a known type matches nothing, not even another one without a type. A
// field that is no enumeration field makes the reference cast throw std::bad_cast, which
// createFunctor catches.
bool areOfSameEnumeration(FieldBase const& source, FieldBase const& sink)
{
    std::type_info const* const sourceType = dynamic_cast<QvData::Field<QvEnum> const&>(source).getValue().getType();
    std::type_info const* const sinkType = dynamic_cast<QvData::Field<QvEnum> const&>(sink).getValue().getType();
    return sourceType && sinkType && *sourceType == *sinkType;
}

// Values run from outputs through parameters to inputs, or between equal roles, and not the other
// way. An output may feed a parameter, but transferValue then limits when its values pass.
bool mayConnectRoles(Types::FieldTypeEnum source, Types::FieldTypeEnum sink)
{
    switch (source) {
    case Types::kOutput:
        return sink == Types::kInput || sink == Types::kParameter || sink == Types::kOutput;
    case Types::kParameter:
        return sink == Types::kParameter || sink == Types::kInput;
    case Types::kInput:
        return sink == Types::kInput;
    default:
        return false;
    }
}

} // namespace

QvConnection::QvConnection() = default;

// Delegating to the default constructor makes the object count as constructed before the body
// runs. If init throws, the destructor therefore still runs and takes the connection out of the
// sorter.
QvConnection::QvConnection(FieldBase* source, FieldBase* sink, bool feedback)
    : QvConnection()
{
    // Set before init, so the connection already carries its feedback flag when it enters the
    // sorter.
    setFeedback(feedback);
    assertNotNull(source, "QvConnection::QvConnection received a NULL source field.\n");
    assertNotNull(sink, "QvConnection::QvConnection received a NULL sink field.\n");
    init(source, sink);
}

QvConnection::~QvConnection()
{
    // The member is null before the functor is destroyed, so isValid and isEnabled answer false
    // for whatever runs from here on.
    delete std::exchange(m_functor, nullptr);
    // Must happen here and not in the base destructor, where getSource and getSink no longer reach
    // this class.
    _removeFromSorter();
}

char const* QvConnection::getClassName() const
{
    return "QvConnection";
}

FieldBase* QvConnection::getSource() const
{
    return m_source;
}

FieldBase* QvConnection::getSink() const
{
    return m_sink;
}

// A connection from an output to a parameter takes no part in the sorting.
bool QvConnection::isSortable() const
{
    return !m_outputToParameter;
}

void QvConnection::init(FieldBase* source, FieldBase* sink)
{
    assertNotNull(source, "QvConnection::init received a NULL source field.\n");
    assertNotNull(sink, "QvConnection::init received a NULL sink field.\n");
    if (!source || !sink) {
        return;
    }
    if (!source->getParent() || !sink->getParent()) {
        LogError("QvConnectionBase: can only use fields that are in a parent container\n");
    }

    Types::FieldTypeEnum const sourceRole = source->getFieldType();
    Types::FieldTypeEnum const sinkRole = sink->getFieldType();
    std::unique_ptr<QvConnectionFunctor> functor;
    if (mayConnectRoles(sourceRole, sinkRole)) {
        functor = createFunctor(source, sink);
    } else {
        LogDebug("QvConnection: invalid source/sink pair: %s (%s) -> %s (%s)\n", Types::nameFor(sourceRole),
            source->getID().str(), Types::nameFor(sinkRole), sink->getID().str());
    }
    // On failure the members stay unset and the object remains as an invalid connection, which
    // callers recognise through isValid.
    if (!functor) {
        LogDebug("QvConnection: could not create connection from %s.%s -> %s%s. Check that types match. \n",
            ownerName(*source), source->getPath().c_str(), ownerName(*sink), sink->getPath().c_str());
        return;
    }

    // The functor and both ends must be in place before _addToSorter, since the base class asks
    // for the ends through getSource and getSink.
    m_functor = functor.release();
    m_source = source;
    m_sink = sink;
    m_outputToParameter = sourceRole == Types::kOutput && sinkRole == Types::kParameter;
    QvData::NotificationScope const scope(static_cast<QvConnectionBase*>(this));
    _addToSorter();
    // Entering the sorter may end this connection. transferValue is used rather than transferNow
    // so that the rule for outputs feeding parameters holds for the first value too.
    if (scope.goesOn()) {
        transferValue(nullptr);
    }
}

// Looks at types only: the roles are checked by init. Two containers and two vectors get functors
// of their own, and other pairs are copied directly if they convert. Null means the pair cannot be
// connected.
std::unique_ptr<QvConnectionFunctor> QvConnection::createFunctor(FieldBase* source, FieldBase* sink)
{
    assertNotNull(source, "QvConnection::createFunctor received a NULL source field.\n");
    assertNotNull(sink, "QvConnection::createFunctor received a NULL sink field.\n");
    if (!source || !sink) {
        return nullptr;
    }
    try {
        bool const isSameType = source->getType() == sink->getType();
        if (isSameType && source->getType() == Types::kContainerType) {
            return std::make_unique<ContainerConnectionFunctor>(
                dynamic_cast<Container&>(*source), dynamic_cast<Container&>(*sink));
        }
        if (isSameType && source->getType() == Types::kVectorType) {
            if (dynamic_cast<VectorBase&>(*source).getDataType() == dynamic_cast<VectorBase&>(*sink).getDataType()) {
                return std::make_unique<VectorConnectionFunctor>(*source, *sink);
            }
            LogDebug("QvConnection: QvData::Vector source [%s] and sink [%s] must have the same data type.\n",
                source->getPath().c_str(), sink->getPath().c_str());
            return nullptr;
        }
        // Two enumerations must share the same C++ type. Other pairs, including those of mixed
        // types, rely on the source's own answer.
        bool const converts = isSameType && source->getType() == Types::kEnumerationType
                                  ? areOfSameEnumeration(*source, *sink)
                                  : source->canConvertTo(*sink);
        return converts ? std::make_unique<DirectConnectionFunctor>(*source, *sink) : nullptr;
    } catch (std::bad_cast const&) {
        LogTrace("QvConnection::createFunctor: source [%s] or sink [%s] is not QvData::Field\n",
            source->getPath().c_str(), sink->getPath().c_str());
        return nullptr;
    }
}

bool QvConnection::areFieldsCompatible(FieldBase* source, FieldBase* sink)
{
    // Builds a functor merely to see whether one can be made and discards it at once. For
    // containers this briefly registers an observer on the sink. The roles of the fields are not
    // considered.
    return source && sink && createFunctor(source, sink);
}

} // namespace Qv

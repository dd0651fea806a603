#include "training/QvQHLInterface.h"

#include "Qv/QvConnection.h"
#include "QvData/Reference.h"
#include "QvData/TransferValueConverter.h"
#include "application/ApplicationContext.h"
#include "connections/ConnectionHierarchyValidator.h"
#include "connections/ConnectionRecords.h"
#include "extensions/QvExtension.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"
#include "extensions/QvWeakInterface.h"
#include "extensions/TypeUuids.h"

#include <algorithm>
#include <memory>

namespace QvSim {

using QvContent::ConnectionData;
using QvData::FieldBase;

QvFactoryKey const QvQHLInterface::kFactoryKey{
    QvUuid(TypeUuids::kHighLevelInterface), "Simulation", "QHLInterface", "QvFoundationPlugin"};

namespace {

constexpr int kInterfaceVersion = 620131113;
constexpr std::size_t kLastIndex = QvExtension::kLastIndex;

Qv::QvID const kConnections("connections");

FieldBase* validOrNull(FieldBase& field)
{
    return field.isValid() ? &field : nullptr;
}

bool isOutput(FieldBase const& field)
{
    return field.getFieldType() == QvData::Types::kOutput;
}

/// An output exposes its inner field by following it, all others by driving it.
std::pair<FieldBase*, FieldBase*> orient(FieldBase* exposed, FieldBase* inner)
{
    return isOutput(*exposed) ? std::pair(inner, exposed) : std::pair(exposed, inner);
}

QvData::Types::FieldTypeEnum typeOfPath(std::string const& path)
{
    std::string const root = path.substr(0, path.find('.'));
    return root == "Inputs"       ? QvData::Types::kInput
           : root == "Outputs"    ? QvData::Types::kOutput
           : root == "Parameters" ? QvData::Types::kParameter
                                  : QvData::Types::kUndefined;
}

/// The fields of a record that name one of its ends.
struct End
{
    End(ConnectionData& record, bool isSource)
        : extension(static_cast<QvData::Field<QvExtension*>&>(
              record[Qv::QvID(isSource ? "Source Extension" : "Sink Extension")]))
        , path(static_cast<QvData::Field<std::string>&>(record[Qv::QvID(isSource ? "Source Field" : "Sink Field")]))
    {
    }

    bool names(QvQHLInterface::FieldReference const& field) const
    {
        return extension.getContentId() == field.first.getContentID() && path.getValue() == field.second;
    }

    void set(QvQHLInterface::FieldReference const& field)
    {
        if (!(extension.getContentId() == field.first.getContentID())) {
            extension._takeReference(field.first);
            extension._notifyChanged(extension);
        }
        path = field.second;
    }

    QvData::Field<QvExtension*>& extension;
    QvData::Field<std::string>& path;
};

} // namespace

QvQHLInterface::QvQHLInterface(QvExtension* proxy)
    : IExtension(proxy, kInterfaceVersion)
    , m_connections(kConnections, proxy->getParameterContainer())
{
}

QvQHLInterface::~QvQHLInterface()
{
    m_validator = nullptr;
}

// Hooks

void QvQHLInterface::onActive()
{
    _refreshConnections();
}

void QvQHLInterface::onInactive()
{
    // The extension counts as active until this call is over: a refresh now would leave the connections on.
    QvWeakInterface<QvQHLInterface> const self(getProxy());
    getApplicationContext().executeLater([self] {
        if (self) {
            self->_refreshConnections();
        }
    });
}

void QvQHLInterface::onAddToOwner(QvObject* owner)
{
    m_validator = new QvContent::ConnectionHierarchyValidator(owner, &m_connections);
}

void QvQHLInterface::onRemoveFromOwner(QvObject*)
{
    QvContent::disconnectRecords(m_connections);
    m_validator = nullptr;
}

void QvQHLInterface::onLoading(QvData::Container& data, int)
{
    data.removeField("Errors");
    QvContent::awaitRecords(m_connections, data["Parameters"][kConnections]);
}

void QvQHLInterface::onLoaded(std::istream&, int)
{
    if (QvContent::restoreRecords(m_connections)) {
        _validateFields();
    }
}

void QvQHLInterface::onSynchronized(IExtension const& source)
{
    auto const* const other = dynamic_cast<QvQHLInterface const*>(&source);
    if (other && QvContent::refreshCopiedRecords(m_connections, other->m_connections)) {
        _validateFields();
    }
}

void QvQHLInterface::_refreshConnections()
{
    QvContent::refreshRecords(m_connections);
}

// Exposed fields

bool QvQHLInterface::canMap(FieldType const& inner, FieldType const& exposed)
{
    return inner == exposed || (inner == QvData::Types::kInput && exposed == QvData::Types::kParameter);
}

FieldBase* QvQHLInterface::addInput(Qv::QvID const& id, DataType const& type, std::size_t index)
{
    return getProxy()->addInput(id, type, index);
}

FieldBase* QvQHLInterface::addOutput(Qv::QvID const& id, DataType const& type, std::size_t index)
{
    return getProxy()->addOutput(id, type, index);
}

FieldBase* QvQHLInterface::addParameter(Qv::QvID const& id, DataType const& type, std::size_t index)
{
    return getProxy()->addParameter(id, type, index);
}

FieldBase* QvQHLInterface::addInput(Qv::QvID const& id, FieldBase* inner, std::size_t index)
{
    return expose(QvData::Types::kInput, id, inner, index);
}

FieldBase* QvQHLInterface::addOutput(Qv::QvID const& id, FieldBase* inner, std::size_t index)
{
    return expose(QvData::Types::kOutput, id, inner, index);
}

FieldBase* QvQHLInterface::addParameter(Qv::QvID const& id, FieldBase* inner, std::size_t index)
{
    return expose(QvData::Types::kParameter, id, inner, index);
}

QvData::Container* QvQHLInterface::getContainer(FieldType const& type) const
{
    switch (type) {
    case QvData::Types::kInput:
        return getProxy()->getInputContainer();
    case QvData::Types::kOutput:
        return getProxy()->getOutputContainer();
    case QvData::Types::kParameter:
        return getProxy()->getParameterContainer();
    default:
        return nullptr;
    }
}

FieldBase* QvQHLInterface::expose(FieldType const& type, Qv::QvID const& id, FieldBase* inner, std::size_t index)
{
    QvData::Container& container = *getContainer(type);
    std::size_t const count = container.size();
    if (!inner || !canMap(inner->getFieldType(), type) || (index != kLastIndex && index > count)) {
        return nullptr;
    }
    QvData::Reference<FieldBase> const exposed(inner->clone(container.getUniqueFieldId(id), &container));
    if (exposed.get() && index < count) {
        container.moveField(container.begin() + static_cast<std::ptrdiff_t>(index), exposed->getID());
    }
    if (exposed.get()) {
        auto const [source, sink] = orient(exposed.get(), inner);
        _addConnection(source, sink);
    }
    return exposed.get();
}

FieldBase* QvQHLInterface::getInput(Qv::QvID const& id) const
{
    return validOrNull(getProxy()->getInput(id));
}

FieldBase* QvQHLInterface::getOutput(Qv::QvID const& id) const
{
    return validOrNull(getProxy()->getOutput(id));
}

FieldBase* QvQHLInterface::getParameter(Qv::QvID const& id) const
{
    return validOrNull(getProxy()->getParameter(id));
}

FieldBase* QvQHLInterface::_getQHLField(Qv::QvID const& id, FieldType const& type) const
{
    QvData::Container* const container = getContainer(type);
    return container ? validOrNull((*container)[id]) : nullptr;
}

FieldBase* QvQHLInterface::_getQHLField(Qv::QvID const& id, FieldBase const* inner) const
{
    return inner ? _getQHLField(id, inner->getFieldType()) : nullptr;
}

std::size_t QvQHLInterface::removeInput(Qv::QvID const& id)
{
    return removeExposed(QvData::Types::kInput, id);
}

std::size_t QvQHLInterface::removeOutput(Qv::QvID const& id)
{
    return removeExposed(QvData::Types::kOutput, id);
}

std::size_t QvQHLInterface::removeParameter(Qv::QvID const& id)
{
    return removeExposed(QvData::Types::kParameter, id);
}

std::size_t QvQHLInterface::removeExposed(FieldType const& type, Qv::QvID const& id)
{
    QvData::Reference<FieldBase> const field(_getQHLField(id, type));
    if (!field.get() || !field->isDeletable()) {
        return kLastIndex;
    }
    _removeConnections(field.get());
    if (field.get()) {
        QvExtensionSorter::instance().destroyConnections(field.get());
    }
    switch (type) {
    case QvData::Types::kInput:
        return getProxy()->removeInput(id);
    case QvData::Types::kOutput:
        return getProxy()->removeOutput(id);
    default:
        return getProxy()->removeParameter(id);
    }
}

// Records

bool QvQHLInterface::_addConnection(FieldBase* source, FieldBase* sink)
{
    return Qv::QvConnection::areFieldsCompatible(source, sink) &&
           QvContent::insertRecord(
               m_connections, m_connections.size(), [&](ConnectionData& record) { record.set(source, sink, false); });
}

void QvQHLInterface::_removeConnections(FieldBase* field)
{
    for (std::size_t i = 0; i < m_connections.size();) {
        ConnectionData& record = m_connections[i];
        if (record.getSource() == field || record.getSink() == field) {
            record._destroy();
            m_connections.remove(i);
        } else {
            ++i;
        }
    }
}

/// The places of the exposed field's records. Records of other fields may lie in between.
std::vector<std::size_t> QvQHLInterface::findRecords(FieldBase const& exposed) const
{
    std::vector<std::size_t> places;
    for (std::size_t i = 0; i < m_connections.size(); ++i) {
        ConnectionData const& record = m_connections[i];
        if ((isOutput(exposed) ? record.getSink() : record.getSource()) == &exposed) {
            places.push_back(i);
        }
    }
    return places;
}

bool QvQHLInterface::mapAdditionalField(FieldBase* exposed, FieldBase* inner, std::size_t index)
{
    if (!exposed || !inner || !Qv::QvConnection::areFieldsCompatible(exposed, inner) ||
        !canMap(inner->getFieldType(), exposed->getFieldType())) {
        return false;
    }
    auto const places = findRecords(*exposed);
    if (places.empty()) {
        auto const [source, sink] = orient(exposed, inner);
        return (index == 0 || index == kLastIndex) && _addConnection(source, sink);
    }
    auto const isMapped = [&](std::size_t place) { return m_connections[place].getSink() == inner; };
    index = index == kLastIndex ? places.size() : index;
    if (isOutput(*exposed) || index > places.size() || std::any_of(places.begin(), places.end(), isMapped)) {
        return false;
    }
    std::size_t const position = index < places.size() ? places[index] : places.back() + 1;
    return QvContent::insertRecord(
        m_connections, position, [&](ConnectionData& record) { record.set(exposed, inner, false); });
}

bool QvQHLInterface::mapAdditionalField(Qv::QvID const& id, FieldBase* inner, std::size_t index)
{
    return mapAdditionalField(_getQHLField(id, inner), inner, index);
}

std::size_t QvQHLInterface::unmapAdditionalField(FieldBase* exposed, FieldBase* inner)
{
    if (!exposed || !exposed->isValid() || !inner) {
        return kLastIndex;
    }
    auto const [source, sink] = orient(exposed, inner);
    std::size_t place = 0;
    for (std::size_t i = 0; i < m_connections.size(); ++i) {
        if (m_connections[i].getSource() != source) {
            continue;
        }
        if (m_connections[i].getSink() == sink) {
            m_connections.remove(i);
            return place;
        }
        ++place;
    }
    return kLastIndex;
}

std::size_t QvQHLInterface::unmapAdditionalField(Qv::QvID const& id, FieldBase* inner)
{
    return unmapAdditionalField(_getQHLField(id, inner), inner);
}

// Inner fields by reference

/// Which of the records at these places names the inner field: its index in `places`, or kLastIndex.
std::size_t QvQHLInterface::findMapping(std::vector<std::size_t> const& places, FieldReference const& inner)
{
    bool const isInnerSource = typeOfPath(inner.second) == QvData::Types::kOutput;
    auto const found = std::find_if(places.begin(), places.end(),
        [&](std::size_t place) { return End(m_connections[place], isInnerSource).names(inner); });
    return found != places.end() ? static_cast<std::size_t>(found - places.begin()) : kLastIndex;
}

bool QvQHLInterface::mapAdditionalField(FieldBase* exposed, FieldReference const& inner, std::size_t index)
{
    if (!exposed || !exposed->isValid() || !canMap(typeOfPath(inner.second), exposed->getFieldType())) {
        return false;
    }
    bool const isInnerSource = isOutput(*exposed);
    auto const places = findRecords(*exposed);
    if ((isInnerSource && !places.empty()) || findMapping(places, inner) != kLastIndex) {
        return false;
    }
    std::size_t const position = index < places.size() ? places[index] : m_connections.size();
    return QvContent::insertRecord(m_connections, position, [&](ConnectionData& record) {
        isInnerSource ? record.setSink(exposed) : record.setSource(exposed);
        End(record, isInnerSource).set(inner);
    });
}

bool QvQHLInterface::mapAdditionalField(Qv::QvID const& id, FieldReference const& inner, std::size_t index)
{
    return mapAdditionalField(_getQHLField(id, typeOfPath(inner.second)), inner, index);
}

std::size_t QvQHLInterface::unmapAdditionalField(FieldBase* exposed, FieldReference const& inner)
{
    if (!exposed || !exposed->isValid()) {
        return kLastIndex;
    }
    auto const places = findRecords(*exposed);
    std::size_t const mapping = findMapping(places, inner);
    if (mapping != kLastIndex) {
        m_connections.remove(places[mapping]);
    }
    return mapping;
}

std::size_t QvQHLInterface::unmapAdditionalField(Qv::QvID const& id, FieldReference const& inner)
{
    return unmapAdditionalField(_getQHLField(id, typeOfPath(inner.second)), inner);
}

// Validation

/// An exposed field and its inner fields. Observers may delete any of these fields while it is validated.
struct QvQHLInterface::Mapping
{
    std::vector<FieldBase*> getInners() const
    {
        std::vector<FieldBase*> living;
        for (auto const& inner : inners) {
            if (inner.get()) {
                living.push_back(inner.get());
            }
        }
        return living;
    }

    QvData::Reference<FieldBase> exposed;
    std::vector<QvData::Reference<FieldBase>> inners;
};

std::vector<QvQHLInterface::Mapping> QvQHLInterface::collectMappings() const
{
    std::vector<Mapping> mappings;
    for (ConnectionData const* const record : m_connections.items()) {
        FieldBase* exposed = record->getSource();
        FieldBase* inner = record->getSink();
        if (!exposed || !inner) {
            continue;
        }
        if (exposed->getOwnerExtension() != getProxy()) {
            std::swap(exposed, inner);
        }
        auto found = std::find_if(
            mappings.begin(), mappings.end(), [&](Mapping const& mapping) { return mapping.exposed.get() == exposed; });
        if (found == mappings.end()) {
            found = mappings.insert(found, Mapping{exposed, {}});
        }
        found->inners.emplace_back(inner);
    }
    return mappings;
}

void QvQHLInterface::_validateFields()
{
    Qv::QvWeakPtr<QvExtension> const self(getProxy());
    for (Mapping const& mapping : collectMappings()) {
        if (!self) {
            return;
        }
        validate(mapping);
    }
}

void QvQHLInterface::validate(Mapping const& mapping)
{
    FieldBase* exposed = mapping.exposed.get();
    auto const suitsNone = [&](auto const& suits) {
        auto const inners = mapping.getInners();
        return exposed && !inners.empty() && std::none_of(inners.begin(), inners.end(), suits);
    };
    auto const remapWithValue = [&](bool keepsType) {
        std::unique_ptr<FieldBase> const former(exposed->clone(nullptr));
        exposed = remap(exposed, mapping.getInners(), keepsType);
        if (exposed) {
            exposed->copyValue(*former);
        }
    };

    if (suitsNone([&](FieldBase const* inner) { return canMap(inner->getFieldType(), exposed->getFieldType()); })) {
        remapWithValue(false);
    }
    if (suitsNone([&](FieldBase* inner) {
            auto const [source, sink] = orient(exposed, inner);
            return QvData::CanConvert(*source, *sink);
        })) {
        exposed = _remapFieldsFromDataType(exposed, mapping.getInners());
    }
    using Records = QvData::FieldArray<QvData::Container>;
    if (dynamic_cast<Records const*>(exposed) &&
        suitsNone([](FieldBase const* inner) { return dynamic_cast<Records const*>(inner) != nullptr; })) {
        remapWithValue(true);
    }
}

FieldBase* QvQHLInterface::_remapFieldsFromFieldType(FieldBase* exposed, std::vector<FieldBase*> const& inners)
{
    return remap(exposed, inners, false);
}

FieldBase* QvQHLInterface::_remapFieldsFromDataType(FieldBase* exposed, std::vector<FieldBase*> const& inners)
{
    return remap(exposed, inners, true);
}

FieldBase* QvQHLInterface::remap(FieldBase* exposed, std::vector<FieldBase*> const& inners, bool keepsType)
{
    FieldType const formerType = exposed->getFieldType();
    Qv::QvID const id = exposed->getID();
    std::size_t const index = getContainer(formerType) ? removeExposed(formerType, id) : kLastIndex;
    if (index == kLastIndex) {
        return exposed;
    }
    FieldBase* made = nullptr;
    for (FieldBase* const inner : inners) {
        if (made) {
            mapAdditionalField(made, inner, kLastIndex);
            continue;
        }
        FieldType const type = keepsType ? formerType : inner->getFieldType();
        QvData::Container const* const container = getContainer(type);
        // There may be fewer fields of the new kind.
        made = container ? expose(type, id, inner, std::min<std::size_t>(index, container->size())) : nullptr;
    }
    return made;
}

} // namespace QvSim

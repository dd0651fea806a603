#include "connections/ConnectionData.h"

#include "Qv/AllSteps.h"
#include "Qv/HoldIfOwned.h"
#include "Qv/QvConnectionFactory.h"
#include "QvData/FieldInternal.h"
#include "QvData/NotificationScope.h"
#include "QvData/WholeWork.h"
#include "QvPlatform/Log.h"
#include "extensions/CallPlugin.h"
#include "extensions/IExtension.h"
#include "extensions/QvExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/ExtensionTree.h"
#include "objects/QvObject.h"
#include "objects/QvVersioningRegistry.h"
#include "objects/RecordedVersions.h"

#include <memory>
#include <utility>

namespace QvContent {

using QvData::DelegateConnection;
using QvData::FieldBase;
using QvSim::QvExtension;

namespace {

enum eError : int
{
    kNoError = 0,
    kSourceNotFound = 0x10001,
    kSinkNotFound = 0x10002,
    kIncompatibleFields = 0x10003,
    kNeitherFound = 0x10004,
    kOtherHierarchy = 0x10005
};

/// While this object lives, the observer is not called. An observer that others have muted before stays muted.
class Mute
{
public:
    explicit Mute(DelegateConnection const& observer)
        : m_observer(observer.isConnected() ? observer : DelegateConnection())
    {
        m_observer.disconnect();
    }

    ~Mute() { m_observer.connect(); }

    Mute(Mute const&) = delete;
    Mute& operator=(Mute const&) = delete;

private:
    DelegateConnection m_observer;
};

/// While this object lives, the extension answers the versions in the field, if there are any, as those of its stored
/// data.
class StoredVersions
{
public:
    StoredVersions(QvExtension* extension, FieldBase const& text)
        : m_extension(text.isValid() ? Qv::holdIfOwned(extension) : nullptr)
    {
        if (m_extension) {
            m_former = {extension->getLoadedVersion(), extension->getInterfaceVersions()};
            set(QvSim::RecordedVersions::fromText(text.toString()));
        }
    }

    ~StoredVersions()
    {
        if (m_extension) {
            set(m_former);
        }
    }

    StoredVersions(StoredVersions const&) = delete;
    StoredVersions& operator=(StoredVersions const&) = delete;

private:
    void set(QvSim::RecordedVersions const& versions)
    {
        m_extension->_setLoadedVersion(versions.implementation);
        m_extension->_setInterfaceVersions(versions.interfaces);
    }

    /// Held, because plug-ins are called meanwhile.
    Qv::QvSmartPtr<QvExtension> const m_extension;
    QvSim::RecordedVersions m_former;
};

Qv::QvID const& sourceVersionsID()
{
    static auto const& id = *new Qv::QvID("Source Versions");
    return id;
}

Qv::QvID const& sinkVersionsID()
{
    static auto const& id = *new Qv::QvID("Sink Versions");
    return id;
}

/// True when an object around the extension is defined in another file: the file of the record then holds only a
/// reference to that object.
bool isInOtherFile(QvExtension const& extension)
{
    for (QvSim::QvObject const* owner = extension.getOwner(); owner && owner->getOwner(); owner = owner->getOwner()) {
        if (owner->getDefinition().isSet() || !owner->getDefinitionFileName().empty()) {
            return true;
        }
    }
    return false;
}

/// The parts of a dying object leave it before its connections do: each record would search for its ends again, and
/// report them as missing.
bool isObjectDying(FieldBase const& record)
{
    QvExtension const* const extension = record.getOwnerExtension();
    QvSim::QvObject const* const object = extension ? extension->getOwner() : nullptr;
    return object && object->_isDying();
}

template <class Field, class Value>
void setIfDifferent(Field& field, Value const& value)
{
    if (field.getValue() != value) {
        field = value;
    }
}

} // namespace

/// An update of the connection after changes of the record. A new connection moves a value at once, whose observers may
/// change or delete the record.
class ConnectionData::Update : public QvData::NotificationScope
{
public:
    explicit Update(ConnectionData& record)
        : NotificationScope(&record)
        , m_record(record)
    {
        m_record.m_update = this;
    }

    ~Update()
    {
        if (goesOn()) {
            m_record.m_update = nullptr;
        }
    }

    bool isOutdated = false;

private:
    ConnectionData& m_record;
};

/// Writes fields of a record, whose connection does not follow meanwhile. An observer that throws does not stop the
/// other writes; one that deletes the record does.
class ConnectionData::Writer : public QvData::NotificationScope
{
public:
    explicit Writer(ConnectionData const& record)
        : NotificationScope(&record)
        , m_mute(record.m_dataObserver)
    {
    }

    /// False when the record was deleted.
    template <class Field, class Value>
    bool write(Field& field, Value const& value)
    {
        return run([&] { setIfDifferent(field, value); });
    }

    template <class Step>
    bool run(Step const& step)
    {
        if (goesOn()) {
            m_steps.run(step);
        }
        return goesOn();
    }

    void finish() const { m_steps.finish(); }

private:
    Mute m_mute;
    Qv::AllSteps m_steps;
};

/// The error among the metadata of a record. Others write it, too, when they copy metadata: the extension shows the
/// text in any case.
class ConnectionData::ErrorField : public QvData::Field<int>
{
public:
    explicit ErrorField(ConnectionData& record)
        : Field("Error", kNoError, record.getInternal()->get())
        , m_record(record)
    {
    }

    void _notifyChanged(FieldBase const& source) const override
    {
        // An observer of the text may delete the record.
        QvData::NotificationScope const scope(this);
        m_record._removeErrorFromOwner(m_record.getError());
        if (scope.goesOn()) {
            Field::_notifyChanged(source);
        }
    }

private:
    ConnectionData& m_record;
};

ConnectionData::ConnectionData(Qv::QvID const& id, QvData::Container* parent)
    : QvData::Container(id, parent)
    , m_enabled("Enabled", true, this)
    , m_feedback("Feedback", false, this)
    , m_sourceExtension("Source Extension", nullptr, this)
    , m_sourceField("Source Field", std::string(), this)
    , m_sinkExtension("Sink Extension", nullptr, this)
    , m_sinkField("Sink Field", std::string(), this)
    , m_error(new ErrorField(*this))
    , m_source{m_sourceExtension, m_sourceField, sourceVersionsID(), {}, {}, {}}
    , m_sink{m_sinkExtension, m_sinkField, sinkVersionsID(), {}, {}, {}}
    , m_trackedOwner(getOwnerExtension())
    , m_mayHaveOldErrors(m_trackedOwner.get() && m_trackedOwner.get()->getErrorCount() > 0)
{
    m_error->_setDeletable(true);
    // An index needs to be told of new ends also while the extension of the record is inactive.
    _setAlwaysCallObservers(m_sourceExtension, true);
    _setAlwaysCallObservers(m_sinkExtension, true);
    m_sourceExtension.enableStrongReference(true);
    m_sinkExtension.enableStrongReference(true);
    m_dataObserver = addObserver([this](FieldBase const& changed) { _onUpdateConnectionData(changed); });
    m_propertyObserver = _addPlaceObserver([this](FieldBase const&) { _onUpdateConnectionProperty(); });
    for (End* const end : {&m_source, &m_sink}) {
        end->field.setInvalidNotifier([this, end](FieldBase*) { onFieldDied(*end); });
    }
}

ConnectionData::~ConnectionData()
{
    _endError();
    for (End* const end : {&m_source, &m_sink}) {
        end->field.setInvalidNotifier(nullptr);
        end->fieldObserver.destroy();
        end->waiter = nullptr;
    }
    m_dataObserver.destroy();
    m_propertyObserver.destroy();
    destroyConnection();
}

// Index

void ConnectionData::_enterIndex(std::shared_ptr<RecordIndex> const& index) const
{
    leaveIndex();
    m_recordIndex = index;
    m_indexedEnds = {getSourceExtension(), getSinkExtension()};
    index->ends.emplace(m_indexedEnds.first, this);
    index->ends.emplace(m_indexedEnds.second, this);
    ++index->recordCount;
}

void ConnectionData::leaveIndex() const
{
    if (auto const index = std::exchange(m_recordIndex, nullptr)) {
        index->ends.erase({m_indexedEnds.first, this});
        index->ends.erase({m_indexedEnds.second, this});
        --index->recordCount;
    }
}

void ConnectionData::_notifyChanged(FieldBase const& source) const
{
    if (m_recordIndex && (&source == &m_sourceExtension || &source == &m_sinkExtension)) {
        _enterIndex(std::shared_ptr(m_recordIndex));
    }
    Container::_notifyChanged(source);
}

void ConnectionData::_notifyPropertyChangedToParents(FieldBase const& source) const
{
    if (&source == this) {
        leaveIndex();
    }
    Container::_notifyPropertyChangedToParents(source);
}

// Ends

FieldBase* ConnectionData::resolve(End& end)
{
    QvExtension const* const extension = end.extension.getValue();
    if (!extension) {
        return nullptr;
    }
    FieldBase* const known = end.field.get();
    if (known && known->getOwnerExtension() == extension) {
        return known;
    }
    FieldBase* const found = extension->findFieldFromPath(end.path.getValue());
    end.field = found;
    observeField(end);
    return found;
}

FieldBase* ConnectionData::getSource() const
{
    // Only keeps the found field for the next call.
    auto& self = const_cast<ConnectionData&>(*this);
    return self.resolve(self.m_source);
}

FieldBase* ConnectionData::getSink() const
{
    auto& self = const_cast<ConnectionData&>(*this);
    return self.resolve(self.m_sink);
}

bool ConnectionData::hasSameEnds(ConnectionData const& other) const
{
    return m_sourceExtension.isEqual(other.m_sourceExtension) && m_sourceField.isEqual(other.m_sourceField) &&
           m_sinkExtension.isEqual(other.m_sinkExtension) && m_sinkField.isEqual(other.m_sinkField);
}

void ConnectionData::set(FieldBase* source, FieldBase* sink, bool feedback)
{
    QvData::Reference<FieldBase> const newSink(sink);
    write([&](Writer& writer) {
        if (setEnd(m_source, source, writer) && setEnd(m_sink, newSink.get(), writer)) {
            writer.write(m_feedback, feedback);
        }
    });
}

void ConnectionData::setSource(FieldBase* source)
{
    write([&](Writer& writer) { setEnd(m_source, source, writer); });
}

void ConnectionData::setSink(FieldBase* sink)
{
    write([&](Writer& writer) { setEnd(m_sink, sink, writer); });
}

/// False when the record was deleted.
template <class Write>
bool ConnectionData::write(Write const& write)
{
    return _edit([&] {
        Writer writer(*this);
        write(writer);
        writer.finish();
    });
}

bool ConnectionData::setEnd(End& end, FieldBase* field, Writer& writer)
{
    m_update->isOutdated = true;
    QvData::Reference<FieldBase> const target(field);
    QvExtension* const extension = field ? field->getOwnerExtension() : nullptr;
    std::string const path = field ? field->getPath() : std::string();
    if (end.extension.getValue() != extension) {
        end.waiter = nullptr;
    }
    if (!writer.write(end.extension, extension) || !writer.write(end.path, path) ||
        !writer.run([&] { storeVersions(end); })) {
        return false;
    }
    remember(end, target.get());
    observeField(end);
    return true;
}

/// Stores the versions of the extension for which the path is valid. Needed if the extension comes from another file
/// than the record: that file may be saved with a later version, in which another field has this name.
void ConnectionData::storeVersions(End const& end)
{
    QvExtension* const extension = end.extension.getValue();
    if (!extension || !isInOtherFile(*extension)) {
        removeField(end.versions);
        return;
    }
    std::string const versions = QvSim::RecordedVersions::of(*extension).toText();
    FieldBase& former = (*this)[end.versions];
    if (former.isValid()) {
        former.setValue(versions);
        return;
    }
    auto* const field = new QvData::Field<std::string>(end.versions, versions, nullptr);
    field->_setDeletable(true);
    // The record itself need not hear later of this field, which would be remembered until then.
    Mute const mute(m_dataObserver);
    _addField(field);
}

/// Keeps the field for the next resolve(), unless an observer has chosen another one meanwhile.
void ConnectionData::remember(End& end, FieldBase* field)
{
    bool const isNamed =
        field && end.extension.getValue() == field->getOwnerExtension() && end.path.getValue() == field->getPath();
    end.field = isNamed ? field : nullptr;
}

void ConnectionData::refresh(End& end)
{
    end.field = static_cast<FieldBase*>(nullptr);
    end.fieldObserver.destroy();
    end.waiter = nullptr;
    resolve(end);
}

void ConnectionData::observeField(End& end)
{
    end.fieldObserver.destroy();
    end.fieldObserver = {};
    if (FieldBase const* const field = end.field.get()) {
        end.fieldObserver = field->addPropertyObserver([this, &end](FieldBase const&) { onFieldPropertyChanged(end); });
    }
}

/// Called when the field has got another name or another place.
void ConnectionData::onFieldPropertyChanged(End& end)
{
    QvData::Reference<FieldBase> const field = end.field;
    if (!field) {
        return;
    }
    QvExtension* const extension = field->getOwnerExtension();
    // A field that was moved to another container of its extension has lost its connection, too.
    bool const mustFollow = end.extension.getValue() != extension || !valid();
    DelegateConnection const observer = end.fieldObserver;
    bool const lives = write([&](Writer& writer) {
        m_update->isOutdated |= mustFollow;
        if (writer.write(end.extension, extension) && field) {
            writer.write(end.path, field->getPath());
        }
    });
    if (mustFollow && lives && !m_connection) {
        remember(end, field.get());
        // Only if a search has replaced the observer meanwhile: a new one would miss the notification in progress.
        if (!observer.isRegistered()) {
            observeField(end);
        }
    }
}

void ConnectionData::waitForField(End& end)
{
    QvExtension* const extension = end.extension.getValue();
    if (extension && !end.waiter) {
        end.waiter = extension->getFieldsContainer()->getMissingFields().wait([this, &end] { searchAgain(end); });
    }
}

/// Searches again only when the end of the field is complete: until then its path still leads to it.
void ConnectionData::onFieldDied(End& end)
{
    if (QvExtension* const extension = end.extension.getValue()) {
        end.waiter =
            extension->getFieldsContainer()->getMissingFields().waitForNextChange([this, &end] { searchAgain(end); });
    }
}

void ConnectionData::searchAgain(End& end)
{
    end.waiter = nullptr;
    _onUpdateConnection();
}

// Live connection

bool ConnectionData::_canCreateConnection(FieldBase*, FieldBase*) const
{
    return true;
}

bool ConnectionData::valid() const
{
    return m_connection || m_disabledButValid;
}

void ConnectionData::_destroy()
{
    if (m_update) {
        m_update->isOutdated = true;
    }
    destroyConnection();
}

void ConnectionData::destroyConnection()
{
    m_disabledButValid = false;
    m_source.field = static_cast<FieldBase*>(nullptr);
    m_sink.field = static_cast<FieldBase*>(nullptr);
    // Observers of the connection's end may delete the record.
    Qv::QvConnectionBase* const connection = m_connection.get();
    m_connection = nullptr;
    delete connection;
}

bool ConnectionData::_extensionsValid() const
{
    QvExtension const* const owner = getOwnerExtension();
    QvExtension const* const object = owner ? owner->getOwner() : nullptr;
    QvExtension const* const source = m_sourceExtension.getValue();
    QvExtension const* const sink = m_sinkExtension.getValue();
    return object && source && sink && isAtOrBelow(source, object) && isAtOrBelow(sink, object);
}

bool ConnectionData::_validateConnection()
{
    if (!m_connection) {
        return false;
    }
    FieldBase* const source = m_connection->getSource();
    FieldBase* const sink = m_connection->getSink();
    // A field that was moved together with its container has kept its connection, which still has the old extensions as
    // nodes.
    bool const hasItsEnds = source && sink && source == m_source.field.get() && sink == m_sink.field.get() &&
                            m_sourceExtension.getValue() == source->getOwnerExtension() &&
                            m_sinkExtension.getValue() == sink->getOwnerExtension() &&
                            m_connection->getSourceNode() == source->getOwnerExtension() &&
                            m_connection->getSinkNode() == sink->getOwnerExtension() &&
                            m_sourceField.getValue() == source->getPath() && m_sinkField.getValue() == sink->getPath();
    if (hasItsEnds && _extensionsValid() && m_feedback.getValue() == m_connection->isFeedback()) {
        return true;
    }
    // Keeps ends that are still right, which saves a search.
    QvData::Reference<FieldBase> const knownSource(hasItsEnds ? source : nullptr);
    QvData::Reference<FieldBase> const knownSink(hasItsEnds ? sink : nullptr);
    QvData::NotificationScope const scope(this);
    destroyConnection();
    if (scope.goesOn()) {
        m_source.field = knownSource;
        m_sink.field = knownSink;
    }
    return false;
}

void ConnectionData::_onUpdateConnection()
{
    update();
}

bool ConnectionData::update()
{
    return _edit([this] { m_update->isOutdated = true; });
}

bool ConnectionData::_edit(std::function<void()> const& change)
{
    if (m_update) {
        QvData::NotificationScope const scope(this);
        change();
        return scope.goesOn();
    }

    Update update(*this);
    QvData::WholeWork work;
    Qv::AllSteps steps;
    steps.run(change);
    while (update.goesOn() && update.isOutdated) {
        update.isOutdated = false;
        updateOnce(update);
    }
    steps.finish();
    work.finish();
    return update.goesOn();
}

bool ConnectionData::copyValue(FieldBase const& source)
{
    bool isCopied = false;
    _edit([&] { isCopied = Container::copyValue(source); });
    return isCopied;
}

bool ConnectionData::initializeFrom(FieldBase const& source)
{
    QvData::NotificationScope const scope(this, &source);
    bool const isInitialized = Container::initializeFrom(source);
    // Writing the new ends has removed the stored versions: they are copied again.
    for (End const* const end : {&m_source, &m_sink}) {
        if (scope.goesOn() && source[end->versions].isValid()) {
            removeField(end->versions);
            if (scope.goesOn()) {
                source[end->versions].clone(this);
            }
        }
    }
    return isInitialized && scope.goesOn();
}

void ConnectionData::updateOnce(Update& update)
{
    if (m_awaitsRestoring) {
        return;
    }
    bool const isConnected = _validateConnection();
    if (!update.goesOn()) {
        return;
    }
    m_disabledButValid = false;
    if (!isConnected && getOwnerExtension() && _extensionsValid()) {
        FieldBase* const source = getSource();
        FieldBase* const sink = getSink();
        if (!source) {
            waitForField(m_source);
        }
        if (!sink) {
            waitForField(m_sink);
        }
        if (source && sink) {
            connectEnds(source, sink, update);
        }
    }
    if (!update.goesOn()) {
        return;
    }
    if (m_connection) {
        followOwner();
    } else {
        _setError();
    }
}

void ConnectionData::connectEnds(FieldBase* source, FieldBase* sink, Update& update)
{
    m_source.waiter = nullptr;
    m_sink.waiter = nullptr;
    if (!_canCreateConnection(source, sink)) {
        return;
    }
    m_disabledButValid = !m_enabled.getValue();
    if (!m_disabledButValid) {
        std::unique_ptr<Qv::QvConnectionBase> created(
            Qv::QvConnectionFactory::_create(source, sink, m_feedback.getValue()));
        if (!update.goesOn()) {
            return;
        }
        delete m_connection.get();
        m_connection = created.release();
        // An end may have left the object meanwhile. ConnectionHierarchyValidator reports that only to connected
        // records.
        update.isOutdated |= !_extensionsValid();
    }
    showError(kNoError);
}

/// The live connection works while the record is enabled and its extension active.
void ConnectionData::followOwner()
{
    QvExtension const* const owner = getOwnerExtension();
    bool const isActive = owner && owner->isActive();
    if (m_connection->isEnabled()) {
        if (!m_enabled.getValue()) {
            m_connection->disable(true);
        } else if (owner && !isActive) {
            m_connection->disable(false);
        }
    } else if (m_enabled.getValue() && isActive) {
        m_connection->enable(true);
    }
}

void ConnectionData::disable()
{
    setIfDifferent(m_enabled, false);
}

void ConnectionData::enable(bool transfer)
{
    if (transfer || !m_connection) {
        setIfDifferent(m_enabled, transfer);
    } else if (!m_enabled.getValue()) {
        Mute const mute(m_dataObserver);
        m_connection->enable(false);
        m_enabled = true;
    }
}

// Changes of the record

void ConnectionData::_onUpdateConnectionData(FieldBase const& changed)
{
    if (isObjectDying(*this)) {
        return;
    }
    End* edited = nullptr;
    for (End* const end : {&m_source, &m_sink}) {
        if (&changed == &end->extension || &changed == &end->path) {
            refresh(*end);
            edited = end;
        }
    }
    _edit([&] {
        m_update->isOutdated = true;
        if (edited && !m_awaitsRestoring) {
            storeVersions(*edited);
        }
    });
}

void ConnectionData::_onUpdateConnectionProperty()
{
    QvExtension* const owner = getOwnerExtension();
    if (owner == m_trackedOwner.get()) {
        return;
    }
    QvData::NotificationScope const scope(this);
    _removeErrorFromOwner();
    if (!scope.goesOn()) {
        return;
    }
    m_trackedOwner = Qv::LivePointer(owner);
    m_mayHaveOldErrors = owner && owner->getErrorCount() > 0;
    if (owner) {
        _onUpdateConnection();
    } else {
        _destroy();
    }
}

namespace {

using Ends = std::pair<FieldBase*, FieldBase*>;

/// Replaces the ends for which plug-in code finds other fields. They stay as they are when the code throws.
template <class Find>
void replaceEnds(Ends& ends, QvExtension const& asked, Find const& find)
{
    static constexpr QvSim::PluginFault kFault{Qv::LogWarn,
        "ConnectionData: fatal error in '%s' onRestoringConnection [%s]\n",
        "ConnectionData: unhandled exception in '%s' onRestoringConnection\n"};
    auto const replace = [&] {
        Ends const found = find();
        ends.first = found.first ? found.first : ends.first;
        ends.second = found.second ? found.second : ends.second;
    };
    QvSim::callPlugin(kFault, replace, asked);
}

/// The fields at the paths that an object file names, or those that have replaced them in newer versions.
Ends findLoadedEnds(QvExtension& source, std::string const& sourcePath, QvExtension& sink, std::string const& sinkPath)
{
    Ends ends(source.findFieldFromPath(sourcePath), sink.findFieldFromPath(sinkPath));
    if (!ends.first || !ends.second) {
        replaceEnds(ends, source,
            [&] { return QvSim::QvVersioningRegistry::restoreConnection(&source, sourcePath, &sink, sinkPath); });
    }
    for (QvExtension const* const extension : {&source, &sink}) {
        QvSim::IExtension* const implementation = extension->getIExtension();
        if (implementation && implementation->getInterfaceVersion() != extension->getLoadedVersion()) {
            replaceEnds(ends, *extension, [&] {
                return implementation->onRestoringConnection(
                    &source, sourcePath, source.getLoadedVersion(), &sink, sinkPath, sink.getLoadedVersion());
            });
        }
    }
    return ends;
}

} // namespace

bool ConnectionData::restoreConnection()
{
    m_awaitsRestoring = false;
    std::string const sourcePath = m_sourceField.getValue();
    std::string const sinkPath = m_sinkField.getValue();
    if (sourcePath.empty() || sinkPath.empty()) {
        _onUpdateConnection();
        return true;
    }
    QvExtension* const sourceExtension = m_sourceExtension.getValue();
    QvExtension* const sinkExtension = m_sinkExtension.getValue();
    Ends fields;
    if (sourceExtension && sinkExtension) {
        StoredVersions const sourceVersions(sourceExtension, (*this)[m_source.versions]);
        StoredVersions const sinkVersions(sinkExtension, (*this)[m_sink.versions]);
        fields = findLoadedEnds(*sourceExtension, sourcePath, *sinkExtension, sinkPath);
    }
    auto const isFound = [](FieldBase const* field) {
        // Without the plug-in it is not known what an older path means now: the path and its versions stay.
        QvExtension const* const extension = field && field->isValid() ? field->getOwnerExtension() : nullptr;
        return extension && extension->hasImplementation();
    };
    bool const canNeverConnect = fields.first && !fields.first->isValid() && fields.second && !fields.second->isValid();
    QvData::Reference<FieldBase> const sink(fields.second);
    write([&](Writer& writer) {
        m_update->isOutdated = true;
        if ((!isFound(fields.first) || setEnd(m_source, fields.first, writer)) && isFound(sink.get())) {
            setEnd(m_sink, sink.get(), writer);
        }
    });
    return !canNeverConnect;
}

// Errors

int ConnectionData::_getErrorId() const
{
    FieldBase const* const source = getSource();
    FieldBase const* const sink = getSink();
    if (!source) {
        return sink ? kSourceNotFound : kNeitherFound;
    }
    if (!sink) {
        return kSinkNotFound;
    }
    if (!source->canConvertTo(*sink)) {
        return kIncompatibleFields;
    }
    return _extensionsValid() ? kNoError : kOtherHierarchy;
}

std::string ConnectionData::_getErrorString(int id) const
{
    switch (id) {
    case kSourceNotFound:
    case kSinkNotFound:
        return "Invalid Connection: Target not found";
    case kIncompatibleFields:
        return "Invalid Connection: incompatible fields";
    case kNeitherFound:
        return "Invalid Connection: Source and Target not found";
    case kOtherHierarchy:
        return "Invalid Connection: Source and sink fields are not in the same hierarchy";
    default:
        return {};
    }
}

std::string ConnectionData::_getConnectionIdentifier() const
{
    return " [" + std::to_string(_getInternalIdentifier()) + "]";
}

std::string ConnectionData::getError() const
{
    int const id = m_error->getValue();
    return id == kNoError ? std::string() : _getErrorString(id) + _getConnectionIdentifier();
}

void ConnectionData::_setError()
{
    if (getOwnerExtension() && !valid() && !isObjectDying(*this)) {
        showError(_getErrorId());
    }
}

void ConnectionData::showError(int id)
{
    QvData::NotificationScope const scope(this);
    Qv::AllSteps steps;
    steps.run([&] { setIfDifferent(*m_error, id); });
    // The record may be a copy of one with the same error: then the field has that already, and the owner does not show
    // the text.
    if (scope.goesOn() && (m_mayHaveOldErrors || m_shownError != getError())) {
        steps.run([&] { _removeErrorFromOwner(getError()); });
    }
    steps.finish();
}

void ConnectionData::_endError() noexcept
{
    // Out of the index first, because observers of the error may search for the remaining records.
    leaveIndex();
    try {
        _removeErrorFromOwner();
    } catch (...) {
        Qv::LogErrorNoThrow("ConnectionData: an observer failed when the error of a deleted connection went.\n");
    }
}

void ConnectionData::_removeErrorFromOwner(std::string const& successor)
{
    QvExtension* const owner = m_trackedOwner.get();
    std::string const former = std::exchange(m_shownError, successor);
    if (!owner || (successor.empty() && owner->getErrorCount() == 0)) {
        return;
    }
    // Observers of an error may delete the record, or the owner with everything around it.
    auto const hold = Qv::holdIfOwned(owner);
    QvData::NotificationScope const scope(this);
    Qv::AllSteps steps;
    if (std::exchange(m_mayHaveOldErrors, false)) {
        steps.run([&] { owner->_removeErrorsEndingWith(_getConnectionIdentifier()); });
    }
    if (scope.goesOn()) {
        steps.run([&] { owner->_replaceError(former, successor); });
    }
    steps.finish();
}

} // namespace QvContent

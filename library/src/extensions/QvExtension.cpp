/*
 * Stands between a plug-in's implementation and the rest of the simulation. The proxy owns a field
 * container with inputs, outputs and parameters, is listed in the content registry under its
 * content ID, and forwards changes of owner to the implementation. Errors and information texts go
 * into lists first and are then shown in fields by _showTexts(). Construction ends with
 * registration, and destruction begins by undoing it, so the registry knows the extension only
 * while its fields exist.
 */
#include "extensions/QvExtension.h"

#include "Qv/QvConnectionBase.h"
#include "Qv/QvPointer.h"
#include "Qv/SharedValues.h"
#include "QvData/FieldProducers.h"
#include "QvPlatform/Log.h"
#include "extensions/CallPlugin.h"
#include "extensions/IExtension.h"
#include "extensions/LastReferences.h"
#include "extensions/QvExtensionSorter.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvContentRegistry.h"

#include <tuple>
#include <vector>

namespace QvSim {
namespace {

// The field that each of these makes is the last one of the container.
QvData::FieldBase* appendField(QvData::Container& container, Qv::QvID const& id, QvData::Types::DataTypeEnum type)
{
    return QvData::Types::produce(type, id, &container);
}

// The overloads differ only in how the type is given: as enum value, as C++ type or as interface
// ID. addField() can thus be written once for all three.
QvData::FieldBase* appendField(QvData::Container& container, Qv::QvID const& id, std::type_info const& type)
{
    return QvData::Types::produce(type, id, &container);
}

QvData::FieldBase* appendField(QvData::Container& container, Qv::QvID const& id, Qv::QvID const& interfaceID)
{
    return QvData::Types::produceExtensionField(id, interfaceID, &container);
}

template <class Kind>
QvData::Container::iterator insertField(
    QvData::Container& container, QvData::Container::iterator position, Qv::QvID const& id, Kind const& kind)
{
    return container.insert(position, id, kind);
}

// For an interface ID this overload is chosen over the template above, because a non-template
// function wins when both match equally well.
QvData::Container::iterator insertField(
    QvData::Container& container, QvData::Container::iterator position, Qv::QvID const& id, Qv::QvID const& interfaceID)
{
    return container.insertExtensionField(position, id, interfaceID);
}

// Adds a field at a position, or returns null when the position lies beyond the end. In a
// container with three fields, position 1 inserts before the second field, 3 appends, and 4 is
// refused unless it is kLastIndex.
template <class Kind>
QvData::FieldBase* addField(
    QvData::Container& container, Qv::QvID const& wantedID, Kind const& kind, unsigned long position)
{
    std::size_t const count = container.size();
    if (position != QvExtension::kLastIndex && position > count) {
        return nullptr;
    }
    // The ID actually used comes from the container and need not be the wanted one, so callers
    // should go on with the returned field instead of looking up wantedID.
    Qv::QvID const id = container.getUniqueFieldId(wantedID);
    if (position >= count) {
        return appendField(container, id, kind);
    }
    auto const field = insertField(container, container.begin() + static_cast<std::ptrdiff_t>(position), id, kind);
    return field == container.end() ? nullptr : *field;
}

unsigned long removeField(QvData::Container& container, Qv::QvID const& id)
{
    auto const field = container.find(id);
    if (field == container.end() || !(*field)->isDeletable()) {
        // Here kLastIndex means that nothing was removed: the field is unknown or may not be
        // deleted.
        return QvExtension::kLastIndex;
    }
    // Computed before erase(), after which the iterator can no longer be relied on.
    auto const position = static_cast<unsigned long>(field - container.begin());
    // Not deleted where it is: the field would still stand among the others while its observers hear of its end.
    container.erase(field);
    return position;
}

/// Removes the texts that equal the given one or, when `exact` is false, contain it. `text` is a copy, because the
/// caller's text may lie in the list itself.
void removeTexts(ExtensionTexts& texts, std::string const text, bool exact)
{
    if (exact) {
        // Replacing by an empty text removes the entry and adds nothing.
        texts.replace(text, {});
    } else {
        // An empty text is contained in every text, so it clears the whole list when `exact` is
        // false.
        texts.removeIf([&](std::string const& listed) { return listed.find(text) != std::string::npos; });
    }
}

std::shared_ptr<QvFactoryKey const> shareKey(QvFactoryKey const& key)
{
    // Not the order of the keys themselves, which leaves out the plug-in.
    constexpr auto isBefore = [](QvFactoryKey const& left, QvFactoryKey const& right) {
        return std::tie(left.uuid, left.category, left.type, left.pluginName) <
               std::tie(right.uuid, right.category, right.type, right.pluginName);
    };
    // Never destroyed, so keys can still be shared while static objects are being destroyed.
    static auto& keys = *new Qv::SharedValues<QvFactoryKey, decltype(isBefore)>;
    return keys.share(key);
}

} // namespace

QvExtension::QvExtension()
    : m_creationKey(shareKey({}))
    , m_contentID(QvContentID::createUnique())
{
    // From now on leaveLastReference() decides whether the last reference is released at once or
    // left to the simulation thread.
    _getRefCountData()->_setTakeLastReference(&leaveLastReference);
    m_fields = new Qv::QvInputOutputContainer(this);
    // Last, because the registry gets a pointer to this object: content ID and fields have to be
    // there by then.
    QvContentRegistry::registerExtension(this);
}

// The order matters: connections and registry entry go first, then the observers, then the
// implementation, and the container last, because the implementation's fields are still in it.
QvExtension::~QvExtension()
{
    _unregisterForDestruction();
    m_fields->_clearObservers();
    // The fields that are members of the implementation leave the tree while that is whole.
    _setIExtension(nullptr);
    delete m_fields;
    // setName() tests this pointer and does nothing once the container is gone.
    m_fields = nullptr;
}

/// Ends the connections while the fields are whole: other threads that are told of a connection may read its fields
/// until it has ended.
void QvExtension::endConnections() noexcept
{
    if (!QvExtensionSorter::hasInstance()) {
        return;
    }
    auto const connections = QvExtensionSorter::instance().getConnections(this);
    // Copied before the first deletion, so that the loop does not depend on what the sorter does
    // with its own records when a connection ends.
    std::vector<Qv::QvPointer<Qv::QvConnectionBase>> const remaining(connections.begin(), connections.end());
    for (auto const& connection : remaining) {
        delete connection.get();
    }
}

void QvExtension::_unregisterForDestruction() noexcept
{
    endConnections();
    // An extension still has an owner here only when it was deleted by hand. The registry calls that an error, which
    // throws while an application exists, but the extension has to leave the registry all the same.
    try {
        QvContentRegistry::unregisterExtension(this);
    } catch (...) {
        // The second attempt needs the owner gone, since that is what the registry objects to. The
        // function is noexcept: an exception from this attempt would end the program.
        m_owner = nullptr;
        QvContentRegistry::unregisterExtension(this);
    }
    m_owner = nullptr;
}

char const* QvExtension::getClassName() const
{
    return "QvExtension";
}

QvObject* QvExtension::toObject()
{
    return nullptr;
}

QvObject const* QvExtension::toObject() const
{
    return nullptr;
}

// Identity

void QvExtension::setName(char const* name)
{
    if (!m_fields) {
        return;
    }
    if (!name || !*name) {
        // An empty or null name falls back on the type in the creation key, and if that is empty
        // too, on a combined name. With the category "Demo::" that name is made from
        // "Demo::default".
        name = m_creationKey->type.c_str();
    }
    if (*name) {
        m_fields->getNameField().setValue(name);
    } else {
        setCombinedName((m_creationKey->category + "default").c_str(), getClassName(), kInstanceNumber);
    }
}

void QvExtension::_setCreationKey(QvFactoryKey const& key)
{
    // Stored first, because setName(nullptr) takes the default name from this key. A name that is
    // already set stays.
    m_creationKey = shareKey(key);
    if (!hasName()) {
        setName(nullptr);
    }
}

void QvExtension::_setContentID(QvContentID const& id)
{
    QvContentID const previous = m_contentID;
    // Changed before the registry is called: registerExtension() receives just the extension, so
    // the new ID has to be readable from it.
    m_contentID = id;
    // If another extension holds the previous id, this one was never registered: updateExtensionId() would remove the
    // entry of the other one.
    QvExtension const* const holder = QvContentRegistry::getExtension(previous);
    if (holder && holder != this) {
        QvContentRegistry::registerExtension(this);
    } else {
        QvContentRegistry::updateExtensionId(this, previous);
    }
}

// Tells the implementation of the old owner while that is still set, and of the new one after
// fields and m_owner have changed. Going from A to B calls onRemoveFromOwner(A), then
// onAddToOwner(B); going to null makes only the first call, and setting the same owner again makes
// none.
void QvExtension::_setOwner(QvObject* owner)
{
    if (owner == m_owner) {
        return;
    }
    if (m_owner && hasImplementation()) {
        static constexpr PluginFault kFault{Qv::LogWarn, "QvExtension: fatal error in '%s' onRemoveFromOwner [%s]\n",
            "QvExtension: unhandled exception in '%s' onRemoveFromOwner\n"};
        // Plug-in code runs inside callPlugin(), which gets the log level and message texts for a
        // failure in kFault.
        callPlugin(
            kFault, [&] { m_implementation->onRemoveFromOwner(m_owner); }, *this);
    }
    m_fields->_setOwner(owner);
    m_owner = owner;
    if (owner && hasImplementation()) {
        static constexpr PluginFault kFault{Qv::LogWarn, "QvExtension: fatal error in '%s' onAddToOwner [%s]\n",
            "QvExtension: unhandled exception in '%s' onAddToOwner\n"};
        callPlugin(
            kFault, [&] { m_implementation->onAddToOwner(owner); }, *this);
    }
}

// Fields

QvData::Container* QvExtension::getInputContainer()
{
    return &m_fields->getInputs();
}

QvData::Container const* QvExtension::getInputContainer() const
{
    return &m_fields->getInputs();
}

QvData::Container* QvExtension::getOutputContainer()
{
    return &m_fields->getOutputs();
}

QvData::Container const* QvExtension::getOutputContainer() const
{
    return &m_fields->getOutputs();
}

QvData::Container* QvExtension::getParameterContainer()
{
    return &m_fields->getParameters();
}

QvData::Container const* QvExtension::getParameterContainer() const
{
    return &m_fields->getParameters();
}

QvData::FieldBase& QvExtension::getInput(Qv::QvID const& id)
{
    return m_fields->getInputs()[id];
}

QvData::FieldBase const& QvExtension::getInput(Qv::QvID const& id) const
{
    // Goes through the const container, so that the const operator[] is used; the other const
    // getters do the same.
    return getInputContainer()->operator[](id);
}

QvData::FieldBase& QvExtension::getOutput(Qv::QvID const& id)
{
    return m_fields->getOutputs()[id];
}

QvData::FieldBase const& QvExtension::getOutput(Qv::QvID const& id) const
{
    return getOutputContainer()->operator[](id);
}

QvData::FieldBase& QvExtension::getParameter(Qv::QvID const& id)
{
    return m_fields->getParameters()[id];
}

QvData::FieldBase const& QvExtension::getParameter(Qv::QvID const& id) const
{
    return getParameterContainer()->operator[](id);
}

QvData::FieldBase* QvExtension::findFieldFromPath(std::string const& path) const
{
    // A const extension still hands out a changeable field: const covers the pointer m_fields, not
    // the container it points to.
    return m_fields->findFieldFromPath(path);
}

// As with the other add methods, the result is null when the position is beyond the end, so check
// it before use.
QvData::FieldBase* QvExtension::addInput(Qv::QvID const& id, QvData::Types::DataTypeEnum type, unsigned long position)
{
    return addField(m_fields->getInputs(), id, type, position);
}

QvData::FieldBase* QvExtension::addInput(Qv::QvID const& id, std::type_info const& type, unsigned long position)
{
    return addField(m_fields->getInputs(), id, type, position);
}

QvData::FieldBase* QvExtension::addInput(Qv::QvID const& id, Qv::QvID const& interfaceID, unsigned long position)
{
    return addField(m_fields->getInputs(), id, interfaceID, position);
}

QvData::FieldBase* QvExtension::addOutput(Qv::QvID const& id, QvData::Types::DataTypeEnum type, unsigned long position)
{
    return addField(m_fields->getOutputs(), id, type, position);
}

QvData::FieldBase* QvExtension::addOutput(Qv::QvID const& id, std::type_info const& type, unsigned long position)
{
    return addField(m_fields->getOutputs(), id, type, position);
}

QvData::FieldBase* QvExtension::addOutput(Qv::QvID const& id, Qv::QvID const& interfaceID, unsigned long position)
{
    return addField(m_fields->getOutputs(), id, interfaceID, position);
}

QvData::FieldBase* QvExtension::addParameter(
    Qv::QvID const& id, QvData::Types::DataTypeEnum type, unsigned long position)
{
    return addField(m_fields->getParameters(), id, type, position);
}

QvData::FieldBase* QvExtension::addParameter(Qv::QvID const& id, std::type_info const& type, unsigned long position)
{
    return addField(m_fields->getParameters(), id, type, position);
}

QvData::FieldBase* QvExtension::addParameter(Qv::QvID const& id, Qv::QvID const& interfaceID, unsigned long position)
{
    return addField(m_fields->getParameters(), id, interfaceID, position);
}

// Returns the former position, with which addInput() can put a field back in the same place. Test
// for kLastIndex first: here it means that nothing was removed, but addInput() does not reject it
// as a position.
unsigned long QvExtension::removeInput(Qv::QvID const& id)
{
    return removeField(m_fields->getInputs(), id);
}

unsigned long QvExtension::removeOutput(Qv::QvID const& id)
{
    return removeField(m_fields->getOutputs(), id);
}

unsigned long QvExtension::removeParameter(Qv::QvID const& id)
{
    return removeField(m_fields->getParameters(), id);
}

QvData::DelegateConnection QvExtension::addObserver(std::function<void(QvData::FieldBase const&)> observer)
{
    return m_fields->addObserver(std::move(observer));
}

QvData::DelegateConnection QvExtension::addPropertyObserver(std::function<void(QvData::FieldBase const&)> observer)
{
    return m_fields->addPropertyObserver(std::move(observer));
}

// Errors and information texts

void QvExtension::addError(std::string const& text, bool log)
{
    // False for an empty text or one already listed, so an error that is reported repeatedly is
    // logged and shown just once until it is removed.
    if (m_fields->_getErrorTexts().add(text)) {
        if (log) {
            Qv::LogWarn("%s: %s\n", m_fields->_getNameOnAnyThread().c_str(), text.c_str());
        }
        m_fields->_showTexts();
    }
}

void QvExtension::removeError(unsigned long index)
{
    // An index past the end changes nothing. Later errors move down by one, so remove several from
    // the back: for 1 and 2, first 2, then 1.
    m_fields->_getErrorTexts().remove(index);
    m_fields->_showTexts();
}

void QvExtension::removeError(std::string const& text, bool exact)
{
    removeTexts(m_fields->_getErrorTexts(), text, exact);
    m_fields->_showTexts();
}

void QvExtension::_removeErrorsEndingWith(std::string const& ending)
{
    m_fields->_getErrorTexts().removeIf([&](std::string const& text) { return text.ends_with(ending); });
    m_fields->_showTexts();
}

void QvExtension::_replaceError(std::string const& former, std::string const& error)
{
    // The new error takes the place of the former one: in a, b, c, replacing b by d gives a, d, c.
    // If the former one is not listed, d is appended. An empty error only removes, and one that is
    // already listed is not entered twice.
    m_fields->_getErrorTexts().replace(former, error);
    m_fields->_showTexts();
}

void QvExtension::clearErrors()
{
    m_fields->_getErrorTexts().clear();
    m_fields->_showTexts();
}

unsigned long QvExtension::getErrorCount() const
{
    return m_fields->_getErrorTexts().size();
}

std::string const& QvExtension::getError(unsigned long index) const
{
    // An index past the end gives an empty text. The reference points into the list, so copy the
    // text if it has to outlast its removal.
    return m_fields->_getErrorTexts().at(index);
}

std::string QvExtension::getError() const
{
    // Each error becomes a line of its own with the name in front: for "Crane" with two errors,
    // both lines begin with "Crane: ".
    return m_fields->_getErrorTexts().toLines(m_fields->_getNameOnAnyThread() + ": ");
}

std::string QvExtension::getAllErrors(bool) const
{
    // The argument has no effect here, nor in hasError(), getAllInfos() and hasInfo().
    return getError();
}

bool QvExtension::hasError(bool) const
{
    // Errors of an inactive extension do not count once it has an implementation: getErrorCount()
    // may return 2 while this returns false. Without an implementation they count in any case.
    return getErrorCount() > 0 && (!hasImplementation() || m_fields->_isActiveOnAnyThread());
}

void QvExtension::addInfo(std::string const& text, bool log)
{
    // Follows the same path as addError(), but with the list of information texts and a lower log
    // level.
    if (m_fields->_getInformationTexts().add(text)) {
        if (log) {
            Qv::LogInfo("%s: %s\n", m_fields->_getNameOnAnyThread().c_str(), text.c_str());
        }
        m_fields->_showTexts();
    }
}

void QvExtension::removeInfo(unsigned long index)
{
    m_fields->_getInformationTexts().remove(index);
    m_fields->_showTexts();
}

void QvExtension::removeInfo(std::string const& text, bool exact)
{
    removeTexts(m_fields->_getInformationTexts(), text, exact);
    m_fields->_showTexts();
}

void QvExtension::clearInfos()
{
    m_fields->_getInformationTexts().clear();
    m_fields->_showTexts();
}

unsigned long QvExtension::getInfoCount() const
{
    return m_fields->_getInformationTexts().size();
}

std::string const& QvExtension::getInfo(unsigned long index) const
{
    return m_fields->_getInformationTexts().at(index);
}

std::string QvExtension::getAllInfos(bool) const
{
    // Unlike getError(), this puts no name before the lines.
    return m_fields->_getInformationTexts().toLines({});
}

bool QvExtension::hasInfo(bool) const
{
    return getInfoCount() > 0 && (!hasImplementation() || m_fields->_isActiveOnAnyThread());
}

// Application

ApplicationContext QvExtension::getApplicationContext() const
{
    return m_fields->getApplicationContext();
}

eApplicationMode QvExtension::getApplicationMode() const
{
    return m_fields->getApplicationContext().getApplicationMode();
}

bool QvExtension::isActive() const
{
    // Outside an application an extension counts as active even with a manage count of 0; inside
    // one it needs at least 1.
    return !m_fields->getApplicationContext().isInApplication() || m_fields->getManageCount() > 0;
}

} // namespace QvSim

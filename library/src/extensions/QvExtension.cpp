#include "extensions/QvExtension.h"

#include "Qv/AllSteps.h"
#include "QvData/FieldProducers.h"
#include "QvData/Reference.h"
#include "QvPlatform/Log.h"
#include "extensions/CallPlugin.h"
#include "extensions/IExtension.h"
#include "extensions/QvInputOutputContainer.h"
#include "objects/QvContentRegistry.h"

#include <mutex>

namespace QvSim {
namespace {

using Texts = QvData::FieldArray<QvData::Field<std::string>>;

// The field that each of these makes is the last one of the container.
QvData::FieldBase* appendField(QvData::Container& container, Qv::QvID const& id, QvData::Types::DataTypeEnum type)
{
    return QvData::Types::produce(type, id, &container);
}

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

QvData::Container::iterator insertField(
    QvData::Container& container, QvData::Container::iterator position, Qv::QvID const& id, Qv::QvID const& interfaceID)
{
    return container.insertExtensionField(position, id, interfaceID);
}

template <class Kind>
QvData::FieldBase* addField(
    QvData::Container& container, Qv::QvID const& wantedID, Kind const& kind, unsigned long position)
{
    std::size_t const count = container.size();
    if (position != QvExtension::kLastIndex && position > count) {
        return nullptr;
    }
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
        return QvExtension::kLastIndex;
    }
    auto const position = static_cast<unsigned long>(field - container.begin());
    delete *field;
    return position;
}

/// Answers the field of the text; null when an observer has taken that away at once.
QvData::FieldBase* setText(Texts& texts, std::size_t index, std::string const& text)
{
    if (index >= texts.size()) {
        return nullptr;
    }
    QvData::Reference<QvData::FieldBase> const item(&texts[index]);
    texts[index] = text;
    return item.get();
}

QvData::FieldBase* appendText(Texts& texts, std::string const& text)
{
    // Whoever hears of the new item may fail, which leaves no empty one behind.
    Qv::AllSteps steps;
    steps.run([&] { texts.resize(texts.size() + 1); });
    // He may also have removed others before it. No other one is empty.
    std::size_t index = texts.size();
    while (index > 0 && !texts[index - 1].getValue().empty()) {
        --index;
    }
    QvData::FieldBase* const item = index > 0 ? setText(texts, index - 1, text) : nullptr;
    steps.finish();
    return item;
}

template <class Matches>
void removeTextsIf(Texts& texts, Matches const& matches)
{
    Qv::AllSteps steps;
    for (std::size_t i = texts.size(); i-- > 0;) {
        // Who hears of a removal may remove others.
        if (i < texts.size() && matches(texts[i].getValue())) {
            steps.run([&] { texts.remove(i); });
        }
    }
    steps.finish();
}

void removeTexts(Texts& texts, std::string const& text, bool exact)
{
    removeTextsIf(
        texts, [&](std::string const& item) { return exact ? item == text : item.find(text) != std::string::npos; });
}

std::string const& textAt(Texts const& texts, unsigned long index)
{
    static std::string const& noText = *new std::string;
    return index < texts.size() ? texts[index].getValue() : noText;
}

} // namespace

QvExtension::QvExtension()
    : m_contentID(QvContentID::createUnique())
{
    m_fields = new Qv::QvInputOutputContainer(this);
    QvContentRegistry::registerExtension(this);
}

QvExtension::~QvExtension()
{
    _unregisterForDestruction();
    m_fields->_clearObservers();
    // The fields that are members of the implementation leave the tree while that is whole.
    _setIExtension(nullptr);
    delete m_fields;
    m_fields = nullptr;
}

void QvExtension::_unregisterForDestruction() noexcept
{
    // Only somebody who deletes an extension by hand leaves it with an owner. The registry calls that an error, which
    // throws while an application exists, but the extension has to leave the registry all the same.
    try {
        QvContentRegistry::unregisterExtension(this);
    } catch (...) {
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
        name = m_creationKey.type.c_str();
    }
    if (*name) {
        m_fields->getNameField().setValue(name);
    } else {
        setCombinedName((m_creationKey.category + "default").c_str(), getClassName(), kInstanceNumber);
    }
}

void QvExtension::_setCreationKey(QvFactoryKey const& key)
{
    m_creationKey = key;
    if (!hasName()) {
        setName(nullptr);
    }
}

void QvExtension::_setContentID(QvContentID const& id)
{
    QvContentID const previous = m_contentID;
    m_contentID = id;
    // Another extension may hold the previous id: this one was refused it then. It must not lose its place.
    QvExtension const* const holder = QvContentRegistry::getExtension(previous);
    if (holder && holder != this) {
        QvContentRegistry::registerExtension(this);
    } else {
        QvContentRegistry::updateExtensionId(this, previous);
    }
}

void QvExtension::_setOwner(QvObject* owner)
{
    if (owner == m_owner) {
        return;
    }
    if (m_owner && hasImplementation()) {
        static constexpr PluginFault kFault{Qv::LogWarn, "QvExtension: fatal error in '%s' onRemoveFromOwner [%s]\n",
            "QvExtension: unhandled exception in '%s' onRemoveFromOwner\n"};
        callPlugin(
            kFault, [&] { m_implementation->onRemoveFromOwner(m_owner); }, *this);
    }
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
    return m_fields->findFieldFromPath(path);
}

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
    if (text.empty()) {
        return;
    }
    {
        std::lock_guard const lock(m_errorLock);
        if (m_fields->_hasText(m_fields->getErrors(), text)) {
            return;
        }
        appendText(m_fields->getErrors(), text);
    }
    if (log) {
        Qv::LogWarn("%s: %s\n", getName().c_str(), text.c_str());
    }
}

void QvExtension::removeError(unsigned long index)
{
    std::lock_guard const lock(m_errorLock);
    if (index < m_fields->getErrors().size()) {
        m_fields->getErrors().remove(index);
    }
}

void QvExtension::removeError(std::string const& text, bool exact)
{
    std::lock_guard const lock(m_errorLock);
    removeTexts(m_fields->getErrors(), text, exact);
}

void QvExtension::_removeErrorsEndingWith(std::string const& ending)
{
    std::lock_guard const lock(m_errorLock);
    removeTextsIf(m_fields->getErrors(), [&](std::string const& item) { return item.ends_with(ending); });
}

QvData::FieldBase* QvExtension::_replaceError(
    QvData::Reference<QvData::FieldBase> const& error, std::string const& successor)
{
    std::lock_guard const lock(m_errorLock);
    Texts& errors = m_fields->getErrors();
    if (!error) {
        return successor.empty() ? nullptr : appendText(errors, successor);
    }
    std::size_t const index = errors.indexOf(*error);
    if (successor.empty()) {
        errors.remove(index);
        return nullptr;
    }
    return setText(errors, index, successor);
}

void QvExtension::clearErrors()
{
    std::lock_guard const lock(m_errorLock);
    m_fields->getErrors().clear();
}

unsigned long QvExtension::getErrorCount() const
{
    std::lock_guard const lock(m_errorLock);
    return m_fields->getErrors().size();
}

std::string const& QvExtension::getError(unsigned long index) const
{
    std::lock_guard const lock(m_errorLock);
    return textAt(m_fields->getErrors(), index);
}

std::string QvExtension::getError() const
{
    std::lock_guard const lock(m_errorLock);
    std::string report;
    for (auto const* const item : m_fields->getErrors().items()) {
        report += m_fields->getNameField().getValue() + ": " + item->getValue() + "\n";
    }
    return report;
}

std::string QvExtension::getAllErrors(bool) const
{
    return getError();
}

bool QvExtension::hasError(bool) const
{
    return (!hasImplementation() || isActive()) && getErrorCount() > 0;
}

void QvExtension::addInfo(std::string const& text, bool log)
{
    if (text.empty()) {
        return;
    }
    {
        std::lock_guard const lock(m_infoLock);
        if (m_fields->_hasText(m_fields->getInformations(), text)) {
            return;
        }
        appendText(m_fields->getInformations(), text);
    }
    if (log) {
        Qv::LogInfo("%s: %s\n", getName().c_str(), text.c_str());
    }
}

void QvExtension::removeInfo(unsigned long index)
{
    std::lock_guard const lock(m_infoLock);
    if (index < m_fields->getInformations().size()) {
        m_fields->getInformations().remove(index);
    }
}

void QvExtension::removeInfo(std::string const& text, bool exact)
{
    std::lock_guard const lock(m_infoLock);
    removeTexts(m_fields->getInformations(), text, exact);
}

void QvExtension::clearInfos()
{
    std::lock_guard const lock(m_infoLock);
    m_fields->getInformations().clear();
}

unsigned long QvExtension::getInfoCount() const
{
    std::lock_guard const lock(m_infoLock);
    return m_fields->getInformations().size();
}

std::string const& QvExtension::getInfo(unsigned long index) const
{
    std::lock_guard const lock(m_infoLock);
    return textAt(m_fields->getInformations(), index);
}

std::string QvExtension::getAllInfos(bool) const
{
    std::lock_guard const lock(m_infoLock);
    std::string report;
    for (auto const* const item : m_fields->getInformations().items()) {
        report += item->getValue() + "\n";
    }
    return report;
}

bool QvExtension::hasInfo(bool) const
{
    return (!hasImplementation() || isActive()) && getInfoCount() > 0;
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
    return !m_fields->getApplicationContext().isInApplication() || m_fields->getManageCount() > 0;
}

} // namespace QvSim

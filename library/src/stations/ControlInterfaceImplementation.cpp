/*
 * Manages the inputs and outputs of a control interface, their links to other fields, its default
 * preset and its control id. Fields live in the containers of the object, so adding, finding and
 * removing them goes through the proxy. Links exist on instances only, while a default preset can
 * be created or destroyed only on an object that is not an instance. The preset pointer follows
 * the callbacks for added and removed extensions, and the create and destroy methods read it
 * afterwards to learn whether they succeeded.
 */
#include "stations/ControlInterfaceImplementation.h"

#include "QvData/Container.h"
#include "QvData/Proxy.h"
#include "extensions/QvExtensionFactory.h"
#include "objects/QvObject.h"
#include "stations/ControlPreset.h"

#include <memory>

namespace QvContent {

using QvData::FieldBase;
using QvSim::ControlPreset;
using QvSim::QvExtension;

namespace {

/// False when the index lies beyond the end or there are no inputs and outputs of the type.
bool addProxy(QvData::Container& fields, std::string const& name, QvData::Types::DataTypeEnum type, std::size_t index)
{
    // Resolved before the range check, which would otherwise have to let the special value pass.
    if (index == QvExtension::kLastIndex) {
        index = fields.size();
    }
    // An index equal to the size is valid and appends: with three fields, 0 to 3 are accepted and
    // 4 is refused.
    if (index > fields.size() || !ControlInterface::typeSupported(type)) {
        return false;
    }
    auto proxy = std::make_unique<QvData::Proxy>(name, type, nullptr);
    proxy->_setDeletable(true);
    // After release the smart pointer no longer deletes the proxy, which now belongs with the
    // container.
    fields._addField(proxy.release(), fields.begin() + static_cast<std::ptrdiff_t>(index));
    return true;
}

// The object's lookups return a reference even for an unknown name, so validity is what tells
// callers of getInput and getOutput that nothing was found.
FieldBase* nullIfInvalid(FieldBase& field)
{
    return field.isValid() ? &field : nullptr;
}

} // namespace

ControlInterfaceImplementation::ControlInterfaceImplementation(QvSim::QvObject* proxy)
    : ControlInterface(proxy)
{
}

ControlInterfaceImplementation::~ControlInterfaceImplementation() = default;

// Inputs and outputs

bool ControlInterfaceImplementation::addInput(
    std::string const& name, QvData::Types::DataTypeEnum type, std::size_t index)
{
    return addProxy(*getProxy()->getInputContainer(), name, type, index);
}

std::size_t ControlInterfaceImplementation::removeInput(std::string const& name)
{
    return getProxy()->removeInput(name);
}

FieldBase* ControlInterfaceImplementation::getInput(std::string const& name)
{
    return nullIfInvalid(getProxy()->getInput(name));
}

bool ControlInterfaceImplementation::addOutput(
    std::string const& name, QvData::Types::DataTypeEnum type, std::size_t index)
{
    return addProxy(*getProxy()->getOutputContainer(), name, type, index);
}

std::size_t ControlInterfaceImplementation::removeOutput(std::string const& name)
{
    return getProxy()->removeOutput(name);
}

FieldBase* ControlInterfaceImplementation::getOutput(std::string const& name)
{
    return nullIfInvalid(getProxy()->getOutput(name));
}

// Links

bool ControlInterfaceImplementation::isInstance() const
{
    return getObjectProxy()->getDefinition().isSet();
}

// Null for an object that is not an instance, for a role other than input or output, and for an
// unknown name. The type check also makes the static cast valid, as the containers may hold fields
// that are not proxies.
QvData::Proxy* ControlInterfaceImplementation::findLinkable(std::string const& name, QvData::Types::FieldTypeEnum role)
{
    FieldBase* field = nullptr;
    if (isInstance() && role == QvData::Types::kInput) {
        field = getInput(name);
    } else if (isInstance() && role == QvData::Types::kOutput) {
        field = getOutput(name);
    }
    return field && field->getType() == QvData::Types::kProxyType ? static_cast<QvData::Proxy*>(field) : nullptr;
}

QvData::Proxy* ControlInterfaceImplementation::findLinkable(std::string const& name, std::string const& fieldPath)
{
    // "Inputs.Speed" yields "Inputs", which selects an input of this interface. Without a dot,
    // find returns npos and the whole path is taken. Any other first part ends in kUndefined and
    // so in null.
    std::string const container = fieldPath.substr(0, fieldPath.find('.'));
    return findLinkable(name, container == "Inputs"    ? QvData::Types::kInput
                              : container == "Outputs" ? QvData::Types::kOutput
                                                       : QvData::Types::kUndefined);
}

bool ControlInterfaceImplementation::link(std::string const& name, FieldBase* field)
{
    // The role of the other field picks the side here: an input is linked to an input, an output
    // to an output.
    QvData::Proxy* const proxy = field ? findLinkable(name, field->getFieldType()) : nullptr;
    return proxy && proxy->addLink(field);
}

bool ControlInterfaceImplementation::link(
    std::string const& name, QvSim::QvContentReference const& extension, std::string const& fieldPath)
{
    QvData::Proxy* const proxy = findLinkable(name, fieldPath);
    return proxy && proxy->addLink(extension, fieldPath);
}

bool ControlInterfaceImplementation::unlink(std::string const& name, FieldBase* field)
{
    QvData::Proxy* const proxy = field ? findLinkable(name, field->getFieldType()) : nullptr;
    return proxy && proxy->removeLink(field);
}

bool ControlInterfaceImplementation::unlink(
    std::string const& name, QvSim::QvContentReference const& extension, std::string const& fieldPath)
{
    // Uses the same lookup as link, so the path must begin with the container that was named when
    // linking.
    QvData::Proxy* const proxy = findLinkable(name, fieldPath);
    return proxy && proxy->removeLink(extension, fieldPath);
}

// Default control preset

bool ControlInterfaceImplementation::createDefaultControlPreset()
{
    if (m_defaultControlPreset || isInstance()) {
        return false;
    }
    QvSim::QvSmartInterface<ControlPreset> const preset(QvSim::QvExtensionFactory::create(ControlPreset::kFactoryKey));
    // The member is not assigned here but in onExtensionAdded, so the last operand confirms that
    // the preset has arrived.
    return preset && add(preset) && m_defaultControlPreset;
}

bool ControlInterfaceImplementation::destroyDefaultControlPreset()
{
    if (!m_defaultControlPreset || isInstance()) {
        return false;
    }
    remove(m_defaultControlPreset);
    // onExtensionRemoved clears the member. If it is still set, the preset was not removed.
    return !m_defaultControlPreset;
}

QvSim::QvSmartInterface<ControlPreset> const& ControlInterfaceImplementation::getDefaultControlPreset() const
{
    return m_defaultControlPreset;
}

bool ControlInterfaceImplementation::isCompatible(QvExtension* extension) const
{
    // One preset at most: while one is held, even another ControlPreset is refused.
    return !m_defaultControlPreset && QvSim::implementationAs<ControlPreset>(extension);
}

bool ControlInterfaceImplementation::onExtensionAdded(QvExtension* extension)
{
    m_defaultControlPreset = extension;
    return true;
}

void ControlInterfaceImplementation::onExtensionRemoved(QvExtension* extension)
{
    // Other extensions may be removed without the default preset being forgotten.
    if (extension == m_defaultControlPreset.getExtension()) {
        m_defaultControlPreset = {};
    }
}

// Control id

std::string ControlInterfaceImplementation::getControlID() const
{
    auto const parent = getParent();
    // With a parent named "Cell" and the id "abc" the result is "Cell.abc", without a parent just
    // "abc". Renaming the parent therefore changes the result, though not the field.
    return (parent ? parent->getName() + "." : "") + m_controlID.getValue();
}

void ControlInterfaceImplementation::onSynchronized(QvSim::IExtension const& definition)
{
    auto const* const other = dynamic_cast<ControlInterfaceImplementation const*>(&definition);
    // Only two objects that are both no instances can clash. The full ids are compared, so a copy
    // under a parent of another name keeps its field.
    if (!other || other->isInstance() || isInstance() || other->getControlID() != getControlID()) {
        return;
    }
    // This copy has taken over the id of the original. With one id for both, a mapping could not tell them apart.
    m_controlID = getProxy()->getContentID().toString();
}

} // namespace QvContent

/*
 * Translates between type codes, C++ types and new field objects, and keeps the registry of
 * extension interfaces. produce() handles containers and proxies itself, sends interface types to
 * produceExtensionField() and leaves the rest to the FieldValueTypes list, which both mapType()
 * functions search as well. The registry consists of two maps keyed by the integer value of the
 * interface ID: one gives nameFor() its display names, the other gives
 * extensionIsInterfaceFieldType() its validators. Registering and unregistering change both maps
 * together.
 */
#include "QvData/FieldProducers.h"

#include "QvData/Container.h"
#include "QvData/Proxy.h"
#include "QvData/ValueTypeList.h"
#include "extensions/ImplementationAs.h"

namespace QvData::Types {

namespace {

FieldBase* deletable(FieldBase* field)
{
    // FieldUtilities replaces and deletes only arrays that carry this mark, so it belongs on heap
    // objects alone.
    field->_setDeletable(true);
    return field;
}

/// The value type of codes that no field holds.
struct invalidTypeObject
{
};

} // namespace

// The strings become interface IDs in produce(), so they have to match the registered names
// exactly. Null means that the type has no interface, and produce() then goes on to the value
// types.
char const* interfaceOf(DataTypeEnum type)
{
    switch (type) {
    case kPartType:
        return "QvDynamics::Part";
    case kAssemblyType:
        return "QvDynamics::Assembly";
    case kAttachmentType:
        return "QvDynamics::Attachment";
    case kAttachmentPointType:
        return "QvDynamics::AttachmentPoint";
    case kConstraintType:
        return "QvDynamics::Constraint";
    case kCollisionGeometryType:
        return "QvDynamics::CollisionGeometry";
    case kMechanismType:
        return "QvDynamics::Mechanism";
    case kGraphicsNodeType:
        return "QvGraphics::Node";
    case kGraphicsGeometryType:
        return "QvGraphics::Geometry";
    case kGraphicsMaterialType:
        return "QvGraphics::Material";
    case kTextureType:
        return "QvGraphics::Texture";
    case kSimulatorModuleType:
        return "QvSim::ISimulatorModule";
    case kSkeletonType:
        return "QvGraphics::Skeleton";
    default:
        return nullptr;
    }
}

// An invalid ID and an unregistered one both give the general name. The reference to a registered
// name holds until that interface is unregistered.
std::string const& nameFor(Qv::QvID const& interfaceId)
{
    static auto& unlimited = *new std::string("Extension Pointer");
    if (interfaceId == Qv::QvID::INVALID)
        return unlimited;
    auto const& names = getInterfaceTypeDisplayNames();
    const auto name = names.find(interfaceId.getValue());
    return name == names.end() ? unlimited : name->second;
}

FieldBase* produce(DataTypeEnum const& type, Qv::QvID const& name, Container* parent)
{
    if (type == kContainerType)
        return deletable(new Container(name, parent));
    if (type == kProxyType)
        return deletable(new Proxy(name, kUnknownType, parent));
    // This comes before the value types because such a field also needs its interface ID, which
    // the generic construction below would not set.
    if (char const* const interface = interfaceOf(type))
        return produceExtensionField(name, Qv::QvID(interface), parent);
    FieldBase* field = nullptr;
    // The list calls the lambda with the C++ type that belongs to the code. If there is none,
    // field stays null, so callers have to expect a null result.
    FieldValueTypes::find(type, [&]<class T>(std::type_identity<T>) { field = deletable(new Field<T>(name, parent)); });
    return field;
}

FieldBase* produce(std::type_info const& type, Qv::QvID const& name, Container* parent)
{
    // Goes by way of the code: typeid(int) becomes kIntegerType, which produces a Field<int>.
    return produce(mapType(type), name, parent);
}

FieldBase* produceExtensionField(Qv::QvID const& name, Qv::QvID const& interfaceId, Container* parent)
{
    // The interface types share this one C++ class. Just the ID tells a part field from a texture
    // field, so it is set before the field is handed out.
    auto* const field = new Field<QvSim::QvExtension*>(name, parent);
    field->setInterfaceId(interfaceId);
    return deletable(field);
}

std::type_info const& mapType(DataTypeEnum const& type)
{
    if (type == kContainerType)
        return typeid(Container);
    if (type == kProxyType)
        return typeid(Proxy);
    // A code without a value type yields this private type, which the opposite mapType() turns
    // into kUnknownType.
    std::type_info const* valueType = &typeid(invalidTypeObject);
    FieldValueTypes::find(type, [&]<class T>(std::type_identity<T>) { valueType = &typeid(T); });
    return *valueType;
}

DataTypeEnum mapType(std::type_info const& type)
{
    if (type == typeid(Container))
        return kContainerType;
    if (type == typeid(Proxy))
        return kProxyType;
    DataTypeEnum code = kUnknownType;
    FieldValueTypes::find(type, [&]<class T>(std::type_identity<T>) { code = ValueTraits<T>::kDataType; });
    return code;
}

// Answers false for a null extension, for one without an implementation and for an interface that
// nobody registered.
bool extensionIsInterfaceFieldType(QvSim::QvExtension* extension, Qv::QvID const& interfaceId)
{
    if (!extension)
        return false;
    QvSim::IExtension* const implementation = QvSim::implementationOf(extension);
    if (!implementation)
        return false;
    auto const& validators = getInterfaceTypeValidator();
    const auto validator = validators.find(interfaceId.getValue());
    return validator != validators.end() && validator->second(implementation);
}

Qv::QvID _registerInterfaceFieldType(
    std::string const& name, std::string const& displayName, std::function<bool(QvSim::IExtension*)> const& validator)
{
    const Qv::QvID id(name);
    // emplace() keeps an existing entry, so registering a name again changes nothing until it has
    // been unregistered.
    getInterfaceTypeDisplayNames().emplace(id.getValue(), displayName);
    getInterfaceTypeValidator().emplace(id.getValue(), validator);
    return id;
}

void _unregisterInterfaceFieldType(std::string const& name)
{
    // The ID is made from the name again, so unregistering needs the same spelling as registering.
    const Qv::QvID id(name);
    getInterfaceTypeDisplayNames().erase(id.getValue());
    getInterfaceTypeValidator().erase(id.getValue());
}

} // namespace QvData::Types

std::map<int, std::function<bool(QvSim::IExtension*)>>& getInterfaceTypeValidator()
{
    // Created at the first call, so static initialisers in other sources can register early, and
    // not destroyed, so unregistering at shutdown still works.
    static auto& validators = *new std::map<int, std::function<bool(QvSim::IExtension*)>>;
    return validators;
}

std::map<int, std::string>& getInterfaceTypeDisplayNames()
{
    static auto& names = *new std::map<int, std::string>;
    return names;
}

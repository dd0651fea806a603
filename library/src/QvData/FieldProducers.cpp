#include "QvData/FieldProducers.h"

#include "QvData/Container.h"
#include "QvData/ExtensionField.h"
#include "QvData/Field.h"
#include "QvData/FilenameField.h"
#include "QvData/MaterialField.h"
#include "QvData/Proxy.h"
#include "extensions/ImplementationAs.h"

namespace QvData::Types {

namespace {

struct Producer
{
    DataTypeEnum type;
    std::type_info const* valueType;
    FieldBase* (*produce)(Qv::QvID const& name, Container* parent);
};

FieldBase* deletable(FieldBase* field)
{
    field->_setDeletable(true);
    return field;
}

template <class T>
constexpr Producer producerOf()
{
    return {ValueTraits<T>::kDataType, &typeid(T),
        [](Qv::QvID const& name, Container* parent) { return deletable(new Field<T>(name, parent)); }};
}

// Built by the compiler: fields are made while other libraries are still being loaded.
constexpr Producer producers[] = {
    producerOf<int>(),
    producerOf<unsigned int>(),
    producerOf<short>(),
    producerOf<unsigned short>(),
    producerOf<bool>(),
    producerOf<QvMath::QuaternionT<double>>(),
    producerOf<double>(),
    producerOf<QvMath::Vector2T<double>>(),
    producerOf<QvMath::Vector3T<double>>(),
    producerOf<Qv::QvColor>(),
    producerOf<Qv::QvTransform>(),
    producerOf<std::string>(),
    producerOf<Qv::QvMaterial*>(),
    producerOf<Qv::QvEnum>(),
    producerOf<Qv::QvString<512>>(),
    producerOf<QvSim::QvExtension*>(),
    producerOf<QvMath::Matrix44T<double>>(),
    producerOf<QvMath::Vector4T<double>>(),
    {kContainerType, &typeid(Container),
        [](Qv::QvID const& name, Container* parent) { return deletable(new Container(name, parent)); }},
    {kProxyType, &typeid(Proxy),
        [](Qv::QvID const& name, Container* parent) { return deletable(new Proxy(name, kUnknownType, parent)); }},
};

/// The interfaces behind the codes of limited extension pointers. Plug-ins define most of them.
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

/// The value type of codes that no field holds.
struct invalidTypeObject
{
};

} // namespace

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
    for (Producer const& producer : producers)
        if (producer.type == type)
            return producer.produce(name, parent);
    char const* const interface = interfaceOf(type);
    return interface ? produceExtensionField(name, Qv::QvID(interface), parent) : nullptr;
}

FieldBase* produce(std::type_info const& type, Qv::QvID const& name, Container* parent)
{
    for (Producer const& producer : producers)
        if (*producer.valueType == type)
            return producer.produce(name, parent);
    return nullptr;
}

FieldBase* produceExtensionField(Qv::QvID const& name, Qv::QvID const& interfaceId, Container* parent)
{
    auto* const field = new Field<QvSim::QvExtension*>(name, parent);
    field->setInterfaceId(interfaceId);
    return deletable(field);
}

std::type_info const& mapType(DataTypeEnum const& type)
{
    for (Producer const& producer : producers)
        if (producer.type == type)
            return *producer.valueType;
    return typeid(invalidTypeObject);
}

DataTypeEnum mapType(std::type_info const& type)
{
    for (Producer const& producer : producers)
        if (*producer.valueType == type)
            return producer.type;
    return kUnknownType;
}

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
    getInterfaceTypeDisplayNames().emplace(id.getValue(), displayName);
    getInterfaceTypeValidator().emplace(id.getValue(), validator);
    return id;
}

void _unregisterInterfaceFieldType(std::string const& name)
{
    const Qv::QvID id(name);
    getInterfaceTypeDisplayNames().erase(id.getValue());
    getInterfaceTypeValidator().erase(id.getValue());
}

} // namespace QvData::Types

std::map<int, std::function<bool(QvSim::IExtension*)>>& getInterfaceTypeValidator()
{
    static auto& validators = *new std::map<int, std::function<bool(QvSim::IExtension*)>>;
    return validators;
}

std::map<int, std::string>& getInterfaceTypeDisplayNames()
{
    static auto& names = *new std::map<int, std::string>;
    return names;
}

#include "QvData/DataTypes.h"

#include "Qv/QvEnum.h"

namespace QvData::Types {

char const* nameFor(DataTypeEnum type)
{
    switch (type) {
    case kUnknownType:
        return "Unknown data type";
    case kIntegerType:
        return "Integer";
    case kBooleanType:
        return "Boolean";
    case kDoubleType:
        return "Double";
    case kVector3Type:
        return "Vector 3";
    case kColorType:
        return "Color";
    case kStringType:
        return "String";
    case kTransformType:
        return "Transform";
    case kUnsignedIntegerType:
        return "Unsigned Integer";
    case kShortType:
        return "Short Integer";
    case kUnsignedShortType:
        return "Unsigned Short Integer";
    case kEnumerationType:
        return "Enumeration";
    case kFilenameType:
        return "Filename";
    case kContainerType:
        return "Data Container";
    case kExtensionType:
        return "Extension Pointer";
    case kQuaternionType:
        return "Quaternion";
    case kMaterialType:
        return "Material Pointer";
    case kVectorType:
        return "Vector";
    case kVectorItemType:
        return "Vector Item";
    case kVector2Type:
        return "Vector 2";
    case kMatrix44Type:
        return "Matrix 4x4";
    case kVector4Type:
        return "Vector 4";
    case kPartType:
        return "Part";
    case kAssemblyType:
        return "Assembly";
    case kAttachmentType:
        return "Attachment";
    case kAttachmentPointType:
        return "Attachment Point";
    case kConstraintType:
        return "Constraint";
    case kCollisionGeometryType:
        return "Collision Geometry";
    case kMechanismType:
        return "Mechanism";
    case kGraphicsNodeType:
        return "Graphics Node";
    case kGraphicsGeometryType:
        return "Graphics Geometry";
    case kGraphicsMaterialType:
        return "Graphics Material";
    case kTextureType:
        return "Texture";
    case kProxyType:
        return "Proxy";
    case kSimulatorModuleType:
        return "Simulator Module";
    case kSkeletonType:
        return "Skeleton";
    case kFloatType:
        return "Float";
    case kVector3FloatType:
        return "Vector 3 float";
    case kQuaternionFloatType:
        return "Quaternion float";
    case kMatrix44FloatType:
        return "Matrix44 float";
    case kDeprecatedLongType:
    case kDeprecatedUnsignedLongType:
    case kInvalidType:
        break;
    }
    return "Invalid data type";
}

char const* nameFor(FieldTypeEnum type)
{
    switch (type) {
    case kField:
        return "Field";
    case kInput:
        return "Input";
    case kOutput:
        return "Output";
    case kParameter:
        return "Parameter";
    case kUndefined:
        return "Undefined";
    }
    return "Invalid field type";
}

namespace {

QvSim::QvEnumTable::EnumType describeDataTypes()
{
    QvSim::QvEnumTable::EnumType description(&typeid(DataTypeEnum), "QvData::Types::DataTypeEnum");
    for (DataTypeEnum const type : {kIntegerType, kBooleanType, kDoubleType, kVector2Type, kVector3Type, kColorType,
             kStringType, kTransformType, kUnsignedIntegerType, kShortType, kUnsignedShortType, kEnumerationType,
             kFilenameType, kContainerType, kExtensionType, kPartType, kAssemblyType, kConstraintType,
             kCollisionGeometryType, kMechanismType, kAttachmentType, kAttachmentPointType, kQuaternionType,
             kVectorType, kVector4Type, kMatrix44Type, kSimulatorModuleType}) {
        description.addValue(type, nameFor(type));
    }
    return description;
}

Qv::QvEnum::Register const dataTypes(describeDataTypes());

} // namespace

} // namespace QvData::Types

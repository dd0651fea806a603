#pragma once

/// The one-byte code of the value that a field holds, and the role of a field within its extension. Files and peers
/// store both as numbers: a value never changes its meaning. Any thread may call the functions.
namespace QvData::Types {

enum DataTypeEnum : unsigned char
{
    kUnknownType = 0,
    kIntegerType = 1,
    kBooleanType = 2,
    kDoubleType = 3,
    kVector3Type = 4,
    kColorType = 5,
    kStringType = 6,
    kTransformType = 7,
    kUnsignedIntegerType = 8,
    kDeprecatedLongType = 9,
    kDeprecatedUnsignedLongType = 10,
    kShortType = 11,
    kUnsignedShortType = 12,
    kEnumerationType = 24,
    kFilenameType = 25,
    kContainerType = 26,
    kExtensionType = 27,
    kQuaternionType = 29,
    kMaterialType = 30,
    kVectorType = 31,
    kVectorItemType = 32,
    kVector2Type = 33,
    kMatrix44Type = 34,
    kVector4Type = 35,
    // Extension pointers limited to one interface. Fields made for these codes carry kExtensionType.
    kPartType = 36,
    kAssemblyType = 37,
    kAttachmentType = 38,
    kAttachmentPointType = 39,
    kConstraintType = 41,
    kCollisionGeometryType = 42,
    kMechanismType = 43,
    kGraphicsNodeType = 44,
    kGraphicsGeometryType = 45,
    kGraphicsMaterialType = 46,
    kTextureType = 47,
    kProxyType = 48,
    kSimulatorModuleType = 49,
    kSkeletonType = 50,
    // Items of value vectors only.
    kFloatType = 51,
    kVector3FloatType = 52,
    kQuaternionFloatType = 53,
    kMatrix44FloatType = 54,
    kInvalidType = 255
};

enum FieldTypeEnum : int
{
    kField = 0,
    kInput = 1,
    kOutput = 2,
    kParameter = 3,
    kUndefined = 4
};

/// Fields of these types are pointers to extensions.
constexpr bool isExtensionPointer(DataTypeEnum type)
{
    constexpr int kNoType = 40;
    return type == kExtensionType ||
           (type >= kPartType && type <= kSkeletonType && type != kNoType && type != kProxyType);
}

/// The name shown to users; "Invalid data type" for a code without one.
char const* nameFor(DataTypeEnum type);

/// The role's name; "Invalid field type" for any other value.
char const* nameFor(FieldTypeEnum type);

} // namespace QvData::Types

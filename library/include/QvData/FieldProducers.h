#pragma once

#include "Qv/QvID.h"
#include "QvData/DataTypes.h"

#include <functional>
#include <map>
#include <string>
#include <typeinfo>

namespace QvSim {
class IExtension;
class QvExtension;
} // namespace QvSim

namespace QvData {
class Container;
class FieldBase;
} // namespace QvData

/// Makes fields by data type or value type, and keeps the interfaces to which extension pointers can be limited. The
/// tables take no lock: interfaces are registered while libraries load and unload.
namespace QvData::Types {

/// The interface's name shown to users; "Extension Pointer" for an id that is not registered.
std::string const& nameFor(Qv::QvID const& interfaceId);

/// A new deletable field, owned by the parent or, without one, by the caller; null when the type has no producer.
FieldBase* produce(DataTypeEnum const& type, Qv::QvID const& name, Container* parent);
FieldBase* produce(std::type_info const& type, Qv::QvID const& name, Container* parent);
FieldBase* produceExtensionField(Qv::QvID const& name, Qv::QvID const& interfaceId, Container* parent);

/// The value type of a data type; the type of a marker that no field holds when there is none.
std::type_info const& mapType(DataTypeEnum const& type);
/// The data type of a value type, or 0.
DataTypeEnum mapType(std::type_info const& type);

/// The interface behind the code of a limited extension pointer, or null. Plug-ins define most of them.
char const* interfaceOf(DataTypeEnum type);

bool extensionIsInterfaceFieldType(QvSim::QvExtension* extension, Qv::QvID const& interfaceId);

/// The first registration of a name holds.
Qv::QvID _registerInterfaceFieldType(
    std::string const& name, std::string const& displayName, std::function<bool(QvSim::IExtension*)> const& validator);
void _unregisterInterfaceFieldType(std::string const& name);

} // namespace QvData::Types

std::map<int, std::function<bool(QvSim::IExtension*)>>& getInterfaceTypeValidator();
std::map<int, std::string>& getInterfaceTypeDisplayNames();

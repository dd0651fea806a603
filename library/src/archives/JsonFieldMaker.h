#pragma once

#include <json/value.h>

#include <string>

namespace QvData {
class Container;
class FieldBase;
} // namespace QvData

namespace QvPersistence {

/// Makes the child that a member of a JSON document stands for, when the container has none of that name. The kind of
/// field follows from the value alone: see JsonFieldForm.h. The caller then reads the value into the field. Throws for
/// a value that fits no field.
QvData::FieldBase& makeField(std::string const& name, Json::Value const& value, QvData::Container& container);

} // namespace QvPersistence

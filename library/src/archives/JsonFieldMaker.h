#pragma once

#include <json/value.h>

#include <string>

namespace QvData {
class Container;
class FieldBase;
} // namespace QvData

namespace QvPersistence {

/// Makes the child that a member of a JSON document stands for, when the container has none of that name. The kind of
/// field follows from the value alone: see JsonFieldForm.h. The value itself is yet to be read. A value that fits no
/// field gives an exception.
QvData::FieldBase& makeField(std::string const& name, Json::Value const& value, QvData::Container& container);

} // namespace QvPersistence

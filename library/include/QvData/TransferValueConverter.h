#pragma once

#include "QvData/DataTypes.h"

namespace QvData {

class FieldBase;

/// Whether a value of one field can be written into another, converted when their data types differ.
bool CanConvert(FieldBase const& from, FieldBase const& to);
bool CanConvert(FieldBase const& from, Types::DataTypeEnum type);

/// Writes the converted value through the setting of `to`; false, and nothing written, when there is no conversion.
bool TransferValueConverter(FieldBase const& from, FieldBase& to);

} // namespace QvData

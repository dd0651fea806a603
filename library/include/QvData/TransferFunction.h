#pragma once

#include <functional>

/// Functions that reshape a value on its way between two fields whose types are numbers or booleans: dead bands,
/// thresholds, mappings. Called on the thread that writes the sink.
namespace QvData {

class FieldBase;

/// Reads the source as a double (a boolean is 1 or 0) and sets the sink to what the function makes of it: true for a
/// magnitude above 1e-7, integers without the fraction. False for other types, proxies too: nothing is called or
/// changed. The function must not be empty.
bool ApplyTransferFunction(FieldBase const& source, FieldBase& sink, std::function<double(double)> const& function);

bool CanApplyTransferFunction(FieldBase const& source, FieldBase const& sink);

} // namespace QvData

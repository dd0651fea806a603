#pragma once

#include <memory>

namespace QvData {

class Container;
class FieldBase;

namespace FieldUtilities {

/// A copy that holds the same fields and values in plain containers only, whatever classes the elements of its field
/// arrays have: it can be kept, stored and sent without them.
std::unique_ptr<Container> cloneAsData(Container const& container);

/// Replaces the field arrays below a copied container by arrays of plain containers, where the elements have a class of
/// their own. Arrays that code declared stay as they are: a copied container of a class with its own clone() has such
/// members.
void _checkAndChangeFieldArrayifNecessary(Container* container);

/// Copies the description, the dimension and the range. The target's value moves into that range: copy the value after
/// this. A range that would change a value which is to be kept is left out. False when an observer has destroyed one of
/// the fields.
bool copyDescription(FieldBase const& source, FieldBase& target, bool keepsValue);

/// The field is the input, output or parameter container of its extension.
bool isTopLevelContainer(FieldBase const* field);

} // namespace FieldUtilities
} // namespace QvData

#pragma once

#include "Qv/QvSmartPtr.h"

#include <functional>
#include <string>
#include <vector>

/// Walks over extension trees: an extension, then its children one after the other, each with all that is below it.
/// They belong to the thread that changes the tree. Children may be added or removed during a walk; a removal lets the
/// walk miss one.
namespace QvSim {

class QvExtension;
class QvObject;

void visitExtensions(QvExtension* extension, std::function<void(QvExtension*)> const& visitor);

/// The visitor answers for each extension whether the walk goes on below it. The start is visited when `includeStart`
/// is true; the walk goes on below it whatever the answer.
void visitChildren(QvExtension* extension, std::function<bool(QvExtension*)> const& visitor, bool includeStart);

/// The first extension that fits, the start included; null when there is none.
QvExtension* findExtension(QvExtension* extension, std::function<bool(QvExtension*)> const& predicate);

/// The extension is that one or lies below it. False for null.
bool isAtOrBelow(QvExtension const* extension, QvExtension const* top);

/// The children as they are now, held: for walks whose calls may change them.
std::vector<Qv::QvSmartPtr<QvExtension>> holdChildren(QvObject const& object);

/// The names from below the application's root object down to the extension, joined by ".".
std::string fullNameOf(QvExtension const* extension);

} // namespace QvSim

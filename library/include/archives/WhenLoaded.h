#pragma once

#include <functional>

namespace QvData {
class FieldBase;
}

namespace QvPersistence {

class QvArchive;

/// Runs the function when the archive's current file has been read completely, unless the field is destroyed by then.
/// Lower priorities run first, equal ones in the order of these calls. False when there is no current file: the
/// function never runs.
bool whenLoaded(QvArchive& archive, QvData::FieldBase const& field, int priority, std::function<void()> function);

} // namespace QvPersistence

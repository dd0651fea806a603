#pragma once

#include <iosfwd>

namespace QvSim {

class QvExtension;

/// Writes the values of all fields, as captured states hold them. May run on a worker while nobody changes the
/// extension.
void writeCapturedFields(QvExtension const& extension, std::ostream& stream);

} // namespace QvSim

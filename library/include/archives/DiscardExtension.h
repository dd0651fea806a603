#pragma once

#include <boost/serialization/access.hpp>

namespace QvSim {
class QvExtension;
class QvObject;
} // namespace QvSim

namespace boost::serialization {

/// Boost calls this for an extension that an archive has created and cannot use. The extension is released, not
/// deleted: its observers are told when it ends, and it stays alive while other code refers to it.
template <>
void access::destroy(QvSim::QvExtension const* extension);
template <>
void access::destroy(QvSim::QvObject const* object);

} // namespace boost::serialization

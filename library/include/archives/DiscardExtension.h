#pragma once

#include <boost/serialization/access.hpp>

namespace QvSim {
class QvExtension;
class QvObject;
} // namespace QvSim

namespace boost::serialization {

/// What an archive has created and cannot use goes by its reference count: those who observe it hear of it, and those
/// who have it keep it.
template <>
void access::destroy(QvSim::QvExtension const* extension);
template <>
void access::destroy(QvSim::QvObject const* object);

} // namespace boost::serialization

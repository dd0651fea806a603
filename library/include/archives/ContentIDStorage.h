#pragma once

#include "archives/ArrayStorage.h"
#include "archives/ClassVersion.h"
#include "objects/QvContentID.h"
#include "objects/QvContentReference.h"

#include <boost/serialization/tracking.hpp>

/// How files name content. See ValueStorage.h for the version and tracking of classes.

QV_CLASS_VERSION(QvSim::QvContentID, 620151206)
BOOST_CLASS_TRACKING(QvSim::QvContentID, boost::serialization::track_never)
QV_CLASS_VERSION(QvSim::QvContentReference, 620141219)
BOOST_CLASS_TRACKING(QvSim::QvContentReference, boost::serialization::track_never)

/// An id takes at least the length of its identifier's text.
template <>
constexpr std::size_t QvPersistence::leastStoredSize<QvSim::QvContentID>()
{
    return sizeof(unsigned long);
}

namespace QvSim {

template <class Archive>
void serialize(Archive& archive, QvContentID::Identifier& identifier, unsigned int version);

} // namespace QvSim

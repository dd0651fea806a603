/*
 * Ties each plain value type to the form it has in an archive: the macros set class versions and
 * tracking at compile time, and the function templates below move the data. The functions stand in
 * Boost's namespace, where its unqualified call to serialize finds them by its version argument,
 * so the value classes need no member. A source file that stores a value without seeing these
 * traits would use other ones and disagree about the form.
 */
#pragma once

#include "Qv/QvBase.h"
#include "Qv/QvColor.h"
#include "Qv/QvEnum.h"
#include "Qv/QvID.h"
#include "Qv/QvString.h"
#include "Qv/QvTransform.h"
#include "QvMath/BoundingBox.h"
#include "QvMath/Matrix44.h"
#include "QvMath/Quaternion.h"
#include "QvMath/Vector2.h"
#include "QvMath/Vector3.h"
#include "QvMath/Vector4.h"
#include "archives/ClassVersion.h"

#include <boost/serialization/tracking.hpp>

/// How files hold plain values. Version and tracking are part of the form, so every source file that stores a value has
/// to see them: Storable.h includes this header.

QV_CLASS_VERSION(Qv::QvBase, 520100709)
BOOST_CLASS_TRACKING(Qv::QvBase, boost::serialization::track_always)
BOOST_CLASS_TRACKING(Qv::QvID, boost::serialization::track_never)
QV_CLASS_VERSION(Qv::QvString<512>, 520121031)
BOOST_CLASS_TRACKING(Qv::QvEnum, boost::serialization::track_never)
QV_CLASS_VERSION(Qv::QvTransform, 2)
BOOST_CLASS_TRACKING(Qv::QvTransform, boost::serialization::track_always)
QV_CLASS_VERSION(QvMath::Vector2T<double>, 620140401)
BOOST_CLASS_TRACKING(QvMath::Vector2T<double>, boost::serialization::track_never)
QV_CLASS_VERSION(QvMath::Vector3T<double>, 2)
BOOST_CLASS_TRACKING(QvMath::Vector3T<double>, boost::serialization::track_always)
QV_CLASS_VERSION(QvMath::Vector4T<double>, 620140514)
BOOST_CLASS_TRACKING(QvMath::Vector4T<double>, boost::serialization::track_never)
BOOST_CLASS_TRACKING(QvMath::QuaternionT<double>, boost::serialization::track_never)
QV_CLASS_VERSION(QvMath::Matrix44T<double>, 620140514)
BOOST_CLASS_TRACKING(QvMath::Matrix44T<double>, boost::serialization::track_always)

namespace boost::serialization {

// Neither a version nor tracking is set above for this class.
template <class Archive>
void serialize(Archive& archive, Qv::QvColor& color, unsigned int version);
template <class Archive>
void serialize(Archive& archive, Qv::QvTransform& transform, unsigned int version);
template <class Archive, class T>
void serialize(Archive& archive, QvMath::Vector2T<T>& vector, unsigned int version);
// With double elements this is tracked by address, unlike the vectors of two and four: pass local
// copies through serializeCopy() or NoTracking.
template <class Archive, class T>
void serialize(Archive& archive, QvMath::Vector3T<T>& vector, unsigned int version);
template <class Archive, class T>
void serialize(Archive& archive, QvMath::Vector4T<T>& vector, unsigned int version);
// The trait above names double only; other element types keep Boost's default tracking.
template <class Archive, class T>
void serialize(Archive& archive, QvMath::QuaternionT<T>& quaternion, unsigned int version);
// Tracked like Vector3T<double>, so a second matrix at a reused address would count as the first.
template <class Archive, class T>
void serialize(Archive& archive, QvMath::Matrix44T<T>& matrix, unsigned int version);
template <class Archive, class T>
void serialize(Archive& archive, QvMath::BoundingBoxT<T>& box, unsigned int version);

} // namespace boost::serialization

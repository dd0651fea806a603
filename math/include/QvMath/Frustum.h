#pragma once

#include "QvMath/Matrix44.h"
#include "QvMath/Plane.h"
#include "QvMath/Vector3.h"

#include <array>

namespace QvMath {

/// The six planes around what a camera sees, in world space, with unit normals that point inside. A plain value.
class Frustum
{
public:
    using Planes = std::array<PlaneT<float>, 6>;

    /// For the matrices of Transformation::createFrustumT, createPerspectiveT and createOrthographicT.
    void setToWorldSpaceFrustum(Matrix44T<float> const& view, Matrix44T<float> const& projection);

    /// Left, right, bottom, top, near and far.
    Planes const& getPlanes() const { return mPlanes; }

private:
    Planes mPlanes;
};

} // namespace QvMath

/// The part of the world behind a point of the screen: ndc holds its x and y, from -1 to 1, matrix is the inverse of
/// projection times view. First lies at depth 1 and second at depth 0: on the near and the far plane of a perspective.
void getWorldSpaceSegment(QvMath::Matrix44T<float> const& matrix, QvMath::Vector3T<float> const& ndc,
    QvMath::Vector3T<float>& first, QvMath::Vector3T<float>& second);

/*
 * Derives a view volume's six planes in world space from the camera matrices, and turns a screen
 * position into two points at depths 1 and 0. The planes start out in clip space, where their
 * coefficients are constants, and one combined matrix then carries them all over.
 */
#include "QvMath/Frustum.h"

#include "QvMath/Transformation.h"

namespace QvMath {

void Frustum::setToWorldSpaceFrustum(Matrix44T<float> const& view, Matrix44T<float> const& projection)
{
    // A perspective has depths from 0 to 1, an orthographic projection from -1 to 1.
    float const depthBelowZero = projection(3, 2) == -1.0f ? 0.0f : 1.0f;
    mPlanes = {{{1, 0, 0, 1}, {-1, 0, 0, 1}, {0, 1, 0, 1}, {0, -1, 0, 1}, {0, 0, -1, 1}, {0, 0, 1, depthBelowZero}}};

    Matrix44T<float> toWorld = Matrix44T<float>::multiply(projection, view);
    // For a clip-space plane p and a world point x, p·(Mx) equals (transposed M p)·x, so the
    // transpose suffices and nothing is inverted.
    toWorld.transpose();
    for (PlaneT<float>& plane : mPlanes) {
        plane.transformProvidingInverse(toWorld);
    }
}

} // namespace QvMath

void getWorldSpaceSegment(QvMath::Matrix44T<float> const& matrix, QvMath::Vector3T<float> const& ndc,
    QvMath::Vector3T<float>& first, QvMath::Vector3T<float>& second)
{
    using QvMath::Transformation::transformPositionT;

    QvMath::Vector3T<float> const nearPoint(ndc.x(), ndc.y(), 1.0f);
    QvMath::Vector3T<float> const farPoint(ndc.x(), ndc.y(), 0.0f);
    first = transformPositionT(matrix, nearPoint);
    second = transformPositionT(matrix, farPoint);
}

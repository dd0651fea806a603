/*
 * Builds, takes apart and edits 4x4 matrices for scale, rotation, translation, look-at poses and
 * projections. The axes of an affine matrix are its columns 0 to 2 and the translation is column
 * 3; values handed to a constructor go column by column. Code that needs pure directions runs
 * normalizeAxes first, which splits the axes into lengths and unit vectors. decomposeT and
 * composeT are a pair that carries a mirroring in a sign of its own, and rotateToT goes through
 * both. Angles follow the order fixed by the three-angle createRotationT, which anglesOf and
 * decomposeT invert. Nothing is kept between calls.
 */
#include "QvMath/Transformation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace QvMath::Transformation {

namespace {

/// Below this, a value that a projection divides by counts as zero.
template <class T>
constexpr T kTiny = T(1e-14);

// The arguments become columns 0 to 2, so the matrix takes (1, 0, 0) to x. They are neither
// checked nor normalized.
template <class T>
Matrix44T<T> withAxes(Vector3T<T> const& x, Vector3T<T> const& y, Vector3T<T> const& z)
{
    return {{x, 0}, {y, 0}, {z, 0}, {0, 0, 0, 1}};
}

/// Gives an axis that has no length the direction that the others leave it.
template <class T>
void completeAxes(Matrix44T<T>& matrix, Vector3T<T> const& lengths)
{
    // normalizeAxes calls this only when a length is zero, so z needs no test of its own. Of
    // several zeros the first is picked.
    int const missing = lengths.x() == 0 ? 0 : lengths.y() == 0 ? 1 : 2;
    // Going on in cyclic order keeps the axes right-handed: a missing y becomes z cross x. If the
    // other two are parallel, the product has no length and the code below takes over.
    Vector3T<T> direction = matrix.column((missing + 1) % 3).xyz().cross(matrix.column((missing + 2) % 3).xyz());
    if (direction.normalize() > 0) {
        matrix.column(missing) = {direction, 0};
        return;
    }
    // One axis has a length, or none: take the rotation that brings the unit axis there by the shortest turn.
    int const left = lengths.maxComponentIndex();
    // For lengths (0, 5, 0) left is 1, and the turn brings (0, 1, 0) onto column 1. All three
    // columns then come from that rotation, which makes them perpendicular.
    Vector3T<T> axis;
    axis[left] = 1;
    QuaternionT<T> turn;
    turn.fromRotation(axis, matrix.column(left).xyz());
    Matrix44T<T> const rotation = createRotationT(turn);
    for (int column = 0; column < 3; ++column) {
        matrix.column(column) = rotation.column(column);
    }
}

/// Makes the axes unit vectors and answers their former lengths.
template <class T>
Vector3T<T> normalizeAxes(Matrix44T<T>& matrix)
{
    T const x = matrix.column(0).normalize();
    T const y = matrix.column(1).normalize();
    T const z = matrix.column(2).normalize();
    Vector3T<T> const lengths(x, y, z);
    // The test is for exactly zero: a very short axis still has a direction and keeps it.
    if (x == 0 || y == 0 || z == 0) {
        completeAxes(matrix, lengths);
    }
    // A completed axis still reports length 0, so composeT makes it flat again after decomposeT.
    return lengths;
}

// Column 3 is left alone, so the translation survives; composeT relies on that.
template <class T>
void scaleAxes(Matrix44T<T>& matrix, Vector3T<T> const& scale)
{
    for (int axis = 0; axis < 3; ++axis) {
        matrix.column(axis) *= scale[axis];
    }
}

/// All axes need to have the same length. After a quarter turn about y the turns about x and z are about one axis: what
/// the rounding gives to x must be missing in z. So z is read after the turn about x is taken back.
template <class T>
Vector3T<T> anglesOf(Matrix44T<T> const& m)
{
    // Column 2 of a rotation is (sin y, -sin x cos y, cos x cos y). The quotient drops cos y and
    // the common axis length. cos y is taken as positive, so y comes out between minus and plus a
    // quarter turn.
    T const x = std::atan2(-m(1, 2), m(2, 2));
    T const sine = std::sin(x);
    T const cosine = std::cos(x);
    T const y = std::atan2(m(0, 2), cosine * m(2, 2) - sine * m(1, 2));
    T const side = m.determinant3x3(0, 1, 2, 0, 1, 2) < 0 ? -1 : 1;
    // Once the turn about x is taken back, row 1 holds sin z in column 0 and cos z in column 1.
    T const z = std::atan2(side * (cosine * m(1, 0) + sine * m(2, 0)), side * (cosine * m(1, 1) + sine * m(2, 1)));
    return {x, y, z};
}

/// All axes need to have the same length.
template <class T>
QuaternionT<T> quaternionOf(Matrix44T<T> const& m)
{
    Vector3T<T> const axes[] = {m.column(0).xyz(), m.column(1).xyz(), m.column(2).xyz()};
    // For axes of length s the squares add up to 3 * s * s, so k is 1 / s, and k times an entry is
    // the entry of the pure rotation.
    T const k = std::sqrt(3 / (axes[0].normSquare() + axes[1].normSquare() + axes[2].normSquare()));
    T const trace = m(0, 0) + m(1, 1) + m(2, 2);
    if (trace > 0) {
        // The trace of a rotation is 4 * w * w - 1, so r is 2 * w and above 1 here, which makes it
        // a good divisor. A quarter turn about z has trace 1: r is 1.414, and w and z are both
        // 0.707.
        T const r = std::sqrt(k * trace + 1);
        T const f = k / (2 * r);
        return {r / 2, (m(2, 1) - m(1, 2)) * f, (m(0, 2) - m(2, 0)) * f, (m(1, 0) - m(0, 1)) * f};
    }
    // Now w may be close to 0 and no use as a divisor, so the largest of x, y and z takes its
    // place. A half turn about x has the diagonal (1, -1, -1): i is 0, r is 2 and the result is
    // (0, 1, 0, 0), with w first.
    int i = m(1, 1) > m(0, 0) ? 1 : 0;
    if (m(2, 2) > m(i, i)) {
        i = 2;
    }
    int const j = (i + 1) % 3;
    int const l = (i + 2) % 3;
    T const r = std::sqrt((m(i, i) - m(j, j) - m(l, l)) * k + 1);
    // For a rotation r is at least 1 here. The guard keeps other matrices from dividing by zero.
    T const f = r == 0 ? 0 : k / (2 * r);
    QuaternionT<T> q;
    q[0] = (m(l, j) - m(j, l)) * f;
    q[1 + i] = r / 2;
    q[1 + j] = (m(j, i) + m(i, j)) * f;
    q[1 + l] = (m(l, i) + m(i, l)) * f;
    return q;
}

} // namespace

template <class T>
Matrix44T<T> createScaleT(T sx, T sy, T sz)
{
    return {sx, 0, 0, 0, 0, sy, 0, 0, 0, 0, sz, 0, 0, 0, 0, 1};
}

template <class T>
Matrix44T<T> createScaleT(Vector3T<T> const& scale)
{
    return createScaleT(scale.x(), scale.y(), scale.z());
}

// These are the columns of Rx * Ry * Rz with angles in radians: a vector is turned about z first,
// then y, then x. anglesOf and the special case in decomposeT read these very entries, so a new
// order has to be brought to all three.
template <class T>
Matrix44T<T> createRotationT(T ax, T ay, T az)
{
    T const sx = std::sin(ax);
    T const cx = std::cos(ax);
    T const sy = std::sin(ay);
    T const cy = std::cos(ay);
    T const sz = std::sin(az);
    T const cz = std::cos(az);
    return withAxes<T>({cy * cz, sx * sy * cz + cx * sz, sx * sz - cx * sy * cz},
        {-cy * sz, cx * cz - sx * sy * sz, sx * cz + cx * sy * sz}, {sy, -sx * cy, cx * cy});
}

template <class T>
Matrix44T<T> createRotationT(QuaternionT<T> const& rotation)
{
    // Dividing by the norm admits a quaternion of any length but zero. A quaternion and its
    // negative give the same matrix, as the entries hold products of two components.
    T const norm = rotation.norm();
    T const w = rotation.w() / norm;
    T const x = rotation.x() / norm;
    T const y = rotation.y() / norm;
    T const z = rotation.z() / norm;
    return withAxes<T>({1 - 2 * (y * y + z * z), 2 * (x * y + w * z), 2 * (x * z - w * y)},
        {2 * (x * y - w * z), 1 - 2 * (x * x + z * z), 2 * (y * z + w * x)},
        {2 * (x * z + w * y), 2 * (y * z - w * x), 1 - 2 * (x * x + y * y)});
}

template <class T>
Matrix44T<T> createRotationT(Vector3T<T> const& axis, T angle)
{
    return createRotationT(QuaternionT<T>(axis, angle));
}

// For a true rotation the caller has to hand in perpendicular unit vectors in right-handed order.
template <class T>
Matrix44T<T> createRotationFromAxesT(Vector3T<T> const& x, Vector3T<T> const& y, Vector3T<T> const& z)
{
    return withAxes(x, y, z);
}

// Entry (row, column) is a[row] * b[column]. For a = (1, 2, 3) and b = (0, 1, 0), column 1 is (1,
// 2, 3) and columns 0 and 2 are zero.
template <class T>
Matrix44T<T> createRotationFromOuterProductT(Vector3T<T> const& a, Vector3T<T> const& b)
{
    return withAxes(a * b.x(), a * b.y(), a * b.z());
}

// Places an object at eye with x towards target, y to the left and z as close to up as that
// allows. eye and target have to differ, or there is no direction to look in.
template <class T>
Matrix44T<T> createObjectLookAtT(Vector3T<T> const& eye, Vector3T<T> const& target, Vector3T<T> const& up)
{
    // The square of the sine of an angle whose cosine is, in single precision, just below 1.
    constexpr T kParallel = T(0x1p-22);
    Vector3T<T> forward = target - eye;
    forward.normalize();
    Vector3T<T> side = forward.cross(up);
    // As forward has length 1, this compares the squared sine of the angle to up with the limit,
    // about 0.03 degrees. Written as a negation, it also catches an up of zero and NaN.
    if (!(side.normSquare() > kParallel * up.normSquare())) {
        Vector3T<T> roughUp = up;
        roughUp.normalize();
        // Adding to a component other than the largest of forward tilts up away from it. If both
        // are (0, 0, 1), roughUp is (0.1, 0, 1), side becomes (0, 1, 0) and trueUp (1, 0, 0).
        roughUp[(forward.maxComponentIndex() + 1) % 3] += T(0.1);
        side = forward.cross(roughUp);
    }
    side.normalize();
    Vector3T<T> trueUp = side.cross(forward);
    trueUp.normalize();
    // forward cross up points to the right, so side is negated to keep x, y, z right-handed.
    return {{forward, 0}, {-side, 0}, {trueUp, 0}, {eye, 1}};
}

template <class T>
Matrix44T<T> createCameraLookAtT(Vector3T<T> const& eye, Vector3T<T> const& target, Vector3T<T> const& up)
{
    // A camera looks along -z with y up, the object along x with z up. The turn on the right
    // exchanges them: camera x is object -y, camera y is object z, camera z is object -x. The
    // result places the camera in the world; the view matrix is its inverse.
    constexpr T kQuarterTurn = std::numbers::pi_v<T> / 2;
    return Matrix44T<T>::multiply(
        createObjectLookAtT(eye, target, up), createRotationT(kQuarterTurn, -kQuarterTurn, T(0)));
}

// Depth is 1 at z = -near and -1 at z = -far. With near 1 and far 3 the depth is z + 2: z = -1
// gives 1 and z = -3 gives -1.
template <class T>
Matrix44T<T> createOrthographicT(T left, T right, T bottom, T top, T near, T far)
{
    return {2 / (right - left), 0, 0, 0, 0, 2 / (top - bottom), 0, 0, 0, 0, 2 / (far - near), 0,
        -(right + left) / (right - left), -(top + bottom) / (top - bottom), (far + near) / (far - near), 1};
}

template <class T>
bool getOrthographicT(Matrix44T<T> const& m, T& left, T& right, T& bottom, T& top, T& near, T& far)
{
    // A last entry of 1 tells this from a matrix of createFrustumT, which has 0 there; the other
    // three are divisors below. On false the outputs stay untouched.
    if (std::abs(m(3, 3) - 1) > kTiny<T> || std::abs(m(0, 0)) < kTiny<T> || std::abs(m(1, 1)) < kTiny<T> ||
        std::abs(m(2, 2)) < kTiny<T>) {
        return false;
    }
    Vector3T<T> const t = getTranslationT(m);
    // Solves m(0, 0) * left + t.x = -1, and the same with +1 for right. With m(0, 0) = 0.5 and t.x
    // = 0 they are -2 and 2.
    left = (-t.x() - 1) / m(0, 0);
    right = (1 - t.x()) / m(0, 0);
    bottom = (-t.y() - 1) / m(1, 1);
    top = (1 - t.y()) / m(1, 1);
    // Depth 1 belongs to z = -near, hence the other signs than above.
    near = (t.z() - 1) / m(2, 2);
    far = (1 + t.z()) / m(2, 2);
    return true;
}

// w becomes -z, and after the division by it depth runs from 1 at the near plane to 0 at the far
// plane. With near 1 and far 3, z = -3 gives -3 * 0.5 + 1.5 = 0.
template <class T>
Matrix44T<T> createFrustumT(T left, T right, T bottom, T top, T near, T far)
{
    return {2 * near / (right - left), 0, 0, 0, 0, 2 * near / (top - bottom), 0, 0, (right + left) / (right - left),
        (top + bottom) / (top - bottom), near / (far - near), -1, 0, 0, far * near / (far - near), 0};
}

template <class T>
bool getFrustumT(Matrix44T<T> const& m, T& left, T& right, T& bottom, T& top, T& near, T& far)
{
    // m(2, 2) is near / (far - near). It goes to 0 as the far plane moves away without end, and
    // such a matrix is refused because far could not be given back.
    if (std::abs(1 + m(3, 2)) > kTiny<T> || std::abs(m(2, 2)) < kTiny<T> || std::abs(m(2, 2) + 1) < kTiny<T> ||
        std::abs(m(1, 1)) < kTiny<T> || std::abs(m(0, 0)) < kTiny<T>) {
        return false;
    }
    far = m(2, 3) / m(2, 2);
    // m(2, 2) + 1 is far / (far - near), so far has to be known first. For near 1 and far 3: far =
    // 1.5 / 0.5 and near = 3 * 0.5 / 1.5.
    near = far * m(2, 2) / (m(2, 2) + 1);
    T const height = 2 * near / m(1, 1);
    // height is top - bottom, and height * m(1, 2) is top + bottom.
    bottom = (height * m(1, 2) - height) / 2;
    top = (height * m(1, 2) + height) / 2;
    T const width = 2 * near / m(0, 0);
    left = (width * m(0, 2) - width) / 2;
    right = (width * m(0, 2) + width) / 2;
    return true;
}

template <class T>
Matrix44T<T> createPerspectiveT(T fovy, T aspect, T near, T far)
{
    // fovy is the whole vertical angle in radians, aspect is width over height. A quarter turn
    // gives slope 1, so with near 1 the window reaches from -1 to 1 in y.
    T const slope = static_cast<T>(std::tan(double(fovy) / 2));
    return createFrustumT(-slope * aspect * near, slope * aspect * near, -slope * near, slope * near, near, far);
}

template <class T>
Vector3T<T> getScaleT(Matrix44T<T> const& matrix)
{
    // Lengths have no sign, so a mirroring does not show here; decomposeT reports it.
    return {matrix.column(0).norm(), matrix.column(1).norm(), matrix.column(2).norm()};
}

// Replaces the old scale instead of multiplying it. Even a flat axis can be scaled up again, as
// normalizeAxes gives it a direction.
template <class T>
void setScaleT(Matrix44T<T>& matrix, Vector3T<T> const& scale)
{
    normalizeAxes(matrix);
    scaleAxes(matrix, scale);
}

template <class T>
Matrix44T<T> scaleToT(Matrix44T<T> const& matrix, Vector3T<T> const& scale)
{
    Matrix44T<T> scaled = matrix;
    setScaleT(scaled, scale);
    return scaled;
}

// Pass normalize as false only if the axes have one length already, since anglesOf takes z from
// entries of two columns.
template <class T>
Vector3T<T> getRotationT(Matrix44T<T> const& matrix, bool normalize)
{
    Matrix44T<T> rotation = matrix;
    if (normalize) {
        normalizeAxes(rotation);
    }
    return anglesOf(rotation);
}

template <class T>
void setRotationT(Matrix44T<T>& matrix, Vector3T<T> const& rotation)
{
    matrix = rotateToT(matrix, rotation);
}

// Scale, mirroring and translation are kept. The matrix is built anew from its parts, so a shear
// between the axes is lost.
template <class T>
Matrix44T<T> rotateToT(Matrix44T<T> const& matrix, Vector3T<T> const& rotation)
{
    Vector3T<T> scale;
    Vector3T<T> formerRotation;
    Vector3T<T> translation;
    T sign;
    decomposeT(matrix, scale, formerRotation, translation, sign);
    return composeT(scale, rotation, translation, sign);
}

template <class T>
QuaternionT<T> getRotationAsQuaternionT(Matrix44T<T> const& matrix, bool normalizeScale)
{
    return quaternionOf(normalizeScale ? scaleToT(matrix, Vector3T<T>(1, 1, 1)) : matrix);
}

template <class T>
void decomposeT(
    Matrix44T<T> const& matrix, Vector3T<T>& scale, Vector3T<T>& rotation, Vector3T<T>& translation, T& sign)
{
    // From here on y counts as a quarter turn: x and z turn about the same axis, and x takes it all.
    constexpr double kGimbalLock = 1.5707962267948965;
    Matrix44T<T> r = matrix;
    // A flat axis gives determinant 0 and so sign 1.
    sign = matrix.determinant() < 0 ? -1 : 1;
    translation = getTranslationT(matrix);
    scale = normalizeAxes(r);
    // What is left of a mirrored matrix is a rotation only after all axes are turned round.
    scaleAxes(r, Vector3T<T>(sign, sign, sign));
    // The diagonal (1, 1, -1) has sign -1 and scale (1, 1, 1). Turned round it is (-1, -1, 1), a
    // half turn about z, and composeT gets back to the start by multiplying with -1.
    rotation = anglesOf(r);
    if (!(std::abs(rotation.y()) < kGimbalLock)) {
        T const side = rotation.y() >= 0 ? -1 : 1;
        // At y = 90 degrees r(2, 1) and -r(2, 0) are the sine and cosine of x + z; at -90 degrees
        // r(2, 1) and r(2, 0) are those of x - z. So x = 30 and z = 20 come back as x = 50 or x =
        // 10, with z = 0.
        rotation.x() = std::atan2(r(2, 1), side * r(2, 0));
        rotation.z() = 0;
    }
}

// Scale acts first, then rotation, then translation. sign has to be 1 or -1 as decomposeT gives
// it.
template <class T>
Matrix44T<T> composeT(Vector3T<T> const& scale, Vector3T<T> const& rotation, Vector3T<T> const& translation, T sign)
{
    Matrix44T<T> matrix = createRotationT(rotation.x(), rotation.y(), rotation.z());
    setTranslationT(matrix, translation);
    scaleAxes(matrix, scale * sign);
    return matrix;
}

template <class T>
Vector3T<T> angularVelocityT(Matrix44T<T> const& from, Matrix44T<T> const& to, T dt)
{
    QuaternionT<T> const start = getRotationAsQuaternionT(from, true);
    QuaternionT<T> end = getRotationAsQuaternionT(to, true);
    // A quaternion and its negative are the same rotation: take the one on the way.
    if (start.dot(end) < 0) {
        end *= T(-1);
    }
    // This is the turn from start to end, less 1, and its vector part is axis * sin(angle / 2).
    // Twice that stands in for the angle, which is close for small turns only: 0.2 within a dt of
    // 0.1 gives 1.997, not 2. dt must not be 0.
    QuaternionT<T> const turn = (end - start) * start.getInverse();
    return Vector3T<T>(turn.x(), turn.y(), turn.z()) * (2 / dt);
}

template <class T>
bool isRotation(Matrix44T<T> const& m, T tolerance)
{
    auto const isWithin = [tolerance](T a, T b) { return std::abs(a - b) <= tolerance; };
    Vector3T<T> const scale = getScaleT(m);
    // Lengths of 1 alone would let a mirrored matrix pass, but its determinant is -1. NaN fails as
    // well, because isWithin is then false.
    if (!isWithin(scale.x(), 1) || !isWithin(scale.y(), 1) || !isWithin(scale.z(), 1) ||
        !isWithin(m.determinant(), 1)) {
        return false;
    }
    T const determinant = m.determinant3x3(0, 1, 2, 0, 1, 2);
    // With a tolerance of 1 or more a determinant of 0 can get this far, so the divisions need
    // their own guard.
    if (determinant == 0) {
        return false;
    }
    // The inverse of a rotation is its transpose.
    T const inverse01 = (m(0, 2) * m(2, 1) - m(0, 1) * m(2, 2)) / determinant;
    T const inverse02 = (m(0, 1) * m(1, 2) - m(0, 2) * m(1, 1)) / determinant;
    T const inverse12 = (m(0, 2) * m(1, 0) - m(0, 0) * m(1, 2)) / determinant;
    return isWithin(inverse01, m(1, 0)) && isWithin(inverse02, m(2, 0)) && isWithin(inverse12, m(2, 1));
}

// The templates are defined in a source file, so other files can link only to what is instantiated
// here. A new function template needs its line in this list.
#define QV_INSTANTIATE(T)                                                                                              \
    template Matrix44T<T> createScaleT(T, T, T);                                                                       \
    template Matrix44T<T> createScaleT(Vector3T<T> const&);                                                            \
    template Matrix44T<T> createTranslationT(T, T, T);                                                                 \
    template Matrix44T<T> createTranslationT(Vector3T<T> const&);                                                      \
    template Matrix44T<T> createRotationT(T, T, T);                                                                    \
    template Matrix44T<T> createRotationT(QuaternionT<T> const&);                                                      \
    template Matrix44T<T> createRotationT(Vector3T<T> const&, T);                                                      \
    template Matrix44T<T> createRotationFromAxesT(Vector3T<T> const&, Vector3T<T> const&, Vector3T<T> const&);         \
    template Matrix44T<T> createRotationFromOuterProductT(Vector3T<T> const&, Vector3T<T> const&);                     \
    template Matrix44T<T> createObjectLookAtT(Vector3T<T> const&, Vector3T<T> const&, Vector3T<T> const&);             \
    template Matrix44T<T> createCameraLookAtT(Vector3T<T> const&, Vector3T<T> const&, Vector3T<T> const&);             \
    template Matrix44T<T> createOrthographicT(T, T, T, T, T, T);                                                       \
    template bool getOrthographicT(Matrix44T<T> const&, T&, T&, T&, T&, T&, T&);                                       \
    template Matrix44T<T> createFrustumT(T, T, T, T, T, T);                                                            \
    template bool getFrustumT(Matrix44T<T> const&, T&, T&, T&, T&, T&, T&);                                            \
    template Matrix44T<T> createPerspectiveT(T, T, T, T);                                                              \
    template bool isPerspectiveProjectionT(Matrix44T<T> const&);                                                       \
    template Vector3T<T> getTranslationT(Matrix44T<T> const&);                                                         \
    template void setTranslationT(Matrix44T<T>&, Vector3T<T> const&);                                                  \
    template Matrix44T<T> translateToT(Matrix44T<T>, Vector3T<T> const&);                                              \
    template Vector3T<T> getScaleT(Matrix44T<T> const&);                                                               \
    template void setScaleT(Matrix44T<T>&, Vector3T<T> const&);                                                        \
    template Matrix44T<T> scaleToT(Matrix44T<T> const&, Vector3T<T> const&);                                           \
    template Vector3T<T> getRotationT(Matrix44T<T> const&, bool);                                                      \
    template void setRotationT(Matrix44T<T>&, Vector3T<T> const&);                                                     \
    template Matrix44T<T> rotateToT(Matrix44T<T> const&, Vector3T<T> const&);                                          \
    template QuaternionT<T> getRotationAsQuaternionT(Matrix44T<T> const&, bool);                                       \
    template void decomposeT(Matrix44T<T> const&, Vector3T<T>&, Vector3T<T>&, Vector3T<T>&, T&);                       \
    template Matrix44T<T> composeT(Vector3T<T> const&, Vector3T<T> const&, Vector3T<T> const&, T);                     \
    template Vector3T<T> transformPositionT(Matrix44T<T> const&, Vector3T<T> const&);                                  \
    template Vector3T<T> transformDirectionT(Matrix44T<T> const&, Vector3T<T> const&);                                 \
    template Vector3T<T> linearVelocityT(Matrix44T<T> const&, Matrix44T<T> const&, T);                                 \
    template Vector3T<T> angularVelocityT(Matrix44T<T> const&, Matrix44T<T> const&, T);                                \
    template bool isRotation(Matrix44T<T> const&, T);

QV_INSTANTIATE(float)
QV_INSTANTIATE(double)

#undef QV_INSTANTIATE

} // namespace QvMath::Transformation

/*
 * Times vector, quaternion, matrix and transform operations in pairs: one through the library's
 * types, one over std::array with the formula written out. A shared template fills two input
 * arrays by a fixed rule, applies the operation element by element and writes to a third array, so
 * a pair differs in its types and its arithmetic but not in the loop around them. The operation is
 * a lambda passed as a template argument, which lets the compiler inline it into that loop.
 */
#include "Qv/QvTransform.h"
#include "QvMath/Matrix44.h"
#include "QvMath/Quaternion.h"
#include "QvMath/Transformation.h"
#include "QvMath/Vector3.h"

#include <benchmark/benchmark.h>

#include <array>
#include <cmath>
#include <cstddef>
#include <vector>

// Each small operation beside the plain loop over arrays of numbers that one would write by hand.

namespace {

using Vector = QvMath::Vector3T<double>;
using Quaternion = QvMath::QuaternionT<double>;
using Matrix = QvMath::Matrix44T<double>;

// The largest plain element, 16 doubles, takes 128 bytes: 64 of them make 8 KiB for an array and
// 24 KiB for the two inputs and the result together.
constexpr std::size_t kCount = 64; // in the first cache

template <class T>
std::vector<T> makeValues()
{
    // The count comes from the size alone, so a type with other members or padding would have
    // those overwritten as if they were doubles.
    constexpr std::size_t kNumbers = sizeof(T) / sizeof(double);
    std::vector<T> values(kCount);
    for (std::size_t i = 0; i < kCount; ++i) {
        for (std::size_t number = 0; number < kNumbers; ++number) {
            // The remainder runs from 0 to 16, so the numbers lie between 0.1 and 0.26 and none is
            // zero or negative. For i = 1 and number = 2 it is 13, which gives 0.23; for i = 2 and
            // number = 1 it is 17 % 17 = 0, which gives 0.1.
            reinterpret_cast<double*>(&values[i])[number] = 0.1 + 0.01 * static_cast<double>((7 * i + 3 * number) % 17);
        }
    }
    return values;
}

/// result = operation(a, b) for many values; A, B and R hold nothing but doubles.
template <class A, class B, class R, class Operation>
void run(benchmark::State& state, Operation operation)
{
    std::vector<A> const a = makeValues<A>();
    std::vector<B> const b = makeValues<B>();
    std::vector<R> result(kCount);
    for (auto _ : state) {
        for (std::size_t i = 0; i < kCount; ++i) {
            operation(a[i], b[i], result[i]);
        }
        // Lets the address of the results escape and then treats memory as read and written, so
        // the stores of one iteration can't be dropped because the next one overwrites them.
        benchmark::DoNotOptimize(result.data());
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kCount);
}

using Numbers3 = std::array<double, 3>;
using Numbers4 = std::array<double, 4>;
using Numbers16 = std::array<double, 16>;

void multiplyAddVectors(benchmark::State& state)
{
    run<Vector, Vector, Vector>(
        state, [](Vector const& a, Vector const& b, Vector& result) { result = a + (b - a) * 0.25; });
}

BENCHMARK(multiplyAddVectors);

void multiplyAddVectorsByHand(benchmark::State& state)
{
    run<Numbers3, Numbers3, Numbers3>(state, [](Numbers3 const& a, Numbers3 const& b, Numbers3& result) {
        for (std::size_t i = 0; i < 3; ++i) {
            result[i] = a[i] + (b[i] - a[i]) * 0.25;
        }
    });
}

BENCHMARK(multiplyAddVectorsByHand);

void crossAndNormalize(benchmark::State& state)
{
    run<Vector, Vector, Vector>(state, [](Vector const& a, Vector const& b, Vector& result) {
        result = a.cross(b);
        result.normalize();
    });
}

BENCHMARK(crossAndNormalize);

void crossAndNormalizeByHand(benchmark::State& state)
{
    run<Numbers3, Numbers3, Numbers3>(state, [](Numbers3 const& a, Numbers3 const& b, Numbers3& result) {
        double const x = a[1] * b[2] - a[2] * b[1];
        double const y = a[2] * b[0] - a[0] * b[2];
        double const z = a[0] * b[1] - a[1] * b[0];
        double const square = x * x + y * y + z * z;
        // A zero vector gets the factor 1 and stays zero, where a division by its length would
        // give NaN.
        double const s = square > 0 ? 1 / std::sqrt(square) : 1;
        result = {x * s, y * s, z * s};
    });
}

BENCHMARK(crossAndNormalizeByHand);

void multiplyQuaternions(benchmark::State& state)
{
    run<Quaternion, Quaternion, Quaternion>(
        state, [](Quaternion const& a, Quaternion const& b, Quaternion& result) { result = a * b; });
}

BENCHMARK(multiplyQuaternions);

void multiplyQuaternionsByHand(benchmark::State& state)
{
    run<Numbers4, Numbers4, Numbers4>(state, [](Numbers4 const& a, Numbers4 const& b, Numbers4& result) {
        // The scalar part comes first, then x, y and z. With a = {0, 1, 0, 0} and b = {0, 0, 1, 0}
        // only a[1] * b[2] in the last line remains, so i times j gives {0, 0, 0, 1}, which is k.
        // Swapping a and b turns the sign.
        result[0] = a[0] * b[0] - a[1] * b[1] - a[2] * b[2] - a[3] * b[3];
        result[1] = a[0] * b[1] + a[1] * b[0] + a[2] * b[3] - a[3] * b[2];
        result[2] = a[0] * b[2] - a[1] * b[3] + a[2] * b[0] + a[3] * b[1];
        result[3] = a[0] * b[3] + a[1] * b[2] - a[2] * b[1] + a[3] * b[0];
    });
}

BENCHMARK(multiplyQuaternionsByHand);

void rotateVectors(benchmark::State& state)
{
    run<Vector, Quaternion, Vector>(
        state, [](Vector const& v, Quaternion const& q, Vector& result) { result = q.rotate(v); });
}

BENCHMARK(rotateVectors);

void rotateVectorsByHand(benchmark::State& state)
{
    run<Numbers3, Numbers4, Numbers3>(state, [](Numbers3 const& v, Numbers4 const& q, Numbers3& result) {
        // With w for q[0] and u for the other three, the result is (w² - u·u) v + 2 (u·v) u + 2w
        // (u × v), which needs no matrix. The quaternion has to be of unit length, or the result
        // is scaled by its squared length. For q = {0, 0, 0, 1} and v = {1, 0, 0}, a is -1 while b
        // and c are 0, which gives {-1, 0, 0}: half a turn about z.
        double const a = q[0] * q[0] - (q[1] * q[1] + q[2] * q[2] + q[3] * q[3]);
        double const b = 2 * (q[1] * v[0] + q[2] * v[1] + q[3] * v[2]);
        double const c = 2 * q[0];
        double const x = a * v[0] + b * q[1] + c * (q[2] * v[2] - q[3] * v[1]);
        double const y = a * v[1] + b * q[2] + c * (q[3] * v[0] - q[1] * v[2]);
        double const z = a * v[2] + b * q[3] + c * (q[1] * v[1] - q[2] * v[0]);
        result = {x, y, z};
    });
}

BENCHMARK(rotateVectorsByHand);

void multiplyMatrices(benchmark::State& state)
{
    run<Matrix, Matrix, Matrix>(
        state, [](Matrix const& a, Matrix const& b, Matrix& result) { result = Matrix::multiply(a, b); });
}

BENCHMARK(multiplyMatrices);

void multiplyMatricesByHand(benchmark::State& state)
{
    run<Numbers16, Numbers16, Numbers16>(state, [](Numbers16 const& a, Numbers16 const& b, Numbers16& result) {
        for (std::size_t column = 0; column < 4; ++column) {
            for (std::size_t row = 0; row < 4; ++row) {
                double sum = 0;
                for (std::size_t i = 0; i < 4; ++i) {
                    // Elements are stored column by column: row 1 of column 2 is at 1 + 4 * 2 = 9
                    // and sums a[1 + 4 * i] * b[i + 8].
                    sum += a[row + 4 * i] * b[i + 4 * column];
                }
                result[row + 4 * column] = sum;
            }
        }
    });
}

BENCHMARK(multiplyMatricesByHand);

void transformPositions(benchmark::State& state)
{
    run<Vector, Matrix, Vector>(state, [](Vector const& v, Matrix const& matrix, Vector& result) {
        result = QvMath::Transformation::transformPositionT(matrix, v);
    });
}

BENCHMARK(transformPositions);

void transformPositionsByHand(benchmark::State& state)
{
    run<Numbers3, Numbers16, Numbers3>(state, [](Numbers3 const& v, Numbers16 const& m, Numbers3& result) {
        double h[4];
        for (std::size_t row = 0; row < 4; ++row) {
            // The position counts as having a fourth coordinate of 1, so m[12] to m[14] are added
            // as the translation.
            h[row] = m[row] * v[0] + m[row + 4] * v[1] + m[row + 8] * v[2] + m[row + 12];
        }
        // A last row of 0, 0, 0, 1 would make h[3] equal to 1; the division serves projective
        // matrices. The inputs made above are positive, so h[3] is not zero here.
        result = {h[0] / h[3], h[1] / h[3], h[2] / h[3]};
    });
}

BENCHMARK(transformPositionsByHand);

void composeTransforms(benchmark::State& state)
{
    run<Qv::QvTransform, Qv::QvTransform, Qv::QvTransform>(state,
        [](Qv::QvTransform const& a, Qv::QvTransform const& b, Qv::QvTransform& result) { result.compound(a, b); });
}

BENCHMARK(composeTransforms);

void composeTransformsByHand(benchmark::State& state)
{
    run<Numbers16, Numbers16, Numbers16>(state, [](Numbers16 const& a, Numbers16 const& b, Numbers16& result) {
        for (std::size_t column = 0; column < 4; ++column) {
            for (std::size_t row = 0; row < 3; ++row) {
                // Applies a first and then b. Columns 0 to 2 are directions and are just rotated,
                // while column 3 is a's translation, which is rotated and then moved by b's. If a
                // moves by (1, 0, 0) and b turns x into y and moves by (0, 0, 5), column 3 becomes
                // (0, 1, 0) + (0, 0, 5) = (0, 1, 5). The last row is not computed, as it is the
                // same for every such transform.
                double const rotated =
                    b[row] * a[4 * column] + b[row + 4] * a[4 * column + 1] + b[row + 8] * a[4 * column + 2];
                result[row + 4 * column] = column == 3 ? rotated + b[row + 12] : rotated;
            }
        }
    });
}

BENCHMARK(composeTransformsByHand);

} // namespace

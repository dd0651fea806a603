/*
 * Times two box operations, culling against a cube-shaped region and uniting into one box, once
 * through the library and once over plain numbers. The benchmarks share one template, which makes
 * the boxes before the timed loop, hands the whole set to the operation and keeps its result alive
 * for the optimizer. The boxes come from a fixed seed, so both forms of a pair work on the same
 * input and their rates can be compared.
 */
#include "QvMath/BoundingBox.h"
#include "QvMath/Polytope.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <random>
#include <vector>

// What culling does for every object of every frame, beside the plain loops that one would write by hand.

namespace {

using Box = QvMath::BoundingBoxT<double>;
using Vector = QvMath::Vector3T<double>;

/// Boxes inside, across and outside of the region from -2 to 2.
std::vector<Box> makeBoxes()
{
    std::mt19937 random(1);
    std::uniform_real_distribution<double> place(-3, 3), size(0, 2);
    std::vector<Box> boxes(1024);
    for (Box& box : boxes) {
        Vector const min(place(random), place(random), place(random));
        // The sizes are not negative, so min stays at or below max on each axis. A min of 2.5 puts
        // a box outside, a min of 1.5 with size 1 makes it cross the face at 2.
        box.set(min, min + Vector(size(random), size(random), size(random)));
    }
    return boxes;
}

/// Runs an operation that sees all boxes and answers a value.
template <class Operation>
void run(benchmark::State& state, Operation operation)
{
    std::vector<Box> const boxes = makeBoxes();
    for (auto _ : state) {
        auto result = operation(boxes);
        benchmark::DoNotOptimize(result);
    }
    state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(boxes.size()));
}

void cullBoxes(benchmark::State& state)
{
    QvMath::Polytope region;
    region.setToBoundingBox(Box(-2, -2, -2, 2, 2, 2));
    run(state, [&region](std::vector<Box> const& boxes) {
        return std::ranges::count_if(boxes, [&region](Box const& box) { return region.contains(box); });
    });
}

BENCHMARK(cullBoxes);

void cullBoxesByHand(benchmark::State& state)
{
    std::array<std::array<double, 4>, 6> planes{
        {{1, 0, 0, 2}, {-1, 0, 0, 2}, {0, 1, 0, 2}, {0, -1, 0, 2}, {0, 0, 1, 2}, {0, 0, -1, 2}}};
    // Hides the constants from the optimizer, which could otherwise fold the zeros and ones into
    // the loops.
    benchmark::DoNotOptimize(planes);
    run(state, [&planes](std::vector<Box> const& boxes) {
        unsigned crossed = 0;
        std::ptrdiff_t inside = 0;
        for (Box const& box : boxes) {
            bool outside = false;
            for (std::size_t i = 0; i < planes.size() && !outside; ++i) {
                // A plane {a, b, c, d} has its inner side where ax + by + cz + d is positive. For
                // {-1, 0, 0, 2} and a box with x from 1 to 3 the products are -1 and -3, so
                // nearest is -1 and furthest is 1: the box crosses the plane.
                double nearest = planes[i][3];
                double furthest = planes[i][3];
                for (std::size_t axis = 0; axis < 3; ++axis) {
                    double const atMin = planes[i][axis] * box.getMin()[axis];
                    double const atMax = planes[i][axis] * box.getMax()[axis];
                    nearest += std::min(atMin, atMax);
                    furthest += std::max(atMin, atMax);
                }
                outside = furthest < 0;
                crossed |= nearest > 0 ? 0 : 1U << i;
            }
            inside += outside ? 0 : 1;
        }
        // Without this use the compiler could drop crossed, and with it the work on nearest.
        benchmark::DoNotOptimize(crossed);
        return inside;
    });
}

BENCHMARK(cullBoxesByHand);

void uniteBoxes(benchmark::State& state)
{
    run(state, [](std::vector<Box> const& boxes) {
        Box all;
        for (Box const& box : boxes) {
            all += box;
        }
        return all;
    });
}

BENCHMARK(uniteBoxes);

void uniteBoxesByHand(benchmark::State& state)
{
    run(state, [](std::vector<Box> const& boxes) {
        // Starts inside out, so that the first box replaces both ends on each axis.
        std::array<double, 6> all{1e300, 1e300, 1e300, -1e300, -1e300, -1e300};
        for (Box const& box : boxes) {
            for (std::size_t axis = 0; axis < 3; ++axis) {
                all[axis] = std::min(all[axis], box.getMin()[axis]);
                all[axis + 3] = std::max(all[axis + 3], box.getMax()[axis]);
            }
        }
        return all;
    });
}

BENCHMARK(uniteBoxesByHand);

} // namespace

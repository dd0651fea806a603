/*
 * Turns a few control points into a wanted number of points along a Bezier, Catmull-Rom or
 * B-spline curve. Each of these samplers first asks resultWithoutCurve(), which refuses, copies or
 * interpolates the simple cases; what is left has at least three control points and more samples
 * than that. The curve is built in a local vector and swapped into the output at the end, so a
 * refusal leaves the output as it was, and the output may be the control points themselves.
 */
#include "QvMath/Curves.h"

#include <algorithm>
#include <array>
#include <optional>

namespace QvMath {

namespace {

using Point = Vector3T<double>;

/// The answer of a sampler where no curve needs to be computed.
std::optional<bool> resultWithoutCurve(
    CurvePoints const& controlPoints, std::size_t fewest, unsigned samples, CurvePoints& out)
{
    // False means refused, true means the output is filled, and an empty optional means the caller
    // has to compute the curve.
    if (controlPoints.size() < fewest || samples < controlPoints.size()) {
        return false;
    }
    // With as many samples as control points, the control points are the answer, even for curves
    // that would pass beside the inner ones.
    if (samples == controlPoints.size()) {
        out = controlPoints;
        return true;
    }
    if (controlPoints.size() == 2) {
        return CreateLinearInterpolation(controlPoints[0], controlPoints[1], samples, out);
    }
    return std::nullopt;
}

Point pointOnBezier(CurvePoints const& controlPoints, double t, CurvePoints& scratch)
{
    scratch = controlPoints;
    // De Casteljau's scheme: each round blends neighbours and leaves one point fewer. At t = 0.5
    // the values 0, 1, 4 become 0.5, 2.5 and then 1.5. Going upwards, j + 1 still holds the value
    // of the round before, so one array is enough.
    for (std::size_t left = scratch.size() - 1; left > 0; --left) {
        for (std::size_t j = 0; j < left; ++j) {
            scratch[j] = scratch[j] * (1.0 - t) + scratch[j + 1] * t;
        }
    }
    return scratch[0];
}

/// How far along the control points each of them lies, from 0 to 1.
std::vector<double> chordParameters(CurvePoints const& controlPoints)
{
    std::vector<double> parameters(controlPoints.size(), 0.0);
    for (std::size_t i = 1; i < parameters.size(); ++i) {
        parameters[i] = parameters[i - 1] + Point::distance(controlPoints[i], controlPoints[i - 1]);
    }
    // Distances of 1 and 3 give the parameters 0, 0.25 and 1. If all points coincide the length is
    // 0 and the divisions give NaN; CreateCatmullRomSpline() then stays at the first point.
    double const length = parameters.back();
    for (double& parameter : parameters) {
        parameter /= length;
    }
    parameters.back() = 1.0;
    return parameters;
}

Point pointOnCatmullRom(Point const& p0, Point const& p1, Point const& p2, Point const& p3, double x)
{
    // Gives p1 at x = 0 and p2 at x = 1; p0 and p3 only shape the bend between them.
    return (p1 * 2.0 + (p2 - p0) * x + (p0 * 2.0 - p1 * 5.0 + p2 * 4.0 - p3) * (x * x) +
               (p1 * 3.0 - p0 - p2 * 3.0 + p3) * (x * x * x)) *
           0.5;
}

Point pointOnBSpline(std::array<Point, 4> const& points, double t)
{
    double const rest = 1.0 - t;
    double const square = t * t;
    double const cube = square * t;
    // The four weights add up to 1. At t = 0 they are 1/6, 4/6, 1/6 and 0, so the curve generally
    // passes near a control point, not through it.
    return points[0] * (rest * rest * rest / 6.0) + points[1] * ((3.0 * cube - 6.0 * square + 4.0) / 6.0) +
           points[2] * ((-3.0 * cube + 3.0 * square + 3.0 * t + 1.0) / 6.0) + points[3] * (cube / 6.0);
}

/// How the samples of a B-spline are shared out among its spans.
struct BSplineSpans
{
    std::vector<unsigned> samples;       ///< for each span
    bool startsWithControlPoint = false; ///< then every span leaves out its own first sample
};

BSplineSpans distributeSamples(unsigned controlPoints, unsigned samples)
{
    // The last sample is the last control point, so one less is to be shared. Best is the same number for every span,
    // with a span more or less than control points if need be.
    unsigned const perSpan = samples / (controlPoints + 1);
    // Four control points and 11 samples give 5 spans of 2, plus the last point.
    unsigned const spanCounts[] = {controlPoints + 1, controlPoints, controlPoints - 1};
    for (unsigned const each : {perSpan, perSpan + 1}) {
        for (unsigned const spans : spanCounts) {
            if (samples == spans * each + 1) {
                return {std::vector<unsigned>(spans, each)};
            }
        }
    }
    for (unsigned const spans : spanCounts) {
        // One sample too many for an even share goes to the first control point. With four control
        // points and 12 samples, 5 spans of 3 leave out their first and give 10, and the two end
        // points make 12.
        if (samples == spans * perSpan + 2) {
            return {std::vector<unsigned>(spans, perSpan + 1), true};
        }
    }

    // Otherwise some spans get one more, in turns from the first and the last span inwards.
    BSplineSpans result{std::vector<unsigned>(controlPoints, (samples - 1) / controlPoints)};
    // Four control points and 15 samples leave 14 to share: 3 for each span and 2 extra, hence 4,
    // 3, 3, 4.
    unsigned const extra = (samples - 1) % controlPoints;
    for (unsigned i = 0; i < extra; ++i) {
        ++result.samples[i % 2 == 0 ? i / 2 : controlPoints - 1 - i / 2];
    }
    return result;
}

std::array<std::size_t, 4> spanIndices(std::size_t controlPoints, std::size_t spans, std::size_t span)
{
    // Three spans over three control points are drawn towards the middle one.
    static constexpr std::array<std::size_t, 4> kThreeOfThree[] = {{0, 0, 0, 1}, {0, 1, 1, 2}, {1, 2, 2, 2}};
    if (controlPoints == 3 && spans == 3) {
        return kThreeOfThree[span];
    }

    std::array<std::size_t, 4> indices;
    for (std::size_t q = 0; q < 4; ++q) {
        // Indices beyond either end repeat the end point, which draws the curve towards it: for
        // four control points, span 0 takes 0, 0, 0, 1. Raising to 2 before taking 2 away keeps
        // the unsigned number from wrapping.
        indices[q] = std::min(std::max<std::size_t>(span + q, 2) - 2, controlPoints - 1);
    }
    return indices;
}

} // namespace

bool CreateLinearInterpolation(Point const& a, Point const& b, unsigned samples, CurvePoints& out)
{
    // A single sample would divide by 0 below.
    if (samples <= 1) {
        return false;
    }
    CurvePoints points(samples, a);
    double const step = 1.0 / (samples - 1);
    // Both ends are set directly, so no rounding touches them. Five samples from 0 to 8 give 0, 2,
    // 4, 6, 8.
    for (unsigned i = 1; i < samples - 1; ++i) {
        points[i] = a + (b - a) * (i * step);
    }
    points.back() = b;
    out.swap(points);
    return true;
}

bool CreateBezier(CurvePoints const& controlPoints, unsigned samples, CurvePoints& out)
{
    if (auto const result = resultWithoutCurve(controlPoints, 2, samples, out)) {
        return *result;
    }

    CurvePoints points(samples);
    CurvePoints scratch;
    double const step = 1.0 / (samples - 1);
    double t = 0.0;
    for (Point& point : points) {
        point = pointOnBezier(controlPoints, t, scratch);
        t += step;
    }
    // Adding up the steps lets t drift a little, so the ends are set to the exact control points.
    points.front() = controlPoints.front();
    points.back() = controlPoints.back();
    out.swap(points);
    return true;
}

bool CreateCatmullRomSpline(CurvePoints const& controlPoints, unsigned samples, CurvePoints& out)
{
    if (auto const result = resultWithoutCurve(controlPoints, 3, samples, out)) {
        return *result;
    }

    std::vector<double> const parameters = chordParameters(controlPoints);
    std::size_t const last = controlPoints.size() - 1;
    CurvePoints points(samples);
    double const step = 1.0 / (samples - 1);
    std::size_t segment = 0;
    for (unsigned i = 0; i < samples; ++i) {
        double const t = i * step;
        // Moves on by one segment at most for each sample. Where a segment is shorter than a step,
        // x comes out above 1 and the sample is the segment's end point.
        if (segment < last && t > parameters[segment + 1]) {
            ++segment;
        }
        std::size_t const next = std::min(segment + 1, last);
        Point const& from = controlPoints[segment];
        Point const& to = controlPoints[next];

        // Control points that coincide give no number: neither comparison holds then.
        double const x = (t - parameters[segment]) / (parameters[next] - parameters[segment]);
        if (x > 0.99999999) {
            points[i] = to;
        } else if (x >= 1e-8) {
            // The first and the last segment lack a neighbour on one side, so their own end point
            // is used twice.
            points[i] = pointOnCatmullRom(
                controlPoints[segment == 0 ? 0 : segment - 1], from, to, controlPoints[std::min(segment + 2, last)], x);
        } else {
            points[i] = from;
        }
    }
    points.back() = controlPoints.back();
    out.swap(points);
    return true;
}

bool CreateBSpline(CurvePoints const& controlPoints, unsigned samples, CurvePoints& out)
{
    if (auto const result = resultWithoutCurve(controlPoints, 2, samples, out)) {
        return *result;
    }

    BSplineSpans const spans = distributeSamples(static_cast<unsigned>(controlPoints.size()), samples);
    CurvePoints points;
    points.reserve(samples);
    if (spans.startsWithControlPoint) {
        points.push_back(controlPoints.front());
    }
    for (std::size_t span = 0; span < spans.samples.size(); ++span) {
        std::array<Point, 4> spanPoints;
        std::size_t const count = controlPoints.size();
        std::ranges::transform(spanIndices(count, spans.samples.size(), span), spanPoints.begin(),
            [&](std::size_t index) { return controlPoints[index]; });

        unsigned const steps = spans.samples[span];
        // Starts at 1 when the first control point was added beforehand. t = 1 is left out, as it
        // is where the next span begins.
        for (unsigned j = spans.startsWithControlPoint ? 1 : 0; j < steps; ++j) {
            points.push_back(pointOnBSpline(spanPoints, static_cast<double>(j) / steps));
        }
    }
    points.front() = controlPoints.front();
    points.push_back(controlPoints.back());
    out.swap(points);
    return true;
}

bool CreateCurve(eCurveType type, CurvePoints const& controlPoints, unsigned samples, CurvePoints& out)
{
    // Any type other than the two named gets a Catmull-Rom spline, which refuses fewer than three
    // control points where the others accept two.
    switch (type) {
    case eBSpline:
        return CreateBSpline(controlPoints, samples, out);
    case eBezier:
        return CreateBezier(controlPoints, samples, out);
    default:
        return CreateCatmullRomSpline(controlPoints, samples, out);
    }
}

} // namespace QvMath

#include "kyl/math/geometry/CubicEdge.h"

#include <algorithm>
#include <cmath>

namespace kyl::Math {

using Algebra::GPointDouble;
using Algebra::GVector3;

// A third of the edge as the tangent plane sees it, and more the steeper the edge is: the polynomial fits circular
// arcs.
GVector3 CubicEdgeTangent(const GVector3& edge, const GVector3& normal) {
    const double height = Dot(edge, normal), c = std::abs(height) / edge.Length();
    const double stretch = 1.0 + c * (-double(0.077f) + c * (double(1.533f) + c * (-2.5 + c * double(3.2733f))));
    return stretch / 3.0 * (edge - height * normal);
}

double ComputeCurveSplitPoint(const GPointDouble& p0, const GPointDouble& p1, const GVector3& n0, const GVector3& n1,
                              GPointDouble* split, short samples) {
    const GVector3 edge = p1 - p0;
    const double length = edge.Length();
    if (length < Utility::s_AbsoluteAccuracySquare) {
        if (split) *split = p0 + 0.5 * edge;
        return 0.0;
    }

    const GVector3 first = CubicEdgeTangent(edge, n0), second = edge + CubicEdgeTangent(-edge, n1);
    const auto at = [&](double t) {  // relative to p0, where t is 0
        const double s = 1.0 - t;
        return 3.0 * t * s * (s * first + t * second) + t * t * t * edge;
    };
    const auto squareDeparture = [&](double t) { return Cross(at(t), edge / length).SquareLength(); };
    if (split) *split = p0 + at(0.5);

    const double start = std::abs(Dot(edge, n1)) > std::abs(Dot(edge, n0)) ? 0.5 : 0.0;
    double most = squareDeparture(0.5);
    for (int i = 1; i <= samples; ++i) most = std::max(most, squareDeparture(start + 0.5 * i / (samples + 1)));
    return most;
}

}  // namespace kyl::Math

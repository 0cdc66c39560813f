// Along each axis the line enters the cube's range at one place and leaves it at another. It meets the cube if it has
// entered all ranges before it leaves one. Else it is closest to the cube after it left a first range and before it
// entered the last one, which are ranges of two different axes; the third axis counts only outside its own range.
#include "kyl/math/geometry/BoxDistance.h"

namespace kyl::Math::Details {

namespace {

// Where on the line from "start", seen from the middle of the cube, a closest point lies.
double ClosestPlace(const GVector3& start, const GVector3& direction, double halfSize) {
    constexpr double never = std::numeric_limits<double>::infinity();
    const double o[3] = {start.x, start.y, start.z}, d[3] = {direction.x, direction.y, direction.z};
    double enter[3], leave[3];
    int left = 0, entered = 0;  // the axis whose range is left first, and the one whose range is entered last
    for (int i = 0; i < 3; ++i) {
        const double pace = 1.0 / d[i], middle = -o[i] * pace, half = halfSize * std::abs(pace);
        const bool moves = std::abs(d[i]) > 1e-100;
        enter[i] = moves ? middle - half : -never;
        leave[i] = moves ? middle + half : never;
        if (leave[i] < leave[left]) left = i;
        if (enter[i] > enter[entered]) entered = i;
    }
    if (!(enter[entered] > leave[left])) return enter[entered];  // so is NaN, for lines that are nowhere

    // The least sum of squared heights over the faces that count, each of them linear along the line.
    const auto face = [&](int i) { return std::copysign(halfSize, d[i]); };  // where the line leaves
    const double slope = d[left] * (o[left] - face(left)) + d[entered] * (o[entered] + face(entered));
    const double square = d[left] * d[left] + d[entered] * d[entered], t = -slope / square;
    const int third = 3 - left - entered;
    if (t >= enter[third] && t <= leave[third]) return t;
    const double height = t < enter[third] ? o[third] + face(third) : o[third] - face(third);
    return -(slope + d[third] * height) / (square + d[third] * d[third]);
}

double SquareFromCube(const GVector3& p, double halfSize) {
    const auto beyond = [halfSize](double x) { return std::max(std::abs(x) - halfSize, 0.0); };
    return GVector3(beyond(p.x), beyond(p.y), beyond(p.z)).SquareLength();
}

}  // namespace

double SquareDistLineBox(const GPointDouble& onLine, const GVector3& direction, const GPointDouble& centre,
                         double halfSize) {
    const GVector3 start = onLine - centre;
    return SquareFromCube(start + ClosestPlace(start, direction, halfSize) * direction, halfSize);
}

double SquareDistSegmentBox(const GPointDouble& middle, const GVector3& direction, double halfLength,
                            const GPointDouble& centre, double halfSize) {
    const GVector3 start = middle - centre;
    const double t = std::clamp(ClosestPlace(start, direction, halfSize), -halfLength, halfLength);
    return SquareFromCube(start + t * direction, halfSize);
}

}  // namespace kyl::Math::Details

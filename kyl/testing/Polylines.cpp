/*
 * Builds polylines from computed corners and measures them by plain loops over their points.
 * Rectangles, circles and stars all end in Polygon, which closes the line, while Curve leaves its
 * line as the points make it.
 */
#include "kyl/testing/Polylines.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/math/GVector3.h"

namespace kyl::Testing::Polylines {
namespace {

// Corners at even angles from the x axis on, at the two radii in turn.
Multiline Round(int corners, double even, double odd, const GPointDouble& centre) {
    std::vector<GPointDouble> points;
    for (int i = 0; i < corners; ++i) {
        // Stops one step short of the full turn, as Polygon closes the line: 4 corners lie at 0,
        // 90, 180 and 270 degrees.
        const double angle = 2.0 * std::numbers::pi * i / corners;
        points.push_back(centre + GVector3(std::cos(angle), std::sin(angle), 0.0) * (i % 2 ? odd : even));
    }
    return Polygon(points);
}

}  // namespace

Multiline Polygon(const std::vector<GPointDouble>& corners) {
    Multiline line(corners);
    line.Close();
    return line;
}

Multiline Rectangle(double width, double height, const GPointDouble& lowest) {
    const GVector3 x(width, 0, 0), y(0, height, 0);
    return Polygon({lowest, lowest + x, lowest + x + y, lowest + y});
}

Multiline Circle(double radius, int sides, const GPointDouble& centre) { return Round(sides, radius, radius, centre); }

Multiline Star(int tips, double outer, double inner, const GPointDouble& centre) {
    return Round(2 * tips, outer, inner, centre);
}

Multiline Curve(int segments, const std::function<GPointDouble(double)>& point) {
    std::vector<GPointDouble> points;
    // Both ends count, so 4 segments give 5 points. At least one segment is needed, or the
    // division is 0 / 0.
    for (int i = 0; i <= segments; ++i) points.push_back(point(double(i) / segments));
    return Multiline(points);
}

double AreaFromAbove(const Multiline& closed) {
    double area = 0.0;
    // Signed triangles fan out from the first point, so the surplus cancels out in concave shapes.
    // A 2 by 1 rectangle gives 1 + 1, and a last point that repeats the first adds 0.
    for (unsigned i = 2; i < closed.GetPointCount(); ++i)
        area += 0.5 * Cross(closed[i - 1] - closed[0], closed[i] - closed[0]).z;
    return area;
}

double DistanceTo(const Multiline& line, const GPointDouble& p) {
    double distance = std::numeric_limits<double>::infinity();
    for (unsigned i = 0; i < line.GetPointCount(); ++i) {
        // The first point is paired with itself, so a line of a single point has a distance too.
        const GVector3 segment = line[i > 0 ? i - 1 : 0] - line[i], toPoint = p - line[i];
        const double square = Dot(segment, segment);
        // Clamped to stay between the ends; a segment without length would divide by zero.
        const double along = square > 0.0 ? std::clamp(Dot(toPoint, segment) / square, 0.0, 1.0) : 0.0;
        distance = std::min(distance, (toPoint - segment * along).Length());
    }
    return distance;
}

}  // namespace kyl::Testing::Polylines

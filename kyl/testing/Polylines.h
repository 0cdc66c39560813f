// Polylines with known answers. Closed ones run counter-clockwise, seen from above.
#pragma once

#include <functional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Testing::Polylines {

Multiline Polygon(const std::vector<GPointDouble>& corners);  // closed, through these in their order
Multiline Rectangle(double width, double height, const GPointDouble& lowest = {});       // starts at the lowest corner
Multiline Circle(double radius = 1.0, int sides = 64, const GPointDouble& centre = {});  // corners on the circle
Multiline Star(int tips, double outer, double inner, const GPointDouble& centre = {});   // concave: 2 * tips sides
// The points of a function at even steps from 0 to 1. Closed when it ends where it began.
Multiline Curve(int segments, const std::function<GPointDouble(double t)>& point);

double AreaFromAbove(const Multiline& closed);                    // negative when it runs clockwise
double DistanceTo(const Multiline& line, const GPointDouble& p);  // from the nearest segment; infinite without a point

}  // namespace kyl::Testing::Polylines

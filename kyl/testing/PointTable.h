// Points in the kind of table that the fits of features take.
//
//     PointTable points{{0, 0, 0}, {2, 0, 0}};
//     const FSphere sphere(points);
#pragma once

#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Testing {

class PointTable : public Collection::TableSimpleDOf<Math::Algebra::GPointDouble> {
public:
    using Point = Math::Algebra::GPointDouble;

    explicit PointTable(const std::vector<Point>& points) {
        for (const Point& p : points) Add(new Point(p));
    }
    PointTable(std::initializer_list<Point> points) : PointTable(std::vector(points)) {}
};

}  // namespace kyl::Testing

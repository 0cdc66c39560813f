// Two corners and the distance from them, for trees that keep a box in each node. GBBox is the box of callers.
#pragma once

#include <algorithm>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Partition {

struct PlainBox {
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;

    GPointDouble Low{2e100, 2e100, 2e100}, High{-2e100, -2e100, -2e100};  // nothing

    static PlainBox Around(const GPointDouble& a, const GPointDouble& b) {
        PlainBox box{a, a};
        box.Add(b);
        return box;
    }
    void Add(const GPointDouble& p) { p.BoundingBox_Update(Low, High); }  // a NaN changes nothing
    void Add(const PlainBox& other) {
        Low = {std::min(Low.x, other.Low.x), std::min(Low.y, other.Low.y), std::min(Low.z, other.Low.z)};
        High = {std::max(High.x, other.High.x), std::max(High.y, other.High.y), std::max(High.z, other.High.z)};
    }

    double GetSide() const { return (High - Low).MaxAbs(); }
    double SquareDistanceTo(const PlainBox& other) const {
        const auto gap = [&](int a) { return std::max({Low[a] - other.High[a], other.Low[a] - High[a], 0.0}); };
        return GVector3(gap(0), gap(1), gap(2)).SquareLength();
    }
    double SquareDistanceTo(const GPointDouble& p) const { return SquareDistanceTo(PlainBox{p, p}); }
    bool Surrounds(const PlainBox& other, double margin) const {
        const GVector3 below = other.Low - Low, above = High - other.High;
        return std::min({below.x, below.y, below.z, above.x, above.y, above.z}) > margin;
    }
};

}  // namespace kyl::Partition

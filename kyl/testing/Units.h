// Tells whether the unit of length matters to some work on a mesh.
//
//     ExpectSameInAnyUnit(mesh, [](Mesh part, double unit) {
//         Smooth(part, 0.1 * unit);
//         return VerticesOf(part);
//     });
//
// The part comes in its own unit, and in others that are powers of two. That rounds nothing, so the results must agree.
// Where they don't, the work compares a length with a number of its own.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Tolerances.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Testing {

using WorkInUnit = std::function<std::vector<GPointDouble>(Mesh part, double unit)>;

inline std::vector<GPointDouble> ResultInUnit(const GPolyhedron& mesh, double unit, const WorkInUnit& work) {
    std::vector<GPointDouble> points =
        work(Shapes::Mapped(mesh, [&](const GPointDouble& p) { return p * unit; }), unit);
    for (GPointDouble& p : points) p *= 1.0 / unit;
    return points;
}

// The absolute accuracy is a length, too.
inline void ExpectSameInAnyUnit(const GPolyhedron& mesh, const WorkInUnit& work) {
    const std::vector<GPointDouble> expected = ResultInUnit(mesh, 1.0, work);
    for (const double unit : {1.0 / 1024.0, 1024.0}) {
        const Math::Utility::ScopeChangeAbsoluteAccuracy accuracy(unit * Math::Utility::s_AbsoluteAccuracy);
        EXPECT_TRUE(ResultInUnit(mesh, unit, work) == expected) << "in a unit of " << unit;
    }
}

// For work that stays exact in small parts though the absolute accuracy is as it is. The mesh is less than 5 wide.
inline void ExpectSameWhenSmall(const GPolyhedron& mesh, const WorkInUnit& work) {
    EXPECT_TRUE(ResultInUnit(mesh, 1.0 / 4096.0, work) == ResultInUnit(mesh, 1.0, work));
}

}  // namespace kyl::Testing

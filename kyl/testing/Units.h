// Tells whether the unit of length matters to some work on a mesh.
//
//     ExpectSameInAnyUnit(mesh, [](Mesh part, double unit) {
//         Smooth(part, 0.1 * unit);
//         return VerticesOf(part);
//     });
//
// The part comes in its own unit, and in units that are powers of two, with the absolute accuracy to match. That
// rounds nothing, so the results must agree. Where they don't, the work compares a length with a number of its own.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Tolerances.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Testing {

inline void ExpectSameInAnyUnit(const GPolyhedron& mesh,
                                const std::function<std::vector<GPointDouble>(Mesh part, double unit)>& work) {
    const auto inUnit = [&](double unit) {
        const Math::Utility::ScopeChangeAbsoluteAccuracy accuracy(unit * Math::Utility::s_AbsoluteAccuracy);
        std::vector<GPointDouble> points =
            work(Shapes::Mapped(mesh, [&](const GPointDouble& p) { return p * unit; }), unit);
        for (GPointDouble& p : points) p = p * (1.0 / unit);
        return points;
    };
    const std::vector<GPointDouble> expected = inUnit(1.0);
    for (const double unit : {1.0 / 1024.0, 1024.0}) EXPECT_TRUE(inUnit(unit) == expected) << "in a unit of " << unit;
}

}  // namespace kyl::Testing

// Meshes and points in the form in which the remesher's solver takes them.
#pragma once

#include <gtest/gtest.h>

#include <ostream>

#include "kyl/algo/fieldremesher/Algorithm_internal.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::FieldRemesher {
// It has to be in the namespace of Vector3f, where GoogleTest finds it by the argument's type.
inline void PrintTo(const Vector3f& v, std::ostream* out) { *out << "(" << v.x << ", " << v.y << ", " << v.z << ")"; }
}  // namespace kyl::Algo::FieldRemesher

namespace kyl::Testing::FloatMeshes {

using namespace Algo::FieldRemesher;

constexpr Vector3f Up{0, 0, 1};

// All normals point up.
inline InputMatrices From(const std::vector<GPointDouble>& points) {
    InputMatrices input;
    // Less the origin, a point becomes the vector that ToFloat takes.
    for (const GPointDouble& p : points) input.V.push_back(ToFloat(p - GPointDouble()));
    for (const Vector3f& p : input.V) expand_box(input.BoundingBox, p);
    input.N.assign(points.size(), Up);
    return input;
}

inline InputMatrices From(const GPolyhedron& mesh) {
    const auto [points, triangles] = Shapes::ToArrays(mesh);
    // The normals come from the overload for points, so they point up even where the surface is
    // steep or faces down.
    InputMatrices input = From(points);
    for (const auto& [a, b, c] : triangles) input.F.appendCol({a, b, c});
    return input;
}

inline testing::AssertionResult IsNear(const Vector3f& actual, const Vector3f& expected, float tolerance = 1e-5f) {
    // A distance that is not a number fails too, since the comparison is then false.
    if ((actual - expected).norm() <= tolerance) return testing::AssertionSuccess();
    // Prints through PrintTo above, so a failure shows coordinates.
    return testing::AssertionFailure() << testing::PrintToString(actual) << " isn't "
                                       << testing::PrintToString(expected);
}

}  // namespace kyl::Testing::FloatMeshes

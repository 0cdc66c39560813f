/*
 * Puts shapes of awkward size or place through both discretizers and checks the exit code, whether
 * anything comes out, and that the numbers in it are sound. One table of cases feeds both tests.
 * Each test builds its shapes from a row and asks for every shape twice, once by a number of
 * points and once by a deviation.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/feature/DiscretizeToMesh.h"
#include "kyl/data/feature/DiscretizeToMultiline.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Algo::Feature {
namespace {

using namespace Data::Feature;
using namespace Testing;

// Unit vectors at right angles, as 1*2 - 2*1 + 3*0 = 0, so Across can serve as a direction within
// the plane that has Axis as its normal.
const GVector3 Axis = GVector3(1, 2, 3).Normalized(), Across = GVector3(2, -1, 0).Normalized();

const struct {
    const char* Name;
    GPointDouble Centre;
    double Size;
    // Rows that leave this out expect success. A size of 0 is among them: it is valid input,
    // though nothing comes of it.
    bool IsValid = true;
} Cases[] = {
    {"no size", {1, 2, 3}, 0.0},
    {"tiny", {}, 1e-3},
    {"huge", {}, 1e6},
    {"map coordinates", HardInput::MapOrigin, 1.0},
    {"centre not a number", {1, NAN, 3}, 1.0, false},
    {"size not a number", {}, NAN, false},
    {"infinite", {}, INFINITY, false},
};

TEST(HardFeatures, DiscretizeToMesh) {
    for (const auto& [name, centre, size, isValid] : Cases) {
        const FCone cone(centre, Axis, size, 0.0, size);
        const FCylinder cylinder(centre, Axis, size, size);
        const FPlane plane(centre, Axis, Across, size, size);
        const FSphere sphere(centre, size);
        for (const DiscretizeToMesh::Shape& shape :
             std::initializer_list<DiscretizeToMesh::Shape>{&cone, &cylinder, &plane, &sphere}) {
            // The brackets join the text to a std::string first; "name" and the literal are both
            // plain pointers and can't be added.
            SCOPED_TRACE(name + (", shape " + std::to_string(shape.index())));
            // The deviation grows with the shape, so the huge one isn't cut into ever more facets:
            // 0.05 * 1e6 allows 50000.
            for (const auto& [mesh, code] : {DiscretizeToMesh::Compute({.Feature = shape, .NumberOfPoints = 100}),
                                             DiscretizeToMesh::Compute({.Feature = shape, .Deviation = 0.05 * size})}) {
                EXPECT_EQ(code,
                          isValid ? DiscretizeToMesh::ExitCode::Success : DiscretizeToMesh::ExitCode::InvalidInput);
                EXPECT_EQ(mesh.IsEmpty(), !isValid || size == 0.0);
                ExpectSound(mesh);
            }
        }
    }
}

TEST(HardFeatures, DiscretizeToMultiline) {
    using Discretize = DiscretizeToMultiline;
    for (const auto& [name, centre, size, isValid] : Cases) {
        const FCircle circle(centre, Axis, size);
        const FLine line(centre, Axis, size);
        const FRegularPolygon polygon(centre, Axis, Across, 5, size);
        const FRoundSlot round(centre, Axis, Across, 2.0 * size, size);
        const FSquareSlot square(centre, Axis, Across, 2.0 * size, size);
        for (const Discretize::Curve& curve :
             std::initializer_list<Discretize::Curve>{&circle, &line, &polygon, &round, &square}) {
            SCOPED_TRACE(name + (", curve " + std::to_string(curve.index())));
            for (const auto& [outline, code] : {Discretize::Compute({.Feature = curve, .NumberOfPoints = 20}),
                                                Discretize::Compute({.Feature = curve, .Deviation = 0.01 * size})}) {
                EXPECT_EQ(code, isValid ? Discretize::ExitCode::Success : Discretize::ExitCode::InvalidInput);
                // A curve without size may give one point or none; both pass.
                EXPECT_EQ(outline.GetPointCount() > 1, isValid && size > 0.0);
                EXPECT_TRUE(IsFinite(outline.Convert()));
            }
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Feature

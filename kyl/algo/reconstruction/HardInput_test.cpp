/*
 * Runs the ways of building a mesh over awkward meshes and lines, such as empty, degenerate or not
 * finite ones, with their options combined. OnHardMeshes and OnHardLines call a test's function
 * for each case, and the HardCase tells which one it is and how large. A test names the cases that
 * are not held to success; apart from these, the code must be Success, or one the test accepts.
 * Whatever mesh comes out is then checked for being sound.
 */
#include <gtest/gtest.h>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/algo/reconstruction/FillContours.h"
#include "kyl/algo/reconstruction/MeshFromContours.h"
#include "kyl/algo/reconstruction/MeshFromMultilines.h"
#include "kyl/algo/reconstruction/MultilineExtrusionAlongPath.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;

TEST(HardMeshes, CreateMesh) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [points, triangles] = Shapes::ToArrays(mesh.Convert());
        std::vector<unsigned> indices;
        for (const auto& corners : triangles) indices.insert(indices.end(), corners.begin(), corners.end());
        // Bit 1 is the repair and bit 2 the merging, so 3 asks for both.
        for (const int options : {0, 1, 2, 3}) {
            SCOPED_TRACE(options);
            const bool repair = options & 1, merge = options & 2;
            const auto [made, code] = CreateMesh::Compute({points, indices, false, repair, merge});
            c.Succeeds(code == CreateMesh::ExitCode::Success, {"empty"});
            // Triangles that are turned against each other become neighbours all the same: it takes the repair to
            // orient them.
            if (repair || !c.Is({"turned and doubled", "turned neighbours"}))
                ExpectSound(made, repair ? 0 : c.doubledEdges);
            // Without the repair no triangle may get lost, even if vertices are merged. With it,
            // the named cases may change their count, since mending them can take triangles away
            // or add some.
            if (!repair || !c.Is({"no area", "edge of three", "pinched vertex", "turned and doubled"})) {
                EXPECT_EQ(made.GetTriangleCount(), mesh.GetTriangleCount());
            }
        }
    });
}

TEST(HardMeshes, FillContours) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        if (c.Is({"turned neighbours"})) return;  // nothing to fill
        const auto contours = Extraction::ExtractMeshAllFreeContour::Compute({mesh}).Output.Contours;
        // Four switches, one for each bit: 5, for example, fills in a plane first and with a
        // tension, but neither stops at intersections nor forces anything.
        for (int options = 0; options < 16; ++options) {
            SCOPED_TRACE(options);
            // Each round needs a mesh of its own, because filling changes it in place, while the
            // contours come from the untouched one.
            Mesh filled = mesh.Clone();
            filled.Convert().UpdateCompressedNormal(GPolyhedron::NormalUpdate::Vertices);
            FillContours::InOut inOut{&filled};
            const auto result = FillContours::Compute({.Contours = contours,
                                                       .IsFilling2D = bool(options & 1),
                                                       .StopIfIntersection = bool(options & 2),
                                                       .Tension = options & 4 ? 1.0 : 0.0,
                                                       .ForceFilling = bool(options & 8)},
                                                      inOut);
            // HoleFailed is accepted, and a hole may stay open: on such meshes it only matters
            // that nothing goes wrong unexpectedly.
            EXPECT_NE(result.ExitCode, FillContours::ExitCode::UnexpectedError);
            ExpectSound(filled, c.doubledEdges > 0 ? SIZE_MAX : 0);  // borders along doubled edges get more of them
            // The original vertices must still lie on the filled mesh: filling may add to it, but
            // not move or lose what was there.
            EXPECT_LE(FarthestFrom(filled, VerticesOf(mesh)), 1e-9);
        }
    });
}

TEST(HardLines, MeshFromMultilines) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        Multiline above = line.Clone();
        // The shift grows with the size of the case, so that tiny and huge lines get a band of the
        // same proportions.
        above.Translate(GVector3(0.1, 0.2, 1.0) * c.size);
        const auto [output, code] = MeshFromMultilines::Compute({{line, above}, true});
        // The mesh is checked only where the case succeeded; the named ones may be refused.
        if (c.Succeeds(code == MeshFromMultilines::ExitCode::Success, {"empty", "one point", "not finite"}))
            ExpectSound(output.OutputMesh);
    });
}

TEST(HardLines, MeshFromContours) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        Multiline above = line.Clone();
        above.Translate(GVector3(0.1, 0.2, 1.0) * c.size);
        // Each line meets a shifted copy of itself, which runs alike, and then a circle that has
        // no regard for its shape.
        for (const Multiline& other : {above, Polylines::Circle(c.size, 7, c.At(0, 0, 2))}) {
            for (const int options : {0, 1, 2, 3}) {
                SCOPED_TRACE(options);
                const auto [output, code] =
                    MeshFromContours::Compute({{line, other}, bool(options & 1), bool(options & 2)});
                EXPECT_NE(code, MeshFromContours::ExitCode::UnexpectedError);
                // With all points equal either outcome will do, but the checks before and after
                // this still hold.
                if (!c.Is({"all equal"}))
                    c.Succeeds(code == MeshFromContours::ExitCode::Success, {"empty", "one point", "not finite"});
                // Outside the condition, so that a refused input must give a sound mesh, too, if
                // only an empty one.
                ExpectSound(output.OutputMesh);
            }
        }
    });
}

TEST(HardLines, MultilineExtrusionAlongPath) {
    using Extrusion = MultilineExtrusionAlongPath;
    OnHardLines([](Multiline& line, const HardCase& c) {
        // The hard line plays both parts: first as the path of a plain ring, then as the profile
        // that is drawn along a plain bend.
        const Multiline ring = Polylines::Circle(0.1 * c.size, 5, c.origin);
        const Multiline bend{c.origin, c.At(0, 0, 2), c.At(1, 0, 4)};
        for (const int options : {0, 1, 2, 3}) {
            SCOPED_TRACE(options);
            const bool closed = options & 1, turns = options & 2;
            for (const auto& [mesh, code] :
                 {Extrusion::Compute({ring, line, closed, turns}), Extrusion::Compute({line, bend, closed, turns})}) {
                // Comes before the exception for equal points, so that those cases have to give a
                // sound mesh as well.
                ExpectSound(mesh);
                if (c.Is({"all equal"})) continue;
                // NotClosed counts as an answer, too, as closing is asked for with lines that may
                // not allow it.
                c.Succeeds(code == Extrusion::ExitCode::Success || code == Extrusion::ExitCode::NotClosed,
                           {"empty", "one point", "not finite"});
            }
        }
        // Ring and bend are harmless here, and the hard line comes in only as the last argument.
        // Whatever it is like, even empty or not finite, a solid must come out.
        ExpectSolid(Extrusion::Compute({ring, bend, true, true, {}, {}, line}).Output);
    });
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction

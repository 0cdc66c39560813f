/*
 * Runs the extractions of free contours and of the closest vertex on awkward meshes and lines, and
 * compares their results with each other or with a plain count or search over the same data.
 */
#include <gtest/gtest.h>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/extraction/contour/ExtractMeshClosestContour.h"
#include "kyl/algo/extraction/contour/ExtractMeshSingleFreeContour.h"
#include "kyl/data/line/ExtractMultilineClosestVertex.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;

TEST(HardMeshes, FreeContours) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [all, code] = ExtractMeshAllFreeContour::Compute({mesh});
        c.Succeeds(code == ExtractMeshAllFreeContour::ExitCode::Success, {"empty"});
        std::size_t segments = 0;
        for (const Multiline& contour : all.Contours) {
            EXPECT_TRUE(contour.IsClosed());
            // A closed contour has its first point twice, so a triangle's 4 points make 3
            // segments. The sum over the contours must be the number of free edges.
            segments += contour.GetPointCount() - 1;
        }
        EXPECT_EQ(segments, CountFreeEdges(mesh));
        EXPECT_EQ(ExtractMeshClosestContour::Compute({mesh, c.At(0.3, 0.2, 0.1)}).ExitCode ==
                      ExtractMeshClosestContour::ExitCode::Success,
                  segments > 0);

        // A walk may mend links and so change the mesh, hence these runs come after the counts
        // above.
        for (Triangle* const t : mesh.Convert().Triangles) {
            using enum ExtractMeshSingleFreeContour::ExitCode;
            const bool isInside = t->Neighbor[0] && t->Neighbor[1] && t->Neighbor[2];
            EXPECT_EQ(ExtractMeshSingleFreeContour::Compute({t}).ExitCode, isInside ? NoFreeEdge : Success);
        }
    });
}

TEST(HardLines, ClosestVertex) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        const GPointDouble p = c.At(-0.3, -0.9, 0.1);
        const auto [output, code] = ExtractMultilineClosestVertex::Compute({line, p});
        if (!c.Succeeds(code == ExtractMultilineClosestVertex::ExitCode::Success, {"empty"})) return;
        EXPECT_TRUE(IsFinite(line[output.VertexIndex]));
        // Distances that are NaN compare false, so other vertices that aren't finite pass here.
        for (const GPointDouble& other : line)
            EXPECT_FALSE((other - p).Length() < (line[output.VertexIndex] - p).Length());
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction

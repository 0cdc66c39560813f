#include "kyl/algo/analysis/GeodesicDistance.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Analysis {
namespace {

using namespace Testing;
using ExitCode = GeodesicDistance::ExitCode;

TEST(GeodesicDistance, CrossesTrianglesOfAnyShape) {
    // Each surface is a plane one, bent without stretching.
    const struct {
        const char* name;
        GPointDouble (*flat)(double u, double v);
        bool isRolled;
    } cases[] = {
        {"right angles", [](double u, double v) { return GPointDouble(u, v, 0); }, false},
        {"leaning right", [](double u, double v) { return GPointDouble(u + 0.8 * v, v, 0); }, false},
        {"leaning left", [](double u, double v) { return GPointDouble(u - 0.8 * v, v, 0); }, false},
        {"rolled up", [](double u, double v) { return GPointDouble(u, v, 0); }, true},
    };
    for (const auto& [name, flat, isRolled] : cases) {
        SCOPED_TRACE(name);
        const GPolyhedron plane = Shapes::Patch(40, 40, flat);
        const Mesh mesh = Shapes::Mapped(plane, [isRolled](const GPointDouble& p) {
            return isRolled ? GPointDouble(0.2 * std::cos(5 * p.x), p.y, 0.2 * std::sin(5 * p.x)) : p;
        });
        const auto [output, code] = GeodesicDistance::Compute({mesh, {0}});
        ASSERT_EQ(code, ExitCode::Success);
        for (const MeshVertex* const v : plane.Vertices) {
            const double exact = (v->Position - plane.Vertices[0]->Position).Length();
            ASSERT_NEAR(output.Distances[v->TableIndex], exact, std::max(0.03 * exact, 0.02));
        }
    }
}

TEST(GeodesicDistance, SharesASphereBetweenItsStarts) {
    const Mesh ball = Shapes::Sphere(4);
    const std::vector<std::uint32_t> starts = {0, 7, 0};
    const auto [output, code] = GeodesicDistance::Compute({ball, starts});
    ASSERT_EQ(code, ExitCode::Success);
    for (const MeshVertex* const v : ball.GetVertices()) {
        const auto arcTo = [&](std::uint32_t start) {
            return 2.0 * std::asin(std::min(1.0, 0.5 * (v->Position - ball.GetVertex(start).Position).Length()));
        };
        const double exact = std::min(arcTo(0), arcTo(7));
        ASSERT_NEAR(output.Distances[v->TableIndex], exact, 0.04);
        ASSERT_NEAR(arcTo(output.NearestStartVertices[v->TableIndex]), exact, 0.1);
    }
}

TEST(GeodesicDistance, RefusesWrongStartsAndMarksLooseVertices) {
    Mesh mesh = Shapes::Sheet(3, 3);
    EXPECT_EQ(GeodesicDistance::Compute({mesh, {}}).ExitCode, ExitCode::InvalidStartVertices);
    EXPECT_EQ(GeodesicDistance::Compute({mesh, {0, 16}}).ExitCode, ExitCode::InvalidStartVertices);

    mesh.Convert().Vertices.RecordNewElm(new MeshVertex(9.0, 9.0, 9.0));
    const auto [output, code] = GeodesicDistance::Compute({mesh, {0}});
    ASSERT_EQ(code, ExitCode::Success);
    EXPECT_EQ(output.Distances[16], GeodesicDistance::UnreachedDistance);
    EXPECT_EQ(output.NearestStartVertices[16], GeodesicDistance::UnreachedMark);
    EXPECT_LT(output.Distances[15], 5.0);
}

TEST(GeodesicDistance, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [output, code] = GeodesicDistance::Compute({mesh, {0}});
        ASSERT_EQ(code == ExitCode::Success, mesh.CountPieces(false) == 1 && !c.Is({"turned neighbours"}));
        if (code != ExitCode::Success) return;
        for (const MeshVertex* const v : mesh.GetVertices()) {
            EXPECT_GE(output.Distances[v->TableIndex], 0.9 * (v->Position - mesh.GetVertex(0).Position).Length());
            EXPECT_LT(output.Distances[v->TableIndex], 12.0 * c.size);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Analysis

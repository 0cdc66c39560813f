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
        {"nearly flat", [](double u, double v) { return GPointDouble(u + 3.0 * v, v, 0); }, false},
        {"long and thin", [](double u, double v) { return GPointDouble(u, 0.05 * v, 0); }, false},
        {"rolled up", [](double u, double v) { return GPointDouble(u, v, 0); }, true},
    };
    for (const auto& [name, flat, isRolled] : cases) {
        SCOPED_TRACE(name);
        const GPolyhedron plane = Shapes::Patch(40, 40, flat);
        const Mesh mesh = Shapes::Mapped(plane, [isRolled](const GPointDouble& p) {
            return isRolled ? GPointDouble(0.2 * std::cos(5 * p.x), p.y, 0.2 * std::sin(5 * p.x)) : p;
        });
        for (const std::uint32_t start : {0u, 800u}) {
            const auto [output, code] = GeodesicDistance::Compute({mesh, {start}});
            ASSERT_EQ(code, ExitCode::Success);
            for (const MeshVertex* const v : plane.Vertices) {
                const double exact = (v->Position - plane.Vertices[start]->Position).Length();
                ASSERT_NEAR(output.Distances[v->TableIndex], exact, isRolled ? 0.002 * exact : 1e-6);
            }
        }
    }
}

TEST(GeodesicDistance, IsAboutThatToTheNearestOfManyStarts) {
    const auto equilateral = [](double u, double v) { return GPointDouble(u + 0.5 * v, std::sqrt(0.75) * v, 0); };
    const GPolyhedron plane = Shapes::Patch(40, 40, equilateral);
    const std::vector<std::uint32_t> line{800, 801, 802, 803, 804, 805};
    const auto [output, code] = GeodesicDistance::Compute({Mesh(GPolyhedron(plane)), line});
    ASSERT_EQ(code, ExitCode::Success);
    for (const MeshVertex* const v : plane.Vertices) {
        double exact = HUGE_VAL;
        for (const std::uint32_t start : line)
            exact = std::min(exact, (v->Position - plane.Vertices[start]->Position).Length());
        ASSERT_GE(output.Distances[v->TableIndex], 0.96 * exact) << v->TableIndex;
        ASSERT_LE(output.Distances[v->TableIndex], 1.08 * exact) << v->TableIndex;
    }
}

// The ways to the far corner of a cube come from two sides.
TEST(GeodesicDistance, TakesNoShortcutWhereWaysMeet) {
    const Mesh cube = Shapes::Cube();
    const auto [output, code] = GeodesicDistance::Compute({cube, {0}});
    ASSERT_EQ(code, ExitCode::Success);
    for (const MeshVertex* const v : cube.GetVertices()) {
        const double squared = (v->Position - cube.GetVertex(0).Position).SquareLength();
        const double exact = std::sqrt(squared > 2.5 ? 5.0 : squared);
        EXPECT_NEAR(output.Distances[v->TableIndex], exact, 0.06 * exact);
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

// Long, thin triangles hold fronts up; and where a hole touches another, the fan of one triangle isn't the whole
// vertex.
TEST(GeodesicDistance, NoWayIsLongerThanAlongTheEdges) {
    Shapes::Arrays pinched = Shapes::ToArrays(Shapes::Sheet(4, 4));
    std::erase_if(pinched.triangles, [&](const auto& t) {
        const GPointDouble middle = (pinched.points[t[0]] + pinched.points[t[1]] + pinched.points[t[2]]) / 3.0;
        return std::floor(middle.x) == std::floor(middle.y) && std::abs(middle.x - 2.0) < 1.0;
    });
    const struct {
        const char* name;
        GPolyhedron mesh;
        std::uint32_t start;
    } cases[] = {
        {"thin", Shapes::Patch(40, 40, [](double u, double v) { return GPointDouble(u + 3 * v, v, 0); }), 800},
        {"fronts out of order",
         Shapes::Mapped(Shapes::Sphere(3), [](const GPointDouble& p) { return GPointDouble(20.0 * p.x, p.y, p.z); }),
         191},
        {"touching holes", Shapes::FromArrays(pinched.points, pinched.triangles), 12},
    };
    for (const auto& [name, polyhedron, start] : cases) {
        SCOPED_TRACE(name);
        const Mesh mesh{GPolyhedron(polyhedron)};
        const auto [output, code] = GeodesicDistance::Compute({mesh, {start}});
        ASSERT_EQ(code, ExitCode::Success);
        double sum = 0.0, straight = 0.0;
        for (const Triangle* const t : mesh.GetTriangles()) {
            for (int k = 0; k < 3; ++k) {
                const int next = (k + 1) % 3;
                const double a = output.Distances[t->Vertex[k]->TableIndex];
                EXPECT_LE(std::abs(a - output.Distances[t->Vertex[next]->TableIndex]),
                          (t->Corner(next) - t->Corner(k)).Length() + 1e-9);
                sum += a, straight += (t->Corner(k) - mesh.GetVertex(start).Position).Length();
            }
        }
        EXPECT_LT(sum, 1.1 * straight);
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

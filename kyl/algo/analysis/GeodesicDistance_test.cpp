/*
 * Checks distances along a surface against values known in other ways: lengths on a plane before
 * it is bent, lines over the unfolded faces of boxes, arcs of a sphere, the same surface in
 * smaller triangles, and bounds from edges and straight lines. A test builds a mesh, computes from
 * one or more start vertices, checks the exit code and then goes through the output vertex by
 * vertex. Results are matched by table index, so a shape that is mapped, split or copied must keep
 * the order of its vertices.
 */
#include "kyl/algo/analysis/GeodesicDistance.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>

#include "kyl/testing/HardInput.h"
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
        {"in map coordinates", [](double u, double v) { return HardInput::MapOrigin + GVector3(8 * u, 8 * v, 0); },
         false},
    };
    for (const auto& [name, flat, isRolled] : cases) {
        SCOPED_TRACE(name);
        const GPolyhedron plane = Shapes::Patch(40, 40, flat);
        // Radius 0.2 times angle 5x is an arc of length x, so rolling stretches nothing: a step of
        // 0.1 in x turns by 0.5 radians, and 0.2 * 0.5 is 0.1 again. Lengths measured on the plane
        // therefore stay the exact answers.
        const Mesh mesh = Shapes::Mapped(plane, [isRolled](const GPointDouble& p) {
            return isRolled ? GPointDouble(0.2 * std::cos(5 * p.x), p.y, 0.2 * std::sin(5 * p.x)) : p;
        });
        for (const std::uint32_t start : {0u, 800u}) {
            // Input only refers to the mesh and the list. The temporary list lives to the end of
            // this statement, and the output owns its vectors.
            const auto [output, code] = GeodesicDistance::Compute({mesh, {start}});
            ASSERT_EQ(code, ExitCode::Success);
            for (const MeshVertex* const v : plane.Vertices) {
                const double exact = (v->Position - plane.Vertices[start]->Position).Length();
                // Flat triangles cut the arcs of the roll a little short, hence the relative
                // tolerance. It is 0 at the start vertex, whose distance must then be exactly 0.
                ASSERT_NEAR(output.Distances[v->TableIndex], exact, isRolled ? 0.002 * exact : 1e-6);
            }
        }
    }
}

TEST(GeodesicDistance, IsAboutThatToTheNearestOfManyStarts) {
    // Steps of 1 in u and in v both have length 1, since 0.25 + 0.75 = 1, and lie 60 degrees
    // apart.
    const auto equilateral = [](double u, double v) { return GPointDouble(u + 0.5 * v, std::sqrt(0.75) * v, 0); };
    const GPolyhedron plane = Shapes::Patch(40, 40, equilateral);
    const std::vector<std::uint32_t> line{800, 801, 802, 803, 804, 805};
    // The mesh takes a copy, because the positions in the plane are still read below.
    const auto [output, code] = GeodesicDistance::Compute({Mesh(GPolyhedron(plane)), line});
    ASSERT_EQ(code, ExitCode::Success);
    for (const MeshVertex* const v : plane.Vertices) {
        double exact = HUGE_VAL;
        for (const std::uint32_t start : line)
            exact = std::min(exact, (v->Position - plane.Vertices[start]->Position).Length());
        // An exact 0.5 allows 0.48 to 0.54. At a start both bounds are 0, so nothing but 0 passes.
        ASSERT_GE(output.Distances[v->TableIndex], 0.96 * exact) << v->TableIndex;
        ASSERT_LE(output.Distances[v->TableIndex], 1.08 * exact) << v->TableIndex;
    }
}

// Ways to one place come over several faces, and the shortest may cross a face that has neither of its ends.
TEST(GeodesicDistance, IsExactOnBoxes) {
    const struct {
        GVector3 size;
        GPointDouble from, to;
        // The straight line over unfolded faces. For the first case it goes 0.5 across and 1 + 0.5
        // up the side and over the top: 0.25 + 2.25 = 2.5. For the third, (1 + 2)² + 4² = 25. For
        // the last, 1 + 30 + 1 = 32 along and 6 + 12 + 6 = 24 across give 40.
        double exact;
    } cases[] = {
        {{1, 1, 1}, {1, 0, 0}, {0.5, 0.5, 1}, std::sqrt(2.5)},
        {{1, 1, 1}, {0, 0, 0}, {1, 1, 1}, std::sqrt(5.0)},
        {{1, 2, 4}, {0, 0, 0}, {1, 2, 4}, 5.0},
        // From one end to the other over both sides: the straight way along one side would be 42.
        {{30, 12, 12}, {0, 6, 1}, {30, 6, 11}, 40.0},
    };
    for (const auto& [size, from, to, exact] : cases) {
        for (const int cells : {12, 24}) {
            SCOPED_TRACE(testing::Message() << exact << " by " << cells);
            const Mesh box = Shapes::Box(size, cells);
            // The point must be a vertex of the box to within 1e-9, as only a match ends the
            // search. New cases or cell counts have to keep to that.
            const auto vertexAt = [&](const GPointDouble& p) {
                std::uint32_t i = 0;
                while ((box.GetVertex(i).Position - p).Length() > 1e-9) ++i;
                return i;
            };
            const auto [output, code] = GeodesicDistance::Compute({box, {vertexAt(from)}});
            ASSERT_EQ(code, ExitCode::Success);
            // The coarse box has to be right but for rounding; the finer one may be off by a
            // hundredth, which is 0.4 for a distance of 40.
            EXPECT_NEAR(output.Distances[vertexAt(to)], exact, cells == 12 ? 1e-9 * exact : 0.01 * exact);
        }
    }
}

// Smaller triangles on the same surface change no distance, whatever its shape, size and place.
TEST(GeodesicDistance, DependsOnTheSurfaceNotOnItsTriangles) {
    // Heights jump between 0 and 2 from vertex to vertex: 1.7 at (1, 0), but 1.4 at (2, 0).
    const GPolyhedron rough =
        Shapes::Sheet(7, 7, [](double x, double y) { return std::fmod(3.7 * x + 2.3 * y * y, 2.0); });
    const auto isHole = [](const GPointDouble& p) { return std::abs(p.x - 3.5) < 1.5 && std::abs(p.y - 3.5) < 1.5; };
    const struct {
        const char* name;
        GPolyhedron mesh;
    } cases[] = {
        {"rough", rough},
        {"around a hole", Shapes::Without(Shapes::Sheet(7, 7), isHole)},
        {"rough, with a hole", Shapes::Without(rough, isHole)},
        {"torus", Shapes::Torus(2.0, 0.8, 8, 6)},
        {"cylinder of slivers", Shapes::Cylinder(1.0, 9.0, 11, 2)},
        {"tiny", Shapes::Mapped(rough, [](const GPointDouble& p) { return 1e-5 * p; })},
        {"far away", Shapes::Moved(rough, {5e5, 5e5, 100.0})},
    };
    for (const auto& [name, coarse] : cases) {
        SCOPED_TRACE(name);
        // Middles are added behind the old points, so a coarse vertex has the same index in the
        // fine mesh.
        Shapes::Arrays split = Shapes::ToArrays(coarse);
        std::map<std::pair<unsigned, unsigned>, unsigned> middles;
        std::vector<Shapes::Corners> quarters;
        for (const auto& t : split.triangles) {
            Shapes::Corners m;
            for (int k = 0; k < 3; ++k) {
                // Sorting the ends gives an edge the same key from both of its triangles, which
                // thus share one middle instead of leaving a crack. The size passed here is the
                // index that a new middle gets when it is pushed.
                const auto [middle, isNew] =
                    middles.try_emplace(std::minmax({t[k], t[(k + 1) % 3]}), unsigned(split.points.size()));
                if (isNew) split.points.push_back(0.5 * (split.points[t[k]] + split.points[t[(k + 1) % 3]]));
                m[k] = middle->second;
            }
            // m[k] lies between corners k and k + 1. The three triangles at the corners and the
            // one of the middles cover the old triangle and turn the same way round.
            quarters.insert(quarters.end(), {{t[0], m[0], m[2]}, {t[1], m[1], m[0]}, {t[2], m[2], m[1]}, m});
        }
        const Mesh mesh{GPolyhedron(coarse)}, fine = Shapes::FromArrays(split.points, quarters);
        for (std::uint32_t start = 0; start < mesh.GetVertexCount(); start += 5) {
            // The expected values come from the same algorithm, so this shows that both meshes
            // agree, not that either is exact.
            const auto [expected, code] = GeodesicDistance::Compute({fine, {start}});
            const auto [output, coarseCode] = GeodesicDistance::Compute({mesh, {start}});
            ASSERT_EQ(code, ExitCode::Success);
            ASSERT_EQ(coarseCode, ExitCode::Success);
            // The tolerance is relative, as a fixed one would let nearly anything pass on the tiny
            // mesh.
            for (std::uint32_t i = 0; i < mesh.GetVertexCount(); ++i)
                ASSERT_NEAR(output.Distances[i], expected.Distances[i], 1e-6 * expected.Distances[i])
                    << start << ' ' << i;
        }
    }
}

TEST(GeodesicDistance, SharesASphereBetweenItsStarts) {
    const Mesh ball = Shapes::Sphere(4);
    const std::vector<std::uint32_t> starts = {0, 7, 0};
    const auto [output, code] = GeodesicDistance::Compute({ball, starts});
    ASSERT_EQ(code, ExitCode::Success);
    for (const MeshVertex* const v : ball.GetVertices()) {
        // On a sphere of radius 1, a chord c spans an arc of 2 asin(c / 2). Rounding may put half
        // the chord between opposite points just above 1, where asin gives NaN, hence the minimum.
        const auto arcTo = [&](std::uint32_t start) {
            return 2.0 * std::asin(std::min(1.0, 0.5 * (v->Position - ball.GetVertex(start).Position).Length()));
        };
        const double exact = std::min(arcTo(0), arcTo(7));
        ASSERT_NEAR(output.Distances[v->TableIndex], exact, 0.04);
        // Midway between the starts either may be named, so the mark is judged by how far its
        // start is, not by its index.
        ASSERT_NEAR(arcTo(output.NearestStartVertices[v->TableIndex]), exact, 0.1);
    }
}

// Long, thin triangles hold fronts up; and where a hole touches another, the fan of one triangle isn't the whole
// vertex.
TEST(GeodesicDistance, NoWayIsLongerThanAlongTheEdges) {
    Shapes::Arrays pinched = Shapes::ToArrays(Shapes::Sheet(4, 4));
    // Removes the cells from (1, 1) to (2, 2) and from (2, 2) to (3, 3), which touch only at (2,
    // 2), the start of that case. A triangle with its middle at (4/3, 5/3) goes; one at (1/3, 2/3)
    // stays, being too far from x = 2.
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
        // The check on edges sees only differences and would pass if every distance were too long
        // by the same amount. The sums over all corners catch that.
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
    // The sheet has vertices 0 to 15, so 16 is the first index out of range, and one such start
    // spoils a list with a valid one. This must come before the next vertex is added, which takes
    // index 16.
    EXPECT_EQ(GeodesicDistance::Compute({mesh, {0, 16}}).ExitCode, ExitCode::InvalidStartVertices);

    mesh.Convert().Vertices.RecordNewElm(new MeshVertex(9.0, 9.0, 9.0));
    const auto [output, code] = GeodesicDistance::Compute({mesh, {0}});
    ASSERT_EQ(code, ExitCode::Success);
    EXPECT_EQ(output.Distances[16], GeodesicDistance::UnreachedDistance);
    EXPECT_EQ(output.NearestStartVertices[16], GeodesicDistance::UnreachedMark);
    // The opposite corner is about 4.24 away, so the loose vertex doesn't keep the others from
    // being reached.
    EXPECT_LT(output.Distances[15], 5.0);
}

TEST(GeodesicDistance, HardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [output, code] = GeodesicDistance::Compute({mesh, {0}});
        // Success is required exactly for meshes in one piece whose links agree; refusing a good
        // mesh fails as well. A failed ASSERT or the return below leaves only this call of the
        // lambda.
        ASSERT_EQ(code == ExitCode::Success, mesh.CountPieces(false) == 1 && !c.Is({"turned neighbours"}));
        if (code != ExitCode::Success) return;
        for (const MeshVertex* const v : mesh.GetVertices()) {
            // No way along the surface is shorter than the straight line; the 0.9 leaves room for
            // distances that come out up to a tenth short.
            EXPECT_GE(output.Distances[v->TableIndex], 0.9 * (v->Position - mesh.GetVertex(0).Position).Length());
            EXPECT_LT(output.Distances[v->TableIndex], 12.0 * c.size);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Analysis

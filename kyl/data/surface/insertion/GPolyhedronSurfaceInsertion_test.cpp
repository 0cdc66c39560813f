/*
 * Exercises GPolyhedron::AddPointVoro3D, which either joins a point to a triangle mesh or refuses
 * it with a nonzero result code. Three tests feed thousands of random points into closed, flat and
 * hilly meshes and then check structure, area and orientation. The other two offer single points
 * to a small sheet and compare the exact code, along with what the call left behind. The random
 * generators have fixed seeds, so a failing point index can be reached again. The counting helpers
 * only read a mesh and give 0 when the property they look at holds.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/testing/Edits.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using Primitive::TriangleSearchOctree;
namespace Shapes = Testing::Shapes;

// The first points change most; later the mesh's octree is too large to be checked each time.
bool IsTimeToCheck(int point, int period) {
    // With period 300, the checks after the first 200 points fall at 300, 600 and so on.
    return point < 200 ? Testing::IsTimeToCheck(point, period) : point % period == 0;
}

// A missing neighbour marks an edge used by one triangle only, so each free edge is counted once
// and a closed mesh gives 0.
int CountFreeEdges(const GPolyhedron& mesh) {
    int count = 0;
    for (const Triangle* const t : mesh.GetTriangles())
        for (const Triangle* const n : t->Neighbor) count += !n;
    return count;
}

// Vertices whose triangles aren't one fan, and pairs that are joined more than once.
int CountFolds(const GPolyhedron& mesh) {
    // Indexed by TableIndex, so each vertex's index must lie below the size of the mesh's vertex
    // table.
    std::vector<int> users(mesh.Vertices.size());
    for (const Triangle* const t : mesh.GetTriangles())
        for (const MeshVertex* const v : t->Vertex) ++users[v->TableIndex];
    int count = 0;
    for (const MeshVertex* const v : mesh.GetVertices()) {
        std::vector<const MeshVertex*> ring;
        int around = 0;
        // The walk starts at one triangle of the vertex and sees just the fan connected to it. If
        // two separate fans of 4 and 3 triangles met here, around would stay below the 7 users
        // counted above.
        Primitive::WalkFan(v->TriUsing, v, [&](const Triangle& t, int corner) {
            // One neighbour per triangle is enough: in an evenly oriented fan each outgoing edge
            // occurs once, so a repeated vertex means a pair joined twice.
            ring.push_back(t.Vertex[Primitive::NextCorner(corner)]);
            ++around;
        });
        // Sorting brings equal pointers together for adjacent_find; the order itself has no
        // meaning.
        std::sort(ring.begin(), ring.end());
        count += around != users[v->TableIndex] || std::adjacent_find(ring.begin(), ring.end()) != ring.end();
    }
    return count;
}

// Thousands of points near closed surfaces: these stay closed, and of one piece around every vertex.
TEST(SurfaceInsertion, KeepsClosedMeshesClosed) {
    struct Case {
        const char* name;
        GPolyhedron mesh;
        std::function<GPointDouble(Testing::Random&)> place;
        double area;
    };
    std::uniform_real_distribution<double> turn(0.0, 2.0 * std::numbers::pi), level(-1.0, 1.0);
    const auto onSphere = [&](Testing::Random& random) {
        // Uniform height and uniform angle spread points evenly over a sphere's area. For z = 0.6
        // the circle has radius 0.8.
        const double a = turn(random), z = level(random), r = std::sqrt(1.0 - z * z);
        return GPointDouble(r * std::cos(a), r * std::sin(a), z);
    };
    const auto onTorus = [&](Testing::Random& random) {
        const double a = turn(random), b = turn(random), r = 2.0 + 0.5 * std::cos(b);
        return GPointDouble(r * std::cos(a), r * std::sin(a), 0.5 * std::sin(b));
    };
    const auto onCube = [&](Testing::Random& random) {
        GPointDouble p{level(random), level(random), level(random)};
        // Pinning one coordinate to 1 or -1 moves a point from inside the cube onto one of its six
        // faces.
        p[random() % 3] = random() % 2 ? 1.0 : -1.0;
        return p;
    };
    // Many of these lie on edges, and some come again.
    const auto onTetrahedron = [](Testing::Random& random) {
        double weights[4] = {};
        // Steps of 1/32 put the points on a coarse grid, which is why some recur. The fourth
        // weight stays 0, so the point lies on a face.
        for (int i = 0; i < 32; ++i) weights[random() % 3] += 1.0 / 32;
        // Dropping a second weight moves the point to an edge. Weights 16/32, 10/32, 6/32, 0
        // become 0, 10/32, 6/32, 0; without rotation, dividing by their sum 0.5 gives the point
        // (0.625, 0.375, 0).
        if (random() % 4 == 0) weights[random() % 3] = 0.0;
        // Rotation varies which corner has no weight, so all four faces get points.
        std::rotate(weights, weights + random() % 4, weights + 4);
        const double sum = weights[0] + weights[1] + weights[2] + weights[3];
        return GPointDouble(weights[1], weights[2], weights[3]) / sum;
    };
    // Frames of the surroundings follow gentle bends; a triangle's own frame also keeps the edges of a cube.
    for (const auto& [frameMode, limit] : {std::pair(2, 0.8), std::pair(3, 0.5)}) {
        // Built anew for each frame mode, as the insertions change the meshes. The areas are those
        // of the ideal shapes: the torus has 4π² · 2 · 0.5, the tetrahedron three right triangles
        // of 0.5 and a slanted one of √0.75.
        Case cases[] = {
            {"sphere", Shapes::Sphere(1), onSphere, 4.0 * std::numbers::pi},
            {"torus", Shapes::Torus(), onTorus, 4.0 * std::numbers::pi * std::numbers::pi},
            {"cube", Shapes::Cube(2.0, {-1, -1, -1}), onCube, 24.0},
            {"tetrahedron", Shapes::Tetrahedron(), onTetrahedron, 1.5 + std::sqrt(0.75)},
        };
        for (Case& c : cases) {
            SCOPED_TRACE(std::string(c.name) + ", frame mode " + std::to_string(frameMode));
            Testing::Random random(7);
            int refused = 0;
            for (int i = 0; i < 3000; ++i) {
                MeshVertex v(c.place(random));
                const int result =
                    c.mesh.AddPointVoro3D(6, v, 0.0, 1e30, 0.0, nullptr, 0, 0, nullptr, frameMode, limit, nullptr);
                // On a vertex, or on an edge whose sides can't be seen together.
                if (result != 0 && result != 4 && result != 13) ++refused;
                if (IsTimeToCheck(i, 300)) {
                    ASSERT_EQ(c.mesh.GetBrokenInvariant(), "") << i;
                }
                if (i % 300 == 0) {
                    ASSERT_EQ(CountFolds(c.mesh), 0) << i;
                }
            }
            EXPECT_LT(refused, 20);
            EXPECT_EQ(c.mesh.GetBrokenInvariant(), "");
            EXPECT_EQ(CountFreeEdges(c.mesh), 0);
            EXPECT_EQ(CountFolds(c.mesh), 0);
            // The inserted points lie on the ideal surface, so the area must come within 1% of it;
            // for the cube that is 24 ± 0.24.
            EXPECT_NEAR(c.mesh.GetSurface(), c.area, 0.01 * c.area);
        }
    }
}

// How often random places of a flat mesh are covered: each must be at most once.
int CountOverlaps(const GPolyhedron& mesh, double low, double high) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> within(low, high);
    int overlaps = 0;
    for (int i = 0; i < 1000; ++i) {
        // A place covered by no triangle passes too, since the mesh need not fill the whole
        // square.
        const GPointDouble p{within(random), within(random), 0.0};
        int count = 0;
        for (const Triangle* const t : mesh.GetTriangles()) count += t->ContainsPoint(p, Math::Algebra::Matrix3x3());
        overlaps += count > 1;
    }
    return overlaps;
}

TEST(SurfaceInsertion, GrowsAFlatMeshBeyondItsBorder) {
    for (const short borderMode : {short(1), short(2)}) {
        for (const int frameMode : {1, 2, 3}) {
            SCOPED_TRACE("border mode " + std::to_string(borderMode) + ", frame mode " + std::to_string(frameMode));
            GPolyhedron mesh = Shapes::Sheet(4, 4);
            Testing::Random random(11);
            // The square reaches well past the sheet, so the mesh has to grow outwards step by
            // step; points still too far from the border are refused, and their results are
            // ignored here.
            std::uniform_real_distribution<double> within(-6.0, 10.0);
            GVector3 up(0, 0, 1);
            for (int i = 0; i < 2000; ++i) {
                MeshVertex v{within(random), within(random), 0.0};
                mesh.AddPointVoro3D(6, v, 0.0, 1.0, 2.0, nullptr, borderMode, 0, &up, frameMode, 0.5, nullptr);
                if (IsTimeToCheck(i, 100)) {
                    ASSERT_EQ(mesh.GetBrokenInvariant(), "") << i;
                }
                if (i % 100 == 0) {
                    ASSERT_EQ(CountFolds(mesh), 0) << i;
                }
            }
            // The points come from a square of area 16 · 16 = 256, so about three quarters of it
            // must be covered.
            EXPECT_GT(mesh.GetSurface(), 190.0);
            EXPECT_EQ(mesh.CheckIntegrity(nullptr, 0xF, nullptr), 0);
            EXPECT_EQ(CountOverlaps(mesh, -6.0, 10.0), 0);
            // No triangle may be turned over, which the area alone would not reveal.
            for (const Triangle* const t : mesh.GetTriangles()) ASSERT_GT(t->GetNormal(0).z, 0.0);
        }
    }
}

// Seen along a direction, points go where they are seen, however rough the ground is.
TEST(SurfaceInsertion, KeepsAHeightFieldFacingItsDirection) {
    const auto height = [](double x, double y) { return std::sin(x) + 0.5 * std::cos(y); };
    for (const int frameMode : {1, 4}) {
        for (const bool isScanned : {false, true}) {
            SCOPED_TRACE("frame mode " + std::to_string(frameMode) + (isScanned ? ", scanned" : ""));
            GPolyhedron mesh = Shapes::Sheet(12, 9, height);
            GVector3 up = GVector3(0.1, 0.2, 1.0).Normalized();
            // When scanned, old and new vertices alike carry the direction, in addition to the one
            // passed to the call.
            if (isScanned)
                for (MeshVertex* const v : mesh.Vertices) v->ScanningDirectionSet(up);
            Testing::Random random(3);
            // The ranges extend past the sheet on all sides. Border mode 0 forbids growth, so
            // those outer points are refused.
            std::uniform_real_distribution<double> x(-1.0, 13.0), y(-1.0, 10.0), noise(-0.15, 0.15);
            for (int i = 0; i < 3000; ++i) {
                const double atX = x(random), atY = y(random);
                MeshVertex v(atX, atY, height(atX, atY) + noise(random));
                if (isScanned) v.ScanningDirectionSet(up);
                mesh.AddPointVoro3D(6, v, 0.0, 4.0, 1.0, nullptr, 0, 0, &up, frameMode, 0.3, nullptr);
            }
            // About 12 · 9 of 14 · 11, or 70% of the 3000 points, fall over the sheet. That is
            // some 2100, so nearly all of them must be accepted.
            EXPECT_GT(mesh.Vertices.size(), 2000u);
            EXPECT_EQ(mesh.GetBrokenInvariant(), "");
            EXPECT_EQ(CountFolds(mesh), 0);
            for (const Triangle* const t : mesh.GetTriangles()) ASSERT_GT(Dot(t->GetNormal(0), up), 0.0);
        }
    }
}

TEST(SurfaceInsertion, RefusesPointsThatNoTriangleSuits) {
    // The squared distances from the sheet are 0.25, 3.61 and 0.25, all below the limit of 4.0, so
    // none of these is refused as merely too far away.
    const struct {
        const char* name;
        GPointDouble point;
        int result;
    } cases[] = {
        {"high over the border", {1.5, 0.0, 0.5}, 6},
        {"farther beyond the border than triangles may reach", {1.5, -1.9, 0.0}, 8},
        {"high over a vertex", {2.0, 2.0, 0.5}, 11},
    };
    for (const auto& [name, point, result] : cases) {
        GPolyhedron mesh = Shapes::Sheet(4, 4);
        MeshVertex v(point);
        EXPECT_EQ(mesh.AddPointVoro3D(6, v, 0.0, 4.0, 1.0, nullptr, 1, 0, nullptr, 2, 0.5, nullptr), result) << name;
        // A refusal must leave the mesh equal to a fresh sheet, with no half-done change.
        EXPECT_TRUE(mesh == Shapes::Sheet(4, 4)) << name;
    }
}

TEST(SurfaceInsertion, TellsWhyAPointIsRefused) {
    struct Case {
        const char* name;
        GPointDouble point;
        short borderMode;
        double minimumSquare;
        int result;
    };
    // Distance limits are squares: a height of 3 gives 9, above the 4.0 passed below, and a height
    // of 0.1 gives 0.01, under the minimum of 0.02.
    const Case cases[] = {
        {"inside a triangle", {1.6, 1.3, 0.0}, 0, 0.0, 0},
        {"on an edge", {1.5, 1.5, 0.0}, 0, 0.0, 0},
        {"on the border, which may only be split", {1.5, 0.0, 0.0}, 3, 0.0, 0},
        {"beyond the border, which may grow", {1.5, -0.5, 0.0}, 1, 0.0, 0},
        {"too far away", {1.5, 1.5, 3.0}, 0, 0.0, 1},
        {"in the zone", {0.7, 0.1, 0.0}, 0, 0.0, 2},
        {"too near", {1.6, 1.3, 0.1}, 0, 0.02, 3},
        {"on a vertex", {1.0, 2.0, 0.0}, 0, 0.0, 4},
        {"beyond the border", {1.5, -0.5, 0.0}, 0, 0.0, 5},
        {"on a marked edge", {2.5, 2.5, 0.0}, 0, 0.0, 7},
        {"off the border, which may only be split", {1.5, -0.5, 0.0}, 3, 0.0, 9},
        {"inside, where only the border may grow", {1.6, 1.3, 0.0}, 2, 0.0, 10},
    };
    // The codes must not depend on the frame mode.
    for (const int frameMode : {0, 1, 2, 3, 4}) {
        for (const Case& c : cases) {
            SCOPED_TRACE(std::string(c.name) + ", frame mode " + std::to_string(frameMode));
            GPolyhedron mesh = Shapes::Sheet(4, 4);
            mesh.Triangles[0]->Flags |= Triangle::ZoneFlag;
            // Two triangles per cell and four cells per row make this number 20, in the cell whose
            // diagonal holds (2.5, 2.5).
            Triangle* const marked = mesh.Triangles[2 * (2 * 4 + 2)];
            marked->SetAttribEdge(2, 1);
            // Both triangles store the attribute for their shared edge, so it is set from each
            // side.
            marked->Neighbor[2]->SetAttribEdge(0, 1);
            // Built after the marks and before the insertion, which must keep it in step with the
            // mesh.
            TriangleSearchOctree octree(mesh, nullptr);
            const std::uint32_t triangles = mesh.Triangles.size(), vertices = mesh.Vertices.size();

            GVector3 up(0.0, 0.0, 1.0);
            MeshVertex v(c.point);
            Triangle* located = nullptr;
            EXPECT_EQ(mesh.AddPointVoro3D(6, v, c.minimumSquare, 4.0, 1.0, &octree, c.borderMode, 0, &up, frameMode,
                                          0.5, &located),
                      c.result);
            // The triangle is reported only for codes above 1: neither success nor a point too far
            // away sets it.
            EXPECT_EQ(located != nullptr, c.result > 1);
            EXPECT_EQ(mesh.GetBrokenInvariant(), "");
            EXPECT_TRUE(octree.IsValid(mesh, nullptr));
            EXPECT_EQ(mesh.Vertices.size(), vertices + (c.result == 0));
            // Only a change is asked for, because the number differs: a point inside adds two
            // triangles, one on the border adds one.
            EXPECT_EQ(mesh.Triangles.size() == triangles, c.result != 0);
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Surface

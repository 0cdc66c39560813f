/*
 * Compares the walks of VerticesSelector with answers found another way: a slow relaxation over
 * the triangles, counts that follow from a shape's layout, or a second selector without a limit.
 * Meshes are built first and selectors after them, since a selector keeps a pointer to its mesh.
 * Results are compared by ring number, by size or whole, so the order inside a ring is fixed only
 * where two selectors must agree.
 */
#include "kyl/algo/toolbox/mesh/VerticesSelector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshToolbox {
namespace {

// How many edges each vertex is away from the start, by relaxing all edges as often as that.
std::vector<unsigned> RingNumbers(const Mesh& mesh, const MeshVertex& start, unsigned most) {
    // The value most + 1 marks a vertex that wasn't reached. A pass may carry a number over
    // several edges, but never below the true count, so the marker stays on what is farther away.
    std::vector<unsigned> rings(mesh.GetVertexCount(), most + 1);
    rings[start.TableIndex] = 0;
    for (unsigned pass = 0; pass < most; ++pass)
        for (const Triangle* const t : mesh.GetTriangles())
            for (const MeshVertex* const a : t->Vertex)
                for (const MeshVertex* const b : t->Vertex)
                    rings[a->TableIndex] = std::min(rings[a->TableIndex], rings[b->TableIndex] + 1);
    return rings;
}

TEST(VerticesSelector, GivesRingAfterRing) {
    std::vector<Testing::HardInput::NamedMesh> meshes = Testing::HardInput::Meshes();
    std::erase_if(meshes, [](const auto& each) { return Testing::CountPinchedVertices(each.mesh) != 0; });
    meshes.push_back({"several blocks", Testing::Shapes::Sheet(40, 30)});
    for (const auto& [name, mesh] : meshes) {
        SCOPED_TRACE(name);
        const VerticesSelector selector(mesh);
        ASSERT_TRUE(selector.IsValid());
        // A mesh of up to 256 vertices is searched from vertex 0 only; the sheet of 41 by 31
        // vertices has five starts.
        for (std::uint32_t i = 0; i < mesh.GetVertexCount(); i += 256) {
            for (const unsigned count : {0u, 1u, 9u}) {
                const std::vector<unsigned> rings = RingNumbers(mesh, mesh.GetVertex(i), count);
                std::vector<unsigned> expected = rings, found;
                std::erase(expected, count + 1);
                std::ranges::sort(expected);
                for (const MeshVertex* const v : selector.GetWithKRing(mesh.GetVertex(i), count))
                    found.push_back(rings[v->TableIndex]);
                // The found numbers stay unsorted: they match only if the walk gives nearer rings
                // first, and a vertex beyond the last ring would show up as count + 1.
                EXPECT_EQ(found, expected);
            }
        }
    }
}

TEST(VerticesSelector, ReachesAcrossTheMiddleOfAFineDiscAlsoWithACopy) {
    for (const unsigned count : {5u, 600u}) {
        std::vector<GPointDouble> points{{0, 0, 0}};
        std::vector<Testing::Shapes::Corners> triangles;
        for (unsigned i = 0; i < count; ++i) {
            points.emplace_back(std::cos(2 * std::numbers::pi * i / count), std::sin(2 * std::numbers::pi * i / count),
                                0);
            // The remainder closes the fan: with 5 rim vertices the last triangle is 0, 5, 1.
            triangles.push_back({0, 1 + i, 1 + (i + 1) % count});
        }
        const Mesh disc(Testing::Shapes::FromArrays(points, triangles));
        VerticesSelector selector(disc);
        const VerticesSelector copy = selector;
        for (const VerticesSelector& each : {copy, std::move(selector)}) {
            EXPECT_EQ(each.GetWithKRing(disc.GetVertex(0), 1).size(), 1 + count);
            // From the rim, two edges reach everything by way of the centre: 6 vertices for the
            // small disc, 601 for the fine one.
            EXPECT_EQ(each.GetWithKRing(disc.GetVertex(3), 2).size(), 1 + count);
        }
    }
}

TEST(VerticesSelector, AGreatestDistanceSparesNothingWithinIt) {
    const Mesh disc(Testing::Shapes::Mapped(Testing::Shapes::Sheet(60, 3), [](const GPointDouble& p) {
        const double angle = 2 * std::numbers::pi * p.x / 60;
        return GPointDouble(p.y * std::cos(angle), p.y * std::sin(angle), 0);
    }));
    const VerticesSelector any(disc);
    for (const double distance : {0.3, 1.0, 2.5}) {
        const VerticesSelector within(disc, distance);
        // The query asks for exactly the greatest distance, so the limit itself must still be
        // included, and in the same order.
        for (const MeshVertex* const v : disc.GetVertices())
            EXPECT_EQ(within.GetWithDistance(*v, distance * distance), any.GetWithDistance(*v, distance * distance));
    }
}

TEST(VerticesSelector, DoesNotPassWhatItRefuses) {
    Mesh sheet(Testing::Shapes::Sheet(6, 6));
    const VerticesSelector selector(sheet);
    const MeshVertex& centre = *sheet.Convert().GetVertexNear(0.0, {3, 3, 0});
    EXPECT_EQ(selector.GetWithDistance(centre, 0.0), VerticesSelector::Vertices{&centre});
    // Vertices are one apart, so radius 2 holds 1 + 4 + 4 + 4 of them, the last four exactly on
    // the limit.
    EXPECT_EQ(selector.GetWithDistance(centre, 4.0).size(), 13u);
    const auto isOffTheWall = [](const MeshVertex& v) { return v.Position.x != 4.0; };
    // Three vertices lie on the wall at x = 4, and the one at x = 5 is near enough but only
    // reachable through it: 13 - 4 = 9.
    EXPECT_EQ(selector.GetWithDistance(centre, 4.0, isOffTheWall).size(), 9u);
    EXPECT_EQ(selector.GetWithKRing(centre, 100, isOffTheWall).size(), 4u * 7);
    // The predicate is asked about the start too, and refusing it ends the walk at once.
    EXPECT_TRUE(selector.GetWithKRing(centre, 1, [&](const MeshVertex& v) { return &v != &centre; }).empty());

    // A vertex without a triangle makes a new selector invalid. The earlier one isn't queried
    // again, as its mesh has changed.
    sheet.Convert().Vertices.RecordNewElm(new MeshVertex);
    const VerticesSelector invalid(sheet);
    EXPECT_FALSE(invalid.IsValid());
    EXPECT_TRUE(invalid.GetWithKRing(centre, 1).empty());
}

}  // namespace
}  // namespace kyl::Algo::MeshToolbox

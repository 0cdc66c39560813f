/*
 * Tests the valuing and flipping of edges on tiny meshes whose results can be worked out by hand,
 * then the patches and whole passes on larger ones. There the checks are general rules: patches
 * meet only at separators, the sum of the values falls, marks stay where they were and the stored
 * values agree with fresh ones. Most tests build a mesh and then a Records object, which must come
 * second because it refers to the mesh and clears its records at the end. FlipBestEdge tells by
 * its result what it did: negative for a gain, 0 for no flip.
 */
#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"

#include <gtest/gtest.h>

#include <numbers>
#include <set>

#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Polish {
namespace {

using Record = iS3_ReorgInfoTri;
namespace Shapes = Testing::Shapes;

// Gives all triangles records with current values, while it lives.
struct Records {
    explicit Records(GPolyhedron& m) : mesh(m), triangles(m.Triangles.begin(), m.Triangles.end()) {
        // Every triangle gets its record before the first edge is valued, because the value of an
        // edge also depends on whether the neighbour has one.
        for (Triangle* const t : triangles) Record::NewInTable(table, t);
        EXPECT_TRUE(Record::RecomputeAllNormals(mesh));
        for (Triangle* const t : triangles)
            for (int k = 0; k < 3; ++k) Record::Of(t)->EdgeValues[k] = Record::EdgeValue(*t, k);
    }
    ~Records() { Record::RemoveTriData(mesh); }

    // Computes the values afresh instead of adding up the stored ones, so a stale record can't
    // pass for progress. An inner edge counts twice, once from each side.
    double SumOfValues() const {
        double sum = 0.0;
        for (const Triangle* const t : triangles)
            for (int k = 0; k < 3; ++k) sum += Record::EdgeValue(*t, k);
        return sum;
    }

    GPolyhedron& mesh;
    std::vector<Triangle*> triangles;
    Record::Table table;
};

// Of two equilateral triangles, but cut along the long diagonal, which is edge 0 of both.
GPolyhedron Rhombus() {
    // The sides are √(3 + 1) = 2 long, the long diagonal 2√3, about 3.46, and the short one 2.
    const double h = std::numbers::sqrt3;
    return Shapes::FromArrays({{-h, 0, 0}, {h, 0, 0}, {0, 1, 0}, {0, -1, 0}}, {{0, 1, 2}, {1, 0, 3}});
}

TEST(ReorgInfoTri, ValuesEdgesByTheirAngleAndCorners) {
    GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, -1}}, {{0, 1, 2}, {1, 0, 3}});
    const Records records(mesh);
    Triangle& t = *mesh.Triangles[0];
    const double right = std::numbers::pi / 2, corners = 0.02 * (0.5 + std::sqrt(0.5) - 0.5);  // of 90 and 45 degrees
    // Each triangle at the edge adds 0.02·√0.5, about 0.0141, to the bend. That makes 1.5708 +
    // 0.0283 = 1.5991 for edge 0, and 0.7854 + 0.0141 = 0.7995 for edge 2, which has one triangle
    // only.
    EXPECT_NEAR(Record::EdgeValue(t, 0), right + 2 * corners, 1e-6);
    EXPECT_NEAR(Record::EdgeValue(t, 2), right / 2 + corners, 1e-6);  // free; the border bends at one end
    // Without the neighbour's record the shares of the corners drop out on both sides, and only
    // the bend is left.
    mesh.Triangles[1]->Scratch = nullptr;
    EXPECT_NEAR(Record::EdgeValue(t, 0), right, 1e-6);
    t.SetAttribEdge(0, 1);
    EXPECT_EQ(Record::EdgeValue(t, 0), 0.0);

    EXPECT_EQ(Record::CombineEdgeValues(3, 0, 1), 3.0);
    EXPECT_EQ(Record::CombineEdgeValues(1, 1, 1), 1.0);
    // Loop's formula 5/8 - (3/8 + cos(2π/n)/4)² gives 0.609375 for 2 neighbours, so the exact
    // comparison expects a rounded constant there. For 20 neighbours it gives 0.24952.
    EXPECT_EQ(LoopVertexWeight(2), 0.609);
    EXPECT_NEAR(LoopVertexWeight(20), 0.24952, 1e-6);
}

TEST(ReorgInfoTri, TellsWhetherTrianglesAtOneVertexOverlap) {
    const struct {
        const char* name;
        GPointDouble second, third;
        bool overlaps;
    } cases[] = {
        {"side by side", {-1, 1, 0}, {-1, 0, 0}, false},      {"opposite", {-1, 0, 0}, {0, -1, 0}, false},
        {"folded over", {1, 1, 0}, {-1, 1, 0}, true},         {"through it", {1, 1, 1}, {1, 1, -1}, true},
        {"upright behind", {-1, -1, 1}, {-1, -1, -1}, false}, {"above", {1, 0, 1}, {0, 1, 1}, false},
    };
    for (const auto& c : cases) {
        // The shared vertex is corner 0 of the first triangle and corner 1 of the second, hence
        // the last two arguments below. The first fills the quarter from 0 to 90 degrees in the
        // plane z = 0. "Through it" cuts that plane at 45 degrees, "upright behind" at 225, and
        // "above" touches it only in the shared vertex.
        const GPolyhedron mesh =
            Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, c.second, c.third}, {{0, 1, 2}, {4, 0, 3}});
        EXPECT_EQ(IntersectionTriTriWithSameVertex(*mesh.Triangles[0], *mesh.Triangles[1], 0, 1), c.overlaps) << c.name;
    }
}

TEST(ReorgInfoTri, FlipsTheLongDiagonalOnce) {
    GPolyhedron mesh = Rhombus();
    const Records records(mesh);
    Triangle& t = *mesh.Triangles[0];
    const GVector3 down(0, 0, -1);
    // Both triangles face up, so a flip that has to agree with a normal pointing down is refused.
    EXPECT_EQ(Record::FlipBestEdge(t, 0, 0.0, &down), 0.0);
    EXPECT_EQ(Record::FlipBestEdge(t, 0, 1.1, nullptr), 0.0);  // no angle is wide enough
    EXPECT_TRUE(mesh == Rhombus());

    EXPECT_LT(Record::FlipBestEdge(t, 0, 0.0, nullptr), 0.0);
    EXPECT_NEAR(t.LongestEdge(), 2.0, 1e-12);
    EXPECT_TRUE(Record::Of(&t)->IsFlipped);
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    // The 2 is the budget, not an edge. Even with longer chains allowed, there is nothing better
    // than two equilateral triangles.
    EXPECT_EQ(Record::FlipBestEdge(t, 2, 0.0, nullptr), 0.0);
    EXPECT_NEAR(t.LongestEdge(), 2.0, 1e-12);
}

// The 6 edges of a tetrahedron join all pairs of its 4 vertices, so any flip would make an edge
// that exists already.
TEST(ReorgInfoTri, MakesNoEdgeTwice) {
    GPolyhedron mesh = Shapes::Tetrahedron();
    const Records records(mesh);
    for (Triangle* const t : records.triangles) Record::FlipBestEdge(*t, 5, 0.0, nullptr);
    EXPECT_TRUE(mesh == Shapes::Tetrahedron());
}

TEST(ReorgInfoTri, PatchesMeetAtSeparatorsOnly) {
    for (auto& [name, mesh] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        const std::vector<Triangle*> all(mesh.Triangles.begin(), mesh.Triangles.end());
        ReorganizationHelpers::TriangleGroups groups;
        ReorganizationHelpers::Patches patches;
        EXPECT_EQ(Record::CreatePatchesFromMesh(all, nullptr, groups, patches), 1);
        ASSERT_EQ(Record::CreatePatchesFromMesh(all, Record::FindFarthestTriangle(mesh, all), groups, patches), 0);
        std::size_t count = 0;
        for (int p = 0; p < 8; ++p) {
            // 100 triangles, for example, give seven patches of 13 and a last one of 9.
            EXPECT_EQ(patches[p].size(), std::min(all.size() / 8 + 1, all.size() - count));
            count += patches[p].size();
        }
        for (const Triangle* const t : all) {
            bool meets = false;
            for (const Triangle* const other : all)
                for (const auto* const v : t->Vertex)
                    meets |= groups[other->TableIndex].Group != groups[t->TableIndex].Group &&
                             other->FindVertexIndex(v) >= 0;
            // Compared with a search over all pairs of triangles. The count must be exactly 1 for
            // a separator, so one that is listed twice fails too.
            EXPECT_EQ(std::count(patches[8].begin(), patches[8].end(), t), int(meets));
        }
        Record::ExpandSeparators(patches[8], 1000, groups);
        // Rings can't cross from one piece to another, and a single triangle has no other patch to
        // meet. From two triangles on there are at least two patches, so the rings have a start.
        if (mesh.GetNumberOfPieces(true) == 1 && all.size() > 1) {
            EXPECT_EQ(patches[8].size(), all.size());
        }
    }
}

// Long chains that are taken back, in patches side by side.
TEST(ReorgInfoTri, PassesLowerTheValuesAndKeepMarkedEdges) {
    for (const int budget : {0, 1, 4}) {
        SCOPED_TRACE(budget);
        Testing::Random random(budget);
        GPolyhedron mesh = Shapes::Sheet(30, 30, [&](double, double) { return random() % 100 / 150.0; });
        const auto marked = [&mesh] {
            // Edges are known by the indices of their vertices, since flips give the triangles
            // other corners. An inner edge that is marked on both sides appears once in each
            // direction.
            std::multiset<std::pair<unsigned, unsigned>> edges;
            for (const Triangle* const t : mesh.Triangles)
                for (int k = 0; k < 3; ++k)
                    if (t->GetAttribEdge(k))
                        edges.emplace(t->Vertex[k]->TableIndex, t->Vertex[(k + 1) % 3]->TableIndex);
            return edges;
        };
        for (std::size_t i = 0; i < mesh.Triangles.size(); i += 23)
            Record::SetAttribOnEdges({mesh.Triangles[i]}, true, false);
        const auto marks = marked();
        const Records records(mesh);
        const double before = records.SumOfValues();
        EXPECT_TRUE(Record::FlipWorstEdges(records.triangles, records.triangles[0], budget, 0.01, nullptr));
        EXPECT_LT(records.SumOfValues(), 0.95 * before);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
        EXPECT_EQ(marked(), marks);
        for (const Triangle* const t : mesh.Triangles) {
            for (int k = 0; k < 3; ++k) {
                // Chains that were taken back must leave the directions exactly as a fresh
                // computation gives them. Values may differ by rounding, and those of free edges
                // aren't compared, as the passes don't refresh them.
                EXPECT_TRUE(Record::Of(t)->EdgeDir[k].equals(Record::EdgeDirection(*t, k)));
                if (t->Neighbor[k]) {
                    EXPECT_NEAR(Record::Of(t)->EdgeValues[k], Record::EdgeValue(*t, k), 1e-6);
                }
            }
        }
    }
}

TEST(ReorgInfoTri, ResetsEdgeStatesForRefinement) {
    GPolyhedron mesh = Rhombus();
    const Records records(mesh);
    Record &first = *Record::Of(mesh.Triangles[0]), &second = *Record::Of(mesh.Triangles[1]);
    first.SetEdgeState(0, 4);
    second.SetEdgeState(0, 4);
    Record::ResetParamForRefine(mesh, false);
    EXPECT_EQ(first.GetEdgeState(0), 4);
    EXPECT_EQ(first.GetEdgeState(1), 3);
    Record::ResetParamForRefine(mesh, true);
    EXPECT_EQ(first.GetEdgeState(0), 1);
    // Only the neighbour's flags change, yet the state of the first triangle's edge does too: the
    // reset looks at both sides.
    mesh.Triangles[1]->Flags = 0;
    Record::ResetParamForRefine(mesh, true);
    EXPECT_EQ(first.GetEdgeState(0), 3);
}

}  // namespace
}  // namespace kyl::Algo::Polish

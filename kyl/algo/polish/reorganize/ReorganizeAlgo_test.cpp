/*
 * Runs the flips on flat rhombi cut along the wrong diagonal, where long edges can be counted, and
 * on bent or random meshes, where a sum over the mesh must fall. Many of the tests then check what
 * a run must leave in order: scratch pointers, edge marks, the links between triangles and the
 * search structure. Limits, stops and the older calls are compared through their exit codes and
 * the flips that were made.
 */
#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <set>

#include "kyl/algo/polish/reorganize/iS3_ReorgInfoTri.h"
#include "kyl/algo/polish/reorganize/ReorganizeWithin_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Polish {
namespace {

using namespace Testing;
using OfMesh = ReorganizeAlgo<Data::Surface::IteratorDetails::MeshRangeImpl<Triangle, 0>>;
using OfList = ReorganizeAlgo<Collection::Span<Triangle*>>;
using ExitCode = OfMesh::ExitCode;

// A flat grid of rhombi with sides of 1, each split along its long diagonal. Flipped, all triangles are equilateral.
GPolyhedron Rhombi(unsigned count, double height = std::sqrt(0.75)) {
    // Vertices run row by row, so k + count + 1 lies above k. At the default height the split from
    // k to above + 1 has length sqrt(1.5 * 1.5 + 0.75) = 1.73, the other diagonal 1. The split is
    // edge 2 of a rhombus's first triangle and edge 0 of its second. Both turn counter-clockwise,
    // so their normals point along +z.
    std::vector<GPointDouble> points;
    std::vector<Shapes::Corners> triangles;
    for (unsigned j = 0; j <= count; ++j) {
        for (unsigned i = 0; i <= count; ++i) {
            const unsigned k = unsigned(points.size()), above = k + count + 1;
            points.emplace_back(i + 0.5 * j, height * j, 0.0);
            if (i < count && j < count)
                triangles.insert(triangles.end(), {{k, k + 1, above + 1}, {k, above + 1, above}});
        }
    }
    return Shapes::FromArrays(points, triangles);
}

// The margin takes up rounding in edges of length 1; the long diagonals in these tests measure at
// least 1.55.
bool IsLong(const Triangle* t) { return t->LongestEdge() > 1.01; }
int CountLong(const GPolyhedron& mesh) {
    return int(std::count_if(mesh.Triangles.begin(), mesh.Triangles.end(), IsLong));
}

double SumOfLongestEdges(const GPolyhedron& mesh) {
    double sum = 0.0;
    for (const Triangle* const t : mesh.Triangles) sum += t->LongestEdge();
    return sum;
}

TEST(ReorganizeAlgo, FlipsEverywhereAndTheSearchFollows) {
    GPolyhedron mesh = Rhombi(24);
    // The search exists before the flips, so they have to keep it up to date.
    mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    General::Thermometer progress;
    const auto [output, exitCode] =
        OfMesh::Compute({.FillUpdatedTriangles = true, .Thermo = &progress}, {mesh.GetTriangles()});
    EXPECT_EQ(exitCode, ExitCode::Success);
    EXPECT_EQ(CountLong(mesh), 0);
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_TRUE(mesh.OptimStructIsValid(nullptr));
    EXPECT_NEAR(progress.GetPosition(), 1.0, 1e-9);
    const std::set<Triangle*> all(mesh.Triangles.begin(), mesh.Triangles.end());
    // The set sorts by address, so this expects that each triangle was flipped and is listed once,
    // by rising address.
    EXPECT_EQ(output.UpdatedTriangles, std::vector(all.begin(), all.end()));
    for (const Triangle* const t : all) EXPECT_TRUE(!t->Scratch && !(t->Flags & Triangle::EdgeFlags));
}

TEST(ReorganizeAlgo, FlipsMoveTheSurfaceNoFartherThanAsked) {
    for (const double distance : {0.09, 0.11}) {
        GPolyhedron bent = Rhombi(1);
        for (const unsigned v : {1, 2}) bent.Vertices[v]->Position.z = 0.1;  // at the ends of its short diagonal
        // The middle of the long diagonal is at height 0, that of the short one at 0.1, with the
        // same x and y. So the flip moves the surface by 0.1, which 0.09 forbids and 0.11 allows.
        ReorganizeWithin(distance, {}, CoreOf(bent).Triangles);
        EXPECT_EQ(CountLong(bent), distance < 0.1 ? 2 : 0);
    }
}

TEST(ReorganizeAlgo, ClosedMeshesStaySoundAndGetShorterEdges) {
    GPolyhedron mesh = Shapes::Sphere(3);
    for (auto* const v : mesh.Vertices) v->Position.x = 5.0 * v->Position.x + 2.0 * v->Position.y;
    const double before = SumOfLongestEdges(mesh);
    const auto [output, exitCode] = OfMesh::Compute({}, {mesh.GetTriangles()});
    EXPECT_EQ(exitCode, ExitCode::Success);
    EXPECT_TRUE(output.UpdatedTriangles.empty());
    EXPECT_LT(SumOfLongestEdges(mesh), before);
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_EQ(mesh.IsManifold(nullptr), GPolyhedron::ExitCodeManifold::Manifold);
}

TEST(ReorganizeAlgo, DoesNotDependOnThreads) {
    const auto [one, eight] = OnOneAndEightThreads([] {
        // The generator is seeded inside, so both runs start from the same sheet. Corners are
        // compared in table order, which also shows a different first vertex in a triangle.
        Random random(3);
        GPolyhedron mesh = Shapes::Sheet(60, 60, [&](double, double) { return random() % 100 / 150.0; });
        OfMesh::Compute({}, {mesh.GetTriangles()});
        std::vector<std::uint32_t> corners;
        for (const Triangle* const t : mesh.Triangles)
            for (const MeshVertex* const v : t->Vertex) corners.push_back(v->TableIndex);
        return corners;
    });
    EXPECT_EQ(one, eight);
}

// All triangles of a narrow strip have free edges, which used to seem better after each flip than before it.
TEST(ReorganizeAlgo, FlipsBesideBordersSettle) {
    const auto bends = [](unsigned passes) {
        GPolyhedron strip = Shapes::Patch(600, 3, [](double u, double v) {
            return GPointDouble(10.0 * std::cos(6.0 * u), 10.0 * std::sin(6.0 * u), v);
        });
        Random random(1);
        for (auto* const v : strip.Vertices) v->Position += 0.01 * random.Vector();
        OfMesh::Compute({.MaxIteration = passes}, {strip.GetTriangles()});
        double sum = 0.0;
        // An inner edge comes up twice, from both of its triangles, which does not matter to the
        // comparisons. Rounding can bring the product of two unit normals slightly over 1, where
        // acos gives no number.
        for (const Triangle* const t : strip.Triangles)
            for (const Triangle* const n : t->Neighbor)
                if (n) sum += std::acos(std::clamp(Dot(t->GetNormal(1), n->GetNormal(1)), -1.0, 1.0));
        return sum;
    };
    // Zero passes give the strip as built. The first pass must take off over 5 percent, and later
    // ones must still gain instead of flipping to and fro.
    EXPECT_LT(bends(1), 0.95 * bends(0));
    EXPECT_LT(bends(10), bends(1));
}

// Each case keeps the long diagonals of the first 40 triangles, two rows of rhombi.
TEST(ReorganizeAlgo, WhatTakesNoPartStays) {
    constexpr int kept = 40;
    int foreign = 0;
    enum Reason { Marked, NotSelected, NotListed };
    for (const Reason reason : {Marked, NotSelected, NotListed}) {
        SCOPED_TRACE(reason);
        GPolyhedron mesh = Rhombi(10);
        std::vector<Triangle*> list(mesh.Triangles.begin() + (reason == NotListed ? kept : 0), mesh.Triangles.end());
        for (Triangle* const t : mesh.Triangles) t->Scratch = &foreign;  // left by another algorithm
        for (int i = 0; i < kept; ++i) {
            // The long diagonal is edge 2 of triangles with an even index and edge 0 of the
            // others, so the mark lands on both of its sides.
            if (reason == Marked) mesh.Triangles[i]->SetAttribEdge(i % 2 ? 0 : 2, 1);
            if (reason == NotSelected) mesh.Triangles[i]->Flags = 0;
        }
        EXPECT_EQ(OfList::Compute({}, {list}).ExitCode, ExitCode::Success);
        EXPECT_EQ(CountLong(mesh), kept);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
        for (const Triangle* const t : mesh.Triangles) {
            EXPECT_EQ((t->Flags & Triangle::EdgeFlags) != 0, reason == Marked && IsLong(t));
            // Triangles in the list end with null, even those that are not selected. The ones
            // outside it get back the pointer that was there.
            EXPECT_EQ(t->Scratch, reason == NotListed && IsLong(t) ? &foreign : nullptr);
        }
    }
}

TEST(ReorganizeAlgo, Limits) {
    // The rhombi are flatter here: a new edge would meet the sides of length 1 at atan(0.4 / 0.5),
    // or 38.7 degrees, below the 1.5 radians, or 86 degrees, of the second case. The triangles
    // face +z, and so would flipped ones, which rules out flips in the last case.
    const struct {
        const char* name;
        OfMesh::Input input;
        ExitCode exitCode;
        short olderCode;
        bool flips;
    } cases[] = {
        {"no pass", {.MaxIteration = 0}, ExitCode::Success, 0, false},
        {"new corners are too sharp", {.MinTriangleAngle{1.5}}, ExitCode::Success, 0, false},
        {"facing the direction", {.Direction{0, 0, 1}}, ExitCode::Success, 0, true},
        {"facing away", {.Direction{0, 0, -1}}, ExitCode::DirectionNotMet, 1, false},
    };
    for (const auto& [name, input, exitCode, olderCode, flips] : cases) {
        SCOPED_TRACE(name);
        GPolyhedron mesh = Rhombi(4, 0.4), other = Rhombi(4, 0.4);
        EXPECT_EQ(OfMesh::Compute(input, {mesh.GetTriangles()}).ExitCode, exitCode);
        EXPECT_EQ(CountLong(mesh) == 0, flips);
        // One triangle is in the list beforehand. Where it is flipped too, it must not show up
        // twice: 32 entries, not 33.
        std::vector<Triangle*> updated{other.Triangles[3]};
        EXPECT_EQ(
            Reorganize(other.Triangles, input.MaxIteration, input.NeighborLevel, std::sin(input.MinTriangleAngle.Value),
                       &updated, nullptr, input.Direction.equals({}) ? nullptr : &input.Direction),
            olderCode);
        EXPECT_EQ(CountLong(other), CountLong(mesh));
        if (flips) {
            EXPECT_EQ(updated.size(), other.Triangles.size());
        }
    }
}

TEST(ReorganizeAlgo, NothingDoneAndInterrupted) {
    GPolyhedron empty;
    EXPECT_EQ(OfMesh::Compute({}, {empty.GetTriangles()}).ExitCode, ExitCode::NothingDone);
    Triangle loose;
    std::array list{&loose};
    EXPECT_EQ(OfList::Compute({}, {list}).ExitCode, ExitCode::NothingDone);
    EXPECT_EQ(Reorganize(list, 1, 0, 0.0, nullptr, nullptr, nullptr), 2);

    const HandledExceptions handled;
    GPolyhedron mesh = Rhombi(24);
    mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    // The first two stages make up 0.2 of the progress and the patches go on to 0.8, so a stop
    // after 0.3 comes among the flips.
    General::Thermometer progress("", [&progress](double position, const General::KylString&) {
        if (position > 0.3) progress.RequestStop();
    });
    const auto [output, exitCode] =
        OfMesh::Compute({.FillUpdatedTriangles = true, .Thermo = &progress}, {mesh.GetTriangles()});
    EXPECT_EQ(exitCode, ExitCode::Interrupted);
    EXPECT_TRUE(output.UpdatedTriangles.empty());
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_TRUE(mesh.OptimStructIsValid(nullptr));
    for (const Triangle* const t : mesh.Triangles) EXPECT_TRUE(!t->Scratch && !(t->Flags & Triangle::EdgeFlags));
}

TEST(Reorganise2, SelectionAndRecords) {
    GPolyhedron mesh = Rhombi(3);
    mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    // The two selected triangles are one rhombus, so a single edge can flip, and 16 of the 18
    // triangles keep their long one.
    for (Triangle* const t : mesh.Triangles) t->Flags = t->TableIndex < 2 ? Triangle::SelectedFlag : 0;
    std::vector<Triangle*> updated;
    Reorganise2(mesh, mesh.Triangles, 4, 0, 0.01, &updated, true);
    EXPECT_EQ(updated, (std::vector{mesh.Triangles[0], mesh.Triangles[1]}));
    EXPECT_EQ(CountLong(mesh), 16);
    EXPECT_TRUE(mesh.OptimStructIsValid(nullptr));

    Collection::TableClusterOf<iS3_ReorgInfoTri> records;
    Reorganise2(mesh, mesh.Triangles, 4, 0, 0.01, &updated, false, nullptr, nullptr, &records);
    EXPECT_EQ(CountLong(mesh), 0);
    // The 2 entries from before stay and the other 16 triangles join them; the first rhombus has
    // nothing to gain any more.
    EXPECT_EQ(updated.size(), 18u);
    EXPECT_EQ(mesh.Triangles[5]->Scratch, &records[5]);
    EXPECT_TRUE(mesh.OptimStructIsValid(nullptr));
}

}  // namespace
}  // namespace kyl::Algo::Polish

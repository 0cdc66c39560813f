// The labels, and the algorithms that go by them.
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"

#include <gtest/gtest.h>

#include "kyl/algo/meshhealing/ExplodeMeshByParts.h"
#include "kyl/algo/meshhealing/ExtractEdgeInfo.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/MeshAlignNormals.h"
#include "kyl/algo/meshhealing/SmartMergeChunks.h"
#include "kyl/algo/meshhealing/SuppressDoubleChunk.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

using namespace Testing;
using namespace Testing::Shapes;
using Ids = std::set<std::uint32_t>;

Mesh Analysed(Mesh mesh, bool keep = false) {
    MeshTriangleAnalysis::InOut inOut{&mesh};
    EXPECT_EQ(MeshTriangleAnalysis::Compute({.KeepExistingInfo = keep}, inOut),
              MeshTriangleAnalysis::ExitCode::Success);
    return mesh;
}

// Rectangles of the given widths around a spine of length 1, each of two triangles and one more beyond them.
void AddBook(Arrays& arrays, const std::vector<double>& widths, double z = 0.0) {
    const auto spine = unsigned(arrays.points.size());
    arrays.points.insert(arrays.points.end(), {{0, 0, z}, {0, 0, z + 1}});
    for (std::size_t i = 0; i < widths.size(); ++i) {
        const GVector3 out = widths[i] * GVector3(std::cos(double(i)), std::sin(double(i)), 0);
        const auto n = unsigned(arrays.points.size());
        for (const GVector3& v : {out, out + GVector3::ZDir, 2.0 * out})
            arrays.points.push_back(arrays.points[spine] + v);
        arrays.triangles.insert(arrays.triangles.end(),
                                {{spine, n, spine + 1}, {spine + 1, n, n + 1}, {n, n + 2, n + 1}});
    }
}

Mesh Book(const std::vector<double>& widths) {
    Arrays arrays;
    AddBook(arrays, widths);
    return FromArrays(arrays.points, arrays.triangles);
}

TEST(MeshTriangleAnalysis, GivesEachSheetAtANonManifoldEdgeAChunkAndAllOthersOne) {
    Mesh mesh = Analysed(Together(Book({1, 2, 3}).Convert(), Together(Cube(1, {9, 0, 0}), Cube(1, {12, 0, 0}))));
    for (const Triangle* const t : mesh.GetTriangles()) {
        const std::uint32_t i = t->TableIndex;
        EXPECT_EQ(GetHealingEd(t)->ChunkId, std::min(i / 3, 3u));
        EXPECT_EQ(GetHealingEd(t)->MergedChunkId, std::min(i / 3, 3u));
        EXPECT_EQ(GetHealingEd(t)->IsManifold, i >= 9 || i % 3 == 2);
    }
    EXPECT_EQ(GetChunkBoundingBox(mesh, 3, true), GBBox({9, 0, 0}, {13, 1, 1}));
    EXPECT_EQ(GetPartBoundingBox(mesh, 2), GBBox({12, 0, 0}, {13, 1, 1}));

    ChangeChunkId(mesh, 1, 7, false);
    ChangePartId(mesh, 2, 0);
    EXPECT_EQ(GetParts(mesh), Ids({0, 1}));
    EXPECT_EQ(GetChunks(Analysed(mesh, true), false), Ids({0, 2, 3, 7}));
    EXPECT_EQ(GetChunks(mesh, true), Ids({0, 1, 2, 3}));
    mesh.GetTriangle(20).ExtraData.DeleteExtraData(GetHealingTypeId());
    EXPECT_EQ(GetChunks(Analysed(mesh, true), false), Ids({0, 1, 2, 3}));
}

TEST(MeshTriangleAnalysis, MergesTheChunksOfASheetThatRunsThroughTheEdge) {
    Arrays arrays = ToArrays(Tetrahedron());
    arrays.points.push_back({-1, -1, -1});
    arrays.triangles.push_back({0, 1, 4});
    const Mesh mesh = Analysed(FromArrays(arrays.points, arrays.triangles));
    EXPECT_EQ(GetChunks(mesh, false), Ids({0, 1, 2}));
    EXPECT_EQ(GetChunks(mesh, true), Ids({0, 2}));
}

TEST(ExplodeMeshByParts, KeepsAChainOfCrossingPiecesTogether) {
    GPolyhedron chain = Cube(1, {0, 9, 0});
    for (const double i : {0, 1, 2, 3}) chain = Together(chain, Cube(1, {0.7 * i, 0.1 * i, 0.1 * i}));
    const Mesh mesh = std::move(chain);
    const std::vector<Mesh> parts = ExplodeMeshByParts::Compute({&mesh}).Output.Meshes;
    ASSERT_EQ(parts.size(), 2u);
    EXPECT_EQ(parts[1].GetTriangleCount(), 48u);
    EXPECT_EQ(GetParts(mesh), Ids({0, 1}));
}

TEST(ExtractEdgeInfo, FindsTheTrianglesOfEachEdge) {
    const Mesh mesh = Book({1, 2, 3});
    const auto [edges, code] = ExtractEdgeInfo::Compute({&mesh});
    EXPECT_EQ(edges.Edges.size(), 19u);
    EXPECT_EQ(EdgeSignature(&mesh.GetVertex(7), &mesh.GetVertex(3)), (3ull << 32) + 7);
    EXPECT_EQ(edges.Edges.at(1).Triangles,
              std::vector({&mesh.GetTriangle(0), &mesh.GetTriangle(3), &mesh.GetTriangle(6)}));
    EXPECT_EQ(edges.Edges.at(1).SecondVertex, &mesh.GetVertex(1));
    EXPECT_EQ(ConstructLinesFromEdgeInfo::Compute({&mesh, &edges}).Output.Lines.size(), 1u);
}

TEST(MeshAlignNormals, OrientsEveryPieceAsItsFirstTriangle) {
    Arrays arrays = ToArrays(Together(Sphere(1), Moved(Sphere(1), {3, 0, 0})));
    for (std::size_t i = 1; i < arrays.triangles.size(); i += 2)
        std::swap(arrays.triangles[i][0], arrays.triangles[i][1]);
    Mesh mesh = FromArrays(arrays.points, arrays.triangles);
    MeshAlignNormals::InOut inOut{&mesh};
    EXPECT_EQ(MeshAlignNormals::Compute({}, inOut), MeshAlignNormals::ExitCode::Success);
    ExpectSolid(mesh, 4);
    EXPECT_NEAR(mesh.ComputeVolume(), 2.0 * Sphere(1).GetVolume(), 1e-12);
}

// Of a sheet whose border touches itself in one edge, on the same side, half was turned over.
TEST(MeshAlignNormals, OneSidedSurfacesKeepAShortSeam) {
    Arrays arrays = ToArrays(Sheet(6, 6));
    for (Corners& corners : arrays.triangles)
        for (unsigned& v : corners)
            if (v == 45 || v == 46) v = 49 - v;  // on the far side; 4 and 3 on the near one
    Mesh mesh = FromArrays(arrays.points, arrays.triangles);
    MeshAlignNormals::InOut inOut{&mesh};
    EXPECT_EQ(MeshAlignNormals::Compute({}, inOut), MeshAlignNormals::ExitCode::Success);
    EXPECT_EQ(ToArrays(mesh.Convert()).triangles, arrays.triangles);
}

TEST(SmartMergeChunks, KeepsTheTwoLargestSheetsAtEachOfManyEdges) {
    for (const std::uint32_t books : {1u, 400u}) {
        SCOPED_TRACE(books);
        Arrays arrays;
        for (std::uint32_t i = 0; i < books; ++i) AddBook(arrays, {1, 4, 2, 3}, 2.0 * i);
        const Mesh mesh = FromArrays(arrays.points, arrays.triangles);
        const auto [output, code] = SmartMergeChunks::Compute({&mesh});
        EXPECT_EQ(output.KeptChunks.size(), 2 * books);
        EXPECT_NEAR(output.Mesh.ComputeSurface(), 0.7 * mesh.ComputeSurface(), 1e-6);
        ExpectSound(output.Mesh, books);
    }
}

TEST(SmartMergeChunks, FindsWhatTheGreedyChoiceMisses) {
    // Chunk 0, the largest, is at two edges, and at each only one chunk may stay.
    Arrays arrays;
    AddBook(arrays, {1, 1, 3});
    AddBook(arrays, {1, 1, 3}, 2.0);
    Mesh mesh = Analysed(FromArrays(arrays.points, arrays.triangles));
    for (const std::uint32_t id : {1, 3, 4}) ChangeChunkId(mesh, id, 0, true);

    const auto searched = SmartMergeChunks::Compute({&mesh, false}).Output;
    EXPECT_EQ(searched.KeptChunks, Ids({2, 5}));
    EXPECT_EQ(searched.Mesh.GetTriangleCount(), mesh.GetTriangleCount());
    EXPECT_EQ(SmartMergeChunks::Compute({.Mesh = &mesh, .IterationCount = 0}).Output.KeptChunks, Ids({0}));
}

TEST(SuppressDoubleChunk, RemovesWhatRepeatsAnotherChunk) {
    const auto square = [](int cells, double width, double bulge) {
        return Patch(cells, cells, [=](double u, double v) {
            return GPointDouble(width * u, v, 0.3 * u + bulge * u * v * (1 - u) * (1 - v));
        });
    };
    const struct {
        const char* name;
        GPolyhedron second;
        bool removesBoth;
        std::uint32_t left;
    } cases[] = {
        {"meshed otherwise", square(3, 1.0, 0.0), false, 2},
        {"both", square(3, 1.0, 0.0), true, 0},
        {"a little wider", square(3, 1.005, 0.0), false, 20},
        {"bulging within the same box", square(3, 1.0, 0.01), false, 20},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Mesh mesh = Analysed(Together(square(1, 1.0, 0.0), c.second));
        for (Triangle* const t : mesh.GetTriangles()) GetHealingEd(t)->ChunkId = t->TableIndex < 2 ? 0 : 1;
        const auto [output, code] = SuppressDoubleChunk::Compute({&mesh, c.removesBoth});
        EXPECT_EQ(code, SuppressDoubleChunk::ExitCode::Success);
        EXPECT_EQ(output.Mesh.GetTriangleCount(), c.left);
    }
}

TEST(SuppressDoubleChunk, OpensNothingWhereTheSurfaceGoesOn) {
    const struct {
        const char* name;
        std::vector<GPointDouble> points;
        std::vector<Corners> triangles;
        std::uint32_t left;
    } cases[] = {
        {"two halves of a lens, on the same vertices",
         {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 1}, {5, 5, 5}},
         {{0, 1, 2}, {0, 2, 3}, {0, 1, 3}, {1, 2, 3}, {0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}},
         8},
        {"a bent polygon whose two sides are cut along other diagonals",
         {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0.1}, {5, 5, 5}},
         {{0, 1, 2}, {0, 2, 3}, {0, 1, 3}, {1, 2, 3}, {0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}},
         6},
        {"two surfaces that touch in a triangle",
         {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, -1}},
         {{0, 1, 2}, {0, 1, 2}, {0, 1, 3}, {1, 2, 3}, {2, 0, 3}, {0, 1, 4}, {1, 2, 4}, {2, 0, 4}},
         8},
        {"a fold",
         {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 1, 1}, {-1, 0, 0}, {-1, 0, 1}},
         {{0, 1, 2}, {1, 0, 2}, {2, 1, 3}, {1, 2, 4}, {0, 2, 5}, {2, 0, 6}},
         4},
        {"a sheet that lies there twice",
         {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0.5, 0.5, 0.1}},
         {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}, {0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}},
         4},
        {"one that faces both ways",
         {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0.5, 0.5, 0.1}},
         {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}, {1, 0, 4}, {2, 1, 4}, {3, 2, 4}, {0, 3, 4}},
         4},
        {"a plate thinner than the absolute accuracy",
         {{0, 0, 0}, {4e-4, 0, 0}, {0, 4e-4, 0}, {0, 0, 8e-6}, {4e-4, 0, 8e-6}, {0, 4e-4, 8e-6}, {-4e-4, 0, 0}},
         {{0, 2, 1}, {3, 4, 5}, {0, 1, 4}, {0, 4, 3}, {0, 3, 5}, {0, 5, 2}, {1, 2, 5}, {1, 5, 4}, {0, 3, 6}},
         9},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Mesh mesh = FromArrays(c.points, c.triangles);
        EXPECT_EQ(SuppressDoubleChunk::Compute({&mesh}).Output.Mesh.GetTriangleCount(), c.left);
    }
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details

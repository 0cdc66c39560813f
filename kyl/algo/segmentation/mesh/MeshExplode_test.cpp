/*
 * Checks the cutting of meshes into pieces, through MeshExplode and through the DivideZones that
 * it calls, and the removal of small pieces by GridFinalize. Shapes with known counts, such as a
 * cube of 12 triangles and a sphere of 80, are set apart in one mesh by Together, so the counts
 * tell which piece is which and in what order they came.
 */
#include "kyl/algo/segmentation/mesh/MeshExplode.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/scanner/grid/GridFinalize.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;

GPolyhedron Together(GPolyhedron a, GPolyhedron b, const Math::Algebra::GVector3& way) {
    b += way;
    a.AddCompound(b, 0, nullptr);
    return a;
}

TEST(MeshExplode, Pieces) {
    using Counts = std::vector<std::uint32_t>;
    // The five points become six: the triangles share no edge, so they are two pieces, and each
    // needs its own copy of vertex 0.
    const auto twoTriangles = [] {  // with a common vertex
        return Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}}, {{0, 1, 2}, {0, 3, 4}});
    };
    const struct {
        const char* name;
        Mesh mesh;
        Counts triangles, vertices;
    } cases[] = {
        {"empty", Mesh(), {}, {}},
        {"one", Mesh(Shapes::Cube()), {12}, {8}},
        {"a vertex that nothing uses",
         Mesh(Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {9, 9, 9}}, {{0, 1, 2}})),
         {1},
         {3}},
        {"a common vertex", Mesh(twoTriangles()), {1, 1}, {3, 3}},
        {"the larger one last", Mesh(Together(Shapes::Cube(), Shapes::Sphere(1), {5, 0, 0})), {80, 12}, {42, 8}},
    };
    for (const auto& [name, mesh, triangles, vertices] : cases) {
        SCOPED_TRACE(name);
        const std::uint32_t before = mesh.GetTriangleCount();
        const auto [output, exitCode] = MeshExplode::Compute({mesh});
        EXPECT_EQ(exitCode, before == 0 ? MeshExplode::ExitCode::EmptyMesh : MeshExplode::ExitCode::Success);
        Counts foundTriangles, foundVertices;
        for (const Mesh& piece : output.Meshes) {
            EXPECT_EQ(piece.Convert().GetBrokenInvariant(), "");
            foundTriangles.push_back(piece.GetTriangleCount());
            foundVertices.push_back(piece.GetVertexCount());
        }
        EXPECT_EQ(foundTriangles, triangles);
        EXPECT_EQ(foundVertices, vertices);
        EXPECT_EQ(mesh.GetTriangleCount(), before);
        EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
    }
}

TEST(MeshExplode, MarkedZones) {
    auto sheet = std::make_unique<GPolyhedron>(Shapes::Sheet(4, 1));
    for (auto* t : sheet->Triangles) {
        const double x = (t->Corner(0).x + t->Corner(1).x + t->Corner(2).x) / 3.0;
        // The centres of the eight triangles lie at a third and two thirds of each cell: two
        // triangles get mark 0, two get 1, and the four beyond x = 2 get 2.
        t->Scratch = reinterpret_cast<void*>(std::uintptr_t(x < 1.0 ? 0 : x < 2.0 ? 1 : 2));
    }
    const auto zones = GPolyhedron::DivideZones(std::move(sheet), true);
    // Mark 0 puts a triangle in no zone, so those two are gone. The four of mark 2 come before the
    // two of mark 1.
    ASSERT_EQ(zones.size(), 2u);
    EXPECT_EQ(zones[0]->Triangles.size(), 4u);
    EXPECT_EQ(zones[1]->Triangles.size(), 2u);
    for (const auto& zone : zones) {
        EXPECT_EQ(zone->GetBrokenInvariant(), "");
        for (const auto* t : zone->Triangles) EXPECT_EQ(t->Scratch, nullptr);
    }
}

TEST(MeshExplode, PiecesKeepTheRangeOfValues) {
    constexpr int Textured = 4;  // as files may say
    for (const int more : {0, Textured}) {
        GPolyhedron mesh = Together(Shapes::Cube(), Shapes::Cube(), {5, 0, 0});
        mesh.SetType(GPolyhedron::CompressedValue | more);
        mesh.SetGradientRange(-2.0f, 3.0f);
        const auto zones = GPolyhedron::DivideZones(std::make_unique<GPolyhedron>(mesh), false);
        ASSERT_EQ(zones.size(), 2u);
        for (const auto& zone : zones) {
            EXPECT_EQ(zone->GetType(), mesh.GetType());
            // The types are compared before this call, as it takes the added bit off again to read
            // the range.
            zone->SetType(GPolyhedron::CompressedValue);
            float min = 0.0f, max = 0.0f;
            EXPECT_EQ(zone->GetGradientRange(min, max), 0);
            EXPECT_EQ(std::pair(min, max), std::pair(-2.0f, 3.0f)) << more;
        }
    }
}

TEST(GridFinalize, RemovesSmallPieces) {
    const GPolyhedron both = Together(Shapes::Cube(), Shapes::Sphere(1), {5, 0, 0});
    // A piece with just the minimum stays: 12 keeps the cube, 13 leaves only the sphere's 80, and
    // 81 removes both.
    const std::pair<int, std::size_t> cases[] = {{1, 92}, {12, 92}, {13, 80}, {81, 0}};
    for (const auto& [minimum, left] : cases) {
        GPolyhedron mesh(both);
        GridFinalize::RemoveSmallPieces(mesh, minimum);
        EXPECT_EQ(mesh.Triangles.size(), left) << minimum;
    }
    // A mesh of one piece stays whole, though its 12 triangles are below the minimum of 100.
    GPolyhedron cube = Shapes::Cube();
    GridFinalize::RemoveSmallPieces(cube, 100);
    EXPECT_EQ(cube.Triangles.size(), 12u);
}

}  // namespace
}  // namespace kyl::Algo::Segmentation

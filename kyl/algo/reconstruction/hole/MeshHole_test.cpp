/*
 * Checks how holes are found, measured, sorted, cleaned and filled, on small generated shapes
 * whose counts can be worked out by hand. A shape first loses the triangles around chosen
 * vertices; the holes then found are compared by their numbers of edges, in the order of the list.
 * The filling tests pass such holes on to the filler and look at the mesh and the exit code
 * afterwards. The last test needs no mesh and works on a ring of cells alone.
 */
#include "kyl/algo/reconstruction/hole/MeshHole.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using ExitCode = FillHole::ExitCode;

// Without the triangles around the vertices nearest to these places.
Mesh WithHoles(GPolyhedron&& mesh, const std::vector<GPointDouble>& places) {
    for (const GPointDouble& place : places) {
        MeshVertex* const v = *std::min_element(
            mesh.Vertices.begin(), mesh.Vertices.end(), [&](const MeshVertex* a, const MeshVertex* b) {
                return (a->Position - place).SquareLength() < (b->Position - place).SquareLength();
            });
        std::vector<Triangle*> around;
        for (Triangle* t : mesh.Triangles)
            if (t->FindVertexIndex(v) >= 0) around.push_back(t);
        mesh.RemoveTriFromPoly(around);
    }
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    return Mesh(std::move(mesh));
}

// As files have them.
Mesh WithTurnedTriangles(const Mesh& mesh) {
    Mesh turned = mesh;
    for (Triangle* const t : turned.GetTriangles())
        if (t->TableIndex % 5 == 0) t->Invert(0);
    return turned;
}

std::vector<unsigned> SizesOf(const std::vector<MeshHole>& holes) {
    std::vector<unsigned> sizes;
    for (const MeshHole& hole : holes) sizes.push_back(hole.Size());
    return sizes;
}

// A sheet of 10 by 10 squares has 4 * 10 = 40 border edges, and that border counts as a hole, too.
// An inner vertex has six triangles, so without them a ring of 6 edges is left. The rings around
// (3, 5) and (5, 5) both pass (4, 5); they must come out as 6 and 6, not as one of 12.
TEST(MeshHole, Extraction) {
    using Sizes = std::vector<unsigned>;
    const auto sheet = [] { return Shapes::Sheet(10, 10); };
    const struct {
        const char* name;
        Mesh mesh;
        Sizes sizes;
    } cases[] = {
        {"closed", Mesh(Shapes::Cube()), {}},
        {"one triangle", Mesh(Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}})), {3}},
        {"a hole in a sheet", WithHoles(sheet(), {{5, 5, 0}}), {40, 6}},
        {"holes that touch in a vertex", WithHoles(sheet(), {{3, 5, 0}, {5, 5, 0}}), {40, 6, 6}},
        {"triangles turned over", WithTurnedTriangles(WithHoles(sheet(), {{5, 5, 0}})), {40, 6}},
        {"holes with one row of triangles between", WithHoles(sheet(), {{3, 3, 0}, {6, 6, 0}}), {40, 6, 6}},
    };
    for (const auto& [name, constMesh, sizes] : cases) {
        SCOPED_TRACE(name);
        Mesh mesh = constMesh;
        const auto holes = MeshHole_Helpers::ExtractAllHoles(mesh, nullptr);
        EXPECT_EQ(SizesOf(holes), sizes);
        EXPECT_EQ(SizesOf(MeshHole_Helpers::UpdateMeshHoles(holes)), sizes);
        for (const MeshHole& hole : holes) {
            EXPECT_TRUE(hole.IsUnique());
            EXPECT_TRUE(hole.ToMultiline().IsClosed());
            EXPECT_NEAR(hole.ToMultiline().GetLength(), hole.Length(), 1e-9);
            hole.ForEachCell([](const KylContTriExtCell& cell) {
                // Edge k of a triangle runs from corner k to corner (k + 1) % 3. So the cell's
                // vertex tells which edge it is; that edge must be free and end where the next
                // cell begins.
                const int edge = cell.BorderTriangle->FindVertexIndex(cell.BorderVertex);
                // On failure this leaves only the lambda, which is enough to keep -1 from being
                // used as an index below.
                ASSERT_GE(edge, 0);
                EXPECT_EQ(cell.BorderTriangle->Neighbor[edge], nullptr);
                EXPECT_EQ(cell.BorderTriangle->Vertex[(edge + 1) % 3], cell.Next->BorderVertex);
            });
        }
    }
}

TEST(MeshHole, EndsBesideTrianglesWithARepeatedCorner) {
    const Mesh sheet = WithHoles(Shapes::Sheet(4, 4), {{2, 2, 0}});
    for (std::uint32_t i = 0; i < sheet.GetTriangleCount(); ++i)
        for (int k = 0; k < 3; ++k) {
            Mesh mesh = sheet.Clone();
            Triangle& t = mesh.GetTriangle(i);
            MeshVertex* const kept = t.Vertex[(k + 1) % 3];
            for (Triangle* const other : mesh.GetTriangles()) std::ranges::replace(other->Vertex, t.Vertex[k], kept);
            // The sheet has 16 outer edges and the hole 6, which makes 22 free edges; a longer
            // ring would have used one of them twice.
            for (const MeshHole& hole : MeshHole_Helpers::ExtractAllHoles(mesh, nullptr)) EXPECT_LE(hole.Size(), 22u);
        }
}

TEST(MeshHole, LargestInPart) {
    GPolyhedron first = Shapes::Sheet(10, 10), second = Shapes::Sheet(3, 3);
    // Moved by 20, the second sheet is a piece of its own, and its border of 12 is the largest
    // there. The hole of 6 lies in the piece with the border of 40, and so gets 40.
    second += Math::Algebra::GVector3(20, 0, 0);
    first.AddCompound(second, 0, nullptr);
    Mesh mesh = WithHoles(std::move(first), {{5, 5, 0}});
    const auto holes = MeshHole_Helpers::ExtractAllHoles(mesh, nullptr);
    EXPECT_EQ(SizesOf(holes), (std::vector<unsigned>{40, 12, 6}));
    EXPECT_EQ(MeshHole_Helpers::LargestHoleInPart(holes, mesh), (std::vector<unsigned>{40, 12, 40}));
}

TEST(MeshHole, CleaningTakesTheTrianglesAwayThatStickOut) {
    Mesh sheet(Shapes::Sheet(10, 10));  // two of its corners are single triangles
    MeshHole border = MeshHole_Helpers::ExtractAllHoles(sheet, nullptr).at(0);
    // Each of the two corner triangles has two edges on the border, and its third edge takes their
    // place: 40 - 2 = 38 edges and 200 - 2 = 198 triangles.
    MeshHole_Helpers::CleanBorder(sheet, border);
    EXPECT_EQ(border.Size(), 38u);
    EXPECT_EQ(sheet.GetTriangleCount(), 198u);
    EXPECT_EQ(sheet.Convert().GetBrokenInvariant(), "");

    Mesh triangle(Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}));
    border = MeshHole_Helpers::ExtractAllHoles(triangle, nullptr).at(0);
    MeshHole_Helpers::CleanBorder(triangle, border);
    EXPECT_TRUE(border.IsEmpty());
    EXPECT_EQ(triangle.GetTriangleCount(), 0u);
}

// The strip has 2 * (12 + 1) = 26 edges and a diagonal of about 12.04, the square 4 * 8 = 32 edges
// and a diagonal of about 11.31. So the square is first by edges, and the strip by bounding box.
TEST(MeshHole, TheLongestIsNotTheOneWithMostEdges) {
    GPolyhedron strip = Shapes::Sheet(12, 1), square = Shapes::Sheet(8, 8);
    square += Math::Algebra::GVector3(20, 0, 0);
    strip.AddCompound(square, 0, nullptr);
    Mesh mesh(std::move(strip));
    auto holes = MeshHole_Helpers::ExtractAllHoles(mesh, nullptr);
    EXPECT_EQ(SizesOf(holes), (std::vector<unsigned>{32, 26}));
    MeshHole_Helpers::SortByBoundingBox(holes);
    EXPECT_EQ(SizesOf(holes), (std::vector<unsigned>{26, 32}));
}

// Filled holes leave a sound, closed surface that bulges as the shape did.
TEST(FillHole3D, ClosesShapes) {
    const struct {
        const char* name;
        Mesh mesh;
    } cases[] = {
        {"sphere", WithHoles(Shapes::Sphere(3), {{1, 0, 0}, {0, 0, 1}, {-1, -1, 0}})},
        {"torus", WithHoles(Shapes::Torus(), {{2.5, 0, 0}, {-1.5, 0, 0}})},
        {"cube without a corner", WithHoles(Shapes::Cube(), {{1, 1, 1}})},
    };
    for (const auto& [name, constMesh] : cases) {
        for (const bool stops : {false, true}) {
            SCOPED_TRACE(name);
            Mesh mesh = constMesh.Clone();
            const std::size_t before = mesh.GetTriangleCount();
            std::size_t edges = 0;
            FillHole3DExt::Input input;
            input.ForceFilling = true;
            input.StopIfIntersection = stops;
            for (MeshHole& hole : MeshHole_Helpers::ExtractAllHoles(mesh, nullptr)) {
                // A ring of n edges that is closed without new vertices takes n - 2 triangles,
                // such as 4 for 6 edges. The size has to be read before the filling, which empties
                // the hole.
                edges += hole.Size() - 2;
                EXPECT_EQ(FillHole3DExt::Compute(input, {&mesh, &hole, nullptr}), ExitCode::Success);
                EXPECT_TRUE(hole.IsEmpty());
            }
            EXPECT_EQ(mesh.GetTriangleCount(), before + edges);
            EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
            EXPECT_TRUE(mesh.IsClosed());
            EXPECT_EQ(mesh.IsManifold(), Mesh::ExitCodeManifold::Manifold);
        }
    }
}

TEST(FillHole3D, Refusals) {
    Mesh mesh = WithHoles(Shapes::Sheet(10, 10), {{5, 5, 0}});
    const auto fill = [&](const FillHole3DExt::Input& input) {
        // The last hole is the smallest, with 6 edges; the border of 40 comes first. Each call
        // extracts it anew, so none depends on what an earlier one did to its hole.
        MeshHole hole = MeshHole_Helpers::ExtractAllHoles(mesh, nullptr).back();
        return FillHole3DExt::Compute(input, {&mesh, &hole, nullptr});
    };
    FillHole3DExt::Input input;
    input.MaxTriLength = 0.0;
    EXPECT_EQ(fill(input), ExitCode::InvalidMaxTriLength);
    input.MaxTriLength = 0.5;
    EXPECT_EQ(fill(input), ExitCode::FillingFailed);
    EXPECT_EQ(mesh.GetTriangleCount(), 194u);
    MeshHole none;
    EXPECT_EQ(FillHole3DExt::Compute({}, {&mesh, &none, nullptr}), ExitCode::InvalidHole);
}

TEST(KylContTriExtList, Rings) {
    MeshVertex v[6];
    KylContTriExtList list;
    const auto vertices = [&] {
        std::string text;
        const auto* cell = list.First;
        for (unsigned i = 0; i < list.Count; ++i, cell = cell->Next) {
            EXPECT_EQ(cell->Next->Prev, cell);
            text += char('0' + (cell->BorderVertex - v));
        }
        return text;
    };
    for (int i = 1; i < 6; ++i) list.InsertLast(&v[i], nullptr);
    list.InsertFirst(&v[0], nullptr);
    EXPECT_EQ(vertices(), "012345");
    // A cell stands for an edge: the first one goes from 0 to 1 and, turned round, from 1 to 0.
    // That is why the reversed ring begins with 1 and goes on with 0.
    list.Reverse();
    EXPECT_EQ(vertices(), "105432");
    list.Reverse();
    EXPECT_EQ(vertices(), "012345");

    auto* const middle = list.First->Next->Next->Next;
    // The swap relinks cells without knowing the list, so Reset has to set its first cell and
    // count each time. The same swap on the same two cells joins the rings again.
    KylContTriExtList::SwapCountours(list.First, middle);  // two rings of three
    list.Reset(list.First, 3);
    EXPECT_EQ(vertices(), "012");
    KylContTriExtList::SwapCountours(list.First, middle);
    list.Reset(list.First, 6);
    EXPECT_EQ(vertices(), "012345");
    list.RemoveCell(list.Last);
    list.RemoveCell(list.First);
    EXPECT_EQ(vertices(), "1234");
    list.Delete();
    EXPECT_TRUE(list.IsEmpty());
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction

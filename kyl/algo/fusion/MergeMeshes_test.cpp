/*
 * Builds small meshes from shapes, runs MergeMeshes::Compute or CloseTJunctions on them and counts
 * what comes out: pieces, triangles, free edges, area and volume. Merged wraps Compute and expects
 * success; Faces and Square make the patches that most of its callers put together. The tests of
 * CloseTJunctions work on a GPolyhedron directly, which is changed in place, so there the triangle
 * count shows the splits: each adds one triangle. The last two tests look at exit codes too, for
 * hard input and for a stop on the way.
 */
#include "kyl/algo/fusion/MergeMeshes.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <set>
#include <utility>

#include "kyl/algo/fusion/TJunctions_internal.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Algo::Fusion {
namespace {

using namespace Testing;
using std::numbers::pi;
using Mode = MergeMeshes::Mode;
using ExitCode = MergeMeshes::ExitCode;

// A wrong exit code is only noted here and the test goes on, so a caller that takes the first mesh
// relies on there being one.
std::vector<Mesh> Merged(const MergeMeshes::Input& input) {
    auto [output, code] = MergeMeshes::Compute(input);
    EXPECT_EQ(code, ExitCode::Success);
    return output.Meshes;
}

// Of the unit cube, each with so many cells along its edges. Those named face inwards.
std::vector<Mesh> Faces(const std::array<int, 6>& cells, const std::set<int>& inwards = {5}) {
    std::vector<Mesh> faces;
    // The remainder i % 3 picks the axis that is held fixed. Swapping u and v mirrors the patch
    // and so turns its triangles round; faces at 0 need that to face outwards, those at 1 don't.
    for (int i = 0; i < 6; ++i) {
        faces.emplace_back(Shapes::Patch(cells[i], cells[i], [&](double u, double v) {
            if ((i < 3) != inwards.contains(i)) std::swap(u, v);
            // Meant as integer division: 0 for faces 0 to 2, 1 for faces 3 to 5. Face 4 thus lies
            // at {v, 1, u}.
            const double side = i / 3;
            return std::array<GPointDouble, 3>{{{side, u, v}, {v, side, u}, {u, v, side}}}[i % 3];
        }));
    }
    return faces;
}

// In the plane z = 0, from x = left to left + 1, so that Square(2, 0.0) and Square(3, 1.0) adjoin
// at x = 1 with unlike grids.
Mesh Square(int cells, double left) {
    return Shapes::Patch(cells, cells, [=](double u, double v) { return GPointDouble(left + u, v, 0.0); });
}

TEST(MergeMeshes, FacesBecomeACube) {
    // Equal grids meet vertex to vertex, and single cells need welding only. With 2 cells against
    // 3, the border vertices lie at 1/2 against 1/3 and 2/3, so edges must be split before the
    // faces join.
    const struct {
        std::array<int, 6> cells;
        Mode mode;
    } cases[] = {
        {{1, 1, 1, 1, 1, 1}, Mode::MergeOnly},         {{3, 3, 3, 3, 3, 3}, Mode::StitchFreeBorders},
        {{2, 3, 5, 2, 3, 5}, Mode::StitchFreeBorders}, {{2, 3, 5, 5, 2, 3}, Mode::StitchFreeBorders},
        {{1, 9, 1, 4, 1, 7}, Mode::StitchFreeBorders},
    };
    for (const auto& [cells, mode] : cases) {
        for (const bool isOblique : {false, true}) {
            SCOPED_TRACE(testing::PrintToString(cells));
            std::vector<Mesh> faces = Faces(cells);
            // The generator starts from the same seed for each face, so all six get the same
            // motion and still fit together, apart from rounding.
            if (isOblique)
                for (Mesh& face : faces) face.Transform(Random(3).Motion(1000.0));
            const std::vector<GPointDouble> before = CornersOf(faces[0]);
            const std::vector<Mesh> merged = Merged({faces, mode});
            ASSERT_EQ(merged.size(), 1u);
            ExpectSolid(merged[0]);
            EXPECT_NEAR(merged[0].ComputeVolume(), 1.0, 1e-9);
            EXPECT_EQ(CountFlatTriangles(merged[0]), 0u);
            EXPECT_EQ(CornersOf(faces[0]), before);
        }
    }
    // Without stitching, adjoining faces here have only the corners of the cube in common, as 2, 3
    // and 5 cells share no inner border vertex. No edge is shared, so each face stays a piece.
    EXPECT_EQ(Merged({Faces({2, 3, 5, 2, 3, 5})}).size(), 6u);
}

// Faces with equal grids are welded before the others are stitched to them, and must not settle the side alone.
TEST(MergeMeshes, TheSolidFacesAsMostOfItsFaces) {
    // In {2, 2, 3, 3, 5, 5}, faces 0 and 1, 2 and 3, and 4 and 5 adjoin with equal grids. With a =
    // 0 and b = 1, a whole welded pair faces inwards and must be turned by the other four.
    for (const std::array<int, 6>& cells : {std::array{1, 9, 1, 4, 1, 7}, {2, 2, 3, 3, 5, 5}, {2, 2, 2, 2, 2, 2}}) {
        for (int a = 0; a < 6; ++a) {
            // Where b equals a, the set holds one face, so one or two of the six face inwards and
            // the outward ones are the majority every time.
            for (int b = a; b < 6; ++b) {
                SCOPED_TRACE(testing::PrintToString(std::tuple(cells, a, b)));
                ExpectSolid(Merged({Faces(cells, {a, b}), Mode::StitchFreeBorders}).at(0));
            }
        }
    }
}

TEST(MergeMeshes, SolidsThatTouchStayWholeInAnyOrder) {
    // The cubes touch in a whole face, so an edge there has four triangles, two of each cube.
    // Which of them become neighbours decides whether the cubes come apart cleanly.
    Shapes::Arrays cubes =
        Shapes::ToArrays(Shapes::Together(Shapes::GriddedCube(2), Shapes::GriddedCube(2, 1.0, {1, 0, 0})));
    for (unsigned seed = 0; seed < 8; ++seed) {
        // Pairing must not depend on which triangle of such an edge comes first.
        std::ranges::shuffle(cubes.triangles, Random(seed));
        const std::vector<Mesh> merged = Merged({{Shapes::FromArrays(cubes.points, cubes.triangles)}});
        ASSERT_EQ(merged.size(), 2u);
        for (const Mesh& cube : merged) {
            ExpectSolid(cube);
            EXPECT_NEAR(cube.ComputeVolume(), 1.0, 1e-9);
        }
    }
}

TEST(MergeMeshes, BridgesOnlyWhatIsNearEnough) {
    // The gaps are 0.001 and 0.01. Equal grids are bridged by welding alone once the tolerance of
    // 0.002 exceeds the gap; unlike ones need a stitch distance above 0.01, so 0.005 leaves two
    // pieces.
    const std::vector<Mesh> alike{Square(2, 0.0), Square(2, 1.001)}, unlike{Square(2, 0.0), Square(3, 1.01)};
    EXPECT_EQ(Merged({alike}).size(), 2u);
    EXPECT_EQ(Merged({alike, Mode::MergeOnly, 0.002}).size(), 1u);
    EXPECT_EQ(Merged({unlike, Mode::StitchFreeBorders, 1e-5, 0.005}).size(), 2u);
    // No stitch distance is given, so the tolerance of 0.02 stands in for it.
    const std::vector<Mesh> bridged = Merged({unlike, Mode::StitchFreeBorders, 0.02});
    ASSERT_EQ(bridged.size(), 1u);
    // A square of n cells has 4n border edges and loses the n on the bridged side: 6 + 9 = 15 stay
    // free.
    EXPECT_EQ(CountFreeEdges(bridged[0]), 3u * 2 + 3u * 3);
    EXPECT_EQ(Merged({unlike, Mode::StitchFreeBorders, 1e-5, 0.02}).size(), 1u);
}

// A corner touches the long edge of a triangle. That is a junction if a border goes on along the edge.
TEST(CloseTJunctions, SplitNoEdgeForAFlapThatOnlyTouches) {
    // With (0, 0, 0) as the next corner, the flap's border runs back along the long edge, which is
    // split: 3 triangles. With (0.5, -1, 1) both of its edges at (1, 0, 0) lead away, and the 2
    // stay.
    for (const auto& [next, triangles] : {std::pair(GPointDouble(0, 0, 0), 3u), {{0.5, -1, 1}, 2u}}) {
        GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {2, 0, 0}, {1, 1, 0}, {1, 0, 0}, next, {1.5, -1, 0}},
                                              {{0, 1, 2}, {3, 4, 5}});
        Details::CloseTJunctions(mesh, 0.01, 0.01, nullptr);
        EXPECT_EQ(mesh.Triangles.size(), triangles);
    }
}

// With a wide reach, each border vertex grew triangles to all edges around, or to those that begin at the same corner.
TEST(CloseTJunctions, SplitOnlyTheNearestOfTwoEdgesBesideAVertex) {
    for (const unsigned begin : {0u, 3u}) {
        // Vertex 6 lies on the first edge and 2 * 0.6 / 2.088 / 2 = 0.287 from the second, so both
        // are within the reach of 0.3. Only the first may be split, which makes 3 triangles 4.
        GPolyhedron mesh = Shapes::FromArrays(
            {{0, 0, 0}, {2, 0, 0}, {1, 1, 0}, {0, 0, 0}, {2, 0, 0.6}, {1, 1, 0.6}, {1, 0, 0}, {0, 0, 0}, {1.5, -1, 0}},
            {{0, 1, 2}, {begin, 4, 5}, {6, 7, 8}});
        Details::CloseTJunctions(mesh, 0.3, 0.01, nullptr);
        EXPECT_EQ(mesh.Triangles.size(), 4u);
    }
}

// It vanished as soon as an edge was split anywhere.
TEST(CloseTJunctions, ALeafWithItsBackStays) {
    // The first two triangles are there to cause splits, two of them; the last two are the leaf,
    // one triangle each way round. So 4 + 2 = 6 must be left.
    GPolyhedron mesh = Shapes::FromArrays(
        {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0.9, 0, 0}, {1.9, 0, 0}, {0.9, -1, 0}, {5, 0, 0}, {6, 0, 0}, {5, 1, 0}},
        {{0, 1, 2}, {3, 5, 4}, {6, 7, 8}, {6, 8, 7}});
    Details::CloseTJunctions(mesh, 0.01, 0.001, nullptr);
    EXPECT_EQ(mesh.Triangles.size(), 6u);
}

TEST(CloseTJunctions, PlatesAdjoinAlongATenthOfAnEdge) {
    // The edges overlap from x = 0.9 to 1. The vertex at 0.9 splits the edge of the first plate,
    // the one at 1 that of the second, and each plate becomes two triangles.
    GPolyhedron plates = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0.9, 0, 0}, {1.9, 0, 0}, {0.9, -1, 0}},
                                            {{0, 1, 2}, {3, 5, 4}});
    Details::CloseTJunctions(plates, 0.01, 0.001, nullptr);
    EXPECT_EQ(plates.Triangles.size(), 4u);
}

// They were sewn together in places, and rims of single cells even across the sheet. A sharp edge is no sheet.
TEST(CloseTJunctions, TheSkinsOfASheetStayApart) {
    const struct {
        int above;
        double shift;  // as by rounding
        double slope;
    } cases[] = {{3, 0.0, 0.0}, {4, 0.0, 0.0}, {1, 1e-9, 0.0}, {1, -1e-9, 0.0}, {3, 0.0, 0.2}};
    for (const auto& [above, shift, slope] : cases) {
        SCOPED_TRACE(testing::PrintToString(std::tuple(above, shift, slope)));
        const int below = above == 1 ? 1 : 4;
        // Swapped u and v make this skin face the other way from the lower one, as the two sides
        // of a sheet do. They are 0.005 apart, well within the reach of 0.01.
        const auto upper = [=](double u, double v) { return GPointDouble(v + shift, u + shift, 0.005 + slope * u); };
        GPolyhedron skins =
            Shapes::Together(Shapes::Patch(below, below, [](double u, double v) { return GPointDouble(u, v, 0); }),
                             Shapes::Patch(above, above, upper));
        const auto count = skins.Triangles.size();
        Details::CloseTJunctions(skins, 0.01, 0.001, nullptr, Details::Rims::Apart);
        // Flat skins run the same way inwards from their rims, a cosine of 1, and stay apart. A
        // slope of 0.2 gives 1 / sqrt(1.04) = 0.981, below the 0.99 that marks skins, so the rims
        // that meet at y = 0 are sewn.
        EXPECT_EQ(skins.Triangles.size() > count, slope > 0.0);
    }
}

TEST(MergeMeshes, FillsTheHolesThatItIsAskedTo) {
    const auto isGone = [](const GPointDouble& p) {  // two cells of the top, one of the bottom
        return p.x > 0.25 && p.y > 0.25 && p.y < 0.5 && ((p.z > 0.99 && p.x < 0.75) || (p.z < 0.01 && p.x < 0.5));
    };
    const std::vector<Mesh> holed{Shapes::Without(Shapes::GriddedCube(4), isGone)};
    // A closed surface like a sphere has Euler number 2, and each hole takes one away: two holes
    // give 0, one gives 1.
    EXPECT_EQ(EulerNumber(Merged({holed, Mode::StitchFreeBorders})[0]), 0);
    const Mesh bowl = Merged({holed, Mode::StitchAndFillInnerHoles})[0];
    EXPECT_EQ(EulerNumber(bowl), 1);
    // The hole of two cells has a border of 6 edges, that of one cell has 4. The longer stays
    // open.
    EXPECT_EQ(CountFreeEdges(bowl), 6u);
    ExpectSolid(Merged({holed, Mode::StitchAndFillAllHoles})[0]);
    const Mesh tube(Shapes::Tube(1.0, 2.0));  // with round holes
    const Mesh can = Merged({{tube}, Mode::StitchAndFillAllHoles})[0];
    ExpectSolid(can);
    EXPECT_NEAR(can.ComputeVolume(), Shapes::Cylinder(1.0, 2.0).GetVolume(), 1e-9);

    // These cubes don't touch. They end up in one mesh because closed pieces stay together when
    // stitching, not because anything joins them.
    const std::vector<Mesh> solids{Shapes::Cube(), Shapes::Cube(1.0, {3, 0, 0})};
    EXPECT_EQ(Merged({solids}).size(), 2u);
    EXPECT_EQ(Merged({solids, Mode::StitchFreeBorders}).size(), 1u);
}

TEST(MergeMeshes, ASheetGetsNoBackThatWouldCrossIt) {
    for (const double height : {0.0, 0.5}) {
        // The waves vanish along the outline, which is flat at either height, but rise and sink
        // inside it. A back across the outline would cut through them, so the 4 * 9 = 36 border
        // edges must stay free.
        const std::vector<Mesh> sheet{Shapes::Patch(9, 9, [=](double u, double v) {
            return GPointDouble(u, v, height * std::sin(3.0 * pi * u) * std::sin(3.0 * pi * v));
        })};
        const Mesh filled = Merged({sheet, Mode::StitchAndFillAllHoles})[0];
        EXPECT_EQ(CountFreeEdges(filled), height == 0.0 ? 0u : 36u);
    }
}

// Coordinates and values that are linear in the place must still be so afterwards, in the split triangles too.
TEST(MergeMeshes, TexturesAndValuesFollow) {
    using Data::ExtraData::IndexExtraData;
    using Data::ExtraData::TriangleUVCoords;
    const auto image = [](const char* name) { return Texture::KylTextureStatic(IO::FilePath(name)); };
    std::vector<Mesh> squares{Square(2, 0.0), Square(3, 1.0), Square(5, 2.0)};
    // The same picture has number 0 in the first square and number 1 in the second. After merging,
    // both must lead to one texture, and three added textures become two.
    squares[0].Convert().AddTexture(image("a.png").GetCopy());
    squares[1].Convert().AddTexture(image("b.png").GetCopy());
    squares[1].Convert().AddTexture(image("a.png").GetCopy());
    for (unsigned short i = 0; i < 3; ++i) {
        GPolyhedron& square = squares[i].Convert();
        square.SetType(GPolyhedron::FloatValue);
        // The third square has no texture, which must not become one of its neighbours' by the
        // merge.
        square.TextureNumberSet(i < 2 ? i : 0xFFFF, true);
        square.AddVertexExtraData(General::GetFactoryTypeId<IndexExtraData>(), nullptr);
        for (MeshVertex* const v : square.Vertices) v->Colour.SetValueFloat(float(v->Position.x));
        for (Triangle* const t : square.Triangles) {
            auto* const uv = new TriangleUVCoords;
            for (unsigned short k = 0; k < 3; ++k) uv->SetCoords(k, {t->Corner(k).x, t->Corner(k).y});
            t->ExtraData.AddExtraData(*uv);
        }
    }
    const std::vector<Mesh> merged = Merged({squares, Mode::StitchFreeBorders});
    ASSERT_EQ(merged.size(), 1u);
    const GPolyhedron& mesh = merged[0].Convert();
    EXPECT_EQ(mesh.Textures.size(), 2u);
    EXPECT_TRUE(mesh.IsExtraDataDefinedOnAllVertices(General::GetFactoryTypeId<IndexExtraData>()));
    float min = -1.0f, max = -1.0f;
    EXPECT_EQ(mesh.GetGradientRange(min, max), 0);
    EXPECT_EQ(std::pair(min, max), std::pair(0.0f, 3.0f));
    for (const Triangle* const t : mesh.Triangles) {
        // The sum of the three x is below 6 just where the triangle's centre lies left of x = 2,
        // that is in the first two squares.
        const bool isTextured = t->Corner(0).x + t->Corner(1).x + t->Corner(2).x < 6.0;
        EXPECT_EQ(t->Texture, isTextured ? mesh.GetTextureID(image("a.png")) : 0xFFFF);
        const auto* const uv = static_cast<const TriangleUVCoords*>(
            t->ExtraData.GetExtraData(General::GetFactoryTypeId<TriangleUVCoords>()));
        ASSERT_NE(uv, nullptr);
        for (unsigned short k = 0; k < 3; ++k)
            ExpectNear(GPointDouble(uv->GetCoords(k).x, uv->GetCoords(k).y, 0.0), t->Corner(k), 1e-6);
    }
}

TEST(MergeMeshes, HardInput) {
    for (const auto& [name, mesh] : HardInput::Meshes()) {
        for (const Mode mode : {Mode::MergeOnly, Mode::StitchFreeBorders, Mode::StitchAndFillAllHoles}) {
            SCOPED_TRACE(name + ", mode " + std::to_string(int(mode)));
            const auto [output, code] = MergeMeshes::Compute({{mesh}, mode});
            EXPECT_EQ(code, name == "empty"     ? ExitCode::EmptyInput
                            : name == "no area" ? ExitCode::MeshBuildFailed
                                                : ExitCode::Success);
            // Filling holes may add area but merging must not lose any, hence a lower bound only.
            double area = 0.0;
            for (const Mesh& piece : output.Meshes) {
                ExpectSound(piece, CountDoubledEdges(mesh));
                area += piece.ComputeSurface();
            }
            // The bound doesn't hold where doubled triangles count once.
            if (name == "turned and doubled") continue;
            EXPECT_GE(area, mesh.ComputeSurface() - 1e-6);
        }
    }
}

TEST(MergeMeshes, AStopLeavesNoMesh) {
    const HandledExceptions handled;
    std::vector<Mesh> open = Faces({9, 9, 9, 9, 9, 9});
    open.pop_back();
    // Input only refers to its vector. The one from Faces is bound within the braces and so lives
    // as long as cases does.
    const struct {
        double fraction;
        MergeMeshes::Input input;
    } cases[] = {{0.45, {Faces({2, 3, 5, 2, 3, 5}), Mode::StitchFreeBorders}},
                 {0.99, {open, Mode::StitchAndFillAllHoles}}};  // while the hole is filled
    // Taken by value, as the gauge is set in the copy while cases is const.
    for (auto [fraction, input] : cases) {
        SCOPED_TRACE(fraction);
        StoppingGauge gauge(fraction);
        input.ProgressBar = &gauge;
        const auto [output, code] = MergeMeshes::Compute(input);
        EXPECT_EQ(code, ExitCode::ExceptionOccurred);
        // Pieces finished before the stop must not get out either.
        EXPECT_TRUE(output.Meshes.empty());
    }
}

}  // namespace
}  // namespace kyl::Algo::Fusion

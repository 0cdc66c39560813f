// GPolyhedron::TextureMapping.
#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/texture/KylTextureMap.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Texture {
namespace {

using namespace Testing;
using Option = GPolyhedron::TextureOption;
using Result = GPolyhedron::TextureResult;
using Visibility = KylTextureMap::Visibility;

constexpr std::uint16_t None = Triangle::NoTexture;

// Adds a camera with an angle of view of 90 degrees.
KylTextureMap& AddCamera(GPolyhedron& mesh, const GPointDouble& eye, const GPointDouble& target) {
    // The mesh takes the map over, and no test deletes it. The reference stays useful for changing
    // the camera between two mappings.
    auto* const map = new KylTextureMap;
    map->Width = map->Height = 1000;
    CamInternalParams& lens = map->GetInternalParams();
    // Half the sensor is 10, as long as the focal length, so the view opens by 45 degrees to each
    // side.
    lens.FocalX = lens.FocalY = 10.0;
    lens.SensorWidth = lens.SensorHeight = 20.0;
    Matrix3x3 frame;
    // The vector runs from the target back to the eye, so the z axis of this frame points away
    // from what the camera looks at.
    frame.InitLandmarkZ(eye - target);
    map->SetExternalParams({frame.Transpose(), eye});
    mesh.AddTexture(map);
    return *map;
}

GPointDouble CentroidOf(const Triangle& t) { return (t.Corner(0) + t.Corner(1) + t.Corner(2)) / 3.0; }

std::ptrdiff_t Count(const GPolyhedron& mesh, std::uint16_t texture) {
    return std::ranges::count(mesh.Triangles, texture, &Triangle::Texture);
}

TEST(TextureMapping, GivesEachFaceOfACubeTheCameraBeforeIt) {
    std::vector<GVector3> sides = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    Random random;
    for (const GPointDouble& centre : {GPointDouble(), GPointDouble(1, 2, 3), HardInput::MapOrigin}) {
        GPolyhedron cube = Shapes::GriddedCube(8, 2.0, centre - GVector3(1, 1, 1));
        // Camera i always stands before sides[i], in whatever order the sides come. Shuffling them
        // shows that the choice follows the geometry and not the index.
        std::ranges::shuffle(sides, random);
        // Each sees two more faces at a slant.
        for (const GVector3& side : sides) AddCamera(cube, centre + side * 5.0 + GVector3(1.2, 1.2, 1.2), centre);
        ASSERT_EQ(cube.TextureMapping(0, nullptr), Result::Done);
        for (const Triangle* const t : cube.Triangles) {
            ASSERT_LT(t->Texture, 6);
            EXPECT_GT(Dot(sides[t->Texture], t->GetNormal(1)), 0.99);
        }

        // The coordinates stored with the triangles of texture 3 have to be those that its map
        // projects, except that v has the opposite sign.
        const auto face = cube.TextureSubPolyGet(3, false);
        for (const Triangle* const t : face->Triangles) {
            using Data::ExtraData::TriangleUVCoords;
            const auto* const fixed = t->ExtraData.GetExtraData(General::GetFactoryTypeId<TriangleUVCoords>());
            double uv[2];
            static_cast<const KylTextureMap*>(cube.Textures[3])->ProjectPtToImage(t->Corner(1), uv, 0, true);
            EXPECT_NEAR(static_cast<const TriangleUVCoords*>(fixed)->GetCoords(1).x, uv[0], 1e-6);
            EXPECT_NEAR(static_cast<const TriangleUVCoords*>(fixed)->GetCoords(1).y, -uv[1], 1e-6);
        }
    }
}

TEST(TextureMapping, ChoosesAlikeInAnyOrder) {
    for (const int options : {0, int(Option::ByImageCentre)}) {
        // The copy is made before any camera is added, so both meshes have the same triangles and
        // differ only in the order of their textures.
        GPolyhedron a = Shapes::Sheet(10, 10), b = a;
        const GPointDouble left(-4, 5, 9), right(13, 4, 10);
        AddCamera(a, left, {2, 5, 0}), AddCamera(a, right, {8, 5, 0});
        AddCamera(b, right, {8, 5, 0}), AddCamera(b, left, {2, 5, 0});
        ASSERT_EQ(a.TextureMapping(options, nullptr), Result::Done);
        ASSERT_EQ(b.TextureMapping(options, nullptr), Result::Done);
        for (const Triangle* const t : a.Triangles) {
            // The left camera is 0 in one mesh and 1 in the other, so indices that add up to 1
            // mean the same camera.
            EXPECT_EQ(t->Texture + b.Triangles[t->TableIndex]->Texture, 1);
            const double x = CentroidOf(*t).x;
            // Between x = 2 and x = 8 either camera may win. Outside, the nearer one must: 0 on
            // the left, 1 on the right.
            EXPECT_TRUE(std::abs(x - 5.0) < 3.0 || t->Texture == (x > 5.0)) << x;
        }
    }
}

TEST(TextureMapping, LeavesOutWhatAPlateHides) {
    // Its shadow reaches from 2.9 to 7.1: over 32 triangles wholly, and over no other centroid.
    const GPolyhedron plate =
        Shapes::Patch(1, 1, [](double u, double v) { return GPointDouble(3.95 + 2.1 * u, 3.95 + 2.1 * v, 5.0); });
    GPolyhedron mesh = Shapes::Together(Shapes::Sheet(10, 10), plate);
    // The plate hangs halfway between the eye and the sheet, so its half width of 1.05 casts a
    // shadow of 2.1 around 5. The squares from 3 to 7 lie wholly within: 4 by 4 of them, with two
    // triangles each.
    KylTextureMap& map = AddCamera(mesh, {5, 5, 10}, {5, 5, 0});
    for (const int mode : {int(Visibility::ByCentroid), int(Visibility::ByAnyCorner), int(Visibility::Unchecked)}) {
        map.VisibilityMode = std::uint16_t(mode);
        ASSERT_EQ(mesh.TextureMapping(0, nullptr), Result::Done);
        // The plate itself is seen in each mode, so the count holds only triangles of the sheet.
        EXPECT_EQ(Count(mesh, None), mode == Visibility::Unchecked ? 0 : 32);
    }
    map.VisibilityMode = 3;
    EXPECT_EQ(mesh.TextureMapping(0, nullptr), Result::NothingMapped);
}

TEST(TextureMapping, GivesNothingToACameraThatLooksAway) {
    GPolyhedron mesh = Shapes::Sheet(4, 4);
    KylTextureMap& map = AddCamera(mesh, {2, 2, 5}, {2, 2, 9});
    EXPECT_EQ(mesh.TextureMapping(0, nullptr), Result::NothingMapped);
    map.Projection = ProjectionType::Equirectangular;  // which sees all around
    EXPECT_EQ(mesh.TextureMapping(0, nullptr), Result::Done);
    // The sheet's 4 by 4 squares have two triangles each, so this is the whole mesh.
    EXPECT_EQ(Count(mesh, 0), 32);
}

TEST(TextureMapping, DrapesAFisheyeAsItWasCalibrated) {
    for (const double down : {1.0, -1.0}) {  // the way that v runs
        // From the middle of a room, the photograph shows the half that lies towards -z.
        const auto inPhotograph = [&](const GPointDouble& p) {
            const GVector3 way = GVector3(p).Normalized();
            // A point 90 degrees off the axis lands 0.45 from the middle. The half room thus fills
            // a circle of 0.9 of the width, which the calibration has to discover from the points
            // alone.
            return GPointDouble(0.5 + 0.45 * way.x, 0.5 - down * 0.45 * way.y, 0.0);
        };
        GPolyhedron room = Shapes::GriddedCube(5, 2.0, {-1, -1, -1});
        auto* const map = new KylTextureMap;
        room.AddTexture(map);
        map->Width = map->Height = 1000;
        for (const MeshVertex* const v : room.Vertices) {
            // Only what the photograph shows may serve as a reference: a point at +z would get the
            // same place in it as its mirror image at -z.
            if (v->Position.z > 0.0) continue;
            auto* const picked = new KylTexRefPoint;
            picked->Point = v->Position;
            picked->ImagePoint = inPhotograph(v->Position);
            map->AddRefPoint(picked);
        }
        GPointDouble eye;
        GVector3 direction;
        // The eye and direction handed back aren't looked at; the mapping uses the camera that
        // this call leaves in the map.
        ASSERT_EQ(map->ComputeTransformation(eye, direction, 0, KylTextureMap::Estimate::Fisheye), 0);

        ASSERT_EQ(room.TextureMapping(0, nullptr), Result::Done);
        for (const Triangle* const t : room.Triangles) {
            // Triangles that cross the rim of the photograph at z = 0 must stay without texture.
            // One with corners at -0.2, -0.2 and 0.2 has its centroid at about -0.07, and so isn't
            // expected to be covered.
            ASSERT_EQ(t->Texture == 0, CentroidOf(*t).z < -0.2) << down;
            if (t->Texture == None) continue;
            std::array<std::array<double, 2>, 3> uv;
            ASSERT_TRUE(map->ProjectTriToImage(t, uv));
            ASSERT_NEAR(uv[0][0], inPhotograph(t->Corner(0)).x, 1e-6);
            ASSERT_NEAR(uv[0][1], inPhotograph(t->Corner(0)).y, 1e-6);
        }
    }
}

TEST(TextureMapping, ReplacesWhatItsOptionsAllow) {
    // Each case lists the options and the textures expected on triangles 0 to 2. Texture 2 is the
    // only camera that faces the sheet. By default just the static image stays; KeepExisting also
    // spares the camera that looks away, and outweighs ReplaceStatic when both are set.
    const std::pair<int, std::array<std::uint16_t, 3>> cases[] = {
        {0, {0, 2, 2}},
        {Option::ReplaceStatic, {2, 2, 2}},
        {Option::KeepExisting, {0, 1, 2}},
        {Option::KeepExisting | Option::ReplaceStatic, {0, 1, 2}}};
    for (const auto& [options, expected] : cases) {
        GPolyhedron mesh = Shapes::Sheet(2, 1);
        mesh.AddTexture(new KylTextureStatic);
        AddCamera(mesh, {1, 0, 5}, {1, 0, 9});
        AddCamera(mesh, {1, 0, 5}, {1, 0, 0});
        // Triangle 2 gets an index beyond the three textures of the mesh. It counts as having
        // none, so it is mapped under all options.
        mesh.Triangles[0]->Texture = 0, mesh.Triangles[1]->Texture = 1, mesh.Triangles[2]->Texture = 3;
        EXPECT_EQ(mesh.TextureMapping(options, nullptr), Result::Done);
        for (int i = 0; i < 3; ++i) EXPECT_EQ(mesh.Triangles[i]->Texture, expected[i]) << options;
    }
}

TEST(TextureMapping, TellsWhatWentWrong) {
    GPolyhedron mesh = Shapes::Sheet(4, 4);
    EXPECT_EQ(mesh.TextureMapping(0, nullptr), Result::NoTexture);
    AddCamera(mesh, {2, 2, 9}, {2, 2, 0});
    // A width of 500 with a height of 1000 contradicts the square sensor. The result reports this
    // camera, yet the first one still covers all 32 triangles.
    AddCamera(mesh, {2, 2, 5}, {2, 2, 0}).Width = 500;
    EXPECT_EQ(mesh.TextureMapping(0, nullptr), Result::CameraFailed);
    EXPECT_EQ(Count(mesh, 0), 32);

    const QuietLog quiet;
    StoppingGauge gauge;
    // A run that the gauge stops is a failure, and the textures of the run before must still be in
    // place.
    EXPECT_EQ(mesh.TextureMapping(0, &gauge), Result::Failure);
    EXPECT_EQ(Count(mesh, 0), 32);
}

TEST(TextureMapping, SurvivesHardMeshes) {
    for (auto& [name, handle] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        GPolyhedron& mesh = handle.Convert();
        // Counted before the mapping, as the measure for the check afterwards: these meshes may
        // have such edges from the start, and the mapping must not add to them.
        const std::size_t doubledEdges = CountDoubledEdges(mesh);
        const GPointDouble at = mesh.Vertices.empty() ? GPointDouble() : mesh.Vertices[0]->Position;
        AddCamera(mesh, at + GVector3(10, 20, 30), at);
        // This eye lies exactly on a vertex, so the direction from it to that corner has no
        // length. The panorama sees all around, which brings those triangles into play.
        AddCamera(mesh, at, at + GVector3(1, 1, 1)).Projection = ProjectionType::Equirectangular;
        EXPECT_EQ(mesh.TextureMapping(0, nullptr), name == "empty" ? Result::NothingMapped : Result::Done);
        ExpectSound(mesh, doubledEdges);
    }
}

}  // namespace
}  // namespace kyl::Texture

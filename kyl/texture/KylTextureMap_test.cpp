/*
 * Checks that a photo on a mesh shows each point at the right place, and that this survives
 * copying, moving, storing and damage. Most tests start from one of two maps: a plain one with
 * unit lengths, whose results can be worked out by hand, and a realistic one that sees the unit
 * cube. The tests of motion and storage project the same points through the photo before and
 * after, and compare places instead of members, since old records cannot keep all members. Records
 * that the program no longer writes are put together byte by byte, in the order in which the
 * reader takes them.
 */
#include "kyl/texture/KylTextureMap.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/foundation/Record.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Texture {
namespace {

using IO::FilePath;
using Record::Write;
using Testing::MemoryStream;
using UV = std::array<double, 2>;
using enum ProjectionType;

// At the origin, looking down; focal length and sensor are 1.
KylTextureMap Simple(ProjectionType type) {
    KylTextureMap map(FilePath("photo.jpg"), type);
    CamInternalParams& lens = map.GetInternalParams();
    // With unit lengths, u is x / depth + 0.5 for a perspective image, without further factors.
    lens.FocalX = lens.FocalY = lens.SensorWidth = lens.SensorHeight = 1.0;
    // The default pose turns y and z round on the way into the frame of the image: (0.2, -0.1, -1)
    // in the world arrives there as (0.2, 0.1, 1).
    map.SetExternalParams({});
    return map;
}

// It sees the unit cube, and has something in each field that all versions store.
KylTextureMap Photo() {
    KylTextureMap map(IO::GetTempDir() / FilePath("photo.jpg"), Perspective);
    map.Width = 4608;
    map.Height = 3072;
    map.VisibilityMode = 1;
    map.Offset = {1, 2, 3};
    CamInternalParams& lens = map.GetInternalParams();
    // Old records hold the lengths of the lens as floats. These values, and 1 / 128 below, are
    // exact in a float, so a round trip does not change them.
    lens.FocalX = lens.FocalY = 30.0;
    lens.SensorWidth = 36.0;
    lens.SensorHeight = 24.0;
    lens.PixelSize = 1.0 / 128.0;
    lens.K = {0, -0.1, 0.02, 0, 0, 0, 0};
    CamExternalParams pose;
    pose.SetOrientation(0.1, -0.2, 0.7, 0, 0);
    // The camera looks against its third axis. Stepping back 4 along that axis from the middle of
    // the cube puts the whole cube in view.
    pose.SetPosition(GPointDouble(0.5, 0.5, 0.5) + pose.GetOrientation().Column(2) * 4.0);
    map.SetExternalParams(pose);
    map.AddRefPoint(new KylTexRefPoint{{}, {1, 1, 1}, {0.25, 0.75, 0}, {0, 0, 1}, "Ecke ä"});
    return map;
}

testing::AssertionResult SeesTheSame(const KylTexture& moved, const Matrix3x4& motion = {}) {
    // These four corners of the cube do not lie in one plane, so an error in any direction of the
    // motion shows up.
    for (const GPointDouble& p : {GPointDouble(0, 0, 0), {1, 0, 1}, {0, 1, 1}, {1, 1, 0}}) {
        UV before{}, after{};
        // The still photo sees p and the moved one sees motion * p; both must be inside. A texture
        // that is no map makes the cast throw, which fails the test.
        if (!Photo().ProjectPtToImage(p, before.data(), 0, true) ||
            !dynamic_cast<const KylTextureMap&>(moved).ProjectPtToImage(motion * p, after.data(), 0, true) ||
            std::hypot(before[0] - after[0], before[1] - after[1]) > 1e-8) {
            return testing::AssertionFailure()
                   << after[0] << " " << after[1] << " for " << before[0] << " " << before[1];
        }
    }
    return testing::AssertionSuccess();
}

TEST(CamExternalParams, LeadsIntoTheFrameOfTheImage) {
    CamExternalParams pose;
    // The depth is 5, so x becomes 1 / 5 and y becomes -2 / 5.
    EXPECT_EQ(pose.GetPointInHomogeneousCoordinates({1, 2, -5}), GPointDouble(0.2, -0.4, 1));
    // A point behind the camera has no such coordinates and is marked by the largest double as its
    // z.
    EXPECT_EQ(pose.GetPointInHomogeneousCoordinates({1, 2, 5}).z, std::numeric_limits<double>::max());

    const Matrix3x4 toCamera({1, 2, 3}, {4, 4, 1}, 50.0, 1);
    const GPointDouble p(7, 8, 9), seen = toCamera * p;
    // With true the matrix already leads into the frame of the camera as it is; with false its y
    // and z are turned round, as the second expectation shows. The pose from the second call is
    // the one stored below.
    pose.FromWorld2CameraMatrix(toCamera, true);
    EXPECT_EQ(pose.GetPointInCameraCoordinates(p), seen);
    pose.FromWorld2CameraMatrix(toCamera, false);
    EXPECT_EQ(pose.GetPointInCameraCoordinates(p), GPointDouble(seen.x, -seen.y, -seen.z));

    for (const int version : {17, 18}) {
        MemoryStream stream, expected;
        stream.SetGlobalVersion(version);
        pose.SaveInExternalFile(stream, nullptr, nullptr);
        const auto& turn = pose.GetOrientation();
        // Stream 17 gets record 1, which holds the rotation transposed; stream 18 gets record 2
        // with the rotation as it is.
        Write(expected, std::int32_t(version - 16), version == 17 ? turn.Transpose() : turn, pose.GetPosition());
        EXPECT_EQ(stream.Bytes, expected.Bytes);
        stream.Position = 0;
        CamExternalParams read;
        read.LoadFromExternalFile(stream, nullptr, nullptr);
        EXPECT_EQ(read.GetProjectionMatrix(), pose.GetProjectionMatrix());
    }
    // A rotation of zeros cannot be inverted; the result has to be a null matrix.
    pose.SetOrientation(Math::Algebra::Matrix3x3(nullptr));
    EXPECT_TRUE(pose.GetProjectionMatrix().IsNull());
}

TEST(KylTextureMap, ProjectsPoints) {
    // A value that no case computes, so it shows that uv was not written.
    const UV untouched = {9, 9};
    // The points are in the world, so y and z change their signs before the projection. The
    // fisheye at (1, -2, -2) arrives as (1, 2, 2), at distance 3. The scale is 2 / 3, and with a
    // sensor height of 2 the place is (0.5 + 2 / 3, 0.5 - 2 / 3).
    const struct {
        const char* Name;
        ProjectionType Type;
        GPointDouble Point;
        signed char Branch;
        bool Distort;
        UV Expected;
        bool IsInside;
        // Changes the lens of a plain map before the second projection. With K[0] = -0.2 the point
        // at 0.6 shrinks to 0.48, which brings u from 1.1 to 0.98 and into the image.
        void (*Change)(CamInternalParams&) = [](CamInternalParams&) {};
    } cases[] = {
        {"before the camera", Perspective, {0.2, -0.1, -1}, 0, false, {0.7, 0.6}, true},
        {"behind it", Perspective, {0.2, -0.1, 1}, 0, false, {0.3, 0.4}, true},
        {"beside the image", Perspective, {0.6, 0, -1}, 0, true, {1.1, 0.5}, false},
        {"bent into it", Perspective, {0.6, 0, -1}, 0, true, {0.98, 0.5}, true, [](auto& l) { l.K[0] = -0.2; }},
        {"too far to be bent", Perspective, {3, 0, -1}, 0, true, {3.5, 0.5}, false, [](auto& l) { l.K[1] = -0.11; }},
        {"off centre", Perspective, {0, 0, -1}, 0, true, {0.6, 0.5}, true, [](auto& l) { l.PrincipalX = 0.1; }},
        {"parallel", Orthographic, {0.2, -0.1, -9}, 0, true, {0.7, 0.6}, true},
        {"no area", Orthographic, {7, 7, 7}, 0, true, untouched, true, [](auto& l) { l.SensorWidth = 0; }},
        {"fisheye",
         Fisheye,
         {1, -2, -2},
         0,
         false,
         {0.5 + 2 / 3.0, 0.5 - 2 / 3.0},
         false,
         [](auto& l) { l.SensorHeight = 2; }},
        {"unknown type",
         ProjectionType(7),
         {0, 0, -1},
         0,
         false,
         {0.5, 0.4},
         true,
         [](auto& l) { l.PrincipalY = 0.1; }},
        {"bent fisheye", Fisheye, {0.1, 0, -1}, 0, true, {0.65, 0.5}, true, [](auto& l) { l.K[0] = 0.5; }},
        {"unbent fisheye", Fisheye, {0.07, 0, -0.24}, 0, true, {1.06, 0.5}, false},
        {"beyond the fisheye", Fisheye, {0.4, 0, -1}, 0, true, untouched, false, [](auto& l) { l.K[0] = 0.01; }},
        {"panorama", Equirectangular, {1, 0, 0}, 0, true, {0.5, -0.5}, true},
        {"aside and up", Equirectangular, {0, -1, 1}, 0, true, {0.25, -0.25}, true},
        {"over the right seam", Equirectangular, {0, -1, 0}, 1, true, {1.25, -0.5}, true},
        {"over the left seam", Equirectangular, {0, 1, 0}, -1, true, {-0.25, -0.5}, true},
        {"half a panorama",
         Equirectangular,
         {1, 1, 0},
         0,
         true,
         {0.75, -0.5},
         true,
         [](auto& l) { l.HorizontalCoverage = 0.5; }},
        {"above a panorama",
         Equirectangular,
         {1, 0, 2},
         0,
         true,
         untouched,
         false,
         [](auto& l) { l.VerticalCoverage = 0.5; }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        KylTextureMap map = Simple(c.Type);
        map.ProjectPtToImage(c.Point, nullptr, 0, true);  // what this keeps must not outlive the change
        c.Change(map.GetInternalParams());
        UV uv = untouched;
        // The place is checked for points outside too, as it is written for them whenever there is
        // one.
        EXPECT_EQ(map.ProjectPtToImage(c.Point, uv.data(), c.Branch, c.Distort), c.IsInside);
        EXPECT_NEAR(uv[0], c.Expected[0], 1e-12);
        EXPECT_NEAR(uv[1], c.Expected[1], 1e-12);
    }
}

TEST(KylTextureMap, ProjectsTriangles) {
    const GPolyhedron mesh = Testing::Shapes::FromArrays(
        {{0, 0, -1}, {0.1, 0, -1}, {0, 0.1, -1}, {0, 0.9, -1}, {-1, 1, 0}, {-1, -1, 0}, {-1, -1, 1}, {0.9, 0, -1}},
        {{0, 1, 2}, {2, 1, 3}, {4, 5, 6}, {1, 0, 7}});
    std::array<UV, 3> uv;
    GPointDouble unused;
    EXPECT_TRUE(Simple(Perspective).ProjectTriToImage(mesh.Triangles[0], unused));
    EXPECT_FALSE(Simple(Perspective).ProjectTriToImage(mesh.Triangles[1], unused));
    // The third corner lies at v = -0.4, above the image, which the check of all coordinates
    // refused just before.
    EXPECT_TRUE(Simple(Perspective).ProjectTriToImage(mesh.Triangles[1], uv));  // only the width counts
    EXPECT_NEAR(uv[2][1], -0.4, 1e-12);
    // The corner at x = 0.9 and depth 1 has u = 1.4, so this one fails by its width.
    EXPECT_FALSE(Simple(Perspective).ProjectTriToImage(mesh.Triangles[3], uv));
    EXPECT_FALSE(Simple(Fisheye).ProjectTriToImage(mesh.Triangles[3], uv));

    // At x = -1 this corner would have u = 0.875 and the others 0.125. That spread is exactly
    // 0.75, on the limit, and would not count as crossing the seam. At -2 it is about 0.8.
    mesh.Vertices[4]->Position.x = -2.0;
    EXPECT_TRUE(Simple(Equirectangular).ProjectTriToImage(mesh.Triangles[2], uv));
    EXPECT_NEAR(uv[0][0], 0.926, 1e-3);
    EXPECT_NEAR(uv[1][0], 1.125, 1e-12);
}

TEST(KylTextureMap, CopiesHavePointsOfTheirOwn) {
    const KylTextureMap photo = Photo();
    KylTextureMap copy = photo;
    copy.GetRefPointTable()[0]->Name = "another";
    // Adding its own table must neither double the points nor upset the loop over them. The
    // comparison also passes with the changed name, so names do not count for equality.
    copy.AddRefPointTable(copy.GetRefPointTable());
    EXPECT_TRUE(copy == photo);
    // If the copy shared its points with the photo, both would change here and still be equal.
    copy.GetRefPointTable()[0]->Vector.x = 1.0;
    EXPECT_FALSE(copy == photo);
    copy = photo;
    const KylTexRefPoint* const point = copy.GetRefPointTable()[0];
    const KylTextureMap moved = std::move(copy);
    // A move hands over the points themselves, so the address stays the same.
    EXPECT_EQ(moved.GetRefPointTable()[0], point);
    EXPECT_TRUE(moved == photo);
    EXPECT_FALSE(photo == static_cast<const KylTexture&>(KylTextureStatic(photo)));
}

TEST(KylTextureMap, FilesOfReferencePoints) {
    const Testing::TempFolder folder;
    const std::string path = folder / "points.txt", longName(3000, 'n');
    // A line counts with five numbers or eight, then a name, all separated by tabs. The heading,
    // the line with seven numbers, the empty one and the one with spaces are passed over. The last
    // line has no line end, and the long name shows that the length of a line is not limited to a
    // small buffer.
    Testing::WriteText(path, "x\ty\tz\tu\tv\tname\n1\t2\t3\t0.5\t0.25\t" + longName +
                                 "\r\n1\t2\t3\t4\t5\t6\t7\tseven tabs\n\n1 2 3 4 5\n1\t2\t3\t4\t5\t6\t7\t8\tlast");
    KylTextureMap map;
    ASSERT_TRUE(map.ReadRefPoints(path));
    const auto& points = map.GetRefPointTable();
    ASSERT_EQ(points.size(), 2u);
    EXPECT_EQ(points[0]->Name, longName);
    EXPECT_EQ(points[0]->ImagePoint, GPointDouble(0.5, 0.25, 0));
    EXPECT_EQ(points[1]->Vector, GVector3(6, 7, 8));

    // A tab or a line end in a name would break the line into other fields, so they are left out
    // on saving.
    points[1]->Name = "a\tb\nc";
    ASSERT_TRUE(map.SaveRefPoints(path));
    EXPECT_TRUE(Testing::ReadText(path).ends_with("\t8.000000000000000\tabc\r\n"));
    KylTextureMap read;
    ASSERT_TRUE(read.ReadRefPoints(path));
    // The names differ now, but the numbers must come back equal from their fifteen decimals.
    EXPECT_TRUE(read == map);
    EXPECT_FALSE(map.SaveRefPoints(folder / "missing/points.txt"));
}

TEST(KylTextureMap, ComesBackFromEveryVersionThatItWrites) {
    // The first number is the version of the stream, the second that of the record expected in it.
    // The pairs 17 and 18 stand on both sides of a change.
    for (const auto& [global, local] : {std::pair(-1, 2), {0, 3}, {3, 4}, {4, 5}, {6, 6}, {17, 6}, {18, 8}}) {
        SCOPED_TRACE(global);
        KylTextureMap photo = Photo(), read;
        // Neither value affects a perspective image, so SeesTheSame still holds; they show from
        // which version on each is stored.
        photo.Options = 77;
        photo.GetInternalParams().VerticalOffset = 0.5;
        MemoryStream stream;
        stream.SetGlobalVersion(global);
        ASSERT_EQ(photo.SaveInExternalFile(stream, nullptr, nullptr, 1), 0);
        EXPECT_EQ(stream.Bytes[0], local);
        stream.Position = 0;
        ASSERT_EQ(photo.BinSave(stream, nullptr, nullptr), 0);
        stream.Position = 0;
        ASSERT_EQ(read.BinRead(stream, nullptr, nullptr), 0);
        // The reader must stop exactly where the writer did, or whatever follows in a larger file
        // would be misread.
        EXPECT_EQ(stream.Position, stream.Bytes.size());
        EXPECT_TRUE(SeesTheSame(read));
        EXPECT_EQ(read.GetRefPointTable()[0]->Name, "Ecke ä");
        EXPECT_EQ(read.Options, local >= 4 ? 77 : 0);
        EXPECT_EQ(read.GetInternalParams().VerticalOffset, local >= 6 ? 0.5 : 0.0);
        // Only from version 8 on is everything stored; before, the distortion is fitted anew and
        // some members are lost.
        EXPECT_TRUE(local < 8 || read == photo);
    }
}

TEST(KylTextureMap, ReadsRecordsThatItNeverWrites) {
    const KylTextureMap photo = Photo();
    const Matrix3x4& matrix = photo.GetExternalParams().GetProjectionMatrix();
    MemoryStream first;  // without an image and a distortion; the angles in degrees
    // Version 1, no texture record and no reference points. The nines here and below stand where
    // the reader has to drop values: the two doubles fill the 16 bytes of the reserve.
    Write(first, std::uint8_t(1), false, std::uint32_t(0), matrix, 9.0, 9.0, GVector3(1, 2, 3), std::uint16_t(1), 4u);
    // No lens part, then the position, the order, the unit and the three angles.
    Write(first, false, GPointDouble(4, 5, 6), std::int16_t(0), std::int16_t(1), 0.0, 0.0, 90.0);
    Write(first, 30.0f, 0.5f, 36.0f, 24.0f, 9.0f, 1.0f, 2.0f, 9.0f, std::uint8_t(1), 123456.0f, 0);
    first.Position = 0;
    // Starting from a full map shows that reading replaces the old lens together with its
    // distortion.
    KylTextureMap read = photo;
    ASSERT_EQ(read.LoadFromExternalFile(first, nullptr, nullptr), 0);
    EXPECT_EQ(first.Position, first.Bytes.size());
    EXPECT_EQ(read.Projection, Orthographic);
    // A turn by 90 degrees about z takes the x axis to the y axis.
    EXPECT_EQ(read.GetExternalParams().GetOrientation().Column(0), GVector3::YDir);
    EXPECT_EQ(read.GetInternalParams().PrincipalY, 2.0);
    EXPECT_FALSE(read.GetInternalParams().HasDistortion());

    MemoryStream seventh;
    photo.SaveInExternalFile(seventh, nullptr, nullptr, 1);
    // Turns a newer record into a seventh: the coverage is added after the options and the first
    // byte, the version, is changed.
    Write(seventh, 0.25, 0.5, 0.75);
    seventh.Bytes[0] = 7;
    seventh.Position = 0;
    ASSERT_EQ(read.LoadFromExternalFile(seventh, nullptr, nullptr), 0);
    EXPECT_EQ(read.GetInternalParams().VerticalCoverage, 0.5);
    // One point is from the photo and one from this record, as reading adds to the list.
    EXPECT_EQ(read.GetRefPointTable().size(), 2u);

    const Testing::QuietLog quiet;
    // An octal escape: the single byte 10, one above the newest version.
    MemoryStream tenth("\12");
    EXPECT_THROW(read.LoadFromExternalFile(tenth, nullptr, nullptr), Exception::VersionError);
}

// ---- On meshes

GPolyhedron PhotographedCube(bool withStatic) {
    GPolyhedron mesh = Testing::Shapes::Cube();
    // Triangle 0 stays without a texture, so the tests can also see that none is given to it.
    mesh.Triangles[1]->Texture = mesh.AddTexture(new KylTextureMap(Photo()));
    if (withStatic) mesh.Triangles[2]->Texture = mesh.AddTexture(new KylTextureStatic(FilePath("wall.png")));
    return mesh;
}

TEST(KylTextureMap, MovesWithItsMeshButNotWithACopy) {
    const GPolyhedron original = PhotographedCube(true);
    GPolyhedron mesh = original;
    Matrix3x4 turn({1, 2, 3}, {4, 4, 1}, 50.0, 1), mirror, stretch;
    mirror.InitMirrorPlane({1, 2, 3}, GVector3(0, 0.6, 0.8));
    stretch.InitScaleXYZ({1, 1, 1}, 2, 3, 4);
    // Offsets as large as map coordinates: a float would lose the fine digits of a point there.
    mesh += GVector3(5e5, 5e6, 100);
    Matrix3x4 motion({}, {5e5, 5e6, 100});
    for (const Matrix3x4& step : {turn, mirror, stretch}) {
        ASSERT_TRUE(mesh *= step);
        // The newest step stands on the left, as it acts on points that the earlier ones have
        // moved. Mirror and stretch are no rotations, so a pose alone could not express them.
        motion = step * motion;
        EXPECT_TRUE(SeesTheSame(*mesh.Textures[0], motion));
    }
    EXPECT_EQ(static_cast<KylTextureMap*>(mesh.Textures[0])->GetRefPointTable()[0]->Point,
              motion * GPointDouble(1, 1, 1));
    // The copied mesh has moved while the original still finds the unmoved photo. 0xFFFF means
    // that no texture is equal.
    EXPECT_EQ(original.GetTextureID(Photo()), 0);
    EXPECT_EQ(mesh.GetTextureID(Photo()), 0xFFFF);

    Data::Surface::MeshExt handle;
    KylTextureMap photo = Photo();
    EXPECT_EQ(handle.AddTexture(photo), 0u);
    // The photo is moved from only after it was copied. An equal texture gets a new number and is
    // not merged with the first.
    EXPECT_EQ(handle.AddTexture(std::move(photo)), 1u);
    EXPECT_TRUE(handle.GetTexture(0) == handle.GetTexture(1));
}

TEST(KylTextureMap, BecomesFixedCoordinatesInAPartOfItsMesh) {
    // The part holds only the triangles with texture 0, here one. Its camera is replaced by
    // coordinates stored at the triangle.
    const auto part = PhotographedCube(true).TextureSubPolyGet(0, false);
    ASSERT_EQ(part->Triangles.size(), 1u);
    EXPECT_EQ(part->GetNumberOfStaticTextures(), 1u);
    using Data::ExtraData::TriangleUVCoords;
    const auto& triangle = *part->Triangles[0];
    const auto* const fixed = static_cast<const TriangleUVCoords*>(
        triangle.ExtraData.GetExtraData(General::GetFactoryTypeId<TriangleUVCoords>()));
    ASSERT_TRUE(fixed);
    UV uv{};
    Photo().ProjectPtToImage(triangle.Corner(2), uv.data(), 0, true);
    EXPECT_NEAR(fixed->GetCoords(2).x, uv[0], 1e-4);
    // The stored coordinates count v in the opposite direction, hence the sign.
    EXPECT_NEAR(fixed->GetCoords(2).y, -uv[1], 1e-4);
}

TEST(KylTextureMap, IsStoredWithItsMesh) {
    for (const int version : {0, 4, 7, 8, 9, 18}) {
        SCOPED_TRACE(version);
        const bool withStatic = version >= 7;  // before, that would cover all triangles
        MemoryStream stream;
        stream.SetGlobalVersion(version);
        ASSERT_EQ(PhotographedCube(withStatic).SaveInExternalFile(stream, nullptr, nullptr), 0);
        stream.Position = 0;
        const auto read = GPolyhedron::LoadFromExternalFile(stream, nullptr, nullptr);
        ASSERT_TRUE(read);
        ASSERT_EQ(read->Textures.size(), withStatic ? 2u : 1u);
        EXPECT_EQ(read->Triangles[0]->Texture, 0xFFFF);
        // Goes through the number at the triangle, so that number and list are checked together.
        EXPECT_TRUE(SeesTheSame(*read->Textures[read->Triangles[1]->Texture]));
        if (withStatic) {
            EXPECT_EQ(read->Textures[read->Triangles[2]->Texture]->GetTextureType(), TextureType::Static);
        }
    }
}

TEST(KylTextureMap, DamagedMeshesAreRefusedOrSound) {
    const Testing::QuietLog quiet;
    for (const int version : {4, 18}) {
        GPolyhedron mesh = Testing::Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
        mesh.TextureNumberSet(mesh.AddTexture(new KylTextureMap(Photo())), true);
        MemoryStream whole;
        whole.SetGlobalVersion(version);
        ASSERT_EQ(mesh.SaveInExternalFile(whole, nullptr, nullptr), 0);
        const std::size_t step = version == 4 ? 5 : 1;  // each old record that is read takes a fit
        // The step is odd, so the offsets alternate between odd and even and both patterns below
        // are used.
        for (std::size_t i = 0; i < whole.Bytes.size(); i += step) {
            MemoryStream cut(whole.Bytes.substr(0, i)), changed(whole.Bytes);
            // Any shortened file must be refused, from the empty one to the one that lacks its
            // last byte.
            EXPECT_FALSE(GPolyhedron::LoadFromExternalFile(cut, nullptr, nullptr)) << i;
            changed.Bytes[i] ^= i % 2 ? 0x7F : 0xC1;
            const auto read = GPolyhedron::LoadFromExternalFile(changed, nullptr, nullptr);
            // A changed byte may go unnoticed, for example in a coordinate. Then the mesh must
            // still be usable: it is moved and its maps project a point, whatever the result.
            if (!read) continue;
            *read += GVector3(1, 1, 1);
            for (const KylTexture* const texture : read->Textures)
                if (const auto* map = dynamic_cast<const KylTextureMap*>(texture))
                    map->ProjectPtToImage({}, nullptr, 0, true);
        }
    }
}

}  // namespace
}  // namespace kyl::Texture

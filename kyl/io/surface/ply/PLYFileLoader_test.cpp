/*
 * Writes PLY files, with the savers of GPolyhedron or piece by piece as strings, and compares what
 * comes back with what went in. The round trips start from a mesh of Shapes, save it and read it
 * as a cloud, as vertex and face lists or as pieces of a mesh. The other tests put headers and
 * records together by hand, for forms of the format that need exact control over the bytes. Binary
 * numbers are copied from memory and turned round for big endian files, which presumes a little
 * endian machine. Each test works in a TempFolder of its own, so they share no files and can run
 * in any order.
 */
#include "kyl/io/surface/ply/PLYFileLoader.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/Text.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::LoaderPLY {
namespace {

namespace Shapes = Testing::Shapes;
using Data::Cloud::CloudRange;
using Data::Cloud::Component::Coordinate;
using Data::Cloud::Component::ReadExtraData;
using Data::Primitive::ColorValue;
using Testing::TempFolder;

TEST(PLY, TextHasOneLineForEachRecord) {
    const TempFolder folder;
    const std::string path = folder / "mesh.ply";
    GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {1.5, 0, 0}, {0, 1, -1e6}}, {{0, 1, 2}});
    const std::string start =
        "ply\nformat ascii 1.0\ncomment made by 3DVantrope\nelement vertex 3\nproperty double x\nproperty double "
        "y\nproperty double z\n";
    const std::string end = "element face 1\nproperty list uchar int vertex_indices\nend_header\n";
    ASSERT_EQ(mesh.SaveAsciiPly(path, nullptr), 0);
    // The whole file is compared, so any change to the header or the number format shows here.
    // Coordinates have six decimals, which makes -1e6 "-1000000.000000"; a face is its number of
    // corners and then their indices. No line end follows the last record.
    EXPECT_EQ(Testing::ReadText(path),
              start + end +
                  "0.000000 0.000000 0.000000\n1.500000 0.000000 0.000000\n0.000000 1.000000 -1000000.000000\n3 0 1 2");

    mesh.SetType(GPolyhedron::RgbColor);
    mesh.Vertices[0]->Colour.SetRGB(std::uint8_t(1), std::uint8_t(2), std::uint8_t(255));
    ASSERT_EQ(mesh.SaveAsciiPly(path, nullptr), 0);
    const std::string colored = Testing::ReadText(path);
    // A property belongs to the element line before it, so the colours must be declared before
    // "element face" to count as part of the vertices.
    EXPECT_NE(colored.find("property uchar red\nproperty uchar green\nproperty uchar blue\nelement face"),
              std::string::npos);
    // The start of the next record is part of the search, to show that nothing follows the blue
    // value on its line.
    EXPECT_NE(colored.find("0.000000 0.000000 0.000000 1 2 255\n1.500000"), std::string::npos);
}

// A ball of 0.4 mm, in metres, with deviations of some nanometres.
TEST(PLY, TextKeepsWhatIsSmall) {
    // Six decimals would not do here: they round to steps of 1e-6, an error of up to 5e-7 for each
    // coordinate, while the test allows 1e-9. The saver has to write more digits for a mesh as
    // small as this one.
    const TempFolder folder;
    const std::string path = folder / "ball.ply";
    GPolyhedron ball = Shapes::Sphere(5, 2e-4);
    ball.SetType(GPolyhedron::FloatValue);
    ball.SetGradientRange(-2e-9f, 2e-9f);
    // With z up to 2e-4 the values reach 1e-5 * 2e-4 = 2e-9, the ends of the gradient range set
    // above.
    for (MeshVertex* const v : ball.Vertices) v->Colour.SetValueFloat(float(1e-5 * v->Position.z));
    ASSERT_EQ(ball.SaveAsciiPly(path, nullptr), 0);
    VertexList vertices;
    FaceList faces;
    ASSERT_EQ(PLYFileLoader(path).LoadPolyPLY(vertices, faces, nullptr), 0);
    ASSERT_EQ(vertices.Points.size(), ball.Vertices.size());
    // Vertices are compared by index, so the loader must keep the order of the file.
    for (std::uint32_t i = 0; i < ball.Vertices.size(); ++i) {
        EXPECT_LT((vertices.Points[i] - ball.Vertices[i]->Position).Length(), 1e-9);
        EXPECT_NEAR(vertices.Values[i].GetValueFloat(), ball.Vertices[i]->Colour.GetValueFloat(), 1e-14);
    }
}

// Meshes of all value types, as text and in binary form, come back as clouds and as meshes.
TEST(PLY, AMeshComesBack) {
    const TempFolder folder;
    const std::string path = folder / "mesh.ply";
    for (const int type :
         {GPolyhedron::NoValue, GPolyhedron::FloatValue, GPolyhedron::RgbColor, GPolyhedron::CompressedValue}) {
        for (const bool isBinary : {false, true}) {
            SCOPED_TRACE(std::to_string(type) + (isBinary ? ", binary" : ", text"));
            // The offset is a multiple of 1/8. Near 123456 a float has steps of 1/128, so the
            // position survives single precision as well as six decimals, and differences found
            // below don't come from rounding.
            GPolyhedron mesh = Shapes::Cube(2.0, {123456.125, 0, 0});
            mesh.SetType(type);
            mesh.SetGradientRange(0.0f, 7.0f);
            for (std::uint32_t i = 0; i < 8; ++i) {
                ColorValue& value = mesh.Vertices[i]->Colour;
                // A CompressedValue vertex gets a colour here and its value two lines below; the
                // other types get one of them or nothing.
                if (type >= GPolyhedron::RgbColor)
                    value.SetRGB(std::uint8_t(i), std::uint8_t(2 * i), std::uint8_t(200));
                if (type == GPolyhedron::FloatValue) value.SetValueFloat(float(i));
                if (type == GPolyhedron::CompressedValue) value.SetCompressedValue(float(i), 0.0f, 7.0f);
            }
            ASSERT_EQ(isBinary ? mesh.SaveBinaryPly(path, nullptr) : mesh.SaveAsciiPly(path, nullptr), 0);

            GCloud cloud;
            ASSERT_EQ(PLYFileLoader(path).LoadCloudPLY(cloud, 0, nullptr), 0);
            EXPECT_EQ(cloud.GetType(), type);
            ASSERT_EQ(cloud.GetNumber(), 8u);
            // The lowest bit of the type stands for a value. The greatest one is that of vertex 7,
            // which is also the upper end of the range.
            if (type & 1) {
                EXPECT_NEAR(cloud.GetValMax(), 7.0f, 0.1f);
            }
            std::size_t i = 0;
            for (const GPointDouble& p : CloudRange(std::as_const(cloud), Coordinate())) {
                EXPECT_TRUE(p.IsEqual(mesh.Vertices[i]->Position, 1e-6));
                if (type != 0) {
                    EXPECT_EQ(cloud.GetAddressOfColorValue(i)->GetColorRef(), mesh.Vertices[i]->Colour.GetColorRef());
                }
                ++i;
            }

            // Starts with something other than 0, so that the check below proves that the reader
            // has set it.
            int err = -1;
            const auto pieces = GPolyhedron::ReadExplodedPoly(path, "", err, nullptr, 9, 0.0, true);
            ASSERT_TRUE(pieces && pieces->size() == 1);
            const GPolyhedron& read = *(*pieces)[0];
            EXPECT_EQ(err, 0);
            EXPECT_EQ(read.GetType(), type);
            // An edge of 2 gives 2 * 2 * 2 = 8, which takes positions and faces that both came
            // back right.
            EXPECT_DOUBLE_EQ(read.GetVolume(), 8.0);
            EXPECT_EQ(read.Vertices[0]->Colour.GetColorRef(), mesh.Vertices[0]->Colour.GetColorRef());
        }
    }
}

// Each case is a whole file with its expected outcome. None of the headers has a format line, and
// they are read as text all the same, as this is the loader's default.
TEST(PLY, WhatIsReadFromText) {
    const TempFolder folder;
    const std::string path = folder / "cloud.ply";
    // The type ushort doesn't tell how far the colours go: two cases share this header, one with
    // values up to 65535, the other up to 255. The loader has to look at the values, since 255
    // taken as one of 65535 would come out almost black.
    const std::string xyz = "property float x\nproperty float y\nproperty float z\n", end = "end_header\n",
                      wide = "property ushort red\nproperty ushort green\nproperty ushort blue\n";
    const struct {
        const char* What;
        std::string Text;
        // A PLYFileLoader::Result: 2 if x, y and z aren't all there, 4 if the records end too
        // early.
        int Code;
        // The points in the cloud afterwards. With code 4 they are those before the break: an
        // empty line ends the reading, so of "1 2 3", "" and "4 5 6" only the first counts,
        // whereas a last line without a line end is still a point.
        std::size_t Count;
        // What the cloud's GetType() gives: 0 without values, 1 with intensities, 2 with colours.
        int Type;
    } cases[] = {
        {"another text", "plan\nelement vertex 1\n" + xyz + end + "1 2 3\n", 2, 0, 0},
        {"no z", "ply\nelement vertex 1\nproperty float x\nproperty float y\n" + end + "1 2\n", 2, 0, 0},
        {"capitals", "PLY\nElement Vertex 1\nProperty Float X\nProperty Float Y\nProperty Float Z\nEnd_Header\n1 2 3\n",
         0, 1, 0},
        {"Windows line ends",
         "ply\r\nelement vertex 1\r\nproperty float x\r\nproperty float y\r\nproperty float z\r\nend_header\r\n1 2 "
         "3\r\n",
         0, 1, 0},
        {"an empty line", "ply\nelement vertex 2\n" + xyz + end + "1 2 3\n\n4 5 6\n", 4, 1, 0},
        {"it breaks off", "ply\nelement vertex 3\n" + xyz + end + "1 2 3\n4 5 6", 4, 2, 0},
        {"colours from 0 to 1",
         "ply\nelement vertex 1\n" + xyz + "property float red\nproperty float green\nproperty float blue\n" + end +
             "1 2 3 1.0 0.5 0\n",
         0, 1, 2},
        {"colours up to 65,535", "ply\nelement vertex 1\n" + xyz + wide + end + "1 2 3 65535 32767 0\n", 0, 1, 2},
        {"colours up to 255 in as many bits", "ply\nelement vertex 1\n" + xyz + wide + end + "1 2 3 255 127 0\n", 0, 1,
         2},
        {"diffuse colours",
         "ply\nelement vertex 1\n" + xyz +
             "property uchar diffuse_red\nproperty uchar diffuse_green\nproperty uchar diffuse_blue\n" + end +
             "1 2 3 255 127 0\n",
         0, 1, 2},
        {"another element first",
         "ply\nelement camera 2\nproperty list uchar int view\nelement vertex 1\n" + xyz + end + "3 9 9 9\n0\n1 2 3\n",
         0, 1, 0},
        {"intensities", "ply\nelement vertex 2\n" + xyz + "property float intensity\n" + end + "1 2 3 5\n4 5 6 1e38\n",
         0, 2, 1},
    };
    for (const auto& [what, text, code, count, type] : cases) {
        SCOPED_TRACE(what);
        Testing::WriteText(path, text);
        GCloud cloud;
        EXPECT_EQ(PLYFileLoader(path).LoadCloudPLY(cloud, 0, nullptr), code);
        ASSERT_EQ(cloud.GetNumber(), count);
        EXPECT_EQ(cloud.GetType(), type);
        // An empty cloud has no first point to look at.
        if (count == 0) continue;
        EXPECT_TRUE((*CloudRange(std::as_const(cloud), Coordinate()).begin()).IsEqual({1, 2, 3}, 1e-6));
        if (type == 2) {
            // Red is the lowest byte, so this is red 255, green 127, blue 0. All scales must lead
            // there: 0.5 * 255 = 127.5 and 32767 * 255 / 65535 = 127.498 both lose their fraction,
            // and 127 stays as it is.
            EXPECT_EQ(cloud.GetAddressOfColorValue(0)->GetColorRef(), 0x007FFF);
        }
        if (type == 1) {
            // The second point has an intensity of 1e38. The point is kept, as the count of 2
            // shows, but its value is left out of the range.
            EXPECT_EQ(cloud.GetValMax(), 5.0f);
        }
    }
    // The constructor reports no error for a file that can't be opened; the loader just has no
    // vertices.
    EXPECT_FALSE(PLYFileLoader(folder / "missing").HasVertex());
}

TEST(PLY, BigEndianWithAllThatPointsCarry) {
    const TempFolder folder;
    const std::string path = folder / "cloud.ply";
    // Old and new type names are mixed, and y is unsigned: 200 read as a signed byte would be -56.
    // The unknown list stands before the label, so its length must be worked out from its count to
    // find the label.
    std::string text =
        "ply\nformat binary_big_endian 1.0\nelement vertex 1\nproperty short x\nproperty uint8 y\nproperty double z\n"
        "property float nx\nproperty float ny\nproperty float nz\nproperty double sigma\nproperty int frames\n"
        "property list uchar short unknown\nproperty uchar scalar_label\nend_header\n";
    // Appends the bytes from the last to the first. The type of the argument decides how many
    // there are, hence the casts and the f of the floats below: they must match the properties of
    // the header, in its order. For example, -300 as a short is written as FE D4.
    const auto add = [&](auto value) {
        std::array<char, sizeof value> bytes;
        std::memcpy(bytes.data(), &value, sizeof value);
        text.append(bytes.rbegin(), bytes.rend());
    };
    add(std::int16_t(-300)), add(std::uint8_t(200)), add(0.5);
    add(0.0f), add(0.0f), add(1.0f), add(0.25), add(std::uint32_t(7));
    // The list has the count 2 and two shorts, 1 + 2 * 2 = 5 bytes to be skipped, and then comes
    // the label 6.
    add(std::uint8_t(2)), add(std::int16_t(1)), add(std::int16_t(1)), add(std::uint8_t(6));
    Testing::WriteText(path, text);

    GCloud cloud;
    ASSERT_EQ(PLYFileLoader(path).LoadCloudPLY(cloud, 0, nullptr), 0);
    using namespace Data::ExtraData;
    for (const auto& [p, normal, quality, label] :
         CloudRange(std::as_const(cloud), Coordinate(), ReadExtraData<CloudScanDirExtraData>(),
                    ReadExtraData<CloudP3DVQualityExtraData>(), ReadExtraData<CloudClassificationExtraData>())) {
        EXPECT_TRUE(p.IsEqual({-300, 200, 0.5}, 1e-4));
        EXPECT_EQ(normal.z, 1.0);
        EXPECT_EQ(quality.Sigma, 0.25);
        EXPECT_EQ(quality.Frames, 7u);
        EXPECT_EQ(label, 6);
    }
    // The loop above checks nothing if the cloud is empty, so the count is needed too.
    EXPECT_EQ(cloud.GetNumber(), 1u);
}

TEST(PLY, FacesGoWithAllThatTheirCornersCarry) {
    const TempFolder folder;
    const std::string path = folder / "mesh.ply";
    Testing::WriteText(
        path,
        "ply\nformat ascii 1.0\nelement vertex 4\nproperty float x\nproperty float y\nproperty float z\n"
        "property uchar scalar_label\nelement face 2\nproperty list uchar int vertex_indices\nend_header\n"
        "0 0 0 5\nnan 0 0 6\n1 0 0 7\n0 1 0 8\n3 0 2 3\n4 0 1 2 3\n");
    GCloud cloud;
    FaceList faces;
    ASSERT_EQ(PLYFileLoader(path).LoadPolyPLY(cloud, faces, nullptr), 0);
    // The vertex with the nan has to stay in the cloud. Without it, the later ones would move up
    // by one and the corners 0 2 3 of the first face would mean other points.
    ASSERT_EQ(cloud.GetNumber(), 4u);
    int label = 5;
    for (const auto found :
         CloudRange(std::as_const(cloud), ReadExtraData<Data::ExtraData::CloudClassificationExtraData>()))
        EXPECT_EQ(found, label++);
    ASSERT_EQ(faces.GetCount(), 2u);
    // A face of four corners among triangles makes the list of ends necessary: they are 3 and 7,
    // so face 1 takes the indices 3 to 6.
    EXPECT_TRUE(std::ranges::equal(faces.GetFace(1), std::array{0u, 1u, 2u, 3u}));
}

// The faces are read many at once, wherever their vertices stand among the bytes of a record.
TEST(PLY, FacesOfAllBinaryForms) {
    const TempFolder folder;
    const std::string path = folder / "mesh.ply";
    using Faces = std::vector<std::vector<std::uint32_t>>;
    // 70000 doesn't fit into 16 bits, where it would become 4464. The file has a single vertex,
    // yet indices come back as they stand: the loader doesn't compare them with the number of
    // vertices.
    const Faces triangles = {{0, 1, 2}, {70000, 4, 5}, {6, 7, 8}};
    Faces mixed = triangles, large = triangles;
    // After three triangles come a quadrangle, a face without corners and one more triangle, so
    // the ends must be 3, 6, 9, 13, 13, 16. The empty face has to be kept, or the later ones would
    // get the wrong number.
    mixed.insert(mixed.end(), {{6, 7, 8, 9}, {}, {1, 2, 3}});
    // The big face alone takes 300,000 * 4 = 1,200,000 bytes and stands between triangles, so the
    // reader must find its way back to small records behind it.
    large.insert(large.begin() + 1, std::vector<std::uint32_t>(300'000, 5));
    const std::string list = "property list uchar int vertex_indices\n", colour = "property uchar red\n";
    const struct {
        const char* What;
        std::string Properties;
        const Faces& Expected;
        // BytesBefore includes the count of the list that comes first: one byte and two shorts
        // make 5. The sizes must agree with the types named in Properties.
        int BytesBefore, CountSize, IndexSize, BytesBehind;  // of a record
    } cases[] = {
        {"triangles", list, triangles, 0, 1, 4, 0},
        {"others among them", list, mixed, 0, 1, 4, 0},
        {"colours behind", list + colour + colour, mixed, 0, 1, 4, 2},
        {"another list before", "property list uchar short other\n" + list + colour, mixed, 5, 1, 4, 1},
        {"short counts and long indices", "property list ushort double vertex_index\n", mixed, 0, 2, 8, 0},
        {"more corners than are read at once", "property list int int vertex_index\n", large, 0, 4, 4, 0},
    };
    for (const auto& [what, properties, faces, before, countSize, indexSize, behind] : cases) {
        for (const bool isReversed : {false, true}) {
            SCOPED_TRACE(std::string(what) + (isReversed ? ", big endian" : ""));
            // The vertex record is the three bytes "abc", so the faces don't start at a multiple
            // of four from the end of the header. Edges follow the faces, so reading has to stop
            // after the number of faces in the header, not at the end of the file.
            std::string file = std::string("ply\nformat binary_") + (isReversed ? "big" : "little") +
                               "_endian 1.0\nelement vertex 1\nproperty uchar x\nproperty uchar y\n"
                               "property uchar z\nelement face " +
                               std::to_string(faces.size()) + "\n" + properties +
                               "element edge 9\nproperty int vertex1\nend_header\nabc";
            // Takes the first bytes of the value, which are its low ones: a count of 3 in one byte
            // is 03, and 300,000 in four is E0 93 04 00, before any reversal. The size must not
            // exceed that of the value's type.
            const auto add = [&](auto value, int size) {
                std::string bytes(reinterpret_cast<const char*>(&value), std::size_t(size));
                if (isReversed) std::ranges::reverse(bytes);
                file += bytes;
            };
            for (const auto& face : faces) {
                // A count of 2 and then filler for its two shorts, which reads the same in either
                // byte order.
                if (before > 0) file += std::string("\2") + std::string(std::size_t(before - 1), '\3');
                add(face.size(), countSize);
                for (const std::uint32_t i : face) indexSize == 8 ? add(double(i), 8) : add(i, 4);
                file += std::string(std::size_t(behind), '\3');
            }
            // The nine edges of the header, each an int of four bytes: 9 * 4 = 36.
            Testing::WriteText(path, file + std::string(36, '\3'));
            VertexList vertices;
            FaceList found;
            ASSERT_EQ(PLYFileLoader(path).LoadPolyPLY(vertices, found, nullptr), 0);
            // Must stop the test if it fails, because GetFace below doesn't check its index.
            ASSERT_EQ(found.GetCount(), faces.size());
            for (std::size_t i = 0; i < faces.size(); ++i)
                EXPECT_TRUE(std::ranges::equal(found.GetFace(i), faces[i])) << i;
        }
    }
}

TEST(PLY, SurvivesDamagedFiles) {
    const TempFolder folder;
    const Testing::QuietLog quiet;
    GPolyhedron mesh = Shapes::Tetrahedron();
    // This type gives the vertices both colours and values, so that more kinds of properties get
    // damaged.
    mesh.SetType(GPolyhedron::CompressedValue);
    ASSERT_EQ(mesh.SaveAsciiPly(folder / "text.ply", nullptr), 0);
    ASSERT_EQ(mesh.SaveBinaryPly(folder / "binary.ply", nullptr), 0);
    for (const char* const name : {"text.ply", "binary.ply"}) {
        Testing::ForEachDamage(folder / name, [](const std::string& path) {
            GCloud cloud;
            // The result isn't checked, as some damage leaves a file that can still be read. What
            // counts is that the call returns and that the cloud stays small.
            PLYFileLoader(path).LoadCloudPLY(cloud, 0, nullptr);
            // A damaged header may announce any number of vertices, but the cloud must not grow
            // beyond what so short a file can hold.
            EXPECT_LE(cloud.GetNumber(), 20u);
            int err = 0;
            const auto pieces = GPolyhedron::ReadExplodedPoly(path, "", err, nullptr, 9, 0.0, true);
            // There may be no pieces at all, but those that are returned must be consistent
            // meshes, even if indices or counts in the file were damaged.
            for (std::size_t i = 0; pieces && i < pieces->size(); ++i)
                EXPECT_EQ((*pieces)[i]->GetBrokenInvariant(), "");
        });
    }
}

}  // namespace
}  // namespace kyl::LoaderPLY

/*
 * Checks OBJ reading and writing from end to end. Most tests write a small text into a temporary
 * folder, read it with GPolyhedron::ReadObj and look at the triangles, areas, colours, textures
 * and error count that come out; others save a mesh first and read it back. The fixture keeps the
 * folder, the log path and the error count, which a further read in the same test overwrites. The
 * last test goes past the mesh and compares the raw ObjFile from the two ways of reading, in parts
 * and line by line.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <numbers>
#include <set>
#include <sstream>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/surface/obj/ObjFile.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/TempFolder.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;
using Exception::EFileError::E_ImpossibleToOpenFile;
using Exception::EFileError::E_SyntaxError;
using ExtraData::TriangleUVCoords;
using Testing::ReadText;
using Testing::WriteText;

// The corners run counter-clockwise and no face is given, so each case adds its own. A triangle of
// three of them has area 0.5, and 5 is the first number that names no vertex.
const std::string Square = "v 0 0 0\nv 1 0 0\nv 1 1 0\nv 0 1 0\n";

// Of radius and height 1.
std::string Can(int sides) {
    // Side i writes its lower vertex as 2i + 1 and its upper one as 2i + 2. The walls therefore
    // name vertices of the next side before these stand in the file, and the last wall goes back
    // to 1 and 2.
    std::ostringstream text;
    // 17 digits bring a double back unchanged, which the area check with its tolerance of 1e-12
    // relies on.
    text.precision(17);
    std::string lid, bottom;
    for (int i = 0; i < sides; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / sides;
        const int next = (i + 1) % sides;
        for (const int z : {0, 1}) text << "v " << std::cos(angle) << ' ' << std::sin(angle) << ' ' << z << '\n';
        text << "f " << 2 * i + 1 << ' ' << 2 * next + 1 << ' ' << 2 * next + 2 << ' ' << 2 * i + 2 << '\n';
        lid += ' ' + std::to_string(2 * i + 2);
        // Putting each number in front reverses the order, so that the bottom faces down while the
        // lid, which runs the other way, faces up.
        bottom.insert(0, ' ' + std::to_string(2 * i + 1));
    }
    text << "f" << lid << "\nf" << bottom << '\n';
    return text.str();
}

const TriangleUVCoords* CoordinatesOf(const Triangle& t) {
    return static_cast<const TriangleUVCoords*>(
        t.ExtraData.GetExtraData(General::GetFactoryTypeId<TriangleUVCoords>()));
}

class ObjFiles : public testing::Test {
protected:
    // Starting from -1, err shows whether the reader has set it at all.
    std::unique_ptr<GPolyhedron::MeshTable> ReadFile(const std::string& file) {
        return GPolyhedron::ReadObj(file, log, err, nullptr, 0.0);
    }
    std::unique_ptr<GPolyhedron::MeshTable> Read(const std::string& text) {
        WriteText(path, text);
        return ReadFile(path);
    }

    // Three squares: one without texture, and two with images of the same name. Coordinates are a quarter of the
    // places.
    GPolyhedron Textured() {
        GPolyhedron mesh = Shapes::Sheet(3, 1);
        for (const std::string name : {"a", "b"}) {
            std::filesystem::create_directory(folder / name);
            WriteText(folder / name + "/image.png", name);
            mesh.AddTexture(new Texture::KylTextureStatic(folder / name + "/image.png"));
        }
        for (Triangle* const t : mesh.Triangles) {
            // Triangles 0 and 1 get -1, which becomes 0xFFFF in 16 bits and means no texture; 2
            // and 3 get texture 0, 4 and 5 texture 1.
            t->Texture = std::uint16_t(t->TableIndex / 2 - 1);
            auto* const uv = new TriangleUVCoords;
            // A division by four is exact in binary, so the coordinates can be compared with
            // EXPECT_EQ after a round trip.
            for (unsigned short k = 0; k < 3; ++k) uv->SetCoords(k, {t->Corner(k).x / 4, t->Corner(k).y / 4});
            t->ExtraData.AddExtraData(*uv);
        }
        return mesh;
    }

    const Testing::TempFolder folder;
    // The blank in the name matters: the material file saved beside it is expected as my_mesh.mtl.
    const std::string path = folder / "my mesh.obj", log = folder / "log.txt";
    int err = -1;
};

TEST_F(ObjFiles, FacesBecomeTriangles) {
    // The area tells a wrong cut from a right one: a fan from the first corner of the dart would
    // give 3 + 6 = 9 instead of 3. The L has 9 + 8 = 17. The can has 64 wall triangles and 30 in
    // each lid, 124 in all. In the long comment, a reader that cuts lines after 255 characters
    // would take the rest for a face.
    const struct {
        const char* What;
        std::string Text;
        // Two materials below a single group line stay one mesh, while two group lines of the same
        // name give two. In the last case the mesh of x, with 2 triangles, comes before that of y,
        // though y stands first in the text.
        std::vector<unsigned> Triangles;  // of each mesh
        double Area;
        // Unknown corners count one by one, not by face: 0 and 5 in the first face, -5 and the
        // huge number in the second make 4. With two vertices in the whole file there is no mesh,
        // and nothing is counted.
        int Errors = 0;
    } cases[] = {
        {"a square", Square + "f 1 2 3 4\n", {2}, 1.0},
        {"all kinds of corners", Square + "vt 0 0\nvn 0 0 1\nF 1/1 2//1 3/1/1 4// # 1\r\n", {2}, 1.0},
        {"faces first, tabs", "f\t1\t2\t3\n" + Square, {1}, 0.5},
        {"counted back", "v 9 9 9\n" + Square + "f -4 -3 -2\nv 7 7 7\n", {1}, 0.5},
        {"lines that go on", Square + "f 1 \\\r\n2 3\\\n4\nf 1 2 5\\", {2}, 1.0, 1},
        {"a folder in a comment", "# D:\\parts\\\n" + Square + "f 1 2 3 # C:\\\nf 1 3 4", {2}, 1.0},
        {"weights", "v 0 0 0 1\nv 1 0 0 1\nv 0 1 0 1\nf 1 2 3\n", {1}, 0.5},
        {"a dart", "v 0 0 0\nv 2 1.5 0\nv 4 0 0\nv 2 3 0\nf 1 2 3 4\n", {2}, 3.0},
        {"a dart from its notch", "v 0 0 0\nv 2 1.5 0\nv 4 0 0\nv 2 3 0\nf 2 3 4 1\n", {2}, 3.0},
        {"an L", "v 0 0 0\nv 9 0 0\nv 9 1 0\nv 1 1 0\nv 1 9 0\nv 0 9 0\nf 1 2 3 4 5 6\n", {4}, 17.0},
        {"a corner on a side", "v 0 0 0\nv 1 -1e-9 0\nv 2 0 0\nv 1 2 0\nf 1 2 3 4\n", {2}, 2.0 + 1e-9},
        {"a long comment", Square + "#" + std::string(254, ' ') + "f 1 3 4\nf 1 2 3\n", {1}, 0.5},
        {"two corners", Square + "f 1 2\nf 1 2 3\n", {1}, 0.5, 1},
        {"the lids of a can",
         Can(32),
         {4 * 32 - 4},
         32 * std::sin(std::numbers::pi / 16) + 64 * std::sin(std::numbers::pi / 32)},
        {"unknown vertices", Square + "f 0 2 5\nf 1 -5 99999999999\nf 1 2 3\n", {1}, 0.5, 4},
        {"two vertices", "v 0 0 0\nv 1 0 0\nf 1 2 3\n", {}, 0.0},
        {"one group", Square + "g a\nusemtl x\nf 1 2 3\nusemtl y\nf 1 3 4\n", {2}, 1.0},
        {"groups of one name", Square + "g a\nf 1 2 3\nf 1 2 9\ng a\nf 1 3 4\nf 1 2\n", {1, 1}, 1.0, 2},
        {"materials by name", Square + "g\ng\nusemtl y\nf 1 2 3\nusemtl x\nf 1 2 3 4\n", {2, 1}, 1.5},
    };
    for (const auto& [what, text, triangles, area, errors] : cases) {
        SCOPED_TRACE(what);
        std::vector<unsigned> counts;
        double sum = 0.0;
        const auto meshes = Read(text);
        for (const GPolyhedron* const mesh : *meshes) {
            EXPECT_EQ(mesh->GetBrokenInvariant(), "");
            counts.push_back(mesh->Triangles.size());
            sum += mesh->GetSurface();
        }
        EXPECT_EQ(counts, triangles);
        // The tolerance is finer than the 1e-9 by which one corner sticks out of its side, so
        // dropping that sliver would show.
        EXPECT_NEAR(sum, area, 1e-12);
        EXPECT_EQ(err, errors);
    }
}

TEST_F(ObjFiles, TheBestShapedEarIsCutFirst) {
    // The diagonals are 4 and 2 long. A first triangle that runs from y = -1 to y = 1 lies at the
    // short one; a plain fan would begin with corners 1, 2, 3 along the long one.
    const auto meshes = Read("v -2 0 0\nv 0 -1 0\nv 2 0 0\nv 0 1 0\nf 1 2 3 4\n");
    const Triangle& first = *(*meshes)[0]->Triangles[0];
    EXPECT_EQ(first.Corner(0).y, -1.0);
    EXPECT_EQ(first.Corner(2).y, 1.0);
}

TEST_F(ObjFiles, TwoFacesAreNotCutAlongOneDiagonal) {
    // Both faces contain corners 1, 2 and 4, and 2 to 4 is the short diagonal of each. Cut there
    // twice, they would share the triangle 1, 2, 4 and put four triangles at one edge, so one face
    // has to take its other diagonal.
    const auto meshes = Read("v -2 0 0\nv 0 -1 0\nv 2 0 1\nv 0 1 0\nv 2 0 -1\nf 1 2 3 4\nf 1 4 5 2\n");
    ASSERT_EQ(meshes->size(), 1u);
    EXPECT_EQ((*meshes)[0]->Triangles.size(), 4u);
}

TEST_F(ObjFiles, FaultsAreToldWithTheirLines) {
    Read(Square + "g a\nf 1 2\ng b\nf 1 2 5\n");
    EXPECT_EQ(ReadText(log),
              "At line number 6 the facet is inconsistent: more than 9 verticies !\n"
              "It has been suppressed from the polyhedron\n\n"
              "At line number 8 the vertex do not belongs to the table of points!\n"
              "This facet has been suppressed from the polyhedron\n\n");
    // A vertex has 3, 4 or 6 numbers and texture coordinates at least 2. Anything else ends the
    // reading with an exception, whereas a bad face is just dropped and logged.
    for (const char* const line : {"v 1 2 3 4 5\n", "v 1 2\n", "vt 1\n"})
        EXPECT_THROW(Read(Square + line), E_SyntaxError);
    EXPECT_THROW(ReadFile(folder / "missing.obj"), E_ImpossibleToOpenFile);
    EXPECT_THROW(Shapes::Cube().SaveObj(folder / "no/mesh.obj", nullptr, true, "", nullptr, false),
                 E_ImpossibleToOpenFile);
}

TEST_F(ObjFiles, ColoursGoUpToOneOr255) {
    // Each component is scaled by itself: 200 becomes 200 / 255, which is 0xC8, and 1e99 is capped
    // at 1, which is 0xFF. Red is the lowest byte of a ColorRef, hence 0xFFC800. The vertex
    // without numbers must stay without a colour, not turn black.
    const auto meshes = Read("v 0 0 0 1 0 0\nv 1 0 0 0 200 1e99\nv 0 1 0\nf 1 2 3\n");
    const GPolyhedron& mesh = *(*meshes)[0];
    EXPECT_EQ(mesh.GetType(), GPolyhedron::RgbColor);
    EXPECT_EQ(mesh.Vertices[0]->Colour.GetColorRef(), 0x0000FF);
    EXPECT_EQ(mesh.Vertices[1]->Colour.GetColorRef(), 0xFFC800);
    EXPECT_FALSE(mesh.Vertices[2]->Colour.IsColour());
}

TEST_F(ObjFiles, MaterialsGiveTheirImages) {
    WriteText(
        folder / "my colours.mtl",
        "map_Kd early.png\nnewmtl wood\n Kd 1 0 0\nmap_Kd other.png\n map_Ka  old wood.png\r\nnewmtl bare\n"
        "newmtl old oak\nmap_Kd old wood.png\nnewmtl gone\nmap_Kd missing.png\nnewmtl old stone\nmap_Kd stone.png");
    // missing.png is left out on purpose. early.png and other.png do exist, so they are absent
    // from the result because they weren't chosen, not because they couldn't be found.
    for (const char* const name : {"old wood.png", "stone.png", "early.png", "other.png"})
        WriteText(folder / name, "x");
    // There are two texture coordinates, so 6 names none; that corner is expected to get 0.
    std::string text = "mtllib my colours.mtl\r\nvt 0.25 0.5\nvt 1 0 0\nv 0 0 0\nv 0 1 0\nv 1 0 0\nf 1/6 2/1 3/2\n";
    int x = 1;
    for (const std::string material : {"wood", "bare", "old oak", "gone", "old stone"}) {
        // Each new vertex makes a triangle with the two before it, so the strip hangs together as
        // one mesh whose triangles differ in material.
        text += "v " + std::to_string(x) + " " + std::to_string(x % 2) + " 1\nusemtl " + material;
        text += "\nf -3/6 -2/1 -1/2\n";
        ++x;
    }
    const auto meshes = Read(text);
    ASSERT_EQ(meshes->size(), 1u);
    const GPolyhedron& mesh = *(*meshes)[0];
    ASSERT_EQ(mesh.Textures.size(), 2u);
    EXPECT_EQ(mesh.Textures[0]->CurrentPath.ToUtf8(), folder / "old wood.png");
    // The first triangle stands above any usemtl. Then come wood, bare, old oak, gone and old
    // stone; wood and old oak share one entry for the same image.
    const std::uint16_t textures[] = {0xFFFF, 0, 0xFFFF, 0, 0xFFFF, 1};
    for (std::uint32_t i = 0; i < 6; ++i) EXPECT_EQ(mesh.Triangles[i]->Texture, textures[i]) << i;
    const Triangle& first = *mesh.Triangles[0];
    ASSERT_TRUE(CoordinatesOf(first));
    EXPECT_EQ(CoordinatesOf(first)->GetCoords(std::uint16_t(first.FindVertexIndexAt({0, 0, 0}))).x, 0.0);
    EXPECT_EQ(CoordinatesOf(first)->GetCoords(std::uint16_t(first.FindVertexIndexAt({0, 1, 0}))).y, 0.5);
}

TEST_F(ObjFiles, ImagesAreFoundInTheCurrentFolder) {
    WriteText(folder / "a.mtl", "newmtl a\nmap_Kd a.png\n");
    WriteText(folder / "a.png", "x");
    WriteText(folder / "a.obj", "mtllib a.mtl\nvt 0 0\nv 0 0 0\nv 0 1 0\nv 1 0 0\nusemtl a\nf 1/1 2/1 3/1\n");
    // The old folder is captured here, before the change below. The current folder belongs to the
    // whole process, so other tests would feel it if it stayed changed.
    const ScopeBase back([before = std::filesystem::current_path()] { std::filesystem::current_path(before); });
    std::filesystem::current_path(folder.Path());
    // A path without a folder has an empty parent, for which ObjFile puts "." so that the library
    // and its images are still looked up.
    const auto meshes = ReadFile("a.obj");
    ASSERT_EQ((*meshes)[0]->Textures.size(), 1u);
    EXPECT_EQ(ReadText((*meshes)[0]->Textures[0]->CurrentPath.ToUtf8()), "x");
}

TEST_F(ObjFiles, OnlyImagesBecomeTextures) {
    // The image file is written in each call, so a count of 0 comes from its name or from the
    // library and not from a file that isn't there.
    const auto texturesWith = [&](const std::string& library, const std::string& image) {
        WriteText(folder / "a.mtl", "newmtl a\nmap_Kd " + image);
        WriteText(folder / image, "x");
        const auto meshes =
            Read("mtllib " + library + "\nvt 0 0\nv 0 0 0\nv 0 1 0\nv 1 0 0\nusemtl a\nf 1/1 2/1 3/1\n");
        return (*meshes)[0]->Textures.size();
    };
    EXPECT_EQ(texturesWith("a.mtl", "photo.JPG"), 1u);
    EXPECT_EQ(texturesWith("a.mtl", "private key"), 0u);
    EXPECT_EQ(texturesWith("a.mtl", ".profile"), 0u);
    EXPECT_EQ(texturesWith("/dev/zero", "photo.JPG"), 0u);  // which has no end
}

TEST_F(ObjFiles, LookAsOtherProgramsExpect) {
    const GPolyhedron mesh = Shapes::FromArrays({{0, 0, 1e-7}, {1.5, 0, 0}, {0, 1, 0}}, {{0, 1, 2}});
    // Red is the lowest byte: 0xFF gives 1, 0x33 is 51 / 255 = 0.2, and blue is 0, as the Kd line
    // shows.
    const unsigned colour = 0x0033FF;
    EXPECT_EQ(mesh.SaveObj(path, nullptr, true, "a b", &colour, true), 0);
    EXPECT_EQ(ReadText(path),
              "mtllib my_mesh.mtl\n\nusemtl a_b_0\nv 0 0 1e-07\nv 1.5 0 0\nv 0 1 0\nvn 0 0 0\nvn 0 0 0\nvn 0 0 0\n"
              "\ng a_b_0\nusemtl a_b_0\nf 1//1 2//2 3//3\n");
    EXPECT_EQ(ReadText(folder / "my_mesh.mtl"),
              "newmtl a_b_0\nNs 1.000000\nd 1.000000\nillum 2\nKd 1.000000 0.200000 0.000000\n"
              "Ka 0.000000 0.000000 0.000000\nKs 0.000000 0.000000 0.000000\n");
}

TEST_F(ObjFiles, AMeshComesBackWithItsColours) {
    GPolyhedron torus = Shapes::Torus();
    torus.SetType(GPolyhedron::RgbColor);
    std::multiset<std::uint32_t> colours, found;
    for (Primitive::MeshVertex* const v : torus.Vertices) {
        // The factor is odd, so different indices below 2^24 give different colours and a mix-up
        // of two vertices can't hide. Multisets are compared because the vertices may come back in
        // another order.
        v->Colour.SetRGB(std::int32_t(v->TableIndex * 0x010203 & 0xFFFFFF));
        colours.insert(v->Colour.Word);
    }
    General::Thermometer saving, reading;
    ASSERT_EQ(torus.SaveObj(path, &saving, false, "torus", nullptr, true), 0);
    const auto meshes = GPolyhedron::ReadObj(path, "", err, &reading, 0.0);
    EXPECT_NEAR(saving.GetPosition() + reading.GetPosition(), 2.0, 0.02);
    ASSERT_EQ(meshes->size(), 1u);
    EXPECT_NEAR((*meshes)[0]->GetVolume(), torus.GetVolume(), 1e-12);
    for (const Primitive::MeshVertex* const v : (*meshes)[0]->Vertices) found.insert(v->Colour.Word);
    EXPECT_EQ(found, colours);
}

TEST_F(ObjFiles, TexturesComeBackFromOneFileOrSeveral) {
    const GPolyhedron mesh = Textured();
    // ASSERT_EQ leaves just this lambda, which must return void for it; the test itself goes on
    // with the next piece.
    const auto expectPiece = [](const GPolyhedron& piece, const std::string& image) {
        ASSERT_EQ(piece.Triangles.size(), 2u);
        ASSERT_EQ(piece.Textures.size(), image.empty() ? 0u : 1u);
        if (!image.empty()) {
            EXPECT_EQ(ReadText(piece.Textures[0]->CurrentPath.ToUtf8()), image);
        }
        for (const Triangle* const t : piece.Triangles) {
            // Each piece has a texture table of its own, so image b has index 0 there, though it
            // was 1 in the whole mesh.
            EXPECT_EQ(t->Texture, image.empty() ? Triangle::NoTexture : 0);
            for (unsigned short k = 0; k < 3; ++k) EXPECT_EQ(CoordinatesOf(*t)->GetCoords(k).x, t->Corner(k).x / 4);
        }
    };
    // A foreign file already has the name that both images want. It must survive the saving, so
    // the copies need other names.
    WriteText(folder / "image.png", "of another model");
    ASSERT_EQ(mesh.SaveObj(path, nullptr, true, "wall", nullptr, true), 0);
    ASSERT_EQ(mesh.SaveObj(folder / "part.obj", nullptr, false, "wall", nullptr, true), 0);
    EXPECT_EQ(ReadText(folder / "image.png"), "of another model");
    EXPECT_FALSE(std::filesystem::exists(folder / "image_3.png"));  // both use the same two
    const auto together = ReadFile(path);
    ASSERT_EQ(together->size(), 3u);
    const char* const images[] = {"", "a", "b"};
    for (unsigned i = 0; i < 3; ++i) {
        expectPiece(*(*together)[i], images[i]);
        // With false, the three pieces go to part0.obj, part1.obj and part2.obj. The table
        // returned by ReadFile lives until the end of this statement, long enough for the
        // reference into it.
        expectPiece(*(*ReadFile(folder / "part" + std::to_string(i) + ".obj"))[0], images[i]);
    }
    EXPECT_NE(ReadText(folder / "part1.obj").find("\nf 1/1/1 2/2/2 3/3/3\n"), std::string::npos);

    // One image can no longer be copied, which gives 1. A mesh without triangles gives 3, even
    // with textures.
    IO::RemoveFile(folder / "b/image.png");
    EXPECT_EQ(mesh.SaveObj(path, nullptr, true, "wall", nullptr, false), 1);
    GPolyhedron empty;
    empty.CopyTextureFrom(mesh);
    EXPECT_EQ(empty.SaveObj(path, nullptr, true, "wall", nullptr, false), 3);
}

TEST_F(ObjFiles, SurviveDamage) {
    const Testing::QuietLog quiet;
    const auto read = [&](const std::string& file) {
        try {
            // A syntax error is a fair answer to a damaged file; another exception would escape
            // and fail the test. What is read must be a sound mesh.
            const auto meshes = ReadFile(file);
            for (const GPolyhedron* const mesh : *meshes) EXPECT_EQ(mesh->GetBrokenInvariant(), "");
        } catch (const E_SyntaxError&) {
        }
    };
    const std::string faces = Square + "v 0 0 1 1 0 0\nvt 0 1\ng a\nusemtl m\nf 1/1 2/1/1 3//1 4\ng b\nf -1 -4 -5\n";
    WriteText(folder / "i.png", "x");
    WriteText(folder / "m.mtl", "newmtl m\nmap_Kd i.png\n");
    WriteText(path, "mtllib m.mtl\n" + faces);
    Testing::ForEachDamage(path, read);
    // Now the library is the damaged file. The mesh names it by its damaged name and stays whole
    // itself, so the callback ignores its argument and reads path each time.
    WriteText(path, "mtllib m.mtl.damaged\n" + faces);
    Testing::ForEachDamage(folder / "m.mtl", [&](const std::string&) { read(path); });
}

// Large files are read in parts, on all cores, but those with a line that goes on in the next one from start to end.
TEST(ObjFile, PartsFitTogether) {
    const Testing::TempFolder folder;
    const std::string path = folder / "mesh.obj";
    std::string text = "mtllib a.mtl\n";
    for (int i = 0; text.size() < 1'000'000; ++i) {
        // Groups begin at 0, 7000, 14000 and 21000, and colours are thousands of points apart. So
        // runs go on over many faces, and stretches without colours have to be filled in.
        if (i % 7000 == 0) text += "g part\nusemtl " + std::to_string(i) + "\n";
        text += "v " + std::to_string(i) + " 0 0" + (i % 3000 == 1 ? " 1 0 0\n" : "\n") + "vt 0 0." + std::to_string(i);
        // -20000 reaches far back, beyond the part it stands in. Up to i = 19998 it lies before
        // the first vertex and must become -1 in both ways of reading; at i = 19999 there are
        // 20000 points and it gives index 0.
        text += i % 2 ? "\nf -1/-1 -2/-2 -20000/-3\n" : "\nf 1 -1 2 -2 3\n";
    }
    const auto describe = [&](const std::string& firstLines) {
        WriteText(path, firstLines + text);
        const IO::MeshImport::ObjFile file(IO::FilePath(path), nullptr);
        std::vector<double> numbers{double(file.GroupCount), double(file.Colours.size())};
        for (const GPointDouble& p : file.Points) numbers.push_back(p.x);
        for (const auto& colour : file.Colours) numbers.push_back(colour.Word);
        for (const auto& pair : file.TextureCoordinates) numbers.push_back(pair[1]);
        for (const auto [vertex, texture] : file.Corners) numbers.insert(numbers.end(), {1.0 * vertex, 1.0 * texture});
        for (const auto [line, corners] : file.Faces) numbers.insert(numbers.end(), {1.0 * line, 1.0 * corners});
        for (const auto& run : file.Runs) {
            numbers.insert(numbers.end(), {double(run.Group), std::stod(run.Material), double(run.FirstFace)});
            numbers.insert(numbers.end(), {double(run.FaceCount), double(run.FirstCorner), double(run.CornerCount)});
        }
        return numbers;
    };
    // Both beginnings take two lines, so the line numbers of the faces must agree. The backslash
    // in the second one sends the whole file through the reading line by line.
    const std::vector<double> numbers = describe("o a\nb\n");
    EXPECT_GT(numbers.size(), 200'000u);
    // EXPECT_EQ would try to print the vectors when they differ; a plain comparison keeps the
    // output short.
    EXPECT_TRUE(numbers == describe("o a\\\nb\n"));
    Testing::StoppingGauge gauge;
    EXPECT_THROW(IO::MeshImport::ObjFile(IO::FilePath(path), &gauge), Exception::E_Escape);
}

}  // namespace
}  // namespace kyl::Data::Surface

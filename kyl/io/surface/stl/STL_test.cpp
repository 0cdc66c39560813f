/*
 * Writes STL files, some by saving meshes and some from texts and bytes made by hand, and reads
 * them back with STL and RawSTL. The two readers are held against each other: STL welds equal
 * corners and goes by the count of a binary file, while RawSTL keeps three vertices for each
 * triangle and wants the count to be exact. Each test works in a temporary folder of its own and
 * mostly writes to one path again and again.
 */
#include "kyl/io/surface/stl/STL.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/io/surface/stl/RawSTL.h"
#include "kyl/io/surface/stl/StlHeader_internal.h"
#include "kyl/platform/Text.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::IO::Surface::Experimental {
namespace {

namespace Shapes = Testing::Shapes;
using Testing::TempFolder;
using ExitCode = STL::ExitCodeLoad;

// One facet in the words of a text file. The points are plain text, so that a test can put in
// "nan" or "-0" or leave a number out.
std::string Facet(const char* normal, const char* a, const char* b, const char* c) {
    return std::string("facet normal ") + normal + "\nouter loop\nvertex " + a + "\nvertex " + b + "\nvertex " + c +
           "\nendloop\nendfacet\n";
}

// Saves each shape as text and as binary, and expects the same triangles, surface and volume from
// the file.
TEST(STL, BothKindsGiveTheMeshBack) {
    const TempFolder folder;
    const std::string path = folder / "mesh.stl";
    for (const auto& [name, mesh] : Shapes::AllMeshes()) {
        for (const bool isBinary : {false, true}) {
            SCOPED_TRACE(name + (isBinary ? ", binary" : ", text"));
            ASSERT_EQ(isBinary ? mesh.SaveStlBin(path, nullptr) : mesh.SaveStl(path, nullptr), 0);

            const auto [raw, rawCode] = RawSTL::Load({path});
            EXPECT_EQ(rawCode, RawSTL::ExitCodeLoad::Success);
            EXPECT_EQ(raw.GetTriangleCount(), mesh.Triangles.size());
            // Nothing is welded here, so the vertices are exactly three times the triangles.
            EXPECT_EQ(raw.GetVertexCount(), 3 * mesh.Triangles.size());
            // The tolerance is relative to the size of the shape, since coordinates are rounded to
            // float on the way.
            EXPECT_NEAR(raw.ComputeSurface(), mesh.GetSurface(), 1e-5 * mesh.GetSurface());

            const auto [output, exitCode] = STL::Load({path});
            ASSERT_EQ(exitCode, ExitCode::Success);
            std::size_t triangles = 0;
            for (const auto& solid : output.Meshes) {
                triangles += solid.GetTriangleCount();
                EXPECT_EQ(solid.Convert().GetBrokenInvariant(), "");
            }
            // Welding may join vertices but mustn't lose a triangle of these shapes.
            EXPECT_EQ(triangles, mesh.Triangles.size());
            // A volume has a meaning only for a closed mesh. That the result is closed too shows
            // that welding and linking left no gap along the edges.
            if (!mesh.IsClosed()) continue;
            EXPECT_TRUE(output.Meshes[0].IsClosed());
            EXPECT_NEAR(output.Meshes[0].ComputeVolume(), mesh.GetVolume(), 1e-5 * std::abs(mesh.GetVolume()));
        }
    }
}

TEST(STL, FilesLookAsOtherProgramsExpect) {
    const TempFolder folder;
    const std::string path = folder / "mesh.stl";
    // The first triangle has the normal 0 0 1. The second uses point 0 twice, so it has no area
    // and its normal is written as 0 0 0. Point 2 belongs to no triangle and must not appear in
    // the file. The 0.1 shows that numbers are written without surplus digits.
    const GPolyhedron mesh =
        Shapes::FromArrays({{0, 0, 0}, {0.1, 0, 0}, {0, 1e-20, 0}, {0, 1, 0}}, {{0, 1, 3}, {0, 0, 1}});
    ASSERT_EQ(mesh.SaveStl(path, nullptr), 0);
    EXPECT_EQ(Testing::ReadText(path),
              "solid STL\n"
              "  facet normal 0 0 1\n    outer loop\n      vertex 0 0 0\n      vertex 0.1 0 0\n      vertex 0 1 0\n"
              "    endloop\n  endfacet\n"
              "  facet normal 0 0 0\n    outer loop\n      vertex 0 0 0\n      vertex 0 0 0\n      vertex 0.1 0 0\n"
              "    endloop\n  endfacet\n"
              "endsolid STL");

    ASSERT_EQ(mesh.SaveStlBin(path, nullptr), 0);
    const std::string bytes = Testing::ReadText(path);
    // 84 bytes of header and count, then 50 for each of the two triangles: 184.
    ASSERT_EQ(bytes.size(), 84u + 2 * 50);
    // Readers that go by the first word would take the file for text.
    EXPECT_FALSE(bytes.starts_with("solid"));
    // The count stands at byte 80 with its lowest byte first.
    EXPECT_EQ(bytes.substr(80, 4), std::string("\2\0\0\0", 4));
    // The x and y of the normal take the first 8 bytes of the record. 1.0 as a float is
    // 0x3F800000, stored from its lowest byte.
    EXPECT_EQ(bytes.substr(84 + 8, 4), std::string("\0\0\x80\x3F", 4));  // the normal's z

    // A mesh without triangles still makes a whole file: the header with a count of 0, or the two
    // lines of an empty solid.
    ASSERT_EQ(GPolyhedron().SaveStlBin(path, nullptr), 0);
    EXPECT_EQ(Testing::ReadText(path).size(), 84u);
    ASSERT_EQ(GPolyhedron().SaveStl(path, nullptr), 0);
    EXPECT_EQ(Testing::ReadText(path), "solid STL\nendsolid STL");
    EXPECT_EQ(MakeStlHeader(std::string(200, 'w')).size(), 80u);

    EXPECT_THROW(mesh.SaveStl(folder / "no folder/mesh.stl", nullptr), Exception::EFileError::E_ImpossibleToOpenFile);
    // This device opens, but each write to it fails for want of space. So the failure comes back
    // as a number, where a path that can't be opened throws.
    EXPECT_EQ(mesh.SaveStlBin("/dev/full", nullptr), 1);
}

TEST(STL, WhatIsReadFromText) {
    const TempFolder folder;
    const std::string path = folder / "mesh.stl";
    // The two triangles share the edge from (1,0,0) to (0,1,0): six corners become four vertices
    // when they are welded.
    const std::string up = Facet("0 0 1", "0 0 0", "1 0 0", "0 1 0"), next = Facet("0 0 1", "1 0 0", "1 1 0", "0 1 0");
    const struct {
        const char* What;
        std::string Text;
        ExitCode Code;
        std::vector<unsigned> Triangles, Vertices;  // of each mesh
    } cases[] = {
        {"nothing", "", ExitCode::NotStl, {}, {}},
        {"another text", "solid state\nphysics\n", ExitCode::NotStl, {}, {}},
        {"two triangles", "solid\n" + up + next + "endsolid\n", ExitCode::Success, {2}, {4}},
        {"a long name", "solid " + std::string(150, 'a') + "\n" + up + "endsolid\n", ExitCode::Success, {1}, {3}},
        {"two solids",
         "solid a\n" + up + "endsolid a\nSOLID b\n" + up + next + "ENDSOLID b\n",
         ExitCode::Success,
         {1, 2},
         {3, 4}},
        {"the second solid is empty", "solid\n" + up + "endsolid\nsolid\nendsolid\n", ExitCode::Success, {1}, {3}},
        {"it breaks off", "solid\n" + up + next.substr(0, 60), ExitCode::Success, {1}, {3}},
        {"Windows line ends",
         "solid\r\nfacet normal 0 0 1\r\nouter loop\r\nvertex 0 0 0\r\n\r\nvertex 1 0 0\r\nvertex 0 1 "
         "0\r\nendloop\r\nendfacet\r\nendsolid",
         ExitCode::Success,
         {1},
         {3}},
        {"old Macintosh line ends",
         "solid\rfacet\router loop\rvertex 0 0 0\rvertex 1 0 0\rvertex 0 1 0\rendloop\rendfacet\rendsolid",
         ExitCode::Success,
         {1},
         {3}},
        {"a byte order mark", "\xEF\xBB\xBFsolid\n" + up + "endsolid\n", ExitCode::Success, {1}, {3}},
        {"0 and -0",
         "solid\n" + up + Facet("0 0 1", "1 -0 -0", "1 1 0", "-0 1 0") + "endsolid\n",
         ExitCode::Success,
         {2},
         {4}},
        {"a number is missing",
         "solid\n" + up + Facet("0 0 1", "1 0 0", "1 1", "0 1 0") + next,
         ExitCode::Success,
         {2},
         {4}},
    };
    // Two cases rest on details. "0 and -0" gives four vertices only if both zeros weld as equal.
    // In "a number is missing" the damaged facet stands between two good ones, so two triangles
    // show that reading went on after it.
    for (const auto& [what, text, code, triangles, vertices] : cases) {
        SCOPED_TRACE(what);
        Testing::WriteText(path, text);
        const auto [output, exitCode] = STL::Load({path});
        EXPECT_EQ(exitCode, code);
        // Ends the test when the numbers differ, as the loop below uses one index for both lists.
        ASSERT_EQ(output.Meshes.size(), triangles.size());
        for (std::size_t i = 0; i < triangles.size(); ++i) {
            EXPECT_EQ(output.Meshes[i].GetTriangleCount(), triangles[i]);
            EXPECT_EQ(output.Meshes[i].GetVertexCount(), vertices[i]);
        }
    }
}

TEST(STL, TurnsAndSkipsFacets) {
    const TempFolder folder;
    const std::string path = folder / "mesh.stl";
    // The first facet has a normal against its corners and is turned; the second has no usable
    // normal and stays. The third has a NaN, and the fourth lies above the limit of 1e36, so both
    // are skipped.
    Testing::WriteText(path, "solid\n" + Facet("0 0 -1", "0 0 0", "1 0 0", "0 1 0") +
                                 Facet("0 0 0", "0 0 0", "1 0 0", "0 1 5") +
                                 Facet("0 0 1", "nan 0 0", "1 0 0", "0 1 0") +
                                 Facet("0 0 1", "1e37 0 0", "1 0 0", "0 1 0") + "endsolid\n");
    const auto [output, exitCode] = STL::Load({path, STL::Ascii, true, true});
    ASSERT_EQ(output.Meshes.size(), 1u);
    ASSERT_EQ(output.Meshes[0].GetTriangleCount(), 2u);
    // Unturned, the corners would give a normal with z above 0.
    EXPECT_LT(output.Meshes[0].GetTriangle(0).GetNormal(1).z, 0.0);
    EXPECT_GT(output.Meshes[0].GetTriangle(1).GetNormal(1).z, 0.0);
    // Read as binary, the characters at bytes 80 to 83 make a count of many millions, far more
    // than this short file can hold.
    EXPECT_EQ(STL::Load({path, STL::Binary}).ExitCode, ExitCode::NotStl);
    EXPECT_EQ(STL::Load({folder / "missing"}).ExitCode, ExitCode::ImpossibleToOpenFile);
}

TEST(STL, CountsOfBinaryFiles) {
    const TempFolder folder;
    const std::string path = folder / "mesh.stl";
    ASSERT_EQ(Shapes::Cube().SaveStlBin(path, nullptr), 0);
    const std::string whole = Testing::ReadText(path);
    // The readers differ where count and size disagree. One byte too few leaves the last record
    // incomplete: STL refuses the file by its size, RawSTL by its number of triangles. A second
    // copy behind the first is surplus that STL ignores and RawSTL counts. With 83 bytes the count
    // itself is cut, and both say NotStl.
    const struct {
        const char* What;
        std::string Bytes;
        ExitCode Code;
        RawSTL::ExitCodeLoad RawCode;
    } cases[] = {
        {"a header of text", "solid" + whole.substr(5), ExitCode::Success, RawSTL::ExitCodeLoad::Success},
        {"too short", whole.substr(0, whole.size() - 1), ExitCode::NotStl, RawSTL::ExitCodeLoad::WrongTriangleCount},
        {"too long", whole + whole, ExitCode::Success, RawSTL::ExitCodeLoad::WrongTriangleCount},
        {"no count", whole.substr(0, 83), ExitCode::NotStl, RawSTL::ExitCodeLoad::NotStl},
    };
    for (const auto& [what, bytes, code, rawCode] : cases) {
        SCOPED_TRACE(what);
        Testing::WriteText(path, bytes);
        EXPECT_EQ(STL::Load({path}).ExitCode, code);
        EXPECT_EQ(RawSTL::Load({path}).ExitCode, rawCode);
    }
}

// Damage may change or lose triangles or make a load fail, but whatever mesh comes out must keep
// its invariants.
TEST(STL, SurvivesDamagedFiles) {
    const TempFolder folder;
    const Testing::QuietLog quiet;
    const GPolyhedron mesh = Shapes::Tetrahedron();
    ASSERT_EQ(mesh.SaveStl(folder / "text.stl", nullptr), 0);
    ASSERT_EQ(mesh.SaveStlBin(folder / "binary.stl", nullptr), 0);
    for (const char* const name : {"text.stl", "binary.stl"}) {
        Testing::ForEachDamage(folder / name, [](const std::string& path) {
            // No code is checked: when a load fails, the list of meshes is empty and the loop does
            // nothing.
            for (auto& solid : STL::Load({path}).Output.Meshes) {
                Data::Surface::GPolyhedron2::CheckInvertPolyTri(solid.Convert());  // facets may face any way
                EXPECT_EQ(solid.Convert().GetBrokenInvariant(), "");
            }
            // A tetrahedron has four faces, so damage mustn't make many more triangles out of the
            // file.
            EXPECT_LE(RawSTL::Load({path}).Output.GetTriangleCount(), 5u);
            // A premature end of the file is the one exception accepted here; another would leave
            // the lambda and fail the test.
            try {
                int err = 0;
                const auto pieces = GPolyhedron::ReadExplodedPoly(path, "", err, nullptr, 4, 0.0, true);
                for (std::size_t i = 0; pieces && i < pieces->size(); ++i)
                    EXPECT_EQ((*pieces)[i]->GetBrokenInvariant(), "");
            } catch (const Exception::EFileError::E_PrematureEOF&) {
            }
        });
    }
}

}  // namespace
}  // namespace kyl::IO::Surface::Experimental

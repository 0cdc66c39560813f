/*
 * Sends meshes through real files and compares what comes back, in a temporary folder which each
 * test makes for itself. The steps within a test build on each other: a file saved first is later
 * cut and changed in place, and scans that were read again are the input for other formats.
 * Textures are followed from a triangle to the text in their image file, so a wrong index shows as
 * well as a wrong file. Failures are told apart by their exit codes.
 */
#include "kyl/io/surface/MSD.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/io/surface/gltf/GLB.h"
#include "kyl/platform/File.h"
#include "kyl/testing/DamagedFiles.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::IO::Surface {
namespace {

// More than a block of vertices, and several of triangles.
TEST(MSD, AMeshComesBackAndOnlyWholeFilesAreLeft) {
    const Testing::TempFolder folder;
    const FilePath path(folder / "mesh.msd"), missing(folder / "no folder/mesh.msd");
    const Mesh mesh(Testing::Shapes::Sheet(300, 300));
    ASSERT_EQ(MSD::Save({mesh, path}), MSD::ExitCodeSave::Success);
    const auto [read, code] = MSD::Load({path});
    EXPECT_EQ(code, MSD::ExitCodeLoad::Success);
    EXPECT_TRUE(read.Convert() == mesh.Convert());
    EXPECT_EQ(read.Convert().GetBrokenInvariant(), "");

    EXPECT_EQ(MSD::Save({mesh, missing}), MSD::ExitCodeSave::ImpossibleToOpenFile);
    EXPECT_EQ(MSD::Load({missing}).ExitCode, MSD::ExitCodeLoad::ImpossibleToOpenFile);
    // Stands before the cases that can end in HandleException, and lives until the end of the
    // test.
    const Testing::HandledExceptions handled;
    // On Linux this device can be opened, but writing to it fails for want of space. So the code
    // is Failure and not ImpossibleToOpenFile.
    EXPECT_EQ(MSD::Save({mesh, FilePath("/dev/full")}), MSD::ExitCodeSave::Failure);

    std::vector<std::uint8_t> bytes;
    General::Buffer::LoadFromFile(path, bytes);
    // Half of the file still has its first block whole. The type is right, and the mesh breaks off
    // after it, which gives Failure rather than NoMesh.
    bytes.resize(bytes.size() / 2);
    General::Buffer::SaveToFile(bytes, path);
    EXPECT_EQ(MSD::Load({path}).ExitCode, MSD::ExitCodeLoad::Failure);
    // One changed bit at the very start spoils the block that tells the type. The file is still
    // cut in half, but the type is checked before the mesh is read, so the answer is now NoMesh.
    bytes[0] ^= 1;
    General::Buffer::SaveToFile(bytes, path);
    const auto other = MSD::Load({path});
    EXPECT_EQ(other.ExitCode, MSD::ExitCodeLoad::NoMesh);
    EXPECT_TRUE(other.Output.IsEmpty());
}

// Two scans, each with its own "texture.png", are stored, read again, and put together or into files of other kinds.
TEST(MSD, ImagesOfOneNameStayApart) {
    const Testing::TempFolder folder;
    std::vector<Mesh> scans;
    for (const std::string name : {"a", "b"}) {
        std::filesystem::create_directory(folder / name);
        // The image is no picture, just the letter of its scan, by which the checks below tell the
        // two apart.
        Testing::WriteText(folder / name + "/texture.png", name);
        Mesh scan(Testing::Shapes::Cube(1.0, {name == "a" ? 0.0 : 5.0, 0.0, 0.0}));
        scan.Convert().AddTexture(new Texture::KylTextureStatic(FilePath(folder / name + "/texture.png")));
        for (Triangle* const t : scan.GetTriangles()) {
            t->Texture = 0;
            t->ExtraData.AddExtraData(*new Data::ExtraData::TriangleUVCoords);
        }
        const FilePath path(folder / name + ".msd");
        ASSERT_EQ(MSD::Save({scan, path}), MSD::ExitCodeSave::Success);
        // From here on the test works with the scans as they were loaded, not as they were made.
        scans.push_back(MSD::Load({path}).Output);
    }
    // Goes by the index in the first triangle, so it also finds an image that is there but belongs
    // to the wrong mesh.
    const auto imageOf = [](const GPolyhedron& mesh) {
        return Testing::ReadText(mesh.Textures[mesh.Triangles[0]->Texture]->CurrentPath.ToUtf8());
    };
    const FilePath binary(folder / "both.glb");
    ASSERT_EQ(GLB::Save({scans, binary}), GLB::ExitCodeSave::Success);
    const std::vector<Mesh> loaded = GLB::Load({binary}).Output;
    ASSERT_EQ(loaded.size(), 2u);

    Mesh both;
    // Here both scans become one mesh with two textures, and ReadObj has to give two meshes again,
    // in the same order.
    both.AddMesh(scans, false, nullptr);
    const std::string text = folder / "both.obj";
    ASSERT_EQ(both.Convert().SaveObj(text, nullptr, true, "scan", nullptr, false), 0);
    int err = 0;
    const auto read = GPolyhedron::ReadObj(text, "", err, nullptr, 0.0);
    ASSERT_EQ(read->size(), 2u);
    for (unsigned i = 0; i < 2; ++i) {
        EXPECT_EQ(imageOf(loaded[i].Convert()), i == 0 ? "a" : "b");
        EXPECT_EQ(imageOf(*(*read)[i]), i == 0 ? "a" : "b");
    }
}

TEST(PolySaveLoadFileTest, CountsAMeshAndCopiesIt) {
    const Testing::TempFolder folder;
    const FilePath path(folder / "mesh.msd"), copy(folder / "copy.msd"), missing(folder / "no folder/mesh.msd");
    const GPolyhedron mesh = Testing::Shapes::Sphere(2);
    Testing::MemoryStream stream;
    ASSERT_EQ(mesh.BinSave(stream, nullptr, nullptr), 0);
    const std::vector<std::uint8_t> block(stream.Bytes.begin(), stream.Bytes.end());
    // Only the block of BinSave, without the empty one that MSD::Save puts before the mesh.
    General::Buffer::SaveToFile(block, path);

    unsigned vertices = 0, triangles = 0;
    const auto run = [&](const FilePath& from, const FilePath& to) {
        return Data::Surface::PolySaveLoadFileTest(false, from.ToWide().c_str(), to.ToWide().c_str(), vertices,
                                                   triangles);
    };
    ASSERT_EQ(run(path, copy), 0);
    // The numbers fit a closed surface without holes, which has half as many vertices as triangles
    // and two more: 320 / 2 + 2 = 162.
    EXPECT_EQ(std::pair(vertices, triangles), std::pair(162u, 320u));
    std::vector<std::uint8_t> copied;
    General::Buffer::LoadFromFile(copy, copied);
    EXPECT_TRUE(copied == block);
    EXPECT_EQ(run(missing, copy), 1);
    // The input is good here, so this fails only at opening the second file.
    EXPECT_EQ(run(path, missing), 1);
}

}  // namespace
}  // namespace kyl::IO::Surface

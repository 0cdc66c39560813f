#include "kyl/io/surface/MSD.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/File.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TempFolder.h"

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
    const Testing::HandledExceptions handled;
    EXPECT_EQ(MSD::Save({mesh, FilePath("/dev/full")}), MSD::ExitCodeSave::Failure);

    std::vector<std::uint8_t> bytes;
    General::Buffer::LoadFromFile(path, bytes);
    bytes.resize(bytes.size() / 2);
    General::Buffer::SaveToFile(bytes, path);
    EXPECT_EQ(MSD::Load({path}).ExitCode, MSD::ExitCodeLoad::Failure);
    bytes[0] ^= 1;
    General::Buffer::SaveToFile(bytes, path);
    const auto other = MSD::Load({path});
    EXPECT_EQ(other.ExitCode, MSD::ExitCodeLoad::NoMesh);
    EXPECT_TRUE(other.Output.IsEmpty());
}

TEST(PolySaveLoadFileTest, CountsAMeshAndCopiesIt) {
    const Testing::TempFolder folder;
    const FilePath path(folder / "mesh.msd"), copy(folder / "copy.msd"), missing(folder / "no folder/mesh.msd");
    const GPolyhedron mesh = Testing::Shapes::Sphere(2);
    Testing::MemoryStream stream;
    ASSERT_EQ(mesh.BinSave(stream, nullptr, nullptr), 0);
    const std::vector<std::uint8_t> block(stream.Bytes.begin(), stream.Bytes.end());
    General::Buffer::SaveToFile(block, path);

    unsigned vertices = 0, triangles = 0;
    const auto run = [&](const FilePath& from, const FilePath& to) {
        return Data::Surface::PolySaveLoadFileTest(false, from.ToWide().c_str(), to.ToWide().c_str(), vertices,
                                                   triangles);
    };
    ASSERT_EQ(run(path, copy), 0);
    EXPECT_EQ(std::pair(vertices, triangles), std::pair(162u, 320u));
    std::vector<std::uint8_t> copied;
    General::Buffer::LoadFromFile(copy, copied);
    EXPECT_TRUE(copied == block);
    EXPECT_EQ(run(missing, copy), 1);
    EXPECT_EQ(run(path, missing), 1);
}

}  // namespace
}  // namespace kyl::IO::Surface

#include "kyl/io/surface/MSD.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/File.h"
#include "kyl/testing/HandledExceptions.h"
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

}  // namespace
}  // namespace kyl::IO::Surface

/*
 * Writes two meshes into one memory stream and reads them back in the same order, to show that
 * each read stops where the next mesh begins.
 */
#include "kyl/io/SaveLoadTblHelper.h"

#include <gtest/gtest.h>

#include "kyl/testing/MemoryStream.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Shapes.h"

namespace kyl::IO::SaveLoadTblHelper::SaveLoadTblHelper_Internal {
namespace {

TEST(SaveLoadTblHelper, MeshesFollowOneAnother) {
    const Data::Surface::Mesh meshes[] = {Testing::Shapes::Cube(), Testing::Shapes::Sheet(2, 2)};
    Testing::MemoryStream stream;
    for (const auto& mesh : meshes) EXPECT_EQ(SaveBin(stream, mesh), 0);
    stream.Position = 0;
    Data::Surface::Mesh read;
    for (const auto& mesh : meshes) {
        EXPECT_EQ(ReadBin(stream, read), 0);
        EXPECT_TRUE(read.Convert() == mesh.Convert());
    }
    const Testing::QuietLog quiet;
    // Nothing is left to read. The failure must leave the sheet from the last success, with its 8
    // triangles, in place.
    EXPECT_EQ(ReadBin(stream, read), 1);
    EXPECT_EQ(read.GetTriangleCount(), 8u);
}

}  // namespace
}  // namespace kyl::IO::SaveLoadTblHelper::SaveLoadTblHelper_Internal

/*
 * Tests the cutting by texture on a strip of 3 cells with 6 triangles. Before it has textures, the
 * exit code is checked; then two textures are added, of which one is used, and the pieces are
 * examined in their order.
 */
#include "kyl/algo/segmentation/mesh/ExplodeMeshByTexture.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/TriangleExtraLegacyID.h"
#include "kyl/testing/Shapes.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Algo::Segmentation {
namespace {

using ExitCode = ExplodeMeshByTexture::ExitCode;

TEST(ExplodeMeshByTexture, BareTrianglesComeFirstAndUnusedTexturesNever) {
    Mesh mesh(Testing::Shapes::Sheet(3, 1));
    EXPECT_EQ(ExplodeMeshByTexture::Compute({mesh}).ExitCode, ExitCode::NoTexture);
    EXPECT_EQ(ExplodeMeshByTexture::Compute({Mesh()}).ExitCode, ExitCode::EmptyMesh);
    for (const char* const image : {"/unused.png", "/used.png"})
        mesh.Convert().AddTexture(new Texture::KylTextureStatic(image));
    // Triangles 0 to 3, the first two cells, get the second texture. They have 6 vertices between
    // them. Triangles 4 and 5 stay bare, so the second bare one has legacy ID 5.
    for (unsigned i = 0; i < 4; ++i) mesh.Convert().Triangles[i]->Texture = 1;

    const auto [output, exitCode] = ExplodeMeshByTexture::Compute({mesh, nullptr, true});
    ASSERT_EQ(output.Meshes.size(), 2u);
    const GPolyhedron &bare = output.Meshes[0].Convert(), &textured = output.Meshes[1].Convert();
    EXPECT_EQ(bare.Textures.size(), 0u);
    EXPECT_EQ(Data::ExtraData::GetLegacyID(*bare.Triangles[1]), 5u);
    EXPECT_EQ(textured.Textures[0]->CurrentPath.ToUtf8(), "/used.png");
    // The piece has just the texture it uses, so index 1 has become 0.
    EXPECT_EQ(textured.Triangles[3]->Texture, 0);
    EXPECT_EQ(textured.Vertices.size(), 6u);
    EXPECT_EQ(textured.GetNumberOfPieces(true), 1);
    EXPECT_EQ(bare.GetBrokenInvariant() + textured.GetBrokenInvariant(), "");
}

}  // namespace
}  // namespace kyl::Algo::Segmentation

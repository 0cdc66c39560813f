/*
 * Runs two ways of cutting a mesh, by MeshExplode and by texture, on the set of hard meshes. In
 * both, each piece must be sound, and the triangles of the pieces must add up to those of the
 * mesh, so that none is lost or doubled.
 */
#include <gtest/gtest.h>

#include "kyl/algo/segmentation/mesh/ExplodeMeshByTexture.h"
#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;

TEST(HardMeshes, MeshExplode) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [output, code] = MeshExplode::Compute({mesh});
        c.Succeeds(code == MeshExplode::ExitCode::Success, {"empty"});
        unsigned triangles = 0;
        for (const Mesh& piece : output.Meshes) {
            c.ExpectSound(piece);
            triangles += piece.GetTriangleCount();
        }
        EXPECT_EQ(triangles, mesh.GetTriangleCount());
    });
}

TEST(HardMeshes, ExplodeMeshByTexture) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        using enum ExplodeMeshByTexture::ExitCode;
        // The meshes come without textures, so before any is added the result is NoTexture, or
        // EmptyMesh for the empty one.
        EXPECT_EQ(ExplodeMeshByTexture::Compute({mesh}).ExitCode, c.Is({"empty"}) ? EmptyMesh : NoTexture);
        if (c.Is({"empty"})) return;

        for (const char* const image : {"/a.png", "/b.png"})
            mesh.Convert().AddTexture(new Texture::KylTextureStatic(image));
        // Indices 0, 1, 2 get the first texture, the second and none, and so on in turn, so bare
        // triangles are cut out as well.
        for (Triangle* const t : mesh.Convert().Triangles)
            if (t->TableIndex % 3 < 2) t->Texture = std::uint16_t(t->TableIndex % 3);
        const auto [output, code] = ExplodeMeshByTexture::Compute({mesh});
        c.Succeeds(code == Success);
        unsigned triangles = 0;
        for (const Mesh& piece : output.Meshes) {
            c.ExpectSound(piece);
            triangles += piece.GetTriangleCount();
        }
        EXPECT_EQ(triangles, mesh.GetTriangleCount());
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation

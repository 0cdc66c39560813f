/*
 * Makes one mesh from the triangles without texture and one from those of each texture. Run
 * rejects an empty mesh and one without textures, then asks TextureSubPolyGet for one texture
 * index after the other and drops the null results.
 */
#include "kyl/algo/segmentation/mesh/ExplodeMeshByTexture.h"

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Segmentation {

using ExitCode = ExplodeMeshByTexture::ExitCode;

namespace {

constexpr unsigned NoTexture = Triangle::NoTexture;

Result<ExplodeMeshByTexture::Output, ExitCode> Run(const ExplodeMeshByTexture::Input& iParam) {
    DebugTool::Dump().Mesh("MeshToExplodeByTexture", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    const Data::Surface::GPolyhedron& mesh = iParam.Mesh.Convert();
    if (mesh.Textures.size() == 0) return {{}, ExitCode::NoTexture};

    ExplodeMeshByTexture::Output output;
    const auto add = [&](unsigned texture) {
        if (auto piece = mesh.TextureSubPolyGet(texture, iParam.AddLegacyTriangleID))
            output.Meshes.emplace_back(std::move(piece));
    };
    add(NoTexture);
    // NoTexture is itself an index value. Without the second bound, a mesh with more textures than
    // that would ask for the bare triangles twice.
    for (unsigned i = 0; i < mesh.Textures.size() && i < NoTexture; ++i) add(i);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<ExplodeMeshByTexture::Output, ExitCode> ExplodeMeshByTexture::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh);
    return RunAlgorithm(ExitCode::Failure, [&] { return Run(iParam); });
}

}  // namespace kyl::Algo::Segmentation

// The lines are laid on the mesh, and MeshContour cuts a copy of it along them. Their points are put in beforehand:
// MeshContour would make the triangles around each anew, and so change the surface.
#include <algorithm>

#include "kyl/algo/projection/ProjectMultilineOnMesh.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Surface {

int GPolyhedron::Divide_Private(Collection::TableSimpleOf<GPolyhedron>& pieces,
                                const Collection::TableSimpleOf<const Line::GMultiLine>& lines, Thermometer* progress,
                                const MeshVertex* seed, bool keepSeedPiece) const {
    using Algo::Projection::ProjectMultilineOnMesh;
    if (lines.empty() || GetNumberOfPieces(false) != 1) return DivideUnfitInput;

    Mesh copy(std::make_unique<GPolyhedron>(*this));
    std::vector<Multiline> projected;
    for (const Line::GMultiLine* const line : lines) {
        const auto [onMesh, code] =
            ProjectMultilineOnMesh::Compute({.Mesh = copy,
                                             .MultilineToProject = Multiline(Line::GMultiLine(*line)),
                                             .UseAlongDirection = true,
                                             .FillHoles = true});
        if (code != ProjectMultilineOnMesh::ExitCode::Success) continue;
        projected.insert(projected.end(), onMesh.ProjectedMultilines.begin(), onMesh.ProjectedMultilines.end());
    }
    SplitAtPoints(copy, projected);
    std::vector<Mesh> zones = MeshContour({}, {}, copy, projected, 0.0, EdgeSplit::Always, MeshContourDivide, progress,
                                          VertexPass::Close, 0.0);
    if (zones.size() != lines.size() + std::size_t(1)) return DivideFailed;

    const bool hasSeed = seed && Vertices.IsPresent(seed);
    if (hasSeed) {
        const auto seeded = std::ranges::find_if(zones, [seed](const Mesh& zone) {
            return std::ranges::any_of(zone.Convert().Vertices, [seed](const MeshVertex* v) { return *v == *seed; });
        });
        if (seeded == zones.end()) return DivideFailed;
        if (keepSeedPiece) {
            pieces.Add(new GPolyhedron(std::move(seeded->Convert())));
            return Divided;
        }
        zones.erase(seeded);
    }
    pieces.Clear();
    for (Mesh& zone : zones) pieces.Add(new GPolyhedron(std::move(zone.Convert())));
    return seed && !hasSeed ? DividedWithoutSeed : Divided;
}

}  // namespace kyl::Data::Surface

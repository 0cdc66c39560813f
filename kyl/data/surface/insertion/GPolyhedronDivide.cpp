// The lines are laid on the mesh, and MeshContour cuts a copy of it along them. Their points are put in beforehand:
// MeshContour would make the triangles around each anew, and so change the surface.
#include <algorithm>

#include "kyl/algo/projection/ProjectMultilineOnMesh.h"
#include "kyl/algo/toolbox/multiline/AutoIntersections.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Surface {

namespace {

// Uses the mesh up.
std::vector<Mesh> CutAlong(Mesh mesh, const std::vector<Multiline>& lines, Thermometer* progress) {
    SplitAtPoints(mesh, lines);
    return GPolyhedron::MeshContour({}, {}, mesh, lines, 0.0, GPolyhedron::EdgeSplit::Always,
                                    GPolyhedron::MeshContourDivide, progress, GPolyhedron::VertexPass::Close, 0.0);
}

// Beside a crease, the points of a smooth line may have their closest points out of turn. The line on the mesh then
// crosses itself, and each loop would make one more piece. False when there is none.
bool CutLoopsOff(std::vector<Multiline>& lines) {
    using namespace Algo::MultilineToolbox;
    bool isAnyCut = false;
    for (Multiline& line : lines) {
        Multiline simple;
        if (RepairAutoIntersections(line, simple, 0.5 * line.GetLength(), Math::Utility::s_AbsoluteAccuracy,
                                    RepairAutoIntersectionPolicy::SmallestLoopFirst) == 0)
            continue;
        line = simple;
        isAnyCut = true;
    }
    return isAnyCut;
}

}  // namespace

int GPolyhedron::Divide_Private(Collection::TableSimpleOf<GPolyhedron>& pieces,
                                const Collection::TableSimpleOf<const Line::GMultiLine>& lines, Thermometer* progress,
                                const MeshVertex* seed, bool keepSeedPiece) const {
    using Algo::Projection::ProjectMultilineOnMesh;
    if (lines.empty() || GetNumberOfPieces(false) != 1) return DivideUnfitInput;

    const Mesh copy(std::make_unique<GPolyhedron>(*this));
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
    const std::size_t expected = lines.size() + std::size_t(1);
    std::vector<Mesh> zones = CutAlong(copy, projected, progress);
    if (zones.size() != expected && CutLoopsOff(projected))
        zones = CutAlong(Mesh(std::make_unique<GPolyhedron>(*this)), projected, progress);
    if (zones.size() != expected) return DivideFailed;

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

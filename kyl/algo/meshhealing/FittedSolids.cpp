// Once vertices are welded, the wall between two solids is there twice, facing opposite ways. What is left without such
// walls bounds the union, if no triangles cross or touch but in their corners and edges, and no solid lies in another.
#include "kyl/algo/meshhealing/FittedSolids_internal.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include "kyl/algo/meshhealing/Flaps_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/InnerWalls_internal.h"
#include "kyl/algo/meshhealing/Pieces_internal.h"
#include "kyl/algo/meshhealing/SelfIntersection.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"

namespace kyl::Algo::MeshHealing::Details {

namespace {

void DeleteWallsBetween(Mesh& mesh) {
    CutDoublesAlike(mesh);
    const std::vector<bool> isWall = FindPaired(mesh);
    std::vector<unsigned> walls;
    for (unsigned t = 0; t < isWall.size(); ++t)
        if (isWall[t]) walls.push_back(t);
    DeleteWithVertices(mesh, walls);
}

// Whether each piece is a solid, or a cavity that lies in one, and no solid lies in another but in a cavity of it.
bool AreSolidsApart(const Mesh& mesh, Thermometer* progress) {
    const std::vector<Piece> pieces = FindPieces(mesh);
    const Nesting nesting(pieces);
    const auto isSolid = [&](std::uint32_t i) { return pieces[i].Volume > 0.0; };
    for (std::uint32_t i = 0; i < pieces.size(); ++i) {
        ThrowIfStopped(progress);
        const auto around = nesting.FindAround(i, [](std::uint32_t) { return true; });
        if (!pieces[i].IsClosed || isSolid(i) == (around && isSolid(*around))) return false;
    }
    return true;
}

}  // namespace

std::optional<Mesh> UniteFittedSolids(const Mesh& mesh, double tolerance, Thermometer* progress) {
    if (!mesh.IsClosed()) return {};
    Mesh united = MeshRepair::Details::MergeDoubleVertices::Compute({&mesh, tolerance * tolerance}).Output.Mesh;
    ThrowIfStopped(progress);
    if (united.GetTriangleCount() != mesh.GetTriangleCount()) return {};  // thin walls may have gone, too
    if (FaultyEdges(united).NonManifold == 0 && Data::Surface::Details::HasOnlyWholeFans(united.Convert())) return {};
    if (united.IsShallowCopy(mesh)) united = mesh.Clone();
    const bool isInsideOut = mesh.ComputeVolume() < 0.0;
    if (isInsideOut) united.Convert().Invert(GPolyhedron::InvertTriangleNormals);
    DeleteWallsBetween(united);
    if (united.IsEmpty()) return {};
    TidyUp(united, progress);
    ThrowIfStopped(progress);
    if (SelfIntersection::HasContact(united, std::max(tolerance, ContactTolerance), progress)) return {};
    SeparateTouchingSolids(united.Convert());
    Data::Surface::Details::SeparateFans(united.Convert(), Data::Surface::Details::FanOf::CommonEdges);
    if (FaultyEdges(united).Count() > 0 || !AreSolidsApart(united, progress)) return {};
    if (isInsideOut) united.Convert().Invert(GPolyhedron::InvertTriangleNormals);
    united.UpdateNormals();
    return united;
}

}  // namespace kyl::Algo::MeshHealing::Details

// Once vertices are welded, the wall between two solids is there twice, facing opposite ways. What is left without such
// walls bounds the union, if no triangles meet but in their corners and edges, and no solid lies in another.
//
// Where a face lies on a larger one, the two have to be cut alike first. That takes far less time than a Boolean, which
// fails again and again where thousands of solids touch in edges.
#include "kyl/algo/meshhealing/FittedSolids_internal.h"

#include <algorithm>
#include <cassert>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "kyl/algo/meshhealing/CrossingPairs_internal.h"
#include "kyl/algo/meshhealing/Flaps_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/InnerWalls_internal.h"
#include "kyl/algo/meshhealing/Pieces_internal.h"
#include "kyl/algo/meshhealing/SelfIntersection.h"
#include "kyl/algo/meshhealing/TrianglesSplit.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/boolean/LinkedTriangles_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/PlaceHash_internal.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::Details::FanOf;
using SelfIntersection::FindWorstContact;
using SelfIntersection::WorstContact;

namespace {

void DeleteWallsBetween(Mesh& mesh, const Thermometer* onlyForStop) {
    CutDoublesAlike(mesh);
    const std::vector<bool> isWall = FindPaired(mesh);
    std::vector<unsigned> walls;
    for (unsigned t = 0; t < isWall.size(); ++t)
        if (isWall[t]) walls.push_back(t);
    DeleteWithVertices(mesh, walls);
    ThrowIfStopped(onlyForStop);
    TidyUp(mesh, onlyForStop);
}

// As where a face lies on a larger one. Then the larger one gets the outline of the other. Whether that is possible.
bool CutWhereTouching(Mesh& mesh, double reach, Thermometer* progress) {
    const auto found = ComputeSelfIntersections::Compute({&mesh, reach, ComputeIntersectionTriTriType::All, progress});
    ThrowIfStopped(progress);
    const auto cut = TrianglesSplit::Compute({&mesh, &found.Output.Intersections, reach, true, progress});
    ThrowIfStopped(progress);
    if (cut.ExitCode != TrianglesSplit::ExitCode::Success) return false;
    mesh = cut.Output.Mesh;
    DeleteWallsBetween(mesh, progress);
    return true;
}

using Places = std::unordered_map<std::uint64_t, int>;  // how many vertices there are at each

Places CountVertices(const Mesh& mesh) {
    Places places;
    for (const MeshVertex* const v : mesh.GetVertices()) ++places[Math::Algebra::PlaceHash(v->Position)];
    return places;
}

// Cuts leave vertices that the surface can do without. But where solids touch, all stay: if one went on one side only,
// the edges would cross.
Mesh WithoutIdleVertices(const Mesh& united, const Places& former) {
    using Data::Surface::Details::LinkedTriangles;
    LinkedTriangles surface;
    const Places places = CountVertices(united);
    for (const MeshVertex* const v : united.GetVertices()) {
        const std::uint64_t place = Math::Algebra::PlaceHash(v->Position);
        surface.Places.push_back(v->Position);
        surface.Ranks.push_back(former.contains(place) || places.at(place) > 1 ? LinkedTriangles::OfA
                                                                               : LinkedTriangles::New);
    }
    const bool hasData = Data::Surface::HasCarriedData(united.Convert());
    for (const Triangle* const t : united.GetTriangles()) {
        for (int k = 0; k < 3; ++k) {
            surface.Corners.push_back(t->Vertex[k]->TableIndex);
            surface.Twins.push_back(3 * t->Neighbor[k]->TableIndex + std::uint32_t(Data::Surface::EdgeBack(*t, k)));
        }
        surface.Normals.push_back(t->GetNormal(0).Normalized());
        if (hasData) surface.Origins.push_back(t);
    }
    assert(surface.IsClosed());
    const GPointDouble center = united.ComputeBoundingBox().GetCenter();
    const double accuracy = Math::Utility::AccuracyWithin(united.ComputeMaxDimension(), center);
    surface.RemoveIdlePoints(accuracy, accuracy);

    std::vector<unsigned> corners, numbers(surface.Places.size(), LinkedTriangles::Nowhere);
    std::vector<GPointDouble> points;
    std::vector<const Triangle*> origins;
    for (std::size_t h = 0; h < surface.Corners.size(); ++h) {
        const std::uint32_t v = surface.Corners[h];
        if (v == LinkedTriangles::Nowhere) continue;
        if (numbers[v] == LinkedTriangles::Nowhere) {
            numbers[v] = unsigned(points.size());
            points.push_back(surface.Places[v]);
        }
        corners.push_back(numbers[v]);
        if (hasData && h % 3 == 0) origins.push_back(surface.Origins[h / 3]);
    }
    auto [mesh, code] = Reconstruction::CreateMesh::Compute({points, corners});
    if (code != Reconstruction::CreateMesh::ExitCode::Success) return united;
    if (hasData) Data::Surface::CarryOver(origins, mesh.Convert());
    return mesh;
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
    const Places former = CountVertices(united);
    DeleteWallsBetween(united, progress);
    constexpr double MostMeetings = 100.0;  // for each triangle: more take longer than a Boolean, as of two fans
    if (united.IsEmpty() || EstimateMeetings(united.Convert(), progress) > MostMeetings * united.GetTriangleCount())
        return {};

    const double reach = std::max(tolerance, ContactTolerance);
    WorstContact contact = FindWorstContact(united, reach, progress);
    const bool isCut = contact == WorstContact::Touching;
    if (isCut && CutWhereTouching(united, reach, progress)) contact = FindWorstContact(united, reach, progress);
    if (contact != WorstContact::None) return {};
    bool isAnySeparated = SeparateTouchingSolids(united.Convert());
    isAnySeparated |= Data::Surface::Details::SeparateFans(united.Convert(), FanOf::CommonEdges) > 0;
    if (isCut && !isAnySeparated) return {};  // a Boolean does as well, with fewer triangles
    if (FaultyEdges(united).Count() > 0 || !united.IsClosed() || !AreSolidsApart(united, progress)) return {};
    if (isCut) united = WithoutIdleVertices(united, former);
    if (isInsideOut) united.Convert().Invert(GPolyhedron::InvertTriangleNormals);
    united.UpdateNormals();
    return united;
}

}  // namespace kyl::Algo::MeshHealing::Details

// Once vertices are welded, the wall between two solids is there twice, facing opposite ways. What is left without such
// walls bounds the union, if no triangles meet but in their corners and edges, and no solid lies in another.
//
// Where a face lies on a larger one, the two have to be cut alike first. That takes far less time than a Boolean, which
// fails again and again where thousands of solids touch in edges.
#include "kyl/algo/meshhealing/FittedSolids_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <iterator>
#include <limits>
#include <unordered_map>
#include <vector>

#include "kyl/algo/meshhealing/CrossingPairs_internal.h"
#include "kyl/algo/meshhealing/FaceOutwards_internal.h"
#include "kyl/algo/meshhealing/Flaps_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/InnerWalls_internal.h"
#include "kyl/algo/meshhealing/LostTriangles_internal.h"
#include "kyl/algo/meshhealing/Pieces_internal.h"
#include "kyl/algo/meshhealing/SelfIntersection.h"
#include "kyl/algo/meshhealing/SuppressDoubleTriangles.h"
#include "kyl/algo/meshhealing/TrianglesSplit.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/boolean/LinkedTriangles_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/PlaceHash_internal.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Primitive::NextCorner;
using Data::Surface::Details::FanOf;
using SelfIntersection::FindWorstContact;
using SelfIntersection::WorstContact;

namespace {

// Whether welding has joined two sides of one solid, as at a narrow waist, and not only borders or what lay beside it.
bool IsAnyWaistClosed(const Mesh& mesh, const Mesh& welded) {
    std::vector<bool> isOnBorder(mesh.GetVertexCount());
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k])
                isOnBorder[t->Vertex[k]->TableIndex] = isOnBorder[t->Vertex[NextCorner(k)]->TableIndex] = true;
    struct Place {
        std::size_t Piece = std::numeric_limits<std::size_t>::max();
        GPointDouble Former;
    };
    std::vector<Place> places(welded.GetVertexCount());
    const std::vector<std::vector<Triangle*>> pieces = Data::Surface::PiecesOf(mesh.Convert().Triangles);
    for (std::size_t i = 0; i < pieces.size(); ++i)
        for (const Triangle* const t : pieces[i])
            for (int k = 0; k < 3; ++k) {
                if (isOnBorder[t->Vertex[k]->TableIndex]) continue;
                Place& place = places[welded.GetTriangle(t->TableIndex).Vertex[k]->TableIndex];
                if (place.Piece != i) place = {i, t->Corner(k)};
                if ((t->Corner(k) - place.Former).Length() > ContactTolerance) return true;
            }
    return false;
}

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

// By the triangles alone: links may lead from one solid to another.
double SumVolumes(const Mesh& mesh) {
    const GPointDouble& origin = mesh.GetVertex(0).Position;
    double sum = 0.0;
    for (const Triangle* const t : mesh.GetTriangles())
        sum += Dot(t->Corner(0) - origin, Cross(t->Corner(1) - origin, t->Corner(2) - origin));
    return sum;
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

// Whether a solid lies behind each triangle from a given one on, as behind what a solid had lost. Behind the second
// side of a sheet there is none.
bool AreOfSolids(const Mesh& closed, std::uint32_t first, bool isInsideOut, const Mesh& united) {
    constexpr double Shrunken = 1e-3;
    std::vector<GPointDouble> points;
    std::vector<unsigned> corners;
    for (std::uint32_t i = first; i < closed.GetTriangleCount(); ++i) {
        const Triangle& t = closed.GetTriangle(i);
        const GVector3 normal = Cross(t.Corner(1) - t.Corner(0), t.Corner(2) - t.Corner(0));
        const GVector3 inwards = normal * ((isInsideOut ? Shrunken : -Shrunken) / std::sqrt(normal.Length()));
        const GPointDouble center = t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
        for (int k = 0; k < 3; ++k) {
            corners.push_back(unsigned(points.size()));
            points.push_back(center + inwards + (t.Corner(k) - center) * Shrunken);
        }
    }
    const auto [behind, code] = Reconstruction::CreateMesh::Compute({points, corners});
    if (code != Reconstruction::CreateMesh::ExitCode::Success) return false;
    std::vector<Piece> pieces = FindPieces(united);
    const auto solidCount = std::uint32_t(pieces.size());
    std::ranges::move(FindPieces(behind), std::back_inserter(pieces));
    const Nesting nesting(pieces);
    for (std::uint32_t i = solidCount; i < pieces.size(); ++i) {
        const auto around = nesting.FindAround(i, [](std::uint32_t) { return true; });
        if (!around || pieces[*around].Volume < 0.0) return false;
    }
    return true;
}

std::optional<FittedSolids> Unite(const Mesh& mesh, double tolerance, bool mayTurn, Thermometer* progress);

// Solids that are inside out have the walls to their neighbours twice in the same way.
std::optional<FittedSolids> UniteTurned(const Mesh& mesh, double tolerance, Thermometer* progress) {
    Mesh turned = mesh.Clone();
    Data::Surface::Details::SeparateFans(turned.Convert(), FanOf::Links);
    if (!TurnOutwards(turned, progress)) return {};
    return Unite(turned, tolerance, false, progress);
}

std::optional<FittedSolids> Unite(const Mesh& mesh, double tolerance, bool mayTurn, Thermometer* progress) {
    const Mesh welded = MeshRepair::Details::MergeDoubleVertices::Compute({&mesh, tolerance * tolerance}).Output.Mesh;
    ThrowIfStopped(progress);
    if (welded.GetTriangleCount() != mesh.GetTriangleCount()) return {};  // thin walls may have gone, too
    const FaultyEdges faults(welded);
    if (faults.NonManifold == 0 && Data::Surface::Details::HasOnlyWholeFans(welded.Convert())) return {};
    if (IsAnyWaistClosed(mesh, welded)) return {};
    const double reach = std::max(tolerance, ContactTolerance);
    const std::optional<Mesh> closed = WithLostTriangles(welded, reach);
    ThrowIfStopped(progress);
    if (!closed) return {};
    Mesh united = closed->Clone();
    const bool isInsideOut = SumVolumes(united) < 0.0;
    if (isInsideOut) united.Convert().Invert(GPolyhedron::InvertTriangleNormals);
    const Places former = CountVertices(united);
    DeleteWallsBetween(united, progress);
    if (HasDoubleTriangles(united)) {
        if (mayTurn)
            if (auto turned = UniteTurned(mesh, tolerance, progress)) return turned;
        const auto single = SuppressDoubleTriangles::Compute({&united, /*ConsiderOrientation=*/true, false, progress});
        ThrowIfStopped(progress);
        if (single.ExitCode != SuppressDoubleTriangles::ExitCode::Success) return {};
        united = single.Output.Mesh;  // some solids are there twice
        DeleteWallsBetween(united, progress);
    }
    constexpr double MostMeetings = 100.0;  // for each triangle: more take longer than a Boolean, as of two fans
    if (united.IsEmpty() || EstimateMeetings(united.Convert(), progress) > MostMeetings * united.GetTriangleCount())
        return {};

    WorstContact contact = FindWorstContact(united, reach, progress);
    const bool isCut = contact == WorstContact::Touching;
    if (isCut && CutWhereTouching(united, reach, progress)) contact = FindWorstContact(united, reach, progress);
    if (contact != WorstContact::None) return {};
    bool isAnySeparated = SeparateTouchingSolids(united.Convert());
    isAnySeparated |= Data::Surface::Details::SeparateFans(united.Convert(), FanOf::CommonEdges) > 0;
    if (isCut && !isAnySeparated) return {};  // a Boolean does as well, with fewer triangles
    if (FaultyEdges(united).Count() > 0 || !united.IsClosed() || !AreSolidsApart(united, progress)) return {};
    if (closed->GetTriangleCount() > welded.GetTriangleCount() &&
        !AreOfSolids(*closed, welded.GetTriangleCount(), isInsideOut, united))
        return {};
    if (isCut) united = WithoutIdleVertices(united, former);
    const bool isContradictory = faults.TurnedLength > 0.0;
    if (isInsideOut && !isContradictory) united.Convert().Invert(GPolyhedron::InvertTriangleNormals);
    united.UpdateNormals();
    return FittedSolids{*closed, united};
}

}  // namespace

std::optional<FittedSolids> UniteFittedSolids(const Mesh& mesh, double tolerance, Thermometer* progress) {
    return Unite(mesh, tolerance, true, progress);
}

}  // namespace kyl::Algo::MeshHealing::Details

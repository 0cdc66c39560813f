// The last steps: the joints are welded to the mesh, the junctions that are missing or didn't hold are counted, and the
// triangles along the seams are improved.
#include <algorithm>
#include <set>
#include <unordered_map>

#include "kyl/algo/deformation/borders/KylSetBorders.h"
#include "kyl/algo/deformation/borders/KylSetBorders_internal.h"
#include "kyl/algo/deformation/KylJoinContour.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"
#include "kyl/algo/selection/IndexSets.h"
#include "kyl/algo/selection/SelectTrianglesWithMultiline.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"

namespace kyl::Algo::Deformation {

namespace {

std::set<GPointDouble> PointsOnRim(const GPolyhedron& mesh) {
    std::set<GPointDouble> points;
    for (const Triangle* const t : mesh.Triangles)
        for (int edge = 0; edge < 3; ++edge)
            if (!t->Neighbor[edge]) points.insert(t->Corner(edge));
    return points;
}

using DirectedEdge = std::array<double, 6>;

DirectedEdge EdgeOf(const Triangle& t, int k) {
    const GPointDouble &from = t.Corner(k), &to = t.Corner(Data::Primitive::NextCorner(k));
    return {from.x, from.y, from.z, to.x, to.y, to.z};
}

// Those on which a joint may lie twice.
std::set<DirectedEdge> EdgesBetweenRims(const GPolyhedron& mesh) {
    const std::set<GPointDouble> rim = PointsOnRim(mesh);
    std::set<DirectedEdge> edges;
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k)
            if (rim.contains(t->Corner(k)) && rim.contains(t->Corner(Data::Primitive::NextCorner(k))))
                edges.insert(EdgeOf(*t, k));
    return edges;
}

// Whether the joint runs along none of the edges in their own direction, as it would where lines cross and it folds
// over another one or itself. Then its edges join them.
bool FitsIn(const GPolyhedron& joint, std::set<DirectedEdge>& edges) {
    std::set<DirectedEdge> own;
    for (const Triangle* const t : joint.Triangles)
        for (int k = 0; k < 3; ++k)
            if (const DirectedEdge edge = EdgeOf(*t, k); edges.contains(edge) || !own.insert(edge).second) return false;
    edges.merge(own);
    return true;
}

// Whether the joint has closed the cut. Only the ends of chains may still lie on the rim.
bool IsJoined(const iS3_BorderRegion& region, const std::set<GPointDouble>& rim) {
    for (const iS3_RegionPiece& piece : region.m_Pieces)
        for (unsigned i = 1; i + 1 < piece.m_Line.GetPointCount() && !piece.m_IsJunction; ++i)
            if (rim.contains(piece.m_Line[i])) return false;
    return region.m_Joint != nullptr;
}

// Whether the mesh ends on an inlaid line all round.
bool EndsOnLine(const Border& border, const std::set<GPointDouble>& rim) {
    constexpr double MostMissed = 0.001;  // of the length: what rounding may change
    double length = 0.0;
    for (const Multiline& chain : border.m_OuterChains) {
        length += chain.GetLength();
        if (!std::ranges::all_of(chain, [&](const GPointDouble& p) { return rim.contains(p); })) return false;
    }
    return std::abs(length - border.m_Inlaid.Line.GetLength()) <= MostMissed * length;
}

// Whether both sides of the cut have stayed, or both have gone.
bool IsCutInVain(const std::unique_ptr<Border>& border) {
    return !border->m_Pieces.empty() && border->m_OuterChains.empty();
}

}  // namespace

void KylSetBordersInternal::FusePolyhedronJoints() {
    GPolyhedron& mesh = m_Mesh.Convert();
    GPolyhedron::MeshTable copies;
    std::set<DirectedEdge> edges;
    if (std::ranges::any_of(m_Borders, [](const auto& border) { return !border->m_Regions.empty(); }))
        edges = EdgesBetweenRims(mesh);
    std::unordered_map<const GPolyhedron*, bool> fits;
    const bool hasData = Data::Surface::HasCarriedData(mesh);
    if (hasData) m_Mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    for (const auto& border : m_Borders)
        for (iS3_BorderRegion& region : border->m_Regions) {
            if (!region.m_Joint) continue;
            const auto [known, isNew] = fits.try_emplace(region.m_Joint.get());
            if (isNew) known->second = FitsIn(*region.m_Joint, edges);
            if (!known->second) region.m_Joint = nullptr;
            if (!region.m_Joint || !isNew) continue;
            auto copy = std::make_unique<GPolyhedron>(*region.m_Joint);
            // Merged with a joint that has no values, the mesh would lose its own.
            if (hasData) Data::Surface::CarryOver(mesh, *copy);
            copies.Add(copy.release());
        }
    std::set<GPointDouble> rim;
    const bool isFused = KylJoinContour::QuickFusion(mesh, std::move(copies), nullptr, nullptr) == 0;
    const bool isTorn = !isFused && !m_ConstraintMeshes.empty() && std::ranges::any_of(m_Borders, IsCutInVain);
    if (isTorn) mesh.BadLinkRepair(/*withFreeEdges=*/true);
    if (isFused || isTorn) RepairManifold(mesh, Data::Surface::ManifoldMethod::Old);
    if (!m_ConstraintMeshes.empty()) rim = PointsOnRim(mesh);

    m_NbFailedBorders = m_NbJunctions = m_Status = 0;
    const auto reportFailure = [&](const GPointDouble& first, const GPointDouble& last) {
        m_ParticularPoints.push_back(first);
        if ((last - first).SquareLength() > Math::Utility::s_AbsoluteAccuracySquare) m_ParticularPoints.push_back(last);
        ++m_NbFailedBorders;
    };
    for (const auto& border : m_Borders) {
        const Multiline& line = border->m_JointLine;
        if (border->IsInlaid() && EndsOnLine(*border, rim)) {
            ++m_NbJunctions;
            continue;
        }
        if (border->IsInlaid() && !border->m_OuterChains.empty())
            border->m_Status |= KylSetBorders::Status::JointFailed;
        bool failsAsWhole = border->m_Regions.empty();
        for (const iS3_BorderRegion& region : border->m_Regions) {
            ++m_NbJunctions;
            if (IsJoined(region, rim)) continue;
            border->m_Status |= KylSetBorders::Status::JointFailed;
            if (region.m_StartVertex == region.m_EndVertex && border->m_Regions.size() == 1)
                failsAsWhole = true;
            else
                reportFailure(region.m_StartVertex < 0 ? line.GetFirstPoint() : line[unsigned(region.m_StartVertex)],
                              region.m_EndVertex < 0 ? line.GetLastPoint() : line[unsigned(region.m_EndVertex)]);
        }
        if (border->m_Line.IsClosed() && !line.IsClosed() && !failsAsWhole) {  // there is no contour beside the gap
            ++m_NbJunctions;
            border->m_Status |= KylSetBorders::Status::JointFailed;
            reportFailure(line.GetLastPoint(), line.GetFirstPoint());
        }
        if (failsAsWhole) {
            ++m_NbJunctions;
            reportFailure(border->m_Line.GetFirstPoint(), border->m_Line.GetLastPoint());
        }
        m_Status |= border->m_Status;
    }
    MoveRimsToInlaidLines();
}

void KylSetBordersInternal::OptimizeTriangles(Thermometer* progress) {
    GPolyhedron& mesh = m_Mesh.Convert();
    const ScopeBase selectAll([&] { mesh.ResetAttribSelect(GPolyhedron::SelectionMarks::Both); });
    if (m_ConstraintMeshes.empty()) return;  // no seam
    mesh.UnselectAllAttribSelect(GPolyhedron::SelectionMarks::Both);
    m_Mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);

    Thermometer phase(0.5, ThermoShare::OfWhole, progress);
    General::ThermProgress steps(&phase, double(m_Borders.size()));
    for (const auto& border : m_Borders) {
        for (const iS3_BorderRegion& region : border->m_Regions) {
            const auto [near, code] =
                Selection::SelectTrianglesWithMultiline::Compute({m_Mesh, region.m_Line, m_FifthReconstructionDist});
            Selection::SelectTrianglesAndTheirVertices(m_Mesh, near.SelectedTriangles);
        }
        steps.Progress(1.0, ProgressMode::Increment);
    }

    // Mostly by flips: vertices are held to within a 3000th of the distance, and creases stay. Where that fails the
    // mesh is still sound.
    phase.ReInitChild(1.0, ThermoShare::OfRest);
    Polish::MeshSmoothing::Compute({.Intensity = 4,
                                    .MaxDistance = m_ReconstructionDist / 3000.0,
                                    .NeighborLevel = 2,
                                    .MinTriangleAngle = Unit::Radian{0.2007128639793479},      // 11.5 degrees
                                    .RefineSharpEdgeAngle = Unit::Radian{0.2617993877991494},  // 15 degrees
                                    .Thermo = &phase},
                                   {m_Mesh});
    ThrowIfStopped(progress);
}

}  // namespace kyl::Algo::Deformation

// The band around the lines is found and its vertices are sorted out (SharpEdgeBand.cpp). Those in the way are
// collapsed, and the others move onto the flanks, which leaves a chamfer. The points of the lines go into the chamfer
// where they project on it, and are then lifted to their true places: so each is inserted into a surface that it lies
// on. At last the lines are made chains of edges, and the flanks are smoothed.
#include "kyl/algo/polish/RemeshSharpEdge.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <set>

#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/algo/polish/SharpEdgeBand_internal.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"
#include "kyl/algo/reconstruction/constraint/MeshingOperations_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/data/surface/repair/FlatTriangles_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::MeshEdit;
using General::ThermProgress;
using Math::Utility::s_AbsoluteAccuracy;
using ExitCode = RemeshSharpEdge::ExitCode;
using Moves = std::vector<SharpEdgeBand::Move>;

namespace {

constexpr double AnySquareDistance = 1e30;
constexpr int RemovalPasses = 3;         // a vertex that no collapse suits can mostly go once its neighbours have
constexpr double SliverHeight = 0.5;     // in steps along the guide: only its point nearest to a border is that near
constexpr double WideAngleLimit = 0.01;  // a cosine: triangles up to nearly a right angle apart are made anew together

// A search octree for the time of the work, if the mesh has none.
class TemporaryOctree {
public:
    TemporaryOctree(Mesh& mesh, Thermometer* progress)
        : m_Mesh(mesh), m_HadOne(mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) {
        StopGauge onlyForStop(progress);
        Data::Surface::Details::OptimStructWithProgress(mesh.Convert(), &onlyForStop);
    }
    ~TemporaryOctree() {
        if (!m_HadOne) m_Mesh.DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    }
    bool IsKept() const { return m_HadOne; }
    TemporaryOctree(const TemporaryOctree&) = delete;
    TemporaryOctree& operator=(const TemporaryOctree&) = delete;

private:
    Mesh& m_Mesh;
    const bool m_HadOne;
};

std::vector<Triangle*> TrianglesAround(const GPolyhedron& mesh, const Moves& moves) {
    std::vector<bool> moving(mesh.Vertices.size());
    for (const auto& move : moves) moving[move.Vertex->TableIndex] = true;
    std::vector<Triangle*> around;
    for (Triangle* const t : mesh.Triangles)
        if (std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) { return bool(moving[v->TableIndex]); }))
            around.push_back(t);
    return around;
}

void FlipAround(GPolyhedron& mesh, const Moves& moves) {
    std::vector<Triangle*> around = TrianglesAround(mesh, moves);
    ReorganizeAlgo<Collection::Span<Triangle*>>::Compute({.MaxIteration = 3, .NeighborLevel = 1}, {around});
    mesh.UpdateTriUsing();
}

void Apply(GPolyhedron& mesh, const Moves& moves) {
    std::vector<Triangle*> around = TrianglesAround(mesh, moves);
    const MeshEdit edit(mesh, around);
    for (const auto& [vertex, target] : moves) vertex->Position = target;
    for (Triangle* const t : around) {
        t->GetNormal(1);  // stores it
        for (MeshVertex* const v : t->Vertex) v->ResetCompressedNormal();
    }
}

void ForEachMarkedFreeEdge(GPolyhedron& mesh, const auto& visit) {
    for (Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k] && t->GetAttribEdge(k)) visit(*t, k);
}

// One on a free border only goes if it crowds the guide: left down on the rounding, it would fold the end of the ridge.
// Returns those that no collapse ever suits, where they have a place on a flank.
Moves Remove(GPolyhedron& mesh, std::vector<SharpEdgeBand::Removal> removals) {
    using Option = GPolyhedron::VertexRemovalOption;
    // A collapse along a border marks the free edge that it leaves, and no point could go into that.
    std::set<const MeshVertex*> onMarkedBorder;
    ForEachMarkedFreeEdge(mesh, [&](const Triangle& t, int k) {
        onMarkedBorder.insert({t.Vertex[k], t.Vertex[NextCorner(k)]});
    });
    const auto isGoneAfterTrying = [](const SharpEdgeBand::Removal& removal) {
        const auto& [v, place] = removal;
        const unsigned options = Option::FlipAfterwards | (place ? unsigned(Option::AlsoOnBorders) : 0u);
        return !v->TriUsing ||
               Data::Surface::RemoveVertexForShape(*v, options) == GPolyhedron::VertexRemovalResult::Removed;
    };
    for (int pass = 0; pass < RemovalPasses; ++pass) std::erase_if(removals, isGoneAfterTrying);
    ForEachMarkedFreeEdge(mesh, [&](Triangle& t, int k) {
        t.SetAttribEdge(k, onMarkedBorder.contains(t.Vertex[k]) && onMarkedBorder.contains(t.Vertex[NextCorner(k)]));
    });
    mesh.UpdateTriUsing();
    Moves left;
    for (const auto& [v, place] : removals)
        if (place && v->TriUsing) left.push_back({v, *place});  // its last triangle may have gone with another vertex
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    return left;
}

// Puts a vertex into the mesh under each point of the guides to which none of those left moves, and tells where it
// belongs. Some may be refused.
Moves InsertUnder(Mesh& handle, const std::vector<Multiline>& guides, const Moves& left, double squareRadius,
                  Thermometer* progress) {
    using Projection::ProjectPointOnMesh;
    std::vector<std::pair<GPointDouble, GPointDouble>> points;  // each with its foot
    for (const Multiline& guide : guides)
        for (const GPointDouble& p : guide) {
            const auto isThere = [&](const auto& move) { return move.Target.IsEqual(p, s_AbsoluteAccuracy); };
            if (std::ranges::any_of(left, isThere)) continue;
            const auto [foot, code] = ProjectPointOnMesh::Compute({handle, p});
            points.emplace_back(p, code == ProjectPointOnMesh::ExitCode::Success ? foot.ProjectedPoint : p);
        }

    GPolyhedron& mesh = handle.Convert();
    ThermProgress steps(progress, double(points.size()));
    Moves lifts;
    std::set<const MeshVertex*> taken;
    for (const auto& [p, foot] : points) {
        MeshVertex record(foot);
        Triangle* nearest = nullptr;
        const int code = InsertNearby(
            mesh, record, {.MaximumSquare = AnySquareDistance, .AngleLimit = WideAngleLimit, .Located = &nearest});
        MeshVertex* v = nullptr;
        if (code == GPolyhedron::Voro3D::Done) {
            v = mesh.Vertices[mesh.Vertices.size() - 1];
        } else if (nearest && (p - foot).SquareLength() <= squareRadius) {  // one that is there already will do
            if (const int corner = nearest->FindVertexIndexAt(foot); corner >= 0) v = nearest->Vertex[corner];
        }
        if (v && taken.insert(v).second) lifts.push_back({v, p});
        steps.Progress(1, ProgressMode::Increment);
    }
    return lifts;
}

// A sliver between a vertex and the free edge next to it would stand up as a fin when that vertex is lifted.
void RemoveBorderSlivers(GPolyhedron& mesh, const Moves& lifts, double height) {
    std::set<const MeshVertex*> lifted;
    for (const auto& lift : lifts) lifted.insert(lift.Vertex);
    const std::vector<Triangle*> around = TrianglesAround(mesh, lifts);
    MeshEdit edit(mesh, Collection::Span<Triangle* const>());
    for (Triangle* const t : around) {
        const auto isThinAt = [&](int edge) {
            const int tip = PreviousCorner(edge);
            const double base = (t->Corner(NextCorner(edge)) - t->Corner(edge)).Length();
            return !t->Neighbor[edge] && lifted.contains(t->Vertex[tip]) && t->GetNormal(0).Length() < height * base &&
                   t->IsOnFreeBorder(unsigned(tip)) == Triangle::FreeBorder::None;
        };
        if (isThinAt(0) || isThinAt(1) || isThinAt(2)) edit.Delete(t);
    }
    mesh.UpdateTriUsing();
}

// A triangle of three points of a straight guide has no area once they are lifted, and its long edge would be a second
// chain that passes the middle one by. RemoveCaps takes only selected triangles.
void RemoveCapsOnRidge(GPolyhedron& mesh, const Moves& lifts) {
    std::vector<Triangle*> around = TrianglesAround(mesh, lifts), unselected;
    std::ranges::copy_if(around, std::back_inserter(unselected), [](const Triangle* t) { return !t->IsSelected(); });
    for (Triangle* const t : unselected) t->Flags |= Triangle::SelectedFlag;
    const MeshEdit edit(mesh);
    Data::Surface::Details::RemoveCaps(mesh, around, /*deleteOnFreeEdges=*/false);
    for (Triangle* const t : unselected) t->Flags &= std::uint8_t(~Triangle::SelectedFlag);
    mesh.UpdateTriUsing();
}

void Conform(GPolyhedron& mesh, const std::vector<Multiline>& guides) {
    Reconstruction::InsertLines(mesh, Data::Line::ToGMultiLineTable(guides));
}

// The moved vertices are known by their places: conforming may have deleted some.
void SmoothFlanks(Mesh& mesh, const Moves& moves, Thermometer* progress) {
    std::set<GVector3> targets;
    for (const auto& move : moves) targets.emplace(move.Target);
    std::vector<MeshVertex*> selected;
    for (MeshVertex* const v : mesh.Convert().Vertices) {
        if (v->GetAttribSelect()) selected.push_back(v);
        v->SetAttribSelect(targets.contains(GVector3(v->Position)));
    }
    MeshSmoothing::Compute({.Intensity = 5, .NeighborLevel = 2, .Thermo = progress}, {mesh});
    for (MeshVertex* const v : selected) v->SetAttribSelect(1);
}

ExitCode Run(const RemeshSharpEdge::Input& in, Mesh& handle) {
    DebugTool::Dump().ListOfMultilines("lines", in.Lines);
    DebugTool::Dump().Mesh("mesh", handle);
    ProgressStages progress(in.Thermo, {1, 3, 1, 2, 3});
    const auto band = SharpEdgeBand::Around(handle, in.Lines, in.ReferencePoint, progress.Next());
    const auto guides = band ? band->ResampledGuides() : std::nullopt;
    if (!guides) return ExitCode::PreparationFailed;

    GPolyhedron& mesh = handle.Convert();
    const ScopeBase carried = Data::Surface::KeepCarriedData(mesh, Data::Surface::DuringWork::Raised);
    const TemporaryOctree octree(handle, in.Thermo);
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh);  // files may have triangles turned over
    mesh.UpdateTriUsing();
    const auto [removals, moves] = band->Classify(handle, progress.Next());
    progress.Next();  // without a stop, which would leave collapsed vertices in the table
    const Moves left = Remove(mesh, removals);
    FlipAround(mesh, moves);
    Apply(mesh, moves);

    const Moves lifts = InsertUnder(handle, *guides, left, band->SquareRadius, progress.Next());
    // Where the line runs through fans of thousands of slivers, each of the next steps would make the octree anew.
    std::optional<MeshEdit> withoutOctree;
    if (4 * TrianglesAround(mesh, lifts).size() > mesh.Triangles.size())
        withoutOctree.emplace(mesh, octree.IsKept() ? MeshEdit::Octree::Rebuild : MeshEdit::Octree::Drop);
    mesh.UpdateTriUsing();
    RemoveBorderSlivers(mesh, lifts, SliverHeight * band->Step);
    Apply(mesh, left);  // not before: so near to the guide they would dent the chamfer
    Apply(mesh, lifts);

    Thermometer* const finishing = progress.Next();
    RemoveCapsOnRidge(mesh, lifts);
    for (Triangle* const t : mesh.Triangles) GPolyhedron::CorrectFacetOrientation(*t, nullptr, 1);
    FlipAround(mesh, lifts);
    ThrowIfStopped(finishing);
    Conform(mesh, *guides);
    ThrowIfStopped(finishing);
    SmoothFlanks(handle, moves, finishing);
    ThrowIfStopped(finishing);
    return ExitCode::Success;
}

}  // namespace

ExitCode RemeshSharpEdge::Compute(const Input& iParam, InOut ioParam) {
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Polish

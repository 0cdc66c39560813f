// The candidates are the corners of the triangles in those leaves of the mesh's octree that lie near a cell of the
// segments. They are listed beforehand, since the edits rearrange the leaves, and each only once. A collapse removes no
// vertex but the one whose turn it is, so the list never holds one that is gone.
#include "kyl/algo/toolbox/mesh/CorrectVeryNear.h"

#include <algorithm>
#include <cassert>
#include <optional>
#include <unordered_set>

#include "kyl/algo/toolbox/mesh/CorrectVeryNear_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/partition/IntersectingVoxelPairs.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_3D.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"

namespace kyl::Algo::MeshToolbox {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using Partition::Segment::Segment3D;
using Partition::Segment::VoxBaseSegment3D;
using ExitCode = CorrectVeryNear::ExitCode;

namespace {

// ---- What is near

std::vector<MeshVertex*> FindCandidates(const GPolyhedron& mesh, const VoxBaseSegment3D& grid, double reach) {
    using namespace Partition::Octree3D;
    std::vector<MeshVertex*> candidates;
    const VoxOcExplo3D root = ConstructVoxOcExplo3D(mesh);
    if (!root.voxel || !grid.Root) return candidates;
    // Only answers whether a vertex is listed already. The vector sets the order of the edits, so
    // that it doesn't hang on how pointers hash.
    std::unordered_set<const MeshVertex*> listed;
    for (const auto& [leaf, segments] : CollectIntersectingVoxelPairs(root, grid.GetRootCell(), nullptr, reach))
        for (const Triangle* const t : TriangleTree::TrianglesOf(std::as_const(*leaf.voxel)))
            for (MeshVertex* const v : t->Vertex)
                if (listed.insert(v).second) candidates.push_back(v);
    return candidates;
}

// Null if no segment lies within the widened bound. For a reach of 3 the search starts from a
// squared distance of 18, or about 4.24, so callers must still compare the true distance.
const Segment3D* FindNearestSegment(const VoxBaseSegment3D& grid, const GPointDouble& p, double reach) {
    using namespace Partition::Selection;
    SelPrcSegPnt_3D nearest(p);
    nearest.m_SqDist = 2.0 * reach * reach;  // with a margin: the caller decides
    SelectedComp best;
    Select(grid.GetRootCell(), nearest, {.Best = &best});
    return static_cast<const Segment3D*>(best.m_Comp);
}

// Takes Dir to be of unit length, so the dot product is a distance along the segment. On a segment
// from x = 0 to x = 10, a point at x = 12 gives 12, clamped to 10: the end itself.
GPointDouble NearestPointOf(const Segment3D& segment, const GPointDouble& p) {
    return segment.P0 + std::clamp(Dot(p - segment.P0, segment.Dir), 0.0, segment.Length) * segment.Dir;
}

// Gives the end exactly as stored, not p, so that a vertex moved there matches the polyline to the
// last bit. If both ends are that near, P0 wins.
std::optional<GPointDouble> EndAt(const Segment3D& segment, const GPointDouble& p) {
    for (const GPointDouble& end : {segment.P0, segment.P1})
        if (end.IsEqual(p)) return end;
    return std::nullopt;
}

// ---- What is done to a vertex

// The other ends of the free edges at the vertex; none inside the mesh.
std::vector<GPointDouble> NeighborsOnBorder(const MeshVertex& v) {
    std::vector<GPointDouble> ends;
    Data::Primitive::WalkFan(v.TriUsing, &v, [&](const Triangle& t, int corner) {
        if (corner < 0) return;
        // Neighbor[i] is across the edge from corner i to the next one. The two edges at the
        // vertex therefore have the numbers of its own corner and of the previous one.
        if (!t.Neighbor[corner]) ends.push_back(t.Corner(NextCorner(corner)));
        if (!t.Neighbor[PreviousCorner(corner)]) ends.push_back(t.Corner(PreviousCorner(corner)));
    });
    return ends;
}

// Looks for the segment end that is nearest to a free edge at p, within the accuracy, and on p's
// half of that edge. With the neighbour 10 away, an end 4 along the edge (0.4) is taken, while one
// at 6 (0.6) is left to the neighbour, so the two don't compete for it.
GPointDouble PlaceOnBorder(const GPointDouble& p, const std::vector<GPointDouble>& neighbors,
                           const Segment3D& segment) {
    std::optional<GPointDouble> best;
    double least = s_AbsoluteAccuracySquare;
    for (const GPointDouble& neighbor : neighbors) {
        for (const GPointDouble& end : {segment.P0, segment.P1}) {
            GPointDouble foot;
            const double along = Math::Projection::ProjPtLine(foot, end, p, neighbor, 0);
            const double square = (end - foot).SquareLength();
            if (along < 0.0 || along > 0.5 || !(square < least)) continue;
            best = end;
            least = square;
        }
    }
    if (best) return *best;
    // Not clamped to the segment: the foot may lie beyond its ends on the same line. If it comes
    // within the accuracy of an end, the exact end is used.
    const GPointDouble foot = segment.P0 + Dot(p - segment.P0, segment.Dir) * segment.Dir;
    return EndAt(segment, foot).value_or(foot);
}

// Moves the vertex only if every triangle that uses it stays sound; otherwise nothing changes, and
// the caller isn't told.
void Move(GPolyhedron& mesh, MeshVertex& v, const GPointDouble& to) {
    if (v.Position == to) return;
    constexpr double LeastShareOfArea = 1e-9;  // what is left below it is rounding
    const std::vector<Triangle*> users = Data::Surface::FindUsers(mesh, nullptr, v);
    const auto isSpoilt = [&](const Triangle* t) {
        const int corner = t->FindVertexIndex(&v);
        assert(corner >= 0);
        const GPointDouble &a = t->Corner(NextCorner(corner)), &b = t->Corner(PreviousCorner(corner));
        const GVector3 before = Cross(a - v.Position, b - v.Position), after = Cross(a - to, b - to);
        // The dot product over the squared length is the share of the area left, seen along the
        // old normal. Halving the height gives 0.5 and passes; crossing the opposite edge gives a
        // negative share and stops the move. A triangle that had no area before compares 0 < 0 and
        // so doesn't block it.
        return Dot(before, after) < LeastShareOfArea * before.SquareLength();
    };
    if (std::ranges::any_of(users, isSpoilt)) return;
    const Data::Surface::MeshEdit edit(mesh, users);
    SlideVertex(mesh, users, v, to);
}

// Returns whether the vertex is one inside the mesh that had to give way.
bool Correct(GPolyhedron& mesh, MeshVertex& v, const Segment3D& segment, double allowedDeviation) {
    // Comes first, so that a vertex that can serve as a point of the polyline is kept instead of
    // collapsed. It returns false even inside the mesh, so snapping alone doesn't make the exit
    // code Success.
    if (const auto end = EndAt(segment, v.Position)) {
        Move(mesh, v, *end);
        return false;
    }
    // Having a free edge is what makes a vertex one of the border. Such vertices are only moved;
    // the collapse below is for the others.
    if (const auto neighbors = NeighborsOnBorder(v); !neighbors.empty()) {
        Move(mesh, v, PlaceOnBorder(v.Position, neighbors, segment));
        return false;
    }
    constexpr int Flags =
        GPolyhedron::CollapseSparesContours | GPolyhedron::CollapseSparesNormals | GPolyhedron::CollapseAtBorders;
    const int result =
        mesh.CollapseVertexToBestNeighbour_Private(&v, Flags, nullptr, nullptr, allowedDeviation * allowedDeviation);
    // After a collapse the vertex may be gone, so nothing below may touch it.
    if (result <= GPolyhedron::CollapsedButVertexStays) return true;

    const double clearance = 10.0 * s_AbsoluteAccuracy;
    GVector3 away = v.Position - NearestPointOf(segment, v.Position);
    // Normalize returns the former length. The push comes on top of it: a vertex 3 accuracies from
    // the segment ends up 13 away. Move may still refuse, and the result is true all the same.
    if (away.Normalize() < clearance) Move(mesh, v, v.Position + clearance * away);
    return true;
}

// What counts as near to the lines.
class Nearness {
public:
    // The negated comparison makes negative distances and NaN automatic too, not just 0.
    explicit Nearness(double distance)
        : m_IsAutomatic(!(distance > 0.0)), m_Reach(m_IsAutomatic ? 100.0 * s_AbsoluteAccuracy : distance) {}

    double GetReach() const { return m_Reach; }
    // For a segment of length 10 the automatic limit is 2; with a given distance of 0.3 it is 0.1
    // for any segment.
    double AllowedDeviation(const Segment3D& segment) const {
        return m_IsAutomatic ? segment.Length / 5.0 : m_Reach / 3.0;
    }
    // The nearest segment, if it is very near; else null.
    const Segment3D* FindSegment(const VoxBaseSegment3D& grid, const GPointDouble& p) const {
        // Only the nearest segment is judged. If it is so short that a tenth of its length rules
        // the point out, a longer one slightly farther away isn't tried.
        const Segment3D* const segment = FindNearestSegment(grid, p, m_Reach);
        if (!segment) return nullptr;
        const double veryNear = m_IsAutomatic ? std::min(m_Reach, segment->Length / 10.0) : m_Reach;
        return (p - NearestPointOf(*segment, p)).Length() <= veryNear ? segment : nullptr;
    }

private:
    // Must stay declared before m_Reach, whose initialiser reads it.
    bool m_IsAutomatic;
    double m_Reach;
};

ExitCode Run(const CorrectVeryNear::Input& iParam, CorrectVeryNear::InOut& ioParam) {
    if (iParam.Lines.empty()) return ExitCode::NoLines;
    if (ioParam.MeshToCorrect.IsEmpty()) return ExitCode::EmptyMesh;

    GPolyhedron& mesh = ioParam.MeshToCorrect.Convert();
    // Has to precede the octree and all edits, since Move compares each triangle with its own
    // former normal.
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh);  // files may have triangles turned over
    mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::NoWait);  // beside the grid
    constexpr short PlainSegments = 0;
    const VoxBaseSegment3D grid(iParam.Lines, PlainSegments);
    // The octree was started without waiting; FindCandidates walks it, so it must be complete from
    // here on.
    mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);

    const Nearness nearness(iParam.Distance);
    const std::vector<MeshVertex*> candidates = FindCandidates(mesh, grid, nearness.GetReach());
    if (candidates.empty()) return ExitCode::NothingNear;

    ExitCode code = ExitCode::NoInteriorVertexNear;
    // Being listed only means lying in a leaf near some cell of the segments. FindSegment measures
    // the real distance, at the position the vertex has when its turn comes.
    for (MeshVertex* const v : candidates) {
        const Segment3D* const segment = nearness.FindSegment(grid, v->Position);
        if (segment && Correct(mesh, *v, *segment, nearness.AllowedDeviation(*segment))) code = ExitCode::Success;
    }
    return code;
}

}  // namespace

// Uses the same Nearness as a correction with distance 0, so both agree on what is very near. It
// needs the grid of the segments but no octree of the mesh.
bool Details::HasVertexToCorrect(const Mesh& mesh, const std::vector<Multiline>& lines) {
    constexpr short PlainSegments = 0;
    const VoxBaseSegment3D grid(lines, PlainSegments);
    const Nearness nearness(0.0);
    const Data::Surface::MeshCore& core = CoreOf(mesh);
    // The first chunk to return a value ends the search. Only whether there is a value counts, not
    // which vertex was found.
    return Multithread::TBBHelper::BreakableParallelForRange(
               Multithread::Indices(core.Vertices),
               [&](const auto& chunk) -> std::optional<bool> {
                   for (const std::size_t i : chunk) {
                       const GPointDouble& p = core.Vertices[i]->Position;
                       const Segment3D* const segment = p.IsValid() ? nearness.FindSegment(grid, p) : nullptr;
                       // A vertex exactly at an end needs nothing, as Move returns at once for it.
                       // One merely within the accuracy of an end differs from it and counts, and
                       // so does one near no end, because an empty optional is unequal to any
                       // point.
                       if (segment && p != EndAt(*segment, p)) return true;
                   }
                   return {};
               })
        .has_value();
}

ExitCode CorrectVeryNear::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::MeshToolbox

// Each given segment asks the grid what it meets. Its crossings are settled from its end back to its start: a cut
// leaves a segment its first part, where all the crossings still to come lie. What others have cut off it before is
// asked for as well, so no crossing is lost, and none of the new pieces needs a turn of its own.
//
// Pieces know the given segment that they come from by their Index, and two given segments cross only once. Else, with
// a generous accuracy, the pieces that a crossing has bent would go on crossing each other, ever finer.
//
// A short piece between two crossings that were moved may point anywhere, even straight up. So the normals of nodes
// are found, and carried along, by the directions as they were given.
#include <algorithm>
#include <cassert>
#include <optional>
#include <unordered_set>

#include "kyl/algo/extraction/network/Network_internal.h"
#include "kyl/algo/intersection/SegmentContacts.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/partition/selection/segment/SelPrcSegSegInt_3D.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction::Details {

using Math::Utility::s_AbsoluteAccuracy;
using namespace Math::Intersection;
using namespace Partition::Selection;

namespace {

constexpr double LeastCosineOfNormals = 0.94;  // 20 degrees
constexpr double Rounding = 1e-3;  // of the accuracy: for less, the many ends at the hub of a star aren't moved

std::optional<GPointDouble> SharedEnd(const KylSeg3D& a, const KylSeg3D& b) {
    for (const GPointDouble& p : {a.P0, a.P1})
        if (p.IsEqual(b.P0) || p.IsEqual(b.P1)) return p;
    return std::nullopt;
}

// Midway between the closest points of the lines, if these lie on both segments.
std::optional<GPointDouble> Crossing(const KylSeg3D& a, const KylSeg3D& b) {
    GPointDouble x;
    const unsigned where = IntLine3D(x, a.P0, a.P1, b.P0, b.P1, 0.0);
    const auto reaches = [&](const KylSeg3D& s, unsigned onSegment) {
        return where & onSegment || (where & Line3DMeet && (x.IsEqual(s.P0) || x.IsEqual(s.P1)));
    };
    if (reaches(a, Line3DAtA1 | Line3DInsideA | Line3DAtA2) && reaches(b, Line3DAtB1 | Line3DInsideB | Line3DAtB2))
        return x;
    return std::nullopt;
}

bool MeshAgrees(const KylSeg3D& a, const KylSeg3D& b, const GPointDouble& crossing, const Mesh& mesh) {
    GPointDouble footA, footB;
    if (Math::Projection::ProjPtLine(footA, crossing, a.P0, a.P1, 0) < -s_AbsoluteAccuracy ||
        Math::Projection::ProjPtLine(footB, crossing, b.P0, b.P1, 0) < -s_AbsoluteAccuracy)
        return false;
    // Lines that meet on a crease lie over the same place, whichever of its triangles rounding gives to each.
    const Triangle* const underA = TriangleUnder(footA, mesh);
    const Triangle* const underB = footA.IsEqual(footB) ? underA : TriangleUnder(footB, mesh);
    if (!underA || !underB) return false;
    return underA == underB || Dot(underA->GetNormal(1), underB->GetNormal(1)) >= LeastCosineOfNormals;
}

KylSeg3D* Cut(VoxBaseSegment3D& grid, KylSeg3D* first, const GPointDouble& point) {
    grid.Remove(first, 0);
    KylSeg3D* const second = grid.NewSegment(point, first->P1);
    second->Index = first->Index;
    second->Links[1].swap(first->Links[1]);
    for (KylSeg3D* linked : second->Links[1])
        std::ranges::replace(HalfSegment::At(linked, first->P1).Links(), first, second);
    first->SetPoints(first->P0, point);

    second->Prev = first;
    second->Next = std::exchange(first->Next, second);
    if (second->Next) second->Next->Prev = second;
    grid.Insert(second);
    grid.Insert(first);
    return second;
}

// Makes a segment pass through a point: by moving the junction at one of its ends there, or by a cut. Returns its ends
// at the point.
std::vector<HalfSegment> PassThrough(VoxBaseSegment3D& grid, KylSeg3D* segment, const GPointDouble& point) {
    const HalfSegment nearer = HalfSegment::At(segment, point);
    if (!nearer.Point().IsEqual(point)) return {{segment, 1}, {Cut(grid, segment, point), 0}};
    if (!nearer.Point().IsEqual(point, Rounding * s_AbsoluteAccuracy))
        for (const HalfSegment& end : JunctionAt(nearer)) end.Point() = point;
    return {nearer};
}

void Link(const HalfSegment& end, KylSeg3D* other) {
    if (std::ranges::find(end.Links(), other) == end.Links().end()) end.Links().push_back(other);
}

// The segments that come within the tolerance of this one, those farthest along it first.
std::vector<KylSeg3D*> SegmentsMeeting(KylSeg3D& segment, const VoxBaseSegment3D& grid, double tolerance,
                                       SelectedList& found) {
    SelPrcSegSegInt_3D meeting;
    meeting.Init(&segment, tolerance);
    found.Clear();
    Select(grid.GetRootCell(), meeting, {.Selected = &found});

    std::vector<std::pair<double, KylSeg3D*>> crossings;
    for (const SelectedComp& comp : found) {
        auto* const other = static_cast<KylSeg3D*>(static_cast<Partition::Segment::Segment3D*>(comp.m_Comp));
        const bool isRelative = tolerance == SelPrcSegSegInt_3D::RelativeTolerance;
        const double gap = isRelative ? 0.1 * std::min(segment.Length, other->Length) : tolerance;
        if (4 * comp.m_Score > gap * gap) continue;  // the search lets any gap pass between the insides
        std::optional<GPointDouble> point = SharedEnd(segment, *other);
        if (!point) point = Crossing(segment, *other);
        if (point) crossings.emplace_back(Dot(*point - segment.P0, segment.Dir), other);
    }
    std::ranges::stable_sort(crossings, std::greater(), [](const auto& crossing) { return crossing.first; });
    std::vector<KylSeg3D*> others;
    for (const auto& [position, other] : crossings) others.push_back(other);
    return others;
}

// Takes a segment out of the junction at one of its ends. What it held together stays linked, through the heir.
void HandOver(const HalfSegment& end, const HalfSegment& heir) {
    for (const HalfSegment& member : JunctionAt(end)) {
        if (member.Neighbour() == end.Segment) member.Neighbour() = nullptr;
        std::erase(member.Links(), end.Segment);
        if (member == end || member == heir) continue;
        Link(member, heir.Segment);
        Link(heir, member.Segment);
    }
    end.Neighbour() = nullptr;
    end.Links().clear();
}

// Lines that share a stretch, as the sides of adjoining cells do, have the same pieces there once they are cut. Side by
// side, these would have no order around their nodes.
void RemoveDuplicatePieces(VoxBaseSegment3D& grid) {
    std::unordered_set<const KylSeg3D*> seen;  // with the junction at their start
    for (KylSeg3D* segment : grid.GetLinkedSegments()) {
        if (segment->Links[0].empty() || seen.contains(segment)) continue;
        std::vector<HalfSegment> kept;
        for (const HalfSegment& member : JunctionAt({segment, 0})) {
            if (member.End == 0) seen.insert(member.Segment);
            const GPointDouble& far = member.Opposite().Point();
            const auto twin =
                std::ranges::find_if(kept, [&](const HalfSegment& k) { return k.Opposite().Point().IsEqual(far); });
            if (twin == kept.end() || far.IsEqual(member.Point())) {
                kept.push_back(member);
                continue;
            }
            HandOver(member, *twin);
            HandOver(member.Opposite(), twin->Opposite());
            grid.Remove(member.Segment, 0);
        }
    }
}

}  // namespace

const Triangle* TriangleUnder(const GPointDouble& point, const Mesh& mesh) {
    const auto [foot, code] = Projection::ProjectPointOnMesh::Compute({.Mesh = mesh, .PointToProject = point});
    return foot.ProjectionTriangle;
}

std::vector<HalfSegment> JunctionAt(const HalfSegment& end) {
    std::vector<HalfSegment> junction{end};
    std::unordered_set<const KylSeg3D*> known{end.Segment};
    const auto add = [&](KylSeg3D* segment) {
        if (segment && known.insert(segment).second) junction.push_back(HalfSegment::At(segment, end.Point()));
    };
    for (std::size_t i = 0; i < junction.size(); ++i) {
        const HalfSegment member = junction[i];
        add(member.Neighbour());
        for (KylSeg3D* linked : member.Links()) add(linked);
    }
    return junction;
}

void SplitSegmentsAtCrossing(VoxBaseSegment3D& grid, KylSeg3D* a, KylSeg3D* b, const Mesh* mesh) {
    if (!a || !b) return;
    std::optional<GPointDouble> point = SharedEnd(*a, *b);
    if (!point) {
        point = Crossing(*a, *b);
        if (!point || (mesh && !MeshAgrees(*a, *b, *point, *mesh))) return;
    }
    const std::vector<HalfSegment> endsOfA = PassThrough(grid, a, *point), endsOfB = PassThrough(grid, b, *point);
    for (const HalfSegment& x : endsOfA) {
        for (const HalfSegment& y : endsOfB) {
            Link(x, y.Segment);
            Link(y, x.Segment);
        }
    }
}

int IntersectNetworkSegments(VoxBaseSegment3D& grid, double accuracy, const Mesh* mesh, Thermometer* gauge) {
    const double tolerance = Intersection::AdaptAccuracy(accuracy, grid.Side);
    Intersection::RemovedSegments removed{false, {}};
    ProgressStages stages(gauge, {2, 3});
    if (!Intersection::RemoveDuplicateSegments(grid, removed, stages.Next())) {
        ThrowIfStopped(gauge);  // else it is a failure
        throw Exception::Geometric();
    }

    const std::vector<KylSeg3D*> segments = grid.GetLinkedSegments();
    std::vector<GVector3> directions;
    for (std::uint32_t i = 0; i < segments.size(); ++i) {
        segments[i]->Index = i;
        directions.push_back(segments[i]->Dir);
    }
    std::unordered_set<std::uint64_t> crossed;  // pairs of indices
    const auto settle = [&](KylSeg3D* a, KylSeg3D* b) {
        if (SharedEnd(*a, *b)) return SplitSegmentsAtCrossing(grid, a, b, mesh);
        const std::uint64_t pair = std::uint64_t(std::min(a->Index, b->Index)) << 32 | std::max(a->Index, b->Index);
        if (a->Index == b->Index || crossed.contains(pair)) return;
        SplitSegmentsAtCrossing(grid, a, b, mesh);
        if (SharedEnd(*a, *b)) crossed.insert(pair);
    };
    SelectedList found;
    General::ThermProgress progress(stages.Next(), double(segments.size()));
    for (KylSeg3D* segment : segments) {
        progress.Progress(1.0, ProgressMode::Increment);
        if (std::get<1>(removed).contains(segment) || !segment->P0.IsValid() || !segment->P1.IsValid()) continue;
        std::vector<KylSeg3D*> pieces;
        for (KylSeg3D* piece = segment; piece && piece->Index == segment->Index; piece = piece->Next)
            pieces.push_back(piece);
        for (KylSeg3D* piece : pieces)
            for (KylSeg3D* other : SegmentsMeeting(*piece, grid, tolerance, found)) settle(piece, other);
    }
    RemoveDuplicatePieces(grid);
    const std::vector<KylSeg3D*> pieces = grid.GetLinkedSegments();
    for (KylSeg3D* piece : pieces) {
        assert(piece->Index < directions.size());
        piece->Dir = directions[piece->Index];
    }
    return int(pieces.size());
}

}  // namespace kyl::Algo::Extraction::Details

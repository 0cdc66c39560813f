// Where the tracing of a contour starts: at a segment that can be seen from far outside.
//
// If the point nearest to that viewpoint lies inside a segment, this one is the seed. Mostly it is a vertex. Then rays
// are cast at a segment of that vertex, from directions that turn a little each time, until one hits a segment cleanly:
// in its inside, and before anything else touches it. Among segments hardly longer than the accuracy no hit is clean;
// there the seed is the outermost segment at the nearest vertex.
#include <algorithm>
#include <cmath>

#include "kyl/algo/extraction/contour/ExtractMultilineContour_internal.h"
#include "kyl/math/Angles.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/selection/segment/SelPrcSegLin_2D.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_2D.h"
#include "kyl/partition/selection/SelectInto_internal.h"

namespace kyl::Algo::Extraction::Details {

using Engine = ExtractMultilineContour_internal;
using Math::Utility::EPSIL_DBLE;
using Math::Utility::s_AbsoluteAccuracy;
using namespace Partition::Selection;

namespace {

// These are odd numbers, so that rays don't run through the vertices of a regular drawing.
constexpr double ViewpointX = 212.3456789, ViewpointY = 198.7654321;  // from the grid's centre, in sides of it
constexpr double TargetOnSegment = 0.447867210876729;                 // of its length
constexpr double ShiftToMiddle = 1.234567898765432;  // of the way to the middle of a segment whose vertex was hit

constexpr double AimStep = 0.01;  // radians
constexpr int Aims = 628;         // a full turn
constexpr int Passes = 5;         // over the contacts of a hit, while overlaps go on changing them

double Cross2D(const GVector3& u, const GVector3& v) { return u.x * v.y - u.y * v.x; }

KylSeg2D* NearestSegment(const GPointDouble& point, const VoxBaseSegment2D& grid) {
    SelPrcSegPnt_2D nearest(point);
    SelectedComp best;
    Select(grid.GetRootCell(), nearest, {.Best = &best});
    return static_cast<KylSeg2D*>(best.m_Comp);
}

std::vector<KylSeg2D*> FirstHits(KylSeg2D& ray, const VoxBaseSegment2D& grid) {
    SelPrcSegLin_2D crossing(&ray, 1);
    SelectedComp best;
    Select(grid.GetRootCell(), crossing, {.Best = &best});
    return std::move(crossing.m_NearestSegs);
}

// If the foot of the viewpoint lies inside the segment, makes the segment start there, with the viewpoint on its right.
bool StartAtFoot(KylSeg2D& segment, const GPointDouble& viewpoint, VoxBaseSegment2D& grid, SegmentTable& table) {
    const double position = segment.PositionOf(viewpoint);
    if (!(position > s_AbsoluteAccuracy && position < segment.Length - s_AbsoluteAccuracy)) return false;
    const GPointDouble foot = segment.P0 + (segment.P1 - segment.P0) * (position / segment.Length);
    if (segment.DistanceOf(viewpoint) > 0.0) segment.Reverse();
    CutSegment(segment, foot, table, grid);
    return true;
}

// The longest of the segments that the ray meets first, with the ray's start on its right. Null if it runs along it.
KylSeg2D* FirstHit(KylSeg2D& ray, const VoxBaseSegment2D& grid) {
    const std::vector<KylSeg2D*> hits = FirstHits(ray, grid);
    if (hits.empty()) return nullptr;
    KylSeg2D* const hit = *std::ranges::max_element(hits, {}, &KylSeg2D::Length);
    const double side = Cross2D(hit->Dir, ray.Dir);
    if (std::abs(side) <= EPSIL_DBLE) return nullptr;
    if (side < 0.0) hit->Reverse();
    return hit;
}

enum class Hit { Clean, Unclear, Loose };

// Only a segment that nothing touches between its ends is outside all along. Others are cut, for the next ray.
Hit JudgeHit(KylSeg2D& hit, VoxBaseSegment2D& grid, SegmentTable& table) {
    const GPointDouble start = hit.P0, end = hit.P1;
    for (int pass = 0; pass < Passes; ++pass) {
        const std::vector<KylSeg2D*> contacts = NearestContacts(hit, grid);
        if (contacts.empty()) return Hit::Loose;
        bool isChanged = false;
        hit.Reverse();
        for (KylSeg2D* other : contacts)
            isChanged |= Engine::Interact(hit, *other, table, grid) > Engine::Interaction::Linked;
        hit.Reverse();
        if (!isChanged) return hit.P0 == start && hit.P1 == end ? Hit::Clean : Hit::Unclear;
    }
    return Hit::Unclear;
}

struct Aimed {
    Hit Outcome;
    KylSeg2D* Segment = nullptr;
};

Aimed AimAt(GPointDouble target, GPointDouble viewpoint, VoxBaseSegment2D& grid, SegmentTable& table) {
    for (int aim = 0; aim < Aims; ++aim) {
        KylSeg2D ray(viewpoint, target + (target - viewpoint));
        if (KylSeg2D* const hit = FirstHit(ray, grid)) {
            GPointDouble points[2];
            const unsigned contact = hit->Intersect(ray, points);
            if (contact & KylSeg2D::Meet && !(contact & (KylSeg2D::AtP0 | KylSeg2D::AtP1))) {
                if (const Hit outcome = JudgeHit(*hit, grid, table); outcome != Hit::Unclear) return {outcome, hit};
            } else if (std::hypot(points[0].x - target.x, points[0].y - target.y) <= s_AbsoluteAccuracy) {
                const GVector3 shift = ShiftToMiddle * ((hit->P0 + hit->P1) / 2 - points[0]);  // off this vertex
                viewpoint += shift;
                target += shift;
            }
        }
        Matrix3x4 turn;
        turn.InitRot(target, GVector3::ZDir, AimStep, 0);
        viewpoint = turn * viewpoint;
    }
    return {Hit::Unclear};
}

// Of the segments at the vertex nearest to the viewpoint, the first one anticlockwise from there, leading away.
KylSeg2D* OutermostAtNearestVertex(const GPointDouble& viewpoint, VoxBaseSegment2D& grid) {
    KylSeg2D* outermost = NearestSegment(viewpoint, grid);
    if (!outermost) return nullptr;
    if (outermost->PositionOf(viewpoint) > outermost->Length / 2) outermost->Reverse();
    const GPointDouble vertex = outermost->P0;
    KylSeg2D way(vertex, viewpoint);
    const auto angleOf = [&](const KylSeg2D& s) {
        return Math::Trigo::AnglePseudo2D({way.Dir.x, way.Dir.y}, {s.Dir.x, s.Dir.y});
    };
    for (KylSeg2D* segment : FirstHits(way, grid)) {
        if (segment->GetSamePoint(vertex) == 1) segment->Reverse();
        if (angleOf(*segment) < angleOf(*outermost)) outermost = segment;
    }
    return outermost;
}

}  // namespace

KylSeg2D* Engine::GetContourSeed(VoxBaseSegment2D& grid, SegmentTable& table) {
    while (grid.Root) {  // each round deletes a segment
        const GPointDouble viewpoint = grid.Centre + grid.Side * GVector3(ViewpointX, ViewpointY, 0.0);
        KylSeg2D* const closest = NearestSegment(viewpoint, grid);
        if (!closest || StartAtFoot(*closest, viewpoint, grid, table)) return closest;

        const auto [outcome, hit] =
            AimAt(closest->P0 + TargetOnSegment * (closest->P1 - closest->P0), viewpoint, grid, table);
        if (outcome == Hit::Clean) return hit;
        if (outcome == Hit::Unclear) return OutermostAtNearestVertex(viewpoint, grid);
        DeleteSegment(hit, table, grid);
    }
    return nullptr;
}

}  // namespace kyl::Algo::Extraction::Details

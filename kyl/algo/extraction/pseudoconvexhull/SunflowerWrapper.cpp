// The questions that carving asks of a cloud. Each is a walk through the boxes around its points. Sunflowers aren't
// kept: hardly one is asked for twice, and together they would be larger than the cloud.
#include "kyl/algo/extraction/pseudoconvexhull/SunflowerWrapper.h"

#include <limits>

#include "kyl/algo/extraction/pseudoconvexhull/PointBoxes_internal.h"
#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullHelpers.h"
#include "kyl/algo/extraction/pseudoconvexhull/TetraReach_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Algo::Extraction::Details {

using namespace Partition::Octree3D;
using namespace PseudoConvexHullHelpers;

namespace {

// For a point whose distance from the plane of the face is known to be below the limit.
bool IsNearFace(const GTetrah& t, int face, const GPointDouble& p, double squareLimit) {
    // The corners of a face must run counterclockwise as seen from the tip of its normal. Then the
    // cross product points against the normal just when p lies outside the edge from a to b.
    const GVector3 normal = t.GetNormal(face);
    bool isOverFace = true;
    for (int k = 0; k < 3; ++k) {
        const GPointDouble &a = t.GetVertex2(face, k)->Position, &b = t.GetVertex2(face, (k + 1) % 3)->Position;
        if (Dot(Cross(b - a, p - a), normal) >= 0.0) continue;
        isOverFace = false;
        // A point outside an edge may still be near it. With a squareLimit of 0.25, a point 0.3
        // over the plane and 0.3 outside the edge has 0.18 and counts, while one 0.4 outside has
        // 0.25 and doesn't.
        if (Math::Distance::SquareDistPtLine3D(p, a, b) < squareLimit) return true;
    }
    // Over the triangle itself, the distance is the height over its plane, which the caller has
    // already found to be below the limit.
    return isOverFace;
}

// Whether a point lies in the tetrahedron, on it, or nearer than the margin.
bool HasPointWithin(const PointBoxes& cloud, const GTetrah& t, double margin) {
    const TetraReach reach(t, margin);
    const auto isWithin = [&](const GPointDouble& p) {
        for (int f = 0; f < 4; ++f)
            if (reach.IsBeyond(f, p)) return false;
        bool mayBeInside = true;
        for (int f = 0; f < 4; ++f) {
            const double height = reach.HeightOver(f, p);
            // Being within the margin of all four planes isn't enough, since planes that meet at a
            // sharp edge reach far past it. With a margin of zero this line never holds, and the
            // closed test below decides alone.
            if (height > 0.0 && height < margin && IsNearFace(t, f, p, margin * margin)) return true;
            mayBeInside &= height <= Math::Utility::s_AbsoluteAccuracy;
        }
        // The heights only spare the call for points that are clearly outside; IsInside has the
        // last word.
        return mayBeInside && t.IsInside(p, GTetrah::Region::Closed);
    };
    return cloud.AnyPoint([&](const GBBox& box) { return reach.MayMeet(box); }, isWithin);
}

}  // namespace

SunflowerWrapper::SunflowerWrapper(GPolyVolum* volume, double alpha, double offset, double offsetFactor,
                                   int maxNumberOfFaces, bool repairPinching, bool removeQuasiEmptyTetra,
                                   const PointCloud& cloud, const VoxBaseMulti* octree, Thermometer* thermometer)
    : CarvingWrapper(volume, alpha, offset, maxNumberOfFaces, repairPinching, thermometer),
      m_OffsetFactor(offsetFactor),
      m_RemoveQuasiEmptyTetra(removeQuasiEmptyTetra),
      m_Cloud(cloud),
      m_Points(std::make_unique<PointBoxes>(octree)) {}

// It is defined here because the header only declares PointBoxes, and unique_ptr needs the
// complete type to delete it.
SunflowerWrapper::~SunflowerWrapper() = default;

bool SunflowerWrapper::IsTetraIntersectPointCloud(const GTetrah* t) const {
    return HasPointWithin(*m_Points, *t, m_Offset * m_OffsetFactor);
}

bool SunflowerWrapper::TetraHadAlmostPoint(GTetrah* t) const { return HasPointWithin(*m_Points, *t, 0.0); }

bool SunflowerWrapper::ProjectPointOnPointCloudUsingSunflowers(const GPointDouble& p, GPointDouble& out) {
    const auto found = m_Points->FindClosest(p);
    if (!found) return false;
    const GPointDouble closest = *found;
    const GVector3 direction = (closest - p).Normalized();
    const double squareOffset = m_Offset * m_Offset, squareRadius = 3 * squareOffset;

    // The foot of a point on the ray is measured from the closest point, as p may be very far away.
    const double start = -(closest - p).Length();
    double first = std::numeric_limits<double>::infinity();
    // Measures the square of the gap between closest and the box, where an axis on which closest
    // lies within the box adds nothing. The small excess keeps boxes that just touch the radius
    // from being lost to rounding.
    const auto isNearCenter = [&](const GBBox& box) {
        GVector3 gap;
        for (int axis = 0; axis < 3; ++axis)
            gap[axis] = std::max({box.GetLowerPt()[axis] - closest[axis], closest[axis] - box.GetUpperPt()[axis], 0.0});
        return gap.SquareLength() < squareRadius + Math::Utility::s_AbsoluteAccuracySquare;
    };
    m_Points->AnyPoint(isNearCenter, [&](const GPointDouble& q) {
        const GVector3 way = q - closest;
        const double along = Dot(way, direction), square = way.SquareLength();
        // By Pythagoras, square - along * along is the squared distance of q from the ray's line.
        // With an offset of 1 and p 10 away, a q that is 1 back towards p and 0.8 aside has 1.64 <
        // 3 and 0.64 <= 1, so first becomes -1.
        if (square < squareRadius && square - along * along <= squareOffset && along >= start)
            first = std::min(first, along);
        // Never accepting a point keeps the walk going, as a later one may have a foot nearer to
        // p.
        return false;
    });
    if (std::isinf(first)) return false;
    out = closest + direction * first;
    return true;
}

bool SunflowerWrapper::IntersectionLineCloudInTetra(const GTetFace& face, GPointDouble& out) {
    const GPointDouble& centre = face.Tetrah->Centre;
    if (!ProjectPointOnPointCloudUsingSunflowers(centre, out)) return false;
    // The foot never lies behind the centre, so this goes back along the same ray. With the centre
    // 10 from the closest point, a foot at -1 and an offset of 1, the result is at -2.
    out += (centre - out).Normalized() * m_Offset;
    return true;
}

void SunflowerWrapper::RemoveQuasiEmptyTetra() {
    for (GTetrah* t : m_PolyVolum->Tetras)
        while (t && IsTetraInternal(t) && CountInternalNeighbours(t) <= 1 && !TetraHadAlmostPoint(t)) {
            Carve(t);
            // At most one neighbour was internal, so the first one found is the only way on.
            // Neighbours may be null.
            const auto next =
                std::ranges::find_if(t->Neighbor, [](const GTetrah* n) { return n && IsTetraInternal(n); });
            t = next == std::end(t->Neighbor) ? nullptr : *next;
        }
}

}  // namespace kyl::Algo::Extraction::Details

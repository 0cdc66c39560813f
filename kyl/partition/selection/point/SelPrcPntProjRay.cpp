// Seen along the line, a triangle is flat and the line is a point. Where the point is nearest to the flat triangle, the
// line is nearest to the real one.
#include "kyl/partition/selection/point/SelPrcPntProjRay.h"

#include <algorithm>
#include <optional>

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/primitive/TriangleIntersection.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"

namespace kyl::Partition::Selection {

using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;

// Takes a search number of its own, by which CompSelected recognises triangles it has already
// seen.
SelPrcPntProjRay::SelPrcPntProjRay(const GPointDouble& origin, const GVector3& dir, double aperture)
    : m_Origin(origin),
      m_Dir(dir),
      m_Aperture(aperture),
      m_SqAperture(aperture * aperture),
      m_SearchNum(Triangle::SearchNumInit()) {}

SelProc_VoxSelectedOutput SelPrcPntProjRay::VoxSelected(VoxOcExplo3D* cell) const {
    // Comes before the distance, so that hidden cells are dropped however near the line they are.
    if (m_ClippingPlane && m_ClippingPlane->IsCubeVisible(cell->centre, cell->size * 0.5, s_AbsoluteAccuracy) ==
                               Graphics::GCompSelClippingPlane::EVisibilityState::Hidden) {
        return SelProc_VoxAllOut;
    }
    cell->score = SquareDistLineCube(*cell, m_Origin, m_Dir, nullptr);
    // A cell at exactly the best distance is still explored: it may hold a triangle that the line
    // meets earlier. As the best never falls below the squared accuracy, cells on the line always
    // stay in.
    return cell->score > m_BestSqDist ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcPntProjRay::CompSelected(void* triangle, const GCloudSubset*, SelectedComp* current) {
    Triangle& t = *static_cast<Triangle*>(triangle);
    // A triangle can be stored in several leaves, but is judged once. The visit is noted on the
    // triangle itself.
    if (!IsFirstVisit(t, m_SearchNum)) return SelProc_CompOut;

    // Slides a corner along the line's direction into the plane through the origin: with origin 0
    // and direction (0, 0, 1), (3, 4, 7) becomes (3, 4, 0). This relies on a direction of length
    // 1.
    const auto flat = [&](int i) { return t.Corner(i) + Dot(m_Origin - t.Corner(i), m_Dir) * m_Dir; };
    MeshVertex corners[3] = {MeshVertex(flat(0)), MeshVertex(flat(1)), MeshVertex(flat(2))};
    const Triangle flattened(&corners[0], &corners[1], &corners[2]);
    GPointDouble nearest;
    double weights[3];
    if (flattened.ProjPtTri(m_Origin, nullptr, nearest, weights) == 6) return SelProc_CompOut;

    double squareDistance = (m_Origin - nearest).SquareLength();
    // Flattening keeps the weights of a point, so the same weights on the real corners give the
    // point that lies above the flat one, at the same distance from the line.
    GPointDouble hit = t.Corner(0) * weights[0] + t.Corner(1) * weights[1] + t.Corner(2) * weights[2];
    // A hidden hit doesn't rule out the triangle, as another part of it may be visible. The call
    // then replaces both the hit and its distance, so the limits below apply to the new point.
    if (m_ClippingPlane && !m_ClippingPlane->IsPointVisible(hit, s_AbsoluteAccuracy) &&
        !MoveToVisibleBorder(t, hit, squareDistance)) {
        return SelProc_CompOut;
    }
    if (squareDistance > m_BestSqDist) return SelProc_CompOut;
    if (m_SqAperture > 0.0 && squareDistance > m_SqAperture) return SelProc_CompOut;

    // Whatever the line touches is at the same distance, and then the first one counts.
    const double kept = std::max(squareDistance, s_AbsoluteAccuracySquare);
    // Distances below the accuracy are all raised to the same value, so they compare equal here
    // and the position along the line decides. The first candidate can't get here with m_BestPoint
    // unset, as the initial best is far greater.
    if (kept == m_BestSqDist && Dot(hit - m_BestPoint, m_Dir) > 0.0) return SelProc_CompOut;
    m_BestSqDist = kept;
    m_BestPoint = hit;
    if (current) current->m_Comp = &t, current->m_Score = kept;
    return SelProc_CompIn;
}

// The visible part of the triangle ends where clipping planes cut it. False when it has no such border.
bool SelPrcPntProjRay::MoveToVisibleBorder(const Triangle& t, GPointDouble& hit, double& squareDistance) const {
    std::optional<GPointDouble> best;
    for (const Data::Feature::FPlane& plane : *m_ClippingPlane) {
        GPointDouble ends[2];
        const int count = Math::Intersection::IntPlaneTri(t, plane.Center, plane.Normal, ends);
        // Only a single point or a segment can serve as a border.
        if (count != 1 && count != 2) continue;
        GPointDouble border = ends[0];
        if (count == 2) {
            const double at = Math::Projection::ProjPtLine(border, hit, ends[0], ends[1], 0);
            // The nearest point of the cut may lie past its ends: at -0.2 the first end is taken,
            // at 1.3 the second.
            if (at < 0.0 || at > 1.0) border = at < 0.0 ? ends[0] : ends[1];
        }
        // With several planes, a point on the border of one may be hidden by another. With a
        // single plane there is no other to ask.
        if (m_ClippingPlane->size() > 1 && !m_ClippingPlane->IsPointVisible(border, s_AbsoluteAccuracy)) continue;
        const double square = Math::Distance::SquareDistPtInfLine(border, m_Origin, m_Dir);
        // The first border is taken even if it is farther than the hidden hit, whose distance no
        // longer counts. After that, only a nearer one replaces it.
        if (best && square >= squareDistance) continue;
        best = border;
        squareDistance = square;
    }
    // Changed only now, because each plane's border is measured from the original hit.
    if (best) hit = *best;
    return best.has_value();
}

template int Select(Span<VoxOcExplo3D>, SelPrcPntProjRay&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

/*
 * Sorts octree cells and single points by whether they lie in a prism, and records the answer in
 * the points' mark words. The constructor turns the contour into a closed ring of linked segments.
 * VoxSelected and CompSelected take a centre or point into the frame, check its depth and then its
 * side of that ring. AddInListVox and AddInListComp stand in for filling lists and change marks
 * instead. The depth limits aren't constructor arguments, so they must be set before the walk.
 */
#include "kyl/partition/selection/point/SelPrcPntBox2.h"

#include "kyl/partition/segment/PolylinePoints.h"
#include "kyl/partition/segment/SegmentLinks_internal.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_2D.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {

using Segment::KylSeg2D;
using enum SelPrcSegPnt_2D::Side;

SelPrcPntBox2::SelPrcPntBox2(const Matrix3x3& frame, std::span<const GPointDouble> contour, std::uint32_t setMask,
                             std::uint32_t clearMask)
    : m_Frame(frame), m_SetMask(setMask), m_ClearMask(clearMask) {
    const GVector3 normal = frame.Row(2);
    // Half the extent of a unit cube along the normal: 0.5 for (0, 0, 1), 0.7 for (0.6, 0.8, 0).
    // Multiplied by a cell's size, it tells how far the cell reaches in depth from its centre.
    m_CellMarginFactor = 0.5 * (std::abs(normal.x) + std::abs(normal.y) + std::abs(normal.z));

    std::vector<GPointDouble> ring;
    for (const GPointDouble& p : contour) ring.emplace_back(p.x, p.y, 0.0);
    // Repeating the start lets the loop below make the closing segment too: four distinct corners
    // give five points and four segments.
    if (!ring.empty()) ring.push_back(ring.front());
    ring = Segment::DistinctPoints(ring).Points;
    for (std::size_t i = 1; i < ring.size(); ++i) m_Contour.push_back(std::make_unique<KylSeg2D>(ring[i - 1], ring[i]));
    // Needs all segments in place, since the modulo links the last one to the first.
    for (std::size_t i = 0; i < m_Contour.size(); ++i) {
        KylSeg2D &segment = *m_Contour[i], &next = *m_Contour[(i + 1) % m_Contour.size()];
        segment.Next = &next;
        next.Prev = &segment;
        LinkToNext(segment, next);
    }
}

SelProc_VoxSelectedOutput SelPrcPntBox2::VoxSelected(VoxOcExplo3D* cell) const {
    if (cell->voxel && cell->voxel->IsPointLeaf()) return SelProc_VoxStopOut;
    cell->score = 0.0;
    const GPointDouble centre = m_Frame * cell->centre;
    // The margin is exact for depth. In the plane the half diagonal serves, as no part of the cell
    // lies farther from its centre.
    const double margin = m_CellMarginFactor * cell->size, radius = cell->size * HalfDiagonal;
    if (m_Contour.empty() || (m_DepthLimited && (centre.z < m_DepthMin - margin || centre.z > m_DepthMax + margin)))
        return SelProc_VoxAllOut;

    double square = 0.0;
    const int side = SelPrcSegPnt_2D::WhereCont(&m_Contour, m_Contour.size(), centre, &square, nullptr);
    // A contour nearer than the radius may cut the cell. Otherwise the whole cell is on the same
    // side as its centre.
    if (square < radius * radius || (side != Left && side != Right)) return SelProc_VoxExplore;
    if (side == Right) return SelProc_VoxAllOut;
    // Now the margin narrows the range. With depths 0 to 10 and a margin of 1, a centre at 0.5 is
    // explored and one at 5 is inside.
    const bool isWithinEnds = !m_DepthLimited || (centre.z >= m_DepthMin + margin && centre.z <= m_DepthMax - margin);
    return isWithinEnds ? SelProc_VoxAllIn : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcPntBox2::CompSelected(void* point, const GCloudSubset*, SelectedComp*) const {
    const MarkedPoint& marked = *static_cast<const MarkedPoint*>(point);
    const GPointDouble p(GPointSimple(m_Frame * GPointDouble(marked.x, marked.y, marked.z)));  // as exact as the points
    if (m_DepthLimited && (p.z < m_DepthMin || p.z > m_DepthMax)) return SelProc_CompOut;
    const int side = SelPrcSegPnt_2D::WhereCont(&m_Contour, m_Contour.size(), p, nullptr, nullptr);
    return side == OnContour || side == Left ? SelProc_CompIn : SelProc_CompOut;
}

int SelPrcPntBox2::AddInListComp(void* point, const GCloudSubset*, SelectedComp*, int which, SelectedList&) const {
    std::uint32_t& mark = static_cast<MarkedPoint*>(point)->Mark;
    // With a set mask of 4, a selected mark 2 becomes 6; with a clear mask of ~4, a rejected 6
    // becomes 2. SetNothing has the value 1, so bit 0 can't be set on its own.
    mark = which == Details::ToSelected && m_SetMask != SetNothing ? mark | m_SetMask : mark & m_ClearMask;
    return 0;
}

void SelPrcPntBox2::AddInListVox(const SelPrcPntBox2& self, const Octree3D::VoxOctree3D& node, int which,
                                 SelectedList& list) {
    // A cell decided as a whole never passes through CompSelected, so its elements are marked here
    // one by one.
    Details::ForEachCompBelow<SelPrcPntBox2>(node, [&](const auto& leaf, void* point, const GCloudSubset*) {
        if (!leaf.IsPointLeaf()) self.AddInListComp(point, nullptr, nullptr, which, list);
    });
}

template int Select(Span<VoxOcExplo3D>, SelPrcPntBox2&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

// Sorts triangles by whether they are seen near a contour. Both are projected onto the plane of the image, where a tree
// of boxes finds the nearest segment of the contour. Triangles that touch the contour spread to their neighbours, so
// that few have to be measured.
#include "kyl/partition/selection/triangle/SelPrcTriCnt1.h"

#include <cmath>
#include <utility>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/ShapeMeasures.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Side2D.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {

using Data::Primitive::NextCorner;
using Box = Segment::PolylineTree::Box;

namespace {

// An edge that passes the eye is cut at this part of the depth of its other end: so near to the plane of the eye that
// the image runs out of any view.
constexpr double NearestDepth = 1e-6;

bool AreOnOppositeSides(const GPointDouble& p, const GPointDouble& q, const GPointDouble& a, const GPointDouble& b) {
    return Math::Extraction::SideOfLine2D(p, a, b) * Math::Extraction::SideOfLine2D(q, a, b) < 0.0;
}

}  // namespace

SelPrcTriCnt1::SelPrcTriCnt1(const GMultiLine& polyline, const GVector3& direction, double tolerance,
                             std::uint32_t options, const GPointDouble* eye,
                             const Graphics::GCompSelClippingPlane* clip)
    : ContourView(direction, options, eye, clip) {
    m_Segments = Segment::PolylineTree(ImageOf(polyline));
    if (!(tolerance > 0.0)) return;
    GPointDouble centroid = m_Eye;
    if (eye) Algo::MultilineToolbox::ExtractLinearCentroid(Multiline(polyline.GetPoints()), centroid);
    const double depth = std::abs(DepthOf(centroid));
    m_Tolerance = depth > Math::Utility::s_AbsoluteAccuracy ? tolerance / depth : tolerance;
    m_SquareTolerance = m_Tolerance * m_Tolerance;
}

double SelPrcTriCnt1::SquareDistToContour(const GPointDouble& image, double bound, bool smallest) const {
    const GPointDouble p(image.x, image.y, 0.0);
    const auto found = smallest ? m_Segments.FindNearest(p, bound) : m_Segments.FindFirstNearer(p, bound);
    return found ? found->SquareDistance : bound;
}

GVector3 SelPrcTriCnt1::ViewVectorAt(const Triangle& t) const { return m_Parallel ? m_Direction : t.Corner(0) - m_Eye; }

bool SelPrcTriCnt1::IsInBand(const GPointDouble& p) const {
    return DepthOf(p) > 0.0 && SquareDistToContour(ImageOf(p), m_SquareTolerance, false) < m_SquareTolerance;
}

// For an edge with both ends out of the band. Segments that don't cross come nearest at an end of one of them.
bool SelPrcTriCnt1::Crosses(GPointDouble from, GPointDouble to) const {
    if (DepthOf(from) < DepthOf(to)) std::swap(from, to);
    const double far = DepthOf(from), near = DepthOf(to);
    if (!(far > 0.0)) return false;
    if (!(near > 0.0)) to = from + far * (1.0 - NearestDepth) / (far - near) * (to - from);

    const GPointDouble a = ImageOf(from), b = ImageOf(to);
    const Box edge = Box::Around(a, b);
    const auto touches = [&](const GPointDouble& p) {
        if (m_Tolerance > 0.0) return Math::Distance::SquareDistPtLine2D(p, a, b) < m_SquareTolerance;
        return (p - a).equals({}) || (p - b).equals({});
    };
    const auto meets = [&](std::uint32_t i) {
        const GPointDouble &start = m_Segments.GetPoints()[i], &end = m_Segments.GetPoints()[i + 1];
        return touches(start) || touches(end) ||
               (AreOnOppositeSides(a, b, start, end) && AreOnOppositeSides(start, end, a, b));
    };
    return m_Segments.FindFirst([&](const Box& box) { return box.SquareDistanceTo(edge) <= m_SquareTolerance; }, meets)
        .has_value();
}

bool SelPrcTriCnt1::IsInClasses(Triangle& t) {
    if (m_Tolerance > 0.0) {
        int inBand = 0;
        for (int k = 0; k < 3; ++k) {
            const bool isIn = IsInBand(t.Corner(k));
            if (m_Classes == (isIn ? InsideOrCrossing : OutsideOrCrossing)) return SpreadAround(t, k, true);
            if (m_Classes == (isIn ? Outside : Inside)) return SpreadAround(t, k, false);
            inBand += isIn;
        }
        if (inBand > 0) return m_Classes & (inBand == 3 ? Inside : Crossing);
    }
    const bool wantsCrossing = m_Classes & Crossing;
    for (int k = 0; k < 3; ++k)
        if (Crosses(t.Corner(k), t.Corner(NextCorner(k)))) return Spread(t.Neighbor[k], wantsCrossing);
    return !wantsCrossing;
}

SelProc_VoxSelectedOutput SelPrcTriCnt1::VoxSelected(VoxOcExplo3D* cell) const {
    cell->score = 0.0;
    Disc image;
    if (const auto answer = JudgeUnseen(*cell, image)) return *answer;
    if (m_Tolerance == 0.0 && !(m_Classes & Crossing)) return SelProc_VoxExplore;

    const double reach = image.Radius + m_Tolerance + Math::Utility::s_AbsoluteAccuracy;
    if (!m_Segments.FindFirstNearer(image.Centre, reach * reach)) {  // out of the band
        if (m_Tolerance == 0.0 || !(m_Classes & Outside)) return SelProc_VoxAllOut;
        return m_Classes == OutsideOrCrossing ? TakeWhole() : SelProc_VoxExplore;
    }
    const double room = m_Tolerance - image.Radius;
    if (room > 0.0 && m_Segments.FindFirstNearer(image.Centre, room * room)) {  // in it
        if (!(m_Classes & Inside)) return SelProc_VoxAllOut;
        return m_Classes == InsideOrCrossing ? TakeWhole() : SelProc_VoxExplore;
    }
    return SelProc_VoxExplore;
}

template int Select(Span<VoxOcExplo3D>, SelPrcTriCnt1&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

// Weights only enlarge distances, so the distance of a cell stays a lower bound of all scores in it.
#include "kyl/partition/selection/triangle/SelPrcTriFreePnt.h"

#include <algorithm>
#include <utility>

#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"

namespace kyl::Partition::Selection {

namespace {

GPointDouble NearestOnEdge(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b) {
    // The position is left undivided, from 0 at a to the squared length at b. With a = (0, 0, 0),
    // b = (2, 0, 0) and p = (1, 5, 0) it is 2 of 4, which gives the middle (1, 0, 0). An edge
    // almost without length returns b before anything is divided by it.
    const double along = Dot(p - a, b - a), square = (b - a).SquareLength();
    if (square < Math::Utility::s_AbsoluteAccuracySquare || along >= square) return b;
    return a + std::max(along, 0.0) / square * (b - a);
}

// Of a squared distance: from 1 for unit vectors that agree to 9 for opposite ones.
double Weight(const GVector3& a, const GVector3& b) { return (2.0 - Dot(a, b)) * (2.0 - Dot(a, b)); }

}  // namespace

SelPrcTriFreePnt::SelPrcTriFreePnt(const GPointDouble& point, double maxSquareDist, const GVector3* direction,
                                   bool markedEdgesOnly)
    : m_Point(point),
      m_Direction(direction ? direction->Normalized() : GVector3()),
      m_MaxSquareDist(maxSquareDist),
      m_SearchNum(Triangle::SearchNumInit()),
      m_HasDirection(direction != nullptr),
      m_MarkedEdgesOnly(markedEdgesOnly) {}

SelProc_VoxSelectedOutput SelPrcTriFreePnt::VoxSelected(VoxOcExplo3D* cell) const {
    cell->score = SquareDistPtCube(m_Point, cell->size * 0.5, cell->centre);
    // Once an edge is found, its score narrows the search: cells that aren't nearer than it are
    // left out.
    return cell->score < std::min(m_MaxSquareDist, m_BestSquareDist) ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcTriFreePnt::CompSelected(void* triangle, const GCloudSubset*, SelectedComp* current) {
    Triangle& t = *static_cast<Triangle*>(triangle);
    if (!IsFirstVisit(t, m_SearchNum)) return SelProc_CompOut;
    SelProc_CompSelectedOutput answer = SelProc_CompOut;
    for (int k = 0; k < 3; ++k) {
        if (t.Neighbor[k] || (m_MarkedEdgesOnly && !t.GetAttribEdge(k))) continue;
        const GPointDouble &a = t.Corner(k), &b = t.Corner(Data::Primitive::NextCorner(k));
        const GVector3 way = NearestOnEdge(m_Point, a, b) - m_Point;
        double score = way.SquareLength();
        // The caller's limit holds for the plain distance, before weighting: with a limit of 10, a
        // square of 4 that is weighted to 36 still counts.
        if (!(score < m_MaxSquareDist)) continue;
        if (m_HasDirection) {
            // At right angles to both normal and edge, this points into the triangle. From a point
            // beyond the edge the way there agrees with it, and the weight is 1; from one over the
            // triangle it is opposed, and the weight goes up to 9.
            const GVector3 inwards = Cross(std::as_const(t).GetNormal(0), b - a).Normalized();
            score *= Weight(way.Normalized(), m_Direction) * Weight(way.Normalized(), inwards);
        }
        if (!(score < m_BestSquareDist)) continue;
        m_BestSquareDist = score;
        if (current) *current = {triangle, score};
        // Nothing can beat a distance of zero, so the walk ends here; otherwise the triangle's
        // other edges may still lower the score.
        if (score <= 0.0) return SelProc_CompStopIn;
        answer = SelProc_CompIn;
    }
    return answer;
}

template int Select(Span<VoxOcExplo3D>, SelPrcTriFreePnt&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

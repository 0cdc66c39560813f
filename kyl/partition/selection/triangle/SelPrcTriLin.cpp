// Looks for the triangle nearest to a segment. Depending on the mode this means the smallest gap, the first triangle
// seen along a direction, or two vertices near the segment's ends. A cell of the octree is skipped when it can't hold
// anything better than what was found.
#include "kyl/partition/selection/triangle/SelPrcTriLin.h"

#include <limits>

#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/math/geometry/ContourProjection.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"

namespace kyl::Partition::Selection {

using Math::Projection::ProjLineContour;
using Math::Utility::EPSIL_DBLE;
using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;

namespace {

// Stands for no bound. TestGap squares it, and 1e76 is still finite.
constexpr double Far = 1e38;

// How a segment runs along a triangle: over it, or else beside its edges.
struct Gap {
    // Infinity makes a triangle that shares no way with the segment lose in TestGap, whatever the
    // best distance is.
    double smallest = std::numeric_limits<double>::infinity(), largest = 0.0;  // squared
    double length = 0.0;                                                       // of the way that they share
};

Gap GapBetween(const Triangle& t, const GPointDouble& a, const GPointDouble& b, bool isInfinite) {
    Gap gap;
    const auto addEnds = [&](const GPointDouble* onTriangle, const double* places) {
        for (int i = 0; i < 2; ++i) {
            const double square = (a + places[i] * (b - a) - onTriangle[i]).SquareLength();
            gap.smallest = std::min(gap.smallest, square);
            gap.largest = std::max(gap.largest, square);
        }
    };
    const auto corners = CornersOf(t);
    GPointDouble ends[2];
    double places[2];
    if (ProjLineContour(corners, nullptr, a, b, isInfinite, ends, nullptr, places) == 2) {
        addEnds(ends, places);
        // Places count from 0 at a to 1 at b, so their difference is a share of the segment: from
        // 0.25 to 0.75 of a length of 2 makes 1. On an infinite line they may lie beyond both
        // ends.
        gap.length = std::abs(places[1] - places[0]) * (b - a).Length();
        return gap;
    }
    for (const Math::Projection::EdgePiece& piece : Math::Projection::ProjLineOnEdges(corners, a, b, isInfinite)) {
        const auto& [from, to] = piece.Parameters;
        addEnds(piece.Ends.data(), piece.Parameters.data());
        // Two pieces that cross are nearest between their ends, where the ends alone would show
        // too large a gap.
        gap.smallest = std::min(gap.smallest, Math::Distance::SquareDistLine3D(a + from * (b - a), a + to * (b - a),
                                                                               piece.Ends[0], piece.Ends[1]));
        gap.length += (piece.Ends[1] - piece.Ends[0]).Length();
    }
    return gap;
}

}  // namespace

SelPrcTriLin::SelPrcTriLin(const GPointDouble& start, const GPointDouble& end, bool infinite, const GVector3* viewDir,
                           int mode, const Data::Surface::GPolyhedron* excluded, double maxDist)
    : m_Start(start),
      m_End(end),
      m_ViewDir(viewDir),
      m_Dir(end - start),
      m_Length(m_Dir.Length()),
      m_Mode(mode),
      m_ExcludedMesh(excluded) {
    if (m_Length > s_AbsoluteAccuracy) m_Dir /= m_Length;
    // This has to follow the division above, which needs the true length; from here on a length of
    // 0 marks an infinite line.
    if (infinite) m_Length = 0.0;
    ResetResearch(maxDist);
}

void SelPrcTriLin::ResetResearch(double maxDist) {
    // A new number makes triangles met in an earlier search count as unvisited again.
    m_SearchNum = Triangle::SearchNumInit();
    // The bound is in the units of the score: a sum of squares when vertices are matched, a depth
    // with a view direction, and a plain length for gaps.
    m_BestDist = maxDist == 0.0 ? Far : maxDist;
    m_BestRatio = Far;
}

int SelPrcTriLin::UpdateFaceToExplore(const VoxOcExplo3D* cell) {
    // The corners of the faces across x, y and z, by their signs along the other two axes.
    constexpr int Corners[3][4][3] = {{{0, 1, 1}, {0, -1, 1}, {0, -1, -1}, {0, 1, -1}},
                                      {{1, 0, 1}, {1, 0, -1}, {-1, 0, -1}, {-1, 0, 1}},
                                      {{1, 1, 0}, {-1, 1, 0}, {-1, -1, 0}, {1, -1, 0}}};
    std::size_t count = 0;
    for (std::size_t axis = 0; axis < 3; ++axis) {
        const double along = (*m_ViewDir)[axis];
        // A face that is seen edge-on covers nothing in the view, and its neighbours take its
        // place.
        if (std::abs(along) <= EPSIL_DBLE) continue;
        for (std::size_t k = 0; k < 4; ++k) {
            GVector3 offset(Corners[axis][k][0], Corners[axis][k][1], Corners[axis][k][2]);
            // A view that goes up an axis enters by the lower face, and the other way round. For
            // (0, 0, -1) only the upper z face is entered, and the count is 1.
            offset[axis] = along > 0.0 ? -1.0 : 1.0;
            m_FaceQuads[count][k] = cell->centre + 0.5 * cell->size * offset;
        }
        ++count;
    }
    return int(count);
}

// The least depth at which the segment is seen over a contour.
double SelPrcTriLin::DepthOver(std::span<const GPointDouble> contour) const {
    GPointDouble ends[2];
    if (ProjLineContour(contour, m_ViewDir, m_Start, m_End, IsInfinite(), ends) < 2)
        return std::numeric_limits<double>::infinity();
    // Depth changes evenly along the straight way between the ends, so the least is at one of
    // them. It counts from the origin, not from the segment, and may be negative.
    return std::min(Dot(GVector3(ends[0]), *m_ViewDir), Dot(GVector3(ends[1]), *m_ViewDir));
}

SelProc_VoxSelectedOutput SelPrcTriLin::VoxSelected(VoxOcExplo3D* cell) {
    const GVector3 toCentre = cell->centre - m_Start;
    if (m_ViewDir && !MatchesVertices()) {
        GVector3 across = Cross(*m_ViewDir, m_Dir);
        // What the segment passes over lies in the plane through it along the view. A segment seen
        // end on spans no such plane, so every cell is dropped and nothing is found.
        if (across.Normalize() < EPSIL_DBLE || std::abs(Dot(toCentre, across)) > cell->size * HalfDiagonal)
            return SelProc_VoxAllOut;
        cell->score = m_BestDist;
        // A line of sight enters a cell through one of these faces, so no triangle part within the
        // cell is seen at a lesser depth. If no face is seen nearer, the score stays at the best
        // one and the cell is dropped.
        for (int face = UpdateFaceToExplore(cell); face-- > 0;)
            cell->score = std::min(cell->score, DepthOver(m_FaceQuads[std::size_t(face)]));
        return cell->score < m_BestDist ? SelProc_VoxExplore : SelProc_VoxAllOut;
    }

    // A gap that is as good as the best one may still win.
    const double reach = MatchesVertices() ? std::sqrt(m_BestDist) : m_BestDist + s_AbsoluteAccuracy;
    const double along = IsInfinite() ? Dot(toCentre, m_Dir) : std::clamp(Dot(toCentre, m_Dir), 0.0, m_Length);
    // The sphere around the cell is a cheap first test, which spares most far cells the exact
    // distance to the cube.
    if ((toCentre - along * m_Dir).Length() - cell->size * HalfDiagonal >= reach) return SelProc_VoxAllOut;
    const double square = SquareDistLineCube(*cell, m_Start, m_Dir, IsInfinite() ? nullptr : &m_Length);
    // The score must be comparable with m_BestDist. For a corner in the cell, the squared distance
    // of the cell is at most the square it adds to the sum; for gaps the root is taken, less the
    // accuracy that lets ties through.
    cell->score = MatchesVertices() ? square : std::sqrt(square) - s_AbsoluteAccuracy;
    return cell->score < m_BestDist ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcTriLin::CompSelected(void* triangle, const GCloudSubset*, SelectedComp* current) {
    Triangle& t = *static_cast<Triangle*>(triangle);
    if ((m_ExcludedMesh && t.Owner == m_ExcludedMesh) || !IsFirstVisit(t, m_SearchNum)) return SelProc_CompOut;
    // The choice must agree with VoxSelected, where matching vertices also comes before the view
    // direction, since cells are skipped by the same m_BestDist.
    const SelProc_CompSelectedOutput answer = MatchesVertices() ? TestVertices(t)
                                              : m_ViewDir       ? TestDepth(t)
                                                                : TestGap(t);
    if (answer != SelProc_CompOut && current) *current = {&t, m_BestDist, current->m_Subset};
    return answer;
}

SelProc_CompSelectedOutput SelPrcTriLin::TestVertices(const Triangle& t) {
    const auto nearestTo = [&t](const GPointDouble& p) {
        const auto to = [&](int k) { return std::pair((t.Corner(k) - p).SquareLength(), k); };
        return std::min({to(0), to(1), to(2)});
    };
    const auto [toStart, first] = nearestTo(m_Start);
    const auto [toEnd, second] = nearestTo(m_End);
    // Both ends nearest to the same corner match no edge, however close they are.
    if (first == second || !(toStart + toEnd < m_BestDist)) return SelProc_CompOut;
    m_BestDist = toStart + toEnd;
    // With both ends on corners, within the accuracy, the search needs to go no further.
    return std::max(toStart, toEnd) < s_AbsoluteAccuracySquare ? SelProc_CompStopIn : SelProc_CompIn;
}

SelProc_CompSelectedOutput SelPrcTriLin::TestDepth(const Triangle& t) {
    const double depth = DepthOver(CornersOf(t));
    if (!(depth < m_BestDist)) return SelProc_CompOut;
    m_BestDist = depth;
    return SelProc_CompIn;
}

SelProc_CompSelectedOutput SelPrcTriLin::TestGap(const Triangle& t) {
    const Gap gap = GapBetween(t, m_Start, m_End, IsInfinite());
    const double gain = m_BestDist * m_BestDist - gap.smallest, margin = 0.5 * s_AbsoluteAccuracySquare;
    // Of triangles that run along it equally well, the one that does so farthest. A larger sum would depend on units.
    const double ratio = (gap.largest + s_AbsoluteAccuracySquare) / gap.length;
    // Gaps whose squares differ by no more than the margin are equal, and the ratio decides. With
    // a largest square of 0.04, a shared way of 2 gives about 0.02 and one of 0.5 about 0.08, so
    // the longer one wins. A way of length 0 gives infinity and can't win a tie.
    if (!(gain > margin || (gain >= -margin && ratio < m_BestRatio))) return SelProc_CompOut;
    m_BestRatio = ratio;
    m_BestDist = std::sqrt(gap.smallest);
    // The triangle follows the whole segment without a gap, so the walk can stop.
    const bool liesOnIt =
        gap.largest < s_AbsoluteAccuracySquare && std::abs(gap.length - m_Length) <= s_AbsoluteAccuracy;
    return liesOnIt ? SelProc_CompStopIn : SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcTriLin&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

// The cells' scores are their distances from the point, so that the nearest ones come first, and a search for one
// triangle ends where the next cell is farther than the best triangle.
#include "kyl/partition/selection/triangle/SelPrcTriPnt.h"

#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"

namespace kyl::Partition::Selection {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Math::Utility::s_AbsoluteAccuracySquare;

namespace {

// Squared like the limits of the procedures, so that both can be compared as they are.
// SquareDistPtCube takes half the edge of the cube, while cell.size is the whole edge.
double ScoreByDistance(const GPointDouble& p, VoxOcExplo3D& cell) {
    return cell.score = SquareDistPtCube(p, cell.size * 0.5, cell.centre);
}

// "where" is a location on the triangle, see Triangle.h.
constexpr bool IsCorner(int where) { return where >= Triangle::Location::FirstCorner; }

}  // namespace

// ---- The nearest free edge ----

SelPrcTriPnt::SelPrcTriPnt(const GPointDouble& center, double sqDist, double sqVertexDist)
    : m_Center(center), m_SqDist(sqDist), m_SqVertexDist(sqVertexDist), m_SearchNum(Triangle::SearchNumInit()) {}

// The best distance starts at 1e38, so until the first hit only the fixed limit decides. A cell
// right at the limit is left out, as CompSelected turns away an edge at that distance too.
SelProc_VoxSelectedOutput SelPrcTriPnt::VoxSelected(VoxOcExplo3D* cell) const {
    return ScoreByDistance(m_Center, *cell) < std::min(m_SqDist, m_SqBestDist) ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcTriPnt::CompSelected(void* triangle, const GCloudSubset*, SelectedComp* current) {
    Triangle& t = *static_cast<Triangle*>(triangle);
    if (!IsFirstVisit(t, m_SearchNum)) return SelProc_CompOut;
    for (int k = 0; k < 3; ++k) {
        if (t.Neighbor[k]) continue;
        const GPointDouble &a = t.Corner(k), &b = t.Corner(NextCorner(k)), &opposite = t.Corner(PreviousCorner(k));
        GPointDouble foot;
        const double along =
            Math::Projection::ProjPtLine(foot, m_Center, a, b, Math::Projection::WriteFoot::OnlyBetween);
        // The foot is asked for only between the ends, so it must not be read before this check.
        // Written this way round, the check also turns away a NaN.
        if (!(along > 0.0 && along < 1.0)) continue;
        const double square = (m_Center - foot).SquareLength();
        if (!(square < m_SqDist && square < m_SqBestDist)) continue;
        // When the point stands on a vertex, rounding may put its foot just inside the edge. The
        // edge would then win with a distance close to zero, although the point is at its end.
        if (square < m_SqVertexDist &&
            std::min((m_Center - a).SquareLength(), (m_Center - b).SquareLength()) <= s_AbsoluteAccuracySquare) {
            continue;
        }
        const GVector3 normal = t.GetNormal(0);
        // Seen along the normal, the point must lie between the lines that run from the opposite
        // corner through a and through b. Past the opposite corner a sign turns. With a (0, 0), b
        // (1, 0), the opposite corner (0, 1) and the normal upwards, the point (0.3, 1.2) gives
        // 0.3 in the first test but -0.5 in the second, so the edge doesn't count.
        const auto isInside = [&](const GPointDouble& p, const GPointDouble& q) {
            return Dot(normal, Cross(q - p, opposite - p)) >= 0.0;
        };
        if (!isInside(a, m_Center) || !isInside(m_Center, b)) continue;

        m_SqBestDist = square;
        if (current) current->m_Comp = &t, current->m_Score = square;
        return square < s_AbsoluteAccuracySquare ? SelProc_CompStopIn : SelProc_CompIn;
    }
    return SelProc_CompOut;
}

// ---- The nearest triangle ----

SelPrcTriPnt3::SelPrcTriPnt3(const GPointDouble& center, double sqDist, double sqStopDist, const GVector3* direction,
                             double minCos)
    : m_Center(center),
      m_SqDist(sqDist),
      m_SqStopDist(sqStopDist),
      m_SearchNum(Triangle::SearchNumInit()),
      m_HasDirection(direction),
      m_Direction(direction ? direction->Normalized() : GVector3()),
      m_MinCos(minCos) {}

// Without a new number the triangles visited by the last search would be skipped. m_BestFeature
// may stay as it is, because it is read only once the record holds a triangle; so each search
// needs an empty record.
void SelPrcTriPnt3::Init(const GPointDouble& center) {
    m_SearchNum = Triangle::SearchNumInit();
    m_Center = center;
}

SelProc_VoxSelectedOutput SelPrcTriPnt3::VoxSelected(VoxOcExplo3D* cell) const {
    return ScoreByDistance(m_Center, *cell) < m_SqDist ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

// The record must not be null: the best triangle and its distance are kept there, not in the
// procedure.
SelProc_CompSelectedOutput SelPrcTriPnt3::CompSelected(void* triangle, const GCloudSubset*, SelectedComp* current) {
    Triangle& t = *static_cast<Triangle*>(triangle);
    if (!IsFirstVisit(t, m_SearchNum)) return SelProc_CompOut;

    // Most triangles are too far, and quickly known to be. The rounding of that quick answer must not drop those that
    // share the nearest vertex with the best one.
    signed char where = Triangle::Location::Nowhere;
    GVector3 normal;
    const double limit = std::min(m_SqDist, current->m_Score * (1.0 + 1e-10) + s_AbsoluteAccuracySquare);
    const double square = t.SquareDistPtTri(m_Center, where, normal, limit);
    if (!(square <= m_SqDist && square <= 1e38)) return SelProc_CompOut;
    const bool mayBeTaken = square < m_SqStopDist || square <= current->m_Score;
    if (!mayBeTaken || (m_HasDirection && !IsFacing(normal, m_Direction, m_MinCos))) return SelProc_CompOut;

    const auto take = [&](bool isEnough) {
        current->m_Comp = &t;
        current->m_Score = square;
        m_BestFeature = where;
        return isEnough ? SelProc_CompStopIn : SelProc_CompIn;
    };
    if (square < m_SqStopDist) return take(true);
    const bool isAtBorder = IsCorner(where) && HasFreeEdgeAt(t, where - Triangle::Location::FirstCorner);
    // m_BestFeature starts as 6, which would give corner 3 below, one too many. It tells something
    // only together with the triangle in the record, which is why take sets both.
    if (isAtBorder && current->m_Comp && IsCorner(m_BestFeature)) {
        const Triangle& best = *static_cast<const Triangle*>(current->m_Comp);
        const int corner = m_BestFeature - 3;
        // Only a best triangle without a free edge at this vertex gives way. Once one at the
        // border is in the record, others at the same distance no longer replace it, and the first
        // one stays.
        if (best.Vertex[corner] == t.Vertex[where - Triangle::Location::FirstCorner] && !HasFreeEdgeAt(best, corner))
            return take(square == 0.0);
    }
    if (!(square < current->m_Score)) return SelProc_CompOut;
    // On a vertex inside the mesh the search goes on: there may be a triangle at the border.
    return take(square == 0.0 && (!IsCorner(where) || isAtBorder));
}

// ---- All triangles within a distance ----

SelPrcTriPnt4::SelPrcTriPnt4(const GPointDouble& center, double sqDist, bool skipLinked, bool skipSelected)
    : m_Center(center),
      m_SqDist(sqDist),
      m_SearchNum(Triangle::SearchNumInit()),
      m_SkipLinked(skipLinked),
      m_SkipSelected(skipSelected) {}

void SelPrcTriPnt4::Init(const GPointDouble& center) {
    m_SearchNum = Triangle::SearchNumInit();
    m_Center = center;
}

// Nothing found narrows this limit. The comparison lets equals in, as the one in CompSelected
// does, so that a triangle exactly at the distance isn't lost with its cell.
SelProc_VoxSelectedOutput SelPrcTriPnt4::VoxSelected(VoxOcExplo3D* cell) const {
    return ScoreByDistance(m_Center, *cell) <= m_SqDist ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcTriPnt4::CompSelected(void* triangle, const GCloudSubset* subset,
                                                       SelectedComp* current) const {
    Triangle& t = *static_cast<Triangle*>(triangle);
    // Triangles left out here don't get the mark of a visit, but those that turn out to be too far
    // away do.
    if ((m_SkipSelected && t.IsSelected()) || (m_SkipLinked && t.Scratch)) return SelProc_CompOut;
    IsFirstVisit(t, m_SearchNum);  // only marks it, for the caller
    signed char where;
    GVector3 normal;
    if (!(t.SquareDistPtTri(m_Center, where, normal, m_SqDist) <= m_SqDist)) return SelProc_CompOut;
    // The score is 0 for all, so the list doesn't tell how far away its triangles are.
    if (current) *current = {&t, 0.0, subset};
    return SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcTriPnt&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcTriPnt3&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcTriPnt4&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

// Most triangles are decided by their corners, each of which is measured once; those in cells within the pipe not at
// all. Only a triangle with all corners outside needs its distance from the segments near it.
#include "kyl/partition/selection/triangle/SelPrcTriPipe.h"

#include <cassert>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"

namespace kyl::Partition::Selection {

using Data::Primitive::NextCorner;
using Octree3D::VoxOctree3D;
using Box = Segment::PolylineTree::Box;

namespace {

constexpr double ShortestSquareStep = 1e-10;  // the square of the usual accuracy

// A single point comes twice: a segment without length.
std::vector<GPointDouble> WithoutRepetitions(const GMultiLine& line) {
    std::vector<GPointDouble> points;
    // Steps are measured from the last point kept, so many tiny ones still add up: of points 4e-6
    // apart on a straight line, every third is kept.
    for (const GPointDouble& p : line.GetPoints())
        if (p.IsValid() && (points.empty() || (p - points.back()).SquareLength() > ShortestSquareStep))
            points.push_back(p);
    if (points.size() == 1) points.push_back(points.front());
    return points;
}

// The segment goes from one side to the other, and turns the same way around all three edges.
bool Pierces(const GPointDouble& a, const GPointDouble& b, const Triangle& t) {
    const GVector3 normal = t.GetNormal(0);
    // A segment that only ends in the plane doesn't count as going through; IsWithin finds it by
    // the distance of that end.
    if (!(Dot(a - t.Corner(0), normal) * Dot(b - t.Corner(0), normal) < 0.0)) return false;
    int leftTurns = 0;
    // Each term tells on which side of the segment an edge passes. If all three agree, the segment
    // goes through the triangle; if it meets an edge instead, the distance to that edge has
    // already told so.
    for (int k = 0; k < 3; ++k) leftTurns += Dot(Cross(t.Corner(k) - a, t.Corner(NextCorner(k)) - a), b - a) > 0.0;
    return leftTurns == 0 || leftTurns == 3;
}

// Unless it pierces it, a segment comes nearest to a triangle with one of its ends, or at one of the edges.
bool IsWithin(const GPointDouble& a, const GPointDouble& b, const Triangle& t, double square) {
    for (int k = 0; k < 3; ++k)
        if (Math::Distance::SquareDistLine3D(a, b, t.Corner(k), t.Corner(NextCorner(k))) <= square) return true;
    signed char where = 0;
    GVector3 normal;
    return t.SquareDistPtTri(a, where, normal, square) <= square ||
           t.SquareDistPtTri(b, where, normal, square) <= square || Pierces(a, b, t);
}

}  // namespace

SelPrcTriPipe::SelPrcTriPipe(const GPolyhedron& mesh, const GMultiLine& line, double radius, int option)
    : m_Radius(radius),
      m_SearchNum(Triangle::SearchNumInit()),
      m_SelectCrossing(option & Crossing),
      m_SelectInside(option & Inside) {
    // The negated comparison also turns away a radius that isn't a number. The tree then stays
    // empty, so VoxSelected drops every cell and CompSelected takes nothing.
    if (!(option & Touching) || !(radius >= 0.0)) return;
    m_Points = Segment::PolylineTree(WithoutRepetitions(line));
    // One state per vertex of this mesh, by table index: only triangles of the same mesh may be
    // tested.
    m_VertexStates.resize(CoreOf(mesh).Vertices.size(), VertexState::Unknown);
}

int SelPrcTriPipe::FindSegmentWithin(const GPointDouble& q, double distance) const {
    // A cell larger than the pipe is asked for with a negative distance, and squaring would hide
    // the sign: a radius of 1 less a half diagonal of 3 is -2, which would pass for a distance of
    // 2.
    if (distance < 0.0) return -1;
    const double square = distance * distance;
    const auto found = m_Points.FindFirst([&](const Box& box) { return box.SquareDistanceTo(q) <= square; },
                                          [&](std::uint32_t i) { return m_Points.SquareDistance(q, i) <= square; });
    return found ? int(*found) : -1;
}

bool SelPrcTriPipe::Holds(const MeshVertex& v) {
    assert(v.TableIndex < m_VertexStates.size());
    VertexState& state = m_VertexStates[v.TableIndex];
    if (state == VertexState::Unknown)
        state = FindSegmentWithin(v.Position, m_Radius) >= 0 ? VertexState::In : VertexState::Out;
    return state == VertexState::In;
}

bool SelPrcTriPipe::PassesThrough(const Triangle& t) const {
    Box around = Box::Around(t.Corner(0), t.Corner(1));
    t.Corner(2).BoundingBox_Update(around.Low, around.High);
    const GPointDouble centre = (around.Low + around.High) * 0.5;
    // Segments are first held against a sphere around the triangle's box, widened by the radius,
    // as the exact test measures each of them against three edges and the face.
    const double square = m_Radius * m_Radius, reach = m_Radius + (around.High - centre).Length();
    const std::vector<GPointDouble>& points = m_Points.GetPoints();
    const auto isNear = [&](std::uint32_t i) {
        return m_Points.SquareDistance(centre, i) <= reach * reach && IsWithin(points[i], points[i + 1], t, square);
    };
    return m_Points.FindFirst([&](const Box& box) { return box.SquareDistanceTo(around) <= square; }, isNear)
        .has_value();
}

bool SelPrcTriPipe::IsSelected(const Triangle& t) {
    bool hasIn = false, hasOut = false;
    for (const MeshVertex* const v : t.Vertex) {
        (Holds(*v) ? hasIn : hasOut) = true;
        // Without Crossing, one corner outside settles it. With it, corners on both sides do, and
        // a single one inside is enough when Inside is asked for too.
        if (hasOut && !m_SelectCrossing) return false;
        if (hasIn && m_SelectCrossing && (hasOut || m_SelectInside)) return true;
    }
    // All corners are alike here. If they are outside, Crossing was asked for, as the loop would
    // have returned otherwise, and the pipe may still pass through an edge or the middle of the
    // triangle.
    return hasIn ? m_SelectInside : PassesThrough(t);
}

SelProc_CompSelectedOutput SelPrcTriPipe::CompSelected(void* triangle, const GCloudSubset*, SelectedComp*) {
    Triangle& t = *static_cast<Triangle*>(triangle);
    // The empty tree is ruled out first, since there are no vertex states without segments.
    // Results go to m_Selected, so the walk is told that nothing was selected.
    if (m_Points.GetSegmentCount() > 0 && IsFirstVisit(t, m_SearchNum) && IsSelected(t)) m_Selected.push_back(&t);
    return SelProc_CompOut;
}

SelProc_VoxSelectedOutput SelPrcTriPipe::VoxSelected(VoxOcExplo3D* cell) {
    const double halfDiagonal = cell->size * HalfDiagonal;
    // Within radius plus half diagonal of the centre, the cell may touch the pipe; beyond that it
    // can't. Within radius less half diagonal, the next test, it lies in the pipe as a whole.
    if (!cell->voxel || FindSegmentWithin(cell->centre, m_Radius + halfDiagonal) < 0) return SelProc_VoxAllOut;
    if (FindSegmentWithin(cell->centre, m_Radius - halfDiagonal) < 0) return SelProc_VoxExplore;
    if (!m_SelectInside) return SelProc_VoxAllOut;  // what crosses is found where it does

    if (!m_SelectCrossing) {  // its triangles may stick out
        // Vertices in a cell within the pipe are inside without being measured. Their states are
        // set before the walk goes on to the triangles, which are still tested because a corner
        // may lie in another cell.
        if (cell->voxel->kind == Octree3D::VoxelType::TwoTables) {
            const Collection::TableSimple& vertices = cell->voxel->tables[0];
            for (std::uint32_t i = 0; i < vertices.size(); ++i)
                m_VertexStates[static_cast<const MeshVertex*>(vertices[i])->TableIndex] = VertexState::In;
        }
        return SelProc_VoxExplore;
    }
    // With both classes asked for, each triangle here has a part in the pipe, and is taken
    // untested. The search number shared with CompSelected keeps a triangle that reaches into
    // several cells from being added twice.
    Details::ForEachCompBelow<SelPrcTriPipe>(*cell->voxel,
                                             [&](const VoxOctree3D&, void* triangle, const GCloudSubset*) {
                                                 Triangle& t = *static_cast<Triangle*>(triangle);
                                                 if (IsFirstVisit(t, m_SearchNum)) m_Selected.push_back(&t);
                                             });
    // The cell is done with, so the walk needn't go down into it again.
    return SelProc_VoxAllOut;
}

template int Select(Span<VoxOcExplo3D>, SelPrcTriPipe&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

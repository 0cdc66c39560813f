// Each triangle that gets new points is replaced by a constrained Delaunay triangulation in its plane. All of those are
// worked out on numbers of nodes before the mesh is touched, so a failure changes nothing.
//
// In the plane, a point on a side lies a rounding error to its left or right. So the points along each side are joined
// by constraints too, and what slivers that leaves outside are dropped: both triangles at an edge then split it alike.
#include "kyl/algo/reconstruction/constraint/InsertMultilineInMesh.h"

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <unordered_map>

#include "kyl/algo/reconstruction/constraint/ConstrainedDelaunay2D.h"
#include "kyl/data/extradata/ProjectionLocationExtraData.h"
#include "kyl/data/line/MultilineExt.h"
#include "kyl/data/primitive/LineVertex.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/Point2D.h"

namespace kyl::Algo::Reconstruction {

using Data::ExtraData::ProjectionLocationExtraData;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using TriangleToolbox::InTriangleLocation;
using TriangleToolbox::LocationType;
using ExitCode = InsertMultilineInMesh::ExitCode;

namespace {

// A vertex of the result.
struct Node {
    GPointDouble Position;
    MeshVertex* Vertex = nullptr;  // a new one is made at last
};

// What happens in one triangle. Its points are numbered from its three corners on.
struct TriangleInsertion {
    // A point refers to its node in the whole insertion by number, while Segments and NewTriangles
    // below use places in Points. The same node can thus have another place in each triangle that
    // it belongs to.
    struct Point {
        std::size_t Node;
        unsigned Sides;  // a bit for each that it lies on
    };
    Triangle* Old = nullptr;
    std::vector<Point> Points;
    std::vector<std::pair<unsigned, unsigned>> Segments;
    std::vector<std::array<unsigned, 3>> NewTriangles;

    bool IsSplit() const { return Points.size() > 3; }
    // Goes from the back since the previous point of the line is usually among the latest entries.
    // The corners are entries too, so a line that passes through a vertex is found as well.
    std::optional<unsigned> Find(std::size_t node) const {
        for (std::size_t i = Points.size(); i-- > 0;)
            if (Points[i].Node == node) return unsigned(i);
        return std::nullopt;
    }
    bool Triangulate(const std::vector<Node>& nodes);
};

// Works in a plane with its origin in corner 0 and its first axis along side 0. Only the flat copy
// is projected: the nodes keep their positions in space, even where they lie a little off the
// triangle.
bool TriangleInsertion::Triangulate(const std::vector<Node>& nodes) {
    const GPointDouble& origin = Old->Corner(0);
    const GVector3 u = (Old->Corner(1) - origin).Normalized(), w = Cross(std::as_const(*Old).GetNormal(1), u);
    const auto position = [&](unsigned i) { return nodes[Points[i].Node].Position; };
    std::vector<Math::Algebra::Point2D> plane;
    for (unsigned i = 0; i < Points.size(); ++i)
        plane.push_back({Dot(position(i) - origin, u), Dot(position(i) - origin, w)});

    // A piece of the line along a side would double the chain that is built for that side below,
    // or overlap it. Corner 0 has sides 0 and 2, so bits 101, and a point on side 0 has 001: they
    // share a bit, and the segment goes.
    std::erase_if(Segments, [&](const auto& s) { return (Points[s.first].Sides & Points[s.second].Sides) != 0; });
    std::size_t borderCount = 0;
    for (int side = 0; side < 3; ++side) {
        std::vector<unsigned> chain;
        for (unsigned i = 0; i < Points.size(); ++i)
            if (Points[i].Sides >> side & 1) chain.push_back(i);
        // Side k runs from corner k to the next one, and both have its bit. Sorted by distance
        // from corner k, the chain starts there, ends at the other corner and links direct
        // neighbours only.
        std::ranges::sort(chain, {}, [&](unsigned i) { return (position(i) - Old->Corner(side)).SquareLength(); });
        for (std::size_t i = 1; i < chain.size(); ++i, ++borderCount) Segments.emplace_back(chain[i - 1], chain[i]);
    }

    const auto [output, code] = ConstrainedDelaunay2D::Compute({plane, Segments});
    if (code != ConstrainedDelaunay2D::ExitCode::Success) return false;
    // Three points with a common side bit span no real area, so this is one of the slivers that
    // the rounding leaves along a side.
    for (const auto& [a, b, c] : output.Triangles)
        if (!(Points[a].Sides & Points[b].Sides & Points[c].Sides)) NewTriangles.push_back({a, b, c});
    // With n points, b of them on the border, there must be 2n - b - 2 triangles; the closed
    // border has as many segments as points. One point inside and one on a side give n = 5 and b =
    // 4, so 4 triangles: 4 + 4 + 2 = 10. Any other count makes the whole insertion fail.
    return NewTriangles.size() + borderCount + 2 == 2 * Points.size();  // Euler's formula: no point lies outside
}

// Used in a fixed order: Record for each point of the line, Triangulate once, then
// ReplaceTriangles, and only then LocationOf. The first two collect and compute, and the mesh is
// changed in the third alone.
class Insertion {
public:
    explicit Insertion(const Mesh& mesh) : m_Mesh(mesh) {}

    // Gives the node of a point, and joins it to an earlier one where they share a triangle. None: a wrong location.
    std::optional<std::size_t> Record(const GPointDouble& p, const InTriangleLocation& location,
                                      std::optional<std::size_t> previous);
    // Triangles that were touched but got no point besides their corners count as done. The first
    // failure ends the search, and the caller must then not go on to ReplaceTriangles.
    bool Triangulate() {
        return std::ranges::all_of(
            m_Touched, [&](auto& each) { return !each.second.IsSplit() || each.second.Triangulate(m_Nodes); });
    }
    void ReplaceTriangles();
    // Needs the vertices that ReplaceTriangles makes, and the TriUsing that it sets: before that,
    // a new node has no vertex.
    InTriangleLocation LocationOf(std::size_t node) const {
        const MeshVertex* const v = m_Nodes[node].Vertex;
        return {v->TriUsing, LocationType::OnVertex, std::uint8_t(v->TriUsing->FindVertexIndex(v))};
    }

private:
    std::size_t NodeOf(MeshVertex* v);
    std::size_t NodeAt(const GPointDouble& p, Triangle* t, int side);
    TriangleInsertion& Touch(Triangle* t);

    Data::Surface::MeshExt m_Mesh;
    // Only ever appended to, so the numbers that points, segments and callers hold stay valid.
    std::vector<Node> m_Nodes;
    std::unordered_map<const MeshVertex*, std::size_t> m_NodeOfVertex;
    std::map<std::uint32_t, TriangleInsertion> m_Touched;  // by the triangle's index
};

std::size_t Insertion::NodeOf(MeshVertex* v) {
    const auto [at, isNew] = m_NodeOfVertex.try_emplace(v, m_Nodes.size());
    if (isNew) m_Nodes.push_back({v->Position, v});
    return at->second;
}

TriangleInsertion& Insertion::Touch(Triangle* t) {
    // The first touch finds no old triangle and enters the corners as points 0 to 2; later ones
    // return at once. Corner k lies on side k and on the one before it, hence its two bits.
    TriangleInsertion& insertion = m_Touched[t->TableIndex];
    if (std::exchange(insertion.Old, t)) return insertion;
    for (int k = 0; k < 3; ++k) insertion.Points.push_back({NodeOf(t->Vertex[k]), 1u << k | 1u << PreviousCorner(k)});
    return insertion;
}

// On a side of the triangle, or with -1 inside. A polyline that comes back to a place meets itself in one vertex.
std::size_t Insertion::NodeAt(const GPointDouble& p, Triangle* t, int side) {
    // For a point on a side, only points known on that same side count as equal. One inside would
    // be unknown to the triangle across the edge, and the two would be split differently.
    TriangleInsertion& insertion = Touch(t);
    for (const TriangleInsertion::Point& known : insertion.Points)
        if ((side < 0 || known.Sides >> side & 1) && m_Nodes[known.Node].Position.IsEqual(p)) return known.Node;

    const std::size_t node = m_Nodes.size();
    m_Nodes.push_back({p});
    insertion.Points.push_back({node, side < 0 ? 0u : 1u << side});
    // The neighbour gets the same node on its own side of the edge, which also marks it as split.
    // Without this, the new vertex would lie in the middle of an edge of the neighbour and leave a
    // crack.
    if (const int back = side < 0 ? -1 : Data::Surface::EdgeBack(*t, side); back >= 0)
        Touch(t->Neighbor[side]).Points.push_back({node, 1u << back});
    return node;
}

std::optional<std::size_t> Insertion::Record(const GPointDouble& p, const InTriangleLocation& location,
                                             std::optional<std::size_t> previous) {
    const auto [t, type, index] = location;
    if (!t || !m_Mesh.IsTrianglePresent(t) || !p.IsValid() || (type != LocationType::Inside && index > 2)) return {};

    // The triangles that the point belongs to: one when it is inside, up to two on an edge, the
    // fan around a vertex. The segment from the previous point can run through any of them.
    std::vector<Triangle*> around{t};
    std::size_t node = 0;
    if (type == LocationType::OnVertex) {
        node = NodeOf(t->Vertex[index]);
        around.clear();
        const auto state =
            Data::Primitive::WalkFan(t, t->Vertex[index], [&](Triangle& each, int) { around.push_back(&each); });
        if (state == Data::Primitive::TriangleFanCursor::State::Broken) return {};
    } else {
        node = NodeAt(p, t, type == LocationType::OnEdge ? index : -1);
        if (type == LocationType::OnEdge && t->Neighbor[index]) around.push_back(t->Neighbor[index]);
    }

    if (!previous || *previous == node) return node;
    // Touch makes sure that the corners are listed, so a previous node that is a corner of a
    // triangle not reached before is found too. If both nodes lie on a shared edge, both triangles
    // get the segment, and Triangulate drops it again. Where no triangle holds both, no segment is
    // made, and the point is still recorded.
    for (Triangle* const each : around) {
        TriangleInsertion& insertion = Touch(each);
        const std::optional<unsigned> from = insertion.Find(*previous), to = insertion.Find(node);
        if (from && to) insertion.Segments.emplace_back(*from, *to);
    }
    return node;
}

void Insertion::ReplaceTriangles() {
    // From here on, being in m_Touched means being replaced. The triangles left out have no new
    // triangles, so deleting them would tear holes, and the test for outer neighbours below relies
    // on this too.
    std::erase_if(m_Touched, [](const auto& each) { return !each.second.IsSplit(); });
    std::vector<Triangle*> replaced;
    std::size_t madeCount = 0;
    for (const auto& [index, insertion] : m_Touched) {
        replaced.push_back(insertion.Old);
        madeCount += insertion.NewTriangles.size();
    }
    // A line across thousands of slivers makes several of each: then the search octree is sooner made anew.
    const bool isLarge = replaced.size() + madeCount > m_Mesh.GetTriangleCount() / 2;
    auto edit =
        isLarge ? Data::Surface::MeshEdit(m_Mesh.Convert()) : Data::Surface::MeshEdit(m_Mesh.Convert(), replaced);
    // The nodes that came from vertices of the mesh keep them. This comes before the edges are
    // matched, as their keys are made of the vertices' table indices.
    for (Node& node : m_Nodes)
        if (!node.Vertex) node.Vertex = m_Mesh.AddVertex(new MeshVertex(node.Position));

    // Edges that wait for the triangle on their other side.
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::pair<Triangle*, int>> open;
    // Two neighbours run along their common edge in opposite directions, so the smaller index goes
    // first: 7 to 4 and 4 to 7 both give (4, 7).
    const auto keyOf = [](const Triangle& t, int k) -> std::pair<std::uint32_t, std::uint32_t> {
        return std::minmax(t.Vertex[k]->TableIndex, t.Vertex[NextCorner(k)]->TableIndex);
    };
    for (const auto& [index, insertion] : m_Touched) {
        Triangle& old = *insertion.Old;
        for (int k = 0; k < 3; ++k) {
            // The link must be read before it is cut. A neighbour that stays has no new point on
            // this edge, else it would be split itself, so the whole edge returns in one new
            // triangle and finds it under the same key. Edges between two replaced triangles are
            // not entered: their parts meet in the next loop.
            const int back = Data::Surface::EdgeBack(old, k);
            if (back >= 0 && !m_Touched.contains(old.Neighbor[k]->TableIndex))
                open.insert({keyOf(old, k), {old.Neighbor[k], back}});
            Data::Surface::CutLink(old, k);
        }
    }

    for (const auto& [index, insertion] : m_Touched) {
        const auto vertex = [&, &points = insertion.Points](unsigned i) { return m_Nodes[points[i].Node].Vertex; };
        for (unsigned i = 3; i < insertion.Points.size(); ++i)
            Data::Surface::CompleteNewVertex(*vertex(i), m_Mesh.Convert(), *insertion.Old);
        const Data::Surface::TriangleHeritage heritage(*insertion.Old);
        for (const auto& [a, b, c] : insertion.NewTriangles) {
            Triangle* const t = m_Mesh.AddTriangle(new Triangle(vertex(a), vertex(b), vertex(c)));
            heritage.GiveTo(*t);
            for (int k = 0; k < 3; ++k) {
                // The corners may still refer to an old triangle that is deleted at the end.
                t->Vertex[k]->TriUsing = t;
                // The first triangle at an edge waits in the map, and the second links both ways
                // and takes the entry out. What is left over at the end has a triangle on one side
                // only.
                const auto other = open.find(keyOf(*t, k));
                if (other == open.end()) {
                    open.insert({keyOf(*t, k), {t, k}});
                    continue;
                }
                const auto [neighbor, back] = other->second;
                t->Neighbor[k] = neighbor;
                neighbor->Neighbor[back] = t;
                open.erase(other);
            }
        }
    }
    // Comes last, since the loops above still read the neighbours, the corners and the heritage of
    // the old triangles.
    for (const auto& [index, insertion] : m_Touched) edit.Delete(insertion.Old);
}

ExitCode Run(const InsertMultilineInMesh::Input& iParam, const InsertMultilineInMesh::InOut& ioParam) {
    if (ioParam.MeshToModify.IsEmpty()) return ExitCode::EmptyMesh;
    DebugTool::Dump().Mesh("InsertMultilineInMesh_MeshToModify", ioParam.MeshToModify);
    if (ioParam.MultilineToInsert.IsEmpty()) return ExitCode::EmptyMultiline;
    DebugTool::Dump().Multiline("InsertMultilineInMesh_MultilineToInsert", ioParam.MultilineToInsert);

    Data::Line::MultilineExt line(ioParam.MultilineToInsert);
    const int typeId = General::GetFactoryTypeId<ProjectionLocationExtraData>();
    if (!line.IsExtraDataDefinedOnAllPoints(typeId)) return ExitCode::MissingLocations;
    const unsigned count = line.GetPointCount();
    const auto locationOf = [&](unsigned i) -> InTriangleLocation& {
        return static_cast<ProjectionLocationExtraData*>(line.GetVertex(i).ExtraData.GetExtraData(typeId))->Location;
    };
    for (unsigned i = 0; i < count && !iParam.SkipUnlocatedPoints; ++i)
        if (locationOf(i).Location == LocationType::None) return ExitCode::UnlocatedPoint;

    Insertion insertion(ioParam.MeshToModify);
    std::vector<std::optional<std::size_t>> nodes(count);
    const bool isClosed = line.IsClosed();
    for (unsigned i = 0; i < count; ++i) {
        // The last point of a closed line repeats the first. With the first one's location it gets
        // the same node, so the final segment closes the loop exactly.
        const unsigned source = isClosed && i + 1 == count ? 0 : i;
        // A skipped point leaves its node empty, so the next one has no previous node and the line
        // is interrupted there: with point 1 of 0, 1, 2 skipped, nothing joins 0 and 2.
        if (locationOf(source).Location == LocationType::None) continue;
        nodes[i] = insertion.Record(line[source], locationOf(source), i > 0 ? nodes[i - 1] : std::nullopt);
        if (!nodes[i]) return ExitCode::InsertionFailed;
    }
    if (std::ranges::none_of(nodes, [](const auto& node) { return node.has_value(); }))
        return ExitCode::InsertionFailed;
    if (!insertion.Triangulate()) return ExitCode::InsertionFailed;

    insertion.ReplaceTriangles();
    // The old locations may name triangles that are gone. Each inserted point is a vertex now, so
    // it is located as one; skipped points keep what they had.
    for (unsigned i = 0; i < count; ++i)
        if (nodes[i]) locationOf(i) = insertion.LocationOf(*nodes[i]);
    if (isClosed) locationOf(count - 1) = locationOf(0);
    DebugTool::Dump().Mesh("InsertMultilineInMesh_Result", ioParam.MeshToModify);
    return ExitCode::Success;
}

}  // namespace

ExitCode InsertMultilineInMesh::Compute(const Input& iParam, const InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::Reconstruction

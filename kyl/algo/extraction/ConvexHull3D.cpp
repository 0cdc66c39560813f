// Incremental construction by flips. The hull starts as a tetrahedron. Each triangle asks the cloud's octree for the
// highest point along its normal; if that lies outside, a triangle that sees it is split in three, and the edges
// opposite to the new vertex are flipped for as long as the triangle behind them sees it too. What remains is the cone
// from the point to its horizon. The changed triangles ask again.
//
// Who sees a point is decided by the exact orientation, so the hull is convex after every insertion, also for lattices
// and flat faces; the accuracy only decides whether a point is worth inserting. Highest points lie on the final hull,
// so as a rule no vertex is ever covered. Where rounding has picked one that is, the flips wear it down to three edges,
// and it is taken out.
#include "kyl/algo/extraction/ConvexHull3D.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <deque>
#include <limits>
#include <optional>
#include <queue>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/JoinedVertices_internal.h"
#include "kyl/data/surface/edit/TriangleToolbox.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshInvariants_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Predicates.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::MeshExt;
using Math::Utility::s_AbsoluteAccuracy;

namespace Details {

namespace {

using Math::Utility::Predicates::Orient;

// ---- Triangles and edges

int SideOf(const Triangle& t, const GPointDouble& p) { return Orient(t.Corner(0), t.Corner(1), t.Corner(2), p); }
bool Sees(const Triangle& t, const GPointDouble& p) { return SideOf(t, p) > 0; }

// From the two shorter edges: those to a far point are nearly parallel, and their product would be noise.
GVector3 NormalOf(const Triangle& t) {
    const int longest = TriangleToolbox::LongestEdgeAndIndex(t).second;
    const GPointDouble& corner = t.Corner(PreviousCorner(longest));
    return Cross(t.Corner(longest) - corner, t.Corner(NextCorner(longest)) - corner).Normalized();
}

// The same edge as the neighbour counts it; -1 without a neighbour that has it.
int EdgeInNeighbor(const Triangle& t, int edge) {
    return t.Neighbor[edge] ? t.Neighbor[edge]->FindVertexIndex(t.Vertex[NextCorner(edge)]) : -1;
}

// The neighbour's corner off the edge, or null.
MeshVertex* VertexBehind(const Triangle& t, int edge) {
    const int other = EdgeInNeighbor(t, edge);
    return other < 0 ? nullptr : t.Neighbor[edge]->Vertex[PreviousCorner(other)];
}

bool IsReflex(const Triangle& t, int edge) {
    const MeshVertex* const behind = VertexBehind(t, edge);
    return behind && Sees(t, behind->Position);
}

void Relink(Triangle* neighbour, const Triangle* from, Triangle* to) {
    if (neighbour) std::replace(neighbour->Neighbor, neighbour->Neighbor + 3, const_cast<Triangle*>(from), to);
}

void SetNeighbors(Triangle& t, const std::array<Triangle*, 3>& neighbours) {
    std::ranges::copy(neighbours, t.Neighbor);
}

void Forget(Triangle* t, PendingEdges& pending) {
    for (int edge = 0; edge < 3; ++edge) pending.erase({t, edge});
}

void NoteSplit(std::initializer_list<Triangle*> parts, PendingEdges& pending, std::vector<unsigned>& changed) {
    for (Triangle* const t : parts) {
        pending.insert({{t, 0}, {t, 1}});
        changed.push_back(t->TableIndex);
    }
}

// ---- The first tetrahedron

using Seeds = std::array<GPointDouble, 3>;

GPointDouble Highest(const GCloud& cloud, const GVector3& direction) {
    GPointDouble p;
    cloud.GetHighestPoint(direction, p);
    return p;
}

double AreaOf(const Seeds& s) { return Cross(s[1] - s[0], s[2] - s[0]).Length() / 2.0; }

// The outermost points along the axis on which they are farthest apart, and one that is far from their line.
Seeds SeedsAlongAxes(const GCloud& cloud) {
    Seeds best;
    for (const GVector3& axis : {GVector3::XDir, GVector3::YDir, GVector3::ZDir}) {
        const GPointDouble low = Highest(cloud, -axis), high = Highest(cloud, axis);
        if ((high - low).SquareLength() >= (best[1] - best[0]).SquareLength()) best = {low, high, low};
    }
    const GVector3 along = (best[1] - best[0]).Normalized();
    const GVector3 u = GVector3::FindOrthogonal(along), v = Cross(along, u);
    for (const GVector3& across : {u, -u, v, -v}) {
        const Seeds seeds{best[0], best[1], Highest(cloud, across)};
        if (AreaOf(seeds) > AreaOf(best)) best = seeds;
    }
    return best;
}

// What is no higher counts as flat. In a small unit, the square root of the accuracy would be all of a small part.
double LeastHeight(const GCloud& cloud) {
    constexpr double Share = 1e-3;  // of the size
    return std::min(std::sqrt(s_AbsoluteAccuracy), std::max(Share * cloud.GetMaxDimension(), s_AbsoluteAccuracy));
}

// Also gives a point amid the cloud.
Seeds ChooseSeeds(const GCloud& cloud, double leastHeight, GPointDouble& centre) {
    GVector3 normal;
    if (cloud.BestPlane(centre, normal, nullptr) == 0 && centre.IsValid() && normal.IsValid()) {
        const GVector3 u = GVector3::FindOrthogonal(normal);
        const Seeds seeds{Highest(cloud, normal), Highest(cloud, u), Highest(cloud, -u)};
        if (AreaOf(seeds) > leastHeight * leastHeight) return seeds;
    }
    const Seeds seeds = SeedsAlongAxes(cloud);
    centre = seeds[0];
    return seeds;
}

// ---- Inserting a point

double SquareDistance(const Triangle& t, const GPointDouble& p) {
    GPointDouble nearest;
    t.ProjPtTri(p, nullptr, nearest, nullptr);
    return (p - nearest).SquareLength();
}

// For a point that the triangle sees. The nearest place of a convex body lies on a face that sees the point.
bool IsOnHull(const GPointDouble& p, Triangle& t) {
    if (Dot(p - t.Corner(0), NormalOf(t)) > s_AbsoluteAccuracy) return false;
    const auto isNear = [&](const Triangle* face) {
        return SquareDistance(*face, p) < Math::Utility::s_AbsoluteAccuracySquare;
    };
    const auto seesToo = [&](const Triangle& from, int edge) { return Sees(*from.Neighbor[edge], p); };
    return isNear(&t) || std::ranges::any_of(Data::Surface::FloodTriangles(&t, seesToo), isNear);
}

// Best-first search among the triangles that see the point, as the start does, for one that is near and faces it
// squarely.
int FindBestFacingTriangle(const GPointDouble& p, const Triangle& start) {
    const auto scoreOf = [&](const Triangle& t) {
        GPointDouble nearest;
        t.ProjPtTri(p, nullptr, nearest, nullptr);
        return Dot((p - nearest).Normalized(), NormalOf(t)) / (p - nearest).SquareLength();
    };
    using Scored = std::pair<double, const Triangle*>;
    const auto isWorse = [](const Scored& a, const Scored& b) { return a.first < b.first; };
    std::priority_queue<Scored, std::vector<Scored>, decltype(isWorse)> candidates(isWorse);
    Scored best{scoreOf(start), &start};
    while (true) {
        for (const Triangle* const t : best.second->Neighbor)
            if (t && Sees(*t, p))
                if (const double score = scoreOf(*t); score > best.first) candidates.push({score, t});
        if (candidates.empty() || !isWorse(best, candidates.top())) return int(best.second->TableIndex);
        best = candidates.top();
        candidates.pop();
    }
}

// findHighest(direction, point) tells whether there is a point.
template <class FindHighest>
int FindPointToAddBy(const FindHighest& findHighest, const Triangle* triangle, const Mesh& hull, GPointDouble& point) {
    if (!triangle) return -1;
    Triangle& t = *hull.Convert().Triangles[triangle->TableIndex];
    const GVector3 normal = NormalOf(t);
    GPointDouble highest;
    if (!normal.IsValid() || !findHighest(normal, highest)) return -1;
    if (t.FindVertexIndexAt(highest) >= 0 || !Sees(t, highest) || IsOnHull(highest, t)) return -1;
    point = highest;
    return FindBestFacingTriangle(point, t);
}

// The triangle keeps its edge 0; the last two of the hull get the other edges as theirs. Corner 2 of all is the point.
bool SplitTriangleAtPoint(MeshExt& hull, Triangle* t, const GPointDouble& point) {
    if (!t) return false;
    MeshVertex* const v = hull.AddVertex(new MeshVertex(point.x, point.y, point.z));
    Triangle* const t1 = hull.AddTriangle(new Triangle(t->Vertex[1], t->Vertex[2], v));
    Triangle* const t2 = hull.AddTriangle(new Triangle(t->Vertex[2], t->Vertex[0], v));
    t->Vertex[1]->TriUsing = t1;
    t->Vertex[2]->TriUsing = t2;
    SetNeighbors(*t1, {t->Neighbor[1], t2, t});
    SetNeighbors(*t2, {t->Neighbor[2], t, t1});
    Relink(t->Neighbor[1], t, t1);
    Relink(t->Neighbor[2], t, t2);
    t->Vertex[2] = v;
    SetNeighbors(*t, {t->Neighbor[0], t1, t2});
    return true;
}

// What a new vertex has covered. It stays in the tables while edges are pending, since these are sorted by index.
struct Covered {
    std::vector<Triangle*> triangles;
    std::vector<MeshVertex*> vertices;
};

// If an end of the edge has only three triangles, t grows to replace them all, and the edge of t with that number is
// then the one that isn't at the opposite corner.
bool TakeOutEndOfThree(Triangle& t, int edge, PendingEdges& pending, Covered& covered) {
    Triangle* const behind = t.Neighbor[edge];
    MeshVertex* const far = VertexBehind(t, edge);
    for (const auto& [corner, side] : {std::pair(edge, PreviousCorner(edge)), {NextCorner(edge), NextCorner(edge)}}) {
        if (VertexBehind(t, side) != far) continue;
        MeshVertex* const end = t.Vertex[corner];
        for (const auto& [gone, across] : {std::pair(behind, edge), {t.Neighbor[side], side}}) {
            Triangle* const outer = gone->Neighbor[NextCorner(gone->FindVertexIndex(end))];
            t.Neighbor[across] = outer;
            Relink(outer, gone, &t);
            SetNeighbors(*gone, {});
            Forget(gone, pending);
            covered.triangles.push_back(gone);
        }
        t.Vertex[corner] = far;
        for (MeshVertex* const v : t.Vertex) v->TriUsing = &t;
        covered.vertices.push_back(end);
        return true;
    }
    return false;
}

void Delete(const Covered& covered, MeshExt& hull, std::vector<unsigned>& changed) {
    if (covered.triangles.empty()) return;
    for (Triangle* const t : covered.triangles) {
        changed.push_back(t->TableIndex);  // the last triangle moves here
        hull.DeleteTriangle(t);
    }
    for (MeshVertex* const v : covered.vertices) hull.DeleteVertex(v);
    std::erase_if(changed, [&](unsigned i) { return i >= hull.GetTriangleCount(); });
}

// Of the triangles (a, b, c) and (b, a, d): the diagonal from d to c.
bool IsFlippedEdgeConvex(const Triangle& t, int edge, const Triangle& neighbour, int neighborEdge) {
    return Orient(t.Corner(edge), neighbour.Corner(PreviousCorner(neighborEdge)), t.Corner(PreviousCorner(edge)),
                  t.Corner(NextCorner(edge))) < 0;
}

}  // namespace

Mesh Init3DConvexHull(const PointCloud& cloud) {
    MeshExt hull;
    if (cloud.GetPointCount() < 4) return hull;
    const auto addVertex = [&](const GPointDouble& p) { return hull.AddVertex(new MeshVertex(p.x, p.y, p.z)); };
    GPointDouble centre;
    const double leastHeight = LeastHeight(cloud.Convert());
    const Seeds seeds = ChooseSeeds(cloud.Convert(), leastHeight, centre);
    std::array<MeshVertex*, 3> v{addVertex(seeds[0]), addVertex(seeds[1]), addVertex(seeds[2])};
    if (!(AreaOf(seeds) > leastHeight * leastHeight)) return hull;

    Triangle& base = *hull.AddTriangle(new Triangle(v[0], v[2], v[1]));
    const GVector3 up = NormalOf(base);
    const GPointDouble lowest = Highest(cloud.Convert(), -up), highest = Highest(cloud.Convert(), up);
    if (!(Dot(centre - lowest, up) > leastHeight || Dot(highest - centre, up) > leastHeight)) return hull;

    // The base may be a face of the hull already, with the whole cloud on one side.
    const double depth = Dot(seeds[0] - lowest, up);
    const GPointDouble& top = depth > leastHeight || depth >= Dot(highest - seeds[0], up) ? lowest : highest;
    const int side = SideOf(base, top);
    if (side == 0) return hull;
    if (side > 0) {
        std::swap(v[1], v[2]);
        std::swap(base.Vertex[1], base.Vertex[2]);
    }
    MeshVertex* const apex = addVertex(top);
    std::array<Triangle*, 3> sides;
    for (int i = 0; i < 3; ++i) sides[i] = hull.AddTriangle(new Triangle(v[i], v[NextCorner(i)], apex));
    SetNeighbors(base, {sides[2], sides[1], sides[0]});
    for (int i = 0; i < 3; ++i) SetNeighbors(*sides[i], {&base, sides[NextCorner(i)], sides[PreviousCorner(i)]});
    assert(CheckNeighborhood(hull));
    return hull;
}

int FindPointToAdd(const PointCloud& cloud, const Triangle* triangle, const Mesh& hull, GPointDouble& point) {
    return FindPointToAddBy(
        [&](const GVector3& up, GPointDouble& highest) { return cloud.Convert().GetHighestPoint(up, highest) == 0; },
        triangle, hull, point);
}

bool AddPointOnMesh(const GPointDouble& point, MeshExt& hull, int triangleIndex, std::vector<unsigned>& changed) {
    if (triangleIndex < 0 || unsigned(triangleIndex) >= hull.GetTriangleCount()) return false;
    PendingEdges pending;
    if (!InsertInTriangle(&hull.GetTriangle(triangleIndex), point, hull, pending, changed)) return false;
    const MeshVertex* const added = &hull.GetVertex(hull.GetVertexCount() - 1);

    // Each step takes away one of the old triangles, so this ends.
    Covered covered;
    while (!pending.empty()) {
        const auto [t, edge] = pending.extract(pending.begin()).value();
        // Edges at the new vertex may look reflex while its cone is incomplete; they come right by themselves.
        if (t->Vertex[PreviousCorner(edge)] != added || !IsReflex(*t, edge)) continue;
        Triangle* const behind = t->Neighbor[edge];
        if (TakeOutEndOfThree(*t, edge, pending, covered)) {
            pending.insert({t, edge});
            changed.push_back(t->TableIndex);
        } else if (IsFlipValid(*t, edge) && FlipEdge(hull, t, edge, pending)) {
            changed.insert(changed.end(), {t->TableIndex, behind->TableIndex});
        }
    }
    Delete(covered, hull, changed);
    assert(
        std::ranges::all_of(changed, [&](unsigned i) { return Data::Surface::DoLinksLeadBack(hull.GetTriangle(i)); }));
    return true;
}

bool InsertInTriangle(Triangle* triangle, const GPointDouble& point, MeshExt& hull, PendingEdges& pending,
                      std::vector<unsigned>& changed) {
    if (!SplitTriangleAtPoint(hull, triangle, point)) return false;
    NoteSplit({triangle, triangle->Neighbor[1], triangle->Neighbor[2]}, pending, changed);
    return true;
}

bool InsertOnEdge(Triangle* triangle, const GPointDouble& point, int edge, MeshExt& hull, PendingEdges& pending,
                  std::vector<unsigned>& changed) {
    Triangle* const neighbour = triangle ? triangle->Neighbor[edge] : nullptr;
    if (!neighbour) return false;
    const auto [a, b] = TriangleToolbox::InsertOnEdge(hull, triangle, point, unsigned(edge));
    if (!a || !b) return false;
    NoteSplit({triangle, neighbour, a, b}, pending, changed);
    return true;
}

bool FlipEdge(Mesh& hull, Triangle* triangle, int edge, PendingEdges& pending) {
    const int other = triangle ? EdgeInNeighbor(*triangle, edge) : -1;
    if (other < 0) return false;
    Triangle* const neighbour = triangle->Neighbor[edge];
    if (!hull.Convert().FlipEdge(*triangle, edge)) return false;
    for (const auto& [t, e] : {TriangleEdge(triangle, edge), TriangleEdge(neighbour, other)}) {
        Forget(t, pending);
        pending.insert({{t, e}, {t, PreviousCorner(e)}});
    }
    return true;
}

bool NeedToFlipEdge(const Triangle& triangle, int edge) {
    const MeshVertex* const behind = VertexBehind(triangle, edge);
    return behind && SideOf(triangle, behind->Position) >= 0;
}

bool IsFlipValid(const Triangle& triangle, int edge) {
    const int other = EdgeInNeighbor(triangle, edge);
    if (other < 0 || !IsFlippedEdgeConvex(triangle, edge, *triangle.Neighbor[edge], other)) return false;
    return !Data::Primitive::HasEdgeTo(triangle, triangle.Vertex[PreviousCorner(edge)], VertexBehind(triangle, edge));
}

bool IsProjectionValid(const GPointDouble& p, const GPointDouble& q, const Triangle* triangle) {
    return triangle && Dot((p - q).Normalized(), NormalOf(*triangle)) > 0.0;
}

bool CheckNeighborhood(const Mesh& mesh) {
    for (const Triangle* const t : mesh.GetTriangles())
        for (const Triangle* const neighbour : t->Neighbor)
            if (neighbour && std::ranges::count(neighbour->Neighbor, t) == 0) return false;
    return true;
}

bool IsConvexHullValid(const Mesh& hull) {
    if (!CheckNeighborhood(hull)) return false;
    for (const Triangle* const t : hull.GetTriangles())
        if (IsReflex(*t, 0) || IsReflex(*t, 1) || IsReflex(*t, 2)) return false;
    return true;
}

}  // namespace Details

namespace {

using ExitCode = ConvexHull3D::ExitCode;

// Finds the highest point along a direction, by a k-d tree with tight boxes around a few points each. On a round
// object, all boxes around the top reach above it, and the larger cubes of the cloud's octree hold many more points.
class HeightTree {
public:
    explicit HeightTree(const PointCloud& cloud) {
        for (const GPointDouble& p : cloud)
            if (p.IsValid()) m_Points.push_back(p);
        if (!m_Points.empty()) Divide(0, m_Points.size());
    }

    bool FindHighest(const GVector3& direction, GPointDouble& highest) const {
        Best best{direction};
        if (!m_Cells.empty()) Search(0, best);
        if (best.Point) highest = *best.Point;
        return best.Point != nullptr;
    }

private:
    static constexpr std::size_t MostInCell = 8;  // points: to look at so few is quicker than another level

    struct Cell {
        GPointDouble Low, High;
        std::size_t First, End;      // of its points
        std::size_t SecondHalf = 0;  // the first half is the next cell; 0: it isn't divided
    };
    struct Best {
        GVector3 Up;
        const GPointDouble* Point = nullptr;
        double Height = -std::numeric_limits<double>::infinity();
    };

    double HeightOf(const GPointDouble& p, const GVector3& up) const { return Dot(p - m_Points[0], up); }
    double HeightOf(const Cell& cell, const GVector3& up) const {
        const auto &low = cell.Low, &high = cell.High;
        return HeightOf({up.x > 0.0 ? high.x : low.x, up.y > 0.0 ? high.y : low.y, up.z > 0.0 ? high.z : low.z}, up);
    }

    std::size_t Divide(std::size_t first, std::size_t end) {
        const std::size_t index = m_Cells.size();
        GPointDouble low = m_Points[first], high = low;
        for (std::size_t i = first + 1; i < end; ++i) m_Points[i].BoundingBox_Update(low, high);
        m_Cells.push_back({low, high, first, end});
        if (end - first <= MostInCell) return index;
        const GVector3 sides = high - low;
        const int axis = sides.x >= std::max(sides.y, sides.z) ? 0 : sides.y >= sides.z ? 1 : 2;
        const std::size_t middle = (first + end) / 2;
        const auto at = [&](std::size_t i) { return m_Points.begin() + std::ptrdiff_t(i); };
        std::nth_element(at(first), at(middle), at(end),
                         [axis](const GPointDouble& a, const GPointDouble& b) { return a[axis] < b[axis]; });
        Divide(first, middle);
        const std::size_t second = Divide(middle, end);
        m_Cells[index].SecondHalf = second;
        return index;
    }

    void Search(std::size_t index, Best& best) const {
        const Cell& cell = m_Cells[index];
        if (cell.SecondHalf == 0) {
            for (std::size_t i = cell.First; i < cell.End; ++i)
                if (const double height = HeightOf(m_Points[i], best.Up); height > best.Height)
                    best.Point = &m_Points[i], best.Height = height;
            return;
        }
        std::pair<double, std::size_t> halves[2];
        for (int k = 0; k < 2; ++k) {
            const std::size_t half = k == 0 ? index + 1 : cell.SecondHalf;
            halves[k] = {HeightOf(m_Cells[half], best.Up), half};
        }
        if (halves[1].first > halves[0].first) std::swap(halves[0], halves[1]);
        for (const auto& [height, half] : halves)
            if (height > best.Height) Search(half, best);
    }

    std::vector<GPointDouble> m_Points;
    std::vector<Cell> m_Cells;
};

// Ends, since each point lies strictly outside the hull when it is added, and never again.
void Grow(MeshExt& hull, const PointCloud& cloud, Thermometer* progress) {
    constexpr unsigned MostWithoutTree = 2000;  // triangles
    const Data::Surface::MeshEdit edit(hull.Convert());
    std::deque<unsigned> waiting{0, 1, 2, 3};
    std::vector<bool> isWaiting(waiting.size(), true);
    std::vector<unsigned> changed;
    std::optional<HeightTree> tree;  // isn't worth while for most hulls
    while (!waiting.empty()) {
        Thermometer step(1.0 / (3.0 * double(waiting.size())), ThermoShare::OfRest, progress);
        General::ThermProgress(&step, 1).Progress(1, ProgressMode::Increment);

        const unsigned index = waiting.front();
        waiting.pop_front();
        isWaiting[index] = false;
        if (index >= hull.GetTriangleCount()) continue;

        if (!tree && hull.GetTriangleCount() > MostWithoutTree) tree.emplace(cloud);
        const auto findInTree = [&](const GVector3& up, GPointDouble& highest) {
            return tree->FindHighest(up, highest);
        };
        const Triangle& t = hull.GetTriangle(index);
        GPointDouble point;
        const int target = tree ? Details::FindPointToAddBy(findInTree, &t, hull, point)
                                : Details::FindPointToAdd(cloud, &t, hull, point);
        changed.clear();
        if (!Details::AddPointOnMesh(point, hull, target, changed)) continue;
        if (isWaiting.size() < hull.GetTriangleCount()) isWaiting.resize(hull.GetTriangleCount());
        for (const unsigned i : changed) {
            if (!isWaiting[i]) waiting.push_back(i);
            isWaiting[i] = true;
        }
    }
}

Result<ConvexHull3D::Output, ExitCode> Run(const ConvexHull3D::Input& iParam) {
    DebugTool::Dump().Cloud("ConvexHull3D_Cloud", iParam.InitialCloud);
    Thermometer progress(1.0, iParam.TheThermometer);
    if (!iParam.InitialCloud.HasSpaceTree()) return {{}, ExitCode::NoSpaceTree};

    MeshExt hull = Details::Init3DConvexHull(iParam.InitialCloud);
    if (hull.GetTriangleCount() < 4) return {{}, ExitCode::FlatCloud};
    DebugTool::Dump().Mesh("initialHull", hull);
    if (!Details::IsConvexHullValid(hull)) return {{}, ExitCode::FlatCloud};

    Grow(hull, iParam.InitialCloud, &progress);
    const bool isValid = Details::IsConvexHullValid(hull) && hull.IsManifold() == Mesh::ExitCodeManifold::Manifold;
    return {{hull}, isValid ? ExitCode::Success : ExitCode::InvalidHull};
}

}  // namespace

Result<ConvexHull3D::Output, ExitCode> ConvexHull3D::Compute(const Input& iParam) {
    KYL_TRACE(iParam.InitialCloud, iParam.TheThermometer);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction

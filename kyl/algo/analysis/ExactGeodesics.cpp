// Windows that travel over the triangles (Xin and Wang, "Improving Chen and Han's algorithm on the discrete geodesic
// problem", 2009). A window is a part of an edge that is seen, through a strip of unfolded triangles, from the last
// vertex where ways bend. It is carried across the next triangle, to one or both of the edges beyond. Windows and
// vertices are taken in the order of their distances, as in Dijkstra's search; so what was taken is exact.
//
// Shortest ways bend at the starts, at borders, and at vertices with an angle of more than a full turn. Windows that
// can't hold a shortest way are dropped: where a corner of the triangle offers a shorter one, or where another window
// reaches the far corner of the triangle sooner.
#include "kyl/algo/analysis/ExactGeodesics_internal.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <numbers>
#include <queue>
#include <unordered_map>

#include "kyl/algo/analysis/GeodesicDistance.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Algo::Analysis {

using namespace Data::Primitive;

namespace {

constexpr double Unreached = GeodesicDistance::UnreachedDistance;
constexpr double Rounding = 1e-9;  // of lengths, after thousands of triangles

// How far ways may be off after these, as coordinates are rounded.
double DriftOn(const Mesh& mesh) {
    const GBBox box = mesh.ComputeBoundingBox();
    return 1e-14 * std::max(GVector3(box.GetLowerPt()).MaxAbs(), GVector3(box.GetUpperPt()).MaxAbs());
}

// On the edge by which ways enter a triangle. The edge runs along the x axis from its first vertex, and the triangle
// lies above it. What the ways come from lies below.
struct Window {
    const Triangle* Into;
    int Edge;
    std::uint32_t Start;
    double From, To;      // along the edge
    double X, Depth;      // where the ways come from: a vertex where they bend, unfolded
    double Before = 0.0;  // the way to it

    double DistanceTo(double x, double y) const { return Before + std::hypot(x - X, y + Depth); }
    double Nearest() const { return DistanceTo(std::clamp(X, From, To), 0.0); }
};

class Search {
public:
    explicit Search(const Mesh& mesh)
        : m_Mesh(mesh), m_Drift(DriftOn(mesh)), m_Triangles(mesh.GetVertexCount(), [&](const auto& add) {
              for (const Triangle* const t : mesh.GetTriangles())
                  for (const MeshVertex* const v : t->Vertex) add(v->TableIndex, t->TableIndex);
          }) {
        m_Found.Distances.assign(mesh.GetVertexCount(), Unreached);
        m_Found.Starts.assign(mesh.GetVertexCount(), GeodesicDistance::UnreachedMark);
    }

    ExactGeodesics Run(const std::vector<std::uint32_t>& starts, std::size_t effort) && {
        for (const std::uint32_t start : starts) Offer(start, 0.0, start);
        while (m_Windows.size() < effort && NextDistance() < Unreached) {
            if (!m_WaitingVertices.empty() && m_WaitingVertices.top().first == NextDistance()) {
                const auto [distance, vertex] = m_WaitingVertices.top();
                m_WaitingVertices.pop();
                if (distance == m_Found.Distances[vertex]) Leave(vertex);
            } else {
                const Window window = m_Windows[m_WaitingWindows.top().second];
                m_WaitingWindows.pop();
                Carry(window);
            }
        }
        const double next = NextDistance();
        m_Found.Reach = next < Unreached ? next : std::numeric_limits<double>::infinity();
        return std::move(m_Found);
    }

private:
    using Waiting = std::pair<double, std::uint32_t>;  // by distance
    using Queue = std::priority_queue<Waiting, std::vector<Waiting>, std::greater<>>;

    // What first came through an edge to the corner on the other side.
    struct Split {
        double Distance = Unreached;
        double Crossing = 0.0;  // on the edge
    };

    double NextDistance() const {
        return std::min(m_WaitingVertices.empty() ? Unreached : m_WaitingVertices.top().first,
                        m_WaitingWindows.empty() ? Unreached : m_WaitingWindows.top().first);
    }

    void Offer(std::uint32_t vertex, double distance, std::uint32_t start) {
        if (!(distance < m_Found.Distances[vertex])) return;
        m_Found.Distances[vertex] = distance, m_Found.Starts[vertex] = start;
        m_WaitingVertices.emplace(distance, vertex);
    }

    void Add(const Window& window) {
        if (!(window.From < window.To)) return;
        m_WaitingWindows.emplace(window.Nearest(), std::uint32_t(m_Windows.size()));
        m_Windows.push_back(window);
    }

    // ---- From a vertex

    void Leave(std::uint32_t vertex) {
        const MeshVertex& v = m_Mesh.GetVertex(vertex);
        const double distance = m_Found.Distances[vertex];
        const std::uint32_t start = m_Found.Starts[vertex];
        const bool doWaysBend = distance == 0.0 || MayWaysBendAt(v);
        for (const std::uint32_t i : m_Triangles[vertex]) {
            const Triangle& t = *m_Mesh.GetTriangles()[i];
            const int corner = t.FindVertexIndex(&v), opposite = NextCorner(corner);
            const MeshVertex &a = *t.Vertex[opposite], &b = *t.Vertex[PreviousCorner(corner)];
            const double toA = (a.Position - v.Position).Length(), toB = (b.Position - v.Position).Length();
            Offer(a.TableIndex, distance + toA, start);
            Offer(b.TableIndex, distance + toB, start);
            if (!doWaysBend || !t.Neighbor[opposite]) continue;
            // The neighbour runs through the edge the other way, from b to a.
            const GVector3 edge = a.Position - b.Position;
            const double width = edge.Length(), x = Dot(v.Position - b.Position, edge) / width;
            if (distance + toA > (1.0 + Rounding) * (m_Found.Distances[b.TableIndex] + width) ||
                distance + toB > (1.0 + Rounding) * (m_Found.Distances[a.TableIndex] + width))
                continue;
            Add({t.Neighbor[opposite], t.Neighbor[opposite]->GetEdge(&b, &a), start, 0.0, width, x,
                 std::sqrt(std::max(0.0, (toB - x) * (toB + x))), distance});
        }
    }

    bool MayWaysBendAt(const MeshVertex& v) const {
        double angle = 0.0;
        std::size_t count = 0;
        const auto state = WalkFan(v.TriUsing, &v, [&](const Triangle& t, int corner) {
            const GVector3 a = t.Corner(NextCorner(corner)) - v.Position,
                           b = t.Corner(PreviousCorner(corner)) - v.Position;
            angle += std::atan2(Cross(a, b).Length(), Dot(a, b));
            ++count;
        });
        return state != TriangleFanCursor::State::Inside || angle > 2.0 * std::numbers::pi + Rounding ||
               count != m_Triangles[v.TableIndex].size();  // several fans touch
    }

    // ---- Across a triangle

    void Carry(const Window& window) {
        const Triangle& t = *window.Into;
        const MeshVertex& apex = *t.Vertex[PreviousCorner(window.Edge)];
        const GVector3 edge = t.Corner(NextCorner(window.Edge)) - t.Corner(window.Edge),
                       toApex = apex.Position - t.Corner(window.Edge);
        const double width = edge.Length(), x = Dot(toApex, edge) / width, y = Cross(edge, toApex).Length() / width;
        if (!(y + window.Depth > 0.0)) return;

        const double crossing = window.X + (x - window.X) * window.Depth / (y + window.Depth);
        const double tolerance = Rounding * width;
        bool doesGoLeft = window.From + tolerance < crossing, doesGoRight = crossing < window.To - tolerance;
        // A way to the apex itself may seem to pass beside all windows.
        const double reach = tolerance + m_Drift;
        if (window.From - reach <= crossing && crossing <= window.To + reach) {
            const double distance = window.DistanceTo(x, y);
            Offer(apex.TableIndex, distance, window.Start);
            // Ways that reach the apex later, and cross those that reach it sooner, needn't go on.
            Split& split = m_Splits[3 * std::uint64_t(t.TableIndex) + std::uint64_t(window.Edge)];
            if (distance < split.Distance)
                split = {distance, crossing};
            else if (doesGoLeft && doesGoRight && std::abs(crossing - split.Crossing) > tolerance)
                (crossing < split.Crossing ? doesGoRight : doesGoLeft) = false;
        }
        if (doesGoLeft) GoOn(window, Side::Left, {width, x, y}, std::min(window.To, crossing));
        if (doesGoRight) GoOn(window, Side::Right, {width, x, y}, std::max(window.From, crossing));
    }

    enum class Side : std::uint8_t { Left, Right };
    struct Shape {  // of the triangle: the length of the edge, and the place of the apex
        double Width, X, Y;
    };

    // To the edge on one side. All is turned so that the left one is meant: from the near end of the edge to the apex.
    void GoOn(const Window& window, Side side, const Shape& shape, double inner) {
        const Triangle& t = *window.Into;
        const bool isLeft = side == Side::Left;
        const int edge = isLeft ? PreviousCorner(window.Edge) : NextCorner(window.Edge);
        const Triangle* const next = t.Neighbor[edge];
        if (!next) return;
        const auto turned = [&](double x) { return isLeft ? x : shape.Width - x; };
        const double apexX = turned(shape.X), sourceX = turned(window.X), length = std::hypot(apexX, shape.Y);
        if (!(length > 0.0)) return;
        const double alongX = apexX / length, alongY = shape.Y / length;
        const auto carried = [&](double x) {  // from the edge of the window along the way through it
            const double steepness = alongX * window.Depth - alongY * (x - sourceX);
            return steepness > 0.0 ? std::min(length, window.Depth * x / steepness) : length;
        };
        const double low = carried(turned(isLeft ? window.From : window.To)), high = carried(turned(inner));

        const auto distanceTo = [&](double place) {
            return window.Before + std::hypot(place * alongX - sourceX, place * alongY + window.Depth);
        };
        const auto distanceOf = [&](int corner) { return m_Found.Distances[t.Vertex[corner]->TableIndex]; };
        const int near = isLeft ? window.Edge : NextCorner(window.Edge),
                  far = isLeft ? NextCorner(window.Edge) : window.Edge;
        const double farToLow = std::hypot(low * alongX - shape.Width, low * alongY);
        if (distanceTo(high) > (1.0 + Rounding) * (distanceOf(near) + high) ||
            distanceTo(low) > (1.0 + Rounding) * (distanceOf(PreviousCorner(window.Edge)) + length - low) ||
            distanceTo(low) > (1.0 + Rounding) * (distanceOf(far) + farToLow))
            return;

        // The next triangle runs through the left edge upwards, and through the right one downwards.
        const double x = sourceX * alongX - window.Depth * alongY,
                     depth = std::abs(sourceX * alongY + window.Depth * alongX);
        const int entry = next->GetEdge(t.Vertex[edge], t.Vertex[NextCorner(edge)]);
        if (isLeft)
            Add({next, entry, window.Start, low, high, x, depth, window.Before});
        else
            Add({next, entry, window.Start, length - high, length - low, length - x, depth, window.Before});
    }

    const Mesh& m_Mesh;
    const double m_Drift;
    const Collection::PackedLists<std::uint32_t, std::uint32_t> m_Triangles;  // by vertex
    std::unordered_map<std::uint64_t, Split> m_Splits;  // by edge, three for each triangle; few are ever met
    std::vector<Window> m_Windows;
    Queue m_WaitingWindows, m_WaitingVertices;
    ExactGeodesics m_Found;
};

}  // namespace

ExactGeodesics FindExactGeodesics(const Mesh& mesh, const std::vector<std::uint32_t>& starts, std::size_t effort) {
    return Search(mesh).Run(starts, effort);
}

}  // namespace kyl::Algo::Analysis

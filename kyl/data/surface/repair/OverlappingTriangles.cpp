// A border winds around a place as many times as triangles lie there that face the viewer, less those that are turned
// away. So if the border doesn't cross itself, and has nothing on its outer side, there is one layer everywhere but
// where turned triangles lie, and only these and what they overlap is left.
#include "kyl/data/surface/repair/OverlappingTriangles_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/repair/FanTree_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/geometry/Predicates.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Data::Surface::Details {

using Math::Algebra::Matrix3x3;
using Math::Algebra::Point2D;
using Math::Utility::Predicates::Orient;
using Multithread::Indices;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using TriangleList = std::vector<std::uint32_t>;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr std::size_t FacingPerTurned = 16;  // in terrain, at least

class View {
public:
    explicit View(const GVector3& towardsViewer) : m_Up(towardsViewer) {
        constexpr double Cosine = 0.8, Sine = 0.6;  // turned, since many borders run along the axes
        Matrix3x3 frame;
        frame.InitLandmarkZ(towardsViewer);
        m_X = Cosine * frame.Row(0) + Sine * frame.Row(1);
        m_Y = Cosine * frame.Row(1) - Sine * frame.Row(0);
    }
    Point2D operator()(const GPointDouble& p) const { return {Dot(m_X, GVector3(p)), Dot(m_Y, GVector3(p))}; }

    // Neither from behind nor edge-on. Needles have no side.
    bool IsFacedBy(const Triangle& t, double accuracy) const {
        constexpr double LeastCosine = 0.1;
        const GVector3 a = t.Corner(1) - t.Corner(0), b = t.Corner(2) - t.Corner(0), normal = Cross(a, b);
        const double size = normal.Length();
        if (size > 0.0 && Dot(normal, m_Up) >= LeastCosine * size) return true;
        const double longest = std::max({a.SquareLength(), b.SquareLength(), (b - a).SquareLength()});
        return size <= accuracy * std::sqrt(longest);
    }

private:
    GVector3 m_Up, m_X, m_Y;
};

GBBox BoxAround(std::initializer_list<Point2D> points) {
    GBBox box;
    for (const Point2D& p : points) box.Update(GPointDouble(p.x, p.y, 0.0));
    return box;
}

struct Image {
    std::array<Point2D, 3> Corners;

    Image(const View& view, const Triangle& t) : Corners{view(t.Corner(0)), view(t.Corner(1)), view(t.Corner(2))} {}

    GBBox Box() const { return BoxAround({Corners[0], Corners[1], Corners[2]}); }
    bool Overlaps(const Image& other) const { return !HasEdgeBefore(other) && !other.HasEdgeBefore(*this); }

private:
    bool HasEdgeBefore(const Image& other) const {
        for (int k = 0; k < 3; ++k) {
            const Point2D &a = Corners[std::size_t(k)], &b = Corners[std::size_t(NextCorner(k))];
            const int inside = Orient(a, b, Corners[std::size_t(PreviousCorner(k))]);
            const auto isBeyond = [&](const Point2D& p) { return Orient(a, b, p) != inside; };
            if (inside != 0 && std::ranges::all_of(other.Corners, isBeyond)) return true;
        }
        return false;
    }
};

struct BorderEdge {  // has its triangle on the left, if that faces the viewer
    std::uint32_t From, To;
    Point2D Start, End;
};

// Whether they meet anywhere but in a common vertex.
bool DoTouch(const BorderEdge& a, const BorderEdge& b) {
    const auto doOverlap = [](const Point2D& common, const Point2D& p, const Point2D& q) {
        return Orient(common, p, q) == 0 &&
               (p.x - common.x) * (q.x - common.x) + (p.y - common.y) * (q.y - common.y) >= 0.0;
    };
    if (a.From == b.From) return doOverlap(a.Start, a.End, b.End);
    if (a.From == b.To) return doOverlap(a.Start, a.End, b.Start);
    if (a.To == b.From) return doOverlap(a.End, a.Start, b.End);
    if (a.To == b.To) return doOverlap(a.End, a.Start, b.Start);
    const auto hasOnOneSide = [](const BorderEdge& edge, const BorderEdge& other) {
        return Orient(edge.Start, edge.End, other.Start) * Orient(edge.Start, edge.End, other.End) > 0;
    };
    return !hasOnOneSide(a, b) && !hasOnOneSide(b, a);
}

class Border {
public:
    explicit Border(std::vector<BorderEdge> edges)
        : m_Edges(std::move(edges)), m_Tree(NumbersOf(m_Edges), [this](std::uint32_t i) { return BoxOf(i); }) {}

    bool CrossesItself() const {
        return IsAny([this](std::uint32_t i) {
            return m_Tree.MeetsAny(
                BoxOf(i), [&](std::uint32_t other) { return other < i && DoTouch(m_Edges[i], m_Edges[other]); });
        });
    }

    // It is enough to ask once for all edges that follow each other, but where several borders meet in a vertex.
    bool HasLayerOutside(std::size_t vertexCount) const {
        constexpr std::uint32_t None = ~0u, Several = None - 1;
        const auto count = std::uint32_t(m_Edges.size());
        TriangleList leaving(vertexCount, None);
        for (std::uint32_t i = 0; i < count; ++i) {
            std::uint32_t& edge = leaving[m_Edges[i].From];
            edge = edge == None ? i : Several;
        }
        Collection::DisjointSets runs(count);
        for (std::uint32_t i = 0; i < count; ++i)
            if (const std::uint32_t next = leaving[m_Edges[i].To]; next < Several) runs.unite_lock_free(i, next);
        return IsAny([&](std::uint32_t i) { return runs.find(i) == i && CountLayersOutside(i) != 0; });
    }

private:
    static TriangleList NumbersOf(const std::vector<BorderEdge>& edges) {
        TriangleList numbers(edges.size());
        std::iota(numbers.begin(), numbers.end(), 0u);
        return numbers;
    }
    GBBox BoxOf(std::uint32_t i) const { return BoxAround({m_Edges[i].Start, m_Edges[i].End}); }

    template <class Test>
    bool IsAny(const Test& test) const {
        return TBBHelper::BreakableParallelForRange(Indices(m_Edges),
                                                    [&](const auto& chunk) -> std::optional<bool> {
                                                        for (const std::size_t i : chunk)
                                                            if (test(std::uint32_t(i))) return true;
                                                        return {};
                                                    })
            .has_value();
    }

    // How often the border winds around a place just right of the edge's middle: by its crossings with a ray from there
    // to the right.
    int CountLayersOutside(std::uint32_t edge) const {
        const BorderEdge& own = m_Edges[edge];
        const Point2D from{0.5 * (own.Start.x + own.End.x), 0.5 * (own.Start.y + own.End.y)};
        const auto sideOf = [&from](const BorderEdge& e) { return (e.End.y > from.y) - (e.Start.y > from.y); };
        if (sideOf(own) == 0) return -1;  // as flat as the ray: no one can tell
        int count = std::min(sideOf(own), 0);
        const auto isOnRay = [&from](const GBBox& box) {
            return box.GetUpperPt().x >= from.x && box.GetLowerPt().y <= from.y && box.GetUpperPt().y >= from.y;
        };
        m_Tree.ForEachWhere(isOnRay, [&](std::uint32_t i) {
            const int side = sideOf(m_Edges[i]);
            if (i != edge && side != 0 && Orient(m_Edges[i].Start, m_Edges[i].End, from) == side) count += side;
        });
        return count;
    }

    std::vector<BorderEdge> m_Edges;
    BoxTree m_Tree;
};

class SeenSurface {
public:
    SeenSurface(const MeshCore& mesh, const TriangleList& triangles, Thermometer* progress)
        : m_Mesh(mesh), m_IsHere(mesh.Triangles.size()), m_OnlyForStop(0.0, progress) {
        GBBox box;
        for (const std::uint32_t i : triangles) {
            if (!Partition::Octree3D::TriangleTree::IsUsable(mesh.Triangles[i])) continue;
            m_IsHere[i] = true;
            m_Triangles.push_back(i);
            for (const MeshVertex* const v : mesh.Triangles[i]->Vertex) box.Update(v->Position);
        }
        m_Accuracy = Math::Utility::AccuracyWithin(box.GetDiagonalLength(), box.GetCenter());
    }

    std::optional<TriangleList> FindOverlapping(const GVector3& towardsViewer) const {
        const View view(towardsViewer);
        TriangleList turned = FindWhere([&](const Triangle& t) { return !view.IsFacedBy(t, m_Accuracy); });
        if (turned.size() > m_Triangles.size() / FacingPerTurned) return {};
        const Border border(FindBorder(view));
        ThrowIfStopped(&m_OnlyForStop);
        if (border.CrossesItself() || border.HasLayerOutside(m_Mesh.Vertices.size())) return {};
        if (turned.empty()) return turned;
        return turned.size() < Many ? FindOverlapped(view, turned) : FindOverlappedByMany(view, turned);
    }

private:
    static constexpr std::size_t Many = 256;  // to compare fewer with all triangles takes no time

    TriangleList FindOverlapped(const View& view, const TriangleList& turned) const {
        const auto imageOf = [&](std::uint32_t i) { return Image(view, *m_Mesh.Triangles[i]); };
        const BoxTree tree(turned, [&](std::uint32_t i) { return imageOf(i).Box(); });
        return FindWhere([&](const Triangle& t) {
            const Image image(view, t);
            return tree.MeetsAny(image.Box(),
                                 [&](std::uint32_t i) { return i == t.TableIndex || imageOf(i).Overlaps(image); });
        });
    }

    // They may be slivers around one vertex, whose boxes all meet.
    TriangleList FindOverlappedByMany(const View& view, const TriangleList& turned) const {
        MeshShape seen(m_Mesh);
        for (GPointDouble& p : seen.Places) {
            const Point2D image = view(p);
            p = GPointDouble(image.x, image.y, 0.0);
        }
        std::vector<char> isTurned(m_Mesh.Triangles.size());
        for (const std::uint32_t i : turned) isTurned[i] = true;
        const FanTree tree(seen, turned);
        return FindWhere([&](const Triangle& t) {
            bool isFound = isTurned[t.TableIndex];
            if (isFound) return true;
            const Image image(view, t);
            tree.ForEach(SliverTree::Wanted::Near, t.TableIndex, [&](std::uint32_t i) {
                isFound = Image(view, *m_Mesh.Triangles[i]).Overlaps(image);
                return !isFound;
            });
            return isFound;
        });
    }

    template <class Test>
    TriangleList FindWhere(const Test& test) const {
        std::vector<char> isFound(m_Triangles.size());
        TBBHelper::ParallelForEach(
            Indices(m_Triangles), [&](std::size_t i) { isFound[i] = test(*m_Mesh.Triangles[m_Triangles[i]]); },
            &m_OnlyForStop);
        TriangleList found;
        for (std::size_t i = 0; i < isFound.size(); ++i)
            if (isFound[i]) found.push_back(m_Triangles[i]);
        return found;
    }

    bool GoesOnBeyond(const Triangle& t, int edge) const {
        const Triangle* const n = t.Neighbor[edge];
        if (!m_Mesh.Triangles.IsPresent(n) || !m_IsHere[n->TableIndex]) return false;
        const int back = EdgeBack(t, edge);
        return back >= 0 && n->Vertex[back] != t.Vertex[edge];
    }

    std::vector<BorderEdge> FindBorder(const View& view) const {
        std::vector<BorderEdge> edges;
        for (const std::uint32_t i : m_Triangles) {
            const Triangle& t = *m_Mesh.Triangles[i];
            for (int k = 0; k < 3; ++k) {
                if (GoesOnBeyond(t, k)) continue;
                const MeshVertex *const from = t.Vertex[k], *const to = t.Vertex[NextCorner(k)];
                edges.push_back({from->TableIndex, to->TableIndex, view(from->Position), view(to->Position)});
            }
        }
        return edges;
    }

    const MeshCore& m_Mesh;
    TriangleList m_Triangles;
    std::vector<char> m_IsHere;
    double m_Accuracy = 0.0;
    mutable Thermometer m_OnlyForStop;
};

// The mean normal, if nearly all face that way. Some triangles tell as well as all.
std::optional<GVector3> FindFacing(const MeshCore& mesh, const TriangleList& triangles) {
    constexpr std::size_t MostAsked = 1000;  // about
    std::vector<GVector3> normals;
    for (std::size_t i = 0; i < triangles.size(); i += triangles.size() / MostAsked + 1)
        if (Partition::Octree3D::TriangleTree::IsUsable(mesh.Triangles[triangles[i]]))
            normals.push_back(mesh.Triangles[triangles[i]]->GetNormal(0));
    const GVector3 sum = std::accumulate(normals.begin(), normals.end(), GVector3());
    const auto isTurned = [&sum](const GVector3& normal) { return Dot(normal, sum) < 0.0; };
    if (!sum.IsValid() || std::size_t(std::ranges::count_if(normals, isTurned)) > 2 * normals.size() / FacingPerTurned)
        return {};
    return sum.Normalized();
}

}  // namespace

std::optional<TriangleList> FindOverlapping(const MeshCore& mesh, const TriangleList& triangles,
                                            Thermometer* onlyForStop) {
    const std::optional<GVector3> facing = FindFacing(mesh, triangles);
    if (!facing) return {};
    const SeenSurface surface(mesh, triangles, onlyForStop);
    GVector3 alongAxis;  // first from above, since terrain may be steep; but a scanned sheet may lean
    for (const std::size_t axis : {0, 1, 2})
        if (std::abs((*facing)[axis]) == facing->MaxAbs())
            alongAxis = {}, alongAxis[axis] = std::copysign(1.0, (*facing)[axis]);
    std::optional<TriangleList> overlapping = surface.FindOverlapping(alongAxis);
    return overlapping ? overlapping : surface.FindOverlapping(*facing);
}

bool IsOneLayer(const MeshCore& mesh, const GVector3& direction) {
    TriangleList all(mesh.Triangles.size());
    std::iota(all.begin(), all.end(), 0u);
    const std::optional<GVector3> facing = FindFacing(mesh, all);
    if (!facing) return false;
    const GVector3 view = direction.Normalized();
    const auto overlapping = SeenSurface(mesh, all, nullptr).FindOverlapping(Dot(view, *facing) < 0.0 ? -view : view);
    return overlapping && overlapping->empty();
}

}  // namespace kyl::Data::Surface::Details

// Moving the corners of a triangle moves each of its places by a mean of their moves. So both surfaces are near each
// other, both ways, where the corners have moved little, or only within the planes of their former triangles: they
// slid. That tells for most triangles. On the others, places are measured; also where a corner has slid off a tip that
// is hardly larger than the distance.
#include "kyl/data/surface/repair/TakeBackDepartures_internal.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/data/surface/repair/Retreat_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/triangle/SliverTree_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Surface::Details {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;
using Primitive::NextCorner;
using Places = std::vector<GPointDouble>;

namespace {

constexpr int Divisions = 4;  // of the edges, for the places that are measured

// Calls visit(triangle) for the other triangles around a vertex until it returns true. It goes both ways at once, as
// the one that is wanted is mostly close by.
template <class Visit>
void WalkBothWays(const Triangle& t, const MeshVertex* v, const Visit& visit) {
    Primitive::TriangleFanCursor ahead(&t, v), behind = ahead;
    while (ahead.IsInside() || behind.IsInside()) {
        if (ahead.IsInside()) ahead.Forward();
        if (ahead.IsInside() && ahead.GetTriangle() == behind.GetTriangle()) return;
        if (ahead.IsInside() && visit(*ahead.GetTriangle())) return;
        if (behind.IsInside()) behind.Backward();
        if (behind.IsInside() && ahead.GetTriangle() == behind.GetTriangle()) return;
        if (behind.IsInside() && visit(*behind.GetTriangle())) return;
    }
}

bool IsNear(const Triangle& t, const GPointDouble& p, double squareDistance) {
    signed char where = 0;
    GVector3 normal;
    return t.SquareDistPtTri(p, where, normal, squareDistance) <= squareDistance;
}

// The triangles around vertices with thousands of them, once they were asked for. Any number of threads may ask.
class LargeFans {
public:
    // Whether any triangle is near a point, of those around a vertex of t that links lead to.
    bool HasAnyNear(const Triangle& t, const MeshVertex* v, const GPointDouble& p, double squareDistance) {
        const Fan& fan = FanOf(t, v);
        bool isFound = false;
        fan.Tree.ForEachNear(p, fan.Room, squareDistance, [&](std::span<const std::uint32_t> numbers) {
            isFound = isFound || std::ranges::any_of(numbers, [&](std::uint32_t i) {
                          return IsNear(*fan.Triangles[i], p, squareDistance);
                      });
            return isFound ? 0.0 : squareDistance;
        });
        return isFound;
    }
    void Clear() { m_Fans.clear(); }

private:
    struct Fan {
        std::vector<Triangle*> Triangles;  // by their indices
        Partition::Cell<3> Room;
        Partition::Octree3D::SliverTree Tree;

        explicit Fan(std::vector<Triangle*> triangles)
            : Triangles(std::move(triangles)), Room(RoomOf(Triangles)), Tree(Triangles, Room) {}
        bool Holds(const Triangle& t) const {
            return std::ranges::binary_search(Triangles, t.TableIndex, {}, &Triangle::TableIndex);
        }
        static Partition::Cell<3> RoomOf(const std::vector<Triangle*>& triangles) {
            Primitive::GBBox box;
            for (const Triangle* const t : triangles)
                for (int k = 0; k < 3; ++k) box.Update(t->Corner(k));
            return {box.GetCenter(), 0.26 * box.GetMaxDimension()};  // a little larger
        }
    };

    const Fan& FanOf(const Triangle& t, const MeshVertex* v) {
        const std::lock_guard lock(m_Mutex);
        const auto [first, last] = m_Fans.equal_range(v);
        const auto known = std::find_if(first, last, [&t](const auto& each) { return each.second.Holds(t); });
        if (known != last) return known->second;
        std::vector<Triangle*> triangles{const_cast<Triangle*>(&t)};
        WalkBothWays(t, v, [&triangles](Triangle& each) { return triangles.push_back(&each), false; });
        std::ranges::sort(triangles, {}, &Triangle::TableIndex);
        return m_Fans.emplace(v, std::move(triangles))->second;
    }

    std::mutex m_Mutex;
    std::unordered_multimap<const MeshVertex*, Fan> m_Fans;
};

class Departures {
public:
    Departures(const MeshCore& mesh, const Places& former, const Mesh& surface, bool isFormerMesh, double distance)
        : m_Mesh(mesh),
          m_Former(former),
          m_Surface(surface),
          m_Search(CoreOf(surface).OptimStruct(MeshCore::Operation::Get, MeshCore::WaitMode::Wait)),
          m_IsFormerMesh(isFormerMesh),
          m_Distance(distance) {
        assert(m_Search);
    }

    // The indices of triangles that have departed, among those that may have.
    std::vector<std::uint32_t> Find(const std::vector<char>& mayHave) const {
        m_LargeFans.Clear();  // the mesh may have changed
        std::vector<char> has(m_Mesh.Triangles.size());
        ParallelForEach(Indices(has), [&](std::size_t i) { has[i] = mayHave[i] && HasDeparted(*m_Mesh.Triangles[i]); });
        return IndicesOf(has);
    }

    // Whether a corner has left the plane of any of its former triangles, or has slid off a tip.
    std::vector<char> FindSuspects() const {
        constexpr double Flat = 0.1;  // the sine of an angle
        const std::vector<char> hasLeftAll = FindThoseThatLeaveAll();
        std::vector<std::array<char, 3>> leavesPlane(m_Mesh.Triangles.size(), {0, 0, 0});
        ParallelForEach(Indices(leavesPlane), [&](std::size_t i) {
            const Triangle& t = *m_Mesh.Triangles[i];
            const GVector3 normal(FormerCorner(t, 0), FormerCorner(t, 1), FormerCorner(t, 2), true);
            for (int k = 0; k < 3; ++k) {
                const GVector3 move = t.Corner(k) - FormerCorner(t, k);
                if (move.SquareLength() <= m_Distance * m_Distance) continue;
                const double height = std::abs(Dot(normal, move));
                const bool hasSlid = height <= m_Distance && normal.SquareLength() > 0.0;
                // On a flat sheet, others cover its former place.
                const bool isAtTip = height > Flat * move.Length() || hasLeftAll[t.Vertex[k]->TableIndex];
                leavesPlane[i][std::size_t(k)] =
                    !hasSlid || (m_IsFormerMesh && isAtTip && !IsNearTriangles(FormerCorner(t, k), t));
            }
        });
        return FindAround([&](const Triangle& t, int k) { return leavesPlane[t.TableIndex][std::size_t(k)] != 0; });
    }

    // Triangles with a vertex that is marked(triangle, corner) in any of its triangles.
    template <class IsMarked>
    std::vector<char> FindAround(const IsMarked& isMarked) const {
        std::vector<char> marks(m_Mesh.Vertices.size());
        for (const Triangle* const t : m_Mesh.Triangles)
            for (int k = 0; k < 3; ++k)
                if (isMarked(*t, k)) marks[t->Vertex[k]->TableIndex] = true;
        std::vector<char> around(m_Mesh.Triangles.size());
        ParallelForEach(Indices(around), [&](std::size_t i) {
            around[i] = std::ranges::any_of(m_Mesh.Triangles[i]->Vertex,
                                            [&](const MeshVertex* v) { return marks[v->TableIndex]; });
        });
        return around;
    }

private:
    static std::vector<std::uint32_t> IndicesOf(const std::vector<char>& chosen) {
        std::vector<std::uint32_t> indices;
        for (std::uint32_t i = 0; i < chosen.size(); ++i)
            if (chosen[i]) indices.push_back(i);
        return indices;
    }
    // Vertices that have moved the way on which all their neighbours lay, as down from the tip of a needle, however
    // slender it is. Where a sheet ends, its corners may slide.
    std::vector<char> FindThoseThatLeaveAll() const {
        std::vector<char> leavesAll(m_Mesh.Vertices.size(), true);
        for (const Triangle* const t : m_Mesh.Triangles)
            for (const int k : {0, 1, 2}) {
                const std::uint32_t from = t->Vertex[k]->TableIndex, to = t->Vertex[NextCorner(k)]->TableIndex;
                const GVector3 edge = m_Former[to] - m_Former[from];
                const auto goesAlong = [&](std::uint32_t v) { return m_Mesh.Vertices[v]->Position - m_Former[v]; };
                if (!t->Neighbor[k] || Dot(goesAlong(from), edge) <= 0.0) leavesAll[from] = false;
                if (!t->Neighbor[k] || Dot(goesAlong(to), edge) >= 0.0) leavesAll[to] = false;
            }
        return leavesAll;
    }
    const GPointDouble& FormerCorner(const Triangle& t, int k) const { return m_Former[t.Vertex[k]->TableIndex]; }

    bool HasDeparted(const Triangle& t) const {
        const auto placeIn = [](const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, int i, int j) {
            return a + (b - a) * (double(i) / Divisions) + (c - a) * (double(j) / Divisions);
        };
        for (int i = 0; i <= Divisions; ++i) {
            for (int j = 0; i + j <= Divisions; ++j) {
                const GPointDouble now = placeIn(t.Corner(0), t.Corner(1), t.Corner(2), i, j);
                const GPointDouble before = placeIn(FormerCorner(t, 0), FormerCorner(t, 1), FormerCorner(t, 2), i, j);
                if ((now - before).SquareLength() <= m_Distance * m_Distance) continue;
                const bool isFar =
                    !IsNearSurface(now) && (m_IsFormerMesh || DistanceToSurface(now) > DistanceToSurface(before));
                if (isFar || (m_IsFormerMesh && !IsNearTriangles(before, t))) return true;
            }
        }
        return false;
    }
    bool IsNearSurface(const GPointDouble& p) const {
        int where = 0;
        double square = 0.0;
        return m_Search->GetTriangle(p, m_Distance * m_Distance, where, square, m_Distance, nullptr, 0.0) != nullptr;
    }
    double DistanceToSurface(const GPointDouble& p) const {
        using Algo::Projection::ProjectPointOnMesh;
        const auto [foot, code] = ProjectPointOnMesh::Compute({.Mesh = m_Surface, .PointToProject = p});
        return code == ProjectPointOnMesh::ExitCode::Success ? (foot.ProjectedPoint - p).Length() : 0.0;
    }
    // Among a triangle and those around its corners, beyond which smoothing doesn't push it.
    bool IsNearTriangles(const GPointDouble& p, const Triangle& t) const {
        const double limit = m_Distance * m_Distance;
        return IsNear(t, p, limit) ||
               std::ranges::any_of(t.Vertex, [&](const MeshVertex* v) { return IsNearFan(p, t, v); });
    }
    bool IsNearFan(const GPointDouble& p, const Triangle& t, const MeshVertex* v) const {
        constexpr int LongestWalk = 200;
        const double limit = m_Distance * m_Distance;
        bool isFound = false;
        int steps = 0;
        WalkBothWays(t, v, [&](const Triangle& each) {
            isFound = IsNear(each, p, limit);
            return isFound || ++steps == LongestWalk;
        });
        return isFound || (steps == LongestWalk && m_LargeFans.HasAnyNear(t, v, p, limit));
    }

    const MeshCore& m_Mesh;
    const Places& m_Former;
    const Mesh& m_Surface;
    Primitive::TriangleSearchOctree* const m_Search;
    const bool m_IsFormerMesh;
    const double m_Distance;
    mutable LargeFans m_LargeFans;
};

}  // namespace

void TakeBackDepartures(MeshCore& mesh, const Places& formerPlaces, const Mesh& surface, bool isFormerMesh,
                        double distance, Thermometer* progress) {
    const Departures departures(mesh, formerPlaces, surface, isFormerMesh, distance);
    std::vector<char> suspects = departures.FindSuspects();
    std::vector<std::uint32_t> departed = departures.Find(suspects);
    if (departed.empty()) return;
    const MeshEdit edit(mesh);
    Retreat retreat(mesh, formerPlaces, /*leastShare=*/1.0 / 32.0);
    for (; !departed.empty(); departed = departures.Find(suspects)) {
        ThrowIfStopped(progress);
        bool hasMoved = false;
        for (const std::uint32_t t : departed) hasMoved |= retreat.StepBack(*mesh.Triangles[t]);
        if (!hasMoved) break;
        retreat.UnfoldTriangles();
        // The others are as they were when they were found near.
        const std::vector<bool> changed = retreat.TakeChangedVertices();
        suspects = departures.FindAround([&](const Triangle& t, int) {
            return std::ranges::any_of(t.Vertex, [&](const MeshVertex* v) { return changed[v->TableIndex]; });
        });
    }
    for (const Triangle* const t : mesh.Triangles)
        if (retreat.HasSteppedBack(*t))
            for (MeshVertex* const v : t->Vertex) v->ResetCompressedNormal();
    mesh.UpdateCompressedNormal(MeshCore::NormalUpdate::MissingVertices);
}

}  // namespace kyl::Data::Surface::Details

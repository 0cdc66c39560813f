// Triangles that cross each other stand together in some leaf of the search octree, so only those are paired. Of the
// pairs in a leaf nearly all are close by without crossing: their boxes, or the heights of one triangle's corners over
// the other one, tell so at a small part of the price of the exact answer.
//
// A pair may meet in several leaves. Its answer is the same in each, so repeats are dropped once all are sorted.
//
// Two triangles that share a segment may still only touch, if it lies on an edge of one. The surface then goes on in
// the triangle beyond that edge, or ends. So each surface has two wings at the segment, and they cross if their wings
// take turns around it.
#include <algorithm>
#include <array>
#include <atomic>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <numbers>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleIntersection.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/iS3_IntersectionTriTri.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/repair/DistinctGroups_internal.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
#include "kyl/data/surface/repair/NearbyPairs_internal.h"
#include "kyl/data/surface/repair/PartedTriangles_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableBits.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Surface {

using Partition::Octree3D::TriangleTree;
using Partition::Octree3D::VoxOctree3D;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Primitive::TriangleSearchOctree;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

using Crossings = std::vector<iS3_IntersectionTriTri>;

// Whether isWanted(triangles, cell) is true for any leaf that reaches into a box.
template <class IsWanted>
bool HasLeaf(const VoxOctree3D* node, const TriangleTree::Box& cell, const GPointDouble& low, const GPointDouble& high,
             const IsWanted& isWanted) {
    if (!node) return false;
    if (!node->IsInternal())
        return node->kind == Partition::Octree3D::VoxelType::TwoTables &&
               isWanted(TriangleTree::TrianglesOf(*node), cell);
    const int first = cell.ChildAt(low), last = cell.ChildAt(high);
    for (int i = first; i <= last; ++i)
        if ((i & first) == first && (i | last) == last &&
            HasLeaf(node->children[i], cell.Child(i), low, high, isWanted))
            return true;
    return false;
}

template <class IsWanted>
bool HasLeaf(const TriangleSearchOctree& octree, const GPointDouble& low, const GPointDouble& high,
             const IsWanted& isWanted) {
    return HasLeaf(octree.GetFirstVoxel(), {octree.GetCenter(), octree.GetSize() / 4}, low, high, isWanted);
}

// The accuracy within a mesh, and the octree that tells what lies beyond a free edge. Few ask for that: if the search
// needs no octree, the first of them builds it.
class Surroundings {
public:
    Surroundings(double accuracy, const TriangleSearchOctree& octree) : m_Accuracy(accuracy), m_Octree(&octree) {}
    Surroundings(double accuracy, const GPolyhedron& mesh) : m_Accuracy(accuracy), m_Mesh(&mesh) {}
    double GetAccuracy() const { return m_Accuracy; }
    const TriangleSearchOctree& GetOctree() const {
        if (m_Octree) return *m_Octree;
        std::call_once(m_IsBuilt, [this] {
            Multithread::TBBHelper::InvokeInIsolatedTBBContext([this] { m_Own.Init(*m_Mesh, nullptr, nullptr); });
        });
        return m_Own;
    }

private:
    const double m_Accuracy;
    const TriangleSearchOctree* m_Octree = nullptr;
    const GPolyhedron* m_Mesh = nullptr;
    mutable TriangleSearchOctree m_Own;
    mutable std::once_flag m_IsBuilt;
};

bool AreNeighbors(const Triangle& a, const Triangle& b) {
    return a.Neighbor[0] == &b || a.Neighbor[1] == &b || a.Neighbor[2] == &b || b.Neighbor[0] == &a ||
           b.Neighbor[1] == &a || b.Neighbor[2] == &a;
}

// In accuracies. Triangles so near to the plane of another one surely lie in each other's planes, too.
constexpr double LevelWithin = 1e-3;

// A triangle with what rules out crossings quickly.
struct Candidate {
    const Triangle* triangle;
    GVector3 normal;  // of length 1
    GPointDouble low, high;
    int plane = 0;  // a number for those that lie in one plane, where that is known

    explicit Candidate(const Triangle& t)
        : triangle(&t), normal(t.Corner(0), t.Corner(1), t.Corner(2), true), low(t.Corner(0)), high(t.Corner(0)) {
        for (const int i : {1, 2})
            for (const std::size_t axis : {0, 1, 2}) {
                low[axis] = std::min(low[axis], t.Corner(i)[axis]);
                high[axis] = std::max(high[axis], t.Corner(i)[axis]);
            }
    }
    bool IsApartFrom(const Candidate& other, double accuracy) const {
        const double margin = 2.0 * accuracy;
        for (const std::size_t axis : {0, 1, 2})
            if (low[axis] > other.high[axis] + margin || other.low[axis] > high[axis] + margin) return true;
        return false;
    }
    // The same for a triangle of which nothing is known yet.
    bool IsApartFrom(const Triangle& other, double accuracy) const {
        const double margin = 2.0 * accuracy;
        const GPointDouble &a = other.Corner(0), &b = other.Corner(1), &c = other.Corner(2);
        const auto isApart = [margin](double from, double to, double p, double q, double r) {
            return from > std::max(std::max(p, q), r) + margin || std::min(std::min(p, q), r) > to + margin;
        };
        return isApart(low.x, high.x, a.x, b.x, c.x) || isApart(low.y, high.y, a.y, b.y, c.y) ||
               isApart(low.z, high.z, a.z, b.z, c.z);
    }
    bool MayReachInto(const GBBox& box, double margin) const {
        const GPointDouble &from = box.GetLowerPt(), &to = box.GetUpperPt();
        for (const std::size_t axis : {0, 1, 2})
            if (low[axis] > to[axis] + margin || from[axis] > high[axis] + margin) return false;
        return true;
    }
    // Whether the other triangle lies on one side of this one's plane, where it may stand on a common corner, or in it.
    bool IsBeside(const Candidate& other, double accuracy) const {
        const Triangle &t = *triangle, &u = *other.triangle;
        int common = -1;
        for (int i = 0; i < 3; ++i)
            if (t.FindVertexIndex(u.Vertex[i]) >= 0) common = i;
        const GPointDouble& onPlane = common < 0 ? t.Corner(0) : u.Corner(common);
        const double margin = 2.0 * accuracy;
        int above = 0, below = 0, level = 0;
        for (int i = 0; i < 3; ++i) {
            if (i == common) continue;
            const double height = Dot(u.Corner(i) - onPlane, normal);
            above += height > margin;
            below += height < -margin;
            level += std::abs(height) <= LevelWithin * accuracy;
        }
        const int needed = common < 0 ? 3 : 2;
        return above == needed || below == needed || level == needed;
    }
};

// Rules out nearly all of the thousands of triangles that may share a corner with one.
class EdgePlanes {
public:
    EdgePlanes(const Triangle& t, double margin) : m_Triangle(t), m_Margin(margin) {
        m_Normal = Cross(t.Corner(1) - t.Corner(0), t.Corner(2) - t.Corner(0)).Normalized();
        for (int k = 0; k < 3; ++k) {
            const GVector3 edge = t.Corner(NextCorner(k)) - t.Corner(k);
            m_Outwards[k] = Cross(edge, m_Normal).Normalized();
            if (edge.SquareLength() > m_Longest.SquareLength()) m_Longest = edge;
        }
    }
    // Whether another triangle lies clearly beyond one of the edges, but for one corner in common.
    bool HasBeyond(const Triangle& other) {
        for (int i = 0; i < 3; ++i, m_Edge = NextCorner(m_Edge))
            if (IsBeyond(other, m_Edge)) return true;
        return false;
    }
    // Whether a group of slivers lies clearly beyond one of the edges, where it may have a corner in common with the
    // triangle; or above or below it, as the spokes of a wheel pass by those of another one.
    bool IsClearOf(const Details::CrossingSearch::Group& group) const {
        const int hub = group.Hub ? m_Triangle.FindVertexIndex(group.Hub) : -1;
        const auto isBeyond = [&](const GVector3& out, const GPointDouble& border, bool isHubOnBorder) {
            return (isHubOnBorder || DistanceTo(group.Ends[0], border, out) > m_Margin) &&
                   DistanceTo(group.Ends[1], border, out) > m_Margin;
        };
        const GVector3 up =
            hub >= 0 ? m_Normal
                     : Cross(m_Longest, group.Ends[1].GetLowerPt() - group.Ends[0].GetLowerPt()).Normalized();
        for (const GVector3& out : {up, -up})
            if (isBeyond(out, GetFarthestCorner(out), hub >= 0)) return true;
        for (int k = 0; k < 3; ++k)
            if (isBeyond(m_Outwards[k], m_Triangle.Corner(k), hub >= 0 && hub != PreviousCorner(k))) return true;
        return false;
    }

private:
    const GPointDouble& GetFarthestCorner(const GVector3& way) const {
        const double heights[] = {0.0, Dot(m_Triangle.Corner(1) - m_Triangle.Corner(0), way),
                                  Dot(m_Triangle.Corner(2) - m_Triangle.Corner(0), way)};
        return m_Triangle.Corner(int(std::ranges::max_element(heights) - heights));
    }
    // How far a box lies from a plane, on the side that the normal points to.
    static double DistanceTo(const GBBox& box, const GPointDouble& onPlane, const GVector3& normal) {
        constexpr double Rounding = 1e-3;  // hides it beside any margin
        const GPointDouble &low = box.GetLowerPt(), &high = box.GetUpperPt();
        const GPointDouble nearest(normal.x > 0.0 ? low.x : high.x, normal.y > 0.0 ? low.y : high.y,
                                   normal.z > 0.0 ? low.z : high.z);
        return (1.0 - Rounding) * Dot(nearest - onPlane, normal);
    }
    bool IsBeyond(const Triangle& other, int edge) const {
        const MeshVertex *const start = m_Triangle.Vertex[edge], *const end = m_Triangle.Vertex[NextCorner(edge)];
        int common = 0;
        for (const MeshVertex* const v : other.Vertex) {
            if (Details::IsSamePlace(v, start) || Details::IsSamePlace(v, end)) {
                if (++common > 1) return false;
            } else if (!(Dot(v->Position - start->Position, m_Outwards[edge]) > m_Margin)) {
                return false;
            }
        }
        return true;
    }

    const Triangle& m_Triangle;
    double m_Margin;
    GVector3 m_Outwards[3], m_Normal, m_Longest;
    int m_Edge = 0;  // the next triangle mostly lies on the same side as the last one
};

// Triangles so far apart don't touch, whatever rounding does.
double ClearOf(double accuracy) { return 10.0 * accuracy; }

// Tells so for most that lie side by side in a surface, as slivers do by the hundred.
bool AreClear(const Triangle& a, const Triangle& b, double accuracy) {
    return Details::ArePartedInTheMiddle(a, b, ClearOf(accuracy)) || Details::AreFarApart(a, b, ClearOf(accuracy));
}

// Whether they share a segment, whose ends are given then. For two that AreClear, this takes long.
bool DoMeet(const Candidate& a, const Candidate& b, double accuracy, GPointDouble* ends) {
    const Triangle *first = a.triangle, *second = b.triangle;
    if (second->TableIndex < first->TableIndex) std::swap(first, second);
    if (AreNeighbors(*first, *second) || a.IsBeside(b, accuracy) || b.IsBeside(a, accuracy)) return false;
    const auto cornersOf = [](const Triangle& t) { return std::array{t.Corner(0), t.Corner(1), t.Corner(2)}; };
    return Math::Intersection::IntTriTri(cornersOf(*first), cornersOf(*second), ends, accuracy) ==
           Math::Intersection::TriangleContact::Segment;
}

// Tests many triangles against one.
struct Probe {
    double Accuracy, Clear;
    Candidate Tested;
    EdgePlanes Planes;

    Probe(const Triangle& t, double accuracy)
        : Accuracy(accuracy), Clear(ClearOf(accuracy)), Tested(t), Planes(t, 100.0 * Clear) {}

    bool IsClearOf(const Triangle& t) {  // surely, and neither lies on the other
        return &t == Tested.triangle || Tested.IsApartFrom(t, Accuracy) || Planes.HasBeyond(t) ||
               (!AreNeighbors(*Tested.triangle, t) && AreClear(*Tested.triangle, t, Accuracy));
    }
    bool Meets(const Triangle& t) const {  // along a segment; for one that isn't surely clear
        GPointDouble ends[2];
        return !AreNeighbors(*Tested.triangle, t) && DoMeet(Tested, Candidate(t), Accuracy, ends);
    }
    static constexpr unsigned Crosses = 1, Overlaps = 2;  // by more than the accuracy, or they lie on each other
    unsigned ContactWith(const Triangle& t) const {
        const auto cornersOf = [](const Triangle& t) { return std::array{t.Corner(0), t.Corner(1), t.Corner(2)}; };
        const Triangle& own = *Tested.triangle;
        const unsigned contact = Meets(t) ? Crosses : 0u;
        const bool isDeep = contact != 0 && Details::DoCrossDeeply(cornersOf(own), cornersOf(t), Accuracy);
        return isDeep || Details::AreFolded(own, t) ? contact | Overlaps : contact;
    }
    bool MayMeetOneOf(const Details::CrossingSearch::Group& group) const {
        if (!group.HasSlivers()) return Tested.MayReachInto(group.Ends[0], 2.0 * Accuracy);
        return Tested.MayReachInto(group.Ends[0] + group.Ends[1], 2.0 * Accuracy) && !Planes.IsClearOf(group);
    }
};

// ---- Crossing or touching

// The edge of a triangle on which both ends of a segment lie; -1 when there is none.
int FindEdgeAlong(const Triangle& t, const GPointDouble* ends, double accuracy) {
    int nearest = -1;
    double least = accuracy * accuracy;
    for (int k = 0; k < 3; ++k) {
        const GVector3 along = (t.Corner(NextCorner(k)) - t.Corner(k)).Normalized();
        const double square = std::max(Cross(ends[0] - t.Corner(k), along).SquareLength(),
                                       Cross(ends[1] - t.Corner(k), along).SquareLength());
        if (square <= least) least = square, nearest = k;
    }
    return nearest;
}

// The third corner of a triangle that has both places as corners; else null.
const GPointDouble* FindApex(const Triangle& t, const GPointDouble& a, const GPointDouble& b) {
    for (int k = 0; k < 3; ++k) {
        const GPointDouble &p = t.Corner(k), &q = t.Corner(NextCorner(k));
        if ((p == a && q == b) || (p == b && q == a)) return &t.Corner(PreviousCorner(k));
    }
    return nullptr;
}

// Whether a loose triangle, whose edge lies within another one, has a twin of that edge on the other side.
bool GoesOnBeyond(const Triangle& loose, int edge, const Triangle& other, const GPointDouble& onEdge,
                  const Surroundings& mesh) {
    const GVector3 normal(other.Corner(0), other.Corner(1), other.Corner(2), true);
    const GVector3 beyond = Dot(loose.Corner(PreviousCorner(edge)) - onEdge, normal) > 0.0 ? -normal : normal;
    const auto goesOn = [&](const Triangle* t) {
        const GPointDouble* const apex = FindApex(*t, loose.Corner(edge), loose.Corner(NextCorner(edge)));
        return apex && Dot(*apex - onEdge, beyond) > mesh.GetAccuracy();
    };
    return HasLeaf(mesh.GetOctree(), onEdge, onEdge, [&](std::span<Triangle* const> triangles, const auto&) {
        return std::ranges::any_of(triangles, goesOn);
    });
}

// A surface as seen along a line in it: the two ways in which it leaves the line, each as long as its triangle is wide.
// Turning about the line, its front is what comes after the first wing and before the second.
using Wings = std::array<GVector3, 2>;

// The edge is that which lies on the line, or -1. Nothing where the surface ends there.
std::optional<Wings> FindWings(const Triangle& t, int edge, const GVector3& line, double accuracy) {
    if (edge < 0) {
        const GVector3 across = Cross(t.GetNormal(0), line).Normalized() * std::sqrt(t.GetArea());
        return Wings{across, -across};
    }
    const GPointDouble &a = t.Corner(edge), &b = t.Corner(NextCorner(edge));
    const Triangle* const n = t.Neighbor[edge];
    const GPointDouble* const apex = TriangleTree::IsUsable(n) ? FindApex(*n, a, b) : nullptr;
    if (!apex) return {};
    Wings wings{t.Corner(PreviousCorner(edge)) - a, *apex - a};
    for (GVector3& wing : wings) {
        wing -= Dot(wing, line) * line;
        if (!(wing.Length() > accuracy)) return {};
    }
    if (Dot(b - a, line) < 0.0) std::swap(wings[0], wings[1]);
    return wings;
}

bool TakeTurns(const Wings& a, const Wings& b, const GVector3& line, double accuracy) {
    // Whether the end of the shorter wing is no farther than the accuracy from the other one, or its continuation.
    const auto lieOnEachOther = [accuracy](const GVector3& v, const GVector3& w) {
        return Dot(v, w) > 0.0 && Cross(v, w).Length() <= accuracy * std::max(v.Length(), w.Length());
    };
    // Faces that lie on each other: solids overlap if these look the same way, and else they touch.
    if (lieOnEachOther(a[0], b[0]) || lieOnEachOther(a[1], b[1])) return true;
    if (lieOnEachOther(a[0], b[1]) || lieOnEachOther(a[1], b[0])) return false;
    const auto angleTo = [&](const GVector3& wing) {
        const double angle = std::atan2(Dot(Cross(a[0], wing), line), Dot(a[0], wing));
        return angle < 0.0 ? angle + 2.0 * std::numbers::pi : angle;
    };
    return (angleTo(b[0]) < angleTo(a[1])) != (angleTo(b[1]) < angleTo(a[1]));
}

// For triangles that share a segment.
bool DoCross(const Triangle& a, const Triangle& b, const GPointDouble* ends, const Surroundings& mesh) {
    const double accuracy = mesh.GetAccuracy();
    const int edgeOfA = FindEdgeAlong(a, ends, accuracy), edgeOfB = FindEdgeAlong(b, ends, accuracy);
    if (edgeOfA < 0 && edgeOfB < 0) return true;
    if (edgeOfA < 0) return DoCross(b, a, ends, mesh);
    if (edgeOfB < 0) {
        const Triangle* const beyond = a.Neighbor[edgeOfA];
        if (!beyond) return GoesOnBeyond(a, edgeOfA, b, 0.5 * (ends[0] + ends[1]), mesh);
        if (AreNeighbors(*beyond, b)) return true;  // the surface is folded back into itself
    }

    const GVector3 line = (a.Corner(NextCorner(edgeOfA)) - a.Corner(edgeOfA)).Normalized();
    const std::optional<Wings> wingsOfA = FindWings(a, edgeOfA, line, accuracy);
    const std::optional<Wings> wingsOfB = FindWings(b, edgeOfB, line, accuracy);
    return wingsOfA && wingsOfB && TakeTurns(*wingsOfA, *wingsOfB, line, accuracy);
}

// ---- The pairs of a leaf

// Pairs tested lately. Leaves that lie side by side share many, and crowded ones nearly all.
class RecentPairs {
public:
    void MakeRoomFor(std::size_t count) {
        int bits = m_Bits;
        while (bits < MostBits && std::size_t{1} << bits < count) ++bits;
        if (bits == m_Bits) return;
        m_Bits = bits;
        m_Pairs.assign(std::size_t{1} << bits, 0);
    }
    bool Remember(const Triangle& first, const Triangle& second) {  // false when it was there
        const std::uint64_t pair = std::uint64_t{first.TableIndex} << 32 | second.TableIndex;
        return std::exchange(m_Pairs[pair * 0x9E3779B97F4A7C15u >> (64 - m_Bits)], pair) != pair;
    }

private:
    static constexpr int MostBits = 20;  // 8 MB for each thread
    int m_Bits = 12;
    std::vector<std::uint64_t> m_Pairs = std::vector<std::uint64_t>(1 << m_Bits);
};

// What is thinner than the accuracy meets others in points, or along its edges.
bool HasArea(const Triangle& t, double accuracy) {
    const GVector3 a = t.Corner(1) - t.Corner(0), b = t.Corner(2) - t.Corner(0);
    const double longest = std::max({a.SquareLength(), b.SquareLength(), (b - a).SquareLength()});
    return Cross(a, b).SquareLength() > accuracy * accuracy * longest;
}

bool LiesInPlaneOf(const Candidate& first, const Candidate& c, double accuracy) {
    return std::all_of(c.triangle->Vertex, c.triangle->Vertex + 3, [&](const MeshVertex* v) {
        return std::abs(Dot(v->Position - first.triangle->Corner(0), first.normal)) <= LevelWithin * accuracy;
    });
}

// Brings the candidates that lie in the plane of the first one behind it. Returns their number, with the first.
std::size_t GatherPlane(std::span<Candidate> candidates, double accuracy) {
    const Candidate& first = candidates[0];
    const auto end = std::partition(candidates.begin() + 1, candidates.end(),
                                    [&](const Candidate& c) { return LiesInPlaneOf(first, c, accuracy); });
    return std::size_t(end - candidates.begin());
}

// Finds the planes that have many of them.
void MarkPlanes(std::span<Candidate> candidates, double accuracy) {
    constexpr std::size_t Samples = 16;
    for (std::size_t i = 0; i < Samples; ++i) {
        const Candidate& first = candidates[i * candidates.size() / Samples];
        if (first.plane > 0) continue;
        for (Candidate& c : candidates)
            if (c.plane == 0 && LiesInPlaneOf(first, c, accuracy)) c.plane = int(i) + 1;
    }
}

// ---- What a search keeps

struct CrossingPairs {
    Crossings All;

    bool IsDone() const { return false; }
    bool IsNeeded(const Triangle&, const Triangle&) const { return true; }
    void Add(const iS3_IntersectionTriTri& crossing) { All.push_back(crossing); }
    void Append(const CrossingPairs& others) { All.insert(All.end(), others.All.begin(), others.All.end()); }
};

// Those of some triangles.
class PairsOfMarked {
public:
    explicit PairsOfMarked(const std::vector<char>& isMarked) : m_IsMarked(&isMarked) {}

    std::vector<std::pair<std::uint32_t, std::uint32_t>> All;

    bool IsDone() const { return false; }
    bool IsNeeded(const Triangle& a, const Triangle& b) const {
        return (*m_IsMarked)[a.TableIndex] || (*m_IsMarked)[b.TableIndex];
    }
    void Add(const iS3_IntersectionTriTri& crossing) {
        All.emplace_back(crossing.First->TableIndex, crossing.Second->TableIndex);
    }
    void Append(const PairsOfMarked& others) { All.insert(All.end(), others.All.begin(), others.All.end()); }

private:
    const std::vector<char>* m_IsMarked;
};

// Only which triangles cross any other. Where many lie across each other, their pairs would fill the memory. All
// threads share the marks: these only ever appear, so the result doesn't depend on who comes first.
class CrossingMarks {
public:
    using Marks = std::vector<std::atomic<bool>>;
    explicit CrossingMarks(Marks& marks) : m_Marks(&marks) {}

    bool IsDone() const { return false; }
    bool IsNeeded(const Triangle& a, const Triangle& b) const { return !(IsMarked(a) && IsMarked(b)); }
    void Add(const iS3_IntersectionTriTri& crossing) {
        for (const Triangle* const t : {crossing.First, crossing.Second})
            (*m_Marks)[t->TableIndex].store(true, std::memory_order_relaxed);
    }
    void Append(const CrossingMarks&) {}

private:
    bool IsMarked(const Triangle& t) const { return (*m_Marks)[t.TableIndex].load(std::memory_order_relaxed); }
    Marks* m_Marks;
};

// Only whether any cross.
class AnyCrossing {
public:
    explicit AnyCrossing(std::atomic<bool>& found) : m_Found(&found) {}

    bool IsDone() const { return m_Found->load(std::memory_order_relaxed); }
    bool IsNeeded(const Triangle&, const Triangle&) const { return !IsDone(); }
    void Add(const iS3_IntersectionTriTri&) { m_Found->store(true, std::memory_order_relaxed); }
    void Append(const AnyCrossing&) {}

private:
    std::atomic<bool>* m_Found;
};

template <class Kept>
void FindCrossings(const Details::NearbyTriangles& triangles, const Surroundings& mesh,
                   std::vector<Candidate>& candidates, RecentPairs& recent, Kept& kept) {
    if (kept.IsDone()) return;
    const double accuracy = mesh.GetAccuracy();
    assert(triangles.FirstCount <= triangles.All.size());
    const auto compare = [&](const Candidate& a, const Candidate& b) {
        const Triangle *first = a.triangle, *second = b.triangle;
        if (second->TableIndex < first->TableIndex) std::swap(first, second);
        if (!recent.Remember(*first, *second)) return;
        GPointDouble ends[2];
        if (!AreClear(*first, *second, accuracy) && DoMeet(a, b, accuracy, ends) &&
            DoCross(*first, *second, ends, mesh))
            kept.Add({first, second, ends[0], ends[1]});
    };
    if (triangles.FirstCount == 1) {  // one with those near it, of which most aren't worth a closer look
        const Triangle& own = *triangles.All[0];
        if (!HasArea(own, accuracy)) return;
        const Candidate first(own);
        for (const Triangle* const t : triangles.All.subspan(1))
            if (!first.IsApartFrom(*t, accuracy) && kept.IsNeeded(own, *t) && HasArea(*t, accuracy))
                compare(first, Candidate(*t));
        return;
    }
    candidates.clear();
    std::size_t firstCount = 0;
    for (std::size_t i = 0; i < triangles.All.size(); ++i) {
        if (HasArea(*triangles.All[i], accuracy)) candidates.emplace_back(*triangles.All[i]);
        if (i + 1 == triangles.FirstCount) firstCount = candidates.size();
    }
    // No octree parts triangles that lie on each other, but those of one plane needn't be paired.
    const bool isCrowded = firstCount > 2 * TriangleTree::MostTriangles;
    if (isCrowded) recent.MakeRoomFor(firstCount * candidates.size());
    constexpr std::size_t ManyPairs = 100'000;
    if (firstCount * candidates.size() > ManyPairs) MarkPlanes(candidates, accuracy);
    for (std::size_t i = 0, planeEnd = 0; i < firstCount && !kept.IsDone(); ++i) {
        if (i == planeEnd)
            planeEnd += isCrowded ? GatherPlane(std::span(candidates).first(firstCount).subspan(i), accuracy) : 1;
        for (std::size_t j = planeEnd; j < candidates.size(); ++j) {
            const Candidate &a = candidates[i], &b = candidates[j];
            if ((a.plane > 0 && a.plane == b.plane) || a.IsApartFrom(b, accuracy)) continue;
            if (kept.IsNeeded(*a.triangle, *b.triangle)) compare(a, b);
        }
    }
}

// The octree or the list, if there is one, gives the triangles to be paired, and else all are.
template <class Kept>
Kept FindCrossings(const MeshCore& mesh, const TriangleSearchOctree* searched, const Surroundings& surroundings,
                   const Kept& none, General::Thermometer* progress, const std::vector<char>* isMarked = nullptr,
                   std::span<Triangle* const> list = {}) {
    StopGauge onlyForStop(progress);
    const Details::NearbyPairs pairs(mesh, searched, surroundings.GetAccuracy(), Details::CommonCorner::AnyAtOnePlace,
                                     &onlyForStop, isMarked, list);
    constexpr std::size_t grain = 256;  // groups for each task
    return TBBHelper::ParallelReduce(
        TBBHelper::MakeBlockedRange(pairs.GetGroups(), grain), none,
        [&surroundings, progress](const auto& chunk, Kept kept) {
            std::vector<Candidate> candidates;
            RecentPairs recent;
            for (const Details::NearbyTriangles& triangles : chunk) {
                ThrowIfStopped(progress);
                FindCrossings(triangles, surroundings, candidates, recent, kept);
            }
            return kept;
        },
        [](Kept left, const Kept& right) {
            left.Append(right);
            return left;
        },
        progress);
}

// Builds the mesh's search octree, if it is of use.
template <class Kept>
Kept FindAllCrossings(const GPolyhedron& mesh, const Kept& none, General::Thermometer* progress) {
    using State = GPolyhedron::OptimStructState;
    const State state = mesh.GetOptimStructState();
    const GBBox box = TriangleTree::BoxOf(mesh);  // the octree may have grown beyond it
    const double accuracy = Math::Utility::AccuracyWithin(box.GetMaxDimension(), box.GetCenter());
    if (state == State::None && Details::IsFullOfFans(mesh))
        return FindCrossings(mesh, nullptr, Surroundings(accuracy, mesh), none, progress);
    const bool hasOctree = state == State::Ready;
    ProgressStages stages(progress, {hasOctree ? 0.0 : 2.0, 1.0});
    const auto* const octree = Details::OptimStructWithProgress(mesh, stages.Next());
    return octree ? FindCrossings(mesh, octree, Surroundings(accuracy, *octree), none, stages.Next()) : none;
}

Collection::QuickTableOfBit FindCrossingTriangles(const GPolyhedron& mesh, General::Thermometer* progress) {
    CrossingMarks::Marks marks(mesh.Triangles.size());
    FindAllCrossings(mesh, CrossingMarks(marks), progress);
    Collection::QuickTableOfBit isCrossing(marks.size());
    for (std::size_t i = 0; i < marks.size(); ++i)
        if (marks[i]) isCrossing.SetBit(i, true);
    return isCrossing;
}

}  // namespace

bool Details::DoShareSegment(const Triangle& a, const Triangle& b, double accuracy) {
    GPointDouble ends[2];
    return HasArea(a, accuracy) && HasArea(b, accuracy) && DoMeet(Candidate(a), Candidate(b), accuracy, ends);
}

std::vector<std::pair<std::uint32_t, std::uint32_t>> Details::FindCrossingsOfMarked(
    const MeshCore& mesh, const std::vector<std::uint32_t>& triangles, const std::vector<char>& isMarked,
    Thermometer* progress) {
    std::vector<Triangle*> searched;
    for (const std::uint32_t i : triangles) searched.push_back(mesh.Triangles[i]);
    GBBox box;  // of the whole mesh, which gives the accuracy
    for (const MeshVertex* const v : mesh.Vertices) box.Update(v->Position);
    const auto hasFreeEdge = [](const Triangle* t) {
        return t && std::ranges::find(t->Neighbor, nullptr) != std::end(t->Neighbor);
    };
    const bool areAll = searched.size() == mesh.Triangles.size();
    const bool needsOctree = std::ranges::any_of(searched, hasFreeEdge) || (!areAll && !IsFullOfFans(mesh));
    ProgressStages stages(progress, {needsOctree ? 2.0 : 0.0, 1.0});
    TriangleSearchOctree octree(TriangleSearchOctree::Cells::Coarse);
    Thermometer* const building = stages.Next();
    if (needsOctree) octree.Init(searched, box, building, nullptr);
    ThrowIfStopped(progress);
    const bool areAllMarked = std::ranges::all_of(triangles, [&](std::uint32_t i) { return isMarked[i]; });
    const double accuracy = Math::Utility::AccuracyWithin(box.GetMaxDimension(), box.GetCenter());
    auto pairs = FindCrossings(mesh, needsOctree ? &octree : nullptr, Surroundings(accuracy, octree),
                               PairsOfMarked(isMarked), stages.Next(), areAllMarked ? nullptr : &isMarked,
                               areAll ? std::span<Triangle* const>() : searched)
                     .All;
    std::ranges::sort(pairs);
    pairs.erase(std::ranges::unique(pairs).begin(), pairs.end());
    return pairs;
}

bool iS3_IntersectionTriTri::DoesAnyCross(const std::vector<Triangle*>& triangles, std::size_t count,
                                          const Primitive::TriangleSearchOctree& octree) {
    const double accuracy = Math::Utility::AccuracyWithin(octree.GetSize(), octree.GetCenter());
    return std::ranges::any_of(std::span(triangles).first(count), [&](const Triangle* tested) {
        Probe probe(*tested, accuracy);
        const auto meets = [&](const Triangle* t) { return !probe.IsClearOf(*t) && probe.Meets(*t); };
        if (std::ranges::any_of(triangles, meets)) return true;

        // Where thousands of slivers meet in a vertex, each stands in many leaves. So each is looked at once, and only
        // in those that the tested triangle passes through.
        const std::uint32_t search = Triangle::SearchNumInit();
        const auto holdsCrossing = [&](std::span<Triangle* const> content, const TriangleTree::Box& cell) {
            if (content.size() > 4 * TriangleTree::MostTriangles &&
                !VoxOctree3D::IsInside(*tested, 2 * cell.Quarter + probe.Clear, cell.Centre))
                return false;
            return std::ranges::any_of(
                content, [&](Triangle* t) { return Partition::Selection::IsFirstVisit(*t, search) && meets(t); });
        };
        return HasLeaf(octree, probe.Tested.low, probe.Tested.high, holdsCrossing);
    });
}

template <class IsWanted>
bool Details::CrossingSearch::HasCrossing(const std::vector<Triangle*>& triangles, const IsWanted& isWanted) const {
    return std::ranges::any_of(triangles, [&](const Triangle* tested) {
        Probe probe(*tested, m_Accuracy);
        const auto isCrossed = [&](const Triangle& t) {
            return !probe.IsClearOf(t) && TriangleTree::IsUsable(&t) && isWanted(probe, t);
        };
        return std::ranges::any_of(triangles, [&](const Triangle* t) { return isCrossed(*t); }) ||
               HasAny(
                   Root(), [&](const Group& group) { return probe.MayMeetOneOf(group); }, isCrossed);
    });
}

bool Details::CrossingSearch::DoesAnyCross(const std::vector<Triangle*>& triangles) const {
    return HasCrossing(triangles, [](const Probe& probe, const Triangle& t) { return probe.Meets(t); });
}

std::vector<Details::CrossingSearch::Crossed> Details::CrossingSearch::FindCrossed(
    const std::vector<Triangle*>& triangles) const {
    std::vector<Crossed> found;
    HasCrossing(triangles, [&found](const Probe& probe, const Triangle& t) {
        const unsigned contact = probe.ContactWith(t);
        if (contact & Probe::Crosses) found.emplace_back(&t, false);
        if (contact & Probe::Overlaps) found.emplace_back(&t, true);
        return false;
    });
    std::ranges::sort(found, std::less<>());
    found.erase(std::ranges::unique(found).begin(), found.end());
    return found;
}

bool Details::CrossingSearch::DoesAnyCrossMore(const std::vector<Triangle*>& triangles, TrialEdit& trial) const {
    std::map<const Triangle*, unsigned> contactsBefore;  // as far as they were asked for
    return HasCrossing(triangles, [&](const Probe& probe, const Triangle& t) {
        const unsigned now = probe.ContactWith(t);
        if (now == 0) return false;
        unsigned& before = contactsBefore[&t];
        if ((now & ~before) == 0) return false;
        trial.Swap();
        Probe probeBefore(t, m_Accuracy);
        for (const TrialEdit::Part& part : trial.GetParts())
            if ((now & ~before) != 0 && !probeBefore.IsClearOf(*part.Of)) before |= probeBefore.ContactWith(*part.Of);
        trial.Swap();
        return (now & ~before) != 0;
    });
}

short iS3_IntersectionTriTri::GetIntersections(const GPolyhedron& mesh, Collection::QuickTableOfBit& crossing,
                                               std::vector<iS3_IntersectionTriTri>& found,
                                               General::Thermometer* progress) {
    if (crossing.size() != mesh.Triangles.size())
        crossing = Collection::QuickTableOfBit(mesh.Triangles.size());  // all off

    Crossings all = FindAllCrossings(mesh, CrossingPairs(), progress).All;
    const auto pair = [](const iS3_IntersectionTriTri& c) {
        return std::pair(c.First->TableIndex, c.Second->TableIndex);
    };
    std::sort(all.begin(), all.end(), [&](const auto& a, const auto& b) { return pair(a) < pair(b); });
    all.erase(std::unique(all.begin(), all.end(), [&](const auto& a, const auto& b) { return pair(a) == pair(b); }),
              all.end());
    for (const iS3_IntersectionTriTri& c : all) {
        crossing.SetBit(c.First->TableIndex, true);
        crossing.SetBit(c.Second->TableIndex, true);
    }
    found.insert(found.end(), all.begin(), all.end());
    return 0;
}

bool GPolyhedron::ListSelfIntersectingTriangles(const GPolyhedron& mesh, std::vector<Triangle*>& triangles,
                                                Thermometer* progress) {
    const Collection::QuickTableOfBit isCrossing = FindCrossingTriangles(mesh, progress);
    triangles.reserve(triangles.size() + isCrossing.GetNumberOnBits());
    for (Triangle* const t : mesh.Triangles)
        if (t && isCrossing.GetBit(t->TableIndex)) triangles.push_back(t);
    return !triangles.empty();
}

Details::CrossingsAndPieces Details::GroupTriangles(const GPolyhedron& mesh,
                                                    const Collection::QuickTableOfBit& isCrossing) {
    const auto isAlike = [&](const Triangle& from, int edge) {
        const Triangle* const n = from.Neighbor[edge];
        return mesh.Triangles.IsPresent(n) && isCrossing.GetBit(n->TableIndex) == isCrossing.GetBit(from.TableIndex);
    };
    std::vector<std::uint32_t> groupOf(mesh.Triangles.size());
    std::vector<bool> isGrouped(mesh.Triangles.size());
    CrossingsAndPieces result;
    for (Triangle* const start : mesh.Triangles) {
        if (!start) continue;
        GPolyhedron::TriangleGroups& groups =
            isCrossing.GetBit(start->TableIndex) ? result.intersecting : result.pieces;
        if (!isGrouped[start->TableIndex]) {
            VisitFlooded(*start, isAlike, isGrouped,
                         [&](const Triangle& t) { groupOf[t.TableIndex] = std::uint32_t(groups.size()); });
            groups.New();
        }
        groups[groupOf[start->TableIndex]].push_back(start);
    }
    return result;
}

bool GPolyhedron::HasSelfIntersection(Collection::TableSimpleOf<Triangle>* triangles, Thermometer* progress) const {
    if (!triangles) {
        std::atomic<bool> found = false;
        FindAllCrossings(*this, AnyCrossing(found), progress);
        return found;
    }
    triangles->Clear();
    const Collection::QuickTableOfBit isCrossing = FindCrossingTriangles(*this, progress);
    if (isCrossing.GetNumberOnBits() == 0) return false;

    const auto groups = Details::GroupTriangles(*this, isCrossing);
    std::vector<const std::vector<Triangle*>*> largestFirst;
    for (const std::vector<Triangle*>& group : groups.intersecting) largestFirst.push_back(&group);
    std::stable_sort(largestFirst.begin(), largestFirst.end(),
                     [](const auto* a, const auto* b) { return a->size() > b->size(); });
    for (const auto* const group : largestFirst)
        for (Triangle* const t : *group) triangles->Add(t);
    return true;
}

}  // namespace kyl::Data::Surface

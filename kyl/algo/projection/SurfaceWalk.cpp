// The walk is a steepest descent of the distance to the goal. On a triangle it heads for the goal's foot on that plane;
// where the triangles on both sides lead back to an edge, it slides along the edge. All triangles that hold the present
// point compete for the next step, so vertices and edges need no rules of their own.
//
// Where the mesh ends, a plane section towards the goal shows where it begins again. Where no step comes nearer, the
// two ends take turns in walking towards each other. If they don't meet, as on the two sides of a steep ridge, the way
// is the plane section between them; and if that doesn't join them either, a chain of edges.
#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <span>
#include <unordered_set>

#include "kyl/algo/projection/ProjectMultilineOnMeshAlongDirection.h"
#include "kyl/algo/projection/SurfaceWalk_internal.h"
#include "kyl/algo/projection/SweptSegment.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Projection::Details {

using Data::Primitive::NextCorner;
using Math::Utility::s_AbsoluteAccuracy;
using Path = std::vector<SurfacePoint>;
using Triangles = std::vector<Triangle*>;

namespace {

// Towards a crease between them, the two ends come several times nearer with each walk: in a large part, too, they meet
// within the accuracy by then.
constexpr int MostWalks = 40;
// Times the straight distance. A longer way leads round a thin wall whose two sides the points have fallen on.
constexpr double LongestDetour = 10.0;

// ---- Around a point

GVector3 NormalOf(const Triangle& t) { return t.GetNormal(1); }

GPointDouble FootOnEdge(const Triangle& t, int edge, const GPointDouble& p) {
    const GPointDouble &a = t.Corner(edge), &b = t.Corner(NextCorner(edge));
    const double share = Dot(p - a, b - a) / (b - a).SquareLength();
    return share >= 1.0 ? b : share > 0.0 ? a + share * (b - a) : a;
}

bool IsOnEdge(const Triangle& t, int edge, const GPointDouble& p) {
    return FootOnEdge(t, edge, p).IsEqual(p, OnTolerance());
}

bool Holds(const Triangles& triangles, const Triangle* t) { return std::ranges::find(triangles, t) != triangles.end(); }

// One inside a triangle, two on an edge, the fan at a vertex; and those beyond triangles without area.
Triangles TrianglesAt(const SurfacePoint& at) {
    if (!at.OnTriangle) return {};
    Triangles found{at.OnTriangle};
    for (std::size_t i = 0; i < found.size(); ++i) {
        for (int edge = 0; edge < 3; ++edge) {
            Triangle* const next = found[i]->Neighbor[edge];
            if (next && IsOnEdge(*found[i], edge, at.Point) && !Holds(found, next)) found.push_back(next);
        }
    }
    return found;
}

bool IsOnBorder(const Triangles& around, const GPointDouble& p) {
    for (const Triangle* const t : around)
        for (int edge = 0; edge < 3; ++edge)
            if (!t->Neighbor[edge] && IsOnEdge(*t, edge, p)) return true;
    return false;
}

// ---- One step

struct Step {
    SurfacePoint To;            // without a triangle: there is no step
    double Slope = 0.0;         // how much of the way to the goal lies in its direction
    bool SkirtsBorder = false;  // it slides along a free edge, though the goal lies beyond that
};

// Where a move within the triangle's plane leaves the triangle, or ends.
GPointDouble EndOfMove(const Triangle& t, const GVector3& normal, const GPointDouble& from, const GVector3& move) {
    double share = 1.0;
    for (int edge = 0; edge < 3; ++edge) {
        const GVector3 inwards = Cross(normal, t.Corner(NextCorner(edge)) - t.Corner(edge)).Normalized();
        const double room = Dot(from - t.Corner(edge), inwards), approach = -Dot(move, inwards);
        if (approach > 0.0) share = std::min(share, room > OnTolerance() / 2.0 ? room / approach : 0.0);
    }
    const GPointDouble end = from + share * move;
    for (int corner = 0; corner < 3; ++corner)
        if (end.IsEqual(t.Corner(corner), OnTolerance())) return t.Corner(corner);
    return end;
}

Step SteepestStep(const Triangles& around, const GPointDouble& from, const GPointDouble& goal) {
    constexpr double Straight = 1.0 - 1e-10;  // the cosine of what rounding can turn a direction by, and some more
    const GVector3 wanted = goal - from;
    Step best;
    for (Triangle* const t : around) {
        const GVector3 normal = NormalOf(*t), inPlane = wanted - Dot(wanted, normal) * normal;
        const auto offer = [&](const GPointDouble& to, bool isOnFreeEdge) {
            const GVector3 move = to - from;
            const bool comesNearer = 2.0 * Dot(move, wanted) > move.SquareLength();
            if (!comesNearer || move.Length() <= OnTolerance() / 2.0) return;
            const double slope = Dot(wanted, move.Normalized());
            if (slope > best.Slope) best = {{to, t}, slope, isOnFreeEdge && slope < Straight * inPlane.Length()};
        };
        if (normal.IsValid()) offer(EndOfMove(*t, normal, from, inPlane), false);
        for (int edge = 0; edge < 3; ++edge)
            if (IsOnEdge(*t, edge, from)) offer(FootOnEdge(*t, edge, goal), !t->Neighbor[edge]);
    }
    return best;
}

// ---- Plane sections

// With the two points, it spans the plane of a section between them.
GVector3 UpBetween(const SurfacePoint& a, const SurfacePoint& b, const GVector3& normal) {
    const GVector3 way = (b.Point - a.Point).Normalized();
    return Cross(way, normal).Length() > s_AbsoluteAccuracy ? normal : GVector3::FindOrthogonal(way);
}

// The nearest point at which the section towards the goal enters the mesh again, by a triangle not yet tried. It is
// looked for close by first, so that a mesh of unlinked triangles isn't cut all the way at each edge.
std::optional<SurfacePoint> FindFarShore(const Mesh& mesh, const SurfacePoint& from, const SurfacePoint& goal,
                                         const std::unordered_set<const Triangle*>& tried) {
    const GVector3 way = goal.Point - from.Point, up = UpBetween(from, goal, NormalOf(*from.OnTriangle));
    const double distance = way.Length();
    const SweptSegment strip(from.Point, goal.Point, up);
    for (double reach = std::max(from.OnTriangle->LongestEdge(), 2.0 * s_AbsoluteAccuracy);; reach *= 4.0) {
        double nearest = std::min(reach, distance);
        Triangles candidates;
        GetCandidateTrianglesAlongDirection(mesh, {from.Point, from.Point + nearest / distance * way}, up, candidates,
                                            nullptr);
        std::optional<SurfacePoint> shore;
        for (Triangle* const t : candidates) {
            const std::optional<Chord> chord = strip.ChordOn(*t, false);
            if (!chord || tried.contains(t)) continue;
            const SurfacePoint entry{chord->Start, t};
            const double gap = (entry.Point - from.Point).Length();
            if (gap >= nearest || (goal.Point - entry.Point).Length() > distance + OnTolerance()) continue;
            if (!IsOnBorder(TrianglesAt(entry), entry.Point)) continue;
            nearest = gap;
            shore = entry;
        }
        if (shore || !(reach < distance)) return shore;
    }
}

// ---- Ways round

// The points between the two on a short way, by an A* search from triangle to triangle. exitsOf(triangle) gives the
// points by which it may be left.
template <class ExitsOf>
std::optional<Path> SearchWay(const SurfacePoint& start, const SurfacePoint& goal, const ExitsOf& exitsOf) {
    const Triangles atGoal = TrianglesAt(goal);
    const double longest = LongestDetour * (goal.Point - start.Point).Length();

    struct Node {
        SurfacePoint At;
        std::size_t Before;
        double Length;  // of the way so far
    };
    std::vector<Node> nodes{{start, 0, 0.0}};
    std::multimap<double, std::size_t> open{{0.0, 0}};  // by the least length that the whole way can have
    std::unordered_set<const Triangle*> crossed;
    while (!open.empty() && open.begin()->first <= longest) {
        const std::size_t node = open.begin()->second;
        open.erase(open.begin());
        const SurfacePoint at = nodes[node].At;
        for (Triangle* const t : TrianglesAt(at)) {
            if (Holds(atGoal, t)) {
                Path path;
                for (std::size_t i = node; i != 0; i = nodes[i].Before) path.push_back(nodes[i].At);
                return Path(path.rbegin(), path.rend());
            }
            if (!crossed.insert(t).second) continue;
            const SweptSegment::Section exits = exitsOf(*t);
            for (const GPointDouble& p : std::span(exits.Points).first(std::size_t(exits.Count))) {
                const double length = nodes[node].Length + (p - at.Point).Length();
                open.emplace(length + (goal.Point - p).Length(), nodes.size());
                nodes.push_back({{p, t}, node, length});
            }
        }
    }
    return {};
}

// ---- The walk

// Goes on from the end of the path. True when nothing but a straight step to the goal is left.
bool WalkTowards(const Mesh& mesh, const SurfacePoint& goal, Path& path) {
    const Triangles atGoal = TrianglesAt(goal);
    std::unordered_set<const Triangle*> shores;
    // A triangle may be landed on, crossed, and slid along on each edge.
    for (std::size_t stepsLeft = 5 * std::size_t(mesh.GetTriangleCount()); stepsLeft > 0; --stepsLeft) {
        const SurfacePoint at = path.back();
        const Triangles around = TrianglesAt(at);
        if (at.Point.IsEqual(goal.Point, s_AbsoluteAccuracy)) return true;
        if (std::ranges::find_first_of(around, atGoal) != around.end()) return true;

        const Step step = SteepestStep(around, at.Point, goal.Point);
        if (step.To.OnTriangle && !step.SkirtsBorder) {
            path.push_back(step.To);
            continue;
        }
        if (!IsOnBorder(around, at.Point)) return false;
        shores.insert(around.begin(), around.end());
        const std::optional<SurfacePoint> shore = FindFarShore(mesh, at, goal, shores);
        if (!shore) return step.SkirtsBorder || !goal.OnTriangle;
        path.push_back(*shore);
    }
    return false;
}

}  // namespace

std::optional<Path> FindWayRound(const SurfacePoint& start, const SurfacePoint& goal) {
    const GVector3 up = UpBetween(start, goal, NormalOf(*start.OnTriangle) + NormalOf(*goal.OnTriangle));
    const SweptSegment plane(start.Point, goal.Point, up);
    if (std::optional<Path> way = SearchWay(start, goal, [&](const Triangle& t) { return plane.SectionOf(t); }))
        return way;
    return SearchWay(start, goal, [](const Triangle& t) {
        return SweptSegment::Section{{t.Corner(0), t.Corner(1), t.Corner(2)}, 3};
    });
}

Path WalkOnSurface(const Mesh& mesh, const SurfacePoint& start, const SurfacePoint& goal) {
    Path forth{start}, back{goal};
    bool hasMet = WalkTowards(mesh, goal, forth);
    if (!hasMet && goal.OnTriangle) {
        for (int walk = 1; walk < MostWalks && !hasMet; ++walk) {
            Path &own = walk % 2 ? back : forth, &other = walk % 2 ? forth : back;
            const std::size_t before = own.size();
            hasMet = WalkTowards(mesh, other.back(), own);
            if (own.size() == before) break;
        }
        if (!hasMet)
            if (std::optional<Path> way = FindWayRound(start, goal)) return std::move(*way);
    }
    Path between(forth.begin() + 1, forth.end());
    between.insert(between.end(), back.rbegin(), back.rend() - 1);
    return between;
}

}  // namespace kyl::Algo::Projection::Details

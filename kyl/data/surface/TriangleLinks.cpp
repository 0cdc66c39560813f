// Solids that touch along an edge have four or more triangles there. Linked in the order in which they come, two of
// different solids may become neighbours that disagree, and orienting the mesh would then turn one solid inside out.
//
// Going around such an edge, triangles that run one way lead into a solid and the others out of it, like opening and
// closing brackets. So they are sorted by their angle, and matched as brackets are.
#include "kyl/data/surface/TriangleLinks_internal.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <optional>
#include <queue>
#include <span>
#include <tuple>
#include <utility>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Matrix3x3.h"

namespace kyl::Data::Surface {

using Multithread::TBBHelper::BreakableParallelForRange;
using Multithread::TBBHelper::MakeBlockedRange;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

// An edge of one triangle.
struct Side {
    std::pair<const MeshVertex*, const MeshVertex*> Ends;  // sorted, only to bring the sides of an edge together
    Triangle* Of;
    int Edge;
    double Angle = 0.0;  // of the triangle about the edge

    const MeshVertex* Start() const { return Of->Vertex[Edge]; }
    bool IsFree() const { return !Of->Neighbor[Edge]; }
};

void Link(const Side& a, const Side& b) {
    a.Of->Neighbor[a.Edge] = b.Of;
    b.Of->Neighbor[b.Edge] = a.Of;
}

// The sides are those of one edge, in the order of the mesh.
void Relink(std::span<Side> sides) {
    const MeshVertex* const start = sides[0].Start();
    const auto leadsIn = [start](const Side& side) { return side.Start() != start; };
    if (std::ranges::none_of(sides, leadsIn)) return;

    Matrix3x3 frame;
    frame.InitLandmarkZ(sides[0].Of->Corner(NextCorner(sides[0].Edge)) - start->Position);
    for (Side& side : sides) {
        side.Of->Neighbor[side.Edge] = nullptr;
        const GVector3 wing = frame * (side.Of->Corner(PreviousCorner(side.Edge)) - start->Position);
        if (const double angle = std::atan2(wing.y, wing.x); !std::isnan(angle)) side.Angle = angle;
    }
    // Where faces lie on each other, one solid ends before the next begins.
    std::ranges::stable_sort(sides, {}, [&](const Side& side) { return std::pair(side.Angle, leadsIn(side)); });

    std::vector<const Side*> open;
    for (const bool isFirstTurn : {true, false}) {  // a solid may lie across the angle where the list begins
        for (const Side& side : sides) {
            if (leadsIn(side)) {
                if (isFirstTurn) open.push_back(&side);
            } else if (side.IsFree() && !open.empty()) {
                Link(*open.back(), side);
                open.pop_back();
            }
        }
    }
    // What is left runs all one way, and is still to be oriented.
    const Side* waiting = nullptr;
    for (const Side& side : sides) {
        if (!side.IsFree()) continue;
        if (waiting) Link(*waiting, side);
        waiting = waiting ? nullptr : &side;
    }
}

bool HasLinkRunningOneWay(const Collection::TableIndexOf<Triangle>& triangles) {
    const auto find = [](const auto& chunk) {
        const bool isFound = std::any_of(chunk.begin(), chunk.end(), [](const Triangle* t) {
            return t && (RunsLikeNeighbor(*t, 0) || RunsLikeNeighbor(*t, 1) || RunsLikeNeighbor(*t, 2));
        });
        return isFound ? std::optional(true) : std::nullopt;
    };
    return BreakableParallelForRange(MakeBlockedRange(triangles), find).has_value();
}

}  // namespace

bool HasLinkRunningOneWay(const MeshCore& mesh) { return HasLinkRunningOneWay(mesh.Triangles); }

// Each piece is walked as if its first triangle were right. If that was the odd one, all others turn. Links that agree
// go before all others, and long edges before short ones: so where not all can agree, as on a Moebius strip, those that
// did still do.
std::vector<bool> FindTurnedTriangles(const Collection::TableIndexOf<Triangle>& triangles) {
    if (!HasLinkRunningOneWay(triangles)) return {};
    std::vector<bool> isTurned(triangles.size()), isReached(triangles.size());
    std::vector<const Triangle*> piece;  // of one walk, in the order of reaching
    const auto reach = [&](const Triangle* t, bool turned) {
        if (isReached[t->TableIndex]) return;
        isReached[t->TableIndex] = true;
        isTurned[t->TableIndex] = turned;
        piece.push_back(t);
    };
    using Disagreement = std::tuple<double, std::uint32_t, int>;  // the square length of the edge, and where it is
    std::priority_queue<Disagreement> disagreements;
    for (const Triangle* const start : triangles) {
        if (!start) continue;
        reach(start, false);
        double area = 0.0, turnedArea = 0.0;
        for (std::size_t i = 0; i < piece.size(); ++i) {
            const Triangle& t = *piece[i];
            area += t.GetArea();
            if (isTurned[t.TableIndex]) turnedArea += t.GetArea();
            for (int k = 0; k < 3; ++k) {
                if (!triangles.IsPresent(t.Neighbor[k]) || isReached[t.Neighbor[k]->TableIndex]) continue;
                if (RunsLikeNeighbor(t, k))
                    disagreements.emplace((t.Corner(NextCorner(k)) - t.Corner(k)).SquareLength(), t.TableIndex, k);
                else
                    reach(t.Neighbor[k], isTurned[t.TableIndex]);
            }
            while (i + 1 == piece.size() && !disagreements.empty()) {
                const auto [square, from, edge] = disagreements.top();
                disagreements.pop();
                reach(triangles[from]->Neighbor[edge], !isTurned[from]);
            }
        }
        if (turnedArea > 0.5 * area)
            for (const Triangle* const t : piece) isTurned[t->TableIndex] = !isTurned[t->TableIndex];
        piece.clear();
    }
    return isTurned;
}

void RelinkCrowdedEdges(MeshCore& mesh, bool withFreeEdges, bool areSolids) {
    if (!areSolids && !HasLinkRunningOneWay(mesh)) return;  // as it is mostly

    std::vector<Side> sides;
    for (Triangle* const t : mesh.Triangles) {
        if (!t || HasRepeatedCorner(*t)) continue;
        for (int k = 0; k < 3; ++k) {
            const Triangle* const n = t->Neighbor[k];
            const bool takesPart =
                n ? mesh.Triangles.IsPresent(n) && (areSolids || RunsLikeNeighbor(*t, k)) && !HasRepeatedCorner(*n)
                  : withFreeEdges;
            if (takesPart) sides.push_back({std::minmax(t->Vertex[k], t->Vertex[NextCorner(k)], std::less<>()), t, k});
        }
    }
    std::ranges::stable_sort(sides, {}, &Side::Ends);
    for (auto first = sides.begin(); first != sides.end();) {
        const auto end = std::find_if(first, sides.end(), [&](const Side& side) { return side.Ends != first->Ends; });
        if (end - first > 2) Relink({first, end});
        first = end;
    }
}

}  // namespace kyl::Data::Surface

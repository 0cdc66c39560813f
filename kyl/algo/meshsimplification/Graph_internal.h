// The mesh as the simplifier's cycles see it: vertices and edges in flat arrays. It has no triangles, only their number
// at each edge; they are found again in the end, by sending the corners of the input through the vertex map.
#pragma once

#include <algorithm>
#include <atomic>
#include <compare>
#include <cstdint>
#include <span>
#include <vector>

#include "kyl/algo/meshsimplification/Simplify.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace vg::meshsimplification {

namespace math {
using Vector3 = kyl::GVector3;
}

// Stands for the error function E(x) = weight * (error + (x - position)^T quadric (x - position)).
struct Vertex {
    double weight = 0.0;  // the area that it stands for, and a share of the border
    double error = 0.0;   // that collapses have spent on it
    math::Vector3 position = {};
    std::array<double, 6> quadric = {};  // xx, xy, xz, yy, yz, zz of a symmetric matrix
};

// The vertex where the sum of both error functions is least. The weights add up to more than 0.
Vertex mergeQuadrics(const Vertex& a, const Vertex& b);
// The same for any weights, and with the edge's length in the error.
Vertex mergeVertices(const Vertex& a, const Vertex& b, const QuadricSettings& settings);
inline double collapseCost(const Vertex& a, const Vertex& b, const QuadricSettings& settings) {
    return mergeVertices(a, b, settings).error;
}
inline math::Vector3 collapsePosition(const Vertex& a, const Vertex& b, const QuadricSettings& settings) {
    return mergeVertices(a, b, settings).position;
}

struct Edge {
    std::uint32_t first = none, second = none;  // the lower index first

    std::uint32_t otherEnd(std::uint32_t v) const { return first ^ second ^ v; }
    friend auto operator<=>(const Edge&, const Edge&) = default;
};

enum class EdgeState : std::uint8_t {
    Free = 0,      // may be matched; its cost is computed anew in each cycle
    Matched = 1,   // favoured by both its ends
    Blocked = 2,   // touches a matched edge
    Fixed = 3,     // never collapsed
    Selected = 4,  // for a collapse; when that fails, it sits out two cycles, unless a neighbour is collapsed
    Resting = 5,   // in the second of them
};

template <class Value>
using Neighborhoods = kyl::Collection::PackedLists<Value, std::uint32_t>;

struct Valences {
    static constexpr std::uint8_t Border = 1, Manifold = 2, Most = 255;
    static std::uint8_t saturated(std::ptrdiff_t count) {
        return std::uint8_t(std::clamp<std::ptrdiff_t>(count, 0, Most));
    }

    std::uint8_t minEdgeMultiplicity = 0, maxEdgeMultiplicity = 0;  // of the input, and Manifold
    std::vector<std::uint8_t> edgeMultiplicities;                   // how many triangles use each edge
};

struct TriangleCountAndVertices {
    std::size_t triangleCount = 0;
    std::vector<Vertex> vertices;
};

struct Graph {
    std::size_t triangleCount = 0;
    std::vector<Vertex> vertices;
    Neighborhoods<std::uint32_t> vertexEdges;
    std::vector<Edge> edges;  // the next three are indexed like these
    Valences valences;
    std::vector<EdgeState> edgeStates;
    std::vector<double> edgeCosts;

    // Computes the costs of the free edges, and frees the matched and blocked ones, whose ends haven't changed.
    void evaluateEdges(const QuadricSettings& settings);
};

inline bool isDegenerate(const InputTriangle& t) { return t[0] == t[1] || t[1] == t[2] || t[2] == t[0]; }

// Empty when the progress is cancelled.
Graph constructGraph(std::span<const InputTriangle> triangles, std::span<const InputPoint> points,
                     const Settings& settings, Progress progress);

// Chooses the edges of a cycle: no two share a vertex, and the cheapest stand first. Tells whether the maximum error
// has refused so many that this cycle is the last. favoredEdges is working memory.
bool selectEdgesToCollapse(std::vector<std::uint32_t>& selectedEdges, std::vector<std::uint32_t>& favoredEdges,
                           Graph& graph, const SimplificationTarget& target, const Settings& settings);

// ---- Large arrays, and parallel loops over their 32-bit indices

template <class T>
void resizeLarge(std::vector<T>& array, std::size_t size) {
    // Room that stays untouched costs nothing, and spares a move when a later slice or cycle needs a little more.
    if (size > array.capacity()) kyl::ReserveLarge(array, size + size / 4);
    array.resize(size);
}

template <class Body>
void forEachIndex(std::size_t first, std::size_t last, std::size_t grain, const Body& body) {
    using namespace kyl::Multithread;
    TBBHelper::ParallelForEach(Indices(std::uint32_t(first), std::uint32_t(last), grain), body);
}

template <class Body>
void forEachIndex(std::size_t count, const Body& body) {
    forEachIndex(0, count, 2048, body);
}

// Calls the body for each index, and counts how often it says true.
template <class Body>
std::uint32_t countIndices(std::size_t first, std::size_t last, std::size_t grain, const Body& body) {
    using namespace kyl::Multithread;
    std::atomic<std::uint32_t> total = 0;
    TBBHelper::ParallelForRange(Indices(std::uint32_t(first), std::uint32_t(last), grain), [&](const auto& chunk) {
        std::uint32_t count = 0;
        for (const std::uint32_t i : chunk) count += body(i);
        total += count;
    });
    return total;
}

// What gather(i, list) appends, in the order of the indices.
template <class Value, class Gather>
std::vector<Value> gatherInOrder(std::size_t count, const Gather& gather) {
    using namespace kyl::Multithread;
    const auto fold = [&](const auto& chunk, std::vector<Value> list) {
        for (const std::uint32_t i : chunk) gather(i, list);
        return list;
    };
    const auto join = [](std::vector<Value> left, std::vector<Value> right) {
        left.insert(left.end(), right.begin(), right.end());
        return left;
    };
    return TBBHelper::ParallelReduce(Indices(0, std::uint32_t(count), 4096), std::vector<Value>(), fold, join);
}

// For slots that one task writes while others read them, where the old and the new value lead to the same decision.
template <class T>
T peek(T& slot) {
    return std::atomic_ref(slot).load(std::memory_order_relaxed);
}
template <class T>
void poke(T& slot, T value) {
    std::atomic_ref(slot).store(value, std::memory_order_relaxed);
}

// Keeps the lists before "first", and makes room for those from there up to "last", of lengthOf(i) values each.
template <class Value, class LengthOf>
void layOut(Neighborhoods<Value>& lists, std::size_t first, std::size_t last, const LengthOf& lengthOf) {
    std::vector<std::uint32_t>& starts = lists.Starts;
    resizeLarge(starts, last + 1);
    forEachIndex(first, last, 1024, [&](std::uint32_t i) { starts[i + 1] = std::uint32_t(lengthOf(i)); });
    for (std::size_t i = first; i < last; ++i) starts[i + 1] += starts[i];
    resizeLarge(lists.Values, starts[last]);
}

}  // namespace vg::meshsimplification

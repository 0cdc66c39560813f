// The parallel simplifier: quadric edge collapses on a mesh that is given as two plain arrays. For a Mesh, there is
// kyl::Algo::Deformation::ReduceMesh.
//
//     const auto result = simplify(triangles.begin(), triangles.end(), points.begin(), points.end(),
//                                  {.triangleCount = 10'000}, Settings(), Progress());
//     if (const auto* reduced = std::get_if<IndexedTriangles>(&result)) ...
//
// With the default settings the topology stays, and no triangle turns by more than 50 degrees in one collapse. Whether
// far parts of the mesh come to cut each other isn't looked at. The result is the same on any number of threads.
#pragma once

#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <iterator>
#include <memory>
#include <numbers>
#include <optional>
#include <span>
#include <utility>
#include <variant>
#include <vector>

namespace vg::meshsimplification {

constexpr std::uint32_t none = 0xFFFF'FFFF;  // in place of an index

// The cost of a collapse is the mean square distance of the new vertex from the planes that it stands for.
struct QuadricSettings {
    // Times the root of the edge's length, added: on a plane, short edges go first. Both in mean edges of the mesh.
    double edgeLengthWeight = 5e-10;
    double maxErrorWeightExponent = 0.0;  // see SimplificationTarget::maxError
    double borderWeight = 0.1;            // of the planes that stand upright on border edges, and hold them
    bool borderWeightIsRelative = true;   // to the diagonal of the points' box
    double normalWeight = 1.0;            // of the tangent plane at each vertex, beside those of its triangles
};

struct Settings {
    struct Rules {
        bool checkTopology = true;
        bool lockBorderEdges = false;       // edges of one triangle aren't collapsed
        bool lockBorderVertices = false;    // nor any edge that touches them: border vertices stay exactly
        bool lockNonManifoldEdges = false;  // nor edges of three or more triangles
        bool keepIsolatedPieces = true;     // a lone triangle or a tetrahedron doesn't vanish
        // Between the normals of a triangle before and after a collapse; without it, triangles may turn over.
        std::optional<double> minNormalCosine = std::cos(50.0 * std::numbers::pi / 180.0);
    };

    // Each cycle matches edges that share no vertex, and collapses the cheapest of them.
    double aggressiveness = 0.6;     // the share that it collapses, from 0 to 1: less is slower and better
    bool sortKeptEdges = true;       // by cost, even when all are kept
    double maxErrorStopRatio = 0.5;  // the run ends when maxError refuses this share of the matched edges
    double maxErrorScale = 4.0;
    std::size_t maxCycles = 1000;
    bool deterministic = false;  // asks for the same bits in every run, which all runs give at present
    std::size_t maxMatchingIterations = 6;
    double matchingStopFraction = 0.05;  // matching ends when an iteration adds no more, for each vertex
    Rules rules = {};
    // Pairs of vertices whose edges keep their course as borders do, though there are triangles on both sides.
    std::vector<std::array<std::uint32_t, 2>> heldEdges = {};
    std::vector<bool> lockedVertices = {};  // one for each point, or none: edges that touch these aren't collapsed
    // One for each point, or none: red, green and blue from 0 to 1, and a value, which counts like another colour.
    // Vertices keep to the lines where colours end or bend, a little as if they were creases. They stay the caller's.
    std::span<const std::array<float, 4>> colors = {};
    QuadricSettings quadricSettings = {};
};

struct TriangleCountAndVertices;

// The run ends as soon as one of the counts is met; without any, when nothing more can be collapsed.
struct SimplificationTarget {
    std::optional<std::size_t> vertexCount = {};  // points that no triangle uses stay, and count
    std::optional<std::size_t> triangleCount = {};
    // A collapse is refused when cost * area^(1 - maxErrorWeightExponent) >= (maxErrorScale * maxError^2)^2, with the
    // area that the new vertex stands for. That is no bound on distances.
    std::optional<double> maxError = {};

    bool isReached(std::size_t vertices, std::size_t triangles) const;
    // How many vertices, and how many triangles, may still go.
    std::pair<std::size_t, std::size_t> excess(std::size_t vertices, std::size_t triangles) const;
    bool isNotReached(const TriangleCountAndVertices& result) const;  // false without a count
};

enum class ReturnCode : std::uint32_t {
    NoTrianglesLeft = 0,
    NothingToDo = 1,  // the target is met already, or no edge was chosen
    Cancelled = 2,
};

enum class Note : std::uint32_t {
    TriangleCountChanged = 0,  // it isn't what the cycles had counted, as with doubled triangles
    TriangleCountChangedUnderTopologyRules = 1,
    TargetNotReached = 2,
};

template <class Point, class Triangle>
struct Triangulation {
    std::vector<Point> points;
    std::vector<Triangle> triangles;  // those that are left, in their order and with their orientation
    std::vector<Note> notes;
};

using InputPoint = std::array<double, 3>;
using InputTriangle = std::array<unsigned, 3>;
using IndexedTriangles = Triangulation<InputPoint, InputTriangle>;
using SimplifyResult = std::variant<ReturnCode, IndexedTriangles>;

// For each vertex of an old numbering, its index in a new one.
class VertexMap {
public:
    VertexMap() = default;
    explicit VertexMap(std::uint32_t count) : vertexCount(count) {}  // the identity

    bool isIdentity() const { return map.empty(); }
    std::uint32_t count() const { return vertexCount; }
    std::size_t oldCount() const { return isIdentity() ? vertexCount : map.size(); }
    std::vector<std::uint32_t> releaseMap() { return std::exchange(map, {}); }
    void compose(const VertexMap& next);  // this one, followed by the next; none stays none

    std::uint32_t vertexCount = none;  // of the new numbering
    std::vector<std::uint32_t> map;    // empty for the identity
};

// Tells a callback of each step from 0 to 1; it answers false to cancel. Copies share their state, and the end of any
// of them reports all that is left, unless an exception is under way. Threads may share it.
class Progress {
public:
    explicit Progress(std::function<bool(double step)> callback = {}, double weight = 1.0);
    Progress(const Progress&) = default;
    Progress(Progress&&) = default;  // the source reports nothing more
    ~Progress() noexcept(false);

    bool Advance(double step);              // no farther than to 1; false once it is cancelled
    Progress subProgress(double fraction);  // whose whole way is that fraction of this one's
    bool isCancelled() const;

private:
    struct SharedData;
    std::shared_ptr<SharedData> m_Data;
};

namespace detail {
SimplifyResult simplifyArrays(std::span<const InputTriangle> triangles, std::span<const InputPoint> points,
                              const SimplificationTarget& target, const Settings& settings, VertexMap& vertexMap,
                              Progress& progress);
}

// Triangles with a repeated index are dropped; an index beyond the points throws InvalidArgumentsException. With a
// triangulation as the result, the map leads from the input points to its points.
template <std::contiguous_iterator TriangleIterator, std::contiguous_iterator PointIterator>
SimplifyResult simplify(const TriangleIterator& triangleFirst, const TriangleIterator& triangleLast,
                        const PointIterator& pointFirst, const PointIterator& pointLast,
                        const SimplificationTarget& target, const Settings& settings, VertexMap& vertexMap,
                        Progress progress) {
    return detail::simplifyArrays({triangleFirst, triangleLast}, {pointFirst, pointLast}, target, settings, vertexMap,
                                  progress);
}

template <std::contiguous_iterator TriangleIterator, std::contiguous_iterator PointIterator>
SimplifyResult simplify(const TriangleIterator& triangleFirst, const TriangleIterator& triangleLast,
                        const PointIterator& pointFirst, const PointIterator& pointLast,
                        const SimplificationTarget& target, const Settings& settings, Progress progress) {
    VertexMap vertexMap;
    return simplify(triangleFirst, triangleLast, pointFirst, pointLast, target, settings, vertexMap,
                    std::move(progress));
}

}  // namespace vg::meshsimplification

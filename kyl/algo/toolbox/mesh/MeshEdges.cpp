// Lengths of edges, which are stored with the triangles on request, angles between neighbours, and splits in the middle
// of an edge. Triangles are named by their table indices.
#include "kyl/algo/toolbox/mesh/MeshEdges.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/surface/edit/TriangleToolbox.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::MeshToolbox {

using namespace Multithread::TBBHelper;
using Data::ExtraData::MeshTriangleMaxSqEdgeLength;
using Data::Surface::MeshExt;
using TriangleToolbox::LongestEdgeAndIndex;

namespace {

// Edge k runs from corner k to the next one. The pair from InsertOnEdge is handed on as it is: a
// split on the border uses its first triangle, an inner split uses both.
std::pair<Triangle*, Triangle*> SplitInMiddle(MeshExt& mesh, Triangle& t, int edge) {
    const GPointDouble middle = (t.Corner(edge) + t.Corner(Data::Primitive::NextCorner(edge))) * 0.5;
    return TriangleToolbox::InsertOnEdge(mesh, &t, middle, unsigned(edge));
}

}  // namespace

// ---- Measures

double ComputeMaxEdgeLengthInMesh(const Mesh& mesh) {
    const int id = General::GetFactoryTypeId<MeshTriangleMaxSqEdgeLength>();
    // The stored squares are used only if every triangle has one, since the loop reads them
    // without a check. They are taken as they stand, not measured again.
    const bool isStored = mesh.IsExtraDataDefinedOnAllTriangles(id);
    const auto squareOf = [&](const Triangle& t) {
        return isStored ? static_cast<const MeshTriangleMaxSqEdgeLength*>(t.ExtraData.GetExtraData(id))->Scalar
                        : LongestEdgeAndIndex(t).first;
    };
    const auto measure = [&](const auto& chunk, double largest) {
        for (const Triangle* const t : chunk) largest = std::max(largest, squareOf(*t));
        return largest;
    };
    const auto triangles = mesh.GetTriangles();
    // The chunks compare squares, so a single root at the end is enough. The start value 0 is also
    // the answer for a mesh without triangles.
    return std::sqrt(ParallelReduce(MakeBlockedRange(triangles), 0.0, measure, std::ranges::max));
}

// Gives the smallest and the largest of the triangles' squared longest edges: one with sides 3, 4
// and 5 contributes 25. Each triangle also keeps its square and the edge's index, and
// ComputeMaxEdgeLengthInMesh reads the squares instead of measuring.
std::optional<std::array<double, 2>> ComputeMaxTriangleSqEdgeLength(Mesh& mesh) {
    if (mesh.IsEmpty()) return std::nullopt;
    const int id = General::GetFactoryTypeId<MeshTriangleMaxSqEdgeLength>();
    // The storage must be there before the parallel loop, which writes through the pointer it
    // gets. Each triangle belongs to one chunk, so no two threads write to the same entry.
    mesh.AddTriangleExtraData(id, nullptr);

    using Range = std::array<double, 2>;
    const auto join = [](const Range& a, const Range& b) { return Range{std::min(a[0], b[0]), std::max(a[1], b[1])}; };
    const auto measure = [&](const auto& chunk, Range range) {
        for (Triangle* const t : chunk) {
            auto& stored = *static_cast<MeshTriangleMaxSqEdgeLength*>(t->ExtraData.GetExtraData(id));
            std::tie(stored.Scalar, stored.Edge) = LongestEdgeAndIndex(*t);
            range = join(range, {stored.Scalar, stored.Scalar});
        }
        return range;
    };
    const auto triangles = mesh.GetTriangles();
    // The range starts reversed, with the largest double as its low end and 0 as its high end, so
    // the first measured triangle replaces both.
    const Range range =
        ParallelReduce(MakeBlockedRange(triangles), Range{std::numeric_limits<double>::max(), 0.0}, measure, join);
    // A range that is still reversed means that nothing was measured.
    return range[1] >= range[0] ? std::optional(range) : std::nullopt;
}

double ComputeAverageAngleBetweenTriangles(
    const Data::Surface::IteratorDetails::MeshRangeImpl<Triangle, 0>& triangles) {
    struct Total {
        double Sum = 0.0;
        std::uint64_t Count = 0;
    };
    const auto measure = [](const auto& chunk, Total total) {
        for (const Triangle* const t : chunk) {
            const GVector3 own = t->GetNormal(1);
            for (const Triangle* const neighbor : t->Neighbor) {
                // Free edges add nothing. An edge between two triangles of the range is met from
                // both sides and counts twice in the sum and in the number, which cancels out in
                // the mean.
                if (!neighbor) continue;
                const GVector3 other = neighbor->GetNormal(1);
                total.Sum += std::abs(own.x * other.x + own.y * other.y);
                ++total.Count;
            }
        }
        return total;
    };
    const auto join = [](const Total& a, const Total& b) { return Total{a.Sum + b.Sum, a.Count + b.Count}; };
    // Sums of floating-point numbers depend on how they are grouped. The deterministic form splits
    // the range the same way each time, so repeated runs give the same result.
    const Total total = ParallelDeterministicReduce(MakeBlockedRange(triangles), Total(), measure, join);
    return total.Count == 0 ? 0.0 : total.Sum / double(total.Count);
}

// ---- Splits

std::optional<std::array<std::uint32_t, 2>> ComputeSplitEdgeBorderTriangle(std::uint32_t triangle, std::uint8_t edge,
                                                                           MeshExt& mesh) {
    // Both numbers are checked before the triangle is fetched. The edge is unsigned, so one
    // comparison is enough for it.
    if (edge > 2 || triangle >= mesh.GetTriangleCount()) return std::nullopt;
    Triangle& t = mesh.GetTriangle(triangle);
    // Only a free edge is split here; one with a neighbour is left to ComputeSplitEdgeTriangles.
    if (t.Neighbor[edge]) return std::nullopt;
    return std::array{triangle, SplitInMiddle(mesh, t, edge).first->TableIndex};
}

std::optional<std::array<std::uint32_t, 4>> ComputeSplitEdgeTriangles(std::uint32_t first, std::uint32_t second,
                                                                      MeshExt& mesh) {
    if (std::max(first, second) >= mesh.GetTriangleCount()) return std::nullopt;
    Triangle& t = mesh.GetTriangle(first);
    // The place in the neighbour array is also the index of the edge: a second triangle found at
    // place 1 lies across edge 1. Place 3 is the end of the array and means that the two share no
    // edge.
    const auto edge = int(std::ranges::find(t.Neighbor, &mesh.GetTriangle(second)) - t.Neighbor);
    if (edge == 3) return std::nullopt;
    const auto [near, far] = SplitInMiddle(mesh, t, edge);
    if (!near) return std::nullopt;
    // The two triangles the caller named come first, then the two that InsertOnEdge returned.
    return std::array{first, second, near->TableIndex, far->TableIndex};
}

// ---- Positions

bool VerticesAreEqual(const MeshVertex& a, const MeshVertex& b) {
    return a == b || Math::Utility::EqualR(a.Position, b.Position);
}

bool TriVerticesAreEqual(const Triangle& a, const Triangle& b) {
    // The order of the corners doesn't matter, nor does the way the triangles face: corners p, q,
    // r match r, q, p.
    return std::ranges::all_of(b.Vertex, [&](const MeshVertex* v) {
        return std::ranges::any_of(a.Vertex, [&](const MeshVertex* w) { return VerticesAreEqual(*v, *w); });
    });
}

}  // namespace kyl::Algo::MeshToolbox

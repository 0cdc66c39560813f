/*
 * Walks around a vertex from triangle to triangle and notes the edges there that have no
 * neighbour. The walk goes forward first, then backward from the start if it met a border;
 * CheckTriangleFreeEdges looks at each triangle and can end the walk early. A separate parallel
 * search looks for a triangle in a table.
 */
#include "kyl/data/surface/VertexFreeEdges_internal.h"

#include <algorithm>
#include <optional>

#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface {

using Primitive::PreviousCorner;
using Primitive::TriangleFanCursor;

bool CheckTriangleFreeEdges(VertexFreeEdges& found, Triangle& t) {
    const int corner = t.FindVertexIndex(found.Vertex);
    if (corner < 0) return false;
    // The edges that start and end at this corner: for corner 0 these are 0 and 2.
    for (const int edge : {corner, PreviousCorner(corner)}) {
        if (t.Neighbor[edge]) continue;
        if (!found.AreAllowed) {
            found.IsRefused = true;
            return true;
        }
        // Count must be below 2 here, the size of both arrays, so the search has to stop once this
        // returns true.
        found.Triangles[found.Count] = &t;
        found.Edges[found.Count] = edge;
        if (++found.Count == 2) return true;
    }
    return false;
}

int CollectVertexFreeEdges(const TriangleFanCursor& start, VertexFreeEdges& found) {
    if (!start.GetTriangle()) return 0;
    TriangleFanCursor at = start;
    do {
        if (CheckTriangleFreeEdges(found, *at.GetTriangle())) return 0;
        at.Forward();
    } while (at.IsInside() && at.GetTriangle() != start.GetTriangle());

    // A broken link on the way forward skips the way back and gives 1.
    if (at.GetState() == TriangleFanCursor::State::Border) {
        at = start;
        // Begins one step back, since a second look at the start would count its free edge twice.
        for (at.Backward(); at.IsInside() && at.GetTriangle() != start.GetTriangle(); at.Backward())
            if (CheckTriangleFreeEdges(found, *at.GetTriangle())) return 0;
    }
    return at.GetState() == TriangleFanCursor::State::Broken ? 1 : 0;
}

bool ContainsTriangleParallel(const Collection::TableIndexOf<Triangle>& triangles, const Triangle* t) {
    using namespace Multithread::TBBHelper;
    constexpr std::size_t grain = 2048;  // triangles for each task
    const auto search = [t](const auto& chunk) {
        return std::find(chunk.begin(), chunk.end(), t) == chunk.end() ? std::nullopt : std::optional(true);
    };
    return BreakableParallelForRange(MakeBlockedRange(triangles, grain), search).has_value();
}

}  // namespace kyl::Data::Surface

// Whether an edge joins two vertices, as flips have to ask: the mesh mustn't get it twice.
#pragma once

#include <optional>

#include "kyl/data/primitive/TriangleFanCursor.h"

namespace kyl::Data::Primitive {

enum class Joined {
    No,
    Yes,
    Unknown,  // the links around a are broken
};

// Looks for a triangle with both vertices, but for "except1" and "except2", which may be null. atA has the vertex a,
// and atB has b: at a pinched vertex, other fans than theirs aren't seen. The vertex with fewer triangles decides, so
// that one with thousands doesn't make each flip around it slow.
inline Joined FindCommonEdge(const Triangle& atA, const MeshVertex* a, const Triangle& atB, const MeshVertex* b,
                             const Triangle* except1 = nullptr, const Triangle* except2 = nullptr) {
    // Nothing when the fan goes on after so many triangles.
    const auto search = [&](const Triangle& start, const MeshVertex* centre, const MeshVertex* other,
                            int mostTriangles) {
        std::optional<Joined> found = Joined::No;
        const auto state = WalkFan(&start, centre, [&](const Triangle& t, int) {
            if (&t != except1 && &t != except2 && t.FindVertexIndex(other) >= 0)
                found = Joined::Yes;
            else if (--mostTriangles < 0)
                found.reset();
            return found != Joined::No;
        });
        return state == TriangleFanCursor::State::Broken ? Joined::Unknown : found;
    };
    constexpr int UsualTriangles = 64;
    for (int most = UsualTriangles;; most *= 2) {
        if (const auto found = search(atA, a, b, most)) return *found;
        if (const auto found = search(atB, b, a, most); found && *found != Joined::Unknown) return *found;
    }
}

// The same, as the walk around a corner of a triangle finds it. For the mode see Triangle::TriangleAroundVertex.
inline bool HasEdgeTo(const Triangle& t, const MeshVertex* corner, const MeshVertex* other, int mode = 0) {
    Collection::TableSimpleOf<MeshVertex>* const noList = nullptr;
    return t.VerticesAroundVertex(corner, noList, /*throwOnError=*/false, mode, other) == Triangle::FanResult::Found;
}

}  // namespace kyl::Data::Primitive

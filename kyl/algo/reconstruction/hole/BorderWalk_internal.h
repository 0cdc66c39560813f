// The way from one free edge of a mesh to the next, around a hole.
#pragma once

#include <bit>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/volume/KylContTriExtList.h"

namespace kyl::Algo::Reconstruction::Details {

struct FreeEdge {
    Triangle* Of = nullptr;
    int Edge = 0;

    MeshVertex* Start() const { return Of->Vertex[Edge]; }
    MeshVertex* End() const { return Of->Vertex[Data::Primitive::NextCorner(Edge)]; }
    bool operator==(const FreeEdge&) const = default;
};

// The free edge that starts where this one ends, in the same fan of triangles. None when links contradict each other.
inline std::optional<FreeEdge> NextInFan(const FreeEdge& edge) {
    Data::Primitive::TriangleFanCursor at(edge.Of, edge.End());
    do at.Forward();
    while (at.IsInside() && at.GetTriangle() != edge.Of);
    if (at.GetState() != Data::Primitive::TriangleFanCursor::State::Border) return {};
    return FreeEdge{at.GetTriangle(), at.GetCorner()};
}

// Holes that touch in a vertex leave several fans of triangles there, and the border of a hole leads from one of them
// to the next one across the gap. Around the triangles of a fan it would come into the neighbouring hole, and around a
// triangle that hangs in the hole by its corners back to where it began.
class WaysAcrossGaps {
public:
    explicit WaysAcrossGaps(std::vector<FreeEdge> all);  // free edges of the mesh
    std::optional<FreeEdge> Next(const FreeEdge& edge) const;

private:
    static std::uint64_t KeyOf(const FreeEdge& edge);
    void LinkFans(const FreeEdge* first, const FreeEdge* last);  // of the free edges that start at one vertex

    std::unordered_map<std::uint64_t, FreeEdge> m_Next;  // where it isn't that of the same fan
};

// The ring of free edges from the first on, or null. As links lead both ways, each free edge follows one other only: so
// the walk comes back to the first. Beside a triangle with a repeated corner it may come into another ring instead, and
// is given up when it meets an edge again that it has marked (Brent's search for cycles).
template <class Next>
std::unique_ptr<Data::Surface::KylContTriExtList> WalkBorder(const FreeEdge& first, const Next& next) {
    auto contour = std::make_unique<Data::Surface::KylContTriExtList>();
    std::optional<FreeEdge> at = first;
    FreeEdge marked;
    do {
        if (marked == *at) return nullptr;
        if (std::has_single_bit(contour->Count + 1u)) marked = *at;
        contour->InsertLast(at->Start(), at->Of);
        at->Start()->ScanningDirectionGet(contour->Last->ScanningDirection);
        at = next(*at);
        if (!at) return nullptr;
    } while (*at != first);
    return contour;
}

}  // namespace kyl::Algo::Reconstruction::Details

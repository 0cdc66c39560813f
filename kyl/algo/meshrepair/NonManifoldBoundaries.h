// The holes that a mesh will have when some of its triangles are taken out.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshRepair::Details {

// The closed lines, through vertices, between the given triangles and the rest of their mesh. Where one runs into the
// border of the mesh, or into links that contradict each other, there is no line. Triangles that touch a line are no
// start for another one.
std::vector<Multiline> ExtractNonManifoldBoundaries(const std::vector<const Triangle*>& triangles, GPolyhedron& mesh);

// ---- Its steps

// The triangles to take out, and those of them from which a line may still start.
struct NonManifoldTriangleSet {
    struct Record {
        std::uint32_t Position;       // in Triangles
        std::uint32_t TriangleIndex;  // in the mesh
    };

    explicit NonManifoldTriangleSet(const std::vector<const Triangle*>& triangles);  // which must outlive the set

    bool Contains(const Triangle* t) const { return m_MayStart.contains(t); }
    bool MayStart(const Triangle* t) const { return m_MayStart.at(t); }
    void RuleOut(const Triangle* t) { m_MayStart.at(t) = false; }  // its record is dropped when its turn comes

    const std::vector<const Triangle*>* Triangles;
    std::vector<Record> Remaining;  // the next one last

private:
    std::unordered_map<const Triangle*, bool> m_MayStart;
};

using TriangleEdge = std::pair<Triangle*, std::int8_t>;  // null and -1: none

// Uses up records until a triangle has a neighbour outside the set, and gives the first such edge.
TriangleEdge GetStartingElement(NonManifoldTriangleSet& set, GPolyhedron& mesh);
// The line from the start of that edge, against the way in which the triangles turn; empty when it doesn't close. Rules
// out the triangles along it.
Multiline ComputeNonManifoldBoundary(NonManifoldTriangleSet& set, const TriangleEdge& start);

bool IsTriangleDegenerated(const Triangle& t);  // two corners are the same vertex

}  // namespace kyl::Algo::MeshRepair::Details

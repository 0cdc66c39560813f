// How well a corner of a hole's contour can be cut off by a triangle, an ear. All take the cell before the corner: the
// ear joins its vertex, that of the next cell, and that of the one after.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/algo/reconstruction/hole/RemainingCorners_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/volume/KylContTriExtList.h"

namespace kyl::Algo::Reconstruction::Details {

using Data::Surface::KylContTriExtCell;

// Gives the inverse of the sum of three angles: of the corner, and between the ear and the triangles beyond its two
// edges. The ear is acceptable when the sum is below 170 degrees; where one angle alone is above, the priority drops.
bool CornerPriority(KylContTriExtCell& cell, double* priority);
bool CornerPriorityOfPoints(const Math::Algebra::GPointDouble& a, const Math::Algebra::GPointDouble& b,
                            const Math::Algebra::GPointDouble& corner, const Data::Primitive::Triangle* beyondA,
                            const Data::Primitive::Triangle* beyondB, double* priority);

// Whether it bends by more than a right angle against a triangle beyond its two edges.
bool IsEarFolded(const KylContTriExtCell& cell);

// The vector area of a contour (Newell's normal). It points to the side from which a patch would be seen.
Math::Algebra::GVector3 GetAreaOfHole(const Data::Surface::KylContTriExtList& border);
// The side from which a contour looks like a polygon, to which its ears should face. None when it isn't roughly level.
std::optional<Math::Algebra::GVector3> FindFrontOfHole(const Data::Surface::KylContTriExtList& border);
// Whether the ear, seen from there, fails to be one of the polygon: it shows its back, or covers another vertex.
// "blocker" as below. Without "corners", the test takes a walk around the contour.
bool IsEarAstray(const KylContTriExtCell& cell, const Math::Algebra::GVector3& front,
                 const KylContTriExtCell** blocker = nullptr, const RemainingCorners* corners = nullptr);

// Whether another vertex of the contour is in the way: in the circle around the ear and in front of it, or with a wall
// thickness so near that the ear would cross the wall.
// "blocker", which may be null, gets the cell of that vertex; the cell itself for an ear without a circle.
bool IsEarBlocked(const KylContTriExtCell& cell, std::optional<double> wallThickness,
                  const KylContTriExtCell** blocker = nullptr, const RemainingCorners* corners = nullptr);

// Whether blocks(cell) holds for a cell that isn't one of the ear's three, which "blocker" gets unless it is null. It
// may only hold within the limits, where "corners" are searched; without these, the test takes a walk around the
// contour.
template <class Blocks>
bool AnyOtherCell(const KylContTriExtCell& cell, const Blocks& blocks, const KylContTriExtCell** blocker,
                  const RemainingCorners* corners, std::initializer_list<RemainingCorners::Limit> limits) {
    const KylContTriExtCell* found = nullptr;
    if (corners) {
        found = corners->Find(limits, [&](const KylContTriExtCell& other) {
            return &other != &cell && &other != cell.Next && &other != cell.Next->Next && blocks(other);
        });
    } else {  // those near the ear are the most likely
        const KylContTriExtCell *ahead = cell.Next->Next, *behind = &cell;
        for (bool forwards = true; ahead->Next != behind && !found; forwards = !forwards) {
            const KylContTriExtCell* const other = forwards ? ahead = ahead->Next : behind = behind->Prev;
            if (blocks(*other)) found = other;
        }
    }
    if (found && blocker) *blocker = found;
    return found;
}

// A triangle to measure with: its vertices and neighbours know nothing of it.
struct LooseTriangle : Data::Primitive::Triangle {
    using MeshVertex = Data::Primitive::MeshVertex;
    LooseTriangle(MeshVertex* a, MeshVertex* b, MeshVertex* c, const std::array<Triangle*, 3>& neighbors = {}) {
        Vertex[0] = a, Vertex[1] = b, Vertex[2] = c;
        std::ranges::copy(neighbors, Neighbor);
    }
    ~LooseTriangle() {
        std::ranges::fill(Vertex, nullptr);
        std::ranges::fill(Neighbor, nullptr);
    }
};

// Whether the mesh has the edge already that would close the ear.
bool IsHoleVertexAlreadyLinked(const KylContTriExtCell& cell);

// Whether the sides of the triangle on three cells are all shorter.
bool RespectsMaxLength(const KylContTriExtCell& cell, const std::optional<double>& squareMaximum);

}  // namespace kyl::Algo::Reconstruction::Details

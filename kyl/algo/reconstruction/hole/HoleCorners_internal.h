// How well a corner of a hole's contour can be cut off by a triangle, an ear. All take the cell before the corner: the
// ear joins its vertex, that of the next cell, and that of the one after.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/algo/reconstruction/hole/HoleEars_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/volume/KylContTriExtList.h"
#include "kyl/partition/PlainBox.h"

namespace kyl::Algo::Reconstruction::Details {

using Data::Surface::KylContTriExtCell;

// The remaining corners of a long contour, to find those in a region without a walk around it: a balanced tree of
// boxes, in the order of the corners along the contour.
class RemainingCorners {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using Box = Partition::PlainBox;

    RemainingCorners(const HoleEars& ears, std::uint32_t count);
    void Remove(std::uint32_t ear);  // the vertex of its cell

    // A cell for which isWanted(cell) holds, and mayHold(box) for all boxes around its vertex; null when there is none.
    template <class MayHold, class IsWanted>
    const KylContTriExtCell* Find(const MayHold& mayHold, const IsWanted& isWanted, std::size_t node = 1) const {
        if (m_Boxes[node].Low.x > m_Boxes[node].High.x || !mayHold(m_Boxes[node])) return nullptr;
        if (node >= m_LeafCount) {
            const KylContTriExtCell& cell = m_Ears.Cell(std::uint32_t(node - m_LeafCount));
            return isWanted(cell) ? &cell : nullptr;
        }
        const KylContTriExtCell* const found = Find(mayHold, isWanted, 2 * node);
        return found ? found : Find(mayHold, isWanted, 2 * node + 1);
    }

private:
    void Unite(std::size_t node);

    const HoleEars& m_Ears;
    std::size_t m_LeafCount;
    std::vector<Box> m_Boxes;  // that of node i is around those of 2 i and 2 i + 1
};

// Gives the inverse of the sum of three angles: of the corner, and between the ear and the triangles beyond its two
// edges. The ear is acceptable when the sum is below 170 degrees; where one angle alone is above, the priority drops.
bool CornerPriority(KylContTriExtCell& cell, double* priority);
bool CornerPriorityOfPoints(const Math::Algebra::GPointDouble& a, const Math::Algebra::GPointDouble& b,
                            const Math::Algebra::GPointDouble& corner, const Data::Primitive::Triangle* beyondA,
                            const Data::Primitive::Triangle* beyondB, double* priority);

// Whether it bends by more than a right angle against a triangle beyond its two edges.
bool IsEarFolded(const KylContTriExtCell& cell);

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
                  const KylContTriExtCell** blocker = nullptr);

// Whether blocks(cell) holds for a cell that isn't one of the ear's three, which "blocker" gets unless it is null.
// Those near the ear along the contour are the most likely, so they come first.
template <class Blocks>
bool AnyOtherCell(const KylContTriExtCell& cell, const Blocks& blocks, const KylContTriExtCell** blocker) {
    const KylContTriExtCell *ahead = cell.Next->Next, *behind = &cell;
    for (bool forwards = true; ahead->Next != behind; forwards = !forwards) {
        const KylContTriExtCell* const other = forwards ? ahead = ahead->Next : behind = behind->Prev;
        if (!blocks(*other)) continue;
        if (blocker) *blocker = other;
        return true;
    }
    return false;
}

// A triangle to measure with: its vertices know nothing of it.
struct LooseTriangle : Data::Primitive::Triangle {
    using MeshVertex = Data::Primitive::MeshVertex;
    LooseTriangle(MeshVertex* a, MeshVertex* b, MeshVertex* c) { Vertex[0] = a, Vertex[1] = b, Vertex[2] = c; }
    ~LooseTriangle() { Vertex[0] = Vertex[1] = Vertex[2] = nullptr; }
};

// Whether the mesh has the edge already that would close the ear.
bool IsHoleVertexAlreadyLinked(const KylContTriExtCell& cell);

// Whether the sides of the triangle on three cells are all shorter.
bool RespectsMaxLength(const KylContTriExtCell& cell, const std::optional<double>& squareMaximum);

}  // namespace kyl::Algo::Reconstruction::Details

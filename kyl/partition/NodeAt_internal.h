// The places of VoxBaseMulti where a point lies, or goes to, as the library itself asks for them.
#pragma once

#include <cstdint>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Partition::Octree3D {

struct FoundNode {
    VoxOctree3D* Node = nullptr;  // null: the point lies outside
    Math::Algebra::GPointDouble Centre;
    double Side = 0.0;
    std::uint16_t Level = 0;
};

// The deepest node in whose cell a stored point lies; the matrix is that of its subset.
inline FoundNode NodeAt(const VoxBaseMulti& octree, const Math::Algebra::GPointSimple& p,
                        const Math::Algebra::Matrix3x4& matrix) {
    FoundNode found;
    std::uint8_t child = 0;
    found.Node = octree.WhichVoxel(/*start=*/nullptr, &p, found.Centre, found.Side, found.Level, child,
                                   /*path=*/nullptr, matrix);
    return found;
}

// The same for any place. As the origin of a frame, it isn't rounded to floats.
inline FoundNode NodeAt(const VoxBaseMulti& octree, const Math::Algebra::GPointDouble& p) {
    using namespace Math::Algebra;
    return NodeAt(octree, GPointSimple(0.0f, 0.0f, 0.0f), Matrix3x4(Matrix3x3(), GVector3(p)));
}

// Puts a point into the leaf below a node where it belongs, however full that is. Octree is VoxBaseMulti or its base.
template <class Octree>
void InsertBelow(Octree& octree, const PointInfo& point, VoxOctree3D* node, const Cell<3>& cell, std::uint16_t level,
                 bool atFront = false) {
    constexpr std::uint8_t AnyChild = 255;
    Math::Algebra::GPointSimple* representative = nullptr;
    PartialVoxBaseMulti::InsertNoResize(InsertAlways, octree, point, representative, node, cell.Centre,
                                        4 * cell.Quarter, level, /*copyCoordinates=*/false,
                                        /*replacedSubset=*/nullptr, AnyChild, atFront);
}

}  // namespace kyl::Partition::Octree3D

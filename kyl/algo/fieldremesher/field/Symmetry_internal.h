// Comparing the field values of two neighbours i and j. An orientation means the same after a turn by 360° / R about
// its normal, R being the rotational symmetry, and a position after any steps on its lattice. Each kernel picks the
// two representatives that agree best, and gives them ("pair") or the turns or steps that lead to them ("index").
// Extrinsic kernels compare in space; intrinsic ones first fold j's tangent plane into that of i.
//
//     p  a vertex          q  its orientation, a unit tangent     o  its position value, a point of its lattice
//     n  its unit normal   t  q turned by 90° or 60° about n
//
// The lattice is o + (a q + b t) scale for all integers a and b: squares ("quad") or triangles ("tri"). Turns count
// counter-clockwise, seen from the tip of n. invScale is 1 / scale. Nothing is checked or normalised here.
#pragma once

#include <utility>

#include "kyl/algo/fieldremesher/field/Matrices_internal.h"

namespace kyl::Algo::FieldRemesher {

struct Vector2i {
    std::int32_t a = 0, b = 0;
    friend bool operator==(const Vector2i&, const Vector2i&) = default;
};
using VectorPair = std::pair<Vector3f, Vector3f>;  // that of i first

// ---- Turns

using Rotation = Vector3f(const Vector3f& d, const Vector3f& n, int steps);
Rotation rotate60;  // 0 to 5 steps; throws std::runtime_error for others
Rotation rotate90;  // 0 to 3 steps
Rotation rotate180;
Vector3f rotate_plus60(const Vector3f& d, const Vector3f& n);

// Turns q as the smallest rotation from one normal to the other does. Between opposite normals q stays.
Vector3f transport_to_normal(const Vector3f& q, const Vector3f& nFrom, const Vector3f& nTo);
// Of the points in both tangent planes, the one nearest to the two vertices.
Vector3f tangent_planes_midpoint(const Vector3f& pI, const Vector3f& nI, const Vector3f& pJ, const Vector3f& nJ);

// ---- Lattices

using LatticePoint = Vector3f(const Vector3f& o, const Vector3f& q, const Vector3f& n, const Vector3f& x, float scale,
                              float invScale);
using LatticeIndex = Vector2i(const Vector3f& o, const Vector3f& q, const Vector3f& n, const Vector3f& x, float scale,
                              float invScale);
LatticePoint lattice_floor_tri, lattice_floor_quad;              // the lower corner of the cell of x
LatticeIndex lattice_floor_index_tri, lattice_floor_index_quad;  // its coordinates
LatticePoint lattice_round_tri, lattice_round_quad;              // the lattice point nearest to x

// ---- Orientations

using OrientationPair = VectorPair(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ, const Vector3f& nJ);
OrientationPair orientation_pair_extrinsic_2, orientation_pair_extrinsic_4, orientation_pair_extrinsic_6;
OrientationPair orientation_pair_intrinsic_2, orientation_pair_intrinsic_4, orientation_pair_intrinsic_6;

// Turning qJ by second - first steps brings it nearest to qI.
using OrientationIndex = std::pair<int, int>(const Vector3f& qI, const Vector3f& nI, const Vector3f& qJ,
                                             const Vector3f& nJ);
OrientationIndex orientation_index_extrinsic_2, orientation_index_extrinsic_4, orientation_index_extrinsic_6;
OrientationIndex orientation_index_intrinsic_2, orientation_index_intrinsic_4, orientation_index_intrinsic_6;

// ---- Positions

using PositionPair = VectorPair(const Vector3f& pI, const Vector3f& nI, const Vector3f& qI, const Vector3f& oI,
                                const Vector3f& pJ, const Vector3f& nJ, const Vector3f& qJ, const Vector3f& oJ,
                                float scale, float invScale);
PositionPair position_pair_extrinsic_tri, position_pair_extrinsic_quad;
PositionPair position_pair_intrinsic_tri, position_pair_intrinsic_quad;

// The error, which may be null, gets the squared distance between the two lattice points.
using PositionIndex = std::pair<Vector2i, Vector2i>(const Vector3f& pI, const Vector3f& nI, const Vector3f& qI,
                                                    const Vector3f& oI, const Vector3f& pJ, const Vector3f& nJ,
                                                    const Vector3f& qJ, const Vector3f& oJ, float scale, float invScale,
                                                    float* error);
PositionIndex position_index_extrinsic_tri, position_index_extrinsic_quad, position_index_intrinsic_quad;

// ---- The kernels of a symmetry. Both functions throw std::runtime_error for one that doesn't exist.

struct OrientationKernels {
    OrientationPair* pair;
    OrientationIndex* index;
    Rotation* rotate;
};
OrientationKernels orientation_kernels(int rotationalSymmetry, bool extrinsic);  // 2, 4 or 6

struct PositionKernels {
    PositionPair* pair;
    PositionIndex* index;  // null for intrinsic triangles
    LatticePoint* round;
};
PositionKernels position_kernels(int positionalSymmetry, bool extrinsic);  // 3 or 4

}  // namespace kyl::Algo::FieldRemesher

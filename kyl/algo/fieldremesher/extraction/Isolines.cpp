// The lattice of each corner is tilted into the plane of the triangle, and then turned and shifted by whole steps until
// it agrees with that of the first corner.
#include "kyl/algo/fieldremesher/extraction/Isolines_internal.h"
#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"
#include "kyl/algo/fieldremesher/field/Symmetry_internal.h"

namespace kyl::Algo::FieldRemesher {

Vector3f align_orientation_4(const Vector3f& q, const Vector3f& reference, const Vector3f& n) {
    const Vector3f t = cross(n, q);
    const float a = dot(reference, q), b = dot(reference, t);
    return std::abs(a) > std::abs(b) ? q * std::copysign(1.0f, a) : t * std::copysign(1.0f, b);
}

std::vector<LatticeCoordinates> compute_isoline_coordinates(const MultiResolutionHierarchy& hierarchy) {
    const MatrixXu& F = hierarchy.F;
    const MatrixXf &positions = hierarchy.positions[0], &normals = hierarchy.normals[0];
    const float scale = hierarchy.scale, invScale = 1.0f / scale;
    std::vector<LatticeCoordinates> coordinates(F.size());
    ForEachIndex(F.cols(), [&](std::uint32_t f) {
        const Vector3f& first = positions[F(0, f)];  // the origin of all places here
        const Vector3f n = cross(positions[F(1, f)] - first, positions[F(2, f)] - first).normalizedOr(normals[F(0, f)]);
        Vector3f firstQ, firstO;
        for (std::uint32_t k = 0; k < 3; ++k) {
            const std::uint32_t v = F(k, f);
            const Vector3f p = positions[v] - first;
            Vector3f q = transport_to_normal(hierarchy.orientationField[0][v], normals[v], n);
            Vector3f o = p + transport_to_normal(hierarchy.positionField[0][v] - positions[v], normals[v], n);
            if (k == 0) {
                firstQ = q;
                firstO = o;
            } else {
                q = align_orientation_4(q, firstQ, n);
                o = lattice_round_quad(o, q, n, firstO, scale, invScale);
            }
            coordinates[3 * f + k] = {dot(q, p - o) * invScale, dot(cross(n, q), p - o) * invScale};
        }
    });
    return coordinates;
}

}  // namespace kyl::Algo::FieldRemesher

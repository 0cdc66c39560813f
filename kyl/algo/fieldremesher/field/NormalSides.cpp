#include "kyl/algo/fieldremesher/field/NormalSides_internal.h"

#include <algorithm>
#include <functional>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/UnifySides_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

constexpr float UpwardBias = 0.1f;  // decides only for pieces that bulge less than this, relative to their width

// Over a closed surface, the sum of n · (p - centre) has the sign of the enclosed volume.
void TurnOutwards(const MatrixXf& V, MatrixXf& N, std::span<const std::uint32_t> piece) {
    Box box;
    for (const std::uint32_t i : piece) expand_box(box, V[i]);
    const Vector3f centre = 0.5f * (box.boxMin + box.boxMax);
    double outwards = 0.0;
    for (const std::uint32_t i : piece)
        outwards += dot(N[i], V[i] - centre) + UpwardBias * N[i].z * (V[i] - centre).norm();
    if (outwards < 0.0)
        for (const std::uint32_t i : piece) N[i] = -N[i];
}

}  // namespace

void unify_normal_sides(const MatrixXf& V, MatrixXf& N, const Flags& hasSide, Thermometer* progress) {
    if (std::ranges::all_of(hasSide, std::identity())) return;
    std::vector<GPointDouble> points;
    std::vector<GVector3> normals;
    for (const Vector3f& p : V) points.emplace_back(p.x, p.y, p.z);
    for (const Vector3f& n : N) normals.emplace_back(n.x, n.y, n.z);

    const Partition::Octree3D::KDTree tree(points);
    const auto [isTurned, pieces] = Partition::UnifySides(points, normals, tree, hasSide, progress);
    for (std::size_t i = 0; i < N.size(); ++i)
        if (isTurned[i]) N[i] = -N[i];
    for (std::size_t p = 1; p < pieces.size(); ++p) TurnOutwards(V, N, pieces[p]);
}

}  // namespace kyl::Algo::FieldRemesher

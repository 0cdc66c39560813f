// Normals spread their side from point to point, which goes wrong at acute edges: there, the planes through the points
// lie across the edge, and lead from one face to the other as if these were one. So where a cloud encloses a space, a
// coarse grid tells from which side the outside is near. If that differs for many points, it leads the others.
#include "kyl/algo/fieldremesher/field/NormalSides_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numbers>

#include "kyl/algo/fieldremesher/field/SolverProgress_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/UnifySides_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using Partition::Octree3D::KDTree;

// The length of a square that holds a point, where these lie sparsely.
float FindSpacing(const std::vector<GPointDouble>& points, const KDTree& tree) {
    constexpr std::size_t SampleSize = 1000;
    constexpr unsigned NeighborCount = 8;
    std::vector<float> spacings;
    Partition::Octree3D::KNNResultSet found;
    for (std::size_t i = 0; i < points.size(); i += points.size() / SampleSize + 1) {
        found.Init(NeighborCount + 1);
        tree.KnnSearch(points[i], found, false);
        double farthest = 0.0;
        for (const auto& result : found.GetResults())
            farthest = std::max(farthest, (points[result.Index] - points[i]).Length());
        spacings.push_back(float(farthest * std::sqrt(std::numbers::pi / NeighborCount)));
    }
    const auto sparse = spacings.begin() + std::ptrdiff_t(spacings.size() * 9 / 10);
    std::ranges::nth_element(spacings, sparse);
    return *sparse;
}

// Cells around the points, and which of the others can be reached from outside.
class OutsideGrid {
public:
    static constexpr float Far = 6.0f;  // in cells

    OutsideGrid(const MatrixXf& V, const Box& box, float spacing) {
        constexpr double MostCells = 1 << 24;  // 16 MB
        const Vector3f size = box.boxMax - box.boxMin;
        // Strays may lie so far away that their cells couldn't be counted.
        for (m_Side = std::max(2.0f * spacing, size.norm() / float(MostCells));; m_Side *= 1.25f) {
            double count = 1.0;
            for (int a = 0; a < 3; ++a) count *= m_Counts[a] = std::size_t(size[a] / m_Side) + 2 * Margin + 1;
            if (count <= MostCells) break;
        }
        m_Lowest = box.boxMin - Vector3f{m_Side, m_Side, m_Side} * float(Margin);
        m_Cells.resize(m_Counts[0] * m_Counts[1] * m_Counts[2]);
        // With their neighbours, so that no gap between the points is left.
        for (const Vector3f& p : V)
            for (int x = -1; x <= 1; ++x)
                for (int y = -1; y <= 1; ++y)
                    for (int z = -1; z <= 1; ++z)
                        m_Cells[CellOf(p + m_Side * Vector3f{float(x), float(y), float(z)})] = Taken;
        Flood();
    }

    // Of the way from a point to the outside, in cells; as far as that is near.
    float DistanceAlong(const Vector3f& p, const Vector3f& direction) const {
        for (float steps = 1.0f; steps < Far; steps += 0.25f)
            if (m_Cells[CellOf(p + direction * (steps * m_Side))] == Outside) return steps;
        return Far;
    }

private:
    static constexpr int Margin = 7;  // more than Far
    enum : std::uint8_t { Free, Taken, Outside };

    std::size_t CellOf(const Vector3f& p) const {
        const Vector3f at = (p - m_Lowest) / m_Side;
        return (std::size_t(at.z) * m_Counts[1] + std::size_t(at.y)) * m_Counts[0] + std::size_t(at.x);
    }
    void Flood() {
        const std::array steps{std::size_t(1), m_Counts[0], m_Counts[0] * m_Counts[1]};
        std::vector<std::size_t> waiting{0};
        m_Cells[0] = Outside;
        while (!waiting.empty()) {
            const std::size_t cell = waiting.back();
            waiting.pop_back();
            for (const std::size_t step : steps)
                for (const std::size_t next : {cell + step, cell - step})  // beyond the ends it goes on in the margin
                    if (next < m_Cells.size() && m_Cells[next] == Free) {
                        m_Cells[next] = Outside;
                        waiting.push_back(next);
                    }
        }
    }

    float m_Side = 0.0f;
    Vector3f m_Lowest;
    std::array<std::size_t, 3> m_Counts{};
    std::vector<std::uint8_t> m_Cells;
};

// Turns the normals outwards from one side of which the outside is near, and from the other far. If that is nearly none
// of those, all stay, and none has a side.
Flags TurnToOutside(const MatrixXf& V, MatrixXf& N, float spacing) {
    constexpr float Near = 2.6f;          // cells: as wide as the taken ones may be
    constexpr std::size_t Usually = 400;  // of so many, less than one is wrong, as in narrow gaps
    Flags hasSide(V.size());
    Box box;
    for (const Vector3f& p : V) expand_box(box, p);
    if (!(spacing > 0.0f) || !std::isfinite((box.boxMax - box.boxMin).norm())) return hasSide;
    const OutsideGrid grid(V, box, spacing);
    Flags isTurned(V.size());
    ForEachIndex(V.size(), [&](std::uint32_t i) {
        const float before = grid.DistanceAlong(V[i], N[i]), behind = grid.DistanceAlong(V[i], -N[i]);
        hasSide[i] = std::min(before, behind) <= Near && std::max(before, behind) == OutsideGrid::Far;
        isTurned[i] = hasSide[i] && behind < before;
    });
    const auto count = [](const Flags& flags) { return std::size_t(std::ranges::count(flags, 1)); };
    if (count(isTurned) * Usually <= count(hasSide)) return Flags(V.size());
    for (std::size_t i = 0; i < N.size(); ++i)
        if (isTurned[i]) N[i] = -N[i];
    return hasSide;
}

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
    for (const Vector3f& p : V) points.emplace_back(p.x, p.y, p.z);
    const KDTree tree(points);
    ThrowIfStopped(progress);
    const auto spread = [&](const Flags& known, Thermometer* gauge) {
        std::vector<GVector3> normals;
        for (const Vector3f& n : N) normals.emplace_back(n.x, n.y, n.z);
        const auto [isTurned, pieces] = Partition::UnifySides(points, normals, tree, known, gauge);
        for (std::size_t i = 0; i < N.size(); ++i)
            if (isTurned[i]) N[i] = -N[i];
        for (std::size_t p = 1; p < pieces.size(); ++p) TurnOutwards(V, N, pieces[p]);
    };
    spread(hasSide, progress);
    if (std::ranges::any_of(hasSide, std::identity())) return;
    StopGauge onlyForStop(progress);
    ThrowIfStopped(progress);
    if (const Flags known = TurnToOutside(V, N, FindSpacing(points, tree)); std::ranges::any_of(known, std::identity()))
        spread(known, &onlyForStop);
}

}  // namespace kyl::Algo::FieldRemesher

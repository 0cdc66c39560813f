// Where a march starts, or starts again. The border tests run on all cores, and the choice among their answers is made
// afterwards and in order, so it doesn't depend on the threads.
#include <limits>

#include "kyl/algo/extraction/border/BorderInCloudExtractor_internal.h"

namespace kyl::Algo::Extraction::Details {

namespace {

using Key = VoxelsOnBorder::Key;

// The nearest border point among those found, or the first one.
const Extractor::KNNResult* ChooseOnBorder(const Extractor& extractor, std::span<const Extractor::KNNResult> found,
                                           bool filter, bool stopAtFirst, Extractor::IndexSet* tested = nullptr) {
    constexpr std::size_t Batch = 64;  // so many tests may be in vain after the first hit
    const Extractor::KNNResult* chosen = nullptr;
    for (std::size_t first = 0; first < found.size(); first += Batch) {
        const auto batch = found.subspan(first, std::min(Batch, found.size() - first));
        // The threads only read the set of tested points. It is written in the loop below, after
        // the whole batch has been judged, so it needs no lock.
        const auto isOnBorder = TestEach(batch.size(), [&](std::size_t i) {
            return !(tested && tested->contains(batch[i].Index)) && extractor.IsOnBorder(batch[i].Index, false, filter);
        });
        for (std::size_t i = 0; i < batch.size(); ++i) {
            // A hit is marked too, so a later call with the same set passes over it and can offer
            // another point. Those behind an early hit stay unmarked, although their batch was
            // judged with it.
            if (tested) tested->insert(batch[i].Index);
            if (!isOnBorder[i]) continue;
            if (stopAtFirst) return &batch[i];
            // Of two equally near points the later one is kept. The pointer leads into the
            // caller's results, which must outlive it.
            if (!chosen || batch[i].SquareDistance <= chosen->SquareDistance) chosen = &batch[i];
        }
    }
    return chosen;
}

// A limit of zero or less means no limit.
double Limited(double radius, double maxDistance) { return maxDistance > 0.0 ? std::min(radius, maxDistance) : radius; }

// The part of a voxel that lies within two mean distances of its faces.
struct VoxelShell {
    GPointDouble Lower, Upper;
    double Thickness;

    VoxelShell(const Extractor& extractor, Key key) : Thickness(2.0 * extractor.GetMeanDistance()) {
        extractor.GetVoxelsOnBorder().GetVoxelBorders(key, Lower, Upper);
    }
    bool Holds(const GPointDouble& p) const {
        // The depth is the signed distance to the nearest of the six faces, and negative outside
        // the voxel. With a mean distance of 0.1 the shell is 0.2 thick: a point 0.15 from its
        // nearest face is held, one at 0.5 isn't.
        double depth = std::numeric_limits<double>::max();
        for (std::size_t a = 0; a < 3; ++a) depth = std::min({depth, p[a] - Lower[a], Upper[a] - p[a]});
        return depth >= 0.0 && depth <= Thickness;
    }
};

// The up to 7 voxels that meet this one in the corner nearest to the point.
std::vector<Key> FacedVoxels(const VoxelsOnBorder& grid, Key key, const VoxelShell& shell, const GPointDouble& p) {
    // On each axis the range from first to last covers the voxel itself and at most one neighbour,
    // on the side that the point is close to.
    std::array<std::uint64_t, 3> first;
    grid.KeyIDToXYZ(key, first[0], first[1], first[2]);
    std::array<std::uint64_t, 3> last = first;
    for (std::size_t a = 0; a < 3; ++a) {
        // These keep the range inside the grid. The cell numbers are unsigned, so a step below 0
        // would wrap around to a huge number.
        const bool hasBelow = first[a] > 0, hasAbove = first[a] + 1 < grid.GetCellCount()[a];
        const double below = p[a] - shell.Lower[a], above = shell.Upper[a] - p[a];
        if (hasBelow && below <= shell.Thickness)
            --first[a];
        else if (hasAbove && (above <= shell.Thickness || above < below))
            ++last[a];
        else if (hasBelow && below < above)
            --first[a];
    }
    std::vector<Key> faced;
    for (std::uint64_t x = first[0]; x <= last[0]; ++x)
        for (std::uint64_t y = first[1]; y <= last[1]; ++y)
            for (std::uint64_t z = first[2]; z <= last[2]; ++z) faced.push_back(grid.ComputeKey(x, y, z));
    // Two cells on each of the three axes make 8 keys, and 7 without the voxel's own. If no axis
    // was widened, nothing remains and the result is empty.
    std::erase(faced, key);
    return faced;
}

}  // namespace

Index Extractor::GetNearestPointIndexAtBorder(const GPointDouble& point, double maxDistance, bool stopAtFirst,
                                              IndexSet* tested) const {
    // The results must stay alive until the end, because the chosen one is a pointer into them.
    const RadiusResultSet found = Search(point, Limited(10.0 * m_MeanDistance, maxDistance));
    const KNNResult* const chosen = ChooseOnBorder(*this, found.Results, m_UseNormalFilter, stopAtFirst, tested);
    return chosen ? chosen->Index : NoPoint();
}

// Works from the distance to the nearest point of the cloud: a radius that doesn't exceed it can't
// meet anything, so no search is spent on it. Without onBorder that nearest point is itself the
// answer, and no border test is made.
Index Extractor::GetNearestPointIndexAtBorder(const GPointDouble& point, IndexSet* tested, bool grow, bool onBorder,
                                              double maxDistance) const {
    const KNNResult nearest = FindNearest(point);
    if (nearest.Index == NoPoint()) return NoPoint();
    const double gap = std::sqrt(nearest.SquareDistance);

    double radius = Limited(10.0 * m_MeanDistance, maxDistance);
    if (grow && gap >= radius && m_MeanDistance > 0.0) {  // in one stride over all the steps that would meet nothing
        const double widest =
            Limited(m_HoleThreshold < 0.0 ? 48.0 * m_MeanDistance : 50.0 * m_HoleThreshold, maxDistance);
        // The first term is the least number of steps that takes the radius beyond the gap, the
        // second stops short of the widest radius. With a mean distance of 1, a radius of 10 and a
        // gap of 12.3 it takes floor(2.3) + 1 = 3 steps, to 13. With a gap of 60 and a widest
        // radius of 48 it takes 37, to 47.
        const double steps = std::min(std::floor((gap - radius) / m_MeanDistance) + 1.0,
                                      std::ceil((widest - radius) / m_MeanDistance) - 1.0);
        radius += std::max(steps, 0.0) * m_MeanDistance;
    }
    // Without grow and with a mean distance of 1, the radii are 10, 11, 12, 13 and 14 if no limit
    // is set, so a nearest point at 14 or farther yields no point.
    for (int attempt = 0; attempt < 5; ++attempt, radius += m_MeanDistance) {
        if (gap >= radius) continue;
        // The comparison fails only if a limit is set and the gap exceeds it.
        if (!onBorder) return gap <= Limited(gap, maxDistance) ? nearest.Index : NoPoint();
        const RadiusResultSet found = Search(point, radius);
        if (const KNNResult* const chosen = ChooseOnBorder(*this, found.Results, m_UseNormalFilter, true, tested))
            return chosen->Index;
    }
    return NoPoint();
}

// Hands out seeds one by one. The returned seed isn't added to the used points, which is left to
// the caller: until that is done, a further call can return the same one. The set must not be
// null.
Index Extractor::GetFirstSeed(Index start, IndexSet* used, Controller timeOut, Thermometer* progress) {
    if (m_VoxelsOnBorder.GetBorderAreas().empty()) return NoPoint();
    for (; !m_SeedQueue.empty(); m_SeedQueue.pop_front())  // with nothing used, the queue is of an earlier search
        if (!used->empty() && !used->contains(m_SeedQueue.front())) return m_SeedQueue.front();

    constexpr Index Block = 10'000;  // points that are judged side by side, until one is found
    // With a mean distance of 0.5, a threshold of 3 is taken as it is, while one of 1.5, or a
    // negative one, gives way to a radius of 4.
    const double radius = m_HoleThreshold > 4.0 * m_MeanDistance ? m_HoleThreshold : 8.0 * m_MeanDistance;
    for (Index first = start; first < m_PointCount; first += Block) {
        const auto isOnBorder = [&](Index offset) {
            const Index i = first + offset;
            return !used->contains(i) && !IsLate(timeOut) &&
                   TestBorder(*this, i,
                              {.Permute = m_EnablePermutations,
                               .Filter = m_UseNormalFilter,
                               .CheckVoxel = true,
                               .CountAll = true,
                               .Radius = radius,
                               .TimeOut = timeOut});
        };
        const auto isSeed = TestEach(std::min(Block, m_PointCount - first), isOnBorder, progress);
        // Must come before the answers are read. Points that were skipped for lack of time also
        // answer false, and would be marked as used without having been tested.
        if (IsLate(timeOut)) break;
        Index seed = NoPoint();
        // The queue is empty here, since the loop at the top has either returned or drained it.
        // The first border point of the block becomes the seed and the others wait in index order,
        // so the next calls needn't test the block again.
        for (Index offset = 0; offset < isSeed.size(); ++offset) {
            if (!isSeed[offset])
                used->insert(first + offset);
            else if (seed == NoPoint())
                seed = first + offset;
            else
                m_SeedQueue.push_back(first + offset);
        }
        if (seed != NoPoint()) return seed;
    }
    return NoPoint();
}

// On success the current index has moved on, or has reached the start of the border. On failure it
// and the neighbourhood are left as they were.
bool Extractor::FindBorderSeed(Index& current, const GVector3& direction, Index borderStart, Neighborhood& around,
                               const IndexSet& visited, bool farthest, Controller timeOut) const {
    if (current == borderStart) return true;
    if (around.Neighbors.size() > 100 && IsLate(timeOut)) return false;

    std::vector<KNNResult> ahead;
    for (const CylindricCoordsSet* const set : {&around.Neighbors, &around.ReverseNeighbors}) {
        for (const CylindricCoords& c : *set) {
            // Comes before the look at the visited points, so that the march can close its loop
            // even if the start is among them. Neither direction nor distance matters for it.
            if (c.Index == borderStart) {
                current = borderStart;
                return true;
            }
            if (visited.contains(c.Index)) continue;
            const GPointDouble point = around.LocalAxis.ComputeCoord(c);
            const GVector3 offset = point - around.LocalAxis.Origin;
            if (Dot(offset, direction) >= 0.0 && (farthest || offset.IsValid()))
                ahead.push_back({c.Index, offset.SquareLength(), point});
        }
    }

    // The best first, and of equals the later one: the rest need no test once one is on a border.
    std::ranges::reverse(ahead);
    // Squared distances of 4, 1 and 4 for A, B and C give the order B, C, A, or C, A, B if the
    // farthest is wanted.
    std::ranges::stable_sort(ahead, {},
                             [&](const KNNResult& r) { return farthest ? -r.SquareDistance : r.SquareDistance; });
    const KNNResult* const chosen = ChooseOnBorder(*this, ahead, false, true);
    if (!chosen) return false;
    current = chosen->Index;
    // Called for the neighbourhood, not for the answer, which is known. The flags are those of the
    // test that chose the point, so the march goes on with the surroundings by which it was
    // judged.
    IsOnBorder(current, false, false, &around);
    return true;
}

bool Extractor::GetSeedInVoxel(const GPointDouble& point, Key voxel, Index& seed) const {
    const VoxelShell shell(*this, voxel);
    // The diagonal of a box is at most 1.73 times its longest side, so from a point inside the
    // voxel this radius reaches all of it.
    const RadiusResultSet found = Search(point, 2.0 * m_VoxelsOnBorder.GetVoxelSize().MaxAbs());
    for (const KNNResult& result : found.Results) {
        // The cheap look at the shell goes first and spares the border test for points deep inside
        // the voxel or outside it. The seed is written only on success.
        if (shell.Holds(result.Point) && TestBorder(*this, result.Point, {.Filter = true, .CheckVoxel = true})) {
            seed = result.Index;
            return true;
        }
    }
    return false;
}

// Appends to both lists in step, so that the voxels at a position belong to the point at the same
// position. No border test is made here: lying in the shell is enough. When time runs out, the
// pairs found so far remain.
void Extractor::GetInterestingPointsOnBorderInVoxel(Index index, std::vector<Index>& points,
                                                    std::vector<std::vector<Key>>& facedVoxels, IndexSet& seen,
                                                    Controller timeOut) const {
    const GPointDouble point = GetPoint(index);
    const Key key = m_VoxelsOnBorder.ComputeKey(point);
    const VoxelShell shell(*this, key);
    const RadiusResultSet found = Search(point, 1.9 * m_VoxelsOnBorder.GetVoxelSize().MaxAbs());
    Watch watch(timeOut, 20);
    for (const KNNResult& result : found.Results) {
        if (watch.IsLate()) return;
        // A point outside the shell isn't marked as seen, so it can still be taken when its own
        // voxel has its turn.
        if (!shell.Holds(result.Point) || !seen.insert(result.Index).second) continue;
        points.push_back(result.Index);
        facedVoxels.push_back(FacedVoxels(m_VoxelsOnBorder, key, shell, result.Point));
    }
}

}  // namespace kyl::Algo::Extraction::Details

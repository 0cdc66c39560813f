// Greedy agglomeration: the best pair of the queue merges, and the pairs around the grown region are judged anew.
//
// On a noisy scan, one face has thousands of islands for neighbours, and swallows them one by one. Judging all the rest
// after each would be quadratic, and would tell nothing new, since an island hardly changes the face. So the pairs
// around such a crowded region are left stale for a while. Only the order of merges feels that: a stale pair is judged
// again before it merges, and all of them are before the pass ends.
#include "kyl/algo/segmentation/mesh/RegionMerging_internal.h"

#include <algorithm>
#include <cassert>
#include <optional>

#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Segmentation::Details {

using MergeableRegion = MergeQueue::MergeableRegion;
using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;

// ---- The queue

void MergeQueue::Add(const MergeableRegion& entry) {
    assert(!m_Index.contains({entry.First, entry.Second}));
    m_Index[{entry.First, entry.Second}] = m_Entries.insert(entry);
}

void MergeQueue::Remove(const MergeableRegion& entry) {
    const auto found = m_Index.find({entry.First, entry.Second});
    if (found == m_Index.end()) return;
    m_Entries.erase(found->second);
    m_Index.erase(found);
}

namespace {

// A fit takes a millisecond, and parts come by thousands. Flat regions that stand across each other, as the sides of a
// box, are no strips of a round face: where a region has only such neighbours, or none, no shape need be fitted to it.
class RoundFaces {
public:
    explicit RoundFaces(const std::vector<Region>& regions) {
        for (const Region& region : regions) {
            double area = 0.0;
            for (const Triangle* const t : region.Triangles) area += t->GetArea();
            m_Normals.push_back(area > 0.0 ? region.GetSumOfNormals() / (2.0 * area) : GVector3());
        }
    }
    bool MayHave(const Region& region) const {
        return std::ranges::any_of(region.Neighbors, [&](const auto& neighbour) {
            return !StandAcross(m_Normals[region.Id], m_Normals[neighbour.first->Id]);
        });
    }

private:
    static bool StandAcross(const GVector3& a, const GVector3& b) {
        constexpr double NearlyFlat = 0.9, LeastCosine = 0.17;  // for 80 degrees
        return std::min(a.Length(), b.Length()) > NearlyFlat && Dot(a, b) < LeastCosine;
    }

    std::vector<GVector3> m_Normals;  // by Id: the mean ones, shorter than 1 where a region is bent
};

}  // namespace

template <class Criterion>
std::vector<Criterion> BuildMergeEvaluators(std::vector<Region>& regions, const Criterion& prototype,
                                            Thermometer* progress) {
    constexpr bool Fits = requires { prototype.IsValid; };
    std::vector<Criterion> evaluators(regions.size(), prototype);
    std::optional<RoundFaces> faces;
    if (Fits) faces.emplace(regions);
    const auto describe = [&](const Region& region) {
        if (!Fits || faces->MayHave(region)) evaluators[region.Id] = prototype.NewSeed(region);
    };
    ParallelForEach(MakeBlockedRange(regions, FitGrain), describe, progress);
    return evaluators;
}

template <class Criterion>
MergeQueue ComputeAllMergeScores(std::vector<Region>& regions, std::vector<Criterion>& evaluators) {
    std::vector<std::vector<MergeableRegion>> candidates(regions.size());  // by the Id of the judge
    ParallelForEach(MakeBlockedRange(regions), [&](Region& judge) {
        for (const auto& [neighbour, boundary] : judge.Neighbors) {
            if (neighbour->Triangles.empty() || neighbour->Triangles.size() > judge.Triangles.size()) continue;
            const CompatibilityScore score = evaluators[judge.Id].IsCompatible(evaluators[neighbour->Id]);
            if (score.Compatible) candidates[judge.Id].push_back({&judge, &regions[neighbour->Id], score});
        }
    });
    MergeQueue queue;
    for (const auto& list : candidates)
        for (const MergeableRegion& entry : list) queue.Add(entry);
    return queue;
}

// ---- The pass

namespace {

void JoinBoundaries(Region::Boundary& boundary, Region::Boundary&& more) {
    boundary.Edges.merge(more.Edges);
    boundary.Length += more.Length;
}

template <class Criterion>
class MergePass {
public:
    MergePass(std::vector<Region>& regions, std::vector<Criterion> evaluators)
        : m_Regions(regions),
          m_Evaluators(std::move(evaluators)),
          m_Queue(ComputeAllMergeScores(regions, m_Evaluators)),
          m_StaleMerges(regions.size()) {}

    // Ends, since only a merge makes pairs stale, and each leaves a region less.
    void Run(Thermometer* gauge) {
        General::ThermProgress progress(gauge, double(m_Queue.GetCount()));
        while (m_Queue.GetCount() > 0) {
            const MergeableRegion front = m_Queue.Front();
            Forget(*front.First, *front.Second);
            const bool isStale = m_StaleMerges[front.First->Id] > 0 || m_StaleMerges[front.Second->Id] > 0;
            if (const MergeableRegion pair = isStale ? Judge(*front.First, *front.Second) : front;
                pair.Compatibility.Compatible) {
                progress.Progress(1.0 + double(pair.Second->Neighbors.size()), ProgressMode::Increment);
                Merge(*pair.First, *pair.Second);
            }
            if (m_Queue.GetCount() == 0) RescoreAllStale();
        }
    }

private:
    static constexpr std::size_t Crowded = 64;          // neighbours: up to so many, no pair is ever stale
    static constexpr std::size_t RescoresPerMerge = 8;  // that a crowded region affords, on average

    MergeableRegion Judge(Region& a, Region& b) const {
        if (b.Triangles.size() > a.Triangles.size()) return Judge(b, a);
        return {&a, &b, m_Evaluators[a.Id].IsCompatible(m_Evaluators[b.Id])};
    }

    void Forget(Region& a, Region& b) {
        m_Queue.Remove({&a, &b});
        m_Queue.Remove({&b, &a});
    }

    void Rescore(Region& a, Region& b) {
        Forget(a, b);
        if (const MergeableRegion pair = Judge(a, b); pair.Compatibility.Compatible) m_Queue.Add(pair);
    }

    void RescoreAround(Region& region) {
        for (const auto& [neighbour, boundary] : region.Neighbors) Rescore(region, m_Regions[neighbour->Id]);
        m_StaleMerges[region.Id] = 0;
    }

    void RescoreAllStale() {
        for (Region* const region : std::exchange(m_Stale, {}))
            if (m_StaleMerges[region->Id] > 0) RescoreAround(*region);
    }

    void Merge(Region& grown, Region& absorbed) {
        assert(!grown.Triangles.empty() && !absorbed.Triangles.empty());
        m_Evaluators[grown.Id].Update(m_Evaluators[absorbed.Id]);
        grown.Triangles.insert(grown.Triangles.end(), absorbed.Triangles.begin(), absorbed.Triangles.end());
        grown.BoundingBox.Update(absorbed.BoundingBox);
        absorbed.Triangles = std::vector<const Triangle*>();

        grown.Neighbors.erase(&absorbed);
        absorbed.Neighbors.erase(&grown);
        auto inherited = std::exchange(absorbed.Neighbors, {});
        for (auto& [key, boundary] : inherited) {
            Region& neighbour = m_Regions[key->Id];
            Forget(absorbed, neighbour);
            JoinBoundaries(grown.Neighbors[&neighbour], std::move(boundary));
            JoinBoundaries(neighbour.Neighbors[&grown], std::move(neighbour.Neighbors[&absorbed]));
            neighbour.Neighbors.erase(&absorbed);
        }

        const std::size_t merges = ++m_StaleMerges[grown.Id];
        if (grown.Neighbors.size() <= std::max(Crowded, merges * RescoresPerMerge)) return RescoreAround(grown);
        if (merges == 1) m_Stale.push_back(&grown);
        for (const auto& [neighbour, boundary] : inherited) Rescore(grown, m_Regions[neighbour->Id]);
    }

    std::vector<Region>& m_Regions;
    std::vector<Criterion> m_Evaluators;  // by Id
    MergeQueue m_Queue;
    std::vector<std::size_t> m_StaleMerges;  // by Id: how many it has absorbed since all its pairs were judged
    std::vector<Region*> m_Stale;            // among others, all for which that is more than 0
};

}  // namespace

template <class Criterion>
void MergeCompatibleRegions(RegionGrowing& growing, Thermometer* gauge, std::uint32_t smallCount,
                            const double& threshold) {
    ProgressStages progress(gauge, {0.9, 0.1});
    Criterion prototype(growing, threshold);
    if constexpr (requires { prototype.Points; }) prototype.Points.OnlyForStop = gauge;
    auto evaluators = BuildMergeEvaluators(growing.Regions, prototype, progress.Next());
    MergePass<Criterion>(growing.Regions, std::move(evaluators)).Run(progress.Next());
    growing.QuickMerge(smallCount);
}

#define KYL_INSTANTIATE(Criterion)                                                                              \
    template std::vector<Criterion> BuildMergeEvaluators(std::vector<Region>&, const Criterion&, Thermometer*); \
    template MergeQueue ComputeAllMergeScores(std::vector<Region>&, std::vector<Criterion>&);                   \
    template void MergeCompatibleRegions<Criterion>(RegionGrowing&, Thermometer*, std::uint32_t, const double&)
KYL_INSTANTIATE(BoundaryNormalVoting);
KYL_INSTANTIATE(SphereFitting);
KYL_INSTANTIATE(CylinderFitting);
KYL_INSTANTIATE(ConeFitting);
#undef KYL_INSTANTIATE

}  // namespace kyl::Algo::Segmentation::Details

// Merges neighbouring regions under a criterion, the best pair first, until no compatible pair is left.
//
// The templates exist for BoundaryNormalVoting, SphereFitting, CylinderFitting and ConeFitting.
#pragma once

#include <set>
#include <unordered_map>
#include <vector>

#include "kyl/algo/segmentation/mesh/MergeCriteria_internal.h"

namespace kyl::Algo::Segmentation::Details {

// Candidate merges, the best first; of equal ones the one added first.
class MergeQueue {
public:
    struct MergeableRegion {
        Region* First;  // has judged, and will absorb
        Region* Second;
        CompatibilityScore Compatibility = {};

        bool operator<(const MergeableRegion& other) const { return Compatibility > other.Compatibility; }
    };

    MergeQueue() = default;
    MergeQueue(MergeQueue&&) = default;  // no copies: the index points into the entries

    std::size_t GetCount() const { return m_Entries.size(); }
    MergeableRegion Front() const { return *m_Entries.begin(); }
    void Add(const MergeableRegion& entry);     // for an ordered pair that has none
    void Remove(const MergeableRegion& entry);  // that of the ordered pair, if there is one

private:
    std::multiset<MergeableRegion> m_Entries;
    std::unordered_map<RegionPair, std::multiset<MergeableRegion>::iterator, RegionPairHash> m_Index;
};

// The prototype's NewSeed of each region, by Id. Where a shape would be fitted for nothing, it is the prototype.
template <class Criterion>
std::vector<Criterion> BuildMergeEvaluators(std::vector<Region>& regions, const Criterion& prototype,
                                            Thermometer* progress);

// Every compatible pair of neighbours, as the one with more triangles judges it; as both do, when they have as many.
template <class Criterion>
MergeQueue ComputeAllMergeScores(std::vector<Region>& regions, std::vector<Criterion>& evaluators);

// A whole pass, which ends with QuickMerge(smallCount). The threshold is that of the criterion.
template <class Criterion>
void MergeCompatibleRegions(RegionGrowing& growing, Thermometer* progress, std::uint32_t smallCount,
                            const double& threshold);

}  // namespace kyl::Algo::Segmentation::Details

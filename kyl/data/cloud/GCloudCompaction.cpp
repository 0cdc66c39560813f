// Getting rid of stored points that no cloud has, and of sharing. GCloudSubsetCompaction.cpp has what happens to the
// subsets.
#include <algorithm>
#include <unordered_set>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudReadWritePolicy.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Cloud {
namespace {

using Subsets = std::vector<GCloudSubset*>;
using Clouds = std::vector<GCloud*>;

template <class Range>
Subsets SubsetsOf(const Range& clouds) {
    Subsets subsets;
    for (GCloud* const cloud : clouds) {
        const auto more = cloud->GetSubsets();
        subsets.insert(subsets.end(), more.begin(), more.end());
    }
    return subsets;
}

// The clouds that share something with these, themselves included.
template <class Range>
Clouds SharingClouds(const Range& clouds) {
    std::unordered_set<GCloudSubset*> visited;
    std::unordered_set<GCloud*> known;
    Clouds result;
    for (GCloudSubset* const subset : SubsetsOf(clouds)) {
        if (visited.contains(subset)) continue;
        for (GCloudSubset* const member : subset->GetAllSubsetSharingData(true)) {
            visited.insert(member);
            if (member->GetOwner() && known.insert(member->GetOwner()).second) result.push_back(member->GetOwner());
        }
    }
    return result;
}

// Keeps the octrees of several clouds dropped; the last one comes back first.
class Scopes {
public:
    template <class Range>
    explicit Scopes(const Range& clouds) {
        for (GCloud* const cloud : clouds) m_Scopes.push_back(std::make_unique<ScopeOctreeRegen>(*cloud));
    }
    ~Scopes() {
        while (!m_Scopes.empty()) m_Scopes.pop_back();
    }

private:
    std::vector<std::unique_ptr<ScopeOctreeRegen>> m_Scopes;
};

}  // namespace

// ---- Compaction

bool GCloud::Compact(bool force) {
    if (!force && MemoryGainedIfCompacted() == 0) return false;
    const ScopeOctreeRegen scope(*this);
    for (unsigned i = m_Subsets.size(); i-- > 0;) {
        if (m_Subsets[i]->GetNumber() == 0) RemoveSubset(i);
    }
    // A subset that leaves a shared block may make it worthwhile for the last one there.
    do {
        for (GCloudSubset* const subset : m_Subsets) {
            const bool isCompact = subset->GetNumber() == subset->GetTotalNumber() && !subset->IsSharingGCData();
            if (force ? !isCompact : subset->ShoudBeCompacted(nullptr, nullptr)) subset->Compact();
        }
    } while (MemoryGainedIfCompacted() > 0);
    if (m_Subsets.empty()) Empty();
    return true;
}

int GCloud::Compact(Collection::TableSimpleOf<GCloud>& clouds, Thermometer* progress) {
    const Scopes scopes(clouds);
    UnshareFromCloudSharingData(Clouds(clouds.begin(), clouds.end()));
    GCloudSubset::Compact(SubsetsOf(clouds), nullptr, progress);
    for (GCloud* const cloud : clouds) cloud->AutoCompact();
    return 0;
}

bool GCloud::FullPurge() {
    if (GetNumber() == GetNumberGlobal()) return false;
    const Clouds sharing = SharingClouds(Clouds{this});
    const Scopes scopes(sharing);
    const Subsets kept = SubsetsOf(sharing);
    GCloudSubset::Compact({m_Subsets.begin(), m_Subsets.end()}, &kept, nullptr);
    return true;
}

std::uint64_t GCloud::MemoryGainedIfCompacted() const {
    std::uint64_t sum = 0;
    for (const GCloudSubset* const subset : m_Subsets) {
        std::uint64_t gain = 0;
        subset->ShoudBeCompacted(&gain, nullptr);
        sum += gain;
    }
    return sum;
}

std::uint64_t GCloud::MemoryGainIfCompacted(Collection::TableSimpleOf<GCloud>& clouds,
                                            const Collection::TableSimpleOf<GCloud>& removed, std::uint64_t* size) {
    for (const GCloud* const cloud : removed) clouds.RemoveElm(cloud, 1);
    return GCloudSubset::MemoryGainIfCompacted(SubsetsOf(clouds), SubsetsOf(removed), size);
}

// ---- Sharing

void GCloud::UnshareCloudData() {
    if (!IsSharingGCData()) return;
    const ScopeOctreeRegen scope(*this);
    for (GCloudSubset* const subset : m_Subsets) subset->UnshareCloudData(AutoCompacts);
}

void GCloud::UnshareFromCloudSharingData(const std::vector<GCloud*>& clouds) {
    Clouds outsiders = SharingClouds(clouds);
    const std::unordered_set<GCloud*> insiders(clouds.begin(), clouds.end());
    std::erase_if(outsiders, [&](GCloud* cloud) { return insiders.contains(cloud); });
    if (outsiders.empty()) return;
    const Scopes scopes(clouds);  // their points get new addresses
    GCloudSubset::UnshareFromSubsetList(SubsetsOf(clouds), SubsetsOf(outsiders));
}

bool GCloud::IsSharingGCData() const {
    return std::any_of(m_Subsets.begin(), m_Subsets.end(), [](const auto* s) { return s->IsSharingGCData(); });
}

bool GCloud::IsSharingSomeData() const {
    return std::any_of(m_Subsets.begin(), m_Subsets.end(), [](const auto* s) { return s->IsSharingSomeData(); });
}

// ---- Subsets

bool GCloud::RemoveSubsetOld(unsigned index, IO::ReadWrite* stream) {
    GCloudSubset* const subset = m_Subsets.GetElm(index);
    if (!subset) return false;
    if (FindOctree(this)) {
        GCloudData::PointTable& points = subset->GetData().GetPoints();
        const LightTableOfBit& bits = subset->GetBitTableConst();
        for (std::size_t first = 0, last = 0; bits.FindBlockAt(first, first, last); first = last + 1) {
            for (std::size_t i = first; i <= last; ++i) RemovePointFromOctree(&points[i], *subset);
        }
    }
    subset->SetOwner(nullptr);
    m_Subsets.RemoveElm(index, 1);
    InvalidateEndIndexInCloudSubsets();
    std::unique_ptr<GCloudSubset> removed(subset);
    if (stream) {
        IO::ReadWrite::GetOrCreatePolicy<GCloudReadWritePolicy>(*stream)->AddRemovedSubset(std::move(removed));
    }
    return true;
}

unsigned GCloud::RemoveSubsetFrom(const GCloud& other) {
    if (&other == this) {
        const unsigned count = m_Subsets.size();
        OptimStructDisable();
        Empty();
        return count;
    }
    std::unordered_set<const GCloudData*> blocks;
    for (const GCloudSubset* const subset : other.m_Subsets) blocks.insert(&subset->GetData());
    const auto isOfOther = [&](const GCloudSubset* subset) { return blocks.contains(&subset->GetData()); };
    const auto count = unsigned(std::count_if(m_Subsets.begin(), m_Subsets.end(), isOfOther));
    if (count == 0) return 0;
    const ScopeOctreeRegen scope(*this);
    for (unsigned i = m_Subsets.size(); i-- > 0;) {
        if (isOfOther(m_Subsets[i])) RemoveSubset(i);
    }
    if (m_Subsets.empty()) Empty();
    return count;
}

// ---- Extending

bool GCloud::Extend(const GCloud& other) {
    if (GetNumber() == 0) {
        *this = other;
        return true;
    }
    if (m_Type != other.m_Type ||
        !std::equal(m_Subsets.begin(), m_Subsets.end(), other.m_Subsets.begin(), other.m_Subsets.end(),
                    [](const auto* s, const auto* t) { return s->IsCompatible(*t); })) {
        return false;
    }
    const ScopeOctreeRegen scope(*this);
    GCloud extended(*this, true, false);
    for (unsigned i = 0; i < m_Subsets.size(); ++i) {
        if (!extended.m_Subsets[i]->Extend(*other.m_Subsets[i])) return false;
    }
    SwapSubsets(*this, extended);
    return true;
}

}  // namespace kyl::Data::Cloud

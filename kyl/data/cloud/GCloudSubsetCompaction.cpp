// What subsets share, and what they store for nobody.
//
// Compacting is decided by memory: a subset that shares its block would need points of its own for it, which is rarely
// worth the bits that it saves.
#include <optional>

#include "kyl/data/cloud/GCloudData.h"
#include "kyl/data/cloud/GCloudExtraDataContainer.h"
#include "kyl/data/cloud/GCloudSubset.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"

namespace kyl::Data::Cloud {

bool GCloudSubset::ShoudBeCompacted(std::uint64_t* gain, std::int64_t* signedGain) const {
    const std::size_t all = GetTotalNumber(), selected = GetNumber();
    if (all == 0) return false;
    if (selected == 0 && !gain) return true;
    const auto share = [&](std::uint64_t size) { return std::uint64_t(double(selected) * double(size) / double(all)); };
    const std::uint64_t points = m_Data->GetMemorySize();
    const std::uint64_t current =
        (IsSharingGCData() || selected == all ? 0 : points) + m_Bits.GetMemorySize() + m_ExtraData.GetMemorySize(true);
    const std::uint64_t compacted =
        LightTableOfBit::GetMemorySizeOfFullTable(selected) + share(m_ExtraData.GetMemorySize(false)) + share(points);
    if (gain) *gain = current > compacted ? current - compacted : 0;
    if (signedGain) *signedGain = std::int64_t(current - compacted);
    return current > compacted;
}

// Whatever needs memory comes first, so that nothing has changed when there isn't enough.
void GCloudSubset::Compact() {
    std::optional<ScopeOctreeRegen> scope;
    if (m_Owner) scope.emplace(*m_Owner);
    LightTableOfBit bits(GetNumber(), Collection::BitInit::AllOn);
    std::shared_ptr<GCloudData> ownData;
    if (IsSharingGCData()) {
        ownData = std::make_shared<GCloudData>(0, true);
        ownData->CopyDataFrom(*m_Data, m_Bits);
    }
    m_ExtraData.CompactTables(m_Bits, this);
    if (ownData) {
        View(std::move(ownData));
    } else {
        m_Data->Purge(m_Bits);
    }
    m_Bits = std::move(bits);
    InvalidateEndIndexInCloud();
}

void GCloudSubset::UnshareCloudData(bool compactFirst) {
    if (!IsSharingGCData()) return;
    std::uint64_t gain = 0;
    if (compactFirst && ShoudBeCompacted(&gain, nullptr)) {
        Compact();
        return;
    }
    std::optional<ScopeOctreeRegen> scope;  // octrees know points by their addresses
    if (m_Owner) scope.emplace(*m_Owner);
    View(std::make_shared<GCloudData>(*m_Data));
}

bool GCloudSubset::UnshareExtraData(int typeId, bool compactFirst) {
    const Container container = GetExtraData(typeId);
    if (!container || !container->IsShared()) return false;
    if (compactFirst && GetNumber() < GetTotalNumber()) {
        // The copy would also hold the values of points that don't belong to the subset.
        std::uint64_t gain = 0;
        std::int64_t signedGain = 0;
        ShoudBeCompacted(&gain, &signedGain);
        if (signedGain + std::int64_t(container->GetMemorySize()) > 0) {
            Compact();
            return true;
        }
    }
    return m_ExtraData.UnshareExtraData(typeId, this);
}

}  // namespace kyl::Data::Cloud

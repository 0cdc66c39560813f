// Numbers and frames.
//
// Each subset remembers the point index behind its last point. The first subset's number is written last: when it is
// valid, all are, so that several readers may fill them in at the same time.
#include <algorithm>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Async.h"

namespace kyl::Data::Cloud {

namespace {

constexpr std::size_t SubsetGrain = 4;  // large subsets use all cores by themselves; this is for many small ones

}  // namespace

CloudCore::CloudCore() : GComp(GCompType::Surface) { m_OctreeTask = std::make_unique<Multithread::AsyncTaskHolder>(); }

CloudCore::~CloudCore() = default;

// Only GCloud derives from this class.
CloudCore::operator GCloud&() { return static_cast<GCloud&>(*this); }
CloudCore::operator const GCloud&() const { return static_cast<const GCloud&>(*this); }
CloudCore& CoreOf(GCloud& cloud) { return cloud; }
const CloudCore& CoreOf(const GCloud& cloud) { return cloud; }
CloudCore& CoreOf(PointCloud& handle) { return handle.Convert(); }
const CloudCore& CoreOf(const PointCloud& handle) { return handle.Convert(); }

void CloudCore::AppendNewSubset(GCloudSubset* subset) {
    TakeSubset(subset);
    GiveAllSubsetsTheSameDefaults();
}

void CloudCore::TakeSubset(GCloudSubset* subset) {
    std::unique_ptr<GCloudSubset> owner(subset);
    const std::uint64_t before = GetNumber();
    m_Subsets.RecordNewElm(subset);
    owner.release();
    subset->SetOwner(static_cast<GCloud*>(this));
    m_HasDistinctBlocks = false;

    // The numbers of the others still hold.
    subset->m_EndIndex.store(before + subset->GetNumber(), std::memory_order_relaxed);
    m_Subsets[0]->m_EndIndex.store(m_Subsets[0]->GetNumber(), std::memory_order_release);
}

// Some types of extra data have a default value that makes sense for every point, such as "not classified". When one
// subset has such a type, all get it.
void CloudCore::GiveAllSubsetsTheSameDefaults() {
    std::vector<int> types;
    for (const GCloudSubset* const subset : m_Subsets) {
        const GCloudExtraDataSetTable& table = subset->GetExtraDataSetTable();
        if (int(table.GetNonExtendableNumber()) == table.GetNumber()) continue;
        for (const Container& container : table.GetContainers()) {
            if (container->ShouldExtendExtraData() &&
                std::find(types.begin(), types.end(), container->GetPID()) == types.end()) {
                types.push_back(container->GetPID());
            }
        }
    }
    for (const int type : types) {
        for (GCloudSubset* const subset : m_Subsets) {
            if (!subset->IsExtraDataDefined(type)) subset->AddExtraData(type, false);
        }
    }
}

std::size_t CloudCore::GetNumber() const {
    if (m_Subsets.empty()) return 0;
    if (m_Subsets[0]->GetEndIndex() == GCloudSubset::InvalidIndex) return RecalculateSubsetGlobalIndexes();
    return m_Subsets[m_Subsets.size() - 1]->GetEndIndex();
}

std::size_t CloudCore::GetNumberGlobal() const {
    std::size_t count = 0;
    for (const GCloudSubset* const subset : m_Subsets) count += subset->GetTotalNumber();
    return count;
}

std::size_t CloudCore::RecalculateSubsetGlobalIndexes() const {
    if (m_Subsets.empty()) return 0;
    std::uint64_t end = m_Subsets[0]->GetNumber();
    for (std::size_t i = 1; i < m_Subsets.size(); ++i) {
        end += m_Subsets[i]->GetNumber();
        m_Subsets[i]->m_EndIndex.store(end, std::memory_order_relaxed);
    }
    m_Subsets[0]->m_EndIndex.store(m_Subsets[0]->GetNumber(), std::memory_order_release);
    return end;
}

void CloudCore::InvalidateEndIndexInCloudSubsets() {
    if (!m_Subsets.empty()) m_Subsets[0]->m_EndIndex.store(GCloudSubset::InvalidIndex, std::memory_order_relaxed);
}

std::pair<std::uint64_t, std::uint64_t> GetPointIndicesOfSubset(const GCloud& cloud, std::uint32_t subset) {
    cloud.GetNumber();
    const auto subsets = cloud.GetSubsets();
    return {subset == 0 ? 0 : subsets[subset - 1]->GetEndIndex(), subsets[subset]->GetEndIndex()};
}

int CloudCore::GetGlobalSubsetIndexFromLocalIndex(std::size_t i, std::size_t& position, unsigned& subset) const {
    const std::size_t count = GetNumber();
    if (i == std::size_t(-2)) i = count - 1;
    if (i >= count) return 1;
    const auto found = std::partition_point(m_Subsets.begin(), m_Subsets.end(),
                                            [&](const GCloudSubset* s) { return s->GetEndIndex() <= i; });
    subset = unsigned(found - m_Subsets.begin());
    const std::size_t rank = subset == 0 ? i : i - m_Subsets[subset - 1]->GetEndIndex();
    const LightTableOfBit& bits = (*found)->GetBitTableConst();
    position = bits.AllBitsTrue() ? rank : LightTableOfBit::Iterator(bits, rank).GetPosition();
    return 0;
}

int CloudCore::GetGlobalIndexFromLocalIndex(std::size_t i, std::size_t& global, unsigned& subset) const {
    std::size_t position = 0;
    unsigned found = 0;
    if (GetGlobalSubsetIndexFromLocalIndex(i, position, found) != 0) return 1;
    subset = found;
    global = position;
    for (unsigned s = 0; s < subset; ++s) global += m_Subsets[s]->GetTotalNumber();
    return 0;
}

std::size_t CloudCore::GetIndexOfPoint(const void* point, unsigned subset) const {
    constexpr std::size_t None = -1;
    GetNumber();
    if (subset >= m_Subsets.size()) return None;
    const GCloudSubset& s = *m_Subsets[subset];
    const std::int64_t position = s.GetData().GetPoints().GetIndex(static_cast<const GPointSimple*>(point));
    if (position < 0 || !s.GetBitTableConst().GetBit(std::size_t(position))) return None;
    const std::size_t rank = s.GetBitTableConst().GetLocalIndex(std::size_t(position));
    return subset == 0 ? rank : m_Subsets[subset - 1]->GetEndIndex() + rank;
}

std::size_t CloudCore::GetIndexOfPointGlobal(const void* point, const GCloudSubset* subset) const {
    const std::int64_t position = subset->GetData().GetPoints().GetIndex(static_cast<const GPointSimple*>(point));
    if (position < 0) return std::size_t(-1);
    std::size_t global = std::size_t(position);
    for (std::uint32_t s = 0; s < subset->GetIndexInCloud(); ++s) global += m_Subsets[s]->GetTotalNumber();
    return global;
}

const Math::Algebra::GPointSimple* CloudCore::GetAddressOfPoint(std::size_t i) const {
    std::size_t position = 0;
    unsigned subset = 0;
    if (GetGlobalSubsetIndexFromLocalIndex(i, position, subset) != 0) return nullptr;
    return &m_Subsets[subset]->GetData().GetPoints()[position];
}

Math::Algebra::GPointDoubleCol CloudCore::GetPoint(std::size_t i) const {
    GPointDoubleCol point;
    std::size_t position = 0;
    unsigned subset = 0;
    if (GetGlobalSubsetIndexFromLocalIndex(i, position, subset) != 0) return point;
    static_cast<GPointDouble&>(point) = GetPoint(GCloudPointRef{subset, std::uint32_t(position)});
    if (m_Type != NoValue) {
        if (const Container colours = m_Subsets[subset]->GetColorExtraData()) {
            point.colour = *static_cast<const std::uint32_t*>(colours->GetElm(position));
        }
    }
    return point;
}

Math::Algebra::GPointDouble CloudCore::GetPoint(const GCloudPointRef& point) const {
    const GCloudSubset& subset = *m_Subsets[point.Subset];
    return subset.GetMatrix() * GPointDouble(subset.GetData().GetPoints()[point.Position]);
}

void CloudCore::SetMatrix(const Matrix3x4& matrix, unsigned subset) { m_Subsets[subset]->SetMatrix(matrix, false); }

void CloudCore::ResetMatrix() {
    OptimStructDisable();
    for (GCloudSubset* const subset : m_Subsets) subset->SetMatrix(Matrix3x4(), false);
}

// ---- Bounding box

Math::Algebra::GPointDouble CloudCore::GetLowerPoint() const {
    GPointDouble lower, upper;
    GPointDouble::BoundingBox_Init(lower, upper);
    for (const GCloudSubset* const subset : m_Subsets) {
        if (subset->GetNumber() > 0) subset->GetLowerPoint().BoundingBox_Update(lower, upper);
    }
    return lower;
}

Math::Algebra::GPointDouble CloudCore::GetUpperPoint() const {
    GPointDouble lower, upper;
    GPointDouble::BoundingBox_Init(lower, upper);
    for (const GCloudSubset* const subset : m_Subsets) {
        if (subset->GetNumber() > 0) subset->GetUpperPoint().BoundingBox_Update(lower, upper);
    }
    return upper;
}

double CloudCore::GetMaxDimension() const {
    const GVector3 extent = GetUpperPoint() - GetLowerPoint();
    return std::max(extent.z, std::max(extent.y, extent.x));
}

void CloudCore::UpdateBoundingBox() {
    const auto subsets = GetSubsets();
    Multithread::TBBHelper::ParallelForEach(Multithread::TBBHelper::MakeBlockedRange(subsets, SubsetGrain),
                                            [](GCloudSubset* subset) { subset->UpdateBoundingBox(); });
}

}  // namespace kyl::Data::Cloud

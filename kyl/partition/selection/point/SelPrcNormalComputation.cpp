// Stored points are floats in the frame of their subset. So the centre is carried into each frame once, the sums are
// taken there, and only these are turned to the world at the end.
#include "kyl/partition/selection/point/SelPrcNormalComputation.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/data/cloud/attribute/GCloudAttributeSet.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/SelectWalk.h"

namespace kyl::Partition::Selection {

using Data::Cloud::Attribute::CloudPatch;
using Data::Cloud::Attribute::CloudStripe;
using Data::Cloud::Attribute::CloudTile;
using Data::ExtraData::CloudScanDirExtraData;
using General::GetFactoryTypeId;
using ScanFeatureStorage = Data::Cloud::ScanFeatureStorage;

// ---- Subsets

SelPrcNormalComputation::SubsetScanDirType::SubsetScanDirType(const GCloudSubset* subset, ScanFeatureStorage storage,
                                                              const GPointDouble& centre, const GVector3* scanDir)
    : m_Subset(subset),
      m_LocalCenter(subset->GetInverseMatrix() * centre),
      m_LocalScanDir(scanDir ? subset->GetInverseMatrix() * *scanDir : GVector3()),
      m_Storage(storage) {
    // At most one source of directions is set here, either the attribute set or the extra data.
    // With None both stay null, and GetScanDir then finds nothing for a point.
    const auto& sets = subset->GetData().GetAttributeSets();
    switch (storage) {
        case ScanFeatureStorage::Stripes:
            m_AttributeSet = &sets.GetAttributeSet<CloudStripe>();
            break;
        case ScanFeatureStorage::Tiles:
            m_AttributeSet = &sets.GetAttributeSet<CloudTile>();
            break;
        case ScanFeatureStorage::Patches:
            m_AttributeSet = &sets.GetAttributeSet<CloudPatch>();
            break;
        case ScanFeatureStorage::ExtraData:
            m_ScanDirExtraData = subset->GetExtraData(GetFactoryTypeId<CloudScanDirExtraData>());
            break;
        case ScanFeatureStorage::None:
            break;
    }
}

// The ranges and directions in m_Attributes outlive a search, because they depend on the subset
// alone. So a new search around the same centre needn't look them up again.
void SelPrcNormalComputation::SubsetScanDirType::Reset() {
    m_Moments = {};
    for (Attribute& attribute : m_Attributes) attribute.m_Count = 0;
}

SelPrcNormalComputation::SubsetScanDirType::Attribute* SelPrcNormalComputation::SubsetScanDirType::GetScanDir(
    std::uint32_t pointIndex, GVector3& dir) {
    // The null result tells SelectPointsInVoxel not to weigh the point by this direction, although
    // dir has been filled if one is stored.
    if (m_ScanDirExtraData) {
        if (const void* const stored = m_ScanDirExtraData->GetElm(pointIndex))
            dir = *static_cast<const GVector3*>(stored);
        return nullptr;
    }
    if (!m_AttributeSet) return nullptr;
    // First and Last both belong to the range. The ranges met so far are tried before the
    // attribute set is asked.
    auto found = std::find_if(m_Attributes.begin(), m_Attributes.end(), [&](const Attribute& attribute) {
        return attribute.m_Range->First <= pointIndex && pointIndex <= attribute.m_Range->Last;
    });
    if (found == m_Attributes.end()) {
        const auto* const range = m_AttributeSet->Find(pointIndex);
        if (!range) return nullptr;
        // As found is the end here, this appends. The vector may move its elements, so a pointer
        // returned earlier for this subset is no longer valid after this.
        found = m_Attributes.insert(found, {range, 0, range->GetOrientation()});
    }
    dir = found->m_Direction;
    return &*found;
}

// A new entry can move the cached ones, so a pointer from an earlier call must not be used after
// this. The storage is settled when the entry is made: withScanFeature has no effect on a subset
// that is already known.
SelPrcNormalComputation::SubsetScanDirType* SelPrcNormalComputation::FindSubsetInfo(const GCloudSubset* subset,
                                                                                    bool withScanFeature) {
    for (SubsetScanDirType& known : m_SubsetCache)
        if (known.m_Subset == subset) return &known;
    return &m_SubsetCache.emplace_back(subset,
                                       withScanFeature ? subset->FindScanDirStorage() : ScanFeatureStorage::None,
                                       m_Center, m_HasScanDir ? &m_ScanDir : nullptr);
}

// ---- A search

SelPrcNormalComputation::SelPrcNormalComputation(double radius, const GPointDouble& center, std::uint32_t maxSize,
                                                 const GVector3* scanDir) {
    // The direction comes first, since setting it empties the cache, and Init then fills in the
    // members that have no initial value.
    SetScanDir(scanDir);
    Init(radius, center, maxSize);
}

void SelPrcNormalComputation::SetScanDir(const GVector3* dir) {
    // A null vector is treated as no direction. Its product with any stored direction would be 0,
    // and so would the weights.
    m_HasScanDir = dir && *dir != GVector3();
    if (m_HasScanDir) m_ScanDir = *dir;
    // The cached subsets hold the old direction in their own frames, and a storage that was chosen
    // by whether there was one.
    ResetCache();
}

void SelPrcNormalComputation::Init(double radius, const GPointDouble& center, std::uint32_t maxSize) {
    m_Number = 0;
    m_MaxSize = maxSize;
    // The factor grows by ten with each decade below 0.1. For a radius of 0.05 the logarithm is
    // about -1.3, its floor -2, and the factor 10^3 = 1000. From 0.1 on it is 1, and also for 0,
    // which has no logarithm.
    m_WeightFactor = radius != 0.0 && radius < 0.1 ? std::pow(10.0, 1.0 - std::floor(std::log10(radius))) : 1.0;
    // This has to come before m_Center is overwritten. The cached subsets hold the old centre in
    // their frames and are of no use for another one.
    if (!(center == m_Center)) ResetCache();
    m_Center = center;
    m_Radius = radius;
    m_SquaredRadius = radius * radius;
    for (SubsetScanDirType& subset : m_SubsetCache) subset.Reset();
}

// With a greatest number of 0, IsFull holds at once. The scanning direction and the list for used
// voxels stay as they were.
void SelPrcNormalComputation::Clear() {
    constexpr double Nowhere = std::numeric_limits<float>::max();
    Init(0.0, {Nowhere, Nowhere, Nowhere}, 0);
}

// No cell is taken as a whole, even when it lies within the radius, because its points have to be
// summed up one by one. Cells without a voxel must be turned away here, as SelectPointsInVoxel
// reads it without asking.
SelProc_VoxSelectedOutput SelPrcNormalComputation::VoxSelected(VoxOcExplo3D* cell) const {
    cell->score = SquareDistPtCube(m_Center, cell->size / 2.0, cell->centre);
    const bool mayHavePoints = cell->voxel && cell->voxel->kind != Octree3D::VoxelType::OneElement;
    return mayHavePoints && cell->score <= m_SquaredRadius ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

int SelPrcNormalComputation::SelectPointsInVoxel(VoxOcExplo3D* cell) {
    // The voxel is listed before the test for a leaf, so the list can also hold voxels that give
    // no points.
    if (m_UsedVoxels) m_UsedVoxels->push_back(cell->voxel);
    if (!cell->voxel->IsPointLeaf()) return 0;

    // Half the diagonal of a cube is its edge times the root of 3/4. With an edge of 2 that is
    // 1.73, so a cell whose centre is 1 away lies wholly within a radius of 3, and its points need
    // no test of their own.
    const double toCorner = cell->size * std::sqrt(0.75);
    const bool isInside = (cell->centre - m_Center).Length() + toCorner <= m_Radius;
    SubsetScanDirType* subset = nullptr;
    const auto& points = cell->voxel->leaf.points;
    for (std::uint32_t i = 0; i < points.size(); ++i) {
        const Data::Cloud::PointInfo point = points[i];
        if (!point.Subset) continue;
        // Neighbouring points often share a subset, so the cache is searched when the subset
        // changes. The pointer is replaced then, which also keeps it valid when the cache grows.
        if (!subset || subset->m_Subset != point.Subset) subset = FindSubsetInfo(point.Subset, m_HasScanDir);
        // The offset is taken in the subset's frame but compared with the radius of the world, so
        // the frame must keep lengths.
        const GVector3 d = subset->m_LocalCenter - GPointDouble(*point.Point);
        if (!isInside && d.SquareLength() > m_SquaredRadius) continue;

        double weight = m_WeightFactor;
        if (m_HasScanDir) {
            GVector3 direction;
            // A point without an attribute is kept, with the plain weight.
            if (auto* const attribute = subset->GetScanDir(point.Index, direction)) {
                // Neighbours from one stripe: others show the surface across it.
                constexpr std::uint32_t GreatestCountOfStripe = 11;
                if (subset->m_Storage == ScanFeatureStorage::Stripes) {
                    if (attribute->m_Count >= GreatestCountOfStripe) continue;
                } else if (subset->m_Storage == ScanFeatureStorage::Patches || direction == GVector3()) {
                    direction = attribute->m_Range->GetScanningDirection(point.Point);
                }
                // Both vectors are in the subset's frame. Unit vectors 60 degrees apart halve the
                // weight, and beyond 90 degrees it is negative and the point is dropped.
                weight *= Dot(direction, subset->m_LocalScanDir);
                if (weight < 0.0) continue;
                // Points turned away above don't count, so they use up nothing of a stripe's
                // share.
                ++attribute->m_Count;
            }
        }
        const GVector3 weighted = d * weight;
        // The order must match m_Moments and the names that GetMatrix gives its elements. The
        // weight enters each product once, through weighted.
        const double products[] = {
            weighted.x,       weighted.y,       weighted.z,       weighted.x * d.x, weighted.x * d.y,
            weighted.x * d.z, weighted.y * d.y, weighted.y * d.z, weighted.z * d.z, weight};
        for (std::size_t m = 0; m < subset->m_Moments.size(); ++m) subset->m_Moments[m] += products[m];
        if (++m_Number >= m_MaxSize) return 1;
    }
    return 0;
}

// ---- What was found

bool SelPrcNormalComputation::IsSelectionValid() const {
    // Three stripes in one subset are enough, and so are two in one and one in another. Three
    // subsets with one stripe each are not, since both counts are then 3. A subset without stripes
    // as its storage settles the matter at once.
    std::size_t stripes = 0, subsetsWithStripes = 0;
    for (const SubsetScanDirType& subset : m_SubsetCache) {
        if (subset.m_Storage != ScanFeatureStorage::Stripes) return true;
        stripes += subset.m_Attributes.size();
        subsetsWithStripes += !subset.m_Attributes.empty();
    }
    return stripes != subsetsWithStripes && stripes > 2;
}

std::array<double, 6> SelPrcNormalComputation::GetMatrix(GPointDouble* meanOffset) const {
    GVector3 sum, ofX, ofY, ofZ;  // ofX: the products of x with x, y and z
    double weight = 0.0;
    for (const SubsetScanDirType& subset : m_SubsetCache) {
        const auto& [x, y, z, xx, xy, xz, yy, yz, zz, w] = subset.m_Moments;
        // The sums are made of offsets from the centre, so the shift of the frame plays no part
        // and the linear part is enough.
        const Matrix3x3 rotation = subset.m_Subset->GetMatrix().Linear();
        sum += rotation * GVector3(x, y, z);
        const Matrix3x3 products = rotation * Matrix3x3(xx, xy, xz, xy, yy, yz, xz, yz, zz) * rotation.Transpose();
        ofX += products.Row(0), ofY += products.Row(1), ofZ += products.Row(2);
        weight += w;
    }
    // The mean offset isn't written in this case and keeps what it held.
    if (weight == 0.0) return {};
    const GVector3 mean = sum / weight;
    if (meanOffset) *meanOffset = GPointDouble() + mean;
    // Taking the mean times the sum away moves the products from the centre to the centroid. For
    // offsets 1 and 3 of weight 1, the squares add up to 10, the sum is 4 and the mean 2. This
    // leaves 10 - 2 * 4 = 2, which is (-1)² + 1². The result is not divided by the weight.
    return {ofX.x - mean.x * sum.x, ofX.y - mean.x * sum.y, ofX.z - mean.x * sum.z,
            ofY.y - mean.y * sum.y, ofY.z - mean.y * sum.z, ofZ.z - mean.z * sum.z};
}

// This puts the code of Select for this procedure here, so that other files can link to it without
// the template's body.
template int Select(Span<VoxOcExplo3D>, SelPrcNormalComputation&, SelectedList*, SelectedList*, SelectedComp*,
                    Thermometer*);

}  // namespace kyl::Partition::Selection

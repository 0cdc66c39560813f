// What a subset knows of its scanner, of the range of its values, and of its attributes.
#include <algorithm>
#include <tuple>

#include "kyl/data/cloud/attribute/GCloudAttributeSet.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/cloud/ValueSteps.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Cloud {

using namespace Attribute;
using General::GetFactoryTypeId;
using Primitive::ColorValue;

namespace {

// As the start of a search for a minimum, and negated for a maximum, this is neutral: the first
// finite value replaces it. A minimum of Largest thus means that nothing was found.
constexpr float Largest = std::numeric_limits<float>::max();

// The value of one type that belongs to a point; null when there is none. Without a copy of the shared pointer: all
// threads would wait for its counter.
template <class T>
const typename T::Value* ValueOf(const GCloudExtraDataSetTable& table, const PointInfo& point) {
    // The PID is all that is checked before the cast below, so T must be the type whose factory id
    // the container carries. The index counts stored points.
    for (const auto& container : table.GetContainers()) {
        if (container->GetPID() == GetFactoryTypeId<T>())
            return static_cast<const typename T::Value*>(container->GetElm(std::size_t(point.Index)));
    }
    return nullptr;
}

// Null for None and ExtraData, which have no set of attributes. The pointer leads into the block
// of points even from a const subset, so call UnshareAttributes before taking it for writing; one
// taken earlier may belong to the block that others still view.
GCloudAttributeSetBase* SetOf(const GCloudSubset& subset, ScanFeatureStorage storage) {
    const GCloudAttributeSetTable& sets = subset.GetData().GetAttributeSets();
    switch (storage) {
        case ScanFeatureStorage::Stripes:
            return &sets.GetAttributeSet<CloudStripe>();
        case ScanFeatureStorage::Tiles:
            return &sets.GetAttributeSet<CloudTile>();
        case ScanFeatureStorage::Patches:
            return &sets.GetAttributeSet<CloudPatch>();
        default:
            return nullptr;
    }
}

// Where no kind of attribute has an answer yet, the patches get one. The first of them begins with the first point.
template <class Change>
void ChangeAttributes(GCloudSubset& subset, ScanFeatureStorage storage, const Change& change) {
    GCloudAttributeSetBase* set = SetOf(subset, storage);
    if (!set) {
        set = SetOf(subset, ScanFeatureStorage::Patches);
        CloudPatch patch;
        // Patches that exist already aren't added to: all of them take the change.
        if (set->GetNumber() == 0) subset.GetData().AddAttribute(patch);
    }
    for (std::uint32_t i = 0; i < set->GetNumber(); ++i) change(*set->GetElm(i));
    set->Review();
}

// Zero for both limits stands for "no range". Limits of 0 and 5 are a range, 0 and 0 are not.
bool HasRange(const GCloudSubset::Container& values) {
    return values && (values->GetValMin() != 0.0f || values->GetValMax() != 0.0f);
}

}  // namespace

// ---- Scanner

ScanFeatureStorage GCloudSubset::FindScanFeatureStorage(ScanFeature feature) const {
    // The order is the precedence: stripes win over tiles, and tiles over patches, when several
    // could answer.
    for (const auto storage : {ScanFeatureStorage::Stripes, ScanFeatureStorage::Tiles, ScanFeatureStorage::Patches}) {
        const GCloudAttributeSetBase& set = *SetOf(*this, storage);
        // A position may come from attributes that aren't completely defined; other features may
        // not. One attribute without the feature rules out its whole set.
        const bool isDefined = feature == ScanFeature::Position || set.AreAllCompletelyDefined();
        if (set.GetNumber() > 0 && isDefined && set.DoAllKnow(feature)) return storage;
    }
    // Extra data holds directions but no positions, so a search for the position never ends in
    // ExtraData.
    const bool isKnown = feature != ScanFeature::Position && GetNumber() > 0 &&
                         IsExtraDataDefined(GetFactoryTypeId<ExtraData::CloudScanDirExtraData>());
    return isKnown ? ScanFeatureStorage::ExtraData : ScanFeatureStorage::None;
}

// With None the storage is looked up anew for the point, so a caller with many points of one
// subset can find it once and pass it in. If the lookup finds nothing either, SetOf gives null and
// the result is a default vector.
GVector3 GCloudSubset::GetScanningDirectionOfPoint(const PointInfo& point, bool fromPoint, ScanFeatureStorage storage) {
    const GCloudSubset& subset = *point.Subset;
    if (storage == ScanFeatureStorage::None) storage = subset.FindScanDirStorage();
    if (storage == ScanFeatureStorage::ExtraData) {
        const GVector3* const direction = ValueOf<ExtraData::CloudScanDirExtraData>(subset.m_ExtraData, point);
        return direction ? subset.m_Matrix * *direction : GVector3();
    }
    GCloudAttributeSetBase* const set = SetOf(subset, storage);
    const RangeAttribute* const attribute = set ? set->Find(point.Index) : nullptr;
    if (!attribute) return {};
    // Without a valid orientation the direction has to be derived from the point, even if the
    // caller didn't ask for that. Null makes the attribute answer without the point.
    const bool towardsScanner = fromPoint || !attribute->Orientation.IsValid();
    return subset.m_Matrix * attribute->GetScanningDirection(towardsScanner ? point.Point : nullptr);
}

GVector3 GCloudSubset::GetNormalExtraDataOfPoint(const PointInfo& point) {
    GVector3 normal;
    if (const auto* const value = ValueOf<ExtraData::CloudNormalExtraData>(point.Subset->m_ExtraData, point))
        value->VectorGet(normal);
    return point.Subset->m_Matrix * normal;
}

// Attributes belong to the block of points: whoever else views it must not see the change.
void GCloudSubset::UnshareAttributes() { UnshareCloudData(m_Owner && m_Owner->AutoCompacts); }

// Directions are stored in the subset's own frame: the inverse matrix is applied here, and
// GetScanningDirectionOfPoint applies m_Matrix on the way back.
void GCloudSubset::SetScanningDirection(const GVector3& direction) {
    const GVector3 local = m_InverseMatrix * direction;
    const ScanFeatureStorage storage = FindScanDirStorage();
    if (storage == ScanFeatureStorage::ExtraData) {
        const int typeId = GetFactoryTypeId<ExtraData::CloudScanDirExtraData>();
        // Unsharing comes before the container is fetched; the other way round, the loop could
        // write into values that other subsets use.
        m_ExtraData.UnshareExtraData(typeId, this);
        const Container directions = GetExtraData(typeId);
        for (std::size_t i = 0; i < directions->GetNumber(); ++i) directions->SetElement(i, &local);
        return;
    }
    UnshareAttributes();
    ChangeAttributes(*this, storage, [&](RangeAttribute& attribute) { attribute.Orientation = local; });
}

void GCloudSubset::SetScanningPosition(const GPointDouble& position) {
    const GPointDouble local = m_InverseMatrix * position;
    UnshareAttributes();
    // A new position joins the attributes that already hold the direction, so that one set can
    // answer for both. If directions are in extra data or unknown, ChangeAttributes turns to the
    // patches.
    const ScanFeatureStorage known = FindScanPosStorage();
    ChangeAttributes(*this, known != ScanFeatureStorage::None ? known : FindScanDirStorage(),
                     [&](RangeAttribute& attribute) { attribute.Position = local; });
}

// ---- Values

float GCloudSubset::GetValMin() const {
    float value;
    GetValMin(value);
    return value;
}
float GCloudSubset::GetValMax() const {
    float value;
    GetValMax(value);
    return value;
}
bool GCloudSubset::GetValMin(float& value) const {
    const Container values = GetColorExtraData();
    // Without a range the minimum becomes Largest and the maximum, below, -Largest. A caller who
    // combines several subsets can thus ignore the returned bool, as such values never win.
    value = HasRange(values) ? values->GetValMin() : Largest;
    return HasRange(values);
}
bool GCloudSubset::GetValMax(float& value) const {
    const Container values = GetColorExtraData();
    value = HasRange(values) ? values->GetValMax() : -Largest;
    return HasRange(values);
}

// The container is fetched a second time because unsharing may have put a copy in place of the
// first. Null when there is no colour data, and then the setters below do nothing.
GCloudSubset::Container GCloudSubset::GetOwnColorExtraData() {
    if (const Container values = GetColorExtraData()) m_ExtraData.UnshareExtraData(values->GetPID(), this);
    return GetColorExtraData();
}
void GCloudSubset::SetValMin(float value) {
    if (const Container values = GetOwnColorExtraData()) values->SetValMin(value);
}
void GCloudSubset::SetValMax(float value) {
    if (const Container values = GetOwnColorExtraData()) values->SetValMax(value);
}

// Returns 0 on success and 1 when there is nothing to measure, leaving low and high as they were.
// With withinRange they are also input: for 0 and 10, the values -3, 2, 7 and 12 give 2 and 7.
int GCloudSubset::ComputeGradientRange(float& low, float& high, bool withinRange) const {
    const Container values = GetColorExtraData();
    if (!values || !m_Owner) return 1;
    using Range = std::pair<float, float>;
    const ValueSteps steps(values->GetValMin(), values->GetValMax());
    const float lowest = withinRange ? low : -Largest, highest = withinRange ? high : Largest;
    const Range range = Multithread::TBBHelper::ParallelReduce(
        Multithread::Indices<std::size_t>(0, m_Bits.size(), 8192), Range(Largest, -Largest),
        [&](const auto& positions, Range part) {
            std::size_t first = *positions.begin(), last = 0;
            const std::size_t end = first + positions.size();
            // Only runs of selected points are visited. A run may cross the end of a chunk and is
            // cut there: in the chunk from 0 to 8191, a run from 8000 to 9000 yields 192 values,
            // and the next chunk takes the other 809.
            for (; m_Bits.FindBlockAt(first, first, last) && first < end; first = last + 1) {
                auto value = values->GetIterator(first);
                for (std::size_t n = std::min(last + 1, end) - first; n > 0; --n, ++value) {
                    const float v = steps.Decode(*static_cast<const ColorValue*>(value.GetElm()));
                    // The negated test also drops NaN, for which both comparisons are false.
                    if (v == ColorValue::NoValue || !(lowest <= v && v <= highest)) continue;
                    part = {std::min(part.first, v), std::max(part.second, v)};
                }
            }
            return part;
        },
        [](const Range& a, const Range& b) { return Range(std::min(a.first, b.first), std::max(a.second, b.second)); });
    // The limits are still crossed, as at the start, when no value passed the test.
    if (range.first > range.second) return 1;
    std::tie(low, high) = range;
    return 0;
}

// ---- Attributes

GCloudSubset::AttributeCounter& GCloudSubset::GetAttributeCounter(int typeId) const {
    // Patches use counter 0 and stripes 1; any other type falls through to the end of the array,
    // which is index 2.
    const int kinds[] = {GetFactoryTypeId<CloudPatch>(), GetFactoryTypeId<CloudStripe>()};
    return m_AttributeCounters[std::size_t(std::find(std::begin(kinds), std::end(kinds), typeId) - kinds)];
}

// With all, every attribute of the block counts; otherwise only those that cover at least one
// selected point. That second count is kept, so it is right only until the selection or the
// attributes change, and IsValid must be cleared then.
unsigned GCloudSubset::GetTotalAttributeCount(int typeId, bool all) const {
    const GCloudAttributeSetBase& set = m_Data->GetAttributeSets().GetAttributeSet(typeId);
    if (all) return set.GetNumber();
    AttributeCounter& counter = GetAttributeCounter(typeId);
    if (counter.IsValid.load(std::memory_order_acquire)) return counter.Count.load(std::memory_order_relaxed);
    std::uint32_t count = 0;
    for (std::uint32_t i = 0; i < set.GetNumber(); ++i) count += set.GetElm(i)->CoversAny(m_Bits);
    // The count is stored before the flag is released, so a thread that sees the flag also sees
    // the count. Two threads may both count at first, but they store the same number.
    counter.Count.store(count, std::memory_order_relaxed);
    counter.IsValid.store(true, std::memory_order_release);
    return count;
}

}  // namespace kyl::Data::Cloud

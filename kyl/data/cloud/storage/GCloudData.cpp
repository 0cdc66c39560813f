// Several subsets may show the same stored points, each through its own bits. So whatever adds points also lengthens
// the bits of the others, and points leave the memory only when no bit wants them.
#include "kyl/data/cloud/storage/GCloudData.h"

#include <algorithm>

#include "kyl/data/cloud/attribute/GCloudAttributeSet.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/cloud/storage/KeptRuns_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Cloud {

GCloudData::GCloudData(std::size_t count, bool hasReferencePoint)
    : m_Points(count, ClusterSize), m_HasReferencePoint(hasReferencePoint) {
    if (count == 0) GPointDouble::BoundingBox_Init(m_Lower, m_Upper);
}

GCloudData::GCloudData(const GCloudData& other) = default;
GCloudData& GCloudData::operator=(const GCloudData& other) = default;

void GCloudData::SetReferencePoint(const GPointDouble& point, bool isMeaningful) {
    m_ReferencePoint = point;
    m_HasReferencePoint = isMeaningful;
}

bool GCloudData::operator==(const GCloudData& other) const {
    return m_Points == other.m_Points && GCloudAttributeSetTable::IsEqual(m_Attributes, other.m_Attributes);
}

bool GCloudData::IsCompatible(const GCloudData& other) const {
    return m_HasReferencePoint == other.m_HasReferencePoint &&
           (!m_HasReferencePoint || m_ReferencePoint == other.m_ReferencePoint) &&
           m_Attributes.IsCompatible(other.m_Attributes);
}

std::uint64_t GCloudData::GetMemorySize() const {
    return m_Attributes.GetMemorySize() + m_Points.size() * sizeof(GPointSimple);
}

void GCloudData::ComputeBoundingBox(General::Thermometer* progress) {
    const GBBox box = Multithread::TBBHelper::ParallelDeterministicReduce(
        Multithread::TBBHelper::MakeBlockedRange(m_Points), GBBox(),
        [](const auto& chunk, GBBox part) {
            for (const GPointSimple& p : chunk) part.Update(p);
            return part;
        },
        [](const GBBox& a, const GBBox& b) { return a + b; }, progress);
    if (!box.IsValid()) return;
    m_Lower = box.GetLowerPt();
    m_Upper = box.GetUpperPt();
}

// ---- Appending

Math::Algebra::GPointSimple* GCloudData::AddPointInMemory(bool) { return m_Points.New(); }

Math::Algebra::GPointSimple* GCloudData::AddPointInMemory(const GPointSimple& point) {
    point.BoundingBox_Update(m_Lower, m_Upper);
    return m_Points.New(point);
}

Math::Algebra::GPointSimple* GCloudData::AddPointInMemory(const GPointSimpleCol& point,
                                                          GCloudExtraDataContainer& colours) {
    GPointSimple* const stored = AddPointInMemory(static_cast<const GPointSimple&>(point));
    colours.SetElement(m_Points.size() - 1, &point.colour);
    return stored;
}

void GCloudData::AddPointsInMemory(const std::vector<GPointSimple>& points) {
    for (const GPointSimple& point : points) AddPointInMemory(point);
}

bool GCloudData::Extend(const GCloudData& other) {
    if (this == &other || !IsCompatible(other)) return false;
    m_Points += other.m_Points;
    return true;
}

void GCloudData::TellOthersOfGrowth(const GCloudSubset* grown) {
    const std::size_t count = m_Points.size();
    if (count == 0 || (grown && !m_Subsets.IsShared())) return;
    for (GCloudSubset* const subset : m_Subsets.GetAll()) {
        const std::size_t before = subset->m_Bits.size();
        if (subset == grown || before >= count) continue;
        subset->m_Bits.SetBit(before, count - 1, false);
        subset->InvalidateCache();
        subset->GrowExtraData(count);
    }
}

// ---- Removing

void GCloudData::RemovePointFromMemoryGlobal(std::size_t position) {
    if (position >= m_Points.size()) return;
    for (GCloudSubset* const subset : m_Subsets.GetAll()) subset->SetBit(position, false);
}

void GCloudData::Empty() {
    m_Points.Clear();
    m_Attributes.Dispose();
    GPointDouble::BoundingBox_Init(m_Lower, m_Upper);
}

bool GCloudData::Purge(const LightTableOfBit& keep) {
    if (keep.size() != m_Points.size()) return false;
    if (keep.AllBitsFalse()) {
        m_Points.Clear();
        m_Attributes.Initialize();
        return true;
    }
    if (keep.AllBitsTrue()) return true;
    std::size_t count = 0;
    for (std::size_t first = 0, last = 0; keep.FindBlockAt(first, first, last); first = last + 1) {
        m_Points.CopyBlock(count, first, last);
        count += last + 1 - first;
    }
    m_Attributes.Purge(keep);
    m_Points.Resize(count);
    return false;
}

int GCloudData::CopyDataFrom(const GCloudData& source, const LightTableOfBit& keep) {
    if (keep.size() != source.m_Points.size()) return 1;
    if (keep.AllBitsTrue()) {
        m_Points = source.m_Points;
    } else {
        m_Points.Resize(keep.GetNumberOnBits());
        ForEachKeptRun(keep, [&](std::size_t to, std::size_t first, std::size_t last) {
            for (; first <= last; ++first, ++to) m_Points[to] = source.m_Points[first];  // most runs are short
        });
    }
    m_Attributes = source.m_Attributes;
    m_Attributes.Purge(keep);
    return 0;
}

// ---- Range attributes

bool GCloudData::AddAttribute(Attribute::RangeAttribute& attribute) {
    GCloudAttributeSetBase& set = m_Attributes.GetAttributeSet(attribute.GetTypeId());
    Attribute::RangeAttribute* const previous = set.GetLast();
    attribute.First = 0;
    attribute.Last = Attribute::RangeAttribute::Open;
    if (previous) {
        const bool isStripe = dynamic_cast<const Attribute::CloudStripe*>(&attribute);
        if (!isStripe && attribute.GetId() == previous->GetId()) return false;
        attribute.First = m_Points.size();
        if (previous->First == attribute.First) {
            set.Remove(previous);  // it never got a point
        } else {
            previous->Last = attribute.First - 1;
        }
    }
    const bool isAdded = set.Add(attribute);
    for (GCloudSubset* const subset : m_Subsets.GetAll()) subset->InvalidateAttributeCounter();
    return isAdded;
}

bool GCloudData::DeleteAttributes(int typeId) {
    if (typeId == -1) return false;
    GCloudAttributeSetBase& set = m_Attributes.GetAttributeSet(typeId);
    while (set.Remove(set.GetLast())) {
    }
    for (GCloudSubset* const subset : m_Subsets.GetAll()) subset->InvalidateAttributeCounter();
    return true;
}

// ---- Sharing

void GCloudData::UnshareFrom(const std::vector<GCloudSubset*>& subsets) {
    std::shared_ptr<GCloudData> copy;
    for (GCloudSubset* const subset : subsets) {
        if (subset->m_Data.get() != this) continue;
        if (!copy) copy = std::make_shared<GCloudData>(*this);
        subset->View(copy);
    }
}

}  // namespace kyl::Data::Cloud

// Steps through the attributes that cover at least one visible point, subset by subset. Their ranges are given in the
// numbers of the visible points, their places in the coordinates of the cloud.
#include "kyl/data/cloud/attribute/CloudAttributeCursor.h"

#include "kyl/data/cloud/attribute/GCloudAttributeSet.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/storage/GCloudData.h"

namespace kyl::Data::Cloud {

using namespace Attribute;

const Collection::LightTableOfBit& CloudAttributeCursorBase::GetSubsetBitTable() const {
    return m_Subset->GetBitTableConst();
}
const Math::Algebra::Matrix3x4& CloudAttributeCursorBase::GetSubsetMatrix() const { return m_Subset->GetMatrix(); }

template <class T>
CloudAttributeCursor<T>::CloudAttributeCursor(const GCloud& cloud) : CloudAttributeCursorBase(cloud) {
    cloud.GetNumber();  // makes the numbers of the points valid
    SetCurrentSubset(0);
    FindValidAttribute();
}

template <class T>
CloudAttributeCursor<T>::CloudAttributeCursor(const GCloud& cloud, std::uint64_t attributeIndex)
    : CloudAttributeCursor(cloud) {
    MoveNext(attributeIndex);
}

template <class T>
void CloudAttributeCursor<T>::MoveNext(std::uint64_t n) {
    for (; n > 0 && !IsAtEnd(); --n) {
        ++m_Index;
        ++m_Element;
        FindValidAttribute();
    }
}

template <class T>
void CloudAttributeCursor<T>::MoveTo(std::uint64_t pointIndex) {
    // Each chunk of a parallel loop comes here from the first attribute on: those on the way are only counted.
    while (!IsAtEnd() && m_Attribute.Last < pointIndex) {
        const Collection::LightTableOfBit& bits = GetSubsetBitTable();
        const auto position = Collection::LightTableOfBit::Iterator(bits, pointIndex - m_SubsetStart).GetPosition();
        const RangeAttribute* stored = m_Set->GetElm(m_Element);
        do {
            m_Index += stored->CoversAny(bits);
            stored = m_Set->GetElm(++m_Element);
        } while (stored && stored->Last < position);
        FindValidAttribute();
    }
}

template <class T>
void CloudAttributeCursor<T>::SetCurrentSubset(std::uint32_t subset) {
    const auto subsets = m_Cloud->GetSubsets();
    m_SubsetIndex = subset;
    m_Element = 0;
    m_Subset = subset < subsets.size() ? subsets[subset] : nullptr;
    if (!m_Subset) return;
    m_SubsetStart = subset == 0 ? 0 : subsets[subset - 1]->GetEndIndex();
    m_Set = &m_Subset->GetData().GetAttributeSets().template GetAttributeSet<T>();
}

// From the current element on, the first attribute that covers a point.
template <class T>
void CloudAttributeCursor<T>::FindValidAttribute() {
    for (; !IsAtEnd(); SetCurrentSubset(m_SubsetIndex + 1)) {
        for (; const RangeAttribute* const stored = m_Set->GetElm(m_Element); ++m_Element) {
            if (!stored->CoversAny(GetSubsetBitTable())) continue;
            m_Attribute = static_cast<const T&>(*stored);
            m_Attribute.Update(GetSubsetBitTable());
            m_Attribute.First += m_SubsetStart;
            m_Attribute.Last += m_SubsetStart;
            m_Attribute.Position = GetSubsetMatrix() * m_Attribute.Position;
            m_Attribute.Orientation = GetSubsetMatrix() * m_Attribute.Orientation;
            return;
        }
    }
}

// ---- Ranges

template <class T>
CloudAttributeRange<T>::CloudAttributeRange(const GCloud& cloud, T tag) : CloudAttributeRange(cloud, 0, -2, tag) {}
template <class T>
CloudAttributeRange<T>::CloudAttributeRange(const PointCloud& cloud, T tag)
    : CloudAttributeRange(cloud.Convert(), tag) {}
template <class T>
CloudAttributeRange<T>::CloudAttributeRange(const GCloud& cloud, std::uint64_t first, std::uint64_t last, T)
    : m_First(first), m_Last(last), m_Cloud(&cloud) {}
template <class T>
CloudAttributeRange<T>::CloudAttributeRange(const PointCloud& cloud, std::uint64_t first, std::uint64_t last, T tag)
    : CloudAttributeRange(cloud.Convert(), first, last, tag) {}

template class CloudAttributeCursor<CloudPatch>;
template class CloudAttributeCursor<CloudStripe>;
template class CloudAttributeCursor<CloudTile>;
template class CloudAttributeRange<CloudPatch>;
template class CloudAttributeRange<CloudStripe>;
template class CloudAttributeRange<CloudTile>;

}  // namespace kyl::Data::Cloud

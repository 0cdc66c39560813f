// Stripes and patches each cover a range of the stored points. Ranges are in order and found by bisection; only tiles
// may overlap. When points are removed the ranges shrink, and empty ones go, but the last one stays open for what is
// added.
#include "kyl/data/cloud/attribute/GCloudAttributeSet.h"

#include <algorithm>

#include "kyl/platform/table/TableBits.h"

namespace kyl::Data::Cloud {

using namespace Attribute;

// Direction is lacking only without both position and orientation: a stripe with just an
// orientation adds 1 to Position and 0 to Direction. A change of -1 undoes an earlier count only
// while the attribute is as it was then, so Review has to follow changes in place.
template <class T>
void GCloudAttributeSet<T>::Lacking::Count(const T& attribute, int change) {
    const bool hasPosition = attribute.Position.IsValid();
    Definition += attribute.IsCompletelyDefined() ? 0 : change;
    Position += hasPosition ? 0 : change;
    Direction += hasPosition || attribute.Orientation.IsValid() ? 0 : change;
}

template <class T>
void GCloudAttributeSet<T>::Review() {
    m_Lacking = {};
    for (const T& attribute : m_Table) m_Lacking.Count(attribute, 1);
}

template <class T>
bool GCloudAttributeSet<T>::Add(const RangeAttribute& attribute) {
    // The check makes the cast below valid. Nothing is sorted here: callers add in the order of
    // the ranges, which Find relies on.
    if (attribute.GetTypeId() != General::GetFactoryTypeId<T>()) return false;
    m_Lacking.Count(*m_Table.New(static_cast<const T&>(attribute)), 1);
    return true;
}

template <class T>
bool GCloudAttributeSet<T>::Remove(RangeAttribute* attribute) {
    const std::int64_t index = m_Table.GetIndex(dynamic_cast<T*>(attribute));
    if (index < 0) return false;
    // Counted off before the move overwrites it. Shifting the rest down keeps the order, but
    // pointers to later elements then mean their neighbours.
    m_Lacking.Count(m_Table[std::size_t(index)], -1);
    std::move(m_Table.begin() + index + 1, m_Table.end(), m_Table.begin() + index);
    m_Table.DeleteLast();
    return true;
}

template <class T>
T* GCloudAttributeSet<T>::Find(const std::uint64_t& position) {
    const auto covers = [&](const T& attribute) { return attribute.First <= position && position <= attribute.Last; };
    const auto begin = m_Table.begin(), end = m_Table.end();
    if constexpr (std::is_same_v<T, CloudTile>) {  // tiles may overlap
        const auto found = std::find_if(begin, end, covers);
        return found == end ? nullptr : &*found;
    } else {
        // Finds the first range that starts after the position, so only the one before it can
        // cover it. With 0-9, 10-19 and 30-39, position 25 leads to 10-19, which ends too early,
        // and the result is null.
        auto next = std::partition_point(begin, end, [&](const T& attribute) { return attribute.First <= position; });
        return next == begin || !covers(*--next) ? nullptr : &*next;
    }
}

template <class T>
std::unique_ptr<GCloudAttributeSetBase> GCloudAttributeSet<T>::Clone() const {
    return std::make_unique<GCloudAttributeSet>(*this);
}

template <class T>
bool GCloudAttributeSet<T>::Purge(const LightTableOfBit& keep) {
    if (m_Table.empty()) return true;
    std::size_t count = 0;
    bool isLastKept = false;
    // Update turns each range into positions after the compaction, and survivors move down over
    // dropped ones. Keeping points 0, 1 and 5 of ten turns 0-3, 4-7 and 8-Open into 0-1, 2-2 and
    // an empty third.
    for (T& attribute : m_Table) {
        isLastKept = attribute.Update(keep);
        if (!isLastKept) continue;
        if (&m_Table[count] != &attribute) m_Table[count] = std::move(attribute);
        ++count;
    }
    // The last attribute was dropped, so the loop hasn't moved it away. It returns, starting where
    // the next appended point goes, at 3 in the example.
    if (!isLastKept) {
        T& last = m_Table[m_Table.size() - 1];
        last.First = keep.GetNumberOnBits();
        if (&m_Table[count] != &last) m_Table[count] = std::move(last);
        ++count;
    }
    m_Table.Resize(count);
    m_Table[count - 1].Last = RangeAttribute::Open;
    Review();
    return true;
}

template <class T>
void GCloudAttributeSet<T>::Transform(const Math::Algebra::Matrix3x4& matrix) {
    for (T& attribute : m_Table) attribute.Transform(matrix);
    Review();
}

template <class T>
bool GCloudAttributeSet<T>::IsEqual(const GCloudAttributeSetBase& other) const {
    const auto* const set = dynamic_cast<const GCloudAttributeSet*>(&other);
    // The form with four iterators also gives false for different lengths.
    return set && std::equal(m_Table.begin(), m_Table.end(), set->m_Table.begin(), set->m_Table.end());
}

template <class T>
bool GCloudAttributeSet<T>::IsCompatible(const GCloudAttributeSetBase& other) const {
    const auto* const set = dynamic_cast<const GCloudAttributeSet*>(&other);
    return set && std::equal(m_Table.begin(), m_Table.end(), set->m_Table.begin(), set->m_Table.end(),
                             [](const T& a, const T& b) { return a.IsCompatible(b); });
}

template class GCloudAttributeSet<CloudPatch>;
template class GCloudAttributeSet<CloudStripe>;
template class GCloudAttributeSet<CloudTile>;

}  // namespace kyl::Data::Cloud

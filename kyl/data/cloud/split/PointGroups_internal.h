// Splitting a cloud into many: number the groups, then make a cloud of each that is wanted.
//
//     const auto byKey = GroupByKey<Label>(cloud, progress, keyOf, Component::ReadUntypedColor());
//     const PointGroups groups(cloud, byKey.GroupOfPoint, byKey.Keys.size());
//     std::unique_ptr<GCloud> first = groups.MakeCloud(0);
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/data/cloud/split/PointMarks_internal.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Data::Cloud {

// Numbers keys in the order in which they first come, and keeps the label that each came with then.
template <class Label>
class KeyNumbering {
public:
    using Key = std::pair<std::size_t, Label>;

    std::uint32_t NumberOf(const Key& key) {
        if (m_Keys.empty() || m_Keys[m_Last].first != key.first) {  // neighbours mostly have the same one
            const auto [entry, isNew] = m_Numbers.try_emplace(key.first, std::uint32_t(m_Keys.size()));
            if (isNew) m_Keys.push_back(key);
            m_Last = entry->second;
        }
        return m_Last;
    }
    std::vector<Key> TakeKeys() && { return std::move(m_Keys); }

private:
    std::vector<Key> m_Keys;
    std::unordered_map<std::size_t, std::uint32_t> m_Numbers;
    std::uint32_t m_Last = 0;
};

template <class Label>
struct GroupsByKey {
    std::vector<std::pair<std::size_t, Label>> Keys;  // of the groups, in the order of their first points
    std::vector<std::uint32_t> GroupOfPoint;          // by point index
};

// forEachKey(first, last, number) calls number(key) for each of these points, with a key and its label; several threads
// call it. Chunks of points number their keys by themselves; these numbers are then translated, chunk after chunk.
template <class Label, class ForEachKey>
GroupsByKey<Label> GroupKeys(std::size_t count, Thermometer* progress, const ForEachKey& forEachKey) {
    const auto endOf = [&](std::size_t chunk) { return std::min(count, (chunk + 1) * PointsPerChunk); };
    std::vector<std::uint32_t> groupOfPoint(count);
    std::vector<std::vector<std::pair<std::size_t, Label>>> keysOfChunk((count + PointsPerChunk - 1) / PointsPerChunk);
    const auto numberChunk = [&](std::size_t chunk) {
        KeyNumbering<Label> numbering;
        std::size_t i = chunk * PointsPerChunk;
        forEachKey(i, endOf(chunk), [&](const auto& key) { groupOfPoint[i++] = numbering.NumberOf(key); });
        keysOfChunk[chunk] = std::move(numbering).TakeKeys();
    };
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(0, keysOfChunk.size(), 1), numberChunk, progress);

    KeyNumbering<Label> numbering;
    std::vector<std::uint32_t> translated;
    for (std::size_t chunk = 0; chunk < keysOfChunk.size(); ++chunk) {
        translated.clear();
        for (const auto& key : keysOfChunk[chunk]) translated.push_back(numbering.NumberOf(key));
        for (std::size_t i = chunk * PointsPerChunk; i < endOf(chunk); ++i)
            groupOfPoint[i] = translated[groupOfPoint[i]];
    }
    return {std::move(numbering).TakeKeys(), std::move(groupOfPoint)};
}

// keyOf gets what the reader reads at a point, once for each and on several threads, and returns a key with a label.
template <class Label, class KeyOf, class Reader>
GroupsByKey<Label> GroupByKey(const GCloud& cloud, Thermometer* progress, const KeyOf& keyOf, const Reader& reader) {
    return GroupKeys<Label>(cloud.GetNumber(), progress, [&](std::size_t first, std::size_t last, const auto& number) {
        for (auto&& value : CloudRange(cloud, first, last, reader)) number(keyOf(value));
    });
}

// The points of a cloud, sorted into groups. The cloud must stay as it is meanwhile.
class PointGroups {
public:
    // Points whose numbers aren't below the count are in no group.
    PointGroups(const GCloud& cloud, std::span<const std::uint32_t> groupOfPoint, std::size_t count);

    std::size_t CountPoints(std::size_t group) const { return m_Places[group].size(); }
    GPointDouble GetFirstPoint(std::size_t group) const;         // of one that isn't empty
    std::unique_ptr<GCloud> MakeCloud(std::size_t group) const;  // a clone with all subsets, which isn't compacted

private:
    struct Place {
        std::uint32_t Subset, Position;
    };

    const GCloud& m_Cloud;
    Collection::PackedLists<Place> m_Places;  // of the points of each group, in the order of the cloud
};

}  // namespace kyl::Data::Cloud

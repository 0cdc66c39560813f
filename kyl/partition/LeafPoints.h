// What a leaf of a cloud's octree lists: pointers to points, each with its subset and its storage position.
//
// 12 bytes for each point, in one piece of memory. The subset is kept once as long as all points share it, else for
// each point. Points are borrowed, and stay in the memory of their subset.
//
// Other trees keep elements of their own in such leaves. They enter as PointInfo::Point, cast by way of void*, without
// a subset, and are read by As<Element>().
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "kyl/data/primitive/PointInfo.h"

namespace kyl::Partition::Octree3D {

class LeafPoints {
public:
    using GCloudSubset = Data::Cloud::GCloudSubset;
    using GPointSimple = Math::Algebra::GPointSimple;
    using PointInfo = Data::Cloud::PointInfo;

    LeafPoints() noexcept = default;
    LeafPoints(const LeafPoints& other);
    LeafPoints(LeafPoints&& other) noexcept { Swap(other); }
    LeafPoints& operator=(LeafPoints other) noexcept {
        Swap(other);
        return *this;
    }
    ~LeafPoints();

    std::uint32_t size() const { return m_Count; }
    bool empty() const { return m_Count == 0; }
    PointInfo operator[](std::size_t i) const { return {GetPoints()[i], GetSubset(i), GetIndices()[i]}; }

    std::span<GPointSimple* const> GetPoints() const { return As<GPointSimple>(); }
    std::span<const std::uint32_t> GetIndices() const { return {Indices(), m_Count}; }
    const GCloudSubset* GetSubset(std::size_t i) const { return m_IsMixed ? Subsets()[i] : m_Subset; }
    bool IsMixed() const { return m_IsMixed; }  // points of several subsets have been in the leaf
    template <class Element>
    std::span<Element* const> As() const {
        return {reinterpret_cast<Element* const*>(m_Memory) + m_First, m_Count};
    }
    std::uint32_t Find(const void* point) const;  // its place; the size when it isn't there

    void Reserve(std::uint32_t count);  // room for exactly so many points in all, or as much as there is
    void Add(const PointInfo& point) {
        if (m_First + m_Count == m_Capacity) MakeRoom(false);
        if (point.Subset != m_Subset && !m_IsMixed) MeetSubset(point.Subset);
        Write(m_Count++, point);
    }
    void AddFront(const PointInfo& point);
    void Append(const LeafPoints& other);  // not the same one
    // The last point takes the place of the removed one; but after the first one is removed, the others keep their
    // order.
    void Remove(std::uint32_t i);
    void Replace(std::uint32_t i, const PointInfo& point);
    void SetSubset(std::uint32_t i, const GCloudSubset* subset);
    void ForgetSubsets();  // the points stay, without a subset
    template <class Map>
    void MapSubsets(const Map& map) {  // each subset becomes map(subset)
        if (!m_IsMixed) {
            if (m_Subset) m_Subset = map(m_Subset);
        } else {
            for (std::uint32_t i = 0; i < m_Count; ++i) Subsets()[i] = map(Subsets()[i]);
        }
    }

    void Swap(LeafPoints& other) noexcept;

private:
    // The memory holds a column of pointers, then one of subsets when they are mixed, then one of storage positions. In
    // front of the points, each column has m_First free places.
    const GCloudSubset** Subsets() const {
        return reinterpret_cast<const GCloudSubset**>(m_Memory + sizeof(void*) * m_Capacity) + m_First;
    }
    std::uint32_t* Indices() const {
        const std::size_t columns = m_IsMixed ? 2 : 1;
        return reinterpret_cast<std::uint32_t*>(m_Memory + columns * sizeof(void*) * m_Capacity) + m_First;
    }
    void Write(std::uint32_t i, const PointInfo& point) {
        reinterpret_cast<void**>(m_Memory)[m_First + i] = point.Point;
        if (m_IsMixed) Subsets()[i] = point.Subset;
        Indices()[i] = point.Index;
    }
    void MakeRoom(bool front);
    void MeetSubset(const GCloudSubset* subset);
    void MoveTo(std::uint64_t capacity, std::uint64_t first, bool isMixed);

    std::byte* m_Memory = nullptr;
    const GCloudSubset* m_Subset = nullptr;  // of all points, unless they are mixed
    std::uint32_t m_First = 0;
    std::uint32_t m_Count = 0;
    std::uint32_t m_Capacity = 0;  // free places included
    bool m_IsMixed = false;
};

}  // namespace kyl::Partition::Octree3D

// Makes one vertex of equal positions, for soups of triangles that come with their positions as floats.
//
// The table that finds them is far larger than the processor's caches. So triangles are added many at a time: while the
// first ones are looked up, the memory that the others need is on its way.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GPointSimple.h"

namespace kyl::IO {

class VertexWelder {
public:
    explicit VertexWelder(std::size_t expectedTriangles = 0);

    // Three positions for each triangle; one with two equal positions is left out. -0 is 0.
    void Add(std::span<const Math::Algebra::GPointSimple> corners);

    std::vector<Math::Algebra::GPointDouble> Points;  // in the order in which they came first
    std::vector<unsigned> Triangles;                  // indices of points, three for each
    std::size_t CollapsedTriangles = 0;               // left out; their points may have no triangle

private:
    struct Slot {
        std::uint32_t tag = 0;  // more of the hash: nearly all other points are told apart without looking at them
        std::uint32_t point = None;
    };
    static constexpr std::uint32_t None = ~0u;

    unsigned FindOrAdd(const Math::Algebra::GPointSimple& p, std::uint64_t hash);
    void Grow();

    std::vector<Slot> m_Slots;
    std::vector<std::uint64_t> m_Hashes;  // of the corners that are being added
};

}  // namespace kyl::IO

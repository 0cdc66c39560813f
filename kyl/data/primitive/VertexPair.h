// An edge of a mesh as the key of a hash table: its two vertices, in whatever order they are given.
// Their table indices must not change while it is one.
#pragma once

#include <cstdint>
#include <functional>

#include "kyl/data/primitive/MeshVertex.h"

namespace kyl::Data::Primitive {

struct VertexPair {
    MeshVertex* Low;  // the one with the smaller table index
    MeshVertex* High;

    VertexPair(MeshVertex* a, MeshVertex* b) : Low(a->TableIndex < b->TableIndex ? a : b), High(Low == a ? b : a) {}
    friend bool operator==(const VertexPair&, const VertexPair&) = default;
};

}  // namespace kyl::Data::Primitive

template <>
struct std::hash<kyl::Data::Primitive::VertexPair> {
    std::size_t operator()(const kyl::Data::Primitive::VertexPair& pair) const noexcept {
        constexpr std::uint64_t GoldenRatio = 0x9e3779b9;  // its fraction, in 32 bits
        const std::uint64_t seed = pair.Low->TableIndex + GoldenRatio;
        return seed ^ (pair.High->TableIndex + GoldenRatio + (seed << 6) + (seed >> 2));
    }
};

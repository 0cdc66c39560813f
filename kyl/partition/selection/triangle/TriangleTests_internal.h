// What the tests of triangles share.
#pragma once

#include <atomic>
#include <cstdint>

#include "kyl/data/primitive/Triangle.h"

namespace kyl::Partition::Selection {

// The search that last marked a triangle. Searches on several threads may disturb each other's marks: so these only
// save work, and never tell what has been listed.
inline std::uint32_t GetMark(Data::Primitive::Triangle& t) {
    return std::atomic_ref(t.SearchNumber).load(std::memory_order_relaxed);
}
inline void SetMark(Data::Primitive::Triangle& t, std::uint32_t searchNumber) {
    std::atomic_ref(t.SearchNumber).store(searchNumber, std::memory_order_relaxed);
}

// Whether a triangle comes for the first time in the search with this number: it lies in every leaf that it touches.
inline bool IsFirstVisit(Data::Primitive::Triangle& t, std::uint32_t searchNumber) {
    if (GetMark(t) == searchNumber) return false;
    SetMark(t, searchNumber);
    return true;
}

// The next visit will be a first one.
inline void ForgetVisit(Data::Primitive::Triangle& t) { SetMark(t, 0); }  // no search has this number

// Whether a triangle with this normal, of any length, faces a unit direction: the cosine between them is at least
// minimumCosine, or, when that is 0, above 0. Triangles without area face nothing, but pass a negative cosine.
inline bool IsFacing(const Math::Algebra::GVector3& normal, const Math::Algebra::GVector3& direction,
                     double minimumCosine) {
    const double dot = Dot(normal, direction);
    if (minimumCosine >= 0.0 && dot <= 0.0) return false;
    if (minimumCosine == 0.0) return true;
    const double length = normal.Length();
    return length == 0.0 ? minimumCosine < 0.0 : !(dot / length < minimumCosine);
}

}  // namespace kyl::Partition::Selection

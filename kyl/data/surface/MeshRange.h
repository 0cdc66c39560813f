// The triangles or the vertices of a mesh, for loops:
//
//     for (Triangle* t : mesh.GetTriangles()) ...
//     TBBHelper::ParallelForEach(Indices(mesh.GetVertices()), [&](std::size_t i) { Use(mesh.GetVertex(i)); });
//
// In the order of the table. Adding or removing elements ends a walk: go by index where a loop does that.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "kyl/platform/table/TableIndex.h"

namespace kyl::Data::Surface::IteratorDetails {

template <class Element, int IsConst>
using MeshIterator = std::conditional_t<IsConst != 0, const Element, Element>* const*;

template <class Element, int IsConst>
class MeshRangeImpl {
public:
    using Iterator = MeshIterator<Element, IsConst>;
    using iterator = Iterator;
    using const_iterator = Iterator;

    explicit MeshRangeImpl(const Collection::TableIndexOf<Element>& table) : m_Table(&table) {}

    Iterator begin() const { return m_Table->begin(); }
    Iterator end() const { return m_Table->end(); }
    std::uint32_t size() const { return m_Table->size(); }
    bool empty() const { return m_Table->empty(); }
    auto operator[](std::size_t i) const { return begin()[i]; }

private:
    const Collection::TableIndexOf<Element>* m_Table;
};

}  // namespace kyl::Data::Surface::IteratorDetails

// Sets are sorted lists of table indices, so that unions, intersections and differences are single passes over both.
// Conversions to and from triangles, and marks on a mesh, use all cores.
#include "kyl/algo/selection/IndexSets.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <ranges>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Selection {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;
using IndexList = std::vector<unsigned>;

namespace {

// The merges need ascending input, so both lists are sorted in place, and the caller finds them
// sorted afterwards. Duplicates are matched one to one, not collapsed.
template <class Merge>
IndexList SortAndMerge(IndexList& a, IndexList& b, const Merge& merge) {
    std::ranges::sort(a);
    std::ranges::sort(b);
    IndexList result;
    merge(a, b, std::back_inserter(result));
    return result;
}

// The entries of all must ascend by indexOf, as set_difference relies on it; only the selection is
// sorted here. As all holds each index once, a repeated entry in the selection removes no more
// than a single one does, and an index that all lacks removes nothing.
template <class Element, class All, class IndexOf>
std::vector<Element> Without(const All& all, std::vector<Element>& selection, const IndexOf& indexOf) {
    std::ranges::sort(selection, {}, indexOf);
    std::vector<Element> rest;
    // Repetitions can make the selection longer than all, and the unsigned difference would then
    // wrap to a huge number: 5 entries for 4 triangles. The reserve is only a first guess, since
    // with repetitions more may remain.
    if (selection.size() < all.size()) rest.reserve(all.size() - selection.size());
    std::set_difference(all.begin(), all.end(), selection.begin(), selection.end(), std::back_inserter(rest),
                        [&](Element a, Element b) { return indexOf(a) < indexOf(b); });
    return rest;
}

// Gives null entries a key as well, so that they can be sorted and compared without being
// dereferenced. It needs no more than a TableIndex, and so serves triangles and vertices alike.
constexpr auto IndexOfElement = [](const auto* element) {
    return element ? element->TableIndex : Data::Primitive::NoTableIndex;
};

// The bounds check for conversions and marks alike: callers must expect null.
Triangle* TriangleAt(const Mesh& mesh, unsigned index) {
    const auto& triangles = CoreOf(mesh).Triangles;
    return index < triangles.size() ? triangles[index] : nullptr;
}

// The list gets its full size first, so that each parallel step writes only its own slot. This
// keeps the order of the indices and needs no lock.
template <class List>
List ToTriangles(const Mesh& mesh, const IndexList& indices) {
    List triangles;
    // Chosen at compile time, because std::vector and the table spell the call differently.
    if constexpr (requires { triangles.resize(0); }) {
        triangles.resize(indices.size());
    } else {
        triangles.Resize(std::uint32_t(indices.size()));
    }
    ParallelForEach(Indices(indices), [&](std::size_t i) { triangles[i] = TriangleAt(mesh, indices[i]); });
    return triangles;
}

// Entry i depends on element i alone, so nulls and repetitions keep their places.
template <class List>
IndexList ToIndices(const List& elements) {
    IndexList indices(elements.size());
    ParallelForEach(Indices(indices), [&](std::size_t i) { indices[i] = IndexOfElement(elements[i]); });
    return indices;
}

// Several threads may come to one element, so marks are set atomically.
template <class Mark>
void MarkTriangles(Mesh& mesh, const IndexList& indices, const Mark& mark) {
    // A repeated index runs the mark again on the same triangle, so a mark must end in the same
    // state however often it is applied. Setting or clearing a bit does; toggling one wouldn't.
    ParallelForEach(Indices(indices), [&](std::size_t i) {
        if (Triangle* const t = TriangleAt(mesh, indices[i])) mark(*t);
    });
}

// Changes one bit and keeps the others in Flags, even if another thread writes them atomically at
// the same moment. Relaxed order is enough, as no other data is handed over through the bit.
void SelectItself(Triangle& t) { std::atomic_ref(t.Flags).fetch_or(Triangle::SelectedFlag, std::memory_order_relaxed); }

void SelectCorners(Triangle& t) {
    // The lowest bit of the word; it must stay the one by which the mesh counts a vertex as
    // selected.
    constexpr std::uint32_t selected = 1;
    for (MeshVertex* const v : t.Vertex) std::atomic_ref(v->Attrib.Word).fetch_or(selected, std::memory_order_relaxed);
}

}  // namespace

IndexList Union(IndexList& a, IndexList& b) { return SortAndMerge(a, b, std::ranges::set_union); }
IndexList Intersection(IndexList& a, IndexList& b) { return SortAndMerge(a, b, std::ranges::set_intersection); }
IndexList Difference(IndexList& a, IndexList& b) { return SortAndMerge(a, b, std::ranges::set_difference); }
IndexList SymmetricDifference(IndexList& a, IndexList& b) {
    return SortAndMerge(a, b, std::ranges::set_symmetric_difference);
}

// The running numbers stand for the triangles, so no triangle is touched.
IndexList Complement(const Mesh& mesh, IndexList& selection) {
    return Without(std::views::iota(0u, mesh.GetTriangleCount()), selection, std::identity());
}
// Relies on the mesh's table being in the order of TableIndex.
std::vector<Triangle*> Complement(Mesh& mesh, std::vector<Triangle*>& selection) {
    return Without(CoreOf(mesh).Triangles, selection, IndexOfElement);
}
std::vector<const Triangle*> Complement(const Mesh& mesh, std::vector<const Triangle*>& selection) {
    return Without(CoreOf(mesh).Triangles, selection, IndexOfElement);
}

std::vector<Triangle*> IndicesToTriangles(Mesh& mesh, const IndexList& indices) {
    return ToTriangles<std::vector<Triangle*>>(mesh, indices);
}
std::vector<const Triangle*> IndicesToTriangles(const Mesh& mesh, const IndexList& indices) {
    return ToTriangles<std::vector<const Triangle*>>(mesh, indices);
}
TableSimpleOf<Triangle> IndicesToTriangles_Table(Mesh& mesh, const IndexList& indices) {
    return ToTriangles<TableSimpleOf<Triangle>>(mesh, indices);
}
TableSimpleOf<const Triangle> IndicesToTriangles_Table(const Mesh& mesh, const IndexList& indices) {
    return ToTriangles<TableSimpleOf<const Triangle>>(mesh, indices);
}

IndexList TrianglesToIndices(const TableSimpleOf<const Triangle>& triangles) { return ToIndices(triangles); }
IndexList TrianglesToIndices(const TableSimpleOf<Triangle>& triangles) { return ToIndices(triangles); }
IndexList TrianglesToIndices(const std::vector<Triangle*>& triangles) { return ToIndices(triangles); }
IndexList TrianglesToIndices(const std::vector<const Triangle*>& triangles) { return ToIndices(triangles); }
IndexList VerticesToIndices(const TableSimpleOf<const MeshVertex>& vertices) { return ToIndices(vertices); }
IndexList VerticesToIndices(const TableSimpleOf<MeshVertex>& vertices) { return ToIndices(vertices); }
IndexList VerticesToIndices(const std::vector<MeshVertex*>& vertices) { return ToIndices(vertices); }
IndexList VerticesToIndices(const std::vector<const MeshVertex*>& vertices) { return ToIndices(vertices); }

void SelectTriangles(Mesh& mesh, const IndexList& indices) { MarkTriangles(mesh, indices, SelectItself); }
// Vertices keep their marks, since a corner may also belong to a triangle that stays selected.
void UnselectTriangles(Mesh& mesh, const IndexList& indices) {
    MarkTriangles(mesh, indices, [](Triangle& t) {
        // The complement is computed as an int; the cast cuts it back to a mask of eight bits with
        // only the selected one clear.
        std::atomic_ref(t.Flags).fetch_and(std::uint8_t(~Triangle::SelectedFlag), std::memory_order_relaxed);
    });
}
void SelectTrianglesAndTheirVertices(Mesh& mesh, const IndexList& indices) {
    MarkTriangles(mesh, indices, [](Triangle& t) {
        SelectItself(t);
        SelectCorners(t);
    });
}
void SelectVerticesOfTriangles(Mesh& mesh, const IndexList& indices) { MarkTriangles(mesh, indices, SelectCorners); }

}  // namespace kyl::Algo::Selection

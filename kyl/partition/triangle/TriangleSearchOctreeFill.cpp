// Inserting triangles one by one walks down the tree for each of them. Here the tree is built from the top instead: a
// node hands each of its triangles to the children that it touches, until few enough are left for a leaf. Children with
// many triangles are built in parallel. All lists keep the order of the triangles, so nothing depends on the threads.
#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/triangle/SurfaceSlab_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Primitive {

using Collection::TableSimple;
using Multithread::Indices;
using Partition::Cell;
using Partition::Octree3D::TriangleTree;
using Partition::Octree3D::VoxOctree3D;
namespace SurfaceSlab = Partition::Octree3D::SurfaceSlab;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

using Math::Utility::s_AbsoluteAccuracy;

constexpr std::size_t FewTriangles = 1 << 14;  // more are worth several threads
constexpr std::size_t Grain = 1 << 12;         // triangles for each task
constexpr std::size_t MostInSlab = 1 << 17;    // the surface of more triangles is hardly ever flat

// A cell, and the places of the points that belong to it alone, although cells are closed: from low up to, not
// including, high. Computed as every walk down the tree decides.
struct Place {
    static constexpr double Infinity = std::numeric_limits<double>::infinity();

    Cell<3> cell;
    GPointDouble low = {-Infinity, -Infinity, -Infinity}, high = {Infinity, Infinity, Infinity};

    Place Child(int i) const {
        Place child{cell.Child(i), low, high};
        for (int a = 0; a < 3; ++a) (Cell<3>::IsUpper(i, a) ? child.low : child.high)[a] = cell.Centre[a];
        return child;
    }
    bool Owns(const GPointDouble& p) const {
        return p.x >= low.x && p.x < high.x && p.y >= low.y && p.y < high.y && p.z >= low.z && p.z < high.z;
    }
};

// Tells which vertices lie at the same place, among any number: a spatial hash with cells as large as the accuracy, so
// that a twin lies in one of the 27 around.
class TakenPlaces {
public:
    bool Take(const MeshVertex& v) {  // false when another one has its place
        const GPointDouble at = v.Position * (1 / s_AbsoluteAccuracy);
        const double x = std::floor(at.x), y = std::floor(at.y), z = std::floor(at.z);
        for (const int i : {-1, 0, 1})  // far out, x + 1 is x
            for (const int j : {-1, 0, 1})
                for (const int k : {-1, 0, 1}) {
                    const auto [first, last] = m_Vertices.equal_range(Hash(x + i, y + j, z + k));
                    if (std::any_of(first, last, [&v](const auto& other) { return *other.second == v; })) return false;
                }
        m_Vertices.emplace(Hash(x, y, z), &v);
        return true;
    }

private:
    static std::size_t Hash(double x, double y, double z) {
        const std::hash<double> hash;
        return (hash(x) * 31 + hash(y)) * 31 + hash(z);
    }
    std::unordered_multimap<std::size_t, const MeshVertex*> m_Vertices;
};

// Elements of a leaf stand in the order of falling table indices. They mostly come in rising order.
template <class Element>
void WriteTable(std::span<Element*> elements, TableSimple& table) {
    const auto comesFirst = [](const Element* a, const Element* b) { return a->TableIndex > b->TableIndex; };
    std::reverse(elements.begin(), elements.end());
    if (!std::is_sorted(elements.begin(), elements.end(), comesFirst))
        std::stable_sort(elements.begin(), elements.end(), comesFirst);
    table.Reserve(std::uint32_t(elements.size()));
    for (Element* const element : elements) table.Add(element);
}

class Builder {
public:
    Builder(const TriangleTree& tree, const short* stop, General::Thermometer* progress)
        : m_Tree(tree), m_Stop(stop), m_Progress(progress, 1.0) {}

    void Build(VoxOctree3D& root, const Cell<3>& cell, std::vector<Triangle*> triangles) {
        Work work{std::move(triangles), {}, {}};
        BuildChildren(root, {cell}, work, 0, 1.0);
    }

private:
    // What one thread works with. The triangles of the nodes on its way down stand behind each other, the last ones are
    // those of the node at hand. So the lists of children need no memory of their own.
    struct Work {
        std::vector<Triangle*> triangles;
        std::vector<std::uint8_t> touched;  // by each of them: children of its node, as bits
        std::vector<MeshVertex*> vertices;
    };

    void ThrowIfStopped() const {
        if (m_Stop && std::atomic_ref(const_cast<short&>(*m_Stop)).load(std::memory_order_relaxed) != 0) {
            throw Exception::E_StopParallelLoop();
        }
    }

    // The node's triangles are those from "first" on. "share" is its part of the whole work, for the progress.
    void BuildNode(VoxOctree3D& node, const Place& place, Work& work, std::size_t first, double share) {
        const std::span triangles = std::span(work.triangles).subspan(first);
        const bool isLeaf = !m_Tree.AreTooMany(triangles, place.cell) && CollectVertices(place, work, first);
        if (isLeaf) node.TablesCreate();
        if (triangles.size() <= MostInSlab) SurfaceSlab::Set(node, triangles, place.cell);
        if (!isLeaf) return BuildChildren(node, place, work, first, share);
        WriteTable(std::span(work.vertices), TriangleTree::VerticesOf(node));
        WriteTable(triangles, TriangleTree::TrianglesOf(node));
    }

    void BuildChildren(VoxOctree3D& node, const Place& place, Work& work, std::size_t first, double share) {
        ThrowIfStopped();
        const std::size_t end = work.triangles.size();
        const bool areFew = end - first <= FewTriangles;
        work.touched.resize(end);
        const auto findTouched = [&](std::size_t i) {
            work.touched[i] = std::uint8_t(m_Tree.TouchedChildren(*work.triangles[i], place.cell));
        };
        if (areFew) {
            for (std::size_t i = first; i < end; ++i) findTouched(i);
        } else {
            TBBHelper::ParallelForEach(Indices<std::size_t>(first, end, Grain), findTouched);
        }
        // Searches look at all children together, so they lie together.
        unsigned touched = 0;
        for (std::size_t i = first; i < end; ++i) touched |= work.touched[i];
        for (int child = 0; child < 8; ++child)
            if (touched >> child & 1) node.children[child] = new VoxOctree3D;

        const auto appendTouching = [&](int child, std::vector<Triangle*>& list) {
            for (std::size_t i = first; i < end; ++i)
                if (work.touched[i] >> child & 1) list.push_back(work.triangles[i]);
        };
        if (areFew) {
            for (int child = 0; child < 8; ++child) {
                if (!node.children[child]) continue;
                appendTouching(child, work.triangles);
                BuildNode(*node.children[child], place.Child(child), work, end, 0.0);
                work.triangles.resize(end);
            }
            return;
        }
        std::size_t touchCount = 0;
        for (std::size_t i = first; i < end; ++i) touchCount += std::size_t(std::popcount(work.touched[i]));
        TBBHelper::ParallelForEach(Indices<int>(0, 8, 1), [&](int child) {
            if (!node.children[child]) return;
            Work own;
            appendTouching(child, own.triangles);
            const double part = share * double(own.triangles.size()) / double(touchCount);
            BuildNode(*node.children[child], place.Child(child), own, 0, part);
            if (own.triangles.size() <= FewTriangles) m_Progress.Progress(part, ProgressMode::Increment);
        });
    }

    // Those that belong to the cell, the first one of each place. False when they are too many for a leaf.
    bool CollectVertices(const Place& place, Work& work, std::size_t first) const {
        constexpr std::size_t Few = 16;  // vertices, which are quicker compared one by one
        TakenPlaces places;
        const MeshVertex* hub = nullptr;  // where thousands meet in a vertex, it comes again and again
        const auto isNew = [&](const MeshVertex& v) {
            if (std::exchange(hub, &v) == &v) return false;
            if (work.vertices.size() > Few) return places.Take(v);
            return std::none_of(work.vertices.begin(), work.vertices.end(),
                                [&v](const MeshVertex* other) { return other == &v || *other == v; });
        };
        work.vertices.clear();
        for (std::size_t i = first; i < work.triangles.size(); ++i) {
            for (MeshVertex* const v : work.triangles[i]->Vertex) {
                if (!place.Owns(v->Position) || !isNew(*v)) continue;
                work.vertices.push_back(v);
                if (work.vertices.size() == Few + 1)
                    for (const MeshVertex* const known : work.vertices) places.Take(*known);
            }
            if (m_Tree.AreTooMany(work.vertices.size(), place.cell)) return false;
        }
        return true;
    }

    const TriangleTree& m_Tree;
    const short* const m_Stop;
    General::ThermProgress m_Progress;
};

}  // namespace

void TriangleSearchOctree::Fill(Collection::Span<Triangle* const> triangles, Thermometer* progress, const short* stop) {
    std::atomic<bool> allFit = true;
    TBBHelper::ParallelForEach(Indices(triangles), [&, cell = Cell<3>{m_Center, m_Size / 4}](std::size_t i) {
        if (!TriangleTree::IsUsable(triangles[i]) || !TriangleTree::Contains(cell, *triangles[i]))
            allFit.store(false, std::memory_order_relaxed);
    });
    std::vector<Triangle*> usable(triangles.begin(), triangles.end());
    if (!allFit) {
        std::erase_if(usable, [](const Triangle* t) { return !TriangleTree::IsUsable(t); });
        for (const Triangle* const t : usable) GrowTo(*t);
        Clear();
        m_Root = new VoxOctree3D;
    }
    const TriangleTree tree = Tree();
    Builder(tree, stop, progress).Build(*m_Root, {m_Center, m_Size / 4}, std::move(usable));
}

}  // namespace kyl::Data::Primitive

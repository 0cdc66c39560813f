// A vertex goes to the leaf around its place on the plane; a leaf that overflows becomes an inner node, and its
// vertices go to its children. The root starts as small as the accuracy. A vertex outside makes it the child of a root
// of twice its side, on the side that reaches towards the vertex, until it is inside: what the tree holds stays put.
//
// Many vertices at once are not inserted but sunk: a batch is sorted by the children of a node, and each child sinks
// its own part. The first, large batches are sorted on all cores, the many small ones after them side by side. Sorting
// keeps the order of vertices, so that the tree is the same on any number of threads.
#include "kyl/partition/segment/VoxBaseVertex2D.h"

#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/PlainBox.h"
#include "kyl/platform/Progress.h"

namespace kyl::Partition::Octree2D {

using Collection::TableSimple;
using Math::Utility::s_AbsoluteAccuracy;

namespace {

constexpr std::uint32_t LeafCapacity = 7;  // vertices

// Cells that infinite coordinates made endless would never get small.
bool IsDivisible(const Cell<2>& cell) { return cell.Quarter > s_AbsoluteAccuracy && std::isfinite(cell.Quarter); }

std::unique_ptr<VoxOctree2D> NewLeaf() {
    auto leaf = std::make_unique<VoxOctree2D>();
    leaf->PointerTableCreate();
    return leaf;
}

std::unique_ptr<VoxOctree2D> Clone(const VoxOctree2D* node) {
    if (!node) return nullptr;
    auto copy = node->IsInternal() ? std::make_unique<VoxOctree2D>() : NewLeaf();
    if (node->IsInternal()) {
        for (int i = 0; i < 4; ++i) copy->children[i] = Clone(node->children[i]).release();
    } else {
        copy->table = node->table;
    }
    return copy;
}

}  // namespace

VoxBaseVertex2D::VoxBaseVertex2D(const GVector3* direction) { SetDirection(direction); }

VoxBaseVertex2D::VoxBaseVertex2D(const VoxBaseVertex2D& other)
    : VoxOcExplo2D(other), matrix(other.matrix ? std::make_unique<Matrix3x3>(*other.matrix) : nullptr) {
    voxel = Clone(other.voxel).release();
}

VoxBaseVertex2D::~VoxBaseVertex2D() { Clear(); }

void VoxBaseVertex2D::SetDirection(const GVector3* direction) {
    matrix.reset();
    if (!direction || std::abs(direction->z) == 1.0) return;
    matrix = std::make_unique<Matrix3x3>();
    matrix->InitLandmarkZ(*direction);
}

void VoxBaseVertex2D::Clear() {
    matrix.reset();
    delete std::exchange(voxel, nullptr);
}

GPointDouble VoxBaseVertex2D::PlanePosition(const MeshVertex& vertex) const {
    return GPointDouble(vertex.Position, matrix.get(), true);
}

// ---- Growth ----

void VoxBaseVertex2D::CreateRootPtVoxel(const GPointDouble& p) {
    if (!voxel) Init(new VoxOctree2D, {p.x, p.y, 0.0}, s_AbsoluteAccuracy, 0.0);
}

void VoxBaseVertex2D::ExtendOctreeSize(VoxOctree2D* newRoot, int quadrant) {
    newRoot->children[quadrant] = voxel;
    voxel = newRoot;
    centre = Cell<2>{centre, size / 4}.Parent(quadrant).Centre;
    size *= 2;
}

void VoxBaseVertex2D::ExtendOctreeToContain(const GPointDouble* corners) {
    for (int i = 0, quadrant; i < 2; ++i)
        while (!VoxOctree2D::IsInside(corners[i], size / 2, centre, quadrant))
            ExtendOctreeSize(new VoxOctree2D, quadrant);
}

// The only leaf there is: its cell closely holds its vertices.
void VoxBaseVertex2D::FitRootToLeaf() {
    GPointDouble low, high;
    GPointDouble::BoundingBox_Init(low, high);
    for (const MeshVertex* vertex : voxel->table.As<MeshVertex>()) PlanePosition(*vertex).BoundingBox_Update(low, high);
    centre = {(low.x + high.x) / 2 + s_AbsoluteAccuracy, (low.y + high.y) / 2 + s_AbsoluteAccuracy, 0.0};
    size =
        2 * (std::max({centre.x - low.x, high.x - centre.x, centre.y - low.y, high.y - centre.y}) + s_AbsoluteAccuracy);
}

// Centre and side of a new root are off by odd fractions, so that points on a regular grid don't lie on borders.
void VoxBaseVertex2D::FitRootToBox(const GPointDouble& low, const GPointDouble& high) {
    if (!voxel) {
        const double offset = 0.27182818284590454 * s_AbsoluteAccuracy;
        CreateRootPtVoxel({(low.x + high.x) / 2 + offset, (low.y + high.y) / 2 + offset, 0.0});
    }
    if (size <= s_AbsoluteAccuracy) {
        const double reach = std::max({std::abs(centre.x - low.x), std::abs(centre.x - high.x),
                                       std::abs(centre.y - low.y), std::abs(centre.y - high.y)});
        size = 2 * (reach + 2.141592653589793 * s_AbsoluteAccuracy);
    }
    const GPointDouble corners[] = {low, high};
    ExtendOctreeToContain(corners);
}

// ---- One vertex ----

namespace {

// Half the accuracy above a coordinate, and never more, so that a cell of this side around the result holds it.
double JustAbove(double coordinate) {
    const double above = coordinate + s_AbsoluteAccuracy / 2;
    return above - coordinate > s_AbsoluteAccuracy / 2 ? std::nextafter(above, coordinate) : above;
}

}  // namespace

short VoxBaseVertex2D::Insert(MeshVertex* vertex) {
    const GPointDouble p = PlanePosition(*vertex);
    if (!voxel) {
        std::unique_ptr<VoxOctree2D> root = NewLeaf();
        root->table.Add(vertex);
        Init(root.release(), {JustAbove(p.x), JustAbove(p.y), 0.0}, s_AbsoluteAccuracy, 0.0);
    } else if (!voxel->IsInternal() && voxel->table.size() < LeafCapacity) {
        voxel->table.Add(vertex);
        FitRootToLeaf();
    } else {
        const GPointDouble corners[] = {p, p};
        ExtendOctreeToContain(corners);
        StoreBelow(*voxel, {centre, size / 4}, p, vertex, false);
    }
    return 0;
}

int VoxBaseVertex2D::Insert(MeshVertex* vertex, VoxOctree2D* node, const GPointDouble& nodeCentre, double h,
                            bool front) {
    if (!node->IsInternal() && node->table.size() < LeafCapacity) {
        front ? node->table.AddFront(vertex) : node->table.Add(vertex);
        return 0;
    }
    const GPointDouble p = PlanePosition(*vertex);
    int quadrant;
    if (!VoxOctree2D::IsInside(p, 2 * h, nodeCentre, quadrant)) return 1;
    StoreBelow(*node, {nodeCentre, h}, p, vertex, front);
    return 0;
}

void VoxBaseVertex2D::StoreBelow(VoxOctree2D& node, Cell<2> cell, const GPointDouble& p, MeshVertex* vertex,
                                 bool front) {
    int quadrant;
    VoxOctree2D& place = *Descend(&node, cell, p, nullptr, quadrant, [](VoxOctree2D*) {});
    if (place.IsInternal()) {
        std::unique_ptr<VoxOctree2D> leaf = NewLeaf();
        leaf->table.Add(vertex);
        place.children[quadrant] = leaf.release();
    } else {
        front ? place.table.AddFront(vertex) : place.table.Add(vertex);
        if (place.table.size() > LeafCapacity) SplitLeaf(place, cell);
    }
}

void VoxBaseVertex2D::SplitLeaf(VoxOctree2D& leaf, const Cell<2>& cell) {
    if (!IsDivisible(cell)) return;
    std::unique_ptr<VoxOctree2D> children[4];
    for (MeshVertex* vertex : leaf.table.As<MeshVertex>()) {
        std::unique_ptr<VoxOctree2D>& child = children[cell.ChildAt(PlanePosition(*vertex))];
        if (!child) child = NewLeaf();
        child->table.Add(vertex);
    }
    leaf.PointerTableDel();
    for (int i = 0; i < 4; ++i) {
        leaf.children[i] = children[i].release();
        if (leaf.children[i] && leaf.children[i]->table.size() > LeafCapacity)
            SplitLeaf(*leaf.children[i], cell.Child(i));
    }
}

// ---- Many vertices ----

namespace {

struct PlacedVertex {
    double x, y;  // on the plane
    MeshVertex* vertex;
};

using Counts = std::array<std::size_t, 4>;  // one for each child
// For all cores to stay busy; points that are worth a task.
constexpr std::size_t MostBlocks = 64, SmallestBlock = 16384;

// Copies vertices so that those of child 0 come first, then those of child 1, and so on, all in their order.
Counts SortByChild(const PlacedVertex* from, PlacedVertex* to, std::size_t count, const Cell<2>& cell) {
    const std::size_t blocks = std::clamp<std::size_t>(count / SmallestBlock, 1, MostBlocks);
    std::array<Counts, MostBlocks> places;  // first how many vertices of each child a block has, then where they go
    const auto forEachOfBlock = [&](std::size_t block, const auto& action) {
        for (std::size_t i = count * block / blocks, end = count * (block + 1) / blocks; i < end; ++i)
            action(from[i], places[block][cell.ChildAt({from[i].x, from[i].y, 0.0})]);
    };
    const auto countBlock = [&](std::size_t block) {
        places[block] = {};
        forEachOfBlock(block, [](const PlacedVertex&, std::size_t& place) { ++place; });
    };
    const auto copyBlock = [&](std::size_t block) {
        forEachOfBlock(block, [&](const PlacedVertex& placed, std::size_t& place) { to[place++] = placed; });
    };
    const auto forEachBlock = [&](const auto& action) {
        if (blocks == 1) return action(0);
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, blocks, 1), action);
    };

    forEachBlock(countBlock);
    Counts total{};
    std::size_t place = 0;
    for (int child = 0; child < 4; ++child) {
        const std::size_t start = place;
        for (std::size_t block = 0; block < blocks; ++block) place += std::exchange(places[block][child], place);
        total[child] = place - start;
    }
    forEachBlock(copyBlock);
    return total;
}

}  // namespace

// Vertices on their way down, which have reached a node.
struct VoxBaseVertex2D::Batch {
    VoxOctree2D* node;
    Cell<2> cell;
    PlacedVertex* first;
    PlacedVertex* spare;  // room for as many
    std::size_t count;
};

// Puts the batch into its leaf; or sorts it, and hands each child's part to next(batch).
template <class Next>
void VoxBaseVertex2D::Sink(const Batch& batch, const Next& next) {
    VoxOctree2D& node = *batch.node;
    if (!node.IsInternal()) {
        const std::size_t count = node.table.size() + batch.count;
        if (count <= LeafCapacity || !IsDivisible(batch.cell)) {
            node.table.Reserve(std::uint32_t(count));
            for (std::size_t i = 0; i < batch.count; ++i) node.table.Add(batch.first[i].vertex);
            return;
        }
        SplitLeaf(node, batch.cell);
    }
    const Counts counts = SortByChild(batch.first, batch.spare, batch.count, batch.cell);
    for (std::size_t child = 0, start = 0; child < 4; start += counts[child++]) {
        if (counts[child] == 0) continue;
        if (!node.children[child]) node.children[child] = NewLeaf().release();
        next(Batch{node.children[child], batch.cell.Child(int(child)), batch.spare + start, batch.first + start,
                   counts[child]});
    }
}

void VoxBaseVertex2D::SinkToLeaves(const Batch& batch) {
    Sink(batch, [this](const Batch& part) { SinkToLeaves(part); });
}

short VoxBaseVertex2D::Insert(std::span<MeshVertex* const> vertices, Thermometer* progress) {
    using namespace Multithread;
    if (vertices.empty()) return 0;
    try {
        const std::size_t count = vertices.size();
        const auto placed = std::make_unique_for_overwrite<PlacedVertex[]>(2 * count);
        const auto place = [&](const auto& indices, PlainBox box) {
            for (const std::size_t i : indices) {
                const GPointDouble p = PlanePosition(*vertices[i]);
                placed[i] = {p.x, p.y, vertices[i]};
                box.Add(p);
            }
            return box;
        };
        const auto join = [](PlainBox a, const PlainBox& b) {
            a.Add(b);
            return a;
        };
        PlainBox box;
        {
            Thermometer stage(0.05, progress);
            box = TBBHelper::ParallelReduce(Indices(vertices), box, place, join, &stage);
        }
        FitRootToBox(box.Low, box.High);

        std::vector<Batch> large{{voxel, {centre, size / 4}, placed.get(), placed.get() + count, count}}, small;
        const std::size_t smallCount = std::max<std::size_t>(count / 64, 1000);
        while (!large.empty()) {
            const Batch batch = large.back();
            large.pop_back();
            if (batch.count <= smallCount) {
                small.push_back(batch);
            } else {
                Sink(batch, [&](const Batch& part) { large.push_back(part); });
            }
        }
        Thermometer stage(0.95, progress);
        TBBHelper::ParallelForEach(
            TBBHelper::MakeBlockedRange(small, 1), [&](const Batch& b) { SinkToLeaves(b); }, &stage);
        return 0;
    } catch (const Exception::E_StopParallelLoop&) {
    } catch (...) {
        HandleException();
    }
    return 1;
}

void ConstructVoxBaseVertex2D(VoxBaseVertex2D& octree, std::span<MeshVertex* const> vertices, const GVector3* direction,
                              Thermometer* progress) {
    octree.SetDirection(direction);
    octree.Insert(vertices, progress);
}

void ConstructVoxBaseVertex2D(VoxBaseVertex2D& octree, const Data::Surface::GPolyhedron& mesh,
                              const GVector3* direction, Thermometer* progress) {
    ConstructVoxBaseVertex2D(octree, std::span(CoreOf(mesh).Vertices.begin(), CoreOf(mesh).Vertices.end()), direction,
                             progress);
}

}  // namespace kyl::Partition::Octree2D

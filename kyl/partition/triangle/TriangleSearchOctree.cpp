// The root cube of a mesh's octree, and the searches that start there. Where elements go inside it is the matter of
// TriangleTree.cpp; a whole mesh is put in at once by TriangleSearchOctreeFill.cpp. The search for the nearest triangle
// is branch and bound: the nearest cell first, and none that lies farther than the best triangle so far.
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/triangle/LeafAt_internal.h"

#include <algorithm>
#include <utility>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/NearestTriangle_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriPnt2.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Primitive {

using Collection::Span;
using Math::Utility::s_AbsoluteAccuracy;
using Partition::Octree3D::TriangleTree;
using Partition::Octree3D::VoxOcExplo3D;
using Box = Partition::Cell<3>;

namespace {

// The shift keeps the cells' borders away from round coordinates, where faces of constructed parts like to lie. What
// lies on a border may be on its other side, by rounding, once the root has grown.
Math::Algebra::GPointDouble ShiftedCenter(const GBBox& box, double side) {
    // Each fraction is just under a thousandth of the side: a box of side 10 has its centre moved
    // by about 0.01 on each axis.
    return box.GetCenter() +
           side * Math::Algebra::GVector3(1 / 1000.9876543219432, 1 / 1000.1234567898744, 1 / 1000.8765431234568);
}

}  // namespace

// ---- Life

TriangleSearchOctree::TriangleSearchOctree(Cells cells) : m_LeafSize(100 * s_AbsoluteAccuracy), m_Cells(cells) {}

TriangleSearchOctree::TriangleSearchOctree(Span<Triangle* const> triangles, const GBBox& box, Thermometer* progress)
    : TriangleSearchOctree() {
    // The delegated constructor has finished by now, so the destructor runs if Init throws.
    Init(triangles, box, progress, nullptr);
}

TriangleSearchOctree::TriangleSearchOctree(const GPolyhedron& mesh, Thermometer* progress) : TriangleSearchOctree() {
    Init(mesh, progress, nullptr);
}

TriangleSearchOctree::TriangleSearchOctree(const GPolyhedron& source, const GPolyhedron& target, Thermometer* progress)
    : TriangleSearchOctree() {
    const auto* const octree = source.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait);
    // The two overloads return different types, and the cast to void lets them share one
    // conditional expression.
    octree ? Init(target, *octree) : void(Init(target, progress, nullptr));
}

// The default constructor comes first, so that the assignment's Clear finds a null root to delete.
TriangleSearchOctree::TriangleSearchOctree(TriangleSearchOctree&& other) noexcept : TriangleSearchOctree() {
    *this = std::move(other);
}

TriangleSearchOctree& TriangleSearchOctree::operator=(TriangleSearchOctree&& other) noexcept {
    if (this == &other) return *this;
    Clear();
    // Ownership of the nodes moves with the root. The other octree is left empty, but keeps its
    // centre and size.
    m_Root = std::exchange(other.m_Root, nullptr);
    m_Center = other.m_Center;
    m_Size = other.m_Size;
    m_Farthest = other.m_Farthest;
    m_LeafSize = other.m_LeafSize;
    m_Cells = other.m_Cells;
    return *this;
}

TriangleSearchOctree::~TriangleSearchOctree() { Clear(); }

void TriangleSearchOctree::Clear() {
    delete std::exchange(m_Root, nullptr);
    m_Farthest = 0.0;
}

// Only the centre moves; no element is placed anew. The largest coordinate on either side of the
// move is remembered: from (10, 0, 0) to the origin, m_Farthest stays at 10 or more.
void TriangleSearchOctree::operator+=(const GVector3& translation) {
    const double before = GVector3(m_Center).MaxAbs();
    m_Center += translation;
    m_Farthest = std::max({m_Farthest, before, GVector3(m_Center).MaxAbs()});
}

// ---- The root's cube

TriangleTree TriangleSearchOctree::Tree() const {
    // Made anew for each use, because growing or moving the octree changes the values it is made
    // from. A cell is given by its centre and a quarter of its side, which is half the side of its
    // children: 2 for a root of side 8.
    const auto& limits = m_Cells == Cells::Fine ? TriangleTree::Fine : TriangleTree::Coarse;
    return {Box{m_Center, m_Size / 4}, m_LeafSize, limits, m_Farthest};
}

void TriangleSearchOctree::SetCube(const GBBox& box) {
    const double side = box.GetMaxDimension();
    m_Center = ShiftedCenter(box, side);
    // The factor leaves room for the shift. A box of side 10 gets a cube with a half side of about
    // 5.206, which still reaches 5.196 from the box's centre after a shift of 0.01. A box without
    // extent gets a cube of the leaf size, so that the root never has side zero.
    m_Size = side > 0.0 ? side * 1.04123470367 : m_LeafSize;
}

void TriangleSearchOctree::InitFirstVoxel(const GBBox& box) {
    if (m_Root) return;
    SetCube(box);
    m_Root = new VoxOctree3D;
}

void TriangleSearchOctree::InitFirstVoxel(const GPolyhedron& mesh) { InitFirstVoxel(TriangleTree::BoxOf(mesh)); }

// Doubles the cube towards each corner outside it. The old root becomes one child of the new one,
// so nothing below it has to be inserted again. If the cube spans -4 to 4 on an axis and a corner
// lies at 20, it grows to -4 to 12, then to -4 to 28. The loop ends only once the corner is
// inside, so coordinates must be finite.
void TriangleSearchOctree::GrowTo(const Triangle& t) {
    for (const MeshVertex* const v : t.Vertex) {
        for (;;) {
            const Box cell{m_Center, m_Size / 4};
            if (cell.Contains(v->Position)) break;
            const int slot = cell.SlotTowards(v->Position);
            // Allocated before any member changes: if this throws, the octree is still whole. The
            // centre below is taken from the old cell, which must therefore be read before the
            // size doubles.
            auto* const parent = new VoxOctree3D;
            parent->children[slot] = m_Root;
            m_Root = parent;
            m_Center = cell.Parent(slot).Centre;
            m_Size *= 2;
        }
    }
}

// ---- Building

int TriangleSearchOctree::Init(const GPolyhedron& mesh, Thermometer* progress, const short* stop) {
    const auto triangles = mesh.Triangles.begin();
    return Init(Span<Triangle* const>(triangles, mesh.Triangles.size()), TriangleTree::BoxOf(mesh), progress, stop);
}

int TriangleSearchOctree::Init(Span<Triangle* const> triangles, const GBBox& box, Thermometer* progress,
                               const short* stop) {
    // InitFirstVoxel does nothing while there is a root, so the old one has to go first.
    Clear();
    // A thousandth of the box's side, such as 0.05 for a side of 50, but not below the accuracy's
    // bound. It is set before the cube, which falls back on it when the box has no extent.
    m_LeafSize = std::max(box.GetMaxDimension() / 1000, 100 * s_AbsoluteAccuracy);
    InitFirstVoxel(box);
    try {
        Fill(triangles, progress, stop);
    } catch (const Exception::E_StopParallelLoop&) {
        // A partly filled octree would miss triangles without telling, so a stop and a failure
        // both leave it empty.
        Clear();
        return 1;
    } catch (...) {
        Clear();
        throw;
    }
    return 0;
}

void TriangleSearchOctree::Init(const GPolyhedron& mesh, const TriangleSearchOctree& other) {
    // The lambda gets itself as an argument in order to recurse, and needs the written return type
    // because it calls itself before one could be deduced.
    const auto copyBelow = [&mesh](const auto& self, const VoxOctree3D& from, VoxOctree3D& to) -> void {
        to.surfaceSlab = from.surfaceSlab;
        if (from.IsInternal()) {
            // Each child is linked to its parent before it is filled, so a throw leaves no node
            // that can't be reached from m_Root.
            for (int i = 0; i < 8; ++i)
                if (from.children[i]) self(self, *from.children[i], *(to.children[i] = new VoxOctree3D));
            return;
        }
        // A new node has empty child slots. This call makes it a leaf, and must come before its
        // tables are used.
        to.TablesCreate();
        const auto copyTable = [](const auto& elements, const auto& twins, Collection::TableSimple& table) {
            // Elements are matched by table index alone, so neither mesh may have been renumbered
            // since the copy was made. An element without a twin is left out.
            table.Reserve(std::uint32_t(elements.size()));
            for (const auto* const element : elements)
                if (auto* const twin = twins.GetElm(element->TableIndex)) table.Add(twin);
        };
        copyTable(TriangleTree::VerticesOf(from), mesh.Vertices, TriangleTree::VerticesOf(to));
        copyTable(TriangleTree::TrianglesOf(from), mesh.Triangles, TriangleTree::TrianglesOf(to));
    };
    Clear();
    m_Center = other.m_Center;
    m_Size = other.m_Size;
    m_Farthest = other.m_Farthest;
    m_LeafSize = other.m_LeafSize;
    if (!other.m_Root) return;
    m_Root = new VoxOctree3D;
    copyBelow(copyBelow, *other.m_Root, *m_Root);
}

// ---- Upkeep

void TriangleSearchOctree::InsertTriangle(Triangle* t) {
    if (!TriangleTree::IsUsable(t)) return;
    // The first triangle sets the cube. If its box measures 3 by 4 by 0, the diagonal is 5 and the
    // side 5.05. The size comes before the centre, whose shift depends on it.
    if (!m_Root) {
        GBBox box;
        for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
        m_Size = std::max(1.01 * box.GetDiagonalLength(), m_LeafSize);
        m_Center = ShiftedCenter(box, m_Size);
        m_Root = new VoxOctree3D;
    }
    GrowTo(*t);
    // Taken after GrowTo, since it holds a copy of the root's centre and size.
    const TriangleTree tree = Tree();
    const Box root{m_Center, m_Size / 4};
    tree.Insert(t, root, *m_Root);  // first: a leaf that splits looks for hidden twins among its triangles' corners
    // Corners shared with earlier triangles come by again, so the test for duplicates stays on.
    for (MeshVertex* const v : t->Vertex) tree.Insert(v, root, *m_Root, false);
}

void TriangleSearchOctree::InsertVertex(MeshVertex* v, double quarter, GPointDouble centre, VoxOctree3D* node,
                                        bool skipDuplicateTest) {
    // Without a node, the given quarter and centre are ignored in favour of the root's. With one,
    // they must be those of that node's cell. The root isn't grown here, unlike for a triangle.
    if (!node) {
        if (!m_Root) return;
        node = m_Root;
        quarter = m_Size / 4;
        centre = m_Center;
    }
    Tree().Insert(v, {centre, quarter}, *node, skipDuplicateTest);
}

void TriangleSearchOctree::RemoveTriangle(Triangle* t) {
    // True means that the root itself is gone, so the pointer is only set to null. The next
    // triangle inserted then chooses a new cube.
    if (m_Root && TriangleTree::IsUsable(t) && Tree().Remove(t, {m_Center, m_Size / 4}, m_Root)) m_Root = nullptr;
}

bool TriangleSearchOctree::RemoveVertex(MeshVertex* v) {
    if (!m_Root || !v) return false;
    // The leaf is found by the vertex's present position, so a vertex that has moved would be
    // looked for in the wrong place. The descent can also end at an internal node, which has no
    // table to search.
    VoxOctree3D* const leaf = LeafAt(*this, v->Position);
    return !leaf->IsInternal() && TriangleTree::VerticesOf(*leaf).RemoveElm(static_cast<const void*>(v), 1) != 0;
}

Partition::Octree3D::VoxOctree3D* TriangleSearchOctree::WhichVoxel(const GPointDouble& p, int pointCount,
                                                                   int checkInside, VoxOctree3D* start, double& quarter,
                                                                   GPointDouble& centre, unsigned char& octant,
                                                                   std::vector<VoxOctree3D*>* path) {
    // Quarter and centre are read as the start's cell when a start is given, and overwritten with
    // the root's when not. Without a root the result is null and the octant stays unset.
    if (!start) {
        start = m_Root;
        quarter = m_Size / 4;
        centre = m_Center;
    }
    return start ? start->WhichVoxel(&p, pointCount, checkInside != 0, quarter, centre, octant, path) : nullptr;
}

// ---- Searches

Triangle* TriangleSearchOctree::GetTriangle(const GPointDouble& p, double goodEnough, int& where,
                                            double& squareDistance, double maximumDistance, const GVector3* direction,
                                            double minimumCosine) {
    Partition::Selection::SelPrcTriPnt3 nearest(p, maximumDistance * maximumDistance, goodEnough, direction,
                                                minimumCosine);
    // The search takes a list of roots, so that several octrees can compete for one best triangle;
    // here there is just one.
    const VoxOcExplo3D roots[] = {{m_Size, 0.0, m_Center, m_Root}};
    const auto best = FindNearestTriangle(roots, nearest);
    where = nearest.m_BestFeature;
    squareDistance = best.m_Score;
    return static_cast<Triangle*>(best.m_Comp);
}

Triangle* TriangleSearchOctree::FindClosestTriangle2D(const GPointDouble& p, const GVector3& direction) {
    using Partition::Selection::SelPrcTriPnt2;
    SelPrcTriPnt2 nearest(p, direction, SelPrcTriPnt2::FromOriginEitherSide, nullptr, 0.0);
    Partition::Selection::SelectedComp best;
    if (m_Root) Select(VoxOcExplo3D{m_Size, 0.0, m_Center, m_Root}, nearest, {.Best = &best});
    return static_cast<Triangle*>(best.m_Comp);
}

// ---- Checks

bool TriangleSearchOctree::IsValid(const GPolyhedron& mesh, Thermometer* progress) const {
    return IsValid(Span<Triangle* const>(mesh.Triangles.begin(), mesh.Triangles.size()), progress);
}

// Copies the nodes without their elements, inserts the triangles one by one and compares what each
// node lists. Starting from the same subdivision keeps earlier splits from counting as a
// difference. An octree without a root is not valid, even for no triangles.
bool TriangleSearchOctree::IsValid(Span<Triangle* const> triangles, Thermometer* progress) const {
    if (!m_Root) return false;
    const auto copyNodes = [](const auto& self, const VoxOctree3D& from) -> VoxOctree3D* {
        auto* const to = new VoxOctree3D;
        if (!from.IsInternal()) to->TablesCreate();
        for (int i = 0; from.IsInternal() && i < 8; ++i)
            if (from.children[i]) to->children[i] = self(self, *from.children[i]);
        return to;
    };
    TriangleSearchOctree expected(m_Cells);
    expected.m_Center = m_Center;
    expected.m_Size = m_Size;
    // Insertion decides by this size whether to split, so it has to agree.
    expected.m_LeafSize = m_LeafSize;
    expected.m_Root = copyNodes(copyNodes, *m_Root);
    General::ThermProgress steps(progress, double(triangles.size()));
    for (Triangle* const t : triangles) {
        expected.InsertTriangle(t);
        steps.Progress(1.0, ProgressMode::Increment);
    }
    // Exact comparison is right here: both values began as copies, and change only if a triangle
    // made the root grow, which means that it didn't fit the octree under test.
    return m_Size == expected.m_Size && m_Center == expected.m_Center &&
           TriangleTree::HaveSameElements(*m_Root, *expected.m_Root);
}

}  // namespace kyl::Data::Primitive

namespace kyl::Partition::Octree3D {

// Some files have corners at infinity.
Data::Primitive::GBBox TriangleTree::BoxOf(const Data::Surface::GPolyhedron& mesh) {
    GPointDouble low, high;
    // The mesh's own box is used only if it was found and both its corners are valid. Otherwise
    // the box is gathered from usable triangles alone, so that a corner at infinity can't stretch
    // the root.
    if (mesh.GetBoundingBox(low, high) == 0 && low.IsValid() && high.IsValid()) return {low, high};
    Data::Primitive::GBBox box;
    for (const Triangle* const t : mesh.Triangles)
        if (IsUsable(t))
            for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
    return box;
}

}  // namespace kyl::Partition::Octree3D

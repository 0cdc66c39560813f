// The life of a cloud's octree: its root cube, how that grows, and points that come and go one by one. (A whole cloud
// is put in at once by CreateOptimStruct.cpp.)
//
// Nodes store no coordinates. Every walk computes the centres of the cells on its way from that of the root, always in
// the same steps, so that it rounds in the same way and finds each point where it was put. The root's side is the leaf
// size times a power of two. For a point outside, the root becomes a child of one twice as large, as often as needed.
#include "kyl/partition/VoxBaseMulti.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/math/Tolerances.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/NodeAt_internal.h"
#include "kyl/partition/Subtrees_internal.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/platform/Exception.h"

namespace kyl::Partition::Octree3D {

using Data::Cloud::GCloudSubset;

namespace {

// Trees of fewer nodes aren't worth other threads.
constexpr std::uint32_t FewNodes = 1001;

// As the root is before the first point comes.
bool IsBare(const VoxOctree3D& node) {
    return node.IsInternal() && std::ranges::none_of(node.children, [](const VoxOctree3D* child) { return child; });
}

void DeleteInParallel(VoxOctree3D* root) {
    const Subtrees subtrees(root);
    for (const Subtrees::Part& part : subtrees.top) {
        part.node->ownsChildren = false;
        delete part.node;
    }
    Multithread::TBBHelper::InvokeInIsolatedTBBContext([&] {
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, subtrees.parts.size(), 1),
                                                [&](std::size_t i) { delete subtrees.parts[i].node; });
    });
}

// Two subsets of a cloud may view the same block: then the leaf lists a point for each of them, or for one only.
std::uint32_t FindPoint(const LeafPoints& points, const GPointSimple* point, const GCloudSubset& subset) {
    const auto isMeant = [&](std::uint32_t i) {
        const GCloudSubset* const own = points.GetSubset(i);  // null when the leaf has forgotten its subsets
        return points.GetPoints()[i] == point && (own == &subset || !own);
    };
    std::uint32_t i = points.Find(point);
    while (i < points.size() && !isMeant(i)) ++i;
    return i;
}

}  // namespace

VoxBaseMulti::VoxBaseMulti(const VoxBaseMulti& other)
    : PartialVoxBaseMulti(other), AllocatedObject(), isGrowing(other.isGrowing) {
    if (!other.m_Root) {
        depth = 0;
        leafCount = internalCount = 0;
        return;
    }
    VoxOctree3D::CloneOctree(other.m_Root, m_Root);
    m_CountsAreValid = other.m_CountsAreValid.load();
    m_AverageDistance = other.m_AverageDistance.load();
}

VoxBaseMulti::~VoxBaseMulti() {
    DeleteRoot();
    DeleteRemovedVoxels();
}

void VoxBaseMulti::DeleteRoot() {
    VoxOctree3D* const root = std::exchange(m_Root, nullptr);
    if (!root) return;
    if (leafCount + internalCount < FewNodes) {
        delete root;
        return;
    }
    try {
        DeleteInParallel(root);
    } catch (...) {
        HandleException();
    }
}

// ---- Sizes

void VoxBaseMulti::Init(const GPointDouble& min, const GPointDouble& max, double leaf, std::uint16_t maxPointsPerLeaf,
                        std::uint16_t minPointsForRepresentative, WorstPointType worstPointType) {
    Empty();
    const bool hasBox = min.IsValid() && max.IsValid();
    rootCentre = hasBox ? (min + max) / 2 : GPointDouble();
    double extent = hasBox ? (max - min).MaxAbs() : 0.0;
    if (leaf > 0.0 && std::isfinite(leaf)) {
        extent = std::max(extent, leaf);
    } else {
        leaf = 0.5 * Math::Utility::s_AbsoluteAccuracy;
    }
    if (!(extent > Math::Utility::s_AbsoluteAccuracy && std::isfinite(extent))) extent = 1.0;
    constexpr int MostLevels = 100;  // equal points at the origin would have a thousand, too many for recursion
    leaf = std::max(leaf, std::ldexp(extent, -MostLevels));
    maximumCount = maxPointsPerLeaf;
    minimumCount = minPointsForRepresentative;
    worstPoint = worstPointType;

    // The side of the root is that of a leaf times the least power of two that exceeds the box. The margin makes that
    // strictly so, since the upper faces of a cell don't belong to it.
    constexpr double Margin = 0.9999999;
    const auto levels = static_cast<int>(std::ceil(std::log(extent / (leaf * Margin)) / std::log(2.0)));
    rootSide = std::ldexp(leaf, levels);
    // Beside a far stray, the centres of the first children lose the last digits of the root's. Then small cells would
    // lie beside their points. So the root does without those digits; the margin has room for that.
    if (levels > 48) {
        const double unit = std::ldexp(rootSide, -30);
        for (int a = 0; a < 3; ++a) rootCentre[a] = std::round(rootCentre[a] / unit) * unit;
    }
    leafSide = leaf * 1.000001;  // cells as large as the leaf aren't split, whatever the rounding
    isGrowing = false;
}

void VoxBaseMulti::Init(const VoxBaseMulti& other) {
    Empty();
    rootSide = other.rootSide;
    leafSide = other.leafSide;
    rootCentre = other.rootCentre;
    worstPoint = other.worstPoint;
    minimumCount = other.minimumCount;
    maximumCount = other.maximumCount;
    isGrowing = other.isGrowing;
}

void VoxBaseMulti::Empty() {
    DeleteRoot();
    RestartLevelExploration();
    depth = 0;
    leafCount = internalCount = 0;
    ForgetCounts();
}

void VoxBaseMulti::InitFirstVoxel() {
    if (m_Root) return;
    m_Root = new VoxOctree3D;
    m_Root->PointerTableCreate();
    leafCount = 1;
}

void VoxBaseMulti::CreateRootPtVoxel(const GPointDouble& p) {
    if (m_Root) return;
    m_Root = new VoxOctree3D;
    internalCount = 1;
    rootCentre = p;
    rootSide = Math::Utility::s_AbsoluteAccuracy;
}

void VoxBaseMulti::ForgetCounts() {
    m_CountsAreValid = false;
    m_AverageDistance = -1.0;
}

// ---- Growth

// Points that aren't finite count as inside: no root would ever hold them.
bool VoxBaseMulti::IsOutside(const GPointDouble& world) const {
    return isGrowing && world.IsValid() && !Cell<3>{rootCentre, rootSide / 4}.Contains(world);
}

std::uint8_t VoxBaseMulti::GrowthOctant(const GPointDouble& world) const {
    return static_cast<std::uint8_t>(4 * (rootCentre.x >= world.x) + 2 * (rootCentre.y >= world.y) +
                                     (rootCentre.z >= world.z));
}

// Points outside the bounds of the cell where they are listed.
struct VoxBaseMulti::Strays {
    static constexpr double Infinity = std::numeric_limits<double>::infinity();

    GPointDouble low{-Infinity, -Infinity, -Infinity}, high{Infinity, Infinity, Infinity};  // the latter is outside
    bool isExact = false;
    std::vector<PointInfo> points;

    void Narrow(int child, const GPointDouble& centre) {  // to one child of a cell
        for (int a = 0; a < 3; ++a) (Cell<3>::IsUpper(child, a) ? low : high)[a] = centre[a];
    }
    bool IsInside(const PointInfo& point) const {
        const GPointDouble p = point.Subset->GetMatrix() * GPointDouble(*point.Point);
        for (int a = 0; a < 3; ++a)
            if (!(p[a] >= low[a]) || p[a] >= high[a]) return false;
        return true;
    }
};

// The old root becomes a child of the new one. Seen from there, the cuts of its cells may lie elsewhere by a rounding
// error, and points on its upper faces may belong to its neighbours: such points are inserted anew. Otherwise flat
// clouds, whose points all lie on a cut, would be lost.
void VoxBaseMulti::GrowRoot(std::uint8_t octant) {
    const Cell<3> grown = Cell<3>{rootCentre, rootSide / 4}.Parent(octant);
    const Cell<3> old = grown.Child(octant);
    const bool isExact = old.Centre.x == rootCentre.x && old.Centre.y == rootCentre.y && old.Centre.z == rootCentre.z;

    auto* const root = new VoxOctree3D;
    root->children[octant] = m_Root;
    m_Root = root;
    rootCentre = grown.Centre;
    rootSide *= 2;
    ++depth;
    ++internalCount;

    Strays strays;
    strays.isExact = isExact;
    strays.Narrow(octant, grown.Centre);
    TakeStrays(root->children[octant], old, 7 & ~octant, strays);
    for (const PointInfo& point : strays.points) InsertBelow(*this, point, m_Root, grown, 0);
}

// Takes the points that lie outside the bounds out of a subtree, and the nodes that it leaves empty. Only those next to
// the upper faces given by the bits matter when the cuts are exact.
void VoxBaseMulti::TakeStrays(VoxOctree3D*& node, const Cell<3>& cell, int faces, Strays& strays) {
    if (!node || (strays.isExact && faces == 0 && !IsBare(*node))) return;
    if (node->IsInternal()) {
        const GPointDouble low = strays.low, high = strays.high;
        bool isEmpty = true;
        for (int i = 0; i < 8; ++i) {
            strays.Narrow(i, cell.Centre);
            TakeStrays(node->children[i], cell.Child(i), faces & i, strays);
            strays.low = low;
            strays.high = high;
            isEmpty &= !node->children[i];
        }
        if (!isEmpty) return;
        --internalCount;
    } else {
        const LeafPoints& points = node->leaf.points;
        std::uint32_t inside = 0;
        while (inside < points.size() && strays.IsInside(points[inside])) ++inside;
        if (inside == points.size()) return;
        LeafPoints kept;
        for (std::uint32_t i = 0; i < points.size(); ++i) {
            if (i < inside || strays.IsInside(points[i])) {
                kept.Add(points[i]);
            } else {
                strays.points.push_back(points[i]);
            }
        }
        node->leaf.points.Swap(kept);
        node->representativeState = VoxOctree3D::NoRepresentative;
        if (!points.empty()) return;
        --leafCount;
    }
    delete std::exchange(node, nullptr);
}

// ---- Points

GPointSimple* VoxBaseMulti::Insert(const PointInfo& point, int mode, GPointSimple*& representative, VoxOctree3D* start,
                                   GPointDouble centre, double side, std::uint16_t level, bool copyCoordinates,
                                   const GCloudSubset** replacedSubset) {
    const Matrix3x4& matrix = point.Subset->GetMatrix();
    const GPointDouble world = matrix * GPointDouble(*point.Point);
    ForgetCounts();
    if (!m_Root) {
        InitFirstVoxel();
        m_Root->leaf.points.Add(point);
        if (isGrowing) rootCentre = world;
        representative = point.Point;
        if (replacedSubset) *replacedSubset = point.Subset;
        return point.Point;
    }
    if (!start) {
        if (isGrowing && rootSide == 0.0) rootSide = Math::Utility::s_AbsoluteAccuracy;
        while (IsOutside(world)) GrowRoot(GrowthOctant(world));
        start = m_Root;
        centre = rootCentre;
        side = rootSide;
        level = 0;
    }
    return InsertNoResize(mode, *this, point, representative, start, centre, side, level, copyCoordinates,
                          replacedSubset, 255, false);
}

int VoxBaseMulti::Remove(const GPointSimple* point, const GCloudSubset& subset, bool deferDelete) {
    GPointDouble centre;
    double side;
    std::uint16_t level;
    std::uint8_t octant;
    std::vector<VoxOctree3D*> path;
    VoxOctree3D* const node = WhichVoxel(nullptr, point, centre, side, level, octant, &path, subset.GetMatrix());
    if (!node || !node->IsPointLeaf()) return 1;
    LeafPoints& points = node->leaf.points;
    const std::uint32_t i = FindPoint(points, point, subset);
    if (i == points.size()) return 1;

    points.Remove(i);
    if (node->representativeState != VoxOctree3D::NoRepresentative) {
        // The first point goes without a successor: all others move down. Any other one is replaced by the last.
        if (node->representative == i) {
            node->representativeState = VoxOctree3D::NoRepresentative;
        } else if (i == 0) {
            --node->representative;
        } else if (node->representative == points.size()) {
            node->representative = i;
        }
    }
    ForgetCounts();
    if (!points.empty()) return 0;
    std::vector<VoxOctree3D*>* const removed = deferDelete ? &m_VoxelsToDelete : nullptr;
    if (VoxOctree3D::Remove(path, removed) == 1) {
        VoxOctree3D* const root = m_Root;
        RemoveFirstVoxel(deferDelete);
        if (!deferDelete) delete root;
    }
    return 0;
}

void VoxBaseMulti::RemoveFirstVoxel(bool deferDelete) {
    if (m_Root && deferDelete) m_VoxelsToDelete.push_back(m_Root);
    m_Root = nullptr;
    ForgetCounts();
}

void VoxBaseMulti::DeleteRemovedVoxels() {
    for (VoxOctree3D* node : m_VoxelsToDelete) delete node;
    m_VoxelsToDelete.clear();
}

void VoxBaseMulti::UpdateSubsets(const std::map<const GCloudSubset*, const GCloudSubset*>& map) {
    VoxOctree3D::UpdateOctreeSubsets(m_Root, map);
}

VoxOctree3D* VoxBaseMulti::WhichVoxel(const GPointDouble& p) const {
    if (!m_Root || IsOutside(p)) return nullptr;
    Cell<3> cell{rootCentre, rootSide / 4};
    int child;
    return Descend(m_Root, cell, p, nullptr, child, [](const VoxOctree3D*) {});
}

VoxOctree3D* VoxBaseMulti::WhichVoxel(VoxOctree3D* start, const GPointSimple* p, GPointDouble& centre, double& side,
                                      std::uint16_t& level, std::uint8_t& octant, std::vector<VoxOctree3D*>* path,
                                      const Matrix3x4& matrix) const {
    if (!m_Root) return nullptr;
    if (!start) {
        if (const GPointDouble world = matrix * GPointDouble(*p); IsOutside(world)) {
            octant = GrowthOctant(world);
            return nullptr;
        }
        start = m_Root;
        centre = rootCentre;
        side = rootSide;
        level = 0;
    }
    return PartialVoxBaseMulti::WhichVoxel(start, p, centre, side, level, octant, path, matrix);
}

bool VoxBaseMulti::HasSameStructure(const VoxBaseMulti& other) const {
    if (!m_Root || !other.m_Root) return m_Root == other.m_Root;
    return m_CountsAreValid == other.m_CountsAreValid && VoxOctree3D::CompareOctree(m_Root, other.m_Root);
}

int VoxBaseMulti::BadIntegrity(const VoxOctree3D* node) const {
    if (!node) node = m_Root;
    if (!node) return Fault::None;
    if (!node->IsPointLeaf()) {
        bool hasChild = false;
        for (const VoxOctree3D* child : node->children) {
            if (!child) continue;
            hasChild = true;
            if (const int fault = BadIntegrity(child)) return fault;
        }
        return hasChild ? Fault::None : Fault::ChildlessNode;
    }
    if (node->leaf.points.empty()) return Fault::EmptyLeaf;
    for (std::uint32_t i = 0; i < node->leaf.points.size(); ++i) {
        const PointInfo point = node->leaf.points[i];
        const Matrix3x4& matrix = point.Subset->GetMatrix();
        GPointDouble centre;
        double side;
        std::uint16_t level;
        std::uint8_t octant;
        if (WhichVoxel(nullptr, point.Point, centre, side, level, octant, nullptr, matrix) != node)
            return Fault::Misplaced;
        if ((matrix * GPointDouble(*point.Point) - centre).SquareLength() > side * side) return Fault::FarFromLeaf;
    }
    return Fault::None;
}

}  // namespace kyl::Partition::Octree3D

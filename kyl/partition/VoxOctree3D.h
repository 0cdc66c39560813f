// The node of every octree: over the points of a cloud, the triangles of a mesh, segments, points to weld. See Cells.h
// for cells and the numbers of children.
//
// A node is an inner one or a leaf of one of three kinds, and changes its kind in place: pointers to it stay good. It
// takes 72 bytes. It owns its children, and never the elements that it lists. Nodes don't lock: give each thread its
// own part of the tree.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/LeafPoints.h"
#include "kyl/platform/Memory.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Cloud {
enum class ScanFeatureStorage;
}

namespace kyl::Partition::Octree3D {

class SliverTree;

enum class VoxelType : std::uint8_t {
    Internal = 0,    // up to eight children
    TwoTables = 1,   // a leaf: vertices and triangles, or whatever else needs a table or two
    OneElement = 2,  // a leaf with an element, of any type
    PointTable = 3,  // a leaf with points of a cloud
};

// What searches have made of a leaf with very many triangles, to be quick there, see SliverTree_internal.h. Any number
// of threads may search; whoever changes the triangles calls Change, or Reset. A copy starts anew.
class SliverTreeSlot {
public:
    SliverTreeSlot() = default;
    SliverTreeSlot(const SliverTreeSlot&) noexcept {}
    SliverTreeSlot& operator=(const SliverTreeSlot&) noexcept {
        Reset();
        return *this;
    }
    ~SliverTreeSlot() { Reset(); }

    const SliverTree* Get() const { return m_Tree.load(std::memory_order_acquire); }
    // Counts the searches, and tells the one with this number.
    bool IsSearch(std::uint32_t number) const {
        return m_Searches.fetch_add(1, std::memory_order_relaxed) + 1 == number;
    }
    void Set(std::unique_ptr<const SliverTree> tree) const;
    void Reset() noexcept;

    // How many of the triangles smaller cells could part, once someone has counted them.
    static constexpr std::uint32_t NotCounted = ~0u;
    std::uint32_t GetSmallCount() const { return m_SmallCount; }
    void SetSmallCount(std::uint32_t count) { m_SmallCount = count; }
    void Change(int smallTriangles) noexcept;  // so many more or fewer of these; others may have come or gone, too

private:
    mutable std::atomic<const SliverTree*> m_Tree = nullptr;
    mutable std::atomic<std::uint32_t> m_Searches = 0;
    std::uint32_t m_SmallCount = NotCounted;
};

class VoxOctree3D : public AllocatedObject {
public:
    using GCloudSubset = Data::Cloud::GCloudSubset;
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using PointInfo = Data::Cloud::PointInfo;

    // The leaf of a cloud's octree.
    struct PointLeaf {
        LeafPoints points;
        float normal[3] = {};  // of the surface around; see normalState
        float score = 0.0f;    // of the last filter that judged the leaf
    };

    // The leaf of a mesh's octree, or of any other.
    struct TableLeaf {
        Collection::TableSimple table[2];  // in a mesh's octree the vertices, then the triangles
        SliverTreeSlot slivers;

        Collection::TableSimple& operator[](int i) { return table[i]; }
        const Collection::TableSimple& operator[](int i) const { return table[i]; }
    };

    // How far the normal of a leaf is known. Computed, and the next value, tell by which mode it was computed.
    enum NormalState : std::uint8_t { NormalUnknown = 0, NoNormal = 1, NormalComputed = 2, NormalUnreliable = 4 };
    // What turning the normals to one side has done with a leaf.
    enum OrientationState : std::uint8_t { NotVisited = 0, Queued = 1, Oriented = 2, NotOrientable = 3 };
    // How the representative of a leaf was chosen: as the point nearest to a given place, or to the centroid.
    enum RepresentativeState : std::uint8_t { NoRepresentative = 0, NearestToPoint = 1, NearestToCentroid = 2 };

    // By kind.
    union {
        VoxOctree3D* children[8];  // null where there is none
        TableLeaf tables;
        void* element;
        PointLeaf leaf;
    };
    VoxelType kind = VoxelType::Internal;
    bool ownsChildren : 1 = true;
    bool isMarked : 1 = false;  // for the walk under way, which clears it in the end
    std::uint8_t normalState : 4 = NormalUnknown;
    OrientationState orientationState = NotVisited;
    RepresentativeState representativeState = NoRepresentative;
    union {                            // a number for each kind; whoever copies a node copies the first
        std::uint32_t count = 0;       // inner node of a cloud's octree: points below, once counted
        std::uint32_t representative;  // point leaf: the position of the point that stands for it, if one was chosen
        std::uint32_t surfaceSlab;     // node of a mesh's octree: which slab of its cell holds the triangles
    };

    VoxOctree3D() : children{} {}
    VoxOctree3D(void* element, VoxelType kind);  // OneElement, or PointTable with the element as its only one
    ~VoxOctree3D() { Release(); }
    VoxOctree3D(const VoxOctree3D&) = delete;
    VoxOctree3D& operator=(const VoxOctree3D&) = delete;

    bool IsInternal() const { return kind == VoxelType::Internal; }
    bool IsPointLeaf() const { return kind == VoxelType::PointTable; }
    std::uint32_t GetPointCount() const {  // in or below the node, if it has been counted
        return IsPointLeaf() ? leaf.points.size() : count;
    }

    // ---- Changes of kind. 0 when done, also when the node is of the new kind; 1, and nothing happens, when it can't.
    int PointerTableCreate();  // an inner node without children becomes a point leaf
    int TablesCreate();        // or a leaf with two tables
    int PointerDel();          // a leaf with an element becomes an inner node without children
    int ResetLeafVoxel();      // so does a point leaf, which forgets all that it knew
    void Clear();              // empties the tables of a leaf; one with an element becomes an inner node
    void Reset();              // an inner node without children, which doesn't own those to come either
    void Swap(VoxOctree3D& other) noexcept;

    // ---- Points of a leaf
    // An entry of a point leaf, or the element of a leaf with one, as PointInfo::Point.
    static PointInfo GetLeafPoint(const VoxOctree3D* node, std::uint32_t i);
    std::uint32_t GetSubsetNumber() const { return IsPointLeaf() ? leaf.points.size() : 0; }
    const GCloudSubset* GetLastSubset() const;  // null when there is none
    void SetPointSubset(std::uint32_t i, const GCloudSubset* subset);
    void ClearSubsetList();  // the subsets, when there are several
    // Replaces the subsets in all leaves of a subtree, which may be null. The map knows them all.
    static void UpdateOctreeSubsets(VoxOctree3D* node, const std::map<const GCloudSubset*, const GCloudSubset*>& map);

    // ---- The point that stands for a leaf. GetRepresIndex finds out which it should be, and GetRepresentativeIndex
    // tells which was chosen.
    // The point nearest to the target, or with null to the centroid of the points: the first such one. All bits set
    // when there is none.
    std::uint32_t GetRepresIndex(const GPointDouble* target) const;
    void UpdateRepresentativePoints(const GPointDouble* target);  // chooses it anew; other nodes never have one
    // The chosen point of a leaf that isn't empty; the last one when none was chosen.
    std::uint32_t GetRepresentativeIndex() const {
        const std::uint32_t size = leaf.points.size();
        return representativeState != NoRepresentative && representative < size ? representative : size - 1;
    }
    bool GetRepresentativePoint(GPointDouble& position) const;  // in world coordinates; false without one
    // Turns a normal of the leaf to the side from which its representative was scanned.
    void GetNormalOrientWithScan(Data::Cloud::ScanFeatureStorage storage, GVector3& normal) const;

    // ---- Trees
    template <class F>
    void ForEachLeaf(const F& f) {  // calls f(leaf), in the order of the children
        if (!IsInternal()) {
            f(*this);
        } else {
            for (VoxOctree3D* child : children)
                if (child) child->ForEachLeaf(f);
        }
    }
    void ResetOrientCheck() {
        ForEachLeaf([](VoxOctree3D& node) { node.orientationState = NotVisited; });
    }
    void ClearLeafMarks() {
        ForEachLeaf([](VoxOctree3D& node) { node.isMarked = false; });
    }
    // The deepest node in whose cell a point lies, or, with a count of 2, two points. On entry quarter and centre are
    // those of this node (quarter: of its side), on return those of the node found. "octant" tells which child of it
    // the first point belongs to, or is 255 where two points part. With checkInside, a point outside this node gives
    // null and sets the bits of "octant" on the axes where it lies below the centre. The path, which may be null, gets
    // the nodes passed, from this one to the one found.
    VoxOctree3D* WhichVoxel(const GPointDouble* points, int pointCount, bool checkInside, double& quarter,
                            GPointDouble& centre, unsigned char& octant, std::vector<VoxOctree3D*>* path) const;
    // Takes the last node of a path, which starts at the root, out of the tree, and every ancestor that then has no
    // child left. They are deleted, or listed in "removed". 1 when only the root is left, which stays; else 0.
    static int Remove(std::vector<VoxOctree3D*>& path, std::vector<VoxOctree3D*>* removed);
    static void CloneOctree(const VoxOctree3D* source, VoxOctree3D*& copy);  // lists the same elements
    // Whether two subtrees, which may be null, have the same nodes with the same numbers of points.
    static bool CompareOctree(const VoxOctree3D* a, const VoxOctree3D* b);
    bool operator==(const VoxOctree3D& other) const;  // for trees whose leaves have two tables, by what they list
    // Whether a triangle meets a closed cube. False without all three corners.
    static bool IsInside(const Data::Primitive::Triangle& triangle, double halfSide, const GPointDouble& centre);
    // The children in the lower and in the upper half along an axis.
    static std::pair<std::vector<VoxOctree3D*>, std::vector<VoxOctree3D*>> SplitChildrenByAxis(
        VoxOctree3D* const (&children)[8], int axis);

private:
    void Release();  // deletes children and tables: an inner node without children remains
    void TakeContent(VoxOctree3D& other) noexcept;
};
static_assert(sizeof(VoxOctree3D) == 72);

}  // namespace kyl::Partition::Octree3D

// Insertion of single points into a bucket octree: walk down to the leaf, and while that is full and larger than the
// leaf size, split it and walk on.
//
// A leaf that is full and can't be split is where a cloud is thinned out while it is scanned. By the mode, the leaf
// overflows, or the point is refused, or it competes with those in the leaf and the worst one goes: the farthest from
// the centre of the cell, or from the plane through the points around.
#include "kyl/partition/PartialVoxBaseMulti.h"

#include <algorithm>
#include <cassert>
#include <memory>
#include <type_traits>

#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

namespace {

// The stored coordinates are relative to the subset, whose matrix takes them to the octree's
// frame; so the subset must not be null.
GPointDouble WorldPosition(const PointInfo& point) { return point.Subset->GetMatrix() * GPointDouble(*point.Point); }

GPointSimple* GetRepresentative(const VoxOctree3D& leaf) {
    const bool hasOne =
        leaf.representativeState != VoxOctree3D::NoRepresentative && leaf.representative < leaf.leaf.points.size();
    return hasOne ? leaf.leaf.points[leaf.representative].Point : nullptr;
}

// A full leaf becomes an inner node. Its children take the points in their order, and may be full as well.
void Split(PartialVoxBaseMulti& octree, VoxOctree3D& leaf, const Cell<3>& cell, bool withRepresentatives) {
    // The children are gathered in a node of their own, as the points are still read from the
    // leaf. Only the swap turns the leaf into an inner node, at the same address, so that its
    // parent's pointer stays valid.
    VoxOctree3D inner;
    std::uint32_t leaves = 0;
    for (std::uint32_t i = 0; i < leaf.leaf.points.size(); ++i) {
        const PointInfo point = leaf.leaf.points[i];
        VoxOctree3D*& child = inner.children[cell.ChildAt(WorldPosition(point))];
        if (!child) {
            child = new VoxOctree3D;
            child->PointerTableCreate();
            ++leaves;
        }
        child->leaf.points.Add(point);
    }
    if (withRepresentatives)
        for (VoxOctree3D* child : inner.children)
            if (child) child->UpdateRepresentativePoints(nullptr);
    inner.ownsChildren = leaf.ownsChildren;
    leaf.Swap(inner);
    // The leaf itself is gone: points in three octants add 2 leaves, and points that all lie in
    // one octant add none.
    octree.leafCount += leaves - 1;
    ++octree.internalCount;
}

// The last point of a leaf is the one that wants to come in.
template <class Octree>
std::uint32_t FindWorst(const Octree& octree, const VoxOctree3D& leaf, const GPointDouble& centre, double side) {
    const LeafPoints& points = leaf.leaf.points;
    // The newcomer is refused unless a stored point turns out worse, also when no normal can be
    // had.
    std::uint32_t worst = points.size() - 1;
    GPointDouble origin = centre;
    GVector3 normal;
    const bool fromCenter = octree.worstPoint == WorstPointType::FarFromCentre;
    if (!fromCenter) {
        if constexpr (std::is_same_v<Octree, VoxBaseMulti>) {
            if (octree.NormalCompute(
                    leaf, centre, side, VoxBaseMulti::NormalMode::WholeLeaf, origin,
                    VoxBaseMulti::NormalFlag::MayShrink | VoxBaseMulti::NormalFlag::MistrustOneStripe) != 0)
                return worst;
            normal = GVector3(leaf.leaf.normal[0], leaf.leaf.normal[1], leaf.leaf.normal[2]);
            // With a normal of zero length each height is 0, and the newcomer loses the tie.
            if (normal.SquareLength() > 0.0) normal /= normal.Length();
        } else {
            return worst;
        }
    }
    double greatest = -1.0;
    for (std::uint32_t i = 0; i < points.size(); ++i) {
        const GVector3 offset = WorldPosition(points[i]) - origin;
        const double height = Dot(offset, normal);
        const double square = fromCenter ? offset.SquareLength() : height * height;
        // A tie goes to the later point, and the newcomer comes last: with squares 4, 9, 9 it is
        // the worst, and the stored points stay.
        if (square >= greatest) greatest = square, worst = i;
    }
    return worst;
}

template <class Octree>
GPointSimple* ReplaceWorstPoint(const Octree& octree, VoxOctree3D& leaf, const PointInfo& point,
                                GPointSimple*& representative, const GPointDouble& centre, double side,
                                bool copyCoordinates, const Data::Cloud::GCloudSubset** replacedSubset) {
    LeafPoints& points = leaf.leaf.points;
    GPointSimple* const before = GetRepresentative(leaf);
    struct Guest {  // leaves again, whatever happens
        explicit Guest(LeafPoints& points, const PointInfo& point) : m_Points(points) { points.Add(point); }
        ~Guest() { m_Points.Remove(m_Points.size() - 1); }
        LeafPoints& m_Points;
    };
    std::uint32_t worst;
    {
        const Guest guest(points, point);
        worst = FindWorst(octree, leaf, centre, side);
    }
    // FindWorst may have left a normal that was computed with the guest among the points.
    std::fill(leaf.leaf.normal, leaf.leaf.normal + 3, 0.0f);
    leaf.normalState = VoxOctree3D::NormalUnknown;
    // The guest has left, so size() is the number it had. With 8 stored points it was number 8,
    // and a worst of 8 means that the guest itself loses.
    if (worst == points.size()) {
        if (leaf.representativeState != VoxOctree3D::NoRepresentative && leaf.representative == worst) {
            leaf.UpdateRepresentativePoints(nullptr);
        }
        return nullptr;
    }

    // A copy, since Replace overwrites the entry while its pointer is still to be returned.
    const PointInfo old = points[worst];
    if (replacedSubset) *replacedSubset = old.Subset;
    // The old point object stays in the leaf and takes over the new position, converted to the
    // frame of its own subset, as the two subsets may have different matrices.
    if (copyCoordinates) {
        *old.Point = old.Subset->GetInverseMatrix() * WorldPosition(point);
    } else {
        points.Replace(worst, point);
    }
    leaf.UpdateRepresentativePoints(nullptr);
    GPointSimple* const after = GetRepresentative(leaf);
    representative = after == before ? nullptr : after;
    return old.Point;
}

}  // namespace

// The centre, side and level go in as those of start and come out as those of the found node; when
// that is an inner node, octant is the missing child where the point belongs. A null start leaves
// them all untouched.
VoxOctree3D* PartialVoxBaseMulti::WhichVoxel(VoxOctree3D* start, const GPointSimple* point, GPointDouble& centre,
                                             double& side, std::uint16_t& level, std::uint8_t& octant,
                                             std::vector<VoxOctree3D*>* path, const Matrix3x4& matrix) const {
    if (!start) return nullptr;
    if (path) path->clear();
    Cell<3> cell{centre, side / 4};
    int child;
    // The callback counts start as well. At level 0 this wraps to 65535, and the first call brings
    // it back to 0.
    --level;
    VoxOctree3D* const found =
        Descend(start, cell, matrix * GPointDouble(*point), nullptr, child, [&](VoxOctree3D* node) {
            ++level;
            if (path) path->push_back(node);
        });
    centre = cell.Centre;
    side = 4 * cell.Quarter;
    octant = static_cast<std::uint8_t>(child);
    return found;
}

// Returns the point itself when it went in, the point that gave way to it, or null when it was
// refused. replacedSubset, if given, gets the subset of the returned point, or null. An octant
// other than 255 says that node, centre, side and level already are the end of a walk.
template <class Octree>
GPointSimple* PartialVoxBaseMulti::InsertNoResize(int mode, Octree& octree, const PointInfo& point,
                                                  GPointSimple*& representative, VoxOctree3D* node, GPointDouble centre,
                                                  double side, std::uint16_t level, bool copyCoordinates,
                                                  const GCloudSubset** replacedSubset, std::uint8_t octant,
                                                  bool atFront) {
    representative = nullptr;
    if (replacedSubset) *replacedSubset = point.Subset;
    const auto addTo = [&](VoxOctree3D& leaf) {
        if (atFront) {
            leaf.leaf.points.AddFront(point);
        } else {
            leaf.leaf.points.Add(point);
        }
    };
    // The octant 255 says that the way down is yet to be walked.
    for (;; octant = 255) {
        if (octant == 255) {
            node = octree.PartialVoxBaseMulti::WhichVoxel(node, point.Point, centre, side, level, octant, nullptr,
                                                          point.Subset->GetMatrix());
        }
        if (node->IsInternal()) {
            // The walk ended at an inner node because the child is missing. The unique_ptr frees
            // the new leaf if adding the point throws.
            auto leaf = std::make_unique<VoxOctree3D>();
            leaf->PointerTableCreate();
            addTo(*leaf);
            assert(!node->children[octant]);  // or the walk would have gone on
            node->children[octant] = leaf.release();
            ++octree.leafCount;
            // The new leaf lies one level below node, so the depth grows only when node was among
            // the deepest.
            if (level == octree.depth) ++octree.depth;
            return point.Point;
        }
        if (node->leaf.points.size() < octree.maximumCount || !octree.MaySplit(centre, side)) break;
        // All points may land in one child, which is then full again; so the next round walks on
        // from this node, now an inner one, and may split once more.
        Split(octree, *node, {centre, side / 4}, mode != InsertAlways);
        if (level == octree.depth) ++octree.depth;
    }

    if (mode == InsertAlways || node->leaf.points.size() < octree.maximumCount) {
        const bool hasRepresentative = node->representativeState != VoxOctree3D::NoRepresentative;
        GPointSimple* const before = GetRepresentative(*node);
        addTo(*node);
        if (mode != InsertAlways && octree.worstPoint == WorstPointType::FarFromSurface) {
            node->UpdateRepresentativePoints(nullptr);
            GPointSimple* const after = GetRepresentative(*node);
            if (hasRepresentative && after != before) representative = after;
        } else if (atFront && hasRepresentative) {
            ++node->count;
        }
        return point.Point;
    }
    GPointSimple* result = nullptr;
    // In any other mode the point is refused here: the leaf is full and can't be split.
    if (mode == ReplaceWorst) {
        result = ReplaceWorstPoint(octree, *node, point, representative, centre, side, copyCoordinates, replacedSubset);
    }
    if (!result && replacedSubset) *replacedSubset = nullptr;
    return result;
}

// The body of the template is only in this .cpp, so each octree type that calls it from elsewhere
// needs an instantiation here.
template GPointSimple* PartialVoxBaseMulti::InsertNoResize(int, PartialVoxBaseMulti&, const PointInfo&, GPointSimple*&,
                                                           VoxOctree3D*, GPointDouble, double, std::uint16_t, bool,
                                                           const GCloudSubset**, std::uint8_t, bool);
template GPointSimple* PartialVoxBaseMulti::InsertNoResize(int, VoxBaseMulti&, const PointInfo&, GPointSimple*&,
                                                           VoxOctree3D*, GPointDouble, double, std::uint16_t, bool,
                                                           const GCloudSubset**, std::uint8_t, bool);

}  // namespace kyl::Partition::Octree3D

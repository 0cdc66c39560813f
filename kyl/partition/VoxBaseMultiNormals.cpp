// Normals of leaves, and how they come to point to the same side.
//
// A normal is that of the least-squares plane through some points. A leaf has too few for a good one, and they may lie
// along a scan line. So the plane goes through the representative of each of up to 26 leaves around: those next to the
// faces, edges and corners of its cell. While these are too few, in a row, or all from one stripe, the ring is made
// twice as wide, up to four cells.
//
// The side is that of the scanner where that is known. Otherwise it is propagated from leaf to leaf, as along a minimum
// spanning tree: where two normals agree best, one of them tells the other first.
#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <queue>

#include "kyl/data/cloud/attribute/GCloudAttributeSet.h"
#include "kyl/data/cloud/ScanFeature.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/LeastSpread_internal.h"
#include "kyl/math/Tolerances.h"
#include "kyl/partition/NeighbourCells_internal.h"
#include "kyl/partition/VoxOcExplo3D.h"

namespace kyl::Partition::Octree3D {

using Data::Cloud::GCloudSubset;
using Data::Cloud::ScanFeatureStorage;
using Data::Cloud::Attribute::CloudPatch;
using Data::Cloud::Attribute::CloudStripe;

namespace {

GVector3 NormalOf(const VoxOctree3D& leaf) { return {leaf.leaf.normal[0], leaf.leaf.normal[1], leaf.leaf.normal[2]}; }

void SetNormal(VoxOctree3D& leaf, const GVector3& normal) {
    for (int a = 0; a < 3; ++a) leaf.leaf.normal[a] = float(normal[a]);
}

template <class T>
const T* FindAttribute(const GCloudSubset& subset, std::uint64_t position) {
    return subset.GetData().GetAttributeSets().GetAttributeSet<T>().Find(position);
}

// ---- The plane of a leaf

struct Plane {
    GPointDouble point;
    GVector3 normal;
};

// The normal is null for fewer than three points.
Plane FitPlane(const std::vector<GPointDouble>& points) {
    Plane plane;
    if (points.size() < 3) return plane;
    for (const GPointDouble& p : points) plane.point += p;
    plane.point *= 1.0 / double(points.size());
    CovarianceAccumulator sums{.Reference = plane.point};
    for (const GPointDouble& p : points) sums.Add(p, 1.0);
    plane.normal = -Math::Utility::FindLeastSpread(sums.SecondMoments).Direction;
    return plane;
}

// What the plane of a leaf goes through.
class Surroundings {
public:
    Surroundings(const VoxBaseMulti& octree, VoxOctree3D& leaf, const Cell<3>& cell, const GPointDouble& position,
                 unsigned flags)
        : m_Nodes(octree, cell.Centre),
          m_Leaf(leaf),
          m_Cell(cell),
          m_Position(position),
          m_MayShrink(flags & VoxBaseMulti::NormalFlag::MayShrink),
          m_Subset(*leaf.leaf.points.GetSubset(leaf.representative)),
          m_Stripe(flags & VoxBaseMulti::NormalFlag::MistrustOneStripe
                       ? FindAttribute<CloudStripe>(m_Subset, leaf.leaf.points[leaf.representative].Index)
                       : nullptr) {
        m_Points.reserve(NeighborDirections.size() + MostOwnPoints);
    }

    // False when a leaf around has no point.
    bool Gather(bool withOwnPoints) {
        const double side = 4 * m_Cell.Quarter;
        for (m_Radius = side;; m_Radius *= 2) {
            if (!GatherRing(m_Radius == side)) return false;
            if (m_LeafCount < 5 || withOwnPoints) {
                const std::uint32_t count = std::min(m_Leaf.leaf.points.size(), MostOwnPoints);
                for (std::uint32_t i = 0; i < count; ++i) m_Points.push_back(WorldPosition(m_Leaf.leaf.points[i]));
            } else {
                m_Points.push_back(m_Position);
            }
            const bool areEnough = m_Points.size() >= 3 && !IsSingleStripe() && !AreInARow();
            if (areEnough || m_Radius == 4 * side) return true;
        }
    }
    const std::vector<GPointDouble>& GetPoints() const { return m_Points; }

    // Points of a single stripe lie along a line, and so may few points.
    bool IsReliable(const Plane& plane) const {
        constexpr std::uint32_t EnoughPoints = 15;  // for a plane against noise
        if (IsSingleStripe()) return false;
        if (m_PointCount >= EnoughPoints || m_LeafCount == 0) return true;

        // Few points make a reliable plane only if they are flat: their rms height over it is at most half their rms
        // distance from its centre, and a twentieth when they lie far apart. A fifth of them is left out of both sums.
        const auto count = std::ptrdiff_t(0.8 * double(m_Points.size()));
        std::vector<double> squares;
        for (const GPointDouble& p : m_Points) squares.push_back((p - plane.point).SquareLength());
        std::sort(squares.begin(), squares.end());
        const auto height = [&](const GPointDouble& p) { return Dot(p - plane.point, plane.normal); };
        double spread = (m_Position - plane.point).SquareLength(), thickness = height(m_Position) * height(m_Position);
        for (std::ptrdiff_t i = 0; i < count; ++i) {
            spread += squares[i];
            thickness += height(m_Points[i]) * height(m_Points[i]);
        }
        spread = std::sqrt(spread / (m_LeafCount + 1));
        thickness = std::sqrt(thickness / (m_LeafCount + 1));
        return thickness <= spread * (spread > 4 * m_Radius ? 0.05 : 0.5);
    }

    // As far as the stored coordinates can tell.
    bool AreOnALine(const GPointDouble& centre) const {
        const auto [length, width] = GetExtent(centre);
        const auto& stored = *m_Leaf.leaf.points[m_Leaf.representative].Point;
        return width <=
               std::numeric_limits<float>::epsilon() * (GVector3(stored.x(), stored.y(), stored.z()).Length() + length);
    }

private:
    static constexpr std::uint32_t MostOwnPoints = 74;  // with the 26 neighbours, a plane takes 100 points at most

    static GPointDouble WorldPosition(const PointInfo& point) {
        return point.Subset->GetMatrix() * GPointDouble(*point.Point);
    }
    bool IsSingleStripe() const { return m_Stripe && m_IsSingleStripe; }

    // The greatest distance of a point from the centre, and of one from the line through that one.
    std::pair<double, double> GetExtent(const GPointDouble& centre) const {
        GVector3 longest;
        for (const GPointDouble& p : m_Points)
            if ((p - centre).SquareLength() > longest.SquareLength()) longest = p - centre;
        const double length = longest.Length();
        double width = 0.0;
        for (const GPointDouble& p : m_Points) width = std::max(width, Cross(p - centre, longest).Length());
        return {length, length > 0.0 ? width / length : 0.0};
    }
    // The last points of a sheet, or those of a scan line, say nothing about the slope across.
    bool AreInARow() const {
        const auto [length, width] = GetExtent(m_Position);
        return width <= 0.1 * length;
    }

    // Where to look for the neighbour in a direction: just outside of the ring's cube. For faces and edges the other
    // coordinates are those of the leaf's own point, since the surface most likely leaves the cube there.
    GPointDouble PlaceBehind(int direction) const {
        const GVector3& d = NeighborDirections[direction];
        if (direction >= FaceAndEdgeCount) return m_Cell.Centre + StepBeyond(m_Radius, d);
        const double step = m_Radius / 2 + std::min(1e-4, m_Cell.Quarter);
        GPointDouble place = m_Position;
        for (int a = 0; a < 3; ++a)
            if (d[a] != 0.0) place[a] = m_Cell.Centre[a] + d[a] * step;
        return place;
    }

    bool GatherRing(bool isFirst) {
        double reach = m_Radius;
        for (bool goesOn = true; goesOn;) {
            goesOn = false;
            m_Points.clear();
            m_LeafCount = 0;
            m_IsSingleStripe = true;
            if (isFirst) m_PointCount = m_Leaf.GetPointCount();
            std::array<const VoxOctree3D*, NeighborDirections.size()> taken;
            for (int i = 0; i < int(NeighborDirections.size()); ++i) {
                if (i >= FaceAndEdgeCount && m_LeafCount > 6) break;
                Cell<3> cell;
                VoxOctree3D* node = m_Nodes.Find(PlaceBehind(i), cell);
                if (!node || node == &m_Leaf) continue;
                if (isFirst) {
                    m_PointCount += node->GetPointCount();
                    if (node->IsInternal() || node->GetPointCount() < 3) continue;
                }
                while (node->IsInternal()) {
                    int child = 0;
                    while (!node->children[child]) ++child;
                    node = node->children[child];
                    cell = cell.Child(child);
                }
                const auto end = taken.begin() + m_LeafCount;
                if (node == &m_Leaf || std::find(taken.begin(), end, node) != end) continue;

                if (node->representativeState != VoxOctree3D::NearestToPoint)
                    node->UpdateRepresentativePoints(&cell.Centre);
                GPointDouble position;
                if (!node->GetRepresentativePoint(position)) return false;
                if (isFirst && (position - m_Position).SquareLength() > 4 * reach * reach) continue;
                if (isFirst && m_MayShrink && reach > 4 * cell.Quarter) {
                    reach = 4 * cell.Quarter;
                    goesOn = true;
                }
                if (m_Stripe && m_IsSingleStripe) {
                    const PointInfo point = node->leaf.points[node->representative];
                    m_IsSingleStripe = &point.Subset->GetData() == &m_Subset.GetData() &&
                                       FindAttribute<CloudStripe>(*point.Subset, point.Index) == m_Stripe;
                }
                m_Points.push_back(position);
                taken[m_LeafCount++] = node;
            }
        }
        return true;
    }

    const NearbyNodes m_Nodes;
    VoxOctree3D& m_Leaf;
    const Cell<3> m_Cell;
    const GPointDouble m_Position;  // of the leaf's representative
    const bool m_MayShrink;
    const GCloudSubset& m_Subset;
    const CloudStripe* const m_Stripe;  // null when stripes don't matter

    // Of the last ring, except for the number of points.
    double m_Radius = 0.0;
    std::vector<GPointDouble> m_Points;
    std::uint32_t m_LeafCount = 0;
    bool m_IsSingleStripe = false;
    std::uint32_t m_PointCount = 0;  // in the leaf and those next to it
};

ScanFeatureStorage FindStorage(const GCloudSubset& subset) {
    if (FindAttribute<CloudStripe>(subset, 0)) return ScanFeatureStorage::Stripes;
    if (subset.IsExtraDataDefined(General::GetFactoryTypeId<Data::ExtraData::CloudScanDirExtraData>()))
        return ScanFeatureStorage::ExtraData;
    return FindAttribute<CloudPatch>(subset, 0) ? ScanFeatureStorage::Patches : ScanFeatureStorage::None;
}

template <class F>
void ForEachLeafWithCell(VoxOctree3D& node, const Cell<3>& cell, const F& f) {
    if (!node.IsInternal()) {
        f(node, cell);
        return;
    }
    for (int i = 0; i < 8; ++i)
        if (node.children[i]) ForEachLeafWithCell(*node.children[i], cell.Child(i), f);
}

// In portions, so that a large tree doesn't need a second one beside it.
template <class F>
void ForEachLeafInParallel(VoxOctree3D& root, const Cell<3>& rootCell, const F& f) {
    constexpr std::size_t Portion = 1 << 16, Grain = 64;  // leaves that are gathered at a time, and those for each task
    std::vector<std::pair<VoxOctree3D*, Cell<3>>> leaves;
    const auto work = [&] {
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices<std::size_t>(0, leaves.size(), Grain),
                                                [&](std::size_t i) { f(*leaves[i].first, leaves[i].second); });
        leaves.clear();
    };
    ForEachLeafWithCell(root, rootCell, [&](VoxOctree3D& leaf, const Cell<3>& cell) {
        leaves.emplace_back(&leaf, cell);
        if (leaves.size() == Portion) work();
    });
    work();
}

}  // namespace

// The leaves keep what was found for them, and are otherwise as they were.
short VoxBaseMulti::NormalCompute(const VoxOctree3D& constLeaf, const GPointDouble& centre, const double& side,
                                  std::uint8_t mode, GPointDouble& planePoint, unsigned flags) const {
    auto& leaf = const_cast<VoxOctree3D&>(constLeaf);
    if (!leaf.IsPointLeaf()) {
        leaf.normalState = VoxOctree3D::NoNormal;
        return 1;
    }
    if (leaf.representativeState == VoxOctree3D::NoRepresentative) leaf.UpdateRepresentativePoints(&centre);
    GPointDouble position;
    if (!leaf.GetRepresentativePoint(position) || !leaf.leaf.points.GetSubset(leaf.representative)) return 1;

    Surroundings around(*this, leaf, {centre, side / 4}, position, flags);
    if (!around.Gather(mode == NormalMode::WholeLeaf)) return 1;
    Plane plane = FitPlane(around.GetPoints());
    if (!plane.normal.IsValid() || around.AreOnALine(plane.point)) {
        SetNormal(leaf, {});
        leaf.normalState = VoxOctree3D::NoNormal;
        return 1;
    }
    planePoint = plane.point;
    leaf.orientationState = VoxOctree3D::NotVisited;
    if (flags & NormalFlag::TowardsScanner)
        leaf.GetNormalOrientWithScan(FindStorage(*leaf.leaf.points.GetSubset(leaf.representative)), plane.normal);
    SetNormal(leaf, plane.normal);
    leaf.normalState = around.IsReliable(plane) ? VoxOctree3D::NormalComputed + (mode & NormalMode::WholeLeaf)
                                                : VoxOctree3D::NormalUnreliable;
    return 0;
}

void VoxBaseMulti::NormalCompute(std::uint8_t mode) {
    if (!m_Root) return;
    // Leaves read each other's representatives, so all of them must be there before the normals.
    const Cell<3> cell{rootCentre, rootSide / 4};
    ForEachLeafInParallel(*m_Root, cell, [](VoxOctree3D& leaf, const Cell<3>& at) {
        leaf.orientationState = VoxOctree3D::NotVisited;
        if (leaf.representativeState != VoxOctree3D::NearestToPoint) leaf.UpdateRepresentativePoints(&at.Centre);
    });
    ForEachLeafInParallel(*m_Root, cell, [&](VoxOctree3D& leaf, const Cell<3>& at) {
        GPointDouble planePoint;
        NormalCompute(leaf, at.Centre, 4 * at.Quarter, mode, planePoint, NormalFlag::All);
    });
}

void VoxBaseMulti::NormalComputeRec(VoxOctree3D& node, const GPointDouble& centre, double side, std::uint8_t mode) {
    ForEachLeafWithCell(node, {centre, side / 4}, [&](VoxOctree3D& leaf, const Cell<3>& cell) {
        GPointDouble planePoint;
        NormalCompute(leaf, cell.Centre, 4 * cell.Quarter, mode, planePoint, NormalFlag::All);
    });
}

short VoxBaseMulti::NormalGet(const VoxOctree3D& leaf, GPointDouble& centre, double side, short mode,
                              GVector3& normal) const {
    if (!leaf.IsPointLeaf()) return NormalResult::None;
    const int wanted = VoxOctree3D::NormalComputed + (mode & NormalMode::WholeLeaf);
    const bool isKnown = leaf.normalState >= VoxOctree3D::NormalComputed;
    GPointDouble planePoint;
    if ((!isKnown || ((mode & NormalMode::Strict) && leaf.normalState != wanted)) &&
        NormalCompute(leaf, centre, side, std::uint8_t(mode & NormalMode::WholeLeaf), planePoint, NormalFlag::All) !=
            0) {
        return NormalResult::None;
    }
    normal = NormalOf(leaf);
    return leaf.normalState == VoxOctree3D::NormalUnreliable ? NormalResult::Unreliable : NormalResult::Reliable;
}

// ---- By the scanner

void VoxOctree3D::GetNormalOrientWithScan(ScanFeatureStorage storage, GVector3& normal) const {
    auto& self = const_cast<VoxOctree3D&>(*this);
    if (!IsPointLeaf() || leaf.points.empty()) return;
    if (representativeState == NoRepresentative) self.UpdateRepresentativePoints(nullptr);
    const PointInfo point = leaf.points[GetRepresentativeIndex()];
    const bool fromPoint = storage == ScanFeatureStorage::Patches;
    if (!point.Subset ||
        !(fromPoint || storage == ScanFeatureStorage::Stripes || storage == ScanFeatureStorage::ExtraData)) {
        return;
    }
    const GVector3 direction = GCloudSubset::GetScanningDirectionOfPoint(point, fromPoint, storage);
    if (!(direction.SquareLength() > 0.0)) return;
    if (Dot(normal, direction) < 0.0) normal = -normal;
    self.orientationState = Oriented;
}

void VoxBaseMulti::NormalOrientRec(ScanFeatureStorage storage, VoxOctree3D& node, const GPointDouble&, double) {
    node.ForEachLeaf([&](VoxOctree3D& leaf) {
        if (!leaf.IsPointLeaf() || leaf.normalState == VoxOctree3D::NoNormal ||
            leaf.orientationState == VoxOctree3D::Oriented) {
            return;
        }
        GVector3 normal = NormalOf(leaf);
        leaf.GetNormalOrientWithScan(storage, normal);
        SetNormal(leaf, normal);
    });
}

// ---- From neighbour to neighbour

namespace {

bool EnsureNormal(const VoxBaseMulti& octree, VoxOctree3D& leaf, const GPointDouble& centre, double side) {
    GPointDouble planePoint;
    return NormalOf(leaf) != GVector3() ||
           octree.NormalCompute(leaf, centre, side, VoxBaseMulti::NormalMode::Representative, planePoint,
                                VoxBaseMulti::NormalFlag::All) == 0;
}

// False, once and for all, for a leaf without a normal.
bool MayBeOriented(const VoxBaseMulti& octree, VoxOctree3D& leaf, const Cell<3>& cell) {
    if (leaf.orientationState == VoxOctree3D::NotOrientable) return false;
    if (EnsureNormal(octree, leaf, cell.Centre, 4 * cell.Quarter)) return true;
    leaf.orientationState = VoxOctree3D::NotOrientable;
    return false;
}

GPointDouble PositionOf(VoxOctree3D& leaf) {
    if (leaf.representativeState == VoxOctree3D::NoRepresentative) leaf.UpdateRepresentativePoints(nullptr);
    GPointDouble position;
    leaf.GetRepresentativePoint(position);
    return position;
}

}  // namespace

short VoxBaseMulti::CheckOrient(const VoxOcExplo3D& leaf, std::vector<VoxOcExplo3D>& unoriented, double& minCos) {
    if (!EnsureNormal(*this, *leaf.voxel, leaf.centre, leaf.size)) return Orientation::NoNormal;
    const GPointDouble position = PositionOf(*leaf.voxel);
    struct Neighbour {
        VoxOcExplo3D leaf;
        double square;  // of the distance
    };
    std::vector<Neighbour> neighbours;
    double least = std::numeric_limits<double>::max();
    const NearbyNodes nodes(*this, leaf.centre);
    for (const GVector3& direction : NeighborDirections) {
        Cell<3> cell;
        VoxOctree3D* const node = nodes.Find(leaf.centre + StepBeyond(leaf.size, direction), cell);
        if (!node || !node->IsPointLeaf() || !MayBeOriented(*this, *node, cell)) continue;
        neighbours.push_back(
            {{4 * cell.Quarter, 0.0, cell.Centre, node}, (PositionOf(*node) - position).SquareLength()});
        least = std::min(least, neighbours.back().square);
    }
    // Leaves twice as far as the nearest one, and three leaf sizes away, may belong to another sheet of the surface.
    const double tooFar = std::max(4 * least, 9 * leafSide * leafSide);
    std::erase_if(neighbours, [&](const Neighbour& n) { return n.square >= tooFar; });

    GVector3 normal = NormalOf(*leaf.voxel), sum;
    for (const Neighbour& n : neighbours) {
        if (n.leaf.voxel->orientationState != VoxOctree3D::Oriented) continue;
        sum += NormalOf(*n.leaf.voxel) * (n.square > leaf.size * leaf.size ? leaf.size * leaf.size / n.square : 1.0);
    }
    const bool isTurned = Dot(normal, sum) < 0.0;
    if (isTurned) SetNormal(*leaf.voxel, normal = -normal);

    minCos = 2.0;
    for (const Neighbour& n : neighbours) {
        VoxOctree3D& other = *n.leaf.voxel;
        double cosine = Dot(normal, NormalOf(other));
        if (other.orientationState != VoxOctree3D::Oriented) {
            if (cosine < 0.0) SetNormal(other, -NormalOf(other)), cosine = -cosine;
            unoriented.push_back(n.leaf);
        }
        minCos = std::min(minCos, cosine);
    }
    return isTurned;
}

namespace {

// The best links between leaves come first, as along a minimum spanning tree.
class OrientationFront {
public:
    explicit OrientationFront(const VoxBaseMulti& octree) : m_Octree(octree) {}

    // Queues the neighbours of a leaf whose side is known.
    void Spread(VoxOctree3D& leaf) {
        ForEachNeighbor(leaf, [&](VoxOctree3D& other, float likeness) {
            if (other.orientationState == VoxOctree3D::Oriented) return;
            other.orientationState = VoxOctree3D::Queued;
            m_Links.push({likeness, m_Count++, &other});
        });
    }
    // Begins with a leaf that nothing has reached. It keeps its side, unless a neighbour has one already.
    void Start(VoxOctree3D& leaf) {
        float best = 0.0f;
        ForEachNeighbor(leaf, [&](const VoxOctree3D& other, float likeness) {
            if (other.orientationState == VoxOctree3D::Oriented && std::abs(likeness) > std::abs(best)) best = likeness;
        });
        m_Links.push({best, m_Count++, &leaf});
    }
    void Run() {
        while (!m_Links.empty()) {
            const Link link = m_Links.top();
            m_Links.pop();
            VoxOctree3D& leaf = *link.leaf;
            if (leaf.orientationState == VoxOctree3D::Oriented) continue;
            if (link.likeness < 0.0f) SetNormal(leaf, -NormalOf(leaf));
            leaf.orientationState = VoxOctree3D::Oriented;
            Spread(leaf);
        }
    }

private:
    // Large trees have many, so they are small: the leaf's cell is found again when its turn comes.
    struct Link {
        float likeness;  // of its normal and the one from which it was reached; below 0 they point to different sides
        std::uint32_t number;
        VoxOctree3D* leaf;

        bool operator<(const Link& other) const {  // comes later
            const float a = std::abs(likeness), b = std::abs(other.likeness);
            return a != b ? a < b : number > other.number;
        }
    };

    // The likeness is the cosine between the other normal and the leaf's own, mirrored at the plane halfway between
    // their points. So it is near 1 on flat ground, around an edge, and from one side of a thin wall to the other. But
    // noise puts points of one surface over each other, too: the nearer they are within a leaf's side, the less is
    // mirrored.
    template <class F>
    void ForEachNeighbor(VoxOctree3D& leaf, const F& visit) const {
        const GVector3 normal = NormalOf(leaf);
        const GPointDouble position = PositionOf(leaf);
        const NearbyNodes nodes(m_Octree, position);
        const Cell<3>& own = nodes.GetCell();
        for (const GVector3& direction : NeighborDirections) {
            Cell<3> cell;
            VoxOctree3D* const node = nodes.Find(own.Centre + StepBeyond(4 * own.Quarter, direction), cell);
            if (!node || node == &leaf || !node->IsPointLeaf() || !MayBeOriented(m_Octree, *node, cell)) continue;
            GVector3 way = PositionOf(*node) - position;
            way *= 1.0 / std::max(way.Length(), 4 * own.Quarter);
            visit(*node, float(Dot(normal - way * (2.0 * Dot(normal, way)), NormalOf(*node))));
        }
    }

    const VoxBaseMulti& m_Octree;
    std::priority_queue<Link> m_Links;
    std::uint32_t m_Count = 0;
};

}  // namespace

void VoxBaseMulti::NormalOrientRec(VoxOctree3D& node, const GPointDouble& centre, double side) {
    std::vector<VoxOctree3D*> unknown;
    OrientationFront front(*this);
    ForEachLeafWithCell(node, {centre, side / 4}, [&](VoxOctree3D& leaf, const Cell<3>& cell) {
        if (!leaf.IsPointLeaf() || !MayBeOriented(*this, leaf, cell)) return;
        if (leaf.orientationState == VoxOctree3D::Oriented) {
            front.Spread(leaf);
        } else {
            unknown.push_back(&leaf);
        }
    });
    front.Run();
    for (VoxOctree3D* const leaf : unknown) {
        if (leaf->orientationState == VoxOctree3D::Oriented) continue;
        front.Start(*leaf);
        front.Run();
    }
    assert(std::ranges::all_of(
        unknown, [](const VoxOctree3D* leaf) { return leaf->orientationState == VoxOctree3D::Oriented; }));
}

}  // namespace kyl::Partition::Octree3D

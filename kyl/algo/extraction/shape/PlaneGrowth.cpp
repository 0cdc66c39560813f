// Region growing by fronts of octree leaves. The leaves that touch the last front and meet the plane's slab are treated
// side by side: a point joins when it lies in the slab, and near a point that has joined. Leaves that gain points are
// the next front. The plane is refitted from running sums after each front, so it steadies as it grows.
//
// Points are flagged only when their front is done: a task never sees what another one is doing.
//
// A leaf is marked when it has nothing more to give, and isn't offered again. One that keeps points in the slab stays
// unmarked, since a later front may connect them.
#include "kyl/algo/extraction/shape/PlaneGrowth.h"

#include <algorithm>
#include <cassert>
#include <span>

#include "kyl/data/cloud/filter/CloudNormals_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/partition/NodeAt_internal.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {
namespace {

using Data::Cloud::GCloudPointRef;
using ExtractPlaneFromCloud_Internal_Helpers::PlaneHelpers;
using Partition::Octree3D::VoxBaseMulti;
using Partition::Octree3D::VoxOcExplo3D;
using Cells = std::vector<VoxOcExplo3D>;

struct CandidatePoint {
    GCloudPointRef Stored;
    GPointDouble Position;

    explicit CandidatePoint(const PointInfo& point)
        : Stored{point.Subset->GetIndexInCloud(), point.Index},
          Position(Partition::Selection::WorldPoint(point.Point, point.Subset)) {}
};

// ---- The leaves beside a front

// Descends the octree once for a whole front; each cell hands those of the front that touch it on to its children.
class SelProcMultipleNeigbors {
public:
    struct Neighbors {
        VoxOcExplo3D Cell;
        std::size_t FirstTouching, TouchingCount;
    };

    void FindNeighbors(const VoxOcExplo3D& root, const Cells& front, const PlaneHelpers& plane) {
        m_Found.clear();
        m_Touching.clear();
        m_Stack.clear();
        for (const VoxOcExplo3D& cell : front) m_Stack.push_back(&cell);
        Descend(root, 0, plane);
    }
    const std::vector<Neighbors>& Found() const { return m_Found; }
    std::span<const VoxOcExplo3D* const> Touching(const Neighbors& leaf) const {  // the cells of the front
        return {m_Touching.data() + leaf.FirstTouching, leaf.TouchingCount};
    }

private:
    // Cells that don't touch are at least the smaller side apart, so half of that is a safe margin for rounding.
    static bool Touch(const VoxOcExplo3D& a, const VoxOcExplo3D& b) {
        return (a.centre - b.centre).MaxAbs() < (a.size + b.size + std::min(a.size, b.size)) / 2.0;
    }
    static bool MeetsSlab(const VoxOcExplo3D& cell, const PlaneHelpers& plane) {
        return std::abs(Dot(cell.centre - plane.Point, plane.Normal)) <=
               cell.size * Partition::Selection::HalfDiagonal + plane.Tolerance;
    }

    // The stack holds the cells that touch the parent from "first" on.
    void Descend(const VoxOcExplo3D& parent, std::size_t first, const PlaneHelpers& plane) {
        const std::size_t end = m_Stack.size();
        for (int k = 0; k < 8; ++k) {
            if (!parent.voxel->children[k]) continue;
            const VoxOcExplo3D child = parent.Child(k);
            if (!MeetsSlab(child, plane) || child.voxel->isMarked) continue;
            for (std::size_t i = first; i < end; ++i) {
                const VoxOcExplo3D* const cell = m_Stack[i];
                if (cell->voxel != child.voxel && Touch(*cell, child)) m_Stack.push_back(cell);
            }
            if (m_Stack.size() == end) continue;
            if (child.voxel->IsInternal()) {
                Descend(child, end, plane);
            } else {
                m_Found.push_back({child, m_Touching.size(), m_Stack.size() - end});
                m_Touching.insert(m_Touching.end(), m_Stack.begin() + std::ptrdiff_t(end), m_Stack.end());
            }
            m_Stack.resize(end);
        }
    }

    std::vector<Neighbors> m_Found;
    std::vector<const VoxOcExplo3D*> m_Touching, m_Stack;
};

// ---- The points of a leaf

// What some leaves of a front have given.
struct Gain {
    CovarianceAccumulator Sums;
    std::vector<GCloudPointRef> Points;
    Cells NextFront;

    void Accept(const CandidatePoint& point) {
        Sums.Add(point.Position, 1.0);
        Points.push_back(point.Stored);
    }
    static Gain Join(Gain left, const Gain& right) {
        left.Sums += right.Sums;
        left.Points.insert(left.Points.end(), right.Points.begin(), right.Points.end());
        left.NextFront.insert(left.NextFront.end(), right.NextFront.begin(), right.NextFront.end());
        return left;
    }
};

class TreatNeighbors {
public:
    explicit TreatNeighbors(const ExtractPlaneFromCloud_Internal& engine) : m_Engine(engine) {}

    // True when a point of the leaf has joined.
    bool TreatVoxel(const VoxOcExplo3D& leaf, std::span<const VoxOcExplo3D* const> touching, Gain& gain) {
        if (!SortPointsOf(leaf)) {
            leaf.voxel->isMarked = true;
            return false;
        }
        // Each point that joins may connect those that were passed over; the touching cells don't change.
        const std::size_t before = gain.Points.size();
        const auto acceptIf = [&](const auto& isConnected) {
            return std::erase_if(m_Candidates, [&](const CandidatePoint& point) {
                if (!isConnected(point.Position)) return false;
                gain.Accept(point);
                m_KnownPoints.push_back(point.Position);
                return true;
            });
        };
        std::size_t count = acceptIf([&](const GPointDouble& p) { return IsNearKnown(p) || IsNearAny(p, touching); });
        while (count > 0) count = acceptIf([&](const GPointDouble& p) { return IsNearKnown(p); });
        if (m_Candidates.empty()) leaf.voxel->isMarked = true;
        return gain.Points.size() > before;
    }

private:
    bool IsInPlane(const GCloudPointRef& point) const {
        return m_Engine.SubsetInfos[point.Subset].InPlane.GetBit(point.Position);
    }
    bool AreConnected(const GPointDouble& p, const GPointDouble& q) const {
        return (p - q).SquareLength() < m_Engine.CurrentPlane.SquaredConnectionDistance;
    }

    // Parts the points in the slab into known ones and candidates. False when none may join.
    bool SortPointsOf(const VoxOcExplo3D& leaf) {
        const PlaneHelpers& plane = m_Engine.CurrentPlane;
        const auto& points = leaf.voxel->leaf.points;
        m_KnownPoints.clear();
        m_Candidates.clear();
        bool hasCompatibleNormal = false;
        for (std::size_t i = 0; i < points.size(); ++i) {
            const CandidatePoint point(points[i]);
            if (!(std::abs(Dot(point.Position - plane.Point, plane.Normal)) < plane.Tolerance)) continue;
            hasCompatibleNormal = hasCompatibleNormal || m_Engine.IsPointNormalCompatible(points[i]);
            if (IsInPlane(point.Stored))
                m_KnownPoints.push_back(point.Position);
            else
                m_Candidates.push_back(point);
        }
        return hasCompatibleNormal && !m_Candidates.empty();
    }

    bool IsNearKnown(const GPointDouble& p) const {
        return m_Engine.CurrentPlane.SquaredConnectionDistance == 0.0 ||
               std::any_of(m_KnownPoints.rbegin(), m_KnownPoints.rend(),
                           [&](const GPointDouble& q) { return AreConnected(p, q); });
    }

    bool IsNearAny(const GPointDouble& p, std::span<const VoxOcExplo3D* const> cells) const {
        for (const VoxOcExplo3D* const cell : cells) {
            const auto& points = cell->voxel->leaf.points;
            for (std::size_t i = 0; i < points.size(); ++i) {
                const CandidatePoint point(points[i]);
                if (IsInPlane(point.Stored) && AreConnected(p, point.Position)) return true;
            }
        }
        return false;
    }

    const ExtractPlaneFromCloud_Internal& m_Engine;
    std::vector<GPointDouble> m_KnownPoints;  // of the leaf, that have joined
    std::vector<CandidatePoint> m_Candidates;
};

// ---- The fronts

class Growth {
public:
    Growth(ExtractPlaneFromCloud_Internal& engine, const GPointDouble& origin) : m_Engine(engine) {
        m_Sums.Reference = m_Nothing.Sums.Reference = origin;
    }
    Growth(const Growth&) = delete;
    ~Growth() { const_cast<VoxBaseMulti*>(m_Engine.Octree)->ResetVisitedFlags(); }  // also after a stop

    // The points near a seed join untested, and connect the others of their leaf.
    void Seed(const VoxOcExplo3D& leaf, const std::vector<GPointDouble>& seeds) {
        Gain nearSeeds = m_Nothing, others = m_Nothing;
        const auto& points = leaf.voxel->leaf.points;
        for (std::size_t i = 0; i < points.size(); ++i) {
            const CandidatePoint point(points[i]);
            const auto isNear = [&](const GPointDouble& seed) {
                return (point.Position - seed).SquareLength() < m_Engine.CurrentPlane.SquaredSeedDistance;
            };
            if (std::ranges::any_of(seeds, isNear)) nearSeeds.Accept(point);
        }
        AcceptCandidates(nearSeeds);
        const VoxOcExplo3D* const itself = &leaf;
        TreatNeighbors(m_Engine).TreatVoxel(leaf, {&itself, 1}, others);
        AcceptCandidates(others);
    }

    Cells Advance(const VoxOcExplo3D& root, const Cells& front) {
        constexpr std::size_t LeavesPerTask = 100;  // so that the work of a task outweighs its start
        m_Search.FindNeighbors(root, front, m_Engine.CurrentPlane);
        const auto treat = [&](const auto& leaves, Gain gain) {
            TreatNeighbors treatment(m_Engine);
            for (const auto& leaf : leaves) {
                if (treatment.TreatVoxel(leaf.Cell, m_Search.Touching(leaf), gain)) gain.NextFront.push_back(leaf.Cell);
            }
            return gain;
        };
        Gain gain = Multithread::TBBHelper::ParallelDeterministicReduce(
            Multithread::TBBHelper::MakeBlockedRange(m_Search.Found(), LeavesPerTask), m_Nothing, treat, Gain::Join);
        assert(gain.NextFront.empty() || !gain.Points.empty());  // else the growth wouldn't end
        AcceptCandidates(gain);
        UpdatePlane(m_Engine.CurrentPlane);
        return std::move(gain.NextFront);
    }

private:
    void AcceptCandidates(const Gain& gain) {
        m_Sums += gain.Sums;
        for (const GCloudPointRef& point : gain.Points)
            m_Engine.SubsetInfos[point.Subset].InPlane.SetBit(point.Position, true);
    }

    void UpdatePlane(PlaneHelpers& plane) const {
        if (m_Sums.TotalWeight == 0.0) return;
        if (!plane.IsPointFixed) plane.Point = m_Sums.GetCentroid();
        if (!plane.IsNormalFixed)
            plane.Normal = DirectionOfLeastSpread(SymmetricMatrixOf(m_Sums.About(plane.Point).SecondMoments));
    }

    ExtractPlaneFromCloud_Internal& m_Engine;
    CovarianceAccumulator m_Sums;  // of all points that have joined
    Gain m_Nothing;
    SelProcMultipleNeigbors m_Search;
};

}  // namespace

void ExtractPlaneFromCloud_Internal_Helpers::FindSeedVoxels(const VoxBaseMulti& octree,
                                                            const std::vector<GPointDouble>& seeds, Cells& voxels) {
    for (const GPointDouble& seed : seeds) {
        if (!seed.IsValid() || (seed - octree.rootCentre).MaxAbs() > octree.rootSide / 2.0) continue;
        const auto found = NodeAt(octree, seed);
        if (!found.Node || !found.Node->IsPointLeaf() || found.Node->leaf.points.empty()) continue;
        if (std::ranges::find(voxels, found.Node, &VoxOcExplo3D::voxel) != voxels.end()) continue;
        VoxOcExplo3D& cell = voxels.emplace_back();
        cell.voxel = found.Node, cell.centre = found.Centre, cell.size = found.Side;
    }
}

ExtractPlaneFromCloud_Internal::ExtractPlaneFromCloud_Internal(const VoxBaseMulti& octree, GCloud& seedCloud,
                                                               const PlaneHelpers& plane)
    : Octree(&octree), CurrentPlane(plane) {
    CurrentPlane.Normal.Normalize();
    for (Data::Cloud::GCloudSubset* const subset : seedCloud.GetSubsets())
        SubsetInfos.push_back({subset, subset->GetBitTableConst()});
}

void ExtractPlaneFromCloud_Internal::Extract(const std::vector<GPointDouble>& seeds, General::ThermProgress* progress) {
    Cells front;
    ExtractPlaneFromCloud_Internal_Helpers::FindSeedVoxels(*Octree, seeds, front);
    if (front.empty()) return;

    Growth growth(*this, front.front().centre);
    for (const VoxOcExplo3D& leaf : front) growth.Seed(leaf, seeds);
    // Each front but the last gains points, so this ends.
    const VoxOcExplo3D root{Octree->rootSide, 0.0, Octree->rootCentre, Octree->GetRoot()};
    while (root.voxel->IsInternal() && !front.empty()) {
        if (progress) progress->Progress(progress->GetStep(), ProgressMode::Increment);
        front = growth.Advance(root, front);
    }
    ApplyBitTableToCloud();
}

void ExtractPlaneFromCloud_Internal::ApplyBitTableToCloud() {
    for (const auto& [subset, inPlane] : SubsetInfos) subset->ApplyBooleanOr(inPlane);
}

bool ExtractPlaneFromCloud_Internal::IsPointNormalCompatible(const PointInfo& point) const {
    if (CosMaxAngle == 0.0) return true;
    GVector3 normal = Data::Cloud::GCloudSubset::GetNormalExtraDataOfPoint(point);
    if (normal.equals(GVector3()) && Data::Cloud::CalculateNormal(*Octree, point, nullptr, normal) == 0)
        Data::Cloud::StoreNormal(point, normal);
    return !(std::abs(Dot(normal, CurrentPlane.Normal)) < CosMaxAngle);
}

}  // namespace kyl::Algo::Extraction

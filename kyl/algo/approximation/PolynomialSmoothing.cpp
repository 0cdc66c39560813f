// The neighbours spread along a plane, over which a cubic surface is fitted to their heights. The point keeps its place
// on the plane, and takes the height of the surface.
#include "kyl/algo/approximation/PolynomialSmoothing.h"

#include <cmath>
#include <numbers>
#include <vector>

#include "kyl/algo/approximation/PolynomialFitCalulator.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/partition/selection/point/SelPrcNormalComputation.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Algo::Approximation {

using namespace Data::Cloud;
using Partition::Octree3D::VoxBaseMulti;
using Partition::Octree3D::VoxOctree3D;
using Partition::Selection::SelPrcNormalComputation;

namespace {

constexpr unsigned FewestNeighbors = 20;  // twice the coefficients of the surface

// Keeps the storage of the last subset, since neighbours mostly share one.
class ScanningDirections {
public:
    GVector3 Get(const PointInfo& point) {
        if (point.Subset != m_Subset) {
            m_Subset = point.Subset;
            m_Storage = m_Subset->FindScanDirStorage();
        }
        if (m_Storage == ScanFeatureStorage::None) return {};
        return GCloudSubset::GetScanningDirectionOfPoint(point, m_Storage != ScanFeatureStorage::Stripes, m_Storage);
    }

private:
    const GCloudSubset* m_Subset = nullptr;
    ScanFeatureStorage m_Storage{};
};

bool IsFlat(const std::array<double, 3>& spread) { return 2.0 * spread[2] <= spread[1]; }

struct Neighbour {
    GPointDouble Place;
    double Weight;
};

// The mean plane of the nearest neighbours. Without a normal, too few of them tell it.
struct NearestPlane {
    GPointDouble Centroid;
    GVector3 Normal;
    double SumOfSquares = 0.0;  // of their distances from it
    double Count = 0.0;

    double GetHeight(const GPointDouble& p) const { return Dot(p - Centroid, Normal); }
    bool IsKnown() const { return !Normal.equals({}); }
};

constexpr double Lost = 9.0;  // thrice the unknowns of a plane, as few points seem thinner than they are

NearestPlane PlaneOfNearest(const std::vector<Neighbour>& neighbours, const GPointDouble& place, double squareReach) {
    // As a share of the length, both squared. A single stripe of a scanner tells no plane: it is thinnest sideways.
    constexpr double LeastWidth = 1.0 / 16.0;
    CovarianceAccumulator nearest;
    nearest.Reference = place;
    for (const Neighbour& n : neighbours)
        if ((n.Place - place).SquareLength() < squareReach) nearest.Add(n.Place, 1.0);
    if (nearest.TotalWeight <= Lost) return {};
    const Matrix3x3 scatter = SymmetricMatrixOf(nearest.GetScatterMatrix());
    const auto [length, width, least] = ComputeSymmetricEigenValues(scatter);
    if (!(width > LeastWidth * length)) return {};
    return {nearest.GetCentroid(), ComputeSymmetricEigenVector(scatter, least), least, nearest.TotalWeight};
}

// Where the neighbours bend too sharply for a cubic surface, as beside an edge or a corner, it swings out by many times
// the noise. Then the nearest of them tell better where the point belongs: in their mean plane. On curved surfaces
// without noise, points also lie far from that plane, but the cubic surface fits them better.
GPointDouble HeldByNearest(const PolynomialSurface<3, 1>& surface, const GPointDouble& place,
                           const std::vector<Neighbour>& neighbours, const NearestPlane& nearest, double squareReach) {
    constexpr double Credible = 2.0;  // standard deviations from that plane: on top of a bowl it is 1.7
    const GPointDouble onSurface = surface.ProjectOnSurface(place);
    if (!nearest.IsKnown()) return onSurface;
    const double height = nearest.GetHeight(onSurface);
    if (height * height * (nearest.Count - Lost) <= Credible * Credible * nearest.SumOfSquares) return onSurface;
    double sumOfSquares = 0.0;
    for (const Neighbour& n : neighbours)
        if ((n.Place - place).SquareLength() < squareReach)
            sumOfSquares += std::pow(surface.GetSignedDistanceToSurface(n.Place), 2);
    if (sumOfSquares <= nearest.SumOfSquares) return onSurface;
    return place - nearest.GetHeight(place) * nearest.Normal;
}

}  // namespace

GPointDouble PolynomialSmoothing::ComputePointOnSurface(SelPrcNormalComputation& neighbours, const PointInfo& point,
                                                        GVector3& normal, const VoxBaseMulti& octree) {
    ScanningDirections directions;
    const GVector3 side = directions.Get(point);
    if (!side.equals({})) neighbours.SetScanDir(&side);

    const GPointDouble place = neighbours.GetCenter();
    const double radius = neighbours.GetRadius();
    const std::uint32_t maximum = neighbours.GetMaxSize();
    // Across a thin wall or an edge, fewer neighbours are flatter. Of a single stripe of a scanner, more are.
    constexpr double last = 2.0 * std::numbers::sqrt2;
    std::vector<VoxOctree3D*> leaves;
    neighbours.SetUsedVoxels(&leaves);
    for (const double factor : {1.0, 0.5 * std::numbers::sqrt2, 0.5, std::numbers::sqrt2, 2.0, last}) {
        leaves.clear();
        neighbours.Init(radius * factor, place, maximum);
        Select({octree.rootSide, 0.0, octree.rootCentre, octree.GetRoot()}, neighbours);
        if (neighbours.GetNumber() < FewestNeighbors) continue;
        if (factor != last && !neighbours.IsSelectionValid()) continue;

        GPointDouble toPlace;
        const Matrix3x3 covariance = SymmetricMatrixOf(neighbours.GetMatrix(&toPlace));
        const std::array<double, 3> spread = ComputeSymmetricEigenValues(covariance);
        if (!IsFlat(spread)) continue;
        GVector3 up = ComputeSymmetricEigenVector(covariance, spread[2]);
        if (Dot(up, side) < 0.0) up = -up;
        const GPointDouble centroid = place - GVector3(toPlace);
        // In a round neighbourhood no direction is the longest: any will do.
        GVector3 along = ComputeSymmetricEigenVector(covariance, spread[0]);
        if (along.equals({})) along = GVector3::FindOrthogonal(up);

        std::vector<Neighbour> found;
        const double squareRadius = neighbours.GetRadius() * neighbours.GetRadius();
        for (const VoxOctree3D* leaf : leaves) {
            if (!leaf->IsPointLeaf()) continue;
            const auto& points = leaf->leaf.points;
            for (std::uint32_t i = 0; i < points.size(); ++i) {
                const PointInfo other = points[i];
                const GPointDouble p = other.Subset->GetMatrix() * GPointDouble(*other.Point);
                if ((p - centroid).SquareLength() > squareRadius) continue;
                const GVector3 direction = directions.Get(other);
                const double weight = direction.equals({}) || up.equals({}) ? 1.0 : Dot(direction, up);
                if (weight > 0.0) found.push_back({p, weight});
            }
        }
        const double squareNear = 0.25 * squareRadius;
        const NearestPlane nearest = PlaneOfNearest(found, place, squareNear);
        // What lies so far from the plane of the nearest belongs to the other side of a wall.
        if (nearest.IsKnown())
            std::erase_if(found, [&](const Neighbour& n) {
                const double height = nearest.GetHeight(n.Place);
                return height * height > squareNear;
            });
        PolynomialFitCalulator<3, 1> fit(UVPlane(centroid, up, along));
        for (const Neighbour& n : found) fit.AddPoint(n.Place, n.Weight);
        const PolynomialSurface<3, 1> surface = fit.GetSurface();
        if (!surface.m_IsValid) break;
        neighbours.SetUsedVoxels(nullptr);
        normal = up;
        return HeldByNearest(surface, place, found, nearest, squareNear);
    }
    neighbours.SetUsedVoxels(nullptr);
    normal = side;
    return point.Subset->GetMatrix() * GPointDouble(*point.Point);
}

}  // namespace kyl::Algo::Approximation

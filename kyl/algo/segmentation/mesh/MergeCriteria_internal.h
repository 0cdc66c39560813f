// What decides whether a triangle joins a region, or two regions become one.
//
// A criterion is made as a prototype, from a threshold. NewSeed gives a copy that describes one region. That judges
// candidates by IsCompatible, which several threads may call together, and takes in those that were accepted by Update.
// When a region absorbs another, Update comes first, while both are still as they were.
#pragma once

#include <memory>
#include <unordered_map>

#include "kyl/algo/segmentation/mesh/RegionGrowing_internal.h"
#include "kyl/math/solver/CovarianceAccumulator.h"

namespace kyl::Algo::Segmentation::Details {

using RegionPair = std::pair<const Region*, const Region*>;  // (A, B) and (B, A) are two
struct RegionPairHash {
    std::size_t operator()(const RegionPair& pair) const noexcept;
};

// For the growth: the cosine between a triangle's normal and the region's mean one, weighted by area.
class NormalVoting {
public:
    NormalVoting(const RegionGrowing&, double cosine) : Threshold(cosine) {}
    NormalVoting NewSeed(const Region& region) const;
    CompatibilityScore IsCompatible(const Triangle& t) const;
    void Update(const Triangle& t);

    double Threshold;
    const Region* SeedRegion = nullptr;
    GVector3 Normal, SumOfNormals;
};

// The mean normals of two regions must agree with each other, and with that of the vertices on their common boundary.
// The more of its boundary one of them shares with the other, the sooner they merge.
class BoundaryNormalVoting {
public:
    struct BoundaryInfo {
        GVector3 Normal, SumOfNormals;
        double Length = 0.0;
    };
    using BoundaryMap = std::unordered_map<RegionPair, BoundaryInfo, RegionPairHash>;

    BoundaryNormalVoting(const RegionGrowing& growing, double cosine);
    static BoundaryMap BuildMap(const std::vector<Region>& regions);
    BoundaryNormalVoting NewSeed(const Region& region) const;
    // Both throw std::out_of_range for regions that never were neighbours.
    CompatibilityScore IsCompatible(const BoundaryNormalVoting& other) const;
    void Update(const BoundaryNormalVoting& other);

    double Threshold;  // the square of the cosine, as two cosines are multiplied
    const Region* SeedRegion = nullptr;
    GVector3 Normal, SumOfNormals;
    std::shared_ptr<BoundaryMap> Boundaries;  // one for all copies
    double BoundaryLength = 0.0;
};

// Some points of a region, to see whether they also lie on the shape of another.
struct FittedPoints {
    std::vector<GPointDouble> Some;
    double Closeness = 0.0;                        // a fit to them is close when its deviation is smaller
    const Data::Surface::Mesh* Patches = nullptr;  // see RegionGrowing
    const Thermometer* OnlyForStop = nullptr;

    GCloud SampleFrom(const Region& region, double squaredTolerance);  // gives more, for a fit
    void Add(const FittedPoints& other);
};

// The centres of the spheres fitted to two regions must be nearer than a distance, and the points of one region lie on
// the sphere of the other: on a part with features of many sizes, centres alone are soon near each other.
class SphereFitting {
public:
    SphereFitting(const RegionGrowing& growing, double distance) : SquaredTolerance(distance * distance) {
        Points.Patches = growing.Patches;
    }
    SphereFitting NewSeed(const Region& region) const;
    CompatibilityScore IsCompatible(const SphereFitting& other) const;
    void Update(const SphereFitting& other);  // fits the points of both
    void Take(const Data::Feature::FSphere& sphere);
    double Deviation(const GPointDouble& p) const;

    double SquaredTolerance;
    const Region* SeedRegion = nullptr;
    bool IsValid = false;  // the fit succeeded, and is close; else the region is compatible with none
    GPointDouble Center;
    double Radius = 0.0;
    FittedPoints Points;
};

// The same for the nearest two ends of the axes of fitted cylinders.
class CylinderFitting {
public:
    CylinderFitting(const RegionGrowing& growing, double distance) : SquaredTolerance(distance * distance) {
        Points.Patches = growing.Patches;
    }
    CylinderFitting NewSeed(const Region& region) const;
    CompatibilityScore IsCompatible(const CylinderFitting& other) const;
    void Update(const CylinderFitting& other);
    void Take(const Data::Feature::FCylinder& cylinder);
    double Deviation(const GPointDouble& p) const;

    double SquaredTolerance;
    const Region* SeedRegion = nullptr;
    bool IsValid = false;
    GPointDouble AxisStart, AxisEnd;
    double Radius = 0.0;
    FittedPoints Points;
};

// The strips of a cone. Narrow as they are, each lies on many cones. But all planes that touch a cone pass its tip, and
// stand at one angle to its axis. Two regions must keep to that together about as well as alone, and then a cone must
// fit the points of both.
class ConeFitting {
public:
    ConeFitting(const RegionGrowing& growing, double distance);
    ConeFitting NewSeed(const Region& region) const;
    CompatibilityScore IsCompatible(const ConeFitting& other) const;
    void Update(const ConeFitting& other);

    double SquaredTolerance;
    const Region* SeedRegion = nullptr;
    bool IsBent = false;  // and mostly one way, as the larger of two regions must be: else they may be planes
    FittedPoints Points;

    // Sums over the triangles, by area. The height of a plane is that over the origin.
    GPointDouble Origin;
    CovarianceAccumulator Normals;
    GVector3 HeightsAlongNormals;
    double SquareHeights = 0.0;
    // What follows from them: mean squares.
    double TipMiss = 0.0;  // the distance of the best tip from the planes
    double Tilt = 0.0;     // how the unit normals differ along the axis
};

}  // namespace kyl::Algo::Segmentation::Details

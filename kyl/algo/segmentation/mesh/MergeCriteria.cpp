// Each criterion keeps what it knows of a growing region, and judges whether a neighbour belongs to it: by the normals,
// by the normals along the common boundary, or by a sphere, a cylinder or a cone that suits both. Shapes are fitted to
// samples of the regions, and again after each merge. The tip of a cone comes from the normals by least squares.
#include "kyl/algo/segmentation/mesh/MergeCriteria_internal.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Segmentation::Details {

namespace {

CompatibilityScore Judgement(const Region& judge, double score, bool isCompatible) {
    return {score, isCompatible, judge.Triangles.size(), judge.Id};
}

}  // namespace

// The hash depends on the order of the pair, as the map keeps a boundary once from each side. It
// is made from addresses: the regions must not move while a map refers to them.
std::size_t RegionPairHash::operator()(const RegionPair& pair) const noexcept {
    constexpr std::uint64_t GoldenRatio = 0x9e3779b97f4a7c15;
    const std::uint64_t h = reinterpret_cast<std::uintptr_t>(pair.first) + GoldenRatio;
    return h ^ ((h << 12) + (h >> 4) + GoldenRatio + reinterpret_cast<std::uintptr_t>(pair.second));
}

// ---- NormalVoting

NormalVoting NormalVoting::NewSeed(const Region& region) const {
    // The criterion serves as a prototype: the copy keeps the threshold and gets its own sums.
    NormalVoting seed = *this;
    seed.SeedRegion = &region;
    seed.SumOfNormals = region.GetSumOfNormals();
    seed.Normal = seed.SumOfNormals.Normalized();
    return seed;
}

// The score is the cosine itself. A NaN compares false and so isn't compatible.
CompatibilityScore NormalVoting::IsCompatible(const Triangle& t) const {
    const double cosine = Dot(t.GetNormal(1), Normal);
    return Judgement(*SeedRegion, cosine, cosine > Threshold);
}

// The sum is kept beside its unit vector, since unit vectors can't be added up without losing
// their weights. Each triangle taken shifts the normal by which the next ones are judged, so the
// order of growth affects the result.
void NormalVoting::Update(const Triangle& t) {
    SumOfNormals += t.GetNormal(0);
    Normal = SumOfNormals.Normalized();
}

// ---- BoundaryNormalVoting

namespace {

using BoundaryInfo = BoundaryNormalVoting::BoundaryInfo;

// A pair that isn't there throws. With operator[] a mere lookup would put an empty boundary into
// the map that all copies share.
const BoundaryInfo& Between(const BoundaryNormalVoting::BoundaryMap& map, const Region* a, const Region* b) {
    const auto found = map.find({a, b});
    if (found == map.end()) throw std::out_of_range("invalid hash_map<K, T> key");
    return found->second;
}

void Extend(BoundaryInfo& boundary, const BoundaryInfo& more) {
    boundary.SumOfNormals += more.SumOfNormals;
    boundary.Normal = boundary.SumOfNormals.Normalized();
    boundary.Length += more.Length;
}

}  // namespace

BoundaryNormalVoting::BoundaryNormalVoting(const RegionGrowing& growing, double cosine)
    : Threshold(cosine * cosine), Boundaries(std::make_shared<BoundaryMap>(BuildMap(growing.Regions))) {}

BoundaryNormalVoting::BoundaryMap BoundaryNormalVoting::BuildMap(const std::vector<Region>& regions) {
    BoundaryMap map;
    std::vector<const MeshVertex*> vertices;
    for (const Region& region : regions) {
        for (const auto& [neighbour, boundary] : region.Neighbors) {
            vertices.clear();
            for (const auto& [a, b] : boundary.Edges) vertices.insert(vertices.end(), {a, b});
            // Consecutive edges share a vertex: a-b and b-c give a, b, b, c. Sorting brings equal
            // ones together for std::unique, so that each vertex counts once in the sum.
            std::ranges::sort(vertices, {}, &MeshVertex::TableIndex);
            vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
            GVector3 sum;
            for (const MeshVertex* const v : vertices) sum += v->GetCompressedNormal();
            map[{&region, neighbour}] = {sum.Normalized(), sum, boundary.Length};
        }
    }
    return map;
}

BoundaryNormalVoting BoundaryNormalVoting::NewSeed(const Region& region) const {
    BoundaryNormalVoting seed = *this;
    seed.SeedRegion = &region;
    seed.SumOfNormals = region.GetSumOfNormals();
    seed.Normal = seed.SumOfNormals.Normalized();
    seed.BoundaryLength = 0.0;
    // The lengths come from the shared map and not from the region, because Update may have
    // extended them there.
    for (const auto& [neighbour, boundary] : region.Neighbors)
        seed.BoundaryLength += Between(*Boundaries, &region, neighbour).Length;
    return seed;
}

// Two regions match when their normals agree with each other and with the normal along the common
// boundary. The negated comparisons turn down NaN too. The regions must be neighbours, or the
// lookup throws once their normals agree.
CompatibilityScore BoundaryNormalVoting::IsCompatible(const BoundaryNormalVoting& other) const {
    const double betweenRegions = Dot(Normal, other.Normal);
    if (!(betweenRegions >= Threshold)) return {};
    const BoundaryInfo& boundary = Between(*Boundaries, SeedRegion, other.SeedRegion);
    const double toBoundary = std::min(Dot(Normal, boundary.Normal), Dot(other.Normal, boundary.Normal));
    if (!(toBoundary >= Threshold)) return {};

    // The score favours pairs that share much of the shorter boundary. With cosines of 0.95 to the
    // boundary and 0.9 between the regions, the agreement is 0.855; a common length of 3 against a
    // shorter total of 10 makes the score 0.2565. A total of 0 scores 0 instead of dividing.
    const double agreement = toBoundary * betweenRegions, shorter = std::min(BoundaryLength, other.BoundaryLength);
    return Judgement(*SeedRegion, shorter > 0.0 ? agreement * boundary.Length / shorter : 0.0, agreement > Threshold);
}

void BoundaryNormalVoting::Update(const BoundaryNormalVoting& other) {
    BoundaryMap& map = *Boundaries;
    SumOfNormals += other.SumOfNormals;
    Normal = SumOfNormals.Normalized();
    BoundaryLength += other.BoundaryLength - Between(map, SeedRegion, other.SeedRegion).Length;
    // The neighbours of the other region become neighbours of this one. Where both touched the
    // same region the boundaries are joined, and elsewhere operator[] starts a new entry. Both
    // directions are written, since later lookups may ask from either side. The entries of the
    // absorbed region stay in the map.
    for (const auto& [neighbour, boundary] : other.SeedRegion->Neighbors) {
        if (neighbour == SeedRegion) continue;
        Extend(map[{SeedRegion, neighbour}], Between(map, other.SeedRegion, neighbour));
        Extend(map[{neighbour, SeedRegion}], Between(map, neighbour, other.SeedRegion));
    }
}

// ---- SphereFitting and CylinderFitting

namespace {

// True when the fit is close enough to tell where the centre or the axis lies. Else the criterion stays as it was.
template <class Fitting, class Fit>
bool TakeCloseFit(Fitting& fitting, const GCloud& sample, const Fit& fit) {
    const auto fitted = fit(sample);
    // No fit, a loose one and a NaN deviation all end here, before the shape is touched. NewSeed
    // stores the result as IsValid, while Update ignores it and keeps its averages.
    if (!fitted || !(fitted->Deviation < fitting.Points.Closeness)) return false;
    fitting.Take(fitted->Feature);
    return true;
}

// Two tests: the shapes must lie closer than the larger tolerance, and the other region's samples
// must lie on the judge's shape. The second compares mean squares: with a closeness of 0.1 the
// limit is 0.2, so the mean square must be below 0.04. Without samples 0 < 0 fails, and nothing
// matches. A squared distance of 1 at a limit of 4 scores 0.75.
template <class Fitting>
CompatibilityScore JudgeByDistance(const Fitting& judge, const Fitting& other, double squaredDistance) {
    constexpr double Leniency = 2.0;  // a fit to a narrow strip is less exact beside it
    const double limit = std::max(judge.SquaredTolerance, other.SquaredTolerance);
    if (!judge.IsValid || !other.IsValid || !(squaredDistance < limit)) return {};
    double squares = 0.0;
    for (const GPointDouble& p : other.Points.Some) squares += judge.Deviation(p) * judge.Deviation(p);
    const double closeness = Leniency * std::max(judge.Points.Closeness, other.Points.Closeness);
    if (!(squares < closeness * closeness * double(other.Points.Some.size()))) return {};
    return Judgement(*judge.SeedRegion, 1.0 - squaredDistance / limit, true);
}

// Their covariance.
Matrix3x3 SpreadOf(const CovarianceAccumulator& normals) {
    // Dividing by the weight gives mean squares, which can be compared between regions of
    // different size. The weight must be above 0, which the callers see to.
    auto moments = normals.GetScatterMatrix();
    for (double& moment : moments) moment /= normals.TotalWeight;
    return SymmetricMatrixOf(moments);
}

double SquareBetween(const GPointDouble& a, const GPointDouble& b) { return (a - b).SquareLength(); }

constexpr std::size_t Few = 30;  // from each region

std::vector<GPointDouble> EachNth(const GCloud& sample, std::size_t aboutCount) {
    std::vector<GPointDouble> points;
    // The step is large enough that no more than aboutCount points remain: 100 samples for 30 give
    // a step of 4 and 25 points, and 29 samples are all kept. aboutCount must not be 0.
    const std::size_t step = 1 + sample.GetNumber() / aboutCount;
    std::size_t i = 0;
    for (const GPointDouble& p : Data::Cloud::CloudRange(sample, Data::Cloud::Component::Coordinate()))
        if (i++ % step == 0) points.push_back(p);
    return points;
}

GCloud AsCloud(const std::vector<GPointDouble>& points) {
    PointCloud cloud;
    for (const GPointDouble& p : points) cloud.AddPoint(p);
    return cloud.Convert();
}

}  // namespace

// Sets Closeness and Some, and returns the denser sample for the first fit. With a size of 100 and
// a tolerance of 2 the step is max(1, 0.2) = 1, and Closeness 0.1. An area of 400 allows steps
// from 0.63 to 2, so 1 stays. Closeness follows the step before it is clamped.
GCloud FittedPoints::SampleFrom(const Region& region, double squaredTolerance) {
    constexpr double StepBySize = 0.01, StepByTolerance = 0.1;  // the larger one: no more points than can matter
    constexpr double CloseByStep = 0.1;                         // of the step between samples
    constexpr std::size_t EnoughToFit = 1000;                   // about: dense vertices are thinned out
    constexpr std::size_t LeastToFit = 100;                     // on a facet of a small bore in a large part
    const double step =
        std::max(StepBySize * region.BoundingBox.GetMaxDimension(), StepByTolerance * std::sqrt(squaredTolerance));
    Closeness = CloseByStep * step;
    double area = 0.0;
    for (const Triangle* const t : region.Triangles) area += t->GetArea();
    const double finest = std::sqrt(area / double(EnoughToFit)), widest = std::sqrt(area / double(LeastToFit));
    const GCloud sample = region.Sample(std::clamp(step, finest, widest), Patches, OnlyForStop);
    Some = EachNth(sample, Few);
    return AsCloud(EachNth(sample, EnoughToFit));
}

void FittedPoints::Add(const FittedPoints& other) {
    constexpr std::size_t Enough = 300;  // of all regions together; beyond, every other sample goes
    Closeness = std::max(Closeness, other.Closeness);
    Some.insert(Some.end(), other.Some.begin(), other.Some.end());
    if (Some.size() <= Enough) return;
    // Thinning works in place, because the source index 2i is never behind the target i. From 301
    // points those at 0, 2 to 300 remain, which is 151, hence the rounding up.
    for (std::size_t i = 0; 2 * i < Some.size(); ++i) Some[i] = Some[2 * i];
    Some.resize((Some.size() + 1) / 2);
}

SphereFitting SphereFitting::NewSeed(const Region& region) const {
    SphereFitting seed = *this;
    seed.SeedRegion = &region;
    // SampleFrom is an argument, so it has set Closeness by the time TakeCloseFit compares with
    // it.
    seed.IsValid = TakeCloseFit(seed, seed.Points.SampleFrom(region, SquaredTolerance), FitSphere);
    return seed;
}

CompatibilityScore SphereFitting::IsCompatible(const SphereFitting& other) const {
    return JudgeByDistance(*this, other, SquareBetween(Center, other.Center));
}

// The averages come first as a fallback: they stay when the fit to the joined samples isn't close
// enough. Otherwise the fit replaces them.
void SphereFitting::Update(const SphereFitting& other) {
    Center = (Center + other.Center) * 0.5;
    Radius = (Radius + other.Radius) * 0.5;
    Points.Add(other.Points);
    TakeCloseFit(*this, AsCloud(Points.Some), FitSphere);
}

void SphereFitting::Take(const Data::Feature::FSphere& sphere) {
    Center = sphere.Center;
    Radius = sphere.Radius;
}

// Signed: positive outside the sphere, negative inside. JudgeByDistance squares it.
double SphereFitting::Deviation(const GPointDouble& p) const { return (p - Center).Length() - Radius; }

CylinderFitting CylinderFitting::NewSeed(const Region& region) const {
    CylinderFitting seed = *this;
    seed.SeedRegion = &region;
    seed.IsValid = TakeCloseFit(seed, seed.Points.SampleFrom(region, SquaredTolerance), FitCylinder);
    return seed;
}

CompatibilityScore CylinderFitting::IsCompatible(const CylinderFitting& other) const {
    // A fitted axis may run either way, so each end is compared with both ends of the other. The
    // direction of the axes isn't tested here; samples that lie off the judge's cylinder rule out
    // a crossing one.
    const double nearest = std::min({SquareBetween(AxisStart, other.AxisStart), SquareBetween(AxisStart, other.AxisEnd),
                                     SquareBetween(AxisEnd, other.AxisStart), SquareBetween(AxisEnd, other.AxisEnd)});
    return JudgeByDistance(*this, other, nearest);
}

void CylinderFitting::Update(const CylinderFitting& other) {
    // Ends are averaged with their counterparts. If this axis runs from 0 to 10 and the other from
    // 9 to 1, the starts are 9 apart and the other's end is nearer, so the ends are swapped: 0.5
    // to 9.5. Unswapped, the axis would shrink to 4.5 to 5.5.
    const bool runsAlike = SquareBetween(AxisStart, other.AxisEnd) > SquareBetween(AxisStart, other.AxisStart);
    AxisStart = (AxisStart + (runsAlike ? other.AxisStart : other.AxisEnd)) * 0.5;
    AxisEnd = (AxisEnd + (runsAlike ? other.AxisEnd : other.AxisStart)) * 0.5;
    Radius = (Radius + other.Radius) * 0.5;
    Points.Add(other.Points);
    TakeCloseFit(*this, AsCloud(Points.Some), FitCylinder);
}

void CylinderFitting::Take(const Data::Feature::FCylinder& cylinder) {
    AxisStart = cylinder.Center;
    AxisEnd = cylinder.Center + cylinder.Length * cylinder.Normal;
    Radius = cylinder.Radius;
}

double CylinderFitting::Deviation(const GPointDouble& p) const {
    // The cross product with the unit axis gives the distance from the endless line, so a patch
    // farther along the same bore still fits.
    return Cross(p - AxisStart, (AxisEnd - AxisStart).Normalized()).Length() - Radius;
}

// ---- ConeFitting

namespace {

// The planes that touch a cone all pass through its tip, so for each normal n with height h, the
// tip solves n * tip = h. The sums are the normal equations of that, weighted by area, and TipMiss
// is the mean square of what remains. The tip is relative to Origin.
void UpdateMisfits(ConeFitting& cone) {
    const double area = cone.Normals.TotalWeight;
    if (!(area > 0.0)) return;
    // The tip by least squares. Where the normals leave it free, it stays near the origin.
    const double hold = 1e-9 * area;
    // A flat region has normals in one direction only, and the equations would be singular without
    // the small addition to the diagonal.
    const auto [xx, xy, xz, yy, yz, zz] = cone.Normals.SecondMoments;
    GVector3 tip;
    Matrix3x3::Solve3Equations({xx + hold, xy, xz, xy, yy + hold, yz, xz, yz, zz + hold}, cone.HeightsAlongNormals,
                               tip);
    cone.TipMiss = std::max(cone.SquareHeights - Dot(cone.HeightsAlongNormals, tip), 0.0) / area;
    // The normals of a cone make one angle with its axis, so they don't vary along it, and the
    // least eigenvalue is near 0. Rounding may push it below, hence the bound.
    cone.Tilt = std::max(ComputeSymmetricEigenValues(SpreadOf(cone.Normals))[2], 0.0);
}

bool IsBentOneWay(const ConeFitting& strip) {
    // Noise turns the normals of a plane all ways alike, and a few strays may have joined it.
    constexpr double LeastRatio = 4.0, WideBend = 0.05;            // of mean squares
    constexpr double NearlyFlat = 0.996, LargestFlatShare = 0.75;  // a cosine, for 5 degrees; by area
    const auto [largest, middle, least] = ComputeSymmetricEigenValues(SpreadOf(strip.Normals));
    // The second condition is for a bend that goes far round: a full cylinder has variances 0.5,
    // 0.5 and 0, which fails the ratio but is far above WideBend.
    if (!(largest > LeastRatio * middle || middle > WideBend)) return false;
    const GVector3 mean = strip.Normals.Sum.Normalized();
    double flat = 0.0;
    for (const Triangle* const t : strip.SeedRegion->Triangles)
        if (Dot(t->GetNormal(1), mean) > NearlyFlat) flat += t->GetArea();
    return flat < LargestFlatShare * strip.Normals.TotalWeight;
}

}  // namespace

// All seeds measure heights from the same origin. Without that, the sums of two regions couldn't
// be added.
ConeFitting::ConeFitting(const RegionGrowing& growing, double distance)
    : SquaredTolerance(distance * distance),
      Origin(Data::Surface::BoxOfTriangles(growing.Mesh->Convert()).GetCenter()) {}

ConeFitting ConeFitting::NewSeed(const Region& region) const {
    ConeFitting seed = *this;
    seed.SeedRegion = &region;
    for (const Triangle* const t : region.Triangles) {
        const GVector3 normal = t->GetNormal(1);
        // Any corner would do: the normal is perpendicular to the triangle, so its corners have
        // the same height.
        const double area = t->GetArea(), height = Dot(normal, t->Corner(0) - Origin);
        seed.Normals.AddOffset(normal, area);
        seed.HeightsAlongNormals += area * height * normal;
        seed.SquareHeights += area * height * height;
    }
    UpdateMisfits(seed);
    // Needs SeedRegion and the finished sums. Update doesn't revise IsBent, so a grown region
    // keeps the verdict on its seed.
    seed.IsBent = seed.Normals.TotalWeight > 0.0 && IsBentOneWay(seed);
    seed.Points.Some = EachNth(region.Sample(0.0, nullptr, Points.OnlyForStop), Few);
    return seed;
}

CompatibilityScore ConeFitting::IsCompatible(const ConeFitting& other) const {
    // The region of larger area decides, and on a tie this one: a flat region can't start a cone
    // by way of a small bent neighbour.
    if (!(Normals.TotalWeight < other.Normals.TotalWeight ? other : *this).IsBent) return {};
    // In squares. On a noisy mesh each normal errs, and a narrow strip always finds a tip that suits it.
    constexpr double LargestTilt = 0.05 * 0.05, StripsFavour = 4.0;
    constexpr double CloseByTolerance = 0.01;  // how close a fit must be, as a part of the tolerance
    // The merge is tried on a copy, so neither region changes if it is turned down.
    ConeFitting both = *this;
    both.Update(other);
    const double closeness = CloseByTolerance * std::sqrt(SquaredTolerance);
    // With a tolerance of 1, closeness is 0.01; a larger TipMiss of 0.0002 makes the limit 0.0001
    // + 0.0008 = 0.0009. If the union misses by 0.00045, that is a ratio of 0.5, and with a
    // smaller one for the tilt the score is 0.5.
    const double tipLimit = closeness * closeness + StripsFavour * std::max(TipMiss, other.TipMiss);
    const double tiltLimit = LargestTilt + std::max(Tilt, other.Tilt);
    const double worst = std::max(both.TipMiss / tipLimit, both.Tilt / tiltLimit);
    if (!(worst < 1.0)) return {};

    // The sums have passed, so the costlier fit is worth making. It gets the direction in which
    // the normals vary least as the axis, and must come close to the joined samples.
    const Matrix3x3 spread = SpreadOf(both.Normals);
    const GVector3 axis = ComputeSymmetricEigenVector(spread, ComputeSymmetricEigenValues(spread)[2]);
    const auto fitted = FitCone(AsCloud(both.Points.Some), axis, 0);
    if (!fitted || !(fitted->Deviation < closeness)) return {};
    return Judgement(*SeedRegion, 1.0 - worst, true);
}

// The sums simply add up, so no triangle is visited again. The misfits don't, and are worked out
// anew at the end, from the joined sums.
void ConeFitting::Update(const ConeFitting& other) {
    Points.Add(other.Points);
    Normals += other.Normals;
    HeightsAlongNormals += other.HeightsAlongNormals;
    SquareHeights += other.SquareHeights;
    UpdateMisfits(*this);
}

}  // namespace kyl::Algo::Segmentation::Details

// A region is recognised by least squares fits to its vertices. The simplest shape comes first, and the first that is
// close enough wins: a plane is also close to a huge cylinder.
#include <algorithm>
#include <iterator>
#include <unordered_set>

#include "kyl/algo/extraction/shape/Facing_internal.h"
#include "kyl/algo/segmentation/mesh/RegionGrowing_internal.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Segmentation::Details {

using namespace Data::Feature;
using Data::Primitive::TriangleUtils;

GCloud Region::Sample(double step, const Data::Surface::Mesh* patches, const Thermometer* onlyForStop) const {
    PointCloud points;
    std::unordered_set<const MeshVertex*> met;
    met.reserve(Triangles.size());
    for (const Triangle* const t : Triangles) {
        ThrowIfStopped(onlyForStop);
        for (const MeshVertex* const v : t->Vertex)
            if (met.insert(v).second) points.AddPoint(v->Position);
        const Triangle& patch = patches ? patches->GetTriangle(t->TableIndex) : *t;
        if (step > 0.0) TriangleUtils::Sample(patch, step, points, TriangleUtils::OnSmoothPatch, 0.0);
    }
    return points.Convert();
}

// ---- The fits

namespace {

constexpr unsigned NothingKept = 0;  // the flags of a fit

// So many points may stray, such as those of small regions that were handed over.
unsigned RejectCountOf(const GCloud& sample) { return unsigned(sample.GetNumber() / 10); }

std::optional<Fitted<FPlane>> FitPlane(const GCloud& sample) {
    GPointDouble point;
    GVector3 normal;
    double largest = 0.0, deviation = 0.0;
    if (sample.BestPlane(RejectCountOf(sample), point, normal, largest, deviation, nullptr, nullptr, nullptr,
                         NothingKept, nullptr) != 0)
        return std::nullopt;
    return Fitted{FPlane(point, normal), deviation};
}

// All normals of a cone stand at one angle to its axis, so they spread least along it.
GVector3 FindConeAxis(const std::vector<const Triangle*>& triangles) {
    GVector3 sum;
    double area = 0.0;
    for (const Triangle* const t : triangles) sum += t->GetNormal(0), area += 2.0 * t->GetArea();
    const GVector3 mean = area > 0.0 ? sum / area : GVector3();
    CovarianceAccumulator spread;
    for (const Triangle* const t : triangles) spread.AddOffset(t->GetNormal(1) - mean, t->GetArea());
    return DirectionOfLeastSpread(SymmetricMatrixOf(spread.SecondMoments));
}

// Few triangles may tell a wrong axis.
std::optional<Fitted<FCone>> FitConeByNormals(const GCloud& sample, const std::vector<const Triangle*>& triangles) {
    constexpr std::size_t FewPoints = 50;  // in a sample: a wrong axis may be why no cone suits them
    const unsigned rejectCount = RejectCountOf(sample);
    const auto fitted = FitCone(sample, FindConeAxis(triangles), rejectCount);
    return fitted || sample.GetNumber() >= FewPoints ? fitted : FitCone(sample, {}, rejectCount);
}

}  // namespace

std::optional<Fitted<FSphere>> FitSphere(const GCloud& sample) {
    GPointDouble centre;
    double radius = 0.0, deviation = 0.0;
    if (BestSphereOf(sample, centre, radius, {.RmsDeviation = &deviation}, {.Count = RejectCountOf(sample)}) != 0)
        return std::nullopt;
    return Fitted{FSphere(centre, radius), deviation};
}

std::optional<Fitted<FCylinder>> FitCylinder(const GCloud& sample) {
    GPointDouble start, end;
    double radius = 0.0, deviation = 0.0;
    if (BestCylinderOf(sample, start, end, radius, {.RmsDeviation = &deviation}, {.Count = RejectCountOf(sample)}) != 0)
        return std::nullopt;
    return Fitted{FCylinder(start, (end - start).Normalized(), radius, (end - start).Length()), deviation};
}

std::optional<Fitted<FCone>> FitCone(const GCloud& sample, const GVector3& start, unsigned rejectCount) {
    Data::Cloud::BestCone best{.Axis = start};
    if (Data::Cloud::FitCone(sample, best, {}, {.Count = rejectCount}) != 0) return std::nullopt;
    FCone cone(best.NarrowEnd, best.HalfAngle, best.Axis, best.Radius, best.Length);
    if (cone.TopRadius > cone.BaseRadius) cone.Reverse();
    return Fitted{cone, best.Deviation};
}

// ---- Classification

namespace {

// For planes: the corners of the triangles, each as often as these have area. A flat wall takes in the first strips of
// the fillets beside it, which have hardly an area, but most of the vertices.
GCloud SampleByArea(const Region& region) {
    // Each share of the area gives the corners of the triangle in which its middle lies. Even triangles get one each.
    constexpr std::size_t FewestShares = 100;
    const double shares = double(std::max(FewestShares, region.Triangles.size()));
    double area = 0.0, passed = 0.0;
    for (const Triangle* const t : region.Triangles) area += t->GetArea();
    PointCloud points;
    double share = 0.0;
    for (const Triangle* const t : region.Triangles) {
        passed += t->GetArea();
        for (; (share + 0.5) * area < shares * passed; ++share)
            for (const MeshVertex* const v : t->Vertex) points.AddPoint(v->Position);
    }
    return points.Convert();
}

// For round shapes, whose length counts, too: all vertices but those of tiny triangles.
GCloud SampleWithoutTiny(const Region& region) {
    constexpr double Tiny = 0.15;  // of the mean area; so all of them together are less than that part of the region
    double area = 0.0;
    for (const Triangle* const t : region.Triangles) area += t->GetArea();
    const double least = Tiny * area / double(region.Triangles.size());
    Region rest;
    std::ranges::copy_if(region.Triangles, std::back_inserter(rest.Triangles),
                         [&](const Triangle* t) { return t->GetArea() >= least; });
    return rest.Sample(0.0);
}

void ClassifyRegion(Region& region, double tolerance, FeatureExtraction wanted) {
    const GCloud sample = SampleWithoutTiny(region);
    const auto isRecognised = [&](FeatureExtraction kind, FeatureType type, const auto& fit) {
        if (!HasAny(wanted, kind)) return false;
        const auto fitted = fit(sample);
        if (!fitted || !(fitted->Deviation < tolerance)) return false;
        if constexpr (requires { Extraction::LieAlong(region.Triangles, fitted->Feature); }) {
            if (!Extraction::LieAlong(region.Triangles, fitted->Feature)) return false;
        }
        region.Type = type;
        region.Feature = fitted->Feature;
        return true;
    };

    region.Type = FeatureType::None;
    if (isRecognised(FeatureExtraction::Plane, FeatureType::Plane,
                     [&](const GCloud&) { return FitPlane(SampleByArea(region)); })) {
        FPlane& plane = std::get<FPlane>(region.Feature);
        if (Dot(plane.Normal, region.GetSumOfNormals()) < 0.0) plane.SetNormalDir(-plane.Normal);
        plane.OptimizeOrientation(region.Sample(0.0));
        return;
    }
    if (isRecognised(FeatureExtraction::Cylinder, FeatureType::Cylinder, FitCylinder)) return;
    if (isRecognised(FeatureExtraction::Sphere, FeatureType::Sphere, FitSphere)) return;
    isRecognised(FeatureExtraction::Cone, FeatureType::Cone,
                 [&](const GCloud& points) { return FitConeByNormals(points, region.Triangles); });
}

}  // namespace

void RegionGrowing::Classify(double tolerance, FeatureExtraction wanted, Thermometer* progress) {
    using namespace Multithread::TBBHelper;
    ParallelForEach(
        MakeBlockedRange(Regions, FitGrain), [&](Region& region) { ClassifyRegion(region, tolerance, wanted); },
        progress);
}

}  // namespace kyl::Algo::Segmentation::Details

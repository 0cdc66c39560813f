// The triangles right at a seed are too flat to tell a sphere. So the first fit takes a ring around each seed, however
// far out, where the surface has turned enough; then region growing and refitting take turns.
#include "kyl/algo/extraction/shape/ExtractSphereFromMesh.h"

#include "kyl/algo/extraction/shape/Facing_internal.h"
#include "kyl/algo/extraction/shape/Fits_internal.h"
#include "kyl/algo/extraction/shape/MeshRegion_internal.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Extraction {
namespace {

using Input = ExtractSphereFromMesh::Input;
using Output = ExtractSphereFromMesh::Output;
using ExitCode = ExtractSphereFromMesh::ExitCode;

// Walks outwards from the seed, breadth first, and hands the grower the triangles whose normals
// lean between the two rims. The nearly parallel ones inside the inner rim carry the walk on but
// aren't taken; on a flat face the walk therefore takes nothing. The count is tested between
// walked triangles, not between neighbours, so a ring may end slightly above 20.
void TakeSeedRing(const Triangle& seed, RegionGrower& grower) {
    constexpr int EnoughTriangles = 20;                                 // for a first fit
    constexpr double CosineOfInnerRim = 0.97, CosineOfOuterRim = 0.57;  // 14 and 55 degrees from the seed's normal
    const GVector3 seedNormal = seed.GetNormal(1);
    std::vector<const Triangle*> walked{&seed};
    int taken = 0;
    // By index, because the loop appends to the list that it walks, and that may move its
    // elements.
    for (std::size_t next = 0; next < walked.size() && taken < EnoughTriangles; ++next) {
        for (Triangle* const beside : walked[next]->Neighbor) {
            if (!grower.Visit(beside)) continue;
            const double cosine = Dot(seedNormal, std::as_const(*beside).GetNormal(1));
            // Such a triangle isn't walked from either, so the ring doesn't spread over a sharp
            // edge to whatever lies behind it.
            if (cosine < CosineOfOuterRim) continue;
            walked.push_back(beside);
            if (cosine >= CosineOfInnerRim) continue;
            grower.Take(*beside);
            ++taken;
        }
    }
}

// Checks the input, gathers seeds and rings, lets growth and fitting alternate, and judges the
// sphere before filling the optional outputs. Each refusal returns a fresh Output, so no
// half-finished sphere or deviation gets out with an error code.
Result<Output, ExitCode> Run(const Input& iParam) {
    DebugTool::Dump().Mesh("ExtractSphereFromMesh_Mesh", iParam.Mesh);
    GPointDouble centre = iParam.Center.value_or(GPointDouble());
    double radius = iParam.Radius.value_or(0.0);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.SeedPoints.empty()) return {{}, ExitCode::NoSeedPoints};
    if (radius < 0.0) return {{}, ExitCode::NegativeRadius};
    if (!centre.IsValid()) return {{}, ExitCode::InvalidCenter};

    const std::vector<Triangle*> seeds = TrianglesUnder(iParam.Mesh, iParam.SeedPoints);
    RegionGrower grower(iParam.Mesh);
    // The seeds themselves count as part of the region. Three seeds on a flat face thus pass the
    // size check below and are refused later, by the fit.
    grower.Start(seeds);
    for (const Triangle* const seed : seeds) TakeSeedRing(*seed, grower);
    if (grower.Region().Triangles.size() < 2) return {{}, ExitCode::SeedRegionTooSmall};

    Output output;
    // What counts is whether a value was given, not what it is; without one, the zero above is
    // just a start for the fit.
    const unsigned flags =
        (iParam.Radius ? GCloud::SphereFit::KeepRadius : 0u) | (iParam.Center ? GCloud::SphereFit::KeepCentre : 0u);
    const double tolerance = ToleranceOrAccuracy(iParam.Tolerance);
    // Each fit overwrites centre and radius, which isOn reads, so the next growth tests against
    // the newest sphere. The deviations go straight into the output and end up as those of the
    // last fit.
    const auto fit = [&](const GCloud& points) {
        return BestSphereOf(points, centre, radius,
                            {.Flags = flags,
                             .MaxDeviation = &output.DistWorstPoint,
                             .RmsDeviation = &output.StandardDeviation}) == GCloud::FitResult::Done;
    };
    const auto isOn = [&](const GPointDouble& p) { return std::abs((p - centre).Length() - radius) < tolerance; };
    std::optional<SettledRegion> region = GrowAndRefit(grower, seeds, {fit, isOn, 100}, iParam.Thermo);
    if (!region) return {{}, ExitCode::FitFailed};
    output.Sphere.Init(centre, radius);
    // Only a tolerance that the caller gave can refuse here. With 0, the growth still uses the
    // absolute accuracy, but a larger standard deviation is let through.
    if (iParam.Tolerance > 0.0 && output.StandardDeviation > tolerance) return {{}, ExitCode::FitFailed};
    // Must come before the triangles are moved into the output.
    if (!LieAlong(region->Fitted.Triangles, output.Sphere)) return {{}, ExitCode::FitFailed};

    if (iParam.WithTriangles) output.Triangles = std::move(region->Fitted.Triangles);
    // With fewer than four points the cloud stays empty, and the result is still a success.
    if (iParam.WithExtractedCloud && region->LastPoints.size() >= 4) {
        output.ExtractedCloud = LocalCloudOf(region->LastPoints);
        StoreDeviations(output.ExtractedCloud.Convert(), output.Sphere);
    }
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractSphereFromMesh::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.SeedPoints);
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam);
}

}  // namespace kyl::Algo::Extraction

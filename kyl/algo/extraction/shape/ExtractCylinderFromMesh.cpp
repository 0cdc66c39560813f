// A small smooth patch at each seed gives the first cylinder; then region growing and refitting take turns.
#include "kyl/algo/extraction/shape/ExtractCylinderFromMesh.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kyl/algo/extraction/shape/CylinderFit_internal.h"
#include "kyl/algo/extraction/shape/Facing_internal.h"
#include "kyl/algo/extraction/shape/Fits_internal.h"
#include "kyl/algo/extraction/shape/MeshRegion_internal.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Extraction {
namespace {

using Input = ExtractCylinderFromMesh::Input;
using Output = ExtractCylinderFromMesh::Output;
using ExitCode = ExtractCylinderFromMesh::ExitCode;
using Mode = ExtractCylinderFromMesh::ConstraintMode;
using Flag = GCloud::CylinderFit;

unsigned FlagOf(Mode mode, unsigned keep, unsigned from) {
    return mode == Mode::Fixed ? keep : mode == Mode::Approximate ? from : 0;
}

void TakeSeedPatch(const Triangle& seed, RegionGrower& grower) {
    // Of the patch that a first fit takes: two facets to each side, where these run from end to end. A larger one would
    // reach into the flat faces beside a rounded edge.
    constexpr std::size_t MostTriangles = 8;
    constexpr double LeastCosineToSeed = 0.7;      // 45 degrees around the axis are enough
    constexpr double LeastCosineAcrossEdge = 0.9;  // beyond 26 degrees it is a sharp edge
    const GVector3 seedNormal = seed.GetNormal(1);
    std::vector<const Triangle*> patch{&seed};
    for (std::size_t next = 0; next < patch.size(); ++next) {
        const GVector3 normal = patch[next]->GetNormal(1);
        if (Dot(seedNormal, normal) < LeastCosineToSeed) return;
        for (Triangle* const beside : patch[next]->Neighbor) {
            if (!grower.Visit(beside) || patch.size() == MostTriangles) continue;
            if (Dot(normal, std::as_const(*beside).GetNormal(1)) <= LeastCosineAcrossEdge) continue;
            patch.push_back(beside);
            grower.Take(*beside);
        }
    }
}

// To which the normals stand across. The corners of a low arc also lie nearly on a cylinder that runs along it.
GVector3 AxisOf(const std::vector<Triangle*>& patch) {
    CovarianceAccumulator normals;
    for (const Triangle* const t : patch) normals.AddOffset(t->GetNormal(1), t->GetArea());
    return Math::Algebra::DirectionOfLeastSpread(SymmetricMatrixOf(normals.SecondMoments));
}

Result<Output, ExitCode> Run(const Input& iParam) {
    const unsigned pointFlag = FlagOf(iParam.PointMode, Flag::KeepPoint, Flag::FromPoint),
                   axisFlag = FlagOf(iParam.AxisMode, Flag::KeepDirection, Flag::FromDirection),
                   radiusFlag = FlagOf(iParam.RadiusMode, Flag::KeepRadius, Flag::FromRadius);
    if (pointFlag && !iParam.FirstPoint) return {{}, ExitCode::MissingFirstPoint};
    if (axisFlag && !(iParam.FirstPoint && iParam.SecondPoint)) return {{}, ExitCode::MissingAxisPoints};
    if (radiusFlag && iParam.Radius == 0.0) return {{}, ExitCode::ZeroRadius};

    const std::vector<Triangle*> seeds = TrianglesUnder(iParam.Mesh, iParam.SeedPoints);
    RegionGrower grower(iParam.Mesh);
    grower.Start(seeds);
    for (const Triangle* const seed : seeds) TakeSeedPatch(*seed, grower);
    if (grower.Region().Triangles.size() < 2) return {{}, ExitCode::SeedRegionTooSmall};

    const unsigned flags = pointFlag | axisFlag | radiusFlag;
    const double tolerance = iParam.Tolerance > 0.0 ? iParam.Tolerance : Math::Utility::s_AbsoluteAccuracy;
    const GPointDouble first = iParam.FirstPoint.value_or(seeds[0]->Corner(0));
    RefittedCylinder cylinder(first, axisFlag ? *iParam.SecondPoint : first + AxisOf(grower.Region().Triangles),
                              iParam.Radius);
    unsigned fromNormals = Flag::FromDirection;  // only at first: those of a few noisy triangles may mislead
    // All corners of a flat end lie on the cylinder, too. But a triangle of the wall stands within 60 degrees of its
    // spoke, even if that wall is rough.
    const auto isOfWall = [&](const Triangle& t) {
        constexpr double LeastCosine = 0.5;
        const GVector3 normal = t.GetNormal(0), spoke = cylinder.SpokeTo(Data::Primitive::CenterOf(t));
        return std::abs(Dot(normal, spoke)) >= LeastCosine * cylinder.Radius * normal.Length();
    };
    const RefittedShape shape{
        .Fit = [&](const GCloud& points) { return cylinder.Fit(points, flags | std::exchange(fromNormals, 0u)); },
        .IsOn = [&](const GPointDouble& p) { return std::abs(cylinder.Deviation(p)) < tolerance; },
        .MostRefits = 10,
        .KeepsFirstRegion = true,
        .MayEnter = isOfWall};
    std::optional<SettledRegion> region = GrowAndRefit(grower, seeds, shape, iParam.Thermo);
    if (!region) return {{}, ExitCode::FitFailed};
    GCloud vertices = LocalCloudOf(region->Fitted.Points);
    if (!cylinder.IsToldBy(vertices, flags)) return {{}, ExitCode::FitFailed};
    if (iParam.Tolerance > 0.0 && cylinder.StandardDeviation > tolerance) return {{}, ExitCode::FitFailed};
    if (std::ranges::none_of(seeds, [&](const Triangle* t) { return isOfWall(*t); })) return {{}, ExitCode::FitFailed};
    if (!LieAlong(region->Fitted.Triangles, cylinder.AsFeature())) return {{}, ExitCode::FitFailed};

    Output output;
    output.DistWorstPoint = cylinder.DistWorstPoint;
    output.StandardDeviation = cylinder.StandardDeviation;
    output.Cylinder = cylinder.AsFeature();
    if (iParam.WithExtractedCloud) {
        StoreDeviations(vertices, output.Cylinder);
        output.ExtractedCloud = std::move(vertices);
    }
    if (iParam.WithCylinderMultiline) output.CylinderMultiline = cylinder.Drawing;
    if (iParam.WithTriangles) output.Triangles = std::move(region->Fitted.Triangles);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractCylinderFromMesh::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam);
}

}  // namespace kyl::Algo::Extraction

// Cuts the points of a feature out of a scan: across the sheet by shapes around the nominal one, and along its normal
// between two levels. The selections share the scan's points, with their normals and scanning directions.
#include <algorithm>
#include <array>

#include "kyl/algo/approximation/PolynomialFit.h"
#include "kyl/algo/segmentation/cloud/CloudSeparateWithBoundingBox.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/selection/shape/SelAutomotiveFeatureSurfacePnt.h"

namespace kyl::Data::Feature::QZMM {

using Steps = ProcessingSpecificities;

// ---- By shapes

void Steps::ExtractSubCloudInShape(const InputParameter& params, const PointCloud& cloud, const GFeature& shape,
                                   PointCloud* inside, PointCloud* outside) {
    // Either side may be null. The one nobody asked for goes on as null, so one call serves for
    // cutting out, for cutting away and for both at once.
    SplitByShape(cloud.Convert(), shape,
                 {.Inside = inside ? &inside->Convert() : nullptr, .Outside = outside ? &outside->Convert() : nullptr});
    if (inside) {
        LogDetail(params, "points inside the shape: {} points", inside->GetPointCount());
        DumpOf(params).Cloud("InsideShapePoints", *inside);
    }
    // Only the outside is required to hold points. An empty inside is returned as it is, and
    // ExtractSubCloudBetweenTwoShapes looks for that itself.
    if (!outside) return;
    LogDetail(params, "points outside the shape: {} points", outside->GetPointCount());
    if (outside->IsEmpty())
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EVALUATE_RINGBAND_POINTS, "no points found outside the shape");
}

// Cuts twice: first everything within the bigger shape, then that result by the smaller one, so
// that what lies outside the second cut is the ring. The ring returned is never empty, since
// ExtractSubCloudInShape throws when nothing is left outside.
PointCloud Steps::ExtractSubCloudBetweenTwoShapes(const InputParameter& params, const PointCloud& cloud,
                                                  const GFeature& smallShape, const GFeature& bigShape,
                                                  bool keepInnerPoints, PointCloud* innerPoints) {
    PointCloud inBigShape = innerPoints && !keepInnerPoints ? *innerPoints : PointCloud();
    PointCloud* const inSmallShape = keepInnerPoints ? innerPoints : nullptr;
    PointCloud ringBand;
    LogDetail(params, "extract points in the bigger shape");
    ExtractSubCloudInShape(params, cloud, bigShape, &inBigShape, nullptr);
    LogDetail(params, "extract points in the ring band (meaning between the bigger and smaller shapes)");
    ExtractSubCloudInShape(params, inBigShape, smallShape, inSmallShape, &ringBand);
    DumpOf(params).Cloud("RingBand", ringBand);
    if (!inSmallShape) return ringBand;

    LogDetail(params, "extract points in the smaller shape");
    LogDetail(params, "points inside the smaller shapes: {} points", inSmallShape->GetPointCount());
    DumpOf(params).Cloud("InsideSmallerShapePoints", *inSmallShape);
    if (inSmallShape->IsEmpty()) {
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EVALUATE_RINGBAND_POINTS,
                               "no points found inside the smaller shape");
    }
    return ringBand;
}

// Unlike the ring band, the surrounding points include those within the smaller shape, because
// both cuts start from the whole cloud. Neither result is tested for being empty, which is left to
// the caller.
PointCloud Steps::ExtractSubCloudInShapeAndSurrounding(const InputParameter& params, const PointCloud& cloud,
                                                       const GFeature& smallShape, const GFeature& bigShape, bool,
                                                       PointCloud* surroundingPoints) {
    LogStep(params, ExtractingOnTop);
    if (surroundingPoints) {
        LogDetail(params, "extract points in the bigger shape");
        ExtractSubCloudInShape(params, cloud, bigShape, surroundingPoints, nullptr);
    }
    LogDetail(params, "extract points in the smaller shape");
    PointCloud inside;
    ExtractSubCloudInShape(params, cloud, smallShape, &inside, nullptr);
    return inside;
}

// ---- Between two levels

namespace {

// Gives the two levels along the normal, in no dependable order: 1 and 3 come back as they are, as
// -3 and -1 with the inversion parameter set, as -1 and -3 with invert, and as 3 and 1 with both.
// Callers must be ready for either one to be the lower.
std::array<double, 2> ReadLevels(const InputParameter& params, bool invert, InputParameterId first,
                                 InputParameterId second, InputParameterId inversion) {
    std::array levels = {params.GetDoubleValue(first), params.GetDoubleValue(second)};
    // The inversion is read for this one id only; another id leaves the levels alone. Negating
    // alone would put the higher level first, so the two change places as well.
    if (inversion == QZ_COMPUTATION_STRATEGY_INVDIRECTION_OFFSET && params.GetBooleanValue(inversion))
        levels = {-levels[1], -levels[0]};
    return invert ? std::array{-levels[0], -levels[1]} : levels;
}

// Two opposite corners, in the plane's frame, of what the selection may cover: the shape's box, or for a flat shape
// the whole plane.
std::array<GPointDouble, 2> Footprint(const InputParameter& params, const GFeature& shape, const FPlane& plane,
                                      const Matrix3x4& toFrame) {
    const std::unique_ptr<GFeature> moved(static_cast<GFeature*>((shape.IsPlanar() ? plane : shape).GetCopy()));
    if (!moved) throw std::bad_alloc();
    *moved *= toFrame;
    GPointDouble low, high;
    moved->GetBoundingBox(low, high);
    if (shape.IsPlanar()) {
        DumpPoint(params, "lowerSmallerShapePoint", low, {});
        DumpPoint(params, "upperSmallerShapePoint", high, {});
        return {high, low};
    }
    DumpOf(params).Feature("nominalShapeAtOrigin", *moved);
    DumpPoint(params, "up", low, {});
    DumpPoint(params, "lower", high, {});
    // The height of the box must come from the levels alone. If a shape reached from -5 to 5 here,
    // levels of 1 and 3 would make the box run from -4 to 8 and not from 1 to 3.
    low.z = high.z = 0.0;
    DumpPoint(params, "upperProjectedSmallerShapePoint", low, {});
    DumpPoint(params, "lowerProjectedSmallerShapePoint", high, {});
    return {low, high};
}

PointCloud UnlessEmpty(const PointCloud& band) {
    if (band.IsEmpty())
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EVALUATE_INNER_WALL_CYLINDER, "no inner points found");
    return band;
}

}  // namespace

// Moves the points into the plane's frame, where the slab between the levels is an upright box,
// and moves those inside it back afterwards.
PointCloud Steps::GetPointCloudBetweenPlane2AndPlane3(const InputParameter& params, const PointCloud& cloud,
                                                      const GFeature& shape, bool invert, const FPlane& bestPlane,
                                                      InputParameterId firstOffsetId, InputParameterId secondOffsetId,
                                                      InputParameterId inversionId) {
    LogStep(params, "selects points located between the two planes.");
    const auto levels = ReadLevels(params, invert, firstOffsetId, secondOffsetId, inversionId);

    Matrix3x3 rotation;
    rotation.InitFromVect(bestPlane.Normal, 2, bestPlane.XDir, 1);
    // Rotating p and adding this offset gives R * (p - centre), so the centre of the plane lands
    // on the origin. Unrotated, with a centre at z = 5, a point at z = 7 gets z = 2.
    const Matrix3x4 toFrame(rotation, -(rotation * GVector3(bestPlane.Center)));
    // Transform changes the points in place, and without a clone the scan itself would be moved.
    PointCloud moved = cloud.Clone();
    moved.Transform(toFrame);
    DumpOf(params).Cloud("iPointsToProjectOnBestPlaneAtOrigin", moved);

    auto [first, second] = Footprint(params, shape, bestPlane, toFrame);
    first.z += levels[0];
    second.z += levels[1];
    DumpPoint(params, "firstPlanePoint", first, {});
    DumpPoint(params, "secondPlanePoint", second, {});
    GBBox box;
    // The corners may come in either order: a plane hands over its high one first, and an inverted
    // pair of levels starts with the upper. Hence lower and upper are read back from the box and
    // not from these two.
    box.Init(first, second);
    DumpPoint(params, "lowerPlanePoint_origin", box.GetLowerPt(), {});
    DumpPoint(params, "upperPlanePoint_origin", box.GetUpperPt(), {});

    using Separate = Algo::Segmentation::CloudSeparateWithBoundingBox;
    PointCloud band = Separate::Compute({moved, box, Separate::SeparationRequest::InsideOnly}).Output.InsideCloud;
    DumpOf(params).Cloud("New_selectedPointsBetweenH1H2_origin", band);
    band.Transform(toFrame.Inverse());
    return UnlessEmpty(band);
}

// Follows a curved sheet where flat bounds would cut into it: one surface is fitted to the ring
// band, shifted to the two levels, and the points between the shifted copies are taken.
PointCloud Steps::GetPointCloudBetweenSurface2AndSurface3(const InputParameter& params, const PointCloud& cloud,
                                                          const PointCloud& ringBand, const FPlane& bestPlane,
                                                          bool invert, InputParameterId firstOffsetId,
                                                          InputParameterId secondOffsetId,
                                                          InputParameterId inversionId) {
    using Selection = Partition::Selection::SelAutomotiveFeatureSurfacePnt;
    using Side = Selection::ETypeOfSelection;
    constexpr double Margin = 1e-12;  // keeps points on the very border of the extent

    LogStep(params, "defines the approximated cubic surface on the ring band.");
    const Algo::Approximation::UVPlane frame(bestPlane);
    const auto fit = Algo::Approximation::PolynomialFit<PointCloud>::Compute<3, 1>({frame, ringBand});
    if (!fit.Output.Surface)
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EVALUATE_RINGBAND_POINTS, "cubic surface not computable!");
    const Selection::Surface& sheet = *fit.Output.Surface;

    const Matrix3x4 toFrame = frame.GetToUVCSMatrix();
    GBBox extent;
    ringBand.Convert().GetBoundingBoxCS(extent, nullptr, &toFrame);
    const auto dump = [&](const char* name, const Selection::Surface& surface) {
        const GVector3 size = extent.GetDiagonal();
        if (DumpOf(params).IsActivated())
            DumpOf(params).Mesh(name, surface.GenerateRegularMesh(100, 100, size.x, size.y));
    };
    dump("iSurface1", sheet);

    LogStep(params, "selects points located between the two surfaces.");
    // Which surface is the lower one must be known, as each is used with a side of its own. Levels
    // of -1 and -3 give low = -3 and high = -1. For a range, minmax returns values, so nothing
    // refers to the temporary array.
    const auto [low, high] =
        std::ranges::minmax(ReadLevels(params, invert, firstOffsetId, secondOffsetId, inversionId));
    LogStep(params, "- selecting the points between the surfaces.");
    const Selection::Surface lower = sheet.ComputeOffset(low), upper = sheet.ComputeOffset(high);
    dump("LowerBoundSurface", lower);
    dump("UpperBoundSurface", upper);

    const auto select = [&](const PointCloud& points, const Selection::Surface& surface, Side side) {
        Selection selection(surface, extent, side, Margin);
        PointCloud selected;
        points.Convert().ApplySelectionProcedure(selection, &selected.Convert(), nullptr, nullptr,
                                                 GCloud::AutoCompactOption::None);
        return selected;
    };
    // The second selection sees only what the first let through, so a point must lie above the
    // lower and below the upper surface.
    const PointCloud band = select(select(cloud, lower, Side::Above), upper, Side::Below);
    DumpOf(params).Cloud("SelectionBetweenSurfaces", band);
    return UnlessEmpty(band);
}

}  // namespace kyl::Data::Feature::QZMM

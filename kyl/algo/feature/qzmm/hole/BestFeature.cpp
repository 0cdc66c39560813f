// The fits on the contour points. Each starts from the nominal sizes on the estimated plane, and turns its result the
// way of that plane: a best fit doesn't tell which way an axis runs.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <numbers>

#include "kyl/algo/feature/qzmm/hole/Processing_internal.h"
#include "kyl/algo/feature/RANSACBestCircle.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Vectors_internal.h"

namespace kyl::Data::Feature::QZMM {

using Force = GCloud::BestRectangleForce;
using Policy = EControlFeatureComputationPolicy;

namespace {

enum class CircleMethod { Inner = 1, Outer = 2, LeastSquares = 3, Consensus = 4 };  // as the parameter has them

// What the fits of slots and polygons take and give.
struct Prism {
    GPointDouble Center;
    GVector3 Normal, XDir;
    double Length, Width;
};

// Chooses how ComputeBestFeature measures the distance of a point when it picks points for another
// fit. The seven types here are those that Fit::Run can fit, so a new one has to be added in both
// places.
Policy PolicyFor(GFeatureType type) {
    switch (type) {
        case GFeatureType::Circle:
        case GFeatureType::Cylinder:
            return Policy::DistanceToAxis;
        case GFeatureType::RoundSlot:
        case GFeatureType::SquareSlot:
        case GFeatureType::RegularPolygon:
            return Policy::DistanceToOutline;
        case GFeatureType::Sphere:
            return Policy::DistanceToCenter;
        case GFeatureType::Cone:
            return Policy::DistanceToConeSurface;
        default:
            return Policy::NoControl;
    }
}

// The distance that a point of the feature has under its policy.
double RadiusOf(const GFeature& feature) {
    if (const auto* const circle = dynamic_cast<const FCircle*>(&feature)) return circle->Radius;
    if (const auto* const cylinder = dynamic_cast<const FCylinder*>(&feature)) return cylinder->Radius;
    if (const auto* const sphere = dynamic_cast<const FSphere*>(&feature)) return sphere->Radius;
    return 0.0;
}

// A sheet that was never punched has innermost points too, and they fit a small hole. But then the middle of the
// nominal one is full of points, as the ring band is. Half its size is looked at: a hole that lies off leaves that
// free.
bool IsCovered(const GFeature& nominal, const PointCloud& sheet, const PointCloud& ringBand) {
    constexpr double LeastShare = 0.6;     // of the points that a sheet has there
    constexpr std::size_t MostStrays = 2;  // in the middle of a hole
    const bool isLong = nominal.Type == GFeatureType::RoundSlot || nominal.Type == GFeatureType::SquareSlot;
    const double halfWidth = nominal.GetFirstDimension() / 2.0;
    const double halfLength = isLong ? nominal.GetSecondDimension() / 2.0 : halfWidth;
    std::size_t count = 0;
    for (const GPointDouble& p : sheet) {
        const GVector3 off = p - nominal.Center;
        // Counts the points in an ellipse in the nominal plane; heights over it don't matter. With
        // half sizes of 10 and 5, a point 6 along and 3 across gives hypot(0.6, 0.6) = 0.85 and
        // counts, one at 8 and 4 gives 1.13 and doesn't.
        count += std::hypot(Dot(off, nominal.XDir) / halfLength, Dot(off, nominal.YDir) / halfWidth) < 1.0;
    }
    if (count <= MostStrays) return false;  // also where the outline came from a wall or from additional data
    const double spacing = Algo::CloudToolbox::ComputeMeanDistance(ringBand);
    const double area = std::numbers::pi * halfLength * halfWidth;
    // Each point stands for a square of the ring band's spacing. For the ellipse of 10 by 5 the
    // area is 157, so at a spacing of 1 it takes more than 94 points to count as covered, and at 2
    // more than 23.
    return double(count) * spacing * spacing > LeastShare * area;
}

// It isn't for points that are no wall, but lie flat: these fit a cylinder of a huge radius.
bool IsAxisAmong(const PointCloud& points, const GFeature& fitted) {
    // Compares how far the axis passes from the middle of the points with the size of their box.
    // The wall of a full hole has its axis near that middle; flat points with a fitted radius of
    // 1000 have it about 1000 away, far beyond the diagonal of a box 20 wide.
    const GBBox box = points.ComputeBoundingBox();
    return PartAcross(box.GetCenter() - fitted.Center, fitted.Normal).Length() <= box.GetDiagonalLength();
}

}  // namespace

// One fit of the present contour points. Those of the types give nothing when they fail.
class Processing::Fit {
public:
    // Binds to the pass instead of copying from it: the fits write their deviations straight into
    // it, and read the contour points that it holds. ComputeBestFeature makes a new Fit whenever
    // it fits, also after it has replaced those points.
    explicit Fit(Processing& pass)
        : m_Pass(pass),
          m_Params(pass.Parameters),
          m_Points(pass.ContourPoints.Convert()),
          m_Plane(pass.EstimatedFeaturePlane),
          m_Max(pass.BestFitMaxDeviation),
          m_Rms(pass.BestFitRms),
          m_KeepsNormal(m_Params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NEED_TO_FORCE_BEST_FIT_NORMAL)) {}

    std::unique_ptr<GFeature> Run() {
        const GFeature& nominal = *m_Pass.NominalFeature;
        switch (nominal.Type) {
            case GFeatureType::Circle:
                return OrReport(&Fit::ComputeBestCircle);
            case GFeatureType::RoundSlot:
                return OrReport(&Fit::ComputeBestRoundSlot);
            case GFeatureType::SquareSlot:
                return OrReport(&Fit::ComputeBestSquareSlot);
            case GFeatureType::RegularPolygon:
                return OrReport(&Fit::ComputeBestPolygon);
            case GFeatureType::Sphere:
                return OrReport(&Fit::ComputeBestSphere);
            case GFeatureType::Cylinder:
                return OrReport(&Fit::ComputeBestCylinder);
            case GFeatureType::Cone:
                return OrReport(&Fit::ComputeBestCone);
            default:
                ThrowUnknownType();
        }
    }

private:
    template <class F>
    std::unique_ptr<GFeature> OrReport(std::optional<F> (Fit::*fit)(const F&)) {
        // Run chooses the member function by the Type of the nominal feature, and F follows from
        // that function. This cast relies on the two matching, so a wrong pair in the switch would
        // go unnoticed here.
        const F& nominal = static_cast<const F&>(*m_Pass.NominalFeature);
        const std::optional<F> fitted = (this->*fit)(nominal);
        // A fit that reports success can still be useless, so the result is tested too. A sphere
        // has no axis that could miss the points and skips that test.
        if (fitted && fitted->Center.IsValid() && fitted->IsInitialized() &&
            (fitted->Type == GFeatureType::Sphere || IsAxisAmong(m_Pass.ContourPoints, *fitted)))
            return std::make_unique<F>(*fitted);

        ProcessingSpecificities::ManageException(m_Params, m_Pass.Output,
                                                 QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE,
                                                 "cannot calculate best feature on feature contour points");
        // Where ManageException returns, the nominal feature stands in, turned to the estimated
        // plane but with its own centre and sizes. So Run never gives null, and ComputeBestFeature
        // can dereference the result at once.
        auto standIn = std::make_unique<F>(nominal);
        standIn->SetNormals(m_Plane.Normal, m_Plane.XDir);
        return standIn;
    }

    std::optional<FCircle> ComputeBestCircle(const FCircle& nominal);
    std::optional<FCircle> CircleOfEdge(const FCircle& start, CircleMethod method);
    std::optional<FCircle> CircleByConsensus(const FCircle& start);
    std::optional<FRoundSlot> ComputeBestRoundSlot(const FRoundSlot& nominal);
    std::optional<FSquareSlot> ComputeBestSquareSlot(const FSquareSlot& nominal);
    std::optional<FRegularPolygon> ComputeBestPolygon(const FRegularPolygon& nominal);
    std::optional<FSphere> ComputeBestSphere(const FSphere& nominal);
    std::optional<FCylinder> ComputeBestCylinder(const FCylinder& nominal);
    std::optional<FCone> ComputeBestCone(const FCone& nominal);

    bool IsOnWall() const { return m_Pass.Options.IsMeasurable; }
    void RequireWall() const {
        if (!IsOnWall())
            throw E_QZMM_Exception(QZ_EXIT_CODE__CRITICAL_ERROR, "this processing should be a measurable one...");
    }
    // The flag, if the fit of a wall is to keep the estimated normal.
    unsigned IfNormalIsKept(unsigned flag) const {
        if (m_KeepsNormal) LogWarning(m_Params, "force best fit to use best plane normal");
        return m_KeepsNormal ? flag : 0;
    }
    // Points of an edge lie in about one plane and say little about an axis, so the normal is
    // forced for them whatever the parameter says. A wall has an axis of its own, and the
    // parameter decides.
    unsigned SlotFlags() const {
        return IsOnWall() ? IfNormalIsKept(unsigned(Force::ForceNormal)) : unsigned(Force::ForceNormal);
    }
    Prism Start(double length, double width) const {
        return {m_Pass.NominalFeature->Center, m_Plane.Normal, m_Plane.XDir, length, width};
    }
    bool FitPolygon(unsigned flags, std::uint64_t sideCount, Prism& p) {
        return m_Points.BestN_Polygon(flags, sideCount, p.Center, p.Normal, p.XDir, p.Length, p.Width, m_Max, m_Rms,
                                      nullptr) == 0;
    }
    bool Settle(Prism& slot) const;
    std::optional<FCylinder> WallCylinder(double radius);
    GPointDouble BelowTop(const GPointDouble& onPlane, const GVector3& axis) const;

    Processing& m_Pass;
    const InputParameter& m_Params;
    const GCloud& m_Points;
    const FPlane& m_Plane;
    double &m_Max, &m_Rms;
    const bool m_KeepsNormal;
};

// ---- Circles

std::optional<FCircle> Processing::Fit::ComputeBestCircle(const FCircle& nominal) {
    // A wall is fitted as a cylinder, and the circle is its cross-section where the axis meets the
    // estimated plane. It keeps the direction of the axis, which may be tilted against that plane.
    // The deviations are then those of the cylinder.
    if (IsOnWall()) {
        const auto wall = WallCylinder(nominal.Radius);
        const auto center = wall ? Meet(wall->Center, wall->Normal, m_Plane) : std::nullopt;
        if (!center) return {};
        DumpOf(m_Params).Feature("bestCylinder", *wall);
        return FCircle(*center, wall->Normal, wall->Radius);
    }

    LogStep(m_Params, "calculate best circle on feature contour points");
    const FCircle start(nominal.Center, m_Plane.Normal, nominal.Radius);
    const bool hasGap = std::exchange(m_Pass.Warning, false);
    // A missing parameter gives 0, which is none of the enumerators. The switch lets that and
    // other unknown numbers through, and the choice below it depends on the gap.
    const CircleMethod method{IntOr(m_Params, QZ_COMPUTATION_STRATEGY__BESTFIT_METHOD, 0)};
    switch (method) {
        case CircleMethod::Inner:
            LogStep(m_Params, "use best inner circle method");
            return CircleOfEdge(start, method);
        case CircleMethod::Outer:
            LogStep(m_Params, "use best outer circle method");
            return CircleOfEdge(start, method);
        case CircleMethod::LeastSquares:
            LogStep(m_Params, "use best circle method");
            return CircleOfEdge(start, method);
        case CircleMethod::Consensus:
            LogStep(m_Params, "Use RANSAC-like best circle method");
            return CircleByConsensus(start);
    }
    // Across a gap in the edge, the innermost points lie too far out.
    return CircleOfEdge(start, hasGap ? CircleMethod::Inner : CircleMethod::LeastSquares);
}

std::optional<FCircle> Processing::Fit::CircleOfEdge(const FCircle& start, CircleMethod method) {
    GPointDouble center = start.Center;
    GVector3 normal = start.Normal;
    double radius = start.Radius;
    const auto extreme = method == CircleMethod::Inner ? &GCloud::BestCircleInner : &GCloud::BestCircleOuter;
    const int failed =
        method == CircleMethod::LeastSquares
            ? BestCircleOf(m_Points, center, normal, radius, {.MaxDeviation = &m_Max, .RmsDeviation = &m_Rms})
            : (m_Points.*extreme)(0, center, normal, radius, GCloud::ExtremeCircleFit::Balanced, false, m_Max, m_Rms,
                                  nullptr, nullptr, nullptr);
    if (failed) return {};
    return FCircle(center, TurnedLike(normal, m_Plane.Normal), radius);
}

// Triplets that are spread widely come first: they tell a circle best.
std::optional<FCircle> Processing::Fit::CircleByConsensus(const FCircle& start) {
    using Ransac = Algo::FeatureToolbox::RANSACBestCircle;
    using Clock = std::chrono::steady_clock;
    constexpr std::size_t MostForAllTriplets = 300;  // their number grows as the third power
    Ransac::Input input{.Cloud = &m_Pass.ContourPoints,
                        .Tolerance = 0.1 * start.Radius,
                        .Iterations = 2000,
                        .Plane = m_Plane,
                        .UseAllCandidates = m_Pass.ContourPoints.GetPointCount() <= MostForAllTriplets};
    LogStep(m_Params, " ThresholdError = {}", input.Tolerance);
    // Smaller angles let closer triplets in, which fix a circle less well, so they are tried only
    // when the wider ones gave none. The first success ends the loop, even if its circle is then
    // refused.
    for (const int degrees : {110, 90, 70}) {
        input.MinAngle = degrees * Degree;
        LogStep(m_Params, " - with minAngle = {}°", degrees);
        const auto begun = Clock::now();
        const auto [found, code] = Ransac::Compute(input);
        LogStep(m_Params, "Elapsed time: {} µs ", std::int64_t((Clock::now() - begun) / std::chrono::microseconds(1)));
        if (code != Ransac::ExitCode::Success) continue;

        LogStep(m_Params, "Ok...nbInliers = {}, nbOutliers = {}, with {} tested compared to {}",
                found.Inliers.GetPointCount(), found.Outliers.GetPointCount(), found.ValidModelCount,
                found.SampleCount);
        DumpOf(m_Params).Feature("ComputedBCircleWithRansac", found.Circle);
        DumpOf(m_Params).Cloud("Inliers", found.Inliers);
        DumpOf(m_Params).Cloud("Outliers", found.Outliers);
        // For a nominal radius of 5 a circle of 2.5 is still taken, one of 2.4 isn't, and least
        // squares over all contour points decides instead. A circle that is too large isn't
        // refused here.
        if (found.Circle.Radius >= 0.5 * start.Radius)
            return FCircle(found.Circle.Center, TurnedLike(found.Circle.Normal, m_Plane.Normal), found.Circle.Radius);
        LogStep(m_Params,
                "Too different feature.... launching back with classic method and then relaunching with ransac.");
        m_Pass.Warning = true;
        return CircleOfEdge(start, CircleMethod::LeastSquares);
    }
    return {};
}

// ---- Slots and polygons

// Turns a fitted slot like the estimated plane, and brings one that was fitted on its wall to the sheet. False when its
// axis misses that.
bool Processing::Fit::Settle(Prism& slot) const {
    slot.Normal = TurnedLike(slot.Normal, m_Plane.Normal);
    slot.XDir = TurnedLike(slot.XDir, m_Plane.XDir);
    if (!IsOnWall()) return true;
    // The centre fitted on a wall isn't tied to the sheet, so it is slid along the axis to the
    // plane of the ring band. With an axis along z through (3, 4) and the sheet at z = 0, a centre
    // of (3, 4, -6) becomes (3, 4, 0).
    const auto center = Meet(slot.Center, slot.Normal, m_Pass.RingBandPlane);
    if (center) slot.Center = *center;
    return center.has_value();
}

std::optional<FRoundSlot> Processing::Fit::ComputeBestRoundSlot(const FRoundSlot& nominal) {
    LogStep(m_Params, IsOnWall() ? "calculate best oblong cylinder on feature contour points"
                                 : "calculate best round slot on feature contour points");
    if (IsOnWall()) DumpOf(m_Params).Cloud("CloudToFit", m_Points);
    Prism p = Start(nominal.Length, nominal.Width);
    // An edge is fitted as an oblong cylinder too, with its normal held, so one routine serves
    // both cases. Settle may only run once the fit has succeeded, which the && ensures.
    if (m_Points.BestOblongCylinder(SlotFlags(), p.Center, p.Normal, p.XDir, p.Length, p.Width, m_Max, m_Rms,
                                    nullptr) == 0 &&
        Settle(p))
        return FRoundSlot(p.Center, p.Normal, p.XDir, p.Length, p.Width);
    LogStep(m_Params, "cannot calculate best oblong cylinder on feature contour points");
    return {};
}

std::optional<FSquareSlot> Processing::Fit::ComputeBestSquareSlot(const FSquareSlot& nominal) {
    LogStep(m_Params, IsOnWall() ? "calculate best box on feature contour points"
                                 : "calculate best square slot on feature contour points");
    Prism p = Start(nominal.Length, nominal.Width);
    if (FitPolygon(SlotFlags(), 4, p) && Settle(p))  // the fit makes the length the larger size
        return FSquareSlot(p.Center, p.Normal, p.XDir, p.Length, p.Width);
    LogStep(m_Params, "cannot calculate best square box on feature contour points");
    return {};
}

std::optional<FRegularPolygon> Processing::Fit::ComputeBestPolygon(const FRegularPolygon& nominal) {
    LogStep(m_Params, "calculate best polygon on feature contour points");
    const unsigned flags =
        unsigned(Force::ForceSquare) |  // or four sides would give a rectangle
        (IsOnWall() ? IfNormalIsKept(unsigned(Force::ForceNormal)) : unsigned(Force::ForceBestPlane));
    Prism p = Start(nominal.Size, nominal.Size);
    p.XDir = Details::TurnForPolygonFit(p.XDir, p.Normal, nominal.SideCount, 1.0);
    if (!FitPolygon(flags, nominal.SideCount, p)) return {};
    // The direction was turned for the fit and is turned back about this normal, so its sense has
    // to be settled first; about a reversed one the turn would go the wrong way.
    p.Normal = TurnedLike(p.Normal, m_Plane.Normal);
    p.XDir = Details::TurnForPolygonFit(p.XDir, p.Normal, nominal.SideCount, -1.0);
    return FRegularPolygon(p.Center, p.Normal, p.XDir, nominal.SideCount, p.Length);
}

// ---- Spheres, cylinders and cones

std::optional<FSphere> Processing::Fit::ComputeBestSphere(const FSphere& nominal) {
    RequireWall();
    LogStep(m_Params, "calculate best sphere on feature contour points");
    if (m_KeepsNormal) LogWarning(m_Params, "impossible to force best fit normal for sphere");
    FSphere sphere = nominal;
    if (BestSphereOf(m_Points, sphere.Center, sphere.Radius, {.MaxDeviation = &m_Max, .RmsDeviation = &m_Rms}) != 0)
        return {};
    sphere.SetNormalDir(m_KeepsNormal ? m_Plane.Normal : nominal.Normal);
    return sphere;
}

// As long as the points reach.
std::optional<FCylinder> Processing::Fit::WallCylinder(double radius) {
    LogStep(m_Params, "calculate best cylinder on feature contour points");
    GPointDouble first = m_Pass.NominalFeature->Center, second = first + m_Plane.Normal;
    if (m_Points.BestCylinder(IfNormalIsKept(GCloud::CylinderFit::KeepDirection), first, second, radius, nullptr, m_Max,
                              m_Rms, nullptr) != 0)
        return {};
    // Exchanging the ends turns the axis without changing the cylinder. With ends at heights 0 and
    // -8 the cylinder then starts at -8, runs up and is 8 long. So the centre returned is the end
    // that lies lowest along the normal, on which ComputeBestCylinder relies for its length.
    if (Dot(second - first, m_Plane.Normal) < 0.0) std::swap(first, second);
    return FCylinder(first, (second - first).Normalized(), radius, (second - first).Length());
}

// Where the reference plane is the top of a stud, its base lies lower by the elevation.
GPointDouble Processing::Fit::BelowTop(const GPointDouble& onPlane, const GVector3& axis) const {
    if (m_Params.IsParameterMissing(QZ_COMPUTATION_STRATEGY__FEATURE_ELEVATION)) return onPlane;
    // With the plane taken from the ring band, the point isn't lowered even when the parameter is
    // there.
    if (m_Pass.Options.ComputeBestPlaneOnRingBand) {
        LogWarning(m_Params, "feature elevation is skipped: no best plane compensation needed");
        return onPlane;
    }
    LogStep(m_Params, "compute feature base using feature elevation");
    // Works only with an axis turned like the plane's normal, as both callers pass it. An
    // elevation of 4 along an upward axis puts the base 4 below the plane.
    return onPlane - m_Params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__FEATURE_ELEVATION) * axis;
}

std::optional<FCylinder> Processing::Fit::ComputeBestCylinder(const FCylinder& nominal) {
    RequireWall();
    const auto wall = WallCylinder(nominal.Radius);
    const auto onPlane = wall ? Meet(wall->Center, wall->Normal, m_Plane) : std::nullopt;
    if (!onPlane) return {};
    const GPointDouble base = BelowTop(*onPlane, wall->Normal);
    const double start = Dot(wall->Center - base, wall->Normal);
    // The cylinder starts at the base, so its length is the distance to whichever end is further
    // off. A stud from 1 to 7 gives max(-1, 7) = 7; a hole from -8 to 0 gives max(8, 0) = 8. The
    // result is at least half the wall's length, so it can't be negative.
    const FCylinder cylinder(base, wall->Normal, wall->Radius, std::max(-start, start + wall->Length));  // the far end
    DumpOf(m_Params).Feature("bestCylinder", cylinder);
    return cylinder;
}

std::optional<FCone> Processing::Fit::ComputeBestCone(const FCone& nominal) {
    RequireWall();
    LogStep(m_Params, "calculate best cone on feature contour points");
    // The angle is in degrees and positive for a nominal cone that narrows towards its top: radii
    // of 5 and 3 over a length of 10 give atan2(2, 10), or 11.3.
    Data::Cloud::BestCone best{.NarrowEnd = nominal.Center,
                               .Axis = m_Plane.Normal,
                               .Radius = nominal.BaseRadius,
                               .HalfAngle = std::atan2(nominal.BaseRadius - nominal.TopRadius, nominal.Length) / Degree,
                               .Length = nominal.Length};
    if (FitCone(m_Points, best, {.Flags = IfNormalIsKept(GCloud::ConeFit::NeedsAxis)}) != 0) return {};
    m_Max = std::sqrt(best.SquareMaxDeviation), m_Rms = best.Deviation;
    double degrees = best.HalfAngle;
    FCone wall(best.NarrowEnd, degrees, best.Axis, best.Radius, best.Length);
    // A cone that narrows along one direction widens along the opposite one, so turning the axis
    // must also change the sign of the angle, which is used again below.
    if (Dot(best.Axis, m_Plane.Normal) < 0.0) {
        wall.Reverse();
        degrees = -degrees;
    }
    DumpOf(m_Params).Feature("bestConeOnFeaturePoints", wall);

    // The same surface, from the base on.
    const auto onPlane = Meet(wall.Center, wall.Normal, m_Plane);
    if (!onPlane) return {};
    const GPointDouble base = BelowTop(*onPlane, wall.Normal);
    const double start = Dot(wall.Center - base, wall.Normal);
    // The slope is followed from the wall's end to the base. With the 11.3 degrees from above,
    // whose tangent is 0.2, and an end of radius 3 that lies 10 over the base, the radius there
    // becomes 3 + 10 * 0.2 = 5.
    const FCone cone(base, degrees, wall.Normal, wall.BaseRadius + start * std::tan(degrees * Degree),
                     std::max(-start, start + wall.Length));
    DumpOf(m_Params).Feature("bestCone", cone);
    return cone;
}

// ---- The step

Processing& Processing::ComputeBestFeature() {
    constexpr int MostRefinements = 3;         // each is a fit, and a new choice of the points near it
    constexpr double SettledPercentage = 0.1;  // of the points that are left out

    // All bits of RefineOnInsidePoints must be set; a missing parameter counts as 0 and leaves it
    // at one fit.
    const bool refines = (IntOr(Parameters, DiagnosticsParameter, 0) & RefineOnInsidePoints) == RefineOnInsidePoints;
    for (int pass = 0; pass < MostRefinements; ++pass) {
        ComputedFeature = Fit(*this).Run();
        DumpOf(Parameters).Feature("best_feature", *ComputedFeature);
        if (!refines) break;

        PointCloud near;
        // Chooses anew from the inside points and not from the last contour points, so that points
        // dropped earlier can come back once the fit has improved.
        const double leftOut = DumpStatsDistPointCloudToFeatureIntoGeometryAutomotiveFeature(
            Parameters, InsidePoints, NominalFeature, PolicyFor(NominalFeature->Type), RadiusOf(*ComputedFeature),
            Parameters.GetDoubleValue(QZ_COMPUTATION_STRATEGY__R1), near);
        // Only the numbers are compared: the same number of points counts as the same choice and
        // saves a fit. Otherwise the feature is fitted again at once, so that the result belongs
        // to the last contour points.
        if (near.GetPointCount() != ContourPoints.GetPointCount()) {
            ContourPoints = near;
            ComputedFeature = Fit(*this).Run();
        }
        // Met when 5 or fewer of 5000 points are left out; otherwise the third pass is the last.
        if (leftOut <= SettledPercentage) break;
    }
    DumpOf(Parameters).Cloud("LastFilteredContourPointsUsedForBestFit", ContourPoints);
    // Comes last, and for inner features only. If ManageException returns, the fitted feature
    // stays in ComputedFeature.
    if (Options.IsInner && IsCovered(*NominalFeature, ProjectedInsidePoints, RingBandPoints)) {
        ProcessingSpecificities::ManageException(Parameters, Output, QZ_EXIT_CODE__CANNOT_EXTRACT_EDGE_POINTS,
                                                 "no hole found in the points");
    }
    return *this;
}

}  // namespace kyl::Data::Feature::QZMM

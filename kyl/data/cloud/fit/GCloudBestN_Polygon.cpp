// The regular polygon nearest to the points, or the prism over it: an outline for PrismFit.cpp. Its even and its odd
// sides lie half a size from the origin.
#include <cmath>

#include "kyl/data/cloud/fit/BestN_Polygon.h"
#include "kyl/data/cloud/fit/NormalEquations_internal.h"
#include "kyl/data/cloud/fit/PrismFit_internal.h"
#include "kyl/data/cloud/fit/Rejection_internal.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"

namespace kyl::Data::Cloud {

using namespace Fit;
using namespace Fit::Prism;
using namespace Algo::Approximation::GeneralSlotShared;
namespace Polygon = Algo::Approximation::BestN_Polygon;

namespace {

constexpr std::size_t MostSides = 1 << 16;  // far more than a scan can tell from a circle

class RegularPolygon final : public Section {
public:
    explicit RegularPolygon(std::size_t sideCount) : Section(sideCount) {}

    GeneralSlotData FromCaller(const GeneralSlotData& shape) const override {
        return Polygon::dataFromQzCsvToNormalized(SideCount, shape);
    }
    GeneralSlotData ToCaller(const GeneralSlotData& shape) const override {
        return Polygon::dataFromNormalizedToQzCsv(SideCount, shape);
    }
    void Estimate(const Points& points, const Forced& forced, GeneralSlotData& polygon) const override;
    bool HasSize(const Unknowns& x) const override { return x[HalfLength] > 0.0 && x[HalfWidth] > 0.0; }
    void AssignByExtents(const Unknowns& x, const Points& points, Sides& sides) const override {
        Polygon::assignSidesToPoints(points, MotionOf(x), sides, 0.0);
    }
    void AssignNearest(const Unknowns& x, const Points& points, Sides& sides) const override {
        Polygon::assignNearestSides(points, MotionOf(x), 2.0 * x[HalfLength], 2.0 * x[HalfWidth], sides);
    }
    Equations Linearise(const Unknowns& x, const Points& points, const Sides& sides,
                        const Forced& forced) const override;
    void Measure(const GCloud& cloud, const GeneralSlotData& polygon, double& maxDeviation,
                 double& rmsDeviation) const override {
        Polygon::computeStatistics(&cloud, SideCount, polygon, maxDeviation, rmsDeviation);
    }
};

void RegularPolygon::Estimate(const Points& points, const Forced& forced, GeneralSlotData& polygon) const {
    const std::size_t n = SideCount;
    Points outermost(n);
    std::vector<GVector3> normals(n);
    Polygon::computeSidesRefPointsAndNormals(points, polygon.axis, polygon.direction, outermost, normals);
    if (!forced.Center) {  // level with the centroid, and as far from all sides: each point tells only its side's place
        polygon.center = {};
        for (std::size_t i = 0; i < n; ++i)
            polygon.center += normals[i] * (2.0 / double(n) * Dot(GVector3(outermost[i]), normals[i]));
    }
    const auto acrossFlats = [&](std::size_t i) {
        return std::abs(Dot(outermost[i + n / 2] - outermost[i], normals[i]));
    };
    if (!forced.Square) {
        if (!forced.Length) polygon.length = acrossFlats(0);
        if (!forced.Width) polygon.width = acrossFlats(1);
        return;
    }
    double mean = 0.0;
    for (std::size_t i = 0; i < n / 2; ++i) mean += acrossFlats(i) / double(n / 2);
    polygon.length = polygon.width = forced.Length ? polygon.length : forced.Width ? polygon.width : mean;
}

Equations RegularPolygon::Linearise(const Unknowns& x, const Points& points, const Sides& sides,
                                    const Forced& forced) const {
    Orientation orientation;
    orientation.compute(AnglesOf(x));
    Equations equations;
    for (std::size_t k = 0; k < sides.size(); ++k) {
        const GVector3 outwards = computeSideNormal(sides.size(), GVector3::ZDir, GVector3::XDir, k);
        const auto through = [&](const Matrix3x3& matrix) { return matrix.Transpose() * outwards; };
        const GVector3 along = through(orientation.GetRt()), byTiltX = through(orientation.GetGd()),
                       byTurn = through(orientation.GetTd()), byTiltY = through(orientation.GetFd());
        const bool isWidth = k % 2 == 1 && !forced.Square;
        const double offset = outwards.x * x[MoveX] + outwards.y * x[MoveY] - x[isWidth ? HalfWidth : HalfLength];
        for (const std::size_t i : sides[k]) {
            const GVector3 p(points[i]);
            equations.Add(Dot(along, p) + offset, {Dot(byTiltX, p), Dot(byTurn, p), Dot(byTiltY, p), outwards.x,
                                                   outwards.y, isWidth ? 0.0 : -1.0, isWidth ? -1.0 : 0.0});
        }
    }
    return equations;
}

}  // namespace

int GCloud::BestN_Polygon(unsigned flags, unsigned long long sides, GPointDouble& centre, GVector3& normal,
                          GVector3& direction, double& length, double& width, double& maxDeviation,
                          double& rmsDeviation, Thermometer*) const {
    if (sides < 3 || sides > MostSides) return FitResult::Failed;
    Forced forced(flags);
    forced.Square = forced.Square || sides != 4;
    return FitPrism(*this, RegularPolygon(sides), forced, {centre, normal, direction, length, width}, maxDeviation,
                    rmsDeviation);
}

int GCloud::BestN_Polygon(unsigned rejectCount, unsigned flags, unsigned long long sides, GPointDouble& centre,
                          GVector3& normal, GVector3& direction, double& length, double& width, double& maxDeviation,
                          double& rmsDeviation, GCloud* rejected, GCloud* kept, Thermometer* progress) const {
    const ShapeArguments shape{centre, normal, direction, length, width};
    const GeneralSlotData given = shape.Get();
    const Forced forced(flags);
    const auto makeFeature = [&]() -> std::unique_ptr<Feature::GFeature> {
        if (sides == 4) return std::make_unique<Feature::FSquareSlot>(centre, normal, direction, length, width);
        // Here a triangle's direction points to a side, and there to the corner across.
        return std::make_unique<Feature::FRegularPolygon>(centre, normal, sides == 3 ? -direction : direction, sides,
                                                          length);
    };
    std::unique_ptr<Feature::GFeature> last;
    const auto fitOnce = [&](const GCloud& points, bool, Thermometer* stage) {
        // A rectangle may have come back turned, with its sizes exchanged: what is kept must stay what it was.
        if (forced.Direction || forced.Length || forced.Width)
            direction = given.direction, length = given.length, width = given.width;
        const int failed = points.BestN_Polygon(flags, sides, centre, normal, direction, length, width, maxDeviation,
                                                rmsDeviation, stage);
        last = makeFeature();
        return failed;
    };
    // Else the section of a leaning prism could pass through a stray above the plane, and through all others as well.
    const bool isFlat = rejectCount > 0 && LiesFlat(*this, rejectCount);
    const auto residualOf = [&](const GPointDouble& p) {
        return std::hypot(DistanceFrom(*last, centre + PartAcross(p - centre, normal)),
                          isFlat ? Dot(p - centre, normal) : 0.0);
    };
    const auto endsOf = [&](const Points& points) {  // the sides of other polygons hold each other
        return sides == 4 ? PointsAtEnds(OutlineKind::Rectangle, shape.Get(), forced, points) : std::vector<Points>();
    };
    const RejectingFit fit{.FewestKept = 4,
                           .FitsAny = sides == 4 ? 5u : 4u,  // as many as its unknowns in the plane
                           .IsOutline = true,
                           .Restart = Restoring(centre, normal, direction, length, width),
                           .FitOnce = fitOnce,
                           .ResidualOf = residualOf,
                           .MakeFeature = makeFeature,
                           .EndsOf = endsOf};
    return FitWithRejection(*this, rejectCount, fit, maxDeviation, rmsDeviation, rejected, kept, progress);
}

}  // namespace kyl::Data::Cloud

/*
 * Cuts a shell of points out of a cloud, fits a sphere to them and records their distances from
 * its centre. UpdateMeasuredFeature runs Fit first, because the range and the standard deviation
 * are taken from the actual centre. Fixed values come from the nominal sphere, which
 * UpdateNominalFeature copies from a single member. Fixing the centre also lowers the number of
 * points that are needed.
 */
#include "kyl/data/feature/measured/MF_Sphere.h"

#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/AcceptedKinds_internal.h"
#include "kyl/data/feature/measured/Measuring_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Feature {

using namespace Details;

namespace {

const RegisterComponent<MF_Sphere> Registration(StoredType::MeasuredSphere);

}  // namespace

MFeature* FSphere::CreateNewMeasuredFeature(unsigned) const { return new (std::nothrow) MF_Sphere; }

int MF_Sphere::ExtractCloud() {
    const auto select = [&](const FSphere& nominal, const GCloud& points, GCloud& zone) {
        // With a nominal radius of 10 and a margin of 2, points between 8 and 12 from the centre
        // are taken.
        SplitByShape(points, nominal, {.Margin = ZoneMargin, .Inside = &zone});
    };
    // Four points that do not share a plane determine a sphere, hence the 4. A fixed centre lifts
    // this demand on the whole cloud, but not on the zone.
    return Extract(*this, {.HasZone = ZoneMargin > 0.0f, .Fewest = IsCenterFixed ? 0u : 4u, .FewestInZone = 4}, select);
}

int MF_Sphere::Fit(PointCloud* rejected) {
    // The actual sphere stays as it is, and the update goes on to measure the points against it.
    if (CreateMethod != MF_CreateMethod_Sphere::LeastSquares) return 0;
    const unsigned flags = getNominal() ? FSphere::FixRadius * IsRadiusFixed | FSphere::FixCenter * IsCenterFixed : 0;
    // Around a fixed centre, a single point is enough to give the radius.
    return FitActual<FSphere>(
        *this, IsCenterFixed ? 1 : 4, [&](FSphere& actual, const GCloud& points, PointCloud& kept) {
            // Values that are not fixed start at the default point and at 0, not at the nominal
            // ones.
            GPointDouble center = IsCenterFixed ? GetCenter(MF_NOMINAL) : GPointDouble();
            double radius = IsRadiusFixed ? GetRadius(MF_NOMINAL) : 0.0;
            const int result =
                BestSphereOf(points, center, radius, {.Flags = flags},
                             {.Count = WholeCount(RejectedPointCount), .Rejected = rejected, .Kept = &kept});
            // The values are set whatever the result, so a caller has to look at the returned
            // code.
            actual.Init(center, radius);
            return result;
        });
}

int MF_Sphere::UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) {
    const General::ThermProgressAutonomous busy(progress, 5.0);
    return Update(*this, [&] {
        const int result = Fit(rejected);
        const GCloud& points = MeasuredCloud.Convert();
        const GPointDouble center = GetCenter(MF_ACTUAL);
        const Range distances = RangeOf([&](double* range) { points.GetRangeOfDist2Point(center, range); });
        // These are whole distances, not differences from the radius: for a radius of 10 they may
        // be 9.9 and 10.2.
        LowestDeviation = distances.Low, HighestDeviation = distances.High;
        StdDeviation = points.GetStdDevOfDist2Point(center, nullptr);
        StoreDeviations(*this, rejected);
        return result;
    });
}

int MF_Sphere::UpdateNominalFeature() {
    // The old nominal sphere goes first, so a return of 1 leaves none behind.
    NominalFeature.reset();
    const FSphere* const sphere = GetOnlyNominal<FSphere>(*this);
    return sphere ? SetNominal(FSphere(sphere->Center, sphere->Radius)) : 1;
}

unsigned MF_Sphere::GetAcceptedKinds(unsigned selector) const {
    using namespace AcceptedKinds;
    return MaskFor(selector, SurfaceMeasuredOn, NominalSurface(Kind::Sphere));
}

StoredForm MF_Sphere::GetStoredForm() const { return {.Type = StoredType::MeasuredSphere}; }
void MF_Sphere::WriteFields(FieldStream& fields) const {
    // The order must match that of ReadFields.
    fields.Write(CreateMethod, LowestDeviation, HighestDeviation, IsCenterFixed, IsRadiusFixed, Reserved);
}
void MF_Sphere::ReadFields(FieldStream& fields) {
    fields.Read(CreateMethod, LowestDeviation, HighestDeviation, IsCenterFixed, IsRadiusFixed, Reserved);
}

}  // namespace kyl::Data::Feature

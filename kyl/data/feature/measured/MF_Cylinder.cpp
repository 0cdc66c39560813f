// The points near the nominal cylinder are selected, and a cylinder is fitted to them by least squares. The fit starts
// from the nominal one, if there is any.
#include "kyl/data/feature/measured/MF_Cylinder.h"

#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/feature/FeatureStream_internal.h"
#include "kyl/data/feature/measured/AcceptedKinds_internal.h"
#include "kyl/data/feature/measured/Measuring_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Feature {

using namespace Details;

namespace {

const RegisterComponent<MF_Cylinder> Registration(StoredType::MeasuredCylinder);

// Of GCloud::BestCylinder.
using Flag = GCloud::CylinderFit;
// Radius, point and direction of the nominal cylinder all serve as start values, or none of them
// does.
constexpr unsigned StartFromAll = Flag::FromRadius | Flag::FromPoint | Flag::FromDirection;

}  // namespace

// Gives null when memory runs out, instead of throwing.
MFeature* FCylinder::CreateNewMeasuredFeature(unsigned) const { return new (std::nothrow) MF_Cylinder; }

int MF_Cylinder::ExtractCloud() {
    // The two limits are tested differently: a margin of 0 means none, whereas a half thickness of
    // 0 is a real limit that ends the tube exactly at the nominal ends.
    const bool hasMargin = ZoneMargin > 0.0f, hasEnds = ZoneHalfThickness >= 0.0f;
    const auto select = [&](const FCylinder& nominal, const GCloud& points, GCloud& zone) {
        // With a length of 10 and a half thickness of 2, the tube runs from -2 to 12 along the
        // axis. Without ends, the 1.0 merely keeps start and end apart, so that they give an axis
        // even for a length of 0.
        const double beyond = hasEnds ? double(ZoneHalfThickness) : 1.0;
        const GPointDouble start = nominal.Center - beyond * nominal.Normal;
        const GPointDouble end = nominal.Center + (nominal.Length + beyond) * nominal.Normal;
        points.AddPointsInOutFeature(GFeatureType::Circle, &start, &end, nullptr,
                                     hasMargin ? nominal.Radius : BeyondAll(points), 0.0,
                                     hasMargin ? double(ZoneMargin) : 0.0, !hasEnds, &zone, nullptr, nullptr);
    };
    // A fit that keeps part of the nominal cylinder sets no minimum for the points as a whole.
    // What a zone picks must still be 4 points.
    const bool isConstrained = IsCenterFixed || IsNormalFixed || IsRadiusFixed;
    return Extract(*this, {.HasZone = hasMargin || hasEnds, .Fewest = isConstrained ? 0u : 4u, .FewestInZone = 4},
                   select);
}

int MF_Cylinder::Fit(PointCloud* rejected) {
    const unsigned rejectCount =
        CreateMethod == MF_CreateMethod_Cylinder::LeastSquares ? WholeCount(RejectedPointCount) : 0;
    // A bool counts as 0 or 1, so each product is either the flag or nothing. With radius and
    // normal fixed, this gives KeepRadius | KeepDirection.
    const unsigned fixed =
        Flag::KeepRadius * IsRadiusFixed | Flag::KeepPoint * IsCenterFixed | Flag::KeepDirection * IsNormalFixed;
    return FitActual<FCylinder>(*this, 3, [&](FCylinder& actual, const GCloud& points, PointCloud& kept) {
        const FCylinder nominal = getNominal() ? *getNominal() : FCylinder();
        // The fit takes its axis as two points. At least 1 lies between them, so a nominal
        // cylinder of length 0 still passes on its direction.
        GPointDouble start = nominal.Center, end = start + nominal.Normal * std::max(nominal.Length, 1.0);
        double radius = nominal.Radius;
        // Without a nominal element there is nothing to keep, and the fixed flags are dropped. One
        // that isn't initialized keeps them, but gives no start values.
        const unsigned flags = (getNominal() ? fixed : 0u) | (nominal.IsInitialized() ? StartFromAll : 0u);
        const int result = BestCylinderOf(points, start, end, radius, {.Flags = flags},
                                          {.Count = rejectCount, .Rejected = rejected, .Kept = &kept});
        if (Dot(end - start, nominal.Normal) < 0.0) std::swap(start, end);  // the axis keeps its sense
        // This length is provisional: after a successful fit, UpdateMeasuredFeature replaces it by
        // the extent of the points.
        actual.Init(start, end - start, radius, (end - start).Length());
        return result;
    });
}

int MF_Cylinder::UpdateMeasuredFeature(PointCloud* rejected, Thermometer* progress) {
    const General::ThermProgressAutonomous busy(progress, 5.0);
    return Update(*this, [&] {
        const int result = Fit(rejected);
        MeasureFromAxis(*this);
        if (result == 0) {
            const GPointDouble center = GetCenter(MF_ACTUAL);
            const GVector3 axis = GetNormalDir(MF_ACTUAL);
            // The extent counts from the fitted centre, so it must be taken before the centre
            // moves. If the points reach from -3 to 7, the centre goes back by 3 and the length
            // becomes 10. The shift runs along the axis, so distances from the axis stay the same.
            const Range extent = Range::AlongAxis(MeasuredCloud.Convert(), center, axis);
            SetCenter(MF_ACTUAL, center + extent.Low * axis);
            SetLength(MF_ACTUAL, extent.Size());
        }
        StoreDeviations(*this, rejected);
        return result;
    });
}

int MF_Cylinder::UpdateNominalFeature() {
    // Cleared first, so that a failure leaves no outdated nominal cylinder behind.
    NominalFeature.reset();
    const FCylinder* const cylinder = GetOnlyNominal<FCylinder>(*this);
    return cylinder ? SetNominal(FCylinder(cylinder->Center, cylinder->Normal, cylinder->Radius, cylinder->Length)) : 1;
}

unsigned MF_Cylinder::GetAcceptedKinds(unsigned selector) const {
    using namespace AcceptedKinds;
    return MaskFor(selector, SurfaceMeasuredOn | Kind::Mesh, NominalSurface(Kind::Cylinder));
}

StoredForm MF_Cylinder::GetStoredForm() const { return {.Type = StoredType::MeasuredCylinder}; }
void MF_Cylinder::WriteFields(FieldStream& fields) const {
    fields.Write(CreateMethod, LowestDeviation, HighestDeviation, IsCenterFixed, IsNormalFixed, IsRadiusFixed,
                 Reserved);
}
void MF_Cylinder::ReadFields(FieldStream& fields) {
    // The order must match WriteFields. Reserved goes along so that its values survive reading and
    // writing again.
    fields.Read(CreateMethod, LowestDeviation, HighestDeviation, IsCenterFixed, IsNormalFixed, IsRadiusFixed, Reserved);
}

}  // namespace kyl::Data::Feature

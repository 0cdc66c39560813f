#include "kyl/data/feature/MF_Cylinder.h"

#include "kyl/data/feature/FeatureStream.h"
#include "kyl/data/feature/Measuring.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Feature {

using namespace Details;

namespace {

const RegisterComponent<MF_Cylinder> Registration(StoredType::MeasuredCylinder);

// Of GCloud::BestCylinder.
enum FitFlag : unsigned { KeepRadius = 1, KeepStart = 4, KeepDirection = 16, StartFromAll = 2 | 8 | 32 };

}  // namespace

MFeature* FCylinder::CreateNewMeasuredFeature(unsigned) const { return new (std::nothrow) MF_Cylinder; }

int MF_Cylinder::ExtractCloud() {
    const bool hasMargin = ZoneMargin > 0.0f, hasEnds = ZoneHalfThickness >= 0.0f;
    const auto select = [&](const FCylinder& nominal, const GCloud& points, GCloud& zone) {
        const double beyond = hasEnds ? double(ZoneHalfThickness) : 1.0;
        const GPointDouble start = nominal.Center - beyond * nominal.Normal;
        const GPointDouble end = nominal.Center + (nominal.Length + beyond) * nominal.Normal;
        points.AddPointsInOutFeature(GFeatureType::Circle, &start, &end, nullptr,
                                     hasMargin ? nominal.Radius : BeyondAll(points), 0.0,
                                     hasMargin ? double(ZoneMargin) : 0.0, !hasEnds, &zone, nullptr, nullptr);
    };
    const bool isConstrained = IsCenterFixed || IsNormalFixed || IsRadiusFixed;
    return Extract(*this, {.HasZone = hasMargin || hasEnds, .Fewest = isConstrained ? 0u : 4u, .FewestInZone = 4},
                   select);
}

int MF_Cylinder::Fit(PointCloud* rejected) {
    const unsigned rejectCount =
        CreateMethod == MF_CreateMethod_Cylinder::LeastSquares ? WholeCount(RejectedPointCount) : 0;
    const unsigned fixed = KeepRadius * IsRadiusFixed | KeepStart * IsCenterFixed | KeepDirection * IsNormalFixed;
    const unsigned flags = getNominal() ? StartFromAll | fixed : 0u;
    return FitActual<FCylinder>(*this, 3, [&](FCylinder& actual, const GCloud& points, PointCloud& kept) {
        GPointDouble start = GetCenter(MF_NOMINAL), end = start + GetLength(MF_NOMINAL) * GetNormalDir(MF_NOMINAL);
        double radius = GetRadius(MF_NOMINAL), largest = 0.0, rootMeanSquare = 0.0;
        const int result = points.BestCylinder(rejectCount, flags, start, end, radius, largest, rootMeanSquare, nullptr,
                                               ConvertIfGiven(rejected), &kept.Convert(), nullptr);
        actual.Init(start, end - start, radius, AtLeastTiny((end - start).Length()));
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
            const Range extent = Range::AlongAxis(MeasuredCloud.Convert(), center, axis);
            SetCenter(MF_ACTUAL, center + extent.Low * axis);
            SetLength(MF_ACTUAL, extent.Size());
        }
        StoreDeviations(*this, rejected);
        return result;
    });
}

int MF_Cylinder::UpdateNominalFeature() {
    NominalFeature.reset();
    const FCylinder* const cylinder = GetOnlyNominal<FCylinder>(*this);
    return cylinder ? SetNominal(FCylinder(cylinder->Center, cylinder->Normal, cylinder->Radius, cylinder->Length)) : 1;
}

StoredForm MF_Cylinder::GetStoredForm() const { return {.Type = StoredType::MeasuredCylinder}; }
void MF_Cylinder::WriteFields(FieldStream& fields) const {
    fields.Write(CreateMethod, LowestDeviation, HighestDeviation, IsCenterFixed, IsNormalFixed, IsRadiusFixed,
                 Reserved);
}
void MF_Cylinder::ReadFields(FieldStream& fields) {
    fields.Read(CreateMethod, LowestDeviation, HighestDeviation, IsCenterFixed, IsNormalFixed, IsRadiusFixed, Reserved);
}

}  // namespace kyl::Data::Feature

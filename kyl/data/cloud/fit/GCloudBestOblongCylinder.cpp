// The oblong cylinder nearest to the points: an outline for PrismFit.cpp. Inside the fit, its length is the distance
// between the centres of the two arcs.
#include "kyl/data/cloud/fit/BestOblongCylinder.h"
#include "kyl/data/cloud/fit/NormalEquations_internal.h"
#include "kyl/data/cloud/fit/PrismFit_internal.h"

namespace kyl::Data::Cloud {

using namespace Fit;
using namespace Fit::Prism;
namespace Oblong = Algo::Approximation::BestOblongCylinder;
using Oblong::Side;

namespace {

class OblongSection final : public Section {
public:
    OblongSection() : Section(Side::Count) {}

    GeneralSlotData FromCaller(const GeneralSlotData& s) const override {
        return {s.center, s.axis, s.direction, s.length - s.width, s.width};
    }
    GeneralSlotData ToCaller(const GeneralSlotData& s) const override {
        return {s.center, s.axis, s.direction, s.length + s.width, s.width};
    }
    bool KeepsLevel() const override { return true; }
    double GetReach(const GeneralSlotData& shape) const override { return shape.length + shape.width; }

    void Estimate(const Points& points, const Forced& forced, GeneralSlotData& shape) const override {
        const GVector3 across = Cross(shape.axis, shape.direction);
        const Deviations x = HeightsOf(points, {}, shape.direction), y = HeightsOf(points, {}, across);
        if (!forced.Center)
            shape.center =
                GPointDouble() + (shape.direction * (x.Lowest + x.Highest) + across * (y.Lowest + y.Highest)) / 2.0;
        const double width = y.Highest - y.Lowest;
        if (!forced.Length) shape.length = std::abs(x.Highest - x.Lowest - width);
        if (!forced.Width) shape.width = width;
    }
    bool HasSize(const Unknowns& x) const override { return x[HalfLength] >= 0.0 && x[HalfWidth] > 0.0; }

    void AssignByExtents(const Unknowns& x, const Points& points, Sides& sides) const override {
        Oblong::assignSidesToPoints(points, MotionOf(x), sides, 0.0);
    }
    void AssignNearest(const Unknowns& x, const Points& points, Sides& sides) const override {
        const Matrix3x4 motion = MotionOf(x);
        for (std::vector<std::size_t>& side : sides) side.clear();
        for (std::size_t i = 0; i < points.size(); ++i) {
            const GPointDouble q = motion * points[i];
            if (std::abs(q.x) < x[HalfLength]) {
                sides[q.y > 0.0 ? Side::LeftFlat : Side::RightFlat].push_back(i);
            } else {
                sides[q.x > 0.0 ? Side::FrontArc : Side::BackArc].push_back(i);
            }
        }
    }

    Equations Linearise(const Unknowns& x, const Points& points, const Sides& sides, const Forced&) const override {
        Algo::Approximation::GeneralSlotShared::Orientation orientation;
        orientation.compute(AnglesOf(x));
        const Matrix3x3 byTiltX = orientation.GetGd(), byTurn = orientation.GetTd(), byTiltY = orientation.GetFd();
        const Matrix3x4 motion = MotionOf(x);
        Equations equations;
        for (int side = 0; side < Side::Count; ++side) {
            const double end = side == Side::FrontArc ? 1.0 : side == Side::BackArc ? -1.0 : 0.0;
            const double flank = side == Side::LeftFlat ? 1.0 : side == Side::RightFlat ? -1.0 : 0.0;
            for (const std::size_t i : sides[side]) {
                const GPointDouble q = motion * points[i];
                const GVector3 p(points[i]), offset(q.x - end * x[HalfLength], q.y, 0.0);
                GVector3 outwards(end, flank, 0.0);  // which also serves at the very centre of an arc
                if (end != 0.0 && offset.Length() > 0.0) outwards = offset / offset.Length();
                equations.Add(Dot(offset, outwards) - x[HalfWidth],
                              {Dot(byTiltX * p, outwards), Dot(byTurn * p, outwards), Dot(byTiltY * p, outwards),
                               outwards.x, outwards.y, -end * outwards.x, -1.0});
            }
        }
        return equations;
    }

    void Measure(const GCloud& cloud, const GeneralSlotData& shape, double& maxDeviation,
                 double& rmsDeviation) const override {
        Oblong::computeStatistics(&cloud, ToCaller(shape), maxDeviation, rmsDeviation);
    }
};

}  // namespace

int GCloud::BestOblongCylinder(unsigned flags, GPointDouble& centre, GVector3& normal, GVector3& direction,
                               double& length, double& width, double& maxDeviation, double& rmsDeviation,
                               Thermometer*) const {
    Forced forced(flags);
    forced.Square = false;
    return FitPrism(*this, OblongSection(), forced, {centre, normal, direction, length, width}, maxDeviation,
                    rmsDeviation);
}

}  // namespace kyl::Data::Cloud

// What the fits of polygons and of oblong cylinders share: all but their cross-sections. For their sources only.
#pragma once

#include "kyl/data/cloud/fit/OutlineFit_internal.h"

namespace kyl::Algo::Approximation {
template <std::size_t N>
class NormalEquations;
}

namespace kyl::Data::Cloud::Fit::Prism {

// The first five take the points into the frame of the section, which lies about the origin, across z.
enum Unknown { TiltX, Turn, TiltY, MoveX, MoveY, HalfLength, HalfWidth, UnknownCount };
using Equations = Algo::Approximation::NormalEquations<UnknownCount>;
using Unknowns = std::array<double, UnknownCount>;
using Sides = std::vector<std::vector<std::size_t>>;  // the indices of the points on each

inline GPointDouble AnglesOf(const Unknowns& x) { return {x[TiltX], x[Turn], x[TiltY]}; }
inline Matrix3x4 MotionOf(const Unknowns& x) {
    return Algo::Approximation::GeneralSlotShared::buildTransformation(AnglesOf(x), x[MoveX], x[MoveY]);
}

// A kind of cross-section with two sizes. Inside the fit, direction and sizes mean what suits the section.
class Section {
public:
    explicit Section(std::size_t sideCount) : SideCount(sideCount) {}

    virtual GeneralSlotData FromCaller(const GeneralSlotData& shape) const = 0;
    virtual GeneralSlotData ToCaller(const GeneralSlotData& shape) const = 0;
    // Whether the centre stays level with the given one, instead of with the centroid.
    virtual bool KeepsLevel() const { return false; }
    virtual double GetReach(const GeneralSlotData& shape) const { return shape.length; }  // from tip to tip

    // The centre and the sizes that aren't forced, from the outermost points. The centroid is the origin.
    virtual void Estimate(const Points& points, const Forced& forced, GeneralSlotData& shape) const = 0;
    virtual bool HasSize(const Unknowns& x) const = 0;
    virtual void AssignByExtents(const Unknowns& x, const Points& points, Sides& sides) const = 0;  // without the sizes
    virtual void AssignNearest(const Unknowns& x, const Points& points, Sides& sides) const = 0;
    virtual Equations Linearise(const Unknowns& x, const Points& points, const Sides& sides,
                                const Forced& forced) const = 0;
    virtual void Measure(const GCloud& cloud, const GeneralSlotData& shape, double& maxDeviation,
                         double& rmsDeviation) const = 0;

    const std::size_t SideCount;

protected:
    ~Section() = default;
};

// Gives a GCloud::FitResult. Too few points, and what CheckForced refuses, change nothing. Other failures leave a null
// shape, with deviations of 0 for a normal or a direction shorter than 0.1, and else of 1e20.
int FitPrism(const GCloud& cloud, const Section& section, const Forced& forced, const ShapeArguments& shape,
             double& maxDeviation, double& rmsDeviation);

}  // namespace kyl::Data::Cloud::Fit::Prism

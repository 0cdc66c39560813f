// The edge of a hole whose wall wasn't scanned: in each direction from its centre, the innermost point of the sheet.
//
// The plane around the centre is divided into sections, 360 unless the parameters force a number, each of which keeps
// its point nearest to the axis. Runs of sections, 36 unless forced, then give one point each.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/feature/qzmm/InputParameter.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Data::Feature {
class FRoundSlot;
class FSquareSlot;
class GFeature;
}  // namespace kyl::Data::Feature

namespace kyl::Data::Feature::QZMM {

struct PolarSection {
    bool Filled = false;
    double Radius = 0.0;  // of the point, from the axis
    GPointDouble Point;
};

struct SectionPointMethod {  // which point a run of sections gives
    enum : int {
        Default = -1,  // ClosestToAverage for noisy data, else ClosestToOrigin
        ClosestToOrigin = 0,
        Average = 1,
        ClosestToAverage = 2,
    };
};

class PolarSections {
public:
    // The parameters must outlive it. Throws E_QZMM_Exception when they force a number below 1, or above a million.
    explicit PolarSections(const InputParameter& params);

    void Fill(const GCloud& cloud, const GPointDouble& origin, const GVector3& normal, const GVector3& xAxis);
    // Sections narrower than that take the innermost point of so wide a surrounding, as the outline of the feature has
    // it. Where the points lie farther apart than a section is wide, most hold none of the very edge.
    void WidenTo(double width, const GFeature& feature);
    // Whether at least that share of the sections lies between points that are less than four mean steps apart.
    bool AreWellDistributed(double minRatio) const;

    // The clouds of these three are new, and belong to the caller.
    // By a SectionPointMethod, unless the parameters force another. With a feature, the points maxDistance or more
    // outside of it don't count for an average.
    GCloud* ExtractPoints(int method, const GFeature* filterFeature, double maxDistance) const;
    // By the default method, or for a slot in noisy data by the next operation. May be null.
    GCloud* ExtractClosestPoints(const GFeature& feature, const GVector3& direction) const;
    // Fits the slot that is given across the direction, and extracts again without the points far outside of it, until
    // that changes little. Null when there are fewer than 18 points, or they give no slot.
    GCloud* ExtractClosestPointsOnNoisySlot(const FSquareSlot* squareSlot, const FRoundSlot* roundSlot,
                                            const GVector3& direction) const;

    const InputParameter& Parameters;
    Matrix3x4 Frame;  // from the world to the feature: its normal is the second axis
    std::uint32_t SectionCount = 360;
    std::uint32_t ExtractionCount = 36;
    std::vector<PolarSection> Sections;  // from the angle -pi on
};

}  // namespace kyl::Data::Feature::QZMM

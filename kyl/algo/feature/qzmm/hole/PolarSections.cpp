// A narrow section may hold no point of the very edge, so its innermost point lies too far out. Taking one point from a
// run of sections evens that out; and for slots, whose edge runs obliquely through the sections, a fitted slot tells
// which points to distrust.
#include "kyl/algo/feature/qzmm/hole/PolarSections.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <ranges>
#include <span>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"

namespace kyl::Data::Feature::QZMM {

using Steps = ProcessingSpecificities;
using std::numbers::pi;

namespace {

// A lazy view that copies nothing, so the sections must outlive it. Iterators found through it
// point into the sections themselves.
auto FilledOf(std::span<const PolarSection> sections) { return sections | std::views::filter(&PolarSection::Filled); }

// A count of zero would later be a divisor and a modulus, hence the lower limit.
std::uint32_t ReadCount(const InputParameter& params, InputParameterId id) {
    const int count = params.GetIntValue(id);
    if (count < 1 || count > 1'000'000)
        throw E_QZMM_Exception(QZ_EXIT_CODE__BAD_INPUT_PARAMETER, "Number of sectors to use is out of range.");
    return std::uint32_t(count);
}

// The default is settled first, by whether the data is noisy. A forced method then overrides that,
// and also one which the caller asked for by name.
int ChooseMethod(const InputParameter& params, int method) {
    if (method == SectionPointMethod::Default) {
        method = params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA) ? SectionPointMethod::ClosestToAverage
                                                                             : SectionPointMethod::ClosestToOrigin;
    }
    // The setting counts from 1 and the methods from 0, so 1 to 3 become 0 to 2. The fallback 0
    // and anything else out of range leave the method as it was.
    const int forced = IntOr(params, QZ_COMPUTATION_STRATEGY__FORCE_METHOD_IN_SECTOR, 0);  // counts from 1
    return forced >= 1 && forced <= 3 ? forced - 1 : method;
}

// Within the plane of the feature, and negative inside. Slots don't tell the sign themselves.
double SignedDistance(const GFeature& feature, const GPointDouble& p) {
    GPointDouble nearest;
    GVector3 outwards;
    const double distance = feature.PointDistance(p, false, &nearest, &outwards);
    const bool isSlot = feature.Type == GFeatureType::RoundSlot || feature.Type == GFeatureType::SquareSlot;
    // The offset from the nearest edge point runs against the outward direction when the point is
    // inside. A point 2 inside the edge of a slot thus gives -2.
    return isSlot && Dot(p - nearest, outwards) < 0.0 ? -distance : distance;
}

// Gives one point for a run of sections, or none if the run is empty. The filter takes part in the
// averaging methods alone; the closest to the origin is chosen without it.
std::optional<GPointDouble> PointOfRun(std::span<const PolarSection> run, int method, const GFeature* filter,
                                       double maxDistance) {
    auto filled = FilledOf(run);
    if (filled.empty()) return {};
    if (method == SectionPointMethod::ClosestToOrigin)
        return std::ranges::min_element(filled, {}, &PolarSection::Radius)->Point;
    if (method != SectionPointMethod::Average && method != SectionPointMethod::ClosestToAverage) return {};

    // Offsets from a nearby point are summed instead of whole coordinates, which keeps precision
    // when the cloud lies far from zero.
    const GPointDouble origin = filled.front().Point;
    GVector3 sum;
    int count = 0;
    for (const PolarSection& section : filled) {
        // The distance is signed, so with a positive limit points inside the filter pass however
        // deep they are. Written as a negation, the test also drops a distance that is not a
        // number.
        if (filter && !(SignedDistance(*filter, section.Point) < maxDistance)) continue;
        sum += section.Point - origin;
        ++count;
    }
    // The filter may reject the whole run, which then gives no point and spares the mean a
    // division by zero.
    if (count == 0) return {};
    const GPointDouble mean = origin + sum / count;
    if (method == SectionPointMethod::Average) return mean;
    const auto fromMean = [&](const PolarSection& section) { return (section.Point - mean).SquareLength(); };
    return std::ranges::min_element(filled, {}, fromMean)->Point;
}

// From the nominal slot; null when the fit fails.
template <class Slot>
std::unique_ptr<GFeature> FitSlot(const GCloud& points, const Slot& nominal, GVector3 normal) {
    constexpr auto flags = unsigned(GCloud::BestRectangleForce::ForceNormal);
    // Working copies: the fit starts from the nominal values and overwrites them with its own, so
    // the nominal slot stays unchanged.
    GPointDouble center = nominal.Center;
    GVector3 xDir = nominal.XDir;
    double length = nominal.Length, width = nominal.Width, largest = 0.0, rms = 0.0;
    // A square slot is fitted as a polygon with four corners, a round one as an oblong cylinder.
    // Anything but zero means failure.
    const int failed =
        std::is_same_v<Slot, FSquareSlot>
            ? points.BestN_Polygon(flags, 4, center, normal, xDir, length, width, largest, rms, nullptr)
            : points.BestOblongCylinder(flags, center, normal, xDir, length, width, largest, rms, nullptr);
    return failed ? nullptr : std::make_unique<Slot>(center, normal, xDir, length, width);
}

// Callers must be ready for this to return, and both go on sensibly: one answers false, the other
// still extracts its points.
void ReportBadDistribution(const InputParameter& params, OutputInformation& output) {
    Steps::ManageException(params, output, QZ_EXIT_CODE__TOO_SPARSE_INPUT_DATA,
                           "points are not well-distributed around the nominal center");
}

}  // namespace

// The two counts are replaced together or not at all, so a single setting can't upset their
// proportion.
PolarSections::PolarSections(const InputParameter& params) : Parameters(params) {
    if (params.IsParameterDefined(QZ_COMPUTATION_STRATEGY__SECTOR_NUMBER) &&
        params.IsParameterDefined(QZ_COMPUTATION_STRATEGY__SECTOR_EXTRACTION_NUMBER) &&
        IsOn(params, QZ_COMPUTATION_STRATEGY__FORCE_SECTOR_NUMBER)) {
        SectionCount = ReadCount(params, QZ_COMPUTATION_STRATEGY__SECTOR_NUMBER);
        ExtractionCount = ReadCount(params, QZ_COMPUTATION_STRATEGY__SECTOR_EXTRACTION_NUMBER);
    }
    // Must follow the choice of the count, as the other methods index the sections up to it.
    Sections.resize(SectionCount);
}

// Sorts the points by their angle around the normal and keeps the innermost of each section, in
// its original coordinates. Sections are not emptied first, so a second call would add to the
// earlier points.
void PolarSections::Fill(const GCloud& cloud, const GPointDouble& origin, const GVector3& normal,
                         const GVector3& xAxis) {
    Matrix3x3 rotation;
    rotation.InitFromVect(normal, 1, xAxis, 0);
    // Turns the normal into y and the given axis into x. The translation is the rotated origin,
    // negated, so that the origin itself lands on zero.
    Frame = Matrix3x4(rotation, -(rotation * GVector3(origin)));
    LogDetail(Parameters, "convert points in polar coordinates");
    LogDetail(Parameters, "number of sections to check: {}", SectionCount);
    LogDetail(Parameters, "polar conversion");

    for (const GPointDouble& p : Cloud::CloudRange(cloud, Cloud::Component::Coordinate())) {
        const GVector3 local = rotation * (p - origin);
        const double radius = std::sqrt(local.x * local.x + local.z * local.z);
        // A radius that is not a number would stick in its section, since no later comparison
        // could displace it.
        if (!std::isfinite(radius)) continue;
        // Maps the angle from [-pi, pi] to [0, SectionCount]. Of 360 sections, angle 0 falls in
        // section 180. An angle of exactly pi gives 360, one too many, which is why the index is
        // capped at the last section.
        const double place = (std::atan2(local.z, local.x) + pi) * SectionCount / (2.0 * pi);
        PolarSection& section = Sections[std::min(std::uint32_t(place), SectionCount - 1)];
        if (!section.Filled || section.Radius > radius) section = {true, radius, p};
    }

    if (!IsOn(Parameters, QZ_GLOBAL_STRATEGY__ALWAYS_DUMP_INTERMEDIATE_DATA)) return;
    GCloud moved(cloud), polar;
    moved *= Frame;
    DumpOf(Parameters).Cloud("transformedCloud", moved);
    for (std::uint32_t k = 0; k < SectionCount; ++k) {
        if (!Sections[k].Filled) continue;
        // Undoes the mapping above: the angle is that at which section k begins, -pi for the
        // first.
        polar.AddPointInMemory(GPointDouble(Sections[k].Radius, 0.0, k * 2.0 * pi / SectionCount - pi));
    }
    DumpOf(Parameters).Cloud("SectionPointsInPolarCoord", polar);
}

// Replaces the point of each filled section by the innermost one found within the given width
// around it. Innermost goes by distance from the feature and not by radius, because along a slot
// the radius of the edge itself changes. Empty sections stay empty, and neighbours may end up with
// the same point.
void PolarSections::WidenTo(double width, const GFeature& feature) {
    // Read from a copy: otherwise a point moved into one section would be passed on to the next,
    // and the window would grow without limit.
    const std::vector<PolarSection> narrow = Sections;
    std::vector<double> distances;
    for (const PolarSection& section : narrow)
        distances.push_back(section.Filled ? SignedDistance(feature, section.Point) : 0.0);
    for (std::uint32_t k = 0; k < SectionCount; ++k) {
        // A radius of zero would make the arc below zero, and that is a divisor.
        if (!narrow[k].Filled || narrow[k].Radius == 0.0) continue;
        // The arc that one section spans at this radius, so that a section farther out looks at
        // fewer neighbours for the same width.
        const double own = narrow[k].Radius * 2.0 * pi / SectionCount;
        // Half the width to either side, in whole sections. At radius 10 with 360 sections the arc
        // is about 0.175, so a width of 4 reaches 11 sections. The cap is a twelfth of the circle,
        // here 30, which holds near the centre, where the arcs are tiny.
        const auto reach = std::uint32_t(std::min(width / (2.0 * own), SectionCount / 12.0));
        std::uint32_t innermost = k;
        // Starts one full turn up, so that going back from section 0 doesn't drop below zero in
        // unsigned numbers; the modulo takes the turn off again.
        for (std::uint32_t i = SectionCount - reach; i <= SectionCount + reach; ++i) {
            const std::uint32_t other = (k + i) % SectionCount;
            if (narrow[other].Filled && distances[other] < distances[innermost]) innermost = other;
        }
        Sections[k] = narrow[innermost];
    }
}

// Judges by the distances between successive points, not by the number of empty sections: a sparse
// but even ring passes, while a gap much longer than the mean step fails.
bool PolarSections::AreWellDistributed(double minRatio) const {
    constexpr double LongStep = 4.0;  // in mean steps

    std::vector<std::uint32_t> filled;
    for (std::uint32_t k = 0; k < SectionCount; ++k)
        if (Sections[k].Filled) filled.push_back(k);
    // If the last filled section is section 0, it is the sole one, and there is no ring to judge.
    if (filled.empty() || (filled.back() == 0 && SectionCount > 1)) return false;

    // The first point is measured from the last, which closes the ring.
    const auto stepTo = [&](std::size_t i) {
        return (Sections[filled[i]].Point - Sections[i == 0 ? filled.back() : filled[i - 1]].Point).Length();
    };
    double mean = 0.0;
    for (std::size_t i = 0; i < filled.size(); ++i) mean += stepTo(i);
    mean /= double(filled.size());
    LogDetail(Parameters, "average distance between section points: {}", mean);

    // A short step vouches for the empty sections that it passes.
    std::uint32_t valid = 0;
    // With 10 sections, of which 3 and 4 are empty, a short step from 2 to 5 adds 3 and the count
    // reaches 10, a ratio of 1. Were that step too long, 7 would remain, a ratio of 0.7.
    for (std::size_t i = 0; i < filled.size(); ++i)
        if (stepTo(i) < LongStep * mean) valid += i == 0 ? filled[0] + 1 : filled[i] - filled[i - 1];
    const double ratio = double(valid) / SectionCount;
    LogDetail(Parameters, "number of valid sections: {}", valid);
    LogDetail(Parameters, "percentage of valid sections: {}", ratio);

    if (IsOn(Parameters, QZ_GLOBAL_STRATEGY__ALWAYS_DUMP_INTERMEDIATE_DATA)) {
        GCloud points;
        for (const std::uint32_t k : filled) points.AddPointInMemory(Sections[k].Point);
        DumpOf(Parameters).Cloud("New_ClosestPoints_OneByAngle", points);
    }
    return ratio >= minRatio;
}

// Splits the sections into equal runs and takes at most one point from each, so the result may
// hold fewer points than asked for, or none. The caller owns the returned cloud.
GCloud* PolarSections::ExtractPoints(int method, const GFeature* filterFeature, double maxDistance) const {
    method = ChooseMethod(Parameters, method);
    LogDetail(Parameters, "number of sections to extract (in a well-distributed way): {}", ExtractionCount);
    // Kept as a fraction, so that rounding is spread over the runs. 360 sections in 100 runs make
    // 3.6 each, with starts at 0, 3, 7, 10 and 14.
    const double runLength = double(SectionCount) / ExtractionCount;
    const auto start = [&](std::uint32_t run) {
        // One run ends where the next starts, so none overlap. With more runs than sections some
        // are empty and give no point. The cap keeps the end within the vector.
        return Sections.begin() + std::min(std::uint32_t(run * runLength), SectionCount);
    };
    auto points = std::make_unique<GCloud>();
    for (std::uint32_t run = 0; run < ExtractionCount; ++run) {
        if (const auto p = PointOfRun({start(run), start(run + 1)}, method, filterFeature, maxDistance))
            points->AddPointInMemory(*p);
    }
    return points.release();
}

// Noisy slots take the iterative way, which can return null; the simple way returns a cloud,
// though perhaps an empty one. The caller owns either.
GCloud* PolarSections::ExtractClosestPoints(const GFeature& feature, const GVector3& direction) const {
    const auto* const squareSlot = dynamic_cast<const FSquareSlot*>(&feature);
    const auto* const roundSlot = dynamic_cast<const FRoundSlot*>(&feature);
    if (Parameters.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA) && (squareSlot || roundSlot))
        return ExtractClosestPointsOnNoisySlot(squareSlot, roundSlot, direction);

    std::unique_ptr<GCloud> points(ExtractPoints(SectionPointMethod::Default, nullptr, 0.0));
    LogDetail(Parameters, "number of points extracted: {}", points->GetNumber());
    DumpOf(Parameters).Cloud("ClosestPoints", *points);
    return points.release();
}

// Alternates between choosing points and fitting a slot to them: each fit serves as the filter for
// the next choice, until the band hardly changes. The result is the last set that was large enough
// and could be fitted, or null if the first round already failed.
GCloud* PolarSections::ExtractClosestPointsOnNoisySlot(const FSquareSlot* squareSlot, const FRoundSlot* roundSlot,
                                                       const GVector3& direction) const {
    constexpr int MostIterations = 10;        // of choosing points by the last fit
    constexpr std::size_t FewestPoints = 18;  // for a fit to be trusted
    constexpr double BandShare = 0.666;       // of the greatest distance from the fitted slot
    constexpr double Settled = 0.01;          // for the band, and for its relative change

    LogDetail(Parameters, "improve selected points because the data is flagged noisy");
    std::unique_ptr<GCloud> accepted;
    std::unique_ptr<GFeature> fit;
    double band = 0.0;  // means nothing without a fit
    for (int i = 1; i <= MostIterations; ++i) {
        // In the first round there is no fit yet, so nothing is filtered. This must run before the
        // fit is replaced below.
        std::unique_ptr<GCloud> points(ExtractPoints(SectionPointMethod::ClosestToAverage, fit.get(), band));
        LogDetail(Parameters, "number of points extracted: {}", points->GetNumber());
        DumpOf(Parameters).Cloud("IterativeClosestPoints_iter_" + std::to_string(i), *points);
        const bool areEnough = points->GetNumber() >= FewestPoints;
        if (!areEnough) LogWarning(Parameters, "not enough extracted points");

        // Starts from the nominal slot in each round and not from the last fit, so a poor fit
        // isn't carried on as a starting value.
        fit = squareSlot  ? FitSlot(*points, *squareSlot, direction)
              : roundSlot ? FitSlot(*points, *roundSlot, direction)
                          : nullptr;
        double evolution = 0.0;
        if (fit) {
            DumpOf(Parameters).Feature("intermediateBestFit_iter_" + std::to_string(i), *fit);
            double farthest = 0.0;
            // Looks at the points of all filled sections, including those the filter left out, so
            // the band reflects the whole spread.
            for (const PolarSection& section : FilledOf(Sections))
                farthest = std::max(farthest, std::abs(SignedDistance(*fit, section.Point)));
            // The evolution stays 0 here, which accepts this round's points and ends the loop. It
            // also keeps a band of about zero from becoming a divisor.
            if (farthest < Math::Utility::s_AbsoluteAccuracy) {
                LogDetail(Parameters,
                          "maximum distance between best fit and section points is very small: stop iteration");
            } else {
                // A greatest distance of 3 gives a band of 1.998. In the first round the old band
                // is 0, so the change is 1 and the loop goes on. If the next distance is 2.99, the
                // band is 1.991 and the change about 0.003, which counts as settled.
                const double before = std::exchange(band, BandShare * farthest);
                evolution = std::abs(before - band) / band;
                LogDetail(Parameters, "maximum distance to use between best fit and section points: {}", band);
                LogDetail(Parameters, "relative distance evolution: {}", evolution);
            }
        } else {
            LogWarning(Parameters, "error while computing maximum distance between best fit and section points");
        }
        // Leaves before the points are accepted, so those of the round before remain the result.
        if (!fit || !areEnough) {
            LogWarning(Parameters, "error during iteration: use previously iteration result");
            break;
        }
        accepted = std::move(points);
        if (band <= Settled || evolution <= Settled) break;
    }
    return accepted.release();
}

// A check on its own, which extracts nothing. Half of the sections must be valid unless another
// share is both defined and forced.
bool Steps::ArePointsWellLocatedAroundCenter(const InputParameter& params, OutputInformation& output,
                                             const PointCloud& cloud, const GPointDouble& center,
                                             const GVector3& normal, const GVector3& xAxis) {
    constexpr auto share = QZ_COMPUTATION_STRATEGY__MIN_PERCENTAGE_OF_POINT_REPARTITION;
    LogStep(params, "check if points are well located around plane center");
    PolarSections sections(params);
    sections.Fill(cloud.Convert(), center, normal, xAxis);
    const bool isForced = IsOn(params, QZ_COMPUTATION_STRATEGY__FORCE_MIN_PERCENTAGE_OF_POINT_REPARTITION) &&
                          params.IsParameterDefined(share);
    if (sections.AreWellDistributed(isForced ? params.GetDoubleValue(share) : 0.5)) return true;
    ReportBadDistribution(params, output);
    return false;
}

// Measures the distribution, warns or reports, and then extracts points in either case, provided
// that the report returns. In that last branch the warning keeps the value the caller gave it.
PointCloud Steps::ExtractClosestPointsFromOrigin(const InputParameter& params, OutputInformation& output,
                                                 const PointCloud& cloud, const GFeature& feature,
                                                 const GVector3& direction, bool& warning) {
    constexpr double EdgeWidth = 4.0;  // in spacings: the innermost point of that is hardly ever off the edge
    LogStep(params, "get points close to the nominal center");
    PolarSections sections(params);
    sections.Fill(cloud.Convert(), feature.Center, feature.Normal, feature.XDir);

    // The first pass is strict and only warns: a gap may just mean that the nominal centre is off.
    const bool isFirstPass = output.ExtractionCount == 1;
    double least = params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MIN_PERCENTAGE_OF_POINT_REPARTITION);
    if (isFirstPass && !IsOn(params, QZ_COMPUTATION_STRATEGY__FORCE_MIN_PERCENTAGE_OF_POINT_REPARTITION)) least = 0.95;
    // Must be judged before the sections are widened. Widening repeats points in neighbouring
    // sections, and the zero steps between them would pull down the mean by which gaps are
    // recognised.
    if (sections.AreWellDistributed(least))
        warning = false;
    else if (isFirstPass)
        warning = true;
    else
        ReportBadDistribution(params, output);
    // The width follows the density of the cloud: points 0.5 apart on average give a window 2
    // wide.
    sections.WidenTo(EdgeWidth * Algo::CloudToolbox::ComputeMeanDistance(cloud), feature);
    return sections.ExtractClosestPoints(feature, direction);
}

}  // namespace kyl::Data::Feature::QZMM

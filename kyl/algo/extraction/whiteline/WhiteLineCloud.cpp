// How bright paint looks depends on range, angle and wear. So the threshold is found anew in each sphere, by Otsu's
// method: it is the split of the histogram with the greatest variance between the two classes.
//
// The reflectances are read once into a list. Threshold and classes both go by that, and dark paint is flipped there.
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "kyl/algo/extraction/whiteline/WhiteLineExtractor.h"
#include "kyl/algo/segmentation/cloud/CloudExplode.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/cloud/query/SurfaceReach_internal.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/platform/Exception.h"

namespace kyl::Algo::Extraction::WhiteLineExtractor {

namespace Component = Data::Cloud::Component;
using Data::Cloud::CloudCursor;
using Data::Cloud::CloudRange;
using Reflectances = std::vector<float>;  // one for each point

namespace {

constexpr float NoValue = Data::Primitive::ColorValue::NoValue;
constexpr std::size_t FewestPoints = 10;  // of a stretch of paint; fewer are specks
constexpr int Bins = 64;                  // the last one holds the greatest value alone

// NaN fails this comparison as well, so it counts as no value. Minus infinity passes, and is dealt
// with in FindOtsuThreshold.
bool IsValid(float reflectance) { return reflectance < NoValue; }

// A component for a range that reads as another one does, also where a subset lacks the data.
template <class Read>
struct IfPresent {
    static constexpr bool Writes = false;
    Read Inner;

    struct Reader : Read::Reader {
        Reader(const IfPresent& tag, const GCloud& cloud) : Read::Reader(tag.Inner, cloud) {}
        // A null address means that this subset lacks the data. Its points then read as nullopt
        // instead of going through the base Get, but still take their turn in the range, so there
        // remains one value for each point.
        auto Get(const CloudCursor& cursor) const {
            return this->GetAddress() ? std::optional(Read::Reader::Get(cursor)) : std::nullopt;
        }
    };
    template <int IsConst>
    using Access = Reader;
};

Reflectances ReadReflectances(const GCloud& cloud, int source) {
    Reflectances values;
    values.reserve(cloud.GetNumber());
    if (source == FromColorValues) {
        const float min = cloud.GetValMin(), max = cloud.GetValMax();
        for (const auto colour : CloudRange(cloud, IfPresent<Component::ReadUntypedColor>{}))
            values.push_back(colour ? colour->GetValue(min, max) : NoValue);
    } else if (Data::ExtraData::Details::GetCloudExtraDataConversionPolicy<float>(source)) {
        for (const auto value : CloudRange(cloud, IfPresent<Component::ReadExtraDataPID<float>>{{source}}))
            values.push_back(value.value_or(NoValue));
    }
    // A source that can't be read has added nothing by now. All points then get NoValue here, and
    // the search for a threshold ends in NoContrast. Classify relies on the list being as long as
    // the cloud.
    values.resize(cloud.GetNumber(), NoValue);
    return values;
}

// Without a valid value the range comes out inverted, which FindOtsuThreshold recognises by min <
// max failing.
std::pair<double, double> RangeOf(const Reflectances& values) {
    double min = std::numeric_limits<double>::max(), max = -min;
    for (const float value : values)
        if (IsValid(value)) min = std::min<double>(min, value), max = std::max<double>(max, value);
    return {min, max};
}

// Mirrors the valid values within their own range: between 0.2 and 0.8, a 0.3 becomes 0.7. The
// range stays as it was, and points without a value stay without one.
void FlipIntensities(Reflectances& values) {
    const auto [min, max] = RangeOf(values);
    for (float& value : values)
        if (IsValid(value)) value = float(max - value + min);
}

unsigned FindOtsuThreshold(const Reflectances& values, double& threshold) {
    const auto [min, max] = RangeOf(values);
    // This catches equal values as well as the inverted range of a list without valid ones. The
    // bins below are found by dividing by max - min.
    if (!(min < max)) return ThresholdResult::NoContrast;
    // Testing min is enough, since a value below NoValue can't be plus infinity.
    if (!std::isfinite(min)) return ThresholdResult::InfiniteValue;

    std::array<double, Bins> histogram{};
    double count = 0.0, sum = 0.0;
    for (const float value : values) {
        if (!IsValid(value)) continue;
        // Scaling by 63 rather than 64 gives the greatest value the index 63, still inside the
        // array. For 0, 10.5, 50 and 63 the bins are 0, 10, 50 and 63.
        const int bin = int((value - min) / (max - min) * (Bins - 1));
        ++histogram[bin];
        ++count;
        sum += bin;
    }

    // The first and the last bin aren't empty, so neither class is.
    int lastDark = 0;
    double greatest = 0.0, darkCount = 0.0, darkSum = 0.0;
    for (int bin = 0; bin + 1 < Bins; ++bin) {
        darkCount += histogram[bin];
        darkSum += bin * histogram[bin];
        // The gap is darkCount times the distance of the dark mean from the overall mean. Squared
        // and divided by the product of both counts, it equals the variance between the classes,
        // without the light mean being computed. With bins 0, 10, 50 and 63, the split after bin
        // 10 has a gap of 2 * 123 / 4 - 10 = 51.5 and a variance of 663.
        const double gap = darkCount * sum / count - darkSum;
        const double variance = gap * gap / (darkCount * (count - darkCount));
        // Empty bins between the classes repeat the same variance. The strict comparison keeps the
        // first of them, so the threshold lies just above the dark class: after bin 10 in that
        // example, which makes it 11.
        if (variance > greatest) greatest = variance, lastDark = bin;
    }
    // Rounding could lift the edge of bin 62 a little above max, and then not even the brightest
    // point would reach the threshold.
    threshold = std::min(min + (lastDark + 1) * (max - min) / (Bins - 1), max);
    return ThresholdResult::Found;
}

void Classify(const GCloud& cloud, const Reflectances& values, double threshold, GCloud& white, GCloud* below) {
    Data::Cloud::GCloudPointData toWhite, toBelow;
    auto value = values.begin();
    for (const GPointDouble& point : CloudRange(cloud, Component::Coordinate())) {
        // The iterator has to advance before a point is skipped, or all later points would get the
        // reflectance of another one. The values must be in the order of this cloud's points.
        const float reflectance = *value++;
        if (!IsValid(reflectance)) continue;
        toWhite.Point = toBelow.Point = &point;
        if (reflectance >= threshold)
            white.AddPoint(toWhite, true);
        else if (below)
            below->AddPoint(toBelow, true);
    }
}

// How far apart the scan's lines lie shows in the road, as a strip of paint is too narrow for it.
unsigned KeepLargestPart(const GCloud& road, GCloud& white) {
    using Segmentation::CloudExplode;
    // The handle only borrows the cloud, which belongs to the caller.
    const PointCloud handle(&white, Data::Conversion::DontTakeOwnership());
    const double distance = Data::Cloud::ReachAcrossLines(road, 2.0 * CloudToolbox::ComputeMeanDistance(handle));
    auto [parts, code] = CloudExplode::Compute(
        {.Cloud = &handle, .Distance = distance, .SmallPartSize = FewestPoints, .MaxNbOfParts = 1});
    if (code == CloudExplode::ExitCode::Interrupted) return CloudResult::Exception;
    // No part has enough points. The caller's cloud is left with all the bright points, as it is
    // replaced only on success.
    if (parts.Clouds.empty()) return CloudResult::TooFewWhitePoints;
    white = std::move(parts.Clouds.front().Convert());
    return CloudResult::Done;
}

}  // namespace

std::vector<double> GetReflectanceHistogram(const GCloud& cloud, double& min, double& max, int source) try {
    // Sets both outputs before anything is read, so that they hold the empty range even if reading
    // throws.
    std::tie(min, max) = RangeOf({});
    Reflectances values = ReadReflectances(cloud, source);
    // The result is the list of valid values itself, not counts for bins, so it can be shorter
    // than the cloud.
    std::erase_if(values, [](float value) { return !IsValid(value); });
    std::tie(min, max) = RangeOf(values);
    return {values.begin(), values.end()};
} catch (...) {
    HandleException();
    return {};
}

unsigned ComputeReflectThreshold(const GCloud& cloud, double& threshold, int source) try {
    if (cloud.GetNumber() == 0) return ThresholdResult::EmptyCloud;
    return FindOtsuThreshold(ReadReflectances(cloud, source), threshold);
} catch (...) {
    HandleException();
    return ThresholdResult::Exception;
}

unsigned ExtractWhiteLineCloud(const GCloud& cloud, const GPointDouble& seed, double radius, unsigned options,
                               GCloud& white, GCloud* below, int source) try {
    GCloud inSphere;
    if (SplitByShape(cloud, Data::Feature::FSphere(seed, radius), {.Inside = &inSphere}) != 1)
        return CloudResult::SelectionFailed;
    if (inSphere.GetNumber() < FewestPoints) return CloudResult::TooFewPointsInSphere;

    // Read from the sphere's own cloud, not from the input, because Classify pairs these values
    // with its points one by one.
    Reflectances values = ReadReflectances(inSphere, source);
    // Flipping must come before the threshold is sought. From then on paint is the bright class in
    // either case, and Classify needs no second rule.
    if (options & CloudOption::DarkPaint) FlipIntensities(values);
    double threshold = 0.0;
    // Equal, absent and infinite values all end here, before either output cloud has been touched.
    if (FindOtsuThreshold(values, threshold) != ThresholdResult::Found) return CloudResult::NoThreshold;
    Classify(inSphere, values, threshold, white, below);

    if (options & CloudOption::LargestPart) return KeepLargestPart(inSphere, white);
    // Counts whatever the cloud holds, including points that the caller had in it before.
    return white.GetNumber() < FewestPoints ? CloudResult::TooFewWhitePoints : CloudResult::Done;
} catch (...) {
    HandleException();
    return CloudResult::Exception;
}

}  // namespace kyl::Algo::Extraction::WhiteLineExtractor

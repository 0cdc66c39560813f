#include "kyl/algo/surveying/TargetIntensity.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

#include "kyl/algo/surveying/TargetIntensity_internal.h"
#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/CloudUtility.h"

namespace kyl::Algo::Surveying {

using Data::Primitive::ColorValue;

namespace {

constexpr int Bins = 128;  // of the histogram of intensities
using Histogram = std::array<std::uint32_t, Bins>;

// The bin halfway between the mean of those below it and the mean of the others.
int FindMiddleBin(const Histogram& histogram) {
    int low = 0, high = Bins - 1;
    for (int step = 0; step < 8; ++step) {
        const int middle = (low + high) / 2;
        double counts[2] = {}, sums[2] = {};  // below the middle, and from there on
        for (int i = 0; i < Bins; ++i) {
            counts[i >= middle] += histogram[std::size_t(i)];
            sums[i >= middle] += double(i) * histogram[std::size_t(i)];
        }
        const bool isTooHigh =
            counts[0] != 0.0 && (counts[1] == 0.0 || middle - sums[0] / counts[0] > sums[1] / counts[1] - middle);
        (isTooHigh ? high : low) = middle;
    }
    return (low + high) / 2;
}

// The range that the cloud keeps isn't asked: it is that of the whole scan, in which one reflector may outshine the
// target by far, and it may be older than the values.
std::pair<float, float> FindRange(const CloudCore& cloud, int typeId) {
    if (typeId != -1) return Data::Cloud::CloudUtility::ComputeExtradataRange<float>(cloud, typeId);
    float min = ColorValue::NoValue, max = -ColorValue::NoValue;
    ForEachValue(cloud, typeId, [&](const GPointDouble&, float value) {
        if (value < ColorValue::NoValue) min = std::min(min, value), max = std::max(max, value);
    });
    return min <= max ? std::pair(min, max) : std::pair(0.0f, 0.0f);
}

}  // namespace

float FindThreshold(const GCloud& cloud, int typeId) {
    const auto [min, max] = FindRange(cloud, typeId);
    const float width = max - min;
    if (!(width >= float(Math::Utility::s_AbsoluteAccuracy))) return max;

    Histogram histogram{};
    ForEachValue(cloud, typeId, [&, low = min, high = max](const GPointDouble&, float value) {
        if (value >= low && value <= high) ++histogram[std::size_t((value - low) / width * (Bins - 1))];
    });
    return min + float(FindMiddleBin(histogram)) * width / (Bins - 1);
}

void SeparateTargetByIntensity(const GCloud& cloud, GCloud& high, GCloud& low, float threshold, int typeId) {
    ForEachValue(cloud, typeId, [&](const GPointDouble& point, float value) {
        if (value < ColorValue::NoValue) (value >= threshold ? high : low).AddPointInMemory(point);
    });
}

}  // namespace kyl::Algo::Surveying

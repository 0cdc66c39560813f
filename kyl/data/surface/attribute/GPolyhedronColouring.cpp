// Colours from clouds. These are merged into one, so that a vertex costs one search however many they are.
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;
using Primitive::ColorValue;

namespace {

constexpr std::uint8_t Grey[3] = {128, 128, 128};

// No colour when there is no point within the distance.
ColorValue ColorNear(const GCloud& cloud, const GPointDouble& place, double distance) {
    GPointDouble closest;
    std::uint64_t index = 0;
    // The search leaves out what lies exactly at its limit, so it reaches a little farther.
    if (cloud.GetClosestPoint(place, closest, nullptr, 1.01 * distance, &index) != 0) return {};
    if ((closest - place).SquareLength() > distance * distance) return {};
    return ColorValue(cloud.GetPoint(index).colour);
}

}  // namespace

int GPolyhedron::PutColorOnVertex(const Collection::TableSimpleOf<GCloud>& clouds, double maximumDistance, int mode,
                                  const unsigned char* defaultColour, Thermometer* progress) try {
    std::vector<const GCloud*> colored;
    for (const GCloud* const cloud : clouds)
        if (cloud && (cloud->GetType() == GCloud::RgbColor || cloud->GetType() == GCloud::Intensity))
            colored.push_back(cloud);
    if (colored.empty() || colored.front()->GetNumber() == 0) return ColouringResult::NotAllClouds;

    ProgressStages stages(progress, {1, 4});
    General::ThermProgress steps(stages.Next(), double(colored.size() + 1));
    GCloud all;
    for (const GCloud* const cloud : colored) {
        all += *cloud;
        steps.Progress(1.0, ProgressMode::Increment);
    }
    all.OptimStructEnable(GCloud::WaitMode::Wait, nullptr, nullptr);

    if (GetType() != CompressedValue) SetType(GetType() == FloatValue ? CompressedValue : RgbColor);
    const double distance = maximumDistance > 0.0 ? maximumDistance : BoxOfTriangles(*this).GetMaxDimension() / 100.0;
    const auto paint = [&](MeshVertex* v) {
        std::uint8_t rgb[3];
        if (ColorNear(all, v->Position, distance).GetRGB(rgb) == 0)
            v->Colour.SetRGB(rgb);
        else if (mode == FarVertices::GetDefaultColour || !v->Colour.IsColour())
            v->Colour.SetRGB(defaultColour ? defaultColour : Grey);
    };
    ParallelForEach(MakeBlockedRange(Vertices), paint, stages.Next());
    return colored.size() == clouds.size() ? ColouringResult::Done : ColouringResult::NotAllClouds;
} catch (...) {
    HandleException();
    return ColouringResult::Failure;
}

}  // namespace kyl::Data::Surface

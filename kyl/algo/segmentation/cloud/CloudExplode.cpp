// All parts are numbered first (ConnectedParts.cpp). Clouds are made only of those that are kept in the end.
#include "kyl/algo/segmentation/cloud/CloudExplode.h"

#include <algorithm>
#include <new>

#include "kyl/algo/segmentation/cloud/ConnectedParts_internal.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/cloud/split/PointGroups_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Segmentation {

using ExitCode = CloudExplode::ExitCode;

namespace {

constexpr std::uint32_t DefaultMaxNbOfParts = 1000;  // the largest ones; the rest is left out
constexpr double DefaultDistanceInSpacings = 3.0;
// A clone has a bit for each stored point of the whole cloud, a copy 96 bits or more for each of its own. A thousand
// clones of a large cloud would take several times its memory.
constexpr std::size_t BitsPerCopiedPoint = 96;

struct Choice {
    std::vector<std::uint32_t> Parts;  // the largest first; equal ones as they were found
    ExitCode Code;
};

Choice ChooseParts(const std::vector<std::uint32_t>& sizes, const CloudExplode::Input& iParam) {
    std::vector<std::uint32_t> parts;
    for (std::uint32_t part = 0; part < sizes.size(); ++part)
        if (sizes[part] > iParam.SmallPartSize) parts.push_back(part);
    std::ranges::stable_sort(parts, std::greater(), [&](std::uint32_t part) { return sizes[part]; });

    const std::size_t limit = iParam.MaxNbOfParts != 0 ? iParam.MaxNbOfParts : DefaultMaxNbOfParts;
    const ExitCode small = parts.size() < sizes.size() ? ExitCode::SmallPartsRejected : ExitCode::Success;
    const ExitCode many = parts.size() > limit ? ExitCode::PartsOverLimit : ExitCode::Success;
    parts.resize(std::min(parts.size(), limit));
    return {std::move(parts), ExitCode(std::uint32_t(small) | std::uint32_t(many))};
}

// Group g is the g-th chosen part, and a last group has the points of all others.
Data::Cloud::PointGroups GroupByChoice(const GCloud& cloud, ConnectedParts parts, const Choice& choice) {
    const auto rejected = std::uint32_t(choice.Parts.size());
    std::vector<std::uint32_t> groupOfPart(parts.Sizes.size(), rejected);
    for (std::uint32_t group = 0; group < rejected; ++group) groupOfPart[choice.Parts[group]] = group;
    for (std::uint32_t& part : parts.PartOfPoint) part = groupOfPart[part];
    return {cloud, parts.PartOfPoint, rejected + 1u};
}

Result<CloudExplode::Output, ExitCode> Run(const CloudExplode::Input& iParam) {
    const GCloud& cloud = iParam.Cloud->Convert();
    ProgressStages progress(iParam.ProgressBar, {iParam.Distance > 0.0 ? 0.0 : 1.0, 6.0, 1.0});
    progress.Next();
    const double distance = iParam.Distance > 0.0
                                ? iParam.Distance
                                : DefaultDistanceInSpacings * CloudToolbox::ComputeMeanDistance(*iParam.Cloud);
    ConnectedParts parts = FindConnectedParts(cloud, distance, Gaps::MayBeBridged, progress.Next());
    const Choice choice = ChooseParts(parts.Sizes, iParam);
    const Data::Cloud::PointGroups groups = GroupByChoice(cloud, std::move(parts), choice);

    CloudExplode::Output output;
    const std::size_t rejected = choice.Parts.size();
    General::ThermProgress steps(progress.Next(), double(rejected));
    for (std::size_t group = 0; group < rejected; ++group) {
        steps.Progress(1.0, ProgressMode::Increment);
        if (groups.CountPoints(group) == 1) {
            output.IsolatedPoints.push_back(groups.GetFirstPoint(group));
            continue;
        }
        GCloud& part = output.Clouds.emplace_back(groups.MakeCloud(group)).Convert();
        if (part.AutoCompacts) part.Compact(part.GetNumber() * BitsPerCopiedPoint < part.GetNumberGlobal());
    }
    if (iParam.FillRejectedCloud && groups.CountPoints(rejected) > 0) output.RejectedCloud = groups.MakeCloud(rejected);
    return {std::move(output), choice.Code};
}

}  // namespace

Result<CloudExplode::Output, ExitCode> CloudExplode::Compute(const Input& iParam) {
    try {
        return Run(iParam);
    } catch (const Exception::CriticalException&) {
        HandleException();
    } catch (const std::bad_alloc&) {
        HandleException();
    }
    return {{}, ExitCode::Interrupted};
}

}  // namespace kyl::Algo::Segmentation

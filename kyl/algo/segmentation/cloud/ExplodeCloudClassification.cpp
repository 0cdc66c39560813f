/*
 * Splits a cloud by its class numbers with the splitter that the split by values uses too. Run
 * wraps the input in a handle that doesn't own it, requires a class on each point, and lets the
 * class serve as both key and label. The clones come back sorted by key, so the output has the
 * lowest class first.
 */
#include "kyl/algo/segmentation/cloud/ExplodeCloudClassification.h"

#include "kyl/algo/segmentation/cloud/ExplodeCloudByValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"

namespace kyl::Algo::Segmentation {

using Data::ExtraData::CloudClassificationExtraData;
using ExitCode = ExplodeCloudClassification::ExitCode;

namespace {

Result<ExplodeCloudClassification::Output, ExitCode> Run(const ExplodeCloudClassification::Input& iParam) {
    DebugTool::Dump().Cloud("InputCloud", iParam.InputCloud);
    // The handle wants a non-const pointer and must not delete the caller's cloud; Run only reads
    // through it.
    const PointCloud cloud(const_cast<GCloud*>(&iParam.InputCloud), Data::Conversion::DontTakeOwnership());
    if (!cloud.IsExtraDataDefinedOnAllPoints(General::GetFactoryTypeId<CloudClassificationExtraData>()))
        return {{}, ExitCode::NoClassification};

    using Reader = Data::Cloud::Component::ReadExtraData<CloudClassificationExtraData>;
    using Splitter = Details::ExplodeCloudByValues<std::uint8_t, Reader>;
    const auto keyOf = [](std::uint8_t pointClass) { return std::pair(std::size_t(pointClass), pointClass); };
    auto [triples, code] = Splitter::Compute(cloud, keyOf, Reader(), iParam.ProgressBar);
    if (code != Splitter::ExitCode::Success) return {{}, ExitCode::ExplodeFailed};

    ExplodeCloudClassification::Output output;
    output.Clouds.reserve(triples.size());
    // The cloud is moved out of its handle first and compacted in its final place.
    for (auto& [key, pointClass, part] : triples)
        output.Clouds.emplace_back(pointClass, std::move(part.Convert())).second.AutoCompact();
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<ExplodeCloudClassification::Output, ExitCode> ExplodeCloudClassification::Compute(const Input& iParam) {
    KYL_TRACE(iParam.InputCloud, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExplodeFailed, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation

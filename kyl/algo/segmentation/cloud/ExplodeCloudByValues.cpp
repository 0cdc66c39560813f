/*
 * Turns the chosen values of a cloud, its own floats or intensities or an extra data type, into
 * doubles and splits the points by the key made of each. Compute guards Run, which checks the
 * source of the values and picks a reader with a matching conversion; Explode then hands both to
 * the shared splitter and compacts the clones.
 */
#include "kyl/algo/segmentation/cloud/ExplodeCloudByValues.h"

#include "kyl/algo/segmentation/cloud/ExplodeCloudByValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"

namespace kyl::Algo::Segmentation {

namespace Component = Data::Cloud::Component;
using ExitCode = ExplodeCloudByValues::ExitCode;
using Input = ExplodeCloudByValues::Input;
using Outcome = Result<ExplodeCloudByValues::Output, ExitCode>;

namespace {

// valueOf makes a number of what the reader reads from the extra data of that type.
template <class Reader, class ValueOf>
Outcome Explode(const Input& iParam, int typeId, const Reader& reader, const ValueOf& valueOf) {
    // The splitter needs a value on each point. An empty cloud has none to read, so it isn't
    // refused for lacking the extra data.
    if (!iParam.Cloud->IsEmpty() && !iParam.Cloud->IsExtraDataDefinedOnAllPoints(typeId))
        return {{}, ExitCode::ExplodeFailed};
    const auto keyOf = [&](const auto& read) {
        const double value = valueOf(read);
        return std::pair(iParam.KeyFunction(value), value);
    };
    using Splitter = Details::ExplodeCloudByValues<double, Reader>;
    auto [triples, code] = Splitter::Compute(*iParam.Cloud, keyOf, reader, iParam.ProgressBar);
    if (code != Splitter::ExitCode::Success) return {{}, ExitCode::ExplodeFailed};
    for (auto& [key, value, part] : triples) part.Convert().AutoCompact();
    return {{std::move(triples)}, ExitCode::Success};
}

Outcome Run(const Input& iParam) {
    const GCloud& cloud = iParam.Cloud->Convert();
    DebugTool::Dump().Cloud("Cloud", cloud);
    // Tested before the cast to int below, since OwnValues is no type id.
    if (iParam.ExtraDataPID == ExplodeCloudByValues::OwnValues) {
        if (cloud.GetType() != GCloud::FloatValue && cloud.GetType() != GCloud::Intensity)
            return {{}, ExitCode::NoCloudValues};
        // Decoding a stored value takes the cloud's minimum and maximum, which are copied once
        // here rather than fetched for each point.
        const auto valueOf = [min = cloud.GetValMin(), max = cloud.GetValMax()](Data::Primitive::ColorValue stored) {
            return stored.GetValue(min, max);
        };
        return Explode(iParam, cloud.GetColorPID(), Component::ReadUntypedColor(), valueOf);
    }
    const int typeId = int(iParam.ExtraDataPID);
    if (!General::IFactory::GetInstance().IsKnown(typeId)) return {{}, ExitCode::UnknownExtraData};
    // Asked before reading, as the reader below already delivers doubles; that is why
    // std::identity suffices as valueOf there.
    if (!Data::ExtraData::Details::GetCloudExtraDataConversionPolicy<double>(typeId))
        return {{}, ExitCode::ExtraDataNotConvertible};
    return Explode(iParam, typeId, Component::ReadExtraDataPID<double>{typeId}, std::identity());
}

}  // namespace

Outcome ExplodeCloudByValues::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Cloud, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExplodeFailed, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation

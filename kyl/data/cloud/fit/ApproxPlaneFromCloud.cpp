// One pass over the points, on all cores, gives the products of their offsets, and these the plane.
#include "kyl/data/cloud/fit/ApproxPlaneFromCloud.h"

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/ApproxPlaneFromRange.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/MeanPlane.h"

namespace kyl::Algo::Approximation {

using Data::Cloud::CloudRange;
using Data::Cloud::Component::Coordinate;
using Data::Feature::FPlane;
using Output = ApproxPlaneFromCloud::Output;
using ExitCode = ApproxPlaneFromCloud::ExitCode;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr std::size_t Grain = 8192;  // points for each task, so that its work outweighs its start

template <class Range>
Result<Output, ExitCode> Fit(const Range& range, General::Thermometer* progress) {
    if (range.size() < 3) return {{}, ExitCode::NotEnoughPoints};

    CovarianceAccumulator none;
    none.Reference = *range.begin();
    const CovarianceAccumulator moments = TBBHelper::ParallelDeterministicReduce(
        TBBHelper::MakeBlockedRange(range, Grain), none,
        [](const auto& chunk, CovarianceAccumulator part) {
            for (const GPointDouble& p : chunk) part.Add(p, 1.0);
            return part;
        },
        [](CovarianceAccumulator a, const CovarianceAccumulator& b) { return a += b; }, progress);

    GVector3 normal;
    if (!Math::Utility::MeanPlane(range.size(), moments.GetScatterMatrix(), normal)) {
        return {{}, ExitCode::DegeneratePoints};
    }
    return {{FPlane(moments.GetCentroid(), normal)}, ExitCode::Success};
}

}  // namespace

template <class RangeType>
Result<Output, ExitCode> ApproxPlaneFromRange::Compute(const Input<RangeType>& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Fit<RangeType>, iParam.Range, iParam.Thermo);
}
template Result<Output, ExitCode> ApproxPlaneFromRange::Compute<CloudRange<0, Coordinate>>(
    const Input<CloudRange<0, Coordinate>>&);
template Result<Output, ExitCode> ApproxPlaneFromRange::Compute<CloudRange<1, Coordinate>>(
    const Input<CloudRange<1, Coordinate>>&);

Result<Output, ExitCode> ApproxPlaneFromCloud::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Thermo);
    const auto run = [&]() -> Result<Output, ExitCode> {
        DebugTool::Dump().Cloud("ApproxPlaneFromCloud_Cloud", iParam.Cloud);
        return Fit(CloudRange(iParam.Cloud, Coordinate()), iParam.Thermo);
    };
    return RunAlgorithm(ExitCode::UnexpectedError, run);
}

}  // namespace kyl::Algo::Approximation

// The engine of the algorithms that split a cloud by what its points carry.
#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <tuple>

#include "kyl/data/cloud/split/PointGroups_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Segmentation::Details {

// The reader is a component of a CloudRange; all points must have what it reads. The key function makes of that a pair
// of a key and a label of type T, on several threads.
template <class T, class Reader>
struct ExplodeCloudByValues {
    // By increasing key: the key, the label of its first point, and a clone with its points, which isn't compacted.
    using Triples = std::deque<std::tuple<std::size_t, T, PointCloud>>;
    enum class ExitCode : std::uint32_t { Success = 0, ExceptionCaught = 1 };

    template <class KeyFunction>
    static Result<Triples, ExitCode> Compute(const PointCloud& cloud, const KeyFunction& keyOf, const Reader& reader,
                                             Thermometer* gauge) {
        return RunAlgorithm(ExitCode::ExceptionCaught, [&]() -> Result<Triples, ExitCode> {
            ProgressStages progress(gauge, {8, 1, 1});
            const auto byKey = Data::Cloud::GroupByKey<T>(cloud.Convert(), progress.Next(), keyOf, reader);
            progress.Next();
            const Data::Cloud::PointGroups groups(cloud.Convert(), byKey.GroupOfPoint, byKey.Keys.size());

            Triples triples;
            General::ThermProgress steps(progress.Next(), double(byKey.Keys.size()));
            for (const auto& [key, label] : byKey.Keys) {
                triples.emplace_back(key, label, groups.MakeCloud(triples.size()));
                steps.Progress(1.0, ProgressMode::Increment);
            }
            std::ranges::sort(triples, {}, [](const auto& triple) { return std::get<0>(triple); });
            return {std::move(triples), ExitCode::Success};
        });
    }
};

}  // namespace kyl::Algo::Segmentation::Details

/*
 * Sorts pairs of points by whether each cloud calls them positive, paints the second cloud
 * accordingly and logs the counts with three measures. ArePositive reduces a cloud to one flag per
 * point, Compare joins the flags by index, and Paint and Report both read the resulting list.
 * Nothing is matched by position in space, so the clouds must hold their points in the same order.
 */
#include "kyl/algo/toolbox/DumpStatistics.h"

#include <fmt/format.h>

#include <algorithm>

#include "kyl/algo/toolbox/PCAFilter.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/foundation/Logger.h"

namespace kyl::Algo::Toolbox {

using Data::Cloud::CloudRange;
using Data::ExtraData::CloudClassificationExtraData;
namespace Component = Data::Cloud::Component;

namespace {

// The values are indices into ColorOf, so both must keep the same order: FalsePositive is 1 and
// takes the second colour, white.
enum Category : std::uint8_t { TrueNegative, FalsePositive, TruePositive, FalseNegative, NoPartner };
constexpr std::uint8_t ColorOf[][3] = {{255, 0, 0}, {255, 255, 255}, {0, 255, 0}, {0, 0, 255}, {0, 0, 0}};

std::vector<bool> ArePositive(const PointCloud& cloud) {
    std::vector<bool> positive;
    for (const std::uint8_t pointClass : CloudRange(cloud, Component::ReadExtraData<CloudClassificationExtraData>()))
        positive.push_back(pointClass != PCANegative);
    return positive;
}

// For each point of the actual classes.
std::vector<Category> Compare(const std::vector<bool>& predicted, const std::vector<bool>& actual) {
    // Points beyond the shorter list keep NoPartner: with 10 predictions for 11 points, the last
    // one does. Surplus predictions get no category at all.
    std::vector<Category> categories(actual.size(), NoPartner);
    for (std::size_t i = 0; i < std::min(predicted.size(), actual.size()); ++i)
        categories[i] =
            predicted[i] ? (actual[i] ? TruePositive : FalsePositive) : (actual[i] ? FalseNegative : TrueNegative);
    return categories;
}

// Needs one category for each point, in the order of the cloud, because the iterator moves on once
// per point. Compare gives just that for the actual cloud.
void Paint(PointCloud& cloud, const std::vector<Category>& categories) {
    SetValueType(cloud.Convert(), GCloud::RgbColor);
    auto category = categories.begin();
    for (auto&& colour : CloudRange(cloud, Component::WriteUntypedColor())) colour.SetRGB(ColorOf[*category++]);
}

std::string Report(const std::vector<Category>& categories, std::size_t predictionCount) {
    const auto count = [&](Category category) { return std::ranges::count(categories, category); };
    const auto tp = count(TruePositive), fp = count(FalsePositive), fn = count(FalseNegative), tn = count(TrueNegative);
    // Divides by all predictions, so those without a partner lower the accuracy, while actual
    // points without one don't count.
    const double accuracy = 100.0 * double(tp + tn) / double(predictionCount);
    const double precision = tp + fp == 0 ? 0.0 : 100.0 * double(tp) / double(tp + fp);
    // The sums become doubles before they are multiplied, as four factors of 100,000 give 1e20,
    // too much for 64 bits. The norm is 0 when a row or column of the matrix is empty, and the
    // coefficient is then set to 0.
    const double norm = std::sqrt(double(tp + fp) * double(tp + fn) * double(tn + fn) * double(tn + fp));
    const double matthews = norm == 0.0 ? 0.0 : (double(tp) * double(tn) - double(fp) * double(fn)) / norm;
    return fmt::format(
        "Filtering statistics: \n"
        " Confusion matrix:\n"
        "                              actual           \n"
        "                          +      |      -      \n"
        "                     ------------|------------\n"
        "                 +  | {:>10d} | {:>10d} |\n"
        "   predictions -----|------------|------------|\n"
        "                 -  | {:>10d} | {:>10d} |\n"
        "                    |------------|------------|\n"
        " Results:\n"
        "   accuracy:                                        {:10.2f}%\n"
        "   precision:                                       {:10.2f}%\n"
        "   mcc:                                             {:10.2f}\n",
        tp, fp, fn, tn, accuracy, precision, matthews);
}

}  // namespace

void DumpStatistics(const PointCloud& predicted, PointCloud& actual) {
    const int classes = General::GetFactoryTypeId<CloudClassificationExtraData>();
    if (!predicted.IsExtraDataDefinedOnAllPoints(classes) || !actual.IsExtraDataDefinedOnAllPoints(classes)) return;

    // Both clouds are read in full before Paint changes the second.
    const std::vector<Category> categories = Compare(ArePositive(predicted), ArePositive(actual));
    Paint(actual, categories);
    DebugTool::DebugToolsManager::GetInstance().Log().LogFormatted(Log::Verbosity::Progress, "{}",
                                                                   Report(categories, predicted.GetPointCount()));
}

}  // namespace kyl::Algo::Toolbox

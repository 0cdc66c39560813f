// A smooth surface is fitted to all points, so that a curved sheet counts like a flat one. Then the heights over it are
// split in two where that leaves the least spread. Two skins are told from one skin, and from a wall, by the empty
// space between the halves; and from a step in a sheet by lying one behind the other, not side by side.
#include "kyl/algo/feature/qzmm/Skins_internal.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <set>
#include <vector>

#include "kyl/algo/approximation/PolynomialFit.h"
#include "kyl/algo/segmentation/cloud/CloudExplode.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/cloud/split/PointMarks_internal.h"
#include "kyl/math/Vectors_internal.h"

namespace kyl::Data::Feature::QZMM {

namespace {

struct Half {
    double Count = 0.0;
    double Height = 0.0;  // these two are means
    GVector3 Place;       // across the normal
};

struct Split {
    std::vector<float> IsUpper;  // 1 or 0 for each point
    Half Lower, Upper;
    double Spread = 0.0;   // the standard deviation within the halves
    double Surface = 0.0;  // the height of what the others count from, over the plane's centre

    double Thickness() const { return Upper.Height - Lower.Height; }
};

// The one that leaves the least squares around the means of both sides.
double FindThreshold(std::vector<double> heights) {
    std::ranges::sort(heights);
    double total = 0.0, below = 0.0, most = -1.0, threshold = heights.front();
    for (const double height : heights) total += height;
    for (std::size_t i = 1; i < heights.size(); ++i) {
        below += heights[i - 1];
        const auto left = double(i), right = double(heights.size() - i);
        const double apart = (total - below) / right - below / left, explained = left * right * apart * apart;
        if (explained > most) most = explained, threshold = (heights[i - 1] + heights[i]) / 2.0;
    }
    return threshold;
}

Split SplitByHeight(const PointCloud& points, const std::vector<double>& heights, const FPlane& plane) {
    Split split;
    const double threshold = FindThreshold(heights);
    std::size_t i = 0;
    for (const GPointDouble& p : points) {
        const double height = heights[i++];
        const bool isUpper = height > threshold;
        split.IsUpper.push_back(isUpper ? 1.0f : 0.0f);
        Half& half = isUpper ? split.Upper : split.Lower;
        half.Count += 1.0, half.Height += height, half.Place += PartAcross(p - plane.Center, plane.Normal);
        split.Spread += height * height;
    }
    for (Half* const half : {&split.Lower, &split.Upper}) {
        half->Height /= std::max(half->Count, 1.0), half->Place = half->Place / std::max(half->Count, 1.0);
        split.Spread -= half->Count * half->Height * half->Height;
    }
    split.Spread = std::sqrt(std::max(split.Spread, 0.0) / double(heights.size()));
    return split;
}

// From the second round on the surface is fitted to both halves as if they lay on each other: else it would lean
// towards a skin that was scanned in part. Two skins settle soon; nothing else needs to.
std::optional<Split> SplitOverSurface(const PointCloud& points, const FPlane& plane) {
    constexpr int MostRounds = 10;  // two skins settle long before
    const Algo::Approximation::UVPlane frame(plane);
    std::optional<Split> split;
    for (int round = 0; round < MostRounds; ++round) {
        PointCloud laidTogether;
        std::size_t i = 0;
        for (const GPointDouble& p : points) {
            const bool isLower = split && split->IsUpper[i++] == 0.0f;
            laidTogether.AddPoint(isLower ? p + split->Thickness() * plane.Normal : p);
        }
        const auto fit = Algo::Approximation::PolynomialFit<PointCloud>::Compute<2, 1>({frame, laidTogether});
        if (!fit.Output.Surface) return {};
        std::vector<double> heights;
        for (const GPointDouble& p : points) heights.push_back(fit.Output.Surface->GetSignedDistanceToSurface(p));
        Split next = SplitByHeight(points, heights, plane);
        next.Surface = -fit.Output.Surface->GetSignedDistanceToSurface(plane.Center);
        if (split && split->IsUpper == next.IsUpper) return next;
        split = std::move(next);
    }
    return {};
}

}  // namespace

std::vector<Skin> FindSkins(const PointCloud& points, const FPlane& plane) {
    constexpr std::size_t FewestPoints = 30;  // fewer can't be told apart into skins
    constexpr double EmptySpace = 5.0;        // between the means, in spreads; those of a wall are 3.5 apart
    constexpr double SideBySide = 0.6;        // of the radius; the halves of a step are 0.85 apart and more
    constexpr double Thinnest = 0.5;     // of the points' spacing; less is no metal, but steps of rounded coordinates
    constexpr double LeastShare = 0.33;  // of the other skin's points; fewer are strays

    const std::vector<Skin> all = {{points}};
    if (points.GetPointCount() < FewestPoints) return all;
    double squares = 0.0;
    for (const GPointDouble& p : points) squares += PartAcross(p - plane.Center, plane.Normal).SquareLength();
    const double radius = std::sqrt(2.0 * squares / double(points.GetPointCount()));
    const double spacing = radius * std::sqrt(2.0 * std::numbers::pi / double(points.GetPointCount()));  // on each skin

    const std::optional<Split> split = SplitOverSurface(points, plane);
    if (!split || !(split->Thickness() > std::max(EmptySpace * split->Spread, Thinnest * spacing)) ||
        (split->Upper.Place - split->Lower.Place).Length() > SideBySide * radius)
        return all;
    Skin outer{{}, split->Surface + split->Upper.Height}, inner{{}, split->Surface + split->Lower.Height};
    points.Convert().SeparateCloudAccordingToSelection(split->IsUpper, GCloud::ScoreAsInspectionPolicy::None,
                                                       &outer.Points.Convert(), &inner.Points.Convert(), nullptr);
    if (split->Upper.Count < LeastShare * split->Lower.Count) return {inner};
    if (split->Lower.Count < LeastShare * split->Upper.Count) return {outer};
    return {outer, inner};
}

using PiecesOfCloud = Algo::Segmentation::CloudExplode::Output;

// Across two spacings, a sheet hangs together. But the lines of a scanner may lie much farther apart than the points on
// them: then all lines are small pieces, or some of them.
static PiecesOfCloud FindPiecesOfCloud(const PointCloud& cloud, std::uint32_t least) {
    constexpr double NearlyAll = 0.8;  // of the points
    const double spacing = Algo::CloudToolbox::ComputeMeanDistance(cloud);
    const auto piecesWithin = [&](double reach) {
        return Algo::Segmentation::CloudExplode::Compute(
                   {.Cloud = &cloud, .Distance = reach, .SmallPartSize = least, .FillRejectedCloud = true})
            .Output;
    };
    const auto holdNearlyAll = [&](const PiecesOfCloud& pieces) {
        return double(pieces.RejectedCloud.GetPointCount()) < (1.0 - NearlyAll) * double(cloud.GetPointCount());
    };
    PiecesOfCloud pieces = piecesWithin(2.0 * spacing);
    if (holdNearlyAll(pieces)) return pieces;
    for (const double reach : {4.0, 8.0})
        if (PiecesOfCloud larger = piecesWithin(reach * spacing); holdNearlyAll(larger)) return larger;
    return pieces;
}

PointCloud WithoutSmallPieces(const PointCloud& cloud, double leastShare,
                              const std::function<double(const GPointDouble&)>& columnOf) {
    constexpr double Fewest = 3.0;
    const PiecesOfCloud parts =
        FindPiecesOfCloud(cloud, std::uint32_t(std::max(leastShare * double(cloud.GetPointCount()), Fewest)));
    PointCloud kept;
    std::set<double> columns;
    for (const PointCloud& part : parts.Clouds) {
        kept.AddCloud(part);
        for (const GPointDouble& p : part) columns.insert(columnOf(p));
    }
    const auto isAlone = [&](const GPointDouble& p) { return p.IsValid() && !columns.contains(columnOf(p)); };
    const GCloud& others = parts.RejectedCloud.Convert();
    if (others.GetNumber() > 0) {
        const auto marks = Cloud::MarkWhere(others, nullptr, isAlone, Cloud::Component::Coordinate());
        kept.AddCloud(Cloud::SplitByMarks(others, marks).Marked);
    }
    return kept;
}

}  // namespace kyl::Data::Feature::QZMM

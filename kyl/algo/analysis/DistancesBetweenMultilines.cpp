/*
 * Splits the target polyline into stretches of valid points, builds a search tree for each, and
 * then looks up the points of the other polyline one after the other. The squared distance to the
 * segment found last bounds the next search, so the points are taken in their order. Roots are
 * taken just once per point, for the output. A failure returns an empty output, not the distances
 * gathered so far.
 */
#include "kyl/algo/analysis/DistancesBetweenMultilines.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Analysis {

using ExitCode = DistancesBetweenMultilines::ExitCode;
using Partition::Segment::CapsuleTree;

namespace {

// One for each stretch between points that aren't valid: no segment leads across those.
std::vector<CapsuleTree> MakeTrees(const std::vector<GPointDouble>& line) {
    const auto isValid = [](const GPointDouble& p) { return p.IsValid(); };
    std::vector<CapsuleTree> trees;
    // A stretch starts at a valid point, so no tree is empty. Two valid points, an invalid one and
    // two more give two trees; a line without valid points gives none.
    for (auto first = std::ranges::find_if(line, isValid); first != line.end();) {
        const auto last = std::find_if_not(first, line.end(), isValid);
        trees.emplace_back(std::vector(first, last));
        first = std::find_if(last, line.end(), isValid);
    }
    return trees;
}

Result<DistancesBetweenMultilines::Output, ExitCode> Run(const DistancesBetweenMultilines::Input& iParam) {
    DebugTool::Dump().Multiline("DistanceBetweenMultilines_MultilineToProject", iParam.MultilineToProject);
    DebugTool::Dump().Multiline("DistanceBetweenMultilines_TargetMultiline", iParam.TargetMultiline);
    const unsigned count = iParam.MultilineToProject.GetPointCount();
    if (count < 2 || iParam.TargetMultiline.GetPointCount() < 2) return {{}, ExitCode::NotEnoughPoints};

    const std::vector<CapsuleTree> target = MakeTrees(iParam.TargetMultiline.Convert().GetPoints());
    General::ThermProgress progress(iParam.ProgressBar, count);
    DistancesBetweenMultilines::Output output;
    output.Distances.reserve(count);
    const GPointDouble* foot = nullptr;  // where the last nearest segment starts: the next point is mostly near it, too
    for (const GPointDouble& p : iParam.MultilineToProject) {
        // This is a real distance to the target, not an estimate: if no tree offers anything
        // nearer, it stands as the result. The pointer leads into a tree's points, so the trees
        // must outlive the loop unchanged.
        double square =
            foot ? CapsuleTree::SquareDistance(p, foot[0], foot[1]) : std::numeric_limits<double>::infinity();
        // Each hit tightens the bound for the trees that follow.
        for (const CapsuleTree& tree : target)
            if (const auto nearest = tree.FindNearest(p, square))
                square = nearest->SquareDistance, foot = &tree.GetPoints()[nearest->Segment];
        // Catches a target without trees, where the bound is still infinite, and coordinates that
        // make the square NaN or infinite.
        if (!std::isfinite(square)) return {{}, ExitCode::UnexpectedError};
        const double distance = std::sqrt(square);
        output.Distances.push_back(distance);
        output.MaximumDistance = std::max(output.MaximumDistance, distance);
        progress.Progress(1, ProgressMode::Increment);
    }
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<DistancesBetweenMultilines::Output, ExitCode> DistancesBetweenMultilines::Compute(const Input& iParam) {
    KYL_TRACE(iParam.MultilineToProject, iParam.TargetMultiline, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Analysis

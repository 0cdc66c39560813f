/*
 * Finds a normal for each closed, planar outline from the normals of the cloud points near it. Run
 * checks the input, settles one search radius for all lines, and then gathers and combines the
 * normals line by line. On the way it sums up, over all outlines, whether those normals look
 * towards Center, which gives a single flag for the whole call.
 */
#include "kyl/algo/approximation/EstimateCirclesNormals.h"

#include "kyl/algo/approximation/NormalsNearLines_internal.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Approximation {

using Projection::ProjectPointOnMultiline;
using Self = EstimateCirclesNormals;

namespace {

bool IsOutline(const Multiline& line) {
    return line.GetPointCount() >= 4 && line.IsClosed() && line.IsPlanar() == Multiline::ExitCodePlanar::Planar;
}

Result<Self::Output, Self::ExitCode> Run(const Self::Input& iParam) {
    DebugTool::Dump().ListOfMultilines("ComputeCircleNormals_Lines", iParam.Lines);
    DebugTool::Dump().Cloud("ComputeCircleNormals_Cloud", iParam.Cloud);
    const auto code = CheckLinesAndCloud<Self::ExitCode>(iParam.Lines, iParam.Cloud);
    if (code != Self::ExitCode::Success) return {{}, code};

    const double radius = SearchRadiusFor(iParam.Cloud, iParam.SearchRadius);
    // One for each line, in the same order; lines that are no outline keep the default vector.
    std::vector<GVector3> normals(iParam.Lines.size());
    double towardsCenter = 0.0;  // a sum of cosines
    for (std::size_t i = 0; i < normals.size(); ++i) {
        const Multiline& line = iParam.Lines[i];
        if (!IsOutline(line)) continue;
        // The margin widens the reach: with radius 0.1 and margin 0.05, points up to 0.15 from the
        // line pass. A point that can't be projected counts as far.
        const auto near = GatherNormals(iParam.Cloud, [&](const GPointDouble& p, double margin) {
            const auto [foot, projected] = ProjectPointOnMultiline::Compute({p, line});
            return projected == ProjectPointOnMultiline::ExitCode::Success &&
                   foot.SquaredDistance <= (radius + margin) * (radius + margin);
        });
        // Both vectors are normalized, so each point has the same say: 1 when its normal looks
        // straight at Center, -1 when straight away.
        for (const auto& [point, normal] : near)
            towardsCenter += Dot(normal.Normalized(), (iParam.Center - point).Normalized());
        normals[i] = DominantNormal(near);
        DumpNormals("EstimateCircleNormal_NormalsSeclected", near, "EstimateCircleNormal_EstimatedNormal", line,
                    normals[i]);
    }
    // A sum of exactly zero, as when no outline has points near it, gives false.
    return {{std::move(normals), towardsCenter < 0.0}, Self::ExitCode::Success};
}

}  // namespace

Result<Self::Output, Self::ExitCode> EstimateCirclesNormals::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Lines, iParam.Cloud, iParam.SearchRadius);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Approximation

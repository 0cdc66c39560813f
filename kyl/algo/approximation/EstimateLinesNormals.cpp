/*
 * Finds a normal for each straight segment from the normals of the cloud points in a cylinder
 * around it. Run checks the input, settles one radius for all lines and hands each open line of
 * two points to NormalAlong, which gathers the points and takes their dominant normal.
 */
#include "kyl/algo/approximation/EstimateLinesNormals.h"

#include "kyl/algo/approximation/NormalsNearLines_internal.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Approximation {

using Self = EstimateLinesNormals;

namespace {

constexpr double MiddleShare = 0.98;  // of a segment; at its ends other faces meet

GVector3 NormalAlong(const Multiline& line, const PointCloud& cloud, double radius) {
    const GVector3 whole = line.GetLastPoint() - line.GetFirstPoint(), axis = whole.Normalized();
    // Half of what is left out goes to each end: a segment of length 10 is searched from 0.1 to
    // 9.9.
    const GPointDouble start = line.GetFirstPoint() + whole * ((1.0 - MiddleShare) / 2.0);
    const double length = MiddleShare * whole.Length();
    if (DebugTool::Dump().IsActivated())
        DebugTool::Dump().Feature("ComputeLineNormal_Cylinder", Data::Feature::FCylinder(start, whole, radius, length));

    // A point is split into its way along the axis and the rest, which stands square to it. The
    // first must lie between the ends and the second within the radius, and the margin widens
    // both. Comparing squares saves the root.
    const auto near = GatherNormals(cloud, [&](const GPointDouble& p, double margin) {
        const double along = Dot(p - start, axis);
        return along >= -margin && along <= length + margin &&
               (p - start - along * axis).SquareLength() <= (radius + margin) * (radius + margin);
    });
    const GVector3 normal = DominantNormal(near);
    DumpNormals("EstimateLineNormal_NormalsInCylinders", near, "EstimateLineNormal_Normal", line, normal);
    return normal;
}

Result<Self::Output, Self::ExitCode> Run(const Self::Input& iParam) {
    DebugTool::Dump().ListOfMultilines("ComputeLineNormals_Lines", iParam.Lines);
    DebugTool::Dump().Cloud("ComputeLineNormals_Cloud", iParam.Cloud);
    const auto code = CheckLinesAndCloud<Self::ExitCode>(iParam.Lines, iParam.Cloud);
    if (code != Self::ExitCode::Success) return {{}, code};

    const double radius = SearchRadiusFor(iParam.Cloud, iParam.SearchRadius);
    std::vector<GVector3> normals;
    for (const Multiline& line : iParam.Lines) {
        // Bent or closed lines have no single axis. They still get an entry, a default vector, so
        // that normals and lines keep the same indices.
        const bool isSegment = line.GetPointCount() == 2 && !line.IsClosed();
        normals.push_back(isSegment ? NormalAlong(line, iParam.Cloud, radius) : GVector3());
    }
    return {{std::move(normals)}, Self::ExitCode::Success};
}

}  // namespace

Result<Self::Output, Self::ExitCode> EstimateLinesNormals::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Lines, iParam.Cloud, iParam.SearchRadius);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Approximation

// QuickHull: the two outermost points along an axis make two edges, there and back, and each edge is split at the point
// farthest outside it until there is none. That point is the cloud's highest along the edge's outward direction, so the
// points are neither projected nor copied, and an octree keeps the search to the rim of the cloud.
#include "kyl/algo/extraction/ConvexHull2D.h"

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {

namespace Details {

namespace {

// A cloud that is so much narrower along one axis than along the other may be a line across it. Its outermost points
// along that axis are then chosen by noise, and needn't be the ends of the line.
constexpr double NarrowRatio = 1e-3;

double AccuracyIn(const GCloud& cloud) {
    return Math::Utility::AccuracyWithin(cloud.GetMaxDimension(), cloud.GetUpperPoint());
}

bool FindOutermost(const GCloud& cloud, const GVector3& axis, HullEdge& ends) {
    return cloud.GetHighestPoint(-axis, ends.first) == 0 && cloud.GetHighestPoint(axis, ends.second) == 0;
}

}  // namespace

bool FindPoint(const GCloud& cloud, const HullEdge& edge, const GVector3& normal, GPointDouble& farthest) {
    const auto& [start, end] = edge;
    const GVector3 outwards = Cross(normal, end - start).Normalized();
    if (!outwards.IsValid() || cloud.GetHighestPoint(outwards, farthest) != 0) return false;
    // From the nearer end, so that rounding can't put an end of a long edge outside that edge.
    const GVector3 fromStart = farthest - start, fromEnd = farthest - end;
    const double height = Dot(fromStart.SquareLength() < fromEnd.SquareLength() ? fromStart : fromEnd, outwards);
    return height > AccuracyIn(cloud);
}

void QuickHull(const GCloud& cloud, const HullEdge& edge, const GVector3& normal, std::vector<ConvexHullLine>& lines,
               Thermometer* progress) {
    if (cloud.GetNumber() < 2) return;
    std::uint64_t splits = 0;
    std::vector<HullEdge> waiting{edge};  // the next one last
    while (!waiting.empty()) {
        Thermometer step(0.01, ThermoShare::OfRest, progress);  // nobody knows how many there will be
        General::ThermProgress(&step, 1).Progress(1, ProgressMode::Increment);

        const HullEdge next = waiting.back();
        waiting.pop_back();
        GPointDouble corner;
        if (!FindPoint(cloud, next, normal, corner)) {
            lines.push_back({next.first, next.second});
            continue;
        }
        if (++splits > cloud.GetNumber()) throw Exception::E_InconsistentValue();  // each point splits at most once
        waiting.push_back({corner, next.second});
        waiting.push_back({next.first, corner});
    }
}

bool ComputeConvexHullLines(const GCloud& cloud, const GVector3& normal, std::vector<ConvexHullLine>& lines,
                            Thermometer* progress) {
    if (cloud.GetNumber() < 2) return false;
    const GVector3 unitNormal = normal.Normalized();
    const GVector3 u = GVector3::FindOrthogonal(normal), v = Cross(unitNormal, u);
    HullEdge alongU, alongV;
    if (!FindOutermost(cloud, u, alongU) || !FindOutermost(cloud, v, alongV)) return false;
    const bool isNarrow = Dot(alongU.second - alongU.first, u) <
                          std::max(AccuracyIn(cloud), NarrowRatio * Dot(alongV.second - alongV.first, v));
    const auto& [a, b] = isNarrow ? alongV : alongU;
    QuickHull(cloud, {a, b}, unitNormal, lines, progress);
    QuickHull(cloud, {b, a}, unitNormal, lines, progress);
    return true;
}

GMultiLine ConvexHullLinesToPolyline(const std::vector<ConvexHullLine>& lines) {
    GMultiLine polygon;
    for (const ConvexHullLine& line : lines) polygon.InsertLast(line.Start, 0.0);
    polygon.Close();
    return polygon;
}

}  // namespace Details

namespace {

using ExitCode = ConvexHull2D::ExitCode;

Result<ConvexHull2D::Output, ExitCode> Run(const ConvexHull2D::Input& iParam) {
    DebugTool::Dump().Cloud("ConvexHull2D_Cloud", iParam.InitialCloud);
    const GVector3& normal = iParam.PlaneNormal;
    if (normal == GVector3::NullVector || !std::isfinite(normal.Length())) return {{}, ExitCode::InvalidNormal};
    if (iParam.IsConvexHullPlanar && !IsFinite(iParam.PlanePoint)) return {{}, ExitCode::ProjectionFailed};

    ProgressStages progress(iParam.TheThermometer, {0.8, 0.2});
    std::vector<Details::ConvexHullLine> lines;
    if (!Details::ComputeConvexHullLines(iParam.InitialCloud.Convert(), normal, lines, progress.Next()))
        return {{}, ExitCode::NotEnoughPoints};

    General::ThermProgress projected(progress.Next(), double(lines.size()));
    if (iParam.IsConvexHullPlanar) {
        for (Details::ConvexHullLine& line : lines) {
            for (GPointDouble* const p : {&line.Start, &line.End})
                if (Math::Projection::ProjPtPlane(*p, iParam.PlanePoint, normal, GPointDouble(*p)) != 0)
                    return {{}, ExitCode::ProjectionFailed};
            projected.Progress(1, ProgressMode::Increment);
        }
    }
    return {{Details::ConvexHullLinesToPolyline(lines)}, ExitCode::Success};
}

}  // namespace

Result<ConvexHull2D::Output, ExitCode> ConvexHull2D::Compute(const Input& iParam) {
    KYL_TRACE(iParam.InitialCloud, iParam.PlaneNormal, iParam.PlanePoint, iParam.IsConvexHullPlanar,
              iParam.TheThermometer);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction

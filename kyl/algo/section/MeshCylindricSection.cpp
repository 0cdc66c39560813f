// Cylindrical sections are the iso-lines of the distance from the axis.
#include "kyl/algo/section/MeshCylindricSection.h"

#include "kyl/algo/section/DistanceRefinement_internal.h"
#include "kyl/algo/section/GradientLines_internal.h"
#include "kyl/algo/section/MeshSection_internal.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Distance.h"

namespace kyl::Algo::Section {

namespace {

using ExitCode = MeshCylindricSection::ExitCode;

Result<MeshCylindricSection::Output, ExitCode> Run(const MeshCylindricSection::Input& iParam) {
    DebugTool::Dump().Mesh("MeshCylindricSection_Mesh", iParam.Mesh);
    // This is taken from the mesh as given, before refinement adds points.
    const double accuracy = AccuracyOfSection(iParam.Mesh, iParam.AbsoluteAccuracy);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.NumberOfSections == 0) return {{}, ExitCode::InvalidNumberOfSections};
    // A single cylinder needs no distance. With several, 0 would give the same radius again and
    // again, while a negative step is allowed: from radius 5, a step of -1 and 3 sections give 5,
    // 4 and 3.
    if (iParam.DistanceBetweenCylinders == 0.0 && iParam.NumberOfSections > 1) return {{}, ExitCode::InvalidDistance};
    // Written as a negation, so that NaN is refused too.
    if (!(accuracy > 0.0)) return {{}, ExitCode::InvalidAccuracy};

    const GradientCylindric field(iParam.FirstPointOnAxis, iParam.SecondPointOnAxis);
    const MeshVertex start(iParam.PointOnTheCylinder);
    const int count = int(iParam.NumberOfSections);
    const double step = iParam.DistanceBetweenCylinders;
    // The distance from a straight line is convex along any edge, hence the flag. Refinement gets
    // the same first radius, step and count as the tracing below, so that points are added for the
    // radii that are then cut.
    const Mesh mesh = RefineForDistance(iParam.Mesh, field, /*isConvex=*/true,
                                        {field.ReferenceValue(start), step, count}, iParam.Thermo);
    const auto lines = TraceIsoLines(mesh.Convert(), field, start,
                                     {.Count = count,
                                      .Step = step,
                                      .MinClosed = AsMinimum(iParam.MinClosedLine),
                                      .MinOpen = AsMinimum(iParam.MinOpenedLine),
                                      .Mode = iParam.Mode,
                                      .Offset = iParam.OffsetDistance,
                                      .Accuracy = accuracy,
                                      .Progress = iParam.Thermo});
    // No table means that nothing was met; a table without polylines goes on to Success.
    if (!lines) return {{}, ExitCode::NoSection};
    return {{Data::Line::ToMultilineVector(*lines)}, ExitCode::Success};
}

}  // namespace

// The helper gives the square. The root is needed because radii are equally spaced, and the step
// and accuracy are lengths, not squares.
double GradientCylindric::Value(const MeshVertex& vertex, const GradEdgePoint*) const {
    return std::sqrt(Math::Distance::SquareDistPtInfLine(vertex.Position, m_First, m_Second));
}

Result<MeshCylindricSection::Output, ExitCode> MeshCylindricSection::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.FirstPointOnAxis, iParam.SecondPointOnAxis, iParam.PointOnTheCylinder,
              iParam.DistanceBetweenCylinders, iParam.NumberOfSections, iParam.MinClosedLine, iParam.MinOpenedLine,
              iParam.Mode, iParam.Thermo);
    return RunAlgorithm(ExitCode::NoSection, Run, iParam);
}

}  // namespace kyl::Algo::Section

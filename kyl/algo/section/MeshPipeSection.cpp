// A pipe section is an iso-line of the distance from the centre lines, which an octree of their segments gives.
#include "kyl/algo/section/MeshPipeSection.h"

#include <cmath>

#include "kyl/algo/section/DistanceRefinement_internal.h"
#include "kyl/algo/section/GradientLines_internal.h"
#include "kyl/algo/section/LineDistance_internal.h"
#include "kyl/algo/section/MeshSection_internal.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_3D.h"
#include "kyl/partition/selection/SelectInto_internal.h"

namespace kyl::Algo::Section {

namespace {

using ExitCode = MeshPipeSection::ExitCode;

Result<MeshPipeSection::Output, ExitCode> Run(const MeshPipeSection::Input& iParam) {
    DebugTool::Dump().Mesh("MeshPipeSection_Mesh", iParam.Mesh);
    DebugTool::Dump().ListOfMultilines("MeshPipeSection_CenterLines", iParam.CenterLines);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    // The field is built before anything is measured, since only it knows whether the centre lines
    // hold a segment. Without one, the reference point would have no distance and there would be
    // no radius to trace.
    const LineDistance field(iParam.CenterLines);
    if (!field.HasSegments()) return {{}, ExitCode::EmptyCenterLines};

    const MeshVertex onPipe(iParam.ReferencePoint);
    // The smallest of several distances isn't convex: between parallel lines at 0 and 10 it rises
    // from 0 to 5 and falls back to 0, so an edge with equal ends may still cross the pipe twice.
    // There is one radius, hence a step of 0 and a count of 1.
    const Mesh mesh = RefineForDistance(iParam.Mesh, field, /*isConvex=*/false, {field.ReferenceValue(onPipe), 0.0, 1},
                                        iParam.Thermo);
    // The reference point goes in again, and the same field turns it into the same radius as for
    // the refinement.
    const auto lines = TraceIsoLines(mesh.Convert(), field, onPipe,
                                     {.MinClosed = AsMinimum(iParam.MinClosedLine),
                                      .MinOpen = AsMinimum(iParam.MinOpenedLine),
                                      .Mode = iParam.Mode,
                                      .Accuracy = AccuracyOfSection(iParam.Mesh, {}),
                                      .Progress = iParam.Thermo});
    if (!lines) return {{}, ExitCode::NoSection};
    return {{Data::Line::ToMultilineVector(*lines)}, ExitCode::Success};
}

}  // namespace

// Searches the octree anew for each point. The score of the best segment is a squared distance,
// hence the root; if no segment is found, the value is Undefined and no line enters the triangles
// around.
double GradientPipe::Value(const MeshVertex& vertex, const GradEdgePoint*) const {
    Partition::Selection::SelPrcSegPnt_3D nearest(vertex.Position);
    Partition::Selection::SelectedComp best;
    Select(m_Segments.GetRootCell(), nearest, {.Best = &best});
    return best.m_Comp ? std::sqrt(best.m_Score) : Undefined;
}

Result<MeshPipeSection::Output, ExitCode> MeshPipeSection::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.CenterLines, iParam.ReferencePoint, iParam.MinClosedLine, iParam.MinOpenedLine,
              iParam.Mode, iParam.Thermo);
    // Unlike with cylinders, a failure has its own code here and isn't mixed up with a pipe that
    // misses the mesh.
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Section

// A scanner sees the face of a sheet, but hardly its cut edge or the round of a hem. A virtual section takes the face
// from the data, and draws the rest: a spline to the outermost point of a hem, or a right angle at a cut edge.
#include "kyl/algo/feature/qzmm/point/PointRun_internal.h"
#include "kyl/algo/fusion/UJoinLine.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/math/Vectors_internal.h"

namespace kyl::Data::Feature::QZMM {

using Steps = ProcessingSpecificities;

namespace {

// The lines along a hem.
constexpr LineForSplineComputationTypeId OnTop{0}, AtCorner{1}, Outermost{2}, Underneath{3};

constexpr int JunctionPointCount = 10;       // of the curve that bridges a gap
constexpr double OptionalReachShare = 0.25;  // of the hem's radius

// The top line, which ends at the edge, and a straight one from there along the nominal wall. That one is as long,
// which is deeper than any point is probed.
Multiline WithSideLine(const PointRun& run, Multiline top) {
    DumpOf(run.Params).Multiline("topLine", top);
    // The wall runs along whatever of the face's downward direction is square to the cut normal.
    // For a face normal (0, 0, 1) and a cut normal along (1, 0, 0.1) that is (0.1, 0, -1) before
    // scaling, so a leaning cut gets a leaning wall.
    const GVector3 outwards = run.Nominal(CUT_PT).Normal.Normalized();
    const GVector3 down = PartAcross(-run.Nominal(FORM_PT1).Normal, outwards).Normalized();
    // Callers must hand over the line with the edge as its last point; the wall would otherwise
    // hang from the wrong end.
    const GPointDouble edge = top.GetLastPoint();
    const Multiline side{edge, edge + top.GetLength() * down};
    DumpOf(run.Params).Multiline("sideLine", side);
    top.Convert() += side.Convert();
    DumpOf(run.Params).Multiline("finalLine", top);
    return top;
}

Multiline ComputeVirtualSectionFromEdgeLine(const PointRun& run, const FPlane& plane) {
    const GPointDouble edge =
        ProjectLineOnSectionPlane(run.Params, run.Line(LINE_FOR_RIGHT_ANGLE_COMPUTATION), plane, "edgePoint");
    const GPointDouble& probe = run.Nominal(PRE_PROBING_PT1).Center;
    const FSurfacePoint& form = run.Nominal(FORM_PT1);
    Multiline top = ComputeSectionLineOnMeasuredData(run, {probe, form.Center, edge, form.Normal});

    // A longer tangent would swing the junction out beyond the edge.
    const Algo::Fusion::UJoinLine junction(top.GetLastPoint(), edge, (form.Center - probe).Normalized(), {}, 1.0);
    // After this the last point is the edge itself, as WithSideLine requires, even if the measured
    // line ended short of it.
    top.Convert() += junction.GetJunctionLine(JunctionPointCount).Convert();
    return WithSideLine(run, top);
}

VirtualSection ComputeVirtualSectionFromLines(const PointRun& run, const FPlane& plane) {
    const InputParameter& params = run.Params;
    const Multiline &lineA = run.Line(OnTop), &lineB = run.Line(AtCorner), &lineC = run.Line(Outermost);
    const GPointDouble& probe = run.Nominal(run.Has(PRE_PROBING_PT1) ? PRE_PROBING_PT1 : PRE_PROBING_FORM_PT1).Center;
    const FSurfacePoint& form = run.Nominal(FORM_PT1);
    const GPointDouble onTop = ProjectLineOnSectionPlane(params, lineA, plane, "pointA");
    const GPointDouble corner = ProjectLineOnSectionPlane(params, lineB, plane, "pointB");
    const GPointDouble outermost = ProjectLineOnSectionPlane(params, lineC, plane, "pointC");
    // Also the scale for what follows: twice this leads from the corner to its counterpart on the
    // underside, and a quarter of its length becomes the reach.
    const GVector3 down = outermost - corner;

    run.Output.SetCurrentItermediateStep("SectionLineOnTop_ABC");
    Multiline section = ComputeSplineSectionLine(run, {probe, form.Center, corner, form.Normal}, outermost);
    // Turned round so that its last point is the end from which the lower half goes on.
    section.Reverse();
    DumpOf(params).Multiline("sectionTopLine", section);

    if (const Multiline lineD = run.Feature.GetInputLineData(Underneath); lineD.IsEmpty()) {
        // Without a line underneath, the section goes on straight by one more length of down.
        section.InsertBack(section.GetLastPoint() + down, 0.0);
    } else {
        run.Output.SetCurrentItermediateStep("SectionLineAtTheBottom_DB2C");
        // Carries points of the top to the underside: with the top line at (-6, 0) and the lower
        // one at (-6, -4), the form point (-7, 0) becomes (-7, -4). The normal is reversed below,
        // because that face looks the other way.
        const GVector3 through = ProjectLineOnSectionPlane(params, lineD, plane, "pointD") - onTop;
        const Stretch underside{probe + through, form.Center + through, corner + down * 2.0, -form.Normal};
        DumpPoint(params, "pointB_2", underside.Edge, {});
        DumpPoint(params, "preProbPt1_2", underside.Probe, {});
        DumpPoint(params, "formPt1_2", underside.Form, {});
        const Multiline bottom = ComputeSplineSectionLine(run, underside, outermost);
        DumpOf(params).Multiline("sectionBottomLine", bottom);
        section.Convert() += bottom.Convert();
    }
    run.Output.ResetItermediateStep();
    DumpOf(params).Multiline("sectionLine", section);
    // With a corner at (0, 0) and an outermost point at (0, -2) the reach is 0.5.
    return {section, down.Length() * OptionalReachShare};
}

// Gives the failures of the mesh route one exit code; the message alone tells them apart.
void ExpectEdge(bool holds, const char* message) {
    if (!holds) throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EXTRACT_EDGE_POINTS, message);
}

// The data near the plane, without pieces that face away, such as the back of the sheet.
Mesh MeshAround(const PointRun& run, const FPlane& plane, double halfWidth, const GVector3& up) {
    DebugTool::DumpEmpty& dump = DumpOf(run.Params);
    const PointCloud cloud = Steps::GetInputDataAsCloud(run.Params, run.Output, run.Feature.MeasuredOnTable.get());
    dump.Cloud("cloud_used_form_section_computation", cloud);
    PointCloud inside;
    cloud.Convert().SeparateCloudWithDistanceToPlane(plane, halfWidth, &inside.Convert(), nullptr, nullptr);
    dump.Cloud("insidePoints", inside);
    ExpectEdge(!inside.IsEmpty(), "impossible to get points around section plane");

    const Mesh whole = Steps::Compute3DMesh(inside);
    ExpectEdge(!whole.IsEmpty(), "impossible to get mesh of all points around section plane");
    dump.Mesh("mesh_of_all_points", whole);
    // A single piece is taken whichever way it faces, as the test on normals below just chooses
    // between pieces.
    if (whole.CountPieces(false) <= 1) return whole;

    Mesh facing;
    // The average decides for a whole piece, so a wall that hangs together with the face stays,
    // though its own triangles are square to up.
    for (const Mesh& piece : Algo::Segmentation::MeshExplode::Compute({whole}).Output.Meshes)
        if (Dot(piece.ComputeAverageNormal(), up) > 0.0) facing.AddMesh(piece, false, nullptr);
    dump.Mesh("mesh_having_consistent_normal", facing);
    ExpectEdge(!facing.IsEmpty(), "impossible to get mesh around section plane");
    return facing;
}

// Accurate data end at the edge itself.
Multiline ComputeVirtualSectionOnMesh(const PointRun& run, const FPlane& plane) {
    using Algo::Section::MeshPlaneSection;
    const GPointDouble& probe = run.Nominal(PRE_PROBING_PT1).Center;
    const FSurfacePoint &form = run.Nominal(FORM_PT1), &cut = run.Nominal(CUT_PT);
    // The probe and the form point normally show where the edge lies. If they coincide, the cut
    // point stands in for the form point. A probe at -9 and a form point at -7 give a half width
    // of 2; with both at -7 and the cut at (0, -0.6) it is 7.03.
    const bool isOnePoint = (form.Center - probe).Length() < Math::Utility::s_AbsoluteAccuracy;
    const GPointDouble& towardsEdge = isOnePoint ? cut.Center : form.Center;
    const double halfWidth = (towardsEdge - probe).Length();
    if (halfWidth >= Math::Utility::s_AbsoluteAccuracy)
        LogStep(run.Params, "distance around section plane to extract inner points: {}", halfWidth);
    else
        LogWarning(run.Params, "distance around section plane to extract inner points seems too small: {}", halfWidth);

    Mesh mesh = MeshAround(run, plane, halfWidth, form.Normal);
    DumpOf(run.Params).Mesh("mesh", mesh);
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const auto [cuts, code] = MeshPlaneSection::Compute({.Mesh = mesh,
                                                         .Normal = plane.Normal,
                                                         .PointOnTheFirstPlane = plane.Center,
                                                         .NumberOfParallelPlanes = 1,
                                                         .Mode = Algo::Section::ChainingMode::Longest});
    ExpectEdge(code == MeshPlaneSection::ExitCode::Success && cuts.Multilines.size() == 1,
               "impossible to extract section line on mesh");
    Multiline line = cuts.Multilines[0];
    DumpOf(run.Params).Multiline("firstSectionLineOnMesh", line);

    // Tells the ends apart by whether the last point is nearer to the edge side than to the probe.
    // A tie counts as the edge.
    const auto endsAtEdge = [&] {
        return (line.GetLastPoint() - towardsEdge).SquareLength() <= (line.GetLastPoint() - probe).SquareLength();
    };
    if (!endsAtEdge()) line.Reverse();
    // Asked again, since both ends may be nearer to the probe; the line is then returned without a
    // drawn wall. If the data already hold a wall, the last point is its lower end and the drawn
    // part merely prolongs it.
    return endsAtEdge() ? WithSideLine(run, line) : line;
}

}  // namespace

// An empty result means that no virtual section applies, which is not an error. It occurs without
// lines, for codes other than BK and for BK with noisy data. With lines present the noise setting
// isn't looked at, and a code that can't use them throws.
std::optional<VirtualSection> ComputeVirtualSection(const PointRun& run, const FPlane& plane) {
    const ProcessingName code = run.Params.GetProcessingName();
    if (run.Feature.InputLineData.empty()) {
        if (code != QZ_PROCESSING_BK || run.Params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__NOISY_DATA)) return {};
        LogStep(run.Params, "calculate section using directly the mesh vertices");
        return VirtualSection{ComputeVirtualSectionOnMesh(run, plane)};
    }

    LogStep(run.Params, "calculate section using additional data");
    switch (code) {
        case QZ_PROCESSING_BK:
            return VirtualSection{ComputeVirtualSectionFromEdgeLine(run, plane)};
        case QZ_PROCESSING_BF:
        case QZ_PROCESSING_BH:
        case QZ_PROCESSING_BM:
        case QZ_PROCESSING_BN:
        case QZ_PROCESSING_BP:
            return ComputeVirtualSectionFromLines(run, plane);
        default:
            throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE,
                                   "impossible to compute virtual section");
    }
}

}  // namespace kyl::Data::Feature::QZMM

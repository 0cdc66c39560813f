// Profiles of scanned data. Each is made alike: only the points of a narrow slab are meshed, and a straight line is
// dropped onto that mesh.
#include <algorithm>

#include "kyl/algo/feature/qzmm/point/PointRun_internal.h"
#include "kyl/algo/feature/qzmm/Skins_internal.h"
#include "kyl/algo/segmentation/cloud/CloudSeparateWithBoundingBox.h"
#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/KylSrfBSpline3DCurve.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Data::Feature::QZMM {

using Steps = ProcessingSpecificities;

namespace {

// In millimetres, as sheet metal is measured.
constexpr double StretchHalfWidth = 1.0;     // also in height: the far side of a hem stays out
constexpr double StretchOverhang = 5.0;      // so that the profile passes the form point well
constexpr double TangentStep = 1.0 / 240.0;  // a first chord so short fixes the direction, and nothing else
constexpr int SplineSegments = 128;          // of the polyline that stands for a spline

// Whatever fails, be it a direction without length, an empty mesh or a missing spline, reaches the
// caller with the same code and message.
void ExpectSection(bool holds) {
    if (!holds) {
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_COMPUTE_REQUESTED_FEATURE,
                               "impossible to create section line: no points have been found");
    }
}

// The coordinates of a section: x runs along it, z upwards, and y across its plane.
class SectionFrame {
public:
    SectionFrame(const InputParameter& params, const GPointDouble& origin, const GVector3& along, const GVector3& up)
        : m_Params(params) {
        // A zero vector, or an up parallel to along, would put the three points on one line and
        // leave the rotation about it undetermined.
        ExpectSection(Cross(along.Normalized(), up).Normalized().IsValid());
        m_ToLocal.InitAlign({0, 0, 0}, {1, 0, 0}, {1, 0, 1}, origin, origin + along, origin + along + up);
        m_ToWorld = m_ToLocal.Inverse();
    }

    GPointDouble Local(const GPointDouble& p) const { return m_ToLocal * p; }
    PointCloud Local(const PointCloud& cloud) const {
        PointCloud local = cloud.Clone();
        local.Transform(m_ToLocal);
        DumpOf(m_Params).Cloud("cloudAtOrigin", local);
        return local;
    }

    // The arguments of these are local.
    void DumpTwice(const std::string& name, const GPointDouble& p) const {
        DumpPoint(m_Params, name + "AtOrigin", p, {});
        DumpPoint(m_Params, name, m_ToWorld * p, {});
    }
    // The box is parallel to the axes of the frame, so the cut is made in local coordinates. The
    // points are then taken back, because meshing and projection run in world coordinates.
    PointCloud WorldPointsIn(const PointCloud& cloud, const GBBox& box) const {
        using Separate = Algo::Segmentation::CloudSeparateWithBoundingBox;
        PointCloud inside = Separate::Compute({cloud, box, Separate::SeparationRequest::InsideOnly}).Output.InsideCloud;
        ExpectSection(!inside.IsEmpty());
        DumpOf(m_Params).Cloud("insidePointsAtOrigin", inside);
        inside.Transform(m_ToWorld);
        DumpOf(m_Params).Cloud("insidePoints", inside);
        return inside;
    }
    Multiline WorldLine(const GPointDouble& start, const GPointDouble& end, const std::string& startName) const {
        DumpPoint(m_Params, "ptStartSectionLineAtOrigin", start, {});
        DumpPoint(m_Params, startName, m_ToWorld * start, {});
        DumpTwice("ptEndSectionLine", end);
        Multiline line{start, end};
        DumpOf(m_Params).Multiline("lineToProjectAtOrigin", line);
        line.Transform(m_ToWorld);
        DumpOf(m_Params).Multiline("lineToProject", line);
        return line;
    }

private:
    const InputParameter& m_Params;
    Matrix3x4 m_ToLocal, m_ToWorld;
};

PointCloud DataOf(const PointRun& run) {
    const PointCloud cloud = Steps::GetInputDataAsCloud(run.Params, run.Output, run.Feature.MeasuredOnTable.get());
    DumpOf(run.Params).Cloud("cloud_used_form_section_computation", cloud);
    ExpectSection(!cloud.IsEmpty());
    return cloud;
}

// At least one piece.
std::vector<Multiline> ProjectMultilineOnMesh(const InputParameter& params, const Multiline& line, const Mesh& mesh,
                                              const GVector3& direction) {
    DumpOf(params).Mesh("mesh", mesh);
    ExpectSection(!mesh.IsEmpty());
    GMultiLine::MultiLineTable projected;
    line.Convert().ProjectOnPolyBySections_Private(mesh.Convert(), direction, projected, GMultiLine::KeepGapLines,
                                                   nullptr, nullptr);
    std::vector<Multiline> pieces;
    for (GMultiLine* const piece : projected) {
        if (piece->IsEmpty()) continue;
        DumpOf(params).Multiline("line_section_" + std::to_string(pieces.size()), *piece);
        pieces.emplace_back(std::move(*piece));
    }
    // Join takes the front piece without asking, and relies on this.
    ExpectSection(!pieces.empty());
    return pieces;
}

// Measured from the end of one to the start of the other, so the order of the arguments matters:
// swapped, they give the gap between the other two ends.
double SquareGap(const Multiline& before, const Multiline& after) {
    return (after.GetFirstPoint() - before.GetLastPoint()).SquareLength();
}

// A wide gap gets points at the spacing of the others, so that a spline follows it too.
void AppendWithBridge(Multiline& before, const Multiline& after, double spacing) {
    if (spacing < SquareGap(before, after)) {
        using Resample = Algo::Deformation::ResampleMultilineBySegmentLength;
        Multiline bridge{before.GetLastPoint(), after.GetFirstPoint()};
        Resample::InOut resampled{bridge};
        Resample::Compute({.MaxSegmentLength = spacing}, resampled);
        before.Convert() += bridge.Convert();
    }
    before.Convert() += after.Convert();
}

// The first piece grows at either end, by the nearest of the others.
Multiline Join(std::vector<Multiline> pieces) {
    // length / count is the mean spacing of the points over all pieces: 10 mm with 11 points and 5
    // mm with 4 give 15 / 15 = 1 mm.
    double length = 0.0, count = 0.0;
    for (const Multiline& piece : pieces) length += piece.GetLength(), count += piece.GetPointCount();

    Multiline joined = pieces.front();
    pieces.erase(pieces.begin());
    // Pieces are not turned round, so they have to run the same way. Example along x: the first
    // covers 0 to 10, the others 20 to 30 and -10 to -2. The square gaps are 100 and 4, so the
    // last is taken first; the swap puts it in front, and the joined line covers -10 to 10. Then
    // 20 to 30 is appended.
    while (!pieces.empty()) {
        const auto nearest = std::ranges::min_element(pieces, {}, [&](const Multiline& piece) {
            return std::min(SquareGap(joined, piece), SquareGap(piece, joined));
        });
        // Copied before erase, which invalidates the iterator.
        Multiline next = *nearest;
        pieces.erase(nearest);
        if (SquareGap(next, joined) < SquareGap(joined, next)) std::swap(joined, next);
        AppendWithBridge(joined, next, length / count);
    }
    return joined;
}

}  // namespace

// A line at the height of the uppermost point is dropped against direction onto the mesh of the
// slab. A direction parallel to the plane's normal gives no x axis, and throws.
Multiline ComputeSectionLine(const PointRun& run, const FPlane& plane, const GVector3& direction) {
    const PointCloud cloud = DataOf(run);
    // With this x axis the frame's y axis is the normal of the plane, so the plane is y = 0.
    const SectionFrame frame(run.Params, plane.Center, Cross(plane.Normal, direction).Normalized(), direction);
    const PointCloud local = frame.Local(cloud);

    const GBBox bounds = local.ComputeBoundingBox();
    const GPointDouble down(bounds.GetLowerPt().x, 0.0, bounds.GetLowerPt().z);
    const GPointDouble up(bounds.GetUpperPt().x, 0.0, bounds.GetUpperPt().z);
    frame.DumpTwice("ptUpBox", up);
    frame.DumpTwice("ptDownBox", down);

    // The slab has room on all sides: points on its faces would be left out, and the highest are wanted.
    const double halfWidth = 2.0 * run.Params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__MAX_DISTANCE_PT_PT);
    const GVector3 margin(halfWidth, halfWidth, halfWidth);
    frame.DumpTwice("ptLeftBack", down - margin);
    frame.DumpTwice("ptRightTop", up + margin);
    constexpr double LeastPiece = 0.01;  // of the points: a stray would be the highest point of the section
    const PointCloud slab = frame.WorldPointsIn(local, GBBox(down - margin, up + margin));
    // Numbers the cells of the section, each halfWidth long. It takes floor and not a cast: with a
    // width of 1, x = 0.4 falls in cell 0 and x = -0.4 in cell -1, where a cast would put both in
    // 0.
    const auto placeAlong = [&](const GPointDouble& p) { return std::floor(frame.Local(p).x / halfWidth); };
    const Mesh mesh = Steps::Compute3DMesh(WithoutSmallPieces(slab, LeastPiece, placeAlong));

    Multiline profile;
    for (const Multiline& piece : ProjectMultilineOnMesh(
             run.Params, frame.WorldLine({down.x, 0.0, up.z}, up, "ptStartSectionLine_New"), mesh, -direction))
        profile.Convert() += piece.Convert();
    return profile;
}

// Finds the direction of the stretch, cuts a narrow box that stops short of the edge, meshes it as
// seen along the normal, and drops a line onto it. The profile leads towards the edge, an order
// that ComputeSplineSectionLine counts on when it reverses it.
Multiline ComputeSectionLineOnMeasuredData(const PointRun& run, const Stretch& stretch) {
    const InputParameter& params = run.Params;
    const PointCloud cloud = DataOf(run);
    const auto& [givenProbe, form, edge, normal] = stretch;

    // The nominal points give the direction of the stretch; the edge, which is measured, gives its height.
    const auto atEdgeHeight = [&](const GPointDouble& p) {
        // Takes out the offset from the edge along the normal, which has to be of unit length:
        // with the normal along z and the edge at z = 5, a point at z = 2 moves up by 3.
        return p - stretch.Normal * Dot(p - stretch.Edge, stretch.Normal);
    };
    // When form and probe are one point they give no direction. The probe is then put as far
    // behind the form point as the edge lies ahead: with form at x = 0 and edge at x = 8, it goes
    // to x = -8.
    const bool isOnePoint = (form - givenProbe).SquareLength() < Math::Utility::s_AbsoluteAccuracySquare;
    const GPointDouble probe = isOnePoint ? givenProbe - (edge - atEdgeHeight(form)) : givenProbe;
    DumpPoint(params, "ptNearOnMeasurment", atEdgeHeight(form), normal);
    DumpPoint(params, "ptFarOnMeasurment", atEdgeHeight(probe), normal);
    const GVector3 inwards = atEdgeHeight(probe) - edge;
    ExpectSection(inwards.Length() >= Math::Utility::s_AbsoluteAccuracy);
    const GPointDouble nearEdge =
        edge + inwards.Normalized() * params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__CLEANING_DISTANCE);
    DumpPoint(params, "New_ptNearEdge", nearEdge, normal);

    const SectionFrame frame(params, probe, form - probe, normal);
    const GPointDouble end = frame.Local(nearEdge);
    const GPointDouble start = end - GVector3::XDir * ((form - nearEdge).Length() + StretchOverhang);
    DumpPoint(params, "ptNearEdgeAtOrigin", end, {});
    DumpPoint(params, "iPtNearAtOrigin", frame.Local(form), {});
    DumpPoint(params, "iPtFarAtOrigin", frame.Local(probe), {});
    // No margin in x: the box has to end at nearEdge, or points within the cleaning distance would
    // enter the profile.
    const GVector3 margin(0.0, StretchHalfWidth, StretchHalfWidth);
    frame.DumpTwice("ptUpBox", end + margin);
    frame.DumpTwice("ptDownBox", start - margin);

    const PointCloud points = frame.WorldPointsIn(frame.Local(cloud), GBBox(start - margin, end + margin));
    const Mesh mesh = Steps::Compute2DMesh(params, run.Output, points, normal, false, false);
    Multiline profile =
        Join(ProjectMultilineOnMesh(params, frame.WorldLine(start, end, "ptStartSectionLine"), mesh, -normal));
    if ((profile.GetFirstPoint() - edge).SquareLength() < (profile.GetLastPoint() - edge).SquareLength())
        profile.Reverse();
    DumpOf(params).Multiline("sectionLine", profile);
    return profile;
}

// The measured profile is turned round so that its points lead from the edge into the sheet, after
// the anchor and the short chord that sets the tangent. The anchor has to differ from the edge, as
// that chord takes its direction from the two.
Multiline ComputeSplineSectionLine(const PointRun& run, const Stretch& stretch, const GPointDouble& anchor) {
    Multiline profile = ComputeSectionLineOnMeasuredData(run, stretch);
    profile.Reverse();
    std::vector<GPointDouble> points = {anchor, anchor + (stretch.Edge - anchor).Normalized() * TangentStep};
    for (const GPointDouble& p : std::as_const(profile)) points.push_back(p);

    using Spline = Data::Line::KylSrfBSpline3DCurve;
    const std::unique_ptr<Spline> spline(Spline::HemLineFitSplineOnSection(points.data(), int(points.size()), nullptr));
    ExpectSection(spline != nullptr);
    Multiline samples;
    // Both ends are included, so there are 129 samples; the parameter goes from 0 to 1, and i = 64
    // gives 0.5.
    for (int i = 0; i <= SplineSegments; ++i) {
        GPointDouble p;
        spline->GetPoint(double(i) / SplineSegments, p);
        samples.InsertBack(p, 0.0);
    }
    return samples;
}

}  // namespace kyl::Data::Feature::QZMM

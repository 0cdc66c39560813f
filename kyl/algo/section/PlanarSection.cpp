// The plane of a section stands across a curve, at a distance along it. Clouds and meshes are then cut by the
// algorithms for plane sections.
#include "kyl/algo/section/PlanarSection.h"

#include "kyl/algo/approximation/MultilineTangentMeanOnPoint.h"
#include "kyl/algo/section/CloudPlaneSection.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/Handles_internal.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Section {

using enum ComputeSectionError;
using LineTable = PlanarSection::LineTable;

namespace {

// A failure must not pass for a plane that meets nothing.
template <class Algorithm>
std::unique_ptr<LineTable> SectionBy(const typename Algorithm::Input& input) {
    // The other codes, those for bad input among them, become null just as a plane that meets
    // nothing does.
    auto [output, code] = Algorithm::Compute(input);
    if (code == Algorithm::ExitCode::UnexpectedError) {
        // This comes first, so that a stop is told apart from a failure before the general
        // exception is thrown.
        ThrowIfStopped(input.Thermo);
        throw Exception::ImpossibleOperation();
    }
    if (code != Algorithm::ExitCode::Success) return nullptr;
    return std::make_unique<LineTable>(Data::Line::MoveToGMultiLineTable(std::move(output.Multilines)));
}

}  // namespace

// CurvilinearPoint writes the point, its segment and the parameter on it straight into this plane.
// SetTangentMean reads the last two, so it has to come second. A negative start becomes a very
// large index in the conversion, and no vertex has that.
ComputeSectionError PlanarSection::SetCurvilinearPoint(const GMultiLine& curve, double distance, int start) {
    using namespace MultilineToolbox;
    switch (
        CurvilinearPoint(HandleOf(curve), distance, std::uint32_t(start), Point, &SegmentIndex, &SegmentParameter)) {
        case CurvilinearPointFound:
            return SectionOk;
        case CurvilinearPointNoStart:
            return InvalidCurve;
        case CurvilinearPointBeyondEnd:
            return DistanceBeyondCurve;
        default:
            return CurvePointFailed;
    }
}

ComputeSectionError PlanarSection::SetTangentMean(const GMultiLine& curve, bool interpolate) {
    using Tangent = Approximation::MultilineTangentMeanOnPoint;
    // The tangent is taken at SegmentIndex and SegmentParameter, not at Point, so these must
    // belong to the same curve.
    const auto [tangent, code] = Tangent::Compute({HandleOf(curve), SegmentIndex, SegmentParameter, interpolate});
    if (code != Tangent::ExitCode::Success) return TangentFailed;
    Normal = tangent;
    return SectionOk;
}

void PlanarSection::SetVertical() { Normal = GVector3(Normal.x, Normal.y, 0.0).Normalized(); }

// The last parameter has no name and is not read.
ComputeSectionError PlanarSection::ComputePlane(const GMultiLine& curve, double distance, int start, bool interpolate,
                                                double) {
    const ComputeSectionError error = SetCurvilinearPoint(curve, distance, start);
    return error != SectionOk ? error : SetTangentMean(curve, interpolate);
}

ComputeSectionError PlanarSection::ComputePlane2D(const GMultiLine& projected, const GMultiLine& curve, double distance,
                                                  int start, const GVector3& direction, bool interpolate, double) {
    using Projection::ProjectPointOnMultiline;
    // A plane of its own takes the place on the projected curve, so this one is not touched if
    // that fails.
    PlanarSection flat;
    if (const auto error = flat.SetCurvilinearPoint(projected, distance, start); error != SectionOk) return error;
    const Multiline view = HandleOf(curve);
    // The point goes back along the direction onto the real curve, and its arc length there places
    // the plane. On a curve from (0, 0, 0) to (4, 0, 3), seen from above, distance 2 gives (2, 0,
    // 0), which is lifted to (2, 0, 1.5), at arc length 2.5.
    const auto [lifted, code] = ProjectPointOnMultiline::Compute({flat.Point, view, direction});
    if (code != ProjectPointOnMultiline::ExitCode::Success) return CurvePointFailed;

    // This arc length counts from the first vertex, whatever the start; rounding must not carry it past the end.
    double along = 0.0;
    MultilineToolbox::CurvilinearDistance(view, lifted.ProjectedPoint, along, nullptr, nullptr);
    return ComputePlane(curve, std::min(along, curve.GetLength()), 0, interpolate);
}

std::unique_ptr<LineTable> PlanarSection::ComputeSection(GCloud& cloud, const ComputeSectionParams& params,
                                                         Thermometer* progress) const {
    // The handle borrows the caller's cloud and must not delete it at the end of this call.
    PointCloud handle(&cloud, Data::Conversion::DontTakeOwnership());
    return SectionBy<CloudPlaneSection>({handle, Normal, Point, 1, 0.0, params.MinClosedLine, params.PlaneThickness,
                                         params.ChainingDistance, params.EnableNoiseReduction, progress});
}

std::unique_ptr<LineTable> PlanarSection::ComputeSection(const GPolyhedron& mesh, const ComputeSectionParams& params,
                                                         Thermometer* progress) const {
    // The cast is there because the handle is built from a pointer that is not const. The handle
    // itself is const, and it does not own the mesh.
    const Mesh handle(const_cast<GPolyhedron*>(&mesh), Data::Conversion::DontTakeOwnership());
    // The bound comes before the conversion, as a double too large for the integer would be
    // undefined behaviour. 7.9 gives 7, and 0.5 gives 0, not MinClosedLine.
    const std::uint32_t minPoints = params.MinPointsInExtractedLine > 0.0
                                        ? std::uint32_t(std::min(params.MinPointsInExtractedLine, double(UINT32_MAX)))
                                        : params.MinClosedLine;
    return SectionBy<MeshPlaneSection>({handle, Normal, Point, 1, 0.0, params.OffsetDistance, minPoints, params.Mode,
                                        Math::Utility::s_AbsoluteAccuracy, progress});
}

std::unique_ptr<LineTable> PlanarSection::ComputeSection(Data::GComp* component, const ComputeSectionParams& params,
                                                         Thermometer* progress) const {
    // A null component fails both casts and so gives null as well.
    if (auto* const cloud = dynamic_cast<GCloud*>(component)) return ComputeSection(*cloud, params, progress);
    if (auto* const mesh = dynamic_cast<GPolyhedron*>(component)) return ComputeSection(*mesh, params, progress);
    return nullptr;
}

}  // namespace kyl::Algo::Section

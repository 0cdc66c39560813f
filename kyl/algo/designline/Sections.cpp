// Positions are laid along a design line at equal steps, and the mesh is cut at each, across the line. The same
// position on a measured section is found by registering this section with the nominal one.
#include "kyl/algo/designline/Sections.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/algo/approximation/AlignOnFirst_internal.h"
#include "kyl/algo/approximation/MatrixFit.h"
#include "kyl/algo/approximation/MultilineTangentMeanOnPoint.h"
#include "kyl/algo/intersection/IntersectionMultilinePlane.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/ChainMultilines.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/Handles_internal.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/MemoryFailures_internal.h"

namespace kyl::Algo::DesignLine {

using Projection::ProjectPointOnMultiline;

namespace {

// The float literal is a little more than the double 0.05, by less than a millionth.
constexpr double LongestGap = 0.05f;   // between pieces of a section that still belong together
constexpr double FarthestPiece = 0.1;  // from the position: a design line is drawn on the surface

// The line's first lowest point along a unit vector, and how far the line reaches from there.
std::pair<GPointDouble, double> ExtentAlong(const Multiline& line, const GVector3& direction) {
    // An empty line has an extent of 0, so without offsets ComputeSectionPositions finds an empty
    // range and fails.
    if (line.IsEmpty()) return {};
    GPointDouble base = line[0];
    // Heights count from the first vertex, so lowest is at most 0 and highest at least 0. Heights
    // of 0, -2 and 5 give the second vertex as base and an extent of 7. Vertices suffice, as a
    // straight segment has its extremes at its ends.
    double lowest = 0.0, highest = 0.0;
    for (const GPointDouble& p : line) {
        const double height = Dot(p - line[0], direction);
        if (height < lowest) lowest = height, base = p;
        highest = std::max(highest, height);
    }
    return {base, highest - lowest};
}

// The curvilinear coordinate of the only crossing.
std::optional<double> CrossPlane(const Multiline& line, const GPointDouble& point, const GVector3& normal) {
    const auto [crossings, code] =
        Intersection::IntersectionMultilinePlane::Compute({line, Data::Feature::FPlane(point, normal)});
    double coordinate = 0.0;
    // With several crossings there would be no telling which one is meant, so they count as a
    // failure just like none.
    if (crossings.Points.size() != 1 ||
        !MultilineToolbox::CurvilinearDistance(line, crossings.Points[0], coordinate, nullptr, nullptr))
        return std::nullopt;
    // Rounding in the sum of lengths may lead just past the end, where no point could be found.
    return std::min(coordinate, line.GetLength());
}

// Turns a coordinate into a position. The direction is the line's tangent there, even when the
// steps were measured along another direction, so the mesh is cut across the line itself.
int AppendPosition(Collection::TableSimpleDOf<KylDLSectionPosition>& positions, const Multiline& line,
                   double coordinate) {
    using Tangent = Approximation::MultilineTangentMeanOnPoint;
    auto position = std::make_unique<KylDLSectionPosition>();
    std::uint32_t segment = 0;
    double ratio = 0.0;
    // Segment and ratio tell the tangent's computation where the point lies. The code is passed on
    // as it is, which is why callers may see a number from the toolbox.
    if (const auto code = MultilineToolbox::CurvilinearPoint(line, coordinate, 0, position->Point, &segment, &ratio))
        return int(code);
    const auto [tangent, code] = Tangent::Compute({line, segment, ratio});
    if (code != Tangent::ExitCode::Success || !tangent.IsValid()) return Code::Failed;
    position->Direction = tangent;
    // The pointer is given up only after Add has returned. If Add throws, the position is still
    // freed here.
    positions.Add(position.get());
    (void)position.release();
    return Code::Success;
}

// Moves the seam of a closed section to the vertex farthest from the position, so that the samples
// around the position aren't torn between start and end. Of equally far vertices the first is
// taken.
void StartOnFarSide(GMultiLine& ring, const GPointDouble& point) {
    const auto vertices = ring.GetVertices();
    const auto farthest =
        std::ranges::max_element(vertices, {}, [&](const auto* v) { return (v->Position - point).SquareLength(); });
    ring.ChangeStart(unsigned(farthest - vertices.begin()));
}

// What takes the second line onto the first.
std::optional<Matrix3x4> Register(GMultiLine fixed, GMultiLine moving) {
    using Approximation::MatrixFit;
    Matrix3x4 placements[2];
    MatrixFit::ComponentTable components;
    MatrixFit::MatrixTable matrices;
    // The order decides which line stays: the first one is held, and the second matrix receives
    // the motion. Both lines are copies, so the fit can't touch the caller's.
    components.Add(&fixed), matrices.Add(&placements[0]);
    components.Add(&moving), matrices.Add(&placements[1]);
    const int result = Approximation::AlignOnFirst(components, matrices);
    return result == MatrixFit::BestFitResult::Done ? std::optional(placements[1]) : std::nullopt;
}

}  // namespace

// Lays out distances first, along the line or along the direction, and turns each into a
// coordinate on the line. A step takes precedence over a count.
int ComputeSectionPositions(Collection::TableSimpleDOf<KylDLSectionPosition>& positions, const GMultiLine& line,
                            const GVector3* direction, const double* step, const unsigned* count,
                            const double* startOffset, const double* endOffset) {
    const Multiline handle = HandleOf(line);
    const GVector3 axis = direction ? direction->Normalized() : GVector3();
    const auto [base, extent] = direction ? ExtentAlong(handle, axis) : std::pair(GPointDouble(), line.GetLength());
    const double first = startOffset ? *startOffset : 0.0, last = extent - (endOffset ? *endOffset : 0.0);
    // Written as a negation so that offsets which aren't numbers fail too.
    if (!(first < last) || !std::isfinite(last - first)) return Code::Failed;

    if (step ? !(*step > Math::Utility::s_AbsoluteAccuracy) : !count || *count == 0) return Code::Failed;
    // With a step, what is left over stays at the end. From 1 to 9.5, a step of 2 gives
    // trunc(4.25) + 1 = 5 positions, at 1, 3, 5, 7 and 9. A count of 5 gives a spacing of 2.125,
    // and the last position is at 9.5.
    const double number = step ? std::trunc((last - first) / *step) + 1.0 : *count;
    // The number is kept as a double until it is known to fit. Beyond the range of the counter,
    // the loop below would never end.
    if (number > std::numeric_limits<unsigned>::max()) return Code::Failed;
    // A single position lies at the start of the range, and there is no interval to divide by.
    const double spacing = number == 1.0 ? 0.0 : step ? *step : (last - first) / (number - 1.0);

    for (unsigned i = 0; i < number; ++i) {
        std::optional<double> coordinate = std::min(first + i * spacing, last);  // rounding may lead past the end
        // The distance is measured from the lowest point, so a plane across the direction has to
        // be cut with the line to find the coordinate.
        if (direction) coordinate = CrossPlane(handle, base + *coordinate * axis, axis);
        if (!coordinate) return Code::Failed;
        if (const int code = AppendPosition(positions, handle, *coordinate)) return code;
    }
    return Code::Success;
}

int ComputeRawSection(GMultiLine& section, const KylDLSectionPosition& position, const GPolyhedron& mesh) try {
    using Fusion::ChainMultilines;
    using Section::MeshPlaneSection;
    // Stands before the first step, so that it covers all of them until the check below.
    const StepsInMemory steps;
    // The handle wants a pointer that isn't const, but it only borrows the mesh, which stays the
    // caller's.
    const Mesh handle(const_cast<GPolyhedron*>(&mesh), Data::Conversion::DontTakeOwnership());
    auto [cut, cutCode] = MeshPlaneSection::Compute({.Mesh = handle,
                                                     .Normal = position.Direction,
                                                     .PointOnTheFirstPlane = position.Point,
                                                     .NumberOfParallelPlanes = 1});
    if (cutCode != MeshPlaneSection::ExitCode::Success) return Code::SectionFailed;

    std::vector<Multiline> pieces = std::move(cut.Multilines);
    if (pieces.size() > 1) {
        auto [chains, code] = ChainMultilines::Compute({.Multilines = pieces, .MaxSegmentLength = LongestGap});
        if (code != ChainMultilines::ExitCode::Success) return Code::ChainingFailed;
        pieces = std::move(chains.Multilines);
    }

    // Points into the list of pieces, which therefore must not change until the piece has been
    // moved out.
    Multiline* nearest = nullptr;
    double leastSquare = std::numeric_limits<double>::max();
    for (Multiline& piece : pieces) {
        const auto [foot, code] = ProjectPointOnMultiline::Compute({position.Point, piece});
        if (code == ProjectPointOnMultiline::ExitCode::Success && foot.SquaredDistance < leastSquare)
            nearest = &piece, leastSquare = foot.SquaredDistance;
    }
    // A piece whose projection fails is passed over in the loop. This check comes before the
    // verdict, so that a failed step ends in the handler and isn't taken for a section that lies
    // elsewhere.
    steps.ThrowIfOneFailed();
    if (!nearest || std::sqrt(leastSquare) > FarthestPiece) return Code::NotOnSection;

    // The caller's section is written only here, so it keeps its content after a failure before
    // this.
    section = std::move(nearest->Convert());
    if (section.IsClosed()) StartOnFarSide(section, position.Point);
    return Code::Success;
} catch (...) {
    HandleException();
    return Code::Exception;
}

// The shorter section is the one that moves: all of its points have a partner on the longer one.
int ComputeMeasuredSectionPosition(const GMultiLine& nominalSection, const KylDLSectionPosition& nominalPosition,
                                   const GMultiLine& measuredSection, KylDLSectionPosition& measuredPosition) try {
    // With equal lengths, the nominal section is the one that moves.
    const bool isMeasuredShorter = measuredSection.GetLength() < nominalSection.GetLength();
    const std::optional<Matrix3x4> motion =
        isMeasuredShorter ? Register(nominalSection, measuredSection) : Register(measuredSection, nominalSection);
    // The motion may have to be inverted, so one without an inverse is refused.
    if (!motion || motion->Linear().Determinant() == 0.0) return Code::Failed;

    // The point has to go from the nominal section to the measured one. If the measured section
    // was moved, the motion leads the other way and is inverted: when it lowers the measured
    // section by 0.3, the point must rise by 0.3.
    const GPointDouble moved = (isMeasuredShorter ? motion->Inverse() : *motion) * nominalPosition.Point;
    GPointDouble inPlane;
    // The fit may carry the point out of the cutting plane. It is brought back before it is
    // projected on the section, since both sections are meant to lie in the plane of the nominal
    // position.
    if (Math::Projection::ProjPtPlane(inPlane, nominalPosition.Point, nominalPosition.Direction, moved) != 0)
        return Code::Failed;
    const auto [foot, code] = ProjectPointOnMultiline::Compute({inPlane, HandleOf(measuredSection)});
    if (code != ProjectPointOnMultiline::ExitCode::Success) return Code::Failed;
    // The direction stays the nominal one, so both positions describe cuts with the same normal.
    measuredPosition = {foot.ProjectedPoint, nominalPosition.Direction};
    return Code::Success;
} catch (...) {
    HandleException();
    return Code::Failed;
}

}  // namespace kyl::Algo::DesignLine

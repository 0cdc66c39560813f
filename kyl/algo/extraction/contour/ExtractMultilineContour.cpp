// The polylines are moved near the origin and turned so that their plane becomes the xy plane. There the contours are
// traced (ContourTracing.cpp), and then brought back.
#include "kyl/algo/extraction/contour/ExtractMultilineContour.h"

#include <algorithm>
#include <cmath>

#include "kyl/algo/extraction/contour/ExtractMultilineContour_internal.h"
#include "kyl/data/cloud/fit/ApproxPlaneFromCloud.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Handles_internal.h"
#include "kyl/data/line/MultilineArea.h"
#include "kyl/data/line/ProjectMultilineOnPlane.h"
#include "kyl/data/line/ShapeMeasures.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Algo::Extraction {

using Input = ExtractMultilineContour::Input;
using Output = ExtractMultilineContour::Output;
using ExitCode = ExtractMultilineContour::ExitCode;
using Data::Feature::FPlane;
using Lines = std::vector<Multiline>;

namespace {

// The centroid of the longest line with a finite length; of equally long ones, the first. When
// none is longer than zero, the point keeps its default.
GVector3 CentroidOfLongest(const Lines& lines) {
    GPointDouble centroid;
    double longest = 0.0;
    for (const Multiline& line : lines) {
        const double length = line.GetLength();
        if (!std::isfinite(length) || length <= longest) continue;
        longest = length;
        MultilineToolbox::ExtractLinearCentroid(line, centroid);
    }
    return GVector3(centroid);
}

std::size_t CountPoints(const Lines& lines) {
    std::size_t count = 0;
    for (const Multiline& line : lines) count += line.GetPointCount();
    return count;
}

// Only the normal is taken from the fit, as WorkingPlane chooses the point itself. Points on one
// straight line fit no plane, and end in BestPlane.
GVector3 FitNormal(const Lines& lines) {
    using Approximation::ApproxPlaneFromCloud;
    PointCloud cloud;
    for (const Multiline& line : lines) cloud.Convert() += line;
    const auto [fit, code] = ApproxPlaneFromCloud::Compute({.Cloud = cloud});
    if (code != ApproxPlaneFromCloud::ExitCode::Success) throw Exception::BestPlane();
    return fit.Plane.Normal;
}

GPointDouble MeanOfVertices(const Lines& lines) {
    GVector3 sum;
    double count = 0.0;
    for (const Multiline& line : lines) {
        // A closed line has its first point again at the end, so index 0 is skipped. The unit
        // square's five points then have the mean (0.5, 0.5), not (0.4, 0.4).
        for (unsigned i = line.IsClosed() ? 1 : 0; i < line.GetPointCount(); ++i) {
            if (!line[i].IsValid()) continue;
            sum += GVector3(line[i]);
            ++count;
        }
    }
    return GPointDouble() + sum / count;
}

// Of length 1, also from a vector whose square would vanish.
GVector3 UnitVector(const GVector3& v) {
    // For (0, 0, 1e-300) the square 1e-600 would underflow to 0; divided by the largest component
    // first, the vector becomes (0, 0, 1). A null vector would divide by zero, so Run turns it
    // away before.
    return (v / std::max({std::abs(v.x), std::abs(v.y), std::abs(v.z)})).Normalized();
}

// For lines that have been moved by minus the shift.
FPlane WorkingPlane(const Input& iParam, const Lines& lines, const GVector3& shift) {
    const GVector3 normal = iParam.Direction ? UnitVector(*iParam.Direction) : FitNormal(lines);
    // A given point is in the caller's coordinates, and has to move as the lines did. The origin
    // is where the shift has put the longest line's centroid.
    const GPointDouble point = iParam.PointOnPlane ? *iParam.PointOnPlane - shift
                               : iParam.Direction  ? GPointDouble()
                                                   : MeanOfVertices(lines);
    // A NaN in the direction passes Run's test for zero, and is caught here.
    if (!normal.IsValid() || !point.IsValid()) throw Exception::InvalidArgumentsException();
    return FPlane(point, normal);
}

// The plane is that of the moved lines, so this must come before the shift is undone.
void Flatten(Multiline& contour, const FPlane& plane) {
    using Projection::ProjectMultilineOnPlane;
    ProjectMultilineOnPlane::InOut inOut{contour};
    if (ProjectMultilineOnPlane::Compute({.Plane = plane}, inOut) != ProjectMultilineOnPlane::ExitCode::Success)
        throw Exception::Geometric();
}

Lines LargestFirst(const Lines& contours, const GVector3& normal) {
    std::vector<std::pair<double, std::size_t>> order;  // minus the area, and the place so far
    for (const Multiline& contour : contours) {
        const auto [area, code] = Analysis::MultilineArea::Compute({contour, normal});
        // Minus the area, so that the ascending sort puts the largest first, and the place settles
        // ties: areas 1, 4, 1 give the places 1, 0, 2.
        order.emplace_back(-std::abs(area.PositiveArea - area.NegativeArea), order.size());
    }
    std::ranges::sort(order);
    Lines sorted;
    for (const auto& [key, place] : order) sorted.push_back(contours[place]);
    return sorted;
}

Result<Output, ExitCode> Run(const Input& iParam) {
    DebugTool::Dump().ListOfMultilines("ExtractMultilineContour_Multilines", iParam.Multilines);
    if (iParam.Multilines.empty() || std::ranges::any_of(iParam.Multilines, &Multiline::IsEmpty))
        return {{}, ExitCode::EmptyMultiline};
    if (const auto& d = iParam.Direction; d && d->x == 0.0 && d->y == 0.0 && d->z == 0.0)
        return {{}, ExitCode::NullDirection};

    // The lines are moved in place, so these must be copies. They are also what the caller gets
    // when there are too few points for a fit.
    Lines lines = Clones(iParam.Multilines);
    if (!iParam.Direction && CountPoints(lines) < 3) return {{std::move(lines)}, ExitCode::Success};
    const GVector3 shift = CentroidOfLongest(lines);
    for (Multiline& line : lines) line.Translate(-shift);

    const FPlane plane = WorkingPlane(iParam, lines, shift);
    Matrix3x4 toPlane;
    toPlane.InitAlign({0, 0, 0}, {0, 0, 1}, plane.Center, plane.Center + plane.Normal);
    for (Multiline& line : lines) line.Transform(toPlane);

    Lines contours = Details::ExtractMultilineContour_internal::TraceContours(lines, iParam.ProgressBar);

    const Matrix3x4 fromPlane = toPlane.Inverse();
    for (Multiline& contour : contours) {
        contour.Transform(fromPlane);
        if (iParam.Type == ExtractMultilineContour::ContourType::PlanarContour) Flatten(contour, plane);
        // A traced contour as small as the accuracy may still be open. Once closed, a triangle has
        // 4 points, which the limit below counts on.
        contour.Close();
    }
    // Of a speck as small as the accuracy, no three corners may be left.
    std::erase_if(contours, [](const Multiline& contour) { return contour.GetPointCount() < 4; });
    contours = LargestFirst(contours, plane.Normal);
    // This comes last, as the projection and the areas are worked out near the origin, where
    // doubles are finer.
    for (Multiline& contour : contours) contour.Translate(shift);
    return {{std::move(contours)}, ExitCode::Success};
}

}  // namespace

// What the helpers throw, such as BestPlane, comes out as ExceptionRaised.
Result<Output, ExitCode> ExtractMultilineContour::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multilines, iParam.Type, iParam.Direction, iParam.PointOnPlane, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam);
}

}  // namespace kyl::Algo::Extraction

// A section is cut off where it first leaves a sphere around the measured place, and brought to segments of even length
// that splines can follow. Corners beside that place are found by chords of a fixed length, which see through the noise
// of short segments.
#include "kyl/algo/designline/SectionClipping.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "kyl/algo/deformation/MultilineRemoveSmallSegment.h"
#include "kyl/algo/toolbox/multiline/SplitMultiline.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/Handles_internal.h"
#include "kyl/data/line/PointAlong_internal.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/math/geometry/RoundIntersection.h"
#include "kyl/platform/Exception.h"

namespace kyl::Algo::DesignLine {

using namespace MultilineToolbox;
using Projection::ProjectPointOnMultiline;

namespace {

// A smoothing spline only knows the vertices: it sags between far ones, and its equations suffer from near ones.
constexpr double LongestSegment = 0.5, ShortestSegment = 0.001;
constexpr double FarthestNominalPoint = 0.01;  // from the section
constexpr double WidthInArcs = 5.0;            // shows enough of the surfaces on both sides of the rounding

// Both tests compare squares and need no root. Between them lies a thin band that is neither held
// nor well outside, for vertices that rounding has put just off the sphere.
class ClippingSphere {
public:
    ClippingSphere(const GPointDouble& centre, double radius) : m_Centre(centre), m_Radius(radius) {}

    bool Holds(const GPointDouble& p) const { return Excess(p - m_Centre) <= 0.0; }
    bool IsWellOutside(const GPointDouble& p) const { return Excess(p - m_Centre) > m_Slack; }

    // Cuts one end; ClipMultiLine reverses the line to have the other cut too. With a radius of 2
    // and vertices at -5, -3, -1 and 0 from the centre, inside is 2 and the crossing -2, so that
    // -2, -1, 0 remain. On false the line is untouched.
    bool ClipFront(GMultiLine& line) const {
        std::size_t inside = 0;
        while (inside + 1 < line.GetPointCount() && !Holds(line.GetPoint(inside))) ++inside;
        if (inside == 0 || inside + 1 == line.GetPointCount()) return true;

        // Relative to the centre, since far from the origin the test of the crossing would fail by rounding alone.
        const GPointDouble from(line.GetPoint(inside - 1) - m_Centre), to(line.GetPoint(inside) - m_Centre);
        GPointDouble crossing = to;
        if (Excess(GVector3(to)) < -m_Slack) {
            if (Math::Intersection::IntSphereLine(from, to, true, {}, m_Radius, &crossing, nullptr) == 0) return false;
            if (std::abs(Excess(GVector3(crossing))) > 16.0 * m_Slack) return false;
        }
        for (std::size_t i = 0; i < inside; ++i) line.RemoveFirst();
        // A crossing that coincides with the first kept vertex would start the line with a segment
        // of no length.
        if ((crossing - to).SquareLength() > m_Slack) line.InsertFirst(m_Centre + GVector3(crossing), 0.0);
        return true;
    }

private:
    double Excess(const GVector3& fromCenter) const { return fromCenter.SquareLength() - m_Radius * m_Radius; }

    GPointDouble m_Centre;
    double m_Radius;
    double m_Slack = 16.0 * Math::Utility::s_AbsoluteAccuracySquare;
};

struct Foot {
    GPointDouble Point;
    double Distance, Coordinate;
    std::uint32_t Segment;
};

// The coordinate is the length along the line up to the foot. Null if the projection or that
// length can't be had.
std::optional<Foot> Locate(const Multiline& line, const GPointDouble& point) {
    const auto [foot, code] = ProjectPointOnMultiline::Compute({point, line});
    double coordinate = 0.0;
    if (code != ProjectPointOnMultiline::ExitCode::Success ||
        !CurvilinearDistance(line, foot.ProjectedPoint, coordinate, nullptr, nullptr))
        return std::nullopt;
    return Foot{foot.ProjectedPoint, std::sqrt(foot.SquaredDistance), coordinate, std::uint32_t(foot.SegmentIndex)};
}

// The vertices in a row around the centre that are in the sphere, and one more at each end.
GMultiLine StretchAround(const GMultiLine& line, const GPointDouble& centre, double radius) {
    const std::optional<Foot> foot = Locate(HandleOf(line), centre);
    if (!foot) return line;
    const ClippingSphere sphere(centre, radius);
    std::size_t first = foot->Segment, last = first;
    while (first > 0 && !sphere.IsWellOutside(line.GetPoint(first))) --first;
    // The first step is taken unconditionally, so that the stretch has the foot's own segment even
    // if both its ends are outside. With the foot on segment 4 and vertices 3 to 6 in the sphere,
    // first stops at 2 and last at 7.
    while (last + 1 < line.GetPointCount() && (last == foot->Segment || !sphere.IsWellOutside(line.GetPoint(last))))
        ++last;
    GMultiLine stretch;
    for (std::size_t i = first; i <= last; ++i) stretch.InsertLast(line.GetPoint(i), 0.0);
    return stretch;
}

// Chords of a fixed length see a corner however finely it is cut up, and overlook the noise of short segments.
std::vector<std::uint32_t> FindSharpVertices(const Multiline& line, const std::vector<double>& coordinates,
                                             double maxCosine) {
    // A length of 30 gives chords of 1, a length of 4 gives 0.4. Vertices nearer to an end than
    // one chord are passed over, so in the second case only those from 0.4 to 3.6 count.
    const double length = coordinates.back(), chord = std::min(length / 10.0, 1.0);
    std::vector<std::uint32_t> sharp;
    for (std::uint32_t i = 0; i < coordinates.size() && coordinates[i] + chord <= length; ++i) {
        if (coordinates[i] < chord) continue;
        const GPointDouble before =
            MultilineToolbox::Details::GetCurvilinearPoint(line, coordinates[i] - chord, coordinates);
        const GPointDouble after =
            MultilineToolbox::Details::GetCurvilinearPoint(line, coordinates[i] + chord, coordinates);
        // The cosine is 1 on a straight run and 0 at a right angle. Several vertices of one finely
        // cut corner may qualify. They are stored in ascending order, which the search in
        // FilterSharpSides needs.
        if (Dot((line[i] - before).Normalized(), (after - line[i]).Normalized()) <= maxCosine) sharp.push_back(i);
    }
    return sharp;
}

// At a distance after one of its vertices.
bool Cut(GMultiLine& line, std::uint32_t vertex, double distance, Multiline SplitMultiline::Output::*kept) {
    GPointDouble point;
    if (PointAlong(HandleOf(line), distance, point, vertex) != CurvilinearPointFound) return false;
    auto [parts, code] = SplitMultiline::Compute({HandleOf(line), point});
    if (code != SplitMultiline::ExitCode::Success) return false;
    // Replaced only once the split has succeeded, so a failed cut leaves the line as it was.
    line = std::move((parts.*kept).Convert());
    return true;
}

}  // namespace

// Clipping comes first, so that only the stretch in question is resampled; the direction is
// checked last, on the vertices the caller gets. Unless the result is Success, clipped may hold a
// half-finished line.
int ClipSection(GMultiLine& clipped, const GMultiLine& section, const KylDLSectionPosition& position,
                double radius) try {
    using Clean = Deformation::MultilineRemoveSmallSegment;
    using Resample = Deformation::ResampleMultilineBySegmentLength;
    clipped = section;
    if (const int code = ClipMultiLine(clipped, position.Point, radius)) return code;

    Multiline line = HandleOf(clipped);
    Resample::InOut resampled{line};
    if (Resample::Compute({.MaxSegmentLength = LongestSegment}, resampled) != Resample::ExitCode::Success)
        return Code::Failed;
    Clean::InOut cleaned{line};
    const Clean::ExitCode code =
        Clean::Compute({.MaxDeviation = ShortestSegment, .MinLength = ShortestSegment}, cleaned);
    if (code != Clean::ExitCode::Success)
        return code == Clean::ExitCode::InvalidThreshold ? Code::Exception : Code::Failed;
    clipped = line.Convert();  // the handle may have been given a new polyline

    // The section of a part may leave the sphere and come back. How it turns out there says nothing about the rounding.
    if (!CheckNormalDirection(position.Point, position.Direction, StretchAround(clipped, position.Point, radius)))
        clipped.Reverse();
    return Code::Success;
} catch (...) {
    HandleException();
    return Code::Exception;
}

// After CuttingFailed the line may already have a new start or a cut front.
int ClipMultiLine(GMultiLine& line, const GPointDouble& centre, double radius) {
    const ClippingSphere sphere(centre, radius);
    // The start of a closed line would break a stretch that runs through it in two. Moving the
    // start to a vertex well outside keeps that stretch whole; a start that is already outside can
    // stay.
    if (line.IsClosed() && sphere.Holds(line.GetPoint(0))) {
        unsigned outside = 1;
        while (outside < line.GetPointCount() && !sphere.IsWellOutside(line.GetPoint(outside))) ++outside;
        if (outside >= line.GetPointCount()) return Code::CuttingFailed;
        line.ChangeStart(outside);
    }
    if (!sphere.ClipFront(line)) return Code::CuttingFailed;
    line.Reverse();
    const bool isClipped = sphere.ClipFront(line);
    line.Reverse();
    return isClipped ? Code::Success : Code::CuttingFailed;
}

// The turn is read from the point and two places on the line, one on either side of the foot. With
// the normal along z, the point at the origin, before at (-1, 1) and after at (1, 1), the product
// is 2: anticlockwise. A straight run gives 0 and is accepted.
bool CheckNormalDirection(const GPointDouble& point, const GVector3& normal, const GMultiLine& line) {
    if (line.IsEmpty()) return true;
    const Multiline handle = HandleOf(line);
    const std::optional<Foot> foot = Locate(handle, point);
    const double length = line.GetLength(), at = foot ? foot->Coordinate : length / 2.0;
    // A fifth of the longer side. With a length of 10 and the foot at 4 it is 1.2, so the places
    // are at 2.8 and 5.2. With the foot at 0.5 it is 1.9, and before stays at the first point.
    const double reach = std::max(length - at, at) / 5.0;
    GPointDouble before = handle.GetFirstPoint(), after = handle.GetLastPoint();  // they stay beyond the ends
    PointAlong(handle, at - reach, before);
    PointAlong(handle, at + reach, after);
    return Dot(Cross(after - point, before - point), normal) >= 0.0;
}

int ComputeArcInterval(const GMultiLine& section, const GPointDouble& a, const GPointDouble& b, double& length,
                       GPointDouble* first, GPointDouble* second, double* firstCoordinate,
                       double* secondCoordinate) try {
    std::optional<Foot> from = Locate(HandleOf(section), a), to = Locate(HandleOf(section), b);
    if (!from || !to || from->Distance > FarthestNominalPoint || to->Distance > FarthestNominalPoint)
        return Code::NotOnSection;
    // The points may come in either order. With a at 7 and b at 3 the length is 4, and first
    // receives the foot of b.
    if (to->Coordinate < from->Coordinate) std::swap(from, to);
    length = to->Coordinate - from->Coordinate;
    if (first) *first = from->Point;
    if (second) *second = to->Point;
    if (firstCoordinate) *firstCoordinate = from->Coordinate;
    if (secondCoordinate) *secondCoordinate = to->Coordinate;
    return Code::Success;
} catch (...) {
    HandleException();
    return Code::Exception;
}

int GetDefaultClippingWidth(const GMultiLine& section, const GPointDouble& a, const GPointDouble& b, double& width) {
    const int code = ComputeArcInterval(section, a, b, width);
    if (code == Code::Success) width *= WidthInArcs;
    return code;
}

int FilterSharpSides(GMultiLine& filtered, const GMultiLine& section, const GPointDouble& centre, double maxCosine,
                     double margin) {
    filtered = section;
    // Without length there are no chords to compare, so the section is passed on as it is.
    if (section.GetLength() == 0.0) return Code::Success;
    if (!std::isfinite(section.GetLength())) return Code::Failed;
    const Multiline line = HandleOf(section);
    std::vector<double> coordinates;
    MultilineToolbox::Details::ComputeCurvilinearCoordinatesAtVertices(line, coordinates);
    std::vector<std::uint32_t> sharp = FindSharpVertices(line, coordinates, maxCosine);
    if (sharp.empty()) return Code::Success;

    const std::optional<Foot> foot = Locate(line, centre);
    if (!foot) return Code::Failed;
    const auto isMeasured = [&](std::uint32_t i) { return line[i].IsEqual(foot->Point); };
    std::erase_if(sharp, isMeasured);  // the very edge in question
    assert(std::ranges::is_sorted(sharp));
    // The nearest sharp vertex beyond the start of the foot's segment; the entry before it is the
    // nearest on the other side. With sharp vertices 3 and 9 and the foot on segment 5, they are 9
    // and 3.
    const auto after = std::ranges::upper_bound(sharp, foot->Segment);
    // A negative margin would leave the corner itself in the result.
    margin = std::max(margin, 0.0);
    if (after != sharp.end()) {
        // The end is cut before the front, because that leaves the earlier vertices their numbers,
        // which the second cut uses. If the sharp vertex lies at 12 and the margin is 0.5, the
        // line now ends at 11.5.
        const double end = coordinates[*after] - margin;
        if (end <= 0.0 || !Cut(filtered, 0, end, &SplitMultiline::Output::FirstMultiline)) return Code::Failed;
    }
    if (after != sharp.begin() && !Cut(filtered, after[-1], margin, &SplitMultiline::Output::SecondMultiline))
        return Code::Failed;
    return Code::Success;
}

}  // namespace kyl::Algo::DesignLine

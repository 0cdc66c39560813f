// The two modes that replace a run by straight lines: its segments joined into a polyline, or kept apart with their
// corners reported.
#include <algorithm>

#include "kyl/scanner/filter/StripeFilterWork_internal.h"

namespace kyl::Scanner {

namespace {

using Points = StripeFilterWork::Points;

constexpr double ParallelTolerance = 1e-5;  // of the cosine: a quarter of a degree
constexpr double FinestShare = 1e-6;  // of a line, for a step along it: bounds the points that a stray one can cause

// The direction is a unit vector in x and y. The foot has the z of the point on the line.
GPointDouble FootOnLine(const GPointDouble& p, const GPointDouble& onLine, const GVector3& direction) {
    return onLine + Dot(p - onLine, direction) * direction;
}

// Here it keeps its own z.
GPointDouble FootInPlane(const GPointDouble& p, const GPointDouble& onLine, const GVector3& direction) {
    return FootOnLine(p, {onLine.x, onLine.y, p.z}, direction);
}

// Where the two lines cross, if that is a likely place.
GPointDouble VertexBetween(const StripeLineSegment& a, const StripeLineSegment& b, double squareDeviation) {
    const GPointDouble junction = JunctionOf(a, b, 1.0 / (3.0 * squareDeviation));
    const GVector3 alongA = a.GetDirection(), alongB = b.GetDirection();
    const double distance = Cross(b.GetCentroid() - a.GetCentroid(), alongB).z / Cross(alongA, alongB).z;
    GPointDouble crossing = a.GetCentroid() + distance * alongA;  // not finite for parallel lines
    crossing.z = junction.z;
    return (crossing - junction).SquareLength() <= squareDeviation ? crossing : junction;
}

bool IsShort(const StripeLineSegment& segment, double length) {
    return (segment.GetLastPoint() - segment.GetFirstPoint()).SquareLength() < length * length;
}

// Merges parallel neighbours, and leaves out short segments unless they are the last.
void MergeSegments(std::vector<StripeLineSegment>& segments, double leastLength) {
    auto line = segments.begin();
    for (auto next = line + 1; next != segments.end(); ++next) {
        if (1.0 - std::abs(Dot(line->GetDirection(), next->GetDirection())) < ParallelTolerance) {
            line->ExtendTo(next->GetLast());
        } else {
            if (!IsShort(*line, leastLength)) ++line;
            *line = *next;
        }
    }
    segments.erase(line + 1, segments.end());
}

GVector3 DirectionOfTravel(const StripeLineSegment& segment) {
    const GVector3 direction = segment.GetDirection();
    return Dot(direction, segment.GetLastPoint() - segment.GetFirstPoint()) < 0.0 ? -direction : direction;
}

// Appends "from" and points on the way to "to". Steps are laid from both ends, always at the end whose last step is the
// shorter one, and each is between one and two times that: so they grow away from short neighbours.
void SpreadAlong(StripeFilterWork& work, const GPointDouble& from, const GPointDouble& to, double stepBefore,
                 double stepBehind) {
    GVector3 direction = to - from;
    const double length = direction.Normalize();
    const double longest = std::min(work.Settings.DecimationLength, length / 2.0);
    const double shortest =
        std::max({work.Settings.Deviation, Math::Utility::s_AbsoluteAccuracy, FinestShare * length});
    const auto grown = [&](double step) {
        return std::max((1.0 - work.Draw() / 2.0) * std::min(longest, 2.0 * step), shortest);
    };

    work.Output.push_back(from);
    double front = 0.0, frontStep = std::max(stepBefore, shortest);
    double back = length, backStep = std::max(stepBehind, shortest);
    for (work.Places.clear();;) {
        if (backStep <= frontStep) {
            back -= backStep = grown(backStep);
            if (!(back >= front)) break;
            work.Places.push_back(back);
        } else {
            front += frontStep = grown(frontStep);
            if (!(front <= back)) break;
            work.Output.push_back(from + front * direction);
        }
    }
    for (; !work.Places.empty(); work.Places.pop_back()) work.Output.push_back(from + work.Places.back() * direction);
}

void WriteVertices(StripeFilterWork& work) {
    const std::vector<GPointDouble>& vertices = work.Vertices;
    std::vector<GPointDouble>& output = work.Output;
    const double longest = work.Settings.DecimationLength;
    if (longest == 0.0) {
        output.insert(output.end(), vertices.begin(), vertices.end());
        return;
    }
    const std::size_t start = output.size();
    for (std::size_t i = 1; i < vertices.size(); ++i) {
        const double before = output.size() >= start + 2 ? (output.back() - output.end()[-2]).Length() : longest;
        const double behind = i + 2 < vertices.size() ? (vertices[i + 1] - vertices[i]).Length() : longest;
        SpreadAlong(work, vertices[i - 1], vertices[i], before, behind);
    }
    output.push_back(vertices.back());
}

}  // namespace

void JoinSegments(StripeFilterWork& work, Points run) {
    const std::vector<StripeLineSegment>& segments = work.Segments;
    std::vector<GPointDouble>& vertices = work.Vertices;
    vertices.resize(segments.size() + 1);
    for (std::size_t i = 1; i < segments.size(); ++i)
        vertices[i] = VertexBetween(segments[i - 1], segments[i], work.Settings.SquareDeviation());

    // The lines at both ends are fitted anew, through the vertex that they have got.
    const auto endOf = [&](const StripeLineSegment& segment, const GPointDouble& end, const GPointDouble& vertex) {
        const GPointDouble pivot = segments.size() > 1 ? vertex : segment.GetCentroid();
        return FootInPlane(end, pivot, segment.GetMomentsAbout(pivot).PrincipalAxis());
    };
    vertices.front() = endOf(segments.front(), run.front(), vertices[1]);
    vertices.back() = endOf(segments.back(), run.back(), vertices.end()[-2]);
}

void FitPolyline(StripeFilterWork& work, Points run) {
    FindSegments(work, run);
    if (work.Segments.empty()) return;
    JoinSegments(work, run);
    WriteVertices(work);
}

void FitLines(StripeFilterWork& work, Points run) {
    FindSegments(work, run);
    std::vector<StripeLineSegment>& lines = work.Segments;
    if (lines.empty() || (lines.size() == 1 && IsShort(lines.front(), work.Settings.FitTolerance))) return;
    MergeSegments(lines, work.Settings.FitTolerance);

    const double cornerCosine = std::cos(work.Settings.ModeParameter);
    work.Vertices.clear();
    for (std::size_t i = 0; i < lines.size(); ++i) {
        const StripeLineSegment& line = lines[i];
        const StripeLineSegment* const next = i + 1 < lines.size() ? &lines[i + 1] : nullptr;
        const GVector3 direction = DirectionOfTravel(line);
        work.Vertices.push_back(FootOnLine(line.GetFirstPoint(), line.GetCentroid(), direction));
        if (!next || next->GetFirst() != line.GetLast())
            work.Vertices.push_back(FootOnLine(line.GetLastPoint(), line.GetCentroid(), direction));
        if (next && std::min(-Dot(direction, DirectionOfTravel(*next)), 1.0) > cornerCosine)
            work.EdgePoints.push_back(JunctionOf(line, *next));
    }
    WriteVertices(work);
}

}  // namespace kyl::Scanner

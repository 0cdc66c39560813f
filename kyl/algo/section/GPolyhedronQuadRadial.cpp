// Radial lines with common steps. The sections around the axis are first walked in chords of medium length; the mean
// deviation of those becomes the tolerance. Then all are walked together, ring by ring, each time by the shortest of
// the chords with which they reach that tolerance.
#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/algo/section/MeshRadialSection.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Tolerances.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;

namespace {

using Points = std::vector<GPointDouble>;

// A place on a section, which moves away from the pole.
class Walker {
public:
    explicit Walker(const Points& section) : m_Section(section), m_Place(section.front()) {}

    const GPointDouble& Place() const { return m_Place; }
    bool IsOnLastSegment() const { return m_Next + 1 >= m_Section.size(); }

    // To where the section first lies at that distance. Gives the chord's squared deviation; nothing, from now on, when
    // the section ends before.
    std::optional<double> Advance(double step) {
        const std::size_t first = m_Next;
        while (m_Next < m_Section.size() && !(DistanceTo(m_Next) >= step)) ++m_Next;
        if (m_Next == m_Section.size()) return std::nullopt;
        // The segment starts within the sphere of that radius, and leaves it.
        const GPointDouble start = m_Next == first ? m_Place : m_Section[m_Next - 1];
        const GVector3 along = (m_Section[m_Next] - start).Normalized(), offset = start - m_Place;
        const double ahead = Dot(offset, along);
        const double reach = std::sqrt(std::max(0.0, ahead * ahead + step * step - offset.SquareLength())) - ahead;
        const GPointDouble end = start + reach * along;
        const double deviation = MaxSquaredChordDeviation(end, first, m_Next);
        m_Place = end;
        return deviation;
    }

    // The distance of the first point whose chord is too long or deviates too much; nothing when that is the last.
    std::optional<double> FindLongestStep(double squareTolerance, double maximum) const {
        for (std::size_t j = m_Next; j + 1 < m_Section.size(); ++j)
            if (DistanceTo(j) >= maximum || MaxSquaredChordDeviation(m_Section[j], m_Next, j) >= squareTolerance)
                return DistanceTo(j);
        return std::nullopt;
    }

private:
    double DistanceTo(std::size_t i) const { return (m_Section[i] - m_Place).Length(); }

    // Of the points from first up to, not including, last.
    double MaxSquaredChordDeviation(const GPointDouble& end, std::size_t first, std::size_t last) const {
        double largest = 0.0;
        if ((end - m_Place).SquareLength() <= s_AbsoluteAccuracySquare) return largest;
        for (std::size_t i = first; i < last; ++i)
            largest = std::max(largest, Math::Distance::SquareDistPtInfLine(m_Section[i], m_Place, end));
        return largest;
    }

    const Points& m_Section;
    GPointDouble m_Place;
    std::size_t m_Next = 1;  // the end of the segment that the place is on
};

std::vector<Points> SectionsFromPole(const std::vector<Multiline>& lines, const GPointDouble& pole) {
    const auto isPole = [&](const GPointDouble& p) { return (p - pole).SquareLength() <= s_AbsoluteAccuracySquare; };
    std::vector<Points> sections;
    for (const Multiline& line : lines) {
        Points points = line.Convert().GetPoints();
        if (points.empty()) continue;
        if (!isPole(points.front())) std::ranges::reverse(points);
        if (isPole(points.front())) sections.push_back(std::move(points));
    }
    return sections;
}

struct Chords {
    double SquareTolerance = 1.0;
    std::size_t Count = 0;
};

Chords MeasureChords(const std::vector<Points>& sections, double length) {
    Chords chords;
    double sum = 0.0;
    for (const Points& section : sections) {
        Walker walker(section);
        for (auto square = walker.Advance(length); square && !walker.IsOnLastSegment();
             square = walker.Advance(length)) {
            sum += std::sqrt(*square);
            ++chords.Count;
        }
    }
    if (chords.Count > 0) chords.SquareTolerance = std::pow(sum / double(chords.Count), 2);
    return chords;
}

std::vector<Points> WalkRings(const std::vector<Points>& sections, double minimum, double maximum, Thermometer* gauge) {
    const Chords chords = MeasureChords(sections, (minimum + maximum) / 2.0);
    General::ThermProgress progress(gauge, double(chords.Count / std::max<std::size_t>(sections.size(), 1) + 1));
    std::vector<Walker> walkers(sections.begin(), sections.end());
    std::vector<Points> lines;
    for (const Walker& walker : walkers) lines.push_back({walker.Place()});
    // Each ring takes every walker at least the minimum along its section, or to its end.
    for (bool isActive = true; isActive;) {
        double step = maximum;
        for (const Walker& walker : walkers)
            if (const auto longest = walker.FindLongestStep(chords.SquareTolerance, maximum))
                step = std::min(step, std::max(*longest, minimum));
        isActive = false;
        for (std::size_t i = 0; i < walkers.size(); ++i) {
            if (!walkers[i].Advance(step)) continue;
            lines[i].push_back(walkers[i].Place());
            isActive = true;
        }
        progress.Progress(1.0, ProgressMode::Increment);
    }
    return lines;
}

}  // namespace

std::unique_ptr<Collection::TableSimpleDOf<GMultiLine>> GPolyhedron::QuadRadialMesh_Private(
    const GPointDouble& axisFirst, const GPointDouble& axisSecond, const GPointDouble* firstPlanePoint,
    int sectionCount, double minimumLength, double maximumLength, Thermometer* progress) try {
    using Algo::Projection::ProjectPointOnMesh;
    using Algo::Section::MeshRadialSection;
    const GVector3 axis = axisSecond - axisFirst;
    const double shortest = std::max(minimumLength, s_AbsoluteAccuracy);  // steps of no length would never end
    if (!(axis.SquareLength() >= s_AbsoluteAccuracySquare) || sectionCount < 3 || !(shortest <= maximumLength))
        return nullptr;
    const Mesh mesh(this, Conversion::DontTakeOwnership{});
    const auto [pole, projection] = ProjectPointOnMesh::Compute({mesh, axisFirst, axis});
    if (projection != ProjectPointOnMesh::ExitCode::Success || !pole.ProjectionTriangle) return nullptr;

    ProgressStages stages(progress, {0.8, 0.2});
    const auto [cuts, cutting] = MeshRadialSection::Compute(
        {.Mesh = mesh,
         .FirstPointOnAxis = axisFirst,
         .SecondPointOnAxis = axisSecond,
         .PointOnTheFirstPlane = firstPlanePoint ? std::optional(*firstPlanePoint) : std::nullopt,
         .NumberOfSections = std::uint32_t(sectionCount),
         .Thermo = stages.Next()});
    if (cutting == MeshRadialSection::ExitCode::UnexpectedError) return nullptr;

    const std::vector<Points> sections = SectionsFromPole(cuts.Multilines, pole.ProjectedPoint);
    auto lines = std::make_unique<Collection::TableSimpleDOf<GMultiLine>>();
    lines->Reserve(std::uint32_t(sections.size()));
    for (const Points& points : WalkRings(sections, shortest, maximumLength, stages.Next()))
        lines->Add(new GMultiLine(points));
    return lines;
} catch (...) {
    HandleException();
    return nullptr;
}

}  // namespace kyl::Data::Surface

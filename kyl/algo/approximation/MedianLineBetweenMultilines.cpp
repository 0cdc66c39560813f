// A walker goes along each polyline, and only forwards: like a merge of sorted lists, by the fraction of the length.
#include "kyl/algo/approximation/MedianLineBetweenMultilines.h"

#include <algorithm>
#include <cmath>

#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/WasNegative_internal.h"
#include "kyl/math/AccuracyWithin.h"

namespace kyl::Algo::Approximation {

using Self = MedianLineBetweenMultilines;

namespace {

// Stands on the vertex that ends a segment.
class Walker {
public:
    // Needs two points: it steps onto vertex 1 at once, because PointAt reads the vertex before
    // the current one.
    explicit Walker(const Multiline& line) : m_Line(line), m_Length(line.GetLength()) { Advance(); }

    bool IsAtEnd() const { return m_Index + 1 == m_Line.GetPointCount(); }
    const GPointDouble& Vertex() const { return m_Line[m_Index]; }
    double Fraction() const { return m_Walked / m_Length; }
    // Scaled by this line's own length, so that it can be held against the accuracy: a vertex half
    // way along a line of length 8 leads the fraction 0.25 by 2.
    double LeadOver(double fraction) const { return (Fraction() - fraction) * m_Length; }  // a length
    // Goes back from the vertex, so the fraction must not lie before the start of the segment.
    GPointDouble PointAt(double fraction) const {                                          // on its segment
        return Vertex() + (m_Line[m_Index - 1] - Vertex()).Normalized() * LeadOver(fraction);
    }
    void Advance() {
        if (IsAtEnd()) return;
        ++m_Index;
        m_Walked += (Vertex() - m_Line[m_Index - 1]).Length();
    }

private:
    const Multiline& m_Line;
    double m_Length, m_Walked = 0.0;
    unsigned m_Index = 0;
};

template <class Items, class PointOf>
void AppendMean(Multiline& median, double accuracy, Items& items, const PointOf& pointOf) {
    // Summing offsets from the first point keeps digits when coordinates are large. pointOf may
    // move a walker on, so it is called just once for each item.
    const GPointDouble first = pointOf(items.front());
    GVector3 sum;
    for (std::size_t i = 1; i < items.size(); ++i) sum += pointOf(items[i]) - first;
    median.InsertBack(first + sum / double(items.size()), accuracy);
}

void AppendAtEvenFractions(Multiline& median, double accuracy, std::vector<Walker>& walkers, std::uint32_t count) {
    // Before the first step a walker is at its end only if its line is a single segment. If all
    // are, the two ends that Run adds are enough.
    if (std::ranges::all_of(walkers, &Walker::IsAtEnd)) return;
    // Run adds the ends, so a count of 5 leaves 0.25, 0.5 and 0.75 here. The fractions grow, so no
    // walker has to go back.
    for (std::uint32_t i = 1; i + 1 < count; ++i) {
        const double fraction = i / (count - 1.0);
        AppendMean(median, accuracy, walkers, [&](Walker& walker) {
            while (walker.Fraction() < fraction && !walker.IsAtEnd()) walker.Advance();
            return walker.PointAt(fraction);
        });
    }
}

// Vertices whose fractions lie within the accuracy count as one.
void AppendAtVertices(Multiline& median, double accuracy, std::vector<Walker>& walkers) {
    for (;;) {
        const Walker* leader = nullptr;  // whose vertex comes first
        // A later walker takes the lead only if its vertex comes earlier by more than the
        // accuracy. Walkers on their last vertex can't lead, so the loop ends when all have
        // arrived there.
        for (const Walker& walker : walkers)
            if (!walker.IsAtEnd() && (!leader || walker.LeadOver(leader->Fraction()) < -accuracy)) leader = &walker;
        if (!leader) return;

        // Copied, because the leader itself advances within AppendMean, and the walkers after it
        // must still be held against the old value.
        const double fraction = leader->Fraction();
        AppendMean(median, accuracy, walkers, [&](Walker& walker) {
            // A walker clearly ahead gives a point on its segment and waits. The others, the
            // leader among them, give their vertex and step on, so each round makes progress.
            if (&walker != leader && walker.LeadOver(fraction) >= accuracy) return walker.PointAt(fraction);
            const GPointDouble vertex = walker.Vertex();
            walker.Advance();
            return vertex;
        });
    }
}

double AccuracyFor(const std::vector<Multiline>& lines) {
    // The list must not be empty, as the minimum is dereferenced; Run checks that first.
    const auto shortest = std::ranges::min_element(lines, {}, &Multiline::GetLength);
    return Math::Utility::AccuracyWithin(shortest->GetLength(), shortest->GetFirstPoint());
}

Result<Self::Output, Self::ExitCode> Run(const Self::Input& iParam) {
    const std::vector<Multiline>& lines = iParam.Multilines;
    DebugTool::Dump().ListOfMultilines("MedianLineBetweenMultilines_BaseMultilines", lines);
    const auto hasSegment = [](const Multiline& line) { return line.GetPointCount() >= 2; };
    const auto hasLength = [](const Multiline& line) {
        // NaN fails the first comparison and infinity the second. Walker::Fraction divides by this
        // length.
        return line.GetLength() >= Math::Utility::s_AbsoluteAccuracy && std::isfinite(line.GetLength());
    };
    if (lines.size() < 2) return {{}, Self::ExitCode::NotEnoughMultilines};
    if (!std::ranges::all_of(lines, hasSegment)) return {{}, Self::ExitCode::NotEnoughPoints};
    if (!std::ranges::all_of(lines, hasLength)) return {{}, Self::ExitCode::ZeroLengthMultiline};
    if (iParam.PointCount == 1 || WasNegative(iParam.PointCount)) return {{}, Self::ExitCode::InvalidPointCount};

    const double accuracy = AccuracyFor(lines);
    Multiline median;
    std::vector<Walker> walkers(lines.begin(), lines.end());
    AppendMean(median, accuracy, lines, [](const Multiline& line) { return line.GetFirstPoint(); });
    if (iParam.PointCount == 0)
        AppendAtVertices(median, accuracy, walkers);
    else
        AppendAtEvenFractions(median, accuracy, walkers, iParam.PointCount);
    // Taken from the lines themselves, since rounding may keep the walked fraction from being
    // exactly 1 at the end.
    AppendMean(median, accuracy, lines, [](const Multiline& line) { return line.GetLastPoint(); });
    return {{median}, Self::ExitCode::Success};
}

}  // namespace

Result<Self::Output, Self::ExitCode> MedianLineBetweenMultilines::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multilines, iParam.PointCount);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Approximation

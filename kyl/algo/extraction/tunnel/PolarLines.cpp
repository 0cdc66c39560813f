/*
 * Brings the polar lines of one slice, radius in x and angle in y, together into a ring. Merging
 * by gap and joining at overlapping ends both walk the lines in angular order and build a new
 * list, whose last line grows as neighbours are appended to it. The final step instead picks a
 * subset of the lines by a shortest path round the circle. All of this relies on the order by
 * rising angle and on no line being empty, since front() and back() are read unchecked.
 */
#include "kyl/algo/extraction/tunnel/PolarLines.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace kyl::Algo::Extraction::TunnelExtractorInternal {
namespace {

bool AreWithin(double gap, const GPointDouble& a, const GPointDouble& b) { return std::abs(a.x - b.x) < gap; }

double LengthOf(const PolarLine& line) {
    double length = 0.0;
    for (std::size_t i = 1; i < line.size(); ++i) length += (line[i] - line[i - 1]).Length();
    return length;
}

// Tries the joints that cost the first line the fewest vertices first.
bool Join(PolarLine& line, const PolarLine& next, double gap, std::size_t endVertices) {
    for (std::size_t dropped = 0; dropped < std::min(endVertices, line.size()); ++dropped) {
        for (std::size_t first = 0; first < std::min(endVertices, next.size()); ++first) {
            if (!AreWithin(gap, line[line.size() - 1 - dropped], next[first])) continue;
            line.resize(line.size() - dropped);
            line.insert(line.end(), next.begin() + std::ptrdiff_t(first), next.end());
            return true;
        }
    }
    return false;
}

}  // namespace

void MergeConsecutiveLinesWithAcceptableGap(PolarLines& lines, double gap) {
    PolarLines merged;
    for (std::size_t i = 0; i < lines.size(); ++i) {
        PolarLine& line = lines[i];
        // The first and last lines are never absorbed, as nothing wraps around here. The left side
        // is compared with the end of the merged line, so a chain of near lines can collapse into
        // one, while lines[i + 1] hasn't been moved from yet.
        if (i > 0 && i + 1 < lines.size() && AreWithin(gap, merged.back().back(), line.front()) &&
            AreWithin(gap, line.back(), lines[i + 1].front())) {
            merged.back().insert(merged.back().end(), line.begin(), line.end());
        } else {
            merged.push_back(std::move(line));
        }
    }
    lines = std::move(merged);
}

void JoinOverlappingConsecutiveLines(PolarLines& lines, double gap, std::uint32_t endVertices) {
    PolarLines joined;
    for (PolarLine& line : lines)
        if (joined.empty() || !Join(joined.back(), line, gap, endVertices)) joined.push_back(std::move(line));
    lines = std::move(joined);
}

double GetCyclicDistanceBetweenTwoLines(const PolarLine& from, const PolarLine& to) {
    GVector3 jump = to.front() - from.back();
    // An end at 2.9 and a start at -3 differ by -5.9, which becomes about 0.38 across pi.
    if (jump.y <= 0.0) jump.y += 2.0 * std::numbers::pi;
    return jump.SquareLength();
}

// A shortest path by dynamic programming. The lines are numbered round the ring from the longest one, which is both 0
// and n; the cheapest way from each to n follows from those of the lines after it.
void MergeWhileMinimizingImpliedError(PolarLines& lines) {
    const std::size_t n = lines.size();
    if (n < 2) return;
    const auto longest = std::size_t(std::ranges::max_element(lines, {}, LengthOf) - lines.begin());
    const auto indexOf = [&](std::size_t number) { return (longest + number) % n; };
    const auto jump = [&](std::size_t from, std::size_t to) {
        return GetCyclicDistanceBetweenTwoLines(lines[indexOf(from)], lines[indexOf(to)]);
    };

    std::vector<double> cost(n + 1, 0.0);
    std::vector<std::size_t> next(n);
    for (std::size_t from = n; from-- > 0;) {
        next[from] = from > 0 ? n : 1;  // the longest line never closes the ring alone
        cost[from] = jump(from, next[from]) + cost[next[from]];
        // For 0 the first candidate is 1 and this loop offers numbers up to n - 1, so the path has
        // to visit another line before it reaches n, whose cost stays 0.
        for (std::size_t to = from + 1; to < n; ++to) {
            const double byWayOf = jump(from, to) + cost[to];
            if (byWayOf < cost[from]) cost[from] = byWayOf, next[from] = to;
        }
    }

    std::vector<bool> isKept(n, false);
    for (std::size_t number = 0; number < n; number = next[number]) isKept[indexOf(number)] = true;
    PolarLines kept;
    for (std::size_t i = 0; i < n; ++i)
        if (isKept[i]) kept.push_back(std::move(lines[i]));
    lines = std::move(kept);
}

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal

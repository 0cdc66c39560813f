// Dynamic time warping: of all ways to walk along both lines together, the one on which the squared distances between
// the walkers have the least sum. A walk that decides step by step can fall behind at a bend, and then spans its
// triangles across the whole surface; this one can't.
//
// All pairs of points would be too many on long lines. So the walk is first found between lines of half as many points,
// and then again among the pairs near it.
#include "kyl/algo/deformation/FacingPoints_internal.h"

#include <algorithm>
#include <cstdint>
#include <limits>

#include "kyl/algo/reconstruction/ContourStitching_internal.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshFromArrays.h"

namespace kyl::Algo::Deformation {

namespace {

using Points = std::vector<GPointDouble>;

constexpr std::size_t MostPairsAtOnce = 1'000'000;  // beyond, only those within reach are compared
constexpr unsigned Reach = 20;                      // to both sides of the coarser walk
constexpr double ParallelTolerance = 1e-5;          // of the edges of a triangle without area

// The points of the second line that are tried with one of the first.
struct Range {
    unsigned First = std::numeric_limits<unsigned>::max(), Last = 0;
};

std::vector<Rung> WalkWithin(const Points& a, const Points& b, const std::vector<Range>& ranges) {
    enum Step : std::uint8_t { OnBoth, OnFirst, OnSecond };
    constexpr double Never = std::numeric_limits<double>::infinity(), Largest = std::numeric_limits<double>::max();
    std::vector<std::vector<Step>> steps(a.size());
    std::vector<double> before, here;  // the least sums that lead to the pairs of a point
    for (std::size_t i = 0; i < a.size(); ++i) {
        const Range range = ranges[i], last = ranges[i == 0 ? 0 : i - 1];
        const auto sumBefore = [&](unsigned j) {
            return i > 0 && j >= last.First && j <= last.Last ? before[j - last.First] : Never;
        };
        here.assign(range.Last - range.First + 1, Never);
        steps[i].assign(here.size(), OnBoth);
        for (unsigned j = range.First; j <= range.Last; ++j) {
            const std::size_t k = j - range.First;
            const double sums[] = {j > 0    ? sumBefore(j - 1)
                                   : i == 0 ? 0.0
                                            : Never,
                                   sumBefore(j), k > 0 ? here[k - 1] : Never};
            const auto least = std::ranges::min_element(sums);
            const double sum = *least + (b[j] - a[i]).SquareLength();
            here[k] =
                *least == Never || sum < Largest ? sum : Largest;  // what can be reached stays apart from the rest
            steps[i][k] = Step(least - sums);
        }
        std::swap(before, here);
    }

    std::vector<Rung> rungs;
    for (Rung at{unsigned(a.size() - 1), unsigned(b.size() - 1)};;) {
        rungs.push_back(at);
        if (at.OnFirst == 0 && at.OnSecond == 0) break;
        const Step step = steps[at.OnFirst][at.OnSecond - ranges[at.OnFirst].First];
        at.OnFirst -= step != OnSecond;
        at.OnSecond -= step != OnFirst;
    }
    std::ranges::reverse(rungs);
    return rungs;
}

// Every second point, and the last.
Points Thinned(const Points& points) {
    Points thinned;
    for (std::size_t i = 0; i + 1 < points.size(); i += 2) thinned.push_back(points[i]);
    thinned.push_back(points.back());
    return thinned;
}

std::vector<Rung> Walk(const Points& a, const Points& b) {
    const auto lastOfA = unsigned(a.size() - 1), lastOfB = unsigned(b.size() - 1);
    if (a.size() * b.size() <= MostPairsAtOnce || lastOfA < Reach || lastOfB < Reach)
        return WalkWithin(a, b, std::vector(a.size(), Range{0, lastOfB}));

    std::vector<Range> ranges(a.size());
    for (const Rung& rung : Walk(Thinned(a), Thinned(b))) {
        const unsigned i = 2 * rung.OnFirst, j = 2 * rung.OnSecond;
        for (unsigned near = i - std::min(i, Reach); near <= std::min(i + Reach, lastOfA); ++near) {
            ranges[near].First = std::min(ranges[near].First, j - std::min(j, Reach));
            ranges[near].Last = std::max(ranges[near].Last, std::min(j + Reach, lastOfB));
        }
    }
    return WalkWithin(a, b, ranges);
}

// The ring from another of its points on. Its last point is the first again.
Points StartedAt(const Points& ring, unsigned start) {
    Points points(ring.begin() + start, ring.end() - 1);
    points.insert(points.end(), ring.begin(), ring.begin() + start + 1);
    return points;
}

}  // namespace

std::vector<Rung> PairFacingPoints(const Multiline& first, const Multiline& second) {
    const Points &a = first.Convert().GetPoints(), &b = second.Convert().GetPoints();
    if (a.empty() || b.empty()) return {};
    if (!first.IsClosed() || !second.IsClosed()) return Walk(a, b);

    // The point nearest to the start may lie on another stretch, as beyond a thin wall. Half-way round the walk has
    // recovered from that: there it begins anew.
    const auto lapOfA = unsigned(a.size() - 1), lapOfB = unsigned(b.size() - 1);
    const auto nearest =
        std::ranges::min_element(b, {}, [&](const GPointDouble& p) { return (p - a[0]).SquareLength(); });
    Rung start{0, unsigned(nearest - b.begin()) % lapOfB};
    std::vector<Rung> rungs;
    for (const bool isAnew : {false, true}) {
        if (isAnew) start = rungs[rungs.size() / 2];
        rungs = Walk(StartedAt(a, start.OnFirst), StartedAt(b, start.OnSecond));
        for (Rung& rung : rungs) {
            rung.OnFirst = (rung.OnFirst + start.OnFirst) % lapOfA;
            rung.OnSecond = (rung.OnSecond + start.OnSecond) % lapOfB;
        }
    }
    return rungs;
}

Mesh StripBetween(const Multiline& first, const Multiline& second) {
    const std::vector<Rung> rungs = PairFacingPoints(first, second);
    const unsigned ofFirst = first.GetPointCount() - first.IsClosed();
    const unsigned ofSecond = second.GetPointCount() - second.IsClosed();
    Points points;
    for (unsigned i = 0; i < ofFirst; ++i) points.push_back(first[i]);
    for (unsigned i = 0; i < ofSecond; ++i) points.push_back(second[i]);

    std::vector<unsigned> corners;
    const auto add = [&](unsigned p, unsigned q, unsigned r) {
        if (p != q && q != r && r != p &&
            !Triangle::IsDegenerated(points[p], points[q], points[r], 0.0, ParallelTolerance))
            corners.insert(corners.end(), {p, q, r});
    };
    for (std::size_t k = 1; k < rungs.size(); ++k) {
        const unsigned a = rungs[k - 1].OnFirst % ofFirst, nextOfA = rungs[k].OnFirst % ofFirst;
        const unsigned b = ofFirst + rungs[k - 1].OnSecond % ofSecond, nextOfB = ofFirst + rungs[k].OnSecond % ofSecond;
        // The shorter diagonal; where only one walker has moved, one of the two triangles is none.
        if ((points[nextOfA] - points[b]).SquareLength() < (points[nextOfB] - points[a]).SquareLength())
            add(a, nextOfA, b), add(nextOfA, nextOfB, b);
        else
            add(a, nextOfB, b), add(a, nextOfA, nextOfB);
    }
    if (corners.empty()) return {};
    Mesh strip(Reconstruction::MeshFromArrays(points, corners, /*addIndexExtraData=*/false, nullptr));
    Reconstruction::BuildNeighborhood(strip);
    strip.Convert().UpdateTriUsing(MeshCore::DeleteUnused | MeshCore::CountTriangles);
    const Mesh opened = Reconstruction::OpenFolds(strip, first, second, nullptr).Output.OutputMesh;
    return opened.IsEmpty() ? strip : opened;
}

}  // namespace kyl::Algo::Deformation

// Three parallel passes: the field at all vertices; for each triangle the iso values within its own range, which is a
// division, so that the cost doesn't grow with their number; and the tracing of each value through its own triangles.
// The second pass is generous. Whether a triangle is really cut is for the tracing alone to say.
#include "kyl/algo/section/GradientLines.h"

#include <algorithm>
#include <array>
#include <limits>

#include "kyl/algo/section/ClosedPieces_internal.h"
#include "kyl/algo/section/GradientLines_internal.h"
#include "kyl/algo/section/GradientLinesAtValue.h"
#include "kyl/data/line/AlignInOrder_internal.h"
#include "kyl/data/line/ToMultilines.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_3D.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Section {

using Math::Utility::s_AbsoluteAccuracy;
using Multithread::Indices;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

using LineTable = GMultiLine::MultiLineTable;
using Range = std::pair<double, double>;
using TrianglesByValue = std::vector<std::vector<std::uint32_t>>;  // by TableIndex

constexpr int MaxIsoValues = 100'000;            // beyond, a step is in the wrong unit
constexpr std::size_t TrianglesPerBlock = 8192;  // for each task

// Fills in the values of all vertices, and returns the range of those that are defined.
Range GradientField(const MeshCore& mesh, const InterfaceForGradLines& field, double* values, Thermometer* progress) {
    constexpr double Largest = std::numeric_limits<double>::max();
    const auto evaluate = [&](const auto& chunk, Range range) {
        for (const std::size_t i : chunk) {
            const double value = values[i] = field.Value(*mesh.Vertices[i], nullptr);
            if (InterfaceForGradLines::IsDefined(value)) range = MinMaxPair<Range>()(range, {value, value});
        }
        return range;
    };
    // The range starts inverted, so that the first defined value sets both ends. If there is none
    // it stays so, and GradientLines returns null.
    return TBBHelper::ParallelReduce(Indices(mesh.Vertices), Range(Largest, -Largest), evaluate, MinMaxPair<Range>(),
                                     progress);
}

std::array<double, 3> ValuesOf(const Triangle& t, const double* values) {
    return {values[t.Vertex[0]->TableIndex], values[t.Vertex[1]->TableIndex], values[t.Vertex[2]->TableIndex]};
}

// The shortest arc that holds three values of a periodic field. Around a singular point none is shorter than half a
// period, and all values occur.
Range ShortestArc(std::array<double, 3> v, double period, double margin) {
    // Each arc leaves out one of the three gaps between neighbours on the circle. For 350, 10 and
    // 20 with a period of 360 they are 10 to 350, 20 to 370 and 350 to 380; the last wins, with a
    // length of 30. So an end may lie beyond the period. The values must lie within one period of
    // each other, or the lengths mean nothing.
    std::ranges::sort(v);
    const auto length = [](const Range& arc) { return arc.second - arc.first; };
    const Range arc =
        std::ranges::min({Range(v[0], v[2]), Range(v[1], v[0] + period), Range(v[2], v[1] + period)}, {}, length);
    // Close to half a period rounding could decide which way round is taken, so the whole period
    // stands in for the arc.
    return length(arc) < period / 2 - margin ? arc : Range(0.0, period);
}

// Calls visit(first, last) for the iso values that a triangle with these values at its corners may meet, by their
// indices, and for none twice.
template <class Visit>
void GradientTriangleRange(const std::array<double, 3>& corners, const IsoValues& iso, double period, double margin,
                           const Visit& visit) {
    // Turns a range of values into one of indices; for a negative step the ends swap, hence the
    // min and max. With iso values 0, 0.5, 1 and so on, a triangle from 0.7 to 1.6 gives 1.4 to
    // 3.2, thus the indices 2 and 3.
    const auto visitBetween = [&](double low, double high) {
        const double a = (low - margin - iso.First) / iso.Step, b = (high + margin - iso.First) / iso.Step;
        // Clamped while still doubles, as the quotients may be too large for an int. Past the test
        // both are at least zero, so the casts round down.
        const double first = std::max(std::min(a, b), 0.0), last = std::min(std::max(a, b), iso.Count - 1.0);
        if (!(first <= last)) return;
        const int next = int(first) + (int(first) < first);
        if (next <= int(last)) visit(next, int(last));
    };
    if (period == 0.0) return visitBetween(std::ranges::min(corners), std::ranges::max(corners));

    const auto [low, high] = ShortestArc(corners, period, margin);
    const auto [least, most] = std::minmax({iso.First, iso[iso.Count - 1]});
    if (high - low < period && most - least <= period + margin) {
        // The shift brings the start of the arc to the lowest iso value or less than a period
        // below it. For values 0 to 330 in steps of 30 and the arc 350 to 380 it is -360: the copy
        // from -10 to 20 meets index 0, and the one from 350 on starts behind the last value.
        const double shift = std::floor((least - low) / period) * period;
        for (const int turn : {-1, 0, 1, 2}) visitBetween(low + shift + turn * period, high + shift + turn * period);
        return;
    }
    // The distance from the middle of the arc, folded by the period, is held against half the
    // arc's length. For a whole period that half is the largest folded distance there is, so all
    // values are visited.
    for (int i = 0; i < iso.Count; ++i)  // around the singular point, or a family of more than one turn
        if (std::abs(std::remainder(iso[i] - (low + high) / 2, period)) <= (high - low) / 2 + margin) visit(i, i);
}

TrianglesByValue ClassifyTriangles(const MeshCore& mesh, const double* values, const IsoValues& iso, double accuracy,
                                   double period, Thermometer* progress) {
    // Generous, as rounding must lose no triangle.
    const double margin = 2.0 * (SnappingTolerance(accuracy, period) + LargestRounding * period);
    const std::size_t count = mesh.Triangles.size();
    struct Range {
        std::uint32_t Triangle;
        int First, Last;  // iso values
    };
    // Each task writes to its own block, so none needs a lock. The one added takes the rest; with
    // exactly 8192 triangles it stays empty.
    std::vector<std::vector<Range>> blocks(count / TrianglesPerBlock + 1);
    const auto classify = [&](std::size_t block) {
        for (std::size_t i = block * TrianglesPerBlock; i < std::min(count, (block + 1) * TrianglesPerBlock); ++i) {
            const std::array<double, 3> corners = ValuesOf(*mesh.Triangles[i], values);
            if (std::ranges::all_of(corners, [](double v) { return InterfaceForGradLines::IsDefined(v); }))
                GradientTriangleRange(corners, iso, period, margin, [&](int first, int last) {
                    blocks[block].push_back({std::uint32_t(i), first, last});
                });
        }
    };
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, blocks.size(), 1), classify, progress);

    // A range from 2 to 4 adds one at 2 and takes it back at 5, so the running sum at k is the
    // length of its list, which is reserved once. The additional entry serves ranges that end at
    // the last value.
    std::vector<std::int64_t> changes(iso.Count + 1);  // of the number of triangles, from value to value
    for (const auto& block : blocks)
        for (const Range& range : block) ++changes[range.First], --changes[range.Last + 1];
    TrianglesByValue triangles(iso.Count);
    std::int64_t size = 0;
    for (int k = 0; k < iso.Count; ++k) triangles[k].reserve(size += changes[k]);
    // In the order of the blocks, so each list is sorted by index, whichever task was done first.
    for (const auto& block : blocks)
        for (const Range& range : block)
            for (int k = range.First; k <= range.Last; ++k) triangles[k].push_back(range.Triangle);
    return triangles;
}

// The corners on an iso value whose triangle lies on one side of it otherwise; each once, by TableIndex.
std::vector<const MeshVertex*> FindTouchingVertices(const MeshCore& mesh, const TrianglesByValue& triangles,
                                                    const double* values, const IsoValues& iso, double accuracy,
                                                    double period) {
    const double tolerance = SnappingTolerance(accuracy, period);
    std::vector<const MeshVertex*> touching;
    for (std::size_t k = 0; k < triangles.size(); ++k) {
        for (const std::uint32_t index : triangles[k]) {
            const Triangle* const t = mesh.Triangles[index];
            std::array<double, 3> heights = ValuesOf(*t, values);
            // Folded, so that with a period of 360 a corner at 359 lies 1 below the value 0, not
            // 359 above.
            for (double& h : heights) h = period == 0.0 ? h - iso[k] : std::remainder(h - iso[k], period);
            for (int i = 0; i < 3; ++i) {
                const auto [low, high] = std::minmax(heights[(i + 1) % 3], heights[(i + 2) % 3]);
                // With heights 0, 0.3 and 0.7 the first corner touches. With 0, -0.2 and 0.7 the
                // line passes through the triangle, and with 0, 0 and 0.7 an edge lies on the
                // value; neither counts.
                if (std::abs(heights[i]) < tolerance && (low >= tolerance || high <= -tolerance))
                    touching.push_back(t->Vertex[i]);
            }
        }
    }
    std::ranges::sort(touching, {}, &MeshVertex::TableIndex);
    touching.erase(std::unique(touching.begin(), touching.end()), touching.end());
    return touching;
}

// A triangle knows only its own side: a corner that it merely touches may lie on a line through
// its neighbours. That shows only once the lines are traced.
void DropThoseOnLines(std::vector<const MeshVertex*>& vertices, const LineTable& lines) {
    if (vertices.empty() || lines.empty()) return;
    const Partition::Segment::VoxBaseSegment3D segments(Data::Conversion::ToMultilines(lines), 0);
    std::erase_if(vertices, [&](const MeshVertex* v) {
        Partition::Selection::SelPrcSegPnt_3D nearest(v->Position);
        Partition::Selection::SelectedComp best;
        Select(segments.GetRootCell(), nearest, {.Best = &best});
        return best.m_Score < Math::Utility::s_AbsoluteAccuracySquare;
    });
}

std::unique_ptr<LineTable> GatherAligned(std::vector<LineTable>& linesByValue) {
    auto all = std::make_unique<LineTable>();
    for (LineTable& lines : linesByValue) {
        all->Add(lines);
        lines.Clear();
    }
    Data::Line::AlignInOrder({all->begin(), all->size()});
    return all;
}

}  // namespace

// Gives the values reference + k * step within the field's range, with k from zero to count - 1,
// or unbounded if the count is negative. From 0.2 to 2.6 with reference 1 and step 0.5, k runs
// from -1 to 3, which makes five values from 0.5 on; a count of 3 leaves 1, 1.5 and 2.
std::optional<IsoValues> GradientIsoValues(double min, double max, double reference, int count, double step,
                                           double accuracy, double period) {
    if (step == 0.0) step = 1.0, count = 1;
    if (!InterfaceForGradLines::IsDefined(reference) || !std::isfinite(step)) return std::nullopt;
    // A periodic field has no lowest or highest value to bound the family, so the count must be
    // given, and min and max are ignored.
    if (period != 0.0)
        return count > 0 ? std::optional(IsoValues{reference, step, std::min(count, MaxIsoValues)}) : std::nullopt;

    // Multiples of the step stay doubles: they may be beyond any integer.
    const double margin = accuracy == 0.0 ? s_AbsoluteAccuracy : accuracy;
    const auto [low, high] = std::minmax({(min - margin - reference) / step, (max + margin - reference) / step});
    double first = std::ceil(low), last = std::floor(high);
    if (count >= 0) first = std::max(first, 0.0), last = std::min(last, count - 1.0);
    if (!(first <= last) || !std::isfinite(first)) return std::nullopt;
    // The cap is applied before the cast, since the number may exceed an int; values beyond it are
    // left out at the far end.
    return IsoValues{reference + first * step, step, int(std::min(last - first + 1.0, double(MaxIsoValues)))};
}

std::unique_ptr<LineTable> GradientLines(const GPolyhedron& mesh, const InterfaceForGradLines& field,
                                         const MeshVertex& reference, int count, double step, int minClosed,
                                         int minOpen, ChainingMode mode, double offset, Thermometer* progress,
                                         double accuracy, double period, std::vector<const MeshVertex*>* isolated) {
    ProgressStages stages(progress, {1, 2, 3});
    const auto values = std::make_unique_for_overwrite<double[]>(mesh.Vertices.size());
    const auto [min, max] = GradientField(mesh, field, values.get(), stages.Next());
    if (max - min < SnappingTolerance(accuracy, 0.0)) return nullptr;
    const auto iso = GradientIsoValues(min, max, field.ReferenceValue(reference), count, step, accuracy, period);
    if (!iso || !std::isfinite(offset)) return nullptr;

    TrianglesByValue triangles = ClassifyTriangles(mesh, values.get(), *iso, accuracy, period, stages.Next());
    std::vector<const MeshVertex*> touching;
    // Must come before the tracing, which moves the triangle lists away.
    if (isolated) touching = FindTouchingVertices(mesh, triangles, values.get(), *iso, accuracy, period);

    std::vector<LineTable> linesByValue(triangles.size());
    const ClosedPieces solids(mesh);
    const IsoLines wanted{.MinClosed = minClosed,
                          .MinOpen = minOpen,
                          .Mode = mode,
                          .Offset = offset,
                          .Accuracy = accuracy,
                          .Period = period};
    const auto trace = [&](std::size_t k) {
        for (auto& line : TraceIsoValue(field, values.get(), (*iso)[k], std::move(triangles[k]), wanted, solids))
            linesByValue[k].Add(line.release());
    };
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, triangles.size(), 1), trace, stages.Next());
    std::unique_ptr<LineTable> lines = GatherAligned(linesByValue);

    // If the caller didn't ask for them, there are no touching corners, and this returns at once.
    // Those that remain are appended to what the caller's list already holds.
    DropThoseOnLines(touching, *lines);
    if (isolated) isolated->insert(isolated->end(), touching.begin(), touching.end());
    return lines;
}

}  // namespace kyl::Algo::Section

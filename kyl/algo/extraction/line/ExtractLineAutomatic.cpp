// A chain is traced from each point of a thinned cloud, through the points that no line has claimed. As others are gone
// there, even a wall may look like a line; so each chain is checked against the whole cloud before it counts.
#include "kyl/algo/extraction/line/ExtractLineAutomatic.h"

#include <algorithm>
#include <cmath>

#include "kyl/algo/deformation/reduction/ReduceMultiline.h"
#include "kyl/algo/extraction/line/ExtractLineEngine.h"
#include "kyl/algo/extraction/line/ExtractLineHelper.h"
#include "kyl/algo/extraction/line/ExtractLineSection.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {
namespace {

using Data::Feature::FLine;
using Input = ExtractLineAutomatic::Input;
using Output = ExtractLineAutomatic::Output;
using ExitCode = ExtractLineAutomatic::ExitCode;
using FitCode = ExtractLineFromCloud::ExitCode;
using Partition::Segment::PolylineTree;

constexpr double ShortestLine = 10.0, ShortestTestedPiece = 2.0;  // times the radius

// The numbers are for metres. In millimetres they would be next to nothing, and shares of the radius take their place.
double SeedSpacing(double radius) { return std::max(0.1, radius / 4.0); }
double SimplifiedWithin(double radius) { return std::max(0.05, radius / 8.0); }

// Mean shift: the seed climbs to the middle of its band of points.
GPointDouble CenterSeed(const PointCloud& cloud, GPointDouble seed, double radius) {
    for (int step = 0; step < 4; ++step) {
        GPointDouble mean;
        if (cloud.Convert().GetPointAvr(seed, radius / 2.0, mean, nullptr) == 0) break;
        if ((std::exchange(seed, mean) - mean).Length() < radius / 4.0) break;
    }
    return seed;
}

bool IsLineAtPoint(const PointCloud& cloud, const GPointDouble& point, double radius) {
    const ExtractLineFromCloud::Input input{cloud, point, radius, radius};
    ExtractLineFromCloud::Output unused;
    return ExtractLineFromCloud_internal(input, unused, nullptr).StartLine().ExitCode != FitCode::NotALine;
}

// The first piece that is no line in the whole cloud takes its surroundings out of the search.
bool ValidateLinePieces(const std::vector<FLine>& pieces, const PointCloud& full, double radius,
                        PointCloud& remaining) {
    for (const FLine& piece : pieces) {
        if (IsLineAtPoint(full, piece.Center, radius)) continue;
        remaining.Convert() -=
            ExtractLineHelper::PointsAlong(remaining, piece.GetStart(), piece.GetEnd(), 2.0 * radius).Convert();
        return false;
    }
    return true;
}

// A line there that is much longer than the piece shows that the polyline has cut a corner of it; unless it goes on
// along this polyline or one found before: where a cable sags, or comes in parts.
bool IsSegmentStraight(const PointCloud& cloud, const FLine& piece, const std::vector<PolylineTree>& polylines,
                       double radius, double maxDeviation) {
    const ExtractLineFromCloud::Input input{cloud, piece.Center, radius, radius};
    ExtractLineFromCloud::Output coarse;
    if (ExtractLineFromCloud_internal(input, coarse, nullptr).ExtractLine(/*singlePass=*/true) != FitCode::Success)
        return false;
    const FLine& found = coarse.Line;
    const double drift = std::tan(std::acos(ExtractLineHelper::CosineFromAbove(found.Normal, piece.Normal)));
    if (!(drift * piece.Length < maxDeviation)) return false;
    if (found.Length < piece.Length + 4.0 * radius) return true;

    const auto isNearAny = [&](const GPointDouble& p) {
        return std::ranges::any_of(
            polylines, [&](const PolylineTree& line) { return line.FindNearest(p, radius * radius).has_value(); });
    };
    return isNearAny(found.GetStart()) && isNearAny(found.GetEnd());
}

// Simplifies the polyline, and may take points that are no line out of the search. The polylines are those found
// before; this one joins them when it is confirmed.
bool Confirm(ExtractLineSection::Output& chain, const PointCloud& full, PointCloud& remaining,
             std::vector<PolylineTree>& polylines, const Input& iParam) {
    Multiline& line = chain.Polyline;
    if (line.GetLength() <= ShortestLine * iParam.Radius) {
        remaining.Convert() -= chain.SectionPoints.Convert();
        return false;
    }
    if (!ValidateLinePieces(chain.Lines, full, iParam.Radius, remaining)) return false;

    Deformation::ReduceMultiline::InOut simplified{line};  // a single segment is refused, and stays
    Deformation::ReduceMultiline::Compute({.Deviation = SimplifiedWithin(iParam.Radius), .OptimizePointPosition = true},
                                          simplified);
    polylines.emplace_back(std::vector<GPointDouble>(line.begin(), line.end()));
    for (unsigned i = 1; i < line.GetPointCount(); ++i) {
        const FLine piece(line[i - 1], line[i]);
        if (piece.Length >= ShortestTestedPiece * iParam.Radius &&
            !IsSegmentStraight(full, piece, polylines, iParam.Radius, iParam.MaxDeviation)) {
            polylines.pop_back();
            return false;
        }
    }
    return true;
}

// The tracing takes all points within the radius for one straight piece, so that a sagging cable gets long chords.
// Where the cable runs beside them, the points tell: as the mean of some that follow each other.
void FollowPoints(Multiline& line, const PointCloud& points, double radius) {
    constexpr int PointsInMean = 16;  // at least: fewer would leave the scan's noise
    struct Sample {
        double Way = 0.0;  // along its chord, to the foot of a point
        GVector3 Offset;   // from there to the point
    };
    const std::vector<GPointDouble> ends(line.begin(), line.end());
    std::vector<std::vector<Sample>> chords(ends.size());  // from each vertex on; the last has none
    const PolylineTree tree(ends);
    for (const GPointDouble& p : points) {
        const auto nearest = tree.FindNearest(p);
        if (!nearest) continue;
        const std::size_t i = nearest->Segment;
        const GVector3 chord = ends[i + 1] - ends[i], along = chord.Normalized();
        const double way = std::clamp(Dot(p - ends[i], along), 0.0, chord.Length());
        chords[i].push_back({way, p - (ends[i] + along * way)});
    }
    for (std::vector<Sample>& samples : chords) {
        std::ranges::stable_sort(samples, {}, &Sample::Way);
        std::vector<Sample> means;
        for (std::size_t first = 0, last = 0; first < samples.size(); first = last) {
            Sample sum;
            while (last < samples.size() &&
                   (last < first + PointsInMean || samples[last].Way < samples[first].Way + radius)) {
                sum.Way += samples[last].Way, sum.Offset += samples[last].Offset;
                ++last;
            }
            const double count = double(last - first);
            if (count >= PointsInMean) means.push_back({sum.Way / count, sum.Offset / count});
        }
        if (means.size() < 2) means.clear();  // a short piece that leads from one chord to the next, across the line
        samples = std::move(means);
    }

    // Beyond the outermost means of a chord, offsets are linear.
    const auto offsetAt = [](double way, const Sample& last, const Sample& before) {
        return last.Offset + (last.Offset - before.Offset) * ((way - last.Way) / (last.Way - before.Way));
    };
    std::vector<GPointDouble> followed;
    for (std::size_t i = 0; i < ends.size(); ++i) {
        GVector3 offset;  // the mean of what the chords on both sides tell: a place for each would lead back and forth
        int count = 0;
        if (i > 0 && !chords[i - 1].empty()) {
            const auto last = chords[i - 1].rbegin();
            offset += offsetAt((ends[i] - ends[i - 1]).Length(), last[0], last[1]), ++count;
        }
        if (!chords[i].empty()) offset += offsetAt(0.0, chords[i][0], chords[i][1]), ++count;
        followed.push_back(ends[i] + offset / std::max(count, 1));
        for (const Sample& mean : chords[i])
            followed.push_back(ends[i] + (ends[i + 1] - ends[i]).Normalized() * mean.Way + mean.Offset);
    }
    if (line.IsClosed()) followed.back() = followed.front();
    line = Multiline(followed);
    Deformation::ReduceMultiline::InOut simplified{line};  // a single segment is refused, and stays
    Deformation::ReduceMultiline::Compute({.Deviation = SimplifiedWithin(radius), .OptimizePointPosition = true},
                                          simplified);
}

Result<Output, ExitCode> ExtractLines(const Input& iParam, ExtractLineAutomatic::InOut& ioParam) {
    const PointCloud full = ioParam.Cloud;
    const double sectionRadius = iParam.SectionRadius.value_or(iParam.Radius);
    if (full.IsEmpty()) return {{}, ExitCode::EmptyCloud};
    if (!(iParam.Radius > 0.0 && iParam.MaxDeviation > 0.0 && sectionRadius > 0.0))
        return {{}, ExitCode::InvalidParameter};
    PointCloud candidates;
    if (full.Convert().ReduceBest(SeedSpacing(iParam.Radius), 0.0, candidates.Convert(), nullptr) != 0)
        return {{}, ExitCode::ExtractionFailed};

    Output output;
    PointCloud remaining = full.Clone(), withoutLines = full.Clone();
    std::vector<PolylineTree> polylines;
    General::ThermProgress progress(iParam.Thermo, double(candidates.GetPointCount()));
    for (const GPointDouble& candidate : std::as_const(candidates)) {
        progress.Progress(progress.GetStep(), ProgressMode::Increment);
        if (!candidate.IsValid()) continue;
        const GPointDouble seed = CenterSeed(full, candidate, iParam.Radius);
        ExtractLineSection::InOut searched{&remaining};
        auto [chain, code] = ExtractLineSection::Compute({.SeedPoint = &seed,
                                                          .Width = iParam.Radius,
                                                          .Length = sectionRadius,
                                                          .CornerMode = ExtractLineSection::Corners::Completed},
                                                         searched);
        if (code == ExtractLineSection::ExitCode::ExceptionRaised) return {{}, ExitCode::ExceptionRaised};
        if (code != ExtractLineSection::ExitCode::Success || !Confirm(chain, full, remaining, polylines, iParam))
            continue;

        FollowPoints(chain.Polyline, chain.SectionPoints, iParam.Radius);
        DebugTool::Dump().Multiline("MultiAutoExtracted", chain.Polyline);
        remaining.Convert() -= chain.SectionPoints.Convert();
        withoutLines.Convert() -= chain.SectionPoints.Convert();
        output.Lines.push_back(chain.Polyline);
        output.ExtractedClouds.push_back(chain.SectionPoints);
        output.RemainingClouds.push_back(withoutLines.Clone());
    }
    ioParam.Cloud = withoutLines;
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractLineAutomatic::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::ExceptionRaised, ExtractLines, iParam, ioParam);
}

}  // namespace kyl::Algo::Extraction

// The border normal is the vector area of the fan from a centre to the polyline. Samples inside a segment add nothing
// to it, so they are only counted, never made: a fine polyline beside a huge one would ask for billions.
#include "kyl/data/line/ShapeMeasures.h"

#include <algorithm>

#include "kyl/data/line/ChainMultilines.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/GMultiLine.h"

namespace kyl::Algo::MultilineToolbox {

using Math::Utility::s_AbsoluteAccuracy;
using Planarity = Multiline::ExitCodePlanar;

namespace {

constexpr double SideViewDistance = 10.0;  // in chords: well clear of a polyline that is nearly straight

GPointDouble MeanOfFirstPoints(const Multiline& line, unsigned count) {
    GVector3 sum;
    for (unsigned i = 1; i < count; ++i) sum += line[i] - line[0];
    return line[0] + sum / count;
}

double CountSamples(const std::vector<double>& coordinates, double step) {
    double count = 1.0;
    for (std::size_t i = 1; i < coordinates.size(); ++i)
        count += Details::CountResampledPieces(coordinates[i] - coordinates[i - 1], step);
    return count;
}

double CoordinateOfSample(const std::vector<double>& coordinates, double step, double sample) {
    for (std::size_t i = 1; i < coordinates.size(); ++i) {
        const double gap = coordinates[i] - coordinates[i - 1], pieces = Details::CountResampledPieces(gap, step);
        if (sample < pieces) return coordinates[i - 1] + sample * gap / pieces;
        sample -= pieces;
    }
    return coordinates.back();
}

GVector3 TwiceTheFanArea(const std::vector<GPointDouble>& rim, const GPointDouble& centre) {
    GVector3 sum;
    for (std::size_t i = 1; i < rim.size(); ++i) sum += Cross(rim[i - 1] - centre, rim[i] - centre);
    return sum;
}

// Square to the chord, and the same for the opposite chord.
GVector3 Sideways(const GVector3& chord) {
    const auto sign = [](double value) { return value < 0.0 ? -1.0 : 1.0; };
    if (std::abs(chord.x) > s_AbsoluteAccuracy) return sign(chord.x) * GVector3(-chord.y, chord.x, 0.0);
    if (std::abs(chord.y) > s_AbsoluteAccuracy) return sign(chord.y) * GVector3(-chord.y, chord.x, 0.0);
    return sign(chord.z) * GVector3(-chord.z, 0.0, chord.x);
}

// The border normal in units of the given length, so that what counts as no area doesn't depend on the size.
GVector3 BorderNormalInUnits(const Multiline& line, double unit) {
    Multiline scaled = line.Clone();
    for (GPointDouble& p : scaled) p = GPointDouble((p - line[0]) / unit);
    scaled.InvalidateCache();
    const GVector3 normal = Details::ComputeBorderNormal(scaled, 1.0, false);
    return normal.SquareLength() < s_AbsoluteAccuracy ? Details::ComputeBorderNormal(scaled, 1.0, true) : normal;
}

}  // namespace

GPointDouble ComputeInertiaCenter(const Multiline& line) {
    return line.IsEmpty() ? GPointDouble() : MeanOfFirstPoints(line, Details::GetNumberOfDistinctVertices(line));
}

bool ExtractLinearCentroid(const Multiline& line, GPointDouble& centroid) {
    if (line.IsEmpty()) return false;
    GVector3 moment;
    double total = 0.0;
    for (unsigned i = 1; i < line.GetPointCount(); ++i) {
        const GVector3 segment = line[i] - line[i - 1];
        const double length = segment.Length();
        moment += length * (line[i - 1] - line[0] + segment / 2.0);
        total += length;
    }
    centroid = total > 0.0 ? line[0] + moment / total : line[0];
    return true;
}

double ComputeCircularity(const Multiline& line) {
    if (!line.IsClosed() || line.IsPlanar() == Planarity::Collinear) return -1.0;

    // The changes of the radius add up to 0 round the polyline, so their variance needs no mean.
    const GPointDouble centre = MeanOfFirstPoints(line, line.GetPointCount());
    const unsigned count = line.GetPointCount() - 1;
    double largest = 0.0, sumOfSquares = 0.0;
    for (unsigned i = 0; i < count; ++i) {
        const double change = (line[i + 1] - centre).Length() - (line[i] - centre).Length();
        largest = std::max(largest, std::abs(change));
        sumOfSquares += change * change;
    }
    return largest > 0.0 ? 1.0 - sumOfSquares / (count - 1) / largest : 1.0;
}

bool AreCoplanar(const Multiline& a, const Multiline& b) {
    const std::vector<Multiline> both{b, a};
    const auto [chained, exitCode] = Fusion::ChainMultilines::Compute({both});
    Multiline whole;
    for (const Multiline& piece : exitCode == Fusion::ChainMultilines::ExitCode::Success ? chained.Multilines : both)
        whole.Convert() += piece.Convert();
    return whole.IsPlanar() != Planarity::NotPlanar;
}

GVector3 Details::ComputeBorderNormal(const Multiline& line, double step, bool firstHalf) {
    if (line.GetPointCount() < 2) return {};
    std::vector<double> coordinates;
    ComputeCurvilinearCoordinatesAtVertices(line, coordinates);
    const auto sample = [&](double index) { return CoordinateOfSample(coordinates, step, index); };

    std::vector<GPointDouble> rim = line.Convert().GetPoints();
    if (firstHalf) {
        const double end = sample(std::floor(CountSamples(coordinates, step) / 2.0) - 1.0);
        rim.resize(std::size_t(std::ranges::lower_bound(coordinates, end) - coordinates.begin()));
        rim.push_back(GetCurvilinearPoint(line, end, coordinates));
    }

    const GPointDouble centre = ComputeInertiaCenter(line);
    const GVector3 normal = TwiceTheFanArea(rim, centre);
    if (normal.SquareLength() >= s_AbsoluteAccuracy) return normal.Normalized();

    const GPointDouble chordEnd =
        line.IsClosed() ? GetCurvilinearPoint(line, sample(1.0), coordinates) : line.GetLastPoint();
    return TwiceTheFanArea(rim, centre + SideViewDistance * Sideways(chordEnd - line[0])).Normalized();
}

bool HaveSameOrientation(const Multiline& a, const Multiline& b) {
    const double unit = std::min(ComputeMeanDistance(a), ComputeMeanDistance(b));
    return unit > 0.0 && Dot(BorderNormalInUnits(a, unit), BorderNormalInUnits(b, unit)) > 0.0;
}

}  // namespace kyl::Algo::MultilineToolbox

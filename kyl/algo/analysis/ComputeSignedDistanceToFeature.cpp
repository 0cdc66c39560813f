// The feature draws its outline, which then gets a further vertex wherever a section is to end. So each segment lies in
// one section of one side, and the segment that a point projects on tells both.
#include "kyl/algo/analysis/ComputeSignedDistanceToFeature.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/FeatureShapes_internal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Analysis {

using namespace Data::Feature;
using Input = ComputeSignedDistanceToFeature::Input;
using Output = ComputeSignedDistanceToFeature::Output;
using ExitCode = ComputeSignedDistanceToFeature::ExitCode;
using Side = ComputeSignedDistanceToFeature::Side;
using Keep = ComputeSignedDistanceToFeature::Keep;

namespace {

using Sides = std::array<SideInfo, 4>;
// One past the last index into Sides, so it differs from every real side.
constexpr std::uint8_t NoSide = 4;

// ---- Sides and sections

// How the outline of a feature is divided.
struct Layout {
    // Only a reference: the feature has to outlive the layout.
    const GFeature& Feature;
    double HalfX, HalfY;
    std::size_t SectionsX, SectionsY;
    double AlongXTolerance;  // by which the cosine between X and a segment that runs along it may fall short of 1

    // Relies on both X sides being numbered after both Y sides.
    std::size_t SectionsOf(std::size_t side) const { return side >= Side::AlongX ? SectionsX : SectionsY; }
};

// The order of the sections follows the feature's own axes. A feature of any other kind gives
// nothing, which Run reports as unsupported.
std::optional<Layout> LayoutOf(const GFeature& feature, std::size_t sectionsX, std::size_t sectionsY) {
    constexpr double AnyDirection = 10.0, OnlyParallel = 0.001;  // no cosine reaches the first
    constexpr double Under60Degrees = 0.5 - 1e-6;  // sides of a hexagon run at just 60: rounding mustn't tear them
    // With this tolerance each segment of a circle counts as running along X, one half forwards
    // and the other backwards. Section counts of 3 and 2 therefore give 5 sections to each half,
    // and the Y sides stay empty.
    if (const auto* const circle = dynamic_cast<const FCircle*>(&feature))
        return Layout{feature, circle->Radius, circle->Radius, sectionsX + sectionsY, 0, AnyDirection};
    if (const auto* const slot = dynamic_cast<const FRoundSlot*>(&feature))
        return Layout{feature, slot->Length / 2.0, slot->Width / 2.0, sectionsX, sectionsY, OnlyParallel};
    if (const auto* const slot = dynamic_cast<const FSquareSlot*>(&feature))
        return Layout{feature, slot->Length / 2.0, slot->Width / 2.0, sectionsX, sectionsY, OnlyParallel};
    if (const auto* const polygon = dynamic_cast<const FRegularPolygon*>(&feature))
        return Layout{feature, polygon->Size / 2.0, polygon->Size / 2.0, sectionsX, sectionsY, Under60Degrees};
    return std::nullopt;
}

// The last vertex repeats the first, so a rectangle has 5 points and 4 segments. For an outline
// without points the subtraction would wrap round, so callers check first that it is closed.
std::uint32_t SegmentCountOf(const Multiline& outline) { return outline.GetPointCount() - 1; }

// Indices go on round the outline.
GVector3 SegmentOf(const Multiline& outline, std::uint32_t index) {
    // With 4 segments, index 5 means segment 1.
    const std::uint32_t k = index % SegmentCountOf(outline);
    return outline[k + 1] - outline[k];
}

std::uint8_t GetSegmentSide(const Multiline& outline, std::uint32_t segment, const Layout& layout) {
    const GVector3 direction = SegmentOf(outline, segment).Normalized();
    const double x = Dot(direction, layout.Feature.XDir), y = Dot(direction, layout.Feature.YDir);
    // The sign of the cosine separates the two opposite sides. A tolerance of 0.001 admits
    // segments up to about 2.6 degrees off the X axis; all others, such as the round ends of a
    // slot, go to a Y side.
    if (1.0 - std::abs(x) < layout.AlongXTolerance) return x >= 0.0 ? Side::AlongX : Side::AgainstX;
    return y >= 0.0 ? Side::AlongY : Side::AgainstY;
}

// Without sections. Outlines are convex, so each side is one run of segments, which may pass vertex 0.
Sides ClassifyOutlineSides(const Multiline& outline, const Layout& layout) {
    // First is the segment where a run starts and Last the one after its end. If the sides of six
    // segments are A A B C D A, A is first noted at 0 and ends at 2, then starts again at 5. So it
    // keeps First 5 and Last 2, which CutIntoSections reads as 5, 0, 1.
    Sides sides;
    std::uint8_t previous = NoSide;
    for (std::uint32_t k = 0; k < SegmentCountOf(outline); ++k) {
        const std::uint8_t side = GetSegmentSide(outline, k, layout);
        // The length grows over both parts of a side that passes vertex 0.
        sides[side].Length += SegmentOf(outline, k).Length();
        if (side == previous) continue;
        if (previous != NoSide) sides[previous].Last = k;
        sides[side].First = k;
        previous = side;
    }
    return sides;
}

// Closed; empty when the feature has no outline.
Multiline DrawFeature(const Layout& layout, double tolerance) {
    // The smaller half sets the fineness of the drawing; if it is 0, the larger one does, so that
    // the step doesn't become 0 as well.
    const double smaller = std::min(layout.HalfX, layout.HalfY);
    const double half = smaller > 0.0 ? smaller : std::max(layout.HalfX, layout.HalfY);
    // Without a tolerance, a tenth of that half is allowed: 0.5 for a half of 5.
    double deviation = tolerance > 0.0 ? tolerance : 0.1 * half;
    // With a half of 5 and at most 4 sections, the step is 2.5. Run has refused section counts of
    // 0, so this doesn't divide by 0.
    double step = 2.0 * half / double(std::max(layout.SectionsX, layout.SectionsY));

    Multiline outline;
    if (layout.Feature.Type == GFeatureType::RegularPolygon)  // which has no DiscretGet
        outline = FeatureToMultiline(&layout.Feature, 0.0);
    else if (DrawFeature(layout.Feature, {.Line = &outline, .Deviation = &deviation, .Step = &step}) != 0)
        return {};
    outline.Close();
    return outline;
}

// The drawing, with vertices that cut each side into its sections.
Multiline BuildFeatureOutline(const Layout& layout, double tolerance) {
    // Built in two rounds: the plain drawing tells where the sides start and how long they are,
    // and only then can the cuts be placed.
    const Multiline drawing = DrawFeature(layout, tolerance);
    if (!drawing.IsClosed()) return {};
    std::vector<double> atVertices;
    // Distances along the outline from vertex 0; the last one is the whole perimeter.
    MultilineToolbox::Details::ComputeCurvilinearCoordinatesAtVertices(drawing, atVertices);

    std::vector<double> places = atVertices;
    const Sides sides = ClassifyOutlineSides(drawing, layout);
    for (std::size_t side = 0; side < sides.size(); ++side) {
        const std::size_t count = layout.SectionsOf(side);
        // Cuts are equally far apart along the side, and j starts at 1 because the side's start is
        // a vertex already. A side that starts at 10 with length 6 and 3 sections is cut at 12 and
        // 14; with a perimeter of 13, fmod brings the second round to 1.
        const double start = atVertices[sides[side].First];
        for (std::size_t j = 1; j < count; ++j)
            places.push_back(std::fmod(start + double(j) * sides[side].Length / double(count), atVertices.back()));
    }
    // The cuts were appended after the vertices, and the outline has to be drawn in order.
    std::ranges::sort(places);

    Multiline outline;
    for (const double place : places)
        outline.InsertBack(MultilineToolbox::Details::GetCurvilinearPoint(drawing, place, atVertices), 0.0);
    outline.Close();
    return outline;
}

// Deals out the side's consecutive segments to its sections, each filled up to an equal share of
// the length. The count must be above 0.
void CutIntoSections(SideInfo& side, std::size_t count, const Multiline& outline) {
    // The end is exclusive. A run that passes vertex 0 has its First at or above its Last, so one
    // whole round is added: with First 5, Last 2 and 6 segments, k runs from 5 to 7.
    const std::uint32_t end = side.Last + (side.First >= side.Last ? SegmentCountOf(outline) : 0);
    double shortest = std::numeric_limits<double>::max();
    for (std::uint32_t k = side.First; k < end; ++k) shortest = std::min(shortest, SegmentOf(outline, k).Length());

    side.Sections.resize(count);
    const double target = side.Length / double(count);
    std::size_t section = 0;
    double filled = 0.0;
    for (std::uint32_t k = side.First; k < end; ++k) {
        const double length = SegmentOf(outline, k).Length();
        const bool isLast = section + 1 == count;
        // Rounding keeps the lengths from adding up exactly, so half the shortest segment is
        // allowed either way. For a share of 2 and segments of 1, 1, 2 and 2, the second completes
        // section 0, the third completes section 1, and the fourth goes to section 2.
        const bool completes = !isLast && std::abs(filled + length - target) <= shortest / 2.0;
        // A segment that would overshoot the share opens the next section instead of joining this
        // one. The last section takes whatever is left, so the index stays below the count.
        if (!isLast && !completes && filled + length > target) ++section, filled = 0.0;
        side.Sections[section].push_back(k % SegmentCountOf(outline));
        filled += length;
        if (completes) ++section, filled = 0.0;
    }
}

Sides DeterminateMainAxesSegments(const Multiline& outline, const Layout& layout) {
    // The sides are classified afresh, because the added vertices have shifted the segment indices
    // of the drawing.
    Sides sides = ClassifyOutlineSides(outline, layout);
    for (std::size_t side = 0; side < sides.size(); ++side)
        if (layout.SectionsOf(side) > 0) CutIntoSections(sides[side], layout.SectionsOf(side), outline);
    return sides;
}

// ---- Measuring

// What the points need to know of a segment.
struct SegmentFacts {
    std::uint8_t Side;
    std::int32_t Section;
    GVector3 Outwards;
};

// Turns the sides into a table by segment, so that a measured point finds its side, section and
// outward direction by one index.
std::vector<SegmentFacts> DescribeSegments(const Multiline& outline, const Layout& layout, const Sides& sides) {
    const GVector3& normal = layout.Feature.Normal;
    // Adds up twice the signed area as seen along the normal: a unit square gives 2 when it runs
    // anticlockwise and -2 when it runs clockwise.
    double doubleArea = 0.0;
    for (std::uint32_t k = 0; k < SegmentCountOf(outline); ++k)
        doubleArea += Dot(normal, Cross(outline[k] - outline[0], SegmentOf(outline, k)));
    // Flipping the normal for a clockwise outline makes the cross product of segment and "up"
    // point outwards in both cases: a bottom edge along (1, 0, 0) with up (0, 0, 1) gives (0, -1,
    // 0).
    const GVector3 up = doubleArea > 0.0 ? normal : -normal;  // the outline runs anticlockwise about it

    std::vector<SegmentFacts> facts;
    for (std::uint32_t k = 0; k < SegmentCountOf(outline); ++k) {
        const std::uint8_t side = GetSegmentSide(outline, k, layout);
        // The section starts as one past the last, which marks a segment that no section of its
        // side lists.
        facts.push_back(
            {side, std::int32_t(sides[side].Sections.size()), Cross(SegmentOf(outline, k).Normalized(), up)});
    }
    for (std::size_t side = 0; side < sides.size(); ++side)
        for (std::size_t section = 0; section < sides[side].Sections.size(); ++section)
            for (const std::uint32_t k : sides[side].Sections[section])
                if (facts[k].Side == side) facts[k].Section = std::int32_t(section);
    return facts;
}

struct Measure {
    double Distance = 0.0;
    std::int32_t Segment = -1;  // none: the point can't be projected
};

// The length comes from the projection and the sign from the outward direction of the segment, so
// points outside are positive.
Measure MeasurePoint(const GPointDouble& p, const Multiline& outline, const std::vector<SegmentFacts>& facts) {
    using Projection::ProjectPointOnMultiline;
    const auto [nearest, code] = ProjectPointOnMultiline::Compute({p, outline});
    if (code != ProjectPointOnMultiline::ExitCode::Success) return {};

    // A vertex is found as the start of a segment. Beyond a sharp one, a point may lie on the inner side of either
    // segment's line; the sum of both normals, the pseudo-normal, tells the truth.
    const auto k = std::uint32_t(nearest.SegmentIndex);
    GVector3 outwards = facts[k].Outwards;
    // Adding the size before subtracting 1 keeps the unsigned index from wrapping: before segment
    // 0 of 4 comes segment 3. The sum isn't normalised, as only the sign of the product is used.
    if (nearest.ProjectedPoint.IsEqual(outline[k])) outwards += facts[(k + facts.size() - 1) % facts.size()].Outwards;
    const double distance = std::sqrt(nearest.SquaredDistance);
    // A point on the outline has a product of 0, so it gets -0.0 and counts as inside.
    return {Dot(p - nearest.ProjectedPoint, outwards) > 0.0 ? distance : -distance, nearest.SegmentIndex};
}

// Works in two passes: the projections run in parallel, and the sorting into sides runs on one
// thread, because it appends to shared lists.
void MeasureCloud(const Input& iParam, const std::vector<SegmentFacts>& facts, Output& output) {
    namespace TBBHelper = Multithread::TBBHelper;
    ProgressStages stages(iParam.ProgressBar, {0.75, 0.25});
    const Data::Cloud::CloudRange points(iParam.Cloud.Convert(), Data::Cloud::Component::Coordinate());
    std::vector<Measure> measures(iParam.Cloud.GetPointCount());
    const auto measureChunk = [&](const auto& chunk) {
        // Each chunk begins at the index of its own first point, so no two chunks write to the
        // same measures.
        std::size_t i = chunk.begin().GetPointIndex();
        for (const GPointDouble& p : chunk) measures[i++] = MeasurePoint(p, output.Outline, facts);
    };
    TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(points), measureChunk, stages.Next());

    General::ThermProgress progress(stages.Next(), double(measures.size()));
    auto measure = measures.begin();
    for (const GPointDouble& p : points) {
        const auto [distance, segment] = *measure++;
        // Comes before the skip below, so that points left out still count towards the progress.
        progress.Progress(1, ProgressMode::Increment);
        const bool isOutside = distance > 0.0;
        // Leaves out points that can't be projected and those on the side that wasn't asked for;
        // any other selection keeps both.
        if (segment < 0 || iParam.SideSelection == (isOutside ? Keep::Inside : Keep::Outside)) continue;
        const SegmentFacts& on = facts[std::size_t(segment)];
        SideDistances& target = (isOutside ? output.PositiveSides : output.NegativeSides)[on.Side];
        // The four lists grow together, so that one index means the same point in each. They keep
        // the order of the cloud.
        target.Points.AddPoint(p);
        target.Distances.push_back(distance);
        target.SegmentIndices.push_back(segment);
        target.SectionIndices.push_back(on.Section);
    }
}

Result<Output, ExitCode> Run(const Input& iParam) {
    if (iParam.Cloud.GetPointCount() < 3) return {{}, ExitCode::NotEnoughPoints};
    if (!iParam.Feature.IsInitialized()) return {{}, ExitCode::FeatureNotInitialized};
    if (iParam.NumberOfSectionsX == 0 || iParam.NumberOfSectionsY == 0) return {{}, ExitCode::NoSections};

    // A cylinder is measured against the circle around its centre, across its axis. The circle is
    // declared out here because the layout only refers to it and is used until the end.
    FCircle base;
    const auto* const cylinder = dynamic_cast<const FCylinder*>(&iParam.Feature);
    if (cylinder) base.Init(cylinder->Center, cylinder->Normal, cylinder->Radius);
    const auto layout = LayoutOf(cylinder ? base : iParam.Feature, iParam.NumberOfSectionsX, iParam.NumberOfSectionsY);
    if (!layout) return {{}, ExitCode::UnsupportedFeature};

    Output output;
    output.Outline = BuildFeatureOutline(*layout, iParam.Tolerance);
    // Also catches a drawing that failed, which arrives here as an empty outline.
    if (!output.Outline.IsClosed()) return {{}, ExitCode::UnexpectedError};
    // The order matters: the sections need the finished outline, and the segment facts need the
    // sections.
    output.Sides = DeterminateMainAxesSegments(output.Outline, *layout);
    MeasureCloud(iParam, DescribeSegments(output.Outline, *layout, output.Sides), output);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

// The try block spans the whole function, so a stop by the user or a failed allocation becomes an
// exit code with an empty output.
Result<Output, ExitCode> ComputeSignedDistanceToFeature::Compute(const Input& iParam) try {
    return Run(iParam);
} catch (...) {  // and nothing is logged
    return {{}, ExitCode::UnexpectedError};
}

}  // namespace kyl::Algo::Analysis

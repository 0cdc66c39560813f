// Planes are placed first, then each one cuts by itself, and its polylines pass the filters.
#include "kyl/algo/section/SectionsAlongCurve.h"

#include <cmath>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/ChainMultilines.h"
#include "kyl/data/line/Curvilinear.h"
#include "kyl/data/line/ExtractMultilineClosestVertex.h"
#include "kyl/data/line/Handles_internal.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/line/ProjectMultilineOnPlane.h"
#include "kyl/data/line/ToMultilines.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Section {

using enum ComputeSectionError;
using Math::Utility::s_AbsoluteAccuracy;
using LineTable = GMultiLine::MultiLineTable;

namespace {

constexpr double ChainingThicknesses = 50.0;  // ComputeSection bridges gaps of so many times the thickness
// In vertices of the curve; ComputeSection uses it when no diameter is given.
constexpr int DefaultIndexTolerance = 2;

// What the filters by circle and by index have in common at their end. The kept points are copies,
// so the input can be deleted first. When none were kept, the output is an empty table, not one
// with an empty line.
void Replace(LineTable& input, std::unique_ptr<GMultiLine> line, LineTable& output) {
    input.DeleteAll();
    output.DeleteAll();
    if (!line->IsEmpty()) output.Add(line.release());
}

// Of equal ones the last; null when there is none.
std::unique_ptr<GMultiLine> CopyOfLongest(const LineTable* lines) {
    if (!lines) return nullptr;
    const GMultiLine* longest = nullptr;
    double length = 0.0;
    // Comparing with >= lets a line of length 0 be found too, when there is no longer one.
    for (const GMultiLine* line : *lines)
        if (const double own = line->GetLength(); own >= length) longest = line, length = own;
    return longest ? std::make_unique<GMultiLine>(*longest) : nullptr;
}

}  // namespace

// ---- Filters

void KeepCloseToCircle::Filter(const SectionsAlongCurve& sections, LineTable& input, std::size_t plane,
                               LineTable& output) const {
    // The points of all lines go into one new line, each put in front of those before, so the
    // order is turned round and the breaks between lines are lost. The distance is measured from
    // the plane's point on the curve.
    auto kept = std::make_unique<GMultiLine>();
    for (const GMultiLine* line : input)
        for (const GPointDouble& p : line->GetPoints())
            if (IsCloseToCircle((p - sections.GetPlane(plane).Point).Length())) kept->InsertFirst(p, 0.0);
    Replace(input, std::move(kept), output);
}

void KeepCloseIndex::Filter(const SectionsAlongCurve& sections, LineTable& input, std::size_t plane,
                            LineTable& output) const {
    const int own = int(sections.GetPlane(plane).SegmentIndex);
    auto kept = std::make_unique<GMultiLine>();
    for (const GMultiLine* line : input) {
        // Empty lines are skipped first, as the comparison reads point 0. That point alone decides
        // for the whole line: with the plane on segment 10 and a tolerance of 2, a line that
        // begins nearest to vertex 12 is kept, one at vertex 13 is not.
        if (line->IsEmpty() || DistanceBtwIndex(sections.GetCurve(), own, *line, 0) > IndexTolerance) continue;
        for (const GPointDouble& p : line->GetPoints()) kept->InsertFirst(p, 0.0);
    }
    Replace(input, std::move(kept), output);
}

void KeepClosePoints::Filter(const SectionsAlongCurve& sections, LineTable& input, std::size_t plane,
                             LineTable& output) const {
    using Fusion::ChainMultilines;
    using namespace Math::Utility;
    // Points within the absolute accuracy become one, so what was cut from a small mesh is enlarged.
    Data::Primitive::GBBox box;
    for (const GMultiLine* line : input)
        for (const GPointDouble& p : line->GetPoints()) box.Update(p);
    // The size and the place of the points both count, as coordinates far from the origin have a
    // coarser accuracy.
    const double enlargement = EnlargementFor(AccuracyWithin(box.GetMaxDimension(), box.GetCenter()));
    const auto enlarge = [&input](double factor) {
        // A factor of 1 leaves the coordinates as they are, to the last bit.
        if (factor == 1.0) return;
        for (GMultiLine* line : input) *line *= EnlargedBy(factor);
    };
    enlarge(enlargement);
    if (UseLimit) {
        // The lines were scaled about the origin, so the plane's point and the limit need the same
        // factor, or the distances would not fit together.
        GMultiLine::DeletePointFarAway_Private(input, sections.GetPlane(plane).Point * enlargement,
                                               Limit * enlargement);
    } else if (input.size() > 1) {
        // Without a limit there is nothing to drop, and the pieces are joined where their ends
        // meet within the absolute accuracy. A single line has no partner and skips this.
        auto [chained, code] = ChainMultilines::Compute({.Multilines = Data::Conversion::ToMultilines(input),
                                                         .MaxSegmentLength = s_AbsoluteAccuracy,
                                                         .ForceClose = true});
        if (code != ChainMultilines::ExitCode::Success) throw Exception::ImpossibleOperation();
        input = Data::Line::MoveToGMultiLineTable(std::move(chained.Multilines));
    }
    // Back to the size of the caller's mesh or cloud before the lines are handed on.
    enlarge(1.0 / enlargement);
    output = std::move(input);
}

// ---- Planes

void SectionsAlongCurve::Init(const GMultiLine& curve, int startIndex) {
    m_Curve = curve;
    StartIndex = startIndex;
    // The filters go as well, so they must be created after Init, not before it.
    DiameterFilter = nullptr, IndexFilter = nullptr, LimitFilter = nullptr;
    Planes.clear();
    EmptyMarked = false;
}

void SectionsAlongCurve::CreateDiameterFilter(bool ring, double diameter) {
    DiameterFilter = std::make_unique<KeepCloseToCircle>(ring, diameter);
}
void SectionsAlongCurve::CreateIndexFilter(int tolerance) { IndexFilter = std::make_unique<KeepCloseIndex>(tolerance); }
void SectionsAlongCurve::CreateLimitFilter(double limit) { LimitFilter = std::make_unique<KeepClosePoints>(limit); }

double SectionsAlongCurve::GetStartingDistance() const {
    // A negative index turns into a very large one here, so it counts as beyond the curve too.
    if (std::uint32_t(StartIndex) >= m_Curve.GetPointCount()) return 0.0;
    return MultilineToolbox::ComputeCurvilinearDistance(HandleOf(m_Curve), 0, std::uint32_t(StartIndex), 0.0);
}

bool SectionsAlongCurve::CheckCurvilinearDistances(const Distances& distances) const {
    const double length = m_Curve.GetLength();
    double previous = 0.0;
    for (const double distance : distances) {
        // Equal distances pass, and so does a step back within the absolute accuracy: on a length
        // of 10, {0, 4, 4, 10} is fine and {0, 4, 3} is not. The negated form refuses NaN. The
        // length is that of the whole curve, even when StartIndex is not 0.
        if (!(distance >= previous - s_AbsoluteAccuracy && distance <= length + s_AbsoluteAccuracy)) return false;
        previous = distance;
    }
    return true;
}

void SectionsAlongCurve::ProjectCurve(const GVector3& direction, GMultiLine& projected) const {
    // The copy is projected in place, through a handle that does not own it, onto the plane
    // through the first point of the curve.
    projected = m_Curve;
    if (m_Curve.IsEmpty()) return;
    Multiline handle(&projected, Data::Conversion::DontTakeOwnership());
    Projection::ProjectMultilineOnPlane::InOut inOut{handle};
    const auto code =
        Projection::ProjectMultilineOnPlane::Compute({Data::Feature::FPlane(m_Curve.GetPoint(0), direction)}, inOut);
    // An unprojected copy would give wrong distances without a sign of it. On an empty curve no
    // plane can be placed, so the failure shows.
    if (code != Projection::ProjectMultilineOnPlane::ExitCode::Success) projected.Clear();
}

// The distances are checked before any plane is placed. Later errors end the loop at once and
// leave the planes placed so far in the list, which Init empties.
ComputeSectionError SectionsAlongCurve::ComputePlanes(const Distances& distances, const ComputePlaneParams& params) {
    if (!CheckCurvilinearDistances(distances)) return InvalidSectionInput;

    constexpr GVector3 Down = -GVector3::ZDir;
    GMultiLine projected;
    if (params.Projected2D) ProjectCurve(Down, projected);
    for (const double distance : distances) {
        PlanarSection plane;
        const ComputeSectionError error =
            params.Projected2D
                ? plane.ComputePlane2D(projected, m_Curve, distance, StartIndex, Down, params.InterpolateOnSegment)
                : plane.ComputePlane(m_Curve, distance, StartIndex, params.InterpolateOnSegment);
        if (error != SectionOk) return error;
        Planes.push_back(plane);
    }
    // The planes keep their points on the curve and are just turned upright, so the distances are
    // not affected.
    if (params.VerticalPlanes)
        for (PlanarSection& plane : Planes) plane.SetVertical();
    return SectionOk;
}

// ---- Sections

ComputeSectionError SectionsAlongCurve::ComputeSections(const ComputeSectionParams& params, GCloud* cloud,
                                                        const GPolyhedron* mesh, TableOfTables& output,
                                                        Thermometer* progress) {
    EmptyMarked = false;
    // True when both are given and when both are missing.
    if (!cloud == !mesh) return InvalidSectionInput;

    General::ThermProgress steps(progress, double(Planes.size()));
    for (std::size_t i = 0; i < Planes.size(); ++i) {
        steps.Progress(1.0, ProgressMode::Increment);
        // The planes get no progress of their own; it moves on by one step for each plane.
        std::unique_ptr<LineTable> lines = cloud ? Planes[i].ComputeSection(*cloud, params, nullptr)
                                                 : Planes[i].ComputeSection(*mesh, params, nullptr);
        if (lines && lines->empty()) lines = nullptr;
        // The order is fixed: circle, index, limit. Each filter works on what the one before it
        // left, and a filter that was not created is passed over.
        for (const auto* filter : {DiameterFilter.get(), IndexFilter.get(), LimitFilter.get()}) {
            if (!lines || !filter) continue;
            // The lines move to a table of their own, so that the filter can write its result into
            // the emptied one.
            LineTable input = std::move(*lines);
            filter->Filter(*this, input, i, *lines);
        }
        // A plane without a section adds null, which keeps the index of the table equal to that of
        // the plane. After the filters an entry may also be a table without lines.
        output.Add(lines.release());
    }
    return SectionOk;
}

ComputeSectionError SectionsAlongCurve::Run(const Distances& distances, const ComputePlaneParams& planeParams,
                                            const ComputeSectionParams& params, GCloud* cloud, const GPolyhedron* mesh,
                                            TableOfTables& output, Thermometer* progress) {
    // When a plane cannot be placed, nothing is cut and the output stays as it was.
    const ComputeSectionError error = ComputePlanes(distances, planeParams);
    return error != SectionOk ? error : ComputeSections(params, cloud, mesh, output, progress);
}

ComputeSectionError SectionsAlongCurve::Run(const Distances& distances, const ComputePlaneParams& planeParams,
                                            const ComputeSectionParams& params, GCloud* cloud, const GPolyhedron* mesh,
                                            LineTable& output, Thermometer* progress) {
    TableOfTables all;
    const ComputeSectionError error = Run(distances, planeParams, params, cloud, mesh, all, progress);
    output.DeleteAll();
    // One entry for each plane again, null where it has no line; MarkEmpty relies on these places.
    for (const LineTable* lines : all) output.Add(CopyOfLongest(lines).release());
    return error;
}

void SectionsAlongCurve::MarkEmpty(const LineTable& sections) {
    // The section at index i belongs to plane i. Planes beyond the end of the table count as
    // empty, and this test comes first to guard the access.
    for (std::size_t i = 0; i < Planes.size(); ++i)
        Planes[i].IsEmpty = i >= sections.size() || !sections[i] || sections[i]->IsEmpty();
    EmptyMarked = true;
}

void SectionsAlongCurve::RemoveEmpty(double* distances) const {
    // Needs MarkEmpty before it, and an array with a distance for each plane. The kept ones move
    // forward in place and the rest of the array stays as it was: 0, 5, 10 with an empty plane in
    // the middle becomes 0, 10, 10.
    for (std::size_t i = 0, kept = 0; i < Planes.size(); ++i)
        if (!Planes[i].IsEmpty) distances[kept++] = distances[i];
}

void SectionsAlongCurve::ExportPolyPieces(LineTable* pieces, std::size_t plane) const {
    if (!pieces || plane >= Planes.size()) return;
    const bool isFirst = plane == 0, isLast = plane + 1 == Planes.size();
    // The first piece begins at the start of the curve and the last one runs to its end, so one
    // plane alone gives the whole curve. With vertices 0 to 4 and planes on segments 0 and 2,
    // piece 0 has vertices 0, 1, 2 and the second plane's point; piece 1 has that point and
    // vertices 3 and 4.
    const std::uint32_t first = isFirst ? 0 : Planes[plane].SegmentIndex + 1;
    const std::uint32_t end = isLast ? m_Curve.GetPointCount() : Planes[plane + 1].SegmentIndex + 1;

    auto piece = std::make_unique<GMultiLine>();
    if (!isFirst) piece->InsertLast(Planes[plane].Point, 0.0);
    for (std::uint32_t i = first; i < end; ++i) piece->InsertLast(m_Curve.GetPoint(i), 0.0);
    if (!isLast) piece->InsertLast(Planes[plane + 1].Point, 0.0);
    if (piece->GetPointCount() >= 2) pieces->Add(piece.release());
}

void SectionsAlongCurve::KeepSectionTrace(const GMultiLine::MultiLineList& sections) const {
    constexpr int Decimals = 6;  // of the places in the trace
    GCloud points;
    for (const PlanarSection& plane : Planes) points.AddPointInMemory(plane.Point);
    points.SaveAscii(TracePaths.Planes, ';', /*progress=*/nullptr, /*options=*/0, /*format=*/nullptr, Decimals);

    GMultiLine::ConstMultiLineList lines, curve;
    for (const GMultiLine* line : sections)
        if (line) lines.Add(line);
    curve.Add(&m_Curve);
    GMultiLine::SaveAscTable(lines, TracePaths.Sections, nullptr);
    GMultiLine::SaveAscTable(curve, TracePaths.Curve, nullptr);
}

// ---- Free functions

double ListDistances::Step(double a, double b, int count) { return count < 2 ? 0.0 : std::abs(a - b) / (count - 1); }

std::unique_ptr<LineTable> ComputeSection(Data::GComp* component, const GMultiLine& curve, int count, double thickness,
                                          double start, const double* diameter, short startMode, Thermometer* progress,
                                          bool ring) try {
    auto* const cloud = dynamic_cast<GCloud*>(component);
    const auto* const mesh = dynamic_cast<const GPolyhedron*>(component);
    if (!cloud && !mesh) return nullptr;

    const StepsInMemory steps;
    const double length = curve.GetLength(), first = startMode == SectionStart::AtCurveStart ? 0.0 : start;
    // The planes are spread evenly from the first distance to the end of the curve: length 10,
    // start 4 and count 4 give a step of 2, so 4, 6, 8 and 10. A count of 1 gives step 0 and one
    // plane at the start.
    const double step = ListDistances::Step(first, length, count);
    SectionsAlongCurve::Distances distances;
    // The minimum keeps rounding from carrying the last plane past the end. A start at or beyond
    // the end gives no distances, and so an empty table instead of null.
    for (int k = 0; k < count && first < length; ++k) distances.New(std::min(length, first + k * step));

    SectionsAlongCurve sections(curve, 0);
    // One of the two filters is in place in each case, and both of them join what they keep of a
    // plane into one line.
    if (diameter && *diameter > 0.0)
        sections.CreateDiameterFilter(ring, *diameter);
    else
        sections.CreateIndexFilter(DefaultIndexTolerance);
    const ComputeSectionParams params{.PlaneThickness = thickness, .ChainingDistance = ChainingThicknesses * thickness};
    LineTable all;
    if (sections.Run(distances, {.InterpolateOnSegment = true}, params, cloud, mesh, all, progress) != SectionOk)
        return nullptr;
    // Checked before the result is put together; what it throws ends in the handler below, and the
    // caller gets null.
    steps.ThrowIfOneFailed();

    sections.MarkEmpty(all);
    auto found = std::make_unique<LineTable>();
    found->Reserve(all.size());
    for (std::size_t i = 0; i < all.size(); ++i)
        if (!sections.GetPlane(i).IsEmpty) found->Add(std::exchange(all[i], nullptr));
    return found;
} catch (...) {
    HandleException();
    return nullptr;
}

int GetNearestIndex(const GMultiLine& curve, const GPointDouble& point) {
    return int(Extraction::ExtractMultilineClosestVertex::Compute({HandleOf(curve), point}).Output.VertexIndex);
}

int DistanceBtwIndex(const GMultiLine& a, int indexA, const GMultiLine& b, int indexB) {
    // Counted in vertices of the first curve: the point of the second is replaced by the vertex of
    // the first that is nearest to it.
    return std::abs(indexA - GetNearestIndex(a, b.GetPoint(std::size_t(indexB))));
}

const GPointDouble* NearestPoint(const GMultiLine& curve, int index, double parameter) {
    // Index 3 with parameter 0.7 gives vertex 4, and exactly 0.5 still gives vertex 3. The wider
    // integer keeps the addition from overflowing at the largest index.
    const std::int64_t nearer = std::int64_t(index) + (parameter > 0.5 ? 1 : 0);
    // The pointer leads into the curve itself, so it must not be used after the curve is gone.
    return nearer >= 0 && nearer < curve.GetPointCount() ? &curve.GetPoint(std::size_t(nearer)) : nullptr;
}

}  // namespace kyl::Algo::Section

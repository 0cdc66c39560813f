// A stripe is a row of points, in runs without a gap. The first and last point of each run are kept as indices, so
// whatever removes points moves the others up and renumbers the runs.
#include "kyl/scanner/sensor/StripeData.h"

#include <algorithm>
#include <utility>

#include "kyl/math/Matrix3x4.h"
#include "kyl/scanner/sensor/ClippingPlane_internal.h"

namespace kyl::Scanner {

StripeData::StripeData(const GVector3* direction, const GPointDouble* position, bool withExtraValues)
    : SensorData(direction, position) {
    m_Content.HasExtraValues = withExtraValues;
}

// A source without points hands over only its scanner and whether it has extra values, even with
// copyData: its runs and edge points aren't copied.
StripeData::StripeData(const StripeData& other, bool copyData) : SensorData(other) {
    if (copyData && other.GetPointCount() > 0) m_Content = other.m_Content;
    m_Content.HasExtraValues = other.HasExtraValues();
}

StripeData::StripeData(StripeData&& other) noexcept
    : SensorData(other), m_Content(std::exchange(other.m_Content, {})) {}

// The content is taken out of the source before it is assigned, so a stripe moved onto itself
// keeps its points.
StripeData& StripeData::operator=(StripeData&& other) noexcept {
    SensorData::operator=(other);
    m_Content = std::exchange(other.m_Content, {});
    return *this;
}

// Points, values and, if present, extra values must have the same length, since MovePoint uses one
// index for all of them. Added values are 0.
void StripeData::SetPointCount(unsigned count) {
    m_Content.Points.resize(count);
    m_Content.Values.resize(count);
    if (HasExtraValues()) m_Content.ExtraValues.resize(count);
}

void StripeData::ReSize(unsigned pointCount) {
    std::vector<int>& bounds = m_Content.Runs;
    if (pointCount > GetPointCount()) {
        bounds.clear();
        m_Content.Points.reserve(pointCount);
        return;
    }
    std::size_t kept = 0;
    for (std::size_t i = 0; i < bounds.size(); i += 2) {
        // With a pointCount of 0 every run is skipped here, so pointCount - 1 below can't wrap
        // around. "kept" never passes i, so no bound is overwritten before it is read.
        if (DecodeBound(bounds[i]) >= pointCount) continue;
        bounds[kept++] = bounds[i];
        // Cut to 4 points, a run 2 to 4 becomes 2 to 3; a last bound that still fits is copied as
        // stored, complement included.
        bounds[kept++] = DecodeBound(bounds[i + 1]) < pointCount ? bounds[i + 1] : int(pointCount - 1);
    }
    bounds.resize(kept);
    SetPointCount(pointCount);
    m_Content.Points.shrink_to_fit();
    m_Content.Values.shrink_to_fit();
    m_Content.ExtraValues.shrink_to_fit();
}

int* StripeData::ReAlloc(unsigned pointCount, unsigned runCount, GPointDouble** points) {
    SetPointCount(pointCount);
    m_Content.Runs.resize(2 * std::size_t(runCount));
    // This address and the returned one lead into the vectors, and hold only until these are
    // resized again.
    if (points) *points = m_Content.Points.data();
    return runCount > 0 ? m_Content.Runs.data() : nullptr;
}

std::span<const GPointDouble> StripeData::GetRun(unsigned run) const {
    if (run >= GetRunCount()) return {};
    const int* const bounds = &m_Content.Runs[2 * std::size_t(run)];
    // Cuts a run that reaches beyond the points: 2 to 4 with 4 points gives end = min(5, 4), hence
    // points 2 and 3.
    const unsigned first = DecodeBound(bounds[0]), end = std::min(DecodeBound(bounds[1]) + 1, GetPointCount());
    return first < end ? GetPoints().subspan(first, end - first) : std::span<const GPointDouble>();
}

void StripeData::SetEdgePoints(Collection::Span<const GPointDouble> points) {
    m_Content.EdgePoints = std::vector(points.begin(), points.end());  // they may be among the present ones
}

void StripeData::Transform(const Matrix3x4& matrix) {
    SensorData::Transform(matrix);
    for (GPointDouble& point : m_Content.Points) point = matrix * point;
}

// "to" must not be greater than "from": callers go forward through the points, and would otherwise
// overwrite some they haven't read.
void StripeData::MovePoint(unsigned from, unsigned to) {
    m_Content.Points[to] = m_Content.Points[from];
    m_Content.Values[to] = m_Content.Values[from];
    if (HasExtraValues()) m_Content.ExtraValues[to] = m_Content.ExtraValues[from];
}

// Points and runs are both compacted where they stand.
void StripeData::Clip(const Matrix3x4* matrix, const GVector3& direction, const GPointDouble& point) {
    if (GetPointCount() == 0) return;
    const ClippingPlane plane(matrix, direction, point);
    std::vector<int>& bounds = m_Content.Runs;
    unsigned kept = 0, runStart = 0;
    std::size_t boundsRead = 0, boundsWritten = 0;
    for (unsigned i = 0; i < GetPointCount(); ++i) {
        // Tested where the point stood before the motion, as the plane was given the matrix; the
        // points are moved only at the end.
        if (plane.Keeps(m_Content.Points[i])) MovePoint(i, kept++);
        // Only the last bound of a run is compared, so runs must stand in order and without gaps.
        // Points after the last run are kept or dropped singly.
        if (boundsRead == bounds.size() || i != DecodeBound(bounds[boundsRead + 1])) continue;
        // For runs 0 to 4 and 5 to 9 of which points 0 to 2 and 7 to 9 stay, kept is 3 at the
        // first end, giving 0 to 2, and 6 at the second, giving 3 to 5.
        if (kept - runStart >= 2) {
            bounds[boundsWritten++] = int(runStart);
            bounds[boundsWritten++] = int(kept - 1);
        } else {
            // Takes back a lone point; the next one kept is written over it.
            kept = runStart;
        }
        runStart = kept;
        boundsRead += 2;
    }
    bounds.resize(boundsWritten);
    ReSize(kept);
    if (matrix) Transform(*matrix);
}

void StripeData::Reduce(double distance) {
    const unsigned count = GetPointCount();
    if (count < 3 || distance == 0.0) return;
    unsigned lastKept = 0;
    for (unsigned i = 1; i + 1 < count; ++i) {
        const double reach = (m_Content.Points[i + 1] - m_Content.Points[lastKept]).SquareLength();
        // Negated so that NaN keeps the point. lastKept never passes i, so point i + 1 is still
        // the original when it is measured.
        if (!(reach <= distance * distance)) MovePoint(i, ++lastKept);
    }
    // Every inner point stayed and was moved onto itself, so the runs are still right: of 6
    // points, lastKept is then 4.
    if (lastKept + 2 == count) return;
    MovePoint(count - 1, ++lastKept);
    m_Content.Runs.clear();
    ReSize(lastKept + 1);
}

int StripeData::Reverse() {
    if (GetPointCount() == 0 && GetRunCount() == 0) return 1;
    std::ranges::reverse(m_Content.Points);
    std::ranges::reverse(m_Content.Values);
    std::ranges::reverse(m_Content.ExtraValues);
    // Turns the order of the runs and swaps the ends of each at once, so first stays before last
    // when the indices are mirrored.
    std::ranges::reverse(m_Content.Runs);
    // A run may have been written that reaches beyond the points; a negative bound would be read as a complement.
    for (int& bound : m_Content.Runs) bound = std::max(0, int(GetPointCount()) - 1 - int(DecodeBound(bound)));
    return 0;
}

}  // namespace kyl::Scanner

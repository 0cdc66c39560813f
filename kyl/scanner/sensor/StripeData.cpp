#include "kyl/scanner/sensor/StripeData.h"

#include <algorithm>
#include <utility>

#include "kyl/math/Matrix3x4.h"

namespace kyl::Scanner {

StripeData::StripeData(const GVector3* direction, const GPointDouble* position, bool withExtraValues)
    : SensorData(direction, position) {
    m_Content.HasExtraValues = withExtraValues;
}

StripeData::StripeData(const StripeData& other, bool copyData) : SensorData(other) {
    if (copyData && other.GetPointCount() > 0) m_Content = other.m_Content;
    m_Content.HasExtraValues = other.HasExtraValues();
}

StripeData::StripeData(StripeData&& other) noexcept
    : SensorData(other), m_Content(std::exchange(other.m_Content, {})) {}

StripeData& StripeData::operator=(StripeData&& other) noexcept {
    SensorData::operator=(other);
    m_Content = std::exchange(other.m_Content, {});
    return *this;
}

void StripeData::SetPointCount(unsigned count) {
    m_Content.Points.resize(count);
    m_Content.Values.resize(count);
    if (HasExtraValues()) m_Content.ExtraValues.resize(count);
}

void StripeData::ReSize(unsigned pointCount) {
    if (pointCount == 0 || pointCount > GetPointCount()) m_Content.Runs.clear();
    if (pointCount > GetPointCount()) {
        m_Content.Points.reserve(pointCount);
        return;
    }
    SetPointCount(pointCount);
    m_Content.Points.shrink_to_fit();
    m_Content.Values.shrink_to_fit();
    m_Content.ExtraValues.shrink_to_fit();
}

int* StripeData::ReAlloc(unsigned pointCount, unsigned runCount, GPointDouble** points) {
    SetPointCount(pointCount);
    m_Content.Runs.resize(2 * std::size_t(runCount));
    if (points) *points = m_Content.Points.data();
    return runCount > 0 ? m_Content.Runs.data() : nullptr;
}

std::span<const GPointDouble> StripeData::GetRun(unsigned run) const {
    if (run >= GetRunCount()) return {};
    const int* const bounds = &m_Content.Runs[2 * std::size_t(run)];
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

}  // namespace kyl::Scanner

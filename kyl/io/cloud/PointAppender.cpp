#include "kyl/io/cloud/PointAppender_internal.h"

#include <algorithm>

#include "kyl/data/cloud/GCloud.h"

namespace kyl::IO::Cloud {

PointAppender::PointAppender(Data::Cloud::GCloud& cloud, unsigned maxPoints) : m_Cloud(cloud), m_MaxPoints(maxPoints) {
    Record.Point = &Point;
    Record.Color = &Value;
    m_Count = cloud.GetNumber();
    m_CrowdedAt = maxPoints == 0 ? std::numeric_limits<std::uint64_t>::max() : 2 * std::uint64_t(maxPoints);
}

void PointAppender::Add() {
    if (m_Cloud.AddPoint(Record, true) >= 0 && ++m_Count > m_CrowdedAt) ThinOut();
}

void PointAppender::ThinOut() {
    if (m_MaxPoints == 0 || m_Count <= m_MaxPoints) return;
    m_Cloud.Reduce(m_MaxPoints, nullptr);
    Record.Subset = -1;  // the cloud has new ones
    m_Count = m_Cloud.GetNumber();
    m_CrowdedAt = 2 * std::max<std::uint64_t>(m_MaxPoints, m_Count);  // what failed isn't tried again with each point
}

}  // namespace kyl::IO::Cloud

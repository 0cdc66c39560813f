// The search for a checker target's cross in its plane. Type ids of intensities are those of TargetIntensity.h.
#pragma once

#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/algo/surveying/ExtractTargetCenter.h"

namespace kyl::Algo::Surveying::Details {

// Coordinates along the two lines of a cross, as seen from above.
class CrossFrame {
public:
    CrossFrame(const GPointDouble& centre, double angle)
        : m_Centre(centre), m_First(std::cos(angle), std::sin(angle), 0.0), m_Second(-m_First.y, m_First.x, 0.0) {}

    const GPointDouble& Centre() const { return m_Centre; }
    const GVector3& First() const { return m_First; }
    const GVector3& Second() const { return m_Second; }
    double U(const GPointDouble& p) const { return Dot(p - m_Centre, m_First); }
    double V(const GPointDouble& p) const { return Dot(p - m_Centre, m_Second); }
    double DistanceToLines(const GPointDouble& p) const { return std::min(std::abs(U(p)), std::abs(V(p))); }

private:
    GPointDouble m_Centre;
    GVector3 m_First, m_Second;
};

// Points on the edges between dark and bright: each lies halfway between a point and the nearest of its ten nearest
// neighbours whose intensity is on the other side of the threshold.
PointCloud ComputeEdgeCenterCloud(const PointCloud& cloud, double threshold, int typeId);

// The cloud, the picked point and the result are in the frame of the plane. Edges within the tolerance of a cross don't
// count against it.
std::optional<ExtractTargetCenter::Output> FindTargetCenterInPlanarCloud(double diameter, double tolerance,
                                                                         const GPointDouble& picked, int typeId,
                                                                         const PointCloud& plane);

void Transform(ExtractTargetCenter::Output& target, const Matrix3x4& matrix);

}  // namespace kyl::Algo::Surveying::Details

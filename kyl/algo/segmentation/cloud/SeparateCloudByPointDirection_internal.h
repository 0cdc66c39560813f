// What the separations by normals and by scanning directions have in common.
#pragma once

#include <cmath>
#include <functional>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Segmentation {

// Whether a direction makes less than an angle with a target; unless orientation counts, or with its opposite.
class AngleTest {
public:
    AngleTest(double maxAngle, bool considerOrientation)
        : m_Cosine(std::cos(maxAngle)), m_ConsiderOrientation(considerOrientation) {}

    bool operator()(const GVector3& direction, const GVector3& target) const {
        const double cosine = Dot(direction, target);
        return (m_ConsiderOrientation ? cosine : std::abs(cosine)) > m_Cosine;
    }

private:
    double m_Cosine;
    bool m_ConsiderOrientation;
};

// Gets a point and its direction, which is null when it has none. Several threads call it at once.
using PointDirectionTest = std::function<bool(const GPointDouble& p, const GVector3& direction)>;

// The outputs become clones, which aren't compacted. False, and they stay, when the cloud is empty, or when scanning
// directions are wanted and some points have none.
bool SeparateCloudByPointDirection(const PointDirectionTest& passes, const PointCloud& cloud, PointCloud& selected,
                                   PointCloud& remaining, Thermometer* progress, bool useScanningDirection);

}  // namespace kyl::Algo::Segmentation

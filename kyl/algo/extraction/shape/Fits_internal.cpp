#include "kyl/algo/extraction/shape/Fits_internal.h"

#include "kyl/math/geometry/Circles.h"
#include "kyl/math/GPointSimple.h"

namespace kyl::Algo::Extraction {

GCloud LocalCloudOf(std::span<const GPointDouble> points) {
    GCloud cloud;
    if (points.empty()) return cloud;
    std::vector<GPointSimple> offsets;
    offsets.reserve(points.size());
    for (const GPointDouble& p : points) offsets.emplace_back(GPointDouble(p - points.front()));
    cloud.AddPointsInMemory(offsets);
    cloud += GVector3(points.front());
    return cloud;
}

std::optional<Circle> Circle::Through(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
    GPointDouble centre;
    double squareRadius = 0.0;
    if (Math::Extraction::Circle3Points3D(centre, squareRadius, a, b, c) != 0 || !centre.IsValid()) return {};
    return Circle{centre, GVector3(a, b, c, true), std::sqrt(squareRadius)};
}

void BestFivePointCircle::Offer(const std::array<GPointDouble, 5>& points, Circle& circle) {
    constexpr unsigned FromGiven = GCloud::CircleFit::FromRadius | GCloud::CircleFit::FromCentre;
    Circle fitted = circle;
    double deviation = 0.0;
    if (LocalCloudOf(points).BestCircle(fitted.Centre, fitted.Normal, fitted.Radius, FromGiven, false, nullptr,
                                        &deviation, nullptr, nullptr) != GCloud::FitResult::Done) {
        return;
    }
    circle = fitted;
    if (!(deviation < m_Deviation)) return;
    m_Deviation = deviation;
    m_Best.Init(circle.Centre, circle.Normal, circle.Radius);
}

}  // namespace kyl::Algo::Extraction

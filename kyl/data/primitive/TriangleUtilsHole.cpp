#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleHole_internal.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/math/geometry/Side2D.h"

namespace kyl::Data::Primitive {

using Math::Extraction::SideOfLine2D;

bool FindPointNear(const Cloud::PointCloud& cloud, const GPointDouble& place, double radius, const GVector3& normal,
                   double minimumCosine, GPointDouble& found) {
    const Cloud::GCloud& points = cloud.Convert();
    const short result = minimumCosine < 0.0
                             ? points.GetClosestPoint(place, found, nullptr, radius, nullptr)
                             : points.GetClosestPoint(place, found, normal, minimumCosine, nullptr, radius, nullptr,
                                                      Cloud::GCloud::VectorMode::ScanningDirection);
    return result == 0 && (found - place).SquareLength() <= radius * radius;
}

short TriangleUtils::IsOverHole(const Triangle& t, const Cloud::PointCloud& cloud, double distance, bool skipSmall,
                                GPointDouble* holePoint, double minimumCosine) {
    const double radius = distance / 2;
    const TrianglePiece whole(t.Corner(0), t.Corner(1), t.Corner(2), 0);
    const GPointDouble &start = t.Corner(whole.longest), &apex = t.Corner(PreviousCorner(whole.longest)),
                       middle = (start + t.Corner(NextCorner(whole.longest))) * 0.5;
    const auto isNearMiddle = [&](const GPointDouble& p) { return (p - middle).SquareLength() <= radius * radius; };
    if (skipSmall && (isNearMiddle(start) || isNearMiddle(apex))) return HolePlace::None;

    const GVector3 normal = t.GetNormal(1);
    const auto place = FindBarePlace(t, radius, [&](const GPointDouble& p, GPointDouble& found) {
        return FindPointNear(cloud, p, radius, normal, minimumCosine, found);
    });
    if (!place) return HolePlace::None;
    if (holePoint) *holePoint = *place;
    for (short i = 0; i < 3; ++i)
        if (!(SideOfLine2D(*place, t.Corner(i), t.Corner(NextCorner(i))) > 0.0))
            return short(HolePlace::OnFirstEdge + i);
    return HolePlace::Inside;
}

}  // namespace kyl::Data::Primitive

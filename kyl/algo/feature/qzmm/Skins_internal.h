// Sheet metal that was scanned on both sides has two skins, one close behind the other, and a surface that is fitted to
// both runs between them.
#pragma once

#include <functional>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FPlane.h"

namespace kyl::Data::Feature::QZMM {

struct Skin {
    PointCloud Points;    // shared with the cloud
    double Height = 0.0;  // over the centre of the plane; only known when there are two skins
};

// Those across the normal of a plane through the sheet: first the one that the normal leaves. All points are one skin
// when they don't lie in two; and strays off a skin aren't in it. The sheet may be curved, and scanned in part.
std::vector<Skin> FindSkins(const PointCloud& points, const FPlane& plane);

// Without strays and dust: the pieces of the cloud that hold more than that share of its points. Where it is scanned
// far more thinly than elsewhere, a sheet falls apart too. So the points of a column in which nothing else lies stay.
PointCloud WithoutSmallPieces(const PointCloud& cloud, double leastShare,
                              const std::function<double(const GPointDouble&)>& columnOf);

}  // namespace kyl::Data::Feature::QZMM

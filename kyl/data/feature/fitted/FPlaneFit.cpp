// A plane from points and from what is given of it, and the narrowest rectangle around a cloud.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/measured/Measuring_internal.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/math/geometry/Distance.h"

namespace kyl::Data::Feature {

using Points = Collection::TableSimpleOf<GPointDouble>;

namespace {

// The first point tells the length, and the second one the width.
int FitToTwo(const GPointDouble& a, const GPointDouble& b, const GPointDouble& center, const GVector3* normal,
             const GVector3* xDir, FPlane& plane) {
    plane.Center = center;
    plane.Length = 2.0 * (a - center).Length();
    plane.Width = 2.0 * std::sqrt(Math::Distance::SquareDistPtInfLine(b, center, a));
    return plane.SetNormals(normal ? *normal : Cross(a - center, b - center), xDir ? *xDir : b - center);
}

// The plane begins null.
int Fit(const Points& points, const GPointDouble* center, const GVector3* normal, const GVector3* xDir,
        const double* width, const double* length, FPlane& plane) {
    const auto isNull = [](const GVector3* v) { return v && v->SquareLength() == 0.0; };
    if (isNull(normal) || isNull(xDir) || Details::IsTooSmall(width) || Details::IsTooSmall(length)) return 1;
    if (center && normal && xDir && width && length) {
        plane.Center = *center, plane.Length = *length, plane.Width = *width;
        return plane.SetNormals(*normal, *xDir);
    }
    if (points.size() == 2 && center) return FitToTwo(*points[0], *points[1], *center, normal, xDir, plane);

    if (center) plane.Center = *center;
    if (normal) plane.SetNormalDir(*normal);
    if (xDir && normal && plane.SetNormals(*normal, *xDir) != 0) return 1;
    if (xDir && !normal) plane.XDir = xDir->Normalized();
    const unsigned flags = (center ? FPlane::FixCenter : 0u) | (normal ? FPlane::FixNormal : 0u);
    if (const int failed = plane.InitBest(Details::CloudOf(points), MF_CreateMethod_Plane::LeastSquares, 0.0, flags)) {
        return failed;
    }
    if (length) plane.Length = *length;
    if (width) plane.Width = *width;
    return xDir ? plane.SetNormals(plane.Normal, *xDir) : 0;
}

}  // namespace

FPlane::FPlane(Points& points) : FPlane() { Init(points, Free, Free, Free, Free, Free); }

int FPlane::Init(Points& points, const GPointDouble* center, const GVector3* normal, const GVector3* xDir,
                 const double* width, const double* length) {
    FPlane fitted;  // apart: the arguments may be this plane's own fields
    fitted.OutwardNormal = OutwardNormal;
    const int result = Fit(points, center, normal, xDir, width, length, fitted);
    *this = fitted;
    if (result != 0) InitNull();
    return result;
}

int FPlane::OptimizeOrientation(const GCloud& cloud) {
    if (!IsInitialized() || cloud.GetNumber() == 0) return 1;
    const auto directionAt = [&](int tenths) {  // of a degree, clockwise from XDir
        const double angle = tenths * std::numbers::pi / 1800.0;
        return std::cos(angle) * XDir - std::sin(angle) * YDir;
    };

    // Half a turn in coarse steps, then finer and finer ones around the best.
    double least = std::numeric_limits<double>::max();
    int best = 0, begin = 0, end = 1800;
    for (const int step : {100, 10, 1}) {
        for (int angle = begin; angle < end; angle += step) {
            const double size = Details::Range::AlongAxis(cloud, Center, directionAt(angle)).Size();
            if (size < least) least = size, best = angle;
        }
        begin = best - step, end = best + step;
    }
    SetNormals(Normal, directionAt(best));
    Details::DrawAround(cloud, false, *this);
    return 0;
}

}  // namespace kyl::Data::Feature

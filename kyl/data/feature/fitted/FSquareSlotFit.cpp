// A slot that already lies near its points, refined side by side.
#include <array>
#include <numbers>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/FitLineToCloud.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/line/MultilineStraightenRightAngle.h"
#include "kyl/math/geometry/Intersection.h"

namespace kyl::Data::Feature {

using Algo::Approximation::FitLineToCloud;
using Algo::Deformation::MultilineStraightenRightAngle;

namespace {

using Quad = std::array<GPointDouble, 4>;

struct Side {
    GPointDouble From, To;
};

// Points that tell no direction move the side as it is; without any it stays.
Side FitSide(const Side& side, const PointCloud& points) {
    if (points.IsEmpty()) return side;
    const auto [fitted, exitCode] = FitLineToCloud::Compute({&points});
    const GPointDouble middle = points.ComputeCentroid();
    const GVector3 along = side.To - side.From;
    return {middle,
            middle + (exitCode == FitLineToCloud::ExitCode::Success ? fitted.Line.Normal * along.Length() : along)};
}

// Each point goes to the nearest side: past a corner, which is as near to both, to the one that it lies farther beyond.
// The corners become those of the sides' best lines, from the end of the first side on. False when two neighbours don't
// meet.
bool FitOutlineSides(Quad& corners, const PointCloud& cloud) {
    if (cloud.IsEmpty()) return true;
    std::array<Side, 4> sides;
    for (std::size_t k = 0; k < 4; ++k) sides[k] = {corners[k], corners[(k + 1) % 4]};
    std::array<PointCloud, 4> points;
    const GPointDouble middle = (corners[0] + corners[1] + corners[2] + corners[3]) / 4.0;
    for (const GPointDouble& p : cloud) {
        const auto beyond = [&](const Side& side) {
            const GVector3 spoke = (side.From + side.To) / 2.0 - middle;
            return Dot(p - middle, spoke.Normalized()) - spoke.Length();
        };
        points[std::size_t(std::ranges::max_element(sides, {}, beyond) - sides.begin())].AddPoint(p);
    }
    for (std::size_t k = 0; k < 4; ++k) sides[k] = FitSide(sides[k], points[k]);
    for (std::size_t k = 0; k < 4; ++k) {
        const Side &side = sides[k], &next = sides[(k + 1) % 4];
        if (Math::Intersection::IntLine3D(corners[k], side.From, side.To, next.From, next.To, 0.0) == 0) return false;
    }
    return true;
}

// Corners that noise has lifted out of their plane can't all become right angles.
void Flatten(Quad& corners) {
    const GVector3 normal = Cross(corners[2] - corners[0], corners[3] - corners[1]).Normalized();
    const GPointDouble middle = (corners[0] + corners[1] + corners[2] + corners[3]) / 4.0;
    for (GPointDouble& corner : corners) corner -= Dot(corner - middle, normal) * normal;
}

}  // namespace

int FSquareSlot::BestFit(const PointCloud& cloud) {
    Quad corners = Details::RectangleCorners(*this, Length, Width);
    if (!FitOutlineSides(corners, cloud)) return 1;
    Flatten(corners);
    Line::Multiline outline{corners[0], corners[1], corners[2], corners[3], corners[0]};
    if (outline.GetPointCount() < 5) return 1;
    MultilineStraightenRightAngle::InOut squared{outline};
    MultilineStraightenRightAngle::Compute({std::numbers::pi / 4.0}, squared);

    const GVector3 first = outline[1] - outline[0], second = outline[2] - outline[1];
    const GVector3 normal = Cross(outline[2] - outline[0], outline[3] - outline[1]);
    if (!normal.IsValid()) return 1;
    const GVector3 longer = first.Length() < second.Length() ? second : first;
    Init((outline[0] + outline[2]) / 2.0, Dot(normal, Normal) < 0.0 ? -normal : normal,
         Dot(longer, XDir) < 0.0 ? -longer : longer, longer.Length(), std::min(first.Length(), second.Length()));
    return 0;
}

int FSquareSlot::InitBestRectangle(const PointCloud& cloud, unsigned rejectCount, double& maxDeviation,
                                   double& rmsDeviation, PointCloud* rejected, PointCloud* kept,
                                   Thermometer* progress) {
    FSquareSlot best;
    const int failed = cloud.Convert().BestRectangle(
        rejectCount, {}, best.Center, best.Normal, best.XDir, best.Length, best.Width, maxDeviation, rmsDeviation,
        rejected ? &rejected->Convert() : nullptr, kept ? &kept->Convert() : nullptr, progress);
    if (!failed) Init(best.Center, best.Normal, best.XDir, best.Length, best.Width);
    return failed;
}

}  // namespace kyl::Data::Feature

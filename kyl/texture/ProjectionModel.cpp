// Both cameras are fitted by Levenberg-Marquardt, which finds the minimum next to its start. A wrong heading is what
// leads it astray, so it starts from four of them at each of two poses, and the best end wins.
#include "kyl/texture/ProjectionModel.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>

#include "kyl/texture/CameraFit_internal.h"

namespace kyl::Texture {

using std::numbers::pi;

namespace {

using Keep = KylTextureMap::Keep;
using Pair = std::array<double, 2>;
using Points = std::vector<KylTexRefPoint*>;

constexpr double Infinite = std::numeric_limits<double>::infinity();

double SquareOf(const Pair& miss) { return miss[0] * miss[0] + miss[1] * miss[1]; }

// Where a camera may well have stood, wherever the origin is.
GPointDouble MiddleOf(const Points& points) {
    GPointDouble middle;
    // Each point is divided by the count before it is added, so an empty list divides by nothing
    // and yields the default point.
    for (const KylTexRefPoint* const point : points) middle += GVector3(point->Point) / double(points.size());
    return middle;
}

// Small sets get twice the divisor: with a limit of 6, the sum for 5 points is divided by 10, but
// the sum for 6 points by 6. No points give 0 instead of a division by zero.
double RootMeanSquare(double sumOfSquares, std::size_t count, std::size_t doubledBelow) {
    return count == 0 ? 0.0 : std::sqrt(sumOfSquares / double(count < doubledBelow ? 2 * count : count));
}

// ---- The search

struct Camera {
    // Already shifted by the offset, so that it meets the reference points as they are stored.
    CamExternalParams Pose;
    double Scale =
        0.0;  // of a fisheye: the diameter of its circle of 180 degrees is twice this, in widths of the image
};

// What one search needs to know. It refers to the caller's points without copying them, so it must
// not outlive them.
struct Problem {
    const Points& References;
    std::uint16_t Kept;
    // By how much a camera of that scale misses reference point i, which lies at "seen" in the frame of its image.
    std::function<Pair(std::size_t i, const GPointDouble& seen, double scale)> Miss;
    // When set, a camera with a point behind it is charged double at the end of its descent. It
    // isn't ruled out: it still wins when it fits far better than the others, or when it is alone.
    bool LooksAhead = false;
};

// What is to be kept is as in the present camera, in all of them.
std::vector<Camera> StartsOf(const Camera& present, const Camera& upright, std::uint16_t kept) {
    std::vector<Camera> starts;
    // Four headings at two poses make eight starts; a kept orientation can't be turned, which
    // leaves two. The present camera comes first, unturned, and BestCamera relies on that order
    // for ties.
    for (int quarter = 0; quarter < (kept & Keep::Orientation ? 1 : 4); ++quarter) {
        Matrix3x3 heading;
        heading.InitRotOz(quarter * 0.5 * pi);
        for (Camera start : {present, upright}) {
            start.Pose.SetTransformation(
                kept & Keep::Orientation ? present.Pose.GetOrientation() : start.Pose.GetOrientation() * heading,
                kept & Keep::Position ? present.Pose.GetPosition() : start.Pose.GetPosition());
            if (kept & Keep::Focal) start.Scale = present.Scale;
            starts.push_back(start);
        }
    }
    return starts;
}

// Moves the camera to the next minimum, and tells what that costs; infinite when there is none to be had.
double Descend(const Problem& problem, Camera& camera) {
    const Points& points = problem.References;
    // The fit runs in the local frame of this object. Pose and points both have to go through its
    // Local before they meet, and InWorld leads back at the end.
    MovablePose pose(camera.Pose, points);
    std::vector<Unknown> unknowns;
    if (!(problem.Kept & Keep::Position)) pose.AddPosition(unknowns);
    if (!(problem.Kept & Keep::Orientation)) pose.AddOrientation(unknowns);
    // The fit writes through this pointer, so the camera must stay where it is until the fit is
    // over.
    if (!(problem.Kept & Keep::Focal)) unknowns.push_back({&camera.Scale, 1.0});
    // Each point yields two misses, so 3 points can settle 6 unknowns at most. With fewer
    // equations than unknowns the camera isn't determined, and the start is given up.
    if (2 * points.size() < unknowns.size()) return Infinite;

    bool isAnyBehind = false;
    const auto evaluate = [&](std::span<double> misses) {
        const CamExternalParams local = pose.Local();
        // Cleared on each call, since the fit evaluates many trial cameras and a point behind one
        // of those says nothing about the last.
        isAnyBehind = false;
        for (std::size_t i = 0; i < points.size(); ++i) {
            const GPointDouble seen = local.GetPointInCameraCoordinates(pose.Local(points[i]->Point));
            isAnyBehind |= seen.z < 0.0;
            // Point i fills the places 2i and 2i + 1, so the span must hold twice as many values
            // as there are points.
            std::ranges::copy(problem.Miss(i, seen, camera.Scale), &misses[2 * i]);
        }
    };
    FitUnknowns(unknowns, points.size(), evaluate);
    camera.Pose = pose.InWorld();
    // Written as a negation so that a NaN is turned away along with zero and negative scales.
    if (!(problem.Kept & Keep::Focal) && !(camera.Scale > 0.0)) return Infinite;

    std::vector<double> misses(2 * points.size());
    // Measured once more with the final unknowns, because both the cost and isAnyBehind must
    // belong to the camera that is handed back.
    evaluate(misses);
    // A fit that misses by 1e-25 and one that misses by nothing both cost about 1e-18, so neither
    // is clearly less than the other and their order decides.
    double cost = 1e-18;  // below this, fits are equally exact
    for (const double miss : misses) cost += miss * miss;
    // A fisheye shows what lies behind it just as what lies ahead, so points on a wall fit its mirror image as well.
    return problem.LooksAhead && isAnyBehind ? 2.0 * cost : cost;
}

std::optional<Camera> BestCamera(const Problem& problem, const Camera& present, const Camera& upright) {
    constexpr double ClearlyLess = 0.999;  // among equals the first one stays, which is next to the present camera
    std::optional<Camera> best;
    double least = Infinite;
    for (Camera& camera : StartsOf(present, upright, problem.Kept)) {
        // With a least cost of 1.0 so far, 0.9995 doesn't replace it but 0.998 does. An infinite
        // cost or a NaN never passes, not even against the infinite start value, so best stays
        // empty when no descent succeeds.
        if (const double cost = Descend(problem, camera); cost < ClearlyLess * least) {
            least = cost;
            best = camera;
        }
    }
    return best;
}

CamExternalParams Shifted(const CamExternalParams& pose, const GVector3& shift) {
    return {pose.GetOrientation(), pose.GetPosition() + shift};
}

// ---- Panoramas

Pair LongitudeAndLatitude(const GPointDouble& seen) {
    // Longitude is counted from the x axis around z, between -pi and pi. Latitude has its sign
    // turned against z: a point seen at (1, 0, -1) has longitude 0 and latitude pi/4.
    return {std::atan2(seen.y, seen.x), std::atan2(-seen.z, std::hypot(seen.x, seen.y))};
}

// Those of the points, if the image covered the whole sphere.
std::vector<Pair> PickedAngles(const Points& points) {
    // One v below zero is enough to read the whole set as running from -1 to 0, with the horizon
    // halfway at -0.5. Points of both conventions therefore can't be mixed.
    const bool isBelowZero = std::ranges::any_of(points, [](const auto* point) { return point->ImagePoint.y < 0.0; });
    const double horizon = isBelowZero ? -0.5 : 0.5;
    std::vector<Pair> angles;
    // A u of 0.25 becomes a longitude of pi/2, and a v of 0.75 with the horizon at 0.5 a latitude
    // of pi/4.
    for (const KylTexRefPoint* const point : points)
        angles.push_back({(0.5 - point->ImagePoint.x) * 2.0 * pi, (point->ImagePoint.y - horizon) * pi});
    return angles;
}

// The mean has to be taken before an axis is made whole, or the 1.0 would enter into it. Coverages
// of 0.6 and 0.8 with PartialWidth alone give 0.7 for the width and 1.0 for the height.
CamInternalParams WithCoverage(CamInternalParams lens, std::uint16_t mode) {
    if (!(mode & CoverageMode::Separate))
        lens.HorizontalCoverage = lens.VerticalCoverage = 0.5 * (lens.HorizontalCoverage + lens.VerticalCoverage);
    if (!(mode & CoverageMode::PartialWidth)) lens.HorizontalCoverage = 1.0;
    if (!(mode & CoverageMode::PartialHeight)) lens.VerticalCoverage = 1.0;
    return lens;
}

// ---- Fisheyes

bool HasSensor(const CamInternalParams& lens) { return lens.SensorWidth > 0.0 && lens.SensorHeight > 0.0; }

// Only the ratios of the lengths show in an image: where none is known, a pixel is their unit.
CamInternalParams WithSensor(CamInternalParams lens, unsigned width, unsigned height) {
    if (HasSensor(lens)) return lens;
    if (lens.PixelSize == 0.0 && lens.SensorWidth <= 0.0 && lens.SensorHeight <= 0.0) lens.PixelSize = 1.0;
    // The outcome shows in the size of the sensor, which the caller tests again with HasSensor.
    lens.CheckParametersConsistency(width, height, true);
    return lens;
}

}  // namespace

bool EstimateEquirectangularTransformation(ProjectionModel& model, const GVector3& offset, const Points& points,
                                           std::uint16_t flags, std::uint16_t coverageMode) {
    // The fit uses this lens, while model.Internal keeps the coverage it came with until the end,
    // because the error is measured by that one.
    const CamInternalParams lens = WithCoverage(model.Internal, coverageMode);
    const std::vector<Pair> picked = PickedAngles(points);
    const auto miss = [&](std::size_t i, const GPointDouble& seen, double) {
        const auto [longitude, latitude] = LongitudeAndLatitude(seen);
        // Longitudes meet again behind the viewer. The remainder lies between -pi and pi, so at
        // full coverage 3.1 against -3.1 misses by about 0.08 rather than 6.2.
        return Pair{std::remainder(longitude - picked[i][0] * lens.HorizontalCoverage, 2.0 * pi),
                    latitude + lens.VerticalOffset * 0.5 * pi - picked[i][1] * lens.VerticalCoverage};
    };
    // A panorama has no focal length to find. Keep::Focal leaves Scale out of the unknowns, and
    // also keeps Descend from rejecting the camera because its scale is 0.
    const auto camera = BestCamera({points, std::uint16_t(flags | Keep::Focal), miss},
                                   {.Pose = Shifted(model.External, offset)}, {{Matrix3x3(), MiddleOf(points)}});
    if (!camera) return false;

    double sum = 0.0;
    for (std::size_t i = 0; i < points.size(); ++i) {
        const auto [longitude, latitude] =
            LongitudeAndLatitude(camera->Pose.GetPointInCameraCoordinates(points[i]->Point));
        sum += SquareOf({std::sin(longitude / model.Internal.HorizontalCoverage - picked[i][0]),
                         std::sin(2.0 * (latitude / model.Internal.VerticalCoverage - picked[i][1]))});
    }
    model = {lens, camera->Pose, RootMeanSquare(sum, points.size(), 6)};
    return true;
}

bool EstimateFisheyeTransformation(ProjectionModel& model, const GVector3& offset, const Points& points, unsigned width,
                                   unsigned height, const GPointDouble& start, std::uint16_t flags) {
    CamInternalParams lens = WithSensor(model.Internal, width, height);
    if (!HasSensor(lens)) return false;
    const auto miss = [&](std::size_t i, const GPointDouble& seen, double scale) {
        // The x and y of the unit vector grow with the sine of the angle to the axis. A point 90
        // degrees to the side has x = 1, and at a scale of 0.5 with a centred principal point it
        // lands at u = 0.5 + 0.5 = 1, the edge of the image.
        const GVector3 onSensor = GVector3(seen).Normalized() * (scale * lens.SensorWidth);
        return Pair{0.5 + (onSensor.x + lens.PrincipalX) / lens.SensorWidth - points[i]->ImagePoint.x,
                    0.5 - (onSensor.y + lens.PrincipalY) / lens.SensorHeight - points[i]->ImagePoint.y};
    };
    constexpr double FillsTheWidth = 0.5;  // a view of 180 degrees does
    const bool hasFocal = flags & Keep::Focal || lens.FocalX > 0.0;
    // The scale is twice the focal length in widths of the sensor: 10 on a sensor of 40 gives 0.5.
    // After the search the same relation is used backwards, so both places must change together.
    const Camera present{Shifted(model.External, offset),
                         hasFocal ? 2.0 * lens.FocalX / lens.SensorWidth : FillsTheWidth};
    const auto camera = BestCamera({points, flags, miss, true}, present, {{Matrix3x3(), start}, FillsTheWidth});
    if (!camera) return false;

    double sum = 0.0;
    for (std::size_t i = 0; i < points.size(); ++i) {
        // The misses are fractions of the image, so its size turns them into pixels: 0.01 of a
        // width of 1000 is 10 pixels.
        const auto [u, v] = miss(i, camera->Pose.GetPointInCameraCoordinates(points[i]->Point), camera->Scale);
        sum += SquareOf({u * width, v * height});
    }
    if (!(flags & Keep::Focal)) {
        lens.FocalX = lens.FocalY = 0.5 * camera->Scale * lens.SensorWidth;
        lens.ForgetExtensionRadius();
    }
    model = {lens, camera->Pose, RootMeanSquare(sum, points.size(), 7)};
    return true;
}

// ---- The camera of a map

namespace {

using Estimate = KylTextureMap::Estimate;

// A kind of camera with the model fitted for it. The two are taken over together, since the same
// lens and pose mean something else under another projection.
struct Candidate {
    ProjectionType Type;
    ProjectionModel Model;
};

// The sum of the squared misses in pixels. The models' own errors have different units.
double ReprojectionError(const Candidate& candidate, const KylTexture& image, const Points& points) {
    constexpr double LongestFisheye = 0.8;  // its focal length, in widths of the sensor: beyond that it isn't one
    const CamInternalParams& lens = candidate.Model.Internal;
    const bool isPanorama = candidate.Type == ProjectionType::Equirectangular;
    const bool isPhotograph = candidate.Type == ProjectionType::Perspective;
    // Being infinite, this loses to any finite error. It has no effect on a fisheye that is the
    // only candidate, which is never measured.
    if (candidate.Type == ProjectionType::Fisheye && lens.FocalX > LongestFisheye * lens.SensorWidth) return Infinite;

    // A map made for this purpose does the projecting, so the candidates are compared by what a
    // map would show, and the caller's map stays as it is.
    KylTextureMap map;
    map.Projection = candidate.Type;
    map.SetInternalParams(lens);
    map.SetExternalParams(candidate.Model.External);
    double sum = 0.0;
    for (const KylTexRefPoint* const point : points) {
        double uv[2] = {};
        map.ProjectPtToImage(point->Point, uv, 0, isPhotograph);
        Pair miss = {uv[0] - point->ImagePoint.x, uv[1] - point->ImagePoint.y};
        // A u of 0.99 against 0.01 misses by 0.02 and not by 0.98. This also removes the whole
        // unit between a v counted from -1 to 0 and one counted from 0 to 1.
        if (isPanorama) miss = {std::remainder(miss[0], 1.0), std::remainder(miss[1], 1.0)};  // the image repeats
        sum += SquareOf({miss[0] * std::max(image.Width, 1u), miss[1] * std::max(image.Height, 1u)});
    }
    return sum;
}

// With several of these options set, the first in this order counts.
std::optional<ProjectionType> ForcedType(std::uint16_t options) {
    if (options & Estimate::Perspective) return ProjectionType::Perspective;
    if (options & Estimate::Fisheye) return ProjectionType::Fisheye;
    if (options & Estimate::Equirectangular) return ProjectionType::Equirectangular;
    return std::nullopt;
}

// The map's own camera when nothing is to be estimated; none when the points can't tell.
std::optional<Candidate> EstimateCamera(const KylTextureMap& map, std::uint16_t flags, std::uint16_t options) {
    const std::optional<ProjectionType> forced = ForcedType(options);
    // A kind is left out when another one is forced. A kept focal length also ties the search to
    // the projection that the map has already.
    const auto isTried = [&](ProjectionType type) {
        return forced.value_or(type) == type && (!(flags & Keep::Focal) || map.Projection == type);
    };
    const ProjectionModel own{map.GetInternalParams(), map.GetExternalParams()};
    if (!isTried(ProjectionType::Equirectangular) && !isTried(ProjectionType::Fisheye))
        return Candidate{forced.value_or(map.Projection), own};

    const Points points(map.GetRefPointTable().begin(), map.GetRefPointTable().end());
    Candidate panorama{ProjectionType::Equirectangular, own}, fisheye{ProjectionType::Fisheye, own};
    const bool hasPanorama =
        isTried(panorama.Type) && EstimateEquirectangularTransformation(panorama.Model, map.Offset, points, flags,
                                                                        options >> Estimate::CoverageShift);
    const bool hasFisheye =
        isTried(fisheye.Type) && EstimateFisheyeTransformation(fisheye.Model, map.Offset, points, map.Width, map.Height,
                                                               own.External.GetPosition() + map.Offset, flags);
    std::vector<Candidate> candidates;
    if (hasPanorama) candidates.push_back(panorama);
    if (hasFisheye) candidates.push_back(fisheye);
    // A photograph is only a rival to the other two: when neither of them could be fitted, it
    // isn't tried either.
    if (candidates.empty()) return std::nullopt;
    if (!forced && map.Projection == ProjectionType::Perspective && own.Internal.FocalX > 0.0 &&
        HasSensor(own.Internal)) {
        Candidate photograph{ProjectionType::Perspective, {own.Internal, Shifted(own.External, map.Offset)}};
        FitPhotograph(points, flags, photograph.Model.Internal, photograph.Model.External);
        candidates.push_back(photograph);
    }
    if (candidates.size() == 1) return candidates[0];
    // On a tie the earlier candidate stays: panorama, then fisheye, then photograph.
    return *std::ranges::min_element(candidates, {},
                                     [&](const Candidate& c) { return ReprojectionError(c, map, points); });
}

}  // namespace

int KylTextureMap::ComputeTransformation(GPointDouble& position, GVector3& direction, unsigned short flags,
                                         unsigned short options) {
    // Without points, or with everything kept, the camera is taken as it stands. Its lens is
    // checked and the matrix renewed; a lens that fails the check clears position, direction and
    // matrix.
    if (m_RefPoints.empty() || (flags & Keep::All) == Keep::All) {
        const bool needsNoFocal = Projection != ProjectionType::Perspective;
        if (const int fault = m_Internal.CheckParametersConsistency(Width, Height, needsNoFocal)) {
            position = {};
            direction = {};
            m_ProjectionMatrix = {};
            return fault;
        }
        m_ProjectionMatrix = m_External.GetProjectionMatrix();
    } else {
        const bool lacksSensor = m_Internal.SensorWidth == 0.0 && m_Internal.SensorHeight == 0.0;
        // A focal length has a meaning only beside the size of the sensor, so it can't be kept
        // when either is zero.
        if (flags & Keep::Focal && (lacksSensor || m_Internal.FocalX == 0.0)) return CameraResult::Inconsistent;
        const std::optional<Candidate> camera = EstimateCamera(*this, flags, options);
        // Up to here nothing in the map has changed, so a failed estimate leaves it as it was.
        if (!camera) return CameraResult::Missing;

        const CamExternalParams& found = camera->Model.External;
        Projection = camera->Type;
        SetInternalParams(camera->Model.Internal);
        SetExternalParams(
            {found.GetOrientation(), flags & Keep::Position ? m_External.GetPosition() : found.GetPosition() - Offset});
        // The estimated position has just lost the offset, and the points must follow into the
        // same frame. Offset is cleared last: earlier, the points would stay where they are, and
        // without it another call would shift them again.
        for (KylTexRefPoint* const point : m_RefPoints) point->Point = point->Point - Offset;
        Offset = {};
    }
    position = m_External.GetPosition();
    direction = -m_External.GetOrientation().Column(2);
    return CameraResult::Done;
}

}  // namespace kyl::Texture

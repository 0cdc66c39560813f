// Where a camera sees a point, for each kind of image. Points come in the frame of the image: z forwards, y down.
#include <algorithm>
#include <numbers>
#include <optional>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/texture/KylTextureMap.h"

namespace kyl::Texture {

using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;
using std::numbers::pi;

namespace {

using UV = std::array<double, 2>;

// The two fields are independent: a point outside can still have a place, and an orthographic
// image without area counts a point as inside but gives no place.
struct Image {
    std::optional<UV> Place;
    bool IsInside = false;
};

// A NaN fails both comparisons and so counts as outside.
bool IsWithin(double t, double margin = 0.0) { return t >= -margin && t <= 1.0 + margin; }
bool IsWithin(const UV& uv, double margin = 0.0) { return IsWithin(uv[0], margin) && IsWithin(uv[1], margin); }
Image At(const UV& uv) { return {uv, IsWithin(uv)}; }

double DepthOf(const GPointDouble& p) {
    // Keeps divisions by the depth finite. A depth next to zero becomes a tiny positive one
    // whatever its sign, while other negative depths stay as they are.
    return std::abs(p.z) < s_AbsoluteAccuracySquare ? s_AbsoluteAccuracySquare : p.z;
}

Image Perspective(const CamInternalParams& lens, const GPointDouble& p, bool distort) {
    const double z = DepthOf(p);
    // Points behind the camera are not refused: with focal length and sensor 1, (0.2, 0.1, -1)
    // lands mirrored at (0.3, 0.4), inside the image.
    UV uv = {p.x * lens.FocalX / (z * lens.SensorWidth) + 0.5, p.y * lens.FocalY / (z * lens.SensorHeight) + 0.5};
    // Far outside, the powers of the radius could fold a point back into the image: with K[1] =
    // -0.11 a point at 3 would shrink by 1 - 0.11 * 9 to 0.03. So beyond the margin it keeps its
    // unbent place.
    if (distort && IsWithin(uv, lens.GetExtensionRadius())) lens.DistortFromUV(uv[0], uv[1], uv[0], uv[1]);
    return At(uv);
}

Image Fisheye(const CamInternalParams& lens, const GPointDouble& p, bool distort) {
    const auto fromPrincipalPoint = [&](double u, double v) {
        return UV{lens.SensorWidth != 0.0 ? u + lens.PrincipalX / lens.SensorWidth : u,
                  lens.SensorHeight != 0.0 ? v - lens.PrincipalY / lens.SensorHeight : v};
    };
    // On the sensor, a point lies twice the focal length times the sine of its angle from the axis.
    const double z = DepthOf(p), scale = 2.0 * lens.FocalX / std::hypot(p.x, p.y, z);
    const UV ideal = {0.5 + scale * p.x / lens.SensorWidth, 0.5 - scale * p.y / lens.SensorHeight};
    if (!distort || !lens.HasDistortion()) return At(fromPrincipalPoint(ideal[0], ideal[1]));

    // The coefficients of a fisheye describe the whole lens, from where a pinhole of unit size shows the point.
    double x, y;
    lens.DistortLegacy(p.x / z, p.y / z, x, y);
    const UV bent = fromPrincipalPoint(x + 0.5, y + 0.5);
    if (IsWithin(ideal)) return At(bent);
    // From outside, the lens bends nothing into the image by more than it moves a corner.
    lens.DistortLegacy(0.5, 0.5, x, y);
    // For (0.4, 0, 1) with unit focal length and sensor and K[0] = 0.01, the ideal u is 1.24 and
    // the bent one 0.904. That is a move of 0.34, but the corner moves by 0.007 only, so the point
    // has no place.
    const bool isNear = std::hypot(bent[0] - ideal[0], bent[1] - ideal[1]) < std::hypot(x - 0.5, y - 0.5);
    return IsWithin(bent) && isNear ? At(bent) : Image();
}

Image Equirectangular(const CamInternalParams& lens, const GPointDouble& p, int branch) {
    const GVector3 n = GVector3(p).Normalized();
    // Another branch than 0 measures from the opposite direction, which moves the seam by half a
    // turn. A point at u = 0.25 on branch 0 then gets 1.25 on branch 1, so shapes across the seam
    // stay connected.
    const double longitude = branch == 0 ? std::atan2(n.y, n.x) : std::atan2(-n.y, -n.x);
    const double latitude = std::asin(std::clamp(-n.z, -1.0, 1.0)) + lens.VerticalOffset * 0.5 * pi;
    // The comparisons are negated so that a NaN is refused as well.
    if (!(std::abs(longitude) <= (s_AbsoluteAccuracy + lens.HorizontalCoverage) * pi) ||
        !(std::abs(latitude) <= (s_AbsoluteAccuracy + lens.VerticalCoverage) * 0.5 * pi)) {
        return {};
    }
    // Here v runs from -1 to 0, not from 0 to 1; the horizon is at -0.5 when there is no vertical
    // offset.
    return {UV{0.5 - (longitude / lens.HorizontalCoverage - branch * pi) / (2.0 * pi),
               latitude / (lens.VerticalCoverage * pi) - 0.5},
            true};
}

Image Orthographic(const CamInternalParams& lens, const GPointDouble& p) {
    if (lens.SensorWidth == 0.0 || lens.SensorHeight == 0.0) return {std::nullopt, true};
    return At({p.x / lens.SensorWidth + 0.5, p.y / lens.SensorHeight + 0.5});
}

Image Project(ProjectionType type, const CamInternalParams& lens, const GPointDouble& p, int branch, bool distort) {
    switch (type) {
        case ProjectionType::Perspective:
            return Perspective(lens, p, distort);
        case ProjectionType::Equirectangular:
            return Equirectangular(lens, p, branch);
        case ProjectionType::Orthographic:
            return Orthographic(lens, p);
        // A number from a file that names no type ends here too, and is treated as a fisheye.
        default:
            return Fisheye(lens, p, distort);
    }
}

}  // namespace

bool KylTextureMap::ProjectPtToImage(const GPointDouble& point, double* uv, signed char branch, bool distort) const {
    const Image image = Project(Projection, m_Internal, m_ProjectionMatrix * point, branch, distort);
    // A point outside still writes its place; uv stays untouched only if there is none, so callers
    // must not read it without a value of their own.
    if (uv && image.Place) std::ranges::copy(*image.Place, uv);
    return image.IsInside;
}

bool KylTextureMap::ProjectTriToImage(const Data::Primitive::Triangle* triangle, GPointDouble&) const {
    for (int i = 0; i < 3; ++i)
        if (!ProjectPtToImage(triangle->Corner(i), nullptr, 0, true)) return false;
    return true;
}

bool KylTextureMap::ProjectTriToImage(const Data::Primitive::Triangle* triangle, std::array<UV, 3>& uv) const {
    bool isWithinWidth = true;
    for (int i = 0; i < 3; ++i) {
        const Image image = Project(Projection, m_Internal, m_ProjectionMatrix * triangle->Corner(i), 0, true);
        uv[i] = image.Place.value_or(UV());
        // Only the width decides here; v may lie outside. A corner without a place gets (0, 0).
        isWithinWidth &= image.Place ? IsWithin(uv[i][0]) : image.IsInside;
    }
    if (Projection != ProjectionType::Equirectangular) return isWithinWidth;

    // A spread above 0.75 means that the triangle crosses the seam. Corners at 0.926, 0.125 and
    // 0.125 become 0.926, 1.125 and 1.125, so it no longer spans the whole image backwards.
    const auto [least, most] = std::minmax({uv[0][0], uv[1][0], uv[2][0]});
    if (most - least > 0.75) {
        for (UV& corner : uv)
            if (corner[0] <= 0.25) corner[0] += 1.0;
    }
    return true;
}

}  // namespace kyl::Texture

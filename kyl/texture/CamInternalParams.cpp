// The distortion follows the Brown-Conrady model: a rational radial part and a tangential one, around a centre of their
// own. Coordinates are divided by the focal length before, and multiplied by it afterwards.
#include "kyl/texture/CamInternalParams.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "kyl/math/Matrix3x3.h"

namespace kyl::Texture {

using Math::Utility::s_AbsoluteAccuracy;

namespace {

using Pair = std::array<double, 2>;

constexpr double SizeTolerance = 1e-5f;  // relative; sizes often come from files as floats

// The tolerance is relative, so it grows with the size. Dividing by 0 gives infinity or NaN, and
// both fail the comparison: nothing agrees with a b of 0.
bool Agree(double a, double b) { return std::abs(a / b - 1.0) <= SizeTolerance; }

// From texture coordinates to normalised ones, and through the model that is in use.
Pair DistortNormalised(const CamInternalParams& lens, double u, double v) {
    // u and v are those of a pinhole whose axis meets the middle of the image. The principal point
    // has no part here; ToTexture adds it after the distortion.
    double x = u - 0.5, y = v - 0.5;
    // Without both focal lengths, x and y stay offsets in texture coordinates. With a sensor of 36
    // by 24 and a focal length of 24, the corner (1, 1) becomes (0.75, 0.5).
    if (lens.FocalX != 0.0 && lens.FocalY != 0.0) {
        x *= lens.SensorWidth / lens.FocalX;
        y *= lens.SensorHeight / lens.FocalY;
    }
    Pair distorted;
    // Distort reads neither Affinity nor T[2], so the other model has to take over as soon as one
    // of them isn't exactly 0.
    if (lens.Affinity == 0.0 && lens.T[2] == 0.0) {
        lens.Distort(x, y, distorted[0], distorted[1]);
    } else {
        lens.DistortOPENCV17(x, y, distorted[0], distorted[1]);
    }
    return distorted;
}

Pair ToTexture(const CamInternalParams& lens, const Pair& normalised) {
    // PrincipalY counts upwards but v downwards, hence the minus: 1.2 on a sensor 24 high moves
    // the middle from 0.5 to 0.45. Callers must rule out a sensor size of 0 first.
    return {0.5 + (lens.PrincipalX + normalised[0] * lens.FocalX) / lens.SensorWidth,
            0.5 + (normalised[1] * lens.FocalY - lens.PrincipalY) / lens.SensorHeight};
}

double RadialFactor(const CamInternalParams& lens, double r2) {
    const double r4 = r2 * r2, r6 = r4 * r2, r8 = r4 * r4;
    return lens.ComputeRadialDistortion(r2, r4, r6, r8, r8 * r2, r6 * r6);
}

}  // namespace

// ---- Sensor and focal length

void CamInternalParams::FromIntrinsicMatrix(const Math::Algebra::Matrix3x3& matrix, unsigned width, unsigned height,
                                            double pixelSize) {
    PixelSize = pixelSize;
    SensorWidth = width * pixelSize;
    SensorHeight = height * pixelSize;
    // Both axes get one focal length, the mean of what the two scales give. On a sensor of 24 by
    // 18, scales of 1.5 and 2 both give 36.
    FocalX = FocalY = 0.5 * (SensorWidth * matrix.m[0][0] + SensorHeight * matrix.m[1][1]);
    // The reverse of ToTexture: a centre at 0.6 on a width of 24 lies 2.4 to the right of the
    // middle.
    PrincipalX = (matrix.m[0][2] - 0.5) * SensorWidth;
    PrincipalY = (0.5 - matrix.m[1][2]) * SensorHeight;
    Skew = SensorWidth * matrix.m[0][1];
    ForgetExtensionRadius();
}

int CamInternalParams::CheckParametersConsistency(unsigned width, unsigned height, bool force) {
    constexpr int Consistent = 0, Missing = 1, Inconsistent = 2;
    if (FocalX <= 0.0 && !force) return Missing;
    const bool hasWidth = SensorWidth > 0.0, hasHeight = SensorHeight > 0.0;
    if (PixelSize == 0.0) {
        // With both sides known, the check is whether the pixels are square: 24 by 18 on 4000 by
        // 3000 gives 0.006 both ways, while 24 by 17 is inconsistent.
        if (hasWidth && hasHeight) {
            if (height == 0) return Missing;
            return Agree(SensorWidth / width, std::max(s_AbsoluteAccuracy, SensorHeight / height)) ? Consistent
                                                                                                   : Inconsistent;
        }
        // At most one side is known here, and its pixel count is about to be a divisor.
        if (hasWidth ? width == 0 : !hasHeight || height == 0) return Missing;
        // A width of 24 over 4000 pixels gives 0.006, from which 3000 pixels get a height of 18
        // below.
        PixelSize = hasWidth ? SensorWidth / width : SensorHeight / height;
    }
    // The kept radius depends on the sides of the sensor but not on PixelSize, so it goes only
    // when a side is missing.
    if (!hasWidth || !hasHeight) ForgetExtensionRadius();
    if (hasWidth && !IsWidthConsistent(width)) return Inconsistent;
    if (!hasWidth) SensorWidth = width * PixelSize;
    // A width filled in just above stays, even if the height then doesn't fit.
    if (hasHeight && !IsHeightConsistent(height)) return Inconsistent;
    if (!hasHeight) SensorHeight = height * PixelSize;
    return Consistent;
}

bool CamInternalParams::IsWidthConsistent(unsigned width) const { return Agree(SensorWidth, width * PixelSize); }
bool CamInternalParams::IsHeightConsistent(unsigned height) const { return Agree(SensorHeight, height * PixelSize); }

// ---- Distortion

void CamInternalParams::ResetDistortion() {
    Aspect = 1.0;
    CentreX = CentreY = P1 = P2 = 0.0;
    K = {};
    Q = {};
    T = {};
    ForgetExtensionRadius();
}

bool CamInternalParams::HasDistortion() const {
    const auto any = [](std::span<const double> coefficients) {
        return std::ranges::any_of(coefficients, [](double c) { return std::abs(c) > s_AbsoluteAccuracy; });
    };
    return any(K) || any(Q) || any(T) || any(Pair{P1, P2});
}

double CamInternalParams::ComputeRadialDistortion(double r2, double r4, double r6, double r8, double r10,
                                                  double r12) const {
    // K[0] goes with no power of r: at the centre the factor is 1 + K[0], whatever the other
    // coefficients are.
    return (1.0 + K[0] + K[1] * r2 + K[2] * r4 + K[3] * r6 + K[4] * r8 + K[5] * r10 + K[6] * r12) /
           (1.0 + Q[0] * r2 + Q[1] * r4 + Q[2] * r6);
}

Pair CamInternalParams::ComputeTangentialDistortion(double x, double y, double r2, double r4, double r6,
                                                    double r8) const {
    const double factor = 1.0 + T[0] * r2 + T[1] * r4 + T[2] * r6 + T[3] * r8;
    return {(P2 * (2.0 * x * x + r2) + 2.0 * P1 * x * y) * factor,
            (P1 * (2.0 * y * y + r2) + 2.0 * P2 * x * y) * factor};
}

void CamInternalParams::Distort(double x, double y, double& distortedX, double& distortedY) const {
    const double dx = x - CentreX, dy = y - CentreY, r2 = dx * dx + dy * dy;
    const double radial = RadialFactor(*this, r2), factor = 1.0 + T[0] * r2 + T[1] * r2 * r2;
    // ComputeTangentialDistortion can't stand in for these terms: here x and y count from the
    // origin while r2 counts from the centre, and the factor multiplies the first term alone.
    distortedX = P2 * (2.0 * x * x + r2) * factor + 2.0 * P1 * x * y + radial * dx;
    distortedY = P1 * (2.0 * y * y + r2) * factor + 2.0 * P2 * x * y + radial * dy;
}

void CamInternalParams::DistortOPENCV17(double x, double y, double& distortedX, double& distortedY) const {
    const double dx = x - CentreX, dy = y - CentreY, r2 = dx * dx + dy * dy, r4 = r2 * r2;
    const double radial = RadialFactor(*this, r2);
    const Pair tangential = ComputeTangentialDistortion(dx, dy, r2, r4, r4 * r2, r4 * r4);
    // All terms count from the centre of distortion here, and Affinity and Skew move x alone.
    distortedX = tangential[0] + radial * dx + ComputeLinearDistortion(dx, dy);
    distortedY = tangential[1] + radial * dy;
}

void CamInternalParams::DistortLegacy(double x, double y, double& distortedX, double& distortedY) const {
    const double dx = x - CentreX, dy = y - CentreY, r2 = dx * dx + Aspect * dy * Aspect * dy, r = std::sqrt(r2);
    double radial = 0.0;
    // Horner's scheme, from K[6] down, gives K[0] + K[1] r + K[2] r² and so on. With K[0] = 0.5,
    // K[1] = 0.1 and r = 5 that is 1, so the factor becomes 2.
    for (auto k = K.rbegin(); k != K.rend(); ++k) radial = radial * r + *k;
    radial = r == 0.0 ? 1.0 : 1.0 + radial;
    // The centre is added back, so these results count from the origin, unlike those of the two
    // other models.
    distortedX = radial * dx + CentreX + 2.0 * P1 * dx * dy + P2 * (2.0 * dx * dx + r2);
    distortedY = radial * dy + CentreY + 2.0 * P2 * dx * dy + P1 * (2.0 * dy * dy + r2);
}

void CamInternalParams::DistortFromUV(double u, double v, double& distortedU, double& distortedV) const {
    const Pair normalised = DistortNormalised(*this, u, v);
    // ToTexture would divide by 0, so the result stays in normalised coordinates, moved by 0.5 and
    // without the principal point.
    if (SensorWidth == 0.0 || SensorHeight == 0.0) {
        distortedU = normalised[0] + 0.5;
        distortedV = normalised[1] + 0.5;
        return;
    }
    const Pair texture = ToTexture(*this, normalised);
    distortedU = texture[0] + Skew * PixelSize * normalised[1] / SensorWidth;
    distortedV = texture[1];
}

CamInternalParams CamInternalParams::GetInverseDistortion() const {
    CamInternalParams inverse = *this;
    // Flipping the signs leaves an error of about the square of the shift: with K[0] = 0.04 alone,
    // 1.04 times 0.96 is 0.9984 instead of 1.
    for (double& k : inverse.K) k = -k;
    inverse.P1 = -P1;
    inverse.P2 = -P2;
    inverse.ForgetExtensionRadius();
    return inverse;
}

double CamInternalParams::ComputeMaxExtensionRadius() const {
    const double smallest =
        std::min({std::abs(SensorWidth), std::abs(SensorHeight), std::abs(FocalX), std::abs(FocalY)});
    if (!HasDistortion() || smallest < s_AbsoluteAccuracy) return 0.0;
    double best = 0.0;
    // Step 0 tests the image's own corners. With K[0] = -0.19 alone, 0.61 from the middle shrinks
    // to 0.494 and stays inside, but 0.62 gives 0.502, so the answer is 0.11.
    for (int percent = 0; percent <= 34; ++percent) {
        const double extension = percent / 100.0, low = -extension, high = 1.0 + extension;
        for (const auto& [cornerU, cornerV] : {Pair{low, low}, {high, low}, {high, high}, {low, high}}) {
            const auto [u, v] = ToTexture(*this, DistortNormalised(*this, cornerU, cornerV));
            // Put as a negation so that NaN, which fails every comparison, ends the search as
            // well.
            if (!(u >= 0.0 && u <= 1.0 && v >= 0.0 && v <= 1.0)) return best;
            best = extension;
        }
    }
    return best;
}

double CamInternalParams::GetExtensionRadius() const {
    // Two threads may both find nothing kept and both compute; they get the same number, as it
    // depends only on the values of the lens.
    if (const double* const known = m_ExtensionRadius.Get()) return *known;
    const double radius = ComputeMaxExtensionRadius();
    m_ExtensionRadius.Keep(radius);
    return radius;
}

}  // namespace kyl::Texture

// The inside of a camera that took photographs: focal length, sensor, and how its lens bends the image.
//
// Three kinds of coordinates occur. Lengths on the sensor have any one unit, mostly millimetres. Normalised coordinates
// are x / z and y / z in the camera's frame. Texture coordinates run from 0 to 1 across the image, v downwards.
#pragma once

#include <array>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/platform/CachedValue.h"

namespace kyl::Texture {

class KylTextureMap;

struct CamInternalValues {
    double FocalX = 0.0, FocalY = 0.0;
    double SensorWidth = 0.0, SensorHeight = 0.0;
    double PixelSize = 0.0;
    double Aspect = 1.0;                        // the weight of y in the radius of the legacy model
    double Skew = 0.0, Affinity = 0.0;          // shifts of x, per unit of y and of x
    double PrincipalX = 0.0, PrincipalY = 0.0;  // where the axis meets the sensor: from its middle, y upwards

    // With r the distance from the centre of distortion, in normalised coordinates:
    double CentreX = 0.0, CentreY = 0.0;
    std::array<double, 7> K = {};  // the radial factor is 1 + K[0] + K[1] r² + K[2] r⁴ ...
    std::array<double, 3> Q = {};  // divided by 1 + Q[0] r² + Q[1] r⁴ ...
    double P1 = 0.0, P2 = 0.0;     // the tangential shift,
    std::array<double, 4> T = {};  // which is multiplied by 1 + T[0] r² + T[1] r⁴ ...

    // Of equirectangular images: their parts of 360 and of 180 degrees, and a shift of the latitude in quarter turns.
    double HorizontalCoverage = 1.0, VerticalCoverage = 1.0, VerticalOffset = 0.0;
    bool Flag = false;  // for the users of the model

    bool operator==(const CamInternalValues&) const = default;
};

// Threads may read it together.
class CamInternalParams : public CamInternalValues {
public:
    // The shift along the radius at some radii, by which old files describe a lens.
    struct DistortionLine {
        std::vector<std::array<double, 3>> Entries;  // radius and shift on the sensor, and a value that isn't used

        int LoadFromFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message);
        int SaveInFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const;
    };

    void Reset() { *this = {}; }
    void ResetDistortion();  // skew and affinity stay
    // From a matrix that takes normalised coordinates to texture coordinates, and the image's size in pixels.
    void FromIntrinsicMatrix(const Math::Algebra::Matrix3x3& matrix, unsigned width, unsigned height, double pixelSize);

    // Fills in what is missing of the sensor and pixel sizes, and answers whether they suit an image of that size: 0
    // yes, 1 too much is missing, 2 no. With "force", the focal length may be missing.
    int CheckParametersConsistency(unsigned width, unsigned height, bool force);
    bool IsWidthConsistent(unsigned width) const;
    bool IsHeightConsistent(unsigned height) const;

    // ---- Distortion: from where a pinhole would show a point to where the lens does
    bool HasDistortion() const;  // skew and affinity don't count
    void DistortFromUV(double u, double v, double& distortedU, double& distortedV) const;
    // The two models, in normalised coordinates; the results count from the centre of distortion. The second has all
    // coefficients, and is the one in use when Affinity or T[2] isn't 0.
    void Distort(double x, double y, double& distortedX, double& distortedY) const;
    void DistortOPENCV17(double x, double y, double& distortedX, double& distortedY) const;
    // That of old files and of fisheyes, in which K[i] goes with the i-th power of r.
    void DistortLegacy(double x, double y, double& distortedX, double& distortedY) const;
    CamInternalParams GetInverseDistortion() const;  // to the first order

    // The parts of the models, from the powers of r.
    double ComputeRadialDistortion(double r2, double r4, double r6, double r8, double r10, double r12) const;
    double ComputeRadialUndistortion(double r2, double r4, double r6, double r8, double r10, double r12) const {
        return 1.0 / ComputeRadialDistortion(r2, r4, r6, r8, r10, r12);
    }
    std::array<double, 2> ComputeTangentialDistortion(double x, double y, double r2, double r4, double r6,
                                                      double r8) const;
    double ComputeLinearDistortion(double x, double y) const { return x * Affinity + y * Skew; }

    // How far beyond the image, in texture coordinates, the lens still bends corners into it: at most 0.34. Farther out
    // the polynomials mean nothing.
    double ComputeMaxExtensionRadius() const;
    double GetExtensionRadius() const;                           // the same, kept until ForgetExtensionRadius
    void ForgetExtensionRadius() { m_ExtensionRadius.Reset(); }  // after writing to a value

    // ---- Streams (CamInternalParamsStream.cpp)
    // They return 0, and throw PrematureEOF or VersionError. Old records are converted to the present model.
    int LoadFromExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message);
    int SaveInExternalFile(IO::ReadWrite& stream, General::Thermometer* progress, char* message) const;
    // Samples the legacy model along x. A count of -1 takes that of the map's reference points, or else 7 or 11.
    DistortionLine GetDistortionTable(const KylTextureMap& map, int count) const;
    // Takes the coefficients as those of the legacy model, and converts them. The table only repeats what they say.
    void ComputeDistortionFromTable(const DistortionLine& line, double aspect);

private:
    CachedValue<double> m_ExtensionRadius;
};

}  // namespace kyl::Texture

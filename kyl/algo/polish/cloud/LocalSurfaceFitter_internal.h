// Fits a plane or a height polynomial to the neighbours of one centre after another, and counts the outcomes.
#pragma once

#include <cstdint>
#include <span>
#include <variant>

#include "kyl/algo/approximation/PolynomialSurface.h"
#include "kyl/algo/polish/cloud/ImproveCloud.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Polish::Details {

class LocalSurfaceFitter {
public:
    using Neighbours = Partition::Octree3D::RadiusResultSet;  // in world coordinates
    using UVPlane = Approximation::UVPlane;

    // The normals are those of all points. They and the settings must outlive the fitter.
    LocalSurfaceFitter(std::span<const GVector3> normals, const ImproveCloud_details::Input& settings)
        : m_Normals(normals), m_Settings(settings) {}

    // The mode is an ImproveCloud_details::Fit; a plane is that of the frame. A negative squared radius stands for that
    // of the search. False when the points determine no surface.
    bool Fit(std::uint8_t mode, const UVPlane& frame, const GVector3& centerNormal, const Neighbours& neighbours,
             double fitRadius2 = -1.0);
    double NormalDispersion(const GVector3& centerNormal, const Neighbours& neighbours) const;  // within FitRadius2

    // On the surface of the last fit, which must have succeeded.
    double Curvature(const GPointDouble& p) const;  // the Laplacian of its heights
    GPointDouble Project(const GPointDouble& p) const;

    double FitRadius2 = 0.0;  // the square of the radius of the last fit
    std::uint64_t FitCount = 0, PlaneCount = 0, Degree3Count = 0, Degree5Count = 0, Degree7Count = 0,
                  FailedFitCount = 0;

private:
    template <int Degree>
    using Surface = Approximation::PolynomialSurface<Degree, 1>;

    void Shrink(double leastRatio, double dispersionLimit, const GVector3& centerNormal, const Neighbours& neighbours);
    template <int Degree>
    bool FitPolynomial(const UVPlane& frame, const Neighbours& neighbours, std::uint64_t& successes);

    std::span<const GVector3> m_Normals;
    const ImproveCloud_details::Input& m_Settings;
    std::variant<Surface<1>, Surface<3>, Surface<5>, Surface<7>> m_Surface;  // the first for a plane
};

}  // namespace kyl::Algo::Polish::Details

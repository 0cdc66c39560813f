// How much the normals around a centre differ tells how much the surface bends there, and so which degree it takes, or
// how small a piece of it a low degree can follow.
#include "kyl/algo/polish/cloud/LocalSurfaceFitter_internal.h"

#include <algorithm>

#include "kyl/algo/approximation/PolynomialFitCalulator.h"

namespace kyl::Algo::Polish::Details {
namespace {

using Mode = ImproveCloud_details::Fit;
using Partition::Octree3D::KNNResult;

}  // namespace

// Normals at right angles count (1 - 0) / 2 = 0.5 and opposite ones 1, so a neighbour whose normal
// points to the other side raises the result most.
double LocalSurfaceFitter::NormalDispersion(const GVector3& centerNormal, const Neighbours& neighbours) const {
    double sum = 0.0, count = 0.0;
    for (const KNNResult& neighbour : neighbours.Results) {
        if (neighbour.SquareDistance > FitRadius2) continue;
        sum += (1.0 - Dot(m_Normals[neighbour.Index], centerNormal)) / 2.0;
        ++count;
    }
    // Without a neighbour in the radius, 0 / 0 would be no number and fail every comparison with a
    // limit. With the default limits, 0 ends the shrinking and passes for flat.
    return count == 0.0 ? 0.0 : sum / count;
}

// Each round measures only the points still within FitRadius2. With a squared search radius of 100
// and a ratio of 0.1 it may go 50, 25, 12.5, 6.25, so the last halving can end below the least
// value of 10.
void LocalSurfaceFitter::Shrink(double leastRatio, double dispersionLimit, const GVector3& centerNormal,
                                const Neighbours& neighbours) {
    // A negative ratio counts as 0. Otherwise the loop might not end at radius 0, where duplicates
    // of the centre can keep the dispersion up.
    const double least = std::max(0.0, leastRatio * neighbours.SquareRadius);
    while (FitRadius2 > least && NormalDispersion(centerNormal, neighbours) > dispersionLimit) FitRadius2 /= 2.0;
}

template <int Degree>
bool LocalSurfaceFitter::FitPolynomial(const UVPlane& frame, const Neighbours& neighbours, std::uint64_t& successes) {
    Approximation::PolynomialFitCalulator<Degree, 1> fit(frame);
    std::size_t count = 0;
    for (const KNNResult& neighbour : neighbours.Results) {
        if (neighbour.SquareDistance > FitRadius2) continue;
        fit.AddPoint(neighbour.Point, 1.0);
        ++count;
    }
    // With too few points, rounding alone would decide whether there seems to be a solution.
    const Surface<Degree> surface = count < fit.Count ? Surface<Degree>() : fit.GetSurface();
    // A failed fit replaces the surface too, so the last good one is gone afterwards.
    m_Surface = surface;
    ++(surface.m_IsValid ? successes : FailedFitCount);
    return surface.m_IsValid;
}

bool LocalSurfaceFitter::Fit(std::uint8_t mode, const UVPlane& frame, const GVector3& centerNormal,
                             const Neighbours& neighbours, double fitRadius2) {
    // Has to come before the shrinking, which starts from this value, while its lower limit stays
    // a part of the squared search radius.
    FitRadius2 = fitRadius2 < 0.0 ? neighbours.SquareRadius : fitRadius2;
    ++FitCount;
    if (mode == Mode::ShrunkPlaneOrCubic)
        Shrink(m_Settings.MinFitRadiusRatio4, m_Settings.HalvingDispersionLimit4, centerNormal, neighbours);
    if (mode == Mode::ShrunkByDispersion)
        Shrink(m_Settings.MinFitRadiusRatio5, m_Settings.HalvingDispersionLimit5, centerNormal, neighbours);

    if (mode == Mode::ByDispersion || mode == Mode::ShrunkPlaneOrCubic || mode == Mode::ShrunkByDispersion) {
        // Measured after any shrinking, so it describes just the points that will be fitted. In
        // mode 3 with the default limits, 0.03 gives degree 3, 0.08 degree 5 and 0.2 degree 7.
        const double dispersion = NormalDispersion(centerNormal, neighbours);
        if (dispersion < m_Settings.PlaneDispersionLimit) {
            // The frame itself is the plane, so this solves nothing and can't fail for lack of
            // points.
            m_Surface = Surface<1>(frame, {});
            ++PlaneCount;
            return true;
        }
        if (mode == Mode::ShrunkPlaneOrCubic || dispersion < m_Settings.Degree3DispersionLimit)
            mode = Mode::Degree3;
        else
            mode = dispersion < m_Settings.Degree5DispersionLimit ? Mode::Degree5 : Mode::Degree7;
    }

    switch (mode) {
        case Mode::Degree3:
            return FitPolynomial<3>(frame, neighbours, Degree3Count);
        case Mode::Degree5:
            return FitPolynomial<5>(frame, neighbours, Degree5Count);
        case Mode::Degree7:
            return FitPolynomial<7>(frame, neighbours, Degree7Count);
        default:
            ++FailedFitCount;
            return false;
    }
}

double LocalSurfaceFitter::Curvature(const GPointDouble& p) const {
    return std::visit([&](const auto& surface) { return surface.GetCurvatureToSurface(p); }, m_Surface);
}

GPointDouble LocalSurfaceFitter::Project(const GPointDouble& p) const {
    return std::visit([&](const auto& surface) { return surface.ProjectOnSurface(p); }, m_Surface);
}

}  // namespace kyl::Algo::Polish::Details

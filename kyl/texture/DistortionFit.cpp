// Fits the distortion of a lens to pairs of image points by the Levenberg-Marquardt algorithm. The result is kept only
// if the distances have become smaller. A lens of the older model is converted by fitting the present one to a grid of
// its points.
#include "kyl/texture/DistortionFit.h"

#include <cmath>
#include <span>

#include "kyl/math/solver/LevenbergMarquardt.h"
#include "kyl/texture/KylTextureMap.h"

namespace kyl::Texture {
namespace {

// What can be fitted; a fit takes the first few.
constexpr std::size_t RadialOnly = 2, All = 7;

// The order matters: a fit of n unknowns takes the first n, so K[1] and K[2] must stay in front
// for RadialOnly. The pointers lead into the given lens and must not outlive it.
std::array<double*, All> UnknownsOf(CamInternalParams& lens) {
    return {&lens.K[1], &lens.K[2], &lens.K[3], &lens.P1, &lens.P2, &lens.CentreX, &lens.CentreY};
}

// Sets as many unknowns as there are values and leaves the others as they are; an empty span
// changes none. The coefficients are written through pointers, past the lens's own methods, so the
// extension radius has to be forgotten here.
void Assign(std::span<const double> values, CamInternalParams& lens) {
    const auto unknowns = UnknownsOf(lens);
    for (std::size_t i = 0; i < values.size(); ++i) *unknowns[i] = values[i];
    lens.ForgetExtensionRadius();
}

class Fit {
public:
    Fit(const std::vector<distoUV>& table, const CamInternalParams& lens) : m_Table(table) {
        // The trial lens takes over only the focal length and the sensor. Distortion and centre of
        // the given lens don't come along: they enter solely through the values passed to
        // Evaluate.
        m_Trial.FocalX = m_Trial.FocalY = lens.FocalX;
        m_Trial.SensorWidth = lens.SensorWidth;
        m_Trial.SensorHeight = lens.SensorHeight;
    }

    // Along u and v apart: the squares add up to those of the distances, but these have a crease at 0.
    void Evaluate(std::span<const double> values, std::span<double> misses) {
        Assign(values, m_Trial);
        for (std::size_t i = 0; i < m_Table.size(); ++i) {
            double u, v;
            m_Trial.DistortFromUV(m_Table[i].U, m_Table[i].V, u, v);
            misses[2 * i] = u - m_Table[i].TargetU;
            misses[2 * i + 1] = v - m_Table[i].TargetV;
        }
    }

    // The solver lowers the sum of squares, but a fit is judged by this plain sum. One can fall
    // while the other rises, as when a single far point is brought closer at the cost of many near
    // ones.
    double SumOfDistances(std::span<const double> values) {
        std::vector<double> misses(2 * m_Table.size());
        Evaluate(values, misses);
        double sum = 0.0;
        for (std::size_t i = 0; i < misses.size(); i += 2) sum += std::hypot(misses[i], misses[i + 1]);
        return sum;
    }

private:
    // Only a reference, so the table must outlive the fit.
    const std::vector<distoUV>& m_Table;
    CamInternalParams m_Trial;
};

bool Improve(const std::vector<distoUV>& table, CamInternalParams& lens, std::size_t unknownCount, double stepBound) {
    // Each sample yields two misses, so seven unknowns are fitted to at least 14 equations.
    if (table.size() < unknownCount) return false;
    std::vector<double> values(unknownCount);
    const auto unknowns = UnknownsOf(lens);
    for (std::size_t i = 0; i < unknownCount; ++i) {
        // The centre always starts from the lens. The coefficients do so only if the lens has a
        // distortion, and otherwise start at 0.
        const bool isCenter = unknowns[i] == &lens.CentreX || unknowns[i] == &lens.CentreY;
        if (isCenter || lens.HasDistortion()) values[i] = *unknowns[i];
    }

    Fit fit(table, lens);
    const double before = fit.SumOfDistances(values);
    Math::LevenbergMarquardt::Minimize(values, 2 * table.size(), std::bind_front(&Fit::Evaluate, &fit),
                                       {.Tolerance = 1e-18, .Epsilon = 1e-18, .StepBound = stepBound});
    // Written as a negation so that a sum that is not a number also counts as a failure. Until
    // here only the local values have changed, and the caller's lens is untouched.
    if (!(fit.SumOfDistances(values) < before)) return false;
    Assign(values, lens);
    return true;
}

}  // namespace

bool ComputeDistortionFromUVTable(const std::vector<distoUV>& table, CamInternalParams& lens) {
    return Improve(table, lens, All, 1.0);
}

bool ComputeDistortionFromUVTableLite(const std::vector<distoUV>& table, CamInternalParams& lens) {
    return Improve(table, lens, RadialOnly, 0.001);
}

double ComputeDistortionFromUVTable(const std::vector<KylTexRefPoint*>& points, CamInternalParams& lens,
                                    const CamExternalParams& pose) {
    // This must come before the map copies the lens, for the map is to show where the points fall
    // without distortion.
    if (lens.HasDistortion()) lens.ResetDistortion();
    KylTextureMap map;
    map.SetInternalParams(lens);
    map.SetExternalParams(pose);
    std::vector<distoUV> table;
    for (const KylTexRefPoint* const point : points) {
        // Whether the point falls into the image is ignored, so points beyond its edge take part
        // in the fit too.
        double uv[2] = {};
        map.ProjectPtToImage(point->Point, uv, 0, true);
        table.push_back({uv[0], uv[1], point->ImagePoint.x, point->ImagePoint.y});
    }
    // With no values assigned, the sum is that of the trial lens as it was constructed, with the
    // focal length and sensor alone.
    if (table.size() < 4 || !Improve(table, lens, RadialOnly, 1.0)) return Fit(table, lens).SumOfDistances({});
    lens.P1 = lens.P2 = 0.0;
    return Fit(table, lens).SumOfDistances(std::array{lens.K[1], lens.K[2]});
}

CamInternalParams UpdateInternalParameterModel(const CamInternalParams& legacy, int steps) {
    CamInternalParams lens = legacy;
    lens.ResetDistortion();
    // Keeps the divisions below from a width near 0 and from zero steps. The negation also catches
    // a width that is not a number.
    if (!(std::abs(legacy.SensorWidth) >= Math::Utility::s_AbsoluteAccuracy) || steps < 1) return lens;

    // The principal point goes from sensor units to texture coordinates, with v against the
    // direction of PrincipalY. On a sensor of 36 by 24, a principal point of (3.6, 2.4) gives the
    // centre (0.6, 0.4).
    const double centerU = 0.5 + legacy.PrincipalX / legacy.SensorWidth;
    const double centerV = 0.5 - legacy.PrincipalY / legacy.SensorHeight;
    std::vector<distoUV> table;
    // Both edges are included, which makes (steps + 1) squared samples. One step gives 4, fewer
    // than the seven that the fit asks for, and the lens is then returned without distortion; two
    // steps give 9.
    for (int row = 0; row <= steps; ++row) {
        for (int column = 0; column <= steps; ++column) {
            const double u = double(column) / steps, v = double(row) / steps;
            double x, y;
            // The legacy model works on offsets from the centre, so the centre is taken off before
            // and added again after.
            legacy.DistortLegacy(u - centerU, v - centerV, x, y);
            table.push_back({u, v, x + centerU, y + centerV});
        }
    }
    ComputeDistortionFromUVTable(table, lens);
    return lens;
}

}  // namespace kyl::Texture

#include "kyl/texture/CameraFit_internal.h"

#include "kyl/texture/KylTextureMap.h"

namespace kyl::Texture {

// The minimiser takes its steps, also those for derivatives, relative to the parameters: they would vanish near 0, and
// span metres at map coordinates. So each parameter starts at 1, and counts in units of its unknown.
void FitUnknowns(const std::vector<Unknown>& unknowns, std::size_t pointCount, const Misses& evaluate,
                 const Math::LevenbergMarquardt::Control& control) {
    std::vector<double> starts, parameters(unknowns.size(), 1.0);
    for (const Unknown& unknown : unknowns) starts.push_back(*unknown.Value);
    const auto assign = [&](std::span<const double> values) {
        for (std::size_t i = 0; i < unknowns.size(); ++i)
            *unknowns[i].Value = values[i] == 1.0 ? starts[i] : starts[i] + (values[i] - 1.0) * unknowns[i].Unit;
    };
    const auto residuals = [&](std::span<const double> values, std::span<double> misses) {
        assign(values);
        evaluate(misses);
    };
    Math::LevenbergMarquardt::Minimize(parameters, 2 * pointCount, residuals, control);
    assign(parameters);
}

MovablePose::MovablePose(const CamExternalParams& start, const std::vector<KylTexRefPoint*>& points) : m_Start(start) {
    for (const KylTexRefPoint* const point : points)
        m_Reach += (point->Point - start.GetPosition()).Length() / double(points.size());
}

void MovablePose::AddPosition(std::vector<Unknown>& unknowns) {
    for (std::size_t i = 0; i < 3; ++i) unknowns.push_back({&m_Shift[i], m_Reach});
}

void MovablePose::AddOrientation(std::vector<Unknown>& unknowns) {
    for (std::size_t i = 0; i < 3; ++i) unknowns.push_back({&m_Angles[i], 1.0});
}

Matrix3x3 MovablePose::Orientation() const {
    Matrix3x3 turn;
    turn.InitRot(m_Angles.x, m_Angles.y, m_Angles.z, Matrix3x3::AngleUnit::Radians, Matrix3x3::AngleOrder::XYZ);
    return turn * m_Start.GetOrientation();
}

}  // namespace kyl::Texture

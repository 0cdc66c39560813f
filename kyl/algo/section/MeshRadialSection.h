// Cuts a mesh by half-planes through one axis, at equally spaced angles. Polylines end where the axis pierces the mesh,
// and those of a solid nowhere else. Edges on the axis belong to no half-plane. A face that lies in one gives its rim;
// where it is a step, the outline of the solid at smaller angles is given. Polylines come as GradientLines gives them.
#pragma once

#include <cstdint>
#include <numbers>
#include <optional>
#include <vector>

#include "kyl/algo/section/ChainingMode.h"
#include "kyl/algo/section/InterfaceForGradLines.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/math/Tolerances.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Section {

struct MeshRadialSection {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const GPointDouble& FirstPointOnAxis;
        const GPointDouble& SecondPointOnAxis;  // angles turn anticlockwise, seen from here
        // Without it, or if it lies on the axis, angle 0 is what the shortest turn of the axis onto z takes to x.
        std::optional<GPointDouble> PointOnTheFirstPlane = {};
        std::uint32_t NumberOfSections = 1;
        // That of the last half-plane. A full turn is shared evenly instead, and doesn't repeat the first one.
        Unit::Radian MaxAngle = {2.0 * std::numbers::pi};
        double OffsetDistance = 0.0;      // of the chaining
        std::uint32_t MinClosedLine = 0;  // polylines with fewer points are dropped
        std::uint32_t MinOpenedLine = 0;
        ChainingMode Mode = ChainingMode::NoChaining;
        // Of the angles in radians, and the distance at which points become one. The default is the global one, and
        // finer in a small mesh.
        std::optional<double> AbsoluteAccuracy = {};
        Thermometer* Thermo = nullptr;
    };
    struct Output {
        std::vector<Multiline> Multilines;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidNumberOfSections = 2,  // 0
        InvalidMaxAngle = 3,          // below 0
        InvalidAccuracy = 4,          // 0 or less
        NoSection = 5,                // no polyline; also when the two points give no axis
        UnexpectedError = 6,          // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

// The angle about an axis, from 0 to the period.
class GradientRadial final : public InterfaceForGradLines {
public:
    static constexpr double Period = 2.0 * std::numbers::pi;

    // The rigid motion that takes the axis to the z axis, and angle 0 to the side of positive x.
    // What is nearer to the axis than the accuracy lies on it.
    explicit GradientRadial(const Matrix3x4& toAxisFrame, double accuracy = Math::Utility::s_AbsoluteAccuracy)
        : m_ToAxisFrame(toAxisFrame), m_Accuracy(accuracy) {}

    double Value(const MeshVertex& vertex, const GradEdgePoint*) const override;
    double AdjustToReference(double value, double reference) const override;
    bool CrossingInTriangle(const Triangle* triangle, GPointDouble& crossing) const override;  // with the axis
    bool IsSingularAt(const GPointDouble& p) const override;
    std::optional<std::pair<GPointDouble, GVector3>> PlaneOf(double value) const override;
    double ReferenceValue(const MeshVertex&) const override { return 0.0; }

private:
    Matrix3x4 m_ToAxisFrame;
    double m_Accuracy;
};

}  // namespace kyl::Algo::Section

// Cuts a mesh by cylinders around one axis, of equally spaced radii. The polylines come as GradientLines gives them.
// Large triangles, as in meshes from CAD, get as many points inside as a round line needs: it is off by at most a
// thousandth of the radius or so.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/algo/section/ChainingMode.h"
#include "kyl/algo/section/InterfaceForGradLines.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Section {

struct MeshCylindricSection {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const GPointDouble& FirstPointOnAxis;
        const GPointDouble& SecondPointOnAxis;
        GPointDouble PointOnTheCylinder;  // the first one
        std::uint32_t NumberOfSections = 1;
        double DistanceBetweenCylinders = 0.0;  // negative: they follow inwards
        double OffsetDistance = 0.0;            // of the chaining
        std::uint32_t MinClosedLine = 0;        // polylines with fewer points are dropped
        std::uint32_t MinOpenedLine = 0;
        ChainingMode Mode = ChainingMode::NoChaining;
        std::optional<double> AbsoluteAccuracy = {};  // of the radii; without one, as that of MeshPlaneSection
        Thermometer* Thermo = nullptr;
    };
    struct Output {
        std::vector<Multiline> Multilines;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // also when no polyline is left
        EmptyMesh = 1,
        InvalidNumberOfSections = 2,  // 0
        InvalidDistance = 3,          // 0, for more than one section
        InvalidAccuracy = 4,          // 0 or less
        NoSection = 6,                // all cylinders miss the mesh; or an error, or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

// The distance from the endless line through two points.
class GradientCylindric final : public InterfaceForGradLines {
public:
    GradientCylindric(const GPointDouble& first, const GPointDouble& second) : m_First(first), m_Second(second) {}
    double Value(const MeshVertex& vertex, const GradEdgePoint*) const override;

private:
    GPointDouble m_First, m_Second;
};

}  // namespace kyl::Algo::Section

// Cuts a mesh by parallel, equally spaced planes.
//
//     const auto [output, code] = MeshPlaneSection::Compute(
//         {.Mesh = mesh, .Normal = GVector3::ZDir, .PointOnTheFirstPlane = origin, .DistanceBetweenPlanes = 0.5});
//
// The polylines come plane after plane, and carry the unit normal. Vertices within the absolute accuracy of a plane, or
// in a small mesh within a millionth of its size, lie on it. So do those that a file of floats may have moved from it:
// by two steps of a float at the given point, but at most a millionth of the mesh's size. A face that lies in a plane
// gives its rim, and an edge itself, as the ridge of a roof. Of solids, the pieces of the mesh without free edges, all
// other polylines are closed: where a face is a step between lower and higher ground, the outline of the solid below it
// is given, and not the foot of what rises from there. The floor of a pocket has higher ground all around: it is no
// step, and gives its rim.
//
// The first polyline runs along (normal of the surface) x (normal of the planes), and each of the others is aligned
// with the one before it: so how it runs doesn't tell an outline from a hole.
//
// A single plane through a mesh that has its search octree costs only the triangles near it. Then every polyline runs
// as the first does, and OffsetDistance, AbsoluteAccuracy and Thermo aren't used. That is the way to areas, since
// outlines then run clockwise around the normal, and holes the other way:
//
//     solid.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
//     const auto [cut, code] = MeshPlaneSection::Compute(
//         {.Mesh = solid, .Normal = normal, .PointOnTheFirstPlane = place, .NumberOfParallelPlanes = 1});
//     double area = 0.0;
//     for (const Multiline& line : cut.Multilines) {
//         const auto part = MultilineArea::Compute({.Multiline = line, .ProjectionDirection = normal}).Output;
//         area += part.NegativeArea - part.PositiveArea;
//     }
//
// Polylines have a point on each edge that they cross, and the time grows with these points: a plane through thousands
// of slivers takes longer than one through even triangles.
//
// The mesh is only read: several threads may cut it at once.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/algo/section/ChainingMode.h"
#include "kyl/algo/section/InterfaceForGradLines.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Section {

struct MeshPlaneSection {
    static constexpr std::uint32_t AllPlanes = 0xFFFFFFFF;  // that meet the mesh, also those before the first

    struct Input {
        const Data::Surface::Mesh& Mesh;
        const GVector3& Normal;  // of any length; the planes follow one another along it
        const GPointDouble& PointOnTheFirstPlane;
        std::uint32_t NumberOfParallelPlanes = AllPlanes;  // at most 100,000 are cut
        double DistanceBetweenPlanes = 0.0;                // 0: the first plane alone
        double OffsetDistance = 0.0;                       // of the chaining
        std::uint32_t MinPointsInExtractedLine = 0;        // shorter polylines are dropped
        ChainingMode Mode = ChainingMode::NoChaining;
        // Points so near become one. The default is finer in a small mesh.
        double AbsoluteAccuracy = Math::Utility::s_AbsoluteAccuracy;
        Thermometer* Thermo = nullptr;
    };
    struct Output {
        std::vector<Multiline> Multilines;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // also when no polyline is left
        EmptyMesh = 1,
        InvalidNormal = 2,
        InvalidNumberOfPlanes = 3,  // 0
        InvalidDistance = 4,        // below 0
        InvalidAccuracy = 5,        // 0 or less
        NoSection = 6,              // all planes miss the mesh, or it is flat and parallel to them
        UnexpectedError = 7,        // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

// The height along a unit normal. Vertices within a tolerance of a plane have its height: of the one through a point,
// or of a family that begins there.
class GradientPlan final : public InterfaceForGradLines {
public:
    explicit GradientPlan(const GVector3& normal, const GPointDouble& pointOnTheFirstPlane = {},
                          double distanceBetweenPlanes = 0.0, double tolerance = 0.0)
        : m_Normal(normal),
          m_First(Dot(normal, GVector3(pointOnTheFirstPlane))),
          m_Step(distanceBetweenPlanes),
          m_Tolerance(tolerance) {}

    double Value(const MeshVertex& vertex, const GradEdgePoint*) const override;
    bool IsWellOriented(const GPointDouble& from, const GPointDouble& to, const Triangle* triangle) const override;
    const GVector3* GetDirection() const override { return &m_Normal; }
    std::optional<std::pair<GPointDouble, GVector3>> PlaneOf(double value) const override {
        return std::pair(GPointDouble(value * m_Normal), m_Normal);
    }

private:
    GVector3 m_Normal;
    double m_First, m_Step, m_Tolerance;
};

}  // namespace kyl::Algo::Section

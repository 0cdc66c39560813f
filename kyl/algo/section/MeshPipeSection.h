// Cuts a mesh by a pipe around centre lines: where the surface is as far from the nearest of them as a given point is.
// The pipe is round at its ends. Large triangles get points inside, as with MeshCylindricSection. So the lines get
// points on each sliver where thousands meet in a vertex, and the time grows with these points. Where another centre
// line comes nearer, the pipe has a crease, and lines cut its corner off by up to a fiftieth of the radius.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/algo/section/ChainingMode.h"
#include "kyl/algo/section/InterfaceForGradLines.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/platform/Result.h"

namespace kyl::Partition::Segment {
class VoxBaseSegment3D;
}

namespace kyl::Algo::Section {

struct MeshPipeSection {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const std::vector<Multiline>& CenterLines;
        const GPointDouble& ReferencePoint;  // on the pipe
        std::uint32_t MinClosedLine = 0;     // polylines with fewer points are dropped
        std::uint32_t MinOpenedLine = 0;
        ChainingMode Mode = ChainingMode::NoChaining;
        Thermometer* Thermo = nullptr;
    };
    struct Output {
        std::vector<Multiline> Multilines;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // also when no polyline is left
        EmptyMesh = 1,
        EmptyCenterLines = 2,  // they have no segment
        NoSection = 3,         // the pipe misses the mesh
        UnexpectedError = 4,   // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

// The distance from the nearest of some segments, which are borrowed.
class GradientPipe final : public InterfaceForGradLines {
public:
    explicit GradientPipe(const Partition::Segment::VoxBaseSegment3D& segments) : m_Segments(segments) {}
    double Value(const MeshVertex& vertex, const GradEdgePoint*) const override;

private:
    const Partition::Segment::VoxBaseSegment3D& m_Segments;
};

}  // namespace kyl::Algo::Section

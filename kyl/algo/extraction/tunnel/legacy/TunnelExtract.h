// GCloud::TunnelExtract: a mesh of a tunnel's lining, and the cloud split by it. It is older than TunnelExtractor, and
// finds the wall in the same slices.
//
//     GCloud lining, others;
//     GPolyhedron mesh;
//     scan.TunnelExtract(axis, 0.25, 3, 0, MeshingStrategy::RefinedMesh, &lining, &others, mesh, nullptr);
//
// The wall beyond the ends of the axis isn't meshed, and counts among the others: see AlgoUnroll::ExtendAxis.
//
// Lengths are metres. The step lies between the rings of the coarse mesh, and about between their vertices. The passes
// flip its edges for better triangles; 0 leaves them. The mesh faces away from the axis. All its holes are filled but
// the largest, so one end of the tunnel may be closed.
//
// The split distance is the side of the smallest leaf of the cloud's octree, which is built if it is missing: in a
// large scan, some four times the spacing of the points. Or, if that is more, how far the rings lie from the arcs that
// they stand for. Lining is what lies so near to the coarse mesh. With TunnelOption::SplitByVoxels it is what lies
// within about five times as much and runs along the wall, be it rough rock or a cable; the octree then keeps normals,
// and a CoarseMesh iS3_Normals. So in a thin scan, pipes near the wall go with it: split by distance to be rid of them.
//
// The result is Failed when the axis is at most half a step long, no wall is found, or the split or the final meshing
// fails, as it does for an unknown strategy.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "kyl/algo/extraction/tunnel/legacy/ExtractSlice.h"
#include "kyl/algo/extraction/tunnel/TunnelSlicer.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {

enum class MeshingStrategy : std::uint16_t {
    CoarseMesh = 0,        // through the rings
    RefinedMesh = 1,       // that, smoothed and pulled onto the cloud
    InterpolatedMesh = 2,  // and refined where it bends, down to a fifth of the step
};

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal

namespace kyl::Algo::TunnelExtractor_V1 {

// The stages. Those up to the slices are told in TunnelSlicer.h.
class ExtractTunnel : Extraction::TunnelExtractorInternal::TunnelSlicer {
public:
    static constexpr double NoCuttingPosition = -1.0;
    static constexpr double NoWall = -2.0;

    ExtractTunnel(GCloud& cloud, const Multiline& neutralAxis, double step, bool chainSelection);

    void computeListOfCuttingPositions(std::vector<GPointDouble>& positions, Thermometer* progress) const {
        ComputeListOfCuttingPositions(positions, progress);
    }
    double computeAllExteriorSlices(const std::vector<GPointDouble>& positions, std::vector<ExtractSlice>& slices,
                                    Thermometer* progress) {
        return ComputeAllExteriorSlices(positions, slices, progress);
    }
    static double computeSomeExteriorSlices(std::span<ExtractSlice> slices, Thermometer* progress) {
        return ComputeSomeExteriorSlices(slices, progress);
    }
    static double computeExteriorLineOfSlice(ExtractSlice& slice, Thermometer* progress) {
        return ComputeExteriorLineOfSlice(slice, progress);
    }
    void getPointInformationOfNeutralAxis(const GPointDouble& point, GVector3& tangent, double& distance) const {
        GetPointInformationOfNeutralAxis(point, tangent, distance);
    }

    // Replaces the mesh, and returns the mean error of the slices; or leaves it, and returns one of the two above.
    double computeExternalMesh(std::unique_ptr<GPolyhedron>& mesh, unsigned& meanVertexCount, Thermometer* progress);

    // The two splits, by voxels and by distance. They make the outputs that are null. 0, or -1 on failure.
    int computeExternalClouds(GPolyhedron& mesh, double distance, unsigned meanVertexCount,
                              std::unique_ptr<GCloud>& lining, std::unique_ptr<GCloud>& others, Thermometer* progress);
    int separateInitialCloudWithCoarseMesh(GPolyhedron& mesh, double distance, std::unique_ptr<GCloud>& lining,
                                           std::unique_ptr<GCloud>& others, Thermometer* progress);
};

}  // namespace kyl::Algo::TunnelExtractor_V1

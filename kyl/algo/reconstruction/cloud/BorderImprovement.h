// Lets a surface that Mesh3D has just extracted grow at its borders, towards points that it doesn't represent yet. A
// mesh with a spacing, for one, ends up to a spacing short of the rim of its cloud:
//
//     const auto [output, exitCode] = BorderImprovement::MeshAndImprove(
//         {.Meshing = {.CloudOfPoints = cloud, .MiniAverageDist = 0.5, .SizeTriHole = 2.0}, .Cloud = cloud});
//
// Points in a band of distance from the surface, next to a border, are thinned out to two mean spacings and become
// vertices of the tetrahedra. The surface gives up the triangles that were in their way, and grows again from there.
// No vertex is left at which two borders touch.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Data::Surface::FindSurface_internal {
struct ExtractionOptions;
}

namespace kyl::Algo::Reconstruction {

class Mesh3D_internal;

class BorderImprovement {
public:
    struct Input {
        const Data::Cloud::PointCloud& Cloud;  // that the surface should represent
        // By which it grows. Its new triangles are larger than those around, so strict options leave gaps.
        const Data::Surface::FindSurface_internal::ExtractionOptions& ExtractionOptions;
        std::array<double, 2> DistanceFactors = {};           // the band lies between these, in mean spacings
        std::optional<std::uint32_t> MaxNumberOfPoints = {};  // to insert; the farthest go first
    };
    struct InOut {
        Mesh3D_internal& Mesh3DInternal;
    };
    struct Output {
        std::uint32_t NbInsertedPoints = 0;  // into the tetrahedra; the surface needn't have reached them all
        std::uint32_t NbNotInsertedPoints = 0;
    };
    enum class ExitCode : std::uint8_t {
        Success = 0,                 // also when no point lies in the band
        EmptyMesh = 1,               // no surface, or one that was extracted without a mesh beside it
        InvalidDistanceFactors = 2,  // the first is negative, or above the second
        EmptyCloud = 3,
        NoVertexToContinue = 4,  // also after an exception; points that went in stay
    };
    // For the library's own meshers, which drive the stages of Mesh3D: after CreatePolyCont(true).
    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);

    struct MeshingInput {
        Mesh3D::Input Meshing;
        const Data::Cloud::PointCloud&
            Cloud;  // that the surface should represent: the same, or one that reaches further
        // A mean spacing is the MiniAverageDist of the meshing; without one, a hundredth of its cloud's extent.
        std::array<double, 2> DistanceFactors = {0.5, 4.0};
        std::optional<std::uint32_t> MaxNumberOfPoints = {};
    };
    struct MeshingOutput : Output, Mesh3D::Output {};
    // All of Mesh3D, with the improvement before the holes are filled. EmptyMesh: the points give no surface.
    // NoVertexToContinue: also after a requested stop. Only a success has a mesh.
    static Container::Result<MeshingOutput, ExitCode> MeshAndImprove(const MeshingInput& iParam);
};

}  // namespace kyl::Algo::Reconstruction

// Meshes the scan of one station: a cloud in which each direction from a centre has at most one point.
//
//     const auto [mesh, exitCode] = SphericalMesh::Compute({.CloudOfPoints = &scan, .Center = &station, .UpperLimit =
//     0.2});
//
// Points that are neighbours as seen from the centre are joined, however their distances differ. So the mesh at first
// bridges every jump in depth with long triangles; the last four values cut those out. It faces the centre.
// Parts of the sky without points stay open when they are wider than some 45 degrees, and at times from 20 on.
//
// To try several of these values on one scan, use SphericalMeshingEngine, which meshes once only.
#pragma once

#include <cstdint>
#include <limits>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

class SphericalMesh {
public:
    // Lengths are in the units of the cloud. A value of 0 is switched off, but for MaxVertexCount.
    struct Input {
        const Data::Cloud::PointCloud* CloudOfPoints = nullptr;  // required; points at the centre are left out
        const Math::Algebra::GPointDouble* Center = nullptr;     // required: where the scanner stood
        double SamplingDistance = 0.0;                           // the cloud is thinned out to about this spacing
        double DistanceThreshold = 0.0;  // points that lie nearer to the mesh so far, along their rays, are left out
        // Counts TRIANGLES, not vertices: meshing stops at about 128 more. Points come from coarse to fine.
        std::uint64_t MaxVertexCount = std::numeric_limits<std::uint32_t>::max();
        // Alpha. Triangles go whose circumradius is larger; below -1, those whose radius is more than -alpha times that
        // of the triangles around; values from -1 to 0 stand for -3.
        double FinishValue = 0.0;
        double LowerLimit = 0.0;  // the keep length: triangles whose sides are all shorter always stay
        // The maximum length: triangles with a longer side go. But holes of four shorter edges are closed again, whose
        // diagonal may be longer.
        double UpperLimit = 0.0;
        std::uint32_t FinishCount = 0;                // the piece size: pieces of up to one triangle more go
        General::Thermometer* ProgressBar = nullptr;  // may be null
    };

    enum class ExitCode : std::uint32_t {
        Success = 0,  // the mesh is empty when no triangle is left
        EngineCreationFailed = 1,
        EmptyCloud = 2,
        InvalidSamplingDistance = 3,  // below 0
        InvalidMaxVertexCount = 4,    // 0
        UnexpectedError = 5,          // also when a stop was requested
    };

    static Container::Result<Data::Surface::Mesh, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Reconstruction

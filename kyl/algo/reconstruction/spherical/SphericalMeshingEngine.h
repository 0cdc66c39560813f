// What SphericalMesh does, for trying several criteria on one scan: the points are meshed at the first call only.
//
//     const auto engine = SphericalMeshingEngine::Create(scan, station, 0.0, 0.0, 10'000'000);
//     const Mesh fine = engine->ComputeMesh(0.0, 0.0, 0.1, nullptr, 0, nullptr);
//     const Mesh coarse = engine->ComputeMesh(0.0, 0.0, 0.5, nullptr, 0, nullptr);
//
// SphericalMesh.h tells what the values mean. One call at a time.
#pragma once

#include <cstdint>
#include <memory>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction {

class SphericalMeshingEngine {
public:
    // Shares the cloud, and doesn't look at it yet. Null without memory.
    static std::unique_ptr<SphericalMeshingEngine> Create(const PointCloud& cloud, const GPointDouble& center,
                                                          double samplingDistance, double surfaceDistance,
                                                          std::uint64_t maxTriangleCount);
    virtual ~SphericalMeshingEngine() = default;

    // A mesh of its own. Holes of three or four edges that the criteria open are closed again. lengthRange gets the
    // least and the greatest among the longest sides of all triangles, before any goes; it and the gauge may be null.
    // After an exception, such as E_Escape, the engine can be used again.
    virtual Mesh ComputeMesh(double alpha, double keepLength, double maxLength, double* lengthRange,
                             std::uint32_t minComponentSize, Thermometer* progress) = 0;
};

}  // namespace kyl::Algo::Reconstruction

// A cloud of points spread over a mesh.
//
//     const auto [cloud, code] = SampleMesh::Compute({.SourceMesh = mesh, .SamplingStep = 0.5});
//
// Each place comes once: first the vertices, if asked for, then the points of one triangle after the other. A triangle
// whose edges are all shorter than the step gets no point: ask for the vertices, or finely meshed roundings stay bare
// between coarse faces. A narrow one has points along its longest edge: where thousands of slivers meet in a vertex,
// there are many more points than the area needs. Exceptions, a stop among them, are passed on.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshToolbox {

struct SampleMesh {
    // Where the points lie on the smooth patch over the normals of a triangle's corners, instead of on the triangle.
    enum class Mode : std::int32_t { SmoothIfExactNormals = 0, SmoothIfAnyNormals = 1, Flat = 2 };
    struct Input {
        const Mesh& SourceMesh;
        double SamplingStep = 0.0;  // neighbouring points lie about half of it to all of it apart; above 0
        Mode SamplingMode = Mode::SmoothIfExactNormals;
        bool ComputeNormals = false;  // as CloudNormalExtraData: that of the vertex, or of the triangle
        bool IncludeVertices = false;
        // The points on the triangles are thinned out evenly to keep within it. Vertices that were asked for all stay,
        // and if they alone are more, the cloud is empty.
        std::optional<std::uint64_t> MaxPointCount = {};
        Thermometer* ProgressBar = nullptr;  // may be null
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // the cloud may be empty
        InvalidStep = 1,
        ZeroMaxPointCount = 2,
        InvalidSamplingMode = 3,   // for a mesh with triangles
        MissingNormal = 4,         // of a vertex; or a point lies on a triangle without area
        InconsistentSampling = 5,  // the points could not be thinned out
    };
    static Container::Result<PointCloud, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::MeshToolbox

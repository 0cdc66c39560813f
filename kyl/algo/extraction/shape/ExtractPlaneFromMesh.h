// The flat patch of a mesh around a picked point, and its plane.
//
//     const auto [face, code] = ExtractPlaneFromMesh::Compute({.Mesh = part, .SeedPoint = picked, .Tolerance = 0.05});
//
// The patch starts as the triangle nearest to the seed and a neighbour in its plane, and spreads across edges over the
// triangles that are selected, as all are at first. The mesh is only read.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Extraction {

struct ExtractPlaneFromMesh {
    struct Input {
        const Data::Surface::Mesh& Mesh;
        const GPointDouble& SeedPoint;
        double Tolerance = 0.0;  // vertices lie nearer than this to the plane; 0: the absolute accuracy
        bool FillCloud = false;  // also when the first triangle has no neighbour in its plane
        std::optional<Unit::Radian> MaxAngle = {};  // between the normals of a triangle and of the plane
    };
    struct Output {
        double MaxDistance = 0.0;  // absolute
        double RmsDistance = 0.0;
        PointCloud Cloud;             // the vertices, with their signed distances as values
        Data::Feature::FPlane Plane;  // without size; it faces as the first triangle does
        std::vector<unsigned> TriangleIndices;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NoStartTriangle = 1,  // an empty mesh, a seed that isn't valid, or only a triangle without area there
        ExceptionRaised = 3,
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

}  // namespace kyl::Algo::Extraction

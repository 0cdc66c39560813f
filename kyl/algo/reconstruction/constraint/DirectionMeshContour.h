// Meshes polylines, and the points of a cloud, as they are seen along a direction: the polylines become edges, and
// closed ones bound the mesh.
//
//     Mesh mesh;
//     DirectionMeshContour::InOut inOut{&mesh};
//     DirectionMeshContour::Compute({.Contours = {outline}, .Direction = GVector3::ZDir}, inOut);
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Reconstruction {

class DirectionMeshContour {
public:
    struct Input {
        std::optional<PointCloud> Cloud = {};
        std::vector<Multiline> Contours = {};
        std::optional<GVector3> Direction = {};  // else the cloud's mean scanning direction; without a cloud, z
        double Tolerance = 0.0;                  // points of the cloud that are nearer to the mesh are left out
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Mesh* MeshToUpgrade = nullptr;  // not null. Unless it is empty, points beyond its border are left out
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NothingToMesh = 1,    // no cloud, no contour and an empty mesh
        UnexpectedError = 2,  // the mesh stays as far as the work came
    };

    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Reconstruction

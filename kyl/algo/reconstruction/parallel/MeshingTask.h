// One box of a cloud that is meshed in parallel, on its way from the cut through the meshing to the fusion.
#pragma once

#include <cstdint>

#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Reconstruction::ParallelMeshing::Internal {

struct MeshingTask {
    Data::Surface::Mesh Mesh;                             // empty until the task is meshed with success
    Data::Primitive::GBBox BoundingBox;                   // widened by the margin on all sides
    std::uint64_t NumberOfPoints = 0;                     // without those in the margin
    Mesh3D::ExitCode Status = Mesh3D::ExitCode::Success;  // NotEnoughPoints also when its points could not be had
};

}  // namespace kyl::Algo::Reconstruction::ParallelMeshing::Internal

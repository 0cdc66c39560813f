// What the driver of the best fit knows about the preparation of components.
#pragma once

#include <memory>
#include <span>

#include "kyl/algo/registration/BestFitPreparation.h"
#include "kyl/algo/registration/CloudSurface_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Algo::Registration {

// In the order in which they are preferred as the reference: the last one is the best.
enum class ComponentKind { Other, Polyline, Cloud, Mesh };
ComponentKind KindOf(const Data::GComp* component);

// What GComp::m_pBestFitData of a prepared component points to.
struct BestFitData {
    std::unique_ptr<GCloud> m_pSampledCloud;  // the vertices of a polyline, or points on a mesh that will move
    std::unique_ptr<Partition::Octree3D::VoxBaseMulti> m_pOctree;            // of those, or of the cloud itself
    std::unique_ptr<Data::Primitive::TriangleSearchOctree> m_pSearchOctree;  // of a mesh
    std::shared_ptr<const CloudSurface> m_pSurface;                          // of a cloud, once it has been searched
};

bool IsSampledMesh(const ComponentTable& components, std::size_t i, int mode);
double TimeToPrepare(const Data::GComp& component);  // in microseconds, for the progress

void AddIdentities(MatrixTable& matrices, std::size_t count);  // from Malloc
double MeasureScale(const ComponentTable& components, std::span<const Matrix3x4> placements, Thermometer* progress);

}  // namespace kyl::Algo::Registration

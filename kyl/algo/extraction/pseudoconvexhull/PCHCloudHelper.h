// Tools that go with the pseudo convex hull of a cloud: a stand-in mesh for the cloud, and how far it lies from a hull.
#pragma once

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Extraction::Details::PCHCloudHelper {

// A triangle for each point that has two others nearer than the radius: of itself and the nearest two. The triangles
// share no vertex. A radius of 0 or less sets no limit. The cloud has its search tree afterwards.
Mesh GenerateTriSoup(PointCloud& cloud, double radius);

// A copy of the cloud with the signed distances from the mesh as inspection values; without triangles, with none.
PointCloud CompareInspectCloudMesh(const PointCloud& cloud, const Mesh& mesh);

// Positive on the side that the triangles face, and on them. Without a triangle: ColorValue::NoValue.
double CompareInspectPointMesh(const GPointDouble& point, Data::Primitive::TriangleSearchOctree& octree);

}  // namespace kyl::Algo::Extraction::Details::PCHCloudHelper

// What the measures of a mesh's triangles against a cloud share.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis::Details {

// Of the points that are nearest to one triangle.
struct DistanceAccumulator {
    double SquaredDistanceSum = 0.0;
    std::uint64_t Count = 0;
};

// By table index. Builds the search octree of the mesh. Points that have no projection are left out.
std::vector<DistanceAccumulator> ComputeDistancePerTriangle(const PointCloud& cloud, Mesh& mesh, Thermometer* progress);

// The number in a datum that the triangle has.
template <class Datum>
double& ScalarOf(Triangle& t) {
    return static_cast<Datum*>(t.ExtraData.GetExtraData(General::GetFactoryTypeId<Datum>()))->Scalar;
}

}  // namespace kyl::Algo::Analysis::Details

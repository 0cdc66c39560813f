/*
 * Runs cloud queries and the extraction of part of a mesh on the difficult inputs that
 * OnHardClouds and OnHardMeshes pass in, and checks bounds and counts that must hold for each.
 */
#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Algo {
namespace {

using namespace Testing;

TEST(HardClouds, CloudToolbox) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const double spacing = CloudToolbox::ComputeMeanDistance(cloud);
        EXPECT_GT(spacing, 0.0);
        EXPECT_LE(spacing, c.size);
        // The point that gives "one at 1e13" its name is finite but far outside the box, so it's
        // taken off: the bool counts as 1.
        const std::size_t ordinary = FinitePointsOf(cloud.Convert()).size() - c.Is({"one at 1e13"});
        EXPECT_EQ(CloudToolbox::ComputeNumberOfPointsInBBox(cloud, GBBox(c.At(-9, -9, -9), c.At(9, 9, 9))), ordinary);
        EXPECT_EQ(CloudToolbox::GetAverageScanningDirection(cloud).Length(), 0.0);
    });
}

TEST(HardMeshes, GetSubMesh) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        using MeshToolbox::GetSubMesh;
        std::vector<unsigned> triangles;
        for (unsigned i = 0; i < mesh.GetTriangleCount(); ++i)
            if (i % 3 != 2) triangles.push_back(i);
        const auto [output, code] = GetSubMesh::Compute({mesh, triangles});
        c.Succeeds(code == GetSubMesh::ExitCode::Success, {"empty"});
        c.ExpectSound(output.ExtractedMesh);
        // Compared whatever the exit code is, so where no triangles were chosen the mesh must have
        // none.
        EXPECT_EQ(output.ExtractedMesh.GetTriangleCount(), triangles.size());
    });
}

}  // namespace
}  // namespace kyl::Algo

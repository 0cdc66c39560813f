/*
 * Runs CompareInspect and MeshMeshInspection on difficult clouds and meshes, which OnHardClouds
 * and OnHardMeshes pass to a lambda together with the origin and size of the case. Each outcome
 * goes through Succeeds first, and results are examined only after a success. Clouds are held
 * against a sphere, a globe of triangles and a copy of themselves, and meshes against a globe in
 * both roles.
 */
#include <gtest/gtest.h>

#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/algo/inspection/MeshMeshInspection.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Inspection {
namespace {

using namespace Testing;
using Data::GCompHelper;

// Takes a temporary because CompareInspect wants a reference it may change; callers pass copies,
// so each run starts from the same globe or cloud.
std::unique_ptr<Data::GComp> Compare(Data::GComp&& reference, const Data::GComp& compared, int mode) {
    return std::unique_ptr<Data::GComp>(GCompHelper::CompareInspect(&reference, &compared, 0.0, 0.0, 0, mode, nullptr,
                                                                    nullptr, nullptr, nullptr, 0, nullptr, -2.0));
}

TEST(HardClouds, CompareInspect) {
    OnHardClouds([](PointCloud& handle, const HardCase& c) {
        GCloud& cloud = handle.Convert();
        const double radius = 0.6 * c.size;
        const GPolyhedron globe = Shapes::Globe(200, radius, c.origin);
        const auto expectDistances = [&](const std::unique_ptr<Data::GComp>& result, double tolerance) {
            if (!c.Succeeds(result != nullptr)) return;
            const auto& valued = dynamic_cast<const GCloud&>(*result);
            ASSERT_EQ(valued.GetNumber(), cloud.GetNumber());
            EXPECT_TRUE(std::isfinite(valued.GetValMin()) && std::isfinite(valued.GetValMax()));
            for (std::size_t i = 0; i < valued.GetNumber(); ++i) {
                const double expected = (valued.GetPoint(i) - c.origin).Length() - radius;
                // Written this way, the condition also skips points whose distance is NaN, not
                // just those that are extremely far away.
                if (!(expected < 1e12)) continue;
                ASSERT_NEAR(valued.GetAddressOfColorValue(i)->GetValue(valued.GetValMin(), valued.GetValMax()),
                            expected, tolerance * c.size);
            }
        };
        // The sphere is exact, so a thousandth of the size will do. The globe below has flat
        // triangles and gets a tolerance of 0.05.
        expectDistances(Compare(Data::Feature::FSphere(c.origin, radius), cloud, GCompHelper::CompareMode_OnCompared),
                        1e-3);
        expectDistances(Compare(GPolyhedron(globe), cloud, GCompHelper::CompareMode_OnCompared), 0.05);
        if (const auto mesh = Compare(GPolyhedron(globe), cloud, GCompHelper::CompareMode_OnReference))
            ExpectSound(dynamic_cast<const GPolyhedron&>(*mesh));
        c.Succeeds(Compare(GCloud(cloud), cloud, GCompHelper::CompareMode_OnCompared) != nullptr);
    });
}

TEST(HardMeshes, MeshMeshInspection) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // Two bits make four runs: the first swaps the roles of the meshes, the second stores the
        // result on the reference. With 3, a tiny globe is measured against the hard mesh, which
        // carries the values.
        for (int options = 0; options < 4; ++options) {
            SCOPED_TRACE(options);
            // The measured mesh is sampled in steps of a 200th of the reference.
            const Mesh globe = Shapes::Globe(8, options & 1 ? 0.01 : 30.0, c.origin);
            const Mesh *measured = &mesh, *reference = &globe;
            if (options & 1) std::swap(measured, reference);
            const auto [output, code] = MeshMeshInspection::Compute(
                {.MeasureMesh = measured, .ReferenceMesh = reference, .StoreOnReference = bool(options & 2)});
            if (!c.Succeeds(code == MeshMeshInspection::ExitCode::Success, {"empty"})) continue;
            c.ExpectSound(output.Mesh);
            float min = 0.0f, max = 0.0f;
            output.Mesh.Convert().GetGradientRange(min, max);
            EXPECT_TRUE(std::isfinite(min) && std::isfinite(max));
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Inspection

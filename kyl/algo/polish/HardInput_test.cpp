/*
 * Puts the smoothing, remeshing, offset and reorganizing algorithms through input that is hard for
 * them. OnHardLines and OnHardMeshes hand a lambda the geometry and a HardCase, whose size scales
 * distances and whose checks judge exit code and result. What may not change, such as the Euler
 * number, is compared with the input, so that is copied or measured before an algorithm works in
 * place. One test builds its own sheet instead and spoils a single corner.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <string>

#include "kyl/algo/deformation/MeshOffset.h"
#include "kyl/algo/deformation/remesh/Remesh.h"
#include "kyl/algo/polish/RemeshWithCloudInterpolated.h"
#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"
#include "kyl/algo/polish/smoothing/OldMeshSmoothing.h"
#include "kyl/algo/polish/SmoothMultilineByLaplacian.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Polish {
namespace {

using namespace Testing;

TEST(HardLines, SmoothMultilineByLaplacian) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        using Smooth = SmoothMultilineByLaplacian;
        for (const auto type : {Smooth::Type::FirstOrder, Smooth::Type::SecondOrder}) {
            // The algorithm writes into its InOut, so each order starts from a fresh clone and the
            // line itself stays as the reference.
            Multiline smooth = line.Clone();
            Smooth::InOut inOut{smooth};
            c.Succeeds(Smooth::Compute({0.5, 5, type, 0.1 * c.size}, inOut) == Smooth::ExitCode::Success, {"empty"});
            ASSERT_EQ(smooth.GetPointCount(), line.GetPointCount());
            // The bound is the largest allowed distance, 0.1 of the size, and one percent for
            // rounding. Points that aren't finite are left out, as they have no distance; a finite
            // one that became NaN fails, because a comparison with NaN is false.
            for (unsigned i = 0; i < line.GetPointCount(); ++i)
                EXPECT_TRUE(!IsFinite(line[i]) || (smooth[i] - line[i]).Length() < 0.101 * c.size) << i;
        }
    });
}

TEST(HardMeshes, OldMeshSmoothing) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        // The three bits run through all combinations of the optional arguments: 5 = 4 + 1, for
        // instance, passes 2 for bit 0, -1 for the unset bit 1, and the angles 20 and 5 * 20 = 100
        // for bit 2.
        for (int options = 0; options < 8; ++options) {
            SCOPED_TRACE(options);
            GPolyhedron smooth = mesh;
            const double lowAngle = options & 4 ? 20.0 : 0.0;
            c.Succeeds(OldMeshSmoothing(smooth, 0.5, 3, options & 1 ? 2 : 1, 0.1, options & 2 ? 2 : -1, 0.01, nullptr,
                                        lowAngle, 5.0 * lowAngle) == 0);
            c.ExpectSound(smooth);
            // Moving vertices can't change this number; a hole torn open or a part lost would.
            EXPECT_EQ(EulerNumber(smooth), EulerNumber(mesh));
        }
    });
}

TEST(HardMeshes, MeshSmoothing) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const MeshSmoothing::Input inputs[] = {
            {.Intensity = 2, .KeepDetails = true, .SmoothFreeBorders = true},
            {.Intensity = 2, .MaxDistance = 0.01 * c.size, .IsComplexSurface = true, .NeighborLevel = 2},
            {.NeighborLevel = 2, .RefineDeviation = 0.02 * c.size, .RefineMaxAngle = Unit::Radian{1.0}}};
        for (const auto& input : inputs) {
            SCOPED_TRACE(&input - inputs);
            const Mesh smooth = mesh.Clone();
            c.Succeeds(MeshSmoothing::Compute(input, {smooth}) == MeshSmoothing::ExitCode::Success, {"empty"});
            c.ExpectSound(smooth);
            // An implication: only the first input, which smooths free borders, may change the
            // Euler number.
            EXPECT_TRUE(input.SmoothFreeBorders || EulerNumber(smooth) == EulerNumber(mesh));
        }
    });
}

// It spread over the mesh, or the work never ended.
TEST(HardMeshes, ACornerThatIsNotFiniteStaysAlone) {
    const struct {
        const char* name;
        std::function<bool(Mesh&)> succeeds;
    } calls[] = {
        {"smoothing within a distance",
         [](Mesh& mesh) {
             return MeshSmoothing::Compute({.Intensity = 3, .MaxDistance = 0.1}, {mesh}) ==
                    MeshSmoothing::ExitCode::Success;
         }},
        {"older smoothing",
         [](Mesh& mesh) { return OldMeshSmoothing(mesh.Convert(), 0.5, 5, 1, 0, -1, 0.01, nullptr, 0, 0) == 0; }},
        {"older smoothing along normals",
         [](Mesh& mesh) { return OldMeshSmoothing(mesh.Convert(), 0.5, 5, 2, 0.2, -1, 0.01, nullptr, 0, 0) == 0; }},
        {"refinement",
         [](Mesh& mesh) {
             PointCloud cloud;
             // Corners 0, 1 and 2 get points 0.3, 0.6 and 0.9 above them, so one vertex has points
             // at several heights. The farthest is 0.91 away, within the 2.0 of
             // DistanceWrongPoint. Triangles at the spoiled corner put points into the cloud that
             // aren't finite either.
             for (const Triangle* const t : mesh.GetTriangles())
                 for (int k = 0; k < 3; ++k) cloud.AddPoint(t->Corner(k) + GVector3(0.1, 0.0, 0.3 * (k + 1)));
             RemeshWithCloudInterpolated::InOut inOut{mesh};
             return RemeshWithCloudInterpolated::Compute(
                        {.Cloud = cloud, .DeviationError = 0.01, .DistanceWrongPoint = 2.0}, inOut) ==
                    RemeshWithCloudInterpolated::ExitCode::Success;
         }},
        {"remeshing",
         [](Mesh& mesh) {
             Deformation::Remesh::InOut inOut{mesh};
             return Deformation::Remesh::Compute({.TargetEdgeLength = 0.8}, inOut) ==
                    Deformation::Remesh::ExitCode::Success;
         }},
        {"an offset",
         [](Mesh& mesh) {
             const auto [output, code] = Deformation::MeshOffset::Compute({.MeshToBeOffset = mesh, .Offset = 0.1});
             // The offset comes as a mesh of its own, so the handle has to be turned to it for the
             // count below to look at the result.
             mesh = output.OffsetMesh;
             return code == Deformation::MeshOffset::ExitCode::Success;
         }},
    };
    for (const double flaw : {std::numeric_limits<double>::quiet_NaN(), std::numeric_limits<double>::infinity()})
        for (const auto& [name, succeeds] : calls) {
            SCOPED_TRACE(std::string(name) + " of " + std::to_string(flaw));
            Mesh mesh = Shapes::Sheet(12, 12, [](double x, double y) { return std::sin(x) * std::cos(y); });
            mesh.Convert().GetVertexNear(0.5, {6.0, 6.0, std::sin(6.0) * std::cos(6.0)})->Position.z = flaw;
            EXPECT_TRUE(succeeds(mesh));
            // Exactly one: with none, the corner would have been removed or replaced, which isn't
            // leaving it alone either.
            EXPECT_EQ(std::ranges::count_if(mesh.GetVertices(), [](const auto* v) { return !v->Position.IsValid(); }),
                      1);
        }
}

TEST(HardMeshes, Reorganize) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        using Algo = ReorganizeAlgo<decltype(mesh.GetTriangles())>;
        const int eulerNumber = EulerNumber(mesh);
        // Both numbers are taken first, as the triangles are reorganized in place. Flat ones may
        // be there already, so the result is held to their count and not to zero.
        const std::size_t flat = CountFlatTriangles(mesh);
        c.Succeeds(Algo::Compute({}, {mesh.GetTriangles()}).ExitCode == Algo::ExitCode::Success, {"empty"});
        EXPECT_EQ(EulerNumber(mesh), eulerNumber);
        EXPECT_LE(CountFlatTriangles(mesh), flat);
    });
}

}  // namespace
}  // namespace kyl::Algo::Polish

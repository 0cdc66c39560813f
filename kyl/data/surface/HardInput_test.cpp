#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;

TEST(HardMeshes, Measures) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        GPointDouble centroid;
        const double area = mesh.GetSurface(&centroid);
        EXPECT_TRUE(
            std::isfinite(area + mesh.AverageEdgeLength(true) + mesh.AverageEdgeLength(false) + mesh.GetCADRatioVtx()));
        EXPECT_TRUE(IsFinite(centroid) && IsFinite(mesh.GetAverageNormal()));
        EXPECT_TRUE(IsFinite(mesh.GetInertiaMatrix(nullptr, &centroid, false, false) * GPointDouble(1, 1, 1)));
        const GPolyhedron atHome = Shapes::Moved(mesh, GPointDouble() - c.origin);
        const double volume = mesh.GetVolume(&centroid);
        EXPECT_TRUE(std::abs(volume - atHome.GetVolume()) < 1e-7 ||
                    c.Is({"turned neighbours"}));  // which come unlinked
        EXPECT_TRUE(IsFinite(centroid));
        if (!mesh.IsClosed()) return;
        const auto between = [&](double low, double high) {
            return mesh.GetVolume(c.At(low, 0, 0), c.At(high, 0, 0), GVector3::XDir, nullptr);
        };
        EXPECT_NEAR(between(-9, 0.3) + between(0.3, 9), volume, 1e-6);
    });
}

TEST(HardMeshes, Checks) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        c.Succeeds(mesh.HasTopologicalError(nullptr) == GPolyhedron::ExitCodeTopologicalError::NoError,
                   {"edge of three", "pinched vertex", "turned and doubled", "turned neighbours"});
        EXPECT_FALSE(mesh.HasSelfIntersection(nullptr, nullptr));
        EXPECT_EQ(mesh.CheckIntegrity(nullptr, 0xE, nullptr) == GPolyhedron::IntegrityResult::Sound,
                  !c.Is({"turned neighbours"}));
    });
}

TEST(HardMeshes, Repairs) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        for (const bool oldMethod : {false, true}) {
            SCOPED_TRACE(oldMethod);
            GPolyhedron repaired = mesh;
            EXPECT_EQ(repaired.ManifoldCheck(false, nullptr, nullptr, oldMethod), 0);
            ExpectSound(repaired);
            EXPECT_EQ(CountPinchedVertices(repaired), 0u);
            EXPECT_TRUE(repaired.Triangles.size() == mesh.Triangles.size() ||
                        CountPinchedVertices(mesh) + CountFlatTriangles(mesh) > 0);
        }
        EXPECT_EQ(mesh.BadLinkRepair(false) == 0u, !c.Is({"turned neighbours"}));
        if (mesh.FlatTriangleRepair(0.0, false) < 2) {
            EXPECT_EQ(CountFlatTriangles(mesh), 0u);
        }
    });
}

TEST(HardMeshes, MovingTurningAndNormals) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        const double area = mesh.GetSurface();
        Matrix3x4 turn;
        turn.InitRot(c.At(1, 0, 0), GVector3(1, 2, 3), 0.5, 0);
        mesh += GVector3(0.1, 0.2, 0.3);
        c.ExpectSound(mesh);
        ASSERT_TRUE(mesh *= turn);
        mesh.UpdateCompressedNormal(GPolyhedron::NormalUpdate::VerticesAndTriangles);
        mesh.Invert(GPolyhedron::InvertTriangleNormals | GPolyhedron::InvertVertexNormals);
        EXPECT_NEAR(mesh.GetSurface(), area, 1e-7);
    });
}

TEST(HardMeshes, TakingApartAndTogether) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        const auto cut = mesh.SeparateSharpEdges(30.0, 0.7, nullptr, nullptr, 0);
        if (c.Succeeds(cut != nullptr)) {
            c.ExpectSound(*cut);
            EXPECT_NEAR(cut->GetSurface(), mesh.GetSurface(), 1e-6);
        }
        GPolyhedron other = Shapes::Cube(1.0, c.At(20, 0, 0));
        const double area = mesh.GetSurface();
        mesh.AddCompound(other, 1, nullptr);
        EXPECT_NEAR(mesh.GetSurface(), area + 6.0, 1e-6);
    });
}

TEST(HardMeshes, Sample) {
    OnHardMeshes([](Mesh& handle, const HardCase&) {
        GPolyhedron& mesh = handle.Convert();
        for (const int options :
             {int(GPolyhedron::SampleFlat), GPolyhedron::SampleSmooth | GPolyhedron::SampleWithNormals}) {
            GCloud cloud;
            mesh.Sample(0.3, cloud, options, 0, nullptr);
            const auto points = FinitePointsOf(cloud);
            EXPECT_EQ(points.size(), cloud.GetNumber());
            EXPECT_GE(double(points.size()), 5.0 * mesh.GetSurface());
            EXPECT_LT(FarthestFrom(mesh, points), options == GPolyhedron::SampleFlat ? 1e-5 : 0.5);
        }
    });
}

TEST(HardMeshes, Searches) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        for (const GPointDouble& p : {c.At(0.3, 0.2, 3), c.At(1, 0, 3), c.At(2, 2, 3), c.At(-7, 0, 3)}) {
            GPointDouble hit;
            Triangle* triangle = nullptr;
            if (mesh.GetClosestRayProjPoint(p, -GVector3::ZDir, hit, triangle, nullptr) == 0) {
                EXPECT_LT(FarthestFrom(mesh, {hit}), 1e-5);
            }
            if (const Triangle* const under = mesh.TriangleContainingPoint(p, nullptr)) {
                EXPECT_EQ(under->Owner, &mesh);
            }
            const MeshVertex* const nearest = mesh.GetVertexNear(0.0, p);
            if (!c.Succeeds(nearest != nullptr, {"empty"})) continue;
            for (const GPointDouble& q : VerticesOf(mesh))
                ASSERT_GE((q - p).Length(), (nearest->Position - p).Length() - 1e-9);
        }
    });
}

TEST(HardMeshes, Insertion) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        if (c.Is({"turned neighbours"})) return;  // a single insertion doesn't look at the whole mesh
        GPolyhedron& mesh = handle.Convert();
        const std::size_t flat = CountFlatTriangles(mesh);
        const int eulerNumber = EulerNumber(mesh);
        const auto corners = CornersOf(mesh);
        for (std::size_t i = 0; i < corners.size(); i += 6) {  // onto the middles of edges
            MeshVertex v(corners[i] + (corners[i + 1] - corners[i]) * 0.5);
            mesh.AddPointVoro3D(3, v, 0.0, 1.0, 0.0, nullptr, GPolyhedron::BorderMode::SplitEdges, 0, nullptr,
                                GPolyhedron::FrameMode::Surroundings, 0.9, nullptr);
        }
        EXPECT_EQ(EulerNumber(mesh), eulerNumber);
        EXPECT_LE(CountFlatTriangles(mesh), 2 * flat);
    });
}

TEST(HardMeshes, Zones) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        const double area = mesh.GetSurface();
        double sum = 0.0;
        for (const auto& zone : GPolyhedron::DivideZones(std::make_unique<GPolyhedron>(mesh), false)) {
            c.ExpectSound(*zone);
            sum += zone->GetSurface();
        }
        EXPECT_NEAR(sum, area, 1e-7);
    });
}

TEST(HardMeshes, FlipEdge) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        if (c.Is({"turned neighbours"})) return;  // nor does a flip
        GPolyhedron& mesh = handle.Convert();
        const int eulerNumber = EulerNumber(mesh);
        for (unsigned i = 0; i < mesh.Triangles.size(); ++i) {
            GPolyhedron flipped = mesh;
            if (Triangle& t = *flipped.Triangles[i]; t.Neighbor[0] && i % 5 == 0 && flipped.FlipEdge(t, 0)) {
                ExpectSound(flipped, c.doubledEdges + 2);  // it doesn't ask whether the new edge is there already
                EXPECT_EQ(EulerNumber(flipped), eulerNumber);
            }
        }
    });
}

TEST(HardMeshes, CompareWithCloud) {
    OnHardMeshes([](Mesh& handle, const HardCase& c) {
        GPolyhedron& mesh = handle.Convert();
        GCloud cloud;
        for (const GPointDouble& p : Grid(6, 6, 3, 0.37, c.At(-0.5, -0.5, -0.5))) cloud.AddPointInMemory(p);
        const auto valued = mesh.CompareInspectWithCloud(cloud, 0.0, 0, nullptr, nullptr, nullptr, 0, nullptr, -2.0);
        if (!valued) return void(c.Succeeds(false, {"empty"}));
        c.ExpectSound(*valued);
        float min = 0.0f, max = 0.0f;
        valued->GetGradientRange(min, max);
        EXPECT_TRUE(std::isfinite(min) && std::isfinite(max));
    });
}

}  // namespace
}  // namespace kyl::Data::Surface

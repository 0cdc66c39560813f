#include "kyl/data/feature/DiscretizeToMesh.h"

#include <gtest/gtest.h>

#include "kyl/data/feature/FeatureShapes_internal.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/feature/fitted/FSphere.h"

namespace kyl::Algo::Feature {
namespace {

using namespace Data::Feature;
using ExitCode = DiscretizeToMesh::ExitCode;

const GPointDouble Far(1e5, -2e5, 30);
const GVector3 Axis = GVector3(1, 2, 3).Normalized();

// Vertices lie on the feature; the turn of the triangles and all stored normals agree with its normals.
void ExpectOnFeature(const Mesh& mesh, const GFeature& feature, double side) {
    for (const auto* const t : mesh.GetTriangles()) {
        GVector3 normal, stored;
        feature.PointDistance((t->Corner(0) + t->Corner(1) + t->Corner(2)) * (1.0 / 3.0), false, nullptr, &normal);
        ASSERT_GT(side * Dot(t->GetNormal(1), normal), 0.9);
        for (const auto* const v : t->Vertex) {
            ASSERT_NEAR(feature.PointDistance(v->Position, false, nullptr, nullptr), 0.0, 1e-8);
            if (!feature.IsPlanar()) {
                ASSERT_GT(side * Dot(v->GetCompressedNormal(), normal), 0.4);
            }  // tips lean most
        }
        if (feature.IsPlanar()) continue;
        t->GetCompressedNormal(stored, 1);
        ASSERT_GT(side * Dot(stored, normal), 0.99);
    }
}

TEST(DiscretizeToMesh, CoversTheSurfaceAndFacesItsWay) {
    struct Case {
        const char* Name;
        std::variant<FCone, FCylinder, FPlane, FSphere> Feature;
        unsigned Vertices;
        bool IsFlat = false;  // then the feature's normal doesn't follow OutwardNormal
    } cases[] = {
        {"cylinder", FCylinder(Far, Axis, 2, 5), 18 * 18},
        {"cone", FCone(Far, Axis, 3, 1, 5), 18 * 18},
        {"tip at the top", FCone(Far, Axis, 3, 0, 5), 17 * 18 + 1},
        {"tip at the base", FCone(Far, Axis, 0, 3, 5), 17 * 18 + 1},
        {"flat ring, inwards", FCone(Far, Axis, 3, 1, 0), 18 * 18, true},
        {"flat ring, outwards", FCone(Far, Axis, 1, 3, 0), 18 * 18, true},
        {"plane", FPlane(Far, Axis, {1, 0, 0}, 4, 2), 18 * 18},
        {"sphere", FSphere(Far, 2), 17 * 19 + 2},
    };
    for (Case& c : cases) {
        for (const bool outward : {true, false}) {
            SCOPED_TRACE(std::string(c.Name) + (outward ? "" : ", inside out"));
            GFeature& feature = std::visit([](GFeature& f) -> GFeature& { return f; }, c.Feature);
            const auto shape = std::visit([](const auto& f) { return DiscretizeToMesh::Shape(&f); }, c.Feature);
            feature.OutwardNormal = outward;
            const auto [mesh, exitCode] = DiscretizeToMesh::Compute({.Feature = shape, .NumberOfPoints = 360});
            ASSERT_EQ(exitCode, ExitCode::Success);
            EXPECT_EQ(mesh.GetVertexCount(), c.Vertices);
            EXPECT_EQ(mesh.IsClosed(), feature.Type == GFeatureType::Sphere);
            EXPECT_NEAR(mesh.ComputeSurface() / feature.GetSurface(), 1.0, 0.03);
            feature.OutwardNormal = outward || c.IsFlat;
            if (!c.IsFlat) ExpectOnFeature(mesh, feature, 1.0);
            if (c.IsFlat) ExpectOnFeature(mesh, feature, outward ? 1.0 : -1.0);
        }
    }
}

TEST(DiscretizeToMesh, KeepsWithinTheDeviation) {
    const FCylinder cylinder(Far, Axis, 10, 5);
    const FCone funnel(Far, Axis, 0, 10, 30);
    const FSphere sphere(Far, 10);
    for (const GFeature* const feature : std::initializer_list<const GFeature*>{&cylinder, &funnel, &sphere}) {
        for (const double deviation : {0.01, 0.1, 2.0, 4.0}) {
            const Mesh mesh = FeatureToMesh(feature, deviation);
            double largest = 0.0;
            for (const auto* const t : mesh.GetTriangles()) {
                for (unsigned i = 0; i < 3; ++i) {
                    const GPointDouble middle = (t->Corner(i) + t->Corner((i + 1) % 3)) * 0.5;
                    largest = std::max(largest, std::abs(feature->PointDistance(middle, false, nullptr, nullptr)));
                }
            }
            EXPECT_LE(largest, deviation) << int(feature->Type);
            EXPECT_GT(largest, deviation < 1.0 ? 0.8 * deviation : 0.0) << int(feature->Type);
        }
    }
    const FPlane plane(Far, Axis, {1, 0, 0}, 4, 2);
    EXPECT_EQ(FeatureToMesh(&plane, 0.01).GetTriangleCount(), 2u);
    const FCircle circle(Far, Axis, 1);
    EXPECT_TRUE(FeatureToMesh(&circle, 0.01).IsEmpty());
}

TEST(DiscretizeToMesh, TooLittleToMesh) {
    const FCylinder cylinder(Far, Axis, 2, 5), null;
    const FSphere sphere(Far, 1), dot(Far, 0);
    const FPlane unbounded(Far, Axis);
    const struct {
        DiscretizeToMesh::Shape Feature;
        unsigned Points, Vertices;
        ExitCode Result = ExitCode::Success;
    } cases[] = {
        {{}, 100, 0, ExitCode::InvalidInput},
        {&cylinder, 0, 0},
        {&cylinder, 3, 0},
        {&null, 100, 0},
        {&sphere, 0, 5},
        {&dot, 100, 0},
        {&unbounded, 100, 0},
    };
    for (const auto& c : cases) {
        const auto [mesh, exitCode] = DiscretizeToMesh::Compute({.Feature = c.Feature, .NumberOfPoints = c.Points});
        EXPECT_EQ(exitCode, c.Result) << &c - cases;
        EXPECT_EQ(mesh.GetVertexCount(), c.Vertices) << &c - cases;
    }
}

}  // namespace
}  // namespace kyl::Algo::Feature

/*
 * Checks the volume of a mesh between two planes on shapes whose answer is known, on slices that
 * must add up to the whole, and on meshes with holes. Between sets up horizontal planes, and
 * Without makes open meshes by deleting triangles.
 */
#include <gtest/gtest.h>

#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;

// The two points lie apart sideways and the direction has length 2, since neither may change the
// result.
double Between(const GPolyhedron& mesh, double low, double high) {
    return mesh.GetVolume({7.0, 0.0, low}, {0.0, -3.0, high}, {0.0, 0.0, 2.0}, nullptr);
}

// The indices are gathered first, because the shape is moved into the mesh afterwards.
Mesh Without(GPolyhedron shape, bool (*goes)(const Triangle&)) {
    std::vector<unsigned> going;
    for (const Triangle* const t : shape.Triangles)
        if (goes(*t)) going.push_back(t->TableIndex);
    Mesh mesh(std::move(shape));
    mesh.DeleteTriangles(going);
    return mesh;
}

TEST(VolumeBetweenPlanes, IsExactAlsoForLongTriangles) {
    GPolyhedron tetrahedron = Shapes::Tetrahedron();
    // Above a height z, a tetrahedron with the volume (1 - z)³ / 6 remains; the slab is the
    // difference of two.
    const double expected = (std::pow(0.75, 3) - std::pow(0.5, 3)) / 6.0;
    EXPECT_NEAR(Between(tetrahedron, 0.25, 0.5), expected, 1e-14);
    EXPECT_TRUE(tetrahedron == Shapes::Tetrahedron());
    EXPECT_EQ(Between(tetrahedron, 2.0, 3.0), 0.0);
    EXPECT_EQ(Between(tetrahedron, 0.5, 0.25), 0.0);
    EXPECT_NEAR(Between(Shapes::Cube(), 0.0, 1.0), 1.0, 1e-14);  // faces in the planes
    // Far from the origin fewer digits are left, hence the wider tolerance. Turned over, the mesh
    // has a negative volume.
    tetrahedron += GVector3(650'000.0, 5'400'000.0, 0.0);
    tetrahedron.Invert(0);
    EXPECT_NEAR(Between(tetrahedron, 0.25, 0.5), -expected, 1e-9);
}

TEST(VolumeBetweenPlanes, SlicesAddUpToTheWhole) {
    const GVector3 direction(0.3, -0.2, 1.0);
    for (const auto& [name, mesh] : Shapes::ClosedMeshes()) {
        const GPointDouble centre = mesh.GetCentroid();
        double sum = 0.0;
        // Neighbouring slices share a plane, so nothing may be lost or counted twice there.
        for (int i = -40; i < 40; ++i)
            sum += mesh.GetVolume(centre + 0.3 * i * direction, centre + 0.3 * (i + 1) * direction, direction, nullptr);
        EXPECT_NEAR(sum, mesh.GetVolume(), 1e-7) << name;
    }
}

TEST(VolumeBetweenPlanes, OfOpenMeshes) {
    const Mesh pipe = Without(Shapes::Cube(), [](const Triangle& t) { return t.GetNormal(0).z != 0.0; });
    EXPECT_NEAR(Between(pipe.Convert(), 0.2, 0.7), 0.5, 1e-14);
    EXPECT_NEAR(Between(pipe.Convert(), 0.2, 1.5), 0.8, 1e-12);          // a lid is made
    // The result is negative because the part is still open. Each pair of opposite sides
    // contributes a third of the cube.
    EXPECT_NEAR(Between(pipe.Convert(), -1.0, 2.0), -2.0 / 3.0, 1e-14);  // no plane cuts it: it stays open

    const Mesh holed = Without(Shapes::Sphere(3), [](const Triangle& t) { return t.TableIndex % 97 == 0; });
    EXPECT_NEAR(Between(holed.Convert(), -0.45, 0.6), Between(Shapes::Sphere(3), -0.45, 0.6), 1e-3);
}

}  // namespace
}  // namespace kyl::Data::Surface

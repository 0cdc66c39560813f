/*
 * Heals a solid whose upper face is folded in itself, and checks that the result is sound and has
 * the right volume. FannedPlate starts as a plain box; each Add puts a pocket or a raised letter
 * on it and keeps the expected volume up to date. The test runs the public HealMesh as a whole,
 * and compares with that volume.
 */
#include "kyl/algo/meshhealing/UnfoldFaces_internal.h"

#include <cmath>
#include <numbers>

#include <gtest/gtest.h>

#include "kyl/algo/meshhealing/HealMesh.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

using namespace Testing;

// A plate of 20 x 20 x 3 with pockets and raised letters in its upper face. That face is a fan from one of its corners
// to all borders, which covers it once in sum only.
class FannedPlate {
public:
    FannedPlate() {
        for (const double z : {0.0, -3.0})
            for (const auto& [x, y] : {std::pair(0, 0), {20, 0}, {20, 20}, {0, 20}}) m_Points.emplace_back(x, y, z);
        m_Triangles = {{0, 1, 2}, {0, 2, 3}, {4, 6, 5}, {4, 7, 6}};
        for (unsigned i = 0; i < 4; ++i) AddWall(i + 4, (i + 1) % 4 + 4, i, (i + 1) % 4);
    }
    // Below the face, if the height is negative.
    void Add(const GPointDouble& center, const GVector3& size, double height) {
        constexpr unsigned Sides = 12;
        // Taken before the points grow: corner i of the ring on the face is first + i, and the one
        // at the height is first + Sides + i.
        const unsigned first = unsigned(m_Points.size());
        for (const double z : {0.0, height})
            for (unsigned i = 0; i < Sides; ++i) {
                const double angle = (i + 0.5) * 2.0 * std::numbers::pi / Sides;
                m_Points.push_back(center + GVector3(size.x * std::cos(angle), size.y * std::sin(angle), z));
            }
        for (unsigned i = 0; i < Sides; ++i) {
            const unsigned a = first + i, b = first + (i + 1) % Sides;
            // Turned against the face, so that in the sum with signs these twelve take the ring's
            // area away from it.
            m_Triangles.push_back({0, b, a});
            AddWall(a, b, a + Sides, b + Sides);
            if (i > 0 && i + 1 < Sides) m_Triangles.push_back({first + Sides, a + Sides, b + Sides});
        }
        m_Volume += Sides / 2.0 * std::sin(2.0 * std::numbers::pi / Sides) * size.x * size.y * height;
    }
    kyl::Mesh MakeMesh() const { return Shapes::FromArrays(m_Points, m_Triangles); }
    double GetVolume() const { return m_Volume; }

private:
    void AddWall(unsigned a, unsigned b, unsigned aboveA, unsigned aboveB) {
        m_Triangles.push_back({a, b, aboveB});
        m_Triangles.push_back({a, aboveB, aboveA});
    }

    std::vector<GPointDouble> m_Points;
    std::vector<Shapes::Corners> m_Triangles;
    double m_Volume = 20 * 20 * 3;
};

TEST(UnfoldFaces, APlateWithFannedFacesHeals) {
    FannedPlate plate;
    for (int y = 1; y < 10; ++y)
        for (int x = 1; x < 10; ++x) plate.Add({2.0 * x, 2.0 * y, 0}, {0.7, 0.6, 0}, (x + y) % 3 == 0 ? 1 : -1);
    plate.Add({6, 9, 0}, {0.3, 0.9, 0}, 1);  // reaches over two pockets
    const Mesh mesh = plate.MakeMesh();
    const auto [healed, code] = Experimental::HealMesh::Compute({&mesh, 1e-4});
    EXPECT_EQ(code, Experimental::HealMesh::ExitCode::Success);
    EXPECT_EQ(healed.FailedPartCount, 0u);
    ExpectSolid(healed.Mesh);
    // 54 pockets and 27 letters of 1.26 each, and the long letter of 0.81, make 1200 - 34.02 +
    // 0.81 = 1166.79. The sum holds where the long letter overlaps pockets, too, as it lies above
    // z = 0 and they below.
    EXPECT_NEAR(healed.Mesh.ComputeVolume(), plate.GetVolume(), 1e-6);
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details

#include "kyl/data/primitive/VertexNormal.h"

#include <gtest/gtest.h>

#include <memory>
#include <numbers>

namespace kyl::Data::Primitive {
namespace {

GVector3 Normal(const Triangle& t) { return GVector3(t.Corner(0), t.Corner(1), t.Corner(2), true); }

// Triangles around a tip, with the given heights of their outer corners; the last one closes the fan, or is left out.
struct Fan {
    MeshVertex Tip{0.0, 0.0, 0.0};
    std::vector<std::unique_ptr<MeshVertex>> Rim;
    std::vector<std::unique_ptr<Triangle>> Triangles;

    Fan(const std::vector<double>& heights, bool closed) {
        const std::size_t n = heights.size();
        for (std::size_t i = 0; i < n; ++i) {
            const double angle = 2.0 * std::numbers::pi * double(i) / double(n);
            Rim.push_back(std::make_unique<MeshVertex>(std::cos(angle), std::sin(angle), heights[i]));
        }
        for (std::size_t i = 0; i + !closed < n; ++i) {
            Triangles.push_back(std::make_unique<Triangle>(&Tip, Rim[i].get(), Rim[(i + 1) % n].get()));
            const GVector3 normal = Normal(*Triangles[i]);
            for (std::size_t k = 0; k < 3; ++k)
                Triangles[i]->CompressedNormal[k] = static_cast<signed char>(std::lround(127.0 * normal[k]));
        }
        for (std::size_t i = 0; i + !closed < n; ++i)
            Triangles[i]->SetNeighbor(0, Triangles[(i + Triangles.size() - 1) % Triangles.size()].get(), true, 0);
    }
};

TEST(VertexNormal, AnyStartOfAFan) {
    for (const bool closed : {false, true}) {
        SCOPED_TRACE(closed);
        const Fan fan({0.1, 0.5, 0.2, -0.3, 0.4, 0.0}, closed);
        GVector3 expected;
        for (const auto& t : fan.Triangles) {
            const double cosine =
                Dot((t->Corner(1) - t->Corner(0)).Normalized(), (t->Corner(2) - t->Corner(0)).Normalized());
            expected += std::acos(cosine) * Normal(*t);
        }
        expected.Normalize();
        for (const auto& t : fan.Triangles) {
            GVector3 normal;
            EXPECT_TRUE(KylGeom::ComputeVertexNormal(normal, fan.Tip, t.get(), -2.0));
            EXPECT_NEAR(normal.Length(), 1.0, 1e-12);
            EXPECT_LT((normal - expected).Length(), 0.01) << "as compressed normals are";
        }
    }
}

TEST(VertexNormal, StopsAtTurns) {
    const Fan flat({0, 0, 0, 0, 0}, true), steep({9, -9, 9, -9, 9, -9}, true);
    GVector3 normal;
    EXPECT_TRUE(KylGeom::ComputeVertexNormal(normal, flat.Tip, flat.Triangles[2].get(), 0.5));
    EXPECT_TRUE(normal == GVector3(0, 0, 1));
    EXPECT_FALSE(KylGeom::ComputeVertexNormal(normal, steep.Tip, steep.Triangles[2].get(), 0.9));
    EXPECT_FALSE(KylGeom::ComputeVertexNormal(normal, steep.Tip, flat.Triangles[2].get(), -2.0)) << "not its corner";
    EXPECT_FALSE(KylGeom::ComputeVertexNormal(normal, flat.Tip, nullptr, -2.0));
}

}  // namespace
}  // namespace kyl::Data::Primitive

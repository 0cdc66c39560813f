/*
 * Builds point clouds whose outward normals are known, turns about half of these normals over, and
 * has UnifySides work out which ones to turn back. The true normals stay in the Scan as the answer
 * to compare with. A result is judged by whether sides agree with one another, not by whether they
 * point outwards, because the points alone don't settle that.
 */
#include "kyl/partition/UnifySides_internal.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/partition/KDTree.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition {
namespace {

using Testing::Random;

struct Scan {
    std::vector<GPointDouble> Points;
    std::vector<GVector3> Normals;  // outwards
};

// Sheets with round edges, so thin that the nearest neighbours of many points lie on the other face.
Scan ThinSheets(int count) {
    constexpr double Width = 20.0, Radius = 0.5, Turn = std::numbers::pi * Radius;
    Scan scan;
    Random random;
    for (int i = 0; i < 4000 * count; ++i) {
        // The outline of a sheet is unrolled into one length: a flat face, a half turn around the
        // edge, then both again mirrored. On the first half, along = 20 + π/4 gives angle π/2,
        // normal (1, 0, 0) and x = 10.5.
        const double along = random.Number(0.0, 2.0 * (Width + Turn)), half = std::fmod(along, Width + Turn);
        const double angle = std::max(half - Width, 0.0) / Radius;
        const GVector3 normal = GVector3(std::sin(angle), 0.0, std::cos(angle)) * (half == along ? 1.0 : -1.0);
        const double x = (std::min(half, Width) - Width / 2.0) * (half == along ? 1.0 : -1.0);
        const GPointDouble middle(x, random.Number(0.0, 20.0), i % count * 100.0);
        scan.Points.push_back(middle + normal * Radius);
        scan.Normals.push_back(normal);
    }
    return scan;
}

// With sharp edges, which a plane through neighbours cuts off. The noise is a third of the spacing, so many points lie
// over one another.
Scan NoisyCube() {
    constexpr double Half = 15.0, Noise = 0.3, Reach = 1.0;
    Scan scan;
    Random random;
    for (int i = 0; i < 6 * 900; ++i) {
        GPointDouble p = random.Point(-Half, Half);
        p[i % 3] = i % 2 == 0 ? Half : -Half;
        // Near an edge the normals of the faces mix: (15, 14.5, 3) leads to (15, 14.5, 0) before
        // normalizing.
        GVector3 normal;
        for (int a = 0; a < 3; ++a)
            if (std::abs(p[a]) > Half - Reach) normal[a] = p[a];
        const double off = random.Gaussian(Noise);
        scan.Points.push_back(p + random.Direction() * off);
        scan.Normals.push_back((normal.Normalized() + random.Direction() * Noise).Normalized());
    }
    return scan;
}

std::vector<GVector3> TurnedAtRandom(std::vector<GVector3> normals) {
    Random random;
    for (GVector3& normal : normals)
        if (random.Index(2) == 0) normal = -normal;
    return normals;
}

TEST(UnifySides, FollowThinSheetsAroundTheirEdges) {
    const Scan scan = ThinSheets(2);
    const std::vector<GVector3> normals = TurnedAtRandom(scan.Normals);
    std::vector<std::uint8_t> hasSide(normals.size());
    hasSide[6] = true;  // on the first sheet

    const auto [isTurned, pieces] = UnifySides(scan.Points, normals, Octree3D::KDTree(scan.Points), hasSide);
    ASSERT_EQ(pieces.size(), 2u);
    for (std::size_t p = 0; p < 2; ++p) {
        const auto isOutwards = [&](std::uint32_t i) {
            return (Dot(scan.Normals[i], normals[i]) > 0.0) != isTurned[i];
        };
        EXPECT_EQ(pieces[p].size(), 4000u);
        for (const std::uint32_t i : pieces[p]) {
            ASSERT_EQ(i % 2, p);
            // Point 6 may have been turned inwards and still keeps its side, so each sheet is
            // compared with its own first point.
            ASSERT_EQ(isOutwards(i), isOutwards(pieces[p][0])) << i;
        }
    }
    EXPECT_FALSE(isTurned[6]);
}

TEST(UnifySides, CrossSharpEdgesOfANoisyScan) {
    const Scan scan = NoisyCube();
    const std::vector<GVector3> normals = TurnedAtRandom(scan.Normals);
    const auto [isTurned, pieces] = UnifySides(scan.Points, normals, Octree3D::KDTree(scan.Points));
    std::size_t outwards = 0;
    for (std::size_t i = 0; i < normals.size(); ++i)
        outwards += (Dot(scan.Normals[i], normals[i]) > 0.0) != isTurned[i];
    // No side is known here, so the cube may come out inside out as a whole. The smaller camp
    // counts as wrong and must stay below 54 of 5400.
    EXPECT_LT(std::min(outwards, normals.size() - outwards), normals.size() / 100);
}

}  // namespace
}  // namespace kyl::Partition

/*
 * Checks ComputePointOnSurface on made-up clouds whose true surface is known: a sheet, stripes on
 * a plane, the corner of a block, a ball and a thin wall. Each test fills a cloud, builds an
 * octree over it and walks its points with a cursor. A point's coordinates belong to its subset,
 * whose matrix takes them to the place where the selection of neighbours is centred.
 */
#include "kyl/algo/approximation/PolynomialSmoothing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/partition/selection/point/SelPrcNormalComputation.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxBaseMultiPointCursor.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Partition::Octree3D;

// Heights over a grid with steps of 0.1, which leaves out its middle, the origin.
PointCloud Sheet(double (*height)(int i, int j)) {
    // 960 points from -1.5 to 1.5 along x and y. With the middle free, a point added there has to
    // take its height from its neighbours.
    PointCloud cloud;
    for (int i = -15; i <= 15; ++i)
        for (int j = -15; j <= 15; ++j)
            if (i != 0 || j != 0) cloud.AddPoint({0.1 * i, 0.1 * j, height(i, j)});
    return cloud;
}

TEST(PolynomialSmoothing, APointAboveASheet) {
    const GPointDouble above(0.0, 0.0, 0.03);
    // In x and y this is 0.2 * (x² + y²), which a cubic follows exactly, so the point must come
    // down from 0.03 to 0.
    const auto bowl = [](int i, int j) { return 0.002 * (i * i + j * j); };
    // The remainder jumps from one grid point to the next, with heights from -1.5 to 1.5. Adding
    // 310 = 10 * 31 only keeps the dividend positive: its least value is -15 * 19 + 310 = 25.
    const auto thicket = [](int i, int j) { return 0.1 * ((i * 7 + j * 12 + 310) % 31 - 15); };
    // For too few neighbours the radius is 0.07. Even 2.8 times as much, 0.196, reaches only the 8
    // grid points next to the middle, and a cubic has 10 coefficients.
    const struct {
        const char* name;
        double (*height)(int, int);
        double radius;
        GVector3 scanner;
        double z, normalZ;  // the normal without its sign, if the scanner isn't known
    } cases[] = {
        {"comes down to the bowl", bowl, 1.05, {}, 0.0, 1.0},
        {"the normal faces the scanner", bowl, 1.05, {0, 0, -1}, 0.0, -1.0},
        {"too few neighbours", bowl, 0.07, {}, above.z, 0.0},
        {"too few, but a scanner", bowl, 0.07, {0, 0, -1}, above.z, -1.0},
        {"no surface", thicket, 0.5, {}, above.z, 0.0},
    };
    for (const auto& [name, height, radius, scanner, z, normalZ] : cases) {
        SCOPED_TRACE(name);
        PointCloud cloud = Sheet(height);
        cloud.AddPoint(above);
        if (scanner.z != 0.0) cloud.Convert().SetScanningDirection(scanner);
        const std::unique_ptr<VoxBaseMulti> octree(cloud.Convert().OctreeCreate(0.2, 12, 4, 1, 0.0, nullptr, nullptr));
        VoxBaseMultiPointCursor cursor(octree.get(), 1, nullptr, nullptr, false);
        // No other point lies in this place. The loop counts on finding it in the cloud.
        while (!(cursor.GetCurrent().Subset->GetMatrix() * GPointDouble(*cursor.GetCurrent().Point)).IsEqual(above))
            cursor.Next();

        Partition::Selection::SelPrcNormalComputation neighbours(radius, above, 10000, nullptr);
        GVector3 normal;
        const GPointDouble p =
            PolynomialSmoothing::ComputePointOnSurface(neighbours, cursor.GetCurrent(), normal, *octree);
        EXPECT_TRUE(p.IsEqual({0.0, 0.0, z}, 0.001)) << p.z;
        EXPECT_NEAR(scanner.z != 0.0 ? normal.z : std::abs(normal.z), normalZ, 1e-3);
        EXPECT_EQ(neighbours.m_UsedVoxels, nullptr);
    }
}

// Stripes 1 apart, on a plane with noise. Only one of them passes near a point.
TEST(PolynomialSmoothing, TheStripesOfAScannerLoseTheirNoise) {
    const GVector3 noise(0.0, 1e-4, 0.05);
    Testing::Random random(1);
    PointCloud cloud;
    for (int stripe = -3; stripe <= 3; ++stripe)
        for (int i = -60; i <= 60; ++i)
            cloud.AddPoint(
                random.Point(GPointDouble(0.05 * i, stripe, 0.0) - noise, GPointDouble(0.05 * i, stripe, 0.0) + noise));
    const std::unique_ptr<VoxBaseMulti> octree(cloud.Convert().OctreeCreate(0.2, 12, 4, 1, 0.0, nullptr, nullptr));
    VoxBaseMultiPointCursor cursor(octree.get(), 1, nullptr, nullptr, false);
    double before = 0.0, after = 0.0;  // sums of squares
    for (; !cursor.IsAtEnd(); cursor.Next()) {
        const PointInfo& point = cursor.GetCurrent();
        const GPointDouble place = point.Subset->GetMatrix() * GPointDouble(*point.Point);
        // The cloud reaches out to 3, so a radius of 1.2 around the points that are kept finds
        // others on all sides.
        if (std::max(std::abs(place.x), std::abs(place.y)) > 1.5) continue;
        Partition::Selection::SelPrcNormalComputation neighbours(1.2, place, 10000, nullptr);
        GVector3 normal;
        const GPointDouble p = PolynomialSmoothing::ComputePointOnSurface(neighbours, point, normal, *octree);
        before += place.z * place.z, after += p.z * p.z;
    }
    // The true height is 0, so z itself is the error. A sixth of the squares means that the root
    // mean square shrinks by more than sqrt(6), about 2.4 times.
    EXPECT_LT(after, before / 6.0);
}

// The three faces of a block that meet at the origin.
TEST(PolynomialSmoothing, NoPointSwingsOutBesideACorner) {
    PointCloud cloud;
    for (int i = 0; i < 15; ++i) {
        for (int j = 0; j < 15; ++j) {
            const double u = -0.1 * i - 0.05, v = -0.1 * j - 0.05;
            for (const GPointDouble& p : {GPointDouble(u, v, 0.0), GPointDouble(0.0, u, v), GPointDouble(v, 0.0, u)})
                cloud.AddPoint(p);
        }
    }
    const std::unique_ptr<VoxBaseMulti> octree(cloud.Convert().OctreeCreate(0.2, 12, 4, 1, 0.0, nullptr, nullptr));
    VoxBaseMultiPointCursor cursor(octree.get(), 1, nullptr, nullptr, false);
    for (; !cursor.IsAtEnd(); cursor.Next()) {
        const PointInfo& point = cursor.GetCurrent();
        const GPointDouble place = point.Subset->GetMatrix() * GPointDouble(*point.Point);
        Partition::Selection::SelPrcNormalComputation neighbours(0.5, place, 10000, nullptr);
        GVector3 normal;
        const GPointDouble p = PolynomialSmoothing::ComputePointOnSurface(neighbours, point, normal, *octree);
        // The block lies where all coordinates are negative, and on its faces the largest one is
        // 0. So the largest coordinate tells how far a point has swung outwards.
        EXPECT_LT(std::max({p.x, p.y, p.z}), 0.04) << place.x << ' ' << place.y << ' ' << place.z;
    }
}

// How far some of the points end up from their surface, in rising order.
std::vector<double> ErrorsAfter(const PointCloud& cloud, double radius,
                                const std::function<double(const GPointDouble&)>& distance) {
    const std::unique_ptr<VoxBaseMulti> octree(cloud.Convert().OctreeCreate(0.2, 12, 4, 1, 0.0, nullptr, nullptr));
    std::vector<double> errors;
    int i = 0;
    for (VoxBaseMultiPointCursor cursor(octree.get(), 1, nullptr, nullptr, false); !cursor.IsAtEnd(); cursor.Next()) {
        if (i++ % 7 != 0) continue;
        const PointInfo& point = cursor.GetCurrent();
        const GPointDouble place = point.Subset->GetMatrix() * GPointDouble(*point.Point);
        Partition::Selection::SelPrcNormalComputation neighbours(radius, place, 10000, nullptr);
        GVector3 normal;
        errors.push_back(distance(PolynomialSmoothing::ComputePointOnSurface(neighbours, point, normal, *octree)));
    }
    std::ranges::sort(errors);
    return errors;
}

TEST(PolynomialSmoothing, ExactPointsOfABallStayOnIt) {
    Testing::Random random(1);
    PointCloud cloud;
    for (int i = 0; i < 20'000; ++i) cloud.AddPoint(GPointDouble() + random.Direction());
    const auto errors =
        ErrorsAfter(cloud, 0.3, [](const GPointDouble& p) { return std::abs(GVector3(p).Length() - 1.0); });
    // A unit ball falls away from its tangent plane by r² / 2 + r⁴ / 8 and higher terms, and a
    // cubic has none for r⁴. At r = 0.3 that part is about 0.001, and the limit for the worst
    // point is half of it.
    EXPECT_LT(errors.back(), 5e-4);
}

TEST(PolynomialSmoothing, WallsThinnerThanTheRadiusKeepTheirSides) {
    constexpr double thickness = 0.4, noise = 0.03;
    Testing::Random random(1);
    PointCloud cloud;
    // Even points go to the side at 0, odd ones to the side at 0.4. The radius of 0.5 reaches
    // across the wall, but half of it, 0.25, doesn't.
    for (int i = 0; i < 5000; ++i)
        cloud.AddPoint(
            {random.Number(-2.5, 2.5), random.Number(-2.5, 2.5), i % 2 * thickness + random.Gaussian(noise)});
    const auto errors = ErrorsAfter(
        cloud, 0.5, [=](const GPointDouble& p) { return std::min(std::abs(p.z), std::abs(p.z - thickness)); });
    // With 715 errors the index is 572, so 573 of them must be below 0.03. A surface midway
    // between the sides would be off by 0.2.
    EXPECT_LT(errors[errors.size() * 8 / 10], noise);
}

}  // namespace
}  // namespace kyl::Algo::Approximation

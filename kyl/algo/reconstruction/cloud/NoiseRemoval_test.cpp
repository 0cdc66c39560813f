#include "kyl/algo/reconstruction/cloud/NoiseRemoval_internal.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/testing/Random.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Reconstruction {
namespace {

// Scanners at both ends see the ground from opposite ways, and each of them sees a sheet from nearly the same one, be
// it from above or below. Level ground they see at half a degree.
TEST(NoiseRemoval, LowScannersTellTheSides) {
    constexpr double size = 60.0, noise = 0.3;
    const struct {
        const char* name;
        double thickness, wave, height, left;
    } cases[] = {{"ground", 0.0, 1.5, 90.0, 0.24},
                 {"level ground", 0.0, 0.0, 3.0, 0.24},
                 {"sheet", 1.0, 1.5, 90.0, 0.5},  // with the sides mixed up, more than the noise would be left
                 {"thicker sheet", 2.0, 1.5, 90.0, 0.5}};
    for (const auto& [name, thickness, wave, height, left] : cases) {
        SCOPED_TRACE(name);
        Testing::Random random;
        PointCloud cloud;
        std::vector<double> heights;
        for (const int side : {1, -1})
            for (const int end : {1, -1}) {
                const GPointDouble scanner(size * (0.5 + 5.0 * end), 0.5 * size, height * (thickness > 0.0 ? side : 1));
                cloud.NewPatch(heights.size() + 1, &scanner, nullptr, nullptr);
                for (int i = 0; i < 1800; ++i) {
                    const double x = random.Number(0, size), y = random.Number(0, size);
                    heights.push_back(wave * std::sin(x / 6.0) + 0.5 * side * thickness);
                    cloud.AddPoint({x, y, heights.back() + random.Gaussian(noise)});
                }
            }
        const PointCloud smooth = WithoutNoise(cloud, {.Deviation = noise, .Spacing = 1.0}, true, nullptr);
        double squares = 0.0;
        for (std::size_t i = 0; i < heights.size(); ++i) squares += std::pow(smooth.GetPoint(i).z - heights[i], 2);
        EXPECT_LT(std::sqrt(squares / double(heights.size())), left * noise);
    }
}

// One point in fifty lies two to three and a half point distances off a ball.
TEST(NoiseRemoval, StraysComeBack) {
    constexpr double noise = 0.3, radius = 30.0;
    constexpr std::size_t step = 50;
    Testing::Random random;
    PointCloud cloud;
    for (const GPointDouble& p : Testing::SurfacePoints::Sphere(11300, radius)) {
        const double off = cloud.GetPointCount() % step == 0 ? random.Number(2.0, 3.5) : 0.0;
        cloud.AddPoint(p + GVector3(p) * (off / radius) +
                       GVector3{random.Gaussian(noise), random.Gaussian(noise), random.Gaussian(noise)});
    }
    const PointCloud smooth = WithoutNoise(cloud, {.Deviation = noise, .Spacing = 1.0}, false, nullptr);
    int strays = 0, left = 0;
    for (std::uint64_t i = 0; i < cloud.GetPointCount(); i += step, ++strays)
        left += std::abs(GVector3(smooth.GetPoint(i)).Length() - radius) > 1.0;
    EXPECT_LT(left, 0.2 * strays);
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction

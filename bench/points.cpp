// The everyday loops over a million points, each beside the same loop written by hand on plain doubles.
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

#include "kyl/math/GPointSimple.h"
#include "kyl/math/Matrix3x4.h"

namespace {

using namespace kyl::Math::Algebra;

constexpr std::size_t Count = 1000000;

std::vector<GPointDouble> Points() {
    std::vector<GPointDouble> points(Count);
    for (std::size_t i = 0; i < Count; ++i) points[i] = {std::sin(double(i)), std::cos(double(i)), double(i) / Count};
    return points;
}
std::vector<double> Coordinates() {
    std::vector<double> coordinates;
    for (const GPointDouble& p : Points()) coordinates.insert(coordinates.end(), {p.x, p.y, p.z});
    return coordinates;
}
Matrix3x4 Motion() {
    Matrix3x4 motion;
    motion.InitRot({1, 2, 3}, GVector3(1, 1, 1), 0.3, 0);
    return motion;
}

void Transform(benchmark::State& state) {
    auto points = Points();
    const Matrix3x4 motion = Motion();
    for (auto _ : state) {
        for (GPointDouble& p : points) p *= motion;
        benchmark::ClobberMemory();
    }
}
void TransformByHand(benchmark::State& state) {
    auto c = Coordinates();
    const Matrix3x4 motion = Motion();
    const double m[12] = {motion.m[0][0], motion.m[0][1], motion.m[0][2], motion.m[1][0],
                          motion.m[1][1], motion.m[1][2], motion.m[2][0], motion.m[2][1],
                          motion.m[2][2], motion.t.x,     motion.t.y,     motion.t.z};
    for (auto _ : state) {
        for (std::size_t i = 0; i < c.size(); i += 3) {
            const double x = c[i], y = c[i + 1], z = c[i + 2];
            c[i] = m[0] * x + m[1] * y + m[2] * z + m[9];
            c[i + 1] = m[3] * x + m[4] * y + m[5] * z + m[10];
            c[i + 2] = m[6] * x + m[7] * y + m[8] * z + m[11];
        }
        benchmark::ClobberMemory();
    }
}

void Distance(benchmark::State& state) {
    const auto points = Points();
    const GPointDouble from(1, 2, 3);
    std::vector<double> distances(Count);
    for (auto _ : state) {
        for (std::size_t i = 0; i < distances.size(); ++i) distances[i] = (points[i] - from).Length();
        benchmark::ClobberMemory();
    }
}
void DistanceByHand(benchmark::State& state) {
    const auto c = Coordinates();
    const double fx = 1, fy = 2, fz = 3;
    std::vector<double> distances(Count);
    for (auto _ : state) {
        for (std::size_t i = 0; i < distances.size(); ++i) {
            const double x = c[3 * i] - fx, y = c[3 * i + 1] - fy, z = c[3 * i + 2] - fz;
            distances[i] = std::sqrt(x * x + y * y + z * z);
        }
        benchmark::ClobberMemory();
    }
}

void NearestStoredPoint(benchmark::State& state) {
    std::vector<GPointSimple> points;
    for (const GPointDouble& p : Points()) points.emplace_back(p);
    const GPointDouble from(1, 2, 3);
    for (auto _ : state) {
        double least = 1e300;
        for (const GPointSimple& p : points) least = std::min(least, (p - from).SquareLength());
        benchmark::DoNotOptimize(least);
    }
}
void NearestStoredPointByHand(benchmark::State& state) {
    std::vector<float> c;
    for (const double x : Coordinates()) c.push_back(float(x));
    const double fx = 1, fy = 2, fz = 3;
    for (auto _ : state) {
        double least = 1e300;
        for (std::size_t i = 0; i < c.size(); i += 3) {
            const double x = c[i] - fx, y = c[i + 1] - fy, z = c[i + 2] - fz, square = x * x + y * y + z * z;
            if (square < least) least = square;
        }
        benchmark::DoNotOptimize(least);
    }
}

void Box(benchmark::State& state) {
    const auto points = Points();
    for (auto _ : state) {
        GPointDouble low, high;
        GPointDouble::BoundingBox_Init(low, high);
        for (const GPointDouble& p : points) p.BoundingBox_Update(low, high);
        benchmark::DoNotOptimize(Dot(GVector3(low), GVector3(high)));
    }
}
void BoxByHand(benchmark::State& state) {
    const auto c = Coordinates();
    for (auto _ : state) {
        double lx = 2e100, ly = 2e100, lz = 2e100, hx = -2e100, hy = -2e100, hz = -2e100;
        for (std::size_t i = 0; i < c.size(); i += 3) {
            lx = std::min(lx, c[i]), ly = std::min(ly, c[i + 1]), lz = std::min(lz, c[i + 2]);
            hx = std::max(hx, c[i]), hy = std::max(hy, c[i + 1]), hz = std::max(hz, c[i + 2]);
        }
        benchmark::DoNotOptimize(lx * hx + ly * hy + lz * hz);
    }
}

void TriangleNormals(benchmark::State& state) {
    const auto points = Points();
    std::vector<GVector3> normals(Count);
    for (auto _ : state) {
        for (std::size_t i = 2; i < points.size(); ++i) {
            normals[i] = GVector3::GetNormal(points[i - 2], points[i - 1], points[i], true);
        }
        benchmark::ClobberMemory();
    }
}
void TriangleNormalsByHand(benchmark::State& state) {
    const auto c = Coordinates();
    std::vector<double> normals(3 * Count);
    for (auto _ : state) {
        for (std::size_t i = 6; i < c.size(); i += 3) {
            const double ax = c[i - 3] - c[i], ay = c[i - 2] - c[i + 1], az = c[i - 1] - c[i + 2];
            const double bx = c[i] - c[i - 6], by = c[i + 1] - c[i - 5], bz = c[i + 2] - c[i - 4];
            const double x = ay * bz - az * by, y = az * bx - ax * bz, z = ax * by - ay * bx;
            const double length = std::sqrt(x * x + y * y + z * z), scale = length < 1e-100 ? 0.0 : 1.0 / length;
            normals[i] = x * scale, normals[i + 1] = y * scale, normals[i + 2] = z * scale;
        }
        benchmark::ClobberMemory();
    }
}

#define KYL_BENCHMARK(name) BENCHMARK(name)->Unit(benchmark::kMillisecond)
KYL_BENCHMARK(Transform);
KYL_BENCHMARK(TransformByHand);
KYL_BENCHMARK(Distance);
KYL_BENCHMARK(DistanceByHand);
KYL_BENCHMARK(NearestStoredPoint);
KYL_BENCHMARK(NearestStoredPointByHand);
KYL_BENCHMARK(Box);
KYL_BENCHMARK(BoxByHand);
KYL_BENCHMARK(TriangleNormals);
KYL_BENCHMARK(TriangleNormalsByHand);

}  // namespace

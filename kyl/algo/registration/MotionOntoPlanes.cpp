// Least squares of the distances, which are linear in a small motion (Chen and Medioni, 1992). Tukey's biweight leaves
// wrong pairs aside: points on the other side of a thin wall, beyond the overlap, or astray. At first no one can tell
// which these are, so all count, and the reach shrinks only as fast as the points come into place.
#include "kyl/algo/registration/MotionOntoPlanes_internal.h"

#include <algorithm>
#include <cmath>
#include <Eigen/Dense>
#include <vector>

#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Registration {

namespace {

using Matrix6 = Eigen::Matrix<double, 6, 6>;
using Vector6 = Eigen::Matrix<double, 6, 1>;

constexpr int Rounds = 3;  // the weights change with the distances

// The reach never shrinks below half of the last one, unless that is many times the last motion: then nothing more
// comes from afar.
constexpr double LargestShrinkage = 0.5, ReachInMotions = 20.0;

// Three tenths of the distances of a normal distribution lie within 0.385 deviations. This many hold even where most
// pairs are wrong.
constexpr double CertainShare = 0.3, CertainDeviations = 0.3853;
constexpr double ReachInDeviations = 4.5;
// Of those within the last reach. Without it, points that lie exactly in place would outvote the few that don't yet.
constexpr double ReachInRootMeanSquares = 2.0;

// How much a motion of the points costs by itself, against their distances from the planes: it keeps still what the
// planes leave free.
constexpr double Hold = 1e-3;

struct Equations {
    Matrix6 Products = Matrix6::Zero();
    Vector6 Right = Vector6::Zero();

    void Add(const GVector3& arm, const GVector3& normal, double height, double weight) {
        const GVector3 turn = Cross(arm, normal);
        const Vector6 row{turn.x, turn.y, turn.z, normal.x, normal.y, normal.z};
        Products += weight * row * row.transpose();
        Right += weight * height * row;
        const Eigen::Vector3d a{arm.x, arm.y, arm.z};
        Products.topLeftCorner<3, 3>() -= Hold * weight * a * a.transpose();
        Products.diagonal().head<3>().array() += Hold * weight * arm.SquareLength();
        Products.diagonal().tail<3>().array() += Hold * weight;
    }
    Equations& operator+=(const Equations& other) {
        Products += other.Products;
        Right += other.Right;
        return *this;
    }
};

double RootMeanSquareWithin(std::span<const double> distances, double reach) {
    double sum = 0.0, count = 0.0;
    for (const double d : distances)
        if (d <= reach) sum += d * d, ++count;
    return count > 0.0 ? std::sqrt(sum / count) : 0.0;
}

}  // namespace

Matrix3x4 MotionOntoPlanes(std::span<const GPointDouble> points, std::span<const GPointDouble> places,
                           std::span<const GVector3> normals, Reach& reach) {
    const std::size_t n = points.size();
    Matrix3x4 motion;
    if (n == 0) return motion;
    GVector3 sum;
    for (const GPointDouble& p : points) sum += p - points[0];
    const GPointDouble centre = points[0] + sum / double(n);

    std::vector<double> heights(n), distances(n);
    for (int round = 0; round < Rounds; ++round) {
        for (std::size_t i = 0; i < n; ++i) {
            heights[i] = Dot(places[i] - motion * points[i], normals[i]);
            distances[i] = std::abs(heights[i]);
        }
        if (std::isinf(reach.LeastNext)) {
            reach.Now = 3.0 * *std::ranges::max_element(distances);  // nearly all the same
        } else {
            const double typical = RootMeanSquareWithin(distances, reach.Now);
            const auto certain = distances.begin() + std::ptrdiff_t(CertainShare * double(n));
            std::ranges::nth_element(distances, certain);
            reach.Now = std::max(
                {ReachInDeviations / CertainDeviations * *certain, ReachInRootMeanSquares * typical, reach.LeastNext});
        }
        if (!(reach.Now > 0.0)) break;

        const auto add = [&](const auto& chunk, Equations equations) {
            for (const std::size_t i : chunk) {
                const double share = heights[i] / reach.Now, rest = 1.0 - share * share;
                if (rest > 0.0) equations.Add(motion * points[i] - centre, normals[i], heights[i], rest * rest);
            }
            return equations;
        };
        const auto join = [](Equations a, const Equations& b) { return a += b; };
        const Equations equations = Multithread::TBBHelper::ParallelDeterministicReduce(
            Multithread::Indices<std::size_t>(0, n), Equations(), add, join);
        const Vector6 x = equations.Products.ldlt().solve(equations.Right);
        if (!x.allFinite()) break;

        Matrix3x4 step;
        if (const GVector3 turn(x[0], x[1], x[2]); turn.IsValid())
            step.InitRot(centre, turn.Normalized(), turn.Length(), 0);
        step.t += GVector3(x[3], x[4], x[5]);
        motion = step * motion;
    }
    double largestSquare = 0.0, squares = 0.0;
    for (const GPointDouble& p : points) {
        const double square = (motion * p - p).SquareLength();
        largestSquare = std::max(largestSquare, square);
        squares += square;
    }
    reach.LastMove = std::sqrt(squares / double(n));
    reach.LeastNext = std::min(LargestShrinkage * reach.Now, ReachInMotions * std::sqrt(largestSquare));
    return motion;
}

}  // namespace kyl::Algo::Registration

// Least squares of the distances, which are linear in small motions (Chen and Medioni, 1992), for all bodies at once
// (Neugebauer, 1997). Tukey's biweight leaves wrong pairs aside: points on the other side of a thin wall, beyond the
// overlap, or astray. At first no one can tell which these are, so all count, and the reach shrinks only as fast as the
// points come into place.
#include "kyl/algo/registration/MotionOntoPlanes_internal.h"

#include <algorithm>
#include <cmath>
#include <Eigen/Dense>
#include <Eigen/SparseCholesky>
#include <utility>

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

// A relative motion of two bodies by the turn w and the move t takes a point at the arm a by w x a + t.
struct Equations {
    Matrix6 Products = Matrix6::Zero();
    Vector6 Right = Vector6::Zero();

    void Add(const GVector3& arm, const GVector3& normal, double height, double weight) {
        const GVector3 turn = Cross(arm, normal);
        const Vector6 row{turn.x, turn.y, turn.z, normal.x, normal.y, normal.z};
        Products += weight * row * row.transpose();
        Right += weight * height * row;
        const double hold = Hold * weight;
        const Eigen::Vector3d a{arm.x, arm.y, arm.z};
        Products.topLeftCorner<3, 3>() -= hold * a * a.transpose();
        Products.diagonal().head<3>().array() += hold * arm.SquareLength();
        Products.diagonal().tail<3>().array() += hold;
        for (int i = 0; i < 3; ++i) {
            const int j = (i + 1) % 3, k = (i + 2) % 3;
            Products(j, 3 + k) -= hold * a[i], Products(3 + k, j) -= hold * a[i];
            Products(k, 3 + j) += hold * a[i], Products(3 + j, k) += hold * a[i];
        }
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

double NextReach(const Reach& reach, std::vector<double>& distances) {
    if (std::isinf(reach.LeastNext)) return 3.0 * *std::ranges::max_element(distances);  // nearly all the same
    const double typical = RootMeanSquareWithin(distances, reach.Now);
    const auto certain = distances.begin() + std::ptrdiff_t(CertainShare * double(distances.size()));
    std::ranges::nth_element(distances, certain);
    return std::max(
        {ReachInDeviations / CertainDeviations * *certain, ReachInRootMeanSquares * typical, reach.LeastNext});
}

// The equations of each contact tell only how its two bodies should move against each other. Gives a turn and a move
// for each body but the first, one after the other; or nothing when they can't be told.
Eigen::VectorXd SolveTogether(std::span<const PointsOnPlanes> contacts, const std::vector<Equations>& equations,
                              std::size_t bodyCount) {
    constexpr double Ridge = 1e-9;  // bodies that have no contact with the first stay where they are
    const auto size = Eigen::Index(6 * (bodyCount - 1));
    std::vector<Eigen::Triplet<double>> entries;
    Eigen::VectorXd right = Eigen::VectorXd::Zero(size), diagonal = Eigen::VectorXd::Zero(size);
    for (std::size_t k = 0; k < contacts.size(); ++k) {
        const std::pair<std::size_t, double> sides[] = {{contacts[k].PointBody, 1.0}, {contacts[k].PlaneBody, -1.0}};
        for (const auto& [row, rowSign] : sides) {
            if (row == 0) continue;
            const auto at = Eigen::Index(6 * (row - 1));
            right.segment<6>(at) += rowSign * equations[k].Right;
            diagonal.segment<6>(at) += equations[k].Products.diagonal();
            for (const auto& [column, columnSign] : sides) {
                if (column == 0) continue;
                for (int i = 0; i < 6; ++i)
                    for (int j = 0; j < 6; ++j)
                        entries.emplace_back(at + i, Eigen::Index(6 * (column - 1)) + j,
                                             rowSign * columnSign * equations[k].Products(i, j));
            }
        }
    }
    for (Eigen::Index i = 0; i < size; ++i) entries.emplace_back(i, i, diagonal[i] > 0.0 ? Ridge * diagonal[i] : 1.0);
    Eigen::SparseMatrix<double> matrix(size, size);
    matrix.setFromTriplets(entries.begin(), entries.end());
    const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(matrix);
    if (solver.info() != Eigen::Success) return {};
    Eigen::VectorXd x = solver.solve(right);
    return x.allFinite() ? x : Eigen::VectorXd();
}

GPointDouble CentreOf(std::span<const PointsOnPlanes> contacts, std::size_t count) {
    const GPointDouble& origin = contacts.front().Points.front();
    GVector3 sum;
    for (const PointsOnPlanes& contact : contacts)
        for (const GPointDouble& p : contact.Points) sum += p - origin;
    return origin + sum / double(count);
}

}  // namespace

std::vector<Matrix3x4> MotionsOntoPlanes(std::span<const PointsOnPlanes> contacts, std::size_t bodyCount,
                                         Reach& reach) {
    std::vector<Matrix3x4> motions(bodyCount);
    std::size_t count = 0;
    for (const PointsOnPlanes& contact : contacts) count += contact.Points.size();
    if (count == 0) return motions;
    const GPointDouble centre = CentreOf(contacts, count);

    std::vector<double> distances(count);
    std::vector<std::vector<double>> heights(contacts.size());
    for (int round = 0; round < Rounds; ++round) {
        auto distance = distances.begin();
        for (std::size_t k = 0; k < contacts.size(); ++k) {
            const auto& [pointBody, planeBody, points, places, normals] = contacts[k];
            const Matrix3x4 toPlanes = motions[planeBody].Inverse() * motions[pointBody];
            heights[k].resize(points.size());
            for (std::size_t i = 0; i < points.size(); ++i) {
                heights[k][i] = Dot(places[i] - toPlanes * points[i], normals[i]);
                *distance++ = std::abs(heights[k][i]);
            }
        }
        reach.Now = NextReach(reach, distances);
        if (!(reach.Now > 0.0)) break;

        std::vector<Equations> equations;
        for (std::size_t k = 0; k < contacts.size(); ++k) {
            const PointsOnPlanes& contact = contacts[k];
            const Matrix3x4 &ofPoints = motions[contact.PointBody], &ofPlanes = motions[contact.PlaneBody];
            const auto add = [&](const auto& chunk, Equations sums) {
                for (const std::size_t i : chunk) {
                    const double height = heights[k][i], share = height / reach.Now, rest = 1.0 - share * share;
                    if (rest > 0.0)
                        sums.Add(ofPoints * contact.Points[i] - centre, ofPlanes * contact.Normals[i], height,
                                 rest * rest);
                }
                return sums;
            };
            const auto join = [](Equations a, const Equations& b) { return a += b; };
            equations.push_back(Multithread::TBBHelper::ParallelDeterministicReduce(
                Multithread::Indices<std::size_t>(0, contact.Points.size()), Equations(), add, join));
        }
        const Eigen::VectorXd x = SolveTogether(contacts, equations, bodyCount);
        if (x.size() == 0) break;

        for (std::size_t body = 1; body < bodyCount; ++body) {
            const auto at = Eigen::Index(6 * (body - 1));
            Matrix3x4 step;
            if (const GVector3 turn(x[at], x[at + 1], x[at + 2]); turn.IsValid())
                step.InitRot(centre, turn.Normalized(), turn.Length(), 0);
            step.t += GVector3(x[at + 3], x[at + 4], x[at + 5]);
            motions[body] = step * motions[body];
        }
    }
    double largestSquare = 0.0, squares = 0.0;
    for (const PointsOnPlanes& contact : contacts) {
        const Matrix3x4 &ofPoints = motions[contact.PointBody], &ofPlanes = motions[contact.PlaneBody];
        for (const GPointDouble& p : contact.Points) {
            const double square = (ofPoints * p - ofPlanes * p).SquareLength();
            largestSquare = std::max(largestSquare, square);
            squares += square;
        }
    }
    reach.LastMove = std::sqrt(squares / double(count));
    reach.LeastNext = std::min(LargestShrinkage * reach.Now, ReachInMotions * std::sqrt(largestSquare));
    return motions;
}

bool Settling::IsSettled(const Reach& reach) {
    constexpr int MostPasses = 20;  // few samples may send the steps in circles
    constexpr double Negligible = 0.03;
    const double move = reach.LastMove;
    if (m_PassCount++ > 0) m_Rate = m_Move > 0.0 ? std::min(move / m_Move, 1.0) : 0.0;
    const bool isReachSettled = reach.Now > 0.7 * m_Reach;
    m_Move = move;
    m_Reach = reach.Now;
    return m_PassCount == MostPasses || (isReachSettled && m_Rate * move <= Negligible * reach.Now);
}

}  // namespace kyl::Algo::Registration

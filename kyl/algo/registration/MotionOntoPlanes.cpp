// Least squares of the distances, which are linear in small motions (Chen and Medioni, 1992), for all bodies at once
// (Neugebauer, 1997). Tukey's biweight leaves wrong pairs aside: points on the other side of a thin wall, beyond the
// overlap, or astray. At first no one can tell which these are, so all count, and the reach shrinks only as fast as the
// points come into place.
//
// On a plane, a tube or a ball, nothing holds the points along the surface but noise: it tilts the planes a little, and
// so would pull the points back and forth, farther with each step. Such motions are told by two signs. The planes tilt
// along them no more than the normals of both surfaces disagree; and where they do tilt, the other surface knows
// nothing of it, while a true shape shows in both. These motions are taken back. All this waits until most pairs are
// right.
#include "kyl/algo/registration/MotionOntoPlanes_internal.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <Eigen/Dense>
#include <Eigen/SparseCholesky>
#include <functional>
#include <numbers>
#include <optional>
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
constexpr double ReachInDeviations = 4.5;  // what lies farther off is no noise
// Of those within the last reach. Without it, points that lie exactly in place would outvote the few that don't yet.
constexpr double ReachInRootMeanSquares = 2.0;

// How much a motion of the points costs by itself, against their distances from the planes: it keeps still what the
// planes leave free.
constexpr double Hold = 1e-3;

// Wrong pairs are left aside once the reach shrinks by less than this from step to step.
constexpr double SteadyShrinkage = 0.7;

// The squares of tilts that may be noise, in mean squares: some normals are much worse than most.
constexpr double LargestNoise = 3.0;
// The normals of two noisy surfaces agree by chance, as much as this divided by the root of their number: neighbours
// share their points, so they count less than as many single ones.
constexpr double ChanceOfOne = 5.0, LargestChance = 0.5;

// On all cores.
template <class F>
void ForEachPoint(const PointsOnPlanes& contact, const F& f) {
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(contact.Points), f);
}

// A relative motion of two bodies by the turn w and the move t takes a point at the arm a by w x a + t. Multiplied by
// its row, that is the way along the normal.
Vector6 RowOf(const GVector3& arm, const GVector3& normal) {
    const GVector3 turn = Cross(arm, normal);
    return {turn.x, turn.y, turn.z, normal.x, normal.y, normal.z};
}

// Each matrix M gives a motion x the sum x M x.
struct Equations {
    Matrix6 AcrossPlanes = Matrix6::Zero();  // squares of the ways across the planes
    Matrix6 AcrossOwn = Matrix6::Zero();     // and across the surface to which the points belong
    Matrix6 AcrossBoth = Matrix6::Zero();    // products of the two
    Matrix6 Moves = Matrix6::Zero();         // squares of the whole ways
    Vector6 Right = Vector6::Zero();
    double Count = 0.0;
    double Noise = 0.0, Chance = 0.0;  // see NoiseOfNormals and ChanceOfAll

    void Add(const GVector3& arm, const GVector3& normal, const GVector3& ownNormal, double height, double weight) {
        const Vector6 row = RowOf(arm, normal), ownRow = RowOf(arm, ownNormal);
        AcrossPlanes.noalias() += weight * row * row.transpose();
        AcrossOwn.noalias() += weight * ownRow * ownRow.transpose();
        AcrossBoth += 0.5 * weight * (row.lazyProduct(ownRow.transpose()) + ownRow.lazyProduct(row.transpose()));
        Right += weight * height * row;
        ++Count;
        const Eigen::Vector3d a{arm.x, arm.y, arm.z};
        Moves.topLeftCorner<3, 3>() -= weight * a * a.transpose();
        Moves.diagonal().head<3>().array() += weight * arm.SquareLength();
        Moves.diagonal().tail<3>().array() += weight;
        for (int i = 0; i < 3; ++i) {
            const int j = (i + 1) % 3, k = (i + 2) % 3;
            Moves(j, 3 + k) -= weight * a[i], Moves(3 + k, j) -= weight * a[i];
            Moves(k, 3 + j) += weight * a[i], Moves(3 + j, k) += weight * a[i];
        }
    }
    Equations& operator+=(const Equations& other) {
        AcrossPlanes += other.AcrossPlanes;
        AcrossOwn += other.AcrossOwn;
        AcrossBoth += other.AcrossBoth;
        Moves += other.Moves;
        Right += other.Right;
        Count += other.Count;
        return *this;
    }

    Matrix6 Cost() const { return AcrossPlanes + Hold * Moves; }
    Matrix6 Scale() const { return 0.5 * (AcrossPlanes + AcrossOwn) + Hold * Hold * Moves; }  // of the next two
    Matrix6 BeyondNoise() const { return AcrossPlanes - LargestNoise * Noise * Moves; }
    Matrix6 BeyondChance() const { return AcrossBoth - Chance * Scale(); }
};

// The mean square by which the normals of the two surfaces disagree, along one direction.
double NoiseOfNormals(const PointsOnPlanes& contact) {
    constexpr double MedianOfSquares = 2.0 * std::numbers::ln2;  // of two normal distributions, added
    if (contact.PointNormals.empty()) return 0.0;
    std::vector<double> squares(contact.Normals.size());
    ForEachPoint(contact, [&](std::size_t i) {
        squares[i] = Cross(contact.PointNormals[i], contact.Normals[i]).SquareLength();
    });
    const auto median = squares.begin() + std::ptrdiff_t(squares.size() / 2);
    std::ranges::nth_element(squares, median);
    return *median / MedianOfSquares;
}

// The contacts are judged by their sum, in which what agrees by chance in one of them is lost among the others.
double ChanceOfAll(const std::vector<Equations>& contacts) {
    double count = 0.0;
    for (const Equations& contact : contacts) count += contact.Count;
    return std::min(LargestChance, ChanceOfOne / std::sqrt(std::max(count, 1.0)));
}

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

Eigen::Index PlaceOf(std::size_t body) { return Eigen::Index(6 * (body - 1)); }

// The equations of each contact tell only how its two bodies should move against each other. Those of the whole have a
// turn and a move for each body but the first, one after the other.
class WholeSystem {
public:
    WholeSystem(std::span<const PointsOnPlanes> contacts, const std::vector<Equations>& equations,
                std::size_t bodyCount)
        : m_Contacts(contacts), m_Equations(equations), m_Size(PlaceOf(bodyCount)) {}

    Eigen::Index Size() const { return m_Size; }

    Eigen::VectorXd Right() const {
        Eigen::VectorXd right = Eigen::VectorXd::Zero(m_Size);
        for (std::size_t k = 0; k < m_Contacts.size(); ++k)
            for (const auto& [body, sign] : SidesOf(m_Contacts[k]))
                if (body > 0) right.segment<6>(PlaceOf(body)) += sign * m_Equations[k].Right;
        return right;
    }

    // Of a matrix that the equations of a contact have.
    template <class Member>
    Eigen::SparseMatrix<double> Matrix(Member member) const {
        constexpr double Ridge = 1e-9;  // bodies that have no contact with the first stay where they are
        std::vector<Eigen::Triplet<double>> entries;
        Eigen::VectorXd diagonal = Eigen::VectorXd::Zero(m_Size);
        for (std::size_t k = 0; k < m_Contacts.size(); ++k) {
            const Matrix6 matrix = std::invoke(member, m_Equations[k]);
            for (const auto& [row, rowSign] : SidesOf(m_Contacts[k])) {
                if (row == 0) continue;
                diagonal.segment<6>(PlaceOf(row)) += m_Equations[k].Moves.diagonal();
                for (const auto& [column, columnSign] : SidesOf(m_Contacts[k])) {
                    if (column == 0) continue;
                    for (int i = 0; i < 6; ++i)
                        for (int j = 0; j < 6; ++j)
                            entries.emplace_back(PlaceOf(row) + i, PlaceOf(column) + j,
                                                 rowSign * columnSign * matrix(i, j));
                }
            }
        }
        for (Eigen::Index i = 0; i < m_Size; ++i)
            entries.emplace_back(i, i, diagonal[i] > 0.0 ? Ridge * diagonal[i] : 1.0);
        Eigen::SparseMatrix<double> whole(m_Size, m_Size);
        whole.setFromTriplets(entries.begin(), entries.end());
        return whole;
    }

private:
    static std::array<std::pair<std::size_t, double>, 2> SidesOf(const PointsOnPlanes& contact) {
        return {{{contact.PointBody, 1.0}, {contact.PlaneBody, -1.0}}};
    }

    std::span<const PointsOnPlanes> m_Contacts;
    const std::vector<Equations>& m_Equations;
    Eigen::Index m_Size;
};

// Motions that only noise seems to hold.
struct Unheld {
    Eigen::MatrixXd Motions;  // one in each column
    Eigen::MatrixXd Shares;   // times a motion: how much it has of each
};

// None in the usual case, which a factorization tells much faster than eigenvalues.
std::optional<Unheld> FindUnheld(const WholeSystem& system) {
    const Eigen::MatrixXd beyondNoise = system.Matrix(&Equations::BeyondNoise);
    if (beyondNoise.llt().info() == Eigen::Success) return {};
    const Eigen::MatrixXd scale = system.Matrix(&Equations::Scale);
    const Eigen::GeneralizedSelfAdjointEigenSolver<Eigen::MatrixXd> noisy(beyondNoise, scale);
    if (noisy.info() != Eigen::Success) return {};
    const Eigen::MatrixXd weak = noisy.eigenvectors().leftCols((noisy.eigenvalues().array() < 0.0).count());
    const Eigen::MatrixXd beyondChance = weak.transpose() * system.Matrix(&Equations::BeyondChance) * weak;
    const Eigen::SelfAdjointEigenSolver<Eigen::MatrixXd> chance(beyondChance);
    const auto count = (chance.eigenvalues().array() < 0.0).count();
    if (chance.info() != Eigen::Success || count == 0) return {};
    const Eigen::MatrixXd motions = weak * chance.eigenvectors().leftCols(count);
    return Unheld{motions, motions.transpose() * scale};
}

// Nothing when the motions can't be told.
Eigen::VectorXd Solve(const WholeSystem& system, const std::optional<Unheld>& unheld,
                      const Eigen::VectorXd& sinceStart) {
    Eigen::VectorXd x;
    if (!unheld) {
        const Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver(system.Matrix(&Equations::Cost));
        if (solver.info() != Eigen::Success) return {};
        x = solver.solve(system.Right());
    } else {
        const auto& [motions, shares] = *unheld;
        const Eigen::MatrixXd rest = Eigen::MatrixXd::Identity(system.Size(), system.Size()) - motions * shares;
        const Eigen::MatrixXd moves = system.Matrix(&Equations::Moves);
        const Eigen::MatrixXd across = system.Matrix(&Equations::AcrossPlanes);
        x = (rest.transpose() * across * rest + Hold * moves).ldlt().solve(rest.transpose() * system.Right());
        const Eigen::MatrixXd movesAlong = motions.transpose() * moves;
        x -= motions * (movesAlong * motions).ldlt().solve(movesAlong * sinceStart);
    }
    return x.allFinite() ? x : Eigen::VectorXd();
}

// Its turn and its move, about the centre.
Vector6 TurnAndMove(const Matrix3x4& motion, const GPointDouble& centre) {
    const GVector3 x = motion * GVector3::XDir, y = motion * GVector3::YDir, z = motion * GVector3::ZDir;
    const GVector3 axis(y.z - z.y, z.x - x.z, x.y - y.x);  // twice as long as the sine of the angle
    const double angle = std::atan2(axis.Length(), x.x + y.y + z.z - 1.0);
    const GVector3 turn = axis.IsValid() ? axis.Normalized() * angle : GVector3(), move = motion * centre - centre;
    return {turn.x, turn.y, turn.z, move.x, move.y, move.z};
}

GPointDouble CenterOf(std::span<const PointsOnPlanes> contacts, std::size_t count) {
    const GPointDouble& origin = contacts.front().Points.front();
    GVector3 sum;
    for (const PointsOnPlanes& contact : contacts)
        for (const GPointDouble& p : contact.Points) sum += p - origin;
    return origin + sum / double(count);
}

using Contacts = std::span<const PointsOnPlanes>;
using Motions = std::vector<Matrix3x4>;            // of each body
using Heights = std::vector<std::vector<double>>;  // of each contact: how far each plane lies above its point

Heights MeasureHeights(Contacts contacts, const Motions& motions) {
    Heights heights;
    for (const PointsOnPlanes& contact : contacts) {
        assert(contact.Places.size() == contact.Points.size() && contact.Normals.size() == contact.Points.size());
        const Matrix3x4 toPlanes = motions[contact.PlaneBody].Inverse() * motions[contact.PointBody];
        std::vector<double>& ofContact = heights.emplace_back(contact.Points.size());
        ForEachPoint(contact, [&](std::size_t i) {
            ofContact[i] = Dot(contact.Places[i] - toPlanes * contact.Points[i], contact.Normals[i]);
        });
    }
    return heights;
}

std::vector<double> DistancesOf(const Heights& heights) {
    std::size_t count = 0;
    for (const std::vector<double>& ofContact : heights) count += ofContact.size();
    std::vector<double> distances;
    distances.reserve(count);
    for (const std::vector<double>& ofContact : heights)
        for (const double height : ofContact) distances.push_back(std::abs(height));
    return distances;
}

Equations SumUp(const PointsOnPlanes& contact, const std::vector<double>& heights, const Motions& motions,
                const GPointDouble& centre, double reach) {
    const Matrix3x4 &ofPoints = motions[contact.PointBody], &ofPlanes = motions[contact.PlaneBody];
    const auto add = [&](const auto& chunk, Equations sums) {
        for (const std::size_t i : chunk) {
            const double height = heights[i], share = height / reach, rest = 1.0 - share * share;
            if (!(rest > 0.0)) continue;
            const GVector3 normal = ofPlanes * contact.Normals[i];
            GVector3 own = contact.PointNormals.empty() ? GVector3() : ofPoints * contact.PointNormals[i];
            if (!own.IsValid()) own = normal;
            if (Dot(own, normal) < 0.0) own = -own;
            sums.Add(ofPoints * contact.Points[i] - centre, normal, own, height, rest * rest);
        }
        return sums;
    };
    return Multithread::TBBHelper::ParallelDeterministicReduce(
        Multithread::Indices<std::size_t>(0, contact.Points.size()), Equations(), add,
        [](Equations a, const Equations& b) { return a += b; });
}

// The way that the bodies have made since the start, in the order of the whole system.
Eigen::VectorXd WaySinceStart(const Motions& motions, std::span<const Matrix3x4> sinceStart,
                              const GPointDouble& centre) {
    Eigen::VectorXd way(PlaceOf(motions.size()));
    for (std::size_t body = 1; body < motions.size(); ++body)
        way.segment<6>(PlaceOf(body)) = TurnAndMove(motions[body] * sinceStart[body], centre);
    return way;
}

void Move(Motions& motions, const Eigen::VectorXd& steps, const GPointDouble& centre) {
    assert(steps.size() == PlaceOf(motions.size()));
    for (std::size_t body = 1; body < motions.size(); ++body) {
        const Eigen::Index at = PlaceOf(body);
        Matrix3x4 step;
        if (const GVector3 turn(steps[at], steps[at + 1], steps[at + 2]); turn.IsValid())
            step.InitRot(centre, turn.Normalized(), turn.Length(), 0);
        step.t += GVector3(steps[at + 3], steps[at + 4], steps[at + 5]);
        motions[body] = step * motions[body];
    }
}

// The squares of how far the points have moved against their planes.
struct Moved {
    double Largest = 0.0, Mean = 0.0;
};

Moved MeasureMoves(Contacts contacts, const Motions& motions, std::size_t count) {
    Moved moved;
    double sum = 0.0;
    for (const PointsOnPlanes& contact : contacts) {
        const Matrix3x4 &ofPoints = motions[contact.PointBody], &ofPlanes = motions[contact.PlaneBody];
        std::vector<double> squares(contact.Points.size());
        ForEachPoint(contact, [&](std::size_t i) {
            const GPointDouble& p = contact.Points[i];
            squares[i] = (ofPoints * p - ofPlanes * p).SquareLength();
        });
        for (const double square : squares) {
            moved.Largest = std::max(moved.Largest, square);
            sum += square;
        }
    }
    moved.Mean = sum / double(count);
    return moved;
}

}  // namespace

std::vector<Matrix3x4> MotionsOntoPlanes(std::span<const PointsOnPlanes> contacts,
                                         std::span<const Matrix3x4> sinceStart, Reach& reach) {
    Motions motions(sinceStart.size());
    std::size_t count = 0;
    for (const PointsOnPlanes& contact : contacts) count += contact.Points.size();
    if (count == 0) return motions;
    const GPointDouble centre = CenterOf(contacts, count);

    const double lastReach = reach.Now;
    std::optional<Unheld> unheld;
    for (int round = 0; round < Rounds; ++round) {
        const Heights heights = MeasureHeights(contacts, motions);
        std::vector<double> distances = DistancesOf(heights);
        reach.Now = NextReach(reach, distances);
        if (!(reach.Now > 0.0)) break;

        std::vector<Equations> equations;
        for (std::size_t k = 0; k < contacts.size(); ++k)
            equations.push_back(SumUp(contacts[k], heights[k], motions, centre, reach.Now));
        const bool seeksUnheld = round == 0 && reach.IsSteady;
        if (seeksUnheld) {
            const double chance = ChanceOfAll(equations);
            for (std::size_t k = 0; k < contacts.size(); ++k)
                equations[k].Noise = NoiseOfNormals(contacts[k]), equations[k].Chance = chance;
        }
        const WholeSystem system(contacts, equations, motions.size());
        if (seeksUnheld) unheld = FindUnheld(system);

        const Eigen::VectorXd steps = Solve(system, unheld, WaySinceStart(motions, sinceStart, centre));
        if (steps.size() == 0) break;
        Move(motions, steps, centre);
    }

    const Moved moved = MeasureMoves(contacts, motions, count);
    reach.IsSteady |= reach.Now > SteadyShrinkage * lastReach;
    reach.LastMove = std::sqrt(moved.Mean);
    reach.LeastNext = std::min(LargestShrinkage * reach.Now, ReachInMotions * std::sqrt(moved.Largest));
    return motions;
}

bool Settling::IsSettled(const Reach& reach) {
    constexpr int MostPasses = 20;       // few samples may send the steps in circles
    constexpr double Negligible = 0.03;  // of the reach: a smaller move changes hardly any pair
    const double move = reach.LastMove;
    if (m_PassCount++ > 0) m_Rate = m_Move > 0.0 ? std::min(move / m_Move, 1.0) : 0.0;
    const bool isReachSettled = reach.Now > SteadyShrinkage * m_Reach;
    m_Move = move;
    m_Reach = reach.Now;
    return m_PassCount == MostPasses || (isReachSettled && m_Rate * move <= Negligible * reach.Now);
}

}  // namespace kyl::Algo::Registration

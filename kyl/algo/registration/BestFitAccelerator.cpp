/*
 * Update takes each step of the fit through three states. The step after a start or a jump passes
 * unused, the next one records how the probes move, and from then on each is compared with its
 * predecessor. A step that gets lengthened is rebuilt from the probes' new places, and the cycle
 * begins again.
 */
#include "kyl/algo/registration/BestFitAccelerator_internal.h"

#include <algorithm>

namespace kyl::Algo::Registration {

BestFitAccelerator::BestFitAccelerator(const GPointDouble& centre, double radius)
    : m_Probes{centre, centre + radius * GVector3::XDir, centre + radius * GVector3::YDir} {}

// 1 unless all probes go on in their directions, and slow down.
double BestFitAccelerator::FactorFor(const Moves& moves) {
    double ratio = 1.0;
    for (std::size_t i = 0; i < 3; ++i) {
        const double along = Dot(moves[i], m_PreviousMove[i]), previousSquare = m_PreviousMove[i].SquareLength();
        // A previous move of zero also ends here, before the division.
        if (!(along > 0.0) || moves[i].SquareLength() > previousSquare) return 1.0;
        ratio = std::min(ratio, along / previousSquare);
    }
    if (ratio >= 1.0) return 1.0;

    constexpr double Recovery = 1.3f, LargestFactor = 100.0;  // no reason known
    // If each move is 0.8 of the last, the whole way is 1 / (1 - 0.8) = 5 moves. Right after
    // Mistrust that becomes 0.05, which the clamp raises to 1: no jump.
    const double factor = m_Damping / (1.0 - ratio);
    m_Damping = std::min(m_Damping * Recovery, 1.0);
    return std::clamp(factor, 1.0, LargestFactor);
}

bool BestFitAccelerator::Update(Matrix3x4& step) {
    if (m_State == State::Settling) {
        m_State = State::Starting;
        return false;
    }
    const Points from = m_State == State::Starting ? m_Probes : m_Previous;
    Moves moves;
    for (std::size_t i = 0; i < 3; ++i) moves[i] = step * from[i] - from[i];

    const double factor = m_State == State::Tracking ? FactorFor(moves) : 1.0;
    Points to;
    for (std::size_t i = 0; i < 3; ++i) to[i] = from[i] + factor * moves[i];
    Matrix3x4 jump;
    // If the alignment fails, the step stays as it was and tracking goes on.
    if (factor > 1.0 && jump.InitAlign(to[0], to[1], to[2], from[0], from[1], from[2]) == 0) {
        step = jump;
        m_State = State::Settling;
        return true;
    }
    m_Previous = to;
    m_PreviousMove = moves;
    m_State = State::Tracking;
    return false;
}

}  // namespace kyl::Algo::Registration

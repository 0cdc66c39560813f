#include "kyl/algo/reconstruction/cloud/RefinementWork_internal.h"

#include <algorithm>

namespace kyl::Algo::Reconstruction::Details {

namespace {

constexpr double Offer = 1.4, Insertion = 35.0;  // microseconds, as measured
constexpr double Decline = 0.2;                  // of the insertions, from one round to the next

}  // namespace

void RefinementWork::StartNextRound() {
    m_TimeOfFormerRounds += GetTimeOfRound();
    m_Expected = Decline * m_Insertions;
    m_Offers = m_Insertions = 0.0;
}

double RefinementWork::GetTimeOfRound() const { return Offer * m_Offers + Insertion * m_Insertions; }

double RefinementWork::GetTimeLeft() const {
    // At first what was expected counts, and then more and more what is seen.
    const double left = std::clamp(1.0 - m_Offers / m_OffersPerRound, 0.0, 1.0);
    const double further = left * (left * m_Expected + m_Insertions);
    double time = Offer * left * m_OffersPerRound + Insertion * further;
    // Near the limit, nobody knows yet whether another round follows. The gauge mustn't jump there.
    double chance = 1.0;
    for (double inserted = m_Insertions + further;; inserted *= Decline) {
        chance = std::min(inserted / std::max(m_Few, 1.0) - 0.5, chance);  // in this order, NaN ends the loop
        if (!(chance > 0.0)) return time;
        time += chance * (Offer * m_OffersPerRound + Insertion * Decline * inserted);
    }
}

double RefinementWork::GetShareDone() const {
    const double done = m_TimeOfFormerRounds + GetTimeOfRound(), all = done + GetTimeLeft();
    return all > 0.0 ? done / all : 1.0;
}

}  // namespace kyl::Algo::Reconstruction::Details

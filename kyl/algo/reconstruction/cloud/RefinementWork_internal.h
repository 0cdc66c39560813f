// How long the refinement of Mesh3D still takes. Each round offers all points to the mesh, and ends the refinement when
// it inserts few of them. How many it inserts shows while it runs, and tells what the next ones will have to do.
#pragma once

#include <cstdint>

namespace kyl::Algo::Reconstruction::Details {

class RefinementWork {
public:
    // expected: the insertions of the first round.
    RefinementWork(double offersPerRound, double fewInsertions, double expected)
        : m_OffersPerRound(offersPerRound), m_Few(fewInsertions), m_Expected(expected) {}

    void Count(std::uint64_t inserted) {  // one more point was offered
        m_Offers += 1.0;
        m_Insertions += double(inserted);
    }
    void StartNextRound();

    double GetTimeLeft() const;   // in microseconds, as measured on one machine
    double GetShareDone() const;  // 0 to 1

private:
    double GetTimeOfRound() const;  // so far

    double m_OffersPerRound, m_Few, m_Expected;
    double m_Offers = 0.0, m_Insertions = 0.0;  // of this round
    double m_TimeOfFormerRounds = 0.0;
};

}  // namespace kyl::Algo::Reconstruction::Details

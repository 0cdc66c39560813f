/*
 * Sums products of the Hermite basis functions over equally spaced samples, in advance for small
 * counts and on demand for others.
 */
#include "kyl/scanner/filter/PrecalculatedAlgo.h"

namespace kyl::Scanner {

namespace {

// For example, h0'' = 12u - 6, whose square integrates to 12, hence the first 24.
constexpr double Bending[4][4] = {{24, 12, -24, 12},
                                  {12, 8, -12, 4},
                                  {-24, -12, 24, -12},
                                  {12, 4, -12, 8}};  // twice the integral of the squared second derivative

HermiteMatrix SumGram(int sampleCount) {
    HermiteMatrix gram;
    if (sampleCount < 2) return gram;
    for (int j = 0; j < sampleCount; ++j) {
        const auto h = HermiteBasis(double(j) / (sampleCount - 1));
        const double weight = j == 0 || j == sampleCount - 1 ? 0.5 : 1.0;
        for (unsigned a = 0; a < 4; ++a)
            for (unsigned b = 0; b < 4; ++b) gram(a, b) += weight * h[a] * h[b];
    }
    return gram;
}

}  // namespace

PrecalculatedAlgo::PrecalculatedAlgo(int size) {
    for (unsigned a = 0; a < 4; ++a)
        for (unsigned b = 0; b < 4; ++b) m_Bending(a, b) = Bending[a][b];
    // Counts 0 and 1 get zero matrices, which keeps each index equal to its count.
    for (int count = 0; count < size; ++count) m_Gram.push_back(SumGram(count));
}

HermiteMatrix PrecalculatedAlgo::GetGram(int sampleCount) const {
    // A negative count becomes a huge unsigned one, misses the table and gets zeros from SumGram.
    return unsigned(sampleCount) < m_Gram.size() ? m_Gram[unsigned(sampleCount)] : SumGram(sampleCount);
}

}  // namespace kyl::Scanner

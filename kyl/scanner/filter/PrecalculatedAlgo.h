// Tables for the least-squares fit of a cubic Hermite curve to samples at equal steps of its parameter.
//
// The basis on [0, 1], in the order used everywhere:
//     h0 = 2u^3 - 3u^2 + 1 (value at 0)    h1 = u^3 - 2u^2 + u (tangent at 0)
//     h2 = 3u^2 - 2u^3     (value at 1)    h3 = u^3 - u^2      (tangent at 1)
#pragma once

#include <array>
#include <vector>

namespace kyl::Scanner {

constexpr std::array<double, 4> HermiteBasis(double u) {
    const double u2 = u * u, u3 = u2 * u;
    return {2.0 * u3 - 3.0 * u2 + 1.0, u3 - 2.0 * u2 + u, 3.0 * u2 - 2.0 * u3, u3 - u2};
}

// 4 by 4, for pairs of basis functions. It is stored as four blocks of 2 by 2, blocks and entries column by column.
struct HermiteMatrix {
    std::array<double, 16> Values{};

    static constexpr unsigned IndexOf(unsigned row, unsigned column) {
        return column / 2 * 8 + row / 2 * 4 + column % 2 * 2 + row % 2;
    }
    double& operator()(unsigned row, unsigned column) { return Values[IndexOf(row, column)]; }
    double operator()(unsigned row, unsigned column) const { return Values[IndexOf(row, column)]; }
};

// Only read after its construction: threads may share it.
class PrecalculatedAlgo {
public:
    explicit PrecalculatedAlgo(int size);  // tables for fewer samples than that

    int GetSize() const { return int(m_Gram.size()); }
    // The sums of ha * hb over the samples, the first and the last with half the weight; zero for fewer than two. A
    // count beyond the tables is summed up when it is asked for.
    HermiteMatrix GetGram(int sampleCount) const;
    const HermiteMatrix& GetBending() const { return m_Bending; }  // twice the integrals of ha'' * hb''

private:
    std::vector<HermiteMatrix> m_Gram;
    HermiteMatrix m_Bending;
};

}  // namespace kyl::Scanner

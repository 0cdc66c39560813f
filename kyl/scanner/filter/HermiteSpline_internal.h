// The least-squares cubic spline over consecutive pieces of a run, of which each begins at the last point of the one
// before. Position and tangent are continuous.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "kyl/scanner/filter/Block2x2_internal.h"
#include "kyl/scanner/filter/PolynomialFitAccumulator.h"

namespace kyl::Scanner {

class HermiteSpline {
public:
    using Pieces = std::span<const PolynomialFitAccumulator>;  // one at least, of two points at least

    void reserve(std::size_t pieceCount) { m_Rows.reserve(pieceCount + 1); }

    // Either end may be prescribed. The tangent of a knot is the step from one point to the next.
    void Solve(Pieces pieces, const PrecalculatedAlgo& tables, const std::optional<Knot>& start = {},
               const std::optional<Knot>& end = {});
    // Appends a point of the curve for each point of each of the pieces that it was solved for.
    void Sample(Pieces pieces, std::vector<GPointDouble>& output) const;

private:
    // The equations of one knot: Before * previous knot + Own * knot + Behind * next knot = Value.
    struct Row {
        Block2x2 Before, Own, Behind;
        Knot Value;  // in the end, the knot itself
    };
    std::vector<Row> m_Rows;
};

}  // namespace kyl::Scanner

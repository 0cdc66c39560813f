// Each piece couples only the knots at its two ends, so the normal equations are block tridiagonal, and are solved by
// the Thomas algorithm. A point that two pieces share has half its weight in each.
#include "kyl/scanner/filter/HermiteSpline_internal.h"

namespace kyl::Scanner {

namespace {

// Fewer than four points don't determine a cubic. So little bending energy picks the straightest of those that fit, and
// moves nothing else.
constexpr double ShortPieceStiffness = 1e-7;

HermiteMatrix GramOf(const PolynomialFitAccumulator& piece, const PrecalculatedAlgo& tables) {
    HermiteMatrix gram = piece.GetGram(false);
    if (piece.GetCount() < 4)
        for (std::size_t i = 0; i < gram.Values.size(); ++i)
            gram.Values[i] += ShortPieceStiffness * tables.GetBending().Values[i];
    return gram;
}

}  // namespace

void HermiteSpline::Solve(Pieces pieces, const PrecalculatedAlgo& tables, const std::optional<Knot>& start,
                          const std::optional<Knot>& end) {
    m_Rows.assign(pieces.size() + 1, {});
    for (std::size_t k = 0; k < pieces.size(); ++k) {
        const HermiteMatrix gram = GramOf(pieces[k], tables);
        const std::array<GVector3, 4> right = pieces[k].GetRightSide();
        const Knot origin{GVector3(pieces[k].GetFirstPoint()), {}};  // to which the right side is relative
        const Block2x2 perStep{1.0, 0.0, 0.0, pieces[k].GetCount() - 1.0};
        const auto block = [&](unsigned row, unsigned column) {
            return perStep * Block2x2::Of(gram, row, column) * perStep;
        };
        for (const unsigned side : {0u, 1u}) {
            Row& row = m_Rows[k + side];
            const Block2x2 own = block(side, side), other = block(side, 1 - side);
            row.Own = row.Own + own;
            (side == 0 ? row.Behind : row.Before) = other;
            row.Value = row.Value + perStep * Knot{right[2 * side], right[2 * side + 1]} + (own + other) * origin;
        }
    }
    constexpr Block2x2 Identity{1.0, 0.0, 0.0, 1.0};
    if (start) m_Rows.front() = {{}, Identity, {}, *start};
    if (end) m_Rows.back() = {{}, Identity, {}, *end};

    for (std::size_t k = 1; k < m_Rows.size(); ++k) {
        const Row& previous = m_Rows[k - 1];
        const Block2x2 factor = m_Rows[k].Before * previous.Own.Inverse();
        m_Rows[k].Own = m_Rows[k].Own - factor * previous.Behind;
        m_Rows[k].Value = m_Rows[k].Value - factor * previous.Value;
    }
    Knot next;
    for (auto row = m_Rows.rbegin(); row != m_Rows.rend(); ++row)
        next = row->Value = row->Own.Inverse() * (row->Value - row->Behind * next);
}

void HermiteSpline::Sample(Pieces pieces, std::vector<GPointDouble>& output) const {
    for (std::size_t k = 0; k < pieces.size(); ++k) {
        const Knot &from = m_Rows[k].Value, &to = m_Rows[k + 1].Value;
        const int steps = pieces[k].GetCount() - 1;
        const HermiteCurve curve{GPointDouble(from.Position), steps * from.Tangent, GPointDouble(to.Position),
                                 steps * to.Tangent};
        for (int j = 0; j < steps; ++j) output.push_back(curve.At(double(j) / steps));
        output.push_back(curve.P1);
    }
}

}  // namespace kyl::Scanner

// The up-looking LDL' factorization by Davis, after a nested dissection: one row of L after the other. Column j of L
// has an entry in row k when j lies below k in the elimination tree, on the way up from an entry of row k of the
// matrix.
//
// Nearly all of the work lies in columns that have their entries in the same rows. Such a block of columns changes four
// entries of the new row at a time, which stay in the processor for all of its columns.
#include "kyl/algo/parametrization/HermitianSolver_internal.h"

#include <algorithm>

#include "kyl/algo/parametrization/NestedDissection_internal.h"

namespace kyl::Algo::Parametrization::Details {
namespace {

constexpr int NoParent = -1;
constexpr std::size_t OperationsBetweenPauses = 10'000'000;  // some 20 milliseconds

using Matrix = Eigen::SparseMatrix<std::complex<double>>;

}  // namespace

HermitianSolver::HermitianSolver(const Matrix& lowerHalf, const std::vector<GPointDouble>& places,
                                 const std::function<void()>& pause) {
    const Matrix whole = lowerHalf.selfadjointView<Eigen::Lower>();
    const std::vector<int> order = OrderByDissection(whole, places, pause);
    Eigen::PermutationMatrix<Eigen::Dynamic, Eigen::Dynamic, int> back(whole.rows());
    std::ranges::copy(order, back.indices().data());
    m_Order = back.inverse();
    Matrix upperHalf(whole.rows(), whole.cols());
    upperHalf.selfadjointView<Eigen::Upper>() = lowerHalf.selfadjointView<Eigen::Lower>().twistedBy(m_Order);
    Analyze(upperHalf);
    Factorize(upperHalf, pause);
}

void HermitianSolver::Analyze(const Matrix& upperHalf) {
    const int count = int(upperHalf.rows());
    std::vector<int> visitedFor(count), entries(count);
    m_Parents.assign(count, NoParent);
    for (int k = 0; k < count; ++k) {
        visitedFor[k] = k;
        for (Matrix::InnerIterator it(upperHalf, k); it; ++it)
            for (int j = int(it.index()); visitedFor[j] != k; j = m_Parents[j]) {
                if (m_Parents[j] == NoParent) m_Parents[j] = k;
                ++entries[j];
                visitedFor[j] = k;
            }
    }

    std::size_t rows = 0, tiles = 0;
    m_BlockOf.resize(count);
    for (int j = 0, end = 0; j < count; j = end) {
        for (end = j + 1; end < count && m_Parents[end - 1] == end && entries[end - 1] == entries[end] + 1;) ++end;
        std::fill(m_BlockOf.begin() + j, m_BlockOf.begin() + end, int(m_Blocks.size()));
        m_Blocks.push_back({j, end - j, rows, tiles, entries[j]});
        rows += entries[j];
        tiles += std::size_t((entries[j] + TileRows - 1) / TileRows) * (end - j);
    }
    m_Rows.resize(rows);
    m_Tiles.resize(tiles);
}

void HermitianSolver::Factorize(const Matrix& upperHalf, const std::function<void()>& pause) {
    const int count = int(upperHalf.rows());
    m_Diagonal.resize(count);
    std::vector<int> rowCounts(m_Blocks.size());  // of what the blocks have so far
    std::vector<int> visitedFor(count, NoParent), way, columns(count);
    std::vector<Complex> row(count);  // that is being eliminated; zero elsewhere
    std::vector<Complex> solved(count);
    std::size_t operations = 0;
    for (int k = 0; k < count; ++k) {
        // The columns with an entry in this row, each before its ancestors.
        int first = count;
        visitedFor[k] = k;
        for (Matrix::InnerIterator it(upperHalf, k); it; ++it) {
            row[it.index()] += std::conj(it.value());
            way.clear();
            for (int j = int(it.index()); visitedFor[j] != k; j = m_Parents[j]) {
                way.push_back(j);
                visitedFor[j] = k;
            }
            for (; !way.empty(); way.pop_back()) columns[--first] = way.back();
        }

        double diagonal = row[k].real();
        row[k] = 0.0;
        while (first < count) {
            const int b = m_BlockOf[columns[first]];
            const Block& block = m_Blocks[b];
            const int start = columns[first] - block.First;  // all columns of the block, mostly
            int end = start + 1;
            while (++first < count && end < block.Width && columns[first] == block.First + end) ++end;

            int& rowCount = rowCounts[b];
            if (rowCount == 0 || m_Rows[block.Rows + rowCount - 1] != k) m_Rows[block.Rows + rowCount++] = k;
            const int own = rowCount - 1;
            Eliminate(block, start, end, own, row.data(), solved.data());
            for (int c = start; c < end; ++c) {
                const int j = block.First + c;
                const double re = solved[c].real(), im = solved[c].imag();
                const Complex value(re / m_Diagonal[j], im / m_Diagonal[j]);
                diagonal -= value.real() * re + value.imag() * im;
                Tile& tile = m_Tiles[block.TileAt(own, c)];
                tile.Real[own % TileRows] = value.real(), tile.Imaginary[own % TileRows] = value.imag();
                row[j] = 0.0;
            }
            operations += std::size_t(end - start) * own;
        }
        m_Diagonal[k] = diagonal;
        if (diagonal == 0.0) return;
        if (operations < OperationsBetweenPauses) continue;
        operations = 0;
        pause();
    }
    m_IsRegular = true;
}

// Takes some columns of a block out of a row, which has the given number of the block's rows above it, and tells what
// the row had in these columns by then. For each entry the columns come one after the other, whatever their blocks.
void HermitianSolver::Eliminate(const Block& block, int first, int end, int rowCount, Complex* row,
                                Complex* solved) const {
    const int* const rows = m_Rows.data() + block.Rows;
    solved[first] = row[block.First + first];
    int known = first + 1;
    for (int top = first / TileRows * TileRows; top < rowCount; top += TileRows) {
        const int count = std::min(TileRows, rowCount - top);
        const Tile* const tiles = &m_Tiles[block.TileAt(top, 0)];
        Tile entries;
        for (int i = 0; i < TileRows; ++i) {
            const Complex& entry = row[rows[top + std::min(i, count - 1)]];
            entries.Real[i] = entry.real(), entries.Imaginary[i] = entry.imag();
        }
        for (int c = first; c < known; ++c) {  // less conj(value) * solved
            const double re = solved[c].real(), im = solved[c].imag();
            entries.Real -= tiles[c].Real * re + tiles[c].Imaginary * im;
            entries.Imaginary -= tiles[c].Real * im - tiles[c].Imaginary * re;
        }
        // The entry of a row that is a column of the block, too, is needed for the next ones.
        const int before = known;
        for (int i = std::max(first - top, 0); i < count; ++i) {
            double re = entries.Real[i], im = entries.Imaginary[i];
            for (int c = before; c < known; ++c) {
                const double valueRe = tiles[c].Real[i], valueIm = tiles[c].Imaginary[i];
                re -= valueRe * solved[c].real() + valueIm * solved[c].imag();
                im -= valueRe * solved[c].imag() - valueIm * solved[c].real();
            }
            row[rows[top + i]] = {re, im};
            if (known < end) solved[known++] = {re, im};
        }
    }
}

Eigen::VectorXcd HermitianSolver::Solve(const Eigen::VectorXcd& rightSide) const {
    Eigen::VectorXcd x = m_Order * rightSide;
    for (const Block& block : m_Blocks)
        for (int i = 0; i < block.RowCount; ++i)
            for (int c = 0; c < std::min(i + 1, block.Width); ++c)
                x[m_Rows[block.Rows + i]] -= EntryAt(block, i, c) * x[block.First + c];
    for (std::size_t j = 0; j < m_Diagonal.size(); ++j) x[j] /= m_Diagonal[j];
    for (std::size_t b = m_Blocks.size(); b-- > 0;) {
        const Block& block = m_Blocks[b];
        for (int c = block.Width; c-- > 0;)
            for (int i = c; i < block.RowCount; ++i)
                x[block.First + c] -= std::conj(EntryAt(block, i, c)) * x[m_Rows[block.Rows + i]];
    }
    return m_Order.inverse() * x;
}

}  // namespace kyl::Algo::Parametrization::Details

// A direct solver for large sparse systems that a user may lose patience with.
#pragma once

#include <complex>
#include <cstddef>
#include <Eigen/Core>
#include <Eigen/SparseCore>
#include <functional>
#include <vector>

#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Parametrization::Details {

// Factorizes a Hermitian matrix A, of which the lower half is given, as P A P' = L D L'. Its time grows with the power
// 1.5 of the rows for the meshes of surfaces.
class HermitianSolver {
public:
    using Complex = std::complex<double>;

    // Each row has a place, near to those of the rows to which it is linked. Meanwhile it calls "pause" many times in a
    // second, which may throw. Check IsRegular before anything is solved.
    HermitianSolver(const Eigen::SparseMatrix<Complex>& lowerHalf,
                    const std::vector<Math::Algebra::GPointDouble>& places, const std::function<void()>& pause);

    bool IsRegular() const { return m_IsRegular; }
    Eigen::VectorXcd Solve(const Eigen::VectorXcd& rightSide) const;

private:
    static constexpr int TileRows = 4;
    struct Tile {  // entries of one column of L in rows of its block
        Eigen::Array<double, TileRows, 1> Real, Imaginary;
    };
    // Columns of L that follow each other and have their entries in the same rows: in those of the next columns of the
    // block, and in others below it. Its tiles stand row by row.
    struct Block {
        int First, Width;
        std::size_t Rows, Tiles;  // where they start in the tables
        int RowCount;

        std::size_t TileAt(int row, int column) const { return Tiles + std::size_t(row / TileRows) * Width + column; }
    };

    void Analyze(const Eigen::SparseMatrix<Complex>& upperHalf);
    void Factorize(const Eigen::SparseMatrix<Complex>& upperHalf, const std::function<void()>& pause);
    void Eliminate(const Block& block, int first, int end, int rowCount, Complex* row, Complex* solved) const;
    Complex EntryAt(const Block& block, int row, int column) const {
        const Tile& tile = m_Tiles[block.TileAt(row, column)];
        return {tile.Real[row % TileRows], tile.Imaginary[row % TileRows]};
    }

    Eigen::PermutationMatrix<Eigen::Dynamic, Eigen::Dynamic, int> m_Order;
    std::vector<int> m_Parents;  // in the elimination tree; NoParent for a root
    std::vector<Block> m_Blocks;
    std::vector<int> m_BlockOf;  // by column
    std::vector<int> m_Rows;
    std::vector<Tile> m_Tiles;
    std::vector<double> m_Diagonal;  // D
    bool m_IsRegular = false;
};

}  // namespace kyl::Algo::Parametrization::Details

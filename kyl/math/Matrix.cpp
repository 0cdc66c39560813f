// A matrix of any size, as an array of rows. Operations on matrices whose sizes don't fit give an empty one.
#include "kyl/math/Matrix.h"

#include <algorithm>
#include <utility>

namespace kyl::Math::Algebra {
namespace {

// The matrix of op(a, b) for each pair of elements.
template <class Operation>
Matrix Combine(const Matrix& a, const Matrix& b, Operation op) {
    if (a.nRows != b.nRows || a.nCols != b.nCols) return {};
    Matrix result(a.nRows, a.nCols);
    // op gets the element of a first, which matters for the difference.
    for (unsigned i = 0; i < a.nRows; ++i) std::transform(a[i], a[i] + a.nCols, b[i], result[i], op);
    return result;
}

template <class Operation>
Matrix Change(const Matrix& a, Operation op) {
    Matrix result(a.nRows, a.nCols);
    for (unsigned i = 0; i < a.nRows; ++i) std::transform(a[i], a[i] + a.nCols, result[i], op);
    return result;
}

}  // namespace

Matrix::Matrix(unsigned rowCount, unsigned colCount) : Matrix() {  // from here on, a failure runs the destructor
    // The parentheses set all row pointers to null. If a later row can't be allocated, the
    // destructor then deletes the finished rows and nulls, not garbage.
    if (rowCount > 0) rows = new double*[rowCount]();
    nRows = rowCount;
    nCols = colCount;
    for (unsigned i = 0; i < nRows; ++i) rows[i] = new double[nCols];
}

// Without copy the matrix owns data from here on, and its destructor deletes the rows and the
// array.
Matrix::Matrix(double** data, unsigned rowCount, unsigned colCount, bool copy) : Matrix() {
    if (copy) Init(rowCount, colCount);
    for (unsigned i = 0; copy && i < nRows; ++i) std::copy_n(data[i], nCols, rows[i]);
    if (!copy) rows = data, nRows = rowCount, nCols = colCount;
}

Matrix::Matrix(const Matrix& other) : Matrix(other.rows, other.nRows, other.nCols, true) {}

// The temporary makes this the move assignment, not a call of itself. The copy is complete before
// anything is swapped, so assigning a matrix to itself works and a failed allocation leaves the
// old elements in place.
Matrix& Matrix::operator=(const Matrix& other) { return *this = Matrix(other); }

Matrix::~Matrix() {
    for (unsigned i = 0; rows && i < nRows; ++i) delete[] rows[i];
    delete[] rows;
}

void Matrix::Swap(Matrix& other) noexcept {
    std::swap(rows, other.rows);
    std::swap(nRows, other.nRows);
    std::swap(nCols, other.nCols);
}

// Always allocates anew, even for the same size, so row pointers taken earlier no longer hold.
void Matrix::Init(unsigned rowCount, unsigned colCount) { *this = Matrix(rowCount, colCount); }

// Keeps the size. A matrix of 2 rows and 3 columns gets two ones.
void Matrix::InitIdentity() {
    InitNull();
    for (unsigned i = 0; i < std::min(nRows, nCols); ++i) rows[i][i] = 1.0;
}

void Matrix::InitValue(double value) {
    for (unsigned i = 0; i < nRows; ++i) std::fill_n(rows[i], nCols, value);
}

Matrix Matrix::operator*(const Matrix& b) const {
    if (nCols != b.nRows) return {};
    Matrix product(nRows, b.nCols);
    // The sums below build on these zeros; new elements have no value.
    product.InitNull();
    for (unsigned i = 0; i < nRows; ++i) {
        // With k outside j, the inner loop runs along one row of b and one of the product, which
        // lie in one piece in memory, instead of jumping from row to row.
        for (unsigned k = 0; k < nCols; ++k) {
            const double a = rows[i][k];
            for (unsigned j = 0; j < b.nCols; ++j) product.rows[i][j] += a * b.rows[k][j];
        }
    }
    return product;
}

Matrix Matrix::operator+(const Matrix& b) const {
    return Combine(*this, b, [](double x, double y) { return x + y; });
}

Matrix Matrix::operator-(const Matrix& b) const {
    return Combine(*this, b, [](double x, double y) { return x - y; });
}

Matrix Matrix::operator*(double s) const {
    return Change(*this, [s](double x) { return x * s; });
}

Matrix Matrix::operator+(double s) const {
    return Change(*this, [s](double x) { return x + s; });
}

// The sizes count even without elements: 0 rows of 3 columns differ from a default matrix. A
// matrix that holds a NaN isn't equal to itself.
bool Matrix::operator==(const Matrix& b) const {
    if (nRows != b.nRows || nCols != b.nCols) return false;
    for (unsigned i = 0; i < nRows; ++i) {
        if (!std::equal(rows[i], rows[i] + nCols, b.rows[i])) return false;
    }
    return true;
}

double Matrix::Trace() const {
    double sum = 0.0;
    for (unsigned i = 0; nRows == nCols && i < nRows; ++i) sum += rows[i][i];
    return sum;
}

void Matrix::Transpose(Matrix& out) const {
    // Filled apart from out, so that out may be this matrix. The old elements of out go with the
    // temporary after the swap.
    Matrix transposed(nCols, nRows);
    for (unsigned i = 0; i < nRows; ++i) {
        for (unsigned j = 0; j < nCols; ++j) transposed.rows[j][i] = rows[i][j];
    }
    out = std::move(transposed);
}

}  // namespace kyl::Math::Algebra

// A matrix of doubles of any size.
//
// Each row is an array of its own: "rows" is what the solvers of DenseMath take. Sizes that don't fit together give an
// empty matrix, without rows.
#pragma once

namespace kyl::Math::Algebra {

class Matrix {
public:
    double** rows = nullptr;
    unsigned nRows = 0, nCols = 0;

    Matrix() = default;
    Matrix(unsigned rowCount, unsigned colCount);  // the elements have no value yet
    // Copies the data, or takes it over: then the array and each row must come from new[].
    Matrix(double** data, unsigned rowCount, unsigned colCount, bool copy);
    Matrix(const Matrix& other);
    Matrix(Matrix&& other) noexcept { Swap(other); }
    Matrix& operator=(const Matrix& other);
    Matrix& operator=(Matrix&& other) noexcept {
        Swap(other);
        return *this;
    }
    ~Matrix();
    void Swap(Matrix& other) noexcept;

    double* operator[](unsigned i) { return rows[i]; }
    const double* operator[](unsigned i) const { return rows[i]; }

    void Init(unsigned rowCount, unsigned colCount);  // a new size; the elements have no value yet
    void InitIdentity();
    void InitNull() { InitValue(0.0); }
    void InitValue(double value);

    Matrix operator*(const Matrix& b) const;
    Matrix operator+(const Matrix& b) const;
    Matrix operator-(const Matrix& b) const;
    Matrix operator*(double s) const;  // these three act on every element
    Matrix operator+(double s) const;
    Matrix operator-(double s) const { return *this + -s; }
    bool operator==(const Matrix& b) const;  // exact

    double Trace() const;  // 0 unless the matrix is square
    void Transpose(Matrix& out) const;
};

}  // namespace kyl::Math::Algebra

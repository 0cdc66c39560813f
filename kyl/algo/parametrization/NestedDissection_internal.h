// An order of elimination for the systems of surface meshes.
#pragma once

#include <complex>
#include <Eigen/SparseCore>
#include <functional>
#include <vector>

#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Parametrization::Details {

// The unknowns of a symmetric matrix in the order in which a factorization is to take them, so that it stays sparse.
// Each unknown has a place, and its neighbours are near to it. Calls "pause" many times in a second, which may throw.
std::vector<int> OrderByDissection(const Eigen::SparseMatrix<std::complex<double>>& whole,
                                   const std::vector<Math::Algebra::GPointDouble>& places,
                                   const std::function<void()>& pause);

}  // namespace kyl::Algo::Parametrization::Details

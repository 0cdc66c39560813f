#include "kyl/math/solver/LevenbergMarquardt.h"

#include <unsupported/Eigen/NonLinearOptimization>

namespace kyl::Math::LevenbergMarquardt {
namespace {

// With the names that Eigen asks for.
struct Problem {
    using Scalar = double;
    using InputType = Eigen::VectorXd;
    using ValueType = Eigen::VectorXd;
    using JacobianType = Eigen::MatrixXd;
    enum { InputsAtCompileTime = Eigen::Dynamic, ValuesAtCompileTime = Eigen::Dynamic };

    const Residuals* Evaluate;
    int Count;

    int values() const { return Count; }
    int operator()(const InputType& x, ValueType& residuals) const {
        (*Evaluate)({x.data(), std::size_t(x.size())}, {residuals.data(), std::size_t(Count)});
        return 0;
    }
};

}  // namespace

void Minimize(std::span<double> parameters, std::size_t residualCount, const Residuals& evaluate,
              const Control& control) {
    if (parameters.empty() || residualCount < parameters.size()) return;
    Eigen::Map<Eigen::VectorXd> result(parameters.data(), Eigen::Index(parameters.size()));
    Eigen::NumericalDiff<Problem> problem(Problem{&evaluate, int(residualCount)}, control.Epsilon);
    Eigen::VectorXd x = result, residuals(residualCount);
    problem(x, residuals);
    if (!residuals.allFinite()) return;

    Eigen::LevenbergMarquardt solver(problem);
    solver.parameters.ftol = solver.parameters.xtol = solver.parameters.gtol = control.Tolerance;
    solver.parameters.factor = control.StepBound;
    solver.parameters.maxfev = control.MaxCalls * (x.size() + 1);
    solver.minimize(x);
    if (x.allFinite()) result = x;
}

}  // namespace kyl::Math::LevenbergMarquardt

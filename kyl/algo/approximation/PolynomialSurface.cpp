/*
 * Evaluates, moves and meshes a height field over a plane. Points go into the frame of the plane,
 * where the polynomial gives the height at their u and v, and results go back to the world.
 * GetMonomials and the loops of EvaluateLaplacian must walk the terms in the same order, since a
 * coefficient is known only by its index. No method here looks at m_IsValid, so that is left to
 * the caller.
 */
#include "kyl/algo/approximation/PolynomialSurface.h"

#include <cmath>
#include <numeric>
#include <vector>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Approximation {

template <int Degree, int HasConstant, int Count>
double PolynomialSurface<Degree, HasConstant, Count>::Evaluate(double u, double v) const {
    const auto monomials = GetMonomials<Degree, HasConstant>(u, v);
    return std::inner_product(monomials.begin(), monomials.end(), m_Coeffs.begin(), 0.0);
}

template <int Degree, int HasConstant, int Count>
double PolynomialSurface<Degree, HasConstant, Count>::EvaluateLaplacian(double u, double v) const {
    double sum = 0.0;
    std::size_t k = 0;
    for (int degree = 1 - HasConstant; degree <= Degree; ++degree) {
        // k moves on for terms without a second derivative too, to stay in step with the
        // coefficients. With a constant, u²v has k = 8 and adds 2v. The conditions on i and j keep
        // out negative powers, which are infinite at 0 and, times 0, would make the sum NaN.
        for (int i = 0; i <= degree; ++i, ++k) {
            const int j = degree - i;
            if (i > 1) sum += m_Coeffs[k] * i * (i - 1) * std::pow(u, i - 2) * std::pow(v, j);
            if (j > 1) sum += m_Coeffs[k] * j * (j - 1) * std::pow(u, i) * std::pow(v, j - 2);
        }
    }
    return sum;
}

template <int Degree, int HasConstant, int Count>
double PolynomialSurface<Degree, HasConstant, Count>::GetSignedDistanceToSurface(const GPointDouble& p) const {
    const GPointDouble q = ToUVCS(p);
    return q.z - Evaluate(q.x, q.y);
}

template <int Degree, int HasConstant, int Count>
double PolynomialSurface<Degree, HasConstant, Count>::GetDistanceToSurface(const GPointDouble& p) const {
    return std::abs(GetSignedDistanceToSurface(p));
}

template <int Degree, int HasConstant, int Count>
double PolynomialSurface<Degree, HasConstant, Count>::GetCurvatureToSurface(const GPointDouble& p) const {
    const GPointDouble q = ToUVCS(p);
    return EvaluateLaplacian(q.x, q.y);
}

template <int Degree, int HasConstant, int Count>
GPointDouble PolynomialSurface<Degree, HasConstant, Count>::ProjectOnSurface(const GPointDouble& p) const {
    const GPointDouble q = ToUVCS(p);
    return ToWorldCS({q.x, q.y, Evaluate(q.x, q.y)});
}

template <int Degree, int HasConstant, int Count>
PolynomialSurface<Degree, HasConstant, Count> PolynomialSurface<Degree, HasConstant, Count>::ComputeOffset(
    double offset) const {
    PolynomialSurface moved = *this;
    // Without a constant, m_Coeffs[0] belongs to v and would tilt the surface, so the plane itself
    // moves along its third axis.
    if constexpr (HasConstant)
        moved.m_Coeffs[0] += offset;
    else
        moved.m_Plane.Origin += m_Plane.ToWorldRotation.Column(2) * offset;
    return moved;
}

template <int Degree, int HasConstant, int Count>
Data::Surface::Mesh PolynomialSurface<Degree, HasConstant, Count>::GenerateRegularMesh(unsigned nu, unsigned nv,
                                                                                       double sizeU,
                                                                                       double sizeV) const {
    // A single vertex along a side would make the step a division by zero. The negated comparisons
    // also turn away NaN.
    if (nu < 2 || nv < 2 || !(sizeU > 0.0) || !(sizeV > 0.0)) return {};
    const double stepU = sizeU / (nu - 1), stepV = sizeV / (nv - 1);
    std::vector<GPointDouble> points;
    std::vector<unsigned> corners;
    points.reserve(std::size_t(nu) * nv);
    corners.reserve(std::size_t(nu - 1) * (nv - 1) * 6);
    for (unsigned j = 0; j < nv; ++j) {
        for (unsigned i = 0; i < nu; ++i) {
            const double u = i * stepU - sizeU / 2.0, v = j * stepV - sizeV / 2.0;
            const unsigned k = unsigned(points.size());
            points.emplace_back(u, v, Evaluate(u, v));
            // Two triangles for each cell, counterclockwise when seen against the normal of the
            // plane: with nu = 3 the first are 0, 1, 4 and 0, 4, 3. The last row and column start
            // no cell.
            if (i + 1 < nu && j + 1 < nv)
                for (const unsigned corner : {k, k + 1, k + nu + 1, k, k + nu + 1, k + nu}) corners.push_back(corner);
        }
    }
    Data::Surface::Mesh mesh = Reconstruction::CreateMesh::Compute({points, corners}).Output;
    mesh.Transform(GetToWorldCSMatrix());
    return mesh;
}

// The member templates are defined here and not in the header, so a further degree needs its own
// line to link.
template class PolynomialSurface<1, 1>;
template class PolynomialSurface<2, 1>;
template class PolynomialSurface<2, 0>;
template class PolynomialSurface<3, 1>;
template class PolynomialSurface<5, 1>;
template class PolynomialSurface<7, 1>;

}  // namespace kyl::Algo::Approximation

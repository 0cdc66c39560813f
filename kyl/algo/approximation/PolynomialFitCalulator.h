// Fits a polynomial surface to weighted points by least squares, without storing them.
//
//     PolynomialFitCalulator<3, 1> fit(plane);  // heights over this plane
//     for (const GPointDouble& p : points) fit.AddPoint(p, 1.0);
//     const PolynomialSurface<3, 1> surface = fit.GetSurface();
#pragma once

#include <array>
#include <span>

#include "kyl/algo/approximation/PolynomialSurface.h"

namespace kyl::Algo::Approximation {

template <int Degree, int HasConstant>
class PolynomialFitCalulator {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using Surface = PolynomialSurface<Degree, HasConstant>;
    static constexpr std::size_t Count = std::size_t(MonomialCount<Degree, HasConstant>);

    explicit PolynomialFitCalulator(const UVPlane& plane) : m_Plane(plane) {}
    void SetPlane(const UVPlane& plane);  // and forgets the points
    void Reset();                         // forgets the points

    void AddPoint(const GPointDouble& p, double weight);
    Surface GetSurface();  // not valid when the points don't determine it. Call SetPlane or Reset before the next fit

private:
    template <class PointContainer>
    friend struct PolynomialFit;
    void AddAll(std::span<const GPointDouble> points);  // with weight 1: takes a third less time, to the same bits

    UVPlane m_Plane;
    std::array<std::array<double, Count>, Count> m_NormalMatrix = {};  // the upper triangle only when it is solved
    std::array<double, Count> m_RightHandSide = {};
};

}  // namespace kyl::Algo::Approximation

// Sums over weighted points that give their centroid and how they spread. Offsets are taken from a reference, best one
// of the points: so the sums stay small, and exact far away from the origin.
#pragma once

#include <array>

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Algebra {

struct CovarianceAccumulator {
    GVector3 Sum = {};                         // of the offsets
    std::array<double, 6> SecondMoments = {};  // of the products xx, xy, xz, yy, yz, zz
    double TotalWeight = 0.0;
    GPointDouble Reference;  // set it first

    void Add(const GPointDouble& p, double weight) { AddOffset(p - Reference, weight); }
    void AddOffset(const GVector3& d, double weight) {
        const GVector3 weighted = d * weight;
        Sum += weighted;
        auto& [xx, xy, xz, yy, yz, zz] = SecondMoments;
        xx += weighted.x * d.x, xy += weighted.x * d.y, xz += weighted.x * d.z;
        yy += weighted.y * d.y, yz += weighted.y * d.z, zz += weighted.z * d.z;
        TotalWeight += weight;
    }
    CovarianceAccumulator& operator+=(const CovarianceAccumulator& other) {  // of the same reference
        Sum += other.Sum;
        for (std::size_t i = 0; i < SecondMoments.size(); ++i) SecondMoments[i] += other.SecondMoments[i];
        TotalWeight += other.TotalWeight;
        return *this;
    }
    CovarianceAccumulator& operator-=(const CovarianceAccumulator& other) {  // of the same reference
        Sum -= other.Sum;
        for (std::size_t i = 0; i < SecondMoments.size(); ++i) SecondMoments[i] -= other.SecondMoments[i];
        TotalWeight -= other.TotalWeight;
        return *this;
    }
    // The sums of the same points from another reference, by the parallel axis theorem.
    CovarianceAccumulator About(const GPointDouble& reference) const {
        const GVector3 d = Reference - reference, sum = Sum + d * TotalWeight;
        const auto product = [&](int i, int j) { return Sum[i] * d[j] + d[i] * sum[j]; };
        const auto [xx, xy, xz, yy, yz, zz] = SecondMoments;
        return {sum,
                {xx + product(0, 0), xy + product(0, 1), xz + product(0, 2), yy + product(1, 1), yz + product(1, 2),
                 zz + product(2, 2)},
                TotalWeight,
                reference};
    }

    GPointDouble GetCentroid() const { return Reference + Sum / TotalWeight; }
    // The products of the offsets from the centroid, in the same order: the covariance times the weight.
    std::array<double, 6> GetScatterMatrix() const {
        auto [xx, xy, xz, yy, yz, zz] = SecondMoments;
        if (TotalWeight == 0.0) return SecondMoments;
        const GVector3 mean = Sum / TotalWeight;
        return {xx - Sum.x * mean.x, xy - Sum.x * mean.y, xz - Sum.x * mean.z,
                yy - Sum.y * mean.y, yz - Sum.y * mean.z, zz - Sum.z * mean.z};
    }
};

}  // namespace kyl::Math::Algebra

namespace kyl {
using Math::Algebra::CovarianceAccumulator;
namespace Algo::Approximation::Details {  // where callers know it from
using Math::Algebra::CovarianceAccumulator;
}
}  // namespace kyl

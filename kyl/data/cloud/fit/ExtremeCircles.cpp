// Such a circle rests on two or three points, so all pairs and triplets are tried. That takes the fourth power of their
// number: a cloud is first brought down to one point for each direction.
#include "kyl/data/cloud/fit/ExtremeCircles.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "kyl/data/cloud/CloudCore.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/Circles.h"

namespace kyl::Algo::Approximation {

using Data::Cloud::CloudRange;
using Data::Cloud::Component::Coordinate;
using Points = std::vector<GPointDouble>;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr unsigned MostPoints = 64;  // all triples of them are tried
constexpr double Largest = std::numeric_limits<double>::max();

// Whether a point at this square distance from the centre is on the wrong side. Rounding mustn't put those there that
// the circle rests on.
bool Trespasses(bool inner, double square, double squareRadius) {
    constexpr double Slack = 1e-10;  // for the rounding of the circle itself
    return inner ? square < squareRadius * (1.0 - Slack) : square > squareRadius * (1.0 + Slack);
}

// Of the differences between the points' square distances and the square radius.
struct Balance {
    double Mean = Largest, Deviation = Largest;
};
Balance BalanceOf(const Points& points, const GPointDouble& centre, double squareRadius) {
    const auto errorOf = [&](const GPointDouble& p) { return std::abs((p - centre).SquareLength() - squareRadius); };
    double mean = 0.0, variance = 0.0;
    for (const GPointDouble& p : points) mean += errorOf(p) / double(points.size());
    for (const GPointDouble& p : points) variance += std::pow(errorOf(p) - mean, 2) / double(points.size());
    return {mean, std::sqrt(variance)};
}

CandidateCircle SearchTriplets(bool inner, Points points, const GPointDouble& reference, bool balanced) {
    const std::size_t n = points.size();
    if (n < 2 || n > MostPoints) return {};
    for (GPointDouble& p : points) p -= GVector3(reference);

    CandidateCircle best;
    double bestSquare = inner ? 0.0 : Largest;
    Balance bestBalance;
    const auto consider = [&](const GPointDouble& centre, double square) {
        if (!(inner ? square > bestSquare : square < bestSquare) || GVector3(centre).SquareLength() > square) return;
        const auto isWrong = [&](const GPointDouble& p) {
            return Trespasses(inner, (p - centre).SquareLength(), square);
        };
        if (std::any_of(points.begin(), points.end(), isWrong)) return;
        if (balanced) {
            const Balance balance = BalanceOf(points, centre, square);
            if (!(balance.Mean < bestBalance.Mean && balance.Deviation < bestBalance.Deviation)) return;
            bestBalance = balance;
        }
        bestSquare = square;
        best = {reference + GVector3(centre), std::sqrt(square)};
    };
    for (std::size_t i = 0; i < n; ++i) {
        for (std::size_t j = i + 1; j < n; ++j) {
            for (std::size_t k = j + 1; k < n; ++k) {
                GPointDouble centre;
                double square = 0.0;
                if (Math::Extraction::Circle3Points3D(centre, square, points[i], points[j], points[k]) != 0) continue;
                consider(centre, square);
            }
        }
    }
    for (std::size_t i = 0; i < n; ++i) {
        for (std::size_t j = i + 1; j < n; ++j) {
            consider((points[i] + points[j]) / 2.0, (points[i] - points[j]).SquareLength() / 4.0);
        }
    }
    return best;
}

struct LocalExtremumPointData {
    GPointDouble Point;
    double Value;  // its distance from the centre
};

}  // namespace

CandidateCircle ComputeBestInnerCircleFromTriplet(const Points& points, const GPointDouble& reference, bool balanced) {
    return SearchTriplets(true, points, reference, balanced);
}
CandidateCircle ComputeBestOuterCircleFromTriplet(const Points& points, const GPointDouble& reference, bool balanced) {
    return SearchTriplets(false, points, reference, balanced);
}

void ComputeBestCircleFromTriplet(short inner, const Points& points, GPointDouble& centre, double& radius,
                                  bool balanced) {
    const CandidateCircle circle = SearchTriplets(inner != 0, points, centre, balanced);
    if (circle) centre = circle->first;
    radius = circle ? circle->second : 0.0;
}

Points ComputeExtremumPointInEachCircleSection(unsigned sectionCount, const GPointDouble& centre,
                                               const GVector3& normal, const GCloud* cloud, short inner) {
    constexpr double FullTurn = 2.0 * std::numbers::pi;
    const unsigned count = std::min(sectionCount, MostPoints);
    if (count == 0 || CoreOf(*cloud).GetNumber() == 0) return {};
    const GVector3 z = normal.Normalized();
    GVector3 x = Cross(CoreOf(*cloud).GetPoint(0) - centre, z);
    if (x.Normalize() < Math::Utility::ZERO_DBLE) x = GVector3::FindOrthogonal(z);  // the first point is on the axis
    const GVector3 y = Cross(z, x);

    using Sections = std::vector<LocalExtremumPointData>;
    const double none = inner ? Largest : 0.0;
    const auto isBetter = [&](double a, double b) { return inner ? a < b : a > b; };
    const auto visit = [&](const auto& chunk, Sections sections) {
        for (const GPointDouble& p : chunk) {
            const GVector3 v = p - centre - Dot(p - centre, z) * z;
            const double distance = v.Length(), angle = std::atan2(Dot(v, y), Dot(v, x));
            if (std::isnan(angle)) continue;
            auto& section = sections[unsigned((angle < 0.0 ? angle + FullTurn : angle) * count / FullTurn) % count];
            if (isBetter(distance, section.Value)) section = {centre + v, distance};
        }
        return sections;
    };
    const auto join = [&](Sections a, const Sections& b) {
        for (unsigned i = 0; i < count; ++i) {
            if (!isBetter(a[i].Value, b[i].Value)) a[i] = b[i];
        }
        return a;
    };
    const CloudRange points(*cloud, Coordinate());
    const Sections empty(count, {{}, none});
    Points extremes;
    for (const auto& [point, value] :
         TBBHelper::ParallelDeterministicReduce(TBBHelper::MakeBlockedRange(points), empty, visit, join)) {
        if (value != none) extremes.push_back(point);
    }
    return extremes;
}

bool ComputeBestCircleWithSection(unsigned sectionCount, const GVector3& normal, const GCloud* cloud, short inner,
                                  GPointDouble& centre, double& radius, bool balanced) {
    const Points extremes = ComputeExtremumPointInEachCircleSection(sectionCount, centre, normal, cloud, inner);
    DebugTool::Dump().Cloud("cloud", *cloud);
    ComputeBestCircleFromTriplet(inner, extremes, centre, radius, balanced);
    if (!(radius > 0.0)) return false;
    for (const GPointDouble& p : CloudRange(*cloud, Coordinate())) {
        if (Trespasses(inner != 0, (p - centre).SquareLength(), radius * radius)) return true;
    }
    return false;
}

}  // namespace kyl::Algo::Approximation

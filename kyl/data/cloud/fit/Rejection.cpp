// Fits that leave out a given number of points: fit, take out the points that lie farthest from the shape, and fit
// again, until the same points go out twice. Where this ends depends on the start, which is looked for with care.
#include "kyl/data/cloud/fit/Rejection_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <random>
#include <ranges>
#include <utility>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/fit/Fitting_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/GFeature.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Cloud::Fit {

namespace TBBHelper = Multithread::TBBHelper;

namespace {

// Of each coordinate.
GPointDouble MedianOf(Points points) {
    std::erase_if(points, [](const GPointDouble& p) { return !p.IsValid(); });
    GPointDouble median;
    const auto half = points.begin() + std::ptrdiff_t(points.size() / 2);
    for (std::size_t axis = 0; axis < 3 && !points.empty(); ++axis) {
        std::ranges::nth_element(points, half, {}, [axis](const GPointDouble& p) { return p[axis]; });
        median[axis] = (*half)[axis];
    }
    return median;
}

}  // namespace

std::vector<GCloudPointRef> FindFarthest(const GCloud& cloud, const Residual& residual, std::size_t count) {
    constexpr std::size_t Grain = 4096;
    std::vector<double> residuals(cloud.GetNumber());
    count = std::min(count, residuals.size());
    if (count == 0) return {};
    const CloudRange points(cloud, Component::Coordinate());
    TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(points, Grain), [&](const auto& chunk) {
        std::size_t i = chunk.begin().GetPointIndex();
        for (const Math::Algebra::GPointDouble& p : chunk) {
            const double value = residual(p);
            residuals[i++] = std::isnan(value) ? std::numeric_limits<double>::infinity() : value;
        }
    });
    std::vector<double> sorted = residuals;
    const auto last = sorted.begin() + std::ptrdiff_t(count - 1);
    std::nth_element(sorted.begin(), last, sorted.end(), std::greater<>());
    const double limit = *last;
    auto ties = std::size_t(std::count(sorted.begin(), last + 1, limit));  // that belong to the farthest

    std::vector<GCloudPointRef> farthest;
    farthest.reserve(count);
    CloudCursor cursor(cloud, 0);
    for (const double d : residuals) {
        if (d > limit || (d == limit && ties > 0)) {
            if (d == limit) --ties;
            farthest.push_back({cursor.GetSubsetIndex(), std::uint32_t(cursor.GetPosition())});
        }
        cursor.Increment();
    }
    return farthest;
}

void Split(const GCloud& cloud, const Residual& residual, std::size_t count, GCloud* rejected, GCloud& kept) {
    Split(cloud, FindFarthest(cloud, residual, count), rejected, kept);
}

void Split(const GCloud& cloud, const std::vector<GCloudPointRef>& farthest, GCloud* rejected, GCloud& kept) {
    GCloud inside(cloud), outside;
    GCloud::SubsetsMap map;
    GCloud::CopyWithSubsetsMap(cloud, outside, map);
    for (const GCloudPointRef& p : farthest) inside.SetBit(p, false), outside.SetBit(p, true);
    GCloud::Swap(inside, kept);
    if (rejected) GCloud::Swap(outside, *rejected);
}

GCloud WithoutStrays(const GCloud& cloud, std::size_t count) {
    constexpr double Far = 3.0;  // times the reach of the others from the middle
    GCloud inside(cloud);
    if (count == 0 || count >= cloud.GetNumber()) return inside;
    const Points points = PointsOf(cloud);
    const GPointDouble middle = MedianOf(Sample(points).Get());
    const Residual distanceOf = [&](const GPointDouble& p) {
        return p.IsValid() ? (p - middle).Length() : std::numeric_limits<double>::infinity();
    };
    std::vector<double> distances(points.size());
    std::ranges::transform(points, distances.begin(), distanceOf);
    const auto outermost = distances.end() - std::ptrdiff_t(std::min(count, points.size() / 2));
    std::ranges::nth_element(distances, outermost - 1);
    const double limit = Far * outermost[-1];
    const auto strays = std::count_if(outermost, distances.end(), [limit](double d) { return d > limit; });
    if (strays == 0 || limit == 0.0) return inside;
    for (const GCloudPointRef& p : FindFarthest(cloud, distanceOf, std::size_t(strays))) inside.SetBit(p, false);
    return inside;
}

// Of a point that lies on a shape, for the rounding.
static double LeastSquare(const GCloud& cloud) {
    const double accuracy = Math::Utility::AccuracyWithin(cloud.GetMaxDimension(), cloud.GetUpperPoint());
    return accuracy * accuracy;
}

// ---- Where to begin
//
// With few points, strays may pull the first fit so far that a good point lies farther from it than a stray does, and
// no refit leads back. So the shape is also fitted to a few points drawn at random, again and again, until one of these
// draws has surely held no stray. The one that lies nearest to all but the rejected points shows where to begin.

namespace {

struct Trial {
    Points Nearest;
    double Squares = Unmeasured;  // of their distances
    bool IsClear = false;         // the others lie so far away that no better shape can be hoped for
};

PointCloud CloudOf(const Points& points) {
    PointCloud cloud;
    for (const GPointDouble& p : points) cloud.AddPoint(p);
    return cloud;
}

// The points to draw from: all, or a sample of a large cloud.
struct Deck {
    Points All;
    std::size_t Kept;
    bool IsSample;
    double Gap = Unmeasured;  // times the greatest residual of the kept points: then the others are surely strays
};

Trial FindNearest(const Deck& deck, const Residual& residualOf) {
    assert(0 < deck.Kept && deck.Kept < deck.All.size());
    std::vector<std::pair<double, std::size_t>> ranked;
    for (std::size_t i = 0; i < deck.All.size(); ++i) {
        const double residual = residualOf(deck.All[i]);
        ranked.emplace_back(std::isnan(residual) ? RejectedFirst : residual, i);
    }
    std::ranges::sort(ranked);
    Trial trial{{}, 0.0};
    for (std::size_t i = 0; i < deck.Kept; ++i) {
        trial.Nearest.push_back(deck.All[ranked[i].second]);
        trial.Squares += ranked[i].first * ranked[i].first;
    }
    // How many strays a sample holds isn't known; but it is so large that the others stand out even if some are kept.
    const std::size_t last = deck.IsSample ? ranked.size() - 1 : deck.Kept;
    for (std::size_t i = deck.Kept; i <= last && !trial.IsClear; ++i)
        trial.IsClear = ranked[i].first > deck.Gap * ranked[i - 1].first;
    return trial;
}

constexpr double Doubt = 1e-4;  // that all draws hold a stray, or that a clear shape is a wrong one

// How many of the points each draw takes, and how many draws it takes to be sure of one without strays. The more points
// are drawn, the better they tell a shape; so there are fewer only where that would take too many draws.
struct Plan {
    std::size_t Size, Count;

    Plan(std::size_t points, std::size_t strays, std::size_t fewest) {
        constexpr double Clean = 0.8;        // of the draws, if there are enough points
        constexpr std::size_t Enough = 8;    // points for any of the shapes
        constexpr double MostDraws = 150.0;  // each is a fit; a cone among 40 points, 12 of them strays, takes 140
        const double share = 1.0 - std::pow(Clean, 1.0 / double(strays));
        Size = std::min(std::max(std::size_t(share * double(points)), Enough), points - strays);
        const auto drawsOf = [&](std::size_t size) {
            double clean = 1.0;
            for (std::size_t i = 0; i < size; ++i) clean *= 1.0 - double(strays) / double(points - i);
            return std::log(Doubt) / std::log1p(-clean) + 1.0;
        };
        while (Size > fewest && drawsOf(Size) > MostDraws) --Size;
        Count = std::size_t(std::min(drawsOf(Size), MostDraws));
    }
};

// Among few points, some wrong shape also lies closer to those that it may keep. The more of them are left beyond those
// that any shape passes by, the more seldom is its sum of squares a small share of the true one; but they can be chosen
// in many ways. Gives the share that "expected" of these ways undercut by chance.
double ShareByChance(const Deck& deck, std::size_t fitsAny, double expected) {
    double choices = 1.0 / expected;
    for (std::size_t i = deck.Kept; i < deck.All.size(); ++i) choices *= double(i + 1) / double(i + 1 - deck.Kept);
    return std::pow(choices, -2.0 / double(deck.Kept - fitsAny));
}

}  // namespace

GCloud FindBeginning(const GCloud& cloud, std::size_t count, const RejectingFit& fit) {
    constexpr std::size_t SampleSize = 200;  // points, from which a beginning is drawn
    constexpr double Gap = 20.0;             // the farthest strays that pull at a shape lie nearer
    constexpr int Rounds = 2;                // of fitting and choosing: the first shape of a few points is a rough one
    GCloud usual = WithoutStrays(cloud, count);
    if (count == 0) return usual;
    Points valid = PointsOf(cloud);
    std::erase_if(valid, [](const GPointDouble& p) { return !p.IsValid(); });
    Deck deck{Sample(valid, SampleSize).Get(), 0, false};
    deck.IsSample = deck.All.size() < valid.size();
    // A sample may happen to hold more than its share of the strays.
    const double share = double(count) * double(deck.All.size()) / double(std::max<std::size_t>(valid.size(), 1));
    const std::size_t strays =
        deck.IsSample ? std::min(count, std::size_t(share + 3.0 * std::sqrt(share) + 1.0)) : count;
    if (strays + fit.FitsAny >= deck.All.size()) return usual;
    deck.Kept = deck.All.size() - strays;
    deck.Gap = std::max(Gap, 1.0 / std::sqrt(ShareByChance(deck, fit.FitsAny, Doubt)));

    const auto tryOn = [&](Points points) {
        fit.Restart();
        Trial trial{std::move(points)};
        for (int i = 0; i < Rounds && !trial.IsClear; ++i) {
            if (fit.FitOnce(CloudOf(trial.Nearest).Convert(), i > 0, nullptr) != 0) break;
            trial = FindNearest(deck, fit.ResidualOf);
        }
        return trial;
    };
    Trial best = tryOn(deck.IsSample ? deck.All : PointsOf(usual));
    // The ways have most of their points in common: as trials show, about the cube root of their number counts.
    const double clearlyLess = std::cbrt(ShareByChance(deck, fit.FitsAny, 1.0)) * best.Squares;
    bool isBetter = deck.IsSample;  // which may hold no stray, where all points have led astray
    const double exact = double(deck.Kept) * LeastSquare(cloud);
    const Plan plan(deck.All.size(), std::size_t(std::ceil(share)), fit.FitsAny + 1);
    std::minstd_rand random;
    for (std::size_t i = 0; i < plan.Count && !best.IsClear; ++i) {
        Points& points = deck.All;
        for (std::size_t k = 0; k < plan.Size; ++k) std::swap(points[k], points[k + random() % (points.size() - k)]);
        Trial trial = tryOn({points.begin(), points.begin() + std::ptrdiff_t(plan.Size)});
        if (trial.Squares + exact < std::min(clearlyLess, best.Squares)) best = std::move(trial), isBetter = true;
    }
    fit.Restart();
    if (isBetter && fit.FitOnce(CloudOf(best.Nearest).Convert(), false, nullptr) == 0)
        Split(cloud, fit.ResidualOf, count, nullptr, usual);
    fit.Restart();
    return usual;
}

static bool AreSame(const std::vector<GCloudPointRef>& some, const std::vector<GCloudPointRef>& others) {
    return std::ranges::equal(some, others, [](const GCloudPointRef& a, const GCloudPointRef& b) {
        return a.Subset == b.Subset && a.Position == b.Position;
    });
}

bool LiesFlat(const GCloud& cloud, std::size_t count) {
    GPointDouble point;
    GVector3 normal;
    double most = 0.0, rms = 0.0;
    GCloud kept;
    return cloud.BestPlane(unsigned(count), point, normal, most, rms, nullptr, nullptr, &kept, 0, nullptr) == 0 &&
           rms <= FlatShare * kept.GetMaxDimension();
}

// What noise explains of the deviations from a shape. The sorted residuals of the kept points count anyway, but show
// too little of it where good points have been rejected. So it grows with each further one that it explains. But too
// few points may all lie near a wrong shape: then only the kept ones count.
struct Noise {
    std::size_t PointCount = 0;
    double Variance = 0.0, Far = 0.0;

    Noise(const std::vector<double>& residuals, std::size_t kept, std::size_t fitsAny, double leastSquare) {
        constexpr std::size_t Telling = 32;
        // Noise alone sends one of so many points as far, in standard deviations.
        const double farthest = 1.0 + std::sqrt(2.0 * std::log(double(residuals.size())));
        double squares = 0.0;
        for (const double residual : residuals) {
            if (PointCount >= kept && (residuals.size() <= Telling || !(residual <= Far))) break;
            squares += residual * residual + leastSquare;
            Variance = squares / std::max(double(++PointCount) - double(fitsAny), 1.0);
            Far = farthest * std::sqrt(Variance);
        }
    }
};

// Where no more points tell an end than may be rejected, strays may have taken its place: then another shape, through a
// far point instead, lies as near to as many points. When others have been tried, the shape is fitted to its points
// again.
static bool IsSureOfEnds(const GCloud& cloud, std::size_t count, const RejectingFit& fit, const GCloud& fitted) {
    constexpr double SurelyWorse = 25.0;    // variances of the noise, which may add so much to a sum of squares
    constexpr double Coarse = 0.05;         // of the extent
    constexpr double StillNoise = 40.0;     // deviations: few kept points, without the farthest, show too small a one
    constexpr std::size_t StraysTried = 8;  // a clump of them needs no more, and others tell no end together
    if (!fit.EndsOf || count == 0) return true;
    const Points points = PointsOf(cloud);
    Deck deck{Sample(points, AlignedPoints).Get(), 0, false};
    Points& all = deck.All;
    count = count * all.size() / points.size();
    deck.Kept = all.size() - count;
    const auto residualOf = [&](const GPointDouble& p) {
        const double residual = fit.ResidualOf(p);
        return std::isnan(residual) ? RejectedFirst : residual;
    };
    std::ranges::sort(all, {}, residualOf);
    std::vector<double> residuals(all.size());
    std::ranges::transform(all, residuals.begin(), residualOf);

    const double leastSquare = LeastSquare(cloud);
    const Noise noise(residuals, deck.Kept, fit.FitsAny, leastSquare);
    if (residuals.back() <= std::min(StillNoise * std::sqrt(noise.Variance), Coarse * fitted.GetMaxDimension()))
        return true;  // none is a stray
    const auto firstFar = all.begin() + std::ptrdiff_t(noise.PointCount);
    const Points near(all.begin(), firstFar), far(firstFar, all.end());
    const std::vector<Points> ends = fit.EndsOf(near);
    if (std::ranges::any_of(ends, &Points::empty)) return false;

    double squares = SurelyWorse * noise.Variance;
    for (std::size_t i = 0; i < deck.Kept; ++i) squares += residuals[i] * residuals[i] + leastSquare;
    const auto isNear = [&](const GPointDouble& p) { return fit.ResidualOf(p) <= noise.Far; };
    const double asMany = double(noise.PointCount) - 1.0 - std::sqrt(double(far.size()));
    const auto isAsGood = [&] {
        return FindNearest(deck, fit.ResidualOf).Squares <= squares &&
               double(std::ranges::count_if(all, isNear)) >= asMany;
    };
    const Sample tried(far, StraysTried);
    bool fitsAgain = false;
    for (const Points& end : ends) {
        if (end.size() > count) continue;
        Points others = near;
        std::erase_if(others, [&](const GPointDouble& p) {
            return std::ranges::any_of(end, [&](const GPointDouble& q) { return p.IsEqual(q); });
        });
        for (const GPointDouble& stray : tried.Get()) {
            others.push_back(stray);
            fit.Restart();
            fitsAgain = true;
            const bool isFitted = fit.FitOnce(CloudOf(others).Convert(), false, nullptr) == 0;
            if (isFitted && !std::ranges::all_of(end, isNear) && isAsGood()) return false;
            others.pop_back();
        }
    }
    if (!fitsAgain) return true;
    fit.Restart();
    return fit.FitOnce(fitted, false, nullptr) == 0;
}

int FitWithRejection(const GCloud& cloud, unsigned rejectCount, const RejectingFit& fit, double& maxDeviation,
                     double& rmsDeviation, GCloud* rejected, GCloud* kept, Thermometer* progress) {
    maxDeviation = rmsDeviation = fit.IsOutline ? 0.0 : 1.0;
    if (cloud.GetNumber() < fit.FewestKept) return 1;
    const GCloud all(cloud);  // shares the points, and the cloud may also be an output
    const std::size_t count = std::min<std::size_t>(rejectCount, all.GetNumber() - fit.FewestKept);

    const auto tellEnds = [&](const GCloud& points) {
        return !fit.EndsOf || std::ranges::none_of(fit.EndsOf(PointsOf(points)), &Points::empty);
    };

    constexpr double EvenShare = 1.0 / (MostRefits + 1);
    const double firstShare = fit.IsOutline ? (count == 0 ? 1.0 : EvenShare) : (count == 0 ? 0.9 : 0.45);
    GCloud fitted = FindBeginning(all, count, fit);
    if (Thermometer stage(firstShare, progress); fit.FitOnce(fitted, false, &stage) != 0) return 1;

    GCloud inside(all);
    if (count > 0) {
        Thermometer refits(fit.IsOutline ? 1.0 - EvenShare : 0.45, progress);
        double lastMax = 0.0, lastRms = 0.0;
        std::vector<GCloudPointRef> farthest;
        int done = 0;
        for (; done < MostRefits && maxDeviation != lastMax && rmsDeviation != lastRms; ++done) {
            Thermometer stage(fit.IsOutline ? 1.0 / MostRefits : 0.5, fit.IsOutline ? 0 : 1, &refits);
            lastMax = maxDeviation, lastRms = rmsDeviation;
            std::vector<GCloudPointRef> next = FindFarthest(all, fit.ResidualOf, count);
            if (AreSame(next, farthest)) break;  // they would give the same shape
            farthest = std::move(next);
            Split(all, farthest, rejected, inside);
            if (tellEnds(fitted) && !tellEnds(inside)) break;  // only rejected points tell the ends
            fitted = inside;
            if (fit.FitOnce(inside, true, &stage) != 0) return 1;
        }
        if (done == 0 || fit.SplitsLast) Split(all, fit.ResidualOf, count, rejected, inside);
    } else if (rejected) {
        rejected->Empty();
    }

    if (!IsSureOfEnds(all, count, fit, fitted)) return 1;
    const std::unique_ptr<Feature::GFeature> feature = fit.MakeFeature();
    if (kept) {
        inside.ComputeDeviationsToFeature(*feature);
        GCloud::Swap(inside, *kept);
    }
    if (rejected && rejected->GetNumber() > 0) rejected->ComputeDeviationsToFeature(*feature);
    const Thermometer rest(1.0, ThermoShare::OfRest, progress);
    return 0;
}

}  // namespace kyl::Data::Cloud::Fit

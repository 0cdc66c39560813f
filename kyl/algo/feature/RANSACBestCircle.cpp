// The points are projected into their plane and sorted by their angle about the centroid. Triplets that lie well apart
// in angle give steady circles; they are drawn by their rank among all such, and each is scored against all points.
// Only the sums of the best circles are kept, and the inliers of the winner are listed once, at the end.
#include "kyl/algo/feature/RANSACBestCircle.h"

#include <algorithm>
#include <limits>
#include <random>
#include <stdexcept>
#include <unordered_set>
#include <vector>

#include "kyl/algo/feature/SpreadTriplets_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/WasNegative_internal.h"
#include "kyl/math/geometry/Circles.h"

namespace kyl::Algo::FeatureToolbox {

namespace TBBHelper = Multithread::TBBHelper;
using Multithread::Indices;

namespace {

using Input = RANSACBestCircle::Input;
using Output = RANSACBestCircle::Output;
using ExitCode = RANSACBestCircle::ExitCode;
using Points = std::vector<GPointDouble>;
using Triplet = SpreadTriplets::Triplet;

struct PolarList {  // by rising angle
    // Entry k is the number, in the cloud, of the point at Angles[k]. It leads from a place in the
    // sorted list back to the point.
    std::vector<std::uint64_t> Points;
    std::vector<double> Angles;
};

// False without a plane, and when a point isn't finite.
bool ConvertToOrderedPolarCoordinatesTrigrams(const PointCloud& cloud,
                                              const std::optional<Data::Feature::FPlane>& plane, PolarList& polar,
                                              Points& projected) {
    GPointDouble origin;
    GVector3 x, y, normal;
    if (plane) {
        x = plane->XDir.Normalized(), y = plane->YDir.Normalized(), normal = plane->Normal.Normalized();
        origin = cloud.ComputeCentroid();
        // Slides the centroid along the normal into the given plane. The angles are then still
        // seen from the middle of the points, while the circles come to lie in the plane that was
        // asked for.
        origin -= Dot(origin - plane->Center, normal) * normal;
    } else {
        if (cloud.Convert().BestPlane(origin, normal, nullptr) != 0 || !normal.IsValid()) return false;
        // Any two directions at right angles within the plane will do, since the angles only serve
        // to sort the points and to tell how far apart they are.
        y = Cross(normal, GVector3::FindOrthogonal(normal)).Normalized();
        x = Cross(y, normal).Normalized();
    }

    std::vector<std::pair<double, std::uint64_t>> entries;
    for (const GPointDouble& p : cloud) {
        const GVector3 v = (p - origin) - Dot(p - origin, normal) * normal;
        const double angle = std::atan2(Dot(v, x), Dot(v, y));
        // The angle is checked too, because a sum or a difference of finite coordinates can still
        // overflow.
        if (!p.IsValid() || std::isnan(angle)) return false;
        // Brings the angles from -pi..pi to 0..2 pi: -pi/2 becomes 3 pi/2. The size of "projected"
        // is the number of this point only until the next line adds it, so the two lines must keep
        // their order.
        entries.emplace_back(angle < 0.0 ? angle + 2.0 * std::numbers::pi : angle, projected.size());
        projected.push_back(origin + v);
    }
    // Equal angles are ordered by the number of the point, so the order, and with it the rank of
    // each triplet, is the same in every run.
    std::ranges::sort(entries);
    for (const auto& [angle, point] : entries) polar.Angles.push_back(angle), polar.Points.push_back(point);
    return true;
}

// ---- Drawing

// Lemire's multiply-and-shift, written out because the standard distributions differ from library to library.
std::uint64_t DrawBelow(std::uint64_t count, std::mt19937& random) {
    __extension__ using Wide = unsigned __int128;
    // The generator gives 32 bits at a time. Up to 2^32 results one draw is enough; beyond that,
    // two are put together.
    const int bits = count > (std::uint64_t(1) << 32) ? 64 : 32;
    const Wide range = Wide(1) << bits;
    while (true) {  // at most half of all draws are refused
        std::uint64_t u = random();
        if (bits == 64) u = u << 32 | random();
        const Wide product = Wide(count) * u;
        // The upper part of the product is the result, the lower part decides whether the draw
        // counts. (range - count) % count equals 2^bits mod count, the number of draws too many
        // for an even share. With count 3 and 32 bits that is 1, so only u = 0 is refused, and
        // each result keeps 1431655765 of the other 4294967295 draws. The count must not be 0.
        if (product % range >= (range - count) % count) return std::uint64_t(product >> bits);
    }
}

// Different ones; fewer than there are candidates.
std::vector<std::uint64_t> DrawRanks(std::uint64_t candidates, std::uint32_t wanted, bool useRandomSeed) {
    constexpr unsigned FixedSeed = 1234;
    // The C++ standard lays down the numbers that mt19937 gives for a seed, so the fixed one draws
    // the same ranks on every platform.
    std::mt19937 random(useRandomSeed ? std::random_device()() : FixedSeed);
    std::unordered_set<std::uint64_t> drawn;
    std::vector<std::uint64_t> ranks;
    while (ranks.size() < wanted) {
        // A rank that comes up again is dropped and another drawn. The loop would never end if
        // more were wanted than exist; Run comes here only when Iterations is below the number of
        // candidates.
        if (const std::uint64_t rank = DrawBelow(candidates, random); drawn.insert(rank).second) ranks.push_back(rank);
    }
    return ranks;
}

// ---- Scoring

struct Circle {
    GPointDouble Centre;
    GVector3 Normal;
    double Radius = 0.0;

    // Of a point in its plane.
    double DistanceOf(const GPointDouble& p) const { return std::abs((p - Centre).Length() - Radius); }
};

bool Holds(const Triplet& triplet, std::uint64_t i) { return i == triplet[0] || i == triplet[1] || i == triplet[2]; }

// The circles that share the highest score so far.
struct Leaders {
    double Score = 0.0;
    // Zero as long as no circle has qualified. The score is then 0 too, which any real leader
    // exceeds.
    std::uint64_t Count = 0;
    Triplet FirstTriplet{};
    Circle First;
    GVector3 Offsets, Normals;  // sums: of the centres from that of the first, and of the normals, all to one side
    double Radii = 0.0;
    std::uint32_t ValidModels = 0;  // leaders or not

    static Leaders Join(Leaders a, const Leaders& b) {
        // Added up first, since "a" may be replaced by "b" below. The count takes in both sides,
        // whichever of them leads.
        const std::uint32_t validModels = a.ValidModels + b.ValidModels;
        if (b.Score > a.Score) {
            a = b;
        } else if (b.Score == a.Score) {
            a.Count += b.Count;
            // Moves the sum of b to the first centre of a. Along one axis, with a circle at 10 in
            // a, and 14 and 16 in b: b holds 2, and 2 + (14 - 10) * 2 = 10, so the mean is 10 + 10
            // / 3 = 13.33, that of all three.
            a.Offsets += b.Offsets + (b.First.Centre - a.First.Centre) * double(b.Count);
            // Triplets that run the other way round give the opposite normal. Without the turn
            // they would cancel each other out.
            a.Normals += Dot(a.Normals, b.Normals) < 0.0 ? -b.Normals : b.Normals;
            a.Radii += b.Radii;
        }
        a.ValidModels = validModels;
        return a;
    }
    Circle Mean() const {
        return {First.Centre + Offsets / double(Count), Normals.Normalized(), Radii / double(Count)};
    }
};

// Holds one triplet's circle against all points. The answer is a Leaders of one circle or of none,
// so that Join can merge it like any other.
Leaders Evaluate(const Triplet& triplet, const Points& projected, const Input& iParam) {
    const GPointDouble &a = projected[triplet[0]], &b = projected[triplet[1]], &c = projected[triplet[2]];
    Circle circle;
    double squareRadius = 0.0;
    if (Math::Extraction::Circle3Points3D(circle.Centre, squareRadius, a, b, c) != 0) return {};
    circle.Normal = Cross(b - a, c - a).Normalized();
    circle.Radius = std::sqrt(squareRadius);

    double score = 0.0;
    // The three of the triplet count as inliers from the start; the loop passes over them, so they
    // add nothing to the score.
    std::uint64_t inliers = triplet.size();
    for (std::uint64_t i = 0; i < projected.size(); ++i) {
        const double distance = circle.DistanceOf(projected[i]);
        // Written as a negation so that a distance that isn't a number is left out as well.
        if (!(distance <= iParam.Tolerance) || Holds(triplet, i)) continue;
        // At a tolerance of 0.04, a distance of 0.01 adds 1.1 - 0.25 = 0.85. At a tolerance of 0
        // only a distance of 0 gets here, and the test for it avoids 0 / 0.
        score += 1.1 - (distance > 0.0 ? distance / iParam.Tolerance : 0.0);
        ++inliers;
    }
    Leaders alone;
    // A score above 0 takes a fourth point, so a circle through just its own three never leads,
    // even when MinInliers is 3.
    if (score > 0.0 && inliers >= iParam.MinInliers)
        alone = {score, 1, triplet, circle, {}, circle.Normal, circle.Radius};
    alone.ValidModels = score > 0.0;
    return alone;
}

// ---- The result

void ReportMean(const Circle& mean, const Input& iParam, Output& output) {
    const double tolerance = iParam.Tolerance == 0.0 ? 1e-12 : iParam.Tolerance;  // a mean is never exact
    output.Circle = {mean.Centre, mean.Normal, mean.Radius};
    for (const GPointDouble& p : *iParam.Cloud) {
        const GPointDouble inPlane = p - Dot(p - mean.Centre, mean.Normal) * mean.Normal;
        (mean.DistanceOf(inPlane) <= tolerance ? output.Inliers : output.Outliers).AddPoint(p);
    }
}

void ReportFirst(const Leaders& best, const Points& projected, const Input& iParam, Output& output) {
    output.Circle = {best.First.Centre, best.First.Normal, best.First.Radius};
    // Starts afresh, as ReportMean may already have filled both clouds.
    output.Inliers = PointCloud(), output.Outliers = PointCloud();
    // Added without a test: rounding can leave them slightly off their own circle, and they would
    // then be missing from the inliers that Evaluate counted.
    for (const std::uint64_t i : best.FirstTriplet) output.Inliers.AddPoint(iParam.Cloud->GetPoint(i));
    std::uint64_t i = 0;
    for (const GPointDouble& p : *iParam.Cloud) {
        if (!Holds(best.FirstTriplet, i))
            (best.First.DistanceOf(projected[i]) <= iParam.Tolerance ? output.Inliers : output.Outliers).AddPoint(p);
        ++i;
    }
}

Result<Output, ExitCode> Run(const Input& iParam) {
    // When several inputs are wrong, the order of these checks decides which code is returned.
    if (!iParam.Cloud || iParam.Cloud->GetPointCount() < 3) return {{}, ExitCode::NoCandidate};
    // Refuses a tolerance that isn't a number too.
    if (!(iParam.Tolerance >= 0.0)) return {{}, ExitCode::NoCircle};
    if (iParam.MinInliers < 3) return {{}, ExitCode::TooFewInliersAsked};
    if (iParam.Iterations == 0) return {{}, ExitCode::NoIterations};
    // Must come before the candidates are built, whose constructor merely asserts this limit.
    if (iParam.Cloud->GetPointCount() > SpreadTriplets::MostAngles) throw std::length_error("too many points");

    PolarList polar;
    Points projected;
    if (!ConvertToOrderedPolarCoordinatesTrigrams(*iParam.Cloud, iParam.Plane, polar, projected))
        return {{}, ExitCode::NoCandidate};
    const SpreadTriplets candidates(polar.Angles, iParam.MinAngle);
    if (candidates.size() == 0) return {{}, ExitCode::NoCandidate};

    // Five points have at most 10 triplets, so the default of 100 iterations tries each of them
    // once and draws nothing.
    const bool takesAll = iParam.UseAllCandidates || iParam.Iterations >= candidates.size();
    const std::uint64_t samples = takesAll ? candidates.size() : iParam.Iterations;
    const bool areTooMany =
        takesAll ? samples > std::numeric_limits<std::uint32_t>::max() : WasNegative(iParam.Iterations);
    if (areTooMany) throw std::length_error("too many triplets");
    std::vector<std::uint64_t> ranks;
    // Drawn ahead of the parallel part, so the tasks share only a finished list and no generator.
    if (!takesAll) ranks = DrawRanks(candidates.size(), iParam.Iterations, iParam.UseRandomSeed);

    const auto tryEach = [&](const auto& chunk, Leaders best) {
        for (const std::uint64_t sample : chunk) {
            Triplet triplet = candidates[takesAll ? sample : ranks[sample]];
            // From places among the sorted angles to numbers of points, by which "projected" and
            // Holds go.
            for (std::uint64_t& entry : triplet) entry = polar.Points[entry];
            best = Leaders::Join(best, Evaluate(triplet, projected, iParam));
        }
        return best;
    };
    constexpr std::size_t Grain = 32;  // triples for each task: every one is held against all points
    // The deterministic reduction splits the range by the grain alone, not by the threads at hand.
    // The sums are therefore rounded the same way on any number of threads.
    const Leaders best =
        TBBHelper::ParallelDeterministicReduce(Indices(0, samples, Grain), Leaders(), tryEach, Leaders::Join);

    Output output;
    // Filled in before the next check, so that the counts are there even when no circle is found.
    output.ValidModelCount = best.ValidModels, output.SampleCount = std::uint32_t(samples);
    if (best.Count == 0) return {output, ExitCode::NoCircle};
    // With a single best circle the inliers are still empty after this, and as MinInliers is at
    // least 3, ReportFirst then does the work.
    if (best.Count > 1) ReportMean(best.Mean(), iParam, output);
    // Circles in different places may tie too, and nothing lies on their mean.
    if (output.Inliers.GetPointCount() < iParam.MinInliers) ReportFirst(best, projected, iParam, output);
    return {output, ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> RANSACBestCircle::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::FeatureToolbox

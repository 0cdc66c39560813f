// The narrowest ring that holds the points. Its centre lies near that of the best circle; and a small move of the
// centre changes the distance of a point by a sine wave of its angle. So this is the fit of a wave with the least
// greatest error, which the exchange of Remez finds: four points, in turn on the outer and the inner rim, fix a ring,
// and the point farthest outside it takes the place of one of them.
//
// Walking towards the points on the outer rim and away from those on the inner one stops short of that: the ring also
// narrows where one rim gives way more slowly than the other gains.
#include "kyl/data/cloud/fit/BestShapes_internal.h"
#include "kyl/data/cloud/fit/Fitting_internal.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/solver/DenseMath.h"

namespace kyl::Data::Cloud {

using namespace Fit;

namespace {

using Flag = GCloud::CircleFit;
constexpr unsigned FromCircle = Flag::KeepNormal | Flag::FromRadius | Flag::FromCentre;
constexpr unsigned CircleFlags = Flag::KeepCentre | FromCircle;  // those that the first circle takes
constexpr unsigned RejectingCircleFlags = CircleFlags | Flag::OutsideTwice | Flag::InsideTwice;
using Ring = GCloud::Ring;

// From here on, points lie in the plane z = 0, and are seen from the centre.
double AngleOf(const GPointDouble& p) { return std::atan2(p.y, p.x); }

Deviations DistancesOf(const Points& points, const GPointDouble& centre) {
    return SumOver<Deviations>(points, [&](Deviations& sum, const GPointDouble& p) { sum.Add((p - centre).Length()); });
}

using FourPoints = std::array<GPointDouble, 4>;

// Four of the points, with about a quarter of them between each two.
FourPoints SpreadAround(const Points& points) {
    Points sample = Sample(points).Get();
    std::ranges::sort(sample, {}, AngleOf);
    FourPoints spread;
    for (std::size_t i = 0; i < 4; ++i) spread[i] = sample[i * sample.size() / 4];
    return spread;
}

// The move of the centre that narrows the ring most, as far as distances follow it linearly. Starts with a ring that
// rests on the four points.
GVector3 BestMove(const Points& points, FourPoints rests) {
    constexpr int MostExchanges = 100;  // of the points that the ring rests on; ends those that go in circles
    GVector3 move;
    for (int exchange = 0; exchange < MostExchanges; ++exchange) {
        std::ranges::stable_sort(rests, {}, AngleOf);
        double matrix[4][4], *rows[4], x[4];  // the unknowns: the move, the mean radius, and the error of the first
        for (std::size_t i = 0; i < 4; ++i) {
            GVector3 spoke(rests[i]);
            x[i] = spoke.Normalize();
            rows[i] = matrix[i];
            std::ranges::copy(std::array{spoke.x, spoke.y, 1.0, i % 2 == 0 ? 1.0 : -1.0}, matrix[i]);
        }
        if (!Math::Utility::DenseMath::SolveLinearSystem(rows, x, 4)) break;
        move = {x[0], x[1], 0.0};

        const auto errorOf = [&](const GPointDouble& p) {
            const double distance = GVector3(p).Length();
            return distance - Dot(GVector3(p), move) / distance - x[2];
        };
        const GPointDouble& worst = Highest(points, [&](const GPointDouble& p) { return std::abs(errorOf(p)); });
        if (!(std::abs(errorOf(worst)) > std::abs(x[3]) + 1e-12 * x[2])) break;
        // Of its two neighbours, it replaces the one on its own side.
        const auto next = std::size_t(std::ranges::upper_bound(rests, AngleOf(worst), {}, AngleOf) - rests.begin());
        const bool isNextOutside = (next % 2 == 0) == (x[3] >= 0.0);
        rests[(isNextOutside == (errorOf(worst) > 0.0) ? next : next + 3) % 4] = worst;
    }
    return move;
}

GPointDouble FindNarrowest(Points points, Thermometer* progress) {
    constexpr int MostMoves = 20;           // of the centre; each narrows the ring
    constexpr double ShortestShare = 0.01;  // of a move that is still tried; a far one leaves the linear range
    // Times the extent: scattered points lie best between two lines, and from a centre that runs away after these, only
    // rounding would tell the width.
    constexpr double Farthest = 1e5;
    FourPoints spread = SpreadAround(points);
    const double reach = Farthest * DistancesOf(points, points.front()).Highest;
    const auto widthAt = [&](const GVector3& move) {
        const Deviations distances = DistancesOf(points, GPointDouble(move));
        return distances.Highest - distances.Lowest;
    };
    ThermProgress moves(progress, MostMoves);
    GPointDouble centre;
    for (int i = 0; i < MostMoves; ++i) {
        moves.Progress(i, ProgressMode::Position);
        const GVector3 move = BestMove(points, spread);
        const double width = widthAt({});
        const auto isBetter = [&](const GVector3& shift) {
            return GVector3(points.front() - shift).Length() <= reach && widthAt(shift) < width * (1.0 - 1e-9);
        };
        double share = 1.0;
        while (share > ShortestShare && !isBetter(share * move)) share /= 2.0;
        if (share <= ShortestShare) break;
        centre += share * move;
        for (GPointDouble& p : points) p -= share * move;
        for (GPointDouble& p : spread) p -= share * move;
    }
    return centre;
}

}  // namespace

int GCloud::BestCircularity(GPointDouble& centre, GVector3& normal, double* ring, unsigned flags,
                            Line::Multiline* drawing, double* rmsDeviation, Thermometer* progress) const {
    if (Thermometer stage(0.5, progress); BestCircleOf(*this, centre, normal, ring[Ring::Mean],
                                                       {.Flags = flags & CircleFlags,
                                                        .InPlane = (flags & CircularityFit::InPlane) != 0,
                                                        .Progress = &stage}) != 0) {
        return 1;
    }
    const Points points = PointsOf(*this);
    const Matrix3x3 frame = FrameAlong(normal);
    Points flat;
    for (const GPointDouble& p : points) {
        const GVector3 spoke(Dot(p - centre, frame.Row(0)), Dot(p - centre, frame.Row(1)), 0.0);
        if (spoke.Length() >= 0.01 * ring[Ring::Mean]) flat.emplace_back(spoke);
    }
    if (flat.empty()) {
        ring[Ring::Outer] = ring[Ring::Inner] = double(2e37f);
        return 1;
    }
    Advance(progress, 0.1);

    const double accuracy = Math::Utility::AccuracyWithin(GetMaxDimension(), centre);
    Deviations distances = DistancesOf(flat, {});
    if (distances.Highest - distances.Lowest > accuracy && flat.size() >= 4 && !(flags & Flag::KeepCentre)) {
        Thermometer stage(0.3, progress);
        const GPointDouble narrowest = FindNarrowest(flat, &stage);
        distances = DistancesOf(flat, narrowest);
        centre += frame.Transpose() * GVector3(narrowest);
    }
    ring[Ring::Outer] = distances.Highest, ring[Ring::Inner] = distances.Lowest;
    ring[Ring::Width] = ring[Ring::Outer] - ring[Ring::Inner],
    ring[Ring::Mean] = (ring[Ring::Outer] + ring[Ring::Inner]) / 2.0;

    if (rmsDeviation) {
        *rmsDeviation = SumOver<Deviations>(points, [&](Deviations& sum, const GPointDouble& p) {
                            const double distance = PartAcross(p - centre, normal).Length();
                            if (distance >= 0.033 * ring[Ring::Mean]) sum.Add(distance - ring[Ring::Mean]);
                        }).Rms();
    }
    if (drawing) {
        drawing->Clear();
        drawing->InsertBack(centre, 0.0);
        for (const int radius : {Ring::Inner, Ring::Mean, Ring::Outer}) {
            if (radius == Ring::Inner || ring[Ring::Width] > accuracy)
                DrawCircle(*drawing, {centre, normal, ring[radius]});
        }
    }
    return 0;
}

int GCloud::BestCircularity(unsigned rejectCount, GPointDouble& centre, GVector3& normal, double* ring, unsigned flags,
                            double& rmsDeviation, Line::Multiline* drawing, PointCloud* rejected, PointCloud* kept,
                            Thermometer* progress) const {
    PointCloud ownKept;
    PointCloud& inside = kept ? *kept : ownKept;
    Thermometer stage(0.5, progress);
    if (BestCircleOf(*this, centre, normal, ring[Ring::Mean],
                     {.Flags = flags & RejectingCircleFlags,
                      .InPlane = (flags & CircularityFit::RejectingInPlane) != 0,
                      .RmsDeviation = &rmsDeviation,
                      .Progress = &stage},
                     {.Count = rejectCount, .Rejected = rejected, .Kept = &inside}) != 0) {
        return 1;
    }
    stage.ReInitChild(0.5, ThermoShare::OfWhole);
    if (inside.Convert().BestCircularity(centre, normal, ring, (flags & RejectingCircleFlags) | FromCircle, drawing,
                                         &rmsDeviation, &stage) != 0) {
        return 1;
    }
    for (PointCloud* const output : {kept, rejected}) {
        if (output && !output->IsEmpty())
            output->Convert().ComputeDeviationsToFeature(Feature::FCircle(centre, normal, ring[Ring::Mean]));
    }
    return 0;
}

}  // namespace kyl::Data::Cloud

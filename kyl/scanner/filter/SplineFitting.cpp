// The three modes that replace a run by a cubic spline. They differ only in where they put its knots:
// - where a cubic that grows point by point no longer fits;
// - at the ends of the run's straight segments;
// - the same, but segments that follow a bend are merged, and the knots around a bend moved to where it begins.
#include <algorithm>
#include <cassert>

#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Trigo.h"
#include "kyl/scanner/filter/StripeFilterWork_internal.h"

namespace kyl::Scanner {

namespace {

using Points = StripeFilterWork::Points;
using Piece = PolynomialFitAccumulator;

constexpr int CubicPoints = 4;  // that a cubic passes exactly
constexpr int MostPoints = StripeFilterSettings::TableSize + 1;
constexpr int MostHalvings = 8;  // six bring the longest piece down to a cubic's points

Piece PieceOf(const StripeFilterWork& work, Points run, std::size_t first, std::size_t last) {
    assert(first < last && last < run.size());
    Piece piece(run, work.Settings.Tables, int(first));
    piece.AddNext(int(last - first + 1));
    return piece;
}

// Of the noise, if the deviation is three standard deviations.
double VarianceOf(const StripeFilterSettings& settings) { return settings.SquareDeviation() / 9.0; }

double ResidualOf(const Piece& piece) {
    HermiteCurve curve;
    return piece.GetCount() <= CubicPoints ? 0.0 : piece.GetResidual(piece.FitHermite(curve, false, true));
}

// Whether a point lies farther beside its sample than the deviation. Along the curve, uneven spacing shifts them
// anyway.
bool Strays(Points measured, Points samples, double squareDeviation) {
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const GVector3 along = samples[std::min(i + 1, samples.size() - 1)] - samples[i > 0 ? i - 1 : 0];
        if (Math::Distance::SquareDistPtInfLine(measured[i], samples[i], along.Normalized()) > squareDeviation)
            return true;
    }
    return false;
}

// False when none strays that is long enough for two cubics.
bool HalveStrayingPieces(StripeFilterWork& work, Points run, Points samples) {
    std::vector<Piece>& pieces = work.Pieces;
    const std::size_t pieceCount = pieces.size();
    for (std::size_t k = 0; k < pieceCount; ++k) {
        const auto first = std::size_t(pieces[k].GetFirstIndex()), count = std::size_t(pieces[k].GetCount());
        if (count < 2 * CubicPoints - 1) continue;
        if (!Strays(run.subspan(first, count), samples.subspan(first + k, count), work.Settings.SquareDeviation()))
            continue;
        pieces[k] = PieceOf(work, run, first, first + count / 2);
        pieces.push_back(PieceOf(work, run, first + count / 2, first + count - 1));
    }
    if (pieces.size() == pieceCount) return false;
    std::ranges::sort(pieces, {}, &Piece::GetFirstIndex);
    return true;
}

// Pieces that fit well alone may not when they have to share their tangents: two long lines swing far out around their
// corner. So those that stray are halved, and the spline is fitted again.
void WriteSpline(StripeFilterWork& work, Points run) {
    if (work.Pieces.empty()) work.Pieces.push_back(PieceOf(work, run, 0, 1));  // two points have no segment
    const std::size_t start = work.Output.size();
    for (int round = 0;; ++round) {
        work.Spline.Solve(work.Pieces, work.Settings.Tables);
        work.Output.resize(start);
        work.Spline.Sample(work.Pieces, work.Output);
        if (round == MostHalvings || !HalveStrayingPieces(work, run, Points(work.Output).subspan(start))) return;
    }
}

// ---- Growing pieces

// Each piece is judged alone, with both ends free: the end of the piece before is least certain just where they meet.
Piece GrowPiece(const StripeFilterWork& work, Points run, int first) {
    const double variance = VarianceOf(work.Settings);
    Piece piece(run, work.Settings.Tables, first);
    int bestCount = 0;
    double bestCriterion = NoLimit;
    while (std::size_t(piece.GetLastIndex() + 1) < run.size()) {
        piece.AddNext(1);
        const int count = piece.GetCount();
        if (count < CubicPoints) continue;
        const double residual = ResidualOf(piece);
        if (!(residual <= variance) || count > MostPoints) {
            piece.RemoveLast(count - bestCount);
            break;
        }
        const double criterion = ChiSquareCriterion(residual, count, variance);
        if (count <= CubicPoints + 1 || criterion < bestCriterion) bestCount = count;
        bestCriterion = std::min(bestCriterion, criterion);
    }
    return piece;
}

// ---- Bends

constexpr double CornerCosine = 0.8;  // between neighbouring edges: 37 degrees

GVector3 FlatDirection(const GPointDouble& from, const GPointDouble& to) {
    return GVector3(to.x - from.x, to.y - from.y, 0.0).Normalized();
}

// The curvature of an edge of the polyline, by the tangents at its ends. Only one of the two applies; the other is 0.
struct EdgeCurvature {
    double AtInflection = 0.0;  // both tangents lie on one side of the edge
    double BetweenTangents = 0.0;
};

EdgeCurvature CurvatureOf(Points vertices, std::size_t edge) {
    const GPointDouble &from = vertices[edge], &to = vertices[edge + 1];
    const GVector3 along = FlatDirection(from, to);
    const GVector3 atStart = FlatDirection(edge > 0 ? vertices[edge - 1] : from, to);
    const GVector3 atEnd = FlatDirection(from, edge + 2 < vertices.size() ? vertices[edge + 2] : to);
    const auto angle = [](const GVector3& a, const GVector3& b) {
        return Math::Trigo::FastACos(std::clamp(Dot(a, b), -1.0, 1.0));
    };
    // That of a circle whose tangent and chord enclose the angle.
    const auto curvature = [&](double a) { return 2.0 * (a < 0.1 ? a : std::sin(a)) / Dot(to - from, along); };
    if (along.y > std::max(atStart.y, atEnd.y) || along.y < std::min(atStart.y, atEnd.y))
        return {.AtInflection = curvature(angle(atStart, along))};
    return {.BetweenTangents = curvature(angle(atStart, atEnd) / 2.0)};
}

// With hysteresis: a bend is found where the curvature is high, and reaches to both sides up to a segment that has a
// tenth of that, and more points than its neighbour in the bend.
void MarkBends(std::span<StripeLineSegment> segments, Points vertices, double radius) {
    const double high = 1.0 / radius, low = high / 10.0;
    const auto beginsBend = [&](std::size_t s) {
        const EdgeCurvature curvature = CurvatureOf(vertices, s);
        if (curvature.AtInflection > high || curvature.BetweenTangents > high) return true;
        if (s + 1 == segments.size()) return false;
        const double cosine =
            Dot(FlatDirection(vertices[s], vertices[s + 1]), FlatDirection(vertices[s + 1], vertices[s + 2]));
        return std::abs(cosine) < CornerCosine;
    };
    const auto endsBend = [&](std::size_t s, std::size_t neighbour) {
        return neighbour < segments.size() && segments[neighbour].GetCount() < segments[s].GetCount() &&
               CurvatureOf(vertices, s).BetweenTangents <= low;
    };

    bool isInBend = false;
    for (std::size_t s = 0; s < segments.size(); ++s) {
        if (isInBend && !endsBend(s, s - 1)) {
            segments[s].IsBent = true;
            continue;
        }
        isInBend = beginsBend(s);
        if (!isInBend) continue;
        for (std::size_t j = s + 1; j-- > 0 && !segments[j].IsBent && !endsBend(j, j + 1);) segments[j].IsBent = true;
    }
}

// The point near a knot, from "low" to "high", at which the run is most nearly parallel to a direction.
std::size_t WhereParallel(Points run, const GVector3& direction, std::size_t knot, std::size_t low, std::size_t high) {
    const auto sineAt = [&](std::size_t i) { return Cross(FlatDirection(run[i - 1], run[i + 1]), direction).z; };
    const auto descend = [&](int step) {
        std::size_t i = knot;
        double sine = sineAt(i);
        for (; step > 0 ? i < high : i > low; i += std::size_t(step)) {
            const double next = sineAt(i + std::size_t(step));
            if (next * sine < 0.0) return std::pair(0.0, i);
            if (!(std::abs(next) < std::abs(sine))) break;
            sine = next;
        }
        return std::pair(std::abs(sine), i);
    };
    return std::min(descend(1), descend(-1)).second;
}

// The segments of a bend become one piece for as long as a cubic fits them.
void MakeSections(StripeFilterWork& work, Points run) {
    const std::vector<StripeLineSegment>& segments = work.Segments;
    std::size_t first = 0;
    for (std::size_t s = 0; s + 1 < segments.size(); ++s) {
        const StripeLineSegment &segment = segments[s], &next = segments[s + 1];
        std::size_t knot = segment.GetLast();
        if (segment.IsBent && next.IsBent) {
            const Piece merged = PieceOf(work, run, first, next.GetLast());
            if (merged.GetCount() < MostPoints && ResidualOf(merged) <= VarianceOf(work.Settings)) continue;
        } else if (segment.IsBent || next.IsBent) {
            const GVector3 straight = (segment.IsBent ? next : segment).GetDirection();
            knot = WhereParallel(run, straight, knot, first + 2, next.GetLast() - 2);
        }
        work.Pieces.push_back(PieceOf(work, run, first, knot));
        first = knot;
    }
    if (run.size() - first < CubicPoints && !work.Pieces.empty()) {
        work.Pieces.back().AddNext(int(run.size() - 1 - first));
    } else {
        work.Pieces.push_back(PieceOf(work, run, first, run.size() - 1));
    }
}

}  // namespace

void FitSpline(StripeFilterWork& work, Points run) {
    work.Pieces.clear();
    for (int first = 0; std::size_t(first) + 1 < run.size(); first = work.Pieces.back().GetLastIndex())
        work.Pieces.push_back(GrowPiece(work, run, first));
    WriteSpline(work, run);
}

void FitSplineBySegments(StripeFilterWork& work, Points run) {
    FindSegments(work, run);
    work.Pieces.clear();
    for (const StripeLineSegment& segment : work.Segments)
        work.Pieces.push_back(PieceOf(work, run, segment.GetFirst(), segment.GetLast()));
    WriteSpline(work, run);
}

void FitSplineByCurvature(StripeFilterWork& work, Points run) {
    FindSegments(work, run);
    if (work.Settings.ModeParameter != 0.0 && !work.Segments.empty()) {
        JoinSegments(work, run);
        MarkBends(work.Segments, work.Vertices, work.Settings.ModeParameter);
    }
    work.Pieces.clear();
    MakeSections(work, run);
    WriteSpline(work, run);
}

}  // namespace kyl::Scanner

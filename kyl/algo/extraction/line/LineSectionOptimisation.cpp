// Stochastic hill climbing: one free segment is nudged, and stays there if that lowers its cost. The cost is the sum of
// the squared distances of its points from its line, which their moments give at once, times a penalty for its corners.
#include "kyl/algo/extraction/line/LineSectionOptimisation.h"

#include <algorithm>
#include <cassert>
#include <chrono>
#include <random>

#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Extraction {
namespace {

constexpr double Nudge = 0.0005;           // a standard deviation, in the units of the cloud
constexpr double LeastSuccessRate = 0.01;  // of the nudges: with fewer, the section is as good as it gets
constexpr std::chrono::seconds TimeLimit{2};

// 0 for straight and right angles; between these it is twice as high as for sharper corners.
double AnglePenalty(const GVector3& a, const GVector3& b, double weight) {
    const double cosine = Dot(a, b), sineOfDouble = 2.0 * Cross(a, b).Length() * std::abs(cosine);
    return sineOfDouble * (cosine > 0.0 ? weight : weight / 2.0);
}

class Search {
public:
    Search(std::vector<LineSegmentation>& segments, const std::vector<unsigned>& free, double angleWeight)
        : m_Segments(segments), m_Free(free), m_AngleWeight(std::max(angleWeight, 1.0)) {}

    // True when the move was kept.
    bool TryMove() {
        const std::size_t i = m_Free[std::uniform_int_distribution<std::size_t>(0, m_Free.size() - 1)(m_Random)];
        const bool isFirst = i == 0, isLast = i + 1 == m_Segments.size();
        LineSegmentation& segment = m_Segments[i];
        const GPointDouble start = segment.Start, end = segment.End;
        const double length = segment.GetLength(), cost = CostOf(i);

        // A corner slides along the neighbour, whose line so stays. A free end turns about the other end.
        segment.Start += isFirst ? LevelNudge() : Draw() * m_Segments[i - 1].GetDirection();
        if (isFirst) segment.Start = segment.End - length * segment.GetDirection();
        segment.End += isLast ? LevelNudge() : Draw() * m_Segments[i + 1].GetDirection();
        if (isLast) segment.End = segment.Start + length * segment.GetDirection();

        if (!(CostOf(i) < cost)) {
            segment.Start = start;
            segment.End = end;
            return false;
        }
        if (!isFirst) m_Segments[i - 1].End = segment.Start;
        if (!isLast) m_Segments[i + 1].Start = segment.End;
        return true;
    }

private:
    double Draw() { return m_Normal(m_Random); }
    GVector3 LevelNudge() { return GVector3{Draw(), Draw(), 0.0}; }

    double CostOf(std::size_t i) const {
        const LineSegmentation& segment = m_Segments[i];
        const GVector3 d = segment.GetDirection();
        // With M the moments about a point of the line, the squared distances add up to trace(M) - d^T M d.
        const Matrix3x3 m = SymmetricMatrixOf(segment.Statistics.Moments.About(segment.Start).SecondMoments);
        const double distances = m.m[0][0] + m.m[1][1] + m.m[2][2] - Dot(d, m * d);

        double factor = 1.0;
        if (i > 0) factor += AnglePenalty(m_Segments[i - 1].GetDirection(), d, m_AngleWeight);
        if (i + 1 < m_Segments.size()) factor += AnglePenalty(d, m_Segments[i + 1].GetDirection(), m_AngleWeight);
        return distances * factor;
    }

    std::vector<LineSegmentation>& m_Segments;
    const std::vector<unsigned>& m_Free;
    const double m_AngleWeight;
    std::mt19937 m_Random;  // with its default seed
    std::normal_distribution<double> m_Normal{0.0, Nudge};
};

void Run(Search& search) {
    using Clock = std::chrono::steady_clock;
    auto& log = DebugTool::DebugToolsManager::GetInstance().Log();
    const Clock::time_point start = Clock::now();
    int accepted = 2, iterations = 1;  // the head start lets at least 200 moves be tried
    for (;; ++iterations) {
        accepted += search.TryMove();
        if (Clock::now() - start > TimeLimit) {
            log.Log(Log::Verbosity::Progress, "Time out !");
            break;
        }
        if (double(accepted) / iterations < LeastSuccessRate) break;
    }
    log.LogFormatted(Log::Verbosity::Progress, "Iterations: {} / {}\n Time: {}", accepted, iterations,
                     std::chrono::duration<double, std::milli>(Clock::now() - start).count());
}

}  // namespace

void LineSectionOptimisation::Optimise(const PointCloud& cloud, std::vector<unsigned> freeSegments) {
    const auto scaleWidths = [&](double factor) {
        for (LineSegmentation& segment : Segments) {
            segment.Width *= factor;
            segment.UpdateInCloud(cloud);
        }
    };
    scaleWidths(WidthFactor);
    DebugTool::Dump().Object("beforeOptimisation", *this);
    if (freeSegments.empty()) return;

    std::ranges::sort(freeSegments);
    freeSegments.erase(std::unique(freeSegments.begin(), freeSegments.end()), freeSegments.end());
    assert(freeSegments.back() < Segments.size());
    Search search(Segments, freeSegments, AngleWeight);
    Run(search);

    scaleWidths(0.5);
    DebugTool::Dump().Object("afterOptimisation", *this);
}

}  // namespace kyl::Algo::Extraction

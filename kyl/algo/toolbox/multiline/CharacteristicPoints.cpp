// Measuring the sag anew for each step of a growing chord would be quadratic on long straight stretches. So a bound is
// carried along, and the sag is measured only when that bound no longer settles the question.
#include "kyl/algo/toolbox/multiline/CharacteristicPoints.h"

#include <algorithm>

#include "kyl/data/line/Curvilinear.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::MultilineToolbox {

using Math::Utility::s_AbsoluteAccuracy;
using Multithread::Indices;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

// An end of an open polyline is its own outer neighbour.
struct Neighbours {
    Neighbours(const Multiline& line, unsigned k) {
        const unsigned count = Details::GetNumberOfDistinctVertices(line);
        Previous = k > 0 ? k - 1 : line.IsClosed() ? count - 1 : 0;
        Next = Details::GetNextId(count, line.IsClosed(), k);
        Backward = line[k] - line[Previous];
        Forward = line[Next] - line[k];
    }
    unsigned Previous, Next;
    GVector3 Backward, Forward;  // the segments before and after, both along the polyline
};

// An upper bound of the sag of points over any chord from the origin. When a chord's unit direction changes by d, the
// distance of a point p from its line changes by at most |p| * |d|.
class SagBound {
public:
    void Add(const GVector3& p) {
        m_Reach = std::max(m_Reach, p.Length());
        m_Sag = std::max(m_Sag, Cross(p, m_Direction).Length());
    }
    void SetMeasured(const GVector3& chord, double sag) {  // of all points added so far
        m_Direction = chord.Length() > s_AbsoluteAccuracy ? chord.Normalized() : GVector3();
        m_Sag = sag;
    }
    double Over(const GVector3& chord) const {
        return m_Sag + m_Reach * ((chord.Normalized() - m_Direction).Length() + Rounding);
    }

private:
    static constexpr double Rounding = 1e-14;  // of a cross product of unit vectors, generously

    GVector3 m_Direction;  // of the chord last measured; null without one
    double m_Sag = 0.0;    // over that chord
    double m_Reach = 0.0;  // the largest distance from the origin
};

// The first vertex from this one on that isn't exactly at the anchor; or the count.
unsigned SkipAnchor(const Multiline& line, unsigned anchor, unsigned k) {
    const unsigned count = Details::GetNumberOfDistinctVertices(line);
    while (k < count && (line[k] - line[anchor]).equals({})) ++k;
    return k;
}

// Grows a chord from the anchor until it no longer fits, also to the repeated point of a closed polyline. Gives the
// point where that happened, and the farthest vertex before it; or the point count.
unsigned GrowChord(const Multiline& line, unsigned anchor, double maxSag, std::uint32_t& farthest) {
    const unsigned second = SkipAnchor(line, anchor, anchor + 1);
    if (second >= line.GetPointCount()) return line.GetPointCount();
    const GVector3 firstChord = line[second] - line[anchor];

    SagBound bound;
    for (unsigned k = second + 1; k < line.GetPointCount(); ++k) {
        bound.Add(line[k - 1] - line[anchor]);
        const GVector3 chord = line[k] - line[anchor];
        const bool hasTurned = Dot(firstChord, chord) < 0.0;
        if (chord.equals({}) || (!hasTurned && bound.Over(chord) <= maxSag)) continue;

        farthest = anchor + 1;
        const double sag = Details::ComputeMaxSagInArc(line, anchor, k, farthest);
        if (hasTurned || sag > maxSag) return k;
        bound.SetMeasured(chord, sag);
    }
    return line.GetPointCount();
}

bool FinishList(const Multiline& line, std::vector<std::uint32_t>& indices) {
    const unsigned last = line.GetPointCount() - 1;
    if (!line.IsClosed() && indices.back() != last) indices.push_back(last);
    return indices.size() >= 2;
}

}  // namespace

void Details::ComputeGeodesicGradientsOnMultiline(const Multiline& line, std::vector<GVector3>& gradients,
                                                  bool normalize) {
    gradients.assign(GetNumberOfDistinctVertices(line), {});
    TBBHelper::ParallelForEach(Indices(gradients), [&](std::size_t k) {
        const Neighbours around(line, unsigned(k));
        const GVector3 step = around.Backward.Length() > around.Forward.Length() ? around.Backward : around.Forward;
        for (std::size_t axis = 0; axis < 3; ++axis)
            if (std::abs(step[axis]) > s_AbsoluteAccuracy) gradients[k][axis] = step.Length() / step[axis];
        if (normalize) gradients[k].Normalize();
    });
}

void Details::ComputeGeodesicLaplaciansOnMultiline(const Multiline& line, std::vector<GVector3>& laplacians,
                                                   std::vector<double>& values, bool normalize) {
    std::vector<GVector3> gradients;
    ComputeGeodesicGradientsOnMultiline(line, gradients, normalize);
    laplacians.assign(gradients.size(), {});
    values.assign(gradients.size(), 0.0);

    const auto quotient = [](double change, double step) { return step == 0.0 ? change : change / step; };
    TBBHelper::ParallelForEach(Indices(gradients), [&](std::size_t k) {
        const Neighbours around(line, unsigned(k));
        for (std::size_t axis = 0; axis < 3; ++axis) {
            const double backward =
                quotient(gradients[k][axis] - gradients[around.Previous][axis], around.Backward[axis]);
            const double forward = quotient(gradients[around.Next][axis] - gradients[k][axis], around.Forward[axis]);
            laplacians[k][axis] = std::abs(forward) > std::abs(backward) ? forward : backward;
            values[k] += laplacians[k][axis];
        }
        if (normalize) laplacians[k].Normalize();
    });
}

double Details::ComputeMaxSagInArc(const Multiline& line, std::uint32_t first, std::uint32_t last,
                                   std::uint32_t& farthest) {
    constexpr double NoVertex = -1.0;
    const unsigned count = GetNumberOfDistinctVertices(line);
    if (count == 0 || last <= first) return NoVertex;

    const GPointDouble& start = line[first % count];
    const GVector3 chord = line[last % count] - start;
    const double length = chord.Length();

    using Candidate = std::pair<double, std::uint32_t>;  // the sag, and the vertex
    const auto farther = [](const Candidate& a, const Candidate& b) { return b.first > a.first ? b : a; };
    const auto scan = [&](const auto& vertices, Candidate best) {
        for (const std::uint32_t k : vertices) {
            const double sag =
                length <= s_AbsoluteAccuracy ? 0.0 : Cross(line[k % count] - start, chord).Length() / length;
            best = farther(best, {sag, k});
        }
        return best;
    };
    const Candidate best =
        TBBHelper::ParallelReduce(Indices(first + 1, last), Candidate(NoVertex, farthest), scan, farther);
    farthest = best.second;
    return best.first;
}

bool ComputeCharacteristicPoints(const Multiline& line, std::vector<std::uint32_t>& indices) {
    const unsigned count = Details::GetNumberOfDistinctVertices(line);
    if (count < 2) return false;
    std::vector<GVector3> laplacians;
    std::vector<double> values;
    Details::ComputeGeodesicLaplaciansOnMultiline(line, laplacians, values, false);

    // Unless the values jump at the start, the search begins where they first fall.
    indices.push_back(0);
    unsigned start = 0;
    if (!line.IsClosed() || std::abs(values.back() - values.front()) < s_AbsoluteAccuracy) {
        while (start + 1 < count && !(values[start] - values[start + 1] > s_AbsoluteAccuracy)) ++start;
        if (start != 0) indices.push_back(start);
    }

    double previousChange = 0.0;
    for (unsigned k = start; k + 1 < count; ++k) {
        const double change = values[k + 1] - values[k];
        if (std::abs(change) <= s_AbsoluteAccuracy) continue;
        if (change * previousChange < 0.0) indices.push_back(k);
        previousChange = change;
    }
    return FinishList(line, indices);
}

bool ComputeCharacteristicPoints(const Multiline& line, const double& maxSag, std::vector<std::uint32_t>& indices) {
    indices.clear();
    const unsigned count = Details::GetNumberOfDistinctVertices(line);
    if (count < 2) return false;

    for (unsigned anchor = 0; anchor < count;) {
        indices.push_back(anchor);
        std::uint32_t farthest = 0;
        anchor = GrowChord(line, anchor, maxSag, farthest);
        if (anchor < line.GetPointCount()) indices.push_back(farthest);
    }
    return FinishList(line, indices);
}

}  // namespace kyl::Algo::MultilineToolbox

// A polyline that never changes, for searches of its nearest places, also where a smooth one has very many segments at
// nearly the same distance. A hierarchy of runs of its segments, each with a capsule around it: all places within a
// radius of the chord between the run's ends. The capsule of a smooth run is far thinner than a box, so that few runs
// look nearer than they are. PolylineTree, with boxes, is for the other questions.
//
// Segment i goes from point i to point i + 1. Any number of threads may search.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/segment/SegmentRun.h"

namespace kyl::Partition::Segment {

class CapsuleTree {
public:
    struct Capsule {
        const GPointDouble &Start, &End;
        double Radius;
    };
    struct Nearest {
        std::uint32_t Segment;
        double SquareDistance;
    };

    CapsuleTree() = default;
    explicit CapsuleTree(std::vector<GPointDouble> points);  // with one that isn't valid: it stays empty

    const std::vector<GPointDouble>& GetPoints() const { return m_Points; }
    std::uint32_t GetSegmentCount() const { return m_Points.empty() ? 0 : std::uint32_t(m_Points.size() - 1); }
    // From p to the segment from a to b. Beyond an end it is the distance from that very point: so two segments agree
    // about the vertex that they share.
    static double SquareDistance(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b) {
        const double along = Dot(p - a, b - a), square = (b - a).SquareLength();
        if (along <= 0.0) return (p - a).SquareLength();
        return along >= square ? (p - b).SquareLength() : Cross(p - a, b - a).SquareLength() / square;
    }

    // The segment for which measure(index) is least, and below the bound; of equal ones, the first. It is the squared
    // distance of p from the segment as the caller takes it: it may be larger than the true one, but smaller only by
    // rounding.
    template <class Measure>
    std::optional<Nearest> FindNearest(const GPointDouble& p, const Measure& measure,
                                       double squareBound = std::numeric_limits<double>::infinity()) const {
        Approach search{p, {0, squareBound}, RoundingAt(p)};
        if (!m_Radii.empty()) ComeNearer(Root(), measure, search);
        return search.Best.SquareDistance < squareBound ? std::optional(search.Best) : std::nullopt;
    }
    std::optional<Nearest> FindNearest(const GPointDouble& p,
                                       double squareBound = std::numeric_limits<double>::infinity()) const {
        const auto measure = [&](std::uint32_t i) { return SquareDistance(p, m_Points[i], m_Points[i + 1]); };
        return FindNearest(p, measure, squareBound);
    }

    // Calls isWanted(index) for segments in their order until one is, and tells whether there was one. Runs are passed
    // over when mayHold(their capsule) is false.
    template <class MayHold, class IsWanted>
    bool HasAny(const MayHold& mayHold, const IsWanted& isWanted) const {
        return !m_Radii.empty() && HasAny(Root(), mayHold, isWanted);
    }

private:
    using Run = SegmentRun;
    struct Approach {
        GPointDouble From;
        Nearest Best;
        double Rounding;  // by which distances may be wrong
    };

    Run Root() const { return {0, 0, GetSegmentCount()}; }
    Capsule CapsuleOf(const Run& run) const { return {m_Points[run.First], m_Points[run.End], m_Radii[run.Place]}; }
    double MakeCapsules(const Run& run);
    double RoundingAt(const GPointDouble& p) const;

    template <class Measure>
    void ComeNearer(const Run& run, const Measure& measure, Approach& search) const {
        if (run.IsLeaf()) {
            for (std::uint32_t i = run.First; i < run.End; ++i) {
                const double square = measure(i);
                if (std::pair(square, i) < std::pair(search.Best.SquareDistance, search.Best.Segment))
                    search.Best = {i, square};
            }
            return;
        }
        const auto distanceTo = [&](const Capsule& c) {
            return std::sqrt(SquareDistance(search.From, c.Start, c.End)) - c.Radius;
        };
        const double distances[2] = {distanceTo(CapsuleOf(run.Half(0))), distanceTo(CapsuleOf(run.Half(1)))};
        const int nearer = distances[1] < distances[0];
        for (const int i : {nearer, 1 - nearer})
            if (distances[i] <= std::sqrt(search.Best.SquareDistance) + search.Rounding)
                ComeNearer(run.Half(i), measure, search);
    }

    template <class MayHold, class IsWanted>
    bool HasAny(const Run& run, const MayHold& mayHold, const IsWanted& isWanted) const {
        if (!mayHold(CapsuleOf(run))) return false;
        if (!run.IsLeaf()) return HasAny(run.Half(0), mayHold, isWanted) || HasAny(run.Half(1), mayHold, isWanted);
        for (std::uint32_t i = run.First; i < run.End; ++i)
            if (isWanted(i)) return true;
        return false;
    }

    std::vector<GPointDouble> m_Points;
    std::vector<double> m_Radii;
};

}  // namespace kyl::Partition::Segment

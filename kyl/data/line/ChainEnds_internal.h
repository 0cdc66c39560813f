// The ends of polylines that are being linked into chains, shortest gap first:
//
//     ChainEnds ends(lines);
//     while (const auto gap = ends.FindShortestGap()) ends.Link(*gap);
//
// Polyline i has the ends 2i, its first point, and 2i + 1. Linking all of n polylines takes about n log n steps.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <tuple>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/partition/RemainingPoints.h"

namespace kyl::Data::Line {

class ChainEnds {
public:
    struct Gap {
        std::uint32_t From, To;  // From has the lower rank
        double SquareLength;
    };

    explicit ChainEnds(const std::vector<const GMultiLine*>& lines);  // empty ones have no ends

    // Between free ends of different chains; nothing when there is one chain at most.
    std::optional<Gap> FindShortestGap();
    void Link(const Gap& gap);
    void RemoveChain(std::uint32_t end);  // the chain with this free end takes no more part

    bool IsFree(std::uint32_t end) const { return m_Free.Contains(end); }
    std::uint32_t GetOtherEnd(std::uint32_t end) const { return m_Ends[end].Other; }  // of the chain with this free end
    double GetSquareDistance(std::uint32_t a, std::uint32_t b) const { return (m_Free[a] - m_Free[b]).SquareLength(); }

    // Ranks decide among equal gaps: the chains that stand first win, then their first ends. The rank of a free end is
    // twice the place of its chain, plus 1 for the last end; at the start, that is the number of the end.
    std::uint32_t GetRank(std::uint32_t end) const { return m_Ends[end].Rank; }
    void SetPlace(std::uint32_t firstEnd, std::uint32_t place);

private:
    struct End {
        std::uint32_t Other, Rank;
        double LeastGap = 0.0;  // squared; no end of another chain is nearer
    };
    using Entry = std::tuple<double, std::uint32_t, std::uint32_t>;  // least gap, rank, end

    Entry EntryOf(std::uint32_t end) const { return {m_Ends[end].LeastGap, m_Ends[end].Rank, end}; }
    std::optional<Gap> FindGapFrom(std::uint32_t end) const;
    void Remove(std::uint32_t end);

    Partition::RemainingPoints m_Free;
    std::vector<End> m_Ends;
    std::set<Entry> m_Queue;  // the free ends
};

}  // namespace kyl::Data::Line

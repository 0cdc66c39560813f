// Links only take ends away, so the gap from an end to its nearest neighbour never shrinks. The ends wait in the order
// of the gap that was last found for them, and only the first one is asked anew: if its gap is still the same, there is
// no shorter one.
#include "kyl/data/line/ChainEnds_internal.h"

#include <limits>

#include "kyl/data/line/GMultiLine.h"

namespace kyl::Data::Line {

namespace {

std::vector<GPointDouble> EndsOf(const std::vector<const GMultiLine*>& lines) {
    const GPointDouble nowhere(std::numeric_limits<double>::infinity(), 0.0, 0.0);
    std::vector<GPointDouble> ends;
    for (const GMultiLine* line : lines) {
        ends.push_back(line->IsEmpty() ? nowhere : line->GetPoint(0));
        ends.push_back(line->IsEmpty() ? nowhere : line->GetPoint(line->GetPointCount() - 1));
    }
    return ends;
}

}  // namespace

ChainEnds::ChainEnds(const std::vector<const GMultiLine*>& lines) : m_Free(EndsOf(lines)) {
    for (std::uint32_t end = 0; end < 2 * lines.size(); ++end) {
        m_Ends.push_back({end ^ 1, end});
        if (IsFree(end)) m_Queue.insert(m_Queue.end(), EntryOf(end));
    }
}

std::optional<ChainEnds::Gap> ChainEnds::FindGapFrom(std::uint32_t end) const {
    std::optional<Gap> gap;
    double reach = std::numeric_limits<double>::max();
    m_Free.ForEachWithin(m_Free[end], reach, [&](std::uint32_t to, double square) {
        if (to == end || to == GetOtherEnd(end)) return;
        if (!gap || square < reach || GetRank(to) < GetRank(gap->To)) gap = {end, to, reach = square};
    });
    return gap;
}

std::optional<ChainEnds::Gap> ChainEnds::FindShortestGap() {
    while (!m_Queue.empty()) {
        const auto [leastGap, rank, end] = *m_Queue.begin();
        const std::optional<Gap> gap = FindGapFrom(end);
        if (gap && gap->SquareLength <= leastGap) {
            // The other end of the chain may be as near to an earlier chain.
            const std::uint32_t other = GetOtherEnd(end);
            const auto rival = IsFree(other) && m_Ends[other].LeastGap <= leastGap ? FindGapFrom(other) : std::nullopt;
            const bool isBetter =
                rival && rival->SquareLength <= leastGap && GetRank(rival->To) / 2 < GetRank(gap->To) / 2;
            return isBetter ? rival : gap;
        }
        m_Queue.erase(m_Queue.begin());
        if (!gap) continue;
        m_Ends[end].LeastGap = gap->SquareLength;
        m_Queue.insert(EntryOf(end));
    }
    return std::nullopt;
}

void ChainEnds::Link(const Gap& gap) {
    const std::uint32_t a = GetOtherEnd(gap.From), b = GetOtherEnd(gap.To);
    m_Ends[a].Other = b;
    m_Ends[b].Other = a;
    Remove(gap.From);
    Remove(gap.To);
}

void ChainEnds::RemoveChain(std::uint32_t end) {
    Remove(end);
    Remove(GetOtherEnd(end));
}

void ChainEnds::Remove(std::uint32_t end) {
    m_Queue.erase(EntryOf(end));
    m_Free.Remove(end);
}

void ChainEnds::SetPlace(std::uint32_t firstEnd, std::uint32_t place) {
    for (const std::uint32_t end : {firstEnd, GetOtherEnd(firstEnd)}) {
        const bool isWaiting = m_Queue.erase(EntryOf(end)) != 0;
        m_Ends[end].Rank = 2 * place + (end == firstEnd ? 0 : 1);
        if (isWaiting) m_Queue.insert(EntryOf(end));
    }
}

}  // namespace kyl::Data::Line

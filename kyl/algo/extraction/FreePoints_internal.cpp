// A k-d tree over points that are used up one by one. Each cell counts its free points, so that searches pass over
// cells without any. Ties go to the point that comes first in the order of the points.
#include "kyl/algo/extraction/FreePoints_internal.h"

#include <algorithm>
#include <numeric>

namespace kyl::Algo::Extraction {

namespace {

constexpr std::uint32_t MostPointsInLeaf = 8;  // to look at so few is quicker than another level

}  // namespace

FreePoints::FreePoints(std::span<GPointDouble> points, bool in3D)
    : m_Points(points),
      m_Dimensions(in3D ? 3 : 2),
      m_Sorted(points.size()),
      m_PlaceOf(points.size()),
      m_Order(points.size()),
      m_RankOf(points.size()),
      m_IsFree(points.size(), true) {
    if (points.empty()) return;
    for (auto* list : {&m_Sorted, &m_Order, &m_RankOf}) std::iota(list->begin(), list->end(), 0u);
    const auto count = std::uint32_t(points.size());
    m_Cells.push_back({{}, {}, 0, count, count});
    for (std::uint32_t cell = 0; cell < m_Cells.size(); ++cell) Divide(cell);
    for (std::uint32_t place = 0; place < count; ++place) m_PlaceOf[m_Sorted[place]] = place;
}

void FreePoints::Divide(std::uint32_t index) {
    Cell& cell = m_Cells[index];
    const auto first = m_Sorted.begin() + cell.first, last = m_Sorted.begin() + cell.last;
    cell.low = cell.high = m_Points[*first];
    int widest = 0;
    for (int axis = 0; axis < m_Dimensions; ++axis) {
        for (auto i = first; i != last; ++i) {
            cell.low[axis] = std::min(cell.low[axis], m_Points[*i][axis]);
            cell.high[axis] = std::max(cell.high[axis], m_Points[*i][axis]);
        }
        if (cell.high[axis] - cell.low[axis] > cell.high[widest] - cell.low[widest]) widest = axis;
    }
    if (cell.free <= MostPointsInLeaf) return;

    const std::uint32_t middle = std::midpoint(cell.first, cell.last);
    std::nth_element(first, m_Sorted.begin() + middle, last,
                     [&](std::uint32_t a, std::uint32_t b) { return m_Points[a][widest] < m_Points[b][widest]; });
    cell.halves = std::uint32_t(m_Cells.size());
    const Cell halves[] = {{{}, {}, cell.first, middle, middle - cell.first},
                           {{}, {}, middle, cell.last, cell.last - middle}};
    m_Cells.insert(m_Cells.end(), std::begin(halves), std::end(halves));
}

// ---- Changes

void FreePoints::Count(const GPointDouble* point, int change) {
    const auto index = std::size_t(point - m_Points.data());
    m_IsFree[index] = change > 0;
    for (std::uint32_t cell = 0;;) {
        m_Cells[cell].free += std::uint32_t(change);
        const std::uint32_t halves = m_Cells[cell].halves;
        if (halves == 0) return;
        cell = m_PlaceOf[index] < m_Cells[halves].last ? halves : halves + 1;
    }
}

void FreePoints::Take(const GPointDouble* point) { Count(point, -1); }

GPointDouble* FreePoints::TakeFirst() {
    while (!m_IsFree[m_Order[m_Next]]) ++m_Next;
    GPointDouble* const first = &m_Points[m_Order[m_Next]];
    Take(first);
    return first;
}

void FreePoints::PutBack(const GPointDouble* point) {
    std::erase_if(m_Order, [&](std::uint32_t i) { return !m_IsFree[i]; });
    m_Order.insert(m_Order.begin() + std::ptrdiff_t(m_Order.size() / 2), std::uint32_t(point - m_Points.data()));
    for (std::uint32_t rank = 0; rank < m_Order.size(); ++rank) m_RankOf[m_Order[rank]] = rank;
    m_Next = 0;
    Count(point, 1);
}

// ---- Searches

double FreePoints::SquareDistance(const GPointDouble& a, const GPointDouble& b) const {
    return GVector3(a.x - b.x, a.y - b.y, m_Dimensions == 3 ? a.z - b.z : 0.0).SquareLength();
}

double FreePoints::SquareDistance(const GPointDouble& p, const Cell& cell) const {
    GPointDouble nearest = p;
    for (int axis = 0; axis < m_Dimensions; ++axis)
        nearest[axis] = std::clamp(p[axis], cell.low[axis], cell.high[axis]);
    return SquareDistance(nearest, p);
}

FreePoints::Found FreePoints::Search(const GPointDouble& p, double mostSquare, bool isFree) const {
    Found best{nullptr, mostSquare};
    if (!m_Cells.empty() && m_Cells[0].Count(isFree) > 0) Search(p, m_Cells[0], isFree, best);
    return best.point ? best : Found();
}

void FreePoints::Search(const GPointDouble& p, const Cell& cell, bool isFree, Found& best) const {
    if (cell.halves == 0) {
        for (std::uint32_t place = cell.first; place < cell.last; ++place) {
            GPointDouble& q = m_Points[m_Sorted[place]];
            if (m_IsFree[m_Sorted[place]] != isFree || &q == &p) continue;
            const double square = SquareDistance(q, p);
            if (square > best.square) continue;
            const bool isTied = best.point && square == best.square;
            best = {isTied && RankOf(*best.point) < RankOf(q) ? best.point : &q, square, isTied};
        }
        return;
    }
    const Cell* halves[] = {&m_Cells[cell.halves], &m_Cells[cell.halves + 1]};
    double squares[] = {SquareDistance(p, *halves[0]), SquareDistance(p, *halves[1])};
    if (squares[1] < squares[0]) std::swap(halves[0], halves[1]), std::swap(squares[0], squares[1]);
    for (const int i : {0, 1})
        if (halves[i]->Count(isFree) > 0 && squares[i] <= best.square) Search(p, *halves[i], isFree, best);
}

}  // namespace kyl::Algo::Extraction

/*
 * Hands out the points of a caller's array one at a time and finds the nearest among those still
 * free or already taken. m_Left knows which are free; m_Order is the order of handing out, and
 * m_RankOf its inverse, which settles ties of distance.
 */
#include "kyl/algo/extraction/FreePoints_internal.h"

#include <numeric>

namespace kyl::Algo::Extraction {

FreePoints::FreePoints(std::span<GPointDouble> points, bool in3D)
    : m_Points(points),
      m_In3D(in3D),
      m_Left([&] {
          std::vector<GPointDouble> places;
          places.reserve(points.size());
          for (const GPointDouble& p : points) places.push_back(Place(p));
          return places;
      }()),
      m_Order(points.size()),
      m_RankOf(points.size()) {
    for (auto* const list : {&m_Order, &m_RankOf}) std::iota(list->begin(), list->end(), 0u);
}

// Needs at least one free point, or the search would run past the end.
GPointDouble* FreePoints::TakeFirst() {
    while (!m_Left.Contains(m_Order[m_Next])) ++m_Next;
    GPointDouble* const first = &m_Points[m_Order[m_Next]];
    Take(first);
    return first;
}

void FreePoints::PutBack(const GPointDouble* point) {
    // Taken points are dropped before m_Left gets this one back, or it would be listed twice. It
    // goes to the middle: 2 put back into 4, 7, 8, 9 gives 4, 7, 2, 8, 9.
    std::erase_if(m_Order, [&](std::uint32_t i) { return !m_Left.Contains(i); });
    m_Order.insert(m_Order.begin() + std::ptrdiff_t(m_Order.size() / 2), IndexOf(point));
    for (std::uint32_t rank = 0; rank < m_Order.size(); ++rank) m_RankOf[m_Order[rank]] = rank;
    m_Next = 0;
    m_Left.PutBack(IndexOf(point));
}

void FreePoints::Compare(const GPointDouble& p, std::uint32_t candidate, double square, Found& best) const {
    GPointDouble& q = m_Points[candidate];
    if (&q == &p) return;
    // Relies on the search to offer no candidate farther than best. At equal distance the lower
    // rank wins and the tie is noted; a nearer candidate clears it.
    const bool isTied = best.point && square == best.square;
    best = {isTied && m_RankOf[IndexOf(best.point)] < m_RankOf[candidate] ? best.point : &q, square, isTied};
}

FreePoints::Found FreePoints::NearestTo(const GPointDouble& p) const {
    Found best;
    m_Left.ForEachWithin(Place(p), best.square, [&](std::uint32_t i, double square) { Compare(p, i, square, best); });
    return best;
}

FreePoints::Found FreePoints::NearestTaken(const GPointDouble& p, double mostSquare) const {
    Found best{nullptr, mostSquare};
    m_Left.ForEachRemovedWithin(Place(p), best.square,
                                [&](std::uint32_t i, double square) { Compare(p, i, square, best); });
    // If nothing was found, best still holds the limit as its square, so a fresh Found is returned
    // instead.
    return best.point ? best : Found();
}

}  // namespace kyl::Algo::Extraction

// A local search for the travelling salesman's open path, with two kinds of move: a point is taken out and put into
// another edge or at an end (or-opt), or a stretch is reversed (2-opt).
//
// Each point in turn is tried against all edges. From one edge to the next, its distance falls by no more than the
// edge's length; so estimates of both gains are carried along, and most edges are passed without measuring anything.
// In a long path even that takes too long. There a grid gives the edges that begin near the point, and the few long
// ones, which may gain from afar, are kept in a list. The moves are the same.
#include "kyl/math/solver/ShortestLength.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <limits>
#include <numeric>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/math/geometry/Distance.h"
#include "kyl/math/GPointSimple.h"

namespace kyl::General::Util1 {

using Math::Utility::s_AbsoluteAccuracy;

namespace {

constexpr int MostPasses = 100;                     // ends passes that gain next to nothing
constexpr std::size_t FewestForGrid = 400;          // points
constexpr double FewestCellsAcross = 8.0;           // else each search would meet most points
constexpr double MostCellsAcross = 1e15;            // so that their numbers fit an integer
constexpr double NewEdgeWeight = double(1.00001f);  // so that rounding can't make a move and its undoing both gain

template <class Point>
unsigned FindNearest(const Point& point, const Point* const* points, unsigned count, double& squareDistance,
                     bool in3D) {
    squareDistance = double(std::numeric_limits<std::remove_cvref_t<decltype(point[0])>>::max());
    unsigned nearest = 0;
    for (unsigned i = 0; i < count; ++i) {
        const Point& p = *points[i];
        const double square = GVector3(p[0] - point[0], p[1] - point[1], in3D ? p[2] - point[2] : 0).SquareLength();
        if (square < squareDistance) {
            squareDistance = square;
            nearest = i;
        }
    }
    return nearest;
}

// The points of a path by their place in space, and where each stands in the path. Cells share buckets.
class PathGrid {
public:
    PathGrid(const GPointDouble* const* points, std::size_t count, double cellSize, bool in3D)
        : m_CellSize(cellSize),
          m_Dimensions(in3D ? 3 : 2),
          m_Origin(*points[0]),
          m_First(std::bit_ceil(count), None),
          m_Next(count, None),
          m_PlaceOf(count),
          m_IdAt(count) {
        for (std::uint32_t id = 0; id < count; ++id) {
            m_PlaceOf[id] = m_IdAt[id] = id;
            const Cell cell = CellOf(*points[id], 0.0);
            std::uint32_t& first = m_First[BucketOf(cell)];
            m_Next[id] = std::exchange(first, id);
        }
    }

    // Calls visit(place) for all points within the radius, and for some others. False, without any call, when these
    // would be too many cells.
    template <class Visit>
    bool ForEachNear(const GPointDouble& p, double radius, const Visit& visit) const {
        if (!(radius < 2.0 * m_CellSize)) return false;
        const Cell low = CellOf(p, -radius), high = CellOf(p, radius);
        Cell cell;
        for (cell[0] = low[0]; cell[0] <= high[0]; ++cell[0])
            for (cell[1] = low[1]; cell[1] <= high[1]; ++cell[1])
                for (cell[2] = low[2]; cell[2] <= high[2]; ++cell[2])
                    for (std::uint32_t id = m_First[BucketOf(cell)]; id != None; id = m_Next[id]) visit(m_PlaceOf[id]);
        return true;
    }

    std::uint32_t* Ids() { return m_IdAt.data(); }  // of the points in the order of the path
    void UpdatePlaces(std::size_t first, std::size_t last) {
        for (std::size_t place = first; place <= last; ++place) m_PlaceOf[m_IdAt[place]] = std::uint32_t(place);
    }
    std::size_t PlaceOf(std::uint32_t id) const { return m_PlaceOf[id]; }
    bool IsInStepAt(std::size_t place) const { return m_PlaceOf[m_IdAt[place]] == place; }

private:
    using Cell = std::array<std::int64_t, 3>;
    static constexpr std::uint32_t None = std::numeric_limits<std::uint32_t>::max();

    Cell CellOf(const GPointDouble& p, double shift) const {
        Cell cell{};
        for (int axis = 0; axis < m_Dimensions; ++axis)
            cell[axis] = std::int64_t(std::floor((p[axis] - m_Origin[axis] + shift) / m_CellSize));
        return cell;
    }
    std::size_t BucketOf(const Cell& cell) const {
        std::uint64_t hash = 0;
        for (const std::int64_t i : cell) hash = (hash ^ std::uint64_t(i)) * 0x9E3779B97F4A7C15;
        return (hash >> 32) & (m_First.size() - 1);
    }

    double m_CellSize;
    int m_Dimensions;
    GPointDouble m_Origin;
    std::vector<std::uint32_t> m_First, m_Next;  // the points of each bucket, as a linked list
    std::vector<std::uint32_t> m_PlaceOf, m_IdAt;
};

class Path {
public:
    Path(Collection::TableSimpleOf<GPointDouble>& points, bool in3D)
        : m_Points(points.begin()), m_Edges(points.size(), 0.0), m_Last(points.size() - 1), m_In3D(in3D) {
        for (std::size_t k = 0; k < m_Last; ++k) m_Edges[k] = Distance(k, k + 1);
    }

    // Does nothing unless a new grid would be much finer: between passes, a path that began in disorder gets its own.
    void RefineGrid() {
        if (m_Last + 1 < FewestForGrid) return;
        std::vector<double> lengths(m_Edges.begin(), m_Edges.end() - 1);
        const auto border = lengths.end() - std::ptrdiff_t(8 + lengths.size() / 256);
        std::ranges::nth_element(lengths, border);
        if (m_Grid && !(2.0 * *border < m_FormerBorder)) return;
        const double length = std::accumulate(lengths.begin(), lengths.end(), 0.0);
        if (!(length < MostCellsAcross * *border)) return;  // also when a point isn't finite, or most are equal
        const double largest = GetExtent() / FewestCellsAcross;
        if (!(*border < largest)) return;

        m_LongEdge = ChooseLongEdge({border, lengths.end()}, length / double(lengths.size()), largest);
        m_FormerBorder = *border;
        m_Grid.emplace(m_Points, m_Last + 1, 2.0 * m_LongEdge, m_In3D);
        m_AtLongEdges.clear();
        m_IsListed.assign(m_Last + 1, false);
        for (std::size_t k = 0; k < m_Last; ++k) NoteIfLong(k);
    }

    // Makes the first move of point i that shortens the path. Changes of length are negative where they do.
    bool Improve(std::size_t i) {
        const double before = i > 0 ? m_Edges[i - 1] : 0.0, after = m_Edges[i];
        const double removal = (i > 0 && i < m_Last ? Distance(i - 1, i + 1) : 0.0) - before - after;

        const double atFront = i > 0 ? Distance(0, i) + removal : 0.0;
        if (atFront < 0.0) return Relocate(i, 0);
        if (ImproveAtAnEdge(i, removal, atFront)) return true;
        return i < m_Last && Distance(m_Last, i) + removal < 0.0 && Relocate(i, m_Last);
    }

    // Whether edges, and places in the grid, have kept up with the moves. For assertions.
    bool IsInStep() const {
        for (std::size_t k = 0; k <= m_Last; ++k) {
            const double length = k < m_Last ? Distance(k, k + 1) : 0.0;
            if (m_Edges[k] != length && !std::isnan(length)) return false;
            if (m_Grid && !m_Grid->IsInStepAt(k)) return false;
        }
        return true;
    }

    // Those beside the edges that moves have changed since the last call; some more than once.
    std::vector<const GPointDouble*> TakeTouched() { return std::exchange(m_Touched, {}); }
    // Looks on both sides of a place, farther and farther. The point must be there.
    std::size_t FindPlaceOf(const GPointDouble* point, std::size_t near) const {
        for (std::size_t distance = 0;; ++distance) {
            if (near >= distance && m_Points[near - distance] == point) return near - distance;
            if (near + distance <= m_Last && m_Points[near + distance] == point) return near + distance;
        }
    }

private:
    enum class Move { None, Reverse, Relocate };

    static bool Promises(double change) { return change + s_AbsoluteAccuracy < 0.0; }

    // What point i gains at edge j. The estimates are given back.
    Move Judge(std::size_t i, std::size_t j, double removal, double& insertion, double& reversal) const {
        const double after = m_Edges[i], edge = m_Edges[j], toStart = Distance(j, i);
        insertion = std::max(0.0, toStart - edge) + toStart - edge + removal;
        reversal = 2.0 * (toStart - after - edge);
        if (!Promises(insertion) && !Promises(reversal)) return Move::None;

        if (reversal < 0.0 && i < m_Last && (toStart + Distance(j + 1, i + 1)) * NewEdgeWeight - after - edge < 0.0)
            return Move::Reverse;
        if (Promises(insertion) && Promises((toStart + Distance(j + 1, i)) * NewEdgeWeight - edge + removal))
            return Move::Relocate;
        return Move::None;
    }

    bool Make(Move move, std::size_t i, std::size_t j) {
        return move == Move::Reverse ? Reverse(std::min(i, j) + 1, std::max(i, j)) : Relocate(i, i < j ? j : j + 1);
    }

    // Nothing is gained at an edge that begins farther from point i than its own length and this reach.
    std::optional<bool> ImproveByGrid(std::size_t i, double removal) {
        const double reach = std::max(m_Edges[i], -removal / 2.0);
        std::size_t best = m_Last;
        Move move = Move::None;
        const auto judge = [&](std::size_t j) {
            if (j >= best || j == i || j + 1 == i) return;
            const double farthest = m_Edges[j] + reach;
            if (SquareDistance(j, i) > farthest * farthest) return;
            double insertion, reversal;
            const Move found = Judge(i, j, removal, insertion, reversal);
            if (found != Move::None) best = j, move = found;
        };
        if (!m_Grid->ForEachNear(*m_Points[i], reach + m_LongEdge, judge)) return {};
        std::erase_if(m_AtLongEdges, [&](std::uint32_t id) {
            const std::size_t place = m_Grid->PlaceOf(id);
            const bool isLongBefore = place > 0 && m_Edges[place - 1] > m_LongEdge,
                       isLong = m_Edges[place] > m_LongEdge;
            if (isLongBefore) judge(place - 1);
            if (isLong) judge(place);
            m_IsListed[id] = isLongBefore || isLong;
            return !m_IsListed[id];
        });
        return move != Move::None && Make(move, i, best);
    }

    // Each search looks at all longer edges, and at the points in a few cells, which grow with the border between both.
    static double ChooseLongEdge(std::vector<double> lengths, double meanLength, double largest) {
        constexpr double CellsLookedAt = 3.0;  // along each side of a search
        std::ranges::sort(lengths);
        double best = lengths[0], least = std::numeric_limits<double>::infinity();
        for (double border = lengths[0]; border < largest; border *= 2.0) {
            const double nearby = CellsLookedAt * 2.0 * border / meanLength;
            if (nearby > least) break;
            const auto longer = double(lengths.end() - std::ranges::upper_bound(lengths, border));
            if (longer + nearby < least) least = longer + nearby, best = border;
        }
        return best;
    }

    double GetExtent() const {
        GPointDouble low = *m_Points[0], high = low;
        for (std::size_t k = 1; k <= m_Last; ++k) m_Points[k]->BoundingBox_Update(low, high);
        const GVector3 sides = high - low;
        return std::max({sides.x, sides.y, m_In3D ? sides.z : 0.0});
    }

    void NoteIfLong(std::size_t k) {
        if (!m_Grid || !(m_Edges[k] > m_LongEdge)) return;
        for (const std::uint32_t id : {m_Grid->Ids()[k], m_Grid->Ids()[k + 1]}) {
            if (!m_IsListed[id]) m_AtLongEdges.push_back(id);
            m_IsListed[id] = true;
        }
    }

    bool ImproveAtAnEdge(std::size_t i, double removal, double atFront) {
        if (m_Grid)
            if (const std::optional<bool> hasMoved = ImproveByGrid(i, removal)) return *hasMoved;
        const double after = m_Edges[i];
        double insertion = atFront, reversal = -after;  // the running estimates
        for (std::size_t j = 0; j < m_Last; ++j) {
            if (j == i || j + 1 == i) {
                insertion = 0.0;
                continue;
            }
            const double edge = m_Edges[j];
            insertion -= 2.0 * edge;
            reversal -= 2.0 * edge;
            if (!Promises(insertion) && !Promises(reversal)) continue;
            const Move move = Judge(i, j, removal, insertion, reversal);
            if (move != Move::None) return Make(move, i, j);
        }
        return false;
    }

    double SquareDistance(std::size_t a, std::size_t b) const {
        const GVector3 d = *m_Points[a] - *m_Points[b];
        return d.x * d.x + d.y * d.y + (m_In3D ? d.z * d.z : 0.0);
    }
    double Distance(std::size_t a, std::size_t b) const {
        return m_In3D ? (*m_Points[a] - *m_Points[b]).Length()
                      : Math::Distance::DistPoints2D(*m_Points[a], *m_Points[b]);
    }

    void MeasureEdgesAt(std::size_t k) {
        if (k > 0) m_Edges[k - 1] = Distance(k - 1, k);
        m_Edges[k] = k < m_Last ? Distance(k, k + 1) : 0.0;
        if (k > 0) NoteIfLong(k - 1);
        if (k < m_Last) NoteIfLong(k);
        m_Touched.insert(m_Touched.end(), m_Points + (k > 0 ? k - 1 : 0), m_Points + std::min(k + 1, m_Last) + 1);
    }

    // The moves return true. Edges travel with their points; only those at the seams are new.
    bool Relocate(std::size_t from, std::size_t to) {
        const auto move = [&](auto* items) {
            if (from < to)
                std::rotate(items + from, items + from + 1, items + to + 1);
            else
                std::rotate(items + to, items + from, items + from + 1);
        };
        move(m_Points);
        move(m_Edges.data());
        if (m_Grid) {
            move(m_Grid->Ids());
            m_Grid->UpdatePlaces(std::min(from, to), std::max(from, to));
        }
        MeasureEdgesAt(from);
        MeasureEdgesAt(to);
        return true;
    }
    bool Reverse(std::size_t first, std::size_t last) {
        std::reverse(m_Points + first, m_Points + last + 1);
        std::reverse(m_Edges.data() + first, m_Edges.data() + last);
        if (m_Grid) {
            std::reverse(m_Grid->Ids() + first, m_Grid->Ids() + last + 1);
            m_Grid->UpdatePlaces(first, last);
        }
        MeasureEdgesAt(first);
        MeasureEdgesAt(last);
        return true;
    }

    GPointDouble** m_Points;
    std::vector<double> m_Edges;  // the length from each point to the next; 0 for the last
    std::size_t m_Last;
    bool m_In3D;
    std::optional<PathGrid> m_Grid;
    double m_FormerBorder = 0.0, m_LongEdge = 0.0;
    std::vector<std::uint32_t> m_AtLongEdges;  // the ids of all points at longer edges, and of a few others
    std::vector<bool> m_IsListed;              // there, by id
    std::vector<const GPointDouble*> m_Touched;
};

}  // namespace

unsigned NearestPoint(const GPointSimple& point, const GPointSimple* const* points, unsigned count,
                      double& squareDistance, bool in3D) {
    return FindNearest(point, points, count, squareDistance, in3D);
}

unsigned NearestPoint(const GPointDouble& point, const GPointDouble* const* points, unsigned count,
                      double& squareDistance, bool in3D) {
    return FindNearest(point, points, count, squareDistance, in3D);
}

void ShortestLength(Collection::TableSimpleOf<GPointDouble>& points, bool in3D) {
    const std::size_t count = points.size();
    if (count < 3) return;
    Path path(points, in3D);
    bool hasMoved = true;
    for (int pass = 0; pass < MostPasses && hasMoved; ++pass) {
        hasMoved = false;
        path.RefineGrid();
        path.TakeTouched();
        for (std::size_t tries = 0, i = 0; tries < count; ++tries) {
            if (path.Improve(i))
                hasMoved = true;  // another point may stand here now
            else
                ++i;
        }
        assert(path.IsInStep());
    }
}

void ShortestLength(Collection::TableSimpleOf<GPointDouble>& points, bool in3D,
                    const std::vector<std::uint32_t>& changedPlaces) {
    const std::size_t count = points.size();
    if (count < 3) return;
    std::vector<const GPointDouble*> waiting;
    for (const std::uint32_t place : changedPlaces) waiting.push_back(points[place]);
    Path path(points, in3D);
    path.RefineGrid();
    std::size_t place = 0;
    for (std::size_t tries = 0; tries < MostPasses * count && !waiting.empty(); ++tries) {
        place = path.FindPlaceOf(waiting.back(), place);  // most wait beside the one before
        waiting.pop_back();
        if (!path.Improve(place)) continue;
        const std::vector<const GPointDouble*> touched = path.TakeTouched();
        waiting.insert(waiting.end(), touched.begin(), touched.end());
    }
    assert(path.IsInStep());
}

}  // namespace kyl::General::Util1

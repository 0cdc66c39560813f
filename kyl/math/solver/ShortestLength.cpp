// A local search for the travelling salesman's open path, with two kinds of move: a point is taken out and put into
// another edge or at an end (or-opt), or a stretch is reversed (2-opt).
//
// Each point in turn is tried against all edges. From one edge to the next, its distance falls by no more than the
// edge's length; so estimates of both gains are carried along, and most edges are passed without measuring anything.
#include "kyl/math/solver/ShortestLength.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "kyl/math/geometry/Distance.h"
#include "kyl/math/GPointSimple.h"

namespace kyl::General::Util1 {

using Math::Utility::s_AbsoluteAccuracy;

namespace {

constexpr int MostPasses = 100;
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

class Path {
public:
    Path(Collection::TableSimpleOf<GPointDouble>& points, bool in3D)
        : m_Points(points.begin()), m_Edges(points.size(), 0.0), m_Last(points.size() - 1), m_In3D(in3D) {
        for (std::size_t k = 0; k < m_Last; ++k) m_Edges[k] = Distance(k, k + 1);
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

private:
    bool ImproveAtAnEdge(std::size_t i, double removal, double atFront) {
        const auto promises = [](double change) { return change + s_AbsoluteAccuracy < 0.0; };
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
            if (!promises(insertion) && !promises(reversal)) continue;

            const double toStart = Distance(j, i);
            insertion = std::max(0.0, toStart - edge) + toStart - edge + removal;
            reversal = 2.0 * (toStart - after - edge);
            if (!promises(insertion) && !promises(reversal)) continue;

            if (reversal < 0.0 && i < m_Last && (toStart + Distance(j + 1, i + 1)) * NewEdgeWeight - after - edge < 0.0)
                return Reverse(std::min(i, j) + 1, std::max(i, j));
            if (promises(insertion) && promises((toStart + Distance(j + 1, i)) * NewEdgeWeight - edge + removal))
                return Relocate(i, i < j ? j : j + 1);
        }
        return false;
    }

    double Distance(std::size_t a, std::size_t b) const {
        return m_In3D ? (*m_Points[a] - *m_Points[b]).Length()
                      : Math::Distance::DistPoints2D(*m_Points[a], *m_Points[b]);
    }

    void MeasureEdgesAt(std::size_t k) {
        if (k > 0) m_Edges[k - 1] = Distance(k - 1, k);
        m_Edges[k] = k < m_Last ? Distance(k, k + 1) : 0.0;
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
        MeasureEdgesAt(from);
        MeasureEdgesAt(to);
        return true;
    }
    bool Reverse(std::size_t first, std::size_t last) {
        std::reverse(m_Points + first, m_Points + last + 1);
        std::reverse(m_Edges.data() + first, m_Edges.data() + last);
        MeasureEdgesAt(first);
        MeasureEdgesAt(last);
        return true;
    }

    GPointDouble** m_Points;
    std::vector<double> m_Edges;  // the length from each point to the next; 0 for the last
    std::size_t m_Last;
    bool m_In3D;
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
        for (std::size_t tries = 0, i = 0; tries < count; ++tries) {
            if (path.Improve(i))
                hasMoved = true;  // another point may stand here now
            else
                ++i;
        }
    }
}

}  // namespace kyl::General::Util1

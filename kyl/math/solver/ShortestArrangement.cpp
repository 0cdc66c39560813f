// Pairs the points of two lists so that the sum of their distances is small: two points change places as long as that
// makes it shorter (2-opt). The result is good, but not always the best.
#include "kyl/math/solver/ShortestArrangement.h"

#include <cassert>
#include <numeric>

#include "kyl/math/GPointSimple.h"

namespace kyl::General {

using Collection::TableSimpleOf;

namespace {

// Whether distances with the squares new1 and new2 have a smaller sum than those with old1 and old2, by more than
// rounding. Comparing the sums and the products of the squares mostly decides it without a root.
bool IsShorter(double new1, double new2, double old1, double old2) {
    constexpr double margin = 1.0000100135803223;  // a gain below it could be undone by the next swap
    const double newSum = (new1 + new2) * margin, newProduct = new1 * new2 * margin;
    const double oldSum = old1 + old2, oldProduct = old1 * old2;
    if (newSum >= oldSum && newProduct >= oldProduct) return false;
    if (newSum < oldSum && newProduct < oldProduct) return true;
    return (new1 + new2 + 2.0 * std::sqrt(new1 * new2)) * margin < oldSum + 2.0 * std::sqrt(oldProduct);
}

std::vector<std::uint64_t> Arrange(const std::vector<GPointSimple>& a, std::vector<GPointSimple> b, unsigned options) {
    const std::size_t n = a.size();
    std::vector<std::uint64_t> order(n);
    std::iota(order.begin(), order.end(), std::uint64_t{0});
    const auto square = [options](const GPointSimple& p, const GPointSimple& q) {
        const double dx = p.x() - q.x(), dy = p.y() - q.y(),
                     dz = options & General::Util1::ArrangementOption::InSpace ? p.z() - q.z() : 0.0f;
        return dx * dx + dy * dy + dz * dz;
    };
    std::vector<double> distance(n);
    for (std::size_t i = 0; i < n; ++i) distance[i] = square(a[i], b[i]);

    const auto isBetter = [options](double newI, double newJ, double oldI, double oldJ) {
        if (options & General::Util1::ArrangementOption::AvoidZero) {
            if (newI == 0.0 || newJ == 0.0) return false;
            if (oldI == 0.0 || oldJ == 0.0) return true;
        }
        return IsShorter(newI, newJ, oldI, oldJ);
    };
    bool changed = true;
    for (std::size_t pass = 0, last = options & General::Util1::ArrangementOption::OnePass ? 1 : n;
         changed && pass < last; ++pass) {
        changed = false;
        for (std::size_t i = 0; i + 1 < n; ++i) {
            for (std::size_t j = i + 1; j < n; ++j) {
                const double newI = square(a[i], b[j]), newJ = square(a[j], b[i]);
                if (!isBetter(newI, newJ, distance[i], distance[j])) continue;
                std::swap(b[i], b[j]);
                std::swap(order[i], order[j]);
                distance[i] = newI;
                distance[j] = newJ;
                changed = true;
            }
        }
    }
    return order;
}

// The first n points, seen from the centre.
template <class Point>
std::vector<GPointSimple> Copy(const TableSimpleOf<Point>& points, std::size_t n, const GPointDouble& centre) {
    std::vector<GPointSimple> copy(n);
    for (std::size_t i = 0; i < n; ++i) copy[i] = GPointSimple(GPointDouble(*points[i] - centre));
    return copy;
}

GPointDouble Centre(const TableSimpleOf<GPointDouble>& points, std::size_t n) {
    GPointDouble sum;
    for (std::size_t i = 0; i < n; ++i) sum += *points[i];
    return sum / double(n);
}

template <class Point>
void ArrangeTable(const TableSimpleOf<Point>& a, TableSimpleOf<Point>& b, std::vector<std::uint64_t>& order,
                  unsigned options, const GPointDouble& centerA, const GPointDouble& centerB) try {
    const std::size_t n = a.size();
    order = Arrange(Copy(a, n, centerA), Copy(b, n, centerB), options);
    const TableSimpleOf<Point> before = b;
    for (std::size_t i = 0; i < n; ++i) b[i] = before[order[i]];
} catch (...) {
    HandleException();
    throw;
}

}  // namespace

void Util1::ShortestArrangement(const TableSimpleOf<GPointSimple>& a, TableSimpleOf<GPointSimple>& b,
                                std::vector<std::uint64_t>& order, unsigned options) {
    assert(b.size() >= a.size());
    ArrangeTable(a, b, order, options, {}, {});
}

void Util1::ShortestArrangement(const TableSimpleOf<GPointDouble>& a, TableSimpleOf<GPointDouble>& b,
                                std::vector<std::uint64_t>& order, unsigned options) {
    assert(b.size() >= a.size());
    if (a.empty()) return;
    ArrangeTable(a, b, order, options, Centre(a, a.size()), Centre(b, a.size()));
    b.Resize(a.size());
}

}  // namespace kyl::General

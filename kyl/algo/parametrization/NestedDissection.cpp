// Nested dissection by George: the unknowns along a cut through the mesh come last, as then neither side fills rows of
// the other; and so on in both halves. Small parts are left to the minimum-degree order, which alone makes nearly twice
// the work for a quarter of a million unknowns.
#include "kyl/algo/parametrization/NestedDissection_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <ranges>
#include <span>
#include <utility>

#include <Eigen/OrderingMethods>

#include "kyl/data/primitive/GBBox.h"

namespace kyl::Algo::Parametrization::Details {
namespace {

constexpr std::size_t SmallSystem = 50'000;  // as of a chart. Cuts spare hardly any work there, and take their time
constexpr std::size_t SmallPart = 1000;
constexpr double UsualCut = 1.5;   // in roots of a part's size
constexpr double WidestCut = 5.0;  // in roots of a part's size. Fans of thousands of triangles can't be cut well
constexpr int None = -1;

class Dissection {
public:
    using Matrix = Eigen::SparseMatrix<std::complex<double>>;

    Dissection(const Matrix& whole, const std::vector<GPointDouble>& places, const std::function<void()>& pause)
        : m_Whole(whole),
          m_Places(places),
          m_Pause(pause),
          m_Order(std::size_t(whole.rows())),
          m_Mark(m_Order.size(), None) {
        std::iota(m_Order.begin(), m_Order.end(), 0);
    }

    std::vector<int> Run() && {
        if (m_Order.size() < SmallSystem)
            OrderByDegree(m_Order);
        else
            Dissect(m_Order);
        return std::move(m_Order);
    }

private:
    using Part = std::span<int>;

    void Dissect(Part part) {
        if (part.size() <= SmallPart) return OrderByDegree(part);
        const std::size_t half = part.size() / 2, cut = Cut(part, half);
        if (double(cut) > WidestCut * std::sqrt(double(part.size()))) return OrderByDegree(part);
        const std::size_t first = m_IsCutFromFirst ? half - cut : half;
        Dissect(part.first(first));
        Dissect(part.subspan(first, part.size() - first - cut));
    }

    // Halves the part, and moves the unknowns of one half that have neighbours in the other to the end. Gives their
    // number.
    std::size_t Cut(Part part, std::size_t half) {
        OrderAlongLongestSide(part, half);
        if (const std::size_t length = LengthOfCut(part, half);
            double(length) > UsualCut * std::sqrt(double(part.size()))) {
            const std::vector<int> former(part.begin(), part.end());
            OrderFromOneEnd(part);
            if (LengthOfCut(part, half) > length) {
                std::ranges::copy(former, part.begin());
                LengthOfCut(part, half);
            }
        }
        const Part own = m_IsCutFromFirst ? part.first(half) : part.subspan(half);
        const auto along = std::ranges::partition(own, [this](int v) { return !TouchesOtherHalf(v); });
        const std::size_t count = along.size();
        for (const int v : part) m_Mark[std::size_t(v)] = None;
        if (m_IsCutFromFirst) std::rotate(along.begin(), along.end(), part.end());
        return count;
    }

    void OrderAlongLongestSide(Part part, std::size_t half) {
        GBBox box;
        for (const int v : part) box.Update(m_Places[std::size_t(v)]);
        const GVector3 size = box.GetDiagonal();
        const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
        const auto key = [&](int v) { return std::pair(m_Places[std::size_t(v)][axis], v); };
        std::nth_element(part.begin(), part.begin() + std::ptrdiff_t(half), part.end(),
                         [&](int a, int b) { return key(a) < key(b); });
    }

    // By the number of edges up to there. Where triangles are long and thin, the shortest cut goes along the part.
    void OrderFromOneEnd(Part part) {
        constexpr int Waiting = 0, Reached = 1;
        std::vector<int> reached;
        reached.reserve(part.size());
        for (int round = 0; round < 2; ++round) {  // what the first one reaches last is an end
            for (const int v : part) m_Mark[std::size_t(v)] = Waiting;
            const auto reach = [&](int v) {
                if (m_Mark[std::size_t(v)] != Waiting) return;
                m_Mark[std::size_t(v)] = Reached;
                reached.push_back(v);
            };
            reached.clear();
            for (const int v : std::views::reverse(part)) {
                std::size_t next = reached.size();
                reach(v);
                for (; next < reached.size(); ++next)
                    for (Matrix::InnerIterator it(m_Whole, reached[next]); it; ++it) reach(int(it.index()));
            }
            std::ranges::copy(reached, part.begin());
        }
    }

    // Counts the unknowns of the half that has fewer along the cut.
    std::size_t LengthOfCut(Part part, std::size_t half) {
        const std::array halves{part.first(half), part.subspan(half)};
        for (const int side : {0, 1})
            for (const int v : halves[std::size_t(side)]) m_Mark[std::size_t(v)] = side;
        const auto count = [&](Part own) {
            return std::size_t(std::ranges::count_if(own, [this](int v) { return TouchesOtherHalf(v); }));
        };
        const std::size_t inFirst = count(halves[0]), inSecond = count(halves[1]);
        m_IsCutFromFirst = inFirst < inSecond;
        return std::min(inFirst, inSecond);
    }

    bool TouchesOtherHalf(int v) const {
        const int other = 1 - m_Mark[std::size_t(v)];
        for (Matrix::InnerIterator it(m_Whole, v); it; ++it)
            if (m_Mark[std::size_t(it.index())] == other) return true;
        return false;
    }

    void OrderByDegree(Part part) {
        for (std::size_t i = 0; i < part.size(); ++i) m_Mark[std::size_t(part[i])] = int(i);
        std::vector<Eigen::Triplet<float>> links;
        for (std::size_t i = 0; i < part.size(); ++i)
            for (Matrix::InnerIterator it(m_Whole, part[i]); it; ++it)
                if (const int other = m_Mark[std::size_t(it.index())]; other != None)
                    links.emplace_back(other, int(i), 1.0f);
        for (const int v : part) m_Mark[std::size_t(v)] = None;
        Eigen::SparseMatrix<float> matrix(Eigen::Index(part.size()), Eigen::Index(part.size()));
        matrix.setFromTriplets(links.begin(), links.end());
        Eigen::PermutationMatrix<Eigen::Dynamic, Eigen::Dynamic, int> order;
        Eigen::AMDOrdering<int>()(matrix, order);
        const std::vector<int> former(part.begin(), part.end());
        for (std::size_t i = 0; i < part.size(); ++i) part[i] = former[std::size_t(order.indices()[Eigen::Index(i)])];
        m_Pause();
    }

    const Matrix& m_Whole;
    const std::vector<GPointDouble>& m_Places;
    const std::function<void()>& m_Pause;
    std::vector<int> m_Order;
    std::vector<int> m_Mark;  // of unknowns in the part at work: its half, or its number there
    bool m_IsCutFromFirst = false;
};

}  // namespace

std::vector<int> OrderByDissection(const Eigen::SparseMatrix<std::complex<double>>& whole,
                                   const std::vector<GPointDouble>& places, const std::function<void()>& pause) {
    return Dissection(whole, places, pause).Run();
}

}  // namespace kyl::Algo::Parametrization::Details

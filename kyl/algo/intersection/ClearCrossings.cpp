// Möller's interval test: each triangle cuts the plane of the other in a piece of the line that both planes share, and
// the triangles meet where the two pieces overlap.
#include <algorithm>
#include <map>
#include <optional>

#include "kyl/algo/intersection/ClearCrossings_internal.h"
#include "kyl/data/primitive/Triangle.h"

namespace kyl::Algo::Intersection::Details {

using Heights = std::array<double, 3>;
using Chain = std::vector<GPointDouble>;

namespace {

// Of the corners of t; nothing unless it is in general position.
std::optional<Heights> ClearHeightsOver(Triangle& base, const Triangle& t, double accuracy) {
    const GVector3& normal = KeptNormal(base);
    Heights heights;
    int near = 0;
    for (int i = 0; i < 3; ++i) {
        heights[i] = Dot(t.Corner(i) - base.Corner(0), normal);
        const double size = GVector3(t.Corner(i)).MaxAbs() + GVector3(base.Corner(0)).MaxAbs();
        if (!(std::abs(heights[i]) > Math::Utility::EPSIL_DBLE * size)) return std::nullopt;
        near += std::abs(heights[i]) <= accuracy;
    }
    return near < 2 ? std::optional(heights) : std::nullopt;
}

// Each edge is cut from its lower end, so that both of its triangles get the same point.
std::optional<ContactSegment> CutAtHeightZero(const Triangle& t, const Heights& heights, const GVector3& along) {
    ContactSegment cut;
    int count = 0;
    for (int low = 0; low < 3; ++low)
        for (int high = 0; high < 3; ++high)
            if (heights[low] < 0.0 && heights[high] > 0.0)
                cut[count++] =
                    t.Corner(low) + heights[low] / (heights[low] - heights[high]) * (t.Corner(high) - t.Corner(low));
    if (count == 0) return std::nullopt;
    if (Dot(cut[1] - cut[0], along) < 0.0) std::swap(cut[0], cut[1]);
    return cut;
}

Chain WithoutTinySteps(const Chain& chain) {
    Chain thinned{chain.front()};
    for (std::size_t i = 1; i + 1 < chain.size(); ++i)
        if (!chain[i].IsEqual(thinned.back())) thinned.push_back(chain[i]);
    while (thinned.size() > 1 && thinned.back().IsEqual(chain.back())) thinned.pop_back();
    thinned.push_back(chain.back());
    return thinned;
}

}  // namespace

bool ClearCrossings::AddPair(Triangle& a, Triangle& b) {
    const double accuracy = Math::Utility::s_AbsoluteAccuracy / m_Enlargement;
    const auto heightsA = ClearHeightsOver(b, a, accuracy), heightsB = ClearHeightsOver(a, b, accuracy);
    if (!heightsA || !heightsB) return false;
    const GVector3 along = Cross(KeptNormal(a), KeptNormal(b));
    const auto cutA = CutAtHeightZero(a, *heightsA, along), cutB = CutAtHeightZero(b, *heightsB, along);
    if (!cutA || !cutB) return true;

    const auto comesBefore = [&](const GPointDouble& p, const GPointDouble& q) { return Dot(q - p, along) > 0.0; };
    const GPointDouble start = std::max((*cutA)[0], (*cutB)[0], comesBefore);
    const GPointDouble end = std::min((*cutA)[1], (*cutB)[1], comesBefore);
    if (comesBefore(start, end)) m_Segments.push_back({start * m_Enlargement, end * m_Enlargement});
    return true;
}

std::vector<Chain> ClearCrossings::GetChains() const {
    std::multimap<GPointDouble, GPointDouble> links;  // both ways, of the segments not yet used
    const auto find = [&](const GPointDouble& from, const GPointDouble& to) {
        const auto [first, last] = links.equal_range(from);
        const auto link = std::find_if(first, last, [&](const auto& other) { return (other.second - to).equals({}); });
        return link == last ? links.end() : link;
    };
    for (const auto& [p, q] : m_Segments)
        if (find(p, q) == links.end()) links.insert({{p, q}, {q, p}});  // doubled triangles give it twice

    std::vector<Chain> chains;
    while (!links.empty()) {
        Chain chain{links.begin()->first};
        for (int end = 0; end < 2; ++end) {
            for (auto link = links.find(chain.back()); link != links.end(); link = links.find(chain.back())) {
                chain.push_back(link->second);
                links.erase(find(link->second, link->first));
                links.erase(link);
            }
            std::ranges::reverse(chain);
        }
        chains.push_back(WithoutTinySteps(chain));
    }
    return chains;
}

}  // namespace kyl::Algo::Intersection::Details

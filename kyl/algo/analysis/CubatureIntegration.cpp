// Both surfaces cast their shadows on one plane. Where the shadows of two triangles overlap, the space between them is
// a prism with flat ends, whose volume is known exactly. So is the sum over all such pairs, however the edges of the
// two meshes lie.
//
// Where thousands of long slivers cross as many others, there are too many pairs. Then the plane is cut into cells: in
// one that both surfaces cover, and where one stays above the other, the volume is the difference of two sums. Others
// are quartered, until they hold few pairs.
#include "kyl/algo/analysis/CubatureIntegration_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <iterator>
#include <numeric>
#include <utility>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Analysis::Details {

using Data::Surface::Details::BoxTree;
using Multithread::Indices;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

// The largest part of a shadow that may lie beside the other one, as borders in files of seven digits do.
constexpr double BesideShare = 1e-5;

// Seen along the direction: x and y lie in the plane of the shadows, and z is the height.
using Corner = GVector3;

double SideOf(const Corner& a, const Corner& b, const Corner& p) {  // twice an area, positive to the left of a b
    return (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x);
}

struct Facet {
    std::array<Corner, 3> Corners;
    double Area = 0.0;  // of the shadow; negative when the triangle faces down

    GBBox ShadowBox() const {
        GBBox box;
        for (const Corner& c : Corners) box.Update(GPointDouble(c.x, c.y, 0.0));
        return box;
    }

    // At a place in its shadow. Never beyond its corners, though rounding may put the place beside a steep triangle.
    double HeightAt(const Corner& p) const {
        double sum = 0.0, height = 0.0;
        for (int k = 0; k < 3; ++k) {
            const double opposite = SideOf(Corners[(k + 1) % 3], Corners[(k + 2) % 3], p);
            const double weight = std::max(0.0, Area < 0.0 ? -opposite : opposite);
            sum += weight, height += weight * Corners[k].z;
        }
        return sum > 0.0 ? height / sum : Corners[0].z;
    }
};

class Frame {
public:
    // Near the data, as maps lie far from the origin.
    Frame(const GPointDouble& origin, const GVector3& up)
        : m_Origin(origin), m_Up(up), m_X(GVector3::FindOrthogonal(up)), m_Y(Cross(up, m_X)) {}

    std::vector<Facet> FacetsOf(const Mesh& mesh) const {
        std::vector<Facet> facets(mesh.GetTriangleCount());
        TBBHelper::ParallelForEach(Indices(facets), [&](std::size_t i) {
            const Triangle& t = mesh.GetTriangle(unsigned(i));
            std::array<Corner, 3>& c = facets[i].Corners;
            for (int k = 0; k < 3; ++k) {
                const GVector3 place = t.Corner(k) - m_Origin;
                c[k] = {Dot(place, m_X), Dot(place, m_Y), Dot(place, m_Up)};
            }
            facets[i].Area = 0.5 * SideOf(c[0], c[1], c[2]);
        });
        return facets;
    }

private:
    GPointDouble m_Origin;
    GVector3 m_Up, m_X, m_Y;
};

// The part of a facet that lies over or under others. A cut adds a corner; but with rounding, half as many as there
// are.
template <int MostCorners>
class Part {
public:
    explicit Part(const Facet& facet) : m_Count(3) { std::ranges::copy(facet.Corners, m_Corners.begin()); }

    void CutTo(const Facet& other) {
        for (int k = 0; k < 3 && m_Count > 0; ++k) {
            const Corner &a = other.Corners[k], &b = other.Corners[(k + 1) % 3];
            if (other.Area > 0.0)
                KeepLeftOf(a, b);
            else
                KeepLeftOf(b, a);
        }
    }

    // Whether nothing will be left of it, told without the cuts. In doubt false: the margin is an area that no rounding
    // reaches.
    bool IsClearOf(const Facet& other, double margin) const {
        const double sign = other.Area > 0.0 ? 1.0 : -1.0;
        for (int k = 0; k < 3; ++k) {
            const Corner &a = other.Corners[k], &b = other.Corners[(k + 1) % 3];
            if (std::all_of(begin(), end(), [&](const Corner& c) { return sign * SideOf(a, b, c) < -margin; }))
                return true;
        }
        return false;
    }

    void KeepLeftOf(const Corner& a, const Corner& b) {
        std::array<double, MostCorners> sides;
        int beyond = 0;
        for (int i = 0; i < m_Count; ++i) {
            sides[i] = SideOf(a, b, m_Corners[i]);
            beyond += sides[i] < 0.0;
        }
        if (beyond == 0) return;
        const int count = std::exchange(m_Count, 0);
        if (beyond == count) return;
        const std::array<Corner, MostCorners> before = m_Corners;
        // Only corners that rounding has added can become too many: they lie on one line, and hold no area.
        for (int i = 0; i < count && m_Count + 2 <= MostCorners; ++i) {
            const int next = i + 1 < count ? i + 1 : 0;
            if (sides[i] >= 0.0) m_Corners[m_Count++] = before[i];
            if ((sides[i] < 0.0) != (sides[next] < 0.0))
                m_Corners[m_Count++] = before[i] + sides[i] / (sides[i] - sides[next]) * (before[next] - before[i]);
        }
    }

    const Corner* begin() const { return m_Corners.data(); }
    const Corner* end() const { return m_Corners.data() + m_Count; }

private:
    std::array<Corner, MostCorners> m_Corners;
    int m_Count;
};

struct Overlap {
    SidedVolume Volume;
    double OfBase = 0.0, OfTarget = 0.0;  // the areas of the shadows that lie in the other one

    friend Overlap operator+(const Overlap& a, const Overlap& b) {
        return {a.Volume + b.Volume, a.OfBase + b.OfBase, a.OfTarget + b.OfTarget};
    }
};

// Of a part of the base with a facet of the target. Each counts negatively if it faces down.
template <int MostCorners>
Overlap OverlapOf(Part<MostCorners> part, const Facet& target) {
    part.CutTo(target);
    Overlap overlap;
    if (part.end() - part.begin() < 3) return overlap;
    const auto heightOver = [&](const Corner& c) { return target.HeightAt(c) - c.z; };
    const Corner& first = *part.begin();
    const double sign = target.Area < 0.0 ? -1.0 : 1.0, firstHeight = heightOver(first);
    double lastHeight = heightOver(part.begin()[1]);
    for (const Corner* c = part.begin() + 2; c != part.end(); ++c) {
        const double height = heightOver(*c), area = 0.5 * sign * SideOf(first, c[-1], *c);
        overlap.Volume = overlap.Volume + VolumeOfPrism(area, {firstHeight, lastHeight, height});
        overlap.OfTarget += area;
        lastHeight = height;
    }
    overlap.OfBase = std::abs(overlap.OfTarget);
    return overlap;
}

// ---- Cells

using Facets = std::vector<Facet>;
using Numbers = std::vector<std::uint32_t>;

struct Cell {
    Corner Low, High;  // their heights don't count
    Numbers OfBase, OfTarget;
    int Depth = 0;

    // So few pairs are measured one by one; and where all meet in a vertex, quarters wouldn't have fewer.
    bool IsSmall() const {
        constexpr double FewPairs = 64.0;  // for each facet
        constexpr int Deepest = 12;
        return Depth == Deepest ||
               double(OfBase.size()) * double(OfTarget.size()) <= FewPairs * double(OfBase.size() + OfTarget.size());
    }
    Part<18> PartOf(const Facet& facet) const {
        const Corner right(High.x, Low.y, 0.0), left(Low.x, High.y, 0.0);
        Part<18> part(facet);
        part.KeepLeftOf(Low, right);
        part.KeepLeftOf(right, High);
        part.KeepLeftOf(High, left);
        part.KeepLeftOf(left, Low);
        return part;
    }
    // Whether a part of the facet is in it. Mostly that is clear by the separating axes: no rounding reaches the
    // margin, which is an area.
    bool Meets(const Facet& facet, double margin) const {
        const auto& [a, b, c] = facet.Corners;
        const auto [left, right] = std::minmax({a.x, b.x, c.x});
        const auto [lowest, highest] = std::minmax({a.y, b.y, c.y});
        double overlap = std::min(std::min(right - Low.x, High.x - left) * (High.y - Low.y),
                                  std::min(highest - Low.y, High.y - lowest) * (High.x - Low.x));
        const double sign = facet.Area > 0.0 ? 1.0 : -1.0;
        for (int k = 0; k < 3; ++k) {
            const Corner &start = facet.Corners[k], way = sign * (facet.Corners[(k + 1) % 3] - start);
            const double x = way.y > 0.0 ? Low.x : High.x, y = way.x > 0.0 ? High.y : Low.y;  // of the farthest corner
            overlap = std::min(overlap, way.x * (y - start.y) - way.y * (x - start.x));
        }
        if (std::abs(overlap) > margin) return overlap > 0.0;
        const Part<18> part = PartOf(facet);
        return part.end() - part.begin() >= 3;
    }
};

// What lies of one surface in a cell.
struct Sheet {
    double Area = 0.0, Volume = 0.0;  // down to the height 0
    double Lowest = HUGE_VAL, Highest = -HUGE_VAL;
    bool IsUpright = true;  // no facet faces down

    Sheet(const Cell& cell, const Facets& facets, const Numbers& numbers) {
        for (const std::uint32_t i : numbers) {
            const Part<18> part = cell.PartOf(facets[i]);
            IsUpright = IsUpright && facets[i].Area >= 0.0;
            for (const Corner& c : part) Lowest = std::min(Lowest, c.z), Highest = std::max(Highest, c.z);
            for (const Corner* c = part.begin() + 2; c < part.end(); ++c) {
                const double area = 0.5 * SideOf(*part.begin(), c[-1], *c);
                Area += area, Volume += area * (part.begin()->z + c[-1].z + c->z) / 3.0;
            }
        }
    }
    bool Covers(double area) const { return IsUpright && std::abs(Area - area) <= 1e-9 * area; }
};

class Cells {
public:
    Cells(const Facets& base, const Facets& target) : m_Base(base), m_Target(target) {}

    Overlap Measure(Thermometer* progress) {
        std::vector<Cell> cells{Whole()};
        Overlap sum;
        while (!cells.empty()) {
            constexpr double Share = 0.2;  // of the rest: nobody knows how many times cells will be quartered
            Thermometer round(Share, General::ThermoShare::OfRest, progress);
            std::vector<Outcome> outcomes(cells.size());
            TBBHelper::ParallelForEach(
                Indices<std::size_t>(0, cells.size(), 1), [&](std::size_t i) { outcomes[i] = Resolve(cells[i]); },
                &round);
            cells.clear();
            for (Outcome& outcome : outcomes) {
                sum = sum + outcome.Sum;
                std::ranges::move(outcome.Quarters, std::back_inserter(cells));
            }
        }
        if (progress) progress->ProgressUntilMaxi();
        return sum;
    }

private:
    struct Outcome {
        Overlap Sum;
        std::vector<Cell> Quarters;  // that are still to be measured
    };

    Cell Whole() {
        GBBox ofBase, ofTarget;
        for (const Facet& f : m_Base) ofBase += f.ShadowBox();
        for (const Facet& f : m_Target) ofTarget += f.ShadowBox();
        m_Margin = 1e-13 * (ofBase + ofTarget).GetDiagonal().SquareLength();
        Cell whole;
        const auto [baseLow, baseHigh] = ofBase.GetLowerAndUpperPoints();
        const auto [targetLow, targetHigh] = ofTarget.GetLowerAndUpperPoints();
        whole.Low = {std::max(baseLow.x, targetLow.x), std::max(baseLow.y, targetLow.y), 0.0};
        whole.High = {std::min(baseHigh.x, targetHigh.x), std::min(baseHigh.y, targetHigh.y), 0.0};
        whole.OfBase.resize(m_Base.size()), whole.OfTarget.resize(m_Target.size());
        std::iota(whole.OfBase.begin(), whole.OfBase.end(), 0u);
        std::iota(whole.OfTarget.begin(), whole.OfTarget.end(), 0u);
        return whole;
    }

    Outcome Resolve(const Cell& cell) const {
        Outcome outcome;
        if (cell.IsSmall()) {
            for (const std::uint32_t i : cell.OfBase) {
                const Part<18> part = cell.PartOf(m_Base[i]);
                if (part.end() - part.begin() < 3) continue;
                for (const std::uint32_t k : cell.OfTarget)
                    if (m_Target[k].Area != 0.0 && !part.IsClearOf(m_Target[k], m_Margin))
                        outcome.Sum = outcome.Sum + OverlapOf(part, m_Target[k]);
            }
            return outcome;
        }
        const double area = (cell.High.x - cell.Low.x) * (cell.High.y - cell.Low.y);
        const Sheet base(cell, m_Base, cell.OfBase), target(cell, m_Target, cell.OfTarget);
        if (base.Covers(area) && target.Covers(area) &&
            (target.Lowest >= base.Highest || target.Highest <= base.Lowest)) {
            const double volume = target.Volume - base.Volume;
            outcome.Sum = {{std::max(volume, 0.0), std::max(-volume, 0.0)}, area, area};
            return outcome;
        }
        outcome.Quarters = QuartersOf(cell);
        return outcome;
    }

    std::vector<Cell> QuartersOf(const Cell& cell) const {
        const Corner middle = 0.5 * (cell.Low + cell.High);
        std::vector<Cell> quarters;
        for (const bool right : {false, true}) {
            for (const bool upper : {false, true}) {
                Cell quarter;
                quarter.Depth = cell.Depth + 1;
                quarter.Low = {right ? middle.x : cell.Low.x, upper ? middle.y : cell.Low.y, 0.0};
                quarter.High = {right ? cell.High.x : middle.x, upper ? cell.High.y : middle.y, 0.0};
                const auto choose = [&](const Facets& facets, const Numbers& from, Numbers& to) {
                    std::ranges::copy_if(from, std::back_inserter(to),
                                         [&](std::uint32_t i) { return quarter.Meets(facets[i], m_Margin); });
                };
                choose(m_Base, cell.OfBase, quarter.OfBase);
                choose(m_Target, cell.OfTarget, quarter.OfTarget);
                if (!quarter.OfBase.empty() && !quarter.OfTarget.empty()) quarters.push_back(std::move(quarter));
            }
        }
        return quarters;
    }

    const Facets &m_Base, &m_Target;
    double m_Margin = 0.0;
};

struct Areas {
    double Signed = 0.0, Whole = 0.0;
};

Areas AreasOf(const std::vector<Facet>& facets) {
    Areas areas;
    for (const Facet& f : facets) areas.Signed += f.Area, areas.Whole += std::abs(f.Area);
    return areas;
}

}  // namespace

Cubature IntegratePrisms(const Mesh& base, const Mesh& target, const GVector3& up, Thermometer* progress) {
    const Frame frame(base.GetTriangle(0).Corner(0), up);
    const std::vector<Facet> ofBase = frame.FacetsOf(base), ofTarget = frame.FacetsOf(target);
    std::vector<std::uint32_t> all(ofTarget.size());
    std::iota(all.begin(), all.end(), 0u);
    const BoxTree tree(all, [&](std::uint32_t t) { return ofTarget[t].ShadowBox(); });

    const auto hasManyPairs = [&] {
        constexpr std::size_t Samples = 500, Many = 200;  // facets, and pairs for each
        std::size_t samples = 0, pairs = 0;
        for (std::size_t i = 0; i < ofBase.size(); i += ofBase.size() / Samples + 1, ++samples)
            tree.ForEachMeeting(ofBase[i].ShadowBox(), [&](std::uint32_t) { ++pairs; });
        return double(pairs) / double(samples) * double(ofBase.size()) > Many * double(ofBase.size() + ofTarget.size());
    };
    const auto addOverlaps = [&](const auto& chunk, Overlap sum) {
        for (const Facet& facet : chunk)
            tree.ForEachMeeting(facet.ShadowBox(), [&](std::uint32_t t) {
                if (ofTarget[t].Area != 0.0) sum = sum + OverlapOf(Part<9>(facet), ofTarget[t]);
            });
        return sum;
    };
    const Overlap sum = hasManyPairs()
                            ? Cells(ofBase, ofTarget).Measure(progress)
                            : TBBHelper::ParallelDeterministicReduce(TBBHelper::MakeBlockedRange(ofBase, 64), Overlap(),
                                                                     addOverlaps, std::plus<>(), progress);

    const Areas baseAreas = AreasOf(ofBase), targetAreas = AreasOf(ofTarget);
    const auto covers = [](double covered, double area) { return covered >= (1.0 - BesideShare) * area; };
    // A quadrangle is a reference plane, and is meant to reach beyond the base. Over a closed base all is covered
    // twice, by sides that cancel out.
    const bool coversTarget =
        target.GetVertexCount() == 4 ||
        covers(base.IsClosed() ? 0.5 * sum.OfBase : std::abs(sum.OfTarget), std::abs(targetAreas.Signed));
    return {{std::abs(sum.Volume.Above), std::abs(sum.Volume.Below)},
            !coversTarget || !covers(sum.OfBase, baseAreas.Whole)};
}

}  // namespace kyl::Algo::Analysis::Details

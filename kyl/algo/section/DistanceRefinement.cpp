// Of a triangle's edges on which the distance isn't linear, the longest is halved, until none is left. (The most bent
// one would leave slivers.) An edge along the axis of a cylinder stays whole. Distances change by no more than the way,
// which tells at once what lies too far from all values to be cut.
#include "kyl/algo/section/DistanceRefinement_internal.h"

#include <algorithm>
#include <array>
#include <optional>

#include "kyl/algo/toolbox/TriangleToolbox.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::Section {

using Data::Primitive::NextCorner;

namespace {

// In radii: a full circle gets a hundred points or more. Edges as short as that are left, though the distance may have
// a kink there, where another centre line comes nearer.
constexpr double LongestStep = 0.06, LargestBend = LongestStep * LongestStep / 8.0;
constexpr double SmallestRadius = 100.0;  // in absolute accuracies: thinner ones would cost too many cuts
constexpr std::size_t MostSteps = 1'000'000;

class Refinement {
public:
    Refinement(const InterfaceForGradLines& distance, const IsoValues& iso)
        : m_Distance(distance), m_Iso(iso.Step == 0.0 ? IsoValues{iso.First, 1.0, 1} : iso) {}

    // The edge to halve; none when the triangle is fine enough, or no value comes near.
    std::optional<int> FindBentEdge(const Triangle& t) const {
        std::array<double, 3> at;
        double longest = 0.0;
        for (int k = 0; k < 3; ++k) {
            at[k] = ValueAt(t.Corner(k));
            longest = std::max(longest, (t.Corner(NextCorner(k)) - t.Corner(k)).Length());
        }
        const double low = std::ranges::max(at) - longest, high = std::ranges::min(at) + longest;
        const std::optional<double> radius =
            FirstValueBetween(std::max(low, SmallestRadius * Math::Utility::s_AbsoluteAccuracy), high);
        if (!radius || !std::isfinite(longest)) return std::nullopt;

        double longestBent = LongestStep * *radius;
        std::optional<int> bent;
        for (int k = 0; k < 3; ++k) {
            const GPointDouble& a = t.Corner(k);
            const GVector3 edge = t.Corner(NextCorner(k)) - a;
            if (!(edge.Length() > longestBent)) continue;
            const bool isBent = std::ranges::any_of(std::array{0.25, 0.5, 0.75}, [&](double s) {
                return std::abs(ValueAt(a + s * edge) - at[k] - s * (at[NextCorner(k)] - at[k])) >
                       LargestBend * *radius;
            });
            if (isBent) longestBent = edge.Length(), bent = k;
        }
        return bent;
    }

private:
    double ValueAt(const GPointDouble& p) const { return m_Distance.Value(MeshVertex(p), nullptr); }

    std::optional<double> FirstValueBetween(double low, double high) const {
        double a = (low - m_Iso.First) / m_Iso.Step, b = (high - m_Iso.First) / m_Iso.Step;
        if (a > b) std::swap(a, b);
        a = std::ceil(a), b = std::floor(b);
        if (m_Iso.Count >= 0) a = std::max(a, 0.0), b = std::min(b, m_Iso.Count - 1.0);
        if (!(a <= b)) return std::nullopt;
        return m_Iso.First + (m_Iso.Step > 0.0 ? a : b) * m_Iso.Step;
    }

    const InterfaceForGradLines& m_Distance;
    const IsoValues m_Iso;
};

}  // namespace

Mesh RefineForDistance(const Mesh& mesh, const InterfaceForGradLines& distance, const IsoValues& iso,
                       const Thermometer* progress) {
    const Refinement refinement(distance, iso);
    std::vector<char> isCoarse(mesh.GetTriangleCount());
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(isCoarse), [&](std::size_t i) {
        isCoarse[i] = refinement.FindBentEdge(mesh.GetTriangle(std::uint32_t(i))).has_value();
    });
    if (std::ranges::count(isCoarse, 1) == 0) return mesh;

    Data::Surface::MeshExt fine(mesh.Clone());
    std::vector<Triangle*> open;
    for (std::uint32_t i = 0; i < isCoarse.size(); ++i)
        if (isCoarse[i]) open.push_back(&fine.GetTriangle(i));
    for (std::size_t step = 0; !open.empty() && step < MostSteps; ++step) {
        ThrowIfStopped(progress);
        Triangle* const t = open.back();
        open.pop_back();
        const std::optional<int> edge = refinement.FindBentEdge(*t);
        if (!edge) continue;
        Triangle* const across = t->Neighbor[*edge];
        const GPointDouble middle = (t->Corner(*edge) + t->Corner(NextCorner(*edge))) * 0.5;
        const auto [half, halfAcross] = TriangleToolbox::InsertOnEdge(fine, t, middle, unsigned(*edge));
        if (!half) continue;  // its links are broken
        for (Triangle* const part : {t, half, across, halfAcross})
            if (part) open.push_back(part);
    }
    return fine;
}

}  // namespace kyl::Algo::Section

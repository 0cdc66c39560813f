// Of a triangle's edges on which the distance isn't linear, the longest is halved, until none is left. (The most bent
// one would leave slivers.) An edge along the axis of a cylinder stays whole. Distances change by no more than the way,
// which tells at once what lies too far from all values to be cut.
//
// The longest edge of all comes first. So if there are too many, the mesh is evenly coarse in the end, instead of fine
// at one place and blind at another.
#include "kyl/algo/section/DistanceRefinement_internal.h"

#include <algorithm>
#include <array>
#include <limits>
#include <optional>
#include <queue>
#include <vector>

#include "kyl/algo/section/MeshSection_internal.h"
#include "kyl/data/surface/edit/TriangleToolbox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/foundation/Logger.h"
#include "kyl/foundation/Logger_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::Section {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

// In radii: a full circle gets a hundred points or more. Edges as short as that are left, though the distance may have
// a kink there, where another centre line comes nearer.
constexpr double LongestStep = 0.06, LargestBend = LongestStep * LongestStep / 8.0;
constexpr std::array Samples{0.28, 0.5, 0.77};  // uneven, lest an edge that crosses a row of waves looks straight
constexpr double SmallestRadius = 100.0;        // in accuracies: thinner ones would cost too many cuts
constexpr std::size_t MostSteps = 1'000'000;    // cuts; beyond, the section stays coarse, and a warning says so

struct BentEdge {
    int Index;
    double Length;  // in radii
};

class Refinement {
public:
    Refinement(const InterfaceForGradLines& distance, bool isConvex, const IsoValues& iso, double accuracy)
        : m_Distance(distance),
          m_IsConvex(isConvex),
          m_Iso(iso.Step == 0.0 ? IsoValues{iso.First, 1.0, 1} : iso),
          m_Accuracy(accuracy) {}

    // Of the vertices that came since it was called last: each is a corner of several triangles.
    void MeasureVertices(const Mesh& mesh, Thermometer* onlyForStop) {
        const std::size_t known = m_AtVertices.size();
        m_AtVertices.resize(mesh.GetVertexCount());
        Multithread::TBBHelper::ParallelForEach(
            Multithread::Indices<std::size_t>(known, m_AtVertices.size(), 1024),
            [&](std::size_t i) { m_AtVertices[i] = ValueAt(mesh.GetVertex(std::uint32_t(i)).Position); }, onlyForStop);
    }

    // The edge to halve; none when the triangle is fine enough, or no value comes near.
    std::optional<BentEdge> FindBentEdge(const Triangle& t) const {
        std::array<double, 3> at;
        double longest = 0.0;
        for (int k = 0; k < 3; ++k) {
            at[k] = m_AtVertices[t.Vertex[k]->TableIndex];
            longest = std::max(longest, (t.Corner(NextCorner(k)) - t.Corner(k)).Length());
        }
        const double low = std::ranges::max(at) - longest, high = std::ranges::min(at) + longest;
        const std::optional<double> radius = FirstValueBetween(std::max(low, SmallestRadius * m_Accuracy), high);
        if (!radius || !std::isfinite(longest)) return std::nullopt;

        // Triangles without area would pile up at an edge that looks straight and isn't. They need no cuts of their
        // own: those of their neighbours go through them.
        if (t.GetArea() < 0.5 * longest * m_Accuracy) return std::nullopt;

        if (m_IsConvex ? GetLongestSection(t, at, *radius) <= LongestStep * *radius : IsShortSection(t, at, *radius))
            return std::nullopt;

        double longestBent = LongestStep * *radius;
        std::optional<int> bent;
        for (int k = 0; k < 3; ++k) {
            const GPointDouble& a = t.Corner(k);
            const GVector3 edge = t.Corner(NextCorner(k)) - a;
            if (!(edge.Length() > longestBent)) continue;
            const bool isBent = std::ranges::any_of(Samples, [&](double s) {
                return std::abs(ValueAt(a + s * edge) - at[k] - s * (at[NextCorner(k)] - at[k])) >
                       LargestBend * *radius;
            });
            if (isBent) longestBent = edge.Length(), bent = k;
        }
        if (!bent) return std::nullopt;
        return BentEdge{*bent, longestBent / *radius};
    }

private:
    double ValueAt(const GPointDouble& p) const { return m_Distance.Value(MeshVertex(p), nullptr); }

    // A bound for the lines of a radius, and in radii for those of larger ones, in a triangle with a convex distance.
    // Ways lead along it, from the shortest edge to the corner across or back. Where they start within the radius, each
    // crosses the line once, and it is known how steeply the distance rises there at least, and how far that is at
    // most.
    static double GetLongestSection(const Triangle& t, const std::array<double, 3>& at, double radius) {
        std::array<double, 3> lengths;
        for (int k = 0; k < 3; ++k) lengths[k] = (t.Corner(NextCorner(k)) - t.Corner(k)).Length();
        const int first = int(std::ranges::min_element(lengths) - lengths.begin()), second = NextCorner(first);
        const double width = lengths[first], longest = std::ranges::max(lengths);
        const auto [least, most] = std::minmax(at[first], at[second]);
        const double atTip = at[NextCorner(second)];

        const auto wayTo = [&](double end) { return std::min(longest, longest - (end - radius)); };
        const auto lengthAt = [&](double way, double start) { return width * (1.0 + way / (radius - start)); };
        if (most < radius) return lengthAt(wayTo(atTip), most);
        if (atTip >= radius) return std::numeric_limits<double>::infinity();
        const double way = wayTo(least - width);
        return std::min(1.0, way / (longest - width)) * lengthAt(way, atTip);
    }

    // The same for any distance, but for this radius only: whether its line crosses the triangle in a short piece of
    // it. From its tip the triangle widens, and the distance changes by no more than the way: so leaps from both ends
    // of the longest edge stop where the line may begin.
    bool IsShortSection(const Triangle& t, const std::array<double, 3>& at, double radius) const {
        const auto lengthOf = [&](int k) { return (t.Corner(NextCorner(k)) - t.Corner(k)).Length(); };
        const int base = std::ranges::min({0, 1, 2}, {}, lengthOf), tip = PreviousCorner(base);
        const bool isFirstFarther = lengthOf(tip) > lengthOf(NextCorner(base));
        const int end = isFirstFarther ? base : NextCorner(base), other = isFirstFarther ? NextCorner(base) : base;
        if ((at[tip] < radius) == (at[end] < radius)) return false;

        constexpr int MostLeaps = 8;  // each leaves a small part of the way
        const double shortest = 0.1 * LongestStep * radius;
        const GVector3 edge = t.Corner(end) - t.Corner(tip);
        const double length = edge.Length(), widening = 2.0 * t.GetArea() / Dot(t.Corner(other) - t.Corner(tip), edge);
        const auto leapFrom = [&](double place, double value, double sign) {
            for (int i = 0; i < MostLeaps; ++i) {
                const double leap = (std::abs(value - radius) - widening * place) / (1.0 + widening);
                if (leap < shortest) break;
                place += sign * leap;
                value = ValueAt(t.Corner(tip) + place / length * edge);
            }
            return place;
        };
        const double last = leapFrom(length, at[end], -1.0);
        if (widening * last > LongestStep * radius) return false;
        return last - leapFrom(0.0, at[tip], 1.0) + widening * last <= LongestStep * radius;
    }

    std::optional<double> FirstValueBetween(double low, double high) const {
        double a = (low - m_Iso.First) / m_Iso.Step, b = (high - m_Iso.First) / m_Iso.Step;
        if (a > b) std::swap(a, b);
        a = std::ceil(a), b = std::floor(b);
        if (m_Iso.Count >= 0) a = std::max(a, 0.0), b = std::min(b, m_Iso.Count - 1.0);
        if (!(a <= b)) return std::nullopt;
        return m_Iso.First + (m_Iso.Step > 0.0 ? a : b) * m_Iso.Step;
    }

    const InterfaceForGradLines& m_Distance;
    const bool m_IsConvex;
    const IsoValues m_Iso;
    const double m_Accuracy;
    std::vector<double> m_AtVertices;
};

}  // namespace

Mesh RefineForDistance(const Mesh& mesh, const InterfaceForGradLines& distance, bool isConvex, const IsoValues& iso,
                       Thermometer* progress) {
    Refinement refinement(distance, isConvex, iso, AccuracyOfSection(mesh, {}));
    StopGauge onlyForStop(progress);
    refinement.MeasureVertices(mesh, &onlyForStop);
    std::vector<std::optional<BentEdge>> bentEdges(mesh.GetTriangleCount());
    Multithread::TBBHelper::ParallelForEach(
        Multithread::Indices(bentEdges),
        [&](std::size_t i) { bentEdges[i] = refinement.FindBentEdge(mesh.GetTriangle(std::uint32_t(i))); },
        &onlyForStop);
    if (std::ranges::none_of(bentEdges, [](const auto& edge) { return edge.has_value(); })) return mesh;

    struct Task {
        double Length;
        std::uint32_t Triangle;
        int Edge;
        auto operator<=>(const Task&) const = default;
    };
    // Without the octree, which each cut would have to keep in step.
    Data::Surface::MeshExt fine(std::make_unique<GPolyhedron>(mesh.Convert(), /*withOptimStruct=*/false));
    std::priority_queue<Task> open;
    for (std::uint32_t i = 0; i < bentEdges.size(); ++i)
        if (bentEdges[i]) open.push({bentEdges[i]->Length, i, bentEdges[i]->Index});
    for (std::size_t step = 0; !open.empty(); ++step) {
        if (step == MostSteps) {
            Logger().LogFormatted(Log::Verbosity::Warning,
                                  "The section is coarse: after {} cuts, triangles have edges of {} radii", step,
                                  open.top().Length);
            break;
        }
        ThrowIfStopped(progress);
        const Task task = open.top();
        open.pop();
        Triangle* const t = &fine.GetTriangle(task.Triangle);
        // A cut from across may have changed the triangle. Then it stands in the queue anew.
        const auto& current = bentEdges[task.Triangle];
        if (!current || current->Index != task.Edge || current->Length != task.Length) continue;
        Triangle* const across = t->Neighbor[task.Edge];
        const GPointDouble middle = (t->Corner(task.Edge) + t->Corner(NextCorner(task.Edge))) * 0.5;
        const auto [half, halfAcross] = TriangleToolbox::InsertOnEdge(fine, t, middle, unsigned(task.Edge));
        if (!half) continue;  // its links are broken
        refinement.MeasureVertices(fine, nullptr);
        bentEdges.resize(fine.GetTriangleCount());
        for (const Triangle* const part : {t, half, across, halfAcross}) {
            if (!part) continue;
            const std::optional<BentEdge> edge = bentEdges[part->TableIndex] = refinement.FindBentEdge(*part);
            if (edge) open.push({edge->Length, part->TableIndex, edge->Index});
        }
    }
    return fine;
}

}  // namespace kyl::Algo::Section

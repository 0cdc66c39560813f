// Feature lines are where seams show least. The sharpest twentieth of the edges are their starts. A line goes on as
// long as the next five edges are sharp on average, which carries it over a flat spot, and keeps clear of earlier
// lines.
#include <algorithm>
#include <cmath>

#include "kyl/algo/parametrization/UVUnwrapper.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Algo::Parametrization::Details {
namespace {

constexpr double SharpQuantile = 0.95;    // the sharpest twentieth of the edges can start a feature line
constexpr std::size_t LookAhead = 5;      // edges
constexpr std::size_t WantedLength = 15;  // shorter lines are taken only if there is none of so many edges

// Calls visit(half-edge) for those that start at the end of h.
template <class Visit>
void ForEachEdgeAfter(const HalfEdge& h, const Visit& visit) {
    Data::Primitive::WalkFan(h.Face, h.EndVertex(), [&](const Triangle& t, int corner) {
        visit(HalfEdge(&t, static_cast<signed char>(corner)));
    });
}

// Of the two halves of an inner edge, one is the first.
bool IsFirstHalf(const HalfEdge& h) {
    const HalfEdge opposite = h.OppositeHalfEdge();
    return !opposite.IsValid() || h.Face->TableIndex < opposite.Face->TableIndex;
}

}  // namespace

UVUnwrapper::UVUnwrapper(Mesh& mesh)
    : m_Mesh(mesh),
      m_HalfEdgeInfo(3 * std::size_t(mesh.GetTriangleCount())),
      m_TriangleRegions(mesh.GetTriangleCount()) {
    mesh.AddTriangleExtraData(General::GetFactoryTypeId<Data::ExtraData::TriangleUVCoords>(), nullptr);
    std::vector<double> angles;
    for (const Triangle* t : mesh.Convert().Triangles)
        for (signed char k = 0; k < 3; ++k) {
            const HalfEdge h(t, k), opposite = h.OppositeHalfEdge();
            if (!opposite.IsValid() || !IsFirstHalf(h)) continue;
            const GVector3 a = t->GetNormal(0), b = opposite.Face->GetNormal(0);
            const double angle = std::atan2(Cross(a, b).Length(), Dot(a, b));
            angles.push_back(InfoOf(h).Angle = InfoOf(opposite).Angle = std::isnan(angle) ? 0.0 : angle);
        }
    if (angles.empty()) return;
    const auto quantile = angles.begin() + std::ptrdiff_t(SharpQuantile * double(angles.size()));
    std::nth_element(angles.begin(), quantile, angles.end());
    m_AngleThreshold = *quantile;
}

bool UVUnwrapper::DetectFeatureLines() {
    for (std::size_t length = WantedLength; length >= 2 && m_FeatureLines.empty();) {
        std::size_t longest = 0;
        for (const Triangle* t : m_Mesh.Convert().Triangles)
            for (signed char k = 0; k < 3; ++k)
                if (const HalfEdge h(t, k); InfoOf(h).Angle >= m_AngleThreshold && IsFirstHalf(h))
                    longest = std::max(longest, AddFeatureLine(h, length));
        length = longest;  // as long as none is added, they stay what they are
    }
    return !m_FeatureLines.empty();
}

// Each step advances along a fixed direction, so the line can't run in circles.
std::vector<HalfEdge> UVUnwrapper::TraceFeatureLine(const HalfEdge& start) const {
    std::vector<HalfEdge> line;
    for (const HalfEdge& half : {start, start.OppositeHalfEdge()}) {
        if (!half.IsValid()) continue;
        const GVector3 direction = half.GetDirection();
        HalfEdge last = half;
        double score = 0.0;
        do {
            const std::vector<HalfEdge> ahead = FindNextFeatureEdges(last, direction, score);
            if (ahead.size() < 2) break;
            line.push_back(last = ahead[1]);
        } while (score > LookAhead * m_AngleThreshold && line.size() < m_HalfEdgeInfo.size());
        line.push_back(half);
    }
    return line;
}

std::vector<HalfEdge> UVUnwrapper::FindNextFeatureEdges(const HalfEdge& edge, const GVector3& direction,
                                                        double& score) const {
    std::vector<HalfEdge> edges = {edge};
    score = InfoOf(edge).Angle;
    while (edges.size() < LookAhead) {
        HalfEdge sharpest;
        double angle = 0.0;
        ForEachEdgeAfter(edges.back(), [&](const HalfEdge& h) {
            const EdgeInfo& info = InfoOf(h);
            if (!info.NearFeature && info.Angle > angle && Dot(h.GetDirection(), direction) > 0.0)
                sharpest = h, angle = info.Angle;
        });
        if (!sharpest.IsValid()) break;
        edges.push_back(sharpest);
        score += angle;
    }
    return edges;
}

std::size_t UVUnwrapper::AddFeatureLine(const HalfEdge& start, std::size_t minimumLength) {
    std::vector<HalfEdge> line = TraceFeatureLine(start);
    const std::size_t length = line.size();
    if (length < minimumLength) return length;
    for (const HalfEdge& edge : line) {
        InfoOf(edge).IsFeature = true;
        if (const HalfEdge opposite = edge.OppositeHalfEdge(); opposite.IsValid()) InfoOf(opposite).IsFeature = true;
        for (const HalfEdge& arriving : {edge.PreviousHalfEdge(), edge})
            ForEachEdgeAfter(arriving, [&](const HalfEdge& h) {
                InfoOf(h).NearFeature = InfoOf(h.PreviousHalfEdge()).NearFeature = true;
            });
    }
    m_FeatureLines.push_back(std::move(line));
    return length;
}

}  // namespace kyl::Algo::Parametrization::Details

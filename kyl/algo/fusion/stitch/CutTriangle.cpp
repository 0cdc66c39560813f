// Weiler-Atherton clipping. A contour runs along the triangle's edges from an entry of the border to the next exit,
// then back along the border to the entry that this exit belongs to, and so on until it closes. It is triangulated in
// the triangle's own plane, at the perturbed places of its vertices, where it is a simple polygon.
#include "kyl/algo/fusion/stitch/CutTriangle_internal.h"

#include <algorithm>
#include <map>
#include <optional>
#include <tuple>

#include "kyl/algo/reconstruction/constraint/ConstrainedDelaunay2D.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::NextCorner;
using Math::Algebra::Point2D;

namespace {

struct iS3_StitchContCell {
    MeshVertex* Vertex;
    Point2D Place;
};
using iS3_StitchContList = std::vector<iS3_StitchContCell>;

class iS3_StitchContTracer {
public:
    iS3_StitchContTracer(const CutTriangle& cut, const Corners& corners, const BaseBorder& border)
        : m_Face(*cut.Face), m_Cuts(cut.Cuts), m_Corners(corners), m_Border(border), m_Chords(cut.Cuts.size()) {
        constexpr double LeastHeight = 1e-3;  // of the first edge: a triangle without area needs a plane too
        const GVector3 first = m_Face.Corner(1) - m_Face.Corner(0), second = m_Face.Corner(2) - m_Face.Corner(0);
        const double square = first.SquareLength();
        m_Apex = square > 0.0 ? Point2D{Dot(first, second) / square,
                                        std::max(Cross(first, second).Length() / square, LeastHeight)}
                              : Point2D{0.0, 1.0};
        for (std::size_t i = 0; i < m_Cuts.size(); ++i)
            if (!m_Cuts[i].IsEntry) m_ExitAt[{m_Cuts[i].BorderEdge, m_Cuts[i].Crossing}] = i;
        for (std::size_t i = 0; i < m_Cuts.size(); ++i)
            if (m_Cuts[i].IsEntry) FollowChord(i);
    }

    std::vector<iS3_StitchContList> TraceContours() const {
        std::vector<iS3_StitchContList> contours;
        std::vector<bool> isUsed(m_Cuts.size());
        for (std::size_t start = 0; start < m_Cuts.size(); ++start) {
            if (!m_Cuts[start].IsEntry) continue;
            iS3_StitchContList contour;
            for (std::size_t entry = start; !isUsed[entry];) {
                isUsed[entry] = true;
                const std::size_t exit = (entry + 1) % m_Cuts.size();
                const std::optional<Chord>& chord = m_Chords[exit];
                if (!chord) break;
                AppendEdges(entry, exit, contour);
                contour.insert(contour.end(), chord->Between.rbegin(), chord->Between.rend());
                entry = chord->Entry;
                if (entry == start && contour.size() > 2) contours.push_back(contour);
            }
        }
        return contours;
    }

private:
    struct Chord {  // a stretch of the border through the triangle
        std::size_t Entry;
        iS3_StitchContList Between;
    };

    // The corners lie at (0, 0), (1, 0) and the apex.
    Point2D PlaceOf(const std::array<double, 3>& weights) const {
        return {weights[1] + weights[2] * m_Apex.x, weights[2] * m_Apex.y};
    }
    Point2D PlaceOn(int edge, double along) const {
        std::array<double, 3> weights{};
        weights[edge] = 1.0 - along;
        weights[NextCorner(edge)] = along;
        return PlaceOf(weights);
    }
    iS3_StitchContCell CellOf(const CutTriangle::Cut& cut) const {
        return {m_Border[cut.BorderEdge].Crossings[cut.Crossing].Vertex, PlaceOn(cut.Edge, cut.Along)};
    }

    // The border is a ring, so it comes to a crossing again at the latest where it started. Beside a triangle with a
    // repeated corner, it may come into another ring instead.
    void FollowChord(std::size_t entry) {
        Chord chord{entry, {}};
        std::uint32_t edge = m_Cuts[entry].BorderEdge, crossing = m_Cuts[entry].Crossing + 1;
        while (crossing == m_Border[edge].Crossings.size()) {
            edge = m_Border[edge].Next;
            crossing = 0;
            if (edge == BorderEdge::None || m_Border[edge].Arrival.Face != &m_Face) return;
            if (chord.Between.size() == m_Border.size()) return;
            chord.Between.push_back({m_Border[edge].Start, PlaceOf(m_Border[edge].Arrival.Weights)});
        }
        if (const auto exit = m_ExitAt.find({edge, crossing}); exit != m_ExitAt.end())
            m_Chords[exit->second] = std::move(chord);
    }

    void AppendEdges(std::size_t entry, std::size_t exit, iS3_StitchContList& contour) const {
        contour.push_back(CellOf(m_Cuts[entry]));
        const int lastEdge = m_Cuts[exit].Edge + (exit < entry ? 3 : 0);
        for (int edge = m_Cuts[entry].Edge + 1; edge <= lastEdge; ++edge)
            contour.push_back({m_Corners[edge % 3], PlaceOn(edge % 3, 0.0)});
        contour.push_back(CellOf(m_Cuts[exit]));
    }

    const Triangle& m_Face;
    const std::vector<CutTriangle::Cut>& m_Cuts;
    const Corners& m_Corners;
    const BaseBorder& m_Border;
    Point2D m_Apex;
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::size_t> m_ExitAt;  // by its indices in the border
    std::vector<std::optional<Chord>> m_Chords;                               // that end at each cut
};

// Empty when the contour is no simple polygon.
std::vector<Corners> FillByDelaunay(const iS3_StitchContList& contour) {
    const auto count = std::uint32_t(contour.size());
    std::vector<Point2D> points;
    Reconstruction::ConstrainedDelaunay2D::Input input{points};
    for (std::uint32_t i = 0; i < count; ++i) {
        points.push_back(contour[i].Place);
        input.Edges.emplace_back(i, (i + 1) % count);
    }
    const auto hull = Reconstruction::ConstrainedDelaunay2D::Compute(input);
    std::vector<Corners> triangles;
    for (const auto& [a, b, c] : hull.Output.Triangles) {
        const bool isInside = (a < b) + (b < c) + (c < a) == 2;  // its corners come in the contour's order
        if (isInside) triangles.push_back({contour[a].Vertex, contour[b].Vertex, contour[c].Vertex});
    }
    if (triangles.size() != count - 2) triangles.clear();
    return triangles;
}

// Closes any contour: a strip from the first cell on, always by the shorter diagonal.
std::vector<Corners> FillByStrip(const iS3_StitchContList& contour) {
    const auto distance = [&](std::size_t i, std::size_t j) {
        return (contour[i].Vertex->Position - contour[j].Vertex->Position).Length();
    };
    std::vector<Corners> triangles;
    for (std::size_t low = 0, high = contour.size() - 1; high - low > 1;) {
        const bool risesLow = distance(low + 1, high) < distance(low, high - 1);
        triangles.push_back({contour[low].Vertex, contour[risesLow ? low + 1 : high - 1].Vertex, contour[high].Vertex});
        risesLow ? ++low : --high;
    }
    return triangles;
}

}  // namespace

std::vector<CutTriangle> GatherCutTriangles(const BaseBorder& border) {
    std::map<std::uint32_t, CutTriangle> byIndex;
    const auto add = [&](Triangle* t, const CutTriangle::Cut& cut) {
        if (t) byIndex.try_emplace(t->TableIndex, CutTriangle{t, {}}).first->second.Cuts.push_back(cut);
    };
    for (std::uint32_t e = 0; e < border.size(); ++e) {
        for (std::uint32_t k = 0; k < border[e].Crossings.size(); ++k) {
            const iS3_StitchCrossing& c = border[e].Crossings[k];
            add(c.From, {c.FromEdge, c.Leftwards, /*IsEntry=*/false, e, k});
            add(c.To, {c.ToEdge, 1.0 - c.Leftwards, /*IsEntry=*/true, e, k});
        }
    }
    std::vector<CutTriangle> triangles;
    for (auto& [index, triangle] : byIndex) {
        std::ranges::stable_sort(triangle.Cuts, {},
                                 [](const CutTriangle::Cut& c) { return std::tuple(c.Edge, c.Along, c.IsEntry); });
        triangles.push_back(std::move(triangle));
    }
    return triangles;
}

std::vector<Corners> TriangulateOutside(const CutTriangle& cut, const Corners& corners, const BaseBorder& border) {
    std::vector<Corners> triangles;
    for (const iS3_StitchContList& contour : iS3_StitchContTracer(cut, corners, border).TraceContours()) {
        std::vector<Corners> fill;
        if (contour.size() > 3) fill = FillByDelaunay(contour);
        if (fill.empty()) fill = FillByStrip(contour);
        triangles.insert(triangles.end(), fill.begin(), fill.end());
    }
    return triangles;
}

}  // namespace kyl::Algo::Fusion::Stitch

// One triangle that is cut: what lies in and around it, in its plane, and the pieces that this gives.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/math/Point2D.h"

namespace kyl::Algo::MeshHealing::Details {

// Values by vertices, of which there are mostly a few: to look through these is quicker than to hash them.
template <class Value>
class ByVertex {
public:
    Value* Find(const MeshVertex* v) {
        if (m_Entries.size() <= Few) {
            const auto found = std::ranges::find(m_Entries, v, &Entry::Of);
            return found == m_Entries.end() ? nullptr : &found->Held;
        }
        const auto found = m_Numbers.find(v);
        return found == m_Numbers.end() ? nullptr : &m_Entries[found->second].Held;
    }
    const Value* Find(const MeshVertex* v) const { return const_cast<ByVertex*>(this)->Find(v); }

    // Nothing if the vertex has a value already. Others may move.
    bool Add(const MeshVertex* v, const Value& value) {
        if (Find(v)) return false;
        m_Entries.push_back({v, value});
        if (m_Entries.size() > Few)
            for (std::size_t i = m_Numbers.size(); i < m_Entries.size(); ++i)
                m_Numbers.emplace(m_Entries[i].Of, std::uint32_t(i));
        return true;
    }
    void Reserve(std::size_t count) { m_Entries.reserve(count); }

private:
    static constexpr std::size_t Few = 16;
    struct Entry {
        const MeshVertex* Of;
        Value Held;
    };
    std::vector<Entry> m_Entries;
    std::unordered_map<const MeshVertex*, std::uint32_t> m_Numbers;  // of the entries, if there are more than a few
};

class Sketch {
public:
    using Corners = std::array<MeshVertex*, 3>;

    // The vertices on each edge come in any order. Without an area above the square of the tolerance, the plane is that
    // of another triangle.
    Sketch(const Corners& corners, const std::array<std::span<MeshVertex* const>, 3>& onEdges, std::size_t innerCount,
           double tolerance);

    void AddInner(MeshVertex* v) {
        if (!m_Numbers.Find(v)) Add(v, Flatten(v->Position));
    }

    using Edge = std::pair<std::uint32_t, std::uint32_t>;  // of numbers in the sketch, the lower one first
    const std::vector<Edge>& GetCuts() const { return m_Cuts; }
    std::size_t Size() const { return m_Vertices.size(); }
    MeshVertex* VertexAt(std::uint32_t i) const { return m_Vertices[i]; }

    // Leaves out what lies along the outline.
    void AddCut(const MeshVertex* a, const MeshVertex* b) {
        const std::uint32_t *const i = m_Numbers.Find(a), *const j = m_Numbers.Find(b);
        if (i && j) AddCut(std::minmax(*i, *j));
    }

    // Adds a cut between two vertices, but not across another one. Whether there is a new one now.
    bool Join(const MeshVertex* a, const MeshVertex* b);

    // Takes the cuts apart at the vertices that lie on them.
    void CutAtVertices();

    // Calls visit(i, j, where) for the cuts that cross. "where" is the part of cut i before the crossing.
    template <class Visit>
    void ForEachCrossing(const Visit& visit) const {
        struct Span {
            double Low, High;
            std::size_t Cut;
        };
        std::vector<Span> spans;
        for (std::size_t i = 0; i < m_Cuts.size(); ++i) {
            const auto [low, high] = std::minmax(m_Places[m_Cuts[i].first].x, m_Places[m_Cuts[i].second].x);
            spans.push_back({low, high, i});
        }
        std::ranges::sort(spans, {}, [](const Span& s) { return std::pair(s.Low, s.Cut); });
        for (auto s = spans.begin(); s != spans.end(); ++s)
            for (auto other = s + 1; other != spans.end() && other->Low <= s->High; ++other)
                if (const std::optional<double> where = FindCrossing(m_Cuts[s->Cut], m_Cuts[other->Cut]))
                    visit(s->Cut, other->Cut, *where);
    }

    // Nothing when there is no triangulation. No pieces: the triangle closes up.
    std::optional<std::vector<Corners>> Triangulate() const;

private:
    Math::Algebra::Point2D Flatten(const GPointDouble& p) const {
        return {Dot(p - m_Origin, m_X), Dot(p - m_Origin, m_Y)};
    }

    // With the part of the edge before each. All triangles at the edge get the same order, and no two vertices one
    // place: a triangulation would leave out the second.
    static std::vector<std::pair<double, MeshVertex*>> SortAlong(const MeshVertex& start, const MeshVertex& end,
                                                                 std::span<MeshVertex* const> onEdge);

    void Add(MeshVertex* v, const Math::Algebra::Point2D& place);

    void AddCut(const Edge& cut) {
        if (cut.first != cut.second && !LiesOnEdge({cut.first, cut.second, cut.second})) m_Cuts.push_back(cut);
    }

    // Numbers on edge k run from its start to that of the next one, or to 0.
    bool LiesOnEdge(const std::array<std::uint32_t, 3>& numbers) const;

    // Rounding may leave a vertex of an edge inside of it, and a sliver beyond.
    bool IsBeyondEdge(const std::array<std::uint32_t, 3>& piece) const;

    // A vertex near a corner has two places, and cuts that part at one may cross at the other. Some of them are left
    // out, but none of the outline at the end of the list: the neighbours have the same vertices there.
    std::vector<Edge> WithoutCrossings(const std::vector<Edge>& edges) const;

    std::optional<double> FindCrossing(const Edge& s, const Edge& t) const;

    double m_Tol;
    GPointDouble m_Origin;
    GVector3 m_X, m_Y;
    std::vector<MeshVertex*> m_Vertices;  // those of the outline first, anticlockwise from corner 0
    std::vector<Math::Algebra::Point2D> m_Places;
    ByVertex<std::uint32_t> m_Numbers;
    std::uint32_t m_OutlineSize = 0;
    std::array<std::uint32_t, 3> m_EdgeStart = {};  // the numbers of the corners
    std::vector<Edge> m_Cuts;
    // Near a corner, a vertex may lie on two edges, and that of a sliver on the opposite edge. It then has two places,
    // and what lies between them closes up.
    std::vector<Edge> m_Seams;
};

}  // namespace kyl::Algo::MeshHealing::Details

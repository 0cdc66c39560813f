// A point lies in a piece when the way up from there leaves it once more than it enters it; only pieces whose boxes
// contain each other are looked at.
#include "kyl/data/surface/query/Pieces_internal.h"

#include <algorithm>
#include <limits>
#include <numeric>
#include <unordered_map>
#include <utility>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/math/geometry/WayUp_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Data::Surface::Details {

namespace {

std::vector<std::uint32_t> CountUp(std::size_t count) {
    std::vector<std::uint32_t> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 0u);
    return numbers;
}

GPointDouble MiddleOf(const Triangle& t) {
    return t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
}

bool Contains(const Piece& piece, const BoxTree& triangles, const GPointDouble& p) {
    constexpr double Infinity = std::numeric_limits<double>::infinity();
    int winding = 0;
    triangles.ForEachMeeting({p, {p.x, p.y, Infinity}}, [&](std::uint32_t i) {
        const Triangle& t = *piece.Triangles[i];
        winding += Math::Utility::CountExits(t.Corner(0), t.Corner(1), t.Corner(2), p);
    });
    return winding != 0;
}

}  // namespace

void Piece::Add(Triangle& t) {
    Triangles.push_back(&t);
    for (const MeshVertex* const v : t.Vertex) Box.Update(v->Position);
    const GPointDouble& origin = Triangles.front()->Corner(0);
    Volume += Dot(t.Corner(0) - origin, Cross(t.Corner(1) - origin, t.Corner(2) - origin)) / 6.0;
}

std::vector<Piece> FindPieces(const Mesh& mesh) {
    const EdgeTable edges(mesh);
    Collection::DisjointSets sets(mesh.GetTriangleCount());
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() == 2) sets.unite_lock_free(sides[0].Owner, sides[1].Owner);
    });
    std::vector<Piece> pieces;
    std::unordered_map<std::uint32_t, std::uint32_t> pieceOf;  // by root
    for (Triangle* const t : mesh.Convert().Triangles) {
        const auto [known, isNew] = pieceOf.emplace(sets.find(t->TableIndex), std::uint32_t(pieces.size()));
        if (isNew) pieces.emplace_back();
        pieces[known->second].Add(*t);
    }
    std::vector<std::pair<std::uint32_t, int>> directions;  // at an edge, by root
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        directions.clear();
        for (const EdgeTable::Side& side : sides) directions.emplace_back(sets.find(side.Owner), side.Rises ? 1 : -1);
        std::ranges::sort(directions);
        for (auto first = directions.begin(), last = first; first != directions.end(); first = last) {
            int balance = 0;
            for (; last != directions.end() && last->first == first->first; ++last) balance += last->second;
            if (balance != 0) pieces[pieceOf.at(first->first)].IsClosed = false;
        }
    });
    return pieces;
}

// Most pieces are never asked for theirs.
struct Nesting::Trees {
    BoxTree OfPieces;
    std::vector<std::optional<BoxTree>> OfTriangles;  // by piece
};

Nesting::Nesting(const std::vector<Piece>& pieces)
    : m_Pieces(pieces),
      m_Trees(new Trees{BoxTree(CountUp(pieces.size()), [&](std::uint32_t i) { return pieces[i].Box; }), {}}) {
    m_Trees->OfTriangles.resize(pieces.size());
}
Nesting::~Nesting() = default;

std::optional<std::uint32_t> Nesting::FindAround(std::uint32_t piece,
                                                 const std::function<bool(std::uint32_t)>& isWanted,
                                                 double depth) const {
    const Piece& inner = m_Pieces[piece];
    std::vector<std::pair<double, std::uint32_t>> candidates;
    const GPointDouble middle = inner.Box.GetCenter();
    m_Trees->OfPieces.ForEachMeeting({middle, middle}, [&](std::uint32_t i) {
        if (i != piece && m_Pieces[i].IsClosed && m_Pieces[i].Box.Contains(inner.Box) && isWanted(i))
            candidates.emplace_back(m_Pieces[i].Box.GetDiagonalLength(), i);
    });
    std::ranges::sort(candidates);
    for (const auto& [size, i] : candidates) {
        const Piece& outer = m_Pieces[i];
        std::optional<BoxTree>& tree = m_Trees->OfTriangles[i];
        if (!tree)
            tree.emplace(CountUp(outer.Triangles.size()), [&](std::uint32_t t) {
                GBBox box;
                for (const MeshVertex* const v : outer.Triangles[t]->Vertex) box.Update(v->Position);
                return box;
            });
        const auto isWithin = [&](const Triangle* t) {
            return Contains(outer, *tree, MiddleOf(*t) - depth * t->GetNormal(1));
        };
        if (std::ranges::all_of(inner.Triangles, isWithin)) return i;
    }
    return {};
}

}  // namespace kyl::Data::Surface::Details

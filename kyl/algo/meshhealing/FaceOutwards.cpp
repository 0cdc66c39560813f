// A closed piece faces outwards when its volume is positive. A point lies in a piece when the way up from there leaves
// it once more than it enters it; only pieces whose boxes contain each other are looked at.
#include "kyl/algo/meshhealing/FaceOutwards_internal.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <limits>
#include <numeric>
#include <optional>
#include <unordered_map>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/geometry/Predicates.h"
#include "kyl/math/Point2D.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Primitive::NextCorner;
using Data::Surface::Details::BoxTree;
using Math::Algebra::Point2D;
namespace Predicates = Math::Utility::Predicates;

namespace {

struct Piece {
    std::vector<Triangle*> triangles;
    GBBox box;
    double volume = 0.0;
};

std::vector<Piece> GatherClosedPieces(const Mesh& mesh) {
    const EdgeTable edges(mesh);
    Collection::DisjointSets sets(mesh.GetTriangleCount());
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() == 2) sets.unite_lock_free(sides[0].Owner, sides[1].Owner);
    });
    std::vector<bool> isOpen(mesh.GetTriangleCount());  // by root
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides) {  // solids may touch there, and each is closed by itself
            const std::uint32_t own = sets.find(side.Owner);
            int balance = 0;
            for (const EdgeTable::Side& other : sides)
                if (sets.find(other.Owner) == own) balance += other.Rises ? 1 : -1;
            if (balance != 0) isOpen[own] = true;
        }
    });
    std::vector<Piece> pieces;
    std::unordered_map<std::uint32_t, std::size_t> pieceOf;  // by root
    const GPointDouble origin = mesh.GetTriangle(0).Corner(0);
    for (Triangle* const t : mesh.Convert().Triangles) {
        const std::uint32_t root = sets.find(t->TableIndex);
        if (isOpen[root]) continue;
        const auto [known, isNew] = pieceOf.emplace(root, pieces.size());
        if (isNew) pieces.emplace_back();
        Piece& piece = pieces[known->second];
        piece.triangles.push_back(t);
        for (const MeshVertex* const v : t->Vertex) piece.box.Update(v->Position);
        piece.volume += Dot(t->Corner(0) - origin, Cross(t->Corner(1) - origin, t->Corner(2) - origin));
    }
    return pieces;
}

GPointDouble MiddleOf(const Triangle& t) {
    return t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
}

// Answers for many points, as a casting may have thousands of pores.
class Solid {
public:
    explicit Solid(const Piece& piece) : m_Piece(piece) {}

    // Not one that runs through it.
    bool Contains(const Piece& other) const {
        constexpr std::size_t MostSamples = 20;
        if (!m_Piece.box.Contains(other.box)) return false;
        const std::size_t count = other.triangles.size(), step = (count + MostSamples - 1) / MostSamples;
        for (std::size_t i = 0; i < count; i += step)
            if (!Contains(MiddleOf(*other.triangles[i]))) return false;
        return true;
    }

private:
    bool Contains(const GPointDouble& p) const {
        constexpr double Infinity = std::numeric_limits<double>::infinity();
        int winding = 0;
        GetTree().ForEachMeeting({p, {p.x, p.y, Infinity}}, [&](std::uint32_t i) {
            const Triangle& t = *m_Piece.triangles[i];
            const int turn = TurnAround(t, p);
            if (turn != 0 && turn * Predicates::Orient(t.Corner(0), t.Corner(1), t.Corner(2), p) < 0) winding += turn;
        });
        return winding != 0;
    }

    // Which way the triangle's border runs around the point, as seen from above; 0 when it doesn't. Of two triangles
    // whose common edge passes exactly over the point, one has it.
    static int TurnAround(const Triangle& t, const GPointDouble& p) {
        int turn = 0;
        for (int k = 0; k < 3; ++k) {
            const GPointDouble &a = t.Corner(k), &b = t.Corner(NextCorner(k));
            const int rise = (b.y > p.y) - (a.y > p.y);
            if (rise == 0) continue;
            const GPointDouble &low = rise > 0 ? a : b, &high = rise > 0 ? b : a;
            if (Predicates::Orient(Point2D(low.x, low.y), Point2D(high.x, high.y), Point2D(p.x, p.y)) > 0) turn += rise;
        }
        return turn;
    }

    const BoxTree& GetTree() const {
        if (!m_Tree) {
            std::vector<std::uint32_t> indices(m_Piece.triangles.size());
            std::iota(indices.begin(), indices.end(), 0u);
            m_Tree.emplace(indices, [&](std::uint32_t i) {
                GBBox box;
                for (const MeshVertex* const v : m_Piece.triangles[i]->Vertex) box.Update(v->Position);
                return box;
            });
        }
        return *m_Tree;
    }

    const Piece& m_Piece;
    mutable std::optional<BoxTree> m_Tree;  // most pieces are never asked
};

// Those that face inwards, but for cavities, and cavities that face outwards.
std::vector<const Piece*> FindInsideOut(const std::vector<Piece>& pieces, Thermometer* progress) {
    if (std::ranges::none_of(pieces, [](const Piece& piece) { return piece.volume < 0.0; })) return {};

    // The larger box first, so that what is around a piece comes before it. Only what would turn otherwise matters.
    std::vector<const Piece*> sorted;
    for (const Piece& piece : pieces) sorted.push_back(&piece);
    std::ranges::stable_sort(sorted, std::greater(), [](const Piece* piece) { return piece->box.GetDiagonalLength(); });
    std::vector<const Piece*> turned;
    std::vector<Solid> known[2];  // those that stay, and those that turn
    for (const Piece* const piece : sorted) {
        ThrowIfStopped(progress);
        const bool isInsideOut = piece->volume < 0.0;
        const bool isWithinOther =
            std::ranges::any_of(known[!isInsideOut], [&](const Solid& around) { return around.Contains(*piece); });
        const bool turns = isInsideOut != isWithinOther;
        known[turns].emplace_back(*piece);
        if (turns) turned.push_back(piece);
    }
    return turned;
}

}  // namespace

bool TurnOutwards(Mesh& mesh, Thermometer* progress) {
    if (mesh.IsEmpty()) return false;
    const std::vector<Piece> pieces = GatherClosedPieces(mesh);
    const std::vector<const Piece*> turned = FindInsideOut(pieces, progress);
    constexpr short AllThatTurnsAlong = 0xFF;
    for (const Piece* const piece : turned)
        for (Triangle* const t : piece->triangles) t->Invert(AllThatTurnsAlong);
    return !turned.empty();
}

void FaceOutwards(Mesh& mesh, Thermometer* progress) {
    if (TurnOutwards(mesh, progress)) TidyUp(mesh);
}

bool DoAllFaceOutwards(const Mesh& mesh) {
    const std::vector<Piece> pieces = GatherClosedPieces(mesh);
    std::size_t count = 0;
    for (const Piece& piece : pieces) count += piece.triangles.size();
    return count == mesh.GetTriangleCount() && FindInsideOut(pieces, nullptr).empty();
}

}  // namespace kyl::Algo::MeshHealing::Details

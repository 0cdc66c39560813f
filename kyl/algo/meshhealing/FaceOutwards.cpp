// A closed piece faces outwards when its volume is positive. A point lies in a piece when the solid angles of its
// triangles, seen from there, add up to a full sphere; only pieces whose boxes contain each other are looked at.
#include "kyl/algo/meshhealing/FaceOutwards_internal.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

struct Piece {
    std::vector<Triangle*> triangles;
    GBBox box;
    double volume = 0.0;
    bool isClosed = true;
};

std::vector<Piece> GatherClosedPieces(const Mesh& mesh) {
    const EdgeTable edges(mesh);
    Collection::DisjointSets sets(mesh.GetTriangleCount());
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() == 2) sets.unite_lock_free(sides[0].Owner, sides[1].Owner);
    });
    std::vector<Piece> pieces(mesh.GetTriangleCount());  // by root
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides) {  // solids may touch there, and each is closed by itself
            const std::uint32_t own = sets.find(side.Owner);
            int balance = 0;
            for (const EdgeTable::Side& other : sides)
                if (sets.find(other.Owner) == own) balance += other.Rises ? 1 : -1;
            if (balance != 0) pieces[own].isClosed = false;
        }
    });
    const GPointDouble origin = mesh.GetTriangle(0).Corner(0);
    for (Triangle* const t : mesh.Convert().Triangles) {
        Piece& piece = pieces[sets.find(t->TableIndex)];
        piece.triangles.push_back(t);
        for (const MeshVertex* const v : t->Vertex) piece.box.Update(v->Position);
        piece.volume += Dot(t->Corner(0) - origin, Cross(t->Corner(1) - origin, t->Corner(2) - origin));
    }
    std::erase_if(pieces, [](const Piece& piece) { return piece.triangles.empty() || !piece.isClosed; });
    return pieces;
}

GPointDouble MiddleOf(const Triangle& t) {
    return t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
}

bool ContainsPoint(const Piece& piece, const GPointDouble& p) {
    double angle = 0.0;  // half of it, by the formula of van Oosterom and Strackee
    for (const Triangle* const t : piece.triangles) {
        const GVector3 a = t->Corner(0) - p, b = t->Corner(1) - p, c = t->Corner(2) - p;
        const double lengthA = a.Length(), lengthB = b.Length(), lengthC = c.Length();
        angle += std::atan2(Dot(a, Cross(b, c)), lengthA * lengthB * lengthC + Dot(a, b) * lengthC +
                                                     Dot(b, c) * lengthA + Dot(c, a) * lengthB);
    }
    return std::abs(angle) > std::numbers::pi;
}

// Not one that runs through it.
bool Contains(const Piece& piece, const Piece& other) {
    constexpr std::size_t MostSamples = 20;
    if (!piece.box.Contains(other.box)) return false;
    const std::size_t count = other.triangles.size(), step = (count + MostSamples - 1) / MostSamples;
    for (std::size_t i = 0; i < count; i += step)
        if (!ContainsPoint(piece, MiddleOf(*other.triangles[i]))) return false;
    return true;
}

// Those that face inwards, but for cavities, and cavities that face outwards.
std::vector<const Piece*> FindInsideOut(const std::vector<Piece>& pieces, Thermometer* progress) {
    if (std::ranges::none_of(pieces, [](const Piece& piece) { return piece.volume < 0.0; })) return {};

    // The larger box first, so that what is around a piece comes before it. Only what would turn otherwise matters.
    std::vector<const Piece*> sorted;
    for (const Piece& piece : pieces) sorted.push_back(&piece);
    std::ranges::stable_sort(sorted, std::greater(), [](const Piece* piece) { return piece->box.GetDiagonalLength(); });
    std::vector<const Piece*> known[2];  // those that stay, and those that turn
    for (const Piece* const piece : sorted) {
        ThrowIfStopped(progress);
        const bool isInsideOut = piece->volume < 0.0;
        const bool isWithinOther =
            std::ranges::any_of(known[!isInsideOut], [&](const Piece* around) { return Contains(*around, *piece); });
        known[isInsideOut != isWithinOther].push_back(piece);
    }
    return std::move(known[true]);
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

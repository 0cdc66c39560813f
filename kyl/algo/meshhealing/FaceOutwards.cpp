// A closed piece faces outwards when its volume is positive, unless it is a cavity. A frame whose tunnels run through
// each other counts them several times, and may have a negative volume: it faces outwards at its ends all the same.
#include "kyl/algo/meshhealing/FaceOutwards_internal.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <limits>
#include <numeric>
#include <tuple>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/Pieces_internal.h"

namespace kyl::Algo::MeshHealing::Details {

namespace {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::Details::FindPieces;
using Data::Surface::Details::Nesting;
using Data::Surface::Details::Piece;

// At its end along an axis, or against it with a sign of -1. What is seen from there is the edge that leans back least,
// and of the triangles at that edge the one that does.
bool FacesOutwardsAtEnd(const Piece& piece, std::size_t axis, double sign) {
    std::tuple outermost(-std::numeric_limits<double>::infinity(), 0.0, 0.0);
    bool facesOutwards = false;
    for (const Triangle* const t : piece.Triangles) {
        const double ahead = sign * t->GetNormal(1)[axis];
        for (int k = 0; k < 3; ++k)
            for (const int end : {NextCorner(k), PreviousCorner(k)}) {
                const GVector3 edge = (t->Corner(end) - t->Corner(k)).Normalized();
                const std::tuple place(sign * t->Corner(k)[axis], sign * edge[axis], std::abs(ahead));
                if (place <= outermost) continue;
                outermost = place;
                facesOutwards = ahead > 0.0;
            }
    }
    return facesOutwards;
}

bool FacesInwards(const Piece& piece) {
    if (!piece.IsClosed || piece.Volume >= 0.0) return false;
    for (const std::size_t axis : {0, 1, 2})
        for (const double sign : {-1.0, 1.0})
            if (!FacesOutwardsAtEnd(piece, axis, sign)) return true;
    return false;
}

// Those that face inwards, but for cavities, and cavities that face outwards.
std::vector<const Piece*> FindInsideOut(const std::vector<Piece>& pieces, double tolerance, Thermometer* progress) {
    if (std::ranges::none_of(pieces, FacesInwards)) return {};

    // The larger box first, so that what is around a piece comes before it.
    std::vector<std::uint32_t> sorted(pieces.size());
    std::iota(sorted.begin(), sorted.end(), 0u);
    std::erase_if(sorted, [&](std::uint32_t i) { return !pieces[i].IsClosed; });
    std::ranges::stable_sort(sorted, std::greater(),
                             [&](std::uint32_t i) { return pieces[i].Box.GetDiagonalLength(); });
    const Nesting nesting(pieces);
    std::vector<const Piece*> turned;
    enum class Side : char { Unknown, Stays, Turns };
    std::vector<Side> sides(pieces.size(), Side::Unknown);
    for (const std::uint32_t i : sorted) {
        ThrowIfStopped(progress);
        const bool isInsideOut = FacesInwards(pieces[i]);
        // Only what would turn otherwise matters.
        const Side decisive = isInsideOut ? Side::Stays : Side::Turns;
        const auto isDecisive = [&](std::uint32_t other) { return sides[other] == decisive; };
        const bool isWithinOther = nesting.FindAround(i, isDecisive, tolerance).has_value();
        const bool turns = isInsideOut != isWithinOther;
        sides[i] = turns ? Side::Turns : Side::Stays;
        if (turns) turned.push_back(&pieces[i]);
    }
    return turned;
}

}  // namespace

bool TurnOutwards(Mesh& mesh, double tolerance, Thermometer* progress) {
    if (mesh.IsEmpty()) return false;
    const std::vector<Piece> pieces = FindPieces(mesh);
    const std::vector<const Piece*> turned = FindInsideOut(pieces, tolerance, progress);
    constexpr short AllThatTurnsAlong = 0xFF;
    for (const Piece* const piece : turned)
        for (Triangle* const t : piece->Triangles) t->Invert(AllThatTurnsAlong);
    return turned.size() == pieces.size();
}

}  // namespace kyl::Algo::MeshHealing::Details

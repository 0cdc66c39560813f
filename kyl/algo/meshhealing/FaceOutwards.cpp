// A closed piece faces outwards when its volume is positive, unless it is a cavity.
#include "kyl/algo/meshhealing/FaceOutwards_internal.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <numeric>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/Pieces_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::MeshHealing::Details {

namespace {

// Those that face inwards, but for cavities, and cavities that face outwards.
std::vector<const Piece*> FindInsideOut(const std::vector<Piece>& pieces, Thermometer* progress) {
    const auto facesInwards = [](const Piece& piece) { return piece.IsClosed && piece.Volume < 0.0; };
    if (std::ranges::none_of(pieces, facesInwards)) return {};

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
        const bool isInsideOut = facesInwards(pieces[i]);
        // Only what would turn otherwise matters.
        const Side decisive = isInsideOut ? Side::Stays : Side::Turns;
        const bool isWithinOther =
            nesting.FindAround(i, [&](std::uint32_t other) { return sides[other] == decisive; }).has_value();
        const bool turns = isInsideOut != isWithinOther;
        sides[i] = turns ? Side::Turns : Side::Stays;
        if (turns) turned.push_back(&pieces[i]);
    }
    return turned;
}

}  // namespace

bool TurnOutwards(Mesh& mesh, Thermometer* progress) {
    if (mesh.IsEmpty()) return false;
    const std::vector<Piece> pieces = FindPieces(mesh);
    const std::vector<const Piece*> turned = FindInsideOut(pieces, progress);
    constexpr short AllThatTurnsAlong = 0xFF;
    for (const Piece* const piece : turned)
        for (Triangle* const t : piece->Triangles) t->Invert(AllThatTurnsAlong);
    return turned.size() == pieces.size();
}

}  // namespace kyl::Algo::MeshHealing::Details

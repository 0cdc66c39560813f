// Going inwards, each surface adds a layer to the solid, or takes one away where it is the wall of a hollow. Those that
// lead from one layer to none bound the solid, and the others are hidden. The layers are told by samples, so what they
// say is proved in the end.
#include "kyl/algo/boolean/HiddenParts_internal.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <vector>

#include "kyl/algo/meshhealing/Pieces_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/boolean/ShadowCrossings_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::Boolean::Details {

namespace {

using MeshHealing::Details::Piece;

std::vector<bool> FindHidden(const std::vector<Piece>& pieces) {
    const auto sizeOf = [&](std::uint32_t i) { return std::abs(pieces[i].Volume); };
    std::vector<std::uint32_t> order(pieces.size());
    std::iota(order.begin(), order.end(), 0u);
    std::ranges::stable_sort(order, std::greater(), sizeOf);
    const bool isInverted = pieces[order.front()].Volume < 0.0;

    const MeshHealing::Details::Nesting nesting(pieces);
    std::vector<int> layers(pieces.size());  // just inside
    std::vector<bool> isHidden(pieces.size());
    for (const std::uint32_t i : order) {
        // Of two that are as large, as copies in one place, none is within the other.
        const auto around = nesting.FindAround(i, [&](std::uint32_t other) { return sizeOf(other) > sizeOf(i); });
        const int outside = around ? layers[*around] : 0;
        layers[i] = outside + ((pieces[i].Volume < 0.0) == isInverted ? 1 : -1);
        isHidden[i] = std::min(outside, layers[i]) > 0;
    }
    return isHidden;
}

}  // namespace

Mesh WithoutHiddenParts(const Mesh& mesh, Thermometer* progress) try {
    if (mesh.Convert().GetNumberOfPieces(/*recount=*/false) < 2) return mesh;
    const std::vector<Piece> pieces = MeshHealing::Details::FindPieces(mesh);
    const std::vector<bool> isHidden = FindHidden(pieces);
    std::vector<unsigned> hidden, others;
    for (std::size_t i = 0; i < pieces.size(); ++i)
        for (const Triangle* const t : pieces[i].Triangles) (isHidden[i] ? hidden : others).push_back(t->TableIndex);
    if (hidden.empty()) return mesh;
    Mesh inner = mesh.Clone(), outer = mesh.Clone();
    inner.DeleteTriangles(others);
    outer.DeleteTriangles(hidden);
    const GVector3 origin(outer.Convert().Triangles[0]->Corner(0));
    const auto met = Data::Surface::Details::FindShadowCrossings({inner.Convert(), origin}, {outer.Convert(), origin},
                                                                 /*mostNoise=*/0.0, progress);
    ThrowIfStopped(progress);
    const bool doCross = !met.ByA.empty() || !met.ByB.empty();
    return doCross || std::ranges::count(met.AroundA, 0) > 0 ? mesh : outer;
} catch (const Exception::TopologyError&) {
    return mesh;
}

}  // namespace kyl::Algo::Boolean::Details

// The sheets of the mesh, which end where more than two triangles share an edge, divide space into cells. Around such
// an edge the sheets stand in the order of their angles, and from one to the next the sides that face each other belong
// to the same cell. Only the cell around everything has a negative volume.
//
// A cell is solid unless all walls show it their front, as they do to the outside and to a cavity. If the outside sees
// a back somewhere, the orientation means nothing, and all inner cells count as solid. What lies between two solid
// cells, or between two empty ones, is no part of the surface.
//
// Cuts leave short edges and thin triangles, whose angles are noise. But a line where sheets meet has many edges, and
// the clearest one tells their order.
#include "kyl/algo/meshhealing/InnerWalls_internal.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Collection::DisjointSets;
using Data::Primitive::PreviousCorner;

namespace {

// The sides of triangle t: its front, to which the normal points, and its back.
std::uint32_t FrontOf(std::uint32_t t) { return 2 * t; }
std::uint32_t BackOf(std::uint32_t t) { return 2 * t + 1; }

// The triangles around an edge, by rising angles about the axis from the earlier vertex to the later one.
struct Fan {
    std::vector<EdgeTable::Side> sides;
    double clearness = 0.0;  // how far the vertices may move before the order changes
};

Fan SortAround(const Mesh& mesh, std::uint32_t low, EdgeTable::Sides sides) {
    const GPointDouble& start = mesh.GetVertex(low).Position;
    const GVector3 edge = mesh.GetVertex(sides[0].High).Position - start, axis = edge.Normalized();
    const GVector3 x = GVector3::FindOrthogonal(axis), y = Cross(axis, x);
    std::vector<std::pair<double, const EdgeTable::Side*>> byAngle;
    double steadiness = edge.Length();
    for (const EdgeTable::Side& side : sides) {
        const GVector3 toApex = mesh.GetTriangle(side.Owner).Corner(PreviousCorner(side.Edge)) - start;
        const double atX = Dot(toApex, x), atY = Dot(toApex, y);
        byAngle.emplace_back(std::atan2(atY, atX), &side);
        steadiness = std::min(steadiness, std::hypot(atX, atY) * std::min(1.0, edge.Length() / toApex.Length()));
    }
    std::ranges::stable_sort(byAngle, {}, [](const auto& entry) { return entry.first; });

    Fan fan;
    double gap = byAngle.front().first + 2.0 * std::numbers::pi - byAngle.back().first;
    for (std::size_t i = 0; i < byAngle.size(); ++i) {
        fan.sides.push_back(*byAngle[i].second);
        if (i > 0) gap = std::min(gap, byAngle[i].first - byAngle[i - 1].first);
    }
    fan.clearness = gap * steadiness;
    return fan;
}

void UniteFacingSides(std::span<const EdgeTable::Side> fan, DisjointSets& cells) {
    for (std::size_t i = 0; i < fan.size(); ++i) {
        const EdgeTable::Side &side = fan[i], &next = fan[(i + 1) % fan.size()];
        cells.unite_lock_free(side.Rises ? FrontOf(side.Owner) : BackOf(side.Owner),
                              next.Rises ? BackOf(next.Owner) : FrontOf(next.Owner));
    }
}

// The clearest fan for each set of sheets that meet somewhere.
std::vector<Fan> ChooseFans(const Mesh& mesh, const EdgeTable& edges) {
    DisjointSets sheets(mesh.GetTriangleCount());
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() == 2) sheets.unite_lock_free(sides[0].Owner, sides[1].Owner);
    });
    std::map<std::vector<std::uint32_t>, Fan> bySheets;
    edges.ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
        if (sides.size() <= 2) return;
        std::vector<std::uint32_t> present;
        for (const EdgeTable::Side& side : sides) present.push_back(sheets.find(side.Owner));
        std::ranges::sort(present);
        Fan fan = SortAround(mesh, low, sides);
        Fan& best = bySheets[std::move(present)];
        if (best.sides.empty() || fan.clearness > best.clearness) best = std::move(fan);
    });
    std::vector<Fan> fans;
    for (auto& entry : bySheets) fans.push_back(std::move(entry.second));
    return fans;
}

struct Cell {
    double volume = 0.0;
    bool seesBack = false;
};

struct Piece {  // hangs together by edges of any kind
    bool isClosed = true;
    bool isCrowded = false;
    std::uint32_t outside = 0;  // a cell
};

}  // namespace

std::vector<unsigned> FindInnerWalls(const Mesh& mesh) {
    const EdgeTable edges(mesh);
    const std::vector<Fan> fans = ChooseFans(mesh, edges);
    if (fans.empty()) return {};

    const std::uint32_t count = mesh.GetTriangleCount();
    DisjointSets cells(2 * count), pieceOf(count);
    std::vector<Piece> pieces(count);  // by root, as the cells below
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() <= 2) UniteFacingSides(sides, cells);
        for (const EdgeTable::Side& side : sides) pieceOf.unite_lock_free(sides[0].Owner, side.Owner);
    });
    for (const Fan& fan : fans) {
        UniteFacingSides(fan.sides, cells);
        pieces[pieceOf.find(fan.sides[0].Owner)].isCrowded = true;
    }

    std::vector<Cell> cellAt(2 * std::size_t{count});
    const GPointDouble origin = mesh.GetTriangle(0).Corner(0);
    for (std::uint32_t t = 0; t < count; ++t) {
        const Triangle& triangle = mesh.GetTriangle(t);
        const double volume =
            Dot(triangle.Corner(0) - origin, Cross(triangle.Corner(1) - origin, triangle.Corner(2) - origin));
        const std::uint32_t front = cells.find(FrontOf(t)), back = cells.find(BackOf(t));
        cellAt[front].volume -= volume;
        cellAt[back].volume += volume;
        cellAt[back].seesBack = true;
        Piece& piece = pieces[pieceOf.find(t)];
        piece.isClosed &= front != back;
        piece.outside = front;
    }
    for (std::uint32_t side = 0; side < 2 * count; ++side) {
        std::uint32_t& outside = pieces[pieceOf.find(side / 2)].outside;
        if (const std::uint32_t cell = cells.find(side); cellAt[cell].volume < cellAt[outside].volume) outside = cell;
    }

    std::vector<unsigned> inner;
    for (std::uint32_t t = 0; t < count; ++t) {
        const Piece& piece = pieces[pieceOf.find(t)];
        if (!piece.isClosed || !piece.isCrowded) continue;
        const auto isEmpty = [&](std::uint32_t side) {
            const std::uint32_t cell = cells.find(side);
            return cell == piece.outside || !(cellAt[piece.outside].seesBack || cellAt[cell].seesBack);
        };
        if (isEmpty(FrontOf(t)) == isEmpty(BackOf(t))) inner.push_back(t);
    }
    return inner;
}

}  // namespace kyl::Algo::MeshHealing::Details

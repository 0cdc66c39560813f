// The sheets of the mesh, which end where more than two triangles share an edge, divide space into cells. Around such
// an edge the sheets stand in the order of their angles, and from one to the next the sides that face each other belong
// to the same cell. Only the cell around everything has a negative volume.
//
// A cell is solid unless all walls show it their front, as they do to the outside and to a cavity. If the outside sees
// a back somewhere, the orientation means nothing, and all inner cells count as solid. What lies between two solid
// cells, or between two empty ones, is no part of the surface.
//
// Where the solids are known to have faced outwards, their winding number tells more: how often they are around a cell,
// which grows by one through each wall, from front to back. A surface that is folded has pockets with -1 or 2. Those
// with -1 are inside out: the small ones go, and what would be missed is solid, too.
//
// Cuts leave short edges and thin triangles, whose angles are noise. But a line where sheets meet has many edges, and
// the clearest one tells their order. Sheets that lie on each other have no order by their angles: they get one by
// their numbers, with solids that touch in a face overlapping there. What still contradicts a clearer line is left out.
#include "kyl/algo/meshhealing/InnerWalls_internal.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <numbers>
#include <set>
#include <tuple>
#include <unordered_map>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Collection::DisjointSets;
using Data::Primitive::NextCorner;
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

struct Spoke {
    double angle = 0.0, uncertainty = 0.0;
    EdgeTable::Side side;
    std::uint32_t sheet = 0;
};

// Of sheets that lie on each other, those come first that turn their back to the following ones. So each sheet sees the
// same order along all its edges.
auto OrderAmongEquals(const Spoke& spoke) {
    return std::tuple(spoke.side.Rises, spoke.side.Rises ? std::int64_t{spoke.sheet} : -std::int64_t{spoke.sheet});
}

Fan SortAround(const Mesh& mesh, std::uint32_t low, EdgeTable::Sides sides, const DisjointSets* sheets) {
    // In radians; the latter for triangles that are hardly higher than the contact tolerance.
    constexpr double FullTurn = 2.0 * std::numbers::pi, MostUncertain = 1e-4;
    const GPointDouble& start = mesh.GetVertex(low).Position;
    const GVector3 edge = mesh.GetVertex(sides[0].High).Position - start, axis = edge.Normalized();
    const GVector3 x = GVector3::FindOrthogonal(axis), y = Cross(axis, x);
    std::vector<Spoke> spokes;
    double steadiness = edge.Length();
    for (const EdgeTable::Side& side : sides) {
        const GVector3 toApex = mesh.GetTriangle(side.Owner).Corner(PreviousCorner(side.Edge)) - start;
        const double atX = Dot(toApex, x), atY = Dot(toApex, y), distance = std::hypot(atX, atY);
        spokes.push_back({std::atan2(atY, atX), std::min(ContactTolerance / distance, MostUncertain), side,
                          sheets ? sheets->find(side.Owner) : side.Owner});
        steadiness = std::min(steadiness, distance * std::min(1.0, edge.Length() / toApex.Length()));
    }
    std::ranges::stable_sort(spokes, {}, &Spoke::angle);

    // Begins behind the widest gap, so that no group of equals is divided.
    const auto gapBefore = [&](std::size_t i) {
        return i > 0 ? spokes[i].angle - spokes[i - 1].angle : spokes[0].angle + FullTurn - spokes.back().angle;
    };
    std::size_t first = 0;
    for (std::size_t i = 1; i < spokes.size(); ++i)
        if (gapBefore(i) > gapBefore(first)) first = i;
    double gap = gapBefore(first);
    for (std::size_t i = 0; i < first; ++i) spokes[i].angle += FullTurn;
    std::ranges::rotate(spokes, spokes.begin() + std::ptrdiff_t(first));

    for (std::size_t i = 0, end = 0; i < spokes.size(); i = end) {
        for (end = i + 1; end < spokes.size(); ++end)
            if (gapBefore(end) > spokes[end].uncertainty + spokes[end - 1].uncertainty) break;
        if (i > 0) gap = std::min(gap, gapBefore(i));
        std::ranges::stable_sort(spokes.begin() + std::ptrdiff_t(i), spokes.begin() + std::ptrdiff_t(end), {},
                                 OrderAmongEquals);
    }
    Fan fan{{}, gap * steadiness};
    for (const Spoke& spoke : spokes) fan.sides.push_back(spoke.side);
    return fan;
}

void UniteFacingSides(std::span<const EdgeTable::Side> fan, const auto& unite) {
    for (std::size_t i = 0; i < fan.size(); ++i) {
        const EdgeTable::Side &side = fan[i], &next = fan[(i + 1) % fan.size()];
        unite(side.Rises ? FrontOf(side.Owner) : BackOf(side.Owner),
              next.Rises ? BackOf(next.Owner) : FrontOf(next.Owner));
    }
}

// The clearest fan for each set of sheets that meet somewhere, the clearest of all first.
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
        Fan fan = SortAround(mesh, low, sides, &sheets);
        Fan& best = bySheets[std::move(present)];
        if (best.sides.empty() || fan.clearness > best.clearness) best = std::move(fan);
    });
    std::vector<Fan> fans;
    for (auto& entry : bySheets) fans.push_back(std::move(entry.second));
    std::ranges::stable_sort(fans, std::greater(), &Fan::clearness);
    return fans;
}

// Sets of sides that see each other. The two sides of a closed sheet never get into one.
class Cells {
public:
    Cells(const EdgeTable& edges, std::uint32_t triangleCount) : m_Sides(2 * triangleCount) {
        edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
            if (sides.size() <= 2)
                UniteFacingSides(sides, [this](std::uint32_t a, std::uint32_t b) { m_Sides.unite_lock_free(a, b); });
        });
        for (std::uint32_t t = 0; t < triangleCount; ++t) {
            const std::uint32_t front = Find(FrontOf(t)), back = Find(BackOf(t));
            if (front == back) continue;  // the sheet has a border
            m_Across[front].insert(back);
            m_Across[back].insert(front);
        }
    }

    std::uint32_t Find(std::uint32_t side) const { return m_Sides.find(side); }
    void Add(const Fan& fan) {
        UniteFacingSides(fan.sides, [this](std::uint32_t a, std::uint32_t b) { Unite(Find(a), Find(b)); });
    }

private:
    void Unite(std::uint32_t a, std::uint32_t b) {
        if (a == b || m_Across[a].contains(b)) return;
        m_Sides.unite_lock_free(a, b);
        const std::uint32_t kept = Find(a);
        std::set<std::uint32_t> moved = std::move(m_Across[kept == a ? b : a]), &all = m_Across[kept];
        for (const std::uint32_t other : moved) {
            m_Across[other].erase(kept == a ? b : a);
            m_Across[other].insert(kept);
        }
        if (all.size() < moved.size()) all.swap(moved);
        all.merge(moved);
    }

    DisjointSets m_Sides;
    std::unordered_map<std::uint32_t, std::set<std::uint32_t>> m_Across;  // by root: the roots beyond its sheets
};

struct Cell {
    double volume = 0.0;
    bool seesBack = false;
};

using Windings = std::unordered_map<std::uint32_t, int>;  // by the roots of the cells

// How often the solids wind around each cell, when they do so zero times around the outsides.
Windings FindWindings(const Cells& cells, std::uint32_t triangleCount, const std::vector<std::uint32_t>& outsides) {
    std::unordered_map<std::uint32_t, std::vector<std::pair<std::uint32_t, int>>> beyond;
    for (std::uint32_t t = 0; t < triangleCount; ++t) {
        const std::uint32_t front = cells.Find(FrontOf(t)), back = cells.Find(BackOf(t));
        beyond[front].emplace_back(back, 1);
        beyond[back].emplace_back(front, -1);
    }
    Windings windings;
    std::vector<std::uint32_t> reached;
    const auto reach = [&](std::uint32_t cell, int winding) {
        if (windings.try_emplace(cell, winding).second) reached.push_back(cell);
    };
    for (const std::uint32_t outside : outsides) reach(outside, 0);
    for (std::size_t i = 0; i < reached.size(); ++i)
        for (const auto& [cell, step] : beyond[reached[i]]) reach(cell, windings[reached[i]] + step);
    return windings;
}

// Gives those that are inside out the winding number of a solid, but for the smallest, which are next to nothing of the
// area in all.
void FillLargePockets(const Mesh& mesh, const Cells& cells, Windings& windings) {
    constexpr double MostLost = 2.5e-3;
    const auto isInsideOut = [&](std::uint32_t cell) {
        const auto known = windings.find(cell);
        return known != windings.end() && known->second < 0;
    };
    if (std::ranges::none_of(windings, [](const auto& known) { return known.second < 0; })) return;
    DisjointSets pocketOf(2 * mesh.GetTriangleCount());
    std::vector<std::pair<std::uint32_t, double>> seen;  // cells with an area that they show to the outside
    for (const Triangle* const t : mesh.GetTriangles()) {
        const std::uint32_t front = cells.Find(FrontOf(t->TableIndex)), back = cells.Find(BackOf(t->TableIndex));
        if (isInsideOut(front) && isInsideOut(back)) pocketOf.unite_lock_free(front, back);
        if (isInsideOut(front) != isInsideOut(back)) seen.emplace_back(isInsideOut(front) ? front : back, t->GetArea());
    }
    std::map<std::uint32_t, double> areas;
    for (const auto& [cell, area] : seen) areas[pocketOf.find(cell)] += area;
    std::vector<std::pair<double, std::uint32_t>> sorted;
    for (const auto& [pocket, area] : areas) sorted.emplace_back(area, pocket);
    std::ranges::sort(sorted);
    std::set<std::uint32_t> large;
    double left = MostLost * mesh.ComputeSurface();
    for (const auto& [area, pocket] : sorted)
        if ((left -= area) < 0.0) large.insert(pocket);
    for (auto& [cell, winding] : windings)
        if (winding < 0 && large.contains(pocketOf.find(cell))) winding = 1;
}

struct Piece {  // hangs together by edges of any kind
    bool isClosed = true;
    bool isCrowded = false;
    std::uint32_t outside = 0;  // a cell
};

// Which pieces, by the roots of their triangles, have a border or a fin, or aren't oriented alike.
std::vector<bool> FindOpenPieces(const EdgeTable& edges, DisjointSets& pieceOf) {
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides) pieceOf.unite_lock_free(sides[0].Owner, side.Owner);
    });
    std::vector<bool> isOpen(pieceOf.size());
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        const auto rising = std::ranges::count_if(sides, &EdgeTable::Side::Rises);
        if (2 * std::size_t(rising) != sides.size()) isOpen[pieceOf.find(sides[0].Owner)] = true;
    });
    return isOpen;
}

// The edges in which closed surfaces only touch.
struct Touches {
    DisjointSets corners;              // those that stay together; corner k of triangle t has the number 3 t + k
    std::set<std::uint32_t> vertices;  // at such edges
    std::vector<std::pair<EdgeTable::Side, EdgeTable::Side>> neighbors;  // there, with a solid between them

    explicit Touches(const Mesh& mesh) : corners(3 * mesh.GetTriangleCount()) {
        const EdgeTable edges(mesh);
        bool isAnyCrowded = false;
        edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) { isAnyCrowded |= sides.size() > 2; });
        if (!isAnyCrowded) return;

        DisjointSets pieceOf(mesh.GetTriangleCount()), sheetOf(mesh.GetTriangleCount());
        const std::vector<bool> isOpen = FindOpenPieces(edges, pieceOf);
        edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
            if (sides.size() == 2) sheetOf.unite_lock_free(sides[0].Owner, sides[1].Owner);
        });
        edges.ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
            if (sides.size() > 2 && !isOpen[pieceOf.find(sides[0].Owner)]) return AddTouch(mesh, sheetOf, low, sides);
            for (const EdgeTable::Side& side : sides) Join(mesh, sides[0], side);
        });
    }

private:
    using Pairs = std::vector<std::pair<EdgeTable::Side, EdgeTable::Side>>;

    // As parentheses do, so that no sheet runs through another one.
    static Pairs PairUp(const std::vector<EdgeTable::Side>& around, bool risesFirst) {
        Pairs pairs;
        std::vector<EdgeTable::Side> open, early;
        const auto close = [&](const EdgeTable::Side& side) {
            pairs.emplace_back(open.back(), side);
            open.pop_back();
        };
        for (const EdgeTable::Side& side : around)
            if (side.Rises == risesFirst)
                open.push_back(side);
            else if (open.empty())
                early.push_back(side);
            else
                close(side);
        std::ranges::for_each(early, close);
        return pairs;
    }

    void AddTouch(const Mesh& mesh, const DisjointSets& sheetOf, std::uint32_t low, EdgeTable::Sides sides) {
        const std::vector<EdgeTable::Side> around = SortAround(mesh, low, sides, nullptr).sides;
        assert(2 * std::size_t(std::ranges::count_if(around, &EdgeTable::Side::Rises)) == around.size());
        const auto isEachSheetAlone = [&](const Pairs& pairs) {
            return std::ranges::all_of(pairs, [&](const auto& pair) {
                return sheetOf.find(pair.first.Owner) == sheetOf.find(pair.second.Owner);
            });
        };
        // The backs of the walls tell where the solids are, unless these are inside out.
        Pairs pairs = PairUp(around, /*risesFirst=*/false);
        if (!isEachSheetAlone(pairs))
            if (Pairs others = PairUp(around, true); isEachSheetAlone(others)) pairs = std::move(others);
        for (const auto& [first, second] : pairs) {
            neighbors.emplace_back(first, second);
            Join(mesh, first, second);
        }
        vertices.insert({low, sides[0].High});
    }
    void Join(const Mesh& mesh, const EdgeTable::Side& a, const EdgeTable::Side& b) {
        for (const int k : {int(a.Edge), NextCorner(a.Edge)}) {
            const int same = mesh.GetTriangle(b.Owner).FindVertexIndex(mesh.GetTriangle(a.Owner).Vertex[k]);
            assert(same >= 0);
            corners.unite_lock_free(3 * a.Owner + std::uint32_t(k), 3 * b.Owner + std::uint32_t(same));
        }
    }
};

// Where one surface comes back to an edge of its own, both ends stay common, and only vertices between them help: one
// on each side, since an edge that ends within another one looks like a crossing.
void PartDoubleEdges(GPolyhedron& mesh, const Touches& touches) {
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::vector<Triangle*>> byEnds;
    const auto endsOf = [](const Triangle& t, int edge) {
        const std::uint32_t start = t.Vertex[edge]->TableIndex, end = t.Vertex[NextCorner(edge)]->TableIndex;
        return std::pair(std::min(start, end), std::max(start, end));
    };
    for (const auto& [a, b] : touches.neighbors) {
        Triangle &t = *mesh.Triangles[a.Owner], &n = *mesh.Triangles[b.Owner];
        std::vector<Triangle*>& there = byEnds[endsOf(t, a.Edge)];
        there.insert(there.end(), {&t, &n});
    }
    std::erase_if(byEnds, [](const auto& edge) { return edge.second.size() <= 2; });
    std::vector<Triangle*> around;
    for (const auto& [ends, there] : byEnds) around.insert(around.end(), there.begin(), there.end());
    Data::Surface::TrackedMesh tracked(mesh, nullptr);
    for (std::size_t i = 0; i < around.size(); ++i)
        for (int k = 0; k < 3; ++k) {
            Triangle& t = *around[i];
            if (!byEnds.contains(endsOf(t, k)) || Data::Surface::EdgeBack(t, k) < 0) continue;
            auto* const middle = new MeshVertex((t.Corner(k) + t.Corner(NextCorner(k))) * 0.5);
            mesh.Vertices.RecordNewElm(middle);
            const auto [near, far] = Data::Surface::SplitEdge(tracked, &t, k, *middle);
            around.insert(around.end(), {near, far});
            k = -1;  // the part has old edges, too
        }
}

}  // namespace

InnerWalls FindInnerWalls(const Mesh& mesh, Facing facing, Thermometer* progress) {
    ThrowIfStopped(progress);
    const EdgeTable edges(mesh);
    ThrowIfStopped(progress);
    const std::vector<Fan> fans = ChooseFans(mesh, edges);
    if (fans.empty()) return {};
    ThrowIfStopped(progress);

    const std::uint32_t count = mesh.GetTriangleCount();
    Cells cells(edges, count);
    DisjointSets pieceOf(count);
    std::vector<Piece> pieces(count);  // by root, as the cells below
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides) pieceOf.unite_lock_free(sides[0].Owner, side.Owner);
    });
    for (const Fan& fan : fans) {
        ThrowIfStopped(progress);
        cells.Add(fan);
        pieces[pieceOf.find(fan.sides[0].Owner)].isCrowded = true;
    }

    ThrowIfStopped(progress);
    std::vector<Cell> cellAt(2 * std::size_t{count});
    const GPointDouble origin = mesh.GetTriangle(0).Corner(0);
    for (std::uint32_t t = 0; t < count; ++t) {
        const Triangle& triangle = mesh.GetTriangle(t);
        const double volume =
            Dot(triangle.Corner(0) - origin, Cross(triangle.Corner(1) - origin, triangle.Corner(2) - origin));
        const std::uint32_t front = cells.Find(FrontOf(t)), back = cells.Find(BackOf(t));
        cellAt[front].volume -= volume;
        cellAt[back].volume += volume;
        cellAt[back].seesBack = true;
        Piece& piece = pieces[pieceOf.find(t)];
        piece.isClosed &= front != back;
        piece.outside = front;
    }
    for (std::uint32_t side = 0; side < 2 * count; ++side) {
        std::uint32_t& outside = pieces[pieceOf.find(side / 2)].outside;
        if (const std::uint32_t cell = cells.Find(side); cellAt[cell].volume < cellAt[outside].volume) outside = cell;
    }

    Windings windings;
    if (facing == Facing::Outwards) {
        std::vector<std::uint32_t> outsides;
        for (const Piece& piece : pieces)
            if (piece.isClosed && piece.isCrowded) outsides.push_back(piece.outside);
        windings = FindWindings(cells, count, outsides);
        FillLargePockets(mesh, cells, windings);
    }

    InnerWalls walls;
    for (std::uint32_t t = 0; t < count; ++t) {
        const Piece& piece = pieces[pieceOf.find(t)];
        if (!piece.isClosed || !piece.isCrowded) continue;
        const auto isEmpty = [&](std::uint32_t side) {
            const std::uint32_t cell = cells.Find(side);
            if (const auto known = windings.find(cell); known != windings.end()) return known->second <= 0;
            return cell == piece.outside || !(cellAt[piece.outside].seesBack || cellAt[cell].seesBack);
        };
        if (isEmpty(FrontOf(t)) == isEmpty(BackOf(t)))
            walls.Within.push_back(t);
        else if (isEmpty(BackOf(t)))
            walls.InsideOut.push_back(t);
    }
    return walls;
}

bool SeparateTouchingSolids(GPolyhedron& mesh) {
    Mesh handle(&mesh, Data::Conversion::DontTakeOwnership());
    const Touches touches(handle);
    if (touches.vertices.empty()) return false;

    const Data::Surface::MeshEdit edit(mesh, Data::Surface::MeshEdit::Octree::Drop);
    std::map<std::pair<std::uint32_t, std::uint32_t>, MeshVertex*> copies;  // by vertex and set of corners
    std::map<std::uint32_t, std::uint32_t> keepers;                         // the set that keeps each vertex
    for (std::uint32_t i = 0; i < touches.corners.size(); ++i) {
        MeshVertex*& corner = mesh.Triangles[i / 3]->Vertex[i % 3];
        const std::uint32_t v = corner->TableIndex, set = touches.corners.find(i);
        if (!touches.vertices.contains(v) || keepers.try_emplace(v, set).first->second == set) continue;
        MeshVertex*& copy = copies[{v, set}];
        if (!copy) {
            auto made = std::make_unique<MeshVertex>(*corner);
            mesh.Vertices.RecordNewElm(made.get());
            copy = made.release();
        }
        corner = copy;
    }
    for (const auto& [a, b] : touches.neighbors) {
        mesh.Triangles[a.Owner]->Neighbor[a.Edge] = mesh.Triangles[b.Owner];
        mesh.Triangles[b.Owner]->Neighbor[b.Edge] = mesh.Triangles[a.Owner];
    }
    mesh.UpdateTriUsing();
    PartDoubleEdges(mesh, touches);
    handle.UpdateNormals();  // at such an edge they were means over both solids
    return true;
}

}  // namespace kyl::Algo::MeshHealing::Details

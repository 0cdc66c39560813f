// What of a mesh has an inside is found in this order:
// 1. Triangles that face opposite ways in one place cancel out. Where nothing else ends, one of the two stays.
// 2. The holes of what is left get caps, but for those of sheets. What cancelled out and lies within it parts
//    nothing, as the walls between solids that touch. Of all else that has two sides, one stays.
// 3. What still has a free edge is a sheet: it is eaten up from there, also where it stands on a solid.
// 4. Of the rest, which is closed, walls go that don't part it from the outside.
// 5. What is left is solid if as many triangles run one way through each edge as the other, and if it holds anything.
// 6. Solids face outwards. What faces inwards within another one is a cavity (FaceOutwards.cpp).
#include "kyl/algo/meshhealing/Solids_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <iterator>
#include <map>
#include <numeric>
#include <ranges>
#include <unordered_set>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/Caps_internal.h"
#include "kyl/algo/meshhealing/FaceOutwards_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/TouchingSolids_internal.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/boolean/arrangement/Meetings_internal.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/boolean/SliverTree_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/query/Pieces_internal.h"
#include "kyl/data/surface/repair/RemoveDuplicatedVertex.h"
#include "kyl/data/surface/repair/RepeatedTriangles_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/PlaceHash_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Collection::DisjointSets;
using Data::Primitive::CornersOf;
using Data::Surface::Details::AreApart;
using Data::Surface::Details::DoCrossDeeply;
using Data::Surface::Details::FindPieces;
using Data::Surface::Details::Nesting;
using Data::Surface::Details::Piece;
using Data::Surface::Details::SliverTree;
using Indices = std::vector<unsigned>;

namespace {

void LinkAnew(Mesh& mesh) {
    if (mesh.IsEmpty()) return;
    for (Triangle* const t : mesh.GetTriangles()) std::ranges::fill(t->Neighbor, nullptr);
    Reconstruction::BuildNeighborhood(mesh);
}

// With links of its own: the old ones may have led to what isn't in it.
Mesh LinkedPartOf(const Mesh& mesh, const Indices& triangles) {
    Mesh part = PartOf(mesh, triangles);
    LinkAnew(part);
    return part;
}

// As Mesh::AddMesh does.
void WeldSamePlaces(Mesh& mesh) {
    using Fusion::RemoveDuplicatedVertex;
    RemoveDuplicatedVertex::InOut inOut{mesh};
    if (RemoveDuplicatedVertex::Compute({.LimitAngle = Degree}, inOut) != RemoveDuplicatedVertex::ExitCode::Success)
        throw Exception::E_Exception("The vertices could not be merged.");
}

// ---- What has two sides

void Append(const Indices& more, Indices& triangles) { triangles.insert(triangles.end(), more.begin(), more.end()); }

struct Patch {
    std::uint64_t Border = 0;  // the sum of its edges, less those that run the other way: the inner ones cancel out
    double Volume = 0.0, Area = 0.0;
    std::uint32_t Count = 0;  // of its triangles
};

struct Key {
    std::uint64_t Border;
    unsigned Root;
    bool IsOdd;  // the patch runs along it the other way

    auto operator<=>(const Key&) const = default;
};

enum class Layer : char {
    Single,  // nothing there faces it, or one more faces as it does
    Front,   // has a back
    Spare,   // so has this one, but a single one lies there, too
    Back,
};

struct Places {
    std::vector<std::uint32_t> Of;  // for each triangle: the same number for all that lie in one place
    std::vector<Layer> Layers;      // for each triangle
};

// Two patches lie in one place when they have the same border and hold nothing between them, however they are cut.
// Those that face opposite ways cancel out: where one way has more, so many stay single.
Places FindPlaces(const Mesh& mesh, const EdgeTable& edges, double tolerance) {
    const auto count = std::uint32_t(mesh.GetTriangleCount());
    DisjointSets patchOf(count);
    constexpr double Folded = -0.999;  // as both sides of a sheet are at its rim
    const auto normalOf = [&](const EdgeTable::Side& side) { return mesh.GetTriangle(side.Owner).GetNormal(1); };
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() == 2 && Dot(normalOf(sides[0]), normalOf(sides[1])) > Folded)
            patchOf.unite_lock_free(sides[0].Owner, sides[1].Owner);
    });

    std::vector<Patch> patches(count);  // by the root
    edges.ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
        const std::uint64_t edge = Math::Algebra::PlaceHash({double(low), double(sides[0].High), 0.0});
        for (const EdgeTable::Side& side : sides) patches[patchOf.find(side.Owner)].Border += side.Rises ? edge : -edge;
    });
    const GPointDouble& origin = mesh.GetVertex(0).Position;
    for (const Triangle* const t : mesh.GetTriangles()) {
        Patch& patch = patches[patchOf.find(t->TableIndex)];
        patch.Volume += Dot(t->Corner(0) - origin, Cross(t->Corner(1) - origin, t->Corner(2) - origin)) / 6.0;
        patch.Area += t->GetArea();
        ++patch.Count;
    }
    const auto lieOnEachOther = [&](const Key& one, const Key& other) {  // the rest of a solid has this border, too
        const Patch &a = patches[one.Root], &b = patches[other.Root];
        const double between = one.IsOdd == other.IsOdd ? a.Volume - b.Volume : a.Volume + b.Volume;
        return a.Count + b.Count == 2 || std::abs(between) <= 0.5 * tolerance * (a.Area + b.Area);
    };
    std::vector<Key> sorted;
    for (std::uint32_t i = 0; i < count; ++i)
        if (const std::uint64_t border = patches[i].Border; border != 0)
            sorted.push_back({std::min(border, -border), i, border > -border});
    std::ranges::sort(sorted);

    Places places{std::vector<std::uint32_t>(count), std::vector<Layer>(count)};
    std::iota(places.Of.begin(), places.Of.end(), 0u);
    for (auto first = sorted.begin(), next = first; first != sorted.end(); first = next) {  // a place each
        const auto end = std::find_if(first, sorted.end(), [&](const Key& key) { return key.Border != first->Border; });
        next = std::stable_partition(first + 1, end,
                                     [&, one = *first](const Key& other) { return lieOnEachOther(one, other); });
        const auto odd = std::stable_partition(first, next, [](const Key& key) { return !key.IsOdd; });
        for (auto key = first; key != next; ++key) places.Of[key->Root] = first->Root;
        const auto pairs = std::min(odd - first, next - odd);
        const bool isAnyLeft = next - first > 2 * pairs;
        const auto most = odd - first > pairs ? first : odd;
        for (auto i = pairs; i-- > 0;) {
            const auto [front, back] = std::minmax(first[i].Root, odd[i].Root);
            places.Layers[front] = places.Layers[back] = Layer::Back;
            places.Layers[isAnyLeft ? most[i].Root : front] = isAnyLeft ? Layer::Spare : Layer::Front;
        }
    }
    for (std::uint32_t t = 0; t < count; ++t) {
        const std::uint32_t patch = patchOf.find(t);
        places.Of[t] = places.Of[patch];
        places.Layers[t] = places.Layers[patch];
    }
    return places;
}

// What has two sides, up to where it meets others.
struct Sheet {
    Piece BothSides;
    Indices Fronts;
    std::uint32_t OnClosed = 0;   // how often it ends on surfaces that go on there
    std::uint32_t OnBorders = 0;  // and on borders of others, which would be open without it

    bool MayBeWall() const { return OnClosed > 0 && OnClosed >= OnBorders; }  // between solids
};

struct Sides {
    Indices Single;
    std::vector<Sheet> Sheets;
    Indices WithoutWalls;  // the single ones, and the fronts of all sheets that can't be walls
};

Sides FindTwoSidedSheets(const Mesh& mesh, double tolerance) {
    const EdgeTable edges(mesh);
    const Places places = FindPlaces(mesh, edges, tolerance);
    const auto isSingle = [&](const EdgeTable::Side& side) { return places.Layers[side.Owner] == Layer::Single; };
    const auto placeOf = [&](const EdgeTable::Side& side) { return places.Of[side.Owner]; };
    const auto goesOn = [&](EdgeTable::Sides sides) {  // a sheet, from one place to the next
        const auto [first, last] = std::ranges::minmax(sides | std::views::transform(placeOf));
        return std::ranges::all_of(sides, [&, low = first, high = last](const EdgeTable::Side& side) {
            return !isSingle(side) && (placeOf(side) == low || placeOf(side) == high);
        });
    };
    DisjointSets sheetOf(mesh.GetTriangleCount());
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (!goesOn(sides)) return;
        for (const EdgeTable::Side& side : sides) sheetOf.unite_lock_free(placeOf(sides[0]), placeOf(side));
    });
    Sides found;
    std::map<std::uint32_t, std::size_t> numbers;  // of the sheets, by the root
    for (Triangle* const t : mesh.Convert().Triangles) {
        const Layer layer = places.Layers[t->TableIndex];
        if (layer == Layer::Single) {
            found.Single.push_back(t->TableIndex);
            continue;
        }
        const auto [known, isNew] = numbers.emplace(sheetOf.find(places.Of[t->TableIndex]), found.Sheets.size());
        if (isNew) found.Sheets.emplace_back();
        Sheet& sheet = found.Sheets[known->second];
        sheet.BothSides.Add(*t);
        if (layer != Layer::Back) sheet.Fronts.push_back(t->TableIndex);
    }
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (goesOn(sides)) return;
        const auto count = std::ranges::count_if(sides, isSingle);
        for (const EdgeTable::Side& side : sides) {
            if (isSingle(side)) continue;
            Sheet& sheet = found.Sheets[numbers.at(sheetOf.find(placeOf(side)))];
            ++(count > 0 && count % 2 == 0 ? sheet.OnClosed : sheet.OnBorders);
        }
    });
    found.WithoutWalls = found.Single;
    for (Sheet& sheet : found.Sheets)
        if (!sheet.MayBeWall())
            Append(sheet.Fronts, found.WithoutWalls);
        else if (places.Layers[sheet.Fronts[0]] == Layer::Spare)  // it closes nothing
            sheet.Fronts.clear();
    std::ranges::sort(found.WithoutWalls);
    return found;
}

// ---- What is closed

// The triangles that are left when those with a free edge go, until there are none.
Indices FindClosed(const Mesh& mesh) {
    struct Edge {
        std::uint32_t Count = 0, Owners = 0;  // of the triangles there: their indices, by exclusive or
    };
    std::vector<Edge> edges;
    std::vector<std::array<std::uint32_t, 3>> edgesOf(mesh.GetTriangleCount());
    std::vector<std::uint32_t> open;  // each edge where one triangle is left
    EdgeTable(mesh).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        Edge& edge = edges.emplace_back();
        for (const EdgeTable::Side& side : sides) {
            edgesOf[side.Owner][side.Edge] = std::uint32_t(edges.size() - 1);
            ++edge.Count;
            edge.Owners ^= side.Owner;
        }
        if (edge.Count == 1) open.push_back(std::uint32_t(edges.size() - 1));
    });
    std::vector<bool> isGone(edgesOf.size());
    while (!open.empty()) {
        const Edge edge = edges[open.back()];
        open.pop_back();
        if (edge.Count != 1) continue;
        isGone[edge.Owners] = true;
        for (const std::uint32_t i : edgesOf[edge.Owners]) {
            --edges[i].Count;
            edges[i].Owners ^= edge.Owners;
            if (edges[i].Count == 1) open.push_back(i);
        }
    }
    Indices closed;
    for (unsigned t = 0; t < isGone.size(); ++t)
        if (!isGone[t]) closed.push_back(t);
    return closed;
}

// Of a mesh without free edges, the walls: triangles that don't part the outside from what is closed. Only parts with
// an edge of three triangles, five and so on can have any.
std::vector<bool> FindWalls(const Mesh& mesh) {
    const EdgeTable edges(mesh);
    const auto count = std::uint32_t(mesh.GetTriangleCount());
    DisjointSets partOf(count);
    std::vector<std::uint32_t> atOddEdge;
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides) partOf.unite_lock_free(sides[0].Owner, side.Owner);
        if (sides.size() % 2 == 1) atOddEdge.push_back(sides[0].Owner);
    });
    std::vector<bool> isWall(count), isOdd(count);  // the latter by the parts' roots
    if (atOddEdge.empty()) return isWall;
    for (const std::uint32_t t : atOddEdge) isOdd[partOf.find(t)] = true;

    // Neighbours around an edge bound the same cell of space: triangle t with its front, 2 t, or its back, 2 t + 1.
    DisjointSets cellOf(2 * count);
    edges.ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
        if (!isOdd[partOf.find(sides[0].Owner)]) return;
        const std::vector<EdgeTable::Side> around = SortAround(mesh, low, sides);
        for (std::size_t i = 0; i < around.size(); ++i) {
            const EdgeTable::Side &side = around[i], &next = around[(i + 1) % around.size()];
            cellOf.unite_lock_free(2 * side.Owner + !side.Rises, 2 * next.Owner + next.Rises);
        }
    });
    std::vector<double> volumes(2 * count);  // by the cells' roots; below 0 for the outside
    for (std::uint32_t t = 0; t < count; ++t) {
        const Triangle& triangle = mesh.GetTriangle(t);
        const GPointDouble& origin = mesh.GetTriangle(partOf.find(t)).Corner(0);
        const double volume =
            Dot(triangle.Corner(0) - origin, Cross(triangle.Corner(1) - origin, triangle.Corner(2) - origin));
        volumes[cellOf.find(2 * t)] -= volume;
        volumes[cellOf.find(2 * t + 1)] += volume;
    }
    const auto isOutside = [&](std::uint32_t side) { return volumes[cellOf.find(side)] < 0.0; };
    for (std::uint32_t t = 0; t < count; ++t)
        isWall[t] = isOdd[partOf.find(t)] && isOutside(2 * t) == isOutside(2 * t + 1);
    return isWall;
}

double AreaOf(const Piece& piece) {
    double area = 0.0;
    for (const Triangle* const t : piece.Triangles) area += t->GetArea();
    return area;
}

// Which triangles of a mesh without free edges belong to solids: parts in which as many run one way through each edge
// as the other, and which hold anything. Solids that touch get vertices of their own, and maybe more triangles, so that
// each is a piece.
std::vector<bool> FindSolid(Mesh& mesh, double tolerance) {
    const EdgeTable edges(mesh);
    DisjointSets partOf(mesh.GetTriangleCount());
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides) partOf.unite_lock_free(sides[0].Owner, side.Owner);
    });
    std::vector<bool> isUneven(mesh.GetTriangleCount());  // by the root of the part
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (2 * std::ranges::count_if(sides, &EdgeTable::Side::Rises) != std::ssize(sides))
            isUneven[partOf.find(sides[0].Owner)] = true;
    });
    SeparateTouchingSolids(mesh.Convert());
    std::vector<bool> isSolid(mesh.GetTriangleCount());
    for (const Piece& piece : FindPieces(mesh)) {
        const bool holdsAnything = piece.IsClosed && std::abs(piece.Volume) > 0.5 * tolerance * AreaOf(piece);
        if (!holdsAnything || isUneven[partOf.find(piece.Triangles[0]->TableIndex)])
            continue;  // new triangles come last
        for (const Triangle* const t : piece.Triangles) isSolid[t->TableIndex] = true;
    }
    return isSolid;
}

constexpr short AllThatTurnsAlong = 0xFF;

// Turns those that face against most of their neighbours, as far as two triangles are alone at an edge. Whether
// there were any.
bool TurnOddOnes(Mesh& mesh) {
    for (Triangle* const t : mesh.GetTriangles()) std::ranges::fill(t->Neighbor, nullptr);
    EdgeTable(mesh).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() != 2) return;
        Triangle &a = mesh.GetTriangle(sides[0].Owner), &b = mesh.GetTriangle(sides[1].Owner);
        a.Neighbor[sides[0].Edge] = &b;
        b.Neighbor[sides[1].Edge] = &a;
    });
    const std::vector<bool> isTurned = Data::Surface::FindTurnedTriangles(mesh.Convert().Triangles);
    for (std::uint32_t t = 0; t < isTurned.size(); ++t)
        if (isTurned[t]) mesh.GetTriangle(t).Invert(AllThatTurnsAlong);
    return std::ranges::count(isTurned, true) > 0;
}

// Turns triangles over that leave all of their edges uneven, by two. Where solids touch, no links tell of them. Whether
// there were any.
bool TurnUnevenOnes(Mesh& mesh) {
    struct Use {
        std::uint32_t Edge = 0;
        int Way = 0;  // 1 or -1
    };
    std::vector<int> surplus;  // by edge: how many more triangles run one way than the other
    std::vector<std::array<Use, 3>> usesOf(mesh.GetTriangleCount());
    EdgeTable(mesh).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        const auto edge = std::uint32_t(surplus.size());
        surplus.push_back(0);
        for (const EdgeTable::Side& side : sides) {
            usesOf[side.Owner][side.Edge] = {edge, side.Rises ? 1 : -1};
            surplus[edge] += side.Rises ? 1 : -1;
        }
    });
    bool wereThereAny = false;
    for (std::uint32_t t = 0; t < usesOf.size(); ++t) {
        const auto isUneven = [&](const Use& use) { return surplus[use.Edge] == 2 * use.Way; };
        if (!std::ranges::all_of(usesOf[t], isUneven)) continue;
        for (const Use& use : usesOf[t]) surplus[use.Edge] = 0;
        mesh.GetTriangle(t).Invert(AllThatTurnsAlong);
        wereThereAny = true;
    }
    return wereThereAny;
}

struct Divided {
    Mesh Solids;
    Indices Walls, Others;  // the former end on solids all around
};

Divided Divide(const Mesh& mesh, double tolerance, const Thermometer* onlyForStop) {
    std::vector<bool> isOther(mesh.GetTriangleCount(), true);
    Divided found;
    if (const Indices closed = FindClosed(mesh); !closed.empty()) {
        Mesh part = LinkedPartOf(mesh, closed);
        ThrowIfStopped(onlyForStop);
        const std::vector<bool> isWall = FindWalls(part);
        Indices outer, solid;
        for (unsigned i = 0; i < closed.size(); ++i) (isWall[i] ? found.Walls : outer).push_back(closed[i]);
        if (!found.Walls.empty()) part = LinkedPartOf(mesh, outer);
        TurnOddOnes(part);
        ThrowIfStopped(onlyForStop);
        const std::vector<bool> isSolid = FindSolid(part, tolerance);
        ThrowIfStopped(onlyForStop);
        for (unsigned i = 0; i < isSolid.size(); ++i) {
            if (!isSolid[i]) continue;
            solid.push_back(i);
            if (i < outer.size()) isOther[outer[i]] = false;
        }
        found.Solids = LinkedPartOf(part, solid);
    }
    for (const unsigned t : found.Walls) isOther[t] = false;
    for (unsigned t = 0; t < isOther.size(); ++t)
        if (isOther[t]) found.Others.push_back(t);
    return found;
}

SliverTree TreeOf(const Mesh& mesh, double margin) {
    std::vector<std::uint32_t> triangles(mesh.GetTriangleCount());
    std::iota(triangles.begin(), triangles.end(), 0u);
    return {triangles, [&](std::uint32_t t) { return CornersOf(mesh.GetTriangle(t)); }, margin};
}

// Of the solid that each sheet lies in: 0 without any, and below 0 when it faces inwards.
std::vector<double> FindVolumesAround(const std::vector<Sheet>& sheets, const Mesh& mesh, double tolerance) {
    if (sheets.empty()) return {};
    Mesh solids = mesh.Clone();
    TurnOddOnes(solids);
    SeparateTouchingSolids(solids.Convert());
    std::vector<Piece> pieces = FindPieces(solids);
    const auto solidCount = std::uint32_t(pieces.size());
    for (const Sheet& sheet : sheets) pieces.push_back(sheet.BothSides);
    const Nesting nesting(pieces);
    std::vector<double> volumes;
    for (std::uint32_t i = solidCount; i < pieces.size(); ++i) {
        const auto around = nesting.FindAround(
            i, [=](std::uint32_t other) { return other < solidCount; }, tolerance);
        volumes.push_back(around ? pieces[*around].Volume : 0.0);
    }
    return volumes;
}

// Nobody looks through a hole with three edges.
Mesh WithMissingTriangles(const Mesh& mesh) {
    using namespace Reconstruction;
    if (mesh.IsClosed()) return mesh;
    Mesh whole = mesh.Clone();
    for (MeshHole& hole : MeshHole::AllOf(whole))
        if (hole.Size() == 3) FillHole::Compute({.MayFold = true}, {&whole, &hole});
    return whole;
}

}  // namespace

Mesh WithOneSide(const Mesh& mesh, double tolerance) {
    Mesh even = mesh.Clone();
    const Mesh& source = TurnUnevenOnes(even) ? even : mesh;
    const Sides sides = FindTwoSidedSheets(source, tolerance);
    if (sides.WithoutWalls.size() == sides.Single.size()) return source;
    const std::vector<double> volumes = FindVolumesAround(sides.Sheets, PartOf(source, sides.WithoutWalls), tolerance);
    Indices kept = sides.Single;
    for (std::size_t i = 0; i < volumes.size(); ++i) {
        const Sheet& sheet = sides.Sheets[i];
        if (sheet.MayBeWall())
            for (const Triangle* const t : sheet.BothSides.Triangles) kept.push_back(t->TableIndex);
        else if (sheet.OnBorders > 0 || volumes[i] <= 0.0)
            Append(sheet.Fronts, kept);
    }
    std::ranges::sort(kept);
    return LinkedPartOf(source, kept);
}

SolidsAndSheets TellApart(const Mesh& mesh, double tolerance, Thermometer* progress) {
    General::ThermProgress steps(progress, 6.0);
    const auto advance = [&](double count) { steps.Progress(count, ProgressMode::Increment); };
    const Mesh single = WithOneSide(mesh, tolerance);
    advance(1.0);
    Mesh once = single.Clone();
    Data::Surface::Details::RemoveRepeatedTriangles(once.Convert());
    bool isContradictory = Data::Surface::HasLinkRunningOneWay(once.Convert()) || &single.Convert() != &mesh.Convert();

    const Sides sides = FindTwoSidedSheets(once, tolerance);
    advance(1.0);
    Mesh capped = PartOf(once, sides.WithoutWalls);
    TurnUnevenOnes(capped);  // as they show without the walls
    LinkAnew(capped);
    const Mesh caps = AddCaps(capped, progress);
    const std::vector<double> volumes = FindVolumesAround(sides.Sheets, capped, tolerance);
    advance(1.0);
    Indices own = sides.WithoutWalls;
    for (std::size_t i = 0; i < volumes.size(); ++i)
        if (const Sheet& sheet = sides.Sheets[i]; sheet.MayBeWall() && volumes[i] == 0.0) Append(sheet.Fronts, own);
    isContradictory |= own.size() > sides.WithoutWalls.size();
    std::ranges::sort(own);
    Mesh all = PartOf(once, own);
    if (!caps.IsEmpty()) WeldSamePlaces(all);  // as adding the caps does: the count must stay
    const std::uint32_t ownCount = all.GetTriangleCount();
    if (!caps.IsEmpty()) all.AddMesh(caps, false, nullptr);

    const auto [solids, walls, others] = Divide(all, tolerance, progress);
    advance(2.0);
    const auto withoutCaps = [&](Indices triangles) {
        std::erase_if(triangles, [&](unsigned t) { return t >= ownCount; });
        return LinkedPartOf(all, triangles);
    };
    SolidsAndSheets found{solids, withoutCaps(others), !caps.IsEmpty()};
    if (!walls.empty()) found.Sheets.AddMesh(withoutCaps(walls), false, nullptr);
    if (found.Solids.IsEmpty()) return found;
    if (TurnOutwards(found.Solids, tolerance, progress) && !isContradictory) {
        Mesh whole = mesh.Clone();
        found.WereInsideOut = !TurnOddOnes(whole);  // with the walls, which may have held others the right way round
    }
    return found;
}

Mesh FindSwallowed(const Mesh& solids, const Mesh& outside, double tolerance) {
    std::vector<Piece> pieces = FindPieces(outside);
    const std::size_t outerCount = pieces.size();
    std::ranges::move(FindPieces(solids), std::back_inserter(pieces));
    const Nesting nesting(pieces);
    const SliverTree tree = TreeOf(outside, tolerance);
    const auto touchesOutside = [&](const Triangle* t) {
        bool isFound = false;
        tree.ForEach(SliverTree::Wanted::Near, CornersOf(*t), [&](std::uint32_t wall) {
            isFound = !AreApart(CornersOf(*t), CornersOf(outside.GetTriangle(wall)), tolerance);
            return !isFound;
        });
        return isFound;
    };
    Indices swallowed;
    for (std::uint32_t i = std::uint32_t(outerCount); i < pieces.size(); ++i)
        if (std::ranges::none_of(pieces[i].Triangles, touchesOutside) &&
            nesting.FindAround(i, [=](std::uint32_t other) { return other < outerCount; }))
            for (const Triangle* const t : pieces[i].Triangles) swallowed.push_back(t->TableIndex);
    std::ranges::sort(swallowed);
    return LinkedPartOf(solids, swallowed);
}

Mesh WithoutHidden(const Mesh& sheets, const Mesh& healed, double tolerance) {
    const Mesh solids = WithMissingTriangles(healed);
    std::unordered_set<std::uint64_t> places;
    for (const MeshVertex* const v : solids.GetVertices()) places.insert(Math::Algebra::PlaceHash(v->Position));
    const auto standsOnSolid = [&](const Triangle* t) {
        return std::ranges::count_if(t->Vertex, [&](const MeshVertex* v) {
                   return places.contains(Math::Algebra::PlaceHash(v->Position));
               }) >= 2;
    };
    std::vector<Piece> pieces = FindPieces(solids);
    const std::size_t solidCount = pieces.size();
    std::ranges::move(FindPieces(sheets), std::back_inserter(pieces));
    const Nesting nesting(pieces);
    const auto isOfSolid = [=](std::uint32_t i) { return i < solidCount; };
    const SliverTree tree = TreeOf(solids, tolerance);
    const auto runsThroughWall = [&](const Triangle* t) {
        bool isFound = false;
        tree.ForEach(SliverTree::Wanted::Through, CornersOf(*t), [&](std::uint32_t wall) {
            isFound = DoCrossDeeply(CornersOf(*t), CornersOf(solids.GetTriangle(wall)), tolerance);
            return !isFound;
        });
        return isFound;
    };
    Indices seen, fins;
    double areaOfFins = 0.0;
    for (std::uint32_t i = std::uint32_t(solidCount); i < pieces.size(); ++i) {
        const auto around = nesting.FindAround(i, isOfSolid);
        if (around && pieces[*around].Volume > 0.0 && std::ranges::none_of(pieces[i].Triangles, runsThroughWall))
            continue;
        const bool isFin = std::ranges::any_of(pieces[i].Triangles, standsOnSolid);
        for (const Triangle* const t : pieces[i].Triangles) (isFin ? fins : seen).push_back(t->TableIndex);
        if (isFin) areaOfFins += AreaOf(pieces[i]);
    }
    constexpr double MostCrumbs = 1e-3;  // of the area: more may be the leaves of a tree, or a plane's thin wings
    if (areaOfFins > MostCrumbs * solids.ComputeSurface()) seen.insert(seen.end(), fins.begin(), fins.end());
    std::ranges::sort(seen);
    return seen.size() == sheets.GetTriangleCount() ? sheets : LinkedPartOf(sheets, seen);
}

}  // namespace kyl::Algo::MeshHealing::Details

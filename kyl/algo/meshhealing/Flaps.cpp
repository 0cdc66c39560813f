/*
 * Finds triangles that lie in a mesh twice, once for each side, and recuts doubled polygons so
 * that their triangles match. FindPaired compares triangles by their corners; FindFlaps and
 * IsTwoSided count at the edges how these pairs meet the other triangles. CutDoublesAlike gathers
 * triangles into patches, matches patches with the same corners and outline, and builds the mesh
 * anew with one cut for both; IsTwoSided runs it on a copy first. Corners are compared by their
 * index, not their position, so double vertices must have been merged before.
 */
#include "kyl/algo/meshhealing/Flaps_internal.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <map>
#include <set>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Primitive::NextCorner;

namespace {

// Triangles that hang together by edges which no others use, and don't turn sharply there: those of one polygon, or all
// of a larger surface.
struct Patch {
    // Ascending, as FindPatches adds them in the order of the mesh.
    std::vector<std::uint32_t> Triangles;
    double Bend = 0.0;  // the sine of the largest angle between two neighbours
};

// Those of two triangles or more.
std::vector<Patch> FindPatches(const Mesh& mesh) {
    Collection::DisjointSets patchOf(mesh.GetTriangleCount());
    std::vector<double> bends(mesh.GetTriangleCount());
    EdgeTable(mesh).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        // Neighbours that are oriented alike run along their edge in opposite directions. Where a
        // polygon lies there twice with the same cut, four triangles meet at its diagonal, so it
        // isn't joined here and needs no new cut either.
        if (sides.size() != 2 || sides[0].Rises == sides[1].Rises) return;
        const GVector3 a = mesh.GetTriangle(sides[0].Owner).GetNormal(0).Normalized(),
                       b = mesh.GetTriangle(sides[1].Owner).GetNormal(0).Normalized();
        // At the rim of a sheet its two sides meet in one edge. Their normals are opposite, and
        // this keeps the sides in separate patches.
        if (Dot(a, b) <= 0.0) return;
        patchOf.unite_lock_free(sides[0].Owner, sides[1].Owner);
        // Below a right angle the sine grows with the angle, so the largest sine belongs to the
        // sharpest bend. It is noted at one triangle only; the loop below takes the maximum over
        // the patch.
        bends[sides[0].Owner] = std::max(bends[sides[0].Owner], Cross(a, b).Length());
    });
    std::vector<Patch> patches;
    std::vector<std::uint32_t> numbers(mesh.GetTriangleCount());  // from 1, by the root
    for (std::uint32_t t = 0; t < numbers.size(); ++t) {
        // 0 means that this root has no patch yet.
        std::uint32_t& number = numbers[patchOf.find(t)];
        if (number == 0) {
            patches.emplace_back();
            number = std::uint32_t(patches.size());
        }
        patches[number - 1].Triangles.push_back(t);
        patches[number - 1].Bend = std::max(patches[number - 1].Bend, bends[t]);
    }
    // A single triangle can be cut in one way only.
    std::erase_if(patches, [](const Patch& patch) { return patch.Triangles.size() < 2; });
    return patches;
}

// Sorted and without repeats, so that two patches can be compared with a plain !=.
std::vector<std::uint32_t> CornersOf(const Mesh& mesh, const Patch& patch) {
    std::vector<std::uint32_t> corners;
    for (const std::uint32_t t : patch.Triangles)
        for (const MeshVertex* const v : mesh.GetTriangle(t).Vertex) corners.push_back(v->TableIndex);
    std::ranges::sort(corners);
    corners.erase(std::unique(corners.begin(), corners.end()), corners.end());
    return corners;
}

// The edges that only one of its triangles has.
std::set<std::pair<std::uint32_t, std::uint32_t>> OutlineOf(const Mesh& mesh, const Patch& patch) {
    std::set<std::pair<std::uint32_t, std::uint32_t>> outline;
    for (const std::uint32_t t : patch.Triangles)
        for (int k = 0; k < 3; ++k) {
            const auto& corners = mesh.GetTriangle(t).Vertex;
            // The lower index comes first, so that both directions give the same edge.
            const std::pair edge = std::minmax({corners[k]->TableIndex, corners[NextCorner(k)]->TableIndex});
            // An edge that comes a second time is taken out again. The square 0, 1, 2, 3 cut into
            // (0, 1, 2) and (0, 2, 3) loses {0, 2} and keeps its four sides; cut along {1, 3}, it
            // gives the same outline.
            if (!outline.insert(edge).second) outline.erase(edge);
        }
    return outline;
}

// CutDoublesAlike needs only the sign of the dot product of two such sums, to tell whether two
// patches face opposite ways.
GVector3 FacingOf(const Mesh& mesh, const Patch& patch) {
    GVector3 sum;
    for (const std::uint32_t t : patch.Triangles) sum += mesh.GetTriangle(t).GetNormal(0);
    return sum;
}

// Two patches with the same corners and outline.
struct Match {
    // These point into the vector given to FindMatches, which must outlive the matches and stay
    // unchanged.
    const Patch *First, *Second;
    // The lowest corner of both, by which CutDoublesAlike finds their sheet.
    std::uint32_t Corner;
    double Bend;
};

// The key is cheap and sorts out nearly all candidates before corners and outlines are compared in
// full. Equal size is also a must for CutDoublesAlike, which replaces triangles one for one.
std::vector<Match> FindMatches(const Mesh& mesh, const std::vector<Patch>& patches) {
    // By their size, and their lowest and highest corner.
    std::map<std::tuple<std::size_t, std::uint32_t, std::uint32_t>, std::vector<const Patch*>> alike;
    for (const Patch& patch : patches) {
        std::uint32_t lowest = mesh.GetVertexCount(), highest = 0;
        for (const std::uint32_t t : patch.Triangles)
            for (const MeshVertex* const v : mesh.GetTriangle(t).Vertex) {
                lowest = std::min(lowest, v->TableIndex);
                highest = std::max(highest, v->TableIndex);
            }
        alike[{patch.Triangles.size(), lowest, highest}].push_back(&patch);
    }
    std::vector<Match> matches;
    for (const auto& [key, group] : alike)
        for (std::size_t i = 1; i < group.size(); ++i)
            for (std::size_t j = 0; j < i; ++j) {
                const Patch &first = *group[j], &second = *group[i];
                if (CornersOf(mesh, first) != CornersOf(mesh, second) ||
                    OutlineOf(mesh, first) != OutlineOf(mesh, second))
                    continue;
                matches.push_back({&first, &second, std::get<1>(key), std::max(first.Bend, second.Bend)});
                // Candidates are tried from the first on, so a third patch of the same kind is
                // matched with the first one, too. Thus each patch is Second at most once, and a
                // First is never the Second of another match.
                break;
            }
    return matches;
}

// What FindFlaps gathers for paired triangles that hang together by edges, stored at the index of
// their root.
struct Region {
    double Area = 0.0;
    bool StandsOnSurface = false, IsRooted = false;  // where it meets two other triangles, or any other number
};

}  // namespace

std::vector<bool> FindPaired(const Mesh& mesh) {
    struct Key {
        std::array<std::uint32_t, 3> Corners;  // ascending
        std::uint32_t Index;
        bool IsReversed;
    };
    std::vector<Key> keys;
    keys.reserve(mesh.GetTriangleCount());
    for (const Triangle* const t : mesh.GetTriangles()) {
        Key key{{t->Vertex[0]->TableIndex, t->Vertex[1]->TableIndex, t->Vertex[2]->TableIndex}, t->TableIndex, false};
        // Turning the three around keeps the way they face, so the order of the last two tells it:
        // (5, 2, 7) becomes (2, 7, 5) and is reversed, (2, 5, 7) is not. Both end up with the
        // corners 2, 5, 7.
        std::ranges::rotate(key.Corners, std::ranges::min_element(key.Corners));
        key.IsReversed = key.Corners[1] > key.Corners[2];
        if (key.IsReversed) std::swap(key.Corners[1], key.Corners[2]);
        keys.push_back(key);
    }
    std::ranges::stable_sort(keys, {}, &Key::Corners);
    std::vector<bool> isPaired(keys.size());
    for (std::size_t i = 0, end = 0; i < keys.size(); i = end) {
        while (end < keys.size() && keys[end].Corners == keys[i].Corners) ++end;
        // Three copies don't count, nor do two that face the same way.
        if (end - i == 2 && keys[i].IsReversed != keys[i + 1].IsReversed)
            isPaired[keys[i].Index] = isPaired[keys[i + 1].Index] = true;
    }
    return isPaired;
}

bool IsTwoSided(const Mesh& mesh) {
    Mesh alike = mesh;  // gets another mesh, if any
    CutDoublesAlike(alike);
    const std::vector<bool> isPaired = FindPaired(alike);
    // Exactly half isn't enough, and an empty mesh ends here, too.
    if (2 * std::ranges::count(isPaired, true) <= alike.GetTriangleCount()) return false;
    // Without the walls between solids, the others still enclose them. Without sheets, nothing or a border is left.
    std::size_t closed = 0, open = 0;
    EdgeTable(alike).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        std::size_t others = 0;
        for (const EdgeTable::Side& side : sides) others += !isPaired[side.Owner];
        const bool isRimOfSheet = others == 0 && sides.size() == 2;  // nothing but its two sides meets there
        if (isRimOfSheet) ++open;
        // An even number of others can go on without the pairs, as where two cubes have a wall in
        // common: one triangle of each is left at its rim. An odd number leaves a border.
        if (others > 0 && others < sides.size()) ++(others % 2 == 0 ? closed : open);
    });
    // A tie counts as two-sided. A closed surface with each triangle doubled has four sides at
    // each edge and no others, so both counts stay 0.
    return closed <= open;
}

std::vector<unsigned> FindFlaps(const Mesh& mesh) {
    constexpr double LargestCrumb = 1e-3;  // of the area: thin wings may be modelled in the same way
    const std::vector<bool> isPaired = FindPaired(mesh);
    if (std::ranges::find(isPaired, true) == isPaired.end()) return {};

    const EdgeTable edges(mesh);
    Collection::DisjointSets regionOf(mesh.GetTriangleCount());
    const auto forEachEdgeOfPairs = [&](const auto& visit) {
        edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
            const auto first = std::ranges::find_if(sides, [&](const auto& side) { return isPaired[side.Owner]; });
            if (first != sides.end()) visit(first->Owner, sides);
        });
    };
    // All unions must be done before the next pass, since the root of a region may change with
    // each of them.
    forEachEdgeOfPairs([&](std::uint32_t first, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides)
            if (isPaired[side.Owner]) regionOf.unite_lock_free(first, side.Owner);
    });
    std::vector<Region> regions(isPaired.size());
    forEachEdgeOfPairs([&](std::uint32_t first, EdgeTable::Sides sides) {
        const auto others = std::ranges::count_if(sides, [&](const auto& side) { return !isPaired[side.Owner]; });
        Region& region = regions[regionOf.find(first)];
        // Edges without others, as at the free rim of a flap, say nothing. A single edge with one
        // other triangle, or three, is enough to keep the whole region.
        region.StandsOnSurface |= others == 2;
        region.IsRooted |= others != 0 && others != 2;
    });
    for (const Triangle* const t : mesh.GetTriangles())
        if (isPaired[t->TableIndex]) regions[regionOf.find(t->TableIndex)].Area += t->GetArea();

    // The area of a region counts both its sides. In a mesh of area 1000 the limit is 1, so a flap
    // with 0.4 on each side may go, and one with 0.6 stays.
    const double largest = LargestCrumb * mesh.ComputeSurface();
    std::vector<unsigned> flaps;
    for (std::uint32_t t = 0; t < isPaired.size(); ++t) {
        const Region& region = regions[regionOf.find(t)];
        if (isPaired[t] && region.StandsOnSurface && !region.IsRooted && region.Area <= largest) flaps.push_back(t);
    }
    return CrumbsOrNone(mesh, flaps);
}

void CutDoublesAlike(Mesh& mesh) {
    const std::vector<Patch> patches = FindPatches(mesh);
    const std::vector<Match> matches = FindMatches(mesh, patches);
    if (matches.empty()) return;
    struct Sheet {
        std::size_t Count = 0;
        double Bend = 0.0;
    };
    // Over vertices, not triangles: matches with a corner in common fall into one sheet, even if
    // they have no edge in common.
    Collection::DisjointSets sheetOf(mesh.GetVertexCount());
    for (const Match& match : matches)
        for (const std::uint32_t v : CornersOf(mesh, *match.Second)) sheetOf.unite_lock_free(match.Corner, v);
    std::unordered_map<std::uint32_t, Sheet> sheets;
    for (const Match& match : matches) {
        Sheet& sheet = sheets[sheetOf.find(match.Corner)];
        ++sheet.Count;
        sheet.Bend = std::max(sheet.Bend, match.Bend);
    }

    // For each triangle of the new mesh, the old one whose corners it takes; at first, itself.
    std::vector<const Triangle*> origins(mesh.GetTriangles().begin(), mesh.GetTriangles().end());
    std::vector<bool> isTurned(origins.size());
    bool isAnyCut = false;
    for (const Match& match : matches) {
        constexpr double MostOfOne = 1e-3, MostOfMany = 0.3;  // a single one may be a thin solid
        const Sheet& sheet = sheets[sheetOf.find(match.Corner)];
        // One bend that is too large keeps the whole sheet as it is. 0.3 is the sine of about 17
        // degrees: a bend of 0.2 passes if the sheet has two matches, but not with one.
        if (sheet.Bend > (sheet.Count > 1 ? MostOfMany : MostOfOne)) continue;
        isAnyCut = true;
        const bool faceOppositeWays = Dot(FacingOf(mesh, *match.First), FacingOf(mesh, *match.Second)) < 0.0;
        for (std::size_t i = 0; i < match.Second->Triangles.size(); ++i) {
            // Which triangle replaces which doesn't matter, since the whole patch is replaced.
            // Both have the same number, by the key in FindMatches.
            origins[match.Second->Triangles[i]] = &mesh.GetTriangle(match.First->Triangles[i]);
            isTurned[match.Second->Triangles[i]] = faceOppositeWays;
        }
    }
    if (!isAnyCut) return;
    // All vertices in their order, so that the old indices of the corners still hold.
    std::vector<GPointDouble> points;
    for (const MeshVertex* const v : mesh.GetVertices()) points.push_back(v->Position);
    std::vector<unsigned> corners;
    // Swapping two corners turns a triangle over, so that the second patch still faces its own way
    // with the cut of the first.
    for (std::size_t t = 0; t < origins.size(); ++t)
        for (const int k : isTurned[t] ? std::array{0, 2, 1} : std::array{0, 1, 2})
            corners.push_back(origins[t]->Vertex[k]->TableIndex);
    auto [changed, code] = Reconstruction::CreateMesh::Compute({points, corners});
    if (code != Reconstruction::CreateMesh::ExitCode::Success) return;
    // This has to come before the assignment, as origins points to triangles of the old mesh.
    if (Data::Surface::HasCarriedData(mesh.Convert())) Data::Surface::CarryOver(origins, changed.Convert());
    mesh = changed;
}

}  // namespace kyl::Algo::MeshHealing::Details

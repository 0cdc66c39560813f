// A sheet ends where more than two triangles share an edge. When a fin goes, the sheet below it may turn out to be one,
// too. So they are peeled off in rounds, the smallest first, as each leaves the others more to stand on.
#include "kyl/algo/meshhealing/Fins_internal.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <numeric>
#include <set>
#include <utility>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

namespace {

struct Sheet {
    double Area = 0.0;
    std::vector<std::uint32_t> Edges = {};  // by their places in the list of those that end a sheet
    bool IsGone = false, Stays = false;
};

// How many triangles each sheet has at an edge.
using Sides = std::map<std::uint32_t, int>;

int CountSides(const Sides& edge) {
    return std::accumulate(edge.begin(), edge.end(), 0, [](int sum, const auto& side) { return sum + side.second; });
}

bool IsFin(std::uint32_t sheet, const Sheet& of, const std::vector<Sides>& edges) {
    bool isFree = false;
    for (const std::uint32_t e : of.Edges) {
        const int own = edges[e].at(sheet);
        int others = 0;  // more than one are as good as many: thousands may meet there
        for (auto side = edges[e].begin(); side != edges[e].end() && others < 2; ++side)
            if (side->first != sheet) others += side->second;
        if (own + others == 1)
            isFree = true;
        else if (others == 1 || (own > 1 && others > 0))
            return false;  // it goes on there
    }
    return isFree;
}

// Where surfaces run through each other, four sheets meet in each edge. One that ends soon looks like a fin, but
// without it the sheet beyond would end there, too. So what leaves an odd number of an even one comes back, and stays.
void PutBackHalves(std::map<std::uint32_t, Sheet>& sheets, std::vector<Sides>& edges,
                   const std::vector<Sides>& formerEdges) {
    for (bool goesOn = true; goesOn;) {
        goesOn = false;
        for (std::size_t e = 0; e < edges.size(); ++e) {
            const int former = CountSides(formerEdges[e]), left = CountSides(edges[e]);
            if (former % 2 != 0 || left % 2 == 0 || left == 1) continue;
            goesOn = true;
            for (const auto& [index, count] : formerEdges[e]) {
                Sheet& sheet = sheets[index];
                if (!std::exchange(sheet.IsGone, false)) continue;
                sheet.Stays = true;
                for (const std::uint32_t own : sheet.Edges) edges[own][index] = formerEdges[own].at(index);
            }
        }
    }
}

// The sheets by the roots of their triangles.
std::map<std::uint32_t, Sheet> FindSheets(const Mesh& mesh, const EdgeTable& table,
                                          const Collection::DisjointSets& sheetOf, std::vector<Sides>& edges) {
    std::map<std::uint32_t, Sheet> sheets;
    for (const Triangle* const t : mesh.GetTriangles()) sheets[sheetOf.find(t->TableIndex)].Area += t->GetArea();
    table.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() == 2) return;
        Sides& counts = edges.emplace_back();
        for (const EdgeTable::Side& side : sides) ++counts[sheetOf.find(side.Owner)];
        for (const auto& [sheet, count] : counts) sheets[sheet].Edges.push_back(std::uint32_t(edges.size() - 1));
    });
    return sheets;
}

// Marks the fins among the sheets of at most that area, and tells whether there were any.
bool PeelOff(std::map<std::uint32_t, Sheet>& sheets, std::vector<Sides>& edges, double mostArea) {
    std::set<std::pair<double, std::uint32_t>> fins;  // by area
    const auto judge = [&](std::uint32_t index) {
        const Sheet& sheet = sheets.at(index);
        if (!sheet.IsGone && !sheet.Stays && sheet.Area <= mostArea && IsFin(index, sheet, edges))
            fins.emplace(sheet.Area, index);
        else
            fins.erase({sheet.Area, index});
    };
    for (const auto& entry : sheets) judge(entry.first);
    const bool isAny = !fins.empty();
    while (!fins.empty()) {
        const std::uint32_t index = fins.begin()->second;
        fins.erase(fins.begin());
        Sheet& gone = sheets.at(index);
        gone.IsGone = true;
        std::set<std::uint32_t> around;  // only their verdicts may change
        for (const std::uint32_t e : gone.Edges) {
            edges[e].erase(index);
            for (const auto& side : edges[e]) around.insert(side.first);
        }
        for (const std::uint32_t sheet : around) judge(sheet);
    }
    return isAny;
}

}  // namespace

std::vector<unsigned> FindFins(const Mesh& mesh) {
    constexpr double LargestCrumb = 1e-3;  // of the area
    const EdgeTable table(mesh);
    const FaultyEdges faults(mesh);
    if (faults.NonManifold == 0 || faults.Free == 0) return {};
    Collection::DisjointSets sheetOf(mesh.GetTriangleCount());
    table.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() == 2) sheetOf.unite_lock_free(sides[0].Owner, sides[1].Owner);
    });
    std::vector<Sides> edges;
    std::map<std::uint32_t, Sheet> sheets = FindSheets(mesh, table, sheetOf, edges);
    const std::vector<Sides> formerEdges = edges;
    const auto listGone = [&] {
        PutBackHalves(sheets, edges, formerEdges);
        std::vector<unsigned> triangles;
        for (std::uint32_t t = 0; t < mesh.GetTriangleCount(); ++t)
            if (sheets[sheetOf.find(t)].IsGone) triangles.push_back(t);
        return triangles;
    };

    const double area = mesh.ComputeSurface();
    PeelOff(sheets, edges, LargestCrumb * area);
    const std::vector<unsigned> crumbs = listGone();
    if (PeelOff(sheets, edges, area))
        if (const std::vector<unsigned> all = listGone(); !AreMissed(mesh, all, LargestCrumb * area)) return all;
    return CrumbsOrNone(mesh, crumbs);
}

}  // namespace kyl::Algo::MeshHealing::Details

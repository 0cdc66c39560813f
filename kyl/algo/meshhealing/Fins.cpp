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
#include "kyl/data/surface/repair/InSight_internal.h"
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

class Sheets {
public:
    explicit Sheets(const Mesh& mesh) : m_Mesh(mesh), m_SheetOf(mesh.GetTriangleCount()) {
        const EdgeTable table(mesh);
        table.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
            if (sides.size() == 2) m_SheetOf.unite_lock_free(sides[0].Owner, sides[1].Owner);
        });
        for (const Triangle* const t : mesh.GetTriangles()) m_Sheets[Find(t->TableIndex)].Area += t->GetArea();
        table.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
            if (sides.size() == 2) return;
            Sides& counts = m_Edges.emplace_back();
            for (const EdgeTable::Side& side : sides) ++counts[Find(side.Owner)];
            for (const auto& [sheet, count] : counts)
                m_Sheets[sheet].Edges.push_back(std::uint32_t(m_Edges.size() - 1));
        });
        m_FormerEdges = m_Edges;
    }

    double AreaOf(std::uint32_t sheet) const { return m_Sheets.at(sheet).Area; }

    bool IsFin(std::uint32_t sheet) const {
        bool isFree = false;
        for (const std::uint32_t e : m_Sheets.at(sheet).Edges) {
            const int own = m_Edges[e].at(sheet);
            int others = 0;  // more than one are as good as many: thousands may meet there
            for (auto side = m_Edges[e].begin(); side != m_Edges[e].end() && others < 2; ++side)
                if (side->first != sheet) others += side->second;
            if (own + others == 1)
                isFree = true;
            else if (others == 1 || (own > 1 && others > 0))
                return false;  // it goes on there
        }
        return isFree;
    }
    // Whether it ends on others all around, which go on without it.
    bool IsWall(std::uint32_t sheet) const {
        const std::vector<std::uint32_t>& edges = m_Sheets.at(sheet).Edges;
        return !edges.empty() && std::ranges::all_of(edges, [&](std::uint32_t e) {
            return m_Edges[e].at(sheet) == 1 && CountSides(m_Edges[e]) > 2;
        });
    }

    std::map<std::uint32_t, std::vector<const Triangle*>> FindWalls() const {
        std::map<std::uint32_t, std::vector<const Triangle*>> walls;
        for (const auto& entry : m_Sheets)
            if (IsWall(entry.first)) walls[entry.first];
        for (const Triangle* const t : m_Mesh.GetTriangles())
            if (const auto wall = walls.find(Find(t->TableIndex)); wall != walls.end()) wall->second.push_back(t);
        return walls;
    }

    // Takes those away that pass a test, and tells whether there were any.
    template <class Test>
    bool PeelOff(const Test& mayGo) {
        std::set<std::pair<double, std::uint32_t>> leaving;  // by area
        const auto judge = [&](std::uint32_t index) {
            const Sheet& sheet = m_Sheets.at(index);
            if (!sheet.IsGone && !sheet.Stays && mayGo(index))
                leaving.emplace(sheet.Area, index);
            else
                leaving.erase({sheet.Area, index});
        };
        for (const auto& entry : m_Sheets) judge(entry.first);
        const bool isAny = !leaving.empty();
        while (!leaving.empty()) {
            const std::uint32_t index = leaving.begin()->second;
            leaving.erase(leaving.begin());
            Sheet& gone = m_Sheets.at(index);
            gone.IsGone = true;
            std::set<std::uint32_t> around;  // only their verdicts may change
            for (const std::uint32_t e : gone.Edges) {
                m_Edges[e].erase(index);
                for (const auto& side : m_Edges[e]) around.insert(side.first);
            }
            for (const std::uint32_t sheet : around) judge(sheet);
        }
        return isAny;
    }

    // Their triangles.
    std::vector<unsigned> ListGone() {
        PutBackHalves();
        std::vector<unsigned> triangles;
        for (std::uint32_t t = 0; t < m_Mesh.GetTriangleCount(); ++t)
            if (m_Sheets.at(Find(t)).IsGone) triangles.push_back(t);
        return triangles;
    }

private:
    std::uint32_t Find(std::uint32_t triangle) const { return m_SheetOf.find(triangle); }

    // Where surfaces run through each other, four sheets meet in each edge. One that ends soon looks like a fin, but
    // without it the sheet beyond would end there, too. So what leaves an odd number of an even one comes back, and
    // stays.
    void PutBackHalves() {
        for (bool goesOn = true; goesOn;) {
            goesOn = false;
            for (std::size_t e = 0; e < m_Edges.size(); ++e) {
                const int former = CountSides(m_FormerEdges[e]), left = CountSides(m_Edges[e]);
                if (former % 2 != 0 || left % 2 == 0 || left == 1) continue;
                goesOn = true;
                for (const auto& [index, count] : m_FormerEdges[e]) {
                    Sheet& sheet = m_Sheets[index];
                    if (!std::exchange(sheet.IsGone, false)) continue;
                    sheet.Stays = true;
                    for (const std::uint32_t own : sheet.Edges) m_Edges[own][index] = m_FormerEdges[own].at(index);
                }
            }
        }
    }

    const Mesh& m_Mesh;
    Collection::DisjointSets m_SheetOf;
    std::map<std::uint32_t, Sheet> m_Sheets;  // by the roots of their triangles
    std::vector<Sides> m_Edges, m_FormerEdges;
};

// Whether next to nothing of some triangles can be seen from outside.
bool AreHidden(std::vector<const Triangle*> triangles, const Data::Surface::Details::Outlook& outlook, double size) {
    constexpr std::size_t MostAsked = 20;  // the largest tell enough
    constexpr double MostInSight = 0.1;    // where it is joined to the outer wall, a look may slip by
    std::ranges::stable_sort(triangles, std::greater(), &Triangle::GetArea);
    triangles.resize(std::min(triangles.size(), MostAsked));
    double area = 0.0, seen = 0.0;
    for (const Triangle* const t : triangles) {
        const GPointDouble centre =
            t->Corner(0) + ((t->Corner(1) - t->Corner(0)) + (t->Corner(2) - t->Corner(0))) / 3.0;
        area += t->GetArea();
        if (outlook.IsInSight(centre, ContactTolerance * size)) seen += t->GetArea();
    }
    return seen <= MostInSight * area;
}

}  // namespace

std::vector<unsigned> FindFins(const Mesh& mesh) {
    constexpr double LargestCrumb = 1e-3;  // of the area
    const FaultyEdges faults(mesh);
    if (faults.NonManifold == 0 || faults.Free == 0) return {};
    Sheets sheets(mesh);
    const double area = mesh.ComputeSurface();
    sheets.PeelOff([&](std::uint32_t s) { return sheets.AreaOf(s) <= LargestCrumb * area && sheets.IsFin(s); });
    const std::vector<unsigned> crumbs = sheets.ListGone();
    if (sheets.PeelOff([&](std::uint32_t s) { return sheets.IsFin(s); }))
        if (const std::vector<unsigned> all = sheets.ListGone(); !AreMissed(mesh, all, LargestCrumb * area)) return all;
    return CrumbsOrNone(mesh, crumbs);
}

std::vector<unsigned> FindHiddenWalls(const Mesh& mesh) {
    Sheets sheets(mesh);
    std::map<std::uint32_t, std::vector<const Triangle*>> walls = sheets.FindWalls();
    if (walls.empty()) return {};
    const Data::Surface::Details::Outlook outlook(mesh.Convert());
    const double size = mesh.ComputeMaxDimension();
    std::erase_if(walls, [&](const auto& wall) { return !AreHidden(wall.second, outlook, size); });
    return sheets.PeelOff([&](std::uint32_t s) { return walls.contains(s) && sheets.IsWall(s); })
               ? sheets.ListGone()
               : std::vector<unsigned>();
}

}  // namespace kyl::Algo::MeshHealing::Details

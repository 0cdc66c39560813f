// Files round places. So triangles come to cross that only touched, as where thin ones lie side by side. There is no
// line to cut along, but any of their vertices may be moved as far as it was rounded. What a move does to the crossings
// around is tried out on a copy of the place.
#include "kyl/algo/meshhealing/ShallowCrossings_internal.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <numeric>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/iS3_IntersectionTriTri.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/table/TableBits.h"

namespace kyl::Algo::MeshHealing::Details {

using Crossing = Data::Surface::iS3_IntersectionTriTri;
using Data::Surface::MeshEdit;
using Data::Surface::Details::BoxTree;

namespace {

std::vector<Crossing> FindCrossings(const GPolyhedron& mesh, Thermometer* progress) {
    Collection::QuickTableOfBit isCrossing(mesh.Triangles.size());
    std::vector<Crossing> found;
    Crossing::GetIntersections(mesh, isCrossing, found, progress);
    return found;
}

std::array<GPointDouble, 3> CornersOf(const Triangle& t) { return {t.Corner(0), t.Corner(1), t.Corner(2)}; }

GBBox BoxAround(const Triangle& t) {
    GBBox box;
    for (const GPointDouble& p : CornersOf(t)) box.Update(p);
    return box;
}

// Some triangles of a mesh, with vertices and links of their own.
class Cutout {
public:
    // Vertices will be moved by no more than the distance.
    Cutout(const std::vector<const Triangle*>& triangles, double distance) : m_Rounding(1e-6 * distance) {
        std::unordered_map<const Triangle*, Triangle*> copies;
        for (const Triangle* const t : triangles) {
            MeshVertex* corners[3];
            for (int k = 0; k < 3; ++k) {
                MeshVertex*& v = m_Vertices[t->Vertex[k]];
                if (!v) m_Mesh.Vertices.RecordNewElm(v = new MeshVertex(t->Corner(k)));
                corners[k] = v;
            }
            m_Mesh.InsertInTable(copies[t] = new Triangle(corners[0], corners[1], corners[2]));
            m_Boxes.push_back(Data::Surface::Details::Widened(BoxAround(*t), distance));
        }
        for (const auto& [t, copy] : copies)
            for (int k = 0; k < 3; ++k)
                if (const auto found = copies.find(t->Neighbor[k]); found != copies.end())
                    copy->Neighbor[k] = found->second;
    }
    std::size_t CountCrossings() {
        { const MeshEdit edit(m_Mesh, MeshEdit::Octree::Drop); }  // vertices have moved since it was made
        return FindCrossings(m_Mesh, nullptr).size();
    }
    // Whether a move leaves fewer crossings than those, which then are its number.
    bool LeavesFewer(const MeshVertex* moved, const GPointDouble& place, std::size_t& crossings) {
        MeshVertex& v = *m_Vertices.at(moved);
        const auto [known, isNew] = m_PiercedAround.try_emplace(&v);
        if (isNew) known->second = CountPiercedAround(v);
        const GPointDouble before = std::exchange(v.Position, place);
        // Most moves don't help, and this tells it much sooner. Where triangles only touch, it tells nothing.
        const std::size_t pierced = CountPiercedAround(v);
        const std::size_t count = pierced < known->second || pierced == 0 ? CountCrossings() : crossings;
        v.Position = before;
        return count < std::exchange(crossings, std::min(count, crossings));
    }

private:
    std::size_t CountPiercedAround(const MeshVertex& v) const {
        std::size_t count = 0;
        for (const Triangle* const t : m_Mesh.Triangles) {
            if (t->FindVertexIndex(&v) < 0) continue;
            const GBBox box = BoxAround(*t);
            for (const Triangle* const u : m_Mesh.Triangles)
                count += m_Boxes[u->TableIndex].Intersects(box, false) &&
                         Data::Surface::Details::DoCrossDeeply(CornersOf(*t), CornersOf(*u), m_Rounding);
        }
        return count;
    }

    GPolyhedron m_Mesh;
    std::vector<GBBox> m_Boxes;                                     // of the triangles, wherever a corner is moved
    std::unordered_map<const MeshVertex*, MeshVertex*> m_Vertices;  // by those of the whole mesh
    std::unordered_map<const MeshVertex*, std::size_t> m_PiercedAround;
    double m_Rounding;
};

class Surroundings {
public:
    Surroundings(const GPolyhedron& mesh, double distance)
        : m_Mesh(mesh), m_Tree(IndicesOf(mesh.Triangles), [&](std::uint32_t t) {
              return Data::Surface::Details::Widened(BoxAround(*mesh.Triangles[t]), distance);
          }) {}
    // All triangles that may cross one with a corner in common with either, wherever that corner moves.
    std::vector<const Triangle*> Find(const Triangle& a, const Triangle& b) const {
        std::vector<const Triangle*> found;
        for (const Triangle* const t : Gather({&a, &b}))
            if (std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) {
                    return a.FindVertexIndex(v) >= 0 || b.FindVertexIndex(v) >= 0;
                }))
                found.push_back(t);
        return Gather(found);
    }

private:
    template <class Table>
    static std::vector<std::uint32_t> IndicesOf(const Table& table) {
        std::vector<std::uint32_t> indices(table.size());
        std::iota(indices.begin(), indices.end(), 0u);
        return indices;
    }
    std::vector<const Triangle*> Gather(const std::vector<const Triangle*>& around) const {
        std::vector<std::uint32_t> found;
        for (const Triangle* const t : around)
            m_Tree.ForEachMeeting(BoxAround(*t), [&](std::uint32_t index) { found.push_back(index); });
        std::ranges::sort(found);
        found.erase(std::unique(found.begin(), found.end()), found.end());
        std::vector<const Triangle*> triangles;
        for (const std::uint32_t index : found) triangles.push_back(m_Mesh.Triangles[index]);
        return triangles;
    }

    const GPolyhedron& m_Mesh;
    BoxTree m_Tree;
};

struct Move {
    MeshVertex* Vertex = nullptr;
    GPointDouble Place;
};

// The shortest of those that leave the fewest crossings. Without a vertex, if none makes them fewer.
Move FindBestMove(const Triangle& a, const Triangle& b, const std::vector<const Triangle*>& near, double distance,
                  const std::vector<bool>& isFixed, const MoveRules& rules) {
    Cutout cutout(near, distance);
    std::size_t fewest = cutout.CountCrossings();
    Move best;
    for (const double share : {0.01, 0.03, 0.1, 0.3, 1.0}) {
        for (const auto& [own, other] : {std::pair(&a, &b), std::pair(&b, &a)}) {
            const GVector3 normal(other->Corner(0), other->Corner(1), other->Corner(2), true);
            for (MeshVertex* const v : own->Vertex) {
                if (isFixed[v->TableIndex]) continue;
                for (const double side : {1.0, -1.0}) {
                    GPointDouble place = v->Position + side * share * distance * normal;
                    if (rules.NearestPlace) place = rules.NearestPlace(place);
                    if (cutout.LeavesFewer(v, place, fewest)) best = {v, place};
                }
            }
        }
        if (best.Vertex) break;
    }
    return best;
}

}  // namespace

bool MoveOutOfShallowCrossings(Mesh& handle, double distance, Thermometer* progress, const MoveRules& rules) {
    GPolyhedron& mesh = handle.Convert();
    std::vector<Crossing> crossings = FindCrossings(mesh, progress);
    std::erase_if(crossings, [&](const Crossing& c) {
        return Data::Surface::Details::DoCrossDeeply(CornersOf(*c.First), CornersOf(*c.Second), distance);
    });
    constexpr std::size_t MostCrossings = 500;  // each takes about 20 ms. Rounding doesn't make more
    if (crossings.empty() || crossings.size() > MostCrossings) return false;
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    const Surroundings surroundings(mesh, distance);
    std::vector<bool> isFixed(mesh.Vertices.size());
    if (rules.MayMove)
        for (MeshVertex* const v : mesh.Vertices) isFixed[v->TableIndex] = !rules.MayMove(v);
    bool hasAnyMoved = false;
    for (const Crossing& crossing : crossings) {
        ThrowIfStopped(progress);
        const std::vector<const Triangle*> near = surroundings.Find(*crossing.First, *crossing.Second);
        constexpr std::size_t MostTriangles = 2000;  // a try takes about a microsecond for each
        if (near.size() > MostTriangles) continue;
        const Move move = FindBestMove(*crossing.First, *crossing.Second, near, distance, isFixed, rules);
        if (!move.Vertex) continue;
        move.Vertex->Position = move.Place;
        isFixed[move.Vertex->TableIndex] = hasAnyMoved = true;
    }
    return hasAnyMoved;
}

}  // namespace kyl::Algo::MeshHealing::Details

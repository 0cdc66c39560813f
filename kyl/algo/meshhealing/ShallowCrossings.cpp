// Files round places. So triangles come to cross that only touched, as where thin ones lie side by side. There is no
// line to cut along, but any of their vertices may be moved as far as it was rounded. What a move does to the crossings
// around is tried out on a copy of the place.
#include "kyl/algo/meshhealing/ShallowCrossings_internal.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <numeric>
#include <optional>
#include <stdexcept>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/CrossingPairs_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Primitive::NextCorner;
using Data::Surface::MeshEdit;
using Data::Surface::Details::BoxTree;
using Multithread::Indices;
using Multithread::TBBHelper::InvokeInIsolatedTBBContext;
using Multithread::TBBHelper::ParallelForEach;

namespace {

std::array<GPointDouble, 3> CornersOf(const Triangle& t) { return {t.Corner(0), t.Corner(1), t.Corner(2)}; }

GBBox BoxAround(const Triangle& t) {
    GBBox box;
    for (const GPointDouble& p : CornersOf(t)) box.Update(p);
    return box;
}

template <class Table>
std::vector<std::uint32_t> IndicesOf(const Table& table) {
    std::vector<std::uint32_t> indices(table.size());
    std::iota(indices.begin(), indices.end(), 0u);
    return indices;
}

BoxTree TreeOf(const std::vector<GBBox>& boxes) {
    return {IndicesOf(boxes), [&](std::uint32_t i) { return boxes[i]; }};
}

GBBox Overlap(const GBBox& a, const GBBox& b) {
    const GPointDouble &lowA = a.GetLowerPt(), &lowB = b.GetLowerPt(), &highA = a.GetUpperPt(), &highB = b.GetUpperPt();
    return {{std::max(lowA.x, lowB.x), std::max(lowA.y, lowB.y), std::max(lowA.z, lowB.z)},
            {std::min(highA.x, highB.x), std::min(highA.y, highB.y), std::min(highA.z, highB.z)}};
}

// Some triangles of a mesh, with vertices and links of their own.
class Cutout {
public:
    // Vertices will be moved by no more than the distance. The list outlives it.
    Cutout(const std::vector<const Triangle*>& triangles, double distance)
        : m_Originals(triangles), m_Distance(distance) {
        std::unordered_map<const Triangle*, Triangle*> copies;
        for (const Triangle* const t : triangles) {
            MeshVertex* corners[3];
            for (int k = 0; k < 3; ++k) {
                MeshVertex*& v = m_Vertices[t->Vertex[k]];
                if (!v) m_Mesh.Vertices.RecordNewElm(v = new MeshVertex(t->Corner(k)));
                corners[k] = v;
            }
            m_Mesh.InsertInTable(copies[t] = new Triangle(corners[0], corners[1], corners[2]));
            m_Unmoved.emplace_back(CornersOf(*t));
            m_Places.push_back(BoxAround(*t));
            m_Boxes.push_back(Data::Surface::Details::Widened(m_Places.back(), distance));
        }
        for (const auto& [t, copy] : copies)
            for (int k = 0; k < 3; ++k)
                if (const auto found = copies.find(t->Neighbor[k]); found != copies.end())
                    copy->Neighbor[k] = found->second;
    }
    // How many triangles fewer pierce each other after a move. Where they only touch, it tells nothing: then it is 0.
    // Nothing for a move that surely doesn't help.
    std::optional<std::size_t> GainOf(const MeshVertex* moved, const GPointDouble& place) {
        MeshVertex& v = *m_Vertices.at(moved);
        const auto [known, isNew] = m_Fans.try_emplace(&v);
        Fan& fan = known->second;
        if (isNew) {
            for (const Triangle* const t : m_Mesh.Triangles)
                (t->FindVertexIndex(&v) >= 0 ? fan.Own : fan.Others).push_back(t->TableIndex);
            fan.Pierced = CountPierced(fan, std::numeric_limits<std::size_t>::max());
        }
        const GPointDouble before = std::exchange(v.Position, place);
        const std::size_t least = std::max<std::size_t>(fan.Pierced, 1), pierced = CountPierced(fan, least);
        v.Position = before;
        if (pierced >= least) return {};
        return fan.Pierced - pierced;
    }
    // Whether triangles cross in fewer places after a move. Only those that change and what comes near them are looked
    // at: searching for crossings takes far longer than all else here.
    bool HasFewerCrossingsAfter(const MeshVertex* moved, const GPointDouble& place) {
        auto [known, isNew] = m_Surroundings.try_emplace(moved);
        Surroundings& around = known->second;
        if (isNew) {
            around.Triangles = FindAround(*m_Vertices.at(moved));
            around.Part = std::make_unique<Cutout>(around.Triangles, m_Distance);
            around.Changing = around.Part->FindChanging(moved);
            around.Crossings = around.Part->CountCrossingsOf(around.Changing);
        }
        if (around.Crossings == 0) return false;
        MeshVertex& v = *around.Part->m_Vertices.at(moved);
        const GPointDouble before = std::exchange(v.Position, place);
        const std::size_t count = around.Part->CountCrossingsOf(around.Changing);
        v.Position = before;
        return count < around.Crossings;
    }

private:
    struct Surroundings {  // of a vertex
        std::vector<const Triangle*> Triangles;
        std::unique_ptr<Cutout> Part;
        std::vector<char> Changing;  // triangles of the part, when the vertex moves
        std::size_t Crossings = 0;   // of these
    };

    // Also those beside the triangles at the vertex: where two touch along an edge, what lies beyond it tells whether
    // they cross.
    std::vector<char> FindChanging(const MeshVertex* moved) const {
        std::vector<char> isChanging(m_Mesh.Triangles.size());
        for (const Triangle* const t : m_Mesh.Triangles) {
            if (t->FindVertexIndex(m_Vertices.at(moved)) < 0) continue;
            isChanging[t->TableIndex] = true;
            for (const Triangle* const n : t->Neighbor)
                if (n) isChanging[n->TableIndex] = true;
        }
        return isChanging;
    }
    std::size_t CountCrossingsOf(const std::vector<char>& isMarked) {
        return FindCrossingPairsOf(m_Mesh, isMarked, nullptr).size();
    }

    std::vector<const Triangle*> FindAround(const MeshVertex& v) const {
        std::vector<GBBox> fan;
        for (const Triangle* const t : m_Mesh.Triangles)
            if (t->FindVertexIndex(&v) >= 0) fan.push_back(m_Boxes[t->TableIndex]);
        std::vector<const Triangle*> found;
        for (std::size_t i = 0; i < m_Boxes.size(); ++i)
            if (std::ranges::any_of(fan, [&](const GBBox& box) { return box.Intersects(m_Boxes[i], false); }))
                found.push_back(m_Originals[i]);
        return found;
    }
    struct Fan {  // the triangles around a vertex, and all others
        std::vector<std::uint32_t> Own, Others;
        std::size_t Pierced = 0;  // before it is moved
    };
    // Pairs of one of the fan's own with any other; not more than "most".
    std::size_t CountPierced(const Fan& fan, std::size_t most) const {
        using Data::Surface::Details::DoCrossDeeply;
        const double depth = Rounding * m_Distance;
        std::vector<Data::Surface::Details::TriangleWithNormal> own;
        GBBox whole;
        for (const std::uint32_t t : fan.Own) {
            own.emplace_back(CornersOf(*m_Mesh.Triangles[t]));
            whole += BoxAround(*m_Mesh.Triangles[t]);
        }
        std::vector<std::uint32_t> near;
        for (const std::uint32_t t : fan.Others)
            if (m_Places[t].Intersects(whole, false)) near.push_back(t);
        std::size_t count = 0;
        for (std::size_t i = 0; i < own.size() && count < most; ++i) {
            const GBBox box = BoxAround(*m_Mesh.Triangles[fan.Own[i]]);
            for (std::size_t j = 0; j < own.size(); ++j)
                count += m_Boxes[fan.Own[j]].Intersects(box, false) && DoCrossDeeply(own[i], own[j], depth);
            for (const std::uint32_t t : near)
                count += m_Places[t].Intersects(box, false) && DoCrossDeeply(own[i], m_Unmoved[t], depth);
        }
        return std::min(count, most);
    }

    static constexpr double Rounding = 1e-6;  // of the distance

    const std::vector<const Triangle*>& m_Originals;
    const double m_Distance;
    GPolyhedron m_Mesh;
    std::vector<Data::Surface::Details::TriangleWithNormal> m_Unmoved;
    std::vector<GBBox> m_Places;                                    // the boxes of the triangles as they are
    std::vector<GBBox> m_Boxes;                                     // of the triangles, wherever a corner is moved
    std::unordered_map<const MeshVertex*, MeshVertex*> m_Vertices;  // by those of the whole mesh
    std::unordered_map<const MeshVertex*, Fan> m_Fans;
    std::unordered_map<const MeshVertex*, Surroundings> m_Surroundings;
};

class Surroundings {
public:
    Surroundings(const MeshCore& mesh, double distance)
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

// One of the shortest that leave fewer crossings. Without a vertex, if none does.
Move FindBestMove(const Triangle& a, const Triangle& b, const std::vector<const Triangle*>& near, double distance,
                  const std::vector<bool>& isFixed) {
    constexpr std::size_t MostCounts = 4;  // of all crossings around, for each length
    Cutout cutout(near, distance);
    for (const double share : {0.01, 0.03, 0.1, 0.3, 1.0}) {
        std::vector<std::pair<std::size_t, Move>> promising;
        for (const auto& [own, other] : {std::pair(&a, &b), std::pair(&b, &a)}) {
            const GVector3 normal(other->Corner(0), other->Corner(1), other->Corner(2), true);
            for (MeshVertex* const v : own->Vertex) {
                if (isFixed[v->TableIndex]) continue;
                for (const double side : {1.0, -1.0}) {
                    const GPointDouble place = v->Position + side * share * distance * normal;
                    if (const auto gain = cutout.GainOf(v, place)) promising.push_back({*gain, {v, place}});
                }
            }
        }
        std::ranges::stable_sort(promising, std::greater(), &std::pair<std::size_t, Move>::first);
        promising.resize(std::min(promising.size(), MostCounts));
        for (const auto& [gain, move] : promising)
            if (gain > 0 || cutout.HasFewerCrossingsAfter(move.Vertex, move.Place)) return move;
    }
    return {};
}

// Where the original of the mesh crosses itself, near these triangles of the mesh: boxes.
std::vector<GBBox> FindOriginalCrossings(const Mesh& original, const std::vector<GBBox>& crossingTriangles,
                                         Thermometer* progress) {
    const BoxTree tree = TreeOf(crossingTriangles);
    const auto& triangles = original.Convert().Triangles;
    std::vector<std::uint8_t> isNear(triangles.size());
    ParallelForEach(Indices(isNear), [&](std::size_t i) { isNear[i] = tree.MeetsAny(BoxAround(*triangles[i])); });
    std::vector<unsigned> near;
    for (std::size_t i = 0; i < isNear.size(); ++i)
        if (isNear[i]) near.push_back(unsigned(i));
    if (near.empty()) return {};
    auto [copy, code] = MeshToolbox::GetSubMesh::Compute({original, near, /*KeepTextures=*/false});
    if (code != MeshToolbox::GetSubMesh::ExitCode::Success) throw std::runtime_error("The triangles can't be copied");
    const GPolyhedron& part = copy.ExtractedMesh.Convert();
    std::vector<GBBox> found;
    for (const auto& [first, second] : FindCrossingPairs(copy.ExtractedMesh.Convert(), progress))
        found.push_back(Overlap(BoxAround(*part.Triangles[first]), BoxAround(*part.Triangles[second])));
    return found;
}

using Pairs = std::vector<std::pair<std::uint32_t, std::uint32_t>>;

// Moves vertices where triangles cross that would be clear of each other a little farther away. Each moves once, by at
// most the distance, and only if that leaves fewer crossings. Of many, those where something near has moved wait for
// the next call. Returns whether any did.
bool MoveOutOfShallowCrossings(GPolyhedron& mesh, Pairs crossings, double distance, Thermometer* progress,
                               std::vector<bool> isFixed) {
    constexpr std::size_t Most = 1000;  // each takes some milliseconds on one core
    constexpr std::size_t Many = 300;   // so that only the parallel part of the work is done
    const bool areMany = crossings.size() > Many;
    std::erase_if(crossings, [&](const auto& pair) {
        return Data::Surface::Details::DoCrossDeeply(CornersOf(*mesh.Triangles[pair.first]),
                                                     CornersOf(*mesh.Triangles[pair.second]), distance);
    });
    if (crossings.empty() || crossings.size() > Most) return false;
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    const Surroundings surroundings(mesh, distance);

    constexpr std::size_t MostAround = 2000;  // triangles: a try takes about a microsecond for each
    struct Attempt {
        std::vector<const Triangle*> Near;
        Move Best;
    };
    std::vector<Attempt> attempts(crossings.size());
    const auto attemptAt = [&](std::size_t i) {
        const Triangle &first = *mesh.Triangles[crossings[i].first], &second = *mesh.Triangles[crossings[i].second];
        Attempt& attempt = attempts[i];
        if (attempt.Near.empty()) attempt.Near = surroundings.Find(first, second);
        if (attempt.Near.size() > MostAround) return;
        attempt.Best = FindBestMove(first, second, attempt.Near, distance, isFixed);
    };
    ParallelForEach(Indices<std::size_t>(0, attempts.size(), 1), [&](std::size_t i) {
        if (progress && progress->IsStopRequested()) return;
        InvokeInIsolatedTBBContext([&] { attemptAt(i); });
    });

    // Where one before it has moved something near, a crossing gets another try.
    std::vector<bool> hasMoved(mesh.Vertices.size());
    const auto hasChanged = [&](const Triangle* t) {
        return std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) { return hasMoved[v->TableIndex]; });
    };
    bool hasAnyMoved = false;
    for (std::size_t i = 0; i < attempts.size(); ++i) {
        ThrowIfStopped(progress);
        const Move& move = attempts[i].Best;
        if (std::ranges::any_of(attempts[i].Near, hasChanged)) {
            if (areMany) continue;
            attemptAt(i);
        }
        if (!move.Vertex) continue;
        assert(!isFixed[move.Vertex->TableIndex]);  // each moves once at most
        move.Vertex->Position = move.Place;
        isFixed[move.Vertex->TableIndex] = hasMoved[move.Vertex->TableIndex] = hasAnyMoved = true;
    }
    return hasAnyMoved;
}

}  // namespace

void PartThinWalls(Mesh& handle, const Mesh& original, Thermometer* progress) {
    constexpr double MostMoved = 0.3;      // of the mean edge: enough for all but the thinnest
    constexpr int MostRounds = 12;         // each leaves fewer crossings, and may take a second
    constexpr double WorthAnother = 0.97;  // of the crossings before a round
    GPolyhedron& mesh = handle.Convert();
    const auto findCrossings = [&] { return FindCrossingPairs(mesh, progress); };
    const MeshEdit edit(mesh);
    auto pairs = findCrossings();
    if (pairs.empty()) return;

    const double distance = MostMoved * handle.ComputeAverageEdgeLength(true);
    std::vector<GBBox> crossingTriangles;
    for (const auto& [first, second] : pairs)
        for (const std::uint32_t t : {first, second})
            crossingTriangles.push_back(Data::Surface::Details::Widened(BoxAround(*mesh.Triangles[t]), distance));
    const BoxTree formerCrossings = TreeOf(FindOriginalCrossings(original, crossingTriangles, progress));
    std::vector<bool> isOnBorder(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k])
                isOnBorder[t->Vertex[k]->TableIndex] = isOnBorder[t->Vertex[NextCorner(k)]->TableIndex] = true;

    const auto hasCrossedBefore = [&](const auto& pair) {
        const GBBox common = Overlap(BoxAround(*mesh.Triangles[pair.first]), BoxAround(*mesh.Triangles[pair.second]));
        return formerCrossings.MeetsAny(Data::Surface::Details::Widened(common, distance));
    };
    std::size_t before = SIZE_MAX;
    for (int round = 0; round < MostRounds; ++round) {
        if (round > 0) pairs = findCrossings();
        std::erase_if(pairs, hasCrossedBefore);
        if (pairs.empty() || double(pairs.size()) > WorthAnother * double(before)) break;
        if (!MoveOutOfShallowCrossings(mesh, pairs, distance, progress, isOnBorder)) break;
        before = pairs.size();
    }
}

}  // namespace kyl::Algo::MeshHealing::Details

// Holes from polylines, by a hash join: each segment becomes a cell and is entered in a map by its end points; then
// every free edge of the mesh looks itself up there, and gives the cell its triangle and vertices.
#include "kyl/algo/reconstruction/hole/HoleEdgeLists_internal.h"

#include <algorithm>
#include <bit>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Reconstruction {

using namespace Data::Primitive;

std::size_t iS3_Edge2Points::Hash::operator()(const iS3_Edge2Points& edge) const {
    // Keys that compare equal must hash alike. The offsets see to that for 0.0 and -0.0 too, which
    // give the same sum though their bits differ.
    const GPointDouble &a = *edge.Start, &b = *edge.End;
    // The offsets are arbitrary; they keep zeros, and edges that are mirror images, from giving equal products.
    const auto bits = std::bit_cast<std::uint64_t>((a.y + 5.256789098736) * (a.x + 1.42123459876) +
                                                   (a.z + 1.73205080123) * (b.x + 2.236067977904) +
                                                   (b.y + 2.44948974231) * (b.z + 2.645751311654));
    // Folds the half with the sign, exponent and leading digits into the other, so that both count
    // in the 32 bits that are kept.
    return std::uint32_t((bits >> 32) + bits);
}

namespace {

// Building and completing must skip the same polylines, or holes and polylines would get out of
// step; so both ask here.
bool MakesHole(const Multiline& line) { return line.GetPointCount() >= 2; }

void SetVertex(KylContTriExtCell& cell, MeshVertex* v) {
    cell.BorderVertex = v;
    // A cell's vertex may be set twice, first as the end of the edge before it. Clearing keeps
    // nothing of the earlier direction.
    cell.ScanningDirection = {};
    v->ScanningDirectionGet(cell.ScanningDirection);
}

}  // namespace

unsigned Details::BuildHoleEdgeLists(const std::vector<Multiline>& polylines, std::vector<MeshHole>& holes,
                                     HoleEdgeMap& map, std::vector<Multiline>* rejected) {
    std::size_t points = 0;
    for (const Multiline& line : polylines) {
        if (MakesHole(line)) points += line.GetPointCount();
        if (line.GetPointCount() == 1 && rejected) rejected->push_back(line);
    }
    if (points == 0) return 0;
    // Four buckets for each point, so that filling the map needs no rehash: 10 points get 100,
    // 1000 points get 4000.
    map = HoleEdgeMap(std::max<std::size_t>(100, 4 * points));

    unsigned edgeCount = 0;
    for (const Multiline& line : polylines) {
        if (!MakesHole(line)) continue;
        KylContTriExtList& list = *holes.emplace_back().GetContour();
        // The last point of a closed line repeats the first: five points give four edges. An open
        // line of four points also gives four, the last from point 3 back to 0.
        const unsigned count = line.GetPointCount(), edges = line.IsClosed() ? count - 1 : count;
        for (unsigned i = 0; i < edges; ++i) {
            list.InsertLast(nullptr, nullptr);
            // Where a segment occurs twice, the cell of the earlier one can no longer be found,
            // and stays without a triangle. The map points to the cells themselves, so these must
            // stay in place while more holes are added.
            map[{&line[i], &line[(i + 1) % count]}] = list.Last;
        }
        edgeCount += edges;
    }
    return edgeCount;
}

// The threads only look. Linking goes in the order of the triangles, so that the first of equal edges wins.
unsigned Details::LinkFreeEdgesToHoleEdges(Mesh& mesh, HoleEdgeMap& map, unsigned edgeCount) {
    const auto& triangles = CoreOf(mesh).Triangles;
    const auto cellOf = [&](const Triangle& t, int edge) -> KylContTriExtCell* {
        if (t.Neighbor[edge]) return nullptr;
        const auto found = map.find({&t.Corner(edge), &t.Corner(NextCorner(edge))});
        return found == map.end() ? nullptr : found->second;
    };
    // Bytes, not bool: the threads write to neighbouring elements at once, and a vector of bool
    // would pack these into shared words.
    std::vector<std::uint8_t> isOnHole(triangles.size());
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(isOnHole), [&](std::size_t i) {
        const Triangle& t = *triangles[i];
        isOnHole[i] = cellOf(t, 0) || cellOf(t, 1) || cellOf(t, 2);
    });

    unsigned linked = 0;
    for (std::size_t i = 0; i < isOnHole.size(); ++i) {
        for (int edge = 0; isOnHole[i] && edge < 3 && linked < edgeCount; ++edge) {
            Triangle& t = *triangles[i];
            KylContTriExtCell* const cell = cellOf(t, edge);
            // The first pass ignored whether a cell was taken, so this has to be asked here.
            if (!cell || cell->BorderTriangle) continue;
            cell->BorderTriangle = &t;
            SetVertex(*cell, t.Vertex[edge]);
            // A linked cell keeps the vertex of its own triangle, as the mesh may have several
            // vertices in one place. If the next cell is linked later, its own triangle's vertex
            // replaces this one.
            if (!cell->Next->BorderTriangle) SetVertex(*cell->Next, t.Vertex[NextCorner(edge)]);
            ++linked;
        }
    }
    return linked;
}

void Details::CompleteHoleEdgeLists(const std::vector<Multiline>& polylines, UnlinkedCells unlinked, Mesh& mesh,
                                    std::vector<MeshHole>& holes, unsigned& edgeCount,
                                    std::vector<Multiline>* rejected) {
    const bool createVertices = unlinked == UnlinkedCells::GetVertices;
    Data::Surface::MeshExt editable(mesh);
    std::vector<MeshHole> kept;
    auto hole = holes.begin();
    for (const Multiline& line : polylines) {
        if (!MakesHole(line)) continue;
        bool isLinked = true;
        // Runs along with the cells: the cell of segment i starts at point i, as they were built
        // in that order.
        unsigned point = 0;
        hole->ForEachCell([&](KylContTriExtCell& cell) {
            // The cell after a linked one has its vertex already, from the end of that edge; a
            // second one there would split the border.
            if (createVertices && !cell.BorderVertex)
                cell.BorderVertex = editable.AddVertex(new MeshVertex(line[point]));
            isLinked = isLinked && cell.BorderTriangle;
            ++point;
        });
        if (isLinked || createVertices) {
            kept.push_back(*hole);
        } else {
            // The whole hole goes, so its linked cells are taken off the count as well.
            edgeCount -= hole->Size();
            if (rejected) rejected->push_back(line);
        }
        // Moves on only for polylines that made a hole. So "holes" must start with those built
        // from these same polylines, in the same order.
        ++hole;
    }
    holes = std::move(kept);
}

bool Details::IsFacingViewDirection(const Mesh& mesh, GVector3& direction) {
    // The caller's direction stays turned even when a later triangle makes the answer false.
    if (Dot(mesh.GetTriangle(0).GetNormal(0), direction) < 0.0) direction = -direction;
    for (const Triangle* const t : mesh.GetTriangles()) {
        double dot = 0.0;
        if (GVector3::ProdScalPerp(dot, direction, t->GetNormal(0)) || dot < 0.0) return false;
    }
    return true;
}

}  // namespace kyl::Algo::Reconstruction

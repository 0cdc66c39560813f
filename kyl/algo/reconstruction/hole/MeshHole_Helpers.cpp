// All free edges are gathered first, and each border is then walked from its first edge on, until every edge has been
// passed once. A border that touches itself in a vertex is split there into several holes.
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "kyl/algo/reconstruction/hole/BorderWalk_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/algo/reconstruction/hole/HoleEdgeLists_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Dump.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

namespace {

void Append(MeshHole&& hole, std::vector<MeshHole>& holes) {
    // This also keeps empty holes away from Split, which reads the first cell without asking.
    if (hole.Size() < 2) return;
    for (MeshHole& part : MeshHole::Split(std::move(hole))) holes.push_back(std::move(part));
}

template <class Key>
void SortDescending(std::vector<MeshHole>& holes, const Key& keyOf) {
    using Entry = std::pair<decltype(keyOf(holes.front())), MeshHole>;
    // Each key is computed once, before its hole is moved away. The holes then return into the
    // same vector, whose size hasn't changed; those with equal keys keep their order.
    std::vector<Entry> entries;
    for (MeshHole& hole : holes) {
        auto key = keyOf(hole);
        entries.emplace_back(key, std::move(hole));
    }
    std::stable_sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) { return a.first > b.first; });
    std::transform(entries.begin(), entries.end(), holes.begin(), [](Entry& entry) { return std::move(entry.second); });
}

void SortBySize(std::vector<MeshHole>& holes) {
    SortDescending(holes, [](const MeshHole& hole) { return hole.Size(); });
}

}  // namespace

std::vector<MeshHole> MeshHole_Helpers::ExtractAllHoles(Mesh& mesh, Thermometer* progress) {
    DebugTool::Dump().Mesh("MeshHole_Helpers_ExtractAllHolesMesh", mesh);
    // Files may have triangles turned over, and no walk along a border gets past them.
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh.Convert());
    const auto& triangles = mesh.Convert().Triangles;
    General::ThermProgress steps(progress, double(triangles.size()));
    std::vector<Details::FreeEdge> edges;
    for (Triangle* const t : triangles) {
        steps.Progress(1.0, ProgressMode::Increment);
        for (int e = 0; e < 3; ++e)
            if (!t->Neighbor[e]) edges.push_back({t, e});
    }
    // Needs the complete list of free edges, so it can't be made while they are still being
    // gathered.
    const Details::WaysAcrossGaps ways(edges);
    // Each free edge belongs to one border, which is walked from its first edge.
    std::vector<MeshHole> holes;
    // Indexed by the triangle's place in the table, so the mesh must not change until the last
    // border is walked.
    std::vector<std::uint8_t> walked(triangles.size(), 0);  // bit e: edge e
    for (const Details::FreeEdge& edge : edges) {
        // The shift binds before the mask. With 5, edges 0 and 2 are done: edge 1 gives 5 >> 1 & 1
        // = 0 and is still to be walked.
        if (walked[edge.Of->TableIndex] >> edge.Edge & 1) continue;
        const auto next = [&ways](const Details::FreeEdge& at) { return ways.Next(at); };
        // The hole takes over the bare pointer, hence the release.
        MeshHole hole(Details::WalkBorder(edge, next).release());
        hole.ForEachCell([&](const KylContTriExtCell& cell) {
            const Triangle& other = *cell.BorderTriangle;
            // An edge has the number of the corner where it starts, and the cell holds that
            // vertex; edge 2 sets the bit 4. This must come before Append, which moves the ring
            // away, and it counts for rings that Append drops, too.
            walked[other.TableIndex] |= std::uint8_t(1 << other.FindVertexIndex(cell.BorderVertex));
        });
        Append(std::move(hole), holes);
    }
    SortBySize(holes);
    return holes;
}

std::vector<MeshHole> MeshHole_Helpers::ExtractAllHolesFromSeeds(const std::vector<MeshVertex*>& seeds,
                                                                 Thermometer* progress) {
    General::ThermProgress steps(progress, double(seeds.size()));
    std::unordered_set<const MeshVertex*> met;
    std::vector<MeshHole> holes;
    for (const MeshVertex* const seed : seeds) {
        steps.Progress(1.0, ProgressMode::Increment);
        // A seed on a border that was walked already would only give the same hole again. One
        // without a free edge gives an empty hole, which Append drops.
        if (met.contains(seed)) continue;
        MeshHole hole(*seed);
        hole.ForEachCell([&](const KylContTriExtCell& cell) { met.insert(cell.BorderVertex); });
        Append(std::move(hole), holes);
    }
    SortBySize(holes);
    return holes;
}

// Walks the borders anew from the vertices of the old holes, which must therefore still exist. The
// result is sorted by size and may have more or fewer holes than were given, so the indices of the
// two don't correspond.
std::vector<MeshHole> MeshHole_Helpers::UpdateMeshHoles(const std::vector<MeshHole>& holes) {
    std::vector<MeshVertex*> seeds;
    for (const MeshHole& hole : holes)
        hole.ForEachCell([&](const KylContTriExtCell& cell) { seeds.push_back(cell.BorderVertex); });
    return ExtractAllHolesFromSeeds(seeds, nullptr);
}

std::vector<MeshHole> MeshHole_Helpers::ConvertFromMultilines(Mesh& mesh,
                                                              const std::vector<Data::Line::Multiline>& polylines) {
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh.Convert());  // as the mesh was when its borders were traced
    std::vector<MeshHole> lists, holes;
    Details::HoleEdgeMap edges;
    unsigned count = Details::BuildHoleEdgeLists(polylines, lists, edges, nullptr);
    // The lists are completed only when fewer edges were linked than were counted.
    if (Details::LinkFreeEdgesToHoleEdges(mesh, edges, count) < count)
        Details::CompleteHoleEdgeLists(polylines, Details::UnlinkedCells::GetVertices, mesh, lists, count);
    // The holes keep the order of the lists, with the parts of one that touches itself side by
    // side; nothing is sorted here.
    for (MeshHole& list : lists)
        for (MeshHole& part : MeshHole::Split(std::move(list))) holes.push_back(std::move(part));
    return holes;
}

bool MeshHole_Helpers::FillAllHoles(Mesh& mesh, bool force) {
    FillHole3D::Input input;
    input.ForceFilling = force;
    input.StopIfIntersection = !force;
    bool areAllFilled = true;
    // All holes are traced before the first is filled. A failure doesn't end the loop: the others
    // are still tried, and the result only tells whether each one succeeded. A mesh without holes
    // gives true.
    for (MeshHole& hole : ExtractAllHoles(mesh, nullptr))
        areAllFilled &= FillHole3D::Compute(input, {&mesh, &hole}) == FillHole::ExitCode::Success;
    return areAllFilled;
}

// Gives one number for each hole, in the order of the holes: the edge count of the largest hole in
// the same piece. With holes of 12 and 5 edges in one piece and 7 in another, that is 12, 12, 7.
std::vector<unsigned> MeshHole_Helpers::LargestHoleInPart(const std::vector<MeshHole>& holes, Mesh& mesh) {
    mesh.Convert().GetNumberOfPieces(true);  // stamps each piece with a number of its own
    const auto pieceOf = [](const MeshHole& hole) {
        const Triangle* const t = hole.IsEmpty() ? nullptr : hole.GetContour()->First->BorderTriangle;
        return t ? t->SearchNumber : 0;
    };
    std::unordered_map<std::uint32_t, unsigned> largest;
    for (const MeshHole& hole : holes) {
        unsigned& size = largest[pieceOf(hole)];
        size = std::max(size, hole.Size());
    }
    // Holes that are empty or have no triangle share the key 0, and get 0 whatever their size.
    largest[0] = 0;  // no piece
    std::vector<unsigned> sizes;
    for (const MeshHole& hole : holes) sizes.push_back(largest[pieceOf(hole)]);
    return sizes;
}

void MeshHole_Helpers::SortByBoundingBox(std::vector<MeshHole>& holes) {
    SortDescending(holes, [](const MeshHole& hole) { return hole.GetBoundingBox().GetDiagonalLength(); });
}
void MeshHole_Helpers::SortByLength(std::vector<MeshHole>& holes) {
    // A hole with a cell that lacks its vertex has the length 0, and so goes to the end.
    SortDescending(holes, [](const MeshHole& hole) { return hole.Length(); });
}

void MeshHole_Helpers::CleanBorder(Mesh& mesh, MeshHole& hole) {
    for (;;) {
        KylContTriExtCell* spike = nullptr;
        hole.ForEachCell([&](KylContTriExtCell& cell) {
            // Two successive free edges of one triangle make a spike, which hangs on the mesh by
            // its third side at most. Only the first is taken, as deleting it changes the ring.
            if (!spike && cell.BorderTriangle == cell.Next->BorderTriangle) spike = &cell;
        });
        if (!spike) return;
        // The tip is the vertex of the next cell. This one lies on the third side, which becomes
        // free when the triangle goes, so the new walk can start here. That walk may show another
        // spike, hence the loop. Copies of the hole keep the old ring.
        const MeshVertex& v = *spike->BorderVertex;
        Data::Surface::MeshExt(mesh).DeleteTriangle(spike->BorderTriangle);
        hole = MeshHole(v);
    }
}

MeshVertex* MeshHole_Helpers::FindCorrespondingVertex(const Mesh& mesh, const GPointDouble& point) {
    const auto found = FindCorrespondingVertices(mesh, {point});
    return found.empty() ? nullptr : found.front();
}

std::vector<MeshVertex*> MeshHole_Helpers::FindCorrespondingVertices(const Mesh& mesh,
                                                                     const std::vector<GPointDouble>& points) {
    std::vector<MeshVertex*> found;
    for (const GPointDouble& point : points) {
        const Triangle* const t = Projection::ProjectPointOnMesh::Compute({mesh, point}).Output.ProjectionTriangle;
        const int corner = t ? t->FindVertexIndexAt(point) : -1;
        // Points without a vertex at their place are left out, so the result can be shorter than
        // the input and its indices may not match.
        if (corner >= 0) found.push_back(t->Vertex[corner]);
    }
    return found;
}

bool ListHelpers::CheckIntegrity(const MeshHole& hole) {
    // An empty ring is in order, but a hole without any ring is not.
    if (hole.IsEmpty()) return hole.GetContour();
    // Starting with the last cell as the one before makes the first round test the edge that
    // closes the ring.
    const KylContTriExtCell *const first = hole.GetContour()->First, *before = hole.GetContour()->Last, *cell = first;
    unsigned count = 0;
    do {
        const Triangle* const t = before->BorderTriangle;
        const int corner = t && before->BorderVertex ? t->FindVertexIndex(before->BorderVertex) : -1;
        // The triangle of a cell must have an edge from the cell's vertex to that of the next
        // cell, in its own direction of turning; from corner 2, that leads to corner 0.
        if (corner < 0 || t->Vertex[Data::Primitive::NextCorner(corner)] != cell->BorderVertex) return false;
        before = std::exchange(cell, cell->Next);
    } while (++count <= hole.Size() && cell && cell != first);
    return count == hole.Size() && cell == first;
}

}  // namespace kyl::Algo::Reconstruction

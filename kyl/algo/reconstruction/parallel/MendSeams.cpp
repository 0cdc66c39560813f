// Gaps that touch each other pinch the vertex between them. Filling mends most; where that fails, the smaller fans of
// triangles there go, which joins the gaps.
#include "kyl/algo/reconstruction/parallel/MendSeams_internal.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/algo/reconstruction/parallel/ResolveOverlap.h"
#include "kyl/algo/reconstruction/parallel/ResolveOverlap_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/table/TableBits.h"

namespace kyl::Algo::Reconstruction::ParallelMeshing::Internal {

using namespace FuseParallelMeshingMeshesInternal;

namespace {

constexpr int MostRounds = 30;  // a removal may pinch the next vertex; real scans take a handful

// Those that a patch could cut, and some more. Their corners lie within two sides of one of the hole, so in the same
// cube of that size or in the next. Cubes are known by a hash: a collision only adds triangles.
std::vector<Triangle*> TrianglesNear(const std::vector<MeshHole>& holes, const MeshCore& mesh, double longestSide) {
    const auto cubeOf = [&](const GPointDouble& p, int beside) {
        std::size_t key = 0;
        for (int axis = 0; axis < 3; ++axis, beside /= 3)
            key = 31 * key + std::hash<double>()(std::floor(p[axis] / (2.0 * longestSide)) + (beside % 3 - 1));
        return key;
    };
    constexpr int cubesAround = 27, middle = 13;
    std::unordered_set<std::size_t> cubes;
    for (const MeshHole& hole : holes)
        hole.ForEachCell([&](const KylContTriExtCell& cell) {
            for (int beside = 0; beside < cubesAround; ++beside)
                cubes.insert(cubeOf(cell.BorderVertex->Position, beside));
        });
    return TrianglesWhere(mesh, [&](const Triangle& t) { return cubes.contains(cubeOf(t.Corner(0), middle)); });
}

// The filling looks for crossings in the search octree of the mesh. A whole one would cost a tenth of the meshing, and
// gigabytes: the mesh is lent one of the triangles near the holes.
void FillSmallHoles(Mesh& mesh, double longestSide) {
    std::vector<MeshHole> holes = MeshHole_Helpers::ExtractAllHoles(mesh, nullptr);
    std::erase_if(holes, [](const MeshHole& hole) { return hole.Size() > Details::AlwaysFilled; });
    if (holes.empty()) return;
    const std::vector<Triangle*> near = TrianglesNear(holes, CoreOf(mesh), longestSide);

    const Data::Surface::MeshEdit edit(mesh.Convert(), Data::Surface::MeshEdit::Octree::Drop);
    CoreOf(mesh).ExchangeOptimStruct(std::make_unique<Data::Primitive::TriangleSearchOctree>(
        Collection::Span<Triangle* const>(near.data(), near.size()), mesh.ComputeBoundingBox(), nullptr));
    const FillHole3DExt::Input input{
        .MaxTriLength = longestSide, .ForceFilling = true, .StopIfIntersection = true, .WallThickness = longestSide};
    for (MeshHole& hole : holes) Details::FillOrRestore(input, mesh, hole);
}

// Of the triangles at the suspect vertices, those that aren't in the largest fan there.
std::vector<Triangle*> FindLesserFans(const MeshCore& mesh, const Collection::QuickTableOfBit& isSuspect) {
    const auto suspects = [&](const MeshVertex* v) { return bool(isSuspect.GetBit(v->TableIndex)); };
    std::vector<std::pair<MeshVertex*, Triangle*>> corners;
    for (Triangle* const t :
         TrianglesWhere(mesh, [&](const Triangle& at) { return std::ranges::any_of(at.Vertex, suspects); }))
        for (MeshVertex* const v : t->Vertex)
            if (suspects(v)) corners.emplace_back(v, t);
    std::ranges::stable_sort(corners, {}, [](const auto& corner) { return corner.first->TableIndex; });

    std::vector<Triangle*> lesser, largest, fan;
    for (auto first = corners.begin(), end = first; first != corners.end(); first = end) {
        MeshVertex* const v = first->first;
        end = std::find_if(first, corners.end(), [v](const auto& corner) { return corner.first != v; });
        largest.clear();
        for (auto at = first; at != end && std::ssize(largest) < end - first; ++at) {
            fan.clear();
            Data::Primitive::WalkFan(at->second, v, [&](Triangle& t, int) { fan.push_back(&t); });
            if (fan.size() > largest.size()) largest.swap(fan);
        }
        for (auto at = first; at != end; ++at)
            if (std::ranges::find(largest, at->second) == largest.end()) lesser.push_back(at->second);
    }
    SortByIndexAndUnique(lesser);
    return lesser;
}

}  // namespace

void MendSeams(Mesh& mesh, double longestSide, std::uint32_t smallestPiece) {
    FillSmallHoles(mesh, longestSide);
    MeshCore& polyhedron = CoreOf(mesh);
    if (polyhedron.IsClosed()) return;
    for (int round = 0; round < MostRounds; ++round) {
        const std::vector<Triangle*> lesser = FindLesserFans(polyhedron, polyhedron.GetVtxOnBorder_Private());
        if (lesser.empty()) break;
        RemoveTrianglesAndUpdateRelevantTriUsing(lesser, mesh);
    }
    Details::RemoveSmallPieces(polyhedron, smallestPiece);
}

}  // namespace kyl::Algo::Reconstruction::ParallelMeshing::Internal

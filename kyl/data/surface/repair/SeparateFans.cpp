#include "kyl/data/surface/repair/SeparateFans_internal.h"

#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface::Details {

using Collection::DisjointSets;
using Primitive::NextCorner;

namespace {

DisjointSets FindFans(const MeshCore& mesh) {
    DisjointSets fans(3 * mesh.Triangles.size());
    EdgeTable(MeshShape(mesh)).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        const auto cornerOf = [](const EdgeTable::Side& side, bool isLow) {
            return 3 * side.Owner + std::uint32_t(side.Rises == isLow ? side.Edge : NextCorner(side.Edge));
        };
        for (const EdgeTable::Side& side : sides.subspan(1))
            for (const bool isLow : {true, false})
                fans.unite_lock_free(cornerOf(sides[0], isLow), cornerOf(side, isLow));
    });
    return fans;
}

}  // namespace

DisjointSets FindLinkedFans(const MeshCore& mesh) {
    DisjointSets fans(3 * mesh.Triangles.size());
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k) {
            const Triangle* const n = t->Neighbor[k];
            if (!n || n->TableIndex < t->TableIndex || EdgeBack(*t, k) < 0) continue;
            for (const int corner : {k, NextCorner(k)})
                fans.unite_lock_free(3 * t->TableIndex + std::uint32_t(corner),
                                     3 * n->TableIndex + std::uint32_t(n->FindVertexIndex(t->Vertex[corner])));
        }
    return fans;
}

bool HasOnlyWholeFans(const MeshCore& mesh) {
    using namespace Multithread::TBBHelper;
    const auto addCorners = [](const auto& vertices, std::size_t count) {
        for (const MeshVertex* const v : vertices)
            Primitive::WalkFan(v->TriUsing, v, [&count](const Triangle&, int corner) { count += corner >= 0; });
        return count;
    };
    return ParallelReduce(MakeBlockedRange(mesh.Vertices), std::size_t(0), addCorners, std::plus<std::size_t>()) ==
           3 * std::size_t{mesh.Triangles.size()};
}

std::uint32_t SeparateFans(MeshCore& mesh, FanOf kind) {
    const DisjointSets fans = kind == FanOf::Links ? FindLinkedFans(mesh) : FindFans(mesh);
    const std::uint32_t count = mesh.Vertices.size(), none = fans.size();
    std::vector<std::uint32_t> keeper(count, none);  // the fan that keeps each vertex
    std::unordered_map<std::uint32_t, MeshVertex*> copies;
    for (std::uint32_t i = 0; i < fans.size(); ++i) {
        MeshVertex*& corner = mesh.Triangles[i / 3]->Vertex[i % 3];
        const std::uint32_t fan = fans.find(i);
        std::uint32_t& first = keeper[corner->TableIndex];
        if (first == none) first = fan;
        if (first == fan) continue;
        MeshVertex*& copy = copies[fan];
        if (!copy) {
            auto made = std::make_unique<MeshVertex>(*corner);
            mesh.Vertices.RecordNewElm(made.get());
            copy = made.release();
        }
        corner = copy;
    }
    if (!copies.empty()) mesh.UpdateTriUsing();
    return mesh.Vertices.size() - count;
}

}  // namespace kyl::Data::Surface::Details

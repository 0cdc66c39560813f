#include "kyl/data/surface/OrderByPlace_internal.h"

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/geometry/MortonCode_internal.h"

namespace kyl::Data::Surface::Details {

std::unique_ptr<GPolyhedron> OrderedByPlace(GPolyhedron& mesh, std::size_t firstVertex, std::size_t firstTriangle) {
    GPointDouble low, high;
    mesh.GetBoundingBox(low, high, /*force=*/1);
    const Math::MortonCells cells(low, high);
    const auto order = [&](auto& table, std::size_t first, const auto& placeOf) {
        if (first >= table.size()) return;
        std::vector<std::pair<std::uint64_t, std::uint32_t>> codes(table.size() - first);
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices(codes), [&](std::size_t i) {
            codes[i] = {cells.CodeOf(placeOf(*table[first + i])), std::uint32_t(first + i)};
        });
        std::ranges::sort(codes);
        const std::vector former(table.begin(), table.end());
        for (std::size_t i = 0; i < codes.size(); ++i) table.SetElm(first + i, former[codes[i].second]);
    };
    order(mesh.Vertices, firstVertex, [](const MeshVertex& v) { return v.Position; });
    order(mesh.Triangles, firstTriangle, [](const Triangle& t) { return t.Corner(0); });
    return std::make_unique<GPolyhedron>(mesh, /*withOptimStruct=*/false);
}

}  // namespace kyl::Data::Surface::Details

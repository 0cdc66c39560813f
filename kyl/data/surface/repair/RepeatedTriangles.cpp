#include "kyl/data/surface/repair/RepeatedTriangles_internal.h"

#include <algorithm>
#include <array>
#include <deque>
#include <utility>
#include <vector>

#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/data/surface/repair/GPolyhedronLinkRepair_internal.h"

namespace kyl::Data::Surface::Details {

bool RemoveRepeatedTriangles(MeshCore& mesh) {
    std::vector<std::pair<std::array<std::uint32_t, 3>, std::uint32_t>> byCorners;  // from the lowest one on
    const MeshShape shape(mesh);
    for (std::uint32_t i = 0; i < shape.Corners.size(); ++i) {
        std::array<std::uint32_t, 3> corners = shape.Corners[i];
        if (corners[0] == corners[1]) continue;  // one is lacking
        std::ranges::rotate(corners, std::ranges::min_element(corners));
        byCorners.emplace_back(corners, i);
    }
    std::ranges::sort(byCorners);

    std::vector<Triangle*> repeated;
    std::vector<bool> isRepeated(mesh.Triangles.size());
    std::deque<Triangle*> around;  // whose links may change
    for (std::size_t i = 1, first = 0; i < byCorners.size(); ++i) {
        if (byCorners[i].first != byCorners[first].first) {
            first = i;
            continue;
        }
        isRepeated[byCorners[i].second] = true;
        repeated.push_back(mesh.Triangles[byCorners[i].second]);
        around.push_back(mesh.Triangles[byCorners[first].second]);
        std::ranges::copy(repeated.back()->Neighbor, std::back_inserter(around));
    }
    if (repeated.empty()) return false;
    std::erase_if(around, [&](const Triangle* t) { return !mesh.Triangles.IsPresent(t) || isRepeated[t->TableIndex]; });
    mesh.RemoveTriFromPoly(repeated);
    RelinkOpenEdges(around, MatchFreeEdges);
    return true;
}

}  // namespace kyl::Data::Surface::Details

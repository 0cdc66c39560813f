// What the steps that join meshes share: searches for vertices and triangles.
#pragma once

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal {

// Finds vertices by their place. They stay where they are meanwhile; threads may search together.
class VertexFinder {
public:
    VertexFinder() = default;
    explicit VertexFinder(const std::vector<MeshVertex*>& vertices);
    MeshVertex* Find(const GPointDouble& p) const;  // of those that coincide with it the first in the table, or null

private:
    std::vector<std::pair<double, MeshVertex*>> m_ByHeight;  // along one direction
};

// In the order of the table. The condition is asked on several threads.
std::vector<Triangle*> TrianglesWhere(const MeshCore& mesh, const std::function<bool(const Triangle&)>& condition);

template <class Element>
void SortByIndexAndUnique(std::vector<Element*>& elements) {
    std::ranges::sort(elements, {}, [](const Element* e) { return e->TableIndex; });
    elements.erase(std::unique(elements.begin(), elements.end()), elements.end());
}

}  // namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal

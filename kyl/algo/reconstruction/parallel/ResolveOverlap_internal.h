// The steps of FuseParallelMeshingMeshes that leave each part of the surface to one mesh. Box k belongs to mesh k, and
// gauges may be null. Vertices coincide within the absolute accuracy.
#pragma once

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal {

// Crops each mesh to the triangles that lie wholly in its box less half the margin, turns overlapping pieces alike, and
// removes duplicates.
void ResolveOverlap(const std::vector<GBBox>& boxes, double margin, std::vector<Mesh>& meshes, Thermometer* progress);

// Where two boxes overlap, the later mesh loses the triangles that the earlier one covers: all their corners are its
// vertices, or one of their edges or corners lies inside of it. Those that meet it along its border stay.
void RemoveDuplicatedTriangles(const std::vector<GBBox>& boxes, std::vector<Mesh>& meshes, Thermometer* progress);

// Deletes triangles of the mesh, each listed once, and the vertices that only they used.
void RemoveTrianglesAndUpdateRelevantTriUsing(const std::vector<Triangle*>& triangles, Mesh& mesh);

// ---- Helpers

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
std::vector<Triangle*> TrianglesWhere(const GPolyhedron& mesh, const std::function<bool(const Triangle&)>& condition);

template <class Element>
void SortByIndexAndUnique(std::vector<Element*>& elements) {
    std::ranges::sort(elements, {}, [](const Element* e) { return e->TableIndex; });
    elements.erase(std::unique(elements.begin(), elements.end()), elements.end());
}

}  // namespace kyl::Algo::Reconstruction::FuseParallelMeshingMeshesInternal

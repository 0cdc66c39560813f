// The edges of a mesh that follow a contour, and the marks that they get in the end.
#pragma once

#include <utility>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// In any order, each in the direction of the contour.
struct ContourTrace {
    std::vector<std::pair<MeshVertex*, MeshVertex*>> Edges;
    bool IsClosed = false;  // the contour is, so its edges should be
};

// Whether an end of the trace lies within the mesh, where it parts nothing.
bool HasLooseEnd(const ContourTrace& trace);

// Marks these edges and no others. A closed contour whose trace has a loose end is first closed along other edges, see
// CloseContourOnMesh.
void MarkExactly(Mesh& mesh, const std::vector<ContourTrace>& traces, const Thermometer* onlyForStop = nullptr);

// Splits the triangles under a line that lies on the mesh, each step of it in one triangle, and so makes it a chain of
// edges. The surface stays as it is. Gives the vertices at the line's points; none when it can't be inserted. New ones
// take what the mesh carries at their places. The mesh gets a search octree.
std::vector<MeshVertex*> InsertLaidLine(Mesh& mesh, const Multiline& laid);

}  // namespace kyl::Data::Surface::Details

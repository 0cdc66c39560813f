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
void MarkExactly(Mesh& mesh, const std::vector<ContourTrace>& traces);

}  // namespace kyl::Data::Surface::Details

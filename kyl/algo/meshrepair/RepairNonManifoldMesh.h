// Makes a mesh manifold.
//
// Of triangles that are there twice the same way round, one stays. If there is a back for the other, the two go
// together, or both stay if only topological errors are repaired; so of two solids with a further sheet between them,
// one may come open. Single backs go where the surface goes on around them. Links that contradict the corners are made
// anew. Where several fans of triangles meet in a vertex, or several sheets in an edge, each gets vertices of its own
// in the same place; so a sheet that ended at another has a border there. Others go only where they cross or touch each
// other, or lack a corner. The holes that they leave are filled; what goes at a border of the mesh leaves none.
//
// Where solids stand wall to wall and one is inside out, the wall is there twice the same way round, too. Both stay if
// only topological errors are repaired. Else they cross each other: one goes, and leaves a solid open.
//
// Ten thousand edges around a hole take a few seconds. A cut through a vertex with thousands of slivers leaves so many.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::MeshRepair {

struct RepairNonManifoldMesh {
    struct Input {
        bool RepairOnlyTopologicalError = false;         // leaves triangles alone that only cross each other
        General::Thermometer* TheThermometer = nullptr;  // may be null
    };
    struct InOut {
        Data::Surface::Mesh* Mesh = nullptr;
    };
    struct Output {
        std::vector<Data::Line::Multiline> UnfilledContours;
        std::uint32_t ChangedVertexCount = 0;  // removed and added ones
    };
    enum class ExitCode {
        Success = 0,
        NothingToRepair = 1,
        NotAllFilled = 2,     // the mesh is manifold, but open where it was closed, or nothing is left of it
        UnexpectedError = 3,  // also after a stop, which may leave holes once triangles are gone
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::MeshRepair

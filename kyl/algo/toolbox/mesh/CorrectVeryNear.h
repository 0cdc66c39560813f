// Prepares a mesh for polylines that are to become edges of it: vertices very near them would leave slivers.
//
// A vertex at a point of a polyline, within the absolute accuracy, goes exactly there. Any other very near one on a
// border goes to a point of the polyline that lies on its half of a free edge, or else onto the line of the nearest
// segment. One inside the mesh is collapsed onto a neighbour; if it can't be, and is within ten times the accuracy, it
// is pushed away by as much. No triangle is turned over or loses its area: such a move is left out.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshToolbox {

struct CorrectVeryNear {
    struct Input {
        const std::vector<Multiline>& Lines;
        // What is very near; each collapse may move the surface by a third of it. With 0, very near is 100 times the
        // absolute accuracy, at most a tenth of the segment's length, and the surface may move by a fifth of that
        // length.
        double Distance = 0.0;
    };
    struct InOut {
        Mesh& MeshToCorrect;  // has its search octree afterwards
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,  // a vertex inside the mesh was very near
        EmptyMesh = 1,
        NoLines = 2,
        NothingNear = 3,           // no cell of the mesh's octree is near the lines
        NoInteriorVertexNear = 4,  // others may have moved
        ExceptionCaught = 5,       // what was done so far stays
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::MeshToolbox

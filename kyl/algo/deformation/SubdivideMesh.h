// Splits the edges of the selected triangles of a mesh, in place, until none is longer than a size.
//
// Around each new vertex the mesh is made anew, so that the triangles are well shaped. The surface moves by less than
// half the size for it, and creases stay. Where new triangles would cross others, as in a thin curved wall, it
// stays as it was, and gets more of them. Edges remain longer where a new vertex would come within half the size of a
// border that is kept. Triangles without area don't multiply: those that are too long and have a corner on an edge are
// flipped away, or deleted from a border that is split.
#pragma once

#include <cstdint>
#include <numbers>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Deformation {

struct SubdivideMesh {
    struct Input {
        double SizeMax = 0.0;    // above 0
        bool SplitFree = false;  // also edges on the border of the mesh or of the selection; else that border is kept
        // Between normals: beyond it an edge is a crease. The mesh's own edge marks are lost, unless this is pi and all
        // is selected: then they are the creases.
        Unit::Radian LimitAngle{std::numbers::pi};
        General::Thermometer* Thermo = nullptr;
        std::vector<Data::Line::Multiline> BorderTable = {};  // more borders to keep
        bool PreserveGeometry = false;  // new vertices go onto the surface as it was, and its sharp folds stay
    };
    struct InOut {
        Data::Surface::Mesh* Mesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        Error = 1,  // also when stopped; the mesh is as it was
        InvalidSizeMax = 2,
        EmptyMesh = 3,
        NoSelectedTriangle = 4,
        BorderConstraintsFailed = 5,  // such as a border with a point that isn't finite; no edge is split
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation

// Makes a mesh honour polylines: it passes through breaklines, gets holes at exclusions, and ends at a boundary.
//
//     using Type = ConstrainMesh::ContourType;
//     using Mode = ConstrainMesh::ConstraintMode;
//     const std::vector<ConstrainMesh::Constraint> constraints{{kerb, Mode::Fit, Type::Breakline},
//                                                              {house, Mode::Cut, Type::Exclusion}};
//     ConstrainMesh::InOut inOut{terrain};
//     const auto [output, code] = ConstrainMesh::Compute({.Constraints = constraints,
//                                                         .Direction = GVector3::ZDir,
//                                                         .ProjectBreaklinesAlongDirection = true}, inOut);
//
// Each line is projected onto the mesh, and becomes a chain of its edges. Breaklines come first, then the boundary, the
// exclusions that are cut, and those that are fitted. Where fitted lines cross, the earlier one decides the height.
// A cut splits triangles, and only vertices very near a line give way: what stays keeps its shape, textures and
// colours. Contours must not cross themselves. Vertices in one place are welded, so that seams are no gaps.
//
// A line gets a point on each edge that it crosses, and the time grows with these points. Where thousands of slivers
// meet in a vertex, a line across them makes thousands of triangles more. Time and memory also grow with the whole
// mesh, however short the lines: give them all in one call.
//
// A line is passed over, and is missing from the output, when its projection misses the mesh; so is a boundary all
// around it. Exclusions and boundaries are meant for open surfaces: a closed piece of the mesh that no line cuts is
// dropped.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Reconstruction {

struct ConstrainMesh {
    enum class ContourType : std::uint8_t {
        Breakline = 0,  // open or closed; always fitted
        Exclusion = 1,  // closed; what lies inside is removed
        Boundary = 2,   // closed, and one at most; what lies outside is removed
    };
    enum class ConstraintMode : std::uint8_t {
        Cut = 0,  // the new border stays on the surface
        // It is moved onto the line. Where a boundary overhangs the mesh or one of its holes, the mesh is extended up
        // to it, and then has its holes filled.
        Fit = 1,
    };
    struct Constraint {
        Multiline Line;
        ConstraintMode Mode = ConstraintMode::Cut;
        ContourType Type = ContourType::Breakline;
    };

    struct Input {
        const std::vector<Constraint>& Constraints;
        std::optional<GVector3> Direction = {};  // of the projection; none: each line's average normal
        bool CutAlongDirection = false;          // false: lines in the mode Cut are projected along z
        // False: to the closest points of the mesh, which are then moved onto the line, but for those on a border. That
        // is right beside upright walls, but not along their very edge: lines that scatter about it are mostly refused,
        // since the mesh would run through itself. Two lines along each other, with other points, are refused as well,
        // or leave overhangs, as may any line on rough ground. True: along the Direction, and so through the whole
        // line. On open ground that is the surer way, with z, and the one for two such lines. But z sees upright walls
        // edge-on, and draws the ground up or down to lines a little off them, with Success: for a wall's edge, take a
        // Direction that looks down at the wall aslant.
        bool ProjectBreaklinesAlongDirection = false;
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;  // edited in place, for all handles that share it
    };
    struct Output {
        std::vector<Multiline> ProjectedLines;  // on the mesh as it was before they were fitted, in the order above
    };
    // The codes 1 to 5 leave the mesh untouched, and 6 puts a copy of it back. After 7 it keeps what was done.
    enum class ExitCode : std::uint8_t {
        Success = 0,
        EmptyMesh = 1,
        NoConstraint = 2,
        InvalidDirection = 3,
        InvalidConstraint = 4,  // an empty line, an open exclusion or boundary, an unknown type or mode
        SeveralBoundaries = 5,
        // A contour doesn't part the mesh, nothing is left, it can't be extended, or it would be folded.
        ConstraintApplicationFailed = 6,
        UnexpectedError = 7,  // also after a stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Reconstruction

// Pulls a mesh onto a cloud, in place, and refines it where it bends: from a rough shape to a smooth surface that runs
// through the middle of the noise.
//
//     RemeshWithCloudInterpolated::InOut inOut{mesh};
//     RemeshWithCloudInterpolated::Compute({.Cloud = scan, .DeviationError = 0.05, .DistanceWrongPoint = 2.0}, inOut);
//
// There are up to eight rounds, each of which may halve an edge. The deviation tells where to refine, and is no bound
// on the distance of the points: detail that leaves the corners of the triangles unmoved stays unseen, and a bump less
// than two edges wide keeps only a part of its height, so take a mesh with shorter edges there. Triangles that are
// turned against their neighbours are turned over. Vertices that no triangle uses are deleted. Colours and textures
// follow. Afterwards all vertices are selected, and the mesh has a search octree if it had one. The result doesn't
// depend on the number of threads.
//
// It is for meshes that are still rough, and leaves the rest as it is: a vertex stays where the mesh around it runs
// through the middle of the points, and nearly all of these lie within the deviation. So a model keeps its sharp edges
// and flat faces where the scanned part has them. That takes five points for each vertex: a mesh that runs through the
// points themselves gets a little smoother, and may end farther from them. Sharp edges that have to change become
// uneven; take AvoidLateSmoothing for machined parts, which mostly halves that.
//
// Only what was scanned moves, so the mesh must lie where its scan is: bring a part there by Registration::BestFit.
// Where a scan lies farther off than a wall is thick, its points are nearest to the other side, and pull that. Weld
// open seams first: they are borders, which stay unless these may move.
//
// Where the mesh has to change, and more than a quarter of that surface is long slivers, as in a CAD export, or more
// than half with the triangles beside them, as in a plate with holes, these become about as many even triangles first.
// Sharp edges are kept; vertices in round and flat faces aren't, not even a few that would fit. That isn't done beside
// edges that are marked, nor where vertices come unselected, unless only the selected triangles count.
//
// Vertices go only so far, and triangles are made only where, the mesh doesn't come to cross itself.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/Fwd.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Polish {

struct RemeshWithCloudInterpolated {
    struct Input {
        const PointCloud& Cloud;  // only read
        // An edge is split when the surface bulges so far from it. With 0 nearly all are, up to the number below.
        double DeviationError = 0.0;
        double MinimalTriangleSize = 0.0;  // edges shorter than twice this aren't split
        // The splitting stops there, wherever it has got to: the budget isn't spread evenly. Growing borders may add
        // more, and so may the even triangles that replace slivers.
        std::int32_t MaximalNumberOfTriangle = 1'000'000;
        // Points farther from the mesh don't count. 0: the mean length of its edges; none: all count, stray ones too.
        // Give it where a scan shows more than the mesh has, such as another part: that would draw out the surface.
        std::optional<double> DistanceWrongPoint = {};
        // Between a point's scanning direction and its triangle's normal; only if all points have such a direction.
        std::optional<Unit::Radian> MaxAngle = {};
        bool MoveFreeBorders = false;  // else their vertices stay, and their edges whole
        // They move, and the mesh grows onto the points beyond them, but not where it would come to cross itself.
        // Without a distance, it also spans what lies between far points. Should growing spoil the mesh, the refinement
        // begins again without it: the borders then only move, and the exit code is still Success.
        bool ExtendFreeBorders = false;
        // Else vertices stay that have no point within DistanceWrongPoint, and then all others take part. With it, or
        // without a distance, vertices stay that come unselected. Without it, vertices also stay in parts that weren't
        // scanned and are more than a quarter of the surface; smaller ones go with what lies around them. Large
        // triangles that were scanned in part are split for that.
        bool MoveNonCoveredVertices = false;
        // Only the corners of the selected triangles move. Without it, all triangles end as selected; with it, the
        // selection is given back only along with one of the next two.
        bool WorkOnSelection = false;
        bool ReorganizeOnSharpEdges = false;  // flips more, and allows thinner triangles, so that edges follow creases
        bool AvoidLateSmoothing = false;      // the same, and the mesh isn't smoothed after it was pulled
        Thermometer* ProgressBar = nullptr;   // may be null
    };
    struct InOut {
        Mesh& MeshToRemesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyCloud = 1,
        EmptyMesh = 2,
        InvalidParameters = 3,  // a length is negative, or no number
        UnexpectedError = 4,    // or a requested stop; the mesh stays as it came
    };

    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Polish

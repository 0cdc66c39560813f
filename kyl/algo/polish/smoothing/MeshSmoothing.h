// Smooths the selected vertices of a mesh in place, and on request flips edges and adds triangles where it bends.
//
//     MeshSmoothing::Compute({.Intensity = 10, .MaxDistance = 0.05, .NeighborLevel = 2}, {mesh});
//
// Each iteration moves the vertices towards the mean of their neighbours, but turns no triangle by more than 30 degrees
// in doing so. They go less far where triangles would come to cross, as in thin walls, and edges stay where a flip
// would. Edges sharper than a RefineSharpEdgeAngle stay, too, and so do free borders unless they are to be smoothed.
// Vertices keep their indices unless the mesh has to be decimated; new ones come behind them.
//
// Textures, colours and extra data stay in their places where a MaxDistance holds the vertices to the mesh as it was,
// and where nothing but inner vertices moves. Else they go with the vertices, and follow flips and splits. Afterwards
// the vertices have normals, and the mesh has a search octree if it had one.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Polish {

class MeshSmoothing {
public:
    enum class DistanceMode : std::uint32_t {
        Projection = 0,      // from the surface of OriginalMesh
        OriginalVertex = 1,  // from where the vertex was at first
    };

    struct Input {
        std::uint32_t Intensity = 1;  // the number of iterations; with 0 there is only the last refinement
        // Gives back the volume that an iteration has taken away. It pushes to one side only, that on which more was
        // lost: the ridges of a solid are kept, and its grooves fill.
        bool KeepDetails = false;
        // Their vertices move along them, and at the end their thinnest ears go, see RemoveFlattenedTriangles.h. That
        // rounds the corners of a sheet, whatever the MaxDistance: it doesn't hold them as long as they slide on it.
        bool SmoothFreeBorders = false;
        // How far an iteration may leave a vertex; negative for no limit. What the last refinement adds isn't held to
        // it. No place of a triangle ends farther than some 1.8 times that from the surface, nor the other way round.
        // But with 0, vertices only slide on it.
        double MaxDistance = -1.0;
        std::optional<Data::Surface::Mesh> OriginalMesh = {};  // with a search octree; else the mesh as it comes in
        MeshSmoothing::DistanceMode DistanceMode = MeshSmoothing::DistanceMode::Projection;
        bool IsComplexSurface = false;  // projects on the smooth patches over OriginalMesh and its vertices' normals
        // With it edges are flipped, in chains that may make things worse so many times on their way; 2 or 3 is usual.
        // Only sharp edges stay.
        std::optional<std::uint32_t> NeighborLevel = {};
        Unit::Radian MinTriangleAngle{1.0471975511965978e-4};  // that flips and the decimation may make; not 0

        // Either of these two turns the refinement on: selected triangles are split in each iteration, and in up to 20
        // passes at the end. New vertices lie on the smooth surface through the old ones.
        double RefineDeviation = -1.0;  // of that surface from an edge; negative for none
        std::optional<Unit::Radian> RefineMaxAngle =
            {};  // between neighbours' normals; sharp edges and slivers may stay above
        // Between normals, above which an edge is sharp and stays, also without refinement. Without a value, or with 0,
        // only folds beyond 154 degrees are. Then a refinement takes coarse bodies for round: only a MaxDistance keeps
        // a cone from swelling to a multiple of its volume.
        std::optional<Unit::Radian> RefineSharpEdgeAngle = {};
        // The refinement stops beyond it, and the mesh is decimated to half as many vertices, as far as MeshQuickReduce
        // can: one with borders may stay above.
        std::optional<std::uint32_t> MaximumTrianglesCount = {};
        Thermometer* Thermo = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh Mesh;  // shares the caller's
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        TooManyTriangles = 2,  // at the start already
        OriginalMeshWithoutSearchTree = 3,
        // Broken links; a refinement to a deviation or an angle of 0 without MaximumTrianglesCount, which has no end; a
        // negative Intensity that became unsigned; flips or splits that have made triangles cross, as now and then
        // where sheets meet in double edges; an error or a requested stop. The mesh is as it was, but for a decimation
        // that failed.
        SmoothingFailed = 4,
    };

    static ExitCode Compute(const Input& iParam, InOut ioParam);
};

}  // namespace kyl::Algo::Polish

// One mesh from two that overlap, such as two scans of one part.
//
//     StitchMeshes::InOut meshes{base, overlapping};
//     StitchMeshes::Compute({.ToleranceDistance = 0.2, .ReorganizeSewingZone = true}, meshes);
//
// What lies of the overlapping mesh on the base is cut away along the base's free borders, outline and holes alike, and
// the rest is sewn to these borders. Near the seam both meshes are bent to meet half way. Where they are farther apart
// than the tolerance, or face opposite ways, the seam stays open; meshes that never meet become pieces of one.
// Where triangles at the seam cross or leave a gap, as beside sharp edges, those around make room for new ones. Short
// slots of the part pass for such gaps where they are hardly wider than the tolerance.
// A border of the base that passes close to a border or a sharp edge of the other mesh is laid onto it. Where the two
// borders run side by side within the tolerance, as when both scans end before a sharp edge of the part, the gap is
// filled; but not from one side of a thin wall to the other. Parts of one mesh that were cut along its edges are joined
// as they were, without cutting anything. Choose the tolerance just above the gap between the meshes, and for scans the
// distance between their points, since their borders are ragged. Even so, one stitch in fifteen leaves a hole of a
// triangle or two with Success: MeshHole::AllOf finds it. A tolerance of several edges may fold the seam on creased
// ground.
//
// Cracks no wider than files round places, where a row of edges lies along a longer one, are closed first.
// The base loses only unused vertices, folded border triangles, and closed crumbs (up to a hundredth of its largest
// piece) that the other mesh touches and has no triangle of. Scraps that the cut leaves within the tolerance of the
// rest go, too. What is left of a cut triangle has its texture and extra data; equal textures become one. Time is
// linear in the meshes and their borders, of which an edge takes as long as a dozen triangles. The result is the same
// on any number of threads.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Fusion {

class StitchMeshes {
public:
    struct Input {
        double ToleranceDistance = 0.0;  // within which the overlapping mesh lies on the base; above 0
        // Either of these two flips edges within two rings of the seam, and places the vertices there between the two
        // surfaces, as far as no triangles come to cross. That wears off sharp edges by up to the tolerance, and in
        // places twice that. Without them the seam has the thin triangles that cutting leaves.
        bool ModifySewingZone = false;        // smooths there, too, unless its flips would make triangles cross
        bool ReorganizeSewingZone = false;    // flips more thoroughly
        bool MeanOverlappingSurface = false;  // in all the overlap, the base moves half way to the other mesh
        // Set: only what faces alike overlaps, so the two sides of a thin wall stay apart. Else the meshes are first
        // oriented alike, for which either may be turned over.
        bool KeepTriangleOrientation = false;
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {              // after a success, each has a search octree if it had one
        Mesh& BaseMesh;         // receives the result
        Mesh& OverlappingMesh;  // keeps its triangles that lie on the base, wholly or in part
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        BadToleranceDistance = 1,
        BothMeshesEmpty = 2,
        OneMeshEmpty = 3,  // the other is in BaseMesh then: the handles are exchanged if need be
        // Both handles share one mesh, and nothing is changed. Or an error or a requested stop: the meshes are sound,
        // and stitched as far as the work had got.
        StitchingFailed = 4,
        // Stitched, but the result lacks surface that one of the meshes had, over three tolerances or more; or a gap at
        // the seam, however narrow, could only be filled in part; or a border that lies on the other mesh, or beside
        // its border, is still open. Each leaves a hole, or a face twice. Where closing some gaps would lose surface,
        // or open others, the whole seam stays as it was cut: triangles may cross elsewhere, too. An open ring of more
        // than 50 edges passes for an outline or a slot of the part, with Success.
        SurfaceLost = 5,
        // Stitched, but some triangles of the result lie on each other or cross, which neither mesh had: mostly at the
        // seam, where the tolerance is longer than the edges. A few small ones that lie back on their neighbours there
        // pass with Success.
        SurfaceTwisted = 6,
    };

    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Fusion

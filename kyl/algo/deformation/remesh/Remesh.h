// Makes the triangles of a mesh even, in place: edges of about one length, or of a length that suits the curvature.
//
//     Remesh::InOut inOut{mesh};
//     const auto code = Remesh::Compute({.IsProjectionNeeded = true, .TargetEdgeLength = 2.0}, inOut);
//
// An iteration halves a long edge once, so edges of 2^n times the wanted length need n iterations and a few more.
// Slivers are halved, too, before most of them go: many of them take two or three times as long as even triangles.
// Without PreserveSharpEdges, these get round: at right angles by about an edge's length, at the corners of thin walls
// by two or three, and a wedge as thin as a blade gets shorter by up to five. Where a wall is thinner than the edges
// are long, its sides may come to cross. Vertices are then moved apart at the end. Where triangles would still cross or
// lie on each other, and didn't before, or a closed piece would lose a third of its volume, gain half of it or turn
// inside out, all is done again, and the surface there keeps its shape: bends lose vertices only where they are
// straight or gently round, and flat faces get new triangles in them, as do round ones of needles. So it does when
// adaptive, where the surface would move by more than twice the tolerance and 0.6 of the minimum length; but beside
// such places, up to a fiftieth of a machined part still moves by mostly two to four times as much, and a few corners
// by seven. The last places where all that doesn't help get their triangles back, as far as the next edges that stayed;
// if these are most of the mesh, the code tells. Triangles that crossed or lay on each other before may still do so, in
// the same places: once they are split, these are more pairs of smaller ones.
//
// Triangles that are turned against their neighbours, as in some files, are turned back; after a failure, such a mesh
// is as it was. Where they can't all agree, as on a Moebius strip, the surface gets a border across it: both its sides
// stay together unless free edges are remeshed, too.
//
// Textures, colours and extra data follow. The seams of a texture are kept like sharp edges, so where most edges are
// seams, the mesh gets hardly coarser. Where the surface keeps its shape, so does a texture that bends in a flat face.
// Colours and values lie on the vertices, and blur where they change from one to the next: new edges half as long as
// the old ones show most of such patterns, and edges a third as long nearly all. A search octree is made anew at the
// end.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Deformation {

struct Remesh {
    struct Input {
        // Free edges are split and collapsed too, which may cut the corners of a border and close a tiny hole.
        bool RemeshOnFreeEdges = false;
        // Only the selected triangles. Afterwards those vertices are selected that have no other triangle.
        bool UseSelection = false;
        bool IsProjectionNeeded = false;  // vertices go back onto the surface as it was; without, it shrinks a little
        // They are only split, and their vertices stay. None is where a noisy scan runs through itself beside itself.
        bool PreserveSharpEdges = false;
        double SharpEdgeAngle = 30.0;   // between normals, in degrees; above 0, also when it isn't used
        bool Adaptive = false;          // a length for each vertex, from its curvature and the last three values
        double TargetEdgeLength = 0.0;  // when not adaptive; 0: the mean of the mesh
        double MinEdgeLength = 0.0;     // at most the maximum
        double MaxEdgeLength =
            0.0;                 // also in flat regions, and where the surface keeps its shape; above 0 when adaptive
        double Tolerance = 0.1;  // aimed at, between triangles and curved surface; above 0, also when not used
        std::uint8_t Iterations = 10;  // at most: with sharp edges, it ends when further ones only repeat the last
        Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::Mesh& Mesh;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,  // the parameters are checked first
        InvalidTargetEdgeLength = 2,
        InvalidMinEdgeLength = 3,
        InvalidMaxEdgeLength = 4,
        MinAboveMaxEdgeLength = 5,
        InvalidTolerance = 6,
        InvalidSharpEdgeAngle = 7,
        // Triangles would cross or lie on each other in spite of all care, or the edges are too long for most of the
        // mesh: then all triangles stay. Or an operator failed: then the changes made so far stay.
        BadTopology = 8,
        UnexpectedError = 9,  // also when the user stops it; the mesh is as it was
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation

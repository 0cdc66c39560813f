// Makes the triangles of a mesh even, in place: edges of about one length, or of a length that suits the curvature.
//
//     Remesh::InOut inOut{mesh};
//     const auto code = Remesh::Compute({.IsProjectionNeeded = true, .TargetEdgeLength = 2.0}, inOut);
//
// An iteration halves a long edge once, so edges of 2^n times the wanted length need n iterations and a few more.
//
// Without PreserveSharpEdges, these get round, by about the length of an edge. Bends stay where that would take much of
// the thickness of a wall, right angles where it is thinner than four edges are long; or where an adaptive mesh would
// leave the surface by clearly more than the tolerance and half the minimum length. They lose vertices only where they
// are straight or gently round. So a scan far finer than the edges stays as fine on thin walls. If most of the mesh
// would, it is refused: such are noisy scans of thin sheets, whose noise counts as bends. Where a scan runs through
// itself, it isn't untangled. No edit makes triangles cross or lie on each other; those that did before may still do
// so, in the same places, and there a vertex may stay a little beside the surface. Where sheets touch along an edge,
// both keep it.
//
// Round walls of solids keep their shape with edges up to four times their diameter, open tubes may lose it sooner. The
// mean length, which 0 stands for, is more than that where a long tube from CAD is made of slivers: give a length
// there.
//
// Triangles that are turned against their neighbours, as in some files, are turned back; after a failure, such a mesh
// is as it was. Where they can't all agree, as on a Moebius strip, the surface gets a border across it: both its sides
// stay together unless free edges are remeshed, too.
//
// Textures, colours and extra data follow. The seams of a texture are kept like sharp edges, so where most edges are
// seams, the mesh gets hardly coarser, and far longer edges are refused. Colours and values lie on the vertices, and
// blur where triangles grow; edges a third as long as the old ones keep nearly all patterns. A search octree is made
// anew at the end.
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
        // They are only split, and their vertices stay, also where a noisy scan runs through itself.
        bool PreserveSharpEdges = false;
        double SharpEdgeAngle = 30.0;   // between normals, in degrees; above 0, also when it isn't used
        bool Adaptive = false;          // a length for each vertex, from its curvature and the last three values
        double TargetEdgeLength = 0.0;  // when not adaptive; 0: the mean of the mesh
        double MinEdgeLength = 0.0;     // at most the maximum
        double MaxEdgeLength =
            0.0;                 // also in flat regions, and where the surface keeps its shape; above 0 when adaptive
        double Tolerance = 0.1;  // aimed at, between triangles and curved surface; above 0, also when not used
        std::uint8_t Iterations = 10;  // at most: with sharp edges, it ends once hardly any edge is split or collapsed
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
        // More triangles would cross or lie on each other than before, in spite of all care, or the edges are too long
        // for most of the mesh: then all triangles stay. Or an operator failed: then the changes made so far stay.
        // Edges are never too long for an adaptive mesh or a selection.
        BadTopology = 8,
        UnexpectedError = 9,  // also when the user stops it; the mesh is as it was
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation

// The two stages of GPolyhedron::SeparateSharpEdges. Both change a mesh in place.
#pragma once

#include "kyl/data/surface/MeshCore.h"

namespace kyl::General {
class ThermProgress;
}

namespace kyl::Data::Surface {

// Whether the normal is that of an exact shape, and not an estimate.
inline bool HasGivenNormal(const Primitive::MeshVertex& v) { return v.GetCompressedNormalType() == 0; }

// Cuts the mesh where the compressed normals of neighbours, which must be up to date, have a lower cosine; but not
// between two vertices with given normals. Each side of a cut gets vertices of its own. Takes a step of progress for
// each vertex and each triangle. (GPolyhedronSharpEdges.cpp)
void RemoveLinksBetweenSharpEdges(GPolyhedron& mesh, double cosine, General::ThermProgress& progress);

// Around a new vertex, triangles are made anew together.
struct EdgeSplitting {
    double FlatCosine = 0.999999;  // the least, between their normals where the mesh has no given ones
    int Depth = 6;               // how many behind each other; where thousands meet in a vertex, more spare many splits
    bool KeepsExtraData = true;  // new triangles get that of those that they replace, texture coordinates included
};

// Halves edges until none is longer than a size, or 1.42 times that where the mesh folds back. New vertices between
// given normals go onto the smooth surface that these describe, which stretches edges; in a mesh without such
// normals they go onto the original, of which the mesh is a copy without search octree. The gauge, which may be null,
// is only asked for a stop then. (LongEdgeSplitting.cpp)
void SplitLongEdges(GPolyhedron& mesh, double squareSize, const GPolyhedron& original, General::ThermProgress& progress,
                    Thermometer* gauge, const EdgeSplitting& how = {});

}  // namespace kyl::Data::Surface

// Operations on a few triangles of a mesh, which algorithms use between them. See GPolyhedron.h for the mesh itself.
//
// Search structures may be null; else they follow the edit. The sources are those of the same themes of GPolyhedron.
#pragma once

#include <array>
#include <deque>
#include <functional>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Primitive {
struct VSommet;
}

namespace kyl::Data::Surface::GPolyhedron2 {

using Primitive::TriangleSearch;

// ---- Edges and borders (GPolyhedronEdges.cpp)

struct SwitchFlag {  // added up
    enum : unsigned short {
        KeepOctree = 1,            // keeps the search octree in step
        ListAsInserted = 2,        // appends both triangles to the mesh's Inserted list
        UnlessWithScratch = 0x10,  // KeepOctree holds only for triangles without scratch pointer
    };
};
struct SwitchResult {
    enum : int {
        Done = 0,
        NoNeighbours = 1,
        Forbidden = 2,    // the edge is marked, or the new one exists
        Flat = 3,         // a triangle would have no area
        BrokenLinks = 4,  // around a corner
    };
};
// Replaces the edge between two triangles by the one between their opposite corners, where nothing speaks against it.
// GPolyhedron::FlipEdge also flips marked edges, and doesn't look at the result. With both, textures stay in their
// place.
int SwitchEdge(Triangle* t1, Triangle* t2, unsigned short flags);

struct BorderWalkMode {  // what to do about one-sided links
    enum : short {
        CutLinks = 0,
        CompleteLinks = 1,
        AcceptNoDamage = 2,  // nor a triangle of the other orientation
    };
};
struct BorderWalkResult {
    enum : short { Found = 0, NoBorder = 1, NoBorderButMended = 2, Unfit = 3 };
};
// From a free edge of a triangle to the next one of the same border, turning around its corner "vertex", which is one
// end of the edge. Triangles passed go into the list, which may be null.
short NextFacetOnContour(const Triangle* t, short edge, short vertex, Triangle*& nextTriangle, signed char& nextEdge,
                         signed char& nextVertex, Collection::TableSimpleOf<Triangle>* passed, short mode);
// Whether a border vertex met behind a corner lies within a distance of the triangle, and over it.
int ContourComesBackOverTriangle(const Triangle& t, int vertex, double distance);

// ---- Meshing around a vertex (GPolyhedronInsertion.cpp)

// Fans the triangles from a contour to a vertex, and deletes those inside it. Gives the triangles at both ends. Throws
// ImpossibleOperation when there is none.
void RemeshContour(GPolyhedron& mesh, std::deque<Primitive::VSommet>& contour, MeshVertex& v, Triangle*& first,
                   Triangle*& last, const GVector3* normal, TriangleSearch* search);
// The side from which the vertices of a hole's contour were scanned. The normal stays when they don't know at least
// three directions that span a cone.
void ContourHoleNormal(const std::vector<MeshVertex*>& contour, GVector3& normal);
// Lists triangles that fill a hole, as seen from that side, or else along the normal, which may be null for z. The
// contour runs counter-clockwise, and its last vertex is joined to its first one. The mesh isn't changed; "region" may
// name triangles that will be gone by then. 0, or 1 when some part can't be filled without crossings or double edges.
int FillContourHole(std::vector<MeshVertex*> contour, const GVector3* normal,
                    std::vector<std::array<MeshVertex*, 3>>& triangles,
                    const std::deque<Primitive::VSommet>* region = nullptr);
// Meshes anew what lies behind an edge, as seen in a frame. 1 when it did, and t is gone; else 0.
int RemeshOnEdge(Triangle* t, int edge, const Matrix3x3* frame, int depth, double tolerance, Triangle** first,
                 Triangle** last, TriangleSearch* search, int attrib);
// The same for what lies behind the edge between a triangle to be removed, which has the corner v, and the one across:
// it runs through the edge from b to a.
int RemeshEdgeWithMeanNormal(GPolyhedron& mesh, Triangle* removed, Triangle* across, TriangleSearch* search, int depth,
                             MeshVertex* a, MeshVertex* b, MeshVertex& v, Triangle** first, Triangle** last);

// ---- Meshes from loose triangles (kyl/io/surface/import/)

// Turns triangles over until neighbours are oriented alike, each piece as most of its area was.
// Links that can't agree, as on a Moebius strip, are cut.
void CheckInvertPolyTri(GPolyhedron& mesh);
// For algorithms that only read a mesh, and need it oriented: a handle that borrows the mesh when it is so, or else one
// of a copy that was turned like this.
Mesh OrientedAlike(const GPolyhedron& mesh);

// As the operations of GPolyhedron, but also from memory: see MemorySources.h. The deviations and the angle,
// which is in degrees, are those of the reduction; the pointers may be null.
std::unique_ptr<GPolyhedron::MeshTable> ReadExplodedPoly(const General::KylString& path, const General::KylString& log,
                                                         void* memory, int& err, General::Thermometer* progress,
                                                         unsigned format, double accuracy, bool orient);
std::unique_ptr<GPolyhedron::MeshTable> ReadExplodedPolyAndReduce(
    const General::KylString& path, const General::KylString& log, void* memory, int& err,
    General::Thermometer* progress, unsigned format, double accuracy, double deviation, int flags, Cloud::GCloud* cloud,
    const int* step, const double* sharpEdgeDeviation, const double* sharpEdgeAngle);

// Asked before a reworked patch goes into its mesh, with a copy of it in its place. Gives the triangles that don't fit,
// by their indices; so many will do. As long as there are any, the patch stays as it was.
using PatchTest = std::function<std::vector<std::uint32_t>(const GPolyhedron& patch, std::size_t enough)>;

// ---- Stretching (GPolyhedronStretch.cpp)

// Opens folds, where neighbours' normals have a cosine below the limit, by moving selected vertices. 0; 1 smoothing
// failed; 2 all was taken back.
int StretchPoly(GPolyhedron& mesh, bool keepNewVertices, double foldCosine, General::Thermometer* progress);
struct StretchPatchResult {
    enum : int { Done = 0, Failed = 2 };
};
// The same for a patch of the mesh, whose list then holds its new triangles.
int StretchPatch(GPolyhedron& mesh, std::vector<Triangle*>& patch, bool keepNewVertices, TriangleSearch* search,
                 char* ignored, General::Thermometer* progress, const PatchTest& findMisfits = nullptr);

// ---- Smooth patches (GPolyhedronContinuous.cpp)

// Replaces a patch by a finer one on the same border, and empties the list. It is curved by the normals of the patch's
// vertices, and stays flat where they have none. A tension of 1 continues the mesh around, less is flatter, 2 bulges,
// and 0.001 only refines. So it does, too, when no curved patch is found that fits. 0; or 1, and nothing is changed,
// when the patch is empty, has no border, or fits in no way.
int ReplaceContinuous(GPolyhedron& mesh, std::vector<Triangle*>& patch, double tension, TriangleSearch* search,
                      char* ignored, General::Thermometer* progress, const PatchTest& findMisfits = nullptr);

}  // namespace kyl::Data::Surface::GPolyhedron2

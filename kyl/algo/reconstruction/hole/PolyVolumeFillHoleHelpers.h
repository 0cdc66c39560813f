// Between a mesh with holes and a tetrahedrization: the triangles around the holes, their way into the tetrahedra, and
// some questions about these. Points coincide within the absolute accuracy. One thread at a time for each volume.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/surface/SubMesh.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Result.h"

namespace kyl::Data {
namespace Primitive {
struct GTetFace;
class TetraVertex;
}  // namespace Primitive
namespace Surface {
class GPolyCont;
class GPolyVolum;
}  // namespace Surface
}  // namespace kyl::Data

namespace kyl::Algo::Reconstruction {

class MeshHole;
class PolyVolumeTriangleInserter;

namespace PolyVolumeFillHoleHelpers {

using Data::Primitive::TetraVertex;
using Data::Surface::GPolyCont;
using Data::Surface::GPolyVolum;
using Data::Surface::SubMesh;

// The triangles around the vertices of holes, each once.
struct RetrieveHoleBorderMesh {
    struct Input {
        const std::vector<const MeshHole*>* Holes = nullptr;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        ExceptionOccurred = 1,
        EmptyHoles = 3,
        EmptyHole = 4,  // any of them
        EmptyBorderMesh = 5,
    };
    static Container::Result<SubMesh, ExitCode> Compute(const Input& iParam);
};

// Forces triangles into the inserter's tetrahedrization, and starts a contour with them; false when none got there. The
// contour takes over the inserter's TriangleMap, whose "triangles" are those that were refused, and needs the inserter
// from then on. sortTables: see GPolyCont::BuildFrom.
bool InitFromMesh(PolyVolumeTriangleInserter& inserter, GPolyVolum& tetrahedrization, GPolyCont& container,
                  SubMesh& subMesh, bool sortTables, Thermometer* progress);

// First the vertices of the holes, as often as these have them; second the far corners of refused triangles with an
// edge on a hole.
using HoleVertices = std::pair<std::vector<TetraVertex*>, std::vector<TetraVertex*>>;
HoleVertices GetTetraVerticesLyingOnHole(const GPolyVolum& tetrahedrization, const GPolyCont& container,
                                         const std::vector<const MeshHole*>& holes);

// The vertices at the same places; none at all when one is missing.
std::vector<TetraVertex*> ConvertFromMeshVertexToTetraVertex(const std::vector<const MeshVertex*>& meshVertices,
                                                             const GPolyVolum& tetrahedrization);

bool EdgeExistsInTetrahedrization(const std::pair<TetraVertex*, TetraVertex*>& edge,
                                  const GPolyVolum& tetrahedrization);
// "face", which may be null, gets the side that faces as the triangle does.
bool TriangleExistsInTetrahedrization(const Triangle& triangle, const GPolyVolum& tetrahedrization,
                                      Data::Primitive::GTetFace* face);

// False when a triangle with a free edge folds back on a neighbour, by more than 120 degrees between their normals.
bool CheckInvertedTrianglesOnBorder(const Mesh& mesh);

// While dumps are on: the faces between these vertices, or with null all.
void DumpTetrahedrization(const GPolyVolum& tetrahedrization, const std::vector<TetraVertex*>* vertices);

}  // namespace PolyVolumeFillHoleHelpers
}  // namespace kyl::Algo::Reconstruction

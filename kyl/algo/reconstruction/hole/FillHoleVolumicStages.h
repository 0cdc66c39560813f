// The stages of FillHoleVolumic that follow the tetrahedrization, for callers with one of their own: the growth of the
// closing surface (FillHoleVolumicGrowth.cpp), and its way into the mesh (FillHoleVolumicFusion.cpp). How they follow
// one another is seen in FillHoleVolumic.cpp.
#pragma once

#include <cstdint>
#include <functional>
#include <unordered_map>
#include <vector>

#include "kyl/algo/reconstruction/hole/PolyVolumeFillHoleHelpers.h"
#include "kyl/data/surface/volume/GPolyCont.h"

namespace kyl::Algo::Reconstruction {

// Makes all vertices internal but those listed.
void MarkInternalVertices(Data::Surface::GPolyVolum& tetrahedrization,
                          const PolyVolumeFillHoleHelpers::HoleVertices& holeVertices);
// Excludes from the surface the faces between the other vertices that cut a triangle, unless that was refused. The
// tetrahedra may be larger than the mesh by a factor.
void MarkFacesCrossingMesh(Data::Surface::GPolyVolum& tetrahedrization, Mesh& mesh,
                           const Data::Surface::GPolyCont& container, Thermometer* gauge, double enlargement = 1.0);

// Extends a contour from the first list of vertices, over those of both lists.
struct FillHoleVolumic_internal {
    struct Input {
        const PolyVolumeFillHoleHelpers::HoleVertices* HoleVertices = nullptr;
        double MaxSqSizeTriEdge = 0.0;     // the squared length that new edges should keep to; 0: any
        bool UseAdaptativeMaxSize = true;  // edges are limited by those around them, too
        General::Thermometer* ProgressBar = nullptr;
    };
    struct InOut {
        Data::Surface::GPolyVolum* PolyVolum = nullptr;
        Data::Surface::GPolyCont* PolyCont = nullptr;
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyVertices = 1,
        NegativeLength = 2,
        EmptyPolyVolum = 3,
        EmptyPolyCont = 4,
        ExceptionOccurred = 5,  // what has grown stays
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

namespace FillHoleVolumic_internal_helper {

// Whether a triangle cuts one of the mesh, which gets its search octree.
bool CrossesMesh(const Triangle& face, Mesh& mesh, const std::function<bool(const Triangle*)>& isIgnored);

// Gives the vertices that are still open another turn, and empties the list.
void ReinsertFailedPoints(std::vector<Data::Primitive::TetraVertex*>& failed, Data::Surface::SeedSet& front);

// The triangles of a contour that weren't forced, as far as they hang together with those.
Mesh FindFilledSurface(const Data::Surface::GPolyCont& container);
// One piece of them. "visited" goes by the positions in the contour's table.
std::vector<Data::Primitive::GContTri*> FromSeed(const TriangleMap& map, Data::Primitive::GContTri* seed,
                                                 std::vector<bool>& visited);

// Copies the pieces of "filled" that fit into the mesh, on the vertices of its border, and gives the new triangles. A
// triangle that lies where a piece begins is deleted. A stop is heeded before anything changes. Where several vertices
// of the mesh lie in one place, "known" may tell which of them a vertex of "filled" stands for.
using KnownVertices = std::unordered_map<const MeshVertex*, MeshVertex*>;
std::vector<Triangle*> FuseOriginalAndFilled(Mesh& filled, Data::Surface::SubMesh& border, Mesh& mesh,
                                             bool checkBorderMatch, const Thermometer* onlyForStop = nullptr,
                                             const KnownVertices& known = {});

}  // namespace FillHoleVolumic_internal_helper
}  // namespace kyl::Algo::Reconstruction

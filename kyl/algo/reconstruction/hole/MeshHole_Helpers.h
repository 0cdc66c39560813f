// The holes of a mesh. Lists have the largest hole first, and in each hole a vertex comes once only: where a border
// passes a vertex twice, it is cut in two.
#pragma once

#include <vector>

#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction {

struct MeshHole_Helpers {
    using GPointDouble = Math::Algebra::GPointDouble;
    using Mesh = Data::Surface::Mesh;
    using MeshVertex = Data::Primitive::MeshVertex;
    using Thermometer = General::Thermometer;

    static std::vector<MeshHole> ExtractAllHoles(Mesh& mesh, Thermometer* progress);
    // Those through these vertices of one mesh, without a look at the rest of it. Where triangles hang in a hole by
    // their corners only, that may give the outline of one of them instead.
    static std::vector<MeshHole> ExtractAllHolesFromSeeds(const std::vector<MeshVertex*>& seeds, Thermometer* progress);
    static std::vector<MeshHole> UpdateMeshHoles(const std::vector<MeshHole>& holes);  // after the mesh has changed
    // Along polylines, each taken as closed, that follow free edges in their direction. Their other points become new
    // vertices of the mesh. In the order of the polylines.
    static std::vector<MeshHole> ConvertFromMultilines(Mesh& mesh, const std::vector<Data::Line::Multiline>& polylines);

    // False when some hole could not be filled; the others are. "force" takes any triangles.
    static bool FillAllHoles(Mesh& mesh, bool force);

    // For each hole the number of edges of the largest one in the same piece of the mesh; 0 when it is in none.
    static std::vector<unsigned> LargestHoleInPart(const std::vector<MeshHole>& holes, Mesh& mesh);

    static void SortByBoundingBox(std::vector<MeshHole>& holes);  // by its diagonal, the largest first
    static void SortByLength(std::vector<MeshHole>& holes);
    static void CleanBorder(Mesh& mesh, MeshHole& hole);  // deletes triangles with two edges on the hole

    // The vertex of the mesh at a place, or null. Of several places, those without one are left out.
    static MeshVertex* FindCorrespondingVertex(const Mesh& mesh, const GPointDouble& point);
    static std::vector<MeshVertex*> FindCorrespondingVertices(const Mesh& mesh,
                                                              const std::vector<GPointDouble>& points);
};

namespace ListHelpers {

// Whether the ring is whole, and each cell stands for an edge of its triangle; that needn't be free.
bool CheckIntegrity(const MeshHole& hole);

}  // namespace ListHelpers
}  // namespace kyl::Algo::Reconstruction

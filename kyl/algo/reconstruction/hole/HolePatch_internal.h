// The triangles that a filler puts into one hole. The filler chooses the ears; this makes their triangles, links them,
// refuses those that would cut the mesh, and smooths the whole in the end.
#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "kyl/algo/reconstruction/cloud/NearTriangles_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/algo/reconstruction/hole/TriangleCreation2D.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshExt.h"

namespace kyl::Algo::Reconstruction::Details {

// The end of filling, where that needs no triangle: unfit input, or a hole of two edges, which get linked.
std::optional<FillHole::ExitCode> SettleWithoutTriangles(Data::Surface::Mesh& mesh, const MeshHole& hole,
                                                         const std::optional<double>& maxTriLength);

struct BorderNormal {
    Data::Primitive::MeshVertex* Vertex;
    Math::Algebra::GVector3 Normal;
    int Type;  // below 0: the vertex has none
};
std::vector<BorderNormal> GetBorderNormals(const KylContTriExtList& border);
void SetBorderNormals(const std::vector<BorderNormal>& normals);  // but for vertices that had none

// Those that meet the box around the border, with a margin. May build the search octree of the mesh.
std::vector<Data::Primitive::Triangle*> GetTrianglesInHoleBox(Data::Surface::Mesh& mesh,
                                                              const KylContTriExtList& border);

// Tells whether a patch would cut the mesh or itself, if it were in place of some triangles of the mesh. Those are only
// compared, and may be gone. Knows what fitted before: of a patch that was mended here and there, it looks at these
// places only.
class PatchCheck {
public:
    PatchCheck(Data::Surface::Mesh& mesh, const std::vector<Data::Primitive::Triangle*>& replaced,
               NearTriangles::Covering covering = NearTriangles::Covering::Allowed);
    // The triangles that don't fit, by their indices; of more than enough, some.
    std::vector<std::uint32_t> FindMisfits(const Data::Surface::GPolyhedron& patch, std::size_t enough);

private:
    const NearTriangles& GetSurroundingsOf(const Data::Surface::GPolyhedron& patch);
    Data::Primitive::MeshVertex* VertexAt(Data::Primitive::MeshVertex* v) const;  // that of the mesh, or v itself
    bool IsFolded(const Data::Primitive::Triangle& t) const;

    Data::Surface::Mesh& m_Mesh;
    const double m_Accuracy;
    std::unordered_set<const Data::Primitive::Triangle*> m_Replaced;
    NearTriangles::Covering m_Covering;
    // Those beyond the border, by the hashes of its edges' ends: to tell what would fold back onto them.
    std::unordered_map<std::uint64_t, const Data::Primitive::Triangle*> m_Beyond;
    Data::Primitive::GBBox m_Box;
    std::optional<NearTriangles> m_Around;  // the triangles of the mesh in that box
    // Their vertices, by the hashes of their places: to tell what only has a corner in common with them.
    std::unordered_map<std::uint64_t, Data::Primitive::MeshVertex*> m_Corners;
    std::vector<std::uint64_t> m_Fitting;  // hashes of the triangles that fitted, sorted
};

class HolePatch {
public:
    using MeshVertex = Data::Primitive::MeshVertex;
    using Triangle = Data::Primitive::Triangle;

    using Options = TriangleCreation2D::Input;
    // The search, which may be null, learns of all new triangles.
    HolePatch(Data::Surface::Mesh& mesh, KylContTriExtList& border, Data::Primitive::TriangleSearch* search,
              const Options& options, NearTriangles::Covering covering = NearTriangles::Covering::Allowed);
    ~HolePatch();  // empties a border that has simulated vertices

    // Close the ear after a cell; false, and nothing changes, when it would cut the mesh.
    // With one triangle, which becomes that of the cell. It is for the caller to take the corner out of the border.
    bool AddSingleTriangle(KylContTriExtCell& cell, bool isLast);
    // With two, for a mesh that has the third side already. Their new vertex takes the place of the corner.
    bool AddDoubleTriangles(KylContTriExtCell& cell);

    // Whether the mesh has the edge already that would close the ear. Where fans meet in its vertices, others than that
    // beside the hole are only known with StopIfIntersection.
    bool IsLinked(const KylContTriExtCell& cell) const;

    std::size_t GetTriangleCount() const { return m_Triangles.size(); }
    bool Faces(const Math::Algebra::GVector3& front) const;  // with all but a thousandth of what is seen from there
    // When the hole is closed. Both take a share of a gauge, which may be null. With StopIfIntersection, the patch
    // stays as it is where it would come to cut the mesh.
    bool Refine(double share, General::Thermometer* progress);
    // Continues textures, values and the like of the border, and smooths the patch if there is a tension.
    void Complete(double share, General::Thermometer* progress);

private:
    void Smooth(double share, General::Thermometer* progress);
    // A loose triangle forgets its neighbours in the mesh: where the hole ends at a wall, they may lie behind that.
    bool HasRoomFor(Triangle& t) const;
    bool IsFoldedOntoBorder(const Triangle& ear) const;
    Data::Surface::GPolyhedron2::PatchTest MakeCheck();  // for what comes in place of this one
    TriangleCreation2D::InOut At(KylContTriExtCell& cell);
    // In the place of a corner that it cuts off. There is no triangle in a simulation.
    void Keep(Triangle* t, const MeshVertex* corner);
    void NoteEdges(const Triangle& t);

    Data::Surface::MeshExt m_Mesh;
    std::optional<Data::Surface::MeshEdit> m_WithoutOctree;  // for a hole that is large against the mesh
    KylContTriExtList& m_Border;
    Data::Primitive::TriangleSearch* m_Search;
    Options m_Options;
    struct BorderVertex {
        std::size_t Place;  // in m_Near, of the triangle that cuts it off
        std::vector<const MeshVertex*> Linked;
    };
    std::optional<NearTriangles> m_Near;                                   // with StopIfIntersection
    std::unordered_map<const MeshVertex*, BorderVertex> m_BorderVertices;  // the same
    std::vector<Triangle*> m_Triangles;
    std::vector<std::unique_ptr<MeshVertex>> m_SimulatedVertices;
    std::vector<BorderNormal> m_Normals;  // as they were before
    std::uint32_t m_VerticesBefore, m_TrianglesBefore;
    // What carries something that the patch is to continue. Vertices hand it only to new ones, which most patches lack.
    bool m_BorderVerticesDo = false, m_BorderTrianglesDo = false;
};

}  // namespace kyl::Algo::Reconstruction::Details

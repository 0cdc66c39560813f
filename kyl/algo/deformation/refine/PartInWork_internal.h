// For work on a few places of a large mesh, in many steps that each go through all of it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "kyl/data/primitive/VertexBase.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Deformation::Refinement {

// While it lives, the mesh consists only of the surroundings of its selected vertices, with free edges around these.
// They are the same objects, and what isn't selected may change in any way but two: the free edges and the vertices on
// them stay. Belongs into a MeshEdit of the whole mesh, which has no other records by table indices meanwhile.
class PartInWork {
public:
    // With other sheets of the surface within the reach, which the selected vertices may come to cross.
    // Null where that would hardly save time, or where one round of splits might exceed the budget of the whole mesh.
    static std::unique_ptr<PartInWork> TakeSelected(MeshCore& mesh, double reach, double mostTriangles);
    ~PartInWork() { PutBack(); }
    PartInWork(const PartInWork&) = delete;
    PartInWork& operator=(const PartInWork&) = delete;

    // The mesh is whole again; all but what is new keeps its table index. False if the part doesn't fit any longer:
    // then its surroundings have free edges.
    bool PutBack() noexcept;

private:
    struct RimEdge {
        std::pair<std::uintptr_t, std::uintptr_t> Ends;  // the addresses of its vertices, the lower one first
        const Triangle* Inside;                          // only compared
        Triangle* Outside;
        int Back;  // the edge of the one outside
    };
    struct RimVertex {  // its own fan isn't whole meanwhile
        MeshVertex* Vertex;
        Data::Primitive::VertexAttrib Attributes;
        Triangle* TriUsing;  // null if it is in the part, where the work keeps it valid
    };

    PartInWork(MeshCore& mesh, std::vector<std::uint32_t> triangles);
    bool Link(Triangle& inside, int k) noexcept;

    MeshCore& m_Mesh;
    // Of the whole mesh; and which of them form the part.
    Collection::TableIndexOf<Triangle> m_Triangles;
    Collection::TableIndexOf<MeshVertex> m_Vertices;
    std::vector<std::uint32_t> m_TriangleIndices, m_VertexIndices;
    std::vector<RimEdge> m_Rim;
    std::vector<RimVertex> m_RimVertices;
    bool m_IsBack = false;
};

}  // namespace kyl::Algo::Deformation::Refinement

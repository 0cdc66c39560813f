// The vertices of a mesh that collapses have merged, and the way back: any can be taken apart again by itself, where
// that did harm, while all the rest stays reduced.
//
//     CollapseTree tree(mesh, std::move(stages));
//     tree.TakeApart(corners, 1);  // of a triangle of the result
//     tree.Settle();
//     const auto reduced = tree.Collect();
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/algo/meshsimplification/Stages_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Deformation {

class CollapseTree {
public:
    using Corners = vg::meshsimplification::InputTriangle;

    // The mesh outlives it. At first, Collect gives what the last stage left.
    CollapseTree(const MeshCore& mesh, const std::vector<vg::meshsimplification::Stage>& stages);

    // Goes back by some stages at the corners of a triangle that Collect gave. False if they are those of the mesh.
    bool TakeApart(const Corners& corners, int stages);
    // Takes more apart until all fits together. To be called before Collect.
    void Settle();
    vg::meshsimplification::IndexedTriangles Collect();
    std::vector<std::uint32_t> GetVertexMap() const;  // from the vertices of the mesh to those that Collect gave

private:
    // Nodes are the vertices of the mesh, then those of each stage. Some of them stand for all below.
    using Node = std::uint32_t;

    void UpdateStanding();
    bool TakeApartNode(Node node, int stages);
    bool TakeApartMisfits();
    std::array<Node, 3> StandingCornersOf(const Triangle& t) const;
    bool IsOfMesh(Node node) const { return node < m_Mesh.Vertices.size(); }
    bool IsOfResult(Node node) const { return node >= m_Parents.size(); }

    const MeshCore& m_Mesh;
    std::vector<Node> m_Parents;  // of all nodes but those of the last stage
    std::vector<GPointDouble> m_Places;
    std::vector<std::uint8_t> m_TakenApart;  // by how many stages; 0: not at all
    std::vector<Node> m_Standing;            // the node that stands for each
    std::vector<Node> m_Collected;           // the nodes of the vertices that Collect gave
};

}  // namespace kyl::Algo::Deformation

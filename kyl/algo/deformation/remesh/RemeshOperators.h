// The four local operators of Remesh, for remeshing with rules of one's own. Each makes one sweep over a mesh, which is
// edited in place:
//
//     Remesh::InOut inOut{mesh};
//     RemeshSplitEdge::Compute({.SquaredEdgeLength = 4.0}, inOut);
//     RemeshCollapseEdge::Compute({.SquaredEdgeLength = 1.0}, inOut);
//     RemeshFlipEdge::Compute({}, inOut);
//     RemeshRelocateVertex::Compute({}, inOut);
//
// With UseAdaptiveSizing every vertex carries a VertexSizingForAdaptiveRemeshing, and with UseSharpEdges a
// SharpEdgeDataForRemeshing (MeshExtraDataTypes.h); the operators keep it so. After a failure the changes made so far
// stay.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/algo/deformation/remesh/Remesh.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Algo::Deformation::RemeshInternal {

struct EdgeLengthInput {
    double SquaredEdgeLength = 0.0;  // the limit; above 0, unless the sizing is adaptive
    bool ProcessBorderEdges = false;
    bool UseSelection = false;
    bool UseSharpEdges = false;
    bool UseAdaptiveSizing = false;
    Thermometer* Thermo = nullptr;
};

// Halves the edges above the limit once: those on the border first, and the longest first. With UseSelection, only
// edges that have no unselected triangle.
struct RemeshSplitEdge {
    using Input = EdgeLengthInput;
    using InOut = Remesh::InOut;
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        InvalidEdgeLength = 2,
        SplitFailed = 3,  // neighbours aren't oriented alike
        UnexpectedError = 4,
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

// Collapses the edges below the limit, the shortest first, into their middle or into the end that is sharp or on the
// border; unless that folds a triangle, makes a needle or pinches the surface. Without ProcessBorderEdges, no edge that
// touches the border. With UseSelection, those between the vertices of SelectInnerVertices.
struct RemeshCollapseEdge {
    using Input = EdgeLengthInput;
    using InOut = Remesh::InOut;
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, InvalidEdgeLength = 2, UnexpectedError = 3 };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

// The sweep of RemeshCollapseEdge by itself, for callers who handle its exceptions. Only for what that would accept.
class EdgeCollapse_internal {
public:
    EdgeCollapse_internal(const RemeshCollapseEdge::Input& iParam, const Data::Surface::Mesh& mesh)
        : m_Param(iParam), m_Mesh(mesh) {}
    void Compute();

private:
    RemeshCollapseEdge::Input m_Param;
    Data::Surface::Mesh m_Mesh;  // shares the mesh
};

// Flips edges that aren't Delaunay, where that brings the valences nearer to 6, and to 4 on the border. A triangle
// takes part in one flip at most. The free-edge attributes of the vertices must be up to date.
struct RemeshFlipEdge {
    struct Input {
        bool UseSelection = false;  // only edges between two selected triangles
        bool UseSharpEdges = false;
        Thermometer* Thermo = nullptr;
    };
    using InOut = Remesh::InOut;
    enum class ExitCode : std::uint32_t { Success = 0, EmptyMesh = 1, NoCommonEdge = 2, UnexpectedError = 3 };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

// Moves the vertices that are neither on the border nor sharp towards the centre of their surroundings, within their
// tangent planes; unless that turns more of their triangles over.
struct RemeshRelocateVertex {
    struct Input {
        bool UseSelection = false;  // only the vertices of SelectInnerVertices
        bool UseSharpEdges = false;
        bool UseAdaptiveSizing = false;
        // At the end all vertices are projected on it. One for which that fails stays, and one that would come to the
        // place of another goes back to where it was at first. Slow without a search octree.
        std::optional<Data::Surface::Mesh> ReferenceMesh = {};
        std::uint8_t Iterations = 5;
        // Vertices go back where triangles would come to cross, and may then lie beside the ReferenceMesh. Slower.
        bool AvoidCrossings = false;
        Thermometer* Thermo = nullptr;
    };
    using InOut = Remesh::InOut;
    enum class ExitCode : std::uint32_t {
        Success = 0,
        EmptyMesh = 1,
        EmptyReferenceMesh = 2,  // the vertices have moved all the same
        UnexpectedError = 3,
    };
    static ExitCode Compute(const Input& iParam, InOut& ioParam);
};

}  // namespace kyl::Algo::Deformation::RemeshInternal

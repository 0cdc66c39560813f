// A search that keeps the selected and the unselected triangles of a mesh apart: it finds the nearest one of either
// group, or of both, and one group can be built anew without the other.
//
// A triangle's group is told by its flag at the time of the call. Take a triangle out before its flag changes.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Primitive {

class TriangleOctreeWithSelection : public TriangleSearch {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Triangles = Collection::Span<Triangle* const>;

    TriangleOctreeWithSelection() = default;
    TriangleOctreeWithSelection(Triangles triangles, const GBBox& box) { Reset(triangles, box); }
    explicit TriangleOctreeWithSelection(const Surface::Mesh& mesh) { Reset(mesh); }

    TriangleSearch* GetOctreeOfSelection(bool selected) { return selected ? &m_Selected : &m_Unselected; }

    // They throw when a build fails, and that group stays as it was.
    void Reset(Triangles triangles, const GBBox& box);
    void Reset(const Surface::Mesh& mesh);
    void ResetInSelection(Triangles triangles, const GBBox& box, bool selected);  // from those of that group
    void ResetInSelection(const Surface::Mesh& mesh, bool selected);

    // In both groups.
    Triangle* GetTriangle(const GPointDouble& p, double goodEnough, int& where, double& squareDistance,
                          double maximumDistance, const GVector3* direction, double minimumCosine) override;
    Triangle* GetTriangleInSelection(const GPointDouble& p, double goodEnough, int& where, double& squareDistance,
                                     double maximumDistance, const GVector3* direction, double minimumCosine,
                                     bool selected) {
        return GetOctreeOfSelection(selected)->GetTriangle(p, goodEnough, where, squareDistance, maximumDistance,
                                                           direction, minimumCosine);
    }
    void InsertTriangle(Triangle* t) override;
    void RemoveTriangle(Triangle* t) override;
    bool RemoveVertex(MeshVertex* v) override;

private:
    TriangleSearchOctree m_Selected;
    TriangleSearchOctree m_Unselected;
};

}  // namespace kyl::Data::Primitive

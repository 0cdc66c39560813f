// The triangles of a mesh that lie within a radius of a polyline.
//
//     SelPrcTriPipe pipe(mesh, line, radius, SelPrcTriPipe::Touching);
//     Select(ConstructVoxOcExplo3D(mesh), pipe, nullptr, nullptr, nullptr, nullptr);
//     Use(pipe.m_Selected);
//
// To the walk it rejects everything: its lists and its result tell nothing. CompSelected may also be called without a
// walk, for chosen triangles. A triangle is tested once in the procedure's life, during which the mesh gains no
// vertices. While other threads search the mesh, it may be tested again, and then stand in the list several times.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

class SelPrcTriPipe : public SelectProc3D {
public:
    enum Option : int {
        Crossing = 1,  // some part within the radius, but not all three corners
        Inside = 2,    // all three corners within it
        Touching = Crossing | Inside,
    };

    std::vector<Triangle*> m_Selected;  // in the order in which they were found

    // The pipe is closed, with round ends; around a single point it is a ball.
    SelPrcTriPipe(const GPolyhedron& mesh, const GMultiLine& line, double radius, int option);

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*, SelectedComp*);
    // The first segment that is at most so far from q, or -1. Points that repeat their predecessor don't count.
    int FindSegmentWithin(const GPointDouble& q, double distance) const;

private:
    enum class VertexState : std::uint8_t { Unknown, Out, In };

    bool Holds(const MeshVertex& v);
    bool PassesThrough(const Triangle& t) const;
    bool IsSelected(const Triangle& t);

    Segment::PolylineTree m_Points;
    std::vector<VertexState> m_VertexStates;  // by table index
    double m_Radius;
    std::uint32_t m_SearchNum;
    bool m_SelectCrossing, m_SelectInside;
};

}  // namespace kyl::Partition::Selection

// An octree of the segments of polylines in space, for finding those near a segment or a point.
//
//     VoxBaseSegment3D grid(polylines, 0);  // mode 0: plain segments; 1: linked ones, KylSeg3D
//
// A segment stands in every leaf whose cube it crosses: a search meets it several times. Leaves are nodes with two
// tables, of which the first lists the segments. The grid owns the segments that it makes; others can be inserted, and
// are borrowed.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/segment/PolylinePoints.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/platform/Memory.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Partition::Segment {

struct NetworkNode;

struct Segment3D {
    Math::Algebra::GPointDouble P0, P1;
    Math::Algebra::GVector3 Dir;  // from P0 to P1, of length 1; null when they coincide
    double Length = 0.0;
    double DirDotP0 = 0.0;
    std::uint32_t SearchNumber = 0;  // the last search that met the segment
    std::uint32_t Index = 0;         // of P1 in the polyline without repetitions
    void* Data = nullptr;            // of those who make their own segments; see VoxBaseSegment3D::OwnsData

    Segment3D() = default;
    Segment3D(const Math::Algebra::GPointDouble& p0, const Math::Algebra::GPointDouble& p1) { SetPoints(p0, p1); }
    Segment3D(const Segment3D&) = default;
    Segment3D& operator=(const Segment3D&) = default;
    virtual ~Segment3D() = default;

    void SetPoints(const Math::Algebra::GPointDouble& p0, const Math::Algebra::GPointDouble& p1) {
        P0 = p0, P1 = p1;
        Dir = p1 - p0;
        Length = Dir.Normalize();
        DirDotP0 = Dot(Dir, Math::Algebra::GVector3(p0));
    }
    const Math::Algebra::GPointDouble& Point(int end) const { return end == 0 ? P0 : P1; }
};

// A segment that knows its neighbours. Ends are numbered 0 (P0) and 1 (P1). All pointers are borrowed.
struct KylSeg3D : Segment3D, AllocatedObject {
    KylSeg3D* Prev = nullptr;         // the segment of the same polyline that goes on at P0
    KylSeg3D* Next = nullptr;         // and at P1
    std::vector<KylSeg3D*> Links[2];  // the segments of other polylines that meet it there
    NetworkNode* Node0 = nullptr;
    NetworkNode* Node1 = nullptr;
    Math::Algebra::GVector3 Normal;
    Data::Line::GMultiLine* Polyline = nullptr;  // that it was made from, or that it has become a part of
    bool Visited0 = false, Visited1 = false;
    bool IsErased = false;  // its place in the grid's table is free

    using Segment3D::Segment3D;
    KylSeg3D* Neighbour(int end) const { return end == 0 ? Prev : Next; }
    NetworkNode*& Node(int end) { return end == 0 ? Node0 : Node1; }
};

class VoxBaseSegment3D {
public:
    using _Seg = Segment3D;
    using GPointDouble = Math::Algebra::GPointDouble;
    using VoxOctree3D = Octree3D::VoxOctree3D;

    bool OwnsData = false;        // whether Clear frees the data of the plain segments
    VoxOctree3D* Root = nullptr;  // null while the grid is empty
    GPointDouble Centre;          // of the root's cube
    double Side = 0.0;

    VoxBaseSegment3D() = default;
    explicit VoxBaseSegment3D(const std::vector<_Seg*>& segments);  // over copies of them
    VoxBaseSegment3D(const std::vector<Data::Line::Multiline>& lines, short mode,
                     const Thermometer* onlyForStop = nullptr)
        : VoxBaseSegment3D() {
        Init(lines, mode, onlyForStop);
    }
    VoxBaseSegment3D(const Data::Line::Multiline& line, short mode);
    ~VoxBaseSegment3D() { Clear(); }
    VoxBaseSegment3D(const VoxBaseSegment3D&) = delete;
    VoxBaseSegment3D& operator=(const VoxBaseSegment3D&) = delete;

    // Makes the segments of the polylines, each from its last to its first, and the tree over them. A closed polyline
    // of linked segments becomes a ring, unless it is the only polyline. For new grids: linked segments stay.
    void Init(const std::vector<Data::Line::Multiline>& lines, short mode, const Thermometer* onlyForStop = nullptr);
    void Init(const std::vector<PolylinePoints>& lines, short mode, const Thermometer* onlyForStop = nullptr);
    // A new tree for this box, over all own segments. After a stop, which throws Exception::E_Escape, it lacks some.
    void Regen(const GPointDouble& low, const GPointDouble& high, const Thermometer* onlyForStop = nullptr);
    void Clear();  // linked segments live on

    Octree3D::VoxOcExplo3D GetRootCell() const { return {Side, 0.0, Centre, Root}; }  // where a selection starts

    void Insert(_Seg* seg);  // the root grows as needed
    // 1 when the grid is empty, else 0. With erase, a segment of the grid's own dies: of linked ones, its place waits
    // for the next new one; of plain ones, the last one moves into it.
    int Remove(_Seg* seg, short erase);

    // The same below a node with this centre and a quarter of the side. Remove: 1 when the node itself was left empty
    // and deleted.
    static void Insert(_Seg* seg, double quarter, const GPointDouble& centre, VoxOctree3D* node);
    static int Remove(const _Seg* seg, double quarter, const GPointDouble& centre, VoxOctree3D* node);

    KylSeg3D* NewSegment(const GPointDouble& p0, const GPointDouble& p1);  // a linked one; the tree doesn't hold it yet
    std::vector<KylSeg3D*> GetLinkedSegments();                            // in the order of their table
    std::span<_Seg> GetPlainSegments() { return m_Plain; }

private:
    std::vector<_Seg> m_Plain;
    Collection::TableClusterOf<KylSeg3D> m_Linked;
    std::vector<KylSeg3D*> m_Erased;
};

}  // namespace kyl::Partition::Segment

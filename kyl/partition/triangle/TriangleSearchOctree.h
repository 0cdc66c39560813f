// An octree over the triangles of a mesh, and the vertices beside them: the search that every mesh keeps (see
// GPolyhedron::OptimStruct).
//
// A triangle is listed in every leaf whose cube it touches, a vertex in the one leaf that holds it. The octree owns
// neither: take an element out before its mesh frees it, and while its vertices still stand where they stood.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/primitive/TriangleSearch.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Span.h"

namespace kyl::Partition::Octree3D {
class TriangleTree;
class VoxOctree3D;
}  // namespace kyl::Partition::Octree3D

namespace kyl::Data::Primitive {

class TriangleSearchOctree : public TriangleSearch {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using GPolyhedron = Surface::GPolyhedron;
    using Thermometer = General::Thermometer;
    using VoxOctree3D = Partition::Octree3D::VoxOctree3D;

    // Coarse cells hold more triangles, above all of the slivers that thousands meet in one vertex. They take half of
    // the time to make and to keep up, which pays for who searches little.
    enum class Cells { Fine, Coarse };

    explicit TriangleSearchOctree(Cells cells = Cells::Fine);
    // These throw when the build fails or is stopped: an empty octree would answer that nothing is near.
    TriangleSearchOctree(Collection::Span<Triangle* const> triangles, const GBBox& box, Thermometer* progress);
    TriangleSearchOctree(const GPolyhedron& mesh, Thermometer* progress);
    // For a copy of a mesh, whose elements have the same table indices: copies the octree of the source, if it has one.
    TriangleSearchOctree(const GPolyhedron& source, const GPolyhedron& target, Thermometer* progress);
    TriangleSearchOctree(TriangleSearchOctree&& other) noexcept;
    TriangleSearchOctree& operator=(TriangleSearchOctree&& other) noexcept;
    ~TriangleSearchOctree() override;
    void Clear();  // keeps centre and size

    void operator+=(const GVector3& translation);  // follows its mesh

    // The root is null while the octree is empty.
    VoxOctree3D* GetFirstVoxel() { return m_Root; }
    const VoxOctree3D* GetFirstVoxel() const { return m_Root; }
    GPointDouble& GetCenter() { return m_Center; }
    const GPointDouble& GetCenter() const { return m_Center; }
    double GetSize() const { return m_Size; }  // the side of the root's cube

    // ---- Building. 0, or 1 when another thread set the stop flag, which may be null; then the octree is empty. The
    // same triangles give the same octree on any number of threads, and also when they are inserted one by one.
    int Init(Collection::Span<Triangle* const> triangles, const GBBox& box, Thermometer* progress, const short* stop);
    int Init(const GPolyhedron& mesh, Thermometer* progress, const short* stop);
    void Init(const GPolyhedron& mesh, const TriangleSearchOctree& other);  // a copy, by table indices
    // Give an octree its cube, for elements that are inserted one by one; nothing when there is a root.
    void InitFirstVoxel(const GBBox& box);
    void InitFirstVoxel(const GPolyhedron& mesh);

    // ---- Upkeep
    void InsertTriangle(Triangle* t) override;
    void RemoveTriangle(Triangle* t) override;
    bool RemoveVertex(MeshVertex* v) override;
    // Below a node, or with null below the root. Unless told to skip the test, a vertex stays out when another one of
    // its leaf lies at the same place.
    void InsertVertex(MeshVertex* v, double quarter, GPointDouble centre, VoxOctree3D* node, bool skipDuplicateTest);
    // See VoxOctree3D::WhichVoxel; from the root when start is null.
    VoxOctree3D* WhichVoxel(const GPointDouble& p, int pointCount, int checkInside, VoxOctree3D* start, double& quarter,
                            GPointDouble& centre, unsigned char& octant, std::vector<VoxOctree3D*>* path);

    // ---- Searches
    Triangle* GetTriangle(const GPointDouble& p, double goodEnough, int& where, double& squareDistance,
                          double maximumDistance, const GVector3* direction, double minimumCosine) override;
    Triangle* FindClosestTriangle2D(const GPointDouble& p, const GVector3& direction);

    // Whether the octree is what inserting these triangles gives, in some order.
    bool IsValid(Collection::Span<Triangle* const> triangles, Thermometer* progress) const;
    bool IsValid(const GPolyhedron& mesh, Thermometer* progress) const;

private:
    Partition::Octree3D::TriangleTree Tree() const;
    void SetCube(const GBBox& box);  // around it, and a little shifted
    void GrowTo(const Triangle& t);  // until the root holds it
    void Fill(Collection::Span<Triangle* const> triangles, Thermometer* progress, const short* stop);

    VoxOctree3D* m_Root = nullptr;
    GPointDouble m_Center;
    double m_Size = 0.0;
    double m_Farthest = 0.0;  // coordinate of a center that it moved away from, or to
    double m_LeafSize;        // smaller cubes aren't split for their vertices
    Cells m_Cells;
};

}  // namespace kyl::Data::Primitive

// The triangles of a mesh that meet a solid, in its search octree: the space between planes, a cylinder or a ball. The
// solids are closed.
//
//     SelPrcTriSph ball(mesh, radius, centre, SelectProcTri::WithInside);
//     SelectedList found;
//     const int result = Select(ConstructVoxOcExplo3D(mesh), ball, &found, nullptr, nullptr, nullptr);
//
// Mind SelectResult::RootIn: the whole mesh is inside, and nothing was listed. A procedure lists a triangle once in its
// life, as selected or rejected, and not again after Reset. The mesh must not grow meanwhile.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Partition::Selection {

class SelectProcTri : public SelectProc3D {
public:
    using GCloudSubset = Data::Cloud::GCloudSubset;
    using GPointDouble = Math::Algebra::GPointDouble;
    using GPolyhedron = Data::Surface::GPolyhedron;
    using GVector3 = Math::Algebra::GVector3;

    // Bits of a selection type. Without them: all triangles that cross the surface of the solid.
    enum SelectionType : int { CrossingOnly = 0, WithInside = 1, StopAtFirst = 2 };

    explicit SelectProcTri(const GPolyhedron& mesh, int selectionType = CrossingOnly);
    void SetSelectionType(int selectionType) { m_SelectionType = selectionType; }
    void Reset(int selectionType);  // for another walk

    virtual SelProc_CompSelectedOutput CompSelected(void* triangle, const GCloudSubset*, SelectedComp*) = 0;
    // By these the walk fills its lists.
    int AddInListComp(void* triangle, const GCloudSubset*, SelectedComp*, int which, SelectedList& list);
    static void AddInListVox(SelectProcTri& self, const Octree3D::VoxOctree3D& node, int which, SelectedList& list);

protected:
    bool StopsAtFirst() const { return m_SelectionType & StopAtFirst; }
    SelProc_VoxSelectedOutput AnswerForInnerCell() const;
    // Tests a triangle once in a walk. "meets" is asked for those without a corner inside.
    template <class IsInside, class Meets>
    SelProc_CompSelectedOutput Test(void* triangle, const IsInside& isInside, const Meets& meets);

private:
    void List(void* triangle, SelectedList& list);

    std::vector<std::uint8_t> m_Recorded;  // by table index: whether the triangle is in a list
    std::size_t m_TriangleCount;
    int m_SelectionType;
    std::uint32_t m_SearchNum;
    bool m_WasMetBefore = false;  // the triangle tested last, in this search
};

// On the side that the normals point to, of all planes. Normals have any length. StopAtFirst takes a triangle with a
// corner on that side of any one plane.
class SelPrcTriPlane final : public SelectProcTri {
public:
    SelPrcTriPlane(const GPolyhedron& mesh, const std::vector<const GPointDouble*>& points,
                   const std::vector<const GVector3*>& normals, int selectionType);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const GCloudSubset*, SelectedComp*) override;

private:
    struct Plane {
        GPointDouble Point;
        GVector3 Normal;
        double HalfExtent;  // of the unit cube along the normal
        double HeightOf(const GPointDouble& p) const { return Dot(p - Point, Normal); }
    };
    std::vector<Plane> m_Planes;
    std::vector<GPointDouble> m_Polygon, m_Spare;  // what the planes leave of a triangle
};

class SelPrcTriCyl final : public SelectProcTri {
public:
    SelPrcTriCyl(const GPolyhedron& mesh, const GPointDouble& origin, const GVector3& direction, double radius,
                 double length, int selectionType);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const GCloudSubset*, SelectedComp*) override;

private:
    GVector3 FromAxis(const GPointDouble& p) const;
    bool Meets(const Data::Primitive::Triangle& t);

    GPointDouble m_Origin;
    GVector3 m_Direction;  // of length 1, to the other end; or null, and then the cylinder is empty
    double m_Radius, m_Length;
    std::vector<GPointDouble> m_Polygon, m_Spare;  // what the ends leave of a triangle
};

class SelPrcTriSph final : public SelectProcTri {
public:
    SelPrcTriSph(const GPolyhedron& mesh, double radius, const GPointDouble& center, int selectionType);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const GCloudSubset*, SelectedComp*) override;

private:
    GPointDouble m_Center;
    double m_SquareRadius;
};

}  // namespace kyl::Partition::Selection

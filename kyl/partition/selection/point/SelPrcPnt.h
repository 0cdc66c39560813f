// The point nearest to a place: in the octree of a cloud, or among the vertices in that of a mesh.
//
// Run Select without lists, and with a "best" record, which gets the point and the square of its distance:
//
//     SelPrcPnt nearest(p, SelPrcPnt::NoLimit, 0.0);
//     SelectedComp best;
//     Select(ConstructVoxOcExplo3D(cloud), nearest, nullptr, nullptr, &best, nullptr);
//
// Each object is for one search, except SelPrcPnt2. For plain searches in clouds, FindClosestPoint is faster.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Graphics {
class GCompSelClippingPlane;
}

namespace kyl::Partition::Selection {

// The nearest point of a cloud.
struct SelPrcPnt : SelectProc3D {
    static constexpr double NoLimit = std::numeric_limits<float>::max();

    Math::Algebra::GPointDouble m_Center;
    double m_SqDist;                                                // points at this distance or beyond don't count
    double m_SqStopDist;                                            // a point so near ends the search
    const Graphics::GCompSelClippingPlane* m_ClipPlanes = nullptr;  // may hide points

    // Both distances are squared. A stop distance of 0 stands for the absolute accuracy.
    SelPrcPnt(const Math::Algebra::GPointDouble& center, double sqDist, double sqStopDist);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current);
};

// Any point of a cloud within a radius, or exactly there. Select returns 1 when there is one.
struct SelPrcPnt2 : SelectProc3D {
    Math::Algebra::GPointDouble m_Center;
    double m_SqRadius;
    double m_Radius;

    SelPrcPnt2(double radius, const Math::Algebra::GPointDouble& center);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current) const;
};

// A vertex of a mesh, which stands in m_Found after the search: with a radius above 0 the first one found strictly
// within it, below 0 the nearest one within the positive radius, and with 0 the nearest one.
struct SelPrcPnt3 : SelectProc3D {
    Math::Algebra::GPointDouble m_Center;
    double m_SqDist;
    double m_Radius;
    Data::Primitive::MeshVertex* m_Found = nullptr;

    SelPrcPnt3(double radius, const Math::Algebra::GPointDouble& center);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
    SelProc_CompSelectedOutput CompSelected(void*, const Data::Cloud::GCloudSubset*, SelectedComp*) const {
        return SelProc_CompStopIn;  // for leaves without vertices, which meshes don't have
    }
};

// The nearest point of a cloud, among those strictly within a radius of a second place.
struct SelPrcPnt4 : SelPrcPnt {
    Math::Algebra::GPointDouble m_Center2;
    double m_SqRadius2;

    SelPrcPnt4(const Math::Algebra::GPointDouble& center, double sqDist, double sqStopDist,
               const Math::Algebra::GPointDouble& center2, double sqRadius2)
        : SelPrcPnt(center, sqDist, sqStopDist), m_Center2(center2), m_SqRadius2(sqRadius2) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current);
};

}  // namespace kyl::Partition::Selection

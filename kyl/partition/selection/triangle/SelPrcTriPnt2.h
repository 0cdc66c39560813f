// The triangle that a line hits first, in the search octree of a mesh. Run Select with a "best" record, which gets the
// triangle, and how deep along the direction the line crosses it. For one search only.
#pragma once

#include <cstdint>
#include <functional>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Graphics {
class GCompSelClippingPlane;
}
namespace kyl::Selection {
class GCompSel;
}

namespace kyl::Partition::Selection {

struct SelPrcTriPnt2 : SelectProc3D {
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Triangle = Data::Primitive::Triangle;

    // Without options the smallest depth wins, also one behind the origin.
    enum Option : std::uint32_t {
        FromOrigin = 1,                                // only crossings in front of the origin count
        Unsigned = 2,                                  // depths count without their sign
        FromOriginEitherSide = FromOrigin | Unsigned,  // the one nearest to the origin wins, in front or behind
    };

    GPointDouble m_Origin;
    GVector3 m_Direction;
    double m_BestDepth = 1e38;  // crossings at this depth or beyond don't count
    double m_OriginDepth;
    std::uint32_t m_SearchNum;
    bool m_FromOrigin = false;
    bool m_Unsigned = false;
    bool m_HasNormalFilter = false;  // only triangles count that face a direction
    GVector3 m_NormalDir;
    double m_MinCos = 0.0;
    double m_DirL1;  // the sum of the direction's components, taken positive
    const Graphics::GCompSelClippingPlane* m_ClippingPlane = nullptr;  // hides crossings; may be set before the search
    std::function<bool(Triangle*)> m_Filter;                           // so may this: true leaves a triangle out

    // The normal direction may be null. It comes with the smallest cosine to the normals of triangles that count.
    SelPrcTriPnt2(const GPointDouble& origin, const GVector3& direction, std::uint32_t options,
                  const GVector3* normalDir, double minCos);
    // Along the ray of a pick, which must have a direction: what is hit before the pick's present hit.
    explicit SelPrcTriPnt2(const kyl::Selection::GCompSel& request);
    void SetCurrentScore(const GPointDouble* hit);  // looks for crossings before this one; null: for all

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*, SelectedComp* current);
    // For leaves with very many triangles, among which the line hits few. Crossings in other cells are left to these.
    static bool IsCrowd(const Octree3D::VoxOctree3D& leaf);
    SelProc_CompSelectedOutput SelectFromCrowd(const VoxOcExplo3D& leaf, SelectedComp* current);
    int CubeAperture(const VoxOcExplo3D& cell) const;  // 1 when the line doesn't meet the cell
    int EvalDistCube(VoxOcExplo3D& cell) const;        // gives the cell its score; 1 when nothing in it can be the best

private:
    double Depth(const GPointDouble& p) const;      // signed
    double KeptDepth(const GPointDouble& p) const;  // by which crossings are compared
    SelProc_CompSelectedOutput Test(Triangle& t, const Cell<3>* place, SelectedComp* current);
    bool FindCrossing(const Triangle& t, GPointDouble& crossing) const;
    bool FindCrossingInPlane(const Triangle& t, GPointDouble& crossing) const;
};

}  // namespace kyl::Partition::Selection

// The cells' scores are their distances from the place, so that the nearest ones come first.
#include "kyl/partition/selection/point/SelPrcPnt.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;

namespace {

double ScoreByDistance(const GPointDouble& p, VoxOcExplo3D& cell) {
    return cell.score = SquareDistPtCube(p, cell.size * 0.5, cell.centre);
}

}  // namespace

// ---- The nearest point

SelPrcPnt::SelPrcPnt(const GPointDouble& center, double sqDist, double sqStopDist)
    : m_Center(center), m_SqDist(sqDist), m_SqStopDist(sqStopDist == 0.0 ? s_AbsoluteAccuracySquare : sqStopDist) {}

// CompSelected lowers m_SqDist with each nearer point, so a cell that would have been opened early
// in the search can be out later on. At an equal distance it is out too, since its points could
// not come nearer.
SelProc_VoxSelectedOutput SelPrcPnt::VoxSelected(VoxOcExplo3D* cell) const {
    if (ScoreByDistance(m_Center, *cell) >= m_SqDist) return SelProc_VoxAllOut;
    return IsHidden(m_ClipPlanes, *cell) ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcPnt::CompSelected(void* point, const GCloudSubset* subset, SelectedComp* current) {
    const GPointDouble p = WorldPoint(point, subset);
    const double square = (p - m_Center).SquareLength();
    // Hidden points must be dropped before m_SqDist is lowered, or they would shut out visible
    // ones farther away. Written this way, the test also drops a distance that is not a number. Of
    // several points at one distance the first stays.
    if (!(square < m_SqDist) || IsHidden(m_ClipPlanes, p)) return SelProc_CompOut;
    // With a limit of 9, a point 2 away sets it to 4, and from then on cells and points with a
    // square of 4 or more are out.
    m_SqDist = square;
    if (current) *current = {point, square, subset};
    return square <= m_SqStopDist ? SelProc_CompStopIn : SelProc_CompIn;
}

// ---- Any point nearby

SelPrcPnt2::SelPrcPnt2(double radius, const GPointDouble& center)
    : m_Center(center), m_SqRadius(radius * radius), m_Radius(radius) {}

// Cells exactly at the radius are opened, because CompSelected takes points there. With a radius
// of 0 this still finds a point at the very place.
SelProc_VoxSelectedOutput SelPrcPnt2::VoxSelected(VoxOcExplo3D* cell) const {
    return ScoreByDistance(m_Center, *cell) > m_SqRadius ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcPnt2::CompSelected(void* point, const GCloudSubset* subset,
                                                    SelectedComp* current) const {
    const double square = (WorldPoint(point, subset) - m_Center).SquareLength();
    if (!(square <= m_SqRadius)) return SelProc_CompOut;
    if (current) *current = {point, square, subset};
    // The first hit ends the search, so the record holds some point within the radius, which need
    // not be the nearest.
    return SelProc_CompStopIn;
}

// ---- A vertex of a mesh

SelPrcPnt3::SelPrcPnt3(double radius, const GPointDouble& center)
    : m_Center(center), m_SqDist(radius == 0.0 ? 1e38 : radius * radius), m_Radius(radius) {}

// The vertices are judged right here, while their voxel is looked at, and the result goes to
// m_Found instead of a record.
SelProc_VoxSelectedOutput SelPrcPnt3::VoxSelected(VoxOcExplo3D* cell) {
    if (ScoreByDistance(m_Center, *cell) > m_SqDist) return SelProc_VoxAllOut;
    // Cells without tables of vertices are opened, so that the search gets down to those that have
    // them.
    if (!cell->voxel || cell->voxel->kind != Octree3D::VoxelType::TwoTables) return SelProc_VoxExplore;
    for (MeshVertex* const vertex : cell->voxel->tables[0].As<MeshVertex>()) {
        const double square = (vertex->Position - m_Center).SquareLength();
        if (!(square < m_SqDist)) continue;
        m_Found = vertex;
        // With a radius of 3 the first vertex closer than that ends the search. With -3 the limit
        // is 9 as well, but a vertex 2 away lowers it to 4 and the search goes on. A vertex at the
        // very place can't be beaten, so it ends the search in any case.
        if (m_Radius > 0.0 || square == 0.0) return SelProc_VoxStopIn;
        m_SqDist = square;
    }
    // Nothing in this cell is left to look at. What was found is already in m_Found.
    return SelProc_VoxAllOut;
}

// ---- The nearest point that lies near a second place

SelProc_VoxSelectedOutput SelPrcPnt4::VoxSelected(VoxOcExplo3D* cell) const {
    // Points exactly at the radius don't count, so a cell that starts there can be left out.
    const bool isFar = SquareDistPtCube(m_Center2, cell->size * 0.5, cell->centre) >= m_SqRadius2;
    return isFar ? SelProc_VoxAllOut : SelPrcPnt::VoxSelected(cell);
}

SelProc_CompSelectedOutput SelPrcPnt4::CompSelected(void* point, const GCloudSubset* subset, SelectedComp* current) {
    // The second place must be checked first. The base lowers m_SqDist for a point it takes, and
    // one too far from the second place would then hide valid points beyond it.
    const bool isFar = (WorldPoint(point, subset) - m_Center2).SquareLength() >= m_SqRadius2;
    return isFar ? SelProc_CompOut : SelPrcPnt::CompSelected(point, subset, current);
}

// Select takes the procedure as a template parameter, so it is instantiated here for each of the
// four types, and callers can link to it.
template int Select(Span<VoxOcExplo3D>, SelPrcPnt&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcPnt2&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcPnt3&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcPnt4&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
// An explicit instantiation has to stand in a namespace that encloses its template, which is why
// the one of GCloud is opened again here.
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcPnt&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcPnt2&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcPnt3&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}  // namespace kyl::Data::Cloud

// What the features that are surfaces have in common: how they are handed out as points and triangles, and selected.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Feature {

class FCircle;
class FCone;
class FPlane;
class FSphere;
class GFeature;

namespace Details {

// Points of a surface, as polylines that have equally many of them, with the poles beyond the first and the last.
class SurfaceGrid {
public:
    // Rings of "around" points, which part the surface into bands. A sphere's rings lie across the world's z axis.
    SurfaceGrid(const FCone& cone, unsigned bands, unsigned around);
    SurfaceGrid(const FSphere& sphere, unsigned bands, unsigned around);
    enum class Lines { AlongX, AlongY };
    SurfaceGrid(const FPlane& plane, Lines direction, unsigned lineCount, unsigned pointsPerLine);

    // Faces the side of the feature's normals. Empty when the points lie too close to be told apart.
    Surface::Mesh ToMesh() const;
    // What DiscretGet does with its outputs: fills the cloud, or without one the mesh. 0, or NoGrid.
    short Fill(Surface::Mesh* mesh, Cloud::PointCloud* cloud) const;

    static constexpr short NoGrid = 2;

private:
    using GPointDouble = Math::Algebra::GPointDouble;

    // False for one so small that its points fall together, as near a tip: it is left out.
    bool AddRing(FCircle circle, unsigned around);

    const GFeature& m_Feature;
    const double m_Enlargement;  // of the points here: polylines and meshes only know the absolute accuracy
    std::vector<Line::Multiline> m_Lines;
    std::optional<GPointDouble> m_StartPole, m_EndPole;
    std::function<Math::Algebra::GVector3(const GPointDouble&)> m_NormalAt;  // outwards
};

// Points of a square grid of rings whose chords keep near the deviation; 36 * 36 for 0. And the other way.
unsigned PointsOnRings(double radius, double deviation);
double DeviationOfRings(double radius, unsigned count);
// The least number of points on a ring: 32, or more for a small sine of the angle between two of them. May be null.
double FewestPointsAround(const double* sine);
bool IsCountable(double count);  // by an int

// The unit vector across a feature's axis that leans most towards v; XDir when v runs along the axis.
Math::Algebra::GVector3 SideOf(const GFeature& feature, const Math::Algebra::GVector3& v);

// ---- Fits ----

using PointTable = Collection::TableSimpleOf<Math::Algebra::GPointDouble>;
// What is given by pointer is kept, see FCircle::Init. Null when there is none.
FCircle CircleOfFirstThree(const PointTable& points, const Math::Algebra::GPointDouble* center,
                           const Math::Algebra::GVector3* normal, const double* radius);

// ---- Selection ----

// Asks a mesh in the place of a feature, whatever the mask says of meshes.
int SelectMesh(Surface::Mesh mesh, Selection::GCompSelRect& rectangle);
// The side of a cone or a cylinder. The inner radius may be null, see GCompSelRect::IsSelected.
int SelectSide(const FCone& cone, const double* innerRadius, Selection::GCompSelRect& rectangle);
// Makes the feature the result of the pick, and answers 1. The normal may be null.
int RecordHit(const GFeature& feature, const Math::Algebra::GPointDouble& point, const Math::Algebra::GVector3* normal,
              Selection::GCompSel& pick);

inline constexpr unsigned PointsForSelection = 360;  // of the mesh that stands in for a curved surface

}  // namespace Details
}  // namespace kyl::Data::Feature

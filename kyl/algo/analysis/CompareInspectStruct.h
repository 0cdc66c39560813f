// The engine behind inspections against a mesh, for callers that keep their own search tree; others take
// GCompHelper::CompareInspect. One object serves one inspection: make it, run it, read its results.
#pragma once

#include <array>
#include <limits>
#include <optional>
#include <vector>

#include "kyl/data/primitive/PointOnMesh.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/TableBits.h"

namespace kyl::Data::Primitive {
class TriangleSearchOctree;
}

namespace kyl::Algo::Analysis::Inspection_internal {

class MeasuredSurface;

// The values in a cloud of feet.
struct Location {
    // Where the foot of a point lies, as stored values.
    static constexpr float Inside = 0.0f, OnFreeEdge = 1.0f, OnVertex = 2.0f, Refused = 3.0f;
    static float Of(const Data::Primitive::PointOnMesh& foot) {
        return foot.IsOnVertex() ? OnVertex : foot.IsOnFreeEdge() ? OnFreeEdge : Inside;
    }
};

// The side of the mesh. All pointers are borrowed, and threads may call the members together.
class CompareInspectStructBase {
public:
    using GPolyhedron = Data::Surface::GPolyhedron;
    using PointOnMesh = Data::Primitive::PointOnMesh;
    using TriangleSearchOctree = Data::Primitive::TriangleSearchOctree;

    TriangleSearchOctree* Octree;  // of the mesh; with a direction, the mesh must have one of its own
    double SearchDistance;
    double SquareSearchDistance;
    int ProjMask;   // see GCompHelper
    double Offset;  // of the surface along its normals
    double DistMax;
    General::Thermometer* Thermo;  // may be null
    float ValueMin = std::numeric_limits<float>::max();
    float ValueMax = -std::numeric_limits<float>::max();
    const GVector3* Direction;  // null: to the nearest point
    GPolyhedron* Polyhedron;
    // By table index. Threads add in any order, so the last bits of the sums may differ from run to run.
    std::vector<double> VertexWeights;
    std::vector<double> VertexWeightedValues;
    Collection::QuickTableOfBit TouchedVertices;
    double MaxCosVal;  // the least cosine between a point's direction and the normal at its foot; up to -1: any
    MeasuredSurface* Surface = nullptr;  // learns of the feet whose values were spread, if there is one

    CompareInspectStructBase(TriangleSearchOctree* octree, double searchDistance, double squareSearchDistance,
                             int projMask, double offset, double distMax, General::Thermometer* thermo,
                             unsigned vertexCount, const GVector3* direction, GPolyhedron* polyhedron,
                             double maxCosVal);

    // None when it is too far, or on a border that is excluded. With "facing", triangles beyond the angle limit from
    // that direction are passed over.
    std::optional<PointOnMesh> Project(const GPointDouble& p, const GVector3* facing) const;
    double DeviationOf(const PointOnMesh& foot) const;
    GPointDouble ShiftedByOffset(const PointOnMesh& foot) const;  // the point, as far from the mesh as it deviates

    void Spread(double value, const Data::Primitive::Triangle& t, const std::array<double, 3>& weights);
    void ShowMeansOn(GPolyhedron& mesh) const;  // to whose vertices the values were spread; the others get none

private:
    std::optional<PointOnMesh> ProjectAlongDirection(const GPointDouble& p, const GVector3* facing) const;

    const double m_Accuracy;  // a point that is so near lies on the mesh
    Data::Surface::Mesh m_Mesh;
};

class CompareInspectStruct : public CompareInspectStructBase {
public:
    using GCloud = Data::Cloud::GCloud;

    GCloud* Cloud;
    int Mode;  // CompareMode_OnCompared: the cloud gets the values, and ValueMin and ValueMax; else the vertices
    // Null, or copies of the cloud with float values.
    GCloud* ProjectionCloud;  // gets the feet, each with its Location
    GCloud* DeviationCloud;   // gets the points shifted by the offset, each with its deviation

    CompareInspectStruct(GCloud* cloud, TriangleSearchOctree* octree, double searchDistance,
                         double squareSearchDistance, int projMask, int mode, double offset, double distMax,
                         GCloud* projectionCloud, GCloud* deviationCloud, General::Thermometer* thermo,
                         unsigned vertexCount, const GVector3* direction, GPolyhedron* polyhedron, double maxCosVal);

    bool ProjCloudOnPoly();  // false after an exception or a stop, which is reported: the results are incomplete
};

}  // namespace kyl::Algo::Analysis::Inspection_internal

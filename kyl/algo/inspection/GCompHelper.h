// How far components lie from each other, point by point.
//
//     const std::unique_ptr<GComp> inspected(GCompHelper::CompareInspect(
//         &part, &scan, 0.0, 2.0, GCompHelper::ProjMask_ExcludeBorders, GCompHelper::CompareMode_OnCompared, progress,
//         nullptr, nullptr, nullptr, 0, nullptr, -2.0));
//
// A deviation is positive on the side that the reference faces. A cloud has sides only when it knows its scanner. Along
// a direction, points are positive where a reference cloud lies ahead of them: with z those below it, and not those
// above as with a mesh. What has no match gets ColorValue::NoValue. A deviation from a mesh that is below the absolute
// accuracy, or in a small mesh below a millionth of its size, is 0.
//
// Where a thin sheet deviates by more than half its thickness, its other skin is nearer, and the values come out far
// too small. ProjMask_UseMaxCos with an iMaxCosVal of 0 keeps the skins apart: between meshes, and for a cloud with
// scanning directions, or with normals and ProjMask_MaxCosOnNormals. With more, such as 0.5, points that were seen at a
// slant lose their own face, too.
//
// A reference cloud is measured to the mean height of its points, so that noise hides no movement. Where a wall is
// thinner than some eight standard deviations of the noise, that lies between its sides, and the values are wrong; so
// are those around a cable with noise, and those of ground under plants, whose leaves pass for noise.
//
// On a reference (CompareMode_OnReference) a vertex gets the mean over the triangles around it, or if these have no
// points, that of the nearest ones; but none where these lie farther away than they lie apart, as nothing was scanned
// there. So that long triangles hide neither a dent nor the border of the scan, they are refined where they would: see
// CompareInspect. A compared mesh stays as it is, unless it is cut at its sharp edges.
#pragma once

#include <memory>

#include "kyl/Fwd.h"

namespace kyl::Data {
class GComp;
namespace Feature {
class GFeature;
}
}  // namespace kyl::Data

namespace kyl::Data {

class GCompHelper {
public:
    enum ProjMask : int {
        ProjMask_ExcludeBorders = 0x01,   // no matches on the borders of a mesh
        ProjMask_ForwardOnly = 0x02,      // along the direction, not against it
        ProjMask_StoreProjPoint = 0x04,   // each point's foot, as CloudProjPointExtraData
        ProjMask_StoreProjDir = 0x08,     // the normal of the reference there, as CloudProjDirExtraData
        ProjMask_UseMaxCos = 0x10,        // searches among what meets the angle limit, instead of testing the nearest
        ProjMask_UseScores = 0x20,        // against a mesh: the points' CloudScoreExtraData in place of their distances
        ProjMask_MaxCosOnNormals = 0x40,  // the angle limit is for the points' normals, not their scanning directions
        ProjMask_ProcedureFlag = 0x80,    // against a cloud: distances without a side
    };
    enum CompareMode : int { CompareMode_OnReference = 1, CompareMode_OnCompared = 2 };  // whose copy gets the values

    // Measures Comp2 against the reference Comp1: a cloud against a cloud, a mesh or a feature; a mesh against a mesh
    // or a feature; a feature against a mesh. The result is new and belongs to the caller: a clone of the cloud, or a
    // mesh whose vertices have the mean of the deviations around them. Between two clouds it is always the compared
    // one, the offset has no effect, and the reference gets normals. Null after a failure, which is reported.
    // Long triangles of a reference whose corners don't show what was measured over them, or that something was
    // measured only over a part of them, get shorter edges in the result: some two distances between points, but at
    // least a 100th of the size, and against a mesh a 40th. The others are only cut where they share such an edge; but
    // a mesh with given normals is refined as a whole. Thousands of slivers around a vertex become twice as many
    // triangles, and that takes as much longer. The vertices of the reference come first, in their order; the others
    // follow. Where it is smooth, it may get other triangles, which lie on it to a five-hundredth of an edge. All that
    // was measured counts, so a stray shows, too, unless DistMax keeps it out. Below 40 points, long edges stay. So few
    // points, or some 150 around a ball, don't tell their spacing: then only triangles with points have values.
    //   iOffset           moves the surface of the reference along its normals
    //   DistMax           the greatest deviation that counts; 0: any. For a cloud the size of the offset is added.
    //                     With ProjMask_UseScores it is the greatest score, too, whatever the unit of the points
    //   oMessage          is not written
    //   oProjectionCloud  gets the feet, valued 0, on a free edge 1, on a vertex 2, and 3 for what got no deviation
    //   oDeviationCloud   gets the measured points, moved by the offset, with their deviations
    //   iSharpEdges       unless 0, the mesh that gets the values is cut at its sharp edges first, and its long edges
    //                     are split in any case; between meshes 8 keeps those of a reference
    //   Direction         to measure along, instead of to the nearest point. Points that lie on a wall of the reference
    //                     along it get no value. A feature gives the least distance all the same: make a mesh of it
    //   iMaxCosVal        the least cosine between a point's direction and the reference's normal; up to -1: any
    // What is given by pointer may be null, but for the components.
    static GComp* CompareInspect(GComp* Comp1, const GComp* Comp2, double iOffset, double DistMax, int iProjMask,
                                 int iMode, General::Thermometer* iThermo, char* oMessage,
                                 Cloud::PointCloud* oProjectionCloud, Cloud::PointCloud* oDeviationCloud,
                                 int iSharpEdges, const Math::Algebra::GVector3* Direction, double iMaxCosVal);
    // The same for a compared cloud; but without iSharpEdges, a mesh keeps its edges, and just the corners of triangles
    // with points have values.
    static GComp* CompareInspect_Private(const GComp* iReference, const Cloud::GCloud* iCompared, double iOffset,
                                         double DistMax, int iProjMask, int iMode, General::Thermometer* iThermo,
                                         Cloud::GCloud* oProjectionCloud, Cloud::GCloud* oDeviationCloud,
                                         int iSharpEdges, const Math::Algebra::GVector3* Direction, double iMaxCosVal);

    // A circle on which vertices of a mesh or a polyline lie (CircleExtract.cpp): at a seed, or near a nominal circle,
    // or both. The three nominal values come together or not at all. Then seeds are tried all around that circle, and
    // what they give must have its centre within two radii, its radius within a quarter, and its normal within 41
    // degrees. The radius nearest to the nominal one wins; but the search ends at one that is less than a tenth
    // smaller, within 18 degrees. The results are written only when a circle is found, and the message never.
    struct CircleResult {
        enum : int { Found = 0, NotFound = 1, WrongArguments = 2, NoSeed = 3, Exception = 4 };
    };
    static int CircleExtract(GComp* component, const GPointDouble* seed, const GPointDouble* nominalCentre,
                             const double* nominalRadius, const GVector3* nominalNormal, GPointDouble& centre,
                             double& radius, GVector3& normal, char* message);

    // With about so many vertices; empty unless it is a cone, a cylinder, a plane or a sphere.
    static Surface::Mesh DiscretizeFeatureToMesh(unsigned pointCount, const Feature::GFeature* feature);
    static std::unique_ptr<Surface::GPolyhedron> MakeUniquePolyhedron(Surface::Mesh& mesh);  // leaves it empty
};

}  // namespace kyl::Data

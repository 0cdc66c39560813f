// The steps of KylRefine, which tells what each does, with the records in the extra data of the elements. So they
// outlast the smoothing, and their flags tell what takes part. All steps need a record on every element, and give one
// to those that they make.
//
// A triangle is worked on when it is active, or one of its corners.
#pragma once

#include <string>

#include "kyl/algo/deformation/refine/KylRefine.h"
#include "kyl/data/extradata/ExtraDataBase.h"

namespace kyl::Algo::Experimental::Polish {

class ExperimentalRefineWithCloud_internal {
public:
    using KylRefine = Deformation::KylRefine;

    // They are copied with their elements, but never saved.
    struct ExpRefineVrtxInfo : Data::ExtraData::MeshExtraData<ExpRefineVrtxInfo>, KylRefine::BlocInfoRefineVrtx {
        static std::string GetStaticType() { return "ExpRifiVrtxInfo"; }
        explicit ExpRefineVrtxInfo(bool flags = false) : Active(flags), Selected(flags) {}

        bool Active;    // it moves
        bool Selected;  // its edges may be split; never without Active. The vertex's own selection follows this.
    };
    struct ExpRefineTriInfo : Data::ExtraData::MeshExtraData<ExpRefineTriInfo>, KylRefine::BlocInfoRefineTri {
        static std::string GetStaticType() { return "ExpRifiTriInfo"; }

        bool Active = true;  // it takes points
    };
    static void AttachRecords(GPolyhedron& mesh);  // to elements without one; they take part
    static void RemoveRecords(GPolyhedron& mesh);

    // ---- What takes part
    static void SelectAllVertices(GPolyhedron& mesh);
    static void SelectAllTriangles(GPolyhedron& mesh);
    static void InitTrianglesSelection(GPolyhedron& mesh);      // unselected triangles become inactive
    static void SelectVerticesFromTriangle(GPolyhedron& mesh);  // exactly those without an unselected triangle
    static void UnselectFar(GPolyhedron& mesh, const GCloud& cloud, double distance, bool keepSelection);
    static void Unselect(MeshVertex& v);
    static void UnselectUnusedTriangles(GPolyhedron& mesh);  // without a point or an active corner: inactive
    static void ResetVerticesInfos(GPolyhedron& mesh);       // all but the flags
    static void SetVertexType(GPolyhedron& mesh);
    static void SetVertexLock(GPolyhedron& mesh);  // locked vertices stay active
    static double GetAverageEdgLen(const GPolyhedron& mesh) { return KylRefine::GetAverageEdgLen(mesh); }
    static void RegenCloud(GPolyhedron& mesh, GCloud& cloud, bool keepBorder, double& noiseSum, int& noiseCount);

    // ---- The projection of a cloud
    ExperimentalRefineWithCloud_internal(const GCloud* cloud, GPolyhedron* mesh,
                                         Data::Primitive::TriangleSearch* search, bool rejectBorderPoints,
                                         double distanceMax, double cosAngleMax, GCloud* borderCloud,
                                         GCloud* innerCloud, Thermometer* progress = nullptr);
    void ProjCloudOnPoly(bool unselectUncovered);
    void ProjPointCloudOnTriangles();
    void ComputeContributionOfProjectedPoints();
    static void Deform(GPolyhedron* mesh, short mode);

    // ---- Refinement
    static void ComputeTriInfo(GPolyhedron& mesh);
    static void ComputeNormalOnAllVertices(GPolyhedron& mesh);
    static int RefineMark(GPolyhedron& mesh, short mode, double maxDeviation, double minSize, int maxTriangles,
                          bool useWeights, bool workOnSelection);
    // Clears the edge marks. For the cloud see KylRefine::RefineSplit.
    static void RefineSplit(GPolyhedron& mesh, unsigned maxTriangles, bool workOnSelection,
                            const GCloud* cloud = nullptr, Thermometer* progress = nullptr);  // only for a stop
    // Meshes the points onto the free borders. Gives a GPolyhedron::ToleranceMeshResult.
    static int ExtendBordersWithCloud(GPolyhedron& mesh, GCloud& cloud, double distance, double averageEdge);

private:
    KylRefine::Projection m_Projection;
};

}  // namespace kyl::Algo::Experimental::Polish

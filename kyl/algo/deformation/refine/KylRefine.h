// The steps by which a mesh is pulled onto a cloud and refined where it bends. RemeshWithCloudInterpolated drives them;
// they are for those who want rounds of their own. One round is:
//
//     KylRefine::NormalTriCompute(mesh, nullptr);
//     mesh.SetAttribFreeEdge();
//     KylRefine::BlInfoVtxSet(mesh, records, /*reset=*/true);
//     KylRefine(&cloud, &mesh, &octree, true, distance, -1.0, nullptr, nullptr, nullptr).ProjCloudOnPoly(true, true);
//     KylRefine::Deform(&mesh, KylRefine::FixedBorders);
//     KylRefine::NormalTriCompute(mesh, nullptr);
//     KylRefine::NormalVrtxComputeAll(mesh, nullptr);
//     KylRefine::RefineMark(mesh, KylRefine::FixedBorders, deviation, size, budget, true, false, nullptr);
//     KylRefine::RefineSplit(mesh, nullptr, budget, false);
//     KylRefine::NormalTriDelete(mesh);
//     KylRefine::BlInfoVtxRemove(mesh);
//
// Selected vertices move, and edges are split beside them. The working data hang on the Scratch pointers, which must be
// null before, and are the caller's to take off again. Deform and RefineSplit belong into a MeshEdit of the whole mesh.
// No result depends on the number of threads. A step that fails or is stopped throws.
//
// Where thousands of slivers meet in a vertex, a round takes some four times as long for each triangle that it ends
// with.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "kyl/data/primitive/PointInfo.h"
#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Data::Primitive {
class TriangleSearch;
class TriangleSearchOctree;
}  // namespace kyl::Data::Primitive

namespace kyl::Algo::Deformation {

class KylRefine {
public:
    enum BorderMode : short {
        FixedBorders = 0,  // their vertices stay, and their edges whole
        MovingBorders = 1,
        GrowingBorders = 2,  // the same for the steps here; the driver also meshes the points beyond them
    };
    enum class Mark : std::uint8_t {  // of an edge, alike in both its triangles
        None = 0,
        Split = 1,   // or the half of an edge that was
        Kept = 2,    // straight or short enough; RefineMark leaves None for it
        Frozen = 3,  // must stay whole, however it bends
    };
    enum class VertexType : std::uint8_t {  // by the marks of its edges
        None = 0,                           // not examined, or without a sound fan of triangles
        Free = 1,                           // no mark
        BesideFrozen = 2,                   // and no edge to split
        BesideSplit = 3,
    };

    struct TemporaryPointRef {
        Data::Cloud::GCloudPointRef Ref;
        std::int16_t Location;  // of the nearest place on its triangle: a Triangle::Location
    };
    struct BlocInfoRefineVrtx {
        GVector3 Displacement;  // the weighted sum of what the points ask for, and then the move itself
        float Weight = 0.0f;    // about the number of points that are the vertex's own
        VertexType Type = VertexType::None;
    };
    struct BlocInfoRefineTri {
        GVector3 Normal;                        // of length 1; null without area
        std::array<double, 3> Angle = {};       // at the corners, in radians
        std::vector<TemporaryPointRef> Points;  // that are nearest to this triangle, in the order of the cloud
        std::array<Mark, 3> EdgeMark = {};
    };
    struct TemporaryContribution {  // of the points of a triangle to its corners
        std::array<GVector3, 3> Sum = {};
        std::array<double, 3> Weight = {};
    };
    using ContributionTable = std::vector<std::unique_ptr<TemporaryContribution>>;  // by table index
    using VertexTable = std::deque<BlocInfoRefineVrtx>;                             // by table index

    // ---- Records
    // Vertices without a record get theirs from the table, which grows as needed and must outlive them. A vertex that
    // is left without one counts its weight in its Colour, as a float.
    static void BlInfoVtxSet(GPolyhedron& mesh, VertexTable& table, bool reset);
    static void BlInfoVtxRemove(GPolyhedron& mesh);
    // Triangles that are selected or have a selected corner get a record, with their present shape and no marks, and
    // keep their points. The others lose theirs. These two and the next tell no progress.
    static void NormalTriCompute(GPolyhedron& mesh, Thermometer*);
    static void NormalTriDelete(GPolyhedron& mesh);
    static void NormalVrtxComputeAll(GPolyhedron& mesh, Thermometer*);  // of selected vertices, but for exact normals
    static GVector3 NormalVrtxCompute1(const MeshVertex* v);            // weighted by the angles; null without records

    // ---- The projection of a cloud
    // All is borrowed, and from the octree on may be null. A point counts for the nearest triangle in the octree whose
    // normal has at least that cosine with its scanning direction (-1, or a cloud without directions: any), if it is
    // within the distance of the triangle or of the smooth patch over it. The two clouds become clones of the first,
    // unless they are, and get the points whose nearest place is on a free border, and the others.
    KylRefine(const GCloud* cloud, GPolyhedron* mesh, Data::Primitive::TriangleSearchOctree* octree,
              bool rejectBorderPoints, double distanceMax, double cosAngleMax, GCloud* borderCloud, GCloud* innerCloud,
              Thermometer* progress);

    // Gives each vertex with a record its displacement: the mean way from the mesh to the points around it. With few
    // points those of its neighbours help. It is uncovered when they have none either.
    void ProjCloudOnPoly(bool unselectUncovered, bool markUncoveredInternal);
    // Its first two stages: the points go into the lists of their triangles, and their pull into the vertices' sums.
    void ProjPointCloudOnTriangles();
    void ComputeContributionOfProjectedPoints();
    static void Deform(GPolyhedron* mesh, short mode);  // moves the selected vertices; the mode is a BorderMode

    // ---- Those two stages piece by piece, one call at a time
    // A range ends before "last", or with the cloud, the mesh or the table.
    void ProjPointCloudOnTriangles_ThreadFunction(unsigned first, unsigned last, Thermometer* progress);
    // These add points to the entries of their triangles, which are made where they are null, and to the two clouds.
    // Triangles without a record are passed over, and the vertices get nothing.
    void ComputeContributionOfProjectedPoints_ThreadFunction(unsigned first, unsigned last, ContributionTable& table,
                                                             Thermometer* progress);
    void ComputeContributionOfASpecificProjectedPoint(const Triangle* t, const TemporaryPointRef& point,
                                                      std::unique_ptr<TemporaryContribution>& entry);

    // ---- Refinement
    // The square of how far the cubic curve between two vertices departs from their edge; -1 when their normals are
    // more than 72 degrees apart. "middle", which may be null, gets the middle of the curve, or else of the edge.
    static double GetMiddleEdge(const GPointDouble& p0, const GPointDouble& p1, const GVector3& n0, const GVector3& n1,
                                GPointDouble* middle);
    // Marks the edges with a selected end that depart by the deviation and are at least twice the size long, in the
    // order of the table until the splits would reach the number of triangles. Gives the number of these edges.
    // useWeights: also those whose normals disagree, where enough points lie. workOnSelection: an edge of a triangle
    // that SelTriSave found unselected needs both ends selected.
    static int RefineMark(GPolyhedron& mesh, short mode, double maxDeviation, double minSize, int maxTriangles,
                          bool useWeights, bool workOnSelection, Thermometer*);
    // Splits the marked edges, until there are more triangles than the maximum, and meshes anew behind the obtuse
    // corners beside them; with workOnSelection, not across triangles that SelTriSave found unselected. New vertices
    // lie on the cubic curves; with a cloud, which then has an octree, only where that is nearer to a point than the
    // middle of the edge: beside a sharp edge the curve bulges out of a flat surface. Nor do they where slivers beside
    // each other would bulge like the teeth of a comb.
    static void RefineSplit(GPolyhedron& mesh, Thermometer* progress, unsigned maxTriangles, bool workOnSelection,
                            const GCloud* cloud = nullptr);

    // ---- What takes part in the next round
    static void SetVertexType(GPolyhedron& mesh);  // of the selected vertices
    static void SetVertexLock(GPolyhedron& mesh);  // unselects those that are Free or BesideFrozen
    // The cloud, a clone of the projected one, gets the points of triangles beside a split, with keepBorder also of
    // those at a free border. The noise is the distance of points from triangles whose corners are all free. Empties
    // the triangles' lists.
    static void RegenCloud(GPolyhedron& mesh, GCloud& cloud, bool keepBorder, double& noiseSum, int& noiseCount);
    // Vertices without a point within the distance become unselected and internal. The others become selected, or with
    // keepSelection internal if they aren't. Nothing happens when the distance is larger than the cloud.
    static void UnselectFar(GPolyhedron& mesh, const GCloud& cloud, double distance, bool keepSelection);
    static void SelVrtx(GPolyhedron& mesh, bool clearInternal);  // selects all
    static void SelTri(GPolyhedron& mesh);
    static void SelTriRemove(GPolyhedron& mesh);  // unselects triangles without a point and without a selected corner
    static void SelTriSave(GPolyhedron& mesh);    // the unselected triangles are those with the ZoneFlag
    static void SelTriRestore(GPolyhedron& mesh);
    static void SelVrtxOfSelTri(GPolyhedron& mesh);  // exactly the corners of the selected triangles
    static double GetAverageEdgLen(const GPolyhedron& mesh);

    struct Projection {  // what the constructor was given
        const GCloud* Cloud;
        GPolyhedron* Poly;
        Data::Primitive::TriangleSearch* Search;
        bool RejectBorderPoints;
        double DistanceMax, CosAngleMax;
        GCloud *BorderCloud = nullptr, *InnerCloud = nullptr;
        Thermometer* Progress = nullptr;
    };

private:
    Projection m_Projection;
};

}  // namespace kyl::Algo::Deformation

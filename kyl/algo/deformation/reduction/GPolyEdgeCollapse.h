// The steps of an edge collapse: gathering the triangles around the edge, pricing it, judging it, and doing it; and the
// flips that improve the shapes afterwards. Reductions, remeshing and the removal of single vertices are made of them.
//
// A collapse has a direction: vertex a disappears into b, which moves to a position. The triangles that have both
// vanish, and the others around a take b in its place. "t" is a triangle that has the edge, and "around" lists the
// triangles around the two vertices. The free-edge attributes of the vertices must be up to date.
//
// A frame, which may be null, shows the mesh from above: its rows 0 and 1 give the coordinates in the plane, and row 2
// is up. One whose first element is AlongZ takes x, y and z as they are.
// The records of ReduceExtraData.h are used and kept up to date where elements have them.
#pragma once

#include <array>
#include <functional>
#include <limits>
#include <optional>
#include <vector>

#include "kyl/algo/deformation/reduction/iS3_EdgeForReduce.h"
#include "kyl/algo/deformation/reduction/SimulatedSurface.h"
#include "kyl/data/extradata/ReduceExtraData.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/foundation/ArgumentContent.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Small.h"
#include "kyl/platform/table/BandedPriorityQueue.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Surface::Details {
class CrossingSearch;
}

namespace kyl::Algo::Deformation::GPolyEdgeCollapse {

using TriangleList = std::vector<Triangle*>;
using EdgeQueue = Collection::BandedPriorityQueue<iS3_EdgeForReduce>;
using EdgeTable = Collection::TableClusterOf<iS3_EdgeForReduce>;

inline constexpr double AlongZ = 2.0;

inline bool Holds(const Triangle* t, const MeshVertex* v) { return t->FindVertexIndex(v) >= 0; }
inline bool HasDirectedEdge(const Triangle& t, const MeshVertex* from, const MeshVertex* to) {
    const int corner = t.FindVertexIndex(from);
    return corner >= 0 && t.Vertex[Data::Primitive::NextCorner(corner)] == to;
}

// ---- The triangles around an edge (GPolyEdgeCollapseNeighborhood.cpp)

// Whether an edit can follow its links: three different corners, and neighbours that lead back, oriented alike.
bool IsSound(const Triangle& t);

using FanCursor = Data::Primitive::TriangleFanCursor;
inline FanCursor& TurnAroundVertex(FanCursor& cursor, int edge) {
    cursor.Step(edge);
    return cursor;
}
bool CollectTrianglesAroundVertex(const FanCursor& start, TriangleList& fan);  // appends; true when links are broken

// By the links: appends a's fan, then b's. So the triangles of the edge come twice, and that of a free edge three
// times. False when links are broken, or t hasn't got the edge.
bool EdgeCollapseGetTrianglesConcerned(const MeshVertex* a, const MeshVertex* b, Triangle& t, TriangleList& around);
// By the records of the vertices: replaces the list, and has each triangle once.
void EdgeCollapseReduceGetNeighborhood(const MeshVertex* a, const MeshVertex* b, TriangleList& around);
// Appends, each once, the triangles that would get another neighbour and those that would vanish. False when the
// collapse would fold two triangles onto each other.
bool EdgeCollapseFillInformation(const MeshVertex* a, const MeshVertex* b, const Triangle& t,
                                 const TriangleList& around, TriangleList& neighbors, TriangleList& suppressed);
// The end of a free edge of a that isn't b, or null.
MeshVertex* FindOtherFreeEdgeNeighbor(const MeshVertex* a, const MeshVertex* b, const TriangleList& around);

// ---- Cost and position (GPolyEdgeCollapseCost.cpp)

enum CostMode : int {  // the values of GPolyhedron::VertexRemovalCriterion
    MeanShape = 0,     // the mean aspect ratio afterwards
    SweptVolume = 1,   // between the surfaces before and after, with signs
    NormalChange = 2,  // 1 - the cosine between the vertices' NormalSums, which it leaves normalised
};
inline constexpr double Refused = -1.0;

// The cost of a collapse into b, or into the middle if b may move; or Refused. Between two vertices on free edges it is
// about 2^32 in every mode, and least where the border is straightest. isFromReduce: the triangles are those in the
// record of a, which must be selected, and the list isn't read.
double EdgeCollapseEstimation(MeshVertex* a, MeshVertex* b, const TriangleList& around, bool isAllowedToMoveVertex,
                              int costMode, int isFromReduce, const Matrix3x3* frame);
// The square of the longest edge over that of the least height: 4/3 at best. Huge when the frame shows the back.
double TriangleAspectRatio(const Triangle& t, const Matrix3x3* frame);
double TriangleAspectRatio(const GPointDouble& p0, const GPointDouble& p1, const GPointDouble& p2,
                           const Matrix3x3* frame);
// The middle of the edge, lifted the way that the normals at its ends lean. b where their triangles have no area.
GPointDouble EdgeCollapseNewPosition(const MeshVertex* a, const MeshVertex* b, const TriangleList& around);
// The same from the sums of those triangles' normals.
GPointDouble EdgeCollapseNewPosition(const GPointDouble& a, const GPointDouble& b, GVector3 atA, GVector3 atB);

// The triangles that stay, with a vertex in the place of a and b.
SimulatedSurface SimulateSurfaceAfterCollapse(const MeshVertex* a, const MeshVertex* b, const TriangleList& around,
                                              const MeshVertex* newVertex, std::pmr::memory_resource* memory);
// Whether a point is within a limit of the surface. It then joins the AssignedPoints of the nearest triangle's source.
bool FindAndCheckMinimalDeviationOfPoint(const SimulatedSurface& surface, const GPointDouble& p, double squareLimit);

// ---- Criteria (GPolyEdgeCollapseCriteria.cpp). True accepts the collapse. They change nothing but records.

inline constexpr double UsualMaxCosine = 0.9950041652780258;  // of 0.1 radians: a sharper corner makes a triangle flat

// Borders, edge lengths, normals, topology and deviation; what has no limit isn't tested. The deviation at sharp edges
// is a plain distance. A maximum cosine below -1 stands for the usual one.
bool CheckCriteriaDeviation(const MeshVertex* a, const MeshVertex* b, const GPointDouble& position, const Triangle& t,
                            const TriangleList& around, bool avoidFlat, bool allowReversedNormals,
                            std::optional<double> squareDeviation, std::optional<double> squareDeviationOnFreeEdges,
                            std::optional<double> deviationOnSharpEdges, std::optional<Unit::Radian> sharpAngle,
                            std::optional<double> maxEdgeLength, const Matrix3x3* frame, double maxCosine);
// Borders, scores, normals and topology. Without a deviation, borders stay within the absolute accuracy.
bool CheckCriteriaCurvature(const MeshVertex* a, const MeshVertex* b, const GPointDouble& position, const Triangle& t,
                            const TriangleList& around, double maxEdgeLength,
                            std::optional<double> squareDeviationOnFreeEdges, bool avoidFlat);

// A vertex on a border may only go along that.
bool CheckFreeEdgeCompatibility(const MeshVertex* a, const MeshVertex* b, const Triangle& t);
// The former places of a and b, and the triangles' Points, stay near the surface. Deals them out as AssignedPoints.
bool CheckDeviationCriterion(const MeshVertex* a, const MeshVertex* b, const TriangleList& around, const Triangle& t,
                             const GPointDouble& position, double squareLimit, double squareLimitOnFreeEdges);
// a, and the AbsorbedPoints of both its free edges, stay near the edge that replaces these.
bool CheckDeviationOnFreeEdgeCriterion(const MeshVertex* a, const MeshVertex* b, const GPointDouble& position,
                                       const TriangleList& around, const Triangle& t, double squareLimit);
// If a has scanning scores: b isn't flatter, and no edge gets longer than its share of the maximum length.
bool CheckCurvatureCriterion(const MeshVertex* a, const MeshVertex* b, const TriangleList& around,
                             const GPointDouble& position, double maxEdgeLength);
double FlatnessOf(const MeshVertex* v);  // that share at a vertex: score 3 over 255, and 1 without scores
bool CheckEdgesSizeCriterion(const MeshVertex* a, const MeshVertex* b, const TriangleList& around,
                             const GPointDouble& position, double maxEdgeLength);
// The first of these two if a has scores, else the second.
bool KeepsLengths(const MeshVertex* a, const MeshVertex* b, const TriangleList& around, const GPointDouble& position,
                  double maxEdgeLength);
// With avoidFlat, no angle shrinks to a cosine above the maximum. In a frame, no triangle turns its back. Else, unless
// they may reverse, none turns over, nor by more than 45 degrees from its InitialNormal or its compressed normal.
bool CheckNormalCriterion(const MeshVertex* a, const MeshVertex* b, const GPointDouble& position,
                          const TriangleList& around, double maxCosine, const Matrix3x3* frame, bool avoidFlat,
                          bool allowReversedNormals);
// No edge gets more than two triangles. The list must have the fans of both vertices.
bool CheckTopologicalErrorCriterion(const MeshVertex* a, const MeshVertex* b, const TriangleList& around);

// Whether an edge at a or b is sharp; then both are marked OnSharpEdge.
bool DetectSharpEdge(const MeshVertex* a, const MeshVertex* b, const TriangleList& around, Unit::Radian angle);
bool IsSharpEdge(const Triangle* t1, const Triangle* t2, Unit::Radian angle);  // their normals differ by more

// ---- The queue and the collapse (GPolyEdgeCollapse.cpp)

// Prices the edge from x to y by its swept volume, in each direction that starts at a selected vertex, and queues it.
// "existing" is the record from x to y, or null. New records come from the iterator if there is one, else from the end
// of the table, and are entered in the triangles.
void EdgeCollapseReduceUpdateEdge(EdgeQueue& queue, EdgeTable& table, MeshVertex* x, MeshVertex* y, Triangle* t,
                                  iS3_EdgeForReduce* existing, EdgeTable::Iterator* unused, const Matrix3x3* frame);

// Leaves the triangles that stay in the list, and a without a triangle, for the caller to delete. The search octree is
// kept in step, and so is what the mesh carries. False, and nothing has changed, when EdgeCollapseFillInformation
// refuses, or when the seam of a texture would be moved, by more than a limit where its vertices slide along it. Where
// b stays, the rest of the texture may shift by no more than that limit, either. isFromReduce: the elements have
// records, whose AssignedPoints become their Points; edge records around b that are out of date are marked invalid. The
// search, if there is one, is kept in step, too.
bool EdgeCollapse(MeshVertex* a, MeshVertex* b, const GPointDouble& position, Triangle& t, TriangleList& around,
                  bool isFromReduce, Data::Surface::Details::CrossingSearch* search = nullptr,
                  double squareLimitOfTexture = std::numeric_limits<double>::infinity());
// Whether a collapse would leave the surface there crossing nothing that it didn't cross before, nor lying on it. The
// list has each triangle once. The search may have only some triangles of the mesh: two that it hasn't may come to
// cross or to lie on each other.
bool CollapseStaysClear(MeshVertex* a, MeshVertex* b, const GPointDouble& position, const TriangleList& around,
                        Data::Surface::Details::CrossingSearch& search);
// After a collapse along a hole of three edges: links the two triangles that have come together at b.
void RepairNeighbor(const MeshVertex* a, MeshVertex* b, const TriangleList& around);
void TransferAbsorbedPoints(const MeshVertex* from, const MeshVertex* to);  // also the place of "from" itself

// ---- Flips (GPolyEdgeCollapseFlips.cpp)

// Has the last word on a flip; may be empty.
using FlipCriterion = std::function<bool(Triangle& t1, Triangle& t2, const SimulatedSurface& flipped, double param)>;

// Flips the edge between two triangles if that is acceptable, and recursively then tries the edges around them.
bool EdgeCollapseFlipEdgeForReduce(Triangle& t1, Triangle& t2, bool recursively, const Matrix3x3* frame,
                                   const FlipCriterion& criterion, double param);
// Both are sound, the edge isn't marked, the other diagonal is no edge yet, the sum of the aspect ratios falls, nothing
// turns over, and the criterion agrees.
bool IsFlipAcceptable(Triangle& t1, Triangle& t2, const Matrix3x3* frame, const FlipCriterion& criterion, double param);
// (p, s, r) from t1 = (p, q, r), and (q, r, s) from its neighbour t2 = (q, p, s). Empty when they aren't such.
SimulatedSurface SimulateFlip(const Triangle& t1, const Triangle& t2);
// The Points of both stay near the new pair, and its centres near the old one. If so, it deals the Points out anew.
bool FlipDeviationCriterion(Triangle& t1, Triangle& t2, const SimulatedSurface& flipped, double squareLimit);
// No edge is longer than its share of the maximum, see FlatnessOf.
bool FlipCurvatureCriterion(Triangle& t1, Triangle& t2, const SimulatedSurface& flipped, double maxEdgeLength);

}  // namespace kyl::Algo::Deformation::GPolyEdgeCollapse

template <>
inline constexpr const char* kyl::DebugTool::SizeLabel<kyl::Algo::Deformation::GPolyEdgeCollapse::EdgeQueue> =
    "(KylPriorityQueue::size)";

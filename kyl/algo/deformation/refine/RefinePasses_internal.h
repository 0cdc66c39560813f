// The passes of the refinement against a cloud. KylRefine and ExperimentalRefineWithCloud_internal both run these; they
// differ in where the records are kept and in what takes part, which Records tells. KylRefine.h says what each does.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "kyl/algo/deformation/refine/KylRefine.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Deformation::Refinement {

using Mark = KylRefine::Mark;
using Projection = KylRefine::Projection;
using TriangleRecord = KylRefine::BlocInfoRefineTri;
using VertexRecord = KylRefine::BlocInfoRefineVrtx;
using VertexType = KylRefine::VertexType;

// It has no state: all lies in the elements, and threads may ask about different ones together.
class Records {
public:
    virtual VertexRecord* Of(const MeshVertex& v) const = 0;  // or null
    virtual TriangleRecord* Of(const Triangle& t) const = 0;  // null for one that isn't worked on
    virtual bool TakesPoints(const Triangle& t) const = 0;    // then it has a record
    virtual bool IsOutsideSelection(const Triangle& t) const = 0;
    virtual bool Moves(const MeshVertex& v) const = 0;
    virtual bool IsOpen(const MeshVertex& v) const = 0;  // to splits of its edges; then it moves too
    virtual void Lock(MeshVertex& v) const = 0;          // it isn't open any more

    // For what a split has made.
    virtual void Adopt(MeshVertex& v) const = 0;
    virtual TriangleRecord& Adopt(Triangle& part, const Triangle& whole) const = 0;

protected:
    ~Records() = default;
};

// In parallel, over the triangles or the vertices of a mesh.
template <class Table, class Body>
void ForEach(const Table& table, const Body& body) {
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(table), [&](std::size_t i) {
        if (table[i]) body(*table[i]);
    });
}

// ---- Fitting (RefineProjection.cpp)
void PrepareClones(const Projection& projection);
void AssignPoints(const Projection& projection, const Records& records);
void AssignPoints(const Projection& projection, const Records& records, std::size_t begin, std::size_t end,
                  Thermometer* progress);  // only those with these indices
void AddContribution(const GCloud& cloud, const Triangle& t, const KylRefine::TemporaryPointRef& point,
                     KylRefine::TemporaryContribution& sums);
void AddToClone(const Projection& projection, const Triangle& t, const KylRefine::TemporaryPointRef& point);
void SumContributions(const Projection& projection, const Records& records);
// What lies around a vertex was scanned if a foot of a point is so near to it, or much nearer than to the others of its
// triangle. Larger parts of the surface that weren't are no gaps.
struct ScanRules {
    double Reach;
    double LargestGap;  // of the surface
};
// The vertices, by their table indices, around which the mesh runs within the deviation of nearly all points and
// through their middle, and those of parts that weren't scanned. Where a mesh has few points for each vertex, it may
// only follow their noise: there is none.
std::vector<bool> FindFitting(const Projection& projection, double deviation, const ScanRules& rules);
// Moves vertices by what the points around them still ask for beyond their noise. It needs no records.
void Settle(const Projection& projection, const std::function<bool(const MeshVertex&)>& moves);
// Takes points away from the projection's cloud, which is given once more: by what holds of their triangles.
void DropPoints(const Projection& projection, GCloud& cloud,
                const std::function<bool(const Triangle& nearest)>& isDropped);
// These two, and then the displacements. "uncovered" is called on several threads.
void Project(const Projection& projection, const Records& records, const std::function<void(MeshVertex&)>& uncovered);
void Deform(MeshCore& mesh, const Records& records, short mode);
// Calls move(), which moves vertices, and then takes them back as far as triangles have come to cross. The points pull
// each vertex by itself: where a model is coarse or has slivers, some would pass their neighbours, and the next splits
// would make ever more triangles of such a fold.
void MoveWithoutCrossings(GPolyhedron& mesh, const std::function<void()>& move, Thermometer* progress);
void RegenCloud(MeshCore& mesh, const Records& records, GCloud& cloud, bool keepBorder, double& noiseSum,
                int& noiseCount);
// Tells for each vertex, on several threads, whether a point lies within the distance; for none when the distance is
// larger than the cloud.
void TellReach(MeshCore& mesh, const GCloud& cloud, double distance,
               const std::function<void(MeshVertex&, bool isClose)>& tell);

// ---- Shapes and marks (RefineMarks.cpp)
void Measure(const Triangle& t, TriangleRecord& record);        // normal and angles, and no marks
void MeasureTriangles(MeshCore& mesh, const Records& records);  // which become the links of their corners
GVector3 VertexNormal(const MeshVertex& v, const Records& records);
void StoreVertexNormals(MeshCore& mesh, const Records& records);

struct MarkRules {
    short Mode;
    double MaxDeviation, MinSize;
    int MaxTriangles;
    bool UseWeights, WorkOnSelection;
};
int MarkEdges(MeshCore& mesh, const Records& records, const MarkRules& rules);
void SetVertexTypes(MeshCore& mesh, const Records& records);
void LockVertices(MeshCore& mesh, const Records& records);

// ---- Splitting (RefineSplit.cpp)
// With a cloud, which then has an octree, a new vertex leaves the middle of its edge only to come nearer to a point.
void SplitMarkedEdges(GPolyhedron& mesh, const Records& records, unsigned maxTriangles, const GCloud* cloud,
                      Thermometer* progress);
// After each change, "remeshed" gets the new triangles, which have no records yet, and whether the obtuse one lay
// outside the selection. Marked edges of the mesh stay.
using Remeshed = std::function<void(std::span<Triangle* const> inserted, bool wasOutsideSelection)>;
void RelieveObtuseCorners(GPolyhedron& mesh, const Records& records, const Remeshed& remeshed);
// Meshes points that lie beyond the free borders onto them. Gives a GPolyhedron::ToleranceMeshResult.
int GrowBorders(GPolyhedron& mesh, const GCloud& cloud, double distance, double averageEdge);

}  // namespace kyl::Algo::Deformation::Refinement

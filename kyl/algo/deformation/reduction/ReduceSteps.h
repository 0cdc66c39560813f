// The working object of ReduceDeviation and ReduceCurvature. Call Setup and Reduce, then what is wanted of the rest, in
// the order in which it stands here. No other thread may use the mesh meanwhile.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "kyl/algo/deformation/reduction/GPolyEdgeCollapse.h"
#include "kyl/algo/deformation/reduction/ReduceDeviation.h"
#include "kyl/data/extradata/ReduceExtraData.h"
#include "kyl/data/surface/attribute/MeshExtraDataHelper.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface::Details {
class BoxTree;
class CrossingSearch;
}  // namespace kyl::Data::Surface::Details

namespace kyl::Algo::Deformation {

class Reduce_Internal : public Data::Surface::MeshExt {
public:
    enum class Mode : std::uint32_t {
        Deviation = 0,
        Curvature = 1,  // needs a MaxEdgeLength, else the steps throw std::bad_optional_access
    };

    Reduce_Internal(Mesh& mesh, const ReduceDeviation::Input& input, Mode mode);  // the input outlives it
    ~Reduce_Internal() override;  // takes the records away, and builds the search octree if Setup has dropped it

    // Before Setup: in narrow places, edits that would make the surface cross itself or fold are left out.
    void KeepClear();
    void Setup();          // selects the vertices that may go, attaches the records, and queues the edges
    void Reduce();         // collapses the edges, the cheapest first, that the criteria accept
    void ReMeshLocally();  // flips edges, if the input asks for it
    void ComputeStats();   // if the input asks for it
    void Clear();          // takes the records away from the mesh

    double GetAverageDeviation() const { return m_AverageDeviation; }
    double GetMaximumDeviation() const { return m_MaximumDeviation; }
    int GetPriorityQueueSize() const { return int(m_Queue.size()); }

private:
    void SelectVertices();
    void AttachRecords();
    void QueueEdges();
    void DropSpaceTreeIfMuchChanges();
    bool IsAcceptable(const iS3_EdgeForReduce& edge, const GPointDouble& position) const;
    bool FailsBesideEdge(const iS3_EdgeForReduce& edge, bool moves);
    bool TryCollapse(iS3_EdgeForReduce& edge);
    bool StaysClear(Triangle& t1, Triangle& t2);
    bool AreInNarrowPlace(const GPolyEdgeCollapse::TriangleList& triangles) const;
    bool StaysNear(const MeshVertex* a, const MeshVertex* b, const GPointDouble& position) const;

    double SquareLimit(double deviation) const;

    const ReduceDeviation::Input& m_Input;
    const double m_Accuracy;  // allowed beyond all deviations
    const Mode m_Mode;
    std::unique_ptr<Data::Surface::Details::CrossingSearch> m_Crossings;  // null: edits are made without asking
    std::unique_ptr<Data::Surface::Details::BoxTree> m_NarrowPlaces;      // where they are asked for; null: everywhere
    double m_AverageDeviation = 0.0, m_MaximumDeviation = 0.0;
    General::ThermProgress m_Progress;                   // from 0 to 100
    std::optional<Data::Surface::MeshEdit> m_WholeEdit;  // when much changes; else each collapse is an edit by itself
    GPolyEdgeCollapse::EdgeQueue m_Queue;
    Data::ExtraData::MeshExtraDataHelper<ReduceTriangleED, Triangle> m_TriangleData;
    Data::ExtraData::MeshExtraDataHelper<ReduceVertexED, MeshVertex> m_VertexData;
    GPolyEdgeCollapse::EdgeTable m_Edges{0, 1024};
    GPolyEdgeCollapse::TriangleList m_Around;  // the edge that is being tried
};

// In deviations, how far new triangles may lie from those that they replace. The bound on former places alone allows
// more, as where a large triangle spans a hollow.
inline constexpr double LargestDeparture = 3.0;

// Throws std::invalid_argument for a length below 0, or one that isn't a number. Squared, it would allow anything.
void CheckLengths(const ReduceDeviation::Input& input);

// All steps of a ReduceDeviation, once, for callers who look after the result: a failure leaves the mesh half reduced.
ReduceDeviation::Output ReduceOnce(Data::Surface::Mesh& mesh, const ReduceDeviation::Input& input,
                                   bool keepsClear = true);  // see KeepClear

// Fills the records of the selected triangles, and those of their selected vertices.
void InitExtraDataTriangleAndVertices(Data::Surface::Mesh& mesh, Reduce_Internal::Mode mode);
// Queues the edges of the selected triangles. The table holds enough fresh records. The progress, which may be null, is
// only asked for a stop.
void InsertEdgeInPriorityQueue(Data::Surface::Mesh& mesh, GPolyEdgeCollapse::EdgeQueue& queue,
                               GPolyEdgeCollapse::EdgeTable& edges, General::ThermProgress* progress = nullptr);
// After a collapse: prices the edges at the kept vertex anew, and gives those around it that were refused another turn.
void UpdateAllEdgeInfo(Data::Primitive::MeshVertex* kept, const GPolyEdgeCollapse::TriangleList& around,
                       GPolyEdgeCollapse::EdgeQueue& queue, GPolyEdgeCollapse::EdgeTable& edges);

}  // namespace kyl::Algo::Deformation

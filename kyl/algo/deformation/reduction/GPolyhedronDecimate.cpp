// Decimation by vertex removal, after Schroeder, Zarge and Lorensen: the flattest vertex goes, its hole is filled, and
// its neighbours move to their new places in the queue. No vertex that stays is moved.
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "kyl/algo/deformation/reduction/GPCritere_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/KylPriorityQueue.h"

namespace kyl::Data::Surface {
namespace {

struct Candidate {
    double Cost = 0.0;
    double TieBreak = 0.0;  // the index that the vertex had at the start
    std::uint32_t Index = Collection::KylPriorityQueue<Candidate>::NoIndex;
    MeshVertex* Vertex = nullptr;
};

// With this factor, the bend of the edges at a vertex of a ball counts as much as its angle deficit.
constexpr double WeightOfBend = 150.0;

// What goes beyond would cut a corner or a right edge off, or a limb.
constexpr double LeastCosine = 0.77;  // 40 degrees
constexpr double MostHeight = 0.01;   // of the mesh's size

// About the squared distance between the surfaces with and without the vertex, summed over its fan. Angle deficits
// alone would give straight creases and cylinders away for nothing, since these can be unrolled; and without the area,
// a large fan would go as easily as a small one of the same shape.
double CostOf(const MeshVertex& v) {
    const GPCritereData& record = *GPCritere::RecordOf(v);
    double twiceArea = 0.0;
    for (const Triangle* const t : record.Fan) twiceArea += t->GetNormal(0).Length();
    const double curvature = std::abs(record.Criterion) + WeightOfBend * record.DihedralRatio * record.DihedralRatio;
    const double cost = curvature * twiceArea * twiceArea;
    return std::isnan(cost) ? std::numeric_limits<double>::infinity() : cost;
}

void RemoveFlattest(GPolyhedron& mesh, int count, Details::CrossingSearch& search, General::ThermProgress* progress) {
    Collection::KylPriorityQueue<Candidate> queue;
    std::vector<Candidate> candidates = MakeLarge<Candidate>(mesh.Vertices.size());
    std::vector<Candidate*> byIndex;  // follows the table of vertices
    ReserveLarge(byIndex, candidates.size());
    queue.Reserve(candidates.size());
    std::vector<bool> isOnSeam(mesh.Vertices.size());
    for (const auto& ends : SeamsToKeep(mesh))
        for (const std::uint32_t end : ends) isOnSeam[end] = true;
    for (MeshVertex* const v : mesh.Vertices) {
        Candidate& candidate = candidates[v->TableIndex];
        candidate = {.Cost = CostOf(*v), .TieBreak = double(v->TableIndex), .Vertex = v};
        byIndex.push_back(&candidate);
        if (GPCritere::RecordOf(*v)->State == GPCritereData::Candidate && !isOnSeam[v->TableIndex])
            queue.Insert(&candidate);
    }

    GPointDouble low, high;
    mesh.GetBoundingBox(low, high);
    const GPCritere::Limits limits{LeastCosine, MostHeight * (high - low).MaxAbs()};
    std::vector<MeshVertex*> removed, neighbours;
    while (count > 0 && !queue.empty()) {
        MeshVertex* const v = queue.Pop()->Vertex;
        const std::uint32_t index = v->TableIndex;
        removed.clear();
        neighbours.clear();
        if (!GPCritere::SuppressionPoint(v, removed, 0, neighbours, mesh, &search, limits)) {
            GPCritere::RecordOf(*v)->State = GPCritereData::Rejected;
            continue;
        }
        delete v;
        --count;
        byIndex[index] = byIndex.back();
        byIndex.pop_back();
        for (const MeshVertex* const w : neighbours) {
            Candidate& candidate = *byIndex[w->TableIndex];
            const GPCritereData& record = *GPCritere::RecordOf(*w);
            if (candidate.Index == queue.NoIndex || record.MeasuredFan != record.Fan.size()) continue;
            candidate.Cost = CostOf(*w);
            queue.Update(&candidate);
        }
        if (progress) progress->Progress(progress->GetStep(), ProgressMode::Increment);
    }
}

}  // namespace

void GPolyhedron::Decimate(int count, General::ThermProgress* progress) {
    if (Vertices.size() == 0) return;
    // Each step of the preparation takes a good part of a second for a million triangles.
    const auto leaveIfStopped = [progress] {
        if (progress) progress->Progress(0.0, ProgressMode::Increment);
    };
    leaveIfStopped();
    GPolyhedron2::CheckInvertPolyTri(*this);  // files may have triangles turned over
    leaveIfStopped();
    const ScopeBase carried = KeepCarriedData(*this, DuringWork::SetAside);
    const MeshEdit edit(*this);
    leaveIfStopped();
    Details::CrossingSearch search(*this);
    leaveIfStopped();
    std::optional<GPCritere::Scope> records;
    if (!GPCritere::RecordOf(*Vertices[0]))
        records.emplace(*this, 0.0, progress);  // else they are the caller's, who may have rejected some
    leaveIfStopped();
    RemoveFlattest(*this, count, search, progress);
}

}  // namespace kyl::Data::Surface

// Decimation by vertex removal, after Schroeder, Zarge and Lorensen: the flattest vertex goes, its hole is filled, and
// its neighbours move to their new places in the queue. No vertex that stays is moved.
//
// How flat a vertex is, is only estimated before its turn. One whose removal would move the surface far more gets the
// true cost, and waits again: so corners and sharp edges go last.
#include <cmath>
#include <optional>
#include <vector>

#include "kyl/algo/deformation/reduction/GPCritere_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Scalars_internal.h"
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

double AreaAround(const MeshVertex& v) {
    double twiceArea = 0.0;
    for (const Triangle* const t : GPCritere::RecordOf(v)->Fan) twiceArea += t->GetNormal(0).Length();
    return 0.5 * twiceArea;
}

// How far the surface moves without the vertex, if the best edge takes its place: one along a straight crease, say.
double EstimateHeight(const MeshVertex& v) {
    const std::vector<MeshVertex*>& around = GPCritere::RecordOf(v)->Neighbours;
    double square = NoLimit;
    for (std::size_t i = 1; i < around.size() && around.size() <= GPCritere::LargestFan; ++i)
        for (std::size_t k = 0; k < i; ++k)
            square = std::min(square,
                              Math::Distance::SquareDistPtLine3D(v.Position, around[i]->Position, around[k]->Position));
    return std::sqrt(square);
}

// Without the area, a large fan would go as easily as a small one.
double CostOf(const MeshVertex& v, double height) {
    const double cost = height * height * AreaAround(v);
    return std::isnan(cost) ? NoLimit : cost;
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
        candidate = {.Cost = CostOf(*v, EstimateHeight(*v)), .TieBreak = double(v->TableIndex), .Vertex = v};
        byIndex.push_back(&candidate);
        if (GPCritere::RecordOf(*v)->State == GPCritereData::Candidate && !isOnSeam[v->TableIndex])
            queue.Insert(&candidate);
    }

    constexpr double FarMore = 2.0;  // than estimated
    const double accuracy = Details::AccuracyWithin(mesh);
    std::vector<MeshVertex*> removed, neighbours;
    while (count > 0 && !queue.empty()) {
        Candidate& cheapest = *queue.Pop();
        MeshVertex* const v = cheapest.Vertex;
        const std::uint32_t index = v->TableIndex;
        removed.clear();
        neighbours.clear();
        const double allowed = accuracy + FarMore * std::sqrt(cheapest.Cost / AreaAround(*v));
        double moved = allowed;
        if (!GPCritere::SuppressionPoint(v, removed, 0, neighbours, mesh, &search, GPCritere::Tangled::Refused,
                                         &moved)) {
            if (moved > allowed) {
                cheapest.Cost = CostOf(*v, moved);
                queue.Insert(&cheapest);
            } else {
                GPCritere::RecordOf(*v)->State = GPCritereData::Rejected;
            }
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
            candidate.Cost = CostOf(*w, EstimateHeight(*w));
            queue.Update(&candidate);
        }
        if (progress) progress->Progress(progress->GetStep(), ProgressMode::Increment);
    }
}

// Each step of the preparation takes a good part of a second for a million triangles.
void LeaveIfStopped(General::ThermProgress* progress) {
    if (progress) progress->Progress(0.0, ProgressMode::Increment);
}

}  // namespace

void Details::Decimate(GPolyhedron& mesh, int count, General::ThermProgress* progress) {
    if (mesh.Vertices.size() == 0) return;
    LeaveIfStopped(progress);
    const MeshEdit edit(mesh);
    LeaveIfStopped(progress);
    CrossingSearch search(mesh);
    LeaveIfStopped(progress);
    std::optional<GPCritere::Scope> records;
    if (!GPCritere::RecordOf(*mesh.Vertices[0]))
        records.emplace(mesh, 0.0, progress);  // else they are the caller's, who may have rejected some
    LeaveIfStopped(progress);
    RemoveFlattest(mesh, count, search, progress);
}

void GPolyhedron::Decimate(int count, General::ThermProgress* progress) {
    LeaveIfStopped(progress);
    GPolyhedron2::CheckInvertPolyTri(*this);  // files may have triangles turned over
    LeaveIfStopped(progress);
    const ScopeBase carried = KeepCarriedData(*this, DuringWork::SetAside);
    Details::Decimate(*this, count, progress);
}

}  // namespace kyl::Data::Surface

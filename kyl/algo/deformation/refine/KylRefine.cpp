// The passes of RefinePasses_internal.h, with the records behind the Scratch pointers, and the selection of the mesh
// for what takes part.
#include "kyl/algo/deformation/refine/KylRefine.h"

#include <algorithm>
#include <utility>

#include "kyl/algo/deformation/refine/RefinePasses_internal.h"
#include "kyl/algo/polish/reorganize/EdgeMarks_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/geometry/CubicEdge.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

using Refinement::ForEach;
using Refinement::TriangleRecord;
using Refinement::VertexRecord;

namespace {

// About 72.5 degrees between unit normals.
constexpr double AgreeingCosine = double(0.3f);  // below it, two normals tell nothing of the curve between them
constexpr short CurveSamples = 10;               // of the curve over an edge, on which its middle is looked for

// Gives the shared passes access to records through the untyped Scratch pointers. The casts hold
// only as long as vertices get theirs from BlInfoVtxSet and triangles from Adopt. Ownership
// differs: a vertex borrows an entry of the caller's table, while a triangle owns a record on the
// heap that has to be deleted.
class ScratchRecords final : public Refinement::Records {
public:
    VertexRecord* Of(const MeshVertex& v) const override { return static_cast<VertexRecord*>(v.Scratch); }
    TriangleRecord* Of(const Triangle& t) const override { return static_cast<TriangleRecord*>(t.Scratch); }
    // Having a record is the criterion itself, so NormalTriCompute decides which triangles can
    // take points.
    bool TakesPoints(const Triangle& t) const override { return t.Scratch; }
    // The flag has the inverse sense of the selection, see SelTriSave.
    bool IsOutsideSelection(const Triangle& t) const override { return t.Flags & Triangle::ZoneFlag; }
    bool Moves(const MeshVertex& v) const override { return v.GetAttribSelect(); }
    // The same mark as for Moves: locking a vertex also keeps it from moving.
    bool IsOpen(const MeshVertex& v) const override { return v.GetAttribSelect(); }
    void Lock(MeshVertex& v) const override { v.SetAttribSelect(0); }
    void Adopt(MeshVertex&) const override {}  // it is selected, and gets its record in the next round
    // A record that is already there is kept with its content, so repeated calls neither leak nor
    // reset it.
    TriangleRecord& Adopt(Triangle& part, const Triangle&) const override {
        if (!part.Scratch) part.Scratch = new TriangleRecord;
        return *Of(part);
    }
};
const ScratchRecords InScratch;

// The pointer is cleared along with the deletion, so a second call does nothing.
void DeleteRecord(Triangle& t) { delete static_cast<TriangleRecord*>(std::exchange(t.Scratch, nullptr)); }

bool HasSelectedCorner(const Triangle& t) { return std::ranges::any_of(t.Vertex, &MeshVertex::GetAttribSelect); }

void SetFlag(Triangle& t, std::uint8_t flag, bool value) {
    t.Flags = std::uint8_t(value ? t.Flags | flag : t.Flags & ~flag);
}

// Deletes the records of the triangles that leave the mesh while it lives.
class OrphanedRecords {
public:
    // The list is a member declared before m_Former, so it exists by the time the mesh gets its
    // address.
    explicit OrphanedRecords(GPolyhedron& mesh) : m_Mesh(mesh), m_Former(std::exchange(mesh.RemovedScratch, &m_List)) {}
    ~OrphanedRecords() {
        // The former list goes back first: the mesh must not keep the address of a list that is
        // about to end.
        m_Mesh.RemovedScratch = m_Former;
        for (TriangleRecord* const record : m_List) delete record;
    }
    OrphanedRecords(const OrphanedRecords&) = delete;
    OrphanedRecords& operator=(const OrphanedRecords&) = delete;

private:
    GPolyhedron& m_Mesh;
    Collection::TableSimpleOf<TriangleRecord> m_List;
    Collection::TableSimple* m_Former;
};

}  // namespace

// ---- Records

void KylRefine::BlInfoVtxSet(GPolyhedron& mesh, VertexTable& table, bool reset) {
    if (table.size() < mesh.Vertices.size()) table.resize(mesh.Vertices.size());
    ForEach(mesh.Vertices, [&](MeshVertex& v) {
        // A vertex that already has a record keeps it. New ones take the entry at their
        // TableIndex, which therefore has to be current and distinct, as several threads may fill
        // the table.
        if (!v.Scratch) v.Scratch = &table[v.TableIndex];
        if (reset) *InScratch.Of(v) = {};
    });
}

// This and NormalTriDelete clean up after failures, so they start no parallel loop, which might throw.
void KylRefine::BlInfoVtxRemove(GPolyhedron& mesh) {
    // Only the pointers go, since the records belong to the caller's table. This has to happen
    // before that table ends.
    for (MeshVertex* const v : mesh.Vertices)
        if (v) v->Scratch = nullptr;
}

void KylRefine::NormalTriDelete(GPolyhedron& mesh) {
    for (Triangle* const t : mesh.Triangles)
        if (t) DeleteRecord(*t);
}

// A selected corner is enough for a record, so all triangles around a selected vertex have one,
// even where they aren't selected themselves. Triangles that no longer take part lose theirs,
// along with the points in it.
void KylRefine::NormalTriCompute(GPolyhedron& mesh, Thermometer*) {
    for (Triangle* const t : mesh.Triangles) {
        if (!t) continue;
        if (t->IsSelected() || HasSelectedCorner(*t))
            InScratch.Adopt(*t, *t);
        else
            DeleteRecord(*t);
    }
    Refinement::MeasureTriangles(mesh, InScratch);
}

void KylRefine::NormalVrtxComputeAll(GPolyhedron& mesh, Thermometer*) {
    Refinement::StoreVertexNormals(mesh, InScratch);
}

GVector3 KylRefine::NormalVrtxCompute1(const MeshVertex* v) { return Refinement::VertexNormal(*v, InScratch); }

// ---- The projection of a cloud

KylRefine::KylRefine(const GCloud* cloud, GPolyhedron* mesh, Data::Primitive::TriangleSearchOctree* octree,
                     bool rejectBorderPoints, double distanceMax, double cosAngleMax, GCloud* borderCloud,
                     GCloud* innerCloud, Thermometer* progress)
    : m_Projection{cloud,       mesh,       octree,  rejectBorderPoints, distanceMax, cosAngleMax,
                   borderCloud, innerCloud, progress} {
    Refinement::PrepareClones(m_Projection);
}

void KylRefine::ProjCloudOnPoly(bool unselectUncovered, bool markUncoveredInternal) {
    // The callback settles what becomes of a vertex that Project reports. Unselected, it no longer
    // moves or counts as open; marked internal, it also isn't selected again by RefineSplit. With
    // both arguments false it stays as it is.
    Refinement::Project(m_Projection, InScratch, [&](MeshVertex& v) {
        if (unselectUncovered) v.SetAttribSelect(0);
        if (markUncoveredInternal) v.SetAttribInternal(1);
    });
}

void KylRefine::ProjPointCloudOnTriangles() { Refinement::AssignPoints(m_Projection, InScratch); }

void KylRefine::ComputeContributionOfProjectedPoints() { Refinement::SumContributions(m_Projection, InScratch); }

void KylRefine::Deform(GPolyhedron* mesh, short mode) { Refinement::Deform(*mesh, InScratch, mode); }

void KylRefine::ProjPointCloudOnTriangles_ThreadFunction(unsigned first, unsigned last, Thermometer* progress) {
    Refinement::AssignPoints(m_Projection, InScratch, first, last, progress);
}

// Works on the triangles from first up to, but not including, last. The points must have been
// assigned to the records before. Entries go by triangle index, so ranges that don't overlap fill
// different entries.
void KylRefine::ComputeContributionOfProjectedPoints_ThreadFunction(unsigned first, unsigned last,
                                                                    ContributionTable& table, Thermometer* progress) {
    const auto& triangles = m_Projection.Poly->Triangles;
    const auto end = unsigned(std::min<std::size_t>({last, triangles.size(), table.size()}));
    // The inner minimum keeps the unsigned difference from wrapping around: with first = 10 and
    // end = 8 it gives 8 - 8 = 0 steps, and the loop doesn't run either.
    General::ThermProgress steps(progress, double(end - std::min(first, end)));
    for (unsigned i = first; i < end; ++i) {
        steps.Progress(1.0, ProgressMode::Increment);
        const TriangleRecord* const record = triangles[i] ? InScratch.Of(*triangles[i]) : nullptr;
        if (!record) continue;
        // Made even if the record has no points. An entry left null by this loop thus means a
        // triangle without a record or a null one, not one without points.
        if (!table[i]) table[i] = std::make_unique<TemporaryContribution>();
        for (const TemporaryPointRef& point : record->Points)
            ComputeContributionOfASpecificProjectedPoint(triangles[i], point, table[i]);
    }
}

void KylRefine::ComputeContributionOfASpecificProjectedPoint(const Triangle* t, const TemporaryPointRef& point,
                                                             std::unique_ptr<TemporaryContribution>& entry) {
    // For callers that come here directly; the loop over a range has already made the entry.
    // Contributions of further points add up in the same one.
    if (!entry) entry = std::make_unique<TemporaryContribution>();
    Refinement::AddContribution(*m_Projection.Cloud, *t, point, *entry);
    Refinement::AddToClone(m_Projection, *t, point);
}

// ---- Refinement

double KylRefine::GetMiddleEdge(const GPointDouble& p0, const GPointDouble& p1, const GVector3& n0, const GVector3& n1,
                                GPointDouble* middle) {
    // Normals that differ too much, or a null normal with its product of 0, give the plain
    // midpoint and -1.0 instead of a curve. From (0, 0, 0) to (2, 0, 0) that is (1, 0, 0). On this
    // path, middle may be null if only the result is of interest.
    if (Dot(n0, n1) >= AgreeingCosine) return Math::ComputeCurveSplitPoint(p0, p1, n0, n1, middle, CurveSamples);
    if (middle) *middle = p0 + 0.5 * (p1 - p0);
    return -1.0;
}

int KylRefine::RefineMark(GPolyhedron& mesh, short mode, double maxDeviation, double minSize, int maxTriangles,
                          bool useWeights, bool workOnSelection, Thermometer*) {
    return Refinement::MarkEdges(mesh, InScratch,
                                 {mode, maxDeviation, minSize, maxTriangles, useWeights, workOnSelection});
}

void KylRefine::RefineSplit(GPolyhedron& mesh, Thermometer* progress, unsigned maxTriangles, bool workOnSelection,
                            const GCloud* cloud) {
    // Two steps, one for the splits and one for relieving the corners.
    General::ThermProgress steps(progress, 2);
    StopGauge onlyForStop(progress);
    Refinement::SplitMarkedEdges(mesh, InScratch, maxTriangles, cloud, &onlyForStop);
    steps.Progress(1, ProgressMode::Increment);

    // Set up only after the splits, so that the marks refer to the triangles these have left.
    Polish::EdgeMarks marks(mesh);
    if (workOnSelection)  // other triangles stay: across them, new edges would cut far into a round body
        marks.MarkWhere([](const Triangle& t, int edge, int) {
            // One side outside is enough, so the rim of the selection is marked as well as the
            // edges beyond it.
            return InScratch.IsOutsideSelection(t) || InScratch.IsOutsideSelection(*t.Neighbor[edge]);
        });
    // Has to be in place before corners are relieved, as triangles replaced there may still own
    // records.
    const OrphanedRecords orphans(mesh);
    Refinement::RelieveObtuseCorners(mesh, InScratch, [&](std::span<Triangle* const> inserted, bool wasOutside) {
        for (Triangle* const t : inserted) {
            // The new triangles are all selected below, even those outside. Their origin survives
            // in this flag, from which SelTriRestore can bring back the right selection.
            if (workOnSelection) SetFlag(*t, Triangle::ZoneFlag, wasOutside);
            SetFlag(*t, Triangle::SelectedFlag, true);
            for (MeshVertex* const v : t->Vertex)
                if (!v->GetAttribInternal()) v->SetAttribSelect(1);
        }
    });
    steps.Progress(1, ProgressMode::Increment);
}

// ---- What takes part in the next round

void KylRefine::SetVertexType(GPolyhedron& mesh) { Refinement::SetVertexTypes(mesh, InScratch); }

// A lock is just a cleared selection. Selecting vertices afterwards, as SelVrtx does, opens them
// again.
void KylRefine::SetVertexLock(GPolyhedron& mesh) { Refinement::LockVertices(mesh, InScratch); }

void KylRefine::RegenCloud(GPolyhedron& mesh, GCloud& cloud, bool keepBorder, double& noiseSum, int& noiseCount) {
    Refinement::RegenCloud(mesh, InScratch, cloud, keepBorder, noiseSum, noiseCount);
}

void KylRefine::UnselectFar(GPolyhedron& mesh, const GCloud& cloud, double distance, bool keepSelection) {
    Refinement::TellReach(mesh, cloud, distance, [&](MeshVertex& v, bool isClose) {
        // With keepSelection the selection can only shrink: a close vertex that was unselected
        // stays so. Without it, every close vertex reported here becomes selected. The internal
        // mark is always set to the opposite, so earlier marks are overwritten in both cases.
        const bool takesPart = isClose && (!keepSelection || v.GetAttribSelect());
        v.SetAttribSelect(takesPart);
        v.SetAttribInternal(!takesPart);
    });
}

void KylRefine::SelVrtx(GPolyhedron& mesh, bool clearInternal) {
    // Internal vertices are selected too. If their marks are kept, they still count when
    // RefineSplit selects the corners of new triangles.
    for (MeshVertex* const v : mesh.Vertices) {
        if (v) v->SetAttribSelect(1);
        if (v && clearInternal) v->SetAttribInternal(0);
    }
}

void KylRefine::SelTri(GPolyhedron& mesh) { mesh.ResetAttribSelect(GPolyhedron::SelectionMarks::Triangles); }

// Only takes triangles out. It needs the records with their assigned points: once NormalTriDelete
// has run, a triangle with points but no selected corner would be dropped too.
void KylRefine::SelTriRemove(GPolyhedron& mesh) {
    ForEach(mesh.Triangles, [](Triangle& t) {
        const TriangleRecord* const record = InScratch.Of(t);
        if ((!record || record->Points.empty()) && !HasSelectedCorner(t)) SetFlag(t, Triangle::SelectedFlag, false);
    });
}

void KylRefine::SelTriSave(GPolyhedron& mesh) {
    // Stored inverted: a selected triangle gets a clear flag, an unselected one a set flag. A
    // triangle whose flag was not set therefore counts as selected.
    for (Triangle* const t : mesh.Triangles)
        if (t) SetFlag(*t, Triangle::ZoneFlag, !t->IsSelected());
}

void KylRefine::SelTriRestore(GPolyhedron& mesh) {
    // The flags are read but not cleared, so the same selection can be restored again until the
    // next SelTriSave.
    for (Triangle* const t : mesh.Triangles)
        if (t) SetFlag(*t, Triangle::SelectedFlag, !InScratch.IsOutsideSelection(*t));
}

void KylRefine::SelVrtxOfSelTri(GPolyhedron& mesh) {
    // All are cleared before the first is selected. A corner shared by a selected and an
    // unselected triangle thus ends selected, whichever comes first in the table.
    mesh.UnselectAllAttribSelect(GPolyhedron::SelectionMarks::Vertices);
    for (const Triangle* const t : mesh.Triangles)
        if (t && t->IsSelected())
            for (MeshVertex* const v : t->Vertex) v->SetAttribSelect(1);
}

double KylRefine::GetAverageEdgLen(const GPolyhedron& mesh) { return mesh.AverageEdgeLength(/*withFreeEdges=*/true); }

}  // namespace kyl::Algo::Deformation

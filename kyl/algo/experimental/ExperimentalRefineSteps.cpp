// The passes of RefinePasses_internal.h, with the records in the extra data.
#include "kyl/algo/experimental/ExperimentalRefineSteps.h"

#include <algorithm>

#include "kyl/algo/deformation/refine/RefinePasses_internal.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Algo::Experimental::Polish {

namespace Refinement = Deformation::Refinement;
using General::GetFactoryTypeId;
using Refinement::ForEach;
using Refine = ExperimentalRefineWithCloud_internal;
using TriangleInfo = Refine::ExpRefineTriInfo;
using VertexInfo = Refine::ExpRefineVrtxInfo;

namespace {

// It is the working data of the algorithm, and no part of the element.
template <class Info, class Element>
Info* Find(const Element& e) {
    // Null where the element has no record of this type, which is what Attach tests for.
    return static_cast<Info*>(const_cast<Element&>(e).ExtraData.GetExtraData(GetFactoryTypeId<Info>()));
}
// Needs a record: AttachRecords, or Adopt for a new element, must have run before, else this
// follows a null pointer.
VertexInfo& InfoOf(const MeshVertex& v) { return *Find<VertexInfo>(v); }
TriangleInfo& InfoOf(const Triangle& t) { return *Find<TriangleInfo>(t); }

// An element that has its record already keeps it with its values, so attaching may be repeated
// after the mesh has grown.
void Attach(MeshVertex& v) {
    if (!Find<VertexInfo>(v)) v.ExtraData.AddExtraData(*new VertexInfo(/*flags=*/true));
}
void Attach(Triangle& t) {
    if (!Find<TriangleInfo>(t)) t.ExtraData.AddExtraData(*new TriangleInfo);
}

// Sets the vertex's own selection and both flags of its record together. Only Lock makes them
// differ.
void SetFlags(MeshVertex& v, bool value) {
    v.SetAttribSelect(value);
    InfoOf(v).Active = InfoOf(v).Selected = value;
}

// One active corner of the three is enough. All three corners must have their records.
bool HasActiveCorner(const Triangle& t) {
    return std::ranges::any_of(t.Vertex, [](const MeshVertex* v) { return InfoOf(*v).Active; });
}

// Lets the shared passes read and write the records without knowing where they are kept. It has no
// state of its own, so the one constant InExtraData serves all meshes. For a vertex, Active
// decides whether it moves and Selected whether it is open.
class ExtraDataRecords final : public Refinement::Records {
public:
    VertexInfo* Of(const MeshVertex& v) const override { return &InfoOf(v); }
    TriangleInfo* Of(const Triangle& t) const override {
        TriangleInfo& info = InfoOf(t);
        // A triangle that isn't active still hands out its record when one of its corners is,
        // though TakesPoints refuses it. Null means that neither holds.
        return info.Active || HasActiveCorner(t) ? &info : nullptr;
    }
    bool TakesPoints(const Triangle& t) const override { return InfoOf(t).Active; }
    // Goes by the triangle's own flag and not by Active. The two can differ, as
    // UnselectUnusedTriangles clears only Active.
    bool IsOutsideSelection(const Triangle& t) const override { return !t.IsSelected(); }
    bool Moves(const MeshVertex& v) const override { return InfoOf(v).Active; }
    bool IsOpen(const MeshVertex& v) const override { return InfoOf(v).Selected; }
    // Leaves Active alone: a locked vertex is no longer open, but Moves still says yes.
    void Lock(MeshVertex& v) const override {
        v.SetAttribSelect(0);
        InfoOf(v).Selected = false;
    }
    void Adopt(MeshVertex& v) const override { Attach(v); }
    // The part must have a record before its Active can be set. Only that flag is taken from the
    // whole; the other values of the record are left to the caller.
    TriangleInfo& Adopt(Triangle& part, const Triangle& whole) const override {
        Attach(part);
        InfoOf(part).Active = InfoOf(whole).Active;
        return InfoOf(part);
    }
};
const ExtraDataRecords InExtraData;

// Marked edges stop the remeshing, which so keeps to its side of the selection's border.
void SetAttribContourWithSelection(GPolyhedron& mesh) {
    // Each triangle marks its own side, so an edge between selected and unselected ends up marked
    // in both. An edge without a neighbour isn't marked here.
    for (Triangle* const t : mesh.Triangles)
        for (int k = 0; t && k < 3; ++k)
            if (t->Neighbor[k] && t->Neighbor[k]->IsSelected() != t->IsSelected()) t->SetAttribEdge(k, 1);
}

// Clears the edge marks of all triangles, including those that were set before
// SetAttribContourWithSelection.
void ResetAttribContour(GPolyhedron& mesh) {
    ForEach(mesh.Triangles, [](Triangle& t) { t.Flags &= std::uint8_t(~Triangle::EdgeFlags); });
}

}  // namespace

// Has to come before the other steps, which take the records for granted. Calling it again only
// adds the ones that are absent.
void Refine::AttachRecords(GPolyhedron& mesh) {
    ForEach(mesh.Vertices, [](MeshVertex& v) { Attach(v); });
    ForEach(mesh.Triangles, [](Triangle& t) { Attach(t); });
}

// After this no step that reads a record may run until AttachRecords has been called again.
void Refine::RemoveRecords(GPolyhedron& mesh) {
    for (Triangle* const t : mesh.Triangles)
        if (t) t->ExtraData.DeleteExtraData(GetFactoryTypeId<TriangleInfo>());
    for (MeshVertex* const v : mesh.Vertices)
        if (v) v->ExtraData.DeleteExtraData(GetFactoryTypeId<VertexInfo>());
}

// ---- What takes part

void Refine::SelectAllVertices(GPolyhedron& mesh) {
    ForEach(mesh.Vertices, [](MeshVertex& v) { SetFlags(v, true); });
}

void Refine::SelectAllTriangles(GPolyhedron& mesh) {
    // Reads and writes the records of the triangles, so it sets the mesh's selection and the
    // Active flag alike; the vertices stay as they were.
    ForEach(mesh.Triangles, [](Triangle& t) {
        t.Flags |= Triangle::SelectedFlag;
        InfoOf(t).Active = true;
    });
}

void Refine::InitTrianglesSelection(GPolyhedron& mesh) {
    // Can only narrow: a triangle that was inactive stays so even if it is selected.
    ForEach(mesh.Triangles, [](const Triangle& t) { InfoOf(t).Active &= t.IsSelected(); });
}

// Starts with all vertices on, then turns off the corners of each unselected triangle. A vertex
// shared by both sides is therefore off, whichever triangle comes first, and the border of the
// selection stays in place. A vertex without triangles stays on.
void Refine::SelectVerticesFromTriangle(GPolyhedron& mesh) {
    SelectAllVertices(mesh);
    for (const Triangle* const t : mesh.Triangles)
        if (t && !t->IsSelected())
            for (MeshVertex* const v : t->Vertex) SetFlags(*v, false);
}

void Refine::UnselectFar(GPolyhedron& mesh, const GCloud& cloud, double distance, bool keepSelection) {
    Refinement::TellReach(mesh, cloud, distance, [&](MeshVertex& v, bool isClose) {
        // With keepSelection a vertex must be close and active already. Without it, closeness
        // alone decides, so an inactive vertex near the cloud is turned on again.
        SetFlags(v, isClose && (!keepSelection || InfoOf(v).Active));
    });
}

void Refine::Unselect(MeshVertex& v) { SetFlags(v, false); }

// Goes by the points held and by the corners, so both have to be settled before. A triangle
// without points stays active as long as one corner is, since that corner may still move it.
void Refine::UnselectUnusedTriangles(GPolyhedron& mesh) {
    ForEach(mesh.Triangles, [](const Triangle& t) {
        if (TriangleInfo& info = InfoOf(t); info.Points.empty() && !HasActiveCorner(t)) info.Active = false;
    });
}

void Refine::ResetVerticesInfos(GPolyhedron& mesh) {
    // Assigns through the base class, so only the VertexRecord part is reset; what VertexInfo adds
    // to it keeps its values.
    ForEach(mesh.Vertices, [](const MeshVertex& v) { static_cast<Refinement::VertexRecord&>(InfoOf(v)) = {}; });
}

void Refine::SetVertexType(GPolyhedron& mesh) { Refinement::SetVertexTypes(mesh, InExtraData); }

void Refine::SetVertexLock(GPolyhedron& mesh) { Refinement::LockVertices(mesh, InExtraData); }

void Refine::RegenCloud(GPolyhedron& mesh, GCloud& cloud, bool keepBorder, double& noiseSum, int& noiseCount) {
    Refinement::RegenCloud(mesh, InExtraData, cloud, keepBorder, noiseSum, noiseCount);
}

// ---- The projection of a cloud

Refine::ExperimentalRefineWithCloud_internal(const GCloud* cloud, GPolyhedron* mesh,
                                             Data::Primitive::TriangleSearch* search, bool rejectBorderPoints,
                                             double distanceMax, double cosAngleMax, GCloud* borderCloud,
                                             GCloud* innerCloud, Thermometer* progress)
    : m_Projection{cloud,       mesh,       search,  rejectBorderPoints, distanceMax, cosAngleMax,
                   borderCloud, innerCloud, progress} {
    // Comes once m_Projection is filled. The projection steps below all work on that one member,
    // so the cloud, mesh and search given here must still exist when they are called.
    Refinement::PrepareClones(m_Projection);
}

void Refine::ProjCloudOnPoly(bool unselectUncovered) {
    Refinement::Project(m_Projection, InExtraData, [&](MeshVertex& v) {
        // Locks the vertex instead of calling Unselect, so it stays active and can still move.
        // With the flag off, the vertices handed over here are left as they are.
        if (unselectUncovered) InExtraData.Lock(v);
    });
}

void Refine::ProjPointCloudOnTriangles() { Refinement::AssignPoints(m_Projection, InExtraData); }

void Refine::ComputeContributionOfProjectedPoints() { Refinement::SumContributions(m_Projection, InExtraData); }

void Refine::Deform(GPolyhedron* mesh, short mode) { Refinement::Deform(*mesh, InExtraData, mode); }

// ---- Refinement

void Refine::ComputeTriInfo(GPolyhedron& mesh) { Refinement::MeasureTriangles(mesh, InExtraData); }

void Refine::ComputeNormalOnAllVertices(GPolyhedron& mesh) { Refinement::StoreVertexNormals(mesh, InExtraData); }

int Refine::RefineMark(GPolyhedron& mesh, short mode, double maxDeviation, double minSize, int maxTriangles,
                       bool useWeights, bool workOnSelection) {
    // The options are filled by position. The last two are both bool, so swapping them would
    // compile without a word.
    return Refinement::MarkEdges(mesh, InExtraData,
                                 {mode, maxDeviation, minSize, maxTriangles, useWeights, workOnSelection});
}

// The order matters: splitting changes the triangles, so the border of the selection is marked
// only after it, and the marks must stand while the obtuse corners are relieved. They are cleared
// at the end.
void Refine::RefineSplit(GPolyhedron& mesh, unsigned maxTriangles, bool workOnSelection, const GCloud* cloud,
                         Thermometer* progress) {
    Refinement::SplitMarkedEdges(mesh, InExtraData, maxTriangles, cloud, progress);
    SetAttribContourWithSelection(mesh);
    Refinement::RelieveObtuseCorners(mesh, InExtraData, [&](std::span<Triangle* const> inserted, bool wasOutside) {
        for (Triangle* const t : inserted) {
            // Comes first because the inserted triangles may have no record yet, and InfoOf below
            // needs one.
            Attach(*t);
            if (!workOnSelection) continue;
            // Replaces just the selection bit and keeps the others. Inserted triangles follow the
            // side they came from: with wasOutside the bit is cleared and Active becomes false,
            // else both are set.
            t->Flags = std::uint8_t((t->Flags & ~Triangle::SelectedFlag) | (wasOutside ? 0 : Triangle::SelectedFlag));
            InfoOf(*t).Active = !wasOutside;
        }
    });
    ResetAttribContour(mesh);
}

// GrowBorders works without records, so what it adds has none. Attaching afterwards covers the new
// elements and leaves the records of the old ones untouched.
int Refine::ExtendBordersWithCloud(GPolyhedron& mesh, GCloud& cloud, double distance, double averageEdge) {
    const int result = Refinement::GrowBorders(mesh, cloud, distance, averageEdge);
    AttachRecords(mesh);
    return result;
}

}  // namespace kyl::Algo::Experimental::Polish

// RemeshWithCloudInterpolated and RemeshWithoutCloud: the rounds of RefineRounds.cpp, with the steps of KylRefine.
// Their records and those of the smoothing both hang on the Scratch pointers, so they come and go in every round.
#include <vector>

#include "kyl/algo/deformation/refine/RefineRounds_internal.h"
#include "kyl/algo/polish/RemeshWithCloudInterpolated.h"
#include "kyl/algo/polish/RemeshWithoutCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {

using Deformation::KylRefine;
using Deformation::Refinement::Settings;

namespace {

// RunRounds drives these steps. Fit hangs fresh records on the mesh, pulls it and marks its edges;
// RegenCloud takes the records off; GrowBorders may change the vertices; Split hangs the records
// on again and refines. m_Vertices carries the results of Fit across that gap, so whatever
// renumbers vertices in between has to clear it.
class ScratchSteps final : public Deformation::Refinement::Steps {
public:
    ScratchSteps(GPolyhedron& mesh, const Settings& settings) : m_Mesh(mesh), m_In(settings) {
        const Data::Surface::ScratchClaim<Triangle> clears(mesh);  // what others may have left
        KylRefine::BlInfoVtxRemove(mesh);
    }
    // Also runs when a step throws, as on a requested stop, so records that Fit or Split had on
    // the mesh at that moment still come off.
    ~ScratchSteps() override {
        Detach();
        KylRefine::SelVrtx(m_Mesh, /*clearInternal=*/true);
        // Begin saves a selection only under WorkOnSelection, so otherwise there is no saved flag
        // to clear.
        if (!m_In.WorkOnSelection) return;
        for (Triangle* const t : m_Mesh.Triangles)  // later insertions would take the saved selection for a zone
            if (t) t->Flags &= std::uint8_t(~Triangle::ZoneFlag);
    }

    void Begin() override {
        if (m_In.WorkOnSelection) {
            // Saved before anything changes the flags, so that End can give back the selection as
            // it came.
            KylRefine::SelTriSave(m_Mesh);
            KylRefine::SelVrtxOfSelTri(m_Mesh);
            for (MeshVertex* const v : m_Mesh.Vertices)  // or the splitting would select them
                if (v && !v->GetAttribSelect()) v->SetAttribInternal(1);
        } else {
            KylRefine::SelTri(m_Mesh);
        }
        // Only the vertex normals outlast Begin: Detach takes the triangle normals away again, and
        // Fit computes its own.
        ComputeNormals();
        Detach();
    }

    bool MovesSelectedOnly() const override { return true; }

    void UnselectFar(const GCloud& cloud, double distance) override {
        KylRefine::UnselectFar(m_Mesh, cloud, distance, m_In.WorkOnSelection);
    }

    // Gives a vertex the same two attributes that Begin gives those outside the selection.
    // Clearing the selection alone would let the splitting select it again.
    void Unselect(MeshVertex& v) override {
        v.SetAttribSelect(0);
        v.SetAttribInternal(1);
    }

    // The order matters: unused vertices go before the records are set, the projection finds its
    // targets on the unmoved mesh, and only then is it deformed and marked anew. A null
    // borderCloud makes the projection reject border points; a non-null innerCloud makes it mark
    // uncovered vertices as internal, besides unselecting them.
    void Fit(const GCloud& cloud, double distance, GCloud* borderCloud, GCloud* innerCloud,
             Thermometer* progress) override {
        m_Mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);  // now, so that the records stay at their vertices' indices
        KylRefine::NormalTriCompute(m_Mesh, nullptr);
        m_Mesh.SetAttribFreeEdge();
        KylRefine::BlInfoVtxSet(m_Mesh, m_Vertices, /*reset=*/true);
        {
            // The octree is built from the triangles as they lie now, so the block ends its life
            // before they move.
            auto octree = SearchForPoints();
            KylRefine(&cloud, &m_Mesh, &octree, /*rejectBorderPoints=*/!borderCloud, distance, m_In.CosAngleMax,
                      borderCloud, innerCloud, progress)
                .ProjCloudOnPoly(/*unselectUncovered=*/true, /*markUncoveredInternal=*/innerCloud != nullptr);
        }
        Deformation::Refinement::MoveWithoutCrossings(
            m_Mesh, [&] { KylRefine::Deform(&m_Mesh, m_In.Borders); }, progress);
        KylRefine::SelTriRemove(m_Mesh);
        // A stop thrown here leaves the records attached; the destructor removes them.
        ThrowIfStopped(m_In.ProgressBar);
        MarkAndType();
    }

    // Detach comes last, while the clone is made with the records of Fit still in place. It
    // doesn't touch m_Vertices, which Split needs later.
    void RegenCloud(GCloud& clone, bool keepBorder, double& noiseSum, int& noiseCount) override {
        KylRefine::RegenCloud(m_Mesh, clone, keepBorder, noiseSum, noiseCount);
        Detach();
    }

    int GrowBorders(GCloud& borderCloud, double distance, double averageEdge) override {
        const int result = Deformation::Refinement::GrowBorders(m_Mesh, borderCloud, distance, averageEdge);
        // The table goes by vertex index: once vertices are added, entry 5 may stand for another
        // vertex than it did in Fit. Cleared, it can't give Split the weights of a wrong vertex.
        // With ToleranceMeshDone it is kept.
        if (result != GPolyhedron::ToleranceMeshDone) m_Vertices.clear();  // the indices have changed
        return result;
    }

    void Split(const GCloud& cloud) override {
        KylRefine::BlInfoVtxSet(m_Mesh, m_Vertices, /*reset=*/false);  // with the weights of the projection
        // The marks of Fit aren't enough: RegenCloud has since deleted the triangle normals, and
        // the borders may have grown.
        MarkAndType();
        // The last chance to stop before the triangles themselves are changed.
        ThrowIfStopped(m_In.ProgressBar);
        KylRefine::SetVertexLock(m_Mesh);
        StopGauge onlyForStop(m_In.ProgressBar);
        KylRefine::RefineSplit(m_Mesh, &onlyForStop, unsigned(m_In.MaxTriangles), m_In.WorkOnSelection, &cloud);
        Detach();
    }

    // With WorkOnSelection but without KeepsSharpEdges neither branch runs, and the triangles keep
    // the flags that the last round left. Restoring has to happen here, since the destructor
    // clears the zone flags that hold the saved selection.
    void End() override {
        if (!m_In.WorkOnSelection)
            KylRefine::SelTri(m_Mesh);
        else if (m_In.KeepsSharpEdges)
            KylRefine::SelTriRestore(m_Mesh);
    }

private:
    // Beside a selection, the other triangles catch their own points. These would else pull its border outwards, round
    // after round, into tongues that lie over the rest of the mesh.
    Data::Primitive::TriangleSearchOctree SearchForPoints() const {
        // Null slots are skipped. If 10 of 100 triangles are selected, all 100 are searched with
        // WorkOnSelection, but only the 10 without it.
        std::vector<Triangle*> triangles;
        for (Triangle* const t : m_Mesh.Triangles)
            if (t && (t->IsSelected() || m_In.WorkOnSelection)) triangles.push_back(t);
        GPointDouble lowest, highest;
        // The box is that of the whole mesh, even where fewer triangles were gathered, and it is
        // asked for with force because the vertices move from round to round.
        m_Mesh.GetBoundingBox(lowest, highest, /*force=*/1);
        return {triangles, GBBox(lowest, highest), nullptr};
    }

    void ComputeNormals() {
        KylRefine::NormalTriCompute(m_Mesh, nullptr);
        KylRefine::NormalVrtxComputeAll(m_Mesh, nullptr);
    }

    // Needs the vertex records on the mesh, as the marking uses their weights; so both callers set
    // them first. The normals are computed anew because the vertices may have moved since the last
    // time, and the triangle normals stay until the next Detach.
    void MarkAndType() {
        ComputeNormals();
        KylRefine::RefineMark(m_Mesh, m_In.Borders, m_In.DeviationError, m_In.MinimalTriangleSize, m_In.MaxTriangles,
                              /*useWeights=*/true, m_In.WorkOnSelection, nullptr);
        KylRefine::SetVertexType(m_Mesh);
    }

    // May run when nothing is attached, as it does in Begin after the constructor and in the
    // destructor after Split.
    void Detach() {
        KylRefine::NormalTriDelete(m_Mesh);
        KylRefine::BlInfoVtxRemove(m_Mesh);
    }

    GPolyhedron& m_Mesh;
    // Held by reference, so the settings must outlive this object.
    const Settings& m_In;
    // Filled by Fit and read by Split in the same round; valid only as long as the vertex indices
    // stay the same.
    KylRefine::VertexTable m_Vertices;
};

// The cloud may be null.
void RemeshWithCloud_Internal(Mesh& mesh, const GCloud* cloud, const Settings& settings,
                              const std::vector<bool>& stays) {
    const Data::Surface::MeshEdit edit(mesh.Convert());
    // The copy is needed only where growing borders may be given up and the refinement begun
    // again. It is taken before ScratchSteps touches any flag, so it still has the selection as it
    // came. Otherwise an empty mesh stands in, which saves the memory.
    const Mesh initial = cloud && settings.Borders == KylRefine::GrowingBorders ? mesh.Clone() : Mesh();
    // Declared last, so it is destroyed first, and its records and flags are gone before the edit
    // ends.
    ScratchSteps steps(mesh.Convert(), settings);
    Deformation::Refinement::RunRounds(mesh, cloud, initial, settings, stays, steps);
}

}  // namespace

RemeshWithCloudInterpolated::ExitCode RemeshWithCloudInterpolated::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.MeshToRemesh, iParam.Cloud, iParam.DistanceWrongPoint, iParam.MaxAngle, iParam.DeviationError,
              iParam.MinimalTriangleSize, iParam.MaximalNumberOfTriangle, iParam.AvoidLateSmoothing,
              iParam.MoveFreeBorders, iParam.MoveNonCoveredVertices, iParam.ReorganizeOnSharpEdges,
              iParam.WorkOnSelection, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, [&] {
        DebugTool::Dump().Mesh("RemeshWithCloudInterpolated_InitialMesh", ioParam.MeshToRemesh);
        DebugTool::Dump().Cloud("RemeshWithCloudInterpolated_Cloud", iParam.Cloud);
        const Settings settings(iParam);
        // The first failing check decides: an empty cloud with a negative length gives EmptyCloud,
        // not InvalidParameters. None of the three has changed the mesh yet.
        if (iParam.Cloud.IsEmpty()) return ExitCode::EmptyCloud;
        if (ioParam.MeshToRemesh.IsEmpty()) return ExitCode::EmptyMesh;
        if (!settings.IsValid()) return ExitCode::InvalidParameters;
        Deformation::Refinement::RefineWhatDeviates(
            ioParam.MeshToRemesh, iParam.Cloud, settings,
            [&](const PointCloud& cloud, const Settings& own, const std::vector<bool>& stays) {
                // Takes the cloud, settings and held vertices that RefineWhatDeviates hands over,
                // not those of the caller, since they may differ from them.
                RemeshWithCloud_Internal(ioParam.MeshToRemesh, &cloud.Convert(), own, stays);
            });
        return ExitCode::Success;
    });
}

RemeshWithoutCloud::ExitCode RemeshWithoutCloud::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.MeshToRemesh, iParam.DistanceWrongPoint, iParam.MaxAngle, iParam.DeviationError,
              iParam.MinimalTriangleSize, iParam.MaximalNumberOfTriangle, iParam.AvoidLateSmoothing,
              iParam.MoveFreeBorders, iParam.MoveNonCoveredVertices, iParam.ReorganizeOnSharpEdges,
              iParam.WorkOnSelection, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, [&] {
        DebugTool::Dump().Mesh("RemeshWithoutCloud_InitialMesh", ioParam.MeshToRemesh);
        const Settings settings(iParam);
        if (ioParam.MeshToRemesh.IsEmpty()) return ExitCode::EmptyMesh;
        if (!settings.IsValid()) return ExitCode::InvalidParameters;
        // Without a cloud no copy of the mesh is made, even if the borders are set to grow, and
        // the empty list holds no vertex.
        RemeshWithCloud_Internal(ioParam.MeshToRemesh, nullptr, settings, {});
        return ExitCode::Success;
    });
}

}  // namespace kyl::Algo::Polish

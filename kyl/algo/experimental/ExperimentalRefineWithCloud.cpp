// The rounds of RefineRounds.cpp, with the steps of ExperimentalRefineWithCloud_internal.
#include "kyl/algo/experimental/ExperimentalRefineWithCloud.h"

#include "kyl/algo/deformation/refine/RefineRounds_internal.h"
#include "kyl/algo/experimental/ExperimentalRefineSteps.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/triangle/TriangleOctreeWithSelection.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Experimental::Polish {

using Deformation::Refinement::Settings;
using ExitCode = ExperimentalRefineWithCloud::ExitCode;
using Refine = ExperimentalRefineWithCloud_internal;

namespace {

// Hands the calls of the round driver on to the static steps. It keeps no state of its own: what
// one call leaves for the next lies in the records on the mesh's elements. So Begin, which
// attaches them, has to run before the other calls.
class ExtraDataSteps final : public Deformation::Refinement::Steps {
public:
    ExtraDataSteps(Mesh& mesh, const Settings& settings) : m_Handle(mesh), m_Mesh(mesh.Convert()), m_In(settings) {}
    // Runs on an exception too, so that no records stay on the mesh when a round is broken off.
    ~ExtraDataSteps() override { Refine::RemoveRecords(m_Mesh); }

    void Begin() override {
        Refine::AttachRecords(m_Mesh);
        if (!m_In.WorkOnSelection) return SelectAll();
        Refine::InitTrianglesSelection(m_Mesh);
        // A vertex with five selected triangles and one unselected stays out, which holds the
        // border of the selection in place.
        Refine::SelectVerticesFromTriangle(m_Mesh);
    }

    void UnselectFar(const GCloud& cloud, double distance) override {
        Refine::UnselectFar(m_Mesh, cloud, distance, m_In.WorkOnSelection);
    }

    void Unselect(MeshVertex& v) override { Refine::Unselect(v); }

    void Fit(const GCloud& cloud, double distance, GCloud* borderCloud, GCloud* innerCloud,
             Thermometer* progress) override {
        // The corners may have moved since the last round, so the triangles are measured again
        // before points are projected onto them.
        Refine::ComputeTriInfo(m_Mesh);
        m_Mesh.SetAttribFreeEdge();
        {
            // Both its halves anew: flips and splits reach unselected triangles too.
            Data::Primitive::TriangleOctreeWithSelection octree(m_Handle);
            // Points on the border are rejected exactly when there is no cloud to collect them.
            // The octree lives only in this block, since the move below would leave it with
            // outdated positions.
            Refine(&cloud, &m_Mesh, &octree, /*rejectBorderPoints=*/!borderCloud, distance, m_In.CosAngleMax,
                   borderCloud, innerCloud, progress)
                .ProjCloudOnPoly(/*unselectUncovered=*/true);
        }
        Deformation::Refinement::MoveWithoutCrossings(
            m_Mesh, [&] { Refine::Deform(&m_Mesh, m_In.Borders); }, progress);
        Refine::UnselectUnusedTriangles(m_Mesh);
        Mark();
        // Only the flags outlast this, so the vertex types are set after it, not before.
        Refine::ResetVerticesInfos(m_Mesh);
        Refine::SetVertexType(m_Mesh);
    }

    void RegenCloud(GCloud& clone, bool keepBorder, double& noiseSum, int& noiseCount) override {
        Refine::RegenCloud(m_Mesh, clone, keepBorder, noiseSum, noiseCount);
    }

    int GrowBorders(GCloud& borderCloud, double distance, double averageEdge) override {
        return Refine::ExtendBordersWithCloud(m_Mesh, borderCloud, distance, averageEdge);
    }

    void Split(const GCloud& cloud) override {
        Mark();
        Refine::SetVertexType(m_Mesh);
        Refine::SetVertexLock(m_Mesh);
        // Passes on a requested stop, but shows no progress of the split.
        StopGauge onlyForStop(m_In.ProgressBar);
        Refine::RefineSplit(m_Mesh, unsigned(m_In.MaxTriangles), m_In.WorkOnSelection, &cloud, &onlyForStop);
    }

    // Needs the flags in the records, so it must come before the destructor. With a selection and
    // no sharp edges to keep, the vertices stay selected as the rounds left them.
    void End() override {
        if (!m_In.WorkOnSelection)
            SelectAll();
        else if (m_In.KeepsSharpEdges)
            Refine::SelectVerticesFromTriangle(m_Mesh);
    }

private:
    void SelectAll() {
        Refine::SelectAllTriangles(m_Mesh);
        Refine::SelectAllVertices(m_Mesh);
    }

    // Both callers may come after vertices have moved or edges have changed, so triangle infos and
    // normals are renewed before the edges are judged by them.
    void Mark() {
        Refine::ComputeTriInfo(m_Mesh);
        Refine::ComputeNormalOnAllVertices(m_Mesh);
        Refine::RefineMark(m_Mesh, m_In.Borders, m_In.DeviationError, m_In.MinimalTriangleSize, m_In.MaxTriangles,
                           /*useWeights=*/true, m_In.WorkOnSelection);
    }

    const Mesh& m_Handle;
    GPolyhedron& m_Mesh;
    // Held by reference, like the mesh: both must outlive this object.
    const Settings& m_In;
};

// The checks come before any change to the mesh, and the first that fails decides: an empty cloud
// with an empty mesh gives EmptyCloud.
ExitCode Run(const ExperimentalRefineWithCloud::Input& in, Mesh& mesh) {
    DebugTool::Dump().Mesh("ExperimentalRefineWithCloud_InitialMesh", mesh);
    DebugTool::Dump().Cloud("ExperimentalRefineWithCloud_Cloud", in.Cloud);
    const Settings settings(in);
    if (in.Cloud.IsEmpty()) return ExitCode::EmptyCloud;
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    if (!settings.IsValid()) return ExitCode::InvalidParameters;

    const auto refine = [&](const PointCloud& cloud, const Settings& own, const std::vector<bool>& stays) {
        const Data::Surface::MeshEdit edit(mesh.Convert());
        // Copied before the rounds change anything, and only when borders grow; otherwise an empty
        // mesh is passed and the cost of a copy saved.
        const Mesh initial = own.Borders == Deformation::KylRefine::GrowingBorders ? mesh.Clone() : Mesh();
        // Declared after the edit, so it is destroyed first: the records are gone before the edit
        // ends.
        ExtraDataSteps steps(mesh, own);
        Deformation::Refinement::RunRounds(mesh, &cloud.Convert(), initial, own, stays, steps);
    };
    Deformation::Refinement::RefineWhatDeviates(mesh, in.Cloud, settings, refine);
    return ExitCode::Success;
}

}  // namespace

ExitCode ExperimentalRefineWithCloud::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.MeshToRemesh, iParam.Cloud, iParam.DistanceWrongPoint, iParam.MaxAngle, iParam.DeviationError,
              iParam.MinimalTriangleSize, iParam.MaximalNumberOfTriangle, iParam.AvoidLateSmoothing,
              iParam.MoveFreeBorders, iParam.MoveNonCoveredVertices, iParam.ReorganizeOnSharpEdges,
              iParam.WorkOnSelection, iParam.ProgressBar);
    // An exception from Run comes back as UnexpectedError, and so does a stop.
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.MeshToRemesh);
}

}  // namespace kyl::Algo::Experimental::Polish

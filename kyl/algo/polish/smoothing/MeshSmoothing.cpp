// Laplacian smoothing with Loop's weights. After each step come, in this order: taking back what turned a triangle too
// far, giving back the volume, the limit on the distance, flips, and splits. What takes part has a record behind its
// Scratch pointer: the selected vertices, and the triangles around them. The stages are in iS3_SmoothInfoVrtx.cpp and
// RefineTriangles.cpp; this file has their order.
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"

#include <cmath>

#include "kyl/algo/deformation/reduction/MeshQuickReduce.h"
#include "kyl/algo/polish/ForEachRecord_internal.h"
#include "kyl/algo/polish/reorganize/EdgeMarks_internal.h"
#include "kyl/algo/polish/smoothing/iS3_SmoothInfoVrtx_internal.h"
#include "kyl/algo/polish/smoothing/MeshSmoothing_internal.h"
#include "kyl/algo/polish/smoothing/RemoveFlattenedTriangles.h"
#include "kyl/algo/polish/smoothing/WayBack_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/repair/TakeBackDepartures_internal.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/foundation/WasNegative_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::DuringWork;
using Data::Surface::KeepCarriedData;
using Data::Surface::MeshEdit;
using Data::Surface::ScratchClaim;
using Data::Surface::Details::WorkOn;
using ExitCode = MeshSmoothing::ExitCode;
using Input = MeshSmoothing::Input;
using NormalUpdate = MeshCore::NormalUpdate;

namespace {

constexpr double NearlyAll = 0.8;       // of the vertices: beyond, octree and normals are made anew sooner than mended
constexpr double DeviationShare = 0.9;  // only some places of an edge are measured
constexpr int MostEqualisations = 10;   // pushes after each step; ends those that never meet the volume
constexpr double VolumeLeft = 0.01;     // of what a step has swept: no more needs to be given back
constexpr int MostFinalPasses = 20;     // each halves edges: by then they are a millionth of what they were
constexpr double SlackOfTriangles = 1.5;  // of the distance for vertices: in between, a curved surface is farther
constexpr Unit::Radian ThinnestEar{0.0017453292519943296};  // a tenth of a degree

bool IsRefining(const Input& in) { return in.RefineDeviation >= 0.0 || in.RefineMaxAngle; }

bool IsLimited(const Input& in, MeshSmoothing::DistanceMode mode) {
    return in.MaxDistance >= 0.0 && in.DistanceMode == mode;
}

// Whether the vertices are held to the surface, by more than sliding on it.
bool HasReach(const Input& in) {
    return in.MaxDistance > 0.0 && IsLimited(in, MeshSmoothing::DistanceMode::Projection);
}

// Whether the triangles are, too, though they aren't the same any more.
bool HoldsNewTriangles(const Input& in) {
    return HasReach(in) && !in.OriginalMesh && (in.NeighborLevel || IsRefining(in));
}

bool IsOverBudget(const Input& in, const MeshCore& mesh) {
    return in.MaximumTrianglesCount && mesh.Triangles.size() > *in.MaximumTrianglesCount;
}

bool IsEndless(const Input& in) {
    const bool splitsAll =  // every pass makes four triangles of each one
        in.RefineDeviation == 0.0 || (in.RefineMaxAngle && std::cos(in.RefineMaxAngle->Value) == 1.0);
    return WasNegative(in.Intensity) || (splitsAll && !in.MaximumTrianglesCount);
}

// For the gauge: how long steps take, in moves of all vertices.
constexpr double MovingTime = 1.0, AttachingTime = 2.0, RefiningTime = 5.0, TakingBackTime = 4.0;
double GetLimitingTime(const Input& in) { return IsLimited(in, MeshSmoothing::DistanceMode::Projection) ? 5.0 : 0.0; }
double GetFlippingTime(const Input& in) { return in.NeighborLevel ? 8.0 : 0.0; }
double GetIterationTime(const Input& in) {
    return MovingTime + GetLimitingTime(in) + GetFlippingTime(in) + (IsRefining(in) ? RefiningTime : 0.0);
}

constexpr std::uint32_t WorthLists = 3;  // iterations, for the lists of the triangles around each vertex

// The records of one call, and the edit of the triangles that change. Its steps give false when they fail.
class Smoother {
public:
    Smoother(MeshCore& mesh, const Input& in, const Mesh& reference, WayBack& wayBack)
        : m_Mesh(mesh),
          m_In(in),
          m_Reference(reference),
          m_WayBack(wayBack),
          m_VertexScratch(mesh),
          m_TriangleScratch(mesh) {}

    bool Smooth() {
        const bool isRefining = IsRefining(m_In);
        ProgressStages stages(m_In.Thermo, {7.0, isRefining ? 3.0 : 0.0});
        General::ThermProgress steps(stages.Next(), AttachingTime + m_In.Intensity * GetIterationTime(m_In));
        if (!Attach()) return false;
        steps.Progress(AttachingTime, ProgressMode::Increment);
        for (std::uint32_t i = 0; i < m_In.Intensity; ++i)
            if (!Iterate(steps)) return false;
        return !isRefining || RefineToTheEnd(stages.Next());
    }

    // Leaves the mesh fit for use, wherever the work has stopped; also when that was in a cancelled parallel loop.
    void RemoveSmoothingData() {
        Multithread::TBBHelper::InvokeInIsolatedTBBContext([this] {
            iS3_SmoothInfoVrtx::RemoveVrtxData(m_Mesh);
            iS3_ReorgInfoTri::RemoveTriData(m_Mesh);
            m_Mesh.UpdateCompressedNormal(NormalUpdate::MissingVertices);
            m_Edit.reset();
        });
    }

private:
    bool Attach() {
        m_IsNearlyAll = iS3_SmoothInfoVrtx::InitVrtxData(m_Mesh, m_VertexRecords) > NearlyAll;
        ThrowIfStopped(m_In.Thermo);
        const std::vector<Triangle*> working = iS3_ReorgInfoTri::InitTriData(m_Mesh, m_TriangleRecords);
        if (m_IsNearlyAll || IsRefining(m_In))
            m_Edit.emplace(m_Mesh);
        else
            m_Edit.emplace(m_Mesh, working);
        ThrowIfStopped(m_In.Thermo);
        if (!iS3_ReorgInfoTri::RecomputeAllNormals(m_Mesh)) return false;
        DetectEdges();
        const bool onlyMoves = !m_In.NeighborLevel && !IsRefining(m_In);
        if (onlyMoves && m_In.Intensity >= WorthLists) m_Around = {m_Mesh.Triangles, m_Mesh.Vertices};
        return true;
    }

    void DetectEdges() {
        iS3_SmoothInfoVrtx::DetectFreeAndSharpEdge(m_Mesh, m_SharpCosine, m_In.SmoothFreeBorders, IsRefining(m_In));
    }

    bool Iterate(General::ThermProgress& steps) {
        Move();
        steps.Progress(MovingTime, ProgressMode::Increment);
        if (m_In.KeepDetails) GiveVolumeBack();
        Limit();
        steps.Progress(GetLimitingTime(m_In), ProgressMode::Increment);
        if (!Flip(0)) return false;
        steps.Progress(GetFlippingTime(m_In), ProgressMode::Increment);

        if (IsRefining(m_In)) {
            if (m_Mesh.Triangles.size() < m_In.MaximumTrianglesCount.value_or(UINT32_MAX)) Refine(true);
            steps.Progress(RefiningTime, ProgressMode::Increment);
        }
        iS3_SmoothInfoVrtx::ResetVrtxNeigData(m_Mesh);
        return true;
    }

    // The stored normals of the triangles tell afterwards how far they have turned.
    void Move() {
        if (!m_IsNearlyAll) iS3_SmoothInfoVrtx::ResetVtxNormalFromTri(m_Mesh);
        m_Mesh.UpdateCompressedNormal(m_IsNearlyAll ? NormalUpdate::Triangles : NormalUpdate::MissingTriangles);
        iS3_SmoothInfoVrtx::ComputeMovement(m_Mesh, m_Around);
        iS3_SmoothInfoVrtx::ApplyMovement(m_Mesh);
        TakeBackTurns();
    }

    void TakeBackTurns() {
        iS3_ReorgInfoTri::RecomputeAllNormals(m_Mesh);
        iS3_SmoothInfoVrtx::CorrectSwappedFacets(m_Mesh);
    }

    void Limit() {
        StopGauge onlyForStop(m_In.Thermo);
        if (IsLimited(m_In, MeshSmoothing::DistanceMode::Projection))
            iS3_SmoothInfoVrtx::LimitVtxMovementByProjection(m_Mesh, m_Reference, m_In.OriginalMesh ? 0 : m_FormerCount,
                                                             m_In.IsComplexSurface, m_In.MaxDistance, &onlyForStop);
        else if (IsLimited(m_In, MeshSmoothing::DistanceMode::OriginalVertex))
            iS3_SmoothInfoVrtx::LimitVtxMovementByVtxToVtxDist(m_Mesh, m_In.MaxDistance);
        if (HasReach(m_In) && !m_In.OriginalMesh)
            iS3_SmoothInfoVrtx::KeepTips(m_Mesh, m_FormerCount, SlackOfTriangles * m_In.MaxDistance);
        if (!HoldsNewTriangles(m_In)) return;
        // Each vertex was held by itself, which may have turned triangles once more.
        ForEachRecord<iS3_SmoothInfoVrtx>(m_Mesh.Vertices, [](const MeshVertex& v, iS3_SmoothInfoVrtx& record) {
            record.Movement = v.Position - record.PreviousPosition;
        });
        TakeBackTurns();
    }

    void GiveVolumeBack() {
        m_Mesh.UpdateCompressedNormal(NormalUpdate::VerticesAndTriangles);
        const double swept = iS3_ReorgInfoTri::ComputeVolumeModification(m_Mesh);
        const double side = swept > 0.0 ? -1.0 : 1.0;  // a mesh that faces inwards shrinks along its normals
        double before = swept;
        for (int i = 0; i < MostEqualisations && std::abs(before) > VolumeLeft * std::abs(swept); ++i) {
            iS3_SmoothInfoVrtx::EqualizeVolume(m_Mesh, m_Around, side);
            const double left = iS3_ReorgInfoTri::ComputeVolumeModification(m_Mesh);
            // More than all is back, since pushes go one way only and don't see what was gained elsewhere.
            if (side * left > 0.0) return iS3_SmoothInfoVrtx::TakeBackPush(m_Mesh, left / (left - before));
            before = left;
        }
    }

    bool Flip(std::uint32_t firstIndex) {
        if (!m_In.NeighborLevel) return true;
        iS3_ReorgInfoTri::RecomputeAllNormals(m_Mesh);
        EdgeMarks kept(m_Mesh);
        MarkSharpEdges(kept, m_SharpCosine);
        for (iS3_ReorgInfoTri& record : m_TriangleRecords) {
            record.FormerPlaces = &m_WayBack.GetPlaces();  // vertices may have to go back to them
            // What the vertices leave of the way.
            if (HasReach(m_In)) record.MostMoved = (SlackOfTriangles - 1.0) * m_In.MaxDistance;
        }
        StopGauge onlyForStop(m_In.Thermo);
        const short result =
            iS3_ReorgInfoTri::MakeReorg(m_Mesh, short(*m_In.NeighborLevel), std::sin(m_In.MinTriangleAngle.Value),
                                        &onlyForStop, firstIndex, m_WayBack.GuardFlips());
        ThrowIfStopped(&onlyForStop);
        return result == iS3_ReorgInfoTri::ReorgResult::Done;
    }

    // After vertices have moved, the edges that were left whole get another look.
    void Refine(bool hasMoved) {
        iS3_ReorgInfoTri::RecomputeAllNormals(m_Mesh);
        m_Mesh.UpdateCompressedNormal(NormalUpdate::VerticesAndTriangles);
        iS3_ReorgInfoTri::ResetParamForRefine(m_Mesh, hasMoved);
        DetectEdges();
        const auto added = RefineTriangles(m_Mesh, m_In.RefineMaxAngle ? std::cos(m_In.RefineMaxAngle->Value) : -1.0,
                                           DeviationShare * m_In.RefineDeviation, m_VertexRecords, m_TriangleRecords);
        m_WayBack.Add(added);
    }

    bool RefineToTheEnd(Thermometer* progress) {
        General::ThermProgress steps(progress, MostFinalPasses);
        for (int pass = 0; pass < MostFinalPasses && !IsOverBudget(m_In, m_Mesh); ++pass) {
            const std::uint32_t before = m_Mesh.Triangles.size();
            Refine(false);
            if (m_Mesh.Triangles.size() == before) break;  // all edges are locked or left whole, and stay so
            if (!Flip(before)) return false;
            steps.Progress(1, ProgressMode::Increment);
        }
        return true;
    }

    MeshCore& m_Mesh;
    const Input& m_In;
    const Mesh& m_Reference;
    WayBack& m_WayBack;
    ScratchClaim<MeshVertex> m_VertexScratch;
    ScratchClaim<Triangle> m_TriangleScratch;
    iS3_SmoothInfoVrtx::Table m_VertexRecords;
    iS3_ReorgInfoTri::Table m_TriangleRecords;
    const std::uint32_t m_FormerCount = m_Mesh.Vertices.size();
    bool m_IsNearlyAll = false;
    const double m_SharpCosine = SharpCosineOf(m_In.RefineSharpEdgeAngle.value_or(Unit::Radian()));
    Data::Surface::TrianglesOfVertices m_Around;  // empty where triangles change, and for few iterations
    std::optional<MeshEdit> m_Edit;
};

bool Smooth(MeshCore& mesh, const Input& in, const Mesh& reference, WayBack& wayBack) {
    Smoother smoother(mesh, in, reference, wayBack);
    bool isDone = false;
    try {
        isDone = smoother.Smooth();
    } catch (...) {
        smoother.RemoveSmoothingData();
        throw;
    }
    smoother.RemoveSmoothingData();
    return isDone;
}

// The surface that vertices are held to; empty when they aren't. It is never the mesh that moves.
Mesh ReferenceFor(const Input& in, const Mesh& mesh) {
    if (!IsLimited(in, MeshSmoothing::DistanceMode::Projection)) return {};
    if (in.OriginalMesh && &in.OriginalMesh->Convert() != &mesh.Convert()) return *in.OriginalMesh;
    Mesh copy = mesh.Clone();
    StopGauge onlyForStop(in.Thermo);
    Data::Surface::Details::OptimStructWithProgress(CoreOf(copy), &onlyForStop);
    if (in.IsComplexSurface) copy.UpdateNormals();
    return copy;
}

// A closed mesh has about two triangles for each vertex. One that can't be reduced stays as it is.
bool Decimate(Mesh& mesh, const Input& in) {
    using Deformation::MeshQuickReduce;
    MeshQuickReduce::InOut inOut{mesh};
    const auto result = MeshQuickReduce::Compute({*in.MaximumTrianglesCount / 2, in.MinTriangleAngle}, inOut);
    mesh.UpdateNormals();
    return result.ExitCode != MeshQuickReduce::ExitCode::UnexpectedError;
}

// Each vertex is judged by itself. What went too far or makes triangles cross is taken back at the end.
bool SmoothSoundly(Mesh& mesh, const Input& in, const Mesh& reference) {
    ProgressStages stages(in.Thermo, {AttachingTime + in.Intensity * GetIterationTime(in), TakingBackTime});
    Input ofSmoothing = in;
    ofSmoothing.Thermo = stages.Next();
    WayBack wayBack(mesh.Convert(), in.NeighborLevel || IsRefining(in));
    if (!Smooth(mesh.Convert(), ofSmoothing, reference, wayBack)) return false;
    ThrowIfStopped(in.Thermo);
    Thermometer* const progress = stages.Next();
    if (HasReach(in))
        Data::Surface::Details::TakeBackDepartures(mesh.Convert(), wayBack.GetPlaces(), reference,
                                                   /*isFormerMesh=*/!in.OriginalMesh, SlackOfTriangles * in.MaxDistance,
                                                   progress);
    return wayBack.TakeBackHarm(progress);
}

ExitCode Run(const Input& in, Mesh& mesh, bool isStep) {
    DebugTool::Dump().Mesh("MeshSmoothing_Mesh", mesh);
    if (in.OriginalMesh) DebugTool::Dump().Mesh("MeshSmoothing_OrignalMesh", *in.OriginalMesh);
    if (IsLimited(in, MeshSmoothing::DistanceMode::Projection) && in.OriginalMesh &&
        !in.OriginalMesh->HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait))
        return ExitCode::OriginalMeshWithoutSearchTree;
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    if (IsOverBudget(in, mesh.Convert())) return ExitCode::TooManyTriangles;
    if (IsEndless(in)) return ExitCode::SmoothingFailed;

    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh.Convert());  // files may have triangles turned over
    const bool makesTriangles = in.NeighborLevel || IsRefining(in);
    ProgressStages stages(in.Thermo, {GetLimitingTime(in), in.Intensity * GetIterationTime(in) + TakingBackTime});
    ThrowIfStopped(stages.Next());
    const Mesh reference = ReferenceFor(in, mesh);
    ThrowIfStopped(in.Thermo);
    Input ofSmoothing = in;
    ofSmoothing.Thermo = stages.Next();
    if (in.OriginalMesh && &in.OriginalMesh->Convert() == &mesh.Convert()) ofSmoothing.OriginalMesh.reset();
    // Vertices slide on their surface, but what it shows stays. With another one, or edits on the way, it goes with
    // them, unless they are held to the surface.
    const bool onlyMoves = !makesTriangles && !in.SmoothFreeBorders && !in.MaximumTrianglesCount;
    ScopeBase carried;
    if (!isStep && !in.OriginalMesh && (onlyMoves || IsLimited(in, MeshSmoothing::DistanceMode::Projection)))
        carried = KeepCarriedData(mesh.Convert(), onlyMoves ? DuringWork::OnlyMoved : DuringWork::SetAside);
    std::optional<MeshEdit> edit;  // brings the octree back behind the decimation, and not after each step
    if (makesTriangles) edit.emplace(mesh.Convert(), MeshEdit::Octree::RebuildInBackground);
    const bool isDone = WorkOn(mesh, {}, [&](Mesh& whole) { return SmoothSoundly(whole, ofSmoothing, reference); });
    if (!isDone) return ExitCode::SmoothingFailed;
    if (in.SmoothFreeBorders) RemoveFlattenedTriangles(mesh, ThinnestEar);
    if (IsOverBudget(in, mesh.Convert()) && !Decimate(mesh, in)) return ExitCode::SmoothingFailed;
    return ExitCode::Success;
}

}  // namespace

ExitCode MeshSmoothing::Compute(const Input& iParam, InOut ioParam) {
    KYL_TRACE(ioParam.Mesh, iParam.OriginalMesh, iParam.Intensity, iParam.KeepDetails, iParam.IsComplexSurface,
              iParam.SmoothFreeBorders, iParam.MaxDistance, iParam.DistanceMode, iParam.NeighborLevel,
              iParam.MinTriangleAngle, iParam.RefineDeviation, iParam.RefineMaxAngle, iParam.RefineSharpEdgeAngle,
              iParam.MaximumTrianglesCount, iParam.Thermo);
    return RunAlgorithm(ExitCode::SmoothingFailed, Run, iParam, ioParam.Mesh, /*isStep=*/false);
}

ExitCode SmoothAsStep(const Input& in, Mesh& mesh) {
    return RunAlgorithm(ExitCode::SmoothingFailed, Run, in, mesh, /*isStep=*/true);
}

}  // namespace kyl::Algo::Polish

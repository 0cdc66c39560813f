// Each iteration moves the vertices towards the mean of their neighbours, takes back what turned a triangle too far,
// and may flip edges. What takes part has a record behind its Scratch pointer: the selected vertices that lie on no
// free edge, and the triangles around them.
#include "kyl/algo/polish/smoothing/OldMeshSmoothing.h"

#include <algorithm>
#include <optional>

#include "kyl/algo/polish/ForEachRecord_internal.h"
#include "kyl/algo/polish/smoothing/iS3_SmoothInfoVrtx_internal.h"
#include "kyl/algo/polish/smoothing/iS3_SmoothInfoVtx_internal.h"
#include "kyl/algo/polish/smoothing/OldMeshSmoothing_internal.h"
#include "kyl/algo/polish/smoothing/WayBack_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/attribute/CornerNormals_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/ScratchOf.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/data/surface/TrianglesOfVertices_internal.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/foundation/WasNegative_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {

using Data::Surface::DuringWork;
using Data::Surface::KeepCarriedData;
using Data::Surface::MeshEdit;
using Data::Surface::ScratchClaim;
using Data::Surface::Details::WorkOn;

namespace {

enum Code : unsigned { Done = 0, OutOfRange = 1, Failed = 2 };

constexpr signed char AnyNormal = 73;  // each part of it, for a flat triangle, as the update of vertices has it
constexpr double NearlyAll = 0.95;     // of the vertices: from here on, all normals are computed sooner than sought out

// The records of one call, and the edit of the triangles that change.
class Smoother {
public:
    Smoother(GPolyhedron& mesh, WayBack* wayBack)
        : m_Mesh(mesh), m_WayBack(wayBack), m_VertexScratch(mesh), m_TriangleScratch(mesh) {}

    void Attach() {
        bool isAllSelected = true;
        for (MeshVertex* const v : m_Mesh.Vertices) {
            if (!v) continue;
            isAllSelected &= v->GetAttribSelect();
            if (!v->GetAttribSelect()) continue;
            m_VertexRecords.emplace_back(*v);
            v->ResetCompressedNormal();
        }
        for (Triangle* const t : m_Mesh.Triangles)
            if (t && HasMovableCorner(*t)) iS3_ReorgInfoTri::NewInTable(m_TriangleRecords, t);
        for (MeshVertex* const v : m_Mesh.Vertices) {
            const auto* const record = iS3_SmoothInfoVtx::Of(v);
            if (!record) continue;
            if (record->IsMovable)
                ++m_MovingCount;
            else
                m_VertexScratch.Detach(*v);
        }

        if (isAllSelected)
            m_Edit.emplace(m_Mesh, MeshEdit::Octree::RebuildInBackground);
        else
            m_Edit.emplace(m_Mesh, WorkingTriangles()).BorrowOctree();  // splits insert triangles that have yet to move
    }

    // Leaves the mesh fit for use, wherever the work has stopped.
    void Detach() {
        if (m_Edit)
            for (Triangle* const t : WorkingTriangles()) m_Edit->TakeOut(t);  // those that splits have added
        iS3_SmoothInfoVtx::ResetVtxNormalFromVtx(m_Mesh);
        iS3_ReorgInfoTri::RemoveTriData(m_Mesh);
        m_Mesh.UpdateCompressedNormal(GPolyhedron::NormalUpdate::MissingVertices);
        m_Edit.reset();
    }

    bool HasWork() const { return !m_TriangleRecords.empty(); }

    // Splits keep in place what the mesh carries. When vertices only move from then on, this gives them what they slide
    // to: new ones from where they were made, on the former surface.
    ScopeBase Split(double lowAngle, double highAngle, double mostMoved, bool onlyMoveAfterwards,
                    Thermometer* progress) {
        const std::size_t before = m_Mesh.Vertices.size();
        const auto origins = SplitEdgesByDihedralAngle(m_Mesh, progress, lowAngle, highAngle, mostMoved,
                                                       m_VertexRecords, m_TriangleRecords);
        m_MovingCount += m_Mesh.Vertices.size() - before;
        if (m_WayBack) m_WayBack->Add(origins);
        if (!onlyMoveAfterwards) return {};
        std::vector<GPointDouble> places;
        for (const EdgeSplitter::Origin& origin : origins)
            places.push_back(std::exchange(origin.New->Position, origin.GetPlace()));
        ScopeBase carried = KeepCarriedData(m_Mesh, DuringWork::OnlyMoved);
        for (std::size_t i = 0; i < places.size(); ++i) origins[i].New->Position = places[i];
        return carried;
    }

    // For vertices that only move from now on. Triangles around them suffice: in the patch of a long hole, nearly all
    // of the others have a record, too.
    void KeepOnlyMoving(bool alongNormals) {
        if (alongNormals && Data::Surface::HasLinkRunningOneWay(m_Mesh)) return;  // their normals depend on all others
        for (Triangle* const t : m_Mesh.Triangles) {
            if (!iS3_ReorgInfoTri::Of(t) || std::any_of(t->Vertex, t->Vertex + 3, iS3_SmoothInfoVtx::Of)) continue;
            m_TriangleScratch.Detach(*t);
            std::fill_n(t->CompressedNormal, 3, static_cast<signed char>(0));
        }
        m_OnlyMoves = true;
        if (!alongNormals) return;
        std::ranges::copy_if(m_Mesh.Vertices, std::back_inserter(m_Moving), iS3_SmoothInfoVtx::Of);
        m_Around = {m_Mesh.Triangles, m_Mesh.Vertices};
    }

    // False when links between triangles are broken.
    bool Move(short mode, double factor, double maximumDisplacement, bool withFlips, Thermometer* progress) {
        General::ThermProgress steps(progress, 4);
        StoreNormals(mode != iS3_SmoothInfoVtx::Free, withFlips);
        steps.Progress(1, ProgressMode::Increment);
        const std::vector<unsigned> counts = iS3_SmoothInfoVtx::ComputeMovement(m_Mesh, m_Around, mode, factor);
        steps.Progress(1, ProgressMode::Increment);

        if (mode == iS3_SmoothInfoVtx::Free)
            iS3_SmoothInfoVtx::ApplyMovement1(m_Mesh);
        else
            iS3_SmoothInfoVtx::ApplyMovement2(m_Mesh, m_Around, counts, maximumDisplacement);
        if (!iS3_ReorgInfoTri::RecomputeAllNormals(m_Mesh)) return false;
        iS3_SmoothInfoVtx::CorrectSwappedFacets(m_Mesh);
        steps.Progress(2, ProgressMode::Increment);
        return true;
    }

    bool Flip(int budget, double parallelTolerance, double mostMoved, Thermometer* progress) {
        if (!m_Seed) {
            m_Working = WorkingTriangles();
            m_Seed = iS3_ReorgInfoTri::FindFarthestTriangle(m_Mesh, m_Working);
        }
        for (iS3_ReorgInfoTri& record : m_TriangleRecords) record.MostMoved = mostMoved;
        return iS3_ReorgInfoTri::FlipWorstEdges(m_Working, m_Seed, budget, parallelTolerance, progress,
                                                m_WayBack ? m_WayBack->GuardFlips() : nullptr);
    }

private:
    // A vertex at which a free edge starts loses its record here.
    static bool HasMovableCorner(const Triangle& t) {
        bool isFound = false;
        for (int k = 0; k < 3; ++k) {
            auto* const record = iS3_SmoothInfoVtx::Of(t.Vertex[k]);
            if (record && t.Neighbor[k])
                isFound = record->IsMovable = true;
            else
                ScratchClaim<MeshVertex>::Detach(*t.Vertex[k]);
        }
        return isFound;
    }

    std::vector<Triangle*> WorkingTriangles() const {
        std::vector<Triangle*> found;
        std::copy_if(m_Mesh.Triangles.begin(), m_Mesh.Triangles.end(), std::back_inserter(found), iS3_ReorgInfoTri::Of);
        return found;
    }

    // Those of the triangles tell afterwards how far they have turned.
    void StoreNormals(bool ofVerticesToo, bool withFlips) {
        if (m_OnlyMoves) {
            ForEachRecord<iS3_ReorgInfoTri>(m_Mesh.Triangles, [&](Triangle& t, const iS3_ReorgInfoTri&) {
                const bool isFlat = t.GetNormal(1).SquareLength() == 0.0;
                if (isFlat && ofVerticesToo) std::fill_n(t.CompressedNormal, 3, AnyNormal);
            });
            return Data::Surface::Details::UpdateNormalsOf(m_Moving, m_Around);
        }
        if (double(m_MovingCount) > NearlyAll * m_Mesh.Vertices.size())
            return m_Mesh.UpdateCompressedNormal(ofVerticesToo ? GPolyhedron::NormalUpdate::VerticesAndTriangles
                                                               : GPolyhedron::NormalUpdate::Triangles);
        if (withFlips)
            iS3_SmoothInfoVtx::ResetVtxNormalFromTri(m_Mesh, false);
        else
            iS3_SmoothInfoVtx::ResetVtxNormalFromVtx(m_Mesh);
        m_Mesh.UpdateCompressedNormal(ofVerticesToo ? GPolyhedron::NormalUpdate::MissingVertices
                                                    : GPolyhedron::NormalUpdate::MissingTriangles);
    }

    GPolyhedron& m_Mesh;
    WayBack* const m_WayBack;  // null for a step
    ScratchClaim<MeshVertex> m_VertexScratch;
    ScratchClaim<Triangle> m_TriangleScratch;
    iS3_SmoothInfoVtx::Table m_VertexRecords;
    iS3_ReorgInfoTri::Table m_TriangleRecords;
    std::size_t m_MovingCount = 0;
    bool m_OnlyMoves = false;
    std::vector<MeshVertex*> m_Moving;  // then, if along their normals
    Data::Surface::TrianglesOfVertices m_Around;
    std::optional<MeshEdit> m_Edit;
    std::vector<Triangle*> m_Working;  // for the flips, as the seed of their patches
    Triangle* m_Seed = nullptr;
};

struct Settings {
    double Factor;
    unsigned Iterations;
    int Mode;
    double MaximumDisplacement;
    int FlipBudget;
    double ParallelTolerance;
    double LowAngle, HighAngle;

    double MostMoved() const { return SlidesVertices() ? NoLimit : MaximumDisplacement; }
    bool SlidesVertices() const { return Mode == iS3_SmoothInfoVtx::Free; }  // far over the surface
    bool HasFlips() const { return FlipBudget >= 0; }
    bool HasSplits() const { return HighAngle > LowAngle && Iterations > 0; }
};

Code Smooth(GPolyhedron& mesh, const Settings& in, WayBack* wayBack, Thermometer* progress) {
    Smoother smoother(mesh, wayBack);
    bool isGood = true;
    try {
        ScopeBase carried;
        smoother.Attach();
        ThrowIfStopped(progress);
        const bool withFlips = in.HasFlips() && smoother.HasWork();
        for (unsigned i = 0; i < in.Iterations && isGood; ++i) {
            const bool withSplits = i == 0 && in.HasSplits();
            Thermometer iteration(1.0 / in.Iterations, progress);
            ProgressStages stages(&iteration, {withSplits ? 1.0 : 0.0, 5.0, withFlips ? 15.0 : 0.0});
            if (Thermometer* const stage = stages.Next(); withSplits)
                carried = smoother.Split(in.LowAngle, in.HighAngle, in.MostMoved(),
                                         in.SlidesVertices() && !in.HasFlips(), stage);
            isGood = smoother.Move(short(in.Mode), in.Factor, in.MaximumDisplacement, withFlips, stages.Next()) &&
                     (!withFlips || smoother.Flip(in.FlipBudget, in.ParallelTolerance, in.MostMoved(), stages.Next()));
            if (i == 0 && in.Iterations > 1 && !withFlips) smoother.KeepOnlyMoving(!in.SlidesVertices());
        }
    } catch (const Exception::CriticalException&) {
        Multithread::TBBHelper::InvokeInIsolatedTBBContext([&] { smoother.Detach(); });
        throw;
    } catch (...) {
        HandleException();
        isGood = false;
    }
    Multithread::TBBHelper::InvokeInIsolatedTBBContext([&] { smoother.Detach(); });
    return isGood ? Done : Failed;
}

// Vertices go back one by one where triangles have come to cross.
Code SmoothSoundly(GPolyhedron& mesh, const Settings& in, Thermometer* progress) {
    Code code = Failed;
    Mesh handle(&mesh, Data::Conversion::DontTakeOwnership());
    WorkOn(handle, {}, [&](Mesh&) {
        WayBack wayBack(mesh, in.HasFlips() || in.HasSplits());
        code = Smooth(mesh, in, &wayBack, progress);
        StopGauge onlyForStop(progress);
        if (code == Done && !wayBack.TakeBackHarm(&onlyForStop)) code = Failed;
        return code == Done;
    });
    return code;
}

constexpr double WholeWay = 1.0, ParallelTolerance = 0.1;
constexpr int NoFlips = -1;
constexpr double LowAngle = 61.0, HighAngle = 60.0;  // no angle lies between: nothing is split

}  // namespace

unsigned SmoothOldWay(GPolyhedron& mesh, unsigned iterations, Thermometer* progress) {
    return Smooth(
        mesh, {WholeWay, iterations, iS3_SmoothInfoVtx::Free, NoLimit, NoFlips, ParallelTolerance, LowAngle, HighAngle},
        nullptr, progress);
}

unsigned SmoothAlongNormals(GPolyhedron& mesh, unsigned iterations, double maximumDisplacement, int flipBudget,
                            Thermometer* progress) {
    return SmoothSoundly(mesh,
                         {WholeWay, iterations, iS3_SmoothInfoVtx::AlongNormals, maximumDisplacement, flipBudget,
                          ParallelTolerance, LowAngle, HighAngle},
                         progress);
}

unsigned OldMeshSmoothing(GPolyhedron& mesh, double factor, unsigned iterations, int mode, double maximumDisplacement,
                          int flipBudget, double parallelTolerance, Thermometer* progress, double lowAngle,
                          double highAngle) {
    if (!(factor >= 0.0 && factor <= 1.0) || WasNegative(iterations)) return OutOfRange;
    if (mode != iS3_SmoothInfoVtx::Free && (mode != iS3_SmoothInfoVtx::AlongNormals || !(maximumDisplacement >= 0.0)))
        return OutOfRange;

    const Settings in{factor,     iterations,        mode,     maximumDisplacement,
                      flipBudget, parallelTolerance, lowAngle, highAngle};
    ScopeBase carried;
    if (in.SlidesVertices() && (in.HasFlips() || !in.HasSplits()))  // else once the edges are split
        carried = KeepCarriedData(mesh, in.HasFlips() ? DuringWork::SetAside : DuringWork::OnlyMoved);
    try {
        return SmoothSoundly(mesh, in, progress);
    } catch (const Exception::CriticalException&) {
        throw;
    } catch (...) {
        HandleException();
        return Failed;
    }
}

}  // namespace kyl::Algo::Polish

// Which engine measures which pair of components, and on which copies. Neither component is moved or given values: all
// engines work on differences of doubles, which are exact enough in map coordinates too.
#include "kyl/algo/inspection/GCompHelper.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <utility>

#include "kyl/algo/analysis/CompareInspectStruct.h"
#include "kyl/algo/analysis/MeasuredSurface_internal.h"
#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/algo/inspection/CompareInspect.h"
#include "kyl/algo/inspection/GCompHelper_internal.h"
#include "kyl/algo/inspection/ShorterEdges_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/FeatureQueries_internal.h"
#include "kyl/data/feature/GFeature.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/edit/SharpEdges_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data {

using namespace Algo::Analysis::Inspection_internal;
using Algo::Inspection::DiagonalOf;
using Algo::Inspection::MeshOf;
using Algo::Inspection::VertexCountFor;
using Exception::E_InconsistentValue;
using Feature::GFeature;
using Primitive::TriangleSearchOctree;
using Surface::BoxOfTriangles;

namespace {

// The arguments that all routes take.
struct Request {
    double Offset, DistMax;
    int Mask, Mode;
    Thermometer* Progress;
    GCloud *ProjectionCloud, *DeviationCloud;
    int SharpEdges;
    const GVector3* Direction;
    double MinCosine;
    MeasuredSurface* Surface = nullptr;  // of a reference that gets the values

    bool IsOnCompared() const { return Mode == GCompHelper::CompareMode_OnCompared; }
    void CheckMode() const {
        if (!IsOnCompared() && Mode != GCompHelper::CompareMode_OnReference) throw E_InconsistentValue();
    }
    double Reach() const { return std::abs(Offset) + DistMax; }
};

// The time that an octree takes for a triangle, in that of the search for a point.
constexpr double OctreeShare = 0.3;

// The octree of a mesh; or, if it has none and needs none of its own, one for the time being.
class BorrowedOctree {
public:
    BorrowedOctree(const GPolyhedron& mesh, bool mustBeItsOwn, Thermometer* progress) {
        using enum GPolyhedron::Operation;
        m_Octree = mesh.OptimStruct(mustBeItsOwn ? Create : Get, GPolyhedron::WaitMode::Wait);
        if (m_Octree) return;
        if (mesh.Triangles.size() > 0) m_Own.Init(mesh, progress, nullptr);
        m_Octree = &m_Own;
    }
    TriangleSearchOctree* Get() const { return m_Octree; }

private:
    TriangleSearchOctree m_Own;
    TriangleSearchOctree* m_Octree;
};

// The copy of a mesh that gets the values.
std::unique_ptr<GPolyhedron> CopyForValues(const GPolyhedron& mesh, const Request& request, double longestEdge) {
    if (request.SharpEdges == 0) return std::make_unique<GPolyhedron>(mesh);
    constexpr double UsualAngle = -1.0;
    StopGauge onlyForStop(request.Progress);
    auto copy = mesh.Triangles.size() > 0 ? CutAtSharpEdges(mesh, UsualAngle, longestEdge, &onlyForStop) : nullptr;
    ThrowIfStopped(request.Progress);
    if (!copy) throw E_InconsistentValue();
    return copy;
}

// ---- A compared cloud

void MakeFurtherClouds(const GCloud& cloud, const Request& request) {
    for (GCloud* const further : {request.ProjectionCloud, request.DeviationCloud}) {
        if (!further) continue;
        *further = cloud;
        SetValueType(*further, GCloud::FloatValue);
    }
}

GComp* CloudAgainstFeature(const GFeature& feature, const GCloud& cloud, const Request& request) {
    const auto borrow = [](const GCloud* c) {
        return PointCloud(const_cast<GCloud*>(c), Conversion::DontTakeOwnership());
    };
    PointCloud feet = borrow(request.ProjectionCloud), shifted = borrow(request.DeviationCloud);
    return Algo::Inspection::CompareInspect::Compute(
        &feature, borrow(&cloud), request.Offset, request.DistMax, request.Mode, request.Progress,
        request.ProjectionCloud ? &feet : nullptr, request.DeviationCloud ? &shifted : nullptr, request.Mask >> 2,
        request.MinCosine);
}

// The copy is the mesh itself when that is to get the values, else null.
GComp* CloudAgainstMesh(const GPolyhedron& mesh, std::unique_ptr<GPolyhedron> copy, const GCloud& cloud,
                        const Request& request) {
    const bool hasOctree = mesh.OptimStruct(GPolyhedron::Operation::Get, GPolyhedron::WaitMode::Wait);
    ProgressStages progress(request.Progress,
                            {hasOctree ? 0.0 : OctreeShare * mesh.Triangles.size(), cloud.GetNumber() + 1.0});
    MakeFurtherClouds(cloud, request);
    auto inspected = std::make_unique<GCloud>(cloud);
    BorrowedOctree octree(mesh, request.Direction, progress.Next());
    CompareInspectStruct engine(inspected.get(), octree.Get(), request.Reach(), request.Reach() * request.Reach(),
                                request.Mask, request.Mode, request.Offset, request.DistMax, request.ProjectionCloud,
                                request.DeviationCloud, progress.Next(), copy ? mesh.Vertices.size() : 0,
                                request.Direction, const_cast<GPolyhedron*>(&mesh), request.MinCosine);
    engine.Surface = request.Surface;
    if (!engine.ProjCloudOnPoly()) return nullptr;

    if (request.ProjectionCloud) ValueRange{0.0f, Location::Refused}.GiveTo(*request.ProjectionCloud);
    if (request.DeviationCloud) request.DeviationCloud->UpdateGradientRange();
    if (copy) {
        engine.ShowMeansOn(*copy);
        return copy.release();
    }
    ValueRange{engine.ValueMin, engine.ValueMax}.OrZero().GiveTo(*inspected);
    return inspected.release();
}

// Edges as long as five gaps between points, if they cover a square.
double LongestEdgeFor(const GPolyhedron& mesh, const GCloud& cloud) {
    const double cells = std::max(5.0, std::floor(0.2 * std::sqrt(double(cloud.GetNumber()))));
    return std::max(cloud.GetMaxDimension() / cells, BoxOfTriangles(mesh).GetMaxDimension() / 100.0);
}

GComp* InspectCloud(const GComp& reference, const GCloud& cloud, const Request& request) {
    if (const auto* const other = dynamic_cast<const GCloud*>(&reference)) {
        MakeFurtherClouds(cloud, request);
        return GCloud::CompareInspect(const_cast<GCloud*>(other), &cloud, request.DistMax, request.Mask,
                                      request.Progress, request.Direction, request.MinCosine);
    }
    std::unique_ptr<GPolyhedron> own;
    const auto* mesh = dynamic_cast<const GPolyhedron*>(&reference);
    if (const auto* const feature = dynamic_cast<const GFeature*>(&reference)) {
        // Only on a mesh can the search go on past what fails the angle limit.
        const bool searchesByAngle =
            request.Mask & GCompHelper::ProjMask_UseMaxCos &&
            (request.Mask & GCompHelper::ProjMask_MaxCosOnNormals || cloud.IsScanningDirectionDefinedOnAllPoints());
        if (!searchesByAngle) return CloudAgainstFeature(*feature, cloud, request);
        Surface::Mesh standIn = MeshOf(*feature, VertexCountFor(*feature, DiagonalOf(*feature)));
        own = GCompHelper::MakeUniquePolyhedron(standIn);
    } else if (mesh) {
        request.CheckMode();
        if (!request.IsOnCompared()) own = CopyForValues(*mesh, request, LongestEdgeFor(*mesh, cloud));
    } else {
        throw E_InconsistentValue();
    }
    if (own) mesh = own.get();
    return CloudAgainstMesh(*mesh, request.IsOnCompared() ? nullptr : std::move(own), cloud, request);
}

// ---- A compared mesh or feature

GComp* VerticesAgainstFeature(const GFeature& feature, const GPolyhedron& mesh, Request request) {
    auto copy = std::make_unique<GPolyhedron>(mesh);
    GCloud vertices;
    for (const auto* const vertex : copy->Vertices) vertices.AddPointInMemory(vertex->Position);
    request.Mask = 0;
    request.MinCosine = -2.0;
    const std::unique_ptr<GComp> result(CloudAgainstFeature(feature, vertices, request));
    const auto* const inspected = dynamic_cast<const GCloud*>(result.get());
    if (!inspected) return nullptr;

    copy->SetType(GPolyhedron::FloatValue);
    auto vertex = copy->Vertices.begin();
    for (const auto& value : Cloud::CloudRange(*inspected, Cloud::Component::ReadUntypedColor()))
        (*vertex++)->Colour = value;
    const ValueRange range = ValueRange{inspected->GetValMin(), inspected->GetValMax()}.OrZero();
    copy->SetGradientRange(range.Min, range.Max);
    return copy.release();
}

// At least as fine as the mesh that it is compared with.
std::unique_ptr<GPolyhedron> MeshLike(const GPolyhedron& other, const GFeature& feature, bool isReference) {
    const double otherArea = other.GetSurface(), area = feature.GetSurface();
    if (otherArea == 0.0 || area == 0.0) throw E_InconsistentValue();
    Surface::Mesh own;
    double automatic = -1.0;
    const bool isDrawn = isReference && DrawFeature(feature, {.Mesh = &own, .Deviation = &automatic}) == 0;
    if (isDrawn && !own.IsEmpty()) return GCompHelper::MakeUniquePolyhedron(own);  // outlines draw no mesh

    const double asDense = std::min(other.Vertices.size() * area / otherArea, double(Algo::Inspection::MostVertices));
    own = MeshOf(feature, std::max(unsigned(asDense), VertexCountFor(feature, DiagonalOf(feature))));
    return GCompHelper::MakeUniquePolyhedron(own);
}

GComp* InspectSurface(const GComp& first, const GComp& second, const Request& request) {
    request.CheckMode();
    const auto *reference = dynamic_cast<const GPolyhedron*>(&first),
               *compared = dynamic_cast<const GPolyhedron*>(&second);
    const auto* const feature = dynamic_cast<const GFeature*>(reference ? &second : &first);
    if (!(reference && compared) && !(feature && (reference || compared))) throw E_InconsistentValue();
    if (!reference && request.IsOnCompared()) return VerticesAgainstFeature(*feature, *compared, request);

    std::unique_ptr<GPolyhedron> ownReference, ownCompared;
    if (!reference) {
        ownReference = MeshLike(*compared, *feature, true);
    } else if (!request.IsOnCompared()) {
        ownReference = CopyForValues(*reference, request, request.SharpEdges & 8 ? 0.0 : -1.0);
    }
    if (!compared) {
        ownCompared = MeshLike(*reference, *feature, false);
    } else if (request.IsOnCompared()) {
        ownCompared = CopyForValues(*compared, request, -1.0);
    }
    if (ownReference) reference = ownReference.get();
    if (ownCompared) compared = ownCompared.get();
    std::unique_ptr<GPolyhedron>& result = request.IsOnCompared() ? ownCompared : ownReference;

    ProgressStages progress(request.Progress, {3, 7});
    BorrowedOctree octree(*reference, request.Direction, progress.Next());
    CompareInspectStructBase engine(octree.Get(), request.Reach(), request.Reach() * request.Reach(), request.Mask,
                                    request.Offset, request.DistMax, progress.Next(), result->Vertices.size(),
                                    request.Direction, const_cast<GPolyhedron*>(reference),
                                    // Along a direction, no cosine leaves the whole side that faces the sample.
                                    request.Direction && request.MinCosine > 1.0 ? 0.0 : request.MinCosine);
    engine.Surface = request.Surface;
    Algo::Inspection::InspectSamples(engine, *compared, request.Mode, request.ProjectionCloud, request.DeviationCloud);
    engine.ShowMeansOn(*result);
    return result.release();
}

GComp* Inspect(const GComp& reference, const GComp& compared, const Request& request) {
    const auto* const cloud = dynamic_cast<const GCloud*>(&compared);
    return cloud ? InspectCloud(reference, *cloud, request) : InspectSurface(reference, compared, request);
}

// ---- A model with long triangles
//
// Its vertices get the means over these, and what bulges within a face shows nowhere, nor does what wasn't scanned of
// it. So the measuring is done again on a copy that has shorter edges where the first result hides either.

// That much data can tell apart, or 0 when it is too little for any.
double ShortestUsefulEdge(const GPolyhedron& mesh, const GComp& compared, const MeasuredSurface& surface) {
    constexpr double ForMeshes = 40.0, ForClouds = 100.0;       // edges across the object, at most
    constexpr double PointsPerCell = 6.0;                       // of a grid with such edges
    constexpr double MostTriangles = 1e6, ShareOfSquare = 0.3;  // that a triangle made by halving has, on average
    if (!surface.IsKnown()) return 0.0;
    const bool isCloud = dynamic_cast<const GCloud*>(&compared);
    return std::max({isCloud ? std::sqrt(PointsPerCell) * surface.GetSpacing() : 0.0,
                     BoxOfTriangles(mesh).GetMaxDimension() / (isCloud ? ForClouds : ForMeshes),
                     std::sqrt(mesh.GetSurface() / (ShareOfSquare * MostTriangles))});
}

constexpr double Slack = 2.0;  // for edges that are left as they are

bool HasLongerEdges(const GPolyhedron& mesh, double longest) {
    return std::ranges::any_of(mesh.Triangles,
                               [&](const Primitive::Triangle* t) { return t->LongestEdge() > Slack * longest; });
}

// Null when the vertices are close enough, or show all the same. The first result has the triangles of the mesh.
std::unique_ptr<GPolyhedron> WithShorterEdges(const GPolyhedron& mesh, double longest, const MeasuredSurface& surface,
                                              const GPolyhedron& first, Thermometer* progress) {
    if (!(longest > 0.0 && HasLongerEdges(mesh, longest))) return nullptr;
    StopGauge onlyForStop(progress);
    const std::vector<bool> areHiding = surface.FindHidingFaces(first, Slack * longest, &onlyForStop);
    if (std::ranges::none_of(areHiding, std::identity())) return nullptr;
    if (std::ranges::none_of(mesh.Vertices, [](const auto* v) { return Surface::HasGivenNormal(*v); }))
        return Algo::Inspection::CopyWithShorterEdges(mesh, longest, areHiding, &onlyForStop);
    constexpr double QuarterDegree = 0.99999;  // its cosine; what is as flat may get other triangles
    constexpr int Depth = 32;
    auto round = std::make_unique<GPolyhedron>(mesh, false);
    round->UpdateTriUsing(GPolyhedron::DeleteUnused);
    General::ThermProgress steps(&onlyForStop, double(mesh.Triangles.size()));
    SplitLongEdges(*round, longest * longest, mesh, steps, &onlyForStop, {QuarterDegree, Depth});
    ThrowIfStopped(progress);
    return round;
}

// How long the measuring takes, the search for gaps between its feet, the making of shorter edges, if they are likely
// to be needed, and what remains to be done for the vertices of a reference: in points to be searched for.
std::array<double, 4> EstimateStages(const GPolyhedron* model, const GComp& compared, bool isOnReference,
                                     bool mayRefine) {
    const auto* const cloud = dynamic_cast<const GCloud*>(&compared);
    const auto* const mesh = dynamic_cast<const GPolyhedron*>(&compared);
    const double points = cloud ? cloud->GetNumber() : mesh ? mesh->Triangles.size() : 1.0;
    const double triangles = model ? model->Triangles.size() : 0.0;
    const bool isCoarse =
        mayRefine && HasLongerEdges(*model, BoxOfTriangles(*model).GetMaxDimension() / (cloud ? 100.0 : 40.0));
    return {points + OctreeShare * triangles + 1.0, isOnReference ? 0.2 * std::min(points, 1e6) : 0.0,
            isCoarse ? points : 0.0, isOnReference ? 0.05 * points + 0.2 * triangles : 0.0};
}

// The side that a triangle faces gives the sign, and files may have some turned over. The reference itself, or a copy
// that the mesh holds then.
const GComp& Oriented(const GComp& reference, Surface::Mesh& holder) {
    const auto* const mesh = dynamic_cast<const GPolyhedron*>(&reference);
    if (!mesh) return reference;
    holder = Surface::GPolyhedron2::OrientedAlike(*mesh);
    return holder.Convert();
}

}  // namespace

GComp* GCompHelper::CompareInspect_Private(const GComp* iReference, const GCloud* iCompared, double iOffset,
                                           double DistMax, int iProjMask, int iMode, Thermometer* iThermo,
                                           GCloud* oProjectionCloud, GCloud* oDeviationCloud, int iSharpEdges,
                                           const GVector3* Direction, double iMaxCosVal) {
    try {
        const StepsInMemory steps;
        Surface::Mesh holder;
        std::unique_ptr<GComp> result(
            InspectCloud(Oriented(*iReference, holder), *iCompared,
                         {iOffset, DistMax == 0.0 ? 1e19f : DistMax, iProjMask, iMode, iThermo, oProjectionCloud,
                          oDeviationCloud, iSharpEdges, Direction, iMaxCosVal}));
        steps.ThrowIfOneFailed();
        return result.release();
    } catch (...) {
        HandleException();
        return nullptr;
    }
}

GComp* GCompHelper::CompareInspect(GComp* Comp1, const GComp* Comp2, double iOffset, double DistMax, int iProjMask,
                                   int iMode, Thermometer* iThermo, char*, PointCloud* oProjectionCloud,
                                   PointCloud* oDeviationCloud, int iSharpEdges, const GVector3* Direction,
                                   double iMaxCosVal) {
    constexpr double Farthest = 1e18f;  // its square still fits a float
    GCloud* const feet = oProjectionCloud ? &oProjectionCloud->Convert() : nullptr;
    GCloud* const shifted = oDeviationCloud ? &oDeviationCloud->Convert() : nullptr;
    const auto emptyFurtherClouds = [&] {
        if (feet) feet->Empty();
        if (shifted) shifted->Empty();
    };
    const double limit = DistMax == 0.0 ? Farthest : std::min(DistMax, Farthest);
    std::unique_ptr<GComp> result;
    try {
        const StepsInMemory steps;
        emptyFurtherClouds();
        Surface::Mesh holder;
        const GComp& reference = Oriented(*Comp1, holder);
        const auto* const model = dynamic_cast<const GPolyhedron*>(&reference);
        const bool mayRefine = model && iMode == CompareMode_OnReference && iSharpEdges == 0;
        const auto [measuring, gaps, refining, rest] =
            EstimateStages(model, *Comp2, iMode == CompareMode_OnReference, mayRefine);
        ProgressStages progress(iThermo, {measuring, gaps, refining, rest});
        MeasuredSurface surface;
        Request request{iOffset, limit,   iProjMask,   iMode,     progress.Next(),
                        feet,    shifted, iSharpEdges, Direction, iMaxCosVal};
        if (iMode == CompareMode_OnReference) request.Surface = &surface;
        result.reset(Inspect(reference, *Comp2, request));
        Thermometer* const forGaps = progress.Next();
        if (result) surface.Finish(forGaps);
        request.Progress = progress.Next();  // also without shorter edges, so that the gauge comes to its end
        if (result && mayRefine) {
            const double shortest = ShortestUsefulEdge(*model, *Comp2, surface);
            const auto& first = static_cast<const GPolyhedron&>(*result);
            if (const auto finer = WithShorterEdges(*model, shortest, surface, first, request.Progress)) {
                request.Surface = nullptr;  // and the further clouds stay the same
                request.ProjectionCloud = request.DeviationCloud = nullptr;
                result.reset(Inspect(*finer, *Comp2, request));
            }
        }
        Thermometer* const forVertices = progress.Next();
        if (auto* const shown = dynamic_cast<GPolyhedron*>(result.get())) surface.Complete(*shown, forVertices);
        steps.ThrowIfOneFailed();
    } catch (...) {
        HandleException();
        result.reset();
    }
    if (!result) emptyFurtherClouds();
    return result.release();
}

std::unique_ptr<GPolyhedron> GCompHelper::MakeUniquePolyhedron(Surface::Mesh& mesh) {
    return std::make_unique<GPolyhedron>(std::move(mesh.Convert()));
}

}  // namespace kyl::Data

// The closing surface grows by the advancing front of FindSurface.cpp, in five passes from strict to tolerant.
//
// That front orders the faces at a vertex around its normal, which tells nothing where a patch stands at a right angle
// to the mesh, as the lid of a tube does. So what is left then is closed from its corners, as far as these are faces or
// can be made faces.
#include <algorithm>
#include <array>
#include <map>
#include <unordered_set>

#include "kyl/algo/reconstruction/hole/FillHoleVolumicStages.h"
#include "kyl/data/primitive/TriangleIntersection.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/Tetrahedrisation.h"
#include "kyl/data/surface/volume/TSurfaceExtractor.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/Angles.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriTri.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using namespace Data::Surface;
using namespace FindSurface_internal;
using Data::Primitive::GTetInfo;
using PolyVolumeFillHoleHelpers::HoleVertices;
using ExitCode = FillHoleVolumic_internal::ExitCode;

namespace {

struct Pass {
    double minFaceQuality;
    bool completeFansOnly;
};
// The best triangles first, and then ever worse ones.
constexpr Pass Passes[] = {{0.63, true}, {0.5, true}, {0.316, true}, {0.316, false}, {0.001, true}};
constexpr double First = 1e38;          // the fan quality of a seed that is handled next
constexpr double LongestSquare = 1e38;  // any length, as surface extraction takes it
constexpr unsigned SmallHole = 12;      // edges
constexpr int ClearingRounds = 3;       // the first closes most, and the last a few edges
constexpr double FoldedCosine = -0.7;   // between normals: the triangles then enclose less than 45 degrees

// Touching a triangle at its corners, or along an edge, is no crossing; nor is lying in its plane.
bool Crosses(const Triangle& face, const Triangle& t, double accuracy) {
    using Math::Intersection::TriangleContact;
    GPointDouble ends[2];
    const int contact = Math::Intersection::IntTriTri(CornersOf(face), CornersOf(t), ends, accuracy);
    if (contact == TriangleContact::None || contact == TriangleContact::Coplanar) return false;
    const auto isCorner = [&](const GPointDouble& end) {
        return std::ranges::any_of(CornersOf(t), [&](const GPointDouble& p) { return p.IsEqual(end, accuracy); });
    };
    const auto isOnSide = [&](const Triangle& each) {
        return std::ranges::any_of(std::array{0, 1, 2}, [&](int i) {
            return std::ranges::all_of(ends, [&](const GPointDouble& end) {
                return Math::Distance::SquareDistPtLine3D(end, each.Corner(i), each.Corner((i + 1) % 3)) <=
                       accuracy * accuracy;
            });
        });
    };
    if (isOnSide(face) && isOnSide(t)) return false;  // as between cuts through parts that stand side by side
    return !isCorner(ends[0]) || (contact == TriangleContact::Segment && !isCorner(ends[1]));
}

// The absolute accuracy, but for meshes of less than about a unit.
double AccuracyOfCrossings(const Mesh& mesh) {
    constexpr double Leeway = 4.0;  // flat patches may cross what is around them by a trace
    const auto* const octree = MeshExt(mesh).GetSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return Math::Utility::AccuracyWithin(Leeway * octree->GetSize(), octree->GetCenter());
}

void DumpContour(const char* name, const GPolyCont& contour) {
    if (DebugTool::Dump().IsActivated()) DebugTool::Dump().Mesh(name, GPolyhedron(contour));
}

void CloseAllBut(const HoleVertices& open, GPolyVolum& volume) {
    std::vector<bool> isOpen(volume.Vertices.size());
    for (const auto* const list : {&open.first, &open.second})
        for (const TetraVertex* const v : *list) isOpen[v->TableIndex] = true;
    for (const TetraVertex* const v : volume.Vertices)
        if (!isOpen[v->TableIndex]) Block(v).HoleCount = -1;
}

// The face with these corners in this order, or one without a tetrahedron. Thousands of tetrahedra may meet in a
// corner, so they are sought at that with the fewest.
GTetFace FindFace(const TetraVertex* a, const TetraVertex* b, const TetraVertex* c) {
    const std::vector<GTetrah*>& tetras =
        *std::ranges::min({GetTetrasAroundVertex(a), GetTetrasAroundVertex(b), GetTetrasAroundVertex(c)}, {},
                          [](const std::vector<GTetrah*>* around) { return around->size(); });
    for (GTetrah* const t : tetras) {
        const unsigned i = t->FindVertexIndex(a), j = t->FindVertexIndex(b), k = t->FindVertexIndex(c);
        if (std::max({i, j, k}) > 3) continue;
        const GTetFace face(t, int(GTetrah::GetTriOppositeToVertex(6 - i - j - k)), a);
        if (face.GetVertex(0) == a && face.GetVertex(1) == b && face.GetVertex(2) == c) return face;
    }
    return {};
}

// The face that would cut off the corner where a hole element starts; without a tetrahedron when there is none, or it
// would fold back on a triangle beside it.
GTetFace FindEar(const GEdge& e, const ExtractionOptions& options) {
    const TetraVertex *const v = e.Vertex, *const next = e.Next()->Vertex, *const previous = e.Prev()->Vertex;
    const bool isLast = e.Next()->Next() == e.Prev();
    if (!isLast && options.maxSquaredLength > 0.0 &&
        (next->Position - previous->Position).SquareLength() > options.maxSquaredLength)
        return {};
    const GTetFace face = FindFace(v, next, previous);
    if (!face.Tetrah) return {};
    const auto foldsOn = [&](const GEdge* side) {
        const GVector3 beside = side->Twin->GetParentTriangle()->GetFace().GetNormal();
        return Math::Trigo::Cosinus(beside, face.GetNormal()) < FoldedCosine;
    };
    const bool fits = !face.Tetrah->Info[face.Face].Has(GTetInfo::Excluded) && !FaceIsOnMesh(face) &&
                      FindSurface::NoNonManifold::CheckAllFree(&face) &&
                      (!options.triangleMap || options.triangleMap->ValidFace(&face));
    return fits && (isLast || (!foldsOn(&e) && !foldsOn(e.Prev()))) ? face : GTetFace();
}

// The smallest ears first. Each takes an edge from a hole, so this ends.
void CutEars(const std::vector<TetraVertex*>& vertices, GPolyCont& contour, const ExtractionOptions& options,
             const Thermometer* gauge) {
    const auto smallestAt = [&](const TetraVertex* v) {
        GTetFace best;
        best.Value = NoLimit;
        int left = Block(v).HoleCount;
        if (left <= 0) return best;
        Block(v).Edge->TurnAround([&](const GEdge& e) {
            if (!e.IsHoleEdge()) return false;
            GTetFace ear = FindEar(e, options);
            if (ear.Tetrah && (ear.Value = ear.FaceExcribedCircleRadius()) < best.Value) best = ear;
            return --left == 0;
        });
        return best;
    };
    std::multimap<double, TetraVertex*> waiting;
    const auto offer = [&](TetraVertex* v) {
        if (const GTetFace ear = smallestAt(v); ear.Tetrah) waiting.emplace(ear.Value, v);
    };
    std::ranges::for_each(vertices, offer);
    while (!waiting.empty()) {
        ThrowIfStopped(gauge);
        const auto [radius, v] = *waiting.begin();
        waiting.erase(waiting.begin());
        GTetFace ear = smallestAt(v);
        if (ear.Value != radius) continue;  // its corner has changed, and was offered anew
        SeedSet unused;
        contour.BuildTrianglesAroundVertex(v, unused, {&ear});
        for (int k = 0; k < 3 && ear.Tetrah->GetContTri(ear.Face); ++k) offer(ear.GetVertex(k));
    }
}

// Takes away the edges of tetrahedra that pierce the corners of small holes, which then may be faces.
void ClearCorners(const std::vector<TetraVertex*>& vertices, GPolyVolum& volume, const Thermometer* gauge) {
    for (const TetraVertex* const v : vertices) {
        ThrowIfStopped(gauge);
        const auto* const e = Block(v).HoleCount > 0 ? Block(v).GetChainElm() : nullptr;
        if (!e || e->GetSize(SmallHole + 1) > SmallHole) continue;
        GTetFace before = e->Prev()->Twin->GetParentTriangle()->GetFace(),
                 after = e->Twin->GetParentTriangle()->GetFace();
        before.SetCenterVertex(v);
        after.SetCenterVertex(v);
        for (const auto& [a, b] : Tetrahedrisation::FindIntersectingEdges(volume, {&before, &after})) {
            PolyVolumeTriangleInserter inserter(volume);
            Tetrahedrisation::RemoveEdge(a, b, inserter);
            inserter.CleanUpCrossedFaces();
        }
    }
}

ExitCode Grow(const FillHoleVolumic_internal::Input& iParam, GPolyVolum& volume, GPolyCont& contour) {
    DumpContour("FillHoleVolumic_internal_InitialPolyCont", contour);
    if (iParam.MaxSqSizeTriEdge < 0.0) return ExitCode::NegativeLength;
    if (!iParam.HoleVertices || iParam.HoleVertices->first.empty()) return ExitCode::EmptyVertices;
    if (contour.Triangles.empty()) return ExitCode::EmptyPolyCont;
    if (volume.Vertices.empty()) return ExitCode::EmptyPolyVolum;

    SeedSet front;
    for (TetraVertex* const v : iParam.HoleVertices->first) {
        Block(v).FanQuality = First;
        front.insert(v);
    }
    CloseAllBut(*iParam.HoleVertices, volume);

    ExtractionOptions options;
    options.maxSquaredLength = std::min(iParam.MaxSqSizeTriEdge, LongestSquare);
    options.limitLengthLocally = iParam.UseAdaptativeMaxSize;
    // A patch may stand at any angle to the mesh.
    options.combineScores = [](double cosine, double size) { return (cosine + 1.0) * size * 0.5; };
    options.triangleMap = contour.triangleMap.get();

    General::ThermProgress progress(iParam.ProgressBar, 2.0 * volume.Vertices.size());
    std::vector<TetraVertex*> failed;
    bool hasGrown = false;
    for (options.level = 0; options.level < std::size(Passes); ++options.level) {
        options.minFaceQuality = Passes[options.level].minFaceQuality;
        options.completeFansOnly = Passes[options.level].completeFansOnly;
        FillHoleVolumic_internal_helper::ReinsertFailedPoints(failed, front);
        contour.ExtendContour_New(front, hasGrown, failed, options, progress);
        if (hasGrown) DumpContour("FillHoleVolumic_internal_oPolyCont", contour);
    }
    CutEars(iParam.HoleVertices->first, contour, options, iParam.ProgressBar);
    for (int round = 0; round < ClearingRounds; ++round) {
        ClearCorners(iParam.HoleVertices->first, volume, iParam.ProgressBar);
        CutEars(iParam.HoleVertices->first, contour, options, iParam.ProgressBar);
    }
    return ExitCode::Success;
}

}  // namespace

void MarkInternalVertices(GPolyVolum& tetrahedrization, const HoleVertices& holeVertices) {
    for (TetraVertex* const v : tetrahedrization.Vertices) v->SetAttribInternal(1);
    for (const auto* const list : {&holeVertices.first, &holeVertices.second})
        for (TetraVertex* const v : *list) v->SetAttribInternal(0);
}

void MarkFacesCrossingMesh(GPolyVolum& tetrahedrization, Mesh& mesh, const GPolyCont& container, Thermometer* gauge,
                           double enlargement) {
    std::unordered_set<const Triangle*> refused;
    if (container.triangleMap)
        refused.insert(container.triangleMap->triangles.begin(), container.triangleMap->triangles.end());
    const auto crossesMesh = [&](const GTetFace& f) {
        const auto corner = [&](int k) { return MeshVertex(f.GetVertex(k)->Position * (1.0 / enlargement)); };
        MeshVertex a = corner(0), b = corner(1), c = corner(2);
        return FillHoleVolumic_internal_helper::CrossesMesh(Triangle(&a, &b, &c), mesh,
                                                            [&](const Triangle* t) { return refused.contains(t); });
    };
    General::ThermProgress progress(gauge, double(tetrahedrization.Tetras.size()));
    for (GTetrah* const t : tetrahedrization.Tetras) {
        progress.Progress(1.0, ProgressMode::Increment);
        for (int f = 0; f < 4; ++f) {
            GTetrah* const neighbour = t->Neighbor[f];
            if (neighbour && neighbour->TableIndex > t->TableIndex) continue;  // it has its turn there
            const auto isInternal = [&](int k) { return t->GetVertex2(f, k)->GetAttribInternal(); };
            if (isInternal(0) || isInternal(1) || isInternal(2) || !crossesMesh(GTetFace(t, f))) continue;
            t->Info[f].Set(GTetInfo::Excluded);
            if (neighbour) neighbour->Info[t->Info[f].GetMatch()].Set(GTetInfo::Excluded);
        }
    }
}

ExitCode FillHoleVolumic_internal::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.MaxSqSizeTriEdge, iParam.UseAdaptativeMaxSize);
    return RunAlgorithm(ExitCode::ExceptionOccurred, Grow, iParam, *ioParam.PolyVolum, *ioParam.PolyCont);
}

bool FillHoleVolumic_internal_helper::CrossesMesh(const Triangle& face, Mesh& mesh,
                                                  const std::function<bool(const Triangle*)>& isIgnored) {
    using namespace Partition::Selection;
    if (!mesh.Convert().OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait)) return false;
    SelPrcTriTri around(&face);
    SelectedList near;
    Select(Partition::Octree3D::ConstructVoxOcExplo3D(mesh), around, {.Selected = &near});
    const double accuracy = AccuracyOfCrossings(mesh);
    for (std::size_t i = 0; i < near.size(); ++i) {
        const auto* const t = static_cast<const Triangle*>(near[i].m_Comp);
        if (Crosses(face, *t, accuracy) && !isIgnored(t)) return true;
    }
    return false;
}

void FillHoleVolumic_internal_helper::ReinsertFailedPoints(std::vector<TetraVertex*>& failed, SeedSet& front) {
    for (TetraVertex* const v : failed) {
        BlocInfoExtrSfr1& block = Block(v);
        block.IsProcessed = false;
        if (block.IsInsideMesh() || block.FanQuality != 0.0) continue;
        block.FanQuality = Requeued;
        front.insert(v);
    }
    failed.clear();
}

}  // namespace kyl::Algo::Reconstruction

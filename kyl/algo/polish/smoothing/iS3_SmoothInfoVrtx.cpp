// Loops in which each element writes its own record run in parallel. Those that add into the records of vertices go by
// ForEachCorner, so that no sum depends on the threads.
#include "kyl/algo/polish/smoothing/iS3_SmoothInfoVrtx_internal.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "kyl/algo/polish/reorganize/EdgeMarks_internal.h"
#include "kyl/algo/polish/smoothing/SmoothingSteps_internal.h"
#include "kyl/data/primitive/KylTriangleSurf.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/surface/attribute/TrianglesAtBorders_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Util1.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using General::Util1::VolumeTetra;
using Record = iS3_SmoothInfoVrtx;
using State = iS3_ReorgInfoTri::RefinementState;

namespace {

// A third of what its triangles have lost is a vertex's own. It takes a little less, and comes again.
constexpr double VolumeShare = 0.274;
constexpr double MostGrowth = 3.0;   // of the area around a vertex that is pushed
constexpr double PatchCosine = 0.5;  // a vertex normal that is 60 degrees off a triangle's doesn't bend its patch

// ---- Edges

// Between the normals of the triangles at an edge, which both have records.
double CosineAt(const Triangle& t, int edge) {
    return Dot(iS3_ReorgInfoTri::Of(&t)->Normal, iS3_ReorgInfoTri::Of(t.Neighbor[edge])->Normal);
}

void LockEdge(const Triangle& t, int edge, bool isSharp) {
    iS3_ReorgInfoTri::Of(&t)->SetEdgeState(edge, State::Locked);
    for (const int corner : {edge, NextCorner(edge)}) {
        if (Record* const end = Record::Of(t.Vertex[corner])) {
            end->IsLocked = true;
            end->IsOnSharpEdge |= isSharp;
        }
    }
}

// Both triangles of an edge come to the same verdict.
void ClassifyEdge(const Triangle& t, int edge, double sharpCosine, bool smoothFreeBorders) {
    iS3_ReorgInfoTri& record = *iS3_ReorgInfoTri::Of(&t);
    if (record.GetEdgeState(edge) != State::LeftWhole) record.SetEdgeState(edge, State::MaySplit);
    if (!t.Neighbor[edge]) {
        if (!smoothFreeBorders) return LockEdge(t, edge, false);
        for (const int corner : {edge, NextCorner(edge)})
            if (Record* const end = Record::Of(t.Vertex[corner])) end->IsOnFreeBorder = true;
    } else if (!iS3_ReorgInfoTri::Of(t.Neighbor[edge])) {
        record.SetEdgeState(edge, State::Locked);
    } else if (CosineAt(t, edge) < sharpCosine) {
        LockEdge(t, edge, true);
    }
}

// Whether p is near the segment from a to b, for its length. "along" (or null) tells where its foot is.
bool IsLowOver(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b, double* along = nullptr) {
    return Math::Distance::SquareDistPtLine3D(p, a, b, along) < SliverHeight * SliverHeight * (b - a).SquareLength();
}

// Splits beside an edge that stays whole make ever thinner triangles; this is where they end.
bool IsLockedSliver(const Triangle& t, const Data::Surface::TrianglesAtBorders& atBorders) {
    const bool hasFreeEdge = atBorders.Has(t);
    for (int k = 0; k < 3; ++k) {
        const GPointDouble &a = t.Corner(k), &b = t.Corner(NextCorner(k)), &c = t.Corner(PreviousCorner(k));
        if (hasFreeEdge) {
            if (!t.Neighbor[k] && IsLowOver(c, a, b)) return true;
        } else if (const Record* const corner = Record::Of(t.Vertex[k]); corner && corner->IsLocked) {
            double along = 0.0;
            const bool isLow = IsLowOver(b, a, c, &along);
            if (along < 0.0 || along > 1.0 ? IsLowOver(c, a, b) : isLow) return true;
        }
    }
    return false;
}

// ---- Volume

// Three tetrahedra fill the prism. They are chosen by the vertices' indices, so that neighbours cut their common wall
// along the same diagonal.
double SweptVolumeOf(const Triangle& t) {
    if (!std::all_of(t.Vertex, t.Vertex + 3, Record::Of)) return 0.0;
    const int first = int(std::ranges::min_element(t.Vertex, {}, &MeshVertex::TableIndex) - t.Vertex);
    const MeshVertex *const a = t.Vertex[first], *const b = t.Vertex[NextCorner(first)];
    const MeshVertex* const c = t.Vertex[PreviousCorner(first)];
    const GPointDouble &pa = a->Position, &pb = b->Position, &pc = c->Position;
    const GPointDouble &qa = Record::Of(a)->PreviousPosition, &qb = Record::Of(b)->PreviousPosition;
    const GPointDouble& qc = Record::Of(c)->PreviousPosition;
    if (b->TableIndex < c->TableIndex)
        return VolumeTetra(qa, qc, qb, pc) + VolumeTetra(qa, pc, qb, pb) + VolumeTetra(qa, pb, pa, pc);
    return VolumeTetra(qa, qc, pb, pc) + VolumeTetra(qa, pa, pc, pb) + VolumeTetra(qa, qb, pb, qc);
}

// How far the vertex must go on its normal to sweep that volume: the height of a cone over its triangles, as they are
// seen along the normal. 0 for a volume that is not positive.
double ComputeVolumeDisplacement(const MeshVertex& v, double target, double side) {
    if (!(target > 0.0)) return 0.0;
    const GVector3 normal = v.GetCompressedNormal();
    const auto forEachArea = [&v](const GPointDouble& tip, const auto& f) {  // as a vector, with the vertex at the tip
        WalkFan(v.TriUsing, &v, [&](const Triangle& t, int k) {
            if (k >= 0) f(0.5 * Cross(t.Corner(NextCorner(k)) - tip, t.Corner(PreviousCorner(k)) - tip));
        });
    };
    double area = 0.0, base = 0.0, newArea = 0.0;
    forEachArea(v.Position, [&](const GVector3& a) { area += a.Length(), base += Dot(a, normal); });
    if (!(base > 0.0)) return 0.0;

    const double height = 3.0 * target / base;
    forEachArea(v.Position + side * height * normal, [&](const GVector3& a) { newArea += a.Length(); });
    if (!std::isfinite(newArea)) return 0.0;
    return newArea > MostGrowth * area ? height * MostGrowth * area / newArea : height;
}

// ---- Limits

void KeepWithin(GPointDouble& p, const GPointDouble& centre, double distance) {
    const GVector3 way = p - centre;
    if (way.SquareLength() > distance * distance) p = centre + way * (distance / way.Length());
}

// Where the search from p doesn't settle, it starts again from the foot on the flat triangle.
GPointDouble FootOnPatch(const Triangle& t, const GPointDouble& p, const GPointDouble& flatFoot) {
    GPointDouble foot = flatFoot;
    if (ProjectOnPatch(t, p, PatchCosine, foot) > Data::Primitive::KylTriangleSurf::ProjectionResult::BeyondEdge)
        ProjectOnPatch(t, flatFoot, PatchCosine, foot);
    return foot;
}

// Whether no triangle around the vertex, of which one is given, is within the distance of a place.
bool IsFanAway(const MeshVertex& v, const Triangle* ofFan, const GPointDouble& place, double distance) {
    const double limit = distance * distance;
    bool isNear = (v.Position - place).SquareLength() <= limit;
    const auto look = [&](const Triangle& t, int) {
        signed char where = 0;
        GVector3 normal;
        return isNear = t.SquareDistPtTri(place, where, normal, limit) <= limit;
    };
    if (!isNear) WalkFan(ofFan, &v, look);
    return !isNear;
}

// Whether the surface has left the place where a vertex was: also that of the neighbours, over which it may have slid.
bool IsTipGone(const MeshVertex& v, const GPointDouble& tip, double distance) {
    bool isGone = IsFanAway(v, v.TriUsing, tip, distance);
    const auto look = [&](const Triangle& t, int) {
        for (const MeshVertex* const w : t.Vertex) isGone = isGone && (w == &v || IsFanAway(*w, &t, tip, distance));
        return !isGone;
    };
    if (isGone) WalkFan(v.TriUsing, &v, look);
    return isGone;
}

}  // namespace

double SharpCosineOf(Unit::Radian angle) {
    return angle.Value > 0.0 && angle.Value < std::numbers::pi ? std::max(FoldCosine, std::cos(angle.Value))
                                                               : FoldCosine;
}

void MarkSharpEdges(EdgeMarks& marks, double sharpCosine) {
    marks.MarkWhere([&](const Triangle& t, int edge, int) {
        if (!iS3_ReorgInfoTri::Of(&t) || !iS3_ReorgInfoTri::Of(t.Neighbor[edge])) return false;
        const double cosine = CosineAt(t, edge);
        return cosine < sharpCosine && !(cosine < FoldCosine);
    });
}

double Record::InitVrtxData(GPolyhedron& mesh, Table& table) {
    for (MeshVertex* const v : mesh.Vertices) {
        if (!v || !v->GetAttribSelect()) continue;
        table.emplace_back(*v);
        v->ResetCompressedNormal();
    }
    return double(table.size()) / mesh.Vertices.size();
}

std::vector<Triangle*> iS3_ReorgInfoTri::InitTriData(GPolyhedron& mesh, Table& table) {
    std::vector<Triangle*> working;
    for (Triangle* const t : mesh.Triangles) {
        if (!t || std::none_of(t->Vertex, t->Vertex + 3, Record::Of)) continue;
        if (t->Neighbor[0] || t->Neighbor[1] || t->Neighbor[2]) {
            NewInTable(table, t);
            working.push_back(t);
            continue;
        }
        for (const MeshVertex* const v : t->Vertex)
            if (Record* const record = Record::Of(v)) record->IsLocked = true;
    }
    return working;
}

void Record::ResetVrtxNeigData(GPolyhedron& mesh) {
    ForEachRecord<Record>(mesh.Vertices, [](const MeshVertex&, Record& record) {
        record.Movement = {};
        record.NeighborCount = 0;
    });
}

void Record::ResetVtxNormalFromTri(GPolyhedron& mesh) {
    for (const Triangle* const t : mesh.Triangles)
        if (iS3_ReorgInfoTri::Of(t))
            for (MeshVertex* const v : t->Vertex) v->ResetCompressedNormal();
}

void Record::RemoveVrtxData(GPolyhedron& mesh) {
    ForEachRecord<Record>(mesh.Vertices, [](MeshVertex& v, const Record&) {
        Scratch::Detach(v);
        v.ResetCompressedNormal();
    });
}

void Record::DetectFreeAndSharpEdge(GPolyhedron& mesh, double sharpCosine, bool smoothFreeBorders, bool refine) {
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3 && iS3_ReorgInfoTri::Of(t); ++k) ClassifyEdge(*t, k, sharpCosine, smoothFreeBorders);
    if (smoothFreeBorders || !refine) return;

    const Data::Surface::TrianglesAtBorders atBorders(mesh);
    for (const Triangle* const t : mesh.Triangles)
        if (iS3_ReorgInfoTri::Of(t) && IsLockedSliver(*t, atBorders))
            for (int k = 0; k < 3; ++k) iS3_ReorgInfoTri::SetEdgeStateOnBothSides(*t, k, State::Locked);
}

void Record::ComputeMovement(GPolyhedron& mesh, const TrianglesOfVertices& around) {
    // Of the ways to the neighbours, not of their places: map coordinates would lose digits.
    ForEachNeighbor<Record>(mesh, around, [](const MeshVertex& v, const MeshVertex& neighbour, bool isAlongBorder) {
        Record& record = *Of(&v);
        if (record.IsOnFreeBorder && !isAlongBorder) return;
        record.Movement += neighbour.Position - v.Position;
        ++record.NeighborCount;
    });
    ForEachRecord<Record>(mesh.Vertices, [](const MeshVertex&, Record& record) {
        const unsigned count = record.NeighborCount;
        const bool stays = record.IsLocked || count == 0 || !std::isfinite(record.Movement.SquareLength());
        record.Movement = stays ? GVector3() : record.Movement * (LoopVertexWeight(int(count)) / count);
    });
}

void Record::ApplyMovement(GPolyhedron& mesh) {
    ForEachRecord<Record>(mesh.Vertices, [](MeshVertex& v, Record& record) {
        record.PreviousPosition = v.Position;
        v.Position += record.Movement;
    });
}

void Record::CorrectSwappedFacets(GPolyhedron& mesh) { TakeBackTurns(mesh, &Record::Movement); }

double iS3_ReorgInfoTri::ComputeVolumeModification(GPolyhedron& mesh) {
    std::vector<double> volumes(mesh.Triangles.size());
    ForEachRecord<iS3_ReorgInfoTri>(mesh.Triangles, [&](const Triangle& t, iS3_ReorgInfoTri& record) {
        const double volume = SweptVolumeOf(t);
        volumes[t.TableIndex] = record.SweptVolume = std::isfinite(volume) ? volume : 0.0;
    });
    return std::accumulate(volumes.begin(), volumes.end(), 0.0);
}

void Record::EqualizeVolume(GPolyhedron& mesh, const TrianglesOfVertices& around, double side) {
    struct Push {
        double Swept = 0.0;   // by the triangles around the vertex
        double Own = 0.0;     // the distance that would make up for it
        double Around = 0.0;  // the sum of these, over so many neighbours
        unsigned Count = 0;
    };
    std::vector<Push> pushes(mesh.Vertices.size());
    ForEachCorner<Record>(mesh, around, [&](const Triangle& t, int k) {
        pushes[t.Vertex[k]->TableIndex].Swept += iS3_ReorgInfoTri::Of(&t)->SweptVolume;
    });
    ForEachRecord<Record>(mesh.Vertices, [&](const MeshVertex& v, const Record& record) {
        Push& push = pushes[v.TableIndex];
        if (!record.IsLocked) push.Own = ComputeVolumeDisplacement(v, -side * VolumeShare * push.Swept, side);
    });

    // Half of a push is the neighbours' mean, or it would bring the noise back.
    ForEachNeighbor<Record>(mesh, around, [&](const MeshVertex& v, const MeshVertex& neighbour, bool) {
        if (Of(&neighbour)) pushes[v.TableIndex].Around += pushes[neighbour.TableIndex].Own;
        ++pushes[v.TableIndex].Count;
    });
    ForEachRecord<Record>(mesh.Vertices, [&](MeshVertex& v, Record& record) {
        const Push& push = pushes[v.TableIndex];
        record.LastPush = {};
        if (record.IsLocked || push.Count == 0) return;
        record.LastPush = side * 0.5 * (push.Own + push.Around / push.Count) * v.GetCompressedNormal().Normalized();
        v.Position += record.LastPush;
    });
}

void Record::TakeBackPush(GPolyhedron& mesh, double share) {
    ForEachRecord<Record>(mesh.Vertices,
                          [share](MeshVertex& v, const Record& record) { v.Position -= share * record.LastPush; });
}

void Record::LimitVtxMovementByProjection(GPolyhedron& mesh, const Mesh& reference, std::uint32_t countOnReference,
                                          bool isComplexSurface, double maxDistance, Thermometer* progress) {
    using Projection::ProjectPointOnMesh;
    const auto limit = [&](MeshVertex& v, const Record& record) {
        if (record.IsLocked) return;
        const double squareWay = (v.Position - record.OriginalPosition).SquareLength();
        const bool isOnReference = v.TableIndex < countOnReference && !isComplexSurface;  // where it began
        if (isOnReference && squareWay <= maxDistance * maxDistance) return;              // most need no search
        const auto [foot, code] = ProjectPointOnMesh::Compute({.Mesh = reference, .PointToProject = v.Position});
        if (code != ProjectPointOnMesh::ExitCode::Success) return;
        const GPointDouble& flat = foot.ProjectedPoint;
        KeepWithin(v.Position, isComplexSurface ? FootOnPatch(*foot.ProjectionTriangle, v.Position, flat) : flat,
                   maxDistance);
    };
    ForEachRecord<Record>(mesh.Vertices, limit, progress);
}

void Record::LimitVtxMovementByVtxToVtxDist(GPolyhedron& mesh, double maxDistance) {
    if (!(maxDistance >= 0.0)) return;
    ForEachRecord<Record>(mesh.Vertices, [maxDistance](MeshVertex& v, const Record& record) {
        KeepWithin(v.Position, record.OriginalPosition, maxDistance);
    });
}

void Record::KeepTips(GPolyhedron& mesh, std::uint32_t count, double distance) {
    constexpr double SmallestStep = 1.0 / 64.0;  // of the way back
    std::vector<char> isGone(count);
    ForEachRecord<Record>(mesh.Vertices, [&](const MeshVertex& v, const Record& record) {
        if (v.TableIndex < count) isGone[v.TableIndex] = IsTipGone(v, record.OriginalPosition, distance);
    });
    if (std::ranges::count(isGone, true) == 0) return;
    std::vector<double> shares(mesh.Vertices.size(), 1.0);  // of its way, that each vertex may go
    for (std::uint32_t i = 0; i < count; ++i) {
        if (!isGone[i]) continue;
        MeshVertex& v = *mesh.Vertices[i];
        const GPointDouble place = v.Position, &tip = Of(&v)->OriginalPosition;
        shares[i] = 0.0;
        for (double step = 0.5; step >= SmallestStep; step *= 0.5) {
            v.Position = tip + (shares[i] + step) * (place - tip);
            if (!IsFanAway(v, v.TriUsing, tip, distance)) shares[i] += step;  // only these triangles follow it
        }
        v.Position = place;
    }
    // Each by itself, they would bring the noise of a sharp edge back. So it is the mean of the neighbours' least.
    std::vector<double> least = shares, sums(shares.size()), counts(shares.size());
    for (const Triangle* const t : mesh.Triangles)
        for (const MeshVertex* const v : t->Vertex)
            for (const MeshVertex* const w : t->Vertex)
                least[v->TableIndex] = std::min(least[v->TableIndex], shares[w->TableIndex]);
    for (const Triangle* const t : mesh.Triangles)
        for (const MeshVertex* const v : t->Vertex)
            for (const MeshVertex* const w : t->Vertex)
                sums[v->TableIndex] += least[w->TableIndex], ++counts[v->TableIndex];
    ForEachRecord<Record>(mesh.Vertices, [&](MeshVertex& v, const Record& record) {
        const std::uint32_t i = v.TableIndex;
        if (sums[i] < counts[i])
            v.Position = record.OriginalPosition + sums[i] / counts[i] * (v.Position - record.OriginalPosition);
    });
}

}  // namespace kyl::Algo::Polish

// A vertex moves along the sum of its triangles' normals, weighted by their areas. On a border that sum is one-sided,
// so there the sums of the vertices around are mixed in.
#include "kyl/algo/deformation/MeshOffset.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "kyl/algo/deformation/MeshOffset_internal.h"
#include "kyl/algo/intersection/IntersectionBetweenMeshes.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/query/Pieces_internal.h"
#include "kyl/data/surface/SubMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

using ExitCode = MeshOffset::ExitCode;
using namespace MeshOffsetInternal;

namespace {

constexpr float NoValue = 1e37f;     // and above
constexpr double OwnShare = -2.0;    // of a border vertex's sum, which then comes again with each of its triangles
constexpr std::size_t UsualFan = 6;  // triangles around a vertex

// Without a policy, so that copies of a mesh leave them out.
[[maybe_unused]] const int RecordTypes[] = {Data::ExtraData::Details::RegisterProduct<BlocInfoNormVrtx>(),
                                            Data::ExtraData::Details::RegisterProduct<BlocInfoOffsetTri>(),
                                            Data::ExtraData::Details::RegisterProduct<iS3_InfoOffsetPoly>()};

// A fresh record for each element, in place of an older one. By the elements' indices.
template <class Record, class Elements>
std::vector<Record*> Attach(Elements& elements, General::ThermProgress& steps) {
    std::vector<Record*> records(elements.size());
    for (auto* const element : elements) {
        steps.Progress(1, ProgressMode::Increment);
        element->ExtraData.DeleteExtraData(General::GetFactoryTypeId<Record>());
        element->ExtraData.AddExtraData(*(records[element->TableIndex] = new Record));
    }
    return records;
}

// A corner that isn't finite moves none of those beside it.
GVector3 NormalOf(const Triangle& t) {
    const GVector3 normal = t.GetNormal(0);
    return std::isfinite(normal.SquareLength()) ? normal : GVector3();
}

// ---- The plain offset

struct Records {
    Records(GPolyhedron& mesh, Thermometer* gauge)
        : Records(mesh, General::ThermProgress(gauge, double(mesh.Vertices.size()) + mesh.Triangles.size())) {}
    Records(GPolyhedron& mesh, General::ThermProgress&& steps)
        : Vertices(Attach<BlocInfoNormVrtx>(mesh.Vertices, steps)),
          Triangles(Attach<BlocInfoOffsetTri>(mesh.Triangles, steps)) {}
    BlocInfoNormVrtx& operator[](const MeshVertex* v) const { return *Vertices[v->TableIndex]; }
    BlocInfoOffsetTri& operator[](const Triangle* t) const { return *Triangles[t->TableIndex]; }

    std::vector<BlocInfoNormVrtx*> Vertices;
    std::vector<BlocInfoOffsetTri*> Triangles;
};

void MakeSet(std::vector<std::uint32_t>& indices) {
    std::ranges::sort(indices);
    indices.erase(std::unique(indices.begin(), indices.end()), indices.end());
}

void NoteTopology(const GPolyhedron& mesh, const Records& records, Thermometer* gauge) {
    for (BlocInfoNormVrtx* const record : records.Vertices) {
        record->NeighborVertices.reserve(UsualFan);
        record->IncidentTriangles.reserve(UsualFan);
    }
    General::ThermProgress progress(gauge, mesh.Triangles.size());
    for (const Triangle* const t : mesh.Triangles) {
        progress.Progress(1, ProgressMode::Increment);
        for (int k = 0; k < 3; ++k) {
            MeshVertex *const v = t->Vertex[k], *const next = t->Vertex[(k + 1) % 3];
            BlocInfoNormVrtx& record = records[v];
            record.NeighborVertices.push_back(next->TableIndex);
            record.IncidentTriangles.push_back(t->TableIndex);
            if (t->Neighbor[k]) continue;
            records[next].NeighborVertices.push_back(v->TableIndex);
            record.MultipleBorders |= record.BorderSuccessor != nullptr;
            record.BorderSuccessor = record.MultipleBorders ? nullptr : next;
        }
    }
    for (BlocInfoNormVrtx* const record : records.Vertices) {
        MakeSet(record->NeighborVertices);
        MakeSet(record->IncidentTriangles);
    }
}

// Needs the topology. The directions aren't of length 1 yet.
void FindDirections(const GPolyhedron& mesh, const Records& records, Thermometer* gauge) {
    General::ThermProgress progress(gauge, mesh.Triangles.size());
    for (const Triangle* const t : mesh.Triangles) {
        progress.Progress(1, ProgressMode::Increment);
        records[t].Normal = NormalOf(*t);
        records[t].NormalLength = records[t].Normal.Length();
    }
    for (BlocInfoNormVrtx* const record : records.Vertices) {
        for (const std::uint32_t t : record->IncidentTriangles) record->Direction += records.Triangles[t]->Normal;
        if (record->BorderSuccessor) record->RawNormal = record->Direction;
    }
    for (BlocInfoNormVrtx* const record : records.Vertices) {
        if (!record->BorderSuccessor) continue;
        record->Direction = record->RawNormal * OwnShare;
        for (const std::uint32_t t : record->IncidentTriangles)
            for (const MeshVertex* const v : mesh.Triangles[t]->Vertex)
                record->Direction += records[v].BorderSuccessor ? records[v].RawNormal : records[v].Direction;
    }
}

// Lets the records of a mesh and of its copy, whose elements have the same indices, point at each other, and gives the
// copy the topology.
void Pair(GPolyhedron& source, const Records& ofSource, GPolyhedron& copy, const Records& ofCopy) {
    for (Triangle* const t : source.Triangles) {
        ofSource[t].Counterpart = copy.Triangles[t->TableIndex];
        ofCopy[t].Counterpart = t;
    }
    for (MeshVertex* const v : source.Vertices) {
        BlocInfoNormVrtx &from = ofSource[v], &to = ofCopy[v];
        from.Counterpart = copy.Vertices[v->TableIndex];
        to.Counterpart = v;
        to.BorderSuccessor = from.BorderSuccessor ? copy.Vertices[from.BorderSuccessor->TableIndex] : nullptr;
        to.MultipleBorders = from.MultipleBorders;
        to.NeighborVertices = from.NeighborVertices;
        to.IncidentTriangles = from.IncidentTriangles;
    }
}

std::optional<Mesh> OffsetPlainly(const MeshOffset::Input& iParam) {
    Mesh handle = iParam.MeshToBeOffset;  // its records change, and nothing else
    GPolyhedron& source = handle.Convert();
    float lowest = 0.0f, highest = 0.0f;
    if (iParam.ScaleByVertexValues && source.GetGradientRange(lowest, highest) != 0) return {};

    ProgressStages stages(iParam.ProgressBar, {15, 25, 25, 10, 10, 5, 10});
    Thermometer* const copying = stages.Next();
    Mesh result(GPolyhedron(source, false));
    GPolyhedron& mesh = result.Convert();
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh);  // files may have triangles turned over
    ThrowIfStopped(copying);
    const Records ofSource(source, stages.Next()), ofResult(mesh, stages.Next());
    NoteTopology(source, ofSource, stages.Next());
    FindDirections(mesh, ofSource, stages.Next());

    const double offset = iParam.AlongNormals ? iParam.Offset : -iParam.Offset;
    const bool keepsBorders = !iParam.MoveBorders && (iParam.ScaleByVertexValues || iParam.KeepVertexValues);
    General::ThermProgress progress(stages.Next(), mesh.Vertices.size());
    for (MeshVertex* const v : mesh.Vertices) {
        progress.Progress(1, ProgressMode::Increment);
        BlocInfoNormVrtx& record = ofSource[v];
        record.Direction.Normalize();
        if (keepsBorders && (record.BorderSuccessor || record.MultipleBorders)) continue;
        const float scale = iParam.ScaleByVertexValues ? v->Colour.GetValue(lowest, highest) : 1.0f;
        if (scale < NoValue) v->Position += record.Direction * (scale * offset);
    }
    GPointDouble low, high;
    mesh.GetBoundingBox(low, high, 1);

    Pair(source, ofSource, mesh, ofResult);
    FindDirections(mesh, ofResult, stages.Next());
    return result;
}

// ---- Without auto-intersection

void AttachDisplacements(GPolyhedron& mesh, double offset, Thermometer* gauge) {
    General::ThermProgress steps(gauge, mesh.Vertices.size());
    const std::vector<iS3_InfoOffsetPoly*> records = Attach<iS3_InfoOffsetPoly>(mesh.Vertices, steps);
    const auto at = [&](const Triangle* t, int corner) { return records[t->Vertex[corner]->TableIndex]; };
    for (const Triangle* const t : mesh.Triangles) {
        const GVector3 normal = NormalOf(*t);
        for (int k = 0; k < 3; ++k) {
            at(t, k)->NormalSum += normal;
            at(t, k)->OnBorder |= !t->Neighbor[k];
        }
    }
    for (iS3_InfoOffsetPoly* const record : records)
        record->Displacement = record->NormalSum * (record->OnBorder ? OwnShare : 1.0);
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k)
            if (at(t, k)->OnBorder)
                at(t, k)->Displacement += at(t, 0)->NormalSum + at(t, 1)->NormalSum + at(t, 2)->NormalSum;
    for (iS3_InfoOffsetPoly* const record : records) record->Displacement = record->Displacement.Normalized() * offset;
}

GPointDouble DestinationOf(const MeshVertex& v) {
    const auto* const record = v.ExtraData.GetExtraData(General::GetFactoryTypeId<iS3_InfoOffsetPoly>());
    return record ? v.Position + static_cast<const iS3_InfoOffsetPoly*>(record)->Displacement : v.Position;
}

// How many pieces face outwards, or inwards with a side of -1. A ball that shrinks by more than its radius comes out of
// its middle again, and none of its triangles turns over; a block may end flat.
std::ptrdiff_t CountFacing(const Mesh& mesh, double side) {
    constexpr double Flat = 1e-8;  // of the piece's box
    return std::ranges::count_if(Data::Surface::Details::FindPieces(mesh), [side](const auto& piece) {
        return piece.IsClosed && side * piece.Volume > Flat * std::pow(piece.Box.GetMaxDimension(), 3);
    });
}

using Corners = std::array<const MeshVertex*, 3>;

Corners CornersOf(const Triangle& t) {
    Corners corners{t.Vertex[0], t.Vertex[1], t.Vertex[2]};
    std::ranges::sort(corners);
    return corners;
}

// Where a limb is thinner than the offset, what closes the gaps of removed vertices may run out through the surface.
// All other triangles, whose corners are among the former ones, only cut it at acute edges.
bool DoCross(const GPolyhedron& offset, const std::vector<Corners>& former, const Mesh& source, Thermometer* progress) {
    std::vector<Triangle*> closing;
    for (Triangle* const t : offset.Triangles)
        if (!std::ranges::binary_search(former, CornersOf(*t))) closing.push_back(t);
    if (closing.empty()) return false;
    StopGauge onlyForStop(progress);
    const auto [met, code] = Intersection::IntersectionBetweenMeshes::Compute(
        {.MeshA = Data::Surface::SubMesh(closing).ToMesh(), .MeshB = source.Clone(), .ProgressBar = &onlyForStop});
    ThrowIfStopped(progress);
    return code == Intersection::IntersectionBetweenMeshes::ExitCode::ExceptionCaught || !met.Multilines.empty();
}

std::ptrdiff_t CountPiecesThatCrossThemselves(const Mesh& mesh, Thermometer* progress) {
    return std::ranges::count_if(Data::Surface::Details::FindPieces(mesh), [progress](const auto& piece) {
        return Data::Surface::SubMesh(piece.Triangles).ToMesh().Convert().HasSelfIntersection(nullptr, progress);
    });
}

// Only triangles that turn over are taken out. Thin walls whose sides pass through each other have none, and of a block
// two sides may be left that lie on each other. Pieces that cross each other already go on doing so.
bool IsTangled(const Mesh& offset, const Mesh& source, Thermometer* progress) {
    constexpr double NothingLeft = 1e-8;  // of the volume
    StopGauge onlyForStop(progress);
    const double volume = source.ComputeVolume();
    const bool isTangled =
        offset.ComputeVolume() * volume < NothingLeft * volume * volume ||
        (offset.Convert().HasSelfIntersection(nullptr, &onlyForStop) &&
         (!source.Clone().Convert().HasSelfIntersection(nullptr, &onlyForStop) ||
          CountPiecesThatCrossThemselves(offset, &onlyForStop) > CountPiecesThatCrossThemselves(source, &onlyForStop)));
    ThrowIfStopped(progress);
    return isTangled;
}

Result<MeshOffset::Output, ExitCode> Run(const MeshOffset::Input& iParam) {
    DebugTool::Dump().Mesh("InputMesh", iParam.MeshToBeOffset);
    if (iParam.MeshToBeOffset.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.WithoutAutoIntersection && (iParam.MoveBorders || iParam.ScaleByVertexValues))
        return {{}, ExitCode::IncompatibleOptions};
    if (!std::isfinite(iParam.Offset)) return {{}, ExitCode::Failure};

    const std::optional<Mesh> mesh = iParam.WithoutAutoIntersection ? OffsetPolyhedronWithoutAutoIntersection(
                                                                          iParam.MeshToBeOffset, iParam.AlongNormals,
                                                                          iParam.Offset, iParam.ProgressBar)
                                                                    : OffsetPlainly(iParam);
    if (!mesh || (iParam.WithoutAutoIntersection && IsTangled(*mesh, iParam.MeshToBeOffset, iParam.ProgressBar)))
        return {{}, ExitCode::Failure};
    return {{*mesh}, ExitCode::Success};
}

}  // namespace

std::optional<Mesh> MeshOffsetInternal::OffsetPolyhedronWithoutAutoIntersection(const Mesh& mesh, int alongNormals,
                                                                                double offset, Thermometer* progress) {
    ProgressStages stages(progress, {2, 1, 2});
    stages.Next();
    Mesh offsetMesh(GPolyhedron(mesh.Convert(), false));
    GPolyhedron& copy = offsetMesh.Convert();
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(copy);
    copy.UpdateTriUsing();
    const std::ptrdiff_t outwards = CountFacing(offsetMesh, 1.0), inwards = CountFacing(offsetMesh, -1.0);
    AttachDisplacements(copy, alongNormals ? offset : -offset, stages.Next());
    std::vector<Corners> former;
    for (const Triangle* const t : copy.Triangles) former.push_back(CornersOf(*t));
    std::ranges::sort(former);
    if (GPolyhedron::RemoveInvertedTriangles(copy, DestinationOf, false, stages.Next()) != 0) return {};
    ThrowIfStopped(progress);  // the removal only asks while it has triangles to remove
    if (CountFacing(offsetMesh, 1.0) < outwards || CountFacing(offsetMesh, -1.0) != inwards ||
        DoCross(copy, former, mesh, progress))
        return {};
    return offsetMesh;
}

Result<MeshOffset::Output, ExitCode> MeshOffset::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Offset, iParam.MeshToBeOffset);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Deformation

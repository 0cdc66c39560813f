// Incremental isotropic remeshing (Botsch and Kobbelt, 2004): split long edges, collapse short ones, flip towards
// regular valences, relax tangentially, and again. The adaptive lengths are those of Dunyach et al., 2013.
//
// Wanted lengths and sharp edges are found once, on the mesh as it comes, and then travel with the vertices.
#include "kyl/algo/deformation/remesh/Remesh.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <numbers>
#include <optional>
#include <stdexcept>

#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/algo/meshhealing/CrossingPairs_internal.h"
#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/attribute/VertexColors_internal.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/DoubledMesh_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/OptimStruct_internal.h"
#include "kyl/data/surface/query/Curvature.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Deformation {
namespace RemeshInternal {
namespace {

using namespace Multithread::TBBHelper;
using Data::ExtraData::SharpEdgeDataForRemeshing;
using Data::ExtraData::VertexSizingForAdaptiveRemeshing;
using ExitCode = Remesh::ExitCode;
using MeshHealing::Details::KnownHarm;

constexpr std::uint8_t RelaxationsPerIteration = 5;  // with more, triangles get hardly more even

// A record on every vertex, for as long as this lives.
template <class Record>
class VertexRecords {
public:
    explicit VertexRecords(Mesh& mesh) : m_Mesh(mesh) {
        Remove();  // a mesh from a file may bring some
        if (m_Mesh.AddVertexExtraData(General::GetFactoryTypeId<Record>(), nullptr)) return;
        Remove();
        throw std::bad_alloc();
    }
    ~VertexRecords() { Remove(); }
    VertexRecords(const VertexRecords&) = delete;
    VertexRecords& operator=(const VertexRecords&) = delete;

private:
    void Remove() {
        for (MeshVertex* const v : m_Mesh.GetVertices())
            v->ExtraData.DeleteExtraData(General::GetFactoryTypeId<Record>());
    }

    Mesh& m_Mesh;
};

ExitCode Check(const Remesh::Input& iParam, const Mesh& mesh) {
    if (!(iParam.TargetEdgeLength >= 0.0)) return ExitCode::InvalidTargetEdgeLength;
    if (!(iParam.MinEdgeLength >= 0.0)) return ExitCode::InvalidMinEdgeLength;
    if (!(iParam.MaxEdgeLength >= 0.0)) return ExitCode::InvalidMaxEdgeLength;
    if (iParam.MinEdgeLength > iParam.MaxEdgeLength) return ExitCode::MinAboveMaxEdgeLength;
    if (!(iParam.Tolerance > 0.0)) return ExitCode::InvalidTolerance;
    if (!(iParam.SharpEdgeAngle > 0.0)) return ExitCode::InvalidSharpEdgeAngle;
    // Flat regions would want the length 0, and be split without end.
    if (iParam.Adaptive && iParam.MaxEdgeLength == 0.0) return ExitCode::InvalidMaxEdgeLength;
    return mesh.IsEmpty() ? ExitCode::EmptyMesh : ExitCode::Success;
}

// The side of an equilateral triangle whose corners lie on a sphere of that curvature, and whose centre lies the
// tolerance below it.
double WantedLength(double curvature, const Remesh::Input& iParam) {
    if (curvature <= Math::Utility::EPSIL_DBLE) return iParam.MaxEdgeLength;
    const double radius = 1.0 / curvature, e = iParam.Tolerance;
    const double length = radius > e ? std::sqrt(6.0 * e * radius - 3.0 * e * e) : e * std::numbers::sqrt3;
    return std::clamp(length, iParam.MinEdgeLength, iParam.MaxEdgeLength);
}

double WantedLength(const Remesh::Input& iParam, const Mesh& mesh) {  // when it isn't adaptive
    return iParam.TargetEdgeLength > 0.0 ? iParam.TargetEdgeLength : mesh.ComputeAverageEdgeLength(true);
}

// How much stays of the mesh as it came, around each vertex.
struct Hold {
    enum : std::uint8_t {
        Nothing,
        Surface,    // bends stay, and flat faces and round ones of needles get new triangles
        Edges,      // all are only split: so triangles that crossed others from the beginning don't come to cross more
        Triangles,  // none is split
    };
};

using VertexPairs = std::vector<std::array<std::uint32_t, 2>>;  // by their indices, sorted

struct Kept {
    std::vector<std::uint8_t> Holds = {};  // for each vertex a Hold, or more; empty: all are free
    const VertexPairs& Bends;              // flat edges where a texture or colours bend: they stay like other bends
    SharpLines Lines = {};                 // these bends
    std::optional<double> Reach = {};      // how far the surface may move
};

// Marks the vertices around which the surface keeps its shape, so that shorter edges wouldn't bring it nearer to that.
std::vector<bool> FindKeptSurface(const Mesh& mesh, const Kept& kept) {
    std::vector<bool> isKept(mesh.GetVertexCount(), !kept.Holds.empty());
    if (kept.Holds.empty()) return isKept;
    for (const Triangle* const t : mesh.GetTriangles()) {
        const auto isFree = [&](const MeshVertex* v) { return kept.Holds[v->TableIndex] < Hold::Surface; };
        if (std::ranges::any_of(t->Vertex, isFree))
            for (const MeshVertex* const v : t->Vertex) isKept[v->TableIndex] = false;
    }
    return isKept;
}

double LongestEdgeOf(const Triangle& t) {
    double longest = 0.0;
    for (int k = 0; k < 3; ++k)
        longest = std::max(longest, (t.Corner(Data::Primitive::NextCorner(k)) - t.Corner(k)).Length());
    return longest;
}
double WidthOf(const Triangle& t) {
    const double longest = LongestEdgeOf(t);
    return longest > 0.0 ? t.GetNormal(0).Length() / longest : 0.0;
}

constexpr double Narrow = 0.1;  // the width, over the length that is wanted

// Whether a triangle is far narrower than edges are to be long.
bool IsNeedle(const Triangle& t, double length) { return WidthOf(t) < Narrow * length; }

// The same, or it is only somewhat narrower than that, but far longer than wide.
bool IsSlender(const Triangle& t, double length) {
    const double width = WidthOf(t);
    return width < length && width < Narrow * std::max(length, LongestEdgeOf(t));
}

// The length of edges on a round face that two slender triangles follow, as of a drum, if even triangles hardly leave
// it.
std::optional<double> FindLengthOnRoundFace(const Triangle& t, const Triangle& neighbor, const Remesh::Input& iParam,
                                            double length) {
    constexpr double MostSunk = 0.04;  // of the length: a circle gets 20 edges or more
    if (!IsSlender(t, length) || !IsSlender(neighbor, length)) return {};
    const double bend = std::acos(std::clamp(Dot(t.GetNormal(1), neighbor.GetNormal(1)), -1.0, 1.0));
    const double curvature = 2.0 * bend / (WidthOf(t) + WidthOf(neighbor));
    if (iParam.Adaptive) {
        // Where edges would have to be shorter, those bends that stay beside would be cut into more needles.
        constexpr double Shortest = 0.5;  // of the length
        const double suitable = WantedLength(curvature, iParam);
        if (!(suitable > Shortest * length)) return {};
        length = suitable;
    }
    const double sunk = curvature * length * length / 8.0;
    if (!(sunk < (iParam.Adaptive ? iParam.Tolerance : MostSunk * length))) return {};
    return length;
}

// Of the mesh as it came, with which each try begins. Empty before they are first asked for.
struct Findings {
    std::optional<Collection::TableClusterOf<float>> Curvatures = {};  // of the vertices, by their indices
    std::optional<std::vector<bool>> TangledVertices = {};
};

void EstimateCurvatures(Mesh& mesh, Findings& findings, Thermometer* gauge) {
    Collection::TableClusterOf<float> curvatures(mesh.GetVertexCount());
    const int result = Data::Surface::CurvatureGetMaxAbs(
        mesh.Convert(), &curvatures, Data::Surface::CurvatureSmoothing::None, nullptr, nullptr, nullptr, gauge);
    ThrowIfStopped(gauge);
    if (result != Data::Surface::CurvatureResult::Done)
        throw std::runtime_error("The curvatures of the mesh can't be estimated");
    findings.Curvatures = std::move(curvatures);
}

void ComputeSizing(Mesh& mesh, const Remesh::Input& iParam, const Kept& kept, Findings& findings, Thermometer* gauge) {
    if (!findings.Curvatures) EstimateCurvatures(mesh, findings, gauge);
    assert(findings.Curvatures->size() == mesh.GetVertexCount());
    const std::vector<bool> isKept = FindKeptSurface(mesh, kept);
    ParallelForEach(Multithread::Indices<std::uint32_t>(0, mesh.GetVertexCount()), [&](std::uint32_t i) {
        const double curvature = isKept[i] ? 0.0 : std::abs(double((*findings.Curvatures)[i]));
        SizingOf(&mesh.GetVertex(i)) = WantedLength(curvature, iParam);
    });
    for (const Triangle* const t : mesh.GetTriangles()) {
        for (int k = 0; k < 3; ++k) {
            MeshVertex *const a = t->Vertex[k], *const b = t->Vertex[Data::Primitive::NextCorner(k)];
            if (!t->Neighbor[k] || !isKept[a->TableIndex] || !isKept[b->TableIndex]) continue;
            if (const auto length = FindLengthOnRoundFace(*t, *t->Neighbor[k], iParam, iParam.MaxEdgeLength))
                for (MeshVertex* const v : {a, b}) SizingOf(v) = std::min(SizingOf(v), *length);
        }
    }
}

// Marks vertices by their indices where the surface runs through itself right beside itself, as noisy scans do. Bodies
// that reach into each other are left out: their triangles have no vertices in common, nor side by side.
std::vector<bool> FindTangledVertices(Mesh& mesh, Thermometer* gauge) {
    std::vector<bool> isTangled(mesh.GetVertexCount());
    const auto isBeside = [](const Triangle& t, const Triangle& other) {
        bool isFound = false;
        for (const MeshVertex* const v : t.Vertex)
            WalkFan(&t, v, [&](const Triangle& each, int) {
                for (const MeshVertex* const w : each.Vertex) isFound |= other.FindVertexIndex(w) >= 0;
                return isFound;
            });
        return isFound;
    };
    for (const auto& [first, second] : MeshHealing::Details::FindCrossingPairs(mesh.Convert(), gauge)) {
        const Triangle &a = mesh.GetTriangle(first), &b = mesh.GetTriangle(second);
        if (!isBeside(a, b)) continue;
        for (const Triangle* const t : {&a, &b})
            for (const MeshVertex* const v : t->Vertex) isTangled[v->TableIndex] = true;
    }
    return isTangled;
}

bool IsFlat(const Triangle& t, const Triangle& neighbor) {
    constexpr double FlatAngle = 0.1;  // degrees: rounded coordinates bend flat faces by less
    static const double s_FlatCosine = std::cos(FlatAngle * Degree);
    return Dot(t.GetNormal(1), neighbor.GetNormal(1)) > s_FlatCosine;
}

std::array<std::uint32_t, 2> PairOf(const MeshVertex* a, const MeshVertex* b) {
    return {std::min(a->TableIndex, b->TableIndex), std::max(a->TableIndex, b->TableIndex)};
}

// Whether a texture or colours bend at the edge between two triangles, so that other triangles would distort them.
bool BendsPicture(const Triangle& t, int edge, const Data::Surface::VertexColors& colors) {
    constexpr double Slightly = 0.02;  // of an edge in the image, or of the range of colours
    const Triangle& n = *t.Neighbor[edge];
    const auto tip = std::ranges::find_if(n.Vertex, [&t](const MeshVertex* v) { return t.FindVertexIndex(v) < 0; }) -
                     std::begin(n.Vertex);
    if (tip == 3) return false;  // both have the same corners
    const std::array<double, 3> weights = Data::Surface::WeightsAt(t, n.Corner(int(tip)));
    if (!colors.IsEmpty()) {
        auto difference = colors.Of(n.Vertex[tip]->Colour);
        for (std::size_t k = 0; k < 3; ++k)
            for (std::size_t part = 0; part < difference.size(); ++part)
                difference[part] -= float(weights[k]) * colors.Of(t.Vertex[k]->Colour)[part];
        if (std::ranges::any_of(difference, [](float part) { return std::abs(part) > Slightly; })) return true;
    }
    const auto* const here = Data::Surface::TextureCoordinatesOf(t);
    const auto* const there = Data::Surface::TextureCoordinatesOf(n);
    if (!here || !there) return false;
    auto shift = there->GetCoords(std::uint16_t(tip)) - here->GetCoords(0);
    for (std::uint16_t k = 1; k < 3; ++k) shift = shift - weights[k] * (here->GetCoords(k) - here->GetCoords(0));
    return shift.Length() > Slightly * (here->GetCoords(1) - here->GetCoords(0)).Length();
}

// The edges in flat faces where that is so.
VertexPairs FindBendsOfPicture(const Mesh& handle) {
    const GPolyhedron& mesh = handle.Convert();
    if (!Data::Surface::HasCarriedData(mesh)) return {};
    const Data::Surface::VertexColors colors(mesh);
    std::vector<std::uint8_t> bends(mesh.Triangles.size());  // a bit for each edge
    ParallelForEach(MakeBlockedRange(mesh.Triangles), [&](const Triangle* t) {
        for (int k = 0; k < 3; ++k) {
            const Triangle* const n = t->Neighbor[k];
            if (n && n->TableIndex > t->TableIndex && IsFlat(*t, *n) && BendsPicture(*t, k, colors))
                bends[t->TableIndex] |= std::uint8_t(1 << k);
        }
    });
    VertexPairs found;
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3 && bends[t->TableIndex]; ++k)
            if (bends[t->TableIndex] & 1 << k)
                found.push_back(PairOf(t->Vertex[k], t->Vertex[Data::Primitive::NextCorner(k)]));
    std::ranges::sort(found);
    return found;
}

void LinkSharpEdges(Mesh& mesh, const Remesh::Input& iParam, double length, const Kept& kept, Findings& findings,
                    Thermometer* gauge) {
    assert(kept.Holds.empty() || kept.Holds.size() == mesh.GetVertexCount());
    const bool keepsSeams = Data::Surface::HasSeams(mesh.Convert());
    const double cosine = std::cos(iParam.SharpEdgeAngle * Degree);
    const auto holdOf = [&](const MeshVertex* v) {
        return kept.Holds.empty() ? std::uint8_t(Hold::Nothing) : kept.Holds[v->TableIndex];
    };
    for (MeshVertex* const v : mesh.GetVertices())
        if (holdOf(v) >= Hold::Triangles) SharpLinksOf(v).insert(v);
    // Where all edges stay, splits would only make more needles of one.
    for (const Triangle* const t : mesh.GetTriangles())
        if (std::ranges::all_of(t->Vertex, [&](const MeshVertex* v) { return holdOf(v) >= Hold::Edges; }) &&
            IsNeedle(*t, length))
            for (MeshVertex* const v : t->Vertex) SharpLinksOf(v).insert(v);
    const bool hasSharp = cosine > -1.0;  // at 180 degrees no edge is sharp, so there is nothing to leave out
    if (hasSharp && !findings.TangledVertices) findings.TangledVertices = FindTangledVertices(mesh, gauge);
    const auto isTangled = [&](const MeshVertex* v) { return (*findings.TangledVertices)[v->TableIndex]; };
    for (Triangle* const t : mesh.GetTriangles()) {
        const GVector3 normal = t->GetNormal(1);
        for (int k = 0; k < 3; ++k) {
            const Triangle* const n = t->Neighbor[k];
            if (!n || n->TableIndex < t->TableIndex) continue;
            MeshVertex *const a = t->Vertex[k], *const b = t->Vertex[Data::Primitive::NextCorner(k)];
            const double bend = Dot(normal, n->GetNormal(1));
            const bool isSharp = hasSharp && bend < cosine && !isTangled(a) && !isTangled(b);
            const std::uint8_t hold = std::min(holdOf(a), holdOf(b));
            const auto isBent = [&] {
                return (!IsFlat(*t, *n) && !FindLengthOnRoundFace(*t, *n, iParam, length)) ||
                       std::ranges::binary_search(kept.Bends, PairOf(a, b));
            };
            const bool isHeld = hold >= Hold::Edges || (hold >= Hold::Surface && isBent());
            if (!isSharp && !isHeld && !(keepsSeams && Data::Surface::IsSeam(*t, k))) continue;
            SharpLinksOf(a).insert(b);
            SharpLinksOf(b).insert(a);
        }
    }
}

// Whether many edges are still far longer than wanted, after all of them have been halved.
bool IsCoarse(const Mesh& mesh, const EdgeLengthInput& splits) {
    constexpr double FarLonger = 2.0, Many = 0.1;  // than wanted; of the edges
    std::size_t count = 0, longCount = 0;
    for (const Triangle* const t : mesh.GetTriangles()) {
        if (splits.UseSelection && !t->IsSelected()) continue;
        for (int k = 0; k < 3; ++k) {
            MeshVertex *const a = t->Vertex[k], *const b = t->Vertex[Data::Primitive::NextCorner(k)];
            if (!t->Neighbor[k] || (splits.UseSharpEdges && IsBetweenStaying(a, b))) continue;
            ++count;
            const double limit = FarLonger * FarLonger * SquaredLimit(splits, a, b, SplitAbove);
            longCount += (b->Position - a->Position).SquareLength() > limit;
        }
    }
    return double(longCount) > Many * double(count);
}

EdgeLengthInput LimitedTo(double limit, const Remesh::Input& iParam, Thermometer* gauge) {
    return {iParam.Adaptive ? 0.0 : limit * limit,
            iParam.RemeshOnFreeEdges,
            iParam.UseSelection,
            iParam.PreserveSharpEdges,
            iParam.Adaptive,
            gauge};
}

// Whether nearly all triangles are too long and too narrow for the lengths that their corners want.
bool IsOfNeedles(const Mesh& mesh, const Remesh::Input& iParam) {
    constexpr double NearlyAll = 0.8;  // of the triangles
    const EdgeLengthInput adaptive = LimitedTo(0.0, iParam, nullptr);
    std::size_t count = 0, needleCount = 0;
    for (const Triangle* const t : mesh.GetTriangles()) {
        if (iParam.UseSelection && !t->IsSelected()) continue;
        bool isLong = false, isNarrow = false;
        for (int k = 0; k < 3; ++k) {
            MeshVertex *const a = t->Vertex[k], *const b = t->Vertex[Data::Primitive::NextCorner(k)];
            const double square = (b->Position - a->Position).SquareLength();
            isLong |= square > SquaredLimit(adaptive, a, b, SplitAbove);
            isNarrow |= square < SquaredLimit(adaptive, a, b, CollapseBelow);
        }
        ++count;
        needleCount += isLong && isNarrow;
    }
    return double(needleCount) > NearlyAll * double(count);
}

// Gives the number of edges that were split, or nothing when an operator fails. A mesh of slivers loses most of them at
// once, and only long edges are left. Relaxation would carry vertices around the rims of the surface there: so it
// waits, if the mesh has fewer triangles than told.
std::optional<std::uint32_t> Iterate(Mesh& mesh, const Remesh::Input& iParam, double length,
                                     const std::optional<Mesh>& reference, const SharpLines& lines,
                                     std::uint32_t waitBelow, Thermometer* gauge) {
    ProgressStages stages(gauge, {3, 2, 1, 4});
    const auto succeeds = [gauge](auto code) {
        ThrowIfStopped(gauge);  // that is no failure
        return code == decltype(code)::Success;
    };
    Remesh::InOut inOut{mesh};
    const EdgeLengthInput splits = LimitedTo(length * SplitAbove, iParam, stages.Next());
    const std::uint32_t vertexCount = mesh.GetVertexCount();
    if (!succeeds(RemeshSplitEdge::Compute(splits, inOut))) return {};
    const std::uint32_t splitCount = mesh.GetVertexCount() - vertexCount;
    CollapseShortEdges(LimitedTo(length * CollapseBelow, iParam, stages.Next()), lines, mesh);
    if (!succeeds(RemeshFlipEdge::Compute({iParam.UseSelection, iParam.PreserveSharpEdges, stages.Next()}, inOut)))
        return {};
    if (mesh.GetTriangleCount() < waitBelow && IsCoarse(mesh, splits)) return splitCount;
    // The sizing of a vertex is that of its place, and stays there.
    const ScopeBase sizing = iParam.Adaptive ? Data::Surface::KeepCarriedData(mesh.Convert()) : ScopeBase();
    const bool isDone =
        succeeds(RelocateWithoutNormals({iParam.UseSelection, iParam.PreserveSharpEdges, iParam.Adaptive, reference,
                                         RelaxationsPerIteration, /*AvoidCrossings=*/false, stages.Next()},
                                        mesh));
    return isDone ? std::optional(splitCount) : std::nullopt;
}

// The triangles, by their indices, that cross or lie on others, and didn't in the original.
std::vector<std::uint32_t> FindCrossing(const Mesh& original, const Mesh& mesh, Thermometer* gauge) {
    StopGauge onlyForStop(gauge);
    if (Data::Surface::Details::IsSurelyClear(mesh.Convert(), &onlyForStop)) return {};
    return Data::Surface::Details::HarmJudge(original.Convert(), 0.0).FindTwisted(mesh.Convert(), &onlyForStop);
}

// Whether the surface has moved too far in more than a few places.
bool IsFarOff(const Mesh& original, const Mesh& mesh, double reach, KnownHarm& harm, Thermometer* gauge) {
    constexpr std::size_t Few = 20;
    const Data::Surface::Details::HarmJudge judge(original.Convert(), reach);
    StopGauge onlyForStop(gauge);
    harm.Added = judge.FindAdded(mesh.Convert(), &onlyForStop);
    if (harm.Added.size() > Few) return true;
    harm.LostPlaces = judge.FindLostPlaces(mesh.Convert(), &onlyForStop);
    return harm.LostPlaces.size() > Few;
}

// The same of those near the given ones only, when nothing else has changed since these were found.
std::vector<std::uint32_t> FindCrossingNear(const std::vector<std::uint32_t>& triangles,
                                            const Data::Surface::Details::HarmJudge& judge, const Mesh& mesh) {
    const auto& all = mesh.Convert().Triangles;
    const auto boxOf = [&all](std::uint32_t i) {
        GBBox box;
        for (const MeshVertex* const v : all[i]->Vertex) box.Update(v->Position);
        return box;
    };
    const Data::Surface::Details::BoxTree tree(triangles, [&](std::uint32_t i) {
        const GBBox box = boxOf(i);
        return Data::Surface::Details::Widened(box, box.GetMaxDimension());
    });
    std::vector<unsigned> near;
    for (std::uint32_t i = 0; i < all.size(); ++i) {
        bool isNear = false;
        tree.ForEachMeeting(boxOf(i), [&](std::uint32_t) { isNear = true; });
        if (isNear) near.push_back(i);
    }
    const auto [part, code] = MeshToolbox::GetSubMesh::Compute({mesh, near, /*KeepTextures=*/false});
    if (code != MeshToolbox::GetSubMesh::ExitCode::Success) throw std::runtime_error("The triangles can't be copied");
    std::vector<std::uint32_t> crossing = judge.FindTwisted(part.ExtractedMesh.Convert());
    for (std::uint32_t& t : crossing) t = near[t];
    return crossing;
}

// The triangles of a bend lie a little below its surface, and so come to cross a wall that is still closer. Finer ones
// don't, with their new vertices on the surface. Gives those that still cross.
std::vector<std::uint32_t> RefineWhereWallsCross(const Remesh::Input& iParam, const Mesh& original,
                                                 const Mesh& reference, std::vector<std::uint32_t> crossing, Mesh& mesh,
                                                 Thermometer* gauge) {
    constexpr int MostHalvings = 4;
    const Data::Surface::Details::HarmJudge judge(original.Convert(), 0.0);
    for (int i = 0; i < MostHalvings && !crossing.empty(); ++i) {
        ThrowIfStopped(gauge);
        std::vector<bool> isCrossing(mesh.GetTriangleCount());
        for (const std::uint32_t t : crossing) isCrossing[t] = true;
        const std::uint32_t first = mesh.GetVertexCount(), firstTriangle = mesh.GetTriangleCount();
        const EdgeLengthInput limits{.ProcessBorderEdges = iParam.RemeshOnFreeEdges,
                                     .UseSelection = iParam.UseSelection,
                                     .UseSharpEdges = iParam.PreserveSharpEdges};
        if (!SplitEdgesOf(isCrossing, limits, mesh) || mesh.GetVertexCount() == first) break;
        PutNewVerticesOnSurface(mesh, first, reference, iParam.PreserveSharpEdges);
        const std::size_t before = crossing.size();
        for (std::uint32_t t = firstTriangle; t < mesh.GetTriangleCount(); ++t) crossing.push_back(t);
        crossing = FindCrossingNear(crossing, judge, mesh);
        if (2 * crossing.size() > before) break;  // it isn't worth more triangles
    }
    return crossing;
}

// With more triangles that cross, they don't get finer.
std::size_t MostToRefine(const Mesh& mesh) { return 20 + mesh.GetTriangleCount() / 200; }

// The original is the mesh as it is now.
ExitCode PrepareAndIterate(const Remesh::Input& iParam, std::uint32_t iterations, const Kept& kept, Findings& findings,
                           const Mesh& original, KnownHarm& harm, Mesh& mesh) {
    const Data::Surface::MeshEdit edit(mesh.Convert());
    ProgressStages stages(iParam.ProgressBar, {0.1, 0.85, 0.05});
    Thermometer* const preparing = stages.Next();
    const double length = WantedLength(iParam, mesh);
    std::optional<Mesh> reference;
    if (iParam.IsProjectionNeeded) {
        reference = original;
        Data::Surface::Details::OptimStructWithProgress(reference->Convert(), preparing);
    }
    mesh.UpdateNormals();
    ThrowIfStopped(preparing);

    std::optional<VertexRecords<VertexSizingForAdaptiveRemeshing>> sizing;
    if (iParam.Adaptive) {
        sizing.emplace(mesh);
        ComputeSizing(mesh, iParam, kept, findings, preparing);
    }
    std::optional<VertexRecords<SharpEdgeDataForRemeshing>> sharpLinks;
    if (iParam.PreserveSharpEdges) {
        sharpLinks.emplace(mesh);
        StopGauge onlyForStop(preparing);
        LinkSharpEdges(mesh, iParam, iParam.Adaptive ? iParam.MaxEdgeLength : length, kept, findings, &onlyForStop);
    }

    Thermometer* const iterating = stages.Next();
    // Splits would first make two or three times as many of them, which then vanish. With one length for all, though,
    // sharp rims are judged less strictly, and more of them would be lost.
    if (iterations > 0 && iParam.Adaptive && IsOfNeedles(mesh, iParam)) {
        Thermometer collapsing(0.3, iterating);
        CollapseShortEdges(LimitedTo(0.0, iParam, &collapsing), kept.Lines, mesh);
        ThrowIfStopped(iterating);
    }
    bool hasLooked = !kept.Holds.empty();
    std::uint32_t lastCount = 0;
    std::vector<std::uint32_t> splitCounts;
    for (std::uint32_t i = 0; i < iterations; ++i) {
        // The first one makes most of the new triangles, or takes most of the old ones away.
        constexpr double WeightOfFirst = 3.0;
        const double share = i == 0 ? WeightOfFirst / (WeightOfFirst + iterations - 1.0) : 1.0 / (iterations - i);
        Thermometer iteration(share, ThermoShare::OfRest, iterating);
        const std::uint32_t waitBelow = i < iterations / 2 ? original.GetTriangleCount() : 0;
        const auto splitCount = Iterate(mesh, iParam, length, reference, kept.Lines, waitBelow, &iteration);
        if (!splitCount) {
            DebugTool::Dump().Mesh("Remesh_MeshWithBadTopology", mesh);
            return ExitCode::BadTopology;
        }
        const std::uint32_t count = mesh.GetTriangleCount(), formerCount = std::exchange(lastCount, count);
        // Between lines that stay, the same edges are split and collapse over and over in the end.
        constexpr double HardlyFewer = 0.9, AsMany = 1.01;  // splits than two iterations before, and triangles
        constexpr std::uint32_t Patient = 5;                // iterations
        splitCounts.push_back(*splitCount);
        if (iParam.PreserveSharpEdges && i >= Patient && count < AsMany * formerCount &&
            splitCounts[i] > HardlyFewer * splitCounts[i - 2])
            break;
        // Whether the rest is in vain, since all will be done again with more that stays, is looked up once, in the
        // first try. While edges are still long, some cross that won't in the end.
        constexpr double HardlyMore = 1.1;
        constexpr std::size_t FarTooMany = 2000;
        const bool isSettled = count < HardlyMore * formerCount && i + 1 >= 2 * iterations / 5;
        if (hasLooked || !isSettled || 2 * i > iterations) continue;
        hasLooked = true;
        harm.Twisted = FindCrossing(original, mesh, &iteration);
        if (harm.Twisted.size() > FarTooMany + MostToRefine(mesh) ||
            (kept.Reach && IsFarOff(original, mesh, *kept.Reach, harm, &iteration)))
            return ExitCode::Success;
        harm = {};
    }
    if (iterations == 0) return ExitCode::Success;
    Thermometer* const gauge = stages.Next();
    harm.Twisted = FindCrossing(original, mesh, gauge);
    if (harm.Twisted.empty() || harm.Twisted.size() > MostToRefine(mesh)) return ExitCode::Success;
    if (reference)
        harm.Twisted =
            RefineWhereWallsCross(iParam, original, *reference, std::exchange(harm.Twisted, {}), mesh, gauge);
    return ExitCode::Success;
}

// How far the surface may move, unless it keeps its shape. Only a caller holds it who gives a tolerance, or wants the
// sharp edges and the surface as they were.
std::optional<double> FindReach(const Remesh::Input& iParam, const Mesh& mesh) {
    if (!iParam.Adaptive) {
        // Round faces sink by a sixth, but a round rim, as of a blade, recedes by two lengths.
        constexpr double MostLengths = 0.5;
        if (!iParam.PreserveSharpEdges || !iParam.IsProjectionNeeded) return {};
        return MostLengths * WantedLength(iParam, mesh);
    }
    // So far from the surface lie triangles whose edges suit its curvature. Where they don't, as beside the long edges
    // of a machined part, they would cut far more off.
    constexpr double MostTolerances = 2.0, MostRounded = 0.6;
    return std::max(MostTolerances * iParam.Tolerance, MostRounded * iParam.MinEdgeLength);
}

// Whether a mesh that was to get far coarser has kept most of its triangles.
bool HasGivenUp(const Remesh::Input& iParam, const Mesh& original, const Mesh& mesh) {
    constexpr double FarShorter = 0.5, Most = 0.5;  // than wanted; of the triangles
    return !iParam.Adaptive && !iParam.UseSelection && mesh.GetTriangleCount() > Most * original.GetTriangleCount() &&
           mesh.ComputeAverageEdgeLength(true) < FarShorter * WantedLength(iParam, original);
}

}  // namespace

void SelectInnerVertices(Mesh& mesh) {
    mesh.SelectAllVertices();
    for (const Triangle* const t : mesh.GetTriangles())
        if (!t->IsSelected())
            for (MeshVertex* const v : t->Vertex) v->SetAttribSelect(0);
}

ExitCode RemeshRepeatedly(const Remesh::Input& iParam, std::uint32_t iterations, Mesh& mesh) {
    if (const ExitCode fault = Check(iParam, mesh); fault != ExitCode::Success) return fault;
    DebugTool::Dump().Mesh("Remesh_Mesh", mesh);
    if (Data::Surface::HasLinkRunningOneWay(mesh.Convert())) {  // files may have triangles turned over
        Mesh oriented{GPolyhedron(mesh.Convert(), /*withOptimStruct=*/false)};
        Data::Surface::GPolyhedron2::CheckInvertPolyTri(oriented.Convert());
        const ExitCode code = RemeshRepeatedly(iParam, iterations, oriented);
        if (code == ExitCode::Success)
            Data::Surface::Details::RestoreMesh(mesh.Convert(), std::move(oriented.Convert()));
        return code;
    }
    ExitCode code = ExitCode::Success;
    const auto remeshFirst = [&](Mesh& first) {
        Remesh::Input ofFirst = iParam;
        ofFirst.TargetEdgeLength = WantedLength(iParam, mesh);  // without the second copies, the mean is another
        code = RemeshRepeatedly(ofFirst, iterations, first);
        return code == ExitCode::Success;
    };
    if (!iParam.UseSelection && Data::Surface::Details::ChangePiecesAlike(mesh, remeshFirst)) return code;
    const VertexPairs bends = FindBendsOfPicture(mesh);
    // Vertices move far in the end, so it is taken over once from how the mesh was, and not after each iteration.
    const ScopeBase carried = Data::Surface::KeepCarriedData(mesh.Convert(), Data::Surface::DuringWork::SetAside);
    Mesh original = mesh.Clone();
    Remesh::Input input = iParam;
    ThrowIfStopped(iParam.ProgressBar);
    Findings findings;
    const std::optional<double> reach = FindReach(iParam, mesh);
    std::vector<std::uint8_t> harmCounts;  // each time, more is held there
    KnownHarm harm;
    const auto work = [&](const std::vector<bool>& stays, Thermometer* progress) {
        const bool isFirst = stays.empty();
        input.ProgressBar = progress;
        if (!iParam.PreserveSharpEdges && (!isFirst || Data::Surface::HasSeams(mesh.Convert()))) {
            input.PreserveSharpEdges = true;  // for the lines that are held: no edge is sharp
            input.SharpEdgeAngle = 180.0;
        }
        if (!isFirst && std::ranges::min(harmCounts) >= Hold::Triangles) {  // nothing is left to do
            code = ExitCode::BadTopology;
            return;
        }
        const bool keepsLines = iParam.PreserveSharpEdges || Data::Surface::HasSeams(mesh.Convert()) || !bends.empty();
        SharpLines lines{.GetCoarser = !keepsLines};
        if (iParam.Adaptive) lines.MostSag = iParam.Tolerance;
        const Kept kept{harmCounts, bends, lines, isFirst ? reach : std::nullopt};
        code = PrepareAndIterate(input, iterations, kept, findings, original, harm, mesh);
    };
    const MeshHealing::Details::RedoRules rules{.Reach = reach.value_or(0.0),
                                                .IsHeldToReach = reach.has_value(),
                                                .KeepsSurface = reach.has_value(),
                                                .IsHeldOnce = true,
                                                .KeepsVolume = true,
                                                .PutsBack = true,
                                                .HarmCounts = &harmCounts,
                                                .Known = &harm,
                                                .ProgressBar = iParam.ProgressBar,
                                                .FurtherRounds = 0.33};
    if (!MeshHealing::Details::RedoWithoutHarm(mesh, rules, work))
        code = ExitCode::BadTopology;
    else if (!harmCounts.empty() && HasGivenUp(iParam, original, mesh)) {
        Data::Surface::Details::RestoreMesh(mesh.Convert(), original.Convert());
        code = ExitCode::BadTopology;
    } else if (iterations > 0)
        mesh.UpdateNormals();
    if (code == ExitCode::Success && iParam.UseSelection && iterations > 0) SelectInnerVertices(mesh);
    DebugTool::Dump().Mesh("Remesh_Mesh", mesh);
    return code;
}

}  // namespace RemeshInternal

Remesh::ExitCode Remesh::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, RemeshInternal::RemeshRepeatedly, iParam, iParam.Iterations,
                        ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation

// The lines are laid on the mesh. Each step of such a line lies in one triangle, so splitting the triangles makes it a
// chain of edges, and the surface stays as it was.
//
// Beside a crease, the points of a smooth ring may have their closest points out of turn: then it crosses itself, or
// runs back over its own way. Each loop would make one more piece. So a ring is reduced to its longest loop, which
// parts a surface in two or not at all. Through a thin wall, the closest points jump from one side to the other. That
// gap is closed along edges, and of the regions that this makes the two largest count.
#include <algorithm>
#include <cassert>
#include <optional>
#include <unordered_map>

#include "kyl/algo/projection/ProjectMultilineOnMesh.h"
#include "kyl/algo/reconstruction/constraint/InsertMultilineInMesh.h"
#include "kyl/algo/toolbox/multiline/AutoIntersections.h"
#include "kyl/data/extradata/ProjectionLocationExtraData.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MultilineExt.h"
#include "kyl/data/primitive/LineVertex.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/insertion/ContourEdges_internal.h"
#include "kyl/data/surface/insertion/ContourTrace_internal.h"
#include "kyl/data/surface/insertion/SegmentCut_internal.h"
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Algo::TriangleToolbox::InTriangleLocation;
using Algo::TriangleToolbox::LocationType;
using Details::ContourTrace;
using ExtraData::ProjectionLocationExtraData;
using Math::Utility::s_AbsoluteAccuracy;
using Walk = std::vector<MeshVertex*>;

namespace {

// ---- Lines become chains of edges

std::vector<Multiline> LayOn(const Mesh& mesh, const Line::GMultiLine& line) {
    using Algo::Projection::ProjectMultilineOnMesh;
    using namespace Algo::MultilineToolbox;
    auto [onMesh, code] = ProjectMultilineOnMesh::Compute({.Mesh = mesh,
                                                           .MultilineToProject = Multiline(Line::GMultiLine(line)),
                                                           .UseAlongDirection = true,
                                                           .FillHoles = true});
    if (code != ProjectMultilineOnMesh::ExitCode::Success) return {};
    for (Multiline& laid : onMesh.ProjectedMultilines) {
        if (!laid.IsClosed()) continue;
        Multiline simple;
        RepairAutoIntersections(laid, simple, 0.5 * laid.GetLength(), s_AbsoluteAccuracy,
                                RepairAutoIntersectionPolicy::SmallestLoopFirst);
        laid = simple;
    }
    return std::move(onMesh.ProjectedMultilines);
}

// Moves a point that is on an edge or a vertex, within the accuracy, exactly there.
InTriangleLocation Locate(const Mesh& mesh, GPointDouble& p) {
    Triangle* const t = Algo::Projection::ProjectPointOnMesh::Compute({mesh, p}).Output.ProjectionTriangle;
    if (!t) return {};
    if (const int corner = t->FindVertexIndexAt(p); corner >= 0) {
        p = t->Corner(corner);
        return {t, LocationType::OnVertex, std::uint8_t(corner)};
    }
    InTriangleLocation location{t, LocationType::Inside};
    GPointDouble place = p;
    double least = Math::Utility::s_AbsoluteAccuracySquare;
    for (std::uint8_t k = 0; k < 3; ++k) {
        const GVector3 side = t->Corner(Primitive::NextCorner(k)) - t->Corner(k);
        const GPointDouble foot = t->Corner(k) + side * (Dot(p - t->Corner(k), side) / side.SquareLength());
        const double square = (foot - p).SquareLength();
        if (!(square < least)) continue;
        least = square;
        place = foot;
        location = {t, LocationType::OnEdge, k};
    }
    p = place;
    return location;
}

}  // namespace

Walk Details::InsertLaidLine(Mesh& mesh, const Multiline& laid) {
    using Algo::Reconstruction::InsertMultilineInMesh;
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    Line::MultilineExt line(laid);
    for (unsigned i = 0; i < line.GetPointCount(); ++i) {
        Primitive::LineVertex& v = line.GetVertex(i);
        const InTriangleLocation location = Locate(mesh, v.Position);
        v.ExtraData.AddExtraData(*new ProjectionLocationExtraData(location));
    }
    if (IsOctreeSoonerMadeAnew(CoreOf(mesh), line.GetPointCount()))
        mesh.DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Wait);  // the next one who needs it does so
    if (InsertMultilineInMesh::Compute({.SkipUnlocatedPoints = true}, {line, mesh}) !=
        InsertMultilineInMesh::ExitCode::Success)
        return {};

    Walk stops;
    const int typeId = General::GetFactoryTypeId<ProjectionLocationExtraData>();
    for (unsigned i = 0; i < line.GetPointCount(); ++i) {
        const auto* const record = line.GetVertex(i).ExtraData.GetExtraData(typeId);
        assert(record);  // the insertion keeps them, and gives one to each vertex that it adds
        const auto& [t, type, corner] = static_cast<const ProjectionLocationExtraData*>(record)->Location;
        if (type == LocationType::OnVertex) stops.push_back(t->Vertex[corner]);
    }
    return stops;
}

namespace {

// The next vertex on the straight chain of edges between two vertices; null when there is none.
MeshVertex* NextTowards(const MeshVertex& at, const MeshVertex& goal) {
    const GVector3 way = goal.Position - at.Position;
    MeshVertex* next = nullptr;
    double least = way.Length();
    for (MeshVertex* const w : Details::GetVertexStar(&at).Ring) {
        if (w == &goal) return w;
        const GVector3 step = w->Position - at.Position;
        const bool isOnWay = Cross(step, way).Length() < s_AbsoluteAccuracy * way.Length() && Dot(step, way) > 0.0 &&
                             (goal.Position - w->Position).SquareLength() < way.SquareLength();
        if (isOnWay && step.Length() < least) least = step.Length(), next = w;
    }
    return next;
}

// With the vertices that other lines have put between the stops.
Walk WithAllVertices(const Walk& stops) {
    Walk walk;
    for (std::size_t i = 0; i < stops.size(); ++i) {
        for (MeshVertex* at = i > 0 ? NextTowards(*stops[i - 1], *stops[i]) : nullptr; at && at != stops[i];
             at = NextTowards(*at, *stops[i]))
            walk.push_back(at);
        if (walk.empty() || walk.back() != stops[i]) walk.push_back(stops[i]);
    }
    return walk;
}

// Of a walk that ends where it began: its longest loop, which meets no vertex twice.
Walk WithoutLoops(const Walk& ring) {
    assert(!ring.empty() && ring.front() == ring.back());
    const auto distance = [](const MeshVertex* a, const MeshVertex* b) { return (b->Position - a->Position).Length(); };
    double whole = 0.0, length = 0.0;
    for (std::size_t i = 1; i < ring.size(); ++i) whole += distance(ring[i - 1], ring[i]);

    Walk simple;
    std::vector<double> lengths;  // up to each vertex
    std::unordered_map<const MeshVertex*, std::size_t> places;
    for (MeshVertex* const v : ring) {
        if (!simple.empty()) length += distance(simple.back(), v);
        const auto [known, isNew] = places.try_emplace(v, simple.size());
        if (isNew) {
            simple.push_back(v);
            lengths.push_back(length);
            continue;
        }
        const std::size_t start = known->second;
        const double loop = length - lengths[start];
        if (2.0 * loop >= whole) {
            simple.erase(simple.begin(), simple.begin() + std::ptrdiff_t(start));
            simple.push_back(v);
            break;
        }
        for (; simple.size() > start + 1; simple.pop_back(), lengths.pop_back()) places.erase(simple.back());
        whole -= loop;
        length -= loop;
    }
    return simple;
}

ContourTrace TraceOf(const Walk& stops) {
    Walk walk = WithAllVertices(stops);
    ContourTrace trace;
    trace.IsClosed = walk.size() > 2 && walk.front() == walk.back();
    if (trace.IsClosed) walk = WithoutLoops(walk);
    for (std::size_t i = 1; i < walk.size(); ++i)
        if (Details::FindTriangleWithEdge(walk[i - 1], walk[i]) || Details::FindTriangleWithEdge(walk[i], walk[i - 1]))
            trace.Edges.emplace_back(walk[i - 1], walk[i]);
    return trace;
}

// ---- Gaps

// Closes the gaps of a ring in such a way that it parts the mesh in two.
void CloseGaps(Mesh& mesh, ContourTrace& trace) {
    Details::MarkExactly(mesh, {trace});
    std::vector<std::pair<double, std::vector<Triangle*>>> regions;
    std::vector<bool> isReached;
    for (Triangle* const t : mesh.Convert().Triangles) {
        std::vector<Triangle*> region = FloodTriangles(
            t, [](const Triangle& from, int k) { return !from.GetAttribEdge(k); }, isReached);
        double area = 0.0;
        for (const Triangle* const each : region) area += each->GetArea();
        if (!region.empty()) regions.emplace_back(area, std::move(region));
    }
    if (regions.size() < 2) return;
    std::ranges::partial_sort(regions, regions.begin() + 2, std::greater(),
                              [](const auto& each) { return each.first; });

    // What the second one encloses joins it.
    std::vector<bool> isOnSide(mesh.GetTriangleCount());
    for (const Triangle* const t : regions[1].second) isOnSide[t->TableIndex] = true;
    trace.Edges.clear();
    std::vector<bool> isOutside = isOnSide;
    for (const Triangle* const t : FloodTriangles(regions[0].second.front(), AcrossAnyEdge, isOutside)) {
        for (int k = 0; k < 3; ++k)
            if (t->Neighbor[k] && isOnSide[t->Neighbor[k]->TableIndex])
                trace.Edges.emplace_back(t->Vertex[k], t->Vertex[Primitive::NextCorner(k)]);
    }
}

void Enlarge(GPolyhedron& mesh, double factor) {
    if (factor == 1.0) return;
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    for (MeshVertex* const v : mesh.Vertices) v->Position *= factor;
}

// The regions between the lines, the largest first.
std::vector<std::unique_ptr<GPolyhedron>> CutAlong(const GPolyhedron& source,
                                                   const Collection::TableSimpleOf<const Line::GMultiLine>& lines,
                                                   Thermometer* progress) {
    Mesh mesh(std::make_unique<GPolyhedron>(source));
    const double enlargement = Details::EnlargementOf(source);
    Enlarge(mesh.Convert(), enlargement);
    GPolyhedron2::CheckInvertPolyTri(mesh.Convert());  // files may have triangles turned over
    for (Triangle* const t : mesh.Convert().Triangles) t->Flags = Triangle::SelectedFlag;

    General::ThermProgress steps(progress, double(lines.size()));
    std::vector<Walk> walks;
    for (const Line::GMultiLine* const line : lines) {
        Line::GMultiLine enlarged(*line);
        for (unsigned i = 0; i < enlarged.GetPointCount(); ++i) enlarged.GetPoint(i) *= enlargement;
        for (const Multiline& laid : LayOn(mesh, enlarged)) walks.push_back(Details::InsertLaidLine(mesh, laid));
        steps.Progress(1.0, ProgressMode::Increment);
    }
    std::vector<ContourTrace> traces;
    for (const Walk& walk : walks) {
        ContourTrace& trace = traces.emplace_back(TraceOf(walk));
        if (trace.IsClosed && Details::HasLooseEnd(trace)) CloseGaps(mesh, trace);
    }
    Details::MarkExactly(mesh, traces);

    mesh.DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    Enlarge(mesh.Convert(), 1.0 / enlargement);
    mesh.Convert().MarkContourTriangles_Private(GPolyhedron::ZoneMarking::Number);
    auto whole = std::make_unique<GPolyhedron>();
    GPolyhedron::Swap(*whole, mesh.Convert());
    return GPolyhedron::DivideZones(std::move(whole), /*deleteUnmarked=*/false);
}

}  // namespace

int GPolyhedron::Divide_Private(Collection::TableSimpleOf<GPolyhedron>& pieces,
                                const Collection::TableSimpleOf<const Line::GMultiLine>& lines, Thermometer* progress,
                                const MeshVertex* seed, bool keepSeedPiece) const {
    if (lines.empty() || GetNumberOfPieces(false) != 1) return DivideUnfitInput;
    std::vector<std::unique_ptr<GPolyhedron>> zones = CutAlong(*this, lines, progress);
    if (zones.size() != lines.size() + std::size_t(1)) return DivideFailed;

    const bool hasSeed = seed && Vertices.IsPresent(seed);
    if (hasSeed) {
        const auto seeded = std::ranges::find_if(zones, [seed](const auto& zone) {
            return std::ranges::any_of(zone->Vertices, [seed](const MeshVertex* v) { return *v == *seed; });
        });
        if (seeded == zones.end()) return DivideFailed;
        if (keepSeedPiece) {
            pieces.Add(seeded->release());
            return Divided;
        }
        zones.erase(seeded);
    }
    pieces.Clear();
    for (auto& zone : zones) pieces.Add(zone.release());
    return seed && !hasSeed ? DividedWithoutSeed : Divided;
}

}  // namespace kyl::Data::Surface

// Clouds and meshes are unrolled by one map: cylindrical coordinates around a polyline.
//
// The angle is known only up to a whole turn. For a point of a cloud it is the one between -pi and pi. In a mesh, the
// two copies of a vertex of the cut are one place, and must go to opposite edges of the image. So the angles spread
// from the side opposite the seam, along the edges, and each vertex takes the turn that is nearest to its neighbour's
// (phase unwrapping). The smallest angles go first: where the mesh isn't cut, the two sides meet at the seam.
#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <queue>
#include <tuple>

#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/algo/parametrization/unroll/Unroll_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/data/surface/repair/RemoveDuplicatedVertex.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/texture/KylTextureStatic.h"

namespace AlgoUnroll {

using namespace kyl;
using namespace kyl::Multithread;
using std::numbers::pi;

namespace {

struct Cylindrical {
    double Abscissa, Angle, Distance;

    GPointDouble Image(double radius, bool keepDeviation) const {
        return {Abscissa, Angle * radius, keepDeviation ? Distance - radius : 0.0};
    }
};

class CylindricalMap {
public:
    // The angle is 0 in the reference direction.
    CylindricalMap(const GMultiLine& axis, const GVector3& reference)
        : m_Axis(Multiline(GMultiLine(axis))), m_Reference(reference) {
        m_Abscissas.push_back(0.0);
        for (std::uint32_t i = 1; i < axis.GetPointCount(); ++i)
            m_Abscissas.push_back(m_Abscissas.back() + (axis.GetPoint(i) - axis.GetPoint(i - 1)).Length());
    }

    Cylindrical operator()(const GPointDouble& p) const {
        const std::optional<AxisFoot> foot = FindFoot(m_Axis, p);
        if (!foot) return {NAN, NAN, NAN};
        const GVector3 way = p - foot->Point, sideways = Cross(m_Reference, foot->Along).Normalized();
        const double aside = Dot(way, sideways), up = Dot(way, Cross(foot->Along, sideways).Normalized());
        const double angle = aside == 0.0 && up == 0.0 ? pi / 2 : std::atan2(aside, up);
        return {m_Abscissas[foot->Segment] + (foot->Point - m_Axis.GetLine()[foot->Segment]).Length(), angle,
                way.Length()};
    }

private:
    const AxisSearch m_Axis;
    GVector3 m_Reference;
    std::vector<double> m_Abscissas;  // of the points of the axis
};

// No angle can be told around an axis that runs along the seam direction from end to end.
bool CanUnrollAround(const GMultiLine& axis, const GVector3& seamDirection) {
    constexpr double SmallestSine = 1e-9;  // below, the angle around the axis would be rounding
    const double length = axis.GetLength(), product = length * seamDirection.Length();
    if (!(product > 0.0) || !std::isfinite(product)) return false;
    for (std::uint32_t i = 1; i < axis.GetPointCount(); ++i)
        if (Cross(axis.GetPoint(i) - axis.GetPoint(i - 1), seamDirection).Length() > SmallestSine * product)
            return true;
    return false;
}

}  // namespace

// ---- Clouds

GCloud* FlattenCylindricCloud(const GCloud* cloud, const GMultiLine* axis, double radius, const GVector3& seamDirection,
                              bool keepDeviation, Thermometer* progress) try {
    using namespace Algo::Analysis::Inspection_internal;
    DebugTool::Dump().Cloud("OriginalCloud", *cloud);
    if (!CanUnrollAround(*axis, seamDirection)) return nullptr;
    GMultiLine longAxis(*axis);
    Extend(longAxis, seamDirection, nullptr, cloud);

    const CylindricalMap map(longAxis, -seamDirection.Normalized());
    std::vector<GPointDouble> images(cloud->GetNumber());
    const auto unroll = [&](const InspectedPoint& point) {
        images[point.Index] = map(point.Position).Image(radius, keepDeviation);
        return Deviation();
    };
    MeasurePoints(*cloud, Order::AsStored, unroll, progress);

    auto flat = std::make_unique<GCloud>(*cloud);
    flat->ResetMatrix();
    MovePoints(*flat, images);
    DebugTool::Dump().Cloud("FlatCloud", *flat);
    return flat.release();
} catch (...) {
    HandleException();
    return nullptr;
}

// ---- Meshes

namespace {

// Only the half towards the seam is in doubt.
void UnwrapAngles(const GPolyhedron& mesh, std::vector<Cylindrical>& places) {
    const auto isInDoubt = [&](std::uint32_t v) { return std::abs(places[v].Angle) > pi / 2; };
    std::vector<std::pair<std::uint32_t, std::uint32_t>> edges;  // those that lead to a vertex in doubt
    for (const Triangle* t : mesh.Triangles)
        for (const MeshVertex* from : t->Vertex)
            for (const MeshVertex* to : t->Vertex)
                if (from != to && isInDoubt(to->TableIndex)) edges.emplace_back(from->TableIndex, to->TableIndex);
    std::ranges::sort(edges);
    edges.erase(std::unique(edges.begin(), edges.end()), edges.end());

    using Offer = std::tuple<double, double, std::uint32_t>;  // the size of an angle, the angle, the vertex
    std::priority_queue<Offer, std::vector<Offer>, std::greater<>> offers;
    std::vector<bool> isSettled(places.size());
    const auto settle = [&](std::uint32_t v, double angle) {
        isSettled[v] = true;
        places[v].Angle = angle;
        for (auto e = std::ranges::lower_bound(edges, std::pair(v, 0u)); e != edges.end() && e->first == v; ++e) {
            if (isSettled[e->second]) continue;
            const double own = places[e->second].Angle, nearest = own + 2 * pi * std::round((angle - own) / (2 * pi));
            offers.emplace(std::abs(nearest), nearest, e->second);
        }
    };
    const auto spread = [&] {
        while (!offers.empty()) {
            const auto [size, angle, v] = offers.top();
            offers.pop();
            if (!isSettled[v]) settle(v, angle);
        }
    };

    std::vector<std::uint32_t> doubtful;
    for (std::uint32_t v = 0; v < places.size(); ++v) isInDoubt(v) ? doubtful.push_back(v) : settle(v, places[v].Angle);
    spread();
    // A piece that lies in that half altogether starts where it is farthest from the seam.
    std::erase_if(doubtful, [&](std::uint32_t v) { return isSettled[v]; });
    std::ranges::stable_sort(doubtful, {}, [&](std::uint32_t v) { return std::abs(places[v].Angle); });
    for (const std::uint32_t v : doubtful) {
        if (!isSettled[v]) settle(v, places[v].Angle);
        spread();
    }
}

// First with the vertices along the seam still in place, as only their neighbours tell their side; then with all moved.
void DumpUnrolling(const GPolyhedron& mesh, const std::vector<Cylindrical>& places, double radius, bool keepDeviation) {
    constexpr double SeamAngle = pi - 0.01;  // radians: from here on, a vertex lies along the seam
    GPolyhedron stage(mesh, false);
    const auto moveUpTo = [&](double angle) {
        const Data::Surface::MeshEdit edit(stage, Data::Surface::MeshEdit::Octree::Drop);
        for (MeshVertex* v : stage.Vertices)
            if (const Cylindrical& place = places[v->TableIndex]; std::abs(place.Angle) < angle)
                v->Position = place.Image(radius, keepDeviation);
    };
    DebugTool::DumpEmpty& dump = DebugTool::Dump();
    dump.Mesh("BeforeOpen", stage);
    moveUpTo(SeamAngle);
    dump.Mesh("OpenStep1", stage);
    dump.Mesh("OpenStep2", stage);
    moveUpTo(NoLimit);
    dump.Mesh("OpenStep3", stage);
    dump.Mesh("OpenPoly", stage);

    std::map<UnrollSide, std::vector<GPointDouble>> sides;
    for (const MeshVertex* v : mesh.Vertices) {
        const double angle = places[v->TableIndex].Angle;
        sides[angle < 0.0   ? UnrollSide::Red
              : angle > 0.0 ? UnrollSide::Black
                            : UnrollSide::Unknown]
            .push_back(v->Position);
    }
    dump.Cloud("RedCloud", sides[UnrollSide::Red]);
    dump.Cloud("BlackCloud", sides[UnrollSide::Black]);
    dump.Cloud("UnkownCloud", sides[UnrollSide::Unknown]);
}

double AreaFromAbove(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
    return Cross(b - a, c - a).z / 2;
}

// The cut leaves slivers, and the map bends straight lines: the tip of a sliver may land beyond its long edge, in the
// neighbour. Flipping that edge sets both upright. Larger triangles that face down are true overhangs, and stay.
void TurnSliversUpright(GPolyhedron& mesh) {
    namespace GPolyhedron2 = Data::Surface::GPolyhedron2;
    constexpr double SliverHeight = 0.05;  // in lengths of its longest edge
    double area = 0.0;
    for (const Triangle* t : mesh.Triangles) area += AreaFromAbove(t->Corner(0), t->Corner(1), t->Corner(2));
    const auto isUpright = [&](const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
        return AreaFromAbove(a, b, c) * area > 0.0;
    };

    const Data::Surface::MeshEdit edit(mesh, Data::Surface::MeshEdit::Octree::Drop);
    for (Triangle* t : mesh.Triangles) {
        if (isUpright(t->Corner(0), t->Corner(1), t->Corner(2))) continue;
        for (int k = 0; k < 3; ++k) {
            const GPointDouble &a = t->Corner(k), &b = t->Corner((k + 1) % 3), &tip = t->Corner((k + 2) % 3);
            Triangle* const across = t->Neighbor[k];
            const int back = across ? across->FindVertexIndex(t->Vertex[k]) : -1;
            if (back < 0 || !(2 * t->GetArea() < SliverHeight * (b - a).SquareLength())) continue;
            const GPointDouble& far = across->Corner((back + 1) % 3);
            if (isUpright(a, far, tip) && isUpright(far, b, tip) &&
                GPolyhedron2::SwitchEdge(t, across, GPolyhedron2::SwitchFlag::KeepOctree) ==
                    GPolyhedron2::SwitchResult::Done)
                break;
        }
    }
}

void UnrollVertices(GPolyhedron& mesh, const CylindricalMap& map, double radius, bool keepDeviation,
                    Thermometer* progress) {
    std::vector<Cylindrical> places(mesh.Vertices.size());
    TBBHelper::ParallelForEach(
        Indices(places), [&](std::size_t v) { places[v] = map(mesh.Vertices[v]->Position); }, progress);
    UnwrapAngles(mesh, places);
    ThrowIfStopped(progress);
    if (DebugTool::Dump().IsActivated()) DumpUnrolling(mesh, places, radius, keepDeviation);

    const Data::Surface::MeshEdit edit(mesh, Data::Surface::MeshEdit::Octree::Drop);
    for (MeshVertex* v : mesh.Vertices) {
        v->Position = places[v->TableIndex].Image(radius, keepDeviation);
        v->SetCompressedNormal(GVector3(), unsigned(MeshVertex::NormalKind::None));
    }
    mesh.UpdateCompressedNormal(GPolyhedron::NormalUpdate::VerticesAndTriangles);
}

// A camera means nothing to the flat mesh: the images stay where the texture coordinates have put them.
void MakeTexturesStatic(GPolyhedron& mesh) {
    using Data::ExtraData::TriangleUVCoords;
    using namespace kyl::Texture;
    constexpr double ShiftOfU = -0.5;  // projected textures count from the middle of the image
    if (!mesh.HasProjectedTextures()) return;
    std::vector<bool> wasProjected(mesh.Textures.size());
    for (std::uint16_t i = 0; i < mesh.Textures.size(); ++i) {
        KylTexture* const texture = mesh.Textures[i];
        if (!texture || dynamic_cast<const KylTextureStatic*>(texture)) continue;
        mesh.ChangeTexture(i, new KylTextureStatic(*texture));
        delete texture;
        wasProjected[i] = true;
    }
    const int type = General::GetFactoryTypeId<TriangleUVCoords>();
    for (Triangle* t : mesh.Triangles) {
        auto* const uv = static_cast<TriangleUVCoords*>(t->ExtraData.GetExtraData(type));
        if (!uv || t->Texture >= wasProjected.size() || !wasProjected[t->Texture]) continue;
        for (unsigned short k = 0; k < 3; ++k) uv->SetCoords(k, {uv->GetCoords(k).x + ShiftOfU, uv->GetCoords(k).y});
    }
}

// On the outer side of a bend of the axis, many points have the same foot; and so do those of a lid.
void RepairFolds(GPolyhedron& mesh, Thermometer* progress) {
    using Algo::Fusion::RemoveDuplicatedVertex;
    ThrowIfStopped(progress);
    mesh.FlatTriangleRepair(0.0, false);
    TurnSliversUpright(mesh);
    DebugTool::Dump().Mesh("AfterFlatTriRepair", mesh);
    Mesh handle = Borrow(mesh);
    RemoveDuplicatedVertex::InOut welded{handle};
    ThrowIfStopped(progress);
    RemoveDuplicatedVertex::Compute({.LimitAngle = Degree}, welded);
    mesh.BadLinkRepair(true);
    ThrowIfStopped(progress);
    const short found = mesh.ManifoldCheck(/*checkOnly=*/true, nullptr, progress, /*oldMethod=*/false);
    ThrowIfStopped(progress);
    if (found == GPolyhedron::ManifoldResult::Manifold) return;
    int repairs = 0;
    RepairManifold(mesh, Data::Surface::ManifoldMethod::Usual, &repairs);
    mesh.GetNumberOfPieces(true);
    mesh.OptimStruct(GPolyhedron::Operation::Delete, GPolyhedron::WaitMode::Wait);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
}

}  // namespace

GPolyhedron* FlattenCylindricPoly(const GPolyhedron& mesh, const GMultiLine& axis, double radius,
                                  const GVector3& seamDirection, bool keepDeviation, Thermometer* progress) try {
    if (radius == 0.0 || !CanUnrollAround(axis, seamDirection)) return nullptr;
    const StepsInMemory steps;
    DebugTool::Dump().Mesh("BeforeUnroll", mesh);
    ProgressStages stages(progress, {1, 1, 1});

    // Around the origin, with the seam towards -z.
    GPointDouble low, high;
    mesh.GetBoundingBox(low, high);
    Matrix3x3 turn;
    turn.InitLandmarkZ(-seamDirection);
    auto flat = std::make_unique<GPolyhedron>(mesh, false);
    GMultiLine longAxis(axis);
    for (Data::GComp* component : {static_cast<Data::GComp*>(flat.get()), static_cast<Data::GComp*>(&longAxis)}) {
        *component += GVector3(low + high) * -0.5;
        *component *= Matrix3x4(turn);
    }
    Extend(longAxis, Down, flat.get(), nullptr);
    DebugTool::Dump().Mesh("orientedPoly", *flat);
    DebugTool::Dump().Multiline("orientedAxis", longAxis);

    Lines cutLines;
    GVector3 seam;
    if (GPolyhedron* const opened = OpenPolyUnderAxis(*flat, longAxis, cutLines, seam, stages.Next()))
        flat.reset(opened);
    else if (!cutLines.empty())
        throw Exception::E_InconsistentValue();  // there is a seam, but the cut has failed
    flat->UpdateTriUsing(GPolyhedron::DeleteUnused);
    DebugTool::Dump().Mesh("cutPoly", *flat);

    UnrollVertices(*flat, CylindricalMap(longAxis, -seam), radius, keepDeviation, stages.Next());
    flat->SetType(mesh.GetType());
    if (float min = 0.0f, max = 0.0f; mesh.GetGradientRange(min, max) == 0) flat->SetGradientRange(min, max);
    MakeTexturesStatic(*flat);
    DebugTool::Dump().Mesh("OpenTexture", *flat);
    RepairFolds(*flat, stages.Next());
    steps.ThrowIfOneFailed();
    DebugTool::Dump().Mesh("FinalPoly", *flat);
    return flat.release();
} catch (...) {
    HandleException();
    return nullptr;
}

}  // namespace AlgoUnroll

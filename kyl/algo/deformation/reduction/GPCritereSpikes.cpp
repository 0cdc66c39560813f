// The removal of spikes. Each vertex is judged by the angles and heights in its record. A spike goes as in the
// decimation, and its neighbours, which were measured anew, may be judged at once. One that can't go may be moved to
// the mean plane of its neighbours. The thresholds are from experience; angles are in radians.
//
// By its own angles, a corner of a machined part is as pointed as a spike. But the edges that meet in a corner run on,
// and outliers stand by themselves or a few together, with the ground all around them.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <unordered_set>

#include "kyl/algo/deformation/reduction/GPCritere_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/repair/FlatTriangles_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/Angles.h"
#include "kyl/math/solver/MeanPlane.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Details::CrossingSearch;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using Type = GPCritere::SpikeType;

namespace {

constexpr double SharpAngle = 1.4;       // radians between normals: such an edge is flipped
constexpr double RoughRatio = 0.15;      // see GPCritereData::DihedralRatio
constexpr int FlipDepth = 4;             // vertices at which flips follow from one another
constexpr std::size_t SmallestFan = 3;   // which no flip can make smaller
constexpr std::size_t MostTogether = 6;  // outliers; more are the edge of a part

GPCritereData& Record(const MeshVertex& v) { return *GPCritere::RecordOf(v); }

void Remeasure(MeshVertex* v) {
    if (v->GetCompressedNormalType() == MeshVertex::NormalKind::FromTriangles) v->ResetCompressedNormal();
    if (Record(*v).State != GPCritereData::Fixed) GPCritere::CalculCriterePoint(*v);
}

// The triangles are out of the search, which may be null, while it lives.
class OutOfSearch {
public:
    OutOfSearch(CrossingSearch* search, std::vector<Triangle*> triangles)
        : m_Search(search), m_Triangles(search ? std::move(triangles) : std::vector<Triangle*>()) {
        for (Triangle* const t : m_Triangles) m_Search->RemoveTriangle(t);
    }
    ~OutOfSearch() {
        try {
            for (Triangle* const t : m_Triangles) m_Search->InsertTriangle(t);
        } catch (...) {  // a lack of memory, which fails the whole run
            HandleException();
        }
    }
    OutOfSearch(const OutOfSearch&) = delete;
    OutOfSearch& operator=(const OutOfSearch&) = delete;

private:
    CrossingSearch* m_Search;
    std::vector<Triangle*> m_Triangles;
};

// A spike is creased all around and stands out of its neighbours' plane; or it is pointed, by its angle deficit.
struct SpikeLimits {
    double DihedralRatio, Flatness, DihedralSum, TotalAngle, Criterion;

    bool StandsOut(const GPCritereData& r) const { return r.DihedralRatio > DihedralRatio && r.Flatness < Flatness; }
    bool IsCreased(const GPCritereData& r) const { return r.DihedralSum > DihedralSum; }
    bool IsNarrow(const GPCritereData& r) const { return r.TotalAngle < TotalAngle; }
    // The criterion is what lacks to a full turn over a weight. That is below 0 where many or narrow triangles meet.
    bool IsPointed(const GPCritereData& r) const {
        return r.TotalAngle < 2.0 * std::numbers::pi && std::abs(r.Criterion) > Criterion;
    }
};
constexpr SpikeLimits LowLimits{
    .DihedralRatio = 0.2, .Flatness = 0.1, .DihedralSum = 3.5, .TotalAngle = 6.1, .Criterion = 0.1};
constexpr SpikeLimits IntermediateLimits{
    .DihedralRatio = 0.12, .Flatness = 0.15, .DihedralSum = 4.0, .TotalAngle = 5.0, .Criterion = 0.25};
constexpr SpikeLimits HighLimits{
    .DihedralRatio = 0.09, .Flatness = 0.2, .DihedralSum = 3.75, .TotalAngle = 5.8, .Criterion = 0.2};

bool IsRough(const GPCritereData& r) { return r.DihedralRatio > RoughRatio; }

bool IsSharpSpike(const GPCritereData& r) {
    return (LowLimits.StandsOut(r) && LowLimits.IsCreased(r) && LowLimits.IsNarrow(r)) ||
           (LowLimits.IsPointed(r) && IsRough(r));
}

bool IsBluntSpike(const GPCritereData& r, const SpikeLimits& limits) {
    return (limits.StandsOut(r) && (limits.IsCreased(r) || limits.IsNarrow(r))) || limits.IsPointed(r);
}

// How far a vertex stands out of its neighbours: below 0 if it lies behind them.
double HeightOf(const MeshVertex& v) {
    GVector3 normal, way;
    for (const Triangle* const t : Record(v).Fan) normal += t->GetNormal(0);
    for (const MeshVertex* const w : Record(v).Neighbours) way += v.Position - w->Position;
    return Dot(normal.Normalized(), way) / double(Record(v).Neighbours.size());
}

std::ptrdiff_t CountSharpEdges(const MeshVertex& v) {
    constexpr double LeastShare = 0.01;  // of the sharpest: others lie in a face
    std::vector<double> bends;
    for (const Triangle* const t : Record(v).Fan)
        if (const Triangle* const n = t->Neighbor[t->FindVertexIndex(&v)])
            bends.push_back(Math::Trigo::Angle(t->GetNormal(0), n->GetNormal(0)));
    const double least = bends.empty() ? 0.0 : LeastShare * std::ranges::max(bends);
    return std::ranges::count_if(bends, [least](double bend) { return bend > least; });
}

// Whether the vertices stand over the planes of most triangles around theirs by more than this height or, if it is
// below 0, lie behind them. The ground goes on beneath outliers. A corner lies in the faces around it or, as the tip of
// a cone, behind them.
bool AreAboveGround(const std::vector<const MeshVertex*>& together, double height) {
    int more = 0;  // beneath them than not. Beyond a border, nothing is in the way
    for (const MeshVertex* const v : together) {
        for (const Triangle* const t : Record(*v).Fan) {
            const Triangle* const beyond = t->Neighbor[NextCorner(t->FindVertexIndex(v))];
            const auto isCorner = [beyond](const MeshVertex* w) { return beyond && beyond->FindVertexIndex(w) >= 0; };
            if (std::ranges::any_of(together, isCorner)) continue;
            const bool isBeneath = !beyond || Dot(beyond->GetNormal(1), v->Position - beyond->Corner(0)) / height > 1.0;
            more += isBeneath ? 1 : -1;
        }
    }
    return more > 0;
}

// Whether w lies on a sharp edge between two faces, and only stands out by that: the triangles of its neighbour v,
// which may be a spike, don't count.
bool IsOnEdgeBeside(const MeshVertex& w, const MeshVertex& v) {
    constexpr double SameFace = 0.99, SharpEdge = 0.7;  // cosines: 8 and 45 degrees
    std::vector<GVector3> faces;                        // their normals
    for (const Triangle* const t : Record(w).Fan) {
        const GVector3 normal = t->GetNormal(1);
        const auto isSame = [&normal](const GVector3& face) { return Dot(face, normal) > SameFace; };
        if (t->FindVertexIndex(&v) < 0 && std::ranges::none_of(faces, isSame)) faces.push_back(normal);
    }
    return faces.size() == 2 && Dot(faces[0], faces[1]) < SharpEdge;
}

// Whether the vertex stands out of the ground alone or with a few others, and isn't the corner of a part. Along the
// edges of a part, more and more vertices stand out; or there are so few that it has no ground. Three faces meet in
// each corner of a boss, while outliers have edges all around.
bool IsOutlier(const MeshVertex& v) {
    constexpr double LeastShare = 0.1;  // of its height. The neighbours of a single spike lie behind theirs
    constexpr double MostOfEdge = 0.5;  // likewise: along a ridge, all stand out as far
    if (Record(v).TotalAngle > 2.0 * std::numbers::pi) return false;  // a saddle, as at either end of an inner edge
    constexpr std::ptrdiff_t EdgesOfCorner = 3;
    const auto isNoCorner = [](const MeshVertex* w) { return CountSharpEdges(*w) > EdgesOfCorner; };
    const double height = HeightOf(v);
    std::vector<const MeshVertex*> together{&v}, ground;
    for (std::size_t i = 0; i < together.size(); ++i) {
        for (const MeshVertex* const w : Record(*together[i]).Neighbours) {
            if (std::ranges::find(together, w) != together.end() || std::ranges::find(ground, w) != ground.end())
                continue;
            const double share = HeightOf(*w) / height;
            const bool isOnEdge = i == 0 && share < MostOfEdge && isNoCorner(&v) && IsOnEdgeBeside(*w, v);
            (share > LeastShare && !isOnEdge ? together : ground).push_back(w);
        }
        if (together.size() > MostTogether) return false;
    }
    return ground.size() > together.size() && (together.size() == 1 || std::ranges::any_of(together, isNoCorner)) &&
           AreAboveGround(together, LeastShare * height);
}

// Whether its triangles cross others close by, as where a noisy scan is folded over. No part does: its triangles may
// touch by rounding, and those without area face any way.
bool IsTangled(const MeshVertex& v, CrossingSearch* search) {
    if (!search) return false;
    std::vector<Triangle*> fan = Record(v).Fan;
    const OutOfSearch out(search, fan);
    const auto isFlat = [](const Triangle* t) { return Details::IsFlat(*t); };
    std::erase_if(fan, isFlat);
    return std::ranges::any_of(search->FindCrossed(fan), [&](const CrossingSearch::Crossed& crossed) {
        const auto& [triangle, isDeep] = crossed;
        const auto has = [triangle](const MeshVertex* w) {
            return std::ranges::find(Record(*w).Fan, triangle) != Record(*w).Fan.end();
        };
        return isDeep && !isFlat(triangle) && std::ranges::any_of(Record(v).Neighbours, has);
    });
}

bool IsSpike(const GPCritereData& r, int type) {
    if (type == Type::High) return IsSharpSpike(r) || IsBluntSpike(r, HighLimits);
    if (type == Type::Intermediate) return IsSharpSpike(r) || IsBluntSpike(r, IntermediateLimits);
    return type == Type::Low && IsSharpSpike(r);
}

// A flat vertex has little bend at its edges, and angles that add up to a full turn.
struct FlatLimits {
    double DihedralSum, LeastAngle, MostAngle;

    bool IsSmooth(const GPCritereData& r) const { return r.DihedralSum < DihedralSum; }
    bool IsFullTurn(const GPCritereData& r) const { return r.TotalAngle > LeastAngle && r.TotalAngle < MostAngle; }
};
// In radians. Around a flat vertex the angles add up to a full turn, 6.2832.
constexpr FlatLimits Flat{.DihedralSum = 0.6, .LeastAngle = 6.28, .MostAngle = 6.28637};
constexpr FlatLimits NearlyFlat{.DihedralSum = 0.25, .LeastAngle = 6.28, .MostAngle = 6.28637};
constexpr FlatLimits RoughlyFlat{.DihedralSum = 0.3, .LeastAngle = 6.278, .MostAngle = 6.28837};

bool IsFlat(const GPCritereData& r, int type) {
    if (type == Type::RoughlyFlat) return RoughlyFlat.IsSmooth(r) || RoughlyFlat.IsFullTurn(r);
    if (type == Type::NearlyFlat) return NearlyFlat.IsSmooth(r) || NearlyFlat.IsFullTurn(r);
    return type == Type::Flat && Flat.IsSmooth(r) && Flat.IsFullTurn(r);
}

// Rough, but neither standing out nor pointed: it is the edges that lie badly.
bool WantsFlips(const GPCritereData& r) { return IsRough(r) && r.Flatness > 0.0 && r.Criterion < HighLimits.Criterion; }

// The edge from v to w, between the triangles (v, w, u) and (w, v, x), becomes the one from u to x.
struct Flip {
    MeshVertex *w = nullptr, *u = nullptr, *x = nullptr;
};

// Without a sharp edge that can be flipped, the vertices are null.
Flip FlipFirstSharpEdge(MeshVertex& v, double threshold, CrossingSearch* search) {
    if (Record(v).Fan.size() <= SmallestFan) return {};
    for (Triangle* const t : Record(v).Fan) {
        const int corner = t->FindVertexIndex(&v);
        Triangle* const n = corner < 0 ? nullptr : t->Neighbor[corner];
        const int there = n ? n->FindVertexIndex(&v) : -1;
        if (there < 0) continue;
        const Flip flip{t->Vertex[NextCorner(corner)], t->Vertex[PreviousCorner(corner)], n->Vertex[NextCorner(there)]};
        if (flip.x == flip.w || Record(*flip.w).Fan.size() <= SmallestFan) continue;
        if (!(Math::Trigo::Angle(t->GetNormal(0), n->GetNormal(0)) > threshold)) continue;
        const OutOfSearch out(search, {t, n});
        if (GPolyhedron2::SwitchEdge(t, n, 0) != GPolyhedron2::SwitchResult::Done) continue;

        std::erase(Record(*flip.w).Fan, t);
        std::erase(Record(*flip.w).Neighbours, &v);
        std::erase(Record(v).Fan, n);
        std::erase(Record(v).Neighbours, flip.w);
        GPCritere::AddTriangleToPoint(*n, *flip.u, GPCritere::Borders::Ignore);
        GPCritere::AddTriangleToPoint(*t, *flip.x, GPCritere::Borders::Ignore);
        for (MeshVertex* const each : {&v, flip.w, flip.u, flip.x}) Remeasure(each);
        return flip;
    }
    return {};
}

}  // namespace

GPCritere::Action GPCritere::ClassifyPoint(const MeshVertex& v, const SpikeOptions& options) {
    const GPCritereData& r = Record(v);
    if (r.State == GPCritereData::Fixed) return Action::Keep;
    if (options.Flip && WantsFlips(r)) return Action::Flip;
    if (options.Type == Type::All || IsSpike(r, options.Type)) return Action::RemoveAndSpread;
    const double limit = options.PlaneThreshold;
    const bool isBeyondLimit = limit > 0.0 ? r.PlaneDistance > limit : r.PlaneDistance < -limit;
    return IsFlat(r, options.Type) || isBeyondLimit ? Action::Remove : Action::Keep;
}

void GPCritere::FlipAroundPoint(MeshVertex& v, double threshold, int depth, CrossingSearch* search) {
    const Flip flip = FlipFirstSharpEdge(v, threshold, search);
    if (!flip.x || depth <= 1) return;
    for (MeshVertex* const next : {flip.w, flip.u, flip.x}) FlipAroundPoint(*next, threshold, depth - 1, search);
}

bool GPCritere::RelaxPoint(MeshVertex& v, double maximum, double factor, CrossingSearch* search) {
    GPCritereData& record = Record(v);
    if (record.Displacement == 0.0 || record.Displacement == maximum) return false;
    struct Plane {
        GPointDouble Centre;
        GVector3 Normal;
    } plane{};
    Math::Utility::MeanPlane(record.Neighbours, plane);
    double reached = record.Displacement,
           travel = Dot(plane.Normal, plane.Centre - v.Position) * (factor == 0.0 ? 1.0 : factor);
    if (plane.Normal.SquareLength() == 0.0 || !std::isfinite(travel)) return false;
    if (maximum > 0.0) {
        reached = std::clamp(record.Displacement + travel, 0.0, maximum);
        travel = reached - record.Displacement;
    }

    const OutOfSearch out(search, record.Fan);
    const GPointDouble former = v.Position, place = former + travel * plane.Normal;
    const auto findCrossedAt = [&](const GPointDouble& at) {
        v.Position = at;
        return search ? search->FindCrossed(record.Fan) : std::vector<CrossingSearch::Crossed>();
    };
    const auto crossed = findCrossedAt(place);
    if (!crossed.empty() && !std::ranges::includes(findCrossedAt(former), crossed, std::less<>())) return false;
    v.Position = place;
    record.Displacement = reached;
    Remeasure(&v);
    std::ranges::for_each(record.Neighbours, Remeasure);
    return true;
}

void GPCritere::TreatPoint(MeshVertex& first, GPolyhedron& mesh, CrossingSearch* search, const SpikeOptions& options,
                           SpikeCounts& counts) {
    struct Removed : std::vector<MeshVertex*> {  // live to the end, since they may still be waiting
        ~Removed() {
            for (MeshVertex* const v : *this) delete v;
        }
    } removed;
    // Depth first, on a stack of its own: the spread may cover the whole mesh.
    std::vector<std::pair<MeshVertex*, int>> waiting{{&first, options.Propagation}};
    while (!waiting.empty()) {
        const auto [v, propagation] = waiting.back();
        waiting.pop_back();
        if (!RecordOf(*v) || Record(*v).Fan.empty()) continue;
        const Action action = ClassifyPoint(*v, options);
        if (action == Action::Flip) FlipAroundPoint(*v, SharpAngle, FlipDepth, search);
        if (action == Action::Flip || action == Action::Keep) continue;

        if (action == Action::RemoveAndSpread && options.Type != Type::All && !IsOutlier(*v) && !IsTangled(*v, search))
            continue;
        std::vector<MeshVertex*> neighbours;
        const bool isGone = SuppressionPoint(v, removed, options.Type, neighbours, mesh, search) == 1;
        counts.Removed += isGone;
        if (action != Action::RemoveAndSpread) continue;
        if (!isGone && options.Relax) counts.Moved += RelaxPoint(*v, options.MaximumDisplacement, 0.0, search);
        if (isGone && propagation > 0)
            for (auto w = neighbours.rbegin(); w != neighbours.rend(); ++w) waiting.emplace_back(*w, propagation - 1);
    }
}

GPCritere::SpikeCounts GPCritere::RemoveSpikes(GPolyhedron& mesh, const SpikeOptions& options,
                                               General::ThermProgress* progress) {
    const double searchTime = 10.0 * mesh.Vertices.size();  // in vertices to treat
    if (progress) progress->RecalculateRatio(searchTime + 1.1 * options.Passes * mesh.Vertices.size());
    const MeshEdit edit(mesh);
    Details::CrossingSearch search(mesh);
    if (progress) progress->Progress(searchTime, ProgressMode::Increment);
    // A vertex beside a spike may look like one until that is gone. Those on the seams of a texture come last: without
    // them, a triangle would reach from one piece of the image to another.
    std::unordered_set<const MeshVertex*> onSeams;
    for (const auto& ends : SeamsToKeep(mesh))
        for (const std::uint32_t end : ends) onSeams.insert(mesh.Vertices[end]);
    SpikeCounts counts;
    for (int pass = 0; pass < options.Passes; ++pass) {
        const SpikeCounts before = counts;
        // A removal moves the last vertex into a place that has been passed: it waits for the next pass.
        const auto treat = [&](bool areOnSeams) {
            for (std::size_t i = 0; i < mesh.Vertices.size(); ++i) {
                if (onSeams.contains(mesh.Vertices[i]) != areOnSeams) continue;
                TreatPoint(*mesh.Vertices[i], mesh, &search, options, counts);
                if (progress) progress->Progress(1.0, ProgressMode::Increment);
            }
        };
        treat(false);
        if (!onSeams.empty()) treat(true);
        if (counts == before && !options.Flip) break;  // further passes would find nothing either
    }
    return counts;
}

}  // namespace kyl::Data::Surface

// Each point goes to its nearest triangle, and asks the corners to move by its own way from there, weighted by the
// barycentric coordinates of its foot. A vertex moves by the weighted mean of what it is asked: one step of a
// least-squares fit, with a lumped mass matrix. The mean of a few points would be as noisy as they are, so a vertex
// with few borrows those of the rings around it.
#include <algorithm>
#include <cmath>
#include <optional>
#include <type_traits>

#include "kyl/algo/deformation/refine/RefinePasses_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/KylTriangleSurf.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/primitive/TriangleSearch.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/TakeBackCrossings_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/geometry/MortonCode_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::Deformation::Refinement {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Multithread::Indices;
using Contribution = KylRefine::TemporaryContribution;
using Location = Triangle::Location;
using PointRef = KylRefine::TemporaryPointRef;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

constexpr std::size_t BatchSize = 1 << 18;  // points that are searched between two rounds of appending to the lists
constexpr double SearchReach = 4.0;         // times the distance: the smooth patch may be much nearer than its triangle
constexpr double PatchCosine = double(0.9f);     // between a triangle and the normals that bend it: 26 degrees
constexpr double SmallestShare = double(1e-6f);  // of a corner in a point; below, it is rounding
constexpr float EnoughWeight = 10.0f;            // so many points average their noise out
constexpr std::size_t EnoughVertices = 20;       // to borrow from
constexpr int FarthestRing = 4;                  // around a vertex, from which it still borrows

bool IsOnBorder(const Triangle& t, int where) {
    if (where >= Location::FirstCorner) return t.Vertex[where - Location::FirstCorner]->GetAttribFreeEdge();
    return where >= Location::FirstEdge && !t.Neighbor[where];
}

// ---- Points to triangles

// How far off the triangles that these points count for may be. Mostly all points are near, and their search ends soon.
// But where many are far, it takes long to find the nearest triangle, only to see that its patch is far, too.
double FindReach(const Projection& in, std::size_t begin, std::size_t end) {
    constexpr std::size_t Samples = 500, Many = Samples / 10, WorthSampling = 20 * Samples;
    const double usual = SearchReach * in.DistanceMax;
    const auto& triangles = CoreOf(*in.Poly).Triangles;
    if (end < begin + std::max<std::size_t>(WorthSampling, triangles.size())) return usual;
    std::size_t far = 0;
    for (std::size_t i = 0; i < Samples; ++i) {
        const GPointDouble p = in.Cloud->GetPoint(begin + i * ((end - begin) / Samples));
        int where = Location::Inside;
        double square = 0.0;
        far += p.IsValid() && !in.Search->GetTriangle(p, 0.0, where, square, in.DistanceMax, nullptr, -1.0);
    }
    if (far < Many) return usual;
    const double bulge = TBBHelper::ParallelReduce(
        TBBHelper::MakeBlockedRange(triangles), 0.0,
        [](const auto& chunk, double most) {
            for (const Triangle* const t : chunk)
                if (t) most = std::max(most, BulgeOf(Data::Primitive::KylTriangleSurf(*t, PatchCosine, 1.0, 0)));
            return most;
        },
        [](double a, double b) { return std::max(a, b); });
    constexpr double Rounding = 1e-6;
    return std::min(usual, (1.0 + Rounding) * (in.DistanceMax + bulge));
}

// The triangle that a point counts for, or null. The direction may be null.
const Triangle* FindTriangle(const Projection& in, const GPointDouble& p, double reach, GVector3* direction,
                             int& where) {
    if (!p.IsValid()) return nullptr;
    double square = 0.0;
    const Triangle* const t = in.Search->GetTriangle(p, 0.0, where, square, reach, direction, in.CosAngleMax);
    if (!t || (in.RejectBorderPoints && IsOnBorder(*t, where))) return nullptr;
    const double limit = in.DistanceMax * in.DistanceMax;
    if (square <= limit) return t;

    GPointDouble foot;
    const int result = t->ProjPtTriSurf(p, PatchCosine, foot, direction, nullptr, /*inside=*/true);
    const bool isFound = result <= Data::Primitive::KylTriangleSurf::ProjectionResult::BeyondEdge;
    return isFound && (p - foot).SquareLength() <= limit ? t : nullptr;
}

// So that each search finds in the cache what the one before has read.
std::vector<std::uint32_t> OrderByPlace(const std::vector<GPointDouble>& points) {
    GBBox box;
    for (const GPointDouble& p : points)
        if (p.IsValid()) box.Update(p);
    const Math::MortonCells cells(box.GetLowerPt(), box.GetUpperPt());
    std::vector<std::pair<std::uint64_t, std::uint32_t>> codes(points.size());
    TBBHelper::ParallelForEach(Indices(points), [&](std::size_t i) {
        codes[i] = {cells.CodeOf(points[i]), std::uint32_t(i)};
    });
    std::ranges::sort(codes);
    std::vector<std::uint32_t> order;
    order.reserve(codes.size());
    for (const auto& [code, i] : codes) order.push_back(i);
    return order;
}

// The search runs in parallel, the visits in the order of the cloud: so what they write to needs neither lock nor
// sorting. Each gets what targetOf made of the point and its triangle in parallel, unless that is null.
template <class TargetOf, class Visit>
void VisitBatch(const Projection& in, std::size_t first, std::size_t last, double reach, bool testsDirection,
                const TargetOf& targetOf, const Visit& visit, Thermometer* onlyForStop) {
    namespace Component = Data::Cloud::Component;
    struct Found {
        std::invoke_result_t<TargetOf, const Triangle&, const GPointDouble&, int> Target = {};
        PointRef Point;
    };
    std::vector<Found> found(last - first);
    std::vector<GPointDouble> points(found.size());
    std::vector<GVector3> directions(testsDirection ? found.size() : 0);
    const Data::Cloud::CloudRange range(*in.Cloud, first, last, Component::Coordinate(),
                                        Component::CloudScanningInfo());
    TBBHelper::ParallelForRange(TBBHelper::MakeBlockedRange(range), [&](const auto& chunk) {
        const auto end = chunk.end();
        for (auto at = chunk.begin(); at != end; ++at) {
            auto&& [p, scan] = *at;
            const std::size_t i = at.GetPointIndex() - first;
            points[i] = p;
            if (testsDirection) directions[i] = scan.GetScanningDirection().Normalized();
            found[i].Point.Ref = {at.GetCursor().GetSubsetIndex(), std::uint32_t(at.GetCursor().GetPosition())};
        }
    });
    const std::vector<std::uint32_t> order = OrderByPlace(points);
    TBBHelper::ParallelForEach(
        Indices(order),
        [&](std::size_t at) {
            const std::uint32_t i = order[at];
            int where = Location::Inside;
            const Triangle* const t =
                FindTriangle(in, points[i], reach, testsDirection ? &directions[i] : nullptr, where);
            if (!t) return;
            found[i].Target = targetOf(*t, points[i], where);
            found[i].Point.Location = std::int16_t(where);
        },
        onlyForStop);
    for (const Found& f : found)
        if (f.Target) visit(*f.Target, f.Point);
}

template <class TargetOf, class Visit>
void VisitPoints(const Projection& in, std::size_t begin, std::size_t end, Thermometer* progress,
                 const TargetOf& targetOf, const Visit& visit) {
    const bool testsDirection = in.CosAngleMax > -1.0 && in.Cloud->IsScanningDirectionDefinedOnAllPoints();
    end = std::min<std::size_t>(end, in.Cloud->GetNumber());
    General::ThermProgress steps(progress, double(end - std::min(begin, end)));
    StopGauge onlyForStop(progress);
    const double reach = FindReach(in, begin, end);
    for (std::size_t first = begin; first < end; first += BatchSize) {
        const std::size_t last = std::min(first + BatchSize, end);
        VisitBatch(in, first, last, reach, testsDirection, targetOf, visit, &onlyForStop);
        steps.Progress(double(last - begin), ProgressMode::Position);
    }
}

// ---- What the points ask of the corners

GPointDouble FootOf(const GPointDouble& p, const Triangle& t, int where) {
    if (where >= Location::FirstCorner) return t.Corner(where - Location::FirstCorner);
    if (where == Location::Inside) {
        const GVector3 normal = t.GetNormal(1);
        return p - Dot(p - t.Corner(0), normal) * normal;
    }
    const GVector3 along = (t.Corner(NextCorner(where)) - t.Corner(where)).Normalized();
    return t.Corner(where) + Dot(p - t.Corner(where), along) * along;
}

// Barycentric. In a triangle without area, the two nearer corners share the point.
std::array<double, 3> SharesOf(const GPointDouble& foot, const Triangle& t) {
    const GVector3 to[] = {t.Corner(0) - foot, t.Corner(1) - foot, t.Corner(2) - foot};
    const GVector3 normal = Cross(t.Corner(1) - t.Corner(0), t.Corner(2) - t.Corner(0));
    if (const double square = normal.SquareLength(); square > 0.0) {
        const double first = Dot(Cross(to[1], to[2]), normal) / square;
        const double second = Dot(Cross(to[2], to[0]), normal) / square;
        return {first, second, 1.0 - first - second};
    }
    const double d[] = {to[0].Length(), to[1].Length(), to[2].Length()};
    const int farthest = d[0] > std::max(d[1], d[2]) ? 0 : d[1] > std::max(d[0], d[2]) ? 1 : 2;
    const int a = NextCorner(farthest), b = PreviousCorner(farthest);
    std::array<double, 3> shares = {};
    shares[a] = d[a] + d[b] > 0.0 ? d[b] / (d[a] + d[b]) : 0.5;
    shares[b] = 1.0 - shares[a];
    return shares;
}

Contribution ContributionOf(const Triangle& t, const TriangleRecord& record, const GCloud& cloud) {
    Contribution sums;
    for (const PointRef& point : record.Points) AddContribution(cloud, t, point, sums);
    return sums;
}

void FillClones(const Projection& in, const Triangle& t, const TriangleRecord& record) {
    if (!in.BorderCloud && !in.InnerCloud) return;
    for (const PointRef& point : record.Points) AddToClone(in, t, point);
}

// ---- What fits

// What the points around a vertex tell of the mesh there.
struct Evidence {
    static constexpr double LeastWeight = 5.0;  // the mean of all vertices is the number of points for each

    void Add(const GVector3& way, double share, bool isNear) {
        Pull += share * way;
        Variance += share * share * way.SquareLength();
        Weight += share;
        if (isNear) Near += share;
    }
    bool BearsOut(double deviation, bool hasEnough) const {
        constexpr double LeastShare = 0.9;      // of the points; and one may be astray
        constexpr double MostErrors = 3.0;      // standard ones
        constexpr double NegligiblePull = 0.1;  // of the deviation
        const double pull = Pull.Length();
        return (hasEnough || Weight >= LeastWeight) && Near >= LeastShare * Weight - 1.0 &&
               (pull <= MostErrors * std::sqrt(Variance) || pull <= NegligiblePull * deviation * Weight);
    }
    // The mean way, less the more of it may be noise: null up to two standard errors.
    GVector3 SureWay() const {
        constexpr double NoisyErrors = 2.0;
        const double square = Pull.SquareLength(), noise = NoisyErrors * NoisyErrors * Variance;
        return Weight >= 1.0 && square > noise ? (1.0 - noise / square) / Weight * Pull : GVector3();
    }

    GVector3 Pull;
    double Variance = 0.0;  // of the pull, as of the sum of so much noise
    double Weight = 0.0, Near = 0.0;
};

struct PulledPlace {  // by a point
    const Triangle* Of;
    GPointDouble Foot;
    GVector3 Way;
    std::array<double, 3> Shares;
};

// By vertices. "visit" gets each place, and whether its point is near.
template <class Visit>
std::vector<Evidence> GatherEvidence(const Projection& in, double nearness, const Visit& visit) {
    std::vector<Evidence> around(CoreOf(*in.Poly).Vertices.size());
    VisitPoints(
        in, 0, in.Cloud->GetNumber(), in.Progress,
        [](const Triangle& t, const GPointDouble& p, int where) {
            const GPointDouble foot = FootOf(p, t, where);
            return std::optional(PulledPlace{&t, foot, p - foot, SharesOf(foot, t)});
        },
        [&](const PulledPlace& place, const PointRef&) {
            const bool isNear = place.Way.SquareLength() <= nearness * nearness;
            for (std::size_t k = 0; k < 3; ++k)
                around[place.Of->Vertex[k]->TableIndex].Add(place.Way, place.Shares[k], isNear);
            visit(place, isNear);
        });
    return around;
}

// Whether many points lie amid triangles none of whose corners was scanned: then all of these have to follow.
bool IsTooCoarse(const MeshCore& mesh, const std::vector<int>& points, const std::vector<bool>& isScanned) {
    constexpr double Many = 0.1;  // of the points
    double all = 0.0, amid = 0.0;
    for (const Triangle* const t : mesh.Triangles) {
        all += points[t->TableIndex];
        if (std::ranges::none_of(t->Vertex, [&](const MeshVertex* v) { return isScanned[v->TableIndex]; }))
            amid += points[t->TableIndex];
    }
    return amid > Many * all;
}

// A vertex without points goes with those around the gap: it fits if all of them do. But what is too large for a gap
// wasn't scanned, and fits: nothing tells that it is otherwise.
template <class Test>
void JudgeGaps(const MeshCore& mesh, const Test& isInGap, double largest, std::vector<bool>& fits) {
    Collection::DisjointSets gaps(mesh.Vertices.size());
    std::vector<bool> isBesideUnfit(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles) {
        const bool isUnfit =
            std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) { return !isInGap(v) && !fits[v->TableIndex]; });
        for (int k = 0; k < 3; ++k) {
            const MeshVertex *const v = t->Vertex[k], *const next = t->Vertex[NextCorner(k)];
            if (isUnfit) isBesideUnfit[v->TableIndex] = true;
            if (isInGap(v) && isInGap(next)) gaps.unite_lock_free(v->TableIndex, next->TableIndex);
        }
    }
    struct Gap {
        double Area = 0.0;
        bool IsBesideUnfit = false;
    };
    std::vector<Gap> found(mesh.Vertices.size());
    double all = 0.0;
    for (const Triangle* const t : mesh.Triangles) {
        const double area = t->GetArea();
        all += area;
        for (const MeshVertex* const v : t->Vertex) found[gaps.find(v->TableIndex)].Area += area / 3.0;
    }
    for (const MeshVertex* const v : mesh.Vertices)
        if (isBesideUnfit[v->TableIndex]) found[gaps.find(v->TableIndex)].IsBesideUnfit = true;
    for (const MeshVertex* const v : mesh.Vertices) {
        const Gap& gap = found[gaps.find(v->TableIndex)];
        if (isInGap(v)) fits[v->TableIndex] = gap.Area > largest * all || !gap.IsBesideUnfit;
    }
}

// ---- Borrowing

struct Pull {
    GVector3 Sum;
    double Weight = 0.0;  // 0: the vertex is uncovered
};

// Adds up the sums of the vertices around one, ring after ring, until they weigh enough. Where the weight lies all to
// one side, the vertex is beyond the rim of the cloud, and follows the less the farther off that is.
class Borrower {
public:
    Borrower(const Records& records, double distance) : m_Records(records), m_SquareLimit(distance * distance) {}

    Pull Around(const MeshVertex& centre) {
        if (!centre.TriUsing || centre.TriUsing->FindVertexIndex(&centre) < 0) return {};
        const VertexRecord& own = *m_Records.Of(centre);
        Pull pull{own.Displacement, own.Weight};
        GVector3 side;
        m_Met.assign(1, &centre);
        std::size_t ringStart = 0;
        for (int ring = 1; ring <= FarthestRing && ringStart < m_Met.size() && m_Met.size() < EnoughVertices; ++ring) {
            FindNextRing(centre, ringStart);
            ringStart = m_Met.size();
            for (const MeshVertex* const v : m_Next) {
                const VertexRecord& record = *m_Records.Of(*v);
                pull.Sum += record.Displacement;
                pull.Weight += record.Weight;
                side += (ring + 1.0) * record.Weight * (v->Position - centre.Position).Normalized();
                m_Met.push_back(v);
            }
            if (pull.Weight * (ring < 3 ? 1.0 : std::max(1.0, side.Length())) >= EnoughWeight) break;
        }
        if (pull.Weight != 0.0) pull.Weight = std::max({pull.Weight, side.Length(), double(EnoughWeight)});
        return pull;
    }

private:
    void FindNextRing(const MeshVertex& centre, std::size_t ringStart) {
        m_Next.clear();
        const auto meet = [&](const MeshVertex* v) {
            if ((v->Position - centre.Position).SquareLength() <= m_SquareLimit &&
                std::ranges::find(m_Met, v) == m_Met.end() && m_Records.Of(*v))
                m_Next.push_back(v);
        };
        for (std::size_t i = ringStart; i < m_Met.size(); ++i) {
            Data::Primitive::WalkFan(m_Met[i]->TriUsing, m_Met[i], [&](const Triangle& t, int corner) {
                if (corner < 0) return;
                meet(t.Vertex[NextCorner(corner)]);
                if (!t.Neighbor[PreviousCorner(corner)]) meet(t.Vertex[PreviousCorner(corner)]);
            });
        }
        std::ranges::sort(m_Next, {}, &MeshVertex::TableIndex);
        m_Next.erase(std::unique(m_Next.begin(), m_Next.end()), m_Next.end());
    }

    const Records& m_Records;
    double m_SquareLimit;
    std::vector<const MeshVertex*> m_Met, m_Next;
};

}  // namespace

void PrepareClones(const Projection& in) {
    for (GCloud* const clone : {in.BorderCloud, in.InnerCloud})
        if (clone && !GCloud::IsClone(*in.Cloud, *clone, false))
            GCloud::Swap(*clone, *std::unique_ptr<GCloud>(in.Cloud->GetClone()));
}

void AssignPoints(const Projection& in, const Records& records, std::size_t begin, std::size_t end,
                  Thermometer* progress) {
    if (!in.Search) return;
    VisitPoints(
        in, begin, end, progress,
        [&](const Triangle& t, const GPointDouble&, int) { return records.TakesPoints(t) ? records.Of(t) : nullptr; },
        [](TriangleRecord& record, const PointRef& point) { record.Points.push_back(point); });
}

void AssignPoints(const Projection& in, const Records& records) {
    if (in.Search) AssignPoints(in, records, 0, in.Cloud->GetNumber(), in.Progress);
}

void AddContribution(const GCloud& cloud, const Triangle& t, const PointRef& point, Contribution& sums) {
    const GPointDouble p = cloud.GetPoint(point.Ref), foot = FootOf(p, t, point.Location);
    const std::array<double, 3> shares = SharesOf(foot, t);
    for (int k = 0; k < 3; ++k) {
        if (!(shares[k] > SmallestShare)) continue;
        sums.Sum[k] += shares[k] * (p - foot);
        sums.Weight[k] += shares[k];
    }
}

std::vector<bool> FindFitting(const Projection& in, double deviation, const ScanRules& rules) {
    const MeshCore& mesh = CoreOf(*in.Poly);
    std::vector<int> points(mesh.Triangles.size());
    std::vector<int> nearer(mesh.Triangles.size());  // points that are near, less the others
    std::vector<bool> isScanned(mesh.Vertices.size());
    double total = 0.0;
    const std::vector<Evidence> around = GatherEvidence(in, deviation, [&](const PulledPlace& place, bool isNear) {
        constexpr double Most = 0.6;  // else the vertex may be the far end of a large triangle
        nearer[place.Of->TableIndex] += isNear ? 1 : -1;
        ++points[place.Of->TableIndex];
        total += 1.0;
        for (std::size_t k = 0; k < 3; ++k) {
            const MeshVertex& v = *place.Of->Vertex[k];
            if (place.Shares[k] > Most || (v.Position - place.Foot).SquareLength() <= rules.Reach * rules.Reach)
                isScanned[v.TableIndex] = true;
        }
    });

    const bool hasEnough = total >= Evidence::LeastWeight * mesh.Vertices.size();
    std::vector<bool> fits;
    for (const Evidence& evidence : around) fits.push_back(evidence.BearsOut(deviation, hasEnough));
    for (const Triangle* const t : mesh.Triangles)
        if (nearer[t->TableIndex] < -1)
            for (const MeshVertex* const v : t->Vertex) fits[v->TableIndex] = false;
    // Where the points are fewer than the vertices, those without any lie between the others.
    const auto touched = std::ranges::count_if(around, [](const Evidence& evidence) { return evidence.Weight > 0.0; });
    const bool isClear = total >= Evidence::LeastWeight * double(touched) && !IsTooCoarse(mesh, points, isScanned);
    const auto isInGap = [&](const MeshVertex* v) {
        return around[v->TableIndex].Weight < 1.0 || (isClear && !isScanned[v->TableIndex]);
    };
    JudgeGaps(mesh, isInGap, isClear ? rules.LargestGap : 1.0, fits);
    return fits;
}

void Settle(const Projection& in, const std::function<bool(const MeshVertex&)>& moves) {
    const std::vector<Evidence> around = GatherEvidence(in, in.DistanceMax, [](const PulledPlace&, bool) {});
    const auto move = [&] {
        for (MeshVertex* const v : in.Poly->Vertices)
            if (moves(*v)) v->Position += around[v->TableIndex].SureWay();
    };
    MoveWithoutCrossings(*in.Poly, move, in.Progress);
}

void DropPoints(const Projection& in, GCloud& cloud, const std::function<bool(const Triangle& nearest)>& isDropped) {
    std::vector<Data::Cloud::GCloudPointRef> dropped;  // afterwards, for the search goes by their numbers
    VisitPoints(
        in, 0, cloud.GetNumber(), in.Progress, [](const Triangle& t, const GPointDouble&, int) { return &t; },
        [&](const Triangle& t, const PointRef& point) {
            if (isDropped(t)) dropped.push_back(point.Ref);
        });
    for (const auto& point : dropped) cloud.SetBit(point, false);
}

void AddToClone(const Projection& in, const Triangle& t, const PointRef& point) {
    if (GCloud* const clone = IsOnBorder(t, point.Location) ? in.BorderCloud : in.InnerCloud)
        clone->SetBit(point.Ref, true);
}

void SumContributions(const Projection& in, const Records& records) {
    const MeshCore& mesh = CoreOf(*in.Poly);
    std::vector<Contribution> contributions(mesh.Triangles.size());
    TBBHelper::ParallelForEach(Indices(0, mesh.Triangles.size(), /*grain=*/16),
                               [&](auto i) {  // each may have many
                                   const Triangle* const t = mesh.Triangles[i];
                                   if (const TriangleRecord* const record = t ? records.Of(*t) : nullptr)
                                       contributions[i] = ContributionOf(*t, *record, *in.Cloud);
                               });

    ForEach(mesh.Vertices, [&](MeshVertex& v) {
        if (VertexRecord* const record = records.Of(v))
            *record = {.Displacement = {}, .Type = record->Type};
        else
            v.Colour.SetValueFloat(0.0f);
    });
    for (const Triangle* const t : mesh.Triangles) {
        const TriangleRecord* const record = t ? records.Of(*t) : nullptr;
        if (!record) continue;
        const Contribution& sums = contributions[t->TableIndex];
        for (int k = 0; k < 3; ++k) {
            if (VertexRecord* const corner = records.Of(*t->Vertex[k])) {
                corner->Displacement += sums.Sum[k];
                corner->Weight = float(corner->Weight + sums.Weight[k]);
            } else {
                t->Vertex[k]->Colour.SetValueFloat(t->Vertex[k]->Colour.GetValueFloat() + 1.0f);
            }
        }
        FillClones(in, *t, *record);
    }
}

void Project(const Projection& in, const Records& records, const std::function<void(MeshVertex&)>& uncovered) {
    AssignPoints(in, records);
    SumContributions(in, records);
    MeshCore& mesh = CoreOf(*in.Poly);
    const unsigned faults = mesh.UpdateTriUsing(MeshCore::DeleteUnused | MeshCore::CountTriangles);
    if (faults & MeshCore::TriUsingFault::Failure) throw Exception::ImpossibleOperation();

    std::vector<Pull> pulls(mesh.Vertices.size());
    TBBHelper::ParallelForRange(Indices(pulls), [&](const auto& chunk) {
        Borrower borrower(records, in.DistanceMax);
        for (const std::size_t i : chunk) {
            const MeshVertex* const v = mesh.Vertices[i];
            if (const VertexRecord* const own = v ? records.Of(*v) : nullptr)
                pulls[i] = own->Weight < EnoughWeight ? borrower.Around(*v) : Pull{own->Displacement, own->Weight};
        }
    });
    ForEach(mesh.Vertices, [&](MeshVertex& v) {
        VertexRecord* const record = records.Of(v);
        if (!record) return;
        const Pull& pull = pulls[v.TableIndex];
        if (pull.Weight == 0.0) return uncovered(v);
        record->Displacement = pull.Sum / pull.Weight;
        record->Weight = float(pull.Weight);
    });
}

void Deform(MeshCore& mesh, const Records& records, short mode) {
    ForEach(mesh.Vertices, [&](MeshVertex& v) {
        if (!records.Moves(v) || (mode == KylRefine::FixedBorders && v.GetAttribFreeEdge())) return;
        if (const VertexRecord* const record = records.Of(v)) v.Position += record->Displacement;
    });
}

void MoveWithoutCrossings(GPolyhedron& mesh, const std::function<void()>& move, Thermometer* progress) {
    std::vector<GPointDouble> places;
    for (const MeshVertex* const v : mesh.Vertices) places.push_back(v->Position);
    move();
    StopGauge onlyForStop(progress);
    Data::Surface::Details::TakeBackCrossings(mesh, places, &onlyForStop);
}

void RegenCloud(MeshCore& mesh, const Records& records, GCloud& cloud, bool keepBorder, double& noiseSum,
                int& noiseCount) {
    const auto countOfType = [&](const Triangle& t, VertexType type) {
        return std::ranges::count_if(t.Vertex, [&](const MeshVertex* v) {
            const VertexRecord* const record = records.Of(*v);
            return record && record->Type == type;
        });
    };
    std::vector<double> noise(mesh.Triangles.size());
    ForEach(mesh.Triangles, [&](const Triangle& t) {
        const TriangleRecord* const record = records.Of(t);
        if (!record || record->Points.empty() || countOfType(t, VertexType::Free) < 3) return;
        for (const PointRef& point : record->Points)
            noise[t.TableIndex] += std::abs(Dot(cloud.GetPoint(point.Ref) - t.Corner(0), record->Normal));
    });

    noiseSum = 0.0;
    noiseCount = 0;
    for (const Triangle* const t : mesh.Triangles) {
        TriangleRecord* const record = t ? records.Of(*t) : nullptr;
        if (!record || record->Points.empty()) continue;
        const bool moves = std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) { return records.Moves(*v); });
        if ((moves && countOfType(*t, VertexType::BesideSplit) > 0) ||
            (keepBorder && std::ranges::any_of(t->Vertex, &MeshVertex::GetAttribFreeEdge)))
            for (const PointRef& point : record->Points) cloud.SetBit(point.Ref, true);
        if (countOfType(*t, VertexType::Free) == 3) {
            noiseSum += noise[t->TableIndex];
            noiseCount += int(record->Points.size());
        }
        record->Points = std::vector<PointRef>();  // the next round has smaller triangles
    }
}

void TellReach(MeshCore& mesh, const GCloud& cloud, double distance,
               const std::function<void(MeshVertex&, bool)>& tell) {
    if (distance > cloud.GetMaxDimension()) return;
    cloud.GetOctree(/*create=*/true);
    ForEach(mesh.Vertices, [&](MeshVertex& v) { tell(v, cloud.IsPointCloseTo(distance, v.Position)); });
}

}  // namespace kyl::Algo::Deformation::Refinement

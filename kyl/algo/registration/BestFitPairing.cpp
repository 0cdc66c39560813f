// Where the pairs of a best fit come from: sample points of one component, and their partners on another.
//
// A partner is the foot of the point on the other surface. What makes the fit robust is what gets refused: where two
// components overlap in part only, all points beyond the overlap are closest to a border, and would pull it outwards.
// So there are no partners on borders, on creases, or where the two surfaces face different ways.
#include <algorithm>
#include <cassert>
#include <cmath>

#include "kyl/algo/registration/BestFitRecords_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/filter/CloudNormals_internal.h"
#include "kyl/data/primitive/KylTriangleSurf.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/partition/CoarseToFine_internal.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Algo::Registration {

using Data::Cloud::CloudRange;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Partition::Octree3D::VoxOctree3D;
using Normal = std::optional<GVector3>;

namespace {

constexpr std::size_t FewestForCursor = 10'000;  // smaller clouds have too few leaves to stand for them
constexpr double LeastPairCosine = 0.7;          // between the normals of a pair: about 45 degrees
constexpr double LeastSmoothCosine = 0.866;      // across an edge or around a vertex: 30 degrees
constexpr double LeastPatchCosine = 0.9f;        // between a triangle and the normals that bend it

// ---- Samples

// A leaf knows the surface around its points, however few they are. On a mesh, the triangle knows it better.
SamplePoint SampleOf(const PointInfo& stored, std::size_t index, const BestFitComponent& component, double reach) {
    // An invalid point goes back without a normal. The plain walk in TakeSamples drops it; the
    // other ways keep it, and FindPartner then refuses it.
    SamplePoint sample{stored.Subset->GetMatrix() * GPointDouble(*stored.Point), {}, index};
    if (!sample.Point.IsValid()) return sample;
    if (component.m_pOctree) {
        const auto leaf = Data::Cloud::GetKnownVoxelNormal(*component.m_pOctree, stored);
        if (leaf && leaf->Normal.IsValid()) sample.Normal = leaf->Normal;
    }
    if (component.m_pTriangleSearch) {
        // If no triangle lies within reach, the normal of the leaf stays.
        if (const Triangle* const t = NearestTriangleTo(*component.m_pTriangleSearch, sample.Point, reach).Found)
            sample.Normal = t->GetNormal(1);
    }
    return sample;
}

constexpr std::size_t EnoughSamples = 20'000;  // no reason known

// How many samples make a component complete. Without an octree that is every point, otherwise one
// for each leaf, or four if many are wanted, but then at least EnoughSamples. With a million
// points, 3,000 leaves give 3,000 or 20,000 samples, and 8,000 leaves give 8,000 or 32,000.
std::size_t CompleteCountOf(const BestFitComponent& component, bool wantsMany) {
    const std::size_t all = component.m_PointCount;
    if (!component.m_pOctree) return all;
    const std::size_t leaves = component.m_pOctree->leafCount;
    return std::min(wantsMany ? std::max(EnoughSamples, 4 * leaves) : leaves, all);
}

// Evenly from all points, in the order of the leaves. As many from each leaf would lift the component: where the wall
// of a cell runs through the noise, the few points beyond it would count as much as the many before it.
OwnSamples SamplesOfPoints(const BestFitComponent& component, const BestFitContext& context, std::size_t divisor,
                           bool wantsMany) {
    struct Source {
        const VoxOctree3D* Leaf;
        std::size_t First;  // of its points
    };
    std::vector<Source> leaves;
    leaves.reserve(component.m_pOctree->leafCount);
    std::size_t all = 0;
    component.m_pOctree->GetRoot()->ForEachLeaf([&](const VoxOctree3D& leaf) {
        leaves.push_back({&leaf, all});
        all += leaf.GetPointCount();
    });

    OwnSamples samples;
    // If many are wanted, the pass is complete once the divisor reaches 10,000; if not, it is
    // complete at once and the divisor no longer matters.
    samples.IsComplete = !wantsMany || divisor >= EnoughSamples / 2;
    const std::size_t completeCount = CompleteCountOf(component, wantsMany);
    samples.CompleteCount = double(completeCount);
    const std::size_t count = std::min(samples.IsComplete ? completeCount : divisor, all);
    // This also keeps the divisions by all and count below from meeting a zero.
    if (count == 0) return samples;
    ReserveLarge(samples.Points, count);
    samples.Points.resize(count);
    // Sample i takes point i * all / count, rounded down. This is the reverse, rounded up: the
    // first sample whose point is not before the given one. With 10 points and 4 samples, the
    // points are 0, 2, 5 and 7. A leaf of points 0 to 2 gets samples 0 and 1, and the next leaf
    // starts with sample 2, so no sample is lost or taken twice between leaves.
    const auto firstSampleFrom = [&](std::size_t point) { return (point * count + all - 1) / all; };
    // Each leaf fills its own range of slots, sized beforehand, so the leaves do not depend on
    // each other's order.
    ForEachSample(leaves.size(), [&](std::size_t k) {
        const auto [leaf, first] = leaves[k];
        const std::size_t end = firstSampleFrom(first + leaf->GetPointCount());
        for (std::size_t i = firstSampleFrom(first); i < end; ++i) {
            const PointInfo stored = VoxOctree3D::GetLeafPoint(leaf, std::uint32_t(i * all / count - first));
            samples.Points[i] = SampleOf(stored, i, component, context.m_MaxDistance);
        }
    });
    return samples;
}

// ---- Partners, in the coordinates of the target

struct Query {
    GPointDouble Point;
    Normal Direction;
    bool IsSigned;  // the normals must face the same way
    // Measured in the coordinates of the target.
    double Reach;

    // A foot exactly at the reach still counts; one that is not a number fails the comparison.
    bool Reaches(const GPointDouble& p) const { return (p - Point).SquareLength() <= Reach * Reach; }
};

// The side of the normals counts only if both target and query are oriented and the context does
// not ignore it. A missing normal stays missing, which later skips the test of the angle.
Query QueryFor(const BestFitComponent& target, const BestFitContext& context, const GPointDouble& point,
               bool isOriented, const Normal& normal) {
    const Matrix3x4& toTarget = target.InversePlacement();
    return {toTarget * point, normal ? Normal((toTarget * *normal).Normalized()) : Normal(),
            target.m_Oriented && isOriented && !context.m_IgnoreOrientation, context.m_MaxDistance};
}

// The closest place of a mesh.
struct Contact {
    GVector3 Normal;
    std::vector<const Triangle*> Others = {};  // that meet there
    // The flat foot is dropped onto this one, and the bent patches are tried from it first.
    const Triangle* Closest = nullptr;
};

// Edge i runs from corner i to the next one. An edge without a neighbour is a border, and one that
// folds by more than 30 degrees is a crease; neither gives a contact.
std::optional<Contact> ContactOnEdge(const Triangle& t, int edge, const GPointDouble& q) {
    const Triangle* const neighbour = t.Neighbor[edge];
    if (!neighbour) return {};
    const GVector3 own = t.GetNormal(1), other = neighbour->GetNormal(1);
    if (Dot(own, other) < LeastSmoothCosine) return {};

    const GVector3 along = (t.Corner(NextCorner(edge)) - t.Corner(edge)).Normalized(), fromCorner = q - t.Corner(edge);
    // What is left of the way from the corner to the point once the part along the edge is taken
    // out: square to the edge, and so the direction in which the distance is measured.
    const GVector3 away = fromCorner - along * Dot(fromCorner, along);
    const double ownHeight = Dot(own, away), otherHeight = Dot(other, away);
    // The height over the nearer of the two planes tells the side. A negative one turns the normal
    // round, so that it faces the way the triangles do and not simply towards the point.
    const double height = std::abs(otherHeight) < std::abs(ownHeight) ? otherHeight : ownHeight;
    // A point on the edge itself gives no direction, so the sum of both normals, halfway between
    // them, is used.
    const GVector3 normal = !away.IsValid() ? own + other : height < 0.0 ? -away : away;
    return Contact{normal.Normalized(), {neighbour}, &t};
}

// The edges that meet at a corner bear its own number and the one before: at corner 0 they are 0
// and 2. A negative corner, for a vertex that was not found, has none.
bool HasBothNeighbors(const Triangle& t, int corner) {
    return corner >= 0 && t.Neighbor[corner] && t.Neighbor[PreviousCorner(corner)];
}

// Accepts a corner only if it is surrounded by triangles, with no border among them, and if each
// of them is nearly square to the direction of the point. The normal is that direction, turned to
// the side that t faces.
std::optional<Contact> ContactAtCorner(const Triangle& t, int corner, const GPointDouble& q) {
    if (!HasBothNeighbors(t, corner)) return {};
    const GVector3 away = (q - t.Corner(corner)).Normalized();
    if (!away.IsValid()) return Contact{t.GetNormal(1), {}, &t};

    Contact contact{Dot(away, t.GetNormal(1)) < 0.0 ? -away : away};
    if (t.TriangleAroundVertex(t.Vertex[corner], contact.Others) != Triangle::FanResult::Done) return {};
    // The triangle itself joins the others for the loop, so that it passes the same tests and may
    // become the closest. It is taken out again at the end.
    contact.Others.push_back(&t);
    // Above any cosine, so the first triangle is taken in any case.
    double leastCosine = 2.0;
    for (const Triangle* const around : contact.Others) {
        const double cosine = std::abs(Dot(around->GetNormal(1), away));
        if (cosine < LeastSmoothCosine || !HasBothNeighbors(*around, around->FindVertexIndex(t.Vertex[corner])))
            return {};
        // All planes pass through the corner, so the height of the point over each is its distance
        // from the corner times the cosine. The least cosine therefore marks the nearest plane: of
        // 0.99, 0.95 and 0.90, the last.
        if (cosine < leastCosine) leastCosine = cosine, contact.Closest = around;
    }
    contact.Others.pop_back();
    return contact;
}

// Places below FirstCorner are edge numbers, those from there on are corners. Nowhere has to be
// ruled out before the call, as PartnerOnMesh does.
std::optional<Contact> ContactAt(const Triangle& t, int where, const GPointDouble& q) {
    if (where == Triangle::Location::Inside) return Contact{t.GetNormal(1), {}, &t};
    if (where < Triangle::Location::FirstCorner) return ContactOnEdge(t, where, q);
    return ContactAtCorner(t, where - Triangle::Location::FirstCorner, q);
}

struct Foot {
    GPointDouble Point;
    GVector3 Normal;
};

// Where the vertices know the normals of the true shape, the triangles are bent to follow them.
std::optional<Foot> FootOnPatches(const Contact& contact, const GPointDouble& q) {
    assert(contact.Closest);
    const auto isExact = [](const MeshVertex* v) {
        return v->GetCompressedNormalType() == MeshVertex::NormalKind::Exact;
    };
    // One vertex without an exact normal is enough to leave the triangle flat.
    if (!std::ranges::all_of(contact.Closest->Vertex, isExact)) return {};
    Foot foot;
    // Each try writes into the same foot. The search ends with the first success, so the foot
    // returned is that of the triangle that accepted it.
    const auto liesOn = [&](const Triangle* t) {
        using Code = Data::Primitive::KylTriangleSurf::ProjectionResult;
        // Negative at first, so that an unsettled projection which leaves them untouched is not
        // taken for one inside the triangle.
        double weights[3] = {-1.0, -1.0, -1.0};
        const int code = t->ProjPtTriSurf(q, LeastPatchCosine, foot.Point, &foot.Normal, weights, true);
        return code == Code::Within || (code == Code::Unsettled && std::ranges::min(weights) >= 0.0);
    };
    if (liesOn(contact.Closest) || std::ranges::any_of(contact.Others, liesOn)) return foot;
    return {};
}

// Finds the nearest triangle, refuses borders, creases and normals that disagree, and only then
// computes the foot, on the bent patch if there is one and else on the flat triangle. The offset
// moves the partner along the normal, after the reach has been tested.
std::optional<Partner> PartnerOnMesh(Data::Primitive::TriangleSearch& search, const Query& q, double offset) {
    int where = Triangle::Location::Nowhere;
    double square = 0.0;
    const Triangle* const t = search.GetTriangle(q.Point, 0.0, where, square, q.Reach,
                                                 q.IsSigned && q.Direction ? &*q.Direction : nullptr, 0.0);
    if (!t || where == Triangle::Location::Nowhere || square > q.Reach * q.Reach) return {};
    const std::optional<Contact> contact = ContactAt(*t, where, q.Point);
    if (!contact) return {};
    if (q.Direction) {
        const double cosine = Dot(*q.Direction, contact->Normal);
        // Without known sides, opposite normals agree as well: a cosine of -0.9 is refused if
        // signed and passes if not.
        if ((q.IsSigned ? cosine : std::abs(cosine)) < LeastPairCosine) return {};
    }

    if (const std::optional<Foot> foot = FootOnPatches(*contact, q.Point)) {
        // The bent surface may lie farther off than the flat triangle that was found, so the reach
        // is tested anew. A foot beyond it ends the matter; the flat one does not step in.
        if (!q.Reaches(foot->Point)) return {};
        return Partner{foot->Point + offset * foot->Normal, foot->Normal};
    }
    GPointDouble foot;
    contact->Closest->ProjPtTri(q.Point, nullptr, foot, nullptr);
    return Partner{foot + offset * contact->Normal, contact->Normal};
}

std::optional<Partner> PartnerOnCloud(const CloudSurface& surface, const Query& q) {
    const std::optional<CloudSurface::Foot> foot = surface.FootOf(q.Point);
    if (!foot || !q.Reaches(foot->Point)) return {};
    // A curve offers no normal, so there is no angle to test and the partner goes without one.
    if (surface.IsCurve()) return Partner{foot->Point};
    if (q.Direction) {
        const double cosine = Dot(*q.Direction, foot->Normal);
        if ((q.IsSigned ? cosine : std::abs(cosine)) < LeastPairCosine) return {};
    }
    return Partner{foot->Point, foot->Normal};
}

std::optional<Partner> PartnerOnPolyline(const Projection::PolylineFeet& polyline, const Query& q) {
    const auto foot = polyline.Find(q.Point);
    if (!foot || !q.Reaches(foot->ProjectedPoint)) return {};
    const Multiline& line = polyline.GetLine();
    const bool isAtStart = foot->SegmentIndex == 0 && foot->ProjectedPoint == line.GetFirstPoint();
    // A line of n points has segments 0 to n - 2, so the index n - 1 can only mean its last point.
    // Both ends are refused, as everything beyond them would gather there.
    if (isAtStart || unsigned(foot->SegmentIndex) + 1 == line.GetPointCount()) return {};
    return Partner{foot->ProjectedPoint};
}

}  // namespace

// Rounded down, so there may be almost twice as many samples as the divisor says: 25,000 points by
// 10,000 give step 2 and 12,500 samples. The divisor must not be zero.
std::size_t SamplingStep(const BestFitComponent& component, std::size_t divisor) {
    return std::max<std::size_t>(component.m_PointCount / divisor, 1);
}

// Chooses between three ways. Small clouds, and those without an octree, are walked in steps.
// Large ones are sampled evenly by points if the leaves are too few for the samples wanted, and
// else leaf by leaf. Points and normals stay in the component's own coordinates.
OwnSamples TakeSamples(const BestFitComponent& component, const BestFitContext& context, std::size_t divisor,
                       bool wantsMany) {
    OwnSamples samples;
    const std::size_t step = SamplingStep(component, divisor);
    samples.Points.reserve(component.m_PointCount / step + 1);
    samples.CompleteCount = double(CompleteCountOf(component, wantsMany));
    if (!component.m_pOctree || component.m_PointCount < FewestForCursor) {
        std::size_t i = 0;
        for (const PointInfo& stored : CloudRange(*component.m_pCloud, Data::Cloud::Component::CloudPointInfo())) {
            // Invalid points are counted too, so the index is the place in the walk and does not
            // shift when some are dropped.
            if (i++ % step != 0) continue;
            const SamplePoint sample = SampleOf(stored, i - 1, component, context.m_MaxDistance);
            if (sample.Point.IsValid()) samples.Points.push_back(sample);
        }
        samples.IsComplete = step == 1;
        return samples;
    }

    // The number of draws the loop below would make, rounded up since it starts at 0. With no more
    // leaves than this, the cursor could run dry before giving the samples wanted.
    const std::size_t mostLeaves = (component.m_PointCount + step - 1) / step;
    if (step == 1 || component.m_pOctree->leafCount <= mostLeaves)
        return SamplesOfPoints(component, context, divisor, wantsMany);

    // One point of each leaf, from coarse to fine: so dense places weigh no more than sparse ones.
    auto cursor = Partition::Octree3D::CoarseToFine(component.m_pOctree);
    // Here i only counts the draws in steps; the cursor alone decides which point comes next.
    for (std::size_t i = 0; i < component.m_PointCount && !cursor.IsAtEnd(); i += step, cursor.Next())
        samples.Points.push_back(SampleOf(cursor.GetCurrent(), i, component, context.m_MaxDistance));
    return samples;
}

// One pass as a part of all the work expected, in points: some passes at the present count and the
// last ones at the complete count. With 1,000 samples of 20,000 and sliding, that is 1,000 / (4 *
// 1,000 + 1.2 * 20,000), about 0.036. Once all samples are complete, only the last passes count.
double ShareOfPass(const std::vector<OwnSamples>& samples, bool slides) {
    const double lastPasses = slides ? 1.2 : 4.0, otherPasses = slides ? 4.0 : 8.0;
    if (std::ranges::all_of(samples, &OwnSamples::IsComplete)) return 1.0 / lastPasses;
    double count = 0.0, completeCount = 0.0;
    for (const OwnSamples& own : samples) count += double(own.Points.size()), completeCount += own.CompleteCount;
    return count / (otherPasses * count + lastPasses * completeCount);
}

SamplePoint InWorld(SamplePoint sample, const BestFitComponent& component) {
    if (sample.Normal) sample.Normal = (component.Placement() * *sample.Normal).Normalized();
    sample.Point = component.Placement() * sample.Point;
    return sample;
}

// Visits the samples one after another, in world coordinates, and tells whether they were
// complete, so that a caller knows if a larger divisor could bring more.
bool ForEachSamplePoint(const BestFitComponent& component, const BestFitContext& context, std::size_t divisor,
                        const std::function<void(const SamplePoint&)>& visit) {
    const OwnSamples samples = TakeSamples(component, context, divisor);
    for (const SamplePoint& sample : samples.Points) visit(InWorld(sample, component));
    return samples.IsComplete;
}

// Takes point and normal in the world and gives the partner back in the world; the search between
// runs in the target's coordinates. The search structure that belongs to the target's kind must
// exist already, as it is used unchecked, and any kind but cloud and mesh is treated as a
// polyline.
std::optional<Partner> FindPartner(const BestFitComponent& iTarget, const BestFitContext& iContext,
                                   const GPointDouble& iPoint, bool iQueryOriented, const Normal& iNormal) {
    const Query query = QueryFor(iTarget, iContext, iPoint, iQueryOriented, iNormal);
    if (!query.Point.IsValid()) return {};

    std::optional<Partner> partner;
    if (iTarget.m_Type == ComponentKind::Cloud)
        partner = PartnerOnCloud(*iTarget.m_pSurface, query);
    else if (iTarget.m_Type == ComponentKind::Mesh)
        partner = PartnerOnMesh(*iTarget.m_pTriangleSearch, query, iContext.m_Offset);
    else
        partner = PartnerOnPolyline(*iTarget.m_Polyline, query);
    // Tested before the way back to the world, so an invalid foot counts as no partner.
    if (!partner || !partner->Point.IsValid()) return {};
    partner->Point = iTarget.Placement() * partner->Point;
    if (partner->Normal) partner->Normal = (iTarget.Placement() * *partner->Normal).Normalized();
    return partner;
}

}  // namespace kyl::Algo::Registration

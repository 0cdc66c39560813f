// At an edge or a vertex the side is told by the sum of the unit normals around, each weighted by the angle that its
// triangle has there. Of all weights, only these give the right side however sharp the shape and however unequal its
// triangles (Baerentzen and Aanaes, 2005).
#include "kyl/data/primitive/PointOnMesh.h"

#include <algorithm>

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/primitive/TriangleFeet_internal.h"
#include "kyl/data/primitive/TriangleUtils.h"

namespace kyl::Data::Primitive {

namespace {

GVector3 NormalAtCorner(const Triangle& start, int corner) {
    GVector3 sum;
    const auto add = [&sum](const Triangle& t, int c) {
        const GVector3 a = t.Corner(NextCorner(c)) - t.Corner(c), b = t.Corner(PreviousCorner(c)) - t.Corner(c);
        const GVector3 normal = Cross(a, b);
        sum += std::atan2(normal.Length(), Dot(a, b)) * normal.Normalized();
    };
    WalkFan(&start, start.Vertex[corner], add, true);
    return sum;
}

PointOnMesh FindFlatFoot(const GPointDouble& p, const Triangle& t, int where) {
    PointOnMesh found{&t, where, &t, p, t.GetNormal(1), {}};
    if (where < 0) {
        found.Foot -= Dot(p - t.Corner(0), found.Normal) * found.Normal;
    } else if (where < Triangle::Location::FirstCorner) {
        found.Foot = FootOnEdge(t, where, p);
        if (const Triangle* const other = t.Neighbor[where]) found.Normal += other->GetNormal(1);
    } else {
        found.Foot = t.Corner(where - Triangle::Location::FirstCorner);
        found.Normal = NormalAtCorner(t, where - Triangle::Location::FirstCorner);
    }
    found.Way = p - found.Foot;
    return found;
}

// The foot on the smooth patch over one triangle.
struct PatchFoot {
    static constexpr double LeastCosine = 0.9f;  // between the triangle's normal and an averaged one of a corner

    PointOnMesh Found;
    int Result;                        // 0 within the triangle, 1 beyond, else there is none
    int Exit = -1;                     // the edge beyond which it lies, if there is just one
    const Triangle* Across = nullptr;  // that edge

    PatchFoot(const GPointDouble& p, const Triangle& t, const Triangle& nearest, int where)
        : Found{&nearest, where, &t, {}, {}, {}, std::array<double, 3>{}} {
        std::array<double, 3>& weights = *Found.PatchWeights;
        Result = t.ProjPtTriSurf(p, LeastCosine, Found.Foot, &Found.Normal, weights.data(), true);
        Found.Way = p - Found.Foot;
        for (int i = 0; i < 3 && Result == 1; ++i) {
            if (weights[i] < 0.0 && weights[NextCorner(i)] > 0.0 && weights[PreviousCorner(i)] > 0.0) {
                Exit = NextCorner(i);
                Across = t.Neighbor[Exit];
            }
        }
    }
};

// Follows the foot over one edge at most.
std::optional<PointOnMesh> FindSmoothFoot(const GPointDouble& p, const Triangle& t, int where) {
    const PatchFoot first(p, t, t, where);
    if (first.Result > 1 || (first.Result == 1 && first.Exit < 0)) return {};
    if (!first.Across) return first.Found;

    const PatchFoot second(p, *first.Across, t, where);
    if (second.Result > 1) return {};
    if (second.Result == 0) return second.Found;
    if (!second.Across) return first.Found;
    if (second.Across != &t) return {};
    return second.Found.SquareDistance() < first.Found.SquareDistance() ? second.Found : first.Found;
}

}  // namespace

PointOnMesh PointOnMesh::Below(const GPointDouble& p, const Triangle& nearest, int where) {
    if (TriangleUtils::HasExactNormals(nearest)) {
        if (const std::optional<PointOnMesh> smooth = FindSmoothFoot(p, nearest, where)) return *smooth;
    }
    return FindFlatFoot(p, nearest, where);
}

PointOnMesh PointOnMesh::Inside(const GPointDouble& p, const Triangle& t, const GPointDouble& foot) {
    return {&t, -1, &t, foot, t.GetNormal(1), p - foot};
}

std::array<double, 3> PointOnMesh::Weights() const {
    if (PatchWeights) return *PatchWeights;
    std::array<double, 3> weights{};
    if (IsOnVertex()) {
        weights[Where - Triangle::Location::FirstCorner] = 1.0;
    } else if (Where >= 0) {
        const GVector3 edge = Face->Corner(NextCorner(Where)) - Face->Corner(Where);
        const double along = Dot(Foot - Face->Corner(Where), edge), square = edge.SquareLength();
        weights[NextCorner(Where)] = square > 0.0 ? std::clamp(along / square, 0.0, 1.0) : 0.0;
        weights[Where] = 1.0 - weights[NextCorner(Where)];
    } else {
        GPointDouble same;
        Face->ProjPtTri(Foot, nullptr, same, weights.data());
    }
    return weights;
}

bool PointOnMesh::IsOnFreeEdge() const {
    return Where >= 0 && Where < Triangle::Location::FirstCorner && !Nearest->Neighbor[Where];
}

bool PointOnMesh::IsOnBorder() const {
    if (!IsOnVertex()) return IsOnFreeEdge();
    return !Nearest->Neighbor[Where - Triangle::Location::FirstCorner] ||
           !Nearest->Neighbor[PreviousCorner(Where - Triangle::Location::FirstCorner)];
}

}  // namespace kyl::Data::Primitive

// Long edges may lie on the other mesh in part, so their stretches are judged one by one. Beside a border that should
// be left, any other may be, too: the outlines of two scans that run side by side become one of both.
#include "kyl/algo/fusion/stitch/LastingBorder_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numeric>

#include "kyl/algo/fusion/stitch/FreeEdge_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Surface::Details::BoxTree;
using Data::Surface::Details::Widened;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

constexpr int Stretches = 4;         // of an edge
constexpr double MostMotion = 3.0;   // tolerances that a border may have moved
constexpr double OwnReach = 0.7;     // of the tolerance: what lies beyond a border of the same mesh
constexpr double AlikeCosine = 0.5;  // 60 degrees
constexpr double Rounding = 1e-9;    // of a barycentric weight, on an edge
constexpr double Beside = 1e-3;      // of the tolerance: off an edge, but still in a narrow gap
constexpr double Alongside = 0.02;   // of an edge: triangles that only end near it are farther from its middle

bool IsAlike(const Triangle& t, const GVector3& normal) { return Dot(normal, t.GetNormal(1)) >= AlikeCosine; }

bool LiesOn(const Mesh& mesh, const GPointDouble& p, const GVector3& normal, const Reach& reach) {
    const MeshPoint foot = NearestPoint(mesh, p, normal, reach);
    return foot && !IsAtBorder(foot) &&
           IsAnyAround(foot, p, reach.MaxDistance, [&](const Triangle& t) { return IsAlike(t, normal); });
}

// The middles of free edges that triangles touch, or nearly so, which don't hang on theirs; but for the back of a thin
// wall.
std::vector<GPointDouble> FindOpenSeams(const Mesh& mesh, double tolerance) {
    const std::vector<FreeEdge> edges = FreeEdgesOf(CoreOf(mesh));
    if (edges.empty()) return {};
    const auto& triangles = CoreOf(mesh).Triangles;
    std::vector<std::uint32_t> indices(triangles.size());
    std::iota(indices.begin(), indices.end(), 0u);
    const BoxTree tree(indices, [&](std::uint32_t i) {
        GBBox box;
        for (const MeshVertex* const v : triangles[i]->Vertex) box.Update(v->Position);
        return box;
    });
    std::vector<GPointDouble> seams;
    for (const FreeEdge& edge : edges) {
        const GPointDouble p = edge.At(0.5);
        const double reach = std::min(tolerance, Alongside * (edge.At(1.0) - edge.At(0.0)).Length());
        const bool isOpen = tree.MeetsAny(Widened(GBBox(p, p), reach), [&](std::uint32_t i) {
            const Triangle& t = *triangles[i];
            const auto hangsOn = [&](const MeshVertex* v) { return t.FindVertexIndex(v) >= 0; };
            return std::ranges::none_of(edge.Face->Vertex, hangsOn) &&
                   Dot(t.GetNormal(1), edge.Face->GetNormal(1)) > -AlikeCosine &&
                   (NearestPointIn(t, p) - p).Length() <= reach;
        });
        if (isOpen) seams.push_back(p);
    }
    return seams;
}

}  // namespace

LastingBorder::LastingBorder(const Mesh& base, const Mesh& overlapping, double tolerance)
    : m_Reach{tolerance, /*KeepTriangleOrientation=*/true} {
    Add(base, overlapping);
    Add(overlapping, base);
    for (const Mesh* const mesh : {&base, &overlapping})
        std::ranges::copy(FindOpenSeams(*mesh, tolerance), std::back_inserter(m_OpenSeams));
}

void LastingBorder::Add(const Mesh& mesh, const Mesh& other) {
    const Reach own{OwnReach * m_Reach.MaxDistance, /*KeepTriangleOrientation=*/true};
    const std::vector<FreeEdge> edges = FreeEdgesOf(CoreOf(mesh));
    std::vector<std::array<bool, Stretches + 1>> lasts(edges.size());
    ParallelForEach(Indices(edges), [&](std::size_t i) {
        const GVector3 normal = edges[i].Face->GetNormal(1), outwards = edges[i].Outwards();
        for (int k = 0; k <= Stretches; ++k) {
            const GPointDouble p = edges[i].At(double(k) / Stretches);
            // Where the mesh itself goes on beyond its border, that is no seam to be.
            lasts[i][k] =
                !LiesOn(other, p, normal, m_Reach) || LiesOn(mesh, p + m_Reach.MaxDistance * outwards, normal, own);
        }
    });
    for (std::size_t i = 0; i < edges.size(); ++i)
        for (int k = 0; k < Stretches; ++k)
            if (lasts[i][k] || lasts[i][k + 1])
                m_Segments.emplace_back(edges[i].At(double(k) / Stretches), edges[i].At(double(k + 1) / Stretches));
}

bool LastingBorder::IsExceededBy(Mesh& sewn) const {
    std::vector<std::uint32_t> indices(m_Segments.size());
    std::iota(indices.begin(), indices.end(), 0u);
    const double reach = MostMotion * m_Reach.MaxDistance;
    std::vector<std::uint32_t> seams(m_OpenSeams.size());
    std::iota(seams.begin(), seams.end(), 0u);
    const BoxTree known(seams, [&](std::uint32_t i) { return Widened(GBBox(m_OpenSeams[i], m_OpenSeams[i]), reach); });
    const auto isNew = [&](const GPointDouble& p) {
        return !known.MeetsAny({p, p}, [&](std::uint32_t i) { return (m_OpenSeams[i] - p).Length() <= reach; });
    };
    if (std::ranges::any_of(FindOpenSeams(sewn, m_Reach.MaxDistance), isNew)) return true;
    const BoxTree tree(indices, [&](std::uint32_t i) {
        return Widened(
            GBBox(m_Segments[i].first, m_Segments[i].first) + GBBox(m_Segments[i].second, m_Segments[i].second), reach);
    });
    const auto isExpected = [&](const GPointDouble& p) {
        return tree.MeetsAny({p, p}, [&](std::uint32_t i) {
            const auto& [a, b] = m_Segments[i];
            return Partition::Segment::CapsuleTree::SquareDistance(p, a, b) <= reach * reach;
        });
    };
    std::vector<std::pair<FreeEdge, GPointDouble>> others;
    for (const FreeEdge& edge : FreeEdgesOf(CoreOf(sewn)))
        for (const double share : {0.25, 0.5, 0.75})
            if (const GPointDouble p = edge.At(share); !isExpected(p)) others.emplace_back(edge, p);
    if (others.empty()) return false;

    sewn.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const Reach far{reach / AlikeCosine, /*KeepTriangleOrientation=*/true};  // on a slope, the way there is longer
    return !std::ranges::all_of(others, [&](const auto& other) {
        const auto& [edge, p] = other;
        const GVector3 normal = edge.Face->GetNormal(1);
        const MeshPoint hit = NearestHit(sewn, p + Beside * m_Reach.MaxDistance * edge.Outwards(), normal, far);
        return hit && std::ranges::min(WeightsIn(*hit.Face, hit.Point)) >= -Rounding && IsAlike(*hit.Face, normal) &&
               std::abs(Dot(p - hit.Point, hit.Face->GetNormal(1))) <= reach;
    });
}

}  // namespace kyl::Algo::Fusion::Stitch

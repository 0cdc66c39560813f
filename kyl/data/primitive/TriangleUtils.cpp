// Sampling cuts a triangle into four, at the middles of its edges, until the parts are narrower than the step. On
// request the points are lifted onto the curved patch that the corners' normals span.
#include "kyl/data/primitive/TriangleUtils.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/ContourProjection.h"
#include "kyl/data/primitive/KylTriangleSurf.h"
#include "kyl/data/primitive/TriangleSamples_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/LargePages.h"

namespace kyl::Data::Primitive {

// ---- A region ----

Mesh TriangleUtils::ExtractFromSeed(const Triangle& seed, const GPointDouble& centre, double radius,
                                    const GVector3* axis) {
    const GPolyhedron* const mesh = seed.Owner;
    if (!mesh || !mesh->Triangles.IsPresent(&seed)) return Mesh();

    const GVector3 unit = axis ? axis->Normalized() : GVector3();
    const auto isNear = [&](const MeshVertex* v) {
        const GVector3 from = v->Position - centre;
        const double along = Dot(from, unit);
        return from.SquareLength() - along * along <= radius * radius;
    };
    std::vector<bool> isReached(mesh->Triangles.size());
    Collection::TableSimpleOf<const Triangle> region;
    const auto reach = [&](const Triangle& t) {
        isReached[t.TableIndex] = true;
        if (&t == &seed || std::all_of(t.Vertex, t.Vertex + 3, isNear)) region.Add(&t);
    };
    reach(seed);
    for (std::uint32_t i = 0; i < region.size(); ++i)
        for (const Triangle* const n : region[i]->Neighbor)
            if (mesh->Triangles.IsPresent(n) && !isReached[n->TableIndex]) reach(*n);

    std::unique_ptr<GPolyhedron> part = mesh->GetSubPolyUncompacted(region, true);
    if (part) part->CompactTables();
    return Mesh(std::move(part));
}

// ---- Lines ----

int TriangleUtils::ProjLine(const Triangle& t, const GVector3* direction, const GPointDouble& a, const GPointDouble& b,
                            bool line, GPointDouble* points, int* codes, double* parameters, int* inner,
                            double* squareDistance) {
    GPointDouble ends[2];
    double places[2] = {};
    const int count = Math::Projection::ProjLineContour(t, direction, a, b, line, ends, codes, places, inner);
    if (count > 0 && points) std::copy_n(ends, count, points);
    if (count == 2) {
        const auto distance = [&](int i) { return (a + places[i] * (b - a) - ends[i]).SquareLength(); };
        if (squareDistance) *squareDistance = std::min(distance(0), distance(1));
        if (parameters) std::copy_n(places, 2, parameters);
        return LineProjection::Segment;
    }
    if (direction) return count;

    Line::Multiline beside;
    std::vector<int> besideCodes;
    std::vector<double> besideParameters;
    if (Math::Projection::ProjLineEdge(t, a, b, line, &beside, &besideCodes, &besideParameters, squareDistance) == 0)
        return LineProjection::None;
    if (points) std::copy_n(std::as_const(beside).begin(), 2, points);
    if (codes) std::copy_n(besideCodes.begin(), 2, codes);
    if (parameters) std::copy_n(besideParameters.begin(), 2, parameters);
    return LineProjection::OnClosestEdge;
}

// ---- Sampling ----

namespace {

class Sampler {
public:
    using Corners = std::array<GPointDouble, 3>;
    using Edges = std::array<bool, 3>;  // which edges get points here; those of others come from elsewhere

    Sampler(double step, const TriangleUtils::StepWithin& stepWithin, const KylTriangleSurf* patch,
            std::vector<GPointDouble>& out)
        : m_Step(step), m_StepWithin(stepWithin), m_Patch(patch), m_Out(out) {}

    // Cuts the triangle into four at the middles of its edges, until it is narrow. Then its longest edge gets points.
    void SampleTriangle(const Corners& corners, const Edges& isSampled) const {
        std::size_t i = 0;
        double longest = 0.0;
        for (const std::size_t k : {0, 1, 2}) {
            const double square = (corners[(k + 1) % 3] - corners[k]).SquareLength();
            if (square >= longest) longest = square, i = k;
        }
        const double step = m_StepWithin ? m_StepWithin(corners[0], std::sqrt(longest)) : m_Step;
        if (!(step * step <= longest)) return;

        const GPointDouble &u = corners[i], &w = corners[(i + 1) % 3], &apex = corners[(i + 2) % 3];
        const bool onUw = isSampled[i], onWa = isSampled[(i + 1) % 3], onAu = isSampled[(i + 2) % 3];
        const double squareHeight = Cross(w - u, apex - u).SquareLength() / longest;
        if (!(squareHeight >= step * step)) {
            if (onUw) SampleSegment(u, w);
            return;
        }
        const GPointDouble uw = OnSurface((u + w) * 0.5), wa = OnSurface((w + apex) * 0.5);
        const GPointDouble au = OnSurface((apex + u) * 0.5);
        if (onUw) AppendLarge(m_Out, uw);
        if (onWa) AppendLarge(m_Out, wa);
        if (onAu) AppendLarge(m_Out, au);
        SampleTriangle({u, uw, au}, {onUw, true, onAu});
        SampleTriangle({w, wa, uw}, {onWa, true, onUw});
        SampleTriangle({apex, au, wa}, {onAu, true, onWa});
        SampleTriangle({uw, wa, au}, {false, false, false});
    }

    void SampleSegment(const GPointDouble& start, const GPointDouble& end) const {  // without its ends
        constexpr double MostEvenSteps = 16.0;  // where the step varies, longer segments are halved first
        const double length = (end - start).Length();
        const GPointDouble middle = (start + end) * 0.5;
        const double parts = std::ceil(length / (m_StepWithin ? m_StepWithin(middle, length / 2.0) : m_Step));
        if (m_StepWithin && parts > MostEvenSteps && std::isfinite(parts) && middle != start && middle != end) {
            SampleSegment(start, middle);
            AppendLarge(m_Out, OnSurface(middle));
            return SampleSegment(middle, end);
        }
        for (double i = 1.0; i < parts; ++i) AppendLarge(m_Out, OnSurface(start + i / parts * (end - start)));
    }

private:
    GPointDouble OnSurface(const GPointDouble& p) const {
        GPointDouble projected = p;
        if (m_Patch) m_Patch->ProjPtTriSurf(p, projected, /*normal=*/nullptr, /*weights=*/nullptr, /*inside=*/true);
        return projected;
    }

    double m_Step;
    const TriangleUtils::StepWithin& m_StepWithin;  // may be empty
    const KylTriangleSurf* m_Patch;                 // may be null
    std::vector<GPointDouble>& m_Out;
};

// The directions in which the corners face; empty when one has no normal.
std::optional<std::array<GVector3, 3>> CornerNormals(const Triangle& t, const GVector3& normal) {
    constexpr double leastCosine = 0.9;  // else an averaged normal comes from beyond a sharp edge
    std::array<GVector3, 3> normals;
    for (std::size_t i = 0; i < 3; ++i) {
        const int kind = t.Vertex[i]->GetCompressedNormal(normals[i]);
        if (kind < 0) return {};
        if (kind == 1 && Dot(normals[i], normal) < leastCosine) normals[i] = normal;
    }
    return normals;
}

}  // namespace

bool TriangleUtils::HasExactNormals(const Triangle& t) {
    return std::ranges::all_of(
        t.Vertex, [](const MeshVertex* v) { return v->GetCompressedNormalType() == MeshVertex::NormalKind::Exact; });
}

void TriangleUtils::Sample(const Triangle& t, double step, Cloud::PointCloud& out, short options, double offset) {
    Sample(t, step, {}, out, options, offset);
}

void TriangleUtils::Sample(const Triangle& t, double step, const StepWithin& stepWithin, Cloud::PointCloud& out,
                           short options, double offset) {
    std::vector<GPointDouble> samples;
    AppendSamples(t, step, stepWithin, options, offset, samples);
    for (const GPointDouble& p : samples) out.AddPoint(p);
}

void AppendSamples(const Triangle& t, double step, const TriangleUtils::StepWithin& stepWithin, short options,
                   double offset, std::vector<GPointDouble>& out) {
    const GVector3 normal = t.GetNormal(1);
    const auto normals = options & TriangleUtils::OnSmoothPatch ? CornerNormals(t, normal) : std::nullopt;
    std::array<GPointDouble, 3> corners;
    for (std::size_t i = 0; i < 3; ++i) corners[i] = t.Corner(int(i)) + offset * (normals ? (*normals)[i] : normal);
    // Moved inwards too far, it is turned over.
    if (normals && offset != 0.0 && Dot(GVector3(corners[0], corners[1], corners[2], false), normal) < 0.0) return;

    std::optional<KylTriangleSurf> patch;
    if (normals) {
        const auto& [n0, n1, n2] = *normals;
        patch.emplace(corners[0], corners[1], corners[2], n0, n1, n2, 1.0, nullptr);
    }
    if (options & TriangleUtils::WithCorners) out.insert(out.end(), corners.begin(), corners.end());
    if (!(step > 0.0)) return;
    const Sampler sampler(step, stepWithin, patch ? &*patch : nullptr, out);
    // Free edges get points at equal distances.
    sampler.SampleTriangle(corners, {t.Neighbor[0] != nullptr, t.Neighbor[1] != nullptr, t.Neighbor[2] != nullptr});
    for (std::size_t i = 0; i < 3; ++i)
        if (!t.Neighbor[i]) sampler.SampleSegment(corners[i], corners[(i + 1) % 3]);
}

// ---- Links ----

std::vector<MeshVertex*> TriangleUtils::SetNeighbors(Triangle& t, Triangle* first, Triangle* second, Triangle* third) {
    std::vector<MeshVertex*> replaced;
    Triangle* const neighbours[3] = {first, second, third};
    std::copy_n(neighbours, 3, t.Neighbor);
    for (int k = 0; k < 3; ++k) {
        Triangle* const n = t.Neighbor[k];
        if (!n) continue;
        MeshVertex* const start = t.Vertex[k];
        const int edge = n->FindVertexIndex(t.Vertex[NextCorner(k)]);
        MeshVertex* const twin = edge < 0 ? nullptr : n->Vertex[NextCorner(edge)];
        if (!twin || (twin != start && !(*twin == *start))) {
            t.Neighbor[k] = nullptr;
            continue;
        }
        if (twin != start) {
            std::vector<Triangle*> users = {n};
            if (t.Owner)
                users.insert(users.end(), t.Owner->Triangles.begin(), t.Owner->Triangles.end());
            else
                n->TriangleAroundVertex(twin, users);
            const auto hasBoth = [&](const Triangle* user) {
                return user && user->FindVertexIndex(twin) >= 0 && user->FindVertexIndex(start) >= 0;
            };
            if (hasBoth(&t) || std::ranges::any_of(users, hasBoth)) {  // it would be left with two corners
                t.Neighbor[k] = nullptr;
                continue;
            }
            for (Triangle* const user : users)
                if (user) std::replace(user->Vertex, user->Vertex + 3, twin, start);
            twin->TriUsing = nullptr;
            replaced.push_back(twin);
        }
        n->Neighbor[edge] = &t;
        t.SetAttribEdge(k, n->GetAttribEdge(edge));
    }
    return replaced;
}

}  // namespace kyl::Data::Primitive

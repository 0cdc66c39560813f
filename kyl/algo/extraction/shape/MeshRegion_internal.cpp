/*
 * Grows connected regions of mesh triangles around seeds and fits a shape to them in turn. Each
 * region has a pass number, and triangles and vertices are stamped with it, so a new region starts
 * without clearing the arrays. GrowAndRefit takes over the region its grower holds, so a caller
 * has to fill that first, through Start or Take.
 */
#include "kyl/algo/extraction/shape/MeshRegion_internal.h"

#include <algorithm>

#include "kyl/algo/extraction/shape/Fits_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {

std::vector<Triangle*> TrianglesUnder(const Mesh& mesh, std::span<const GPointDouble> seeds) {
    std::vector<Triangle*> triangles;
    for (const GPointDouble& seed : seeds) {
        Triangle* const hit = Projection::ProjectPointOnMesh::Compute({mesh, seed}).Output.ProjectionTriangle;
        if (hit && std::ranges::find(triangles, hit) == triangles.end()) triangles.push_back(hit);
    }
    return triangles;
}

// Stamps begin at 0 and the first pass is 1, so nothing counts as visited yet. The sizes are fixed
// here: the mesh must not gain triangles or vertices while the grower is in use.
RegionGrower::RegionGrower(const Mesh& mesh)
    : m_VisitedIn(mesh.GetTriangleCount()), m_Verdicts(mesh.GetVertexCount()) {}

void RegionGrower::Start(std::span<Triangle* const> triangles) {
    ++m_Pass;
    m_Region = {};
    for (Triangle* const triangle : triangles) {
        if (Visit(triangle)) Take(*triangle);
    }
}

bool RegionGrower::Visit(const Triangle* triangle) {
    // Marks the triangle even if it is refused afterwards, so it is tested once per pass at most.
    return triangle && std::exchange(m_VisitedIn[triangle->TableIndex], m_Pass) != m_Pass;
}

void RegionGrower::Take(Triangle& triangle) {
    m_Region.Triangles.push_back(&triangle);
    for (const MeshVertex* const vertex : triangle.Vertex) Accepts(*vertex, [](const GPointDouble&) { return true; });
}

bool RegionGrower::Accepts(const MeshVertex& vertex, const PointTest& isOnShape) {
    Verdict& verdict = m_Verdicts[vertex.TableIndex];
    if (verdict.Pass != m_Pass) {
        // The verdict is kept for the pass, so a vertex shared by six triangles is tested once and
        // listed once.
        verdict = {m_Pass, isOnShape(vertex.Position)};
        if (verdict.IsOnShape) m_Region.Points.push_back(vertex.Position);
    }
    return verdict.IsOnShape;
}

MeshRegion RegionGrower::Grow(std::span<Triangle* const> from, const PointTest& isOnShape,
                              const TriangleTest& mayEnter) {
    // Empties m_Region before it reads the triangles, so these must not be a view into that
    // region.
    Start(from);
    const auto accepts = [&](const MeshVertex* vertex) { return Accepts(*vertex, isOnShape); };
    // The list is also the queue, and it grows inside the loop; an index stays good when the
    // vector moves its storage.
    for (std::size_t next = 0; next < m_Region.Triangles.size(); ++next) {
        for (Triangle* const beside : m_Region.Triangles[next]->Neighbor) {
            if (Visit(beside) && (!mayEnter || mayEnter(*beside)) && std::ranges::all_of(beside->Vertex, accepts))
                m_Region.Triangles.push_back(beside);
        }
    }
    return std::move(m_Region);
}

std::optional<SettledRegion> GrowAndRefit(RegionGrower& grower, std::span<Triangle* const> seeds,
                                          const RefittedShape& shape, Thermometer* progress) {
    General::ThermProgress steps(progress, shape.MostRefits + 1.0);
    SettledRegion settled{std::move(grower.Region()), {}};
    for (int refits = 0;; ++refits) {
        if (!shape.Fit(LocalCloudOf(settled.Fitted.Points))) return {};
        steps.Progress(steps.GetStep(), ProgressMode::Increment);
        if (refits == shape.MostRefits) {
            settled.LastPoints = settled.Fitted.Points;
            return settled;
        }
        const bool goesOn = refits == 0 && shape.KeepsFirstRegion;
        MeshRegion grown = grower.Grow(goesOn ? settled.Fitted.Triangles : seeds, shape.IsOn, shape.MayEnter);
        // With regions of 10, 25 and then 24 points, the shape is fitted to 10 and to 25; the 24
        // are returned only as LastPoints.
        if (grown.Points.size() <= settled.Fitted.Points.size()) {
            settled.LastPoints = std::move(grown.Points);
            return settled;
        }
        settled.Fitted = std::move(grown);
    }
}

}  // namespace kyl::Algo::Extraction

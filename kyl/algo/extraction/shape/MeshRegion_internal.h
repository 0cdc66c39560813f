// Regions of a mesh that grow over the triangles whose vertices all lie on a shape. Nothing is written to the mesh.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Extraction {

struct MeshRegion {
    std::vector<Triangle*> Triangles;
    // Their vertices, each once. Also some that lie on the shape, of refused triangles beside them.
    std::vector<GPointDouble> Points;
};

// The triangles nearest to the seeds, each once. Seeds that aren't valid have none.
std::vector<Triangle*> TrianglesUnder(const Mesh& mesh, std::span<const GPointDouble> seeds);

// Makes one region after the other; each costs by its own size, not by that of the mesh.
class RegionGrower {
public:
    using PointTest = std::function<bool(const GPointDouble&)>;
    using TriangleTest = std::function<bool(const Triangle&)>;

    explicit RegionGrower(const Mesh& mesh);

    // Begins anew, with these triangles.
    void Start(std::span<Triangle* const> triangles);
    bool Visit(const Triangle* triangle);  // false for null, and for one that was visited since the start
    void Take(Triangle& triangle);         // untested
    MeshRegion& Region() { return m_Region; }

    // Begins anew, and spreads from the triangles across edges.
    MeshRegion Grow(std::span<Triangle* const> from, const PointTest& isOnShape, const TriangleTest& mayEnter = {});

private:
    bool Accepts(const MeshVertex& vertex, const PointTest& isOnShape);

    struct Verdict {
        std::uint32_t Pass : 31 = 0;
        std::uint32_t IsOnShape : 1 = 0;
    };
    std::uint32_t m_Pass = 0;
    std::vector<std::uint32_t> m_VisitedIn;  // the last pass, by the index of the triangle
    std::vector<Verdict> m_Verdicts;         // by the index of the vertex
    MeshRegion m_Region;
};

struct RefittedShape {
    std::function<bool(const GCloud& points)> Fit;  // false when that fails
    RegionGrower::PointTest IsOn;                   // by the last fit
    int MostRefits;
    // The first growth goes on from the whole first region instead of the seeds: a first fit that is a little off may
    // leave these out, and nothing would grow.
    bool KeepsFirstRegion = false;
    RegionGrower::TriangleTest MayEnter = {};  // by the last fit
};

struct SettledRegion {
    MeshRegion Fitted;                     // that the shape was last fitted to
    std::vector<GPointDouble> LastPoints;  // of the last growth, which was no larger
};

// Fits the shape to the region that the grower holds; then grows a region from the seeds and refits in turn, as long as
// it gains vertices. Nothing when a fit fails.
std::optional<SettledRegion> GrowAndRefit(RegionGrower& grower, std::span<Triangle* const> seeds,
                                          const RefittedShape& shape, Thermometer* progress);

}  // namespace kyl::Algo::Extraction

// The points come in random order, and one is kept when it lies outside the convex hull of those before it. Few do, and
// all corners of the final hull are among them. Their Delaunay triangulation is the mesh.
#include <numeric>
#include <set>

#include "kyl/algo/reconstruction/constraint/ConstrainedDelaunay2D.h"
#include "kyl/algo/reconstruction/constraint/MeshPointsAlongDirection_internal.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/MeshFromArrays.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/geometry/Predicates.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Cloud {

using Algo::Reconstruction::ConstrainedDelaunay2D;
using Math::Algebra::Point2D;
using Math::Utility::Predicates::Orient;

namespace {

// The lower half of a convex hull that grows: a monotone chain.
class LowerHull {
public:
    // False when the point lies on or above it.
    bool Add(const Point2D& p) {
        auto at = m_Chain.lower_bound(p);
        if (at != m_Chain.end()) {
            if (!m_Chain.key_comp()(p, *at)) return false;
            if (at != m_Chain.begin() && Orient(*std::prev(at), *at, p) >= 0) return false;
        }
        at = m_Chain.insert(at, p);
        while (std::next(at) != m_Chain.end() && IsNeedless(std::next(at))) m_Chain.erase(std::next(at));
        while (at != m_Chain.begin() && IsNeedless(std::prev(at))) m_Chain.erase(std::prev(at));
        return true;
    }

private:
    bool IsNeedless(std::set<Point2D>::const_iterator corner) const {
        const auto next = std::next(corner);
        return corner != m_Chain.begin() && next != m_Chain.end() && Orient(*std::prev(corner), *corner, *next) <= 0;
    }

    std::set<Point2D> m_Chain;
};

std::unique_ptr<GPolyhedron> Triangulate(const std::vector<GPointDouble>& points, const std::vector<Point2D>& places) {
    auto result = std::make_unique<GPolyhedron>();
    if (points.size() < 3) return result;
    const auto [output, code] = ConstrainedDelaunay2D::Compute({places});
    if (code != ConstrainedDelaunay2D::ExitCode::Success) throw Exception::ImpossibleOperation();
    std::vector<unsigned> corners;
    for (const auto& t : output.Triangles) corners.insert(corners.end(), t.begin(), t.end());
    if (corners.empty()) return result;

    result = Algo::Reconstruction::MeshFromArrays(points, corners, /*addIndexExtraData=*/false, nullptr);
    Mesh handle(result.get(), Conversion::DontTakeOwnership());
    Algo::Reconstruction::BuildNeighborhood(handle);
    return result;
}

}  // namespace

std::unique_ptr<GPolyhedron> GCloud::ConvexMesh(GVector3 direction, Thermometer* progress, char*) const {
    direction = direction.Normalized();
    Matrix3x3 frame;
    if (std::abs(direction.z - 1.0) >= 1e-13 && frame.InitLandmarkZ(direction) != 0) frame = Matrix3x3();

    std::vector<GPointDouble> points;
    points.reserve(GetNumber());
    for (const GPointDouble& p : CloudRange(*this, Component::Coordinate()))
        if (p.IsValid()) points.push_back(p);
    std::vector<std::uint32_t> order(points.size());
    std::iota(order.begin(), order.end(), 0u);
    Surface::ShuffleIndices(order, 0);

    General::ThermProgress steps(progress, double(points.size()));
    LowerHull lower, upper;  // the upper one is turned by half a turn
    std::vector<GPointDouble> kept;
    std::vector<Point2D> places;
    for (const std::uint32_t i : order) {
        const GVector3 seen = frame * (points[i] - points[order.front()]);
        const bool isBelow = lower.Add({seen.x, seen.y}), isAbove = upper.Add({-seen.x, -seen.y});
        if (isBelow || isAbove) {
            kept.push_back(points[i]);
            places.push_back({seen.x, seen.y});
        }
        steps.Progress(1.0, ProgressMode::Increment);
    }
    return Triangulate(kept, places);
}

}  // namespace kyl::Data::Cloud

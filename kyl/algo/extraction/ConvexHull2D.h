// The convex hull of a cloud as seen along a direction: the polygon around the shadows of all its points.
//
//     const auto [output, code] = ConvexHull2D::Compute({cloud, GVector3::ZDir, origin});
//
// It runs clockwise, seen from the tip of the normal, and is closed from three vertices on: points on a line give its
// two ends, and points that coincide give one. A point that lies outside an edge by no more than the accuracy
// (AccuracyWithin.h) makes no vertex; one in the middle of a straight edge may. Points that aren't finite are left out.
//
// Each vertex costs two searches for a highest point. For a large cloud with a round outline, give it a search octree.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/Result.h"

namespace kyl::Algo::Extraction {

struct ConvexHull2D {
    struct Input {
        const PointCloud& InitialCloud;
        const GVector3& PlaneNormal;      // of any length
        const GPointDouble& PlanePoint;   // for a planar hull only
        bool IsConvexHullPlanar = false;  // projected onto the plane; else its vertices are points of the cloud
        Thermometer* TheThermometer = nullptr;
    };
    struct Output {
        Multiline ConvexHull;  // empty on failure
    };
    enum class ExitCode : std::uint32_t {
        Success = 0,
        NotEnoughPoints = 1,   // fewer than two
        InvalidNormal = 2,     // null, or not finite
        ProjectionFailed = 3,  // the normal is too short to project along, or the plane's point isn't finite
        UnexpectedError = 4,   // or a requested stop
    };
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);
};

namespace Details {

struct ConvexHullLine {
    GPointDouble Start, End;
};
using HullEdge = std::pair<GPointDouble, GPointDouble>;  // start and end; the outside is towards normal x (end - start)

// The point farthest outside an edge; false when that is within the accuracy of it.
bool FindPoint(const GCloud& cloud, const HullEdge& edge, const GVector3& normal, GPointDouble& farthest);
// Appends the edges of the hull that replace an edge on its outside, in walking order.
void QuickHull(const GCloud& cloud, const HullEdge& edge, const GVector3& normal, std::vector<ConvexHullLine>& lines,
               Thermometer* progress);
// Appends all edges of the hull, at least two. False for fewer than two points.
bool ComputeConvexHullLines(const GCloud& cloud, const GVector3& normal, std::vector<ConvexHullLine>& lines,
                            Thermometer* progress);
GMultiLine ConvexHullLinesToPolyline(const std::vector<ConvexHullLine>& lines);

}  // namespace Details
}  // namespace kyl::Algo::Extraction

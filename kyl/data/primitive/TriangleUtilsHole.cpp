// The triangle is halved across its longest edge again and again. Each time the cloud is asked for the point closest to
// the middle of that edge; a half that lies around this point needs no closer look.
#include <array>
#include <queue>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/math/geometry/Side2D.h"

namespace kyl::Data::Primitive {

using Math::Extraction::SideOfLine2D;

namespace {

// Part of a triangle that is still to be examined. Edge i goes from corner i to the next one.
struct Piece {
    std::array<GPointDouble, 3> corners;
    int depth;
    int longest = 0;
    double square = 0.0;  // of the longest edge

    Piece(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, int depth_)
        : corners{a, b, c}, depth(depth_) {
        for (int i = 0; i < 3; ++i) {
            const double length = (corners[std::size_t(NextCorner(i))] - corners[std::size_t(i)]).SquareLength();
            if (length > square) square = length, longest = i;
        }
    }
    bool operator<(const Piece& other) const { return square < other.square; }
};

}  // namespace

short TriangleUtils::IsOverHole(const Triangle& t, const Cloud::PointCloud& cloud, double distance, bool skipSmall,
                                GPointDouble* holePoint, double minimumCosine) {
    constexpr int deepest = 20;  // halvings: pieces of a millionth
    const double radius = distance / 2;
    const auto isNear = [radius](const GPointDouble& a, const GPointDouble& b) {
        return (b - a).SquareLength() <= radius * radius;
    };
    const GVector3 normal = t.GetNormal(1);
    const auto findNear = [&](const GPointDouble& p, GPointDouble& found) {
        const Cloud::GCloud& points = cloud.Convert();
        const short result = minimumCosine < 0.0
                                 ? points.GetClosestPoint(p, found, nullptr, radius, nullptr)
                                 : points.GetClosestPoint(p, found, normal, minimumCosine, nullptr, radius, nullptr,
                                                          Cloud::GCloud::VectorMode::ScanningDirection);
        return result == 0 && isNear(p, found);
    };

    std::priority_queue<Piece> pieces;
    pieces.emplace(t.Corner(0), t.Corner(1), t.Corner(2), 0);
    while (!pieces.empty()) {
        const Piece piece = pieces.top();
        pieces.pop();
        const GPointDouble& a = piece.corners[std::size_t(piece.longest)];
        const GPointDouble& b = piece.corners[std::size_t(NextCorner(piece.longest))];
        const GPointDouble& c = piece.corners[std::size_t(PreviousCorner(piece.longest))];
        const GPointDouble middle = (a + b) * 0.5;
        if (skipSmall && piece.depth == 0 && (isNear(a, middle) || isNear(middle, c))) return HolePlace::None;

        GPointDouble found;
        if (!findNear(middle, found)) {
            if (holePoint) *holePoint = middle;
            for (short i = 0; i < 3; ++i)
                if (!(SideOfLine2D(middle, t.Corner(i), t.Corner(NextCorner(i))) > 0.0))
                    return short(HolePlace::OnFirstEdge + i);
            return HolePlace::Inside;
        }
        if (piece.depth == deepest) continue;
        if (!isNear(found, c) || !isNear(found, a)) pieces.emplace(middle, c, a, piece.depth + 1);
        if (!isNear(found, c) || !isNear(found, b)) pieces.emplace(middle, b, c, piece.depth + 1);
    }
    return HolePlace::None;
}

}  // namespace kyl::Data::Primitive

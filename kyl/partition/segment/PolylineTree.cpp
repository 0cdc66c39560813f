// Segments that follow each other lie close together, so halving the polyline again and again gives tight boxes
// without any sorting.
#include "kyl/partition/segment/PolylineTree.h"

#include <utility>

#include "kyl/math/geometry/Side2D.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"

namespace kyl::Partition::Segment {

PolylineTree::PolylineTree(std::vector<GPointDouble> points) : m_Points(std::move(points)) {
    // Dropping a point joins its neighbours by one segment, so segment numbers refer to the points
    // kept, not to those passed in.
    std::erase_if(m_Points, [](const GPointDouble& p) { return !p.IsValid(); });
    // With fewer than two points there are no segments and m_Boxes stays empty, which the searches
    // take as nothing to find.
    if (GetSegmentCount() > 0) MakeBoxes(Root());
}

PolylineTree::Box PolylineTree::MakeBoxes(const Run& run) {
    Box box{m_Points[run.First], m_Points[run.First]};
    if (run.IsLeaf()) {
        // Segment i ends at point i + 1, so a leaf's box also includes the first point of the next
        // run.
        for (std::uint32_t i = run.First; i < run.End; ++i) box.Add(m_Points[i + 1]);
    } else {
        for (const Box& half : {MakeBoxes(run.Half(0)), MakeBoxes(run.Half(1))}) box.Add(half);
    }
    if (m_Boxes.size() <= run.Place) m_Boxes.resize(run.Place + 1);
    return m_Boxes[run.Place] = box;
}

double PolylineTree::SquareDistance(const GPointDouble& p, std::uint32_t segment) const {
    return CapsuleTree::SquareDistance(p, m_Points[segment], m_Points[segment + 1]);
}

std::optional<PolylineTree::Nearest> PolylineTree::FindFirstNearer(const GPointDouble& p, double squareBound) const {
    double square = 0.0;
    // The search stops at the first segment accepted, so square still holds the distance of the
    // one returned.
    const auto found = FindFirst([&](const Box& box) { return box.SquareDistanceTo(p) < squareBound; },
                                 [&](std::uint32_t i) { return (square = SquareDistance(p, i)) < squareBound; });
    return found ? std::optional(Nearest{*found, square}) : std::nullopt;
}

void PolylineTree::Approach(const Run& run, const GPointDouble& p, Nearest& nearest) const {
    if (run.IsLeaf()) {
        for (std::uint32_t i = run.First; i < run.End; ++i) {
            const double square = SquareDistance(p, i);
            // Comparing the index too makes the earlier segment win a tie, even when the later
            // half was visited first.
            if (std::pair(square, i) < std::pair(nearest.SquareDistance, nearest.Segment)) nearest = {i, square};
        }
        return;
    }
    const double squares[2] = {m_Boxes[run.Half(0).Place].SquareDistanceTo(p),
                               m_Boxes[run.Half(1).Place].SquareDistanceTo(p)};
    const int nearer = squares[1] < squares[0];
    // The nearer half goes first, since what it finds often rules out the other. Equality must
    // still descend, or an equally near segment with a lower number would be missed.
    for (const int i : {nearer, 1 - nearer})
        if (squares[i] <= nearest.SquareDistance) Approach(run.Half(i), p, nearest);
}

std::optional<PolylineTree::Nearest> PolylineTree::FindNearest(const GPointDouble& p, double squareBound) const {
    // The bound serves as a distance to beat; no index is below 0, so a segment exactly at the
    // bound isn't taken.
    Nearest nearest{0, squareBound};
    if (!m_Boxes.empty()) Approach(Root(), p, nearest);
    return nearest.SquareDistance < squareBound ? std::optional(nearest) : std::nullopt;
}

// Counts the segments that cross the ray from p towards +x: upwards as 1, downwards as -1.
int PolylineTree::WindingNumber(const GPointDouble& p) const {
    int turns = 0;
    FindFirst([&](const Box& box) { return box.Low.y <= p.y && p.y < box.High.y && p.x <= box.High.x; },
              [&](std::uint32_t i) {
                  const GPointDouble &a = m_Points[i], &b = m_Points[i + 1];
                  // Half-open in y, so a vertex level with p isn't counted twice and level
                  // segments give 0. For p = (1, 1) in the anticlockwise square from (0, 0) to (4,
                  // 4), the right side rises with p on its left and adds 1; the left side falls,
                  // also with p on its left, so the product is negative and it is skipped. The sum
                  // is 1.
                  const int rise = (p.y < b.y) - (p.y < a.y);
                  if (rise * Math::Extraction::SideOfLine2D(p, a, b) > 0.0) turns += rise;
                  // Never accepts a segment, so the search goes through all the runs that the ray
                  // may cross.
                  return false;
              });
    return turns;
}

}  // namespace kyl::Partition::Segment

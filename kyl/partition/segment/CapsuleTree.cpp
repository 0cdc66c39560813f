#include "kyl/partition/segment/CapsuleTree_internal.h"

namespace kyl::Partition::Segment {

CapsuleTree::CapsuleTree(std::vector<GPointDouble> points) {
    if (points.size() < 2 || !std::ranges::all_of(points, &GPointDouble::IsValid)) return;
    m_Points = std::move(points);
    MakeCapsules(Root());
}

double CapsuleTree::MakeCapsules(const Run& run) {
    const auto distanceToChord = [&](std::uint32_t i) {
        return std::sqrt(SquareDistance(m_Points[i], m_Points[run.First], m_Points[run.End]));
    };
    double radius = 0.0;
    if (run.IsLeaf()) {
        for (std::uint32_t i = run.First; i < run.End; ++i) radius = std::max(radius, distanceToChord(i));
    } else {
        // The chords of both halves meet in the middle, so no point of them is farther from this chord than that one.
        radius = std::max(MakeCapsules(run.Half(0)), MakeCapsules(run.Half(1))) + distanceToChord(run.Half(0).End);
    }
    if (m_Radii.size() <= run.Place) m_Radii.resize(run.Place + 1);
    return m_Radii[run.Place] = radius;
}

// Some twenty sums of coordinates make a radius. No point lies farther from the first one than the root's capsule goes.
double CapsuleTree::RoundingAt(const GPointDouble& p) const {
    if (m_Radii.empty()) return 0.0;
    const double largest = std::max({GVector3(p).MaxAbs(), GVector3(m_Points.front()).MaxAbs() + m_Radii[0],
                                     GVector3(m_Points.back()).MaxAbs() + m_Radii[0]});
    return 100.0 * std::numeric_limits<double>::epsilon() * largest;
}

}  // namespace kyl::Partition::Segment

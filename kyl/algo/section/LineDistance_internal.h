// The distance from the nearest of some polylines, as GradientPipe gives it, but sooner where these are few: from afar,
// capsules around their stretches say more than the cubes of an octree.
#pragma once

#include <span>
#include <vector>

#include "kyl/algo/section/InterfaceForGradLines.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"
#include "kyl/partition/segment/VoxBaseSegment3D.h"

namespace kyl::Algo::Section {

class LineDistance final : public InterfaceForGradLines {
public:
    explicit LineDistance(const std::vector<Multiline>& lines);

    bool HasSegments() const { return m_HasSegments; }
    double Value(const MeshVertex& vertex, const GradEdgePoint*) const override;

private:
    using Segment3D = Partition::Segment::Segment3D;
    struct Line {
        std::span<const Segment3D> Segments;
        Partition::Segment::CapsuleTree Tree;
    };
    static std::vector<Line> FewLinesOf(std::span<const Segment3D> segments);

    Partition::Segment::VoxBaseSegment3D m_Segments;
    bool m_HasSegments;
    std::vector<Line> m_FewLines;  // none when there are too many
};

}  // namespace kyl::Algo::Section

// A polyline that never changes, with a hierarchy of boxes over runs of its segments: for many questions about what
// lies near it. Unlike the segment grids it keeps the order of the segments, marks nothing, and serves any number of
// threads. Segment i goes from point i to point i + 1.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/PlainBox.h"
#include "kyl/partition/segment/SegmentRun.h"

namespace kyl::Partition::Segment {

class PolylineTree {
public:
    using Box = PlainBox;
    struct Nearest {
        std::uint32_t Segment;
        double SquareDistance;
    };

    PolylineTree() = default;
    explicit PolylineTree(std::vector<GPointDouble> points);  // those that aren't valid are left out

    const std::vector<GPointDouble>& GetPoints() const { return m_Points; }
    std::uint32_t GetSegmentCount() const { return m_Points.empty() ? 0 : std::uint32_t(m_Points.size() - 1); }
    double SquareDistance(const GPointDouble& p, std::uint32_t segment) const;

    // The first segment, in the order of the polyline, for which isWanted(index) holds. Runs of segments are passed
    // over when mayHold(their box) is false.
    template <class MayHold, class IsWanted>
    std::optional<std::uint32_t> FindFirst(const MayHold& mayHold, const IsWanted& isWanted) const {
        return m_Boxes.empty() ? std::nullopt : FindFirst(Root(), mayHold, isWanted);
    }
    // Both find only segments whose squared distance is below the bound. Of equally near ones, the first.
    std::optional<Nearest> FindFirstNearer(const GPointDouble& p, double squareBound) const;
    std::optional<Nearest> FindNearest(const GPointDouble& p,
                                       double squareBound = std::numeric_limits<double>::infinity()) const;
    // How often a closed polyline turns anticlockwise around a point, seen from above.
    int WindingNumber(const GPointDouble& p) const;

private:
    using Run = SegmentRun;

    Run Root() const { return {0, 0, GetSegmentCount()}; }
    Box MakeBoxes(const Run& run);
    void Approach(const Run& run, const GPointDouble& p, Nearest& nearest) const;

    template <class MayHold, class IsWanted>
    std::optional<std::uint32_t> FindFirst(const Run& run, const MayHold& mayHold, const IsWanted& isWanted) const {
        if (!mayHold(m_Boxes[run.Place])) return std::nullopt;
        if (!run.IsLeaf()) {
            const auto found = FindFirst(run.Half(0), mayHold, isWanted);
            return found ? found : FindFirst(run.Half(1), mayHold, isWanted);
        }
        for (std::uint32_t i = run.First; i < run.End; ++i)
            if (isWanted(i)) return i;
        return std::nullopt;
    }

    std::vector<GPointDouble> m_Points;
    std::vector<Box> m_Boxes;
};

}  // namespace kyl::Partition::Segment

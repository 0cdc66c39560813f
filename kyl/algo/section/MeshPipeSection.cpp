// A pipe section is an iso-line of the distance from the centre lines, which an octree of their segments gives.
#include "kyl/algo/section/MeshPipeSection.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>
#include <utility>

#include "kyl/algo/section/DistanceRefinement_internal.h"
#include "kyl/algo/section/GradientLines_internal.h"
#include "kyl/algo/section/MeshSection_internal.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"
#include "kyl/partition/segment/SegmentDistance_internal.h"
#include "kyl/partition/selection/segment/SelPrcSegPnt_3D.h"
#include "kyl/partition/selection/SelectInto_internal.h"

namespace kyl::Algo::Section {

namespace {

using ExitCode = MeshPipeSection::ExitCode;
using Partition::Segment::CapsuleTree;
using Partition::Segment::Segment3D;

// What GradientPipe gives, sooner where the lines are few: from afar, capsules around their stretches say more than the
// cubes of an octree.
class FewLines final : public InterfaceForGradLines {
public:
    explicit FewLines(std::span<const Segment3D> segments) {
        while (!segments.empty() && m_Lines.size() <= MostLines) {
            std::vector<GPointDouble> points{segments[0].P0};
            std::size_t count = 0;
            const auto goesOn = [&](const Segment3D& s) { return (s.P0 - points.back()).MaxAbs() == 0.0; };
            for (; count < segments.size() && goesOn(segments[count]); ++count) points.push_back(segments[count].P1);
            if (count == 0) break;  // a point that isn't valid
            m_Lines.push_back({segments.first(count), CapsuleTree(std::move(points))});
            segments = segments.subspan(count);
        }
        m_IsUsable = segments.empty() && m_Lines.size() <= MostLines &&
                     std::ranges::all_of(m_Lines, [](const Line& line) { return line.Tree.GetSegmentCount() > 0; });
    }
    bool IsUsable() const { return m_IsUsable; }

    double Value(const MeshVertex& vertex, const GradEdgePoint*) const override {
        double square = std::numeric_limits<double>::infinity();
        for (const auto& [segments, tree] : m_Lines) {
            const auto measure = [&](std::uint32_t i) { return SquareDistance(vertex.Position, segments[i]); };
            if (const auto nearest = tree.FindNearest(vertex.Position, measure, square))
                square = nearest->SquareDistance;
        }
        return std::isfinite(square) ? std::sqrt(square) : Undefined;
    }

private:
    static constexpr std::size_t MostLines = 8;  // each is looked at for each value
    struct Line {
        std::span<const Segment3D> Segments;
        CapsuleTree Tree;
    };
    std::vector<Line> m_Lines;
    bool m_IsUsable = false;
};

Result<MeshPipeSection::Output, ExitCode> Run(const MeshPipeSection::Input& iParam) {
    DebugTool::Dump().Mesh("MeshPipeSection_Mesh", iParam.Mesh);
    DebugTool::Dump().ListOfMultilines("MeshPipeSection_CenterLines", iParam.CenterLines);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    Partition::Segment::VoxBaseSegment3D segments(iParam.CenterLines, 0);
    if (segments.GetPlainSegments().empty()) return {{}, ExitCode::EmptyCenterLines};

    const GradientPipe pipe(segments);
    const FewLines fewLines(segments.GetPlainSegments());
    const InterfaceForGradLines& field =
        fewLines.IsUsable() ? static_cast<const InterfaceForGradLines&>(fewLines) : pipe;
    const MeshVertex onPipe(iParam.ReferencePoint);
    const Mesh mesh = RefineForDistance(iParam.Mesh, field, {field.ReferenceValue(onPipe), 0.0, 1}, iParam.Thermo);
    const auto lines = TraceIsoLines(mesh.Convert(), field, onPipe,
                                     {.MinClosed = AsMinimum(iParam.MinClosedLine),
                                      .MinOpen = AsMinimum(iParam.MinOpenedLine),
                                      .Mode = iParam.Mode,
                                      .Accuracy = AccuracyOfSection(iParam.Mesh, {}),
                                      .Progress = iParam.Thermo});
    if (!lines) return {{}, ExitCode::NoSection};
    return {{Data::Line::ToMultilineVector(*lines)}, ExitCode::Success};
}

}  // namespace

double GradientPipe::Value(const MeshVertex& vertex, const GradEdgePoint*) const {
    Partition::Selection::SelPrcSegPnt_3D nearest(vertex.Position);
    Partition::Selection::SelectedComp best;
    Select(m_Segments.GetRootCell(), nearest, {.Best = &best});
    return best.m_Comp ? std::sqrt(best.m_Score) : Undefined;
}

Result<MeshPipeSection::Output, ExitCode> MeshPipeSection::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.CenterLines, iParam.ReferencePoint, iParam.MinClosedLine, iParam.MinOpenedLine,
              iParam.Mode, iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Section

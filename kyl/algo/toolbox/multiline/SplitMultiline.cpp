#include "kyl/algo/toolbox/multiline/SplitMultiline.h"

#include <algorithm>
#include <optional>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/Coordinates.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/segment/PolylineTree.h"

namespace kyl::Algo::MultilineToolbox {

using Math::Utility::AreCoordinatesEqual;
using Partition::Segment::PolylineTree;
using ExitCode = SplitMultiline::ExitCode;

namespace {

// From "first" up to, not including, "last".
void AppendPoints(const Multiline& from, unsigned first, unsigned last, Multiline& to) {
    for (unsigned i = first; i < last; ++i) to.InsertBack(from[i], 0.0);
}

Result<SplitMultiline::Output, ExitCode> Run(const Multiline& line, const GPointDouble& point) {
    if (line.IsEmpty()) return {{}, ExitCode::EmptyMultiline};
    for (unsigned next = 1; next < line.GetPointCount(); ++next) {
        const double square = Math::Distance::SquareDistPtLine3D(point, line[next - 1], line[next]);
        if (!(square < Math::Utility::s_AbsoluteAccuracySquare)) continue;

        SplitMultiline::Output parts;
        AppendPoints(line, 0, next, parts.FirstMultiline);
        parts.FirstMultiline.InsertBack(point, 0.0);
        parts.SecondMultiline.InsertBack(point, 0.0);
        AppendPoints(line, next, line.GetPointCount(), parts.SecondMultiline);
        return {parts, ExitCode::Success};
    }
    return {{}, ExitCode::PointNotOnMultiline};
}

bool AreIdentical(const Multiline& line, unsigned a, unsigned b) {
    return (AreCoordinatesEqual(line[a], line[b]) && AreCoordinatesEqual(line[a + 1], line[b + 1])) ||
           (AreCoordinatesEqual(line[a], line[b + 1]) && AreCoordinatesEqual(line[a + 1], line[b]));
}

// The first segment that comes again, and where it first does.
std::optional<std::pair<unsigned, unsigned>> FindIdenticalSegments(const Multiline& line) {
    const PolylineTree tree(line.Convert().GetPoints());
    if (tree.GetPoints().size() != line.GetPointCount()) return std::nullopt;  // it left out points that aren't valid

    for (unsigned a = 0; a < tree.GetSegmentCount(); ++a) {
        const GPointDouble& start = line[a];
        const double reach = 2.0 * Math::Utility::EPSIL_DBLE * std::max(1.0, GVector3(start).MaxAbs());
        const auto holdsStart = [&](const PolylineTree::Box& box) {
            return box.SquareDistanceTo(start) <= reach * reach;
        };
        const auto again = tree.FindFirst(holdsStart, [&](unsigned b) { return b > a && AreIdentical(line, a, b); });
        if (again) return std::pair(a, *again);
    }
    return std::nullopt;
}

// One step: the pieces may still have identical segments, but they have fewer points. None without such segments.
std::vector<Multiline> SplitOnIdenticalSegments(const Multiline& line) {
    const auto segments = FindIdenticalSegments(line);
    if (!segments) return {};
    const auto [a, b] = *segments;
    if (b == a + 2) {  // a spike whose tip is stored twice
        Multiline rest = line.Clone();
        rest.RemoveAt(a + 1);
        rest.RemoveAt(a + 2);
        return {rest};
    }
    Multiline outer, inner;
    AppendPoints(line, 0, a + 1, outer);
    AppendPoints(line, b + 1, line.GetPointCount(), outer);
    AppendPoints(line, a + 1, b, inner);
    return {outer, inner};
}

}  // namespace

Result<SplitMultiline::Output, ExitCode> SplitMultiline::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multiline, iParam.Point);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam.Multiline, iParam.Point);
}

std::vector<Multiline> RemoveIdenticalSegments(const Multiline& line) {
    if (!line.IsClosed()) return {};

    std::vector<Multiline> pieces, waiting = SplitOnIdenticalSegments(line);
    std::ranges::reverse(waiting);  // a stack: the next one is the last
    while (!waiting.empty()) {
        const Multiline piece = waiting.back();
        waiting.pop_back();
        const std::vector<Multiline> parts = SplitOnIdenticalSegments(piece);
        if (parts.empty()) pieces.push_back(piece);
        waiting.insert(waiting.end(), parts.rbegin(), parts.rend());
    }
    std::ranges::stable_sort(pieces, {},
                             [](const Multiline& piece) { return piece.GetBoundingBox().GetDiagonalLength(); });
    return pieces;
}

}  // namespace kyl::Algo::MultilineToolbox

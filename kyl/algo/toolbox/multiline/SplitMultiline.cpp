// Besides the plain cut at a point, this takes a closed polyline apart where it runs twice along the same segment. A
// hash of the cells in which the ends of segments lie finds such twins, so that long polylines take little more than
// linear time.
#include "kyl/algo/toolbox/multiline/SplitMultiline.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/Coordinates.h"
#include "kyl/math/geometry/Distance.h"

namespace kyl::Algo::MultilineToolbox {

using Math::Utility::AreCoordinatesEqual;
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

// The segments of a polyline by the cells of a fine grid that hold their ends, in whichever order. So those between the
// same two points are found at once, however many others start there or cross.
class SegmentsByEnds {
public:
    explicit SegmentsByEnds(std::vector<GPointDouble> points) : m_Points(std::move(points)) {
        double largest = 1.0;
        for (const GPointDouble& p : m_Points) largest = std::max(largest, GVector3(p).MaxAbs());
        m_CellSize = 1000.0 * std::max(Math::Utility::EPSIL_DBLE, 1e-15) * largest;
        for (std::uint32_t i = 0; i + 1 < m_Points.size(); ++i)
            m_Segments.emplace_back(KeyOf(m_Points[i]) + KeyOf(m_Points[i + 1]), i);
        std::ranges::sort(m_Segments);
    }

    const std::vector<GPointDouble>& Points() const { return m_Points; }

    // The first segment between a and b, either way, from one index up to, not including, another.
    std::optional<std::uint32_t> Find(const GPointDouble& a, const GPointDouble& b, std::uint32_t first,
                                      std::uint32_t end) const {
        std::uint32_t found = end;
        for (const std::uint64_t keyA : KeysNear(a)) {
            for (const std::uint64_t keyB : KeysNear(b)) {
                const std::uint64_t key = keyA + keyB;
                for (auto at = std::ranges::lower_bound(m_Segments, std::pair(key, first));
                     at != m_Segments.end() && at->first == key && at->second < found; ++at)
                    if (AreIdentical(a, b, m_Points[at->second], m_Points[at->second + 1])) found = at->second;
            }
        }
        return found < end ? std::optional(found) : std::nullopt;
    }

private:
    static bool AreIdentical(const GPointDouble& a0, const GPointDouble& a1, const GPointDouble& b0,
                             const GPointDouble& b1) {
        return (AreCoordinatesEqual(a0, b0) && AreCoordinatesEqual(a1, b1)) ||
               (AreCoordinatesEqual(a0, b1) && AreCoordinatesEqual(a1, b0));
    }

    std::uint64_t KeyOf(const GPointDouble& p) const {
        std::uint64_t key = 0;
        for (int axis = 0; axis < 3; ++axis)
            key = (key ^ std::uint64_t(std::int64_t(std::floor(p[axis] / m_CellSize)))) * 0x9E3779B97F4A7C15;
        return key ^ (key >> 32);
    }
    // Of the cells that may hold an equal point: nearly always one.
    std::vector<std::uint64_t> KeysNear(const GPointDouble& p) const {
        const double reach = 2.0 * Math::Utility::EPSIL_DBLE * std::max(1.0, GVector3(p).MaxAbs());
        const std::uint64_t lowest = KeyOf(p - GVector3(reach, reach, reach));
        if (lowest == KeyOf(p + GVector3(reach, reach, reach))) return {lowest};
        std::vector<std::uint64_t> keys;
        for (const double x : {-reach, reach})
            for (const double y : {-reach, reach})
                for (const double z : {-reach, reach}) keys.push_back(KeyOf(p + GVector3(x, y, z)));
        std::ranges::sort(keys);
        keys.erase(std::ranges::unique(keys).begin(), keys.end());
        return keys;
    }

    std::vector<GPointDouble> m_Points;
    double m_CellSize;
    std::vector<std::pair<std::uint64_t, std::uint32_t>> m_Segments;  // keys and indices
};

// The first segment that comes again, and where it first does.
std::optional<std::pair<unsigned, unsigned>> FindIdenticalSegments(const Multiline& line) {
    const SegmentsByEnds segments(line.Convert().GetPoints());
    const auto& points = segments.Points();
    if (!std::ranges::all_of(points, &GPointDouble::IsValid)) return std::nullopt;
    for (unsigned a = 0; a + 1 < points.size(); ++a)
        if (const auto again = segments.Find(points[a], points[a + 1], a + 1, unsigned(points.size()) - 1))
            return std::pair(a, *again);
    return std::nullopt;
}

// Cuts out what lies between the two passes of each doubled segment. One walk along a piece finds all of them, as a cut
// changes nothing before it: the segments there have no twin. The pieces that were cut out are then walked in turn.
class Separation {
public:
    explicit Separation(const Multiline& line)
        : m_Segments(Multiline(line.Convert().GetPoints()).Convert().GetPoints()) {}

    std::vector<Multiline> Run() {
        m_Waiting.push_back({0, std::uint32_t(Points().size())});
        std::vector<Multiline> pieces;
        while (!m_Waiting.empty()) {
            const Range range = m_Waiting.back();
            m_Waiting.pop_back();
            pieces.push_back(Walk(range));
        }
        return pieces;
    }

private:
    struct Range {
        std::uint32_t First, End;  // points
    };

    const std::vector<GPointDouble>& Points() const { return m_Segments.Points(); }

    Multiline Walk(const Range& range) {
        Multiline piece;
        std::uint32_t last = range.First;  // in the piece
        if (range.First < range.End) piece.InsertBack(Points()[last], 0.0);
        for (std::uint32_t next = range.First + 1; next < range.End;) {
            if (const auto twin = m_Segments.Find(Points()[last], Points()[next], next, range.End - 1)) {
                m_Waiting.push_back({next, *twin});
                next = *twin + 1;
                // After a way back, the piece is already there.
                if (next < range.End && Points()[next].IsEqual(Points()[last])) ++next;
            } else {
                piece.InsertBack(Points()[next], 0.0);
                last = next++;
            }
        }
        return piece;
    }

    SegmentsByEnds m_Segments;  // no point is the same as the one before it
    std::vector<Range> m_Waiting;
};

}  // namespace

Result<SplitMultiline::Output, ExitCode> SplitMultiline::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multiline, iParam.Point);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam.Multiline, iParam.Point);
}

std::vector<Multiline> RemoveIdenticalSegments(const Multiline& line) {
    if (!line.IsClosed()) return {};

    Multiline rest = line;
    auto twins = FindIdenticalSegments(rest);
    if (!twins) return {};
    while (twins && twins->second == twins->first + 2) {  // a spike whose tip is stored twice
        rest = rest.Clone();
        rest.RemoveAt(twins->first + 1);
        rest.RemoveAt(twins->first + 2);
        twins = FindIdenticalSegments(rest);
    }
    if (!twins) return {rest};

    std::vector<Multiline> pieces = Separation(rest).Run();
    std::ranges::stable_sort(pieces, {},
                             [](const Multiline& piece) { return piece.GetBoundingBox().GetDiagonalLength(); });
    return pieces;
}

}  // namespace kyl::Algo::MultilineToolbox

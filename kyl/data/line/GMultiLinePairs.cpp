// Two polylines that belong together: one is projected onto the other, or turned and begun anew so that both run alike.
#include <algorithm>
#include <limits>
#include <optional>

#include "kyl/data/line/AlignInOrder_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Handles_internal.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/partition/PlainBox.h"

namespace kyl::Data::Line {

using Algo::Projection::ProjectPointOnMultiline;
using Math::Utility::s_AbsoluteAccuracy;
using Primitive::LineVertex;

namespace {

GVector3 TangentAt(const GMultiLine& line, std::size_t i) {
    const std::size_t from = i + 1 < line.GetPointCount() ? i : i - 1;
    return line.GetPoint(from + 1) - line.GetPoint(from);
}

// Finds the vertex nearest to each of several points. Boxes around stretches of the polyline leave most of it aside.
// They stay good while it is turned, or begun anew.
class NearestVertex {
public:
    struct Found {
        double SquareDistance = std::numeric_limits<double>::max();
        std::uint32_t Index = 0;
        auto operator<=>(const Found&) const = default;
    };

    explicit NearestVertex(const GMultiLine& line) : m_Line(&line) {
        constexpr std::uint32_t Length = 64;
        const std::uint32_t count = line.GetPointCount();
        m_Stretches.reserve(count / Length + 2);
        for (std::uint32_t first = 0; first < count; first += Length) {
            const std::uint32_t end = std::min(first + Length, count);
            Partition::PlainBox box;
            for (std::uint32_t i = first; i < end; ++i) box.Add(line.GetPoint(i));
            m_Stretches.push_back({box, first, end});
        }
    }
    Found Find(const GPointDouble& p) const {  // the first one, if several are as near
        const auto distanceTo = [&](std::uint32_t i) { return (m_Line->GetPoint(i) - p).SquareLength(); };
        double limit = std::numeric_limits<double>::max();
        for (const Stretch& stretch : m_Stretches) limit = std::min(limit, distanceTo(stretch.First));

        Found nearest;
        for (const Stretch& stretch : m_Stretches) {
            if (stretch.Box.SquareDistanceTo(p) > std::min(limit, nearest.SquareDistance)) continue;
            for (std::uint32_t i = stretch.First; i < stretch.End; ++i)
                if (const double distance = distanceTo(i); distance < nearest.SquareDistance) nearest = {distance, i};
        }
        return nearest;
    }

    // What has been done to the polyline.
    void ChangeStart(std::uint32_t index) {
        const std::uint32_t last = m_Line->GetPointCount() - 1;  // which repeats the first vertex
        if (index == 0 || index >= last) return;
        std::vector<Stretch> stretches;
        stretches.reserve(m_Stretches.size() + 1);
        for (const Stretch& s : m_Stretches)
            if (s.End > index && s.First < last)
                stretches.push_back({s.Box, std::max(s.First, index) - index, std::min(s.End, last) - index});
        for (const Stretch& s : m_Stretches)
            if (s.First < index)
                stretches.push_back({s.Box, s.First + last - index, std::min(s.End, index) + last - index});
        stretches.back().End = last + 1;
        stretches.back().Box.Add(m_Line->GetPoint(last));
        m_Stretches = std::move(stretches);
    }
    void Reverse() {
        const std::uint32_t count = m_Line->GetPointCount();
        std::ranges::reverse(m_Stretches);
        for (Stretch& s : m_Stretches) s = {s.Box, count - s.End, count - s.First};
    }

private:
    struct Stretch {
        Partition::PlainBox Box;
        std::uint32_t First = 0, End = 0;
    };

    const GMultiLine* m_Line;
    std::vector<Stretch> m_Stretches;
};

void Align(GMultiLine& line, NearestVertex& onLine, const GMultiLine& reference, const NearestVertex& onReference) {
    if (line.GetPointCount() < 2 || reference.GetPointCount() < 2) return;

    if (line.IsClosed()) {
        NearestVertex::Found start = onLine.Find(reference.GetPoint(0));
        if (!reference.IsClosed())
            start = std::min(start, onLine.Find(reference.GetPoint(reference.GetPointCount() - 1)));
        line.ChangeStart(start.Index);
        onLine.ChangeStart(start.Index);
    }

    const bool isShorter = line.GetPointCount() <= reference.GetPointCount();
    const GMultiLine &sampled = isShorter ? line : reference, &other = isShorter ? reference : line;
    const NearestVertex& onOther = isShorter ? onReference : onLine;
    const std::uint32_t count = sampled.GetPointCount(), step = count / std::min(count, 10u) + 1;
    double agreement = 0.0;
    for (std::uint32_t i = 0; i < count; i += step) {
        const NearestVertex::Found nearest = onOther.Find(sampled.GetPoint(i));
        if (nearest.SquareDistance < std::numeric_limits<double>::max())
            agreement += Dot(TangentAt(sampled, i), TangentAt(other, nearest.Index));
    }
    if (!(agreement < 0.0)) return;
    line.Reverse();
    onLine.Reverse();
}

// Takes off the vertices that lie within a distance along the line from its first one, but never the last vertex.
void ShortenFront(GMultiLine& line, double distance) {
    double length = 0.0;
    std::uint32_t count = 1;
    for (; count < line.GetPointCount(); ++count) {
        length += (line.GetPoint(count) - line.GetPoint(count - 1)).Length();
        if (length > distance) break;
    }
    for (count = std::min(count, line.GetPointCount() - 1); count > 0; --count) line.RemoveFirst();
}

}  // namespace

// The projections of successive vertices may coincide, where the target bends or ends. They are then drawn apart a
// little, in the direction in which the target goes on.
std::unique_ptr<GMultiLine> GMultiLine::GetProjectedMultiline_Private(const GMultiLine& target) const {
    constexpr double Step = 1e-5, StepAtEnd = 1e-4;  // in the unit of the polyline
    auto result = std::make_unique<GMultiLine>();
    if (IsEmpty() || target.GetPointCount() < 2) return result;

    const Multiline targetView = HandleOf(target);
    const GPointDouble beforeLast = target.GetPoint(target.GetPointCount() - 2);
    GMultiLine rest(target);  // what lies ahead
    const auto last = [&rest]() -> const GPointDouble& { return rest.GetPoint(rest.GetPointCount() - 1); };
    if ((GetPoint(0) - rest.GetPoint(0)).SquareLength() > (GetPoint(0) - last()).SquareLength()) rest.Reverse();

    GPointDouble previous = target.GetPoint(0);
    double count = 1.0;
    for (const LineVertex* v : GetVertices()) {
        GPointDouble p = ProjectPointOnMultiline::Compute({v->Position, targetView}).Output.ProjectedPoint;
        const double way = (p - previous).Length();
        previous = p;
        if (way > s_AbsoluteAccuracy) {
            count = 1.0;
            ShortenFront(rest, way);
            rest.InsertFirst(p, 0.0);
        } else {
            if (rest.GetPointCount() > 1 && (p - last()).Length() >= s_AbsoluteAccuracy)
                p += Step * count * (rest.GetPoint(1) - p).Normalized();
            else
                p += StepAtEnd * count * (p - beforeLast).Normalized();
            ++count;
        }
        result->InsertLast(p, Step);
    }
    return result;
}

void GMultiLine::AlignWithReference(GMultiLine& line, const GMultiLine& reference) {
    NearestVertex onLine(line);
    Align(line, onLine, reference, NearestVertex(reference));
}

void AlignInOrder(std::span<GMultiLine* const> lines) {
    std::optional<NearestVertex> onReference;
    for (std::size_t i = 0; i < lines.size(); ++i) {
        NearestVertex onLine(*lines[i]);
        if (onReference) Align(*lines[i], onLine, *lines[i - 1], *onReference);
        onReference = std::move(onLine);
    }
}

int GMultiLine::IsPointInSegmentArc(const GPointDouble& point, unsigned segment) const {
    const std::size_t count = GetPointCount(), i = segment;
    if (i + 2 > count) return 0;
    const GPointDouble &a = GetPoint(i), &b = GetPoint(i + 1);
    GPointDouble foot;
    const double t = Math::Projection::ProjPtLine(foot, point, a, b, 0);
    if (t <= 0.0 || t >= 1.0) return 0;

    const auto isBeyondChord = [&](std::size_t neighbour) {
        const GPointDouble& c = GetPoint(neighbour);
        GPointDouble centre, onPlane;
        double squaredRadius = 0.0;
        if (Math::Extraction::Circle3Points3D(centre, squaredRadius, c, a, b) != 0) return false;
        Math::Projection::ProjPtPlane(onPlane, centre, Cross(a - c, b - c), foot);
        const GPointDouble onArc = centre + std::sqrt(squaredRadius) * (onPlane - centre).Normalized();
        return (onArc - foot).SquareLength() > (onArc - point).SquareLength();
    };
    // Across the closing vertex, which is there twice, a ring goes on.
    const bool hasBefore = i > 0 || (m_IsClosed && count > 2), hasAfter = i + 2 < count || (m_IsClosed && count > 2);
    if (hasBefore && isBeyondChord(i > 0 ? i - 1 : count - 2)) return 1;
    return hasAfter && isBeyondChord(i + 2 < count ? i + 2 : 1) ? 1 : 0;
}

}  // namespace kyl::Data::Line

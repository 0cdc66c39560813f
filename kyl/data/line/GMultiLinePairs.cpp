// Two polylines that belong together: one is projected onto the other, or turned and begun anew so that both run alike.
#include <algorithm>
#include <limits>
#include <optional>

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
class NearestVertex {
public:
    explicit NearestVertex(const GMultiLine& line) : m_Vertices(line.GetVertices()) {
        m_Boxes.resize((m_Vertices.size() + Stretch - 1) / Stretch);
        for (std::size_t i = 0; i < m_Vertices.size(); ++i) m_Boxes[i / Stretch].Add(m_Vertices[i]->Position);
    }
    std::optional<std::size_t> Find(const GPointDouble& p) const {  // the first one, if several are as near
        const auto distanceTo = [&](std::size_t i) { return (m_Vertices[i]->Position - p).SquareLength(); };
        double limit = std::numeric_limits<double>::max();
        for (std::size_t i = 0; i < m_Vertices.size(); i += Stretch) limit = std::min(limit, distanceTo(i));

        std::optional<std::size_t> nearest;
        double least = std::numeric_limits<double>::max();
        for (std::size_t b = 0; b < m_Boxes.size(); ++b) {
            if (m_Boxes[b].SquareDistanceTo(p) > std::min(limit, least)) continue;
            for (std::size_t i = b * Stretch; i < std::min((b + 1) * Stretch, m_Vertices.size()); ++i)
                if (const double distance = distanceTo(i); distance < least) least = distance, nearest = i;
        }
        return nearest;
    }

private:
    static constexpr std::size_t Stretch = 64;

    std::span<const LineVertex* const> m_Vertices;
    std::vector<Partition::PlainBox> m_Boxes;
};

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
    if (line.GetPointCount() < 2 || reference.GetPointCount() < 2) return;

    if (line.IsClosed()) {
        const GPointDouble ends[] = {reference.GetPoint(0), reference.GetPoint(reference.GetPointCount() - 1)};
        double best = std::numeric_limits<double>::max();
        unsigned start = 0;
        for (unsigned i = 0; i < line.GetPointCount(); ++i) {
            for (int end = 0; end < (reference.IsClosed() ? 1 : 2); ++end) {
                const double distance = (line.GetPoint(i) - ends[end]).SquareLength();
                if (distance < best) best = distance, start = i;
            }
        }
        line.ChangeStart(start);
    }

    const bool isShorter = line.GetPointCount() <= reference.GetPointCount();
    const GMultiLine &sampled = isShorter ? line : reference, &other = isShorter ? reference : line;
    const NearestVertex nearest(other);
    const std::uint32_t count = sampled.GetPointCount(), step = count / std::min(count, 10u) + 1;
    double agreement = 0.0;
    for (std::uint32_t i = 0; i < count; i += step) {
        const std::optional<std::size_t> closest = nearest.Find(sampled.GetPoint(i));
        if (closest) agreement += Dot(TangentAt(sampled, i), TangentAt(other, *closest));
    }
    if (agreement < 0.0) line.Reverse();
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

// A vertex of the band lies some fraction of the way from the border to the surface point under the guide. It goes to
// the same fraction of the straight way from the border to the guide itself. Where that way isn't clear (the border
// runs across the guide, or the vertex has two guides or two stretches of one to choose from), and where the vertex
// would crowd the guide, it is to be deleted instead.
#include "kyl/algo/polish/SharpEdgeBand_internal.h"

#include <algorithm>
#include <cmath>

#include "kyl/algo/section/GradientLines_internal.h"
#include "kyl/algo/section/LineDistance_internal.h"
#include "kyl/data/line/MergeMultilines.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/line/ProjectPointOnClosestMultiline.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {

using Math::Projection::ProjPtLine;
using Math::Projection::WriteFoot;
using Math::Utility::s_AbsoluteAccuracy;
using Projection::ProjectPointOnClosestMultiline;
using Projection::ProjectPointOnMesh;
using Projection::ProjectPointOnMultiline;

namespace {

constexpr double Parallel = 0.9;         // a cosine: directions within 26 degrees run along each other
constexpr double WidthSlack = 1.005;     // of the squared radius: the border is only interpolated along edges
constexpr double FootSlack = 0.5;        // of the same: how far apart the feet of a vertex and its border point may be
constexpr double MostGuidePoints = 1e7;  // only keeps absurd input within the memory
constexpr int NoGuide = -1;

using Foot = ProjectPointOnClosestMultiline::Output;

std::optional<Foot> FootOn(const std::vector<Multiline>& lines, const GPointDouble& p) {
    const auto [foot, code] = ProjectPointOnClosestMultiline::Compute({p, lines});
    return code == ProjectPointOnClosestMultiline::ExitCode::Success ? std::optional(foot) : std::nullopt;
}

GVector3 Direction(const Multiline& line, unsigned segment) { return (line[segment + 1] - line[segment]).Normalized(); }

GVector3 DirectionInPlane(const GVector3& v, const GVector3& normal) {
    GVector3 flat;
    Math::Projection::ProjPtPlane(flat, normal, v);
    return flat.Normalized();
}

// Whether the border at its point i runs across the guide on which that point has its foot. Never at the guide's ends.
bool RunsAcross(const Mesh& mesh, const Multiline& border, unsigned i, const Multiline& guide, const Foot& foot) {
    const unsigned last = guide.GetPointCount() - 1;
    unsigned s = unsigned(foot.SegmentIndex);
    if (s == 0 || s >= last || border.GetPointCount() < 2) return false;
    const GPointDouble& q = foot.ProjectedPoint;
    if (s + 1 < last && (q - guide[s]).SquareLength() > (q - guide[s + 1]).SquareLength()) ++s;

    const GVector3 arriving = Direction(guide, s - 1), leaving = Direction(guide, s), mean = arriving + leaving;
    const GVector3 sides[] = {Direction(border, std::max(i, 1u) - 1),
                              Direction(border, std::min(i, border.GetPointCount() - 2))};
    if (std::ranges::any_of(sides, [&](const GVector3& side) { return std::abs(Dot(arriving, side)) >= Parallel; }))
        return false;

    const double turn = Dot(arriving, leaving);
    if (turn >= Parallel) {  // a straight guide: seen along the surface's normal
        const Triangle* const under = ProjectPointOnMesh::Compute({mesh, q}).Output.ProjectionTriangle;
        if (!under) return false;
        const GVector3 normal = under->MeanNormal(0.0), along = DirectionInPlane(mean, normal);
        return std::ranges::all_of(sides, [&](const GVector3& side) {
            return std::abs(Dot(along, DirectionInPlane(side, normal))) < Parallel;
        });
    }

    // A corner of the guide: seen in its plane, a border that goes round it lies between the two legs.
    const auto forwards = [&](const GVector3& side) {
        const GVector3 flat = DirectionInPlane(side, Cross(arriving, leaving));
        return Dot(flat, mean) < 0.0 ? -flat : flat;
    };
    const auto straysFrom = [&, a = forwards(sides[0]), b = forwards(sides[1])](const GVector3& leg) {
        return std::max(Dot(leg, a), Dot(leg, b)) < Parallel && std::min(Dot(leg, a), Dot(leg, b)) <= turn;
    };
    return straysFrom(arriving) && straysFrom(leaving);
}

// Whether p, with this foot, lies more than the margin beyond an open end of the line.
bool IsBeyondEnd(const Multiline& line, const Foot& foot, const GPointDouble& p, double margin) {
    const unsigned last = line.GetPointCount() - 1, s = unsigned(foot.SegmentIndex);
    if (line.IsClosed() || last == 0 || (s != 0 && s != last)) return false;
    const GVector3 outwards = s == 0 ? -Direction(line, 0) : Direction(line, last - 1);
    return Dot(p - line[s], outwards) > margin;
}

class Classifier {
public:
    Classifier(const SharpEdgeBand& band, const Mesh& mesh, General::ThermProgress& steps)
        : m_Band(band), m_Mesh(mesh) {
        for (const Multiline& guide : band.Guides) m_Box += guide.GetBoundingBox();
        for (const Multiline& border : band.Borders) {
            m_Box += border.GetBoundingBox();
            std::vector<int>& guides = m_GuideOf.emplace_back();
            for (unsigned i = 0; i < border.GetPointCount(); ++i) {
                const auto foot = FootOn(band.Guides, border[i]);
                const bool hasGuide = foot && !RunsAcross(mesh, border, i, band.Guides[foot->MultilineIndex], *foot);
                guides.push_back(hasGuide ? foot->MultilineIndex : NoGuide);
                steps.Progress(1, ProgressMode::Increment);
            }
        }
    }

    void Classify(MeshVertex& v, SharpEdgeBand::Fates& fates) const {
        const GPointDouble& p = v.Position;
        if (!((p - m_Box.GetCenter()).SquareLength() <= m_Box.GetHalfExtents().SquareLength())) return;
        const auto onGuide = FootOn(m_Band.Guides, p);
        if (!onGuide || onGuide->SquaredDistance > m_Band.SquareRadius) return;
        const auto onBorder = FootOn(m_Band.Borders, p);
        if (!onBorder) return;

        // The margin keeps a free border in the band that isn't quite square to the guide.
        const std::optional<int> atPoint = GuideAtBorderPoint(*onBorder);
        if (atPoint != NoGuide && IsBeyondEnd(m_Band.Borders[onBorder->MultilineIndex], *onBorder, p, m_Band.Step) &&
            IsBeyondEnd(m_Band.Guides[onGuide->MultilineIndex], *onGuide, p, m_Band.Step))
            return;
        const auto place = PlaceOnFlank(p, *onGuide, *onBorder, atPoint.value_or(GuideOfBorderSegment(*onBorder)));
        if (place && !place->CrowdsGuide)
            fates.Moves.push_back({&v, place->Point});
        else
            fates.Removals.push_back({&v, place ? std::optional(place->Point) : std::nullopt});
    }

private:
    struct Place {
        GPointDouble Point;
        bool CrowdsGuide;
    };

    // Nothing when the foot lies between two points.
    std::optional<int> GuideAtBorderPoint(const Foot& foot) const {
        const Multiline& border = m_Band.Borders[foot.MultilineIndex];
        const unsigned s = unsigned(foot.SegmentIndex);
        for (unsigned i = s; i <= s + 1 && i < border.GetPointCount(); ++i)
            if ((foot.ProjectedPoint - border[i]).Length() < s_AbsoluteAccuracy)
                return m_GuideOf[foot.MultilineIndex][i];
        return {};
    }

    int GuideOfBorderSegment(const Foot& foot) const {
        const std::vector<int>& guides = m_GuideOf[foot.MultilineIndex];
        const std::size_t s = std::size_t(foot.SegmentIndex);
        return s + 1 == guides.size() || guides[s] == guides[s + 1] ? guides[s] : NoGuide;
    }

    // Nothing when p has none.
    std::optional<Place> PlaceOnFlank(const GPointDouble& p, const Foot& onGuide, const Foot& onBorder,
                                      int guide) const {
        const double squareRadius = m_Band.SquareRadius;
        const GPointDouble& start = onBorder.ProjectedPoint;
        if (guide == NoGuide || onBorder.SquaredDistance > squareRadius ||
            (start - onGuide.ProjectedPoint).SquareLength() > WidthSlack * squareRadius)
            return {};

        const GPointDouble end = ProjectPointOnMultiline::Compute({start, m_Band.Guides[guide]}).Output.ProjectedPoint;
        if ((end - onGuide.ProjectedPoint).SquareLength() > FootSlack * squareRadius) return {};

        const GPointDouble underEnd = ProjectPointOnMesh::Compute({m_Mesh, end}).Output.ProjectedPoint;
        GPointDouble foot;
        const double fraction = ProjPtLine(foot, p, start, underEnd, WriteFoot::Never);
        if (!(fraction >= 0.0)) return {};

        const GPointDouble target = start + (end - start) * std::min(fraction, 1.0);
        const double squareRoom = std::min(squareRadius, m_Band.Step * m_Band.Step);
        return Place{target, (target - end).SquareLength() < squareRoom};
    }

    const SharpEdgeBand& m_Band;
    const Mesh& m_Mesh;
    GBBox m_Box;                              // of guides and borders; only the sphere around it is looked at
    std::vector<std::vector<int>> m_GuideOf;  // each point of each border; NoGuide where the border runs across it
};

}  // namespace

std::optional<SharpEdgeBand> SharpEdgeBand::Around(const Mesh& mesh, const std::vector<Multiline>& lines,
                                                   const GPointDouble& onBorder, Thermometer* progress) {
    using Fusion::MergeMultilines;
    if (!IsFinite(onBorder)) return {};
    for (const Multiline& line : lines)
        if (!std::all_of(line.begin(), line.end(), [](const GPointDouble& p) { return IsFinite(p); })) return {};

    // Not MeshPipeSection: the segments shall tell how large the triangles are.
    const Section::LineDistance distance(lines);
    if (!distance.HasSegments()) return {};
    const auto section = Section::TraceIsoLines(mesh.Convert(), distance, MeshVertex(onBorder),
                                                {.Accuracy = s_AbsoluteAccuracy, .Progress = progress});
    if (!section) return {};
    std::vector<Multiline> borders = Data::Line::ToMultilineVector(*section);
    auto [merged, mergeCode] = MergeMultilines::Compute({lines});
    if (mergeCode != MergeMultilines::ExitCode::Success) return {};
    const auto foot = FootOn(merged.Multilines, onBorder);
    if (!foot) return {};

    // A section cuts about two segments for each edge's length.
    double length = 0.0, segments = 0.0;
    for (const Multiline& border : borders) {
        length += border.GetLength();
        segments += border.GetPointCount() - 1.0;
    }
    return SharpEdgeBand{std::move(merged.Multilines), std::move(borders), foot->SquaredDistance,
                         segments >= 1.0 ? 2.0 * length / segments : 0.0};
}

std::optional<std::vector<Multiline>> SharpEdgeBand::ResampledGuides() const {
    double length = 0.0;
    for (const Multiline& guide : Guides) length += guide.GetLength();
    if (Step > 0.0 && length / Step > MostGuidePoints) return {};

    std::vector<Multiline> resampled;
    for (const Multiline& guide : Guides) {
        Multiline& line = resampled.emplace_back();
        for (const GPointDouble& p : guide) {
            const GPointDouble from = line.IsEmpty() ? p : line.GetLastPoint();
            const double distance = (p - from).Length();
            const int pieces = Step > 0.0 && distance > Step ? int(distance / Step + 1.0) : 1;
            for (int j = 1; j < pieces; ++j) line.InsertBack(from + (p - from) * (double(j) / pieces), 0.0);
            line.InsertBack(p, 0.0);
        }
    }
    return resampled;
}

SharpEdgeBand::Fates SharpEdgeBand::Classify(const Mesh& mesh, Thermometer* progress) const {
    double count = CoreOf(mesh).Vertices.size();
    for (const Multiline& border : Borders) count += border.GetPointCount();
    General::ThermProgress steps(progress, count);

    const Classifier classifier(*this, mesh, steps);
    Fates fates;
    for (MeshVertex* const v : CoreOf(mesh).Vertices) {
        if (v->TriUsing) classifier.Classify(*v, fates);
        steps.Progress(1, ProgressMode::Increment);
    }
    return fates;
}

}  // namespace kyl::Algo::Polish

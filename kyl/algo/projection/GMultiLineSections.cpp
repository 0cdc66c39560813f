// A polyline is projected along a direction by cutting the mesh with the plane of each segment and the direction.
//
// In that plane a point has a place X, from 0 under the segment's start to its width under its end, and a depth beyond
// the segment. The section falls into straight pieces; what is kept is their lower envelope by the size of the depth,
// found in a sweep over X. Where the envelope breaks off or jumps there is a bridge, unless the section itself leads
// down a wall there.
#include <algorithm>
#include <cassert>
#include <optional>

#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MergeMultilines.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/partition/VoxBaseAccur.h"

namespace kyl::Data::Line {

using Math::Utility::s_AbsoluteAccuracy;

namespace {

using Lines = std::vector<Multiline>;

// What rounding may do to places and depths: well below the accuracy, and still above the last digit of map
// coordinates.
double Noise() { return 1e-3 * s_AbsoluteAccuracy; }

struct PlanePoint {
    double X, Depth;
};

// The plane of a segment and a unit direction.
class SegmentPlane {
public:
    SegmentPlane(const GPointDouble& a, const GPointDouble& b, const GVector3& direction)
        : m_Origin(a), m_Down(direction), m_Along(b - a - Dot(b - a, direction) * direction) {
        m_Width = m_Along.Normalize();
        m_Slope = HasWidth() ? Dot(b - a, direction) / m_Width : 0.0;
    }
    bool HasWidth() const { return m_Width > s_AbsoluteAccuracy; }
    double GetWidth() const { return m_Width; }
    GVector3 GetNormal() const { return Cross(m_Along, m_Down); }

    PlanePoint ToPlane(const GPointDouble& p) const {
        const double x = Dot(p - m_Origin, m_Along);
        return {x, Dot(p - m_Origin, m_Down) - x * m_Slope};
    }
    GPointDouble ToWorld(const PlanePoint& p) const {
        return m_Origin + (p.X * m_Along + (p.Depth + p.X * m_Slope) * m_Down);
    }

private:
    GPointDouble m_Origin;
    GVector3 m_Down, m_Along;
    double m_Width, m_Slope;
};

struct Piece {
    PlanePoint From, To;  // by rising X

    double Width() const { return To.X - From.X; }
    PlanePoint At(double x) const { return {x, From.Depth + (x - From.X) / Width() * (To.Depth - From.Depth)}; }
    // Of two that are equally far, the one beyond the segment wins.
    double DistanceAt(double x) const { return std::abs(At(x).Depth) + (From.Depth + To.Depth < 0.0 ? Noise() : 0.0); }
};

// The section over the segment, by the start of its pieces. None of them crosses the segment.
std::vector<Piece> CutIntoPieces(const Lines& section, const SegmentPlane& plane, bool onlyBeyond) {
    std::vector<Piece> pieces;
    const auto add = [&](const Piece& piece) {
        if (!onlyBeyond || std::min(piece.From.Depth, piece.To.Depth) >= -s_AbsoluteAccuracy) pieces.push_back(piece);
    };
    for (const Multiline& line : section) {
        for (unsigned i = 0; i + 1 < line.GetPointCount(); ++i) {
            Piece whole{plane.ToPlane(line[i]), plane.ToPlane(line[i + 1])};
            if (whole.Width() < 0.0) std::swap(whole.From, whole.To);
            if (whole.To.X < 0.0 || whole.From.X > plane.GetWidth()) continue;
            const PlanePoint from = whole.From.X < 0.0 ? whole.At(0.0) : whole.From;
            const PlanePoint to = whole.To.X > plane.GetWidth() ? whole.At(plane.GetWidth()) : whole.To;

            if (std::min(from.Depth, to.Depth) < -s_AbsoluteAccuracy &&
                std::max(from.Depth, to.Depth) > s_AbsoluteAccuracy) {
                const PlanePoint crossing{from.X + from.Depth / (from.Depth - to.Depth) * (to.X - from.X), 0.0};
                add({from, crossing});
                add({crossing, to});
            } else {
                add({from, to});
            }
        }
    }
    std::ranges::stable_sort(pieces, {}, [](const Piece& piece) { return piece.From.X; });
    return pieces;
}

// The stretches of the pieces that are nearest to the segment, from left to right.
std::vector<Piece> LowerEnvelope(std::vector<Piece> pieces) {
    assert(std::ranges::is_sorted(pieces, {}, [](const Piece& piece) { return piece.From.X; }));
    std::erase_if(pieces, [](const Piece& piece) { return piece.Width() <= Noise(); });
    std::vector<double> stops;
    for (const Piece& piece : pieces) stops.insert(stops.end(), {piece.From.X, piece.To.X});
    std::ranges::sort(stops);

    std::vector<Piece> envelope;
    const Piece* last = nullptr;
    const auto keep = [&](const Piece* piece, double from, double to) {
        if (to - from <= Noise()) return;
        if (std::exchange(last, piece) == piece)
            envelope.back().To = piece->At(to);
        else
            envelope.push_back({piece->At(from), piece->At(to)});
    };

    std::vector<const Piece*> active;  // those that reach from one stop to the next
    for (std::size_t i = 0, next = 0; i + 1 < stops.size(); ++i) {
        const double left = stops[i], right = stops[i + 1];
        while (next < pieces.size() && pieces[next].From.X <= left) active.push_back(&pieces[next++]);
        std::erase_if(active, [&](const Piece* piece) { return piece->To.X <= left; });
        if (active.empty()) continue;

        // Each change leads to a piece that is nearer at the right, so there are fewer changes than pieces.
        const Piece* nearest =
            std::ranges::min(active, {}, [&](const Piece* piece) { return piece->DistanceAt(left); });
        for (double x = left; nearest;) {
            const Piece* successor = nullptr;
            double change = right;
            for (const Piece* other : active) {
                const double lead = nearest->DistanceAt(right) - other->DistanceAt(right);
                if (!(lead > 0.0)) continue;
                const double lag = std::max(other->DistanceAt(x) - nearest->DistanceAt(x), 0.0);
                if (const double at = x + lag / (lag + lead) * (right - x); at < change) change = at, successor = other;
            }
            keep(nearest, x, change);
            nearest = successor, x = change;
        }
    }
    return envelope;
}

// Whether the section leads from one point to another right under or over it.
bool IsWallBetween(const PlanePoint& a, const PlanePoint& b, const std::vector<Piece>& pieces) {
    if (b.X - a.X > s_AbsoluteAccuracy) return false;
    std::vector<std::pair<double, double>> walls;
    auto piece =
        std::ranges::lower_bound(pieces, a.X - s_AbsoluteAccuracy, {}, [](const Piece& p) { return p.From.X; });
    for (; piece != pieces.end() && piece->From.X <= b.X + s_AbsoluteAccuracy; ++piece)
        if (piece->Width() <= s_AbsoluteAccuracy) walls.push_back(std::minmax(piece->From.Depth, piece->To.Depth));
    std::ranges::sort(walls);

    double reached = std::min(a.Depth, b.Depth);
    for (const auto& [low, high] : walls)
        if (low <= reached + s_AbsoluteAccuracy) reached = std::max(reached, high);
    return reached >= std::max(a.Depth, b.Depth) - s_AbsoluteAccuracy;
}

struct Projection {
    Lines Parts, Bridges;
    std::vector<const GPointDouble*> Interruptions;  // vertices of the source

    void Bridge(const GPointDouble& from, const GPointDouble& to) {
        if (!from.IsEqual(to)) Bridges.push_back(Multiline{from, to});
    }
    void AddPart(const std::vector<GPointDouble>& points) {
        if (const Multiline part(points); part.GetPointCount() > 1) Parts.push_back(part);
    }
};

void ProjectSegment(const GPointDouble& a, const GPointDouble& b, const Mesh& mesh, const GVector3& direction,
                    bool onlyBeyond, Projection& projection) {
    using Algo::Section::MeshPlaneSection;
    const SegmentPlane plane(a, b, direction);
    std::vector<Piece> pieces;
    if (plane.HasWidth())
        pieces = CutIntoPieces(MeshPlaneSection::Compute({mesh, plane.GetNormal(), a, 1}).Output.Multilines, plane,
                               onlyBeyond);
    const std::vector<Piece> envelope = LowerEnvelope(pieces);
    if (envelope.empty()) {
        projection.Bridge(a, b);
        projection.Interruptions.insert(projection.Interruptions.end(), {&a, &b});
        return;
    }

    std::vector<GPointDouble> part{plane.ToWorld(envelope.front().From)};
    if (envelope.front().From.X > s_AbsoluteAccuracy) {
        projection.Bridge(a, part.front());
        projection.Interruptions.push_back(&a);
    }
    for (std::size_t i = 0; i < envelope.size(); ++i) {
        const GPointDouble from = plane.ToWorld(envelope[i].From);
        if (i > 0 && !from.IsEqual(part.back()) && !IsWallBetween(envelope[i - 1].To, envelope[i].From, pieces)) {
            projection.AddPart(part);
            projection.Bridge(part.back(), from);
            part.clear();
        }
        part.insert(part.end(), {from, plane.ToWorld(envelope[i].To)});
    }
    projection.AddPart(part);
    if (envelope.back().To.X < plane.GetWidth() - s_AbsoluteAccuracy) {
        projection.Bridge(part.back(), b);
        projection.Interruptions.push_back(&b);
    }
}

void AppendMerged(const Lines& lines, GMultiLine::MultiLineTable& table) {
    using Algo::Fusion::MergeMultilines;
    if (lines.empty()) return;
    auto [merged, code] = MergeMultilines::Compute({lines});
    if (code != MergeMultilines::ExitCode::Success) throw Exception::ImpossibleOperation();
    for (Multiline& line : merged.Multilines) table.Add(new GMultiLine(std::move(line.Convert())));
}

}  // namespace

short GMultiLine::ProjectOnPolyBySections_Private(const GPolyhedron& mesh, const GVector3& direction,
                                                  MultiLineTable& output, short options, MultiLineTable* gapLines,
                                                  GCloud* gapPoints) const {
    if (GetPointCount() < 2) return Projected::NotAtAll;

    const Mesh handle(const_cast<GPolyhedron*>(&mesh), Conversion::DontTakeOwnership());
    Projection projection;
    for (std::uint32_t i = 0; i + 1 < GetPointCount(); ++i)
        ProjectSegment(GetPoint(i), GetPoint(i + 1), handle, direction.Normalized(), options & SelectUpperSide,
                       projection);

    if (!(options & KeepGapLines))
        projection.Parts.insert(projection.Parts.end(), projection.Bridges.begin(), projection.Bridges.end());
    else if (gapLines)
        AppendMerged(projection.Bridges, *gapLines);
    AppendMerged(projection.Parts, output);

    if (gapPoints) {
        GCloud distinct;
        Partition::Octree3D::VoxBaseAccur<GPointDouble> known(false);
        for (const GPointDouble* p : projection.Interruptions) {
            int isNew = 0;
            if (p->IsValid()) known.Insert(*p, s_AbsoluteAccuracy, 0, &isNew);
            if (isNew) distinct.AddPointInMemory(*p);
        }
        *gapPoints = distinct;
    }
    return Projected::Wholly;
}

}  // namespace kyl::Data::Line

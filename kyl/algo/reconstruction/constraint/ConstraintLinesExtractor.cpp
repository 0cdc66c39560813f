// The lines are sampled as densely as the cloud, so most of their segments are Delaunay edges by themselves; flips
// bring the others. Their vertices get a normal between the two sides of the line. The surface starts as a strip along
// each line (ConstraintLinesFans.cpp), and the advancing front of FindSurface.cpp carries it on from the strips'
// borders. So it never has to find its way over a sharp edge.
#include "kyl/algo/reconstruction/constraint/ConstraintLinesExtractor.h"

#include <algorithm>
#include <cassert>

#include "kyl/algo/approximation/EstimateCirclesNormals.h"
#include "kyl/algo/approximation/EstimateLinesNormals.h"
#include "kyl/algo/reconstruction/constraint/ConstraintLinesExtractor_internal.h"
#include "kyl/algo/reconstruction/constraint/PolyVolumeEdgeInserter.h"
#include "kyl/algo/reconstruction/hole/FillHoleVolumicStages.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/data/line/ShapeMeasures.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/PointInsertion_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/RemainingPoints.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using namespace ConstraintLinesExtractor_Internal;
using namespace FindSurface_internal;
using Algo::Reconstruction::PolyVolumeEdgeInserter;
using Planarity = Multiline::ExitCodePlanar;

namespace {

constexpr double First = 1e38;        // the fan quality of a seed that is handled next
constexpr int MostAttempts = 5;       // at the vertices that the front has left open
constexpr double MostSegments = 1e6;  // of one piece; one that would have more has a stray point

// The comparison is negated so that a vector with NaN components counts as null too: its square
// length is NaN, and NaN >= anything is false.
bool IsNull(const GVector3& v) { return !(v.SquareLength() >= Math::Utility::s_AbsoluteAccuracySquare); }

// The answer decides the path of a closed line. A circle stays in one piece in ReassembleMulti and
// gets cone normals, while another closed line is cut at its corners, and EstimateFeatureNormals
// leaves it alone if it comes in uncut.
bool IsCircle(const Multiline& line) {
    return line.IsClosed() && line.IsPlanar() == Planarity::Planar &&
           Algo::MultilineToolbox::ComputeCircularity(line) > 0.0;
}

// Where lines meet at their vertices, a fan must keep to them all, and not only to the two edges of one piece.
std::vector<Multiline> CutWhereLinesMeet(const Multiline& line, const Partition::RemainingPoints& allPoints) {
    // The point itself is among allPoints, so a count of 1 means that nothing else is there. Lines
    // are noticed where they have vertices within the accuracy of each other; two that cross in
    // the middle of their segments don't meet in this sense. An invalid point counts 0 and is no
    // meeting.
    const auto isMeeting = [&](const GPointDouble& p) {
        int count = 0;
        if (p.IsValid())
            allPoints.ForEachWithin(p, Math::Utility::s_AbsoluteAccuracySquare,
                                    [&](std::uint32_t, double) { ++count; });
        return count > 1;
    };
    std::vector<GPointDouble> points(line.begin(), line.end()), stretch;
    if (line.IsClosed()) {
        // A closed line is turned until it starts at a meeting, or its old start would be a
        // needless cut. With A B C D A and meetings at B and D, the last A goes, the rest becomes
        // B C D A, and B is added again: the stretches are B C D and D A B, and not A B, B C D and
        // D A.
        points.pop_back();
        const auto first = std::ranges::find_if(points, isMeeting);
        if (first == points.end()) return {line};
        std::ranges::rotate(points, first);
        points.push_back(GPointDouble(points.front()));
    }
    std::vector<Multiline> stretches;
    for (const GPointDouble& p : points) {
        stretch.push_back(p);
        // The first point of a stretch may be a meeting itself, but it closes nothing. The point
        // that does close a stretch also starts the next, so neighbours share it.
        if (stretch.size() < 2 || !isMeeting(p)) continue;
        stretches.emplace_back(stretch);
        stretch = {p};
    }
    // What follows the last meeting. If the line ends at a meeting, the stretch holds that point
    // alone and is dropped.
    if (stretch.size() > 1) stretches.emplace_back(stretch);
    return stretches;
}

// For collinear lines. ReassembleMulti cuts a line where it turns back, so the chord of one of its
// pieces loses inner points but no fold.
Multiline ChordOf(const Multiline& line) { return {line.GetFirstPoint(), line.GetLastPoint()}; }

// A piece as it is inserted. It has a vertex between its ends, since fans are built around those only.
Multiline Sampled(const Multiline& piece, double maxSegmentLength) {
    using Algo::Deformation::ResampleMultilineBySegmentLength;
    const double length = piece.GetLength();
    // ReassembleMulti gives no piece with fewer than two points, so this neither wraps around nor
    // makes the division below one by zero.
    const unsigned segments = piece.GetPointCount() - 1;
    // With a segment length of 0.5, the limit is a length of 500000. The negated test also returns
    // a piece whose length is NaN.
    if (!(length < MostSegments * maxSegmentLength)) return piece;
    if (segments == 1 && length <= maxSegmentLength)
        return {piece[0], piece[0] + (piece[1] - piece[0]) * 0.5, piece[1]};
    // Judged by the mean segment. A collinear piece with points at 0, 0.1 and 5 and a maximum of 1
    // has a mean of 2.5, so the chord from 0 to 5 is divided instead and the point at 0.1 plays no
    // part. A piece that is dense enough keeps its own points as the start.
    const bool isCoarse = length / segments > maxSegmentLength;
    Multiline line = isCoarse && piece.IsPlanar() == Planarity::Collinear ? ChordOf(piece) : piece.Clone();
    ResampleMultilineBySegmentLength::InOut inOut{line};
    ResampleMultilineBySegmentLength::Compute({maxSegmentLength},
                                              inOut);  // a line that it can't divide goes in as it is
    return line;
}

// Computed before a line goes in, the box stays right afterwards, since InsertPoints adds no point
// outside it.
GBBox BoxOf(const GPolyVolum& volume) {
    GBBox box;
    for (const TetraVertex* const v : volume.Vertices) box.Update(v->Position);
    return box;
}

// The vertex for each point, or null. The box spares the volume its long search for points outside.
std::vector<TetraVertex*> InsertPoints(const Multiline& line, GPolyVolum& volume, const GBBox& box) {
    // Holds one entry for each point of the line, nulls included, because InsertEdges pairs
    // line[k] with vertices[k].
    std::vector<TetraVertex*> vertices;
    for (const GPointDouble& p : line) {
        const bool isInside = p.IsValid() && box.Contains(p);
        if (isInside) InsertPoint(volume, p);
        vertices.push_back(isInside ? volume.PointToVertex(p) : nullptr);
    }
    return vertices;
}

void InsertEdges(const Multiline& line, const std::vector<TetraVertex*>& vertices, PolyVolumeEdgeInserter& inserter,
                 TetraEdges& edges, std::vector<Multiline>& nonInserted, double maxSegmentLength) {
    for (unsigned k = 0; k + 1 < vertices.size(); ++k) {
        TetraVertex *const a = vertices[k], *const b = vertices[k + 1];
        // Two nulls in a row are equal as well, but they stand for a segment outside the volume,
        // which must be listed as not inserted. Hence the test of a.
        if (a && a == b) continue;  // a point that is repeated
        if (a && b) a->VoxelSize = b->VoxelSize = maxSegmentLength;
        if (a && b && inserter.InsertSuccesiveEdge({a, b}).success)
            edges.push_back({a, b});
        else
            nonInserted.push_back({line[k], line[k + 1]});
    }
}

// The normals around a circle lie on a cone, at 45 degrees to its axis.
bool SetConeNormals(const Multiline& circle, const PointCloud& cloud, const std::vector<TetraVertex*>& vertices,
                    double radius) {
    GPointDouble centre;
    Algo::MultilineToolbox::ExtractLinearCentroid(circle, centre);
    const auto found = Algo::Approximation::EstimateCirclesNormals::Compute({{circle}, cloud, centre, radius}).Output;
    // Returns before any vertex is changed, so the caller can still fall back on the tetrahedra.
    if (found.Normals.empty() || IsNull(found.Normals[0])) return false;
    const double sign = found.NormalsPointAwayFromCenter ? -1.0 : 1.0;
    // The apex is as far from the centre as the first vertex is, which gives the 45 degrees. With
    // the centre at the origin, radius 2, the normal (0, 0, 1) and the vertex (2, 0, 0), the apex
    // is (0, 0, 2) and the vertex gets (-0.71, 0, 0.71), inwards and up. If the normals point away
    // from the centre, the apex is (0, 0, -2), and the second sign turns (-0.71, 0, -0.71) into
    // (0.71, 0, 0.71). The vertices mustn't be empty.
    const GPointDouble apex = centre + found.Normals[0] * (sign * (vertices[0]->Position - centre).Length());
    for (TetraVertex* const v : vertices) v->AccumulatedNormal = (apex - v->Position).Normalized() * sign;
    return true;
}

bool SetLineNormals(const Multiline& line, const PointCloud& cloud, const std::vector<TetraVertex*>& vertices,
                    GVector3 normal, double radius) {
    // A normal that is given wins and is taken as it is, without being normalized. The cloud is
    // asked when it is null.
    if (IsNull(normal)) {
        const Multiline along = line.IsPlanar() == Planarity::Collinear ? ChordOf(line) : line;
        const auto found = Algo::Approximation::EstimateLinesNormals::Compute({{along}, cloud, radius}).Output;
        if (found.Normals.empty() || IsNull(found.Normals[0])) return false;
        normal = found.Normals[0];
    }
    for (TetraVertex* const v : vertices) v->AccumulatedNormal = normal;
    return true;
}

}  // namespace

// ---- Lines in the tetrahedra ----

void ConstraintLinesExtractor_Internal::ReassembleMulti(const Multiline& line, std::vector<Multiline>& pieces) {
    if (line.GetPointCount() < 2) return;
    // Two points go through even if they are equal, whereas a longer line whose points are all
    // equal gives no piece.
    if (line.GetPointCount() == 2 || IsCircle(line)) return pieces.push_back(line);
    std::vector<GPointDouble> piece = {line[0]};
    for (const GPointDouble& p : line) {
        if (p.IsEqual(piece.back())) continue;
        if (piece.size() > 1) {
            // Each step is compared with the first segment of the piece and not with the one
            // before. So a gentle curve can't pass as straight by turning a little at each point.
            const GVector3 first = piece[1] - piece[0], step = p - piece.back();
            if (!GVector3::IsCollinear(first, step) || Dot(first, step) < 0.0) {
                pieces.emplace_back(piece);
                // The corner stays as the start of the next piece. (0,0) (1,0) (2,0) (2,1) gives
                // the piece (0,0) (1,0) (2,0), and then (2,0) (2,1).
                piece.erase(piece.begin(), piece.end() - 1);
            }
        }
        piece.push_back(p);
    }
    if (piece.size() > 1) pieces.emplace_back(piece);
}

// For a single line whose points are taken as they are, without sampling. Several lines for one
// volume belong in PrepareExtraction.
void ConstraintLinesExtractor_Internal::InsertLineInTetrahedrisation(const Multiline& line, GPolyVolum& volume,
                                                                     TetraEdges& edges,
                                                                     std::vector<Multiline>& nonInserted,
                                                                     double maxSegmentLength) {
    PolyVolumeEdgeInserter inserter(volume, true);
    InsertEdges(line, InsertPoints(line, volume, BoxOf(volume)), inserter, edges, nonInserted, maxSegmentLength);
}

// All points come first, and one inserter makes all edges: else a later line could destroy the edges of an earlier one.
bool ConstraintLinesExtractor_Internal::PrepareExtraction(const std::vector<Multiline>& lines, GPolyVolum& volume,
                                                          std::vector<LinePiece>& pieces,
                                                          std::vector<Multiline>& nonInserted,
                                                          std::vector<TetraEdges>& edges, double maxSegmentLength) {
    // Refuses zero, negative and NaN lengths before the volume is touched.
    if (!(maxSegmentLength > 0.0)) return false;
    // A closed line gives its common start and end once; twice, they would look like a meeting of
    // two lines.
    std::vector<GPointDouble> points;
    for (const Multiline& line : lines)
        for (unsigned i = line.IsClosed() ? 1 : 0; i < line.GetPointCount(); ++i)
            if (i == 0 || !line[i].IsEqual(line[i - 1])) points.push_back(line[i]);  // a repeated point is no meeting
    // Made from the lines and not from their straight pieces, where each corner occurs twice and
    // would pass for a meeting.
    const Partition::RemainingPoints allPoints(points);
    std::vector<Multiline> straight;
    for (const Multiline& line : lines) ReassembleMulti(line, straight);
    for (std::size_t i = 0; i < straight.size(); ++i) {
        std::vector<Multiline> parts;
        for (const Multiline& stretch : CutWhereLinesMeet(straight[i], allPoints))
            ReassembleMulti(stretch, parts);  // again, as a circle may have become arcs
        // The index is that of the straight piece, counted through all lines, and it selects the
        // normal later. An L-shaped line followed by a single segment has the indices 0, 1 and 2;
        // if the second is cut by a meeting, both parts carry 1.
        for (const Multiline& part : parts) pieces.push_back({part, i});
    }
    const GBBox box = BoxOf(volume);
    std::vector<Multiline> sampled;
    std::vector<std::vector<TetraVertex*>> vertices;
    for (const LinePiece& each : pieces) {
        const Multiline& piece = each.Line;
        // A line in the wrong unit would give millions of segments, only to be listed as not inserted.
        sampled.push_back(box.Intersects(piece.GetBoundingBox(), false) ? Sampled(piece, maxSegmentLength) : piece);
        DebugTool::Dump().Multiline("lineToInsert ", sampled.back());
        vertices.push_back(InsertPoints(sampled.back(), volume, box));
    }
    PolyVolumeEdgeInserter inserter(volume, true);
    // Each piece gets its list of edges, even an empty one, so that edges[i] belongs to pieces[i].
    // This needs a list that is empty at the start.
    for (std::size_t i = 0; i < pieces.size(); ++i)
        InsertEdges(sampled[i], vertices[i], inserter, edges.emplace_back(), nonInserted, maxSegmentLength);
    volume.InitTables(1e38);
    return true;
}

// A vertex counts once for each tetrahedron that it shares with v, so close neighbours weigh more,
// and v itself weighs most or equally. Tetrahedra with a radius above maxRadius are left out, as
// they reach across gaps; if none remains, the sum is null.
GVector3 ConstraintLinesExtractor_Internal::NormalFromTetrahedra(const TetraVertex* v, double maxRadius) {
    std::vector<GTetrah*> around;
    GTetrah::TetraAroundVrtx(v, around);
    GVector3 sum;
    for (const GTetrah* const t : around)
        for (const TetraVertex* const w : t->Vertex)
            if (t->SquareRadius <= maxRadius * maxRadius) sum += w->GetCompressedNormal().Normalized();
    return sum.Normalized();
}

void ConstraintLinesExtractor_Internal::EstimateFeatureNormals(const Multiline& line, const PointCloud& cloud,
                                                               const TetraEdges& edges, const GVector3& normal,
                                                               double radius, double maxRadius) {
    if (edges.empty() || line.IsEmpty() || (line.IsClosed() && !IsCircle(line))) return;
    std::vector<TetraVertex*> vertices;
    for (const TetraEdge& e : edges) {
        // Joins the edges into a chain: (a,b) (b,c) gives a b c. Where a segment between was
        // refused, (a,b) (c,d) gives a b c d. A closed line repeats its first vertex at the end,
        // which does no harm as normals are set and not added up.
        if (vertices.empty() || vertices.back() != e.first) vertices.push_back(e.first);
        vertices.push_back(e.second);
    }
    if (line.IsClosed() ? SetConeNormals(line, cloud, vertices, radius)
                        : SetLineNormals(line, cloud, vertices, normal, radius))
        return;
    for (TetraVertex* const v : vertices) v->AccumulatedNormal = NormalFromTetrahedra(v, maxRadius);
}

// ---- The two phases ----

void ConstraintLinesExtractor::LineConstrainedMeshing(const std::vector<Multiline>& lines,
                                                      const std::vector<GVector3>& normals, const PointCloud& cloud,
                                                      double maxSegmentLength, double scale, Thermometer* progress) {
    if (!m_Volume || m_Volume->Vertices.empty() || cloud.IsEmpty() || lines.empty()) return;
    ProgressStages stages(progress, {0.6, 0.2, 0.2});
    stages.Next();
    std::vector<LinePiece> pieces;
    if (!PrepareExtraction(lines, *m_Volume, pieces, m_NonInserted, m_LineEdges, maxSegmentLength)) return;
    assert(m_LineEdges.size() == pieces.size());
    // The fans may add more entries behind these. ExtractGlobalSurface cuts the list back to this
    // count.
    m_RefusedCount = m_NonInserted.size();

    General::ThermProgress steps(stages.Next(), double(pieces.size()));
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        // A piece without a normal of its own gets a null one, which makes SetLineNormals estimate
        // it.
        const GVector3 normal = pieces[i].Straight < normals.size() ? normals[pieces[i].Straight] : GVector3();
        // The cloud is searched within the segment length, while the tetrahedra of the fallback
        // may be as large as the scale.
        EstimateFeatureNormals(pieces[i].Line, cloud, m_LineEdges[i], normal, maxSegmentLength, scale);
        steps.Progress(1.0, ProgressMode::Increment);
    }
    stages.Next();
    ExtractSurfaceFromLines(m_LineEdges, scale);
}

void ConstraintLinesExtractor::ExtractGlobalSurface(double scale, Thermometer* progress) {
    if (!m_Volume || m_Volume->Vertices.empty()) return;
    // This also covers a LineConstrainedMeshing that returned early, as for an empty cloud or a
    // length of zero.
    if (!m_Volume->Vertices[0]->ExtractionBlock()) m_Volume->InitTables(1e38);  // there were no lines
    ExtractionOptions options;
    options.maxSquaredLength = scale * scale;
    options.level = 3;

    General::ThermProgress steps(progress, 2.0 * m_Volume->Vertices.size());
    SeedSet seeds;
    const auto grow = [&] {
        std::vector<TetraVertex*> failed;
        bool hasGrown = false;
        // The first attempt always runs. Another follows, with the failed vertices as seeds again,
        // while the last one has grown something, since a new triangle may have made room for
        // them.
        for (int attempt = 0; attempt < MostAttempts && (attempt == 0 || hasGrown); ++attempt) {
            Algo::Reconstruction::FillHoleVolumic_internal_helper::ReinsertFailedPoints(failed, seeds);
            m_Surface.ExtendContour_New(seeds, hasGrown, failed, options, steps);
        }
        for (const TetraVertex* const v : failed) Block(v).IsProcessed = false;
    };
    for (TetraVertex* const v : m_Volume->Vertices) {
        if (!Block(v).IsOnBorder()) continue;
        // Set before the insertion, since the place of a seed in the queue depends on its quality.
        Block(v).FanQuality = Requeued;
        seeds.insert(v);
    }
    grow();
    // The strips spread first, from all their border vertices at once; then the remaining vertices
    // start one by one, which reaches parts that no line leads to. Without lines there is no
    // border yet, and this loop does all the growing.
    auto next = m_Volume->Vertices.begin();
    while (TetraVertex* const v = GPolyVolum::GetNextValidVertexAndIterate(next, m_Volume->Vertices.end())) {
        Block(v).FanQuality = First;
        seeds.insert(v);
        grow();
    }
    CloseSmallHoles(m_Surface, TinyHole, options, steps, &GPolyCont::ExtendContour_New);

    // Entries that the fans added are dropped, because the front may have made those edges since.
    // The edges of all pieces are then checked against the finished surface. With 2 refused and 3
    // from the fans, the list shrinks to 2 and gains one entry for each edge still missing.
    m_NonInserted.resize(m_RefusedCount);
    for (const TetraEdges& piece : m_LineEdges)
        for (const auto& [a, b] : piece) {
            Block(a).IsOnLine = Block(b).IsOnLine = false;
            if (!Primitive::GContHole::FindEdgeConnectingVertices(a, b))
                m_NonInserted.push_back({a->Position, b->Position});
        }
}

Mesh ConstraintLinesExtractor::GetSurface() const { return Mesh(std::make_unique<GPolyhedron>(m_Surface)); }

void ConstraintLinesExtractor::AddLinesAsNonInserted(const TetraEdge& incoming, const TetraEdge& outgoing) {
    // Along a line, the outgoing edge of one vertex is the incoming edge of the next. For P Q R S,
    // the call at Q adds PQ and QR; at R the last entry already starts at Q, so RS alone is added.
    // As just the last entry is compared, the calls have to follow the line.
    if (m_NonInserted.empty() || !m_NonInserted.back().GetFirstPoint().IsEqual(incoming.first->Position))
        m_NonInserted.push_back({incoming.first->Position, incoming.second->Position});
    m_NonInserted.push_back({outgoing.first->Position, outgoing.second->Position});
}

}  // namespace kyl::Data::Surface

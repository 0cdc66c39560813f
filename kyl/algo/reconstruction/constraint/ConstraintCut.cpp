// Vertices very near the projected lines would leave slivers, so they are made to give way. That changes the surface,
// and the lines are projected again until it has settled. MeshContour then divides a copy of the mesh along them, and
// the border triangles of each piece vote on whether it lies inside a contour.
//
// Cutting as seen along the direction is the surer way on a height field, and cutting along the surface on all others.
// For contours both are tried, and the one wins that makes more of the lines' segments into border edges.
#include <algorithm>
#include <cassert>
#include <cmath>
#include <string>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/reconstruction/constraint/ConstrainMesh_internal.h"
#include "kyl/algo/reconstruction/constraint/MeshingOperations_internal.h"
#include "kyl/algo/reconstruction/constraint/Seams_internal.h"
#include "kyl/algo/toolbox/mesh/CorrectVeryNear.h"
#include "kyl/algo/toolbox/mesh/RepresentedSegments.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/ResampleMultiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/SplitAtPoints_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Logger_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction::Constraining {

using DebugTool::Dump;
using General::ThermProgress;

namespace {

constexpr int MaximumPasses = 10;  // of projecting; ends those of lines that never settle
// A longer boundary stays as it is: the way to a stray point would be filled with needles, which choke the octree.
constexpr double MostBoundarySteps = 1e4;

// ---- Projecting

// The stretches of a boundary beside the mesh get points at about five times the spacing of the mesh's border.
void ResampleBoundary(const Mesh& mesh, Multiline& line) {
    using Deformation::ResampleMultilineBySegmentLength;
    Dump().Multiline("ConstrainMesh_ResampleBoundary_Input", line);
    const Lines borders = Extraction::ExtractMeshAllFreeContour::Compute({mesh}).Output.Contours;
    if (!borders.empty()) {
        ResampleMultilineBySegmentLength::InOut inOut{line};
        const double step = 5.0 * borders[0].GetLength() / borders[0].GetPointCount();
        if (line.GetLength() < MostBoundarySteps * step) ResampleMultilineBySegmentLength::Compute({step}, inOut);
    }
    Dump().Multiline("ConstrainMesh_ResampleBoundary_Output", line);
}

Lines WorkingLines(const Mesh& mesh, const ConstraintsGroup& group) {
    Lines lines;
    for (const ConstraintLine& constraint : group.Lines) {
        lines.push_back(constraint.Line.Clone());
        if (group.Type == ContourType::Boundary) ResampleBoundary(mesh, lines.back());
    }
    constexpr const char* TypeNames[] = {"Breakline", "Exclusion", "Boundary"};
    constexpr const char* ModeNames[] = {"Cut", "Fit"};
    Dump().ListOfMultilines(std::string("ConstrainMeshing_ApplyConstraints_") + TypeNames[int(group.Type)] + "_" +
                                ModeNames[int(group.Mode)],
                            lines);
    return lines;
}

// Whether a vertex inside the mesh had to give way.
bool CorrectVeryNear(Mesh& mesh, const Lines& lines) {
    using MeshToolbox::CorrectVeryNear;
    Dump().Mesh("ConstrainMesh_CorrectVeryNear_Input", mesh);
    CorrectVeryNear::InOut inOut{mesh};
    const auto code = CorrectVeryNear::Compute({lines}, inOut);
    Dump().Mesh("ConstrainMesh_CorrectVeryNear_Output", mesh);
    return code == CorrectVeryNear::ExitCode::Success;
}

Lines Gather(const ConstraintsGroup& group, Lines ConstraintLine::*which) {
    Lines all;
    for (const ConstraintLine& line : group.Lines) all.insert(all.end(), (line.*which).begin(), (line.*which).end());
    return all;
}

// A line that fails keeps the pieces of an earlier pass.
void ProjectUntilSettled(Mesh& mesh, ConstraintsGroup& group, const ConstrainMesh::Input& input,
                         Thermometer* progress) {
    const Lines lines = WorkingLines(mesh, group);
    ThermProgress steps(progress, double(MaximumPasses) * double(lines.size()));
    for (int pass = 0; pass < MaximumPasses; ++pass) {
        ConstraintProjector projector(mesh, group, input);
        for (std::size_t i = 0; i < lines.size(); ++i) {
            if (!projector.ProjectMultiline(lines[i], group.Lines[i]))
                Logger().Log(Log::Verbosity::Warning, "Couldn't project line.");
            steps.Progress(1.0, ProgressMode::Increment);
        }
        if (!CorrectVeryNear(mesh, Gather(group, &ConstraintLine::Cuts))) break;
    }
}

// ---- Choosing pieces

std::vector<const Triangle*> GetFreeBorderTriangles(const Mesh& mesh) {
    std::vector<bool> isOnBorder(mesh.GetVertexCount());
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k]) isOnBorder[t->Vertex[k]->TableIndex] = true;
    std::vector<const Triangle*> border;
    for (const Triangle* const t : mesh.GetTriangles())
        if (std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) { return isOnBorder[v->TableIndex]; }))
            border.push_back(t);
    return border;
}

// The centres of that third of the border triangles which faces the direction most squarely.
std::vector<GPointDouble> Voters(const std::vector<const Triangle*>& border, const GVector3& direction) {
    std::vector<std::pair<double, std::size_t>> ranking;
    for (std::size_t i = 0; i < border.size(); ++i) {
        const double facing = std::abs(Dot(border[i]->GetNormal(1), direction));
        ranking.emplace_back(facing >= 0.0 ? -facing : 0.0, i);
    }
    std::ranges::sort(ranking);
    std::vector<GPointDouble> centers;
    for (std::size_t i = 0; i < std::min(border.size(), border.size() / 3 + 1); ++i)
        centers.push_back(CenterOf(*border[ranking[i].second]));
    return centers;
}

// What a line encloses, as it is seen along a direction.
class Inside {
public:
    Inside(const Multiline& line, const GVector3& direction) {
        m_Frame.InitLandmarkZ(direction);
        std::vector<GPointDouble> seen;
        for (const GPointDouble& p : line) seen.push_back(Look(p));
        m_Outline = Partition::Segment::PolylineTree(std::move(seen));
    }
    bool Holds(const GPointDouble& p) const { return m_Outline.WindingNumber(Look(p)) != 0; }

private:
    GPointDouble Look(const GPointDouble& p) const { return GPointDouble(m_Frame * GVector3(p)); }

    Matrix3x3 m_Frame;
    Partition::Segment::PolylineTree m_Outline;
};

bool IsInside(const std::vector<GPointDouble>& voters, const Inside& contour, ContourType type) {
    const std::size_t half = voters.size() / 2;
    const auto hits =
        std::size_t(std::ranges::count_if(voters, [&](const GPointDouble& p) { return contour.Holds(p); }));
    return type == ContourType::Exclusion ? hits > half : hits >= std::max<std::size_t>(1, half);  // a tie keeps it
}

// By the contours as they were given. One whose projection missed the mesh has no say.
void DropPieces(std::vector<Mesh>& pieces, const ConstraintsGroup& group, const ConstrainMesh::Input& input,
                Thermometer* progress) {
    struct Ballot {
        std::vector<const Triangle*> Border;
        std::vector<GPointDouble> Voters = {};
        bool IsInside = false;
    };
    std::vector<Ballot> ballots;
    for (const Mesh& piece : pieces) ballots.push_back({GetFreeBorderTriangles(piece)});

    ThermProgress steps(progress, double(group.Lines.size()));
    std::optional<GVector3> lastDirection;
    for (const ConstraintLine& constraint : group.Lines) {
        if (constraint.ProjectedPieces.empty()) continue;
        const Multiline& line = constraint.Line;
        const GVector3 direction = ContourDirection(group.Mode, input, line);
        if (Dump().IsActivated()) {
            Mesh contour;
            MeshInside({line}, direction, contour);
            DumpDirection("ConstrainMesh_DirectionMeshContour2_Direction", contour.ComputeCentroid(), direction);
            Dump().Multiline("ConstrainMesh_DirectionMeshContour2_Line", line);
            Dump().Mesh("ConstrainMesh_DirectionMeshContour2_Mesh", contour);
        }
        const Inside inside(line, direction);

        for (Ballot& ballot : ballots) {
            if (ballot.IsInside) continue;
            if (lastDirection != direction) ballot.Voters = Voters(ballot.Border, direction);
            ballot.IsInside = IsInside(ballot.Voters, inside, group.Type);
        }
        lastDirection = direction;
        steps.Progress(1.0, ProgressMode::Increment);
    }

    std::vector<Mesh> kept;
    for (std::size_t i = 0; i < pieces.size(); ++i)
        if (!ballots[i].Border.empty() && ballots[i].IsInside == (group.Type == ContourType::Boundary))
            kept.push_back(pieces[i]);
    pieces = std::move(kept);
}

// ---- Cutting

// A new mesh, which is empty when nothing is left. With the null vector the lines are followed along the surface.
Mesh CutMeshAlongLines(const Mesh& mesh, const GVector3& direction, const ConstraintsGroup& group,
                       const ConstrainMesh::Input& input, Thermometer* gauge) {
    Lines lines = Gather(group, &ConstraintLine::Cuts);
    for (Multiline& line : lines) line = line.Clone();
    Dump().Mesh("ConstrainMesh_ConstrainMesh_Input", mesh);
    Dump().ListOfMultilines("ConstrainMesh_ConstrainMesh_Input", lines);
    const bool drops = group.Type != ContourType::Breakline;
    ProgressStages progress(gauge, {1.0, 2.0, drops ? 1.0 : 0.0, 1.0});

    // MeshContour would make the triangles round each new vertex anew, and so cut through earlier breaklines.
    Mesh work = mesh.Clone();
    SplitAtPoints(work, lines, progress.Next());
    std::vector<Mesh> pieces =
        CutAlongLines(work, lines, {.Direction = direction, .AngleLimit = -1.0, .Progress = progress.Next()});
    ThrowIfStopped(gauge);
    if (Dump().IsActivated() && !pieces.empty())
        DumpDirection("ConstrainMesh_DirectionMeshContour1_Direction", work.ComputeCentroid(), direction);
    for (const Mesh& piece : pieces) Dump().Mesh("ConstrainMesh_DirectionMeshContour1_Mesh", piece);
    assert(std::ranges::none_of(pieces, &Mesh::IsEmpty));

    Thermometer* const voting = progress.Next();
    if (drops) DropPieces(pieces, group, input, voting);
    if (pieces.empty()) return {};
    for (const Mesh& piece : pieces) Dump().Mesh("ConstrainMesh_ConstrainMesh_KeptMeshes", piece);

    Mesh merged;
    merged.AddMesh(std::move(pieces), /*orient=*/false, nullptr);
    ThrowIfStopped(gauge);
    LinkSeams(merged, progress.Next());
    assert(!Data::Surface::HasLinkRunningOneWay(merged.Convert()));
    Dump().Mesh("ConstrainMesh_ConstrainMesh_MergedMesh", merged);
    return merged;
}

// Tells which segments of lines are edges of a mesh, and needs no search octree.
class EdgesAlongLines {
public:
    EdgesAlongLines(const Lines& lines, const Mesh& mesh) {
        std::vector<GPointDouble> points;
        for (const Multiline& line : lines) {
            points.insert(points.end(), line.begin(), line.end());
            m_Ends.push_back(points.size());
        }
        m_Vertices = Data::Surface::FindVerticesAt(points, CoreOf(mesh));
    }
    std::size_t Count(std::size_t line, bool onlyFree) const {
        std::size_t count = 0;
        for (std::size_t i = line == 0 ? 1 : m_Ends[line - 1] + 1; i < m_Ends[line]; ++i)
            count += m_Vertices[i - 1] && m_Vertices[i] &&
                     MeshToolbox::IsValidSegment(*m_Vertices[i - 1], *m_Vertices[i], onlyFree);
        return count;
    }

private:
    std::vector<MeshVertex*> m_Vertices;
    std::vector<std::size_t> m_Ends;  // of the lines' points
};

// Of the segments of the lines, the share that are free edges of the mesh.
double ShareOnBorder(const Lines& lines, const Mesh& mesh) {
    const EdgesAlongLines edges(lines, mesh);
    std::size_t represented = 0, all = 0;
    for (std::size_t i = 0; i < lines.size(); ++i) {
        if (lines[i].IsEmpty()) continue;
        represented += edges.Count(i, /*onlyFree=*/true);
        all += lines[i].GetPointCount() - 1;
    }
    assert(represented <= all);
    return all > 0 ? double(represented) / double(all) : 0.0;
}

// Whether all segments are free edges, but for those whose ends have become one vertex. That lies within the accuracy
// of the place at which the mesh was cut for a point, and this within the accuracy of the point.
bool AreAllOnBorder(const Lines& lines, const Mesh& mesh) {
    const double reach = 2.0 * Math::Utility::s_AbsoluteAccuracy;
    return std::ranges::all_of(lines, [&](const Multiline& line) {
        if (line.IsEmpty()) return true;
        unsigned found = MeshToolbox::CountRepresentedSegmentsInMesh(line, mesh, /*borderOnly=*/true, reach);
        for (unsigned i = 1; i < line.GetPointCount(); ++i)
            found += (line[i] - line[i - 1]).Length() < reach &&
                     !MeshToolbox::IsSegmentRepresentedInMesh({line[i - 1], line[i]}, mesh, true, reach);
        return found == line.GetPointCount() - 1;
    });
}

// A gap in a contour's chain leaves both sides in one piece, and so none of it on a border. A contour may be gone
// altogether, with what another one removed; but some must be left.
bool HasParted(const Mesh& cut, const ConstraintsGroup& group) {
    const EdgesAlongLines edgesAlong(Gather(group, &ConstraintLine::Cuts), cut);
    bool hasSegments = false, hasBorder = false;
    std::size_t i = 0;
    for (const ConstraintLine& contour : group.Lines) {
        std::size_t edges = 0, freeEdges = 0;
        for (const Multiline& line : contour.Cuts) {
            hasSegments |= line.GetPointCount() > 1;
            edges += edgesAlong.Count(i, /*onlyFree=*/false);
            freeEdges += edgesAlong.Count(i++, /*onlyFree=*/true);
        }
        if (edges > 0 && freeEdges == 0) return false;
        hasBorder |= freeEdges > 0;
    }
    return hasBorder || !hasSegments;
}

// Cuts along the surface and along the direction, and gives the better; the mesh itself when neither changes it.
Mesh BetterCut(const Mesh& mesh, const GVector3& direction, const ConstraintsGroup& group,
               const ConstrainMesh::Input& input, Thermometer* gauge) {
    const double area = mesh.ComputeSurface();
    const auto isChanged = [&](const Mesh& cut) {  // a square that is cut out of a square has as many triangles
        return cut.GetTriangleCount() != mesh.GetTriangleCount() || cut.GetVertexCount() != mesh.GetVertexCount() ||
               std::abs(cut.ComputeSurface() - area) > 1e-9 * area;
    };
    const Lines lines = Gather(group, &ConstraintLine::Cuts);
    ProgressStages progress(gauge, {1, 1});
    const Mesh alongSurface = CutMeshAlongLines(mesh, GVector3::NullVector, group, input, progress.Next());
    const double without =
        !alongSurface.IsEmpty() && isChanged(alongSurface) ? ShareOnBorder(lines, alongSurface) : 0.0;
    if (without == 1.0 || (without > 0.0 && AreAllOnBorder(lines, alongSurface))) return alongSurface;  // wins a tie

    const Mesh alongDirection = CutMeshAlongLines(mesh, direction, group, input, progress.Next());
    if (alongDirection.IsEmpty()) return alongSurface;
    if (alongSurface.IsEmpty()) return alongDirection;
    if (!isChanged(alongDirection)) return isChanged(alongSurface) ? alongSurface : mesh;
    if (!isChanged(alongSurface)) return alongDirection;

    const double with = ShareOnBorder(lines, alongDirection);
    Logger().LogFormatted(Log::Verbosity::Detail, "Direction: {}% \t Null dir:{}%", std::lrint(100.0 * with),
                          std::lrint(100.0 * without));
    return with > without ? alongDirection : alongSurface;
}

}  // namespace

std::optional<Lines> ApplyConstraints(Mesh& mesh, ConstraintsGroup& group, const ConstrainMesh::Input& input,
                                      Thermometer* gauge) {
    ProgressStages progress(gauge, {1, 2});
    ProjectUntilSettled(mesh, group, input, progress.Next());
    const Lines projected = Gather(group, &ConstraintLine::ProjectedPieces);
    if (projected.empty()) return projected;
    Dump().ListOfMultilines("ConstrainMeshing_ProjectedMultilines_AfterTreatment", projected);

    const bool isVertical = group.Mode == ConstraintMode::Cut && !input.CutAlongDirection;
    const GVector3 direction = isVertical ? GVector3::ZDir : input.Direction.value_or(GVector3::NullVector);
    Mesh cut = group.Type != ContourType::Breakline && direction.IsValid()
                   ? BetterCut(mesh, direction, group, input, progress.Next())
                   : CutMeshAlongLines(mesh, direction, group, input, progress.Next());
    if (cut.IsEmpty()) return std::nullopt;
    if (group.Type != ContourType::Breakline && !cut.IsShallowCopy(mesh) && !HasParted(cut, group)) return std::nullopt;
    if (!cut.IsShallowCopy(mesh)) GPolyhedron::Swap(mesh.Convert(), cut.Convert());
    Dump().Mesh("ConstrainMesh_ApplyConstraints_ResultMesh", mesh);
    return projected;
}

}  // namespace kyl::Algo::Reconstruction::Constraining

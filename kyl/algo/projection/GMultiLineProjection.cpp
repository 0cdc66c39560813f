// A polyline laid on a mesh. Its vertices are projected one by one; those that miss the mesh cut it into pieces. To
// follow the surface, each segment of these is then replaced by a walk over the triangles.
#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/algo/projection/ProjectMultilineOnMeshAlongDirection.h"
#include "kyl/algo/projection/SurfaceWalk_internal.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/ProjectionLocationExtraData.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MergeMultilines.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/math/geometry/Distance.h"

namespace kyl::Data::Line {

using Algo::Projection::Details::SurfacePoint;
using ExtraData::ProjectionLocationExtraData;
using Math::Utility::s_AbsoluteAccuracy;
using Primitive::LineVertex;
using Lines = std::vector<Multiline>;
using Projected = GMultiLine::Projected;

namespace {

// Over the inside of a triangle the offset to the foot is parallel to the normal and its cosine is
// 1, so only a foot on an edge or corner can fall below this limit.
constexpr double ObliqueCosine = 0.85;    // a vertex more than 32 degrees off the normal stands beside the mesh
constexpr std::uint32_t FewVertices = 8;  // for so few, looking at all triangles is cheaper than building an octree

void AddTo(GMultiLine::MultiLineTable& table, Lines& lines) {
    for (Multiline& line : lines) table.Add(new GMultiLine(std::move(line.Convert())));
}

// ---- Along a direction

short ProjectAlongDirection(const Mesh& mesh, const Multiline& line, const GVector3& direction, short options,
                            GMultiLine::MultiLineTable& output, GMultiLine::MultiLineTable* unprojectedLines,
                            GCloud* unprojectedPoints, Thermometer* progress) {
    using Along = Algo::Projection::ProjectMultilineOnMeshAlongDirection;
    const bool keepUnprojected = options & GMultiLine::KeepUnprojectedPointsAndLines;
    auto [result, code] = Along::Compute({.Mesh = mesh,
                                          .MultilineToProject = line,
                                          .Direction = direction,
                                          .SelectionMode = Along::SelectionMode::Hard,
                                          .SignedProjection = bool(options & GMultiLine::SignedProjection),
                                          .FillHoles = !keepUnprojected,
                                          .KeepUnprojectedPointsAndLines = keepUnprojected,
                                          .StoreProjectionLocation = bool(options & GMultiLine::AddProjectionLocation),
                                          .ProgressBar = progress});
    // Earlier contents of the table are dropped even if nothing could be projected.
    // ProjectVertices, in contrast, appends to its output.
    output = {};
    AddTo(output, result.ProjectedMultilines);
    if (unprojectedLines) {
        *unprojectedLines = {};
        AddTo(*unprojectedLines, result.UnprojectedMultilines);
    }
    if (unprojectedPoints)
        for (const GPointDouble& p : result.UnprojectedPoints) unprojectedPoints->AddPointInMemory(p);
    if (code == Along::ExitCode::Success) return Projected::Wholly;
    return code == Along::ExitCode::ExceptionCaught ? Projected::NotAtAll : Projected::Partly;
}

// ---- Vertex by vertex

bool IsOnFreeEdge(const SurfacePoint& at) {
    const Triangle& t = *at.OnTriangle;
    for (int edge = 0; edge < 3; ++edge) {
        // An edge shared with another triangle does not count, however close the point is to it.
        if (!t.Neighbor[edge] &&
            Math::Distance::SquareDistPtLine3D(at.Point, t.Corner(edge), t.Corner(Primitive::NextCorner(edge))) <=
                Math::Utility::s_AbsoluteAccuracySquare) {
            return true;
        }
    }
    return false;
}

// A source vertex with its place on the line to be built. The options decide which kinds occur:
// Unmoved needs KeepOriginalOnFailure and OnBorder needs its absence, so the two never meet in one
// piece. WayBetween relies on this when it picks the end to start from.
struct ProjectedVertex {
    enum class Kind {
        Sure,
        OnBorder,
        Unmoved,  // it stays off the mesh; its triangle, if any, is the nearest one
    };
    SurfacePoint At;
    Kind Is;
    // Points into the source line, which must stay unchanged until LineThrough has read the
    // colour.
    const LineVertex* Source;

    // An unmoved vertex may carry the triangle nearest to it, but it does not lie there. The walk
    // gets a null triangle instead, so that it does not take the point for one on the surface.
    SurfacePoint ForWalk() const { return {At.Point, Is == Kind::Unmoved ? nullptr : At.OnTriangle}; }
};
using Kind = ProjectedVertex::Kind;
using Piece = std::vector<ProjectedVertex>;

// Project decides for a single vertex where it goes, and LineThrough later joins the vertices of a
// piece. Without a direction, a vertex goes to the nearest point of the mesh. The mesh is held by
// reference and must outlive the projector; the direction is copied.
class VertexProjector {
public:
    VertexProjector(const Mesh& mesh, const GVector3* direction, short options)
        : m_Mesh(mesh), m_Direction(direction ? std::optional(*direction) : std::nullopt), m_Options(options) {}

    std::optional<ProjectedVertex> Project(const LineVertex& vertex, bool isWithinPiece) const {
        const GPointDouble& p = vertex.Position;
        const bool keepsOriginal = m_Options & GMultiLine::KeepOriginalOnFailure;
        const std::optional<SurfacePoint> foot = FootOf(p, m_Direction);
        if (!foot) {
            // A vertex that misses along the direction may stay in place only inside a piece
            // already begun, so it never opens one. The second search, without a direction, must
            // also find a foot; if even that fails, the vertex breaks the piece.
            if (!(isWithinPiece && keepsOriginal && m_Direction && FootOf(p, {}))) return {};
            return ProjectedVertex{{p, nullptr}, Kind::Unmoved, &vertex};
        }
        if (!keepsOriginal) return ProjectedVertex{*foot, IsOnFreeEdge(*foot) ? Kind::OnBorder : Kind::Sure, &vertex};

        GVector3 offset = p - foot->Point;
        // A vertex 1 above and 1 beyond a straight border has a cosine of 0.71, less than 0.85,
        // and stays unmoved. The length is tested first, since a vertex already on the mesh has no
        // offset to take an angle from. The absolute value lets both sides of the mesh count
        // alike.
        const bool isOblique = !m_Direction && offset.Normalize() > s_AbsoluteAccuracy &&
                               std::abs(Dot(offset, std::as_const(*foot->OnTriangle).GetNormal(1))) < ObliqueCosine;
        if (isOblique) return ProjectedVertex{{p, foot->OnTriangle}, Kind::Unmoved, &vertex};
        return ProjectedVertex{*foot, Kind::Sure, &vertex};
    }

    Multiline LineThrough(const Piece& piece) const {
        GMultiLine line;
        for (std::size_t i = 0; i < piece.size(); ++i) {
            const SurfacePoint& at = piece[i].At;
            if (i > 0 && (m_Options & GMultiLine::FollowSurface)) {
                // A crossing at the vertex itself is left out, because the vertex is appended
                // below with its own location and colour.
                for (const SurfacePoint& crossing : WayBetween(piece[i - 1], piece[i]))
                    if (!crossing.Point.IsEqual(at.Point, s_AbsoluteAccuracy)) Append(crossing, line);
            }
            // Append has to come first: if the point was not inserted, back() is a different
            // vertex and must keep its own colour.
            if (Append(at, line) && (m_Options & GMultiLine::KeepVertexValues))
                line.GetVertices().back()->Colour = piece[i].Source->Colour;
        }
        return line;
    }

private:
    std::optional<SurfacePoint> FootOf(const GPointDouble& p, const std::optional<GVector3>& direction) const {
        using Algo::Projection::ProjectPointOnMesh;
        const auto [foot, code] = ProjectPointOnMesh::Compute(
            {.Mesh = m_Mesh,
             .PointToProject = p,
             .ProjDirection = direction,
             .ConsiderThePointToProjectAsTheOriginOfProjDir = true,
             .ConsiderProjDirAsUnsignedDirection = !(m_Options & GMultiLine::SignedProjection)});
        if (code != ProjectPointOnMesh::ExitCode::Success) return {};
        return SurfacePoint{foot.ProjectedPoint, foot.ProjectionTriangle};
    }

    // A walk starts from the end that is surely on the mesh.
    std::vector<SurfacePoint> WayBetween(const ProjectedVertex& a, const ProjectedVertex& b) const {
        using Algo::Projection::Details::WalkOnSurface;
        // Two points of one triangle need no crossings between them, and two unmoved ends offer no
        // triangle to start from.
        if (a.At.OnTriangle == b.At.OnTriangle || (a.Is == Kind::Unmoved && b.Is == Kind::Unmoved)) return {};
        if (a.Is == Kind::Sure || b.Is != Kind::Sure) return WalkOnSurface(m_Mesh, a.ForWalk(), b.ForWalk());
        std::vector<SurfacePoint> way = WalkOnSurface(m_Mesh, b.ForWalk(), a.ForWalk());
        // LineThrough appends the crossings in the order from a to b.
        std::ranges::reverse(way);
        return way;
    }

    // Returns whether the point became the new last vertex; only then does back() belong to it.
    // With AddProjectionLocation a point without a triangle gets an empty location, so that every
    // vertex of the line carries one.
    bool Append(const SurfacePoint& at, GMultiLine& line) const {
        if (!line.InsertLast(at.Point, 0.0)) return false;
        if (m_Options & GMultiLine::AddProjectionLocation) {
            line.GetVertices().back()->ExtraData.AddExtraData(
                at.OnTriangle ? *new ProjectionLocationExtraData(at.Point, *at.OnTriangle)
                              : *new ProjectionLocationExtraData());
        }
        return true;
    }

    const Mesh& m_Mesh;
    std::optional<GVector3> m_Direction;
    short m_Options;
};

short ProjectVertices(const Mesh& mesh, const GMultiLine& line, const GVector3* direction, short options,
                      GMultiLine::MultiLineTable& output) {
    // A line of 8 vertices is projected without an octree, one of 9 builds it. The call waits,
    // because the first projection follows at once.
    if (line.GetPointCount() > FewVertices && !mesh.IsEmpty())
        CoreOf(mesh).OptimStruct(MeshCore::Operation::Create, MeshCore::WaitMode::Wait);

    const VertexProjector projector(mesh, direction, options);
    short result = Projected::Wholly;
    Lines pieces;
    Piece piece;
    for (const LineVertex* const vertex : line.GetVertices()) {
        if (const std::optional<ProjectedVertex> projected = projector.Project(*vertex, !piece.empty())) {
            // Vertices above each other along the direction share a foot. Only the first of such a
            // run is kept, and its colour with it.
            if (piece.empty() || !projected->At.Point.IsEqual(piece.back().At.Point, s_AbsoluteAccuracy))
                piece.push_back(*projected);
        } else if (!piece.empty()) {
            pieces.push_back(projector.LineThrough(std::exchange(piece, {})));
            result = Projected::Partly;
        }
    }
    if (!piece.empty()) pieces.push_back(projector.LineThrough(piece));
    if (pieces.empty()) return Projected::NotAtAll;

    auto [merged, code] = Algo::Fusion::MergeMultilines::Compute({pieces});
    if (!merged.Multilines.empty()) {
        AddTo(output, merged.Multilines);
        return result;
    }
    // If merging returns no line but the last piece is a single point, the pieces are output as
    // they are and the result stands.
    const bool isPoint = pieces.back().GetPointCount() == 1;
    if (isPoint || !(options & GMultiLine::FollowSurface)) AddTo(output, pieces);
    return isPoint ? result : short(Projected::NotAtAll);
}

}  // namespace

// Only a direction together with FollowSurface leads to ProjectAlongDirection. The way vertex by
// vertex does not take the containers for unprojected parts or the progress, so these stay
// untouched there. It follows that VertexProjector walks over the surface only when it has no
// direction.
short GMultiLine::ProjectOnPoly_Private(const GPolyhedron& mesh, const GVector3* direction, MultiLineTable& output,
                                        short options, MultiLineTable* unprojectedLines, GCloud* unprojectedPoints,
                                        Thermometer* progress) const {
    // The view wants a pointer that is not const, hence the cast. It takes no ownership, so the
    // mesh remains the caller's.
    const Mesh meshView(const_cast<GPolyhedron*>(&mesh), Conversion::DontTakeOwnership());
    if (!direction || !(options & FollowSurface)) return ProjectVertices(meshView, *this, direction, options, output);
    const Multiline lineView(const_cast<GMultiLine*>(this), Conversion::DontTakeOwnership());
    return ProjectAlongDirection(meshView, lineView, *direction, options, output, unprojectedLines, unprojectedPoints,
                                 progress);
}

}  // namespace kyl::Data::Line

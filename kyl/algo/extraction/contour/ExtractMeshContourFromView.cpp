// The silhouette edges are listed at their vertices, and chained by walks that use them up.
#include "kyl/algo/extraction/contour/ExtractMeshContourFromView.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>

#include "kyl/algo/deformation/reduction/ReduceMultiline.h"
#include "kyl/algo/extraction/contour/ExtractMultilineContour.h"
#include "kyl/algo/extraction/contour/ViewOutline_internal.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::Extraction {

using Input = ExtractMeshContourFromView::Input;
using Output = ExtractMeshContourFromView::Output;
using ExitCode = ExtractMeshContourFromView::ExitCode;
using Type = ExtractMeshContourFromView::ContourFromViewType;
using Data::Primitive::NextCorner;

namespace {

using Edge = std::pair<std::uint32_t, std::uint32_t>;  // the indices of its vertices

// Calls use(triangle, edge, its first vertex, its second one) for all edges of all triangles.
template <class Use>
void ForEachEdge(const Mesh& mesh, const Use& use) {
    // An edge between two triangles comes up twice, once from either side. Where both face alike,
    // it runs in opposite directions in them.
    for (const Triangle* t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k) use(*t, k, t->Vertex[k], t->Vertex[NextCorner(k)]);
}

// How far the normals of the triangles rise towards the direction, as a sine.
std::vector<double> Slopes(const Mesh& mesh, const GVector3& direction) {
    // The slopes are stored by the table index of the triangle. The parallel calls write to
    // separate elements, so they need no lock.
    std::vector<double> slopes(mesh.GetTriangleCount());
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(slopes), [&](std::size_t t) {
        slopes[t] = Dot(mesh.GetTriangle(std::uint32_t(t)).GetNormal(1), direction);
    });
    return slopes;
}

// Edges with one triangle above the sine and the other not above it. With a sine of 0, slopes of
// 0.3 and -0.2 give an edge, 0.3 and 0.1 none, and neither do 0 and -0.2. Borders are left out, as
// they have no neighbour to compare with.
std::vector<Edge> SilhouetteEdges(const Mesh& mesh, const GVector3& direction, double sine) {
    const std::vector<double> slopes = Slopes(mesh, direction);
    std::vector<Edge> edges;
    ForEachEdge(mesh, [&](const Triangle& t, int k, const MeshVertex* from, const MeshVertex* to) {
        const Triangle* const neighbour = t.Neighbor[k];
        if (neighbour && (slopes[t.TableIndex] > sine) != (slopes[neighbour->TableIndex] > sine))
            edges.emplace_back(from->TableIndex, to->TableIndex);
    });
    return edges;
}

// ---- Meshes whose triangles don't all face the same side

// Whether the edge runs the same way in its neighbour, which then faces the other side.
bool IsNeighborTurned(const Triangle& t, int k) {
    // The neighbour must exist; callers check that first. For the edge 0 to 1 of triangle (0, 1,
    // 2), a neighbour (1, 0, 3) goes on from 0 to 3 and isn't turned, but (0, 1, 3) goes from 0 to
    // 1 as well and is.
    const int corner = t.Neighbor[k]->FindVertexIndex(t.Vertex[k]);
    return corner >= 0 && t.Neighbor[k]->Vertex[NextCorner(corner)] == t.Vertex[NextCorner(k)];
}

bool FacesOneSide(const Mesh& mesh) {
    bool isTurned = false;
    ForEachEdge(mesh, [&](const Triangle& t, int k, const MeshVertex*, const MeshVertex*) {
        isTurned = isTurned || (t.Neighbor[k] && IsNeighborTurned(t, k));
    });
    return !isTurned;
}

// All edges that may lie on the outline, whichever of its sides a triangle shows: the free ones, and those at which the
// surface folds back.
std::vector<Edge> OutlineEdges(const Mesh& mesh, const GVector3& direction, double sine) {
    // The slope of a turned neighbour changes its sign, as if it faced the same side as this
    // triangle. Slopes of 0.5 and 0.4 across a turned edge thus count as 0.5 and -0.4, which is a
    // fold.
    const std::vector<double> slopes = Slopes(mesh, direction);
    std::vector<Edge> edges;
    ForEachEdge(mesh, [&](const Triangle& t, int k, const MeshVertex* from, const MeshVertex* to) {
        const Triangle* const neighbour = t.Neighbor[k];
        const double here = slopes[t.TableIndex];
        const double there = !neighbour ? 0.0 : (IsNeighborTurned(t, k) ? -1.0 : 1.0) * slopes[neighbour->TableIndex];
        // Both signs are tried because either side of the surface may be the one that shows. With
        // a sine of 0.1, slopes of 0.05 and -0.3 are both too low as they stand, but negated only
        // the second exceeds 0.1, so the edge is taken.
        if (!neighbour || (here > sine) != (there > sine) || (-here > sine) != (-there > sine))
            edges.emplace_back(from->TableIndex, to->TableIndex);
    });
    return edges;
}

// ---- Lines. They only know the absolute accuracy, which is much in a small mesh: so its lines are made enlarged.

class Silhouette {
public:
    // Every edge gets into the lists of both its vertices, so that a walk can take it from either
    // end. The mesh is held by reference and must outlive this object.
    Silhouette(const Mesh& mesh, const std::vector<Edge>& edges, double enlargement)
        : m_Mesh(mesh), m_Enlargement(enlargement) {
        for (const auto& [from, to] : edges) Add(from, to);
        for (const auto& [from, to] : edges) Add(to, from);  // new only between triangles of opposite orientation
    }

    // Starts at the lowest vertex index that has edges left, walks until it gets stuck or the line
    // closes, then goes on from the start the other way. The second walk adds nothing to a closed
    // line. As walks use up the edges, this empties the object and ends.
    std::vector<Multiline> Chain() {
        std::vector<Multiline> lines;
        while (!m_Edges.empty()) {
            const std::uint32_t start = m_Edges.begin()->first;
            Multiline& line = lines.emplace_back(Multiline{PlaceOf(start)});
            Extend(line, start, true);
            Extend(line, start, false);
        }
        return lines;
    }

private:
    GPointDouble PlaceOf(std::uint32_t vertex) const { return m_Mesh.GetVertex(vertex).Position * m_Enlargement; }

    // A far end that is listed already is skipped. Listed twice, it would count twice towards the
    // three ends that Extend takes for a junction.
    void Add(std::uint32_t from, std::uint32_t to) {
        std::vector<std::uint32_t>& ends = m_Edges[from];
        if (std::ranges::find(ends, to) == ends.end()) ends.push_back(to);
    }

    // A vertex without edges must leave the map: Chain runs until the map is empty, and Extend
    // takes the first end of any vertex it finds there.
    void Remove(std::uint32_t from, std::uint32_t to) {
        std::vector<std::uint32_t>& ends = m_Edges[from];
        std::erase(ends, to);
        if (ends.empty()) m_Edges.erase(from);
    }

    // The step that led here isn't normalized, as its length scales all candidates alike. After a
    // step of (2, 0, 0), going straight on scores 2, a turn of 45 degrees 1.41 and a right angle
    // 0.
    std::uint32_t Straightest(const GPointDouble& before, std::uint32_t vertex) const {
        const GPointDouble here = PlaceOf(vertex);
        return std::ranges::max(m_Edges.at(vertex), {}, [&](std::uint32_t next) {
            return Dot(here - before, (PlaceOf(next) - here).Normalized());
        });
    }

    void Extend(Multiline& line, std::uint32_t vertex, bool atBack) {
        while (!line.IsClosed() && m_Edges.contains(vertex)) {
            const std::vector<std::uint32_t>& ends = m_Edges.at(vertex);
            const unsigned count = line.GetPointCount();
            // The edge by which the walk came is used up, so three ends left mean that at least
            // four edges met here. A direction to hold needs a second point, which a line that has
            // just begun lacks.
            const bool isJunction = ends.size() >= 3 && count >= 2;
            const std::uint32_t next = isJunction ? Straightest(line[atBack ? count - 2 : 1], vertex) : ends.front();
            atBack ? line.InsertBack(PlaceOf(next), 0.0) : line.InsertFront(PlaceOf(next), 0.0);
            // The index of the next vertex has to be a copy, since removing the edge changes the
            // list it was taken from and may erase it. Both directions go, or a later walk would
            // come back along this edge.
            Remove(vertex, next);
            Remove(next, vertex);
            vertex = next;
        }
    }

    const Mesh& m_Mesh;
    double m_Enlargement;
    std::map<std::uint32_t, std::vector<std::uint32_t>> m_Edges;  // of each vertex, the far ends of its unused edges
};

std::vector<Multiline> LinesOfOutline(Mesh& mesh, const GVector3& direction, double sine, double enlargement,
                                      const Thermometer* onlyForStop) {
    // Some surfaces, such as a Möbius strip, can't be oriented alike. Then borders and folds are
    // collected and chained together. Otherwise the borders come first, by falling length, and the
    // silhouette lines follow; these contain no free edges, so nothing is listed twice.
    if (!FacesOneSide(mesh)) return Silhouette(mesh, OutlineEdges(mesh, direction, sine), enlargement).Chain();
    std::vector<Multiline> lines;
    for (const Reconstruction::MeshHole& border : Reconstruction::MeshHole::AllOf(mesh))
        lines.push_back(border.ToMultiline(enlargement));
    std::ranges::stable_sort(lines, std::greater(), &Multiline::GetLength);
    ThrowIfStopped(onlyForStop);
    const std::vector<Edge> edges = SilhouetteEdges(mesh, direction, sine);
    ThrowIfStopped(onlyForStop);
    const std::vector<Multiline> silhouette = Silhouette(mesh, edges, enlargement).Chain();
    lines.insert(lines.end(), silhouette.begin(), silhouette.end());
    return lines;
}

// A deviation of 0 leaves the line as it is. The value is in enlarged units, like the points.
void Reduce(Multiline& line, double deviation) {
    Deformation::ReduceMultiline::InOut reduced{line};
    if (deviation > 0.0) Deformation::ReduceMultiline::Compute({.Deviation = deviation}, reduced);
}

Result<Output, ExitCode> Outline(const Input& iParam, Mesh& mesh, const GVector3& direction, double deviation,
                                 double enlargement) {
    std::vector<Multiline> lines =
        LinesOfOutline(mesh, direction, std::sin(iParam.Angle), enlargement, iParam.ProgressBar);
    ThrowIfStopped(iParam.ProgressBar);
    const bool isAlone = lines.size() == 1;  // of several, those that run along each other would part
    if (isAlone) Reduce(lines[0], deviation);
    // The type is converted by its number, so the values of the two enumerations for the planar
    // and the 3D contour have to agree. SilhouetteLines doesn't get here, as MakeLines handles it
    // itself.
    auto [outlines, code] = ExtractMultilineContour::Compute({.Multilines = lines,
                                                              .Type = ExtractMultilineContour::ContourType(iParam.Type),
                                                              .Direction = direction,
                                                              .ProgressBar = iParam.ProgressBar});
    if (code == ExtractMultilineContour::ExitCode::ExceptionRaised) return {{}, ExitCode::ExceptionRaised};
    if (outlines.Contours.empty()) return {{}, ExitCode::Success};
    if (!isAlone) Reduce(outlines.Contours.front(), deviation);
    return {{{outlines.Contours.front()}}, ExitCode::Success};
}

Result<Output, ExitCode> MakeLines(const Input& iParam, double deviation, double enlargement) {
    const GVector3 direction = iParam.ViewDirection.Normalized();
    // Files may have triangles turned over, around which there would be lines.
    Mesh oriented = Data::Surface::GPolyhedron2::OrientedAlike(iParam.Mesh.Convert());
    ThrowIfStopped(iParam.ProgressBar);
    if (iParam.Type != Type::SilhouetteLines) return Outline(iParam, oriented, direction, deviation, enlargement);
    // Rounding leans walls along the direction to either side, most where a file holds floats.
    const double sine = std::sin(iParam.Angle) + 1e-4;
    std::vector<Multiline> lines =
        Silhouette(oriented, SilhouetteEdges(oriented, direction, sine), enlargement).Chain();

    // A closed line around one triangle has 4 points: a least count of 3 keeps it, 4 drops it. An
    // open line of 4 points is kept by 4 and dropped by 5.
    std::erase_if(lines, [&](const Multiline& line) {
        return line.IsClosed() ? line.GetPointCount() <= iParam.MinPointCountClosed
                               : line.GetPointCount() < iParam.MinPointCountOpen;
    });
    return {{std::move(lines)}, ExitCode::Success};
}

Result<Output, ExitCode> Run(const Input& iParam, double deviation) {
    DebugTool::Dump().Mesh("ExtractContourFromViewMesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.ViewDirection.IsValid()) return {{}, ExitCode::InvalidDirection};

    // The lines are made enlarged and shrunk again at the end. The deviation grows by the same
    // factor, so that it means the same on the mesh: 0.01 becomes 1 at an enlargement of 100.
    const double enlargement = Data::Surface::Details::EnlargementOf(iParam.Mesh.Convert());
    auto result = MakeLines(iParam, enlargement * deviation, enlargement);
    if (enlargement == 1.0) return result;
    for (Multiline& line : result.Output.Contours) line.Transform(Math::Utility::EnlargedBy(1.0 / enlargement));
    return result;
}

}  // namespace

Result<Output, ExitCode> ExtractMeshContourFromView::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh);
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam, /*deviation=*/0.0);
}

// Compute with a tolerance, by which the outline is thinned out. Silhouette lines ignore it.
Result<Output, ExitCode> Details::ExtractReducedOutline(const Input& iParam, double deviation) {
    return RunAlgorithm(ExitCode::ExceptionRaised, Run, iParam, deviation);
}

}  // namespace kyl::Algo::Extraction

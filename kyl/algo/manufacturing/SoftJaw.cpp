// The part is cut by the plane of the front face, and the pieces behind it are its imprint. Their depths are sampled on
// a grid over the face. The front is the constrained Delaunay triangulation of the nodes, with the pieces' outlines as
// edges, so that the rim of the imprint is sharp. Walls go straight down from its border to a flat back. So the block
// is a height field, which can't cross itself however steep the imprint is.
//
// All this happens in the frame of the jaw: the face is the plane z = 0 about the origin, with the width along x.
#include "kyl/algo/manufacturing/SoftJaw.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "kyl/algo/extraction/contour/ViewOutline_internal.h"
#include "kyl/algo/extraction/GridHeights_internal.h"
#include "kyl/algo/reconstruction/constraint/ConstrainedDelaunay2D.h"
#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/edit/SplitAlongPlane_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Manufacturing {

using Data::Primitive::GBBox;
using Data::Surface::GPolyhedron;
using Data::Surface::MeshEdit;
using Extraction::ExtractGridFromMeshes;
using Extraction::ExtractMeshContourFromView;
using Reconstruction::ConstrainedDelaunay2D;
using Reconstruction::CreateMesh;
using Section::MeshPlaneSection;
using Segmentation::MeshExplode;
using ExitCode = SoftJaw::ExitCode;

namespace {

using Edges = std::vector<std::pair<std::uint32_t, std::uint32_t>>;

constexpr GVector3 Front = GVector3::ZDir;

struct Face {
    double width, height;
    double columns, rows;  // of cells; whole numbers

    GPointDouble Node(double column, double row) const {
        return {(column / columns - 0.5) * width, (row / rows - 0.5) * height, 0.0};
    }
    // By how much the rim of the imprint may depart from the outline: the relief itself has just the nodes.
    double RimDeviation() const { return 1e-3 * std::min(width / columns, height / rows); }
    double Accuracy() const { return Math::Utility::AccuracyWithin(std::max(width, height), {}); }
    bool Surrounds(const Multiline& line) const {
        return std::all_of(line.begin(), line.end(), [&](const GPointDouble& p) {
            return std::min(0.5 * width - std::abs(p.x), 0.5 * height - std::abs(p.y)) >
                   Math::Utility::s_AbsoluteAccuracy;
        });
    }
};

struct Imprint {
    std::vector<Mesh> pieces;
    std::vector<Multiline> outlines;  // in the plane of the face
};

template <class Place>
void MoveVertices(Mesh& mesh, const Place& place) {
    const MeshEdit edit(mesh.Convert(), MeshEdit::Octree::Drop);
    for (MeshVertex* const v : mesh.GetVertices()) {
        v->Position = place(v->Position);
        v->ResetCompressedNormal();
    }
}

Multiline Flattened(const Multiline& line) {
    Multiline flat;
    for (const GPointDouble& p : line) flat.InsertBack({p.x, p.y, 0.0}, 0.0);
    return flat;
}

double AccuracyIn(const Mesh& part) {
    const GBBox box = part.ComputeBoundingBox();
    return Math::Utility::AccuracyWithin(box.GetMaxDimension(), box.GetCenter());
}

bool MeetsPlane(const Mesh& part, double accuracy, Thermometer* progress) {
    const auto isParted = [accuracy](const Triangle* t) {
        const auto [low, high] = std::minmax({t->Corner(0).z, t->Corner(1).z, t->Corner(2).z});
        return low < -accuracy && high > accuracy;
    };
    if (std::ranges::any_of(part.GetTriangles(), isParted)) return true;
    const auto [section, code] = MeshPlaneSection::Compute(
        {.Mesh = part, .Normal = Front, .PointOnTheFirstPlane = {}, .NumberOfParallelPlanes = 1, .Thermo = progress});
    return code == MeshPlaneSection::ExitCode::Success && !section.Multilines.empty();
}

// What the part has behind the plane of the face. Corners that almost lie in the plane come to lie there.
void CutOffFront(Mesh& part, double accuracy, const Thermometer* onlyForStop) {
    GPolyhedron& mesh = part.Convert();
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh);  // files may have triangles turned over
    ThrowIfStopped(onlyForStop);
    for (MeshVertex* const v : mesh.Vertices)
        if (std::abs(v->Position.z) < accuracy) v->Position.z = 0.0;
    Data::Surface::MeshExt cut(part);
    const std::vector<Triangle*> triangles(mesh.Triangles.begin(), mesh.Triangles.end());
    Data::Surface::SplitAlongPlanes(cut, triangles, {{{.Axis = 2, .Place = 0.0}}});
    ThrowIfStopped(onlyForStop);
    std::vector<Triangle*> before;
    for (Triangle* const t : mesh.Triangles)
        if (std::ranges::none_of(t->Vertex, [](const MeshVertex* v) { return v->Position.z < 0.0; }))
            before.push_back(t);
    for (Triangle* const t : before) mesh.RemoveTriAndDel(t);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused | GPolyhedron::RebuildAll);
}

ExitCode GetHoles(Mesh& part, double rimDeviation, Imprint& imprint, Thermometer* gauge) {
    constexpr double Upright = 1e-9;  // the normals of upright walls are level but for rounding
    ProgressStages progress(gauge, {1, 3});
    const double accuracy = AccuracyIn(part);
    if (!MeetsPlane(part, accuracy, progress.Next())) return ExitCode::NoSection;

    CutOffFront(part, accuracy, gauge);
    ThrowIfStopped(gauge);
    if (part.IsEmpty()) return ExitCode::EmptyResult;
    const auto [pieces, pieceCode] = MeshExplode::Compute({part});
    ThrowIfStopped(gauge);
    if (pieceCode != MeshExplode::ExitCode::Success) return ExitCode::EmptyResult;
    Thermometer* const outlining = progress.Next();
    for (const Mesh& piece : pieces.Meshes) {
        Thermometer own(1.0 / double(pieces.Meshes.size()), outlining);
        const auto [outline, outlineCode] = Extraction::Details::ExtractReducedOutline(
            {.Mesh = piece, .ViewDirection = Front, .Angle = Upright, .ProgressBar = &own},
            std::max(accuracy, rimDeviation));
        if (outlineCode != ExtractMeshContourFromView::ExitCode::Success) return ExitCode::EmptyResult;
        imprint.pieces.push_back(piece);
        if (!outline.Contours.empty()) imprint.outlines.push_back(Flattened(outline.Contours[0]));
    }
    return ExitCode::Success;
}

// All nodes of the face, row by row, each at the deepest point of the pieces there, or else in the plane.
std::vector<GPointDouble> SampleRelief(const std::vector<Mesh>& pieces, const Face& face, Thermometer* progress) {
    constexpr double MostNodes = 1 << 30;  // of a grid; beyond, a step is in the wrong unit
    if (!((face.columns + 1) * (face.rows + 1) <= MostNodes))
        throw Exception::E_Exception("SoftJaw: the grid is too fine");
    const double stepX = face.width / face.columns, stepY = face.height / face.rows;
    const GPointDouble corner = face.Node(0, 0);
    const auto [grid, code] = Extraction::Details::ExtractGridHeights(
        {pieces, GVector3::XDir, GVector3::YDir, stepX, stepY, /*Tolerance=*/0.0, corner, progress});
    ThrowIfStopped(progress);
    if (code != ExtractGridFromMeshes::ExitCode::Success && code != ExtractGridFromMeshes::ExitCode::NoSection)
        throw Exception::E_Exception(("SoftJaw: the grid extraction ended with " + std::to_string(int(code))).c_str());

    const auto columns = std::size_t(face.columns) + 1, rows = std::size_t(face.rows) + 1;
    std::vector<GPointDouble> nodes(columns * rows);
    for (std::size_t i = 0; i < nodes.size(); ++i) nodes[i] = face.Node(double(i % columns), double(i / columns));
    for (const GPointDouble p : grid.LowerPoints) {
        const double column = std::round((p.x - corner.x) / stepX), row = std::round((p.y - corner.y) / stepY);
        if (column >= 0.0 && column <= face.columns && row >= 0.0 && row <= face.rows)
            nodes[std::size_t(row) * columns + std::size_t(column)].z = std::min(p.z, 0.0);
    }
    return nodes;
}

// The segments of a rim may pass a node that lies under the part by a trace. It would pull the wall outwards there.
void RaiseNodesBeside(const Multiline& rim, const Face& face, std::vector<GPointDouble>& nodes) {
    const double nearest = face.Accuracy(), farthest = 4.0 * face.RimDeviation();
    const std::array steps{face.width / face.columns, face.height / face.rows};
    const std::array counts{face.columns, face.rows};
    const GPointDouble corner = face.Node(0, 0);
    for (unsigned i = 1; i < rim.GetPointCount(); ++i) {
        const GPointDouble from = rim[i - 1];
        const GVector3 way = rim[i] - from;
        const std::size_t along = std::abs(way.x) > std::abs(way.y) ? 0 : 1, across = 1 - along;
        if (way[along] == 0.0) continue;
        const auto [low, high] = std::minmax({from[along], rim[i][along]});
        const double last = std::floor((high + nearest - corner[along]) / steps[along]);
        for (double k = std::ceil((low - nearest - corner[along]) / steps[along]); k <= last; ++k) {
            const double share = (corner[along] + k * steps[along] - from[along]) / way[along];
            const double place = (from[across] + share * way[across] - corner[across]) / steps[across];
            const double other = std::clamp(std::round(place), 0.0, counts[across]);
            const auto column = std::size_t(along == 0 ? k : other), row = std::size_t(along == 0 ? other : k);
            GPointDouble& node = nodes[row * (std::size_t(face.columns) + 1) + column];
            const double outside = Cross(node - from, way).z / way.Length();
            if (outside > -nearest && outside < farthest) node.z = 0.0;
        }
    }
}

// Appends the points of the outlines, and gives their segments. An outline that leaves the face would widen it, and
// one that lies over another piece would raise a ridge there: these are left out.
Edges AddOutlines(const std::vector<Multiline>& outlines, const Face& face, std::vector<GPointDouble>& points) {
    std::vector<std::uint32_t> all(outlines.size());
    std::iota(all.begin(), all.end(), 0u);
    const Data::Surface::Details::BoxTree boxes(all, [&](std::uint32_t i) { return outlines[i].GetBoundingBox(); });
    Edges edges;
    for (const std::uint32_t own : all) {
        const Multiline& outline = outlines[own];
        const auto isOther = [own](std::uint32_t i) { return i != own; };
        if (!outline.IsClosed() || !face.Surrounds(outline) || boxes.MeetsAny(outline.GetBoundingBox(), isOther))
            continue;
        RaiseNodesBeside(outline, face, points);
        const auto first = unsigned(points.size()), count = outline.GetPointCount() - 1;
        for (unsigned i = 0; i < count; ++i) {
            points.push_back(outline[i]);
            edges.emplace_back(first + i, first + (i + 1) % count);
        }
    }
    return edges;
}

// The corners of the front's triangles; none on failure, as where an outline crosses itself.
std::vector<unsigned> TriangulateFront(const std::vector<GPointDouble>& points, const Edges& outlines) {
    std::vector<Math::Algebra::Point2D> flat;
    for (const GPointDouble& p : points) flat.push_back({p.x, p.y});
    const auto result = ConstrainedDelaunay2D::Compute({flat, outlines});
    std::vector<unsigned> corners;
    for (const auto& triangle : result.Output.Triangles)
        corners.insert(corners.end(), triangle.begin(), triangle.end());
    return corners;
}

// The nodes on the sides of the face, anticlockwise.
std::vector<unsigned> GetFrontContour(const Face& face) {
    const auto columns = unsigned(face.columns), rows = unsigned(face.rows);
    const auto node = [&](unsigned column, unsigned row) { return row * (columns + 1) + column; };
    std::vector<unsigned> contour;
    for (unsigned i = 0; i < columns; ++i) contour.push_back(node(i, 0));
    for (unsigned j = 0; j < rows; ++j) contour.push_back(node(columns, j));
    for (unsigned i = columns; i > 0; --i) contour.push_back(node(i, rows));
    for (unsigned j = rows; j > 0; --j) contour.push_back(node(0, j));
    return contour;
}

// Under each edge of the contour a wall of two triangles, and one more towards the centre of the back.
void AddWallsAndBack(const std::vector<unsigned>& contour, double depth, std::vector<GPointDouble>& points,
                     std::vector<unsigned>& corners) {
    const auto first = unsigned(points.size()), count = unsigned(contour.size()), centre = first + count;
    for (unsigned i = 0; i < count; ++i) {
        points.push_back({points[contour[i]].x, points[contour[i]].y, -depth});
        const unsigned next = (i + 1) % count, a = contour[i], b = contour[next];
        const unsigned belowA = first + i, belowB = first + next;
        corners.insert(corners.end(), {b, a, belowA, b, belowA, belowB, belowB, belowA, centre});
    }
    points.push_back({0.0, 0.0, -depth});
}

// Empty on failure, when the imprint reaches the back, and when it has no outline or comes between all nodes, as sheets
// that are seen edge-on.
Mesh BuildBlock(const Imprint& imprint, const Face& face, double depth, Thermometer* gauge) {
    if (imprint.outlines.empty()) return {};
    ProgressStages progress(gauge, {2, 1});
    std::vector<GPointDouble> points = SampleRelief(imprint.pieces, face, progress.Next());
    const auto deepest = [&points] { return std::ranges::min(points, {}, &GPointDouble::z).z; };
    if (deepest() <= -depth) return {};
    const Edges outlines = AddOutlines(imprint.outlines, face, points);
    if (deepest() == 0.0) return {};  // also where the part just reached some nodes, which the outlines have raised
    std::vector<unsigned> corners = TriangulateFront(points, outlines);
    AddWallsAndBack(GetFrontContour(face), depth, points, corners);

    Mesh block = CreateMesh::Compute({.Points = points, .Triangles = corners, .ProgressBar = progress.Next()}).Output;
    if (block.IsEmpty() || !block.IsClosed()) return {};
    block.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);  // points of outlines that fell on nodes
    return block;
}

ExitCode CheckInput(const SoftJaw::Input& iParam) {
    if (iParam.Mesh.IsEmpty()) return ExitCode::EmptyMesh;
    if (!(iParam.BoxWidth > 0.0 && iParam.BoxHeight > 0.0 && iParam.BoxDepth > 0.0)) return ExitCode::InvalidBoxSize;
    if (!(iParam.GridSize > 0.0)) return ExitCode::InvalidGridSize;
    if (GVector3::IsCollinear(iParam.NormalAxis, iParam.MainAxis)) return ExitCode::CollinearAxes;
    if (!iParam.NormalAxis.IsValid()) return ExitCode::InvalidNormalAxis;
    if (!iParam.MainAxis.IsValid()) return ExitCode::InvalidMainAxis;
    if (Cross(iParam.NormalAxis, iParam.MainAxis).equals({})) return ExitCode::NullAxesCrossProduct;
    return ExitCode::Success;
}

Result<SoftJaw::Output, ExitCode> Run(const SoftJaw::Input& iParam) {
    DebugTool::Dump().Mesh("SoftJaw_Mesh", iParam.Mesh);
    if (const ExitCode code = CheckInput(iParam); code != ExitCode::Success) return {{}, code};
    const GVector3 z = iParam.NormalAxis.Normalized(), y = Cross(z, iParam.MainAxis).Normalized(), x = Cross(y, z);
    const auto cellsIn = [&](double side) { return std::max(1.0, std::ceil(side / iParam.GridSize - 1e-9)); };
    const Face face{iParam.BoxWidth, iParam.BoxHeight, cellsIn(iParam.BoxWidth), cellsIn(iParam.BoxHeight)};
    const double depth = iParam.BoxDepth * iParam.NormalAxis.Length();

    Mesh part = iParam.Mesh.Clone();
    MoveVertices(part, [&](const GPointDouble& p) {
        const GVector3 offset = p - iParam.Point;
        return GPointDouble(Dot(offset, x), Dot(offset, y), Dot(offset, z));
    });
    ProgressStages progress(iParam.ProgressBar, {1, 2});
    const auto failure = [&](ExitCode code) -> Result<SoftJaw::Output, ExitCode> {
        const bool isStopped = iParam.ProgressBar && iParam.ProgressBar->IsStopRequested();
        return {{}, isStopped ? ExitCode::ExceptionCaught : code};
    };
    Imprint imprint;
    if (const ExitCode code = GetHoles(part, face.RimDeviation(), imprint, progress.Next()); code != ExitCode::Success)
        return failure(code);
    Mesh block = BuildBlock(imprint, face, depth, progress.Next());
    if (block.IsEmpty()) return failure(ExitCode::EmptyResult);

    MoveVertices(block, [&](const GPointDouble& p) { return iParam.Point + (p.x * x + p.y * y + p.z * z); });
    block.UpdateNormals();
    return {{block}, ExitCode::Success};
}

}  // namespace

Result<SoftJaw::Output, ExitCode> SoftJaw::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.NormalAxis, iParam.MainAxis, iParam.Point, iParam.BoxWidth, iParam.BoxHeight,
              iParam.BoxDepth, iParam.GridSize);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Manufacturing

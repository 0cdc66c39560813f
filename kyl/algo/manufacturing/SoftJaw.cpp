// The part is cut by the plane of the front face, and the pieces behind it are its imprint. Their depths are sampled on
// a grid over the face; the nodes are meshed as seen from the front, with the pieces' outlines as edges, so that the
// rim of the imprint is sharp. A flat back and a band between the two borders close the block.
//
// All this happens in the frame of the jaw: the face is the plane z = 0 about the origin, with the width along x.
// Clouds keep floats, and only there do the nodes of a side stay on one line.
#include "kyl/algo/manufacturing/SoftJaw.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "kyl/algo/deformation/KylJoinContour.h"
#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/algo/extraction/contour/ExtractMeshContourFromView.h"
#include "kyl/algo/extraction/ExtractGridFromMeshes.h"
#include "kyl/algo/fusion/MergeMeshes.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Manufacturing {

using Deformation::KylJoinContour;
using Extraction::ExtractGridFromMeshes;
using Extraction::ExtractMeshAllFreeContour;
using Extraction::ExtractMeshContourFromView;
using Fusion::MergeMeshes;
using Section::MeshPlaneSection;
using ExitCode = SoftJaw::ExitCode;

namespace {

constexpr GVector3 Front = GVector3::ZDir;

struct Face {
    double width, height;
    double columns, rows;  // of cells; whole numbers

    GPointDouble Node(double column, double row) const {
        return {(column / columns - 0.5) * width, (row / rows - 0.5) * height, 0.0};
    }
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
    const Data::Surface::MeshEdit edit(mesh.Convert(), Data::Surface::MeshEdit::Octree::Drop);
    for (MeshVertex* const v : mesh.GetVertices()) {
        v->Position = place(v->Position);
        v->ResetCompressedNormal();
    }
}

Multiline AtHeight(const Multiline& line, double z) {
    Multiline flat;
    for (const GPointDouble& p : line) flat.InsertBack({p.x, p.y, z}, 0.0);
    return flat;
}

// A mesh for each region between the lines.
std::vector<Mesh> MeshAlongLines(const PointCloud& points, const GVector3& direction, Mesh& mesh,
                                 const std::vector<Multiline>& lines, Thermometer* progress) {
    return GPolyhedron::MeshContour(points, direction, mesh, lines, /*tolerance=*/0.0, GPolyhedron::EdgeSplit::Always,
                                    GPolyhedron::MeshContourDivide, progress, GPolyhedron::VertexPass::Close,
                                    /*angleLimit=*/0.0);
}

// Empty unless they make one piece.
Mesh FusionMesh(const std::vector<Mesh>& meshes, MergeMeshes::Mode mode, Thermometer* progress) {
    const auto [merged, code] = MergeMeshes::Compute({.MeshToMerge = meshes, .Mode = mode, .ProgressBar = progress});
    return code == MergeMeshes::ExitCode::Success && merged.Meshes.size() == 1 ? merged.Meshes[0] : Mesh();
}

ExitCode GetHoles(Mesh& part, Imprint& imprint, Thermometer* gauge) {
    ProgressStages progress(gauge, {1, 3});
    const auto [section, code] = MeshPlaneSection::Compute({.Mesh = part,
                                                            .Normal = Front,
                                                            .PointOnTheFirstPlane = {},
                                                            .NumberOfParallelPlanes = 1,
                                                            .Thermo = progress.Next()});
    if (code != MeshPlaneSection::ExitCode::Success || section.Multilines.empty()) return ExitCode::NoSection;

    for (const Mesh& piece : MeshAlongLines({}, GVector3::NullVector, part, section.Multilines, progress.Next())) {
        // Not by its centroid: a piece that the section hasn't parted may lie on both sides.
        if (!(piece.ComputeBoundingBox().GetLowerPt().z < -Math::Utility::s_AbsoluteAccuracy)) continue;
        const auto [outline, outlineCode] = ExtractMeshContourFromView::Compute({piece, Front});
        if (outlineCode != ExtractMeshContourFromView::ExitCode::Success) return ExitCode::EmptyResult;
        imprint.pieces.push_back(piece);
        if (!outline.Contours.empty()) imprint.outlines.push_back(AtHeight(outline.Contours[0], 0.0));
    }
    return imprint.pieces.empty() ? ExitCode::EmptyResult : ExitCode::Success;
}

// All nodes of the face, each at the deepest point of the pieces there, or else in the plane.
PointCloud SampleRelief(const std::vector<Mesh>& pieces, const Face& face, Thermometer* progress) {
    constexpr double MostNodes = 1 << 30;
    if (!((face.columns + 1) * (face.rows + 1) <= MostNodes))
        throw Exception::E_Exception("SoftJaw: the grid is too fine");
    const double stepX = face.width / face.columns, stepY = face.height / face.rows;
    const GPointDouble corner = face.Node(0, 0);
    const auto [grid, code] = ExtractGridFromMeshes::Compute(
        {pieces, GVector3::XDir, GVector3::YDir, stepX, stepY, /*Tolerance=*/0.0, corner, progress});
    if (code != ExtractGridFromMeshes::ExitCode::Success && code != ExtractGridFromMeshes::ExitCode::NoSection)
        throw Exception::E_Exception(("SoftJaw: the grid extraction ended with " + std::to_string(int(code))).c_str());

    const auto columns = std::size_t(face.columns) + 1, rows = std::size_t(face.rows) + 1;
    std::vector<double> heights(columns * rows);
    for (const GPointDouble p : grid.LowerPoints) {
        const double column = std::round((p.x - corner.x) / stepX), row = std::round((p.y - corner.y) / stepY);
        if (column >= 0.0 && column <= face.columns && row >= 0.0 && row <= face.rows)
            heights[std::size_t(row) * columns + std::size_t(column)] = std::min(p.z, 0.0);
    }
    PointCloud nodes;
    for (std::size_t i = 0; i < heights.size(); ++i)
        nodes.AddPoint(face.Node(double(i % columns), double(i / columns)) + heights[i] * Front);
    return nodes;
}

// The front face; empty on failure.
Mesh ProjectCloudGrid(const Imprint& imprint, const Face& face, Thermometer* gauge) {
    ProgressStages progress(gauge, {1, 2, 1});
    const PointCloud nodes = SampleRelief(imprint.pieces, face, progress.Next());
    // An outline that leaves the face would widen it, and one that lies over another piece would raise a ridge there.
    std::vector<Multiline> outlines;
    for (const Multiline& outline : imprint.outlines) {
        const auto isNear = [&](const Multiline& other) {
            return &other != &outline && other.GetBoundingBox().Intersects(outline.GetBoundingBox(), false);
        };
        if (face.Surrounds(outline) && std::ranges::none_of(imprint.outlines, isNear)) outlines.push_back(outline);
    }
    Mesh front;
    const std::vector<Mesh> regions = MeshAlongLines(nodes, Front, front, outlines, progress.Next());
    return FusionMesh(regions, MergeMeshes::Mode::StitchAndFillInnerHoles, progress.Next());
}

// Adds the back and the sides; empty on failure.
Mesh CloseBlock(const Mesh& front, double depth, Thermometer* gauge) {
    const std::vector<Multiline> borders = ExtractMeshAllFreeContour::Compute({front}).Output.Contours;
    if (borders.empty()) return {};
    const Multiline backBorder = AtHeight(borders[0], -depth);

    ProgressStages progress(gauge, {1, 1, 2});
    Mesh back;
    const std::vector<Mesh> backs = MeshAlongLines({}, Front, back, {backBorder.Clone()}, progress.Next());
    if (backs.empty()) return {};
    KylJoinContour joiner({borders[0], backBorder}, {front, backs[0]}, KylJoinContour::Tangency::None,
                          /*shapeFactor=*/1.0,
                          /*levelNeighbor=*/-1, /*numberPointOnCurve=*/1, KylJoinContour::Pairing::OwnPoints,
                          KylJoinContour::SmoothControlCurves, /*options=*/0);
    const Mesh sides = joiner.GetJunction(progress.Next());
    Mesh block = FusionMesh({front, backs[0], sides}, MergeMeshes::Mode::StitchAndFillAllHoles, progress.Next());
    if (block.IsEmpty() || !block.IsClosed()) return {};
    if (block.ComputeVolume() < 0.0) block.FlipTriangleRotation(true, false);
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
    ProgressStages progress(iParam.ProgressBar, {1, 2, 1});
    const auto failure = [&](ExitCode code) -> Result<SoftJaw::Output, ExitCode> {
        const bool isStopped = iParam.ProgressBar && iParam.ProgressBar->IsStopRequested();
        return {{}, isStopped ? ExitCode::ExceptionCaught : code};
    };
    Imprint imprint;
    if (const ExitCode code = GetHoles(part, imprint, progress.Next()); code != ExitCode::Success) return failure(code);
    const Mesh front = ProjectCloudGrid(imprint, face, progress.Next());
    if (front.IsEmpty() || front.ComputeBoundingBox().GetLowerPt().z <= -depth) return failure(ExitCode::EmptyResult);
    Mesh block = CloseBlock(front, depth, progress.Next());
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

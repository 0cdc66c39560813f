// The contours are made to run alike and stitched (ContourStitching.cpp). Closed ones that share segments enclose
// several patches instead of one band: they are cut at what they share, and each pair of pieces is meshed by itself.
#include "kyl/algo/reconstruction/MeshFromContours.h"

#include <algorithm>

#include "kyl/algo/reconstruction/ContourStitching_internal.h"
#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/line/GMultiLineToolbox.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/data/line/ValidPoints_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using Data::Line::GMultiLineToolbox;
using ExitCode = MeshFromContours::ExitCode;
using Input = MeshFromContours::Input;
using Output = MeshFromContours::Output;

namespace {

Mesh Together(std::vector<Mesh> meshes) {
    Mesh all = meshes.front();
    meshes.erase(meshes.begin());
    if (!meshes.empty()) all.AddMesh(std::move(meshes), /*orient=*/false, nullptr);
    return all;
}

// ---- Folds

// Of the sharpest turn; 0 when none goes beyond a right angle.
double LeastCosine(const Multiline& line) {
    double least = 0.0;
    for (unsigned k = 2; k < line.GetPointCount(); ++k)
        least = std::min(least, Dot((line[k - 1] - line[k - 2]).Normalized(), (line[k] - line[k - 1]).Normalized()));
    return least;
}

}  // namespace

// A band may bend as sharply as its contours do: a fold begins two thirds of the way from there to a full reversal.
Result<Output, ExitCode> OpenFolds(const Mesh& band, const Multiline& a, const Multiline& b, Thermometer* progress) {
    const double least = std::min(LeastCosine(a), LeastCosine(b)), foldCosine = least + (-1.0 - least) / 1.5;
    std::vector<Mesh> parts = Segmentation::MeshExplode::Compute({band}).Output.Meshes;
    if (parts.empty()) return {{}, ExitCode::UnexpectedError};
    for (Mesh& part : parts) {
        Thermometer share(1.0 / double(parts.size()), progress);
        if (Data::Surface::GPolyhedron2::StretchPoly(part.Convert(), false, foldCosine, &share) == 1)
            return {{}, ExitCode::UnexpectedError};
        ThrowIfStopped(&share);
    }
    return {{Together(std::move(parts))}, ExitCode::Success};
}

namespace {

// ---- Closed contours that share segments

// The runs of segments that aren't shared.
std::vector<Multiline> OwnPieces(const Contour& contour) {
    std::vector<Multiline> pieces;
    std::vector<GPointDouble> run;
    const unsigned last = contour.Line.GetPointCount() - 1;
    for (unsigned k = 0; k <= last; ++k) {
        run.push_back(contour.Line[k]);
        if (k < last && !contour.IsShared.GetBit(k)) continue;
        if (run.size() > 1) pieces.emplace_back(run);
        run.clear();
    }
    return pieces;
}

// Turns a patch so that it lies on the right of its first side, by the vote of about ten places. These are middles of
// segments: a short side has few points but its ends, where both sides meet and tell nothing.
void OrientPatch(Mesh& patch, const Multiline& side, const Multiline& otherSide) {
    using Projection::ProjectPointOnMesh;
    using Projection::ProjectPointOnMultiline;
    const unsigned count = side.GetPointCount(), step = count / std::min(count, 10u) + 1;
    double vote = 0.0;
    for (unsigned k = 0; k + 1 < count; k += step) {
        const GVector3 along = side[k + 1] - side[k];
        const GPointDouble p = side[k] + along * 0.5;
        const auto across = ProjectPointOnMultiline::Compute({p, otherSide});
        const Triangle* const t = ProjectPointOnMesh::Compute({patch, p}).Output.ProjectionTriangle;
        if (t && across.ExitCode == ProjectPointOnMultiline::ExitCode::Success)
            vote += Dot(Cross(across.Output.ProjectedPoint - p, along), t->GetNormal(1));
    }
    if (vote < 0.0) patch.FlipTriangleRotation(true, true);
}

Result<Output, ExitCode> MeshPatches(Contour& a, Contour& b, const GMultiLineToolbox::Map& twinInB,
                                     Thermometer* progress) {
    unsigned start = 0;
    while (!a.IsShared.GetBit(start)) ++start;
    a.Line.Convert().ChangeStart(start);
    b.Line.Convert().ChangeStart(twinInB[start]);
    GMultiLineToolbox::FindIdenticalSegments(a.Line.Convert(), b.Line.Convert(), a.IsShared, b.IsShared, nullptr,
                                             nullptr);

    const std::vector<Multiline> piecesA = OwnPieces(a), piecesB = OwnPieces(b);
    if (piecesA.size() != piecesB.size()) return {{}, ExitCode::UnmatchedPieces};
    if (piecesA.empty()) return {{}, ExitCode::Success};

    std::vector<Mesh> patches;
    for (std::size_t k = 0; k < piecesA.size(); ++k) {
        Thermometer share(1.0 / double(piecesA.size()), progress);
        auto [patch, code] = MeshFromContours::Compute(
            {.Contours = {piecesA[k], piecesB[k]}, .UnflipOptimization = true, .ProgressBar = &share});
        if (code == ExitCode::NoTriangle) continue;  // one way, divided differently: nothing lies between the two
        if (code != ExitCode::Success) return {{}, code};
        OrientPatch(patch.OutputMesh, piecesA[k], piecesB[k]);
        patches.push_back(patch.OutputMesh);
    }
    if (patches.empty()) return {{}, ExitCode::NoTriangle};
    Mesh all = Together(patches);
    if (patches.size() > 1) all.Convert().BadLinkRepair(/*withFreeEdges=*/true);
    return {{all}, ExitCode::Success};
}

Result<Output, ExitCode> Run(const Input& iParam) {
    const auto& [first, second] = iParam.Contours;
    DebugTool::Dump().ListOfMultilines("MeshFromContours", Collection::Span<const Multiline>(iParam.Contours));
    if (first.GetPointCount() < 2 || second.GetPointCount() < 2) return {{}, ExitCode::NotEnoughPoints};
    if (!HasOnlyValidPoints(first) || !HasOnlyValidPoints(second)) return {{}, ExitCode::InvalidPoint};
    if (first == second) return {{}, ExitCode::IdenticalContours};

    const bool secondLeads = first.GetPointCount() > second.GetPointCount() || (first.IsClosed() && !second.IsClosed());
    Contour a(secondLeads ? second : first), b(secondLeads ? first : second);
    bool sameSide = true;
    ThrowIfStopped(iParam.ProgressBar);
    GMultiLine::Orient(a.Line.Convert(), b.Line.Convert(), &a.Segments, &b.Segments, &sameSide);
    ThrowIfStopped(iParam.ProgressBar);
    GMultiLineToolbox::Map twinInB;
    const bool shareSegments = GMultiLineToolbox::FindIdenticalSegments(a.Line.Convert(), b.Line.Convert(), a.IsShared,
                                                                        b.IsShared, &twinInB, nullptr);
    if (shareSegments && a.Line.IsClosed() && b.Line.IsClosed()) return MeshPatches(a, b, twinInB, iParam.ProgressBar);

    const Mesh band = StitchContours(a, b, sameSide, iParam.SimilarContours, iParam.ProgressBar);
    if (band.IsEmpty()) return {{}, ExitCode::NoTriangle};
    ThrowIfStopped(iParam.ProgressBar);
    if (iParam.UnflipOptimization) return OpenFolds(band, a.Line, b.Line, iParam.ProgressBar);
    return {{band}, ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> MeshFromContours::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Contours, iParam.UnflipOptimization, iParam.SimilarContours, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Reconstruction

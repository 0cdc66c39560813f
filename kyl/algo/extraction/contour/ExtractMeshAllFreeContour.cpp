/*
 * Gathers the free borders of a mesh and hands them out by falling length. Compute wraps Run,
 * which first has the triangles oriented alike in a mesh of its own, takes the holes of that one
 * and turns them into polylines. A closed mesh is a success without contours, while an empty one
 * gets its own exit code.
 */
#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"

#include <algorithm>

#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Extraction {

using Output = ExtractMeshAllFreeContour::Output;
using ExitCode = ExtractMeshAllFreeContour::ExitCode;

namespace {

Result<Output, ExitCode> Run(const ExtractMeshAllFreeContour::Input& iParam) {
    DebugTool::Dump().Mesh("ExtractMeshAllFreeContour_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};

    Data::Surface::Mesh oriented = Data::Surface::GPolyhedron2::OrientedAlike(iParam.Mesh.Convert());
    const auto holes = Reconstruction::MeshHole_Helpers::ExtractAllHoles(oriented, nullptr);

    const General::Thermometer conversion(0.2, iParam.ProgressBar);
    std::vector<std::pair<double, Multiline>> byLength;
    for (const Reconstruction::MeshHole& hole : holes) {
        const Multiline contour = hole.ToMultiline();
        byLength.emplace_back(contour.GetLength(), contour);
    }
    // The length is kept beside its contour, so that it is measured once and not in every
    // comparison. Borders of equal length stay in the order in which they were extracted.
    std::stable_sort(byLength.begin(), byLength.end(), [](const auto& a, const auto& b) { return a.first > b.first; });
    Output output;
    for (const auto& [length, contour] : byLength) output.Contours.push_back(contour);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ExtractMeshAllFreeContour::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Extraction

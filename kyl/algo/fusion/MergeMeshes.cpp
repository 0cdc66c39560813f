// All triangles are poured into a soup, and the importer of mesh files welds and links them as it would those of a
// file. That is all of plain merging.
//
// For stitching, the importer leaves the pieces together in one mesh, so that they share the vertices in which they
// touch. Its T-junctions are closed, and the mesh is welded once more, which links what now fits, orients it and takes
// it apart. Nothing is turned before that, so that the larger area of the whole decides which way it faces.
#include "kyl/algo/fusion/MergeMeshes.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <map>
#include <numeric>

#include "kyl/algo/fusion/ShareTextures_internal.h"
#include "kyl/algo/fusion/TJunctions_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshTables.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/io/surface/import/BuildMeshes_internal.h"
#include "kyl/io/surface/import/MemorySources.h"
#include "kyl/io/surface/import/PolyLoadHelper.h"

namespace kyl::Algo::Fusion {

using IO::MeshImport::IndexedTriangleSet;
using IO::MeshImport::TriangleRecord;
using Meshes = std::vector<Mesh>;
using Mode = MergeMeshes::Mode;
using ExitCode = MergeMeshes::ExitCode;

namespace {

// ---- Welding

void Pour(const Mesh& mesh, IndexedTriangleSet& soup) {
    const auto firstVertex = std::uint32_t(soup.Vertices.size());
    for (const MeshVertex* const v : mesh.GetVertices()) soup.Vertices.New(*v);
    for (const Triangle* const t : mesh.GetTriangles()) {
        TriangleRecord& record = *soup.Triangles.New();
        for (int k = 0; k < 3; ++k) record.Vertices[k] = firstVertex + t->Vertex[k]->TableIndex;
        record.ExtraData = t->ExtraData;
    }
}

// The records of the source's triangles begin at "first".
void TransferTextures(const GPolyhedron& source, const IndexedTriangleSet& soup, std::size_t first) {
    if (source.Textures.empty()) return;
    std::map<const GPolyhedron*, std::vector<std::uint16_t>> numbersInPiece;
    for (const Triangle* const t : source.Triangles) {
        Triangle* const made = soup.Triangles[first + t->TableIndex].Made;
        if (!made) continue;
        std::vector<std::uint16_t>& numbers = numbersInPiece[made->Owner];
        if (numbers.empty()) numbers = Details::ShareTextures(source, *made->Owner);
        if (t->Texture < numbers.size()) made->Texture = numbers[t->Texture];
    }
}

enum class Pieces { Apart, TogetherAndUnturned };

// Empty when no triangle is left.
Meshes Weld(const Meshes& meshes, double tolerance, Pieces pieces, Thermometer* progress) {
    IndexedTriangleSet soup;
    for (const Mesh& mesh : meshes) Pour(mesh, soup);

    namespace Load = Data::Surface::Helper::PolyLoadHelper;
    int leftOut = 0;
    const auto table =
        IO::MeshImport::ReadMeshes({.Memory = &soup},
                                   {.Format = IO::MeshImport::MeshImportFormat::IndexedTriangles,
                                    .Accuracy = tolerance,
                                    .Flags = unsigned(pieces == Pieces::Apart ? Load::Explode : Load::SkipOrientation)},
                                   leftOut, progress);
    if (!table || (*table)[0]->Triangles.empty()) return {};

    std::size_t first = 0;
    for (const Mesh& mesh : meshes) {
        TransferTextures(mesh.Convert(), soup, first);
        first += mesh.GetTriangleCount();
    }
    return Data::Surface::MoveToMeshVector(*table);
}

// ---- After welding

// What only fits across the mesh stays open. The longest may be the outline of a sheet, whose back lies on it; half a
// back would only be in the way.
void FillHoles(Mesh& mesh, bool butTheLongest, Thermometer* gauge) {
    using Reconstruction::FillHole;
    using Reconstruction::MeshHole_Helpers;
    std::vector<Reconstruction::MeshHole> holes = MeshHole_Helpers::ExtractAllHoles(mesh, nullptr);
    MeshHole_Helpers::SortByLength(holes);
    double edges = 0.0;
    for (const Reconstruction::MeshHole& hole : holes) edges += hole.Size();
    for (std::size_t i = butTheLongest ? 1 : 0; i < holes.size(); ++i) {
        Thermometer part(holes[i].Size() / edges, gauge);
        const bool isLongest = i == 0;
        const std::uint32_t first = mesh.GetTriangleCount();
        const auto code = FillHole::Compute({.StopIfIntersection = true, .ProgressBar = &part, .MayFold = isLongest},
                                            {&mesh, &holes[i]});
        ThrowIfStopped(gauge);
        if (!isLongest || code == FillHole::ExitCode::Success) continue;
        std::vector<unsigned> added(mesh.GetTriangleCount() - first);
        std::iota(added.begin(), added.end(), first);
        mesh.DeleteTriangles(added);
    }
    mesh.DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Cancel);
}

using Range = std::pair<float, float>;

Range GradientRangeOf(const Mesh& mesh) {
    Range range;
    mesh.Convert().GetGradientRange(range.first, range.second);
    return range;
}

// One range for all, so that equal values get equal colours.
Range RangeOfValues(Meshes& meshes) {
    Range all(std::numeric_limits<float>::max(), std::numeric_limits<float>::lowest());
    for (Mesh& mesh : meshes) {
        float min = 0.0f, max = 0.0f;
        mesh.Convert().GetGradientRange(min, max, true);
        all = {std::min(all.first, min), std::max(all.second, max)};
    }
    return all;
}

// Compressed values mean nothing without their range, so that must be the same too.
void TakeCommonValueType(const Meshes& sources, Meshes& results) {
    const Mesh& first = *std::ranges::find_if_not(sources, &Mesh::IsEmpty);
    const int type = first.Convert().GetType();
    const auto differs = [&](const Mesh& mesh) {
        if (mesh.IsEmpty()) return false;
        return mesh.Convert().GetType() != type ||
               (type == GPolyhedron::CompressedValue && GradientRangeOf(mesh) != GradientRangeOf(first));
    };
    if (std::ranges::any_of(sources, differs)) return;
    for (Mesh& mesh : results) mesh.Convert().SetType(type);
    const auto [min, max] = type == GPolyhedron::FloatValue ? RangeOfValues(results) : GradientRangeOf(first);
    for (Mesh& mesh : results) mesh.Convert().SetGradientRange(min, max);
}

Meshes WeldAndStitch(const MergeMeshes::Input& iParam) {
    const bool fills = iParam.Mode == Mode::StitchAndFillInnerHoles || iParam.Mode == Mode::StitchAndFillAllHoles;
    ProgressStages progress(iParam.ProgressBar, {2, 1, 2, fills ? 2.0 : 0.0});
    Meshes whole = Weld(iParam.MeshToMerge, iParam.Tolerance, Pieces::TogetherAndUnturned, progress.Next());
    if (whole.empty()) return whole;
    if (whole.front().IsClosed()) {
        Data::Surface::GPolyhedron2::CheckInvertPolyTri(whole.front().Convert());
        return whole;
    }

    const double tolerance = iParam.Tolerance > 0.0 ? iParam.Tolerance : Math::Utility::s_AbsoluteAccuracy;
    const double reach = iParam.StitchDistance != 0.0 ? iParam.StitchDistance : tolerance;
    Details::CloseTJunctions(whole.front().Convert(), reach, tolerance, progress.Next());

    Meshes pieces = Weld(whole, tolerance, Pieces::Apart, progress.Next());
    Thermometer* const filling = progress.Next();
    if (fills && pieces.size() == 1) FillHoles(pieces.front(), iParam.Mode == Mode::StitchAndFillInnerHoles, filling);
    return pieces;
}

Result<MergeMeshes::Output, ExitCode> Run(const MergeMeshes::Input& iParam) {
    for (const Mesh& mesh : iParam.MeshToMerge) DebugTool::Dump().Mesh("MeshMerge", mesh);
    if (std::ranges::all_of(iParam.MeshToMerge, &Mesh::IsEmpty)) return {{}, ExitCode::EmptyInput};

    Meshes meshes = iParam.Mode == Mode::MergeOnly
                        ? Weld(iParam.MeshToMerge, iParam.Tolerance, Pieces::Apart, iParam.ProgressBar)
                        : WeldAndStitch(iParam);
    if (meshes.empty()) return {{}, ExitCode::MeshBuildFailed};
    TakeCommonValueType(iParam.MeshToMerge, meshes);
    return {{std::move(meshes)}, ExitCode::Success};
}

}  // namespace

Result<MergeMeshes::Output, ExitCode> MergeMeshes::Compute(const Input& iParam) {
    KYL_TRACE(iParam.MeshToMerge);
    return RunAlgorithm(ExitCode::ExceptionOccurred, Run, iParam);
}

}  // namespace kyl::Algo::Fusion

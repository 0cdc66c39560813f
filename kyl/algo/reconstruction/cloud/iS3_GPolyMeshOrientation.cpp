// A surface faces the scanner that measured it. So a piece of a mesh is turned over when most of its normals look away
// from where the points next to them were seen. A hundred places on each piece are enough to tell.
#include <algorithm>
#include <memory>

#include "kyl/algo/reconstruction/cloud/iS3_GPolyMesh.h"
#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/algo/segmentation/mesh/MeshExplode.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using namespace Data::Cloud;

namespace {

enum class Facing { Unknown, Scanner, Away };

GVector3 ScanningDirectionNear(const GPointDouble& p, const GCloud& cloud) {
    GPointDouble closest;
    std::uint64_t index = 0;
    if (ClosestPointOf(cloud, p, closest, &index) != 0) return {};
    for (auto&& scanner : CloudRange(cloud, index, index + 1, Component::CloudScanningInfo()))
        return scanner.GetScanningDirection();
    return {};
}

// By the triangles alone: normals that vertices have from a scan or a file may look to the other side.
Facing FindFacing(const GPolyhedron& piece, const GCloud& cloud) {
    constexpr std::size_t enough = 100;  // vertices, that vote on the side of a piece
    const std::size_t count = piece.Vertices.size(), wanted = std::min(count, enough);
    const std::size_t stride = count / std::max<std::size_t>(wanted, 1);
    std::size_t unknown = 0, towards = 0, away = 0;
    for (std::size_t i = 0; i < count; i += stride) {
        const MeshVertex& v = *piece.Vertices[std::uint32_t(i)];
        const GVector3 direction = ScanningDirectionNear(v.Position, cloud);
        if (!direction.IsValid())
            ++unknown;
        else
            ++(Dot(direction, Details::NormalAround(v)) < 0.0 ? away : towards);
    }
    if (2 * unknown > wanted) return Facing::Unknown;
    return towards < away ? Facing::Away : Facing::Scanner;
}

// With its vertex normals, unless they look to that side already.
void Turn(GPolyhedron& piece) {
    piece.Invert(GPolyhedron::InvertTriangleNormals | GPolyhedron::InvertScanningDirections);
    for (MeshVertex* const v : piece.Vertices)
        if (Dot(v->GetCompressedNormal(), Details::NormalAround(*v)) < 0.0) v->InvertCompressedNormal();
}

}  // namespace

GVector3 Details::NormalAround(const MeshVertex& v) {
    GVector3 sum;
    Data::Primitive::WalkFan(v.TriUsing, &v, [&](const Triangle& t, int) { sum += t.GetNormal(0); });
    return sum.Normalized();
}

bool Details::KnowsScanner(const GCloud& cloud) {
    const auto subsets = cloud.GetSubsets();
    return std::any_of(subsets.begin(), subsets.end(), [](const GCloudSubset* subset) {
        return subset->FindScanDirStorage() != ScanFeatureStorage::None;
    });
}

int iS3_GPolyMesh::RevertWithScanDirection(GPolyhedron& mesh, const PointCloud& cloud, Thermometer* progress) {
    if (mesh.Triangles.empty()) return RevertResult::NoPieces;
    const GCloud& points = cloud.Convert();
    if (!Details::KnowsScanner(points)) return RevertResult::NoScanner;  // without taking the mesh apart

    const Mesh whole(&mesh, Data::Conversion::DontTakeOwnership());
    auto [pieces, exitCode] = Segmentation::MeshExplode::Compute({whole});
    if (exitCode != Segmentation::MeshExplode::ExitCode::Success) return RevertResult::NoPieces;

    General::ThermProgress steps(progress, double(pieces.Meshes.size()));
    bool isDecided = false;
    for (Mesh& handle : pieces.Meshes) {
        steps.Progress(1.0, ProgressMode::Increment);
        GPolyhedron& piece = handle.Convert();
        if (piece.Triangles.empty()) continue;
        piece.UpdateCompressedNormal(GPolyhedron::NormalUpdate::MissingVertices);
        const Facing facing = FindFacing(piece, points);
        isDecided |= facing != Facing::Unknown;
        if (facing == Facing::Away) Turn(piece);
    }
    mesh = std::move(pieces.Meshes.front().Convert());
    Collection::TableSimpleDOf<GPolyhedron> others;  // all at once: each addition welds the whole mesh
    for (std::size_t i = 1; i < pieces.Meshes.size(); ++i)
        others.Add(new GPolyhedron(std::move(pieces.Meshes[i].Convert())));
    mesh.AddCompound(others, 0, nullptr);
    return isDecided ? RevertResult::Done : RevertResult::NoScanner;
}

}  // namespace kyl::Algo::Reconstruction

// From a scan to a mesh, in three steps: read a cloud of points, mesh it, write the mesh.
//
//     mesh_cloud statue.xyz statue.stl          a mesh through all points
//     mesh_cloud statue.xyz statue.stl 0.05     one with fewer triangles, 0.05 from the points, or a smooth one
#include <algorithm>
#include <chrono>
#include <cmath>
#include <iomanip>
#include <iostream>
#include <ranges>
#include <stdexcept>
#include <string>
#include <vector>

#include "Files.h"
#include "kyl/algo/reconstruction/cloud/iS3_GPolyMesh.h"
#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/algo/reconstruction/parallel/ParallelMeshingAllPoints.h"
#include "kyl/data/cloud/Bulk.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/cloud/query/PointSelection.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/partition/KDTree.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"

using kyl::Algo::Reconstruction::iS3_GPolyMesh;
using kyl::Algo::Reconstruction::Mesh3D;
using kyl::Algo::Reconstruction::ParallelMeshingAllPoints;
using kyl::Data::Cloud::GCloud;
using kyl::Data::Cloud::PointCloud;
using kyl::Data::Surface::Mesh;
using kyl::General::Thermometer;
using namespace kyl::Examples;

namespace {

const std::string Usage = "usage: mesh_cloud INPUT OUTPUT [DEVIATION]\n  INPUT      a cloud: " + CloudsRead +
                          "\n  OUTPUT     the mesh: " + MeshesWritten + R"(
  DEVIATION  how far it may lie from the points, in their unit; without one it goes through them all.
             In a noisy scan it runs smoothly between them instead, and strays are left out: both is told.)";

constexpr const char* NoMesh = "meshing failed: no surface among the points, or not enough memory";

struct Meshed {
    kyl::Data::Surface::Mesh Mesh;
    double SmoothedNoise = 0.0;
};

// Every algorithm is called like these: fill in its Input, and get an Output with an exit code.
Meshed Compute(Mesh3D::Input input) {
    ProgressLine line("Meshing");
    input.ProgressBar = line.Gauge();
    const auto [output, exitCode] = Mesh3D::Compute(input);
    if (exitCode == Mesh3D::ExitCode::NotEnoughPoints) throw std::runtime_error("too few points for a mesh");
    if (exitCode != Mesh3D::ExitCode::Success) throw std::runtime_error(NoMesh);
    return {output.Mesh, output.SmoothedNoise};
}

// Through all points, on all cores, and with less memory.
Meshed ComputeInParallel(const Mesh3D::Input& input) {
    PointCloud cloud = input.CloudOfPoints.Clone();  // is used up; it shares the points, and leaves them there
    if (input.IgnoreScanDir) {
        cloud.UnshareAllData();
        cloud.DeleteExtraData(kyl::General::GetFactoryTypeId<kyl::Data::ExtraData::CloudScanDirExtraData>());
    }
    ParallelMeshingAllPoints::InOut inOut{&cloud};
    const auto [output, exitCode] = ParallelMeshingAllPoints::Compute(
        {.SizeTriHole = input.SizeTriHole, .ProgressBar = ProgressLine("Meshing").Gauge()}, inOut);
    if (exitCode != ParallelMeshingAllPoints::ExitCode::Success) throw std::runtime_error(NoMesh);
    return {output.Mesh, output.SmoothedNoise};
}

// Around a detail that was scanned more finely, points lie apart, too, but amid their neighbours, and in a plane with
// them. The centroid of scattered ones is somewhat aside; from a stray before a wall, it is a whole gap away.
bool IsOnCoarseSurface(const kyl::GPointDouble& p, const kyl::Partition::Octree3D::KDTree& tree, double gap) {
    using namespace kyl::Math::Algebra;
    kyl::Partition::Octree3D::KNNResultSet nearest(13);  // a dozen, and first the point itself
    tree.KnnSearch(p, nearest, true);
    CovarianceAccumulator dozen{.Reference = p};
    for (const auto& neighbor : nearest.GetResults() | std::views::drop(1)) dozen.Add(neighbor.Point, 1.0);
    // The sum of their squared distances from that plane.
    const double squares = ComputeSymmetricEigenValues(SymmetricMatrixOf(dozen.GetScatterMatrix())).back();
    return (dozen.GetCentroid() - p).Length() < 0.7 * gap && squares < dozen.TotalWeight * (0.1 * gap) * (0.1 * gap);
}

// A stray lies apart from its neighbours, though many points are around. Far from a scanner all points lie apart, but
// there they are few: within eight times that gap, a wall has some 200. Strays fill the room, and have a thousand, or
// in a small scan half of all.
bool IsStray(const kyl::GPointDouble& p, const kyl::Partition::Octree3D::KDTree& tree, double distance,
             std::uint64_t scanSize) {
    using namespace kyl::Partition::Octree3D;
    if (!p.IsValid()) return true;
    KNNResultSet nearest(3);  // the first one is the point itself
    tree.KnnSearch(p, nearest, false);
    const double gap = std::sqrt(nearest.GetResults().back().SquareDistance);
    if (gap <= 3.0 * distance) return false;
    LightRadiusResultSet around(8.0 * gap);
    tree.RadiusSearch(p, around);
    return around.Count >= std::min<std::uint64_t>(800, scanSize / 2) && !IsOnCoarseSurface(p, tree, gap);
}

// Strays would draw the mesh out to them.
PointCloud WithoutStrays(const PointCloud& scan, double distance) {
    using namespace kyl::Multithread;
    const kyl::Partition::Octree3D::KDTree tree(scan);
    std::vector<char> isStray(scan.GetPointCount());
    TBBHelper::ParallelForRange(Indices(isStray), [&](const auto& chunk) {
        std::size_t i = *chunk.begin();
        for (const kyl::GPointDouble& p :
             kyl::Data::Cloud::CloudRange(scan, i, *chunk.end(), kyl::Data::Cloud::Component::Coordinate()))
            isStray[i++] = IsStray(p, tree, distance, isStray.size());
    });
    kyl::Data::Cloud::PointSelection strays(scan.Convert(), {});
    for (std::size_t i = 0; i < isStray.size(); ++i)
        if (isStray[i]) strays.select(int(i));
    if (strays.GetCloud()->GetNumber() == 0) return scan;
    std::cout << "Strays taken away: " << strays.GetCloud()->GetNumber() << "\n";
    PointCloud cloud = scan.Clone();
    cloud.Convert() -= *strays.GetCloud();
    return cloud;
}

// The settings that suit a real scan follow from the distance between its points.
Mesh MakeMesh(const PointCloud& cloud, double distance, double deviation) {
    Mesh3D::Input input{cloud};
    if (deviation > 0.0) {
        // Between vertices where the surface is plain. Walls thinner than a spacing get torn, and above a fiftieth
        // of the whole, thin parts get lost. Below one and a half distances hardly a triangle is saved.
        const double widest = ComputeBoxWithoutStrays(cloud.Convert()).GetMaxDimension() / 50.0;
        const double spacing = std::max(1.5 * distance, std::min(7.0 * deviation, widest));
        input.MiniAverageDist = -spacing;
        input.DeviationError = std::min(deviation, spacing);
        input.NoiseOption = Mesh3D::ENoiseOption::Smooth;
    }
    input.SizeTriHole = std::max(20.0 * distance, -8.0 * input.MiniAverageDist);  // wider gaps weren't scanned
    input.StopFillingIfIntersection = true;
    input.MinimumTriangleNumber = 10;  // smaller pieces come from stray points
    // The normals in a file are guesses, and many may point inwards. So they only get a vote at the end.
    const bool hasGuesses =
        cloud.IsScanningDirectionDefinedOnAllPoints() && !cloud.IsScanningPositionDefinedOnAllPoints();
    input.IgnoreScanDir = hasGuesses;

    const bool isLarge = cloud.GetPointCount() >= 3 * ParallelMeshingAllPoints::FewestPointsPerTask;
    auto [mesh, noise] = isLarge && deviation == 0.0 ? ComputeInParallel(input) : Compute(input);
    if (noise > 0.0) {
        std::cout << std::setprecision(2) << "The scan is noisy, by " << noise
                  << " on average: the mesh runs smoothly between its points. Walls thinner than " << 8.0 * noise
                  << " may be torn.\n";  // as Mesh3D.h tells
    }
    if (hasGuesses) iS3_GPolyMesh::RevertWithScanDirection(mesh.Convert(), cloud, nullptr);
    return mesh;
}

// The mesh of a coloured scan has the colour of the nearest point at each vertex. STL and GLB files can't hold them.
void TakeColours(const PointCloud& cloud, Mesh& mesh) {
    using kyl::Data::Surface::GPolyhedron;
    const int type = cloud.Convert().GetType();
    if (type != GCloud::RgbColor && type != GCloud::Intensity) return;  // the latter stand beside colours
    PointCloud coloured = cloud;
    kyl::Collection::TableSimpleOf<GCloud> clouds;
    clouds.Add(&coloured.Convert());
    const double everywhere = mesh.ComputeMaxDimension();  // also where holes were filled
    if (mesh.Convert().PutColorOnVertex(clouds, everywhere, GPolyhedron::FarVertices::GetDefaultColour, nullptr,
                                        ProgressLine("Colouring").Gauge()) != GPolyhedron::ColouringResult::Done)
        throw std::runtime_error("the mesh couldn't be coloured; is there enough memory?");
}

// Meshing leaves out small pieces, and points whose triangles would cut the mesh. So it pays to look.
void TellDistances(const PointCloud& cloud, const Mesh& mesh, double deviation) {
    using namespace kyl::Multithread;
    kyl::Data::Primitive::TriangleSearchOctree search(mesh.Convert(), nullptr);
    std::vector<double> distances(cloud.GetPointCount());
    TBBHelper::ParallelForRange(Indices(distances), [&](const auto& chunk) {
        std::size_t i = *chunk.begin();
        for (const kyl::GPointDouble& p :
             kyl::Data::Cloud::CloudRange(cloud, i, *chunk.end(), kyl::Data::Cloud::Component::Coordinate())) {
            constexpr double Touching = 1e-20, AnyDistance = 1e100;
            int where = 0;
            double square = 0.0;
            const bool isFound =
                p.IsValid() && search.GetTriangle(p, Touching, where, square, AnyDistance, nullptr, -2.0);
            distances[i++] = isFound ? std::sqrt(square) : HUGE_VAL;
        }
    });
    const auto most = distances.begin() + std::ptrdiff_t(distances.size() * 99 / 100);
    std::nth_element(distances.begin(), most, distances.end());
    const auto shown = [](double distance) { return distance < 1e-9 ? 0.0 : distance; };  // without rounding errors
    std::cout << std::setprecision(3) << "99 % of the points lie within " << shown(*most) << " of the mesh, all within "
              << shown(*std::max_element(most, distances.end())) << ".\n";
    const auto beyond = std::ranges::count_if(distances, [&](double distance) { return distance > deviation; });
    if (deviation > 0.0 && beyond > 0) std::cout << "Points beyond the deviation: " << beyond << "\n";
}

double ToDeviation(const std::string& text) {
    char* end = nullptr;
    const double deviation = std::strtod(text.c_str(), &end);
    if (text.empty() || *end || !std::isfinite(deviation) || deviation < 0.0) {
        throw std::runtime_error("the deviation must be a length, not \"" + text + "\"");
    }
    return deviation;
}

}  // namespace

int main(int argc, char** argv) try {
    if (argc != 3 && argc != 4) {
        std::cerr << Usage << "\n";
        return 2;
    }
    const std::string input = argv[1], output = argv[2];
    const double deviation = argc == 4 ? ToDeviation(argv[3]) : 0.0;
    RequireOutput(output, MeshesWritten, "mesh");

    const auto start = std::chrono::steady_clock::now();
    const PointCloud scan = ReadCloud(input);
    const double distance = kyl::Algo::CloudToolbox::ComputeMeanDistance(scan);
    const PointCloud cloud = WithoutStrays(scan, distance);
    Mesh mesh = MakeMesh(cloud, distance, deviation);
    TakeColours(cloud, mesh);
    WriteMesh(mesh, output);
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;

    TellDistances(cloud, mesh, deviation);
    std::cout << scan.GetPointCount() << " points became " << mesh.GetTriangleCount() << " triangles in " << std::fixed
              << std::setprecision(2) << seconds.count() << " seconds: " << output << "\n";
    return 0;
} catch (const std::exception& error) {
    return TellFailure("mesh_cloud", error);
}

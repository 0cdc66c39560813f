// The bare terrain under a survey: removes strays, finds the ground, and writes its mesh and its contour lines.
//
//     extract_ground survey.pts terrain.ply     and terrain_contours.asc
//     extract_ground                            generated hills, with houses and trees
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <iomanip>
#include <numbers>
#include <set>
#include <utility>

#include "Files.h"
#include "kyl/algo/experimental/CloudDensityFilter.h"
#include "kyl/algo/reconstruction/hole/RemoveLargeTriangles.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/algo/surveying/ground/ExtractGroundFromCloud.h"
#include "kyl/data/cloud/Bulk.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/math/Matrix3x4.h"
#include "Samples.h"

using namespace kyl;
using namespace kyl::Examples;
using Algo::Surveying::ExtractGroundFromCloud;

namespace {

const std::string Usage =
    "usage: extract_ground [SCAN OUTPUT [SLOPE]]\n  SCAN    a cloud whose z points up: " + CloudsRead +
    "\n  OUTPUT  the terrain: " + MeshesWritten + R"(
          It also runs under houses and trees, and over bays of its outline up to a tenth as wide as the survey.
          Its contour lines are written beside it, as NAME_contours.asc.
  SLOPE   in degrees, 30 without one. Less takes away lower and wider buildings, more keeps sharper ridges.
Without files, a sample is written into the current folder, and worked on.)";

Unit::Radian ToSlope(const std::string& text) {
    char* end = nullptr;
    const double degrees = std::strtod(text.c_str(), &end);
    if (text.empty() || *end || !(degrees > 0.0 && degrees < 90.0))
        throw std::runtime_error("the slope must lie between 0 and 90 degrees, not \"" + text + "\"");
    return Unit::Radian{degrees * (std::numbers::pi / 180.0)};
}

double AreaOfBox(const PointCloud& survey) {
    const GVector3 extent = ComputeBoxWithoutStrays(survey.Convert()).GetDiagonal();
    return extent.x * extent.y;
}

// The grid of the ground fills the survey's box, so a long survey wants to run along x or y. This turns it about z by
// whole degrees, to where the box is smallest.
Matrix3x4 FindTurn(const PointCloud& survey) {
    PointCloud sample;
    for (const GPointDouble& p : SamplePlaces(survey.Convert(), 10'000)) sample.AddPoint(p);
    Matrix3x4 best;
    double least = AreaOfBox(sample);
    for (int degrees = 1; degrees < 90; ++degrees) {
        Matrix3x4 turn;
        turn.InitRotZ({}, degrees * (std::numbers::pi / 180.0));
        PointCloud turned = sample.Clone();
        turned.Transform(turn);
        if (const double area = AreaOfBox(turned); area < least) least = area, best = turn;
    }
    return best;
}

// The side of a square that holds four points on average, as seen from above. Where a survey bends, much of its box is
// empty. So the area is that of the squares with points, of a size to hold a hundred each if the box were full.
double ChooseStep(const PointCloud& survey) {
    const double count = double(survey.GetPointCount()), box = AreaOfBox(survey), side = 10.0 * std::sqrt(box / count);
    if (count < 50 || !(side > 0.0)) throw std::runtime_error("too few points for a terrain");
    std::set<std::pair<double, double>> squares;
    for (const GPointDouble& p : survey)
        if (p.IsValid()) squares.emplace(std::floor(p.x / side), std::floor(p.y / side));
    return 2.0 * std::sqrt(std::min(box, double(squares.size()) * side * side) / count);
}

PointCloud FindSmallClusters(const PointCloud& survey, double reach, unsigned size) {
    using Algo::Experimental::Filter::CloudDensityFilter;
    PointCloud rest = survey.Clone();
    CloudDensityFilter::InOut inOut{rest};
    const auto [output, exitCode] = CloudDensityFilter::Compute(
        {.ReachabilityDistance = reach, .ClusterSize = size, .ProgressBar = ProgressLine("Filtering").Gauge()}, inOut);
    if (exitCode != CloudDensityFilter::ExitCode::Success) throw std::runtime_error("filtering failed");
    return output.RemovedPoints;
}

// Echoes below the ground would pass for its lowest points. They lie apart, but so does the ground under a closed wood,
// which few pulses reach. That lies at about one height, though, and hangs together when heights are stretched and one
// reaches farther. Walls don't, so strays are what lies apart both ways. Gives the number of those removed.
std::size_t RemoveStrays(PointCloud& survey, double step) {
    const Matrix3x4 stretch(Matrix3x3(1, 0, 0, 0, 1, 0, 0, 0, 4));
    PointCloud stretched = survey.Clone();
    GCloud& cloud = stretched.Convert();  // still shares the points, as &= wants it: Transform would copy them
    for (unsigned i = 0; i < cloud.GetSubsets().size(); ++i) cloud.SetMatrix(stretch * cloud.GetMatrix(i), i);

    PointCloud strays = FindSmallClusters(survey, 2.0 * step, 10);
    strays.Convert() &= FindSmallClusters(stretched, 4.0 * step, 30).Convert();
    survey.Convert() -= strays.Convert();
    return strays.GetPointCount();
}

ExtractGroundFromCloud::Output FindGround(const PointCloud& survey, double step, Unit::Radian slope) {
    const auto [terrain, exitCode] = ExtractGroundFromCloud::Compute(
        {.Cloud = survey,
         .Step = step,
         .AngleRad = slope,
         .groundExtractionStrategy = ExtractGroundFromCloud::GroundExtractionStrategy::ExtendNoiseElimination,
         .meshingStrategy = ExtractGroundFromCloud::MeshingStrategy::OriginalCloudMeshing,
         .ComputeGroundCloud = true,
         .ProgressBar = ProgressLine("Extracting").Gauge()});
    if (exitCode != ExtractGroundFromCloud::ExitCode::Success) throw std::runtime_error("no ground was found");
    return terrain;
}

// The ground is bridged where no point shows it. That is right under houses and trees, but not in wide bays of the
// survey's outline: these open again. The steps are for small surveys, whose usual triangles are that long.
void OpenBays(Mesh& terrain, std::size_t points, double step) {
    using Algo::Reconstruction::RemoveLargeTrianglesFromMesh;
    const GVector3 box = terrain.ComputeBoundingBox().GetDiagonal();
    const double area = double(points) * step * step / 4.0;  // see ChooseStep
    const double filled = std::min(area / (box.x * box.y), 1.0);
    const double widest = std::max(0.1 * box.Length() * std::sqrt(filled), 5.0 * step);
    RemoveLargeTrianglesFromMesh::InOut inOut{&terrain};
    const auto exitCode =
        RemoveLargeTrianglesFromMesh::Compute({.MaximalAllowedLength = widest, .RemoveOnBorderOnly = true}, inOut);
    if (exitCode != RemoveLargeTrianglesFromMesh::ExitCode::Success) throw std::runtime_error("no ground was found");
}

// 1, 2 or 5 times a power of ten, for up to 25 levels.
double ChooseInterval(double relief) {
    const double least = relief / 25.0, power = std::pow(10.0, std::floor(std::log10(least)));
    for (const double factor : {1.0, 2.0, 5.0})
        if (factor * power >= least) return factor * power;
    return 10.0 * power;
}

std::vector<Multiline> TraceContours(const Mesh& terrain, double lowest, double interval) {
    using Algo::Section::MeshPlaneSection;
    const auto [output, exitCode] =
        MeshPlaneSection::Compute({.Mesh = terrain,
                                   .Normal = GVector3::ZDir,
                                   .PointOnTheFirstPlane = GPointDouble(0, 0, interval * std::ceil(lowest / interval)),
                                   .DistanceBetweenPlanes = interval,
                                   .MinPointsInExtractedLine = 10,  // shorter ones circle around noise
                                   .Thermo = ProgressLine("Contouring").Gauge()});
    if (exitCode != MeshPlaneSection::ExitCode::Success && exitCode != MeshPlaneSection::ExitCode::NoSection)
        throw std::runtime_error("the contour lines can't be traced");
    return output.Multilines;
}

}  // namespace

int main(int argc, char** argv) try {
    std::vector<std::string> files(argv + 1, argv + argc);
    const Unit::Radian slope = ToSlope(files.size() == 3 ? files[2] : "30");
    if (files.empty()) {
        files = {"hills.pts", "hills_ground.ply"};
        std::cout << "A sample: " << files[0] << "\n";
        WriteCloud(Samples::Survey(), files[0]);
    } else if (files.size() != 2 && files.size() != 3) {
        std::cerr << Usage << "\n";
        return 2;
    }
    RequireOutput(files[1], MeshesWritten, "mesh");
    const std::string contourFile = std::filesystem::path(files[1]).replace_extension().string() + "_contours.asc";
    PointCloud survey = ReadCloud(files[0]);
    const std::size_t points = survey.GetPointCount();

    const Matrix3x4 turn = FindTurn(survey);
    survey.Transform(turn);
    const double step = ChooseStep(survey);
    const std::size_t strays = RemoveStrays(survey, step);
    ExtractGroundFromCloud::Output terrain = FindGround(survey, step, slope);
    OpenBays(terrain.Mesh, points, step);
    terrain.Mesh.Transform(turn.Inverse());
    const auto [low, high] = terrain.Mesh.ComputeBoundingBox().GetLowerAndUpperPoints();
    const double interval = ChooseInterval(std::max(high.z - low.z, step));
    const std::vector<Multiline> contours = TraceContours(terrain.Mesh, low.z, interval);

    WriteMesh(terrain.Mesh, files[1]);
    WritePolylines(contours, contourFile);
    std::cout << "Of " << points << " points, " << strays << " are strays and " << terrain.GroundCloud.GetPointCount()
              << " lie on the ground.\n"
              << contours.size() << " contour lines, " << interval << " apart: " << contourFile << "\n"
              << terrain.Mesh.GetTriangleCount() << " triangles at heights from " << std::fixed << std::setprecision(2)
              << low.z << " to " << high.z << ": " << files[1] << "\n";
    return 0;
} catch (const std::exception& error) {
    return TellFailure("extract_ground", error);
}

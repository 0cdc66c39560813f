// Is the part as it was drawn? Registers a scan on its model, measures the deviations, and writes the scan in colours.
//
//     inspect_part scan.ply model.stl inspected.pts
//     inspect_part                                      a generated panel with a dent
#include <algorithm>
#include <cmath>
#include <iomanip>
#include <numbers>
#include <optional>

#include "Files.h"
#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/algo/registration/BestFit.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/PointOnMesh.h"
#include "kyl/graphics/Colormap.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "Samples.h"

using namespace kyl;
using namespace kyl::Examples;
using Algo::Approximation::MatrixFit;
using Algo::Registration::BestFit;
using Data::Cloud::CloudRange;
using Data::Primitive::PointOnMesh;
namespace Component = Data::Cloud::Component;

namespace {

const std::string Usage = "usage: inspect_part [SCAN MODEL OUTPUT]\n  SCAN    a cloud: " + CloudsRead +
                          "\n  MODEL   a mesh in the same unit: " + MeshesRead +
                          "\n  OUTPUT  the scan on the model, blue below its surface and red above: " + CloudsWritten +
                          R"(
The scan should show the part alone, and lie roughly in its place. From elsewhere it often comes into place, too;
if not, the program says that the fit is poor. But a part that looks much alike when turned, such as a plate or a
wheel, may end turned without a word.
Without files, a sample is written into the current folder, and inspected.)";

struct Deviation {
    GPointDouble Place;
    double Value;
};

struct Inspection {
    Matrix3x4 Motion;
    PointCloud Cloud;                   // moved, with the deviations as its values
    std::vector<Deviation> Deviations;  // of the points that have one, the nearest to the model first
};

// Closest points lead to the nearest pose that fits. Each round admits only closer pairs, so that in the end dents and
// strays no longer pull.
std::optional<Matrix3x4> Refine(const PointCloud& scan, const Mesh& model, Matrix3x4 motion) {
    ProgressLine line("Registering");
    constexpr int Rounds = 4;
    const std::vector<BestFit::Component> components{model, scan};
    const double size = model.ComputeMaxDimension();
    double reach = size / 10.0;
    for (int round = 0; round < Rounds; ++round) {
        Thermometer share(1.0 / Rounds, line.Gauge());
        const auto [fit, exitCode] = BestFit::Compute({.Components = components,
                                                       .MaxDistance = reach,
                                                       .IgnoreOrientation = true,
                                                       .Matrices = {Matrix3x4(), motion},
                                                       .Thermometer = &share});
        if (exitCode == BestFit::ExitCode::PairingFailed) {
            line.Remark("too far from the model");
            return std::nullopt;
        }
        if (exitCode != BestFit::ExitCode::Success) throw std::runtime_error("the registration failed");
        motion = fit.Matrices[1];
        reach = std::clamp(3.0 * fit.RmsDeviation[1], 1e-5 * size, reach);
    }
    return motion;
}

Inspection Measure(const PointCloud& scan, Mesh& model, const Matrix3x4& motion) {
    using Data::GCompHelper;
    PointCloud moved = scan.Clone();
    moved.Transform(motion);
    constexpr double NoOffset = 0.0, AnyAngle = -2.0;
    const double reach = model.ComputeMaxDimension() / 20.0;  // what lies farther off isn't the part
    Data::GComp* const measured =
        GCompHelper::CompareInspect(&model.Convert(), &moved.Convert(), NoOffset, reach,
                                    GCompHelper::ProjMask_ExcludeBorders, GCompHelper::CompareMode_OnCompared,
                                    ProgressLine("Measuring").Gauge(), nullptr, nullptr, nullptr, 0, nullptr, AnyAngle);
    if (!measured) throw std::runtime_error("the deviations can't be measured");

    Inspection result{motion, PointCloud(static_cast<GCloud*>(measured)), {}};
    for (const auto [place, value] : CloudRange(result.Cloud, Component::Coordinate(), Component::ReadUntypedColor()))
        if (value.HasValue()) result.Deviations.push_back({place, value.GetValueFloat()});
    std::ranges::sort(result.Deviations, {}, [](const Deviation& d) { return std::abs(d.Value); });
    return result;
}

// The distance of the part's own points: of the nearest third of those over the model, whatever else was scanned,
// such as the table below. "count" is that of all over the model.
double Nearness(const Inspection& inspection, std::size_t count) {
    return count / 3 < inspection.Deviations.size() ? std::abs(inspection.Deviations[count / 3].Value) : HUGE_VAL;
}

// Two starts are tried: where the scan lies, and where its principal axes meet those of the model.
Inspection Inspect(const PointCloud& scan, Mesh& model) {
    std::vector<Matrix3x4> starts(2);
    if (MatrixFit::BestFitInertia(starts[1], model.Convert(), scan.Convert(), ProgressLine("Aligning").Gauge()) !=
        MatrixFit::InertiaResult::Done)
        starts.pop_back();
    Inspection best;
    for (const Matrix3x4& start : starts) {
        const std::optional<Matrix3x4> motion = Refine(scan, model, start);
        if (!motion) continue;
        const Inspection inspection = Measure(scan, model, *motion);
        const std::size_t count = std::max(inspection.Deviations.size(), best.Deviations.size());
        if (Nearness(inspection, count) < 0.9 * Nearness(best, count)) best = inspection;  // not turned for nothing
    }
    constexpr std::size_t Few = 20;  // of the points, one in so many: a part is more of its scan
    if (best.Deviations.size() * Few < scan.GetPointCount())
        throw std::runtime_error("the scan doesn't fit the model; have they the same unit?");
    return best;
}

// Whether points that lie within a wall may have been measured from its wrong side: the other one is as near.
bool AreWallsThin(const Inspection& inspection, const Mesh& model) {
    constexpr double Nearly = 2.5;  // times the deviation: from half the thickness on, the other side is nearer
    constexpr std::size_t Enough = 20000, Strays = 1000;  // points that are looked at; one of so many
    auto* const octree = model.Convert().OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    const std::vector<Deviation>& all = inspection.Deviations;
    const std::size_t step = all.size() / Enough + 1;
    std::size_t thin = 0;
    for (std::size_t i = 0; i < all.size(); i += step) {
        if (all[i].Value >= 0.0) continue;
        int where = 0;
        double square = 0.0;
        const Triangle* const t = octree->GetTriangle(all[i].Place, 0.0, where, square, HUGE_VAL, nullptr, 0.0);
        if (!t) continue;
        const GPointDouble foot = PointOnMesh::Below(all[i].Place, *t, where).Foot;
        const GVector3 back = -t->GetNormal(1);
        thin += octree->GetTriangle(foot, 0.0, where, square, Nearly * std::abs(all[i].Value), &back, 0.5) != nullptr;
    }
    return thin * step * Strays > all.size();
}

std::ostream& Show(const auto& p) { return std::cout << p.x << ' ' << p.y << ' ' << p.z; }

void TellFigures(const Inspection& inspection, const GBBox& model) {
    const double size = std::min(model.GetMaxDimension(), inspection.Cloud.ComputeMaxDimension());
    const std::vector<Deviation>& all = inspection.Deviations;
    double sum = 0.0, squares = 0.0;
    for (const Deviation& d : all) sum += d.Value, squares += d.Value * d.Value;
    const auto [lowest, highest] = std::ranges::minmax(all, {}, &Deviation::Value);
    const Matrix3x4 back = inspection.Motion.Inverse();
    const double trace = (back * GVector3(1, 0, 0)).x + (back * GVector3(0, 1, 0)).y + (back * GVector3(0, 0, 1)).z;
    const double degrees = std::acos(std::clamp((trace - 1.0) / 2.0, -1.0, 1.0)) * 180.0 / std::numbers::pi;

    std::cout << std::fixed << std::setprecision(2) << "The scan lay turned by " << degrees
              << " degrees, and shifted by "
              << std::setprecision(std::max(0, 5 - int(std::log10(model.GetMaxDimension()))));
    Show(back * model.GetCenter() - model.GetCenter()) << " at the model's middle\n";
    std::cout << all.size() << " of " << inspection.Cloud.GetPointCount() << " points lie over the model\n"
              << "  mean     " << sum / double(all.size()) << "\n"
              << "  RMS      " << std::sqrt(squares / double(all.size())) << "\n"
              << "  95 %     within " << std::abs(all[all.size() * 95 / 100].Value) << "\n";
    for (const auto& [name, d] : {std::pair{"  lowest   ", lowest}, {"  highest  ", highest}}) {
        std::cout << name << d.Value << " at ";
        Show(d.Place) << "\n";
    }
    // In a wrong pose, or with a table, many points still lie near the model. So all that was scanned counts.
    const std::size_t most = inspection.Cloud.GetPointCount() * 95 / 100;
    if (most >= all.size() || std::abs(all[most].Value) > size / 200.0)
        std::cout << "That is a poor fit. Cut off what isn't the part, or turn the scan roughly into its place.\n";
}

// The colour map makes points without a deviation grey.
void Paint(PointCloud& cloud, double range) {
    for (auto&& value : CloudRange(cloud, Component::WriteUntypedColor()))
        value = Graphics::Colormap::BlueWhiteRed(0.5 + 0.5 * value.GetValueFloat() / range);
    cloud.Convert().SetType(GCloud::RgbColor, 0.0f, 0.0f, nullptr, false);
}

}  // namespace

int main(int argc, char** argv) try {
    std::vector<std::string> files(argv + 1, argv + argc);
    if (files.empty()) {
        files = {"panel_scan.pts", "panel.stl", "panel_inspected.pts"};
        std::cout << "A sample: " << files[0] << " and " << files[1] << "\n";
        WriteCloud(Samples::ScanOfPanel(), files[0]);
        WriteMesh(Samples::Panel(), files[1]);
    } else if (files.size() != 3) {
        std::cerr << Usage << "\n";
        return 2;
    }
    RequireOutput(files[2], CloudsWritten, "cloud");
    PointCloud scan = ReadCloud(files[0]);
    if (scan.GetPointCount() < 10) throw std::runtime_error("too few points for a registration");
    scan.Convert().SetType(GCloud::NoValue, 0.0f, 0.0f, nullptr, true);  // its own colours make way
    Mesh model = ReadMesh(files[1]);

    Inspection inspection = Inspect(scan, model);
    const double size = model.ComputeMaxDimension();
    const Deviation& large = inspection.Deviations[inspection.Deviations.size() * 999 / 1000];  // but no stray
    const double range = std::max(std::abs(large.Value), 1e-5 * size);
    Paint(inspection.Cloud, range);
    WriteCloud(inspection.Cloud, files[2]);
    TellFigures(inspection, model.ComputeBoundingBox());
    if (AreWallsThin(inspection, model))
        std::cout << "Some walls are hardly thicker than the deviations there, which may be larger than they look:\n"
                     "a point beyond the middle of a wall is measured from its other side\n";
    std::cout << "From blue at " << -range << " to red at " << range << ": " << files[2] << "\n";
    return 0;
} catch (const std::exception& error) {
    return TellFailure("inspect_part", error);
}

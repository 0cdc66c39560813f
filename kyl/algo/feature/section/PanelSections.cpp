// Cuts the two panels of a joint by a plane. The quick way joins the points near the plane into a polyline. The default
// one meshes a slab around the plane and pulls that mesh into the middle of the noise, which gives a smoother section.
#include <algorithm>
#include <array>
#include <optional>

#include "kyl/algo/feature/section/CaseRun_internal.h"
#include "kyl/algo/polish/RemeshWithCloudInterpolated.h"
#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/algo/section/CloudPlaneSection.h"
#include "kyl/algo/section/MeshPlaneSection.h"
#include "kyl/algo/toolbox/mesh/SuggestedParameters.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/measured/MF_Contour.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/GBBox.h"

namespace kyl::Data::Feature {

using namespace QZMM;
using Algo::Section::CloudPlaneSection;
using Algo::Section::MeshPlaneSection;

namespace {

enum : int { Master = 0, Gauge = 1 };
using Panels = std::array<PointCloud, 2>;
using Sections = std::array<Multiline, 2>;

constexpr const char* Names[] = {"master", "gauge"};
constexpr unsigned FewestVertices = 5;  // of a section

double ThicknessOf(const InputParameter& params) {
    return params.GetDoubleValue(QZ_COMPUTATION_STRATEGY_FG_TOTAL_THICKNESS_FOR_ACTUAL_SECTION);
}

std::optional<Sections> OnlySections(const InputParameter& params, const std::vector<Multiline>& master,
                                     const std::vector<Multiline>& gauge, const char* cutName) {
    if (master.size() != 1 || gauge.size() != 1) return std::nullopt;
    DumpOf(params).Multiline("masterSection", master[0]);
    DumpOf(params).Multiline("gaugeSection", gauge[0]);
    LogStep(params, "Successfully sectioned Master and Gauge {}", cutName);
    return Sections{master[0], gauge[0]};
}

// At an end the points have neighbours on one side only, and noise draws the last ones aside, or even back. That would
// pass for a bend.
void CutHookAtEnd(std::vector<GPointDouble>& line) {
    constexpr double Aside = 0.9, Back = 0.0;  // cosines of turns: of the last one, and of those before
    constexpr std::size_t Longest = 4;         // vertices
    for (std::size_t length = Longest; length > 0; --length) {  // a hook goes whole, also when it bends itself
        if (line.size() < FewestVertices + length) continue;
        const GPointDouble* const corner = &line.back() - length;
        const double cosine = Dot((corner[1] - corner[0]).Normalized(), (corner[0] - corner[-1]).Normalized());
        if (cosine < (length == 1 ? Aside : Back)) {
            line.resize(line.size() - length);
            return;
        }
    }
}

// A slab gives many vertices at each place, and the line through them zigzags. A spline would take that for its length,
// and its ends would curl. So vertices that follow closely are replaced by their mean.
Multiline Averaged(const Multiline& line) {
    constexpr double Reach = 0.25;  // wider than the noise; with more, the spline would round off tight bends
    std::vector<GPointDouble> means;
    for (unsigned first = 0, end = 0; first < line.GetPointCount(); first = end) {
        GVector3 sum;
        for (end = first + 1; end < line.GetPointCount() && (line[end] - line[first]).Length() < Reach; ++end)
            sum += line[end] - line[first];
        means.push_back(line[first] + sum / double(end - first));
    }
    if (means.size() < FewestVertices) return line;
    for (int end = 0; end < 2; ++end) {
        CutHookAtEnd(means);
        std::ranges::reverse(means);
    }
    return Multiline(means);
}

std::optional<Sections> SectionClouds(const InputParameter& params, Panels& panels, const GPointDouble& point,
                                      const GVector3& normal) {
    LogStep(params, "Section Master and Gauge Clouds");
    std::array<std::vector<Multiline>, 2> lines;
    std::array<bool, 2> isMissed;
    for (int side : {Gauge, Master}) {
        const auto [cut, code] = CloudPlaneSection::Compute({.Cloud = panels[side],
                                                             .Normal = normal,
                                                             .PointOnTheFirstPlane = point,
                                                             .NumberOfParallelPlanes = 1,
                                                             .MinPointsInExtractedLine = FewestVertices,
                                                             .PlaneThickness = ThicknessOf(params),
                                                             .EnableNoiseReduction = true});
        for (const Multiline& line : cut.Multilines) lines[side].push_back(Averaged(line));
        isMissed[side] = code == CloudPlaneSection::ExitCode::NoLine;
    }
    if (auto sections = OnlySections(params, lines[Master], lines[Gauge], "Clouds")) return sections;

    for (int side : {Master, Gauge}) {
        if (!lines[side].empty()) LogStep(params, "There are {} {} sections", lines[side].size(), Names[side]);
        for (const Multiline& line : lines[side])
            DumpOf(params).Multiline(side == Master ? "Which_Master_Section" : "Which_Gauge_Section", line);
        if (isMissed[side]) LogError(params, "No {} section could be computed", Names[side]);
    }
    LogError(params, "Invalid Clouds section results");
    return std::nullopt;
}

// The whole panel if the slab holds next to nothing.
PointCloud SelectSlab(const InputParameter& params, const PointCloud& panel, const GPointDouble& point,
                      const GVector3& normal) {
    const GVector3 half = normal.Normalized() * HalfSlabThickness(params);
    const GPointDouble from = point - half, to = point + half;
    const GPointDouble low = panel.Convert().GetLowerPoint(), high = panel.Convert().GetUpperPoint();
    const double radius = std::max((point - low).Length(), (point - high).Length()) + (high - low).Length();
    PointCloud slab;
    panel.Convert().AddPointsInOutFeature(GFeatureType::Circle, &from, &to, nullptr, radius, 0.0, 0.0, false,
                                          &slab.Convert(), nullptr, nullptr);
    return slab.GetPointCount() > 3 ? slab : panel;
}

// A smoothed mesh that has lost much of the part is made again, from all points as they are.
Mesh GenerateMeshFromCloudPart(const InputParameter& params, const PointCloud& part, double meanDistance,
                               double smoothing) {
    using Algo::Reconstruction::Mesh3D;
    constexpr double LeastCoverage = 0.8;     // of the diagonal of the part, by that of its mesh
    constexpr double SpacingShare = 0.77777;  // below the mean distance, so that hardly a point is left out
    Mesh3D::Input input{.CloudOfPoints = part,
                        .SizeTriHole = -1.0,
                        .StopFillingIfIntersection = true,
                        .MinimumTriangleNumber = 6,
                        .NoiseOption = Mesh3D::ENoiseOption::Keep};
    if (smoothing > 0.0) input.MiniAverageDist = SpacingShare * meanDistance, input.SmoothingDistanceFactor = smoothing;
    for (;;) {
        const auto [output, code] = Mesh3D::Compute(input);
        if (code == Mesh3D::ExitCode::Success && !output.Mesh.IsEmpty() &&
            output.Mesh.ComputeBoundingBox().GetDiagonalLength() >=
                LeastCoverage * part.ComputeBoundingBox().GetDiagonalLength())
            return output.Mesh;

        DumpOf(params).Cloud("StrangeResultOnCloud_" + std::to_string(input.MiniAverageDist), part);
        LogError(params, "Mesh generation from the part of cloud failed...");
        if (!(input.MiniAverageDist > 0.0)) return output.Mesh;
        LogError(params, "Try to generate other it with 0 deviation.");
        input.MiniAverageDist = input.SmoothingDistanceFactor = 0.0;
    }
}

// Empty on failure.
Mesh MeshAroundPlane(const InputParameter& params, const PointCloud& panel, const GPointDouble& point,
                     const GVector3& normal, double smoothing) {
    using Algo::MeshToolbox::ComputeSuggestedParameters;
    using Algo::Polish::RemeshWithCloudInterpolated;
    constexpr double DefaultDeviation = 0.007;  // millimetres: less than the noise of such scans
    const PointCloud slab = SelectSlab(params, panel, point, normal);
    const double spacing = ComputeSuggestedParameters(slab).MeanDistance;
    const double least = smoothing > 0.0 ? std::min(spacing, ComputeSuggestedParameters(panel).MeanDistance) : spacing;
    Mesh mesh = GenerateMeshFromCloudPart(params, slab, least, smoothing);
    if (smoothing < 0.0) return mesh;

    RemeshWithCloudInterpolated::InOut inOut{mesh};
    const auto code =
        RemeshWithCloudInterpolated::Compute({.Cloud = slab,
                                              .DeviationError = smoothing > 0.0 ? smoothing : DefaultDeviation,
                                              .MinimalTriangleSize = 1.5 * spacing,
                                              .MaximalNumberOfTriangle = 10'000'000},
                                             inOut);
    return code == RemeshWithCloudInterpolated::ExitCode::Success ? mesh : Mesh();
}

std::optional<Sections> SectionMeshes(const InputParameter& params, const Panels& panels, const GPointDouble& point,
                                      const GVector3& normal, double smoothing) {
    LogStep(params, "Mesh smoothing factor: {}", smoothing);
    LogStep(params, "Converting Master and Gauge Clouds to Meshes");
    const std::array<Mesh, 2> meshes{MeshAroundPlane(params, panels[Master], point, normal, smoothing),
                                     MeshAroundPlane(params, panels[Gauge], point, normal, smoothing)};
    if (meshes[Master].IsEmpty() || meshes[Gauge].IsEmpty()) {
        LogError(params, "No meshes to section");
        return std::nullopt;
    }
    DumpOf(params).Mesh("masterMeshToSection", meshes[Master]);
    DumpOf(params).Mesh("gaugeMeshToSection", meshes[Gauge]);

    LogStep(params, "Section Master and Gauge Mesh");
    std::array<std::vector<Multiline>, 2> lines;
    std::array<bool, 2> isMissed;
    for (int side : {Master, Gauge}) {
        const auto [cut, code] = MeshPlaneSection::Compute({.Mesh = meshes[side],
                                                            .Normal = normal,
                                                            .PointOnTheFirstPlane = point,
                                                            .NumberOfParallelPlanes = 1,
                                                            .MinPointsInExtractedLine = FewestVertices,
                                                            .Mode = Algo::Section::ChainingMode::Longest});
        lines[side] = cut.Multilines, isMissed[side] = code == MeshPlaneSection::ExitCode::NoSection;
    }
    if (auto sections = OnlySections(params, lines[Master], lines[Gauge], "Mesh")) return sections;

    for (int side : {Master, Gauge}) {
        for (const Multiline& line : lines[side])
            DumpOf(params).Multiline(side == Master ? "which-masterSection" : "which-gaugeSection", line);
        if (isMissed[side]) LogError(params, "No {} section could be computed...", Names[side]);
    }
    LogError(params, "Invalid Mesh section results");
    return std::nullopt;
}

// Where passes of the scanner overlap, a mesh through all points is crumpled by their noise. Its section is then longer
// than the way it goes, and a spline along it loses the bends.
bool IsCrumpled(const Multiline& section) {
    constexpr double Detour = 1.05;  // noise alone makes a section longer by less
    return section.GetLength() > Detour * Averaged(section).GetLength();
}

std::optional<Sections> SectionMeshesWithoutCrumples(const InputParameter& params, const Panels& panels,
                                                     const GPointDouble& point, const GVector3& normal) {
    constexpr double NoiseSmoothing = 0.02;  // millimetres, as usual for the noise of such scans
    const double smoothing = MaxDeviationOf(params);
    auto sections = SectionMeshes(params, panels, point, normal, smoothing);
    if (smoothing != 0.0 || !sections || std::ranges::none_of(*sections, IsCrumpled)) return sections;
    LogStep(params, "The sections are crumpled by noise: smoothing the meshes");
    const auto smoothed = SectionMeshes(params, panels, point, normal, NoiseSmoothing);
    return smoothed ? smoothed : sections;
}

}  // namespace

double QZMM::HalfSlabThickness(const InputParameter& params) {
    constexpr double Least = 2.0;  // the rims of the mesh must stay clear of the plane
    return std::max(Least, ThicknessOf(params));
}

int MF_Contour::SectionMasterAndGaugeClouds(const InputParameter& params, PointCloud& masterCloud,
                                            PointCloud& gaugeCloud, const GPointDouble& point, const GVector3& normal,
                                            Multiline& masterSection, Multiline& gaugeSection) {
    Panels panels{masterCloud, gaugeCloud};
    const std::optional<Sections> sections = params.GetBooleanValue(QZ_COMPUTATION_STRATEGY_FG_COMPUTE_ACTUAL_ON_MESH)
                                                 ? SectionMeshesWithoutCrumples(params, panels, point, normal)
                                                 : SectionClouds(params, panels, point, normal);
    if (!sections) ThrowCannot(params, "section master and gauge clouds");
    masterSection = (*sections)[Master], gaugeSection = (*sections)[Gauge];
    return 0;
}

}  // namespace kyl::Data::Feature

// Each triangle tops a prism that stands on the level plane. The prisms of triangles that face down count negatively,
// so under a solid they take away what isn't inside it (the divergence theorem).
#include "kyl/algo/analysis/VolumeFromElevation.h"

#include <cmath>
#include <functional>
#include <limits>

#include "kyl/algo/analysis/Prism_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Analysis {

using Details::SidedVolume;
using ExitCode = VolumeFromElevation::ExitCode;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

struct Top {
    double Area;  // of the shadow; negative when the triangle faces down
    std::array<double, 3> Heights;
};

// With heights from where the elevations count.
std::vector<Top> TopsOf(const Mesh& mesh, const GVector3& direction) {
    // Decided before normalising, which may leave z a rounding short of 1.
    const bool isAlongZ = direction.x == 0.0 && direction.y == 0.0 && direction.z > 0.0;
    const GVector3 up = isAlongZ ? GVector3::ZDir : direction.Normalized();
    const GPointDouble origin = isAlongZ ? GPointDouble() : mesh.GetTriangle(0).Corner(0);
    std::vector<Top> tops;
    tops.reserve(mesh.GetTriangleCount());
    double lowest = std::numeric_limits<double>::max();
    for (const Triangle* const t : mesh.GetTriangles()) {
        const auto heightOf = [&](int corner) { return Dot(t->Corner(corner) - origin, up); };
        tops.push_back({0.5 * Dot(t->GetNormal(0), up), {heightOf(0), heightOf(1), heightOf(2)}});
        lowest = std::min(lowest, std::ranges::min(tops.back().Heights));
    }
    if (!isAlongZ)
        for (Top& top : tops)
            for (double& height : top.Heights) height -= lowest;
    return tops;
}

SidedVolume VolumeAround(double level, const std::vector<Top>& tops) {
    const auto addPrisms = [level](const auto& chunk, SidedVolume sum) {
        for (const auto& [area, h] : chunk)
            sum = sum + Details::VolumeOfPrism(area, {h[0] - level, h[1] - level, h[2] - level});
        return sum;
    };
    return TBBHelper::ParallelDeterministicReduce(TBBHelper::MakeBlockedRange(tops, 8192), SidedVolume(), addPrisms,
                                                  std::plus<>());
}

Result<VolumeFromElevation::Output, ExitCode> Run(const VolumeFromElevation::Input& iParam) {
    DebugTool::Dump().Mesh("VolumeFromElevation_Mesh", iParam.Mesh);
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Elevations.empty()) return {{}, ExitCode::NoElevation};
    if (!iParam.Direction.Normalized().IsValid()) return {{}, ExitCode::NullDirection};

    General::ThermProgress progress(iParam.ProgressBar, double(iParam.Elevations.size() + 1));
    // Files may have triangles turned over, which would count against the others.
    const Mesh oriented = Data::Surface::GPolyhedron2::OrientedAlike(iParam.Mesh.Convert());
    const std::vector<Top> tops = TopsOf(oriented, iParam.Direction);
    progress.Progress(1.0, ProgressMode::Increment);
    VolumeFromElevation::Output output;
    for (const double level : iParam.Elevations) {
        const SidedVolume volume = VolumeAround(level, tops);
        if (!std::isfinite(volume.Below + volume.Above)) return {{}, ExitCode::UnexpectedError};
        output.Volumes.emplace_back(std::abs(volume.Below), std::abs(volume.Above));
        progress.Progress(1.0, ProgressMode::Increment);
    }
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<VolumeFromElevation::Output, ExitCode> VolumeFromElevation::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Direction, iParam.Elevations);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Analysis

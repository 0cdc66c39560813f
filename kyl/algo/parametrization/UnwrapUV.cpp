// Each mesh is taken apart into sound pieces, and each piece gets a UVUnwrapper.
#include "kyl/algo/parametrization/UnwrapUV.h"

#include <algorithm>
#include <optional>

#include "kyl/algo/parametrization/Log_internal.h"
#include "kyl/algo/parametrization/Manifoldize.h"
#include "kyl/algo/parametrization/UVUnwrapper.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/foundation/Dump.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/MemoryFailures_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Parametrization {

using namespace Details;
using namespace Multithread;

namespace {

std::optional<std::vector<Mesh>> ChartsOf(const Mesh& mesh, General::ThermProgress& flattened) {
    // Turning triangles over and unwrapping both change the mesh they work on, so the caller's
    // mesh is cloned first.
    Mesh copy = mesh.Clone();
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(copy.Convert());  // files may have triangles turned over
    std::vector<Mesh> all;
    for (Mesh& piece : Manifoldize(copy)) {
        flattened.Progress(0, ProgressMode::Increment);  // ends the work when a stop is requested
        const std::optional<std::vector<Mesh>> charts = UVUnwrapper(piece).Unwrap(&flattened);
        if (!charts) {
            Say(Verbosity::Error, "UnwrapUV: unwrapper failed.");
            // This is an optional without a value, which means failure. A mesh that just yields no
            // charts returns an empty list instead, and that counts as success.
            return {};
        }
        all.insert(all.end(), charts->begin(), charts->end());
    }
    return all;
}

}  // namespace

bool UnwrapUV(Mesh& mesh, std::vector<Mesh>& charts, Thermometer* thermometer) {
    return UnwrapUV(Collection::Span<Mesh>(&mesh, 1), charts, thermometer);
}

bool UnwrapUV(const Collection::Span<Mesh>& meshes, std::vector<Mesh>& charts, Thermometer* thermometer) {
    if (meshes.empty()) return false;
    Say(Verbosity::Progress, "UnwrapUV: processing {} meshes.", meshes.size());
    Thermometer share(0.3f, thermometer);
    double triangleCount = 0.0;
    for (const Mesh& mesh : meshes) triangleCount += mesh.GetTriangleCount();
    General::ThermProgress flattened(&share, triangleCount);

    const StepsInMemory steps;
    // Each task writes to the slot of its own mesh, so no lock is needed, and the charts are
    // joined in the order of the meshes, whichever is finished first.
    std::vector<std::optional<std::vector<Mesh>>> results(meshes.size());
    const std::size_t grain = DebugTool::Dump().IsActivated() ? meshes.size() : 1;  // dumps need a single thread
    TBBHelper::ParallelForEach(Indices(0, meshes.size(), grain),
                               [&](std::size_t i) { results[i] = ChartsOf(meshes[i], flattened); });
    steps.ThrowIfOneFailed();
    // All results are checked before the first chart is appended, so a failure leaves the caller's
    // list as it was. The loop below also relies on it when it dereferences the results.
    if (!std::ranges::all_of(results, [](const auto& result) { return result.has_value(); })) {
        Say(Verbosity::Error, "UnwrapUV: fail.\n");
        return false;
    }
    for (const auto& result : results) charts.insert(charts.end(), result->begin(), result->end());
    return true;
}

bool UnwrapUV(const Collection::Span<Mesh>& meshes, std::vector<std::pair<Mesh, unsigned>>& charts,
              Thermometer* thermometer) {
    // Collected in a list of its own, so that the numbers don't depend on what the caller's list
    // already holds: two new charts behind one old entry get 0 and 1, at positions 1 and 2.
    std::vector<Mesh> plain;
    if (!UnwrapUV(meshes, plain, thermometer)) return false;
    for (unsigned i = 0; i < plain.size(); ++i) charts.emplace_back(plain[i], i);
    return true;
}

}  // namespace kyl::Algo::Parametrization

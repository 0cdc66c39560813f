// Operations of GPolyhedron as the library itself calls them: what isn't usual stands by name. For their meaning see
// GPolyhedron.h.
#pragma once

#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface {

struct SamplingPlan {
    int Options = 0;            // of GPolyhedron::SampleOption
    unsigned MaximumCount = 0;  // 0: any
    General::Thermometer* Progress = nullptr;
};
inline void AddSamples(const GPolyhedron& mesh, double step, Cloud::GCloud& cloud, const SamplingPlan& plan = {}) {
    mesh.Sample(step, cloud, plan.Options, plan.MaximumCount, plan.Progress);
}

// Both give a GPolyhedron::ManifoldResult.
enum class ManifoldMethod { Usual, Old };
inline short CheckManifold(GPolyhedron& mesh, ManifoldMethod method = ManifoldMethod::Usual) {
    return mesh.ManifoldCheck(/*checkOnly=*/true, nullptr, nullptr, method == ManifoldMethod::Old);
}
inline short RepairManifold(GPolyhedron& mesh, ManifoldMethod method = ManifoldMethod::Usual, int* repairs = nullptr) {
    return mesh.ManifoldCheck(/*checkOnly=*/false, repairs, nullptr, method == ManifoldMethod::Old);
}

// See GPolyhedron::SeparateSharpEdges.
inline std::unique_ptr<GPolyhedron> CutAtSharpEdges(const GPolyhedron& mesh, double angle, double maximumLength) {
    return mesh.SeparateSharpEdges(angle, maximumLength, nullptr, nullptr, 0);
}

}  // namespace kyl::Data::Surface

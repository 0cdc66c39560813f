// A flood fill with a stack. Each triangle is compared with the seed, not with the neighbour that led to it: so one
// test settles it, and the region can't creep around a gentle bend.
#include "kyl/algo/selection/SelectTrianglesByAngle.h"

#include "kyl/algo/selection/NormalCone_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Selection {

using ExitCode = SelectTrianglesByAngle::ExitCode;

namespace {

Result<SelectTrianglesByAngle::Output, ExitCode> Run(const SelectTrianglesByAngle::Input& iParam) {
    const Mesh& mesh = iParam.Mesh;
    DebugTool::Dump().Mesh("SelectTrianglesByAngle_Mesh", mesh);
    if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.SeedIndex >= mesh.GetTriangleCount()) return {{}, ExitCode::InvalidSeedIndex};
    if (!(iParam.MaxAngle >= 0.0)) return {{}, ExitCode::NegativeAngle};

    const Triangle& seed = mesh.GetTriangle(iParam.SeedIndex);
    const Details::NormalCone cone(seed.GetNormal(1), iParam.MaxAngle);
    std::vector<unsigned> selected{iParam.SeedIndex};
    std::vector<bool> isTested(mesh.GetTriangleCount());
    isTested[iParam.SeedIndex] = true;
    for (std::vector<const Triangle*> stack{&seed}; !stack.empty();) {
        const Triangle& from = *stack.back();
        stack.pop_back();
        for (const Triangle* const t : from.Neighbor) {
            if (!t || isTested[t->TableIndex]) continue;
            isTested[t->TableIndex] = true;
            if (!cone.Holds(t->GetNormal(1))) continue;
            stack.push_back(t);
            selected.push_back(t->TableIndex);
        }
    }
    return {{std::move(selected)}, ExitCode::Success};
}

}  // namespace

Result<SelectTrianglesByAngle::Output, ExitCode> SelectTrianglesByAngle::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.SeedIndex, iParam.MaxAngle);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Selection

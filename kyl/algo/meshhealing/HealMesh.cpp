// Healing asks first what of the mesh has an inside (Solids.cpp). All that has becomes one outer surface, by how often
// the solids wind around each place (data/surface/boolean/OuterSurface.cpp): so a wall goes if it has solid on both
// sides, and nothing else decides. The other sheets are joined at their borders and cut where they cross (Sheets.cpp);
// all of them stay that lie outside.
#include "kyl/algo/meshhealing/HealMesh.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "kyl/algo/meshhealing/Caps_internal.h"
#include "kyl/algo/meshhealing/FaceOutwards_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/MendFolds_internal.h"
#include "kyl/algo/meshhealing/Sheets_internal.h"
#include "kyl/algo/meshhealing/Solids_internal.h"
#include "kyl/data/surface/boolean/OuterSurface_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/query/Pieces_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Experimental {

using Data::Surface::Details::FindPieces;
using Data::Surface::Details::Piece;

namespace {

HealMesh::Output FindOuterSurface(const Mesh& solids, double tolerance, Thermometer* progress) {
    using namespace Data::Surface::Details;
    OuterSurface outside = OuterSurfaceOf(solids.Convert(), tolerance, progress);
    if (outside.Meshes.empty()) return {solids, 1};
    Mesh united(std::move(outside.Meshes[0]));
    if (outside.IsCut)  // in the tips of very sharp gaps
        Details::MendFolds(united, progress, nullptr, {&solids.Convert()});
    return {united, outside.HasCrossings};
}

// The same for solids with caps, which the former mesh doesn't have. Without these they are open, and hide nothing:
// what the union has swallowed comes back, unless it touches what is left, or lies in a closed solid.
HealMesh::Output FindOuterSurfaceWithoutCaps(const Mesh& solids, const Mesh& former, double tolerance,
                                             Thermometer* progress) {
    ProgressStages stages(progress, {2, 1});
    HealMesh::Output healed = FindOuterSurface(solids, tolerance, stages.Next());
    Mesh swallowed = Details::FindSwallowed(solids, healed.Mesh, tolerance);
    Details::RemoveCaps(healed.Mesh, former.Convert(), tolerance);
    if (!swallowed.IsEmpty()) swallowed = Details::WithoutHidden(swallowed, healed.Mesh, tolerance);
    if (swallowed.IsEmpty()) return healed;
    const HealMesh::Output within = FindOuterSurfaceWithoutCaps(swallowed, former, tolerance, stages.Next());
    healed.Mesh.AddMesh(within.Mesh, false, nullptr);
    healed.FailedPartCount = std::max(healed.FailedPartCount, within.FailedPartCount);
    return healed;
}

std::optional<HealMesh::Output> Heal(const Mesh& mesh, double tolerance, Thermometer* progress) {
    Thermometer asking(0.2, progress);
    General::ThermProgress steps(&asking, 9.0);  // telling solids and sheets apart takes what is left
    const auto advance = [&] { steps.Progress(1.0, ProgressMode::Increment); };
    // A piece tells by itself how it faces, and what of it is there for both sides. Once it is welded, it may have
    // edges and faces in common with others.
    using Data::Surface::GPolyhedron2::OrientedAlike;
    const Mesh single = Details::WithOneSide(OrientedAlike(mesh.Convert()), tolerance);
    advance();
    const Mesh oriented = OrientedAlike(single.Convert());  // what is left of two sides may face either way
    Mesh outwards = oriented;
    if (std::ranges::all_of(FindPieces(oriented), &Piece::IsClosed)) {  // else one may have a cavity
        outwards = oriented.Clone();
        if (Details::TurnOutwards(outwards, tolerance, &asking)) outwards = oriented;
    }
    advance();
    const double area = outwards.ComputeSurface();
    Mesh welded = Details::Welded(outwards, tolerance, Details::Weld::Pieces, area, progress);
    welded = Details::Welded(welded, 10.0 * tolerance, Details::Weld::Seams, area, progress);
    if (welded.IsEmpty()) return {};
    advance();
    auto [solids, sheets, haveCaps, wereInsideOut] = Details::TellApart(welded, tolerance, &asking);
    asking.ProgressUntilMaxi();

    ProgressStages stages(progress, {solids.IsEmpty() ? 0.0 : 1.0, sheets.IsEmpty() ? 0.0 : 1.0});
    HealMesh::Output healed;
    Thermometer* const uniting = stages.Next();
    if (!solids.IsEmpty()) {
        healed = haveCaps ? FindOuterSurfaceWithoutCaps(solids, welded, tolerance, uniting)
                          : FindOuterSurface(solids, tolerance, uniting);
        const bool didAllAgree = &oriented.Convert() == &mesh.Convert();  // else it is a copy, with some turned over
        if (wereInsideOut && didAllAgree)
            healed.Mesh.FlipTriangleRotation(/*normalsToo=*/true, /*scanningDirectionsToo=*/false);
        if (!sheets.IsEmpty()) sheets = Details::WithoutHidden(sheets, healed.Mesh, tolerance);
    }
    if (sheets.IsEmpty()) return healed;
    const auto all = Details::JoinAndCut(sheets, healed.Mesh, tolerance, stages.Next());
    if (!all) return {};
    return HealMesh::Output{all->Mesh, healed.FailedPartCount + all->FailedPartCount};
}

Result<HealMesh::Output, HealMesh::ExitCode> Run(const HealMesh::Input& iParam) {
    if (iParam.Mesh->IsEmpty()) return {{}, HealMesh::ExitCode::EmptyMesh};
    if (!Details::IsLength(iParam.Tolerance)) return {{}, HealMesh::ExitCode::Error};
    std::optional<HealMesh::Output> healed = Heal(*iParam.Mesh, iParam.Tolerance, iParam.ProgressBar);
    ThrowIfStopped(iParam.ProgressBar);
    if (!healed || healed->Mesh.IsEmpty()) return {{}, HealMesh::ExitCode::Error};  // all were below the tolerance
    healed->Mesh.UpdateNormals();
    return {std::move(*healed), HealMesh::ExitCode::Success};
}

}  // namespace

Result<HealMesh::Output, HealMesh::ExitCode> HealMesh::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Experimental

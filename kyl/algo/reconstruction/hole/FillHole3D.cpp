// Greedy ear clipping in space, an advancing front without new vertices. The priority of a corner is
// 1 / (its angle + the dihedral angles between its ear and the two triangles around), the highest first.
// Each ear is a triangle, and its third side takes the place of two edges of the border.
//
// The ears wait in the order of their priorities, which a cut only changes next to it. Whether another vertex is in the
// way takes a search, or a walk around the hole, and is only asked of the best one.
#include "kyl/algo/reconstruction/hole/FillHole3D.h"

#include <cassert>
#include <memory>
#include <set>
#include <vector>

#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"
#include "kyl/algo/reconstruction/hole/HoleEars_internal.h"
#include "kyl/algo/reconstruction/hole/HolePatch_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using namespace Details;
using ExitCode = FillHole::ExitCode;

namespace {

constexpr std::size_t LargestFlatPatch = 40;  // triangles; a larger one gets vertices of its own

class Filling {
public:
    Filling(const FillHole3DExt::Input& input, const FillHole3DExt::InOut& inOut)
        : m_Input(input),
          m_Border(*inOut.Hole->GetContour()),
          m_Patch(*inOut.Mesh, m_Border, inOut.TriangleSearch,
                  {.StopIfIntersection = input.StopIfIntersection, .Tension = input.Tension},
                  input.StopIfCovering  ? NearTriangles::Covering::Refused
                  : input.StopIfFolding ? NearTriangles::Covering::RefusedBesideHole
                                        : NearTriangles::Covering::Allowed),
          m_Ears(m_Border),
          m_Front(FindFrontOfHole(m_Border)),
          m_Priorities(m_Border.Count, 0.0) {
        if (input.MaxTriLength) m_SquareMaximum = *input.MaxTriLength * *input.MaxTriLength;
        if (m_Border.Count >= RemainingCorners::FewestForSearch) m_Corners = std::make_unique<RemainingCorners>(m_Ears);
    }

    ExitCode Run() {
        ExitCode code = CutEars();
        if (code == ExitCode::Success) code = CloseLastTriangle();
        return code == ExitCode::Success ? Finish() : code;
    }

private:
    using Queue = std::set<std::pair<double, std::uint32_t>>;  // of ears, by their priorities taken negative
    enum class Hindrance { None, InSpace, FromFront };         // how other vertices may be in the way of an ear

    ExitCode CutEars() {
        Thermometer cutting(m_Input.Tension > 0.0 ? 0.4 : 0.8, m_Input.ProgressBar);
        General::ThermProgress steps(m_Input.ProgressBar ? &cutting : nullptr, double(m_Border.Count));
        for (std::uint32_t ear = 0; ear < m_Border.Count; ++ear) Enqueue(ear);
        bool isAnyRefused = false;
        for (std::uint32_t start = 0; m_Border.Count > 3;) {
            std::optional<std::uint32_t> ear = SelectBestEar(m_Acceptable, start, Hindrance::InSpace);
            if (!ear) ear = SelectBestEar(m_Blunt, start, m_Front ? Hindrance::FromFront : Hindrance::InSpace);
            if (!ear) ear = SelectBestEar(m_Possible, start, Hindrance::None);
            if (!ear) return isAnyRefused ? ExitCode::IntersectionDetected : ExitCode::FillingFailed;
            if (!m_Patch.AddSingleTriangle(m_Ears.Cell(*ear), false)) {
                isAnyRefused = true;
                Dequeue(*ear);  // until the border changes beside it
                continue;
            }
            const std::uint32_t corner = m_Ears.Next(*ear);
            Dequeue(corner);
            for (const std::uint32_t changed : m_Ears.Cut(*ear)) Enqueue(changed);
            if (m_Corners) m_Corners->Remove(corner);
            start = m_Ears.Next(*ear);
            steps.Progress(1.0, ProgressMode::Increment);  // a stop ends the work here, where border and mesh agree
        }
        return ExitCode::Success;
    }

    void Dequeue(std::uint32_t ear) {
        for (Queue* const queue : {&m_Acceptable, &m_Blunt, &m_Possible}) queue->erase({-m_Priorities[ear], ear});
    }

    void Enqueue(std::uint32_t ear) {
        Dequeue(ear);
        KylContTriExtCell& cell = m_Ears.Cell(ear);
        const auto side = cell.BorderVertex->Position - cell.Next->Next->BorderVertex->Position;
        if (m_SquareMaximum && !(side.SquareLength() <= *m_SquareMaximum)) return;
        double priority = 0.0;
        const bool isAcceptable = CornerPriority(cell, &priority);
        if (!(priority > 0.0)) return;
        m_Priorities[ear] = priority;
        if (isAcceptable) m_Acceptable.emplace(-priority, ear);
        if (!m_Input.ForceFilling) return;
        if (m_Front || (!isAcceptable && !IsEarFolded(cell))) m_Blunt.emplace(-priority, ear);
        m_Possible.emplace(-priority, ear);
    }

    bool IsHindered(const KylContTriExtCell& cell, Hindrance hindrance, const KylContTriExtCell** blocker) const {
        if (hindrance == Hindrance::FromFront) return IsEarAstray(cell, *m_Front, blocker, m_Corners.get());
        return hindrance == Hindrance::InSpace && IsEarBlocked(cell, m_Input.WallThickness, blocker, m_Corners.get());
    }

    // Of equals, the first from the start on.
    std::optional<std::uint32_t> SelectBestEar(Queue& queue, std::uint32_t start, Hindrance hindrance) {
        while (!queue.empty()) {
            auto best = queue.lower_bound({queue.begin()->first, start});
            if (best == queue.end() || best->first != queue.begin()->first) best = queue.begin();
            const std::uint32_t ear = best->second;
            const KylContTriExtCell* blocker = nullptr;
            if (m_Patch.IsLinked(m_Ears.Cell(ear))) {
                Dequeue(ear);
            } else if (IsHindered(m_Ears.Cell(ear), hindrance, &blocker)) {
                queue.erase(best);
                m_Ears.WaitFor(ear, blocker);
            } else {
                return ear;
            }
        }
        return {};
    }

    ExitCode CloseLastTriangle() {
        assert(m_Border.Count == 3);
        KylContTriExtCell& head = *m_Border.First;
        if (m_Patch.IsLinked(head)) return ExitCode::FillingFailed;
        if (!m_Input.ForceFilling && !RespectsMaxLength(head, m_SquareMaximum)) return ExitCode::FillingFailed;
        const Data::Primitive::Triangle* const beyond = head.Next->BorderTriangle;
        if (beyond && beyond == head.Next->Next->BorderTriangle) return ExitCode::FillingFailed;
        if (!m_Patch.AddSingleTriangle(head, true)) return ExitCode::IntersectionDetected;
        m_Border.Delete();
        return ExitCode::Success;
    }

    ExitCode Finish() {
        const bool isLarge = m_Patch.GetTriangleCount() > LargestFlatPatch;
        // Along a noisy border, steep slivers look like folds. Opening those would tangle a patch that is sound.
        const bool mayBeFolded = isLarge && !(m_Front && m_Patch.Faces(*m_Front));
        if (mayBeFolded && !m_Patch.Refine(0.2, m_Input.ProgressBar)) return ExitCode::FillingFailed;
        m_Patch.Complete(isLarge ? 0.4 : 0.6, m_Input.ProgressBar);
        return ExitCode::Success;
    }

    const FillHole3DExt::Input& m_Input;
    KylContTriExtList& m_Border;
    HolePatch m_Patch;
    HoleEars m_Ears;
    const std::optional<Math::Algebra::GVector3> m_Front;  // of a roughly level hole
    std::unique_ptr<RemainingCorners> m_Corners;           // of a long one
    std::optional<double> m_SquareMaximum;
    std::vector<double> m_Priorities;  // with which the ears are queued
    Queue m_Acceptable;
    // Only when filling is forced, and no acceptable ear is left. m_Blunt holds the ears that are too wide but don't
    // fold back, as most on a smooth border; they go before m_Possible, which holds all, also sharp ones that reach
    // across the border. Whether an ear folds back is judged from the front in a level hole, since the triangles around
    // it may stand upright; else by those triangles.
    Queue m_Blunt, m_Possible;
};

ExitCode Run(const FillHole3DExt::Input& iParam, const FillHole3DExt::InOut& ioParam) {
    DebugTool::Dump().Mesh("FillHole3DExt_MeshBefore", *ioParam.Mesh);
    if (const auto code = SettleWithoutTriangles(*ioParam.Mesh, *ioParam.Hole, iParam.MaxTriLength)) return *code;
    return Filling(iParam, ioParam).Run();
}

}  // namespace

ExitCode FillHole3DExt::Compute(const Input& iParam, const InOut& ioParam) {
    KYL_TRACE(iParam.WallThickness, iParam.MaxTriLength, iParam.ForceFilling, iParam.StopIfIntersection, iParam.Tension,
              iParam.ProgressBar, ioParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam);
}

ExitCode FillHole3D::Compute(const Input& iParam, const InOut& ioParam) {
    FillHole3DExt::Input input;
    input.MaxTriLength = iParam.MaxTriLength;
    input.ForceFilling = iParam.ForceFilling;
    input.StopIfIntersection = iParam.StopIfIntersection;
    input.Tension = iParam.Tension;
    input.ProgressBar = iParam.ProgressBar;
    return FillHole3DExt::Compute(input, {ioParam.Mesh, ioParam.Hole, nullptr});
}

}  // namespace kyl::Algo::Reconstruction

// The constraints are sorted into four groups. The lines of each are projected onto the mesh and cut into it, and the
// pieces on their wrong side are dropped. For lines that are fitted, the new vertices are then lifted onto the lines
// themselves. All of it happens near the origin, where the absolute accuracy is far above the rounding.
#include "kyl/algo/reconstruction/constraint/ConstrainMesh.h"

#include <array>
#include <cmath>

#include "kyl/algo/reconstruction/constraint/ConstrainMesh_internal.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using namespace Constraining;
using ExitCode = ConstrainMesh::ExitCode;

GVector3 Constraining::ContourDirection(ConstraintMode mode, const ConstrainMesh::Input& input, const Multiline& line) {
    if (mode != ConstraintMode::Fit && !input.CutAlongDirection) return GVector3::ZDir;
    if (input.Direction) return *input.Direction;
    GVector3 normal;
    GPointDouble centre;
    line.GetAverageNormal(normal, centre);
    return normal;
}

void Constraining::DumpDirection(const char* name, const GPointDouble& from, const GVector3& direction) {
    if (DebugTool::Dump().IsActivated())
        DebugTool::Dump().Feature(name, Data::Feature::FLine(from, from + 0.1 * direction));
}

namespace {

struct Groups {
    ConstraintsGroup Breaklines{{}, ContourType::Breakline, ConstraintMode::Fit};
    ConstraintsGroup Boundary{{}, ContourType::Boundary, ConstraintMode::Cut};
    ConstraintsGroup CutExclusions{{}, ContourType::Exclusion, ConstraintMode::Cut};
    ConstraintsGroup FittedExclusions{{}, ContourType::Exclusion, ConstraintMode::Fit};

    std::array<ConstraintsGroup*, 4> InOrder() { return {&Breaklines, &Boundary, &CutExclusions, &FittedExclusions}; }

    ExitCode Add(const ConstrainMesh::Constraint& constraint, const GVector3& offset) {
        const auto& [line, mode, type] = constraint;
        if (line.IsEmpty()) return ExitCode::InvalidConstraint;
        if (type == ContourType::Boundary && !Boundary.Lines.empty()) return ExitCode::SeveralBoundaries;

        const bool isContour = line.IsClosed() && (mode == ConstraintMode::Cut || mode == ConstraintMode::Fit);
        ConstraintsGroup* group = &Breaklines;
        if (type == ContourType::Exclusion && isContour) {
            group = mode == ConstraintMode::Cut ? &CutExclusions : &FittedExclusions;
        } else if (type == ContourType::Boundary && isContour) {
            group = &Boundary;
            group->Mode = mode;
        } else if (type != ContourType::Breakline) {
            return ExitCode::InvalidConstraint;
        }
        group->Lines.push_back({line.Clone()});
        group->Lines.back().Line.Translate(offset);
        return ExitCode::Success;
    }
};

// Whole numbers, so that the way there and back costs next to no precision.
GVector3 OffsetToOrigin(const Mesh& mesh) {
    const GPointDouble centroid = mesh.ComputeCentroid();
    const auto whole = [](double x) { return std::isfinite(x) ? -std::floor(x) : 0.0; };
    return {whole(centroid.x), whole(centroid.y), whole(centroid.z)};
}

// The stages swap their results into the mesh and never rebind the handle: so all who share it get it back in place.
class WorkingFrame {
public:
    WorkingFrame(Mesh& mesh, const GVector3& offset) : m_Mesh(mesh), m_Offset(offset) { mesh.Translate(offset); }
    ~WorkingFrame() {
        try {
            m_Mesh.Translate(-m_Offset);
            DebugTool::Dump().Mesh("ConstrainMesh_FinalMesh", m_Mesh);
        } catch (...) {
            HandleException();
        }
    }
    WorkingFrame(const WorkingFrame&) = delete;
    WorkingFrame& operator=(const WorkingFrame&) = delete;

private:
    Mesh& m_Mesh;
    GVector3 m_Offset;
};

std::optional<Lines> ApplyConstraintsGroup(Mesh& mesh, ConstraintsGroup& group, const ConstraintsGroup& breaklines,
                                           const ConstrainMesh::Input& input, Thermometer* gauge) {
    const bool fits = group.Mode == ConstraintMode::Fit;
    ProgressStages progress(gauge, {1.0, fits ? 1.0 : 0.0});
    std::optional<Lines> projected = ApplyConstraints(mesh, group, input, progress.Next());
    if (!projected || !fits) return projected;
    if (!FitGroupLines(mesh, group, input, &group == &breaklines ? nullptr : &breaklines, progress.Next())) return {};
    return projected;
}

Result<ConstrainMesh::Output, ExitCode> Run(const ConstrainMesh::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("ConstrainMesh_InputMesh", mesh);
    if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Constraints.empty()) return {{}, ExitCode::NoConstraint};
    if (iParam.Direction && !iParam.Direction->IsValid()) return {{}, ExitCode::InvalidDirection};

    const GVector3 offset = OffsetToOrigin(mesh);
    Groups groups;
    for (const ConstrainMesh::Constraint& constraint : iParam.Constraints)
        if (const ExitCode code = groups.Add(constraint, offset); code != ExitCode::Success) return {{}, code};

    const WorkingFrame frame(mesh, offset);
    DebugTool::Dump().Mesh("ConstrainMesh_OffsetMesh", mesh);
    Lines all;
    for (ConstraintsGroup* const group : groups.InOrder()) {
        if (group->Lines.empty()) continue;
        Thermometer progress(double(group->Lines.size()) / double(iParam.Constraints.size()), iParam.ProgressBar);
        const std::optional<Lines> projected =
            ApplyConstraintsGroup(mesh, *group, groups.Breaklines, iParam, &progress);
        if (!projected) return {{}, ExitCode::ConstraintApplicationFailed};
        all.insert(all.end(), projected->begin(), projected->end());
    }
    for (Multiline& line : all) line.Translate(-offset);
    return {{std::move(all)}, ExitCode::Success};
}

}  // namespace

Result<ConstrainMesh::Output, ExitCode> ConstrainMesh::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Reconstruction

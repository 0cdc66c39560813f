// The constraints are sorted into four groups. The lines of each are projected onto the mesh and cut into it, and the
// pieces on their wrong side are dropped. For lines that are fitted, the new vertices are then lifted onto the lines
// themselves. All of it happens near the origin, where the absolute accuracy is far above the rounding, and on a mesh
// that is large against it.
#include "kyl/algo/reconstruction/constraint/ConstrainMesh.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kyl/algo/reconstruction/constraint/ConstrainMesh_internal.h"
#include "kyl/algo/reconstruction/constraint/Seams_internal.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/EdgeCounts_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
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

// From the caller's coordinates to those of the work. Whole numbers and a power of two, so that the way there and back
// costs next to no precision.
class WorkingPlace {
public:
    explicit WorkingPlace(const Mesh& mesh) : m_Enlargement(Data::Surface::Details::EnlargementOf(mesh.Convert())) {
        const GPointDouble centroid = mesh.ComputeCentroid() * m_Enlargement;
        const auto whole = [](double x) { return std::isfinite(x) ? -std::floor(x) : 0.0; };
        m_Offset = {whole(centroid.x), whole(centroid.y), whole(centroid.z)};
    }
    template <class Shape>
    void Enter(Shape& shape) const {
        if (m_Enlargement != 1.0) shape.Transform(Math::Utility::EnlargedBy(m_Enlargement));
        shape.Translate(m_Offset);
    }
    template <class Shape>
    void Leave(Shape& shape) const {
        shape.Translate(-m_Offset);
        if (m_Enlargement != 1.0) shape.Transform(Math::Utility::EnlargedBy(1.0 / m_Enlargement));
    }

private:
    double m_Enlargement;
    GVector3 m_Offset;
};

struct Groups {
    ConstraintsGroup Breaklines{{}, ContourType::Breakline, ConstraintMode::Fit};
    ConstraintsGroup Boundary{{}, ContourType::Boundary, ConstraintMode::Cut};
    ConstraintsGroup CutExclusions{{}, ContourType::Exclusion, ConstraintMode::Cut};
    ConstraintsGroup FittedExclusions{{}, ContourType::Exclusion, ConstraintMode::Fit};

    bool HaveFittedLines() const {
        return !Breaklines.Lines.empty() || !FittedExclusions.Lines.empty() ||
               (!Boundary.Lines.empty() && Boundary.Mode == ConstraintMode::Fit);
    }
    std::array<ConstraintsGroup*, 4> InOrder() { return {&Breaklines, &Boundary, &CutExclusions, &FittedExclusions}; }

    ExitCode Add(const ConstrainMesh::Constraint& constraint, const WorkingPlace& place) {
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
        place.Enter(group->Lines.back().Line);
        return ExitCode::Success;
    }
};

// The stages swap their results into the mesh and never rebind the handle: so all who share it get it back in place.
class WorkingFrame {
public:
    WorkingFrame(Mesh& mesh, const WorkingPlace& place) : m_Mesh(mesh), m_Place(place) { place.Enter(mesh); }
    ~WorkingFrame() {
        try {
            m_Place.Leave(m_Mesh);
            DebugTool::Dump().Mesh("ConstrainMesh_FinalMesh", m_Mesh);
        } catch (...) {
            HandleException();
        }
    }
    WorkingFrame(const WorkingFrame&) = delete;
    WorkingFrame& operator=(const WorkingFrame&) = delete;

private:
    Mesh& m_Mesh;
    const WorkingPlace& m_Place;
};

void Restore(Mesh& mesh, Mesh& backup) { GPolyhedron::Swap(mesh.Convert(), backup.Convert()); }

// Where a mesh came with doubled edges, a cut through them rightly makes more.
bool HasGotDoubledEdges(const Mesh& mesh, const Mesh& before) {
    using Data::Surface::EdgeCounts;
    return EdgeCounts(mesh.Convert()).Doubled > 0 && EdgeCounts(before.Convert()).Doubled == 0;
}

GBBox BoxAround(const Triangle& t) {
    GBBox box(t.Corner(0), t.Corner(0));
    box.Update(t.Corner(1));
    box.Update(t.Corner(2));
    return box;
}

// Whether one can go from the first triangle to the second without leaving a place.
bool AreNeighbours(Triangle* first, const Triangle* second, const GBBox& place) {
    const auto isThere = [&](const Triangle& from, int edge) {
        return BoxAround(*from.Neighbor[edge]).Intersects(place, false);
    };
    return std::ranges::count(Data::Surface::FloodTriangles(first, isThere), second) > 0;
}

// Where two scans run through each other, or rough ground is folded, a line rightly moves these crossings. So in a mesh
// that came with some, only triangles count that now cross others beside them on the surface, in a place without any.
bool HasGotCrossings(const Mesh& mesh, const Mesh& before, Thermometer* progress) {
    StopGauge onlyForStop(progress);
    Collection::TableSimpleOf<Triangle> crossing, formerly;
    if (Data::Surface::Details::IsSurelyClear(mesh.Convert(), &onlyForStop) ||
        !mesh.Convert().HasSelfIntersection(&crossing, &onlyForStop))
        return false;
    if (!before.Convert().HasSelfIntersection(&formerly, &onlyForStop)) return true;
    std::vector<bool> crosses(mesh.GetTriangleCount());
    for (const Triangle* const t : crossing) crosses[t->TableIndex] = true;
    std::vector<std::uint32_t> crossed;
    for (const Triangle* const t : formerly) crossed.push_back(t->TableIndex);
    const Data::Surface::Details::BoxTree former(crossed,
                                                 [&](std::uint32_t i) { return BoxAround(before.GetTriangle(i)); });
    const Data::Surface::Details::HarmJudge judge(before.Convert(), 0.0);
    return std::ranges::any_of(judge.FindTwistedPairs(mesh.Convert(), &onlyForStop), [&](const auto& pair) {
        if (!crosses[pair.first] || !crosses[pair.second]) return false;
        const auto& triangles = mesh.Convert().Triangles;
        Triangle *const first = triangles[pair.first], *const second = triangles[pair.second];
        const GBBox place = BoxAround(*first) + BoxAround(*second);
        return !former.MeetsAny(place) && AreNeighbours(first, second, place);
    });
}

std::optional<Lines> ApplyConstraintsGroup(Mesh& mesh, ConstraintsGroup& group, const ConstraintsGroup& breaklines,
                                           const ConstrainMesh::Input& input, Thermometer* gauge) {
    const bool fits = group.Mode == ConstraintMode::Fit;
    ProgressStages progress(gauge, {1.0, fits ? 1.0 : 0.0});
    std::optional<Lines> projected = ApplyConstraints(mesh, group, input, progress.Next());
    if (!projected || !fits) return projected;
    if (!FitGroupLines(mesh, group, input, &group == &breaklines ? nullptr : &breaklines, progress.Next())) return {};
    return projected;
}

std::optional<Lines> ApplyGroups(Mesh& mesh, Groups& groups, const WorkingPlace& place,
                                 const ConstrainMesh::Input& input) {
    const WorkingFrame frame(mesh, place);
    DebugTool::Dump().Mesh("ConstrainMesh_OffsetMesh", mesh);
    CloseSeams(mesh, input.ProgressBar);
    Lines all;
    for (ConstraintsGroup* const group : groups.InOrder()) {
        if (group->Lines.empty()) continue;
        Thermometer progress(double(group->Lines.size()) / double(input.Constraints.size()), input.ProgressBar);
        const std::optional<Lines> projected = ApplyConstraintsGroup(mesh, *group, groups.Breaklines, input, &progress);
        if (!projected) return {};
        all.insert(all.end(), projected->begin(), projected->end());
    }
    for (Multiline& line : all) place.Leave(line);
    return all;
}

Result<ConstrainMesh::Output, ExitCode> Run(const ConstrainMesh::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("ConstrainMesh_InputMesh", mesh);
    if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Constraints.empty()) return {{}, ExitCode::NoConstraint};
    if (iParam.Direction && !iParam.Direction->IsValid()) return {{}, ExitCode::InvalidDirection};

    const WorkingPlace place(mesh);
    Groups groups;
    for (const ConstrainMesh::Constraint& constraint : iParam.Constraints)
        if (const ExitCode code = groups.Add(constraint, place); code != ExitCode::Success) return {{}, code};

    Mesh before = mesh.Clone();
    std::optional<Lines> projected = ApplyGroups(mesh, groups, place, iParam);
    const bool isSound = projected && !HasGotDoubledEdges(mesh, before) &&
                         !(groups.HaveFittedLines() && HasGotCrossings(mesh, before, iParam.ProgressBar));
    if (!isSound || projected->empty()) Restore(mesh, before);
    if (!isSound) return {{}, ExitCode::ConstraintApplicationFailed};
    return {{std::move(*projected)}, ExitCode::Success};
}

}  // namespace

Result<ConstrainMesh::Output, ExitCode> ConstrainMesh::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Reconstruction

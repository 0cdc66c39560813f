// There is one engine, which unites; a mesh that faces inwards stands for the complement of its solid. By De Morgan's
// laws the intersection is then the complement of the union of the complements, and A less B that of A's complement
// united with B.
#include "kyl/algo/boolean/MeshBoolean.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/MendFolds_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/MeshTables.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::Boolean {

using Data::Surface::Details::FindFoldedPairs;
using ExitCode = MeshBooleanExitCode;
using MeshHealing::Details::MendFolds;

namespace {

enum class Taken { AsSolid, AsComplement };

struct Operation {
    const char* Name;
    Taken A, B;
    int Mode = GPolyhedron::BooleanBoth;
};

void TurnOver(GPolyhedron& mesh) {
    mesh.Invert(GPolyhedron::InvertTriangleNormals | GPolyhedron::InvertVertexNormals |
                GPolyhedron::InvertScanningDirections);
}

// A flat mesh has none, as of a plate that was too thin for a file. To which side it faces is chance.
bool HasVolume(const Mesh& mesh) {
    constexpr double LeastThickness = 10.0 * std::numeric_limits<double>::epsilon();  // of the largest coordinate
    const GBBox box = mesh.ComputeBoundingBox();
    const double largest = std::max(GVector3(box.GetLowerPt()).MaxAbs(), GVector3(box.GetUpperPt()).MaxAbs());
    return std::abs(mesh.ComputeVolume()) > LeastThickness * largest * mesh.ComputeSurface();
}

// A mesh as it must face: itself, or else a copy that is turned over.
class Operand {
public:
    Operand(const Mesh& mesh, Taken taken) : m_Given(mesh.Convert()), m_Taken(taken), m_HasVolume(HasVolume(mesh)) {
        const double volume = mesh.ComputeVolume();
        if (taken == Taken::AsSolid ? volume < 0.0 : volume > 0.0) TurnOver(m_Turned.emplace(m_Given));
    }
    const GPolyhedron& Get() const { return m_Turned ? *m_Turned : m_Given; }
    bool IsFlat() const { return !m_HasVolume; }
    bool IsFit() const { return m_HasVolume || m_Taken == Taken::AsSolid; }
    bool IsTurned() const { return m_Turned.has_value() && m_HasVolume; }

private:
    const GPolyhedron& m_Given;
    std::optional<GPolyhedron> m_Turned;
    Taken m_Taken;
    bool m_HasVolume;
};

// Nothing when the engine refuses.
std::optional<std::vector<Mesh>> Combine(const Mesh& meshA, const Mesh& meshB, const Operation& operation,
                                         Thermometer* progress) {
    const Operand a(meshA, operation.A), b(meshB, operation.B);
    if (!a.IsFit() || !b.IsFit()) return {};
    // Both sides of a flat mesh lie in one place, where the cut would lose some triangles.
    if (operation.Mode == GPolyhedron::BooleanOnlyFirst && a.IsFlat()) return {};
    const auto table = GPolyhedron::BooleanOperation_Private(a.Get(), b.Get(), progress, operation.Mode);
    ThrowIfStopped(progress);
    if (!table) return {};
    if (a.IsTurned())
        for (GPolyhedron* const mesh : *table) TurnOver(*mesh);
    std::vector<Mesh> meshes = Data::Surface::MoveToMeshVector(*table);
    if (operation.Mode == GPolyhedron::BooleanOnlyFirst) return meshes;
    // In the tips of very sharp gaps, the surface may lie on itself. Thin sheets with more folds than can go stay
    // whole.
    StopGauge onlyForStop(progress);
    std::vector<double> areas;
    for (const Mesh& mesh : meshes) areas.push_back(mesh.ComputeSurface());
    const Mesh largest = meshes[std::ranges::max_element(areas) - areas.begin()];
    for (Mesh& mesh : meshes) {
        Mesh mended = mesh;
        if (MendFolds(mended, &onlyForStop, &largest.Convert(), {&a.Get(), &b.Get()}) &&
            FindFoldedPairs(mended.Convert()).empty())
            mesh = mended;
    }
    return meshes;
}

MeshBooleanResult Run(const MeshBooleanInput& iParam, const Operation& operation) {
    DebugTool::Dump().Mesh(std::string(operation.Name) + "_MeshA", iParam.MeshA);
    DebugTool::Dump().Mesh(std::string(operation.Name) + "_MeshB", iParam.MeshB);
    if (iParam.MeshA.IsEmpty()) return {{}, ExitCode::MeshAEmpty};
    if (iParam.MeshB.IsEmpty()) return {{}, ExitCode::MeshBEmpty};
    if (!iParam.MeshA.IsClosed()) return {{}, ExitCode::MeshANotClosed};
    if (!iParam.MeshB.IsClosed()) return {{}, ExitCode::MeshBNotClosed};

    Thermometer whole(1.0, ThermoShare::OfRest, iParam.ProgressBar);
    ProgressStages progress(&whole, {1, 7});
    progress.Next();
    StopGauge onlyForStop(iParam.ProgressBar);
    using Data::Surface::GPolyhedron2::OrientedAlike;  // files may have triangles turned over
    const Mesh a = OrientedAlike(iParam.MeshA.Convert()), b = OrientedAlike(iParam.MeshB.Convert());
    std::optional<std::vector<Mesh>> meshes = Combine(a, b, operation, progress.Next());
    whole.ProgressUntilMaxi();
    ThrowIfStopped(iParam.ProgressBar);
    if (!meshes) return {{}, ExitCode::BooleanFailed};
    return {{std::move(*meshes)}, ExitCode::Success};
}

}  // namespace

MeshBooleanResult MeshUnion::Compute(const MeshBooleanInput& iParam) {
    KYL_TRACE(iParam.MeshA, iParam.MeshB);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam, Operation{"MeshUnion", Taken::AsSolid, Taken::AsSolid});
}

MeshBooleanResult MeshIntersect::Compute(const MeshBooleanInput& iParam) {
    KYL_TRACE(iParam.MeshA, iParam.MeshB);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam,
                        Operation{"MeshIntersect", Taken::AsComplement, Taken::AsComplement});
}

MeshBooleanResult MeshSubtract::Compute(const MeshBooleanInput& iParam) {
    KYL_TRACE(iParam.MeshA, iParam.MeshB);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam,
                        Operation{"MeshSubtract", Taken::AsComplement, Taken::AsSolid});
}

MeshBooleanResult MeshCutIn::Compute(const MeshBooleanInput& iParam) {
    KYL_TRACE(iParam.MeshA, iParam.MeshB);
    return RunAlgorithm(
        ExitCode::ExceptionCaught, Run, iParam,
        Operation{"MeshCutIn", Taken::AsComplement, Taken::AsComplement, GPolyhedron::BooleanOnlyFirst});
}

MeshBooleanResult MeshCutOut::Compute(const MeshBooleanInput& iParam) {
    KYL_TRACE(iParam.MeshA, iParam.MeshB);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam,
                        Operation{"MeshCutOut", Taken::AsSolid, Taken::AsSolid, GPolyhedron::BooleanOnlyFirst});
}

}  // namespace kyl::Algo::Boolean

// The rings of the slices are meshed as a small cloud of their own, in which each point knows that it is seen from the
// axis. That coarse mesh tells the lining from the rest, and is then pulled onto the scan.
#include "kyl/algo/extraction/tunnel/legacy/TunnelExtract.h"

#include <algorithm>
#include <cmath>

#include "kyl/algo/extraction/tunnel/legacy/iS3_Normals.h"
#include "kyl/algo/extraction/tunnel/legacy/SelPrcTunnelExtractFinalCloud.h"
#include "kyl/algo/polish/RemeshWithCloudInterpolated.h"
#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/algo/reconstruction/cloud/Mesh3D.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/platform/MemoryFailures_internal.h"

namespace kyl::Algo::TunnelExtractor_V1 {
namespace {

using Data::Conversion::DontTakeOwnership;
using Extraction::TunnelExtractorInternal::MeshingStrategy;

// Null when there is no surface.
std::unique_ptr<GPolyhedron> MeshRings(const PointCloud& rings, Thermometer* progress) {
    using Reconstruction::Mesh3D;
    auto [output, exitCode] = Mesh3D::Compute({.CloudOfPoints = rings,
                                               .HoleOption = Mesh3D::EHoleOption::FillInsideHoles,
                                               .UseOldVersionOfSurfaceExtraction = true,
                                               .MinimumTriangleNumber = 6,
                                               .ForceRecalculationOfCloudNormals = true,
                                               .ProgressBar = progress,
                                               .NoiseOption = Mesh3D::ENoiseOption::Keep});
    // Asked before the exit code is read, so that a stop ends in the E_Escape handler of
    // GCloud::TunnelExtract as Stopped. Otherwise a stopped meshing could pass for a missing
    // surface, which becomes NoWall and then Failed.
    ThrowIfStopped(progress);
    if (exitCode != Mesh3D::ExitCode::Success) return nullptr;
    auto mesh = std::make_unique<GPolyhedron>(std::move(output.Mesh.Convert()));
    // A negative signed volume shows that the triangles face the axis. Both kinds of normals and
    // the scanning directions are inverted in one call, so that they go on agreeing with each
    // other.
    if (mesh->GetVolume(nullptr, false) < 0.0) {
        mesh->Invert(GPolyhedron::InvertTriangleNormals | GPolyhedron::InvertVertexNormals |
                     GPolyhedron::InvertScanningDirections);
    }
    return mesh;
}

// Works in place through a handle that only borrows the mesh, so the caller's unique_ptr stays the
// owner. The passes are an upper limit on the iterations.
void Reorganize(GPolyhedron& mesh, unsigned passes, Thermometer* progress) {
    Mesh handle(&mesh, DontTakeOwnership());
    using Reorganizer = Polish::ReorganizeAlgo<decltype(handle.GetTriangles())>;
    Reorganizer::Compute({.MaxIteration = passes, .Thermo = progress}, {handle.GetTriangles()});
    mesh.OptimStruct(GPolyhedron::Operation::Delete, GPolyhedron::WaitMode::Wait);
}

// Null on failure.
std::unique_ptr<GPolyhedron> FinalMesh(std::unique_ptr<GPolyhedron> coarse, MeshingStrategy strategy, GCloud& scan,
                                       double step, double error, Thermometer* progress) {
    const PointCloud cloud(&scan, DontTakeOwnership());
    // The coarse mesh is used up whichever case is taken: it is returned as it is, replaced by
    // what RemeshRefine returns, or remeshed in place and then moved out.
    switch (strategy) {
        case MeshingStrategy::CoarseMesh:
            return coarse;
        case MeshingStrategy::RefinedMesh:
            return coarse->RemeshRefine(10.0 * step, GPolyhedron::RemeshRefineFreeBorderPolicy::Fixed, true, &cloud,
                                        progress, error);
        case MeshingStrategy::InterpolatedMesh: {
            using Remesher = Polish::RemeshWithCloudInterpolated;
            Mesh handle(coarse.get(), DontTakeOwnership());
            Remesher::InOut inOut{handle};
            // The smallest triangle is a fifth of the step unless the error is large. With a step
            // of 0.25 and an error of 0.004 it is max(0.05, 0.02) = 0.05; with an error of 0.02 it
            // is 0.1.
            const Remesher::ExitCode exitCode = Remesher::Compute({.Cloud = cloud,
                                                                   .DeviationError = error,
                                                                   .MinimalTriangleSize = std::max(step / 5, 5 * error),
                                                                   .DistanceWrongPoint = step,
                                                                   .MoveFreeBorders = true,
                                                                   .ReorganizeOnSharpEdges = true,
                                                                   .ProgressBar = progress},
                                                                  inOut);
            return exitCode == Remesher::ExitCode::Success ? std::move(coarse) : nullptr;
        }
    }
    // Reached by a value outside the enumeration, such as MeshingStrategy(7). The coarse mesh and
    // the split have been computed by then, so a wrong strategy costs nearly a whole run before it
    // ends as Failed.
    return nullptr;
}

void MakeIfNull(std::unique_ptr<GCloud>& cloud) {
    if (!cloud) cloud = std::make_unique<GCloud>();
}

struct Request {
    double Step;
    unsigned ReorganisationPasses;
    int Options;
    MeshingStrategy Strategy;
    bool WantsSplit;
};

// A split makes both clouds even if the caller wants one, and without a split both stay null.
// GCloud::TunnelExtract relies on this: it requests the split when it has a place for either
// cloud, and then dereferences the pointers without a test.
struct Extracted {
    std::unique_ptr<GPolyhedron> Lining;  // null on failure
    std::unique_ptr<GCloud> LiningPoints, OtherPoints;
};

Extracted Extract(GCloud& scan, const Multiline& axis, const Request& request, Thermometer* gauge) {
    const bool byVoxels = request.Options & GCloud::TunnelOption::SplitByVoxels;
    const double splitWeight = !request.WantsSplit ? 0.0 : byVoxels ? 6500.0 : 135.0;
    const double meshingWeight = request.Strategy == MeshingStrategy::RefinedMesh        ? 185.0
                                 : request.Strategy == MeshingStrategy::InterpolatedMesh ? 720.0
                                                                                         : 0.0;
    // The weights count relative to their sum. One pass, a split by voxels and InterpolatedMesh
    // give 300 + 5 + 6500 + 720 = 7525, so the split runs from about 4% to 90% of the gauge.
    ProgressStages progress(gauge, {300.0, 5.0 * request.ReorganisationPasses, splitWeight, meshingWeight});

    ExtractTunnel tunnel(scan, axis, request.Step, request.Options & GCloud::TunnelOption::ChainSelection);
    std::unique_ptr<GPolyhedron> coarse;
    unsigned vertexCount = 0;
    // Without a mesh the value is NoCuttingPosition or NoWall, not an error. Returning on the null
    // mesh keeps these negative codes out of the split distance and the final meshing.
    const double error = tunnel.computeExternalMesh(coarse, vertexCount, progress.Next());
    if (!coarse) return {};

    // The stage is taken even when there are no passes, since each call of Next moves on by one
    // weight. Leaving it out would run the split under the weight of the reorganisation.
    Thermometer* stage = progress.Next();
    if (request.ReorganisationPasses > 0) Reorganize(*coarse, request.ReorganisationPasses, stage);

    Extracted result;
    stage = progress.Next();
    if (request.WantsSplit) {
        const Partition::Octree3D::VoxBaseMulti& octree = *scan.GetOctree(true);
        // The root's side is halved once per level: 64 m at depth 10 gives 64 / 1024 = 0.0625 m.
        // An error of 0.08 m would replace that, as the rings themselves are then farther off than
        // a leaf is wide.
        const double distance = std::max(std::ldexp(octree.rootSide, -octree.depth), error);
        auto &lining = result.LiningPoints, &others = result.OtherPoints;
        const int failure = byVoxels
                                ? tunnel.computeExternalClouds(*coarse, distance, vertexCount, lining, others, stage)
                                : tunnel.separateInitialCloudWithCoarseMesh(*coarse, distance, lining, others, stage);
        if (failure) return {};
    }
    // Has to follow the split, because it uses up the coarse mesh that the split measures against.
    // The clouds therefore depend on the coarse mesh under every strategy, not on the refined one.
    result.Lining = FinalMesh(std::move(coarse), request.Strategy, scan, request.Step, error, progress.Next());
    return result;
}

}  // namespace

ExtractTunnel::ExtractTunnel(GCloud& cloud, const Multiline& neutralAxis, double step, bool chainSelection)
    : TunnelSlicer(cloud, neutralAxis, ExtractSliceParameters(step, chainSelection)) {}

// Goes from positions on the axis to slices, from these to one cloud of rings, and from that to
// the surface. The mesh is assigned last, so each early return leaves it alone; the vertex count
// is overwritten in any case.
double ExtractTunnel::computeExternalMesh(std::unique_ptr<GPolyhedron>& mesh, unsigned& meanVertexCount,
                                          Thermometer* progress) {
    meanVertexCount = 0;
    std::vector<GPointDouble> positions;
    computeListOfCuttingPositions(positions, progress);
    if (positions.empty()) return NoCuttingPosition;

    ProgressStages stages(progress, {0.7, 0.05, 0.25});
    std::vector<ExtractSlice> slices;
    const double error = computeAllExteriorSlices(positions, slices, stages.Next());

    // The rings enter the cloud in this order. From here on the index of a slice need not match
    // that of its cutting position.
    std::ranges::stable_sort(slices, {}, &ExtractSlice::getPosition);

    PointCloud rings;
    double vertexCount = 0.0, ringCount = 0.0;
    General::ThermProgress steps(stages.Next(), double(slices.size()));
    for (ExtractSlice& slice : slices) {
        steps.Progress(1.0, ProgressMode::Increment);
        // Such a slice adds no ring and doesn't count in the mean. The gauge has already moved on,
        // so it still reaches the full number of slices.
        if (!slice.getComputedLine()) continue;
        if (m_SliceParameters.MeshWithScanDirections) {
            slice.getCloudFromComputedLine(rings.Convert());
        } else {
            slice.getCloudFromExteriorPoints(rings.Convert());
        }
        vertexCount += double(slice.getComputedLine()->GetPointCount());
        ++ringCount;
    }
    // Also guards the division below: when no slice has a line, the cloud is empty and ringCount
    // is 0.
    if (rings.IsEmpty()) return NoWall;
    // Adding a half before the cut rounds to the nearest: rings of 40, 41 and 41 points give 122 /
    // 3 + 0.5 = 41.17, so 41.
    meanVertexCount = unsigned(vertexCount / ringCount + 0.5);

    std::unique_ptr<GPolyhedron> surface = MeshRings(rings, stages.Next());
    if (!surface) return NoWall;
    mesh = std::move(surface);
    return error;
}

int ExtractTunnel::separateInitialCloudWithCoarseMesh(GPolyhedron& mesh, double distance,
                                                      std::unique_ptr<GCloud>& lining, std::unique_ptr<GCloud>& others,
                                                      Thermometer* progress) {
    MakeIfNull(lining);
    MakeIfNull(others);
    const Mesh handle(&mesh, DontTakeOwnership());
    return m_Cloud.SeparatePointWithMesh(handle, distance, lining.get(), others.get(), progress) ? 0 : -1;
}

int ExtractTunnel::computeExternalClouds(GPolyhedron& mesh, double distance, unsigned meanVertexCount,
                                         std::unique_ptr<GCloud>& lining, std::unique_ptr<GCloud>& others,
                                         Thermometer* progress) {
    MakeIfNull(lining);
    MakeIfNull(others);
    using Partition::Octree3D::VoxBaseMulti;
    VoxBaseMulti* const octree = m_Cloud.GetOctree(true);
    if (!octree || !mesh.AddVertexExtraData(General::GetFactoryTypeId<iS3_Normals>(), nullptr)) return -1;
    // Both passes must be finished before the walk, which reads what they leave in the octree.
    // Neither is given the gauge, so a stop requested meanwhile takes effect only later.
    octree->NormalCompute(VoxBaseMulti::NormalMode::WholeLeaf);
    octree->ComputeRepresentativePoints(/*useCentroid=*/true, /*targetSide=*/0.0, /*stop=*/nullptr);

    SelPrcTunnelExtractFinalCloud procedure(mesh, distance, meanVertexCount, *octree, m_Cloud.GetNumber(), progress);
    const int selected = m_Cloud.ApplySelectionProcedure(procedure, lining.get(), others.get(), nullptr,
                                                         GCloud::AutoCompactOption::Both);
    return selected == GCloud::SelectedPoints::Failure ? -1 : 0;
}

}  // namespace kyl::Algo::TunnelExtractor_V1

namespace kyl::Data::Cloud {

short GCloud::TunnelExtract(const GMultiLine& neutralAxis, double step, unsigned reorganisationPasses, int options,
                            Algo::Extraction::TunnelExtractorInternal::MeshingStrategy strategy, GCloud* lining,
                            GCloud* others, GPolyhedron& mesh, Thermometer* progress) {
    using namespace Algo::TunnelExtractor_V1;
    // The negated comparison refuses NaN as well, since NaN > 0.0 is false.
    if (!(step > 0.0)) return TunnelResult::InvalidStep;
    try {
        const StepsInMemory steps;
        const Multiline axis(const_cast<GMultiLine*>(&neutralAxis), Conversion::DontTakeOwnership());
        const Extracted result =
            Extract(*this, axis, {step, reorganisationPasses, options, strategy, lining || others}, progress);
        // The order of the checks decides the result. A stop or a failed allocation can also leave
        // the lining null, so both are asked about before that is read as Failed.
        ThrowIfStopped(progress);
        steps.ThrowIfOneFailed();
        if (!result.Lining) return TunnelResult::Failed;
        // The outputs are first touched here, after the last check, so a run that fails earlier
        // leaves them as they were. The const of the result doesn't reach through its unique_ptrs;
        // what the caller's objects held before is freed with it.
        if (lining) Swap(*lining, *result.LiningPoints);
        if (others) Swap(*others, *result.OtherPoints);
        GPolyhedron::Swap(mesh, *result.Lining);
        return TunnelResult::Done;
    } catch (const Exception::E_Escape&) {
        return TunnelResult::Stopped;
    } catch (...) {
        HandleException();
        return TunnelResult::Exception;
    }
}

}  // namespace kyl::Data::Cloud

// A vertex moves along the sum of its triangles' normals, weighted by their areas. On a border that sum is one-sided,
// so there the sums of the vertices around are mixed in.
#include "kyl/algo/deformation/MeshOffset.h"

#include <unordered_map>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

using ExitCode = MeshOffset::ExitCode;

namespace {

constexpr float NoValue = 1e37f;  // and above

struct Way {
    GVector3 NormalSum, Direction;
    int Borders = 0;  // free edges that start at the vertex
};

// By the vertices' indices. mixesAtPinches: also where several borders meet.
std::vector<Way> FindWays(const GPolyhedron& mesh, bool mixesAtPinches) {
    std::vector<Way> ways(mesh.Vertices.size());
    const auto at = [&ways](const Triangle* t, int corner) -> Way& { return ways.at(t->Vertex[corner]->TableIndex); };
    for (const Triangle* const t : mesh.Triangles) {
        const GVector3 normal = t->GetNormal(0);
        for (int k = 0; k < 3; ++k) {
            at(t, k).NormalSum += normal;
            at(t, k).Borders += !t->Neighbor[k];
        }
    }
    const auto isMixed = [&](const Way& way) { return way.Borders == 1 || (mixesAtPinches && way.Borders > 1); };
    for (Way& way : ways) way.Direction = way.NormalSum * (isMixed(way) ? -2.0 : 1.0);
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k)
            if (isMixed(at(t, k))) at(t, k).Direction += at(t, 0).NormalSum + at(t, 1).NormalSum + at(t, 2).NormalSum;
    for (Way& way : ways) way.Direction.Normalize();
    return ways;
}

bool MoveWithoutTurning(GPolyhedron& mesh, const std::vector<Way>& ways, double offset,
                        General::Thermometer* progress) {
    std::unordered_map<const MeshVertex*, GVector3> moves;  // indices change as vertices go
    for (const MeshVertex* const v : mesh.Vertices) moves[v] = ways[v->TableIndex].Direction * offset;
    mesh.UpdateTriUsing();
    const auto destination = [&moves](const MeshVertex& v) { return v.Position + moves[&v]; };
    return GPolyhedron::RemoveInvertedTriangles(mesh, destination, false, progress) == 0;
}

Result<MeshOffset::Output, ExitCode> Run(const MeshOffset::Input& iParam) {
    DebugTool::Dump().Mesh("InputMesh", iParam.MeshToBeOffset);
    const GPolyhedron& source = iParam.MeshToBeOffset.Convert();
    if (iParam.MeshToBeOffset.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.WithoutAutoIntersection && (iParam.MoveBorders || iParam.ScaleByVertexValues))
        return {{}, ExitCode::IncompatibleOptions};
    float lowest = 0.0f, highest = 0.0f;
    if (iParam.ScaleByVertexValues && source.GetGradientRange(lowest, highest) != 0) return {{}, ExitCode::Failure};

    ProgressStages stages(iParam.ProgressBar, {1, 1});
    stages.Next();
    GPolyhedron mesh(source, false);
    const std::vector<Way> ways = FindWays(mesh, iParam.WithoutAutoIntersection);
    const double offset = iParam.AlongNormals ? iParam.Offset : -iParam.Offset;
    if (iParam.WithoutAutoIntersection) {
        if (!MoveWithoutTurning(mesh, ways, offset, stages.Next())) return {{}, ExitCode::Failure};
        return {{std::move(mesh)}, ExitCode::Success};
    }

    const bool keepsBorders = !iParam.MoveBorders && (iParam.ScaleByVertexValues || iParam.KeepVertexValues);
    General::ThermProgress progress(stages.Next(), mesh.Vertices.size());
    for (MeshVertex* const v : mesh.Vertices) {
        progress.Progress(1, ProgressMode::Increment);
        const Way& way = ways[v->TableIndex];
        const float scale = iParam.ScaleByVertexValues ? v->Colour.GetValue(lowest, highest) : 1.0f;
        if (scale < NoValue && !(keepsBorders && way.Borders > 0)) v->Position += way.Direction * (scale * offset);
    }
    Math::Algebra::GPointDouble low, high;
    mesh.GetBoundingBox(low, high, 1);
    return {{std::move(mesh)}, ExitCode::Success};
}

}  // namespace

Result<MeshOffset::Output, ExitCode> MeshOffset::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Offset, iParam.MeshToBeOffset);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Deformation

// The absolute and the local test are one scan with two limits. Sides are measured anew for each call: lengths that the
// mesh has stored may be from before an edit.
#include "kyl/algo/reconstruction/hole/RemoveLargeTriangles.h"

#include <algorithm>
#include <cmath>

#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/algo/toolbox/mesh/DeleteMarkedTriangles.h"
#include "kyl/algo/toolbox/mesh/MeshEdges.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using namespace Multithread;

namespace {

using Squares = std::vector<double>;  // of lengths, by the table indices of the triangles

Squares MeasureLongestSides(Mesh& mesh) {
    using Stored = Data::ExtraData::MeshTriangleMaxSqEdgeLength;
    // The lengths have to be stored before the loop below, which reads each triangle's extra data
    // without a test for null. If they can't be computed, the exception comes before anything is
    // deleted.
    if (!MeshToolbox::ComputeMaxTriangleSqEdgeLength(mesh)) throw Exception::E_InconsistentValue();
    const int id = General::GetFactoryTypeId<Stored>();
    Squares squares(mesh.GetTriangleCount());
    // Each task writes only the slot of its own triangle, so no lock is needed as long as table
    // indices are distinct and below the triangle count.
    TBBHelper::ParallelForEach(TBBHelper::MakeBlockedRange(mesh.Convert().Triangles), [&](Triangle* t) {
        squares[t->TableIndex] = static_cast<const Stored*>(t->ExtraData.GetExtraData(id))->Scalar;
    });
    return squares;
}

// The least value among the other triangles that share a vertex with each; infinite without any. Each vertex keeps its
// two least values, since the least may be the triangle's own.
Squares LeastAround(const GPolyhedron& mesh, const Squares& squares) {
    std::vector<std::pair<double, double>> leastTwo(mesh.Vertices.size(), {NoLimit, NoLimit});
    // Triangles with a common vertex write to the same pair, so this loop has to stay serial.
    for (const Triangle* const t : mesh.Triangles) {
        for (const MeshVertex* const v : t->Vertex) {
            // The pair stays in order: 9, 4 and 6, one after the other, turn it into (9,
            // infinite), (4, 9) and (4, 6).
            auto& [least, second] = leastTwo[v->TableIndex];
            second = std::min(second, squares[t->TableIndex]);
            if (second < least) std::swap(least, second);
        }
    }
    Squares around(squares.size(), NoLimit);
    TBBHelper::ParallelForEach(Indices(around), [&](std::size_t i) {
        // A least value equal to the triangle's own gives way to the second. If another triangle
        // ties with it, nothing is lost, since the second is then the same number.
        for (const MeshVertex* const v : mesh.Triangles[i]->Vertex) {
            const auto [least, second] = leastTwo[v->TableIndex];
            around[i] = std::min(around[i], least == squares[i] ? second : least);
        }
    });
    return around;
}

enum class Limit { Length, Ratio };

// Collects first and deletes in one go at the end. The squares are found by the table indices at
// the time of measuring, so nothing may be deleted or reordered before the last lookup.
template <class Input>
void RemoveAbove(double limit, Limit kind, const Input& iParam, Mesh& mesh) {
    const Thermometer whole(1.0, iParam.ProgressBar);  // ends full, also where little is to be done
    ProgressStages progress(iParam.ProgressBar, {1, 1});
    General::ThermProgress steps(progress.Next(), mesh.GetTriangleCount());
    const Squares squares = MeasureLongestSides(mesh);
    const Squares around = kind == Limit::Ratio ? LeastAround(mesh.Convert(), squares) : Squares();
    std::vector<Triangle*> large;
    // With a ratio of 2 and a least square of 4 around, the limit is 2 * 2 = 4: a side of 5 is too
    // long, one of 4 stays. A triangle without others around has an infinite limit and stays. The
    // negated comparison also keeps a triangle whose length is not a number.
    for (std::uint32_t i = 0; i < squares.size(); ++i) {
        steps.Progress(1.0, ProgressMode::Increment);
        // Not their squares: that of a measured limit is rounded.
        if (!(std::sqrt(squares[i]) > std::abs(limit) * (kind == Limit::Ratio ? std::sqrt(around[i]) : 1.0))) continue;
        Triangle& t = mesh.GetTriangle(i);
        if (t.IsSelected() || !iParam.SelectedOnly) large.push_back(&t);
    }
    if (large.empty()) return;
    // The large triangles are handed over in connected groups, because RemoveOnBorderOnly is
    // decided for a group and not for a single triangle.
    MeshToolbox::DeleteMarkedTriangles(MeshToolbox::FindIslands({large.data(), large.size()}), mesh,
                                       iParam.RemoveOnBorderOnly, progress.Next(),
                                       MeshToolbox::RefusedTriangle::FollowsItsNeighbours);
}

void WidenHoles(const RemoveLargeTrianglesOnHoleBorder::Input& iParam, Mesh& mesh) {
    const Thermometer whole(1.0, iParam.ProgressBar);  // ends full, also where little is to be done
    for (unsigned i = 0; i < iParam.NumberOfIteration; ++i) {
        Thermometer share(1.0 / iParam.NumberOfIteration, iParam.ProgressBar);
        // Borders change with each deletion, so the holes are extracted anew in each round.
        std::vector<MeshHole> holes = MeshHole_Helpers::ExtractAllHoles(mesh, iParam.ProgressBar ? &share : nullptr);
        if (holes.empty()) return;
        MeshHole_Helpers::SortByLength(holes);
        // Sorting puts the longest border first, and that one counts as the external border. There
        // is at least one here, as the empty case has returned.
        if (!iParam.ModifyExternalBorder) holes.erase(holes.begin());

        // Marked triangles may be refused, so only the count tells whether a round has changed
        // anything.
        const std::uint32_t before = mesh.GetTriangleCount();
        const std::vector<unsigned> marked =
            MeshToolbox::MarkLargeTriangleOnHolesBorder(holes, iParam.MaximalAllowedLength);
        if (!marked.empty()) MeshToolbox::DeleteMarkedTriangles(marked, mesh);
        DebugTool::Dump().Mesh("RemoveLargeTriangleOnHoleBorderMeshAfterIteration", mesh);
        if (mesh.GetTriangleCount() == before) return;  // the next rounds would do the same
    }
}

}  // namespace

RemoveLargeTrianglesFromMesh::ExitCode RemoveLargeTrianglesFromMesh::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, [&] {
        if (ioParam.MeshToModify->IsEmpty()) return ExitCode::EmptyMesh;
        // The limit needs no check: RemoveAbove drops its sign, and 0 takes each triangle that has
        // a side longer than 0.
        RemoveAbove(iParam.MaximalAllowedLength, Limit::Length, iParam, *ioParam.MeshToModify);
        return ExitCode::Success;
    });
}

RemoveLocallyLargeTrianglesFromMesh::ExitCode RemoveLocallyLargeTrianglesFromMesh::Compute(const Input& iParam,
                                                                                           InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, [&] {
        if (ioParam.MeshToModify->IsEmpty()) return ExitCode::EmptyMesh;
        // The negation also refuses a ratio that is not a number.
        if (!(iParam.MaximalRatio > 0.0)) return ExitCode::InvalidRatio;
        RemoveAbove(iParam.MaximalRatio, Limit::Ratio, iParam, *ioParam.MeshToModify);
        return ExitCode::Success;
    });
}

RemoveLargeTrianglesOnHoleBorder::ExitCode RemoveLargeTrianglesOnHoleBorder::Compute(const Input& iParam,
                                                                                     InOut& ioParam) {
    KYL_TRACE(iParam.MaximalAllowedLength, iParam.ModifyExternalBorder, iParam.NumberOfIteration, ioParam.MeshToModify);
    return RunAlgorithm(ExitCode::UnexpectedError, [&] {
        DebugTool::Dump().Mesh("RemoveLargeTriangleOnHoleBorderInitialMesh", *ioParam.MeshToModify);
        if (ioParam.MeshToModify->IsEmpty()) return ExitCode::EmptyMesh;
        if (!(iParam.MaximalAllowedLength > 0.0)) return ExitCode::InvalidMaximalAllowedLength;
        WidenHoles(iParam, *ioParam.MeshToModify);
        return ExitCode::Success;
    });
}

}  // namespace kyl::Algo::Reconstruction

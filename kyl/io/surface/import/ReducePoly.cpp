/*
 * Reduces the pieces of a mesh one by one and hands what remains to a single target that grows
 * from call to call. The work runs in two passes: the pieces are first reduced in place, and only
 * then are their triangles and vertices moved. A stop is thrown during the first pass, so the
 * target is still as it was before the call.
 */
#include "kyl/io/surface/import/ReducePoly.h"

#include "kyl/algo/deformation/reduction/ReduceSteps.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface::Helper::PolyLoadHelper {

namespace {

// Only vertices that a triangle uses count towards the box. With the default divisor of 10000, a
// flat piece of 300 by 400 has a diagonal of 500 and gets a deviation of 0.05.
double AutomaticDeviation(const GPolyhedron& piece, double divisor, GPointDouble& min, GPointDouble& max) {
    Primitive::GBBox box;
    for (const Triangle* const t : piece.Triangles)
        for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
    box.GetLowerPt().BoundingBox_Update(min, max);
    box.GetUpperPt().BoundingBox_Update(min, max);
    return (box.GetUpperPt() - box.GetLowerPt()).Length() / divisor;
}

void Reduce(GPolyhedron& piece, const ReduceInput& in, double deviation) {
    Algo::Deformation::ReduceDeviation::Input input;
    input.Deviation = deviation;
    // Each option is one bit, so 33 turns on RemeshLocally and UseSelection and leaves the others
    // off.
    input.RemeshLocally = in.Options & ReduceOptions::RemeshLocally;
    input.MoveVertices = in.Options & ReduceOptions::MoveVertices;
    input.ReduceOnFreeEdges = in.Options & ReduceOptions::ReduceOnFreeEdges;
    input.AvoidFlatTriangle = in.Options & ReduceOptions::AvoidFlatTriangle;
    input.UseSelection = in.Options & ReduceOptions::UseSelection;
    // A null pointer leaves the default of the reduction's input in place.
    if (in.SharpEdgeDeviation) input.SharpEdgeDeviation = *in.SharpEdgeDeviation;
    if (in.SharpEdgeAngle) input.SharpEdgeAngle = Unit::Radian{*in.SharpEdgeAngle * Degree};
    StopGauge onlyForStop(in.ProgressBar);
    input.ProgressBar = in.ProgressBar ? &onlyForStop : nullptr;
    Mesh handle(&piece, Conversion::DontTakeOwnership());
    // Other pieces hold on to this one, and it to them: no copy could take its place, nor tell where it was.
    Algo::Deformation::ReduceOnce(handle, input, /*keepsClear=*/false);
    ThrowIfStopped(in.ProgressBar);
}

// All pieces are of one mesh, and have its value type and textures.
void TakeTerms(const GPolyhedron& piece, GPolyhedron& target) {
    float low = 0.0f, high = 0.0f;
    target.SetType(piece.GetType());
    // The range is taken over only if the call returns 0; otherwise the target keeps its own.
    if (piece.GetGradientRange(low, high) == 0) target.SetGradientRange(low, high);
    target.CopyTextureFrom(piece);
}

void Move(GPolyhedron& piece, GPolyhedron& target) {
    std::vector<Triangle*> touching;
    for (Triangle* const t : piece.Triangles) {
        t->Owner = &target;
        for (int k = 0; k < 3 && !t->IsSelected(); ++k) t->TriangleAroundVertex(t->Vertex[k], touching, false, 1);
    }
    // This waits until the loop above is done: a triangle deselected there would count as
    // unselected at its own turn, and the loss would spread from ring to ring.
    for (Triangle* const t : touching) t->Flags &= std::uint8_t(~Triangle::SelectedFlag);
    target.Triangles.Append(piece.Triangles);
    target.Vertices.Append(piece.Vertices);
}

}  // namespace

void ReducePoly(const ReduceInput& input, ReduceTmpData& data, std::unique_ptr<GPolyhedron>& target, GPointDouble& min,
                GPointDouble& max) {
    if (input.CheckInversion)
        for (const auto& piece : data.Pieces) GPolyhedron2::CheckInvertPolyTri(*piece);
    for (const auto& piece : data.Pieces) {
        if (piece->Triangles.empty()) continue;
        const bool isGiven = input.Deviation != 0.0;
        Reduce(*piece, input, isGiven ? input.Deviation : AutomaticDeviation(*piece, input.DeviationDivisor, min, max));
    }
    if (!target) target = std::make_unique<GPolyhedron>();
    MeshEdit edit(*target);
    edit.SkipCheck();  // others may still hang on to the seams
    for (const auto& piece : data.Pieces) {
        // The test is for triangles, not for a new target: after a piece without any, the next one
        // sets the terms again.
        if (target->Triangles.empty()) TakeTerms(*piece, *target);
        Move(*piece, *target);
    }
    data.Pieces.clear();
}

}  // namespace kyl::Data::Surface::Helper::PolyLoadHelper

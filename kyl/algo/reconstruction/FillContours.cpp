/*
 * Fills the holes that a set of contours describes, by finding the mesh's free edges along them
 * and handing each hole to the plane or the space filling. Run first gathers the contours into
 * holes and links them to the mesh, then takes one hole after the other: it splits it into simple
 * parts, fills each with Fill, and collects what stayed open. The mesh is changed in place as it
 * goes, and a failure doesn't undo the holes filled before it. A hole that merely can't be closed
 * isn't an error; only a filling that broke off changes the exit code.
 */
#include "kyl/algo/reconstruction/FillContours.h"

#include "kyl/algo/reconstruction/hole/FillHole2D.h"
#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/algo/reconstruction/hole/HoleEdgeLists_internal.h"
#include "kyl/algo/reconstruction/hole/TwinVertices_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using ExitCode = FillContours::ExitCode;

namespace {

// For a convex contour it must show the front of all triangles, and is turned over if that helps.
std::optional<GVector3> ChooseView(const FillContours::Input& iParam, const Mesh& mesh) {
    // This is a copy, and the check below may turn it over. Callers must go on with the returned
    // view, not with the one of the input.
    std::optional<GVector3> view = iParam.ViewDirection;
    if (!iParam.DoConvexContour) return view;
    if (!view) throw Exception::BadDirectionPoly();
    if (mesh.GetTriangleCount() == 0) throw Exception::FreePoly();
    if (!Details::IsFacingViewDirection(mesh, *view)) throw Exception::BadDirectionPoly();
    return view;
}

// Sums up the attempts at one hole. IsClosed tells of the latest attempt, while BrokeOff stays set
// once any attempt has broken off.
struct Outcome {
    bool IsClosed = false;
    bool BrokeOff = false;  // as when the user stops it, or memory runs out

    void Add(FillHole::ExitCode code, const MeshHole& hole) {
        IsClosed = code == FillHole::ExitCode::Success || hole.IsEmpty();  // two edges get linked, and stay in the hole
        BrokeOff |= code == FillHole::ExitCode::UnexpectedError;
    }
};

// In the plane, if asked for; then what is left, in space.
Outcome Fill(const FillContours::Input& iParam, const std::optional<GVector3>& view, Mesh& mesh, MeshHole& hole,
             unsigned allEdges) {
    Outcome outcome;
    if (iParam.IsFilling2D || iParam.DoConvexContour) {
        // Each hole gets a part of the progress by its edges: 10 edges out of 40 in all make a
        // quarter.
        General::Thermometer part(double(hole.Size()) / allEdges, iParam.ProgressBar);
        const FillHole2DExt::Input input{.ViewDirection = view,
                                         .StopIfIntersection = iParam.StopIfIntersection,
                                         .Tension = iParam.Tension,
                                         .ProgressBar = &part,
                                         .CheckDirection = !iParam.DoConvexContour,
                                         .DoConvexContour = iParam.DoConvexContour,
                                         .SetInternalAttribute = iParam.SetInternalAttribute};
        outcome.Add(FillHole2DExt::Compute(input, {&mesh, &hole}), hole);
    }
    // A convex contour is filled in the plane or not at all. After a break-off there is no second
    // attempt, since a stop by the user would otherwise just start the next filling.
    if (!outcome.IsClosed && !outcome.BrokeOff && !iParam.DoConvexContour) {
        // The size is read again, because the filling in the plane may have left only a part of
        // the hole.
        General::Thermometer part(double(hole.Size()) / allEdges, iParam.ProgressBar);
        const FillHole3DExt::Input input{iParam.MaxTriLength,
                                         iParam.ForceFilling,
                                         iParam.StopIfIntersection,
                                         iParam.Tension,
                                         &part,
                                         iParam.WallThickness,
                                         /*StopIfFolding=*/false,
                                         /*StopIfCovering=*/iParam.StopIfIntersection};
        outcome.Add(FillHole3DExt::Compute(input, {&mesh, &hole}), hole);
    }
    return outcome;
}

Result<FillContours::Output, ExitCode> Run(const FillContours::Input& iParam, FillContours::InOut& ioParam) {
    Mesh& mesh = *ioParam.Mesh;
    const std::optional<GVector3> view = ChooseView(iParam, mesh);

    std::vector<MeshHole> holes;
    std::vector<Multiline> unfilled;
    std::vector<Multiline>* const rejected = iParam.ReturnUnfilledContours ? &unfilled : nullptr;
    Details::HoleEdgeMap edges;
    unsigned edgeCount = Details::BuildHoleEdgeLists(iParam.Contours, holes, edges, rejected);
    if (edgeCount == 0) return {{}, ExitCode::Success};
    // Counts the edges found along free edges of the mesh. Fewer than edgeCount means that some
    // contour runs beside the mesh or the wrong way round, or has points that are no vertex of it.
    const bool areAllLinked = Details::LinkFreeEdgesToHoleEdges(mesh, edges, edgeCount) == edgeCount;
    if (!areAllLinked) {
        using enum Details::UnlinkedCells;
        // Either makes the vertices that are missing, or leaves out each contour that lacks some,
        // and hands it to rejected if the caller wants to know.
        Details::CompleteHoleEdgeLists(iParam.Contours, iParam.CreateMissingVertices ? GetVertices : DropTheirHole,
                                       mesh, holes, edgeCount, rejected);
    }
    // Has to come before the first new triangle, so that the normals at the border come from the
    // mesh around the hole and not from a patch.
    if (iParam.Tension != 0.0) mesh.UpdateNormals();

    ExitCode code = ExitCode::Success;
    for (MeshHole& contour : holes) {
        std::optional<Details::TwinVertices> twins;  // where edges are missing, another contour may have them, too
        if (areAllLinked || !iParam.CreateMissingVertices) twins.emplace(mesh, contour);
        // Takes the contour's content away, so the twins had to be gathered before this. From here
        // on only the parts in left count.
        std::vector<MeshHole> left = MeshHole::Split(std::move(contour));
        for (MeshHole& hole : left) {
            const Outcome outcome = Fill(iParam, view, mesh, hole, edgeCount);
            // The loop goes on after this, so the other holes still get their chance, and one
            // failure marks the whole result.
            if (outcome.BrokeOff) code = ExitCode::HoleFailed;
            // A closed hole may still hold its last two edges. Emptied, it isn't reported as
            // unfilled below.
            if (outcome.IsClosed) hole = {};
        }
        if (twins) twins->Part(left);
        for (const MeshHole& hole : left)
            if (rejected && !hole.IsEmpty()) rejected->push_back(hole.ToMultiline());
    }
    mesh.Convert().UpdateTriUsing();  // a vertex that gave way to its twin may have triangles elsewhere
    return {{std::move(unfilled)}, code};
}

}  // namespace

Result<FillContours::Output, ExitCode> FillContours::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.IsFilling2D, iParam.StopIfIntersection, iParam.Tension, iParam.ProgressBar, iParam.ViewDirection,
              iParam.DoConvexContour, iParam.SetInternalAttribute, iParam.WallThickness, iParam.MaxTriLength,
              iParam.ForceFilling, ioParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::Reconstruction

// One walk over the octree judges triangles by their corners. A second one, along the polygon, adds those of which only
// an edge crosses it. Visibility comes last, since it costs a ray for each triangle.
#include "kyl/algo/selection/SelectTrianglesWithPolygon.h"

#include <algorithm>
#include <limits>

#include "kyl/algo/selection/IndexSets.h"
#include "kyl/algo/selection/SelectTrianglesWithPolygon_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/SplitEData.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshOperations_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/EyeDirection_internal.h"
#include "kyl/partition/selection/SelectInto_internal.h"
#include "kyl/partition/selection/triangle/SelPrcTriCnt1.h"
#include "kyl/partition/selection/triangle/SelPrcTriCnt2.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Selection {

using namespace Partition::Selection;
using ExitCode = SelectTrianglesWithPolygon::ExitCode;
using Input = SelectTrianglesWithPolygon::Input;
using Orientation = SelectTrianglesWithPolygon::Orientation;
using Type = SelectTrianglesWithPolygon::Type;
using Triangles = std::vector<Triangle*>;

namespace {

// FindTriangles joins these flags with those of the type. A value outside the enumeration ends at
// the 0 below and adds no flag.
std::uint32_t OptionsOf(Orientation orientation) {
    switch (orientation) {
        case Orientation::Front:
            return ContourView::Front;
        case Orientation::Back:
            return ContourView::Back;
        case Orientation::FrontAndBack:
            return ContourView::Front | ContourView::Back;
    }
    return 0;
}

// The result has two uses: it steers the first walk, and its Crossing flag decides whether
// FindTriangles takes the second one along the polygon.
std::uint32_t OptionsOf(Type type) {
    switch (type) {
        case Type::StrictlyInside:
            return ContourView::Inside;
        case Type::Inside:
            return ContourView::InsideOrCrossing;
        case Type::Crossing:
            return ContourView::Crossing;
        case Type::Outside:
            return ContourView::OutsideOrCrossing;
        case Type::StrictlyOutside:
            return ContourView::Outside;
    }
    return 0;
}

// Null stands for a parallel view. Otherwise the pointer leads into the input itself, so it must
// not outlive that.
const GPointDouble* EyeOf(const Input& iParam) { return iParam.CameraPosition ? &*iParam.CameraPosition : nullptr; }

template <class Procedure>
Triangles Walk(const Mesh& mesh, Procedure& procedure, Thermometer* progress) {
    SelectedList listed;
    const VoxOcExplo3D root = Partition::Octree3D::ConstructVoxOcExplo3D(mesh);
    // If the root is accepted as a whole, the triangles come from the mesh's own table and the
    // list isn't read.
    if (Select(root, procedure, {.Selected = &listed, .Progress = progress}) == SelectResult::RootIn)
        return {mesh.Convert().Triangles.begin(), mesh.Convert().Triangles.end()};
    Triangles triangles;
    triangles.reserve(listed.size());
    for (const SelectedComp& comp : listed) triangles.push_back(static_cast<Triangle*>(comp.m_Comp));
    return triangles;
}

// With a camera this procedure would tell front from back by the ray to each triangle, and so let in along the polygon
// what the first walk refuses everywhere else. Hence the facing is tested here.
void AddCrossing(const Input& iParam, const SelPrcTriCnt2& lasso, Triangles& selected, Thermometer* progress) {
    // A copy, since a closing point may have to be added: A, B, C becomes A, B, C, A. Without it
    // the side from C to A would be missing from the outline. FindTriangles has made sure that
    // there is a first point.
    std::vector<GPointDouble> ring(iParam.Polygon.begin(), iParam.Polygon.end());
    if (!iParam.Polygon.IsClosed()) ring.push_back(ring.front());
    constexpr double NoWidth = 0.0;
    SelPrcTriCnt1 outline(Multiline(ring).Convert(), iParam.Direction, NoWidth, ContourView::Crossing, EyeOf(iParam),
                          iParam.Planes);
    // The loop below appends without looking for duplicates, so the walk has to know what the
    // lasso has already caught.
    outline.PassOver(lasso, selected);
    for (Triangle* const t : Walk(iParam.Mesh, outline, progress)) {
        // Only the sign counts. If the view goes along (0, 0, -1), a normal (0, 0, 1) gives -1 and
        // faces the viewer, while (0, 0, -1) gives 1 and faces away. At 0 the triangle is seen
        // edge-on and passes for both orientations.
        const double away = Dot(std::as_const(*t).GetNormal(0), outline.m_Direction);
        if (iParam.Orientation == Orientation::Front && away > 0.0) continue;
        if (iParam.Orientation == Orientation::Back && away < 0.0) continue;
        selected.push_back(t);
    }
}

// Nobody can mean what isn't shown.
void RemoveHiddenParts(const GPolyhedron& mesh, Triangles& triangles) {
    // Without parts nothing can be hidden, which saves the lookup for each triangle.
    if (mesh.GetSplitEDataPartNumber() == 0) return;
    std::erase_if(triangles, [&](const Triangle* t) {
        return mesh.GetSplitEDataColorFromTriangleIndex(t->TableIndex) == Data::SplitEData::HiddenColor;
    });
}

// An empty optional means that the test didn't get done. That differs from an empty list, which
// means that it ran and found nothing visible.
std::optional<Triangles> VisibleAmong(const Triangles& triangles, const Input& iParam, Thermometer* progress) {
    using Data::Surface::VisibilityTest;
    // Either a point or a direction, so this choice and that of Kind below must stay in step.
    const GVector3 from = iParam.CameraPosition ? GVector3(*iParam.CameraPosition) : iParam.Direction;
    const std::vector<Graphics::GCompSelClippingPlane*> planes{iParam.Planes};
    Triangles visible;
    const auto result = FindVisible(
        iParam.Mesh.Convert(), triangles, from, visible,
        {.Kind = iParam.CameraPosition ? VisibilityTest::View::FromPoint : VisibilityTest::View::AlongDirection,
         .Planes = iParam.Planes ? &planes : nullptr,
         .Progress = progress});
    return result == VisibilityTest::Result::Done ? std::optional(std::move(visible)) : std::nullopt;
}

// The first triangle with the corner of the smallest key. There is at least one triangle.
template <class Key>
Triangle* Foremost(const Triangles& triangles, const Key& keyOf) {
    // Two triangles with the corner keys 4, 6, 9 and 5, 3, 8 rank as 4 and 3, so the second one
    // wins.
    return std::ranges::min(triangles, {}, [&](const Triangle* t) {
        return std::min({keyOf(t->Corner(0)), keyOf(t->Corner(1)), keyOf(t->Corner(2))});
    });
}

// Floods from a seed across edges, through visible triangles only. Neither list may be empty,
// because Foremost needs a triangle to choose from; the caller checks this.
Triangles ForemostPatch(const Triangles& selected, const Triangles& visible, const Input& iParam) {
    // All are barred at first and only the visible ones opened, so the flood stops at hidden
    // triangles and at those outside the selection alike.
    std::vector<bool> isBarred(iParam.Mesh.GetTriangleCount(), true);
    for (const Triangle* const t : visible) isBarred[t->TableIndex] = false;

    // Smaller is nearer to the viewer: along (0, 0, -1) a corner at z = 5 has the depth -5 and
    // comes before one at z = 2 with -2. The direction needn't have unit length, since it scales
    // all depths alike.
    const auto depthOf = [&](const GPointDouble& p) { return Dot(iParam.Direction, GVector3(p)); };
    // Height is ignored, and the square spares a root without changing the order. From a camera at
    // (0, 0, 10), the corner (3, 4, 0) gives 25 and (0, 1, -50) gives 1, so the latter counts as
    // nearer.
    const auto squareFromCameraInPlan = [&](const GPointDouble& p) {
        const GVector3 ray = p - *iParam.CameraPosition;
        return ray.x * ray.x + ray.y * ray.y;
    };
    Triangle* seed = Foremost(selected, depthOf);
    if (isBarred[seed->TableIndex])
        seed = iParam.CameraPosition ? Foremost(visible, squareFromCameraInPlan) : Foremost(visible, depthOf);
    return Data::Surface::FloodTriangles(seed, Data::Surface::AcrossAnyEdge, isBarred);
}

// The input is taken by value because the direction may be replaced below. As d refers into this
// copy, the helpers that get iParam see the new direction, and the caller's input stays as it was.
Result<SelectTrianglesWithPolygon_internal::Output, ExitCode> FindTriangles(Input iParam) {
    GVector3& d = iParam.Direction;
    if (iParam.Polygon.GetPointCount() < 3) return {{}, ExitCode::NotEnoughPolygonPoints};
    if (d.x == 0.0 && d.y == 0.0 && d.z == 0.0) return {{}, ExitCode::NullDirection};
    if (!iParam.Mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait)) return {{}, ExitCode::NoSpaceTree};
    // This comes after the null check, which therefore judges the direction that the caller gave.
    if (iParam.CameraPosition) d = TowardsLine(iParam.Polygon.Convert().GetPoints(), *iParam.CameraPosition, d);

    ProgressStages progress(iParam.ProgressBar, {3, 3, 4});
    SelPrcTriCnt2 lasso(iParam.Polygon.Convert(), d, OptionsOf(iParam.Orientation) | OptionsOf(iParam.Type),
                        EyeOf(iParam), iParam.Planes);
    Triangles selected = Walk(iParam.Mesh, lasso, progress.Next());
    // Taken even if the second walk is skipped. Otherwise the visibility test would report into
    // the second stage instead of the third.
    Thermometer* const secondWalk = progress.Next();
    // If the lasso has caught the whole mesh, the outline can add nothing. The & binds more
    // tightly than the &&, so the flag is tested first.
    if (OptionsOf(iParam.Type) & ContourView::Crossing && selected.size() < iParam.Mesh.GetTriangleCount())
        AddCrossing(iParam, lasso, selected, secondWalk);
    // Placed before the early return, so that it also holds without OnlyVisible, and before the
    // visibility test, so that no ray is spent on a hidden part.
    RemoveHiddenParts(iParam.Mesh.Convert(), selected);
    Thermometer* const visibility = progress.Next();
    if (selected.empty() || !iParam.OnlyVisible) return {{std::move(selected)}, ExitCode::Success};

    std::optional<Triangles> visible = VisibleAmong(selected, iParam, visibility);
    if (!visible) return {{}, ExitCode::ComputationError};
    // With nothing visible there is no seed, and the empty list is returned as a success.
    if (iParam.HighestTriangle && !visible->empty()) visible = ForemostPatch(selected, *visible, iParam);
    return {{std::move(*visible)}, ExitCode::Success};
}

// The exit code of the inner Compute is passed on unchanged, along with the indices of whatever
// triangles it returned.
Result<SelectTrianglesWithPolygon::Output, ExitCode> Run(const Input& iParam) {
    DebugTool::Dump().Mesh("SelectTrianglesWithPolygon_Mesh", iParam.Mesh);
    DebugTool::Dump().Multiline("SelectTrianglesWithPolygon_Polygon", iParam.Polygon);
    const auto [output, exitCode] = SelectTrianglesWithPolygon_internal::Compute(iParam);
    return {{TrianglesToIndices(output.Triangles)}, exitCode};
}

}  // namespace

Result<SelectTrianglesWithPolygon_internal::Output, ExitCode> SelectTrianglesWithPolygon_internal::Compute(
    const Input& iParam) {
    return RunAlgorithm(ExitCode::ComputationError, FindTriangles, iParam);
}

Result<SelectTrianglesWithPolygon::Output, ExitCode> SelectTrianglesWithPolygon::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.Polygon, iParam.Direction, iParam.Orientation, iParam.Type, iParam.OnlyVisible,
              iParam.CameraPosition, iParam.HighestTriangle, iParam.Planes);
    return RunAlgorithm(ExitCode::ComputationError, Run, iParam);
}

}  // namespace kyl::Algo::Selection

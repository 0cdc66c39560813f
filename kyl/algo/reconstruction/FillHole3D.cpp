// The corners of the border compete: the sharper one is, and the less its ear bends against the triangles around, the
// sooner it is cut off. Each ear is a triangle, and its third side takes the place of two edges of the border.
#include "kyl/algo/reconstruction/FillHole3D.h"

#include <algorithm>
#include <vector>

#include "kyl/algo/reconstruction/HoleCorners.h"
#include "kyl/algo/reconstruction/MeshHole.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleSearch.h"
#include "kyl/data/primitive/TriangleUtils.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/SubMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/SelPrcTriPnt.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/TableCluster.h"

namespace kyl::Algo::Reconstruction {

using namespace Data::Primitive;
using Data::Surface::GPolyhedron;
using Data::Surface::Mesh;
using ExitCode = FillHole::ExitCode;
using General::Thermometer;
using Math::Algebra::GVector3;

namespace {

// A border of n edges takes n - 2 triangles, so one of 42 edges still stays flat with 40, and one
// of 43 gets refined.
constexpr std::size_t LargestFlatPatch = 40;  // triangles; a larger one gets vertices of its own

// The last two edges of a border that run along each other.
ExitCode LinkSides(KylContTriExtList& border) {
    // A cell stands for one edge of the border: the vertex where it starts, and the triangle on
    // its other side. Two such edges need no triangle between them, only a link between their
    // triangles; where a triangle is missing, or both are the same one, there is nothing to link.
    Triangle *const a = border.First->BorderTriangle, *const b = border.Last->BorderTriangle;
    const int edge = a ? a->FindVertexIndex(border.First->BorderVertex) : -1;
    if (edge < 0 || !b || a == b) return ExitCode::InvalidHole;
    return a->SetNeighbor(edge, b, true, 0) == 0 ? ExitCode::Success : ExitCode::InvalidHole;
}

std::vector<Triangle*> TrianglesNear(const Mesh& mesh, const MeshHole& hole) {
    namespace Selection = Partition::Selection;
    const GBBox box = hole.GetBoundingBox();
    // The ball takes the square of its radius. A quarter of the squared diagonal is the square of
    // half the diagonal, so the ball just encloses the box: a diagonal of 2 gives 0.25 * 4 = 1.
    Selection::SelPrcTriPnt4 ball(box.GetCenter(), 0.25 * box.GetDiagonal().SquareLength(), false, false);
    Selection::SelectedList found;
    Selection::Select(Partition::Octree3D::ConstructVoxOcExplo3D(mesh), ball, &found, nullptr, nullptr, nullptr);
    std::vector<Triangle*> triangles;
    for (const Selection::SelectedComp& comp : found) triangles.push_back(static_cast<Triangle*>(comp.m_Comp));
    // Sorting brings repeated finds side by side, as std::unique needs it. Going by index rather
    // than by address keeps the order the same from run to run.
    std::sort(triangles.begin(), triangles.end(),
              [](const Triangle* a, const Triangle* b) { return a->TableIndex < b->TableIndex; });
    triangles.erase(std::unique(triangles.begin(), triangles.end()), triangles.end());
    return triangles;
}

// The normal a border vertex had before the filling. One with a negative Kind isn't put back in
// Finish.
struct VertexNormal {
    MeshVertex* Vertex;
    GVector3 Normal;
    int Kind;
};

// Fills one hole, and serves for one Run only, since that uses up the border. The border belongs
// to the caller's hole: after a failure it describes what is still open, while the ears cut so far
// stay in the mesh. The input is kept by reference and must outlive the object.
class Filling {
public:
    Filling(const FillHole3DExt::Input& input, const FillHole3DExt::InOut& inOut)
        : m_Input(input),
          m_Mesh(inOut.Mesh->Convert()),
          m_Border(*inOut.Hole->GetContour()),
          m_Search(inOut.TriangleSearch) {
        if (input.MaxTriLength) m_SquareMaximum = *input.MaxTriLength * *input.MaxTriLength;
        if (input.StopIfIntersection) m_Near = TrianglesNear(*inOut.Mesh, *inOut.Hole);
        if (input.Tension != 0.0) {
            // The vertices are noted now because Run removes their cells one by one, and at the
            // end the border is gone.
            inOut.Hole->ForEachCell([&](const KylContTriExtCell& cell) {
                const MeshVertex& v = *cell.BorderVertex;
                m_Normals.push_back({cell.BorderVertex, v.GetCompressedNormal(), v.GetCompressedNormalType()});
            });
        }
    }

    ExitCode Run() {
        // With a positive tension the parts are 0.4 for cutting, then 0.2 for refining and 0.4 for
        // smoothing, or 0.6 for smoothing if the patch is small. Without a tension, cutting takes
        // 0.8 and refining 0.2.
        Thermometer cutting(m_Input.Tension > 0.0 ? 0.4 : 0.8, m_Input.ProgressBar);
        General::ThermProgress steps(m_Input.ProgressBar ? &cutting : nullptr, double(m_Border.Count));
        KylContTriExtCell* cell = m_Border.First;
        // Each round replaces two edges by one. A border of six gives three ears, and the three
        // edges that remain become the fourth and last triangle.
        while (m_Border.Count > 3) {
            steps.Progress(1.0, 2);
            KylContTriExtCell* ear = SelectBestEar(cell, true);
            // The second search lets folded and blocked ears through, but the greatest length and
            // the ban on linking two vertices twice still hold.
            if (!ear && m_Input.ForceFilling) ear = SelectBestEar(cell, false);
            if (!ear) return ExitCode::FillingFailed;
            if (!AddEarTriangle(*ear, false)) return ExitCode::IntersectionDetected;
            // The ear's cell already carries the new triangle and now stands for its third side,
            // so the cell of the corner that was cut off has to go. Only after that is ear->Next
            // the edge behind the ear, where the next search starts.
            m_Border.RemoveCell(ear->Next);
            cell = ear->Next;
        }
        const ExitCode last = CloseLastTriangle();
        return last == ExitCode::Success ? Finish() : last;
    }

private:
    // Strict: only ears that don't fold, and have no other vertex in the way.
    KylContTriExtCell* SelectBestEar(KylContTriExtCell* start, bool strict) const {
        // Starting at zero, with a strict comparison, means that a corner of priority 0 is never
        // cut, not even when filling is forced, and that of equal corners the first after start
        // wins.
        KylContTriExtCell* best = nullptr;
        double bestPriority = 0.0;
        KylContTriExtCell* cell = start;
        do {
            double priority = 0.0;
            // The corner to be cut is cell->Next, so the ear's new side runs from cell to the
            // vertex two further on. Only this side is measured, as the other two exist already.
            const auto isShort = [&] {
                const auto side = cell->BorderVertex->Position - cell->Next->Next->BorderVertex->Position;
                return !m_SquareMaximum || side.SquareLength() <= *m_SquareMaximum;
            };
            // The order matters: CornerPriority writes the priority that is compared next, and the
            // searches for links and blocking vertices run only for a corner that would win.
            // Without strict its verdict is ignored, but its priority still counts.
            if (isShort() && (Details::CornerPriority(*cell, &priority) || !strict) && priority > bestPriority &&
                !Details::IsHoleVertexAlreadyLinked(*cell) &&
                !(strict && Details::IsEarBlocked(*cell, m_Input.WallThickness))) {
                best = cell;
                bestPriority = priority;
            }
            cell = cell->Next;
        } while (cell != start);
        return best;
    }

    bool AddEarTriangle(KylContTriExtCell& cell, bool isLast) {
        const KylContTriExtCell &corner = *cell.Next, &after = *corner.Next;
        // The corners run against the border: edge 0 is the new side, edge 1 lies on the corner's
        // edge and edge 2 on the cell's. The neighbours below have to follow this order.
        auto t = std::make_unique<Triangle>(cell.BorderVertex, after.BorderVertex, corner.BorderVertex);
        // Checked before anything is linked, so a refused triangle leaves mesh and border as they
        // were.
        if (m_Input.StopIfIntersection && !Data::Surface::CheckTriangleInsertion(m_Near, *t)) return false;
        // The new side has no neighbour until a later ear fills in beyond it. For the last
        // triangle it is the third edge of the border, and gets that edge's triangle.
        TriangleUtils::SetNeighbors(*t, isLast ? after.BorderTriangle : nullptr, corner.BorderTriangle,
                                    cell.BorderTriangle);
        m_New.push_back(t.get());
        // Later ears must not cut through the patch itself, so it counts as part of the
        // surroundings.
        if (m_Input.StopIfIntersection) m_Near.push_back(t.get());
        if (m_Search) m_Search->InsertTriangle(t.get());
        if (!isLast) cell.BorderTriangle = t.get();
        // From here the mesh owns the triangle; the lists above keep plain pointers to it.
        m_Mesh.InsertInTable(t.release());
        return true;
    }

    ExitCode CloseLastTriangle() {
        KylContTriExtCell& head = *m_Border.First;
        if (Details::IsHoleVertexAlreadyLinked(head)) return ExitCode::FillingFailed;
        // Unlike in the loop, forcing overrides the greatest length here, since no other ear is
        // left to choose.
        if (!m_Input.ForceFilling && !Details::RespectsMaxLength(head, m_SquareMaximum)) return ExitCode::FillingFailed;
        // If one triangle lay beyond both edges, the last one would become its neighbour twice.
        if (head.Next->Next->BorderTriangle == head.Next->BorderTriangle) return ExitCode::FillingFailed;
        if (!AddEarTriangle(head, true)) return ExitCode::IntersectionDetected;
        // An empty border is how the caller sees that the hole is closed.
        m_Border.Delete();
        return ExitCode::Success;
    }

    ExitCode Finish() {
        const bool isLarge = m_New.size() > LargestFlatPatch;
        if (isLarge) {
            Thermometer refining(0.2, m_Input.ProgressBar);
            if (Data::Surface::GPolyhedron2::StretchPatch(m_Mesh, m_New, false, m_Search, nullptr, &refining) != 0)
                return ExitCode::FillingFailed;
        }
        if (m_Input.Tension != 0.0) {
            // The smoothing bends the patch by the normals of its border, so these must be the
            // ones from before the filling.
            for (const VertexNormal& saved : m_Normals)
                if (saved.Kind >= 0) saved.Vertex->SetCompressedNormal(saved.Normal, unsigned(saved.Kind));
            Thermometer smoothing(isLarge ? 0.4 : 0.6, m_Input.ProgressBar);
            Data::Surface::GPolyhedron2::ReplaceContinuous(m_Mesh, m_New, m_Input.Tension, m_Search, nullptr,
                                                           &smoothing);
        }
        return ExitCode::Success;
    }

    const FillHole3DExt::Input& m_Input;
    GPolyhedron& m_Mesh;
    KylContTriExtList& m_Border;
    TriangleSearch* m_Search;
    // Empty if there is no limit. Squared, so that lengths compare without a root.
    std::optional<double> m_SquareMaximum;
    // Neither list owns its triangles. m_Near is filled only with StopIfIntersection; m_New holds
    // the patch, for refining and smoothing.
    std::vector<Triangle*> m_Near, m_New;
    std::vector<VertexNormal> m_Normals;  // of the border, before it
};

ExitCode Run(const FillHole3DExt::Input& iParam, const FillHole3DExt::InOut& ioParam) {
    DebugTool::Dump().Mesh("FillHole3DExt_MeshBefore", *ioParam.Mesh);
    // Written as a negation so that a length that is not a number is refused, too.
    if (iParam.MaxTriLength && !(*iParam.MaxTriLength > 0.0)) return ExitCode::InvalidMaxTriLength;
    if (ioParam.Hole->Size() < 2) return ExitCode::InvalidHole;
    if (ioParam.Hole->Size() == 2) return LinkSides(*ioParam.Hole->GetContour());
    return Filling(iParam, ioParam).Run();
}

}  // namespace

ExitCode FillHole3DExt::Compute(const Input& iParam, const InOut& ioParam) {
    KYL_TRACE(iParam.WallThickness, iParam.MaxTriLength, iParam.ForceFilling, iParam.StopIfIntersection, iParam.Tension,
              iParam.ProgressBar, *ioParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam);
}

ExitCode FillHole3D::Compute(const Input& iParam, const InOut& ioParam) {
    FillHole3DExt::Input input;
    input.MaxTriLength = iParam.MaxTriLength;
    input.ForceFilling = iParam.ForceFilling;
    input.StopIfIntersection = iParam.StopIfIntersection;
    input.Tension = iParam.Tension;
    input.ProgressBar = iParam.ProgressBar;
    // The simple form has no wall thickness and keeps no triangle search up to date.
    return FillHole3DExt::Compute(input, {ioParam.Mesh, ioParam.Hole, nullptr});
}

}  // namespace kyl::Algo::Reconstruction

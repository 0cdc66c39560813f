// A hole is a ring of cells, one for each free edge. It is traced by turning around the end of a free edge, through the
// fan of triangles there, until the next free edge comes.
#include "kyl/algo/reconstruction/hole/MeshHole.h"

#include <algorithm>
#include <unordered_set>
#include <utility>

#include "kyl/algo/reconstruction/hole/BorderWalk_internal.h"
#include "kyl/algo/reconstruction/hole/MeshHole_Helpers.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"

namespace kyl::Algo::Reconstruction {

using namespace Data::Primitive;

namespace {

// Turns around a vertex until a free edge starts there. False when there is none.
bool FindFreeEdge(TriangleFanCursor& at) {
    // The cursor stands on the start already, so it steps before the first test. In a closed fan
    // it comes back to that triangle and finds no border; in an open one it ends at the free edge.
    const Triangle* const start = at.GetTriangle();
    do at.Forward();
    while (at.IsInside() && at.GetTriangle() != start);
    return at.GetState() == TriangleFanCursor::State::Border;
}

}  // namespace

MeshHole::MeshHole(const MeshVertex& v) : MeshHole() {
    TriangleFanCursor at(v.TriUsing, &v, true);
    // Without a triangle at the vertex, or a corner for the cursor, the hole keeps the empty ring
    // of the default constructor.
    if (v.TriUsing && at.GetCorner() >= 0 && FindFreeEdge(at)) Init(at.GetTriangle(), at.GetCorner());
}

MeshHole::MeshHole(Triangle* triangle, signed char edge) : MeshHole() {
    int e = edge;
    // For {a, null, b} this gives edge 1. With no null among the three it gives 3, which the range
    // check below refuses, so the hole stays empty.
    if (e == -1) e = int(std::find(triangle->Neighbor, triangle->Neighbor + 3, nullptr) - triangle->Neighbor);
    if (e >= 0 && e < 3 && !triangle->Neighbor[e]) Init(triangle, e);
}

void MeshHole::Init(Triangle* triangle, int edge) {
    m_Contour = Details::WalkBorder({triangle, edge}, Details::NextInFan);
}

std::vector<MeshHole> MeshHole::AllOf(Mesh& mesh, Thermometer* progress) {
    return MeshHole_Helpers::ExtractAllHoles(mesh, progress);
}

double MeshHole::Length() const {
    double length = 0.0;
    bool isComplete = true;
    ForEachCell([&](const KylContTriExtCell& cell) {
        // The flag never returns to true, so one missing vertex makes the result 0 and not the
        // length of a part. Each cell adds the edge that leads to it; the first one thus adds the
        // edge that closes the ring.
        isComplete = isComplete && cell.BorderVertex && cell.Prev->BorderVertex;
        if (isComplete) length += (cell.BorderVertex->Position - cell.Prev->BorderVertex->Position).Length();
    });
    return isComplete ? length : 0.0;
}

GBBox MeshHole::GetBoundingBox() const {
    GBBox box;
    bool isComplete = true;
    ForEachCell([&](const KylContTriExtCell& cell) {
        isComplete = isComplete && cell.BorderVertex;
        if (isComplete) box.Update(cell.BorderVertex->Position);
    });
    return isComplete ? box : GBBox();
}

bool MeshHole::HasPoint(const MeshVertex* v) const {
    bool isThere = false;
    ForEachCell([&](const KylContTriExtCell& cell) { isThere |= cell.BorderVertex == v; });
    return isThere;
}

bool MeshHole::IsUnique() const {
    std::unordered_set<const MeshVertex*> met;
    ForEachCell([&](const KylContTriExtCell& cell) { met.insert(cell.BorderVertex); });
    return met.size() == Size();
}

Data::Line::Multiline MeshHole::ToMultiline(double enlargement) const {
    std::vector<Math::Algebra::GPointDouble> points;
    ForEachCell([&](const KylContTriExtCell& cell) { points.push_back(cell.BorderVertex->Position * enlargement); });
    if (!points.empty()) points.push_back(points.front());
    return Data::Line::Multiline(points);
}

// Where a vertex comes back, what lies between its two cells is a ring by itself.
std::vector<MeshHole> MeshHole::Split(MeshHole&& hole) {
    std::vector<MeshHole> holes;
    KylContTriExtList& rest = *hole.m_Contour;
    std::unordered_set<const MeshVertex*> met;
    KylContTriExtCell* cell = rest.First;
    do {
        // Take the ring A B C B D. At the second B, the search goes back past C to the first B and
        // counts 2 cells, B and C, which become a hole. A, B and D are left: 5 - 2 = 3.
        if (!met.insert(cell->BorderVertex).second) {
            KylContTriExtCell* first = cell->Prev;
            std::uint32_t count = 1;
            for (; first->BorderVertex != cell->BorderVertex; first = first->Prev) ++count;
            KylContTriExtList::SwapCountours(first, cell);
            holes.emplace_back(new KylContTriExtList);
            holes.back().m_Contour->Reset(first, count);
            rest.Reset(cell, rest.Count - count);
            // The walk goes once more round all that is left, starting from this cell, so earlier
            // vertices must be forgotten: A would otherwise seem to come back.
            met = {cell->BorderVertex};
        }
        cell = cell->Next;
    } while (cell != rest.First);
    // The remainder comes last, also when nothing was cut off.
    holes.push_back(std::move(hole));
    return holes;
}

}  // namespace kyl::Algo::Reconstruction

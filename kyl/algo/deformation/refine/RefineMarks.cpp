// Where to refine. The cloud isn't asked: once the vertices lie on it, their normals tell how the surface bends between
// them, and an edge is split when its cubic curve (CubicEdge.h) departs too far from it.
#include <cmath>
#include <numbers>

#include "kyl/algo/deformation/refine/RefinePasses_internal.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Trigo.h"

namespace kyl::Algo::Deformation::Refinement {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Primitive::WalkFan;
using Data::Surface::EdgeBack;

namespace {

constexpr double SliverHeight = 0.2;  // over a free edge, by its length
constexpr float LeastSupport = 6.0f;  // the weight of both ends, above which a kink is no accident of a few points

// A shared edge belongs to the triangle with the lower table index, a border edge to its only one,
// so MarkEdges judges and counts it once.
bool Owns(const Triangle& t, int edge) { return !t.Neighbor[edge] || t.TableIndex <= t.Neighbor[edge]->TableIndex; }

// Without a record, the weight is in the colour: SumContributions adds 1 there for each triangle
// with a record at this corner.
float WeightOf(const MeshVertex& v, const Records& records) {
    const VertexRecord* const record = records.Of(v);
    return record ? record->Weight : v.Colour.GetValueFloat();
}

// Frozen and Kept both leave an edge whole, but MarkEdges stores only Frozen; a Kept edge looks
// unmarked to TypeOf.
Mark Judge(const Triangle& t, int edge, const Records& records, const MarkRules& rules) {
    const MeshVertex &a = *t.Vertex[edge], &b = *t.Vertex[NextCorner(edge)];
    const Triangle* const n = t.Neighbor[edge];
    if (n ? EdgeBack(t, edge) < 0 : rules.Mode == KylRefine::FixedBorders) return Mark::Frozen;
    if (!records.IsOpen(a) && !records.IsOpen(b)) return Mark::Frozen;
    if (rules.WorkOnSelection && !(records.Moves(a) && records.Moves(b)) &&
        (records.IsOutsideSelection(t) || (n && records.IsOutsideSelection(*n))))
        return Mark::Frozen;
    const double squareLength = (b.Position - a.Position).SquareLength();
    // A split halves the edge, so with a MinSize of 1 lengths under 2 stay. Positions that aren't
    // finite end here, too.
    if (!std::isfinite(squareLength) || squareLength < 4.0 * rules.MinSize * rules.MinSize) return Mark::Kept;

    const double square =
        KylRefine::GetMiddleEdge(a.Position, b.Position, a.GetCompressedNormal(), b.GetCompressedNormal(), nullptr);
    if (square >= 0.0) return square < rules.MaxDeviation * rules.MaxDeviation ? Mark::Kept : Mark::Split;
    // The square is negative here or not a number, and the latter freezes the edge. With
    // UseWeights, end weights of 4 and 3 split a negative one, 3 and 3 don't.
    const bool isSupported = square < 0.0 && WeightOf(a, records) + WeightOf(b, records) > LeastSupport;
    return rules.UseWeights && isSupported ? Mark::Split : Mark::Frozen;
}

// Splits beside a border that stays whole make ever thinner triangles; this is where they end.
bool IsSliverAt(const Triangle& t, int edge) {
    const GPointDouble &a = t.Corner(edge), &b = t.Corner(NextCorner(edge));
    return Math::Distance::SquareDistPtLine3D(t.Corner(PreviousCorner(edge)), a, b) <
           SliverHeight * SliverHeight * (b - a).SquareLength();
}

// The triangle must have a record. Its neighbour may lack one, and is then passed over.
void SetMark(const Triangle& t, int edge, Mark mark, const Records& records) {
    records.Of(t)->EdgeMark[edge] = mark;
    if (const int back = EdgeBack(t, edge); back >= 0)
        if (TriangleRecord* const other = records.Of(*t.Neighbor[edge])) other->EdgeMark[back] = mark;
}

// A single split edge outweighs frozen ones and ends the walk. A broken fan or a triangle without
// a record gives None, whatever was met before it.
VertexType TypeOf(const MeshVertex& v, const Records& records) {
    VertexType type = v.TriUsing ? VertexType::Free : VertexType::None;
    WalkFan(v.TriUsing, &v, [&](const Triangle& t, int corner) {
        const TriangleRecord* const record = records.Of(t);
        if (corner < 0 || !record) return type = VertexType::None, true;
        for (const Mark mark : {record->EdgeMark[corner], record->EdgeMark[PreviousCorner(corner)]}) {
            if (mark == Mark::Split) return type = VertexType::BesideSplit, true;
            if (mark == Mark::Frozen) type = VertexType::BesideFrozen;
        }
        return false;
    });
    return type;
}

}  // namespace

// The angle at corner 0 is what the other two leave of pi. For corners (0,0,0), (1,0,0), (0,1,0)
// the angles are 90, 45 and 45 degrees, and the normal is (0,0,1): it points to where the corners
// run counterclockwise.
void Measure(const Triangle& t, TriangleRecord& record) {
    const GVector3 a = (t.Corner(1) - t.Corner(0)).Normalized(), b = (t.Corner(1) - t.Corner(2)).Normalized();
    const GVector3 c = (t.Corner(0) - t.Corner(2)).Normalized();
    const double second = Math::Trigo::FastACos(Dot(a, b)), third = Math::Trigo::FastACos(Dot(c, b));
    record.Angle = {std::numbers::pi - second - third, second, third};
    record.Normal = Cross(b, a).Normalized();
    record.EdgeMark = {};
}

void MeasureTriangles(MeshCore& mesh, const Records& records) {
    ForEach(mesh.Triangles, [&](const Triangle& t) {
        if (TriangleRecord* const record = records.Of(t)) Measure(t, *record);
    });
    // Not in parallel, as triangles share corners: the last one in the table gives the link. Only
    // those with records count, so that fan walks start at a triangle that is worked on.
    for (Triangle* const t : mesh.Triangles)
        if (t && records.Of(*t))
            for (MeshVertex* const v : t->Vertex) v->TriUsing = t;
}

// Weighted by the angle at the corner, a flat face counts the same whether it comes as one
// triangle of 90 degrees or as two of 45. Needs the angles and normals from Measure.
GVector3 VertexNormal(const MeshVertex& v, const Records& records) {
    GVector3 sum;
    WalkFan(v.TriUsing, &v, [&](const Triangle& t, int corner) {
        const TriangleRecord* const record = records.Of(t);
        if (record && corner >= 0) sum += record->Angle[corner] * record->Normal;
    });
    return sum.Normalized();
}

// In two passes: whether a triangle is worked on may hang on the word in which its corners keep their normals.
void StoreVertexNormals(MeshCore& mesh, const Records& records) {
    using Kind = MeshVertex::NormalKind;
    // Exact normals are never replaced. Those written here are marked FromTriangles, so they are
    // due again in the next round.
    const auto isDue = [&](const MeshVertex& v) {
        return records.Moves(v) && v.TriUsing && v.GetCompressedNormalType() != Kind::Exact;
    };
    std::vector<GVector3> normals(mesh.Vertices.size());
    ForEach(mesh.Vertices, [&](const MeshVertex& v) {
        if (isDue(v)) normals[v.TableIndex] = VertexNormal(v, records);
    });
    ForEach(mesh.Vertices, [&](MeshVertex& v) {
        if (isDue(v)) v.SetCompressedNormal(normals[v.TableIndex], Kind::FromTriangles);
    });
}

// The edges are judged in parallel, and marked in the order of the table: so the budget always ends at the same edge.
int MarkEdges(MeshCore& mesh, const Records& records, const MarkRules& rules) {
    std::vector<std::array<Mark, 3>> verdicts(mesh.Triangles.size());
    ForEach(mesh.Triangles, [&](const Triangle& t) {
        TriangleRecord* const record = records.Of(t);
        if (!record) return;
        // Marks of the round before must go first, because the second pass skips edges that have
        // one.
        record->EdgeMark = {};
        for (int k = 0; k < 3; ++k)
            if (Owns(t, k)) verdicts[t.TableIndex][k] = Judge(t, k, records, rules);
    });

    // A split adds one triangle at a border and two elsewhere. The budget is looked at before each
    // triangle, not each edge: with 998 of 1000, three inner splits still pass and give 1004, and
    // then marking ends.
    std::int64_t triangleCount = mesh.Triangles.size();
    for (const Triangle* const t : mesh.Triangles) {
        if (triangleCount >= rules.MaxTriangles) break;
        const TriangleRecord* const record = t ? records.Of(*t) : nullptr;
        for (int k = 0; record && k < 3; ++k) {
            if (!Owns(*t, k) || record->EdgeMark[k] != Mark::None) continue;
            const Mark verdict = verdicts[t->TableIndex][k];
            if (verdict != Mark::Kept) SetMark(*t, k, verdict, records);
            if (verdict == Mark::Split) triangleCount += t->Neighbor[k] ? 2 : 1;
            // This also takes back splits marked before on the edges of the sliver, without giving
            // their triangles back to the budget. Later owners of these edges find them marked and
            // leave them.
            if (!t->Neighbor[k] && rules.Mode == KylRefine::FixedBorders && IsSliverAt(*t, k))
                for (int edge = 0; edge < 3; ++edge) SetMark(*t, edge, Mark::Frozen, records);
        }
    }

    // Counted from the final marks, since slivers may have undone some splits.
    int count = 0;
    for (const Triangle* const t : mesh.Triangles)
        if (const TriangleRecord* const record = t ? records.Of(*t) : nullptr)
            for (int k = 0; k < 3; ++k) count += record->EdgeMark[k] == Mark::Split && Owns(*t, k);
    return count;
}

void SetVertexTypes(MeshCore& mesh, const Records& records) {
    ForEach(mesh.Vertices, [&](const MeshVertex& v) {
        if (VertexRecord* const record = records.Of(v); record && records.IsOpen(v)) record->Type = TypeOf(v, records);
    });
}

// Goes by the types from SetVertexTypes, which must be up to date. Vertices beside a split, or of
// type None, stay open; an edge between two locked ones is frozen by Judge from then on.
void LockVertices(MeshCore& mesh, const Records& records) {
    ForEach(mesh.Vertices, [&](MeshVertex& v) {
        const VertexRecord* const record = records.Of(v);
        if (record && records.IsOpen(v) &&
            (record->Type == VertexType::Free || record->Type == VertexType::BesideFrozen))
            records.Lock(v);
    });
}

}  // namespace kyl::Algo::Deformation::Refinement

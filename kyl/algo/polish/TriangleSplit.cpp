// A split is a Delaunay insertion (Bowyer-Watson) of the edge's middle, made on each side of the edge by itself and
// seen along the mean normal there. On a smooth surface that is all. At folds, on thin walls and among slivers the
// projection misleads, so each split is planned first and judged by the triangles that it would make; if they are bad,
// a more careful plan is tried, down to plain bisection of the two triangles at the edge. Triangles that cut across a
// bend are also refused where they would cross others, as in a thin curved wall.
//
// Why it ends. Splits that make well-shaped triangles use up area. All others must make progress: every new edge is
// short enough already, or clearly shorter than the one that is split. That is always so for the longest edge far and
// wide (Rivara's longest-edge bisection), so a refused edge gets its turn later.
#include "kyl/algo/polish/TriangleSplit.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <deque>
#include <numeric>
#include <optional>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/VDoublet.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/insertion/FindRegion_internal.h"
#include "kyl/data/surface/insertion/iS3_VoroAnalyser_internal.h"
#include "kyl/data/surface/iS3_IntersectionTriTri.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/repair/FlatTriangles_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Exception.h"
#include "kyl/platform/Scope.h"

namespace kyl::Algo::Polish {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::Details::FlatHeight;
using Data::Surface::Details::RelativeHeight;

namespace {

constexpr double WidestFold = double(-0.996f);  // the cosine between normals that are still averaged: 175 degrees
constexpr double GentleFold = 0.5;              // 60 degrees: careful plans don't reach across more
// No plan reaches across a right angle, crease or not: on a thin wall it would come round to the other face.
constexpr double RightAngle = 1e-6;  // its cosine, with room for rounding
constexpr double Sliver = 0.02;      // height by longest edge, below which a triangle isn't well shaped
// Of the square lengths of a new edge and the split one. The median on a triangle's longest side has 3/4 at most.
constexpr double ClearlyShorter = 0.8;
// Of a new vertex above the triangles that make way, by the maximum length. Where coarse triangles bend more, a wider
// region would cut the corner off the body.
constexpr double MostHeight = 0.2;
constexpr double LeastHeight = 1e-9;  // of the same: less is rounding
// Sound meshes need some three passes for each halving of their edges. From here on every split must make progress.
constexpr std::uint32_t PatientPasses = 48;

bool IsInner(const Triangle& t, int edge) { return t.Neighbor[edge] && t.Neighbor[edge]->IsSelected(); }

Matrix3x3 FrameAt(const Triangle& t, int edge) {
    Matrix3x3 frame;
    t.NormaleOnEdge(edge, 4, &frame, nullptr, WidestFold);
    return frame;
}

Matrix3x3 OwnFrame(const Triangle& t) {
    Matrix3x3 frame;
    frame.InitLandmarkZ(t.GetNormal(1));
    return frame;
}

// What the triangles of a plan would be like.
struct Verdict {
    bool IsPossible = true;
    bool TurnsOver = false;         // one of them faces away from the one that is split
    double Flattest = 1.0;          // the least of height by longest edge
    double LongestNewSquare = 0.0;  // among the edges from the new vertex that may be split in their turn
    double Height = 0.0;            // of the new vertex, above the planes of those that make way
};

// One side of the edge that is split, and the triangles there that make way.
struct Side {
    Triangle* Tri;
    int Edge;
    Matrix3x3 Frame = {};
    Data::Primitive::VDoublet Region = {};       // with both ends of the edge, once it is planned
    Triangle *First = nullptr, *Last = nullptr;  // of the new ones: at the edge's end, and at its start

    bool PlanDelaunay(MeshVertex& v, const Matrix3x3& frame, double cosineLimit) {
        const GVector3 normal = std::as_const(*Tri).GetNormal(1);
        Frame = frame;
        Region = FindRegion(*Tri->Owner, v, Tri, Tri->Vertex[NextCorner(Edge)], Tri->Vertex[Edge],
                            {.Frame = &Frame,
                             .IsOnEdge = true,
                             .Normal = &normal,
                             .LeastCosine = cosineLimit,
                             .Marks = Data::Surface::ContourAttribMode::InternalFlags});
        if (Region.Records.empty()) return false;
        AddEnds();
        return true;
    }

    bool PlanBisection() {
        const int opposite = PreviousCorner(Edge);
        Region = {Tri->Neighbor[NextCorner(Edge)], {{Tri->Vertex[opposite], 1, Tri, Tri->Neighbor[opposite]}}};
        AddEnds();
        return true;
    }

    void AddEnds() {
        Region.Records.push_front({Tri->Vertex[NextCorner(Edge)], 1, nullptr, Region.OuterTriangle});
        Region.Records.push_back({Tri->Vertex[Edge], 1, Tri, nullptr});
    }

    // Where the mesh is hardly larger than they are, the two regions may meet behind the edge's ends.
    bool Touches(const Side& other) const {
        for (std::size_t i = 1; i + 1 < Region.Records.size(); ++i)
            for (const auto& record : other.Region.Records)
                if (Region.Records[i].Vertex == record.Vertex) return true;
        return false;
    }

    void Judge(MeshVertex& v, Verdict& verdict) const {
        const GVector3 axis = Frame.Row(2), former = std::as_const(*Tri).GetNormal(0);
        const auto judge = [&](const MeshVertex* a, const MeshVertex* b, const MeshVertex* c) {
            verdict.Flattest = std::min(verdict.Flattest, RelativeHeight(a->Position, b->Position, c->Position));
            verdict.TurnsOver |= Dot(Cross(b->Position - a->Position, c->Position - a->Position), former) <= 0.0;
            if (c != &v || !Tri->IsSelected()) return;
            for (const MeshVertex* const end : {a, b})
                verdict.LongestNewSquare =
                    std::max(verdict.LongestNewSquare, (end->Position - v.Position).SquareLength());
        };
        const auto& border = Region.Records;
        for (const auto& record : border)
            if (const Triangle* const t = record.InnerTriangle)
                verdict.Height = std::max(verdict.Height, std::abs(Dot(t->GetNormal(1), v.Position - t->Corner(0))));
        if (std::ranges::all_of(border, [](const auto& record) { return record.Kind == 1; })) {  // mostly: a plain fan
            for (std::size_t i = 1; i < border.size(); ++i) judge(border[i - 1].Vertex, border[i].Vertex, &v);
            return;
        }
        const auto triangles = Data::Surface::ForeseeRemeshing(border, v, &axis);
        verdict.IsPossible &= !triangles.empty();
        for (const auto& [a, b, c] : triangles) judge(a, b, c);
    }

    void Remesh(MeshVertex& v, bool isSharp) {
        const bool isSelected = Tri->IsSelected();
        const GVector3 axis = Frame.Row(2);
        Data::Surface::GPolyhedron2::RemeshContour(*Tri->Owner, Region.Records, v, First, Last, &axis, nullptr);
        First->SetAttribEdge(2, isSharp);
        Last->SetAttribEdge(1, isSharp);
        for (Triangle* const t : {First, Last})
            if (!isSelected) t->Flags &= ~Triangle::SelectedFlag;
    }
};

// In the order of trying.
enum class Plan {
    AlongMeanNormal,
    AlongOwnNormals,  // of the two triangles, and not across folds
    Bisection,
    BisectionInTheMiddle,  // of the edge itself, not on the target: changes no shape, so it can't be wrong
};

class EdgeSplit {
public:
    EdgeSplit(Triangle& t, int edge, int back) : m_Near{&t, edge}, m_IsSharp(t.GetAttribEdge(edge) != 0) {
        if (t.Neighbor[edge]) m_Far = Side{t.Neighbor[edge], back};
    }

    Verdict Prepare(Plan plan, MeshVertex& v, double cosineLimit) {
        Verdict verdict;
        verdict.IsPossible = FindRegions(plan, v, cosineLimit) && !(m_Far && m_Far->Touches(m_Near));
        if (!verdict.IsPossible) return verdict;
        m_Near.Judge(v, verdict);
        if (m_Far) m_Far->Judge(v, verdict);
        return verdict;
    }

    // Whether triangles of the plan that was prepared last would lie on their neighbours, or cross those or any in the
    // search. If not, the ones that make way are out of it.
    bool WouldTangle(MeshVertex& v, Data::Primitive::TriangleSearchOctree& search) const {
        std::deque<Triangle> foreseen;
        const ScopeBase forget([&foreseen] {  // else the end of these triangles would show in the mesh
            for (Triangle& t : foreseen) {
                std::ranges::fill(t.Vertex, nullptr);
                std::ranges::fill(t.Neighbor, nullptr);
            }
        });
        std::vector<Triangle*> made, around, leaving;
        for (const Side* const side : {&m_Near, m_Far ? &*m_Far : nullptr}) {
            if (!side) continue;
            const GVector3 axis = side->Frame.Row(2);
            for (const auto& corners : Data::Surface::ForeseeRemeshing(side->Region.Records, v, &axis))
                std::ranges::copy(corners, made.emplace_back(&foreseen.emplace_back())->Vertex);
            for (const auto& record : side->Region.Records) {
                if (record.OuterTriangle) around.push_back(record.OuterTriangle);
                if (record.InnerTriangle && std::ranges::find(leaving, record.InnerTriangle) == leaving.end())
                    leaving.push_back(record.InnerTriangle);
            }
        }
        around.insert(around.begin(), made.begin(), made.end());
        for (Triangle* const t : made)
            for (int k = 0; k < 3; ++k)
                for (Triangle* const other : around) {
                    const int back = other->FindVertexIndex(t->Vertex[NextCorner(k)]);
                    if (back >= 0 && other->Vertex[NextCorner(back)] == t->Vertex[k]) t->Neighbor[k] = other;
                }

        if (Data::Surface::Details::HasFold(made)) return true;
        for (Triangle* const t : leaving) search.RemoveTriangle(t);
        if (!Data::Surface::iS3_IntersectionTriTri::DoesAnyCross(around, made.size(), search)) return false;
        for (Triangle* const t : leaving) search.InsertTriangle(t);
        return true;
    }

    void CarryOut(MeshVertex& v) {  // the plan that was prepared last
        m_Near.Remesh(v, m_IsSharp);
        if (!m_Far) return;
        m_Far->Remesh(v, m_IsSharp);
        assert(!m_Near.First->Neighbor[2] && !m_Near.Last->Neighbor[1]);
        Data::Surface::Link(m_Near.First, 2, m_Far->Last, 1);
        Data::Surface::Link(m_Near.Last, 1, m_Far->First, 2);
    }

private:
    bool FindRegions(Plan plan, MeshVertex& v, double cosineLimit) {
        if (plan == Plan::AlongMeanNormal) {
            const Matrix3x3 frame = FrameAt(*m_Near.Tri, m_Near.Edge);
            return m_Near.PlanDelaunay(v, frame, cosineLimit) &&
                   (!m_Far ||
                    m_Far->PlanDelaunay(v, m_IsSharp ? FrameAt(*m_Far->Tri, m_Far->Edge) : frame, cosineLimit));
        }
        const auto find = [&](Side& side) {
            return plan == Plan::AlongOwnNormals
                       ? side.PlanDelaunay(v, OwnFrame(*side.Tri), std::max(cosineLimit, GentleFold))
                       : side.PlanBisection();
        };
        return find(m_Near) && (!m_Far || find(*m_Far));
    }

    Side m_Near;
    std::optional<Side> m_Far;
    const bool m_IsSharp;
};

// Has only the triangles in some places.
class OctreeOfPlaces : public Data::Primitive::TriangleSearchOctree {
public:
    OctreeOfPlaces(const GPolyhedron& mesh, Data::Surface::Details::BoxTree places)
        : TriangleSearchOctree(Cells::Coarse), m_Places(std::move(places)) {
        InitFirstVoxel(mesh);
        for (Triangle* const t : mesh.Triangles) OctreeOfPlaces::InsertTriangle(t);
    }
    void InsertTriangle(Triangle* t) override {
        GBBox box;
        for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
        if (m_Places.MeetsAny(box)) TriangleSearchOctree::InsertTriangle(t);
    }

private:
    Data::Surface::Details::BoxTree m_Places;
};

}  // namespace

// Segments that new vertices keep away from.
class TriangleSplit::Borders {
public:
    using Segment = std::pair<GPointDouble, GPointDouble>;

    explicit Borders(std::vector<Segment> segments) : m_Segments(std::move(segments)), m_Boxes({}, {}) {
        std::vector<std::uint32_t> all(m_Segments.size());
        std::iota(all.begin(), all.end(), 0u);
        m_Boxes = Data::Surface::Details::BoxTree(all, [this](std::uint32_t i) {
            GBBox box;
            box.Update(m_Segments[i].first);
            box.Update(m_Segments[i].second);
            return box;
        });
    }
    bool AreNearer(const GPointDouble& p, double distance) const {
        const double square = distance * distance;
        bool isFound = false;
        const auto mayBe = [&](const GBBox& box) {
            const GVector3 below = box.GetLowerPt() - p, above = p - box.GetUpperPt();
            const GVector3 way(std::max({below.x, above.x, 0.0}), std::max({below.y, above.y, 0.0}),
                               std::max({below.z, above.z, 0.0}));
            return !isFound && way.SquareLength() <= square;
        };
        m_Boxes.ForEachWhere(mayBe, [&](std::uint32_t i) {
            const auto& [a, b] = m_Segments[i];
            isFound = isFound || Math::Distance::SquareDistPtLine3D(p, a, b) < square;
        });
        return isFound;
    }

private:
    std::vector<Segment> m_Segments;
    Data::Surface::Details::BoxTree m_Boxes;
};

TriangleSplit::TriangleSplit(double maximumLength, double cosineLimit, bool splitFree)
    : m_SquareMaximum(maximumLength * maximumLength),
      m_CosineLimit(std::max(cosineLimit, RightAngle)),
      m_SplitFree(splitFree) {}

TriangleSplit::~TriangleSplit() = default;

void TriangleSplit::KeepSheetsApart(GPolyhedron& mesh, General::Thermometer* onlyForStop) {
    const auto isBent = [this](const Triangle& t) {  // so that new triangles may cut across
        return t.IsSelected() && std::ranges::any_of(t.Neighbor, [&](const Triangle* n) {
                   const double cosine = n ? Dot(t.GetNormal(1), n->GetNormal(1)) : 1.0;
                   return cosine >= m_CosineLimit && cosine < 1.0 - Math::Utility::EPSIL_DBLE;
               });
    };
    auto places =
        Data::Surface::Details::BoxNarrowPlaces(mesh, MostHeight * std::sqrt(m_SquareMaximum), onlyForStop, isBent);
    auto octree = std::make_unique<OctreeOfPlaces>(mesh, std::move(places));
    m_Narrow = octree.get();
    mesh.ExchangeOptimStruct(std::move(octree));
}

void TriangleSplit::SetTargetSurface(const Mesh& mesh) {
    m_Target = mesh.Clone();
    m_Target.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    // An edge that cuts across a fold runs through the solid, and on a thin wall its middle lands on the wrong face.
    m_CosineLimit = std::max(m_CosineLimit, GentleFold);
}

bool TriangleSplit::SetupBordersConstraints(const Mesh& mesh, const std::vector<Data::Line::Multiline>& lines) try {
    std::vector<Borders::Segment> segments;
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3 && !m_SplitFree && t->IsSelected(); ++k)
            if (!IsInner(*t, k)) segments.emplace_back(t->Corner(k), t->Corner(NextCorner(k)));
    for (const Data::Line::Multiline& line : lines)
        for (unsigned i = 1; i < line.GetPointCount(); ++i) segments.emplace_back(line[i - 1], line[i]);

    if (!std::ranges::all_of(segments,
                             [](const auto& s) { return std::isfinite((s.second - s.first).SquareLength()); }))
        return false;
    if (!segments.empty()) m_Borders = std::make_unique<Borders>(std::move(segments));
    return true;
} catch (const std::bad_alloc&) {
    HandleException();
    return false;
}

void TriangleSplit::NextIteration() {
    ++m_Pass;
    m_FirstNewVertex = Data::Primitive::NoTableIndex;
}

bool TriangleSplit::GetEdgesSquareLengths(const Triangle& t, SquareLengths& lengths) const {
    const auto isNew = [&](int corner) { return m_Pass != 0 && t.Vertex[corner]->TableIndex >= m_FirstNewVertex; };
    bool isWaiting = false;
    for (int k = 0; k < 3; ++k) {
        lengths[k] = m_SplitFree || IsInner(t, k) ? (t.Corner(NextCorner(k)) - t.Corner(k)).SquareLength() : 0.0;
        if (isNew(k) || isNew(NextCorner(k))) isWaiting |= std::exchange(lengths[k], 0.0) > m_SquareMaximum;
    }
    return isWaiting;
}

short TriangleSplit::GetEdgeToInvestigate(const SquareLengths& lengths) const {
    const auto longest = std::max_element(lengths.begin(), lengths.end());
    return *longest > m_SquareMaximum ? short(longest - lengths.begin()) : short(-1);
}

GPointDouble TriangleSplit::GetNewVertexCoordinates(const Triangle& t, int edge) const {
    using Projection::ProjectPointOnMesh;
    const GPointDouble middle = (t.Corner(edge) + t.Corner(NextCorner(edge))) * 0.5;
    if (m_Target.IsEmpty()) return middle;
    const auto foot = ProjectPointOnMesh::Compute({m_Target, middle});
    return foot.ExitCode == ProjectPointOnMesh::ExitCode::Success ? foot.Output.ProjectedPoint : middle;
}

bool TriangleSplit::IsNewVertexAccepted(const GPointDouble& p) const {
    return p.IsValid() && !(m_Borders && m_Borders->AreNearer(p, 0.5 * std::sqrt(m_SquareMaximum)));
}

bool TriangleSplit::SplitTriangleEdge(Triangle* t, short edge) {
    const GPointDouble place = GetNewVertexCoordinates(*t, edge);
    const Triangle* const n = t->Neighbor[edge];
    const int back = Data::Surface::EdgeBack(*t, edge);
    if (!IsNewVertexAccepted(place) || (t->Flags & Triangle::InternalFlag)) return false;
    if (n && (back < 0 || n->Vertex[back] == t->Vertex[edge] || n->Flags & Triangle::InternalFlag)) return false;

    const GPointDouble &from = t->Corner(edge), &to = t->Corner(NextCorner(edge));
    const double progressBelow = std::max(m_SquareMaximum, ClearlyShorter * (to - from).SquareLength());
    auto v = std::make_unique<MeshVertex>(place);
    EdgeSplit split(*t, edge, back);
    for (const Plan plan :
         {Plan::AlongMeanNormal, Plan::AlongOwnNormals, Plan::Bisection, Plan::BisectionInTheMiddle}) {
        const bool isLastResort = plan == Plan::BisectionInTheMiddle;
        if (isLastResort) v->Position = (from + to) * 0.5;
        const Verdict verdict = split.Prepare(plan, *v, m_CosineLimit);
        if (!verdict.IsPossible) continue;
        const bool keepsShape = plan == Plan::Bisection || verdict.Height <= MostHeight * std::sqrt(m_SquareMaximum);
        const bool isSound = isLastResort || (keepsShape && !verdict.TurnsOver && verdict.Flattest > FlatHeight);
        const bool usesUpArea = verdict.Flattest >= Sliver && m_Pass <= PatientPasses;
        if (!isSound || !(usesUpArea || verdict.LongestNewSquare <= progressBelow)) continue;
        const bool movesSurface = !isLastResort && verdict.Height > LeastHeight * std::sqrt(m_SquareMaximum);
        if (movesSurface && m_Narrow && split.WouldTangle(*v, *m_Narrow)) continue;

        t->Owner->Vertices.RecordNewElm(v.get());
        m_FirstNewVertex = std::min(m_FirstNewVertex, v->TableIndex);
        Data::Surface::CompleteNewVertex(*v, *t->Owner, *t, edge);
        split.CarryOut(*v.release());
        return true;
    }
    return false;
}

}  // namespace kyl::Algo::Polish

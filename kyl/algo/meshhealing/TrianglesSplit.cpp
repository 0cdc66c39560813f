// Each triangle has a queue of pending cuts. One cut at a time, its ends are inserted as vertices: on an edge that
// makes two pieces, inside three. The pieces take over the pending cuts, clipped to them, and a cut is done when both
// its ends are corners.
//
// The new edges from the ends to the corners, the guard segments, may cross other pending cuts, which are then made in
// two halves. So cuts whose guards cross nothing go first.
//
// Two rules keep the sheets together. An edge is split in all triangles that have it, of whatever sheet. And a vertex
// that a triangle gets is offered as a point cut to its partners, the triangles that it meets.
//
// Points are located by their distance in the plane of the uncut triangle, the face: the plane of a thin piece is too
// uncertain. Links are ignored meanwhile, and made anew in the end.
#include "kyl/algo/meshhealing/TrianglesSplit.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <memory>
#include <optional>
#include <tuple>
#include <unordered_map>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/SuppressDoubleChunk.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/insertion/LocalRemeshing_internal.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/PointCells_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = TrianglesSplit::ExitCode;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::MeshEdit;
using Location = Triangle::Location;

namespace {

constexpr std::size_t VisitsPerCut = 1000;  // a dozen is usual
constexpr double RoundingError = 1e-14;     // of a computed point, relative to its coordinates
// Among points that lie on a line within the tolerance, insertions could undo each other for ever.
constexpr int MostInsertionsOfVertex = 4;  // into one face

// ---- Cuts and triangles in a plane

bool IsCorner(int location) { return location >= Location::FirstCorner && location < Location::Nowhere; }
bool IsEdge(int location) { return location >= Location::FirstEdge && location < Location::FirstCorner; }

class Plane {
public:
    Plane(const Triangle& t, double tolerance) : m_Origin(t.Corner(0)), m_Normal(t.GetNormal(1)), m_Tol(tolerance) {}

    // A Triangle::Location. The slack multiplies the tolerance, but for that of corners.
    int LocatePoint(const Triangle& t, const GPointDouble& p, double slack = 1.0) const {
        const double reach = slack * m_Tol;
        if (!(std::abs(Dot(p - m_Origin, m_Normal)) < reach)) return Location::Nowhere;
        int nearest = Location::Nowhere;
        double least = m_Tol;
        for (int k = 0; k < 3; ++k)
            if (const double distance = Flat(p - t.Corner(k)).Length(); distance < least)
                least = distance, nearest = Location::FirstCorner + k;
        if (IsCorner(nearest)) return nearest;

        bool isInside = true;
        for (int k = 0; k < 3; ++k) isInside &= Side(EdgeOf(t, k), p) > 0.0;
        least = isInside ? m_Tol : reach;
        for (int k = 0; k < 3; ++k)
            if (const double distance = Distance(EdgeOf(t, k), p); distance < least)
                least = distance, nearest = Location::FirstEdge + k;
        return IsEdge(nearest) || !isInside ? nearest : Location::Inside;
    }

    // What lies within the triangle reaches from the first to the last of its contacts.
    std::optional<SimpleSegment> ClipSegmentToTriangle(const SimpleSegment& s, const Triangle& t) const {
        std::optional<SimpleSegment> clipped;
        const auto add = [&](const GPointDouble& p) {
            if (!clipped) clipped = SimpleSegment(p, p);
            if (Dot(p - clipped->Origin(), s.GetDirection()) < 0.0) clipped->Origin() = p;
            if (Dot(p - clipped->End(), s.GetDirection()) > 0.0) clipped->End() = p;
        };
        int within = 0;
        for (const GPointDouble& end : {s.Origin(), s.End()})
            if (LocatePoint(t, end, SnapSlack) != Location::Nowhere && !IsBeside(t, end)) add(end), ++within;
        if (within == 2) return s;
        if (s.IsNull(m_Tol)) return clipped;

        for (int k = 0; k < 3; ++k) {
            if (Distance(s, t.Corner(k)) < m_Tol) add(t.Corner(k));
            if (const std::optional<GPointDouble> p = FindCrossing(s, EdgeOf(t, k))) add(*p);
        }
        return clipped;
    }

    // The point of a where it crosses b. Nothing where they only touch: an end of one lies on the other.
    std::optional<GPointDouble> FindCrossing(const SimpleSegment& a, const SimpleSegment& b) const {
        const double before = Side(b, a.Origin()), after = Side(b, a.End());
        if (!(before * after < 0.0 && Side(a, b.Origin()) * Side(a, b.End()) < 0.0)) return std::nullopt;
        if (std::min({Distance(a, b.Origin()), Distance(a, b.End()), Distance(b, a.Origin()), Distance(b, a.End())}) <
            m_Tol)
            return std::nullopt;
        return a.Origin() + before / (before - after) * a.GetDirection();
    }

    // A vertex that stands for a point may lie in the corner of its box, at root 3 times the tolerance.
    static constexpr double SnapSlack = 2.0;

private:
    static SimpleSegment EdgeOf(const Triangle& t, int k) { return {t.Corner(k), t.Corner(NextCorner(k))}; }
    GVector3 Flat(const GVector3& v) const { return v - Dot(v, m_Normal) * m_Normal; }
    // Above 0 to the left of the segment.
    double Side(const SimpleSegment& s, const GPointDouble& p) const {
        return Dot(Cross(s.GetDirection(), p - s.Origin()), m_Normal);
    }
    double Distance(const SimpleSegment& s, const GPointDouble& p) const {
        const GVector3 along = Flat(s.GetDirection()), toPoint = Flat(p - s.Origin());
        const double square = along.SquareLength();
        return (toPoint - (square > 0.0 ? std::clamp(Dot(toPoint, along) / square, 0.0, 1.0) : 0.0) * along).Length();
    }
    bool IsBeside(const Triangle& t, const GPointDouble& p) const {
        return LocatePoint(t, p - Dot(p - m_Origin, m_Normal) * m_Normal) == Location::Nowhere;
    }

    GPointDouble m_Origin;
    GVector3 m_Normal;
    double m_Tol;
};

// The longest first; then by their coordinates, so that the order of the input doesn't matter.
bool SegmentOrder(const SimpleSegment& a, const SimpleSegment& b) {
    return std::tuple(b.GetLengthSq(), GVector3(b.Origin()), GVector3(b.End())) <
           std::tuple(a.GetLengthSq(), GVector3(a.Origin()), GVector3(a.End()));
}

bool SameSegment(const SimpleSegment& a, const SimpleSegment& b, double tolerance) {
    const auto isEndOfB = [&](const GPointDouble& p) {
        return std::min((p - b.Origin()).Length(), (p - b.End()).Length()) <= tolerance;
    };
    return isEndOfB(a.Origin()) && isEndOfB(a.End()) && a.IsNull(tolerance) == b.IsNull(tolerance);
}

// ---- The mesh

// Finds the vertex for a point, and makes it if there is none.
class VertexIndex {
public:
    VertexIndex(GPolyhedron& mesh, double tolerance)
        : m_Mesh(mesh), m_Tol(tolerance), m_Cells(0, tolerance, CellsPerReach) {
        Refill();
    }

    MeshVertex* FindOrAdd(const GPointDouble& p, const MeshVertex& model) {
        std::uint32_t first = Data::Primitive::NoTableIndex;
        m_Cells.ForEachNear(p, [&](std::uint32_t i) {
            if (i < first && (m_Mesh.Vertices[i]->Position - p).MaxAbs() <= m_Tol) first = i;
        });
        if (first != Data::Primitive::NoTableIndex) return m_Mesh.Vertices[first];

        if (m_Mesh.Vertices.size() == m_Capacity) Refill();
        auto v = std::make_unique<MeshVertex>(p);
        v->Colour = model.Colour;
        m_Mesh.Vertices.RecordNewElm(v.get());
        m_Cells.Add(v->TableIndex, p);
        return v.release();
    }

private:
    static constexpr double CellsPerReach = 4.0;  // small cells, since the tolerance may be as long as an edge

    void Refill() {
        m_Capacity = 2 * std::size_t{m_Mesh.Vertices.size()};
        m_Cells = Partition::PointCells(m_Capacity, m_Tol, CellsPerReach);
        for (const MeshVertex* const v : m_Mesh.Vertices) m_Cells.Add(v->TableIndex, v->Position);
    }

    GPolyhedron& m_Mesh;
    double m_Tol;
    std::size_t m_Capacity = 0;
    Partition::PointCells m_Cells;
};

// Moves a corner to a vertex within the triangle; its texture coordinates follow.
void ReplaceCorner(Triangle& t, int corner, MeshVertex* v) {
    if (auto* const uv = Data::Surface::TextureCoordinatesOf(t)) {
        const GVector3 normal = t.GetNormal(0);
        Math::Algebra::Point2D mixed{0.0, 0.0};
        for (unsigned short k = 0; k < 3; ++k) {
            const GVector3 a = t.Corner(NextCorner(k)) - v->Position, b = t.Corner(PreviousCorner(k)) - v->Position;
            const double weight = Dot(Cross(a, b), normal) / normal.SquareLength();
            mixed = {mixed.x + weight * uv->GetCoords(k).x, mixed.y + weight * uv->GetCoords(k).y};
        }
        if (normal.SquareLength() > 0.0) uv->SetCoords(static_cast<unsigned short>(corner), mixed);
    }
    t.Vertex[corner] = v;
}

// ---- The cutting

// A triangle as it came.
struct Face {
    Plane plane;
    GBBox box;  // widened by the tolerance
    std::vector<Face*> partners;
    std::vector<Triangle*> pieces;
    std::unordered_map<const MeshVertex*, int> insertions;  // has each vertex that was offered to the partners
};

struct Piece {
    Face* face = nullptr;  // null for a triangle that meets no other
    std::vector<SimpleSegment> pendingCuts;
    bool isQueued = false;
    bool isGone = false;
};

// Where the ends of a cut go into a triangle.
struct SplitPlan {
    GPointDouble First;  // is inserted first; the rest of the cut follows in the piece that holds it
    std::vector<SimpleSegment> GuardSegments;
};

class SplitContext {
public:
    SplitContext(GPolyhedron& mesh, double tolerance)
        : m_Mesh(mesh), m_Tol(tolerance), m_Vertices(mesh, tolerance), m_Pieces(mesh.Triangles.size()) {}

    // Returns the number of cuts.
    std::size_t PrepareCuts(const std::vector<TriangleIntersection>& intersections) {
        for (const TriangleIntersection& pair : intersections) {
            const std::uint32_t a = pair.Triangles.first->TableIndex, b = pair.Triangles.second->TableIndex;
            for (const auto& [own, other] : {std::pair(a, b), std::pair(b, a)}) {
                std::vector<Face*>& partners = FaceOf(own).partners;
                if (partners.empty() || partners.back() != &FaceOf(other)) partners.push_back(&FaceOf(other));
                std::ranges::copy(pair.Segments, std::back_inserter(m_Pieces[own].pendingCuts));
            }
        }
        for (Triangle* const t : m_Mesh.Triangles)
            for (const MeshVertex* const v : t->Vertex)
                if (const auto around = m_Around.find(v); around != m_Around.end()) around->second.push_back(t);

        ShareCorners();

        std::size_t count = 0;
        for (Triangle* const t : m_Mesh.Triangles) {
            std::vector<SimpleSegment> cuts = std::exchange(m_Pieces[t->TableIndex].pendingCuts, {});
            std::ranges::sort(cuts, SegmentOrder);
            for (std::size_t i = 0; i < cuts.size(); ++i)
                if (i == 0 || !SameSegment(cuts[i], cuts[i - 1], m_Tol)) AddCut(t, cuts[i]), ++count;
        }
        return count;
    }

    bool HasPendingCuts() const { return !m_Queue.empty(); }
    bool HasChanged() const { return m_HasChanged; }

    void VisitNext() {
        Triangle* const t = m_Queue.front();
        m_Queue.pop_front();
        SplitTriangleOnce(t);
        m_Pieces[t->TableIndex].isQueued = false;
        Enqueue(t);
    }

    std::vector<Triangle*> GetGoneTriangles() const {
        std::vector<Triangle*> gone;
        for (Triangle* const t : m_Mesh.Triangles)
            if (m_Pieces[t->TableIndex].isGone) gone.push_back(t);
        return gone;
    }

private:
    Face& FaceOf(std::uint32_t index) {
        Face*& face = m_Pieces[index].face;
        if (face) return *face;
        Triangle* const t = m_Mesh.Triangles[index];
        face = &m_Faces.emplace_back(Face{Plane(*t, m_Tol), {}, {}, {t}, {}});
        const GVector3 margin = Plane::SnapSlack * GVector3(m_Tol, m_Tol, m_Tol);
        for (const MeshVertex* const v : t->Vertex) {
            face->box.Update(GBBox(v->Position - margin, v->Position + margin));
            m_Around[v];
        }
        return *face;
    }

    // Sheets that touch in a corner often have a vertex each there, which rounding has set apart.
    void ShareCorners() {
        std::vector<MeshVertex*> corners;
        for (const auto& [v, around] : m_Around) corners.push_back(m_Mesh.Vertices[v->TableIndex]);
        std::ranges::sort(corners, {}, &MeshVertex::TableIndex);
        for (MeshVertex* const v : corners) {
            MeshVertex* const first = m_Vertices.FindOrAdd(v->Position, *v);
            const auto kept = m_Around.find(first);
            if (first == v || kept == m_Around.end()) continue;
            std::vector<Triangle*>& around = m_Around[v];
            if (std::ranges::any_of(around, [&](const Triangle* t) { return t->FindVertexIndex(first) >= 0; }))
                continue;
            for (Triangle* const t : around) std::replace(t->Vertex, t->Vertex + 3, v, first);
            kept->second.insert(kept->second.end(), around.begin(), around.end());
            around.clear();
            m_HasChanged = true;
        }
    }

    void Enqueue(Triangle* t) {
        Piece& piece = m_Pieces[t->TableIndex];
        if (!piece.pendingCuts.empty() && !std::exchange(piece.isQueued, true)) m_Queue.push_back(t);
    }

    // As much of it as lies in the triangle.
    void AddCut(Triangle* t, const SimpleSegment& cut) {
        Piece& piece = m_Pieces[t->TableIndex];
        if (piece.isGone || !piece.face) return;
        const std::optional<SimpleSegment> clipped = piece.face->plane.ClipSegmentToTriangle(cut, *t);
        if (!clipped) return;
        piece.pendingCuts.push_back(*clipped);
        Enqueue(t);
    }

    void OfferToPartners(Face& face, const MeshVertex* v) {
        if (!face.insertions.try_emplace(v, 0).second) return;
        const GBBox place(v->Position, v->Position);
        for (const Face* const partner : face.partners)
            if (partner->box.Contains(place) && !partner->insertions.contains(v))
                for (Triangle* const t : partner->pieces) AddCut(t, {v->Position, v->Position});
    }

    // Nothing for a cut that is done; its ends are offered to the partners then.
    std::optional<SplitPlan> PlanSplit(const Triangle& t, SimpleSegment cut) {
        Face& face = *m_Pieces[t.TableIndex].face;
        int origin = face.plane.LocatePoint(t, cut.Origin(), Plane::SnapSlack);
        int end = face.plane.LocatePoint(t, cut.End(), Plane::SnapSlack);
        const auto isOpen = [](int location) { return location == Location::Inside || IsEdge(location); };
        if (!isOpen(origin) && !isOpen(end)) {
            for (const int location : {origin, end})
                if (IsCorner(location)) OfferToPartners(face, t.Vertex[location - Location::FirstCorner]);
            return std::nullopt;
        }
        // An end inside goes first: the other one then lies on an edge of its pieces.
        if (!isOpen(origin) || (end == Location::Inside && IsEdge(origin))) cut.Reverse(), std::swap(origin, end);

        SplitPlan plan{cut.Origin(), {}};
        for (int k = 0; k < 3; ++k) {
            if (origin == Location::Inside || k == PreviousCorner(origin))
                plan.GuardSegments.emplace_back(cut.Origin(), t.Corner(k));
            if (end == Location::Inside || (IsEdge(end) && end == origin && k == PreviousCorner(end)))
                plan.GuardSegments.emplace_back(cut.End(), t.Corner(k));
        }
        return plan;
    }

    bool CrossesPendingCut(const SplitPlan& plan, const Piece& piece) const {
        return std::ranges::any_of(piece.pendingCuts, [&](const SimpleSegment& cut) {
            return std::ranges::any_of(plan.GuardSegments, [&](const SimpleSegment& guard) {
                return piece.face->plane.FindCrossing(guard, cut).has_value();
            });
        });
    }

    // Drops the cuts that are done, and begins the first one that crosses no other; else the very first.
    void SplitTriangleOnce(Triangle* t) {
        Piece& piece = m_Pieces[t->TableIndex];
        std::vector<SimpleSegment> cuts = std::exchange(piece.pendingCuts, {});
        if (piece.isGone || t->GetArea() < m_Tol * m_Tol) return;
        std::vector<SplitPlan> plans;
        std::erase_if(cuts, [&](const SimpleSegment& cut) {
            std::optional<SplitPlan> plan = PlanSplit(*t, cut);
            if (plan) plans.push_back(std::move(*plan));
            return !plan;
        });
        if (plans.empty()) return;
        piece.pendingCuts.insert(piece.pendingCuts.begin(), cuts.begin(), cuts.end());

        const auto clear =
            std::ranges::find_if(plans, [&](const SplitPlan& p) { return !CrossesPendingCut(p, piece); });
        const std::ptrdiff_t chosen = clear == plans.end() ? 0 : clear - plans.begin();
        const auto first = piece.pendingCuts.begin();
        std::rotate(first, first + chosen, first + chosen + 1);
        ApplySplitPlan(t, plans[std::size_t(chosen)]);
    }

    // Its cut is the first one pending.
    void ApplySplitPlan(Triangle* t, const SplitPlan& plan) {
        Piece& piece = m_Pieces[t->TableIndex];
        Face& face = *piece.face;
        MeshVertex* const v = m_Vertices.FindOrAdd(plan.First, *t->Vertex[0]);
        OfferToPartners(face, v);

        // From here on all cuts that end at the point end at its vertex.
        for (SimpleSegment& cut : piece.pendingCuts)
            for (GPointDouble* const end : {&cut.Origin(), &cut.End()})
                if (GVector3(*end).equals(GVector3(plan.First))) *end = v->Position;
        const int location = face.plane.LocatePoint(*t, v->Position, Plane::SnapSlack);
        if (IsCorner(location)) return;
        if (location == Location::Nowhere || ++face.insertions[v] > MostInsertionsOfVertex) {
            piece.pendingCuts.erase(piece.pendingCuts.begin());
        } else if (location == Location::Inside) {
            Divide(t, {2, 0, 1}, v);
        } else {
            SplitEdge(t->Vertex[location], t->Vertex[NextCorner(location)], v);
        }
    }

    void SplitEdge(const MeshVertex* a, const MeshVertex* b, MeshVertex* v) {
        const std::vector<Triangle*> around = m_Around[m_Around[a].size() < m_Around[b].size() ? a : b];
        for (Triangle* const t : around) {
            const int edge = t->GetEdge(a, b);
            if (edge < 0 || m_Pieces[t->TableIndex].isGone) continue;
            if (Face* const face = m_Pieces[t->TableIndex].face) OfferToPartners(*face, v);
            if (t->FindVertexIndex(v) < 0) {
                Divide(t, {NextCorner(edge), edge}, v);
            } else {  // a sliver between the edge and v, which closes up
                m_Pieces[t->TableIndex].isGone = true;
                m_HasChanged = true;
            }
        }
    }

    // Makes one piece for each of the corners, with v in its place. The triangle itself becomes the first.
    void Divide(Triangle* t, std::initializer_list<int> corners, MeshVertex* v) {
        m_HasChanged = true;
        for (int k = 0; k < 3; ++k) Data::Surface::CutLink(*t, k);
        Face* const face = m_Pieces[t->TableIndex].face;
        const std::vector<SimpleSegment> cuts = std::exchange(m_Pieces[t->TableIndex].pendingCuts, {});

        std::vector<Triangle*> pieces{t};
        while (pieces.size() < corners.size()) pieces.push_back(AddCopy(*t, face));
        std::erase(m_Around[t->Vertex[*corners.begin()]], t);
        for (std::size_t i = 0; i < pieces.size(); ++i) {
            ReplaceCorner(*pieces[i], corners.begin()[i], v);
            for (const MeshVertex* const corner : pieces[i]->Vertex)
                if (i > 0 || corner == v) m_Around[corner].push_back(pieces[i]);
            for (const SimpleSegment& cut : cuts) AddCut(pieces[i], cut);
        }
    }

    Triangle* AddCopy(const Triangle& t, Face* face) {
        auto copy = std::make_unique<Triangle>(t.Vertex[0], t.Vertex[1], t.Vertex[2]);
        copy->ExtraData = t.ExtraData;
        copy->Texture = t.Texture;
        copy->Flags = t.Flags & ~Triangle::EdgeFlags;
        m_Pieces.emplace_back().face = face;
        if (face) face->pieces.push_back(copy.get());
        m_Mesh.InsertInTable(copy.get());
        return copy.release();
    }

    GPolyhedron& m_Mesh;
    const double m_Tol;
    VertexIndex m_Vertices;
    std::deque<Face> m_Faces;
    std::deque<Piece> m_Pieces;     // by table index
    std::deque<Triangle*> m_Queue;  // of those with pending cuts
    // The triangles at each corner of a face or a piece. Of a vertex elsewhere it only knows the new ones.
    std::unordered_map<const MeshVertex*, std::vector<Triangle*>> m_Around;
    bool m_HasChanged = false;
};

double RaiseToRounding(double tolerance, const Mesh& mesh) {
    const GBBox box = mesh.ComputeBoundingBox();
    const double largest = std::max(GVector3(box.GetLowerPt()).MaxAbs(), GVector3(box.GetUpperPt()).MaxAbs());
    return std::max({Math::Utility::ZERO_DBLE, RoundingError * largest, tolerance});
}

// False when the cuts come to no end.
bool CutAll(Mesh& mesh, const TrianglesSplit::Input& iParam, Thermometer* progress) {
    const double tolerance = RaiseToRounding(iParam.Tolerance, mesh);
    GPolyhedron& polyhedron = mesh.Convert();
    MeshEdit edit(polyhedron, MeshEdit::Octree::Drop);
    edit.SkipCheck();
    SplitContext context(polyhedron, tolerance);
    const std::size_t cuts = context.PrepareCuts(*iParam.Intersections);

    General::ThermProgress steps(progress, 10.0 * double(cuts));
    for (std::size_t visits = 0; context.HasPendingCuts(); ++visits) {
        if (visits == VisitsPerCut * cuts) return false;
        steps.Progress(1, ProgressMode::Increment);
        context.VisitNext();
    }
    if (!context.HasChanged()) return true;

    for (Triangle* const t : context.GetGoneTriangles()) {
        for (int k = 0; k < 3; ++k) Data::Surface::CutLink(*t, k);
        polyhedron.RemoveTriAndDel(t);
    }
    mesh.DeleteTriangleExtraData(GetHealingTypeId());
    return true;
}

Result<TrianglesSplit::Output, ExitCode> Run(const TrianglesSplit::Input& iParam) {
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Intersections->empty()) return {{*iParam.Mesh}, ExitCode::EmptyIntersections};
    for (const TriangleIntersection& pair : *iParam.Intersections)
        for (const Triangle* const t : {pair.Triangles.first, pair.Triangles.second})
            if (!iParam.Mesh->Convert().Triangles.IsPresent(t)) return {{}, ExitCode::Error};

    ProgressStages progress(iParam.ProgressBar, {1.0, iParam.KeepOverlappingChunks ? 0.0 : 1.0});
    Mesh mesh = iParam.Mesh->Clone();
    if (!CutAll(mesh, iParam, progress.Next())) return {{}, ExitCode::Error};
    mesh.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
    TidyUp(mesh);
    if (iParam.KeepOverlappingChunks) return {{mesh}, ExitCode::Success};

    const auto [single, code] = SuppressDoubleChunk::Compute({&mesh, false, progress.Next()});
    if (code != SuppressDoubleChunk::ExitCode::Success) return {{}, ExitCode::ErrorRemovingOverlappingChunks};
    return {{single.Mesh}, ExitCode::Success};
}

}  // namespace

Result<TrianglesSplit::Output, ExitCode> TrianglesSplit::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Details

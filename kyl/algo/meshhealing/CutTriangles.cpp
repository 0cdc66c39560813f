// First all vertices are found, then each triangle is triangulated once, with its cuts as constraints.
//
// Cuts become pairs of vertices. Two rules keep the sheets together. A vertex on an edge goes to all triangles that
// have that edge, of whatever sheet. And a vertex that a triangle gets is offered to its partners, the triangles that
// it meets. Where two cuts of a triangle cross, there is one more vertex. Since only cuts make vertices, and no edge of
// a triangulation does, this comes to an end however many triangles lie on each other.
//
// Points are located in the uncut triangle, the face. Links are ignored meanwhile, and made anew in the end.
#include "kyl/algo/meshhealing/CutTriangles_internal.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <ranges>
#include <span>
#include <unordered_map>

#include "kyl/algo/meshhealing/Sketch_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/SliverTree_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/MeshInvariants_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Invariants_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/partition/PointCells_internal.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::MeshEdit;
using Location = Triangle::Location;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

// A vertex on a cut bends it by up to the tolerance, which may make new crossings. Two or three rounds are the rule.
constexpr int MostRounds = 50;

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

        const double sides[] = {Side(EdgeOf(t, 0), p), Side(EdgeOf(t, 1), p), Side(EdgeOf(t, 2), p)};
        const bool isInside = sides[0] > 0.0 && sides[1] > 0.0 && sides[2] > 0.0;
        least = isInside ? m_Tol : reach;
        for (int k = 0; k < 3; ++k) {
            constexpr double Safety = 1.01;
            const SimpleSegment edge = EdgeOf(t, k);
            if (sides[k] * sides[k] > Safety * reach * reach * edge.GetDirection().SquareLength()) continue;
            if (const double distance = Distance(edge, p); distance < least)
                least = distance, nearest = Location::FirstEdge + k;
        }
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

// ---- The mesh

// Finds the vertex for a point, and makes it if there is none.
class VertexIndex {
public:
    VertexIndex(GPolyhedron& mesh, double tolerance)
        : m_Mesh(mesh), m_Tol(tolerance), m_Side(SideOfCells(mesh, tolerance)), m_Cells(0, tolerance, m_Side) {
        Refill();
    }

    MeshVertex* Find(const GPointDouble& p) const {  // null when there is none
        std::uint32_t first = Data::Primitive::NoTableIndex;
        m_Cells.ForEachNear(p, [&](std::uint32_t i) {
            if (i < first && (m_Mesh.Vertices[i]->Position - p).MaxAbs() <= m_Tol) first = i;
        });
        return m_Mesh.Vertices.GetElm(first);
    }
    MeshVertex* FindOrAdd(const GPointDouble& p, const Triangle& under) {
        for (const auto& [place, v] : m_Latest)  // both triangles of a pair ask for the ends of their segment
            if (v && place.x == p.x && place.y == p.y && place.z == p.z) return v;
        MeshVertex* const found = Find(p);
        m_Latest[1] = std::exchange(m_Latest[0], {p, found ? found : Add(p, under)});
        return m_Latest[0].second;
    }

private:
    MeshVertex* Add(const GPointDouble& p, const Triangle& under) {
        if (m_Mesh.Vertices.size() == m_Capacity) Refill();
        auto v = std::make_unique<MeshVertex>(p);
        Data::Surface::CompleteNewVertex(*v, m_Mesh, under);
        m_Mesh.Vertices.RecordNewElm(v.get());
        m_Cells.Add(v->TableIndex, p);
        return v.release();
    }

    // In tolerances. Large cells are quicker, but the tolerance may be as long as an edge.
    static double SideOfCells(const GPolyhedron& mesh, double tolerance) {
        constexpr double Small = 4.0, Large = 64.0, LeastSpacing = 1000.0;
        const double spacing = mesh.GetMaxDimension() / std::sqrt(double(mesh.Vertices.size()));  // if spread evenly
        return spacing > LeastSpacing * Large * tolerance ? Large : Small;
    }

    void Refill() {
        m_Capacity = 2 * std::size_t{m_Mesh.Vertices.size()};
        m_Cells = Partition::PointCells(m_Capacity, m_Tol, m_Side);
        for (const MeshVertex* const v : m_Mesh.Vertices) m_Cells.Add(v->TableIndex, v->Position);
    }

    GPolyhedron& m_Mesh;
    double m_Tol, m_Side;
    std::array<std::pair<GPointDouble, MeshVertex*>, 2> m_Latest = {};
    std::size_t m_Capacity = 0;
    Partition::PointCells m_Cells;
};

using Corners = Sketch::Corners;

// ---- The cutting

// A triangle that meets others.
struct Face {
    Triangle* triangle = nullptr;
    Plane plane;
    bool isTiny = false;                   // and takes no cuts
    GBBox box = {};                        // widened by the tolerance
    std::span<Face* const> partners = {};  // those that meet it in several segments come as often, in a row
    std::unique_ptr<Data::Surface::Details::SliverTree> partnerTree =
        {};  // of their places there, where there are many
    // Each vertex that was offered, and the one that stands for it here: itself, a corner, or null for none. Nothing
    // while it waits for its place.
    ByVertex<std::optional<MeshVertex*>> places = {};
    std::array<const std::vector<MeshVertex*>*, 3> onEdges = {};  // null where there is none
    std::vector<MeshVertex*> inner = {};
    std::vector<std::pair<MeshVertex*, MeshVertex*>> cuts = {};
    bool isSettled = false;
};

class SplitContext {
public:
    SplitContext(GPolyhedron& mesh, double tolerance, const Thermometer* onlyForStop)
        : m_Mesh(mesh),
          m_Tol(tolerance),
          m_OnlyForStop(onlyForStop),
          m_Vertices(mesh, tolerance),
          m_FaceOf(mesh.Triangles.size()),
          m_IsCorner(mesh.Vertices.size()),
          m_EndsCutEdge(mesh.Vertices.size()) {}
    ~SplitContext() {
        for (const auto& [t, corner, own] : m_Shared) t->Vertex[corner] = own;  // after a stop
        m_Mesh.UpdateTriUsing(GPolyhedron::DeleteUnused | GPolyhedron::RebuildAll);
    }
    SplitContext(const SplitContext&) = delete;

    void PrepareCuts(const std::vector<TriangleIntersection>& intersections) {
        for (const TriangleIntersection& pair : intersections) {
            ThrowIfStopped(m_OnlyForStop);
            for (const Triangle* const t : {pair.Triangles.first, pair.Triangles.second}) MakeFace(t->TableIndex);
        }
        m_Partners = Lists<Face*>(m_FaceOf.size(), [&](const auto& add) {
            for (const auto& [triangles, segments] : intersections) {
                const std::uint32_t a = triangles.first->TableIndex, b = triangles.second->TableIndex;
                for (std::size_t i = 0; i < segments.size(); ++i) {
                    add(a, m_FaceOf[b]);
                    add(b, m_FaceOf[a]);
                }
            }
        });
        m_OnEdges.reserve(m_Faces.size());
        for (Face& face : m_Faces) {
            face.partners = m_Partners[face.triangle->TableIndex];
            face.cuts.reserve(face.partners.size());
            face.places.Reserve(face.partners.size() + 1);  // mostly the cuts form a chain
        }
        m_Around = Lists<Triangle*>(m_IsCorner.size(), [&](const auto& add) {
            for (Triangle* const t : m_Mesh.Triangles)
                for (const MeshVertex* const v : t->Vertex)
                    if (m_IsCorner[v->TableIndex]) add(v->TableIndex, t);
        });
        ShareCorners();
        for (Face& face : m_Faces) face.isTiny = face.triangle->GetArea() < m_Tol * m_Tol;

        for (const TriangleIntersection& pair : intersections) {
            ThrowIfStopped(m_OnlyForStop);
            for (const Triangle* const t : {pair.Triangles.first, pair.Triangles.second})
                for (const SimpleSegment& segment : pair.Segments) AddCut(*m_FaceOf[t->TableIndex], segment);
        }
        PlaceOffered();
    }

    // Makes vertices of the crossings, until no cut crosses another.
    void Untangle(Thermometer* progress) {
        General::ThermProgress steps(progress, double(m_Faces.size()));
        for (int round = 0; round < MostRounds; ++round) {
            bool isChanged = false;
            for (Face& face : m_Faces) {
                if (std::exchange(face.isSettled, true)) continue;
                if (round == 0) steps.Progress(1, ProgressMode::Increment);
                isChanged = true;
                UntangleFace(face);
            }
            PlaceOffered();
            if (!isChanged) return;
        }
    }

    CutTriangles Cut(CutTriangles::Corners corners, Thermometer* progress) {
        std::vector<Plan> plans;
        for (Triangle* const t : m_Mesh.Triangles)
            if (HasVerticesBesideCorners(*t)) plans.push_back({t});
        TBBHelper::ParallelForEach(
            TBBHelper::MakeBlockedRange(plans, 16),
            [&](Plan& plan) { plan.Pieces = MakeSketch(*plan.Whole, m_FaceOf[plan.Whole->TableIndex]).Triangulate(); },
            progress);
        AlignPieces(plans);

        CutTriangles result;
        result.HasChanged = !m_Shared.empty();
        std::vector<bool> isWhole(m_Mesh.Triangles.size(), true);
        std::vector<const Triangle*> closed;
        for (const auto& [t, pieces] : plans) {
            result.IsComplete &= pieces.has_value();
            if (!pieces) continue;
            result.HasChanged = true;
            isWhole[t->TableIndex] = false;
            for (int k = 0; k < 3; ++k) Data::Surface::CutLink(*t, k);
            if (pieces->empty())
                closed.push_back(t);
            else
                Replace(*t, *pieces, result);
        }
        for (const auto& [t, corner, own] : m_Shared) {
            if (corners == CutTriangles::Corners::Share || !isWhole[t->TableIndex]) continue;
            own->Position = t->Corner(corner);  // where the pieces beside it have their corners
            t->Vertex[corner] = own;
        }
        m_Shared.clear();
        for (const Triangle* const t : closed) m_Mesh.RemoveTriAndDel(m_Mesh.Triangles[t->TableIndex]);
        assert(Data::Surface::AreIn(m_Mesh, result.Pieces) && AreDistinct(result.Pieces));
        std::ranges::sort(result.Pieces, {}, &Triangle::TableIndex);
        return result;
    }

private:
    using EdgeKey = std::pair<std::uint32_t, std::uint32_t>;
    static EdgeKey KeyOf(const MeshVertex* a, const MeshVertex* b) { return std::minmax(a->TableIndex, b->TableIndex); }
    struct HashOfEdge {
        std::size_t operator()(const EdgeKey& edge) const { return std::size_t{edge.first} << 32 | edge.second; }
    };
    template <class Value>
    using Lists = Collection::PackedLists<Value, std::uint32_t>;

    void MakeFace(std::uint32_t index) {
        if (m_FaceOf[index]) return;
        Triangle* const t = m_Mesh.Triangles[index];
        Face& face = m_Faces.emplace_back(Face{.triangle = t, .plane = Plane(*t, m_Tol)});
        m_FaceOf[index] = &face;
        const GVector3 margin = Plane::SnapSlack * GVector3(m_Tol, m_Tol, m_Tol);
        for (const MeshVertex* const v : t->Vertex) {
            face.box.Update(GBBox(v->Position - margin, v->Position + margin));
            m_IsCorner[v->TableIndex] = true;
        }
    }

    std::span<Triangle* const> TrianglesAt(const MeshVertex* v) const {
        const auto joined = m_Joined.find(v->TableIndex);
        return joined == m_Joined.end() ? m_Around[v->TableIndex] : std::span<Triangle* const>(joined->second);
    }

    // Sheets that touch in a corner often have a vertex each there, which rounding has set apart.
    void ShareCorners() {
        for (std::uint32_t i = 0; i < m_IsCorner.size(); ++i) {
            if (!m_IsCorner[i]) continue;
            ThrowIfStopped(m_OnlyForStop);
            MeshVertex *const v = m_Mesh.Vertices[i], *const first = m_Vertices.Find(v->Position);
            if (!first || first == v || !m_IsCorner[first->TableIndex]) continue;  // null: it isn't finite
            const std::span<Triangle*const> around = TrianglesAt(v), kept = TrianglesAt(first);
            if (std::ranges::any_of(around, [&](const Triangle* t) { return t->FindVertexIndex(first) >= 0; }))
                continue;
            for (Triangle* const t : around) {
                const int k = t->FindVertexIndex(v);
                assert(k >= 0);
                m_Shared.push_back({t, k, v});
                t->Vertex[k] = first;
            }
            std::vector<Triangle*> joined(kept.begin(), kept.end());
            joined.insert(joined.end(), around.begin(), around.end());
            m_Joined[first->TableIndex] = std::move(joined);
            m_Joined[i].clear();
        }
        assert(std::ranges::none_of(
            m_Shared, [](const SharedCorner& shared) { return Data::Surface::HasRepeatedCorner(*shared.Of); }));
    }

    // As much of it as lies in the triangle.
    void AddCut(Face& face, const SimpleSegment& segment) {
        if (face.isTiny) return;
        const std::optional<SimpleSegment> clipped = face.plane.ClipSegmentToTriangle(segment, *face.triangle);
        if (!clipped) return;
        MeshVertex* const a = m_Vertices.FindOrAdd(clipped->Origin(), *face.triangle);
        MeshVertex* const b = m_Vertices.FindOrAdd(clipped->End(), *face.triangle);
        for (MeshVertex* const v : {a, b}) Offer(face, v);
        if (a != b) face.cuts.emplace_back(a, b);
    }

    // ---- Vertices find their places

    // Once: of a thousand triangles that lie on each other, each offers it to all others.
    void Offer(Face& face, MeshVertex* v) {
        if (face.places.Add(v, std::nullopt)) m_Offers.emplace_back(&face, v);
    }

    void OfferToPartners(Face& face, MeshVertex* v) {
        const GPointDouble& p = v->Position;
        const GBBox place(p, p);
        // The boxes of slivers that lie aslant hold hundreds that are beside them.
        const auto isBeside = [&](const Face& partner) {
            return partner.triangle->FindVertexIndex(v) < 0 &&
                   partner.plane.LocatePoint(*partner.triangle, p, Plane::SnapSlack) == Location::Nowhere;
        };
        const auto offerTo = [&](Face* partner) {
            if (partner->box.Contains(place) && !partner->places.Find(v) && !isBeside(*partner)) Offer(*partner, v);
        };
        constexpr std::size_t Many = 100;  // as where a town stands on one large triangle
        if (face.partners.size() < Many) {
            std::ranges::for_each(face.partners, offerTo);
            return;
        }
        if (!face.partnerTree) {
            std::vector<std::uint32_t> indices(face.partners.size());
            std::iota(indices.begin(), indices.end(), 0u);
            const auto cornersOf = [&](std::uint32_t i) {
                const Triangle& t = *face.partners[i]->triangle;
                return std::array{t.Corner(0), t.Corner(1), t.Corner(2)};
            };
            face.partnerTree = std::make_unique<Data::Surface::Details::SliverTree>(indices, cornersOf,
                                                                                    2.0 * Plane::SnapSlack * m_Tol);
        }
        std::vector<std::uint32_t> near;
        face.partnerTree->ForEach(Data::Surface::Details::SliverTree::Wanted::Near, {p, p, p},
                                  [&](std::uint32_t i) { near.push_back(i); });
        std::ranges::sort(near);
        for (const std::uint32_t i : near) offerTo(face.partners[i]);
    }

    void PlaceOffered() {
        for (; !m_Offers.empty(); m_Offers.pop_front()) {
            ThrowIfStopped(m_OnlyForStop);
            const auto [face, v] = m_Offers.front();
            std::optional<MeshVertex*>& place = *face->places.Find(v);
            if (place) continue;  // it was found on an edge meanwhile
            place = nullptr;
            if (face->isTiny) continue;
            const Triangle& t = *face->triangle;
            const int corner = t.FindVertexIndex(v);
            const int location = corner >= 0 ? Location::FirstCorner + corner
                                             : face->plane.LocatePoint(t, v->Position, Plane::SnapSlack);
            if (location == Location::Nowhere) continue;
            face->isSettled = false;
            MeshVertex* const found = IsCorner(location) ? t.Vertex[location - Location::FirstCorner] : v;
            place = found;
            if (location == Location::Inside) face->inner.push_back(v);
            if (IsEdge(location)) AddToEdge(t.Vertex[location], t.Vertex[NextCorner(location)], v);
            OfferToPartners(*face, found);
        }
    }

    void AddToEdge(const MeshVertex* a, const MeshVertex* b, MeshVertex* v) {
        std::vector<MeshVertex*>& onEdge = m_OnEdges[KeyOf(a, b)];
        if (std::ranges::find(onEdge, v) != onEdge.end()) return;
        onEdge.push_back(v);
        for (const MeshVertex* const end : {a, b}) m_EndsCutEdge[end->TableIndex] = true;
        const std::span<Triangle*const> aroundA = TrianglesAt(a), aroundB = TrianglesAt(b);
        for (const Triangle* const t : aroundA.size() < aroundB.size() ? aroundA : aroundB) {
            Face* const face = t->GetEdge(a, b) < 0 ? nullptr : m_FaceOf[t->TableIndex];
            if (!face) continue;
            for (int k = 0; k < 3; ++k)  // a triangle without area may have the edge twice
                if (KeyOf(t->Vertex[k], t->Vertex[NextCorner(k)]) == KeyOf(a, b))
                    face->onEdges[std::size_t(k)] = &onEdge;
            if (!face->places.Add(v, v)) *face->places.Find(v) = v;
            face->isSettled = false;
            OfferToPartners(*face, v);
        }
    }

    const std::vector<MeshVertex*>* FindOnEdge(const Triangle& t, int edge) const {  // null where there is none
        const MeshVertex *const a = t.Vertex[edge], *const b = t.Vertex[NextCorner(edge)];
        if (!m_EndsCutEdge[a->TableIndex] || !m_EndsCutEdge[b->TableIndex]) return nullptr;
        const auto found = m_OnEdges.find(KeyOf(a, b));
        return found == m_OnEdges.end() ? nullptr : &found->second;
    }

    // ---- Triangles get their pieces

    Sketch MakeSketch(const Triangle& t, const Face* face) const {
        std::array<std::span<MeshVertex* const>, 3> onEdges;
        for (std::size_t k = 0; k < 3; ++k)
            if (const std::vector<MeshVertex*>* const own = face ? face->onEdges[k] : FindOnEdge(t, int(k)))
                onEdges[k] = *own;
        Sketch sketch({t.Vertex[0], t.Vertex[1], t.Vertex[2]}, onEdges, face ? face->inner.size() : 0, m_Tol);
        if (!face) return sketch;
        for (MeshVertex* const v : face->inner) sketch.AddInner(v);
        const auto placeOf = [face](MeshVertex* v) {
            const std::optional<MeshVertex*>* const found = face->places.Find(v);
            return found ? found->value_or(nullptr) : v;  // a corner may be unknown
        };
        for (const auto& [a, b] : face->cuts) sketch.AddCut(placeOf(a), placeOf(b));
        return sketch;
    }

    void UntangleFace(Face& face) {
        if (face.cuts.empty()) return;
        Sketch sketch = MakeSketch(*face.triangle, &face);
        sketch.CutAtVertices();
        std::map<std::size_t, std::vector<MeshVertex*>> crossings;
        sketch.ForEachCrossing([&](std::size_t i, std::size_t j, double where) {
            const GPointDouble &a = sketch.VertexAt(sketch.GetCuts()[i].first)->Position,
                               &b = sketch.VertexAt(sketch.GetCuts()[i].second)->Position;
            MeshVertex* const v = m_Vertices.FindOrAdd(a + where * (b - a), *face.triangle);
            Offer(face, v);
            crossings[i].push_back(v);
            crossings[j].push_back(v);
        });
        face.isSettled = crossings.empty();
        face.cuts.clear();
        for (std::size_t i = 0; i < sketch.GetCuts().size(); ++i) {
            MeshVertex *const a = sketch.VertexAt(sketch.GetCuts()[i].first), *const b = sketch.VertexAt(
                                                                                  sketch.GetCuts()[i].second);
            std::vector<MeshVertex*> chain{a};
            if (const auto found = crossings.find(i); found != crossings.end())
                chain.insert(chain.end(), found->second.begin(), found->second.end());
            std::ranges::sort(chain.begin() + 1, chain.end(), {}, [&](const MeshVertex* v) {
                return std::pair(Dot(v->Position - a->Position, b->Position - a->Position), v->TableIndex);
            });
            chain.push_back(b);  // a vertex within the tolerance of a crossing may lie beyond it
            for (std::size_t k = 1; k < chain.size(); ++k)
                if (chain[k] != chain[k - 1]) face.cuts.emplace_back(chain[k - 1], chain[k]);
        }
    }

    bool HasVerticesBesideCorners(const Triangle& t) const {
        const Face* const face = m_FaceOf[t.TableIndex];
        if (face && !face->inner.empty()) return true;
        return FindOnEdge(t, 0) || FindOnEdge(t, 1) || FindOnEdge(t, 2);
    }

    struct Plan {
        Triangle* Whole;
        std::optional<std::vector<Corners>> Pieces = {};
    };

    // Those that meet it in more than one segment.
    static std::vector<const Face*> OverlappingOf(const Face& face) {
        std::vector<const Face*> overlapping;
        for (std::size_t i = 1; i < face.partners.size(); ++i)
            if (face.partners[i] == face.partners[i - 1] &&
                (overlapping.empty() || overlapping.back() != face.partners[i]))
                overlapping.push_back(face.partners[i]);
        return overlapping;
    }

    // Triangles that lie on each other get the same pieces there. A triangulation could choose otherwise where four
    // vertices lie on a circle, as those of a rectangle do: so the edges of the first one become cuts of the others.
    void AlignPieces(std::vector<Plan>& plans) const {
        std::unordered_map<const Face*, std::vector<EdgeKey>> settled;
        for (Plan& plan : plans) {
            const Face* const face = m_FaceOf[plan.Whole->TableIndex];
            if (!face || !plan.Pieces) continue;
            const std::vector<const Face*> overlapping = OverlappingOf(*face);
            if (overlapping.empty()) continue;
            std::vector<EdgeKey> edges = EdgesOf(*plan.Pieces), missing;
            for (const Face* const other : overlapping)
                if (const auto found = settled.find(other); found != settled.end())
                    AddMissing(found->second, edges, missing);
            if (!missing.empty()) {
                Sketch sketch = MakeSketch(*plan.Whole, face);
                bool isChanged = false;
                for (const auto& [a, b] : missing) isChanged |= sketch.Join(m_Mesh.Vertices[a], m_Mesh.Vertices[b]);
                if (auto pieces = isChanged ? sketch.Triangulate() : std::nullopt) {
                    plan.Pieces = std::move(pieces);
                    edges = EdgesOf(*plan.Pieces);
                }
            }
            settled.emplace(face, std::move(edges));
        }
    }

    // The edges of others that may be missing among the own ones. Only goes through the shorter list, since thousands
    // of small triangles may lie on a large one.
    static void AddMissing(const std::vector<EdgeKey>& others, const std::vector<EdgeKey>& own,
                           std::vector<EdgeKey>& missing) {
        const auto add = [&](const EdgeKey& edge) {
            if (!std::ranges::binary_search(own, edge)) missing.push_back(edge);
        };
        if (others.size() <= own.size()) {
            std::ranges::for_each(others, add);
            return;
        }
        std::vector<std::uint32_t> vertices;
        for (const auto& [a, b] : own) vertices.insert(vertices.end(), {a, b});
        std::ranges::sort(vertices);
        vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
        for (const std::uint32_t v : vertices)
            std::ranges::for_each(std::ranges::equal_range(others, v, {}, &EdgeKey::first), add);
    }

    static std::vector<EdgeKey> EdgesOf(const std::vector<Corners>& pieces) {
        std::vector<EdgeKey> edges;
        for (const Corners& piece : pieces)
            for (std::size_t k = 0; k < 3; ++k) edges.push_back(KeyOf(piece[k], piece[(k + 1) % 3]));
        std::ranges::sort(edges);
        edges.erase(std::unique(edges.begin(), edges.end()), edges.end());
        return edges;
    }

    // The triangle itself becomes the first piece.
    void Replace(Triangle& t, const std::vector<Corners>& pieces, CutTriangles& result) {
        const Data::Surface::TriangleHeritage heritage(t);
        for (const Corners& corners : pieces | std::views::drop(1)) {
            auto piece = std::make_unique<Triangle>(corners[0], corners[1], corners[2]);
            piece->Flags = t.Flags & ~Triangle::EdgeFlags;
            heritage.GiveTo(*piece);
            result.Pieces.push_back(piece.get());
            m_Mesh.InsertInTable(piece.release());
        }
        std::ranges::copy(pieces[0], t.Vertex);
        heritage.GiveTo(t);
        result.Pieces.push_back(&t);
    }

    struct SharedCorner {
        Triangle* Of;
        int Corner;
        MeshVertex* Own;
    };

    GPolyhedron& m_Mesh;
    const double m_Tol;
    const Thermometer* const m_OnlyForStop;
    VertexIndex m_Vertices;
    std::deque<Face> m_Faces;
    std::vector<Face*> m_FaceOf;      // by table index; null without one
    std::vector<bool> m_IsCorner;     // of a face; by vertex
    std::vector<bool> m_EndsCutEdge;  // likewise
    Lists<Face*> m_Partners;          // by triangle
    Lists<Triangle*> m_Around;        // at each corner of a face, but where corners are shared:
    std::unordered_map<std::uint32_t, std::vector<Triangle*>> m_Joined;
    std::unordered_map<EdgeKey, std::vector<MeshVertex*>, HashOfEdge> m_OnEdges;
    std::deque<std::pair<Face*, MeshVertex*>> m_Offers;
    std::vector<SharedCorner> m_Shared;  // until the triangles are cut
};

}  // namespace

CutTriangles CutTriangles::Compute(GPolyhedron& mesh, const std::vector<TriangleIntersection>& intersections,
                                   double tolerance, Corners corners, Thermometer* progress) {
    MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    edit.SkipCheck();
    ProgressStages stages(progress, {1, 1});
    SplitContext context(mesh, tolerance, progress);
    context.PrepareCuts(intersections);
    context.Untangle(stages.Next());
    return context.Cut(corners, stages.Next());
}

}  // namespace kyl::Algo::MeshHealing::Details

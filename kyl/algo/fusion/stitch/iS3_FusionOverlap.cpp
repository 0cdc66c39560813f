// Projections run in parallel and write a slot each; what follows from them is decided in table order.
#include "kyl/algo/fusion/stitch/iS3_FusionOverlap_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

#include "kyl/algo/fusion/stitch/FreeEdge_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::MeshEdit;
using Data::Surface::PiecesOf;
using Math::Utility::s_AbsoluteAccuracy;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

constexpr double CrumbShare = 0.01;        // of the largest piece's area
constexpr double RampSlope = 0.1;          // taken off each weight, so that a motion reaches ten times its length
constexpr std::uint32_t MostLevels = 100;  // rings of vertices that a motion spreads over
constexpr double Coincident = 1e-30;       // a distance; its inverse is the weight that outvotes all others
constexpr double SnapShare = 0.01;         // of the tolerance: a border vertex so near to a vertex goes there
constexpr double MostSnap = 0.05;          // of its shortest edge, lest a generous tolerance crumple the border
constexpr double AlikeCosine = 0.5;        // 60 degrees
constexpr double AlongCosine = 0.9;        // 26 degrees

using Piece = std::vector<Triangle*>;

bool HasFreeEdge(const Triangle* t) { return !t->Neighbor[0] || !t->Neighbor[1] || !t->Neighbor[2]; }

// From its least corner on, so that it doesn't matter which one comes first.
using CornerPlaces = std::array<std::array<double, 3>, 3>;
CornerPlaces PlacesOf(const Triangle& t) {
    CornerPlaces places;
    for (int k = 0; k < 3; ++k) places[k] = {t.Corner(k).x, t.Corner(k).y, t.Corner(k).z};
    std::ranges::rotate(places, std::ranges::min_element(places));
    return places;
}

std::vector<CornerPlaces> SortedPlacesOf(const GPolyhedron& mesh) {
    std::vector<CornerPlaces> places;
    for (const Triangle* const t : mesh.Triangles) places.push_back(PlacesOf(*t));
    std::ranges::sort(places);
    return places;
}

// The small closed pieces of a mesh. They have no border to sew to, so they give way to the other mesh. Those of which
// that has a part are no noise, but details of what both were cut from.
class Crumbs {
public:
    Crumbs(GPolyhedron& mesh, const GPolyhedron& other) : m_Mesh(mesh), m_PacketOf(mesh.Triangles.size(), None) {
        std::vector<Piece> pieces = PiecesOf(mesh.Triangles);
        std::vector<double> areas(pieces.size());
        for (std::size_t i = 0; i < pieces.size(); ++i)
            for (const Triangle* const t : pieces[i]) areas[i] += t->GetArea();
        const double largest = pieces.empty() ? 0.0 : std::ranges::max(areas);
        std::vector<CornerPlaces> ofOther;
        const auto isInOther = [&](const Triangle* t) { return std::ranges::binary_search(ofOther, PlacesOf(*t)); };
        for (std::size_t i = 0; i < pieces.size(); ++i) {
            if (areas[i] > CrumbShare * largest || std::ranges::any_of(pieces[i], HasFreeEdge)) continue;
            if (ofOther.empty()) ofOther = SortedPlacesOf(other);
            if (std::ranges::any_of(pieces[i], isInOther)) continue;
            for (const Triangle* const t : pieces[i]) m_PacketOf[t->TableIndex] = std::uint32_t(m_Packets.size());
            m_Packets.push_back({std::move(pieces[i])});
        }
    }

    // Notes that the other mesh touches a triangle, which may be null. Whether that is one which stays.
    bool Touch(const Triangle* t) {
        if (!t) return false;
        const std::uint32_t packet = m_PacketOf[t->TableIndex];
        if (packet != None) m_Packets[packet].Remove = true;
        return packet == None;
    }

    void DeleteTouched() {
        Piece touched;
        for (const iS3_StitchPacket& packet : m_Packets)
            if (packet.Remove) touched.insert(touched.end(), packet.Triangles.begin(), packet.Triangles.end());
        if (touched.empty()) return;
        MeshEdit edit(m_Mesh, touched);
        for (Triangle* const t : touched) edit.Delete(t);
        m_Mesh.UpdateTriUsing();
    }

private:
    struct iS3_StitchPacket {
        Piece Triangles;
        bool Remove = false;
    };
    static constexpr std::uint32_t None = std::numeric_limits<std::uint32_t>::max();

    GPolyhedron& m_Mesh;
    std::vector<std::uint32_t> m_PacketOf;  // by triangle index
    std::vector<iS3_StitchPacket> m_Packets;
};

// Turns pieces over that mostly face against the base under them. The middles of triangles tell, and places just beyond
// a piece's border: where corners touch the base, as along a sharp edge, it may go on at any angle. There the borders
// themselves tell, if they run opposite ways; common outlines don't.
void OrientPieces(GPolyhedron& mesh, const Mesh& base, const Reach& reach) {
    using Part = Triangle::InvertPart;
    constexpr double OnEdge = 1e-6;  // a barycentric weight
    std::vector<double> agreement(mesh.Triangles.size());
    ParallelForEach(Indices(agreement), [&](std::size_t i) {
        const Triangle& t = *mesh.Triangles[i];
        const auto add = [&](double cosine) {
            if (std::abs(cosine) >= AlongCosine) agreement[i] += t.GetArea() * cosine;
        };
        const auto ask = [&](const GPointDouble& p) {
            const MeshPoint foot = NearestPoint(base, p, {}, reach);
            if (foot && !IsAtBorder(foot)) add(Dot(t.GetNormal(1), std::as_const(*foot.Face).GetNormal(1)));
        };
        ask(CenterOf(t));
        for (const int k : {0, 1, 2}) {
            if (t.Neighbor[k]) continue;
            const FreeEdge edge{&t, k};
            ask(edge.At(0.5) + std::min(reach.MaxDistance, edge.Along().Length()) * edge.Outwards());
            const MeshPoint foot = NearestPoint(base, edge.At(0.5), {}, reach);
            for (const int j : {0, 1, 2})
                if (foot && !foot.Face->Neighbor[j] && WeightsIn(*foot.Face, foot.Point)[PreviousCorner(j)] < OnEdge)
                    add(std::max(0.0, -Dot(edge.Along().Normalized(), FreeEdge{foot.Face, j}.Along().Normalized())));
        }
    });
    for (const Piece& piece : PiecesOf(mesh.Triangles)) {
        double sum = 0.0;
        for (const Triangle* const t : piece) sum += agreement[t->TableIndex];
        if (sum >= 0.0) continue;
        for (Triangle* const t : piece) t->Invert(Part::Normal | Part::CornerNormals | Part::TextureCoordinates);
    }
}

// Passes a motion on to a vertex at some distance, if any of it is left there.
bool Spread(const GVector3& motion, double distance, iS3_StitchStretchVect& to) {
    const double weight = distance < Coincident ? 1.0 / Coincident : motion.Length() / distance;
    if (!(weight > RampSlope)) return false;
    to.Sum += (weight - RampSlope) * motion;
    to.Weight += weight;
    return true;
}

struct BorderVertex {
    const MeshVertex* Vertex;
    double ShortestEdge;  // of the triangles with its free edges
    MeshPoint Target = {};
};

std::vector<BorderVertex> BorderVerticesOf(const GPolyhedron& mesh) {
    std::vector<double> shortestAt(mesh.Vertices.size(), std::numeric_limits<double>::max());
    for (const Triangle* const t : mesh.Triangles) {
        for (int edge = 0; edge < 3; ++edge) {
            if (t->Neighbor[edge]) continue;
            for (const int k : {edge, NextCorner(edge)}) {
                double& shortest = shortestAt[t->Vertex[k]->TableIndex];
                shortest = std::min({shortest, (t->Corner(NextCorner(k)) - t->Corner(k)).Length(),
                                     (t->Corner(PreviousCorner(k)) - t->Corner(k)).Length()});
            }
        }
    }
    std::vector<BorderVertex> border;
    for (const MeshVertex* const v : mesh.Vertices)
        if (const double shortest = shortestAt[v->TableIndex]; shortest < std::numeric_limits<double>::max())
            border.push_back({v, shortest});
    return border;
}

// Two cuts of one mesh have the same triangles in their overlap. There is nothing to be judged by normals then, which
// say little on rough ground.
void MarkCommonTriangles(const GPolyhedron& base, const GPolyhedron& mesh, Coverage& coverage) {
    const std::vector<CornerPlaces> ofBase = SortedPlacesOf(base);
    ParallelForEach(Indices(coverage.OfTriangle), [&](std::size_t i) {
        if (std::ranges::binary_search(ofBase, PlacesOf(*mesh.Triangles[i]))) coverage.OfTriangle[i] = Coverage::InBoth;
    });
    for (const Triangle* const t : mesh.Triangles)
        if (coverage.OfTriangle[t->TableIndex] == Coverage::InBoth)
            for (const MeshVertex* const v : t->Vertex) coverage.OfVertex[v->TableIndex] = Coverage::Near;
}

GPointDouble SnappedToCorner(const MeshPoint& p, double radius) {
    const auto distance = [&](const MeshVertex* v) { return (v->Position - p.Point).Length(); };
    const MeshVertex* const nearest = std::ranges::min(p.Face->Vertex, {}, distance);
    return distance(nearest) < radius ? nearest->Position : p.Point;
}

// Where a mesh ends or has a sharp edge. The border of another one that comes close would pass it on the wrong side, or
// miss it.
class Rims {
public:
    explicit Rims(const GPolyhedron& mesh) {
        const auto isAlike = [](const Triangle* t, const Triangle* other) {
            return other && Dot(t->GetNormal(1), other->GetNormal(1)) >= AlikeCosine;
        };
        std::vector<std::uint32_t> indices;
        for (const Triangle* const t : mesh.Triangles) {
            for (int edge = 0; edge < 3; ++edge) {
                if (isAlike(t, t->Neighbor[edge])) continue;
                indices.push_back(std::uint32_t(m_Edges.size()));
                m_Edges.emplace_back(t, edge);
            }
        }
        m_Tree.emplace(indices, [&](std::uint32_t i) {
            const auto& [t, edge] = m_Edges[i];
            const GPointDouble &a = t->Corner(edge), &b = t->Corner(NextCorner(edge));
            return GBBox(a, a) + GBBox(b, b);
        });
    }

    // A corner if there is one within the distance, else any place. Not on the back of a thin wall.
    std::optional<GPointDouble> FindNearest(const MeshVertex& v, double distance) const {
        const GPointDouble& p = v.Position;
        const GVector3 facing = VertexProjectionDirection(v);
        std::optional<GPointDouble> corner, place;
        double toCorner = distance, toPlace = distance;
        const auto compare = [&](const GPointDouble& q, std::optional<GPointDouble>& nearest, double& least) {
            if (const double length = (q - p).Length(); length < least) nearest = q, least = length;
        };
        m_Tree->ForEachMeeting(Data::Surface::Details::Widened(GBBox(p, p), distance), [&](std::uint32_t i) {
            const auto& [t, edge] = m_Edges[i];
            if (Dot(t->GetNormal(1), facing) <= -AlongCosine) return;
            const GPointDouble &a = t->Corner(edge), &b = t->Corner(NextCorner(edge));
            compare(a, corner, toCorner), compare(b, corner, toCorner);
            compare(a + Data::Surface::ShareAt(a, b, p) * (b - a), place, toPlace);
        });
        return corner ? corner : place;
    }

private:
    std::vector<std::pair<const Triangle*, int>> m_Edges;
    std::optional<Data::Surface::Details::BoxTree> m_Tree;
};

}  // namespace

Coverage iS3_FusionOverlap::ProjectOverlapOnThis(Mesh& base, Mesh& overlapping, const Reach& reach) {
    GPolyhedron& mesh = overlapping.Convert();
    std::vector<MeshPoint> feet(mesh.Vertices.size());
    ParallelForEach(Indices(feet),
                    [&](std::size_t i) { feet[i] = ProjectVertexOnMesh(*mesh.Vertices[i], base, reach); });
    Crumbs crumbs(base.Convert(), mesh);
    for (MeshPoint& foot : feet)
        if (!crumbs.Touch(foot.Face)) foot.Face = nullptr;
    if (!reach.KeepTriangleOrientation) OrientPieces(mesh, base, reach);
    std::vector<const Triangle*> under;
    for (const MeshPoint& foot : feet) under.push_back(foot.Face);

    // What passes through the base, or stands on it, doesn't lie on it.
    const auto liesAlong = [&](const GVector3& normal, const Triangle& t) {
        const double cosine = Dot(normal, t.GetNormal(1));
        return (reach.KeepTriangleOrientation ? cosine : std::abs(cosine)) >= AlikeCosine;
    };
    Coverage coverage{{}, std::vector<std::uint8_t>(mesh.Triangles.size())};
    for (std::size_t i = 0; i < under.size(); ++i) {
        if (under[i]) {
            const GVector3 normal = VertexProjectionDirection(*mesh.Vertices[i]);
            if (!IsAnyAround(feet[i], mesh.Vertices[i]->Position, reach.MaxDistance,
                             [&](const Triangle& t) { return liesAlong(normal, t); }))
                under[i] = nullptr;
        }
        coverage.OfVertex.push_back(under[i] != nullptr);
    }
    for (const Triangle* const t : mesh.Triangles) {
        const auto coveredCorners =
            std::ranges::count_if(t->Vertex, [&](const MeshVertex* v) { return under[v->TableIndex]; });
        if (coveredCorners == 3) continue;
        const GVector3 normal = t->GetNormal(1);
        const GPointDouble centre = CenterOf(*t);
        const Triangle* met = nullptr;
        if (coveredCorners > 0) {
            const MeshPoint foot = NearestPoint(base, centre, normal, reach);
            if (foot && !LiesBeyondBorder(*foot.Face, centre)) met = foot.Face;
        } else {
            met = FindIntersectedTriangle(base, *t, reach.KeepTriangleOrientation);
            if (!met && HasFreeEdge(t))  // all its corners may lie right over the base's border
                met = NearestHit(base, centre, normal, reach).Face;
        }
        coverage.OfTriangle[t->TableIndex] = crumbs.Touch(met) && liesAlong(normal, *met);
    }
    crumbs.DeleteTouched();
    MarkCommonTriangles(base.Convert(), mesh, coverage);
    return coverage;
}

void iS3_FusionOverlap::ProjectThisFreeEdge(Mesh& base, Mesh& overlapping, const Reach& reach) {
    std::vector<BorderVertex> border = BorderVerticesOf(base.Convert());
    const auto findTargets = [&] {
        const ProjectionDirections directions(overlapping);
        ParallelForEach(Indices(border), [&](std::size_t i) {
            border[i].Target = ProjectVertexAlongNormal(*border[i].Vertex, overlapping, directions, reach);
        });
        // What faces another way is another surface within reach. It won't be sewn to, and would only crumple the
        // border.
        std::erase_if(border, [](const BorderVertex& b) {
            return !b.Target ||
                   Dot(VertexProjectionDirection(*b.Vertex), std::as_const(*b.Target.Face).GetNormal(1)) < AlikeCosine;
        });
    };

    findTargets();
    std::vector<iS3_StitchStretchVect> field(overlapping.GetVertexCount());
    for (const auto& [v, shortestEdge, target] : border) {
        const GVector3 halfGap = (v->Position - target.Point) / 2.0;
        if (halfGap.Length() < s_AbsoluteAccuracy) continue;
        for (const MeshVertex* const w : target.Face->Vertex)
            Spread(halfGap, (target.Point - w->Position).Length(), field[w->TableIndex]);
    }
    StretchFieldApply(overlapping.Convert(), field);

    findTargets();
    field.assign(base.GetVertexCount(), {});
    for (const auto& [v, shortestEdge, target] : border) {
        const double radius =
            std::min(std::max(s_AbsoluteAccuracy, SnapShare * reach.MaxDistance), MostSnap * shortestEdge);
        const GPointDouble destination = SnappedToCorner(target, radius);
        const bool isSnapped = (destination - target.Point).IsValid();
        const GVector3 motion = destination - v->Position;
        // One that is there already is a seed too: the ramps of its neighbours must not take it along.
        field[v->TableIndex] = {isSnapped || motion.Length() >= s_AbsoluteAccuracy ? motion : GVector3(), 1.0};
    }
    const Rims rims(overlapping.Convert());
    for (const BorderVertex& b : BorderVerticesOf(base.Convert())) {
        const double most = std::min(reach.MaxDistance, MostSnap * b.ShortestEdge);
        if (const auto place = rims.FindNearest(*b.Vertex, most))
            field[b.Vertex->TableIndex] = {*place - b.Vertex->Position, 1.0};
    }
    StretchFieldApply(base.Convert(), field);
}

void iS3_FusionOverlap::StretchFieldApply(MeshCore& mesh, std::vector<iS3_StitchStretchVect>& field) {
    const auto entryOf = [&](const MeshVertex* v) -> iS3_StitchStretchVect& { return field[v->TableIndex]; };
    const auto moves = [&](const MeshVertex* v) { return entryOf(v).Sum.IsValid(); };
    std::vector<const MeshVertex*> front, ring;
    std::ranges::copy_if(mesh.Vertices, std::back_inserter(front), moves);

    for (std::uint32_t level = 1; level <= MostLevels && !front.empty(); ++level) {
        for (const MeshVertex* const v : std::exchange(front, {})) {
            ring.clear();
            if (v->TriUsing) v->TriUsing->VerticesAroundVertex(v, ring);
            for (const MeshVertex* const w : ring) {
                iS3_StitchStretchVect& entry = entryOf(w);
                const bool isNew = entry.Weight == 0.0;
                if (!isNew && entry.Level != level) continue;
                if (!Spread(entryOf(v).Sum / entryOf(v).Weight, (w->Position - v->Position).Length(), entry)) continue;
                entry.Level = level;
                if (isNew) front.push_back(w);
            }
        }
    }

    std::vector<Triangle*> changing;
    std::ranges::copy_if(mesh.Triangles, std::back_inserter(changing),
                         [&](const Triangle* t) { return std::ranges::any_of(t->Vertex, moves); });
    const MeshEdit edit(mesh, changing);
    for (MeshVertex* const v : mesh.Vertices)
        if (moves(v)) v->Position += entryOf(v).Sum / entryOf(v).Weight;
    for (const Triangle* const t : changing)
        for (MeshVertex* const v : t->Vertex) v->ResetCompressedNormal();
}

}  // namespace kyl::Algo::Fusion::Stitch

// A patch over a hole has no old surface under it. Each triangle takes after the nearest one on the rim, counted in
// steps through the patch. Values, colours and texture coordinates run smoothly from rim to rim: each inner vertex gets
// the mean of its neighbours, again and again. Where seams of the texture end on the rim, each piece of it is continued
// by itself, up to where the next one begins.
#include <array>
#include <map>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "kyl/data/extradata/StoredExtraData_internal.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Data::Surface {

using ExtraData::TriangleUVCoords;
using Math::Algebra::Point2D;
using Primitive::NextCorner;
using Primitive::PreviousCorner;

namespace {

constexpr int Rounds = 20;  // of averaging; the first one brings most

struct RimEdge {
    const Triangle* Beyond;
    int Edge;  // of that triangle
    const MeshVertex* End(int i) const { return Beyond->Vertex[i == 0 ? Edge : NextCorner(Edge)]; }
    Point2D TextureAtEnd(int i) const {
        return TextureCoordinatesOf(*Beyond)->GetCoords((unsigned short)(i == 0 ? Edge : NextCorner(Edge)));
    }
};

struct PatchTriangle {
    Triangle* Itself;
    std::uint32_t Nearest;  // of the rim edges
};

class Patch {
public:
    explicit Patch(const std::vector<Triangle*>& triangles) {
        std::unordered_map<const Triangle*, bool> isReached;
        for (const Triangle* const t : triangles) isReached[t] = false;
        for (Triangle* const t : triangles)
            for (int k = 0; k < 3; ++k) {
                const Triangle* const n = t->Neighbor[k];
                if (!n || isReached.contains(n)) continue;
                const int edge = n->GetEdge(t->Vertex[k], t->Vertex[NextCorner(k)]);
                if (edge < 0) continue;
                m_Rim.push_back({n, edge});
                if (!std::exchange(isReached[t], true)) m_Triangles.push_back({t, std::uint32_t(m_Rim.size() - 1)});
            }
        for (std::size_t i = 0; i < m_Triangles.size(); ++i)
            for (Triangle* const n : m_Triangles[i].Itself->Neighbor)
                if (const auto found = isReached.find(n);
                    found != isReached.end() && !std::exchange(found->second, true))
                    m_Triangles.push_back({n, m_Triangles[i].Nearest});
    }

    void CarryToTriangles() const {
        for (const auto& [t, nearest] : m_Triangles) {
            t->Texture = m_Rim[nearest].Beyond->Texture;
            CopyStoredData(m_Rim[nearest].Beyond->ExtraData, t->ExtraData);
        }
    }

    void CarryToVertices(const MeshCore& mesh) const {
        std::unordered_set<const MeshVertex*> known;
        for (const RimEdge& edge : m_Rim)
            for (const int i : {0, 1}) known.insert(edge.End(i));
        std::vector<std::pair<MeshVertex*, const MeshVertex*>> links;  // of inner vertices to what is known by then
        const std::unordered_set<const MeshVertex*> onRim = known;
        for (const PatchTriangle& each : m_Triangles)
            for (const int k : {0, 1, 2}) {
                MeshVertex* const v = each.Itself->Vertex[k];
                for (const int other : {NextCorner(k), PreviousCorner(k)}) {
                    const MeshVertex* const next = each.Itself->Vertex[other];
                    if (onRim.contains(v) || !known.contains(next)) continue;
                    if (known.insert(v).second) CarryToEdge(*v, mesh, *next, *next, 0.0);
                    links.emplace_back(v, next);
                }
            }
        constexpr double Share = 0.2;  // of each neighbour in turn
        for (int round = 0; round < Rounds; ++round)
            for (const auto& [v, next] : links) CarryToEdge(*v, mesh, *v, *next, Share);
    }

    void CarryTextureCoordinates() const {
        const std::vector<std::uint32_t> pieces = FindTexturePieces();
        std::vector<Place> places;
        std::map<std::pair<std::uint32_t, const MeshVertex*>, std::uint32_t> indices;  // by piece and vertex
        const auto indexOf = [&](std::uint32_t piece, const MeshVertex* v) {
            const auto [found, isNew] = indices.try_emplace({piece, v}, std::uint32_t(places.size()));
            if (isNew) places.emplace_back();
            return found->second;
        };
        for (std::uint32_t e = 0; e < m_Rim.size(); ++e)
            for (const int i : {0, 1})
                if (TextureCoordinatesOf(*m_Rim[e].Beyond))
                    places[indexOf(pieces[e], m_Rim[e].End(i))] = {.Coordinates = m_Rim[e].TextureAtEnd(i),
                                                                   .IsKnown = true};
        const std::size_t onRim = places.size();
        std::vector<std::array<std::uint32_t, 3>> corners;
        for (const auto& [t, nearest] : m_Triangles)
            corners.push_back({indexOf(pieces[nearest], t->Vertex[0]), indexOf(pieces[nearest], t->Vertex[1]),
                               indexOf(pieces[nearest], t->Vertex[2])});

        for (int round = 0; round < Rounds && places.size() > onRim; ++round) {
            for (const std::array<std::uint32_t, 3>& triangle : corners)
                for (const std::size_t k : {0u, 1u, 2u}) {
                    Place& place = places[triangle[k]];
                    for (const std::size_t other : {(k + 1) % 3, (k + 2) % 3})
                        if (triangle[k] >= onRim && places[triangle[other]].IsKnown) place.Add(places[triangle[other]]);
                    if (round == 0) place.Settle();  // so that the first round gets to the middle
                }
            for (Place& place : places) place.Settle();
        }
        for (std::size_t i = 0; i < m_Triangles.size(); ++i)
            if (TriangleUVCoords* const coordinates = TextureCoordinatesOf(*m_Triangles[i].Itself))
                for (unsigned short k = 0; k < 3; ++k) coordinates->SetCoords(k, places[corners[i][k]].Coordinates);
    }

private:
    struct Place {  // in the texture
        Point2D Coordinates;
        bool IsKnown = false;
        Point2D Sum = {};
        int Count = 0;

        void Add(const Place& neighbour) {
            Sum = Sum + neighbour.Coordinates;
            ++Count;
        }
        void Settle() {
            if (Count == 0) return;
            Coordinates = Sum * (1.0 / Count);
            IsKnown = true;
            Sum = {};
            Count = 0;
        }
    };

    // For each edge of the rim, the piece of the texture that ends there.
    std::vector<std::uint32_t> FindTexturePieces() const {
        constexpr double SeamWidth = 1e-5;  // far less than a pixel
        Collection::DisjointSets sets(std::uint32_t(m_Rim.size()));
        std::unordered_map<const MeshVertex*, std::vector<std::pair<std::uint32_t, int>>> edgesAt;
        for (std::uint32_t e = 0; e < m_Rim.size(); ++e) {
            if (!TextureCoordinatesOf(*m_Rim[e].Beyond)) continue;
            for (const int i : {0, 1}) {
                auto& others = edgesAt[m_Rim[e].End(i)];
                for (const auto& [other, end] : others)
                    if (m_Rim[other].Beyond->Texture == m_Rim[e].Beyond->Texture &&
                        (m_Rim[other].TextureAtEnd(end) - m_Rim[e].TextureAtEnd(i)).Length() < SeamWidth)
                        sets.unite_lock_free(e, other);
                others.emplace_back(e, i);
            }
        }
        std::vector<std::uint32_t> pieces(m_Rim.size());
        for (std::uint32_t e = 0; e < pieces.size(); ++e) pieces[e] = sets.find(e);
        return pieces;
    }

    std::vector<RimEdge> m_Rim;
    std::vector<PatchTriangle> m_Triangles;  // those at the rim first, and then ever farther from it
};

}  // namespace

void ContinueIntoPatch(const MeshCore& mesh, const std::vector<Triangle*>& triangles) {
    const Patch patch(triangles);
    patch.CarryToVertices(mesh);
    patch.CarryToTriangles();
    patch.CarryTextureCoordinates();
}

}  // namespace kyl::Data::Surface

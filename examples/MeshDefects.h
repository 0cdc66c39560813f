// What is wrong with a mesh, for programs that repair one step by step: after each step, crossings are only looked for
// where something has changed.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <iterator>
#include <map>
#include <memory>
#include <set>
#include <stdexcept>
#include <utility>
#include <vector>

#include "kyl/algo/meshhealing/ExtractEdgeInfo.h"
#include "kyl/algo/meshrepair/ComputeMeshDefects.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Examples {

// Of a search for triangles at fault.
using FaultyTriangles = Algo::MeshRepair::ComputeMeshDefects::Defects;

struct Defects {
    std::size_t Open = 0, Crowded = 0, Turned = 0;     // edges: of one triangle, of three or more, of two opposed ones
    double BorderLength = 0.0;                         // of the open ones
    std::size_t Pinched = 0;                           // vertices in which several fans of triangles meet
    std::size_t Flat = 0, Repeated = 0, Crossing = 0;  // triangles, and pairs of them
    std::size_t Folded = 0;                            // pairs of neighbours that lie on each other
    std::size_t Touching = 0;                          // edges in one place, with vertices of their own
    std::shared_ptr<const FaultyTriangles> Faulty = {};  // those in which these were found

    bool IsManifold() const { return Crowded + Turned + Pinched == 0; }
    std::size_t CountTwisted() const { return Crowded + Turned + Pinched + Repeated + Crossing + Folded; }
    // An open mesh without twists is better than a closed one with some.
    bool IsWorseThan(const Defects& other) const {
        constexpr double Hair = 1e-3;  // of the length: borders may bend
        return Repeated > other.Repeated || CountTwisted() > other.CountTwisted() ||
               (CountTwisted() == other.CountTwisted() && BorderLength > (1.0 + Hair) * other.BorderLength);
    }
};

inline bool RunsFromTo(const Triangle& t, const MeshVertex* from, const MeshVertex* to) {
    for (int i = 0; i < 3; ++i)
        if (t.Vertex[i] == from && t.Vertex[(i + 1) % 3] == to) return true;
    return false;
}

using Pairs = std::vector<std::pair<std::uint32_t, std::uint32_t>>;

// Within a thousandth of a radian, as at the edge of a gap that closes to nothing.
inline Pairs FindFoldedPairs(const Mesh& mesh) {
    constexpr double SmallestAngle = 1e-3;
    Pairs pairs;
    for (const Triangle* const t : mesh.GetTriangles())
        for (const Triangle* const n : t->Neighbor) {
            if (!n || n->TableIndex < t->TableIndex) continue;
            const GVector3 a = t->GetNormal(0), b = n->GetNormal(0);
            if (Dot(a, b) < 0.0 && Cross(a, b).Length() < -SmallestAngle * Dot(a, b))
                pairs.emplace_back(t->TableIndex, n->TableIndex);
        }
    return pairs;
}

inline std::size_t CountPinchedVertices(const Mesh& mesh) {
    std::vector<int> around(mesh.GetVertexCount());
    for (const Triangle* const t : mesh.GetTriangles())
        for (const MeshVertex* const v : t->Vertex) ++around[v->TableIndex];
    return std::size_t(std::ranges::count_if(mesh.GetVertices(), [&](const MeshVertex* v) {
        int inFan = 0;
        Data::Primitive::WalkFan(v->TriUsing, v, [&](const Triangle&, int) { ++inFan; });
        return inFan != around[v->TableIndex];
    }));
}

// Exactly: points compare with a tolerance.
using Place = std::array<double, 3>;
inline Place PlaceOf(const MeshVertex& v) { return {v.Position.x, v.Position.y, v.Position.z}; }

// The number of each vertex's place. Files without common vertices, as STL, make one of all that have the same.
inline std::vector<std::uint32_t> NumberPlaces(const Mesh& mesh) {
    std::vector<const MeshVertex*> vertices(mesh.GetVertices().begin(), mesh.GetVertices().end());
    const auto placeOf = [](const MeshVertex* v) { return PlaceOf(*v); };
    std::ranges::sort(vertices, {}, placeOf);
    std::vector<std::uint32_t> places(vertices.size());
    for (std::size_t i = 1; i < vertices.size(); ++i)
        places[vertices[i]->TableIndex] =
            places[vertices[i - 1]->TableIndex] + (placeOf(vertices[i]) != placeOf(vertices[i - 1]));
    return places;
}

// Edges in one place, where borders lie on each other, or sheets with vertices of their own meet.
struct TouchingEdges {
    std::size_t Count = 0;
    Pairs Folded;  // one for each where a triangle of one sheet lies on one of another, as a patch on what it covers
};

// Whether they are on the same side of an edge, within a thousandth of a radian.
inline bool LieOnEachOther(const Triangle& t, const Triangle& other, const GPointDouble& start,
                           const GPointDouble& end) {
    constexpr double SmallestAngle = 1e-3;
    const GVector3 along = (end - start).Normalized();
    const auto heightOf = [&](const Triangle& triangle) {
        GVector3 height;
        for (int i = 0; i < 3; ++i) {
            const GVector3 across = triangle.Corner(i) - start;
            const GVector3 own = across - Dot(across, along) * along;
            if (own.SquareLength() > height.SquareLength()) height = own;
        }
        return height;
    };
    const GVector3 a = heightOf(t), b = heightOf(other);
    return Dot(a, b) > 0.0 && Cross(a, b).Length() < SmallestAngle * Dot(a, b);
}

inline TouchingEdges FindTouchingEdges(const Mesh& mesh) {
    const std::vector<std::uint32_t> places = NumberPlaces(mesh);
    using Ends = std::pair<std::uint32_t, std::uint32_t>;
    struct Edge {
        Ends Places, Vertices;
        std::uint32_t Owner;
        auto operator<=>(const Edge&) const = default;
    };
    std::vector<Edge> edges;
    for (const Triangle* const t : mesh.GetTriangles())
        for (int i = 0; i < 3; ++i) {
            const std::uint32_t a = t->Vertex[i]->TableIndex, b = t->Vertex[(i + 1) % 3]->TableIndex;
            edges.push_back({std::minmax(places[a], places[b]), std::minmax(a, b), t->TableIndex});
        }
    std::ranges::sort(edges);
    TouchingEdges found;
    for (auto first = edges.begin(); first != edges.end();) {
        const auto last = std::find_if(first, edges.end(), [&](const Edge& e) { return e.Places != first->Places; });
        if (first->Vertices != last[-1].Vertices) {
            ++found.Count;
            const GPointDouble &start = mesh.GetVertex(first->Vertices.first).Position,
                               &end = mesh.GetVertex(first->Vertices.second).Position;
            const auto findFold = [&]() -> Pairs {
                for (auto a = first; a != last; ++a)
                    for (auto b = a + 1; b != last; ++b)
                        if (a->Vertices != b->Vertices &&
                            LieOnEachOther(mesh.GetTriangle(a->Owner), mesh.GetTriangle(b->Owner), start, end))
                            return {std::minmax({a->Owner, b->Owner})};
                return {};
            };
            const bool hasLength = first->Places.first != first->Places.second;
            if (hasLength) std::ranges::copy(findFold(), std::back_inserter(found.Folded));
        }
        first = last;
    }
    return found;
}

// Within which points coincide.
inline double AccuracyOf(const Mesh& mesh) { return 1e-9 * mesh.ComputeMaxDimension(); }

inline FaultyTriangles FindFaultyTriangles(Mesh& mesh, double accuracy) {
    using Algo::MeshRepair::ComputeMeshDefects;
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    auto [found, exitCode] = ComputeMeshDefects::Compute({mesh, accuracy});
    if (exitCode != ComputeMeshDefects::ExitCode::Success) throw std::runtime_error("the mesh can't be checked");
    return std::move(found);
}

// Finds those of many boxes that meet another one. The one in the middle of each range of them stands for the range.
class BoxTree {
public:
    explicit BoxTree(const std::vector<GBBox>& boxes) : m_Around(boxes.size()) {
        for (const GBBox& box : boxes) m_Boxes.push_back({box, std::uint32_t(m_Boxes.size())});
        Divide(0, m_Boxes.size());
    }
    bool MeetsAny(const GBBox& box) const {
        return FindAny(box, [](std::uint32_t) { return true; });
    }
    // Whether isWanted(number) holds for any that meets the box. It is asked for one after the other until then.
    template <class IsWanted>
    bool FindAny(const GBBox& box, const IsWanted& isWanted) const {
        return FindAny(box, isWanted, 0, m_Boxes.size());
    }

private:
    struct Numbered {
        GBBox Box;
        std::uint32_t Number;
    };

    void Divide(std::size_t first, std::size_t last) {
        if (first == last) return;
        GBBox around;
        for (std::size_t i = first; i < last; ++i) around += m_Boxes[i].Box;
        const GVector3 extent = around.GetDiagonal();
        const auto axis = extent.x >= std::max(extent.y, extent.z) ? &GPointDouble::x
                          : extent.y >= extent.z                   ? &GPointDouble::y
                                                                   : &GPointDouble::z;
        const std::size_t middle = (first + last) / 2;
        const auto at = [this](std::size_t i) { return m_Boxes.begin() + std::ptrdiff_t(i); };
        std::ranges::nth_element(at(first), at(middle), at(last), {},
                                 [axis](const Numbered& each) { return each.Box.GetCenter().*axis; });
        m_Around[middle] = around;
        Divide(first, middle);
        Divide(middle + 1, last);
    }
    template <class IsWanted>
    bool FindAny(const GBBox& box, const IsWanted& isWanted, std::size_t first, std::size_t last) const {
        const std::size_t middle = (first + last) / 2;
        return first < last && m_Around[middle].Intersects(box, false) &&
               ((m_Boxes[middle].Box.Intersects(box, false) && isWanted(m_Boxes[middle].Number)) ||
                FindAny(box, isWanted, first, middle) || FindAny(box, isWanted, middle + 1, last));
    }

    std::vector<Numbered> m_Boxes;
    std::vector<GBBox> m_Around;
};

// Around slices of a triangle across its longest edge: the box of a long needle would hold much else.
inline void AddBoxesOf(const Triangle& t, std::vector<GBBox>& boxes) {
    constexpr int Slices = 8;
    const auto lengthOf = [&](int k) { return (t.Corner((k + 1) % 3) - t.Corner(k)).Length(); };
    const int longest = std::ranges::max({0, 1, 2}, {}, lengthOf);
    const GPointDouble &start = t.Corner(longest), &tip = t.Corner((longest + 2) % 3);
    const GVector3 along = t.Corner((longest + 1) % 3) - start, toTip = tip - start;
    const double tipShare = along.SquareLength() > 0.0 ? Dot(toTip, along) / along.SquareLength() : 0.0;
    const auto addSection = [&](double share, GBBox& box) {
        box.Update(start + share * along);
        const bool isBefore = share < tipShare;
        const double left = isBefore ? share / tipShare : tipShare < 1.0 ? (1.0 - share) / (1.0 - tipShare) : 1.0;
        box.Update(start + (isBefore ? 0.0 : 1.0 - left) * along + left * toTip);
    };
    for (int i = 0; i < Slices; ++i) {
        GBBox& box = boxes.emplace_back();
        const double from = double(i) / Slices, to = double(i + 1) / Slices;
        addSection(from, box);
        addSection(to, box);
        if (from <= tipShare && tipShare <= to) box.Update(tip);
    }
}

// All triangles whose boxes come that near to the chosen ones.
inline std::vector<unsigned> FindNear(const Mesh& mesh, const std::vector<bool>& isChosen, double distance) {
    std::vector<GBBox> boxes;
    for (const Triangle* const t : mesh.GetTriangles())
        if (isChosen[t->TableIndex]) AddBoxesOf(*t, boxes);
    const BoxTree chosen(boxes);
    const GVector3 margin(distance, distance, distance);
    std::vector<unsigned> near;
    for (const Triangle* const t : mesh.GetTriangles()) {
        GBBox box;
        for (const int k : {0, 1, 2}) box.Update(GBBox(t->Corner(k) - margin, t->Corner(k) + margin));
        if (isChosen[t->TableIndex] || chosen.MeetsAny(box)) near.push_back(t->TableIndex);
    }
    return near;
}

// Those in which a chosen triangle is involved. Nothing else is looked at, unless that is most of the mesh.
inline FaultyTriangles FindFaultyAmong(Mesh& mesh, const std::vector<bool>& isChosen, double accuracy) {
    using Algo::MeshToolbox::GetSubMesh;
    const std::vector<unsigned> near = FindNear(mesh, isChosen, 3.0 * accuracy);
    if (near.empty()) return {};
    FaultyTriangles found, all;
    const bool isMost = 3 * near.size() > 2 * mesh.GetTriangleCount();
    if (isMost) {
        all = FindFaultyTriangles(mesh, accuracy);
    } else {
        auto [part, exitCode] = GetSubMesh::Compute({mesh, near, false});
        if (exitCode != GetSubMesh::ExitCode::Success) throw std::runtime_error("the mesh can't be checked");
        all = FindFaultyTriangles(part.ExtractedMesh, accuracy);
    }
    const auto numberOf = [&](std::uint32_t t) { return isMost ? t : near[t]; };
    for (const std::uint32_t t : all.DegenerateTriangles)
        if (isChosen[numberOf(t)]) found.DegenerateTriangles.insert(numberOf(t));
    for (const std::uint32_t t : all.SimilarTriangles) found.SimilarTriangles.insert(numberOf(t));
    for (const auto& [a, b] : all.IntersectingPairs)
        if (isChosen[numberOf(a)] || isChosen[numberOf(b)]) found.IntersectingPairs.emplace(numberOf(a), numberOf(b));
    return found;
}

// A triangle by the exact places of its corners, and by the way that it runs around them.
struct PlacedTriangle {
    std::array<Place, 3> Corners;  // in ascending order
    bool IsTurned;
    std::uint32_t Number;
    auto operator<=>(const PlacedTriangle&) const = default;
};

inline std::vector<PlacedTriangle> SortByPlaces(const Mesh& mesh) {
    std::vector<PlacedTriangle> sorted;
    for (const Triangle* const t : mesh.GetTriangles()) {
        std::array corners{PlaceOf(*t->Vertex[0]), PlaceOf(*t->Vertex[1]), PlaceOf(*t->Vertex[2])};
        std::ranges::rotate(corners, std::ranges::min_element(corners));
        const bool isTurned = corners[2] < corners[1];
        if (isTurned) std::swap(corners[1], corners[2]);
        sorted.push_back({corners, isTurned, t->TableIndex});
    }
    std::ranges::sort(sorted);
    return sorted;
}

inline constexpr std::uint32_t None = ~0u;

// For each triangle of a mesh, the one of another that has its corners in the same places.
inline std::vector<std::uint32_t> FindSame(const Mesh& mesh, const Mesh& other) {
    const auto own = SortByPlaces(mesh), others = SortByPlaces(other);
    std::vector<std::uint32_t> same(mesh.GetTriangleCount(), None);
    for (auto a = own.begin(), b = others.begin(); a != own.end() && b != others.end();) {
        const bool isOtherFirst = b->Corners < a->Corners, isOwnFirst = a->Corners < b->Corners;
        if (!isOtherFirst && !isOwnFirst) same[a->Number] = b->Number;
        a += !isOtherFirst;
        b += !isOwnFirst;
    }
    return same;
}

// Only looks where triangles of the mesh differ from those of a former one, whose faults are known.
inline FaultyTriangles FindFaultyTriangles(Mesh& mesh, double accuracy, const Mesh& former,
                                           const FaultyTriangles& known) {
    const std::vector<std::uint32_t> numbers = FindSame(former, mesh);
    std::vector<bool> isNew(mesh.GetTriangleCount(), true);
    for (const std::uint32_t t : numbers)
        if (t != None) isNew[t] = false;
    FaultyTriangles found = FindFaultyAmong(mesh, isNew, accuracy);
    // They leave others out, which may come back without them.
    if (!known.SimilarTriangles.empty() || !found.SimilarTriangles.empty()) return FindFaultyTriangles(mesh, accuracy);
    for (const std::uint32_t t : known.DegenerateTriangles)
        if (numbers[t] != None) found.DegenerateTriangles.insert(numbers[t]);
    for (const auto& [a, b] : known.IntersectingPairs)
        if (numbers[a] != None && numbers[b] != None)
            found.IntersectingPairs.insert(std::minmax(numbers[a], numbers[b]));
    return found;
}

inline Defects FindDefects(Mesh& mesh, FaultyTriangles found) {
    using Algo::MeshHealing::Details::ExtractEdgeInfo;
    const auto [edges, edgesCode] = ExtractEdgeInfo::Compute({&mesh});
    if (edgesCode != ExtractEdgeInfo::ExitCode::Success) throw std::runtime_error("the mesh can't be checked");

    const TouchingEdges touching = FindTouchingEdges(mesh);
    Defects defects{.Pinched = CountPinchedVertices(mesh),
                    .Flat = found.DegenerateTriangles.size(),
                    .Repeated = found.SimilarTriangles.size(),
                    .Crossing = found.IntersectingPairs.size(),
                    .Folded = FindFoldedPairs(mesh).size() + touching.Folded.size(),
                    .Touching = touching.Count};
    for (const auto& [signature, edge] : edges.Edges) {
        const auto runsForward = [&](const Triangle* t) { return RunsFromTo(*t, edge.FirstVertex, edge.SecondVertex); };
        if (edge.Triangles.size() == 1) {
            ++defects.Open;
            defects.BorderLength += (edge.SecondVertex->Position - edge.FirstVertex->Position).Length();
        }
        defects.Crowded += edge.Triangles.size() > 2;
        defects.Turned += edge.Triangles.size() == 2 && std::ranges::count_if(edge.Triangles, runsForward) != 1;
    }
    found.TriangleIntersections.clear();
    defects.Faulty = std::make_shared<const FaultyTriangles>(std::move(found));
    return defects;
}

inline Defects FindDefects(Mesh& mesh) { return FindDefects(mesh, FindFaultyTriangles(mesh, AccuracyOf(mesh))); }

}  // namespace kyl::Examples

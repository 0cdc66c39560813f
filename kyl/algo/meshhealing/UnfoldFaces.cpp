// Some programs fill a flat face with many holes by triangles that reach across the holes and beyond the outline, and
// take that back by others on top of them, which face the other way. Only the sum is right. So the borders tell what
// the face is: all that they run around once, anticlockwise.
//
// Borders may cross, as where a raised letter reaches over a groove. There they are cut, with the walls that stand on
// them. What lies both below the letter and above the groove is run around clockwise, and faces the other way.
#include "kyl/algo/meshhealing/UnfoldFaces_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <initializer_list>
#include <map>
#include <numeric>
#include <tuple>
#include <utility>
#include <vector>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/boolean/FaceRegion_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/geometry/Predicates.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

using Data::Surface::Details::BoxTree;
using Data::Surface::Details::CoordinatePlane;
using Data::Surface::Details::MeshShape;
using Data::Surface::Details::RegionSide;
using Math::Algebra::Point2D;
using Math::Utility::Predicates::Orient;

using Corners = std::array<std::uint32_t, 3>;

struct Face {
    GVector3 Normal;
    std::vector<std::uint32_t> Triangles;
    std::vector<RegionSide> Sides = {};  // of its borders
    double FoldedArea = 0.0;
};

GVector3 NormalOf(const MeshShape& shape, const Corners& t) {  // as long as twice the area
    return Cross(shape.Places[t[1]] - shape.Places[t[0]], shape.Places[t[2]] - shape.Places[t[0]]);
}

std::vector<std::uint32_t> AllUpTo(std::size_t count) {
    std::vector<std::uint32_t> all(count);
    std::iota(all.begin(), all.end(), 0u);
    return all;
}

GBBox BoxAround(std::initializer_list<Point2D> points) {
    GBBox box;
    for (const Point2D& p : points) box.Update({p.x, p.y, 0.0});
    return box;
}

// The edges through which the triangles run more often one way than the other.
std::vector<RegionSide> FindSides(const MeshShape& shape, const std::vector<std::uint32_t>& triangles) {
    std::map<std::pair<std::uint32_t, std::uint32_t>, int> excess;  // of ways from the lower end to the higher one
    for (const std::uint32_t t : triangles)
        for (std::size_t k = 0; k < 3; ++k) {
            const std::uint32_t a = shape.Corners[t][k], b = shape.Corners[t][(k + 1) % 3];
            excess[std::minmax(a, b)] += a < b ? 1 : -1;
        }
    std::vector<RegionSide> sides;
    for (const auto& [edge, count] : excess)
        for (int i = 0; i < std::abs(count); ++i)
            sides.push_back({count > 0 ? edge.first : edge.second, count > 0 ? edge.second : edge.first,
                             std::uint32_t(sides.size())});
    return sides;
}

// The sides of a face, seen against its normal.
class Outline {
public:
    Outline(const MeshShape& shape, const Face& face) : m_Ends(Project(shape, face)), m_Tree(MakeTree(m_Ends)) {}

    const std::pair<Point2D, Point2D>& EndsOf(std::uint32_t side) const { return m_Ends[side]; }

    // Calls visit(other side) for each whose box meets that of the given one.
    template <class Visit>
    void ForEachNear(std::uint32_t side, const Visit& visit) const {
        m_Tree.ForEachMeeting(BoxAround({m_Ends[side].first, m_Ends[side].second}), visit);
    }
    // How often the sides run around a point, anticlockwise.
    int CountAround(const Point2D& p) const { return CountAround(p, false, std::uint32_t(m_Ends.size())); }
    // The same for what lies to the left of a side. To the right it is once less.
    int CountAroundLeftOf(std::uint32_t side) const {
        const auto& [a, b] = m_Ends[side];
        const bool rayGoesUp = std::abs(b.x - a.x) > std::abs(b.y - a.y);
        return CountAround({0.5 * (a.x + b.x), 0.5 * (a.y + b.y)}, rayGoesUp, side) +
               (rayGoesUp ? b.x < a.x : b.y > a.y);
    }

private:
    using Sides = std::vector<std::pair<Point2D, Point2D>>;

    static Sides Project(const MeshShape& shape, const Face& face) {
        const CoordinatePlane plane(face.Normal);
        Sides ends;
        for (const RegionSide& s : face.Sides)
            ends.emplace_back(plane.Project(shape.Places[s.Start]), plane.Project(shape.Places[s.End]));
        return ends;
    }
    static BoxTree MakeTree(const Sides& ends) {
        return BoxTree(AllUpTo(ends.size()), [&](std::uint32_t i) {
            return BoxAround({ends[i].first, ends[i].second});
        });
    }

    // By what a ray from there crosses, to the right or up. Of the sides in one place with the one that is left out,
    // those with lower numbers lie to the right of it.
    int CountAround(const Point2D& p, bool rayGoesUp, std::uint32_t leftOut) const {
        const auto placeOf = [=](const Point2D& q) { return rayGoesUp ? -q.x : q.y; };
        constexpr double Far = 1e300;
        int around = 0;
        const auto cross = [&](std::uint32_t side) {
            const auto& [a, b] = m_Ends[side];
            const bool rises = placeOf(b) > placeOf(p);
            if (side == leftOut || rises == (placeOf(a) > placeOf(p))) return;
            const int way = rises ? 1 : -1, sideOfP = Orient(a, b, p);
            if (sideOfP == way || (sideOfP == 0 && side < leftOut)) around += way;
        };
        m_Tree.ForEachMeeting(BoxAround({p, rayGoesUp ? Point2D{p.x, Far} : Point2D{Far, p.y}}), cross);
        return around;
    }

    Sides m_Ends;
    BoxTree m_Tree;
};

// Of triangles that face the other way and lie on the face; or also beside it, on others that they take back. Where
// there are no others, they are an overhang.
double FoldedAreaOf(const MeshShape& shape, const Face& face, Folds folds) {
    const Outline outline(shape, face);
    const CoordinatePlane plane(face.Normal);
    double foldedArea = 0.0;
    for (const std::uint32_t i : face.Triangles) {
        const Corners& t = shape.Corners[i];
        const double own = 0.5 * Dot(NormalOf(shape, t), face.Normal);
        if (own >= 0.0) continue;
        Point2D center;
        for (const std::uint32_t v : t) {
            const Point2D p = plane.Project(shape.Places[v]);
            center.x += p.x / 3.0, center.y += p.y / 3.0;
        }
        if (outline.CountAround(center) >= (folds == Folds::OnFace ? 1 : 0)) foldedArea -= own;
    }
    return foldedArea;
}

// Each hangs together by its vertices. The largest triangle tells the plane.
std::vector<Face> FindFoldedFaces(const MeshShape& shape, double tolerance, Folds folds,
                                  const Thermometer* onlyForStop) {
    const Collection::PackedLists<std::uint32_t> around(shape.Places.size(), [&](const auto& add) {
        for (std::uint32_t t = 0; t < shape.Corners.size(); ++t)
            for (const std::uint32_t v : shape.Corners[t]) add(v, t);
    });
    std::vector<double> areas;
    for (const Corners& t : shape.Corners) areas.push_back(0.5 * NormalOf(shape, t).Length());
    std::vector<std::uint32_t> bySize = AllUpTo(areas.size());
    std::ranges::stable_sort(bySize, std::greater(), [&](std::uint32_t t) { return areas[t]; });
    std::vector<bool> isDone(areas.size());
    std::vector<std::uint32_t> lastFace(shape.Places.size(), ~0u);  // that has come to a vertex, by its first triangle
    constexpr std::size_t Crowd = 2'000;  // as at the tip of a cone: there faces hang together by the edges' other ends
    std::vector<Face> faces;
    for (const std::uint32_t largest : bySize) {
        ThrowIfStopped(onlyForStop);
        if (isDone[largest]) continue;
        if (!(areas[largest] > 0.0)) break;
        const GVector3 normal = NormalOf(shape, shape.Corners[largest]).Normalized();
        const GPointDouble& origin = shape.Places[shape.Corners[largest][0]];
        const auto isInPlane = [&](std::uint32_t v) {
            return std::abs(Dot(shape.Places[v] - origin, normal)) <= tolerance;
        };
        std::vector<std::uint32_t> found{largest};
        isDone[largest] = true;
        for (std::size_t i = 0; i < found.size(); ++i)
            for (const std::uint32_t v : shape.Corners[found[i]]) {
                if (std::exchange(lastFace[v], largest) == largest || around[v].size() > Crowd) continue;
                for (const std::uint32_t t : around[v]) {
                    if (isDone[t] || !std::ranges::all_of(shape.Corners[t], isInPlane)) continue;
                    isDone[t] = true;
                    found.push_back(t);
                }
            }
        double up = 0.0, down = 0.0;
        for (const std::uint32_t t : found)
            (Dot(NormalOf(shape, shape.Corners[t]), normal) > 0.0 ? up : down) += areas[t];
        if (up == 0.0 || down == 0.0) continue;
        Face face{up > down ? normal : -normal, std::move(found)};
        face.Sides = FindSides(shape, face.Triangles);
        face.FoldedArea = FoldedAreaOf(shape, face, folds);
        if (face.FoldedArea > tolerance * std::sqrt(up + down)) faces.push_back(std::move(face));
    }
    return faces;
}

// ---- Cuts

using Cuts = std::map<std::pair<std::uint32_t, std::uint32_t>, std::vector<std::uint32_t>>;  // vertices on an edge

// Of three points in a line.
bool IsBetween(const Point2D& p, const Point2D& a, const Point2D& b) {
    return (p.x - a.x) * (p.x - b.x) + (p.y - a.y) * (p.y - b.y) < 0.0;
}

// The end of either side that lies there, or a new vertex.
std::uint32_t VertexAt(const GPointDouble& place, const RegionSide& one, const RegionSide& other, double tolerance,
                       MeshShape& shape) {
    const auto distance = [&](std::uint32_t v) { return (shape.Places[v] - place).Length(); };
    const std::uint32_t nearest = std::ranges::min({one.Start, one.End, other.Start, other.End}, {}, distance);
    if (distance(nearest) <= tolerance) return nearest;
    shape.Places.push_back(place);
    return std::uint32_t(shape.Places.size() - 1);
}

void FindCuts(const Face& face, double tolerance, MeshShape& shape, Cuts& cuts) {
    const auto cut = [&](const RegionSide& s, std::uint32_t v) {
        if (v == s.Start || v == s.End) return;
        auto& vertices = cuts[std::minmax(s.Start, s.End)];
        if (std::ranges::find(vertices, v) == vertices.end()) vertices.push_back(v);
    };
    const Outline outline(shape, face);
    for (std::uint32_t i = 0; i < face.Sides.size(); ++i) {
        const RegionSide& one = face.Sides[i];
        const auto& [a, b] = outline.EndsOf(i);
        outline.ForEachNear(i, [&](std::uint32_t j) {
            if (j <= i) return;
            const RegionSide& other = face.Sides[j];
            const auto& [c, d] = outline.EndsOf(j);
            const int sideOfC = Orient(a, b, c), sideOfD = Orient(a, b, d);
            const auto cutInLine = [&] {
                if (IsBetween(c, a, b)) cut(one, other.Start);
                if (IsBetween(d, a, b)) cut(one, other.End);
                if (IsBetween(a, c, d)) cut(other, one.Start);
                if (IsBetween(b, c, d)) cut(other, one.End);
            };
            if (sideOfC == 0 && sideOfD == 0) return cutInLine();
            if (one.Start == other.Start || one.Start == other.End || one.End == other.Start || one.End == other.End)
                return;
            if (sideOfC * sideOfD > 0 || Orient(c, d, a) * Orient(c, d, b) > 0) return;
            const auto distance = [&](const Point2D& p) {
                return std::abs((b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x));
            };
            const double sum = distance(c) + distance(d);
            if (sum == 0.0) return cutInLine();  // they cross by less than rounding
            const GPointDouble& start = shape.Places[other.Start];
            const GVector3 way = distance(c) / sum * (shape.Places[other.End] - start);
            const std::uint32_t v = VertexAt(start + way, one, other, tolerance, shape);
            cut(one, v);
            cut(other, v);
        });
    }
}

// The vertices on each edge stand in the order of the triangle.
void Divide(const Corners& t, std::array<std::vector<std::uint32_t>, 3> cuts, std::vector<Corners>& parts) {
    const auto cut = std::ranges::find_if(cuts, [](const auto& vertices) { return !vertices.empty(); });
    if (cut == cuts.end()) {
        if (t[0] != t[1] && t[1] != t[2] && t[2] != t[0]) parts.push_back(t);
        return;
    }
    const std::size_t k = cut - cuts.begin(), next = (k + 1) % 3, last = (k + 2) % 3;
    const std::uint32_t v = cut->front();
    cut->erase(cut->begin());
    Divide({t[k], v, t[last]}, {{{}, {}, std::move(cuts[last])}}, parts);
    Divide({v, t[next], t[last]}, {{std::move(*cut), std::move(cuts[next]), {}}}, parts);
}

void Apply(Cuts& cuts, MeshShape& shape) {
    for (auto& [edge, vertices] : cuts)
        std::ranges::sort(vertices, {}, [&, &start = shape.Places[edge.first]](std::uint32_t v) {
            return (shape.Places[v] - start).SquareLength();
        });
    std::vector<Corners> parts;
    for (const Corners& t : shape.Corners) {
        std::array<std::vector<std::uint32_t>, 3> own;
        for (std::size_t k = 0; k < 3; ++k) {
            const std::uint32_t a = t[k], b = t[(k + 1) % 3];
            if (const auto found = cuts.find(std::minmax(a, b)); found != cuts.end()) own[k] = found->second;
            if (a > b) std::ranges::reverse(own[k]);
        }
        Divide(t, std::move(own), parts);
    }
    shape.Corners = std::move(parts);
}

// ---- New triangles

// The sides by how often they run around what lies to the left of them.
std::map<int, std::vector<RegionSide>> FindLayers(const MeshShape& shape, const Face& face) {
    const Outline outline(shape, face);
    std::map<int, std::vector<RegionSide>> layers;
    for (std::uint32_t i = 0; i < face.Sides.size(); ++i) layers[outline.CountAroundLeftOf(i)].push_back(face.Sides[i]);
    return layers;
}

// Where borders touch, several corners of the face lie in one point. Each gets a number of its own, so that the rings
// don't cross there. Returns the points by these numbers; none if the sides don't make rings.
std::vector<std::uint32_t> PartCorners(const MeshShape& shape, const CoordinatePlane& plane,
                                       std::vector<RegionSide>& sides) {
    struct Spoke {
        std::uint32_t Hub, Side;
        double Angle;
        bool Leaves, IsDone = false;
    };
    std::vector<Spoke> spokes;
    for (std::uint32_t i = 0; i < sides.size(); ++i) {
        const Point2D a = plane.Project(shape.Places[sides[i].Start]), b = plane.Project(shape.Places[sides[i].End]);
        spokes.push_back({sides[i].Start, i, std::atan2(b.y - a.y, b.x - a.x), true});
        spokes.push_back({sides[i].End, i, std::atan2(a.y - b.y, a.x - b.x), false});
    }
    std::ranges::sort(spokes, {}, [](const Spoke& s) { return std::tuple(s.Hub, s.Angle, s.Side); });
    std::vector<std::uint32_t> points;
    for (auto first = spokes.begin(); first != spokes.end();) {
        const auto last = std::find_if(first, spokes.end(), [&](const Spoke& s) { return s.Hub != first->Hub; });
        // Anticlockwise, the inside lies between a side that leaves and the next one that arrives.
        std::vector<std::uint32_t> left;
        for (const int round : {0, 1})
            for (auto s = first; s != last; ++s) {
                if (s->Leaves && round == 0) left.push_back(s->Side);
                if (s->Leaves || s->IsDone || left.empty()) continue;
                sides[s->Side].End = sides[left.back()].Start = std::uint32_t(points.size());
                points.push_back(s->Hub);
                left.pop_back();
                s->IsDone = true;
            }
        if (!left.empty() || std::any_of(first, last, [](const Spoke& s) { return !s.Leaves && !s.IsDone; })) return {};
        first = last;
    }
    return points;
}

// Nothing where that fails.
std::vector<Corners> Triangulate(const MeshShape& shape, const Face& face, double tolerance) {
    std::vector<Corners> triangles;
    for (auto& [around, sides] : FindLayers(shape, face)) {
        const GVector3 normal = around > 0 ? face.Normal : -face.Normal;
        std::vector<RegionSide> rings = sides;
        const std::vector<std::uint32_t> points = PartCorners(shape, CoordinatePlane(normal), rings);
        if (points.empty()) return {};
        std::vector<GPointDouble> places;
        for (const std::uint32_t v : points) places.push_back(shape.Places[v]);
        const auto region = Data::Surface::Details::TriangulateRegion(std::move(rings), places, normal, tolerance);
        if (region.IsFolded) return {};
        for (const auto& t : region.Triangles) {
            const Corners own{points[t.Corners[0]], points[t.Corners[1]], points[t.Corners[2]]};
            if (own[0] != own[1] && own[1] != own[2] && own[2] != own[0]) triangles.push_back(own);
        }
    }
    return triangles;
}

}  // namespace

Mesh WithUnfoldedFaces(const Mesh& mesh, double tolerance, Folds folds, const Thermometer* onlyForStop) {
    MeshShape shape(mesh.Convert());
    std::vector<Face> faces;
    constexpr double LeastFolded = 1e-2;  // of the area: less is no way to fill a face, but an accident
    constexpr int MostRounds = 4;         // a cut may move a border by the tolerance, onto another one
    for (int round = 0;; ++round) {
        faces = FindFoldedFaces(shape, tolerance, folds, onlyForStop);
        double area = 0.0;
        for (const Face& face : faces) area += face.FoldedArea;
        if (area <= LeastFolded * mesh.ComputeSurface()) return mesh;
        Cuts cuts;
        for (const Face& face : faces) {
            ThrowIfStopped(onlyForStop);
            FindCuts(face, tolerance, shape, cuts);
        }
        if (cuts.empty() || round == MostRounds) break;
        Apply(cuts, shape);
    }
    std::vector<bool> isGone(shape.Corners.size());
    std::vector<unsigned> corners;
    for (const Face& face : faces) {
        ThrowIfStopped(onlyForStop);
        const std::vector<Corners> triangles = Triangulate(shape, face, tolerance);
        for (const Corners& t : triangles) corners.insert(corners.end(), t.begin(), t.end());
        if (!triangles.empty())
            for (const std::uint32_t t : face.Triangles) isGone[t] = true;
    }
    if (corners.empty()) return mesh;
    for (std::uint32_t t = 0; t < isGone.size(); ++t)
        if (!isGone[t]) corners.insert(corners.end(), shape.Corners[t].begin(), shape.Corners[t].end());
    auto [unfolded, code] = Reconstruction::CreateMesh::Compute({shape.Places, corners});
    if (code != Reconstruction::CreateMesh::ExitCode::Success) return mesh;
    unfolded.Convert().UpdateTriUsing(GPolyhedron::DeleteUnused);
    if (Data::Surface::HasCarriedData(mesh.Convert())) Data::Surface::CarryOver(mesh.Convert(), unfolded.Convert());
    return unfolded;
}

}  // namespace kyl::Algo::MeshHealing::Details

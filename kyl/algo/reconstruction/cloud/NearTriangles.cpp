/*
 * Keeps a growing set of triangles in a tree of runs and decides whether a candidate has room
 * among them. Triangles lie in numbered places; eight neighbouring places make a run on the lowest
 * level, eight runs make one on the next. Reserve hands out places, Put fills one and widens the
 * extents above it, and RaiseLevels must follow, since the search looks at no more than eight runs
 * at the top. Admits wraps the candidate in a Probe and descends, skipping whatever a cheap test
 * parts; the rest goes to Relate and CheckTriangleInsertion. A cheap test may miss a gap but must
 * not invent one, because nothing below a skipped run is seen.
 */
#include "kyl/algo/reconstruction/cloud/NearTriangles_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <span>
#include <utility>

#include "kyl/data/surface/repair/PartedTriangles_internal.h"
#include "kyl/data/surface/SubMesh.h"

namespace kyl::Algo::Reconstruction::Details {

using namespace Data::Primitive;

namespace {

// Entry i of a level covers entries i * 8 to i * 8 + 7 of the level below, so parents and children
// are found by arithmetic alone and no links are stored.
constexpr std::size_t RunLength = 8;
constexpr double Clear = 10.0;  // in accuracies: triangles this far apart don't touch, whatever rounding does

// Stored triangles and the candidate both get this margin, so their boxes still intersect when the
// triangles are up to four accuracies apart along an axis.
GBBox BoxOf(const Triangle& t, double accuracy) {
    const double margin = 2.0 * accuracy;  // within which triangles touch
    const GVector3 corner(margin, margin, margin);
    GBBox box;
    for (const MeshVertex* const v : t.Vertex) box.Update(v->Position);
    return {box.GetLowerPt() - corner, box.GetUpperPt() + corner};
}

// Whether one of the triangle's edges has the other triangle on its outer side, where it may touch.
bool HasBesideAnEdge(const Triangle& t, const Triangle& other, double accuracy) {
    const GVector3 normal = t.GetNormal(0);
    for (int k = 0; k < 3; ++k) {
        // For the edge from (0, 0) to (1, 0) of a triangle above it, with the normal towards the
        // viewer, this gives (0, -1), away from the triangle. Unit length makes the products below
        // distances that can be compared with the accuracy.
        const GVector3 outwards = Cross(t.Corner(NextCorner(k)) - t.Corner(k), normal).Normalized();
        // The bound is slightly negative so that a triangle that shares the edge, or touches it
        // within the accuracy, still counts as beside it.
        if (std::ranges::all_of(other.Vertex, [&](const MeshVertex* v) {
                return Dot(v->Position - t.Corner(k), outwards) > -accuracy;
            }))
            return true;
    }
    return false;
}

// The least and the greatest height of a triangle over the plane of another one.
std::pair<double, double> HeightsOver(const Triangle& ground, const Triangle& t) {
    const GVector3 normal = ground.GetNormal(1);
    const auto height = [&](const MeshVertex* v) { return Dot(v->Position - ground.Corner(0), normal); };
    return std::minmax({height(t.Vertex[0]), height(t.Vertex[1]), height(t.Vertex[2])});
}

// Close is the answer in doubt: it only costs the full check, whereas Apart keeps a triangle out
// of it.
enum class Relation {
    Apart,        // but for common corners
    Overlapping,  // in one plane
    Close,        // they may cross
};

Relation Relate(const Triangle& a, const Triangle& b, double accuracy) {
    const double clear = Clear * accuracy;
    if (Data::Surface::Details::AreParted(a, b, clear) || Data::Surface::Details::ArePartedAtCommonCorners(a, b, clear))
        return Relation::Apart;
    // Exactly two: a triangle with all three corners in common must still reach the overlap test.
    const bool haveCommonEdge =
        std::ranges::count_if(a.Vertex, [&b](const MeshVertex* v) { return b.FindVertexIndex(v) >= 0; }) == 2;
    bool areInOnePlane = false;
    for (const auto& [lowest, highest] : {HeightsOver(a, b), HeightsOver(b, a)}) {
        if (lowest > clear || highest < -clear) return Relation::Apart;
        // Two heights are near zero here, so the spread is the third corner's distance from the
        // plane. With an accuracy of 0.01, a corner 0.3 off exceeds the limit of 0.1, and the
        // triangles share no more than their edge.
        if (haveCommonEdge && highest - lowest > clear) return Relation::Apart;  // where their planes meet
        // One direction suffices: a long triangle may rise well off the plane of a small one,
        // although the small one lies within the accuracy of the long one's plane.
        areInOnePlane |= lowest > -accuracy && highest < accuracy;
    }
    return areInOnePlane && !HasBesideAnEdge(a, b, accuracy) && !HasBesideAnEdge(b, a, accuracy) ? Relation::Overlapping
                                                                                                 : Relation::Close;
}

struct Middle {
    GPointDouble Place;
    std::size_t Of;  // the index of its triangle
};

// So that the runs of each level, which begin at multiples of their length, have small extents.
void SortIntoRuns(std::span<Middle> middles, std::size_t first) {
    // Becomes the greatest power of eight below the number of middles: 8 for 9 to 64 of them, 64
    // for 65 to 512. Up to eight stay as they are.
    std::size_t length = 1;
    while (length * RunLength < middles.size()) length *= RunLength;
    if (length == 1) return;
    GBBox box;
    for (const Middle& middle : middles) box.Update(middle.Place);
    const GVector3 size = box.GetDiagonal();
    const std::size_t axis = size.x >= std::max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;
    // The cut must fall on a multiple of length counted from place 0, not from first, because Put
    // divides absolute places. With first = 5 and 20 middles, (5 + 14) / 8 * 8 - 5 = 11, so the
    // second half begins at place 16. As length is less than the number of middles, neither half
    // is empty and the recursion ends.
    const std::size_t half = (first + (middles.size() + length) / 2) / length * length - first;
    // This only divides the middles at the cut; the order within each half is left to the
    // recursion.
    std::ranges::nth_element(middles, middles.begin() + std::ptrdiff_t(half), {},
                             [axis](const Middle& middle) { return middle.Place[axis]; });
    SortIntoRuns(middles.first(half), first);
    SortIntoRuns(middles.subspan(half), first + half);
}

}  // namespace

// Ears are often long and slanted, and their boxes mostly empty. So the planes around them count, too.
struct NearTriangles::Probe {
    // Outwards isn't normalised, so heights are multiples of its length and Margin is scaled to
    // match. If it is zero, no height exceeds the margin and the plane parts nothing.
    struct Plane {
        GPointDouble Point;
        GVector3 Outwards;
        const MeshVertex *Start = nullptr, *End = nullptr;  // of the edge on it, where others may touch the candidate
        double Margin = 0.0;                                // times the length of Outwards

        double HeightOf(const GPointDouble& p) const { return Dot(p - Point, Outwards); }
    };
    // Where the candidate lies along a direction that is upright on one of its edges and on an axis.
    struct Span {
        GVector3 Direction;
        double Low, High;
    };
    // Only a reference, so the candidate must outlive the probe.
    const Triangle& Candidate;
    double Margin;  // that parts clearly
    GVector3 LongestEdge;
    GBBox Box;
    std::array<Plane, 5> Planes;
    std::array<Span, 9> Spans;

    Probe(const Triangle& t, double accuracy) : Candidate(t), Margin(Clear * accuracy), Box(BoxOf(t, accuracy)) {
        const GVector3 normal = t.GetNormal(0);
        for (int i = 0; i < 3; ++i) {
            const int next = NextCorner(i);
            const GVector3 edge = t.Corner(next) - t.Corner(i);
            if (edge.SquareLength() > LongestEdge.SquareLength()) LongestEdge = edge;
            Planes[std::size_t(i)] = {t.Corner(i), Cross(t.Corner(next) - t.Corner(i), normal), t.Vertex[i],
                                      t.Vertex[next]};
        }
        // The two sides of the candidate's own plane. They have no Start or End, so a triangle
        // that shares a corner with the candidate can't be parted by them.
        Planes[3] = {t.Corner(0), normal};
        Planes[4] = {t.Corner(0), -normal};
        for (Plane& plane : Planes) plane.Margin = Margin * plane.Outwards.Length();
        for (std::size_t i = 0; i < Spans.size(); ++i) {
            // Each edge is paired with each axis: i = 5 means edge 1 and the z axis. An edge
            // parallel to its axis gives a zero direction, whose span is 0 to 0 and rules out no
            // box.
            const int k = int(i / 3);
            const GVector3 axes[] = {GVector3::XDir, GVector3::YDir, GVector3::ZDir};
            const GVector3 direction = Cross(t.Corner(NextCorner(k)) - t.Corner(k), axes[i % 3]);
            const auto [low, high] = std::minmax(
                {0.0, Dot(t.Corner(1) - t.Corner(0), direction), Dot(t.Corner(2) - t.Corner(0), direction)});
            Spans[i] = {direction, low, high};
        }
    }
    // Exact but for rounding, which the margin of the box makes up for. Many lie flat beside an ear that only touches
    // their plane.
    bool Meets(const GBBox& box) const {
        if (!Box.Intersects(box, false)) return false;
        // Relative to corner 0, as the spans are, which is why 0.0 stands for that corner in them.
        const GVector3 centre = box.GetCenter() - Candidate.Corner(0), half = box.GetHalfExtents();
        return std::ranges::none_of(Spans, [&](const Span& span) {
            const GVector3& n = span.Direction;
            const double middle = Dot(centre, n);
            // The farthest that a corner of the box gets from its centre along the direction.
            const double reach = std::abs(n.x) * half.x + std::abs(n.y) * half.y + std::abs(n.z) * half.z;
            return middle - reach > span.High || middle + reach < span.Low;
        });
    }
    // Whether all lies clearly beyond one of the planes, but for corners on it that are the candidate's own.
    bool IsBeside(const Extent& extent) const {
        return std::ranges::any_of(Planes, [&](const Plane& plane) {
            const GVector3& n = plane.Outwards;
            // The null check matters: a part of several vertices has no Only and the face planes
            // have no Start, and without it the two nulls would match and the part would be
            // ignored.
            const auto isOwn = [&](const MeshVertex* v) { return v && (v == plane.Start || v == plane.End); };
            const auto isBeyond = [&](const Extent::Part& part) {
                const GVector3 half = part.Box.GetHalfExtents();
                const double reach = std::abs(n.x) * half.x + std::abs(n.y) * half.y + std::abs(n.z) * half.z;
                // Unused parts have invalid boxes and mustn't hinder the parting.
                return !part.Box.IsValid() || isOwn(part.Only) ||
                       plane.HeightOf(part.Box.GetCenter()) - reach > plane.Margin;
            };
            if (!std::ranges::all_of(extent.Others, isBeyond)) return false;
            return std::ranges::all_of(extent.Common, [&](const MeshVertex* v) {
                return !v || isOwn(v) || plane.HeightOf(v->Position) > plane.Margin;
            });
        });
    }
    // The same for a single triangle.
    bool IsBeside(const Triangle& t) const {
        return std::ranges::any_of(Planes, [&](const Plane& plane) {
            return std::ranges::all_of(t.Vertex, [&](const MeshVertex* v) {
                return v == plane.Start || v == plane.End || plane.HeightOf(v->Position) > plane.Margin;
            });
        });
    }
    bool PassesOver(const Triangle& t) const {
        const GVector3 first = t.Corner(1) - t.Corner(0), second = t.Corner(2) - t.Corner(0);
        // Upright on both long edges, so it measures the gap between crossing slivers. If the
        // edges are parallel it is zero, both extents are 0 to 0, and nothing is parted.
        const GVector3 across = Cross(LongestEdge, second.SquareLength() > first.SquareLength() ? second : first);
        const GPointDouble& origin = Candidate.Corner(0);
        const auto extentOf = [&](const Triangle& each) {
            return std::minmax({Dot(each.Corner(0) - origin, across), Dot(each.Corner(1) - origin, across),
                                Dot(each.Corner(2) - origin, across)});
        };
        const auto [low, high] = extentOf(Candidate);
        const auto [lowest, highest] = extentOf(t);
        const double margin = Margin * across.Length();
        return lowest > high + margin || highest < low - margin;
    }
    // Slivers that cross as seen from one side, one clearly over the other: only a plane along both parts these.
    bool PassesOver(const Extent& extent) const {
        const GPointDouble& origin = Candidate.Corner(0);
        // A rough direction will do: a gap found along any direction is real, and a poor choice
        // merely finds fewer.
        const GVector3 across = Cross(LongestEdge, extent.GetLongDirection());
        const auto [low, high] =
            std::minmax({0.0, Dot(Candidate.Corner(1) - origin, across), Dot(Candidate.Corner(2) - origin, across)});
        // Inverted bounds, so that the first part added sets both.
        double lowest = std::numeric_limits<double>::infinity(), highest = -lowest;
        const auto add = [&](const GPointDouble& middle, double reach) {
            const double height = Dot(middle - origin, across);
            lowest = std::min(lowest, height - reach), highest = std::max(highest, height + reach);
        };
        for (const MeshVertex* const v : extent.Common)
            if (v) add(v->Position, 0.0);
        for (const Extent::Part& part : extent.Others) {
            if (!part.Box.IsValid()) continue;
            const GVector3 half = part.Box.GetHalfExtents();
            add(part.Box.GetCenter(),
                std::abs(across.x) * half.x + std::abs(across.y) * half.y + std::abs(across.z) * half.z);
        }
        const double margin = Margin * across.Length();
        return lowest > high + margin || highest < low - margin;
    }
};

// From its first part to the one farthest from there.
GVector3 NearTriangles::Extent::GetLongDirection() const {
    std::optional<GPointDouble> first;
    GVector3 longest;
    const auto add = [&](const GPointDouble& p) {
        // Distances are measured from this point only, which takes one pass instead of comparing
        // all pairs.
        if (!first) first = p;
        if ((p - *first).SquareLength() > longest.SquareLength()) longest = p - *first;
    };
    for (const MeshVertex* const v : Common)
        if (v) add(v->Position);
    for (const Part& part : Others)
        if (part.Box.IsValid()) add(part.Box.GetCenter());
    return longest;
}

void NearTriangles::Extent::Add(const Extent& other) {
    if (!other.Box.IsValid()) return;
    if (!Box.IsValid()) {
        *this = other;
        return;
    }
    const auto isAmong = [](const auto& vertices, const MeshVertex* v) {
        return std::ranges::find(vertices, v) != vertices.end();
    };
    // A vertex stays in Common only while both sides have it. Joining {A, B, C} with {A, B, D}
    // keeps A and B, while C and D become parts. This matters to IsBeside, which excuses single
    // vertices on the candidate's edge but not boxes.
    for (const MeshVertex*& v : Common) {
        if (!v || isAmong(other.Common, v)) continue;
        AddPart({{v->Position, v->Position}, v});
        v = nullptr;
    }
    for (const MeshVertex* const v : other.Common)
        if (v && !isAmong(Common, v)) AddPart({{v->Position, v->Position}, v});
    for (const Part& part : other.Others) AddPart(part);
    Box.Update(other.Box);
}

// Of the parts there would be, the two unite that make the smallest one.
void NearTriangles::Extent::AddPart(const Part& part) {
    if (!part.Box.IsValid()) return;
    for (Part& own : Others) {
        // A vertex that already has its own part needs no second one, which would use up a slot or
        // enlarge a box.
        if (part.Only && own.Only == part.Only) return;
        if (own.Box.IsValid()) continue;
        own = part;
        return;
    }
    auto& [first, second] = Others;
    const auto sizeOf = [](const Part& a, const Part& b) { return (a.Box + b.Box).GetDiagonal().SquareLength(); };
    const double withFirst = sizeOf(first, part), withSecond = sizeOf(second, part);
    // With parts at x = 0 and 1 and a new one at 10, the squares are 1, 100 and 81, so the old two
    // unite and the new one stays separate. At 1.5 the smallest is 0.25, and it joins the second.
    // A united part no longer stands for a single vertex.
    if (sizeOf(first, second) < std::min(withFirst, withSecond)) {
        first = {first.Box + second.Box};
        second = part;
    } else {
        Part& nearest = withFirst < withSecond ? first : second;
        nearest = {nearest.Box + part.Box};
    }
}

NearTriangles::NearTriangles(const std::vector<Triangle*>& triangles, Covering covering, double accuracy)
    : m_Covering(covering), m_Accuracy(accuracy) {
    const std::vector<std::size_t> places = Reserve(triangles);
    for (std::size_t i = 0; i < places.size(); ++i) Put(triangles[i], places[i]);
    RaiseLevels();
}

std::size_t NearTriangles::Reserve(std::size_t count) {
    // New places hold no triangle until Put fills them, and the search passes over them. The
    // levels don't grow here but in Put.
    const std::size_t first = m_Triangles.size();
    m_Triangles.resize(first + count);
    m_Boxes.resize(first + count);
    return first;
}

std::vector<std::size_t> NearTriangles::Reserve(const std::vector<Triangle*>& triangles) {
    const std::size_t first = Reserve(triangles.size());
    std::vector<Middle> middles;
    for (const Triangle* const t : triangles)
        middles.push_back({(t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0, middles.size()});
    SortIntoRuns(middles, first);
    std::vector<std::size_t> places(triangles.size());
    // The middles were reordered, so this turns the order round: places[k] is where triangles[k]
    // belongs.
    for (std::size_t i = 0; i < middles.size(); ++i) places[middles[i].Of] = first + i;
    return places;
}

void NearTriangles::Add(Triangle* t) { Add(t, Reserve(1)); }

void NearTriangles::Add(Triangle* t, std::size_t place) {
    // A place already taken isn't overwritten; the triangle goes to a new one at the end.
    Put(t, m_Triangles[place] ? Reserve(1) : place);
    RaiseLevels();
}

void NearTriangles::Put(Triangle* t, std::size_t place) {
    const Extent extent(*t, BoxOf(*t, m_Accuracy));
    m_Triangles[place] = t;
    m_Boxes[place] = extent.Box;
    for (std::vector<Extent>& level : m_Levels) {
        // Place 137 belongs to run 17 on the lowest level, run 2 on the next and run 0 above that.
        // Extents only grow, so each level can be updated on its own.
        place /= RunLength;
        level.resize(std::max(level.size(), place + 1));
        level[place].Add(extent);
    }
}

void NearTriangles::RaiseLevels() {
    // There must be a level already, even if it is empty. A ninth run at the top adds a level of
    // two, and the loop repeats until eight or fewer remain.
    while (m_Levels.back().size() > RunLength) {
        std::vector<Extent> top;
        for (std::size_t i = 0; i < m_Levels.back().size(); ++i) {
            if (i % RunLength == 0) top.emplace_back();
            top.back().Add(m_Levels.back()[i]);
        }
        m_Levels.push_back(std::move(top));
    }
}

bool NearTriangles::HasRoomAmong(const Probe& probe, std::size_t first) const {
    std::vector<Triangle*> close;
    for (std::size_t i = first; i < std::min(first + RunLength, m_Triangles.size()); ++i) {
        if (!m_Triangles[i] || !probe.Meets(m_Boxes[i])) continue;
        // Cheapest tests first; Relate sees only what they can't part.
        if (probe.IsBeside(*m_Triangles[i]) || probe.PassesOver(*m_Triangles[i])) continue;
        const Relation relation = Relate(probe.Candidate, *m_Triangles[i], m_Accuracy);
        if (relation == Relation::Overlapping && m_Covering == Covering::Refused) return false;
        // Overlapping triangles get here too if covering is allowed, and are then left to the
        // insertion check.
        if (relation != Relation::Apart) close.push_back(m_Triangles[i]);
    }
    return close.empty() || Data::Surface::CheckTriangleInsertion(close, probe.Candidate, m_Accuracy);
}

bool NearTriangles::HasRoom(const Probe& probe, std::size_t level, std::size_t first) const {
    const std::vector<Extent>& runs = m_Levels[level];
    for (std::size_t i = first; i < std::min(first + RunLength, runs.size()); ++i) {
        if (!runs[i].Box.IsValid() || !probe.Meets(runs[i].Box) || probe.IsBeside(runs[i]) || probe.PassesOver(runs[i]))
            continue;
        // The first run without room settles the answer. Below level 0 come the triangles
        // themselves.
        if (!(level > 0 ? HasRoom(probe, level - 1, i * RunLength) : HasRoomAmong(probe, i * RunLength))) return false;
    }
    return true;
}

bool NearTriangles::Admits(const Triangle& candidate) const {
    // Starts with the whole top level. If nothing is stored there are no runs, and the candidate
    // is admitted.
    return HasRoom(Probe(candidate, m_Accuracy), m_Levels.size() - 1, 0);
}

}  // namespace kyl::Algo::Reconstruction::Details

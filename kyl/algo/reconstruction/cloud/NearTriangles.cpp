#include "kyl/algo/reconstruction/cloud/NearTriangles_internal.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "kyl/data/surface/repair/PartedTriangles_internal.h"
#include "kyl/data/surface/SubMesh.h"

namespace kyl::Algo::Reconstruction::Details {

using namespace Data::Primitive;

namespace {

constexpr std::size_t RunLength = 8;
constexpr double Clear = 10.0;  // in accuracies: triangles this far apart don't touch, whatever rounding does

GBBox BoxOf(const Triangle& t) {
    const double margin = 2.0 * Math::Utility::s_AbsoluteAccuracy;  // within which triangles touch
    const GVector3 corner(margin, margin, margin);
    GBBox box;
    for (const MeshVertex* const v : t.Vertex) box.Update(v->Position);
    return {box.GetLowerPt() - corner, box.GetUpperPt() + corner};
}

// Whether one of the triangle's edges has the other triangle on its outer side, where it may touch.
bool HasBesideAnEdge(const Triangle& t, const Triangle& other) {
    const GVector3 normal = t.GetNormal(0);
    for (int k = 0; k < 3; ++k) {
        const GVector3 outwards = Cross(t.Corner(NextCorner(k)) - t.Corner(k), normal).Normalized();
        if (std::ranges::all_of(other.Vertex, [&](const MeshVertex* v) {
                return Dot(v->Position - t.Corner(k), outwards) > -Math::Utility::s_AbsoluteAccuracy;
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

enum class Relation {
    Apart,        // but for common corners
    Overlapping,  // in one plane
    Close,        // they may cross
};

Relation Relate(const Triangle& a, const Triangle& b) {
    const double accuracy = Math::Utility::s_AbsoluteAccuracy, clear = Clear * accuracy;
    if (Data::Surface::Details::AreParted(a, b, clear)) return Relation::Apart;
    bool areInOnePlane = false;
    for (const auto& [lowest, highest] : {HeightsOver(a, b), HeightsOver(b, a)}) {
        if (lowest > clear || highest < -clear) return Relation::Apart;
        areInOnePlane |= lowest > -accuracy && highest < accuracy;
    }
    return areInOnePlane && !HasBesideAnEdge(a, b) && !HasBesideAnEdge(b, a) ? Relation::Overlapping : Relation::Close;
}

}  // namespace

// Ears are often long and slanted, and their boxes mostly empty. So the planes around them count, too.
struct NearTriangles::Probe {
    struct Plane {
        GPointDouble Point;
        GVector3 Outwards;
        double Margin = Clear * Math::Utility::s_AbsoluteAccuracy * Outwards.Length();
    };
    const Triangle& Candidate;
    GBBox Box;
    std::array<Plane, 5> Planes;

    explicit Probe(const Triangle& t) : Candidate(t), Box(BoxOf(t)) {
        const GVector3 normal = t.GetNormal(0);
        for (int i = 0; i < 3; ++i)
            Planes[std::size_t(i)] = {t.Corner(i), Cross(t.Corner(NextCorner(i)) - t.Corner(i), normal)};
        Planes[3] = {t.Corner(0), normal};
        Planes[4] = {t.Corner(0), -normal};
    }
    bool MayMeet(const GBBox& box) const {
        if (!Box.Intersects(box, false)) return false;
        const GPointDouble centre = box.GetCenter();
        const GVector3 half = box.GetHalfExtents();
        return std::ranges::none_of(Planes, [&](const Plane& plane) {
            const GVector3& n = plane.Outwards;
            return Dot(centre - plane.Point, n) >
                   std::abs(n.x) * half.x + std::abs(n.y) * half.y + std::abs(n.z) * half.z;
        });
    }
    // Most that are near lie clearly beyond one of the planes.
    bool IsBeyondPlane(const Triangle& t) const {
        return std::ranges::any_of(Planes, [&](const Plane& plane) {
            return std::ranges::all_of(t.Vertex, [&](const MeshVertex* v) {
                return Dot(v->Position - plane.Point, plane.Outwards) > plane.Margin;
            });
        });
    }
};

NearTriangles::NearTriangles(const std::vector<Triangle*>& triangles, Covering covering) : m_Covering(covering) {
    for (Triangle* const t : triangles) Add(t);
}

void NearTriangles::Add(Triangle* t) {
    const GBBox box = BoxOf(*t);
    std::size_t place = m_Triangles.size();
    m_Triangles.push_back(t);
    for (std::vector<GBBox>& level : m_Levels) {
        if (place == level.size()) level.emplace_back();
        level[place].Update(box);
        place /= RunLength;
    }
    if (m_Levels.back().size() <= RunLength) return;
    std::vector<GBBox> top(2);
    for (std::size_t i = 0; i <= RunLength; ++i) top[i / RunLength].Update(m_Levels.back()[i]);
    m_Levels.push_back(std::move(top));
}

bool NearTriangles::HasRoom(const Probe& probe, std::size_t level, std::size_t first) const {
    const std::vector<GBBox>& boxes = m_Levels[level];
    std::vector<Triangle*> close;
    for (std::size_t i = first; i < std::min(first + RunLength, boxes.size()); ++i) {
        if (!probe.MayMeet(boxes[i])) continue;
        if (level > 0) {
            if (!HasRoom(probe, level - 1, i * RunLength)) return false;
            continue;
        }
        if (probe.IsBeyondPlane(*m_Triangles[i])) continue;
        const Relation relation = Relate(probe.Candidate, *m_Triangles[i]);
        if (relation == Relation::Overlapping && m_Covering == Covering::Refused) return false;
        if (relation != Relation::Apart) close.push_back(m_Triangles[i]);
    }
    return close.empty() || Data::Surface::CheckTriangleInsertion(close, probe.Candidate);
}

bool NearTriangles::Admits(const Triangle& candidate) const {
    return HasRoom(Probe(candidate), m_Levels.size() - 1, 0);
}

}  // namespace kyl::Algo::Reconstruction::Details

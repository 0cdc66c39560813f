#include "kyl/algo/reconstruction/cloud/NearTriangles_internal.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "kyl/data/surface/SubMesh.h"

namespace kyl::Algo::Reconstruction::Details {

using namespace Data::Primitive;

namespace {

constexpr std::size_t RunLength = 8;

GBBox BoxOf(const Triangle& t) {
    const double margin = 2.0 * Math::Utility::s_AbsoluteAccuracy;  // within which triangles touch
    const GVector3 corner(margin, margin, margin);
    GBBox box;
    for (const MeshVertex* const v : t.Vertex) box.Update(v->Position);
    return {box.GetLowerPt() - corner, box.GetUpperPt() + corner};
}

}  // namespace

// Ears are often long and slanted, and their boxes mostly empty. So the planes around them count, too.
struct NearTriangles::Probe {
    struct Plane {
        GPointDouble Point;
        GVector3 Outwards;
    };
    GBBox Box;
    std::array<Plane, 5> Planes;

    explicit Probe(const Triangle& t) : Box(BoxOf(t)) {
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
};

NearTriangles::NearTriangles(const std::vector<Triangle*>& triangles) {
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

void NearTriangles::Gather(const Probe& probe, std::size_t level, std::size_t first,
                           std::vector<Triangle*>& found) const {
    const std::vector<GBBox>& boxes = m_Levels[level];
    for (std::size_t i = first; i < std::min(first + RunLength, boxes.size()); ++i) {
        if (!probe.MayMeet(boxes[i])) continue;
        if (level == 0) {
            found.push_back(m_Triangles[i]);
        } else {
            Gather(probe, level - 1, i * RunLength, found);
        }
    }
}

bool NearTriangles::Admits(const Triangle& candidate) const {
    std::vector<Triangle*> found;
    Gather(Probe(candidate), m_Levels.size() - 1, 0, found);
    return Data::Surface::CheckTriangleInsertion(found, candidate);
}

}  // namespace kyl::Algo::Reconstruction::Details

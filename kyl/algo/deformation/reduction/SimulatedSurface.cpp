// Most of a reduction's time is spent here. Four dot products give a point's height over a triangle and how far it lies
// beside it, and so a lower bound of its distance. Mostly the point lies over the triangle with the least bound: that
// one is then the nearest, and no edge has been measured.
#include "kyl/algo/deformation/reduction/SimulatedSurface.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/data/extradata/ReduceExtraData.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"

namespace kyl::Algo::Deformation {

namespace {

constexpr double SmallestSquareSine = 1e-20;  // below it the direction of a cross product is mostly rounding
// Next to a border that is kept, flat meshes end in fans of thousands of triangles, with most points of the mesh.
constexpr std::size_t ManyTriangles = 32;

}  // namespace

SimulatedTriangle::SimulatedTriangle(const Data::Primitive::Triangle& source, const Corners& corners)
    : Vertex(corners), SourceData(ReduceDataOf(&source)), m_Origin(Corner(0)) {
    const GVector3 edges[] = {Corner(1) - Corner(0), Corner(2) - Corner(1), Corner(0) - Corner(2)};
    const GVector3 normal = Cross(edges[0], edges[1]);
    if (normal.SquareLength() > SmallestSquareSine * edges[0].SquareLength() * edges[1].SquareLength()) {
        m_Normal = normal.Normalized();
        for (int k = 0; k < 3; ++k) m_Outward[k] = Cross(edges[k], m_Normal).Normalized();
    }
    m_Reach = Dot(m_Outward[1], edges[0]);
}

const SimulatedTriangle::GPointDouble& SimulatedTriangle::Corner(int i) const {
    return Vertex[std::size_t(i)]->Position;
}

inline double SimulatedTriangle::Beside(const GVector3& fromOrigin) const {
    return std::max(std::max(Dot(m_Outward[0], fromOrigin), Dot(m_Outward[2], fromOrigin)),
                    Dot(m_Outward[1], fromOrigin) - m_Reach);
}

inline double SimulatedTriangle::LowerBound(const GPointDouble& p) const {
    const GVector3 q = p - m_Origin;
    const double height = Dot(m_Normal, q), side = Beside(q);
    const double outside = 0.5 * (side + std::abs(side));  // or 0, without a branch
    return height * height + outside * outside;
}

double SimulatedTriangle::SquareDistance(const GPointDouble& p) const {
    const GVector3 q = p - m_Origin;
    if (Beside(q) < 0.0) return Dot(m_Normal, q) * Dot(m_Normal, q);
    const auto toEdge = [&](const GPointDouble& a, const GPointDouble& b) {  // however short it is
        return (p - a - Data::Surface::ShareAt(a, b, p) * (b - a)).SquareLength();
    };
    return std::min({toEdge(Corner(0), Corner(1)), toEdge(Corner(1), Corner(2)), toEdge(Corner(2), Corner(0))});
}

const SimulatedTriangle* SimulatedSurface::FindNearest(const GPointDouble& p, double squareLimit) const {
    if (!m_Sectors.empty()) {
        const auto after = std::ranges::upper_bound(m_Sectors, BearingOf(p), {}, [](const auto& s) { return s.first; });
        const SimulatedTriangle& under = Triangles[(after == m_Sectors.begin() ? m_Sectors.back() : after[-1]).second];
        if (under.SquareDistance(p) <= squareLimit) return &under;
    }

    const SimulatedTriangle* nearest = nullptr;
    double least = std::numeric_limits<double>::infinity();
    for (const SimulatedTriangle& t : Triangles) {
        const double bound = t.LowerBound(p);
        nearest = bound < least ? &t : nearest;
        least = std::min(least, bound);
    }
    if (!nearest || least > squareLimit) return nullptr;
    if (nearest->Beside(p - nearest->m_Origin) < 0.0) return nearest;

    least = nearest->SquareDistance(p);
    for (const SimulatedTriangle& t : Triangles) {
        if (&t == nearest || t.LowerBound(p) >= least) continue;
        const double square = t.SquareDistance(p);
        if (square >= least) continue;
        least = square;
        nearest = &t;
    }
    return least <= squareLimit ? nearest : nullptr;
}

void SimulatedSurface::SortIntoSectors() {
    if (Triangles.size() <= ManyTriangles) return;
    GVector3 up;
    for (const SimulatedTriangle& t : Triangles) up += t.m_Normal;
    m_East = GVector3::FindOrthogonal(up);
    m_North = Cross(up.Normalized(), m_East);
    for (std::uint32_t i = 0; i < Triangles.size(); ++i) m_Sectors.emplace_back(BearingOf(Triangles[i].Corner(1)), i);
    std::ranges::sort(m_Sectors);
}

// Rises with the angle around the common corner, from -2 to 2.
double SimulatedSurface::BearingOf(const GPointDouble& p) const {
    const GVector3 q = p - Triangles.front().m_Origin;
    const double x = Dot(q, m_East), y = Dot(q, m_North), size = std::abs(x) + std::abs(y);
    return size > 0.0 ? std::copysign(1.0 - x / size, y) : 0.0;
}

}  // namespace kyl::Algo::Deformation

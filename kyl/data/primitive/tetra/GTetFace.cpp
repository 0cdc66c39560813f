#include "kyl/data/primitive/tetra/GTetFace.h"

#include <cmath>
#include <utility>

#include "kyl/math/geometry/Circles.h"

namespace kyl::Data::Primitive {

bool operator>(const GTetFace& a, const GTetFace& b) {
    if (!a.Tetrah || !b.Tetrah) return a.Tetrah != nullptr;
    return a.Tetrah->TableIndex != b.Tetrah->TableIndex ? a.Tetrah->TableIndex > b.Tetrah->TableIndex : a.Face > b.Face;
}

int GTetFace::Compare1(const GTetFace* a, const GTetFace* b) {
    constexpr double good = double(0.9f);  // of two good faces, the larger one comes first
    const auto largerFirst = [](double x, double y) { return x > y ? -1 : x < y ? 1 : 0; };
    if (a->Value > good && b->Value > good) return largerFirst(a->GetSquareNorm(), b->GetSquareNorm());
    return largerFirst(a->Value, b->Value);
}
int GTetFace::Compare1(const void* a, const void* b) {
    return Compare1(*static_cast<const GTetFace* const*>(a), *static_cast<const GTetFace* const*>(b));
}

void GTetFace::SetCenterVertex(const TetraVertex* v) {
    Edge = v == Tetrah->GetVertex2(Face, 1) ? 1 : v == Tetrah->GetVertex2(Face, 2) ? 2 : 0;
}

GVector3 GTetFace::GetNormal() const {
    return m_Normal.equals(GVector3::NullVector) ? Tetrah->GetNormal(Face) : m_Normal;
}
GVector3 GTetFace::GetNormal() { return m_Normal = std::as_const(*this).GetNormal(); }
double GTetFace::GetSquareNorm() const { return m_SquareNorm < 0.0 ? GetNormal().SquareLength() : m_SquareNorm; }
double GTetFace::GetSquareNorm() {
    if (m_SquareNorm < 0.0) m_SquareNorm = GetNormal().SquareLength();
    return m_SquareNorm;
}

double GTetFace::FaceExcribedCircleRadius() const {
    return std::sqrt(
        Math::Extraction::Circle3Points3D(GetVertex(0)->Position, GetVertex(1)->Position, GetVertex(2)->Position));
}

void GTetFace::SetVisited(bool visited) const {
    Tetrah->Info[Face].Set(GTetInfo::Visited, visited);
    if (GTetrah* const neighbour = Tetrah->Neighbor[Face])
        neighbour->Info[Tetrah->Info[Face].GetMatch()].Set(GTetInfo::Visited, visited);
}

GTetFace GTetFace::OppositeFace() const {
    GTetrah* const neighbour = Tetrah->Neighbor[Face];
    return neighbour ? GTetFace(neighbour, Tetrah->Info[Face].GetMatch(), GetVertex(1)) : GTetFace();
}

GTetFace GTetFace::OtherFaceOnEdgeInSameTetra(const GTetFace& f) {
    constexpr std::uint8_t faces[4][3] = {{3, 1, 2}, {3, 2, 0}, {1, 3, 0}, {1, 0, 2}};
    constexpr std::uint8_t edges[4][3] = {{1, 2, 2}, {0, 0, 1}, {1, 2, 2}, {0, 0, 1}};
    return {f.Tetrah, faces[f.Face][f.Edge % 3], edges[f.Face][f.Edge % 3]};
}

bool GTetFace::ValidTetra(const TetraVertex& v, bool flip) const {
    double height;
    if (GVector3::ProdScalPerp(height, v.Position - Tetrah->GetVertex2(Face, 0)->Position, GetNormal())) return false;
    return (height > 0.0) != flip;
}

GTetNeighb::GTetNeighb(GTetrah* t, int f, bool asA) {
    GTetrah* const neighbour = t->Neighbor[f];
    const int match = neighbour ? t->Info[f].GetMatch() : -1;
    (asA ? A : B) = GTetFace(t, f);
    (asA ? B : A) = GTetFace(neighbour, match, match);
}

}  // namespace kyl::Data::Primitive

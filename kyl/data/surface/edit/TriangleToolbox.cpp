#include "kyl/data/surface/edit/TriangleToolbox.h"

#include <algorithm>
#include <memory>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/math/Coordinates.h"

namespace kyl::Algo::TriangleToolbox {

using Data::Primitive::NextCorner;

InTriangleLocation ComputePointLocationInTriangle(const Math::Algebra::GPointDouble& point,
                                                  Data::Primitive::Triangle& triangle) {
    constexpr double accuracy = 1e-5;  // of the weights, which are no lengths
    const auto weights =
        Math::Utility::ComputeBarycentricCoordinates(triangle.Corner(0), triangle.Corner(1), triangle.Corner(2), point);
    if (!weights || std::any_of(weights->begin(), weights->end(), [&](double w) { return !(w >= -accuracy); }))
        return {};

    int zeros = 0, zero = 0, other = 0;  // the last corner without weight, and the last with some
    for (int i = 0; i < 3; ++i) {
        const bool isZero = (*weights)[i] < accuracy;
        zeros += isZero;
        (isZero ? zero : other) = i;
    }
    switch (zeros) {
        case 0:
            return {&triangle, LocationType::Inside, 255};
        case 1:
            return {&triangle, LocationType::OnEdge, std::uint8_t((zero + 1) % 3)};  // the edge across from the corner
        case 2:
            return {&triangle, LocationType::OnVertex, std::uint8_t(other)};
        default:
            return {&triangle, LocationType::None, 255};
    }
}

std::pair<Triangle*, Triangle*> InsertOnEdge(Data::Surface::MeshExt& mesh, Triangle* triangle,
                                             const GPointDouble& point, unsigned edge) {
    if (!triangle || edge > 2) return {};
    const int k = int(edge);
    if (const Triangle* const n = triangle->Neighbor[k]) {
        const int back = n->FindVertexIndex(triangle->Vertex[NextCorner(k)]);
        if (back < 0 || n->Vertex[NextCorner(back)] != triangle->Vertex[k]) return {};
    }
    Data::Surface::TrackedMesh tracked(CoreOf(mesh), nullptr);
    auto added = std::make_unique<MeshVertex>(point);
    mesh.AddVertex(added.get());
    return Data::Surface::SplitEdge(tracked, triangle, k, *added.release());
}

std::pair<double, unsigned char> LongestEdgeAndIndex(const Triangle& triangle) {
    const auto squareOf = [&](int k) { return (triangle.Corner(NextCorner(k)) - triangle.Corner(k)).SquareLength(); };
    std::pair<double, unsigned char> longest(squareOf(0), 0);
    for (unsigned char k = 1; k < 3; ++k)
        if (const double square = squareOf(k); square > longest.first) longest = {square, k};
    return longest;
}

}  // namespace kyl::Algo::TriangleToolbox

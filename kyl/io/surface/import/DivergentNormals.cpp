/*
 * Decides whether the exact normal of a kept vertex survives a merge: it goes when the two normals
 * are more than one degree apart, or when a smaller angle would still show along an edge at either
 * vertex.
 */
#include "kyl/io/surface/import/DivergentNormals_internal.h"

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/math/GVector3.h"

namespace kyl::Data::Surface::Details {

void ResetDivergentVertexNormal(const MeshVertex& merged, MeshVertex& kept, bool resetIfMissing) {
    constexpr double CosineOfOneDegree = 0.9998476951563913;
    if (kept.GetCompressedNormalType() != MeshVertex::NormalKind::Exact) return;
    if (merged.GetCompressedNormalType() != MeshVertex::NormalKind::Exact) {
        if (resetIfMissing) kept.ResetCompressedNormal();
        return;
    }
    const double cosine = Dot(merged.GetCompressedNormal(), kept.GetCompressedNormal());
    // Rounding can lift the cosine of equal normals above 1, which would make the squared sine
    // negative.
    if (cosine >= 1.0) return;
    const double squareSine = 1.0 - cosine * cosine;
    if (cosine < CosineOfOneDegree || IsNormalDivergenceVisible(squareSine, kept) ||
        IsNormalDivergenceVisible(squareSine, merged))
        kept.ResetCompressedNormal();
}

bool IsNormalDivergenceVisible(double squareSine, const MeshVertex& v) {
    constexpr double SquareShift = 2.5e-5;  // 0.005, a shift that can be seen in a picture of a part
    bool isVisible = false;
    // At one degree the squared sine is about 3.05e-4, so an edge longer than about 0.29 makes the
    // difference visible. The vertex itself adds a length of 0.
    Primitive::WalkFan(v.TriUsing, &v, [&](const Triangle& t, int) {
        for (const MeshVertex* const other : t.Vertex)
            isVisible |= (other->Position - v.Position).SquareLength() * squareSine > SquareShift;
    });
    return isVisible;
}

}  // namespace kyl::Data::Surface::Details

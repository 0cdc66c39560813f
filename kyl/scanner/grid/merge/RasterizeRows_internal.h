// Carries the surface of one grid onto the lattice of another.
#pragma once

#include "kyl/scanner/grid/ITriangleInterpolator_internal.h"
#include "kyl/scanner/grid/merge/GridStencil.h"

namespace kyl::MergeHexGrids {

// Feeds the interpolator the strip of triangles between each two lines of the source, as far as the stencil's lines go.
// For each small one that select(triangle) wants, it calls sample(), which rasterizes.
template <class Select, class Sample>
void RasterizeRows(const GridHex& source, const Marks& walked, ITriangleInterpolator& interpolator, double factor,
                   const Select& select, const Sample& sample) {
    const auto vertex = [&](GPoint2DIndex c) { return PointWithScore{source.CellPoint(c), source.Find(c)->score}; };
    bool isRunning = false;
    // The strip ends in the first two cells; the third takes the place of one of them.
    const auto advance = [&](const GridHex::LatticeTriangle& tri, std::size_t slot) {
        if (!source.Find(tri[0]) || !source.Find(tri[1]) || !source.Find(tri[2]) || !select(tri)) {
            isRunning = false;
            return;
        }
        const PointWithScore a = vertex(tri[0]), b = vertex(tri[1]), next = vertex(tri[2]);
        if (!isRunning) interpolator.StartStrip(a, b);
        isRunning = true;
        interpolator.SetVertex(next, slot);
        if (IsSmallTriangle(a.point, b.point, next.point, source.cellSize * source.cellSize, factor)) sample();
    };

    for (int i = walked.Lines().First() + 1; i < walked.Lines().End(); ++i) {
        const Marks::Line* const line = walked.Lines().At(i);
        if (!line || !walked.Lines().At(i - 1)) continue;
        isRunning = false;
        for (int j = line->First(); j < line->End(); ++j) {
            advance({{{i, j - 1}, {i - 1, j}, {i, j}}}, 0);
            advance({{{i, j}, {i - 1, j}, {i - 1, j + 1}}}, 1);
        }
    }
}

}  // namespace kyl::MergeHexGrids

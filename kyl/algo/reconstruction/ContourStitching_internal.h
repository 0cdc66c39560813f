// The steps of MeshFromContours: the walk along two contours that fills the band between them, and what opens its
// folds.
#pragma once

#include "kyl/algo/reconstruction/MeshFromContours.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/platform/table/TableBits.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Reconstruction {

struct Contour {
    explicit Contour(const Multiline& line) : Line(line.Clone()) {}

    Multiline Line;                          // of two points or more
    GMultiLine::SegmentDirections Segments;  // from GMultiLine::Orient
    Collection::QuickTableOfBit IsShared;    // for each segment: the other contour has it, too
};

// The contours run alike. With sameSide the band's border follows a forwards and b backwards, else the other way round.
// Its vertices are the points of a, then those of b, less the ones that no triangle uses. Empty without a triangle.
Mesh StitchContours(const Contour& a, const Contour& b, bool sameSide, bool areSimilar,
                    const Thermometer* onlyForStop = nullptr);

// With UnexpectedError there is no mesh.
Container::Result<MeshFromContours::Output, MeshFromContours::ExitCode> OpenFolds(const Mesh& band, const Multiline& a,
                                                                                  const Multiline& b,
                                                                                  Thermometer* progress);

}  // namespace kyl::Algo::Reconstruction

// How strictly a surface chooses the faces by which it grows, see GPolyCont::ExtendContour. GPolyVolum::FindSurface
// goes through several levels of these, each more tolerant than the one before.
#pragma once

#include <functional>

namespace kyl::Algo::Reconstruction {
class TriangleMap;
}

namespace kyl::Data::Surface::FindSurface_internal {

class SurePatches;

struct ExtractionOptions {
    bool completeFansOnly = true;    // an open fan doesn't count
    double maxSquaredLength = 1e38;  // of edges
    double minFaceQuality = 0.0;
    unsigned level = 0;              // 0 to 4: the higher, the longer new edges may be
    bool limitLengthLocally = true;  // by the edges around, too
    bool lengthAsScale = false;      // faces as large as maxSquaredLength are ideal, not those like their surroundings
    bool normalsFromCells = false;   // of vertices, where the spheres around them tell better ones
    // The quality of a face, from the cosine of its angle with the surface and its size.
    std::function<double(double, double)> combineScores = [](double cosine, double size) { return cosine * size; };
    const Algo::Reconstruction::TriangleMap* triangleMap = nullptr;  // not owned; refuses faces, unless it is null
    SurePatches* patches = nullptr;       // not owned; the surface takes those that it reaches, unless it is null
    bool allowOnSurfaceVertices = false;  // faces may touch what the surface has closed already
};

}  // namespace kyl::Data::Surface::FindSurface_internal

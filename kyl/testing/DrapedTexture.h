// A texture that lies on a mesh as seen from above, to tell whether an operation keeps it in its place.
//
//     DrapeTexture(mesh);
//     ...
//     EXPECT_LT(FarthestTextureShift(mesh), 0.01);
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Testing {

// The texture coordinates of each corner are its x and y.
inline void DrapeTexture(Mesh& mesh) {
    for (Triangle* const t : mesh.GetTriangles()) {
        auto* const uv = new Data::ExtraData::TriangleUVCoords;
        for (unsigned short k = 0; k < 3; ++k) uv->SetCoords(k, {t->Corner(k).x, t->Corner(k).y});
        t->ExtraData.AddExtraData(*uv);
    }
}

// Of the corners; infinite when a triangle has no texture coordinates.
inline double FarthestTextureShift(Mesh& mesh) {
    double farthest = 0.0;
    for (Triangle* const t : mesh.GetTriangles()) {
        const auto* const uv = Data::Surface::TextureCoordinatesOf(*t);
        if (!uv) return std::numeric_limits<double>::infinity();
        for (unsigned short k = 0; k < 3; ++k)
            farthest = std::max(farthest,
                                std::hypot(uv->GetCoords(k).x - t->Corner(k).x, uv->GetCoords(k).y - t->Corner(k).y));
    }
    return farthest;
}

}  // namespace kyl::Testing

// Turns a cloud into a mesh.
#pragma once

#include <cstdint>

namespace kyl::Algo::Reconstruction {

// What becomes of the holes of the surface.
enum class EHoleOption : std::uint32_t {
    KeepHoles = 0,            // only the smallest are filled, of up to 5 edges
    FillInsideHoles = 1,      // all but the largest of each piece
    CreateWaterTightMesh = 2  // all
};

class Mesh3D {
public:
    using EHoleOption = Reconstruction::EHoleOption;
};

}  // namespace kyl::Algo::Reconstruction

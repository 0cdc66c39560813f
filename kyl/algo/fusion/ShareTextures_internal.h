#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/texture/KylTexture.h"

namespace kyl::Algo::Fusion::Details {

// Gives the target the textures of the source that it lacks. The result tells their numbers there.
inline std::vector<std::uint16_t> ShareTextures(const GPolyhedron& source, GPolyhedron& target) {
    std::vector<std::uint16_t> numbers;
    for (const Texture::KylTexture* const texture : source.Textures) {
        const std::uint16_t known = texture ? target.GetTextureID(*texture) : Triangle::NoTexture;
        const bool isAdded = texture && known == Triangle::NoTexture && target.Textures.size() < Triangle::NoTexture;
        numbers.push_back(isAdded ? target.AddTexture(texture->GetCopy()) : known);
    }
    return numbers;
}

}  // namespace kyl::Algo::Fusion::Details

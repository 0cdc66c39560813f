// What the vertices of a mesh show, whether it has colours, values or both: so algorithms can tell where that changes.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "kyl/data/surface/MeshCore.h"

namespace kyl::Data::Surface {

class VertexColors {
public:
    // Red, green and blue from 0 to 1, and then the value: as its place in the mesh's range, it counts like a grey.
    using Parts = std::array<float, 4>;

    explicit VertexColors(const MeshCore& mesh);

    bool IsEmpty() const { return m_Type == MeshCore::NoValue; }
    int GetType() const { return m_Type; }  // of the mesh
    Parts Of(Primitive::ColorValue color) const {
        std::uint8_t r = 0, g = 0, b = 0;
        if (m_Type != MeshCore::FloatValue) color.GetRGB(r, g, b);
        constexpr float Unit = 1.0f / 255.0f;
        return {Unit * r, Unit * g, Unit * b, m_Type == MeshCore::RgbColor ? 0.0f : ValueOf(color)};
    }
    Primitive::ColorValue From(const Parts& parts) const;  // the colour or value that has these

    static constexpr float SquareOfWhite = 3.0f;  // of the difference between black and white
    static float SquareDifference(const Parts& a, const Parts& b) {
        float square = 0.0f;
        for (std::size_t i = 0; i < a.size(); ++i) square += (a[i] - b[i]) * (a[i] - b[i]);
        return square;
    }

private:
    float ValueOf(Primitive::ColorValue color) const;

    int m_Type;
    float m_Low = 0.0f, m_High = 0.0f;
};

// Colours from cameras and intensities from lasers scatter from point to point. In a fine mesh that is grain: from two
// steps away, nobody sees which speck is where. So algorithms that look out for colours go by what is left without it.
struct CalmColors {
    std::vector<VertexColors::Parts> Colors;  // of the vertices; in coarse meshes and without scatter, as they are
    // How much the colours there differ from these by grain: the standard deviation, where black and white differ by 1.
    // It is 0 where colours change evenly, and at borders between them.
    std::vector<float> Scatter;
};
CalmColors WithoutGrain(const MeshCore& mesh, const VertexColors& colors);

}  // namespace kyl::Data::Surface

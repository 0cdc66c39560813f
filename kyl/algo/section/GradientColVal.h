// The values that the vertices of a mesh keep in their colour words, as a field that is linear along the edges.
#pragma once

#include "kyl/algo/section/InterfaceForGradLines.h"

namespace kyl::Algo::Section {

class GradientColVal final : public InterfaceForGradLines {
public:
    // Whether the words hold steps of the range from min to max, and not floats. Those of the other kind are undefined.
    GradientColVal(bool compressed, float min, float max) : m_Compressed(compressed), m_Min(min), m_Max(max) {}

    double Value(const MeshVertex& vertex, const GradEdgePoint* onEdge) const override {
        if (!onEdge) return Read(vertex);
        return onEdge->T * Read(*onEdge->First) + (1.0 - onEdge->T) * Read(*onEdge->Second);
    }

private:
    double Read(const MeshVertex& vertex) const {
        return m_Compressed ? vertex.Colour.GetCompressedValue(m_Min, m_Max) : vertex.Colour.GetValueFloat();
    }

    bool m_Compressed;
    float m_Min, m_Max;
};

}  // namespace kyl::Algo::Section
